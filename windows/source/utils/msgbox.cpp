/*
 * Builds message boxes, waits for their answers and turns the engine's last error into words. A
 * filter on the application notes while a key is being handled; a box opened in that time swallows
 * keys until the keyboard has rested. Most of the public functions go through show(), while
 * askToGoOn() builds its own box, as its buttons have their own words.
 */
#include "utils/msgbox.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMainWindow>
#include <QPushButton>
#include <QRegularExpression>
#include <QTimer>

#include "global/vnkerror.h"
#include "platform/resource.h"
#include "utils/appservices.h"

namespace {

// The window that the user works in: a dialog that is open, or the main window.
QWidget* owner() {
  // A modal dialog comes first, since it blocks the windows behind it.
  if (QWidget* dialog = QApplication::activeModalWidget()) return dialog;
  if (QWidget* window = QApplication::activeWindow()) return window;
  for (QWidget* window : QApplication::topLevelWidgets()) {
    if (qobject_cast<QMainWindow*>(window) && window->isVisible()) return window;
  }
  return nullptr;
}

// Knows whether a key is being dealt with.
class KeyWatch : public QObject {
 public:
  using QObject::QObject;
  bool atWork = false;

 protected:
  // Only watches: it returns false, so each event goes on to its receiver.
  bool eventFilter(QObject*, QEvent* event) override {
    if ((event->type() != QEvent::KeyPress && event->type() != QEvent::ShortcutOverride) || atWork) return false;
    atWork = true;
    // The timer fires when control is back in an event loop, so the flag holds while the key's
    // handler runs. A box opened by that handler still finds it set.
    QTimer::singleShot(0, this, [this] { atWork = false; });
    return false;
  }
};
KeyWatch* keyWatch = nullptr;

void watchKeys() {
  keyWatch = new KeyWatch(qApp);
  qApp->installEventFilter(keyWatch);
}
// Runs watchKeys() when the application object is made; until then keyWatch is nullptr.
Q_COREAPP_STARTUP_FUNCTION(watchKeys)

// What people can do something with. The engine's own words follow in brackets.
const char* explanation(int code) {
  switch (code) {
    case VNK_PARSING:
    case VNK_SYNTAX:
    case VNK_NO_SUCH_OBJECT:
    case VNK_TYPE_CHECK:
    case VNK_MISSING_KEY:
      return "The file is damaged.";
    default:
      return nullptr;
  }
}

// Names and addresses out of documents are no markup.
int show(QMessageBox::Icon icon, const QString& text, QMessageBox::StandardButtons buttons,
         QMessageBox::StandardButton standard = QMessageBox::NoButton) {
  CMessageBox box(icon, text, buttons);
  box.setDefaultButton(standard);
  // With Yes and No and a standard of No, Escape means No. Where there is a Cancel, Escape is left
  // to it.
  if (standard && !(buttons & QMessageBox::Cancel)) box.setEscapeButton(standard);
  return box.exec();
}

}  // namespace

CMessageBox::CMessageBox(Icon icon, const QString& text, StandardButtons buttons, QWidget* parent)
    : QMessageBox(icon, GetApplicationTitle(), text, buttons, parent ? parent : owner()) {
  setTextFormat(Qt::PlainText);
}

int CMessageBox::exec() {
  if (keyWatch && keyWatch->atWork) {
    // This has to come before the base call, which blocks until the box is closed. The filter sits
    // on the application because keys go to whichever button has the focus. Qt drops it when the
    // box is destroyed.
    rest_.start();
    qApp->installEventFilter(this);
  }
  return QMessageBox::exec();
}

bool CMessageBox::eventFilter(QObject* watched, QEvent* event) {
  constexpr int kRest = 500;  // milliseconds
  switch (event->type()) {
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
    case QEvent::ShortcutOverride:
    case QEvent::Shortcut:
      if (!rest_.isValid()) return false;
      if (rest_.elapsed() >= kRest) return rest_.invalidate(), false;
      // Each press starts the wait anew, so a key held down never gets through. A press after 400
      // ms is swallowed, and the next one counts from 500 ms after that. Releases are swallowed
      // too but don't prolong the wait.
      if (event->type() == QEvent::KeyPress) rest_.restart();
      return true;
    default:
      return QMessageBox::eventFilter(watched, event);
  }
}

void CMessageBox::keyPressEvent(QKeyEvent* event) {
  const bool held = event->modifiers() & (Qt::AltModifier | Qt::ControlModifier | Qt::MetaModifier);
  // QMessageBox would let a bare letter press the button that has it as its mnemonic. Enter,
  // Escape and Tab carry no letter and still work.
  if (held || event->text().isEmpty() || !event->text()[0].isLetterOrNumber()) QMessageBox::keyPressEvent(event);
}

bool showMessage(const QString& text, bool ask) {
  const int answer = ask ? show(QMessageBox::Question, text, QMessageBox::Yes | QMessageBox::No)
                         : show(QMessageBox::Warning, text, QMessageBox::Ok);
  // Escape on a question gives No, and so false.
  return answer == QMessageBox::Yes || answer == QMessageBox::Ok;
}

void showDone(const QString& text) {
  show(QMessageBox::Information, text, QMessageBox::Ok);
}

QMessageBox::StandardButton askMessage(const QString& text, QMessageBox::StandardButtons buttons,
                                       QMessageBox::StandardButton standard) {
  return static_cast<QMessageBox::StandardButton>(show(QMessageBox::Question, text, buttons, standard));
}

bool askToGoOn(const QString& warning, const QString& stay, const QString& goOn) {
  CMessageBox box(QMessageBox::Warning, warning, QMessageBox::NoButton);
  QPushButton* safe = box.addButton(stay, QMessageBox::RejectRole);
  const QAbstractButton* other = box.addButton(goOn, QMessageBox::DestructiveRole);
  box.setDefaultButton(safe);
  box.setEscapeButton(safe);
  box.exec();
  // Buttons with words of their own have no standard code to return, so the clicked one is
  // compared.
  return box.clickedButton() == other;
}

QString lastErrorText() {
  static const QRegularExpression currentFolder(" \\[CWD:.*\\]$");
  const int code = vnkErrorCode();
  // The untranslated name is kept for the comparison with "(Unknown)" below.
  const QString name = QString::fromUtf8(vnkErrorText(code)), kind = translated(name);
  const QString message = QString::fromStdString(vnkErrorMessage()).remove(currentFolder);
  const bool alone = name == QLatin1String("(Unknown)");  // the code has no text, but the message has
  const QString text = message.isEmpty() ? kind : alone ? message : kind + QStringLiteral(": ") + message;
  return explanation(code) ? translated(explanation(code)) + QStringLiteral("\n(%1)").arg(text) : text;
}

void showErrorMessage(const QString& text) {
  const bool cancelled = vnkErrorCode() == VNK_CANCEL;
  SetStatusText(cancelled ? translated("Operation cancelled") : QString());  // what was done before may stand there
  if (!cancelled) show(QMessageBox::Critical, text + QStringLiteral("\n\n") + lastErrorText(), QMessageBox::Ok);
  // Cleared last, because lastErrorText() still has to read it.
  vnkErrorClear();
}

QString shortList(const QStringList& lines) {
  constexpr int kShown = 8;
  const QString first = lines.mid(0, kShown).join(u'\n');
  // Ten lines give the first eight and "and 2 more"; exactly eight are shown without the addition.
  return lines.size() <= kShown ? first : first + u'\n' + translated("and %1 more").arg(lines.size() - kShown);
}
