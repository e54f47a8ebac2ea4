#include "corvan2/flow/state/rowparts.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/readpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathshape.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkerror.h"

namespace {

constexpr double kOnEdge = 2;          // points; half of a thick line
constexpr double kThin = 2 * kOnEdge;  // what is lower stands in one row, such as a line or a dot of one
constexpr double kLeans = 0.5;         // points between the ends of an upright line

bool isUpright(const VNKPage& page, const VNKGrid& grid) {
  return dkMatrixIsIdentity(page.turns[grid.turn]);
}

bool isIn(const VNKGrid& grid, const Rect& box) {
  return rectInsideTol(box, vnkGridGetDrawnBox(grid), 0);
}

// From top to bottom: where no cell goes on, the first and the last one included.
std::vector<double> edgesOf(const VNKGrid& grid) {
  std::vector<double> edges;
  for (std::size_t i = 0; i < grid.rows.size(); ++i) {
    const auto spans = [row = static_cast<int>(i)](const VNKGridCell& cell) {
      return cell.row < row && cell.row + cell.rowSpan > row;
    };
    if (std::ranges::none_of(grid.cells, spans)) edges.push_back(grid.rows[i]);
  }
  return edges;
}

bool crosses(const Rect& box, double edge) {
  return box.top > edge + kOnEdge && box.bottom < edge - kOnEdge;
}

// A path of lines and boxes, cut into those between two heights.
class PathCutter {
 public:
  PathCutter(DKPage* page, DKPathObject* path) : page_(page), path_(path) {}

  // False when it isn't made of upright lines and boxes.
  bool Read() {
    const PathStats stats = pathSegmentStats(path_->path);
    if (stats.curved()) return false;
    if (path_->fill) {
      boxes_ = dkPathComputeBBoxes(path_->path);
      const auto isBar = [](const Rect& box) { return std::min(box.width(), box.height()) < kThin; };
      if (stats.rectangles != static_cast<int>(boxes_.size()) && !std::ranges::all_of(boxes_, isBar)) return false;
    }
    if (path_->stroke) dkPathForEachRule(path_->path, [this](Point a, Point b) { lines_.emplace_back(a, b); });
    return std::ranges::all_of(lines_, [](const auto& line) {
      return std::fabs(line.first.x - line.second.x) < kLeans || std::fabs(line.first.y - line.second.y) < kLeans;
    });
  }

  // Whether each of its lines and boxes lies in one of these tables.
  bool IsIn(const std::vector<const VNKGrid*>& grids) const {
    const auto isInOne = [&grids](const Rect& box) {
      return std::ranges::any_of(grids, [&box](const VNKGrid* grid) { return isIn(*grid, box); });
    };
    return std::ranges::all_of(boxes_, isInOne) && std::ranges::all_of(lines_, [&](const auto& line) {
             const auto& [a, b] = line;
             return isInOne({std::max(a.y, b.y), std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x)});
           });
  }

  // Returns 0 or an error code.
  int Cut(const std::vector<double>& edges, VNKCutPath& cut) {
    DKVisual* after = path_;
    for (std::size_t i = 0; i <= edges.size(); ++i) {
      const double top = i > 0 ? edges[i - 1] : HUGE_VAL, bottom = i < edges.size() ? edges[i] : -HUGE_VAL;
      for (const bool fills : {true, false}) {
        ops_.clear();
        points_.clear();
        fills ? addBoxes(top, bottom) : addLines(top, bottom);
        if (ops_.empty()) continue;
        DKVisual* copy = nullptr;
        if (const int error = dkVisDuplicate(page_, after, copy)) return error;
        auto* part = static_cast<DKPathObject*>(copy);
        part->path = keep();
        part->fill = fills;
        part->stroke = !fills;
        dkVisUpdateBounds(part);
        cut.parts.push_back(dkVisWithOwnClip(part));
        after = part;
      }
    }
    cut.whole = dkVisWithOwnClip(path_);
    return dkPageRemoveVisObject(page_, cut.whole);
  }

 private:
  void add(std::initializer_list<Point> points, bool closed) {
    for (const Point& point : points) {
      ops_.push_back(&point == points.begin() ? DKPath::Move : DKPath::Line);
      points_.push_back(point);
    }
    if (closed) ops_.push_back(DKPath::Close);
  }
  // What lies on an edge belongs to the row above it.
  static bool isBetween(double y, double top, double bottom) { return y <= top - kOnEdge && y > bottom - kOnEdge; }
  void addBoxes(double top, double bottom) {
    for (const Rect& box : boxes_) {
      if (box.height() < kThin) {  // two halves of a line would look paler than all of it
        if (isBetween((box.top + box.bottom) / 2, top, bottom)) addBox(box);
        continue;
      }
      const double from = std::min(box.top, top), to = std::max(box.bottom, bottom);
      if (from - to >= kOnEdge) addBox({from, box.left, to, box.right});  // else the end of a line that sticks out
    }
  }
  void addBox(const Rect& box) {
    add({{box.left, box.bottom}, {box.right, box.bottom}, {box.right, box.top}, {box.left, box.top}}, true);
  }
  void addLines(double top, double bottom) {
    for (const auto& [a, b] : lines_) {
      const double middle = (a.y + b.y) / 2, high = std::fabs(a.y - b.y);
      if (high < kThin) {  // of an upright line it is a dot
        if (high < kLeans ? isBetween(middle, top, bottom) : middle <= top && middle > bottom) add({a, b}, false);
        continue;
      }
      const double from = std::min(std::max(a.y, b.y), top), to = std::max(std::min(a.y, b.y), bottom);
      if (from - to >= kOnEdge) add({{a.x, from}, {b.x, to}}, false);
    }
  }
  DKPath keep() const {
    auto& pool = dkPageGetContent(page_)->pool;
    auto* ops = pool.NewArray<std::uint8_t>(ops_.size());
    auto* points = pool.NewArray<Point>(points_.size());
    std::ranges::copy(ops_, ops);
    std::ranges::copy(points_, points);
    return {ops, points, static_cast<std::uint32_t>(ops_.size()), static_cast<std::uint32_t>(points_.size())};
  }

  DKPage* page_;
  DKPathObject* path_;
  std::vector<Rect> boxes_;
  std::vector<std::pair<Point, Point>> lines_;
  std::vector<std::uint8_t> ops_;
  std::vector<Point> points_;
};

}  // namespace

// Some programs draw the lines of several tables as one path.
std::vector<VNKCutPath> vnkPageCutRows(DKPage* page) {
  const std::shared_ptr<const VNKPage> reading = vnkPageRead(page);
  std::vector<VNKCutPath> cuts;
  std::vector<std::pair<const VNKGrid*, std::vector<double>>> tables;
  for (const VNKGrid& grid : reading->grids)
    if (isUpright(*reading, grid)) tables.emplace_back(&grid, edgesOf(grid));
  if (tables.empty()) return cuts;
  for (const VNKDrawn& each : vnkPageFindDrawn(page)) {
    if (each.visual->kind != DKVisualKind::Path) continue;
    std::vector<const VNKGrid*> grids;
    std::vector<double> through;
    for (const auto& [grid, edges] : tables) {
      if (!rectOverlap(vnkGridGetDrawnBox(*grid), each.box)) continue;
      grids.push_back(grid);
      std::ranges::copy_if(edges, std::back_inserter(through), [&](double edge) { return crosses(each.box, edge); });
    }
    PathCutter cutter(page, static_cast<DKPathObject*>(each.visual));
    if (through.empty() || !cutter.Read() || !cutter.IsIn(grids)) continue;
    std::ranges::sort(through, std::greater<>());
    if (cutter.Cut(through, cuts.emplace_back())) return vnkErrorClear(), cuts;
  }
  return cuts;
}

void vnkPageJoinRows(DKPage* page, const std::vector<VNKCutPath>& cuts) {
  for (const VNKCutPath& cut : cuts) {
    if (!cut.whole) continue;
    DKVisual* first = cut.parts.front();
    if (dkVisInsertAfter(page, first->parent, first->prev, cut.whole)) return vnkErrorClear();
    for (DKVisual* part : cut.parts)
      if (dkPageRemoveVisObject(page, part)) return vnkErrorClear();
  }
}

// All texts of a row that are running heads, from left to right; none where one isn't.
static istr findRunningHead(const VNKPage& page, const Rect& row) {
  std::vector<const VNKLine*> lines;
  for (const VNKLine& line : page.lines)
    if (line.turn == 0 && rectHasPoint(row, {(line.left + line.right) / 2, line.base})) lines.push_back(&line);
  if (!std::ranges::all_of(lines, &VNKLine::running)) return {};
  std::ranges::sort(lines, {}, &VNKLine::left);
  istr text;
  for (const VNKLine* line : lines) text += (text.empty() ? u"" : u" ") + vnkLineText(page, *line);
  return text;
}

VNKPartedRows::VNKPartedRows(const VNKPage& page) {
  constexpr int kMostOnPage = 100'000;
  constexpr double kLowGround = 0.25;  // of the page: a few rows on a ground of their own go with it
  int number = dkDocFindPage(page.page->doc, page.page->ref) * kMostOnPage;
  const std::vector<VNKDrawn> drawn = vnkPageFindDrawn(page.page);
  for (const VNKGrid& grid : page.grids) {
    if (!isUpright(page, grid)) continue;
    std::vector<double> edges = edgesOf(grid);
    const auto isGround = [&](const Rect& box) {
      return box.left < grid.box.left && box.right > grid.box.right &&
             box.height() < kLowGround * page.page->cropBox.height();
    };
    for (const VNKDrawn& each : drawn)
      if (isIn(grid, each.box) || isGround(each.box))
        std::erase_if(edges, [&](double edge) { return crosses(each.box, edge); });
    ++number;  // the last row of a table is not the one before the next table's
    const Rect box = vnkGridGetDrawnBox(grid);
    for (std::size_t i = 1; i < edges.size(); ++i)
      rows_.push_back({{edges[i - 1], box.left, edges[i], box.right}, number++, {}});
    if (edges.size() > 1) {
      Row& first = rows_[rows_.size() + 1 - edges.size()];
      first.runningHead = findRunningHead(page, first.box);
    }
  }
}

int VNKPartedRows::Find(Rect& box, const Rect& column) const {
  const Point middle = rectCentre(box);
  for (const Row& row : rows_) {
    // Its lower line belongs to it, and the upper one to the row above, but for the first.
    const bool first = &row == rows_.data() || (&row - 1)->number != row.number - 1;
    const double top = row.box.top + (first ? kOnEdge : -kOnEdge);
    if (middle.y > top || middle.y <= row.box.bottom - kOnEdge) continue;
    if (middle.x < row.box.left || middle.x > row.box.right) {
      // What is written beside a row goes with it.
      const Point table = rectCentre(row.box);
      if (table.x < column.left || table.x > column.right || box.top > top || box.bottom < row.box.bottom - kOnEdge)
        continue;
    }
    box.top = std::clamp(box.top, row.box.bottom, row.box.top);
    box.bottom = std::clamp(box.bottom, row.box.bottom, row.box.top);
    return row.number;
  }
  return -1;
}

istr VNKPartedRows::GetRunningHead(int row) const {
  auto own = std::ranges::find(rows_, row, &Row::number);
  if (own == rows_.end()) return {};
  while (own != rows_.begin() && std::prev(own)->number == own->number - 1) --own;
  return own->runningHead;
}

bool VNKPartedRows::AreOn(const Rect& box) const {
  return std::ranges::count_if(rows_, [&box](const Row& row) { return rectHasPoint(box, rectCentre(row.box)); }) > 1;
}
