// Text boxes that were read wrongly and are made anew by hand.
#include <gtest/gtest.h>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/rebuildbox.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "tests/visual/editedpage.h"

namespace {

constexpr char kFonts[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

// Two paragraphs, a number that stands far before the first one, and a word below.
constexpr char kText[] =
    "BT /F 5 Tf 6 TL 1 0 0 1 40 90 Tm (This line is as long as any other) Tj T* (in the box, and the text goes) Tj T* "
    "(on here.) Tj 1 0 0 1 10 90 Tm (17) Tj 1 0 0 1 40 40 Tm (Below) Tj ET";

// The boxes of a page, with "|" behind each paragraph.
std::string boxesOf(DKPage* page) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(page, stories), 0);
  std::string text;
  for (const DKTLStory* story : stories) {
    for (std::uint32_t i = 0; i < story->chars.size(); ++i) {
      const std::uint16_t flags = story->chars[i].flags;
      text += flags & DKTL_PARA_END ? "|" : istrtoUTF8(dkTLGetStr(*story, i, i + 1));
    }
    text += "# ";
  }
  return text;
}

int rebuild(DKPage* page, const Rect& box) {
  const Quad area = quadFromRect(box);
  return vnkPageRebuildBox(page, {&area, 1});
}

}  // namespace

TEST(RebuildBox, TakesTheWordsThatLieThereAndLeavesTheRestInOneBox) {
  struct Case {
    Rect box;  // top, left, bottom, right
    const char* expected;
  };
  const Case cases[] = {
      // All of it, with the number in its line.
      {{97, 5, 74, 190}, "17\tThis line is as long as any other in the box, and the text goes on here.|# Below|# "},
      // The line in the middle: the others stay together.
      {{89, 38, 83, 190}, "17|# This line is as long as any other on here.|# in the box, and the text goes|# Below|# "},
      // Words of a line.
      {{97, 38, 89, 62}, "17|# This line is |# as long as any other in the box, and the text goes on here.|# Below|# "},
  };
  for (const Case& each : cases) {
    EditedPage page(PdfBuilder::Page(kText, kFonts));
    EXPECT_EQ(boxesOf(page.page()),
              "17|# This line is as long as any other in the box, and the text goes on here.|# Below|# ");
    ASSERT_EQ(rebuild(page.page(), each.box), 0);
    EXPECT_EQ(boxesOf(page.page()), each.expected);
    page.SaveAndReopen(false);
    EXPECT_EQ(boxesOf(page.page()), each.expected) << "the file tells it";
  }
}

TEST(RebuildBox, RefusesAnEmptyPlace) {
  EditedPage page(PdfBuilder::Page(kText, kFonts));
  const std::string before = boxesOf(page.page());
  EXPECT_EQ(rebuild(page.page(), {30, 10, 10, 50}), VNK_DOES_NOT_EXIST);
  vnkErrorClear();
  EXPECT_EQ(boxesOf(page.page()), before);
}

TEST(RebuildBox, TakesWhatMakesItsWordsBold) {
  const std::string words = "(Bold words here) Tj ";
  EditedPage page(PdfBuilder::Page("BT /F 5 Tf 40 90 Td " + words + "0.15 0 Td " + words + "ET", kFonts));
  ASSERT_EQ(rebuild(page.page(), {97, 5, 80, 54}), 0) << "the first word, on both of them";
  EXPECT_EQ(boxesOf(page.page()), "Bold |# words here|# ");
  page.SaveAndReopen(false);
  EXPECT_EQ(boxesOf(page.page()), "Bold |# words here|# ");
}
