/*
 * Puts pictures and what belongs to them into tables without lines, so that they keep their places
 * side by side. For each picture a row of several is tried first; one that stands alone may become
 * a column of a table to its right, first as one tall cell, then as one picture per row, or else
 * get a new table together with the text beside it. Each attempt checks its neighbours before it
 * changes anything, and gives up when something else is in the way. Items are known by their
 * numbers, so contents are copied or moved into cells before Take or Erase removes the originals.
 */
#include "corvan2/doc/content/placedpictures.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <utility>
#include <vector>

#include "corvan2/doc/items/pageitems.h"
#include "corvan2/page/basics/alike.h"

namespace {

// Pictures 100 and 50 points high must share more than 35 points of height.
constexpr double kLevel = 0.7;    // of the lower one's height, that two of a row have in common
constexpr double kFarthest = 24;  // points from a picture to its caption

bool areBeside(const Rect& a, const Rect& b) {
  const double common = std::min(a.top, b.top) - std::max(a.bottom, b.bottom);
  return common > kLevel * std::min(a.height(), b.height()) && (a.right <= b.left || b.right <= a.left);
}

// The cell of a picture reaches to the next one, but a caption stands in the middle of its own. Others are set in from
// the cell, not from the column of the page.
void centreBelow(const Rect& picture, double column, DItem& caption) {
  auto* para = std::get_if<ParaInfo>(&caption.what);
  const double left = caption.box.left - picture.left, right = picture.right - caption.box.right;
  if (!para) return;
  // Shifts both indents alike, so that the smaller one becomes the distance from the picture. With
  // left 20, start 30 and first 40, more is -10 and they become 20 and 30.
  const double more = std::max(left, 0.0) - std::min(para->props.start, para->props.first);
  para->props.start += more;
  para->props.first += more;
  // A caption that begins at the edge of the picture, or has unequal white on its sides, keeps its
  // indent.
  if (left < kVNKNear || std::fabs(left - right) > 2 * kVNKNear) return;
  para->props.align = DKTLAlign::Centre;
  para->props.start = para->props.first = 0;
  // Keeps the white behind the picture out of the centring: in a cell of 130 points, a picture 100
  // wide leaves an end indent of 30.
  para->props.end = column - picture.width();
}

class RowFinder {
 public:
  explicit RowFinder(VNKPageItems& items) : items_(items) {}

  // The numbers of the pictures beside this one, from left to right; only itself where it stands alone.
  std::vector<std::size_t> Find(std::size_t picture) const {
    std::vector<std::size_t> row{picture};
    for (std::size_t i = items_.before; i < items_.size(); ++i) {
      if (i == picture || !std::holds_alternative<PictureInfo>(items_[i].what)) continue;
      // Has to stand beside all that were found so far, not just the first, so no two of a row lie
      // above each other.
      if (std::ranges::all_of(row, [&](std::size_t each) { return areBeside(items_[each].box, items_[i].box); }))
        row.push_back(i);
    }
    // Place takes widths from one picture to the next, and findTable compares cells by position,
    // so both need this order.
    std::ranges::sort(row, {}, [this](std::size_t i) { return items_[i].box.left; });
    return row;
  }

  // A photograph before an address and what stands beside that is one more column of these.
  bool JoinTexts(std::size_t picture) {
    const Rect box = items_[picture].box;
    for (std::size_t i = items_.before; i < items_.size(); ++i) {
      auto* table = std::get_if<VNKTable>(&items_[i].what);
      const Rect texts = items_[i].box, all = rectUnion(texts, box);
      if (!table || !table->placed || texts.left < box.right || !areBeside(texts, box)) continue;
      // Anything else within the common box would be covered by the table, so the picture stays
      // where it is.
      for (std::size_t other = items_.before; other < items_.size(); ++other)
        if (other != i && other != picture && rectOverlap(items_[other].box, all)) return false;
      // Only the first row gets the cell; it spans the others, which need none of their own.
      VNKTableCell cell{.rowSpan = static_cast<int>(table->rows.size()), .items = {items_[picture]}, .box = box};
      // Reaches from the left of the picture to the left of the texts, so the old columns keep
      // their places.
      table->columns.insert(table->columns.begin(), texts.left - box.left);
      table->rows[0].insert(table->rows[0].begin(), std::move(cell));
      items_[i].box = all;
      // Comes last, as the numbers `i` and `picture` are no longer good once an item is gone.
      items_.Erase(picture);
      return true;
    }
    return false;
  }

  // Items of an order may have a picture each: the first column of their rows.
  bool JoinRows(std::size_t picture) {
    const Rect box = items_[picture].box;
    for (std::size_t i = items_.before; i < items_.size(); ++i) {
      auto* table = std::get_if<VNKTable>(&items_[i].what);
      Rect all = items_[i].box;
      if (!table || table->ruled || table->rows.size() < 2 || all.left < box.right || !rectOverlapY(all, box)) continue;
      // The number of items stands for "no picture yet", since no item can have it.
      std::vector<std::size_t> pictures(table->rows.size(), items_.size());
      for (std::size_t other = items_.before; other < items_.size(); ++other) {
        const Rect& own = items_[other].box;
        // What is left after this, the given picture included, must be a picture at the same left
        // edge and level with a row, or the attempt ends.
        if (other == i || own.left > all.right || !rectOverlapY(own, items_[i].box)) continue;
        const auto row = std::ranges::find_if(table->rows, [&own](const auto& each) { return isLevel(own, each); });
        if (!std::holds_alternative<PictureInfo>(items_[other].what) || !vnkIsNear(own.left, box.left) ||
            row == table->rows.end())
          return false;
        std::size_t& place = pictures[static_cast<std::size_t>(row - table->rows.begin())];
        // A second picture for the same row finds the place taken.
        if (std::exchange(place, other) != items_.size()) return false;
      }
      // Three rows with two pictures leave one place empty, and nothing is changed.
      if (std::ranges::find(pictures, items_.size()) != pictures.end()) return false;
      // Must precede the loop below, which widens `all` to the left.
      table->columns.insert(table->columns.begin(), all.left - box.left);
      for (std::size_t row = 0; row < pictures.size(); ++row) {
        const DItem& own = items_[pictures[row]];
        table->rows[row].insert(table->rows[row].begin(), {.items = {own}, .box = own.box});
        all = rectUnion(all, own.box);
      }
      items_[i].box = all;
      items_.Take([&pictures](std::size_t each) { return std::ranges::find(pictures, each) != pictures.end(); });
      return true;
    }
    return false;
  }

  // Text that stands beside a picture of its column, and neither above nor below it.
  bool PlaceTexts(std::size_t picture) {
    constexpr double kOver = 12, kLines = 2.5;  // points; a few lines alone need no room of their own
    Rect left = items_[picture].box, right;
    const Rect column = items_.GetColumn(left);
    // `gone` holds the picture and its caption for the first cell, `texts` what goes into the
    // second.
    std::set<std::size_t> gone{picture}, texts;
    if (const std::size_t caption = findCaption(left); caption < items_.size() && gone.insert(caption).second)
      left = rectAddRect(left, items_[caption].box);
    bool running = false;
    for (std::size_t i = items_.before; i < items_.size(); ++i) {
      const Rect& box = items_[i].box;
      if (gone.contains(i) || !rectOverlapY(box, left)) continue;
      const ParaInfo* para = items_.GetPara(i);
      if (!para || items_[i].turn != 0 || box.left < left.right || box.top > left.top + kOver ||
          box.bottom < left.bottom - kOver || !rectHasPoint(column, rectCentre(box)))
        return false;
      // One paragraph higher than 2.5 times its leading is enough; with a leading of 12 that is
      // more than 30 points.
      running |= box.height() > kLines * para->props.leading;
      right = rectAddRect(right, box);
      texts.insert(i);
    }
    if (!running) return false;
    VNKTable table;
    table.placed = true;
    // Together they reach from the picture to the right edge of the page's column, so the text
    // keeps all the room it had.
    table.columns = {right.left - left.left, column.right - right.left};
    table.rows.resize(1);
    for (const std::set<std::size_t>& cell : {gone, texts}) {
      VNKTableCell& to = table.rows[0].emplace_back();
      for (const std::size_t i : cell) to.items.push_back(items_[i]);
      std::ranges::stable_sort(to.items, std::greater(), [](const DItem& item) { return item.box.top; });
    }
    for (DItem& item : table.rows[0][1].items) {
      DKTLParaProps& props = std::get<ParaInfo>(item.what).props;
      // Indents were measured from the column of the page and now count from the cell. If the text
      // begins 150 points into the column, an indent of 160 becomes 10, and less than 150 becomes
      // 0.
      props.start = std::max(props.start - (right.left - column.left), 0.0);
      props.first = std::max(props.first - (right.left - column.left), 0.0);
    }
    gone.merge(texts);
    DItem item{.page = items_.index, .box = rectAddRect(left, right), .what = std::move(table)};
    // One call removes both cells' items, so the numbers in the set stay good until then; the
    // table goes in at the place it returns.
    const std::size_t place = items_.Take([&gone](std::size_t i) { return gone.contains(i); }).second;
    items_.Insert(place, std::move(item));
    return true;
  }

  void Place(const std::vector<std::size_t>& row) {
    Rect all;
    for (const std::size_t i : row) all = rectAddRect(all, items_[i].box);
    for (std::size_t i = items_.before; i < items_.size(); ++i)
      if (std::ranges::find(row, i) == row.end() && rectOverlap(items_[i].box, all)) return;  // text beside them
    VNKTable table;
    table.placed = true;
    table.rows.resize(1);
    std::set<std::size_t> gone(row.begin(), row.end());
    // Looked up before the cells are built, because a table of captions serves all pictures at
    // once and single captions are sought only without one.
    const std::size_t below = findTable(row, all);
    if (below < items_.size()) gone.insert(below);
    for (std::size_t at = 0; at < row.size(); ++at) {
      const Rect& box = items_[row[at]].box;
      // Pictures from 100 to 180 and from 200 to 300 give widths of 100 and 102: up to the next
      // picture, and 2 points beyond the last.
      table.columns.push_back((at + 1 < row.size() ? items_[row[at + 1]].box.left : box.right + 2) - box.left);
      VNKTableCell& cell = table.rows[0].emplace_back();
      cell.items.push_back(items_[row[at]]);
      std::get<PictureInfo>(cell.items[0].what).align = DKTLAlign::Left;
      if (below < items_.size()) {
        // May be moved out, as this table is in `gone` and removed below. Otherwise a caption is
        // taken by one cell only, even if it fits two.
        std::ranges::move(std::get<VNKTable>(items_[below].what).rows[0][at].items, std::back_inserter(cell.items));
      } else if (const std::size_t caption = findCaption(box); caption < items_.size() && gone.insert(caption).second) {
        cell.items.push_back(items_[caption]);
      }
      for (DItem& item : cell.items) centreBelow(box, table.columns.back(), item);
    }
    DItem item{.page = items_.index, .box = all, .what = std::move(table)};
    const std::size_t place = items_.Take([&gone](std::size_t i) { return gone.contains(i); }).second;
    items_.Insert(place, std::move(item));
  }

 private:
  static bool isLevel(const Rect& picture, const std::vector<VNKTableCell>& row) {
    Rect texts;
    for (const VNKTableCell& cell : row)
      for (const DItem& item : cell.items) texts = rectAddRect(texts, item.box);
    const double middle = rectCentre(texts).y;
    // A row without text has no width and is level with nothing.
    return texts.width() > 0 && middle < picture.top && middle > picture.bottom;
  }
  bool isBelow(const Rect& picture, const Rect& box) const {
    // The caption may reach less than a point into the picture, and less than 24 points of white
    // may part them.
    return box.top < picture.bottom + 1 && picture.bottom - box.top < kFarthest;
  }
  // Captions beside each other were taken for a table themselves.
  std::size_t findTable(const std::vector<std::size_t>& row, const Rect& all) const {
    for (std::size_t i = items_.before; i < items_.size(); ++i) {
      const auto* table = std::get_if<VNKTable>(&items_[i].what);
      if (!table || !table->placed || table->rows.size() != 1 || !isBelow(all, items_[i].box)) continue;
      const std::vector<VNKTableCell>& cells = table->rows[0];
      bool fits = cells.size() == row.size();
      // Cells and pictures are matched in order from the left; a cell without items doesn't speak
      // against the match.
      for (std::size_t at = 0; fits && at < row.size(); ++at)
        for (const DItem& text : cells[at].items) fits &= isUnder(items_[row[at]].box, text.box);
      if (fits) return i;
    }
    return items_.size();
  }
  std::size_t findCaption(const Rect& picture) const {
    for (std::size_t i = items_.before; i < items_.size(); ++i)
      if (items_.GetPara(i) && isBelow(picture, items_[i].box) && isUnder(picture, items_[i].box)) return i;
    return items_.size();
  }
  static bool isUnder(const Rect& picture, const Rect& text) {
    constexpr double kBeyond = 4;  // points
    return text.left > picture.left - kBeyond && text.right < picture.right + kBeyond;
  }

  VNKPageItems& items_;
};

}  // namespace

void vnkItemsPlacePictures(VNKPageItems& items) {
  RowFinder rows(items);
  // The size is read anew each time, since tables replace items on the way. After a single picture
  // was joined, the step back makes the loop look at the same number again; at 0 it wraps around
  // and ++i brings it back.
  for (std::size_t i = items.before; i < items.size(); ++i) {
    if (!std::holds_alternative<PictureInfo>(items[i].what)) continue;
    if (const std::vector<std::size_t> row = rows.Find(i); row.size() > 1)
      rows.Place(row);
    else if (rows.JoinTexts(i) || rows.JoinRows(i) || rows.PlaceTexts(i))
      --i;
  }
}
