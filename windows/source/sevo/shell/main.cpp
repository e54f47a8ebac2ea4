/*
 * Starts the program: answers switches that need no window, sets up the application, opens what
 * the command line names and runs the event loop. When ShowWindowWith takes care of a plain file,
 * this process ends before InitInstance.
 */
#include <QApplication>
#include <QTextStream>
#include <QTimer>
#include <chrono>

#include "dkd/font/dkinstalledfonts.h"
#include "global/vnkutils.h"
#include "platform/icons.h"
#include "sevo/shell/app.h"
#include "sevo/shell/commandline.h"
#include "sevo/shell/openwindows.h"
#include "utils/appservices.h"

int main(int argc, char** argv) {
  // Comes before QApplication exists, so it works without a display.
  if (const QString answer = AnswerCommandLine(argc, argv); !answer.isEmpty()) {
    QTextStream(stdout) << answer;
    return 0;
  }
  vnkKeepMemory();
  // Qt wants this policy set before the application object is made.
  QApplication::setHighDpiScaleFactorRoundingPolicy(Qt::HighDpiScaleFactorRoundingPolicy::PassThrough);
  QApplication application(argc, argv);
  QApplication::setApplicationName(kProductName);
  QApplication::setDesktopFileName("dovra");
  CTalvekSevoApp app(DOVRA_EDITION);
  applyLooks(GetChosenLooks());
  QApplication::setWindowIcon(themedIcon("dovra"));

  CSevoCommandLineInfo commandLine;
  commandLine.ParseCommandLine(application.arguments().mid(1));
  if (commandLine.IsPlainFile() && ShowWindowWith(commandLine.files[0])) return 0;
  if (!app.InitInstance(commandLine)) return 1;
  constexpr auto kStarted = std::chrono::seconds(1);
  QTimer::singleShot(kStarted, [] {  // for what is opened next; the start itself has no time for it
    vnkReadyMemory();
    dkGetInstalledFontList();
  });
  const int result = QApplication::exec();
  app.ExitInstance();
  return result;
}
