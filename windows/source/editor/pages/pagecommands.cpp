/*
 * Carries out the page and document commands of the main frame. The constructor of PageCommands
 * ties each command to a handler and mostly to an update method that enables it. A typical handler
 * asks in a modal dialog and, once that is accepted, hands a lambda to EditPages or
 * EditPagesSlowly, which pass it to the active document with the permission it needs and the page
 * to show. Extracting and splitting write new files instead and do not go through an edit.
 * AddPages hooks the commands, panes, crop tool and dropped files into the frame.
 */
#include "editor/pages/pagecommands.h"

#include <QFileInfo>

#include "commandnames.h"
#include "dkd/document/dkdoccollection.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkrespages.h"
#include "dkd/security/dksecurity.h"
#include "editor/pages/bookmarkspane.h"
#include "editor/pages/croptool.h"
#include "editor/pages/docdialogs.h"
#include "editor/pages/docreports.h"
#include "editor/pages/joinfilesdlg.h"
#include "editor/pages/pagedialogs.h"
#include "editor/pages/pageops.h"
#include "editor/pages/thumbnailpane.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/document/attributesdlg.h"
#include "sevo/document/passworddlg.h"
#include "sevo/document/restrictions.h"
#include "sevo/document/securitydlg.h"
#include "sevo/shell/app.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/openfile.h"
#include "utils/pagenumber.h"
#include "utils/progress.h"

namespace {

// The update method and the handler must look up the same key, or the command would show for
// attributes that the dialog does not offer.
constexpr char kPageAttributes[] = "PageAttributes";

// The main frame must exist before anything here is called, as the pointer is not checked.
CMainFrame& frame() {
  return *GetMainFrame();
}
// Counted from 0; the dialogs add 1 where they show it as a number.
int currentPage() {
  return frame().GetSevoView().GetCurrentPage();
}
int pageCount() {
  return dkDocGetPageCount(GetActiveDKDoc());
}

PageSelection selection() {
  return frame().GetPageSelection();
}

// Asks which pages of a file go where in the open document.
void insertDocument(const QString& path) {
  // Opened first because the dialog needs its page count, and kept until the end because the edit
  // still reads pages from it.
  const auto source = OpenPageSource(path, &frame());
  if (!source) return;
  InsertPagesDialog dialog(path, source.get(), pageCount(), currentPage(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  EditPagesSlowly(
      "Insert Document", dialog.GetIndex(), "Unable To Insert Page/s into Document", [&](VNKProgress* progress) {
        // The index is a place in the open document, while dialog.pages are pages of the source.
        // The same index serves as the page to show, since the first inserted page lands there.
        return InsertPagesFromFile(GetActiveDKDoc(), dialog.GetIndex(), source.get(), dialog.pages, progress);
      });
}

// Shared by the crop tool and the command for exact numbers. `cut` only fills in the dialog; what
// is applied are the sides that stand there on OK.
void crop(const QMarginsF& cut, bool drawn) {
  PageSidesDialog dialog("CropPages", pageCount(), selection(), cut, drawn, &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  EditPages("Crop Pages", currentPage(), "Unable To Crop Page/s",
            [&] { return CropPages(GetActiveDKDoc(), dialog.pages, dialog.GetSides()); });
}

// Asks which pages to crop to a rectangle that was drawn on one, in points of the page as it is shown.
void cropToArea(int index, const QRectF& area) {
  const DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
  if (!CommandRouter::get().IsEnabled(Cmd::CropTool)) return;
  // The y axis points up, so the bottom() of the rectangle, its larger y, is its upper edge. On a
  // page of 600 by 800 with x from 50 to 500 and y from 120 to 700, this gives right 100 and top
  // 100, while left 50 and bottom 120 are taken as they are.
  const double right = dkPageGetShownWidth(page) - area.right(), top = dkPageGetShownHeight(page) - area.bottom();
  // The rectangle is measured on what the page shows now, so the present crop is added: with 10
  // already cut at the left, a drawn 50 becomes 60.
  crop(GetCropInsets(page) + QMarginsF(area.left(), top, right, area.top()), true);
}

void askToJoin(const QStringList& files) {
  QString open;  // whoever drops files has said which he means
  // Without a list the open document starts it: SaveForReading fills in `open`, and if it returns
  // false the command ends.
  if (files.isEmpty() && !frame().GetActiveDocument().SaveForReading(open)) return;
  CJoinFilesDialog dialog(&frame());
  dialog.BeginWith(open);
  dialog.AddFiles(files);
  // The dialog is accepted only after the user has agreed to open the new document, and `result`
  // is set by then.
  if (dialog.DoModal() == QDialog::Accepted) frame().OpenFile(dialog.result);
}

}  // namespace

// `change` returns 0 or an error code. The same page is given twice as the range of the change.
void EditPages(const char* name, int shown, const char* failure, const std::function<int()>& change) {
  frame().GetActiveDocument().Edit(name, DK_PERM_ASSEMBLE, {DocChange::PageList, shown, shown}, change, failure);
}

void EditPagesSlowly(const char* name, int shown, const char* failure,
                     const std::function<int(VNKProgress* progress)>& change) {
  // Must not return before `change` has ended: callers catch their dialogs and locals by
  // reference, and OnAutoCrop reads a result right afterwards.
  frame().GetActiveDocument().EditSlowly(name, DK_PERM_ASSEMBLE, {DocChange::PageList, shown, shown}, change, failure);
}

std::unique_ptr<DKDoc> OpenPageSource(const QString& path, QWidget* window) {
  std::unique_ptr<DKDoc> source;
  // The second call runs only when the first returned 0, so it finds an opened document. It is
  // given the pointer itself, and the source is used only after it.
  if (openForPages(path, window, source) || dkDocJoinCollection(source)) {
    showErrorMessage(translated("Cannot open PDF file:\n\"%1\"").arg(path));
    return nullptr;
  }
  return source;
}

PageCommands::PageCommands() {
  using Me = PageCommands;
  Command(Cmd::InsertBlankPages, &Me::OnInsertNewPage, &Me::OnUpdateAssemble);
  Command(Cmd::InsertPages, &Me::OnInsertPages, &Me::OnUpdateAssemble);
  Command(Cmd::ExtractPages, &Me::OnExtractPages, &Me::OnUpdateExtract);
  Command(Cmd::DeletePages, &Me::OnDeletePages, &Me::OnUpdateSeveralPages);
  Command(Cmd::ReplacePages, &Me::OnReplacePages, &Me::OnUpdateAssemble);
  // A range of a single command, because OnRotatePages takes the id, which plain Command handlers
  // here do not.
  CommandRange(Cmd::RotatePages, Cmd::RotatePages, &Me::OnRotatePages, &Me::OnUpdateAssemble);
  // Of these two, 855 starts the dialog with anticlockwise; 856 starts it with clockwise, like
  // Cmd::RotatePages.
  CommandRange(855, 856, &Me::OnRotatePages, &Me::OnUpdateAssemble);
  Command(Cmd::ResizePages, &Me::OnResizePages, &Me::OnUpdateAssemble);
  Command(Cmd::ReorderPages, &Me::OnReorderPages, &Me::OnUpdateSeveralPages);
  Command(Cmd::RemoveCrop, &Me::OnRemoveCrop, &Me::OnUpdateAssemble);
  Command(Cmd::CropExact, &Me::OnCropExact, &Me::OnUpdateAssemble);
  Command(Cmd::PageMargins, &Me::OnMargins, &Me::OnUpdateAssemble);
  Command(Cmd::AutoCrop, &Me::OnAutoCrop, &Me::OnUpdateAssemble);
  Command(Cmd::SplitDocument, &Me::OnSplitDocument, &Me::OnUpdateSplit);
  // The only command here without an update method, so no state of the open document is asked for.
  Command(Cmd::JoinFiles, &Me::OnJoinFiles);
  Command(Cmd::PageLabels, &Me::OnPageLabels, &Me::OnUpdateAssemble);
  Command(Cmd::PageAttributes, &Me::OnPageAttributes, &Me::OnUpdatePageAttributes);
  Command(Cmd::DocumentProperties, &Me::OnDocProperties, &Me::OnUpdateOpen);
  Command(Cmd::DocumentSecurity, &Me::OnSecurity, &Me::OnUpdateOpen);
  Command(Cmd::UserRestrictions, &Me::OnUserConfig, &Me::OnUpdateUserConfig);
  Command(Cmd::SaveAsTemplate, &Me::OnSaveAsTemplate, &Me::OnUpdateOpen);
  Command(Cmd::WordCount, &Me::OnWordCount, &Me::OnUpdateOpen);
  Command(Cmd::ChangeLog, &Me::OnViewChangeLog, &Me::OnUpdateOpen);
  Command(Cmd::AddResourcePage, &Me::OnAddResourcePage, &Me::OnUpdateAssemble);
  Command(Cmd::ExtractResourcePage, &Me::OnExtractResourcePage, &Me::OnUpdateResourcePage);
  Command(Cmd::RemoveResourcePage, &Me::OnRemoveResourcePage, &Me::OnUpdateResourcePage);
}

// ---- When they are enabled

void PageCommands::OnUpdateOpen(CCmdUI& ui) {
  ui.Enable(frame().IsDocumentOpen());
}

void PageCommands::OnUpdateAssemble(CCmdUI& ui) {
  ui.Enable(frame().GetActiveDocument().CheckPermission(DK_PERM_ASSEMBLE));
}

void PageCommands::OnUpdateSeveralPages(CCmdUI& ui) {
  OnUpdateAssemble(ui);
  // May only narrow what OnUpdateAssemble decided. Without the check of enabled(), a document of
  // several pages would get the command back although the permission is missing.
  if (ui.enabled()) ui.Enable(pageCount() > 1);
}

void PageCommands::OnUpdateExtract(CCmdUI& ui) {
  // Taking pages out leaves the document as it is, so the right to copy counts here and not the
  // right to assemble.
  ui.Enable(frame().GetActiveDocument().CheckPermission(DK_PERM_COPY));
}

void PageCommands::OnUpdateResourcePage(CCmdUI& ui) {
  OnUpdateAssemble(ui);
  // As with several pages, the second condition is asked only when the first one holds.
  if (ui.enabled()) ui.Enable(!dkDocGetResourcePages(GetActiveDKDoc()).empty());
}

// ---- Pages

void PageCommands::OnInsertNewPage() {
  InsertNewPageDialog dialog(pageCount(), currentPage(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  EditPages("Insert New Page", dialog.GetIndex(), "Unable To Insert Page/s into Document", [&] {
    // The current page is passed along because an empty size from the dialog means the size of
    // that page.
    return InsertNewPages(GetActiveDKDoc(), dialog.GetIndex(), dialog.pages, dialog.GetSize(), currentPage());
  });
}

void PageCommands::OnInsertPages() {
  const QString path = askOpenFile(&frame(), translated("Select PDF file to insert into document"));
  if (!path.isEmpty()) insertDocument(path);
}

void PageCommands::OnReplacePages() {
  const QString path = askOpenFile(&frame(), translated("Select PDF file containing the pages to be inserted"));
  // A cancelled file dialog and a file that does not open both end in nullptr; only the second has
  // shown a message.
  const auto source = path.isEmpty() ? nullptr : OpenPageSource(path, &frame());
  if (!source) return;
  ReplacePageDialog dialog(path, source.get(), pageCount(), currentPage(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  // Counted from 0. The new page takes this very place, so it is also the one to show.
  const int target = dialog.GetTarget();
  EditPages("Replace Page", target, "Unable To Insert Page/s into Document",
            [&] { return ReplacePage(GetActiveDKDoc(), target, source.get(), dialog.GetSource()); });
}

void PageCommands::OnDeletePages() {
  DeletePageDialog dialog(pageCount(), selection(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  // DeletePageDialog does not accept an empty list, so front() exists. After deleting indexes 2
  // and 3 of a longer document, index 2 is the page that followed them.
  EditPages("Delete Pages", dialog.pages.front(), "Unable To Delete Page/s",
            [&] { return DeletePages(GetActiveDKDoc(), dialog.pages); });
}

void PageCommands::OnRotatePages(int id) {
  const DKPage* page = frame().GetSevoView().GetCurrentDKPage();
  // The id only chooses the direction that is set at first; the user can still change it, and
  // GetQuadrants gives the final turn. Without a current page the dialog shows a rotation of 0.
  RotatePageDialog dialog(GetActiveDKDoc(), selection(), page ? page->rotation : 0,
                          id == 855 ? RotatePageDialog::AntiClockwise : RotatePageDialog::Clockwise, &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  EditPages("Rotate Pages", currentPage(), "Unable To Rotate Page/s",
            [&] { return RotatePages(GetActiveDKDoc(), dialog.pages, dialog.GetQuadrants()); });
}

void PageCommands::OnResizePages() {
  const DKPage* page = frame().GetSevoView().GetCurrentDKPage();
  ResizePageDialog dialog(pageCount(), selection(), {dkPageGetShownWidth(page), dkPageGetShownHeight(page)}, &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  EditPagesSlowly("Resize Pages", currentPage(), "Unable To Resize Page/s", [&](VNKProgress* progress) {
    // Size and kind are read from the closed dialog, which lives until this method ends. GetKind
    // also depends on how many pages were chosen.
    return ResizePages(GetActiveDKDoc(), dialog.pages, dialog.GetSize(), dialog.GetKind(), dialog.contents, progress);
  });
}

void PageCommands::OnReorderPages() {
  ReorderPageDialog dialog(pageCount(), selection(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  MovePagesTo(dialog.pages, dialog.GetTarget());
}

void MovePagesTo(const std::vector<int>& pages, int target) {
  // `pages` must ascend for the binary search. It counts the moved pages that lie before the
  // target, as the place shifts down by that many when they leave. Moving indexes 1 and 2 to
  // target 5 gives 5 - 2 = 3: the order becomes 0, 3, 4, 1, 2, 5, and the moved pages begin at
  // index 3.
  const auto before = std::lower_bound(pages.begin(), pages.end(), target) - pages.begin();
  EditPages("Re-order Pages", target - static_cast<int>(before), "Unable To Reorder Pages/s",
            [&] { return MovePages(GetActiveDKDoc(), pages, target); });
}

void PageCommands::OnCropExact() {
  // Starts from the present crop, so accepting unchanged numbers keeps that of the current page.
  // Without a current page nothing is asked.
  if (const DKPage* page = frame().GetSevoView().GetCurrentDKPage()) crop(GetCropInsets(page), false);
}

// They are shown with the guides.
void PageCommands::OnMargins() {
  DKDoc* doc = GetActiveDKDoc();
  PageSidesDialog dialog("PageMargins", pageCount(), selection(), GetMargins(dkDocGetPage(doc, currentPage())), false,
                         &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  EditPages("Page Margins", currentPage(), "Unable To Set Page Margins", [&] {
    // An error returns before the options are touched, so the guides are switched on only after
    // the margins were set.
    if (const int error = SetMargins(doc, dialog.pages, dialog.GetSides())) return error;
    // Read, changed in one field and written back, so the other options keep their values.
    DKDocOptions options = dkDocReadOptions(doc);
    options.showGuides = true;
    dkDocWriteOptions(doc, options);
    return 0;
  });
}

void PageCommands::OnAutoCrop() {
  AutoCropDialog dialog(pageCount(), selection(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  // Lives outside the lambda because AutoCrop reports through it and the status text is chosen
  // after the edit.
  int cropped = 0;
  EditPagesSlowly("Auto Crop", currentPage(), "Unable To Crop Page/s", [&](VNKProgress* progress) {
    return AutoCrop(GetActiveDKDoc(), dialog.pages, dialog.mediaBox, cropped, progress);
  });
  if (!cropped) SetStatusText(translated("Nothing was cropped: the pages are filled to their edges"));
}

void PageCommands::OnRemoveCrop() {
  RemoveCropDialog dialog(pageCount(), selection(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  EditPages("Remove Crop", currentPage(), "Unable To Crop Page/s",
            [&] { return RemoveCrop(GetActiveDKDoc(), dialog.pages); });
}

namespace {

// What the names of files that are made from the document begin with.
std::string stem() {
  // Only the last suffix goes: "report.v2.pdf" gives "report.v2".
  return QFileInfo(frame().GetActiveDocument().GetTitle()).completeBaseName().toStdString();
}

// `name` stands above the progress, `done` tells how many there are.
void writeIntoFolder(const std::vector<PagesFile>& files, const char* name, const char* done) {
  // Gathered before asking, as the folder dialog is given the names of the files to be written.
  QStringList names;
  for (const PagesFile& file : files) names << QString::fromStdString(file.name);
  const QString folder = askFolder(&frame(), translated("Select a folder for the extracted pages"), names);
  if (folder.isEmpty()) return;
  // Declared outside the block, whose end closes the progress dialog before a message appears.
  int error = 0;
  {
    CProgressDialog progress(translated(name), &frame());
    error = WritePagesFiles(GetActiveDKDoc(), folder.toStdString(), files, &progress.progress());
  }
  if (error)
    showErrorMessage(translated("Unable To Extract Page/s from Document"));
  else
    showDone(translated(done).arg(files.size()));
}

}  // namespace

// One file is opened in a window of its own; several files are only written.
void PageCommands::OnExtractPages() {
  ExtractPageDialog dialog(pageCount(), selection(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  const std::vector<int>& pages = dialog.pages;
  // A single page takes the ordinary way even when `separate` is ticked, so the user can choose
  // the name of its file.
  if (dialog.separate && pages.size() > 1)
    return writeIntoFolder(GetSinglePages(pages, stem()), "Extract Pages", "Extracted %1 pages");
  // The page numbers become part of the proposed name, which the user may change.
  const std::string proposed = stem() + GetPageNumberSuffix(pages);
  const QString target = askSaveFile(&frame(), translated("Choose a filename for the extracted page(s)"),
                                     GetDialogStartFolder() + u'/' + QString::fromStdString(proposed), kPdfFilter);
  if (target.isEmpty()) return;
  int error = 0;
  {
    // The block ends the progress dialog before the error message or the new window comes up.
    CProgressDialog progress(translated("Extract Pages"), &frame());
    error = ExtractPages(GetActiveDKDoc(), target.toStdString(), pages, &progress.progress());
  }
  if (error)
    showErrorMessage(translated("Unable To Extract Page/s from Document"));
  else
    LaunchNewWindow(target);
}

void PageCommands::OnUpdateSplit(CCmdUI& ui) {
  // Splitting needs the right to copy, like extracting, and in addition at least two pages.
  OnUpdateExtract(ui);
  if (ui.enabled()) ui.Enable(pageCount() > 1);
}

void PageCommands::OnSplitDocument() {
  CSplitDoc dialog(pageCount(), &frame());
  if (dialog.DoModal() != QDialog::Accepted) return;
  // dialog.pages is the number of pages for each new file here, not a list as in the other
  // dialogs.
  writeIntoFolder(GetSplitPages(pageCount(), dialog.pages, stem()), "Splitting Document",
                  "%1 new files created from split");
}

void PageCommands::OnJoinFiles() {
  askToJoin({});
}

void PageCommands::OnPageLabels() {
  CPageLabels(GetActiveDKDoc(), currentPage(), &frame()).DoModal();
}

void PageCommands::OnPageAttributes() {
  const int number = currentPage();
  DKDict* page = dkDocGetPage(GetActiveDKDoc(), number)->dict;
  DictAttributesDlg dialog("Page Attributes", kPageAttributes, page, &frame(), GetPageName(GetActiveDKDoc(), number));
  // The dictionary is changed only inside the edit. One page is reported with changed facts, not a
  // changed page list, and the right to modify is needed instead of the right to assemble.
  if (dialog.Ask())
    frame().GetActiveDocument().Edit("Page Attributes", DK_PERM_MODIFY, {DocChange::Facts, number, number},
                                     [&] { return dialog.Apply(page); });
}

// Few editions know any.
void PageCommands::OnUpdatePageAttributes(CCmdUI& ui) {
  // Hidden when no attributes are known under the key, and merely disabled when only the
  // permission is missing.
  ui.SetVisible(DictAttributesDlg::HasAttributes(kPageAttributes));
  ui.Enable(frame().GetActiveDocument().CheckPermission(DK_PERM_MODIFY));
}

// ---- The document

void PageCommands::OnDocProperties() {
  // If the document has a portfolio, the properties of that are shown. The request goes out as a
  // signal, which AddPages connects to the dialog.
  DKDoc* portfolio = frame().GetActiveDocument().GetPortfolio();
  Q_EMIT GetWishes().ShowProperties(portfolio ? portfolio : GetActiveDKDoc());
}

void PageCommands::OnSecurity() {
  SecurityDlg(frame().GetActiveDocument(), &frame()).DoModal();
}

void PageCommands::OnUpdateUserConfig(CCmdUI& ui) {
  ui.Enable(frame().GetActiveDocument().CheckPermission(DK_PERM_MODIFY));
}

void PageCommands::OnUserConfig() {
  UserConfigDialog(GetActiveDKDoc(), &frame()).DoModal();
}

// Who uses the template is asked to keep to what is chosen first.
void PageCommands::OnSaveAsTemplate() {
  CTalvekSevoDoc& document = frame().GetActiveDocument();
  // Editing in the view has to end first; if it cannot be left, no template is made.
  if (!frame().GetSevoView().LeaveEditingState()) return;
  // Without the right to modify, the restrictions are not asked for and saving goes on. With it,
  // cancelling that dialog cancels the template too.
  if (document.CheckPermission(DK_PERM_MODIFY) &&
      UserConfigDialog(GetActiveDKDoc(), &frame()).DoModal() != QDialog::Accepted)
    return;
  // A document without a path has no folder of its own, so the usual start folder of the dialogs
  // is proposed.
  const QString folder =
      document.GetPathName().isEmpty() ? GetDialogStartFolder() : QFileInfo(document.GetPathName()).absolutePath();
  const QString name = QFileInfo(document.GetTitle()).completeBaseName() + GetRestrictions().GetText("TemplateSuffix");
  const QString extension = GetTemplateExtension();
  const QString path = askSaveFile(&frame(), translated("Save as template"), folder + u'/' + name,
                                   translated("PDF Template") + QStringLiteral(" (*.%1)").arg(extension), extension);
  if (!path.isEmpty()) document.SaveAsTemplate(path);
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
  // Reported as changed facts without a page range, since the list of visible pages stays the
  // same.
  frame().GetActiveDocument().Edit(
      "Add Resource Document", DK_PERM_ASSEMBLE, {DocChange::Facts},
      [&] { return dkDocAddResourcePage(GetActiveDKDoc(), path.toStdString()); }, "Unable to add resource page");
}

void PageCommands::OnExtractResourcePage() {
  const QString path = askSaveFile(&frame(), translated("Choose a filename for the extracted page(s)"),
                                   GetDialogStartFolder() + u'/' + translated("resources"), kPdfFilter);
  // A cancelled dialog skips the extraction; a result other than 0 is an error. Only a file is
  // written, so there is no edit around it.
  if (!path.isEmpty() && dkDocExtractResourcePage(GetActiveDKDoc(), path.toStdString()))
    showErrorMessage(translated("Unable To Extract Page/s from Document"));
}

void PageCommands::OnRemoveResourcePage() {
  // The lambda returns 0 itself because an edit expects an error code.
  frame().GetActiveDocument().Edit("Remove Resource Document", DK_PERM_ASSEMBLE, {DocChange::Facts}, [] {
    dkDocRemoveResourcePage(GetActiveDKDoc());
    return 0;
  });
}

void AddPages(CMainFrame& frame) {
  frame.AddPane(new ThumbnailPane(frame), Cmd::Thumbnails);
  frame.AddPane(new BookmarksPane(frame), Cmd::Bookmarks);
  // The tool calls cropToArea with the drawn rectangle, so drawing ends in the same dialog as the
  // command for exact numbers.
  frame.AddTool({{Cmd::CropTool, CTalvekSevoView::CropTool}},
                std::make_unique<CropTool>(frame.GetSevoView(), frame.GetActiveDocument(), cropToArea));
  frame.AddCommands(std::make_unique<PageCommands>());
  // The first function decides whether the drop is offered, the second carries it out. Asking the
  // router holds drops to the same permission as the menu command, and paths[0] relies on
  // IsOneDocument having been true.
  frame.TakeDropped(
      "insert",
      [](const DroppedFiles& files) {
        return files.IsOneDocument() && CommandRouter::get().IsEnabled(Cmd::InsertPages);
      },
      [](const DroppedFiles& files) { insertDocument(files.paths[0]); });
  // Several files go to the join dialog as its list, without the open document being put in front.
  frame.TakeDropped(
      "join",
      [](const DroppedFiles& files) {
        return files.AreSeveralDocuments() && CommandRouter::get().IsEnabled(Cmd::JoinFiles);
      },
      [](const DroppedFiles& files) { askToJoin(files.paths); });
  // The frame is the context object, so the connection ends with it and the lambda does not use a
  // frame that is gone.
  QObject::connect(&GetWishes(), &Wishes::ShowProperties, &frame,
                   [&frame](DKDoc* doc) { DocPropsDialog(doc, &frame).DoModal(); });
}
