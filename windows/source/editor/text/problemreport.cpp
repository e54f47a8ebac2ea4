/*
 * Checks the open document for print problems and lists them in a window that leads to each one
 * and can mend overset text. run() puts all findings into items_, and fillResults() lists those
 * whose kind is ticked, with rows_ telling which item each line stands for. Selecting a line sets
 * the buttons, and GoToResult() opens the right file and selects the text or the objects. After a
 * repair, refresh() runs the check again, since the old items describe places that may have
 * changed.
 */
#include "editor/text/problemreport.h"

#include <QCheckBox>
#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <QTreeWidget>
#include <algorithm>

#include "commandnames.h"
#include "dkd/document/dkdoccollection.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/visual/dkvisplaces.h"
#include "editor/text/texteditor.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "platform/windowplace.h"
#include "sevo/document/restrictions.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/msgbox.h"
#include "utils/progress.h"

namespace {

// In the order of the texts that fillResults() gives to a new line, so a column moved here has to
// move there too.
enum Column { Problem, Location, Page, File };

// Which kinds are listed.
const struct {
  const char* box;
  DKFlightCheckItem::Kind kind;
} kFilters[] = {{"overset", DKFlightCheckItem::Overset},
                {"textSize", DKFlightCheckItem::TextSize},
                {"resolution", DKFlightCheckItem::Resolution},
                {"colourSpace", DKFlightCheckItem::ColourSpace}};

QString problemOf(const DKFlightCheckItem& item) {
  switch (item.kind) {
    case DKFlightCheckItem::ColourSpace:
      return translated("Colour space not CMYK");
    case DKFlightCheckItem::Resolution:
      return translated("Low resolution (<300dpi)");
    case DKFlightCheckItem::TextSize:
      return translated("Auto-fit size change (%1%)").arg(item.value);
    default:
      return translated("Overset text");
  }
}
// Resolution is told first, by its number, then gradients of whatever other kind. What remains
// shows its own text, except a colour item without any, which stands for pictures.
QString locationOf(const DKFlightCheckItem& item) {
  if (item.kind == DKFlightCheckItem::Resolution) return translated("Picture with %1 dpi").arg(item.value);
  if (item.gradient) return translated("Gradients");
  return item.kind == DKFlightCheckItem::ColourSpace && item.text.empty() ? translated("Pictures")
                                                                          : QString::fromStdU16String(item.text);
}

}  // namespace

CFlightCheckResults::CFlightCheckResults(CMainFrame& frame, TextEditor& editor)
    : CResultsBaseDlg("ProblemReport", &frame), frame_(frame), editor_(editor) {
  GetList().header()->setStretchLastSection(false);
  GetList().header()->setSectionResizeMode(Location, QHeaderView::Stretch);
  // Under this restriction just the overset kind is ticked, and the boxes are locked so that it
  // stays that way. Otherwise both text kinds start ticked and the two for pictures and colours
  // don't.
  const bool textOnly = GetRestrictions().IsSet("FlightCheckOverset");
  for (const auto& filter : kFilters) {
    const bool text = filter.kind == DKFlightCheckItem::Overset || filter.kind == DKFlightCheckItem::TextSize;
    Item<QCheckBox>(filter.box)->setChecked(textOnly ? filter.kind == DKFlightCheckItem::Overset : text);
    Enable({filter.box}, !textOnly);
    // A ticked box only filters what was found before; the document isn't checked again.
    OnUser(filter.box, [this] { fillResults(); });
  }
  connect(Item<QPushButton>("refresh"), &QPushButton::clicked, this, &CFlightCheckResults::refresh);
  connect(Item<QPushButton>("autoFix"), &QPushButton::clicked, this, &CFlightCheckResults::autoFix);
  connect(Item<QPushButton>("fitting"), &QPushButton::clicked, this, [this] {
    // The command works on the text that goToText() has just selected, so it must not run when
    // that text's file didn't open.
    if (goToText() && CommandRouter::get().Run(Cmd::TextFitting)) refresh();
  });
  connect(&GetList(), &QTreeWidget::itemSelectionChanged, this, &CFlightCheckResults::updateButtons);
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::ContentLoaded, this, [this](CTalvekSevoDoc::Load how) {
    if (how == CTalvekSevoDoc::Load::Opened || how == CTalvekSevoDoc::Load::Created) hide();
  });
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::ContentClosed, this, &QWidget::hide);
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::Edited, this, [this](const DocChange& what) {
    if (what.what & DocChange::Members) hide();  // the items count its files
  });
  using Me = CFlightCheckResults;
  Command(Cmd::ProblemReport, &Me::OnFlightCheck, frame_.WhenOpen());
}

// Points into items_, so it holds until run() replaces them: take it anew after each refresh().
const DKFlightCheckItem* CFlightCheckResults::getItem() const {
  return GetRow() < 0 ? nullptr : &items_[rows_[static_cast<std::size_t>(GetRow())]];
}

void CFlightCheckResults::updateButtons() {
  const DKFlightCheckItem* item = getItem();
  const bool overset = item && item->kind == DKFlightCheckItem::Overset;
  Enable({"fitting"}, overset || (item && item->kind == DKFlightCheckItem::TextSize));
  Enable({"autoFix"}, overset);
}

void CFlightCheckResults::refresh() {
  run();
  fillResults();
}

// Needs a selected row, which updateButtons() sees to by enabling its two buttons for selected
// items alone. GoToResult() returns nothing, so success is told by comparing the open file with
// the item's; a negative member means that there is no file to open.
bool CFlightCheckResults::goToText() {
  GoToResult(GetRow());
  const int member = getItem()->member;
  return member < 0 || member == frame_.GetActiveDocument().GetPortfolioItem();
}

// Whatever it takes to be seen.
void CFlightCheckResults::autoFix() {
  if (!goToText()) return;
  editor_.Change("Text Fitting", [](DKTLSelection& range) {
    const int error = dkTLStorySetAutofitSettings(
        *range.story, {.shrink = true, .shrinkFonts = true, .shrinkLeading = true, .limits = {.minFontSize = 0.3}});
    // The settings come first because the fitting works by them. Either error is handed to
    // Change().
    return error ? error : dkTLAutofit(*range.story);
  });
  refresh();
}

void CFlightCheckResults::OnFlightCheck() {
  refresh();
  Open();
  if (getItem()) GoToResult(GetRow());
}

// What was found stays when the search is stopped, and when a page or file couldn't be read.
void CFlightCheckResults::run() {
  std::vector<DKFlightCheckItem> items;
  int error = 0;
  {
    CProgressDialog progress(translated("Preparing Problem Report"), &frame_);
    error = dkFlightCheckRun(frame_.GetActiveDocument().GetDKDoc(), false, &progress.progress(), items);
  }
  if (error && error != VNK_CANCEL) showErrorMessage(translated("Not all pages could be checked."));
  // Errors were dealt with above, or came from stopping, so none may stay behind for later calls.
  vnkErrorClear();
  // From here rows_ still counts in the old items, so fillResults() has to follow before a row is
  // looked up.
  items_ = std::move(items);
}

bool CFlightCheckResults::isShown(const DKFlightCheckItem& item) const {
  return std::any_of(std::begin(kFilters), std::end(kFilters), [&](const auto& filter) {
    return filter.kind == item.kind && Item<QCheckBox>(filter.box)->isChecked();
  });
}

void CFlightCheckResults::fillResults() {
  // The row is kept by its number, not by its item: when the problem in row 2 is mended, the one
  // that was in row 3 moves up and is selected next. With no selection it is the first row.
  const int row = std::max(GetRow(), 0);
  GetList().clear();
  rows_.clear();
  DKDoc* portfolio = frame_.GetActiveDocument().GetPortfolio();
  GetList().setColumnHidden(File, !portfolio);
  for (std::size_t i = 0; i < items_.size(); ++i) {
    const DKFlightCheckItem& item = items_[i];
    if (!isShown(item)) continue;
    rows_.push_back(i);
    auto* line = new QTreeWidgetItem({problemOf(item), locationOf(item), QString::number(item.page + 1)});
    line->setTextAlignment(Page, Qt::AlignRight | Qt::AlignVCenter);
    // The file's name is looked up by the item's member, which is an index into the files of the
    // portfolio.
    if (portfolio && item.member >= 0) {
      const DKCollectionFile& file = dkDocGetCollectionFiles(portfolio)[static_cast<std::size_t>(item.member)];
      line->setText(File, QString::fromStdString(file.name));
    }
    GetList().addTopLevelItem(line);
  }
  for (const int column : {Problem, Page, File}) GetList().resizeColumnToContents(column);
  SetRow(row);
  updateButtons();  // an emptied list doesn't tell
  Item<QLabel>("count")->setText(rows_.empty() ? translated("No problems of these kinds were found.")
                                               : translated("Number of issues: %1").arg(rows_.size()));
}

// All that is seen of a text is selected, so that it can be made smaller at once; all objects with a colour, so that
// they can get another one.
void CFlightCheckResults::GoToResult(int row) {
  const DKFlightCheckItem& item = items_[rows_[static_cast<std::size_t>(row)]];
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  CTalvekSevoView& view = frame_.GetSevoView();
  // Page numbers count within the item's own file, so that has to be open before anything is
  // looked up or selected.
  if (item.member >= 0 && !document.OpenPortfolioItem(item.member)) return;
  if (item.kind == DKFlightCheckItem::Overset || item.kind == DKFlightCheckItem::TextSize) {
    view.SetToolMode(CTalvekSevoView::TextTool);
    editor_.SetMark({item.page, item.end, item.length});
    return moveWindowOff(*this, view.GetSubject());
  }
  DKPage* page = dkDocGetPage(document.GetDKDoc(), item.page);
  const std::vector<DKVisual*> objects = page ? dkFlightCheckItemObjects(page, item) : std::vector<DKVisual*>();
  if (objects.empty()) return;
  view.SetToolMode(CTalvekSevoView::ObjectTool);
  document.setSelection({item.page, dkPageGetPlaces(page, objects)});
  // The object's box is in the page's own coordinates, while the view wants them as the page is
  // shown. The first object is enough to scroll to, even when many are selected.
  const Rect seen = dkRectTransform(objects.front()->bbox, dkPageGetMatrix(page));
  view.EnsureRectVisible(item.page, QRectF(seen.left, seen.bottom, seen.width(), seen.height()));
  moveWindowOff(*this, view.GetSubject());
}
