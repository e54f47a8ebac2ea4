/*
 * Searches the open document page by page and stops at the first page that has a match. FindNext
 * steps through the matches of that page while the text, the options and the current page stay the
 * same; otherwise it runs searchPage over the pages in turn. searchPage fills page_ and matches_,
 * show picks one match through current_, and paint, which the view calls as a layer, draws from
 * these three. Forget empties them, so no marks stay behind after a cancel, a stopped search or
 * one without result.
 */
#include "editor/finddlg.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPainter>
#include <QPushButton>

#include "dkd/document/dkdoc.h"
#include "global/vnkerror.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/appservices.h"
#include "sevo/mainframe.h"
#include "sevo/view.h"
#include "utils/progress.h"

namespace {
constexpr int kHistory = 20;
constexpr char kPlaceKey[] = "Places/Find";
constexpr char kHistoryKey[] = "Find Replace/Find";
}  // namespace

CFindDialog::CFindDialog(CMainFrame& frame) : CDialog("Find", &frame), frame_(frame) {
  auto* text = Item<QComboBox>("text");
  // The list is kept by remember, so Enter must not add a row of its own.
  text->setInsertPolicy(QComboBox::NoInsert);
  text->addItems(profile().value(kHistoryKey).toStringList());
  auto* next = Item<QPushButton>("next");
  next->setAutoDefault(true);
  next->setDefault(true);
  connect(next, &QPushButton::clicked, this, [this] { FindNext(); });
  connect(Item<QPushButton>("previous"), &QPushButton::clicked, this, [this] { FindNext(false); });
  frame.GetSevoView().AddLayer([this](QPainter& painter, int page) { paint(painter, page); });
}

void CFindDialog::Open() {
  if (!isVisible()) {
    // Beside the text: in the upper right corner, until the user puts it elsewhere.
    adjustSize();
    const CTalvekSevoView& view = frame_.GetSevoView();
    move(view.mapToGlobal(QPoint(view.width() - width() - 24, 8)));
    // With nothing stored the array is empty, restoreGeometry does nothing and the corner computed
    // above stays.
    restoreGeometry(profile().value(kPlaceKey).toByteArray());
  }
  QDialog::show();
  activateWindow();
  auto* text = Item<QComboBox>("text");
  text->setFocus();
  text->lineEdit()->selectAll();
}

void CFindDialog::OnCancel() {
  profile().setValue(kPlaceKey, saveGeometry());
  hide();
  Forget();
}

void CFindDialog::Forget() {
  page_ = -1;
  matches_.clear();
  frame_.GetSevoView().viewport()->update();
}

void CFindDialog::remember(const QString& text) {
  auto* list = Item<QComboBox>("text");
  // The new text goes first and its older copy is skipped, so a repeated search moves up instead
  // of appearing twice.
  QStringList history{text};
  for (int i = 0; i < list->count(); ++i) {
    if (list->itemText(i) != text && history.size() < kHistory) history << list->itemText(i);
  }
  // This empties the edit field too; filling an empty box makes its first row current, which
  // brings the typed text back.
  list->clear();
  list->addItems(history);
  profile().setValue(kHistoryKey, history);
}

bool CFindDialog::searchPage(int index) {
  matches_.clear();
  page_ = index;
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
  if (!page) return false;
  const DKPageText text = dkPageGetText(page);
  const DKMatrix shown = dkPageGetMatrix(page);
  for (const DKTextRange& range : dkPageTextFind(text, search_)) {
    std::vector<Rect> boxes = dkPageTextGetBoxes(text, range);
    // Boxes are turned into the space of the shown page here, once, so that show and paint can use
    // them as they are.
    for (Rect& box : boxes) box = dkRectTransform(box, shown);
    if (!boxes.empty()) matches_.push_back(std::move(boxes));
  }
  // Pages are released as the search passes them; one with a match is kept, as it is shown next.
  if (matches_.empty()) frame_.GetSevoView().ReleasePage(index);
  return !matches_.empty();
}

// From the match that is shown, or from the page that is, once round the document.
void CFindDialog::FindNext(bool forward) {
  DKDoc* doc = GetActiveDKDoc();
  const QString typed = Item<QComboBox>("text")->currentText();
  if (!doc || typed.isEmpty()) return Open();
  const DKTextSearch search{typed.toStdU16String(), Item<QCheckBox>("matchCase")->isChecked(),
                            Item<QCheckBox>("wholeWords")->isChecked()};
  // Compared before search_ is overwritten. A changed option counts as a new search even if the
  // text is the same.
  const bool same =
      search.text == search_.text && search.matchCase == search_.matchCase && search.wholeWords == search_.wholeWords;
  search_ = search;
  if (!same) remember(typed);
  const int count = dkDocGetPageCount(doc), current = frame_.GetSevoView().GetCurrentPage();
  // If the user has turned to another page, the search starts afresh from there.
  const bool goesOn = same && page_ == current && !matches_.empty();
  // current_ is unsigned, so it is tested before one is taken off.
  if (goesOn && (forward ? current_ + 1 < matches_.size() : current_ > 0))
    return show(page_, forward ? current_ + 1 : current_ - 1);

  auto* status = Item<QLabel>("status");
  const int start = goesOn ? current + (forward ? 1 : -1) : current;
  {
    CProgressDialog progress(translated("Find"), this);
    for (int i = 0; i < count; ++i) {
      // Wraps both ways: with 5 pages, going back from page 0 gives start -1, and (-1 % 5 + 5) % 5
      // is 4, the last page. When a search goes on, the page it came from is the last one tried,
      // so a sole match is found again.
      const int page = ((start + (forward ? i : -i)) % count + count) % count;
      if (searchPage(page)) return show(page, forward ? 0 : matches_.size() - 1);
      if (progress.progress().Add(100.0 / count)) {
        vnkErrorClear();
        Forget();
        return status->clear();  // stopped: it may well be on the pages that were not searched
      }
    }
  }

  Forget();
  status->setText(translated("'%1' was not found.").arg(typed));
}

void CFindDialog::show(int page, std::size_t match) {
  current_ = match;
  const Rect& box = matches_[match].front();
  CTalvekSevoView& view = frame_.GetSevoView();
  if (page != view.GetCurrentPage()) frame_.GoToPage(page);
  // Page coordinates grow upwards, so bottom is the smaller y and the height comes out positive.
  view.EnsureRectVisible(page, QRectF(box.left, box.bottom, box.right - box.left, box.top - box.bottom));
  view.viewport()->update();
  Item<QLabel>("status")->setText(translated("Page %1: %2 of %3").arg(page + 1).arg(match + 1).arg(matches_.size()));
}

void CFindDialog::paint(QPainter& painter, int page) const {
  if (page != page_) return;
  // Multiplying leaves dark letters readable under the colour.
  painter.setCompositionMode(QPainter::CompositionMode_Multiply);
  for (std::size_t i = 0; i < matches_.size(); ++i) {
    for (const Rect& box : matches_[i]) {
      const QRectF place(box.left, box.bottom, box.right - box.left, box.top - box.bottom);
      painter.fillRect(frame_.GetSevoView().PageRectToClient(page, place),
                       i == current_ ? QColor(255, 170, 60) : QColor(255, 240, 120));
    }
  }
  painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
}
