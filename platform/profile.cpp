#include "platform/profile.h"

QSettings& profile() {
  static QSettings settings(QSettings::IniFormat, QSettings::UserScope, QStringLiteral("Dovra"),
                            QStringLiteral("Dovra"));
  return settings;
}
