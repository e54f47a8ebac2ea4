/*
 * Measures page objects, tells what clips leave of them and finds those at a point or in a
 * rectangle. Frames come from quadOf(), which goes by the kind of object and for groups comes back
 * to itself through groupQuad() and boxIn(). Clips are groups of the tree, so what limits an
 * object is found by going up its parents with dkVisGetClipPath(). Hit tests begin with boxes and
 * flatten paths only when those leave the question open. Both searches for a point share findAt()
 * and differ in how they treat locked objects.
 */
#include "dkd/visual/dkvisquery.h"

#include <algorithm>
#include <cmath>

#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dklayer.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"

namespace {

using GroupType = DKGroup::Type;

constexpr double kAim = 5;       // pixels
constexpr double kThinGrow = 4;  // units around texts and images that are too thin to be hit

const DKPathObject* asPath(const DKVisual* visual) {
  return visual->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(visual) : nullptr;
}
const DKText* asText(const DKVisual* visual) {
  return visual->kind == DKVisualKind::Text ? static_cast<const DKText*>(visual) : nullptr;
}

constexpr double kLeastSlant = 0.05;  // of the sine between two sides; what is flatter counts as a line

// The root of the determinant is the mean scale of the pen: one that scales by 2 and by 8 makes a
// line of width 1 count as 4.
double penWidth(const DKGState& state, const DKMatrix& pen) {
  return state.lineWidth * std::sqrt(std::fabs(pen.a * pen.d - pen.b * pen.c));
}

// ---- Quads

DKMatrix turnedAxes(double degrees) {
  return dkMatrixRotateAbout(degToRad(degrees), {});
}

// The box of points that a matrix has brought to other axes.
Rect boundsIn(const DKMatrix& toAxes, const Point* points, std::size_t count) {
  Rect box;
  for (std::size_t i = 0; i < count; ++i) {
    const Point p = dkPointTransform(points[i], toAxes);
    // The first point starts the box, so that nothing of the default one gets into it.
    if (i == 0) box = {p.y, p.x, p.y, p.x};
    rectAddPoint(box, p);
  }
  return box;
}

// The box of points in a frame whose edges have these directions. What is flat has no box but that of its line.
Quad boxAlong(const DKMatrix& axes, const Point* points, std::size_t count, double reach, bool onlyFlat) {
  DKMatrix toAxes;
  if (!calcInverseMatrix(toAxes, axes)) return {};
  Rect box = boundsIn(toAxes, points, count);
  // Between edges of length 1 the determinant is the sine of their angle. At 30 degrees it is 0.5,
  // and a reach of 1 takes 2 along the edge.
  const double more = reach / std::fabs(axes.a * axes.d - axes.b * axes.c);  // along an edge, to get as far beyond it
  // With `onlyFlat` a side grows only when it has no size: a level rule gets a height to be held
  // by, while a real box keeps its shape.
  const auto grows = [&](double size) { return !onlyFlat || size < kGeometryTolerance; };
  rectGrow(box, grows(box.width()) ? more : 0, grows(box.height()) ? more : 0);
  return dkQuadTransform(quadFromRect(box), axes);
}

// A straight line tells its angle by its ends, other shapes by the axes they remember or else by
// their pen. An angle of 90.004 degrees gives 0, one of 30 stays.
double pathAngle(const DKPathObject* object) {
  Point from, to;
  const double angle = dkPathGetLine(object->path, from, to)
                           ? pointAngleDeg(from, to)
                           : radToDeg(dkMatrixGetAngle(object->axes ? *object->axes : object->pen));
  // Quarter turns leave boxes upright.
  return std::fabs(std::remainder(angle, 90)) < 0.01 ? 0 : angle;
}

// The sides of a rectangle that was skewed are its frame. Which of them is the lower one tells its angle.
bool slantedQuad(const DKPath& path, double degrees, double reach, Quad& quad) {
  if (!dkPathHasFourCorners(path) || dkPathIsRectangle(path)) return false;
  const Point* p = path.points;
  const auto way = [&](int from, int to) { return Point{p[to % 4].x - p[from % 4].x, p[to % 4].y - p[from % 4].y}; };
  // Opposite sides that are equal make a parallelogram; other shapes with four corners get a box
  // from boxAlong().
  if (!pointsEqual(way(0, 1), way(3, 2))) return false;
  const double area = way(0, 1).x * way(1, 2).y - way(0, 1).y * way(1, 2).x;
  const double long1 = std::hypot(way(0, 1).x, way(0, 1).y), long2 = std::hypot(way(1, 2).x, way(1, 2).y);
  // The area divided by both lengths is the sine between the sides, so the limit is about 2.9
  // degrees. `<=` also turns away sides without length, as the code below divides by the lengths
  // and the area.
  if (std::abs(area) <= kLeastSlant * long1 * long2) return false;  // a rule can have no height at all
  const Point along{std::cos(degToRad(degrees)), std::sin(degToRad(degrees))};
  // A step of 3 is one back modulo 4, so the corners are walked counterclockwise however the path
  // was drawn.
  const int step = area > 0 ? 1 : 3;  // counterclockwise
  int first = 0;
  double most = -HUGE_VAL;
  for (int i = 0; i < 4; ++i) {
    const Point side = way(i, i + step);
    // The cosine between a side and the wanted direction; the side with the greatest one becomes
    // the lower edge. For (0,0), (4,0), (5,3), (1,3) at 0 degrees that is the first side, and the
    // quad is (0,0), (1,3), (5,3), (4,0).
    const double fits = (side.x * along.x + side.y * along.y) / std::hypot(side.x, side.y);
    if (fits > most) most = fits, first = i;
  }
  quad = {{p[first], p[(first + 3 * step) % 4], p[(first + 2 * step) % 4], p[(first + step) % 4]}};
  // Lines reach as far beyond each side.
  const double more = reach * long1 * long2 / std::abs(area);
  // Both edges start at the lower left corner. Corners 0 and 1 are moved back along `right`, 0 and
  // 3 back along `up`, the others forward, which keeps the slant.
  const Point right = way(first, first + step), up = way(first, first + 3 * step);
  const double width = std::hypot(right.x, right.y), height = std::hypot(up.x, up.y);
  for (int i = 0; i < 4; ++i) {
    const double x = (i < 2 ? -more : more) / width, y = (i == 0 || i == 3 ? -more : more) / height;
    quad.p[i] = {quad.p[i].x + x * right.x + y * up.x, quad.p[i].y + x * right.y + y * up.y};
  }
  return true;
}

Quad pathQuad(const DKPathObject* object, bool lines) {
  // Lines reach half their width to each side, but at least 0.5, so that the thinnest ones still
  // get a frame that is 1 high.
  const double reach = object->stroke ? std::max(0.5, dkVisGetLineWidth(object) / 2) : 0;
  Quad quad;
  if (!object->axes && slantedQuad(object->path, pathAngle(object), lines ? reach : 0, quad)) return quad;
  const DKMatrix axes = object->axes ? *object->axes : turnedAxes(pathAngle(object));
  return boxAlong(axes, object->path.points, object->path.pointCount, reach, !lines);
}

// It fills its clip.
Quad shadingQuad(const DKVisual* shading) {
  const DKGroup* clip = dkVisGetClipPath(shading);
  // Without a clip, or with one that has no path points, there is no shape to follow and the
  // upright box has to do.
  if (!clip || clip->path.pointCount == 0) return quadFromRect(shading->bbox);
  Quad quad;
  if (!shading->axes && slantedQuad(clip->path, 0, 0, quad)) return quad;
  return boxAlong(shading->axes ? *shading->axes : DKMatrix(), clip->path.points, clip->path.pointCount, 0, false);
}

Quad textQuad(const DKText* text) {
  DKMatrix toText;
  // The cells of the characters are joined in the text's own axes and brought back together, so
  // the box turns and slants with the text. A matrix without an inverse leaves only the upright
  // box.
  if (!calcInverseMatrix(toText, text->matrix)) return quadFromRect(text->bbox);
  Rect box;
  bool any = false;
  dkTextForEachChar(text, [&](const DKPlacedChar& c) {
    const Rect cell = rectFromQuad(dkQuadTransform(dkTextCell(text, c), toText));
    box = any ? rectUnion(box, cell) : cell;
    any = true;
  });
  return dkQuadTransform(quadFromRect(box), text->matrix);
}

// Declared ahead because boxIn() and groupQuad() call it for what is in a group, and it calls
// groupQuad() in turn.
Quad quadOf(const DKVisual* visual, bool lines);

Rect clipBox(const DKMatrix& toAxes, const DKGroup* clip) {
  if (clip->path.pointCount) return boundsIn(toAxes, clip->path.points, clip->path.pointCount);
  // A clip without path points is measured by the four corners of its box, which are then brought
  // to the axes.
  const Quad texts = quadFromRect(clip->bbox);
  return boundsIn(toAxes, texts.p, 4);
}

// The box of an object along some axes; false when there is nothing of it. Clips count as in groupQuad.
bool boxIn(const DKMatrix& toAxes, const DKVisual* visual, bool lines, Rect& box) {
  const DKGroup* clip = asGroup(visual);
  if (!clip || clip->type != GroupType::Clip) {
    const Quad quad = quadOf(visual, lines);
    box = boundsIn(toAxes, quad.p, 4);
    return !quadIsEmpty(quad);
  }
  bool any = false;
  Rect inner;
  for (const DKVisual* each = clip->first; each; each = each->next) {
    if (each->kind == DKVisualKind::Mark || !boxIn(toAxes, each, lines, inner)) continue;
    box = any ? rectUnion(box, inner) : inner;
    any = true;
  }
  // Contents that stick out of the clip by no more than 1 keep their own box; others are cut to
  // it. When nothing is left, the caller must not use `box`.
  const Rect hole = clipBox(toAxes, clip);
  return any && (rectInsideTol(box, hole, 1) || rectIntersect(box, Rect(box), hole));
}

// Clips count with their box, but not with more than is in them: many files clip to the whole page.
Quad groupQuad(const DKGroup* group, bool lines) {
  Quad quad{};
  bool any = false;
  DKMatrix toAxes;
  // Contents are measured along the axes that the group remembers, so a turned form keeps a turned
  // box. Clips never come this way, as dkVisHasAxes() denies them axes; they and groups without
  // axes join the quads of their contents below.
  if (group->axes && dkVisHasAxes(group) && calcInverseMatrix(toAxes, *group->axes)) {
    Rect box, inner;
    for (const DKVisual* each = group->first; each; each = each->next) {
      if (each->kind == DKVisualKind::Mark || !boxIn(toAxes, each, lines, inner)) continue;
      box = any ? rectUnion(box, inner) : inner;
      any = true;
    }
    return any ? dkQuadTransform(quadFromRect(box), *group->axes) : Quad{};
  }
  for (const DKVisual* each = group->first; each; each = each->next) {
    if (each->kind == DKVisualKind::Mark) continue;
    const Quad inner = quadOf(each, lines);
    if (quadIsEmpty(inner)) continue;
    if (any)
      quadUnion(quad, quad, inner);
    else
      quad = inner;
    any = true;
  }
  // Only clips cut their contents here. What is cut becomes an upright rectangle, while contents
  // that fit, give or take 1, keep their turned quad.
  Rect seen;
  if (group->type != GroupType::Clip || rectInsideTol(rectFromQuad(quad), group->bbox, 1)) return quad;
  return rectIntersect(seen, rectFromQuad(quad), group->bbox) ? quadFromRect(seen) : Quad{};
}

// With `lines` as far as their width reaches.
Quad quadOf(const DKVisual* visual, bool lines) {
  // This order of corners is what seenQuad() builds on: p[3] lies along x from p[0], and p[1]
  // along y.
  static const Quad kUnitSquare{{{0, 0}, {0, 1}, {1, 1}, {1, 0}}};
  switch (visual->kind) {
    case DKVisualKind::Path:
      return pathQuad(static_cast<const DKPathObject*>(visual), lines);
    case DKVisualKind::Text:
      return textQuad(static_cast<const DKText*>(visual));
    case DKVisualKind::Image:
      return dkQuadTransform(kUnitSquare, static_cast<const DKImage*>(visual)->matrix);
    case DKVisualKind::Group:
      return groupQuad(static_cast<const DKGroup*>(visual), lines);
    case DKVisualKind::Shading:
      return shadingQuad(visual);
    default:
      return quadFromRect(visual->bbox);
  }
}

// ---- Hits

// In the object's own space, so that turned and slanted ones are hit where they are.
bool boxHit(const DKVisual* visual, const DKMatrix& matrix, Point point) {
  DKMatrix inverse;
  if (!calcInverseMatrix(inverse, matrix)) return false;
  Rect box = rectFromQuad(dkQuadTransform(dkVisGetQuad(visual), inverse));
  double sx, sy;
  dkMatrixGetScale(matrix, sx, sy);
  // The sizes are compared in page units, and the growth is divided by the scale to be 4 of them.
  // An image of 100 by 1 grows by 0.04 and 4 in its own space.
  if (box.width() * sx <= 2 || box.height() * sy <= 2) rectGrow(box, kThinGrow / sx, kThinGrow / sy);
  return rectHasPoint(box, dkPointTransform(point, inverse));
}

bool pathHit(const DKPathObject* object, Point point, double zoom) {
  // The aim is 2.5 units at zoom 2, but stays 5 at zoom 0.5 instead of becoming 10. A wider line
  // raises it to its full width.
  const double tolerance = std::max(std::min(kAim, kAim / zoom), dkVisGetLineWidth(object));
  if (!rectHasPointTol(object->bbox, point, tolerance)) return false;
  const DKPolygon polygon = dkPathFlatten(object->path, object->fill);
  return dkPolygonNearPoint(polygon, point, tolerance) ||
         (object->fill && dkPolygonContainsPoint(polygon, point, object->evenOdd));
}

bool clipLeavesPoint(const DKGroup* clip, Point point, double zoom) {
  const double tolerance = std::min(kAim, kAim / zoom);
  if (!rectHasPointTol(clip->bbox, point, tolerance)) return false;
  // For rectangles and clips with texts the box has already decided; only other shapes are worth
  // flattening.
  if (clip->clipTexts || dkPathIsRectangle(clip->path)) return true;
  const DKPolygon polygon = dkPathFlatten(clip->path, true);
  return dkPolygonContainsPoint(polygon, point, clip->evenOdd) || dkPolygonNearPoint(polygon, point, tolerance);
}

bool pathTouches(const DKPathObject* object, const Rect& rect) {
  const DKPolygon polygon = dkPathFlatten(object->path, object->fill);
  Rect grown = rect;
  const double reach = dkVisGetLineWidth(object) / 2;
  // Growing the rectangle by half the line width stands for the thickness of the line, as the
  // polygon has none.
  rectGrow(grown, reach, reach);
  // The centre finds a rectangle that lies wholly within a filled shape, away from its outline.
  return dkPolygonTouchesRect(polygon, grown) ||
         (object->fill && dkPolygonContainsPoint(polygon, rectCentre(rect), object->evenOdd));
}

// Adds those that stand at a point, locked ones too, the topmost one first; only that one without `all`.
void findAt(DKPage* page, const DKGroup* group, Point point, double zoom, bool all, std::vector<DKVisual*>& found) {
  // Later siblings are drawn on top, so the walk goes backwards. Without `all` the first hit ends
  // it at every level, even if that object is locked.
  for (DKVisual* each = group->last; each && (all || found.empty()); each = each->prev) {
    if (each->kind == DKVisualKind::Mark || each->hidden || each->excluded) continue;
    if (each->layer && !dkLayerChainIsVisible(page->doc, each->layer)) continue;
    // The scanned page must not move away from under the text that is corrected.
    if (each->kind == DKVisualKind::Image && dkDocGetOCRCorrectionMode(page->doc)) continue;
    const DKGroup* inner = asGroup(each);
    // Clips are entered and their contents found one by one, but only where the clip leaves the
    // point. Forms and other groups are hit as a whole.
    if (inner && inner->type == GroupType::Clip) {
      if (clipLeavesPoint(inner, point, zoom)) findAt(page, inner, point, zoom, all, found);
    } else if (dkVisHitPoint(each, point, zoom)) {
      found.push_back(each);
    }
  }
}

// Leaves of a rectangle what the boxes of all clips around an object do. False when that is nothing.
bool clipRect(const DKVisual* visual, Rect& rect) {
  for (const DKGroup* clip = dkVisGetClipPath(visual); clip; clip = dkVisGetClipPath(clip)) {
    // The input is a copy because the result goes into the same rectangle.
    if (!rectIntersect(rect, Rect(rect), clip->bbox)) return false;
  }
  return true;
}

// Shadows are drawn around their box only: their clip has a hole, with an unseen copy of what stands in the box.
bool liesInHole(const DKVisual* visual) {
  for (const DKGroup* clip = dkVisGetClipPath(visual); clip; clip = dkVisGetClipPath(clip)) {
    if (!clip->evenOdd || clip->clipTexts || dkPathIsRectangle(clip->path)) continue;
    const DKPolygon polygon = dkPathFlatten(clip->path, true);
    // A box that touches no edge lies on one side of the outline altogether, so its centre speaks
    // for all of it.
    if (!dkPolygonTouchesRect(polygon, visual->bbox) &&
        !dkPolygonContainsPoint(polygon, rectCentre(visual->bbox), true))
      return true;
  }
  return false;
}

template <class Test>
bool anyInside(const DKGroup* group, const Test& test) {
  // Tests direct children only; what lies deeper is reached because the tests call this again for
  // groups.
  for (const DKVisual* each = group->first; each; each = each->next) {
    if (test(each)) return true;
  }
  return false;
}

}  // namespace

bool dkVisIsSelectable(const DKVisual* visual) {
  const DKGroup* group = asGroup(visual);
  if (group) return group->type == GroupType::Form || group->type == GroupType::Select;
  return visual->kind != DKVisualKind::Mark;
}

bool dkVisIsFilled(const DKVisual* visual) {
  if (const DKPathObject* path = asPath(visual)) return path->fill;
  // The lower two bits of a PDF text mode are 0 for filled, 1 for stroked, 2 for both and 3 for
  // neither; 4 more adds clipping. Mode 6 gives 2 and counts as both.
  if (const DKText* text = asText(visual)) return (text->mode & 3) == 0 || (text->mode & 3) == 2;
  return asGroup(visual) && anyInside(asGroup(visual), dkVisIsFilled);
}

bool dkVisIsStroked(const DKVisual* visual) {
  if (const DKPathObject* path = asPath(visual)) return path->stroke;
  if (const DKText* text = asText(visual)) return (text->mode & 3) == 1 || (text->mode & 3) == 2;
  return asGroup(visual) && anyInside(asGroup(visual), dkVisIsStroked);
}

double dkVisGetLineWidth(const DKVisual* visual) {
  // Only paths and texts get past this, so one of the two casts below holds. Groups give 0 even
  // when there are lines in them.
  if (asGroup(visual) || !dkVisIsStroked(visual)) return 0;
  return penWidth(*visual->gstate, asPath(visual) ? asPath(visual)->pen : asText(visual)->pen);
}

bool dkVisHasAxes(const DKVisual* visual) {
  Point from, to;
  if (asPath(visual)) return !dkPathGetLine(asPath(visual)->path, from, to);
  return asGroup(visual) ? asGroup(visual)->type != GroupType::Clip : visual->kind == DKVisualKind::Shading;
}

Quad dkVisGetQuad(const DKVisual* visual) {
  return quadOf(visual, true);
}

// What its own clips leave of an object.
static Quad seenQuad(const DKVisual* visual, bool lines) {
  const Quad whole = quadOf(visual, lines);
  const DKVisual* const outermost = dkVisWithOwnClip(const_cast<DKVisual*>(visual));
  if (outermost == visual) return whole;
  // Its edges are the axes in which the clips are measured.
  const Point corner = whole.p[0], x = whole.p[3], y = whole.p[1];
  // In these axes the object is the square from 0 to 1, whatever its turn and slant. A clip that
  // leaves its left half gives 0 to 0.5, which is brought back to the page at the end.
  const DKMatrix axes{x.x - corner.x, x.y - corner.y, y.x - corner.x, y.y - corner.y, corner.x, corner.y};
  DKMatrix toAxes;
  if (!calcInverseMatrix(toAxes, axes)) return whole;
  Rect seen{1, 0, 0, 1};
  for (const DKVisual* each = visual; each != outermost;) {
    const DKGroup* clip = each->parent;
    // If the clips leave nothing, the whole quad is given, so there is still a frame to take hold
    // of.
    if (!rectIntersect(seen, Rect(seen), clipBox(toAxes, clip))) return whole;
    each = clip;
  }
  return dkQuadTransform(quadFromRect(seen), axes);
}

Quad dkVisShowQuad(const DKVisual* visual, const Quad& quad, const DKMatrix& shown) {
  const Quad turned = dkQuadTransform(quad, shown);
  if (!dkVisHasAxes(visual)) return turned;
  constexpr int kCorners = 4;
  // Renumbers the corners without moving them. For a page turned by 90 degrees this is 1 + 4, and
  // corner 1 becomes the first; the 4 keeps the index from being negative for turns the other way.
  const int quarters = static_cast<int>(std::lround(dkMatrixGetAngle(shown) / (M_PI / 2))) + kCorners;
  Quad level;
  for (int i = 0; i < kCorners; ++i) level.p[i] = turned.p[(i + quarters) % kCorners];
  return level;
}

Quad dkVisGetFrame(const DKVisual* visual) {
  return seenQuad(visual, false);
}

Quad dkVisGetSeenQuad(const DKVisual* visual) {
  return seenQuad(visual, true);
}

double dkVisGetAngle(const DKVisual* visual) {
  double angle;
  if (const DKText* text = asText(visual))
    angle = radToDeg(dkMatrixGetAngle(text->matrix));
  else if (const DKPathObject* path = asPath(visual))
    angle = pathAngle(path);
  else
    angle = quadGetAngle(dkVisGetQuad(visual));
  return std::fabs(angle) < 0.001 ? 0 : angle;
}

const DKGroup* dkVisGetClipPath(const DKVisual* visual) {
  // The search starts at the parent, so a clip gives the next one around it. The loops in
  // clipRect() and liesInHole() depend on that to get outwards.
  const DKGroup* group = visual->parent;
  while (group && group->type != GroupType::Clip) group = group->parent;
  return group;
}

bool dkVisGetVisibleRect(const DKPage* page, const DKVisual* visual, Rect& rect) {
  rect = page->cropBox;
  return clipRect(visual, rect);
}

bool dkVisIsCutOff(const DKPage* page, const DKVisual* visual) {
  Rect seen;
  // What lies wholly beside the crop box is not cut off by clips and gives false. The order
  // matters: `seen` is filled by the second test before the third one reads it.
  return rectOverlap(visual->bbox, page->cropBox) &&
         (!dkVisGetVisibleRect(page, visual, seen) || !rectOverlap(visual->bbox, seen) || liesInHole(visual));
}

bool dkVisHitPoint(const DKVisual* visual, Point point, double zoom) {
  switch (visual->kind) {
    case DKVisualKind::Path:
      return pathHit(static_cast<const DKPathObject*>(visual), point, zoom);
    case DKVisualKind::Text:
      // The upright box, grown by as much as boxHit() may add for thin objects, rules out most
      // points without an inverse matrix.
      return rectHasPointTol(visual->bbox, point, kThinGrow) &&
             boxHit(visual, static_cast<const DKText*>(visual)->matrix, point);
    case DKVisualKind::Image:
      return rectHasPointTol(visual->bbox, point, kThinGrow) &&
             boxHit(visual, static_cast<const DKImage*>(visual)->matrix, point);
    case DKVisualKind::Shading:
      return true;  // it fills its clips
    case DKVisualKind::Group: {
      const auto* group = static_cast<const DKGroup*>(visual);
      if (group->type == GroupType::Clip && !clipLeavesPoint(group, point, zoom)) return false;
      return anyInside(group, [&](const DKVisual* each) { return dkVisHitPoint(each, point, zoom); });
    }
    default:
      return false;
  }
}

bool dkVisHitRect(const DKVisual* visual, const Rect& rect) {
  Rect part = rect;
  if (visual->kind == DKVisualKind::Mark || !clipRect(visual, part)) return false;
  // Lines have no area of their own.
  if (!rectOverlapX(visual->bbox, part) || !rectOverlapY(visual->bbox, part)) return false;
  // A path whose box lies within the rectangle needs no flattening.
  if (const DKPathObject* path = asPath(visual)) return rectInside(path->bbox, part) || pathTouches(path, part);
  if (const DKGroup* group = asGroup(visual))
    return anyInside(group, [&](const DKVisual* each) { return dkVisHitRect(each, part); });
  return true;
}

bool dkVisIsInRect(const DKVisual* visual, const Rect& rect) {
  // Only the seen part has to fit, so a large picture in a small clip counts by the clip's box.
  // What is clipped away altogether gives false.
  Rect seen = visual->bbox;
  return visual->kind != DKVisualKind::Mark && clipRect(visual, seen) && rectInside(seen, rect);
}

DKVisual* dkPageFindObjectAt(DKPage* page, Point point, double zoom) {
  std::vector<DKVisual*> found;
  findAt(page, dkPageGetContent(page)->root, point, zoom, false, found);
  // A locked object on top gives nullptr and not what lies below it, so a click on it does not
  // reach through.
  return found.empty() || found.front()->locked ? nullptr : found.front();
}

DKVisual* dkPageNextObjectBeneath(DKPage* page, DKVisual* current, Point point, double zoom) {
  std::vector<DKVisual*> found;
  findAt(page, dkPageGetContent(page)->root, point, zoom, true, found);
  // Here locked objects are passed over, unlike in dkPageFindObjectAt(), so what lies below them
  // can be reached.
  std::erase_if(found, [](const DKVisual* each) { return each->locked; });
  const auto at = std::find(found.begin(), found.end(), current);
  if (found.empty()) return current;
  // With A, B and C from the top, B leads to C and C back to A. A `current` that is not at the
  // point starts at A.
  return at == found.end() || at + 1 == found.end() ? found.front() : at[1];
}
