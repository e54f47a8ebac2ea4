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

// Asks which letters the fonts of a document lack, what takes their place, and what an audit says
// about copying text. The fixture opens a page with two fonts that are named but not embedded, and
// its tests change the replacements through dkReplaceDictAdd and dkReplaceDictSet. These belong to
// the document, so dkFontAuditNeeds and dkFontFindSubstitute are expected to heed a change at the
// next call. The FontAudit tests build documents of their own.
class FontReplacements : public testing::Test {
 protected:
  void SetUp() override {
    // Skipping here also skips the test body, so the tests can count on DejaVu Sans having the
    // Cyrillic letter.
    if (dkInstalledFontsByName("dejavusans").empty()) GTEST_SKIP() << "DejaVu Sans is not installed";
    // The page takes up objects 1 to 4, so the fonts added next become 5 and 6, as its resources
    // name them.
    PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R/B 6 0 R>>");
    pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/ABCDEF+Unheard-Of/Encoding/WinAnsiEncoding>>");
    pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/ZapfDingbats>>");
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  }
  std::unique_ptr<DKDoc> doc;
};

}  // namespace

TEST_F(FontReplacements, NeedsAreMetByTheFontOrItsReplacement) {
  std::vector<DKFontNeed> needs(4);
  // The letter stands here twice but is expected once in the answer, and neither the space nor the
  // tab counts as missing.
  needs[0] = {.font = "ABCDEF+Unheard-Of", .letters = u"a ЖЖ\uFB01\t"};
  needs[1] = {.font = "ZapfDingbats", .letters = u"Ж"};
  needs[2] = {.font = "DejaVuSans", .letters = u"Ж"};
  needs[3] = {.font = "Wingdings", .letters = u"Ж"};
  EXPECT_TRUE(dkFontAuditNeeds(doc.get(), needs));
  EXPECT_EQ(needs[0].missing, u"Ж") << "the ligature has its letters";
  EXPECT_EQ(needs[1].missing + needs[2].missing + needs[3].missing, u"");
  EXPECT_EQ(doc->changes, 0U);

  // The replacement is named without the subset tag, while the need above carries it: both must
  // mean the same font.
  dkReplaceDictAdd(doc.get(), "Unheard-Of", "ZapfChancery");
  EXPECT_TRUE(dkFontAuditNeeds(doc.get(), needs)) << "that font lacks it too";
  // Adding under the same name again has to displace the earlier choice, or ZapfChancery would
  // still leave the letter missing.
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
  // Taken before anything is chosen, so the last check doesn't depend on which font the machine
  // offers.
  const std::string usual = substitute();
  dkReplaceDictAdd(doc.get(), "ABCDEF+Unheard-Of", "DejaVuSans-Bold");
  // A second entry that starts where the first one ends: following the chain would lead to
  // DejaVuSansMono.
  dkReplaceDictAdd(doc.get(), "DejaVuSans-Bold", "DejaVuSansMono");
  EXPECT_EQ(substitute(), "DejaVuSans-Bold") << "one step only";
  dkReplaceDictSet(doc.get(), {});
  EXPECT_EQ(substitute(), usual);
}

TEST_F(FontReplacements, TakeTheRoadOverATextFile) {
  const TempFolder folder;
  const std::string path = folder.file("subs.txt");
  std::vector<DKFontReplacement> pairs{{"Arial", "Old"}, {"Kept", "Same"}};
  // Line by line: a comment, a pair with blanks to trim, a line to ignore, a name that contains an
  // arrow itself, a font replaced by itself, and a pair without a first name. Two pairs remain,
  // and Arial's takes the place of the old one.
  ASSERT_EQ(
      vnkWriteFile(path, "% a -> b\r\n  Times New Roman  ->\tCarlito \r\nno arrow\nArial->New->er\nSelf -> Self\n ->x"),
      0);
  ASSERT_EQ(dkReplaceDictReadFile(path, pairs), 0);
  const std::vector<DKFontReplacement> expected{{"Arial", "New->er"}, {"Kept", "Same"}, {"Times New Roman", "Carlito"}};
  EXPECT_EQ(pairs, expected);
  EXPECT_TRUE(dkReplaceDictSet(doc.get(), pairs));
  EXPECT_FALSE(dkReplaceDictSet(doc.get(), pairs)) << "nothing is different";
  ASSERT_EQ(dkReplaceDictWriteFile(path, "a.pdf", dkReplaceDictGet(doc.get())), 0);
  // Starts empty, so that it holds just what the written file gives back.
  std::vector<DKFontReplacement> read;
  ASSERT_EQ(dkReplaceDictReadFile(path, read), 0);
  EXPECT_EQ(read, expected);
  EXPECT_NE(dkReplaceDictReadFile(folder.file("none"), read), 0);
}

TEST(FontAudit, TellsOfFontsThatNobodyCanCopyFrom) {
  PdfBuilder pdf = PdfBuilder::Page("", "/Font<</F 5 0 R/G 6 0 R>>");
  pdf.Add("<</Type/Font/Subtype/TrueType/BaseFont/LiberationSans-Regular/Encoding/WinAnsiEncoding>>");
  pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  for (const DKFontAudit& font : dkDocCheckFonts(doc.get(), {})) {
    const bool own = font.name == "LiberationSans-Regular";
    EXPECT_EQ(font.unmapped, own ? 1 : 0) << font.name;
    // Installation is demanded of LiberationSans alone; Helvetica passes either way.
    EXPECT_TRUE(!own || font.installed);
  }
}

// A map that names more codes than the font shows does no harm; two shapes of one letter do.
TEST(FontAudit, SeveralCodesForOneLetterCountWhereTheyAreSeen) {
  const auto isAmbiguous = [](const char* differences) {
    PdfBuilder pdf = PdfBuilder::Page("", "/Font<</F 5 0 R>>");
    pdf.Add(
        "<</Type/Font/Subtype/Type3/FontBBox[0 0 700 700]/FontMatrix[.001 0 0 .001 0 0]/FirstChar 1/LastChar 2/Widths"
        "[700 700]/Encoding<</Differences[1" +
        std::string(differences) +
        "]>>/CharProcs<</a 6 0 R/small 7 0 R>>"
        "/Resources<<>>/ToUnicode 8 0 R>>");
    pdf.AddStream("", "700 0 0 0 700 700 d1 0 0 300 700 re f");
    pdf.AddStream("", "700 0 0 0 700 700 d1 0 0 300 400 re f");
    // Both codes are mapped to the letter A, so the three cases differ in nothing but the shapes
    // behind the codes.
    pdf.AddStream("",
                  "1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfrange <01> <02> [<0041> <0041>] "
                  "endbfrange");
    std::unique_ptr<DKDoc> doc;
    EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
    const std::vector<DKFontAudit> fonts = dkDocCheckFonts(doc.get(), {});
    return fonts.size() == 1 && fonts.front().ambiguous == 1;
  };
  EXPECT_TRUE(isAmbiguous("/a/small"));
  // Code 2 names a glyph without a procedure, so nothing is seen of it; in the next case both
  // codes show the same shape.
  EXPECT_FALSE(isAmbiguous("/a/nothing"));
  EXPECT_FALSE(isAmbiguous("/a/a"));
}
