/*
 * Copies the selected objects to other pages, deletes their counterparts there, and saves a copy
 * of the document with its texts turned into outlines. For the first two, a dialog yields the
 * pages and the kind of work, the user confirms pages that differ from the source page, and
 * DKAcrossPages takes up the objects once and is then applied page by page. Headers that are to be
 * deleted go a separate way, before the rest. The outlines are made in a copy, so the open
 * document is not edited.
 */
#include "editor/objects/acrosspages.h"

#include <QPushButton>
#include <algorithm>

#include "commandnames.h"
#include "corvan2/doc/replace/pagenumbers.h"
#include "dkd/content/dkpageplace.h"
#include "dkd/document/dkpage.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkoutlines.h"
#include "editor/objects/objecttool.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/pagenumber.h"
#include "utils/progress.h"

namespace {

// By how many pages differ, the third standing for all others.
constexpr const char* kCloneWarnings[] = {
    "Page %1 has a different size or rotation to the source page.\n\nYour cloned objects may appear in the wrong "
    "position on this page.\n\nDo you wish to continue?",
    "Pages %1 and %2 have different sizes (or rotations) to the source page.\n\nYour cloned objects may appear in the "
    "wrong position on these pages.\n\nDo you wish to continue?",
    "Pages %1, %2, %3, and possibly others have different sizes (or rotations) to the source page.\n\nYour cloned "
    "objects may appear in the wrong position on these pages.\n\nDo you wish to continue?"};
// Needs as many entries as kCloneWarnings, since confirmPlaces takes its limit from that array and
// uses the index for both.
constexpr const char* kDeleteWarnings[] = {
    "Page %1 has a different size or rotation to the source page.\n\nObjects may be deleted from the wrong position on "
    "this page.\n\nDo you wish to continue?",
    "Pages %1 and %2 have different sizes (or rotations) to the source page.\n\nObjects may be deleted from the wrong "
    "position on these pages.\n\nDo you wish to continue?",
    "Pages %1, %2, %3, and possibly others have different sizes (or rotations) to the source page.\n\nObjects may be "
    "deleted from the wrong position on these pages.\n\nDo you wish to continue?"};

}  // namespace

CDuplicateAcrossPagesDialog::CDuplicateAcrossPagesDialog(bool deletes, int pageCount, const PageSelection& selection,
                                                         QWidget* parent)
    : PageRangeDialog(deletes ? "DeleteAcrossPages" : "CloneAcrossPages", pageCount, selection, parent),
      deletes_(deletes) {
  Item<QPushButton>("ok")->setText(translated(deletes ? "&Delete" : "&Clone"));
  item("range.current")->hide();                       // that is where the objects are
  if (selection.pages.size() < 2) range_.ChooseAll();  // the current one is always selected as a thumbnail
  if (!deletes) Bind("replace", replace_);
}

DKAcrossPages::What CDuplicateAcrossPagesDialog::GetWhat() const {
  // Deleting comes first; replace_ has a control only when objects are cloned and stays false
  // otherwise.
  return deletes_ ? DKAcrossPages::Delete : replace_ ? DKAcrossPages::Replace : DKAcrossPages::Copy;
}

AcrossPages::AcrossPages(CMainFrame& frame, ObjectTool& tool) : frame_(frame), tool_(tool) {
  using Me = AcrossPages;
  // Both commands share one handler, which tells them apart by the id it is given.
  CommandRange(Cmd::CopyAcrossPages, Cmd::DeleteAcrossPages, &Me::OnAcross, &Me::OnUpdateAcross);
  Command(Cmd::CreateOutlines, &Me::OnOutlines, frame_.WhenAllowed(DK_PERM_MODIFY));
}

void AcrossPages::OnUpdateAcross(CCmdUI& ui) {
  ui.Enable(!tool_.GetChangeable().empty() && dkDocGetPageCount(GetActiveDKDoc()) > 1);
}

// Returns true without a question when every chosen page is like the source page, otherwise what
// the user answers.
bool AcrossPages::confirmPlaces(const std::vector<int>& pages, bool deletes) const {
  DKDoc* doc = GetActiveDKDoc();
  QStringList others;
  for (const int index : pages) {
    if (!DKAcrossPages::IsAlike(dkDocGetPage(doc, index), tool_.page())) others << GetPageName(doc, index);
    // Three names are enough for the longest text, so the search ends there and a long document is
    // not gone through in vain.
    if (others.size() == std::ssize(kCloneWarnings)) break;
  }
  if (others.empty()) return true;
  QString text = translated((deletes ? kDeleteWarnings : kCloneWarnings)[others.size() - 1]);
  // Each arg fills the lowest marker that is left, so the names 4 and 9 give "Pages 4 and 9".
  for (const QString& page : others) text = text.arg(page);
  return showMessage(text, true);
}

// They are locked where they lie on the other pages, and known by what they are.
bool AcrossPages::deleteHeaders(const std::vector<int>& pages) {
  // The call wants a counter; its result is not used here.
  int count = 0;
  // The list of pages must not be empty, because its front and back go into the description of the
  // change.
  return frame_.GetActiveDocument().Edit(
      "Delete Across Pages", DK_PERM_MODIFY, {DocChange::PageList, pages.front(), pages.back()},
      [&] { return dkDocRemovePlaced(GetActiveDKDoc(), DKPlaced::Header, count, &pages); },
      "The objects could not be changed.");
}

void AcrossPages::OnAcross(int id) {
  const bool deletes = id == Cmd::DeleteAcrossPages;
  DKDoc* doc = GetActiveDKDoc();
  CDuplicateAcrossPagesDialog dialog(deletes, dkDocGetPageCount(doc), frame_.GetPageSelection(), &frame_);
  if (dialog.DoModal() != QDialog::Accepted || !confirmPlaces(dialog.pages, deletes)) return;
  std::vector<DKVisual*> objects = tool_.GetSelectedInOrder();
  const auto isHeader = [](const DKVisual* each) { return dkVisIsPlaced(each, DKPlaced::Header); };
  // Takes the headers out of the list and notes that there were some. When cloning, the test stops
  // at deletes, so headers stay in the list and are copied like other objects.
  const bool headers = deletes && std::erase_if(objects, isHeader) > 0;
  DKAcrossPages across;
  // Has to come before anything is deleted and before the tool leaves, as it needs the tool's page
  // and the objects on it. A result other than zero is an error.
  if (across.Begin(tool_.page(), objects, dialog.GetWhat()))
    return showErrorMessage(translated("The objects could not be copied."));
  // Ends here if the headers could not be deleted, or if nothing but headers was selected.
  if (headers && (!deleteHeaders(dialog.pages) || objects.empty())) return;
  const int source = tool_.GetKeptPage();
  // The source page can be among the chosen ones, and then the selected objects themselves may be
  // deleted. The tool leaves beforehand so that it does not hold on to them.
  const bool goes = deletes && std::find(dialog.pages.begin(), dialog.pages.end(), source) != dialog.pages.end();
  if (goes) tool_.Leave();
  QString leftOut;
  int numbers = 0;
  frame_.GetActiveDocument().EditEachPage(
      deletes ? "Delete Across Pages" : "Copy Across Pages", dialog.pages,
      [&](DKPage* page) {
        const int error = across.Apply(page);
        // Copies can bring page numbers along, which have to be brought up to date for their new
        // page. This is left out after an error and when deleting.
        return error || deletes ? error : vnkPageUpdateNumbers(page, numbers);
      },
      leftOut);
  if (!leftOut.isEmpty()) showMessage(leftOut);
}

// ---- Texts as shapes

// The document is copied as it is now, and the copy converted.
void AcrossPages::OnOutlines() {
  const bool wanted = showMessage(
      translated("This will convert all text to vector outlines and save the result to a new PDF.\n\nIt looks the same "
                 "and needs no fonts, but its text can no longer be edited, searched or copied. The open document "
                 "stays as it is.\n\nDo you want to continue?"),
      true);
  if (!wanted) return;
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  // An empty name ends the command without a message.
  const QString target = document.AskCopyName(translated("Convert Text to Outlines"), translated("-outlines"));
  if (target.isEmpty()) return;
  std::size_t kept = 0;
  const int error = document.SaveChangedCopy(target, [&](std::unique_ptr<DKDoc>& copy) {
    // The progress window lives only as long as the conversion, so it is gone before the result is
    // reported.
    CProgressDialog progress(translated("Convert Text to Outlines"), &frame_);
    return dkDocCreateTextOutlines(copy, &progress.progress(), kept);
  });
  if (error) return showErrorMessage(translated("The document could not be saved."));
  QString result = translated("Saved as '%1'.").arg(target);
  // The count was filled during the conversion; the sentence is added only when some texts stayed
  // text.
  if (kept) result += u' ' + translated("Texts whose fonts have no outlines stay text: %1").arg(kept);
  ShowNotice(result);
}
