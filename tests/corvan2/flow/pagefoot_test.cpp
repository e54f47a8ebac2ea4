// What goes on from the foot of a page, and what has room there.
#include "corvan2/flow/newrows.h"
#include "corvan2/flow/tree/takenodes.h"
#include "tests/corvan2/flowingpages.h"

// A list and a box at the foot of a page, and a heading with its text on the next one. All margins are alike. With a
// `footer` the text stands higher up.
static PdfBuilder listAboveHeading(const std::string& footer = {}) {
  // 36 lines of 15 and twelve gaps of 4 lead from 775 to 187. The items then stand 18 apart at
  // 181, 163, 145 and 127, above a box from 78 to 102.
  std::string first = "BT /F 10 Tf 57 775 Td 15 TL ";
  for (int i = 0; i < 36; ++i)
    first += "(" + std::to_string(100 + i) +
             " of these lines say so much about gardens that they fill all of the width" +
             (i % 3 == 2 ? " now.) Tj T* 0 -4 Td " : " that) Tj T* ");
  first +=
      "0 -6 Td 18 TL (Water and electricity) Tj T* (A parking place) Tj T* (Your consent) Tj T* (A good day) Tj ET ";
  first += "0 G 57 78 481 24 re S BT /F 10 Tf 65 87 Td (Please note: we stop when we find cables.) Tj ET";
  // The heading stands at 772 with its text 25 below, so a box that goes on from the first page
  // comes before both.
  std::string second = "BT /F 13 Tf 57 772 Td (When we begin) Tj /F 10 Tf 15 TL 0 -25 Td ";
  for (int i = 0; i < 12; ++i)
    second += "(" + std::to_string(300 + i) +
              " of these lines say so much about the days that they fill all of the width" +
              (i % 3 == 2 ? " now.) Tj T* 0 -4 Td " : " that) Tj T* ");
  // With a footer, the page is drawn 24 higher between q and Q, so that the shift does not reach
  // the footer itself. The box then ends at 102, and the footer stands at 60.
  const auto drawFoot = [&footer](const std::string& text, int page) {
    return footer.empty()
               ? text
               : "q 1 0 0 1 0 24 cm " + text + " Q BT /F 8 Tf 57 60 Td (" + footer + std::to_string(page) + ") Tj ET";
  };
  PdfBuilder pdf = pages(drawFoot(first, 1), drawFoot(second + "ET", 2));
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  return pdf;
}

// The sides of the box show margins of 57. Each new item takes 18, so the lower edge of the box
// goes from 78 to 60, which is still above the margin, and then to 42, which is not.
TEST(PageFoot, OnlyWhatHasNoRoomBelowAListGoesOn) {
  const EditedPage edited(listAboveHeading());
  Typed typed(edited, u"electricity");
  typed.Type(u"\nA key");
  EXPECT_NE(placeOf(edited.page(0), u"Please note"), "")
      << "the heading and its text had no room there, but a line has";
  typed.Type(u"\nA gate");
  EXPECT_EQ(placeOf(edited.page(0), u"Please note"), "");
  EXPECT_NE(placeOf(edited.page(0), u"A good day"), "") << "items are no headings of what stands below them";
  EXPECT_NE(placeOf(edited.page(1), u"Please note"), "");
}

// One item more would bring the box from 102 down to 84. That is above the footer at 60, but
// nearer to it than any text was before, so here the first item already sends the box on.
TEST(PageFoot, TextKeepsAsFarFromTheFooterAsItWas) {
  const EditedPage edited(listAboveHeading("Gardens and ponds, page "));
  Typed(edited, u"electricity").Type(u"\nA key");
  EXPECT_EQ(placeOf(edited.page(0), u"Please note"), "") << "the margin is below the footer";
  EXPECT_NE(placeOf(edited.page(1), u"Please note"), "");
}

// The ground of a footer reaches into the margin, far below its text.
static PdfBuilder rowsAboveFooter(int rows) {
  // The address ends at 630 and the text on the left begins at 612. A fourth line of the address
  // would be at 615, level with that text, so all below it has to make way.
  std::string content = "BT /F 10 Tf 15 TL 354 660 Td (Olive and Oak) Tj T* (215 Vine Street) Tj T* (Scranton) Tj ET ";
  content +=
      "BT /F 10 Tf 30 612 Td (We thank you for your order, and send you all that you have asked for on the last day ) "
      "Tj (of December, but for the bench) Tj ";
  // Rows are 26 apart and numbered from 100. With 18 of them the last is 117 at 612 - 468 = 144,
  // and with 19 it is 118 at 118, close above the footer's rule at 89.
  for (int i = 0; i < rows; ++i) content += "0 -26 Td (" + std::to_string(100 + i) + " pieces of oak) Tj ";
  content +=
      "ET 1 g 20 48 555 42 re f 0 g 30 89 536 .6 re f BT /F 10 Tf 115 78 Td (www.vine.example) Tj 160 -25 Td (Page: 1 "
      "/ 1) Tj ET";
  PdfBuilder pdf = PdfBuilder::Page(content);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 595 842]>>");
  return pdf;
}

// The rows below the address move down by about a line, for which there is room above the footer.
// The last row must therefore move while the footer does not.
TEST(PageFoot, AFooterStaysWhenTheTextAboveItGetsLonger) {
  const EditedPage edited(rowsAboveFooter(18));
  const std::string footer = placeOf(edited.page(), u"www.vine"), last = placeOf(edited.page(), u"117 pieces");
  Typed(edited, u"215 Vine Street").Type(u"\nAccounts");
  EXPECT_EQ(placeOf(edited.page(), u"www.vine"), footer);
  EXPECT_NE(placeOf(edited.page(), u"117 pieces"), last);
}

// Though it stands near to the text.
TEST(PageFoot, AFooterStaysWhenARowAboveItGoes) {
  const EditedPage edited(rowsAboveFooter(19));
  const std::string footer = placeOf(edited.page(), u"www.vine"), last = placeOf(edited.page(), u"118 pieces");
  const DKTLSelection gone = placeBehind(edited.page(), u"110 pieces of oak");
  std::unordered_set<const DKVisual*> texts;
  // A row may consist of several texts. All texts of the line in which the selection ends are
  // gathered, so that no part of the row is left behind.
  for (const DKTLLine& line : gone.story->lines)
    if (line.first < gone.last && line.end >= gone.last) texts.insert(line.texts.begin(), line.texts.end());
  // The rows below close the gap, but the footer must not follow them up, though it is hardly
  // farther from the last row than the rows are from each other.
  ASSERT_EQ(vnkPageTakeNodes(edited.page(), texts), 0);
  EXPECT_NE(placeOf(edited.page(), u"118 pieces"), last);
  EXPECT_EQ(placeOf(edited.page(), u"www.vine"), footer);
}

// The last title of the first page had no room there. Word processors have blank lines above it, which go on.
// A typesetter draws none between words either.
TEST(PageFoot, WhiteOfATypesetterGoesWhereAPageIsCut) {
  // Each blank becomes a step within the TJ array: "More of them" is drawn as
  // [(More)-278(of)-278(them)]. A negative number moves right by thousandths of the size, so 278
  // makes 2.78 at size 10, and no blank is in the text.
  const auto show = [](std::string text) {
    // The search goes on behind the six characters just put in.
    for (std::size_t at = 0; (at = text.find(' ', at)) != std::string::npos; at += 6) text.replace(at, 1, ")-278(");
    return "[(" + text + ")] TJ ";
  };
  std::string first = "BT 1 0 0 1 57 770 Tm ";
  int number = 100;
  // The number is shared by all calls, so lines count on over both pages: the first one has 100 to
  // 133, and the second begins with 134. Only the last line of each call ends a sentence.
  const auto addLines = [&number, &show](std::string& text, int count) {
    text += "/F 10 Tf 13 TL ";
    for (int i = 0; i < count; ++i)
      text += show(std::to_string(number++) + " of these lines say so much about gardens that they fill all of the" +
                   (i == count - 1 ? " day." : " width that")) +
              "T* ";
  };
  // Each chapter takes 28 + 65 + 12 + 18 + 65 + 30 = 218, so the titles stand at 770, 552 and 334.
  for (const char* title : {"Gardens", "Ponds", "Trees"}) {
    first += std::string("/F 17 Tf (") + title + ") Tj 0 -28 Td ";
    addLines(first, 5);
    first += "0 -12 Td /F 12 Tf " + show("More of them") + "0 -18 Td ";
    addLines(first, 5);
    first += "0 -30 Td ";
  }
  // This takes back the last gap of 30. Four more lines follow directly at 146, 133, 120 and 107,
  // and fill the page to its foot.
  first += "0 30 Td ";
  addLines(first, 4);
  std::string second = "BT 1 0 0 1 57 770 Tm /F 17 Tf (Houses) Tj 0 -28 Td ";
  addLines(second, 45);
  PdfBuilder pdf = pages(first + "ET", second + "ET");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  const std::string title = placeOf(edited.page(1), u"Houses");
  // The sentences go into the first paragraph, so all below it on the page moves. The title at the
  // top of the next page has to stay at its height nevertheless.
  Typed(edited, u"103 of these").Type(kSentence, 4);
  EXPECT_EQ(placeOf(edited.page(1), u"Houses"), title);
}

// A few lines and a box on each page, high above its number.
TEST(PageFoot, TheBoxBelowTheTextOfEachFormIsNone) {
  // The box from 626 to 689 and its words are the same on both pages, as a repeated foot would be.
  // Only the number, far below at about 55, is one.
  const auto form = [](const std::string& room, const std::string& first, const std::string& second) {
    return "1 1 0 rg 85 626 204 63 re f 0 g BT /F 17.2 Tf 85 745 Td (Inspection of room " + room +
           ") Tj /F 12 Tf 14.5 TL 0 -26 Td (" + first + ") Tj T* (" + second +
           "the keys are with the caretaker.) Tj 3 -27 Td (For office use only) Tj 207 -622 Td (" + room + ") Tj ET";
  };
  // The second text is longer by a few words, so the two pages are not alike in all their lines.
  PdfBuilder pdf = pages(
      form("1", "All windows close, and the heating works. The next visit is planned for spring, and", ""),
      form("2", "One window has to be mended by the end of the month. The next visit is planned", "for spring, and "));
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  ASSERT_EQ(placeOf(edited.page(0), u"For office"), "88 673");
  const std::string title = placeOf(edited.page(1), u"Inspection");
  // Three lines more of 14.5 make 43.5, which takes the words in the box from 673 to 630. If the
  // box were held for a foot, it would stay and the text would run into it.
  Typed(edited, u"caretaker.").Type(kSentence, 5);
  EXPECT_EQ(placeOf(edited.page(0), u"For office"), "88 630") << "three lines farther down";
  EXPECT_EQ(placeOf(edited.page(1), u"Inspection"), title);
}

// Two pages of a bill, which repeats its head. That of the table may stand lower on the first one.
static PdfBuilder drawBill(int lower = 0) {
  // The address stands at 700, 688 and 676, the title at 624 and the names of the columns at 594,
  // or lower by `lower` on the first page. Row i comes 23 * (i + 1) below those names.
  const auto drawPage = [lower](int page, int first, int count) {
    std::string content = "BT /F 10 Tf 12 TL 60 700 Td (Meyer Ltd.) Tj T* (5 Long Road) Tj T* (Leeds) Tj ";
    content += "/F 12 Tf 0 -52 Td (Invoice) Tj 200 0 Td (Page " + std::to_string(page) + ") Tj /F 10 Tf -200 " +
               std::to_string(page == 1 ? -30 - lower : -30) +
               " Td (Number) Tj 60 0 Td (Article) Tj 240 0 Td (Price) Tj ";
    // The letter before "gon" tells the row: "agon" is row 0, "tgon" row 19, the last of the first
    // page, and "ugon" row 20, the first of the second.
    for (int i = first; i < first + count; ++i)
      content += "-300 -23 Td (" + std::to_string(i) + ") Tj 60 0 Td (Article " +
                 std::string(1, static_cast<char>('a' + i)) + "gon) Tj 240 0 Td (" + std::to_string(10 + i) +
                 ".00) Tj ";
    return content + "ET";
  };
  PdfBuilder pdf = pages(drawPage(1, 0, 20), drawPage(2, 20, 2));
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  return pdf;
}

// Lines added to the address come at 664 and 652, still above the title at 624. The white between
// takes them up, so neither the title nor any row may move, and "tgon" must not go on to the next
// page.
TEST(PageFoot, TheAddressOfABillMovesNothingOfItsTitle) {
  const EditedPage edited(drawBill());
  const std::string title = placeOf(edited.page(0), u"Invoice"), next = placeOf(edited.page(1), u"ugon");
  Typed typed(edited, u"Leeds");
  for (const ichar* line : {u"\nEngland", u"\nVAT 12"}) {
    typed.Type(line);
    EXPECT_EQ(placeOf(edited.page(0), u"Invoice"), title);
    EXPECT_EQ(placeOf(edited.page(1), u"ugon"), next);
    EXPECT_NE(placeOf(edited.page(0), u"tgon"), "");
  }
}

// With 15, the names of the columns stand at 579 on the first page and at 594 on the second, so
// their heights do not match. They still have to be known as one repeated head, below which rows
// go on.
TEST(PageFoot, RowsOfABillGoOnBelowTheHeadOfTheirTable) {
  const EditedPage edited(drawBill(15));
  const std::string head = placeOf(edited.page(1), u"Price"), first = placeOf(edited.page(1), u"ugon");
  // The article gets three lines more, for which the last three rows, "rgon", "sgon" and "tgon",
  // leave the page. "rgon" then stands where "ugon" was, and the head above it is neither moved
  // nor drawn over.
  Typed(edited, u"Article cgon").Type(u"\nblue\nnew\nlarge");
  EXPECT_EQ(placeOf(edited.page(1), u"Price"), head);
  EXPECT_EQ(placeOf(edited.page(1), u"rgon"), first);
}

// The next page begins with another chapter.
TEST(PageFoot, StaysWhenATableAboveItGetsARow) {
  // The foot is a thin rule at 50 with the number of the page below it at 39.
  const auto drawPage = [](const std::string& text, int page) {
    return text + " 72 50 450 .5 re f BT /F 10 Tf 290 39 Td (Page " + std::to_string(page) + ") Tj ET";
  };
  std::string first = "0.5 w ";
  // Lines at 720, 704 and 688 and three upright ones make a table of two rows and two columns,
  // each row 16 high.
  for (const int y : {720, 704, 688}) first += "120 " + std::to_string(y) + " m 540 " + std::to_string(y) + " l S ";
  for (const int x : {120, 330, 540}) first += std::to_string(x) + " 720 m " + std::to_string(x) + " 688 l S ";
  first +=
      "BT /F 10 Tf 1 0 0 1 122 708 Tm (File) Tj 210 0 Td (Description) Tj -210 -16 Td (keys) Tj 210 0 Td (Keyboard) "
      "Tj 1 0 0 1 72 660 Tm 12 TL ";
  for (int i = 100; i < 132; ++i)
    first += "(" + std::to_string(i) + " of these lines say so much about gardens that they fill the width) Tj T* ";
  // A short rule at 245 sets off 19 lines of small notes, 9 apart. They begin at 230 and end at
  // 230 - 18 * 9 = 68, so there are only 18 from the last one to the rule of the foot.
  first += "ET 72 245 72 .5 re f BT /F 8 Tf 9 TL 1 0 0 1 72 230 Tm ";
  for (int i = 1; i < 20; ++i) first += "(" + std::to_string(i) + " tells more of gardens.) Tj T* ";
  PdfBuilder pdf = pages(drawPage(first + "ET", 10), drawPage("BT /F 20 Tf 72 740 Td (Ponds) Tj ET", 11));
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  const std::string foot = placeOf(edited.page(0), u"Page 10");
  VNKNewRow made;
  // The point lies in the second row, between 688 and 704, and in the first column. A row more
  // needs about 16, nearly all that is left above the foot, which must not give way.
  ASSERT_EQ(vnkPageAddRow(edited.page(0), {124, 694}, made), 0);
  EXPECT_EQ(placeOf(edited.page(0), u"Page 10"), foot);
}

// Its program has drawn it before the text.
TEST(PageFoot, AFooterOfManyLinesStays) {
  // Five lines from 100 down to 60 and a number at 30 make up the foot. The six lines of the text
  // stand far above, from 300 to 225, though they come later in the file.
  std::string content = "BT /F 8 Tf 10 TL 1 0 0 1 57 100 Tm ";
  for (int i = 0; i < 5; ++i) content += "(Terms " + std::to_string(i) + " of what we sell) Tj T* ";
  content += "1 0 0 1 500 30 Tm (1) Tj /F 10 Tf 15 TL 1 0 0 1 57 300 Tm ";
  for (int i = 0; i < 6; ++i) content += "(" + std::to_string(100 + i) + " pieces of oak) Tj T* ";
  const EditedPage edited(letterPage(content + "ET"));
  const std::string footer = placeOf(edited.page(), u"Terms 0"), last = placeOf(edited.page(), u"105 pieces");
  const DKTLSelection gone = placeBehind(edited.page(), u"102 pieces of oak");
  // The line is found by the caret behind it, and its first text is all there is of it, as each
  // line is drawn by a single Tj.
  ASSERT_EQ(vnkPageTakeNodes(edited.page(), {gone.story->lines[dkTLLineOf(*gone.story, gone.caret())].texts.front()}),
            0);
  // The lines below the gap move up, but the foot must not follow.
  EXPECT_NE(placeOf(edited.page(), u"105 pieces"), last);
  EXPECT_EQ(placeOf(edited.page(), u"Terms 0"), footer);
}
