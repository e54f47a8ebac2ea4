/*
 * Brings a quad from points of a page to pixels of the window, to find and paint its handles, and
 * the way of the mouse back to a matrix in page points. HitTest gives a grip, Begin keeps it with
 * the pressed point, and Follow works out the matrix from these and the resting quad_, so nothing
 * adds up from one call to the next. Finding and painting handles both go through forEachHandle
 * and so agree on which there are.
 */
#include "sevo/view/selectrect.h"

#include <QPainter>
#include <algorithm>
#include <cmath>

#include "dkd/document/dkguides.h"
#include "global/quaddrag.h"
#include "sevo/view/view.h"

namespace {

constexpr int kHandle = 8;           // pixels
constexpr double kSnap = 8;          // pixels from which guides and grid attract
constexpr double kTurn = M_PI / 12;  // between the angles that Shift allows

QPointF unit(QPointF way) {
  return way / std::max(std::hypot(way.x(), way.y()), 1e-6);
}

Point toPoint(QPointF p) {
  return {p.x(), p.y()};
}

}  // namespace

QPolygonF CSevoSelectRect::ToClient(const CTalvekSevoView& view, int page, const Quad& quad) {
  QPolygonF polygon;
  for (const Point& p : quad.p) polygon << view.column().FromPage(page, {p.x, p.y}) - QPointF(view.GetScrollPosition());
  return polygon;
}

void CSevoSelectRect::SetUp(int page, const Quad& shown, Handles handles) {
  page_ = page;
  quad_ = shown;
  handles_ = handles;
}

QPointF CSevoSelectRect::place(Grip grip) const {
  // Side 3 lies between the corners 3 and 0, as corner() wraps its index; index + 2 is thus the
  // opposite grip for corners and sides alike.
  return grip.on == Grip::Side ? (corner(grip.index) + corner(grip.index + 1)) / 2 : corner(grip.index);
}

// Short sides have no handle of their own, which would cover those of the corners.
template <class Each>
void CSevoSelectRect::forEachHandle(const CTalvekSevoView& view, const Each& each) const {
  const QPolygonF corners = ToClient(view, page_, quad_);
  const bool sides = handles_ == All || handles_ == Free || handles_ == Turning;
  for (int i = 0; i < 4 && handles_ != None; ++i) {
    if ((handles_ != Ends || i % 2 == 0) && each(Grip{Grip::Corner, i}, corners[i])) return;
  }
  for (int i = 0; i < 4 && sides; ++i) {
    // At the least length, 24 pixels, the middle is 12 away from both corners, which leaves 4
    // between the painted squares.
    const QPointF next = corners[(i + 1) % 4], along = next - corners[i];
    if (std::hypot(along.x(), along.y()) >= 3 * kHandle && each(Grip{Grip::Side, i}, (corners[i] + next) / 2)) return;
  }
}

// The middle of something small is there to move it by.
CSevoSelectRect::Grip CSevoSelectRect::HitTest(const CTalvekSevoView& view, QPoint client) const {
  if (page_ < 0) return {};
  const QPolygonF corners = ToClient(view, page_, quad_);
  const double toMiddle = ((corners[0] + corners[2]) / 2 - client).manhattanLength();
  Grip hit{corners.containsPoint(client, Qt::WindingFill) ? Grip::Inside : Grip::Outside};
  forEachHandle(view, [&](Grip grip, QPointF place) {
    const double distance = (place - client).manhattanLength();
    // In an upright frame of 10 by 10 pixels, a press 2 and 2 inside a corner is 4 from it and 6
    // from the middle, and takes the corner; 3 and 3 inside it is 6 against 4, and moves the
    // whole. The first handle within reach wins, and corners come before sides.
    if (distance > kHandle || distance >= toMiddle) return false;
    hit = grip;
    return true;
  });
  return hit;
}

// Arrows point across a side, and halve the angle of a corner.
Qt::CursorShape CSevoSelectRect::GetCursor(Grip grip) const {
  static constexpr Qt::CursorShape kByEighths[] = {Qt::SizeHorCursor, Qt::SizeBDiagCursor, Qt::SizeVerCursor,
                                                   Qt::SizeFDiagCursor};
  if (!IsHandle(grip)) return grip.on == Grip::Inside ? Qt::SizeAllCursor : Qt::ArrowCursor;
  if (handles_ == Ends) return Qt::CrossCursor;
  if (handles_ == Turning && grip.on == Grip::Corner) return Qt::OpenHandCursor;
  const QPointF at = corner(grip.index);
  // Two edges of unit length add up to the line that halves their angle, however long the sides
  // are. A slanting side goes along itself, others towards the opposite one.
  const QPointF inward = grip.on == Grip::Corner ? unit(corner(grip.index + 1) - at) + unit(corner(grip.index + 3) - at)
                         : handles_ == Turning   ? corner(grip.index + 1) - at
                                                 : place({Grip::Side, grip.index + 2}) - place(grip);
  // Eighths of a turn run from -4 to 4. Adding 4 avoids a negative remainder, and opposite
  // directions share an arrow: 45 and -135 degrees give 5 and 1, both SizeBDiagCursor, as y grows
  // upwards on the page.
  return kByEighths[(std::lround(std::atan2(inward.y(), inward.x()) / (M_PI / 4)) + 4) % 4];
}

// ---- Dragging

void CSevoSelectRect::Begin(Grip grip, QPoint document) {
  grip_ = grip;
  pressed_ = document;
}

DKMatrix CSevoSelectRect::Follow(const CTalvekSevoView& view, QPoint client, Qt::KeyboardModifiers keys) const {
  const DKPage* page = view.GetDKPage(page_);
  if (!page || grip_.on == Grip::Outside) return {};
  // pressed_ is a point of the document, and ClientToDoc takes in the present scroll position, so
  // scrolling under a resting mouse moves the frame, too.
  const QPointF to = view.column().ToPage(page_, view.ClientToDoc(client));
  QPointF by = to - view.column().ToPage(page_, pressed_);
  const double reach = kSnap / view.column().zoom();
  const bool shift = keys & Qt::ShiftModifier;
  if (IsHandle(grip_)) {
    if (handles_ == Ends) return dragEnd(page, place(grip_) + by, reach, shift);
    if (handles_ != Turning)
      return stretch(page, by, reach, handles_ == Corners || (shift && grip_.on == Grip::Corner));
    if (grip_.on == Grip::Corner) return turn(to - by, to, shift);
    return quadSlant(quad_, grip_.index, toPoint(by), shift ? kTurn : 0);
  }
  if (shift) std::abs(by.x()) < std::abs(by.y()) ? by.setX(0) : by.setY(0);
  Rect there = rectFromQuad(quad_);
  there = {there.top + by.y(), there.left + by.x(), there.bottom + by.y(), there.right + by.x()};
  // With Shift a pull could lead off the straight way, so there is none.
  const Point snap = shift ? Point() : dkPageSnapRect(page, there, reach);
  by += QPointF(snap.x, snap.y);
  // Comes after the snap, so that no guide can pull the box beyond the limit.
  if (staying_) by = LimitToPage(page, *staying_, by);
  return {1, 0, 0, 1, by.x(), by.y()};
}

// What is larger than the page covers it. What lies beside it already may stay there.
QPointF CSevoSelectRect::LimitToPage(const DKPage* page, const Rect& box, QPointF by) {
  const auto limit = [](double way, double from, double to, double room) {
    // Zero is always in the range, so what rests may rest. With a room of 600, a box from 100 to
    // 200 may move by -100 to 400; one from 0 to 800 by -200 to 0; one from 650 to 700 by -650 to
    // 0.
    return std::clamp(way, std::min({-from, room - to, 0.0}), std::max({-from, room - to, 0.0}));
  };
  return {limit(by.x(), box.left, box.right, dkPageGetShownWidth(page)),
          limit(by.y(), box.bottom, box.top, dkPageGetShownHeight(page))};
}

// In proportion a corner stays on its diagonal: it comes to where that crosses a guide.
DKMatrix CSevoSelectRect::stretch(const DKPage* page, QPointF by, double reach, bool evenly) const {
  const QuadHandle handle{grip_.on == Grip::Corner ? QuadHandle::Corner : QuadHandle::Side, grip_.index};
  const Point from = toPoint(place(grip_));
  if (!evenly) {
    Point snapped{from.x + by.x(), from.y + by.y()};
    dkPageSnapPoint(page, snapped, reach);
    return quadStretch(quad_, handle, {snapped.x - from.x, snapped.y - from.y}, false, handles_ == Free);
  }
  const DKMatrix free = quadStretch(quad_, handle, toPoint(by), true, handles_ == Free);
  const Point fixed = toPoint(place({grip_.on, grip_.index + 2})), at = dkPointTransform(from, free);
  Point snapped = at;
  if (!dkPageSnapPoint(page, snapped, reach)) return free;
  const bool across = std::abs(snapped.x - at.x) > 1e-9;
  const double before = across ? at.x - fixed.x : at.y - fixed.y;
  const double after = across ? snapped.x - fixed.x : snapped.y - fixed.y;
  // Within a point of the fixed corner the quotient could blow up the frame or flatten it, so the
  // guide is passed over.
  if (std::abs(before) < 1 || std::abs(after) < 1) return free;
  const double scale = after / before;
  // With the fixed corner at x = 100, the dragged one at 300 and a guide at 304, the scale is 204
  // / 200 = 1.02, and 300 * 1.02 + 100 * (1 - 1.02) = 304. It is measured after `free`, so it has
  // to act after it.
  return dkMatrixConcat(free, {scale, 0, 0, scale, fixed.x * (1 - scale), fixed.y * (1 - scale)});
}

DKMatrix CSevoSelectRect::turn(QPointF from, QPointF to, bool steps) const {
  const Point middle = quadCentre(quad_);
  // As a difference of angles it doesn't jump when the mouse took hold beside the corner. Steps
  // count the amount turned, not the final slope: 40 degrees become 45, and a frame that stood at
  // 10 ends at 55.
  double angle = pointAngle(middle, toPoint(to)) - pointAngle(middle, toPoint(from));
  if (steps) angle = std::round(angle / kTurn) * kTurn;
  return dkMatrixRotateAbout(angle, middle);
}

DKMatrix CSevoSelectRect::dragEnd(const DKPage* page, QPointF to, double reach, bool steps) const {
  const Point fixed = toPoint(corner(grip_.index + 2));
  Point there = toPoint(to);
  if (steps) {
    // Here the slope of the line itself is rounded, about its other end, and the length stays. A
    // guide would spoil the angle, so none attracts.
    const double angle = std::round(pointAngle(fixed, there) / kTurn) * kTurn, length = pointsDistance(fixed, there);
    there = {fixed.x + length * std::cos(angle), fixed.y + length * std::sin(angle)};
  } else {
    dkPageSnapPoint(page, there, reach);
  }
  return quadLineDrag(fixed, toPoint(corner(grip_.index)), there);
}

// ---- Painting

void CSevoSelectRect::Paint(const CTalvekSevoView& view, QPainter& painter, const DKMatrix& drag) const {
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(QPen(view.palette().highlight().color(), 1.5));
  painter.setBrush(Qt::NoBrush);
  painter.drawPolygon(ToClient(view, page_, dkQuadTransform(quad_, drag)));
}

void CSevoSelectRect::PaintHandles(const CTalvekSevoView& view, QPainter& painter) const {
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(QPen(view.palette().highlight().color(), 1.5));
  painter.setBrush(Qt::white);
  forEachHandle(view, [&](Grip, QPointF at) {
    painter.drawRect(QRectF(at.x() - kHandle / 2.0, at.y() - kHandle / 2.0, kHandle, kHandle));
    // False keeps forEachHandle going to the last handle.
    return false;
  });
}
