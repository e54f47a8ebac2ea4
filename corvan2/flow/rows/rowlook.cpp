#include "corvan2/flow/rows/rowlook.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <map>
#include <vector>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/content/dkcolour.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkpathshape.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

constexpr double kOnEdge = 3;   // points; lines of neighbours may stand side by side
constexpr double kThin = 4;     // of a line
constexpr double kLeans = 0.5;  // between the ends of one that is level

bool isOn(double y, double edge) {
  return std::fabs(y - edge) < kOnEdge;
}

}  // namespace

void vnkPathForEachLevelLine(const DKPathObject& path, const std::function<void(const Rect& line)>& each) {
  if (path.fill) {
    for (const Rect& box : dkPathComputeBBoxes(path.path))
      if (box.height() < kThin) each(box);
    return;
  }
  dkPathForEachRule(path.path, [&each](Point a, Point b) {
    const double height = (a.y + b.y) / 2;
    if (std::fabs(a.y - b.y) < kLeans) each({height, std::min(a.x, b.x), height, std::max(a.x, b.x)});
  });
}

DKPath vnkPathGetLevelLines(VNKChain& pool, const DKPathObject& path, double height, double near) {
  std::vector<std::uint8_t> ops;
  std::vector<Point> points;
  vnkPathForEachLevelLine(path, [&](const Rect& line) {
    if (std::fabs(rectCentre(line).y - height) >= near || line.width() <= (path.fill ? line.height() : kThin)) return;
    const std::array corners{Point{line.left, line.bottom}, Point{line.right, line.bottom}, Point{line.right, line.top},
                             Point{line.left, line.top}};
    const std::size_t count = path.fill ? corners.size() : 2;
    ops.push_back(DKPath::Move);
    ops.insert(ops.end(), count - 1, DKPath::Line);
    points.insert(points.end(), corners.begin(), corners.begin() + static_cast<std::ptrdiff_t>(count));
    if (path.fill) ops.push_back(DKPath::Close);
  });
  return dkPathCreate(pool, ops, points);
}

bool vnkFramesGround(const std::vector<VNKDrawn>& drawn, std::size_t number) {
  if (number == 0 || drawn[number].visual->kind != DKVisualKind::Path ||
      drawn[number - 1].visual->kind != DKVisualKind::Path)
    return false;
  const auto* frame = static_cast<const DKPathObject*>(drawn[number].visual);
  const auto* ground = static_cast<const DKPathObject*>(drawn[number - 1].visual);
  return frame->stroke && !frame->fill && ground->fill && drawn[number].box.height() > kThin &&
         rectInsideTol(drawn[number].box, drawn[number - 1].box, kVNKNear) &&
         rectInsideTol(drawn[number - 1].box, drawn[number].box, kVNKNear) &&
         dkColourEqual(frame->gstate->stroke, ground->gstate->fill);
}

double vnkTableFindFoot(const DKPage* page, const Rect& table, double top, double bottom) {
  constexpr double kMost = 0.5;  // of the width of the table, and of the height of the row below its texts
  const std::vector<VNKDrawn> drawn = vnkPageFindDrawn(page);
  // Where the grounds end below a height that begin at another one. Each cell may have its own.
  const auto findEnd = [&](double from, double below) {
    std::map<double, double> widths;
    for (const VNKDrawn& each : drawn) {
      const Rect& box = each.box;
      if (each.visual->kind == DKVisualKind::Path && static_cast<const DKPathObject*>(each.visual)->fill &&
          isOn(box.top, from) && box.bottom < below && box.bottom > below - kMost * (top - bottom))
        widths[box.bottom] += std::min(box.right, table.right) - std::max(box.left, table.left);
    }
    for (const auto& [end, width] : widths)
      if (width > kMost * table.width()) return end;
    return below;
  };
  // Some programs paint the ground of the text by itself, and that of the rest of the cell below it.
  const double text = findEnd(top, bottom + kOnEdge), rest = findEnd(text, text - kThin);
  return rest < text - kThin ? rest : findEnd(top, bottom);
}

// Browsers cut each side of a border with round corners out of a box. Both get longer then.
static bool isCutToSide(DKPage* page, DKPathObject* path) {
  constexpr double kWidest = 6;  // points
  Rect seen;
  return path->parent->type == DKGroup::Type::Clip && dkVisIsCutBy(path, path->parent) &&
         vnkGetSeenBox(page, path, seen) && seen.width() < kWidest && seen.height() > seen.width();
}

void vnkGroundMoveEdges(DKPage* page, DKPathObject* ground, double top, double bottom) {
  const DKPath& path = ground->path;
  const Rect box = dkPathGetBounds(path);
  const double height = box.height() + top - bottom;
  if (height > 0 && isCutToSide(page, ground)) {
    const double longer = height / box.height();
    const DKMatrix matrix{1, 0, 0, longer, 0, box.top + top - box.top * longer};
    if (dkVisualTransform(page, ground, matrix)) vnkErrorClear();
    return;
  }
  const double middle = rectCentre(box).y;
  Point* points = dkPageGetContent(page)->pool.NewArray<Point>(path.pointCount);
  std::transform(path.points, path.points + path.pointCount, points, [=](const Point& point) {
    return Point{point.x, point.y + (point.y > middle ? top : bottom)};
  });
  dkPathReshape(page, ground, points);
}
