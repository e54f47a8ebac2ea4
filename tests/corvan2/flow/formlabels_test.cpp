// Small changes in forms and dense print.
#include "corvan2/flow/rows/emptycell.h"
#include "dkd/visual/dktextreplace.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// The places of all letters, one by one.
std::vector<Rect> placesOf(const EditedPage& edited) {
  return vnkPageGetText(edited.page()).boxes;
}

// Only the left and bottom edges are compared, so a letter may be replaced by one of another width
// as long as it begins at the same place. The sizes are asserted first because the loop uses one
// index for both lists.
void expectSame(const std::vector<Rect>& before, const std::vector<Rect>& now, const std::string& what) {
  constexpr double kSame = 0.1;  // points
  ASSERT_EQ(before.size(), now.size()) << what;
  for (std::size_t i = 0; i < now.size(); ++i) {
    EXPECT_NEAR(now[i].left, before[i].left, kSame) << what << ", letter " << i;
    EXPECT_NEAR(now[i].bottom, before[i].bottom, kSame) << what << ", letter " << i;
  }
}

PdfBuilder withField(const std::string& content, const std::string& place) {
  PdfBuilder pdf = PdfBuilder::Page(content, kFonts);
  // This replaces the whole page object, so its resources have to be given again or the text would
  // have no fonts. The field gives the page a form, and place holds the four numbers of its
  // rectangle.
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                     ">>/Annots[<</Subtype/Widget/FT/Tx/T(Name)/Rect[" + place + "]>>]>>");
  return pdf;
}

// How many of its letters are seen, and where its first line stands.
struct Shown {
  std::size_t letters = 0;
  double first = 0;
};
// Looks for the story whose text starts with the given words. Only letters in lines that fit are
// counted, so text that has no room lowers the number. Without such a story both values are zero.
Shown find(const EditedPage& edited, istrview begin) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  for (const DKTLStory* story : stories) {
    if (!dkTLGetStr(*story, 0, dkTLStoryEnd(*story)).starts_with(begin)) continue;
    Shown shown{0, story->lines.front().y};
    for (const DKTLLine& line : story->lines)
      if (!(line.flags & DKTL_LINE_OVERSET)) shown.letters += line.end - line.first;
    return shown;
  }
  return {};
}

// Counts them in all texts of the page, whichever story they belong to, so a line to write on
// still counts when it has moved to another place or row.
std::ptrdiff_t countUnderscores(const EditedPage& page) {
  std::ptrdiff_t signs = 0;
  for (const DKVisual* each = page.root()->first; each; each = dkVisGetNextInTree(each, page.root()))
    if (each->kind == DKVisualKind::Text)
      signs += std::ranges::count(dkTextGetString(static_cast<const DKText*>(each)), u'_');
  return signs;
}

}  // namespace

// The same change is made on two copies of one page, once by replacing the year and once by
// deleting its last digit and typing another. Replacing may move no letter, and typing must lead
// to the same text.
TEST(FormLabels, AWordAsWideAsTheOneBeforeItMovesNothing) {
  // Tw widens each blank of a line, and here every line has its own value, as justified lines do.
  // In the second case -900 moves the words 900 / 1000 * 5 = 4.5 points away from the 17, a gap
  // with no blank in it.
  const struct {
    const char *what, *content;
  } cases[] = {
      {"justified lines",
       "5 Tw (The sum of all that was paid in 2013) Tj T* 1 Tw (is given with the other amounts here) Tj "
       "T* 0 Tw (and once more below.) Tj"},
      {"a number with white behind it", "[(17) -900 (The credit of 2013 that is left over)] TJ"},
  };
  for (const auto& [what, content] : cases) {
    const PdfBuilder pdf = PdfBuilder::Page("BT /F 5 Tf 6 TL 10 80 Td " + std::string(content) + " ET", kFonts);
    const EditedPage replaced(pdf), typed(pdf);
    const std::vector<Rect> before = placesOf(replaced);
    DKReplaceCount count;
    ASSERT_EQ(vnkPageReplaceText(replaced.page(), {{u"2013"}, u"2014"}, count), 0);
    EXPECT_EQ(count.replaced, 1) << what;
    expectSame(before, placesOf(replaced), what);
    Typed year(typed, u"2013");
    year.Delete(1);
    year.Type(u"4");
    EXPECT_EQ(vnkPageGetText(typed.page()).text, vnkPageGetText(replaced.page()).text) << what << ", typed";
  }
}

// The new words are as wide as the old ones with their stretched blank, but have more blanks, which are stretched, too.
TEST(FormLabels, MoreWordsHaveNoRoomBetweenThoseOfAJustifiedLine) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 6 TL 10 80 Td 1.25 Tw (and all of it was handed over to the) Tj T* "
                       "1.5 Tw (education providers. This also holds) Tj T* 0.625 Tw "
                       "(for all that is paid by the state, and) Tj T* 0 Tw (it ends.) Tj ET",
                       evenFont()));
  DKReplaceCount count;
  // The old words are 19 letters with one blank, the new ones 20 with two, and Tw adds 1.5 to each
  // blank of this line.
  ASSERT_EQ(vnkPageReplaceText(edited.page(), {{u"education providers"}, u"schools and colleges"}, count), 0);
  const DKPageText text = vnkPageGetText(edited.page());
  const std::size_t end = text.text.find(u"colleges. This");
  ASSERT_NE(end, istr::npos) << istrtoUTF8(text.text);
  // "colleges" has eight letters, so index 7 is its last one and 8 the full stop behind it. The
  // full stop may not begin before that letter ends, or the new words would run into what follows.
  EXPECT_GT(text.boxes[end + 8].left, text.boxes[end + 7].right - 0.1);
}

// Borders are drawn in pieces, one for each cell.
TEST(FormLabels, LeaveTheBorderOfACellThatTheyFill) {
  const EditedPage edited(
      PdfBuilder::Page("9.2 37.2 53.3 .7 re f 8.4 37 .8 1 re f 62.5 37 .8 1 re f "
                       "BT /F 5 Tf 10 40 Td (Neck and shoulder pain) Tj ET",
                       evenFont()));
  DKReplaceCount count;
  ASSERT_EQ(vnkPageReplaceText(edited.page(), {{u"Neck and shoulder pain"}, u"Pain in the neck and arms"}, count), 0);
  EXPECT_EQ(count.replaced, 1);
  // The lower border, from 9.2 to 62.5, is drawn first and is therefore the first child of the
  // root. It lies just under the words, like a line that underlines them, but it must not move
  // when they get longer.
  EXPECT_NEAR(dkPageGetContent(edited.page())->root->first->bbox.left, 9.2, 0.01);
}

// One of its numbers stands right above the words.
TEST(FormLabels, WhatAChartMeasuresStaysInTheMiddleBelowItsNumbers) {
  // The numbers are 30 apart and rise by 5, so one unit is 6 points: 155 belongs at 20 + 6 * 5 =
  // 50. The check below uses the same rule.
  std::string numbers;
  for (int i = 0; i < 5; ++i)
    numbers += "1 0 0 1 " + std::to_string(20 + 30 * i) + " 22 Tm (" + std::to_string(150 + 5 * i) + ") Tj ";
  const EditedPage edited(PdfBuilder::Page("0.5 w 24 30 120 60 re S 30 40 m 60 70 l 100 60 l 140 85 l S BT /F 5 Tf " +
                                               numbers + "1 0 0 1 75.75 14 Tm (T [MeV]) Tj ET",
                                           evenFont()));
  DKReplaceCount count;
  ASSERT_EQ(vnkPageReplaceText(edited.page(), {{u"T [MeV]"}, u"Temperature [MeV]"}, count), 0);
  EXPECT_EQ(count.replaced, 1);
  const DKPageText text = vnkPageGetText(edited.page());
  for (const istrview number : {u"150", u"155", u"160", u"165", u"170"})
    EXPECT_NEAR(text.boxes[text.text.find(number)].left, 20 + 6 * (std::stoi(istrtoUTF8(number)) - 150), 0.1);
  const std::size_t label = text.text.find(u"Temperature");
  // The chart runs from 24 to 144, so its middle is 84. The new label has 17 letters and index 16
  // is its last; its left and right edges add up to twice the middle if it is centred.
  EXPECT_NEAR(text.boxes[label].left + text.boxes[label + 16].right, 2 * 84, 2);
}

// The cell of the head goes from 60 to 100 and from 50 to 72, too narrow for the longer words on
// one line. They have to be broken, and the first line moves up into the white above it. The field
// lies outside the table.
TEST(FormLabels, GrowIntoTheWhiteOfTheirCell) {
  const EditedPage edited(withField(
      "BT /F 6 Tf 62 57 Td (Property) Tj 40 0 Td (Number) Tj -40 -18 Td (A) Tj 40 0 Td (12) Tj ET 0.5 w 60 30 "
      "m 140 30 l 60 50 m 140 50 l 60 72 m 140 72 l 60 30 m 60 72 l 100 30 m 100 72 l 140 30 m 140 72 l S",
      "150 30 190 46"));
  const double before = find(edited, u"Property").first;
  Typed label(edited, u"Property");
  label.Type(u" in the year 2014");
  const Shown grown = find(edited, u"Property");
  // "Property" has 8 letters and 17 are typed; the count has one more than these 25.
  EXPECT_EQ(grown.letters, 26) << "nothing is hidden";
  EXPECT_GT(grown.first, before + 1);
  EXPECT_LT(grown.first + 0.75 * label.Size(), 72) << "its letters stand below the line";
  // left is lowered before the body runs, so it goes from 25 down to 9. These are 17 deletions,
  // which take away just what was typed.
  for (std::size_t left = 26; left-- > 9;) {
    label.Delete(1);
    EXPECT_EQ(find(edited, u"Property").letters, left) << "nor while it gets shorter";
  }
  EXPECT_NEAR(find(edited, u"Property").first, before, 0.01) << "and back";
}

// The three lines stand left of the vertical rule, at heights 80, 60 and 54. What is typed into
// the last one may not move the number or the office above it, as would happen if they were one
// text.
TEST(FormLabels, LinesOfAHeadAreTextsOfTheirOwn) {
  const EditedPage edited(withField(
      "BT /F 18 Tf 10 80 Td (8820) Tj /F 5 Tf 0 -20 Td (Department of Ships) Tj 0 -6 Td (Harbour Service) Tj ET "
      "0.5 w 70 40 m 70 98 l S 10 40 m 190 40 l S",
      "80 20 190 36"));
  const auto baseOf = [&](istrview word) {
    const DKPageText text = vnkPageGetText(edited.page());
    return text.boxes[text.text.find(word)].bottom;
  };
  const double number = baseOf(u"8820"), office = baseOf(u"Department");
  Typed(edited, u"Harbour Service").Type(u" for 2014");
  EXPECT_NEAR(baseOf(u"8820"), number, 0.01);
  EXPECT_NEAR(baseOf(u"Department"), office, 0.01);
}

// The title stands at height 86 between the vertical lines at 40 and 155, with a smaller line at
// 76 below it. When it gets longer, it must stay on one line in the middle of that space, and
// nothing around it may move by more than 0.6.
TEST(FormLabels, ATitleKeepsTheHeightOfItsHead) {
  const std::string content =
      "BT /F 12 Tf 8 82 Td (8820) Tj /F 9 Tf 59 4 Td (Credit for Ships) Tj /F 5 Tf 3 -10 Td (Attach to your tax "
      "return.) "
      "Tj 102 2 Td (2013) Tj -160 -22 Td (Name of the ship and of its owner) Tj 0 -12 Td (1 Length of the ship over "
      "all) "
      "Tj 0 -12 Td (2 Width of the ship at its widest place) Tj ET 0.5 w 40 70 m 40 97 l 155 70 m 155 97 l S "
      "8 70 m 192 70 l S";
  // The page is tried as a form and as plain print, and the title has to behave alike in both.
  for (const bool fields : {true, false}) {
    const EditedPage edited(fields ? withField(content, "120 42 190 52") : PdfBuilder::Page(content, kFonts));
    const auto baseOf = [&](istrview word) {
      const DKPageText text = vnkPageGetText(edited.page());
      const std::size_t at = text.text.find(word);
      EXPECT_LT(at, text.boxes.size());
      return at < text.boxes.size() ? text.boxes[at].bottom : 0;
    };
    const istrview others[] = {u"8820", u"Attach", u"2013", u"Name", u"1 Length"};
    std::vector<double> before;
    for (const istrview other : others) before.push_back(baseOf(other));
    Typed(edited, u"for Ships").Type(u" and for Boats");
    for (std::size_t i = 0; i < std::size(others); ++i)
      EXPECT_NEAR(baseOf(others[i]), before[i], 0.6) << i << (fields ? "" : ", without fields");
    const DKPageText text = vnkPageGetText(edited.page());
    const std::size_t first = text.text.find(u"Credit"), last = text.text.find(u"Boats") + 4;
    ASSERT_LT(last, text.boxes.size());
    EXPECT_NEAR(text.boxes[first].bottom, text.boxes[last].bottom, 1) << "on one line";
    // The white left of the title, from 40, and right of it, up to 155, may differ by 4 at most.
    EXPECT_NEAR(text.boxes[first].left - 40, 155 - text.boxes[last].right, 4) << "in the middle";
  }
}

TEST(FormLabels, TheSmallPrintOfAHeadKeepsItsHeightToo) {
  const EditedPage edited(
      withField("BT /F 8 Tf 8 91 Td (8820) Tj /F 7.5 Tf 0 -8 Td (Office of Ships) Tj 0 -8 Td (Harbour) Tj /F 12 Tf "
                "70 10 Td (Credit) Tj /F 5 Tf -70 -23 Td (Name of the owner) Tj 0 -12 Td (1 Length of the ship) Tj ET "
                "0.5 w 63 72 m 63 99 l S 8 72 m 192 72 l S",
                "120 60 190 70"));
  const auto baseOf = [&](istrview word) {
    const DKPageText text = vnkPageGetText(edited.page());
    const std::size_t at = text.text.find(word);
    EXPECT_LT(at, text.boxes.size());
    return at < text.boxes.size() ? text.boxes[at].bottom : 0;
  };
  // "Harbour" is left out here because it stands below the line that is typed into and may move a
  // little. It is only asked to stay above the edge at 72, which the check at the end does with
  // one point to spare.
  const istrview others[] = {u"8820", u"Credit", u"Name", u"1 Length"};
  std::vector<double> before;
  for (const istrview other : others) before.push_back(baseOf(other));
  Typed(edited, u"Office of Ships").Type(u" too");
  for (std::size_t i = 0; i < std::size(others); ++i) EXPECT_NEAR(baseOf(others[i]), before[i], 0.1) << i;
  EXPECT_GT(baseOf(u"Harbour"), 71) << "above the edge of the head";
}

// The number and the words are one string with a run of blanks between them. The amount must still
// be found in it, and only once.
TEST(FormLabels, AreFoundWhereTheFileWritesThemWithTheirNumber) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 12 62 Td (8       Up to $10,000 for each) Tj ET BT /F 5 Tf 12 42 Td "
                       "(9       Add both of them) Tj ET",
                       kFonts));
  DKReplaceCount count;
  ASSERT_EQ(vnkPageReplaceText(edited.page(), {{u"$10,000"}, u"$110,000"}, count), 0);
  EXPECT_EQ(count.replaced, 1);
}

TEST(FormLabels, AClickOnATitleMeansIt) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 12 62 Td (A title that runs over several cells) Tj 60 -10 Td "
                       "(Two) Tj -60 -12 Td (Three) Tj 60 0 Td (Four) Tj ET 0.5 w 10 30 120 40 re "
                       "10 46 m 130 46 l 70 30 m 70 70 l S",
                       kFonts));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  // The point (80, 63) is on the title but right of the line at x = 70, in the cell where "Two"
  // stands. Neither keeping the stories of that cell nor looking for the nearest one may lose the
  // title.
  vnkPageKeepCell(edited.page(), {80, 63}, stories);
  DKTLPlace place;
  const DKTLStory* story = dkTLFindNearest(stories, edited.page(), {80, 63}, 10, place);
  ASSERT_TRUE(story);
  EXPECT_EQ(dkTLGetStr(*story, 0, 7), u"A title");
}

// The braces have their baseline at 59, between the two lines at 62 and 56, and are much larger
// than the text. If they were taken into one of the lines, the new year could move them or the
// words; both years change and all letters must stay.
TEST(FormLabels, ABraceBesideSeveralLinesBelongsToNone) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 20 62 Td (2013 or) Tj 0 -6 Td (any other year that ends in 2013?) Tj /F 18 Tf "
                       "-7 3 Td ({) Tj 92 0 Td (}) Tj ET",
                       kFonts));
  const std::vector<Rect> before = placesOf(edited);
  DKReplaceCount count;
  ASSERT_EQ(vnkPageReplaceText(edited.page(), {{u"2013"}, u"2014"}, count), 0);
  EXPECT_EQ(count.replaced, 2);
  expectSame(before, placesOf(edited), "the new year");
}

// The first two digits are drawn in outline (1 Tr), the last two are filled (0 Tr). The new year
// must keep this digit by digit, so the modes are 1, 1, 0, 0 and not all those of the first.
TEST(FormLabels, EachLetterOfAYearKeepsItsLook) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 18 Tf 20 62 Td 1 Tr (20) Tj 0 Tr (13) Tj /F 5 Tf 0 -20 Td (Instructions) Tj ET", kFonts));
  DKReplaceCount count;
  ASSERT_EQ(vnkPageReplaceText(edited.page(), {{u"2013"}, u"2014"}, count), 0);
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  const DKTLStory& story = *stories.front();
  ASSERT_EQ(dkTLGetStr(story, 0, 4), u"2014");
  std::vector<int> modes;
  for (std::size_t i = 0; i < 4; ++i) modes.push_back(story.styles[story.chars[i].style].mode);
  EXPECT_EQ(modes, (std::vector{1, 1, 0, 0}));
}

// Programs draw them from cell to cell, a little too long.
TEST(FormLabels, EndBeforeALineInPieces) {
  // The two pieces at x = 58 overlap between 58 and 66, where the text stands at 62. Together they
  // still have to count as one border, and the frame of the first text must end before it.
  const EditedPage edited(withField(
      "BT /F 5 Tf 10 62 Td (Harbour Service) Tj 70 0 Td (A title beside it) Tj ET 0.5 w 58 50 m 58 66 l S 58 58 m "
      "58 76 l S 10 50 m 190 50 l S",
      "80 20 190 36"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  EXPECT_LT(stories.front()->galleys.front().box.right, 58);
}

// Those of two rows begin below each other, as a column does.
TEST(FormLabels, HaveTheDotsBehindThem) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 12 62 Td (15 Estates and trusts) Tj 60 0 Td (. . . . . . . . . .) Tj -60 -8 Td "
                       "(16 Large partnerships) Tj 60 0 Td (. . . . . . . . . .) Tj ET",
                       kFonts));
  const auto dots = [&] { return vnkPageGetText(edited.page()).text; };
  const auto count = std::ranges::count(dots(), u'.');
  Typed(edited, u"Estates").Type(u" and firms");
  // The label takes its room from the dots, so there are fewer of them than before.
  EXPECT_LT(std::ranges::count(dots(), u'.'), count) << "they give way";
}

// Label, dots, number and line are one string here, and only ".00" is set apart, by 1200 / 1000 *
// 5 = 6 points. The dots have to give the room for the new words, so that the number and the pence
// stay within half a point.
TEST(FormLabels, WhatTheirDotsLeadToStays) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf 12 62 Td [(Real taxes ..............................  5.  __________) -1200 (.00)] TJ ET", kFonts));
  const auto placeAt = [&edited](istrview word) {
    const DKPageText text = vnkPageGetText(edited.page());
    return text.boxes[text.text.find(word)].left;
  };
  const double number = placeAt(u"5."), pence = placeAt(u".00");
  Typed(edited, u"Real").Type(u" and other");
  EXPECT_NEAR(placeAt(u"5."), number, 0.5);
  EXPECT_NEAR(placeAt(u".00"), pence, 0.5);
}

// The name of a column may have lines that begin anywhere, each of which reads like a paragraph.
TEST(FormLabels, NamesOfColumnsStayWholeWhenTheirRowGrows) {
  // The head row goes from 60 to 90, and the middle column has three lines that begin at 88, 76
  // and 82. When the first name gets longer, the text below it leaves its place at 14 74, but the
  // lines of the middle column must not be moved apart.
  std::string content = "0.5 w 10 20 180 70 re S 10 60 m 190 60 l S 70 20 m 70 90 l S 130 20 m 130 90 l S BT /F 6 Tf ";
  content +=
      "1 0 0 1 14 82 Tm (Total Interest) Tj /F 4 Tf 1 0 0 1 14 74 Tm (must equal the) Tj 1 0 0 1 14 69 Tm (total of "
      "all) "
      "Tj /F 6 Tf 1 0 0 1 88 82 Tm (Interest) Tj 1 0 0 1 76 73 Tm (Exempt from) Tj 1 0 0 1 82 64 Tm (Iowa Tax) Tj ET";
  const EditedPage edited(withField(content, "132 30 188 42"));
  const std::string place = placeOf(edited.page(), u"Exempt");
  Typed typed(edited, u"Total Interest");
  typed.Type(u" if there was any");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(placeOf(edited.page(), u"Exempt"), place);
  EXPECT_NE(placeOf(edited.page(), u"must equal"), "14 74");
}

// Each of them has an arrow of its own, or a tick of the chart's axis, where it must stay.
TEST(FormLabels, StandBesideWhatTheyNameWhateverBecomesOfOneOfThem) {
  // In the second case the names have 8, 4 and 6 letters. With letters 3 points wide, 30 + 24, 42
  // + 12 and 36 + 18 all give 54, so they share their right edge and not their left one.
  struct {
    double left[3];  // of the labels
    const char* why;
  } const cases[] = {{{30, 30, 30}, "they begin at one place"}, {{30, 42, 36}, "they end at one place"}};
  const std::string names[2][3] = {{"north", "south", "ports"}, {"northern", "east", "harbor"}};
  for (int i = 0; i < 2; ++i) {
    std::string drawn = "0.5 w ", texts = "BT /F 6 Tf ";
    // The rows stand at 80, 70 and 60, each with a tick at the height of its label and a bar
    // behind it. A label that moved to another height would name the wrong bar.
    for (int row = 0; row < 3; ++row) {
      const std::string base = std::to_string(80 - 10 * row), middle = std::to_string(82 - 10 * row);
      drawn +=
          "60 " + middle + " m 64 " + middle + " l S 64 " + base + " " + std::to_string(40 + 20 * row) + " 4 re f ";
      texts += "1 0 0 1 " + std::to_string(cases[i].left[row]) + " " + base + " Tm (" + names[i][row] + ") Tj ";
    }
    const EditedPage edited(PdfBuilder::Page(drawn + texts + "ET", evenFont()));
    // A name that isn't found gives 0. The last check relies on this: "north port" is only found
    // if no line break comes between its words.
    const auto baseOf = [&edited](const std::string& name) {
      const DKPageText text = vnkPageGetText(edited.page());
      const std::size_t at = text.text.find(utf8toistr(name));
      return at == istr::npos ? 0 : text.boxes[at].bottom;
    };
    const double second = baseOf(names[i][1]), third = baseOf(names[i][2]);
    DKReplaceCount count;
    ASSERT_EQ(vnkPageReplaceText(edited.page(), {{utf8toistr(names[i][0])}, u"north port"}, count), 0);
    EXPECT_EQ(count.replaced, 1) << cases[i].why;
    EXPECT_NEAR(baseOf(names[i][1]), second, 0.1) << cases[i].why;
    EXPECT_NEAR(baseOf(names[i][2]), third, 0.1) << cases[i].why;
    EXPECT_NE(baseOf("north port"), 0) << cases[i].why << ": on one line";
  }
}

TEST(FormLabels, LongerOnesKeepALineToWriteOn) {
  const EditedPage edited(letterPage(
      "BT /F 10 Tf 50 700 Td (Please fill in this form in block letters, and bring it to our first meeting in the new "
      "year.) Tj 0 -20 Td (Born: __________ Number: ________________) Tj 0 -20 Td (Thank you.) Tj ET"));
  // The two lines to write on have 10 and 16 underscores.
  ASSERT_EQ(countUnderscores(edited), 26);
  // Words typed into the label before the line must leave it its length, give or take one sign.
  // Words typed behind the colon are written on the line, so they use it up.
  Typed(edited, u"Number").Type(u" of your National Insurance");
  EXPECT_NEAR(countUnderscores(edited), 26, 1);
  Typed(edited, u"Insurance:").Type(u" QQ 12 34 56 C");
  EXPECT_LT(countUnderscores(edited), 20) << "what is written on it takes its place";
}

// What runs on to the last line of a sentence shortens nothing there.
TEST(FormLabels, TextThatRunsOnKeepsALineToWriteOn) {
  const EditedPage edited(
      letterPage("BT /F 10 Tf 14 TL 50 700 Td (We need your order five days before, with a deposit of ten pounds, and "
                 "that was paid "
                 "on) Tj T* (Monday by ____________) Tj T* T* (Thank you.) Tj ET"));
  ASSERT_EQ(countUnderscores(edited), 12);
  // The new words push the end of the first line down before "Monday by". That text only runs on,
  // so the 12 underscores stay; a name typed right before them is what fills them.
  Typed(edited, u"We need your").Type(u" signed and dated");
  EXPECT_NEAR(countUnderscores(edited), 12, 1);
  Typed(edited, u"Monday by ").Type(u"Anna");
  EXPECT_LT(countUnderscores(edited), 10);
}
