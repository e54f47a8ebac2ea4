/*
 * Puts arrow heads on the ends of open lines and takes them off again. A line with heads is the
 * first child of a group marked Arrow, the heads are paths after it, and the group's properties
 * hold the two style numbers. Heads need room, so changeHeads shortens the line when they come and
 * gives the length back when they go, working out the room from styles and line width each time. A
 * change therefore goes in this order: heads off with the old values, then the change, then heads
 * on.
 */
#include "dkd/visual/dkarrows.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "dkd/document/dkpage.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkerror.h"

namespace {

const DKName kArrow = dkNameCreate("Arrow"), kStart = dkNameCreate("SA"), kEnd = dkNameCreate("EA");

// ---- The shapes

enum class Shape : std::uint8_t { None, Bar, Square, Circle, Notched, Triangle, Open };

struct Style {
  Shape shape;
  bool filled;
  double perWidth, least;  // the size grows with the line's width
  double degrees = 0;      // between the line and the sides
};
// The place in this table is the number kept in the group's properties, so the order must stay.
// The size is perWidth times the line's width plus least: the filled triangle at 7 gets 2 * 1 + 4
// = 6 at width 1 and 10 at width 3.
constexpr Style kStyles[kLastArrowStyle + 1] = {
    {Shape::None, false, 0, 0},       {Shape::Bar, false, 2, 0},         {Shape::Square, true, 2, 0},
    {Shape::Square, false, 2, 0},     {Shape::Circle, true, 2, 0},       {Shape::Circle, false, 2, 0},
    {Shape::Notched, true, 4, 5, 20}, {Shape::Triangle, true, 2, 4, 40}, {Shape::Triangle, true, 3, 4, 20},
    {Shape::Open, false, 1.5, 4, 40}, {Shape::Open, false, 3, 5, 20}};
constexpr int kCirclePoints = 24;
constexpr double kLeft = 0.1;  // of a segment that is shorter than its head: it has to keep its direction

// A head in a frame where the line comes in along x, and 0 is where it ended before.
struct Head {
  double shortens = 0;  // the line
  std::vector<Point> points;
  bool closed = true;
};

Head makeHead(const Style& style, double width) {
  const double size = std::max(1.0, style.perWidth * width + style.least), half = width / 2;
  const double inset = style.filled ? 0 : half;  // the outline's own width stays within the old end
  const double x = size * std::cos(degToRad(style.degrees)), y = size * std::sin(degToRad(style.degrees));
  switch (style.shape) {
    case Shape::Bar:
      return {half, {{half, -size}, {half, size}}, false};
    case Shape::Square:
      return {2 * size + inset, {{inset, -size}, {inset, size}, {inset + 2 * size, size}, {inset + 2 * size, -size}}};
    case Shape::Circle: {
      // Under a filled circle the line may run to the centre, as the head is painted over it. In
      // an outlined one it would show, so it stops where the circle begins.
      Head head{style.filled ? size : 2 * size + inset, {}};
      for (int i = 0; i < kCirclePoints; ++i) {
        const double angle = 2 * std::numbers::pi * i / kCirclePoints;
        head.points.push_back({inset + size + size * std::cos(angle), size * std::sin(angle)});
      }
      return head;
    }
    case Shape::Notched:
      return {size / 2, {{0, 0}, {x, y}, {0.75 * size, 0}, {x, -y}}};
    case Shape::Triangle:
      // The line runs past the base and ends inside the head, so there is no gap, and its blunt
      // end does not show at the tip. With size 6 it ends 3 from the tip, while the base is 6 *
      // cos 40, about 4.6, away.
      return {size / 2, {{0, 0}, {x, y}, {x, -y}}};
    case Shape::Open: {
      // A mitred corner reaches half / sin beyond its point. At width 2 and 40 degrees that is
      // 1.56, which puts the tip at 0.56. At width 1 the tip is at -0.22, and the line grows a
      // little instead of getting shorter.
      const double tip = half / std::sin(degToRad(style.degrees)) - 1;
      return {tip, {{tip + x, y}, {tip, 0}, {tip + x, -y}}, false};
    }
    default:
      return {};
  }
}

// ---- Lines

// Moves an end of the line in to make room for its head, or out again, and all points that lie on it. `way` leads from
// the end into the line. False for a line without a length.
bool moveEnd(Point* end, int way, std::size_t count, double room, bool in, DKMatrix& frame) {
  // Points that coincide with the end, such as a curve's control point, have to move with it; the
  // direction comes from the first one that differs. Without such a point the length would be 0,
  // and it is a divisor below.
  std::size_t same = 1;
  while (same < count && pointsEqual(end[0], end[way * static_cast<int>(same)])) ++same;
  if (same == count) return false;
  const Point next = end[way * static_cast<int>(same)], old = end[0];
  const double length = pointsDistance(old, next), x = (next.x - old.x) / length, y = (next.y - old.y) / length;
  frame = {x, y, -y, x, old.x, old.y};
  // Out undoes in. A line of 100 with room 6 goes to 94 and back to 100. One of 5 cannot spare 6,
  // so it shrinks to 0.5, and the way back takes the smaller of 6.5 and 5.
  const double now = in ? std::max(length - room, length * kLeft) : std::min(length + room, length / kLeft);
  for (std::size_t i = 0; i < same; ++i) end[way * static_cast<int>(i)] = {next.x - now * x, next.y - now * y};
  return true;
}

void addHead(DKPage* page, DKPathObject* line, const Style& style, const Head& shape, const DKMatrix& frame) {
  VNKChain& pool = dkPageGetContent(page)->pool;
  const std::size_t count = shape.points.size();
  auto* ops = static_cast<std::uint8_t*>(pool.Alloc(count + 1));
  std::fill_n(ops, count, std::uint8_t{DKPath::Line});
  ops[0] = DKPath::Move;
  ops[count] = DKPath::Close;
  Point* points = pool.NewArray<Point>(count);
  std::transform(shape.points.begin(), shape.points.end(), points, [&](Point p) { return dkPointTransform(p, frame); });

  // A copy, so that the line keeps its own fill and dashes. Filled heads are painted in the line's
  // stroke colour.
  auto* state = pool.New<DKGState>(*line->gstate);
  state->fill = state->stroke;
  state->dash = {};
  auto* head = pool.New<DKPathObject>(*line);
  head->prev = head->next = nullptr;
  head->gstate = state;
  head->path = {ops, points, static_cast<std::uint32_t>(count + (shape.closed ? 1 : 0)),
                static_cast<std::uint32_t>(count)};
  head->fill = head->evenOdd = style.filled;
  head->stroke = !style.filled && line->stroke;
  dkVisUpdateBounds(head);
  // The line has to stay the group's first child, since lineOf and dkPathIsArrowHead go by that.
  dkVisLinkAfter(line->parent, line, head);
}

// Puts the heads on, or only gives the line its length back.
void changeHeads(DKPage* page, DKPathObject* line, bool add) {
  const DKArrowStyles styles = dkPathGetArrowStyles(line);
  const Style &atStart = kStyles[styles.start], &atEnd = kStyles[styles.end];
  const double width = dkVisGetLineWidth(line);
  const Head start = makeHead(atStart, width), end = makeHead(atEnd, width);
  DKPath& path = line->path;
  Point* points = dkPageGetContent(page)->pool.NewArray<Point>(path.pointCount);
  std::copy_n(path.points, path.pointCount, points);
  path.points = points;

  struct Placed {
    bool atStart;
    DKMatrix frame;
  };
  std::vector<Placed> placed;
  // The second end is measured on the line as the first one left it, so the order turns round on
  // the way back. Take a line from 0 to 10 with room 8 at both ends: the end comes in to 2, then
  // the start to 1.8. Start first, they return to 0 and 10; end first, they would land at -6.2 and
  // 3.8.
  const auto subpath = [&](Point* first, std::size_t count) {
    if (count < 2) return;
    // The last end to come in is the first to go out.
    for (const bool isStart : {!add, add}) {
      DKMatrix frame;
      if ((isStart ? atStart : atEnd).shape == Shape::None) continue;
      if (moveEnd(isStart ? first : first + count - 1, isStart ? 1 : -1, count, (isStart ? start : end).shortens, add,
                  frame))
        placed.push_back({isStart, frame});
    }
  };
  std::size_t first = 0, at = 0;
  bool closed = false;
  for (std::uint32_t i = 0; i < path.opCount; ++i) {
    const std::uint8_t op = path.ops[i];
    if (op == DKPath::Move) {
      // A subpath ends where the next Move begins, and at has not yet counted that Move's point.
      // The last subpath has no Move after it and is dealt with below the loop.
      if (!closed) subpath(points + first, at - first);
      first = at;
      closed = false;
    }
    closed |= op == DKPath::Close;  // such a subpath has no ends
    at += op == DKPath::Curve ? 3 : op == DKPath::Close ? 0 : 1;
  }
  if (!closed) subpath(points + first, at - first);
  if (add) {
    for (const Placed& each : placed)
      addHead(page, line, each.atStart ? atStart : atEnd, each.atStart ? start : end, each.frame);
  }
  dkVisUpdateBounds(line);
}

DKPathObject* lineOf(const DKGroup* group) {
  return static_cast<DKPathObject*>(group->first);
}

void takeHeadsOff(DKPage* page, DKGroup* group) {
  DKPathObject* line = lineOf(group);
  for (DKVisual* each = line->next; each;) {
    DKVisual* head = each;
    each = each->next;
    if (head->kind == DKVisualKind::Path) dkVisRemove(head);
  }
  // Needs the style numbers and the line width with which the heads were put on: the triangle at 7
  // took 3 points at width 1, but at width 3 it would give back 5.
  changeHeads(page, line, false);
}

void putHeadsOn(DKPage* page, DKGroup* group) {
  changeHeads(page, lineOf(group), true);
  dkVisUpdateBounds(group);
}

DKVisual* getLine(const DKGroup* group) {
  return group->first && group->first->kind == DKVisualKind::Path ? group->first : nullptr;
}

}  // namespace

const DKAttachedKind kArrowHeads{kArrow, getLine, takeHeadsOff, putHeadsOn};

DKGroup* dkPathGetArrowGroup(const DKVisual* path) {
  DKGroup* group = path->parent;
  const bool arrow = path->kind == DKVisualKind::Path && group && dkGroupGetMarkType(group) == kArrow && getLine(group);
  return arrow ? group : nullptr;
}

bool dkPathIsArrowHead(const DKVisual* path) {
  const DKGroup* group = dkPathGetArrowGroup(path);
  return group && group->first != path;
}

static void addLines(DKVisual* visual, std::vector<DKPathObject*>& lines) {
  if (visual->kind == DKVisualKind::Path) {
    auto* path = static_cast<DKPathObject*>(visual);
    const bool closed = std::find(path->path.ops, path->path.ops + path->path.opCount, DKPath::Close) !=
                        path->path.ops + path->path.opCount;
    if (path->stroke && !closed && !dkPathIsArrowHead(path)) lines.push_back(path);
  } else if (visual->kind == DKVisualKind::Group && static_cast<DKGroup*>(visual)->type == DKGroup::Type::Select) {
    for (DKVisual* each = static_cast<DKGroup*>(visual)->first; each; each = each->next) addLines(each, lines);
  }
}

std::vector<DKPathObject*> dkVisGetLines(DKVisual* visual) {
  std::vector<DKPathObject*> lines;
  addLines(visual, lines);
  return lines;
}

DKPathObject* dkVisGetLineEnds(DKVisual* visual, Point& from, Point& to) {
  const std::vector<DKPathObject*> lines = dkVisGetLines(visual);
  if (lines.size() != 1 || (visual != lines[0] && visual != dkPathGetArrowGroup(lines[0]))) return nullptr;
  if (!dkPathGetLine(lines[0]->path, from, to)) return nullptr;
  // Works on copies of the two points: the answer is where the line would end without heads, and
  // the line itself stays as it is. The start goes first, as in taking heads off.
  Point ends[] = {from, to};
  const DKArrowStyles styles = dkPathGetArrowStyles(lines[0]);
  const double width = dkVisGetLineWidth(lines[0]);
  DKMatrix frame;
  if (styles.start) moveEnd(ends, 1, 2, makeHead(kStyles[styles.start], width).shortens, false, frame);
  if (styles.end) moveEnd(ends + 1, -1, 2, makeHead(kStyles[styles.end], width).shortens, false, frame);
  from = ends[0];
  to = ends[1];
  return lines[0];
}

DKArrowStyles dkPathGetArrowStyles(const DKVisual* line) {
  const DKGroup* group = dkPathGetArrowGroup(line);
  const auto style = [&](DKName key) {
    const std::int64_t number = group ? dkDictGetInt(dkGroupGetProperties(group), key) : 0;
    // The number comes from the document and becomes an index into kStyles, so it is brought into
    // range, and that before the cast could cut a large one.
    return static_cast<int>(std::clamp<std::int64_t>(number, 0, kLastArrowStyle));
  };
  return {style(kStart), style(kEnd)};
}

int dkPathSetArrows(DKPage* page, DKPathObject* line, int start, int end) {
  if (start < -1 || start > kLastArrowStyle) return vnkErrorSet(VNK_OUT_OF_RANGE, "Start Arrow head");
  if (end < -1 || end > kLastArrowStyle) return vnkErrorSet(VNK_OUT_OF_RANGE, "End Arrow head");
  DKGroup* group = dkPathGetArrowGroup(line);
  if (group) line = lineOf(group);
  const DKArrowStyles old = dkPathGetArrowStyles(line);
  // With -1 an end keeps its style: 7 and 0, called with start -1 and end 7, become 7 and 7.
  const DKArrowStyles wanted{start < 0 ? old.start : start, end < 0 ? old.end : end};
  if (wanted.start == old.start && wanted.end == old.end) return 0;
  if (group) {
    // Comes before the new numbers are written, as the old ones tell how much length to give back.
    takeHeadsOff(page, group);
    if (wanted.start == 0 && wanted.end == 0) return dkGroupDissolve(page, group);
  } else if (const int error = dkGroupCreate(page, line, line, group)) {
    return error;
  }
  DKDict* properties = dkGroupSetMarkType(page, group, kArrow);
  dkDictPut(properties, kStart, DKObj(wanted.start));
  dkDictPut(properties, kEnd, DKObj(wanted.end));
  // Reads the styles back from the group, so its mark and both numbers must be there already.
  putHeadsOn(page, group);
  dkVisSetChanged(page, group);
  return 0;
}
