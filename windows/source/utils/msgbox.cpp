#include "utils/msgbox.h"

#include <QApplication>
#include <QMessageBox>

#include "global/vnkerror.h"
#include "platform/resource.h"

namespace {

// The window that the user works in: a dialog that is open, or the main window.
QWidget* owner() {
  return QApplication::activeModalWidget() ? QApplication::activeModalWidget() : QApplication::activeWindow();
}

}  // namespace

bool showMessage(const QString& text, bool ask) {
  QMessageBox box(ask ? QMessageBox::Question : QMessageBox::Warning, translated("Dovra"), text,
                  ask ? QMessageBox::Yes | QMessageBox::No : QMessageBox::Ok, owner());
  const int answer = box.exec();
  return answer == QMessageBox::Yes || answer == QMessageBox::Ok;
}

QString lastErrorText() {
  const QString kind = translated(QString::fromUtf8(vnkErrorText(vnkErrorCode())));
  const QString message = QString::fromStdString(vnkErrorMessage());
  return message.isEmpty() ? kind : kind + QStringLiteral(": ") + message;
}

void showErrorMessage(const QString& text) {
  if (vnkErrorCode() != VNK_CANCEL) {
    QMessageBox box(QMessageBox::Critical, translated("Dovra"), text, QMessageBox::Ok, owner());
    box.setInformativeText(lastErrorText());
    box.exec();
  }
  vnkErrorClear();
}
