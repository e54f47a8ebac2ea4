#include "sevo/view/selectrect.h"

#include <QPainter>
#include <algorithm>
#include <cmath>

#include "dkd/document/dkguides.h"
#include "sevo/view/view.h"

namespace {

constexpr int kHandle = 8;   // pixels
constexpr double kSnap = 8;  // pixels from which guides and grid attract
constexpr double kSmallestScale = 0.02;

QPointF unit(QPointF way) {
  return way / std::max(std::hypot(way.x(), way.y()), 1e-6);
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
  return grip.on == Grip::Side ? (corner(grip.index) + corner(grip.index + 1)) / 2 : corner(grip.index);
}

CSevoSelectRect::Grip CSevoSelectRect::HitTest(const CTalvekSevoView& view, QPoint client) const {
  if (page_ < 0) return {};
  const QPolygonF corners = ToClient(view, page_, quad_);
  const auto near = [&](QPointF handle) { return (handle - client).manhattanLength() <= kHandle; };
  for (int i = 0; i < 4 && handles_ != None; ++i) {
    if (near(corners[i])) return {Grip::Corner, i};
  }
  for (int i = 0; i < 4 && handles_ == All; ++i) {
    if (near((corners[i] + corners[(i + 1) % 4]) / 2)) return {Grip::Side, i};
  }
  return {corners.containsPoint(client, Qt::WindingFill) ? Grip::Inside : Grip::Outside};
}

// Arrows point across a side, and halve the angle of a corner.
Qt::CursorShape CSevoSelectRect::GetCursor(Grip grip) const {
  static constexpr Qt::CursorShape kByEighths[] = {Qt::SizeHorCursor, Qt::SizeBDiagCursor, Qt::SizeVerCursor,
                                                   Qt::SizeFDiagCursor};
  if (!IsHandle(grip)) return grip.on == Grip::Inside ? Qt::SizeAllCursor : Qt::ArrowCursor;
  const QPointF at = corner(grip.index);
  const QPointF inward = grip.on == Grip::Corner ? unit(corner(grip.index + 1) - at) + unit(corner(grip.index + 3) - at)
                                                 : place({Grip::Side, grip.index + 2}) - place(grip);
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
  const QPointF to = view.column().ToPage(page_, view.ClientToDoc(client));
  QPointF by = to - view.column().ToPage(page_, pressed_);
  const double reach = kSnap / view.column().zoom();
  const bool shift = keys & Qt::ShiftModifier;
  if (IsHandle(grip_)) {
    if (handles_ == Corners || (shift && grip_.on == Grip::Corner)) return scaleEvenly(by);
    const QPointF moved = place(grip_) + by;
    Point snapped{moved.x(), moved.y()};
    dkPageSnapPoint(page, snapped, reach);
    return scaleFreely(QPointF(snapped.x, snapped.y) - place(grip_));
  }
  if (shift) std::abs(by.x()) < std::abs(by.y()) ? by.setX(0) : by.setY(0);
  Rect there = rectFromQuad(quad_);
  there = {there.top + by.y(), there.left + by.x(), there.bottom + by.y(), there.right + by.x()};
  const Point snap = shift ? Point() : dkPageSnapRect(page, there, reach);
  return {1, 0, 0, 1, by.x() + snap.x, by.y() + snap.y};
}

// About the opposite corner.
DKMatrix CSevoSelectRect::scaleEvenly(QPointF by) const {
  const QPointF fixed = corner(grip_.index + 2), before = corner(grip_.index) - fixed, after = before + by;
  const double length = QPointF::dotProduct(before, before);
  const double scale = length > 0 ? std::max(QPointF::dotProduct(before, after) / length, kSmallestScale) : 1;
  return {scale, 0, 0, scale, fixed.x() * (1 - scale), fixed.y() * (1 - scale)};
}

// Along the edges of the frame, however it is turned. Where it has no width or height, nothing can grow.
DKMatrix CSevoSelectRect::scaleFreely(QPointF by) const {
  QPointF across = unit(corner(3) - corner(0)), up = unit(corner(1) - corner(0));
  if (across.isNull()) across = up.isNull() ? QPointF(1, 0) : QPointF(up.y(), -up.x());
  if (up.isNull()) up = {-across.y(), across.x()};
  const double area = across.x() * up.y() - across.y() * up.x();
  if (std::abs(area) < 1e-6) return {};
  const auto alongEdges = [&](QPointF way) {
    return QPointF(way.x() * up.y() - way.y() * up.x(), across.x() * way.y() - across.y() * way.x()) / area;
  };
  const QPointF fixed = place({grip_.on, grip_.index + 2});
  const QPointF before = alongEdges(place(grip_) - fixed), change = alongEdges(by);
  const auto factor = [](double size, double more) {
    return std::abs(size) < 1e-3 ? 1 : std::max(1 + more / size, kSmallestScale);
  };
  const double x = factor(before.x(), change.x()), y = factor(before.y(), change.y());
  DKMatrix matrix{(x * across.x() * up.y() - y * up.x() * across.y()) / area,
                  across.y() * up.y() * (x - y) / area,
                  across.x() * up.x() * (y - x) / area,
                  (y * up.y() * across.x() - x * across.y() * up.x()) / area,
                  0,
                  0};
  matrix.e = fixed.x() - matrix.a * fixed.x() - matrix.c * fixed.y();
  matrix.f = fixed.y() - matrix.b * fixed.x() - matrix.d * fixed.y();
  return matrix;
}

// ---- Painting

void CSevoSelectRect::Paint(const CTalvekSevoView& view, QPainter& painter, const DKMatrix& drag) const {
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(QPen(view.palette().highlight().color(), 1.5));
  painter.setBrush(Qt::NoBrush);
  painter.drawPolygon(ToClient(view, page_, dkQuadTransform(quad_, drag)));
}

void CSevoSelectRect::PaintHandles(const CTalvekSevoView& view, QPainter& painter) const {
  const QPolygonF corners = ToClient(view, page_, quad_);
  const auto paint = [&](QPointF at) {
    painter.drawRect(QRectF(at.x() - kHandle / 2.0, at.y() - kHandle / 2.0, kHandle, kHandle));
  };
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(QPen(view.palette().highlight().color(), 1.5));
  painter.setBrush(Qt::white);
  for (int i = 0; i < 4 && handles_ != None; ++i) {
    paint(corners[i]);
    if (handles_ == All) paint((corners[i] + corners[(i + 1) % 4]) / 2);
  }
}
