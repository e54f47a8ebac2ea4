// Where dialogs stand: inside the main window, wherever that is now, and beside what they are about.
#pragma once

#include <QRect>

class QString;
class QWidget;

/// Puts a window that is about to be shown where it stood in its main window the last time, or else in the middle, and
/// off `subject`, a part of the screen that people have to see meanwhile.
void placeWindow(QWidget& window, const QString& name, const QRect& subject);
/// Remembers for the next time where a window stands.
void keepWindowPlace(const QWidget& window, const QString& name);
/// Moves a window that is open off a part of the screen, as far as it needs to go.
void moveWindowOff(QWidget& window, const QRect& subject);
/// As high as its texts need at this width; never lower than it is.
void makeRoomForText(QWidget& window);
/// A window that has become larger stays where all of it is seen.
void keepWindowOnScreen(QWidget& window);
