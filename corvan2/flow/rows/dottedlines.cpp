#include "corvan2/flow/rows/dottedlines.h"

#include <algorithm>
#include <cmath>

#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"

namespace {

constexpr double kTouches = 0.5;  // points

// From one dot or short dash to the next; 0 for anything but a level line of them from left to right.
double periodOf(const DKPathObject* path) {
  constexpr double kLeast = 2, kMost = 12;  // points
  const DKPath& line = path->path;
  const DKDash& dash = path->gstate->dash;
  if (!path->stroke || path->fill || dash.count < 2 || dash.count % 2 || line.pointCount != 2 || line.opCount != 2 ||
      std::fabs(line.points[0].y - line.points[1].y) > 0.01 || line.points[0].x >= line.points[1].x)
    return 0;
  for (std::uint32_t i = 2; i < dash.count; ++i)  // some programs write the same several times
    if (dash.lengths[i] != dash.lengths[i % 2]) return 0;
  const double period = (dash.lengths[0] + dash.lengths[1]) * std::hypot(path->pen.a, path->pen.b);
  return period > kLeast && period < kMost ? period : 0;
}

// The last line of a text that stands on the same height.
const DKTLLine* findLine(const DKTLStory& story, const DKPathObject* path) {
  constexpr double kOff = 0.2;  // ems
  const DKTLLine* found = nullptr;
  for (const DKTLLine& line : story.lines)
    if (!(line.flags & DKTL_LINE_OVERSET) &&
        std::fabs(line.y - path->path.points[0].y) < kOff * static_cast<double>(line.size))
      found = &line;
  return found;
}

}  // namespace

VNKDottedLines::VNKDottedLines(const DKTLStory& story) {
  if (story.galleys.size() != 1 || !dkMatrixIsIdentity(story.galleys.front().turn)) return;
  const DKGroup* root = dkPageGetContent(story.galleys.front().page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Path) continue;
    auto* path = static_cast<DKPathObject*>(each);
    const double period = periodOf(path);
    const DKTLLine* line = period > 0 ? findLine(story, path) : nullptr;
    if (!line) continue;
    const double white = path->path.points[0].x - line->x - line->width;
    if (white > -kTouches && white < period) dots_.push_back({path, period});
  }
}

void VNKDottedLines::Follow(DKTLStory& story) const {
  DKPage* page = story.galleys.front().page;
  for (const auto& [path, period] : dots_) {
    const DKTLLine* line = findLine(story, path);
    if (!line) continue;
    const Point *old = path->path.points, begin = old[0], end = old[1];
    const double most = std::floor((end.x - begin.x) / period);  // one dot stays
    const double steps = std::min(std::ceil((line->x + line->width - kTouches - begin.x) / period), most);
    if (steps == 0) continue;
    Point* points = dkPageGetContent(page)->pool.NewArray<Point>(2);
    points[0] = {begin.x + steps * period, begin.y};
    points[1] = end;
    dkTLAddDamageOf(story, page, path);
    dkPathReshape(page, path, points);
    dkTLAddDamageOf(story, page, path);
  }
}
