// Marked text goes, and all else stays sound.
#include "corvan2/doc/replace/deletetrial.h"

#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/doc/replace/partletters.h"
#include "corvan2/page/markedtext.h"
#include "dkd/visual/dktreeedit.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Three names with their numbers.
constexpr char kNames[] =
    "BT /F 5 Tf 1 0 0 1 10 80 Tm (Fire) Tj 1 0 0 1 90 80 Tm (112) Tj 1 0 0 1 10 70 Tm (Power) Tj 1 0 0 1 90 70 Tm "
    "(555 105) Tj 1 0 0 1 10 60 Tm (Cold store) Tj 1 0 0 1 90 60 Tm (960 877) Tj ET";

// `to` is searched from the start of `from`, so giving the same word twice yields the range of
// that word.
DKTextRange rangeOf(const DKPageText& text, istrview from, istrview to) {
  const std::size_t first = text.text.find(from), last = text.text.find(to, first);
  return {first, last + to.size() - first};
}

}  // namespace

TEST(DeleteTrial, SeesWhatADeletionDoesToTheRest) {
  const EditedPage edited(PdfBuilder::Page(kNames, kFonts));
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  const DKTextRange fire = rangeOf(text, u"Fire", u"112");
  // A deletion that also empties another text. Both ranges are taken from the same `now`, and the
  // first error is handed on.
  const auto alsoTakes = [&](istrview other) {
    return [other](DKPage* page, const DKPageText& now, const DKTextRange& range) {
      const int error = vnkPageEmptyText(page, now, rangeOf(now, other, other));
      return error ? error : vnkPageEmptyText(page, now, range);
    };
  };
  // A deletion that also shifts a text upwards. The matrix and the box of the text must move by
  // the same amount, or they would contradict each other.
  const auto movesText = [](istrview moved, double up) {
    return [moved, up](DKPage* page, const DKPageText& now, const DKTextRange& range) {
      const DKText* text = now.owners[now.text.find(moved)];
      const_cast<DKText*>(text)->matrix.f += up;
      const_cast<DKText*>(text)->bbox.top += up;
      const_cast<DKText*>(text)->bbox.bottom += up;
      return vnkPageEmptyText(page, now, range);
    };
  };
  // "Fire" alone may go. Losing "Power" is harm, and so is its number rising by 10 from 70 to 80,
  // to where "Fire" stood. "Cold store" rising from 60 to 65 leaves half the former distance to
  // "Power".
  EXPECT_EQ(vnkTryDeletion(edited.page(), text, fire, vnkPageEmptyText), VNKDeletion::Sound);
  EXPECT_EQ(vnkTryDeletion(edited.page(), text, fire, alsoTakes(u"Power")), VNKDeletion::Harmful);
  EXPECT_EQ(vnkTryDeletion(edited.page(), text, fire, movesText(u"555 105", 10)), VNKDeletion::Harmful)
      << "beside no name";
  EXPECT_EQ(vnkTryDeletion(edited.page(), text, fire, movesText(u"Cold", 5)), VNKDeletion::Harmful)
      << "too near to the one above";
  EXPECT_EQ(vnkPageGetMarkedText(edited.page()).text, text.text) << "only a copy was changed";
}

// Where its column is empty in the row that goes, the next figure comes nearer to the one above.
TEST(DeleteTrial, RowsWithEmptyCellsGoSoundly) {
  std::string content = "BT /F 5 Tf ";
  for (int row = 0; row < 4; ++row) {
    const std::string y = std::to_string(80 - 8 * row), number = std::to_string(row);
    // The figure of row 1 stands at 120 and the others at 80. In that column rows 0 and 2 are 16
    // apart and come to 8 when row 1 goes, which must not count as harm.
    content += "1 0 0 1 10 " + y + " Tm (Goods" + number + ") Tj 1 0 0 1 " + (row == 1 ? "120 " : "80 ") + y + " Tm (" +
               number + "5.20) Tj ";
  }
  const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  EXPECT_EQ(vnkTryDeletion(edited.page(), text, rangeOf(text, u"Goods1", u"15.20"), vnkPageDeleteText),
            VNKDeletion::Sound);
}

TEST(DeleteTrial, EmptiedPlacesLeaveTheirLinesWhereTheyAre) {
  const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf 10 80 Td (one two three) Tj 0.2 0 Td (one two three) Tj ET",
                                           kFonts));  // printed twice, to look bold
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  const double three = text.boxes[text.text.find(u"three")].left;
  ASSERT_EQ(vnkPageEmptyText(edited.page(), text, rangeOf(text, u"two", u"two")), 0);
  const DKPageText now = vnkPageGetText(edited.page(), true);
  EXPECT_EQ(now.text.find(u"two"), istr::npos);
  // With "two" gone, "three" begins at the index where that began, so the index from the old text
  // finds it in the new one. Its left edge must be where it was, for the gap isn't closed.
  EXPECT_NEAR(vnkPageGetMarkedText(edited.page()).boxes[text.text.find(u"two")].left, three, 0.01);
}
