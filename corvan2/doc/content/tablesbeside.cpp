/*
 * Replaces a table that was read across several ruled tables by one table for each of them. The
 * tree of the page supplies rows of nodes that lines part; where an open table holds the centres
 * of two or more such nodes, each node is read again as a grid of its own. The tables are
 * exchanged only if all nodes of the row give one, otherwise the list stays as it was. Boxes of
 * the tree are first brought into the upright space of the page's main turn, in which grids are
 * measured.
 */
#include "corvan2/doc/content/tablesbeside.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "corvan2/page/tables/boxcells.h"
#include "corvan2/page/tables/figurecells.h"
#include "corvan2/page/tables/gridtexts.h"
#include "corvan2/page/tree/pagetree.h"

namespace {

// Whether lines as wide as it part a node.
bool isRuled(const VNKNode& node) {
  // One line may just underline a heading, so two are needed, each reaching both edges of the
  // node.
  constexpr std::ptrdiff_t kLeast = 2;
  return node.kind == VNKNodeKind::Stack && std::ranges::count_if(node.kids, [&node](const auto& kid) {
                                              return kid->kind == VNKNodeKind::Drawn && vnkIsLevelLine(kid->box) &&
                                                     kid->box.left < node.box.left + kVNKSameWall &&
                                                     kid->box.right > node.box.right - kVNKSameWall;
                                            }) >= kLeast;
}

// Whether it is one table. Where lines part all of its rows, cells may have several lines of text. Figures that would
// share a cell then tell that the lines stand between groups of rows.
bool findCells(const VNKPage& page, const VNKNode& node, const DKMatrix& upright, const VNKWalls& walls,
               VNKGrid& grid) {
  const Rect box = dkRectTransform(node.box, upright);
  if (!vnkBoxFindCells(page, page.mainTurn, box, walls, kCellBlank, grid)) return false;
  const auto isDrawn = [](const auto& kid) { return kid->kind == VNKNodeKind::Drawn; };
  const auto areTexts = [&](const auto& kid, const auto& next) { return !isDrawn(kid) && !isDrawn(next); };
  // No two neighbours without a line between them: the lines then part all rows, and the grid is
  // built again from them.
  if (std::ranges::adjacent_find(node.kids, areTexts) == node.kids.end()) {
    // Kept in case the rows between the lines turn out to be too coarse.
    const VNKGrid read = grid;
    // Rows run from the top edge down. In a box from 700 to 600 with lines at 700, 660 and 600,
    // only 660 is added between the two edges, as lines at an edge or close to the one before
    // would make rows without height.
    grid.rows = {box.top};
    for (const auto& kid : node.kids)
      if (const double at = rectCentre(dkRectTransform(kid->box, upright)).y;
          isDrawn(kid) && at < grid.rows.back() - kVNKSameWall && at > box.bottom + kVNKSameWall)
        grid.rows.push_back(at);
    grid.rows.push_back(box.bottom);
    grid.cells.clear();
    for (int row = 0; row + 1 < std::ssize(grid.rows); ++row)
      for (int column = 0; column + 1 < std::ssize(grid.columns); ++column)
        grid.cells.push_back({row, column, 1, 1, {}});
    vnkGridFinish(grid);
    // Tried on a copy, because only the answer counts here: if figures had to be parted, the first
    // reading with its finer rows comes back.
    if (VNKGrid parted = grid; vnkGridPartFigures(page, parted)) grid = read;
  }
  return VNKGridTexts(page, grid).IsTable();
}

}  // namespace

void vnkPagePartTablesBeside(const VNKPage& page, const DKMatrix& shown, std::vector<VNKTableArea>& tables) {
  const auto isOpen = [&page](const VNKTableArea& table) {
    return table.why == VNKTableArea::Aligned && table.grid.turn == page.mainTurn;
  };
  if (std::ranges::none_of(tables, isOpen)) return;
  const VNKPageTree tree = vnkPageMakeTree(page.page);
  const DKMatrix turn = dkMatrixConcat(page.turns[page.mainTurn], shown);
  DKMatrix upright;
  if (!tree.root || !calcInverseMatrix(upright, turn)) return;
  // Leads from the space of the tree to the shown page, and from there back through the inverse of
  // `turn` to upright space.
  upright = dkMatrixConcat(dkMatrixConcat(tree.turn, shown), upright);
  vnkNodeForEach(*tree.root, [&](const VNKNode& row) {
    std::vector<const VNKNode*> parts;
    for (const auto& kid : row.kids)
      if (row.kind == VNKNodeKind::Row && isRuled(*kid)) parts.push_back(kid.get());
    const auto isOn = [&](const VNKTableArea& table) {
      return isOpen(table) && std::ranges::any_of(parts, [&](const VNKNode* part) {
               return rectOverlap(dkRectTransform(part->box, upright), table.grid.box);
             });
    };
    // Overlapping isn't enough to start with: the centres of at least two parts must lie in the
    // same table.
    const auto joins = [&](const VNKTableArea& table) {
      return isOpen(table) && std::ranges::count_if(parts, [&](const VNKNode* part) {
                                return rectHasPoint(table.grid.box, rectCentre(dkRectTransform(part->box, upright)));
                              }) > 1;
    };
    if (std::ranges::none_of(tables, joins)) return;
    const VNKWalls walls = vnkPageFindWalls(page, page.mainTurn);
    std::vector<VNKTableArea> own;
    for (const VNKNode* part : parts) {
      VNKGrid grid;
      // Leaves only this row of the tree. Nothing has been changed yet, so the wide table stays.
      if (!findCells(page, *part, upright, walls, grid)) return;
      own.push_back({dkRectTransform(grid.box, turn), VNKTableArea::Aligned, nullptr, std::move(grid)});
    }
    // Taken as an index before erasing. No table ahead of it is erased, so it still tells where
    // the new ones go.
    const auto first = std::ranges::find_if(tables, isOn) - tables.begin();
    std::erase_if(tables, isOn);
    tables.insert(tables.begin() + first, std::make_move_iterator(own.begin()), std::make_move_iterator(own.end()));
  });
}
