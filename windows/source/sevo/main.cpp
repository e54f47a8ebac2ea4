/*
 * Sets up the Qt application with its name and looks, parses the arguments, and runs the event
 * loop between InitInstance and ExitInstance. A failed InitInstance ends the process with 1.
 */
#include <QApplication>

#include "platform/icons.h"
#include "sevo/app.h"
#include "sevo/appservices.h"
#include "sevo/commandline.h"

int main(int argc, char** argv) {
  // Qt wants this before the application object exists.
  QApplication::setHighDpiScaleFactorRoundingPolicy(Qt::HighDpiScaleFactorRoundingPolicy::PassThrough);
  QApplication application(argc, argv);
  QApplication::setApplicationName("Dovra");
  QApplication::setDesktopFileName("dovra");
  applyLooks(GetChosenLooks());
  QApplication::setWindowIcon(themedIcon("dovra"));

  CSevoCommandLineInfo commandLine;
  commandLine.ParseCommandLine(application.arguments().mid(1));
  CTalvekSevoApp app;
  if (!app.InitInstance(commandLine)) return 1;
  const int result = QApplication::exec();
  app.ExitInstance();
  return result;
}
