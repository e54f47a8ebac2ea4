// What was found is replaced where it stands, and its paragraph flows on.
#include "dkd/edit/dkfind.h"

#include "corvan2/beginedit.h"
#include "corvan2/vnkpagetext.h"
#include "tests/visual/editedpage.h"

TEST(Find, MatchesOverLinesAndObjectsAreReplaced) {
  EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 10 80 Td (Some paper goes along the old) Tj 0 -12 Td (trail, and the) Tj "
                       "/B 10 Tf ( paper) Tj /F 10 Tf ( trail ends) Tj 0 -12 Td (where the paper ends here.) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"
                       "/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>"));
  DKPage* page = edited.page();
  const auto replace = [&](istrview wanted, istrview by) {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(page, stories), 0);
    const DKPageText text = vnkPageGetText(page);
    std::vector<DKReplacement> replacements;
    for (const DKTextRange& range : dkPageTextFind(text, {istr(wanted)})) replacements.push_back({range, istr(by)});
    DKReplaceCount count;
    EXPECT_EQ(dkPageReplace(page, stories, text, replacements, count), 0);
    EXPECT_EQ(count.left, 0);
    return count.replaced;
  };
  EXPECT_EQ(replace(u"old trail", u"new road"), 1);
  EXPECT_EQ(replace(u"paper trail", u"track"), 1);
  EXPECT_EQ(replace(u"paper", u"long strip of paper"), 2);
  EXPECT_EQ(
      istrtoUTF8(vnkPageGetText(page).text),
      "Some long strip of paper goes along the new road, and the track ends where the long strip of paper ends here.");
  edited.SaveAndReopen(false);
}
