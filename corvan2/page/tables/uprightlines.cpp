#include "corvan2/page/tables/uprightlines.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/tables/boxcells.h"
#include "corvan2/page/tables/gridtexts.h"

// Whether each row says something short in most columns: lines between columns of running text are as long as these.
static bool hasShortRows(const VNKPage& page, const VNKGrid& grid) {
  constexpr int kMostWords = 4;
  constexpr std::size_t kLeastRows = 3;
  const std::vector<const VNKWord*> words = vnkPageFindWordsIn(page, grid.turn, grid.box);
  if (words.empty()) return false;
  const std::vector<VNKBand> bands = vnkFindBands(page, words, kCellBlank);
  const std::size_t columns = grid.columns.size() - 1;
  return bands.size() >= kLeastRows && std::ranges::all_of(bands, [&](const VNKBand& band) {
           return 2 * band.pieces.size() > columns &&
                  std::ranges::all_of(band.pieces, [](const VNKPiece& piece) { return piece.words <= kMostWords; });
         });
}

void vnkPageFindBetweenUprights(const VNKPage& page, std::uint16_t turn, const VNKWalls& walls,
                                const std::vector<Rect>& taken, std::vector<VNKGrid>& grids) {
  constexpr double kLeast = 20;           // points
  constexpr std::size_t kLeastLines = 3;  // one at each side, and another one
  constexpr double kLeastFilled = 0.7;
  std::vector<char> used(walls.upright.size());
  for (std::size_t i = 0; i < walls.upright.size(); ++i) {
    const VNKWall& first = walls.upright[i];
    if (used[i] || first.to - first.from < kLeast) continue;
    Rect box{first.to, first.at, first.from, first.at};
    std::size_t lines = 0;
    for (std::size_t j = i; j < walls.upright.size(); ++j) {
      const VNKWall& wall = walls.upright[j];
      if (!vnkIsSameWall(wall.from, first.from) || !vnkIsSameWall(wall.to, first.to)) continue;
      used[j] = 1;
      ++lines;
      box.left = std::min(box.left, wall.at);
      box.right = std::max(box.right, wall.at);
    }
    const auto isTaken = [&box](const Rect& known) { return rectOverlap(known, box); };
    const auto isAcross = [&box](const VNKWall& wall) {
      return wall.at < box.top + kVNKSameWall && wall.at > box.bottom - kVNKSameWall && wall.from < box.right &&
             wall.to > box.left;
    };
    VNKGrid grid;
    if (lines < kLeastLines || std::ranges::any_of(walls.across, isAcross) || std::ranges::any_of(taken, isTaken) ||
        !vnkBoxFindCells(page, turn, box, walls, kCellBlank, grid) || !hasShortRows(page, grid) ||
        !VNKGridTexts(page, grid).IsTable(kLeastFilled))
      continue;
    grids.push_back(std::move(grid));
  }
}
