/*
 * Turns pages that hold a table and whose texts all lie on the same side, so that they can be read
 * upright. A first pass over items and backdrops tallies what stands on each page; pages that
 * don't qualify are dropped, and the content is copied only if some are left. turnPage then
 * changes that copy page by page. It and exportStandsTurned look up a page by binary search, so
 * the items must be sorted by page.
 */
#include "talvek3/writers/exportturned.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <vector>

namespace {

constexpr double kQuarter = 90, kSame = 1;  // degrees

// What the texts of a page tell about it.
struct PageTurn {
  int up = 0, down = 0;   ///< texts whose lines go up and down the page
  bool upright = false;   ///< other texts, and pictures
  bool hasTable = false;  ///< else it may be a title, or the name of a figure

  // Five texts up and one down fail, as either turn would leave some upside down. A table without
  // texts fails too, both counts being 0.
  bool IsAcross() const { return hasTable && !upright && (up == 0) != (down == 0); }
};

void look(const DItem& item, PageTurn& page) {
  if (const auto* table = std::get_if<VNKTable>(&item.what)) {
    // A placed table doesn't count as one here, yet what its cells hold is still tallied.
    page.hasTable |= !table->placed;
    for (const auto& row : table->rows)
      for (const VNKTableCell& cell : row)
        for (const DItem& inside : cell.items) look(inside, page);
    return;
  }
  const bool text = std::holds_alternative<ParaInfo>(item.what);
  if (text && std::fabs(item.turn - kQuarter) < kSame)
    ++page.up;
  else if (text && std::fabs(item.turn + kQuarter) < kSame)
    ++page.down;
  else
    page.upright = true;
}

// `width` and `height` are those of the page as it was.
Rect turned(const Rect& box, bool up, double width, double height) {
  // A Rect is top, left, bottom, right. On a page 600 wide, the box 700, 100, 200, 120 of a text
  // going up becomes 500, 200, 480, 700.
  if (up) return {width - box.left, box.bottom, width - box.right, box.top};
  return {box.right, height - box.top, box.left, height - box.bottom};
}

void turnPage(VNKPageLook& look, std::vector<DItem>& items, bool up) {
  const double width = look.width, height = look.height;
  const auto first = std::ranges::lower_bound(items, look.page, {}, &DItem::page);
  std::vector<DItem> own(std::make_move_iterator(first),
                         std::make_move_iterator(std::ranges::upper_bound(items, look.page, {}, &DItem::page)));
  vnkForEachItem(own, [&](DItem& item) {
    item.turn = 0;
    item.box = turned(item.box, up, width, height);
    item.column = {};
    if (auto* table = std::get_if<VNKTable>(&item.what))
      for (auto& row : table->rows)
        for (VNKTableCell& cell : row) cell.box = turned(cell.box, up, width, height);
  });
  Rect text;
  for (const DItem& item : own) text = rectAddRect(text, item.box);
  // Back to the very places they were moved from, so the order by page holds for the next page's
  // search.
  std::ranges::move(own, first);
  look.width = height;
  look.height = width;
  // The margins come from the turned boxes and the new size, so width and height have to be
  // swapped first.
  look.left = std::max(text.left, 0.0);
  look.right = std::max(look.width - text.right, 0.0);
  look.top = std::max(look.height - text.top, 0.0);
  look.bottom = std::max(text.bottom, 0.0);
}

}  // namespace

std::optional<VNKContent> exportTurnPages(const VNKContent& content) {
  std::map<int, PageTurn> pages;
  for (const DItem& item : content.items) look(item, pages[item.page]);
  for (const DItem& picture : content.backdrops) pages[picture.page].upright = true;
  std::erase_if(pages, [](const auto& page) { return !page.second.IsAcross(); });
  if (pages.empty()) return {};
  VNKContent result = content;
  for (VNKPageLook& page : result.pages)
    if (const auto found = pages.find(page.page); found != pages.end())
      turnPage(page, result.items, found->second.up > 0);
  return result;
}

bool exportStandsTurned(const VNKContent& content, const DItem& item) {
  if (std::fabs(std::fabs(item.turn) - kQuarter) > kSame || !std::holds_alternative<ParaInfo>(item.what)) return false;
  return std::ranges::any_of(std::ranges::equal_range(content.items, item.page, {}, &DItem::page),
                             [](const DItem& other) { return other.turn == 0; });
}
