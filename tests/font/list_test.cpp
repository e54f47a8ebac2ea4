// The list of a document's fonts, the names by which it calls them, and the fonts of single objects.
#include <gtest/gtest.h>

#include <set>

#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/font/dkfontaliases.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

// EXPECT instead of ASSERT, because ASSERT needs a function that returns void. After a failure the
// test goes on with whatever is in doc.
std::unique_ptr<DKDoc> open(const PdfBuilder& pdf) {
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  return doc;
}

// The descriptor is given by its object number, so that several fonts can share one, and with it a
// program.
std::string fontDict(std::string_view name, int descriptor) {
  return "<</Type/Font/Subtype/TrueType/BaseFont/" + std::string(name) + "/FontDescriptor " +
         std::to_string(descriptor) + " 0 R/Encoding/WinAnsiEncoding>>";
}

}  // namespace

TEST(FontList, DifferentFontsHaveDifferentNames) {
  PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R/B 6 0 R/C 7 0 R>>");
  // Objects 5 and 7 share descriptor 8 and so program 10; object 6 has descriptor 9 and program
  // 11. All three claim the same name and tag. The streams are no real programs, so the names must
  // be told apart without reading one.
  for (const int descriptor : {8, 9, 8}) pdf.Add(fontDict("ABCDEF+Arial", descriptor));
  for (const char* program : {"10", "11"}) pdf.Add(std::string("<</FontFile2 ") + program + " 0 R>>");
  pdf.AddStream("", "first");
  pdf.AddStream("", "second");
  const auto doc = open(pdf);
  std::vector<std::string> names;
  for (const DKFontListEntry& entry : dkDocGetFontList(doc.get())) {
    names.push_back(entry.name);
    EXPECT_EQ(stripSubsetTag(entry.name), "Arial");
    DKFont* font = dkDocGetFont(doc.get(), DKObj(entry.dict));
    EXPECT_EQ(dkFontGetName(font), entry.name);
    // Two fonts may share this name, and a lookup by it could give either. A name that was made up
    // for one font must lead back to just that font.
    if (entry.name != "ABCDEF+Arial") {
      EXPECT_EQ(dkDocGetFontByName(doc.get(), entry.name), font);
    }
  }
  // std::unique drops equal neighbours only, so the names have to be sorted first. Three entries
  // with two different names leave 2.
  std::sort(names.begin(), names.end());
  ASSERT_EQ(names.size(), 3u);
  EXPECT_EQ(std::unique(names.begin(), names.end()) - names.begin(), 2) << "those that share a program share the name";
  EXPECT_EQ(dkDocGetMatchingFontsArray(doc.get(), "Arial").size(), 3u);
  EXPECT_EQ(dkDocGetMatchingFontsArray(doc.get(), "Arial", DKFontStyle::Bold).size(), 0u);

  const TempFolder folder;
  DKSaveOptions options;
  options.form = DKSaveOptions::Form::Table;  // whose objects can be read
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("out.pdf"), nullptr, options), 0);
  std::string saved;
  ASSERT_EQ(vnkReadFile(folder.file("out.pdf"), saved), 0);
  ASSERT_NE(saved.find("+Arial"), std::string::npos);
  // A subset tag has six letters, which stand right before the plus. The assertion above makes
  // sure that there is something to compare: in compressed objects nothing would be found and the
  // loop would pass without a check.
  for (std::size_t at = saved.find("+Arial"); at != std::string::npos; at = saved.find("+Arial", at + 1))
    EXPECT_EQ(saved.substr(at - 6, 6), "ABCDEF") << "the file keeps its names";
}

TEST(FontList, FontsWithoutNamesGetTheirOwn) {
  PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R/B 6 0 R>>");
  // Objects 5 to 7 are alike and have no BaseFont. The page names two of them; the third comes
  // into the list by hand, after the others have their names, and must not get one of those.
  for (int i = 0; i < 3; ++i) pdf.Add("<</Type/Font/Subtype/Type3/CharProcs<</a 8 0 R>>>>");
  pdf.AddStream("", "0 0 d0");
  const auto doc = open(pdf);
  ASSERT_EQ(dkDocGetFontList(doc.get()).size(), 2u);
  dkDocAddToFontList(doc.get(), dkDocGetObj(doc.get(), dkRefMake(7, 0)).asDict());
  std::set<std::string> names;
  for (const DKFontListEntry& entry : dkDocGetFontList(doc.get())) {
    names.insert(entry.name);
    EXPECT_EQ(dkFontGetName(dkDocGetFont(doc.get(), DKObj(entry.dict))), entry.name);
  }
  EXPECT_EQ(names.size(), 3u);
}

TEST(FontList, NamesFromOtherCodePagesCanBeRead) {
  PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R/B 6 0 R/C 7 0 R/D 8 0 R>>");
  // #CB stands for one byte in a PDF name. The l and r after #82 are second bytes of two-byte
  // characters, not letters. The byte E9 at the end of Caf has no second byte and stays as it is.
  // The last name is a PDF string instead of a name, which is accepted as well.
  for (const char* name : {"/#CB#CE#CC#E5,Bold", "/#82l#82r#20#96#BE#92#A9", "/Caf#E9", "(A String)"})
    pdf.Add("<</Type/Font/Subtype/TrueType/BaseFont" + std::string(name) + ">>");
  const auto doc = open(pdf);
  std::vector<std::string> names;
  for (const DKFontListEntry& entry : dkDocGetFontList(doc.get())) names.push_back(entry.name);
  std::sort(names.begin(), names.end());
  EXPECT_EQ(names, (std::vector<std::string>{"A String", "Caf\xE9", "宋体,Bold", "ＭＳ 明朝"}));
}

TEST(FontAliases, AFileAddsToTheList) {
  EXPECT_EQ(dkECNameLookup("ＭＳ明朝"), "MS-Mincho");
  // The result is empty for a name that is no alias, even if it is the one that aliases lead to.
  EXPECT_EQ(dkECNameLookup("MS-Mincho"), "");
  EXPECT_TRUE(dkECNameIsAlias("ABCDEF+黑体"));
  const TempFolder folder;
  // Blanks after the colon, a carriage return, a line without a colon and a last line without an
  // end must not spoil the entries around them.
  ASSERT_EQ(vnkWriteFile(folder.file("ecnames.txt"), "MyFont:  我的字体\r\nno colon\nOther:别的"), 0);
  {
    // The settings return to their old values where this block ends, so the last check finds the
    // added name gone. As names were looked up before, too, the list can't be one that was read
    // once for good.
    const DKSettingsScope scope;
    dkSettings().cmapFolder = folder.path();
    EXPECT_EQ(dkECNameLookup("我的字体"), "MyFont");
    EXPECT_EQ(dkECNameLookup("别的"), "Other");
    EXPECT_EQ(dkECNameLookup("宋体"), "SimSun");
  }
  EXPECT_EQ(dkECNameLookup("我的字体"), "");
}

TEST(FontList, KnowsTheFontsOfPagesThatComeLater) {
  const auto pageIn = [](const char* name) {
    PdfBuilder pdf = PdfBuilder::Page("BT /A 9 Tf (x) Tj ET", "/Font<</A 5 0 R>>");
    pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/" + std::string(name) + "/Encoding/WinAnsiEncoding>>");
    return open(pdf);
  };
  const auto doc = pageIn("Alpha"), other = pageIn("Zeta");
  // The list is asked for anew at each call. It was made before the pages change, so one that is
  // merely kept from the first call would miss Zeta and still have Alpha in the end.
  const auto names = [&] {
    std::string all;
    for (const DKFontListEntry& entry : dkDocGetFontList(doc.get())) all += entry.name + " ";
    return all;
  };
  EXPECT_EQ(names(), "Alpha ");
  ASSERT_EQ(dkDocInsertPages(doc.get(), 1, other.get(), 0, 0), 0);
  EXPECT_EQ(names(), "Alpha Zeta ");
  ASSERT_EQ(dkDocDeletePages(doc.get(), 0, 0), 0);
  EXPECT_EQ(names(), "Zeta ");
}

TEST(FontList, ObjectsTellWhichCharactersTheyShow) {
  PdfBuilder pdf = PdfBuilder::Page("BT /A 9 Tf (banana) Tj /B 9 Tf (x) Tj ET q BT /A 9 Tf (bcd) Tj ET Q",
                                    "/Font<</A 5 0 R/B 6 0 R>>");
  pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/Zeta/Encoding/WinAnsiEncoding>>");
  pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/Alpha/Encoding/WinAnsiEncoding>>");
  const auto doc = open(pdf);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  std::string found;
  // Starts at the first object and goes on to those after it, also to the text between q and Q.
  // Fonts come sorted by name, not in the order of the page. Codes come once, in the order in
  // which they first appear: banana gives b, a, n, and bcd adds c and d.
  for (const DKFontListEntry& entry : dkFontListRecordVisualFonts(dkPageGetContent(page)->root->first)) {
    found += entry.name + ":";
    for (const DKFontCharUse& use : entry.charUses) found += static_cast<char>(use.code.code);
    found += " ";
  }
  EXPECT_EQ(found, "Alpha:x Zeta:bancd ");
}

TEST(FontList, TextsJoinFontsThatShowTheSame) {
  // F is a second copy of A; G has the same name and other characters.
  PdfBuilder pdf = PdfBuilder::Page("BT /F 9 Tf (AB) Tj /G 9 Tf (AB) Tj ET", "/Font<</A 5 0 R>>");
  pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>");
  pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>");
  pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[65/B/A]>>>>");
  const auto doc = open(pdf);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  const auto font = [&](std::uint32_t number) { return dkDocGetFont(doc.get(), DKObj::Ref(dkRefMake(number, 0))); };
  ASSERT_EQ(dkDocGetFontList(doc.get()).size(), 1u);
  DKDict* fonts = dkDictGetDict(page->resources, DKN.Font);
  // F and G come into the resources after the list was made, but before the content is read for
  // the first time, so the texts find their fonts while the list still has one entry.
  dkDictPut(fonts, dkNameCreate("F"), DKObj::Ref(dkRefMake(6, 0)));
  dkDictPut(fonts, dkNameCreate("G"), DKObj::Ref(dkRefMake(7, 0)));
  DKVisual* first = dkPageGetContent(page)->root->first;
  dkPageRebindFonts(page, first);
  ASSERT_EQ(first->kind, DKVisualKind::Text);
  // Object 6 shows the same as object 5, so its text changes over to 5. In object 7 code 65 is B
  // and 66 is A: the text AB would turn into BA with the other font, so it keeps its own.
  EXPECT_EQ(static_cast<DKText*>(first)->font, font(5));
  EXPECT_EQ(static_cast<DKText*>(first->next)->font, font(7));
  // Object 5 is in the list already and 7 is new, which makes two. Object 6 is no longer used by a
  // text.
  dkDocAddVisualFonts(page, first);
  EXPECT_EQ(dkDocGetFontList(doc.get()).size(), 2u);
}
