// Messages and simple questions to the user.
#pragma once

#include <QString>

/// Shows a text and waits. With `ask` it has the buttons Yes and No. True for OK and Yes.
bool showMessage(const QString& text, bool ask = false);

/// Shows a text with what the engine says about the thread's last error, and clears that error. A cancelled operation
/// shows nothing.
void showErrorMessage(const QString& text);

/// The last error as people read it: "Write failed: 'x.pdf': No space left on device".
QString lastErrorText();
