#include "corvan2/doc/content/formboxes.h"

#include <algorithm>
#include <variant>

#include "corvan2/doc/items/grounds.h"
#include "corvan2/doc/items/pageitems.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "dkd/document/dkpage.h"

namespace {

constexpr double kSlack = 3;  // points between a side and what shows it

// What shows upright lines of the page: sides of cells, and pictures of what is drawn there.
void findShown(const std::vector<DItem>& items, std::size_t first, std::vector<Rect>& shown) {
  for (std::size_t i = first; i < items.size(); ++i) {
    if (std::holds_alternative<PictureInfo>(items[i].what)) shown.push_back(items[i].box);
    const auto* table = std::get_if<VNKTable>(&items[i].what);
    for (std::size_t row = 0; table && row < table->rows.size(); ++row)
      for (const VNKTableCell& cell : table->rows[row]) {
        const Rect& box = cell.box;
        if (cell.ruleLeft) shown.push_back({box.top, box.left, box.bottom, box.left});
        if (cell.ruleRight) shown.push_back({box.top, box.right, box.bottom, box.right});
        findShown(cell.items, 0, shown);
      }
  }
}

// How much of an upright line, on the shown page, no item shows.
double findLost(const std::vector<Rect>& shown, const Rect& line) {
  std::vector<std::pair<double, double>> parts;
  for (const Rect& each : shown)
    if (line.left > each.left - kSlack && line.right < each.right + kSlack)
      parts.emplace_back(each.bottom - kSlack, each.top + kSlack);
  std::ranges::sort(parts);
  double lost = 0, end = line.bottom;
  for (const auto& [bottom, top] : parts) {
    lost += std::max(std::min(bottom, line.top) - end, 0.0);
    end = std::max(end, top);
  }
  return lost + std::max(line.top - end, 0.0);
}

}  // namespace

void VNKFormBoxes::Look(const VNKPageItems& items, const VNKPage& page) {
  constexpr double kTick = 14;  // points; lower boxes are ticked
  constexpr double kFew = 60;   // points: less is nothing but a line between two words
  if (page.turns.empty()) return;
  const bool isForm = vnkPageIsForm(items.page);
  if (isForm) forms_.push_back(items.index);
  std::vector<Rect> sides;
  findShown(items.content.items, items.before, sides);
  const DKMatrix shown = dkMatrixConcat(page.turns[page.mainTurn], items.shown);
  const VNKGrounds grounds(items.page);
  double lost = 0;
  for (const VNKWall& wall : vnkPageFindWalls(page, page.mainTurn).upright) {
    const Rect line = dkRectTransform({wall.to, wall.at, wall.from, wall.at}, shown);
    // Around all texts they adorn the page.
    const bool parts = line.left > items.text.left + kSlack && line.left < items.text.right - kSlack;
    if ((isForm || parts) && wall.to - wall.from > kTick &&
        grounds.AlongLine({line.left, line.bottom}, {line.right, line.top}))
      lost += findLost(sides, line);
  }
  if (isForm && lost > kFew) lost_ = true;
  if (lost > dkPageGetShownHeight(items.page)) drawn_.push_back(items.index);
}

void VNKFormBoxes::Mark(VNKContent& content) const {
  const bool half = lost_ && 2 * forms_.size() >= content.pages.size();
  const auto isIn = [](const std::vector<int>& pages, int page) {
    return std::ranges::find(pages, page) != pages.end();
  };
  for (VNKPageLook& page : content.pages)
    page.designed |= (half && !page.runs) || (lost_ && isIn(forms_, page.page)) || isIn(drawn_, page.page);
}
