/*
 * Turns the reach of an area (its own page, up to a chosen page, or to the end) into a page count
 * and back. SetUp has to fill the bound members before the controls are shown; GetPages reads them
 * afterwards, and the range dialog's OnOK writes the count into the caller's setup, which must
 * outlive the dialog. Page indexes start at 0, the numbers in the field at 1.
 */
#include "editor/links/areapages.h"

#include <QAbstractButton>
#include <QDoubleSpinBox>
#include <algorithm>

#include "platform/resource.h"
#include "utils/pagecontrols.h"

AreaPagesControls::AreaPagesControls(CDialog& dialog) : dialog_(dialog) {
  dialog.Bind("pages", choice_);
  dialog.Bind("lastPage", lastPage_);
  dialog.OnUser("lastPage", [&dialog] { dialog.Item<QAbstractButton>("pages.to")->setChecked(true); });
  dialog.OnUser("pages", [&dialog] {
    if (!dialog.Item<QAbstractButton>("pages.to")->isChecked()) return;
    dialog.item("lastPage")->setFocus();
    dialog.Item<QDoubleSpinBox>("lastPage")->selectAll();
  });
}

void AreaPagesControls::SetUp(int page, int pageCount, int pages) {
  page_ = page;
  pageCount_ = pageCount;
  // For index 2 of 10 pages and a count of 3, 3 < 8 chooses ToPage and the field gets 2 + 3 = 5;
  // GetPages then returns 5 - 2 = 3. A count of 8 or more becomes ToEnd.
  choice_ = pages <= 1 ? Current : pages < pageCount - page ? ToPage : ToEnd;
  lastPage_ = pages <= 1 ? pageCount : page + std::min(pages, pageCount - page);
  limitPageNumber(dialog_, "lastPage", "count", pageCount);
  dialog_.Item<QDoubleSpinBox>("lastPage")->setMinimum(page + 1);
  dialog_.Enable({"pages.end", "pages.to", "lastPage"}, page + 1 < pageCount);
}

int AreaPagesControls::GetPages() const {
  return choice_ == Current ? 1 : choice_ == ToEnd ? VNKAnnotSetup::kToEnd : std::max(lastPage_ - page_, 1);
}

CLinkPageRangeDialog::CLinkPageRangeDialog(VNKAnnotSetup& setup, int page, int pageCount, QWidget* parent)
    : CDialog("AreaRange", parent), setup_(setup), pages_(*this) {
  const bool table = setup.kind == VNKAnnotKind::Table;
  setWindowTitle(translated(table ? "Table box" : "Image box"));
  item("ignoreBorders")->setVisible(table);
  Bind("visible", setup.visible);
  Bind("ignoreBorders", setup.ignoresBorders);
  pages_.SetUp(page, pageCount, setup.pages);
}

void CLinkPageRangeDialog::OnOK() {
  setup_.pages = pages_.GetPages();
  End(Accepted);
}
