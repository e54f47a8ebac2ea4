// Glyph outlines of installed fonts against what FreeType itself says of them.
#include <ft2build.h>
#include <gtest/gtest.h>
#include FT_FREETYPE_H
#include FT_BBOX_H
#include FT_OUTLINE_H

#include <cmath>
#include <filesystem>

#include "dkd/font/dkfontface.h"

namespace {

// Checks the glyph outlines that DKFontFace reads against FreeType's, for the fonts in a few
// installed folders. For each glyph shapeOf walks our drawing operations and areaOf walks
// FreeType's raw points, so two separate ways lead to one signed area. Both add up cross products
// of neighbouring points: (4,0) and (0,3) give 12, twice the triangle they form with the origin.
// The sign follows the direction of a contour, so holes subtract and a reversed contour shows as a
// different area. Our points are fractions of the em and FreeType's are font units, hence the
// factors of em in the test.
double cross(const Point& a, const Point& b) {
  return a.x * b.y - a.y * b.x;
}

struct Shape {
  double area = 0;
  // The box starts inside out, so the first point added sets all four sides. Without points it
  // stays infinite, and the test doesn't compare it then.
  double left = INFINITY, bottom = INFINITY, right = -INFINITY, top = -INFINITY;

  void add(const Point& p) {
    left = std::min(left, p.x);
    right = std::max(right, p.x);
    bottom = std::min(bottom, p.y);
    top = std::max(top, p.y);
  }
};

// Area from Green's theorem; the box from the places where a curve turns.
Shape shapeOf(const DKGlyphOutline& outline) {
  Shape shape;
  Point start, at;
  // Nothing checks p against the end of the points: the operations must ask for exactly what is
  // there, one point for Move and Line, three for Curve, none for Close.
  const Point* p = outline.points.data();
  for (const auto op : outline.ops) {
    switch (op) {
      case DKGlyphOutline::Move:
        start = at = *p++;
        shape.add(at);
        break;
      case DKGlyphOutline::Line:
        shape.area += cross(at, *p) / 2;
        shape.add(at = *p++);
        break;
      case DKGlyphOutline::Curve: {
        // The integral of a cubic in closed form. With control points at the thirds of a straight
        // line the sum is 10 times cross(at, p[2]), and 10/20 is the half that Line uses.
        shape.area += (6 * cross(at, p[0]) + 3 * cross(at, p[1]) + cross(at, p[2]) + 3 * cross(p[0], p[1]) +
                       3 * cross(p[0], p[2]) + 6 * cross(p[1], p[2])) /
                      20;
        for (const double Point::*axis : {&Point::x, &Point::y}) {
          const double a = p[2].*axis - at.*axis + 3 * (p[0].*axis - p[1].*axis);
          // A third of the curve's derivative is a*t*t + 2*b*t + c. For heights 0, 100, 100, 0
          // this gives a = 0, b = -100, c = 100, so t = 0.5 and the curve turns at 75, not at 100.
          const double b = at.*axis - 2 * p[0].*axis + p[1].*axis, c = p[0].*axis - at.*axis;
          const double root = std::sqrt(std::max(0.0, b * b - a * c));
          for (const double t : {std::fabs(a) > 1e-9 ? (-b + root) / a : -c / (2 * b), (-b - root) / a}) {
            // Written as a negation so that NaN from a division by zero is dropped too. A root
            // that is slightly wrong does no harm, as its point still lies on the curve.
            if (!(t > 0 && t < 1)) continue;
            const double s = 1 - t;
            const auto along = [&](const double Point::*which) {
              return s * s * s * at.*which + 3 * s * s * t * p[0].*which + 3 * s * t * t * p[1].*which +
                     t * t * t * p[2].*which;
            };
            shape.add({along(&Point::x), along(&Point::y)});
          }
        }
        // Has to follow the search for turns, which needs the old value of at as the start of the
        // curve.
        shape.add(at = p[2]);
        p += 3;
        break;
      }
      case DKGlyphOutline::Close:
        // The closing edge belongs to the area even where no Line draws it; if the contour is
        // already back at its start, it adds zero.
        shape.area += cross(at, start) / 2;
        at = start;
        break;
    }
  }
  return shape;
}

// The area within the outline as FreeType stores it: points on and off the curve, without its own decomposition.
double areaOf(const FT_Outline& outline) {
  double area = 0;
  int first = 0;
  for (int contour = 0; contour < outline.n_contours; ++contour) {
    // FreeType stores the index of the last point of a contour, so the next one starts right
    // behind it.
    const int last = outline.contours[contour], count = last - first + 1;
    struct Node {
      Point at;
      int kind;
    };
    std::vector<Node> nodes;
    for (int i = 0; i < count; ++i) {
      const FT_Vector& v = outline.points[first + i];
      const int kind = FT_CURVE_TAG(outline.tags[first + i]);
      const Point at{static_cast<double>(v.x), static_cast<double>(v.y)};
      // Two conic control points in a row imply a point on the curve halfway: (0,0) and (10,20)
      // give (5,10).
      if (!nodes.empty() && kind == FT_CURVE_TAG_CONIC && nodes.back().kind == FT_CURVE_TAG_CONIC)
        nodes.push_back({{(nodes.back().at.x + at.x) / 2, (nodes.back().at.y + at.y) / 2}, FT_CURVE_TAG_ON});
      nodes.push_back({at, kind});
    }
    first = last + 1;
    if (nodes.size() < 2) continue;
    // The same rule across the seam from the last point to the first. A contour made of conic
    // points alone gets a point on the curve to start from.
    if (nodes.front().kind == FT_CURVE_TAG_CONIC && nodes.back().kind == FT_CURVE_TAG_CONIC) {
      const Point &a = nodes.back().at, &b = nodes.front().at;
      nodes.push_back({{(a.x + b.x) / 2, (a.y + b.y) / 2}, FT_CURVE_TAG_ON});
    }
    const auto on = std::find_if(nodes.begin(), nodes.end(), [](const Node& n) { return n.kind == FT_CURVE_TAG_ON; });
    std::rotate(nodes.begin(), on, nodes.end());
    const std::size_t size = nodes.size();
    const auto node = [&](std::size_t i) -> const Node& { return nodes[i % size]; };
    for (std::size_t i = 0; i < size;) {
      // Indices wrap round, which closes the contour and keeps the look ahead within it. Since the
      // walk begins on the curve and steps over control points, a is on the curve at each turn.
      const Point &a = node(i).at, &b = node(i + 1).at, &c = node(i + 2).at, &d = node(i + 3).at;
      if (node(i + 1).kind == FT_CURVE_TAG_ON) {
        area += cross(a, b) / 2;
        i += 1;
      } else if (node(i + 1).kind == FT_CURVE_TAG_CONIC) {
        area += (2 * cross(a, b) + cross(a, c) + 2 * cross(b, c)) / 6;
        i += 2;
      } else {
        area +=
            (6 * cross(a, b) + 3 * cross(a, c) + cross(a, d) + 3 * cross(b, c) + 3 * cross(b, d) + 6 * cross(c, d)) /
            20;
        i += 3;
      }
    }
  }
  return area;
}

class InstalledFonts : public testing::TestWithParam<const char*> {};

}  // namespace

TEST_P(InstalledFonts, OutlinesAgreeWithFreeType) {
  if (!std::filesystem::exists(GetParam())) GTEST_SKIP() << GetParam() << " is not installed";
  FT_Library library;
  ASSERT_EQ(FT_Init_FreeType(&library), 0);
  int fonts = 0, glyphs = 0, different = 0;
  for (const auto& entry : std::filesystem::directory_iterator(GetParam())) {
    const std::string path = entry.path(), ending = entry.path().extension();
    FT_Face theirs;
    if ((ending != ".otf" && ending != ".t1" && ending != ".ttf") ||
        FT_New_Face(library, path.c_str(), 0, &theirs) != 0)
      continue;
    const auto ours = DKFontFace::FromFile(path);
    ASSERT_TRUE(ours) << path;
    ASSERT_EQ(ours->glyphCount(), static_cast<unsigned>(theirs->num_glyphs));
    const double em = theirs->units_per_EM;
    ++fonts;
    for (unsigned glyph = 0; glyph < ours->glyphCount(); ++glyph, ++glyphs) {
      // Unscaled loading keeps the coordinates in font units, free of hinting and of rounding to
      // pixels.
      ASSERT_EQ(FT_Load_Glyph(theirs, glyph, FT_LOAD_NO_SCALE), 0);
      const DKGlyphOutline& outline = ours->Outline(glyph);
      const Shape shape = shapeOf(outline);
      FT_BBox box;
      FT_Outline_Get_BBox(&theirs->glyph->outline, &box);
      const double area = areaOf(theirs->glyph->outline);
      bool same = std::fabs(outline.advance * em - static_cast<double>(theirs->glyph->metrics.horiAdvance)) < 0.01 &&
                  std::fabs(shape.area * em * em - area) <= 1 + std::fabs(area) * 1e-6;
      // FreeType's box has whole units.
      if (theirs->glyph->outline.n_points > 0) {
        same &= std::fabs(shape.left * em - static_cast<double>(box.xMin)) <= 1.01 &&
                std::fabs(shape.right * em - static_cast<double>(box.xMax)) <= 1.01 &&
                std::fabs(shape.bottom * em - static_cast<double>(box.yMin)) <= 1.01 &&
                std::fabs(shape.top * em - static_cast<double>(box.yMax)) <= 1.01;
      } else {
        // A glyph without points, such as a space, must have no operations on our side either.
        same &= outline.ops.empty();
      }
      // Each differing glyph is counted, but just the first nine are described, to keep the output
      // readable.
      if (!same && ++different < 10)
        ADD_FAILURE() << path << ", glyph " << glyph << ": area " << shape.area * em * em << " and " << area;
    }
    FT_Done_Face(theirs);
  }
  FT_Done_FreeType(library);
  EXPECT_EQ(different, 0);
  RecordProperty("glyphs", glyphs);
  // Fails for a folder that exists but holds no font that could be opened.
  EXPECT_GT(fonts, 0);
}

INSTANTIATE_TEST_SUITE_P(Folders, InstalledFonts,
                         testing::Values("/usr/share/fonts/opentype/urw-base35", "/usr/share/fonts/type1/urw-base35",
                                         "/usr/share/fonts/truetype/dejavu"));
