// Qt does not know them. An X server is asked through the library that Qt's own connection to it has loaded already;
// elsewhere the lamps of the keyboard say it.
#include "platform/lockkeys.h"

#include <QDir>
#include <QFile>
#include <QGuiApplication>
#include <QLibrary>

namespace {

constexpr unsigned kCoreKeyboard = 0x100;
enum Indicator : unsigned { Caps = 1, Num = 2, Scroll = 4 };

std::optional<LockKeys> fromServer() {
  using GetState = int(void* display, unsigned device, unsigned* state);
  const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
  if (!x11 || !x11->display()) return {};
  static auto* getState = reinterpret_cast<GetState*>(QLibrary::resolve("X11", 6, "XkbGetIndicatorState"));
  unsigned state = 0;
  if (!getState || getState(x11->display(), kCoreKeyboard, &state) != 0) return {};
  return LockKeys{(state & Caps) != 0, (state & Num) != 0, (state & Scroll) != 0};
}

std::optional<LockKeys> fromLamps() {
  const QDir lamps("/sys/class/leds");
  bool known = false;
  const auto lit = [&](const char* key) {
    bool on = false;
    for (const QString& lamp : lamps.entryList({QStringLiteral("*::") + key})) {
      QFile file(lamps.filePath(lamp + QStringLiteral("/brightness")));
      if (!file.open(QIODevice::ReadOnly)) continue;
      known = true;
      on |= file.readAll().trimmed() != "0";
    }
    return on;
  };
  const LockKeys keys{lit("capslock"), lit("numlock"), lit("scrolllock")};
  return known ? std::optional(keys) : std::nullopt;
}

}  // namespace

std::optional<LockKeys> readLockKeys() {
  const std::optional<LockKeys> keys = fromServer();
  return keys ? keys : fromLamps();
}
