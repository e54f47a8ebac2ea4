// A new row stands in the places of the row where Return was pressed, whatever table the page was taken for.

#include "corvan2/flow/begunline.h"
#include "corvan2/flow/newrows.h"
#include "corvan2/flow/rows/listrows.h"
#include "corvan2/flow/textboxes.h"
#include "corvan2/flow/treerow.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/readpage.h"
#include "dkd/font/dkfontlookup.h"
#include "tests/corvan2/flowingpages.h"

namespace {

using Texts = std::vector<std::tuple<int, int, const char*>>;

// Puts the drawing operators first and then one text object in which each entry gets its own Tm,
// so x and y are absolute page positions of the baseline. The text goes into the PDF string as it
// stands, without escaping. A parenthesis or backslash in it therefore acts as PDF syntax, and an
// entry may close its string and add operators, as the Burglary label further down does.
PdfBuilder pageOf(const Texts& texts, const std::string& drawn = "") {
  std::string content = drawn + " BT /F 9 Tf ";
  for (const auto& [x, y, text] : texts)
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  return letterPage(content + "ET");
}

// Labels with their amounts, in two halves of a box with a line between them.
Texts payslip() {
  // The amounts share their right edge, not their left one. At 9 points a digit is about 5 wide
  // and the point 2.5, so 239.60 from 511 and 95.84 from 516 both end near 538.5. Rows are 16
  // apart, and the last text at 610 stands below the box, whose foot is at 630.
  return {{60, 700, "Payments"}, {310, 700, "Deductions"}, {60, 680, "Salary"},
          {246, 680, "2150.00"}, {310, 680, "Tax"},        {511, 680, "239.60"},
          {60, 664, "Overtime"}, {256, 664, "96.00"},      {310, 664, "Insure"},
          {516, 664, "95.84"},   {60, 648, "Travel"},      {256, 648, "45.00"},
          {310, 648, "Pension"}, {511, 648, "107.50"},     {60, 610, "Net pay for September"}};
}
// Three uprights at 50, 290 and 550 and one rule at the foot. Nothing is drawn between the rows or
// above them, so the rows can be told by their texts alone.
constexpr char kHalves[] = "0.5 w 50 630 m 50 715 l 290 630 m 290 715 l 550 630 m 550 715 l 50 630 m 550 630 l S";

// Types a text into a cell of a new row, and gives the place of its end.
double typeInto(const EditedPage& edited, const VNKNewRow& made, std::size_t column, istrview text) {
  // Fills one cell in either of two ways. An empty cell gets a new text box in its room; a cell
  // that leads into existing text leaves at.story set, and the words are inserted there. The
  // returned end is measured for a new box alone: the other way gives 0 even though the text was
  // typed, so a caller that checks the end needs a cell that is still empty.
  DKTLSelection at;
  const std::optional<VNKEmptyCell> cell = vnkEnterCell(made.GetCell(column), at);
  if (!cell && at.story) {  // the text above goes on there
    EXPECT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, text); }), 0);
  }
  // Reached both after typing into an existing story and when there was neither a cell nor a
  // story. Past this line the cell is known to exist.
  if (!cell) return 0;
  DKFont* font = dkDocGetDefaultFont(edited.doc());
  EXPECT_EQ(vnkPageNewTextBox(edited.page(), cell->room, font, 9, text, at), 0);
  EXPECT_EQ(vnkBeginInCell(*cell, at), 0);
  // Read after vnkBeginInCell, so x and width are those of the line as it finally stands in the
  // cell. It is the first line of the story, so a text that wraps would be measured by that line
  // and not by its last one.
  const DKTLLine& line = at.story->lines.front();
  return line.x + line.width;
}

// Types a line below the one of a caret, and Tab behind it. Gives its words; none where it is no row.
istr makeRowOf(DKTLSelection& caret, istrview text, VNKNewRow& made) {
  // The order matters: Return comes first, then Begin marks the fresh line while it is still
  // empty, and then the words are typed that IsRow looks for. MakeRow hands the words back instead
  // of leaving them to the caller's caret, which is why tests type the returned words into a cell
  // of the new row again.
  VNKBegunLine line;
  istr words;
  EXPECT_EQ(typeAt(caret, u"\n"), 0);
  line.Begin(caret);
  EXPECT_EQ(typeAt(caret, text), 0);
  // MakeRow runs only if IsRow agrees. The words are cleared on a refusal and on an error alike,
  // since MakeRow might have filled them before it failed; an empty result thus stands for both.
  if (!line.IsRow(caret) || line.MakeRow(caret, made, words) != 0) words.clear();
  return words;
}

}  // namespace

// Return behind the last amount of the right half. The row above ends at 538.5, and the shorter
// 8.00 has to end there too, which shows that the new cell took over the right alignment and not
// the left edge at 511. The amount is typed before the label, so neither cell depends on the other
// being filled first.
TEST(OwnRow, AmountsEndBelowThoseAbove) {
  const EditedPage edited(pageOf(payslip(), kHalves));
  const DKTLSelection caret = placeBehind(edited.page(), u"107.50");
  ASSERT_TRUE(vnkEndsTableRow(caret));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(caret, made), 0);
  EXPECT_NEAR(typeInto(edited, made, 1, u"8.00"), 538.5, 1);
  typeInto(edited, made, 0, u"Loan");
  // placeOf gives the left edge and a height that is 3 below the baseline for this type of 9
  // points. The new row has its baseline at 648 - 16 = 632 and so reads 629; the text at 610 goes
  // down by the same 16 to 594 and reads 591.
  EXPECT_EQ(placeOf(edited.page(), u"Loan"), "310 629");
  EXPECT_EQ(placeOf(edited.page(), u"Net pay"), "60 591");
}

// The row is added in the middle of the right half, behind the amount at 664. Loan takes the
// height 648 and Pension goes to 632, while Travel, which stood level with Pension in the left
// half, keeps 648.
TEST(OwnRow, TheOtherHalfOfABoxKeepsItsRows) {
  const EditedPage edited(pageOf(payslip(), kHalves));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(placeBehind(edited.page(), u"95.84"), made), 0);
  typeInto(edited, made, 0, u"Loan");
  typeInto(edited, made, 1, u"8.00");
  EXPECT_EQ(placeOf(edited.page(), u"Loan"), "310 645");
  EXPECT_EQ(placeOf(edited.page(), u"Pension"), "310 629");
  EXPECT_EQ(placeOf(edited.page(), u"Travel"), "60 645");
  EXPECT_EQ(placeOf(edited.page(), u"Net pay"), "60 591") << "it stands below both";
}

// In a list that is no table the columns make room for a new row once, not each by itself.
TEST(OwnRow, AListMakesRoomForARowOnce) {
  // Rows are 15 apart and nothing is drawn, so label and amount are tied together by their heights
  // alone. The new row takes the place of Shipping at 685, and Shipping and 5.90 both have to go
  // to 670.
  const EditedPage edited(pageOf({{60, 700, "Goods"},
                                  {400, 700, "142.00"},
                                  {60, 685, "Shipping"},
                                  {405, 685, "5.90"},
                                  {60, 670, "Total"},
                                  {400, 670, "147.90"},
                                  {60, 630, "The goods will leave our house in the first week of March."}}));
  const DKTLSelection caret = placeBehind(edited.page(), u"142.00");
  ASSERT_TRUE(vnkEndsTableRow(caret));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(caret, made), 0);
  typeInto(edited, made, 0, u"Box");
  const DKTLSelection typed = placeBehind(edited.page(), u"Box");
  // The new row must recognise a caret in its own cell, and the way from there must have a goal
  // while the second cell is still empty. The row is passed to vnkFindTableWay, since the page
  // itself has no text there yet that would show the cell.
  ASSERT_TRUE(made.Holds(edited.page(), vnkGetCaretPlace(typed)));
  const std::optional<VNKTableWay> way = vnkFindTableWay(edited.page(), vnkGetCaretPlace(typed), false, made);
  ASSERT_TRUE(way && way->to);
  // Filling the second cell must not move anything again. If the amounts made room by themselves,
  // 5.90 would read 652 and no longer stand beside Shipping at 667.
  typeInto(edited, made, 1, u"3.00");
  EXPECT_EQ(placeOf(edited.page(), u"Box"), "60 682");
  EXPECT_EQ(placeOf(edited.page(), u"Shipping"), "60 667");
  EXPECT_EQ(placeOf(edited.page(), u"5.90"), "405 667");
}

// Cards beside each other: what is below the other one stays, too, and so does what runs below both, as long as that
// column reaches farther down.
TEST(OwnRow, CardsBesideAListStay) {
  // The right card spans 600 to 720. At the left one card spans 650 to 720 and another 560 to 635.
  // Made 16 longer, the right card would end at 584, still above the foot of the left column at
  // 560, so the text at 530 has no reason to move.
  std::string content = "0.5 w 350 600 200 120 re S 50 650 280 70 re S 50 560 280 75 re S BT /F 9 Tf ";
  const auto add = [&content](int x, int y, const std::string& text) {
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  };
  // The rows stand at 700, 684, 668 and 652, and each price is the height of its row. That makes
  // every price unique, so 684.00 finds the row of Tax.
  int y = 700;
  for (const char* name : {"Room", "Tax", "Parking", "Breakfast"}) {
    add(360, y, name), add(510, y, std::to_string(y) + ".00");
    y -= 16;
  }
  add(60, 697, "Guest"), add(160, 697, "Helen Brandt"), add(60, 675, "Bed"), add(160, 675, "one, large");
  add(60, 615, "Free cancellation until 10 June"), add(50, 530,
                                                       "Need help? Call us at any time of the day, or write "
                                                       "to us, and please have the number of your room ready.");
  const EditedPage edited(letterPage(content + "ET"));
  const Point at = vnkGetCaretPlace(placeBehind(edited.page(), u"684.00"));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), at, made), 0);
  // Parking goes from 668 to 652 and reads 649. The three texts after it read 3 below the
  // baselines they were given, 675, 615 and 530, so they have not moved.
  EXPECT_EQ(placeOf(edited.page(), u"Parking"), "360 649");
  EXPECT_EQ(placeOf(edited.page(), u"Bed"), "60 672");
  EXPECT_EQ(placeOf(edited.page(), u"Free cancellation"), "60 612");
  EXPECT_EQ(placeOf(edited.page(), u"Need help"), "50 527");
}

// In labels with their values Return makes a line more of the value, until Tab follows.
TEST(OwnRow, TabMakesARowOfABegunLine) {
  // Labels and values 12 apart, with a separate text at 640 below them. Return behind SL/4471 is
  // not taken as the end of a table row, so a line has to be begun and then turned into a row.
  const EditedPage edited(pageOf({{360, 720, "Your contact:"},
                                  {470, 720, "Sarah Lind"},
                                  {360, 708, "Our ref.:"},
                                  {470, 708, "SL/4471"},
                                  {360, 696, "Your letter:"},
                                  {470, 696, "3 March 2026"},
                                  {360, 684, "Date:"},
                                  {470, 684, "11 March 2026"},
                                  {60, 640, "Your shop insurance: renewal on 1 April 2026"}}));
  DKTLSelection caret = placeBehind(edited.page(), u"4471");
  ASSERT_FALSE(vnkEndsTableRow(caret));
  VNKBegunLine line;
  // Holds the caret by reference, so each call goes on where the one before it ended, and line and
  // the later checks see the same moved caret.
  const auto type = [&caret](istrview text) { return typeAt(caret, text); };
  ASSERT_EQ(type(u"\n"), 0);
  // Begin belongs between Return and the first word. A line that is still empty is refused, and
  // the same line is accepted as soon as it has words.
  line.Begin(caret);
  EXPECT_FALSE(line.IsRow(caret)) << "it has no words";
  ASSERT_EQ(type(u"Policy:"), 0);
  ASSERT_TRUE(line.IsRow(caret));
  VNKNewRow made;
  istr words;
  ASSERT_EQ(line.MakeRow(caret, made, words), 0);
  EXPECT_EQ(istrtoUTF8(words), "Policy:");
  // The words taken from the begun line go into the first cell, although Return was pressed in the
  // column of the values. Policy: thus ends up at 360, under the labels, and not at 470.
  typeInto(edited, made, 0, words);
  typeInto(edited, made, 1, u"SM-9");
  EXPECT_EQ(placeOf(edited.page(), u"Policy"), "360 693");
  EXPECT_EQ(placeOf(edited.page(), u"SM-9"), "470 693");
  // Your letter goes from 696 to 684 and reads 681, one step of 12 in all. The line that Return
  // had opened in the value therefore leaves no gap of its own behind.
  EXPECT_EQ(placeOf(edited.page(), u"Your letter"), "360 681");
  // The same object is asked with a caret in another line, so IsRow goes by the place of the caret
  // and not just by an earlier Begin.
  EXPECT_FALSE(line.IsRow(placeBehind(edited.page(), u"Date:"))) << "nobody has begun that";
}

// Return behind the place of an event, in one of two programmes beside each other.
TEST(OwnRow, TabMakesAnEventOfALineBegunBelowAPlace) {
  Texts texts;
  int y = 720;
  // The type of the list is deduced from its first entry, which is why that one names std::tuple;
  // the braced ones are converted to it.
  for (const auto& [time, name, place, other] : {std::tuple("9:00", "Welcome", "Hall", "Garden"),
                                                 {"10:15", "First aid", "Room 4", "Kitchen"},
                                                 {"14:00", "Guided tour", "Gate", "Terrace"}}) {
    // An event takes two lines: time and name at y, the place 12 lower and under the name. The
    // events follow each other at 720, 684 and 648, so a new one belongs 36 below the last and not
    // 12.
    texts.insert(texts.end(), {{60, y, time}, {110, y, name}, {110, y - 12, place}});
    texts.insert(texts.end(), {{320, y, time}, {370, y, "Games"}, {370, y - 12, other}});
    y -= 36;
  }
  const EditedPage edited(pageOf(texts));
  // The caret is in the column at 370, below the last place at 636. The time typed there must
  // still land at 320, in the column of the times.
  DKTLSelection caret = placeBehind(edited.page(), u"Terrace");
  VNKNewRow made;
  const istr words = makeRowOf(caret, u"17:00", made);
  ASSERT_EQ(words, u"17:00");
  typeInto(edited, made, 0, words);
  typeInto(edited, made, 1, u"Party");
  // The last event stands at 648, so the new one gets 648 - 36 = 612 and reads 609. Gate at 636
  // reads 633 and has stayed, since it belongs to the other programme.
  EXPECT_EQ(placeOf(edited.page(), u"17:00"), "320 609");
  EXPECT_EQ(placeOf(edited.page(), u"Party"), "370 609");
  EXPECT_EQ(placeOf(edited.page(), u"Gate"), "110 633");
}

// Cards beside each other stay as high as each other, and what is below them goes down as one.
TEST(OwnRow, ANewOneMakesTheCardsBesideItHigher) {
  Texts texts{
      {60, 720, "Opening hours"}, {320, 720, "Contact"}, {320, 704, "Phone 052 555"}, {320, 688, "Fax 052 556"}};
  // Four days at 704, 688, 672 and 656 fill the left card, whose foot is at 640. A fifth one would
  // stand at 640, right on that edge, so the card has to grow. The right card has free space at
  // its foot and must grow all the same.
  int y = 704;
  for (const char* const day : {"Monday", "Tuesday", "Thursday", "Friday"}) {
    texts.insert(texts.end(), {{60, y, day}, {160, y, "8:00 - 18:00"}});
    y -= 16;
  }
  texts.insert(texts.end(), {{60, 600, "Marit Solberg"}, {320, 600, "Jonas Falk"}});
  const EditedPage edited(pageOf(texts, ".9 g 50 640 200 100 re f 310 640 200 100 re f 0 g"));
  VNKNewRow made;
  DKTLSelection caret = placeBehind(edited.page(), u"Friday");
  ASSERT_EQ(vnkPageAddRow(edited.page(), vnkGetCaretPlace(caret), made), 0);
  typeInto(edited, made, 0, u"Saturday");
  // Both names stood at 600 and go down by the 16 of one row to 584, which reads 581. One of them
  // alone would show that only its own column had moved.
  EXPECT_EQ(placeOf(edited.page(), u"Marit"), "60 581");
  EXPECT_EQ(placeOf(edited.page(), u"Jonas"), "320 581");
  std::vector<double> feet;
  // Collects the lower edges of the drawn areas that are found. There must be two, one for each
  // card, and both go from 640 to 640 - 16 = 624.
  for (const VNKDrawn& card : vnkPageFindDrawn(edited.page(), 50)) feet.push_back(card.box.bottom);
  ASSERT_EQ(feet.size(), 2U);
  EXPECT_NEAR(feet[0], 624, 1);
  EXPECT_NEAR(feet[1], 624, 1);
}

// Return behind a label stands before the mark of its note, and before the dots that lead to its figures.
TEST(OwnRow, TabMakesARowBelowALabelThatEndsWithDots) {
  // The entry for Burglary uses the fact that pageOf does not escape. It closes its own string,
  // sets a raised 2 in 5 point type, goes back to the baseline and to 9 points, and opens a new
  // string for the dots, which pageOf then closes.
  const EditedPage edited(pageOf({{60, 720, "Robbery . . . . . . . . . . ."},
                                  {180, 720, "102.1"},
                                  {230, 720, "25.5"},
                                  {60, 708, "Burglary) Tj 3 Ts /F 5 Tf (2) Tj 0 Ts /F 9 Tf ( . . . . . . . . . ."},
                                  {180, 708, "240.9"},
                                  {230, 708, "60.3"},
                                  {60, 696, "Arson . . . . . . . . . . . . ."},
                                  {185, 696, "98.8"},
                                  {230, 696, "43.7"},
                                  {60, 684, "Fraud . . . . . . . . . . . . ."},
                                  {180, 684, "173.7"},
                                  {235, 684, "5.1"},
                                  {60, 640, "All of them were told by the police."}}));
  // The caret stands between the label and its raised mark, in the middle of the line. Return
  // there must not take the mark and the dots along into the new line.
  DKTLSelection caret = placeBehind(edited.page(), u"Burglary");
  VNKNewRow made;
  const istr words = makeRowOf(caret, u"Piracy", made);
  ASSERT_EQ(words, u"Piracy");
  EXPECT_EQ(istrtoUTF8(words), "Piracy");
  // columns holds the edges of the cells, one more than there are cells: four edges for the label
  // and its two figures. A column made of the dots would add a fifth.
  ASSERT_EQ(made.columns.size(), 4U) << "dots are no column";
  typeInto(edited, made, 0, words);
  typeInto(edited, made, 1, u"11.1");
  // The label is found together with its mark, at 708 and thus reading 705, so the two are still
  // side by side. Piracy takes the height 696.
  EXPECT_EQ(placeOf(edited.page(), u"Burglary2"), "60 705");
  EXPECT_EQ(placeOf(edited.page(), u"Piracy"), "60 693");
  // Compares the height alone by skipping three digits and a blank. The left edge depends on the
  // width of the figure, as 102.1 at 180 and 98.8 at 185 show.
  EXPECT_EQ(placeOf(edited.page(), u"11.1").substr(4), "693");
}

// A task that is typed below another one gets no number, but is no number itself. Beside a name a whole row begins.
TEST(OwnRow, WordsOfABegunLineStayBehindNumbers) {
  // Each case names the text behind which Return is pressed, the words typed, and the column in
  // which the new row has to begin. first is the text in the first cell of the row at 680, not of
  // the first row; others fills that cell in the remaining rows. The last case replaces the
  // numbers by names.
  const struct {
    istrview behind, words;
    std::size_t column;
    const char *first = "12", *others = "7";
  } kCases[] = {{u"12", u"Rent", 0},
                {u"Sell", u"Rent", 1},
                {u"Sell", u"13", 0},
                {u"May", u"Rent", 0},
                {u"Sell", u"Rent", 0, "Mills", "Jones"}};
  // Below Sell, Rent begins at column 1 and leaves the cell for the number free, but 13 goes to
  // column 0, as it could be such a number. With Mills and Jones in the first column the same Rent
  // begins at 0. Below 12 or May it begins at 0 as well.
  for (const auto& [behind, typed, column, first, others] : kCases) {
    Texts texts;
    std::string lines = "0.5 w 50 715 m 450 715 l S ";
    // Gives four rows at 700, 680, 660 and 640. Only the one at 680 has Sell and May, so those
    // texts find exactly one place.
    for (int y = 700; y > 630; y -= 20) {
      texts.insert(texts.end(), {{60, y, y == 680 ? first : others}, {110, y, y == 680 ? "Sell" : "Buy"}});
      texts.emplace_back(310, y, y == 680 ? "May" : "June");
      lines += "50 " + std::to_string(y - 5) + " m 450 " + std::to_string(y - 5) + " l S ";
    }
    // The uprights run from 635, the rule below the last row at 640, up to 715. Together with the
    // rules they close every cell.
    for (const char* x : {"50", "100", "300", "450"}) lines += std::string(x) + " 635 m " + x + " 715 l S ";
    const EditedPage edited(pageOf(texts, lines));
    DKTLSelection caret = placeBehind(edited.page(), behind);
    VNKNewRow made;
    const istr words = makeRowOf(caret, typed, made);
    ASSERT_EQ(words, typed);
    EXPECT_EQ(made.begin, column) << istrtoUTF8(behind) << " " << first;
  }
}

// Versions of a program, say: the next one stands below the last line of the text beside the date.
TEST(OwnRow, TabMakesARowBelowATextOfSeveralLinesInALongList) {
  Texts texts{{60, 780, "These are all versions that there were, and what is new in each of them:"}};
  int y = 740;
  for (const char* month : {"March", "April", "June", "July", "August", "October"}) {
    texts.emplace_back(60, y, month);
    texts.emplace_back(140, y, "New ways to look for words, and those who need");
    // y is lowered inside the call, so the second line of June stands at 693 and all later months
    // move along: July comes at 675 and not at 686. The month is compared as a std::string because
    // two char pointers would be compared by address.
    if (month == std::string("June")) texts.emplace_back(140, y -= 11, "them can switch them on.");
    y -= 18;
  }
  const EditedPage edited(pageOf(texts));
  DKTLSelection caret = placeBehind(edited.page(), u"switch them on.");
  VNKNewRow made;
  const istr words = makeRowOf(caret, u"Friday", made);
  ASSERT_EQ(words, u"Friday");
  typeInto(edited, made, 0, words);
  // Takes the number behind the first blank; std::stoi skips the blank itself. An empty place
  // gives 0 instead of making substr throw.
  const auto heightOf = [&](istrview word) {
    const std::string place = placeOf(edited.page(), word);
    return place.empty() ? 0 : std::stoi(place.substr(place.find(' ')));
  };
  // The step of 18 counts from the last line of the text at 693 and not from the date at 704.
  // Friday thus takes the height 675 where July was, and July goes to 657. Checking both distances
  // shows that room was made for exactly one row.
  EXPECT_EQ(heightOf(u"switch them") - heightOf(u"Friday"), 18);
  EXPECT_EQ(heightOf(u"Friday") - heightOf(u"July"), 18);
}

// The same below a text of several lines, if it ends its row; else Tab goes on to the next cell.
TEST(OwnRow, TabMakesARowBelowALastCellOfSeveralLines) {
  // The rules leave 32 points for the row with two lines, 695 to 663, and 20 for each of the
  // others.
  std::string lines = "0.5 w ";
  for (const char* y : {"715", "695", "663", "643", "623"}) lines += std::string("50 ") + y + " m 450 " + y + " l S ";
  for (const char* x : {"50", "200", "450"}) lines += std::string(x) + " 623 m " + x + " 715 l S ";
  const EditedPage edited(pageOf({{60, 700, "Problem"},
                                  {210, 700, "What you can do"},
                                  {60, 680, "No message"},
                                  {210, 680, "Look into your spam folder. Some firms hold"},
                                  {210, 668, "messages back for up to 10 minutes."},
                                  {60, 648, "The address is unknown"},
                                  {210, 648, "Try your other addresses."},
                                  {60, 628, "The code is wrong"},
                                  {210, 628, "Use the newest one."}},
                                 lines));
  DKTLSelection caret = placeBehind(edited.page(), u"10 minutes.");
  // The caret is in the last column, but its cell has two lines, so this does not count as the end
  // of a row. Return adds a line to the cell, and the row is made from that line afterwards.
  ASSERT_FALSE(vnkEndsTableRow(caret));
  VNKNewRow made;
  const istr words = makeRowOf(caret, u"A new phone", made);
  ASSERT_EQ(words, u"A new phone");
  EXPECT_EQ(made.begin, 0U);
  ASSERT_EQ(made.columns.size(), 3U);
  // The second line at 668 stays where it was. The row below goes from 648 to 628 and reads 625,
  // so the new row got the 20 of a row with one line and not the 32 of the row above it.
  EXPECT_EQ(placeOf(edited.page(), u"messages back"), "210 665");
  EXPECT_EQ(placeOf(edited.page(), u"The address"), "60 625");
}

// "2.  Minutes   7.35": times at the right keep the items from being read as one list. A new one gets its number, and
// those behind it count on.
TEST(OwnRow, NumberedItemsWithTimesCountOn) {
  // Number and text are one string with four blanks between them. The number is about 7.5 wide and
  // the blanks 10, so the words begin near 60 + 17.5, which is the 78 of the expected places. The
  // note at 670 belongs to item 2 and makes the step to item 3 30 instead of 18.
  const Texts texts = {{60, 700, "1.    Welcome"},
                       {450, 700, "7.30"},
                       {60, 682, "2.    Minutes of the last meeting"},
                       {450, 682, "7.35"},
                       {78, 670, "They were sent to all members in May."},
                       {60, 652, "3.    Play area"},
                       {450, 652, "7.45"},
                       {60, 634, "4.    Any other business"},
                       {450, 634, "8.05"},
                       {60, 590, "Please send other items to the clerk, and tell her who will come."}};
  // One case goes before the item with a note, the other between items of one line. The new item
  // takes the place of the next one, 682 or 634, and that one goes down by 18 to 664 or 616.
  const struct {
    istrview behind;
    const char *item, *next;
  } kCases[] = {{u"7.30", "78 679", "78 661"}, {u"7.45", "78 631", "78 613"}};
  for (const auto& [behind, item, next] : kCases) {
    // A fresh page for each case, so the numbers counted on in the first case do not reach the
    // second.
    const EditedPage edited(pageOf(texts));
    const DKTLSelection caret = placeBehind(edited.page(), behind);
    ASSERT_TRUE(vnkEndsTableRow(caret));
    VNKNewRow made;
    ASSERT_EQ(vnkEndTableRow(caret, made), 0);
    EXPECT_EQ(made.begin, 1U) << "the number is there already";
    // Begins at made.begin instead of column 0, because the first cell already holds the number
    // that came with the row.
    typeInto(edited, made, made.begin, u"Guests");
    EXPECT_EQ(placeOf(edited.page(), u"Guests"), item);
    EXPECT_EQ(placeOf(edited.page(), behind == u"7.30" ? u"Minutes" : u"Any other"), next);
    const istr text = vnkPageGetText(edited.page()).text;
    // The last item was 4 and must be 5, wherever the new one went in. In the first case this
    // takes counting on through several items, in the second just the one behind the new row.
    EXPECT_NE(text.find(u"5. Any other business"), istr::npos) << istrtoUTF8(text);
  }
}

// Hardly a blank parts figures from the text behind them, but names tell that both are columns.
TEST(OwnRow, FiguresEndRightBeforeTheNextColumn) {
  // The figures start at 205 and end near 210, 4 points before the states at 214. This test adds
  // no row; it checks how the page is read, on which every new row depends.
  Texts texts = {{60, 700, "Item"}, {160, 700, "Number"}, {214, 700, "State"}};
  std::string lines = "0.5 w 50 695 m 300 695 l S ";
  const char* const kNames[] = {"Table", "Chairs", "Sofa", "Desk"};
  const char* const kStates[] = {"good", "good", "one leg glued", "good"};
  for (int i = 0; i < 4; ++i) {
    const int y = 680 - 20 * i;
    texts.insert(texts.end(), {{60, y, kNames[i]}, {205, y, "1"}, {214, y, kStates[i]}});
    lines += "50 " + std::to_string(y - 5) + " m 300 " + std::to_string(y - 5) + " l S ";
  }
  const EditedPage edited(pageOf(texts, lines));
  ASSERT_EQ(vnkPageRead(edited.page())->tables.size(), 1U);
  // Four edges mean three columns. If the figures had been joined with the states behind them,
  // there would be three edges.
  EXPECT_EQ(vnkPageRead(edited.page())->tables[0].grid.columns.size(), 4U);
}

// Prices below each other are one text, and so are the choices with their bullets.
TEST(OwnRow, AChoiceGetsItsBulletAndItsPrice) {
  std::string rows;
  int y = 700;
  for (const auto& [label, price] : {std::pair("Adult", "$18.00 a month"),
                                     {"Student or trainee", "$9.00 a month"},
                                     {"Child under 14", "$5.00 a month"},
                                     {"Family with children", "$32.00 a month"}}) {
    // Closes the Tm and opens the string for bullet, label and price alike, so the three parts
    // share one baseline but remain separate texts.
    const std::string at = " " + std::to_string(y) + " Tm (";
    // Prices of 14 characters have one digit more than those of 13 and start 5 points farther
    // left, which is the width of a digit here. So all of them end at the same place.
    const int left = std::string_view(price).size() > 13 ? 325 : 330;
    // The doubled backslash leaves an octal escape in the PDF string, which the PDF reader
    // resolves, not the C++ compiler.
    rows += "1 0 0 1 60" + at + "\\267) Tj 1 0 0 1 69" + at + label + ") Tj 1 0 0 1 " + std::to_string(left) + at +
            price + ") Tj ";
    y -= 13;
  }
  const EditedPage edited(letterPage("BT /F 9 Tf 1 0 0 1 60 714 Tm (I would like to join as) Tj " + rows +
                                     "1 0 0 1 60 640 Tm (The fees are due on the first day of each month.) Tj ET"));
  const DKTLSelection caret = placeBehind(edited.page(), u"$9.00 a month");
  ASSERT_TRUE(vnkEndsTableRow(caret));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(caret, made), 0);
  // Column 0 is that of the labels at 69. The bullet at 60 does not count as a cell, so the words
  // do not land on it.
  typeInto(edited, made, 0, u"Friend");
  // Rows are 13 apart. Friend takes the height 674 and reads 671, Child goes to 661 and reads 658
  // with its price beside it, and Student above stays at 687.
  EXPECT_EQ(placeOf(edited.page(), u"Friend"), "69 671");
  EXPECT_EQ(placeOf(edited.page(), u"Child"), "69 658");
  EXPECT_EQ(placeOf(edited.page(), u"$5.00"), "330 658") << "each choice keeps its price";
  EXPECT_EQ(placeOf(edited.page(), u"Student"), "69 684");
}

// Two cards side by side hold the same names, told apart by their left edge: Children60 and
// Children260. The rows are nearly level, which could make them look like rows of one wide table.
TEST(OwnRow, AListInACardLeavesTheOtherCardAlone) {
  std::string content = "0.5 w 50 640 180 90 re 250 640 180 90 re S BT /F 9 Tf ";
  for (const int left : {60, 260}) {
    int y = 712;
    for (const char* name : {"Adults", "Children", "Dogs"}) {
      const std::string own = name + std::to_string(left), price = std::to_string(y) + ".00";
      content += "1 0 0 1 " + std::to_string(left) + " " + std::to_string(y) + " Tm (" + own + ") Tj 1 0 0 1 " +
                 std::to_string(left + 130) + " " + std::to_string(y) + " Tm (" + price + ") Tj ";
      // Integer division gives 0 for the left card and 1 for the right one. The left rows stand at
      // 712, 698 and 684, the right ones at 712, 697 and 682, so only the first pair is exactly
      // level.
      y -= 14 + left / 200;
    }
  }
  const EditedPage edited(letterPage(content + "ET"));
  const DKTLSelection caret = placeBehind(edited.page(), u"Children60");
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), vnkGetCaretPlace(caret), made), 0);
  typeInto(edited, made, 0, u"Cats");
  // The prices run from 190 to about 217.5. Set at the left edge, 3.00 would end near 207.5, ten
  // points short, which the tolerance of 5.1 still tells apart from an amount set at the right.
  EXPECT_NEAR(typeInto(edited, made, 1, u"3.00"), 217.5, 5.1);
  EXPECT_EQ(placeOf(edited.page(), u"Cats").substr(0, 3), "60 ");
  EXPECT_EQ(placeOf(edited.page(), u"Children260"), "260 694") << "the other card stays";
}

// What is said of an item in smaller letters stays below it.
TEST(OwnRow, BeginsBelowTheNotesOfTheOneAbove) {
  std::string content = "0.5 w BT ";
  int y = 700;
  for (const char* name : {"Scarf", "Socks", "Needles"}) {
    // The number of an item is its height, so 654 finds the second item. Its notes follow 12 and
    // 23 points lower, at 642 and 631, in 8 point type, and the next item comes at 608.
    const std::string own = name, number = std::to_string(y);
    content += "/F 10 Tf 1 0 0 1 60 " + number + " Tm (" + own + ") Tj 1 0 0 1 480 " + number + " Tm (" + number +
               ") Tj /F 8 Tf 1 0 0 1 60 " + std::to_string(y - 12) + " Tm (Colour of " + own + ") Tj 1 0 0 1 60 " +
               std::to_string(y - 23) + " Tm (Number of " + own + ") Tj ";
    y -= 46;
  }
  const EditedPage edited(letterPage(content + "ET"));
  const DKTLSelection caret = placeBehind(edited.page(), u"654");
  // Noted before the row is added, since the last note of the item above must be at the same place
  // afterwards.
  const std::string note = placeOf(edited.page(), u"Number of Socks");
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), vnkGetCaretPlace(caret), made), 0);
  typeInto(edited, made, 0, u"Buttons");
  EXPECT_EQ(placeOf(edited.page(), u"Number of Socks"), note);
  // Skips the two digits of the left edge 60 and the blank. The checks ask just for the order:
  // last note, new row, next item.
  const auto heightOf = [&](istrview word) { return std::stoi(placeOf(edited.page(), word).substr(3)); };
  EXPECT_LT(heightOf(u"Buttons"), heightOf(u"Number of Socks"));
  EXPECT_LT(heightOf(u"Needles"), heightOf(u"Buttons"));
}

// Three columns of short lines may be addresses, but here two of them are labels and values.
TEST(OwnRow, LabelsGoAlongWithTheirValuesBesideAnAddress) {
  std::string content = "BT /F 8.25 Tf 9 TL 1 0 0 1 57 753 Tm (Mr Peter Hall) Tj T* (5 Mill Street) Tj T* (Leeds) Tj ";
  // The labels stand at 748, 730, 712 and 694, the lines of the address at 753, 744 and 735. The
  // two blocks share no heights and differ in type size, 12 against 8.25.
  int y = 748;
  for (const auto& [label, value] : std::initializer_list<std::pair<const char*, const char*>>{
           {"Our ref", "PH/2207"}, {"Your ref", "none"}, {"Date", "4 May 2026"}, {"Telephone", "0113 496 0100"}}) {
    const std::string height = std::to_string(y);
    content +=
        "/F 12 Tf 1 0 0 1 389 " + height + " Tm (" + label + ") Tj 1 0 0 1 458 " + height + " Tm (" + value + ") Tj ";
    y -= 18;
  }
  content +=
      "/F 8.25 Tf 1 0 0 1 57 640 Tm (We write to you about the sale of your house. The buyer has sent questions, "
      "and we would like to answer them) Tj T* (with you next week. Please call us to find a day.) Tj ET";
  const EditedPage edited(letterPage(content));
  // Return and more words behind a value make it one line longer, and what is below must give way.
  // How far is left open here; the label and the value of the telephone have to arrive at the same
  // height.
  Typed(edited, u"4 May 2026").Type(u"\nPlease quote");
  const std::string label = placeOf(edited.page(), u"Telephone"), value = placeOf(edited.page(), u"0113");
  EXPECT_EQ(label.substr(3), value.substr(3));
}

// Large letters stand a little lower than the first row.
TEST(OwnRow, TheNameOfAFirmStaysBesideTheDatesOfItsBill) {
  std::string content =
      "BT /F 20 Tf 1 0 0 1 51 772 Tm (Brightwire Electrical) Tj /F 9.5 Tf 1 0 0 1 51 758 Tm (Unit 6, Stroud) Tj ";
  // The dates stand at 782, 769 and 756, and the name of the firm at 772. By its baseline the name
  // would be below the first row and would have to give way to a new one. But its letters of 20
  // points reach up beside that row.
  int y = 782;
  for (const auto& [label, value] : std::initializer_list<std::pair<const char*, const char*>>{
           {"Invoice no.", "BW-1093"}, {"Date", "3 June 2025"}, {"Due", "17 June 2025"}}) {
    for (const auto& [x, text] : {std::pair(412, label), {481, value}})
      content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
    y -= 13;
  }
  const EditedPage edited(letterPage(content + "1 0 0 1 51 700 Tm (Dear customer, thank you for your order.) Tj ET"));
  const std::string name = placeOf(edited.page(), u"Brightwire"), date = placeOf(edited.page(), u"3 June");
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), vnkGetCaretPlace(placeBehind(edited.page(), u"BW-1093")), made), 0);
  // The name must not move at all, while the date below the new row must. The second check keeps
  // the first from passing on a page where nothing happened.
  EXPECT_EQ(placeOf(edited.page(), u"Brightwire"), name);
  EXPECT_NE(placeOf(edited.page(), u"3 June"), date);
}

// Names with more below them are no rows of one line, and a line more belongs to them.
TEST(OwnRow, ACellOfSeveralLinesGetsAnotherOne) {
  Texts texts;
  int y = 700;
  for (const char* time : {"09:00", "11:00", "16:00", "18:00"}) {
    texts.insert(texts.end(), {{60, y, time}, {120, y, "Yoga"}, {260, y, "Dance"}});
    texts.insert(texts.end(), {{120, y - 11, "Room one"}, {260, y - 11, "Hall"}});
    y -= 32;
  }
  const EditedPage edited(pageOf(texts));
  EXPECT_FALSE(vnkEndsTableRow(placeBehind(edited.page(), u"Hall")));
}

// The rule lies at 672, between the tax at 680 and the total at 655, and spans both columns. A row
// added behind Net must not bring a copy of it, so the number of drawn things has to stay the
// same.
TEST(OwnRow, ASumGetsNoRuleOfTheTotal) {
  const EditedPage edited(pageOf({{300, 700, "Net"},
                                  {400, 700, "4215.00"},
                                  {300, 680, "VAT 19 %"},
                                  {405, 680, "800.85"},
                                  {300, 655, "Total"},
                                  {400, 655, "5015.85"}},
                                 "295 672 145 1.5 re f"));
  const std::size_t drawn = vnkPageFindDrawn(edited.page()).size();
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), vnkGetCaretPlace(placeBehind(edited.page(), u"4215.00")), made), 0);
  EXPECT_EQ(vnkPageFindDrawn(edited.page()).size(), drawn);
  // Net and VAT are 20 apart, so the total goes from 655 to 635 and reads 632. The wider gap of 25
  // before the total is not used as the height of the row.
  EXPECT_EQ(placeOf(edited.page(), u"Total"), "300 632");
}

// Each row of a form has boxes of its own, and the first one names none of those below it.
TEST(OwnRow, HasTheBoxesOfTheRowAbove) {
  // All rows share the outer edges 50 and 550, but the first is divided at 300, the second not at
  // all and the third at 200. The new row below the first must take the 300 of that row, with
  // three edges for its two boxes.
  const EditedPage edited(pageOf({{60, 710, "Surname"},
                                  {310, 710, "First names"},
                                  {60, 690, "Address and postcode"},
                                  {60, 670, "Date of birth"},
                                  {210, 670, "National Insurance number"}},
                                 "0.5 w 50 660 m 50 720 l 550 660 m 550 720 l 50 720 m 550 720 l 50 700 m 550 700 l "
                                 "50 680 m 550 680 l 50 660 m 550 660 l 300 700 m 300 720 l 200 660 m 200 680 l S"));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), vnkGetCaretPlace(placeBehind(edited.page(), u"First names")), made), 0);
  ASSERT_EQ(made.columns.size(), 3U);
  EXPECT_NEAR(made.columns[1], 300, 2);
}

// Three blocks stand side by side: an address, the delivery and the sums. Their first lines are
// level at 700, but then the address goes on at 682, 669 and 656 and the sums at 687 and 663. Only
// the sums may give way.
TEST(OwnRow, AnAddressBesideSumsKeepsItsLines) {
  const EditedPage edited(pageOf({{60, 700, "Delivery address"},
                                  {230, 700, "Delivery"},
                                  {60, 682, "Naomi Whitaker"},
                                  {230, 682, "Royal Post, tracked"},
                                  {60, 669, "9 Cedar Close"},
                                  {230, 669, "Expected: Friday"},
                                  {60, 656, "Exeter EX2 6LP"},
                                  {400, 700, "Subtotal"},
                                  {500, 700, "45.25"},
                                  {400, 687, "Carriage"},
                                  {505, 687, "3.95"},
                                  {400, 663, "Total"},
                                  {500, 663, "49.20"},
                                  {60, 620,
                                   "Something wrong? You can return unopened goods within 30 days of their arrival, "
                                   "and we send you a label for that."}},
                                 "395 677 135 1 re f"));
  // Counted before the row is added, for the comparison at the end.
  const std::size_t drawn = vnkPageFindDrawn(edited.page()).size();
  const DKTLSelection caret = placeBehind(edited.page(), u"3.95");
  ASSERT_TRUE(vnkEndsTableRow(caret));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(caret, made), 0);
  typeInto(edited, made, 0, u"Wrapping");
  EXPECT_EQ(placeOf(edited.page(), u"Naomi"), "60 679");
  EXPECT_EQ(placeOf(edited.page(), u"9 Cedar"), "60 666");
  EXPECT_EQ(placeOf(edited.page(), u"Expected"), "230 666");
  // Subtotal and Carriage are 13 apart, so Wrapping stands at 687 - 13 = 674 and reads 671. The
  // total goes down by the same 13 from 663 to 650 and reads 647.
  EXPECT_EQ(placeOf(edited.page(), u"Wrapping"), "400 671");
  EXPECT_EQ(placeOf(edited.page(), u"Total"), "400 647");
  EXPECT_EQ(vnkPageFindDrawn(edited.page()).size(), drawn) << "there is one rule above the total";
}

// Browsers give the two other distances between lines: the first ones stand nearly level.
TEST(OwnRow, SumsNearlyLevelWithAnAddressAreNoRowsOfIt) {
  // The address has steps of 13 and the sums steps of 14. Level at 682, they drift apart by one
  // point per line: 669 and 668, 656 and 654, 643 and 640. So the difference in height is small
  // enough to suggest common rows.
  const EditedPage edited(pageOf({{60, 700, "Shipping Address"},
                                  {400, 700, "Order Summary"},
                                  {60, 682, "Rebecca Hill"},
                                  {400, 682, "Subtotal:"},
                                  {500, 682, "128.45"},
                                  {60, 669, "2217 Maple Road"},
                                  {400, 668, "Handling:"},
                                  {500, 668, "6.99"},
                                  {60, 656, "Apt 4"},
                                  {400, 654, "Free Shipping:"},
                                  {500, 654, "-6.99"},
                                  {60, 643, "Duluth, MN 55811"},
                                  {400, 640, "Estimated tax:"},
                                  {500, 640, "10.60"},
                                  {60, 630, "United States"},
                                  {400, 626, "Total:"},
                                  {500, 626, "139.05"}}));
  VNKNewRow made;
  // The minus sign matters for the search, as 6.99 also stands in the row above.
  ASSERT_EQ(vnkEndTableRow(placeBehind(edited.page(), u"-6.99"), made), 0);
  typeInto(edited, made, 0, u"Gift Card:");
  // The new row takes 640, the height of the estimated tax, which goes on to 626 and reads 623.
  // Apt 4 at 656 and Duluth at 643 keep their places.
  EXPECT_EQ(placeOf(edited.page(), u"Gift Card"), "400 637");
  EXPECT_EQ(placeOf(edited.page(), u"Estimated"), "400 623");
  EXPECT_EQ(placeOf(edited.page(), u"Apt 4"), "60 653");
  EXPECT_EQ(placeOf(edited.page(), u"Duluth"), "60 640");
}

// It reaches into the column of the amounts, as those above it would let it.
TEST(OwnRow, ALongNameIsFollowedByItsAmount) {
  // The labels are short and leave a wide gap before the amounts at 500, so it is not plain from
  // them where the first column ends. The new name is far longer than each of them.
  const EditedPage edited(pageOf({{300, 700, "Net"},
                                  {500, 700, "519.00"},
                                  {300, 680, "Tax"},
                                  {500, 680, "103.80"},
                                  {300, 660, "Sum"},
                                  {500, 660, "622.80"}}));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(placeBehind(edited.page(), u"103.80"), made), 0);
  typeInto(edited, made, 0, u"Deposit of 2 May, by bank transfer");
  const DKTLSelection caret = placeBehind(edited.page(), u"transfer");
  // Asked from the end of the long name, with the new row passed along. The next cell must still
  // be found, although the caret is far to the right of where the labels above end.
  const std::optional<VNKTableWay> next = vnkFindTableWay(edited.page(), vnkGetCaretPlace(caret), false, made);
  ASSERT_TRUE(next && next->to);
  DKTLSelection end;
  const std::optional<VNKEmptyCell> cell = vnkEnterCell(*next->to, end);
  ASSERT_TRUE(cell);
  // The amount cell keeps its right alignment and its edge at 527.5, which is 500 and the 27.5
  // that 103.80 takes. A name that reaches into the gap must not push that edge away.
  EXPECT_EQ(cell->align, DKTLAlign::Right);
  EXPECT_NEAR(cell->room.right, 527.5, 1);
}

// Tab leads through all columns of the list, also where a cell stays empty, in the new row or in the one above it.
TEST(OwnRow, HasTheColumnsThatFullerRowsShow) {
  // The row at 680 has no phone number, so a new row modelled on it alone would have three cells.
  // The rows at 700 and 660 show the fourth one at 280, and with it there are five edges.
  const EditedPage edited(pageOf({{60, 700, "Task"},
                                  {160, 700, "Name"},
                                  {280, 700, "Phone"},
                                  {400, 700, "Remark"},
                                  {60, 680, "Drinks"},
                                  {160, 680, "Maria Costa"},
                                  {400, 680, "from two"},
                                  {60, 660, "Raffle"},
                                  {160, 660, "Ali Demir"},
                                  {280, 660, "040 555"},
                                  {400, 660, "needs a car"}}));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(placeBehind(edited.page(), u"from two"), made), 0);
  ASSERT_EQ(made.columns.size(), 5U);
  // Column 2 is the phone, empty in the row above, and column 3 the remark. Both texts land at
  // 660, the height that Raffle had, and read 657.
  typeInto(edited, made, 2, u"040 777");
  typeInto(edited, made, 3, u"sings");
  EXPECT_EQ(placeOf(edited.page(), u"040 777"), "280 657");
  EXPECT_EQ(placeOf(edited.page(), u"sings"), "400 657");

  const EditedPage bill(pageOf({{60, 700, "Day rate"},
                                {240, 700, "410"},
                                {317, 700, "24.50"},
                                {412, 700, "100.45"},
                                {60, 680, "Night"},
                                {240, 680, "202"},
                                {317, 680, "16.00"},
                                {417, 680, "32.32"}}));
  // The same made is filled again, now for the bill, so none of its places refer to the first page
  // any more.
  ASSERT_EQ(vnkEndTableRow(placeBehind(bill.page(), u"32.32"), made), 0);
  // Goes through the cells that have both a neighbour at the left and one at the right. The bound
  // is written as column + 1 so that the unsigned size is not reduced below zero.
  for (std::size_t column = 1; column + 1 < made.places.size(); ++column) {
    DKTLSelection end;
    const std::optional<VNKEmptyCell> cell = vnkEnterCell(made.GetCell(column), end);
    ASSERT_TRUE(cell);
    // Nothing has been typed, so the caret is a point made up inside the empty cell: at its left
    // edge and just above the foot of the row. From there the way must lead to the very next cell,
    // whose left edge is the next entry of columns, and must not skip it for being empty.
    const Point caret{cell->room.left, made.bottom + 1};
    const std::optional<VNKTableWay> next = vnkFindTableWay(bill.page(), caret, false, made);
    ASSERT_TRUE(next && next->to);
    EXPECT_NEAR(next->to->box.left, made.columns[column + 1], 0.1) << column;
  }
}

// They say that there is nothing in the row above.
TEST(OwnRow, HasNoDashes) {
  Texts texts;
  for (const auto& [y, name, one, two] : std::initializer_list<std::tuple<int, const char*, const char*, const char*>>{
           {700, "Argentina", "\\320", "5,000"},
           {688, "Australia", "50,000", "\\320"},
           {676, "Austria", "60,000", "60,000"}}) {
    for (const auto& [x, text] : {std::pair(60, name), {250, one}, {400, two}}) texts.emplace_back(x, y, text);
  }
  const EditedPage edited(pageOf(texts));
  // Counts the em dashes in the text of the whole page, so a dash copied into the new row would
  // show in whatever cell it stood.
  const auto countDashes = [&edited] { return std::ranges::count(vnkPageGetText(edited.page()).text, u'\u2014'); };
  const auto before = countDashes();
  VNKNewRow made;
  // The point lies on the name in the row at 700, whose second cell is a dash. The row must still
  // get a place for that column, three in all, but not the dash as its text.
  ASSERT_EQ(vnkPageAddRow(edited.page(), {65, 703}, made), 0);
  EXPECT_EQ(made.places.size(), 3U);
  EXPECT_EQ(countDashes(), before);
}

// A bill may have only one thing, whose texts have several lines.
TEST(OwnRow, StandsBelowALoneOneAsThatBelowItsLine) {
  // The only item lies between rules at 717 and 668 and has up to three lines, so there is no
  // second row from which a distance could be taken.
  const EditedPage edited(pageOf({{60, 700, "Memory cards"},
                                  {60, 688, "FSN 72516"},
                                  {60, 676, "and more"},
                                  {200, 700, "Class 10"},
                                  {200, 688, "48 MB"},
                                  {380, 700, "1"},
                                  {430, 700, "278.61"},
                                  {500, 700, "319.00"},
                                  {430, 640, "Total 319.00"}},
                                 "60 717 480 0.7 re f 60 668 480 0.7 re f"));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {440, 702}, made), 0);
  // The first line stands 17 below the upper rule, and the new row has to stand 17 below the lower
  // one: 668 - 17 = 651. Counting from the last line of the texts at 676 would give another place.
  EXPECT_NEAR(made.base, 700 - 717 + 668, 1);
  EXPECT_EQ(made.places.size(), 5U);
}

// All lines of a bill may stand equally far apart, whether they begin a row or say more of it.
TEST(OwnRow, StandsBelowWhatIsSaidOfTheOneAboveIt) {
  Texts texts;
  for (int row = 0; row < 4; ++row) {
    const int y = 700 - 42 * row;
    for (const auto& [x, text] : {std::pair(60, "1"), {120, "Mail for one user"}, {450, "5.39"}, {520, "5.39"}})
      texts.emplace_back(x, y, text);
    texts.emplace_back(120, y - 14, "Fee for a month"), texts.emplace_back(120, y - 28, "From May on");
  }
  const EditedPage edited(pageOf(texts));
  // The points lie 3 above the baselines 658, 644 and 630, so on the first, second and third line
  // of the same item. Each must lead to the base 616 with all four places. One page serves all
  // three, as the search makes no row.
  for (const int y : {661, 647, 633}) {
    const std::optional<VNKTreeRow> row = vnkPageFindNextRow(edited.page(), {125, static_cast<double>(y)});
    ASSERT_TRUE(row) << y;
    EXPECT_NEAR(row->base, 616, 1) << y;
    EXPECT_EQ(row->places.size(), 4U) << y;
  }
}

// Every other row of a striped table has none, and text stands below the last one.
TEST(OwnRow, StandsBelowALastOneWithoutAGround) {
  std::string content;
  // Three cells of 160 stand edge to edge. Rows 0 and 2 get a ground and rows 1 and 3 none, so the
  // last row has no drawn area that shows its foot.
  for (const int x : {60, 220, 380})
    for (int row = 0; row < 4; ++row) {
      const std::string place = std::to_string(x) + ' ' + std::to_string(700 - 24 * row);
      if (row % 2 == 0) content += ".8 .9 1 rg " + place + " 160 24 re f 0 g ";
      // The two Td add up, so each text stands 5 to the right of and 8 above the corner of its
      // cell. x + row makes every text unique, from Cell60 to Cell383.
      content += "BT /F 9 Tf 5 8 Td " + place + " Td (Cell" + std::to_string(x + row) + ") Tj ET ";
    }
  const EditedPage edited(letterPage(content + "BT /F 9 Tf 60 560 Td (What is below the table) Tj ET"));
  VNKNewRow made;
  // The last row has its corner at 628 and its baseline at 636; the point is 2 above that. The new
  // base is one step of 24 lower, at 612, and must not be drawn towards the text at 560.
  ASSERT_EQ(vnkPageAddRow(edited.page(), {70, 700 - 72 + 10}, made), 0);
  EXPECT_NEAR(made.base, 700 - 96 + 8, 1);
}

// A newspaper has columns that stand beside each other, too.
TEST(OwnRow, IsNoneBelowColumnsOfText) {
  constexpr int kFoot = 500;
  std::string content = "BT /F 9 Tf 11 TL ";
  // Four columns of ten lines, all at the same heights from 599 down to 500. By position alone
  // this would pass for a table with four columns.
  for (int column = 0; column < 4; ++column) {
    content += "1 0 0 1 " + std::to_string(50 + 125 * column) + ' ' + std::to_string(kFoot + 11 * 9) + " Tm ";
    for (int line = 0; line < 10; ++line)
      content += "(Ships come in " + std::to_string(10 * column + line) + " by night) Tj T* ";
  }
  const EditedPage edited(letterPage(content + "ET"));
  VNKNewRow made;
  // The point is in the last line of the first column, where a table would let a row be added.
  // Here the call has to refuse, which it tells by a result other than 0.
  EXPECT_NE(vnkPageAddRow(edited.page(), {60, kFoot + 2}, made), 0);
}

// Below the sums of a receipt stands a table of taxes in smaller print.
TEST(OwnRow, HasNoColumnsOfSmallerPrint) {
  std::string content = "BT /F 9 Tf ";
  const auto add = [&content](int x, int y, const char* text) {
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  };
  // Three rows of two columns in 9 points, then two rows of three columns in 7 points. The left
  // edges agree at 60, and the amounts at 320 and 325 are close, so the small table looks like a
  // continuation.
  for (const int y : {700, 686, 672}) add(60, y, "Soup"), add(320, y, "13.50");
  content += "/F 7 Tf ";
  for (const int y : {652, 641}) add(60, y, "20 %"), add(200, y, "50.65"), add(325, y, "60.78");
  const EditedPage edited(letterPage(content + "ET"));
  const std::optional<VNKTreeRow> row = vnkPageFindNextRow(edited.page(), {61, 687});
  ASSERT_TRUE(row);
  // Two places, for name and price. A third one would come from the column at 200, which just the
  // small print has.
  EXPECT_EQ(row->places.size(), 2U);
}

// Courses with their years at the right and schools below, beside a bar with other lists.
TEST(OwnRow, ACourseMoreHasItsYearAndItsSchool) {
  std::string content =
      "0.2 0.2 0.4 rg 0 0 170 842 re f 1 g BT /F 9 Tf 20 TL 30 720 Td (Polish) Tj T* (English) Tj T* "
      "(German) Tj T* (Singing) Tj T* (Climbing) Tj T* (Chess) Tj T* (Cooking) Tj ET 0 g BT ";
  const auto add = [&content](const char* font, int x, int y, const char* text) {
    content += "/" + std::string(font) + " 9 Tf 1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" +
               text + ") Tj ";
  };
  // The courses stand at 700, 658 and 616, with the school 12 below the name. The last one has an
  // empty school, so nothing is written at 604.
  int y = 700;
  for (const auto& [name, year, school] : std::initializer_list<std::tuple<const char*, const char*, const char*>>{
           {"Tourism", "2017", "Harbour School"}, {"Management", "2020", "College"}, {"First Aid", "2025", ""}}) {
    add("B", 220, y, name), add("F", 520, y, year);
    if (*school) add("F", 220, y - 12, school);
    y -= 42;
  }
  // The page brings its own fonts, so that /B is bold and /F plain. Object 2, the page tree, then
  // gets a MediaBox of 595 by 842, and the bar drawn 842 high covers the full height of the page.
  PdfBuilder pdf = PdfBuilder::Page(content + "ET",
                                    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"
                                    "/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  const DKTLSelection caret = placeBehind(edited.page(), u"2025");
  ASSERT_TRUE(vnkEndsTableRow(caret));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(caret, made), 0);
  // The other courses have a school below them and this one does not. So Return behind its year
  // opens that missing line at 616 - 12 = 604, marked by saysMore, and not the next course 42
  // lower.
  EXPECT_TRUE(made.saysMore);
  EXPECT_NEAR(made.base, 616 - 12, 0.5);
}

// In orders the price stands beside the middle of a name and its note, and a small picture makes each row higher.
TEST(OwnRow, ItemsHaveAPictureAndANoteBelowTheirName) {
  for (const bool ruled : {true, false}) {
    std::string content;
    const auto add = [&content](int size, int x, int y, const std::string& text) {
      content += "BT /F " + std::to_string(size) + " Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" +
                 text + ") Tj ET ";
    };
    int y = 700;  // the baseline of the prices
    // The prices stand at 700, 648 and 596. The name is 6 above and the note 7 below, so no text
    // of the first column is level with the price. The picture reaches from 16 below to 20 above
    // the price.
    for (const char* item : {"Tent", "Mat", "Bottle"}) {
      content += "0.8 0.9 0.7 rg 50 " + std::to_string(y - 16) + " 36 36 re f 0 g ";
      if (ruled) content += "50 " + std::to_string(y - 24) + " 500 0.7 re f ";
      add(10, 100, y + 6, item), add(8, 100, y - 7, std::string(item) + " in blue");
      add(10, 440, y, "1"), add(10, 500, y, std::to_string(y) + ".00");
      y -= 52;
    }
    // Tries the first and the last item, each with and without rules. Behind the last one no
    // further row shows where the new one should stand. Each try gets its own page.
    for (const istrview behind : {u"700.00", u"596.00"}) {
      const EditedPage edited(letterPage(content));
      const DKTLSelection caret = placeBehind(edited.page(), behind);
      ASSERT_TRUE(vnkEndsTableRow(caret));
      VNKNewRow made;
      ASSERT_EQ(vnkEndTableRow(caret, made), 0);
      // Four edges for name, number and price; the picture is no column. So the first cell is that
      // of the names, and what is typed there begins at 100 and not at 50.
      ASSERT_EQ(made.columns.size(), 4U) << ruled;
      typeInto(edited, made, 0, u"Rope");
      EXPECT_EQ(placeOf(edited.page(), u"Rope").substr(0, 3), "100");
    }
  }
}

// Wide blanks of justified lines are no columns.
TEST(OwnRow, ATextInACellIsNoList) {
  // Rules at 720, 670, 620 and 570 give three rows of 50. Place and disease stand 17 below the
  // first line of the long text, at 691, 641 and 591.
  std::string content = "0.5 w 50 720 m 550 720 l 50 670 m 550 670 l 50 620 m 550 620 l 50 570 m 550 570 l ";
  for (const char* side : {"50", "150", "250", "550"}) content += std::string(side) + " 570 m " + side + " 720 l ";
  content += "S BT /F 9 Tf 12 TL ";
  int y = 708;
  for (const char* place : {"Kollam", "Beed", "Howrah"}) {
    const auto at = [&y](int x, int down) {
      return "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y - down) + " Tm ";
    };
    // 9 Tw widens each blank of the first two lines by 9 points, as justified text has it. 0 Tw
    // ends this for the last line and for the cells of the next row.
    content += at(60, 17) + "(" + place + ") Tj " + at(160, 17) + "(Fever) Tj " + at(260, 0) +
               "9 Tw (All cases of the fever were treated there) Tj T* (and each of the houses was seen by us) Tj T* "
               "0 Tw (before the " +
               std::to_string(y) + "th case.) Tj ";
    y -= 50;
  }
  const EditedPage edited(letterPage(content + "ET"));
  // The last line stands at 684, so two more lines of 12 would reach 660, below the rule at 670.
  // The row has to grow, and the rows below have to give way.
  Typed(edited, u"708th case.").Type(u"\nMore\nMore");
  // down also holds the 3 by which placeOf reads below the baseline, so an unmoved Beed would give
  // 3 and fail the check for more than 10. The same 3 is in the place of Howrah, so 591 - down
  // fits if both rows moved equally far.
  const double down = 641 - std::atof(placeOf(edited.page(), u"Beed").substr(3).c_str());
  EXPECT_GT(down, 10);
  EXPECT_EQ(placeOf(edited.page(), u"Howrah"), "60 " + std::to_string(std::lround(591 - down)));
}

// Lines below each other in a cell may be paragraphs, its neighbours have several lines, too, and one column has
// labels.
TEST(OwnRow, TabMakesARowBetweenRowsOfSeveralLines) {
  std::string content = "0.5 w ";
  for (const char* y : {"720", "670", "620", "570"}) content += std::string("50 ") + y + " m 450 " + y + " l ";
  for (const char* x : {"50", "100", "200", "400", "450"}) content += std::string(x) + " 570 m " + x + " 720 l ";
  content += "S BT /F 9 Tf 12 TL ";
  const auto add = [&content](int x, int y, const std::string& text) {
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm " + text + " ";
  };
  // The rows begin at 708, 658 and 608. In the second column Td moves 15 to the right of the
  // label, and T* returns to that indent, so both lines of the words stand beside the label and
  // not under it.
  for (int row = 0; row < 3; ++row) {
    const int y = 708 - 50 * row;
    const std::string number = std::to_string(row + 1);
    add(60, y, "(" + number + ") Tj");
    add(110, y, "(" + number + ".) Tj 15 0 Td (Ask and) Tj T* (write it down) Tj");
    add(210, y, "(All builders of the town and those of) Tj T* (the villages around it get a letter.) Tj");
    add(410, y, "(12) Tj T* (May) Tj");
  }
  const EditedPage edited(letterPage(content + "ET"));
  DKTLSelection caret = placeBehind(edited.page(), u"May");
  // May is the second line of the last cell, so Return makes a third line there. The 4 typed into
  // it is then taken out and belongs in the first column, below the numbers.
  ASSERT_EQ(typeAt(caret, u"\n"), 0);
  VNKBegunLine line;
  line.Begin(caret);
  ASSERT_EQ(typeAt(caret, u"4"), 0);
  ASSERT_TRUE(line.IsRow(caret));
  VNKNewRow made;
  istr words;
  ASSERT_EQ(line.MakeRow(caret, made, words), 0);
  // Five edges for four cells, the second at the drawn upright 100. The label inside the second
  // column must not split it into two.
  ASSERT_EQ(made.columns.size(), 5U);
  EXPECT_NEAR(made.columns[1], 100, 2);
  EXPECT_LT(made.top, 671) << "below the last lines of the row above";
  typeInto(edited, made, 0, words);
  DKTLSelection at;
  const std::optional<VNKEmptyCell> cell = vnkEnterCell(made.GetCell(1), at);
  ASSERT_TRUE(cell);
  // The second cell is entered while it is still empty, so its letters are taken from the column,
  // which begins with labels of 9 points.
  EXPECT_EQ(cell->letters.size, 9) << "its column begins with labels";
}

// Charges with dots below each of them, on a card beside a box: the card grows with them, and the box stays.
TEST(OwnRow, DotsBelowRowsMakeATable) {
  // The card spans 602 to 720 and is drawn first, which the check by root->first at the end relies
  // on. The box beside it spans 640 to 720 and shares its top.
  std::string content = "0.9 0.95 1 rg 50 602 300 118 re f 0 g 0.5 w 370 640 150 80 re S ";
  const auto add = [&content](int x, int y, const std::string& text) {
    content += "BT /F 9 Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" + text + ") Tj ET ";
  };
  add(60, 700, "Your charges"), add(380, 700, "Please pay by"), add(380, 672, "2 July"), add(380, 650, "98.46");
  int y = 680;
  for (const char* charge : {"Water", "Standing charge", "Paid so far", "To pay"}) {
    add(60, y, charge), add(300, y, std::to_string(y) + ".00");
    // Dots every 2 points, 8 below the charges at 680, 658 and 636. The last charge at 614 gets
    // none, since y is then no longer above 620. No real line is drawn between the rows.
    for (int x = 60; x < 340 && y > 620; x += 2)
      content += std::to_string(x) + " " + std::to_string(y - 8) + " 0.8 0.8 re f ";
    y -= 22;
  }
  add(50, 530, "How to pay");
  const EditedPage edited(letterPage(content));
  // All the dots together must be read as one grid, or the rows would have no table to which a new
  // one could be added.
  EXPECT_EQ(vnkPageRead(edited.page())->grids.size(), 1U);
  // Joins the places of a text in the box and of the heading above the charges, so one comparison
  // covers both.
  const auto staying = [&edited] { return placeOf(edited.page(), u"98.46") + placeOf(edited.page(), u"Your charges"); };
  const std::string before = staying(), total = placeOf(edited.page(), u"To pay");
  const DKTLSelection caret = placeBehind(edited.page(), u"680.00");
  ASSERT_TRUE(vnkEndsTableRow(caret));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(caret, made), 0);
  EXPECT_EQ(staying(), before);
  EXPECT_NE(placeOf(edited.page(), u"To pay"), total);
  const DKGroup* root = dkPageGetContent(edited.page())->root;
  EXPECT_NEAR(root->first->bbox.top, 720, 1) << "the card";
  // The top keeps its 720 and the foot goes from 602 to 580, by the 22 of one row. The card has
  // grown and was not pushed down.
  EXPECT_NEAR(root->first->bbox.bottom, 580, 1);
}
