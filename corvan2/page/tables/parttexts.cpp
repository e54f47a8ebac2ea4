#include "corvan2/page/tables/parttexts.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "corvan2/page/basics/grids.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "global/ichartype.h"

namespace {

// `reach`: how far an edge may be in the text behind it.
struct Gap {
  double from, to, reach;
};

// White between texts that are beside each other, through all lines.
std::vector<Gap> findGaps(const VNKPage& page, const VNKWalls& walls, const std::vector<const VNKWord*>& words) {
  constexpr double kApart = 2, kAmidLines = 1.2, kWithLine = 0.5;  // ems
  const std::vector<VNKBand> bands = vnkFindBands(page, words, kWithLine);
  const double size = vnkGetUsualSize(words);
  std::vector<const VNKPiece*> pieces;
  for (const VNKBand& band : bands)
    for (const VNKPiece& piece : band.pieces) pieces.push_back(&piece);
  std::ranges::sort(pieces, {}, &VNKPiece::left);
  std::vector<Gap> gaps;
  double right = pieces.front()->end();
  for (const VNKPiece* piece : pieces) {
    const auto isBefore = [&](const VNKPiece& other) { return other.end() <= right; };
    const auto isBeside = [&](const VNKBand& band) {
      const auto before = std::ranges::count_if(band.pieces, isBefore);
      return before > 0 && before < std::ssize(band.pieces);
    };
    const auto isBetween = [&](const VNKWall& wall) {
      return wall.at > right && wall.at < piece->left && wall.from < piece->top && wall.to > piece->bottom;
    };
    const auto lines = std::ranges::count_if(bands, isBeside);
    const double least = std::ranges::any_of(walls.upright, isBetween) ? kWithLine : lines > 1 ? kAmidLines : kApart;
    if (lines > 0 && piece->left > right + least * size)
      gaps.push_back({right, piece->left, piece->left + piece->firstWord / 2});
    right = std::max(right, piece->end());
  }
  return gaps;
}

}  // namespace

bool vnkGridPartTexts(const VNKPage& page, const VNKWalls& walls, VNKGrid& grid) {
  constexpr double kBefore = 2;  // points; white belongs to the text before it
  std::vector<std::vector<const VNKWord*>> words(grid.cells.size());
  for (const VNKWord& word : page.words) {
    if (word.turn != grid.turn || word.blank || !(word.size > 0)) continue;
    const int cell = vnkGridFindCell(grid, vnkWordGetMiddle(word));
    if (cell >= 0) words[static_cast<std::size_t>(cell)].push_back(&word);
  }
  std::vector<double> columns = grid.columns;
  std::vector<std::vector<double>> cuts(grid.cells.size());
  bool any = false;
  for (std::size_t i = 0; i < grid.cells.size(); ++i) {
    const auto hasDigit = [&page](const VNKWord* word) { return vnkHasDigit(vnkWordText(page, *word)); };
    if (words[i].size() < 2 || std::ranges::all_of(words[i], hasDigit)) continue;  // as at the axes of charts
    for (const auto& [from, to, reach] : findGaps(page, walls, words[i])) {
      auto edge = std::ranges::find_if(columns, [&](double each) { return each > from && each < reach; });
      if (edge == columns.end()) edge = columns.insert(edge, to - kBefore);
      cuts[i].push_back(*edge);
      any = true;
    }
  }
  if (!any) return false;
  std::ranges::sort(columns);
  const auto find = [&columns](double edge) {
    return static_cast<int>(std::ranges::lower_bound(columns, edge) - columns.begin());
  };
  std::vector<VNKGridCell> cells;
  for (std::size_t i = 0; i < grid.cells.size(); ++i) {
    VNKGridCell cell = grid.cells[i];
    const int end = find(grid.columns[static_cast<std::size_t>(cell.column + cell.columnSpan)]);
    cell.column = find(grid.columns[static_cast<std::size_t>(cell.column)]);
    vnkGridCutCell(
        cell, end,
        [&](int column) {
          return std::ranges::find(cuts[i], columns[static_cast<std::size_t>(column)]) == cuts[i].end();
        },
        cells);
  }
  grid.columns = std::move(columns);
  grid.cells = std::move(cells);
  vnkGridFinish(grid);
  return true;
}
