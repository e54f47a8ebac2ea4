/*
 * Connects the export commands, the snapshot tool and two wishes to handlers that take content out
 * of the active document. Pages, articles and tables go the same way: ask for format and target,
 * stop without a message when the user gives up, write under a progress dialog, then report in the
 * status bar or a message box. Snapshots are left to their own dialog, after which the area may be
 * covered in white. The two commands follow the copy permission through their update handler,
 * while tables and snapshots check it in mayExport when they run.
 */
#include "editor/export/exportcommands.h"

#include <QFileInfo>
#include <algorithm>

#include "commandnames.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkvispaint.h"
#include "editor/export/exportdlg.h"
#include "editor/export/snapshotdlg.h"
#include "global/vnkerror.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "talvek3/writers/exportpieces.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/pagerect.h"
#include "utils/prefs.h"
#include "utils/progress.h"

// "report-002-005" for some pages of it.
static QString nameFor(const QString& stem, const std::vector<int>& pages) {
  // Only the number of pages is compared. In a document of 10 pages, a list of 10 keeps the plain
  // stem and a list of 3 adds the suffix. An empty list also counts as the whole, which is how
  // articles get a name without page numbers.
  const bool all = pages.empty() || pages.size() == static_cast<std::size_t>(dkDocGetPageCount(GetActiveDKDoc()));
  return all ? stem : stem + QString::fromStdString(GetPageNumberSuffix(pages));
}

ExportCommands::ExportCommands(CMainFrame& frame) : frame_(frame) {
  Command(Cmd::ExportPages, &ExportCommands::OnExportAs, &ExportCommands::OnUpdateExtract);
  Command(Cmd::ExportArticles, &ExportCommands::OnExportArticles, &ExportCommands::OnUpdateExtract);
  frame.AddTool({{Cmd::SnapshotTool, CTalvekSevoView::SnapshotTool}},
                std::make_unique<AreaTool>(frame.GetSevoView(), "Drag around a part of a page to copy or export it", 0,
                                           [this](int page, const QRectF& area) { takeSnapshot(page, area); }));
  // The frame is the context object, so Qt drops both connections when it is destroyed. The
  // lambdas hold `this`, which therefore has to live as long as they can be called.
  QObject::connect(&GetWishes(), &Wishes::ExportPicture, &frame,
                   [this](int page, const QRectF& part, DKDict* area) { takeSnapshot(page, part, area); });
  QObject::connect(&GetWishes(), &Wishes::ExportTable, &frame, [this](const DKDict* box) { exportTable(box); });
}

void ExportCommands::OnUpdateExtract(CCmdUI& ui) {
  ui.Enable(frame_.GetActiveDocument().CheckPermission(DK_PERM_COPY));
}

// Takes one of two ways: a document kind is passed on to exportDocument, and without one the pages
// become pictures in the rest of this method.
void ExportCommands::OnExportAs() {
  ExportDialog dialog(dkDocGetPageCount(GetActiveDKDoc()), frame_.GetPageSelection(), &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  if (const ExportKind* kind = dialog.GetKind()) return exportDocument(dialog.pages, *kind, dialog.filePerPage());
  const PageFileSettings settings = dialog.GetSettings();
  // A folder is needed only when more than one file comes out. A single page, or settings that put
  // everything in one file, lead to an ordinary save prompt.
  const bool several = !settings.OneFile() && dialog.pages.size() > 1;
  const QString stem = QFileInfo(frame_.GetActiveDocument().GetTitle()).completeBaseName();
  const auto nameOf = [&](int page) {
    return stem + QString::fromStdString(GetPageNumberSuffix(page) + '.' + settings.GetSuffix());
  };
  QStringList names;
  for (const int page : dialog.pages) names << nameOf(page);
  const QString target =
      several ? askFolder(&frame_, translated("Select folder into which content will be extracted."), names)
              : askSaveFile(&frame_, translated("Choose a filename for the output"),
                            GetDialogStartFolder() + u'/' + nameFor(stem, dialog.pages), settings.GetFilter(),
                            settings.GetSuffix());
  if (target.isEmpty()) return;
  // With one file, every page gets the same path. With several, the names are built by the same
  // nameOf whose results were given to askFolder, so what was announced there is what gets
  // written.
  const auto pathOf = [&](int page) { return (several ? target + u'/' + nameOf(page) : target).toStdString(); };
  int error = 0;
  {
    // The block closes the progress dialog before the result is reported.
    CProgressDialog progress(translated("Exporting Document"), &frame_);
    error = ExportPages(GetActiveDKDoc(), dialog.pages, settings, pathOf, progress.progress());
  }
  // QString::arg fills the lowest marker that is left. For several pages the count takes %1 first
  // and the file name then takes %2; the text for one page has no %1, so the name goes straight
  // into %2.
  if (error)
    showErrorMessage(translated("The pages could not be exported."));
  else
    SetStatusText((dialog.pages.size() == 1 ? translated("Exported 1 page to %2")
                                            : translated("Exported %1 pages to %2").arg(dialog.pages.size()))
                      .arg(QFileInfo(target).fileName()));
}

QString ExportCommands::askTarget(const QString& title, const ExportKind& kind, const std::vector<int>& pages) {
  const CTalvekSevoDoc& document = frame_.GetActiveDocument();
  const QString& own = document.GetPathName();
  // A document that has no path yet has no folder of its own, so the prompt starts in the usual
  // one.
  const QString folder = own.isEmpty() ? GetDialogStartFolder() : QFileInfo(own).absolutePath();
  // File prompts need a pattern with a star. A name like "Text (.txt)" becomes "Text (*.txt)", and
  // a plain "Text" with the suffix "txt" gets " (*.txt)" appended.
  QString filter = translated(kind.name).replace("(.", "(*.");
  if (!filter.contains(u'(')) filter += QString(" (*.%1)").arg(kind.suffix);
  return askSaveFile(&frame_, title, folder + u'/' + nameFor(QFileInfo(document.GetTitle()).completeBaseName(), pages),
                     filter, kind.suffix);
}

// True for any error, so that callers can return at once. For VNK_NOT_AVAILABLE the message kept
// by the error functions is shown and then cleared, so that it isn't left over for a later call.
// For other errors `text` is shown; it is translated here, so callers pass it untranslated.
bool ExportCommands::tell(int error, const char* text) {
  if (error == VNK_NOT_AVAILABLE) {
    showMessage(QString::fromStdString(vnkErrorMessage()));
    vnkErrorClear();
  } else if (error) {
    showErrorMessage(translated(text));
  }
  return error != 0;
}

// Shows at most three texts. Five of them give "a, b, c, …", and the callers put the full count
// beside it.
static QString firstOf(const std::vector<istr>& texts) {
  constexpr std::size_t kMost = 3;
  QStringList names;
  for (std::size_t i = 0; i < std::min(texts.size(), kMost); ++i) names << QString::fromStdU16String(texts[i]);
  if (texts.size() > kMost) names << QStringLiteral("…");
  return names.join(", ");
}

// Writes the pages as documents of one kind, either all together or one for each page, and then
// tells what had to be left out or changed. `names` is filled only for one file per page; a kind
// that is a folder asks for a folder with an empty list.
void ExportCommands::exportDocument(const std::vector<int>& pages, const ExportKind& kind, bool eachPage) {
  const std::string stem = QFileInfo(frame_.GetActiveDocument().GetTitle()).completeBaseName().toStdString();
  QStringList names;
  if (eachPage)
    for (const int page : pages) names << QString::fromStdString(exportGetPageName(stem, page) + '.' + kind.suffix);
  const QString target =
      eachPage || kind.IsFolder()
          ? askFolder(&frame_, translated("Select folder into which content will be extracted."), names)
          : askTarget(translated("Choose a filename for the output"), kind, pages);
  if (target.isEmpty()) return;
  ExportCount count;
  int error = 0;
  {
    CProgressDialog progress(translated("Exporting Document"), &frame_);
    // A kind that is a folder gets one of its own inside the chosen folder: "out" and the stem
    // "report" give "out/report". For other kinds the path is the target as it was chosen.
    const std::string path = target.toStdString() + (kind.IsFolder() ? '/' + stem : "");
    error = eachPage ? exportWriteEachPage(GetActiveDKDoc(), pages, kind, GetTalvekPreferences(), path, stem,
                                           progress.progress(), count)
                     : exportWritePages(GetActiveDKDoc(), pages, kind, GetTalvekPreferences(), path,
                                        progress.progress(), count);
  }
  // `count` is filled by the writers and reported only after success.
  if (tell(error, "The pages could not be exported.")) return;
  QString text =
      (count.pages == 1 ? translated("Exported 1 page to %2") : translated("Exported %1 pages to %2").arg(count.pages))
          .arg(QFileInfo(target).fileName());
  // Each remark is added only when its count is above zero, so an export with nothing to remark on
  // shows just the number of pages and the target.
  if (count.scans > 0) text += translated("; pages without text: %1").arg(count.scans);
  if (count.placed > 0)
    text += translated("; pages whose texts stand in boxes, so that their design stays: %1").arg(count.placed);
  if (count.backdrops > 0) text += translated("; drawings behind text left out: %1").arg(count.backdrops);
  if (!count.figures.empty())
    text += translated("; figures that are in no table: %1 (%2)").arg(count.figures.size()).arg(firstOf(count.figures));
  if (!count.names.empty())
    text += translated("; names beside tables left out: %1 (%2)").arg(count.names.size()).arg(firstOf(count.names));
  SetStatusText(text);
}

void ExportCommands::OnExportArticles() {
  DKDoc* doc = GetActiveDKDoc();
  // -1 asks for the articles of the whole document, and a page index for those of that page. The
  // dialog only picks between these two lists, so both are found before it opens.
  const std::vector<int> all = exportFindArticles(doc, -1),
                         onPage = exportFindArticles(doc, frame_.GetSevoView().GetCurrentPage());
  if (all.empty())
    return void(showMessage(
        translated("This document contains no articles. Use the\n'Article Tool' to create some, then try again.")));
  CExportArticlesDialog dialog(!onPage.empty(), &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  const ExportKind& kind = dialog.GetKind();
  // Refers to one of the two local lists, which outlive every use below.
  const std::vector<int>& articles = dialog.all() ? all : onPage;
  const std::string stem = QFileInfo(frame_.GetActiveDocument().GetTitle()).completeBaseName().toStdString();
  QStringList names;
  for (const int each : articles) names << QString::fromStdString(exportGetArticleName(stem, each) + '.' + kind.suffix);
  // Without page numbers askTarget proposes the bare title, as articles aren't bound to a choice
  // of pages.
  const QString target =
      dialog.filePerArticle()
          ? askFolder(&frame_, translated("Select folder into which content will be extracted."), names)
          : askTarget(translated("Save Exported Articles As"), kind);
  if (target.isEmpty()) return;
  int error = 0;
  {
    CProgressDialog progress(translated("Exporting Document"), &frame_);
    error = exportWriteArticles(doc, articles, kind, GetTalvekPreferences(), target.toStdString(), stem,
                                progress.progress());
  }
  if (tell(error, "The articles could not be exported.")) return;
  SetStatusText((articles.size() == 1 ? translated("Exported 1 article to %2")
                                      : translated("Exported %1 articles to %2").arg(articles.size()))
                    .arg(QFileInfo(target).fileName()));
}

// Says why when it refuses, so callers just return. It is for the ways in that OnUpdateExtract
// doesn't cover: the snapshot tool and the wishes.
bool ExportCommands::mayExport() {
  if (frame_.GetActiveDocument().CheckPermission(DK_PERM_COPY)) return true;
  showMessage(
      translated("This document does not allow export of its content.\nIf you know the master password for this "
                 "document, you can remove this restriction."));
  return false;
}

// Several boxes of a document get names of their own: with the number of the page, and theirs on it.
static QString nameForBox(const QString& stem, const CTalvekSevoView& view, const DKDict* box) {
  // Both numbers count from one. On the page with index 2, a box found at index 0 gives
  // "report03-01". The box is looked up on the current page, so it has to be one of that page.
  const int number = dkPageFindAnnot(view.GetCurrentDKPage(), box) + 1;
  return stem + QString::asprintf("%02d-%02d", view.GetCurrentPage() + 1, number);
}

void ExportCommands::exportTable(const DKDict* box) {
  if (!mayExport()) return;
  constexpr char kLast[] = "Export/TableFormat";
  const auto kinds = exportGetTableKinds();
  QStringList filters;
  // Filters and kinds keep the same order, so that an index into one is valid for the other.
  for (const ExportKind& kind : kinds) filters << translated(kind.name) + QString(" (*.%1)").arg(kind.suffix);
  // The last format is kept by its untranslated name, so another language or a changed order of
  // kinds doesn't matter. A name that isn't found, or none at all, leads to the first kind.
  const auto last = std::ranges::find(kinds, profile().value(kLast).toString().toStdString(), &ExportKind::name);
  const auto first = last == kinds.end() ? 0 : last - kinds.begin();
  QString chosen = filters[first];
  const CTalvekSevoDoc& document = frame_.GetActiveDocument();
  const QString& own = document.GetPathName();
  const QString folder = own.isEmpty() ? GetDialogStartFolder() : QFileInfo(own).absolutePath();
  const QString name = nameForBox(QFileInfo(document.GetTitle()).completeBaseName(), frame_.GetSevoView(), box);
  const QString target =
      askSaveFile(&frame_, translated("Copy table to file"), folder + u'/' + name, filters.join(QStringLiteral(";;")),
                  kinds[static_cast<std::size_t>(first)].suffix, &chosen);
  if (target.isEmpty()) return;
  // `chosen` holds the filter the prompt was left with. indexOf gives -1 for a text that isn't in
  // the list, and the maximum turns that into the first kind.
  const ExportKind& kind = kinds[static_cast<std::size_t>(std::max<qsizetype>(filters.indexOf(chosen), 0))];
  // Stored before writing, so the choice is remembered even if the export fails.
  profile().setValue(kLast, kind.name);
  int error = 0;
  {
    CProgressDialog progress(translated("Exporting Document"), &frame_);
    error = exportWriteTable(GetActiveDKDoc(), box, kind, GetTalvekPreferences(), target.toStdString(),
                             progress.progress());
  }
  if (!tell(error, "The table could not be exported."))
    SetStatusText(translated("Exported the table to %1").arg(QFileInfo(target).fileName()));
}

void ExportCommands::takeSnapshot(int page, const QRectF& area, DKDict* marked) {
  if (!mayExport()) return;
  SnapshotDlg dialog(dkDocGetPage(GetActiveDKDoc(), page), area, marked, &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  // Who may not change the document can export all the same.
  if (marked && frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY) &&
      dkAnnotGetImageBoxSettings(marked) != dialog.GetSettings())
    frame_.GetActiveDocument().Edit("Change Marked Area", DK_PERM_MODIFY, {DocChange::Annots, page, page}, [&] {
      // Reached only when the dialog's settings differ from those of the box, so accepting them
      // unchanged makes no edit.
      dkAnnotSetImageBoxSettings(marked, dialog.GetSettings());
      return 0;
    });
  // mayExport looked at the copy permission only; obscure hands DK_PERM_MODIFY to Edit for the
  // change to the page.
  if (dialog.obscures()) obscure(page, area);
}

// Covers a part of a page, given as it is shown.
void ExportCommands::obscure(int index, const QRectF& area) {
  // Passed to Edit as the work to do, and returns 0 for success or an error code.
  const auto cover = [&] {
    DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
    DKMatrix toPage;
    // The page's matrix leads from page to shown coordinates. The area comes as shown, so it needs
    // the inverse before anything is drawn on the page.
    calcInverseMatrix(toPage, dkPageGetMatrix(page));
    // In device grey 1 is white and 0 is black. The colour is given the address of this value, not
    // the number itself.
    static constexpr double kWhite = 1;
    const DKColour white{dkColourDevice(DKColourSpace::Family::Gray), &kWhite, {}};
    const Rect covered = dkRectTransform(toRect(area), toPage);
    return dkPageDrawRect(page, covered, {&white}) ? 0 : vnkErrorOr(VNK_OUT_OF_RANGE);
  };
  frame_.GetActiveDocument().Edit("Obscure Area", DK_PERM_MODIFY, {DocChange::Look, index, index, area}, cover,
                                  "The objects could not be changed.");
}

void AddExport(CMainFrame& frame) {
  // Ownership goes to the frame, whose tool and connections call back into the object.
  frame.AddCommands(std::make_unique<ExportCommands>(frame));
}
