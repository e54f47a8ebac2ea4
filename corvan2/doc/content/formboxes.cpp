#include "corvan2/doc/content/formboxes.h"

#include <algorithm>
#include <variant>

#include "corvan2/doc/items/pageitems.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"

namespace {

constexpr double kSlack = 3;  // points between a side and what shows it

// Pictures show what is drawn there, tables their own lines.
bool showsLines(const DItem& item) {
  const auto* table = std::get_if<VNKTable>(&item.what);
  return std::holds_alternative<PictureInfo>(item.what) || (table && table->ruled);
}

// How much of a side of boxes, on the shown page, no item shows.
double findLost(const VNKPageItems& items, const Rect& side) {
  double lost = side.height();
  for (std::size_t i = items.before; i < items.size(); ++i) {
    const Rect& box = items[i].box;
    if (showsLines(items[i]) && side.left > box.left - kSlack && side.right < box.right + kSlack)
      lost -= std::max(std::min(side.top, box.top + kSlack) - std::max(side.bottom, box.bottom - kSlack), 0.0);
  }
  return std::max(lost, 0.0);
}

}  // namespace

void VNKFormBoxes::Look(const VNKPageItems& items, const VNKPage& page) {
  constexpr double kTick = 14;  // points; lower boxes are ticked
  constexpr double kFew = 60;   // points: less is nothing but a line between two words
  if (page.turns.empty() || !vnkPageIsForm(items.page)) return;
  pages_.push_back(items.index);
  const DKMatrix shown = dkMatrixConcat(page.turns[page.mainTurn], items.shown);
  double lost = 0;
  for (const VNKWall& wall : vnkPageFindWalls(page, page.mainTurn).upright) {
    if (wall.to - wall.from > kTick)
      lost += findLost(items, dkRectTransform({wall.to, wall.at, wall.from, wall.at}, shown));
  }
  lost_ |= lost > kFew;
}

void VNKFormBoxes::Mark(VNKContent& content) const {
  if (!lost_) return;
  const bool half = 2 * pages_.size() >= content.pages.size();
  for (VNKPageLook& page : content.pages)
    if (half || std::ranges::find(pages_, page.page) != pages_.end()) page.designed = true;
}
