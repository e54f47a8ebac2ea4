// What all dialogs have in common: which keys are theirs, and that an entry is what was typed.
#include <QComboBox>
#include <QDialogButtonBox>
#include <QDoubleSpinBox>
#include <QLineEdit>
#include <QPushButton>
#include <QStackedWidget>
#include <QTest>

#include "commandnames.h"
#include "platform/dialog.h"
#include "tests/windows/editorwindow.h"

namespace {

// Checks keys and number entry in dialogs, over a document of six pages. Most tests hand over a
// function that works inside the dialog while the command waits, so it also has to bring the
// dialog to its end. The last test shows a dialog of its own instead, to use one object several
// times.
class Dialogs : public EditorWindow {
 protected:
  void SetUp() override {
    EditorWindow::SetUp();
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("dialogs.pdf", 6))));
  }
};

void enter(QDialog& dialog, const char* control, const char* number) {
  auto* box = dialog.findChild<QDoubleSpinBox*>(control);
  box->setFocus();
  // Without this, digits would be added to the number already there.
  box->selectAll();
  QTest::keyClicks(box, number);
}

}  // namespace

// Qt lets them through to the window behind while a list is open.
TEST_F(Dialogs, KeysOfAnOpenListStayInItsDialog) {
  const auto press = [&](QDialog& dialog) {
    dialog.findChild<QComboBox*>("units")->showPopup();
    QWidget* list = QApplication::activePopupWidget();
    ASSERT_TRUE(list);
    QTest::keyClick(list, Qt::Key_W, Qt::ControlModifier);
    EXPECT_TRUE(frame().IsDocumentOpen());
    // Ctrl+W may have closed the list already, so it is asked for again instead of using the
    // earlier pointer.
    if (QWidget* open = QApplication::activePopupWidget()) open->close();
    dialog.reject();
  };
  answering({press}, [&] { EXPECT_TRUE(run(Cmd::ResizePages)); });
}

TEST_F(Dialogs, CtrlTabTurnsThePagesOfASheet) {
  const auto turn = [](QDialog& dialog) {
    ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
    const auto* pages = dialog.findChild<QStackedWidget*>();
    const int first = pages->currentIndex();
    QTest::keyClick(dialog.focusWidget(), Qt::Key_Tab, Qt::ControlModifier);
    EXPECT_EQ(pages->currentIndex(), (first + 1) % pages->count());
    // Two steps back from the next page end one before the start, wrapping round: with 5 pages,
    // begun at 0, the index goes 1, 0, 4.
    for (int i = 0; i < 2; ++i)
      QTest::keyClick(dialog.focusWidget(), Qt::Key_Tab, Qt::ControlModifier | Qt::ShiftModifier);
    EXPECT_EQ(pages->currentIndex(), (first + pages->count() - 1) % pages->count());
    dialog.reject();
  };
  answering({turn}, [&] { EXPECT_TRUE(run(Cmd::Preferences)); });
}

TEST_F(Dialogs, NumbersKeepTheirDigits) {
  const auto noSuchPage = [&](QDialog& dialog) {
    ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
    enter(dialog, "from", "2");
    // There are only six pages. Were the 0 refused while typing, the box would hold 3, and Return
    // would delete pages 2 to 3 without a word.
    enter(dialog, "to", "30");
    QTest::keyClick(dialog.focusWidget(), Qt::Key_Return);
    EXPECT_TRUE(dialog.isVisible());
    EXPECT_EQ(dialog.findChild<QDoubleSpinBox*>("to")->text(), "30");
    enter(dialog, "to", "1");  // ends before it begins
    QTest::keyClick(dialog.focusWidget(), Qt::Key_Return);
    EXPECT_TRUE(dialog.isVisible());
    enter(dialog, "to", "3");
    QTest::keyClick(dialog.focusWidget(), Qt::Key_Return);
  };
  answering({noSuchPage, press(QMessageBox::Ok), press(QMessageBox::Ok)}, [&] { EXPECT_TRUE(run(Cmd::DeletePages)); });
  EXPECT_EQ(pageWidths(), (std::vector{1, 4, 5, 6}));
  const auto tooLarge = [](QDialog& dialog) {
    auto* quality = dialog.findChild<QDoubleSpinBox*>("colourQuality");
    quality->setEnabled(true);
    // The number is limited only after it is typed: 750 becomes 100, where a box that refused the
    // last key would hold 75.
    enter(dialog, "colourQuality", "750");
    quality->interpretText();
    EXPECT_EQ(quality->value(), 100);
    dialog.reject();
  };
  answering({tooLarge}, [&] { EXPECT_TRUE(run(Cmd::Resample)); });
}

// Some dialogs are kept from one use to the next.
TEST_F(Dialogs, EnterMeansTheSameAfterCancel) {
  class Kept : public CDialog {
   public:
    explicit Kept(QWidget* parent) : CDialog("GoToPage", parent) {}
  } kept(&frame());
  // Cancel has the focus each time the dialog goes. If that outlasted the closing, Return would
  // press it and the result would not be Accepted.
  for (int use = 0; use < 2; ++use) {
    kept.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&kept));
    auto* cancel = kept.buttons()->button(QDialogButtonBox::Cancel);
    cancel->setFocus();
    cancel->click();
  }
  kept.show();
  ASSERT_TRUE(QTest::qWaitForWindowActive(&kept));
  EXPECT_TRUE(kept.item("page")->hasFocus());
  QTest::keyClick(kept.item("page"), Qt::Key_Return);
  EXPECT_EQ(kept.result(), QDialog::Accepted);
}
