#include "utils/appservices.h"

#include <pwd.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>
#include <QStandardPaths>

#include "platform/profile.h"

namespace {
QString productName = QString::fromLatin1(kProductName), applicationTitle = productName;
}

const QString& GetProductName() {
  return productName;
}

void SetProductName(const QString& name) {
  productName = applicationTitle = name;
}

const QString& GetApplicationTitle() {
  return applicationTitle;
}

void SetApplicationTitle(const QString& title) {
  applicationTitle = title;
}

std::string GetProgramFolder() {
  return QCoreApplication::applicationDirPath().toStdString();
}

std::string GetDataFolder() {
  static const QString installed = QDir::cleanPath(QCoreApplication::applicationDirPath() + "/../share/dovra");
  static const bool isInstalled = QFileInfo(installed).isDir();
  return isInstalled ? installed.toStdString() : GetProgramFolder();
}

std::string GetUserDataFolder() {
  const QString major = QString::fromLatin1(kProductVersion).section(u'.', 0, 0);
  const QString folder =
      QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + u'/' + productName + major;
  QDir().mkpath(folder);
  return folder.toStdString();
}

QString getUserName() {
  const QString stored = profile().value("GeneralInfo/UserName").toString();
  if (!stored.isEmpty()) return stored;
  const passwd* account = getpwuid(getuid());
  if (!account) return {};
  const QString fullName = QString::fromUtf8(account->pw_gecos).section(u',', 0, 0).trimmed();
  return fullName.isEmpty() ? QString::fromUtf8(account->pw_name) : fullName;
}

void setUserName(const QString& name) {
  profile().setValue("GeneralInfo/UserName", name);
}

Looks GetChosenLooks() {
  const int stored = profile().value("DovraPrefs/ApplicationLook").toInt();
  return stored == 1 ? Looks::Light : stored == 2 ? Looks::Dark : Looks::Desktop;
}

void SetChosenLooks(Looks looks) {
  profile().setValue("DovraPrefs/ApplicationLook", static_cast<int>(looks));
  applyLooks(looks);
}

QString GetDialogStartFolder() {
  const QString documents = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
  for (const QString& folder : {profile().value("GeneralInfo/LastFolder").toString(), documents}) {
    if (QFileInfo(folder).isDir()) return folder;
  }
  return QDir::homePath();
}

void SetDialogStartFolder(const QString& path) {
  const QFileInfo info(path);
  profile().setValue("GeneralInfo/LastFolder", info.isDir() ? info.absoluteFilePath() : info.absolutePath());
}
