#include "sevo/shell/openwindows.h"

#include <QCryptographicHash>
#include <QFileInfo>
#include <QLocalSocket>
#include <QStandardPaths>

#include "global/vnkhold.h"

namespace {

constexpr int kPatience = 1000;  // milliseconds: a window that is busy for longer is not waited for
constexpr char kToken[] = "XDG_ACTIVATION_TOKEN";

// In a folder that only the user himself can enter. Empty where there is no such folder, or no such file.
QString addressOf(const QString& path) {
  const QString folder = QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation);
  const QString file = QFileInfo(path).canonicalFilePath();
  if (folder.isEmpty() || file.isEmpty()) return {};
  const QByteArray name = QCryptographicHash::hash(file.toUtf8(), QCryptographicHash::Sha256).toHex().left(32);
  return folder + QStringLiteral("/dovra-") + QString::fromLatin1(name);
}

}  // namespace

// The desktop lets a window come to the front only for somebody who was given a token by it.
bool ShowWindowWith(const QString& path) {
  if (!vnkIsMarkedOpen(path.toStdString())) return false;
  QLocalSocket window;
  window.connectToServer(addressOf(path));
  if (!window.waitForConnected(kPatience)) return false;
  window.write(qgetenv(kToken) + '\n');
  return window.waitForReadyRead(kPatience);
}

void OpenWindow::SetDocument(const QString& path) {
  if (path == path_) return;
  path_ = path;
  server_.reset();
  const QString address = path.isEmpty() ? QString() : addressOf(path);
  if (address.isEmpty()) return;
  server_ = std::make_unique<QLocalServer>();
  server_->setSocketOptions(QLocalServer::UserAccessOption);
  if (!server_->listen(address)) {  // what a process left behind that broke off, unless it answers
    QLocalSocket other;
    other.connectToServer(address);
    if (other.waitForConnected(kPatience)) return server_.reset();
    QLocalServer::removeServer(address);
    server_->listen(address);
  }
  QObject::connect(server_.get(), &QLocalServer::newConnection, server_.get(), [this] {
    QLocalSocket* asking = server_->nextPendingConnection();
    QObject::connect(asking, &QLocalSocket::disconnected, asking, &QObject::deleteLater);
    const auto answer = [this, asking] {
      if (!asking->canReadLine()) return;
      if (const QByteArray token = asking->readLine().trimmed(); !token.isEmpty()) qputenv(kToken, token);
      asking->write("shown\n");
      asking->flush();
      show_();
    };
    QObject::connect(asking, &QLocalSocket::readyRead, asking, answer);
    answer();
  });
}
