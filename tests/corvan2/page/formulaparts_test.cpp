// Fractions amid text belong to its line.
#include <gtest/gtest.h>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "dkd/edit/dktledit.h"
#include "dkd/visual/dkpagecontent.h"
#include "tests/corvan2/evenpage.h"
#include "tests/visual/editedpage.h"

namespace {

EditedPage pageOf(const std::string& content) {
  return EditedPage(PdfBuilder::Page(content, evenFont()));
}

double leftOfBar(DKPage* page) {
  // The bar is the first path among the top objects of the page; 0 says that there is none.
  for (const DKVisual* each = dkPageGetContent(page)->root->first; each; each = each->next)
    if (each->kind == DKVisualKind::Path) return each->bbox.left;
  return 0;
}

}  // namespace

TEST(FormulaParts, GoWhereTheirLineGoes) {
  // The line stands at 50. The "a" is at 53.9 and the "b" at 46.5, both at 71.2 and smaller, with
  // the bar from 70 to 76 between them.
  const EditedPage edited = pageOf(
      "BT /F 10 Tf 10 50 Td (We know that) Tj 70 0 Td (is one) Tj /F 7 Tf -8.8 3.9 Td (a) Tj 0 -7.4 Td (b) Tj ET "
      "70 52.3 6 0.4 re f");
  DKPage* page = edited.page();
  const VNKPage read = vnkPageAnalyse(page);
  ASSERT_EQ(read.lines.size(), 1U);
  EXPECT_EQ(istrtoUTF8(vnkLineText(read, read.lines[0])), "We know that ab is one");
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page, stories), 0);
  ASSERT_EQ(stories.size(), 1U);
  const double before = leftOfBar(page);
  ASSERT_EQ(vnkChangeStory(*stories[0],
                           [](DKTLStory& story) {
                             // Place 3 is behind "We ", so what follows goes to the right by the
                             // 18 points that "all " takes, and the bar with it.
                             DKTLSelection place{&story, 3, 3};
                             return dkTLInsertText(place, u"all ");
                           }),
            0);
  EXPECT_NEAR(leftOfBar(page) - before, 18, 0.1);
  for (const DKTLStyle& style : stories[0]->styles) EXPECT_FALSE(style.underline.on) << "the bar is no line under it";
}

// The file draws it between "lim" and what the limit is of.
TEST(FormulaParts, ALimitStaysUnderItsName) {
  // The small letters begin one point left of "lim" and 5 below it, at 49 and 45; "abc" goes on at
  // 68 and 50.
  const EditedPage edited =
      pageOf("BT /F 10 Tf 50 50 Td (lim) Tj /F 7 Tf -1 -5 Td (nnnnn) Tj /F 10 Tf 19 5 Td (abc) Tj ET");
  EXPECT_EQ(vnkPageAnalyse(edited.page()).lines.size(), 1U);
}

TEST(FormulaParts, AWideAccentStaysOverItsLetter) {
  // "Y" and its accent both begin at 59, the accent 2 points higher; the text goes on at 67 at the
  // old height.
  const EditedPage edited =
      pageOf("BT /F 10 Tf 10 50 Td (Let all of) Tj 49 0 Td (Y) Tj 0 2 Td (\") Tj 8 -2 Td (be as they are) Tj ET");
  EXPECT_EQ(vnkPageAnalyse(edited.page()).lines.size(), 1U);
}

// "(6)" stands below the text at the left, and is no line of it.
TEST(FormulaParts, NumbersAtTheLeftStayBesideTheirFormula) {
  // The lines at 80, 68 and 56 are equally far apart and begin at 10, so "(6)" looks like the
  // second of three. Its formula stands at 70.
  const EditedPage edited = pageOf(
      "BT /F 5 Tf 10 80 Td (Then we see that) Tj 0 -12 Td (\\(6\\)) Tj 60 0 Td (a = b + c) Tj -60 -12 Td (and so) Tj "
      "ET");
  const VNKPage read = vnkPageAnalyse(edited.page());
  for (const VNKGalley& galley : read.galleys) EXPECT_EQ(galley.lines.size(), 1U);
}
