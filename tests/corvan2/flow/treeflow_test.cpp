// Text that gets longer finds room as its page is laid out.
#include "corvan2/flow/tree/treeflow.h"

#include "corvan2/page/tree/nodeslike.h"
#include "tests/corvan2/flowingpages.h"

namespace {

std::string lines(int x, int y, const std::vector<std::string>& texts) {
  std::string content = "BT /F 12 Tf 16 TL " + std::to_string(x) + " " + std::to_string(y) + " Td ";
  for (const std::string& text : texts) content += "(" + text + ") Tj T* ";
  return content + "ET ";
}

// Three columns of rows. Only the head and the foot of the table have level lines.
PdfBuilder tableWithoutRows() {
  std::string content = "BT /F 10 Tf ";
  for (int row = 0; row < 8; ++row)
    for (int column = 0; column < 3; ++column)
      content += "1 0 0 1 " + std::to_string(104 + 80 * column) + " " + std::to_string(690 - 14 * row) + " Tm (" +
                 static_cast<char>('a' + column) + "maker" + std::to_string(row) + ") Tj ";
  content += "1 0 0 1 100 540 Tm (Table 4. Makers) Tj ET ";
  for (const int y : {702, 687, 588}) content += "100 " + std::to_string(y) + " 240 .5 re f ";
  for (const int x : {100, 180, 260, 340}) content += std::to_string(x) + " 588 .5 114 re f ";
  return letterPage(content);
}

}  // namespace

TEST(TreeFlow, ALongerCellMovesTheRowsBelowAndNoneAbove) {
  const EditedPage edited(tableWithoutRows());
  const auto heightOf = [&edited](istrview word) { return std::stoi(placeOf(edited.page(), word).substr(4)); };
  const int above = heightOf(u"cmaker2"), own = heightOf(u"cmaker3"), below = heightOf(u"cmaker4");
  Typed(edited, u"bmaker3").Type(u" incorporated");
  EXPECT_EQ(heightOf(u"cmaker2"), above);
  EXPECT_EQ(heightOf(u"cmaker3"), own);
  EXPECT_LT(heightOf(u"cmaker4"), below - 8);
  for (const istrview word : {u"amaker4", u"bmaker4"}) EXPECT_EQ(heightOf(word), heightOf(u"cmaker4"));
  EXPECT_EQ(540 - heightOf(u"Table 4") - 3, below - heightOf(u"cmaker4"));
}

// Some programs draw an image of one clear dot where a shape has no colour.
TEST(TreeFlow, TextTakesTheWhiteAboveABoxAtTheFootOfThePage) {
  const std::vector<std::string> about{"The service is run by a charity that", "has helped people here for many",
                                       "years and in all towns."};
  std::vector<std::string> beside;
  for (int i = 0; i < 40; ++i) beside.push_back("Line " + std::to_string(100 + i) + " of what others say about it.");
  PdfBuilder pdf =
      letterPage("q 260 0 0 704 30 20 cm /D Do Q " + lines(40, 760, about) + ".6 .9 .9 rg 40 40 200 220 re f 0 g " +
                     lines(50, 230, {"They helped me a lot.", "I thank them all."}) + lines(320, 760, beside),
                 std::string(kFonts) + "/XObject<</D 5 0 R>>");
  pdf.AddStream("/Type/XObject/Subtype/Image/Width 1/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8/SMask 6 0 R",
                "x");
  pdf.AddStream("/Type/XObject/Subtype/Image/Width 1/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8",
                std::string(1, '\0'));
  const EditedPage edited(pdf);
  Typed typed(edited, u"in all towns.");
  typed.Type(u" It costs nothing, and nobody has to say who they are.");
  EXPECT_EQ(typed.Size(), 12);
  EXPECT_EQ(placeOf(edited.page(), u"They helped"), "50 226");
  EXPECT_EQ(placeOf(edited.page(), u"who they are").substr(3), " 708");
}

TEST(TreeFlow, ABoxOfFourLinesMayHaveNothingInIt) {
  const EditedPage edited(letterPage("60 48 1 54 re f 200 48 1 54 re f 59 48.5 143 1 re f 59 100.5 143 1 re f " +
                                     lines(60, 700, {"A page with a box.", "It is empty."})));
  Typed(edited, u"with a box").Type(u"\nand a line");
  EXPECT_EQ(placeOf(edited.page(), u"It is").substr(3), "664");
}

// Both columns have a gap at one height, and the last one ends with a button.
TEST(TreeFlow, AColumnMovesNothingInTheOneBesideIt) {
  const EditedPage edited(letterPage(
      lines(40, 700, {"Ask us", "We are here for you,", "and like to help."}) +
      lines(40, 640,
            {"Contact", "By letter or in person", "at our desk, or call", "us in the morning,", "on weekdays."}) +
      lines(320, 700, {"Any questions?", "Write them down here.", "Your message:"}) +
      ".9 g 320 560 220 104.5 re f 0 g " + lines(320, 545, {"Send"}) +
      lines(40, 480, {"What stands below both columns, as wide as all of the page is here"})));
  const std::string button = placeOf(edited.page(), u"Send"), below = placeOf(edited.page(), u"What stands");
  Typed(edited, u"on weekdays.").Type(u"\nOr write");
  EXPECT_EQ(placeOf(edited.page(), u"Send"), button);
  EXPECT_EQ(placeOf(edited.page(), u"What stands"), below);
}

// Its letters are much smaller than the title is high.
TEST(TreeFlow, ASubtitleGoesDownWithItsTitle) {
  const EditedPage edited(letterPage("BT /F 90 Tf 40 500 Td (Big) Tj /F 9 Tf 0 -32 Td (Small Text) Tj ET"));
  const int before = std::stoi(placeOf(edited.page(), u"Small").substr(3));
  Typed(edited, u"Big").Type(u" results of the north");
  EXPECT_LT(std::stoi(placeOf(edited.page(), u"Small").substr(3)), before - 80);
}

// Chapters have drawn numbers, each in a form of its own, and the drawing of the page goes column by column.
TEST(TreeFlow, ALongerEntryOfContentsMovesItsOwnColumnOnly) {
  std::string content;
  for (const int left : {40, 320})
    for (int i = 0; i < 12; ++i) {
      const int y = 700 - 14 * i - (i / 4) * 30;
      const auto add = [&](int x, const std::string& text) {
        content += "BT /F 9 Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" + text + ") Tj ET ";
      };
      if (i % 4 == 0) content += "q 1 0 0 1 " + std::to_string(left) + " " + std::to_string(y + 14) + " cm /C Do Q ";
      add(left + 20, std::to_string(left / 40) + "." + std::to_string(i));
      add(left + 45, std::string("Matters of ") + static_cast<char>('a' + i) + (left < 100 ? "sia" : "rica"));
      add(left + 215, std::to_string(left + i));
    }
  PdfBuilder pdf = letterPage(content, std::string(kFonts) + "/XObject<</C 5 0 R>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 14 16]", "1 0 0 rg 2 0 3 15 re f 9 0 3 3 re f");
  const EditedPage edited(pdf);
  const auto heightOf = [&edited](istrview word) { return std::stoi(placeOf(edited.page(), word).substr(3)); };
  const int own = heightOf(u"fsia"), beside = heightOf(u"frica");
  Typed(edited, u"of bsia").Type(u" and all that people have told about them");
  EXPECT_LT(heightOf(u"fsia"), own - 8);
  EXPECT_EQ(heightOf(u"45"), heightOf(u"fsia"));
  EXPECT_EQ(heightOf(u"frica"), beside);
}

// Wide lists are often printed across the paper, and shown turned.
TEST(TreeFlow, AllColumnsOfATurnedPageGoDownWithTheirRow) {
  std::string content = "0 1 -1 0 595 0 cm BT /F 9 Tf ";
  for (int row = 0; row < 8; ++row)
    for (int column = 0; column < 4; ++column)
      content += "1 0 0 1 " + std::to_string(50 + 110 * column) + " " + std::to_string(500 - 12 * row) + " Tm (" +
                 static_cast<char>('a' + column) + "licence " + std::to_string(row) + ") Tj ";
  PdfBuilder pdf = letterPage(content + "ET");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/Rotate 90/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  const auto downOf = [&edited](istrview word) { return std::stoi(placeOf(edited.page(), word)); };
  const int above = downOf(u"dlicence 3"), below = downOf(u"dlicence 4");
  Typed(edited, u"blicence 3").Type(u" of an Italian restaurant");
  EXPECT_EQ(downOf(u"dlicence 3"), above);
  EXPECT_GT(downOf(u"dlicence 4"), below + 8);
  for (const istrview word : {u"alicence 4", u"blicence 4", u"clicence 4"})
    EXPECT_EQ(downOf(word), downOf(u"dlicence 4")) << istrtoUTF8(word);
}

// While a text is typed it runs over the next cell, until it has no room.
TEST(TreeFlow, ColouredCellsAreInRowsThoughATextRunsOverTheNextOne) {
  std::string grounds, texts = "0 g BT /F 9 Tf ";
  for (int column = 0; column < 5; ++column)
    for (int row = 0; row < 8; ++row) {
      const int left = 60 + 60 * column, top = 700 - 24 * row;
      grounds += std::string(row % 2 ? ".9" : ".8") + " g " + std::to_string(left) + " " + std::to_string(top - 16) +
                 " 60 24 re f ";
      texts += "1 0 0 1 " + std::to_string(left + 5) + " " + std::to_string(top - 7) + " Tm (" +
               (column == 0 && row == 3 ? "Year 3 and more" : std::to_string(10 * column + row)) + ") Tj ";
    }
  const EditedPage edited(letterPage(grounds + texts + "ET"));
  const VNKPageTree tree = vnkPageMakeTree(edited.page());
  std::vector<const VNKNode*> first, last;  // texts of these columns
  for (const VNKNode* text : vnkNodeGetTexts(*tree.root)) {
    if (text->box.left < 70) first.push_back(text);
    if (text->box.left > 300) last.push_back(text);
  }
  ASSERT_EQ(first.size(), 8U);
  ASSERT_EQ(last.size(), 8U);
  const auto rowOf = [](const VNKNode* node) {
    while (node->kind != VNKNodeKind::Row) node = node->up;
    return node;
  };
  for (std::size_t row = 4; row < 8; ++row) EXPECT_EQ(rowOf(first[row]), rowOf(last[row])) << row;
}

// Some programs fill the shape between two rectangles.
TEST(TreeFlow, AFrameKeepsItsThickness) {
  const EditedPage edited(
      letterPage("100 600 200 60 re 102 602 196 56 re f* BT /F 10 Tf 106 640 Td 12 TL (Appendix A) "
                 "Tj T* (of all) Tj T* (the papers) Tj ET"));
  Typed(edited, u"of all").Type(u"\nand more");
  for (const DKVisual* each = edited.root()->first; each; each = each->next) {
    if (each->kind != DKVisualKind::Path) continue;
    std::set<long> heights;
    const DKPath& path = static_cast<const DKPathObject*>(each)->path;
    for (std::uint32_t i = 0; i < path.pointCount; ++i) heights.insert(std::lround(path.points[i].y));
    ASSERT_EQ(heights.size(), 4U);
    EXPECT_LT(*heights.begin(), 595);
    EXPECT_EQ(*std::next(heights.begin()), *heights.begin() + 2);
  }
}
