#include "corvan2/flow/rowlook.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include "corvan2/page/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkpathshape.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvistransform.h"

namespace {

constexpr double kOnEdge = 3;   // points; lines of neighbours may stand side by side
constexpr double kThin = 4;     // of a line
constexpr double kLeans = 0.5;  // between the ends of one that is level

bool isOn(double y, double edge) {
  return std::fabs(y - edge) < kOnEdge;
}

// The level lines of a path at some height.
DKPath findLines(VNKChain& pool, const DKPathObject& path, double height) {
  std::vector<std::uint8_t> ops;
  std::vector<Point> points;
  const auto add = [&](std::initializer_list<Point> run, bool closed) {
    for (const Point& point : run) {
      ops.push_back(&point == run.begin() ? DKPath::Move : DKPath::Line);
      points.push_back(point);
    }
    if (closed) ops.push_back(DKPath::Close);
  };
  if (path.fill) {
    for (const Rect& box : dkPathComputeBBoxes(path.path))
      if (box.height() < kThin && box.width() > box.height() && isOn((box.top + box.bottom) / 2, height))
        add({{box.left, box.bottom}, {box.right, box.bottom}, {box.right, box.top}, {box.left, box.top}}, true);
  } else {
    dkPathForEachRule(path.path, [&](Point a, Point b) {
      if (std::fabs(a.y - b.y) < kLeans && std::fabs(a.x - b.x) > kThin && isOn(a.y, height)) add({a, b}, false);
    });
  }
  return dkPathCreate(pool, ops, points);
}

class RowParter {
 public:
  RowParter(DKPage* page, const VNKHighRow& row, bool last) : page_(page), row_(row), last_(last) {}

  int Run() {
    for (const VNKDrawn& each : vnkPageFindDrawn(page_)) {
      const Rect& box = each.box;
      if (each.visual->kind != DKVisualKind::Path || box.left < row_.left - kOnEdge ||
          box.right > row_.right + kOnEdge || box.top < row_.bottom - kOnEdge || box.bottom > row_.top + kOnEdge)
        continue;
      auto* path = static_cast<DKPathObject*>(each.visual);
      const bool fills = box.height() > kThin && isOn(box.top, row_.top) && isOn(box.bottom, row_.bottom);
      if (const int error = fills ? cut(path) : addLines(path)) return error;
    }
    return 0;
  }

 private:
  // What is as high as the row becomes two.
  int cut(DKPathObject* path) {
    DKVisual* copy = nullptr;
    if (const int error = dkVisDuplicate(page_, path, copy)) return error;
    vnkGroundMoveEdges(page_, path, 0, row_.edge - row_.bottom);
    vnkGroundMoveEdges(page_, static_cast<DKPathObject*>(copy), row_.edge - row_.top, 0);
    return 0;
  }

  int addLines(DKPathObject* path) {
    const double from = last_ ? row_.top : row_.bottom;
    const DKPath lines = findLines(dkPageGetContent(page_)->pool, *path, from);
    if (lines.pointCount == 0) return 0;
    DKVisual* copy = nullptr;
    if (const int error = dkVisDuplicate(page_, path, copy)) return error;
    static_cast<DKPathObject*>(copy)->path = lines;
    dkVisUpdateBounds(copy);
    return dkVisualTransform(page_, copy, dkMatrixTranslation(0, row_.edge - from));
  }

  DKPage* page_;
  const VNKHighRow& row_;
  const bool last_;
};

}  // namespace

void vnkTableWiden(const DKPage* page, const VNKGrid& grid, Rect& table) {
  if (grid.ruled && !grid.stored) return;
  const auto isOnEdge = [&grid](double y) {
    return std::ranges::any_of(grid.rows, [y](double edge) { return isOn(y, edge); });
  };
  std::vector<Rect> drawn;
  for (const VNKDrawn& each : vnkPageFindDrawn(page))
    if (each.visual->kind == DKVisualKind::Path && isOnEdge(each.box.top) && isOnEdge(each.box.bottom))
      drawn.push_back(each.box);
  std::ranges::sort(drawn, {}, &Rect::left);  // each cell may have its own
  for (const Rect& box : drawn) {
    if (!rectOverlapX(box, table)) continue;
    table.left = std::min(table.left, box.left);
    table.right = std::max(table.right, box.right);
  }
}

void vnkGroundMoveEdges(DKPage* page, DKPathObject* ground, double top, double bottom) {
  const DKPath& path = ground->path;
  const double middle = rectCentre(dkPathGetBounds(path)).y;
  Point* points = dkPageGetContent(page)->pool.NewArray<Point>(path.pointCount);
  std::transform(path.points, path.points + path.pointCount, points, [=](const Point& point) {
    return Point{point.x, point.y + (point.y > middle ? top : bottom)};
  });
  dkPathReshape(page, ground, points);
}

int vnkPagePartRow(DKPage* page, const VNKHighRow& row, bool last) {
  return RowParter(page, row, last).Run();
}
