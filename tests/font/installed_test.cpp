// Installed fonts: their list, and how they become fonts of a document.
#include <gtest/gtest.h>
#include <hb.h>

#include <filesystem>

#include "dkd/document/dkcopy.h"
#include "dkd/document/dkdocsettle.h"
#include "dkd/document/dkdocstates.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontembed.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "global/icharorder.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

// Passes over entries whose path ends in .t1, so a name installed in two formats gives the other
// one. The result points into the installed font list itself and is usable only as long as that
// list stays as it is. Null means that no such font is installed, which the tests answer by
// skipping.
const DKInstalledFont* find(std::string_view name) {
  for (const DKInstalledFont& font : dkGetInstalledFontList()) {
    if (font.name == name && !font.path.ends_with(".t1")) return &font;
  }
  return nullptr;
}

// Runs the command through the shell and collects its standard output. The exit status is dropped,
// and a pipe that can't be opened gives an empty string, so callers have to judge by the text
// alone.
std::string capture(const std::string& command) {
  std::string text;
  if (FILE* pipe = popen(command.c_str(), "r")) {
    // The character is kept as an int because EOF lies outside the range of a byte; in a char, a
    // byte 0xFF could pass for the end.
    for (int c; (c = std::fgetc(pipe)) != EOF;) text += static_cast<char>(c);
    pclose(pipe);
  }
  return text;
}

// Puts a string of this font on the first page.
void showBytes(DKDoc* doc, DKFont* font, std::string_view bytes) {
  DKPage* page = dkDocGetPage(doc, 0);
  DKDict* fonts = dkDictCreate(doc, doc->pool);
  dkDictPut(fonts, dkNameCreate("F"), DKObj::Ref(font->dict()->ref));
  // This replaces the page's whole font dictionary, so after a second call only the font of that
  // call is left under the name F.
  dkDictPut(page->resources, DKN.Font, DKObj(fonts));
  std::string hex;
  for (const char c : bytes) {
    char digits[3];
    // Without the cast, a char that is negative, such as 0xE9 where char is signed, would be
    // printed as FFFFFFE9 and cut to "FF" by the three-byte buffer.
    std::snprintf(digits, sizeof digits, "%02X", static_cast<unsigned char>(c));
    hex += digits;
  }
  // A hexadecimal string needs no escapes, whereas codes with bytes such as zero, a parenthesis or
  // a backslash could break a literal one.
  const std::string content = "BT /F 8 Tf 10 40 Td <" + hex + "> Tj ET";
  // The old content is overwritten, not added to, so the page shows just the last string. Contents
  // has to be a single stream here, not an array of them.
  dkStreamSetContent(dkDictGet(page->dict, DKN.Contents).asStream(), content);
}

}  // namespace

// Each row holds a raw name, the three parts expected of it and a style code. The style text and
// the code can disagree: "Bookman-Demi" keeps Demi in its family and has the style Regular, yet
// its code is Bold. A name that consists of a style word, such as "Bold", stays a family and isn't
// emptied.
TEST(FontNames, SpellingsCompare) {
  const struct {
    const char *raw, *name, *family, *style;
    DKFontStyle code;
  } cases[] = {
      {"Arial", "Arial", "Arial", "Regular", DKFontStyle::Regular},
      {"ABCDEF+Arial,BoldItalic", "ArialBoldItalic", "Arial", "BoldItalic", DKFontStyle::BoldItalic},
      {"ArialMT", "Arial", "Arial", "Regular", DKFontStyle::Regular},
      {"Arial-BoldMT*2", "ArialBold", "Arial", "Bold", DKFontStyle::Bold},
      {"TimesNewRomanPSMT", "TimesNewRoman", "TimesNewRoman", "Regular", DKFontStyle::Regular},
      {"TimesNewRomanPS-BoldItalicMT", "TimesNewRomanBoldItalic", "TimesNewRoman", "BoldItalic",
       DKFontStyle::BoldItalic},
      {"Bookman-Demi", "BookmanDemi", "BookmanDemi", "Regular", DKFontStyle::Bold},
      {"MinionPro-It", "MinionProIt", "MinionPro", "It", DKFontStyle::Italic},
      {"DejaVu Sans Bold Oblique", "DejaVuSansBoldOblique", "DejaVuSans", "BoldOblique", DKFontStyle::BoldItalic},
      {"Helvetica-BoldOblique", "HelveticaBoldOblique", "Helvetica", "BoldOblique", DKFontStyle::BoldItalic},
      {"Times New Roman", "TimesNewRoman", "TimesNewRoman", "Regular", DKFontStyle::Regular},
      {"Times-Roman", "TimesRoman", "Times", "Roman", DKFontStyle::Regular},
      {"PlainSansStd-BlkCn", "PlainSansStdBlkCn", "PlainSansStdBlkCn", "Regular", DKFontStyle::Bold},
      {"HiraKakuPro-W6", "HiraKakuProW6", "HiraKakuProW6", "Regular", DKFontStyle::Bold},
      {"NimbusRomNo9L-MediItal", "NimbusRomNo9LMediItal", "NimbusRomNo9L", "MediItal", DKFontStyle::BoldItalic},
      {"URWPalladioL-Roma", "URWPalladioLRoma", "URWPalladioL", "Roma", DKFontStyle::Regular},
      {"URWPalladioL-Ital", "URWPalladioLItal", "URWPalladioL", "Ital", DKFontStyle::Italic},
      {"Bold", "Bold", "Bold", "Regular", DKFontStyle::Bold},
      {"12+Arial.1.1", "Arial", "Arial", "Regular", DKFontStyle::Regular},
      {"Arial,Negrita", "ArialNegrita", "Arial", "Negrita", DKFontStyle::Bold},
      {"Verdana Fett Kursiv", "VerdanaFettKursiv", "Verdana", "FettKursiv", DKFontStyle::BoldItalic},
      {"Velvet-Regular", "VelvetRegular", "Velvet", "Regular", DKFontStyle::Regular},
      {"MyriadMM_565_600_", "MyriadMM565600", "MyriadMM565600", "Regular", DKFontStyle::Bold},
      {"ABCDEF+CMR10", "CMR10", "CMR", "Regular", DKFontStyle::Regular},
      {"CMBX12", "CMBX12", "CMR", "Bold", DKFontStyle::Bold},
      {"CMBXTI10", "CMBXTI10", "CMR", "BoldItalic", DKFontStyle::BoldItalic},
      {"SFTI1095", "SFTI1095", "SFRM", "Italic", DKFontStyle::Italic},
      {"BAAAAA+C059Roman", "C059Roman", "C059", "Roman", DKFontStyle::Regular},
      {"LMRoman12-Bold", "LMRoman12Bold", "LMRoman", "Bold", DKFontStyle::Bold},
      {"宋体", "宋体", "宋体", "Regular", DKFontStyle::Regular},
      {"", "", "", "Regular", DKFontStyle::Regular},
  };
  for (const auto& each : cases) {
    const DKFontNames names = dkFontGetFamilyAndStyle(each.raw);
    EXPECT_EQ(names.name, each.name);
    EXPECT_EQ(names.family, each.family) << each.raw;
    EXPECT_EQ(names.style, each.style) << each.raw;
    // The code is asked of the raw spelling, not of the style found above, which is why rows like
    // "HiraKakuPro-W6" can expect Regular as text and Bold as code.
    EXPECT_EQ(dkFontGetStyleCode(each.raw), each.code) << each.raw;
  }
  EXPECT_EQ(dkFontNameKey("ABCDEF+Velvet-Regular"), dkFontNameKey("Velvet")) << "installed ones call themselves so";
  // The word Regular is dropped behind a family name, as in the line before, but a name that is
  // nothing else must keep it, or its key would be empty.
  EXPECT_EQ(dkFontNameKey("Regular"), "regular");
}

// The resources reach the same fonts by several ways: A and C of the page and Y of the Type 3 font
// are all object 5. Two objects also contain themselves, so the search must remember where it has
// been or it would never end.
TEST(FontList, HasEachFontOfADocumentOnce) {
  PdfBuilder pdf = PdfBuilder::Page("", "/Font<</A 5 0 R/B 6 0 R/C 5 0 R>>/XObject<</X 7 0 R>>");
  // The objects added from here on get the numbers 5 to 8 in this order, which the references in
  // the resources rely on.
  pdf.Add("<</Type/Font/Subtype/TrueType/BaseFont/Zeta>>");
  // Z is this font itself, object 6.
  pdf.Add("<</Type/Font/Subtype/Type3/CharProcs<<>>/Resources<</Font<</Y 5 0 R/Z 6 0 R>>>>>>");
  // A means object 8 in this form but object 5 on the page, so fonts can't be told apart by their
  // resource names. Self leads back to the form.
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 1 1]/Resources<</Font<</A 8 0 R>>/XObject<</Self 7 0 R>>>>", "");
  pdf.Add(
      "<</Type/Font/Subtype/Type0/BaseFont/ABCDEF+alpha/DescendantFonts[<</Subtype/CIDFontType0>>]/ToUnicode 4 0 R>>");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  std::string found;
  for (const DKFontListEntry& entry : dkDocGetFontList(doc.get()))
    found += entry.name + ", " + dkFontListGetTypeText(entry) + (dkFontListEntryIsEmbedded(entry) ? ", embedded" : "") +
             (dkFontListEntryHasToUnicode(entry) ? ", Unicode\n" : "\n");
  // The order ignores case: by bytes, "Zeta" would come before "type3Font0". The Type 3 font has
  // no BaseFont and gets a made-up name; it counts as embedded though it has no font file, since
  // its glyphs are procedures in the document.
  EXPECT_EQ(found, "ABCDEF+alpha, Type 1 (CID), Unicode\ntype3Font0, Type 3, embedded\nZeta, Truetype\n");
  EXPECT_FALSE(dkDocIsModified(doc.get())) << "looking changes nothing";
}

TEST(InstalledFonts, GoByTheNamesThatDocumentsKnow) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a process of its own, which has no list yet
  const TempFolder folder;
  // Only the first line is a usable pair, and the blank and the carriage return behind House must
  // not become part of the name. The others lack a tab, a name or a replacement. If the last one
  // counted, it would take Sans out of the name that is looked up below.
  const std::string names = folder.write("fontnames.txt", "DejaVu\tHouse \r\nno tab\n\tnothing\nSans\t\n");
  const auto isRenamed = [&] {
    // The map has to be loaded before the list is asked for the first time, because the names are
    // applied to the fonts as they are listed.
    if (dkLoadFontNameMap(names) != 0) return false;
    const auto& fonts = dkGetInstalledFontList();
    const bool installed =
        std::ranges::any_of(fonts, [](const auto& font) { return font.path.ends_with("DejaVuSans.ttf"); });
    // Without DejaVu Sans there is nothing to rename, and the test passes.
    return !installed || !dkInstalledFontsByFamily(dkFontFamilyKey("House Sans")).empty();
  };
  // The lambda runs in the child process only, and its answer comes back as the exit code. _exit
  // ends the child at once, without exit handlers.
  EXPECT_EXIT(_exit(isRenamed() ? 0 : 1), testing::ExitedWithCode(0), "");
}

// Shapes a text with HarfBuzz, hands each glyph to the document's font together with the
// characters it stands for, and draws the codes that come back. The text read from the saved file
// then shows whether ligatures and joined Arabic letters can still be turned into characters.
TEST(InstalledFonts, GetTheGlyphsOfShapedText) {
  const DKInstalledFont* installed = find("DejaVuSans");
  if (!installed) GTEST_SKIP() << "DejaVu Sans is not installed";
  const istrview text = u"office بيت";
  const TempFolder folder;
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(PdfBuilder::Page("").File()), {}, doc), 0);
  DKFont* font = dkLoadFontFileFont(doc.get(), *installed);
  ASSERT_TRUE(font);
  // Shaped word by word; the Arabic word comes out in the order in which it is drawn.
  std::vector<DKShapedGlyph> glyphs;
  // The pairs are start and length in UTF-16 units: "office " with its blank is 0 to 6, the Arabic
  // word 7 to 9.
  for (const auto& [start, length] : {std::pair(0u, 7), std::pair(7u, 3)}) {
    hb_blob_t* blob = hb_blob_create_from_file(installed->path.c_str());
    hb_face_t* face = hb_face_create(blob, 0);
    hb_font_t* shaper = hb_font_create(face);
    hb_buffer_t* buffer = hb_buffer_create();
    // The buffer gets the whole text with a range in it, so HarfBuzz sees the neighbouring
    // characters, and the clusters count from the start of the text, not of the word.
    hb_buffer_add_utf16(buffer, reinterpret_cast<const std::uint16_t*>(text.data()), static_cast<int>(text.size()),
                        start, length);
    // hb_shape needs a direction and a script. They are guessed from the characters, which makes
    // the second run go from right to left.
    hb_buffer_guess_segment_properties(buffer);
    hb_shape(shaper, buffer, nullptr, 0);
    unsigned count;
    const hb_glyph_info_t* info = hb_buffer_get_glyph_infos(buffer, &count);
    for (unsigned i = 0; i < count; ++i) {
      const bool down = length == 3;
      // A glyph's characters reach from its own cluster to the next higher one. From left to right
      // that belongs to the following glyph, and the last one ends at 7: a ligature at cluster 1
      // followed by a glyph at 4 gets "ffi". From right to left the clusters fall, so the glyph
      // before gives the end, and the first one ends at 7 + 3 = 10. Of glyphs that share a
      // cluster, one gets all the characters and the others an empty text.
      const unsigned end = down ? (i ? info[i - 1].cluster : start + length) : i + 1 < count ? info[i + 1].cluster : 7;
      glyphs.push_back({info[i].codepoint, istr(text.substr(info[i].cluster, end - info[i].cluster))});
    }
    hb_buffer_destroy(buffer);
    hb_font_destroy(shaper);
    hb_face_destroy(face);
    hb_blob_destroy(blob);
  }
  EXPECT_LT(glyphs.size(), text.size()) << "with a ligature";
  std::string bytes;
  for (const auto& code : dkFontAddGlyphs(font, glyphs)) {
    // There is one optional code for each glyph; an empty one would mean that the font couldn't
    // take that glyph.
    ASSERT_TRUE(code);
    dkFontAppendCode(bytes, *code);
  }
  showBytes(doc.get(), font, bytes);
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("out.pdf")), 0);
  const std::string found = capture("pdftotext -enc UTF-8 '" + folder.file("out.pdf") + "' - 2>&1");
  // Where pdftotext isn't installed, the shell's message arrives in the text through 2>&1, and the
  // comparison is left out.
  if (found.find("not found") == std::string::npos) {
    EXPECT_NE(found.find("office"), std::string::npos) << found;
    // The glyphs were drawn from left to right, last letter first, but the word has to come out in
    // reading order.
    EXPECT_NE(found.find("بيت"), std::string::npos) << found;
  }
}

// Both characters lead to one glyph, yet each needs a code of its own, or the text read back from
// the page couldn't tell them apart.
TEST(InstalledFonts, CharactersMayShareAGlyph) {
  const DKInstalledFont* installed = find("LiberationSans");
  if (!installed) GTEST_SKIP() << "Liberation Sans is not installed";
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(PdfBuilder::Page("").File()), {}, doc), 0);
  DKFont* font = dkLoadFontFileFont(doc.get(), *installed);
  for (const istrview text : {u";", u";\u037E"}) {  // a Greek question mark
    // The result holds the characters that could not be added, so an empty string means success.
    // The semicolon is added again in the second round, which must do no harm.
    EXPECT_EQ(dkFontAddCharacters(font, text), u"");
    // Each character takes a code of two bytes: 2 bytes for the first text, 4 for the second.
    EXPECT_EQ(dkFontTextToString(font, text).size(), 2 * text.size());
  }
}

// Follows a font through its whole way: loaded into an empty document, given characters in two
// steps, drawn, saved cut down, and read again from the file. The reopened font must draw the same
// outlines under the same codes as the one in memory.
TEST(InstalledFonts, AreEmbeddedWithWhatTextNeeds) {
  const std::pair<const char*, istrview> cases[] = {{"DejaVuSans", u"Grüße, Ελλάδα \u2014 ﬁ Ω"},
                                                    {"NimbusRoman-Bold", u"Fünf Žluťoučký"},
                                                    {"NotoSansCJKjp-Regular", u"日本語 A"}};
  for (const auto& [name, text] : cases) {
    SCOPED_TRACE(name);
    const DKInstalledFont* installed = find(name);
    if (!installed) continue;  // each is of another Debian package
    EXPECT_TRUE(dkInstalledFontHasText(*installed, text));
    const TempFolder folder;
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(PdfBuilder::Page("").File()), {}, doc), 0);
    DKFont* font = dkLoadFontFileFont(doc.get(), *installed);
    ASSERT_TRUE(font);
    // Loading the same installed font twice gives the document's existing font, not a second one.
    EXPECT_EQ(dkLoadFontFileFont(doc.get(), *installed), font);
    // Although the installed font has the character, the document's font can't write it until it
    // has been added.
    EXPECT_FALSE(dkFontCheckChar(font, text[0]));
    EXPECT_EQ(dkFontAddCharacters(font, text.substr(0, 3)), u"");
    // The first three characters are added a second time here, so growing has to cope with what is
    // there already. U+10FFFE is a noncharacter that no font should have, and it must come back as
    // the only one refused.
    EXPECT_EQ(dkFontAddCharacters(font, istr(text) + u"\U0010FFFE"), u"\U0010FFFE");
    showBytes(doc.get(), font, dkFontTextToString(font, text));
    const std::string path = folder.file("out.pdf");
    ASSERT_EQ(dkDocSave(doc.get(), path), 0);
    EXPECT_LT(std::filesystem::file_size(path), 200000u) << "only what is shown is embedded";

    std::unique_ptr<DKDoc> again;
    ASSERT_EQ(dkDocOpen(path, {}, again), 0);
    const auto& list = dkDocGetFontList(again.get());
    ASSERT_EQ(list.size(), 1u);
    DKFont* read = dkDocGetFont(again.get(), DKObj(list[0].dict));
    EXPECT_TRUE(read->embedded());
    // istrNext moves the position on by the character it reads, so the loop has no step of its
    // own.
    for (std::size_t at = 0; at < text.size();) {
      const char32_t character = istrNext(text, at);
      const auto code = dkFontGetGlyphIndex(read, character);
      ASSERT_TRUE(code) << static_cast<unsigned>(character);
      const DKFontGlyph mine = read->Glyph(code->code, code->length), theirs = font->Glyph(code->code, code->length);
      // Each outline is looked up in its own face with its own glyph number, and only the numbers
      // of points are compared.
      EXPECT_EQ(mine.face->Outline(mine.glyph).points.size(), theirs.face->Outline(theirs.glyph).points.size());
    }
    // Another program reads the same text.
    const std::string theirs = capture("pdftotext -enc UTF-8 '" + path + "' - 2>&1");
    if (theirs.find("not found") != std::string::npos) continue;
    // Only the first line counts, since pdftotext puts line and page ends behind the text. The
    // expected side is spelled out first because the cases hold characters such as ﬁ, which come
    // out as separate letters.
    EXPECT_EQ(theirs.substr(0, theirs.find('\n')), istrtoUTF8(istrSpellOut(text)));
  }
}

// Cutting a large font takes some milliseconds, which each letter would cost.
TEST(InstalledFonts, AreCutWhenSomebodyNeedsTheObjects) {
  const DKInstalledFont* installed = find("DejaVuSans");
  if (!installed) GTEST_SKIP() << "DejaVu Sans is not installed";
  std::unique_ptr<DKDoc> doc, other;
  for (std::unique_ptr<DKDoc>* each : {&doc, &other})
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(PdfBuilder::Page("").File()), {}, *each), 0);
  DKFont* font = dkLoadFontFileFont(doc.get(), *installed);
  // Reads the length of the embedded program without asking for it to be brought up to date. It
  // expects a FontFile2, so it works for TrueType programs only.
  const auto lengthIn = [](const DKDict* dict) {
    const DKDict* descriptor = dkDictGetDict(dkFontGetDescendant(dict), DKN.FontDescriptor);
    return dkDictGet(descriptor, DKN.FontFile2).asStream()->length;
  };
  const std::uint64_t empty = lengthIn(font->dict());
  EXPECT_EQ(dkFontAddCharacters(font, u"abcdefg"), u"");
  // Adding characters leaves the stream as it was; the font only notes what it needs.
  EXPECT_EQ(lengthIn(font->dict()), empty);
  // Copying to another document is the first event that needs the real program, so the copy must
  // already hold the seven letters.
  const DKObj copy = dkObjCopyToDoc(other.get(), doc.get(), DKObj(font->dict()));
  EXPECT_GT(lengthIn(dkDocResolve(other.get(), copy).asDict()), empty + 500);
  EXPECT_EQ(dkFontAddCharacters(font, u"hijklmn"), u"");
  // Measured after the second seven letters were added but before they are cut, so they aren't
  // part of this length.
  const std::uint64_t seven = lengthIn(font->dict());
  // Settling the document is the second event that writes the noted letters into the program.
  ASSERT_EQ(dkDocSettle(doc.get()), 0);
  EXPECT_GT(lengthIn(font->dict()), seven + 500);
}

// Else each Undo and each session would leave one more copy of the font in the file.
TEST(InstalledFonts, GrowFurtherAfterUndoAndInLaterSessions) {
  for (const char* name : {"DejaVuSans", "NimbusRoman-Bold", "NotoSansCJKjp-Regular"}) {
    SCOPED_TRACE(name);
    const DKInstalledFont* installed = find(name);
    if (!installed) continue;
    const TempFolder folder;
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(PdfBuilder::Page("").File()), {}, doc), 0);
    // Keeps states of the document that can be taken back, for the undo below.
    DKDocStates states(doc.get());
    istr text;
    // The font is looked up anew on each call because undoing and reopening replace the document,
    // and a pointer kept from before would belong to one that is gone. The whole text is added
    // each time, so most characters are there already.
    const auto type = [&](istrview more) {
      DKFont* font = dkLoadFontFileFont(doc.get(), *installed);
      ASSERT_TRUE(font);
      EXPECT_TRUE(dkFontIsFromFile(font));
      text += more;
      EXPECT_EQ(dkFontAddCharacters(font, text), u"");
      showBytes(doc.get(), font, dkFontTextToString(font, text));
    };
    type(u"ab ");
    ASSERT_EQ(states.Add(doc.get()), 0);
    type(u"c");
    // The text must follow the undo by hand: "ab c" goes back to "ab ", and later becomes "ab de"
    // and "ab defgh".
    text.pop_back();
    doc = states.Take();
    ASSERT_TRUE(doc);
    type(u"de");
    ASSERT_EQ(dkDocSave(doc.get(), folder.file("a.pdf")), 0);
    ASSERT_EQ(dkDocOpen(folder.file("a.pdf"), {}, doc), 0);
    // This time the font is reached through the file's own dictionary, not through the installed
    // font, and must be able to grow all the same.
    DKFont* font = dkDocGetFont(doc.get(), DKObj(dkDocGetFontList(doc.get())[0].dict));
    EXPECT_EQ(dkFontAddCharacters(font, u"fg"), u"") << "in its own text too";
    type(u"fgh");
    ASSERT_EQ(dkDocSave(doc.get(), folder.file("b.pdf")), 0);
    ASSERT_EQ(dkDocOpen(folder.file("b.pdf"), {}, doc), 0);
    // The reopened document's font has been recognized and extended; otherwise a second one would
    // be listed.
    EXPECT_EQ(dkDocGetFontList(doc.get()).size(), 1u);
    int programs = 0;
    // Counts programs over all objects, since a descriptor left behind by an earlier session would
    // not show up in the list of used fonts. Number 0 is left out as the head of the free entries.
    for (std::uint32_t number = 1; number < doc->xref.entries.size(); ++number) {
      const DKDict* object = dkDocGetObj(doc.get(), dkRefMake(number, 0)).asDict();
      programs += dkDictFind(object, DKN.FontFile2) || dkDictFind(object, DKN.FontFile3);
    }
    EXPECT_EQ(programs, 1);
    const std::string read = capture("pdftotext -enc UTF-8 '" + folder.file("b.pdf") + "' - 2>&1");
    if (read.find("not found") == std::string::npos) {
      EXPECT_EQ(read.substr(0, read.find('\n')), "ab defgh");
    }
    font = dkDocGetFont(doc.get(), DKObj(dkDocGetFontList(doc.get())[0].dict));
    // The blank isn't among the letters because it has no ink.
    for (const char32_t letter : std::u32string(U"abdefgh")) {
      const auto code = dkFontGetGlyphIndex(font, letter);
      ASSERT_TRUE(code);
      const DKFontGlyph glyph = font->Glyph(code->code, code->length);
      EXPECT_TRUE(glyph.face->HasInk(glyph.glyph)) << static_cast<char>(letter);
    }
    // What was deleted isn't in the file any more, and can be typed again.
    const auto whole = DKFontFace::FromFile(installed->path, installed->index);
    // The first round cuts h away with the other deleted letters, and the second one needs it
    // again, which has to come from the installed file.
    for (const istr left : {u"ab", u"abh"}) {
      font = dkLoadFontFileFont(doc.get(), *installed);
      EXPECT_EQ(dkFontAddCharacters(font, left), u"");
      showBytes(doc.get(), font, dkFontTextToString(font, left));
      ASSERT_EQ(dkDocSave(doc.get(), folder.file("c.pdf")), 0);
      std::unique_ptr<DKDoc> saved;
      ASSERT_EQ(dkDocOpen(folder.file("c.pdf"), {}, saved), 0);
      DKFontFace* face = dkDocGetFont(saved.get(), DKObj(dkDocGetFontList(saved.get())[0].dict))->face();
      // The glyph numbers are those of the complete font and are used in the cut one as they are,
      // so cutting must keep the numbering. Letters not shown any more keep their number but have
      // no ink.
      for (const char16_t letter : istr(u"abdefgh"))
        EXPECT_EQ(face->HasInk(whole->GlyphByUnicode(letter)), left.find(letter) != istr::npos) << char(letter);
    }
  }
}

TEST(InstalledFonts, OfAVariableFontTheChosenWeightIsCutOut) {
  const DKInstalledFont *bold = find("Inter-Bold"), *regular = find("Inter");
  // Bits above the lowest 16 of the index choose an instance of a variable font. A bold font
  // without them is a file of its own, which would prove nothing here.
  if (!bold || !regular || bold->index <= 0xFFFF) GTEST_SKIP() << "fonts-inter-variable is not installed";
  const auto doc = dkDocCreate(100, 100);
  double stems[2];
  for (const DKInstalledFont* each : {regular, bold}) {
    DKFont* font = dkLoadFontFileFont(doc.get(), *each, false);
    ASSERT_TRUE(font);
    EXPECT_EQ(dkFontEmbedCharacters(font, u"I"), u"");
    // The stream is read directly below, so the letter has to be written into it first.
    ASSERT_EQ(dkDocWriteGrownFonts(doc.get()), 0);
    const DKDict* descriptor = dkDictGetDict(dkFontGetDescendant(font->dict()), DKN.FontDescriptor);
    DKStreamData program;
    ASSERT_EQ(dkStreamDecode(dkDictGet(descriptor, DKN.FontFile2).asStream(), program), 0);
    const auto embedded = DKFontFace::FromMemory(program.bytes, 0),
               file = DKFontFace::FromFile(each->path, each->index);
    const unsigned glyph = file->GlyphByUnicode('I');
    const DKGlyphOutline &one = embedded->Outline(glyph), &other = file->Outline(glyph);
    ASSERT_EQ(one.points.size(), other.points.size());
    for (std::size_t i = 0; i < one.points.size(); ++i) EXPECT_NEAR(one.points[i].x, other.points[i].x, 0.002);
    const auto [left, right] = std::ranges::minmax_element(one.points, {}, &Point::x);
    // The comparison serves as the index: 0 for regular, 1 for bold.
    stems[each == bold] = right->x - left->x;
  }
  // If both had been cut at the same default weight, the two widths would be equal and their ratio
  // 1.
  EXPECT_GT(stems[1], stems[0] * 1.3);
}

// Their axis runs below zero.
TEST(InstalledFonts, SlantedInstancesOfVariableFontsLean) {
  // Returns a copy of the points, so they outlive the face that is opened here.
  const auto outlineOf = [](const DKInstalledFont& font) {
    const auto face = DKFontFace::FromFile(font.path, font.index);
    return face->Outline(face->GlyphByUnicode(U'H')).points;
  };
  int compared = 0;
  for (const DKInstalledFont& font : dkGetInstalledFontList()) {
    if (!font.name.ends_with("Italic") || font.index >> 16 == 0) continue;
    // Takes the six letters of "Italic" off: "Inter-BoldItalic" is compared with "Inter-Bold".
    const std::string upright = font.name.substr(0, font.name.size() - 6);
    for (const DKInstalledFont& other : dkGetInstalledFontList()) {
      // Both must come from the same file, so that only the chosen instance can make their
      // outlines differ.
      if (other.path != font.path || other.name != upright) continue;
      ++compared;
      const auto leaning = outlineOf(font), standing = outlineOf(other);
      EXPECT_FALSE(std::ranges::equal(leaning, standing, pointsEqual)) << font.name;
    }
  }
  // Without this, a machine that has no such fonts would report a pass though nothing was
  // compared.
  if (!compared) GTEST_SKIP() << "no installed font has such instances";
}
