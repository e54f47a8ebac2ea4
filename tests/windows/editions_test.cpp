// Editions for other firms: what their library changes in the window.
#include <QDockWidget>
#include <QMenuBar>
#include <QProxyStyle>
#include <QTest>
#include <QToolBar>

#include "commandnames.h"
#include "sevo/shell/commandline.h"
#include "sevo/shell/oemdll.h"
#include "tests/windows/editorwindow.h"

class Editions : public EditorWindow {};

TEST_F(Editions, TheLibraryOfAnEditionNamesItAndAddsItsMenusAndBars) {
  // SetUp has already started the plain program; this replaces it with the edition.
  startEdition("Sample");
  EXPECT_EQ(frame().windowTitle(), "Sample Editor (trial)");
  EXPECT_TRUE(qobject_cast<QProxyStyle*>(QApplication::style())->baseStyle()->property("sample").toBool());
  EXPECT_TRUE(frame().findChild<QToolBar*>("SampleBar"));
  const auto* pages = frame().findChild<QDockWidget*>("Thumbnails")->findChild<QToolBar*>();
  ASSERT_TRUE(pages);
  EXPECT_EQ(pages->actions().size(), 7);
  EXPECT_FALSE(pages->actions().contains(nullptr));
  EXPECT_TRUE(frame().property("sampleStarted").toBool());
  QAction* menu = frame().menuBar()->actions().constLast();
  ASSERT_EQ(menu->text(), "&Sample");
  // The command leaves its result in a property of the frame, where the test can read it.
  menu->menu()->actions().at(1)->trigger();
  EXPECT_EQ(frame().property("sampleCommand").toString(), "1 en") << "without a document too";

  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("edition.pdf", 1))));
  EXPECT_FALSE(frame().Bar("StdBar")->isHidden());
  EXPECT_TRUE(frame().Bar("TextFormatBar")->isHidden());
  EXPECT_TRUE(frame().Bar("PagesBar")->isHidden()) << "no row has it";
  // Equal y means that both bars share a row; the smaller x puts ToolBar to the left of StdBar.
  EXPECT_EQ(frame().Bar("ToolBar")->y(), frame().Bar("StdBar")->y());
  EXPECT_LT(frame().Bar("ToolBar")->x(), frame().Bar("StdBar")->x()) << "a row begins on the right";

  EXPECT_EQ(view().viewport()->grab().toImage().pixelColor(1, 1), QColor(Qt::darkCyan));
  QString product;
  GetOEMDLL().GetInstalledProductName(product);
  EXPECT_EQ(product, "Sample 7");
  QString key;
  GetOEMDLL().GetTranslationKey(key);
  EXPECT_EQ(key, "UUID-" + GetComputerNumber());

  ASSERT_TRUE(run(Cmd::ActualSize));
  // The zoom may reach the property after the command has returned, so it is awaited for up to 3
  // seconds.
  EXPECT_TRUE(QTest::qWaitFor([&] { return frame().property("sampleZoom").toDouble() == 1; }, 3000));

  QMenu* popup = frame().PopupMenu("page");
  // The popup is not opened on screen, so the signal is sent by hand to let whoever fills the menu
  // do so before its last action is taken.
  Q_EMIT popup->aboutToShow();
  popup->actions().constLast()->trigger();
  EXPECT_EQ(frame().property("sampleCommand").toInt(), OEM_FIRST_HOOK);
}

TEST_F(Editions, AnEditionWithoutItsLibraryDoesNotStart) {
  // The program from SetUp has to go before a second application object is built.
  stop();
  QString message;
  message = messageOf([] {
    CTalvekSevoApp other("Nobody");
    EXPECT_FALSE(other.InitInstance({}));
  });
  EXPECT_TRUE(message.startsWith("Cannot run!")) << message.toStdString();
  // Neither finds a library in that folder. For "Nobody" this counts as missing, for "Dovra" as
  // having none, and in both cases the caller's string stays as it was.
  OEMDLL missing("/nowhere", "Nobody"), none("/nowhere", "Dovra");
  QString name = "kept";
  EXPECT_EQ(missing.GetCompanyName(name), OEM_MISSING);
  EXPECT_EQ(none.GetCompanyName(name), OEM_NONE);
  EXPECT_EQ(name, "kept");
}
