/*
 * Turns drags and clicks into vector paths on a page, and carries colours from one object to
 * others. DrawTool feeds mouse events to a ShapeTracker and paints its path as a preview; when the
 * tracker reports an end, draw() converts the path to the page's own coordinates and adds it in
 * one named edit. PipetteTool reads the look of a clicked object into the DrawingStyle that it
 * refers to and paints the selection with it. Both get their final colours through colourOf, which
 * prefers an ink of the document to a mixed colour.
 */
#include "editor/objects/drawtool.h"

#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>
#include <QToolBar>
#include <algorithm>

#include "dkd/document/dkpage.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkcolourarray.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisquery.h"
#include "editor/objects/objecttool.h"
#include "global/vnkerror.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/colourpicker.h"
#include "utils/msgbox.h"

namespace {

// A colour of the document is found again by how it is told: an Undo or another document has other records. Where there
// is no such ink it is mixed.
DKColour colourOf(DKPage* page, const ColourValue& value, const std::string& ink) {
  // No ink was noted for this colour, so there is nothing to look up in the catalogue.
  if (ink.empty()) return toDKColour(page, value);
  const std::vector<DKSwatch>& known = dkDocGetColourCatalogue(page->doc, nullptr);
  // Value and text must both agree. A swatch with the same text but another look, or the same look
  // under another text, is passed over.
  const auto found = std::ranges::find_if(known, [&](const DKSwatch& each) {
    return makeColourValue(each.colour) == value && dkColourGetText(page->doc, each.colour) == ink;
  });
  return found == known.end() ? toDKColour(page, value) : found->colour;
}

}  // namespace

DKColour DrawingStyle::GetFill(DKPage* page) const {
  return colourOf(page, fill, fillInk);
}

DKColour DrawingStyle::GetLine(DKPage* page) const {
  return colourOf(page, line, lineInk);
}

// The numbers of the tools and what they draw.
static ShapeTracker::Shape shapeOf(int tool) {
  // Rectangle has no case of its own: the default serves it, and also a tool number that is not in
  // the enum.
  switch (tool) {
    case DrawTool::Pencil:
      return ShapeTracker::Scribble;
    case DrawTool::Line:
      return ShapeTracker::Line;
    case DrawTool::Ellipse:
      return ShapeTracker::Ellipse;
    case DrawTool::Pen:
      return ShapeTracker::Polygon;
    default:
      return ShapeTracker::Rectangle;
  }
}

// What Undo takes back.
static const char* stepOf(ShapeTracker::Shape shape) {
  // A pencil stroke (Scribble) gets the default name.
  switch (shape) {
    case ShapeTracker::Line:
      return "Add Line";
    case ShapeTracker::Ellipse:
      return "Add Ellipse";
    case ShapeTracker::Polygon:
      return "Add Polygon";
    case ShapeTracker::Rectangle:
      return "Add Rectangle";
    default:
      return "Drawing";
  }
}

// Arrow heads, dashes and widths stand on a bar that is off at first. Whoever draws for the first time sees it; if he
// takes it away then, it stays so.
static void showBarOnce(const CMainFrame& frame) {
  constexpr char kShown[] = "DovraPrefs/DrawingBarShown";
  QToolBar* bar = frame.Bar(QStringLiteral("DrawBar"));
  // A missing bar leaves the mark unset, so that a later call can still show it. The mark lives in
  // the profile and therefore holds for later sessions too.
  if (!bar || profile().value(kShown).toBool()) return;
  profile().setValue(kShown, true);
  bar->show();
}

DrawTool::DrawTool(CMainFrame& frame) : frame_(frame), tracker_(frame.GetSevoView()) {
  const CTalvekSevoView& view = frame.GetSevoView();
  // The view is sender and context, so the connection lasts as long as the view does, while the
  // lambda keeps `this`: the tool has to exist for as long as the view can change tools. Comparing
  // the current tool with `this` covers the several numbers under which one DrawTool can be
  // entered.
  QObject::connect(&view, &CTalvekSevoView::ToolChanged, &view, [this, &frame, &view] {
    if (view.GetTool(view.GetToolMode()) == this) showBarOnce(frame);
  });
}

const char* DrawTool::GetHint(int tool) const {
  switch (tool) {
    case Pencil:
      return "Drag to draw";
    case Line:
      return "Drag to draw a line, with Shift a straight one; a right click on it offers arrow heads";
    case Ellipse:
      return "Drag to draw an ellipse; Shift makes it a circle";
    case Pen:
      return "Click for each corner; a double click or Return ends the path";
    default:
      return "Drag to draw a rectangle; Shift makes it a square";
  }
}

// The number doesn't matter, since each shape adds something to the page. draw() asks for the same
// right.
int DrawTool::GetPermission(int) const {
  return DK_PERM_MODIFY;
}

bool DrawTool::OnMouse(QMouseEvent& event) {
  CTalvekSevoView& view = frame_.GetSevoView();
  // Page and shape are settled only by the press that begins a path. While the tracker runs, as
  // between the clicks of the pen, events go straight to it.
  if (event.type() == QEvent::MouseButtonPress && event.button() == Qt::LeftButton && !tracker_.IsRunning()) {
    QPointF shown;
    const int page = view.PointToPage(event.position().toPoint(), shown);
    // The press counts as handled beside the pages and on a page that may not be edited, but the
    // tracker never sees it and nothing begins.
    if (page < 0 || !frame_.GetActiveDocument().MayEditPage(page)) return true;
    // Must come before the same press reaches the tracker below, or the path would begin with the
    // shape of the tool used before.
    tracker_.SetShape(shapeOf(view.GetToolMode()));
  }
  const RectTracker::Answer answer = tracker_.OnMouse(event);
  // draw() cancels the tracker, so the lines below go by the saved answer and not by the tracker's
  // state.
  if (answer == RectTracker::Finished) draw();
  if (answer != RectTracker::Ignored) view.viewport()->update();
  return answer != RectTracker::Ignored;
}

bool DrawTool::OnKey(QKeyEvent& event) {
  // Without a shape under way the keys are left to others, so that Escape and Return keep their
  // usual meaning.
  if (!tracker_.IsRunning()) return false;
  if (event.key() == Qt::Key_Escape) {
    Leave();
  } else if (event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter) {
    EndPendingEdit();
  } else {
    return false;
  }
  return true;
}

bool DrawTool::EndPendingEdit() {
  // Draws only if End() reports a path that can be used. The result is true in either case.
  if (tracker_.End()) draw();
  return true;
}

void DrawTool::Leave() {
  tracker_.Cancel();
  frame_.GetSevoView().viewport()->update();
}

void DrawTool::Paint(QPainter& painter, int page) {
  if (page != tracker_.page()) return;
  const CTalvekSevoView& view = frame_.GetSevoView();
  const double zoom = view.column().zoom();
  const QPointF origin = view.column().FromPage(page, {0, 0}) - QPointF(view.GetScrollPosition());
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  // Maps page units to pixels and turns the y axis round, as it points up on the page and down in
  // the window. With zoom 2 and the origin at (50, 900), the point (10, 20) comes to (70, 860).
  painter.setTransform(QTransform(zoom, 0, 0, -zoom, origin.x(), origin.y()), true);
  const QColor line = style.line.HasColour() ? toQColor(style.line) : view.palette().highlight().color();
  // The pen is scaled along with the page, so 1 / zoom is one pixel. At zoom 2 a width of 0.2 is
  // raised to 0.5, which is one pixel on the screen. Without a line colour the outline is a thin
  // one in the highlight colour, so that the shape can still be seen.
  painter.setPen(QPen(line, std::max(style.line.HasColour() ? style.width : 0, 1 / zoom)));
  painter.setBrush(tracker_.IsClosed() && style.fill.HasColour() ? QBrush(toQColor(style.fill)) : Qt::NoBrush);
  painter.drawPath(tracker_.GetPath());
  painter.restore();
  // Comes after restore(), because PaintCaught is given the page and a rectangle in page units and
  // must not find the painter scaled already.
  if (tracker_.shape() != ShapeTracker::Scribble)
    frame_.GetSwitches().PaintCaught(painter, page, tracker_.GetPath().boundingRect());
}

// The new object is selected, to be moved at once; the pencil stays in the hand.
void DrawTool::draw() {
  const int index = tracker_.page();
  const QPainterPath drawn = tracker_.GetPath();
  const bool area = tracker_.IsClosed(), stays = tracker_.shape() == ShapeTracker::Scribble;
  const char* const step = stepOf(tracker_.shape());
  // Empties the tracker, which is why page, path and shape were copied above. The preview is gone
  // before the real object appears, and also if one of the next steps fails.
  Leave();
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
  DKMatrix toPage;
  // The path is in the coordinates of the page as it is shown; a page matrix without an inverse
  // offers no way back, and nothing is added.
  if (!calcInverseMatrix(toPage, dkPageGetMatrix(page))) return;

  std::vector<std::uint8_t> ops;
  std::vector<Point> points;
  // QPainterPath stores a curve as one CurveTo and two CurveToData elements. Each gives a point,
  // but only the first gives an operator: a Move and one curve make four points and two operators.
  for (int i = 0; i < drawn.elementCount(); ++i) {
    const QPainterPath::Element element = drawn.elementAt(i);
    points.push_back(dkPointTransform({element.x, element.y}, toPage));
    if (element.type == QPainterPath::CurveToDataElement) continue;
    ops.push_back(element.type == QPainterPath::MoveToElement    ? DKPath::Move
                  : element.type == QPainterPath::CurveToElement ? DKPath::Curve
                                                                 : DKPath::Line);
  }
  // A rectangle of one Move and four Lines becomes Move, three Lines and Close, with four points.
  // An ellipse ends in a curve and keeps its points. back() relies on a closed path having at
  // least one element.
  if (area && ops.back() == DKPath::Line) {  // back to the start, where closing leads too
    ops.pop_back();
    points.pop_back();
  }
  if (area) ops.push_back(DKPath::Close);
  // Holds bare pointers into the two vectors, so these must not change until the path has been
  // drawn.
  const DKPath shapeOnPage{ops.data(), points.data(), static_cast<std::uint32_t>(ops.size()),
                           static_cast<std::uint32_t>(points.size())};

  DKPathObject* object = nullptr;
  const DocChange what{DocChange::Look, index, index, drawn.boundingRect(), true};
  const auto change = [&] {
    const DKColour fill = style.GetFill(page), line = style.GetLine(page);
    DKDrawStyle look;
    if (area && style.fill.HasColour()) look.fill = &fill;
    // A path without a fill always gets a stroke, even if the style has no line colour; otherwise
    // it would be added with neither. `look` points to the two local colours, which live until the
    // call below is over.
    if (style.line.HasColour() || !look.fill) look.stroke = &line;
    look.lineWidth = style.width;
    object = dkPageDrawPath(page, shapeOnPage, look);
    return object ? 0 : vnkErrorOr(VNK_OUT_OF_RANGE);
  };
  frame_.GetActiveDocument().Edit(step, DK_PERM_MODIFY, what, change, "The objects could not be changed.");
  // `object` is still null if the edit was refused or failed.
  if (object && !stays) Q_EMIT GetWishes().SelectObject(index, object);
}

// ---- Colours of what is there

DrawingStyle GetStyleOf(const DKVisual* visual) {
  // An object without a graphics state counts as having neither fill nor line. The ink texts stay
  // empty here; whoever wants them has to fill them in.
  const DKGState* state = visual->gstate;
  const ColourValue none(ColourValue::State::None);
  return {state && dkVisIsFilled(visual) ? makeColourValue(state->fill) : none,
          state && dkVisIsStroked(visual) ? makeColourValue(state->stroke) : none,
          std::max(dkVisGetLineWidth(visual), 0.0)};
}

// Texts and lines get the one colour that stands out: there is nothing else of them to be seen.
static void paintLike(DKPage* page, DKVisual* visual, const DrawingStyle& style) {
  // Looks up a colour only when it is called. The fill goes before the line if the style has both.
  const auto colour = [&] { return style.fill.HasColour() ? style.GetFill(page) : style.GetLine(page); };
  if (visual->kind == DKVisualKind::Text) return dkVisSetFillColour(page, visual, colour());
  if (IsLine(visual)) return dkVisSetStrokeColour(page, visual, colour());
  if (visual->kind == DKVisualKind::Group) {
    DKVisual* next = nullptr;  // a line can get another group around it
    for (DKVisual* each = static_cast<DKGroup*>(visual)->first; each; each = next) {
      next = each->next;
      paintLike(page, each, style);
    }
    return;
  }
  // For other objects a missing colour is copied too: it takes away their fill or stroke. The
  // width is set only along with a stroke.
  style.fill.HasColour() ? dkVisSetFillColour(page, visual, style.GetFill(page)) : dkVisRemoveFill(page, visual);
  style.line.HasColour() ? dkVisSetStrokeColour(page, visual, style.GetLine(page)) : dkVisRemoveStroke(page, visual);
  if (style.line.HasColour()) dkVisSetLineWidth(page, visual, style.width);
}

void PipetteTool::Paint(QPainter& painter, int page) {
  objects_.Paint(painter, page);
}

const char* PipetteTool::GetHint(int) const {
  return "Click an object to take its colours for the selected objects and for what is drawn next";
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
  // The click is used up even where there is nothing to take colours from, and the old style
  // stays.
  if (!hit || !hit->gstate) return true;
  // Replaces the whole style, ink texts included, so those of the last pick can't stay behind.
  // That is why they are set after it.
  style_ = GetStyleOf(hit);
  if (style_.fill.HasColour()) style_.fillInk = dkColourGetText(GetActiveDKDoc(), hit->gstate->fill);
  if (style_.line.HasColour()) style_.lineInk = dkColourGetText(GetActiveDKDoc(), hit->gstate->stroke);
  SetStatusText(translated("Fill: %1, line: %2")
                    .arg(style_.fill.HasColour() ? toQColor(style_.fill).name() : translated("None"),
                         style_.line.HasColour() ? toQColor(style_.line).name() : translated("None")));
  const std::vector<DKVisual*>& selected = objects_.selected();
  const bool any = style_.fill.HasColour() || style_.line.HasColour();  // pictures have no colour of their own
  // With A and B selected, a click on C paints both, while a click on A only takes its colours and
  // changes neither.
  if (any && std::find(selected.begin(), selected.end(), hit) == selected.end())
    objects_.Edit("Colour", [&](DKPage* page, DKVisual* each) { return paintLike(page, each, style_), 0; });
  return true;
}

bool AreShapes(const std::vector<DKVisual*>& objects) {
  const auto isShape = [](DKVisual* each) { return each->kind == DKVisualKind::Path || IsLine(each); };
  // An empty list gives true as well, since all_of finds nothing against it.
  return std::all_of(objects.begin(), objects.end(), isShape);
}
