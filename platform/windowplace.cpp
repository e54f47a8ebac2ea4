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

// What of the main window is on its screen; the whole screen when that is too little. Places are those of a window's
// content: its frame is there only when it is shown, and is like that of the main window then.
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

// What a window must leave free for its frame to stay off the subject too.
QRect withFrame(const QRect& subject, const QWidget& owner) {
  const QRect inner = owner.geometry(), outer = owner.frameGeometry();
  if (subject.isEmpty()) return subject;
  return subject.adjusted(inner.right() - outer.right(), inner.bottom() - outer.bottom(), inner.left() - outer.left(),
                          inner.top() - outer.top());
}

// Where a window gave way to a subject: it comes back from there, unless somebody has moved it since.
constexpr char kWanted[] = "wantedPlace", kGiven[] = "givenPlace";

void giveWay(QWidget& window, const QWidget& owner, const QRect& subject, const QRect& wanted) {
  const QPoint given = besideOf(withFrame(subject, owner), roomIn(owner, wanted.size()), wanted).topLeft();
  window.setProperty(kWanted, wanted.topLeft());
  window.setProperty(kGiven, given);
  window.setGeometry(QRect(given, wanted.size()));  // `move` would mean the frame, which may not be there yet
}

// Window managers may put it a frame's width beside that; nobody has moved it then either.
QPoint wantedPlace(const QWidget& window) {
  constexpr int kFrame = 40;  // pixels
  const QPoint place = window.geometry().topLeft();
  const QVariant given = window.property(kGiven);
  const bool stays = given.isValid() && (given.toPoint() - place).manhattanLength() <= kFrame;
  return stays ? window.property(kWanted).toPoint() : place;
}

}  // namespace

void makeRoomForText(QWidget& window) {
  const QLayout* layout = window.layout();
  if (!layout || !layout->hasHeightForWidth()) return;
  window.resize(window.width(), std::max(window.height(), layout->totalMinimumHeightForWidth(window.width())));
}

void placeWindow(QWidget& window, const QString& name, const QRect& subject) {
  const QWidget* owner = mainWindowOf(window);
  if (!owner) return;
  const QRect before = profile().value(keyOf(name)).toRect();  // seen from the corner of the main window
  if (before.isValid()) {
    // More height is of use only where there is something to fill it.
    const bool grows = window.layout() && window.layout()->expandingDirections() & Qt::Vertical;
    window.resize(before.width(), grows ? before.height() : window.height());
  }
  window.resize(window.size().expandedTo(window.sizeHint()));
  makeRoomForText(window);
  QRect place({}, window.size());
  if (before.isValid())
    place.moveTopLeft(owner->geometry().topLeft() + before.topLeft());
  else if (window.testAttribute(Qt::WA_Moved))
    place.moveTopLeft(window.pos());
  else
    place.moveCenter(owner->geometry().center());
  giveWay(window, *owner, subject, place);
}

void keepWindowPlace(const QWidget& window, const QString& name) {
  if (const QWidget* owner = mainWindowOf(window))
    profile().setValue(keyOf(name), QRect(wantedPlace(window) - owner->geometry().topLeft(), window.size()));
}

void moveWindowOff(QWidget& window, const QRect& subject) {
  const QWidget* owner = mainWindowOf(window);
  if (!owner || !window.frameGeometry().intersects(subject)) return;
  giveWay(window, *owner, subject, QRect(wantedPlace(window), window.size()));
}

void keepWindowOnScreen(QWidget& window) {
  const QRect place = movedInto(window.screen()->availableGeometry(), window.geometry());
  if (place != window.geometry()) window.setGeometry(place);
}
