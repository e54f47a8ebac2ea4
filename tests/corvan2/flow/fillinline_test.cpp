// Labels with a line to fill in behind them.
#include "corvan2/page/basics/rules.h"
#include "dkd/form/dkannotlist.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Courier letters are .6 of their size wide, so each takes 3 points at size 5, and the places
// expected below can be counted in letters. The second font gives no meaning to its codes.
constexpr char kCourier[] =
    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>/U<</Type/Font/Subtype/Type0/BaseFont/X/Encoding/Identity-H"
    "/DescendantFonts[<</Type/Font/Subtype/CIDFontType2/BaseFont/X/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)"
    "/Supplement 0>>/FontDescriptor<</Type/FontDescriptor/FontName/X/Flags 4>>>>]>>>>";

// Five of them below each other, with letters of 3 points. The arrow is a sign that nobody can read.
PdfBuilder form(const std::string& value = "", bool arrows = false) {
  std::string content = "0.5 w ", fields;
  const std::string begin = arrows ? "33" : "26";
  for (const auto& [y, label] : {std::pair(75, "Name"), {60, "Town"}, {45, "Road"}, {30, "Date"}, {15, "Sign"}}) {
    const std::string base = std::to_string(y);
    content += "BT /F 5 Tf 10 " + base + " Td (" + label + ") Tj ";
    if (arrows) content += "/U 5 Tf 15 0 Td <0101> Tj ";
    content += "ET " + begin + " " + base + " m 180 " + base + " l S ";
    // The field has the same ends as the line. Fields are in the order of the labels, so that of
    // "Town", at height 60, is number 1, which beginOf relies on.
    fields += "<</Subtype/Widget/FT/Tx/T(" + std::string(label) + ")/V(" + value + ")/Rect[" + begin + " " + base +
              " 180 " + std::to_string(y + 9) + "]>>";
  }
  PdfBuilder pdf = PdfBuilder::Page(content, kCourier);
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kCourier) + ">>/Annots[" +
                     fields + "]>>");
  return pdf;
}

// A sentence with a place to fill in, whose rest fills its line down to the edge of the text below.
PdfBuilder sentence() {
  // The rest of the sentence begins at 106 and has 29 letters, and the first line below begins at
  // 10 and has 61; both end at 193. So the rest has no room to its right.
  PdfBuilder pdf = PdfBuilder::Page(
      "0.5 w BT /F 5 Tf 10 60 Td (In the year) Tj 96 0 Td (, all those below paid a part) Tj -96 -20 Td 6 TL "
      "(They all have signed this, and nobody else will want it again) Tj T* (This holds for the year named above.) Tj "
      "ET 45 60 m 104 60 l S ",
      kCourier);
  // The field of the year has to be the second one, for beginOf asks for annotation 1.
  std::string fields =
      "<</Subtype/Widget/FT/Tx/T(Sign)/Rect[10 5 30 14]>><</Subtype/Widget/FT/Tx/T(Year)/Rect[45 60 104 69]>>";
  for (int i = 0; i < 3; ++i)
    fields += "<</Subtype/Widget/FT/Tx/T(Name" + std::to_string(i) + ")/Rect[" + std::to_string(40 * i + 50) + " 5 " +
              std::to_string(40 * i + 80) + " 14]>>";
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kCourier) + ">>/Annots[" +
                     fields + "]>>");
  return pdf;
}

// Where the line below the second field begins, or ends.
template <std::size_t kEnd = 0>
long lineOf(const EditedPage& page) {
  // Takes the first path whose middle is within 1 of height 60, so where two lines share that
  // height, the one drawn first counts. 0 means there is none.
  for (const DKVisual* each = page.root()->first; each; each = dkVisGetNextInTree(each, page.root()))
    if (each->kind == DKVisualKind::Path && std::fabs(rectCentre(each->bbox).y - 60) < 1)
      return std::lround(static_cast<const DKPathObject*>(each)->path.points[kEnd].x);
  return 0;
}
// Where both do.
template <std::size_t kEnd = 0>
std::pair<long, long> beginOf(const EditedPage& page) {
  Rect field;
  EXPECT_TRUE(dkAnnotGetRect(dkPageGetAnnot(page.page(), 1), field));
  return {std::lround(kEnd ? field.right : field.left), lineOf<kEnd>(page)};
}

}  // namespace

TEST(FillInLine, BeginsBehindALongerLabel) {
  const EditedPage page(form());
  const std::string road = placeOf(page.page(), u"Road");
  Typed typed(page, u"Town");
  typed.Type(u" and country");
  // "Town and country" has 16 letters and ends at 10 + 48 = 58, so the line begins 2 behind it.
  // Field and line must agree.
  EXPECT_EQ(beginOf(page), std::pair(60L, 60L));
  EXPECT_EQ(placeOf(page.page(), u"Road"), road);
  typed.Delete(12);
  EXPECT_EQ(beginOf(page), std::pair(26L, 26L));
}

TEST(FillInLine, MakesRoomForTheArrowBehindTheLabel) {
  const EditedPage page(form("", true));
  Typed(page, u"Town").Type(u" and country");
  // This is 5 more than without the arrow, which is as wide as its font size.
  EXPECT_EQ(beginOf(page), std::pair(65L, 65L));
}

TEST(FillInLine, KeepsHalfOfItsWidthAndWhatIsWrittenThere) {
  const EditedPage page(form()), filled(form("Bristol"));
  // The label would end at 151 and leave less than 30 of the 154 points of the line, so it stays
  // where it was. In the other form the value keeps it there.
  Typed(page, u"Town").Type(u" or city, with its code, where you live now");
  EXPECT_EQ(beginOf(page), std::pair(26L, 26L));
  Typed(filled, u"Town").Type(u" and country");
  EXPECT_EQ(beginOf(filled), std::pair(26L, 26L));
}

TEST(FillInLine, EndsBeforeALongerRestOfItsSentence) {
  const EditedPage page(sentence());
  const std::string below = placeOf(page.page(), u"They all");
  Typed typed(page, u"paid a");
  typed.Type(u" large");
  // " large" takes 18 points, so the rest begins at 88 instead of 106 and the line ends just
  // before that. "part" stays at 181, as the sentence still ends at 193.
  EXPECT_EQ(beginOf<1>(page), std::pair(87L, 87L));
  EXPECT_EQ(placeOf(page.page(), u"part").substr(0, 3), "181");
  EXPECT_EQ(placeOf(page.page(), u"They all"), below);
  typed.Delete(6);
  EXPECT_EQ(beginOf<1>(page), std::pair(104L, 104L));
}

// Forms to be printed have no fields. What goes on below the label, too, is the edge of a row.
TEST(FillInLine, BeginsBehindALongerLabelWithoutAField) {
  PdfBuilder pdf = form();
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kCourier) + ">>>>");
  const EditedPage page(pdf);
  Typed typed(page, u"Town");
  typed.Type(u" and country");
  EXPECT_EQ(lineOf(page), 60);
  typed.Delete(12);
  EXPECT_EQ(lineOf(page), 26);
  typed.Type(u" Bristol");
  EXPECT_EQ(lineOf(page), 26) << "it is written on the line";

  // The short line from 8 to 26 goes on below the label. The long one is drawn first, so it is the
  // one lineOf finds.
  const EditedPage row(
      PdfBuilder::Page("0.5 w BT /F 5 Tf 10 62 Td (Town) Tj ET 26 60 m 180 60 l S 8 60 m 26 60 l S ", kCourier));
  Typed(row, u"Town").Type(u" or city");
  EXPECT_EQ(lineOf(row), 26);
}

// The last figure of a row may end beyond the line below it.
TEST(FillInLine, IsNoneBelowARow) {
  std::string content = "0.5 w 40 697 m 530 697 l S BT /F 10 Tf ";
  // The "2" begins at 526 and is about 5.6 wide, so it ends a little beyond the line, which ends
  // at 530.
  for (const auto& [x, text] : {std::pair("40", "Communications"), {"330", "24.99"}, {"430", "5.00"}, {"526", "2"}})
    content += "1 0 0 1 " + std::string(x) + " 700 Tm (" + text + ") Tj ";
  const EditedPage edited(letterPage(content + "1 0 0 1 514 712 Tm (0.00) Tj 1 0 0 1 514 724 Tm (9.99) Tj ET"));
  const Rect before = vnkPageFindDrawn(edited.page()).front().box;
  Typed(edited, u"2").Type(u"9.50");
  EXPECT_TRUE(rectEqual(vnkPageFindDrawn(edited.page()).front().box, before));
}

// Browsers draw each dot by itself, and half a dot more somewhere between them.
TEST(DottedLines, SingleDotsMakeRoomForTheLabelAndComeBack) {
  std::string content = "BT /F 5 Tf 10 60 Td (Trout) Tj 150 0 Td (8.90) Tj ET ";
  // The dots are 1.5 apart, but the fourth and the fifth 2.25. They must still count as one line.
  for (int i = 0; i < 70; ++i) content += std::to_string(28 + 1.5 * i + (i > 3 ? 0.75 : 0)) + " 59.6 .75 .75 re f ";
  const EditedPage page(PdfBuilder::Page(content, kCourier));
  const auto first = [&page] {
    double left = HUGE_VAL;
    for (const DKVisual* each = page.root()->first; each; each = dkVisGetNextInTree(each, page.root()))
      if (each->kind == DKVisualKind::Path) left = std::min(left, each->bbox.left);
    return left;
  };
  Typed typed(page, u"Trout");
  typed.Type(u" of the lake");
  // The label ends at 10 + 51 = 61, and the white of 3 that was there before gives 64. The
  // tolerance is one step from dot to dot.
  EXPECT_NEAR(first(), 64, 1.5) << "17 letters of 3 points, and a little white";
  typed.Delete(12);
  EXPECT_NEAR(first(), 28, 1.5);
}

// Some programs set the colour anew for each dot of a table of contents.
TEST(FillInLine, ANewEntryOfAListHasItsDots) {
  std::string content = "BT /F 8 Tf 10 80 Td ";
  for (const char* title : {"(Rivers)", "(Stones)"}) {
    content += title + std::string(" Tj");
    // Each dot is shown by itself behind new colours, so the row comes in 30 pieces, not as one
    // text.
    for (int i = 0; i < 30; ++i) content += " 0 g 0 G (.) Tj";
    content += title[1] == 'R' ? " (4) Tj 0 -12 Td " : " (5) Tj ";
  }
  const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  typeBehind(edited.page(), u"4", u"\nIndex\t7");
  const istr text = vnkPageGetText(edited.page()).text;
  const std::size_t index = text.find(u"Index"), stones = text.find(u"Stones");
  ASSERT_LT(index, stones);
  // Only the dots between the two words count, which are those of the new row; the tab typed there
  // has brought them.
  EXPECT_GT(std::count(text.begin() + static_cast<std::ptrdiff_t>(index),
                       text.begin() + static_cast<std::ptrdiff_t>(stones), u'.'),
            20)
      << istrtoUTF8(text);
}

TEST(FillInLine, TheFullStopOfAWordIsNoneOfTheDotsBehindIt) {
  // The dots are spread by a character spacing of 6 and begin at 38, some points behind the full
  // stop.
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 10 80 Td (Tips, etc. ) Tj 28 0 Td 6 Tc (............) Tj 0 Tc "
                       "1 0 0 1 132 80 Tm (1) Tj ET",
                       kFonts));
  const std::string number = placeOf(edited.page(), u"1");
  // Takes " etc." with its full stop away. Were that one of the dots, the row would change and the
  // number might move.
  Typed(edited, u"etc.").Delete(5);
  EXPECT_EQ(placeOf(edited.page(), u"1"), number);
}
