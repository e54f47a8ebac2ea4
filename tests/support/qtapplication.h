// One QApplication for all tests of a program, without a display and away from the user's own settings.
#pragma once

#include <QApplication>

#include "tests/support/tempfolder.h"

inline void startApplication() {
  if (qApp) return;
  static const TempFolder home;
  qputenv("QT_QPA_PLATFORM", "offscreen");
  for (const char* name : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_STATE_HOME", "XDG_CACHE_HOME", "HOME"})
    qputenv(name, home.path().c_str());
  static int argc = 1;
  static char name[] = "tests";
  static char* argv[] = {name, nullptr};
  new QApplication(argc, argv);
}
