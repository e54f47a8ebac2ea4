// What the mouse and the keys do in the page view.
#include <QApplication>
#include <QMouseEvent>
#include <QRubberBand>
#include <QScrollBar>
#include <QToolTip>
#include <algorithm>
#include <cmath>

#include "dkd/form/dklink.h"
#include "platform/busy.h"
#include "sevo/document/document.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"

namespace {
constexpr int kEdgeInterval = 50;  // milliseconds between steps of scrolling
}  // namespace

// Also serves to reset the current tool: called with the number already set, keeps is false, so
// the tool has to Leave and drop what it holds. Between two different tools the selection survives
// only if both keep selections. The band goes and panning ends here, so a tool change in the
// middle of a drag leaves neither behind.
void CTalvekSevoView::SetToolMode(int tool) {
  takeBack();
  refused_.clear();
  ViewTool* before = currentTool();
  ViewTool* after = GetTool(tool);
  const bool keeps = tool != tool_ && before && before->KeepsSelection() && after && after->KeepsSelection();
  if (before && !keeps) before->Leave();
  tool_ = tool;
  if (pictures_.ShowClips(after && after->ShowsClips())) Redraw();
  delete band_;
  band_ = nullptr;
  panning_ = false;
  updateCursor(viewport()->mapFromGlobal(QCursor::pos()));
  Q_EMIT ToolChanged();
}

void CTalvekSevoView::mousePressEvent(QMouseEvent* event) {
  isUsed_ = true;
  // Set before the tool sees the press, so that a tool calling RefuseLetters from OnMouse has the
  // last word. A press where the items object to nothing clears the earlier refusal.
  refused_ = items_.GetObjection(event->position().toPoint());
  if (toolTakes(*event)) return;
  pressed_ = event->position().toPoint();
  pressedScroll_ = GetScrollPosition();
  moved_ = false;
  const bool left = event->button() == Qt::LeftButton;
  const bool marks = left && currentTool() && currentTool()->TakesArea();
  // What no tool wants moves the pages, but for fields that are filled in with another one than the hand.
  panning_ = event->button() == Qt::MiddleButton || (left && !marks && pressedTool_ == currentTool());
  if (marks) {
    band_ = new QRubberBand(QRubberBand::Rectangle, viewport());
    band_->setGeometry(QRect(pressed_, QSize()));
  }
  updateCursor(pressed_);
}

// The second of two quick presses is one like any other, unless it means something to the tool.
void CTalvekSevoView::mouseDoubleClickEvent(QMouseEvent* event) {
  if (toolTakes(*event)) return;
  QMouseEvent press(QEvent::MouseButtonPress, event->position(), event->scenePosition(), event->globalPosition(),
                    event->button(), event->buttons(), event->modifiers(), event->pointingDevice());
  mousePressEvent(&press);
}

void CTalvekSevoView::mouseMoveEvent(QMouseEvent* event) {
  watchEdges(*event);
  if (toolTakes(*event)) return;
  const QPoint place = event->position().toPoint();
  // Stays true once the drag distance is reached, so coming back to the starting point still
  // counts as a drag and not as a click.
  moved_ |= event->buttons() && (place - pressed_).manhattanLength() >= QApplication::startDragDistance();
  if (panning_ && moved_) {
    // Reckoned from the press, not from the last move, so rounding or a stop at the end of the
    // scroll range adds up to no drift.
    SetScrollPosition(pressedScroll_ - (place - pressed_));
  } else if (band_ && moved_) {
    // The starting corner sticks to the document, not to the window: pressed at y 300 with the
    // scroll at 1000, it is drawn at y 200 once the scroll has reached 1100.
    band_->setGeometry(QRect(pressed_ + pressedScroll_ - GetScrollPosition(), place).normalized());
    band_->show();
  } else {
    updateCursor(place);
  }
}

// What is dragged out of the window takes the page along, the faster the farther it is.
void CTalvekSevoView::watchEdges(const QMouseEvent& event) {
  const bool outside = (event.buttons() & Qt::LeftButton) && !panning_ && (band_ || currentTool()) &&
                       !viewport()->rect().contains(event.position().toPoint());
  if (outside && !edgeTimer_.isActive()) edgeTimer_.start(kEdgeInterval);
  if (!outside) edgeTimer_.stop();
}

// One step of scrolling while the timer runs. A pointer inside the window, or a left button no
// longer held, ends it.
void CTalvekSevoView::scrollAtEdge() {
  const QPoint place = viewport()->mapFromGlobal(QCursor::pos());
  const QRect window = viewport()->rect();
  // Signed distance outside the window, 0 within it: with a window from 0 to 799, -30 gives -30
  // and 839 gives 40. Half of that is scrolled a step, so 40 pixels out moves 20 pixels every 50
  // milliseconds.
  const auto beyond = [](int at, int low, int high) { return at < low ? at - low : std::max(at - high, 0); };
  const QPoint step(beyond(place.x(), window.left(), window.right()), beyond(place.y(), window.top(), window.bottom()));
  if (step.isNull() || !(QApplication::mouseButtons() & Qt::LeftButton)) return edgeTimer_.stop();
  SetScrollPosition(GetScrollPosition() + step / 2);
  // The mouse may rest while the page moves beneath it, so no real move comes. This one lets the
  // band or the tool's marking grow with the scrolling.
  QMouseEvent move(QEvent::MouseMove, place, viewport()->mapToGlobal(place), Qt::NoButton, Qt::LeftButton,
                   QApplication::keyboardModifiers());
  mouseMoveEvent(&move);
}

void CTalvekSevoView::mouseReleaseEvent(QMouseEvent* event) {
  edgeTimer_.stop();
  items_.Release();
  // panning_ must be cleared before toolTakes, which refuses everything while it is set. That way
  // a press that began to pan but never moved still reaches the tool as a click, while a real drag
  // does not.
  const bool dragged = std::exchange(panning_, false) && moved_;
  if (!dragged && toolTakes(*event)) return;
  if (band_) {
    // What is marked stays to be seen while a dialog asks about it.
    if (moved_) currentTool()->OnArea(band_->geometry().translated(GetScrollPosition()));
    delete std::exchange(band_, nullptr);  // another tool may have come, and taken it away
  }
  updateCursor(event->position().toPoint());
}

// Fields are filled in while texts and objects are edited, too.
ViewTool* CTalvekSevoView::toolAt(QPoint client) const {
  ViewTool* tool = currentTool();
  return tool && tool->FillsFields() && items_.IsFilledIn(client) ? GetTool(HandTool) : tool;
}

// Offers the event to one tool and says whether it was used. A press chooses the tool by what lies
// under it, and the moves that follow go to that same tool even when they leave the field it began
// on. The release still reaches it, because the pointer is copied before pressedTool_ is cleared.
bool CTalvekSevoView::toolTakes(QMouseEvent& event) {
  const bool pressed = event.type() == QEvent::MouseButtonPress || event.type() == QEvent::MouseButtonDblClick;
  if (pressed) takeBack();
  if (pressed) pressedTool_ = toolAt(event.position().toPoint());
  ViewTool* tool = pressedTool_ ? pressedTool_ : currentTool();
  if (event.type() == QEvent::MouseButtonRelease) pressedTool_ = nullptr;
  if (!tool || panning_ || !tool->OnMouse(event)) return false;
  updateCursor(event.position().toPoint());
  return true;
}

void CTalvekSevoView::RefuseLetters(const QString& why) {
  refused_ = why;
  SetStatusText(why);
}

// Qt asks with ShortcutOverride before it looks for a shortcut; accepting turns the key into an
// ordinary key press. So while letters are refused, a printable key without Ctrl, Alt or Meta
// triggers no shortcut and shows the reason instead. Escape lifts the refusal and then goes its
// usual way.
bool CTalvekSevoView::event(QEvent* event) {
  if (event->type() == QEvent::ShortcutOverride && !refused_.isEmpty()) {
    const auto& key = *static_cast<QKeyEvent*>(event);
    const bool letter = !key.text().isEmpty() && key.text()[0].isPrint() &&
                        !(key.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier));
    if (key.key() == Qt::Key_Escape) refused_.clear();
    if (letter) {
      SetStatusText(refused_);
      event->accept();
      return true;
    }
  }
  return PageCanvas::event(event);
}

bool CTalvekSevoView::viewportEvent(QEvent* event) {
  if (event->type() == QEvent::ToolTip) {
    if (!ShowTip(static_cast<QHelpEvent*>(event)->pos())) QToolTip::hideText();
    return true;
  }
  return PageCanvas::viewportEvent(event);
}

void CTalvekSevoView::keyReleaseEvent(QKeyEvent* event) {
  updateCursor(viewport()->mapFromGlobal(QCursor::pos()), event->modifiers());
  PageCanvas::keyReleaseEvent(event);
}

// The tool that was lent the keys comes first, then the current one; what neither takes moves
// through the pages.
void CTalvekSevoView::keyPressEvent(QKeyEvent* event) {
  isUsed_ = true;
  updateCursor(viewport()->mapFromGlobal(QCursor::pos()), event->modifiers());  // Ctrl changes what some tools do
  if (lent_ && lent_->OnKey(*event)) return;
  if (ViewTool* tool = currentTool(); tool && tool->OnKey(*event)) return;
  QScrollBar* bar = verticalScrollBar();
  switch (event->key()) {
    case Qt::Key_Up:
      bar->triggerAction(QScrollBar::SliderSingleStepSub);
      break;
    case Qt::Key_Down:
      bar->triggerAction(QScrollBar::SliderSingleStepAdd);
      break;
    case Qt::Key_PageUp:
      turnWindow(-1);
      break;
    case Qt::Key_PageDown:
      turnWindow(1);
      break;
    case Qt::Key_Space:
      turnWindow(event->modifiers() & Qt::ShiftModifier ? -1 : 1);
      break;
    case Qt::Key_Left:
      GoToPageIndex(current_ - 1);
      break;
    case Qt::Key_Right:
      GoToPageIndex(current_ + 1);
      break;
    case Qt::Key_Home:
      JumpToPage(0);
      break;
    case Qt::Key_End:
      JumpToPage(column_.count() - 1);
      // The jump alone leads to the last page; this goes on to the very end of the column.
      bar->setValue(bar->maximum());
      break;
    case Qt::Key_Escape:
      // Choosing the same tool again makes it let go of what it has selected.
      SetToolMode(tool_);
      break;
    default:
      PageCanvas::keyPressEvent(event);
  }
}

// The first text found wins: the tool's, then the items', then those of tips_ in the order they
// were added. While the program is busy page stays null, so the added tips are not asked and no
// page is looked up.
bool CTalvekSevoView::ShowTip(QPoint client) {
  const ViewTool* tool = currentTool();
  QString text = tool ? tool->GetTip(client) : QString();
  if (text.isEmpty()) text = items_.GetTip(client);
  Point point;
  DKPage* page = text.isEmpty() && !CBusyScope::busy() ? GetDKPage(PointToPageSpace(client, point)) : nullptr;
  for (auto tip = tips_.begin(); page && text.isEmpty() && tip != tips_.end(); ++tip) text = (*tip)(page, point);
  if (text.isEmpty()) return false;
  QToolTip::showText(viewport()->mapToGlobal(client), text, viewport());
  return true;
}

// ---- Links

void CTalvekSevoView::FollowLink(const DKLink& link) {
  if (link.kind == DKLink::Place)
    ShowDest(link.dest);
  else if (link.kind != DKLink::None)
    Q_EMIT LinkActivated(QString::fromStdString(link.target), link.kind == DKLink::File, link.newWindow);
}

// A destination without a page changes neither the view nor the places Back knows. Otherwise the
// place left behind is remembered first and the one arrived at last. Zooming has to come before
// any place is worked out, since the column's coordinates change with it.
void CTalvekSevoView::ShowDest(const DKDest& dest, bool remember) {
  const DKPage* page = dkDocGetPage(document_.GetDKDoc(), dest.page);
  if (!page) return;
  if (remember) RememberPlace();
  const DKMatrix shown = dkPageGetMatrix(page);
  current_ = dest.page;
  switch (dest.fit) {
    case DKDest::Page:
      SetZoom(0, FitPage);
      break;
    case DKDest::Width:
      SetZoom(0, FitWidth);
      break;
    case DKDest::VisibleWidth:
      SetZoom(0, FitVisible);
      break;
    case DKDest::Position:
      // From a scale where 1.0 is 100 % to pixels a point: at 96 dpi, 1.5 becomes 2. A zoom of 0
      // keeps the present one.
      if (dest.zoom > 0) SetZoom(dest.zoom * logicalDpiX() / 72, Custom);
      break;
    case DKDest::Rectangle: {
      const Point a = dkPointTransform({dest.view.left, dest.view.bottom}, shown);
      const Point b = dkPointTransform({dest.view.right, dest.view.top}, shown);
      // On a turned page the two corners can change sides, hence normalized below.
      const QRectF place(column_.FromPage(dest.page, {a.x, a.y}), column_.FromPage(dest.page, {b.x, b.y}));
      ZoomToRect(place.normalized().toRect());
      if (remember) RememberPlace();
      return;
    }
  }
  const Point corner = dkPointTransform({dest.left, dest.top}, shown);
  const QPoint place = column_.FromPage(dest.page, {corner.x, corner.y}).toPoint();
  // Without a left the window stays where it is sideways; without a top it shows the page from its
  // upper edge, with the margin above.
  SetScrollPosition({dest.hasLeft ? place.x() : GetScrollPosition().x(),
                     dest.hasTop ? place.y() : column_.page(dest.page).top() - PageColumn::kMargin});
  // The page asked for is the current one, whatever zooming and scrolling have made of current_.
  current_ = dest.page;
  if (remember) RememberPlace();
  Q_EMIT PositionChanged();
}

// Asks the tool a press here would go to, so a field to be filled in shows the hand's cursor even
// while another tool is chosen.
void CTalvekSevoView::updateCursor(QPoint client, Qt::KeyboardModifiers keys) {
  const ViewTool* tool = toolAt(client);
  const QCursor cursor = panning_ ? Qt::ClosedHandCursor : tool ? tool->GetCursor(client, keys) : QCursor();
  if (viewport()->cursor() != cursor) viewport()->setCursor(cursor);
}
