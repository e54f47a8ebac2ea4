// Tables that get longer at the foot of a full page.
#include <gtest/gtest.h>

#include <cmath>
#include <set>
#include <string>
#include <vector>

#include "corvan2/flow/newrows.h"
#include "corvan2/flow/rows/listrows.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkdocpages.h"
#include "tests/corvan2/evenpage.h"
#include "tests/support/drawnpage.h"
#include "tests/visual/editedpage.h"

namespace {

// Builds small PDFs from raw content streams, types into one of their tables or paragraphs, and
// compares where words, lines and fills stand before and after. The builders fill a page nearly to
// its foot, so that what grows must use the little white that is left or send rows on to the next
// page. A test wraps the document in an EditedPage, notes places before it types, and reads the
// page anew afterwards, as places are plain numbers that don't follow an edit. What has no letters
// is checked by pixels of a DrawnPage or by walking over the visuals.
constexpr int kRows = 6, kRow = 22, kTableFoot = 76;

// Each line has its own words: pages that say the same are letters to several people.
std::string lines(int left, int top, int count, int words) {
  // Tm sets an absolute place and TL lets T* go down by 12, so 44 lines from 780 have their last
  // base at 264. The caller must have opened BT and chosen a font.
  std::string content = "1 0 0 1 " + std::to_string(left) + " " + std::to_string(top) + " Tm 12 TL ";
  for (int i = 0; i < count; ++i) {
    content += "(";
    for (int word = 0; word < words; ++word) {
      // One number gives all five letters and is halved after each, so a change of place, line or
      // word changes them. For left 72 and top 780 it runs 24252, 12126, 6063, 3031, 1515, which
      // makes "ukfph".
      for (int letter = 0, code = left + 31 * top + 7 * i + 101 * word * (i + 1); letter < 5; ++letter, code /= 2)
        content += static_cast<char>('a' + code % 26);
      content += word + 1 < words ? " " : i % 4 == 3 ? ".) Tj T* " : ") Tj T* ";
    }
  }
  return content;
}
// The place is absolute, so this may follow any other text of the same BT block. Tests find it by
// "Report".
std::string foot(int page) {
  return "1 0 0 1 72 40 Tm (Report of the year, page " + std::to_string(page) + ") Tj ";
}
constexpr int kWide = 14;                               // words
// It covers the heights 40 to 48. A pixel at 41 must be blue and one at 50 must not, as long as it
// hasn't moved.
constexpr char kBar[] = "0 0 1 rg 300 40 200 8 re f ";  // beside the foot

// On the first page a table below a text; on the next one text beside a remark, and below both text as wide as the
// page.
PdfBuilder report(const std::string& grounds = "", bool isOnePath = false) {
  // Paths can't be built between BT and ET, so they are gathered apart in `lined`, whose leading
  // ET closes the text. The grounds come before both in the stream, so they are painted below
  // them.
  std::string first = "BT /F 10 Tf " + lines(72, 780, 44, kWide) + foot(1), lined = "ET 1 w ";
  // This is 76 + 6 * 22 = 208, so the edges are 208, 186, 164, 142, 120, 98 and 76. A row's text
  // stands 10 below its upper edge: Name1 at 198, Name6 at 88.
  const int top = kTableFoot + kRows * kRow;
  for (int row = 0; row < kRows; ++row) {
    const std::string number = std::to_string(row + 1), base = std::to_string(top - row * kRow - 10);
    first += "1 0 0 1 76 " + base + " Tm (Name" + number + ") Tj 1 0 0 1 304 " + base + " Tm (Value" + number + ") Tj ";
  }
  // Without its own S, each segment only adds to the current path, and the one S after the sides
  // strokes them all as a single object.
  const char* stroke = isOnePath ? " l " : " l S ";
  for (int edge = top; edge >= kTableFoot; edge -= kRow)
    lined += "72 " + std::to_string(edge) + " m 500 " + std::to_string(edge) + stroke;
  first += "1 0 0 1 76 " + std::to_string(top - 2 * kRow - 20) + " Tm (and more) Tj ";  // in the third row
  for (const char* side : {"72", "300", "500"})
    lined += std::string(side) + " 76 m " + side + " " + std::to_string(top) + stroke;
  if (isOnePath) lined += "S ";
  // Two columns stand side by side, from 756 to 624 and from 750 to 666, and the wide text below
  // them runs from 588 to 120.
  const std::string second = "BT /F 10 Tf 1 0 0 1 72 780 Tm (Achievements) Tj 1 0 0 1 320 762 Tm (Remark) Tj " +
                             lines(72, 756, 12, 6) + lines(320, 750, 8, 4) + lines(72, 588, 40, kWide) + foot(2) +
                             "ET " + kBar;
  PdfBuilder pdf = PdfBuilder::Page(grounds + first + lined + kBar, evenFont());
  // The new page tree names objects 5 and 6 before they exist, so the page must be added first and
  // its stream second. That page has no MediaBox and inherits the one given here.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + evenFont() + ">>>>");
  pdf.AddStream("", second);
  return pdf;
}

// A list that only white parts, below a text; the next page goes on with text.
PdfBuilder listAtFoot() {
  // The text ends at 192, and the rows of the list stand from 144 down to 84.
  std::string first = "BT /F 10 Tf 1 0 0 1 72 780 Tm (Opening) Tj " + lines(72, 756, 48, kWide) + foot(1);
  for (int row = 0; row < kRows; ++row) {
    const std::string number = std::to_string(row + 1), base = std::to_string(84 + 12 * (kRows - 1 - row));
    first += "1 0 0 1 72 " + base + " Tm (Name" + number + ") Tj 1 0 0 1 204 " + base + " Tm (0.2" + number + ") Tj ";
  }
  PdfBuilder pdf = PdfBuilder::Page(first + "ET", evenFont());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + evenFont() + ">>>>");
  pdf.AddStream("", "BT /F 10 Tf " + lines(72, 780, 48, kWide) + foot(2) + "ET");
  return pdf;
}

// Rows with much white around their texts and a line below each; `top`: of the heading.
std::string priceRows(int top, int first, int count) {
  constexpr int kHigh = 28;
  std::string text = "BT /F 10 Tf 1 0 0 1 76 " + std::to_string(top - 18) + " Tm (Article) Tj 1 0 0 1 300 " +
                     std::to_string(top - 18) + " Tm (Price) Tj ";
  std::string lined = "ET 1 w ";
  // The number is `first` plus the row, so priceRows(760, 10, 24) runs from Article11 at 714 to
  // Article34 at 70. With two digits throughout, no name is the beginning of another one, which a
  // plain search needs.
  for (int row = 1; row <= count; ++row) {
    const std::string number = std::to_string(first + row), base = std::to_string(top - row * kHigh - 18);
    text += "1 0 0 1 76 " + base + " Tm (Article" + number + ") Tj 1 0 0 1 300 " + base + " Tm (7." + number + ") Tj ";
  }
  // There is a line below the heading and below each row, but none above the heading and no sides.
  // For 24 rows from 760 these are 25 lines, from 732 to 60.
  for (int edge = top - kHigh; edge >= top - (count + 1) * kHigh; edge -= kHigh)
    lined += "72 " + std::to_string(edge) + " m 500 " + std::to_string(edge) + " l S ";
  return text + lined;
}

// Where a word stands; 0 when the page doesn't have it.
double baseOf(DKPage* page, istrview word) {
  // Letters and boxes run in step: the index of a letter in the text is that of its box. Only the
  // first place where the word occurs counts.
  const DKPageText text = vnkPageGetText(page);
  const std::size_t at = text.text.find(word);
  return at == istr::npos ? 0 : text.boxes[at].bottom;
}

}  // namespace

// The table ends at 76 and the bar beside the foot reaches up to 48. These 28 points are enough
// for one more line, so no row may leave the page.
TEST(TablesOnPages, ARowALineTallerLeavesTheTableOnItsPage) {
  const EditedPage edited(report());
  const double last = baseOf(edited.page(), u"Name6");
  typeBehind(edited.page(), u"Name2", u"\nmore");
  EXPECT_LT(baseOf(edited.page(), u"Name6"), last);
  EXPECT_GT(baseOf(edited.page(), u"Name6"), 50) << "above the foot of the page";
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 2);
}

// The chart has the same heights as the rows that go down, but stands to the right of them, from
// 310 to 490, while the table ends at 280. A move that went by height alone would carry it along.
TEST(TablesOnPages, AChartBesideAGrowingRowStaysAsItIs) {
  std::string page = "BT /F 10 Tf " + lines(72, 780, 20, kWide), lined = "ET 1 w ";
  for (int row = 0; row < kRows; ++row)
    page += "1 0 0 1 76 " + std::to_string(490 - row * kRow) + " Tm (Name" + std::to_string(row) + ") Tj 1 0 0 1 204 " +
            std::to_string(490 - row * kRow) + " Tm (Value" + std::to_string(row) + ") Tj ";
  for (int edge = 0; edge <= kRows; ++edge)
    lined += "72 " + std::to_string(500 - edge * kRow) + " m 280 " + std::to_string(500 - edge * kRow) + " l S ";
  for (const char* side : {"72", "200", "280"}) lined += std::string(side) + " 368 m " + side + " 500 l S ";
  page += "1 0 0 1 320 480 Tm (Women) Tj 1 0 0 1 320 400 Tm (Men) Tj " + lines(72, 340, 20, kWide) + foot(1);
  lined += "310 380 180 120 re S 0 0 1 rg 400 396 60 12 re f 400 476 60 12 re f";
  PdfBuilder pdf = PdfBuilder::Page(page + lined, evenFont());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + evenFont() + ">>>>");
  pdf.AddStream("", "BT /F 10 Tf " + lines(72, 780, 48, kWide) + foot(2) + "ET");
  const EditedPage edited(pdf);
  const double last = baseOf(edited.page(), u"Name5"), men = baseOf(edited.page(), u"Men");
  typeBehind(edited.page(), u"Name2", u"\nmore\nmuch");
  EXPECT_LT(baseOf(edited.page(), u"Name5"), last - 5);
  EXPECT_NEAR(baseOf(edited.page(), u"Men"), men, 0.1);
  // The pixel lies in the lower bar, which is only 12 high, from 396 to 408. Had the bar gone down
  // by a line, the pixel would miss it.
  EXPECT_EQ(DrawnPage(edited.doc(), 1).At(430, 402), "0000FF");
}

TEST(TablesOnPages, AnotherParagraphLeavesAListWithoutLinesOnItsPage) {
  const EditedPage edited(listAtFoot());
  const double last = baseOf(edited.page(), u"Name6"), next = baseOf(edited.page(1), u"Report");
  typeBehind(edited.page(), u"Opening", u"\nmore");
  // Opening stands 24 above the text that follows, and the new paragraph gets the same distance
  // instead of a bare line of 12. Name6 goes from 84 to 60, still above the foot at 40.
  EXPECT_NEAR(last - baseOf(edited.page(), u"Name6"), 24, 0.5) << "with the white between paragraphs";
  EXPECT_EQ(baseOf(edited.page(1), u"Name6"), 0);
  EXPECT_EQ(baseOf(edited.page(1), u"Report"), next);
  // Another 24 would bring Name6 from 60 to 36, below the foot of the page.
  typeBehind(edited.page(), u"more", u"\nmuch");
  EXPECT_EQ(baseOf(edited.page(), u"Name6"), 0) << "there is no room for so much";
  EXPECT_GT(baseOf(edited.page(1), u"Name6"), 700);
}

// The table has 14 rows of five cells with nine characters each, 630 in all, against 166 in the
// two lines above it. Words that come over must still join those two lines.
TEST(TablesOnPages, ASentenceGoesOnAboveATableThatHasMoreLettersThanIt) {
  std::string second = "BT /F 10 Tf " + lines(72, 779, 2, kWide) + foot(2) + "/F 8 Tf ", lined = "ET 1 w ";
  for (int edge = 700; edge > 400; edge -= 20) {
    lined += "72 " + std::to_string(edge) + " m 500 " + std::to_string(edge) + " l S ";
    for (int left = 76; left < 500 && edge > 420; left += 100)
      second += "1 0 0 1 " + std::to_string(left) + " " + std::to_string(edge - 12) + " Tm (Value " +
                std::to_string(left + edge) + ") Tj ";
  }
  // The last of the 59 lines has index 58 and so no full stop: the sentence runs on to the next
  // page. The text there begins at 779 instead of 780, which gives it other words.
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf " + lines(72, 780, 59, kWide) + foot(1) + "ET", evenFont());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + evenFont() + ">>>>");
  pdf.AddStream("", second + lined);
  const EditedPage edited(pdf);
  const istr first = vnkPageGetText(edited.page()).text, next = vnkPageGetText(edited.page(1)).text.substr(0, 5);
  // The last two words before the foot are 5 + 1 + 5 = 11 letters, so the typing happens at the
  // very end of the text of this page.
  typeBehind(edited.page(), first.substr(first.find(u" Report") - 11, 11), u" and some more");
  const DKPageText text = vnkPageGetText(edited.page(1));
  // Lines begin at 72. When the former first word of the page stands beyond 100, others have been
  // set before it on its line.
  EXPECT_GT(text.boxes[text.text.find(next)].left, 100) << "behind words of the page before";
}

TEST(TablesOnPages, ARowThatGoesOnStandsAboveAllOfTheNextPage) {
  const EditedPage edited(report());
  const double heading = baseOf(edited.page(1), u"Achievements"), remark = baseOf(edited.page(1), u"Remark");
  // Six lines of 12 need 72 points, far more than the 28 below the table, so the lowest rows have
  // to go.
  typeBehind(edited.page(), u"Name2", u"\nmore\nmore\nmore\nmore\nmore\nmore");
  EXPECT_EQ(baseOf(edited.page(), u"Name6"), 0);
  DKPage* next = edited.page(1);
  EXPECT_GT(baseOf(next, u"Name6"), baseOf(next, u"Achievements"));
  // The heading is at 780 and the remark at 762 in the other column. Both must make way by the
  // same distance, or they would lose their places beside each other.
  const double down = heading - baseOf(next, u"Achievements");
  EXPECT_GT(down, 10);
  EXPECT_NEAR(remark - baseOf(next, u"Remark"), down, 0.1) << "beside each other as before";
}

TEST(TablesOnPages, TheLastRowGoesOnBelowTheHeadingOfTheNextPage) {
  // Articles 11 to 34 fill the page down to a line at 60. The next page repeats the heading at 772
  // and goes on with Articles 41 to 48.
  PdfBuilder pdf =
      PdfBuilder::Page("BT /F 10 Tf 1 0 0 1 72 780 Tm (Opening) Tj ET " + priceRows(760, 10, 24), evenFont());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + evenFont() + ">>>>");
  pdf.AddStream("", priceRows(790, 40, 8));
  const EditedPage edited(pdf);
  const double heading = baseOf(edited.page(1), u"Price"), first = baseOf(edited.page(1), u"Article41");
  typeBehind(edited.page(), u"Opening", u"\nmore");
  EXPECT_GT(baseOf(edited.page(), u"Article32"), 0);
  EXPECT_EQ(baseOf(edited.page(), u"Article33"), 0) << "a paragraph and the white above it take more than a row";
  DKPage* next = edited.page(1);
  EXPECT_NEAR(baseOf(next, u"Price"), heading, 0.1);
  EXPECT_NEAR(baseOf(next, u"Article33"), first, 0.1) << "in the place of the first row";
  // Articles 33 and 34 came over, two rows of 28.
  EXPECT_NEAR(baseOf(next, u"Article41"), first - 56, 0.6);
}

// A heading may be a running head of one page, and a row of the next, which has only one more.
TEST(TablesOnPages, RowsJoinASingleOneBelowTheHeadingThatComesAgain) {
  constexpr int kHigh = 20;
  // Unlike priceRows(), this draws a line above the heading and sides, too. Row 0 is the heading,
  // so `count` rows need count + 2 lines.
  const auto boxed = [](int top, int first, int count) {
    std::string text = "BT /F 10 Tf ", lined = "ET 1 w ";
    for (int row = 0; row <= count; ++row) {
      const std::string number = std::to_string(first + row), base = std::to_string(top - row * kHigh - 13);
      text += "1 0 0 1 76 " + base + " Tm (" + (row == 0 ? "Article" : "Thing" + number) + ") Tj 1 0 0 1 304 " + base +
              " Tm (" + (row == 0 ? "Price" : "7." + number) + ") Tj ";
    }
    const int foot = top - (count + 1) * kHigh;
    for (int edge = top; edge >= foot; edge -= kHigh)
      lined += "72 " + std::to_string(edge) + " m 500 " + std::to_string(edge) + " l S ";
    for (const char* side : {"72", "300", "500"})
      lined += std::string(side) + " " + std::to_string(foot) + " m " + side + " " + std::to_string(top) + " l S ";
    return text + lined;
  };
  constexpr int kRowsThere = 35;
  // Thing11 to Thing45 reach down to a line at 50. The next page has just the heading and Thing71,
  // with a sentence below.
  PdfBuilder pdf = PdfBuilder::Page(boxed(770, 10, kRowsThere), evenFont());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + evenFont() + ">>>>");
  pdf.AddStream("", boxed(770, 70, 1) + "BT /F 10 Tf 72 700 Td (Please tell us what is missing.) Tj ET");
  // A taller row and a new one must end alike, with Thing45 alone on the next page. The document
  // is opened anew for each, so the second edit doesn't meet the first.
  for (const bool row : {false, true}) {
    const EditedPage edited(pdf);
    const double heading = baseOf(edited.page(1), u"Price"), first = baseOf(edited.page(1), u"Thing71");
    VNKNewRow made;
    if (row)  // right above the one that leaves
      ASSERT_EQ(vnkPageAddRow(edited.page(), vnkGetCaretPlace(placeBehind(edited.page(), u"Thing44")), made), 0);
    else
      typeBehind(edited.page(), u"Thing12", u"\nmore");
    EXPECT_GT(baseOf(edited.page(), u"Thing44"), 0);
    EXPECT_EQ(baseOf(edited.page(), u"Thing45"), 0);
    DKPage* next = edited.page(1);
    // The rows that come go below the heading that is there already: it neither moves nor makes
    // room for a second one.
    EXPECT_NEAR(baseOf(next, u"Price"), heading, 0.1);
    EXPECT_NEAR(baseOf(next, u"Thing45"), first, 0.6);
    EXPECT_NEAR(baseOf(next, u"Thing71"), first - kHigh, 0.6) << row;
  }
}

TEST(TablesOnPages, TheFootOfThePageStaysWhenATableGetsShorter) {
  const EditedPage edited(report());
  const double last = baseOf(edited.page(), u"Name6");
  DKTLSelection at = placeBehind(edited.page(), u"and more");
  // Eight characters of "and more" and the break before them make nine. The lambda holds `at` by
  // reference, so each deletion starts where the last one left the caret.
  for (int i = 0; i < 9; ++i)
    ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLDeleteChar(at, true); }), 0);
  EXPECT_GT(baseOf(edited.page(), u"Name6"), last + 5);
  const DrawnPage drawn(edited.doc(), 1);
  EXPECT_EQ(drawn.At(400, 41), "0000FF");
  EXPECT_EQ(drawn.At(400, 50), "FFFFFF");
}

// Programs cut the ground of a paragraph out of that of its cell.
TEST(TablesOnPages, TheGroundOfACellHasNoHoleWhenItsRowGrows) {
  // The four strips clip the first fill to a rim around 12 to 58 by 83 to 88, and the second fill
  // covers the middle. Only together do they cover the cell, from 10 to 60 by 80 to 90, so both
  // have to fit each other after the row has grown.
  const EditedPage edited(PdfBuilder::Page(
      "1 .8 .2 rg q 10 80 50 3 re 10 83 2 5 re 58 83 2 5 re 10 88 50 2 re W* n 10 80 50 10 re f Q 12 83 46 5 re f 0 g "
      "BT /F 5 Tf 13 84 Td (One) Tj 50 0 Td (Much) Tj -50 -10 Td (Two) Tj 50 0 Td (Less) Tj ET "
      "10 70 80 20 re S 10 80 m 90 80 l S 60 70 m 60 90 l S",
      evenFont()));
  typeBehind(edited.page(), u"Much", u" and more of it");
  const DrawnPage drawn(edited.doc(), 4);
  // 89 and 82 lie in the rim, 80 on the old lower edge, and 77 where the cell had no ground
  // before. The colour is that of 1 .8 .2.
  for (const double height : {89.0, 82.0, 80.0, 77.0}) EXPECT_EQ(drawn.At(35, height), "FFCC33") << height;
}

// At the foot of a full page too, where other texts move for it.
TEST(TablesOnPages, TheGroundOfACellHasNoHoleWhenItsRowGrowsOnAFullPage) {
  // The same rim and middle, here in the right cell of the second row, 164 to 186.
  const EditedPage edited(report(
      "1 .8 .2 rg q 300 164 200 3 re 300 167 2 16 re 498 167 2 16 re 300 183 200 3 re W* n 300 164 200 22 re f Q "
      "302 167 196 16 re f 0 g "));
  typeBehind(edited.page(), u"Name2", u"\nmore");
  const double own = baseOf(edited.page(), u"Name2"), next = baseOf(edited.page(), u"Name3");
  const DrawnPage drawn(edited.doc(), 2);
  EXPECT_GT(own - next, 25);
  // The line between the rows is 10 above the base of Name3. Stopping at 14 keeps the samples
  // clear of it.
  for (double height = own; height > next + 14; height -= 3) EXPECT_EQ(drawn.At(450, height), "FFCC33") << height;
}

// All lines of a table may be one path: those above the row that grows stay.
TEST(TablesOnPages, LinesOfAFullPageStayBetweenTheirRows) {
  const EditedPage edited(report("", true));
  typeBehind(edited.page(), u"Value5", u"\nmore");
  // Only stroked paths count, which leaves out the blue bar. The sides end on the highest and
  // lowest edges, so they add no height as long as they follow these.
  std::set<long> heights;
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
    if (const auto* path = each->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(each) : nullptr;
        path && path->stroke)
      for (std::uint32_t i = 0; i < path->path.pointCount; ++i) heights.insert(std::lround(path->path.points[i].y));
  const double foot = baseOf(edited.page(), u"Name6") - 10;
  EXPECT_LT(foot, 70);
  EXPECT_EQ(heights.size(), 7U);
  // Value5 stands between 120 and 98. The five edges above its text stay, and only the last two go
  // down.
  for (const int stays : {208, 186, 164, 142, 120}) EXPECT_TRUE(heights.contains(stays)) << stays;
  EXPECT_NEAR(static_cast<double>(*heights.begin()), foot, 3);
}

// A frame around it, drawn as what is between two boxes, has many points, too.
TEST(TablesOnPages, RoundCornersKeepTheirShapeOnAFullPage) {
  std::string frame = ".8 g ";
  for (const int in : {0, 2}) {
    // Points are moved towards the middle by `in`, whichever side they are on: 62 becomes 64, and
    // 510 becomes 508.
    const auto at = [in](int x, int y) {  // of the box within, if `in`
      return std::to_string(x < 300 ? x + in : x - in) + " " + std::to_string(y < 140 ? y + in : y - in) + " ";
    };
    frame += at(92, 66) + "m " + at(480, 66) + "l " + at(496, 66) + at(510, 80) + at(510, 96) + "c " + at(510, 184) +
             "l " + at(510, 200) + at(496, 214) + at(480, 214) + "c " + at(92, 214) + "l " + at(76, 214) + at(62, 200) +
             at(62, 184) + "c " + at(62, 96) + "l " + at(62, 80) + at(76, 66) + at(92, 66) + "c h ";
  }
  // With f* the inner outline is left out of the fill, so a ring two points wide remains.
  const EditedPage edited(report(frame + "f* 0 g ", true));
  const auto cornersOf = [&edited] {
    std::set<long> heights;
    // The two outlines have 17 points each, 34 in one path. The limit of 20 leaves out the bar,
    // and the table isn't filled.
    for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
      if (const auto* path = each->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(each) : nullptr;
          path && path->fill && path->path.pointCount > 20)
        for (std::uint32_t i = 0; i < path->path.pointCount; ++i) heights.insert(std::lround(path->path.points[i].y));
    return std::vector(heights.begin(), heights.end());
  };
  const std::vector<long> before = cornersOf();
  typeBehind(edited.page(), u"Value1", u"\nmore\nmore");
  const std::vector<long> now = cornersOf();
  // The loop below pairs heights by their index, which makes sense only when no two have merged or
  // parted.
  ASSERT_EQ(now.size(), before.size());
  EXPECT_LT(now.front(), before.front());
  // The lower corners lie from 66 to 98 and the upper ones from 182 to 214, so 140 parts them. All
  // lower points must go down equally, or the curves would be stretched.
  for (std::size_t i = 0; i < now.size(); ++i)
    EXPECT_EQ(now[i] - before[i], before[i] > 140 ? 0 : now.front() - before.front()) << before[i];
}

// Word processors paint a ground behind each line of a cell, right before its letters.
TEST(TablesOnPages, LinesInTheMiddleOfACellTakeTheirGroundsAlong) {
  std::string content = "1 0 0 1 0 250 cm 1 .8 .2 rg 10 50 90 40 re f ";
  for (const auto& [y, words] : {std::pair(74, "Upper"), std::pair(68, "Middle"), std::pair(62, "Lower")})
    content += "1 .8 .2 rg 12 " + std::to_string(y - 2) + " 86 6 re f 0 g BT /F 5 Tf 30 " + std::to_string(y) +
               " Td (" + words + ") Tj ET ";
  // These six lines, from 84 to 54, decide the height of the row. The three on the left leave
  // white above and below.
  content += "BT /F 5 Tf 6 TL 104 84 Td (a) Tj T* (b) Tj T* (c) Tj T* (d) Tj T* (e) Tj T* (last) Tj ET ";
  PdfBuilder pdf = PdfBuilder::Page(content +
                                        "10 30 180 60 re S 10 50 m 190 50 l S 100 30 m 100 90 l S "
                                        "BT /F 5 Tf 12 40 Td (Next) Tj 92 0 Td (row) Tj ET",
                                    evenFont());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 400]>>");
  const EditedPage edited(pdf);
  const double upper = baseOf(edited.page(), u"Upper");
  typeBehind(edited.page(), u"last", u"\nmore\nmore");
  // Two lines of 6 make the row 12 higher, and what stands in its middle goes down by half of
  // that.
  EXPECT_NEAR(baseOf(edited.page(), u"Upper"), upper - 6, 1) << "it stays in the middle";
  std::vector<const DKVisual*> texts;
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root())) {
    if (each->kind == DKVisualKind::Text) texts.push_back(each);
    if (each->kind != DKVisualKind::Path || !static_cast<const DKPathObject*>(each)->fill) continue;
    // A ground comes before its letters. One that is painted after a text and lies over its centre
    // would hide it, for instance when it stayed behind while the lines moved.
    for (const DKVisual* text : texts) EXPECT_FALSE(rectHasPoint(each->bbox, rectCentre(text->bbox)));
  }
}

// Spreadsheets begin a page for each table: where none is full, the white at the foot has room for more.
TEST(TablesOnPages, ALineMoreBelowATableHasRoomOnItsPage) {
  const auto sheet = [](int first) {
    // The last row ends at 172 and the two notes stand at 161 and 149, so much white is left below
    // them on both pages.
    return "1 g 70 148 432 630 re f 0 g " + priceRows(760, first, 20) +
           "BT /F 10 Tf 1 0 0 1 76 161 Tm (kg = kilo) Tj 0 -12 Td (pc = piece) Tj ET ";
  };
  PdfBuilder pdf = PdfBuilder::Page(sheet(10), evenFont());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + evenFont() + ">>>>");
  pdf.AddStream("", sheet(40));
  const EditedPage edited(pdf);
  const double last = baseOf(edited.page(), u"pc"), row = baseOf(edited.page(), u"Article30");
  typeBehind(edited.page(), u"kilo", u"\nmt = metre\ncm = inch\nft = foot\nlb = pound\noz = ounce");
  // Five lines of 12 go in above it: from 149 down to 89, with the rows above untouched.
  EXPECT_NEAR(baseOf(edited.page(), u"pc"), last - 60, 0.6);
  EXPECT_NEAR(baseOf(edited.page(), u"Article30"), row, 0.1);
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 2);
}
