// Browsers cut a typeface into several fonts, and each has the letters of its texts only.
#include <set>

#include "corvan2/doc/replace/vnkreplace.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/rows/emptycell.h"
#include "corvan2/flow/textboxes.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfamilywidths.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/layout/dktlstyle.h"
#include "tests/driver/findwords.h"
#include "tests/visual/editedpage.h"

namespace {

// Builds small PDF pages whose Type 3 fonts hold chosen letters only, then edits or measures their
// text and checks which font, style or width comes out. partOf writes one such font, and pageWith
// puts several of them on a page with the one glyph procedure that they share. Most tests then
// start editing with vnkPageBeginEdit, find a word in the stories, type at it and follow a
// character's style index to its font. Stories, styles and fonts are reached through raw pointers,
// so the EditedPage is kept alive for as long as they are used.
constexpr char kAllLetters[] = "abcdefghijklmnopqrstuvwxyz0123456789";

// All letters are equally wide, but for the last two where `last` says so.
std::string partOf(const std::string& name, const std::string& letters, int width, int last = 0) {
  static constexpr const char* kDigits[] = {"zero", "one", "two",   "three", "four",
                                            "five", "six", "seven", "eight", "nine"};
  // The lists grow together, but not alike: widths gets an entry for each of the 75 codes from 48
  // to 122, because a PDF reader indexes that array by code minus FirstChar. The other two name
  // only the letters that the font has.
  std::string widths, names, glyphs;
  for (char c = '0'; c <= 'z'; ++c) {
    const bool has = letters.find(c) != std::string::npos;
    // With width 500 and last 750, x is 500 wide, y and z are 750, and a letter that the font
    // lacks gets 0.
    widths += ' ' + std::to_string(!has ? 0 : last > 0 && c >= 'y' ? last : width);
    if (!has) continue;
    // Glyph names spell figures out: 1 becomes /one, while a stays /a.
    const std::string glyph = " /" + (c <= '9' ? std::string(kDigits[c - '0']) : std::string(1, c));
    names += ' ' + std::to_string(int{c}) + glyph;
    // Object 5 has to be the glyph procedure, which whoever builds the page adds as its first
    // extra object.
    glyphs += glyph + " 5 0 R";
  }
  return "<</Type/Font/Subtype/Type3/FontDescriptor<</Type/FontDescriptor/Flags 4/FontName/" + name +
         (name.ends_with("Bold") ? "/FontWeight 700>>" : ">>") +
         "/FontBBox[0 0 700 750]/FontMatrix[.001 0 0 .001 0 0]/FirstChar 48/LastChar 122/Widths[" + widths +
         "]/Encoding<</Differences[" + names + "]>>/CharProcs<<" + glyphs + ">>>>";
}

EditedPage pageWith(const std::string& text, const std::vector<std::pair<std::string, std::string>>& fonts) {
  std::string resources = "/Font<<";
  for (const auto& [name, font] : fonts) resources += "/" + name + font;
  PdfBuilder pdf = PdfBuilder::Page(text, resources + ">>");
  // The page itself takes objects 1 to 4, so this stream gets the number that partOf wrote into
  // the fonts. EXPECT is used because ASSERT needs a function that returns void.
  EXPECT_EQ(pdf.AddStream("", "500 0 0 0 400 700 d1 0 0 400 700 re f"), 5);
  return EditedPage(pdf);
}

}  // namespace

// The text typed over "12" starts with letters that the font of the figures lacks. The bold font
// before it has no u, while the regular one behind it has all of "sunday", so that one has to be
// taken.
TEST(PartsOfFonts, NewLettersBeforeFiguresLookLikeThoseBehindThem) {
  const EditedPage page =
      pageWith("BT /B 10 Tf 20 84 Td (wednesday) Tj /N 10 Tf 0 -12 Td (12) Tj /L 10 Tf 14 0 Td (may) Tj ET",
               {{"B", partOf("Web-Bold", "wednsay", 600)},
                {"N", partOf("Web-Regular", "0123456789", 500)},
                {"L", partOf("Web-Regular", "adnsuwmy", 500)}});
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  const DKTLSelection date = findWords(stories, u"12"), month = findWords(stories, u"may");
  ASSERT_TRUE(date.story && month.story);
  const auto fontAt = [](const DKTLSelection& at) { return at.story->styles[at.story->chars[at.begin()].style].font; };
  const DKFont* letters = fontAt(month);
  // Were both words in one font object, the last check would prove nothing.
  ASSERT_NE(letters, fontAt(date));
  // A copy is edited, so that date still tells where the typed text begins.
  DKTLSelection at = date;
  ASSERT_EQ(dkTLInsertText(at, u"sunday 12"), 0);
  EXPECT_EQ(fontAt({date.story, date.begin(), date.begin()}), letters);
}

// The bold subset lacks y and z. How wide they would be is worked out from the regular font of the
// same family, which has them.
TEST(PartsOfFonts, OtherWeightsTellHowWideLettersAreThatASubsetLacks) {
  const EditedPage page = pageWith(
      "BT /B 10 Tf 20 84 Td (abcde) Tj /L 10 Tf 0 -20 Td (abcdeyz) Tj "
      "/O 10 Tf 0 -20 Td (y) Tj ET",
      {{"B", partOf("Web-Bold", "abcdefg", 600)},
       {"L", partOf("Web-Regular", kAllLetters, 500, 750)},
       {"O", partOf("Other", "abcdefgyz", 400)}});
  std::vector<const DKFont*> fonts;
  // The fonts come in the order in which the page draws its texts: bold, regular, other.
  for (const DKVisual* each = page.root()->first; each; each = each->next)
    if (each->kind == DKVisualKind::Text) fonts.push_back(static_cast<const DKText*>(each)->font);
  ASSERT_EQ(fonts.size(), 3U);
  EXPECT_NEAR(dkFontGetWidthBeside(fonts[0], fonts[2], u"abc"), 600 / 400., 0.01);
  // In the regular font y and z are 750 wide where other letters are 500, so 1.5 times as wide.
  // Bold letters are 600, which makes 900 for these two, against 400 in the other font.
  EXPECT_NEAR(dkFontGetWidthBeside(fonts[0], fonts[2], u"yz"), 900 / 400., 0.01);
  // The same 900 against the regular font's own 750 gives 1.2, which is also 600 / 500.
  EXPECT_NEAR(dkFontGetWidthBeside(fonts[0], fonts[1], u"yz"), 600 / 500., 0.01);
  // No font here has this letter, so the ratio of the known letters, 1.5, is expected.
  EXPECT_NEAR(dkFontGetWidthBeside(fonts[0], fonts[2], u"\u0436"), 600 / 400., 0.01) << "nobody knows this one";
}

// The first typed letter is w, which the subset lacks, though many later ones are in it. Going
// back to the subset for those would mix two fonts in one sentence.
TEST(PartsOfFonts, ASentenceThatGetsLongerKeepsTheFontThatStandsIn) {
  const EditedPage page =
      pageWith("BT /L 5 Tf 10 84 Td (lunch until three) Tj ET", {{"L", partOf("Web-Regular", "lunchtiremos", 500)}});
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  DKTLSelection at = findWords(stories, u"three");
  ASSERT_TRUE(at.story);
  at.first = at.last;
  for (const ichar letter : istr(u" with more than one hour to rest in the sun")) {
    // The letters go in one by one, as from a keyboard, so each insertion has to find the font
    // that the one before it chose.
    if (letter == u' ') continue;
    ASSERT_EQ(dkTLInsertText(at, istr(1, letter)), 0);
  }
  std::set<const DKFont*> fonts;
  // Blanks and gaps are left out, since the subset has no glyph for a blank and their font is not
  // seen.
  for (std::uint32_t i = 0; i < at.last; ++i)
    if (!(at.story->chars[i].flags & (DKTL_BLANK | DKTL_GAP)))
      fonts.insert(at.story->styles[at.story->chars[i].style].font);
  EXPECT_EQ(fonts.size(), 1U);
}

// The text "v" cannot be shown with the cell's font, which has c, o, f and e only. The font that
// replaces it has to be bold all the same.
TEST(PartsOfFonts, NewCellsAreAsBoldAsTheOthersThoughTheirFontLacksLetters) {
  const EditedPage page = pageWith("BT /B 10 Tf 20 84 Td (coffee) Tj ET", {{"B", partOf("Web-Bold", "cofe", 600)}});
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  VNKEmptyCell cell;
  cell.letters.font = stories.front()->styles[stories.front()->chars.front().style].font;
  DKTLSelection at;
  // The rectangle is given as top, left, bottom, right: 100 points wide and 20 high. The default
  // font is not the one under test, as vnkBeginInCell has to give the text the look of the cell.
  ASSERT_EQ(vnkPageNewTextBox(page.page(), {60, 20, 40, 120}, dkDocGetDefaultFont(page.doc()), 10, u"v", at), 0);
  ASSERT_EQ(vnkBeginInCell(cell, at), 0);
  const DKFont* font = at.story->styles[at.story->chars.front().style].font;
  EXPECT_TRUE(dkFontStyleIsBold(dkFontGetStyleCode(font))) << font->wish().name;
}

// Types "ed" behind "till", whose letters have stems as wide as `stem`, in thousandths of their size.
static std::set<const DKTLStyle*> looksOfTitle(const EditedPage& page) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  DKTLSelection at = findWords(stories, u"till");
  // An empty set fails the callers' checks on its size, so a word that isn't found cannot pass
  // unseen.
  if (!at.story) return {};
  at.first = at.last;
  EXPECT_EQ(dkTLInsertText(at, u"ed"), 0);
  std::set<const DKTLStyle*> looks;
  // Styles are told apart by their address in the story, and the set is only good while the page
  // lives.
  for (std::uint32_t i = 0; i < at.last; ++i) looks.insert(&at.story->styles[at.story->chars[i].style]);
  return looks;
}
static EditedPage titleWithStems(const std::string& stem) {
  // The font has t, i and l only, so both typed letters are missing from it.
  PdfBuilder pdf = PdfBuilder::Page("BT /L 20 Tf 10 80 Td (till) Tj ET",
                                    "/Font<</L" + partOf("LiberationSans-Bold", "til", 400) + ">>");
  EXPECT_EQ(pdf.AddStream("", "400 0 0 0 400 700 d1 0 0 m " + stem + " 0 l " + stem + " 700 l 0 700 l h f"), 5);
  return EditedPage(pdf);
}

// Browsers do that where the heaviest font isn't heavy enough, and no installed one has such letters.
TEST(PartsOfFonts, ATitleBolderThanItsTypefaceGetsOneFontForAllLettersAsHeavyAsItWas) {
  // Both pages are named variables because the sets below point into their styles. At 20 points
  // the stems are 6 and 2.8 points wide.
  const EditedPage heavy = titleWithStems("300"), usual = titleWithStems("140");
  const std::set<const DKTLStyle*> looks = looksOfTitle(heavy);
  ASSERT_EQ(looks.size(), 1U);
  EXPECT_TRUE(dkTLStyleIsOutlined(**looks.begin()));
  const std::set<const DKTLStyle*> own = looksOfTitle(usual);
  EXPECT_EQ(own.size(), 2U) << "letters of its own typeface are seen by nobody";
  for (const DKTLStyle* each : own) EXPECT_FALSE(dkTLStyleIsOutlined(*each));
  // Only the size is used here, so the page may end with this statement.
  EXPECT_EQ(looksOfTitle(titleWithStems("60")).size(), 1U) << "a light title with some heavy letters";
}

// Names such as "LinLibertineTB" don't say it.
TEST(PartsOfFonts, LettersTellWhetherTheyAreBold) {
  // The name doesn't end with Bold, so partOf writes no FontWeight, and the stem of the glyph is
  // what is left to tell the weight: 90 is regular, 130 is bold.
  for (const auto& [stem, bold] : {std::pair("90", false), {"130", true}}) {
    PdfBuilder pdf =
        PdfBuilder::Page("BT /L 20 Tf 10 80 Td (till) Tj ET", "/Font<</L" + partOf("HarbourTypeTB", "til", 400) + ">>");
    const std::string width = stem;
    EXPECT_EQ(pdf.AddStream("", "400 0 0 0 400 700 d1 0 0 m " + width + " 0 l " + width + " 700 l 0 700 l h f"), 5);
    const EditedPage page(pdf);
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
    EXPECT_EQ(dkFontStyleIsBold(dkFontGetStyleCode(stories.at(0)->styles[0].font)), bold) << stem;
  }
}

// A program for books calls its blank one that no line ends at. What is typed has blanks as wide as that.
TEST(PartsOfFonts, TypedBlanksAreAsWideAsThoseOfTheText) {
  // The font says that its blank is 212 wide, unlike Helvetica's usual 278, and maps its code to
  // U+00A0. A typed U+0020 therefore isn't the same character, yet has to match it.
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 50 Td (One two three) Tj ET",
                                    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/FirstChar 32/LastChar "
                                    "32/Widths[212]/ToUnicode 5 0 R>>>>");
  ASSERT_EQ(pdf.AddStream("",
                          "1 begincodespacerange <00><ff> endcodespacerange 1 beginbfchar <20><00a0> endbfchar "
                          "1 beginbfrange <21><7e><0021> endbfrange"),
            5);
  const EditedPage page(pdf);
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  DKTLSelection caret = findWords(stories, u"two");
  ASSERT_TRUE(caret.story);
  // The caret stands behind "two". After typing, the new blank is at this index, "new" follows in
  // the next three, and the old blank has moved to at + 4.
  const std::uint32_t at = caret.first = caret.last;
  ASSERT_EQ(dkTLInsertText(caret, u" new"), 0);
  const DKTLStory& story = *caret.story;
  EXPECT_EQ(istrtoUTF8(dkTLGetStr(story, at + 1, at + 4)), "new");
  // 212 thousandths of 10 points are 2.12. The blank that Helvetica has by itself would give 2.78.
  EXPECT_NEAR(dkTLCharWidth(story, story.chars[at]), 2.12, 0.01);
  EXPECT_NEAR(dkTLCharWidth(story, story.chars[at]), dkTLCharWidth(story, story.chars[at + 4]), 0.01);
}

// The word looks as wide as the old one, until all of it has a font that knows the new letter.
TEST(PartsOfFonts, AReplacedWordOfAnotherFontKeepsItsBlank) {
  // Each letter is 3 points wide, so "notes" ends at 35 and "are" starts at 38. The new i isn't in
  // the font.
  const EditedPage page =
      pageWith("BT /F 10 Tf 20 84 Td (notes) Tj 18 0 Td (are) Tj ET", {{"F", partOf("Web-Regular", "notesar", 300)}});
  DKReplaceCount count;
  ASSERT_EQ(vnkPageReplaceText(page.page(), {{u"notes"}, u"iotes"}, count), 0);
  ASSERT_EQ(count.replaced, 1);
  const DKPageText text = vnkPageGetText(page.page());
  ASSERT_EQ(istrtoUTF8(text.text), "iotes are");
  // Index 4 is the s and index 6 the a. The text may say that there is a blank where the letters
  // touch, so the boxes are measured too.
  EXPECT_GT(text.boxes[6].left, text.boxes[4].right + 1);
}
