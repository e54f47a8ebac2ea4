// The text editor on the page, with real keys and a real mouse.
#include <QCheckBox>
#include <QClipboard>
#include <QInputMethodEvent>
#include <QLabel>
#include <QListWidget>
#include <QLocale>
#include <QMimeData>
#include <QStackedWidget>

#include "commandnames.h"
#include "corvan2/page/vnkpagetext.h"
#include "editor/text/quotes.h"
#include "platform/busy.h"
#include "sevo/document/restrictions.h"
#include "sevo/shell/statusbar.h"
#include "tests/windows/typingwindow.h"

namespace {

using Typing = TypingWindow;

}  // namespace

// Works on a page with key, mouse and input method events, and then reads back its words, its
// selection or the places of its text. A test opens a page whose content sets up one situation,
// puts the caret with click(), which takes a word and the letters to count into it, and types. An
// X or another odd letter in the expected text shows where the caret stood. The steps of a test
// share one document, its caret and its undo stack, so each builds on the one before.
TEST_F(Typing, AClickChangesNothingAndTypingFlowsOn) {
  open(kText);
  const std::string before = text();
  click("three", 2);
  EXPECT_FALSE(document().IsModified());
  EXPECT_FALSE(document().CanUndo());
  type("XYZ");
  EXPECT_NE(text().find("One two thXYZree four five"), std::string::npos) << text();
  // Backspace takes the Z and Delete the r behind the caret, so thXYZree becomes thXYee.
  key(Qt::Key_Backspace);
  key(Qt::Key_Delete);
  EXPECT_NE(text().find("One two thXYee four"), std::string::npos) << text();
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text(), before) << "a run of typing is one step";
  EXPECT_FALSE(document().CanUndo());
  type("Q");
  EXPECT_NE(text().find("thQree"), std::string::npos) << "Undo puts the caret back: " << text();
}

TEST_F(Typing, QuotesAreCurlyButInHebrew) {
  open(kText);
  click("three");
  type("\"x\"");
  EXPECT_NE(text().find("two \u201Cx\u201Dthree"), std::string::npos) << text();
  // Code 65, the A of the string, is mapped to the name of a Hebrew glyph. One such letter on the
  // line is enough to keep the quote straight.
  open("BT /F 10 Tf 10 80 Td (One two A) Tj ET",
       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[65/afii57664]>>>>>>");
  click("two");
  type("\"");
  EXPECT_NE(text().find("One \"two"), std::string::npos) << text();
}

TEST_F(Typing, ANewTextIsInTheLanguageOfItsPage) {
  open("BT /F 8 Tf 10 180 Td (Montag und Dienstag geschlossen) Tj 0 -12 Td (Brot auf Bestellung, mit Liebe) Tj ET");
  // The lower line is at y 168, so (30, 50) is free and a new text begins. It has no words yet, so
  // its language comes from the German ones above.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {},
                    view().DocToClient(view().column().FromPage(0, {30, 50}).toPoint()));
  type("Neu: \"Brot\"");
  EXPECT_NE(text().find("Neu: \u201EBrot\u201C"), std::string::npos) << text();
}

TEST(Quotes, AreThoseOfTheLanguage) {
  // CurlQuote() gets the language, the sign and what stands before it. A double sign opens after a
  // blank or nothing and closes an open quotation. A single one behind a letter is an apostrophe,
  // unless a single quotation is open, as before the German Ja. French of France has a no-break
  // space inside its quotes, that of Switzerland none.
  const struct {
    QLocale language;
    QChar typed;
    const char16_t *before, *curly;
  } kCases[] = {{QLocale("en_GB"), u'"', u"He said ", u"\u201C"},
                {QLocale("en_GB"), u'"', u"He said \u201Cyes", u"\u201D"},
                {QLocale("en_GB"), u'\'', u"it", u"\u2019"},
                {QLocale("de_DE"), u'"', u"", u"\u201E"},
                {QLocale("de_DE"), u'"', u"\u201EBrot", u"\u201C"},
                {QLocale("de_DE"), u'\'', u"wie geht", u"\u2019"},
                {QLocale("de_DE"), u'\'', u"\u201AJa", u"\u2018"},
                {QLocale("fr_FR"), u'"', u"le ", u"\u00AB\u00A0"},
                {QLocale("fr_FR"), u'"', u"\u00AB\u00A0mot", u"\u00A0\u00BB"},
                {QLocale("fr_FR"), u'\'', u"l", u"\u2019"},
                {QLocale("fr_CH"), u'"', u"le ", u"\u00AB"},
                {QLocale("nl"), u'"', u"een ", u"\u201C"}};
  for (const auto& each : kCases) {
    EXPECT_EQ(CurlQuote(each.language, each.typed, QString::fromUtf16(each.before)), QString::fromUtf16(each.curly))
        << each.language.name().toStdString() << ' ' << QString::fromUtf16(each.before).toStdString();
  }
}

// Other programs find them where they were typed.
TEST_F(Typing, MarksTellTheDirection) {
  open(kText);
  click("three", 2);
  ASSERT_TRUE(run(Cmd::InsertLeftToRightMark));
  ASSERT_TRUE(run(Cmd::InsertRightToLeftMark));
  type("X");
  // The bytes are U+200E and then U+200F, in the order of the commands. The X is no hex digit, so
  // the last escape ends before it.
  EXPECT_NE(text().find("th\xE2\x80\x8E\xE2\x80\x8FXree four"), std::string::npos) << text();
}

// They would be commands otherwise: the keys come when the drawing has ended.
TEST_F(Typing, LettersStayLettersWhileAPageIsDrawn) {
  open(kText);
  click("three", 2);
  const int tool = view().GetToolMode();
  {
    // While this lives the page counts as being drawn, and the keys are kept back. The end of the
    // block destroys it, and the wait after it lets them arrive.
    CInputWatch drawing;
    type("fl s");
    EXPECT_TRUE(drawing.Poll());
  }
  QTest::qWait(10);
  EXPECT_NE(text().find("thfl sree"), std::string::npos) << text();
  EXPECT_EQ(view().GetToolMode(), tool);
}

TEST_F(Typing, KeysMoveTheCaretAsEverywhere) {
  using Keys = std::vector<std::pair<Qt::Key, Qt::KeyboardModifiers>>;
  const Qt::KeyboardModifiers none, ctrl = Qt::ControlModifier, shift = Qt::ShiftModifier;
  // The caret begins in "nine", behind "ni"; then "X" is typed.
  const std::vector<std::pair<Keys, const char*>> cases = {
      {{{Qt::Key_Left, none}}, "nXine"},
      {{{Qt::Key_Right, none}}, "ninXe"},
      {{{Qt::Key_Home, none}}, "Xeight"},
      {{{Qt::Key_End, none}}, "thirteenX end."},
      {{{Qt::Key_End, none}, {Qt::Key_Right, none}}, "thirteen Xend."},
      {{{Qt::Key_Left, ctrl}}, "eight Xnine"},
      {{{Qt::Key_Right, ctrl}}, "nine Xten"},
      {{{Qt::Key_Home, ctrl}}, "XOne"},
      {{{Qt::Key_Down, none}, {Qt::Key_Up, none}}, "niXne"},
      {{{Qt::Key_Right, shift}, {Qt::Key_Right, shift}}, "eight niX ten"},
      {{{Qt::Key_Right, shift | ctrl}}, "eight niXten"},
      {{{Qt::Key_Right, shift}, {Qt::Key_Escape, none}}, "ninXe"},
      {{{Qt::Key_Backspace, ctrl}}, "eight Xne ten"},
      {{{Qt::Key_Delete, ctrl}}, "eight niXten"},
      {{{Qt::Key_Return, none}}, "ni\nXne"},
      {{{Qt::Key_Return, shift}}, "ni\xE2\x80\xA8Xne"},
  };
  // Each case opens the page anew, so no key carries over. Shift and Right twice mark "ne" behind
  // "ni", and the X replaces it: niX ten. With Ctrl the blank behind the word is marked too:
  // niXten. Home and End stop at the ends of the line, not of the paragraph.
  for (const auto& [keys, expected] : cases) {
    open(kText);
    click("nine", 2);
    for (const auto& [key, held] : keys) this->key(key, held);
    type("X");
    EXPECT_NE(text().find(expected), std::string::npos) << expected << " in " << text();
  }
}

TEST_F(Typing, TheMouseSelectsWordsAndParagraphs) {
  open(kText);
  const QPoint three = placeOf("three", 2);
  QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, three);
  EXPECT_EQ(copied(), "three");
  // Soon after a double click this counts as the third press. Only 13 characters are compared, the
  // length of "One two three", as the paragraph goes on.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, three);
  EXPECT_EQ(copied().substr(0, 13), "One two three") << "the third press takes the paragraph";
  // Without the wait the next press would be counted on to the ones before.
  QTest::qWait(QApplication::doubleClickInterval() + 20);

  QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, three);
  click("five", 2, Qt::ShiftModifier);
  EXPECT_EQ(copied(), "three four fi");
  QTest::qWait(QApplication::doubleClickInterval() + 20);

  // Dragged backwards, from behind the f to behind the t, so "wo three four f" is marked and the
  // dash joins what is left: t-ive.
  QTest::mousePress(view().viewport(), Qt::LeftButton, {}, placeOf("five", 1));
  QTest::mouseMove(view().viewport(), placeOf("four", 2));
  QTest::mouseMove(view().viewport(), placeOf("two", 1));
  QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, placeOf("two", 1));
  EXPECT_EQ(copied(), "wo three four f");
  type("-");
  EXPECT_NE(text().find("One t-ive six"), std::string::npos) << text();
}

TEST_F(Typing, WhatIsPastedOverAParagraphDoesNotJoinTheNextOne) {
  open(kText);
  const QPoint three = placeOf("three", 2);
  QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, three);
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, three);
  // The whole paragraph is marked, and the new text has no line end. The break before "Last words"
  // has to stay nevertheless.
  QApplication::clipboard()->setText("New ones.");
  ASSERT_TRUE(run(Cmd::Paste));
  EXPECT_EQ(text(), "New ones.\nLast words");
}

TEST_F(Typing, ClicksLeaveThePageUnderTheMouse) {
  open(kText);
  view().SetZoom(12, CTalvekSevoView::Custom);
  // In the corner of the window, with the end of the paragraph far to the left of it.
  view().SetScrollPosition(view().GetScrollPosition() + placeOf("three", 2) - QPoint(10, 10));
  const QPoint place = view().GetScrollPosition(), three = placeOf("three", 2);
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, three);
  EXPECT_EQ(view().GetScrollPosition(), place);
  QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, three);
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, three);
  EXPECT_EQ(view().GetScrollPosition(), place);
  EXPECT_EQ(copied().substr(0, 13), "One two three");
  // The marking collapses to its end, which is out of sight, so the view has to follow the caret.
  key(Qt::Key_Right);
  EXPECT_NE(view().GetScrollPosition(), place) << "keys take the page along";
}

TEST_F(Typing, TextGoesThroughTheClipboard) {
  open("BT /F 10 Tf 10 80 Td (One a<b two) Tj ET");
  QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, placeOf("One", 1));
  ASSERT_TRUE(run(Cmd::Cut));
  EXPECT_EQ(text(), " a<b two");
  key(Qt::Key_End);
  ASSERT_TRUE(run(Cmd::Paste));
  EXPECT_EQ(text(), " a<b twoOne");
  ASSERT_TRUE(run(Cmd::SelectAll));
  EXPECT_EQ(copied(), " a<b twoOne");
  const QString rich = QApplication::clipboard()->mimeData()->html();
  EXPECT_TRUE(rich.contains("a&lt;b")) << rich.toStdString();
  EXPECT_TRUE(rich.contains("font-family: Helvetica"));
  // CR and LF together are one line end, so one break is expected and not two. The paste replaces
  // all that SelectAll marked, in one step.
  QApplication::clipboard()->setText("x\r\ny");
  ASSERT_TRUE(run(Cmd::Paste));
  EXPECT_EQ(text(), "x\ny");
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text(), " a<b twoOne");
}

TEST_F(Typing, AKeyWithoutEffectLeavesTheNextOneItsStep) {
  open("BT /F 10 Tf 10 80 Td (One) Tj ET");
  click("One", 0);
  key(Qt::Key_Home);
  // Nothing stands before the caret, so this key has no effect, and the one Undo below has to take
  // back just the x.
  key(Qt::Key_Backspace);
  type("x");
  EXPECT_EQ(text(), "xOne");
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text(), "One");
}

TEST_F(Typing, InputMethodsFindTheCaret) {
  open(kText);
  const auto asked = [this](Qt::InputMethodQuery query) {
    QInputMethodQueryEvent question(query);
    QApplication::sendEvent(&view(), &question);
    return question.value(query);
  };
  EXPECT_FALSE(asked(Qt::ImEnabled).toBool()) << "letters are commands while there is no caret";
  click("two", 1);
  EXPECT_TRUE(asked(Qt::ImEnabled).toBool());
  // The rectangle is in the coordinates of the view and placeOf() in those of its viewport, so
  // their offset is added. Three pixels on each side make room for a thin caret.
  EXPECT_TRUE(asked(Qt::ImCursorRectangle)
                  .toRect()
                  .adjusted(-3, -3, 3, 3)
                  .contains(placeOf("two", 1) + view().viewport()->pos()));
  EXPECT_EQ(asked(Qt::ImCursorPosition).toInt(), 5);
  // What is still being composed is no part of the document yet; only the commit string gets
  // there.
  QInputMethodEvent composing("^", {});
  QApplication::sendEvent(&view(), &composing);
  EXPECT_FALSE(document().IsModified());
  QInputMethodEvent composed;
  composed.setCommitString(QString::fromUtf8("\xC3\xAE"));
  QApplication::sendEvent(&view(), &composed);
  EXPECT_NE(text().find("t\xC3\xAEwo"), std::string::npos) << text();
  QKeyEvent letter(QEvent::ShortcutOverride, Qt::Key_V, {}, "v");
  // An event begins as accepted, so without this the check would hold even if the view did
  // nothing.
  letter.ignore();
  QApplication::sendEvent(&view(), &letter);
  EXPECT_TRUE(letter.isAccepted()) << "letters are typed, whatever command has them";
}

TEST_F(Typing, TextBeginsOnAnEmptyPlace) {
  open("");
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {},
                    view().DocToClient(view().column().FromPage(0, {30, 50}).toPoint()));
  EXPECT_FALSE(document().IsModified());
  type("New text");
  EXPECT_EQ(text(), "New text");
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text(), "") << "one step";
}

// Seen small, the next row is near. A new text looks like those around it.
TEST_F(Typing, AnEmptyCellGetsItsOwnText) {
  // Three rows from 40 to 85, each 15 high, with a line between the columns at x 100. The middle
  // row has "Time" at the left and no figure.
  open(
      "0.5 w 10 40 180 15 re S 10 55 180 15 re S 10 70 180 15 re S 100 40 m 100 85 l S BT /F 8 Tf 12 74 Td (Seals) Tj "
      "71.8 0 Td (12) Tj 89.1 0 Td (2.50) Tj -160.9 -15 Td (Time) Tj 0 -15 Td (Total) Tj 160.9 0 Td (9.50) Tj ET");
  view().SetZoom(0.7, CTalvekSevoView::Custom);
  // (175, 66) is only 4 below the upper edge of the empty cell. The new text has to take the line
  // of "Time" at 59 all the same.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {},
                    view().DocToClient(view().column().FromPage(0, {175, 66}).toPoint()));
  EXPECT_FALSE(document().IsModified());
  ASSERT_TRUE(run(Cmd::SelectAll));  // nothing is there yet, and the rest of the page isn't meant
  type("7.00");
  const std::string all = text();
  // With a stroke added at both ends, the figure is found as an entry of its own even if it is the
  // first or last.
  EXPECT_NE(("/" + all + "/").find("/7.00/"), std::string::npos) << all;
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
  double edge = 0;
  for (const DKTLStory* story : stories) {
    const DKTLLine& line = story->lines.front();
    const istr read = dkTLGetStr(*story, 0, dkTLStoryEnd(*story));
    // The loop relies on 2.50 coming first: until then edge is 0 and the comparison would fail.
    if (read == u"2.50") edge = line.x + line.width;
    if (read != u"7.00") continue;
    EXPECT_NEAR(line.x + line.width, edge, 1);
    EXPECT_NEAR(line.y, 59, 0.5) << "on the line of its row";
    EXPECT_NEAR(line.size, 8, 0.01);
  }
}

// Its frame has the room up to the edge of the text, so its middle is beyond the column.
TEST_F(Typing, AFigureInTheLastColumnOfATableWithoutLinesIsNoEmptyCell) {
  std::string content = "10 81 m 140 81 l S BT /F 6 Tf 9 TL 10 92 Td ";
  for (const char* row : {"Day) Tj 50 0 Td (Room) Tj 40 0 Td (Seats", "Monday) Tj 50 0 Td (Hall) Tj 40 0 Td (90",
                          "Tuesday) Tj 50 0 Td (Library) Tj 40 0 Td (83", "Friday) Tj 50 0 Td (Hall) Tj 40 0 Td (74"})
    content += "(" + std::string(row) + ") Tj -90 0 Td T* ";
  content += "(All of this text is as wide as the column that it stands in.) Tj ET";
  open(content.c_str());
  click("83");
  type("5");
  const std::string all = text();
  // The digit may land on either side of the 8. What counts is that it joins the figure and makes
  // no text of its own.
  EXPECT_TRUE(all.find("583") != all.npos || all.find("853") != all.npos) << all;
}

// The caret behind such a blank is beyond the edge of the cell.
TEST_F(Typing, TabFindsTheNextCellBehindABlankAtTheRight) {
  std::string content = "0.5 w 60 60 m 60 90 l S 110 60 m 110 90 l S BT /F 6 Tf 1 0 0 1 12 82 Tm (Seals) Tj ";
  for (const auto& [y, first, second] : {std::tuple{82, "12", "31"}, {72, "407", "295"}, {62, "8", "6"}}) {
    const std::string at = std::to_string(y) + " Tm (";
    // A digit of Helvetica is 0.556 of the size wide, so 3.336 at 6 points. The figures end at 109
    // and 189, just before the lines at 110 and 190.
    const auto wide = [](const char* figure) { return 3.336 * static_cast<double>(std::strlen(figure)); };
    content += "1 0 0 1 " + std::to_string(109 - wide(first)) + " " + at + first + ") Tj 1 0 0 1 " +
               std::to_string(189 - wide(second)) + " " + at + second + ") Tj ";
  }
  open((content + "ET 10 80 180 10 re S 10 70 180 10 re S 10 60 180 10 re S").c_str());
  click("407", 3);
  // 407 ends at 109, and a blank is 0.278 * 6 = 1.67 wide, so the caret stands at 110.67, behind
  // the line at 110. It still belongs to the cell of 407, and Tab goes on to 295.
  type(" ");
  key(Qt::Key_Tab);
  type("5");
  EXPECT_NE(text().find("2955"), std::string::npos) << text();
}

TEST_F(Typing, RowsComeBelowTheOneOfTheCaretAndGo) {
  std::string content = "0.5 w ";
  // Three rows between the lines at 90, 80, 70 and 60, and two columns between 10, 70 and 110,
  // drawn as single lines and not as boxes.
  for (const char* edge : {"90", "80", "70", "60"}) content += "10 " + std::string(edge) + " m 110 " + edge + " l S ";
  for (const char* side : {"10", "70", "110"}) content += std::string(side) + " 60 m " + side + " 90 l S ";
  for (const auto& [y, row] :
       {std::pair{82, "Seals) Tj 60 0 Td (12.50"}, {72, "Bears) Tj 60 0 Td (7.25"}, {62, "Birds) Tj 60 0 Td (40.75"}})
    content += "BT /F 6 Tf 12 " + std::to_string(y) + " Td (" + row + ") Tj ET ";
  open((content + "BT /F 6 Tf 12 30 Td (Below the table) Tj ET").c_str());
  click("Below");
  EXPECT_FALSE(run(Cmd::DeleteRow));
  EXPECT_FALSE(run(Cmd::InsertRow));
  click("Seals", 2);
  EXPECT_TRUE(run(Cmd::InsertRow));
  type("Wolves");
  key(Qt::Key_Tab);
  type("3.75");
  EXPECT_NE(text().find("Wolves/3.75"), std::string::npos) << text();
  click("7.25", 2);
  // From the second cell the whole row goes, its label too, and one Undo brings Bears back.
  EXPECT_TRUE(run(Cmd::DeleteRow));
  EXPECT_EQ(text().find("Bears"), std::string::npos);
  EXPECT_EQ(text().find("7.25"), std::string::npos);
  EXPECT_NE(text().find("Birds"), std::string::npos);
  EXPECT_TRUE(run(Cmd::Undo));
  EXPECT_NE(text().find("Bears"), std::string::npos);
}

TEST_F(Typing, ANewRowGoesAgainAndTakesOthersBelowItsText) {
  open(
      "0.5 w 10 90 m 110 90 l S 10 80 m 110 80 l S 10 70 m 110 70 l S 10 70 m 10 90 l S 70 70 m 70 90 l S "
      "110 70 m 110 90 l S BT /F 6 Tf 12 82 Td (Seals) Tj 60 0 Td (12.50) Tj -60 -10 Td (Bears) Tj 60 0 Td (7.25) Tj "
      "ET");
  const std::string before = text();
  click("Seals", 2);
  ASSERT_TRUE(run(Cmd::InsertRow));
  EXPECT_FALSE(run(Cmd::InsertRow)) << "there is an empty one";
  // Making a row and deleting it again cancel out: no step is left for Undo.
  EXPECT_TRUE(run(Cmd::DeleteRow));
  EXPECT_EQ(text(), before);
  EXPECT_FALSE(document().CanUndo());
  click("Seals", 2);
  ASSERT_TRUE(run(Cmd::InsertRow));
  type("Wolves");
  key(Qt::Key_Tab);
  EXPECT_TRUE(run(Cmd::DeleteRow)) << "from its empty cell";
  EXPECT_EQ(text(), before);
  click("Seals", 2);
  ASSERT_TRUE(run(Cmd::InsertRow));
  type("Wolves");
  key(Qt::Key_Tab);
  // The row has words now, though the cell of the caret is empty, so a second row is allowed.
  ASSERT_TRUE(run(Cmd::InsertRow));
  type("Foxes");
  const DKPageText now = vnkPageGetText(view().GetDKPage(0));
  // Text and boxes share their index, so the first letter of a word gives its box, and at() throws
  // for a word that isn't there. Heights count upwards: a lower row has the smaller value.
  const auto heightOf = [&now](istrview word) { return now.boxes.at(now.text.find(word)).bottom; };
  EXPECT_LT(heightOf(u"Foxes"), heightOf(u"Wolves") - 5);
  EXPECT_GT(heightOf(u"Foxes"), heightOf(u"Bears") + 5);
}

// Web pages draw such tables: what is typed behind a Tab must not land in the next row.
TEST_F(Typing, ReturnMakesARowBetweenLevelLines) {
  // The lines run 3 below each row, at 79, 69, 59 and 49, with nothing upright between the
  // columns.
  std::string content = "0.5 w ";
  for (const auto& [y, row] : {std::pair{82, "Seals) Tj 60 0 Td (12.50"},
                               {72, "Bears) Tj 60 0 Td (7.25"},
                               {62, "Birds) Tj 60 0 Td (40.75"},
                               {52, "Foxes) Tj 60 0 Td (18.00"}})
    content += "BT /F 6 Tf 12 " + std::to_string(y) + " Td (" + row + ") Tj ET 10 " + std::to_string(y - 3) +
               " m 110 " + std::to_string(y - 3) + " l S ";
  open(content.c_str());
  click("7.25", 4);
  key(Qt::Key_End);
  key(Qt::Key_Return);
  type("Crabs");
  key(Qt::Key_Tab);
  type("3.50");
  const std::string all = text(true);
  EXPECT_NE(all.find("7.25/Crabs/3.50/Birds/40.75"), std::string::npos) << all;
}

// Not every reading of a table finds an empty row, least of all above a sum and the title of the next part.
TEST_F(Typing, ANewRowIsFilledInWithTheMouse) {
  std::string content = "0.5 w 0.9 g 10 45 180 8 re f 0 g ";
  // y is the lower edge of a row: the words stand 2 above it, and a line is drawn on it if wanted.
  // The rows are 8 high.
  const auto add = [&content](int y, std::initializer_list<std::pair<int, const char*>> texts, bool line) {
    for (const auto& [x, text] : texts)
      content += "BT /F 5 Tf " + std::to_string(x) + " " + std::to_string(y + 2) + " Td (" + text + ") Tj ET ";
    if (line) content += "10 " + std::to_string(y) + " m 190 " + std::to_string(y) + " l S ";
  };
  add(85, {{12, "Item"}, {90, "Number"}, {160, "Price"}}, true);
  add(77, {{12, "Apples"}, {90, "12"}, {160, "4.50"}}, true);
  add(69, {{12, "Pears"}, {90, "7"}, {160, "3.20"}}, true);
  add(61, {{12, "Plums"}, {90, "30"}, {160, "9.90"}}, true);
  add(53, {{140, "Sum 17.60"}}, false);
  add(45, {{12, "Vegetables"}}, true);
  add(37, {{12, "Leeks"}, {90, "4"}, {160, "2.80"}}, true);
  add(29, {{12, "Beans"}, {90, "55"}, {160, "1.40"}}, true);
  open(content.c_str());
  click("9.90", 4);
  key(Qt::Key_Return);
  // Halfway between the two, where Return has made room. The places are read after the key, as it
  // moves what is below.
  const QPoint row(0, placeOf("Sum").y() - (placeOf("Sum").y() - placeOf("9.90").y()) / 2);
  for (const auto& [under, typed] : {std::pair{"30", "81"}, {"9.90", "6.10"}}) {
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, {placeOf(under, 1).x(), row.y()});
    type(typed);
    EXPECT_NEAR(placeOf(typed).y(), row.y(), 6) << text();
  }
  EXPECT_NE(text().find("Vegetables/"), std::string::npos) << text();
}

// In one of two days beside each other.
TEST_F(Typing, TabMakesAnEventOfABegunLine) {
  std::string content = "BT /F 5 Tf ";
  const auto add = [&content](int x, int y, const char* words) {
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + words + ") Tj ";
  };
  // The events are 20 apart, and each has its place 7 below its name. The second day lies 100 to
  // the right and has other times.
  int y = 90;
  for (const auto& [time, place, other, yard] : {std::tuple("9:00", "Hall", "9:15", "Garden"),
                                                 {"10:30", "Library", "11:00", "Kitchen"},
                                                 {"14:00", "Gate", "15:45", "Terrace"}}) {
    add(10, y, time), add(35, y, "Songs"), add(35, y - 7, place);
    add(110, y, other), add(135, y, "Games"), add(135, y - 7, yard);
    y -= 20;
  }
  open((content + "ET").c_str());
  click("Terrace");
  key(Qt::Key_End);
  // The line begins below Terrace, in the column of the names. Tab has to carry the time to the
  // column of the times and leave the caret beside it.
  key(Qt::Key_Return);
  type("17:00");
  key(Qt::Key_Tab);
  type("Party");
  EXPECT_NEAR(placeOf("17:00").x(), placeOf("15:45").x(), 3) << text();
  EXPECT_NEAR(placeOf("Party").y(), placeOf("17:00").y(), 2) << text();
}

TEST_F(Typing, TablesTakeRowsAndGiveThemBack) {
  open(
      "0.5 w 10 80 180 10 re S 10 70 180 10 re S 10 60 180 10 re S 100 60 m 100 90 l S BT /F 6 Tf 10 TL 12 82 Td "
      "(Seals) Tj 92 0 Td (12) Tj -92 0 Td T* (Bears) Tj 92 0 Td (7) Tj -92 0 Td T* (Birds) Tj 92 0 Td (40) Tj ET "
      "BT /F 6 Tf 10 45 Td (All of them live here.) Tj ET");
  const std::string before = text(true);
  click("Birds", 2);
  key(Qt::Key_Tab);
  type("0");
  // From the last cell of the table Tab makes another row.
  key(Qt::Key_Tab);
  type("Frogs");
  key(Qt::Key_Tab);
  type("3");
  EXPECT_EQ(text(true), "Seals/12/Bears/7/Birds/400/Frogs/3/All of them live here.");
  key(Qt::Key_Backtab);
  type("!");
  EXPECT_NE(text(true).find("Frogs!"), std::string::npos) << text(true);
  // The body is empty because the condition does the work, and run() ends the loop when nothing is
  // left to undo.
  while (text(true) != before && run(Cmd::Undo)) {
  }
  EXPECT_EQ(text(true), before);

  // A line more in a cell, or a row in the middle.
  click("7", 1);
  // Shift+Return stays in the cell, so "old" is below the 7 and Bears keeps the height of the
  // first line.
  key(Qt::Key_Return, Qt::ShiftModifier);
  type("old");
  EXPECT_NEAR(placeOf("old").x(), placeOf("7").x(), 2);
  EXPECT_NEAR(placeOf("Bears").y(), placeOf("7").y(), 4);
  while (text(true) != before && run(Cmd::Undo)) {
  }
  click("7", 1);
  key(Qt::Key_Return);
  type("Frogs");
  EXPECT_EQ(text(true), "Seals/12/Bears/7/Frogs/Birds/40/All of them live here.");
  key(Qt::Key_Tab);  // the last cell stays empty
  key(Qt::Key_Return);
  type("Cats");
  EXPECT_EQ(text(true), "Seals/12/Bears/7/Frogs/Cats/Birds/40/All of them live here.");

  // An empty row goes: one that nobody has filled, or not for long, and one that was emptied.
  key(Qt::Key_Backspace);
  // The empty word stands for a row that was never filled, the other for one that is emptied
  // letter by letter. One more Backspace takes the row and puts the caret behind the 7.
  for (const char* words : {"", "Frogs"}) {
    while (text(true) != before && run(Cmd::Undo)) {
    }
    click("7", 1);
    key(Qt::Key_Return);
    type(words);
    for (const char* each = words; *each; ++each) key(Qt::Key_Backspace);
    key(Qt::Key_Backspace);
    type("!");
    EXPECT_EQ(text(true), "Seals/12/Bears/7!/Birds/40/All of them live here.") << words;
  }
  while (text(true) != before && run(Cmd::Undo)) {
  }
  const QPoint below = placeOf("All of them");
  click("7", 1);
  // These keys empty a row that had words in the file, 1 letter and then 5. The row stays until
  // one more Backspace, and then what follows rises by 30 pixels.
  key(Qt::Key_Backspace);
  click("Bears", 5);
  for (int i = 0; i < 5; ++i) key(Qt::Key_Backspace);
  EXPECT_NEAR(placeOf("All of them").y(), below.y(), 2);
  key(Qt::Key_Backspace);
  EXPECT_EQ(text(true), "Seals/12/Birds/40/All of them live here.");
  EXPECT_NEAR(placeOf("All of them").y(), below.y() - 30, 2) << "10 points at three times their size";

  // All of a row is marked and goes, and is back in one step.
  while (text(true) != before && run(Cmd::Undo)) {
  }
  const QPoint end = placeOf("All of them");
  QTest::mousePress(view().viewport(), Qt::LeftButton, {}, placeOf("Bears"));
  QTest::mouseMove(view().viewport(), placeOf("Bears", 4));
  QTest::mouseMove(view().viewport(), placeOf("7"));
  // (196, 75) is 6 to the right of the table, whose edge is at 190, at the height of the row of
  // Bears.
  const QPoint behind = view().DocToClient(view().column().FromPage(0, {196, 75}).toPoint());
  QTest::mouseMove(view().viewport(), behind);  // nobody stops on the last letter
  QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, behind);
  EXPECT_EQ(copied(), "Bears\t7");
  key(Qt::Key_Delete);
  EXPECT_EQ(text(true), "Seals/12/Birds/40/All of them live here.");
  EXPECT_NEAR(placeOf("All of them").y(), end.y() - 30, 2) << "10 points at three times their size";
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(text(true), before);
}

// Whoever corrects a slip there must not lose the row.
TEST_F(Typing, RowsThatWaitToBeFilledInStay) {
  open(
      "0.5 w 10 80 180 10 re S 10 70 180 10 re S 10 60 180 10 re S 100 60 m 100 90 l S BT /F 6 Tf 10 TL 12 82 Td "
      "(Seals) Tj 92 0 Td (12) Tj -92 -20 Td (Birds) Tj 92 0 Td (40) Tj ET BT /F 6 Tf 10 45 Td (All of them live "
      "here.) Tj ET");
  const QPoint below = placeOf("All of them");
  // Goes into the first cell of the middle row, from 70 to 80, which is empty in the file already.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {},
                    view().DocToClient(view().column().FromPage(0, {40, 75}).toPoint()));
  key(Qt::Key_Backspace);
  type("x");
  EXPECT_NE(text().find("x"), std::string::npos);
  // One press takes the x, and the other two find nothing. The row came empty with the file, so it
  // stays, and the text below hasn't moved at all.
  for (int i = 0; i < 3; ++i) key(Qt::Key_Backspace);
  EXPECT_EQ(placeOf("All of them"), below);
}

TEST_F(Typing, AClickBelowTheTextOfACellGoesIntoIt) {
  open(
      "0.5 w 10 33 180 22 re S 10 55 180 22 re S 100 33 m 100 77 l S BT /F 8 Tf 12 68 Td (Seals) Tj 92 0 Td (Hall) Tj "
      "-92 -21 Td (Bears) Tj 92 0 Td (Yard) Tj ET");
  // 2.5 above the line at 55 that ends the upper cell. Yard, on 47, is nearer than Hall, on 68,
  // but the cell decides, and the caret goes behind Hall.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {},
                    view().DocToClient(view().column().FromPage(0, {150, 57.5}).toPoint()));
  type("s");
  EXPECT_NE(text().find("Halls"), std::string::npos) << text();
}

// What a keyboard needs for these signs differs.
TEST_F(Typing, SignsWithCtrlChangeTheMarkedText) {
  open(kText);
  const struct {
    Qt::Key key;
    Qt::KeyboardModifiers held;
    const char* step;
  } kKeys[] = {{Qt::Key_Semicolon, Qt::ShiftModifier, "Line Spacing"},
               {Qt::Key_Apostrophe, {}, "Line Spacing"},
               {Qt::Key_BracketLeft, {}, "Letter Spacing"},
               {Qt::Key_BraceRight, Qt::ShiftModifier, "Letter Spacing"},
               {Qt::Key_BracketRight, Qt::GroupSwitchModifier, "Letter Spacing"},
               {Qt::Key_Less, {}, "Font Size"},
               {Qt::Key_Greater, Qt::ShiftModifier, "Font Size"}};
  for (const auto& each : kKeys) {
    click("three", 2);
    key(each.key, each.held | Qt::ControlModifier);
    // The name of the undo step tells which command ran. The Undo after it gives the next key an
    // unchanged page.
    EXPECT_EQ(document().GetUndoName(), each.step) << each.key;
    ASSERT_TRUE(run(Cmd::Undo));
  }
}

TEST_F(Typing, WhatMayNotBeChangedCanBeCopied) {
  open(kText);
  // The mode isn't part of the window, so it is set back at the end for the tests that follow.
  GetRestrictions().SetWorkMode(WorkMode::Viewing);
  QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, placeOf("two", 1));
  EXPECT_EQ(copied(), "two");
  EXPECT_NE(messageOf([&] { type("x"); }), "") << "says why not";
  type("y");  // and only once: a second message would fail the test
  EXPECT_NE(text().find("One two three"), std::string::npos);
  GetRestrictions().SetWorkMode(WorkMode::Editing);
}

// The page is drawn anew in a band. It has to look as if all of it had been.
TEST_F(Typing, TheChangedBandShowsWhatThePageShows) {
  open(kText);
  click("two", 1);
  type("ping in the middle");
  // Leaves the text, so that no caret is in one picture and missing in the other.
  key(Qt::Key_Escape);
  const QImage band = view().viewport()->grab().toImage();
  // Draws all of it anew, and the wait gives that some time before the second picture.
  view().Redraw();
  QTest::qWait(200);
  const QImage whole = view().viewport()->grab().toImage();
  EXPECT_EQ(band, whole);
}

// Who deletes the line then that other programs leave empty deletes nothing else.
TEST_F(Typing, BehindADeletedParagraphTheCaretStandsBeforeTheNextOne) {
  openOnPaper(
      "BT /F 10 Tf 10 80 Td (The first paragraph is here.) Tj 20 -24 Td (A second one.) Tj -20 -24 Td (What follows) "
      "Tj "
      "0 -24 Td (And text below it.) Tj ET");
  click("A second");
  click("one.", 4, Qt::ShiftModifier);
  key(Qt::Key_Delete);
  const std::string left = text();
  EXPECT_EQ(left.find("second"), std::string::npos) << left;
  key(Qt::Key_Backspace);
  EXPECT_EQ(text(), left);
  type("X");
  // The caret was before the next paragraph all along, and the Backspace hasn't joined it to the
  // one above.
  EXPECT_NE(text().find("XWhat follows"), std::string::npos) << text();
}

// Items in other texts count on from the one that goes, so several places of the page change with one key.
TEST_F(Typing, AllPlacesThatADeletionChangesAreDrawnAnew) {
  open(
      "BT /F 5 Tf 1 0 0 1 10 90 Tm (1.) Tj 8 0 Td (The first thing is to be done.) Tj "
      "1 0 0 1 10 84 Tm (2.) Tj 8 0 Td (Another thing is to be done.) Tj "
      "1 0 0 1 10 78 Tm (3.) Tj 8 0 Td (One more thing is to be done.) Tj ET 10 50 80 20 re f "
      "BT /F 5 Tf 1 0 0 1 10 40 Tm (4.) Tj 8 0 Td (Below a picture it goes on.) Tj "
      "1 0 0 1 10 34 Tm (5.) Tj 8 0 Td (Here it ends.) Tj ET");
  // The two clicks reach from the second item to the third, so Delete takes one whole item. Then 3
  // becomes 2, 4 becomes 3 and 5 becomes 4, though the last two stand below the picture.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, placeOf("Another"));
  QTest::mouseClick(view().viewport(), Qt::LeftButton, Qt::ShiftModifier, placeOf("One more"));
  key(Qt::Key_Delete);
  EXPECT_NE(text().find("3.\tBelow"), std::string::npos) << text();
  key(Qt::Key_Escape);
  const QImage seen = view().viewport()->grab().toImage();
  view().Redraw();
  QTest::qWait(200);
  EXPECT_EQ(seen, view().viewport()->grab().toImage());
}

TEST_F(Typing, WithoutHyphenationTheTextIsSetAnewAtOnce) {
  open(kText);
  click("seven");
  const auto isParted = [this] {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
    return std::any_of(stories[0]->lines.begin(), stories[0]->lines.end(),
                       [](const DKTLLine& line) { return line.hyphen > 0; });
  };
  ASSERT_TRUE(run(Cmd::JustifyText));  // justified
  type(" internationalization of extraordinary representations characteristically");
  EXPECT_TRUE(isParted());
  const auto choose = [](bool on) {
    return [on](QDialog& sheet) {
      auto* box = sheet.findChild<QCheckBox*>("hyphenation");
      // The box may be on a page that isn't shown. Going up its parents until one is in the stack
      // finds that page, and the list has its rows in the order of the pages.
      for (QWidget* page = box; page; page = page->parentWidget())
        if (auto* pages = qobject_cast<QStackedWidget*>(page->parentWidget()))
          sheet.findChild<QListWidget*>()->setCurrentRow(pages->indexOf(page));
      box->setChecked(on);
      sheet.accept();
    };
  };
  answering({choose(false)}, [this] { run(Cmd::Preferences); });
  // No key was pressed in between, so the setting itself has to set the text anew.
  EXPECT_FALSE(isParted());
  // Turned on again, which also leaves the setting as the test found it.
  answering({choose(true)}, [this] { run(Cmd::Preferences); });
  EXPECT_TRUE(isParted());
}

// Of a paragraph that nobody has edited yet.
TEST_F(Typing, HyphensOfTheFileGoWithHyphenation) {
  // These hyphens are signs of the file at the ends of its lines, not ones that the layout has put
  // there. The page has no others, so a search for any hyphen is enough.
  open(
      "BT /F 10 Tf 12 TL 10 80 Td (One two three four five six inter-) Tj T* (nationally known words and some oth-) Tj "
      "T* (ers that follow) Tj ET");
  click("known");
  ASSERT_TRUE(run(Cmd::DisableHyphenation));
  const std::string seen = istrtoUTF8(vnkPageGetText(view().GetCurrentDKPage()).text);
  EXPECT_EQ(seen.find('-'), seen.npos) << seen;
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_NE(istrtoUTF8(vnkPageGetText(view().GetCurrentDKPage()).text).find("inter-"), seen.npos);
}

// Who clicks there wants to change the words. A drag says that new text is wanted.
TEST_F(Typing, AClickOnAPictureOfTextOpensNoBox) {
  const auto isShown = [this](const char* text) {
    const QList<QLabel*> cells = frame().GetStatusBar().findChildren<QLabel*>();
    return std::any_of(cells.begin(), cells.end(), [&](const QLabel* each) { return each->text().startsWith(text); });
  };
  const auto at = [this](double x, double y) {
    return view().DocToClient(view().column().FromPage(0, {x, y}).toPoint());
  };
  // A scan in two strips, with room below it.
  const std::string strip = " cm BI /W 1 /H 1 /CS /G /BPC 8 ID \x99 EI Q ";
  open(("q 180 0 0 40 10 60" + strip + "q 180 0 0 40 10 20" + strip).c_str());
  QTest::qWait(300);  // until the status bar takes another text
  // (50, 50) is in the lower strip and brings only a message, while (50, 10) is below the picture
  // and takes the x.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(50, 50));
  EXPECT_TRUE(isShown("This is a picture of text."));
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(50, 10));
  type("x");
  EXPECT_EQ(text(), "x");
  // Once its text was recognised, that is no longer true, and an empty place takes new text.
  open(("q 180 0 0 80 10 20" + strip + "BT 3 Tr /F1 12 Tf 20 80 Td (Read) Tj ET").c_str());
  // Text in mode 3 isn't painted, which is how recognised text lies on a scan. (50, 40) is on the
  // picture but away from "Read" at 80.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(50, 40));
  type("x");
  EXPECT_NE(text().find('x'), std::string::npos) << text();
}

// What is pasted from the menu goes where it was opened.
TEST_F(Typing, TheMenuIsForTheTextUnderThePointer) {
  open(kText);
  click("three", 2);
  // Sends the event itself with its reason. A menu that opened is closed again, so that keys reach
  // the page.
  const auto menuAt = [this](const char* word, QContextMenuEvent::Reason reason) {
    const QPoint place = placeOf(word, 2);
    QContextMenuEvent event(reason, place, view().viewport()->mapToGlobal(place));
    QApplication::sendEvent(view().viewport(), &event);
    if (QWidget* menu = QApplication::activePopupWidget()) menu->close();
  };
  menuAt("Last", QContextMenuEvent::Mouse);
  type("Q");
  EXPECT_NE(text().find("LaQst"), std::string::npos) << text();
  // The event has a place in "three", but with the keyboard as its reason it must not move the
  // caret, which is still behind the first Q.
  menuAt("three", QContextMenuEvent::Keyboard);
  type("Q");
  EXPECT_NE(text().find("LaQQst"), std::string::npos) << text();
}

// Below all of the row before it.
TEST_F(Typing, ReturnMakesARowOfAListAndTabGoesOnInIt) {
  std::string rows = "BT /F 5 Tf 6 TL ";
  int y = 90;
  // Each row has a name at 10, two lines at 60, the second 6 lower, and a price at 140 made of its
  // height: 2.90, 2.74 and 2.58.
  for (const char* name : {"Coffee", "Cakes", "Juice"}) {
    const std::string at = " " + std::to_string(y) + " Tm (", own = name;
    rows += "1 0 0 1 10" + at + own + ") Tj 1 0 0 1 60" + at + "They come from the) Tj T* (garden of " + own + ") Tj ";
    rows += "1 0 0 1 140" + at + "2." + std::to_string(y) + ") Tj ";
    y -= 16;
  }
  open((rows + "ET").c_str());
  click("2.74", 5);
  for (int i = 0; i < 2; ++i) key(Qt::Key_Return);
  type("Tea");
  key(Qt::Key_Tab);
  type("with milk");
  key(Qt::Key_Tab);
  type("3.50");
  const QPoint tea = placeOf("Tea"), milk = placeOf("with milk"), price = placeOf("3.50");
  EXPECT_NEAR(tea.x(), placeOf("Cakes").x(), 2);
  EXPECT_NEAR(milk.x(), placeOf("garden of Cakes").x(), 2);
  EXPECT_NEAR(price.x(), placeOf("2.74").x(), 2);
  EXPECT_NEAR(tea.y(), milk.y(), 2);
  EXPECT_NEAR(tea.y(), price.y(), 2);
  // In the window y grows downwards. The new row has to clear the second line of the middle text,
  // not only the price, and Juice has to make way.
  EXPECT_GT(tea.y(), placeOf("garden of Cakes").y() + 5);
  EXPECT_GT(placeOf("Juice").y(), tea.y() + 5);
}

// Words that Return has begun below a value are a line of it, until Tab makes them a label.
TEST_F(Typing, TabMakesARowOfALabelThatReturnHasBegun) {
  std::string rows = "BT /F 5 Tf ";
  int y = 90;
  for (const char* row : {"Contact:) Tj 50 0 Td (Sarah", "Letter:) Tj 50 0 Td (of March", "Subject:) Tj 50 0 Td (Bread",
                          "Place:) Tj 50 0 Td (Bristol"}) {
    rows += "1 0 0 1 90 " + std::to_string(y) + " Tm (" + row + ") Tj ";
    y -= 8;
  }
  rows +=
      "1 0 0 1 20 40 Tm 6 TL (We thank you for your letter, and have read with joy that) Tj T* (you would like to "
      "bake with us. Please come on Friday.) Tj ";
  open((rows + "ET").c_str());
  click("of March", 8);
  key(Qt::Key_Return);
  type("Policy:");
  // Tab moves the words from the column of Sarah to that of Letter, and what is typed next starts
  // where they were.
  key(Qt::Key_Tab);
  type("SM-9");
  EXPECT_NEAR(placeOf("Policy").x(), placeOf("Letter").x(), 2);
  EXPECT_NEAR(placeOf("SM-9").x(), placeOf("Sarah").x(), 2);
  EXPECT_NEAR(placeOf("SM-9").y(), placeOf("Policy").y(), 2);
  EXPECT_GT(placeOf("Subject").y(), placeOf("Policy").y() + 5);
}

// Two lists of events beside each other may look like one table, and then no row can stand below one of them.
TEST_F(Typing, TabLosesNoWordsWhereNoRowCanStand) {
  std::string events = "BT ";
  for (const int x : {10, 105}) {
    // y begins anew for each list, so both have events at 180, 165, 150 and 135, and their rows
    // are level.
    int y = 180;
    for (const char* name : {"Opening", "Tales", "Ghosts", "Songs"}) {
      // y is captured by reference, as it falls by 15 with each event. down is 0 for the time and
      // the name, and 5 for the place below.
      const auto at = [&y](int left, int down) {
        return "1 0 0 1 " + std::to_string(left) + " " + std::to_string(y - down) + " Tm (";
      };
      const std::string own = name + std::to_string(x);
      events += "/F 5 Tf " + at(x, 0) + std::to_string(x + y) + ") Tj " + at(x + 20, 0) + own + ") Tj /F 4 Tf " +
                at(x + 20, 5) + "Tent of " + own + ") Tj ";
      y -= 15;
    }
  }
  open((events + "/F 5 Tf 1 0 0 1 10 100 Tm (Children are free.) Tj ET").c_str());
  click("Tent of Songs105", 16);
  key(Qt::Key_Return);
  type("2130");
  key(Qt::Key_Tab);
  type("Fire");
  EXPECT_NE(text().find("2130"), std::string::npos) << text();
  EXPECT_NE(text().find("Fire"), std::string::npos) << text();
  // Both words have to be to the right of the names in the first list.
  const int left = placeOf("Songs10").x() + 20;
  EXPECT_GT(placeOf("2130").x(), left) << "in its own list";
  EXPECT_GT(placeOf("Fire").x(), left);
}

// Many programs write each letter by itself, and an edit leaves nothing of those that it moves.
TEST_F(Typing, MarksOfBlanksAndLineEndsGoWithTheText) {
  std::string letters = "BT /F 10 Tf ";
  int x = 1000;
  // x counts in hundredths of a point: 556 is 5.56, the width of these Helvetica letters at 10
  // points, and 278 that of a blank. The first letters begin at 10.00, 15.56 and 21.12.
  for (const char letter : std::string("one noon banana")) {
    letters += "1 0 0 1 " + std::to_string(x / 100.0) + " 80 Tm (" + letter + ") Tj ";
    x += letter == ' ' ? 278 : 556;
  }
  open((letters + "ET").c_str());
  click("one", 1);
  // The wide letters push the rest to the right, so an old blank that is still marked could show
  // inside "banana".
  type("WWW");
  ASSERT_TRUE(run(Cmd::NonPrintingCharacters));
  // The word with 9 pixels above and below. It stops 3 short of its end, to keep out a mark of the
  // line end.
  const QRect word(placeOf("banana") - QPoint(0, 9), placeOf("banana", 6) + QPoint(-3, 9));
  const QImage seen = view().viewport()->grab(word).toImage();
  int marked = 0;
  for (int i = 0; i < seen.width() * seen.height(); ++i) {
    // One index runs over all pixels: the remainder is the column, the quotient the row. What is
    // much more blue than red counts as a mark.
    const QColor colour = seen.pixelColor(i % seen.width(), i / seen.width());
    marked += colour.blue() > colour.red() + 100;
  }
  ASSERT_TRUE(run(Cmd::NonPrintingCharacters));
  // Too narrow a piece would hold no marks for the wrong reason.
  EXPECT_GT(word.width(), 40);
  EXPECT_EQ(marked, 0);
}

TEST_F(Typing, ACopiedRowComesBackAsARow) {
  open(
      "BT /F 8 Tf 10 80 Td (Mario Kart) Tj 90 0 Td (1) Tj 60 0 Td (44.99) Tj ET "
      "BT /F 8 Tf 10 60 Td (Other) Tj 90 0 Td (2) Tj 60 0 Td (14.99) Tj ET");
  const QPoint from = placeOf("Mario"), to = placeOf("44.99", 5);
  QTest::mousePress(view().viewport(), Qt::LeftButton, {}, from - QPoint(2, 0));
  for (int step = 1; step <= 4; ++step) QTest::mouseMove(view().viewport(), from + (to - from) * step / 4);
  QTest::mouseMove(view().viewport(), to + QPoint(4, 0));
  QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, to + QPoint(4, 0));
  ASSERT_TRUE(run(Cmd::Copy));
  // x is 12 here, but the copy has to begin at 10 and 160 like its source: the columns count and
  // not the click. Only the height, 30, comes from the mouse.
  const QPoint free = view().DocToClient(view().column().FromPage(0, {12, 30}).toPoint());
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, free);
  ASSERT_TRUE(run(Cmd::Paste));
  const DKPageText page = vnkPageGetText(view().GetCurrentDKPage());
  for (const auto& [word, left] : {std::pair(u"Mario", 10), {u"44.99", 160}}) {
    const std::size_t first = page.text.find(word), second = page.text.find(word, first + 1);
    ASSERT_NE(second, istr::npos) << istrtoUTF8(page.text);
    EXPECT_NEAR(page.boxes[second].left, left, 0.1);
    EXPECT_NEAR(page.boxes[second].height(), page.boxes[first].height(), 0.1);
    EXPECT_NEAR(rectCentre(page.boxes[second]).y, 30, 2);
  }
}

// The end of the text may be many pages away.
TEST_F(Typing, TheCaretComesBackWhenAllIsMarkedNoMore) {
  open(kText);
  click("three", 3);
  ASSERT_TRUE(run(Cmd::SelectAll));
  // The caret returns behind "thr", not to an end of what was marked.
  key(Qt::Key_Escape);
  type("X");
  EXPECT_NE(text().find("thrXee"), std::string::npos) << text();
}

// Beside the last line of a cell the next row is nearer than the figures of this one.
TEST_F(Typing, ARowIsMarkedFromCornerToCorner) {
  open(
      "0.5 w 10 10 150 30 re S 10 40 150 30 re S 60 10 m 60 70 l S 110 10 m 110 70 l S "
      "BT /F 6 Tf 7 TL 12 62 Td (Tooth) Tj T* (brush) Tj T* (black) Tj 50 14 Td (1) Tj 50 0 Td (4.50) Tj ET "
      "BT /F 6 Tf 12 33 Td (Paper) Tj 50 0 Td (2) Tj 50 0 Td (3.90) Tj ET");
  // The pointer ends right of 4.50 but 4 pixels below "black", which stands on 48. 4.50 is on 62
  // and 3.90 on 33, so the nearest figure is one of the next row.
  const QPoint from = placeOf("Tooth") - QPoint(2, 0), to{placeOf("4.50", 4).x() + 4, placeOf("black").y() + 4};
  QTest::mousePress(view().viewport(), Qt::LeftButton, {}, from);
  for (int step = 1; step <= 4; ++step) QTest::mouseMove(view().viewport(), from + (to - from) * step / 4);
  QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, to);
  // The lines of a cell are joined with blanks, the cells with tabs.
  EXPECT_EQ(copied(), "Tooth brush black\t1\t4.50");
}

// Top is the usual state: it changes nothing, and brings back what the others took.
TEST_F(Typing, TextThatBeginsAtTheTopGoesOnBelow) {
  const std::string line = "(A line of words that fills its width well) Tj T* ";
  const std::string page = "BT /F 10 Tf 12 TL 10 88 Td " + line + line + "(and an end.) Tj ET";
  // The second round sets another alignment first, so Top has something to take back.
  for (const std::vector<int>& commands :
       {std::vector<int>{Cmd::AlignTextTop}, {Cmd::AlignTextTop + 1, Cmd::AlignTextTop}}) {
    open(page.c_str());
    click("width");
    for (const int command : commands) ASSERT_TRUE(run(command));
    type("more and more words that need some lines of their own now, and even more of them, ");
    const DKPageText seen = vnkPageGetText(view().GetCurrentDKPage());
    const std::size_t end = seen.text.find(u"an end.");
    ASSERT_NE(end, istr::npos);
    // Text modes 3 and 7 of PDF paint nothing, and both have the two lowest bits set.
    EXPECT_NE(seen.owners[end]->mode & 3, 3) << "it is to be seen";
  }
}

// Behind its end stands the number of the next item.
TEST_F(Typing, AnItemStaysSelectedWhenItsFormatIsTakenBack) {
  open(
      "BT /F 10 Tf 12 TL 10 80 Td (We need these things:) Tj T* (1. Roof repair) Tj T* (2. New chairs) Tj T* "
      "(3. Paint) Tj ET");
  QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, placeOf("Roof", 2));
  click("Roof", 2);
  const std::string item = copied();
  EXPECT_EQ(item.substr(0, 11), "Roof repair");
  ASSERT_TRUE(run(Cmd::Bold));
  ASSERT_TRUE(run(Cmd::Undo));
  // Bold and its Undo both change the item, and the marking must neither shrink nor reach the
  // number of the next one.
  EXPECT_EQ(copied(), item);
  type("Roof done");
  EXPECT_NE(text().find("Roof done"), std::string::npos) << text();
  EXPECT_NE(text().find("New chairs"), std::string::npos) << text();
}
