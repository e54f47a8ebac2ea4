/*
 * Moves the outer edges of a table to lines drawn beyond them. Long lines across are gathered
 * first, then the inner row edges are checked for lines of like extent, and one of these becomes
 * the measure for a closing line. That check must succeed before a line is sought beyond an end,
 * as the search reads the line it chose. The grid stays as it was unless a line is found at one
 * end or both.
 */
#include "corvan2/page/tables/closinglines.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/grids.h"
#include "corvan2/page/basics/walls.h"

namespace {

class LineFinder {
 public:
  LineFinder(const VNKWalls& walls, const VNKGrid& grid) : grid_(grid) {
    for (const VNKWall& wall : walls.across)
      if (std::min(wall.to, grid.box.right) - std::max(wall.from, grid.box.left) > grid.box.width() / 2)
        lines_.push_back(wall);
  }

  // Whether lines as long as each other part most rows.
  bool PartRows() {
    const auto first = grid_.rows.begin() + 1, last = grid_.rows.end() - 1;
    std::ptrdiff_t most = 0;
    for (auto row = first; row != last; ++row) {
      const VNKWall* line = findAt(*row);
      if (!line) continue;
      const auto isLike = [&](double other) {
        const VNKWall* each = findAt(other);
        return each && isAsLong(*each, *line);
      };
      const std::ptrdiff_t alike = std::count_if(row, last, isLike);
      if (alike > most) most = alike, usual_ = line;
    }
    // Of four inner edges, three must have like lines: 3 * 3 is more than 2 * 4, but 3 * 2 is not.
    // True also means that usual_ is set, since most is then above zero.
    return last - first > 1 && 3 * most > 2 * (last - first);
  }

  // The nearest one like them beyond the first or last row, which gets no higher than the others.
  std::optional<double> Beyond(double end, double next) const {
    double highest = 0;
    // Measures inner rows only. For edges at 700, 680, 660, 630 and 610 the highest is 30, so a
    // line at 705, which is 25 from 680, may close the first row.
    for (std::size_t i = 1; i + 2 < grid_.rows.size(); ++i)
      highest = std::max(highest, grid_.rows[i] - grid_.rows[i + 1]);
    std::optional<double> nearest;
    for (const VNKWall& line : lines_) {
      const bool beyond = end < next ? line.at < end : line.at > end;
      if (beyond && isAsLong(line, *usual_) && std::fabs(line.at - next) < highest + kVNKSameWall &&
          (!nearest || std::fabs(line.at - end) < std::fabs(*nearest - end)))
        nearest = line.at;
    }
    return nearest;
  }

 private:
  static bool isAsLong(const VNKWall& a, const VNKWall& b) {
    return std::fabs(a.from - b.from) < kVNKSameWall && std::fabs(a.to - b.to) < kVNKSameWall;
  }
  const VNKWall* findAt(double row) const {
    const auto line =
        std::ranges::find_if(lines_, [row](const VNKWall& each) { return std::fabs(each.at - row) < kVNKSameWall; });
    return line == lines_.end() ? nullptr : &*line;
  }

  const VNKGrid& grid_;
  std::vector<VNKWall> lines_;
  // Points into lines_, which must therefore stay unchanged after the constructor.
  const VNKWall* usual_ = nullptr;
};

}  // namespace

bool vnkGridTakeClosingLines(const VNKWalls& walls, VNKGrid& grid) {
  std::vector<double>& rows = grid.rows;
  if (rows.size() < 4) return false;
  LineFinder lines(walls, grid);
  if (!lines.PartRows()) return false;
  const std::optional<double> above = lines.Beyond(rows.front(), rows[1]),
                              below = lines.Beyond(rows.back(), rows[rows.size() - 2]);
  if (!above && !below) return false;
  grid.box.top = rows.front() = above.value_or(rows.front());
  grid.box.bottom = rows.back() = below.value_or(rows.back());
  vnkGridFinish(grid);
  return true;
}
