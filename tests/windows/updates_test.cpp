// What the program hears from the server of its edition, and sends there.
#include <QDir>
#include <QElapsedTimer>
#include <QPlainTextEdit>
#include <QTest>

#include "commandnames.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkhttp.h"
#include "global/vnkprogress.h"
#include "platform/profile.h"
#include "sevo/document/restrictions.h"
#include "sevo/shell/updates.h"
#include "tests/support/qtapplication.h"
#include "tests/windows/editorwindow.h"
#include "tests/windows/webserver.h"

namespace {

// Each test points the program at a server by loading restrictions with that server's address,
// runs a command, and then checks the request that arrived, the dialog that opened or the page
// handed to the browser. The restrictions are shared by the whole process, so a test has to
// configure before it runs a command.
class Updates : public EditorWindow {
 protected:
  // Restrictions outlast the window, so an empty setup is loaded here; otherwise the addresses of
  // one test would still hold in the next.
  void TearDown() override {
    EditorWindow::TearDown();
    EXPECT_EQ(GetRestrictions().LoadRestrictions(folder().write("product.xml", "<DovraSetup></DovraSetup>")), 0);
  }
  // The elements go into the XML as they are, so callers escape special characters themselves. A
  // failed assertion leaves only this helper, and the test goes on.
  void configure(const std::string& elements) {
    ASSERT_EQ(
        GetRestrictions().LoadRestrictions(folder().write("product.xml", "<DovraSetup>" + elements + "</DovraSetup>")),
        0);
  }
  // The action is updated first, since its visibility may still date from before the last
  // configure.
  bool isSeen(int command) {
    CommandRouter::get().Update(*CommandRouter::get().Action(command));
    return CommandRouter::get().Action(command)->isVisible();
  }
};

}  // namespace

TEST_F(Updates, OnlyHigherNumbersAreNewVersions) {
  // A higher number is not enough: "2.0 for free" yields nothing because of the words after it.
  for (const char* reply : {"OK", "", "0.9", "1.0.0", "<html>2.0</html>", "2.0 for free", "-3"})
    EXPECT_EQ(UpdateCheck::GetNewer(reply).toStdString(), "") << reply;
  // What counts is the part before the first colon, without surrounding blanks, so "3.1:beta"
  // gives "3.1".
  for (const char* reply : {"1.0.1", "2", " 10.1.3 \n", "3.1:beta"})
    EXPECT_EQ(UpdateCheck::GetNewer(reply), QString(reply).section(':', 0, 0).trimmed());
}

TEST_F(Updates, HelpComesFromTheWebWhileThatAnswers) {
  // Stands for the browser: it notes what it is to open.
  const std::string note = folder().file("opened.txt");
  // The script writes under another name and then renames, so the polling reader cannot catch a
  // half-written note.
  const QString browser = QString::fromStdString(folder().write(
      "xdg-open", "#!/bin/sh\nprintf %s \"$1\" > '" + note + ".new' && mv '" + note + ".new' '" + note + "'"));
  ASSERT_TRUE(QFile::setPermissions(browser, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner));
  const QByteArray path = qgetenv("PATH");
  qputenv("PATH", QFileInfo(browser).path().toUtf8() + ':' + path);
  const auto opened = [&] {
    std::string page;
    EXPECT_TRUE(run(Cmd::UserManual));
    EXPECT_TRUE(QTest::qWaitFor([&] { return vnkReadFile(note, page) == 0; }));
    // Without this the next call would read the page of the previous one.
    vnkUnlink(note);
    return QString::fromStdString(page);
  };
  WebServer server;
  configure("<URL>" + server.address() + "</URL>");
  EXPECT_TRUE(opened().startsWith(QString::fromStdString(server.address())));
  server.answer = WebServer::Refuses;
  EXPECT_TRUE(opened().startsWith("file:///"));
  server.answer = WebServer::Hangs;
  EXPECT_TRUE(opened().startsWith("file:///"));
  configure("");
  EXPECT_TRUE(opened().startsWith("file:///"));
  qputenv("PATH", path);
}

TEST_F(Updates, TheServerIsAskedAndTheUserAnswers) {
  configure("");
  EXPECT_FALSE(isSeen(Cmd::CheckForUpdates) || isSeen(Cmd::Suggestions)) << "there is nobody to ask";
  WebServer server;
  configure("<CheckForUpgradeURL>" + server.address() + "</CheckForUpgradeURL>");
  ASSERT_TRUE(isSeen(Cmd::CheckForUpdates));
  QString said;
  // Only message boxes change the text, so after another kind of dialog it would still hold the
  // previous one.
  const auto read = [&](QDialog& dialog) {
    if (const auto* message = qobject_cast<QMessageBox*>(&dialog)) said = message->text();
    dialog.done(QMessageBox::Ok);
  };
  answering({read}, [&] { EXPECT_TRUE(run(Cmd::CheckForUpdates)); });
  EXPECT_EQ(said.toStdString(), "You have the latest version of the software.");
  // The blank line ends the HTTP headers, so this pins the first fields of the body.
  EXPECT_TRUE(server.got.contains("\r\n\r\nmajor=1&minor=0&build=0&product=Dovra&plang=")) << server.got.toStdString();
  EXPECT_TRUE(server.got.endsWith("&platform=Linux&featureLevel=0&buildTxt=Unknown&lang=en"));
  EXPECT_FALSE(server.got.contains("Mozilla")) << "it is no browser";
  server.answer = WebServer::Refuses;
  answering({read}, [&] { EXPECT_TRUE(run(Cmd::CheckForUpdates)); });
  EXPECT_TRUE(said.startsWith("Nobody could be asked")) << said.toStdString();
  server.answer = WebServer::Takes;
  server.reply = "7.5";
  const auto skip = [](QDialog& dialog) { dialog.findChild<QAbstractButton*>("choice603")->click(); };
  answering({skip}, [&] { EXPECT_TRUE(run(Cmd::CheckForUpdates)); });
  // The skipped version is remembered by its number, as the server sent it.
  EXPECT_EQ(profile().value("Update/Ignore"), "7.5");
  configure("<CheckForUpgradeURL>http://example.org/new</CheckForUpgradeURL>");
  EXPECT_FALSE(isSeen(Cmd::CheckForUpdates)) << "others could answer";
}

TEST_F(Updates, AnInstallationIsReportedOnce) {
  // With this mark in the profile the report would count as already made.
  profile().remove("FirstBoot/Notified");
  WebServer server;
  configure("<InstallationURL>" + server.address() +
            "</InstallationURL><InstallationType>trial &amp; test</InstallationType>");
  UpdateCheck updates(frame());
  updates.ReportInstallation();
  EXPECT_TRUE(QTest::qWaitFor([&] { return !server.got.isEmpty(); }));
  EXPECT_TRUE(server.got.startsWith("GET /form?version=1.0.0&build=Unknown&product=Dovra&plang="))
      << server.got.toStdString();
  // The XML entity is read as a plain ampersand and then sent as %26, so it cannot split the
  // query.
  EXPECT_TRUE(server.got.contains("&type=trial%20%26%20test&platform=Linux&mac="));
  EXPECT_FALSE(server.got.contains(QSysInfo::machineUniqueId()));
  // Emptied so that the wait below can only be ended by a second request.
  server.got.clear();
  updates.ReportInstallation();
  EXPECT_FALSE(QTest::qWaitFor([&] { return !server.got.isEmpty(); }, 200));
}

TEST_F(Updates, SuggestionsAreSent) {
  WebServer server;
  configure("<SuggestionsURL>" + server.address() + "</SuggestionsURL>");
  const auto write = [](QDialog& dialog) {
    // With no text there is nothing to send, so the button starts disabled.
    EXPECT_FALSE(dialog.findChild<QAbstractButton*>("ok")->isEnabled());
    dialog.findChild<QPlainTextEdit*>("text")->setPlainText("More & better");
    dialog.accept();
  };
  answering({write}, [&] { EXPECT_TRUE(run(Cmd::Suggestions)); });
  EXPECT_TRUE(server.got.contains("Suggestion=More%20%26%20better&email=&Product=Dovra")) << server.got.toStdString();
}

// The window is alive meanwhile, so the server here is, too.
TEST(Downloads, StopAtOnceAndLeaveWhatWasThere) {
  startApplication();
  const TempFolder folder;
  const std::string path = folder.write("manual.pdf", "old");
  WebServer server;
  // Large enough that the transfer is still running when it is cancelled.
  server.reply = QByteArray(50'000'000, 'x');
  QElapsedTimer stopped;
  bool stops = true;
  std::string said;
  VNKProgress progress;
  progress.SetCallbacks({[&](int, const std::string& text) { said = text; },
                         {},
                         [&] {
                           // The server needs the event loop of this thread, which the download
                           // keeps busy; without this it could not answer.
                           QCoreApplication::processEvents();
                           // Cancelling waits for the first progress text, so the transfer is
                           // known to have begun.
                           if (!stops || said.empty()) return false;
                           // Started at the first yes only, so the time checked below runs from
                           // there until the download returns.
                           if (!stopped.isValid()) stopped.start();
                           return true;
                         }});
  EXPECT_EQ(vnkHttpDownload({.address = server.address()}, path, &progress), VNK_CANCEL);
  EXPECT_LT(stopped.elapsed(), 200);
  EXPECT_TRUE(said.ends_with("of 50.0 MB from 127.0.0.1:" + std::to_string(server.serverPort()))) << said;
  EXPECT_EQ(readWholeFile(path), "old");
  // Hidden files count too, so a partial download left beside the old file would show.
  EXPECT_EQ(QDir(QString::fromStdString(folder.file(""))).entryList(QDir::Files | QDir::Hidden).size(), 1);

  stops = false;
  // The same progress object was cancelled above and is used again.
  progress.Reset();
  server.answer = WebServer::BreaksOff;
  EXPECT_NE(vnkHttpDownload({.address = server.address()}, path, &progress), 0);
  EXPECT_EQ(readWholeFile(path), "old");
  server.answer = WebServer::Takes;
  // Only a complete transfer replaces the file: the three old bytes survived both the cancelled
  // and the broken one.
  ASSERT_EQ(vnkHttpDownload({.address = server.address()}, path, &progress), 0);
  EXPECT_EQ(readWholeFile(path).size(), 50'000'000);
}
