/*
 * Holds the one settings store, which profile() makes under a default name unless SetRegistryKey()
 * came first.
 */
#include "platform/profile.h"

#include <memory>

namespace {

std::unique_ptr<QSettings>& settings() {
  static std::unique_ptr<QSettings> store;
  return store;
}

}  // namespace

// Replaces and destroys an earlier store, so no reference from profile() may be kept across this
// call.
void SetRegistryKey(const QString& company, const QString& product) {
  settings() = std::make_unique<QSettings>(QSettings::IniFormat, QSettings::UserScope, company, product);
}

QSettings& profile() {
  if (!settings()) SetRegistryKey(QStringLiteral("Dovra"), QStringLiteral("Dovra"));
  return *settings();
}
