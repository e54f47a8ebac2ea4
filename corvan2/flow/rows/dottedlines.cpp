/*
 * Collects the dots behind the labels of a story before an edit and fits them to the labels
 * afterwards. The constructor keeps dashed strokes with their period, and findRows puts single
 * filled dots together into rows. Follow looks up the text line at the height of each again, as
 * the lines may have been broken anew in between, and gives the paths new points. The right end
 * stays where it is. Paths are held by pointer and must outlive the edit.
 */
#include "corvan2/flow/rows/dottedlines.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>

#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"

namespace {

constexpr double kTouches = 0.5;  // points
constexpr double kDot = 1.6;      // points, of a single one at most

// From one dot or short dash to the next; 0 for anything but a level line of them from left to right.
double periodOf(const DKPathObject* path) {
  constexpr double kLeast = 2, kMost = 12;  // points
  const DKPath& line = path->path;
  const DKDash& dash = path->gstate->dash;
  // With an odd count, dashes and gaps would change places at each repeat, and two lengths would
  // be no period.
  if (!path->stroke || path->fill || dash.count < 2 || dash.count % 2 || line.pointCount != 2 || line.opCount != 2 ||
      std::fabs(line.points[0].y - line.points[1].y) > 0.01 || line.points[0].x >= line.points[1].x)
    return 0;
  for (std::uint32_t i = 2; i < dash.count; ++i)  // some programs write the same several times
    if (dash.lengths[i] != dash.lengths[i % 2]) return 0;
  // Dash lengths are in units of the pen: 1 and 2 under a scale of 1.5 repeat every 4.5 points.
  const double period = (dash.lengths[0] + dash.lengths[1]) * std::hypot(path->pen.a, path->pen.b);
  return period > kLeast && period < kMost ? period : 0;
}

// The last line of a text that stands on the same height.
const DKTLLine* findLine(const DKTLStory& story, double y) {
  constexpr double kOff = 0.2;  // ems
  const DKTLLine* found = nullptr;
  for (const DKTLLine& line : story.lines)
    if (!(line.flags & DKTL_LINE_OVERSET) && std::fabs(line.y - y) < kOff * static_cast<double>(line.size))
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
    const DKTLLine* line = period > 0 ? findLine(story, path->path.points[0].y) : nullptr;
    if (!line) continue;
    // With a period of 3, the stroke must begin less than 0.5 before the end of the label or less
    // than 3 behind it; others aren't its dots.
    const double white = path->path.points[0].x - line->x - line->width;
    if (white > -kTouches && white < period) dots_.push_back({path, period});
  }
  findRows(story);
}

void VNKDottedLines::findRows(const DKTLStory& story) {
  constexpr std::size_t kFewest = 8;
  constexpr double kMost = 4, kExactly = 0.05, kNear = 1;  // points from dot to dot; ems from the label
  std::map<const DKTLLine*, std::vector<DKPathObject*>> found;
  const DKGroup* root = dkPageGetContent(story.galleys.front().page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Path || std::max(each->bbox.width(), each->bbox.height()) > kDot) continue;
    auto* path = static_cast<DKPathObject*>(each);
    const DKTLLine* line = path->fill && !path->stroke ? findLine(story, each->bbox.bottom) : nullptr;
    if (line && each->bbox.left > line->x + line->width - kTouches) found[line].push_back(path);
  }
  for (auto& [line, dots] : found) {
    std::ranges::sort(dots, {}, [](const DKPathObject* dot) { return dot->bbox.left; });
    // Another list may stand behind the price.
    const auto isLast = [](const DKPathObject* dot, const DKPathObject* next) {
      return next->bbox.left - dot->bbox.left > kMost;
    };
    // The dot before the wide gap still belongs to the row, so erasing begins behind it.
    if (const auto last = std::ranges::adjacent_find(dots, isLast); last != dots.end())
      dots.erase(std::next(last), dots.end());
    if (dots.size() < kFewest || dots[0]->bbox.left > line->x + line->width + kNear * static_cast<double>(line->size))
      continue;
    // From here on the index of a dot counts the periods from the right end, which follow() relies
    // on.
    std::ranges::reverse(dots);
    const double period = dots[0]->bbox.left - dots[1]->bbox.left;
    // Somewhere in its middle a browser may leave half a dot more.
    const auto isUneven = [&](const DKPathObject* dot, const DKPathObject* next) {
      const double apart = dot->bbox.left - next->bbox.left;
      // At a period of 2, neighbours may be 0.95 to 3.05 apart. Those at nearly the same place
      // pass too, as an earlier edit may have laid them on each other.
      return apart > kExactly && std::fabs(apart - period) > period / 2 + kExactly;
    };
    if (period > kExactly && std::ranges::adjacent_find(dots, isUneven) == dots.end())
      rows_.push_back({std::move(dots), period});
  }
}

void VNKDottedLines::follow(DKTLStory& story, const Row& row) {
  constexpr double kWhite = 0.4;  // ems behind the label
  const double last = row.dots.front()->bbox.left;
  const DKTLLine* line = findLine(story, row.dots.front()->bbox.bottom);
  if (!line) return;
  const double begin = line->x + line->width + kWhite * static_cast<double>(line->size);
  // Last dot at 200, begin at 150, period 4: 12 steps fit, so dots from the 12th step on all lie
  // at 152.
  const double most =
      std::max(std::floor((last - begin) / row.period), 1.0);  // two dots stay, and show how far they are apart
  DKPage* page = story.galleys.front().page;
  for (std::size_t i = 0; i < row.dots.size(); ++i) {
    DKPathObject* dot = row.dots[i];
    const double by = last - std::min(static_cast<double>(i), most) * row.period - dot->bbox.left;
    // Smaller differences stay, so slight unevenness in a row isn't moved about.
    if (std::fabs(by) < row.period / 2) continue;
    Point* points = dkPageGetContent(page)->pool.NewArray<Point>(dot->path.pointCount);
    for (std::uint32_t k = 0; k < dot->path.pointCount; ++k)
      points[k] = {dot->path.points[k].x + by, dot->path.points[k].y};
    // Noted before and after the change, since both the old and the new place are affected.
    dkTLAddDamageOf(story, page, dot);
    dkPathReshape(page, dot, points);
    dkTLAddDamageOf(story, page, dot);
  }
}

void VNKDottedLines::Follow(DKTLStory& story) const {
  for (const Row& row : rows_) follow(story, row);
  DKPage* page = story.galleys.front().page;
  for (const auto& [path, period] : dots_) {
    const DKTLLine* line = findLine(story, path->path.points[0].y);
    if (!line) continue;
    const Point *old = path->path.points, begin = old[0], end = old[1];
    const double most = std::floor((end.x - begin.x) / period);  // one dot stays
    // Whole periods keep the dots in their places. From 100 with period 3, a label that ends at
    // 107.5 takes 3 steps, to 109; one that ends at 94 takes -2, and the stroke grows back to 94.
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
