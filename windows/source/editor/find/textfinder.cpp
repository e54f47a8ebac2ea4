#include "editor/find/textfinder.h"

#include <QPainter>
#include <algorithm>
#include <cmath>

#include "corvan2/doc/dkflightcheck.h"
#include "corvan2/doc/replace/overlines.h"
#include "corvan2/doc/replace/pagebreaks.h"
#include "corvan2/doc/replace/vnkreplace.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/edit/dkfind.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisual.h"
#include "editor/find/searchedpages.h"
#include "global/vnkerror.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "platform/windowplace.h"
#include "sevo/document/portfoliomembers.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/pagenumber.h"
#include "utils/progress.h"

std::size_t FindNearestLetter(const DKPageText& text, Point point) {
  const auto distance = [point](const Rect& letter) {
    const Point middle = rectCentre(letter);
    return rectIsEmpty(letter) ? HUGE_VAL : std::hypot(middle.x - point.x, middle.y - point.y);
  };
  return static_cast<std::size_t>(std::ranges::min_element(text.boxes, {}, distance) - text.boxes.begin());
}

TextFinder::TextFinder(CMainFrame& frame) : frame_(frame) {
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::ContentGoing, this, &TextFinder::Forget);
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::Edited, this, [this] {
    SearchedPages::Of(GetActiveDKDoc()).Forget();
    Forget();
  });
  frame.GetSevoView().AddLayer([this](QPainter& painter, int page) { paint(painter, page); });
}

void TextFinder::Forget() {
  page_ = -1;
  matches_.clear();
  frame_.GetSevoView().viewport()->update();
}

// ---- Searching

bool TextFinder::searchPage(int index) {
  matches_.clear();
  page_ = index;
  SearchedPages& searched = SearchedPages::Of(GetActiveDKDoc());
  DKPage* page =
      range_.Has(index) && searched.MayHave(index, search_) ? dkDocGetPage(GetActiveDKDoc(), index) : nullptr;
  if (!page) return false;
  const DKPageText text = vnkPageGetText(page);
  searched.Note(index, text);
  const DKMatrix shown = dkPageGetMatrix(page);
  std::size_t number = 0;
  for (const DKTextRange& range : vnkPageFindText(page, text, search_, range_.areas)) {
    ++number;
    std::vector<Rect> boxes = dkPageTextGetBoxes(text, range);
    if (boxes.empty()) continue;
    const DKText* owner = text.owners[range.first];
    const Rect& letter = text.boxes[range.first];
    const bool drawn = !owner || owner->mode != 3 || vnkTextIsOfScan(page, text, range);
    const bool seen = drawn && rectOverlap(boxes.front(), page->cropBox);
    const bool invisible = owner && owner->mode == 3;
    for (Rect& box : boxes) box = dkRectTransform(box, shown);
    const double height = dkTextBoxIsUpright(letter) ? letter.height() : letter.width();
    matches_.push_back({number - 1, range, std::move(boxes), height, seen, invisible});
  }
  if (range_.areas.empty()) addOverLines(page, text, number);
  if (range_.areas.empty() && range_.Has(index + 1)) addParted(page, text, number);
  std::ranges::stable_sort(matches_, {}, [](const Match& match) { return match.range.first; });
  if (matches_.empty()) frame_.GetSevoView().ReleasePage(index);
  return !matches_.empty();
}

// Matches that go on on the next page are marked on both.
void TextFinder::addParted(DKPage* page, const DKPageText& text, std::size_t number) {
  const std::vector<VNKPartedMatch> parted = vnkPageFindParted(page, text, search_);
  if (parted.empty()) return;
  const auto boxesOf = [](const DKPage* of, const DKPageText& read, const DKTextRange& range) {
    std::vector<Rect> boxes = dkPageTextGetBoxes(read, range);
    for (Rect& box : boxes) box = dkRectTransform(box, dkPageGetMatrix(of));
    return boxes;
  };
  DKPage* next = dkDocGetPage(page->doc, page_ + 1);
  const DKPageText behind = vnkPageGetText(next);
  for (const VNKPartedMatch& match : parted) {
    const std::vector<Rect> boxes = boxesOf(page, text, match.begin);
    if (!boxes.empty())
      matches_.push_back({number, match.begin, boxes, boxes.front().height(), true, false,
                          boxesOf(next, behind, match.rest), match.rest});
    ++number;
  }
}

void TextFinder::addOverLines(const DKPage* page, const DKPageText& text, std::size_t& number) {
  for (std::vector<DKTextRange>& parts : vnkPageFindOverLines(text, search_)) {
    std::vector<Rect> boxes;
    for (const DKTextRange& part : parts)
      for (const Rect& box : dkPageTextGetBoxes(text, part))
        boxes.push_back(dkRectTransform(box, dkPageGetMatrix(page)));
    const DKTextRange first = parts.front();
    parts.erase(parts.begin());
    const double height = boxes.front().height();
    matches_.push_back({number++, first, std::move(boxes), height, true, false, {}, {}, std::move(parts)});
  }
}

// The place in a page's text that a new search begins at.
std::size_t TextFinder::findStart(int page, bool forward, bool takesMarked, bool again) const {
  const DKPageText text = vnkPageGetText(dkDocGetPage(GetActiveDKDoc(), page));
  const MarkedText marked = frame_.GetSevoView().GetMarkedText();
  if (const auto places = marked.places.find(page); places != marked.places.end()) {
    const std::vector<DKTextRange> ranges = dkPageTextFindInside(text, places->second);
    if (!ranges.empty() && forward && !takesMarked) return ranges.back().first + ranges.back().length;
    if (!ranges.empty()) return ranges.front().first;
  }
  const DocSelection caret = frame_.GetActiveDocument().getSelection();
  if (caret.typing && caret.page == page) return FindNearestLetter(text, caret.caret);
  if (again && last_.page == page && last_.member == frame_.GetActiveDocument().GetPortfolioItem())
    return last_.place + (forward ? 1 : 0);
  return forward ? 0 : istr::npos;
}

// The first match at or behind a place in the page's text, or the last one before it.
bool TextFinder::chooseMatch(std::size_t place, bool forward) {
  const auto next = std::ranges::find_if(matches_, [=](const Match& match) { return match.range.first >= place; });
  if (forward ? next == matches_.end() : next == matches_.begin()) return false;
  current_ = static_cast<std::size_t>(next - matches_.begin()) - (forward ? 0 : 1);
  return true;
}

bool TextFinder::FindOn(int page, const DKTextSearch& search, const SearchRange& range, bool fromCaret) {
  if (search != search_) start_ = {};
  search_ = search;
  range_ = range;
  if (searchPage(page) && chooseMatch(fromCaret ? findStart(page, true, true, false) : 0, true)) return true;
  matches_.clear();
  return false;
}

TextFinder::Result TextFinder::Next(const DKTextSearch& search, const SearchRange& range, bool forward, QWidget* window,
                                    bool takesMarked) {
  const int current = frame_.GetSevoView().GetCurrentPage();
  const bool again = search == search_, goesOn = again && page_ == current && !matches_.empty() && range.Has(page_);
  search_ = search;
  range_ = range;
  if (goesOn && (forward ? current_ + 1 < matches_.size() : current_ > 0))
    return show(page_, forward ? current_ + 1 : current_ - 1, window);
  if (!goesOn) {
    start_ = {};
    if (searchPage(current) && chooseMatch(findStart(current, forward, takesMarked, again), forward))
      return show(current, current_, window);
  }
  return searchFrom(current + (forward ? 1 : -1), forward, window);
}

// True when there is a match, which is on the page that was searched last, or when the user wants to stop.
bool TextFinder::searchPages(DKDoc* doc, int member, int from, int count, bool forward, VNKProgress& progress,
                             double share) {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  for (int i = 0; i < count; ++i) {
    const int page = forward ? from + i : from - i;
    progress.Status(0, "Searching page %d of %d...", page + 1, dkDocGetPageCount(doc));
    if (doc == document.GetDKDoc()) {
      if (searchPage(page)) return true;
    } else if (range_.Has(page)) {
      DKPage* other = dkDocGetPage(doc, page);
      const bool found = !dkPageTextFind(vnkPageGetText(other), search_).empty();
      dkPageRelease(doc, page);
      if (found && document.OpenPortfolioItem(member)) {
        searchPage(page);
        return true;  // the document that was shown before may be gone
      }
    }
    if (progress.Add(share / count)) return true;
  }
  return false;
}

// Once round the document: its other end comes behind the other files of the portfolio, where these are searched too.
TextFinder::Result TextFinder::searchFrom(int start, bool forward, QWidget* window) {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  DKDoc* first = document.GetDKDoc();
  const int pageCount = dkDocGetPageCount(first), from = std::clamp(start, -1, pageCount);
  const int begun = forward ? pageCount - from : from + 1;  // none when it goes on behind the end
  const int item = document.GetPortfolioItem();
  CProgressDialog progress(translated("Find"), window);
  const double share = 100.0 / (CountMembers(document, range_.HasPortfolio()) + 1);
  unread_.clear();
  const auto search = [&](DKDoc* doc, int member) {
    const int count = doc == first ? begun : dkDocGetPageCount(doc);
    const int at = doc == first ? from : forward ? 0 : count - 1;
    return searchPages(doc, member, at, count, forward, progress.progress(), share) ? VNK_CANCEL : 0;
  };
  const bool ended =
      ForEachMember(document, range_.HasPortfolio(), forward, unread_, search) != 0 ||
      searchPages(first, item, forward ? 0 : pageCount - 1, pageCount - begun, forward, progress.progress(), share);
  if (!matches_.empty()) return show(page_, forward ? 0 : matches_.size() - 1, window);
  vnkErrorClear();
  Forget();
  return ended ? Stopped : NotFound;  // it may well be on the pages that were not searched
}

TextFinder::Result TextFinder::ShowNear(const DKTextSearch& search, int page, std::size_t place, QWidget* window) {
  search_ = search;
  range_ = {};
  start_ = {};
  if (!searchPage(page)) {
    Forget();
    return NotFound;
  }
  const auto distance = [place](const Match& match) {
    const std::size_t first = match.range.first;
    return first > place ? first - place : place - first;
  };
  const auto nearest = std::min_element(matches_.begin(), matches_.end(),
                                        [&](const Match& a, const Match& b) { return distance(a) < distance(b); });
  return show(page, static_cast<std::size_t>(nearest - matches_.begin()), window);
}

TextFinder::Result TextFinder::GoOn(const SearchRange& range, int page, std::size_t place, QWidget* window) {
  range_ = range;
  if (searchPage(page) && chooseMatch(place, true)) return show(page, current_, window);
  return searchFrom(page + 1, true, window);
}

// ---- Showing

QRectF TextFinder::placeOf(const Match& match) const {
  const Rect& box = match.boxes.front();
  return {box.left, box.bottom, box.width(), box.height()};
}

// Letters that are too small to be read become just large enough, and a match that is larger than the window is seen
// whole. All others are shown as the page is: whoever goes through them keeps his place.
void TextFinder::zoomTo(const Match& match) {
  constexpr double kLeast = 12;  // pixels that a line is high
  CTalvekSevoView& view = frame_.GetSevoView();
  const QRect seen = view.PageRectToClient(page_, placeOf(match));
  double zoom = 0;
  view.GetZoom(&zoom, nullptr);
  const double height = match.height * zoom;
  if (seen.width() > view.viewport()->width() || seen.height() > view.viewport()->height())
    view.SetZoom(0, CTalvekSevoView::FitPage);
  else if (height > 0 && height < kLeast)
    view.ZoomAbout(seen.center(), kLeast / height);
}

// What flows off its box has no place, so the box is shown; what lies beside the page, by the nearest place on it.
void TextFinder::findSeen(const Match& match) {
  seen_ = {page_, placeOf(match)};
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), page_);
  DKFlightCheckItem item;
  Rect box;
  if (match.invisible && dkFlightCheckFindOverset(page, vnkPageGetText(page), match.range, item, box) && item.length) {
    box = dkRectTransform(box, dkPageGetMatrix(dkDocGetPage(GetActiveDKDoc(), item.page)));
    seen_ = {item.page, {box.left, box.bottom, box.width(), box.height()}, item.end, item.length};
  } else if (!match.seen) {
    const QPointF at = seen_.place.center();
    seen_.place.moveCenter(
        {std::clamp(at.x(), 0.0, dkPageGetShownWidth(page)), std::clamp(at.y(), 0.0, dkPageGetShownHeight(page))});
  }
}

TextFinder::Result TextFinder::show(int page, std::size_t index, QWidget* window) {
  current_ = index;
  const Match& match = matches_[index];
  CTalvekSevoView& view = frame_.GetSevoView();
  const Place place{frame_.GetActiveDocument().GetPortfolioItem(), page, match.range.first};
  atStart_ = place == start_;
  if (start_.page < 0) start_ = place;
  last_ = place;
  findSeen(match);
  if (seen_.page != view.GetCurrentPage()) frame_.GoToPage(seen_.page);
  const bool over = window && window->isWindow() && window->isVisible();
  if (!IsOverset() && profile().value(kZoomKey, true).toBool()) zoomTo(match);
  QRectF shown = seen_.place;
  if (IsOverset()) {  // where the text ends: a box may be higher than the window
    const Point end = dkPointTransform(seen_.end, dkPageGetMatrix(view.GetDKPage(seen_.page)));
    shown = QRectF(end.x, end.y, 1, 1);
  }
  view.EnsureRectVisible(seen_.page, shown, over ? window->frameGeometry() : QRect());
  if (over) Uncover(*window);  // at the ends of the document there is nothing left to scroll
  view.viewport()->update();
  return Found;
}

QString TextFinder::GetPlaceText() const {
  return translated("Page %1: %2 of %3")
      .arg(GetPageName(GetActiveDKDoc(), page_))
      .arg(current_ + 1)
      .arg(matches_.size());
}

void TextFinder::Select() const {
  if (matches_.empty() || (!IsSeen() && !IsOverset())) return;
  if (IsOverset()) return mark(seen_.page, seen_.end, seen_.length);
  const DKTLSelection found = findInStory();
  const DKTLCaret caret = found.story ? dkTLGetCaret(*found.story, found.caret()) : DKTLCaret();
  if (caret.page)
    return mark(dkDocFindPage(GetActiveDKDoc(), caret.page->ref),
                {(caret.foot.x + caret.head.x) / 2, (caret.foot.y + caret.head.y) / 2},
                static_cast<std::int64_t>(found.last) - static_cast<std::int64_t>(found.first));
  const DKPageText text = vnkPageGetText(dkDocGetPage(GetActiveDKDoc(), page_));
  mark(page_, rectCentre(text.boxes[matches_[current_].range.first]), 0);
}

// The match in the text that flows there, where letters are counted otherwise: a ligature is one, and a line's end
// none. No story where it can't be marked alone: nobody types over what he didn't look for.
DKTLSelection TextFinder::findInStory() const {
  const auto findOn = [](int index, const DKTextRange& range) {
    DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
    const DKPageText text = vnkPageGetText(page);
    std::vector<DKTLStory*> stories;
    if (vnkPageBeginEdit(page, stories)) return vnkErrorClear(), DKTLSelection();
    return dkFindInStories(stories, page, text, range);
  };
  const Match& match = matches_[current_];
  if (!match.lines.empty()) return {};
  if (match.rest.empty()) return findOn(page_, match.range);
  const DKTLSelection rest = findOn(page_ + 1, match.behind), begin = findOn(page_, match.range);
  if (!begin.story || rest.story != begin.story) return {};
  return {begin.story, rest.last, begin.first};  // the page of the caret has the story of both parts
}

void TextFinder::mark(int page, Point end, std::int64_t length) const {
  frame_.GetSevoView().setFocus();
  frame_.GetSevoView().SetToolMode(CTalvekSevoView::TextTool);
  frame_.GetActiveDocument().setSelection({.page = page, .typing = true, .caret = end, .marked = length});
}

void TextFinder::Uncover(QWidget& window) const {
  if (matches_.empty()) return;
  const CTalvekSevoView& view = frame_.GetSevoView();
  const QRect seen = view.PageRectToClient(seen_.page, seen_.place);
  moveWindowOff(window, seen.translated(view.viewport()->mapToGlobal(QPoint())));
}

void TextFinder::paint(QPainter& painter, int page) const {
  if (matches_.empty() || (page != page_ && page != page_ + 1 && page != seen_.page)) return;
  painter.setCompositionMode(QPainter::CompositionMode_Multiply);
  if (IsOverset() && page == seen_.page)
    painter.fillRect(frame_.GetSevoView().PageRectToClient(page, seen_.place), QColor(255, 240, 120));
  for (std::size_t i = 0; i < matches_.size(); ++i) {
    for (const Rect& box : page == page_       ? matches_[i].boxes
                           : page == page_ + 1 ? matches_[i].rest
                                               : std::vector<Rect>()) {
      const QRectF place(box.left, box.bottom, box.width(), box.height());
      painter.fillRect(frame_.GetSevoView().PageRectToClient(page, place),
                       i == current_ ? QColor(255, 170, 60) : QColor(255, 240, 120));
    }
  }
  painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
}
