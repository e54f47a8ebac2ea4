// The window layer, without a display: forms that exchange values, commands that find their way.
#include <gtest/gtest.h>

#include <QAbstractButton>

#include "platform/busy.h"
#include "platform/command.h"
#include "platform/dialog.h"
#include "platform/profile.h"
#include "platform/style.h"
#include "platform/windowplace.h"
#include "tests/support/qtapplication.h"
#include "tests/support/tempfolder.h"

namespace {

class PlatformTest : public testing::Test {
 protected:
  // Runs once, before the first test of this suite, because Qt allows no widget without an
  // application object.
  static void SetUpTestSuite() {
    startApplication();

    applyLooks(Looks::Dark);
  }
};

class SampleTarget : public CCmdTarget {
 public:
  SampleTarget() {
    Command(1, &SampleTarget::OnFirst, &SampleTarget::OnUpdateFirst);
    CommandRange(10, 19, &SampleTarget::OnRange);
    // 12 is also in the range bound just before, so this binding must lose: OnRange gets the
    // command, not OnFirst.
    Command(12, &SampleTarget::OnFirst);
  }
  void OnFirst() { ++first; }
  void OnUpdateFirst(CCmdUI& ui) { ui.Enable(allow); }
  void OnRange(int id) { last = id; }
  int first = 0, last = 0;
  bool allow = true;
};

}  // namespace

TEST_F(PlatformTest, CommandsGoToTheNearestTargetThroughGateAndUpdate) {
  SampleTarget near, far;
  auto& router = CommandRouter::get();
  bool gated = false;
  // The order of the route decides: near comes first and takes the command, and far is not
  // reached.
  router.SetRoute([&] { return std::vector<CCmdTarget*>{&near, &far}; });
  router.SetGate([&](int id) { return gated && id == 1 ? CommandGate::Greyed : CommandGate::Open; });
  EXPECT_TRUE(router.Run(1));
  EXPECT_EQ(near.first, 1);
  EXPECT_EQ(far.first, 0);
  EXPECT_TRUE(router.Run(12));
  EXPECT_EQ(near.last, 12) << "the binding made first wins";
  gated = true;
  EXPECT_FALSE(router.Run(1));
  // No target has bound 99, so there is nothing to run.
  EXPECT_FALSE(router.Run(99));
  // Still 1, so neither command 12 nor the greyed command 1 has come to OnFirst.
  EXPECT_EQ(near.first, 1);
  // The router is shared and outlives this test, while both functions refer to local variables.
  // They must be taken out before those are gone.
  router.SetRoute({});
  router.SetGate({});
}

TEST_F(PlatformTest, TipsTellTheKeyThatACommandHas) {
  const TempFolder folder;
  const std::string commands = "1 - Ctrl+1 \"&First...\"\n2 - Ctrl+2 \"Second\"\n";
  // Stored before Load, so that the missing key is already known when the commands are read.
  profile().setValue("Keyboard/1", "");  // its key was taken away
  CommandRouter& router = CommandRouter::get();
  router.Load(QString::fromStdString(folder.write("commands.txt", commands)));
  // The tip is the caption without its "&" and its dots; the key follows in brackets only where
  // there is one.
  EXPECT_EQ(router.Action(1)->toolTip(), "First");
  EXPECT_TRUE(router.Action(1)->shortcuts().isEmpty());
  EXPECT_EQ(router.Action(2)->toolTip(), "Second (Ctrl+2)");
  // Brings back the key from the file, in spite of the empty one in the profile.
  router.ResetKeys();
  EXPECT_EQ(router.Action(1)->toolTip(), "First (Ctrl+1)");
}

TEST_F(PlatformTest, ABusyScopeTakesInputFromAllOtherWindows) {
  QWidget working, other;
  // Declared after their windows and so destroyed before them. A window deletes the children it
  // still has, which must not happen to objects on the stack.
  QLineEdit inside(&working), outside(&other);
  working.show();
  other.show();
  {
    CBusyScope busy(working);
    QKeyEvent key(QEvent::KeyPress, Qt::Key_A, Qt::NoModifier, "a");
    // Sent straight to the field, without focus or a display, but still past the application's
    // event filters.
    QCoreApplication::sendEvent(&outside, &key);
    QCoreApplication::sendEvent(&inside, &key);
    EXPECT_EQ(outside.text(), "");
    EXPECT_EQ(inside.text(), "a");
    // Poll says whether the work should stop: not yet here, but after Escape it does.
    EXPECT_FALSE(busy.Poll());
    QKeyEvent escape(QEvent::KeyPress, Qt::Key_Escape, Qt::NoModifier);
    QCoreApplication::sendEvent(&inside, &escape);
    EXPECT_TRUE(busy.Poll());
    EXPECT_TRUE(CBusyScope::busy());
  }
  EXPECT_FALSE(CBusyScope::busy());
}

// Dialogs that are made with another one, to be asked later, have the whole alphabet for themselves.
TEST_F(PlatformTest, ADialogKeepsItsLettersWhateverItsOwnDialogsHave) {
  CDialog outer("HeaderMargins");
  // Both come from the same form and want the same letters. If a child shared its parent's
  // alphabet, one of them would have to do without "v" and "s".
  CDialog inner("HeaderMargins", &outer);
  const auto captions = [](const CDialog& dialog) {
    QStringList all;
    for (const char* control : {"tied", "reset"}) all << dialog.Item<QAbstractButton>(control)->text();
    return all.join('|').toStdString();
  };
  inner.show();
  outer.show();
  EXPECT_EQ(captions(outer), "Tie &values together|Re&set");
  EXPECT_EQ(captions(inner), "Tie &values together|Re&set");
}

// Refused signs would leave their digits behind: 15 for "1,5".
TEST_F(PlatformTest, NumbersAreTakenAsTheyAreMeantWithACommaOrAPoint) {
  struct {
    QLocale::Language language;
    const char *field, *typed;
    // The comma of "1,5" is a decimal one, but "1,000" means a thousand. "divisions" takes whole
    // numbers, so 1.5 becomes 2 and 7,2 becomes 7, and 99999 is held to 1000.
    double value;
  } const cases[] = {{QLocale::English, "spacing", "1,5", 1.5},      {QLocale::English, "spacing", "9.96", 9.96},
                     {QLocale::German, "spacing", "1.5", 1.5},       {QLocale::German, "spacing", "0,25", 0.25},
                     {QLocale::English, "divisions", "1.5", 2},      {QLocale::German, "divisions", "7,2", 7},
                     {QLocale::English, "divisions", "99999", 1000}, {QLocale::English, "divisions", "1,000", 1000}};
  for (const auto& each : cases) {
    // Set before the dialog is made, because widgets take up the default locale when they are
    // constructed.
    QLocale::setDefault(each.language);
    CDialog dialog("GridSpacing");
    dialog.show();
    auto* field = dialog.Item<QDoubleSpinBox>(each.field);
    field->selectAll();
    // One key at a time, as somebody types, so the field also has to accept unfinished input such
    // as "1,".
    for (const char* c = each.typed; *c; ++c) {
      QKeyEvent key(QEvent::KeyPress, 0, Qt::NoModifier, QString(QLatin1Char(*c)));
      QApplication::sendEvent(field, &key);
    }
    dialog.Check();
    EXPECT_EQ(field->value(), each.value) << each.typed << " in " << each.field << ", language " << each.language;
  }
  // The default holds for the whole process and would otherwise reach later tests.
  QLocale::setDefault(QLocale::English);
}

TEST_F(PlatformTest, AWindowThatGaveWayComesBack) {
  QWidget main;
  main.setGeometry(50, 50, 700, 500);
  main.show();
  // Opens a window, moves it by frame and stores its place, but returns where it was put before
  // that move. The window is gone afterwards, so the next call knows only what was stored under
  // "Sample".
  const auto open = [&main](const QRect& subject, QPoint frame) {
    QDialog window(&main);
    window.resize(150, 100);
    placeWindow(window, "Sample", subject);
    const QPoint given = window.geometry().topLeft();
    window.setGeometry(QRect(given + frame, window.size()));  // by the window manager, or by somebody
    keepWindowPlace(window, "Sample");
    return given;
  };
  const QPoint usual = open({}, {});
  // The subject lies right where the window would open, so it must give way. The next call expects
  // the usual place again: neither the detour nor the small shift by (5, 25) may be remembered.
  EXPECT_NE(open(QRect(usual, QSize(100, 100)), {5, 25}), usual);
  EXPECT_EQ(open({}, {}), usual);
  // Nothing is in the way this time, so a shift of 100 is somebody's wish and is kept.
  open({}, {100, 0});
  EXPECT_EQ(open({}, {}), usual + QPoint(100, 0)) << "moved by hand";
}

TEST_F(PlatformTest, ALongMenuFitsTheScreen) {
  QMenu menu;
  CAppStyle style;
  menu.setStyle(&style);
  const int room = menu.screen()->availableGeometry().height();
  const auto height = [&menu] { return menu.sizeHint().height(); };
  menu.addAction("One");
  menu.addAction("Two");
  // The loop below adds entries until one column would be higher than the screen: with room for
  // 600 and entries of 25, it stops at 25 of them.
  const int entry = menu.actionGeometry(menu.actions().back()).height();
  while (menu.actions().size() * entry <= room) menu.addAction("More");
  EXPECT_LT(height(), room);
  // Two equal columns would be only about half as high as the screen, so the first has to be
  // filled before another is begun.
  EXPECT_GT(height(), room * 3 / 4) << "no lower than they must be";
}
