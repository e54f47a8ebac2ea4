/*
 * Turns mouse events into what the hand, the lens and the area tool do. The hand offers an event
 * to its selector first, then to the items on the page, and what neither takes goes back to the
 * view as false. The lens zooms at a click, but leaves the mouse to the view, which hands both
 * lens and area tool a marked rectangle through OnArea. Press and release belong together: the
 * flags set by a press decide what the release means.
 */
#include "sevo/view/basictools.h"

#include <QApplication>
#include <QFile>
#include <QMouseEvent>
#include <QPainter>
#include <QSvgRenderer>

#include "sevo/view/view.h"

// ---- The hand

// Dragging is left to the view, which moves the pages when nobody else wants the mouse.
bool CHandTool::OnMouse(QMouseEvent& event) {
  // While an item has the mouse the selector is not asked, so that the item also gets the moves
  // and the release.
  if (!given_ && selector_ && selector_->OnMouse(event)) return true;
  const QPoint place = event.position().toPoint();
  // Has to come before the test of the button, since a move event carries none.
  if (given_ && event.type() == QEvent::MouseMove) return view_.GetItems().Drag(place), true;
  if (event.button() != Qt::LeftButton) return false;
  switch (event.type()) {
    case QEvent::MouseButtonDblClick:
      // The first click may have brought another place under the mouse, which the second one does not mean.
      pressed_ = view_.GetScrollPosition() == scroll_;
      return !pressed_;
    case QEvent::MouseButtonPress:
      given_ = view_.GetItems().Press(place);
      pressed_ = !given_;
      scroll_ = view_.GetScrollPosition();
      return given_;
    case QEvent::MouseButtonRelease:
      // An item that took the press gets no click from its release; the flag is cleared in the
      // same step.
      if (std::exchange(given_, false)) return true;
      // A click that no item uses shows the tip of the place instead.
      if (std::exchange(pressed_, false) && !view_.GetItems().Click(place)) view_.ShowTip(place);
      return false;
    default:
      return false;
  }
}

const char* CHandTool::GetHint(int) const {
  return "Drag to move the page; click a link to follow it";
}

const char* CHandTool::GetContextMenu(int tool, QPoint client) {
  const char* menu = selector_ ? selector_->GetContextMenu(tool, client) : nullptr;
  // Where the selector has no menu of its own, the one of the page comes up.
  return menu ? menu : "page";
}

QCursor CHandTool::GetCursor(QPoint client, Qt::KeyboardModifiers keys) const {
  if (!view_.column().count()) return Qt::ArrowCursor;
  const QCursor cursor = selector_ ? selector_->GetCursor(client, keys) : QCursor(Qt::ArrowCursor);
  if (cursor.shape() != Qt::ArrowCursor) return cursor;
  return view_.GetItems().GetCursor(client).value_or(Qt::OpenHandCursor);
}

// ---- The lens

bool CZoomTool::OnMouse(QMouseEvent& event) {
  const QPoint place = event.position().toPoint();
  if (event.button() != Qt::LeftButton) return false;
  if (event.type() == QEvent::MouseButtonPress) pressed_ = place;
  // A press at (100, 100) released at (103, 104) has moved by 3 + 4 = 7, which is a click if the
  // drag distance is 10. From that distance on it does not zoom here.
  const bool click = (place - pressed_).manhattanLength() < QApplication::startDragDistance();
  if (event.type() == QEvent::MouseButtonRelease && click)
    view_.ZoomAbout(
        place, event.modifiers() & Qt::ControlModifier ? 1 / CTalvekSevoView::kZoomStep : CTalvekSevoView::kZoomStep);
  return false;
}

const char* CZoomTool::GetHint(int) const {
  return "Click to zoom in, with Ctrl to zoom out; drag around what you want to see";
}

void CZoomTool::OnArea(const QRect& document) {
  view_.ZoomToRect(document);
}

// In black with a white edge, to be seen on every page.
static QCursor lensCursor(const char* icon) {
  constexpr int kSize = 28, kMiddle = 12;
  QFile file(QStringLiteral(":/icons/%1.svg").arg(icon));
  const QByteArray svg = file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
  QPixmap picture(kSize, kSize);
  picture.fill(Qt::transparent);
  QPainter painter(&picture);
  // The wide white lines are drawn first and the black ones over them, which leaves (4 - 1.6) / 2
  // = 1.2 of white on either side. The icons must spell the width and colour exactly as they are
  // replaced here.
  for (const auto& [colour, width] : {std::pair("white", "4"), std::pair("black", "1.6")}) {
    QByteArray drawn = svg;
    drawn.replace("currentColor", colour).replace("stroke-width=\"1.6\"", "stroke-width=\"" + QByteArray(width) + '"');
    QSvgRenderer(drawn).render(&painter);
  }
  // The painter must let go of the pixmap before the cursor takes it.
  painter.end();
  return QCursor(picture, kMiddle, kMiddle);
}

QCursor CZoomTool::GetCursor(QPoint, Qt::KeyboardModifiers keys) const {
  // Both are drawn at the first call and kept from then on.
  static const QCursor in = lensCursor("zoom-in"), out = lensCursor("zoom-out");
  return keys & Qt::ControlModifier ? out : in;
}

// ---- Areas

void AreaTool::OnArea(const QRect& document) {
  QRectF part;
  // A negative page means that the rectangle lies on none, and then nobody is told.
  if (const int page = view_.RectToPage(document, part); page >= 0) use_(page, part);
}
