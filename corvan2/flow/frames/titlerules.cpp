#include "corvan2/flow/frames/titlerules.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

constexpr double kShort = 20, kSpare = 1;  // points

bool areBeside(const Rect& a, const Rect& b) {
  return a.left >= b.right || a.right <= b.left;
}

// Whether one lies in a frame's column, with its upper edge between two heights.
bool isBetween(const Rect& rule, const DKTLGalley& galley, double lowest, double highest) {
  return rule.top > lowest && rule.top < highest && !areBeside(rule, galley.box);
}

}  // namespace

VNKTitleRules vnkPageFindRules(DKPage* page, const DKMatrix& turn) {
  VNKTitleRules rules;
  DKMatrix upright;
  if (!calcInverseMatrix(upright, turn)) return rules;
  for (const VNKDrawn& each : vnkPageFindDrawn(page, kShort)) {
    const Rect box = dkRectTransform(each.box, upright);
    if (each.visual->kind == DKVisualKind::Path && vnkIsRule(box)) rules.push_back({each.visual, box});
  }
  return rules;
}

std::vector<DKVisual*> vnkGalleyFindRules(const VNKTitleRules& all, const std::vector<DKTLStory*>& stories,
                                          const DKTLGalley& galley, double moved) {
  constexpr double kNear = 4;  // points that text may stay above them
  const auto isShared = [&](const Rect& rule) {
    for (const DKTLStory* story : stories)
      for (const DKTLGalley& each : story->galleys)
        if (each.page == galley.page && each.turn == galley.turn && areBeside(each.box, galley.box) &&
            !areBeside(each.box, rule) && each.box.bottom < galley.box.top + moved)
          return true;
    return false;
  };
  const auto isMark = [&](const DKVisual* visual) {  // of words, and goes with them
    return std::any_of(stories.begin(), stories.end(), [visual](const DKTLStory* story) {
      return std::any_of(story->marks.begin(), story->marks.end(),
                         [visual](const DKTLMark& mark) { return mark.path == visual; });
    });
  };
  std::vector<DKVisual*> rules;
  for (const auto& [rule, box] : all) {
    if (isBetween(box, galley, galley.lowest - kNear, galley.lowest + kSpare) && !isShared(box) && !isMark(rule))
      rules.push_back(rule);
  }
  return rules;
}

bool vnkStoryStandsOnRule(const DKTLStory& story, const VNKTitleRules& rules, double pushed) {
  constexpr double kRight = 0.5;  // of the size
  const DKTLGalley& galley = story.galleys.back();
  const DKTLLine& last = story.lines.back();
  const double foot = galley.filled - pushed + static_cast<double>(last.descent);
  return std::any_of(rules.begin(), rules.end(), [&](const auto& rule) {
    return isBetween(rule.second, galley, foot - kRight * static_cast<double>(last.size), foot + kSpare);
  });
}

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
  for (const auto& [rule, box] : vnkPageFindRules(galley.page, galley.turn)) {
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

void vnkMoveRulesDown(const DKTLGalley& galley, const std::vector<DKVisual*>& rules, double by, DKTLStory& noted) {
  const Point from = dkPointTransform({0, 0}, galley.turn), to = dkPointTransform({0, -by}, galley.turn);
  for (DKVisual* rule : rules) {
    Rect area;
    if (dkVisGetVisibleRect(galley.page, rule, area)) dkTLAddDamage(noted, galley.page, area);
    if (dkVisualTransform(galley.page, rule, dkMatrixTranslation(to.x - from.x, to.y - from.y))) vnkErrorClear();
    if (dkVisGetVisibleRect(galley.page, rule, area)) dkTLAddDamage(noted, galley.page, area);
  }
}
