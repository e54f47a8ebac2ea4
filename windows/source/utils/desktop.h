// What other programs of the desktop do for this one. Its helpers start well where there is no such program, and only
// their end tells.
#pragma once

#include <QStringList>

class QUrl;
class QWidget;

/// Has an address or a file opened. When no program does that, `refused` is shown, a moment later.
void OpenOnDesktop(const QUrl& address, const QString& refused);

/// Has a mail program begin a message; `arguments` are those of xdg-email. Returns 0 or an error code.
int BeginMail(QWidget* window, const QStringList& arguments);
