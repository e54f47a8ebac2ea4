/*
 * Fills the page dialogs and checks them when the user presses OK. The constructors bind members
 * to the controls by name, set the limits and preselect pages from the selection or the current
 * page. Where a range of pages is asked for, OnOK() fetches it into `pages` and closes the dialog
 * only if there is something in it, so a caller finds a usable list after Accepted. Page numbers
 * on the controls start at 1, indices in the program at 0.
 */
#include "editor/pagedialogs.h"

#include <QDoubleSpinBox>
#include <QFileInfo>
#include <QLabel>

#include "dkd/document/dkpage.h"
#include "platform/resource.h"
#include "utils/msgbox.h"

// The count is kept beside the range because OnOK() compares the two.
DeletePageDialog::DeletePageDialog(int pageCount, const PageSelection& selection, QWidget* parent)
    : CDialog("DeletePages", parent), pageCount_(pageCount), range_(*this, pageCount, selection) {}

// A document keeps at least one page.
void DeletePageDialog::OnOK() {
  pages = range_.GetPages();
  // Nothing usable was entered: the dialog stays open for another try.
  if (pages.empty()) return;
  // Of 5 pages, 4 may go; with all 5 the message below appears and the dialog stays open. `pages`
  // is filled even then, so it counts only after Accepted.
  if (static_cast<int>(pages.size()) < pageCount_) return End(Accepted);
  showMessage(translated("Please enter a valid page range") + QStringLiteral("\n\n") +
              translated("A document cannot lose all its pages."));
}

ExtractPageDialog::ExtractPageDialog(int pageCount, const PageSelection& selection, QWidget* parent)
    : CDialog("ExtractPages", parent), range_(*this, pageCount, selection) {
  Bind("separate", separate);
}

void ExtractPageDialog::OnOK() {
  pages = range_.GetPages();
  // An empty list leaves the dialog open, as in the other dialogs with a range.
  if (!pages.empty()) End(Accepted);
}

RotatePageDialog::RotatePageDialog(const DKDoc* doc, const PageSelection& selection, int currentRotation,
                                   Direction direction, QWidget* parent)
    : CDialog("RotatePages", parent), direction_(direction), range_(*this, dkDocGetPageCount(doc), selection) {
  // The control begins with the direction that the caller passed, and the user can still choose
  // another one.
  Bind("direction", direction_);
  // The rotation comes in quarter turns: 3 is shown as 270.
  Item<QLabel>("rotation")->setText(translated("%1 degs").arg(currentRotation * 90));
}

void RotatePageDialog::OnOK() {
  pages = range_.GetPages();
  if (!pages.empty()) End(Accepted);
}

RemoveCropDialog::RemoveCropDialog(int pageCount, const PageSelection& selection, QWidget* parent)
    : CDialog("RemoveCrop", parent), range_(*this, pageCount, selection) {}

void RemoveCropDialog::OnOK() {
  pages = range_.GetPages();
  if (!pages.empty()) End(Accepted);
}

ResizePageDialog::ResizePageDialog(int pageCount, const PageSelection& selection, QWidget* parent)
    : CDialog("ResizePages", parent), range_(*this, pageCount, selection), size_(*this) {
  size_.HideCurrent();
}

void ResizePageDialog::OnOK() {
  pages = range_.GetPages();
  if (!pages.empty()) End(Accepted);
}

ReorderPageDialog::ReorderPageDialog(int pageCount, const PageSelection& selection, QWidget* parent)
    : CDialog("ReorderPages", parent),
      from_(selection.first + 1),
      to_(selection.last + 1),
      place_(*this, pageCount, selection.current) {
  Bind("from", from_);
  Bind("to", to_);
  limitPageNumber(*this, "from", nullptr, pageCount);
  limitPageNumber(*this, "to", "count", pageCount);
  // The end of the range can't lie before its start. A spin box below its new minimum moves up to
  // it: with 3 to 5, a start of 7 makes the end 7 as well.
  OnUser("from", [this] { Item<QDoubleSpinBox>("to")->setMinimum(Item<QDoubleSpinBox>("from")->value()); });
}

// Pages cannot go in between themselves; before or behind themselves they stay where they are.
void ReorderPageDialog::OnOK() {
  // The target is an index in the present order. For pages 2 to 4, the targets 3 and 4 are
  // refused, while 2 (before them) and 5 (behind them) leave everything as it is and are accepted.
  if (GetTarget() > GetFirst() && GetTarget() <= GetLast()) {
    showMessage(translated("Unable To reorder Page/s\nLocation is in the page ranges"));
    return;
  }
  End(Accepted);
}

InsertPagesDialog::InsertPagesDialog(const QString& file, int sourceCount, int pageCount, int currentPage,
                                     QWidget* parent)
    : CDialog("InsertPages", parent), range_(*this, sourceCount, {0, 0, 0}), place_(*this, pageCount, currentPage) {
  Item<QLabel>("file")->setText(QFileInfo(file).fileName());
  // Nothing is selected in the other file, so all its pages are offered at first instead of the
  // {0, 0, 0} above.
  range_.ChooseAll();
}

void InsertPagesDialog::OnOK() {
  pages = range_.GetPages();
  if (!pages.empty()) End(Accepted);
}

InsertNewPageDialog::InsertNewPageDialog(int pageCount, int currentPage, QWidget* parent)
    : CDialog("InsertNewPage", parent), place_(*this, pageCount, currentPage), size_(*this) {
  // There is no list of pages to check, so this dialog has no OnOK() of its own.
  Bind("pages", pages);
}

ReplacePageDialog::ReplacePageDialog(const QString& file, int sourceCount, int pageCount, int currentPage,
                                     QWidget* parent)
    : CDialog("ReplacePage", parent), target_(currentPage + 1) {
  Bind("source", source_);
  Bind("target", target_);
  limitPageNumber(*this, "source", "sourceCount", sourceCount);
  limitPageNumber(*this, "target", "targetCount", pageCount);
  Item<QLabel>("file")->setText(QFileInfo(file).fileName());
}

GoToPageDialog::GoToPageDialog(int pageCount, int currentPage, QWidget* parent)
    : CDialog("GoToPage", parent), page_(currentPage + 1) {
  Bind("page", page_);
  limitPageNumber(*this, "page", "count", pageCount);
  // What is typed first replaces the number, so the user need not delete it.
  Item<QDoubleSpinBox>("page")->selectAll();
}
