// Where paragraphs begin, and how they are set.
#include <gtest/gtest.h>

#include <algorithm>

#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "tests/corvan2/evenpage.h"
#include "tests/visual/editedpage.h"

namespace {

// Letters are half an em wide, blanks 0.3. "D" and "W" have pieces of drawings.
std::string fonts() {
  const auto font = [&](const char* name, const char* base) {
    return std::string("/") + name + "<</Type/Font/Subtype/Type1/BaseFont/" + base + evenWidths() + ">>";
  };
  // S and T go without the even widths, so T has Courier's own: 0.6 em, or 3 points at size 5. The
  // encoding of S says that its codes are letters.
  return "/Font<<" + font("F", "Helvetica") + font("B", "Helvetica-Bold") + font("D", "LCIRCLE10") +
         font("W", "LASY6") +
         "/S<</Type/Font/Subtype/TrueType/BaseFont/Wingdings3/Encoding/WinAnsiEncoding>>/T<</Type/Font/Subtype/Type1/"
         "BaseFont/Courier>>>>";
}

// Each line of `content` stands 6 points below the one before.
VNKPage read(const EditedPage& edited) {
  // Hands out the page by value, since many tests read a temporary EditedPage and go on with the
  // result after it is gone.
  return vnkPageAnalyse(edited.page());
}
// Text begins at 10 90. A letter takes 2.5 points and a blank 1.5, so the end of a line can be
// worked out: a word of four letters ends at 20.
EditedPage pageOf(const std::string& content) {
  return EditedPage(PdfBuilder::Page("BT /F 5 Tf 6 TL 10 90 Td " + content + " ET", fonts()));
}

// Adds up all galleys, so text that falls apart into two of them raises the count just as a break
// within one does.
std::size_t countParas(const VNKPage& page) {
  std::size_t count = 0;
  for (const VNKGalley& galley : page.galleys) count += galley.paras.size();
  return count;
}

}  // namespace

TEST(Paragraphs, BeginWithBoldTermsThatTheyExplain) {
  // The blank behind the term is bold, too: the font changes right where the explanation begins.
  // The second entry is short and the others are long, yet each is one paragraph.
  const auto entry = [](const char* term, const char* text) {
    return std::string("/B 5 Tf (") + term + " ) Tj /F 5 Tf (" + text + ") Tj T* ";
  };
  const std::string entries = entry("2019", "Anna Green, a version with only one date") + entry("2018", "Anna Green") +
                              entry("2017", "Tom Wu and others, who began it all");
  EXPECT_EQ(countParas(read(pageOf(entries))), 3U);
}

// Its first line ends far before the edge, for the next word is long.
TEST(Paragraphs, GoOnWithTheTitleThatTheyBeginWith) {
  // The first line ends at 82. The next word needs 60 points and would reach 143.5, past the
  // widest line, which ends at 134. So the early end says nothing, and the font of that word
  // decides whether the title goes on.
  const auto titled = [](const char* second) {
    return std::string("/B 5 Tf (Partially taxable pensions and) Tj T* ") + second +
           " /F 5 Tf ( Enter the total of what you) Tj T* (got in this year, and see the table of the next page) Tj "
           "T* (for those that were paid before that year began, or) Tj T* (not at all.) Tj";
  };
  EXPECT_EQ(countParas(read(pageOf(titled("(long-term-distributions.) Tj")))), 1U);
  EXPECT_EQ(countParas(read(pageOf(titled("/F 5 Tf (Long-term-distributions.) Tj")))), 2U) << "the title is one line";
}

// Browsers set a line lower when the sign of a footnote reaches above its letters.
TEST(Paragraphs, GoOnOverTheSignOfAFootnote) {
  const auto count = [](const char* sign) {
    return countParas(read(EditedPage(PdfBuilder::Page(
        std::string("BT /F 5 Tf 10 90 Td (The officer has said that nobody can find the client now;) Tj "
                    "0 -6 Td (the others have told us that nobody wants to find him;) Tj "
                    "0 -7.3 Td (The note) Tj ") +
            sign + " ( says so and it is as true as it was before) Tj ET",
        fonts()))));
  };
  // The third line stands 7.3 points lower instead of 6. The sign at size 4, raised by 1.9,
  // accounts for that; the same 12 in the line's own size does not, and a paragraph begins.
  EXPECT_EQ(count("/F 4 Tf 1.9 Ts (12) Tj 0 Ts /F 5 Tf"), 1U);
  EXPECT_EQ(count("(12) Tj"), 2U);
}

// With hardly any white behind it, and letters that are drawn one by one.
TEST(Paragraphs, BeginWithABullet) {
  std::string items;
  for (const char* item :
       {"Developing ways", "Talking to them", "Managing it all", "Safety at homes", "Help with these"})
    items += "(\\264" + std::string(item) + " for all who live here) Tj T* ";
  EXPECT_EQ(countParas(read(pageOf(items))), 5U);
}

// Small letters behind a line that is nearly full: only the place of the dash tells a list from a sentence.
TEST(Paragraphs, OfAListWithinAnItemBeginWithTheirSigns) {
  // With 8 the dash stands at 27, set in from the item's text at 19. With 0 it stands at 19, where
  // a further line of the sentence would begin, and counts as a dash in it.
  const auto count = [](const char* indent) {
    return countParas(
        read(pageOf("(1.) Tj 9 0 Td (the kinds that need less room and are often faster) Tj " + std::string(indent) +
                    " -6 Td (- the first one for all that is true or not) Tj "
                    "0 -6 Td (and hardly more than this) Tj")));
  };
  EXPECT_EQ(count("8"), 2U);
  EXPECT_EQ(count("0"), 1U);
}

// Each belongs to what is drawn beside it, and the charts have titles of their own.
TEST(Paragraphs, AreLabelsOfChartsAndEntriesOfLegends) {
  std::string charts = "BT /F 9 Tf 12 TL ", legend = charts, drawn, lines;
  for (int i = 0; i < 3; ++i) {
    const std::string number = std::to_string(i + 1), entry = std::to_string(700 - 14 * i);
    const int top = 700 - 56 * i;
    charts += "1 0 0 1 300 " + std::to_string(top + 14) + " Tm (Layer " + number + ") Tj 1 0 0 1 40 " +
              std::to_string(top) + " Tm (Wikipedia) Tj T* (Programs) Tj T* (Sums) Tj ";
    drawn += "120 " + std::to_string(top - 26) + " 400 36 re f ";
    legend += "1 0 0 1 100 " + entry + " Tm (Model " + number + ") Tj ";
    lines += "60 " + std::to_string(703 - 14 * i) + " 30 1 re f ";
  }
  // Counts the galleys whose first line begins with the word: 3 means that each label or entry has
  // a frame of its own. One that was joined to the text above it would no longer be a first line.
  const auto framesWith = [](const std::string& content, istrview word) {
    PdfBuilder pdf = PdfBuilder::Page(content, fonts());
    pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 595 842]>>");
    const EditedPage edited(pdf);
    const VNKPage page = read(edited);
    return std::ranges::count_if(page.galleys, [&](const VNKGalley& galley) {
      return vnkLineText(page, page.lines[galley.lines.front()]).starts_with(word);
    });
  };
  EXPECT_EQ(framesWith(charts + "ET " + drawn, u"Wikipedia"), 3);
  EXPECT_EQ(framesWith(legend + "ET " + lines, u"Model"), 3);
}

TEST(Paragraphs, OfOneLineEachAreNotTheLinesOfOne) {
  const EditedPage edited =
      pageOf("(Some dates can be moved. Please confirm each of them.) Tj 0 -10 Td (Prepared by Mary Green, Monday) Tj");
  const VNKPage page = read(edited);
  ASSERT_EQ(countParas(page), 2U);
  // A paragraph of one line has no distance between lines; the 10 points down to the next
  // paragraph mustn't be taken for its leading.
  EXPECT_LT(page.galleys[0].paras[0].props.leading, 7);
}

TEST(Paragraphs, BeginWithAPhoneNumberThatHadNoRoomInTheLineAbove) {
  // The third line ends at 100 and the widest at 113.5. Behind a blank of 1.5 neither India nor
  // Phone: has room, so the kind of word must decide. The test compares two counts and leaves open
  // how the address itself is cut.
  const auto address = [](const char* last) {
    return "(3/64, Old Kiln Road, next to the mill and the) Tj T* (long enclave.) Tj T* (Lucknow 226010 in Uttar "
           "Pradesh, North) "
           "Tj T* (" +
           std::string(last) + ") Tj";
  };
  const std::size_t whole = countParas(read(pageOf(address("India and the rest"))));
  EXPECT_EQ(countParas(read(pageOf(address("Phone: 8756390642")))), whole + 1);
}

TEST(Paragraphs, AreJustifiedThoughAFullStopHangsOverTheirEdge) {
  // The full lines are 60 points wide. In the second one 0.04 Tc widens each of its 26 characters,
  // so its full stop ends 1.04 points farther right. That mustn't make the edge ragged.
  const std::string text =
      "(one line and the next line) Tj T* 0.04 Tc (two line and the next one.) Tj 0 Tc T* (six line and the next line) "
      "Tj T* "
      "(ten line and the next line) Tj T* (and more.) Tj T* (What stands below it reaches much farther than that) Tj";
  const EditedPage edited = pageOf(text);
  const VNKPage page = read(edited);
  ASSERT_EQ(countParas(page), 2U);
  EXPECT_EQ(page.galleys[0].paras[0].props.align, DKTLAlign::Justify);
}

TEST(Paragraphs, OfTwoLinesAreJustifiedWhereTheFirstOneIsStretchedNearlyToTheEdge) {
  const auto alignOfFirst = [](const std::string& blanks) {
    // With plain blanks this line is 63 points wide. Its seven blanks make it 65.1 with 0.3 Tw and
    // 64.05 with 0.15, so the first paragraph stops 1.05 short of the edge and is still justified.
    const std::string line = "(four men and two of us go up) Tj T* ", end = "0 Tw (and come down again.) Tj T* T* ";
    const VNKPage page = read(pageOf(blanks + " Tw " + line + end + "0.3 Tw " + line + line + line + end));
    EXPECT_EQ(countParas(page), 2U);
    return page.galleys[0].paras[0].props.align;
  };
  EXPECT_EQ(alignOfFirst("0.15"), DKTLAlign::Justify);
  EXPECT_EQ(alignOfFirst("0"), DKTLAlign::Left) << "its blanks are as wide as all others";
}

// Nobody stretches the last line of a paragraph, however far below it the next one stands.
TEST(Paragraphs, GoOnBelowALineThatWasStretched) {
  const auto count = [](const std::string& blanks) {
    // With 0.6 Tw the first line is 67.2 points wide, as is the one with 0.9625. Being stretched,
    // it can't be a last line, so York goes on from it in spite of its capital and the 7.5 points
    // between them.
    return countParas(
        read(pageOf(blanks + " Tw (four men and two of us go up) Tj 0 -7.5 Td 0 Tw (York is home to us.) Tj "
                             "0 -12 Td 0.9625 Tw (we go up on a hill to be at) Tj T* 0 Tw (home.) Tj")));
  };
  EXPECT_EQ(count("0.6"), 2U);
  EXPECT_EQ(count("0"), 3U) << "its blanks are as wide as all others";
}

TEST(Paragraphs, AreNotJustifiedThoughTheirLinesAreAsLongAsEachOther) {
  // Each line has 38 letters and 8 blanks, 107 points in sum, and no Tw. Equal lengths aren't
  // enough for justified text as long as the blanks have their usual width.
  std::string text;
  for (int i = 0; i < 4; ++i)
    text +=
        "(Some words of any length that anybody can read) Tj T* (at most places in which people sell such bread) Tj 0 "
        "-14 Td ";
  const EditedPage edited = pageOf(text);
  const VNKPage page = read(edited);
  ASSERT_EQ(countParas(page), 4U);
  EXPECT_EQ(page.galleys[0].paras[0].props.align, DKTLAlign::Left);
}

// Two full lines of the second one end at the same place by chance, short of where others reach.
TEST(Paragraphs, AreRaggedWhereMostThatBeginLikeThemAre) {
  const auto para = [](const char* one, const char* two, const char* three) {
    return std::string("(") + one + ") Tj T* (" + two + ") Tj T* (" + three + ") Tj 0 -10 Td ";
  };
  // In the second paragraph both full lines are 89.5 points wide and end at 99.5. The first lines
  // of the others reach 111 and 121.5, which shows that 99.5 is no common edge.
  const EditedPage edited =
      pageOf(para("We have your letter of the second of May and", "say that you may leave by the last", "of June.") +
             para("Make good all holes and let us have the", "keys where you all go for good and them", "be clean.") +
             para("One of us comes by in the last week of the month,", "so tell us which day is fine", "for you.") +
             "(Ask us.) Tj");
  const VNKPage page = read(edited);
  ASSERT_EQ(countParas(page), 4U);
  // `first` counts within the lines of the galley, which are themselves numbers of lines of the
  // page; hence the two steps to the text of a paragraph.
  for (const VNKGalley& galley : page.galleys)
    for (const VNKPara& each : galley.paras)
      EXPECT_EQ(each.props.align, DKTLAlign::Left)
          << istrtoUTF8(vnkLineText(page, page.lines[galley.lines[each.first]]));
}

// All of them are full lines, and nearer to each other than those above.
TEST(Paragraphs, EndWithThePriceThatDotsLeadTo) {
  std::string text;
  for (const char* line : {"Ms Ida Summer", "Your stay in May", "Dear Ms Summer,", "We have for you:"})
    text += std::string("(") + line + ") Tj 0 -10 Td ";
  for (const char* line : {"Two rooms..............96 by night", "Big hall..............free for you",
                           "Supper for ten..........24.50 each"})
    text += std::string("(") + line + ") Tj T* ";
  const EditedPage edited = pageOf(text);
  EXPECT_EQ(countParas(read(edited)), 7U);
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  ASSERT_EQ(stories.size(), 1U);
  const istr all = dkTLGetStr(*stories[0], 0, dkTLStoryEnd(*stories[0]));
  // In the story each run of dots has become one tab, and the three lines stay apart.
  EXPECT_TRUE(all.ends_with(u"Two rooms\t96 by night\nBig hall\tfree for you\nSupper for ten\t24.50 each"))
      << istrtoUTF8(all);
}

// Dots that lead to the number of a page belong to the title above them.
TEST(Paragraphs, EndAboveLinesOfDotsToWriteOn) {
  const std::string dots(40, '.'), text = "(Why did she come to the old house,) Tj T* (and who went with her?) Tj T* ";
  EXPECT_EQ(countParas(read(pageOf(text + "(" + dots + ") Tj T* (" + dots + ") Tj"))), 3U);
  EXPECT_EQ(countParas(read(pageOf(text + "(" + dots + " 12) Tj"))), 1U);
}

// The sentence above fills its line.
TEST(Paragraphs, BeginWithWhatIsAskedBeforeALineToWriteOn) {
  EXPECT_EQ(countParas(read(pageOf("(Please send this card back by the first of May, or write to us.) Tj T* (Name: " +
                                   std::string(24, '_') + ") Tj"))),
            2U);
}

// All lines end at the right edge, for the points of each question stand there.
TEST(Paragraphs, AreNotSetRightWhereQuestionsEndWithTheirPoints) {
  std::string text;
  // The first line of a question runs from 18 to 89.5. The points begin at 79.5 and, being 10
  // wide, end at 89.5 as well; -69.5 then leads back to 10 for the next number.
  for (const char* end : {"and many more such men", "and a few more such", "or any of these"})
    text += "(1.) Tj 8 0 Td (Some words of one length in all) Tj T* (" + std::string(end) +
            ") Tj 61.5 0 Td (\\(6p\\)) Tj -69.5 -8 Td ";
  const EditedPage edited = pageOf(text);
  const VNKPage page = read(edited);
  for (const VNKGalley& galley : page.galleys)
    for (const VNKPara& each : galley.paras)
      EXPECT_NE(each.props.align, DKTLAlign::Right)
          << istrtoUTF8(vnkLineText(page, page.lines[galley.lines[each.first]]));
}

TEST(Paragraphs, HaveNoCornersOfBoxesAndNoWavesAmongTheirWords) {
  // 1000 in TJ goes back by 3 points, as much as the two signs take at size 3. The words behind
  // them thus begin as if the wave weren't there.
  const EditedPage edited =
      pageOf("(These words stand) Tj /D 5 Tf (a) Tj /W 3 Tf [(::) 1000] TJ /F 5 Tf ( in a box) Tj");
  const VNKPage page = read(edited);
  ASSERT_EQ(page.lines.size(), 1U);
  EXPECT_EQ(istrtoUTF8(vnkLineText(page, page.lines[0])), "These words stand in a box");
}

TEST(Paragraphs, HaveNothingToDoWithAWatermarkThatTheyLieOn) {
  // The 3 stands at 40, amid the big S that reaches from 30 to 50, once on its base line and once
  // 4 points above.
  for (const char* place : {"30 0", "30 4"}) {
    const VNKPage page = read(pageOf("/F 40 Tf 0 -60 Td (AS OF) Tj /F 5 Tf " + std::string(place) + " Td (3) Tj"));
    ASSERT_EQ(page.lines.size(), 2U) << place;
    EXPECT_EQ(vnkLineText(page, page.lines[0]).size() + vnkLineText(page, page.lines[1]).size(), 6U) << place;
  }
}

TEST(Paragraphs, GoOnBelowALineThatBeginsWithTheWhiteOfAFormula) {
  // The third line begins at 11.5 and those around it at 10. Such a small step mustn't count as
  // the indent of a new paragraph.
  const EditedPage edited = pageOf(
      "/F 4 Tf (Plotted are the rates at which they grew) Tj T* (within each of the other tubes where it was) Tj 1.5 "
      "-6 Td "
      "(and from there on in all of the tubes there) Tj -1.5 -6 Td (grows much earlier.) Tj");
  EXPECT_EQ(countParas(read(edited)), 1U);
}

// Bold fonts have accents that are wider than half their size.
TEST(Paragraphs, GoOnBelowAWideAccent) {
  EXPECT_EQ(read(pageOf("(The clich\\301) Tj 18.5 0 Td (e of it) Tj")).lines.size(), 1U);
}

// The right margin is wider than the left one, as lines of contents show that all begin at one place.
TEST(Paragraphs, StandInTheMiddleAboveContents) {
  constexpr char kFont[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const auto pageAt = [&](double x) {
    const std::string dots(80, '.');
    return EditedPage(PdfBuilder::Page("BT /F 8 Tf 1 0 0 1 " + std::to_string(x) +
                                           " 92 Tm (Standards) Tj /F 5 Tf 6 TL " + "1 0 0 1 10 40 Tm (Norms " + dots +
                                           " 15) Tj T* (Norms " + dots + " 16) Tj ET",
                                       kFont));
  };
  // This font has its own widths, so the first page serves to measure how far the contents reach
  // and how wide the title is. The second has the title in the middle: with an end of 250 and a
  // width of 40 it would begin at 110, and its middle, 130, is halfway from 10 to 250.
  const EditedPage measured = pageAt(50);
  const VNKPage plain = read(measured);
  ASSERT_GE(plain.lines.size(), 3U);
  double end = 0;
  for (const VNKLine& line : plain.lines) end = std::max(end, line.right);
  const double width = plain.galleys[0].lines.empty() ? 0 : plain.lines[plain.galleys[0].lines[0]].right - 50;
  const EditedPage edited = pageAt((10 + end - width) / 2);
  EXPECT_EQ(read(edited).galleys[0].paras[0].props.align, DKTLAlign::Centre);
}

// It is set against the right edge as these are, and so as long as a full line.
TEST(Paragraphs, ABoldSumDoesNotGoOnWithThePriceAboveIt) {
  const EditedPage edited = pageOf(
      "(4) Tj 10 0 Td (Dinner) Tj 75 0 Td (24) Tj 28.5 0 Td (39.00 x) Tj 37.5 0 Td (936.00 x) Tj "
      "/B 5 Tf -141 -7 Td (Net sum) Tj 136 0 Td (8,532.00 x) Tj");
  const VNKPage page = read(edited);
  // 936.00 x and 8,532.00 x both end at 180 and 39.00 x at 140, so 170 tells the column of sums
  // from the others. It must have two paragraphs, in one galley or in two.
  const auto isPrice = [&page](const VNKGalley& galley) { return page.lines[galley.lines[0]].right > 170; };
  std::size_t prices = 0;
  for (const VNKGalley& galley : page.galleys) prices += isPrice(galley) ? galley.paras.size() : 0;
  EXPECT_EQ(prices, 2U);
}

// "6.30" isn't the number of an item there.
TEST(Paragraphs, StandInTheMiddleWhenTheyAreAnHourBelowItsDay) {
  // Puts the middle of the text at 100: 6.30 pm has six signs and one blank, is 16.5 points wide
  // and begins at 91.75.
  const auto centred = [](const std::string& text, int base) {
    const auto blanks = static_cast<double>(std::count(text.begin(), text.end(), ' '));
    const double width = 2.5 * (static_cast<double>(text.size()) - blanks) + 1.5 * blanks;
    return "1 0 0 1 " + std::to_string(100 - width / 2) + " " + std::to_string(base) + " Tm (" + text + ") Tj ";
  };
  const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf " + centred("Saturday, the last of May", 80) +
                                               centred("6.30 pm", 74) + centred("Parish Hall, Church Lane", 60) + "ET",
                                           fonts()));
  const VNKPage page = read(edited);
  for (const VNKGalley& galley : page.galleys)
    for (const VNKPara& para : galley.paras)
      EXPECT_EQ(para.props.align, DKTLAlign::Centre)
          << istrtoUTF8(vnkLineText(page, page.lines[galley.lines[para.first]]));
}

TEST(Paragraphs, AreTitlesInQuotationMarksBelowEachOther) {
  const std::string first = "(\"Seeds\", a book about gardens and their owners) Tj T* ";
  EXPECT_EQ(countParas(read(pageOf(first + "(\"Trees\", another one) Tj T* (\"Flowers\") Tj"))), 3U);
  // A quotation mark at the head of a line isn't enough. Here the second line goes on within a
  // sentence, and so does the third, which begins with one.
  EXPECT_EQ(countParas(read(pageOf(first + "(and how these two have never met) Tj T* (\"at last\") Tj"))), 1U);
}

TEST(Paragraphs, AreTheLinesOfAnAddressHoweverNarrowItIs) {
  EXPECT_EQ(countParas(read(pageOf("(M. Leon Client) Tj T* (SA La Cliance) Tj T* (Delarue Straat 25) Tj T* "
                                   "(4321 Brux-aile) Tj T* (Belgique) Tj"))),
            5U);
}

// The third line fills its frame, but not the page.
TEST(Paragraphs, AreShortLinesThatEndInWhite) {
  const auto countWith = [](const std::string& last) {
    return countParas(read(pageOf("(LAURENT) Tj T* (de Latour Laurent) Tj T* (27 rue Pierre Moulin) Tj T* " + last)));
  };
  EXPECT_EQ(countWith("(69100 Villesurmer) Tj"), 4U);
  EXPECT_EQ(countWith("(et son jardin) Tj"), 3U) << "it goes on";
}

// A long line has no room for the first word of the next one, but others of its song do.
TEST(Paragraphs, AreEachLineOfASong) {
  // The first line is the widest with 88 points, so Good has no room behind it. The fourth takes
  // 34, and Had would have fitted there easily, which shows that the lines end on purpose.
  const EditedPage edited = pageOf(
      "(1 Though many days were dark and cold,) Tj T* (Good bread was baked,) Tj T* (And all of us who came from far "
      "away,) Tj T* (However late,) Tj T* (Had more of it than we could eat,) Tj T* (And some to take.) Tj");
  EXPECT_EQ(countParas(read(edited)), 6U);
}

// Its narrow column has lines of any kind below each other; titles, dates and sentences stand in the wide one.
TEST(Paragraphs, OfACvAreItsEntriesAndWholeSentences) {
  const auto column = [](int left, const std::vector<const char*>& lines) {
    std::string content = "1 0 0 1 " + std::to_string(left) + " 780 Tm ";
    for (const char* line : lines) content += std::string("(") + line + ") Tj T* ";
    return content;
  };
  const std::vector<const char*> facts = {
      "Daniel Okafor",    "CONTACT", "5 Harbour Street", "Plymouth PL1 3QT", "07700 900 418",
      "dan@mail.example", "",        "LANGUAGES",        "English, native",  "French, fluent",
      "Igbo, basic",      "",        "SKILLS",           "Cooking for 200",  "Ordering, stock",
      "Food hygiene",     "",        "INTERESTS",        "Sailing, chess",
  };
  const std::vector<const char*> life = {"PROFILE",
                                         "Head chef with fifteen years of experience in hotels and on ships. I cook",
                                         "with what the region offers, and waste as little as possible.",
                                         "",
                                         "EXPERIENCE",
                                         "Head chef, Grand Hotel, Plymouth",
                                         "2018 to today",
                                         "Leads a kitchen of twelve. Changed the menu to local fish and vegetables,",
                                         "which brought a third more guests in winter.",
                                         "Sous-chef, MS Aurora",
                                         "2013 to 2018",
                                         "Responsible for sauces and fish, and for the orders in eleven harbours.",
                                         "Commis chef, The Anchor, Falmouth",
                                         "2010 to 2013"};
  PdfBuilder pdf = PdfBuilder::Page(
      "0.9 g 42 560 165 239 re f 0 g BT /F 9 Tf 12 TL " + column(54, facts) + column(218, life) + "ET", fonts());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  const VNKPage page = read(edited);
  // Each of the 16 facts is a paragraph. The wide column has 13 lines with text, and two of them
  // go on from the line above, which leaves 11.
  EXPECT_EQ(countParas(page), 16U + 11U);
  for (const VNKGalley& galley : page.galleys)  // nothing hangs behind the years
    for (const VNKPara& para : galley.paras) EXPECT_NEAR(para.props.start, para.props.first, 0.1);
}

// The lines above them end early, as those of a song do, but stand farther apart.
TEST(Paragraphs, OfALetterMayHaveACapitalInEachLine) {
  const EditedPage edited = pageOf(
      "(Anna Green) Tj T* (The Old Mill, River Street) Tj T* (York) Tj 0 -9 Td (Your order) Tj 0 -8 Td (Dear Mr Wu,) "
      "Tj 0 -8 Td (We thank you for your order and your trust in all of us here.) Tj T* (We expect you in our shop on "
      "Monday, the 23rd of September) Tj T* (2026. It will be open.) Tj");
  // Three lines of address, the subject, the greeting and the letter itself, whose second and
  // third lines begin with a capital and a year and still go on.
  EXPECT_EQ(countParas(read(edited)), 6U);
}

// A name that is set right between two of them ends no line but its own.
TEST(Paragraphs, ReachAsFarAsTheirColumnAroundAName) {
  const EditedPage edited = pageOf(
      "(is missing.) Tj 90 -6 Td (By Tom Wu) Tj -90 -12 Td (Haircut) Tj T* (We close our little shop all of the week "
      "and you may) Tj T* (come to see us on each day of the next one and) Tj T* (buy what you like.) Tj");
  const VNKPage page = read(edited);
  ASSERT_EQ(page.galleys[0].lines.size(), 2U);
  // The name stands from 100 to 120.5, and the text below reaches 129. A box that ends past 120
  // wasn't cut off at the name.
  EXPECT_GT(page.galleys[0].box.right, 120);
}

TEST(Paragraphs, OfDoublySpacedPagesMayEndBeforeTheirIndent) {
  const std::string first = "20 0 Td (This first line is set in and ends where all do) Tj -20 -10 Td ";
  const std::string more = "(and those below it begin at the margin, where all do) Tj 0 -10 Td ";
  // The two last lines, of one and two words, end at 20 and 29, before the indent at 30.
  // Paragraphs begin with the two lines that are set in and nowhere else.
  EXPECT_EQ(countParas(read(pageOf(first + "(too.) Tj 0 -10 Td " + first + more + more + more + "(It ends.) Tj"))), 2U);
}

// In letters it begins with a small one.
TEST(Paragraphs, BeginBelowTheWordsOfAGreeting) {
  EXPECT_EQ(countParas(read(pageOf("(Dear Mrs Greenwood of Hill, dear Mr Greenwood,) Tj 0 -10 Td (for the work in your "
                                   "house from May to June we ask for this sum:) Tj"))),
            2U);
}

// Lines of captions are nearer to each other, so the usual distance says nothing of this text.
TEST(Paragraphs, OfTwoLinesGoOnAtTheHeadOfADoublySpacedPage) {
  const std::string full = "and all of the lines below it begin where the margin is, too";
  // Lines are 10 points apart within the text, 15 between paragraphs and 6 in the caption. The two
  // lines at the top are one paragraph, as are the next three and the caption.
  EXPECT_EQ(countParas(read(pageOf("(This is the rest of what was said on the page before by the) Tj 0 -10 Td "
                                   "(State of York.) Tj 0 -15 Td (" +
                                   full + ") Tj 0 -10 Td (" + full + ") Tj 0 -10 Td (so it ends.) Tj 0 -15 Td (" +
                                   full + ") Tj T* (" + full + ") Tj T* (of a caption) Tj"))),
            3U);
}

// Their files say that these signs are letters.
TEST(Paragraphs, AreItemsBehindSignsThatCountAsLetters) {
  const EditedPage edited = pageOf(
      "/S 5 Tf (h) Tj /F 5 Tf 9 0 Td (All that was asked) Tj -9 -6 Td "
      "/S 5 Tf (h) Tj /F 5 Tf 9 0 Td (All that was told) Tj");
  const VNKPage page = read(edited);
  ASSERT_EQ(countParas(page), 2U);
  // The h in the font S has become the label of its line, as a bullet or a number would.
  for (const VNKLine& line : page.lines) EXPECT_TRUE(line.label);
}

TEST(Paragraphs, AreTheEntriesOfACatalogueThoughTheirSecondLinesBeginWithNumbers) {
  std::string text;
  for (const char* book : {"Adams, A.: The Shore. Quay Press, 1890.", "Baker, B.: The Bell. Quay Press, 1907.",
                           "Carver, C.: The Boat. Quay Press, 1924.", "Eliot, E.: The Salt. Old Press, 1941."})
    text += std::string("(") + book + ") Tj 8 -6 Td (120 pages. With 2 maps.) Tj -8 -6 Td ";
  const EditedPage edited = pageOf(text);
  const VNKPage page = read(edited);
  ASSERT_EQ(countParas(page), 4U);
  // The first line of an entry stands at 10 and the second at 18, so `first` is less than `start`:
  // the entry hangs, and 120 opens no item of its own.
  EXPECT_LT(page.galleys[0].paras[0].props.first, page.galleys[0].paras[0].props.start);
}

TEST(Paragraphs, BeginWithAnAddressThatHadRoomInTheLineAbove) {
  // The first line is 57 points wide and the second 103. The address takes 35 and would have ended
  // at 93.5 behind a blank, so the break was meant.
  EXPECT_EQ(countParas(read(pageOf("(Anna Green, first author) Tj T* (anna@green.org and more than that to fill it) "
                                   "Tj T* (the lines of it) Tj"))),
            2U);
}

// Where lines are justified, a wide letter may hang over their left edge.
TEST(Paragraphs, OfANoteGoOnThoughTheirNextLinesBeginWithCapitals) {
  const std::string note = "5 0 Td /F 3 Tf 2 Ts (1) Tj /F 5 Tf 0 Ts (This note has a first line that is as long ";
  // The first line begins at 15 with its raised sign. The next one begins at 10 in the first case;
  // in the second, lines follow at 18 and 19. Neither the step nor the capital may begin a
  // paragraph.
  for (const char* rest : {"as the column in) Tj -5 -6 Td (English. It ends.) Tj",
                           "as this column begins) Tj 3 -6 Td (Times and Letters, which has been out of print "
                           "since 1901 to 2.) Tj 1 -6 Td (Quay Press. It ends.) Tj"})
    EXPECT_EQ(countParas(read(pageOf(note + rest))), 1U) << rest;
}

// Signs that hang over the left edge let each line begin elsewhere.
TEST(Paragraphs, AreNotSetRightWhereTheirBlanksAreStretched) {
  // The lines begin at 20, 9.9 and 10.2. Tw widens the second by 1.1 points and the third by 9.8,
  // and with that all three end at 146.5.
  const EditedPage edited = pageOf(
      "10 0 Td (These first words are set in, and so are all that begin) Tj -10.1 -6 Td 0.0917 Tw "
      "(one of the others. Each line has blanks as wide as it needs) Tj 0.3 -6 Td 0.891 Tw "
      "(to end below the one above it, where the column does it) Tj");
  // The loop holds on to a member of the page that `read` returns, which keeps the whole temporary
  // alive until the loop ends.
  for (const VNKGalley& galley : read(edited).galleys)
    for (const VNKPara& para : galley.paras) EXPECT_EQ(para.props.align, DKTLAlign::Justify);
}

TEST(Paragraphs, ThatAreCaptionsStandInTheMiddleThoughTheyNearlyFillTheirColumn) {
  std::string text = "-3 -24 Td 5 TL ";
  for (int i = 0; i < 14; ++i) text += "(these eight words begin again after seven blank) Tj T* ";
  // The caption runs from 13 to 117.5 and the lines below it from 10 to 120.5, 3 points more at
  // each side. Figure and Nature are equally long, so the word alone tells the two cases apart.
  for (const auto& [label, align] : {std::pair("Figure", DKTLAlign::Centre), std::pair("Nature", DKTLAlign::Left)}) {
    const VNKPage page =
        read(pageOf("3 6 Td (" + std::string(label) + " 1: internationality straightforwards) Tj " + text));
    EXPECT_EQ(page.galleys[0].paras[0].props.align, align) << label;
  }
}

// A long command in a sentence may fill a line.
TEST(Paragraphs, GoOnBelowALineInTheFontOfPrograms) {
  const std::string prose = "/F 5 Tf (Write the word that the class knows, and give it) Tj T* ",
                    command = "/T 5 Tf (newcommand{more}[with]{seven}) Tj T* ";
  const auto keepsLines = [](const std::string& content) {
    return read(pageOf(content)).galleys[0].paras[0].props.keepLines;
  };
  // One line in Courier between two of prose is part of their sentence. Three of them with no
  // prose around are a listing, and its lines are kept.
  EXPECT_FALSE(keepsLines(prose + command + prose));
  EXPECT_TRUE(keepsLines(command + command + command));
}

TEST(Paragraphs, AreTheLinesOfAnAddressThoughMailHasTheFontOfPrograms) {
  const std::string lines = "(Anna Green) Tj T* (1 The Street) Tj T* (0191 498 0022) Tj T* (Monday to Friday) Tj T* ";
  EXPECT_EQ(countParas(read(pageOf(lines + "/T 5 Tf (anna.green@example-company.org) Tj"))), 5u);
}

TEST(Paragraphs, AreTheListingOfAProgramWithItsNumbersAndRemarks) {
  std::string content;
  for (int i = 1; i < 8; ++i) {
    const int y = 95 - 6 * i;
    const auto at = [y](const char* font, int x, const std::string& text) {
      return std::string("/") + font + " Tf 1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text +
             ") Tj ";
    };
    content += at("F 3", 10, std::to_string(i));
    // Row 4 has a number and a remark but no code. The remarks begin at 104, far behind the code,
    // which ends at 38 or before; still each row must be one line.
    if (i != 4) content += at("T 5", 14, i == 5 ? "end" : "next one");
    if (i > 2 && i < 7) content += at("T 5", 104, "% as it was");
  }
  const VNKPage page = read(EditedPage(PdfBuilder::Page("BT " + content + "ET", fonts())));
  EXPECT_EQ(page.lines.size(), 7U);
  ASSERT_EQ(countParas(page), 1U);
  EXPECT_TRUE(page.galleys[0].paras[0].props.keepLines);
}

// The first name would have had no room there.
TEST(Paragraphs, AreTheNamesBelowLinesToSignOn) {
  const std::string text = "(Please sign both copies of this, and send one) Tj T* (back to us.) Tj 0 -16 Td ";
  // The strokes take 100 points and the widest line above 104.5, so the 20 points of Caroline have
  // no room behind them. The break before the name must count all the same.
  EXPECT_EQ(countParas(read(pageOf(text + "(" + std::string(40, '_') + ") Tj T* (Caroline Green) Tj"))), 3U);
}

TEST(Paragraphs, OfProgramTextInRowsAreOneText) {
  const std::vector<std::vector<std::string>> rows = {
      {"Tabular", "Array", "Matrix"}, {"Tabular*", "pArray", "pMatrix"}, {"TabularX", "bArray", "bMatrix"},
      {"", "BArray", "BMatrix"},      {"", "vArray", "vMatrix"},         {"", "VArray", "VMatrix"}};
  // The prose at 92 and the rows from 86 down to 56 share the distance of 6 points. The columns
  // begin at 12, 43 and 74, and the gaps between them mustn't cut the rows into frames.
  std::string content = "BT /F 5 Tf 10 92 Td (This text names each of the parts that there are in it:) Tj /T 5 Tf ";
  for (std::size_t i = 0; i < rows.size(); ++i)
    for (std::size_t k = 0; k < rows[i].size(); ++k)
      content +=
          "1 0 0 1 " + std::to_string(12 + 31 * k) + " " + std::to_string(86 - 6 * i) + " Tm (" + rows[i][k] + ") Tj ";
  EXPECT_EQ(read(EditedPage(PdfBuilder::Page(content + "ET", fonts()))).galleys.size(), 1U);
}

// In manuals the name of what a paragraph explains stands before it.
TEST(Paragraphs, AreNoProgramBesideANameThoughTheyEndWithOne) {
  // The name ends at 22 and the text begins at 34. Two lines mean that the name stays apart, while
  // the last word, in the same font, belongs to the line of the text.
  const VNKPage page = read(pageOf("/T 5 Tf (name) Tj /F 5 Tf 24 0 Td (This is told by the ) Tj /T 5 Tf (other) Tj"));
  EXPECT_EQ(page.lines.size(), 2U);
}

// Old programs draw a low quotation mark with a high one.
TEST(Paragraphs, GoOnBehindASignThatWasRaisedOrLowered) {
  for (const char* rise : {"-2", "1.5"}) {
    // The words before the sign end at 40.5 and it stands at 42, behind the width of a blank that
    // is in no text. It is 2 points lower or 1.5 higher, and the words go on at the old height.
    const VNKPage page = read(pageOf("(Who reads the) Tj 32 0 Td " + std::string(rise) +
                                     " Ts (*) Tj 0 Ts (window, as that is called, sees it) Tj"));
    EXPECT_EQ(page.lines.size(), 1U) << rise;
  }
}

// Browsers draw the raised numbers of sources by themselves.
TEST(Paragraphs, GoOnBehindTheNumbersOfSeveralSources) {
  // The numbers stand 3 points higher, from 46 to 80.8, and the comma follows at 82 on the first
  // base line. Even so long a raised piece is no line of its own.
  const VNKPage page = read(pageOf(
      "(It lies in Tibet) Tj 36 3 Td /F 4 Tf ([1] [2] [3] [4] [5]) Tj 36 -3 Td /F 5 Tf (, and is the highest) Tj"));
  EXPECT_EQ(page.lines.size(), 1U);
}

// Their lines are nearly as long as each other, by chance.
TEST(Paragraphs, ArePointsThatEachHadRoomForMore) {
  const auto count = [](const char* second) {
    return countParas(read(pageOf("(Shops open in York) Tj T* (" + std::string(second) +
                                  ") Tj T* (Guests come back now) Tj T* (Posters are printed) Tj")));
  };
  // The four lines are 42 to 47 points wide. Both versions of the second take 44.5, so its small
  // first letter makes the difference, not its length.
  EXPECT_EQ(count("Trains run to Leeds"), 4U);
  EXPECT_LT(count("and trains to Leeds"), 4U);  // it goes on
}

TEST(Paragraphs, InCardsGoOnThoughTheyStandInRows) {
  std::string content = "BT 11 TL ";
  const std::vector<std::vector<const char*>> cards = {{"Country loaf", "Sourdough, baked on", "stone, 1 kg", "4.80"},
                                                       {"Breakfast", "Two rolls, butter, jam", "and coffee", "6.50"},
                                                       {"Cakes", "To order, for 8 to 12", "people", "24.00"}};
  for (std::size_t i = 0; i < cards.size(); ++i) {
    content += "1 0 0 1 " + std::to_string(10 + 120 * i) + " 80 Tm ";
    // k % 3 is 0 for the name and the price, which are bold; the two lines between them are plain.
    // Each card thus has three paragraphs, though its lines stand level with those of the other
    // cards.
    for (std::size_t k = 0; k < cards[i].size(); ++k)
      content += std::string(k % 3 ? "/F 8" : "/B 10") + " Tf (" + cards[i][k] + ") Tj T* ";
  }
  PdfBuilder pdf = PdfBuilder::Page(content + "ET", fonts());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 100]>>");
  EXPECT_EQ(countParas(read(EditedPage(pdf))), 9U);
}

// In small letters, too, as in the head of a CV.
TEST(Paragraphs, AreTheValuesBehindTheirNames) {
  std::string content = "BT /F 9 Tf 14 TL ";
  const std::pair<const char*, const char*> rows[] = {
      {"Name", "Anna Green"}, {"Home", "Mill Lane 9, 2040 York"}, {"Family", "married"}, {"Born", "31 May 1990"}};
  // The names are drawn first and then the values, both from 80 down in steps of 14. A value
  // belongs to a name by its height, and married mustn't go on from the line above though it
  // begins small.
  for (const bool value : {false, true}) {
    content += value ? "1 0 0 1 80 80 Tm " : "1 0 0 1 10 80 Tm ";
    for (const auto& [name, what] : rows) content += std::string("(") + (value ? what : name) + ") Tj T* ";
  }
  PdfBuilder pdf = PdfBuilder::Page(content + "ET", fonts());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 100]>>");
  EXPECT_EQ(countParas(read(EditedPage(pdf))), 8U);
}

// All lines of the table are one path, which is no upright line by its box.
TEST(Paragraphs, InTheMiddleOfACellReachToItsSides) {
  // The text is 52 points wide. From 124 it ends at 176 and has 14 points of white at each side of
  // its cell, which goes from 110 to 190; from 112 it has 2 at the left.
  for (const int left : {124, 112}) {
    SCOPED_TRACE(left);
    PdfBuilder pdf = PdfBuilder::Page(
        "0.5 w 10 40 m 190 40 l 190 64 l 10 64 l h 110 64 m 110 40 l S BT /F 5 Tf 12 56 Td (Name) Tj 1 0 0 1 " +
            std::to_string(left) + " 56 Tm (Security number and so) Tj ET",
        fonts());
    pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>");
    const VNKPage page = read(EditedPage(pdf));
    ASSERT_EQ(page.galleys.size(), 2U);
    const VNKGalley& number = page.galleys[1];
    EXPECT_EQ(number.paras[0].props.align, left == 124 ? DKTLAlign::Centre : DKTLAlign::Left);
    EXPECT_GT(number.box.left, 110);
    EXPECT_LT(number.box.right, 190);
    EXPECT_LT(page.galleys[0].box.right, 110);
  }
}

// Their middles were put below each other by eye.
TEST(Paragraphs, BelowATitleShareItsMiddle) {
  // The title runs from 20 to 88.4 and has its middle at 54.2. From 42 the words below have theirs
  // at 54.75, which is near enough; from 21 it is at 33.75, and the left sides nearly meet
  // instead.
  for (const int left : {42, 21}) {
    SCOPED_TRACE(left);
    const EditedPage edited(PdfBuilder::Page("BT /F 9 Tf 20 80 Td (Statement of all) Tj /F 5 Tf 1 0 0 1 " +
                                                 std::to_string(left) +
                                                 " 70 Tm (Keep a copy) Tj 1 0 0 1 5 40 Tm (Other text of the form "
                                                 "begins at) Tj 0 -6 Td (the left, and goes on there.) Tj ET",
                                             fonts()));
    const VNKPage page = read(edited);
    const DKTLAlign align = left == 42 ? DKTLAlign::Centre : DKTLAlign::Left;
    EXPECT_EQ(page.galleys[0].paras[0].props.align, align);
  }
}

TEST(Paragraphs, OfAddressesWithLongCodesAreTheirLines) {
  EXPECT_EQ(countParas(read(pageOf("(Mail to: State Office, PO Box 5621,) Tj T* (Springfield, ND 58506-5621) Tj"))),
            2U);
  EXPECT_EQ(countParas(read(pageOf("(Mail to the State Office what you got,) Tj T* (and keep a copy of 58506-56) Tj"))),
            1U);
}

// The second line has no room for the next one's first word.
TEST(Paragraphs, OfAnAddressWithinTextAreItsLines) {
  const std::string text =
      "(Send it to the office named here for all) Tj T* (of you, and to no other, as the law says:) Tj ";
  const auto countWith = [&text](const std::string& lines) {
    return countParas(read(pageOf(text + "10 -10 Td " + lines + "-10 -10 Td " + text)));
  };
  EXPECT_EQ(countWith("(Department of the Treasury) Tj T* (Internal Revenue Service of the North) Tj T* "
                      "(Springfield, OH 45999-0001) Tj "),
            5U);
  EXPECT_EQ(countWith("(Write to the Department of the) Tj T* (Internal Revenue Service of the North) Tj T* "
                      "(Springfield which has 45999-0001) Tj "),
            3U);
}

// Many programs draw a gradient as strips.
TEST(Paragraphs, ReachOverAllOfAGradient) {
  std::string strips;
  // The 32 strips are 3 points wide and reach from 0 to 96. The title lies on those from 39 to 54;
  // a frame that goes past 80 has taken the strips for one ground.
  for (int i = 0; i < 32; ++i)
    strips += "0 " + std::to_string(0.3 + 0.01 * i) + " 0.8 rg " + std::to_string(3 * i) + " 60 3 40 re f ";
  const EditedPage edited(PdfBuilder::Page(strips + "BT /F 5 Tf 40 80 Td (Title) Tj ET", fonts()));
  const VNKPage page = read(edited);
  ASSERT_EQ(page.galleys.size(), 1U);
  EXPECT_GT(page.galleys[0].box.right, 80);
}

// Short lines come near to the longest one by chance. Capitals tell points from a sentence, and the white at the left
// of a card is as wide as that at its right.
TEST(Paragraphs, OfCardsBesideEachOtherArePointsOrOneSentence) {
  const EditedPage edited(
      PdfBuilder::Page("0.9 g 10 40 85 55 re f 105 40 85 55 re f 0 g BT /F 5 Tf 7 TL 15 85 Td "
                       "(Warm soup and fresh bread from) Tj T* (the bakery that is next door) Tj T* (daily.) Tj "
                       "95 14 Td (Trees and ponds) Tj T* (Leaves in autumn) Tj T* (Lawn every week) Tj ET",
                       fonts()));
  const VNKPage page = read(edited);
  // The lines of the second card are 35.5 to 38 points wide and leave at least 42 of the card
  // free, so none of them is full. In the first card the second and third lines begin small.
  ASSERT_EQ(page.galleys.size(), 2U);
  EXPECT_EQ(page.galleys[0].paras.size(), 1U);
  EXPECT_EQ(page.galleys[1].paras.size(), 3U);
}

// They lead to the amounts beside them, and end below each other however the text before them is set.
TEST(Paragraphs, ThatEndWithRowsOfDotsAreNotSetRight) {
  const auto row = [](double left, double base, const std::string& text, const char* amount) {
    // Each letter takes 2.5 points, each blank 1.5.
    const double end =
        left + 2.5 * static_cast<double>(text.size()) - static_cast<double>(std::ranges::count(text, ' '));
    const std::string at = std::to_string(base) + " Tm (";
    std::string dots;
    // Each round adds a blank and a dot, 4 points together, while there is room before 97. The row
    // is then set back from 100: behind Tax, which ends at 21.5, come 19 pairs that begin at 24.
    for (double x = end + 2; x < 97; x += 4) dots += " .";
    const double first = 100 - 4 * static_cast<double>(dots.size()) / 2;
    return "1 0 0 1 " + std::to_string(left) + " " + at + text + ") Tj 1 0 0 1 " + std::to_string(first) + " " + at +
           dots + ") Tj 1 0 0 1 110 " + at + amount + ") Tj ";
  };
  const EditedPage edited =
      pageOf(row(10, 80, "Interest paid", "12") + row(14, 74, "Tax", "3") + row(14, 68, "Others", "45") +
             row(10, 62, "All of them", "60") + row(17, 56, "Left", "7"));
  for (const VNKGalley& galley : read(edited).galleys) {
    for (const VNKPara& para : galley.paras) EXPECT_TRUE(galley.box.left > 50 || para.props.align != DKTLAlign::Right);
  }
}

TEST(Paragraphs, ValuesBesideNamesAreRowsWhateverLetterBeginsThem) {
  std::string content = "BT /F 5 Tf ";
  const std::pair<std::string, std::string> kRows[] = {{"Monday", "byappointment"}, {"Sunday", "closed"}};
  for (int i = 0; i < 2; ++i) {
    const std::string y = ' ' + std::to_string(90 - 7 * i) + " Tm (";
    // Sets the values right, against 120: the first begins at 87.5 and closed at 105. Both begin
    // small, which elsewhere lets a line go on from the one above.
    const double width = 2.5 * static_cast<double>(kRows[i].second.size());
    content += "1 0 0 1 10" + y + kRows[i].first + ") Tj 1 0 0 1 " + std::to_string(120 - width) + y + kRows[i].second +
               ") Tj ";
  }
  const VNKPage page = read(EditedPage(PdfBuilder::Page(content + "ET", evenFont())));
  for (const VNKGalley& galley : page.galleys) EXPECT_EQ(galley.paras.size(), galley.lines.size());
}

// Their full lines are as long as each other, and tell of neither.
TEST(Paragraphs, AreJustifiedBelowOneThatIsSetRight) {
  struct Row {
    const char *begin, *blank, *text;
  };
  // Each row has its place, the Tw for its blanks and its words. The first five begin between
  // 86.568 and 260.616 with plain blanks; the others begin at 72, and there Tw stretches all lines
  // but the last.
  const Row rows[] = {{"86.568 780", "0", "Lorem ipsum dolor sit amet consectetur adipiscing elit"},
                      {"92.532 765.6", "0", "sed do eiusmod tempor incididunt ut labore et dolore"},
                      {"94.56 751.2", "0", "magna aliqua ut enim ad minim veniam quis nostrud"},
                      {"121.908 736.8", "0", "exercitation ullamco laboris nisi ut aliquip ex ea"},
                      {"260.616 722.4", "0", "commodo consequat"},
                      {"72 684", "2.53527", "It was a bright cold day in April and the clocks were"},
                      {"72 669.6", "4.096", "striking thirteen when Winston Smith slipped quickly"},
                      {"72 655.2", "3.3135", "through the glass doors of the mansions though not"},
                      {"72 640.8", "3.32133", "quickly enough to prevent a swirl of gritty dust from"},
                      {"72 626.4", "0", "entering along with him and so on"}};
  std::string content = "BT /F 12 Tf ";
  for (const auto& [begin, blank, text] : rows)
    content += std::string(blank) + " Tw 1 0 0 1 " + begin + " Tm (" + text + ") Tj ";
  PdfBuilder pdf = PdfBuilder::Page(content + "ET", "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 595 842]>>");
  std::vector<DKTLAlign> aligns;
  const VNKPage page = read(EditedPage(pdf));
  for (const VNKGalley& galley : page.galleys)
    for (const VNKPara& para : galley.paras) aligns.push_back(para.props.align);
  EXPECT_EQ(aligns, (std::vector{DKTLAlign::Right, DKTLAlign::Justify}));
}

// Columns that begin at one place each; what is said of one name never goes on with the next.
TEST(Paragraphs, ValuesBelowEachOtherAreRowsWhereTheirNamesAre) {
  const std::string content =
      "BT /F 5 Tf 7 TL 10 90 Td (Milk) Tj T* (Flour) Tj 50 7 Td (two litres) Tj T* (one pound) Tj ET";
  // The names stand at 10 and the amounts at 60, at the same heights, 90 and 83. The second amount
  // begins small below the first, but Flour beside it makes it a row.
  const VNKPage page = read(EditedPage(PdfBuilder::Page(content, evenFont())));
  EXPECT_EQ(countParas(page), 4U);
}

// The number of the form, at the right of its foot, stands a little lower than the last line.
TEST(Paragraphs, EndBesideWhatStandsAtTheFootOfAForm) {
  const EditedPage edited = pageOf(
      "(Boats that were bought for the harbour of this town have) Tj T* (a credit of their own, and those who "
      "lend them have it) Tj 0 -7 Td (for a year.) Tj 130 -3 Td /F 4 Tf (41-002a) Tj");
  // The last line of the text stands at 77 and the number at 74, from 140 on. It mustn't become a
  // fourth line of the galley, but a paragraph of its own.
  EXPECT_EQ(read(edited).galleys.front().lines.size(), 3);
  EXPECT_EQ(countParas(read(edited)), 2);
}

// Word processors shade each line by itself. The bar of a heading has another colour.
TEST(Paragraphs, EndWithAShortLineOnTheSameGround) {
  const auto textsOn = [](const char* first, const char* last) {
    // The two bars meet at 82, between the second line at 84 and the third at 78. In one colour
    // they are one ground; otherwise the last line stands on another and gets its own galley.
    const EditedPage edited(PdfBuilder::Page(
        std::string(first) + " rg 5 82 190 12 re f " + last + " rg 5 76 190 6 re f 0 g BT /F 5 Tf 6 TL 10 90 Td " +
            "(The ministers agreed on the terms through which the promised funds will be) Tj T* " +
            "(provided to all those countries within the union, and on those under which) Tj T* (they end.) Tj ET",
        fonts()));
    return read(edited).galleys.size();
  };
  EXPECT_EQ(textsOn("0.8 0.8 0.8", "0.8 0.8 0.8"), 1);
  EXPECT_EQ(textsOn("0.8 0.8 0.8", "0.2 0.6 0.8"), 2);
}

// Office programs draw the blank between a number and its text by itself.
TEST(Paragraphs, GoOnBelowTheFirstWordBehindTheirNumber) {
  // The number ends at 15, the blank is drawn at 15.6 and the text begins at 18. The 8 points
  // expected below are thus measured to the first word, not to the blank.
  const EditedPage edited = pageOf("(1.) Tj 5.6 0 Td ( ) Tj 2.4 0 Td (Support and more of this and that) Tj");
  const VNKPage page = read(edited);
  ASSERT_EQ(countParas(page), 1U);
  EXPECT_NEAR(page.lines[0].textLeft - page.lines[0].left, 8, 0.1);
}

// The year below it ends where it does.
TEST(Paragraphs, OfATitleBeginWithTheBarThatItStandsOn) {
  // Training runs from 14 to 34, and 2023 from 24 to 34. Two lines that end at one place mustn't
  // make the text one that is set right.
  const EditedPage edited(PdfBuilder::Page(
      ".8 .2 .2 rg 10 80 180 9 re f 0 g BT /B 5 Tf 14 83 Td (Training) Tj /F 5 Tf 10 -11 Td (Rules of wiring in new "
      "houses) Tj 0 -7 Td (2023) Tj 0 -7 Td (City school, passed with merit) Tj ET",
      fonts()));
  const VNKPage page = read(edited);
  for (const VNKGalley& galley : page.galleys)
    for (const VNKPara& para : galley.paras) EXPECT_EQ(para.props.align, DKTLAlign::Left);
}

// The lines of the text around a table may be farther apart than its rows are high.
TEST(Paragraphs, InRowsAreNoHigherThanThese) {
  std::string content =
      "BT /F 5 Tf 9 TL 10 90 Td (People who live in the country have told us) Tj T* (that they want "
      "to stay where they are, and) Tj T* (that they like it there.) Tj ET ";
  // The rows are 7 points high, while the prose above has 9 points from line to line, which the
  // cells mustn't take over. Four rows of two cells give the 8 that are counted.
  for (const int y : {44, 37, 30, 23}) {
    content += "10 " + std::to_string(y) + " 40 7 re 50 " + std::to_string(y) + " 40 7 re S BT /F 5 Tf 12 " +
               std::to_string(y + 2) + " Td (Austria) Tj 40 0 Td (54) Tj ET ";
  }
  const VNKPage page = read(EditedPage(PdfBuilder::Page(content, fonts())));
  int cells = 0;
  for (const VNKGalley& galley : page.galleys) {
    if (!galley.cell) continue;
    ++cells;
    for (const VNKPara& para : galley.paras) EXPECT_LE(para.props.leading, 7.01);
  }
  EXPECT_EQ(cells, 8);
}

// Their lines stand farther apart than those of other text, but nearer than the items.
TEST(Paragraphs, OfItemsHoldLinesThatAreSetWide) {
  std::string content;
  for (int i = 0; i < 4; ++i) content += "(Text that has its lines as near to each other as most) Tj T* ";
  // The two lines of an item are 7.5 points apart. The next item begins 11 points lower, by the 6
  // at the end of this round and the 5 at the start of the next, while the text above has 6 from
  // line to line.
  for (int i = 0; i < 3; ++i)
    content +=
        "0 -5 Td (\\267) Tj 8 0 Td (An item that is so long that it has no room in the) Tj 0 -7.5 Td (Line and " +
        std::to_string(i) + ") Tj -8 -6 Td ";
  const VNKPage page = read(pageOf(content));
  // `end` is one past the last line, so this finds paragraphs of two lines. The text at the top
  // has four.
  const auto isItem = [](const VNKPara& para) { return para.end - para.first == 2; };
  std::ptrdiff_t items = 0;
  for (const VNKGalley& galley : page.galleys) items += std::ranges::count_if(galley.paras, isItem);
  EXPECT_EQ(items, 3);
}

TEST(Paragraphs, AreTheItemsWithinAnItem) {
  const std::string text = "(Ships leave from here to the north of it.) Tj ";
  // The sign a) stands at 19, right where the text of item 2 begins and where its next line would.
  // It must still begin a paragraph, and b) another, which makes four.
  EXPECT_EQ(countParas(read(pageOf("(1\\)) Tj 9 0 Td " + text + "-9 -6 Td (2\\)) Tj 9 0 Td " + text +
                                   "0 -6 Td (a\\)) Tj 9 0 Td (The next one goes to Hull.) Tj "
                                   "-9 -6 Td (b\\)) Tj 9 0 Td (The next one goes to Hull.) Tj"))),
            4U);
}

TEST(Paragraphs, ADateAtTheRightIsNoFirstLineOfTheTextBelowIt) {
  EXPECT_EQ(
      countParas(read(pageOf("122 0 Td (Shelford, 14 May) Tj -122 -6 Td (We thank you for your letter, and can do "
                             "all of this for you from June) Tj 0 -6 Td (on, as we have said before.) Tj"))),
      2U);
}
