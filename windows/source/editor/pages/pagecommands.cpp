#include "editor/pages/pagecommands.h"

#include <QFileInfo>

#include "dkd/document/dkdoccollection.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkrespages.h"
#include "dkd/security/dkprotection.h"
#include "dkd/security/dksecurity.h"
#include "editor/pages/bookmarkspane.h"
#include "editor/pages/docdialogs.h"
#include "editor/pages/docreports.h"
#include "editor/pages/joinfilesdlg.h"
#include "editor/pages/pagedialogs.h"
#include "editor/pages/pageops.h"
#include "editor/pages/thumbnailpane.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/document/passworddlg.h"
#include "sevo/document/securitydlg.h"
#include "sevo/shell/app.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/progress.h"

namespace {

constexpr int kCrop = 3184;

CMainFrame& frame() {
  return *GetMainFrame();
}
int currentPage() {
  return frame().GetSevoView().GetCurrentPage();
}
int pageCount() {
  return dkDocGetPageCount(GetActiveDKDoc());
}

PageSelection selection() {
  return frame().GetPageSelection();
}

// Shows the pages as they are now, or why the command failed; what it did until then stays.
void finish(int error, const char* failure, int page) {
  frame().PagesChanged(std::min(page, pageCount() - 1));
  if (error) showErrorMessage(translated(failure));
}

// Another PDF file whose pages are wanted; nullptr after a message when it cannot be opened.
std::unique_ptr<DKDoc> openSource(const QString& path) {
  std::unique_ptr<DKDoc> source;
  if (openWithPassword(path, &frame(), source) || dkDocJoinCollection(source)) {
    showErrorMessage(translated("Cannot open PDF file:\n\"%1\"").arg(path));
    return nullptr;
  }
  return source;
}

// Asks which pages of a file go where in the open document.
void insertDocument(const QString& path) {
  const auto source = openSource(path);
  if (!source) return;
  InsertPagesDialog dialog(path, dkDocGetPageCount(source.get()), pageCount(), currentPage(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  BeginPageEdit("Insert Document");
  int error = 0;
  {
    CProgressDialog progress(translated("Insert Document"), &frame());
    error = InsertPagesFromFile(GetActiveDKDoc(), dialog.GetIndex(), source.get(), dialog.pages, &progress.progress());
  }
  finish(error, "Unable To Insert Page/s into Document", dialog.GetIndex());
}

void crop(const QMarginsF& cut) {
  PageSidesDialog dialog("CropPages", pageCount(), selection(), cut, &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  BeginPageEdit("Crop Pages");
  finish(CropPages(GetActiveDKDoc(), dialog.pages, dialog.GetSides()), "Unable To Crop Page/s", currentPage());
}

// Asks whether and which pages to crop to a rectangle that was drawn on one, in points of the page as it is shown.
void cropToArea(int index, const QRectF& area) {
  const DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
  if (!CommandRouter::get().IsEnabled(kCrop)) return;
  const double right = dkPageGetShownWidth(page) - area.right(), top = dkPageGetShownHeight(page) - area.bottom();
  crop(GetCropInsets(page) + QMarginsF(area.left(), top, right, area.top()));
}

void askToJoin(const QStringList& files) {
  CJoinFilesDialog dialog(&frame());
  dialog.AddFiles(files);
  if (dialog.DoModal() == QDialog::Accepted) frame().OpenFile(dialog.result);
}

}  // namespace

PageCommands::PageCommands() {
  using Me = PageCommands;
  Command(3180, "OnInsertNewPage", &Me::OnInsertNewPage, &Me::OnUpdateAssemble);
  Command(3144, "OnInsertPages", &Me::OnInsertPages, &Me::OnUpdateAssemble);
  Command(3146, "OnExtractPages", &Me::OnExtractPages, &Me::OnUpdateExtract);
  Command(3145, "OnDeletePages", &Me::OnDeletePages, &Me::OnUpdateSeveralPages);
  Command(40050, "OnReplacePages", &Me::OnReplacePages, &Me::OnUpdateAssemble);
  CommandRange(3147, 3147, "OnRotatePages", &Me::OnRotatePages, &Me::OnUpdateAssemble);
  CommandRange(855, 856, "OnRotatePages", &Me::OnRotatePages, &Me::OnUpdateAssemble);
  Command(3148, "OnResizePages", &Me::OnResizePages, &Me::OnUpdateAssemble);
  Command(3168, "OnReorderPages", &Me::OnReorderPages, &Me::OnUpdateSeveralPages);
  Command(kCrop, "OnMouseCrop", &Me::OnRemoveCrop, &Me::OnUpdateAssemble);
  Command(40410, "CropExact", &Me::OnCropExact, &Me::OnUpdateAssemble);
  Command(4150, "OnMargins", &Me::OnMargins, &Me::OnUpdateAssemble);
  Command(40021, "OnAutoCrop", &Me::OnAutoCrop, &Me::OnUpdateAssemble);
  Command(40145, "OnSplitDocument", &Me::OnSplitDocument, &Me::OnUpdateSplit);
  Command(4480, "OnJoinPDFs", &Me::OnJoinFiles);
  Command(4623, "OnPageLabels", &Me::OnPageLabels, &Me::OnUpdateAssemble);
  Command(3149, "OnDocProperties", &Me::OnDocProperties, &Me::OnUpdateOpen);
  Command(3150, "OnSecurity", &Me::OnSecurity, &Me::OnUpdateOpen);
  Command(3006, "OnUpdateUserConfig", &Me::OnUserConfig, &Me::OnUpdateUserConfig);
  Command(3009, "OnUpdateDocFonts", &Me::OnDocFonts, &Me::OnUpdateOpen);
  Command(3247, "OnWordCount", &Me::OnWordCount, &Me::OnUpdateOpen);
  Command(3141, "OnViewChangeLog", &Me::OnViewChangeLog, &Me::OnUpdateOpen);
  Command(3321, "OnResourcePage", &Me::OnAddResourcePage, &Me::OnUpdateAssemble);
  Command(3322, "OnExtractResourcePage", &Me::OnExtractResourcePage, &Me::OnUpdateResourcePage);
  Command(3323, "OnResourcePage", &Me::OnRemoveResourcePage, &Me::OnUpdateResourcePage);
}

// ---- When they are enabled

void PageCommands::OnUpdateOpen(CCmdUI& ui) {
  ui.Enable(frame().IsDocumentOpen());
}

void PageCommands::OnUpdateAssemble(CCmdUI& ui) {
  const DKDoc* doc = GetActiveDKDoc();
  ui.Enable(doc && (dkDocHasOwnerAccess(doc) || dkDocCanAssemblePages(doc)));
}

void PageCommands::OnUpdateSeveralPages(CCmdUI& ui) {
  OnUpdateAssemble(ui);
  if (ui.enabled()) ui.Enable(pageCount() > 1);
}

void PageCommands::OnUpdateExtract(CCmdUI& ui) {
  ui.Enable(frame().GetActiveDocument().CheckPermission(DK_PERM_COPY));
}

void PageCommands::OnUpdateResourcePage(CCmdUI& ui) {
  OnUpdateAssemble(ui);
  if (ui.enabled()) ui.Enable(!dkDocGetResourcePages(GetActiveDKDoc()).empty());
}

// ---- Pages

void PageCommands::OnInsertNewPage() {
  InsertNewPageDialog dialog(pageCount(), currentPage(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  BeginPageEdit("Insert New Page");
  finish(InsertNewPages(GetActiveDKDoc(), dialog.GetIndex(), dialog.pages, dialog.GetSize(), currentPage()),
         "Unable To Insert Page/s into Document", dialog.GetIndex());
}

void PageCommands::OnInsertPages() {
  const QString path = askOpenFile(&frame(), translated("Select PDF file to insert into document"));
  if (!path.isEmpty()) insertDocument(path);
}

void PageCommands::OnReplacePages() {
  const QString path = askOpenFile(&frame(), translated("Select PDF file containing the pages to be inserted"));
  const auto source = path.isEmpty() ? nullptr : openSource(path);
  if (!source) return;
  ReplacePageDialog dialog(path, dkDocGetPageCount(source.get()), pageCount(), currentPage(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  BeginPageEdit("Replace Page");
  // The old page goes only when the new one is there.
  const int target = dialog.GetTarget();
  int error = InsertPagesFromFile(GetActiveDKDoc(), target + 1, source.get(), {dialog.GetSource()}, nullptr);
  if (!error) error = DeletePages(GetActiveDKDoc(), {target});
  finish(error, "Unable To Insert Page/s into Document", target);
}

void PageCommands::OnDeletePages() {
  DeletePageDialog dialog(pageCount(), selection(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  BeginPageEdit("Delete Pages");
  finish(DeletePages(GetActiveDKDoc(), dialog.pages), "Unable To Delete Page/s", dialog.pages.front());
}

void PageCommands::OnRotatePages(int id) {
  const DKPage* page = frame().GetSevoView().GetCurrentDKPage();
  RotatePageDialog dialog(GetActiveDKDoc(), selection(), page ? page->rotation : 0,
                          id == 855 ? RotatePageDialog::AntiClockwise : RotatePageDialog::Clockwise, &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  BeginPageEdit("Rotate Pages");
  finish(RotatePages(GetActiveDKDoc(), dialog.pages, dialog.GetQuadrants()), "Unable To Rotate Page/s", currentPage());
}

void PageCommands::OnResizePages() {
  ResizePageDialog dialog(pageCount(), selection(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  BeginPageEdit("Resize Pages");
  int error = 0;
  {
    CProgressDialog progress(translated("Resize Pages"), &frame());
    error = ResizePages(GetActiveDKDoc(), dialog.pages, dialog.GetSize(), dialog.contents, &progress.progress());
  }
  finish(error, "Unable To Resize Page/s", currentPage());
}

void PageCommands::OnReorderPages() {
  ReorderPageDialog dialog(pageCount(), selection(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  const int moved = dialog.GetLast() - dialog.GetFirst() + 1, target = dialog.GetTarget();
  BeginPageEdit("Re-order Pages");
  finish(dkDocMovePages(GetActiveDKDoc(), dialog.GetFirst(), dialog.GetLast(), target), "Unable To Reorder Pages/s",
         target > dialog.GetFirst() ? target - moved : target);
}

void PageCommands::OnCropExact() {
  if (const DKPage* page = frame().GetSevoView().GetCurrentDKPage()) crop(GetCropInsets(page));
}

// They are shown with the guides.
void PageCommands::OnMargins() {
  DKDoc* doc = GetActiveDKDoc();
  PageSidesDialog dialog("PageMargins", pageCount(), selection(), GetMargins(dkDocGetPage(doc, currentPage())),
                         &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  BeginPageEdit("Page Margins");
  const int error = SetMargins(doc, dialog.pages, dialog.GetSides());
  DKDocOptions options = dkDocReadOptions(doc);
  options.showGuides = true;
  if (!error) dkDocWriteOptions(doc, options);
  finish(error, "Unable To Set Page Margins", currentPage());
}

void PageCommands::OnAutoCrop() {
  AutoCropDialog dialog(pageCount(), selection(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  BeginPageEdit("Auto Crop");
  int error = 0;
  {
    CProgressDialog progress(translated("Auto Crop"), &frame());
    error = AutoCrop(GetActiveDKDoc(), dialog.pages, &progress.progress());
  }
  finish(error, "Unable To Crop Page/s", currentPage());
}

void PageCommands::OnRemoveCrop() {
  RemoveCropDialog dialog(pageCount(), selection(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  BeginPageEdit("Remove Crop");
  finish(RemoveCrop(GetActiveDKDoc(), dialog.pages), "Unable To Crop Page/s", currentPage());
}

namespace {

// What the names of files that are made from the document begin with.
std::string stem() {
  return QFileInfo(frame().GetActiveDocument().GetTitle()).completeBaseName().toStdString();
}

void writeIntoFolder(const std::vector<PagesFile>& files) {
  QStringList names;
  for (const PagesFile& file : files) names << QString::fromStdString(file.name);
  const QString folder = askFolder(&frame(), translated("Select a folder for the extracted pages"), names);
  if (folder.isEmpty()) return;
  int error = 0;
  {
    CProgressDialog progress(translated("Splitting Document"), &frame());
    error = WritePagesFiles(GetActiveDKDoc(), folder.toStdString(), files, &progress.progress());
  }
  if (error)
    showErrorMessage(translated("Unable To Extract Page/s from Document"));
  else
    showMessage(translated("%1 new files created from split").arg(files.size()));
}

}  // namespace

// One file is opened in a window of its own; several files are only written.
void PageCommands::OnExtractPages() {
  ExtractPageDialog dialog(pageCount(), selection(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  const std::vector<int>& pages = dialog.pages;
  if (dialog.separate && pages.size() > 1) return writeIntoFolder(GetSinglePages(pages, stem()));
  std::string proposed = stem() + GetPageNumberSuffix(pages.front());
  if (pages.size() > 1) proposed += GetPageNumberSuffix(pages.back());
  const QString target = askSaveFile(&frame(), translated("Choose a filename for the extracted page(s)"),
                                     GetDialogStartFolder() + u'/' + QString::fromStdString(proposed), kPdfFilter);
  if (target.isEmpty()) return;
  int error = 0;
  {
    CProgressDialog progress(translated("Extract Pages"), &frame());
    error = ExtractPages(GetActiveDKDoc(), target.toStdString(), pages, &progress.progress());
  }
  if (error)
    showErrorMessage(translated("Unable To Extract Page/s from Document"));
  else
    LaunchNewWindow(target);
}

void PageCommands::OnUpdateSplit(CCmdUI& ui) {
  OnUpdateExtract(ui);
  if (ui.enabled()) ui.Enable(pageCount() > 1);
}

void PageCommands::OnSplitDocument() {
  CSplitDoc dialog(pageCount(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  writeIntoFolder(GetSplitPages(pageCount(), dialog.pages, stem()));
}

void PageCommands::OnJoinFiles() {
  askToJoin({});
}

void PageCommands::OnPageLabels() {
  CPageLabels(GetActiveDKDoc(), currentPage(), &frame()).DoModal();
  frame().UpdateDocumentIndicators();
}

// ---- The document

void PageCommands::OnDocProperties() {
  DocPropsDialog(frame().GetActiveDocument(), &frame()).DoModal();
  frame().UpdateDocumentIndicators();
}

void PageCommands::OnSecurity() {
  SecurityDlg(GetActiveDKDoc(), &frame()).DoModal();
  frame().UpdateDocumentIndicators();
}

void PageCommands::OnUpdateUserConfig(CCmdUI& ui) {
  ui.Enable(frame().GetActiveDocument().CheckPermission(DK_PERM_MODIFY));
}

void PageCommands::OnUserConfig() {
  UserConfigDialog(GetActiveDKDoc(), &frame()).DoModal();
  frame().UpdateDocumentIndicators();
}

void PageCommands::OnDocFonts() {
  CDocumentFonts(GetActiveDKDoc(), &frame()).DoModal();
}

void PageCommands::OnWordCount() {
  WordCountDlg(GetActiveDKDoc(), selection(), &frame()).DoModal();
}

void PageCommands::OnViewChangeLog() {
  CChangeLog(GetActiveDKDoc(), &frame()).DoModal();
}

void PageCommands::OnAddResourcePage() {
  const QString path =
      askOpenFile(&frame(), translated("Select PDF file to use as a resource page in the document"), kPdfFilter);
  if (path.isEmpty()) return;
  BeginPageEdit("Add Resource Document");
  if (dkDocAddResourcePage(GetActiveDKDoc(), path.toStdString()))
    showErrorMessage(translated("Unable to add resource page"));
}

void PageCommands::OnExtractResourcePage() {
  const QString path = askSaveFile(&frame(), translated("Choose a filename for the extracted page(s)"),
                                   GetDialogStartFolder() + QStringLiteral("/resources"), kPdfFilter);
  if (!path.isEmpty() && dkDocExtractResourcePage(GetActiveDKDoc(), path.toStdString()))
    showErrorMessage(translated("Unable To Extract Page/s from Document"));
}

void PageCommands::OnRemoveResourcePage() {
  BeginPageEdit("Remove Resource Document");
  dkDocRemoveResourcePage(GetActiveDKDoc());
}

void AddPages(CMainFrame& frame) {
  frame.AddPane(new ThumbnailPane(frame), 40334);
  frame.AddPane(new BookmarksPane(frame), 3201);
  frame.AddCommands(std::make_unique<PageCommands>());
  QObject::connect(&frame, &CMainFrame::InsertFile, &frame, insertDocument);
  QObject::connect(&frame, &CMainFrame::JoinFiles, &frame, askToJoin);
  QObject::connect(&frame.GetSevoView(), &CTalvekSevoView::AreaMarked, &frame,
                   [](int tool, int page, const QRectF& area) {
                     if (tool == CTalvekSevoView::CropTool) cropToArea(page, area);
                   });
}
