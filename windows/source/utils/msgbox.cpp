#include "utils/msgbox.h"

#include <QApplication>
#include <QMainWindow>
#include <QRegularExpression>

#include "global/vnkerror.h"
#include "platform/resource.h"
#include "utils/appservices.h"

namespace {

// The window that the user works in: a dialog that is open, or the main window.
QWidget* owner() {
  if (QWidget* dialog = QApplication::activeModalWidget()) return dialog;
  if (QWidget* window = QApplication::activeWindow()) return window;
  for (QWidget* window : QApplication::topLevelWidgets()) {
    if (qobject_cast<QMainWindow*>(window) && window->isVisible()) return window;
  }
  return nullptr;
}

// What people can do something with. The engine's own words follow in brackets.
const char* explanation(int code) {
  switch (code) {
    case VNK_PARSING:
    case VNK_SYNTAX:
    case VNK_NO_SUCH_OBJECT:
    case VNK_TYPE_CHECK:
    case VNK_MISSING_KEY:
      return "The file is damaged.";
    case VNK_UNEXPECTED_FORMAT:
      return "The file is empty, or is not a PDF document.";
    default:
      return nullptr;
  }
}

// Names and addresses out of documents are no markup.
int show(QMessageBox::Icon icon, const QString& text, QMessageBox::StandardButtons buttons,
         QMessageBox::StandardButton standard = QMessageBox::NoButton) {
  QMessageBox box(icon, GetApplicationTitle(), text, buttons, owner());
  box.setTextFormat(Qt::PlainText);
  box.setDefaultButton(standard);
  if (standard && !(buttons & QMessageBox::Cancel)) box.setEscapeButton(standard);
  return box.exec();
}

}  // namespace

bool showMessage(const QString& text, bool ask) {
  const int answer = ask ? show(QMessageBox::Question, text, QMessageBox::Yes | QMessageBox::No)
                         : show(QMessageBox::Warning, text, QMessageBox::Ok);
  return answer == QMessageBox::Yes || answer == QMessageBox::Ok;
}

QMessageBox::StandardButton askMessage(const QString& text, QMessageBox::StandardButtons buttons,
                                       QMessageBox::StandardButton standard) {
  return static_cast<QMessageBox::StandardButton>(show(QMessageBox::Question, text, buttons, standard));
}

QString lastErrorText() {
  static const QRegularExpression currentFolder(" \\[CWD:.*\\]$");
  const int code = vnkErrorCode();
  const QString name = QString::fromUtf8(vnkErrorText(code)), kind = translated(name);
  const QString message = QString::fromStdString(vnkErrorMessage()).remove(currentFolder);
  const bool alone = name == QLatin1String("(Unknown)");  // the code has no text, but the message has
  const QString text = message.isEmpty() ? kind : alone ? message : kind + QStringLiteral(": ") + message;
  return explanation(code) ? translated(explanation(code)) + QStringLiteral("\n(%1)").arg(text) : text;
}

void showErrorMessage(const QString& text) {
  if (vnkErrorCode() != VNK_CANCEL)
    show(QMessageBox::Critical, text + QStringLiteral("\n\n") + lastErrorText(), QMessageBox::Ok);
  vnkErrorClear();
}

QString shortList(const QStringList& lines) {
  constexpr int kShown = 8;
  const QString first = lines.mid(0, kShown).join(u'\n');
  return lines.size() <= kShown ? first : first + u'\n' + translated("and %1 more").arg(lines.size() - kShown);
}
