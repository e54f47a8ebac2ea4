#include "dkd/layout/dkitembars.h"

#include <algorithm>
#include <cmath>

#include "dkd/layout/dkpagepaths.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/visual/dkvisquery.h"

static constexpr double kSame = 0.5;  // points

static bool haveSameHeight(const Rect& a, const Rect& b) {
  return std::fabs(a.top - b.top) < kSame && std::fabs(a.bottom - b.bottom) < kSame;
}

DKTLItemBars::DKTLItemBars(DKPage* page) {
  constexpr double kThinnest = 1.5, kThickest = 12, kLeastLong = 6;  // points; the last: times as wide as high
  std::vector<DKPathObject*> thin;
  for (DKPathObject* path : dkPageGetPaths(page)) {
    const double height = path->bbox.height();
    if (path->fill && !path->stroke && !path->hidden && height > kThinnest && height < kThickest) thin.push_back(path);
  }
  struct Pair {
    const DKVisual *whole, *part;
  };
  std::vector<Pair> pairs;
  for (std::size_t i = 0; i + 1 < thin.size(); ++i) {
    const DKPathObject *whole = thin[i], *part = thin[i + 1];
    if (whole->bbox.width() > kLeastLong * whole->bbox.height() && haveSameHeight(whole->bbox, part->bbox) &&
        std::fabs(whole->bbox.left - part->bbox.left) < kSame && part->bbox.right < whole->bbox.right + kSame &&
        !dkColourEqual(whole->gstate->fill, part->gstate->fill))
      pairs.push_back({whole, part});
  }
  constexpr std::size_t kMost = 200;  // charts may have more
  if (pairs.size() > kMost) return;
  for (const Pair& pair : pairs) {
    const Rect& box = pair.whole->bbox;
    const bool inList = std::ranges::any_of(pairs, [&box](const Pair& other) {
      const Rect& its = other.whole->bbox;
      return std::fabs(its.left - box.left) < kSame && std::fabs(its.width() - box.width()) < kSame &&
             std::fabs(its.height() - box.height()) < kSame && !rectOverlapY(its, box);
    });
    if (inList) bars_.insert(bars_.end(), {pair.whole, pair.part});
  }
}

bool DKTLItemBars::IsOf(const DKVisual* path, const DKTLLine& line) const {
  constexpr double kBegin = 2, kLowest = 1.2;  // points; ems below the baseline
  const double below = line.y - path->bbox.top;
  return std::fabs(path->bbox.left - line.x) < kBegin && below > 0 &&
         below < kLowest * static_cast<double>(line.size) && std::ranges::find(bars_, path) != bars_.end();
}

double DKTLItemBars::GetPitch(const DKVisual* bar) const {
  double pitch = HUGE_VAL;
  for (const DKVisual* other : bars_)
    if (std::fabs(other->bbox.left - bar->bbox.left) < kSame && !rectOverlapY(other->bbox, bar->bbox))
      pitch = std::min(pitch, std::fabs(other->bbox.top - bar->bbox.top));
  return pitch == HUGE_VAL ? 0 : pitch;
}

std::vector<std::pair<const DKVisual*, const DKTLLine*>> dkTLFindItemRules(const DKTLStory& story, DKPage* page) {
  constexpr double kThin = 2, kWide = 4, kNear = 0.9,
                   kFar = 2.2;  // points; the others in ems: the last two up from the line
  std::vector<std::pair<const DKVisual*, const DKTLLine*>> found;
  std::vector<double> heights;
  if (std::ranges::none_of(story.paras, [](const DKTLPara& para) { return para.props.list != DKTLList::None; }))
    return found;
  for (const DKTLLine& line : story.lines) {
    const DKTLGalley& galley = story.galleys[line.galley];
    if (!(line.flags & DKTL_LINE_FIRST) || galley.page != page || !dkMatrixIsIdentity(galley.turn) ||
        story.paras[dkTLParaOf(story, line.first)].props.list == DKTLList::None)
      continue;
    const double size = line.size;
    const DKPathObject* nearest = nullptr;
    for (const DKPathObject* path : dkPageGetPaths(page)) {
      const double above = path->bbox.bottom - line.y;
      if (!path->hidden && path->bbox.height() < kThin && path->bbox.width() > kWide * size && above > kNear * size &&
          above < kFar * size && std::fabs(path->bbox.left - line.x) < 2 * kThin &&
          path->bbox.right > line.x + line.width && (!nearest || path->bbox.bottom < nearest->bbox.bottom))
        nearest = path;
    }
    if (!nearest) continue;
    found.emplace_back(nearest, &line);
    heights.push_back(nearest->bbox.bottom - line.y);
  }
  const auto isAlike = [&heights](double other) { return std::fabs(other - heights.front()) < 2 * kSame; };
  if (found.size() < 2 || !std::ranges::all_of(heights, isAlike)) found.clear();
  return found;
}

bool dkTLIsItemRule(const DKTLMark& mark) {
  return mark.whole && !mark.away && mark.path->kind == DKVisualKind::Path && mark.path->bbox.bottom > mark.place.y + 1;
}

bool dkTLIsItemBar(const DKTLMark& mark) {
  return mark.whole && !mark.away && mark.path->kind == DKVisualKind::Path && mark.path->bbox.top < mark.place.y;
}
