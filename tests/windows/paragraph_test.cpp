// Commands for paragraphs, and the window for their spacing.
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QPushButton>

#include "commandnames.h"
#include "tests/windows/typingwindow.h"

namespace {

// Changes paragraphs by keys, commands, the Text Spacing window and the ruler, and measures where
// words stand afterwards. A test opens a text, clicks into it or selects it, and compares places
// before and after a change. leftOf measures in points on the page and placeOf in pixels of the
// view, which show three pixels a point here.
class Paragraphs : public TypingWindow {
 protected:
  // Where the first letter of a word stands, in points from the left edge of the page.
  double leftOf(const char* word) {
    const QPoint place = placeOf(word);
    QPointF point;
    EXPECT_EQ(view().PointToPage(place, point), 0);
    return point.x();
  }
  // The action is updated first, because its state may date from before the last click. A disabled
  // action counts as not checked.
  bool isChecked(int command) {
    QAction& action = *CommandRouter::get().Action(command);
    CommandRouter::get().Update(action);
    return action.isEnabled() && action.isChecked();
  }
};

}  // namespace

TEST_F(Paragraphs, KeysAlignWhatIsSelectedAndUndoBringsItBack) {
  open(kText);
  EXPECT_FALSE(CommandRouter::get().IsEnabled(Cmd::CentreText)) << "nothing is clicked yet";
  click("Last", 2);
  EXPECT_TRUE(isChecked(Cmd::AlignTextLeft));
  const double left = leftOf("Last");
  key(Qt::Key_R, Qt::ControlModifier);
  EXPECT_TRUE(isChecked(Cmd::AlignTextRight));
  EXPECT_FALSE(isChecked(Cmd::AlignTextLeft));
  EXPECT_GT(leftOf("Last"), left + 20);
  key(Qt::Key_A, Qt::ControlModifier);
  ASSERT_TRUE(run(Cmd::IndentParagraphs));
  // One step of indentation is 18 points.
  EXPECT_NEAR(leftOf("One"), left + 18, 0.5);
  EXPECT_EQ(copied().substr(0, 3), "One") << "all is still selected";
  // One step for the indent and one for the alignment. Clicking and selecting leave none, so
  // nothing is left to undo.
  ASSERT_TRUE(run(Cmd::Undo));
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_NEAR(leftOf("Last"), left, 0.5);
  EXPECT_FALSE(document().CanUndo());
}

TEST_F(Paragraphs, TheObjectToolChangesWholeParagraphsOnce) {
  open(kText);
  const double left = leftOf("One");
  ASSERT_TRUE(run(Cmd::ObjectTool));
  ASSERT_TRUE(run(Cmd::SelectAll));
  // Must indent the paragraph once: a step for each of its three line objects would give 54 points
  // instead of 18.
  ASSERT_TRUE(run(Cmd::IndentParagraphs));
  EXPECT_NEAR(leftOf("One"), left + 18, 0.5) << "its three lines are three objects";
  EXPECT_NEAR(leftOf("Last"), left + 18, 0.5);
  ASSERT_TRUE(run(Cmd::AlignTextRight));
  EXPECT_GT(leftOf("Last"), left + 40);
  ASSERT_TRUE(run(Cmd::Undo));
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_NEAR(leftOf("Last"), left, 0.5);
  EXPECT_FALSE(document().CanUndo());
}

TEST_F(Paragraphs, ListsAreTypedOn) {
  open(kText);
  click("Last");
  ASSERT_TRUE(run(Cmd::NumberedList));
  EXPECT_TRUE(isChecked(Cmd::NumberedList));
  key(Qt::Key_End);
  key(Qt::Key_Return);
  type("More");
  EXPECT_NE(text().find("1.\tLast words\n2.\tMore"), std::string::npos) << text();
  key(Qt::Key_Home);
  // Tab makes the item one of a deeper level, whose numbers start at 1 again; Shift with Tab
  // brings back 2.
  key(Qt::Key_Tab);
  EXPECT_NE(text().find("1.\tLast words\n1.\tMore"), std::string::npos) << text();
  key(Qt::Key_Backtab, Qt::ShiftModifier);
  key(Qt::Key_End);
  key(Qt::Key_Return);
  // Return on an item that is still empty ends the list, so the next text has no number.
  key(Qt::Key_Return);
  type("End");
  EXPECT_NE(text().find("1.\tLast words\n2.\tMore\nEnd"), std::string::npos) << text();
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text().find("End"), std::string::npos);
}

TEST_F(Paragraphs, SpacingIsSetBesideTheWork) {
  openOnPaper(kText);
  click("two");
  ASSERT_TRUE(run(Cmd::TextSpacing));
  QDialog* window = nullptr;
  for (QWidget* each : QApplication::topLevelWidgets())
    if (each->isVisible() && each->windowTitle() == "Text Spacing") window = qobject_cast<QDialog*>(each);
  ASSERT_TRUE(window);
  // Typed as a user would do it: the whole number is replaced, and Return must apply it and give
  // up the focus.
  const auto enter = [&](const char* name, const char* number) {
    auto* field = window->findChild<QDoubleSpinBox*>(name);
    field->setFocus();
    field->selectAll();
    QTest::keyClicks(field, number);
    QTest::keyClick(field, Qt::Key_Return);
    EXPECT_FALSE(field->hasFocus()) << "Return goes on";
  };
  auto* leading = window->findChild<QDoubleSpinBox*>("leading");
  auto* mode = window->findChild<QComboBox*>("leadingMode");
  ASSERT_TRUE(leading && mode);
  EXPECT_NEAR(leading->value(), 1, 0.01) << "a line of 12 points for letters of 10";
  EXPECT_EQ(mode->currentText(), "Multiple");
  const int before = placeOf("eight").y();
  // Lines go from 12 to 1.5 * 12 = 18 points, so the second line sinks by 6 points.
  enter("leading", "1.5");
  EXPECT_NEAR(placeOf("eight").y() - before, 6 * 3, 1) << "three pixels a point";
  mode->setFocus();
  QTest::keyClick(mode, Qt::Key_Up);
  EXPECT_EQ(mode->currentText(), "Exactly");
  // The same distance in another unit: 1.5 times 12 points is exactly 18.
  EXPECT_NEAR(leading->value(), 18, 0.01);
  EXPECT_NEAR(placeOf("eight").y() - before, 6 * 3, 1) << "nothing moves by that";

  const int two = placeOf("two").x(), three = placeOf("three").x();
  // 300 thousandths of letters of 10 points are 3 points for each letter. Three letters push the
  // next word 9 points on, 27 pixels.
  enter("letterSpace", "300");
  EXPECT_NEAR(placeOf("three").x() - three, 3 * 3 * 3, 2) << "three letters are 3 points wider, the word at the caret";
  EXPECT_EQ(placeOf("two").x(), two);
  ASSERT_TRUE(run(Cmd::SelectAll));  // all of it
  auto* letters = window->findChild<QDoubleSpinBox*>("letterSpace");
  // One word now has wide spacing and the rest has not, so the field goes blank. That comes with a
  // delay, hence the waiting.
  ASSERT_TRUE(QTest::qWaitFor([&] { return letters->text().trimmed().isEmpty(); })) << "words differ";
  QTest::keyClick(letters, Qt::Key_Up);
  EXPECT_NEAR(letters->value(), 10, 0.01) << "steps begin at 0";
  window->findChild<QPushButton*>("reset")->click();
  EXPECT_EQ(placeOf("three").x(), three);
  QTest::keyClick(window, Qt::Key_Escape);
  EXPECT_FALSE(window->isVisible());
}

TEST_F(Paragraphs, IndentsAndTabsAreDraggedOnTheRuler) {
  open(kText);
  click("two");
  QTest::qWait(250);
  // Just above the page area, at half its width, lies the ruler.
  QWidget* ruler = view().childAt(view().viewport()->geometry().center().x(), 5);
  ASSERT_TRUE(ruler);
  // In points from the left edge of the text.
  const auto at = [&](double points, int y) {
    const double left = placeOf("One").x() + ruler->mapFromGlobal(view().viewport()->mapToGlobal(QPoint())).x();
    return QPoint(static_cast<int>(std::lround(left + 3 * points)), y);
  };
  const double left = leftOf("One");
  const auto drag = [&](double from, int fromY, double to, int toY) {
    // Both ends are worked out before the button goes down, because they are measured from a word
    // that may move with the drag.
    const QPoint begin = at(from, fromY), end = at(to, toY);
    QTest::mousePress(ruler, Qt::LeftButton, Qt::ShiftModifier, begin);
    QTest::mouseMove(ruler, end);
    QTest::mouseRelease(ruler, Qt::LeftButton, Qt::ShiftModifier, end);
    QTest::qWait(150);
  };
  drag(0, 17, 20, 17);
  EXPECT_NEAR(leftOf("One"), left + 20, 1);
  ASSERT_TRUE(run(Cmd::Undo));
  QTest::qWait(150);
  // Sets a tab stop at 50 and takes it along to 60, which is where the tab typed next must lead.
  drag(50, 12, 60, 12);
  click("two");
  type("\t");
  EXPECT_NEAR(leftOf("two"), left + 60, 1);
  // Pulled down off the ruler, the stop is gone, and the word goes on to the usual one at 72
  // points.
  drag(60, 12, 60, 60);
  EXPECT_NEAR(leftOf("two"), left + 72, 1) << "without own stops there is one every inch";
}
