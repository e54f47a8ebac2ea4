// Which font is found for a name, a style and a text.
#include <gtest/gtest.h>

#include <cmath>

#include "dkd/document/dkdoc.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontlooks.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkinstalledfonts.h"
#include "dkd/font/dkknownfonts.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"
#include "tests/support/pdfbuilder.h"

namespace {

// Opens a document with three fonts that have no programs, so that lookups have to weigh the
// document's own fonts against the installed ones. Each test gets a new fixture and thus a new
// document: fonts that one test brings into it are not there for the next.
class FontLookup : public testing::Test {
 protected:
  void SetUp() override {
    for (const char* family : {"DejaVu Sans", "Nimbus Sans", "Nimbus Roman", "Liberation Sans"}) {
      const auto& fonts = dkGetInstalledFontList();
      const auto is = [&](const DKInstalledFont& font) { return font.family == family; };
      // Skipping in SetUp leaves it at once and keeps the body of the test from running, so the
      // tests can rely on these families.
      if (std::none_of(fonts.begin(), fonts.end(), is)) GTEST_SKIP() << family << " is not installed";
    }
    PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R/B 6 0 R/C 7 0 R>>");
    pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/ABCDEF+Times-Roman/Encoding/WinAnsiEncoding>>");
    pdf.Add("<</Type/Font/Subtype/TrueType/BaseFont/Arial,Bold/Encoding/WinAnsiEncoding>>");
    // Flags are bits: 34 is 32 for a font of ordinary letters and 2 for serifs. With a name that
    // nobody knows, these are all that tells its look.
    pdf.Add("<</Type/Font/Subtype/TrueType/BaseFont/Unheard-Of/Encoding/WinAnsiEncoding/FontDescriptor<</Flags 34>>>>");
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  }

  // Tags are cut off, as fonts that are brought into a document may have one. Null becomes a word,
  // so that cases without a result can stand in the same tables.
  static std::string nameOf(const DKFont* font) {
    return font ? std::string(stripSubsetTag(font->baseFont()->view())) : "none";
  }

  std::unique_ptr<DKDoc> doc;
};

}  // namespace

TEST_F(FontLookup, ByName) {
  // Fonts of the document go before installed ones: Arial-BoldMT finds its Arial,Bold. Case,
  // blanks and tags don't matter, and names of fonts that are not there lead to their relatives.
  // An unknown or empty name gives null and not the default font.
  const std::pair<const char*, const char*> cases[] = {
      {"Times-Roman", "Times-Roman"},          {"XYZABC+Times-Roman", "Times-Roman"},
      {"Arial-BoldMT", "Arial,Bold"},          {"DejaVuSans", "DejaVuSans"},
      {"dejavu sans bold", "DejaVuSans-Bold"}, {"Helvetica-Oblique", "NimbusSans-Italic"},
      {"TeXGyrePagella-Bold", "P052-Bold"},    {"SFSX1200", "LMSans10-Bold"},
      {"No Such Font At All", "none"},         {"", "none"},
  };
  for (const auto& [name, found] : cases) EXPECT_EQ(nameOf(dkDocGetFontByName(doc.get(), name)), found) << name;
  // Two spellings must give the very same object, not a second copy of the font in the document.
  EXPECT_EQ(dkDocGetFontByName(doc.get(), "DejaVuSans"), dkDocGetFontByName(doc.get(), "DejaVu Sans"));
  EXPECT_EQ(nameOf(dkDocGetDefaultFont(doc.get())), "NimbusSans-Regular");
}

TEST_F(FontLookup, ByStyle) {
  DKFont* times = dkDocGetFontByName(doc.get(), "Times-Roman");
  // A font that has the style already is its own answer. The document has no bold italic of it, so
  // the next line gets an installed one.
  EXPECT_EQ(dkDocFindFamilyStyle(doc.get(), times, DKFontStyle::Regular), times);
  EXPECT_EQ(nameOf(dkDocFindFamilyStyle(doc.get(), times, DKFontStyle::BoldItalic)), "NimbusRoman-BoldItalic");
  EXPECT_EQ(nameOf(dkDocFindFamilyStyle(doc.get(), times, DKFontStyle::BoldItalic, u"\u0E01")), "none")
      << "it has no Thai letters";
  EXPECT_EQ(nameOf(dkDocFindFontByFamilyStyle(doc.get(), "DejaVu Sans", DKFontStyle::Bold)), "DejaVuSans-Bold");
  EXPECT_EQ(nameOf(dkDocFindFontByFamilyStyle(doc.get(), "DejaVu Sans", DKFontStyle::Regular)), "DejaVuSans")
      << "neither the light nor the condensed one";
  EXPECT_EQ(nameOf(dkDocFindFontByFamilyStyle(doc.get(), "DejaVu Sans Condensed", DKFontStyle::Bold)),
            "DejaVuSansCondensed-Bold")
      << "the second name of its family";
  EXPECT_EQ(nameOf(dkDocFindFontByFamilyStyle(doc.get(), "Arial", DKFontStyle::Bold)), "Arial,Bold");
  // The family must fit as a whole: Unheard is not the family of Unheard-Of.
  EXPECT_EQ(nameOf(dkDocFindFontByFamilyStyle(doc.get(), "Unheard", DKFontStyle::Bold)), "none");
}

TEST_F(FontLookup, ByText) {
  DKFont* times = dkDocGetFontByName(doc.get(), "Times-Roman");
  DKFont* arial = dkDocGetFontByName(doc.get(), "Arial,Bold");
  DKFont* other = dkDocGetFontByName(doc.get(), "Unheard-Of");
  // Nothing is missing, so no other font is sought.
  EXPECT_EQ(dkFontFindSubstituteForText(doc.get(), times, u"abc"), times);
  const struct {
    DKFont* font;
    istrview text;
    const char* found;
  } cases[] = {{times, u"Žluť Ж", "NimbusRoman-Regular"},
               {arial, u"Жar", "LiberationSans-Bold"},
               {times, u"\U0010FFFE", "none"}};
  for (const auto& each : cases) {
    DKFont* found = dkFontFindSubstituteForText(doc.get(), each.font, each.text);
    EXPECT_EQ(nameOf(found), each.found);
    istr missing;
    // Collects what the font can't show. It must stay empty, as a substitute that lacks one letter
    // of the text is none.
    if (found) dkFontTextToString(found, each.text, &missing);
    EXPECT_EQ(missing, u"");
  }
  const std::string serif = nameOf(dkFontFindSubstituteForText(doc.get(), other, u"Ж"));
  EXPECT_NE(serif.find("Serif"), std::string::npos) << serif;
}

// Browsers tell of a font nothing but its name, and of most fonts nobody knows that.
TEST_F(FontLookup, LettersTellHowAFontLooks) {
  // Each of these installed fonts goes into a PDF under a name that tells nothing, and must be
  // found again from its letters and widths.
  for (const char* like : {"LiberationSerif-Bold", "LiberationSerif", "LiberationSansNarrow",
                           "LiberationSansNarrow-Bold", "LiberationSans"}) {
    const auto installed = std::ranges::find(dkGetInstalledFontList(), like, &DKInstalledFont::name);
    ASSERT_NE(installed, dkGetInstalledFontList().end()) << like;
    const std::shared_ptr<DKFontFace> face = DKFontFace::FromFile(installed->path, installed->index);
    std::string widths;
    // The 26 widths belong to the codes 97 to 122, in thousandths of the font size.
    for (char32_t letter = U'a'; letter <= U'z'; ++letter)
      widths += std::to_string(std::lround(1000 * face->Advance(face->GlyphByUnicode(letter)))) + " ";
    PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R>>");
    pdf.Add(
        "<</Type/Font/Subtype/TrueType/BaseFont/ABCDEF+Unheard/Encoding/WinAnsiEncoding/FirstChar 97/LastChar 122/"
        "Widths[" +
        widths + "]/FontDescriptor 6 0 R>>");
    // Flags 32 claims no serifs, even for the two serif fonts of the list. The shapes of the
    // letters have to decide against it.
    pdf.Add("<</Type/FontDescriptor/FontName/ABCDEF+Unheard/Flags 32/FontFile2 7 0 R>>");
    pdf.AddStream("", std::string(face->program()));
    std::unique_ptr<DKDoc> document;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, document), 0);
    DKFont* font = dkDocGetFont(document.get(), DKObj::Ref(dkRefMake(5, 0)));
    // WinAnsiEncoding has no U+0151, so the font can't show it by its own codes and a substitute
    // is needed.
    EXPECT_EQ(nameOf(dkFontFindSubstituteForText(document.get(), font, u"\u0151")), like);
  }
}

// They have no feet, but strokes of a pen.
TEST_F(FontLookup, ItalicsTellWhetherTheyGoWithSerifs) {
  // Bold and lighter cuts of a family stand side by side, because the answer must not depend on
  // how thick the strokes are as a whole.
  const std::pair<const char*, bool> cases[] = {
      {"LiberationSerif-Italic", true}, {"LiberationSerif-BoldItalic", true}, {"Caladea-Italic", true},
      {"LiberationSans-Italic", false}, {"LiberationSans-BoldItalic", false}, {"Carlito-Italic", false},
      {"Carlito-BoldItalic", false},    {"DejaVuSans-Oblique", false}};
  for (const auto& [name, serif] : cases) {
    const auto installed = std::ranges::find(dkGetInstalledFontList(), name, &DKInstalledFont::name);
    ASSERT_NE(installed, dkGetInstalledFontList().end()) << name;
    EXPECT_EQ(dkInstalledFontGetLooks(*installed).serif, serif) << name;
  }
}

// The letters of some are as thick everywhere as those without serifs.
TEST_F(FontLookup, FlagsTellWhatTheLettersOfItalicsDoNot) {
  const auto installed = std::ranges::find(dkGetInstalledFontList(), "Carlito-Italic", &DKInstalledFont::name);
  ASSERT_NE(installed, dkGetInstalledFontList().end());
  const std::shared_ptr<DKFontFace> face = DKFontFace::FromFile(installed->path, installed->index);
  // 98 is 64 for italic, 32 for ordinary letters and 2 for serifs; 96 is the same without serifs.
  // Name and program are equal in both rounds, so nothing but that bit can change the answer.
  for (const auto& [flags, serif] : {std::pair("98", true), std::pair("96", false)}) {
    PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R>>");
    pdf.Add(std::string("<</Type/Font/Subtype/TrueType/BaseFont/ABCDEF+Unheard-Italic/Encoding/WinAnsiEncoding/") +
            "FontDescriptor<</Type/FontDescriptor/FontName/ABCDEF+Unheard-Italic/FontFile2 6 0 R/Flags " + flags +
            ">>>>");
    pdf.AddStream("", std::string(face->program()));
    std::unique_ptr<DKDoc> document;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, document), 0);
    EXPECT_EQ(dkFontHasSerifs(dkDocGetFont(document.get(), DKObj::Ref(dkRefMake(5, 0)))), serif) << flags;
  }
}

TEST_F(FontLookup, NamesTellLookAndFamily) {
  // Such a font has one letter, at code 1, and no program. Flags 4 says neither bold nor serif,
  // which leaves the name to tell both.
  const auto font = [](const char* name, const char* letter) {
    return std::string("<</Type/Font/Subtype/TrueType/BaseFont/ABCDEF+") + name + "/Encoding<</Differences[1/" +
           letter + "]>>/FirstChar 1/Widths[500]/FontDescriptor<</Flags 4>>>>";
  };
  // The second font of the document has the k in all three cases, but is taken just for
  // Unheard-Bold: same family, and semibold counts as bold. For Baskerville the family differs and
  // a bold serif font comes in; for the condensed one the style differs and a narrow font comes
  // in.
  const std::pair<const char*, const char*> cases[] = {{"Baskerville-Bold", "LiberationSerif-Bold"},
                                                       {"Unheard-Condensed", "LiberationSansNarrow"},
                                                       {"Unheard-Bold", "Unheard-SemiBold"}};
  for (const auto& [name, found] : cases) {
    PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R/B 6 0 R>>");
    pdf.Add(font(name, "a"));
    pdf.Add(font("Unheard-SemiBold", "k"));
    std::unique_ptr<DKDoc> document;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, document), 0);
    EXPECT_EQ(nameOf(dkFontFindSubstituteForText(document.get(),
                                                 dkDocGetFont(document.get(), DKObj::Ref(dkRefMake(5, 0))), u"k")),
              found);
  }
}

// Browsers call all styles of a variable font alike: only the flags tell that one is italic.
TEST_F(FontLookup, ItalicsOfTheSameNameAreNoOtherPartOfAFont) {
  const auto font = [](const char* letter, const char* flags) {
    return std::string("<</Type/Font/Subtype/TrueType/BaseFont/ABCDEF+Unheard/Encoding<</Differences[1/") + letter +
           "]>>/FirstChar 1/Widths[500]/FontDescriptor<</Flags " + flags + ">>>>";
  };
  PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R/B 6 0 R/C 7 0 R>>");
  pdf.Add(font("a", "4"));
  // 68 is 64 for italic and 4, which the two others have alone.
  pdf.Add(font("k", "68"));
  pdf.Add(font("m", "4"));
  std::unique_ptr<DKDoc> document;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, document), 0);
  const auto fontOf = [&](int number) {
    return dkDocGetFont(document.get(), DKObj::Ref(dkRefMake(static_cast<std::uint32_t>(number), 0)));
  };
  // Compares the objects, because all three fonts have the same name. The upright font 7 is taken
  // for another part of font 5. The italic font 6 has the k, yet an installed upright font is
  // preferred to it.
  EXPECT_EQ(dkFontFindSubstituteForText(document.get(), fontOf(5), u"m"), fontOf(7));
  EXPECT_EQ(nameOf(dkFontFindSubstituteForText(document.get(), fontOf(5), u"k")), "LiberationSans");
}

// An installed font comes into the file with the letters that were asked for, and no others.
TEST_F(FontLookup, SubstitutesGetEachLetterThatIsAskedFor) {
  PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R>>");
  pdf.Add(
      "<</Type/Font/Subtype/TrueType/BaseFont/ABCDEF+URWBookman-Demi/Encoding<</Differences[1/a]>>/FirstChar 1/"
      "Widths[500]/FontDescriptor<</Flags 4>>>>");
  std::unique_ptr<DKDoc> document;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, document), 0);
  DKFont* font = dkDocGetFont(document.get(), DKObj::Ref(dkRefMake(5, 0)));
  // The letters are asked for one at a time. The first call brings the font into the document, and
  // the later ones must add their letter to it instead of being content that a font of this name
  // is there.
  for (const char32_t letter : U"Chris") {
    // The loop runs over the whole array of the literal, with the zero at its end.
    if (letter == 0) continue;
    DKFont* found = dkFontFindSubstitute(document.get(), font, letter);
    EXPECT_EQ(nameOf(found), "URWBookman-Demi");
    EXPECT_TRUE(found && dkFontGetGlyphIndex(found, letter)) << static_cast<char>(letter);
  }
}

// Subsets have their letters under any codes. One width for all of them is what tells a typewriter's font.
TEST_F(FontLookup, WidthsTellFontsOfOneWidth) {
  // Ends inside the array of widths, so each case has to close it before it goes on with other
  // entries.
  const std::string codes = "/Encoding<</Differences[1/a/b/c/d/e/f/g/i]>>/FirstChar 1/Widths[";
  // Code 1 is a, code 2 is b and so on. Looked up at their ASCII codes, the letters of the first
  // font would all have the MissingWidth of 507 and pass for a typewriter's. By their names they
  // have 479, 525, 423 and are proportional.
  const std::pair<const char*, const char*> cases[] = {
      {"479 525 423 525 498 305 471 229]/FontDescriptor<</MissingWidth 507>>", "LiberationSans"},
      {"600 600 600 600 600 600 600 600]", "LiberationMono"}};
  for (const auto& [widths, found] : cases) {
    PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R>>");
    pdf.Add("<</Type/Font/Subtype/TrueType/BaseFont/Unheard-Of" + codes + widths + ">>");
    std::unique_ptr<DKDoc> document;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, document), 0);
    DKFont* font = dkDocGetFont(document.get(), DKObj::Ref(dkRefMake(5, 0)));
    EXPECT_EQ(nameOf(dkFontFindSubstituteForText(document.get(), font, u"Ж")), found);
  }
}

// Titles have finer letters than text; bitmaps have no name, but are as wide as the letters that they were made from.
TEST_F(FontLookup, MissingLettersComeFromTheSameCut) {
  const auto& fonts = dkGetInstalledFontList();
  const auto italic = std::ranges::find(fonts, "LMRoman10-Italic", &DKInstalledFont::name);
  if (italic == fonts.end()) GTEST_SKIP() << "Latin Modern is not installed";
  const std::shared_ptr<DKFontFace> face = DKFontFace::FromFile(italic->path, italic->index);
  std::string names, procs, widths;
  // Twelve letters for the codes 1 to 12 of the Type 3 font. All share one procedure that draws
  // the same square, so shapes tell nothing and the widths have to.
  for (const char letter : std::string_view("abcdefghmnop")) {
    names += std::string("/") + letter;
    procs += std::string("/") + letter + " 6 0 R";
    // With the FontMatrix of .01 these are 0.83 of the true widths: an advance of 0.5 gives 42 and
    // thus 0.42. Hence the widths can be compared in their proportions, but not as they stand.
    widths +=
        std::to_string(std::lround(83 * face->Advance(face->GlyphByUnicode(static_cast<char32_t>(letter))))) + " ";
  }
  const std::pair<std::string, const char*> cases[] = {
      {"<</Type/Font/Subtype/Type1/BaseFont/ABCDEF+LMRoman17-Regular/FirstChar 97/Widths[400]/Encoding<</Differences"
       "[97/a]>>>>",
       "LMRoman17-Regular"},
      {"<</Type/Font/Subtype/Type3/FontMatrix[.01 0 0 .01 0 0]/FontBBox[0 -20 80 70]/FirstChar 1/LastChar 12/Widths[" +
           widths + "]/CharProcs<<" + procs + ">>/Encoding<</Differences[1" + names + "]>>>>",
       "Italic"}};
  for (const auto& [dict, found] : cases) {
    PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R>>");
    pdf.Add(dict);
    pdf.AddStream("", "50 0 d0 0 0 40 40 re f");
    std::unique_ptr<DKDoc> document;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, document), 0);
    DKFont* font = dkDocGetFont(document.get(), DKObj::Ref(dkRefMake(5, 0)));
    const std::string name = nameOf(dkFontFindSubstituteForText(document.get(), font, u"\u0151"));
    // The named font must get its own size, 17, and not just any cut of the family. For the bitmap
    // font any size will do if it is the italic, since it has no name that tells more.
    EXPECT_TRUE(name.starts_with("LMRoman") && name.ends_with(found)) << name;
  }
}

TEST_F(FontLookup, ByCharacterAndFile) {
  DKFont* times = dkDocGetFontByName(doc.get(), "Times-Roman");
  DKFont* cyrillic = dkFontFindSubstitute(doc.get(), times, U'Ж');
  ASSERT_TRUE(cyrillic);
  EXPECT_TRUE(dkFontCheckChar(cyrillic, U'Ж'));
  // The second request gives the font that the first one brought in, rather than loading it again.
  EXPECT_EQ(dkFontFindSubstitute(doc.get(), times, U'Ж'), cyrillic);
  EXPECT_EQ(dkFontFindSubstitute(doc.get(), times, U'a'), times);
  EXPECT_EQ(dkFontFindSubstitute(doc.get(), times, 0x10FFFE), nullptr);
  // SetUp has made sure that the family is installed, so there is a first font to take.
  const DKInstalledFont& installed = *dkInstalledFontsByFamily(dkFontFamilyKey("DejaVu Sans")).front();
  EXPECT_EQ(nameOf(dkFontListLoadByPath(doc.get(), installed.path, installed.index)), installed.name);
  // A file that can be there but is no font gives null.
  EXPECT_EQ(dkFontListLoadByPath(doc.get(), "/etc/passwd"), nullptr);
}

TEST_F(FontLookup, GlyphNumbersOfMissingFontsTellTheCharacters) {
  // Without a program and a ToUnicode map, the two-byte codes are numbers of glyphs in a font that
  // is not there. For Arial 0x35 is R and 0x28 is E. An unknown font is read in the same way for
  // the first three codes, but not for 0x010C. Calibri has numbers of its own, and for Cambria
  // nothing is told rather than something wrong.
  const struct {
    const char *name, *bytes;
    istrview text;
  } cases[] = {{"Arial", "\0\x35\0\x28\0\xCF\1\x0C", u"REÓě"},
               {"Unheard-Of", "\0\x35\0\x28\0\xCF\1\x0C", u"REÓ"},
               {"Calibri", "\1\x1E\3\xEE\0\x7F\3\x58", u"e2Z."},
               {"Cambria", "\0\x35\0\x28\0\xCF\1\x0C", u""}};
  for (const auto& each : cases) {
    PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R>>");
    // The name that counts is the one of the outer font; the descendant has another.
    pdf.Add("<</Type/Font/Subtype/Type0/BaseFont/" + std::string(each.name) +
            "/Encoding/Identity-H/DescendantFonts[<</Type/Font/Subtype/CIDFontType2/BaseFont/X/CIDSystemInfo"
            "<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>/FontDescriptor<</Flags 32>>>>]>>");
    std::unique_ptr<DKDoc> document;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, document), 0);
    DKFont* font = dkDocGetFont(document.get(), DKObj::Ref(dkRefMake(5, 0)));
    istr text;
    for (std::size_t at = 0; at < 8;) {
      // Next moves the position on past the code that it read. The length is given as 8 because
      // the bytes contain zeros, at which a plain C string would end.
      const DKFontChar c = font->Next({each.bytes, 8}, at);
      const istr character = font->Unicode(c.code, c.length);
      text += character;
      const DKFontGlyph glyph = font->Glyph(c.code, c.length);
      // What is drawn and what is read go together: a glyph is there exactly when the character is
      // known.
      EXPECT_EQ(glyph.face && glyph.glyph, !character.empty());
    }
    EXPECT_EQ(text, each.text) << each.name;
  }
}

TEST_F(FontLookup, MissingSymbolFontsShowTheirPictures) {
  PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R>>");
  pdf.Add("<</Type/Font/Subtype/TrueType/BaseFont/Wingdings-Regular/Encoding/WinAnsiEncoding>>");
  std::unique_ptr<DKDoc> document;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, document), 0);
  DKFont* font = dkDocGetFont(document.get(), DKObj::Ref(dkRefMake(5, 0)));
  // The encoding calls this code the letter n, but the name of the font tells that a black square
  // is meant.
  const DKFontGlyph square = font->Glyph('n', 1);
  ASSERT_TRUE(square.face);
  EXPECT_EQ(square.glyph, square.face->GlyphByUnicode(0x25A0));
  EXPECT_EQ(dkKnownFontSymbol("Wingdings 2", 'n'), U'\0') << "its codes show other pictures";
  EXPECT_EQ(dkKnownFontSymbol("LASY10", '('), U'‹');
  // Zero means that no picture is known for the code, and the caller has to go on without one.
  EXPECT_EQ(dkKnownFontSymbol("LASY10", 'a'), U'\0');
}

TEST(KnownFonts, SignsOfThePrivateAreaAreThoseOfUnicode) {
  struct {
    const char* font;
    char32_t character, sign;
  } const kCases[] = {
      {"Symbol", 0xF02B, U'+'},     {"SymbolMT,Bold", 0xF0E5, U'∑'}, {"Symbol", 0xF0EC, U'⎧'},
      {"Wingdings", 0xF0FC, U'✓'},  {"Anything", 0xF8FD, U'⎬'},      {"Wingdings 3", 0xF02B, 0xF02B},
      {"Anything", 0xF02B, 0xF02B}, {"Symbol", 0xF0F0, 0xF0F0},      {"Anything", 0xF8FF, 0xF8FF},
  };
  for (const auto& each : kCases)
    EXPECT_EQ(dkKnownFontPublicSign(each.font, each.character), each.sign)
        << each.font << " " << static_cast<int>(each.character);
}

// Their letters would be pressed together if wider ones stood in, and the ones that people type would look different.
TEST_F(FontLookup, UnknownFontsLookLikeTheUsualOnes) {
  // 32 alone gives a font without serifs, 2 more gives serifs and 1 more gives one width for all.
  // A known name goes before the flags: Times-Bold gets serifs though its flags have none. The
  // names bring their slash or brackets along, as one of them is a PDF string.
  const std::tuple<const char*, int, const char*> cases[] = {
      {"/Unheard-Of", 32, "LiberationSans"},        {"/Unheard-Of", 34, "LiberationSerif"},
      {"/Unheard-Of", 33, "LiberationMono"},        {"/Unheard-Condensed", 32, "LiberationSansNarrow"},
      {"(Times-Bold)", 32, "NimbusRoman-Bold"},     {"/DejaVuSans-Bold", 32, "DejaVuSans-Bold"},
      {"/Unheard-Bold", 34, "LiberationSerif-Bold"}};
  for (const auto& [name, flags, face] : cases) {
    PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R>>");
    pdf.Add(std::string("<</Type/Font/Subtype/TrueType/BaseFont") + name +
            "/Encoding/WinAnsiEncoding/FontDescriptor<</Flags " + std::to_string(flags) + ">>>>");
    std::unique_ptr<DKDoc> document;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, document), 0);
    DKFont* font = dkDocGetFont(document.get(), DKObj::Ref(dkRefMake(5, 0)));
    ASSERT_TRUE(font->face());
    EXPECT_EQ(font->face()->name(), face) << name << " " << flags;
  }
  PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R>>");
  pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/Kitab/Encoding<</Differences[65/uniFE91/uniFE92/uniFE90/period]>>>>");
  std::unique_ptr<DKDoc> document;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, document), 0);
  DKFont* font = dkDocGetFont(document.get(), DKObj::Ref(dkRefMake(5, 0)));
  // Code 66 has this form of an Arabic letter. A font of the usual look without it would be of no
  // use, so having the letters goes before the look.
  EXPECT_TRUE(font->face()->GlyphByUnicode(0xFE92)) << "but they have the letters of the text";
}

TEST_F(FontLookup, LigaturesThatAProgramLacksComeFromAnotherFont) {
  const auto installed = std::ranges::find(dkGetInstalledFontList(), "Lohit-Devanagari", &DKInstalledFont::name);
  if (installed == dkGetInstalledFontList().end()) GTEST_SKIP() << "no font without ligatures is installed";
  PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R>>");
  pdf.Add(
      "<</Type/Font/Subtype/TrueType/BaseFont/ABCDEF+Lohit/Encoding<</Differences[2/fi/fl]>>/FirstChar 2/LastChar 3"
      "/Widths[500 500]/FontDescriptor<</Flags 32/FontFile2 6 0 R>>>>");
  // The face is a temporary that lives until the end of the statement, so its program has to be
  // copied within it.
  pdf.AddStream("", std::string(DKFontFace::FromFile(installed->path, installed->index)->program()));
  std::unique_ptr<DKDoc> document;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, document), 0);
  DKFont* font = dkDocGetFont(document.get(), DKObj::Ref(dkRefMake(5, 0)));
  for (const auto& [code, character] : {std::pair(2U, U'\uFB01'), std::pair(3U, U'\uFB02')}) {
    const DKFontGlyph glyph = font->Glyph(code, 1);
    ASSERT_TRUE(glyph.face && glyph.glyph);
    // The number of a glyph has a meaning only in the face that comes with it. Here that face is
    // another than the embedded one, and drawing the number with the font's own program would show
    // a different sign.
    EXPECT_EQ(glyph.face->GlyphByUnicode(character), glyph.glyph);
  }
}

TEST_F(FontLookup, CharactersOfNoFontLeaveABox) {
  PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R>>");
  pdf.Add("<</Type/Font/Subtype/TrueType/BaseFont/DejaVuSans/Encoding<</Differences[65/u10FFFE/uni00AD/space]>>>>");
  std::unique_ptr<DKDoc> document;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, document), 0);
  DKFont* font = dkDocGetFont(document.get(), DKObj::Ref(dkRefMake(5, 0)));
  // Code 65 is named u10FFFE, which no font can show. Glyph 0 is the one that fonts keep for
  // missing characters, and it must have ink, so that the reader sees that something is there.
  const DKFontGlyph box = font->Glyph('A', 1);
  ASSERT_TRUE(box.face);
  EXPECT_EQ(box.glyph, 0u);
  EXPECT_TRUE(box.face->HasInk(0));
}

TEST_F(FontLookup, OneWidthForAllLettersIsNotBelieved) {
  std::string widths;
  // 255 of the 256 codes have 600; B alone stands out with 123.
  for (int code = 0; code < 256; ++code) widths += code == 66 ? "123 " : "600 ";
  const struct {
    const char *name, *encoding;
    double i, b;
  } cases[] = {{"Helvetica", "<</Differences[66/B]>>", 0.222, 0.123},
               {"Helvetica", "/WinAnsiEncoding", 0.6, 0.123},  // not all are the same
               {"Fixed", "<</Differences[66/B]>>", 0.6, 0.123}};
  for (const auto& each : cases) {
    PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R>>");
    pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/" + std::string(each.name) + "/Encoding" + each.encoding +
            "/FirstChar 0/LastChar 255/Widths[" + widths + "]>>");
    std::unique_ptr<DKDoc> document;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, document), 0);
    const DKFont* font = dkDocGetFont(document.get(), DKObj::Ref(dkRefMake(5, 0)));
    std::size_t at = 0;
    // The position moves on with each call: the first reads i and the second B, so the two checks
    // can't change places.
    EXPECT_NEAR(font->Next("iB", at).width, each.i, 0.001) << each.name << each.encoding;
    EXPECT_NEAR(font->Next("iB", at).width, each.b, 0.001);
  }
}

// Else nobody could hit a text with the mouse.
TEST(Font, LettersHaveRoomWhateverTheFileSays) {
  // Both strings are left open: the first by two dictionaries and the second by one, which the
  // cases close.
  const std::string described =
                        "<</Type/Font/Subtype/TrueType/BaseFont/Arial/FontDescriptor<</Type/FontDescriptor"
                        "/FontName/Arial",
                    type3 = "<</Type/Font/Subtype/Type3/FontMatrix[.01 0 0 .01 0 0]/FirstChar 65/Widths[50 0 70]";
  // 700 and -200 are thousandths. A descent above zero is taken for one below the line. An ascent
  // of 9.464 would be less than a hundredth of the size, so usual values replace it. In Type 3 the
  // box is multiplied by .01: 80 gives 0.8, while an empty box or a height of 90 is not believed.
  const std::tuple<std::string, double, double> cases[] = {{described + "/Ascent 700/Descent -200>>>>", 0.7, -0.2},
                                                           {described + "/Ascent 700/Descent 200>>>>", 0.7, -0.2},
                                                           {described + "/Ascent 9.464/Descent -2.73>>>>", 0.95, -0.35},
                                                           {type3 + "/FontBBox[0 -20 50 80]>>", 0.8, -0.2},
                                                           {type3 + "/FontBBox[0 0 0 0]>>", 0.9, -0.3},
                                                           {type3 + "/FontBBox[0 0 50 9000]>>", 0.9, -0.3}};
  for (const auto& [dict, ascent, descent] : cases) {
    PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R>>");
    pdf.Add(dict);
    std::unique_ptr<DKDoc> document;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, document), 0);
    const DKFont* font = dkDocGetFont(document.get(), DKObj::Ref(dkRefMake(5, 0)));
    EXPECT_NEAR(font->ascent(), ascent, 1e-9) << dict;
    EXPECT_NEAR(font->descent(), descent, 1e-9) << dict;
  }
}

TEST_F(FontLookup, CharactersKeepTheirOwnCodesBesideThoseThatLookAlike) {
  DKFont* font = dkDocGetFontByName(doc.get(), "DejaVuSans");
  // Pairs that look the same: dash and minus, two dots, micro and mu, two blanks. They go into the
  // same font one after the other, so that the second of a pair meets the code of the first.
  for (const istrview text : {u"\u2013", u"\u2212", u"\u00B7", u"\u22C5", u"\u00B5", u"\u03BC", u" ", u"\u00A0"}) {
    ASSERT_EQ(dkFontAddCharacters(font, text), u"");
    const auto code = dkFontGetGlyphIndex(font, text[0]);
    ASSERT_TRUE(code);
    // A font may draw both of a pair with one glyph. If they shared a code as well, one of them
    // would be read back as the other, and copied or searched text would change.
    EXPECT_EQ(font->Unicode(code->code, code->length), text);
  }
}
