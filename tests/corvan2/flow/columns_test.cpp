// Columns that hardly any white parts, and initials that reach down beside the lines of their paragraph.
#include <gtest/gtest.h>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/frames/showstory.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/save/dksave.h"
#include "tests/corvan2/evenpage.h"
#include "tests/driver/findwords.h"
#include "tests/visual/editedpage.h"

namespace {

// The only font here is named F, the name lineAt selects with "/F", so a page built with other
// resources has to offer a font under that name too.
constexpr char kFonts[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

// Each call makes its own BT ... ET block, so x and y count from the origin and not from the text
// before. The text goes into a PDF string as it is: balanced parentheses as in "(6)" are read as
// themselves, while a backslash starts an escape. Colour and rendering mode are not set here and
// carry over from what was drawn earlier. The blank at the end lets the pieces be joined.
std::string lineAt(double x, double y, std::string_view text, int size = 8) {
  return "BT /F " + std::to_string(size) + " Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" +
         std::string(text) + ") Tj ET ";
}

std::string textOf(const EditedPage& page) {
  return istrtoUTF8(vnkPageGetText(page.page()).text);
}

// Helvetica's W is 0.944 ems wide.
PdfBuilder withInitial() {
  // At 34 points the W is 0.944 * 34 = 32.1 wide and ends at 42.1, just before the lines at 44.
  // Its baseline, 76, is that of the third line beside it, and the lines at 68 and 60 return to
  // 10.
  std::string content =
      lineAt(10, 76, "W", 34) + lineAt(44, 92, "hen the first letter is as high") +
      lineAt(44, 84, "as three of the lines beside it,") + lineAt(44, 76, "these stand farther right, and") +
      lineAt(10, 68, "those below it begin where it does itself,") + lineAt(10, 60, "as if there were no such letter.");
  return PdfBuilder::Page(content, kFonts);
}

// Lines of many lengths, as running text has them.
std::string lineOfText(double x, double y, int number) {
  // The number is used as an index and must not be negative. As 5 and 12 have no common divisor,
  // the last word also runs through the whole list, and it never equals the first: number 4 gives
  // "pariahs" and, from 23 % 12 = 11, "native".
  constexpr std::string_view kWords[] = {"stone", "incident",   "magnificent", "temporal", "pariahs", "comma",
                                         "those", "voluptuous", "exercise",    "legal",    "moral",   "native"};
  return lineAt(
      x, y,
      std::string(kWords[number % 12]) + " and all that was said of " + std::string(kWords[(5 * number + 3) % 12]), 9);
}

// The document is gone when this returns, so callers can use only what the VNKPage holds itself,
// such as its lines and galleys.
VNKPage readLetterPage(const std::string& content) {
  PdfBuilder pdf = PdfBuilder::Page(content, kFonts);
  // Object 2 is the root of the page tree, and a page without a MediaBox of its own inherits the
  // one given there: 595 by 842 points, which is A4.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 595 842]>>");
  const EditedPage page(pdf);
  return vnkPageAnalyse(page.page());
}

}  // namespace

TEST(Columns, StayApartHoweverNearTheyAre) {
  constexpr std::string_view kLeft[] = {"Here is the one column as it",   "begins, and it goes on for some",
                                        "lines more than it needs,",      "for who would know it by less",
                                        "than six or seven of them?",     "Whoever reads it goes down",
                                        "where it ends, and begins with", "the other one at its top."};
  // The left column begins at 10 and this one at 112, with equal baselines in both, so that
  // nothing but the narrow white between them tells the two halves of a row apart.
  constexpr std::string_view kRight[] = {"There is the other one, and it",  "stands as near to the first as",
                                         "hardly any column does. No line", "of it is a part of one that is",
                                         "beside it, whoever reads them",   "and however he does that, from",
                                         "the top to the end of them, and", "from there to the next page."};
  std::string content;
  for (int i = 0; i < 8; ++i) {
    content += lineAt(10, 90 - 10 * i, kLeft[i], 7) + lineAt(112, 90 - 10 * i, kRight[i], 7);
  }
  const EditedPage page(PdfBuilder::Page(content, kFonts));
  const VNKPage read = vnkPageAnalyse(page.page());
  EXPECT_EQ(read.lines.size(), 16U);
  // The columns begin 102 apart. A line that took in words of both would start at 10 and run past
  // 112, and so be wider than that.
  for (const VNKLine& line : read.lines) EXPECT_LT(line.right - line.left, 102) << istrtoUTF8(vnkLineText(read, line));
}

TEST(Columns, PartNoLineBelowThemThatHasABlankThere) {
  std::string content;
  for (int i = 0; i < 10; ++i)
    content += lineAt(10, 96 - 8 * i, "Line " + std::to_string(100 + i) + " of the column", 7) +
               lineAt(112, 96 - 8 * i, "Line " + std::to_string(200 + i) + " of the other", 7);
  // The second Td counts from the start of the first, so the last words begin at 10 + 102.3 =
  // 112.3, almost exactly where the right column does. The blank before them thus lies right below
  // the white between the columns.
  content += "BT /F 7 Tf 10 8 Td (Whoever reads this has come to) Tj 102.3 0 Td (the foot of both columns) Tj ET";
  const EditedPage page(PdfBuilder::Page(content, kFonts));
  const VNKPage read = vnkPageAnalyse(page.page());
  // Ten rows of two lines make 20, and the foot is one more. Were it parted like the rows above
  // it, there would be 22.
  ASSERT_EQ(read.lines.size(), 21U);
  EXPECT_TRUE(textOf(page).ends_with("Whoever reads this has come to the foot of both columns")) << textOf(page);
}

// Lines of text across the page may have a word where the second column begins.
TEST(Columns, PartNoLineAboveThemThatHasABlankThere) {
  constexpr std::string_view kBelow[] = {"Nothing begins in this line where any of the columns above it has begun",
                                         "Those lines stand below two old columns but run on to the edge of the page",
                                         "Any two columns have some words below these all over the page if it is long"};
  constexpr std::string_view kLeft[] = {"Here is one column", "with lines that end", "before they are full, and",
                                        "each of them elsewhere", "as ragged lines do"};
  constexpr std::string_view kRight[] = {"There stands another one", "of which nobody knows", "how long its lines are",
                                         "but where they begin", "all can see from here"};
  // The matrix doubles what follows: size 5 is shown as 10, and x = 112 lies at 224 on a page 400
  // wide. The line at the top is drawn in two pieces, the second of which begins where the right
  // column does.
  std::string content = "2 0 0 2 0 0 cm " + lineAt(10, 92, "These words stand above two old columns and", 5) +
                        lineAt(112, 92, "run on to the edge", 5);
  for (int i = 0; i < 5; ++i) content += lineAt(10, 84 - 6 * i, kLeft[i], 5) + lineAt(112, 84 - 6 * i, kRight[i], 5);
  for (int i = 0; i < 3; ++i) content += lineAt(10, 46 - 6 * i, kBelow[i], 5);
  PdfBuilder pdf = PdfBuilder::Page(content, evenFont());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 200]>>");
  const EditedPage page(pdf);
  // One line above, five rows of two and three lines below make 14. A parted line at the top would
  // make it 15.
  EXPECT_EQ(vnkPageAnalyse(page.page()).lines.size(), 14U) << textOf(page);
}

// The other lines of a book begin where its title does, behind the number.
TEST(Columns, OfReferencesKeepTheNumbersBeforeThem) {
  std::string content;
  for (int i = 0; i < 12; ++i) {
    content += lineAt(10, 94 - 7 * i, "This is line " + std::to_string(100 + i) + " of the text", 7);
    // Numbers stand at 112 in rows 0, 3, 6 and 9 only, while text begins at 127 in all twelve. The
    // edge at 127 is therefore the more frequent one, though the column begins at 112.
    if (i % 3 == 0) content += lineAt(112, 94 - 7 * i, "[" + std::to_string(11 + i / 3) + "]", 7);
    content +=
        lineAt(127, 94 - 7 * i, i % 3 == 0 ? "Anna Green, A book" : "about " + std::to_string(200 + i) + " rivers", 7);
  }
  const EditedPage page(PdfBuilder::Page(content, kFonts));
  // Row 3 has the number 11 + 3 / 3 = 12. If the column were taken to begin at 127, the number
  // would be cut off from the name behind it.
  EXPECT_NE(textOf(page).find("[12] Anna Green"), std::string::npos) << textOf(page);
}

TEST(Columns, OfAnIndexAreNoRowsOfATable) {
  std::string content, expected[2];
  for (int i = 0; i < 12; ++i) {
    // Both words of a row end in the same letter, "lefta" and "righta" in the first, so the order
    // in which they are read can be told from the words alone.
    const std::string left = "left" + std::string(1, static_cast<char>('a' + i)), right = "right" + left.substr(4);
    content += lineAt(10, 96 - 8 * i, left + " . . . . . . . . . . . . " + std::to_string(10 + i), 7) +
               lineAt(112, 96 - 8 * i, right + " . . . . . . . . . . . . " + std::to_string(30 + i), 7);
    expected[0] += left;
    expected[1] += right;
  }
  std::string text = textOf(EditedPage(PdfBuilder::Page(content, kFonts)));
  // Dots, page numbers, blanks and line ends go, which leaves the bare words. Reading by rows
  // would give "leftarightaleftb", reading by columns gives the words on the left before those on
  // the right.
  std::erase_if(text, [](char c) { return c < 'a' || c > 'z'; });
  EXPECT_EQ(text, expected[0] + expected[1]);
}

TEST(Columns, KeepTheNumberOfAFormulaFromTheLineBesideIt) {
  // In Helvetica the parentheses are 0.333 ems wide and the digit 0.556, which makes 1.222 ems, or
  // 4.888 at size 4.
  constexpr double kNumber = 1.222 * 4, kRight = 95;  // the width of "(6)"; where the right column begins
  const auto columns = [](const std::string& formula, bool title = false) {
    std::string content;
    for (int i = 0; i < 14; ++i) {
      const std::string line = "Line " + std::to_string(100 + i) + " has words to the end of its column";
      if (i != 7) content += lineAt(10, 95 - 6 * i, line, 4);
      content += title && i == 7 ? lineAt(kRight, 49, "Results", 6) : lineAt(kRight, 92 - 6 * i, line, 4);
    }
    return EditedPage(PdfBuilder::Page(content + formula, kFonts));
  };
  const VNKPage plain = vnkPageAnalyse(columns("").page());
  // Digits of Helvetica are equally wide, so the lines of a column end at the same place and the
  // first can speak for them. Were it one of the right column, the check below would fail.
  const double end = plain.lines.front().right;
  ASSERT_LT(end, kRight - 2.5);
  // With a formula before it, the number looks like the label of an item.
  for (const std::string& formula : {std::string(), lineAt(30, 50, "a = b", 4)})
    for (const bool title : {false, true}) {
      // The number starts its own width before the end of the column, so that it closes flush with
      // the lines above and below it, as numbers of formulas do.
      const EditedPage page = columns(formula + lineAt(end - kNumber, 50, "(6)", 4), title);
      const VNKPage read = vnkPageAnalyse(page.page());
      // A line has to end before the right column or begin in it. One that joined the number to
      // the text beside it would start on the left and end past 95.
      for (const VNKLine& line : read.lines)
        EXPECT_TRUE(line.right < kRight || line.left > kRight - 1) << istrtoUTF8(vnkLineText(read, line));
    }
}

// Three on a page are narrow, and a justified line may have blanks like the white between them.
TEST(Columns, KeepTheLastWordOfAStretchedLineFromTheLineBesideIt) {
  constexpr double kRight = 67;
  std::string content;
  for (int i = 0; i < 14; ++i) {
    const std::string line = "Line " + std::to_string(100 + i) + " has words to its end";
    // The words before "a." end near 51.1, which leaves a blank of about 5.9. The other lines end
    // near 62, only 5 before the right column, so the width of the white alone cannot tell which
    // of the two is the gap between columns.
    content += i == 7 ? lineAt(10, 53, "It has hardly any words", 4) + lineAt(57, 53, "a.", 4)
                      : lineAt(10, 95 - 6 * i, line, 4);
    content += lineAt(kRight, 94 - 6 * i, line, 4);
  }
  const EditedPage page(PdfBuilder::Page(content, kFonts));
  const VNKPage read = vnkPageAnalyse(page.page());
  for (const VNKLine& line : read.lines)
    EXPECT_TRUE(line.right < kRight || line.left > kRight - 1) << istrtoUTF8(vnkLineText(read, line));
}

// Names stand before some of the items, as in a curriculum: the column begins with the bullets, not behind them.
TEST(Columns, BeginWithTheBulletsOfTheirLists) {
  constexpr std::string_view kNames[] = {"Languages", "Work with others", "Computers", "What else there is"};
  constexpr std::string_view kItems[] = {"English as well as French",    "and a little of two others",
                                         "leading a team of seven",      "over more than three years",
                                         "office programs of all kinds", "with tables and with letters",
                                         "long walks along the coast",   "in any weather that comes"};
  std::string content;
  for (int i = 0; i < 8; ++i) {
    const int y = 90 - 10 * i;
    // Names and bullets stand in rows 0, 2, 4 and 6, but the items at 96 in all eight. More lines
    // thus begin behind the bullets than with them.
    if (i % 2 == 0) content += lineAt(10, y, kNames[i / 2], 7) + lineAt(90, y, "-", 7);
    content += lineAt(96, y, kItems[i], 7);
  }
  const EditedPage page(PdfBuilder::Page(content, kFonts));
  const VNKPage read = vnkPageAnalyse(page.page());
  // A column that began at 96 would leave the bullets outside, where one would make a line of its
  // own with nothing but "-" in it.
  for (const VNKLine& line : read.lines) EXPECT_NE(istrtoUTF8(vnkLineText(read, line)), "-");
}

// A word of the text below the list may begin there, too.
TEST(Columns, DoNotBeginWhereTheTextOfAListDoes) {
  std::string content;
  for (int i = 0; i < 30; ++i) {
    const double y = 700 - 10 * i;
    // Rows 0 to 19 are the list, with its text at 327. Row 20 also has text there, but with the
    // word "of" before it at 308, and from row 21 on the text itself begins at 308.
    content += lineOfText(57, y, i) + lineOfText(i <= 20 ? 327 : 308, y, i + 4);
    // The PDF string gets a backslash and the octal code 267, which is the bullet in the standard
    // encoding.
    if (i < 20 && i % 4 == 0) content += lineAt(308, y, "\\267", 9);
    if (i == 20) content += lineAt(308, y, "of", 9);
  }
  // There are 30 rows in two columns. Bullets and the word "of" count as part of the lines they
  // stand before; any that was cut off would add one to the 60.
  EXPECT_EQ(readLetterPage(content).lines.size(), 60U);
}

TEST(Columns, ArePartedByAnUprightLine) {
  const std::string cells = lineAt(10, 80, "one cell") + lineAt(42, 80, "and the next");
  for (const bool parted : {false, true}) {
    // "one cell" ends near 37.6 and the next words begin at 42, so the stroke at x = 40 runs
    // through the blank between them. Without it, that blank is only one between words and the row
    // stays a single line.
    const EditedPage page(PdfBuilder::Page(cells + (parted ? "40 60 m 40 95 l S " : ""), kFonts));
    EXPECT_EQ(vnkPageAnalyse(page.page()).lines.size(), parted ? 2U : 1U);
  }
}

// Two columns of three lines each, whose words begin with two letters.
static std::string twoColumns(double top, char left, char right) {
  // The rows are drawn from left to right, so the letters alternate in the file, and an order such
  // as "aaabbb" can only come from the layout.
  std::string content;
  for (int i = 0; i < 3; ++i) {
    for (const auto& [letter, x] : {std::pair(left, 10), std::pair(right, 100)})
      content += lineAt(x, top - 5 * i, std::string(1, letter) + " with some words more in it", 4);
  }
  return content;
}

TEST(Columns, BeginAnewBelowWhatStandsAcross) {
  // The order has one letter for each line, the first of its text, in the sequence of the galleys.
  struct Case {
    std::string content;
    std::string_view order;
  };
  // What parts the columns into an upper and a lower half is a larger title or a filled box across
  // both, here from 10 to 182. A box that ends at 90, before the right column at 100, does not,
  // nor does a line in the size of the text, nor a title kept to the left by an upright line.
  // "Over" reaches from 70 to about 113, over the white between the columns, and is still read as
  // one line after both.
  const Case cases[] = {
      {twoColumns(90, 'a', 'b') + lineAt(10, 62, "Title", 8) + twoColumns(50, 'c', 'd'), "aaabbbTcccddd"},
      {twoColumns(90, 'a', 'b') + lineAt(10, 62, "Title", 8) + twoColumns(50, 'c', 'd') + "97 20 m 97 97 l S ",
       "aaaTcccbbbddd"},  // a line between the columns
      {twoColumns(90, 'a', 'b') + "10 60 172 10 re f " + twoColumns(50, 'c', 'd'), "aaabbbcccddd"},
      {twoColumns(90, 'a', 'b') + "10 60 80 10 re f " + twoColumns(50, 'c', 'd'), "aaacccbbbddd"},
      {twoColumns(90, 'a', 'b') + lineAt(10, 62, "text", 4) + twoColumns(50, 'c', 'd'), "aaatcccbbbddd"},
      {twoColumns(90, 'a', 'b') + lineAt(70, 77, "Over", 20), "aaabbbO"}};
  for (const Case& each : cases) {
    const EditedPage page(PdfBuilder::Page(each.content, kFonts));
    const VNKPage read = vnkPageAnalyse(page.page());
    std::string order;
    // Galleys hold indices into read.lines, and the order is taken from them because it is theirs
    // that is tested, not that of the lines in the page.
    for (const VNKGalley& galley : read.galleys)
      for (const std::uint32_t line : galley.lines) order += static_cast<char>(vnkLineText(read, read.lines[line])[0]);
    EXPECT_EQ(order, each.order);
  }
}

TEST(Columns, OfShortLinesAreNoRowsWhereMostOfTheseStandAtOtherHeights) {
  for (const bool rows : {false, true}) {
    std::string content;
    for (int i = 0; i < 12; ++i) {
      const std::string number = std::to_string(i + 1) + ". ";
      content += lineAt(10, 92 - 7 * i, number + "Anna", 5);
      // Without rows, only the first three lines are level with those on the left and the other
      // nine stand 3 lower. These few must not suffice to make a table of the two lists.
      content += lineAt(100, 92 - 7 * i - (rows || i < 3 ? 0 : 3), number + "Carl", 5);
    }
    const EditedPage page(PdfBuilder::Page(content, kFonts));
    // Fifteen characters are just the first two items: the two of the first row if it is read
    // across, or the first two of the left column.
    EXPECT_EQ(textOf(page).substr(0, 15), rows ? "1. Anna 1. Carl" : "1. Anna 2. Anna");
  }
}

TEST(Initials, BelongToTheFirstWord) {
  EditedPage page(withInitial());
  constexpr std::string_view kText =
      "When the first letter is as high as three of the lines beside it, these stand farther right, and those below it "
      "begin where it does itself, as if there were no such letter.";
  EXPECT_EQ(textOf(page), kText);
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  ASSERT_EQ(stories.size(), 1U);
  DKTLStory& story = *stories[0];
  // The W is joined to "hen" without a blank, while the ends of the lines have become blanks
  // within a single story.
  EXPECT_EQ(istrtoUTF8(dkTLGetStr(story, 0, dkTLStoryEnd(story))), kText);
  // What is typed pushes words past the letter, where they have more room.
  DKTLSelection at = findWords(stories, u"letter");
  // This makes the selection an empty one behind the word, so that the text is inserted there and
  // does not replace it.
  at.first = at.last;
  ASSERT_EQ(dkTLInsertText(at, u" of a text"), 0);
  ASSERT_EQ(vnkShowStory(story), 0);
  for (std::size_t i = 0; i < story.lines.size(); ++i)
    EXPECT_NEAR(story.lines[i].x, i == 1 || i == 2 ? 44 : 10, 0.2) << i;
  // The baselines were at 92 and 84. The letter of size 34 in the first line must not spread them.
  EXPECT_NEAR(story.lines[0].y - story.lines[1].y, 8, 0.01);
}

// As in browsers, for which the line of a letter is higher than itself.
TEST(Initials, PushTheLineBelowThemWhereThePageShowsIt) {
  // The line at 68 begins at 44 although the W stands on 76, one line higher. Four lines are thus
  // set in beside or below the letter, and only from 60 on do they begin at 10.
  EditedPage page(PdfBuilder::Page(lineAt(10, 76, "W", 34) + lineAt(44, 92, "hen the first letter is as high") +
                                       lineAt(44, 84, "as three of the lines beside it,") +
                                       lineAt(44, 76, "these stand farther right, and") +
                                       lineAt(44, 68, "so does the one that is below it") +
                                       lineAt(10, 60, "while others begin where it does itself,") +
                                       lineAt(10, 52, "as if there were no such letter."),
                                   kFonts));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  ASSERT_EQ(stories.size(), 1U);
  DKTLStory& story = *stories[0];
  EXPECT_EQ(story.paras.size(), 1U);
  // The second round starts from a story that was already laid out anew, so the indent has to last
  // through more than one change. The words are looked up again because the first insertion moved
  // the text.
  for (const istrview more : {u" of a text", u" or so"}) {
    DKTLSelection at = findWords(stories, u"letter");
    at.first = at.last;
    ASSERT_EQ(dkTLInsertText(at, more), 0);
    ASSERT_EQ(vnkShowStory(story), 0);
    for (std::size_t i = 0; i < story.lines.size(); ++i)
      EXPECT_NEAR(story.lines[i].x, i > 0 && i < 4 ? 44 : 10, 0.2) << i;
  }
}

// The capitals of fonts for books are lower than those of others.
TEST(Initials, MayHaveLowCapitals) {
  // At size 44 the W ends near 51.5, before the lines at 54, and its baseline is 5.5 below that of
  // the third line. The text under it leaves room for this: it follows at 60, which is 16 lower
  // and not 8.
  const EditedPage page(PdfBuilder::Page(lineAt(10, 70.5, "W", 44) + lineAt(54, 92, "hen the first letter is as high") +
                                             lineAt(54, 84, "as three of the lines beside it,") +
                                             lineAt(54, 76, "these stand farther right, and") +
                                             lineAt(10, 60, "those below it begin where it does itself."),
                                         kFonts));
  EXPECT_EQ(textOf(page).substr(0, 30), "When the first letter is as hi");
}

TEST(Initials, AreReadOnceHoweverOftenTheyAreDrawn) {
  // The shadow is a grey W, 2 to the right and 2 down, drawn before the real one, and the colour
  // is set back to black after it. The outline is drawn behind it at the same place, with
  // rendering mode 1, which strokes the letter.
  const std::string shadow = "0.7 g " + lineAt(12, 74, "W", 34) + "0 g ", outline = "1 Tr " + lineAt(10, 76, "W", 34);
  for (const auto& [before, behind] : {std::pair(shadow, std::string()), std::pair(std::string(), outline)}) {
    // The rendering mode outlasts the text block in which it was set, so "0 Tr" is needed before
    // the other lines, which would be stroked as well after an outline.
    const std::string content =
        before + lineAt(10, 76, "W", 34) + behind + "0 Tr " + lineAt(44, 92, "hen the first letter is as high") +
        lineAt(44, 84, "as three of the lines beside it,") + lineAt(44, 76, "these stand farther right, and") +
        lineAt(10, 68, "those below it begin where it does itself.");
    EditedPage page(PdfBuilder::Page(content, kFonts));
    EXPECT_EQ(textOf(page).substr(0, 30), "When the first letter is as hi");
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
    ASSERT_EQ(stories.size(), 1U);
    // It stays with the letter, also where the file tells its frames.
    DKTLSelection at = findWords(stories, u"high");
    at.first = at.last;
    ASSERT_EQ(dkTLInsertText(at, u" up"), 0);
    ASSERT_EQ(vnkShowStory(*stories[0]), 0);
    page.SaveAndReopen(false);
    // This is read from the reopened document, so it shows what was written to the file: the W
    // occurs once, and the new word follows "high" in the same sentence.
    EXPECT_EQ(textOf(page).substr(0, 35), "When the first letter is as high up");
  }
}

// The last column may be the only one that comes down to them.
TEST(Notes, BelowSeveralColumnsArePartOfNone) {
  std::string content = "0.5 g 80 620 150 90 re f 0 g " + lineAt(111, 605, "Figure 3: What it looks like", 8);
  for (int i = 0; i < 70; ++i) {
    const double y = 766 - 9.6 * i;
    if (i < 6 || (i >= 20 && i < 68)) content += lineOfText(57, y + 2, i);
    content += lineOfText(308, y, i + 4);
  }
  for (const int number : {6, 7})
    content += lineAt(57, 138 - 8.3 * number, std::to_string(number), 7) +
               lineAt(73, 138 - 8.3 * number,
                      "See the other page, where more is told of all this than anybody needs to know who reads it", 7);
  const VNKPage read = readLetterPage(content);
  // The galley with the most lines is taken for the right column, as the left one has no more than
  // 6 + 48 lines of text besides the caption.
  const auto last = std::ranges::max_element(read.galleys, {}, [](const VNKGalley& each) { return each.lines.size(); });
  // A note that was added to the column would make more than 70 lines of it, and its left edge
  // would move from 308 to the margin at 57.
  EXPECT_EQ(last->lines.size(), 70U);
  EXPECT_GT(last->box.left, 300);
}

TEST(Notes, TakeTheirNumbersFromTheMargin) {
  for (const auto& [number, text] :
       {std::pair("12", "12\tSee the other page."), std::pair("1000", "1000See the other page.")}) {
    // The number is smaller than the note and stands 3 higher, so the two share neither size nor
    // baseline.
    const EditedPage page(
        PdfBuilder::Page(lineAt(10, 73, number, 5) + lineAt(33, 70, "See the other page.", 8), kFonts));
    const VNKPage read = vnkPageAnalyse(page.page());
    istr all;
    // The first lines of the galleys are joined with nothing between them. A tab in the result
    // therefore means that number and note are one line, as with "12", while "1000See" comes from
    // two galleys: a number that long is not taken for that of a note.
    for (const VNKGalley& galley : read.galleys) all += vnkLineText(read, read.lines[galley.lines[0]]);
    EXPECT_EQ(istrtoUTF8(all), text);
  }
}
