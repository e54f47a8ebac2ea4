#include "corvan2/flow/frames/titlerules.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlplace.h"

namespace {

// With their places in an upright space.
std::vector<std::pair<DKVisual*, Rect>> findRules(DKPage* page, const DKMatrix& turn) {
  constexpr double kShort = 20;  // points
  std::vector<std::pair<DKVisual*, Rect>> rules;
  DKMatrix upright;
  if (!calcInverseMatrix(upright, turn)) return rules;
  for (const VNKDrawn& each : vnkPageFindDrawn(page, kShort)) {
    const Rect box = dkRectTransform(each.box, upright);
    if (each.visual->kind == DKVisualKind::Path && vnkIsRule(box)) rules.push_back({each.visual, box});
  }
  return rules;
}

}  // namespace

std::vector<DKVisual*> vnkLinesFindRules(const DKTLStory& story, std::uint32_t number, std::uint32_t first,
                                         std::uint32_t end) {
  constexpr double kBelow = 0.5, kBeside = 3;  // of the size; points
  const DKTLGalley& galley = story.galleys[number];
  const std::shared_ptr<const VNKPage> page = vnkPageRead(galley.page);
  const auto isOfTable = [&](const DKVisual* rule) {
    return std::ranges::any_of(page->grids, [&](const VNKGrid& grid) {
      Rect table = dkRectTransform(grid.box, page->turns[grid.turn]);
      rectGrow(table, kBeside, kBeside);
      return rectOverlap(table, rule->bbox);
    });
  };
  std::vector<DKVisual*> found;
  for (const auto& [rule, box] : findRules(galley.page, galley.turn)) {
    const bool isMark = std::ranges::any_of(story.marks, [&](const DKTLMark& mark) { return mark.path == rule; });
    if (isMark || std::fabs(box.left - galley.box.left) > kBeside || isOfTable(rule)) continue;
    const bool carries = std::ranges::any_of(dkTLGalleyGetLines(story, number), [&](const DKTLLine& line) {
      const double foot = line.y + static_cast<double>(line.descent);
      return line.first < end && line.end > first && box.right > line.x + line.width - kBeside && box.top < line.y &&
             box.top > foot - kBelow * static_cast<double>(line.size);
    });
    if (carries) found.push_back(rule);
  }
  return found;
}
