// Flyers, cards and slides keep their design when their texts grow.
#include <gtest/gtest.h>

#include "corvan2/flow/beginedit.h"
#include "corvan2/flow/stories.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/visual/dkpagecontent.h"
#include "tests/visual/editedpage.h"

namespace {

// 200 points wide and high.
EditedPage pageOf(const std::string& content) {
  // Object 2 is the page tree. Its MediaBox holds for the page too, as pages inherit it from
  // there.
  PdfBuilder pdf = PdfBuilder::Page(content, "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 200]>>");
  return EditedPage(pdf);
}

// Looks through the stories of the page in order and puts `text` right behind the first `behind`
// that it finds, then stops. It returns nothing since the ASSERT macros need a void function; when
// one of them fails, only this helper ends and the calling test goes on.
void type(DKPage* page, istrview behind, istrview text) {
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page, stories), 0);
  for (DKTLStory* story : stories) {
    const std::size_t found = dkTLGetStr(*story, 0, dkTLStoryEnd(*story)).find(behind);
    if (found == istr::npos) continue;
    const auto at = static_cast<std::uint32_t>(found + behind.size());
    // Both ends are the same place, so no character is covered and the insertion replaces nothing.
    DKTLSelection place{story, at, at};
    ASSERT_EQ(vnkChangeStory(*story, [&](DKTLStory&) { return dkTLInsertText(place, text); }), 0);
    return;
  }
  FAIL() << "no such text";
}

// The lower edge of the first letter of `word`, as the boxes are counted like the characters of
// the text. -1 when the word isn't there.
double bottomOf(DKPage* page, istrview word) {
  const DKPageText text = vnkPageGetText(page);
  const std::size_t at = text.text.find(word);
  return at == istr::npos ? -1 : text.boxes[at].bottom;
}

// Goes through the whole tree below the root, so paths inside nested groups count as well. They
// come in the order of the tree, which lets a test compare two lists place by place.
std::vector<double> bottomsOfPaths(DKPage* page) {
  std::vector<double> bottoms;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Path)
      bottoms.push_back(dkPathGetBounds(static_cast<const DKPathObject*>(each)->path).bottom);
  return bottoms;
}

}  // namespace

// Three lines of the title would be more than the white above the bar.
TEST(Designs, ATitleTakesTheWhiteBelowSmallPrint) {
  const EditedPage edited = pageOf(
      "BT /F 20 Tf 15 170 Td (Street Market) Tj /F 5 Tf 0 -60 Td (Bread and cheese from the farms) Tj ET "
      "0.8 g 0 0 200 25 re f 0 g BT /F 5 Tf 15 10 Td (The Town Office) Tj ET");
  DKPage* page = edited.page();
  const double print = bottomOf(page, u"Bread"), foot = bottomOf(page, u"Office");
  // In Helvetica of size 20 the longer title is about 199 points wide. It begins at 15 on a page
  // 200 wide, so it needs a second line.
  type(page, u"Market", u" and Fair");
  // One more line of the title is 24 points, 1.2 times its size of 20.
  EXPECT_NEAR(bottomOf(page, u"Bread"), print - 24, 1) << "as far below the title as before";
  EXPECT_NEAR(bottomOf(page, u"Office"), foot, 0.01);
}

// Each title stands beside a box with a dot on it and an arrow behind it.
TEST(Designs, ADrawingBesideItsLabelStays) {
  std::string content;
  // `y` goes into the cm of each group, so the three drawings are alike and 50 points apart. Their
  // parts reach from 16 to 90, and the words begin at 100.
  for (const auto& [title, y] : {std::pair{"One", "150"}, {"Two", "100"}, {"Three", "50"}})
    content +=
        std::string("q 1 0 0 1 0 ") + y +
        " cm 0.7 g 20 0 60 24 re f 0.3 g 16 -4 70 32 re S 20 12 m 20 20 36 20 36 12 c 36 4 20 4 20 12 c f 80 4 m "
        "90 12 l 80 20 l f 0 g BT /F 10 Tf 100 16 Td (" +
        title + ") Tj /F 6 Tf 7 TL 0 -10 Td (Some words about what) Tj T* (is meant here.) Tj ET Q ";
  const EditedPage edited = pageOf(content);
  DKPage* page = edited.page();
  const std::vector<double> before = bottomsOfPaths(page);
  const double below = bottomOf(page, u"Some words");
  type(page, u"One", u" and more words");
  EXPECT_LT(bottomOf(page, u"Some words"), below - 5);
  const std::vector<double> after = bottomsOfPaths(page);
  ASSERT_EQ(after.size(), before.size());
  // Four paths are drawn for each title: box, frame, dot and arrow. The first four are thus those
  // beside "One", the title that grew.
  for (std::size_t i = 0; i < 4; ++i) EXPECT_NEAR(after[i], before[i], 0.01) << i;
}

TEST(Designs, CardsOfOneSheetKeepTheirSize) {
  std::string content = "0.5 w ";
  // Each card is 90 wide and 60 high, so they touch: 10 + 90 is the left edge of the second
  // column, and 70 + 60 the foot of the top row.
  for (const char* y : {"130", "70", "10"})
    for (const char* x : {"10", "100"})
      content += std::string("q 1 0 0 1 ") + x + " " + y +
                 " cm 0 0 90 60 re S BT /F 6 Tf 7 TL 8 46 Td (Jane Miller) Tj T* (Phone 12 34) Tj ET Q ";
  const EditedPage edited = pageOf(content);
  DKPage* page = edited.page();
  const std::vector<double> before = bottomsOfPaths(page);
  // Every card has this number; the first story that holds it gets the words.
  type(page, u"12 34", u" or at night on other days 56 78");
  // 130 is the foot of the top cards, so the added lines have to end inside their card.
  EXPECT_GT(bottomOf(page, u"56 78"), 130);
  EXPECT_EQ(bottomsOfPaths(page), before);
}
