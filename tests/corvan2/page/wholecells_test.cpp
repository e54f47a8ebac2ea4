// Office programs draw each cell and text box as a whole: lists beside each other are none of a table's columns.
#include "corvan2/page/basics/wholecells.h"

#include "corvan2/page/basics/listsbeside.h"
#include "corvan2/page/readpage.h"
#include "tests/corvan2/flowingpages.h"

namespace {

struct Word {
  int x, y;
  const char* text;
};

// How many lists stand beside each other.
int countLists(const std::vector<Word>& words, const std::string& drawn = "") {
  std::string content = drawn + "BT /F 5 Tf ";
  for (const auto& [x, y, text] : words)
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  const EditedPage page(PdfBuilder::Page(content + "ET", kFonts));
  dkDocSetInfo(page.page()->doc, "Producer", u"LibreOffice 7.4");
  return VNKListsBeside(*vnkPageRead(page.page()), 0).count();
}

}  // namespace

TEST(WholeCells, AreListsWhoseLinesHaveRoomForMore) {
  EXPECT_EQ(countLists({{10, 80, "Bill Sharp"},
                        {10, 73, "Hiro Tanaka"},
                        {10, 66, "Penny Clark"},
                        {110, 80, "Colin Webb"},
                        {110, 73, "Dora Finch"},
                        {110, 66, "Ed Marsh"}}),
            2);
  // An address, and beside it references in smaller steps. Each stands in a box with a ground of its own.
  EXPECT_EQ(countLists({{10, 80, "Ms Joanna Clark"},
                        {10, 73, "6 Queen Square"},
                        {10, 66, "Bristol"},
                        {110, 82, "Your letter of 2 May"},
                        {110, 76, "Our reference PB"},
                        {110, 70, "19 August"}},
                       "1 g 8 62 80 26 re f 108 62 80 26 re f 0 g "),
            2);
}

TEST(WholeCells, AreRowsWhereLinesBreakAtTheirEnd) {
  std::vector<Word> rows;
  for (const int y : {85, 65, 45}) {
    rows.insert(rows.end(), {{10, y, "Cooking with friends from"}, {10, y - 6, "all countries"}});
    rows.insert(rows.end(), {{80, y, "Room behind the library"}, {80, y - 6, "and the garden"}});
  }
  EXPECT_EQ(countLists(rows), 0);
  rows.resize(4);
  EXPECT_EQ(countLists(rows), 2) << "with nothing below them they are two texts";
}

TEST(WholeCells, MayHoldSpecks) {
  const std::string specks = "BT /F .5 Tf 1 0 0 1 50 10 Tm (a) Tj 1 0 0 1 50.7 12 Tm (b) Tj ET ";
  EXPECT_EQ(countLists({{10, 80, "Bill Sharp"}}, specks), 0);
}
