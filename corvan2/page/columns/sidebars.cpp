/*
 * Finds a drawn bar along one side of the page that parts the text, and makes two columns of what
 * stands on it and beside it. All is measured in the upright space of the main turn, and running
 * lines and lines of other turns are left out. The first bar that fits is taken.
 */
#include "corvan2/page/columns/sidebars.h"

#include <algorithm>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpage.h"

namespace {

constexpr double kNarrow = 0.15, kWide = 0.45, kHigh = 0.95;  // of the page
constexpr double kEdge = 2;                                   // points

bool partsTheText(const VNKPage& page, const Rect& bar) {
  constexpr int kFewest = 5;  // lines on each side
  int within = 0, beside = 0;
  for (const VNKLine& line : page.lines) {
    if (line.turn != page.mainTurn || line.running) continue;
    const double from = line.left + kEdge, to = line.right - kEdge;
    // Both ends are drawn in by kEdge, so a line may reach over an edge by a little.
    if ((from < bar.left && to > bar.left) || (from < bar.right && to > bar.right)) return false;
    ++(from > bar.left && from < bar.right ? within : beside);
  }
  // With 12 lines on the bar, more than 6 must stand beside it; with 5 on it, 5 are needed.
  return within >= kFewest && beside > within / 2 && beside >= kFewest;
}

}  // namespace

std::optional<Rect> vnkPageFindSideBar(const VNKPage& page) {
  DKMatrix upright;
  if (page.mainTurn >= page.turns.size() || !calcInverseMatrix(upright, page.turns[page.mainTurn])) return {};
  const Rect sheet = dkRectTransform(page.page->cropBox, upright);
  constexpr std::size_t kMost = 2000;  // drawn things; a bar lies below all others
  for (const VNKDrawn& drawn : vnkPageFindDrawn(page.page, kHigh * sheet.height(), kMost)) {
    Rect bar = dkRectTransform(drawn.box, upright);
    // On a sheet 600 points wide the bar has 90 to 270 of them, and touches the left or the right
    // edge within kEdge.
    if (!rectIntersect(bar, bar, sheet) || bar.height() < kHigh * sheet.height() ||
        bar.width() < kNarrow * sheet.width() || bar.width() > kWide * sheet.width() ||
        (bar.left > sheet.left + kEdge && bar.right < sheet.right - kEdge))
      continue;
    if (partsTheText(page, bar)) return bar;
  }
  return {};
}

bool vnkPagePartAtBar(const VNKPage& page, const Rect& bar, std::vector<VNKColumnRange>& columns) {
  const auto isParted = [&bar](const VNKColumnRange& column) {
    const auto reachesOver = [&column](double edge) {
      return column.left < edge - kEdge && column.right > edge + kEdge;
    };
    return !reachesOver(bar.left) && !reachesOver(bar.right);
  };
  if (columns.size() > 2 && std::ranges::all_of(columns, isParted)) return false;
  // Turned inside out, so that the first line of each side sets both ends.
  VNKColumnRange on{1e9, -1e9}, beside{1e9, -1e9};
  for (const VNKLine& each : page.lines) {
    if (each.turn != page.mainTurn || each.running) continue;
    const double middle = (each.left + each.right) / 2;
    VNKColumnRange& range = middle > bar.left && middle < bar.right ? on : beside;
    range = {std::min(range.left, each.left), std::max(range.right, each.right)};
  }
  columns = on.left < beside.left ? std::vector{on, beside} : std::vector{beside, on};
  return true;
}
