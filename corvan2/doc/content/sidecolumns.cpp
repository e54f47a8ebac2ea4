/*
 * Takes a coloured bar along the side of a page and sets it beside the text as cells of a table.
 * This happens in two steps. For a page, the bar is narrowed to the texts on it, level bars among
 * them become picture items, and its box and colour go to `sides`. Later, over the whole content,
 * each such box gathers the items level with it into one row of three cells. Items are matched by
 * their page and by the centres of their boxes, so a text that reaches a little over the edge
 * still belongs to one side.
 */
#include "corvan2/doc/content/sidecolumns.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <utility>

#include "corvan2/doc/content/contentbackdrops.h"
#include "corvan2/doc/items/grounds.h"
#include "corvan2/doc/items/pageitems.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/columns/sidebars.h"
#include "dkd/document/dkpage.h"

namespace {

constexpr double kOver = 3;  // points, by which texts may reach beyond their column

// What shows how well somebody speaks a language, or how much is left: bars between the texts, which nothing stands on.
void addGauges(VNKPageItems& items, const Rect& side) {
  constexpr double kLow = 2, kHigh = 16, kWide = 0.4;  // points; of the column
  std::vector<Rect> gauges;
  for (const DKVisual* each : vnkPageListDrawn(items.page)) {
    Rect box;
    if (!vnkGetSeenBox(items.page, each, box)) continue;
    box = dkRectTransform(box, items.shown);
    if (!rectInsideTol(box, side, kOver) || box.height() < kLow || box.height() > kHigh) continue;
    // The full length and the part that is filled may be drawn over each other. A box that
    // overlaps an earlier one widens it, so that both give one picture.
    const auto part = std::ranges::find_if(gauges, [&box](const Rect& other) { return rectOverlap(other, box); });
    if (part != gauges.end())
      *part = rectAddRect(*part, box);
    else
      gauges.push_back(box);
  }
  for (const Rect& gauge : gauges) {
    const auto touches = [&gauge](const DItem& item) {
      // How far the item reaches into the height of the gauge. With a bar 10 points high, a line
      // of text may reach 5 points into it; if it reaches further, the bar is left out.
      const double into = std::min(item.box.top, gauge.top) - std::max(item.box.bottom, gauge.bottom);
      return rectOverlapX(item.box, gauge) && into > gauge.height() / 2;
    };
    if (gauge.width() < kWide * side.width() ||
        std::any_of(items.content.items.begin() + static_cast<std::ptrdiff_t>(items.before), items.content.items.end(),
                    touches))
      continue;
    DItem item{.page = items.index, .box = gauge};
    item.what = PictureInfo{.withText = false, .captions = {}};
    items.InsertByHeight(std::move(item));
  }
}

}  // namespace

void vnkItemsFindSideColumn(VNKPageItems& items, const VNKPage& page) {
  const std::optional<Rect> bar = vnkPageFindSideBar(page);
  if (!bar) return;
  Rect side = items.GetShownBox(page, *bar), text;
  for (std::size_t i = items.before; i < items.size(); ++i)
    if (rectHasPoint(side, rectCentre(items[i].box))) text = rectAddRect(text, items[i].box);
  if (text.width() <= 0) return;
  // As much stays free at both sides, so there is room for longer lines.
  const double free = std::min(std::max(text.left - side.left, 0.0), std::max(side.right - text.right, 0.0));
  // With a bar from 0 to 200 and texts from 20 to 170, 20 and 30 points are free, so both edges
  // move by 20 and the cell runs from 20 to 180. Gauges are then measured against this narrower
  // box.
  side.left += free, side.right -= free;
  addGauges(items, side);
  items.sides.push_back({items.index, side, VNKGrounds(items.page).At(side)});
}

void vnkContentPlaceSideColumns(const std::vector<VNKSideColumn>& sides, VNKContent& content) {
  for (const VNKSideColumn& column : sides) {
    const Rect& side = column.box;
    const auto isLevel = [&](const DItem& item) {
      const double middle = rectCentre(item.box).y;
      return item.page == column.page && middle <= side.top && middle >= side.bottom;
    };
    const auto isIn = [&side](const DItem& item) { return rectHasPoint(side, rectCentre(item.box)); };
    // The text may belong to a paragraph of the page before.
    auto level = content.items | std::views::filter(isLevel);
    // Both cells need something in them, and a bar with no item level with it ends here too. The
    // view reads content.items lazily, so this must come before the items are moved out.
    if (std::ranges::none_of(level, isIn) || std::ranges::all_of(level, isIn)) continue;
    std::vector<DItem> text, beside, others;
    std::size_t place = 0;
    for (DItem& item : content.items) {
      if (!isLevel(item)) {
        others.push_back(std::move(item));
        continue;
      }
      // The table takes the place of the first level item, behind as many items as `others` holds
      // by now.
      if (text.empty() && beside.empty()) place = others.size();
      item.column = {};
      (isIn(item) ? beside : text).push_back(std::move(item));
    }
    DItem item;
    item.page = column.page;
    Rect box;
    for (const DItem& each : text) box = rectAddRect(box, each.box);
    const bool right = box.left < side.left;
    const Rect &first = right ? box : side, &last = right ? side : box;
    VNKTable table;
    table.placed = true;
    // Text from 50 to 380 and a bar from 400 to 560 give columns of 330, 20 and 160 points. Where
    // the two touch or overlap, the middle one still gets 1 point.
    table.columns = {first.width(), std::max(last.left - first.right, 1.0), last.width()};
    table.rows.resize(1);
    table.rows[0].push_back({.items = std::move(right ? text : beside), .box = first});
    table.rows[0].emplace_back();  // the white between them
    table.rows[0].push_back({.items = std::move(right ? beside : text), .box = last});
    table.rows[0][right ? 2 : 0].ground = column.colour;  // light letters stay so
    item.box = rectAddRect(box, side);
    item.what = std::move(table);
    others.insert(others.begin() + static_cast<std::ptrdiff_t>(place), std::move(item));
    content.items = std::move(others);
  }
}
