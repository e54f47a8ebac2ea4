// What belongs together on a page: its columns, and blocks from top to bottom.
#include <gtest/gtest.h>

#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/columns/vnkblock.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/sheet/lookaround.h"
#include "tests/visual/editedpage.h"

namespace {

// Tests that need program text write it in C, Courier, whose letters are all of one width.
constexpr char kFonts[] =
    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/C<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>";

// Columns end with "#". A block is told by its first word and its last one, a picture by "[]".
std::string blocksOf(const PdfBuilder& pdf) {
  const EditedPage edited(pdf);
  VNKPage page = vnkPageAnalyse(edited.page());
  vnkPageFindBlocks(page, vnkPageLookAround(page, kPagesAround));
  std::string text;
  for (const VNKColumn& column : page.columns) {
    // Columns hold indexes into page.blocks, and blocks hold indexes into page.lines.
    for (const std::uint32_t i : column.blocks) {
      const VNKBlock& block = page.blocks[i];
      if (block.kind == VNKBlockKind::Picture) text += "[]";
      if (!block.lines.empty()) {
        const istr first = vnkLineText(page, page.lines[block.lines.front()]);
        const istr last = vnkLineText(page, page.lines[block.lines.back()]);
        // A line without a blank is its own first and last word: find gives npos, which takes the
        // whole line, and rfind gives npos, which becomes 0 when 1 is added. So the line "Title"
        // is told as Title-Title.
        text += istrtoUTF8(first.substr(0, first.find(u' ')) + u"-" + last.substr(last.rfind(u' ') + 1));
      }
      text += ' ';
    }
    // The blank after the last block of the column turns into the mark, so "One-two " ends as
    // "One-two#". This needs a block in each column.
    text.back() = '#';
  }
  return text;
}

std::string blocksOf(std::string_view content) {
  return blocksOf(PdfBuilder::Page(std::string(content), kFonts));
}

// Each block by the first letter of its kind, its first word, and the captions that it names.
std::string kindsOf(std::string_view content, int height = 100) {
  // Object 2 is the page tree, which hands its MediaBox down to the page, so a test may ask for a
  // taller sheet. The width stays 200.
  PdfBuilder pdf = PdfBuilder::Page(std::string(content), kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 " + std::to_string(height) + "]>>");
  const EditedPage edited(pdf);
  VNKPage page = vnkPageAnalyse(edited.page());
  vnkPageFindBlocks(page, vnkPageLookAround(page, kPagesAround));
  const auto firstWord = [&](const VNKBlock& block) {
    if (block.lines.empty()) return std::string("[]");
    const istr first = vnkLineText(page, page.lines[block.lines.front()]);
    return istrtoUTF8(first.substr(0, first.find(u' ')));
  };
  std::string text;
  for (const VNKBlock& block : page.blocks) {
    // The letters stand in the order of the kinds, so a new kind needs its letter at the same
    // place. T stands for two of them. An exclamation mark follows a block that is placed. Blocks
    // come in the order of page.blocks here, not by columns.
    text += "THLFTPBNR"[static_cast<int>(block.kind)] + firstWord(block) + (block.placed ? "!" : "");
    for (const std::uint32_t caption : block.captions) text += ">" + firstWord(page.blocks[caption]);
    text += ' ';
  }
  return text;
}

// Four lines of size 5 go down by 6, so y 70 has its last line at 52. Two calls whose y differ by
// 24 make eight lines without a gap, which is how tests below let a text go on.
std::string linesAt(int x, int y, std::string_view first, std::string_view last) {
  return "BT /F 5 Tf 6 TL 1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + std::string(first) +
         " is what it says here) Tj T* (and so it goes on and on) Tj T* (and on until its very) Tj T* (end comes "
         "with " +
         std::string(last) + ") Tj ET ";
}

// Office programs lay a white ground under each text box.
TEST(Blocks, AreNoPicturesForGroundsThatNobodySees) {
  const std::string boxes = " 10 30 60 50 re f 110 26 70 50 re f ";
  const std::string texts =
      "0 g BT /F 5 Tf 6 TL 1 0 0 1 10 74 Tm (Mrs) Tj T* (Anna Winkel) Tj T* (Garden Road) Tj T* (Leeds) Tj "
      "7 TL 1 0 0 1 110 70 Tm (Our reference) Tj T* (Written by Tom) Tj T* (May) Tj ET ";
  // Grey boxes show on white paper and make a picture that holds the text, while white ones leave
  // it plain text. Over the darker field the same white boxes show again.
  EXPECT_EQ(kindsOf("0.9 g" + boxes + texts), "PMrs ");
  EXPECT_EQ(kindsOf("1 g" + boxes + texts), "TMrs ");
  EXPECT_EQ(kindsOf("0.5 g 0 20 200 70 re f 1 g" + boxes + texts), "PMrs ") << "on a coloured page";
}

TEST(Blocks, StandInColumnsBelowWhatGoesAcross) {
  const std::string left = linesAt(10, 70, "One", "two"), right = linesAt(110, 70, "Five", "six");
  EXPECT_EQ(blocksOf(left + right), "One-two#Five-six#");
  EXPECT_EQ(blocksOf("BT /F 8 Tf 20 90 Td (A title stands over both of the columns) Tj ET " + left +
                     linesAt(10, 36, "Three", "four") + right),
            "A-columns#One-two Three-four#Five-six#");
  // The picture is drawn first but stands at 20 to 40, below the right text, so its place decides
  // and not the order of drawing.
  EXPECT_EQ(blocksOf("110 20 70 20 re f " + left + right), "One-two#Five-six []#");
}

// A date at the left edge and a number at the right one look like the first lines of two columns.
TEST(Blocks, ColumnsBeginBelowTheDateOfANewsletter) {
  const std::string columns = linesAt(10, 60, "One", "two") + linesAt(110, 57, "Five", "six");
  // The date and the number stand at x 10 and 152.8, both at height 78, one above either column.
  // They have to be read as one line, 4-7, that belongs to the head.
  const std::string head = "BT /F 5 Tf 10 90 Td (Our News) Tj 0 -12 Td (4 May) Tj 142.8 0 Td (No. 7) Tj ET ";
  EXPECT_EQ(blocksOf(head + columns), "Our-News 4-7#One-two#Five-six#");
}

TEST(Blocks, WordsOnALayerThatIsOffBelongToNone) {
  const std::string text = linesAt(10, 80, "One", "two");
  PdfBuilder pdf = PdfBuilder::Page(text + "/OC /Layer BDC BT /F 5 Tf 10 20 Td (Hidden) Tj ET EMC",
                                    std::string(kFonts) + "/Properties<</Layer 5 0 R>>");
  // Object 5 is the layer, which is added last and which the page names in its Properties. As it
  // is listed under OFF, the word on it isn't shown, and the blocks have to be those of the text
  // alone.
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R]/D<</OFF[5 0 R]>>>>>>");
  pdf.Add("<</Type/OCG/Name(Layer)>>");
  EXPECT_EQ(blocksOf(pdf), blocksOf(text));
}

TEST(Blocks, TurnedWordsBesideAllColumnsBelongToNone) {
  const std::string text = linesAt(14, 80, "One", "two") + linesAt(110, 80, "Three", "four");
  // The matrix 0 1 -1 0 turns the line by a quarter, so it runs up the sheet at x 8, left of the
  // first column at 14.
  EXPECT_EQ(blocksOf(text + "BT /F 5 Tf 0 1 -1 0 8 3 Tm (printed on Monday by the office) Tj ET"), blocksOf(text));
}

TEST(Blocks, WhatIsWrittenAcrossTheSheetBelongsToNone) {
  const std::string text = linesAt(10, 80, "One", "two") + linesAt(110, 80, "Three", "four");
  // The matrix turns the word by 45 degrees, and at size 60 it runs over the columns. It must
  // leave no trace in either.
  EXPECT_EQ(blocksOf(text + "BT /F 60 Tf .7 .7 -.7 .7 60 20 Tm (DRAFT) Tj ET"), blocksOf(text));
}

TEST(Blocks, ATitleBelowTwoColumnsStandsAboveTheTextBelowIt) {
  const std::string left = linesAt(10, 92, "One", "two"), right = linesAt(110, 92, "Five", "six");
  const std::string across =
      "BT /F 5 Tf 10 40 Td (This text stands across all of what is above it, and goes on) Tj ET ";
  // The title at 50 is short enough for the left column, but the line at 40 below it crosses the
  // gap, so both begin a new part of the page. In the second case the word at 68 follows the left
  // column's last line at 74 by the usual 6 and stays with it.
  EXPECT_EQ(blocksOf(left + right + "BT /F 7 Tf 10 50 Td (Title) Tj ET " + across),
            "One-two#Five-six#Title-Title This-on#");
  EXPECT_EQ(blocksOf(left + "BT /F 5 Tf 10 68 Td (last) Tj ET " + right + across), "One-last#Five-six#This-on#");
}

// It stands as high as white between the lines of the other column.
TEST(Blocks, ATitleBesideALineBetweenColumnsStaysInItsOwn) {
  // Between 74 and 50 both columns are empty but for the title at 61, so it could seem to stand
  // above both. The upright line at x 103 runs past it, from 2 to 98.
  const std::string left = linesAt(10, 92, "One", "two") + "BT /F 7 Tf 10 61 Td (Title) Tj ET " +
                           linesAt(10, 50, "Three", "four") + linesAt(10, 24, "then", "end");
  const std::string right =
      linesAt(110, 92, "Five", "it") + linesAt(110, 50, "Six", "it") + linesAt(110, 24, "as", "six");
  EXPECT_EQ(blocksOf("0.4 w 103 2 m 103 98 l S " + left + right), "One-two Title-Title Three-end#Five-it Six-six#");
}

TEST(Blocks, AFormulaThatIsTooWideStaysInItsColumn) {
  const std::string right = linesAt(110, 92, "Five", "it") + linesAt(110, 68, "then", "six");
  // The lower part starts at 96 and the line above it ends at 124, beyond x 110, where the right
  // column begins. That must not make a line across both columns of it, and the text around it,
  // which ends at 74 and goes on at 62, remains one block.
  const std::string formula =
      "BT /F 5 Tf 1 0 0 1 20 68 Tm (a + b + c + d + e + f + g + h + i + k + l + m + n) Tj 1 0 0 1 96 65 Tm "
      "(x + y + z) Tj ET 96 66.5 m 124 66.5 l S ";
  const std::string left = linesAt(10, 92, "One", "it") + formula + linesAt(10, 62, "then", "two");
  EXPECT_EQ(blocksOf(left + right), "One-two#Five-six#");
}

// Its short last line and the name below that are no columns that end above the title.
TEST(Blocks, ATitleBelowTheAuthorOfATextStandsInOneColumn) {
  // The text ends at 74, the name stands at 68 from x 62, and the title at 54 and the text at 46
  // start at x 10 again. Lines are marked as going across when the page is analysed, so no blocks
  // have to be found for this.
  const EditedPage edited(PdfBuilder::Page(
      linesAt(10, 92, "One", "two") + "BT /F 5 Tf 62 68 Td (By Anna Smithe) Tj /F 7 Tf -52 -14 Td "
                                      "(Title) Tj /F 5 Tf 0 -8 Td (This text is as wide as its column is now) Tj ET ",
      kFonts));
  EXPECT_EQ(std::ranges::count(vnkPageAnalyse(edited.page()).lines, true, &VNKLine::across), 0);
}

// Its letters are larger than those of the text, so these lines don't tell how wide columns are.
TEST(Blocks, AnIndexBesideTwoColumnsIsAThirdOne) {
  // Three runs of four lines, 24 apart, make twelve lines from 80 to 14 without a gap. These
  // columns begin at 10 and 74 and the index at 138, whose first line at 92 is level with the line
  // above the two columns.
  const auto column = [](int x, std::string_view first) {
    return linesAt(x, 80, first, "it") + linesAt(x, 56, "then", "more") + linesAt(x, 32, "next", "end");
  };
  const std::string across = "BT /F 5 Tf 10 92 Td (This stands above both of the columns and no farther) Tj ET ";
  std::string index = "BT /F 6 Tf 7 TL 138 92 Td ";
  for (int i = 0; i < 9; ++i) index += "(Page " + std::to_string(i) + " has this) Tj T* ";
  EXPECT_EQ(blocksOf(across + column(10, "One") + column(74, "Five") + index + "ET"),
            "This-farther#One-end#Five-end#Page-this#");
}

TEST(Blocks, TextBesideAPictureIsAColumn) {
  // The picture is 20 to 86 high and so stands beside both blocks of text, not below one of them.
  const std::string text = linesAt(10, 80, "One", "two") + linesAt(10, 46, "Three", "four");
  EXPECT_EQ(blocksOf(text + "100 20 60 66 re f"), "One-two Three-four#[]#");
}

TEST(Blocks, KeepTogetherWhatIsDrawnWithText) {
  // The ground reaches from 44 to 78 and holds the lines at 70 to 52, but not those from 36 down.
  // It has to become one with its lines, as a "[]" would tell of a picture.
  EXPECT_EQ(blocksOf("0.9 g 8 44 90 34 re f 0 g " + linesAt(10, 70, "One", "two") + linesAt(10, 36, "Three", "four")),
            "One-two Three-four#");
}

TEST(Blocks, NothingBelongsToWhatAdornsThePage) {
  const std::string text = linesAt(10, 80, "One", "two") + linesAt(10, 40, "Five", "six");
  // A curve along the edge, a line as high as the sheet, and a light field that goes past the
  // sheet, with a square over the words. What is expected comes from the text alone, so an
  // ornament may change nothing in it.
  for (const std::string ornament : {"5 0 m 60 40 60 60 5 100 c S ", "8 0 m 8 100 l S ",
                                     "0.9 g -90 30 m -90 130 l 60 130 l 60 30 l h f 0 g 20 45 25 25 re S "})
    EXPECT_EQ(kindsOf(ornament + text), kindsOf(text)) << ornament;
}

// One edge alone may have the line of a title.
TEST(Blocks, MeasuresInTheMarginsStayWithTheSheet) {
  const std::string text = linesAt(60, 80, "One", "two");
  const std::string top = "50 100 m 50 85 l S BT /F 5 Tf 52 90 Td (1 in) Tj ET ";
  const std::string others = "50 0 m 50 20 l S 0 70 m 40 70 l S 160 70 m 200 70 l S ";
  // With marks at all four edges, the marks and their words are left out. The mark at the top
  // alone has to stay, so the second result must differ.
  EXPECT_EQ(blocksOf(top + others + text), blocksOf(text));
  EXPECT_NE(blocksOf(top + text), blocksOf(text));
}

TEST(Blocks, KnowWhatTheyAre) {
  const std::string text = linesAt(10, 50, "One", "two");
  EXPECT_EQ(kindsOf("BT /F 9 Tf 10 80 Td (A heading) Tj ET " + text), "HA TOne ");
  EXPECT_EQ(kindsOf(text + "BT /F 5 Tf 40 20 Td (a = b + c) Tj ET"), "TOne Fa ");
  EXPECT_EQ(kindsOf(text + "10 20 30 0.3 re f BT /F 4 Tf 10 14 Td (A note at the foot of it) Tj ET"), "TOne NA! ");
  // The first line is the one from the case before, but three more close it to a box from 10 to
  // 40, so the small word under it is no note.
  EXPECT_EQ(kindsOf(text + "10 20 30 .3 re f 10 10 30 .3 re f 10 10 .3 10 re f 40 10 .3 10 re f BT /F 4 Tf 12 14 Td "
                           "(Name) Tj ET"),
            "TOne TName ")
      << "in a box";
  EXPECT_EQ(kindsOf("0.9 g 8 30 90 28 re f 0 g " + text), "BOne ");
}

// Between its first line and its last one, though some rows are headings of their own.
TEST(Blocks, ATableUnderItsCaptionIsWhole) {
  std::string rows;
  int y = 138;
  for (const auto& [name, value] :
       std::initializer_list<std::pair<const char*, const char*>>{{"Function", "option"},
                                                                  {"References", ""},
                                                                  {"superscript", "numerical"},
                                                                  {"names", "author"},
                                                                  {"Format", ""},
                                                                  {"journal", "preprint"},
                                                                  {"likeness", "reprint"}}) {
    // Empty cells aren't written at all, so References and Format stand alone in their rows.
    for (const auto& [x, cell] : {std::pair(12, name), std::pair(80, value)})
      if (*cell) rows += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + cell + ") Tj ";
    // Seven rows go from 138 down to 84 and so stay between the lines at 145 and 80. The text that
    // begins at 65 is outside.
    y -= 9;
  }
  EXPECT_EQ(kindsOf("BT /F 5 Tf 10 150 Td (Table 1 All that may be chosen) Tj " + rows +
                        "ET 10 145 110 .4 re f 10 80 110 .4 re f " + linesAt(10, 65, "One", "two"),
                    260),
            "TTable! TFunction!>Table TOne ");
}

TEST(Blocks, NotesOfWordProcessorsStandBelowAllColumns) {
  // The second note, at 23, is wider than a column, so the notes come after both columns, as one
  // block. A tab and no blank parts the number from its note, which is why 1 and A are told as one
  // word.
  const std::string text = linesAt(10, 90, "One", "two") + linesAt(110, 90, "Five", "six");
  EXPECT_EQ(
      kindsOf(text + "10 34 50 .3 re f BT /F 4 Tf 10 28 Td (1) Tj 8 0 Td (A short note.) Tj -8 -5 Td (2) Tj 8 0 Td "
                     "(Another one is so long that it stands below both of the columns of this page.) Tj ET"),
      "TOne TFive N1\tA! ");
}

// As on the first page of a paper, whose notes have an indent.
TEST(Blocks, AnIndentedNoteBelowAllColumnsKeepsItsLine) {
  // The note starts at 17, though the line above it starts at 10. Its star has to open the block.
  const std::string text = linesAt(10, 90, "One", "two") + linesAt(110, 90, "Five", "six");
  EXPECT_EQ(kindsOf(text + "10 34 50 .3 re f BT /F 4 Tf 17 28 Td (* We thank all who have helped us with their time, "
                           "and with what they know of rivers) Tj ET"),
            "TOne TFive N*! ");
}

// The line above them is as wide as the column, and nothing there begins with a number.
TEST(Blocks, NotesGoOnAtTheFootOfTheNextColumn) {
  const std::string left = linesAt(10, 90, "One", "two"), right = linesAt(110, 90, "Five", "six");
  const std::string notes =
      "10 34 80 .3 re f BT /F 4 Tf 10 28 Td (1) Tj 8 0 Td (A note that) Tj 0 -5 Td (is long) Tj ET ";
  // This part has no number, but the line above it, 80 wide like the first one, makes it a note as
  // well. Notes come right after the text of their own column, before the next column begins.
  const std::string rest = "110 29 80 .3 re f BT /F 4 Tf 110 23 Td (and ends here.) Tj ET ";
  EXPECT_EQ(kindsOf(left + notes + right + rest), "TOne N1\tA! TFive Nand! ");
}

// What wines taste of stands in small letters right below each of them, at the foot of a column too.
TEST(Blocks, SmallLinesAreNotesOnlyWhereTheyStandApart) {
  // Lines go down by 6 from 90, so ten of them end at 36 and twelve at 24. The right column thus
  // reaches lower than the left one.
  const auto columnAt = [](int x, int lines) {
    std::string text = "BT /F 5 Tf 6 TL 1 0 0 1 " + std::to_string(x) + " 90 Tm ";
    for (int i = 0; i < lines; ++i) text += "(One goes on and on and on, and on) Tj T* ";
    return text + "ET ";
  };
  const auto withSmallAt = [&](int y, std::string_view font = "F") {
    return kindsOf(columnAt(10, 10) + "BT /" + std::string(font) + " 4 Tf 10 " + std::to_string(y) +
                   " Td (Small words below it) Tj ET " + columnAt(110, 12));
  };
  // At 25 the small line is 11 below the last one and is a note. At 31 it is 5 below, closer than
  // the lines are to each other, and is text. In Courier even a distance of 11 makes no note.
  EXPECT_EQ(withSmallAt(25), "TOne NSmall! TOne ");
  EXPECT_EQ(withSmallAt(31), "TOne TSmall TOne ");
  EXPECT_EQ(withSmallAt(25, "C"), "TOne TSmall TOne ") << "program text";
}

TEST(Blocks, UniversitiesOfAuthorsAreNoNotesThoughTheyHaveNumbers) {
  // The columns begin at 66 and the small lines stand above them, at about 80, so a number before
  // small letters isn't enough for a note.
  const std::string text = linesAt(10, 66, "One", "two") + linesAt(110, 66, "Five", "six");
  EXPECT_EQ(
      kindsOf("BT /F 8 Tf 30 90 Td (A title over both of the columns) Tj /F 2.5 Tf 0 -10 Td (1) Tj /F 4 Tf 2 -1.5 "
              "Td (University of York, in the north of England, and some others) Tj ET " +
              text),
      "TA T1 TOne TFive ");
}

// Below a drawing, where the column begins late.
TEST(Blocks, NumberedNotesMayStandAboveTheMiddleOfTheirColumn) {
  // The column runs from 76 down to 17, whose middle is 46.5, and the note at 47 is just above
  // that. It counts as a note all the same, and the words 30 below it are a block of their own.
  EXPECT_EQ(kindsOf("0 100 200 90 re f " + linesAt(10, 76, "One", "two") +
                        "10 53 45 .3 re f BT /F 4 Tf 10 47 Td (1 We thank all who helped) Tj 0 -30 Td (All rights "
                        "reserved) Tj ET",
                    200),
            "P[] TOne N1! NAll! ");
}

// Names in the margin may have lines, too, and nothing begins farther left.
TEST(Blocks, NotesStandBelowTextThatHasNamesInTheMargin) {
  // The name at x 4 has a line above it as notes have, but it stands beside the text, which begins
  // at x 50 and goes down from 80 to 50. It must not turn up as a block, and the note at 42 still
  // has to be found.
  std::string text = "4 71 24 .3 re f BT /F 4 Tf 4 66 Td (name) Tj ET BT /F 5 Tf 6 TL 50 80 Td (One line) Tj ";
  for (int i = 0; i < 5; ++i) text += "T* (and another one goes on with as many words) Tj ";
  text +=
      "ET 50 47 45 .3 re f BT /F 4 Tf 50 42 Td (A note at the foot of it, which says more) Tj 0 -5 Td (in two "
      "lines) Tj ";
  EXPECT_EQ(kindsOf(text + "ET"), "TOne NA! ");
  // The 7 is level with the second line of the note and 95 to the right of its start. It may end
  // that block but not break it.
  EXPECT_EQ(blocksOf(text + "95 0 Td (7) Tj ET"), "One-words A-7#") << "the number of the page, beside them";
}

// Though it isn't below their line.
TEST(Blocks, WhatIsDrawnAmongNotesStaysThere) {
  // The square lies from x 90 to 97, while the line above the notes ends at 55. It must give no
  // picture, and the notes at 24 and 16 stay two blocks.
  std::string text = "BT /F 5 Tf 6 TL 10 80 Td (One line of this text is as wide as all of them) Tj ";
  for (int i = 0; i < 3; ++i) text += "T* (and another one goes on with as many words) Tj ";
  EXPECT_EQ(kindsOf(text + "ET 10 30 45 .3 re f 90 13 7 7 re S BT /F 4 Tf 10 24 Td (A note at the foot of it) Tj 0 -8 "
                           "Td (All rights reserved by somebody in this year, and more) Tj ET"),
            "TOne NA! NAll! ");
}

TEST(Blocks, PicturesNameTheirCaptions) {
  const std::string text = linesAt(10, 40, "One", "two");
  const auto caption = [](int x, int y, std::string_view words) {
    return "BT /F 4 Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" + std::string(words) + ") Tj ET ";
  };
  const auto longer = [](int x, std::string_view words) {
    return "BT /F 4 Tf 5 TL " + std::to_string(x) + " 58 Td (" + std::string(words) +
           " is what can be seen) Tj T* (in this picture here) Tj ET ";
  };
  const std::string picture = "10 65 60 30 re f ";
  EXPECT_EQ(kindsOf(picture + caption(10, 57, "Figure 2: A box") + text), "P[]!>Figure TFigure! TOne ");
  EXPECT_EQ(kindsOf(picture + caption(10, 57, "Just a box") + text), "P[]!>Just TJust! TOne ");
  // An inline image of one pixel, scaled to 60 by 30, stands in for a photograph. The pictures
  // before this are drawn as paths.
  const auto photo = [](int x) {
    return "q 60 0 0 30 " + std::to_string(x) + " 65 cm BI /W 1 /H 1 /BPC 8 /CS /G ID x EI Q ";
  };
  // Picture and caption go through the page as one block, PRight, which comes before the text. Its
  // parts follow at the end of the list, where the picture names its caption.
  EXPECT_EQ(kindsOf(photo(10) + caption(20, 61, "Right below it") + text), "PRight TOne TRight P[]>Right ");
  EXPECT_EQ(kindsOf(photo(10) + photo(80) + caption(20, 61, "Right below it") + caption(90, 61, "And this") + text),
            "PRight TOne TRight P[]>Right TAnd P[]>And ");
  // Four lines in size 5, that of the text, are no caption. The captions here have size 4.
  EXPECT_EQ(kindsOf(picture + linesAt(10, 56, "One", "two")), "P[] TOne ");
  EXPECT_EQ(kindsOf(picture + caption(10, 57, "Then draw this:") + text), "P[] TThen TOne ") << "of what is below it";
  EXPECT_EQ(kindsOf("BT /F 5 Tf 10 95 Td (ends what was said.) Tj ET 10 65 60 28.5 re f " +
                    caption(10, 57, "Just a box") + text),
            "Tends P[]>Just TJust TOne ")
      << "text that goes on from another column stays before them";
  EXPECT_EQ(
      kindsOf("BT /F 5 Tf 6 TL 10 92 Td (One goes on and on and on, and on) Tj T* (and on and on, and on and on) Tj "
              "T* (until it ends here.) Tj ET 10 34 60 30 re f " +
              caption(10, 26, "Figure 2: A box") +
              "BT /F 5 Tf 6 TL 10 15 Td (Then it says so) Tj T* (WWWWWWWWWWW) Tj ET "),
      "TOne P[]>Figure TFigure TThen ")
      << "no line is fuller where the next word is so long";
  // Both captions are held in one placed block, TLeft, for the order on the page. The parts at the
  // end give either picture its own caption again.
  EXPECT_EQ(kindsOf("10 65 60 30 re f 90 65 60 30 re f " + longer(10, "Left") + longer(90, "Other") + text),
            "P[]!>Left TLeft! TOne TLeft P[]>Left TOther P[]>Other ")
      << "what is side by side moves as one, and is two";
  const auto beside = [&](int x, const char* second) {
    // The words start at 76, right of the picture's edge at 70. T* sets the second line straight
    // under the first, and the words become a caption. With 9 -5 Td it starts 9 farther right, and
    // the picture holds the words but names no caption.
    return picture + "BT /F 4 Tf 5 TL " + std::to_string(x) + " 80 Td (The river) Tj " + second + " (at noon) Tj ET " +
           text;
  };
  EXPECT_EQ(kindsOf(beside(76, "T*")), "PThe TOne TThe P[]>The ") << "narrow lines that are set towards it";
  EXPECT_EQ(kindsOf(beside(76, "9 -5 Td")), "PThe TOne ") << "and no others";
}

TEST(Blocks, TextPassesTheSourceBelowAPicture) {
  const std::string figure = "BT /F 5 Tf 10 192 Td (Figure 1: What we have counted) Tj ET 10 120 180 60 re f ";
  // At 113 the source is 7 below the drawing and 23 above the text at 90, so it goes with the
  // drawing. At 97 it is the other way round, and it must not be placed.
  const auto source = [](int y) { return "BT /F 4 Tf 10 " + std::to_string(y) + " Td (Source: our own books) Tj ET "; };
  const std::string text = linesAt(10, 90, "One", "two") + linesAt(10, 60, "Three", "four");
  EXPECT_EQ(kindsOf(figure + source(113) + text, 200), "TFigure! P[]!>Figure TSource:! TOne TThree ");
  EXPECT_EQ(kindsOf(figure + source(97) + text, 200).find("Source:!"), std::string::npos) << "it is nearer to the text";
}

TEST(Blocks, LetterPaperInStripsHoldsNothingTogether) {
  const std::string text = linesAt(10, 90, "One", "two") + "30 35 60 30 re f " + linesAt(10, 25, "Then", "four");
  std::string strips;
  // Two images of 200 by 50 cover the sheet of 200 by 100 between them, though neither does so
  // alone. They are drawn first and lie under the text, and have to count for nothing.
  for (const char* place : {"0 50", "0 0"})
    strips += std::string("q 200 0 0 50 ") + place + " cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q ";
  EXPECT_EQ(kindsOf(strips + text), kindsOf(text));
}

TEST(Blocks, TextPassesPicturesButNoProgramBelowThem) {
  const std::string picture = "20 70 60 20 re f BT /F 4 Tf 10 62 Td (Figure 2: A box) Tj ET ";
  // Program text has to stay behind the caption as a block of its own kind, L. Framed words, in
  // the second case, come out as B and stay there too.
  const std::string program = "BT /C 5 Tf 6 TL 10 46 Td (begin{a}%) Tj T* (let{b}%) Tj T* (end{c}%) Tj ET ";
  EXPECT_EQ(kindsOf(picture + program), "P[]!>Figure TFigure! Lbegin{a}% ");
  EXPECT_EQ(kindsOf(picture + "8 30 90 24 re S BT /F 5 Tf 6 TL 10 46 Td (Note that) Tj T* (it ends) Tj ET"),
            "P[]!>Figure TFigure! BNote ");
}

TEST(Blocks, LabelsThatRunAroundPartsOfADrawingAreNoTextAroundIt) {
  // Lines beside the small frame are short, and the last one, at 65, goes on below it, as text
  // does around a picture. But the outer frame, from 55 to 100, holds them all and has a caption
  // below it, so they are part of a drawing.
  const std::string label =
      "BT /F 4 Tf 5 TL 20 90 Td (It was late in the evening when the last of) Tj T* (the guests had left, and the) Tj "
      "T* (old man sat down beside) Tj T* (the window to read what) Tj T* (had come for him in the) Tj T* (morning. He "
      "had carried it in his pocket for) Tj ET 74 67 30 19 re f 10 55 110 45 re S ";
  // The leading of 5 that the label sets lasts beyond its ET, so T* goes down from 30 to 25 and 20
  // here.
  EXPECT_EQ(
      kindsOf(label + "BT /F 4 Tf 10 46 Td (Figure 1: What he saw) Tj 0 -16 Td (One goes on with as many words as "
                      "there are in all of these) Tj T* (lines, and there are many more to come in the next) Tj "
                      "T* (lines, and so on, until it ends here.) Tj ET"),
      "BIt!>Figure TFigure! TOne ");
}

// Each caption stands nearer to the next picture than to its own, but the last one has only its own.
TEST(Blocks, CaptionsGoRoundHoweverManyPicturesThereAre) {
  constexpr int kPictures = 16, kStep = 40;
  std::string content, expected;
  for (int i = 0; i < kPictures; ++i) {
    // The first picture reaches from 660 down to 640, its caption stands at 628, and the next
    // picture begins at 620, which is 12 from its own and 8 from the next. The last caption, at
    // 28, has no picture below it, so the choice made there has to work back through all sixteen.
    const int top = kStep * (kPictures - i) + 20;
    content += "10 " + std::to_string(top - 20) + " 60 20 re f BT /F 4 Tf 10 " + std::to_string(top - 32) +
               " Td (Figure " + std::to_string(i + 1) + ") Tj ET ";
    expected += "P[]!>Figure TFigure! ";
  }
  // One step more than there are pictures makes the sheet 680 high, which leaves 20 above the
  // first one.
  EXPECT_EQ(kindsOf(content, kStep * (kPictures + 1)), expected);
}

}  // namespace

TEST(Blocks, TheTitleOfAnAxisBelongsToTheChartAboveIt) {
  std::string chart = "0.3 w ";
  // Eight lines from 50 to 85 and eight bars, 10 to 31 high, make the chart, with 00s to 70s below
  // them at 44.
  for (int i = 0; i < 8; ++i) {
    const std::string y = std::to_string(50 + 5 * i), x = std::to_string(52 + 14 * i);
    chart += "50 " + y + " m 160 " + y + " l S " + x + " 50 8 " + std::to_string(10 + 3 * i) + " re f ";
    chart += "BT /F 4 Tf " + x + " 44 Td (" + std::to_string(i) + "0s) Tj ET ";
  }
  const std::string text = "BT /F 5 Tf 10 22 Td (Most of these people live in the north.) Tj ET";
  // A word near the middle of the axis, which goes from 50 to 160, becomes the last one of the
  // chart's block. A word at its left end stays a block of its own, and the chart is then told as
  // a picture and its labels.
  EXPECT_EQ(blocksOf(chart + "BT /F 4 Tf 96 34 Td (Decade) Tj ET " + text), "00s-Decade Most-north.#");
  EXPECT_EQ(blocksOf(chart + "BT /F 4 Tf 50 34 Td (Later) Tj ET " + text), "[] 00s-70s Later-Later Most-north.#");
}

TEST(Blocks, ASentenceWithFiguresIsNoFormula) {
  const std::string text = linesAt(10, 92, "One", "two");
  const auto isFormula = [&text](const std::string& line) {
    // This looks for a capital F in the whole answer, where first words stand too, so a line to be
    // tested must not bring one in.
    return kindsOf(text + "BT /F 5 Tf 25 60 Td (" + line + ") Tj ET").find('F') != std::string::npos;
  };
  EXPECT_TRUE(isFormula("f = 3 x + 2 y"));
  // The backslash that reaches the page keeps the parenthesis from ending the string. Signs and
  // figures between so many words must not make a formula.
  EXPECT_FALSE(isFormula("b\\) l'aereo livello sonoro a 1 + 2 m di 5 x distanza"));
}
