// Where lines begin and end shows how they are set, and how far they may reach.
#include "corvan2/page/readpage.h"
#include "tests/corvan2/readpages.h"

// All letters are 5 points wide, blanks 3.
static std::string setRight(const std::vector<std::string>& lines) {
  // Td moves from the start of the line before, so each step is the difference of two left edges.
  // "do so" has four letters and a blank, is 23 points wide and begins at 167. A left edge of 0
  // stands for the first line, which is set at 80; the others go down by 12. Lines must therefore
  // be narrower than 190 points.
  std::string content = "BT /F 10 Tf";
  double before = 0;
  for (const std::string& line : lines) {
    const auto blanks = static_cast<double>(std::count(line.begin(), line.end(), ' '));
    const double left = 190 - 5 * (static_cast<double>(line.size()) - blanks) - 3 * blanks;
    content += " " + std::to_string(left - before) + (before == 0 ? " 80" : " -12") + " Td (" + line + ") Tj";
    before = left;
  }
  return content + " ET";
}

TEST(LineEdges, LinesThatEndBelowEachOtherAreSetRight) {
  // In the second text the two middle lines are both 91 points wide, so they begin at 99 as well
  // as end at 190. That shared beginning must not pass for a left edge, as the lines around them
  // begin at 106 and 167.
  const std::vector<std::string> texts[] = {
      {"these lines end at", "the very same edge and", "begin wherever they", "do so"},
      {"these lines end at", "begin wherever they", "stand wherever they", "do so"}};  // two are as long as each other
  for (const std::vector<std::string>& lines : texts) {
    const EditedPage edited(PdfBuilder::Page(setRight(lines), evenFont()));
    const DKTLStory& story = onlyStory(edited);
    EXPECT_EQ(story.paras.size(), 1u);
    EXPECT_EQ(story.paras[0].props.align, DKTLAlign::Right);
  }
}

// Each of them fills the width of the address, or nearly so.
TEST(LineEdges, LinesOfAnAddressAtTheRightStandForThemselves) {
  const EditedPage edited(PdfBuilder::Page(
      setRight({"Via Garibaldi 22, 6900 Lugano", "+41 91 555 01 38", "sofia.marchetti@lugano.ch", "born 3 May 1994"}),
      evenFont()));
  // Widths alone would let these lines flow as one paragraph, as those above do: the widest has
  // 137 points, and the 72 of the telephone number leave no room for the 125 of the mail address
  // after it. They have to stay four all the same.
  EXPECT_EQ(onlyStory(edited).paras.size(), 4U);
}

TEST(LineEdges, NumbersOnTheAxisOfADiagramLabelNoLineBesideIt) {
  // The numbers stand at heights 84 and 72, which are those of the second and the fourth line of
  // the text. Taken as labels of these lines, they would cut the sentence into pieces.
  const EditedPage edited(pageWith(
      "/F 3.5 Tf 1 0 0 1 10 84 Tm (0.48) Tj 1 0 0 1 10 72 Tm (0.46) Tj /F 5 Tf 6 TL 1 0 0 1 30 90 Tm (People who live) "
      "Tj T* (are in poor health) Tj T* (more often than it) Tj T* (was before the last) Tj T* (year ended.) Tj"));
  EXPECT_EQ(read(edited.page()),
            "0.48|0.46#People who live are in poor health more often than it was before the last year ended.#");
}

TEST(LineEdges, ShortLinesMayEndBelowEachOtherByChance) {
  // The first and the third line differ only in their first letter, so they end almost at the same
  // place. All three begin at 10, and that has to count for more.
  const EditedPage edited(pageWith(
      "10 TL 10 90 Td (A \\(via name object\\)) Tj T* (B \\(via string object\\)) Tj T* (C \\(via name object\\)) Tj"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  EXPECT_EQ(stories.at(0)->paras[0].props.align, DKTLAlign::Left);
}

TEST(LineEdges, SentencesThatEndBelowEachOtherByChanceShowNoEdge) {
  std::string content =
      "BT /F 5 Tf 7 TL 10 90 Td (This is a sentence of more words than the others have, and longer.) Tj";
  // The four words have five letters each, so with even letters the sentences all end at 95.5. The
  // longer line above them ends at 163, and the box must not shrink to the edge that the others
  // seem to show.
  for (const char* each : {"first", "third", "fifth", "sixth"})
    content += " T* (Change the " + std::string(each) + " text to what it was.) Tj";
  const EditedPage edited(PdfBuilder::Page(content + " ET", evenFont()));
  EXPECT_GT(onlyStory(edited).galleys[0].box.right, 150);
}

TEST(LineEdges, TitlesThatWereBrokenByHandHaveTheWidthOfTheSheet) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 8 Tf 10 TL 10 60 Td (The visual display) Tj T* (of quantitative information) Tj ET", evenFont()));
  // The longer line ends at 114.8, but the box goes on to 190, which leaves as much white at the
  // right of the sheet as the 10 points at the left.
  EXPECT_NEAR(onlyStory(edited).galleys[0].box.right, 190, 1);
}

TEST(LineEdges, ShortLinesStandBelowEachOtherByChance) {
  // The line above goes from 10 to 62 and the name is 24 points wide. At 24 it shares the middle
  // of that line, which is 36; at 38 it shares its end at 62. Neither may turn the letter into
  // centred or right-set text. The last number of each entry takes the next line back to 10.
  for (const char* name : {"14 -10 Td (Joe Public) Tj -14", "28 -10 Td (Joe Public) Tj -28"}) {
    const std::string lines =
        "BT /F 5 Tf 10 90 Td (Dear Madam, the last meeting was more than a year ago.) Tj 0 -10 "
        "Td (Waiting for your reply) Tj ";
    const EditedPage edited(PdfBuilder::Page(lines + name +
                                                 " -10 Td (PS: I hope you like to hear of us again.) Tj 0 "
                                                 "-10 Td (Enclosed: what we have written) Tj ET",
                                             evenFont()));
    const DKTLStory& story = onlyStory(edited);
    for (const DKTLPara& para : story.paras) EXPECT_EQ(para.props.align, DKTLAlign::Left) << name;
  }
}

TEST(LineEdges, ASheetThatLiesOnItsSideMakesNoLinesLonger) {
  const auto linesOf = [](const std::string& words) {
    return "BT /F 5 Tf 6 TL 20 90 Td (" + words + "one) Tj T* (" + words + "three) Tj T* (" + words + "or two) Tj ET";
  };
  // The page that is added becomes object 5 and its stream object 6, as the list of pages and the
  // page itself name them, so they have to be added in this order.
  PdfBuilder pdf = PdfBuilder::Page(linesOf("These lines go on to their edge and end where "), kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 300]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Resources<<" + std::string(kFonts) + ">>/Contents 6 0 R>>");
  pdf.AddStream("", linesOf("A wide table needs a sheet that lies on its side, so that its lines end at "));
  // The text begins at 20 on a sheet 200 points wide, so 180 is the same margin at the right. The
  // second sheet is 300 wide and has longer lines, which must not lend their edge to the first.
  // The temporary page lives until the end of this statement, long enough for the story that
  // refers to it.
  EXPECT_LT(onlyStory(EditedPage(pdf)).galleys[0].box.right, 181);
}

// Three pages with "The Book" at the left of their heads, and something else at the right.
static PdfBuilder pagesWithHead(const std::string& head) {
  // The head begins at 132.285, where "Fish" is 9.445 points wide and so ends at 141.73, just as
  // the full lines of the text do. The step back by 122.285 brings the text to 10 again, so a head
  // with further moves must not change its x.
  const std::string page =
      "BT /F 5 Tf 10 90 Td (The Book) Tj 122.285 0 Td " + head +
      " Tj -122.285 -20 Td (All of this text is as wide as the column that it stands in, and) Tj 0 -6 Td (All of this "
      "text is as wide as the column that it stands in, and) Tj 0 -6 Td (ends.) Tj ET";
  PdfBuilder pdf = PdfBuilder::Page(page, kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 7 0 R]/Count 3/MediaBox[0 0 200 100]>>");
  // Each turn adds a page and then its stream, which take the numbers 5 and 6, then 7 and 8. The
  // contents named here and the pages listed above rely on that order.
  for (const char* contents : {"6 0 R", "8 0 R"}) {
    pdf.Add("<</Type/Page/Parent 2 0 R/Resources<<" + std::string(kFonts) + ">>/Contents " + contents + ">>");
    pdf.AddStream("", page);
  }
  return pdf;
}

// Longer text, such as a translation, goes to the left there.
TEST(LineEdges, HeadsThatEndWithTheTextAreSetRight) {
  const EditedPage edited(pagesWithHead("(Fish)"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(1), stories), 0);
  ASSERT_EQ(stories.size(), 3u);
  EXPECT_EQ(stories[0]->paras[0].props.align, DKTLAlign::Left);
  EXPECT_EQ(stories[1]->paras[0].props.align, DKTLAlign::Right);
  // "The Book" ends near 31, so a left edge below 40 gives the head nearly all the room between
  // the two, though it is less than 10 points wide now.
  EXPECT_LT(stories[1]->galleys[0].box.left, 40) << "so far it may grow";
}

TEST(LineEdges, CaptionsEndWhereTheTextDoesByChance) {
  std::string text = "/F 10 Tf 10 TL 10 90 Td ";
  for (int i = 0; i < 4; ++i) text += "(sailor sailor sailor sailor sailor end) Tj T* ";
  // The two captions stand at the same place and differ only in their first word. One that begins
  // as captions of pictures do stays left, while the other is set right.
  for (const auto& [label, align] : {std::pair("Figure", DKTLAlign::Left), std::pair("Nature", DKTLAlign::Right)}) {
    const EditedPage edited(pageWith(text + "114 -20 Td (" + label + " 1: Fish) Tj"));
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    EXPECT_EQ(stories.back()->paras.back().props.align, align) << label;
  }
}

TEST(LineEdges, HeadsThatBeginBelowEachOtherAreSetLeft) {
  // A second line begins at the same 132.285 as "Fish" but is shorter, so the two share their left
  // edge and not their right one. That outweighs the first line's end at the edge of the text.
  const EditedPage edited(pagesWithHead("(Fish) Tj 0 -6 Td (Fi)"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(1), stories), 0);
  for (const DKTLStory* story : stories) EXPECT_NE(story->paras[0].props.align, DKTLAlign::Right);
}

TEST(LineEdges, ATitleAboveAListOfSignsHasRoomForItself) {
  std::string content = "BT /F 5 Tf 6 TL 10 92 Td (Signs and what they are) Tj ";
  for (int i = 0; i < 12; ++i) content += "T* (a b) Tj ";
  const EditedPage edited(PdfBuilder::Page(content + "ET", evenFont()));
  DKTLStory& story = onlyStory(edited);
  // Deleting a letter lays the story out anew, which is what would show a box that is too narrow.
  // The title is 53.5 points wide and the lines below it are 6.5; it must remain one line, which
  // makes 13 with the 12 others.
  DKTLSelection at{&story, 5, 5};
  ASSERT_EQ(dkTLDeleteChar(at, true), 0);
  EXPECT_EQ(story.lines.size(), 13);
}

TEST(LineEdges, TwoLinesOfALabelShareTheirMiddleThoughItsProgramHasRounded) {
  // Letters are 2.5 points wide, so the middles are 0.25 and 1.75 points apart.
  for (const auto& [left, align] : {std::pair("31.5", DKTLAlign::Centre), std::pair("33", DKTLAlign::Left)}) {
    // The first line goes from 20 to 82 and has its middle at 51. The second is 39.5 points wide,
    // so its middle is at 51.25 when it begins at 31.5, and at 52.75 when it begins at 33.
    const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf 1 0 0 1 20 80 Tm (Information about the form) Tj 1 0 0 1 " +
                                                 std::string(left) + " 74 Tm (and where it goes) Tj ET",
                                             evenFont()));
    const DKTLStory& story = onlyStory(edited);
    EXPECT_EQ(story.paras.size(), 1) << left;
    EXPECT_EQ(story.paras[0].props.align, align) << left;
  }
}

TEST(LineEdges, ATitleInTheMiddleOfTheSheetStaysThere) {
  // Its letters are 17.23 points wide. The mark of a footnote may stand beside the middle.
  for (const std::string mark : {"", "/F 3 Tf 2 Ts (1) Tj /F 5 Tf 0 Ts "}) {
    // Half of 17.23 added to 91.385 gives 100, the middle of the sheet. With the mark the line
    // gets about 1.7 points longer, and its middle moves by about 0.8. The step back by 81.385
    // puts the next text at 10.
    const EditedPage edited(pageWith("91.385 80 Td (Amount) Tj " + mark +
                                     "-81.385 -30 Td (This is more than half as wide as the sheet is.) Tj"));
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    EXPECT_EQ(stories[0]->paras[0].props.align, DKTLAlign::Centre) << mark;
    EXPECT_GT(stories[0]->galleys[0].box.right, 185) << "its lines are as long as the margins allow";
  }
}

TEST(LineEdges, TheLastWordsOfASlideStandInItsMiddleThoughTheirBoxIsALittleAside) {
  for (const auto& [left, align] : {std::pair(79, DKTLAlign::Centre), std::pair(95, DKTLAlign::Left)}) {
    // The step counts from the 10 of the line above, so the words begin at 89 or at 105. They are
    // about 25 points wide, which puts their middle near 101.6 or near 117.6, with that of the
    // sheet at 100.
    const EditedPage edited(pageWith("10 85 Td (What we want) Tj " + std::to_string(left) + " -50 Td (Questions?) Tj"));
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    EXPECT_EQ(stories.back()->paras.back().props.align, align) << left;
  }
}

TEST(LineEdges, IndentedLinesAreNotCentredByChance) {
  // A full line is 93.5 points wide and goes from 40 to 133.5, while the heading begins at 10. The
  // short line goes from 40 to 103.5, so its middle at 71.75 is just that of the whole column from
  // 10 to 133.5. Its left edge, shared with the paragraphs around it, has to win.
  const std::string full = "(abcdefg abcdefg abcdefg abcdefg abcdefg) Tj T* ";
  const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf 6 TL 10 90 Td (Heads and shoulders) Tj 30 -9 Td " + full + full +
                                               full + "(end.) Tj 0 -9 Td (Abcde abcde abcde abcd abc.) Tj 0 -9 Td " +
                                               full + full + "(end.) Tj ET",
                                           evenFont()));
  const DKTLStory& story = onlyStory(edited);
  ASSERT_EQ(story.paras.size(), 4u);
  EXPECT_EQ(story.paras[2].props.align, DKTLAlign::Justify);
}

// The last one has as much white behind it as before it in its card.
TEST(LineEdges, PointsInACardBeginWhereTheOthersDo) {
  std::string content = "10 10 120 80 re S BT /F 10 Tf ";
  int y = 70;
  for (const char* point : {"Pets stay out", "WiFi all day", "OpenAllNight"}) {
    // The sign stands at 28 and its words at 40. The last point is 60 points wide and ends at 100,
    // which leaves 30 up to the card's edge at 130, as many as between the card's left edge at 10
    // and the words.
    for (const auto& [x, text] : {std::pair(28, "\\225"), std::pair(40, point)})
      content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
    y -= 12;
  }
  const EditedPage edited(PdfBuilder::Page(content + "ET", evenFont()));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  for (const DKTLStory* story : stories)
    for (const DKTLPara& para : story->paras) EXPECT_EQ(para.props.align, DKTLAlign::Left);
}

// It has as much white behind it as before it, and the other paragraph stands below a table.
TEST(LineEdges, AParagraphOfOneLineIsIndentedAsOthersAre) {
  // A full line goes from 10 to 103.5. The paragraph of one line goes from 20 to 93.5, with 10
  // points free at either side, and so looks centred. The one below the table begins at 20 too,
  // but goes on at 10, and so tells that the 10 points are an indent.
  const std::string full = "(abcdefg abcdefg abcdefg abcdefg abcdefg) Tj T* ";
  const EditedPage edited(PdfBuilder::Page(
      "0.5 w 10 62 m 90 62 l 10 52 m 90 52 l 10 42 m 90 42 l 10 42 m 10 62 l 50 42 m 50 62 l 90 42 m 90 62 l S "
      "BT /F 5 Tf 6 TL 10 90 Td " +
          full + full +
          "(end.) Tj 10 -6 Td (abc abcdef abcdef abcdef abcdef) Tj ET BT /F 5 Tf 6 TL 12 55 Td (one) Tj "
          "40 0 Td (two) Tj -40 -10 Td (one) Tj 40 0 Td (two) Tj ET BT /F 5 Tf 6 TL 20 34 Td "
          "(efg abcdefg abcdefg abcdefg abcdefg) Tj -10 -6 Td " +
          full + "(end.) Tj ET",
      evenFont()));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  const DKTLParaProps& props = stories.at(0)->paras.at(1).props;
  EXPECT_EQ(props.align, DKTLAlign::Justify);
  // Both are measured from the left of the column: its first line begins 10 points in, and further
  // lines would begin at the edge itself.
  EXPECT_NEAR(props.first, 10, 0.01);
  EXPECT_NEAR(props.start, 0, 0.01);
}

// Typewritten letters have ragged lines, and the last paragraph stands in the middle of the sheet by chance.
TEST(LineEdges, AParagraphOfOneLineIsIndentedAsRaggedOnesAre) {
  const std::string words = "abcdefg abcdefg abcdefg abcdefg abcdefg abcdefg abcdefg ";
  // The first two paragraphs begin at 35 and go on at 20. The last one is a single line from 35 to
  // 166.5, whose middle at 100.75 is nearly that of the sheet. Cutting eight letters off the words
  // and putting the same eight before them leaves them as they were.
  const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf 35 90 Td (" + words + "a) Tj -15 -6 Td (" + words +
                                               "abcdef) Tj 0 -6 Td (end.) Tj 15 -12 Td (" + words +
                                               "abc) Tj -15 -6 Td (" + words + "abcdefg) Tj 0 -6 Td (" + words +
                                               "ab.) Tj 15 -12 Td (abcdefg " + words.substr(8) + ") Tj ET",
                                           evenFont()));
  const DKTLStory& story = onlyStory(edited);
  ASSERT_EQ(story.paras.size(), 3U);
  EXPECT_EQ(story.paras[2].props.align, DKTLAlign::Left);
  // The paragraphs above show the indent of 35 less 20, and the single line must take it over
  // instead of making 35 its own edge.
  EXPECT_NEAR(story.paras[2].props.first, 15, 0.1);
  EXPECT_NEAR(story.paras[2].props.start, 0, 0.1);
}

TEST(LineEdges, HyphensHangOverTheEdgeOfJustifiedText) {
  // The lines without a hyphen end at 91.5. In the two that end with one, each of the six blanks
  // is 0.17 wider, so they end at about 92.5. The hyphen stands one point beyond the edge, which
  // must make the text neither ragged nor wider.
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf 6 TL 10 90 Td (Some men leave stones on high hills) Tj T* (when the water pushes at them there) Tj "
      "T* 0.17 Tw (that all other people in town thin-) Tj T* (king why those stones do move slow-) Tj T* 0 Tw (ly "
      "there "
      "with waters up there think) Tj T* (so.) Tj ET",
      evenFont()));
  const DKTLStory& story = onlyStory(edited);
  ASSERT_EQ(story.paras.size(), 1u);
  EXPECT_EQ(story.paras[0].props.align, DKTLAlign::Justify);
}

TEST(LineEdges, WhatFullLinesShowHoldsForShortParagraphsToo) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf 6 TL 15 90 Td (men leave stones on high hills up) Tj -5 -6 Td (when the water pushes at them there) "
      "Tj "
      "T* (so.) Tj 5 -6 Td (Nobody knows.) Tj ET",
      evenFont()));
  const DKTLStory& story = onlyStory(edited);
  ASSERT_EQ(story.paras.size(), 2u);
  // The first line begins at 15 and is 76.5 points wide, the second begins at 10 and is 81.5 wide,
  // so both end at 91.5. That shared end is what shows justified text.
  EXPECT_NEAR(story.galleys[0].box.right, 91.5, 0.01);
  const DKTLParaProps& last = story.paras[1].props;
  // "Nobody knows." fills no line and so shows nothing by itself. It takes its alignment and its
  // indent of 5 from the paragraph above.
  EXPECT_EQ(last.align, DKTLAlign::Justify);
  EXPECT_NEAR(last.first, 5, 0.01);
  EXPECT_NEAR(last.start, 0, 0.01);
}

TEST(LineEdges, ClausesOfOneLineGoOnAsLongerOnesDo) {
  // Both full lines of the first clause are 70 points wide and go from 25 to 95. The second clause
  // has one short line, and can learn only from the first that it is justified.
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf 6 TL 10 90 Td (1.1) Tj 15 0 Td (men leave stones on high hills) Tj T* (when all waters pushed at "
      "them) Tj T* (so.) Tj -15 -6 Td (1.2) Tj 15 0 Td (Nobody knows.) Tj ET",
      evenFont()));
  const DKTLStory& story = onlyStory(edited);
  ASSERT_EQ(story.paras.size(), 2u);
  // Each number belongs to the paragraph of its clause, which leaves two paragraphs and not four.
  EXPECT_EQ(story.paras[1].props.align, DKTLAlign::Justify);
}

// As papers for courts have it, below an address whose lines are as near to each other as ever.
TEST(LineEdges, LinesWithRoomForNotesAreParagraphsToo) {
  // The lines of the address are 6 points apart and those of the text 11. Measured by the address,
  // each line of the text would seem to follow a gap and to be a paragraph of its own.
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf 6 TL 10 94 Td (Ada Miller) Tj T* (Old Road) Tj T* (Oxford) Tj 11 TL 0 -11 Td "
      "(men leave stones on high hills up and go home soon) Tj T* (when all waters pushed at them now and they go too) "
      "Tj T* (and then they go to other places to be on their own) Tj T* (see.) Tj T* (Nobody.) Tj ET",
      evenFont()));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  const DKTLStory& last = *stories.back();
  ASSERT_GE(last.paras.size(), 2u);
  // Counted from the end, since the address may or may not be part of this story. The last
  // paragraph is "Nobody.", so the one before it holds the text. Its end counts the mark that
  // closes it, which the 1 leaves out.
  const auto number = static_cast<std::uint32_t>(last.paras.size()) - 2;
  EXPECT_EQ(
      dkTLGetStr(last, dkTLParaStart(last, number), last.paras[number].end - 1),
      u"men leave stones on high hills up and go home soon when all waters pushed at them now and they go too and "
      u"then they go to other places to be on their own see.");
}

TEST(LineEdges, WhatStandsAtTheEdgeOfTheTextBelongsToItsLine) {
  const std::string line = "(these lines are as long as all of the others here and there) Tj T* ";
  // "[kind]" begins at 124.23 and is 11.95 points wide, so it ends at 136.18, as the four full
  // lines above do. It is set against the edge by a tab, and is no column of its own.
  const EditedPage edited(pageWith("6 TL 10 90 Td " + line + line + line + line +
                                   "(entry) Tj 114.23 0 Td ([kind]) Tj -114.23 -6 Td (another line) Tj"));
  EXPECT_NE(read(edited.page()).find("|entry\t[kind]|another line#"), std::string::npos) << read(edited.page());
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  DKTLStory& story = *stories[0];
  // The end of the third paragraph from the last is where the entry begins, and 5 more is the
  // place behind its word. The function below looks its paragraph up anew at each call, because
  // the inserted text moves all that follows.
  const std::uint32_t entry = story.paras[story.paras.size() - 3].end;
  const auto endOfKind = [&] {
    return dkTLGetCaret(story, {story.paras[story.paras.size() - 2].end - 1, true}).foot.x;
  };
  EXPECT_NEAR(endOfKind(), 136.18, 0.1);
  DKTLSelection at{&story, entry + 5, entry + 5};
  ASSERT_EQ(dkTLInsertText(at, u" of more"), 0);
  // The words before the tab have grown, and the tab has to give way so that what follows still
  // ends at the edge.
  EXPECT_NEAR(endOfKind(), 136.18, 0.1);
}

TEST(LineEdges, ALineEndsBeforeAColouredBoxBesideIt) {
  const EditedPage edited(
      PdfBuilder::Page("1 0.9 0.6 rg 120 50 70 40 re f 0 g BT /F 5 Tf 10 80 Td (one thing and another) "
                       "Tj 138 0 Td (24.00 a term) Tj ET",
                       kFonts));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  // Takes the story that begins farthest to the left, so the test does not rest on the order of
  // the stories. The box begins at 120 but the words in it only at 148, so the line must stop at
  // the colour and not at the words.
  const auto first = std::ranges::min_element(stories, {}, [](const DKTLStory* story) { return story->lines[0].x; });
  EXPECT_LT((*first)->galleys[0].box.right, 120);
}

TEST(LineEdges, ProgramTextHasTheRoomBesideIt) {
  const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf 6 TL 10 80 Td (if a then) Tj T* (  b = 1) Tj T* (else) Tj ET",
                                           "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  DKTLSelection at{stories[0], 4, 4};
  ASSERT_EQ(dkTLInsertText(at, u" and b"), 0);
  ASSERT_EQ(vnkShowStory(*stories[0]), 0);
  EXPECT_EQ(stories[0]->lines.size(), 3);
}

// Signs hang over the edge of well-set text, and this has none.
TEST(LineEdges, TheLongestLineOfProgramTextStaysWholeThoughACommaEndsIt) {
  constexpr char kBoth[] =
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/C<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>";
  // Both long lines of the program have 62 letters of 3 points each. The second also has 13 blanks
  // that are 0.08 wider, and so ends about a point farther. If its comma were taken as hanging,
  // the edge would lie before it and the line would break at the next change.
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 6 TL 10 90 Td (This text is as wide as it is here and as the page lets it be, so it "
                       "goes) Tj T* (on with more of it in its second line.) Tj /C 5 Tf T* "
                       "(call this one with that number and the names that belong to it) Tj T* "
                       "0.08 Tw (the next ones with as many of these as it had there, and none,) Tj T* (or none) Tj ET",
                       kBoth));
  DKTLStory& story = onlyStory(edited);
  DKTLSelection at{&story, dkTLStoryEnd(story), dkTLStoryEnd(story)};
  // The insertion at the very end lays the story out anew. Two lines of text and three of the
  // program have to be left.
  ASSERT_EQ(dkTLInsertText(at, u" at all"), 0);
  EXPECT_EQ(story.lines.size(), 5);
}

TEST(LineEdges, WhatRunsOffThePageShowsNoEdge) {
  std::string address = "a-very-long-name";
  // The address gets 16 letters seven times, which makes 280 points, so it ends at 290 on a sheet
  // 200 wide. The other long lines end at 166.5 and 170, and the edge has to come from them.
  for (int i = 0; i < 6; ++i) address += "/and-another-one";
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf 6 TL 10 90 Td (This text is as wide as it is here, as its page lets it be, with Anna) Tj T* "
      "(Green in its second line, and it ends there.) Tj T* (" +
          address +
          ") Tj T* "
          "(Whoever reads on finds one more of them, as wide as it, with a name in) Tj T* (Berlin.) Tj ET",
      evenFont()));
  DKTLStory& story = onlyStory(edited);
  EXPECT_LT(story.galleys[0].box.right, 200);
}

TEST(LineEdges, AreThoseOfTheTextOnCroppedPagesToo) {
  const PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 5 Tf 6 TL 10 90 Td (This text is as wide as it is here, and has some lines) Tj T* (that end at one place, "
      "which is its edge, and go on) Tj T* (below it.) Tj ET",
      evenFont());
  const EditedPage whole(pdf), cropped(pdf);
  // This has to come before the story is asked for below, which is when the page is read. At 60
  // the cut goes through both full lines, which end at 133 and 126.5. Each page is opened by
  // itself, so neither can take over what was found for the other.
  cropped.page()->cropBox.right = 60;
  EXPECT_EQ(onlyStory(cropped).galleys[0].box.right, onlyStory(whole).galleys[0].box.right);
}

TEST(LineEdges, DotsThatLeadToPageNumbersMakeNoEdge) {
  std::string content = "BT /F 5 Tf ";
  for (int i = 0; i < 8; ++i)
    content += "1 0 0 1 10 " + std::to_string(90 - 6 * i) +
               " Tm (What all of this is about . . . . . . .) Tj 1 0 0 1 112 " + std::to_string(90 - 6 * i) + " Tm (" +
               std::to_string(i + 1) + ") Tj ";
  const EditedPage edited(PdfBuilder::Page(content + "ET", evenFont()));
  EXPECT_TRUE(read(edited.page()).ends_with("7|What all of this is about\t8#")) << read(edited.page());
}

TEST(LineEdges, DotsEndWhereThoseAboveDoHoweverLongTheNumberIs) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf 10 90 Td (About . . . . . . . . .) Tj 52.5 0 Td (7) Tj -52.5 -6 Td (Other . . . . . . . . .) Tj "
      "50 0 Td (12) Tj ET",
      evenFont()));
  const DKTLStory& story = onlyStory(edited);
  ASSERT_EQ(story.paras.size(), 2u);
  for (const DKTLPara& para : story.paras) {
    ASSERT_TRUE(para.props.tabs && !para.props.tabs->empty());
    // The dots end at 58.5 and the last of them is 2.5 wide, so it begins at 56, which is 46 from
    // the left edge at 10. The numbers begin at 62.5 and 60 and both end at 65, but that must not
    // move the dots.
    EXPECT_NEAR(para.props.tabs->back().last, 46, 0.1);
  }
}

TEST(LineEdges, ALineAloneHasRoomUpToTheMarginOfTheSheet) {
  for (const char* text : {"(Short)", "(A line that is longer than half of the whole sheet)"}) {
    const EditedPage edited(pageWith("10 90 Td " + std::string(text) + " Tj"));
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    // The 190 comes from the margin of 10 at the left, repeated at the right. It must be the same
    // for both texts, since the length of a line alone says nothing about its room.
    EXPECT_NEAR(stories.at(0)->galleys.at(0).box.right, 190, 0.1) << text;
  }
}

TEST(LineEdges, ALineAloneMayBreakWhereItEnds) {
  const DKSettingsScope settings;
  for (const bool wrap : {false, true}) {
    // The setting is changed before the page is opened, and each turn opens a new one, so the box
    // is made under the setting that is being tested.
    dkSettings().wrapSingleLines = wrap;
    const EditedPage edited(pageWith("20 50 Td (A title) Tj"));
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    // "A title" has seven letters with its blank, so this is the end of the line. If it may wrap,
    // its box ends there and the new word goes below; else the line just grows.
    DKTLSelection at{stories[0], 7, 7, false};
    ASSERT_EQ(dkTLInsertText(at, u" longer"), 0);
    EXPECT_EQ(stories[0]->lines.size(), wrap ? 2 : 1);
  }
}

TEST(LineEdges, TitlesKeepTheirMiddle) {
  const EditedPage edited(
      pageWith("/F 8 Tf 1 0 0 1 80 80 Tm (A Title) Tj /F 5 Tf 1 0 0 1 70.49 68 Tm (by Somebody Else) Tj"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  // The first line has its middle at about 91.3, as the second has, and not at the 100 of the
  // sheet. So the test shows that lines keep the middle they share, wherever that lies.
  const auto middle = [&] { return stories[0]->lines[0].x + stories[0]->lines[0].width / 2; };
  const double before = middle();
  ASSERT_EQ(vnkChangeStory(*stories[0],
                           [](DKTLStory& story) {
                             DKTLSelection at{&story, 7, 7};
                             return dkTLInsertText(at, u" of a Book");
                           }),
            0);
  EXPECT_NEAR(middle(), before, 0.01);
}

TEST(LineEdges, ATitleIsAsLongAsItsAuthorWantsAboveVersesThatAreShorter) {
  const EditedPage edited(
      pageWith("/F 10 Tf 1 0 0 1 68.87 80 Tm (Evening Song) Tj /F 5 Tf 6 TL 1 0 0 1 75 66 Tm (The day is gone,) Tj T* "
               "(And all is still,) Tj T* (The moon comes on,) Tj T* (Above the hill.) Tj"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  // The title is about 62 points wide and the longest verse about 47. The number of lines is taken
  // before the change, so that a title squeezed into the width of the verses would show as a line
  // more.
  const std::size_t lines = stories[0]->lines.size();
  DKTLSelection at{stories[0], 12, 12};
  ASSERT_EQ(dkTLInsertText(at, u" for Four"), 0);
  EXPECT_EQ(stories[0]->lines.size(), lines);
}

// Only the columns below its own heading end the room of an entry.
TEST(LineEdges, AnEntryHasTheRoomUpToThePriceBesideIt) {
  std::string content;
  // Places are absolute, so a row does not depend on the one before. The first list has its second
  // column at 120 and the one below the heading has it at 50.
  const auto row = [&content](int top, int column, const std::string& entry, const std::string& what) {
    content += "1 0 0 1 10 " + std::to_string(top) + " Tm (" + entry + ") Tj 1 0 0 1 " + std::to_string(column) + " " +
               std::to_string(top) + " Tm (" + what + ") Tj ";
  };
  row(90, 120, "Haircut", "35.00");
  row(83, 120, "Beard", "22.00");
  row(76, 120, "Child", "15.00");
  content += "/F 6 Tf 1 0 0 1 10 69 Tm (Hours) Tj /F 5 Tf ";
  row(62, 50, "Mon", "closed");
  row(55, 50, "Tue", "9 to 6");
  row(48, 50, "Sat", "9 to 2");
  const EditedPage edited(pageWith(content));
  const VNKPage page = vnkPageAnalyse(edited.page());
  for (const VNKGalley& galley : page.galleys) {
    const istr text = vnkLineText(page, page.lines[galley.lines.front()]);
    // Each of these two checks counts only for the galley whose first line has that text. "Beard"
    // may go to about 115, which keeps 5 points before the prices at 120, and is not held back by
    // the 50 of the list below.
    EXPECT_TRUE(text != u"Beard" || std::abs(galley.box.right - 115) < 1) << galley.box.right;
    EXPECT_TRUE(text != u"Mon" || galley.box.right < 50) << galley.box.right;
  }
  EXPECT_EQ(page.grids.size(), 2) << "each list is a table";
}

// Nothing stands right beside the last line of such an address, but its column goes no farther for that.
TEST(LineEdges, AnAddressEndsBeforeTheTextsBesideIt) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf 6 TL 10 90 Td (Hotel) Tj T* (Harbour View) Tj T* (12 Long Street) Tj 90 12 Td (Arrival) Tj T* (4 "
      "May) "
      "Tj 0 -13 Td (Booking) Tj T* (A 207) Tj 35 25 Td (Leaving) Tj T* (5 May) Tj 0 -13 Td (Paid) Tj T* (in cash) Tj "
      "35 25 Td (Rooms) Tj T* (1) Tj ET",
      evenFont()));
  const VNKPage page = vnkPageAnalyse(edited.page());
  // Looks for the galley by its last line, for the street might have been put together with the
  // lines above it; the check of its size then tells that it stands alone. The street is at 78,
  // between the texts at 84 and at 71 to its right, whose column begins at 100.
  const auto street = std::ranges::find_if(page.galleys, [&page](const VNKGalley& galley) {
    return vnkLineText(page, page.lines[galley.lines.back()]).starts_with(u"12 Long");
  });
  ASSERT_NE(street, page.galleys.end());
  EXPECT_EQ(street->lines.size(), 1);
  EXPECT_LT(street->box.right, 100);
}

// What is drawn around short lines shows that they had room for more, or that those beside them had.
TEST(LineEdges, LinesThatTheirAuthorEndedStayLines) {
  const EditedPage cards(PdfBuilder::Page(
      "0.9 g 10 20 60 70 re f 80 20 60 70 re f 0 g BT /F 5 Tf 6 TL 15 80 Td (Lena Brandt Trio) Tj T* (Copper "
      "Saucepans) Tj T* (Another Singer) Tj 1 0 0 1 85 80 Tm (Big Band) Tj T* (Ana Ribeiro) Tj ET",
      evenFont()));
  EXPECT_EQ(read(cards.page()), "Lena Brandt Trio|Copper Saucepans|Another Singer|Big Band|Ana Ribeiro#");
  // The name on the left goes from 33 to 67 and the words below it from 35.5 to 64.5, so both have
  // their middle at 50, as either rule has.
  const std::string names =
      " S BT /F 7 Tf 10 85 Td (has completed the course with great honours) Tj /F 5 Tf 23 -35 Td (Carol Jennings) Tj "
      "2.5 -6 Td (Course tutor) Tj 97.5 6 Td (Dr Philip Ward) Tj 0.5 -6 Td (Head of School) Tj ET";
  // The name is 34 points wide. Below a rule of 80 there was plenty of room for "Course", so the
  // break was made by hand and the lines stay apart. Below one of 40 only 6 points are left, too
  // few for its 15, and the words go on as one paragraph.
  for (const auto& [rule, read] :
       {std::pair{"10 58 m 90 58 l", "Carol Jennings#"}, {"30 58 m 70 58 l", "Carol Jennings Course tutor#"}}) {
    const EditedPage signedOn(PdfBuilder::Page(rule + names, evenFont()));
    // The name bound by the loop hides the function of the same name, which therefore needs the
    // colons before it.
    EXPECT_NE(::read(signedOn.page()).find(read), std::string::npos) << ::read(signedOn.page());
  }
}

// The second one shows how far they may go.
TEST(LineEdges, TheLinesOfABannerStandForThemselves) {
  const EditedPage edited(PdfBuilder::Page(
      "0.9 g 10 20 180 30 re f 0 g BT /F 5 Tf 6 TL 41.75 40 Td (Church Lane, Thornbury, with parking places there) Tj "
      "4.75 -6 Td (Stalls can be booked with Susan Fenn at school) Tj 1 0 0 1 10 80 Tm (Summer at the school of our "
      "town and of all others) Tj ET",
      evenFont()));
  // The first line is 116.5 points wide, and "Stalls" with its blank would have made it 133 in a
  // box of 180. It did not have to break there, so the break is kept.
  EXPECT_NE(read(edited.page()).find("places there|Stalls"), std::string::npos) << read(edited.page());
}

// Its short lines look like verses, which may get wider than they are.
TEST(LineEdges, AListOnASideBarEndsThere) {
  const EditedPage edited(PdfBuilder::Page(
      "0.9 g 10 10 70 85 re f 0 g BT /F 5 Tf 10.5 TL 15 85 Td (one kg of tart apples) Tj T* (some flour) Tj T* (a bit "
      "of "
      "butter) Tj T* (two eggs) Tj T* (a small pinch of salt) Tj T* (some milk) Tj 1 0 0 1 120 85 Tm (Heat it) Tj ET",
      evenFont()));
  const VNKPage page = vnkPageAnalyse(edited.page());
  EXPECT_EQ(page.galleys.at(0).lines.size(), 6);
  // The longest lines end at 63.5, so the box is wider than they are. The coloured bar goes from
  // 10 to 80, and the 5 points before the text are kept behind it too. Without that edge the list
  // could reach for the text at 120.
  EXPECT_NEAR(page.galleys[0].box.right, 75, 1);
}

TEST(LineEdges, TwoLinesThatBeginFarFromEachOtherAndEndTogetherAreSetRight) {
  // The name begins at 136 and is 29 points wide, the address begins at 105 and is 60 wide, so
  // both end at 165. With beginnings 31 points apart, two lines are enough to show the right edge.
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf 10 85 Td (Baker wanted) Tj 126 -65 Td (Golden Crust) Tj -31 -6 Td (jobs@goldencrust.example) Tj "
      "ET",
      evenFont()));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  EXPECT_EQ(stories.back()->paras[0].props.align, DKTLAlign::Right);
}

TEST(LineEdges, LinesBesideALogoStandForThemselves) {
  // The picture is a single grey point stretched to 20 by 24, from 10 to 30 across and from 70 to
  // 94 in height, so both lines stand beside it. The first ends at 89, with much room behind it
  // for "Rain".
  const EditedPage edited(PdfBuilder::Page(
      "q 20 0 0 24 10 70 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q BT /F 5 Tf 6 TL 35 84 Td (Meteorology Department) Tj "
      "T* "
      "(Rain Division) Tj 1 0 0 1 10 40 Tm (This is what has fallen in all of the states until the last day of this "
      "month) Tj ET",
      evenFont()));
  EXPECT_NE(read(edited.page()).find("Department|Rain"), std::string::npos) << read(edited.page());
}

// Else they would break anew with the first key.
TEST(LineEdges, LinesInTheMiddleReachNoFartherThanTheirWordsShow) {
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 20 Tf 1 0 0 1 136.5 700 Tm (these are the words of a whole text) Tj 1 0 0 1 121 676 Tm (that stands in "
      "the "
      "middle of its sheet) Tj 1 0 0 1 256 652 Tm (as it was) Tj ET",
      evenFont());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 595 842]>>");
  // The lines are 322, 352 and 82 points wide, all with their middle near 297 on a sheet of 595.
  // With the room of the whole sheet, "that" would move up to the first line, which would need 368
  // points for it.
  const EditedPage edited(pdf);
  EXPECT_EQ(onlyStory(edited).paras[0].props.align, DKTLAlign::Centre);
  EXPECT_LT(onlyStory(edited).galleys[0].box.width(), 400);
}

// Each begins at the edge of the frame again, but as a text of its own.
TEST(LineEdges, WhatIsSaidOfANameGoesOnBelowItself) {
  // The steps lead back and forth between 10 for the names and 20 for what is said, 7 points lower
  // each time. The first name therefore needs a start at 20 and 97 to stand at 10 and 90.
  const std::string name = "-10 -7 Td (names) Tj ", text = "10 -7 Td (what is said of it) Tj ";
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf 20 97 Td " + name + text + name + text + name + "10 -7 Td (what is said of them all here) Tj ET",
      evenFont()));
  // A name and the words below it might pass for one paragraph whose later lines are set in by 10.
  // Equal values show that no paragraph here mixes the two edges.
  for (const DKTLPara& para : onlyStory(edited).paras) EXPECT_NEAR(para.props.start, para.props.first, 0.01);
}

TEST(LineEdges, TextEndsWhereALineBelowItDoes) {
  const EditedPage edited(PdfBuilder::Page(
      "0.5 w 10 70 m 97 70 l S BT /F 5 Tf 7 TL 10 90 Td (these are the words of one) Tj T* (abcdefghijklm text) Tj ET",
      evenFont()));
  // The words end at 70 and 54 and say little about their width. The rule below them begins at 10
  // as they do, so its end at 97 is taken for theirs, in place of the margin of the sheet.
  EXPECT_NEAR(onlyStory(edited).galleys[0].box.right, 97, 0.5);
}
