// What is replaced on a page, and nothing else.
#include "corvan2/doc/replace/vnkreplace.h"

#include "corvan2/flow/net/pageguard.h"
#include "dkd/form/dkfield.h"
#include "tests/corvan2/flowingpages.h"

TEST(Replace, OnlyAShadowChangesTogetherWithItsWords) {
  // In Helvetica at size 10, "hel" is 5.56 + 5.56 + 2.22 = 13.34 points wide, so "lo" in the
  // second case goes on just where it ends. A copy moved by 1 and -1 lies on its original and
  // changes with it, while one 12 points lower is a line of its own.
  const struct {
    const char *content, *expected;
    istr old, with;
  } kCases[] = {{"(hello) Tj", "hexlo", u"l", u"x"},
                {"(hel) Tj 13.34 0 Td (lo) Tj", "hexlo", u"l", u"x"},
                {"(hello) Tj 1 -1 Td (hello) Tj", "jelly jelly", u"hello", u"jelly"},
                {"(hello) Tj 0 -12 Td (hello) Tj", "jelly hello", u"hello", u"jelly"}};
  for (const auto& [content, expected, old, with] : kCases) {
    const EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 10 40 Td " + std::string(content) + " ET", kFonts));
    DKReplaceCount count;
    // The 0 at the end restricts the change to the first match: only the first of the two "l"
    // becomes "x".
    EXPECT_EQ(vnkPageReplaceText(edited.page(), {{old}, with}, count, 0), 0);
    istr text = vnkPageGetText(edited.page()).text;
    // Texts on separate lines come with a line break between them, which the expected strings
    // write as a blank.
    std::ranges::replace(text, u'\n', u' ');
    EXPECT_EQ(istrtoUTF8(text), expected);
  }
}

TEST(Replace, WiderWordsOfAsManyLettersLieOnNoOthers) {
  // In Helvetica at size 8 the old word is about 11 points wide and the new one about 43, but the
  // other text begins 20 points after the start of the word. An equal number of letters therefore
  // doesn't mean that there is room.
  const EditedPage edited(
      PdfBuilder::Page("BT /F 8 Tf 10 40 Td (illlli) Tj /F 5 Tf 20 0 Td (another text) Tj ET", kFonts));
  DKReplaceCount count;
  EXPECT_EQ(vnkPageReplaceText(edited.page(), {{u"illlli"}, u"WMWMWM"}, count), 0);
  EXPECT_EQ(vnkPageCountHarm(edited.page()).Sum(), 0);
}

// As those of a logo are, which lie on each other on the next page, too.
TEST(Replace, LettersThatAreSetIntoEachOtherMayMoveToTheNextPage) {
  std::string content = column(10, 90, 0, 13) + column(105, 90, 13, 13);
  // Each 500 in TJ moves back by half an em, 2.5 points at size 5, so A and T overlap the letter
  // before them, and Ts lifts the A by 1. The last "(" opens the string again for the rest of the
  // sentence.
  content.replace(content.find("(125 "), 5, "(125 L) Tj 1 Ts [500 (A)] TJ 0 Ts [500 (T)] TJ (");
  const EditedPage edited(
      pages("BT /F 5 Tf " + content + "ET", "BT /F 5 Tf " + column(10, 90, 26, 13) + column(105, 90, 39, 5) + "ET"));
  DKReplaceCount count;
  // The added sentence lengthens the text early in the first column, so that what stands at the
  // end of the second has to move on. The overlap within the logo must not count as a collision
  // then.
  EXPECT_EQ(vnkPageReplaceText(edited.page(), {{u"103 goes"}, u"103." + istr(kSentence) + u" It goes"}, count), 0);
  EXPECT_EQ(count.replaced, 1);
  EXPECT_EQ(count.collided, 0);
  EXPECT_NE(placeOf(edited.page(1), u"125"), "");
}

// Only the one that says the same in the same place.
TEST(Replace, AFieldThatRepeatsThePageChangesWithIt) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 40 Td (113,700) Tj ET", kFonts);
  const auto field = [](const char* name, const char* rect) {
    return "<</Type/Annot/Subtype/Widget/FT/Tx/V(113,700)/DA(/F 10 Tf 0 g)/T(" + std::string(name) + ")/Rect[" + rect +
           "]>>";
  };
  // The whole page object is replaced, so its contents and fonts have to be named again beside the
  // new annotations.
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) + ">>/Annots[" +
                     field("same", "5 35 80 52") + field("other", "100 35 180 52") + "]>>");
  const EditedPage edited(pdf);
  DKReplaceCount count;
  EXPECT_EQ(vnkPageReplaceText(edited.page(), {{u"3,7"}, u"7,0"}, count), 0);
  EXPECT_EQ(count.replaced, 1);
  const std::vector<DKDict*> widgets = dkPageGetWidgets(edited.page());
  ASSERT_EQ(widgets.size(), 2);
  // "3,7" lies inside the number: 11 + 3,7 + 00 becomes 11 + 7,0 + 00. The second field has the
  // same value but stands at x 100, away from the text at x 10.
  EXPECT_EQ(dkAcroFormGetValue(widgets[0]), u"117,000");
  EXPECT_EQ(dkAcroFormGetValue(widgets[1]), u"113,700");
}

// Both paragraphs stay, for one part of the phrase is the same.
TEST(Replace, APhraseMayGoOnInTheNextParagraph) {
  const struct {
    istr old, with;
    const char* expected;
  } kCases[] = {{u"5621, Salem", u"5621, Lowell", "Mail to: Tax Office, PO Box 5621,\nLowell, ND 58506-5621"},
                {u"5621, Salem", u"77, Salem", "Mail to: Tax Office, PO Box 77,\nSalem, ND 58506-5621"},
                {u"5621, Salem", u"77 Lowell", "Mail to: Tax Office, PO Box 5621,\nSalem, ND 58506-5621"}};
  for (const auto& [old, with, expected] : kCases) {
    const EditedPage edited(PdfBuilder::Page(
        "BT /F 6 Tf 7 TL 10 40 Td (Mail to: Tax Office, PO Box 5621,) Tj T* (Salem, ND 58506-5621) Tj ET", kFonts));
    DKReplaceCount count;
    EXPECT_EQ(vnkPageReplaceText(edited.page(), {{old}, with}, count), 0);
    // "5621," or ", Salem" is common to old and new in the first two cases, which tells what
    // belongs to which paragraph. "77 Lowell" shares nothing with the old phrase, so the match is
    // counted as left and the page stays as it was.
    EXPECT_EQ(count.left, with == u"77 Lowell" ? 1 : 0);
    EXPECT_EQ(istrtoUTF8(dkPageTextGetLines(vnkPageGetText(edited.page()))), expected);
  }
}

// Its first word ends a paragraph, and the next page begins with the second one, too.
TEST(Replace, APhraseInTwoParagraphsDoesNotGoOnOnTheNextPage) {
  const auto lines = [](const std::string& first, const std::string& second) {
    return "BT /F 5 Tf 10 40 Td (" + first + ") Tj 0 -14 Td (" + second + ") Tj ET";
  };
  const EditedPage edited(pages(lines("We know the market of each sovereign", "CDS markets are young."),
                                lines("CDS contracts are old.", "They end here.")));
  DKReplaceCount count;
  // The match is "sovereign" with the "CDS" of the paragraph below it. Had it been joined to the
  // next page, the "CDS" there would be gone.
  EXPECT_EQ(vnkDocReplaceText(edited.doc(), {{u"sovereign CDS"}, u"sovereign credit swap"}, nullptr, count), 0);
  EXPECT_EQ(count.replaced, 1);
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(edited.page(1)).text).substr(0, 13), "CDS contracts");
}

// Each line of such a label is a text by itself, with those of other rows between them.
TEST(Replace, ALabelMayGoOnBelowItself) {
  const std::vector<std::vector<std::string>> rows{{"12 Repairs that", "12", "23 Taxes", "23"},
                                                   {"nobody claims", "", "24 Fees", "24"},
                                                   {"elsewhere", "", "25 Rent", "25"},
                                                   {"13 Feed", "13", "26 Fuel", "26"},
                                                   {"14 Seeds", "14", "27 Oil", "27"}};
  // The strings are written row by row, so "12", "23 Taxes" and "23" come between "12 Repairs
  // that" and "nobody claims", which stands 12 points below it.
  std::string content = "BT /F 8 Tf ";
  for (int row = 0; row < 5; ++row)
    for (int column = 0; column < 4; ++column)
      content += "1 0 0 1 " + std::to_string(std::array{10, 100, 140, 220}[static_cast<std::size_t>(column)]) + " " +
                 std::to_string(80 - 12 * row) + " Tm (" +
                 rows[static_cast<std::size_t>(row)][static_cast<std::size_t>(column)] + ") Tj ";
  const struct {
    istr old, with;
    int replaced;
    std::vector<istr> now;
  } kCases[] = {
      {u"that nobody claims elsewhere", u"that you claim elsewhere", 1, {u"Repairs that", u"you claim", u"elsewhere"}},
      {u"repairs that nobody claims elsewhere", u"Paint", 1, {u"12 Paint"}},
      {u"claims elsewhere", u"claims in another form", 1, {u"nobody claims", u"in another form"}},
      {u"that elsewhere", u"any", 0, {u"Repairs that", u"elsewhere"}}};
  // Words common to old and new stay on their own lines, as "that" and "elsewhere" do in the first
  // case. With "Paint" all three lines shrink into the first, and its number stays. "that
  // elsewhere" isn't found, because a match can't skip the line between them.
  for (const auto& [old, with, replaced, now] : kCases) {
    const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
    DKReplaceCount count;
    EXPECT_EQ(vnkPageReplaceText(edited.page(), {{old}, with}, count), 0);
    EXPECT_EQ(count.replaced, replaced) << istrtoUTF8(old);
    const istr text = vnkPageGetText(edited.page()).text;
    for (const istr& line : now)
      EXPECT_NE(text.find(line), istr::npos) << istrtoUTF8(line) << " in " << istrtoUTF8(text);
    for (const istrview other : {u"23 Taxes", u"24 Fees", u"25 Rent", u"13 Feed"})
      EXPECT_NE(text.find(other), istr::npos);
  }
}
