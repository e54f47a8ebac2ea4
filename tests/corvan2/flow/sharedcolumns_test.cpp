// Tables of web pages, whose columns share their width.
#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/flow/newrows.h"
#include "corvan2/flow/rows/listrows.h"
#include "corvan2/flow/rows/sharedtable.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/markedtext.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Each glyph of Courier is 600 thousandths of the font size wide, so widths follow from counting
// letters: "Bolts" takes 5 * 3 = 15 points at size 5.
constexpr char kCourier[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>";
constexpr double kLetter = 3;  // the width of each, at 5 points

struct Column {
  // contentOf writes the first one at y 86 and each next one 9 points lower, between lines at 92,
  // 83, 74 and 65, so three of them fill a column.
  std::vector<std::string> texts;  // the heading first
  bool right = false;
};

// With 2 points of white in each cell; the columns begin at `edges`.
std::string contentOf(const std::vector<Column>& columns, const std::vector<double>& edges) {
  // `edges` needs one entry more than there are columns, because column i lies between edges[i]
  // and edges[i + 1].
  std::string content = ".5 w ";
  for (const char* y : {" 92 ", " 83 ", " 74 ", " 65 "})
    content += std::to_string(edges.front()) + y + "m " + std::to_string(edges.back()) + y + "l S ";
  for (const double x : edges) content += std::to_string(x) + " 92 m " + std::to_string(x) + " 65 l S ";
  content += "BT /F 5 Tf ";
  for (std::size_t i = 0; i < columns.size(); ++i) {
    double y = 86;
    for (const std::string& text : columns[i].texts) {
      // A text at the right ends 2 points before the next edge: "Qty" before an edge at 74 begins
      // at 74 - 2 - 9 = 63.
      const double x = columns[i].right ? edges[i + 1] - 2 - kLetter * static_cast<double>(text.size()) : edges[i] + 2;
      // Tm sets the place anew for each text, so a test can replace one of them by several pieces
      // without moving those that follow.
      content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
      y -= 9;
    }
  }
  return content + "ET";
}
PdfBuilder tableOf(const std::vector<Column>& columns, const std::vector<double>& edges) {
  return PdfBuilder::Page(contentOf(columns, edges), kCourier);
}

// All of a page is one cell for its tags.
PdfBuilder taggedTable(const std::string& first, const std::string& second) {
  // Both pages use the mark 0. StructParents of the page picks the entry of the ParentTree, and so
  // tells which of the two cells is meant.
  const auto tagged = [](const std::string& content) { return "/TD <</MCID 0>> BDC " + content + " EMC "; };
  const std::string page = std::string("/Resources<<") + kCourier + ">>>>";
  PdfBuilder pdf = PdfBuilder::Page(tagged(first), kCourier);
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/StructTreeRoot<</K 7 0 R/ParentTree<</Nums[0[10 0 R] 1[11 0 R]]>>>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/StructParents 0" + page);
  // The objects are numbered in the order they are added, and the references rely on it: 5 and 6
  // are the second page and its content, 7 the table, 8 and 9 its rows, 10 and 11 their cells.
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/StructParents 1" + page);
  pdf.AddStream("", tagged(second));
  pdf.Add("<</S/Table/K[8 0 R 9 0 R]>>");
  pdf.Add("<</S/TR/K[10 0 R]/P 7 0 R>>");
  pdf.Add("<</S/TR/K[11 0 R]/P 7 0 R>>");
  pdf.Add("<</S/TD/K 0/P 8 0 R>>");
  pdf.Add("<</S/TD/K 0/P 9 0 R>>");
  return pdf;
}

// Rows of two texts, in a table that has no name among the tags of its page; `others` have none.
PdfBuilder unnamedTable(const std::vector<std::string>& texts, double first, double second,
                        const std::string& others = "", const std::string& caption = "") {
  std::string content = others, rows, leaves;
  PdfBuilder pdf = PdfBuilder::Page("");
  constexpr int kTable = 5;
  // Keeps number 5 for the table, which can be written only at the end, when the numbers of all
  // its rows are known.
  pdf.Add("");
  const auto number = [](std::size_t i) { return std::to_string(i) + " 0 R"; };
  // Takes two texts at a time, so `texts` must have an even count.
  for (std::size_t i = 0; i < texts.size(); i += 2) {
    // Each row takes five objects, in the order in which they are added below. The first row is 6,
    // with cells 7 and 9 and their leaves 8 and 10, and the second row is 11.
    const std::size_t row = kTable + 1 + i / 2 * 5;  // then its cells, each with its text
    pdf.Add("<</S/NonStruct/P 5 0 R/K[" + number(row + 1) + " " + number(row + 3) + "]>>");
    rows += number(row) + " ";
    for (std::size_t cell = 0; cell < 2; ++cell) {
      const std::size_t own = row + 1 + 2 * cell;
      const std::string mark = std::to_string(i + cell);
      pdf.Add("<</S/NonStruct/P " + number(row) + "/K " + number(own + 1) + ">>");
      pdf.Add("<</S/NonStruct/P " + number(own) + "/K " + mark + ">>");
      // The entry of a page in the ParentTree is an array indexed by mark, so the leaves must be
      // listed in the order of their marks.
      leaves += number(own + 1) + " ";
      // `i` grows by 2 for each row, so the rows are 8 points apart: 92, 84, 76.
      content += "/NonStruct <</MCID " + mark + ">> BDC BT /F 5 Tf " + std::to_string(cell == 0 ? first : second) +
                 " " + std::to_string(92 - 4 * static_cast<int>(i)) + " Td (" + texts[i + cell] + ") Tj ET EMC ";
    }
  }
  if (!caption.empty()) {
    // The texts have used the marks from 0 to size - 1, so this is the next free one.
    const std::string mark = std::to_string(texts.size());
    pdf.Add("<</S/Caption/P 5 0 R/K " + mark + ">>");
    // This is the number that follows the last row. Six texts make three rows, so the caption is
    // object 6 + 3 * 5 = 21.
    const std::string own = number(kTable + 1 + texts.size() / 2 * 5) + " ";
    // The caption comes first among the children of the table but last among the leaves, because
    // its mark is the highest.
    rows = own + rows;
    leaves += own;
    content += "/Caption <</MCID " + mark + ">> BDC " + caption + " EMC ";
  }
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/StructTreeRoot<</K 5 0 R/ParentTree<</Nums[0[" + leaves + "]]>>>>>>");
  pdf.Replace(3,
              std::string("<</Type/Page/Parent 2 0 R/Contents 4 0 R/StructParents 0/Resources<<") + kCourier + ">>>>");
  pdf.Replace(4, "<</Length " + std::to_string(content.size()) + ">>stream\n" + content + "\nendstream");
  pdf.Replace(kTable, "<</S/NonStruct/K[" + rows + "]>>");
  return pdf;
}

// Rows of two texts, 9 points apart, in one that has.
PdfBuilder namedTable(const std::vector<std::string>& texts, const std::string& second) {
  constexpr int kFirst = 6;  // the number of its first row among the objects
  std::string content, rows, cells;
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Add("");
  for (int i = 0; 2 * i < std::ssize(texts); ++i) {
    // A row and its two cells take three numbers, so the rows are 6, 9, 12 and so on.
    const int row = kFirst + 3 * i;
    // Writes the text and adds the object of its cell in one go. It must run after the row has
    // been added, and for the left cell first, or the numbers in `own` would point to other
    // objects.
    const auto add = [&, y = std::to_string(86 - 9 * i)](int cell, const std::string& x, const std::string& text) {
      content +=
          "/TD <</MCID " + std::to_string(cell) + ">> BDC BT /F 5 Tf " + x + " " + y + " Td (" + text + ") Tj ET EMC ";
      pdf.Add("<</S/TD/K " + std::to_string(cell) + "/P " + std::to_string(row) + " 0 R>>");
    };
    const std::string own = std::to_string(row + 1) + " 0 R " + std::to_string(row + 2) + " 0 R ";
    pdf.Add("<</S/TR/P 5 0 R/K[" + own + "]>>");
    add(2 * i, "12", texts[2 * static_cast<std::size_t>(i)]);
    add(2 * i + 1, second, texts[2 * static_cast<std::size_t>(i) + 1]);
    rows += std::to_string(row) + " 0 R ";
    cells += own;
  }
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/StructTreeRoot<</K 5 0 R/ParentTree<</Nums[0[" + cells + "]]>>>>>>");
  pdf.Replace(3,
              std::string("<</Type/Page/Parent 2 0 R/Contents 4 0 R/StructParents 0/Resources<<") + kCourier + ">>>>");
  pdf.Replace(4, "<</Length " + std::to_string(content.size()) + ">>stream\n" + content + "\nendstream");
  pdf.Replace(5, "<</S/Table/K[" + rows + "]>>");
  return pdf;
}

// Joins the boxes of all letters of the first place where the word stands, so a test needs words
// that are not found earlier in the page. A missing word gives an empty box instead of an index
// beyond the end.
Rect boxOf(DKPage* page, istrview word) {
  const DKPageText text = vnkPageGetText(page);
  const std::size_t at = text.text.find(word);
  if (at == istr::npos) return {};
  Rect box = text.boxes[at];
  for (std::size_t i = 1; i < word.size(); ++i) box = rectUnion(box, text.boxes[at + i]);
  return box;
}

Rect boxOf(const EditedPage& page, istrview word) {
  return boxOf(page.page(), word);
}

// A column needs its longest text and 2 points of white at each side, so "Bolts" makes 15 + 4 =
// 19. The three needs add up to 51, and the table is 102 points wide.
const std::vector<Column> kParts{
    {{"Item", "Bolts", "Nut"}}, {{"Qty", "12", "4"}, true}, {{"Price", "12.50", "3.75"}, true}};
// They need 19, 13 and 19 points, and get twice as much.
const std::vector<double> kShared{10, 48, 74, 112};

}  // namespace

TEST(SharedColumns, ALongerNameTakesItsPartOfTheWidthAndGivesItBack) {
  EditedPage page(tableOf(kParts, kShared));
  Typed bolts(page, u"Bolts");
  bolts.Type(u" of steel");  // 46 of 78 points now
  EXPECT_NEAR(boxOf(page, u"12.50").right, 110, 0.1);
  // The second column ends after 46 + 13 = 59 of the 78 points that are needed now. Its texts end
  // 2 points before that, at about 85.2 instead of 72.
  EXPECT_NEAR(boxOf(page, u"Qty").right, 10 + 102 * 59 / 78.0 - 2, 0.1);
  EXPECT_NEAR(boxOf(page, u"4").right, 10 + 102 * 59 / 78.0 - 2, 0.1) << "also in other rows";
  EXPECT_NEAR(boxOf(page, u"Nut").left, 12, 0.1);
  page.SaveAndReopen(false);
  // Takes away " of steel", which has nine letters. After reopening, the old widths can come only
  // from what the page itself shows, and the second wall has to return to 74.
  Typed(page, u"of steel").Delete(9);
  EXPECT_NEAR(boxOf(page, u"Qty").right, 72, 0.3);
  EXPECT_NEAR(boxOf(page, u"4").right, 72, 0.3);
}

TEST(SharedColumns, TabInANewRowLeadsToWhereTheyAreNow) {
  EditedPage page(tableOf(kParts, kShared));
  VNKNewRow made;
  // The row is made before the columns move, so its empty cells have no text that would show where
  // their walls went.
  ASSERT_EQ(vnkPageAddRow(page.page(), vnkGetCaretPlace(placeBehind(page.page(), u"3.75")), made), 0);
  Typed(page, u"Bolts").Type(u" of steel");
  const std::optional<VNKTableWay> way = vnkFindTableWay(page.page(), {14, (made.top + made.bottom) / 2}, false, made);
  ASSERT_TRUE(way && way->to);
  // The cell reaches to its wall, 2 points beyond the end of the texts above it.
  EXPECT_NEAR(way->to->box.right, boxOf(page, u"Qty").right + 2, 0.5);
}

TEST(SharedColumns, TextsThatHaveNoRoomAnyMoreAreBroken) {
  // The columns need 43 points for "Nuts and caps", 13 for "Qty" and 16 for "Note", together 72,
  // and share the 102 points in that proportion.
  EditedPage page(tableOf({{{"Item", "Bolts", "Nuts and caps"}}, {{"Qty", "12", "4"}, true}, {{"Note", "new", "old"}}},
                          {10, 10 + 102 * 43 / 72.0, 10 + 102 * 56 / 72.0, 112}));
  EXPECT_NEAR(boxOf(page, u"Nuts").top, boxOf(page, u"caps").top, 0.1);
  // The last column would now like 31 * 3 + 4 = 97 points. With 43 and 13 for the others that
  // makes 153, more than the 102 there are, so texts have to be broken.
  Typed(page, u"new").Type(u" and twice as long as before");
  EXPECT_GT(boxOf(page, u"Nuts").top, boxOf(page, u"caps").top + 3) << "on two lines now";
  EXPECT_LT(boxOf(page, u"12").right, boxOf(page, u"new").left);
}

// Browsers write words with a soft shadow twice, and nobody sees the first ones.
TEST(SharedColumns, ShadowsAndSingleBlanksGoAlongWithTheirWords) {
  std::string table = contentOf({kParts[0], kParts[1], {{"Notes", "a new", "old"}}}, kShared);
  // Td counts from the start of the piece before it, not from its end. As the first two pieces
  // have one letter each, steps of 3 points put the words where they were, but the blank is now a
  // text of its own.
  const std::string_view whole = "(a new) Tj", parts = "(a) Tj 3 0 Td ( ) Tj 3 0 Td (new) Tj";
  table.replace(table.find(whole), whole.size(), parts);
  PdfBuilder pdf =
      PdfBuilder::Page("q /M gs 64 75 10 7 re f Q q /N gs BT /F 5 Tf 66 77 Td (12) Tj ET Q " + table,
                       std::string(kCourier) + "/ExtGState<</N<</ca 0>>/M<</SMask<</S/Luminosity/G 5 0 R>>>>>>");
  // Becomes object 5, to which the soft mask of /M refers.
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Group<</S/Transparency/CS/DeviceGray>>",
                "1 g 0 0 200 100 re f");
  const EditedPage page(pdf);
  Typed(page, u"Bolts").Type(u" of steel");
  const double left = boxOf(page, u"12").left;
  EXPECT_GT(left, 76);
  // If no shadow or blank is found, these stay 0 and the checks below fail.
  double shadow = 0, blank = 0;
  for (const DKVisual* each = page.root()->first; each; each = dkVisGetNextInTree(each, page.root())) {
    if (vnkGetTextOfShadow(page.page(), each)) shadow = each->bbox.left;
    if (vnkTextIsBlank(each)) blank = static_cast<const DKText*>(each)->matrix.e;
  }
  EXPECT_NEAR(shadow, left - 2, 0.1);
  EXPECT_NEAR(blank, boxOf(page, u"new").left - 3, 0.1);
}

TEST(SharedColumns, AllLinesEndTogetherWhereATableIsAsWideAsItsTexts) {
  // The edges are 19, 13 and 19 points apart, just what the texts need. So the 12 points of " big"
  // are added to the whole table instead of being shared out within it.
  EditedPage page(tableOf(kParts, {10, 29, 42, 61}));
  Typed(page, u"Bolts").Type(u" big");
  EXPECT_NEAR(boxOf(page, u"12.50").right, 59 + 4 * kLetter, 0.1);
  std::vector<double> ends;
  for (const Rect& rule : vnkPageFindRules(page.page())) ends.push_back(rule.right);
  // The right edge goes from 61 to 73. Four lines across end there, and the wall itself makes
  // five.
  EXPECT_EQ(std::ranges::count_if(ends, [](double end) { return std::fabs(end - 73) < 0.5; }), 5)
      << "with the last wall";
}

// Browsers let it be scrolled, and its lines stay whole.
TEST(SharedColumns, OneThatRunsOverTheEdgeOfTheTextGoesOnThere) {
  EditedPage page(tableOf({{{"Item", "Bolts", "Nut"}},
                           {{"Qty", "12", "4"}},
                           {{"Note", "for all doors and windows of one house with stairs", "old"}}},
                          {10, 29, 42, 196}));
  Typed(page, u"Bolts").Type(u" big");
  // The long text has 50 letters and now reaches from 56 to 206, beyond a page of 200 points, and
  // must still not be broken.
  EXPECT_NEAR(boxOf(page, u"for").left, 44 + 4 * kLetter, 0.1);
  EXPECT_NEAR(boxOf(page, u"stairs").top, boxOf(page, u"for").top, 0.1);
}

// Most tables of web pages have neither lines nor grounds.
TEST(SharedColumns, TheNextColumnsMakeRoomWithoutAnyLines) {
  std::string content = "BT /F 5 Tf ";
  int y = 86;
  for (const auto& [name, more, price] : {std::tuple{"Item", "Made of", "Price"},
                                          {"Bolts", "steel", "12.50"},
                                          {"Nut", "brass", "13.75"},
                                          {"Oar", "ash", "94.20"}}) {
    const std::string at = " " + std::to_string(y) + " Tm (";
    content += "1 0 0 1 12" + at + name + ") Tj 1 0 0 1 35" + at + more + ") Tj 1 0 0 1 64" + at + price + ") Tj ";
    y -= 9;
  }
  EditedPage page(PdfBuilder::Page(content + "ET", kCourier));
  // Skia writes the PDF files that Chrome prints, so this makes the document look like the print
  // of a web page.
  dkDocSetInfo(page.doc(), "Producer", u"Skia/PDF m150");
  Typed(page, u"Nut").Type(u"cracker");
  // "Bolts" was the longest name with 15 points, and "Nutcracker" has 30. Both columns behind it
  // move by the difference: 35 + 15 = 50 and 64 + 15 = 79.
  EXPECT_NEAR(boxOf(page, u"brass").left, 50, 0.1);
  EXPECT_NEAR(boxOf(page, u"Price").left, 79, 0.1);
}

// As the tags of a browser's print tell.
TEST(SharedColumns, AllPagesOfATableShareOneWidth) {
  const std::vector<double> edges{10, 10 + 102 * 43 / 75.0, 10 + 102 * 56 / 75.0,
                                  112};  // the next page needs 43 points
  const std::vector<Column> rest{
      {{"Item", "Nuts and caps", "Oar"}}, {{"Qty", "7", "9"}, true}, {{"Price", "99.20", "1.05"}, true}};
  EditedPage edited(taggedTable(contentOf(kParts, edges), contentOf(rest, edges)));
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"Bolts").Type(u" of hard steel");  // 61 of 93 points now
  // The columns need 61, 13 and 19 points now, so the second one ends after 74 of 93. The second
  // page has to follow, though nothing was typed there.
  const double right = 10 + 102 * 74 / 93.0 - 2;
  EXPECT_NEAR(boxOf(edited, u"12").right, right, 0.1);
  EXPECT_NEAR(boxOf(dkDocGetPage(edited.doc(), 1), u"7").right, right, 0.1);
}

// Their width is told by how far apart they begin, and is the same with other words.
TEST(SharedColumns, TwoColumnsWithoutLinesKeepTheWidthOfTheirTable) {
  // The needs are 17.5 and 14.5 points, which is 15 and 12 for the longest words with 2.5 of white
  // each. The second column begins 35 points after the first, so the table is 35 * 32 / 17.5 = 64
  // points wide.
  EditedPage page(namedTable({"Bolts", "iron", "Nut", "clay", "Oar", "ash", "Pin", "tin"}, "47"));
  dkDocSetInfo(page.doc(), "Producer", u"Skia/PDF m150");
  Typed(page, u"Nut").Type(u"cracker");  // 32.5 of 47 points now, not 17.5 of 32
  EXPECT_NEAR(boxOf(page, u"clay").left, 12 + 64 * 32.5 / 47, 0.3);
  EXPECT_NEAR(boxOf(page, u"iron").left, boxOf(page, u"clay").left, 0.1);
}

// Unless the style of a page says something else.
TEST(SharedColumns, TextsBesideALongerOneStandInTheMiddleOfTheirRow) {
  PdfBuilder pdf = namedTable({"Bolts", "iron", "Nut", "clay", "Oar", "ash", "Pin", "tin"}, "47");
  // Makes the page wider and gives it much room below, as the row that grows pushes the others
  // down.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 -700 300 110]>>");
  EditedPage page(pdf);
  dkDocSetInfo(page.doc(), "Producer", u"Skia/PDF m150");
  const double nut = boxOf(page, u"Nut").top, oar = boxOf(page, u"Oar").top;
  Typed(page, u"clay").Type(u" that was found in a river and dried in the sun for a year, and then baked for two days");
  const double down = boxOf(page, u"clay").top - boxOf(page, u"days").top;  // from its first line to its second one
  // Without a second line `down` would be about 0, and the checks below would hold even if nothing
  // had moved.
  ASSERT_GT(down, 3);
  EXPECT_NEAR(boxOf(page, u"Nut").top, nut - down / 2, 0.2);
  EXPECT_NEAR(boxOf(page, u"Oar").top, oar - down, 0.2);
}

// A browser gives tables that only lay out a page no names.
TEST(SharedColumns, UnnamedTablesShareTheirWidth) {
  // "Cracker" ends at 12 + 21 = 33, and the second column begins 2 points later, so this table is
  // as wide as its texts. The 13 letters of "Bolt of steel" then set the new place.
  const EditedPage page(unnamedTable({"Bolt", "iron", "Cracker", "for nuts", "Oar", "ash"}, 12, 35));
  dkDocSetInfo(page.doc(), "Producer", u"Skia/PDF m150");
  Typed(page, u"Bolt").Type(u" of steel");
  EXPECT_NEAR(boxOf(page, u"iron").left, 12 + 13 * kLetter + 2, 0.3);
  EXPECT_NEAR(boxOf(page, u"for").left, boxOf(page, u"iron").left, 0.1);
}

TEST(SharedColumns, ColumnsGetNarrowerWhenTheirWidestRowGoes) {
  // The table reaches from 12 to 38 + 24 = 62. Its middle is 37, and so is that of "Stock", which
  // is 15 points wide and begins at 29.5.
  PdfBuilder pdf = unnamedTable({"Bolt", "iron", "Crackers", "for nuts", "Oar", "ash"}, 12, 38, "",
                                "BT /F 5 Tf 29.5 118 Td (Stock) Tj ET");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 -200 300 140]>>");
  const EditedPage page(pdf);
  dkDocSetInfo(page.doc(), "Producer", u"Skia/PDF m150");
  const DKPageText text = vnkPageGetMarkedText(page.page());
  // In this text, the two cells of a row are joined by one blank.
  constexpr istrview kRow = u"Crackers for nuts";
  ASSERT_NE(text.text.find(kRow), istr::npos);
  ASSERT_EQ(vnkPageDeleteText(page.page(), text, {text.text.find(kRow), kRow.size()}), 0);
  EXPECT_NEAR(boxOf(page, u"iron").left, 38 - 4 * kLetter, 0.3);
  EXPECT_NEAR(boxOf(page, u"ash").left, 38 - 4 * kLetter, 0.3);
  // Both columns lose 4 letters, which is 24 points in all. The middle of the table, and the
  // caption with it, moves by half of that.
  EXPECT_NEAR(boxOf(page, u"Stock").left, 29.5 - 4 * kLetter, 0.3) << "in the middle";
}

// One without lines may fill the page between its margins. Its columns need 19.5 and 28.5 points with their white.
TEST(SharedColumns, TheTextAroundATableTellsHowWideItIs) {
  // "Bolts" and "old wood" need 15 + 4.5 and 24 + 4.5 points. The line at x 10 shows the margin,
  // which leaves 180 of the 200 points of the page for the table.
  const double second = 10 + 180 * 19.5 / 48 + 2.25;
  const EditedPage page(unnamedTable({"Bolts", "iron", "Nut", "brass", "Oar", "old wood"}, 12.25, second,
                                     "BT /F 5 Tf 10 50 Td (All that we have) Tj ET "));
  dkDocSetInfo(page.doc(), "Producer", u"Skia/PDF m150");
  Typed(page, u"Bolts").Type(u" M4");
  // "Bolts M4" needs 28.5 points, as much as the other column, so each gets half of the 180.
  EXPECT_NEAR(boxOf(page, u"brass").left, 10 + 180 * 28.5 / 57 + 2.25, 0.5);
}

TEST(SharedColumns, GroundsAroundWordsNeedTheirWhite) {
  // The ground around "Home" reaches from 12 to 30. With its white the first column needs 18 + 4 =
  // 22 points, where the word alone would need 16.
  const double edge = 10 + 102 * 22 / 47.0;  // the columns need 22 and 25 points
  const auto textAt = [](double x, int y, const char* text) {
    return "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  };
  const std::string wall = std::to_string(edge);
  const std::string content = ".5 w 10 65 102 27 re S 10 83 m 112 83 l S 10 74 m 112 74 l S " + wall + " 65 m " + wall +
                              " 92 l S .9 g 12 78.5 m 12 82 30 82 30 78.5 c 30 75 12 75 12 78.5 c f 12 69.5 m 12 73 24 "
                              "73 24 69.5 c 24 66 12 66 12 "
                              "69.5 c f 0 g BT /F 5 Tf " +
                              textAt(12, 86, "Key") + textAt(edge + 2, 86, "Does") + textAt(15, 77, "Home") +
                              textAt(edge + 2, 77, "goes up") + textAt(15, 68, "Up") + textAt(edge + 2, 68, "same") +
                              "ET";
  EditedPage page(PdfBuilder::Page(content, kCourier));
  dkDocSetInfo(page.doc(), "Producer", u"Skia/PDF m150");
  Typed(page, u"goes up").Type(u" once more");
  // The longer text needs 51 + 4 = 55 points, so the first column keeps 22 of 77.
  EXPECT_NEAR(boxOf(page, u"goes").left, 12 + 102 * 22 / 77.0, 1);
}

// The first column needs 25 points for its last text, and the second one 19.
TEST(SharedColumns, GroundsInOneColumnAreNoneOfTheOthers) {
  // The badges are 15 points wide and need 19 with their white. If they were counted for the first
  // column too, its share would be wrong.
  const double edge = 10 + 102 * 25 / 44.0;
  std::string content = contentOf({{{"Item", "Nut", "Big nut"}}, {{"Kind", "", ""}}}, {10, edge, 112});
  int y = 77;
  for (const char* badge : {"new", "old"}) {
    const std::string left = std::to_string(edge + 2) + " ", right = std::to_string(edge + 17) + " ",
                      middle = std::to_string(y + 1.5) + " ";
    // Draws half of an oval, from one side to the other and `up` points above or below the middle.
    // Two calls, there and back, close the shape.
    const auto curve = [y](const std::string& from, const std::string& to, int up) {
      const std::string edge = std::to_string(y + 1.5 + up) + " ";
      return from + edge + to + edge + to + std::to_string(y + 1.5) + " c ";
    };
    content += " .8 g " + left + middle + "m " + curve(left, right, 4) + curve(right, left, -4) + "f 0 g BT /F 5 Tf " +
               std::to_string(edge + 5) + " " + std::to_string(y) + " Td (" + badge + ") Tj ET";
    y -= 9;
  }
  EditedPage page(PdfBuilder::Page(content, kCourier));
  dkDocSetInfo(page.doc(), "Producer", u"Skia/PDF m150");
  Typed(page, u"Big nut").Type(u" of steel");
  EXPECT_NEAR(boxOf(page, u"new").left, 10 + 102 * 52 / 71.0 + 5, 0.5);
}

// The outer ones lie wholly in their cells, and all others half in both.
TEST(SharedColumns, CellsMayShareTheirBorders) {
  std::string content = ".75 w ";
  for (const char* y : {" 92 ", " 83 ", " 74 ", " 65 "}) content += std::string("10") + y + "m 64" + y + "l S ";
  // The lines are .75 wide. The outer ones are drawn .375 inside 10 and 64, while the inner ones
  // have their middle on the border of two cells. Each text begins 2 points behind the inner side
  // of its line, as 30.125 + .375 + 2 = 32.5.
  for (const char* x : {"10.375", "30.125", "43.875", "63.625"}) content += std::string(x) + " 92 m " + x + " 65 l S ";
  content += "BT /F 5 Tf ";
  const auto add = [&content](const char* x, std::initializer_list<const char*> texts) {
    int y = 86;
    for (const char* text : texts) {
      content += std::string("1 0 0 1 ") + x + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
      y -= 9;
    }
  };
  add("12.75", {"Item", "Bolts", "Nut"}), add("32.5", {"Qty", "few", "one"}), add("46.25", {"Price", "high", "low"});
  EditedPage page(PdfBuilder::Page(content + "ET", kCourier));
  dkDocSetInfo(page.doc(), "Producer", u"Skia/PDF m150");
  Typed(page, u"Bolts").Type(u" big");
  EXPECT_NEAR(boxOf(page, u"few").left, 32.5 + 4 * kLetter, 0.8);
  EXPECT_NEAR(boxOf(page, u"high").left, 46.25 + 4 * kLetter, 0.8);
}

TEST(SharedColumns, ATextOverSeveralColumnsMakesThemWider) {
  VNKSharedTable table;
  table.whole = {0, 0, 0};
  // The needs are the least and the most width of a cell, and `first` and `end` tell which columns
  // it covers. The last cell lies over the first two columns.
  table.cells = {{.story = nullptr, .first = 0, .end = 1, .needs = {20, 30}},
                 {.story = nullptr, .first = 1, .end = 2, .needs = {10, 10}},
                 {.story = nullptr, .first = 2, .end = 3, .needs = {15, 15}},
                 {.story = nullptr, .first = 0, .end = 2, .needs = {20, 60}}};
  // The wide text wants 60 points where the two columns have 30 + 10. The missing 20 are shared in
  // proportion, 15 and 5. Its least width of 20 fits into 20 + 10, so those stay as they are.
  const std::vector<VNKColumnNeeds> needs = table.GetNeeds();
  EXPECT_NEAR(needs[0].most, 45, 0.1);
  EXPECT_NEAR(needs[1].most, 15, 0.1);
  EXPECT_NEAR(needs[0].least, 20, 0.1);
  EXPECT_NEAR(needs[2].most, 15, 0.1);
  // Without any needs below it there is no proportion to go by, so the 60 points are halved.
  table.cells[0].needs = table.cells[1].needs = {};  // somebody has emptied both cells below it
  for (const std::size_t column : {0, 1}) EXPECT_NEAR(table.GetNeeds()[column].most, 30, 0.1);
}

TEST(SharedColumns, LinesStandBesideTheirTextsWhenSeveralRowsGrow) {
  EditedPage page(
      tableOf({{{"Item", "Nuts and caps", "Pins and lids"}}, {{"Qty", "12", "4"}, true}, {{"Note", "new", "old"}}},
              {10, 10 + 102 * 43 / 72.0, 10 + 102 * 56 / 72.0, 112}));
  Typed(page, u"new").Type(u" and twice as long as before");
  EXPECT_GT(boxOf(page, u"caps").bottom, boxOf(page, u"Pins").top - 0.5);
  EXPECT_GT(boxOf(page, u"Pins").top, boxOf(page, u"lids").top + 3);
  EXPECT_NEAR(boxOf(page, u"Pins").top, boxOf(page, u"old").top, 0.1);
  std::vector<double> lines;
  // Lines across have hardly any height, so more than 20 points leaves only the walls. They are
  // found in the order they were drawn, from left to right.
  for (const DKVisual* each = page.root()->first; each; each = dkVisGetNextInTree(each, page.root()))
    if (each->kind == DKVisualKind::Path)
      if (const Rect box = dkPathGetBounds(static_cast<const DKPathObject*>(each)->path); box.height() > 20)
        lines.push_back(box.left);
  ASSERT_EQ(lines.size(), 4U);
  EXPECT_NEAR(lines[2], boxOf(page, u"old").left - 2, 0.5);
  // The middle column is down to the 13 points it needs, and "12" ends 2 points before its right
  // wall, so its left wall is 11 points before that end.
  EXPECT_NEAR(lines[1], boxOf(page, u"12").right - 11, 0.5);
}

TEST(SharedColumns, TablesThatWereMadeOtherwiseKeepTheirColumns) {
  // Neither three equal columns nor 50, 20 and 32 points are in the proportion of 19, 13 and 19
  // that the texts need, so the widths cannot come from sharing.
  for (const std::vector<double>& edges : {std::vector<double>{10, 44, 78, 112}, {10, 60, 80, 112}}) {
    EditedPage page(tableOf(kParts, edges));
    const double right = boxOf(page, u"Qty").right;
    Typed(page, u"Bolts").Type(u" M4");
    EXPECT_NEAR(boxOf(page, u"Qty").right, right, 0.01);
  }
}

// They make the white between words without any blanks.
TEST(SharedColumns, TypesettersKeepTheirColumns) {
  std::vector<Column> parts = kParts;
  // Has as many letters as the "Nut" it replaces, so the needs stay the same.
  parts[0].texts[2] = "A B";
  std::string content = contentOf(parts, kShared);
  for (const bool isTypeset : {false, true}) {
    const std::string words = "(A B) Tj";
    // In TJ, -600 moves on by 600 thousandths of 5 points, which is the 3 points of a blank. The
    // page looks the same, and only the missing blank tells the two apart. The change stays in
    // `content`, so the plain page has to come first.
    if (isTypeset) content.replace(content.find(words), words.size(), "[(A) -600 (B)] TJ");
    EditedPage page(PdfBuilder::Page(content, kCourier));
    const double right = boxOf(page, u"Qty").right;
    Typed(page, u"Bolts").Type(u" M4");
    EXPECT_EQ(boxOf(page, u"Qty").right > right + 1, !isTypeset);
  }
}

// With one line between two columns, many widths stand where a browser might have put them.
TEST(SharedColumns, OneThatStandsNearlyThereStays) {
  const std::vector<Column> parts{{{"Item", "Bolts", "Nut"}}, {{"Kg", "12", "4"}}};
  // "Bolts" needs 19 points and "Kg" 10, so the wall belongs at 19 of 29 parts of the width.
  const double edge = 10 + 102 * 19 / 29.0;
  for (const auto& [off, moves] : {std::pair(0.0, true), {0.5, false}}) {
    EditedPage page(tableOf(parts, {10, edge + off, 112}));
    Typed(page, u"Bolts").Type(u" of steel");
    // The text begins 2 points behind the wall, so it passes 3 only if the wall has moved by more
    // than a point.
    EXPECT_EQ(boxOf(page, u"12").left > edge + off + 3, moves) << off;
  }
}

// As in the head of a bill. The longest value ends as far from the edge of the paper as the texts at the left begin.
TEST(SharedColumns, AListAtTheRightEdgeBeginsFartherLeftForALongerValue) {
  // The longest label, "Date", takes 12 points and leaves 5 of white before the values. The
  // longest value takes 24 and ends at 190, 10 points before the edge, as "Shop" begins at 10.
  constexpr double kValues = 166, kLabels = kValues - 5 - 4 * kLetter;  // on a page of 200 points
  for (const bool card : {false, true}) {
    std::string others = "BT /F 5 Tf 10 92 Td (Shop) Tj 0 -32 Td (Dear customer) Tj ET ";
    if (card)
      others += ".5 w " + std::to_string(kLabels - 4) + " 66 " + std::to_string(190 - kLabels + 8) + " 33 re S ";
    EditedPage page(unnamedTable({"No.", "A-12", "Date", "3.5.2026", "Due", "9.5.2026"}, kLabels, kValues, others));
    dkDocSetInfo(page.doc(), "Producer", u"Skia/PDF m150");
    Typed typed(page, u"A-12");
    typed.Type(u"345-678");  // 3 letters more than the longest one had
    // The whole list moves left by the 9 points of the three new letters. The long value then ends
    // at 190 again, and the dates, which keep their length, end at 181.
    EXPECT_NEAR(boxOf(page, card ? u"3.5.2026" : u"A-12345-678").right, card ? 190 - 3 * kLetter : 190, 0.3);
    EXPECT_NEAR(boxOf(page, u"Date").left, kLabels - 3 * kLetter, 0.3);
    EXPECT_NEAR(boxOf(page, u"9.5.2026").left, kValues - 3 * kLetter, 0.3);
    EXPECT_NEAR(boxOf(page, u"Shop").left, 10, 0.1);
    // Without the card nothing is drawn here. With it, the frame must go along with the list.
    for (const VNKDrawn& each : vnkPageFindDrawn(page.page()))
      EXPECT_NEAR(each.box.left, kLabels - 4 - 3 * kLetter, 0.6);
    typed.Delete(7);
    EXPECT_NEAR(boxOf(page, u"Date").left, kLabels, 0.3);
  }
}

// They stand as near to each other as labels and values, and as near to the edge of the page.
TEST(SharedColumns, TheLastColumnsOfATableStayThoughTheyMightBeSuchAList) {
  std::string content = "BT /F 5 Tf ";
  int y = 92;
  // The last column ends at 175 + 15 = 190, and "Rooms" begins at 10, so the white at both edges
  // is the same, as with the list above.
  for (const char* amount : {"1,677", "1,424", "1,296"}) {
    const std::string row = " " + std::to_string(y -= 8) + " Tm (";
    content += "1 0 0 1 10" + row + "Rooms) Tj 1 0 0 1 100" + row + "1,512) Tj 1 0 0 1 150" + row + amount +
               ") Tj 1 0 0 1 175" + row + "1,693) Tj ";
  }
  EditedPage page(PdfBuilder::Page(content + "ET", kCourier));
  // The number now ends at 150 + 18 = 168, still before the next column at 175, so nothing has to
  // make room.
  Typed(page, u"1,677").Type(u"1");
  EXPECT_NEAR(boxOf(page, u"1,424").left, 150, 0.1);
}
