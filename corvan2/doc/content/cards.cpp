/*
 * Finds framed boxes that stand side by side and adds each such row as a placed table with one
 * cell per card. Rows that belong to a figure are left out. Grids are built in the coordinates of
 * the page's main turn, while table areas are compared and sorted on the shown page.
 */
#include "corvan2/doc/content/cards.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "corvan2/doc/content/framedtexts.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/columns/captions.h"
#include "dkd/document/dkpage.h"

namespace {

// The boxes of a diagram belong to its picture, which has more than these.
bool isInFigure(const VNKPage& page, const Rect& row, const std::vector<Rect>& cards) {
  constexpr double kMost = 0.6;  // of a picture, that cards fill
  return std::ranges::any_of(page.blocks, [&](const VNKBlock& block) {
    if (block.kind != VNKBlockKind::Picture || !rectHasPoint(block.box, rectCentre(row))) return false;
    double filled = 0;
    for (const Rect& card : cards)
      if (rectHasPoint(block.box, rectCentre(card))) filled += rectArea(card);
    // Where cards fill 5000 of a picture's 10000, the row is part of the picture; at 7000 only if
    // the picture is named.
    return vnkBlockIsNamed(page, block) || filled < kMost * rectArea(block.box);
  });
}

}  // namespace

void vnkPageFindCards(const VNKPage& page, std::vector<VNKTableArea>& tables) {
  constexpr double kApart = 60;                     // points between cards
  constexpr double kWidest = 0.5, kHighest = 0.97;  // of the page; higher ones are pages on one sheet
  if (page.turns.empty() || !page.fields.empty()) return;
  std::vector<Rect> boxes = vnkPageFindFramedTexts(page, VNKFrames::All, kWidest);
  std::erase_if(
      boxes, [height = dkPageGetShownHeight(page.page)](const Rect& box) { return box.height() > kHighest * height; });
  std::ranges::sort(boxes, {}, &Rect::left);
  // Rows are taken out of `boxes` below, but a figure is measured with the cards of all rows.
  const std::vector<Rect> cards = boxes;
  const DKMatrix shown = dkMatrixConcat(page.turns[page.mainTurn], dkPageGetMatrix(page.page));
  while (!boxes.empty()) {
    std::vector<Rect> row = {boxes.front()};
    for (const Rect& box : boxes) {
      const Rect& last = row.back();
      // Compared with the last card taken, which needs the order from left to right: after one
      // that ends at 200, the next begins between 199 and 260.
      if (box.left > last.right - 1 && box.left < last.right + kApart &&
          std::fabs(box.width() - last.width()) < kVNKSameWall && std::fabs(box.top - last.top) < kVNKSameWall)
        row.push_back(box);
    }
    // The first box is always in its row, so the list gets shorter before any `continue`, and the
    // loop ends.
    std::erase_if(boxes, [&row](const Rect& box) {
      return std::ranges::any_of(row,
                                 [&box](const Rect& each) { return each.left == box.left && each.top == box.top; });
    });
    if (row.size() < 2) continue;
    VNKGrid grid;
    grid.turn = page.mainTurn;
    grid.ruled = true;  // pictures belong to their card
    double bottom = HUGE_VAL;
    for (const Rect& card : row) {
      grid.cells.push_back({0, static_cast<int>(grid.columns.size()), 1, 1, {}});
      grid.columns.push_back(card.left);
      // Y grows upwards: the smallest bottom makes room for the card that reaches lowest.
      bottom = std::min(bottom, card.bottom);
    }
    grid.columns.push_back(row.back().right);
    grid.rows = {row.front().top, bottom};
    grid.box = {row.front().top, grid.columns.front(), bottom, grid.columns.back()};
    if (isInFigure(page, grid.box, cards)) continue;
    vnkGridFinish(grid);
    const Rect box = dkRectTransform(grid.box, shown);
    // Aligned areas give way to the cards; where a table of another kind overlaps, it stays and
    // the row is not added.
    std::erase_if(tables, [&box](const VNKTableArea& table) {
      return table.why == VNKTableArea::Aligned && rectOverlap(table.box, box);
    });
    if (std::ranges::none_of(tables, [&box](const VNKTableArea& table) { return rectOverlap(table.box, box); }))
      tables.push_back({box, VNKTableArea::Placed, nullptr, std::move(grid)});
  }
  std::ranges::stable_sort(tables, std::greater(), [](const VNKTableArea& area) { return area.box.top; });
}
