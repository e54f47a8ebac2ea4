// Forms without fields are filled in where they have boxes and rules.
#include <QComboBox>
#include <QLineEdit>
#include <QToolBar>

#include "commandnames.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dkselformat.h"
#include "tests/windows/typingwindow.h"
#include "utils/prefs.h"

namespace {

// A row of three cells, a rule, a small square, underscores, and words.
constexpr char kForm[] =
    "10 70 60 14 re S 30 70 m 30 84 l S 50 70 m 50 84 l S 100 70 80 0.5 re f 100 40 9 9 re S "
    "BT /F 8 Tf 10 40 Td (Name: __________) Tj 0 -25 Td (Words) Tj ET";

// Every test starts with kForm open and the tool for filling in forms chosen. A test that opens
// another document runs the tool's command again before it clicks.
class TextPlusTest : public TypingWindow {
 protected:
  void SetUp() override {
    TypingWindow::SetUp();
    open(kForm);
    ASSERT_TRUE(run(Cmd::TextPlusTool));
  }
  void clickAt(double x, double y) {
    // x and y are units of the first page, with y growing upwards, so a test can use the same
    // numbers as the drawing commands of its form.
    const QPoint place = view().DocToClient(view().column().FromPage(0, {x, y}).toPoint());
    QTest::mouseMove(view().viewport(), place);
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
  }
  // Where a text stands: the beginning of its first line.
  Point beginOf(const char* word) {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
    for (const DKTLStory* story : stories) {
      // The whole text of a story must equal the word, not just contain it. So a call is also a
      // check that nothing else was typed into it, and some tests call it for that alone.
      if (istrtoUTF8(dkTLGetStr(*story, 0, dkTLStoryEnd(*story))) == word)
        return {story->lines[0].x, story->lines[0].y};
    }
    // Notes the failure and goes on with the point (0, 0), since a function that returns a value
    // can't use the fatal macros.
    ADD_FAILURE() << word << " is not there: " << text();
    return {};
  }
};

}  // namespace

TEST_F(TextPlusTest, TypesIntoCellsAndOnRules) {
  // The rectangles are written top, left, bottom, right. "A" is clicked at 40 and must begin in
  // the left half of the cell from 30 to 50; "C" is clicked at 50 but begins further left, where
  // the underscores do.
  const struct {
    const char* word;
    double x, y;
    Rect place;
  } kPlaces[] = {{"A", 40, 77, {80, 30, 70, 40}}, {"B", 150, 75, {76, 100, 70, 106}}, {"C", 50, 42, {50, 32, 40, 40}}};
  for (const auto& each : kPlaces) {
    clickAt(each.x, each.y);
    // Asked for the first word only, because from the second on there is earlier typing that can
    // be undone.
    EXPECT_FALSE(document().CanUndo() && each.word[0] == 'A') << "a click alone changes nothing";
    type(each.word);
    const Point at = beginOf(each.word);
    EXPECT_TRUE(rectHasPoint(each.place, at)) << each.word << " " << at.x << " " << at.y;
  }
  const std::string before = text();
  clickAt(20, 77);
  run(Cmd::SelectAll);  // selects all, where there is nothing yet
  // This point lies on "Words", which belongs to the form itself. The letters must be dropped, and
  // the tool must stay the same.
  clickAt(14, 17);
  type("zoo");
  EXPECT_EQ(text(), before) << "other text can't be changed";
  EXPECT_EQ(view().GetToolMode(), CTalvekSevoView::TextPlusTool) << "letters choose no other tool for it";
}

TEST_F(TextPlusTest, TypesInTheWhiteOfThePage) {
  clickAt(120, 20);
  type("Anywhere");
  EXPECT_NEAR(beginOf("Anywhere").x, 120, 2);
  clickAt(10, 95);
  type("Here");
  // The click falls into the word that begins at 120. It must open that text again and not start
  // another, or beginOf() would not find "Anywhere!" as one.
  clickAt(130, 20);
  QTest::keyClick(&view(), Qt::Key_End);
  type("!");
  EXPECT_NEAR(beginOf("Anywhere!").x, 120, 2) << "what was typed is changed";
}

TEST_F(TextPlusTest, TakesFormatsLikeOtherText) {
  clickAt(120, 20);
  // Bold is chosen before there is a letter and must hold for those that follow; the alignment is
  // set afterwards, on the finished paragraph.
  ASSERT_TRUE(run(Cmd::Bold));
  type("Loud");
  ASSERT_TRUE(run(Cmd::CentreText));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
  const auto typed =
      std::ranges::find_if(stories, [](const DKTLStory* each) { return dkTLGetStr(*each, 0, 4) == u"Loud"; });
  ASSERT_NE(typed, stories.end());
  EXPECT_EQ(dkTLSelectGetFormat({*typed, 0, 4}).bold, true);
  EXPECT_EQ(dkTLSelectGetParaFormat({*typed, 0, 4}).align, DKTLAlign::Centre);
}

TEST_F(TextPlusTest, HasAFontOfItsOwn) {
  auto* size = frame().findChild<QToolBar*>("TextFormatBar")->findChildren<QComboBox*>().last();
  const std::string others = GetTalvekPreferences().fontSize;
  // The box for the size is not ready at once, so the test waits for it before it writes into it.
  ASSERT_TRUE(QTest::qWaitFor([&] { return size->isEnabled(); }));
  size->setEditText("6");
  QTest::keyClick(size->lineEdit(), Qt::Key_Return);
  clickAt(40, 77);
  type("A");
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
  // Exactly one story has size 6, the typed one, as the words of the form have 8. The size for
  // other text in the preferences must not follow.
  EXPECT_EQ(std::ranges::count(stories, 6, [](const DKTLStory* story) { return story->lines[0].size; }), 1);
  EXPECT_EQ(GetTalvekPreferences().fontSize, others);
}

TEST_F(TextPlusTest, ASmallSquareGetsACrossAndLosesIt) {
  clickAt(104, 44);
  const Point at = beginOf("X");
  EXPECT_TRUE(rectHasPoint({49, 100, 40, 105}, at)) << at.x << " " << at.y;
  // The same click sets the cross and removes it, so the third one must set it again.
  clickAt(104, 44);
  EXPECT_EQ(text().find('X'), std::string::npos) << text();
  clickAt(104, 44);
  beginOf("X");
}

// A table of an office: rows 15 points high with their labels in them, seen small.
TEST_F(TextPlusTest, EachRowKeepsItsText) {
  open(
      "10 70 180 15 re S 10 55 180 15 re S 10 40 180 15 re S 60 40 m 60 85 l S 0.5 w BT /F 8 Tf 12 74 Td (Name) Tj "
      "0 -15 Td (Street) Tj 0 -15 Td (Town) Tj ET");
  ASSERT_TRUE(run(Cmd::TextPlusTool));
  // At this zoom a row of 15 units is 10.5 pixels high, so a few pixels already decide between one
  // row and the next.
  view().SetZoom(0.7, CTalvekSevoView::Custom);
  const std::string labels = text();
  clickAt(100, 77);
  type("One");
  clickAt(100, 47);
  type("Three");
  // The middle row is filled last, when both its neighbours have text, and must not be drawn into
  // either of them.
  clickAt(100, 62);
  type("Two");
  clickAt(170, 77);  // beside what stands there
  type("more");
  EXPECT_NEAR(beginOf("Onemore").y, 74, 4);
  EXPECT_NEAR(beginOf("Two").y, 59, 4);
  EXPECT_NEAR(beginOf("Three").y, 44, 4);
  // From the first row Tab goes to the second cell of the next one, past the label "Street", and
  // the caret comes to the end of "Two".
  key(Qt::Key_Tab);
  type("!");
  EXPECT_NEAR(beginOf("Two!").y, 59, 4) << "labels with a cell of their own are passed";
}

TEST_F(TextPlusTest, TabLeadsToTheNextPlace) {
  clickAt(20, 77);
  // There are five places: three cells, the rule and the underscores. The fifth Tab therefore
  // leads round to the first, and Backtab from there to the last.
  for (const char* word : {"A", "B", "C", "D", "E"}) {
    type(word);
    key(Qt::Key_Tab);
  }
  EXPECT_LT(beginOf("A").x, beginOf("B").x);
  EXPECT_LT(beginOf("B").x, beginOf("C").x);
  EXPECT_GT(beginOf("D").x, 99) << "on the rule";
  EXPECT_NEAR(beginOf("E").y, 44, 3) << "on the underscores";
  type("x");  // in the first place again
  key(Qt::Key_Backtab);
  type("y");
  beginOf("Ax");
  beginOf("Ey");
}

TEST_F(TextPlusTest, TabStaysInTheRowBehindATextOfSeveralLines) {
  open("10 70 180 15 re S 10 55 180 15 re S 10 40 180 15 re S 70 40 m 70 85 l S 130 40 m 130 85 l S");
  ASSERT_TRUE(run(Cmd::TextPlusTool));
  clickAt(20, 77);
  // Too long for a cell 60 units wide, so it breaks into lines. The next place must still be the
  // cell from 70 to 130 in the same row, not one below.
  type("Pumps and valves for ships");
  key(Qt::Key_Tab);
  type("B");
  const Point at = beginOf("B");
  EXPECT_TRUE(rectHasPoint({85, 70, 70, 130}, at)) << at.x << " " << at.y;
}

// As by hand. Rules further down, or elsewhere, are for something else.
TEST_F(TextPlusTest, ALongTextGoesOnOnTheNextRule) {
  open(
      "BT /F 10 Tf 10 86 Td (______________________________) Tj 0 -16 Td (______________________________) Tj "
      "60 -16 Td (____________________) Tj ET");
  ASSERT_TRUE(run(Cmd::TextPlusTool));
  const std::string form = text();
  // Set before the click, so that the text is large enough to need a second rule.
  GetTalvekPreferences().textPlusFontSize = "12";
  clickAt(40, 91);
  const std::string typed = "because the car stands too far from home in winter";
  type(QString::fromStdString(typed));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
  const auto story = std::ranges::find_if(
      stories, [&](const DKTLStory* each) { return istrtoUTF8(dkTLGetStr(*each, 0, dkTLStoryEnd(*each))) == typed; });
  ASSERT_NE(story, stories.end()) << text();
  // The lines stand 16 units apart, like the two long rules at 86 and 70, and both are part of one
  // story. The third rule, further right, stays empty.
  ASSERT_EQ((*story)->lines.size(), 2u);
  EXPECT_NEAR((*story)->lines[0].y, 90, 4);
  EXPECT_NEAR((*story)->lines[1].y, 74, 4);
  EXPECT_FALSE((*story)->lines[1].flags & DKTL_LINE_OVERSET);
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text(), form) << "one step";
}
