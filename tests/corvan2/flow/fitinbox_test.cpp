// Words of diagrams and charts stay by what they name: in the middle of their boxes, and beside their marks.
#include "tests/corvan2/flowingpages.h"

namespace {

// Three boxes below each other, 60 points wide and 20 high, with arrows between them and a line that runs around two of
// them. Letters are 3 points wide.
PdfBuilder diagram() {
  std::string content, texts;
  const char* const names[] = {"Reader", "Norm", "Writer"};
  for (int i = 0; i < 3; ++i) {
    const int y = 70 - 30 * i, width = 3 * static_cast<int>(std::strlen(names[i]));
    content += ".9 g 70 " + std::to_string(y) + " 60 20 re B 0 g ";
    if (i > 0) content += "100 " + std::to_string(y + 20) + " m 100 " + std::to_string(y + 30) + " l S ";
    texts += "BT /F 5 Tf " + std::to_string(100 - width / 2.0) + " " + std::to_string(y + 8) + " Td (" + names[i] +
             ") Tj ET ";
  }
  content += "100 35 m 60 35 l 60 65 l 100 65 l S ";
  return PdfBuilder::Page(content + texts, "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>");
}

std::vector<Rect> boxesOf(const EditedPage& page) {
  std::vector<Rect> boxes;
  const DKGroup* root = page.root();
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Path) boxes.push_back(each->bbox);
  return boxes;
}

// Of all letters from one word to another.
Rect placeOf(const EditedPage& page, istrview from, istrview to) {
  const DKPageText text = vnkPageGetText(page.page());
  const std::size_t first = text.text.find(from), end = text.text.find(to, first) + to.size();
  Rect place = text.boxes.at(first);
  for (std::size_t i = first; i < end; ++i)
    if (!rectIsEmpty(text.boxes[i])) place = rectUnion(place, text.boxes[i]);
  return place;
}

}  // namespace

TEST(FitInBox, WordsKeepToTheMiddleOfTheirBox) {
  for (const istrview more : {u" of it", u" of the whole input", u" of the whole input and of what follows"}) {
    EditedPage page(diagram());
    const std::vector<Rect> first = boxesOf(page);
    Typed(page, u"Norm").Type(more);
    const std::vector<Rect> now = boxesOf(page);
    ASSERT_EQ(now.size(), first.size());
    for (std::size_t i = 0; i < now.size(); ++i) EXPECT_TRUE(rectEqual(now[i], first[i])) << i;
    const Rect words = placeOf(page, u"Norm", more.substr(more.rfind(u' ') + 1));
    EXPECT_TRUE(rectInside(words, {60, 70, 40, 130})) << istrtoUTF8(more);
    EXPECT_NEAR(rectCentre(words).x, 100, 2.5) << istrtoUTF8(more);
    EXPECT_NEAR(rectCentre(words).y, 50, 2) << istrtoUTF8(more);
    EXPECT_EQ(istrtoUTF8(vnkPageGetText(page.page()).text), "Reader Norm" + istrtoUTF8(more) + " Writer");
  }
}

// Nothing else on the page stands as far to the right as the words get, which end at one place at first.
TEST(FitInBox, EntriesOfALegendStayBesideTheirMarks) {
  std::string content = "BT /F 5 Tf 20 85 Td (Sales) Tj ET .5 g 20 20 110 50 re f ";
  for (int i = 0; i < 3; ++i) {
    const std::string y = std::to_string(60 - 10 * i);
    content += "140 " + y + " 2.9 3 re f BT /F 5 Tf 145 " + y + " Td (" + std::to_string(i + 1) + " row) Tj ET ";
  }
  EditedPage page(PdfBuilder::Page(content, "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  Typed(page, u"2 row").Type(u" new");
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(page.page()).text), "Sales 1 row 2 row new 3 row");
  const Rect words = placeOf(page, u"2 row", u"new"), next = placeOf(page, u"3 row", u"row");
  EXPECT_NEAR(words.left, 145, 0.1);
  EXPECT_NEAR(words.width(), 27, 0.5) << "in letters of their size";
  EXPECT_NEAR(next.left, 145, 0.1);
  EXPECT_LT(next.top, words.bottom);
  EXPECT_NEAR(words.top - next.top, 10, 0.1);
}
