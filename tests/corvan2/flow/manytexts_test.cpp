// Another size for all figures of a page.
#include "corvan2/flow/manytexts.h"

#include "corvan2/doc/replace/replacefonts.h"
#include "dkd/edit/dkselformat.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Four rows of two columns; in the last one there is little white between them.
std::string rows() {
  // Rows stand at 90, 80, 70 and 60, with names at x 12 and figures at x 62. The long name of the
  // last row nearly fills the 50 points between them.
  std::string content = "BT /F 5 Tf ";
  for (int row = 0; row < 4; ++row) {
    const std::string y = " " + std::to_string(90 - 10 * row) + " Tm (", number = std::to_string(row);
    content += "1 0 0 1 12" + y + (row < 3 ? "Row" + number : "No white here at all") + ") Tj 1 0 0 1 62" + y + number +
               ".50) Tj ";
  }
  return content + "ET";
}

}  // namespace

TEST(ManyTexts, ChangeWhereTheyKeepTheirPlaces) {
  const EditedPage edited(PdfBuilder::Page(rows(), kFonts));
  std::vector<DKTLStory*> stories, changed;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  const std::size_t all = stories.size();
  // The size is set from the first to the last letter of a story, and the result tells whether
  // that worked.
  const auto enlarge = [](DKTLStory& story) {
    DKTLSelection range{&story, 0, dkTLStoryEnd(story)};
    return dkTLSelectSetFormat(range, {.size = 6}) == 0;
  };
  ASSERT_EQ(vnkPageChangeInPlace(edited.page(), stories, enlarge, changed), 0);
  // The long name would run into its figure at 6 points. It is left as it was and missing from
  // `changed`, while the others go through.
  EXPECT_EQ(changed.size(), all - 1) << "one has no room for it";
  // The stories are taken from the page again, so the sizes below are those that it really has.
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  EXPECT_EQ(stories.size(), all);
  for (DKTLStory* story : stories) {
    const istr text = dkTLGetStr(*story, 0, dkTLStoryEnd(*story));
    const bool isLong = text.starts_with(u"No");
    EXPECT_NEAR(static_cast<double>(story->lines.front().size), isLong ? 5 : 6, 0.01) << istrtoUTF8(text);
  }
  // The first three characters are the left edge, which must stay. The height is not compared.
  EXPECT_EQ(placeOf(edited.page(), u"Row1").substr(0, 3), "12 ");
}

TEST(ManyTexts, StopWhenSomebodyWantsIt) {
  const EditedPage edited(PdfBuilder::Page(rows(), kFonts));
  VNKProgress progress;
  // The wish to stop is there before the work begins, so not a single letter may have got the new
  // size.
  progress.Cancel();
  VNKFontExchange what;
  what.newSize = 36;
  VNKExchanged done;
  EXPECT_EQ(vnkDocExchangeFont(edited.doc(), what, &progress, done), VNK_CANCEL);
  EXPECT_EQ(done.letters, 0);
}
