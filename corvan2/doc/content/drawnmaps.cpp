#include "corvan2/doc/content/drawnmaps.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/tables/gridtexts.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"

namespace {

// Whether a path bends on its way, and isn't level or upright there. Frames and circles turn at the edges of their own
// box only, and so do lines that cross an empty part of a table out.
bool isWinding(const DKPath& path) {
  constexpr double kInside = 0.1, kLow = 8;  // of its width; points high
  const Rect box = dkPathGetBounds(path);
  const double far = kInside * box.width();
  const auto isInside = [&](Point at) {
    return at.x > box.left + far && at.x < box.right - far && at.y > box.bottom + 1 && at.y < box.top - 1;
  };
  const Point* next = path.points;
  Point last;
  for (std::uint32_t i = 0; i < path.opCount && box.height() > kLow; ++i) {
    if (path.ops[i] == DKPath::Close) continue;
    if (path.ops[i] == DKPath::Curve) next += 2;
    const Point at = *next++;
    const bool slants = std::fabs(at.x - last.x) > 1 && std::fabs(at.y - last.y) > 1;
    if (path.ops[i] != DKPath::Move && slants && (isInside(at) || isInside(last))) return true;
    last = at;
  }
  return false;
}

}  // namespace

std::vector<Rect> vnkPageFindMaps(const VNKPage& page, const DKMatrix& shown) {
  constexpr double kAcross = 0.5;           // of the map
  constexpr std::size_t kLongestName = 40;  // letters
  std::vector<Rect> maps;
  for (const VNKTableArea& table : page.tables) {
    if (table.why != VNKTableArea::Ruled || table.annot || VNKGridTexts(page, table.grid).HasNamedFigures()) continue;
    const auto isIn = [&](const VNKLine& line) {
      return line.turn == table.grid.turn && rectHasPoint(table.grid.box, {(line.left + line.right) / 2, line.base});
    };
    if (std::ranges::any_of(page.lines, [&](const VNKLine& line) {
          return isIn(line) && vnkLineText(page, line).size() > kLongestName;
        }))
      continue;
    const DKGroup* root = dkPageGetContent(page.page)->root;
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      Rect box;
      if (each->kind != DKVisualKind::Path || each->hidden || !vnkGetSeenBox(page.page, each, box)) continue;
      box = dkRectTransform(box, shown);
      if (!rectHasPoint(table.box, rectCentre(box)) || box.width() < kAcross * table.box.width() ||
          !isWinding(static_cast<const DKPathObject*>(each)->path))
        continue;
      maps.push_back(table.box);
      break;
    }
  }
  return maps;
}
