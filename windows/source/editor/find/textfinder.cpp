#include "editor/find/textfinder.h"

#include <QPainter>
#include <algorithm>

#include "corvan2/vnkpagetext.h"
#include "dkd/visual/dkvisual.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "platform/windowplace.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/progress.h"

bool FindPages::Has(int page) const {
  const bool even = page % 2 != 0;  // of the numbers from 1
  return (marked.empty() || marked.contains(page)) && page >= first && (last < 0 || page <= last) &&
         (restriction == 0 || even == (restriction == 1));
}

TextFinder::TextFinder(CMainFrame& frame) : frame_(frame) {
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::ContentGoing, this, &TextFinder::Forget);
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::Edited, this, &TextFinder::Forget);
  frame.GetSevoView().AddLayer([this](QPainter& painter, int page) { paint(painter, page); });
}

void TextFinder::Forget() {
  page_ = -1;
  ranges_.clear();
  boxes_.clear();
  seen_.clear();
  frame_.GetSevoView().viewport()->update();
}

bool TextFinder::searchPage(int index) {
  ranges_.clear();
  boxes_.clear();
  seen_.clear();
  page_ = index;
  DKPage* page = pages.Has(index) ? dkDocGetPage(GetActiveDKDoc(), index) : nullptr;
  if (!page) return false;
  const DKPageText text = vnkPageGetText(page);
  const DKMatrix shown = dkPageGetMatrix(page);
  for (const DKTextRange& range : vnkPageFindText(page, text, search_, pages.marked)) {
    std::vector<Rect> boxes = dkPageTextGetBoxes(text, range);
    if (boxes.empty()) continue;
    const DKText* owner = text.owners[range.first];
    seen_.push_back((!owner || owner->mode != 3) && rectOverlap(boxes.front(), page->cropBox));
    for (Rect& box : boxes) box = dkRectTransform(box, shown);
    ranges_.push_back(range);
    boxes_.push_back(std::move(boxes));
  }
  if (boxes_.empty()) frame_.GetSevoView().ReleasePage(index);
  return !boxes_.empty();
}

bool TextFinder::FindOn(int page, const DKTextSearch& search) {
  search_ = search;
  return searchPage(page);
}

TextFinder::Result TextFinder::Next(const DKTextSearch& search, bool forward, QWidget* window) {
  const int current = frame_.GetSevoView().GetCurrentPage();
  const bool goesOn = search == search_ && page_ == current && !boxes_.empty() && pages.Has(page_);
  search_ = search;
  if (goesOn && (forward ? current_ + 1 < boxes_.size() : current_ > 0))
    return show(page_, forward ? current_ + 1 : current_ - 1, window);
  return searchFrom(goesOn ? current + (forward ? 1 : -1) : current, forward, window);
}

// Once round the document.
TextFinder::Result TextFinder::searchFrom(int start, bool forward, QWidget* window) {
  const int count = dkDocGetPageCount(GetActiveDKDoc());
  CProgressDialog progress(translated("Find"), window);
  for (int i = 0; i < count; ++i) {
    const int page = ((start + (forward ? i : -i)) % count + count) % count;
    if (searchPage(page)) return show(page, forward ? 0 : boxes_.size() - 1, window);
    if (progress.progress().Add(100.0 / count)) {
      vnkErrorClear();
      Forget();
      return Stopped;  // it may well be on the pages that were not searched
    }
  }
  Forget();
  return NotFound;
}

TextFinder::Result TextFinder::ShowNear(const DKTextSearch& search, int page, std::size_t place,
                                        QWidget* window) {
  search_ = search;
  if (!searchPage(page)) {
    Forget();
    return NotFound;
  }
  const auto distance = [place](const DKTextRange& range) {
    return range.first > place ? range.first - place : place - range.first;
  };
  const auto nearest =
      std::min_element(ranges_.begin(), ranges_.end(),
                       [&](const DKTextRange& a, const DKTextRange& b) { return distance(a) < distance(b); });
  return show(page, static_cast<std::size_t>(nearest - ranges_.begin()), window);
}

TextFinder::Result TextFinder::GoOn(int page, std::size_t match, QWidget* window) {
  if (searchPage(page) && match < boxes_.size()) return show(page, match, window);
  return searchFrom(page + 1, true, window);
}

QRectF TextFinder::GetPlace() const {
  const Rect& box = boxes_[current_].front();
  return {box.left, box.bottom, box.width(), box.height()};
}

TextFinder::Result TextFinder::show(int page, std::size_t match, QWidget* window) {
  current_ = match;
  CTalvekSevoView& view = frame_.GetSevoView();
  if (page != view.GetCurrentPage()) frame_.GoToPage(page);
  const bool over = window && window->isWindow() && window->isVisible();
  view.EnsureRectVisible(page, GetPlace(), over ? window->frameGeometry() : QRect());
  // At the ends of the document there is nothing left to scroll.
  const QRect seen = view.PageRectToClient(page, GetPlace());
  if (over) moveWindowOff(*window, seen.translated(view.viewport()->mapToGlobal(QPoint())));
  view.viewport()->update();
  return Found;
}

void TextFinder::paint(QPainter& painter, int page) const {
  if (page != page_) return;
  painter.setCompositionMode(QPainter::CompositionMode_Multiply);
  for (std::size_t i = 0; i < boxes_.size(); ++i) {
    for (const Rect& box : boxes_[i]) {
      const QRectF place(box.left, box.bottom, box.width(), box.height());
      painter.fillRect(frame_.GetSevoView().PageRectToClient(page, place),
                       i == current_ ? QColor(255, 170, 60) : QColor(255, 240, 120));
    }
  }
  painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
}
