// Messages and simple questions to the user.
#pragma once

#include <QElapsedTimer>
#include <QMessageBox>

/// A message that nobody answers by what he was typing: letters press its buttons only together with Alt, and when a
/// key has opened it, it takes none before the keyboard has rested.
class CMessageBox : public QMessageBox {
 public:
  CMessageBox(Icon icon, const QString& text, StandardButtons buttons, QWidget* parent = nullptr);
  int exec() override;

 protected:
  void keyPressEvent(QKeyEvent* event) override;
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  QElapsedTimer rest_;  ///< since the last key; not valid once they count
};

/// Shows a text and waits. With `ask` it has the buttons Yes and No. True for OK and Yes.
bool showMessage(const QString& text, bool ask = false);

/// Says that a job is done as it was wanted, without a warning sign.
void showDone(const QString& text);

/// Asks with these buttons, of which Enter presses the standard one, and so does Escape where there is no Cancel.
/// Returns the one that was pressed.
QMessageBox::StandardButton askMessage(const QString& text, QMessageBox::StandardButtons buttons,
                                       QMessageBox::StandardButton standard);

/// Warns before what can't be made good. Enter and Escape mean `stay`; true for the button `goOn`.
bool askToGoOn(const QString& warning, const QString& stay, const QString& goOn);

/// Shows a text with what the engine says about the thread's last error, and clears that error. A cancelled operation
/// shows nothing.
void showErrorMessage(const QString& text);

/// The last error as people read it: "Write failed: 'x.pdf': No space left on device".
QString lastErrorText();

/// The first lines of a list that may be longer than a message, and how many more there are.
QString shortList(const QStringList& lines);
