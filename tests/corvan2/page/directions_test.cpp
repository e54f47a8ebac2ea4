// Text that is turned, runs down or begins at the right.
#include "corvan2/doc/content/readcontent.h"
#include "global/vnkprogress.h"
#include "tests/corvan2/paperpage.h"
#include "tests/corvan2/readpages.h"

// Builds small pages whose text is turned, runs down in columns or is read from the right, and
// checks how it is read, where carets stand and what typing does to it. The fonts mostly have
// round widths, so places can be worked out by hand from the content operators. Places in a story
// count characters in reading order, while Hebrew and Arabic strings in the content run from left
// to right, so what is expected stands in them backwards. After a change, vnkShowStory or
// vnkChangeStory lays the story out before its lines and carets are measured.
TEST(Directions, TurnedTextIsUprightInItsFrame) {
  // The matrix turns the baseline so that it runs up the page from 50, 10. A step down of 6 in the
  // text becomes a step of 6 to the right, so the second line stands at x = 56.
  const EditedPage edited(pageWith("0 1 -1 0 50 10 Tm 6 TL (Up the page and) Tj T* (on.) Tj"));
  DKTLStory& story = onlyStory(edited);
  ASSERT_EQ(story.lines.size(), 2u);
  // On the page the lines stand side by side. Only in the frame of the story is the first one
  // above the second, whereas the caret below is given in the page's own directions.
  EXPECT_GT(story.lines[0].y, story.lines[1].y);
  const DKTLCaret caret = dkTLGetCaret(story, {0, false});
  EXPECT_NEAR(caret.foot.y, 10, 0.01) << "the line begins at the bottom of the page";
}

// The "V" encoding makes the text run down, and its codes are UCS-2, so the hex digits in a string
// are the Unicode values themselves.
constexpr char kVertical[] =
    "/Font<</F<</Type/Font/Subtype/Type0/BaseFont/Mincho/Encoding/UniJIS-UCS2-V/DescendantFonts[<</Type/Font"
    "/Subtype/CIDFontType0/BaseFont/Mincho/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)/Supplement 2>>>>]>>>>";

TEST(Directions, VersesThatRunDownAreNoCellsOfATable) {
  std::string content = "BT /F 8 Tf ";
  int letter = 0x3042;
  // Two verses, one above the other, with seven columns each at x = 180, 168 and so on to 108.
  // Each column is one letter three times, and the letters count on in reading order: from the
  // right to the left, the upper verse first.
  for (const int y : {95, 45})
    for (int x = 180; x > 100; x -= 12, ++letter) {
      char code[16];
      std::snprintf(code, sizeof code, "%04X", letter);
      content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm <" + code + code + code + "> Tj ";
    }
  const std::string text = read(EditedPage(PdfBuilder::Page(content + "ET", kVertical)).page());
  std::size_t last = 0;
  for (int i = 0x3042; i < letter; ++i) {
    // Three equal letters in a row are found only if a column was read downwards without a break.
    // If the verses were read as cells side by side, the places wouldn't rise from letter to
    // letter.
    const std::size_t at = text.find(istrtoUTF8(istr(3, static_cast<ichar>(i))));
    EXPECT_TRUE(at != std::string::npos && at >= last) << text;
    last = at;
  }
}

TEST(Directions, TextThatRunsDownFlowsToo) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 10 Tf 1 0 0 1 150 90 Tm <304230443046304830AB> Tj 1 0 0 1 134 90 Tm <304B304D> Tj ET", kVertical));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  ASSERT_EQ(stories.size(), 1);
  DKTLStory& story = *stories[0];
  ASSERT_EQ(story.lines.size(), 2);
  // Letters are 10 high at this size, so the carets before and behind the second one lie 10 apart.
  const DKTLCaret before = dkTLGetCaret(story, {1}), behind = dkTLGetCaret(story, {2});
  EXPECT_NEAR(before.foot.y - behind.foot.y, 10, 0.01) << "the next letter stands below";
  EXPECT_NEAR(before.head.x - before.foot.x, 10, 0.01) << "the caret lies level";
  DKTLSelection at{&story, 1, 1};
  ASSERT_EQ(dkTLInsertText(at, u"\u3044"), 0);
  ASSERT_EQ(vnkShowStory(story), 0);
  EXPECT_EQ(dkTLGetStr(story, 0, 4), u"\u3042\u3044\u3044\u3046");
  // Place 2 is now behind the new letter, which fills the space the old second one had, so the
  // caret stands where it stood before.
  EXPECT_NEAR(dkTLGetCaret(story, {2}).foot.y, behind.foot.y, 0.01);
}

// Word processors draw text that runs down letter by letter, in fonts for level lines.
static PdfBuilder lettersBelowEachOther() {
  // Columns stand at x = 60, 45 and 30, and each letter has a Tm of its own, 11 below the last.
  // The longest columns go from 80 down to 14.
  std::string content = "BT /F 10 Tf ";
  for (const auto& [x, letters] : {std::pair(60, "ABBACAB"), std::pair(45, "BBACABB"), std::pair(30, "AAB")})
    for (int i = 0; letters[i]; ++i)
      content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(80 - 11 * i) + " Tm (" + letters[i] + ") Tj ";
  // A, B and C are full-width ideographs and D is a Latin "a" of half the width, here so that a
  // letter that has to lie on its side can be typed.
  return PdfBuilder::Page(content + "ET",
                          "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Song/FirstChar 65/LastChar 68"
                          "/Widths[1000 1000 1000 500]/Encoding<</Differences[65/uni4E00/uni4E8C/uni4E09/a]>>>>>>");
}

TEST(Directions, LettersThatStandBelowEachOtherAreReadFromTheRight) {
  std::string letters;
  // Only the three ideographs are kept, so line breaks or spaces put between the columns don't
  // matter. The string expected is the three columns one after the other, the one at x = 60 first.
  for (const ichar each : vnkPageGetText(EditedPage(lettersBelowEachOther()).page()).text)
    if (each == 0x4E00 || each == 0x4E8C || each == 0x4E09)
      letters += each == 0x4E00 ? 'A' : each == 0x4E8C ? 'B' : 'C';
  EXPECT_EQ(letters, "ABBACABBBACABBAAB");
}

TEST(Directions, LettersThatStandBelowEachOtherFlowToo) {
  const EditedPage edited(lettersBelowEachOther());
  DKTLStory& story = onlyStory(edited);
  ASSERT_EQ(story.lines.size(), 3);
  const DKTLCaret before = dkTLGetCaret(story, {2});
  // The third letter has its baseline at 80 - 2 * 11 = 58. The caret lies at its top, 8.8 higher,
  // which is 66.8.
  EXPECT_NEAR(before.foot.y, 80 - 22 + 8.8, 0.01) << "above the third letter";
  EXPECT_NEAR(before.head.x - before.foot.x, 10, 0.01) << "the caret lies level";

  DKTLSelection at{&story, 2, 2};
  ASSERT_EQ(dkTLInsertText(at, u"\u4E09a"), 0);
  ASSERT_EQ(vnkShowStory(story), 0);
  ASSERT_EQ(story.lines.size(), 3);
  // Letters that stand upright are text objects of their own, so the index of an object is that of
  // its letter in the column.
  const auto matrixOf = [&](std::size_t line, std::size_t text) { return story.lines[line].texts.at(text)->matrix; };
  const auto expectAt = [](const DKMatrix& matrix, double x, double y) {
    EXPECT_NEAR(matrix.a, 1, 1e-6) << "it stands upright";
    EXPECT_NEAR(matrix.e, x, 0.01);
    EXPECT_NEAR(matrix.f, y, 0.01);
  };
  // The typed ideograph takes the place of the third letter, and the Latin one follows as object
  // 3.
  expectAt(matrixOf(0, 2), 60, 80 - 22);
  EXPECT_NEAR(matrixOf(0, 3).b, -1, 1e-6) << "a Latin letter lies on its side";
  expectAt(matrixOf(1, 0), 45, 80);
  // The column still holds seven: two old letters, the two typed ones and three more old ones. The
  // last two, "AB", now begin the column at x = 45.
  EXPECT_EQ(story.lines[1].first, 7) << "two letters have gone on to the next column";
}

namespace {

// Hebrew letters from "A" on, most of them half as wide as high; "Z" has no width. Files show them from left to right.
PdfBuilder hebrewPage(std::string_view content) {
  std::string font = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Sefer/FirstChar 32/LastChar 90/Widths[";
  // At size 10 most characters are thus 5 wide, "H" 6 and "I" 4. The tests below rely on these
  // widths.
  for (char c = 32; c <= 90; ++c) font += c == 'H' ? "600 " : c == 'I' ? "400 " : c == 'Z' ? "0 " : "500 ";
  font += "]/Encoding<</Differences[65";
  // The 26 names give "A" to "Z" the Hebrew letters in the order of Unicode: "A" is U+05D0, "B"
  // U+05D1 and "Z" U+05E9.
  for (int i = 57664; i < 57690; ++i) font += "/afii" + std::to_string(i);
  return PdfBuilder::Page(content, font + "]>>>>>>");
}
}  // namespace

TEST(Directions, TextFromTheRightFlowsFromThere) {
  // Both lines end at 190. The second one has a number.
  const EditedPage edited(hebrewPage("BT /F 10 Tf 100 80 Td (IH GFED GFED CBA) Tj 45 -12 Td (.BA 12 C) Tj ET"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  ASSERT_EQ(stories.size(), 1);
  DKTLStory& story = *stories[0];
  const auto read = [&] { return istrtoUTF8(dkTLGetStr(story, 0, dkTLStoryEnd(story))); };
  // The words come out reversed, letter by letter, but "12" keeps its order, and the full stop at
  // the left end of its line is the last character.
  EXPECT_EQ(
      read(),
      "\u05D0\u05D1\u05D2 \u05D3\u05D4\u05D5\u05D6 \u05D3\u05D4\u05D5\u05D6 \u05D7\u05D8 \u05D2 12 \u05D0\u05D1.");
  const auto caretAt = [&](std::uint32_t at) { return dkTLGetCaret(story, {at}).foot.x; };
  // The first line is 4 + 6 + 5 + 20 + 5 + 20 + 5 + 15 = 80 wide and starts at 100, so its right
  // end is 180. The next caret is one letter of 5 further left.
  EXPECT_NEAR(caretAt(0), 180, 0.01) << "the line begins at the right";
  EXPECT_NEAR(caretAt(1), 175, 0.01);
  // The first line has 16 characters, then come a space, one letter and another space.
  const std::uint32_t one = 19;
  ASSERT_EQ(dkTLGetStr(story, one, one + 2), u"12");
  EXPECT_LT(caretAt(one), caretAt(one + 1)) << "numbers run to the right";

  DKTLSelection at{&story, 3, 3};
  ASSERT_EQ(dkTLInsertText(at, u"\u05D0"), 0);
  ASSERT_EQ(vnkShowStory(story), 0);
  EXPECT_NEAR(caretAt(0), 180, 0.01) << "what was there stays";
  // Four letters of 5 lie to the right of this caret: 180 - 20 = 160. A click at that point,
  // tested below, must lead back to place 4.
  EXPECT_NEAR(caretAt(4), 160, 0.01);
  // Hebrew letters take two bytes each in UTF-8, so 8 bytes are the first four.
  EXPECT_EQ(read().substr(0, 8), "\u05D0\u05D1\u05D2\u05D0");
  EXPECT_EQ(dkTLCharNearest(story, edited.page(), {160, 82}), DKTLPlace{4});

  // Taken after the typing, as the start of the second line may have changed. The same place is
  // measured again below, when the paragraph goes to the left.
  const std::uint32_t second = story.lines[1].first;
  const double right = caretAt(second);
  ASSERT_EQ(dkTLSelectSetParaFormat(at, {.align = DKTLAlign::Left}), 0);
  ASSERT_EQ(vnkShowStory(story), 0);
  EXPECT_LT(caretAt(second), right - 10) << "people call the sides what they see";
  EXPECT_EQ(dkTLSelectGetParaFormat(at).align, DKTLAlign::Left);
}

// And back up, when it gets shorter again.
TEST(Directions, TextFromTheRightMovesWhatStandsBelowIt) {
  const std::string line = "(ABCD EFG ABCDE FG ABCD EFGA BCDEF GABC DEFG ABCDE FGA BCDEFG ABCD EFGAB) Tj ";
  const PaperPage edited(hebrewPage("BT /F 5 Tf 7 TL 10 90 Td " + line + "T* " + line +
                                    "160 -7 Td (ABCD EFGA.) Tj ET 10 55 180 12 re S BT /F 5 Tf 160 59 Td (GFEDCB) Tj "
                                    "ET"));
  // Gives the middle of the first path on the page, which is the frame drawn around the lower
  // text, or 0 if there is none. Dividing by kTimes brings it back to the units of the content,
  // where the frame goes from 55 to 67 and its middle is 61.
  const auto borderAt = [&edited] {
    const DKGroup* root = dkPageGetContent(edited.page())->root;
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
      if (each->kind == DKVisualKind::Path) return rectCentre(each->bbox).y / kTimes;
    return 0.0;
  };
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  DKTLStory& story = *stories.at(0);
  const double size = story.lines[0].size;
  DKTLSelection at{&story, 4, 4};
  // Two words of 30 letters with a space behind each are 62 characters, or 155 at 2.5 each. That
  // is less than a full line of 177.5, so the three lines become four and the frame goes down by
  // one leading of 7.
  const istr more(30, u'\u05D0');
  ASSERT_EQ(vnkChangeStory(story, [&](DKTLStory&) { return dkTLInsertText(at, more + u" " + more + u" "); }), 0);
  EXPECT_EQ(story.lines.size(), 4);
  // The text must make room by moving what is below it, not by getting smaller.
  EXPECT_EQ(story.lines.back().size, size);
  EXPECT_NEAR(borderAt(), 61 - 7, 0.1);
  // Covers exactly the 62 typed characters, so the paragraph is what it was and the frame has to
  // return.
  DKTLSelection typed{&story, 4, 4 + 62};
  ASSERT_EQ(vnkChangeStory(story, [&](DKTLStory&) { return dkTLSelectionDelete(typed); }), 0);
  EXPECT_NEAR(borderAt(), 61, 0.1);
}

// As an alef does over its lam in some fonts. Lines with numbers tell their order.
TEST(Directions, LettersThatLieOverEachOtherKeepTheirOrderInTheFile) {
  // "Z" has no width and lies where "B" ends and "A" begins, with tiny shifts of 0.05 and 0.1
  // around it. From the right the word reads A, Z, B, C; sorting by place alone couldn't tell that
  // order reliably.
  EditedPage edited(hebrewPage("BT /F 10 Tf 100 80 Td [(FED 12 CB) 5 (Z) -10 (A GFE)] TJ ET"));
  // Each pass replaces the first letter of the line, then saves and reopens the page. The order
  // must therefore survive being written and read twice, not just the change in memory.
  for (const istrview typed : {u"\u05D1\u05D1", u"\u05D2"}) {
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    DKTLSelection at{stories.at(0), 0, 1};
    ASSERT_EQ(vnkChangeStory(*stories[0], [&](DKTLStory&) { return dkTLInsertText(at, typed); }), 0);
    edited.SaveAndReopen(false);
  }
  EXPECT_NE(read(edited.page()).find("\u05D0\u05E9\u05D1\u05D2 12"), std::string::npos) << read(edited.page());
}

TEST(Directions, RowsGrowWithCellsThatAreReadFromTheRight) {
  // The rules make two rows between 40, 55 and 70, and two columns between 10, 130 and 190. The
  // cell typed into is the upper right one; the one below it is used to see whether the row grows.
  const PaperPage edited(
      hebrewPage("10 40 m 190 40 l S 10 55 m 190 55 l S 10 70 m 190 70 l S 10 40 m 10 70 l S 130 40 m "
                 "130 70 l S 190 40 m 190 70 l S BT /F 8 Tf 160 60 Td (GFEDCB) Tj -60 0 Td (CBAD) "
                 "Tj 65 -15 Td (EDCAB) Tj -65 0 Td (BCAD) Tj ET"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  const auto storyOf = [&](istrview text) {
    return *std::ranges::find_if(
        stories, [text](const DKTLStory* story) { return dkTLGetStr(*story, 0, dkTLStoryEnd(*story)) == text; });
  };
  DKTLStory& cell = *storyOf(u"\u05D1\u05D2\u05D3\u05D4\u05D5\u05D6");
  // Noted before the change, since the growing row moves this cell.
  const double below = storyOf(u"\u05D1\u05D0\u05D2\u05D3\u05D4")->lines[0].y;
  DKTLSelection at{&cell, 6, 6};
  // With 7 more characters the cell has 13, which are 52 wide. The text keeps 6 free at the right,
  // so only 2 would be left before the rule at 130, and the line breaks at the space.
  ASSERT_EQ(
      vnkChangeStory(cell, [&](DKTLStory&) { return dkTLInsertText(at, u" \u05D0\u05D1\u05D2\u05D3\u05D4\u05D5"); }),
      0);
  ASSERT_EQ(cell.lines.size(), 2);
  // The second line isn't cut off: the row has become high enough for it.
  EXPECT_FALSE(cell.lines[1].flags & DKTL_LINE_OVERSET);
  // The stories are asked for again so that the cell below is measured where it stands after the
  // row has grown.
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  EXPECT_LT(storyOf(u"\u05D1\u05D0\u05D2\u05D3\u05D4")->lines[0].y, below - 5);
}

TEST(Directions, TextFromTheRightThatIsPrintedTwiceIsOneBoldText) {
  const EditedPage edited(hebrewPage("BT /F 10 Tf 100 80 Td (CBA FED) Tj .2 0 Td (CBA FED) Tj ET"));
  DKTLStory& story = onlyStory(edited);
  EXPECT_EQ(dkTLGetStr(story, 0, dkTLStoryEnd(story)), u"\u05D3\u05D4\u05D5 \u05D0\u05D1\u05D2");
  EXPECT_EQ(dkTLSelectGetFormat({&story, 0, 3}).bold, true);
}

TEST(Directions, ArabicLettersJoinAsTheTextAroundThemDoes) {
  // Beh at the start, in the middle, at the end of a word and alone; files show words from left to right.
  const EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 100 80 Td (D CBBA CBA CA) Tj ET",
                                           "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Kitab/FirstChar 32/LastChar "
                                           "68/Widths[300 0 0 0 0 0 0 0 0 0 0 0 0 0 "
                                           "0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 500 400 600 700]"
                                           "/Encoding<</Differences[65/uniFE91/uniFE92/uniFE90/uniFE8F]>>>>>>"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  ASSERT_EQ(stories.size(), 1);
  DKTLStory& story = *stories[0];
  // Gives the codes of the font in reading order, with a full stop for a character that has none,
  // such as the one at the end of the story. Codes show the forms: A begins a word, B joins on
  // both sides, C ends a word and D stands alone.
  const auto codes = [&] {
    std::string all;
    for (const DKTLChar& c : story.chars) all += c.length ? static_cast<char>(c.code) : '.';
    return all;
  };
  ASSERT_EQ(codes(), "AC ABC ABBC D.");
  DKTLSelection at{&story, 2, 2};
  // Typed behind "AC", the letter becomes the new end, and the former C must change to B since it
  // now joins on both sides.
  ASSERT_EQ(dkTLInsertText(at, u"\u0628"), 0);
  EXPECT_EQ(codes(), "ABC ABC ABBC D.");
  ASSERT_EQ(dkTLInsertText(at, u" "), 0);
  // Between two spaces the same letter has no neighbour to join, so it takes the form D.
  ASSERT_EQ(dkTLInsertText(at, u"\u0628"), 0);
  EXPECT_EQ(codes(), "ABC D ABC ABBC D.");
  // Three steps back remove the single letter, the space and the C before it. The B left at the
  // end must turn into C again.
  ASSERT_EQ(dkTLDeleteChar(at, true), 0);
  ASSERT_EQ(dkTLDeleteChar(at, true), 0);
  ASSERT_EQ(dkTLDeleteChar(at, true), 0);
  EXPECT_EQ(codes(), "AC ABC ABBC D.");

  // No other font has all of their forms.
  DKTLSelection all{&story, 0, 11};
  DKFont* font = story.styles[story.chars[0].style].font;
  ASSERT_EQ(dkTLSelectSetFormat(all, {.bold = true}), 0);
  EXPECT_EQ(dkTLSelectGetFormat(all).bold, true);
  // Bold has to come from something other than a change of font, or letters would lose the forms
  // that only this one has.
  EXPECT_EQ(story.styles[story.chars[0].style].font, font);
  EXPECT_EQ(codes(), "AC ABC ABBC D.");
}

// Word processors fill Arabic lines by longer joints. A line that is set anew has none of them, and so more room.
TEST(Directions, JointsThatFilledALineGoWithIt) {
  // "_" is the joint, for which ToUnicode below has no entry. With one in each word the two long
  // lines are 4 * 20 + 3 * 5 = 95 wide, from 100 to 195, and the short last one ends at 195 too,
  // so the paragraph counts as justified.
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 10 Tf 100 80 Td (AB_C A_BC BC_A CB_A) Tj 0 -12 Td (BA_C AB_C CA_B A_CB) Tj 80 -12 Td (ABC) Tj ET",
      "/Font<</F 5 0 R>>");
  std::string widths;
  for (char c = ' '; c <= '_'; ++c) widths += c == 'A' ? " 400" : c == 'C' ? " 600" : " 500";
  // The objects refer to each other by number, so the order of the calls matters: this font is 5,
  // its descriptor 6, the font file 7 and the ToUnicode map 8.
  pdf.Add("<</Type/Font/Subtype/TrueType/BaseFont/Kitab/FirstChar 32/LastChar 95/Widths[" + widths +
          "]/ToUnicode 8 0 R/FontDescriptor 6 0 R>>");
  pdf.Add("<</Type/FontDescriptor/FontName/Kitab/Flags 4/FontFile2 7 0 R>>");
  pdf.AddStream("", readWholeFile("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"));
  pdf.AddStream("", "4 beginbfchar <20> <0020> <41> <0628> <42> <0633> <43> <0645> endbfchar");
  const EditedPage edited(pdf);
  DKTLStory& story = onlyStory(edited);
  ASSERT_EQ(story.lines.size(), 3u);
  ASSERT_EQ(story.paras[0].props.align, DKTLAlign::Justify);
  // Joins the bytes of the line's text objects in the order of the objects, which need not be that
  // of their places.
  const auto codesOf = [](const DKTLLine& line) {
    std::string codes;
    for (const DKText* text : line.texts)
      for (std::uint32_t i = 0; i < text->pieceCount; ++i) codes.append(text->pieces[i].bytes, text->pieces[i].length);
    return codes;
  };
  DKTLSelection at{&story, 1, 1};
  // Removes the first letter read, the "A" at the right end of "CB_A". Without joints the line is
  // then 71 wide, so a space and the next word, 5 + 15, still fit into 95.
  ASSERT_EQ(dkTLDeleteChar(at, true), 0);
  ASSERT_EQ(vnkShowStory(story), 0);
  EXPECT_EQ(codesOf(story.lines[0]), " ABC ABC BCA CBACB") << "the word that came up is an object of its own";
}

TEST(Directions, CellsThatAreReadFromTheRightBeginThere) {
  // Both texts of the left column begin at 12 and both of the right one end at 186, while their
  // other ends differ. These common edges are what shows the alignment.
  const EditedPage edited(
      hebrewPage("10 40 m 190 40 l S 10 55 m 190 55 l S 10 70 m 190 70 l S 10 40 m 10 70 l S 100 40 m 100 70 l S "
                 "190 40 m 190 70 l S BT /F 8 Tf 162 60 Td (GFEDCB) Tj -150 0 Td (CBAD) Tj 154 -15 Td (EDCAB) Tj "
                 "-154 0 Td (BCADE) Tj ET"));
  VNKProgress progress;
  VNKContent content;
  ASSERT_EQ(vnkDocReadContent(edited.doc(), {0}, {}, progress, content), 0);
  ASSERT_EQ(content.items.size(), 1U);
  const auto* table = std::get_if<VNKTable>(&content.items[0].what);
  ASSERT_TRUE(table);
  // Looks at the first paragraph of a cell in the top row.
  const auto alignOf = [&](std::size_t column) {
    return std::get<ParaInfo>(table->rows[0][column].items[0].what).props.align;
  };
  EXPECT_EQ(alignOf(0), DKTLAlign::Right) << "it ends at the left";
  EXPECT_EQ(alignOf(1), DKTLAlign::Left);
}

// A number by itself shows no direction.
TEST(Directions, NumbersInCellsGrowToTheLeftWhereThePageIsReadFromTheRight) {
  // The number goes from 88 to 96 in the column between 10 and 100, near its right rule, as the
  // word below it does, which ends at 98.
  const EditedPage edited(
      hebrewPage("10 40 m 190 40 l S 10 55 m 190 55 l S 10 70 m 190 70 l S 10 40 m 10 70 l S 100 40 m 100 70 l S "
                 "190 40 m 190 70 l S BT /F 8 Tf 162 60 Td (GFEDCB) Tj -74 0 Td (12) Tj 78 -15 Td (EDCAB) Tj "
                 "-88 0 Td (BCADE) Tj ET"));
  // Measures the right edge of the last digit. A number that isn't found gives 0, so the
  // comparison fails instead of reading a wrong box.
  const auto endOf = [&](istrview number) {
    const DKPageText text = vnkPageGetText(edited.page());
    const std::size_t at = text.text.find(number);
    return at == istr::npos ? 0 : text.boxes[at + number.size() - 1].right;
  };
  const double end = endOf(u"12");
  typeBehind(edited.page(), u"12", u"345");
  // Five digits are 20 wide, so with the right edge held at 96 the number must now begin near 76.
  EXPECT_NEAR(endOf(u"12345"), end, 0.5);
}

// Browsers draw each of them by itself, and the vowel under the first letter begins where the next letter does.
TEST(Directions, VowelsAndTonesOfThaiStayAtTheirLetters) {
  // The letters begin at 20, 25.05, 25.03, 25.00, 25.02 and 30.02. The second consonant, D, thus
  // starts left of the vowel B and the tone C that belong to the first one, and reading by place
  // alone would put it before them.
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 10 Tf 20 80 Td (A) Tj 5.05 0 Td (B) Tj -.02 0 Td (C) Tj -.03 0 Td (D) Tj .02 0 Td (E) Tj 5 0 Td (A) Tj ET",
      "/Font<</F 5 0 R>>");
  pdf.Add(
      "<</Type/Font/Subtype/TrueType/BaseFont/Sara/FirstChar 65/LastChar 69/Widths[500 1 1 500 1]/ToUnicode 8 0 R"
      "/FontDescriptor 6 0 R>>");
  pdf.Add("<</Type/FontDescriptor/FontName/Sara/Flags 4/FontFile2 7 0 R>>");
  pdf.AddStream("", readWholeFile("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"));
  pdf.AddStream("", "5 beginbfchar <41> <0E23> <42> <0E39> <43> <0E49> <44> <0E08> <45> <0E35> endbfchar");
  const EditedPage edited(pdf);
  DKTLStory& story = onlyStory(edited);
  EXPECT_EQ(dkTLGetStr(story, 0, dkTLStoryEnd(story)), u"รู้จีร");
  // Place 5 is behind the second consonant and its vowel. The typed tone becomes character 5 and
  // the typed consonant character 6.
  DKTLSelection at{&story, 5, 5};
  ASSERT_EQ(dkTLInsertText(at, u"้ร"), 0) << vnkErrorMessage();
  const auto riseOf = [&story](std::uint32_t i) { return story.styles[story.chars[i].style].rise; };
  // The vowel at 4 already stands above its consonant, so the tone needs a higher rise to clear
  // it. The consonant behind it must be back on the baseline of the first letter.
  EXPECT_GT(riseOf(5), riseOf(4)) << "the tone stands over the vowel";
  EXPECT_EQ(riseOf(6), riseOf(0));
}
