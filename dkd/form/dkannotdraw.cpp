// Files tell where marked text, lines and ink lie twice, by points and by a rectangle. Where these differ the points
// are right: programs mix up the edges of rectangles more often.
#include "dkd/form/dkannotdraw.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "dkd/form/dkannotborder.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "global/icharorder.h"
#include "global/vnknumbers.h"

namespace {

// These bound what a single annotation can cost, whatever its arrays claim. Quads and points
// beyond them are dropped. The size of the content is tested before each quad or stroke, so the
// last one may go past it.
constexpr std::uint32_t kMostQuads = 20'000;
constexpr std::size_t kMostPoints = 200'000;
constexpr std::size_t kMostContent = 4 << 20;  // bytes; wide waves under many quads would fill the memory
constexpr double kWidestLine = 1000;
constexpr double kRounding = 2;     // points that ink is rounded from each of its corners
constexpr double kBulge = 0.25;     // of a highlight's height, at the ends of its lines
constexpr double kLetterShape = 6;  // no letter is so much higher than wide, most lines are so much wider than high

const DKName kLE = dkNameCreate("LE");

Point operator+(Point a, Point b) {
  return {a.x + b.x, a.y + b.y};
}
Point operator-(Point a, Point b) {
  return {a.x - b.x, a.y - b.y};
}
Point operator*(Point a, double factor) {
  return {a.x * factor, a.y * factor};
}
double dot(Point a, Point b) {
  return a.x * b.x + a.y * b.y;
}
double lengthOf(Point a) {
  return std::hypot(a.x, a.y);
}
Point unit(Point a) {
  // The lower bound keeps a vector without length at zero instead of dividing by zero.
  return a * (1 / std::max(lengthOf(a), 1e-9));
}

// The y axis points up, so the top grows by adding. A negative margin shrinks the rectangle.
Rect grown(const Rect& rect, double margin) {
  return {rect.top + margin, rect.left - margin, rect.bottom - margin, rect.right + margin};
}

Rect boundsOf(const std::vector<std::vector<Point>>& strokes) {
  // Needs at least one stroke, and a point in the first. dkAnnotGetStrokes leaves out empty
  // strokes, and drawStrokes returns before this when there are none.
  const Point first = strokes.front().front();
  Rect bounds{first.y, first.x, first.y, first.x};
  for (const std::vector<Point>& stroke : strokes) {
    for (const Point& point : stroke) rectAddPoint(bounds, point);
  }
  return bounds;
}

// ---- Marked text

// Corners stand in rows (two of the upper edge, then two of the lower one, or the other way round) or go round the
// quad. Either way these are the edges from the first corner, and that corner.
struct Sides {
  Point corner, a, b;
  Point centre() const { return corner + (a + b) * 0.5; }
};

Sides sidesOf(const std::array<Point, 4>& p) {
  // In rows, the first and second pair run the same way; going round, they run against each other.
  // Corners (0,10) (50,10) (0,0) (50,0) give 50 * 50 = 2500, so the second side leads to p[2].
  // Corners (0,0) (50,0) (50,10) (0,10) give -2500, and it leads to p[3].
  const bool rows = dot(p[1] - p[0], p[3] - p[2]) >= 0;
  return {p[0], p[1] - p[0], (rows ? p[2] : p[3]) - p[0]};
}

// Where each letter has a quad of its own, these stand side by side along the text.
bool followsAcross(const Sides& one, const Sides& other, Point narrow, Point high) {
  const Point way = other.centre() - one.centre();
  return std::abs(dot(way, unit(high))) < 0.1 * lengthOf(high) &&
         std::abs(dot(way, unit(narrow))) < 2.5 * lengthOf(high) * 0.5 + lengthOf(narrow);
}

// Text runs along the longer side, but for single letters.
Quad readingQuad(const std::vector<Sides>& all, std::size_t at) {
  const Sides& own = all[at];
  const bool aIsLonger = lengthOf(own.a) >= lengthOf(own.b);
  const Point longer = aIsLonger ? own.a : own.b, shorter = aIsLonger ? own.b : own.a;
  bool letter = false;
  // A quad of 5 by 10 could be a letter and is compared with those before and after it. One of 100
  // by 10 is a line in any case, since 100 is more than 6 * 10. Without a fitting neighbour a
  // short quad is read along its longer side too.
  if (lengthOf(longer) < kLetterShape * lengthOf(shorter)) {
    if (at > 0) letter |= followsAcross(own, all[at - 1], shorter, longer);
    if (at + 1 < all.size()) letter |= followsAcross(own, all[at + 1], shorter, longer);
  }
  Point along = letter ? shorter : longer, up = letter ? longer : shorter;
  Point start = own.corner;
  // Lines begin at the left, or at the bottom where they stand, unless the corners say otherwise; their tops lie to the
  // left of the way along them.
  const bool given = along.x == own.a.x && along.y == own.a.y;  // the corners follow the text
  // Turning the way round moves the start to the other end, so the quad covers the same area: a
  // way of (-50, 0) from x = 50 becomes (50, 0) from x = 0.
  if (!given && (std::abs(along.x) >= std::abs(along.y) ? along.x < 0 : along.y < 0)) {
    start = start + along;
    along = along * -1;
  }
  // The cross product is negative when `up` lies to the right of the way. With corner (0,10),
  // along (50,0) and up (0,-10) it is -500, so the start drops to (0,0) and `up` becomes (0,10).
  if (along.x * up.y - along.y * up.x < 0) {
    start = start + up;
    up = up * -1;
  }
  // The drawing functions count on this order: foot and top of the beginning, then top and foot of
  // the end. So p[0] to p[3] is the base line, and p[0] to p[1] the height.
  return {{start, start + up, start + up + along, start + along}};
}

// With ends that bulge, as a marker pen leaves them. All quads are filled at once, since those of neighbouring letters
// would be darker where they overlap.
void drawHighlight(const Quad& quad, DKLookContent& look) {
  // For a quad 10 high the control points lie 2.5 outside its end and 2.5 in from the corners. The
  // curve goes three quarters of that way out, 1.875. Nothing is painted here; drawMarkup fills
  // all the paths with one operator.
  const Point up = (quad.p[1] - quad.p[0]) * kBulge;
  const Point along = unit(quad.p[3] - quad.p[0]) * lengthOf(up);
  const auto bulge = [&](Point from, Point to, Point out, Point inward) {
    const Point a = from + out + inward, b = to + out - inward;
    look.Add({a.x, a.y, b.x, b.y, to.x, to.y}, "c");
  };
  look.Add({quad.p[0].x, quad.p[0].y}, "m");
  look.Add({quad.p[3].x, quad.p[3].y}, "l");
  bulge(quad.p[3], quad.p[2], along, up);
  look.Add({quad.p[1].x, quad.p[1].y}, "l");
  bulge(quad.p[1], quad.p[0], along * -1, up * -1);
}

void drawLine(Point from, Point to, DKLookContent& look) {
  look.Add({from.x, from.y}, "m");
  look.Add({to.x, to.y}, "l S");
}

void drawUnderline(const Quad& quad, DKLookContent& look) {
  drawLine(quad.p[0], quad.p[3], look);
}

void drawStrikeOut(const Quad& quad, DKLookContent& look) {
  // From the middle of the edge where the text begins to the middle of the one where it ends.
  drawLine((quad.p[0] + quad.p[1]) * 0.5, (quad.p[2] + quad.p[3]) * 0.5, look);
}

void drawSquiggly(const Quad& quad, DKLookContent& look) {
  const Point along = quad.p[3] - quad.p[0], up = quad.p[1] - quad.p[0];
  const double width = std::min(lengthOf(along), 20'000.0);
  // Points stand about 2 apart, and short quads still get ten, so that there is a wave to be seen.
  // A width of 100 gives 50 points, the last one at 98.
  const int count = width <= 20 ? 10 : static_cast<int>(width / 2);
  for (int i = 0; i < count; ++i) {
    // The quotient is 1 unless the width was capped, and 0 for a quad without length. Every other
    // point is raised by a quarter of the height.
    const Point at = quad.p[0] + along * (width / std::max(lengthOf(along), 1e-9) * i / count) + up * (i % 2 * 0.25);
    look.Add({at.x, at.y}, i == 0 ? "m" : "l");
  }
  look.content += "S\n";
}

// ---- Lines and their ends

std::vector<Point> pointsOf(const DKArray* numbers, std::size_t most) {
  // A last number without a partner is ignored: five numbers make two points.
  std::vector<Point> points(std::min<std::size_t>(dkArrayGetCount(numbers) / 2, most));
  for (std::size_t i = 0; i < points.size(); ++i)
    points[i] = {dkArrayGet(numbers, 2 * i).asReal(), dkArrayGet(numbers, 2 * i + 1).asReal()};
  return points;
}

// Points in a space whose x axis leads from the end into the line.
struct EndSpace {
  Point tip, in;
  // Positive x lies on the line, negative x beyond its tip, and y to the left of the way in. With
  // `in` (0, 1), the point (2, 3) is 2 above the tip and 3 to its left.
  Point at(double x, double y) const { return tip + in * x + Point{-in.y, in.x} * y; }
};

void addPolygon(const EndSpace& space, std::initializer_list<Point> points, std::string_view paint,
                DKLookContent& look) {
  std::string_view op = "m";
  for (const Point& point : points) {
    const Point at = space.at(point.x, point.y);
    // The first point gets "m", as exchange returns the old value, and those after it "l". Whether
    // the path is closed is up to `paint`.
    look.Add({at.x, at.y}, std::exchange(op, "l"));
  }
  look.content.append(paint) += '\n';
}

void addEllipse(const Rect& box, std::string_view paint, DKLookContent& look) {
  look.AddEllipse(box);
  look.content.append(paint) += '\n';
}

double endSize(double width) {
  // Lines thinner than 1 count as 1, so that an end is at least 6 points in size.
  return 6 * std::max(width, 1.0);
}

/// Draws what stands at the end of a line; returns how much shorter the line is for it.
double drawEnd(std::string_view style, const EndSpace& end, double width, bool filled, DKLookContent& look) {
  const double size = endSize(width), half = size / 2;
  const std::string_view closed = filled ? "h B" : "h S";
  if (style == "OpenArrow") return addPolygon(end, {{size, half}, {0, 0}, {size, -half}}, "S", look), 0;
  if (style == "ROpenArrow") return addPolygon(end, {{-size, half}, {0, 0}, {-size, -half}}, "S", look), 0;
  // The line has to stop at the back of the arrow, or it would be seen inside the outline. Shapes
  // that lie around the tip take half their size. Reversed arrows lie beyond the tip and open ones
  // meet the line there, so these take nothing.
  if (style == "ClosedArrow") return addPolygon(end, {{size, half}, {0, 0}, {size, -half}}, closed, look), size;
  if (style == "RClosedArrow") return addPolygon(end, {{-size, half}, {0, 0}, {-size, -half}}, closed, look), 0;
  if (style == "Butt") return addPolygon(end, {{0, half}, {0, -half}}, "S", look), 0;
  if (style == "Slash") return addPolygon(end, {{-half / 2, half}, {half / 2, -half}}, "S", look), 0;
  if (style == "Diamond") return addPolygon(end, {{-half, 0}, {0, half}, {half, 0}, {0, -half}}, closed, look), half;
  if (style == "Square")
    return addPolygon(end, {{-half, -half}, {-half, half}, {half, half}, {half, -half}}, closed, look), half;
  if (style != "Circle") return 0;
  // The ellipse is painted without closing the path, so "h " is cut off and "B" or "S" remains.
  addEllipse(grown({end.tip.y, end.tip.x, end.tip.y, end.tip.x}, half), closed.substr(2), look);
  return half;
}

void addStroke(const std::vector<Point>& points, DKLookContent& look) {
  for (std::size_t i = 0; i < points.size(); ++i) look.Add({points[i].x, points[i].y}, i == 0 ? "m" : "l");
}

// The corners of ink come from the steps in which the mouse was read.
void addInk(const std::vector<Point>& points, DKLookContent& look) {
  look.Add({points[0].x, points[0].y}, "m");
  for (std::size_t i = 1; i + 1 < points.size(); ++i) {
    const Point p = points[i], in = p - points[i - 1], out = points[i + 1] - p;
    // No more than half of a step is cut off, so the curves of neighbouring corners can't overlap:
    // steps of 10 lose 2 at each corner, steps of 3 lose 1.5.
    const Point from = p - unit(in) * std::min(lengthOf(in) / 2, kRounding);
    const Point to = p + unit(out) * std::min(lengthOf(out) / 2, kRounding);
    // With two thirds of the way to the corner, the cubic curve is the quadratic one that has the
    // corner as its only control point.
    const Point a = from + (p - from) * (2 / 3.0), b = to + (p - to) * (2 / 3.0);
    look.Add({from.x, from.y}, "l");
    look.Add({a.x, a.y, b.x, b.y, to.x, to.y}, "c");
  }
  look.Add({points.back().x, points.back().y}, "l");
}

// An open line with what stands at its ends. What leads from a text box somewhere has one only.
void drawWithEnds(const DKDict* annot, std::vector<Point> points, double width, bool filled, DKLookContent& look) {
  const DKObj ends = dkDictGet(annot, kLE);
  const auto draw = [&](std::size_t which, Point& tip, Point next) {
    // An array has a style for each end. A single name counts for the first end alone.
    const DKName style = ends.asArray() ? dkArrayGet(ends.asArray(), which).asName()
                         : which == 0   ? ends.asName()
                                        : nullptr;
    // Without a length there is no direction in which the end could point.
    if (!style || lengthOf(next - tip) < 1e-6) return;
    const EndSpace end{tip, unit(next - tip)};
    look.content += "0 j\n";  // arrows are pointed, whatever the line's own corners are
    // `tip` is a point of the line itself, so the line drawn below is shorter. It never goes past
    // the next point. With closed arrows at width 1, a line of 50 keeps 38; one of 10 gives 6 to
    // the first arrow and the remaining 4 to the second.
    tip = end.at(std::min(drawEnd(style->view(), end, width, filled, look), lengthOf(next - tip)), 0);
    look.content += "1 j\n";
  };
  // Both calls read a neighbour, so at least two points are needed. Strokes of one point are
  // doubled before, and callouts are tested.
  draw(0, points.front(), points[1]);
  draw(1, points.back(), points[points.size() - 2]);
  addStroke(points, look);
  look.content += "S\n";
}

// ---- Kinds

using DrawQuad = void (*)(const Quad&, DKLookContent&);

bool drawMarkup(const DKDict* annot, DrawQuad draw, DKLookContent& look, Rect& place) {
  const std::vector<Quad> quads = dkAnnotGetMarkedQuads(annot);
  if (quads.empty()) return false;
  // Starts anew from the quads, so the rectangle that came in has no say.
  place = rectFromQuad(quads[0]);
  double bulge = 0;
  for (const Quad& quad : quads) {
    if (look.content.size() > kMostContent) break;
    place = rectUnion(place, rectFromQuad(quad));
    draw(quad, look);
    bulge = std::max(bulge, lengthOf(quad.p[1] - quad.p[0]) * kBulge);
  }
  const bool highlight = draw == drawHighlight;
  if (highlight) look.content += "f\n";
  // The bulges reach past the quads, and the other lines have a width of their own. At least 1
  // point is added, for highlights as much as the highest quad's bulge.
  place = grown(place, std::max(highlight ? bulge : 0, 1.0));
  return true;
}

bool drawCaret(DKLookContent& look, Rect& place) {
  look.Add({place.left, place.bottom}, "m");
  look.Add({(place.left + place.right) / 2, place.top}, "l");
  look.Add({place.right, place.bottom}, "l S");
  place = grown(place, 1);
  return true;
}

int quadrantsOf(const DKDict* annot) {
  // The second remainder makes negative turns positive: -90 gives -1, then 3. What lies between
  // quarter turns is cut off, so 100 counts as 90.
  return static_cast<int>(((dkDictGetInt(annot, DKN.Rotate) / 90) % 4 + 4) % 4);
}

// The box of a text that is turned by quadrants counter-clockwise, and from there to the page.
DKMatrix turnedBox(const Rect& box, int quadrants, Rect& own) {
  own = {box.height(), 0, 0, box.width()};
  // A quarter turn swaps the sides: a box 200 wide and 50 high holds text in a space 50 wide and
  // 200 high.
  if (quadrants % 2 != 0) own = {box.width(), 0, 0, box.height()};
  return dkMatrixConcat(dkBoxTurn({own.right, own.top}, quadrants), dkMatrixTranslation(box.left, box.bottom));
}

// How the text of a box stands, and where.
struct TextInBox {
  DKBoxText how;
  istr text;
  Rect box;       ///< upright, from the origin on
  DKMatrix turn;  ///< from there to the page
};

TextInBox textIn(const DKDict* annot, const Rect& place, istr text, const DKTextStyle& style) {
  TextInBox in;
  in.text = std::move(text);
  in.how.style = style;
  // Set before the font is looked for, as that is given the whole style.
  if (in.how.style.size <= 1) in.how.style.size = 12;
  in.how.font = dkTextStyleFindFont(annot->doc, in.how.style);
  in.how.align = dkDictGetInt(annot, DKN.Q);
  in.how.several = true;
  in.how.high = true;
  in.how.border = dkAnnotGetLineWidth(annot);
  if (in.how.border <= 0 && !dkAnnotReadColour(annot, DKN.C)) in.how.margin = 0;  // nobody sees its edge
  // An alignment that the file states counts, even 0. Only without one does text that runs from
  // right to left go to the right side.
  if (!dkDictFind(annot, DKN.Q) && istrIsRightToLeft(in.text)) in.how.align = 2;
  in.turn = turnedBox(dkAnnotGetInnerRect(annot, place), quadrantsOf(annot), in.box);
  return in;
}

TextInBox textIn(const DKDict* annot, const Rect& place) {
  return textIn(annot, place, dkAnnotGetContents(annot), dkTextStyleRead(dkDictGet(annot, DKN.DA).asString()));
}

bool drawTextBox(const DKDict* annot, DKLookContent& look, const Rect& place) {
  if (place.width() <= 0 || place.height() <= 0) return false;
  const DKAnnotColour ground = dkAnnotReadColour(annot, DKN.C);
  const double width = dkAnnotGetLineWidth(annot);
  // A stroke lies half on each side of its path. Moving the path in by half the width keeps it
  // within the rectangle: a width of 4 puts it 2 inside.
  const Rect line = grown(dkAnnotGetInnerRect(annot, place), -width / 2);
  look.Add({width}, "w");
  const std::vector<Point> callout = pointsOf(dkDictGetArray(annot, dkNameCreate("CL")), 3);
  // Drawn before the box, so that a filled box covers what reaches into it.
  if (callout.size() > 1) drawWithEnds(annot, callout, width, false, look);
  if (ground) look.content += ground.Fill();
  look.Add({line.left, line.bottom, line.width(), line.height()}, "re");
  // Without ground and border, "n" still has to end the path before the text begins.
  look.content += ground ? (width > 0 ? "B\n" : "f\n") : (width > 0 ? "S\n" : "n\n");
  const TextInBox in = textIn(annot, place);
  // The turn holds for the text alone, as Q takes it back.
  look.content += "q\n";
  look.Add({in.turn.a, in.turn.b, in.turn.c, in.turn.d, in.turn.e, in.turn.f}, "cm");
  dkBoxTextAdd(annot->doc, in.text, in.how, in.box, look);
  look.content += "Q\n";
  return true;
}

// The words of a line stand above its middle, or in a gap there. Gives how far they reach from it.
double drawCaption(const DKDict* annot, Point from, Point to, DKLookContent& look) {
  constexpr double kSize = 9, kHigh = 12;
  const istr text = dkDictGet(annot, dkNameCreate("Cap")).asBool() ? dkAnnotGetContents(annot) : istr();
  if (text.empty()) return 0;
  DKBoxText how;
  how.style = {"Helv", kSize};
  how.font = dkTextStyleFindFont(annot->doc, how.style);
  how.align = 1;
  const double half = dkBoxTextGetWidth(annot->doc, text, how) / 2 + how.margin;
  const bool above = dkDictGet(annot, dkNameCreate("CP")).isName(dkNameCreate("Top"));
  const double low = above ? dkAnnotGetLineWidth(annot) / 2 : -kHigh / 2;
  // Words are to be read from left to right even where the line is drawn the other way: from (100,
  // 0) to (0, 0) they still run along (1, 0).
  const Point middle = (from + to) * 0.5, along = unit(from.x <= to.x ? to - from : from - to);
  const Rect box{low + kHigh, -half, low, half};
  look.content += "q\n";
  look.Add({along.x, along.y, -along.y, along.x, middle.x, middle.y}, "cm");
  dkBoxTextAdd(annot->doc, text, how, box, look);
  look.content += "Q\n";
  if (above) return half + kHigh;
  // The line is drawn all around the words.
  const double all = lengthOf(to - from) + half + kWidestLine;
  // The even-odd rule clips to this large square except for the gap within it, from 6 below the
  // middle to 6 above. It stands behind the Q, since it has to last until the line is drawn, and
  // the words have to come before it or they would be cut away.
  look.Add({middle.x - all, middle.y - all, 2 * all, 2 * all}, "re");
  addPolygon({middle, along}, {{-half, low}, {half, low}, {half, -low}, {-half, -low}}, "h W* n", look);
  return half + kHigh;
}

bool drawStrokes(const DKDict* annot, DKName subtype, double width, bool filled, DKLookContent& look, Rect& place) {
  static const DKName kInk = dkNameCreate("Ink"), kPolygon = dkNameCreate("Polygon"), kLine = dkNameCreate("Line");
  const std::vector<std::vector<Point>> strokes = dkAnnotGetStrokes(annot);
  if (strokes.empty()) return false;
  look.content += "1 j\n";
  // Round caps make a dot out of a stroke whose two points are the same.
  if (subtype == kInk) look.content += "1 J\n";
  const double caption =
      subtype == kLine ? drawCaption(annot, strokes.front().front(), strokes.front().back(), look) : 0;
  for (const std::vector<Point>& stroke : strokes) {
    if (look.content.size() > kMostContent) break;
    if (subtype == kInk) {
      addInk(stroke, look);
      look.content += "S\n";
    } else if (subtype == kPolygon) {
      addStroke(stroke, look);
      look.content += filled ? "h B*\n" : "h S\n";
    } else {
      drawWithEnds(annot, stroke, width, filled, look);
    }
  }
  const bool ends = dkDictFind(annot, kLE) && subtype != kInk && subtype != kPolygon;
  // Half the stroke lies outside the points, and ends may stand out by their whole size. With
  // width 2 and ends, the margin is 1 + 1 + 12 = 14, or more if the caption reaches further.
  place = grown(boundsOf(strokes), std::max(width / 2 + 1 + (ends ? endSize(width) : 0), caption));
  return true;
}

bool drawBox(const DKDict* annot, bool round, double width, bool filled, DKLookContent& look, Rect& place) {
  // Read before `place` is replaced: the new one follows the shape and its stroke, and may be
  // smaller than the annotation's rectangle.
  const Rect box = dkAnnotGetInnerRect(annot, place);
  if (box.width() <= 0 || box.height() <= 0) return false;
  const std::string_view paint = filled ? "B*" : "S";
  if (round) {
    addEllipse(box, paint, look);
  } else {
    look.Add({box.left, box.bottom, box.width(), box.height()}, "re");
    look.content.append(paint) += '\n';
  }
  place = grown(box, width / 2 + 1);
  return true;
}

}  // namespace

// ---- What the annotation says

DKAnnotColour dkAnnotReadColour(const DKDict* annot, DKName key, double light) {
  double values[4];
  const std::size_t count = dkArrayGetReals(dkDictGetArray(annot, key), values, 4);
  DKAnnotColour colour;
  // An empty array means transparent, and no colour space has two components.
  if (count == 0 || count == 2) return colour;
  colour.count = count;
  // More ink is darker in CMYK.
  if (count == 4) values[3] = 1 - (1 - values[3]) * light;
  // Grey and RGB are scaled, while in CMYK just the black changes. A light of 0.5 turns grey 0.8
  // into 0.4, and black 0 into 1 - (1 - 0) * 0.5 = 0.5.
  for (std::size_t i = 0; count != 4 && i < count; ++i) values[i] *= light;
  for (std::size_t i = 0; i < count; ++i) {
    vnkAppendFixed(colour.numbers, std::clamp(values[i], 0.0, 1.0), 3);
    colour.numbers += ' ';
  }
  return colour;
}

double dkAnnotGetLineWidth(const DKDict* annot) {
  const DKName subtype = dkDictGetName(annot, DKN.Subtype);
  const double missing = subtype == DKN.Square || subtype == DKN.FreeText ? 0 : 1;
  const DKObj style = dkDictGet(dkDictGetDict(annot, DKN.BS), DKN.W);
  const DKArray* border = dkDictGetArray(annot, DKN.Border);
  // The style counts before the third number of Border. The default holds only where neither is a
  // number, so a width of 0 in the file stays 0.
  const DKObj width = style.isNumber() ? style : dkArrayGet(border, 2);
  return std::clamp(width.isNumber() ? width.asReal() : missing, 0.0, kWidestLine);
}

std::vector<Quad> dkAnnotGetMarkedQuads(const DKDict* annot) {
  const DKArray* points = dkDictGetArray(annot, DKN.QuadPoints);
  // Eight numbers make a quad, and an incomplete one at the end is dropped: 20 numbers give two.
  std::vector<Sides> sides(std::min(dkArrayGetCount(points) / 8, kMostQuads));
  for (std::size_t i = 0; i < sides.size(); ++i) {
    std::array<Point, 4> corners;
    for (std::size_t p = 0; p < 4; ++p)
      corners[p] = {dkArrayGet(points, i * 8 + p * 2).asReal(), dkArrayGet(points, i * 8 + p * 2 + 1).asReal()};
    sides[i] = sidesOf(corners);
  }
  std::vector<Quad> quads;
  // A second pass, because each quad is judged by the ones before and after it.
  for (std::size_t i = 0; i < sides.size(); ++i) quads.push_back(readingQuad(sides, i));
  return quads;
}

std::vector<std::vector<Point>> dkAnnotGetStrokes(const DKDict* annot) {
  static const DKName kInkList = dkNameCreate("InkList");
  std::vector<std::vector<Point>> strokes;
  // Shared by all strokes, so the limit holds for the annotation as a whole and not for each of
  // them.
  std::size_t left = kMostPoints;
  const auto add = [&](const DKArray* numbers) {
    std::vector<Point> stroke = pointsOf(numbers, left);
    left -= stroke.size();
    // Doubled also because drawWithEnds reads a second point.
    if (stroke.size() == 1) stroke.push_back(stroke[0]);  // a dot
    if (!stroke.empty()) strokes.push_back(std::move(stroke));
  };
  if (const DKArray* ink = dkDictGetArray(annot, kInkList)) {
    for (std::uint32_t i = 0; i < ink->count && left > 0; ++i) add(dkArrayGet(ink, i).asArray());
  } else {
    add(dkDictGetArray(annot, dkDictGetArray(annot, DKN.L) ? DKN.L : DKN.Vertices));
  }
  return strokes;
}

Rect dkAnnotGetReach(const DKDict* annot) {
  Rect reach = {};
  dkAnnotGetRect(annot, reach);
  const auto add = [&](const DKArray* numbers) {
    for (const Point& point : pointsOf(numbers, dkArrayGetCount(numbers))) rectAddPoint(reach, point);
  };
  for (const char* key : {"QuadPoints", "L", "Vertices", "CL", "InkList", "Path"}) {
    const DKArray* points = dkDictGetArray(annot, dkNameCreate(key));
    // The numbers stand either in the entry itself or in arrays within it. Both are tried for each
    // key, so no key needs a rule of its own.
    if (dkArrayGet(points, 0).isNumber()) add(points);
    for (std::uint32_t i = 0; i < dkArrayGetCount(points); ++i) add(dkArrayGet(points, i).asArray());
  }
  return reach;
}

Rect dkAnnotGetInnerRect(const DKDict* annot, const Rect& rect) {
  static const DKName kRD = dkNameCreate("RD");
  double margins[4];
  if (dkArrayGetReals(dkDictGetArray(annot, kRD), margins, 4) != 4) return rect;
  // The margins come as left, top, right, bottom. With 1, 2, 3, 4, a rectangle from (0, 0) to
  // (100, 50) shrinks to (1, 4) and (97, 48).
  const Rect inner{rect.top - margins[1], rect.left + margins[0], rect.bottom + margins[3], rect.right - margins[2]};
  const bool sound = std::all_of(margins, margins + 4, [](double each) { return each >= 0; });
  // A negative margin, or margins that leave no room, make all four of them void.
  return sound && inner.width() > 0 && inner.height() > 0 ? inner : rect;
}

std::vector<DKCaretPlace> dkAnnotGetCaretPlaces(const DKDict* annot, istrview text, const DKTextStyle& style) {
  Rect rect;
  if (!dkAnnotGetRect(annot, rect)) return {};
  const DKModifyLock lock(annot->doc);  // a font that stands in is no change
  const TextInBox in = textIn(annot, rect, istr(text), style);
  std::vector<DKCaretPlace> places = dkBoxTextGetPlaces(annot->doc, in.text, in.how, in.box);
  for (DKCaretPlace& each : places) {
    // The places were found in the upright box. They go through the same matrix as the drawn text,
    // so the caret stands at its letters when the page shows it turned.
    each.foot = dkPointTransform(each.foot, in.turn);
    each.head = dkPointTransform(each.head, in.turn);
  }
  return places;
}

static bool isLineEnd(ichar c) {
  return c == u'\r' || c == u'\n';
}

bool dkAnnotIsTypedFreely(const DKDict* annot, istrview text, const DKTextStyle& style) {
  Rect rect;
  if (!dkAnnotGetRect(annot, rect)) return false;
  const DKModifyLock lock(annot->doc);
  const TextInBox in = textIn(annot, rect, istr(text), style);
  const std::vector<DKCaretPlace> places = dkBoxTextGetPlaces(annot->doc, in.text, in.how, in.box);
  return in.how.margin <= 0 && in.how.align == 0 && !in.text.empty() && !places.empty() &&
         places.back().line <= std::ranges::count_if(in.text, isLineEnd);
}

// As wide as the longest of its lines, as long as it stays on the page.
static Rect widened(const DKDict* annot, const Rect& rect, const Rect& page) {
  constexpr double kSlack = 0.5;  // for widths that are rounded
  const TextInBox in = textIn(annot, rect);
  double longest = 0;
  for (auto begin = in.text.begin(); begin != in.text.end();) {
    const auto end = std::find_if(begin, in.text.end(), isLineEnd);
    longest = std::max(longest, dkBoxTextGetWidth(annot->doc, istr(begin, end), in.how));
    begin = end == in.text.end() ? end : end + 1;
  }
  const double lacks = std::max(longest + kSlack - in.box.width(), 0.0);
  Rect whole = rect;
  // The edge at which lines end, by quarter turns. Right and top move out by adding, left and
  // bottom by subtracting.
  double* const behind[] = {&whole.right, &whole.top, &whole.left, &whole.bottom};
  const int quadrants = quadrantsOf(annot);
  *behind[quadrants] += quadrants < 2 ? lacks : -lacks;
  // Off the page the old width stays, and the text is left to wrap.
  return rectInside(whole, page) ? whole : rect;
}

Rect dkAnnotGetRectForText(const DKDict* annot, const Rect& rect, const Rect* page) {
  const DKModifyLock lock(annot->doc);
  // Widened first, since the width decides how many lines there are, and so the height.
  Rect whole = page ? widened(annot, rect, *page) : rect;
  TextInBox in = textIn(annot, whole);
  const double margin = std::max(2 * in.how.border, in.how.margin);
  const double more = 2 * (in.how.style.size + margin);  // in a box that is lower than a line it stands in the middle
  // The box is raised by a known amount, which is taken off again below.
  in.box.top += more;
  const std::vector<DKCaretPlace> places = dkBoxTextGetPlaces(annot->doc, in.text, in.how, in.box);
  // With size 12 and margin 2, `more` is 28. If the last foot is then at 20, it would be at -8 in
  // the real box, and 2 + 28 - 20 = 10 are missing. Room to spare gives 0, so the box never
  // shrinks.
  const double lacks = places.empty() ? 0 : std::max(margin + more - places.back().foot.y, 0.0);
  // The edge under the last line, by quarter turns: text that runs upwards has its next line to
  // the right.
  double* const below[] = {&whole.bottom, &whole.right, &whole.top, &whole.left};
  const int quadrants = quadrantsOf(annot);
  *below[quadrants] += quadrants == 1 || quadrants == 2 ? lacks : -lacks;
  return whole;
}

bool dkAnnotDraw(const DKDict* annot, DKLookContent& look, Rect& place) {
  static constexpr std::pair<std::string_view, DrawQuad> kMarkups[] = {{"Highlight", drawHighlight},
                                                                       {"Underline", drawUnderline},
                                                                       {"StrikeOut", drawStrikeOut},
                                                                       {"Squiggly", drawSquiggly}};
  static const DKName kIC = dkNameCreate("IC"), kCircleName = dkNameCreate("Circle");
  const DKName subtype = dkDictGetName(annot, DKN.Subtype);
  if (!subtype) return false;
  // Before the test for a colour, as C is the ground of a text box, which may do without.
  if (subtype == DKN.FreeText) return drawTextBox(annot, look, place);
  const DKAnnotColour colour = dkAnnotReadColour(annot, DKN.C), inside = dkAnnotReadColour(annot, kIC);
  // False means that there is nothing to show. Later steps may return it after operators were
  // added, so callers have to go by the result and not by whether `look` is empty.
  if (!colour) return false;
  look.content += colour.Stroke();
  const auto* markup = std::ranges::find(kMarkups, subtype->view(), &std::pair<std::string_view, DrawQuad>::first);
  if (markup != std::end(kMarkups)) {
    look.content += colour.Fill();
    return drawMarkup(annot, markup->second, look, place);
  }
  if (subtype == DKN.Caret) return drawCaret(look, place);
  if (inside) look.content += inside.Fill();
  const bool square = subtype == DKN.Square;
  const double width = dkAnnotGetLineWidth(annot);
  look.Add({width}, "w");
  // Width and dashes have to be set before the shapes, each of which is stroked as soon as its
  // path is complete.
  dkLookAddDashes(dkAnnotGetDashes(annot), look);
  return square || subtype == kCircleName ? drawBox(annot, !square, width, bool(inside), look, place)
                                          : drawStrokes(annot, subtype, width, bool(inside), look, place);
}
