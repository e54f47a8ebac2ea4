/*
 * Finds where a level line runs through the filled parts of a glyph. The outline is broken into
 * straight pieces, those that cross the line are noted with their direction, and a count from left
 * to right tells where the inside begins and ends.
 */
#include "dkd/font/dkstrokes.h"

#include <algorithm>
#include <utility>

// Calls `each(from, to)` for the straight pieces of an outline.
template <class Each>
static void forEachPiece(const DKGlyphOutline& outline, const Each& each) {
  constexpr int kPieces = 8;  // of a curve
  Point begin, at;
  std::size_t next = 0;
  for (const DKGlyphOutline::Op op : outline.ops) {
    if (op == DKGlyphOutline::Move) {
      begin = at = outline.points[next++];
    } else if (op == DKGlyphOutline::Close) {
      each(at, begin);
      at = begin;
    } else if (op == DKGlyphOutline::Line) {
      each(at, outline.points[next]);
      at = outline.points[next++];
    } else {
      // The points of a curve are read from `next` on, which moves past all three only after the
      // last piece.
      const Point from = at, *p = &outline.points[next];
      for (int i = 1; i <= kPieces; ++i) {
        const double t = static_cast<double>(i) / kPieces, u = 1 - t;
        const auto along = [&](double a, double b, double c, double d) {
          return u * u * u * a + 3 * u * u * t * b + 3 * u * t * t * c + t * t * t * d;
        };
        const Point to{along(from.x, p[0].x, p[1].x, p[2].x), along(from.y, p[0].y, p[1].y, p[2].y)};
        each(at, to);
        at = to;
      }
      next += 3;
    }
  }
}

std::vector<DKStroke> dkOutlineFindStrokes(const DKGlyphOutline& outline, double y) {
  std::vector<std::pair<double, int>> edges;  // and whether the outline goes up there
  forEachPiece(outline, [&](Point from, Point to) {
    // A point on the line counts as below it, so a corner there is not met twice when the outline
    // passes through. Level pieces drop out too, which keeps the division below from being one by
    // zero.
    if ((from.y <= y) == (to.y <= y)) return;
    edges.emplace_back(from.x + (to.x - from.x) * (y - from.y) / (to.y - from.y), to.y > from.y ? 1 : -1);
  });
  std::ranges::sort(edges);
  std::vector<DKStroke> strokes;
  // Overlapping parts add up: edges up at 0 and 5 and down at 10 and 15 give one stroke from 0 to
  // 15.
  int inside = 0;
  for (const auto& [x, up] : edges) {
    if (inside == 0) strokes.push_back({x, x});
    inside += up;
    strokes.back().end = x;
  }
  return strokes;
}
