// Fonts that lack letters, and what people choose in their place.
#include <gtest/gtest.h>

#include "dkd/document/dkdoc.h"
#include "dkd/font/dkfontaudit.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkinstalledfonts.h"
#include "dkd/font/dkreplacedict.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

class FontReplacements : public testing::Test {
 protected:
  void SetUp() override {
    if (dkInstalledFontsByName("dejavusans").empty()) GTEST_SKIP() << "DejaVu Sans is not installed";
    PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R/B 6 0 R>>");
    pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/ABCDEF+Unheard-Of/Encoding/WinAnsiEncoding>>");
    pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>");
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  }
  std::unique_ptr<DKDoc> doc;
};

}  // namespace

TEST_F(FontReplacements, NeedsAreMetByTheFontOrItsReplacement) {
  std::vector<DKFontNeed> needs(3);
  needs[0] = {.font = "ABCDEF+Unheard-Of", .letters = u"a ЖЖ\uFB01\t"};
  needs[1] = {.font = "ZapfDingbats", .letters = u"Ж"};
  needs[2] = {.font = "DejaVuSans", .letters = u"Ж"};
  EXPECT_TRUE(dkFontAuditNeeds(doc.get(), needs));
  EXPECT_EQ(needs[0].missing, u"Ж") << "the ligature has its letters";
  EXPECT_EQ(needs[1].missing + needs[2].missing, u"");
  EXPECT_EQ(doc->changes, 0U);

  dkReplaceDictAdd(doc.get(), "Unheard-Of", "ZapfChancery");
  EXPECT_TRUE(dkFontAuditNeeds(doc.get(), needs)) << "that font lacks it too";
  for (const std::string_view by : {std::string_view("DejaVuSans"), kDKReplaceIgnore}) {
    dkReplaceDictAdd(doc.get(), "Unheard-Of", by);
    EXPECT_FALSE(dkFontAuditNeeds(doc.get(), needs)) << by;
  }
}

TEST_F(FontReplacements, ChosenFontGetsTheNextMissingLetter) {
  DKFont* font = dkDocGetFontByName(doc.get(), "Unheard-Of");
  const auto substitute = [&] {
    return std::string(stripSubsetTag(dkFontFindSubstitute(doc.get(), font, U'Ж')->baseFont()->view()));
  };
  const std::string usual = substitute();
  dkReplaceDictAdd(doc.get(), "ABCDEF+Unheard-Of", "DejaVuSans-Bold");
  dkReplaceDictAdd(doc.get(), "DejaVuSans-Bold", "DejaVuSansMono");
  EXPECT_EQ(substitute(), "DejaVuSans-Bold") << "one step only";
  dkReplaceDictSet(doc.get(), {});
  EXPECT_EQ(substitute(), usual);
}

TEST_F(FontReplacements, TakeTheRoadOverATextFile) {
  const TempFolder folder;
  const std::string path = folder.file("subs.txt");
  std::vector<DKFontReplacement> pairs{{"Arial", "Old"}, {"Kept", "Same"}};
  ASSERT_EQ(
      vnkWriteFile(path, "% a -> b\r\n  Times New Roman  ->\tCarlito \r\nno arrow\nArial->New->er\nSelf -> Self\n ->x"),
      0);
  ASSERT_EQ(dkReplaceDictReadFile(path, pairs), 0);
  const std::vector<DKFontReplacement> expected{{"Arial", "New->er"}, {"Kept", "Same"}, {"Times New Roman", "Carlito"}};
  EXPECT_EQ(pairs, expected);
  EXPECT_TRUE(dkReplaceDictSet(doc.get(), pairs));
  EXPECT_FALSE(dkReplaceDictSet(doc.get(), pairs)) << "nothing is different";
  ASSERT_EQ(dkReplaceDictWriteFile(path, "a.pdf", dkReplaceDictGet(doc.get())), 0);
  std::vector<DKFontReplacement> read;
  ASSERT_EQ(dkReplaceDictReadFile(path, read), 0);
  EXPECT_EQ(read, expected);
  EXPECT_NE(dkReplaceDictReadFile(folder.file("none"), read), 0);
}
