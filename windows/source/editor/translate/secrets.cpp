/*
 * Keeps secrets in the desktop's store by running secret-tool, one process for each request. An
 * entry is found by its attributes, so storing, looking up and clearing have to pass the same
 * ones. The calling thread waits for the tool, with a time limit on each wait.
 */
#include "editor/translate/secrets.h"

#include <QProcess>
#include <QStandardPaths>

namespace {

const QString kTool = QStringLiteral("secret-tool");
constexpr int kPatience = 5000;  // milliseconds

QStringList attributes(const QString& name) {
  return {"application", "dovra", "name", name};
}

// The secret itself goes by its input, where no other program sees it.
bool run(const QStringList& arguments, const QString& input, QString* output) {
  QProcess tool;
  tool.start(kTool, arguments);
  if (!tool.waitForStarted(kPatience)) return false;
  tool.write(input.toUtf8());
  tool.closeWriteChannel();
  if (!tool.waitForFinished(kPatience)) {
    // A QProcess shouldn't be destroyed while its program runs, so the tool is killed and waited
    // for first.
    tool.kill();
    tool.waitForFinished(kPatience);
    return false;
  }
  if (output) *output = QString::fromUtf8(tool.readAllStandardOutput());
  return tool.exitStatus() == QProcess::NormalExit && tool.exitCode() == 0;
}

}  // namespace

bool CanKeepSecrets() {
  return !QStandardPaths::findExecutable(kTool).isEmpty() && qEnvironmentVariableIsSet("DBUS_SESSION_BUS_ADDRESS");
}

QString ReadSecret(const QString& name) {
  QString secret;
  // A failed lookup and a missing entry look alike to the caller: both give an empty string.
  return CanKeepSecrets() && run(QStringList{"lookup"} + attributes(name), {}, &secret) ? secret : QString();
}

bool StoreSecret(const QString& name, const QString& secret) {
  if (!CanKeepSecrets()) return false;
  if (secret.isEmpty()) return run(QStringList{"clear"} + attributes(name), {}, nullptr);
  return run(QStringList{"store", "--label=Dovra: " + name} + attributes(name), secret, nullptr);
}
