#include "platform/windowplace.h"

#include <QDialog>
#include <QLayout>
#include <QScreen>
#include <algorithm>
#include <cstdint>
#include <tuple>

#include "platform/profile.h"

namespace {

constexpr int kGap = 12;  // pixels between a window and what it is about

QString keyOf(const QString& name) {
  return QStringLiteral("Places/") + name;
}

// Dialogs open further ones; all of them belong to one main window.
const QWidget* mainWindowOf(const QWidget& window) {
  const QWidget* owner = window.parentWidget() ? window.parentWidget()->window() : nullptr;
  while (owner && qobject_cast<const QDialog*>(owner) && owner->parentWidget()) owner = owner->parentWidget()->window();
  return owner;
}

// What of the main window is on its screen; the whole screen when that is too little. Frames are left out on both
// sides: a dialog has one of its own as soon as it is shown, which is like that of the main window.
QRect roomIn(const QWidget& owner, QSize needed) {
  const QRect screen = owner.screen()->availableGeometry(), room = owner.geometry() & screen;
  return room.width() >= needed.width() && room.height() >= needed.height() ? room : screen;
}

QRect movedInto(const QRect& room, QRect place) {
  place.moveLeft(std::max(std::min(place.left(), room.right() + 1 - place.width()), room.left()));
  place.moveTop(std::max(std::min(place.top(), room.bottom() + 1 - place.height()), room.top()));
  return place;
}

// The nearest place in the room that leaves the subject free; when there is none, the one that covers least of it.
QRect besideOf(const QRect& subject, const QRect& room, const QRect& wanted) {
  const QRect nearest = movedInto(room, wanted);
  if (!nearest.intersects(subject)) return nearest;
  QRect right = nearest, left = nearest, below = nearest, above = nearest;
  right.moveLeft(subject.right() + kGap);
  left.moveRight(subject.left() - kGap);
  below.moveTop(subject.bottom() + kGap);
  above.moveBottom(subject.top() - kGap);
  const auto cost = [&](const QRect& place) {
    const QRect covered = place & subject;
    return std::tuple(std::int64_t{covered.width()} * covered.height(),
                      (place.topLeft() - nearest.topLeft()).manhattanLength());
  };
  QRect best = nearest;
  for (const QRect& each : {right, left, below, above}) {
    if (const QRect place = movedInto(room, each); cost(place) < cost(best)) best = place;
  }
  return best;
}

// Positions count from the corner of the frame, sizes are without it.
void moveInside(QWidget& window, const QWidget& owner, QPoint place) {
  window.move(place - (owner.geometry().topLeft() - owner.frameGeometry().topLeft()));
}

}  // namespace

void placeWindow(QWidget& window, const QString& name, const QRect& subject) {
  const QWidget* owner = mainWindowOf(window);
  if (!owner) return;
  const QRect before = profile().value(keyOf(name)).toRect();  // seen from the corner of the main window
  if (before.isValid()) {
    // More height is of use only where there is something to fill it.
    const bool grows = window.layout() && window.layout()->expandingDirections() & Qt::Vertical;
    window.resize(QSize(before.width(), grows ? before.height() : window.height()).expandedTo(window.sizeHint()));
  }
  QRect place({}, window.size());
  if (before.isValid())
    place.moveTopLeft(owner->geometry().topLeft() + before.topLeft());
  else if (window.testAttribute(Qt::WA_Moved))
    place.moveTopLeft(window.pos());
  else
    place.moveCenter(owner->geometry().center());
  moveInside(window, *owner, besideOf(subject, roomIn(*owner, place.size()), place).topLeft());
}

void keepWindowPlace(const QWidget& window, const QString& name) {
  if (const QWidget* owner = mainWindowOf(window))
    profile().setValue(keyOf(name), window.geometry().translated(-owner->geometry().topLeft()));
}

void moveWindowOff(QWidget& window, const QRect& subject) {
  const QWidget* owner = mainWindowOf(window);
  if (!owner || !window.frameGeometry().intersects(subject)) return;
  const QRect place = window.geometry();
  moveInside(window, *owner, besideOf(subject, roomIn(*owner, place.size()), place).topLeft());
}
