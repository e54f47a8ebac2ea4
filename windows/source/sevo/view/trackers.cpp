/*
 * Collects points of a page from mouse events until they make a shape that is large enough.
 * begin() finds the page and sets the first points, later events move the last point or add more,
 * and finish() answers Finished or, after a mere click, forgets everything. Points and page
 * outlast Finished, for GetRect and GetPath to read, until the next press or Cancel. ShapeTracker
 * handles polygons and scribbles itself and leaves the other shapes to its base.
 */
#include "sevo/view/trackers.h"

#include <QMouseEvent>
#include <algorithm>
#include <cmath>

#include "dkd/document/dkguides.h"
#include "sevo/view/view.h"
#include "utils/prefs.h"

namespace {

constexpr double kNear = 6;          // pixels from which guides and a polygon's first corner attract
constexpr double kPencilStep = 2.5;  // pixels; closer points only copy the trembling of the hand
constexpr double kSmallest = 2;      // pixels; less is a click

// Goes on from `from` in the nearest of the directions that a drawing mostly needs.
QPointF straightened(QPointF from, QPointF to, bool square) {
  const QPointF d = to - from;
  // The longer side counts, and the signs keep the quadrant: a way of (30, -12) becomes (30, -30).
  if (square) {
    const double side = std::max(std::abs(d.x()), std::abs(d.y()));
    return from + QPointF(std::copysign(side, d.x()), std::copysign(side, d.y()));
  }
  const double step = M_PI / 4, angle = std::round(std::atan2(d.y(), d.x()) / step) * step;
  const double length = std::hypot(d.x(), d.y());
  return from + QPointF(std::cos(angle), std::sin(angle)) * length;
}

// Runs through the middles of the lines between the points, so that it has no corners, unless the user wants it as it
// was drawn.
QPainterPath smooth(const std::vector<QPointF>& points) {
  QPainterPath path(points.front());
  if (!GetTalvekPreferences().smoothLines) {
    for (const QPointF& point : points) path.lineTo(point);
    return path;
  }
  // Inner points only bend the curve. Of four points, the first piece bends at 1 and ends halfway
  // between 1 and 2; the second bends at 2 and ends at 3 itself, so the path reaches the last
  // point.
  for (std::size_t i = 1; i + 1 < points.size(); ++i)
    path.quadTo(points[i], i + 2 < points.size() ? (points[i] + points[i + 1]) / 2 : points[i + 1]);
  if (points.size() == 2) path.lineTo(points[1]);
  return path;
}

bool isLeft(const QMouseEvent& event) {
  return event.button() == Qt::LeftButton;
}

}  // namespace

// ---- Rectangles

QPointF RectTracker::at(const QMouseEvent& event) const {
  return view_.column().ToPage(page_, view_.ClientToDoc(event.position().toPoint()));
}

QPointF RectTracker::place(const QMouseEvent& event) const {
  const QPointF there = at(event);
  // The last point follows the mouse, so the direction is taken from the one before it, for a
  // polygon its latest corner. On the first press there is none yet, and guides attract even with
  // Shift.
  if ((event.modifiers() & Qt::ShiftModifier) && points_.size() > 1)
    return straightened(points_[points_.size() - 2], there, square_);
  Point snapped{there.x(), there.y()};
  dkPageSnapPoint(view_.GetDKPage(page_), snapped, kNear / view_.column().zoom());
  return {snapped.x, snapped.y};
}

RectTracker::Answer RectTracker::begin(const QMouseEvent& event) {
  QPointF shown;
  // Has to come before place(), which would otherwise go on from the points of the shape before. A
  // press beside the pages thus gives up that shape, too.
  Cancel();
  page_ = view_.PointToPage(event.position().toPoint(), shown);
  if (page_ < 0) return Ignored;
  running_ = true;
  points_.assign(2, place(event));
  return Follows;
}

void RectTracker::Cancel() {
  points_.clear();
  page_ = -1;
  running_ = false;
}

RectTracker::Answer RectTracker::finish() {
  const auto [left, right] =
      std::minmax_element(points_.begin(), points_.end(), [](QPointF a, QPointF b) { return a.x() < b.x(); });
  const auto [low, high] =
      std::minmax_element(points_.begin(), points_.end(), [](QPointF a, QPointF b) { return a.y() < b.y(); });
  // The longer extent counts, so a level line is no click. In pixels it depends on the zoom: 1.5
  // points are 3 pixels at a zoom() of 2, and enough, but too little at 1.
  const double size = points_.size() < 2 ? 0 : std::max(right->x() - left->x(), high->y() - low->y());
  running_ = false;
  if (size * view_.column().zoom() >= kSmallest) return Finished;
  Cancel();
  return Follows;
}

RectTracker::Answer RectTracker::OnMouse(const QMouseEvent& event) {
  if (event.type() == QEvent::MouseButtonPress && isLeft(event)) return begin(event);
  // Movements carry no button of their own, so isLeft() can't be asked of them.
  if (!running_ || (event.type() != QEvent::MouseMove && !isLeft(event))) return Ignored;
  points_.back() = place(event);
  return event.type() == QEvent::MouseButtonRelease ? finish() : Follows;
}

QRectF RectTracker::GetRect() const {
  return points_.size() < 2 ? QRectF() : QRectF(points_.front(), points_.back()).normalized();
}

// ---- Other shapes

void ShapeTracker::SetShape(Shape shape) {
  Cancel();
  shape_ = shape;
  square_ = shape == Rectangle || shape == Ellipse;
}

RectTracker::Answer ShapeTracker::OnMouse(const QMouseEvent& event) {
  if (!running_) closed_ = false;
  if (shape_ == Polygon) return addCorner(event);
  if (shape_ == Scribble) return scribble(event);
  return RectTracker::OnMouse(event);
}

RectTracker::Answer ShapeTracker::scribble(const QMouseEvent& event) {
  if (event.type() == QEvent::MouseButtonPress && isLeft(event)) {
    const Answer answer = begin(event);
    // Replaces the two points of begin() with one where the mouse really is: a scribble follows no
    // guides and has no point that only trails the mouse.
    if (answer == Follows) points_.assign(1, at(event));
    return answer;
  }
  if (!running_) return Ignored;
  if (event.type() == QEvent::MouseButtonRelease && isLeft(event)) return finish();
  if (event.type() != QEvent::MouseMove) return Ignored;
  const QPointF there = at(event);
  // Measured from the last point kept, so slow movements add up until they count.
  if ((there - points_.back()).manhattanLength() * view_.column().zoom() >= kPencilStep) points_.push_back(there);
  return Follows;
}

RectTracker::Answer ShapeTracker::addCorner(const QMouseEvent& event) {
  const bool press = event.type() == QEvent::MouseButtonPress && isLeft(event);
  if (!running_) return press ? begin(event) : Ignored;
  if (event.type() == QEvent::MouseButtonDblClick && isLeft(event)) {
    points_.pop_back();  // the first click of the two has set the corner
    return finish();
  }
  if (!press && event.type() != QEvent::MouseMove) return isLeft(event) ? Follows : Ignored;
  points_.back() = place(event);
  if (!press) return Follows;
  const double toFirst = (points_.back() - points_.front()).manhattanLength() * view_.column().zoom();
  // Four points are three corners and the one being set, so the smallest closed polygon is a
  // triangle.
  closed_ = points_.size() > 3 && toFirst < kNear;
  if (!closed_) {
    // The old last point is now a fixed corner, and its copy follows the mouse.
    points_.push_back(points_.back());
    return Follows;
  }
  // The closing click adds no corner of its own; closeSubpath() in GetPath draws the side back to
  // the first.
  points_.pop_back();
  return finish();
}

bool ShapeTracker::End() {
  if (running_ && shape_ == Polygon) points_.pop_back();  // it only follows the mouse
  // A polygon with a single corner has no extent by now, so finish() cancels it and this is false.
  return running_ && finish() == Finished;
}

QPainterPath ShapeTracker::GetPath() const {
  QPainterPath path;
  // Also keeps smooth() from being called without a first point.
  if (points_.size() < 2) return path;
  switch (shape_) {
    case Rectangle:
      path.addRect(GetRect());
      break;
    case Ellipse:
      path.addEllipse(GetRect());
      break;
    case Scribble:
      return smooth(points_);
    case Line:
    case Polygon:
      path.moveTo(points_.front());
      for (std::size_t i = 1; i < points_.size(); ++i) path.lineTo(points_[i]);
      if (closed_) path.closeSubpath();
  }
  return path;
}
