#include "editor/objects/drawtool.h"

#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cmath>

#include "dkd/document/dkguides.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkarrows.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisquery.h"
#include "editor/objects/objecttool.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"

namespace {

constexpr double kNear = 6;          // pixels from the pen's first corner that close the path
constexpr double kPencilStep = 2.5;  // pixels; closer points only copy the trembling of the hand

QColor shown(const ColourValue& value) {
  const ColourChannels rgb = value.Get(ColourModel::RGB);
  return QColor(qRound(rgb[0]), qRound(rgb[1]), qRound(rgb[2]));
}

// Goes on from `from` in the nearest of the directions that a drawing mostly needs.
QPointF straightened(QPointF from, QPointF to, bool square) {
  const QPointF d = to - from;
  if (square) {
    const double side = std::max(std::abs(d.x()), std::abs(d.y()));
    return from + QPointF(std::copysign(side, d.x()), std::copysign(side, d.y()));
  }
  const double step = M_PI / 4, angle = std::round(std::atan2(d.y(), d.x()) / step) * step;
  const double length = std::hypot(d.x(), d.y());
  return from + QPointF(std::cos(angle), std::sin(angle)) * length;
}

// Runs through the middles of the lines between the points, so that it has no corners.
QPainterPath smooth(const std::vector<QPointF>& points) {
  QPainterPath path(points.front());
  for (std::size_t i = 1; i + 1 < points.size(); ++i)
    path.quadTo(points[i], i + 2 < points.size() ? (points[i] + points[i + 1]) / 2 : points[i + 1]);
  if (points.size() == 2) path.lineTo(points[1]);
  return path;
}

}  // namespace

DrawTool::Shape DrawTool::shape() const {
  return static_cast<Shape>(frame_.GetSevoView().GetToolMode());
}

// On the page where the drawing began, snapped to its guides and grid.
QPointF DrawTool::place(const QMouseEvent& event) const {
  const CTalvekSevoView& view = frame_.GetSevoView();
  const QPointF at = view.column().ToPage(page_, view.ClientToDoc(event.position().toPoint()));
  if (shape() == Pencil) return at;
  if ((event.modifiers() & Qt::ShiftModifier) && points_.size() > 1)
    return straightened(points_[points_.size() - 2], at, shape() == Rectangle || shape() == Ellipse);
  Point snapped{at.x(), at.y()};
  dkPageSnapPoint(dkDocGetPage(GetActiveDKDoc(), page_), snapped, kNear / view.column().zoom());
  return {snapped.x, snapped.y};
}

bool DrawTool::closesPen(QPointF place) const {
  return points_.size() > 3 &&
         (place - points_.front()).manhattanLength() * frame_.GetSevoView().column().zoom() < kNear;
}

bool DrawTool::OnMouse(QMouseEvent& event) {
  CTalvekSevoView& view = frame_.GetSevoView();
  const bool left = event.button() == Qt::LeftButton;
  if (event.type() == QEvent::MouseMove) {
    if (points_.empty()) return false;
    const QPointF at = place(event);
    if (shape() != Pencil)
      points_.back() = at;
    else if ((at - points_.back()).manhattanLength() * view.column().zoom() >= kPencilStep)
      points_.push_back(at);
  } else if (!left) {
    return false;
  } else if (event.type() == QEvent::MouseButtonPress && points_.empty()) {
    QPointF shown;
    page_ = view.PointToPage(event.position().toPoint(), shown);
    if (page_ >= 0 && !frame_.GetActiveDocument().MayEditPage(page_)) page_ = -1;
    if (page_ < 0) return true;
    points_.assign(shape() == Pencil ? 1 : 2, place(event));
  } else if (event.type() == QEvent::MouseButtonPress && shape() == Pen) {
    points_.back() = place(event);
    closed_ = closesPen(points_.back());
    if (closed_) points_.pop_back();
    closed_ ? finish() : points_.push_back(points_.back());
  } else if (event.type() == QEvent::MouseButtonDblClick && shape() == Pen && points_.size() > 2) {
    points_.pop_back();  // the first click of the two has set the corner
    finish();
  } else if (event.type() == QEvent::MouseButtonRelease && shape() != Pen && !points_.empty()) {
    if (shape() != Pencil) points_.back() = place(event);
    finish();
  }
  view.viewport()->update();
  return true;
}

bool DrawTool::OnKey(QKeyEvent& event) {
  if (points_.empty()) return false;
  if (event.key() == Qt::Key_Escape) {
    Leave();
  } else if (event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter) {
    points_.pop_back();  // it only follows the mouse
    finish();
  } else {
    return false;
  }
  return true;
}

bool DrawTool::EndPendingEdit() {
  if (shape() == Pen && !points_.empty()) points_.pop_back();
  finish();
  return true;
}

void DrawTool::Leave() {
  points_.clear();
  closed_ = false;
  page_ = -1;
  frame_.GetSevoView().viewport()->update();
}

QPainterPath DrawTool::path() const {
  QPainterPath path;
  switch (shape()) {
    case Rectangle:
      path.addRect(QRectF(points_.front(), points_.back()).normalized());
      break;
    case Ellipse:
      path.addEllipse(QRectF(points_.front(), points_.back()).normalized());
      break;
    case Pencil:
      return smooth(points_);
    case Line:
    case Pen:
      path.moveTo(points_.front());
      for (std::size_t i = 1; i < points_.size(); ++i) path.lineTo(points_[i]);
      if (closed_) path.closeSubpath();
  }
  return path;
}

void DrawTool::Paint(QPainter& painter, int page) {
  if (page != page_ || points_.size() < 2) return;
  const CTalvekSevoView& view = frame_.GetSevoView();
  const double zoom = view.column().zoom();
  const QPointF origin = view.column().FromPage(page, {0, 0}) - QPointF(view.GetScrollPosition());
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setTransform(QTransform(zoom, 0, 0, -zoom, origin.x(), origin.y()), true);
  const QColor line = style.line.HasColour() ? shown(style.line) : view.palette().highlight().color();
  painter.setPen(QPen(line, std::max(style.line.HasColour() ? style.width : 0, 1 / zoom)));
  const bool area = shape() == Rectangle || shape() == Ellipse || closed_;
  painter.setBrush(area && style.fill.HasColour() ? QBrush(shown(style.fill)) : Qt::NoBrush);
  painter.drawPath(path());
  painter.restore();
}

// The new object is selected, to be moved at once; the pencil stays in the hand.
void DrawTool::finish() {
  const QRectF bounds = points_.size() < 2 ? QRectF() : path().boundingRect();
  if (std::max(bounds.width(), bounds.height()) * frame_.GetSevoView().column().zoom() < 2) return Leave();
  const int index = page_;
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
  DKMatrix toPage;
  if (!calcInverseMatrix(toPage, dkPageGetMatrix(page))) return Leave();

  std::vector<std::uint8_t> ops;
  std::vector<Point> points;
  const QPainterPath drawn = path();
  for (int i = 0; i < drawn.elementCount(); ++i) {
    const QPainterPath::Element element = drawn.elementAt(i);
    points.push_back(dkPointTransform({element.x, element.y}, toPage));
    if (element.type == QPainterPath::CurveToDataElement) continue;
    ops.push_back(element.type == QPainterPath::MoveToElement    ? DKPath::Move
                  : element.type == QPainterPath::CurveToElement ? DKPath::Curve
                                                                 : DKPath::Line);
  }
  const bool area = shape() == Rectangle || shape() == Ellipse || closed_;
  if (area && ops.back() == DKPath::Line) {  // back to the start, where closing leads too
    ops.pop_back();
    points.pop_back();
  }
  if (area) ops.push_back(DKPath::Close);
  const DKPath shapeOnPage{ops.data(), points.data(), static_cast<std::uint32_t>(ops.size()),
                           static_cast<std::uint32_t>(points.size())};

  DKPathObject* object = nullptr;
  const DocChange what{DocChange::Look, index, index, bounds, true};
  const auto draw = [&] {
    const DKColour fill = toDKColour(page, style.fill), line = toDKColour(page, style.line);
    DKDrawStyle look;
    if (area && style.fill.HasColour()) look.fill = &fill;
    if (style.line.HasColour() || !look.fill) look.stroke = &line;
    look.lineWidth = style.width;
    object = dkPageDrawPath(page, shapeOnPage, look);
    return object ? 0 : vnkErrorOr(VNK_OUT_OF_RANGE);
  };
  const bool stays = shape() == Pencil;
  frame_.GetActiveDocument().Edit("Drawing", DK_PERM_MODIFY, what, draw, "The objects could not be changed.");
  Leave();
  if (object && !stays) frame_.SelectObject(index, object);
}

// ---- Colours of what is there

DrawingStyle GetStyleOf(const DKVisual* visual) {
  const DKGState* state = visual->gstate;
  const ColourValue none(ColourValue::State::None);
  return {state && dkVisIsFilled(visual) ? makeColourValue(state->fill) : none,
          state && dkVisIsStroked(visual) ? makeColourValue(state->stroke) : none,
          std::max(dkVisGetLineWidth(visual), 0.0)};
}

// Whether it is a line, which may have arrow heads.
static bool isLine(DKVisual* visual) {
  const std::vector<DKPathObject*> lines = dkVisGetLines(visual);
  return lines.size() == 1 && (visual == lines[0] || visual == dkPathGetArrowGroup(lines[0]));
}

// Texts and lines get the one colour that stands out: there is nothing else of them to be seen.
static void paintLike(DKPage* page, DKVisual* visual, const DrawingStyle& style) {
  const ColourValue& colour = style.fill.HasColour() ? style.fill : style.line;
  if (visual->kind == DKVisualKind::Text) return dkVisSetFillColour(page, visual, toDKColour(page, colour));
  if (isLine(visual)) return dkVisSetStrokeColour(page, visual, toDKColour(page, colour));
  if (visual->kind == DKVisualKind::Group) {
    DKVisual* next = nullptr;  // a line can get another group around it
    for (DKVisual* each = static_cast<DKGroup*>(visual)->first; each; each = next) {
      next = each->next;
      paintLike(page, each, style);
    }
    return;
  }
  style.fill.HasColour() ? dkVisSetFillColour(page, visual, toDKColour(page, style.fill))
                         : dkVisRemoveFill(page, visual);
  style.line.HasColour() ? dkVisSetStrokeColour(page, visual, toDKColour(page, style.line))
                         : dkVisRemoveStroke(page, visual);
  if (style.line.HasColour()) dkVisSetLineWidth(page, visual, style.width);
}

void PipetteTool::Paint(QPainter& painter, int page) {
  objects_.Paint(painter, page);
}

void PipetteTool::Leave() {
  objects_.Leave();
}

int PipetteTool::GetKeptPage() const {
  return objects_.GetKeptPage();
}

bool PipetteTool::OnMouse(QMouseEvent& event) {
  if (event.type() != QEvent::MouseButtonPress || event.button() != Qt::LeftButton) return false;
  const CTalvekSevoView& view = frame_.GetSevoView();
  Point point;
  const int index = view.PointToPageSpace(event.position().toPoint(), point);
  const DKVisual* hit =
      index < 0 ? nullptr : dkPageFindObjectAt(dkDocGetPage(GetActiveDKDoc(), index), point, view.column().zoom());
  if (!hit || !hit->gstate) return true;
  DrawingStyle& style = frame_.GetDrawTool().style;
  style = GetStyleOf(hit);
  SetStatusText(translated("Fill: %1, line: %2")
                    .arg(style.fill.HasColour() ? shown(style.fill).name() : translated("None"),
                         style.line.HasColour() ? shown(style.line).name() : translated("None")));
  const std::vector<DKVisual*>& selected = objects_.selected();
  const bool any = style.fill.HasColour() || style.line.HasColour();  // pictures have no colour of their own
  if (any && std::find(selected.begin(), selected.end(), hit) == selected.end())
    objects_.Edit("Colour", [&](DKPage* page, DKVisual* each) { return paintLike(page, each, style), 0; });
  return true;
}
