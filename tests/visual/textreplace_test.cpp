// The text of an object is changed in its place, and survives a save.
#include <gtest/gtest.h>

#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkchanges.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagetext.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktextline.h"
#include "dkd/visual/dktextreplace.h"
#include "rip/rip.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"
#include "tests/visual/editedpage.h"

TEST(TextReplace, OtherWordsStandInTheSamePlace) {
  const TempFolder folder;
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  // At size 10 the -300 moves the pen 300 / 1000 * 10 = 3 to the right. That gap is read as a
  // blank, though the file has none.
  const PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 50 Td [(Two)-300(words)] TJ 0 -20 Td (Below) Tj ET", fonts);
  std::unique_ptr<DKDoc> doc, saved;
  ASSERT_EQ(dkDocOpen(folder.write("text.pdf", pdf.File()), {}, doc), 0);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  DKVisual* first = dkPageGetContent(page)->root->first;
  while (first && first->kind != DKVisualKind::Text) first = dkVisGetNextInTree(first, dkPageGetContent(page)->root);
  ASSERT_TRUE(first);
  auto* text = static_cast<DKText*>(first);
  EXPECT_EQ(dkTextGetString(text), u"Two words");
  const double left = text->bbox.left, right = text->bbox.right;
  // Each string is set over the one before, so the steps cut the end, add to it, cut the start,
  // empty the text and fill it again. The same object must live through the empty string, since
  // the pointer is used again after it.
  for (const istrview words : {u"Two", u"Two more", u"wo more", u"", u"a  b", u"Two words", u"Two newer words"}) {
    ASSERT_EQ(dkTextSetString(page, text, words), 0);
    EXPECT_EQ(istrtoUTF8(dkTextGetString(text)), istrtoUTF8(words));
  }
  ASSERT_EQ(dkTextSetString(page, text, u"Three new words"), 0);
  EXPECT_NEAR(text->bbox.left, left, 1);
  // Fifteen characters now stand where nine did, so the box must grow to the right while its left
  // edge stays.
  EXPECT_GT(text->bbox.right, right + 10);
  const std::string path = folder.file("saved.pdf");
  ASSERT_EQ(dkDocSave(doc.get(), path), 0);
  ASSERT_EQ(dkDocOpen(path, {}, saved), 0);
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(dkDocGetPage(saved.get(), 0)).text), "Three new words Below");
}

// What the user did not touch keeps its font.
TEST(TextReplace, OnlyWordsThatTheFontLacksGetAnother) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>>>";
  // The gap of 3 after "One" is made by a number and not by a blank character, so it belongs to
  // none of the parts that are compared below.
  EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 10 50 Td [(One)-300(old word)] TJ 0 -20 Td (Below) Tj ET", fonts));
  auto* text = static_cast<DKText*>(edited.At(0));
  const DKFont* font = text->font;
  ASSERT_EQ(dkTextSetString(edited.page(), text, u"One \u043Ald word"), 0);  // a Cyrillic letter
  // One foreign letter sends its whole word to the other font, so the line falls into three texts.
  // "Below" is the untouched second line.
  const char16_t* const parts[] = {u"One", u"\u043Ald", u" word", u"Below"};
  double end = text->bbox.left;
  for (int i = 0; i < 4; ++i) {
    const auto* part = static_cast<const DKText*>(edited.At(i));
    EXPECT_EQ(istrtoUTF8(dkTextGetString(part)), istrtoUTF8(parts[i]));
    EXPECT_EQ(part->font == font, i != 1) << i;
    // "Below" starts a line of its own and does not follow on from the part before it.
    if (i == 3) continue;
    // The second part may start up to 3.1 after "One", which leaves room for the gap of 3. The
    // third has to begin right where the second ends.
    EXPECT_NEAR(part->matrix.e, end, i == 1 ? 3.1 : 0.001) << "the gap before the word stays";
    // The walk is made for its result alone, the pen position behind the last character, which the
    // text's matrix brings to the page.
    end = dkPointTransform(dkTextForEachChar(part, [](const DKPlacedChar&) {}), part->matrix).x;
  }
  edited.SaveAndReopen(false);
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(edited.page()).text), "One \u043Ald word Below");
}

// The glyphs of such fonts are as large as they like, and may count downward.
TEST(TextReplace, AnotherFontIsAsHighAsOneOfLittlePages) {
  // The text matrix and the font matrix both turn y around, so the letters stand upright. At size
  // 1 the -1000 moves by 1, little beside a letter 10 wide, but -10000 moves by 10 and is read as
  // a blank: "aa aa".
  PdfBuilder pdf =
      PdfBuilder::Page("BT /F 1 Tf 1 0 0 -1 10 50 Tm [(a) -1000 (a) -10000 (aa)] TJ ET", "/Font<</F 5 0 R>>");
  pdf.Add(
      "<</Type/Font/Subtype/Type3/FontBBox[0 0 20 20]/FontMatrix[1 0 0 -1 0 0]/CharProcs<</a 6 0 R>>"
      "/Encoding<</Differences[97/a]>>/FirstChar 97/LastChar 97/Widths[10]>>");
  pdf.AddStream("", "10 0 d0 0 0 9 20 re f");
  const EditedPage edited(pdf);
  auto* text = static_cast<DKText*>(edited.At(0));
  ASSERT_EQ(istrtoUTF8(dkTextGetString(text)), "aa aa");
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(edited.page()).text), "aa aa");
  ASSERT_EQ(dkTextSetString(edited.page(), text, u"aa ba"), 0);
  const auto* word = static_cast<const DKText*>(edited.At(1));
  EXPECT_EQ(istrtoUTF8(dkTextGetString(word)), "ba");
  // The old glyph is 20 units high at size 1 with a font matrix of scale 1, so a font with
  // ordinary units needs size 20 to match it.
  EXPECT_NEAR(word->size, 20, 0.01);
  // The old text matrix has -1 here to undo the flip in its font. A font without such a flip needs
  // a positive value.
  EXPECT_GT(word->matrix.d, 0) << "it would stand on its head";
}

// Browsers draw the letters of variable fonts: upright, in several parts, with one empty glyph for all other codes.
TEST(TextReplace, LettersOfTracedFontsComeFromTheirOtherParts) {
  PdfBuilder pdf =
      PdfBuilder::Page("BT 10 50 Td /F 9 Tf <01> Tj 50 0 Td /G 9 Tf <02> Tj ET", "/Font<</F 5 0 R/G 6 0 R>>");
  // Makes fonts 5 and 6, which know one letter each: code 1 is "a" in the first, code 2 is "b" in
  // the second. The objects added after the loop are the glyph 7, the descriptor 8 and the maps 9
  // and 10.
  for (const char* part : {"1/a", "2/b"}) {
    const std::string code(1, part[0]), map = part[0] == '1' ? "9 0 R" : "10 0 R";
    // Codes 53, 97 and 98 would be "5", "a" and "b" in ASCII, but here they lead to the filler
    // glyph g0. A letter therefore has to be looked up through ToUnicode, not by its ASCII code.
    pdf.Add("<</Type/Font/Subtype/Type3/FontBBox[0 20 500 -" + code + "00]/FontMatrix[.001 0 0 -.001 0 0]/FirstChar " +
            code + "/LastChar 98/Widths[500]/CharProcs<</a 7 0 R/g0 7 0 R>>/FontDescriptor 8 0 R/ToUnicode " + map +
            "/Encoding<</Differences[" + code + "/a 53/g0 97/g0/g0]>>>>");
  }
  pdf.AddStream("", "500 0 d0 0 0 400 -700 re f");
  pdf.Add("<</Type/FontDescriptor/Flags 4/FontName/ABCDEF+Unheard/FontWeight 700>>");
  pdf.AddStream("", "1 beginbfchar <01> <0061> endbfchar");
  pdf.AddStream("", "1 beginbfchar <02> <0062> endbfchar");
  const EditedPage edited(pdf);
  auto* text = static_cast<DKText*>(edited.At(0));
  const DKFont* other = static_cast<const DKText*>(edited.At(1))->font;
  // The subset prefix before the plus sign is dropped, and weight 700 adds the "-Bold".
  EXPECT_EQ(text->font->wish().name, "Unheard-Bold");
  EXPECT_EQ(dkFontFindSubstitute(edited.page()->doc, text->font, U'b'), other);
  // Neither part has a "5", so this figure must come from a third font, in the same weight and
  // size as its neighbour.
  ASSERT_EQ(dkTextSetString(edited.page(), text, u"a 5"), 0);
  const auto* figure = static_cast<const DKText*>(edited.At(1));
  EXPECT_EQ(istrtoUTF8(dkTextGetString(figure)), "5");
  EXPECT_EQ(dkFontGetStyleCode(figure->font), DKFontStyle::Bold);
  EXPECT_NEAR(figure->size, 9, 0.01);
  EXPECT_GT(figure->matrix.d, 0) << "it would stand on its head";
}

TEST(TextReplace, LinesThatGoDownGoOnSo) {
  // In vertical writing a letter moves the pen down by its full size, 10 here, and the 300 adds 3
  // more. So A starts at y 90 and B at 77, ending at 67. The second line stands 12 to the right.
  PdfBuilder pdf =
      PdfBuilder::Page("BT /F 10 Tf 50 90 Td [<0041>300<0042>] TJ 12 0 Td <0043> Tj ET", "/Font<</F 5 0 R>>");
  pdf.Add(
      "<</Type/Font/Subtype/Type0/BaseFont/Ryumin-Light/Encoding/UniJIS-UCS2-V/DescendantFonts[<</Type/Font"
      "/Subtype/CIDFontType0/BaseFont/Ryumin-Light/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)"
      "/Supplement 2>>>>]>>");
  const EditedPage edited(pdf);
  auto* text = static_cast<DKText*>(edited.At(0));
  // The named encoding is found in data files outside the program. Without them the font can't be
  // read as vertical, and the checks below would tell nothing.
  if (!text->font->vertical() || text->font->Unicode(0x41, 2).empty()) GTEST_SKIP() << "poppler-data is not installed";
  EXPECT_EQ(istrtoUTF8(dkTextGetString(text)), "A B");
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(edited.page()).text), "C A B") << "the lines come from right to left";
  EXPECT_NEAR(text->bbox.left, 45, 0.01) << "the letters stand on both sides of the line";
  EXPECT_NEAR(text->bbox.right, 55, 0.01);
  EXPECT_NEAR(text->bbox.top, 90, 0.01);
  EXPECT_NEAR(text->bbox.bottom, 67, 0.01);
  ASSERT_EQ(dkTextSetStringInLine(edited.page(), text, u"A \u0531 B"), 0);  // Armenian
  // The new letter takes the old place of B at 77, and B goes on by another 10 + 3 to 64. The last
  // pair is the second line, which must stay.
  const std::pair<double, double> places[] = {{50, 90}, {50, 77}, {50, 64}, {62, 90}};
  int i = 0;
  for (const DKVisual* each = text; each; each = each->next, ++i) {
    const auto* part = static_cast<const DKText*>(each);
    EXPECT_EQ(part->font == text->font, i != 1) << "only this word has another font";
    EXPECT_TRUE(part->font->vertical());
    // Has to come before places is read, or a fifth object would reach past its end.
    ASSERT_LT(i, 4);
    EXPECT_NEAR(part->matrix.e, places[i].first, 0.01) << i;
    EXPECT_NEAR(part->matrix.f, places[i].second, 0.01) << i;
  }
}

namespace {

// The text with brackets around what was edited, and the entry of the change log behind each.
std::string marked(const DKText* text) {
  // A piece with change 0 was not edited. Pieces with the changes 0, 1, 0 and the bytes "one ",
  // "tw", " six" give "one [tw]1 six".
  std::string shown;
  std::uint16_t last = 0;
  const auto change = [&](std::uint16_t next) {
    // Closing comes before opening, so that two edits side by side show as "[a]1[b]2", while
    // pieces of the same change share one pair of brackets.
    if (last && last != next) shown += "]" + std::to_string(last);
    if (next && last != next) shown += "[";
    last = next;
  };
  for (std::uint32_t i = 0; i < text->pieceCount; ++i) {
    change(text->pieces[i].change);
    shown.append(text->pieces[i].bytes, text->pieces[i].length);
  }
  // Closes the brackets if the text ends within an edit, as in "[seven]2".
  change(0);
  return shown;
}

bool hasRed(DKPage* page) {
  RipParams params;
  params.page = page;
  params.changes = RipColour{255, 0, 0};
  std::unique_ptr<RipSurface> surface;
  EXPECT_EQ(ripRender(params, surface), 0);
  for (int y = 0; y < 100; ++y) {
    for (int x = 0; x < 200; ++x) {
      const std::uint8_t* pixel = surface->at(x, y);
      // White paper also has full red, so green must be low too. The limit of 100 lets soft edges
      // of letters count.
      if (pixel[0] == 255 && pixel[1] < 100) return true;
    }
  }
  return false;
}

}  // namespace

TEST(TextReplace, EditedWordsAreKnownInLaterSessions) {
  EditedPage edited(PdfBuilder::Page("BT /F 30 Tf 10 50 Td (one two six) Tj ET",
                                     "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  // Looked up anew at each use, because reopening the document replaces its objects.
  const auto text = [&] { return static_cast<DKText*>(edited.At(0)); };
  EXPECT_FALSE(hasRed(edited.page()));
  ASSERT_EQ(dkTextSetString(edited.page(), text(), u"one tw six"), 0);
  EXPECT_EQ(marked(text()), "one [tw]1 six") << "a word that lost a letter was edited";
  EXPECT_TRUE(hasRed(edited.page()));

  edited.SaveAndReopen();
  EXPECT_EQ(marked(text()), "one [tw]1 six") << "and it still is one text";
  ASSERT_EQ(dkTextSetString(edited.page(), text(), u"one tw seven"), 0);
  edited.SaveAndReopen();
  EXPECT_EQ(marked(text()), "one [tw]1 [seven]2");
  ASSERT_EQ(dkTextSetString(edited.page(), text(), u"one and tw seven"), 0);
  // The new word gets entry 3 along with the blank behind it, and the older entries keep their
  // numbers.
  EXPECT_EQ(marked(text()), "one [and ]3[tw]1 [seven]2") << "a new word changes none beside it";

  const TempFolder folder;
  DKSaveOptions final;
  final.finalSave = true;
  // The final copy has the words but no longer shows which were edited. Saving it must leave the
  // open document as it is, which the last check confirms.
  ASSERT_EQ(dkDocSave(edited.doc(), folder.file("final.pdf"), nullptr, final), 0);
  std::unique_ptr<DKDoc> saved;
  ASSERT_EQ(dkDocOpen(folder.file("final.pdf"), {}, saved), 0);
  EXPECT_FALSE(hasRed(dkDocGetPage(saved.get(), 0)));
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(dkDocGetPage(saved.get(), 0)).text), "one and tw seven");
  edited.SaveAndReopen();
  EXPECT_TRUE(hasRed(edited.page())) << "the document itself still tells";
}

// A program that tells the distance of a pair of letters for the whole word takes it back behind the next one.
TEST(TextReplace, LettersThatStandCloserAsAPairAreNoSetSpacing) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  // At size 10 a -90 moves by +0.9 and so cancels one step of -0.9. In the first case this happens
  // behind the "o", which leaves just the pair "To" closer: no spacing. In the third, the gaps
  // within "Tops" all stay closer and only the one before "y" is undone, so -0.9 is the spacing.
  const std::pair<const char*, double> cases[] = {
      {"-0.9 Tc [(To) -90 (p)] TJ", 0}, {"-0.9 Tc (Top) Tj", -0.9}, {"-0.9 Tc [(Tops) -90 (y)] TJ", -0.9}};
  for (const auto& [shown, space] : cases) {
    const EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 10 50 Td " + std::string(shown) + " ET", fonts));
    const DKGroup* root = dkPageGetContent(edited.page())->root;
    const DKVisual* text = root->first;
    while (text && text->kind != DKVisualKind::Text) text = dkVisGetNextInTree(text, root);
    ASSERT_TRUE(text);
    EXPECT_NEAR(dkTextGetLetterSpace(static_cast<const DKText*>(text)), space, 0.001) << shown;
  }
}
