// Typing with the fonts of a document: codes for characters, and fonts that are given more of them.
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>

#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/font/dkfontalike.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontencoding.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontremap.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

// Programs that the tests embed, and to which they compare glyphs and widths.
constexpr char kType1[] = "/usr/share/fonts/type1/urw-base35/NimbusRoman-Regular.t1";
constexpr char kTrueType[] = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";

// A page whose font F is object 5.
std::unique_ptr<DKDoc> open(const std::vector<std::string>& objects, const std::string& program = {}) {
  // The page uses the numbers up to 4, so the objects become 5, 6 and so on in their order, and
  // the program comes last. With two objects it is 7, and the descriptor has to name that number
  // in FontFile or FontFile2.
  PdfBuilder pdf = PdfBuilder::Page("BT /F 20 Tf 10 10 Td (A) Tj ET", "/Font<</F 5 0 R>>");
  for (const std::string& object : objects) pdf.Add(object);
  if (!program.empty()) pdf.AddStream("", readWholeFile(program));
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  return doc;
}

DKFont* fontOf(DKDoc* doc) {
  return dkDocGetFont(doc, dkDictGet(dkDictGetDict(dkDocGetPage(doc, 0)->resources, DKN.Font), dkNameCreate("F")));
}

istr read(const DKFont* font, std::string_view bytes) {
  istr text;
  for (std::size_t at = 0; at < bytes.size();) {
    // Next moves at behind the code that it returns. A code can add several characters to the text
    // or none, so the two lengths need not agree.
    const DKFontChar c = font->Next(bytes, at);
    text += font->Unicode(c.code, c.length);
  }
  return text;
}

// Callers create the folder before their documents, so that it outlives them.
std::unique_ptr<DKDoc> saveAndOpen(DKDoc* doc, const TempFolder& folder) {
  std::unique_ptr<DKDoc> again;
  EXPECT_EQ(dkDocSave(doc, folder.file("saved.pdf")), 0);
  EXPECT_EQ(dkDocOpen(folder.file("saved.pdf"), {}, again), 0);
  return again;
}

}  // namespace

TEST(FontCodes, CharactersFindTheirCodes) {
  const auto doc = open({"<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>"});
  DKFont* font = fontOf(doc.get());
  istr missing;
  // The no-break space falls back to the plain one. The literal is split because the e would
  // otherwise be a further hex digit of DF.
  EXPECT_EQ(dkFontTextToString(font, u"Grüße – 5 €\u00A0", &missing),
            "Gr\xFC\xDF"
            "e \x96 5 \x80 ");
  EXPECT_EQ(missing, u"");
  // A character without a code is left out of the bytes and listed once, however often it occurs,
  // in the order of its first appearance.
  EXPECT_EQ(dkFontTextToString(font, u"aжbжЯ", &missing), "ab");
  EXPECT_EQ(missing, u"жЯ");
  EXPECT_FALSE(dkFontCheckChar(font, 0x4E00));
}

TEST(FontCodes, AToUnicodeMapIsReadBackwards) {
  const auto doc = open({"<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding/ToUnicode 6 0 R>>",
                         "<</Length 96>>\nstream\n3 beginbfchar <41> <0416> <42> <00660069> <43> <0020> endbfchar"
                         "                                                \nendstream"});
  DKFont* font = fontOf(doc.get());
  // Ж is found at 41 through the map. The ligature U+FB01 matches the two letters f and i of code
  // 42. Z isn't in the map and keeps the code of the encoding. The map gives a space at 43 as
  // well, but 20 is taken.
  EXPECT_EQ(dkFontTextToString(font, u"Ж\uFB01Z "), "ABZ ") << "the usual code of a space is preferred";
  EXPECT_FALSE(dkFontCheckChar(font, 'A')) << "its code shows another character";
}

TEST(FontCodes, AToUnicodeMapMaySayNothingAtAll) {
  // The map sends both of its codes to U+0000, which must not count as text. The character of code
  // 61 has to come from elsewhere.
  const auto doc =
      open({"<</Type/Font/Subtype/TrueType/BaseFont/X/ToUnicode 6 0 R/FontDescriptor 7 0 R>>",
            "<</Length 60>>\nstream\n2 beginbfchar <0000> <0000> <0001> <0000> endbfchar            \nendstream",
            "<</Type/FontDescriptor/FontName/X/Flags 4/FontFile2 8 0 R>>"},
           kTrueType);
  EXPECT_EQ(fontOf(doc.get())->Unicode('a', 1), u"a");
}

TEST(FontCodes, SignsOfThePrivateAreaCanTakeTwoUnits) {
  // The map gives U+F024, a place of the private area that has a meaning just in this font. The
  // sign it stands for lies above U+FFFF and so takes a surrogate pair.
  const auto doc = open({"<</Type/Font/Subtype/Type1/BaseFont/Wingdings/ToUnicode 6 0 R>>",
                         "<</Length 36>>\nstream\n1 beginbfchar <24> <F024> endbfchar \nendstream"});
  EXPECT_EQ(fontOf(doc.get())->Unicode(0x24, 1), u"👓");
}

TEST(FontCodes, SignsOfWingdingsThatNothingNamesAreBullets) {
  // With Identity-H and an identity map from CIDs to glyphs, a code is the number of a glyph, so
  // the caller can ask for any glyph of the program.
  const auto textOf = [](const std::string& name, std::uint32_t code) {
    const auto doc =
        open({"<</Type/Font/Subtype/Type0/BaseFont/" + name + "/Encoding/Identity-H/DescendantFonts[6 0 R]>>",
              "<</Type/Font/Subtype/CIDFontType2/BaseFont/X/CIDToGIDMap/Identity/FontDescriptor 7 0 R>>",
              "<</Type/FontDescriptor/FontName/X/Flags 4/FontFile2 8 0 R>>"},
             kTrueType);
    return fontOf(doc.get())->Unicode(code, 2);
  };
  // Looks in steps of 97 for a glyph that has no text under a neutral font name. The same glyph
  // then shows what the name Wingdings changes, even with the prefix of a subset before it and a
  // style behind it.
  std::uint32_t nameless = 1;
  while (nameless < 10000 && !textOf("X", nameless).empty()) nameless += 97;
  EXPECT_EQ(textOf("ABCDEF+Wingdings-Regular", nameless), u"●");
  // Glyph 0 stands for missing characters, so it isn't made a bullet.
  EXPECT_EQ(textOf("ABCDEF+Wingdings-Regular", 0), u"");
}

// A map may call both glyph 0, which is a box, and glyph 3 a blank. Of a blank that neither it nor the widths name the
// program has a part, but files would leave the room of a wide letter for it.
TEST(FontCodes, ABlankThatShowsABoxOrHasNoWidthIsNone) {
  // The code found is the number of the glyph, as both maps are identities. That tells whether 0
  // or 3 was chosen.
  const auto findBlank = [](const std::string& map) {
    const auto doc =
        open({"<</Type/Font/Subtype/Type0/BaseFont/X/Encoding/Identity-H/DescendantFonts[6 0 R]/ToUnicode 8 0 R>>",
              "<</Type/Font/Subtype/CIDFontType2/BaseFont/X/CIDToGIDMap/Identity/DW 600/FontDescriptor 7 0 R>>",
              "<</Type/FontDescriptor/FontName/X/Flags 4/FontFile2 9 0 R>>",
              "<</Length " + std::to_string(map.size()) + ">>\nstream\n" + map + "\nendstream"},
             kTrueType);
    const auto code = dkFontGetGlyphIndex(fontOf(doc.get()), U' ');
    return code ? std::optional(code->code) : std::nullopt;
  };
  // The map lists glyph 0 first, so taking the first match would give the box.
  EXPECT_EQ(findBlank("2 beginbfchar <0000> <0020> <0003> <0020> endbfchar"), 3U);
  EXPECT_EQ(findBlank("1 beginbfchar <0024> <0041> endbfchar"), std::nullopt);
}

// Its encoding names all letters of Western Europe. Other programs show nothing for those without a width.
TEST(FontCodes, LettersWithoutAWidthAreNoneOfASubset) {
  if (!std::filesystem::exists(kType1)) GTEST_SKIP() << kType1 << " is not installed";
  // WinAnsiEncoding has a t at 116 as well, but the widths cover just code 1. So the code from
  // Differences must win over the usual one.
  const auto doc = open({"<</Type/Font/Subtype/Type1/BaseFont/ABCDEF+X/FirstChar 1/LastChar 1/Widths[278]"
                         "/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[1/t]>>/FontDescriptor 6 0 R>>",
                         "<</Type/FontDescriptor/FontName/X/Flags 4/FontFile 7 0 R/MissingWidth 278>>"},
                        kType1);
  const auto code = dkFontGetGlyphIndex(fontOf(doc.get()), U't');
  ASSERT_TRUE(code);
  EXPECT_EQ(code->code, 1U);
}

TEST(FontCodes, CollectionsOfEastAsianFontsHaveTheirCodes) {
  if (!std::filesystem::exists("/usr/share/poppler/cMap")) GTEST_SKIP() << "poppler-data is not installed";
  // The widths cover the CIDs 231 to 300. A has 264 and lies within them, while z has 321 and
  // would get the default width.
  const auto doc =
      open({"<</Type/Font/Subtype/Type0/BaseFont/Ryumin-Light/Encoding/90ms-RKSJ-H/DescendantFonts[6 0 R]>>",
            "<</Type/Font/Subtype/CIDFontType0/BaseFont/Ryumin-Light"
            "/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)/Supplement 2>>/W[231 300 500]>>"});
  EXPECT_EQ(dkFontTextToString(fontOf(doc.get()), u"A亜z"), "A\x88\x9F") << "z would be as wide as an ideograph";
}

TEST(FontCodes, CollectionsTellWhatPeopleRead) {
  if (!std::filesystem::exists("/usr/share/poppler/cMap")) GTEST_SKIP() << "poppler-data is not installed";
  // The vertical map leads to another form of the bracket, yet the text must be the ordinary
  // character. In the last case three codes of two bytes give five characters, so one CID can
  // stand for more than one of them.
  const struct {
    const char *ordering, *encoding;
    std::string_view bytes;
    istrview text;
  } cases[] = {
      {"GB1", "GBK-EUC-H", "A 123", u"A 123"},
      {"GB1", "GBK-EUC-V", "\xA3\xA8", u"（"},  // which has another form there
      {"Japan1", "90ms-RKSJ-H", "C_D-1`", u"C_D-1`"},
      {"Japan1", "Identity-H", {"\x29\x1D\x28\x7D\x27\x98", 6}, u"21あ十一"},
  };
  for (const auto& each : cases) {
    const auto doc = open({"<</Type/Font/Subtype/Type0/BaseFont/Some/DescendantFonts[6 0 R]/Encoding/" +
                               std::string(each.encoding) + ">>",
                           "<</Type/Font/Subtype/CIDFontType0/BaseFont/Some/CIDSystemInfo<</Registry(Adobe)/Ordering(" +
                               std::string(each.ordering) + ")/Supplement 2>>>>"});
    EXPECT_EQ(read(fontOf(doc.get()), each.bytes), each.text) << each.encoding;
  }
}

// Others replace a missing font in their own way: what its codes show is not for new text.
TEST(FontCodes, GlyphNumbersOfMissingFontsAreNoCodesForTyping) {
  // The font isn't embedded, so its codes are glyph numbers of an Arial that the document doesn't
  // have.
  const auto doc = open(
      {"<</Type/Font/Subtype/Type0/BaseFont/Arial/Encoding/Identity-H/DescendantFonts[<</Type/Font"
       "/Subtype/CIDFontType2/BaseFont/Arial/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)>>/W[0 500 600]>>]>>"});
  DKFont* font = fontOf(doc.get());
  // The codes lie 29 below ASCII: 0x35 + 29 = 82 is R and 0x28 + 29 = 69 is E. Reading them so is
  // allowed, but typing with them isn't, so both letters are missing below.
  EXPECT_EQ(read(font, {"\0\x35\0\x28", 4}), u"RE");
  istr missing;
  dkFontTextToString(font, u"R E", &missing);
  EXPECT_EQ(missing, u"RE");
}

// The names of the glyphs are their numbers in the whole font, of which this is a subset.
TEST(FontEncoding, TheMapOfTextsLeadsToGlyphsWhoseNamesSayNothing) {
  const auto doc = open({"<</Type/Font/Subtype/TrueType/BaseFont/X/ToUnicode 7 0 R/FontDescriptor 6 0 R"
                         "/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[65/g5167]>>>>",
                         "<</Type/FontDescriptor/FontName/X/Flags 32/FontFile2 8 0 R>>",
                         "<</Length 40>>\nstream\n1 beginbfchar <41> <042F> endbfchar      \nendstream"},
                        kTrueType);
  DKFont* font = fontOf(doc.get());
  ASSERT_TRUE(font->embedded());
  // The name g5167 leads nowhere, so the glyph is looked up by the character that the map gives
  // for 41. B isn't in the map and goes by the name in its encoding.
  EXPECT_EQ(font->Glyph('A', 1).glyph, font->face()->GlyphByUnicode(U'Я'));
  EXPECT_EQ(font->Glyph('B', 1).glyph, font->face()->GlyphByUnicode('B'));
}

// Fonts of signs have codes of their own, which their maps repeat.
TEST(FontEncoding, BulletsAreKnownByTheirShape) {
  // The map gives the four codes U+F0B7 to U+F0BA, whatever their names say.
  const auto doc =
      open({"<</Type/Font/Subtype/TrueType/BaseFont/X/ToUnicode 7 0 R/FontDescriptor 6 0 R"
            "/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[65/bullet/heart/colon/period]>>>>",
            "<</Type/FontDescriptor/FontName/X/Flags 32/FontFile2 8 0 R>>",
            "<</Length 58>>\nstream\n1 beginbfrange <41> <44> <F0B7> endbfrange                   \nendstream"},
           kTrueType);
  // The first code becomes a real bullet. The others keep their private characters, as the names
  // heart, colon and period aren't trusted against the map.
  EXPECT_EQ(read(fontOf(doc.get()), "ABCD"), u"\u2022\uF0B8\uF0B9\uF0BA");
}

TEST(FontEncoding, CMapsBuildOnOthers) {
  // The base becomes object 6 and the map that builds on it object 7.
  const std::string base = "<</Length 43>>\nstream\n<00> <FF> endcodespacerange <41> 7 endcidchar\nendstream";
  const auto doc = open(
      {"<</Type/Font/Subtype/Type0/BaseFont/X/Encoding 7 0 R/DescendantFonts[<</Type/Font/Subtype/CIDFontType0>>]>>",
       base, "<</UseCMap 6 0 R/Length 17>>\nstream\n<42> 9 endcidchar\nendstream"});
  const DKCMap* map = fontOf(doc.get())->encoding();
  // A is mapped by the base alone and B by the map itself. The second one declares no code space,
  // so it relies on the base for codes of one byte too.
  EXPECT_EQ(map->Cid('A', 1), 7u);
  EXPECT_EQ(map->Cid('B', 1), 9u);
}

TEST(ToUnicode, ProgramsReadBack) {
  // Covers a text of two letters, a surrogate pair, and codes on both sides of a change of the
  // high byte.
  DKCodeTexts texts = {{0x20, u" "}, {0xFE, u"ab"}, {0xFF, u"\U0001F600"}, {0x100, u"ö"}};
  for (std::uint32_t code = 0x2F0; code < 0x4F0; ++code) texts[code] = istr(1, static_cast<ichar>(code + 5));
  // Here the texts count down while the codes count up, so they can't be written as a range with
  // one starting text.
  for (std::uint32_t code = 0x1000; code < 0x1200; ++code) texts[code] = istr(1, static_cast<ichar>(0x9000 - code));
  const std::string program = dkToUnicodeProgram("A B/(C", texts, 2);
  DKCMap map;
  map.Parse(program);
  DKCodeTexts found;
  map.ForEachText(100000, [&](std::uint32_t code, const istr& text) { found.emplace(code, text); });
  EXPECT_EQ(found, texts);
  // A blank, a slash or a bracket would end the name early, so each becomes a dash.
  EXPECT_NE(program.find("/CMapName /A-B--C-UCS def"), std::string::npos);
  // A block of a CMap may hold 100 entries at most, so longer lists have to be split.
  EXPECT_EQ(program.find("101 begin"), std::string::npos);
  EXPECT_LT(program.size(), 16000u) << "rows of codes are written as ranges";
}

TEST(ToUnicode, NewTextsJoinTheOldOnes) {
  const TempFolder folder;
  const auto doc = open({"<</Type/Font/Subtype/Type1/BaseFont/Helvetica/ToUnicode 6 0 R>>",
                         "<</Length 46>>\nstream\n2 beginbfchar <41> <0042> <43> <0044> endbfchar\nendstream"});
  // 41 has a text already, which is replaced. 45 is new, and 43 isn't mentioned and keeps its D.
  dkFontWriteToUnicode(fontOf(doc.get()), {{0x41, u"ſt"}, {0x45, u"Ω"}});
  EXPECT_EQ(read(fontOf(doc.get()), "ACE"), u"ſtDΩ");
  const auto again = saveAndOpen(doc.get(), folder);
  EXPECT_EQ(read(fontOf(again.get()), "ACE"), u"ſtDΩ");
}

TEST(FontExtend, SimpleFontGetsCodesByName) {
  if (!std::filesystem::exists(kType1)) GTEST_SKIP() << kType1 << " is not installed";
  const TempFolder folder;
  // Just the codes 65 and 66 have names and widths, though the embedded program holds many more
  // glyphs.
  const auto doc = open({"<</Type/Font/Subtype/Type1/BaseFont/X/FirstChar 65/LastChar 66/Widths[722 667]"
                         "/Encoding<</Differences[65/A/B]>>/FontDescriptor 6 0 R>>",
                         "<</Type/FontDescriptor/FontName/X/Flags 4/FontFile 7 0 R>>"},
                        kType1);
  DKFont* font = fontOf(doc.get());
  ASSERT_TRUE(font->embedded());
  // The result lists what could not be added. B has a code already, Ä and Ł get new ones from the
  // program, and the ideograph isn't in it.
  EXPECT_EQ(dkFontAddCharacters(font, u"BÄŁ漢"), u"漢");
  const auto again = saveAndOpen(doc.get(), folder);
  // The document in memory and the one read from disk have to agree, so both go through the same
  // checks.
  for (DKDoc* each : {doc.get(), again.get()}) {
    DKFont* now = fontOf(each);
    istr missing;
    const std::string bytes = dkFontTextToString(now, u"ABÄŁ", &missing);
    EXPECT_EQ(missing, u"");
    EXPECT_EQ(read(now, bytes), u"ABÄŁ");
    // The old codes must stay as they are, since the text of the page uses them.
    EXPECT_EQ(bytes.substr(0, 2), "AB");
    for (std::size_t at = 0; at < bytes.size();) {
      const DKFontChar c = now->Next(bytes, at);
      const DKFontGlyph glyph = now->Glyph(c.code, c.length);
      // The widths written for new codes have to match the program, or letters would be placed
      // apart from where they are drawn.
      EXPECT_NEAR(c.width, glyph.face->Advance(glyph.glyph), 0.001);
    }
  }
}

TEST(FontExtend, CompositeFontGetsNewCids) {
  if (!std::filesystem::exists(kTrueType)) GTEST_SKIP() << kTrueType << " is not installed";
  const auto face = DKFontFace::FromFile(kTrueType);
  const unsigned a = face->GlyphByUnicode('A');
  char map[200];
  // With the numbers of glyphs as CIDs, where A's code says that it stands for another character; and with a map.
  std::snprintf(map, sizeof map, "1 beginbfchar <%04X> <0391> endbfchar", a);
  // Without the map a CID is a glyph number. With it, the four bytes of object 8 name glyphs for
  // CIDs 0 and 1 alone, so A can't be reached by any old code.
  for (const bool mapped : {false, true}) {
    const TempFolder folder;
    const auto doc =
        open({"<</Type/Font/Subtype/Type0/BaseFont/X/Encoding/Identity-H/DescendantFonts[6 0 R]/ToUnicode 9 0 R>>",
              "<</Type/Font/Subtype/CIDFontType2/BaseFont/X/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)"
              "/Supplement 0>>/FontDescriptor 7 0 R/W[0 9999 123]" +
                  std::string(mapped ? "/CIDToGIDMap 8 0 R>>" : ">>"),
              "<</Type/FontDescriptor/FontName/X/Flags 4/FontFile2 10 0 R>>", "<</Length 4>>\nstream\nabcd\nendstream",
              "<</Length " + std::to_string(std::strlen(map)) + ">>\nstream\n" + map + "\nendstream"},
             kTrueType);
    DKFont* font = fontOf(doc.get());
    ASSERT_TRUE(font->embedded());
    // U+10FFFE is no character and comes back as missing, which must not keep the other two from
    // being added.
    EXPECT_EQ(dkFontAddCharacters(font, u"Aя\U0010FFFE"), u"\U0010FFFE");
    const auto again = saveAndOpen(doc.get(), folder);
    for (DKDoc* each : {doc.get(), again.get()}) {
      DKFont* now = fontOf(each);
      const std::string bytes = dkFontTextToString(now, u"Aя");
      ASSERT_EQ(bytes.size(), 4u);
      EXPECT_EQ(read(now, bytes), u"Aя");
      std::size_t at = 0;
      const DKFontChar c = now->Next(bytes, at);
      // The glyph is that of A even though its old code reads as a Greek Alpha. So a new CID was
      // made that leads to the same glyph.
      EXPECT_EQ(now->Glyph(c.code, c.length).glyph, a);
      EXPECT_NEAR(c.width, face->Advance(a), 0.001);
      at = 0;
      // The W array gives 123 to all CIDs up to 9999. New CIDs need widths of their own, while CID
      // 1 keeps 123 / 1000.
      EXPECT_NEAR(now->Next({"\0\x01", 2}, at).width, 0.123, 1e-9) << "other widths stay";
    }
  }
}

// The whole program may be there, while widths and texts are told only of what the file shows.
TEST(FontExtend, LettersOfASubsetGetWidthsAndTexts) {
  const auto face = DKFontFace::FromFile(kTrueType);
  const std::string a = std::to_string(face->GlyphByUnicode('A')), b = std::to_string(face->GlyphByUnicode('B'));
  // B has a width but no text in the map, and C has neither. Without a new entry C would be 215
  // wide, from DW.
  const auto doc = open(
      {"<</Type/Font/Subtype/Type0/BaseFont/X/Encoding/Identity-H/DescendantFonts[6 0 R]/ToUnicode 8 0 R>>",
       "<</Type/Font/Subtype/CIDFontType2/BaseFont/X/FontDescriptor 7 0 R/DW 215/W[" + a + "[684] " + b + "[686]]>>",
       "<</Type/FontDescriptor/FontName/X/Flags 4/FontFile2 9 0 R>>",
       "<</Length 40>>\nstream\n1 beginbfchar <0001> <0078> endbfchar    \nendstream"},
      kTrueType);
  ASSERT_EQ(dkFontAddCharacters(fontOf(doc.get()), u"BC"), u"");
  const DKFont* font = fontOf(doc.get());
  const std::string bytes = dkFontTextToString(fontOf(doc.get()), u"BC");
  for (std::size_t at = 0, i = 0; at < bytes.size(); ++i) {
    const DKFontChar c = font->Next(bytes, at);
    EXPECT_NEAR(c.width, face->Advance(face->GlyphByUnicode(U"BC"[i])), 0.001);
    // Asks the map itself. Font::Unicode could find the letter by other means and hide a missing
    // entry.
    EXPECT_EQ(font->toUnicode().Unicode(c.code), istr(1, u"BC"[i])) << "other programs look nowhere else";
  }
}

// Printer drivers number the letters of a subset as they come, and only the encoding says which they are.
// Browsers leave out all widths and place each letter by itself.
TEST(FontExtend, LettersThatTheFileHasAtTheDefaultWidthKeepIt) {
  const auto face = DKFontFace::FromFile(kTrueType);
  const unsigned a = face->GlyphByUnicode('A');
  char map[60];
  std::snprintf(map, sizeof map, "1 beginbfchar <%04X> <0041> endbfchar", a);
  // W covers CID 0 alone and there is no DW, so all others have the default width of 1000. A is in
  // the map and thus in use at that width.
  const auto doc =
      open({"<</Type/Font/Subtype/Type0/BaseFont/X/Encoding/Identity-H/DescendantFonts[6 0 R]/ToUnicode 8 0 R>>",
            "<</Type/Font/Subtype/CIDFontType2/BaseFont/X/FontDescriptor 7 0 R/W[0[600]]>>",
            "<</Type/FontDescriptor/FontName/X/Flags 4/FontFile2 9 0 R>>",
            "<</Length " + std::to_string(std::strlen(map)) + ">>\nstream\n" + map + "\nendstream"},
           kTrueType);
  ASSERT_EQ(dkFontAddCharacters(fontOf(doc.get()), u"A"), u"");
  const DKFont* font = fontOf(doc.get());
  std::string old;
  // The code that the page would use for A already: its glyph number in two bytes.
  dkFontAppendCode(old, {a, 2});
  std::size_t at = 0;
  // 1000 thousandths. Changing the width of this code would move text that is there.
  EXPECT_NEAR(font->Next(old, at).width, 1, 1e-9);
  const std::string typed = dkFontTextToString(fontOf(doc.get()), u"A");
  at = 0;
  const DKFontChar c = font->Next(typed, at);
  EXPECT_NEAR(c.width, face->Advance(a), 0.001);
  // The typed A shows the same glyph as the old code, but at its true width, so one glyph has two
  // codes now.
  EXPECT_EQ(fontOf(doc.get())->Glyph(c.code, c.length).glyph, a);
}

TEST(SymbolicFont, TableHasTheCodesOfTheFont) {
  const TempFolder folder;
  std::string program = readWholeFile(kTrueType);
  const auto face = DKFontFace::FromFile(kTrueType);
  const unsigned v = face->GlyphByUnicode('V');
  // The table made below has one byte for each glyph, so the number has to fit into it.
  ASSERT_TRUE(v > 0 && v < 256);
  // One table of bytes in place of all others: 1 is a "V", and 66, a "B" in other fonts, is nothing to be used.
  const std::size_t entry = program.find("cmap") + 8;
  std::size_t table = 0;
  // In the list of tables the offset stands 8 bytes behind the start of the name, highest byte
  // first.
  for (std::size_t i = 0; i < 4; ++i) table = table << 8 | static_cast<std::uint8_t>(program[entry + i]);
  // The head of the character tables: version 0, one table, platform 1, encoding 0, at offset 12.
  // Then the table itself: format 0, length 262, language 0. 256 bytes for the glyphs follow.
  std::string own("\0\0\0\1\0\1\0\0\0\0\0\14\0\0\1\6\0\0", 18);
  own.resize(own.size() + 256);
  own[18 + 1] = static_cast<char>(v);
  own[18 + 66] = static_cast<char>(face->GlyphByUnicode('x'));
  // As many bytes are replaced as are put in, so the other tables stay at their offsets.
  program.replace(table, own.size(), own);
  folder.write("own.ttf", program);
  const auto doc = open({"<</Type/Font/Subtype/TrueType/BaseFont/X/FontDescriptor 6 0 R"
                         "/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[1/B/A]>>>>",
                         "<</Type/FontDescriptor/FontName/X/Flags 4/FontFile2 7 0 R>>"},
                        folder.file("own.ttf"));
  DKFont* font = fontOf(doc.get());
  // Differences calls code 1 a B, but the table of the font has a V for it, and the table wins.
  // Looking up B as 66 in that table would show an x.
  EXPECT_EQ(font->Glyph(1, 1).glyph, v);
  EXPECT_EQ(font->Glyph(2, 1).glyph, face->GlyphByUnicode('A')) << "by its name, as the table doesn't know the code";
}

TEST(TrueTypeFont, IsAlikeWhereAllTablesLeadToTheSameLetter) {
  const TempFolder folder;
  std::string program = readWholeFile(kTrueType);
  // Numbers in these programs have their highest byte first.
  const auto number = [&](std::size_t at, std::size_t bytes) {
    std::size_t value = 0;
    for (std::size_t i = 0; i < bytes; ++i) value = value << 8 | static_cast<std::uint8_t>(program[at + i]);
    return value;
  };
  const auto isAlike = [&](const std::string& encoding) {
    // Writes the program in its present state, so the changes made below add up from call to call.
    folder.write("own.ttf", program);
    const auto doc = open({"<</Type/Font/Subtype/TrueType/BaseFont/X/FontDescriptor 6 0 R" + encoding + ">>",
                           "<</Type/FontDescriptor/FontName/X/Flags 32/FontFile2 7 0 R>>"},
                          folder.file("own.ttf"));
    return dkFontIsAlike(*fontOf(doc.get()));
  };
  const std::string own = "/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[65/A]>>";
  EXPECT_TRUE(isAlike(own));
  // In the table for the Mac a 1 becomes a 9.
  const std::size_t tables = number(program.find("cmap") + 8, 4);
  // Behind a head of 4 bytes each entry takes 8: platform, encoding and offset. The loop looks for
  // platform 1, the Mac.
  std::size_t entry = tables + 4;
  while (number(entry, 2) != 1) entry += 8;
  // This table has a head of 10 bytes that ends with the first code and the number of codes. Two
  // bytes for each glyph follow.
  const std::size_t glyphs = tables + number(entry + 4, 4) + 10, first = number(glyphs - 4, 2);
  // Copies the glyph of 9 over that of 1, so the tables disagree about one single character.
  program.replace(glyphs + 2 * ('1' - first), 2, program, glyphs + 2 * ('9' - first), 2);
  EXPECT_FALSE(isAlike(own));
  EXPECT_TRUE(isAlike("/Encoding/WinAnsiEncoding")) << "all begin with the table for Windows";
  // The same in the first table, which is for any system, and none for the Mac.
  ASSERT_EQ(number(tables + 4, 4), 3u);
  // The first entry now leads to the spoilt table, since its offset stands at tables + 8.
  program.replace(tables + 8, 4, program, entry + 4, 4);
  // Changes the encoding of the Mac entry to one that isn't the usual 0, so just the first entry
  // leads to the difference.
  program[entry + 3] = 9;
  EXPECT_FALSE(isAlike(own));
}

TEST(TrueTypeFont, IsFoundAlikeOnlyByTablesThatAllProgramsKnow) {
  const TempFolder folder;
  std::string program = readWholeFile(kTrueType);
  const auto showsAlike = [&] {
    folder.write("own.ttf", program);
    const auto doc = open({"<</Type/Font/Subtype/TrueType/BaseFont/X/FontDescriptor 6 0 R>>",
                           "<</Type/FontDescriptor/FontName/X/Flags 4/FontFile2 7 0 R>>"},
                          folder.file("own.ttf"));
    return dkFontShowsAlike(*fontOf(doc.get()), 'A', 1);
  };
  EXPECT_TRUE(showsAlike());
  // The step through an unsigned byte matters: where char is signed, a value from 0x80 on would be
  // negative and spoil the offset.
  const auto byte = [&](std::size_t at) { return static_cast<std::size_t>(static_cast<std::uint8_t>(program[at])); };
  const std::size_t entry = program.find("cmap") + 8;
  const std::size_t tables = byte(entry) << 24 | byte(entry + 1) << 16 | byte(entry + 2) << 8 | byte(entry + 3);
  // tables + 3 is the low byte of the number of entries. The low byte of the encoding is set in
  // each, so no table of a kind that is generally known remains, though the glyphs are all still
  // there.
  for (std::size_t i = 0; i < byte(tables + 3); ++i) program[tables + 4 + 8 * i + 3] = 10;  // the kind of characters
  EXPECT_FALSE(showsAlike());
}

TEST(TrueTypeFont, IsAlikeOnlyAsAWhole) {
  const TempFolder folder;
  const std::string whole = readWholeFile(kTrueType);
  const auto isAlike = [&](const std::string& program, const std::string& kind) {
    folder.write("own.ttf", program);
    const auto doc =
        open({"<</Type/Font/Subtype/" + kind + "/BaseFont/X/Encoding/WinAnsiEncoding/FontDescriptor 6 0 R>>",
              "<</Type/FontDescriptor/FontName/X/Flags 32/FontFile2 7 0 R>>"},
             folder.file("own.ttf"));
    return dkFontIsAlike(*fontOf(doc.get()));
  };
  EXPECT_TRUE(isAlike(whole, "TrueType"));
  // The same sound program under another kind of font isn't alike.
  EXPECT_FALSE(isAlike(whole, "Type1"));
  // Cuts 400 bytes from the end, so the list of tables promises more than there is.
  EXPECT_FALSE(isAlike(whole.substr(0, whole.size() - 400), "TrueType"));
  // The first four bytes tell what kind of program it is.
  EXPECT_FALSE(isAlike("abcd" + whole.substr(4), "TrueType"));
  std::string twice = whole;  // the second table has the name of the first
  // The list starts at 12 and has 16 bytes for each table, so the second name stands at 28.
  EXPECT_FALSE(isAlike(twice.replace(28, 4, whole, 12, 4), "TrueType"));
}

TEST(MissingFont, ShowsAlikeWhatAllProgramsKnow) {
  // 256 widths of 9 thousandths, too narrow for any letter.
  std::string narrow = "Helvetica/FirstChar 0/LastChar 255/Widths[";
  for (int i = 0; i < 256; ++i) narrow += "9 ";
  narrow += ']';
  // Each string is the base name and whatever follows it in the dictionary. Just code 65 is asked
  // for, so Differences and Widths are about that code. The width of an A in Arial is 667, so 5
  // and 20000 contradict the font that replaces it.
  const std::pair<const char*, bool> cases[] = {
      {"Helvetica/Encoding<</Differences[65/zero]>>", true},
      {"Helvetica/Encoding<</Differences[65/aogonek]>>", true},
      {"Helvetica/Encoding<</Differences[65/uni0030]>>", false},
      {"Helvetica/Encoding<</Differences[65/zero.alt]>>", false},
      {"Helvetica/Encoding/MacExpertEncoding", false},
      {"ABCDEF+Helvetica", false},
      {"Arial,Bold/Encoding/WinAnsiEncoding", true},
      {"Wingdings", false},
      {"Code39", false},
      {"Arial/FirstChar 65/LastChar 65/Widths[667]", true},
      {"Arial/FirstChar 65/LastChar 65/Widths[5]", false},
      {"Arial/FirstChar 65/LastChar 65/Widths[20000]", false},
      {"Unknown/Encoding/WinAnsiEncoding", false},  // how wide are its letters?
      {"Unknown/Encoding/WinAnsiEncoding/FirstChar 65/LastChar 65/Widths[667]", true},
      {narrow.c_str(), false},  // which some programs take for a mistake
      {"ZapfDingbats", true},
      {"Symbol/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[65/alpha]>>", true},
      {"ZapfDingbats/Encoding/WinAnsiEncoding", false}};
  for (const auto& [font, alike] : cases) {
    const auto doc = open({"<</Type/Font/Subtype/Type1/BaseFont/" + std::string(font) + ">>"});
    EXPECT_EQ(dkFontShowsAlike(*fontOf(doc.get()), 'A', 1), alike) << font;
  }
}

TEST(CompositeFont, IsAlikeWithAPlainMapAndGlyphsForAllCodes) {
  const auto make = [](const std::string& map) {
    return open({"<</Type/Font/Subtype/Type0/BaseFont/X/Encoding 8 0 R/DescendantFonts[6 0 R]>>",
                 "<</Type/Font/Subtype/CIDFontType2/BaseFont/X/FontDescriptor 7 0 R/CIDToGIDMap 9 0 R>>",
                 "<</Type/FontDescriptor/FontName/X/Flags 4/FontFile2 10 0 R>>",
                 "<</Length " + std::to_string(map.size()) + ">>\nstream\n" + map + "\nendstream",
                 "<</Length 4>>\nstream\nABCD\nendstream"},
                kTrueType);
  };
  const std::string codes = "1 begincodespacerange <0000> <FFFF> endcodespacerange ";
  // The codes lead to CIDs of the same number, and object 9 has glyphs for CIDs 0 and 1 alone, two
  // bytes for each. So code 1 has one and code 2 has none, though the range goes on to FF.
  const auto doc = make(codes + "1 begincidrange <0000> <00FF> 0 endcidrange");
  EXPECT_TRUE(dkFontIsAlike(*fontOf(doc.get())));
  EXPECT_TRUE(dkFontShowsAlike(*fontOf(doc.get()), 1, 2));
  EXPECT_FALSE(dkFontShowsAlike(*fontOf(doc.get()), 2, 2)) << "the list of glyphs ends before it";
  // A code of one byte where the code space has two, a blank within a code, and a map that builds
  // on another: each makes the map other than plain.
  for (const char* odd : {"1 begincidrange <61> <61> 5 endcidrange", "1 begincidchar <0 061> 5 endcidchar",
                          "/Identity-H usecmap 1 begincidchar <0061> 5 endcidchar"})
    EXPECT_FALSE(dkFontIsAlike(*fontOf(make(codes + odd).get()))) << odd;
}

TEST(ToUnicode, LettersOfOneTextKeepTheirCase) {
  // The map gives a capital A for 41 and for 61. With WinAnsiEncoding 61 is read as the small
  // letter that the encoding has there, while with MacRomanEncoding the text of the map stays. 62
  // becomes ß in both cases, since that is another letter and not another case.
  const std::string map = "3 beginbfchar <41> <0041> <61> <0041> <62> <00DF> endbfchar";
  const std::string stream = "<</Length " + std::to_string(map.size()) + ">>\nstream\n" + map + "\nendstream";
  const std::pair<const char*, istrview> cases[] = {{"/WinAnsiEncoding", u"Aaß"}, {"/MacRomanEncoding", u"AAß"}};
  for (const auto& [encoding, text] : cases) {
    const auto doc =
        open({"<</Type/Font/Subtype/Type1/BaseFont/Helvetica/ToUnicode 6 0 R/Encoding" + std::string(encoding) + ">>",
              stream});
    EXPECT_EQ(read(fontOf(doc.get()), "Aab"), text);
  }
}

TEST(MacRoman, HasItsLigatures) {
  const auto doc = open({"<</Type/Font/Subtype/Type1/BaseFont/Times-Roman/Encoding/MacRomanEncoding>>"});
  DKFont* font = fontOf(doc.get());
  EXPECT_EQ(read(font, "\xDE\xDF"), u"\uFB01\uFB02");
  EXPECT_NE(font->Glyph(0xDE, 1).glyph, 0u);
  // Both have to be real glyphs and different ones. Two boxes for missing characters would pass a
  // check of the text alone.
  EXPECT_NE(font->Glyph(0xDE, 1).glyph, font->Glyph(0xDF, 1).glyph);
}

TEST(FontEncodingMap, CorrectsTheTextAndThenTheFile) {
  const TempFolder folder;
  const auto doc = open({"<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>"});
  DKFont* font = fontOf(doc.get());
  const DKFontGlyph glyph = font->Glyph('A', 1);
  // There are no corrections yet, so nothing is to be written.
  EXPECT_EQ(dkFontUpdateEncoding(font), VNK_CANCEL);
  {
    const DKSettingsScope scope;
    const auto map = std::make_shared<DKFontEncodingMap>();
    dkSettings().fontEncodingMap = map;
    map->Set("Times", 'A', u"x");
    EXPECT_EQ(dkFontUpdateEncoding(font), VNK_CANCEL) << "it is about another font";
    EXPECT_EQ(dkFontTextToString(font, u"AЖ"), "A");
    map->Set("Helvetica", 'A', u"Ж");
    map->Set("Helvetica", 'B', u"ffi");
    // The map is changed after the font has been used, and the same font object has to follow at
    // once.
    EXPECT_EQ(read(font, "ABC"), u"ЖffiC");
    // The A of the text has no code any more and is dropped. The single byte 41 stands for Ж.
    EXPECT_EQ(dkFontTextToString(font, u"AЖ"), "A") << "the code for Ж now, and none for A";
    // Corrections in the settings change what is read, but the document changes only when they are
    // written into it.
    EXPECT_FALSE(dkDocIsModified(doc.get()));
    EXPECT_EQ(dkFontUpdateEncoding(font), 0);
    EXPECT_TRUE(dkDocIsModified(doc.get()));
  }
  const auto again = saveAndOpen(doc.get(), folder);
  // The block with the settings is left by now, so the corrections have to come from the fonts
  // themselves, before and after saving.
  for (DKDoc* each : {doc.get(), again.get()}) {
    EXPECT_EQ(read(fontOf(each), "ABC d"), u"ЖffiC d");
    EXPECT_EQ(fontOf(each)->Glyph('A', 1).glyph, glyph.glyph) << "what is drawn stays";
  }
  // d was never corrected, yet the written map has to name it too.
  EXPECT_EQ(fontOf(again.get())->toUnicode().Unicode('d'), u"d") << "other programs find all codes in the map";
}

// As TeX names the letters of its bitmaps. Its two layouts are told apart by accented letters and ligatures.
TEST(FontCodes, BitmapsOfTeXHaveTheirQuotationMarksAndLigatures) {
  // Code 101 is there in each case and reads as e where the numbers are taken for codes of TeX.
  // The other codes decide between the two layouts.
  const auto readWith = [](const std::string& more, std::string_view codes) {
    const auto doc =
        open({"<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/CharProcs<<>>/Encoding<</Differences[101/a101 " +
              more + "]>>>>"});
    return read(fontOf(doc.get()), codes);
  };
  // 233 and 247 are accented letters and ligatures of T1, so 19 and 20 are quotation marks of that
  // layout.
  EXPECT_EQ(readWith("19/a19/a20 233/a233 247/a247",
                     "\x13"
                     "e\xF7\x14"),
            u"«eœ»");
  EXPECT_EQ(readWith("21/a21 28/a28",
                     "\x1C"
                     "e\x15"),
            u"ﬁe–");
  // In the older layout fi is at 12 and the dash at 123, where T1 has them at 28 and 21 as above.
  EXPECT_EQ(readWith("12/a12 123/a123",
                     "\x0C"
                     "e{"),
            u"ﬁe–");
  EXPECT_EQ(readWith("13/a13 27/a27 92/a92",
                     "\\e"
                     "\x1B"),
            u"\\eﬀ")
      << "single quotation marks of T1 stand where the older layout has ligatures";
  // 19 alone doesn't settle the layout, so it gives no text, while e is the same in both.
  EXPECT_EQ(readWith("19/a19",
                     "\x13"
                     "e"),
            u"e");
  EXPECT_NE(readWith("0/a0/a1/a2/a3/a4/a5/a6/a7/a8/a9/a10/a11/a12", "e"), u"e") << "another program has numbered them";
  const auto dots =
      open({"<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/CharProcs<<>>/Encoding<</Differences[136/a136]>>>>"});
  EXPECT_EQ(read(fontOf(dots.get()), "\x88"), u"•") << "of a list, in a font of signs alone";
}

TEST(FontCodes, CharactersOfSeveralFontsMakeOneTable) {
  PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R/B 6 0 R>>");
  // g3 has a name at 67 but no drawing in this font, so it can't be used and the count below is 2.
  pdf.Add(
      "<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/Encoding<</Differences[65/g1/g2/g3]>>/CharProcs<</g1 7 0 "
      "R/g2 7 "
      "0 R>>>>");
  pdf.Add(
      "<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/Encoding<</Differences[64/g3/g3]>>/CharProcs<</g3 7 0 R>>>>");
  pdf.AddStream("", "1 0 d0");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  DKFont* a = dkDocGetFont(doc.get(), DKObj::Ref(dkRefMake(5, 0)));
  DKFont* b = dkDocGetFont(doc.get(), DKObj::Ref(dkRefMake(6, 0)));
  std::string found;
  for (const DKFontCharUse& use : dkFontArrayGetMappedCharArray({a, b}))
    found += std::to_string(use.code.code) + " " + dkFontGetGlyphName(use.font, use.code) + ", ";
  // Sorted by code. Both fonts have a 65, and the first one in the list provides it. 64 comes from
  // the second.
  EXPECT_EQ(found, "64 g3, 65 g1, 66 g2, ");
  EXPECT_EQ(dkFontGetMappableCount(a), 2u);
  // Code 1 has no entry in Differences.
  EXPECT_EQ(dkFontGetGlyphName(a, {1, 1}), ".notdef");
}

// Its stand-in may have no encoding, and the one that a file names has none of its characters.
TEST(FontEncoding, SymbolHasItsOwn) {
  for (const char* encoding : {"", "/Encoding/WinAnsiEncoding"}) {
    const auto doc = open({std::string("<</Type/Font/Subtype/Type1/BaseFont/Symbol") + encoding + ">>"});
    DKFont* font = fontOf(doc.get());
    // The codes follow Symbol's own encoding in both cases: a is alpha and B7 the bullet, even if
    // the dictionary says WinAnsiEncoding.
    EXPECT_EQ(read(font, "ab\xB7"), u"αβ•");
    std::size_t at = 0;
    EXPECT_NEAR(font->Next("a", at).width, 0.631, 0.002);
  }
}

TEST(FontEncoding, NamesThatAreNumbersStandForCodes) {
  // G48 and x48 are hex and C72 and 72 decimal, all for H. Numbers of control characters such as
  // G01, 9 and 10 give no text, but the rest still counts. With g3 or g381 among them the numbers
  // can't be codes, and none is read as one.
  const struct {
    const char* names;  // of the codes from 1 on
    istrview text;
  } cases[] = {{"/G48/G61/G6C/G6C/G6F", u"Hallo"},       {"/C72/C97/C108/C108/C111", u"Hallo"},
               {"/72/97/108/108/111", u"Hallo"},         {"/x48/x61/x6C/G01/x6F", u"Halo"},
               {"/g146/g72/space/g97/eacute", u"’H aé"}, {"/g3/g36/g72/g97/g98", u""},
               {"/g72/g97/g381/g98/g99", u""},           {"/9/10/112/105/249", u"più"}};
  for (const auto& each : cases) {
    const auto doc =
        open({"<</Type/Font/Subtype/Type3/FontBBox[0 0 9 9]/FontMatrix[.1 0 0 .1 0 0]/FirstChar 1/LastChar 5"
              "/Widths[9 9 9 9 9]/CharProcs<<>>/Encoding<</Differences[1" +
              std::string(each.names) + "]>>>>"});
    EXPECT_EQ(read(fontOf(doc.get()), "\1\2\3\4\5"), each.text) << each.names;
  }
}

// Maps of typesetters call the sign before the items of slides half white.
TEST(FontEncoding, SolidTrianglesAreSolid) {
  // Code 73 is 49 in hex. Here the name of the glyph is believed and not the map, which says
  // U+25EE.
  const auto doc =
      open({"<</Type/Font/Subtype/Type1/BaseFont/MSAM10/FirstChar 73/LastChar 73/Widths[778]/Encoding"
            "<</Differences[73/trianglerightsld]>>/ToUnicode 6 0 R>>",
            "<</Length 38>>\nstream\n1 beginbfchar <49> <25EE> endbfchar   \nendstream"});
  EXPECT_EQ(read(fontOf(doc.get()), "I"), u"\u25B6");
}

TEST(FontEncoding, EachKindTellsTheCharacters) {
  std::string list = "[";
  // Names for the codes 0 to 254, all a except for E4, to test an encoding that is a bare list.
  for (int code = 0; code < 255; ++code) list += code == 0xE4 ? "/Zcaron" : "/a";
  // Without an encoding the producer tells whether Windows or the Mac was meant. It doesn't count
  // for Helvetica, nor where Differences are given without a base: there 27 is the curly quote of
  // the standard encoding, and E4 is nothing unless Differences name it.
  const struct {
    const char *font, *producer;
    istrview text;  // of the codes 27 and E4
  } cases[] = {{"/BaseFont/Verdana/Encoding/WinAnsiEncoding", "", u"'ä"},
               {"/BaseFont/Verdana/Encoding/MacRomanEncoding", "", u"'‰"},
               {"/BaseFont/Verdana/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[228/Zcaron]>>", "", u"'Ž"},
               {"/BaseFont/Verdana/Encoding<</Differences[228/Zcaron]>>", "Distiller for Windows", u"’Ž"},
               {"/BaseFont/Verdana", "Distiller 3.0 for Windows", u"'ä"},
               {"/BaseFont/Verdana", "Distiller 3.0 for Power Macintosh", u"'‰"},
               {"/BaseFont/Helvetica", "Distiller 3.0 for Windows", u"’"},
               {"/BaseFont/Verdana/Encoding LIST]", "", u"aŽ"}};
  for (const auto& each : cases) {
    std::string font = each.font;
    // Replaces the four letters of LIST and leaves the closing bracket to end the list.
    if (const std::size_t at = font.find("LIST]"); at != std::string::npos) font.replace(at, 4, list);
    const auto doc = open({"<</Type/Font/Subtype/TrueType" + font + ">>"});
    // Set before the font is first asked for, as the producer has a say in its encoding.
    dkDocSetInfo(doc.get(), "Producer", utf8toistr(each.producer));
    EXPECT_EQ(read(fontOf(doc.get()), "\x27\xE4"), each.text) << font.substr(0, 80) << each.producer;
  }
}
