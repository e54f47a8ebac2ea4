#include "utils/desktop.h"

#include <QApplication>
#include <QDeadlineTimer>
#include <QElapsedTimer>
#include <QProcess>
#include <QTimer>
#include <QUrl>
#include <memory>

#include "global/vnkerror.h"
#include "platform/busy.h"
#include "platform/resource.h"
#include "utils/msgbox.h"
#include "utils/progress.h"

// The answer of another program may come while a page is drawn or a long job runs. These keep all input for later, so
// that nobody could close a message.
static void tellWhenFree(const QString& text) {
  constexpr int kLater = 100;  // milliseconds
  if (!CBusyScope::busy()) return void(showMessage(text));
  QTimer::singleShot(kLater, qApp, [text] { tellWhenFree(text); });
}

// Some browsers keep the helper until they are closed, and may end as they like. It has no parent, for that would take
// them along when this program ends.
void OpenOnDesktop(const QUrl& address, const QString& refused) {
  constexpr int kSoon = 15'000;  // milliseconds
  auto* helper = new QProcess;
  QElapsedTimer begun;
  begun.start();
  QObject::connect(helper, &QProcess::finished, helper, [=](int code) {
    helper->deleteLater();
    if (code != 0 && begun.elapsed() < kSoon) tellWhenFree(refused);
  });
  QObject::connect(helper, &QProcess::errorOccurred, helper, [=](QProcess::ProcessError error) {
    if (error != QProcess::FailedToStart) return;
    helper->deleteLater();
    tellWhenFree(refused);
  });
  helper->start(QStringLiteral("xdg-open"), {address.toString(QUrl::FullyEncoded)});
}

// Mail programs that stay open are left alone: then the message is on the screen.
int BeginMail(QWidget* window, const QStringList& arguments) {
  constexpr int kPatience = 10'000, kTick = 50;  // milliseconds
  constexpr int kNoneFound = 3;                  // as xdg-email answers
  auto mail = std::make_unique<QProcess>();
  mail->start(QStringLiteral("xdg-email"), arguments);
  const auto none = [] { return vnkErrorSet(VNK_SYSTEM, "There is no mail program that could be asked"); };
  if (!mail->waitForStarted()) return none();
  CProgressDialog dialog(translated("Sending..."), window);
  const QDeadlineTimer patience(kPatience);
  while (mail->state() != QProcess::NotRunning && !patience.hasExpired() && !dialog.progress().PollStep())
    mail->waitForFinished(kTick);
  if (mail->state() == QProcess::NotRunning) {
    if (mail->exitCode() == kNoneFound) return none();
    return mail->exitCode() == 0 ? 0 : vnkErrorSet(VNK_SYSTEM, "The mail program did not take the message");
  }
  QProcess* open = mail.release();
  QObject::connect(open, &QProcess::finished, open, [open, none](int code) {
    open->deleteLater();
    if (code != kNoneFound) return;  // it was asked for long on a busy machine
    const VNKErrorGuard guard;
    none();
    tellWhenFree(lastErrorText());
  });
  return 0;
}
