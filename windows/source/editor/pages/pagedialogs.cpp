/*
 * Sets up the page dialogs and checks their answers before they close. Constructors bind fields to
 * controls and limit the page numbers; the OnOK methods turn the input into the list `pages`, or
 * show a message and leave the dialog open. Users see page numbers from 1, while lists and indexes
 * handed to the commands count from 0.
 */
#include "editor/pages/pagedialogs.h"

#include <QDoubleSpinBox>
#include <QFileInfo>
#include <QLabel>
#include <numeric>

#include "dkd/document/dkpage.h"
#include "platform/resource.h"
#include "sevo/document/restrictions.h"
#include "utils/msgbox.h"
#include "utils/pagenumber.h"
#include "utils/prefs.h"

// A document keeps at least one page.
void DeletePageDialog::OnOK() {
  pages = range_.GetPages();
  // The dialog stays open without a further message here. Callers rely on a list that is not empty
  // after OK.
  if (pages.empty()) return;
  if (static_cast<int>(pages.size()) < pageCount_) return End(Accepted);
  showMessage(translated("Please enter a valid page range") + QStringLiteral("\n\n") +
              translated("A document cannot lose all its pages."));
}

ExtractPageDialog::ExtractPageDialog(int pageCount, const PageSelection& selection, QWidget* parent)
    : PageRangeDialog("ExtractPages", pageCount, selection, parent) {
  Bind("separate", separate);
  constexpr char kSeparate[] = "OnExtractFilePerPage";
  // A disabled choice vanishes altogether; a greyed one stays visible but cannot be ticked.
  item("separate")->setVisible(!GetRestrictions().IsDisabled(kSeparate));
  if (!GetRestrictions().IsGreyed(kSeparate)) return;
  auto* box = Item<QAbstractButton>("separate");
  box->setEnabled(false);
  box->setText((box->text() + u' ' + GetRestrictions().GetText("GreySuffix")).trimmed());  // why it can't be had
}

RotatePageDialog::RotatePageDialog(const DKDoc* doc, const PageSelection& selection, int currentRotation,
                                   Direction direction, QWidget* parent)
    : PageRangeDialog("RotatePages", dkDocGetPageCount(doc), selection, parent), direction_(direction) {
  // The direction passed in is the first choice, and the bound field holds the final one for
  // GetQuadrants.
  Bind("direction", direction_);
  // Rotation is kept in quarter turns, so 3 is shown as 270 degrees.
  Item<QLabel>("rotation")->setText(QString::number(currentRotation * 90) + QChar(0xB0));
}

CSplitDoc::CSplitDoc(int pageCount, QWidget* parent) : CDialog("SplitDocument", parent) {
  Bind("pages", pages, "splitNum");
  limitPageNumber(*this, "pages", nullptr, pageCount);
}

// The number of a longer document would leave this one whole.
void CSplitDoc::OnInitDialog() {
  // The number is remembered between documents: a remembered 10 does not fit one of 5 pages and
  // becomes 2. Show then puts the corrected field into the control.
  if (pages > Item<QDoubleSpinBox>("pages")->maximum()) pages = kUsual;
  Show();
}

ResizePageDialog::ResizePageDialog(int pageCount, const PageSelection& selection, QSizeF now, QWidget* parent)
    : PageRangeDialog("ResizePages", pageCount, selection, parent), size_(*this, now) {
  Bind("contents", contents, "ResizePageDialog/initPageContents");
}

DKNewSize ResizePageDialog::GetKind() const {
  if (size_.IsFactor()) return DKNewSize::Factors;
  // Needs the final page list, so it is to be asked after OK. For a single page an upright paper
  // size is taken as plain points.
  return pages.size() > 1 && size_.IsUprightPaper() ? DKNewSize::Paper : DKNewSize::Points;
}

void ResizePageDialog::OnOK() {
  size_.Remember();
  PageRangeDialog::OnOK();
}

ReorderPageDialog::ReorderPageDialog(int pageCount, const PageSelection& selection, QWidget* parent)
    : CDialog("ReorderPages", parent),
      selection_(selection),
      from_(selection.GetFirst() + 1),
      to_(selection.GetLast() + 1),
      place_(*this, pageCount, selection.current) {
  Bind("from", from_);
  Bind("to", to_);
  limitPageNumber(*this, "from", nullptr, pageCount);
  limitPageNumber(*this, "to", "count", pageCount);
  // Raising the first page drags the last one along: with 3 to 5, typing 8 as the first gives 8 to
  // 8.
  OnUser("from", [this] {
    Read();
    if (to_ > 0) to_ = std::max(from_, to_);  // else what stands there is no page, and OK tells so
    Show();
  });
  // Pages that are parted are moved as they were selected.
  for (const char* control : {"fromLabel", "from", "toLabel", "to", "count"})
    item(control)->setVisible(!selection.IsParted());
  item("selected")->setVisible(selection.IsParted());
  Item<QLabel>("selected")->setText(selection.GetText());
}

// Pages cannot go in between themselves; before or behind themselves they stay where they are.
void ReorderPageDialog::OnOK() {
  // A parted selection is taken over as it is; the number boxes are hidden then and the checks
  // below do not apply.
  pages = selection_.pages;
  if (!selection_.IsParted()) {
    if (from_ > to_) std::swap(from_, to_);
    // from_ and to_ count from 1, the target from 0. For pages 3 to 5, which are indexes 2 to 4,
    // the targets 3 and 4 are refused, while 2 and 5 lie right before and behind them.
    if (GetTarget() >= from_ && GetTarget() < to_) {
      showMessage(translated("Unable To reorder Page/s\nLocation is in the page ranges"));
      return;
    }
    pages.resize(static_cast<std::size_t>(to_ - from_ + 1));
    // Pages 3 to 5 become the indexes 2, 3, 4, in the ascending order that MovePagesTo needs.
    std::iota(pages.begin(), pages.end(), from_ - 1);
  }
  End(Accepted);
}

InsertPagesDialog::InsertPagesDialog(const QString& file, DKDoc* source, int pageCount, int currentPage,
                                     QWidget* parent)
    : PageRangeDialog("InsertPages", dkDocGetPageCount(source), {0}, parent), place_(*this, pageCount, currentPage) {
  // The range belongs to the source file, so its number boxes get that document, while place_
  // counts the pages of the open one.
  for (const char* number : {"from", "to"}) Item<PageNumberBox>(number)->SetDocument(source);
  Item<QLabel>("file")->setText(QFileInfo(file).fileName());
  range_.ChooseAll();
}

InsertPagesDialog::InsertPagesDialog(const QString& file, DKDoc* source, QWidget* parent)
    : InsertPagesDialog(file, source, 1, 0, parent) {
  // The count 1 and page 0 passed above are only fillers for the hidden controls, so GetIndex has
  // no meaning for this form of the dialog.
  item("placement")->parentWidget()->hide();
}

InsertNewPageDialog::InsertNewPageDialog(int pageCount, int currentPage, QWidget* parent)
    : CDialog("InsertNewPage", parent), place_(*this, pageCount, currentPage), size_(*this) {
  Bind("pages", pages);
}

ReplacePageDialog::ReplacePageDialog(const QString& file, DKDoc* source, int pageCount, int currentPage,
                                     QWidget* parent)
    : CDialog("ReplacePage", parent), target_(currentPage + 1) {
  Bind("source", source_);
  Bind("target", target_);
  // Each number has its own limit: this one the pages of the source, the target those of the open
  // document. The getters subtract 1 to give indexes.
  limitPageNumber(*this, "source", "sourceCount", dkDocGetPageCount(source));
  Item<PageNumberBox>("source")->SetDocument(source);
  limitPageNumber(*this, "target", "targetCount", pageCount);
  Item<QLabel>("file")->setText(QFileInfo(file).fileName());
}
