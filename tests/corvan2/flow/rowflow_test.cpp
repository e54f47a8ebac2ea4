// Typing in the cells of a ruled table.
#include "corvan2/flow/stories.h"
#include "corvan2/page/readpage.h"

#include <gtest/gtest.h>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/visual/dkpagecontent.h"
#include "tests/corvan2/paperpage.h"
#include "tests/support/drawnpage.h"
#include "tests/visual/editedpage.h"

namespace {
// Types into cells of tables, with and without ruled lines, and checks that rows, borders and the
// text below make room and come back. The content is built as PDF operators, a caret is looked up
// by a word, and changes go through vnkChangeStory, which lays out the page again around the
// edited story. Tests measure how much higher the cell became and expect that same distance from
// baselines and from the edges of paths further down. Others check how cells are read and broken:
// alignment to the right, amounts that stay whole, and long words that are parted.
constexpr char kFonts[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

// Two rows and a line of text below them. The line on the right edge is drawn by itself too.
constexpr char kTable[] =
    "BT /F 5 Tf 12 83 Td (One) Tj 50 0 Td (12.50) Tj -50 -10 Td (Two) Tj 50 0 Td (7.25) Tj -50 -12 Td (Below) Tj ET "
    "10 70 80 20 re S 10 80 m 90 80 l S 60 70 m 60 90 l S 90 70 m 90 90 l S";

DKTLSelection behind(DKPage* page, istrview word) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(page, stories), 0);
  for (DKTLStory* story : stories) {
    const std::size_t at = dkTLGetStr(*story, 0, dkTLStoryEnd(*story)).find(word);
    // This number means nothing until the next line has made sure that the word was found.
    const auto end = static_cast<std::uint32_t>(at + word.size());
    if (at != istr::npos) return {story, end, end, false};
  }
  ADD_FAILURE() << "no such word";
  return {};
}

// Types behind a word, and tells by how much its text is higher then.
double growBehind(DKPage* page, istrview word, istrview typed) {
  DKTLSelection at = behind(page, word);
  if (!at.story) return 0;
  EXPECT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, typed); }), 0);
  // The distance from the first to the last baseline, 0 for one line. It equals the growth only
  // where the text had a single line before, as the cells of kTable have.
  return at.story->lines.front().y - at.story->lines.back().y;
}

// Gives the baseline in the units of the page content, so it can be compared with the numbers in
// the operators. It is the first line of the story that holds the word, which need not be the line
// of the word itself. A missing word gives 0.
double baseOf(DKPage* page, istrview word) {
  const DKTLSelection at = behind(page, word);
  return at.story ? at.story->lines.front().y / pageUnitOf(page->doc) : 0;
}

// The lower edges of all paths.
std::vector<int> edgesOf(DKPage* page) {
  // Bounds come from the path itself, in drawing order. For kTable that is 70 for the frame, 80
  // for the line between the rows, and 70 for each of the two upright lines.
  std::vector<int> edges;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Path)
      edges.push_back(
          static_cast<int>(std::lround(dkPathGetBounds(static_cast<const DKPathObject*>(each)->path).bottom)));
  return edges;
}

// As high as the smallest paper whose rows make room.
PdfBuilder sheet(const std::string& content, const std::string& resources) {
  PdfBuilder pdf = PdfBuilder::Page(content, resources);
  // The sheet is extended below 0, to -60, so the numbers in the content keep their meaning and
  // there is more white under the table.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 -60 200 100]>>");
  return pdf;
}

}  // namespace

TEST(RowFlow, RowsGrowWithTheirLinesAndComeBack) {
  EditedPage page(sheet(kTable, kFonts));
  constexpr istrview kTyped = u" and more words than it has room for";
  DKTLSelection at = behind(page.page(), u"One");
  ASSERT_TRUE(at.story);
  // One change for each key, so that the rows have to grow step by step. The caret is captured by
  // reference and moves on with each insertion.
  for (const ichar key : kTyped)
    ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, istrview(&key, 1)); }), 0);
  ASSERT_GT(at.story->lines.size(), 1U) << "it breaks at the edge of its cell";
  const double down = at.story->lines.front().y - at.story->lines.back().y;
  const int grown = static_cast<int>(std::lround(down));
  EXPECT_NEAR(baseOf(page.page(), u"12.50"), 83, 0.01) << "beside it";
  EXPECT_NEAR(baseOf(page.page(), u"Two"), 73 - down, 0.01);
  EXPECT_NEAR(baseOf(page.page(), u"7.25"), 73 - down, 0.01);
  EXPECT_NEAR(baseOf(page.page(), u"Below"), 61 - down, 0.01);
  // The frame, the line between the rows and both uprights end lower by the same amount, so the
  // second row keeps its height.
  EXPECT_EQ(edgesOf(page.page()), (std::vector<int>{70 - grown, 80 - grown, 70 - grown, 70 - grown}));
  // As many deletions as there were keys, from the same caret, which stands behind the last
  // letter.
  for (std::size_t i = 0; i < kTyped.size(); ++i)
    ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLDeleteChar(at, true); }), 0);
  EXPECT_NEAR(baseOf(page.page(), u"Below"), 61, 0.01);
  EXPECT_EQ(edgesOf(page.page()), (std::vector<int>{70, 80, 70, 70}));
}

// As programs leave it that stamp pages or put several files into one.
TEST(RowFlow, RowsGrowOnAPageThatIsOneForm) {
  // The content of the page is a single Do. The form becomes object 5, because it is the first one
  // added after the page.
  PdfBuilder pdf = sheet("/Sheet Do", "/XObject<</Sheet 5 0 R>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Resources<<" + std::string(kFonts) + ">>", kTable);
  const EditedPage page(pdf);
  const double down = growBehind(page.page(), u"One", u" and more words than it has");
  ASSERT_GT(down, 1);
  EXPECT_NEAR(baseOf(page.page(), u"Two"), 73 - down, 0.01);
  EXPECT_NEAR(baseOf(page.page(), u"Below"), 61 - down, 0.01);
}

TEST(RowFlow, BothSidesOfAWiderBoxBelowTheTableGoDown) {
  // The box is 160 wide and reaches to 170, while the table ends at 90. Its right side, at 169,
  // therefore has no part of the table above it.
  EditedPage page(sheet(std::string(kTable) + " .9 g 10 40 160 15 re f 0 g 10 40 1 15 re f 169 40 1 15 re f "
                                              "BT /F 5 Tf 12 46 Td (Inside) Tj ET",
                        kFonts));
  const int down =
      static_cast<int>(std::lround(growBehind(page.page(), u"One", u" and more words than it has room for")));
  ASSERT_GT(down, 0);
  // The ground and both sides start at 40. If one of them stayed behind, the count would be 2.
  EXPECT_EQ(std::ranges::count(edgesOf(page.page()), 40 - down), 3);
}

TEST(RowFlow, ABoxAtTheFootOfThePageKeepsItsLowerEdge) {
  // The box is made of four thin bars. The upper one lies at 40, and the lower one and the two
  // sides start at 25.
  EditedPage page(sheet(std::string(kTable) + " 10 40 80 .5 re f 10 25 80 .5 re f 10 25 .5 15 re f "
                                              "89.5 25 .5 15 re f BT /F 5 Tf 12 32 Td (Inside) Tj ET",
                        kFonts));
  const int down =
      static_cast<int>(std::lround(growBehind(page.page(), u"One", u" and more words than it has room for")));
  ASSERT_GT(down, 0);
  // Three bars share the lower edge, and they have to go down by the same distance to keep the box
  // closed.
  EXPECT_EQ(std::ranges::count(edgesOf(page.page()), 25 - down), 3);
}

TEST(RowFlow, AWiderTableBelowGoesDownAsAWhole) {
  // The lines of this table lie at 50, 40 and 30, and its uprights at 10, 100 and 170. The second
  // column begins to the right of the whole table above.
  const std::string other =
      " BT /F 5 Tf 12 43 Td (A) Tj 100 0 Td (Far) Tj -100 -10 Td (B) Tj 100 0 Td (Out) Tj ET 10 50 m 170 50 l S 10 40 "
      "m "
      "170 40 l S 10 30 m 170 30 l S 10 30 m 10 50 l S 100 30 m 100 50 l S 170 30 m 170 50 l S";
  EditedPage page(sheet(kTable + other, kFonts));
  const double down = growBehind(page.page(), u"One", u" and more words than it has room for");
  ASSERT_GT(down, 0);
  EXPECT_NEAR(baseOf(page.page(), u"Far"), 43 - down, 0.01);
  EXPECT_EQ(std::ranges::count(edgesOf(page.page()), static_cast<int>(std::lround(30 - down))), 4)
      << "the line below it, and all that stand on that";
}

TEST(RowFlow, LabelsInTheMarginGoDownWithTheirLine) {
  EditedPage page(
      PdfBuilder::Page("q 1 0 0 1 40 0 cm " + std::string(kTable) + " Q BT /F 5 Tf 12 61 Td (Tag) Tj ET", kFonts));
  EXPECT_GT(growBehind(page.page(), u"One", u" and more words than it had"), 0);
  EXPECT_LT(baseOf(page.page(), u"Below"), 60);
  EXPECT_NEAR(baseOf(page.page(), u"Tag"), baseOf(page.page(), u"Below"), 0.01);
}

TEST(RowFlow, RowsAndTheFootOfThePageAreAsBeforeWhenTheirTextIsDeletedAfterSaving) {
  PaperPage page(PdfBuilder::Page(std::string(kTable) + " BT /F 5 Tf 12 3 Td (Foot) Tj ET", kFonts));
  constexpr istrview kTyped =
      u" and more words than it has room for, which need some lines and push all that is below it down";
  DKTLSelection at = behind(page.page(), u"One");
  ASSERT_TRUE(at.story);
  ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, kTyped); }), 0);
  ASSERT_LT(baseOf(page.page(), u"Below"), 34) << "near to the foot";
  page.SaveAndReopen(false);
  // After reopening, the caret is looked up anew by the last five letters of what was typed, as
  // the old one belongs to the document from before saving.
  at = behind(page.page(), kTyped.substr(kTyped.size() - 5));
  ASSERT_TRUE(at.story);
  // Going back by the length of the typed text selects it as a whole, so one deletion removes it.
  at.first -= static_cast<std::uint32_t>(kTyped.size());
  ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLSelectionDelete(at); }), 0);
  EXPECT_NEAR(baseOf(page.page(), u"Two"), 73, 0.01);
  EXPECT_NEAR(baseOf(page.page(), u"Below"), 61, 0.01);
  // The foot started at 3, so it has to return there even if the longer text has moved it.
  EXPECT_NEAR(baseOf(page.page(), u"Foot"), 3, 0.01);
}

TEST(RowFlow, LinesOfARowReachTheFirstOfTwoLinesBelowIt) {
  EditedPage page(PdfBuilder::Page(
      "BT /F 5 Tf 12 83 Td (One) Tj 50 0 Td (12.50) Tj -50 -13 Td (Two) Tj 50 0 Td (7.25) Tj ET .4 w 10 80.2 m 10 90 l "
      "S 60 80.2 m 60 90 l S 90 80.2 m 90 90 l S 10 90 m 90 90 l S 10 80 m 90 80 l S 10 77.6 m 90 77.6 l S 10 67 m 10 "
      "77.4 l S 60 67 m 60 77.4 l S 90 67 m 90 77.4 l S 10 67 m 90 67 l S",
      kFonts));
  EXPECT_GT(growBehind(page.page(), u"One", u" and more words than it had"), 0);
  const std::vector<int> edges = edgesOf(page.page());
  // Index 4 is the line at 80. It must have moved clearly before it makes sense to compare the
  // uprights with it.
  ASSERT_LT(edges[4], 78);
  // Uprights that kept their length would end at 80, far above the line they belong to.
  for (std::size_t upright = 0; upright < 3; ++upright) EXPECT_NEAR(edges[upright], edges[4], 1);
  EXPECT_EQ(edges[3], 90);
}

// As images of one dot, which some programs write.
TEST(RowFlow, LinesThatAreImagesAreLinesOfATable) {
  const auto line = [](const std::string& box) {
    // The matrix stretches an image of one dot to a line: 80 0 0 .4 10 90 is 80 wide, .4 high and
    // starts at 10, 90. The data byte is made by a std::string with a length, as a zero byte
    // inside a literal would end the text there.
    return " q " + box + " cm BI /W 1 /H 1 /IM true /BPC 1 ID " + std::string(1, '\0') + " EI Q";
  };
  EditedPage page(
      sheet("BT /F 5 Tf 12 83 Td (One) Tj 50 0 Td (12.50) Tj -50 -10 Td (Two) Tj 50 0 Td (7.25) "
            "Tj ET" +
                line("80 0 0 .4 10 90") + line("80 0 0 .4 10 80") + line("80 0 0 .4 10 70") + line(".4 0 0 20 10 70") +
                line(".4 0 0 20 60 70") + line(".4 0 0 20 90 70"),
            kFonts));
  const double grown = growBehind(page.page(), u"One", u" and more words than it had");
  ASSERT_GT(grown, 0);
  EXPECT_NEAR(baseOf(page.page(), u"Two"), 73 - grown, 0.01);
  const DKGroup* root = dkPageGetContent(page.page())->root;
  std::vector<int> bottoms;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Image) bottoms.push_back(static_cast<int>(std::lround(each->bbox.bottom)));
  const int down = static_cast<int>(std::lround(grown));
  // In drawing order: the upper edge stays at 90, the two lines below it go down, and the three
  // uprights become longer at their lower ends.
  EXPECT_EQ(bottoms, (std::vector<int>{90, 80 - down, 70 - down, 70 - down, 70 - down, 70 - down}));
}

TEST(RowFlow, WordsWiderThanTheirCellBreakInItAndStayWords) {
  EditedPage page(PdfBuilder::Page(kTable, kFonts));
  DKTLSelection at = behind(page.page(), u"12.50");
  ASSERT_TRUE(at.story);
  constexpr istrview kTyped = u" 12345678901234 www.example.org/page";
  for (const ichar key : kTyped)
    ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, istrview(&key, 1)); }), 0);
  std::string lines;
  for (const DKTLLine& line : at.story->lines) {
    // 90 is the right edge of the table, and of this cell.
    EXPECT_LT(line.x + line.width, 90);
    lines += istrtoUTF8(dkTLGetStr(*at.story, line.first, line.end)) + "|";
  }
  // The web address is broken behind its dots. The last piece carries the end of the paragraph,
  // which is why a line feed stands before the bar.
  EXPECT_TRUE(lines.ends_with("|www.|example.|org/page\n|")) << lines;
  // The texts are read again from the page, so the search below shows that the breaks did not
  // become blanks or ends of paragraphs.
  vnkDocRereadTexts(page.doc());
  const DKTLSelection again = behind(page.page(), u"12345678901234 www.example.org/page");
  ASSERT_TRUE(again.story);
  EXPECT_NE(vnkPageGetText(page.page()).text.find(u"12345678901234"), istr::npos) << "people find it";
}

// Whoever reads half of one takes it for another amount.
TEST(RowFlow, AnAmountThatIsTooWideForItsCellStaysWhole) {
  // Each call starts from a new page, so the pieces are added to 12.50 and not to each other.
  const auto countLines = [](istrview typed) {
    const EditedPage page(PdfBuilder::Page(kTable, kFonts));
    DKTLSelection at = behind(page.page(), u"12.50");
    EXPECT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, typed); }), 0);
    return at.story->lines.size();
  };
  EXPECT_EQ(countLines(u",560.00"), 1u);
  EXPECT_EQ(countLines(u"1,249,560.00"), 1u);
  // The blanks between the two amounts are places to break, and a word of letters may be parted
  // when it is too wide. So the single line above comes from the text being an amount.
  EXPECT_GT(countLines(u"4,560.00 and 4,560.00"), 1u);
  EXPECT_GT(countLines(u"handmadewords"), 1u);
}

TEST(RowFlow, WithoutLinesRowsEndWithTheirLongestText) {
  std::string content = "BT /F 5 Tf ";
  const auto add = [&content](int x, int y, const std::string& text) {
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  };
  int y = 180;
  for (const char* row : {"Apples", "Beans", "Carrots", "Dates", "Eggs"}) {
    add(10, y, row);
    add(60, y, "They come from the");
    add(60, y - 6, "garden of " + std::string(row));
    // The value contains the height of its row, as in 12.164, which makes it a unique word to
    // search for.
    add(120, y, "12." + std::to_string(y));
    y -= 16;
  }
  add(10, 85, "Below");
  PdfBuilder pdf = PdfBuilder::Page(content + "ET", kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 150 200]>>");
  EditedPage page(pdf);
  DKTLSelection at = behind(page.page(), u"Beans");
  ASSERT_TRUE(at.story);
  const auto type = [&at](istrview text) {
    for (const ichar key : text)
      ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, istrview(&key, 1)); }), 0);
  };
  type(u" and a few peas");
  ASSERT_EQ(at.story->lines.size(), 2U);
  // The name now has two lines, as many as the text in the middle column, so the row is no higher
  // than before.
  EXPECT_NEAR(baseOf(page.page(), u"Carrots"), 148, 0.01) << "the text beside it is as long";
  type(u" with all that belongs to them");
  ASSERT_GT(at.story->lines.size(), 2U);
  // Counted from the second line, because the neighbour already held the row open that far. Lines
  // from the third on push the rest down.
  const double down = at.story->lines[1].y - at.story->lines.back().y;
  for (const auto& [word, base] : {std::pair(u"Carrots", 148.0), {u"12.148", 148.0}, {u"Below", 85.0}})
    EXPECT_NEAR(baseOf(page.page(), word), base - down, 0.01);
  EXPECT_NEAR(baseOf(page.page(), u"12.164"), 164, 0.01) << "beside it";
}

TEST(RowFlow, OneMoreEntryStandsAsFarBelowTheLastOneAsRowsDo) {
  std::string content = "BT /F 5 Tf ";
  int y = 180;
  for (const char* row : {"Monday", "Tuesday", "Wednesday", "Thursday", "Friday"}) {
    // The remainder gives the rows different times: 180 % 7 is 5 and makes 15:30, 172 gives 14:30,
    // and so on down to 11:30.
    content += "1 0 0 1 10 " + std::to_string(y) + " Tm (" + row + ") Tj 50 0 Td (8:00 to 1" + std::to_string(y % 7) +
               ":30) Tj ";
    y -= 8;
  }
  PdfBuilder pdf = PdfBuilder::Page(content + "ET", kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 150 200]>>");
  EditedPage page(pdf);
  DKTLSelection at = behind(page.page(), u"Tuesday");
  ASSERT_TRUE(at.story);
  ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, u"\nTogether"); }), 0);
  ASSERT_EQ(at.story->lines.size(), 2U);
  // The rows are 8 apart, so the new entry belongs at 164, where Wednesday stood before, and
  // Wednesday goes to 156.
  EXPECT_NEAR(at.story->lines[1].y, 172 - 8, 0.1);
  EXPECT_NEAR(baseOf(page.page(), u"Wednesday"), 164 - 8, 0.1);
}

// The second column of the new row finds it there, also when the rows are read as a list with tabs.
TEST(RowFlow, OneMoreRowIsMadeOnce) {
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 5 Tf 10 180 Td (Item 1) Tj 40 0 Td (Opening of the meeting) Tj -40 -8 Td (Item 2) Tj 40 0 Td (Budget of "
      "the town, and what the council says) Tj 0 -6 Td (about it) Tj -40 -8 Td (Item 3) Tj 40 0 Td (Any questions) Tj "
      "-40 -16 Td (What follows stands below them, from one margin to the other.) Tj ET",
      kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 200]>>");
  PaperPage page(pdf);
  // Measured once, before the loop, so both rounds are compared with the same start.
  const double below = baseOf(page.page(), u"What follows");
  for (const istrview word : {u"questions", u"Item 3"}) {
    DKTLSelection at = behind(page.page(), word);
    ASSERT_TRUE(at.story);
    ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, u"\nMore"); }), 0);
    // The first round adds the new line in the right column and moves the text by about 7. The
    // second types beside it, in the left column, and expects the same total. A second row would
    // give about twice as much.
    EXPECT_NEAR(baseOf(page.page(), u"What follows"), below - 7, 1.5) << istrtoUTF8(word);
  }
}

// What is typed takes the white that parts their columns.
TEST(RowFlow, TablesWithoutLinesStayTablesWhenTheyAreWrittenIn) {
  std::string content = "BT /F 5 Tf ";
  int y = 180;
  for (const char* row : {"Apples", "Beans", "Carrots", "Dates", "Eggs", "Figs"}) {
    // Three columns, at 10, 50 and 60, in rows that are 8 apart. The typed text goes into the
    // first and the last of them.
    content += "1 0 0 1 10 " + std::to_string(y) + " Tm (" + row + ") Tj 40 0 Td (=) Tj 10 0 Td (see " + row + ") Tj ";
    y -= 8;
  }
  PdfBuilder pdf = PdfBuilder::Page(content + "ET", kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 150 200]>>");
  EditedPage page(pdf);
  ASSERT_EQ(vnkPageRead(page.page())->grids.size(), 1U);
  const auto type = [&](istrview behindWord, istrview text) {
    DKTLSelection at = behind(page.page(), behindWord);
    ASSERT_TRUE(at.story);
    for (const ichar key : text)
      ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, istrview(&key, 1)); }), 0);
  };
  type(u"Beans", u" and all that is like them, so that it is");
  type(u"see Carrots", u" or a whole sentence that goes on and on");
  // The page has to be read afresh, so that the grid is found from the text as it stands now and
  // not from what was known before typing.
  vnkDocRereadTexts(page.doc());
  const std::shared_ptr<const VNKPage> again = vnkPageRead(page.page());
  ASSERT_EQ(again->grids.size(), 1U);
  // Four and seven are one more than the three columns and six rows of the content.
  EXPECT_EQ(again->grids[0].columns.size(), 4U);
  EXPECT_EQ(again->grids[0].rows.size(), 7U);
  EXPECT_NEAR(baseOf(page.page(), u"Eggs") - baseOf(page.page(), u"Figs"), 8, 0.01);
}

TEST(RowFlow, SumsStandAtTheRightThoughTheNextOneIsAsWide) {
  EditedPage page(
      PdfBuilder::Page("BT /F 5 Tf 98.06 101 Td (Amount) Tj 1.94 -12 Td (250.00) Tj 0 -18 Td (250.00) Tj "
                       "ET 10 97 110 .5 re f 10 80 110 .5 re f",
                       kFonts));
  const DKTLSelection at = behind(page.page(), u"250.00");
  ASSERT_TRUE(at.story);
  EXPECT_EQ(at.story->lines.size(), 1U);
  EXPECT_EQ(at.story->paras.front().props.align, DKTLAlign::Right);
}

// In a letter, without any lines or a heading.
TEST(RowFlow, AmountsAsWideAsEachOtherStandAtTheRightWhereTheTextEnds) {
  // This line sets the right edge of the text. It is 157.07 wide and begins at 32.93, so it ends
  // at 190. The amounts begin at 171.93 and are 18.07 wide, which leads to 190 as well.
  std::string content = "BT /F 5 Tf 32.93 90 Td (nnnnnnnnn nnnnnnnnn nnnnnnnnn nnnnnnnnn nnnnnnnnn nnnnnnnnn) Tj ET ";
  for (const char* row : {"70 Td (31 January) Tj 50 0 Td (Balance) Tj 81.93 0 Td (3482.60",
                          "62 Td (31 March) Tj 50 0 Td (First payment) Tj 81.93 0 Td (2150.00",
                          "54 Td (31 July) Tj 50 0 Td (Second payment) Tj 81.93 0 Td (2170.00"})
    content += "BT /F 5 Tf 40 " + std::string(row) + ") Tj ET ";
  EditedPage page(PdfBuilder::Page(content, kFonts));
  const DKTLSelection at = behind(page.page(), u"2150.00");
  ASSERT_TRUE(at.story);
  EXPECT_EQ(at.story->paras.front().props.align, DKTLAlign::Right);
}

TEST(RowFlow, ValuesAsWideAsEachOtherStandAtTheRightWhereTheirHeadingDoes) {
  const auto row = [](int y, const char* number, const char* name, const char* group, double begin, const char* value) {
    std::string content;
    // Every text gets its own BT and ET, so the positions are absolute and no cell depends on the
    // one before it.
    for (const auto& [x, text] : {std::pair(10.0, number), {22, name}, {70, group}, {begin, value}})
      content += "BT /F 5 Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" + text + ") Tj ET ";
    return content;
  };
  constexpr double kHead = 98.885, kValue = 99.16;  // both end at 110
  EditedPage page(PdfBuilder::Page(
      row(98, "", "Name", "Class", kHead, "50 m") + row(90, "1.", "Elif Demir", "3b", kValue, "8.4 s") +
          row(83, "2.", "Noah Jenkins", "3a", kValue, "8.6 s") + row(76, "3.", "Piotr Nowak", "3b", kValue, "8.9 s") +
          row(69, "4.", "Ruby Owen", "3c", kValue, "9.0 s") + row(62, "5.", "Sami Khoury", "3a", kValue, "9.1 s"),
      kFonts));
  const DKTLSelection at = behind(page.page(), u"8.6 s");
  ASSERT_TRUE(at.story);
  // Asks for the format at the caret, not for that of the first paragraph, as the story may hold
  // more than this value.
  EXPECT_EQ(dkTLSelectGetParaFormat(at).align, DKTLAlign::Right);
}

TEST(RowFlow, TheOnlyAmountOfAnInvoiceEndsBelowItsHeading) {
  // Worth is 26.67 wide at size 10 and ends at 523.67. The amount begins further left, at 493.09,
  // but with its 30.58 it ends at the same place.
  std::string content = "BT /F 10 Tf 497 333 Td (Worth) Tj ET 57 320 484 .5 re f BT /F 10 Tf 12 TL 91 300 Td ";
  for (const char* name : {"Net price", "Motor", "Power", "Torque", "Speed", "Voltage", "Circuit"})
    content += "(" + std::string(name) + ") Tj T* ";
  content += "ET BT /F 10 Tf 12 TL 210 300 Td ";
  for (const char* value : {"each", "13.751", "0.18 kW", "1.27 Nm", "1350", "230 V", "star"})
    content += "(" + std::string(value) + ") Tj T* ";
  content += "ET BT /F 10 Tf 412 300 Td (12.50) Tj 81.09 0 Td (534.87) Tj ET";
  PdfBuilder pdf = PdfBuilder::Page(content, kFonts);
  // Object 3 is the page itself. Its own MediaBox is needed because the content reaches to x =
  // 541.
  pdf.Replace(
      3, std::string("<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<") + kFonts + ">>/MediaBox[0 0 595 400]>>");
  EditedPage page(pdf);
  const DKTLSelection at = behind(page.page(), u"534.87");
  ASSERT_TRUE(at.story);
  EXPECT_EQ(at.story->paras.front().props.align, DKTLAlign::Right);
}

TEST(RowFlow, DigitsBelowEachOtherStandAtTheRight) {
  EditedPage page(
      PdfBuilder::Page("BT /F 5 Tf 45.5 83 Td (4) Tj 40 0 Td (6) Tj -40 -10 Td (7) Tj 40 0 Td (9) Tj ET "
                       "10 70 80 20 re S 10 80 m 90 80 l S 50 70 m 50 90 l S",
                       kFonts));
  DKTLSelection at = behind(page.page(), u"4");
  ASSERT_TRUE(at.story);
  ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, u"52.50"); }), 0);
  ASSERT_EQ(at.story->lines.size(), 1U);
  // 452.50 has to grow to the left: it is 15.29 wide and now begins at 32.99, while its right end
  // stays where that of the 4 was.
  EXPECT_NEAR(at.story->lines[0].x + at.story->lines[0].width, 48.28, 0.01);
}

TEST(RowFlow, DoubleLinesGoDownTogetherAndComeBack) {
  std::string table = kTable;
  const std::string border = "10 80 m 90 80 l S";
  // Two bars in one path, from 79.6 to 80.4 and from 81.5 to 82.3. The text to replace must stand
  // in kTable letter by letter, or find gives npos and replace throws.
  table.replace(table.find(border), border.size(), "10 79.6 80 .8 re 10 81.5 80 .8 re f");
  EditedPage page(sheet(table, kFonts));
  const DrawnPage before(page.doc(), 4);
  DKTLSelection at = behind(page.page(), u"One");
  ASSERT_TRUE(at.story);
  constexpr istrview kTyped = u" and more words than it has room for";
  ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, kTyped); }), 0);
  const double down = at.story->lines.front().y - at.story->lines.back().y;
  const DKGroup* root = dkPageGetContent(page.page())->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    const auto* path = each->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(each) : nullptr;
    // The double line is the only filled path here, as the others are stroked. Its top is the
    // upper edge of the upper bar, 82.3.
    if (path && path->fill) {
      EXPECT_NEAR(dkPathGetBounds(path->path).top, 82.3 - down, 0.01);
    }
  }
  for (std::size_t i = 0; i < kTyped.size(); ++i)
    ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLDeleteChar(at, true); }), 0);
  // Drawn again and compared dot by dot, so a bar that came back in a slightly different place
  // could show up.
  EXPECT_EQ(before.Difference(DrawnPage(page.doc(), 4)), 0);
}

TEST(RowFlow, BordersWithBevelledEndsAreSeenWhereTheyGo) {
  std::string table = kTable;
  const std::string border = "10 80 m 90 80 l S";
  // The line is stroked inside a clip of four corners, which is .5 high and cut off at its right
  // end. Q closes it, so the rest of the table is drawn without it.
  table.replace(table.find(border), border.size(), "q 10 80 m 90 80 l 89.5 80.5 l 10 80.5 l h W n " + border + " Q");
  EditedPage page(PdfBuilder::Page(table, kFonts));
  DKTLSelection at = behind(page.page(), u"One");
  ASSERT_TRUE(at.story);
  const auto type = [&](istrview text) {
    return vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, text); });
  };
  ASSERT_EQ(type(u" and more words than it has room for"), 0);
  const DKGroup* root = dkPageGetContent(page.page())->root;
  int borders = 0;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    // Only paths directly inside a clip are looked at, which leaves out the frame and the
    // uprights.
    if (each->kind != DKVisualKind::Path || each->parent->type != DKGroup::Type::Clip) continue;
    const Rect line = dkPathGetBounds(static_cast<const DKPathObject*>(each)->path);
    EXPECT_LT(line.bottom, 76);
    // The clip has to go down with its line, or the line would be cut away where it arrives.
    EXPECT_NEAR(each->parent->bbox.bottom, line.bottom, 0.01);
    ++borders;
  }
  // Without this count the loop would pass even if no clipped line were found.
  EXPECT_EQ(borders, 1);
}

// As lines in the middle of a cell may seem to have, too.
TEST(RowFlow, AWordGetsTheRoomOfTheIndentBeforeItIsParted) {
  const auto isWhole = [](double indent, std::size_t letters) {
    // The first line is moved in by the indent and the second one back by as much, so the
    // following lines start at 12 either way.
    const std::string first = std::to_string(12 + indent), back = std::to_string(-indent);
    EditedPage page(PdfBuilder::Page("BT /F 5 Tf " + first + " 83 Td (Ab cd ef gh) Tj " + back +
                                         " -6 Td (goes on here so) Tj 50 0 Td (Much) Tj -50 -14 Td (Two) Tj 50 0 Td "
                                         "(Less) Tj ET 10 50 80 40 re S 10 70 m 90 70 l S 60 50 m 60 90 l S",
                                     kFonts));
    DKTLSelection at = behind(page.page(), u"Ab");
    EXPECT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, istr(letters, u'e')); }), 0);
    // The word is Ab with the typed letters behind it and stands at the start of the story, so it
    // is whole if the first line ends no earlier than letters + 2.
    return at.story->lines.front().end >= letters + 2;
  };
  int parted = 0;
  for (std::size_t letters = 8; letters < 24; ++letters) {
    const bool whole = isWhole(0, letters);
    // An indent of 3 may not make a word break sooner, so each length has to give the same answer
    // as without it.
    EXPECT_EQ(isWhole(3, letters), whole) << letters;
    parted += !whole;
  }
  // Some of the lengths must be too wide for the cell. If none were parted, the comparisons above
  // would prove nothing about it.
  EXPECT_GT(parted, 0);
}

TEST(RowFlow, StripsOfTheGroundOfACellStayWhenTheirWordsGo) {
  EditedPage page(PdfBuilder::Page(
      "1 .8 .2 rg 10 70 50 20 re f 12 82 46 6 re f 12 76 46 6 re f 0 g BT /F 5 Tf 12 83.5 Td (Words of a head) Tj 0 -6 "
      "Td (that goes on for long) Tj 50 6 Td (Much) Tj -50 -21 Td (Two) Tj 50 0 Td (Less) Tj ET "
      "10 50 80 40 re S 10 70 m 90 70 l S 60 50 m 60 90 l S",
      kFonts));
  DKTLSelection at = behind(page.page(), u"for long");
  ASSERT_TRUE(at.story);
  // 21 letters are the whole second line, so the lower strip is left without words.
  for (int i = 0; i < 21; ++i)
    ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLDeleteChar(at, true); }), 0);
  int strips = 0;
  const DKGroup* root = dkPageGetContent(page.page())->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    strips += each->kind == DKVisualKind::Path && std::fabs(each->bbox.width() - 46) < 0.1;
  EXPECT_EQ(strips, 2);
}
