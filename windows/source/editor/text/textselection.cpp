/*
 * Turns mouse positions into places between the characters of a page and offers what lies between
 * two of them as text, ranges, quads or paint. Begin() fixes from_, ExtendTo() sorts it and the
 * new place into first_ and last_, and findMeant() then works out meant_ if both are on one page.
 * The texts of the pages are kept in texts_, and rangeOn() knows only pages that are in it, so
 * each page of the selection has to be fetched through textOf() beforehand. The output methods go
 * through forEachPage(), except GetRanges(), which gives the plain ranges.
 */
#include "editor/text/textselection.h"

#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "editor/text/placedtexts.h"
#include "platform/busy.h"
#include "sevo/view/selectrect.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"

namespace {

Point middleOf(const Rect& box) {
  return {(box.left + box.right) / 2, (box.top + box.bottom) / 2};
}

// Some characters have a box without height. They have no place on the page, so searches pass over
// them.
bool isGap(const Rect& box) {
  return !(box.top > box.bottom);
}

// Whether the line of a character also runs above or below another character: both are in the same column then.
bool linePasses(const DKPageText& text, std::size_t at, const Rect& other) {
  const auto passes = [&](const Rect& box) {
    return dkTextBoxIsUpright(box) ? box.left < other.right && box.right > other.left
                                   : box.bottom < other.top && box.top > other.bottom;
  };
  // Gaps belong to the line they stand in, so the walk goes on across them and ends at a character
  // on another line.
  const auto goesOn = [&](std::size_t i) {
    return i < text.boxes.size() &&
           (isGap(text.boxes[i]) || !dkTextBoxesAreOnOtherLines(text.boxes[at], text.boxes[i]));
  };
  for (std::size_t i = at; goesOn(i); ++i) {
    if (!isGap(text.boxes[i]) && passes(text.boxes[i])) return true;
  }
  // Below 0 the unsigned index wraps to a huge number, which goesOn() refuses; that ends the loop.
  for (std::size_t i = at; goesOn(i); --i) {
    if (!isGap(text.boxes[i]) && passes(text.boxes[i])) return true;
  }
  return false;
}

// The character that a point belongs to: the nearest one, or beside the end of a line that line's last one. The end of
// the text when there is none. In a table only those of one cell count.
std::size_t nearestTo(const DKPageText& text, Point point, const Rect& cell) {
  std::size_t nearest = text.boxes.size(), beside = nearest;
  double least = HUGE_VAL, leastBeside = HUGE_VAL;
  for (std::size_t i = 0; i < text.boxes.size(); ++i) {
    const Rect& box = text.boxes[i];
    // An empty cell means that the point is in no table, and then all characters count.
    if (isGap(box) || !(rectIsEmpty(cell) || rectHasPoint(cell, middleOf(box)))) continue;
    double along = std::max({box.left - point.x, point.x - box.right, 0.0});
    double across = std::max({box.bottom - point.y, point.y - box.top, 0.0});
    if (!dkTextBoxIsUpright(box)) std::swap(along, across);
    const double distance = std::hypot(along, across);
    if (distance < least) least = distance, nearest = i;
    const Point middle = middleOf(box);
    const double off =
        dkTextBoxIsUpright(box) ? (point.y - middle.y) / box.height() : (point.x - middle.x) / box.width();
    // Less than half a box from the middle means level with that line. Among such characters the
    // one least far along the line wins, and the height offset decides between near equals.
    if (std::abs(off) < 0.5 && along + std::abs(off) < leastBeside) leastBeside = along + std::abs(off), beside = i;
  }
  if (beside == text.boxes.size()) return nearest;
  // Say a short last line ends at x 200, the point is level with it at 300, and a long line runs 5
  // points above. The nearest character is in the long line, but that line also passes over the
  // end of the short one, so the short one is meant. A line in another column does not pass there,
  // and the nearest character stays.
  return linePasses(text, nearest, text.boxes[beside]) ? beside : nearest;
}

}  // namespace

// The reference stays good while other pages are added, as the map does not move its entries, but
// not beyond Clear() or Renew().
const DKPageText& TextSelection::textOf(int page) {
  const auto known = texts_.find(page);
  if (known != texts_.end()) return known->second;
  DKPageText text = vnkPageGetMarkedText(dkDocGetPage(GetActiveDKDoc(), page));
  if (!CBusyScope::busy()) view_.ReleasePage(page);  // else it may be the one that is being drawn
  return texts_[page] = std::move(text);
}

// Between the nearest character and the next one, or the one before: whichever lies on this side of it.
TextSelection::Place TextSelection::placeAt(QPoint client) {
  const int page = view_.column().At(view_.ClientToDoc(client).y());
  DKPage* record = dkDocGetPage(GetActiveDKDoc(), page);
  DKMatrix toPage;
  // The default Place has page -1, which Begin() and ExtendTo() take as no place at all.
  if (!record || !calcInverseMatrix(toPage, dkPageGetMatrix(record))) return {};
  const QPointF shown = view_.column().ToPage(page, view_.ClientToDoc(client));
  const Point point = dkPointTransform({shown.x(), shown.y()}, toPage);
  const DKPageText& text = textOf(page);
  // The boxes are in page space, so the point went through the inverse of the page's matrix before
  // this.
  const std::size_t nearest = nearestTo(text, point, vnkPageFindMarkedCell(record, text, point));
  // A page without any usable character still gives a valid place, so a selection can run over it.
  if (nearest == text.boxes.size()) return {page, 0};

  // The way from one character's middle to the other's, or nothing at a gap, another line or the
  // end of the text.
  const auto step = [&](std::size_t from, std::size_t to) -> Point {
    if (to >= text.boxes.size() || isGap(text.boxes[to]) ||
        dkTextBoxesAreOnOtherLines(text.boxes[from], text.boxes[to]))
      return {};
    const Point a = middleOf(text.boxes[from]), b = middleOf(text.boxes[to]);
    return {b.x - a.x, b.y - a.y};
  };
  Point along = step(nearest, nearest + 1);
  // The last character of a line has no next one, so the way from the one before it is used. At
  // index 0 there is none before.
  if (along.x == 0 && along.y == 0 && nearest > 0) {
    const Point back = step(nearest, nearest - 1);
    along = {-back.x, -back.y};
  }
  if (along.x == 0 && along.y == 0) along = {1, 0};
  const Point middle = middleOf(text.boxes[nearest]);
  // The sign tells whether the point lies onward in reading order, whatever the direction. In
  // right-to-left text the next character may be at -6; a point 2 to the left of the middle gives
  // (-2) * (-6) = 12, so it is behind this character.
  const bool behind = (point.x - middle.x) * along.x + (point.y - middle.y) * along.y > 0;
  return {page, nearest + (behind ? 1 : 0)};
}

bool TextSelection::HasTextIn(int page, const QRectF& area) {
  const DKMatrix shown = dkPageGetMatrix(view_.GetDKPage(page));
  const std::vector<Rect>& boxes = textOf(page).boxes;
  return std::any_of(boxes.begin(), boxes.end(), [&](const Rect& box) {
    if (isGap(box)) return false;
    // The smaller y of a Rect is its bottom, which becomes the top of the QRectF.
    const Rect place = dkRectTransform(box, shown);
    return area.intersects(QRectF(place.left, place.bottom, place.width(), place.height()));
  });
}

QRectF TextSelection::FindLineAt(int page, QPointF point, double size) {
  constexpr double kMargin = 18;     // points
  constexpr double kFewLetters = 3;  // ems
  if (HasTextIn(page, QRectF(point, QSizeF(1, 1)))) return {};
  // The caret stands where the pointer is.
  const auto boxUpTo = [&](double right) {
    // 1.2 times the size high: with a size of 10 from 5 above the point to 7 below it.
    return QRectF(QPointF(point.x(), point.y() - 0.5 * size), QPointF(right, point.y() + 0.7 * size));
  };
  // Close to the right edge the line is still 18 points wide.
  const double right = std::max(dkPageGetShownWidth(view_.GetDKPage(page)) - kMargin, point.x() + kMargin);
  if (!HasTextIn(page, boxUpTo(right))) return boxUpTo(right);
  double free = point.x(), taken = right;
  // Halves the distance until it is at most a point. No text was found up to free, and there is
  // some up to taken; a wider box can only meet more, so the first obstacle stays between them.
  while (taken - free > 1) {
    const double middle = (free + taken) / 2;
    (HasTextIn(page, boxUpTo(middle)) ? taken : free) = middle;
  }
  // With a size of 12, an obstacle 30 points away leaves less than the 36 of three ems, so the
  // line runs on to the right edge regardless.
  return boxUpTo(free - point.x() > kFewLetters * size ? free : right);
}

void TextSelection::Begin(QPoint client) {
  Clear();
  from_ = first_ = last_ = placeAt(client);
}

void TextSelection::ExtendTo(QPoint client) {
  if (from_.page < 0) return;
  const Place place = placeAt(client);
  if (place.page < 0) return;
  // Dragging backwards puts the new place first. from_ itself stays, so the mouse can cross it
  // again.
  std::tie(first_, last_) = std::minmax(from_, place);
  // Pages between the two ends may never have been under the mouse, and without their text they
  // would be left out of the copy.
  for (int page = first_.page; page <= last_.page; ++page) textOf(page);
  findMeant();
  view_.viewport()->update();
}

void TextSelection::SelectPage(int page) {
  Clear();
  from_ = first_ = {page, 0};
  last_ = {page, textOf(page).text.size()};
  findMeant();
  view_.viewport()->update();
}

void TextSelection::Clear() {
  from_ = first_ = last_ = {};
  meant_ = {};
  texts_.clear();
  view_.viewport()->update();
}

void TextSelection::Renew() {
  // Emptying the cache first makes textOf() read the pages anew, to be compared with what they
  // said before.
  const std::map<int, DKPageText> before = std::exchange(texts_, {});
  if (IsEmpty()) return;
  const int pages = dkDocGetPageCount(GetActiveDKDoc());
  const bool same = std::all_of(before.begin(), before.end(), [&](const auto& each) {
    // The count is checked first, since a page may be gone. Only the text has to be equal: boxes
    // may have moved, which is why findMeant() follows.
    return each.first < pages && textOf(each.first).text == each.second.text;
  });
  if (!same) return Clear();
  findMeant();
  view_.viewport()->update();
}

// From page 2 at 40 to page 4 at 10, this is page 2 from 40 on, all of page 3 and the first 10
// characters of page 4.
DKTextRange TextSelection::rangeOn(int page) const {
  const auto text = texts_.find(page);
  if (text == texts_.end() || page < first_.page || page > last_.page) return {0, 0};
  const std::size_t begin = page == first_.page ? first_.at : 0;
  const std::size_t end = page == last_.page ? last_.at : text->second.text.size();
  return {begin, end - begin};
}

// Over several pages or with nothing marked, meant_ keeps its old value, which forEachPage() does
// not use in these cases.
void TextSelection::findMeant() {
  if (first_.page != last_.page || IsEmpty()) return;
  const int page = first_.page;
  meant_ = vnkPageMark(dkDocGetPage(GetActiveDKDoc(), page), textOf(page), rangeOn(page));
}

template <class Function>
void TextSelection::forEachPage(const Function& function) const {
  for (const auto& [page, text] : texts_) {
    const DKTextRange range = rangeOn(page);
    if (!range.length) continue;
    const bool alone = first_.page == last_.page;
    // meant_ has a text of its own and its range counts in that one, so text and range must be
    // passed on as a pair.
    function(page, alone ? meant_.text : text, alone ? meant_.range : range);
  }
}

VNKCopiedText TextSelection::GetCopy() const {
  VNKCopiedText all;
  forEachPage([&all](int page, const DKPageText& text, const DKTextRange& range) {
    if (!all.text.empty()) all.text += u'\n';
    const VNKCopiedText copy = vnkPageCopyMarked(dkDocGetPage(GetActiveDKDoc(), page), text, range);
    // Table positions count within one page's copy and are moved by what is already there: after
    // "abc" and the line break, a table at 2 is at 6. This has to come before the text is added.
    for (const auto& [first, length] : copy.tables) all.tables.push_back({all.text.size() + first, length});
    all.text += copy.text;
  });
  return all;
}

QByteArray TextSelection::GetPlaced() const {
  QByteArray placed;
  if (first_.page != last_.page) return placed;
  forEachPage([&placed](int page, const DKPageText& text, const DKTextRange& range) {
    placed = CopyPlacedTexts(dkDocGetPage(GetActiveDKDoc(), page), text, range);
  });
  return placed;
}

std::map<int, DKTextRange> TextSelection::GetRanges() const {
  std::map<int, DKTextRange> ranges;
  for (const auto& [page, text] : texts_)
    if (const DKTextRange range = rangeOn(page); range.length) ranges[page] = range;
  return ranges;
}

std::map<int, std::vector<Quad>> TextSelection::GetPlaces() const {
  std::map<int, std::vector<Quad>> places;
  forEachPage([&places](int page, const DKPageText& text, const DKTextRange& range) {
    places[page] = dkPageTextGetQuads(text, range);
  });
  return places;
}

void TextSelection::Paint(QPainter& painter, int shownPage) const {
  QColor colour = view_.palette().highlight().color();
  colour.setAlpha(90);
  QPainterPath marked;  // the quads of lines overlap
  // One path filled once keeps the see-through colour even where quads overlap, and the winding
  // rule keeps such parts from being left out.
  marked.setFillRule(Qt::WindingFill);
  forEachPage([&](int page, const DKPageText& text, const DKTextRange& range) {
    const DKPage* record = page == shownPage ? dkDocGetPage(GetActiveDKDoc(), page) : nullptr;
    if (!record) return;
    const DKMatrix shown = dkPageGetMatrix(record);
    for (const Quad& quad : dkPageTextGetQuads(text, range))
      marked.addPolygon(CSevoSelectRect::ToClient(view_, page, dkQuadTransform(quad, shown)));
  });
  painter.fillPath(marked, colour);
}
