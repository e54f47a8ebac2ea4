// Path construction, painting and clipping.
#include <algorithm>
#include <cmath>
#include <utility>

#include "dkd/content/dkinterpreter.h"
#include "dkd/visual/dkpathgeom.h"

void DKInterpreter::addPoint(DKPath::Op op, Point p) {
  ops_.push_back(op);
  points_.push_back(dkPointTransform(p, matrix_));
  current_ = p;
}

void DKInterpreter::opMove() {
  start_ = {number(1), number(0)};
  if (!ops_.empty() && ops_.back() == DKPath::Move) {  // of several moves the last one counts
    ops_.pop_back();
    points_.pop_back();
  }
  addPoint(DKPath::Move, start_);
}

void DKInterpreter::opLine() {
  if (ops_.empty()) {
    opMove();
    return;
  }
  if (ops_.back() == DKPath::Close) addPoint(DKPath::Move, start_);
  addPoint(DKPath::Line, {number(1), number(0)});
}

void DKInterpreter::opCurve() {
  const Point one{number(5), number(4)}, two{number(3), number(2)}, end{number(1), number(0)};
  if (ops_.empty()) addPoint(DKPath::Move, start_ = one);
  if (ops_.back() == DKPath::Close) addPoint(DKPath::Move, start_);
  ops_.push_back(DKPath::Curve);
  for (const Point& p : {one, two, end}) points_.push_back(dkPointTransform(p, matrix_));
  current_ = end;
}

void DKInterpreter::opCurveV() {
  operands_.insert(operands_.end() - static_cast<std::ptrdiff_t>(std::min<std::size_t>(operands_.size(), 4)),
                   {DKObj(current_.x), DKObj(current_.y)});
  opCurve();
}

void DKInterpreter::opCurveY() {
  const DKObj x = operand(1), y = operand(0);
  operands_.push_back(x);
  operands_.push_back(y);
  opCurve();
}

void DKInterpreter::opClose() {
  if (ops_.empty() || ops_.back() == DKPath::Close) return;
  ops_.push_back(DKPath::Close);
  current_ = start_;
}

void DKInterpreter::opRectangle() {
  const double x = number(3), y = number(2), width = number(1), height = number(0);
  start_ = {x, y};
  if (!ops_.empty() && ops_.back() == DKPath::Move) {
    ops_.pop_back();
    points_.pop_back();
  }
  addPoint(DKPath::Move, start_);
  addPoint(DKPath::Line, {x + width, y});
  addPoint(DKPath::Line, {x + width, y + height});
  addPoint(DKPath::Line, {x, y + height});
  opClose();
}

DKPath DKInterpreter::takePath() {
  // Nothing is drawn from there, but what reaches as far as that would count as part of it.
  if (ops_.size() > 1 && ops_.back() == DKPath::Move) {
    ops_.pop_back();
    points_.pop_back();
  }
  const DKPath path = dkPathCreate(pool_, ops_, points_);
  ops_.clear();
  points_.clear();
  return path;
}

// Some programs draw grounds that are larger than anything. Nobody could take hold of their corners, and turned a
// little they would leave the page. Slanted lines stay, for they would lead elsewhere.
void DKInterpreter::endAtPaper() {
  constexpr double kFarthest = 1e6;
  const auto isFar = [](double v) { return std::fabs(v) > kFarthest; };
  if (rectIsEmpty(paper_) || std::ranges::none_of(points_, [&](Point p) { return isFar(p.x) || isFar(p.y); })) return;
  const auto isSlanted = [](Point a, Point b) { return a.x != b.x && a.y != b.y; };
  if (std::ranges::adjacent_find(points_, isSlanted) != points_.end()) return;
  for (Point& p : points_) {
    if (isFar(p.x)) p.x = p.x < 0 ? paper_.left : paper_.right;
    if (isFar(p.y)) p.y = p.y < 0 ? paper_.bottom : paper_.top;
  }
}

// Some programs draw an upright line as a very short one across it, as wide as the other is high. Turned by a right
// angle it looks the same, and is the line that people see. Changes the width for what is painted next.
void DKInterpreter::turnShortLine() {
  constexpr double kLeast = 2;  // times as wide as long
  const double scale = std::sqrt(std::fabs(matrix_.a * matrix_.d - matrix_.b * matrix_.c));
  const bool round = std::fabs(std::hypot(matrix_.a, matrix_.b) - scale) < 1e-3 * scale &&
                     std::fabs(std::hypot(matrix_.c, matrix_.d) - scale) < 1e-3 * scale;
  if (points_.size() != 2 || ops_.back() != DKPath::Line || gstate_.lineCap != 0 || gstate_.dash.count > 0 || !round)
    return;
  Point &from = points_[0], &to = points_[1];
  const double length = pointsDistance(from, to), width = gstate_.lineWidth * scale;
  if (!(length > 0) || width < kLeast * length) return;
  const Point middle{(from.x + to.x) / 2, (from.y + to.y) / 2};
  const double x = (to.x - from.x) / length * width / 2, y = (to.y - from.y) / length * width / 2;
  from = {middle.x + y, middle.y - x};
  to = {middle.x - y, middle.y + x};
  gstate_.lineWidth = length / scale;
  shared_ = nullptr;
}

// Some programs draw a line without length as a dot, and others not.
static bool hasDot(const DKPath& path) {
  const Point* at = path.points;
  const Point* start = at;
  bool moved = true;
  for (std::uint32_t i = 0; i < path.opCount; ++i) {
    const std::uint8_t op = path.ops[i];
    if (op == DKPath::Move && !moved) return true;
    if (op == DKPath::Move) start = at;
    const int count = op == DKPath::Curve ? 3 : op == DKPath::Close ? 0 : 1;
    moved = op == DKPath::Move ? false
                               : moved || std::any_of(at, at + count, [&](Point p) { return !pointsEqual(p, *start); });
    at += count;
  }
  return !moved;
}

// A clip set before the painting operator holds only for what comes after it.
void DKInterpreter::paint(bool fill, bool stroke, bool evenOdd) {
  if (fill || stroke) endAtPaper();
  const double lineWidth = gstate_.lineWidth;
  if (stroke && !fill && clip_ == Clip::None) turnShortLine();
  const DKPath path = takePath();
  doubt(stroke && gstate_.lineCap != 0 && hasDot(path));
  if ((fill || stroke) && path.opCount) {
    auto* object = pool_.New<DKPathObject>();
    object->kind = DKVisualKind::Path;
    object->path = path;
    object->fill = fill;
    object->stroke = stroke;
    object->evenOdd = evenOdd;
    object->pen = matrix_;
    if (readsLayout_) object->lineUid = marked_.lineUid;
    object->gstate = snapshot();
    dkVisUpdateBounds(object);
    append(object, object->bbox);
  }
  if (std::exchange(gstate_.lineWidth, lineWidth) != lineWidth) shared_ = nullptr;
  if (clip_ != Clip::None && path.opCount) openClip(path, clip_ == Clip::EvenOdd, nullptr);
  clip_ = Clip::None;
}

void DKInterpreter::openClip(const DKPath& path, bool evenOdd, DKVisual* texts) {
  // The tree is walked by recursion. Content that nests deeper is drawn without further clips, but not written back.
  if (group_->depth >= kDeepestGroup) {
    content_.complete = false;
    return;
  }
  auto* group = pool_.New<DKGroup>();
  group->depth = group_->depth + 1;

  group->kind = DKVisualKind::Group;
  group->type = DKGroup::Type::Clip;
  group->path = path;
  group->evenOdd = evenOdd;
  group->clipTexts = texts;
  append(group, dkPathGetBounds(path));
  group->locked = false;
  group_ = group;
}

void DKInterpreter::opStroke() {
  paint(false, true, false);
}
void DKInterpreter::opCloseStroke() {
  opClose();
  paint(false, true, false);
}
void DKInterpreter::opFill() {
  paint(true, false, false);
}
void DKInterpreter::opFillEvenOdd() {
  paint(true, false, true);
}
void DKInterpreter::opFillStroke() {
  paint(true, true, false);
}
void DKInterpreter::opFillStrokeEvenOdd() {
  paint(true, true, true);
}
void DKInterpreter::opCloseFillStroke() {
  opClose();
  paint(true, true, false);
}
void DKInterpreter::opCloseFillStrokeEvenOdd() {
  opClose();
  paint(true, true, true);
}
void DKInterpreter::opEndPath() {
  paint(false, false, false);
}
void DKInterpreter::opClip() {
  clip_ = Clip::NonZero;
}
void DKInterpreter::opClipEvenOdd() {
  clip_ = Clip::EvenOdd;
}
