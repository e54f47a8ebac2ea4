// Which words of a text the spelling check stops at.
#include "corvan2/doc/replace/spelling.h"

#include <gtest/gtest.h>

#include "corvan2/flow/frames/beginedit.h"
#include "dkd/layout/dktlplace.h"
#include "global/vnkspell.h"
#include "tests/corvan2/evenpage.h"
#include "tests/visual/editedpage.h"

TEST(Spelling, OnlyAddressesArePassedOver) {
  VNKSpeller* speller = vnkSpellGet("en_GB");
  if (!speller) GTEST_SKIP() << "hunspell-en-gb is not installed";
  const EditedPage edited(
      PdfBuilder::Page("BT /F 8 Tf 10 150 Td (frend/enmy or not, size=larg, a.wrod@zzz.org, /etc/fstab, {wrods}) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  DKTLStory& story = onlyStory(edited);
  VNKSpelling spelling(*speller);
  istr found;
  // Each search goes on from the end of the last word; without that it would find the same word
  // for ever.
  for (std::uint32_t at = 0; const auto word = spelling.FindNext(story, at, dkTLStoryEnd(story));) {
    found += word->text + u' ';
    at = word->end;
  }
  // The mail address and the path are skipped whole, but a slash, an equals sign or a brace only
  // parts words: "frend/enmy" gives two, and "{wrods}" is stopped at without its braces.
  EXPECT_EQ(istrtoUTF8(found), "frend enmy larg wrods ");
}
