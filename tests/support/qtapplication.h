// One QApplication for all tests of a program, without a display and away from the user's own settings. It has two
// screens side by side, a small one and a large one. With DOVRA_SCREEN=:N the tests run on that display instead, see
// tests/windows/on-screen.
#pragma once

#include <QApplication>

#include "tests/support/tempfolder.h"

inline void startApplication() {
  if (qApp) return;
  static const TempFolder home;
  // Their names give their order.
  const std::string screens = home.write("screens.json", R"({"screens": [
      {"name": "first", "x": 0, "y": 0, "width": 800, "height": 800, "logicalDpi": 96, "logicalBaseDpi": 96, "dpr": 1},
      {"name": "second", "x": 800, "y": 0, "width": 1600, "height": 1200, "logicalDpi": 96, "logicalBaseDpi": 96,
       "dpr": 1}]})");
  const QByteArray display = qgetenv("DOVRA_SCREEN");
  qputenv("QT_QPA_PLATFORM", display.isEmpty() ? ("offscreen:configfile=" + screens).c_str() : "xcb");
  if (!display.isEmpty()) qputenv("DISPLAY", display);
  for (const char* name : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_STATE_HOME", "XDG_CACHE_HOME", "HOME"})
    qputenv(name, home.path().c_str());
  static int argc = 1;
  static char name[] = "tests";
  static char* argv[] = {name, nullptr};
  new QApplication(argc, argv);
}
