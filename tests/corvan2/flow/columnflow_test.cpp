// What is typed finds room as whoever made the page would have given it.
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/flow/state/pagekinds.h"
#include "tests/corvan2/flowingpages.h"

// Each test builds small PDF pages from content streams, edits them as somebody at the caret
// would, and looks where certain words stand afterwards. Places and pictures that serve for
// comparison are taken before the edit, since it changes the page in place. placeOf answers "x y",
// or an empty string for a word that the page doesn't have, so a line that went to another page
// shows as empty here and as a place there. The lines of column() carry numbers that begin at 100
// plus its third argument: 13 makes 113 the first. Most edits go through Typed; others replace
// words in the whole document or open the stories of a page directly.
TEST(ColumnFlow, WholeLinesGoOnToTheNextColumnAndPageAndComeBack) {
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 13) + column(105, 90, 13, 13) + "ET",
                                "BT /F 5 Tf " + column(10, 90, 26, 13) + column(105, 90, 39, 5) + "ET"));
  // Both pictures have to be drawn before anything is typed, as they are what the pages must look
  // like again at the end.
  const DrawnPage first(edited.doc(), 2, 0), second(edited.doc(), 2, 1);
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence, 2);
  EXPECT_TRUE(typed.HasRoom());
  // The left column holds 100 to 112 and the right one 113 to 125. So 112 and 125 are the last
  // lines of their columns, and the first ones that must give way: one to x 105, the other to the
  // next page.
  EXPECT_EQ(placeOf(edited.page(), u"112").substr(0, 4), "105 ") << placeOf(edited.page(), u"112");
  EXPECT_EQ(placeOf(edited.page(), u"125"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"125").substr(0, 3), "10 ") << placeOf(edited.page(1), u"125");
  // Type wrote the sentence twice, so twice its length brings the text back to what it was. A
  // difference of 0 then means that no line stayed behind on the wrong page.
  typed.Delete(2 * kSentence.size());
  EXPECT_EQ(first.Difference(DrawnPage(edited.doc(), 2, 0)), 0);
  EXPECT_EQ(second.Difference(DrawnPage(edited.doc(), 2, 1)), 0);
}

TEST(ColumnFlow, ParagraphsStayApartWhereOneGoesOnToTheNextPage) {
  const auto apart = [](int left, int first, int count) {
    std::string content;
    // Lines stand 6 apart, so three of them from 90 end at 78, and the next paragraph begins at
    // 68. That makes 10 between paragraphs against 6 within them.
    for (int i = 0; i < count; ++i) content += column(left, 90 - 22 * i, first + 3 * i, 3);
    return content;
  };
  const EditedPage edited(
      pages("BT /F 5 Tf " + apart(10, 0, 4) + apart(105, 12, 4) + "ET", "BT /F 5 Tf " + apart(10, 24, 2) + "ET"));
  Typed typed(edited, u"113 goes");
  typed.Type(kSentence, 4);
  // For a word that isn't there find gives npos, npos + 1 wraps to 0, and atoi makes 0 of the
  // empty string. A missing word thus reads as height 0 and not as an error.
  const auto heightOf = [&](istrview word) {
    const std::string place = placeOf(edited.page(1), word);
    return std::atoi(place.substr(place.find(' ') + 1).c_str());
  };
  // 123 was the last line of the first page, 12 + 12 lines after 100, and ends its paragraph.
  // Without this check its missing place would count as height 0 below.
  ASSERT_NE(placeOf(edited.page(1), u"123"), "");
  // 124 begins the next paragraph. The 10 that divide paragraphs must be there, though these two
  // never stood on one page in the file.
  EXPECT_EQ(heightOf(u"123") - heightOf(u"124"), 10);
}

// One lies under each part of a page, drawn with it: nobody sees them.
TEST(ColumnFlow, WhiteGroundsDoNotCoverWhatComesDown) {
  // White from height 0 to 60, after which the fill goes back to black for the text.
  const std::string ground = "1 g 5 0 190 60 re f 0 g ";
  const auto drawTyped = [](const std::string& first, const std::string& second) {
    // With the ground in second it is painted after the upper lines, and would hide those of them
    // that come below 60. With the ground in first it lies under all text.
    const EditedPage edited(PdfBuilder::Page(
        first + "BT /F 5 Tf " + column(10, 90, 0, 5) + "ET " + second + "BT /F 5 Tf " + column(10, 54, 5, 4) + "ET",
        kFonts));
    Typed(edited, u"101 goes").Type(kSentence, 2);
    return DrawnPage(edited.doc(), 2, 0);
  };
  // The two pages differ just in when the ground is painted, so equal pictures mean that no line
  // has vanished under it.
  EXPECT_EQ(drawTyped("", ground).Difference(drawTyped(ground, "")), 0);
}

// The title of the next one stays as far below them, and comes back.
TEST(ColumnFlow, ColumnsMoveTheSectionBelowThem) {
  // Sixteen lines, 13 apart, go from 760 down to 565, and the title at 520 follows 45 below. Every
  // fourth line ends a paragraph.
  const auto lines = [](int left, int top, int first, int count) {
    std::string content = "1 0 0 1 " + std::to_string(left) + " " + std::to_string(top) + " Tm 13 TL ";
    for (int i = first; i < first + count; ++i)
      content += "(" + std::to_string(100 + i) +
                 (i % 4 == 3 ? " ends it.) Tj T* " : " goes on with many words to its end) Tj T* ");
    return content;
  };
  const EditedPage edited(letterPage("BT /F 10 Tf " + lines(71, 760, 0, 16) + lines(310, 760, 16, 16) +
                                     "/F 16 Tf 1 0 0 1 71 520 Tm (What is next) Tj /F 10 Tf " + lines(71, 490, 32, 12) +
                                     lines(310, 490, 44, 12) + "ET"));
  const auto heightOf = [&edited](istrview word) {
    const std::string place = placeOf(edited.page(), word);
    // What is cut off begins with the blank, which stoi skips. Unlike atoi, this doesn't pass over
    // a missing word: substr throws when find gave npos.
    return std::stoi(place.substr(place.find(' ')));
  };
  // 131 is the last line of the right column, 16 + 16 lines after 100, so white is what divides
  // the upper section from the title.
  const int title = heightOf(u"What is next"), white = heightOf(u"131") - title;
  Typed typed(edited, u"117 goes");
  typed.Type(kSentence, 4);
  // Heights count upwards from the foot of the page, so a smaller one is lower. The title has to
  // go down by more than one line of 13.
  EXPECT_LT(heightOf(u"What is next"), title - 13);
  EXPECT_EQ(heightOf(u"131") - heightOf(u"What is next"), white);
  typed.Delete(4 * kSentence.size());
  EXPECT_EQ(heightOf(u"What is next"), title);
}

// As programs leave it that stamp pages or put several files into one.
TEST(ColumnFlow, AShortTextGrowsOnAPageThatIsOneForm) {
  PdfBuilder pdf = PdfBuilder::Page("/Sheet Do", "/XObject<</Sheet 5 0 R>>");
  // This must be the first object added after Page(), for the resources of the page name the form
  // as 5 0 R.
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Resources<<" + std::string(kFonts) + ">>",
                "1 1 0.8 rg 10 64 180 12 re f 0 g BT /F 10 Tf 10 82 Td (Notice) Tj /F 5 Tf 5 -14 Td (There is no water "
                "on Monday from nine to twelve.) Tj " +
                    column(10, 50, 0, 3) + "ET");
  const EditedPage edited(pdf);
  const std::string title = placeOf(edited.page(), u"Notice"), below = placeOf(edited.page(), u"100");
  Typed(edited, u"twelve.").Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"Notice"), title);
  // The line below the notice has to make room, while the title above it keeps its place.
  EXPECT_NE(placeOf(edited.page(), u"100"), below);
}

// Such as an index below a list of changes.
TEST(ColumnFlow, ColumnsBelowOthersTakeNothingFromThem) {
  // Above stand 100 and 101 beside 103 and 104, below them 106 to 108 beside 109 to 111. The lower
  // left column ends at 54 and has room under it, so what is typed there needs neither of the
  // right columns.
  const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 2) + column(105, 90, 3, 2) +
                                               column(10, 66, 6, 3) + column(105, 66, 9, 3) + "ET",
                                           kFonts));
  const std::string above = placeOf(edited.page(), u"103"), beside = placeOf(edited.page(), u"109");
  Typed typed(edited, u"106 goes");
  typed.Type(kSentence, 2);
  EXPECT_EQ(placeOf(edited.page(), u"103"), above);
  EXPECT_EQ(placeOf(edited.page(), u"109"), beside);
}

// The German text stands at x 10 and its translation at x 105, just where the next column of one
// text would be. That the languages differ has to keep them apart, once with an English and once
// with a Japanese translation.
TEST(ColumnFlow, NoTextGoesOnInItsTranslation) {
  // sizeof counts the closing zero too, so 3 less leaves out the last two letters, the >> that
  // ends the font dictionary. The font J goes in there, and its string ends with the >> that was
  // taken.
  const std::string fonts =
      std::string(kFonts, sizeof kFonts - 3) +
      "/J<</Type/Font/Subtype/Type0/BaseFont/Mincho/Encoding/UniJIS-UCS2-H/DescendantFonts[<</Type/"
      "Font/Subtype/CIDFontType0/BaseFont/Mincho/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)"
      "/Supplement 2>>>>]>>>>";
  const struct {
    const char* text;
    istrview begin;
  } kTranslations[] = {
      {"(The pool is not open on all of the days) Tj T* (and it is often cleaned by us for the) Tj T* (night once "
       "more.) "
       "Tj T* (Yours, the Hofer family) Tj",
       u"The pool"},
      {"/J 5 Tf <30D730FC30EB306F6BCE65E5958B304430663044308B308F30513067306F3042308A> Tj T* "
       "<307E305B30933002591C306B306F3088304F6383966430923057307E30593002305D> Tj T* "
       "<308C30673082304A8D8A3057304F3060305530443002> Tj T* <30DB30FC30D530A130FC4E005BB63088308A> Tj",
       u"\u30D7\u30FC\u30EB"}};
  for (const auto& [text, begin] : kTranslations) {
    const EditedPage edited(
        PdfBuilder::Page("BT /F 5 Tf 6 TL 1 0 0 1 10 90 Tm (Das Bad ist nicht an allen Tagen) Tj T* "
                         "(auf und wird von uns auch oft vor der) Tj T* (Nacht noch einmal geputzt.) "
                         "Tj T* (Ihre Familie Hofer) Tj 1 0 0 1 105 90 Tm " +
                             std::string(text) + " ET",
                         fonts));
    const std::string translation = placeOf(edited.page(), begin);
    // Two empty places would be equal, so the comparison after the typing means something only if
    // the word is found here.
    ASSERT_NE(translation, "");
    Typed typed(edited, u"allen");
    typed.Type(kSentence, 2);
    EXPECT_EQ(placeOf(edited.page(), begin), translation);
    // The last line of the German text is the one that would go over to x 105 first.
    EXPECT_EQ(placeOf(edited.page(), u"Ihre").substr(0, 3), "10 ");
  }
}

// Few words tell the languages of songs. Each of them stays below its title.
TEST(ColumnFlow, ASongAndItsTranslationPushTheNextSongDown) {
  // Both texts begin 12 below the title, the German one with 6 from line to line and the English
  // one with 7. So they end at different heights, 166 and 164 for the first song. The number goes
  // into both of them, to tell the songs apart.
  const auto song = [](int top, const std::string& title, const std::string& number) {
    const std::string below = std::to_string(top - 12);
    return "/F 8 Tf 1 0 0 1 10 " + std::to_string(top) + " Tm (" + title + ") Tj /F 5 Tf 6 TL 1 0 0 1 10 " + below +
           " Tm (Wie ist der Abend heut so still,) Tj T* (und auf dem See liegt nun kein Boot.) Tj T* (Er ist " +
           number + " nicht zu sehen.) Tj 1 0 0 1 105 " + below +
           " Tm 7 TL (I go and I sing as I will) Tj T* (of all that I see on the way,) Tj T* (and " + number +
           " is in the wood.) Tj ";
  };
  PdfBuilder pdf =
      PdfBuilder::Page("BT " + song(190, "The first song", "101") + song(155, "The next song", "102") + "ET", kFonts);
  // Object 2 is the page tree, from which the page inherits its size. The titles at 190 and 155
  // need a page that is 200 high.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 200]>>");
  // Whichever of the two texts grows, the next song has to go down as a whole.
  for (const istrview word : {u"Er ist 101", u"and 101"}) {
    const EditedPage edited(pdf);
    enlarge(edited);
    const auto heightOf = [&edited](istrview text) {
      const std::string place = placeOf(edited.page(), text);
      return std::atoi(place.substr(place.find(' ')).c_str());
    };
    const int title = heightOf(u"The next"), german = heightOf(u"Er ist 102"), english = heightOf(u"and 102");
    Typed(edited, word).Type(kSentence, 2);
    // Before minus after is positive for what went down. Both texts of the next song must go
    // exactly as far as its title, or they would no longer stand 12 below it.
    const int down = title - heightOf(u"The next");
    EXPECT_GT(down, 0);
    EXPECT_EQ(german - heightOf(u"Er ist 102"), down);
    EXPECT_EQ(english - heightOf(u"and 102"), down);
  }
}

// The page has more room than its text took, for a picture didn't fit there.
TEST(ColumnFlow, TextHasTheWhiteThatAPictureHasLeft) {
  // The first page has free room below its last line at 30. The picture on the second page is 35
  // high, which is more than that, and explains why the text went on there so early.
  const EditedPage edited(
      pages("BT /F 5 Tf " + column(10, 86, 0, 3) + column(10, 64, 3, 3) + column(10, 42, 6, 3) + "ET",
            "0 0 1 rg 10 60 95 35 re f 0 g BT /F 5 Tf " + column(10, 50, 9, 3) + "ET"));
  const std::string second = placeOf(edited.page(), u"103");
  Typed(edited, u"104 goes").Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"103"), second);
  // A place gives the foot of the letters, about 2 below the baseline for text of size 5. So 106
  // was at 40 and is now at 34: one line of 6 lower, and still on its page.
  EXPECT_EQ(placeOf(edited.page(), u"106"), "10 34");
}

// Though it is the last one of its text, which keeps a place for the caret.
TEST(ColumnFlow, AParagraphThatIsTakenOutLeavesNoEmptyLine) {
  const PaperPage edited(pages("BT /F 5 Tf " + column(10, 78, 0, 6) + "ET " + ruledTable(2), ""));
  EXPECT_EQ(placeOf(edited.page(), u"Row1"), "12 22");
  // The three lines are sought as one text with blanks where they break. Delete takes what stands
  // before the caret, which is behind the text that was found, so its whole length takes out the
  // paragraph.
  constexpr istrview kPara = u"103 goes on with words to its end 104 goes on with words to its ene 105 ends itf.";
  Typed typed(edited, kPara);
  typed.Delete(kPara.size());
  // Three lines of 6 are 18, and 22 + 18 = 40. If an empty line were left for the caret, it would
  // be 34.
  EXPECT_EQ(placeOf(edited.page(), u"Row1"), "12 40") << "three lines higher";
  // The caret must still have its place, from which a single line comes back and pushes the table
  // down by 6 again.
  typed.Type(u"103");
  EXPECT_EQ(placeOf(edited.page(), u"Row1"), "12 34");
}

// The first page ends at 42 and had room for more lines all along, yet 109 began on the second
// one. Two lines less above are therefore no reason to fetch it.
TEST(ColumnFlow, WhatHadRoomBeforeStaysOnItsPage) {
  const EditedPage edited(
      pages("BT /F 5 Tf " + column(10, 90, 0, 9) + "ET", "BT /F 5 Tf " + column(10, 90, 9, 13) + "ET"));
  const std::string head = placeOf(edited.page(1), u"109");
  constexpr istrview kText = u"103 goes on with words to its end 104 goes on with words to its ene ";
  Typed(edited, kText).Delete(kText.size());
  EXPECT_EQ(placeOf(edited.page(1), u"109"), head);
}

// The new words contain the old one. A line that is pushed to the second page after its turn would
// be found there once more if the search went by pages alone.
TEST(ColumnFlow, WhatIsReplacedAndGoesOnToTheNextPageIsNotReplacedAgain) {
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 13) + column(105, 90, 13, 13) + "ET",
                                "BT /F 5 Tf " + column(10, 90, 26, 7) + "ET"));
  VNKReplaceWhat what;
  what.search.text = u"words";
  what.text = u"many more words";
  DKReplaceCount count;
  ASSERT_EQ(vnkDocReplaceText(edited.page()->doc, what, nullptr, count), 0);
  // The pages hold 33 lines, of which every third one ends its paragraph and has no "words" in it:
  // 33 - 11 = 22.
  EXPECT_EQ(count.replaced, 22);
  // A second turn would make "many more many more words", so "more many" is what it would leave
  // behind.
  for (int page = 0; page < 2; ++page)
    EXPECT_EQ(vnkPageGetText(dkDocGetPage(edited.page()->doc, page)).text.find(u"more many"), istr::npos) << page;
}

// Most lines of the second page, 113 to 119, are indented to 25, and just its last three stand at
// 10. A line that comes there from x 10 must not take the indent for the edge of the column.
TEST(ColumnFlow, LinesKeepTheirIndentOnAPageThatIsOneLongList) {
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 13) + "ET",
                                "BT /F 5 Tf " + column(25, 90, 13, 7) + column(10, 48, 20, 3) + "ET"));
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(1), u"112").substr(0, 3), "10 ") << placeOf(edited.page(1), u"112");
}

// The title is as large as the text, so just its bold font tells what it is. If the text below it
// has to leave the page, it must not stay behind alone at the foot.
TEST(ColumnFlow, ABoldLineStaysWithTheTextBelowIt) {
  PdfBuilder pdf =
      pages("BT /F 5 Tf " + column(10, 90, 0, 9) + "/B 5 Tf (A title) Tj /F 5 Tf " + column(10, 30, 9, 3) + "ET",
            "BT /F 5 Tf " + column(10, 90, 12, 7) + "ET");
  // Object 3 is the first page. It gets resources that have the bold font B beside F, which the
  // content above asks for.
  pdf.Replace(3,
              "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont"
              "/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>>>>>");
  const PaperPage edited(pdf);
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence, 2);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(placeOf(edited.page(), u"A title"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"A title").substr(0, 3), "10 ");
  // 109 is the line right below the title: both have gone, and neither without the other.
  EXPECT_EQ(placeOf(edited.page(), u"109"), "");
}

// The second one looks like what the file had in the first one.
TEST(ColumnFlow, WhatIsTypedAgainBelowItselfStandsTwice) {
  const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf 6 TL 10 90 Td (Friday) Tj T* (closed) Tj ET", kFonts));
  Typed(edited, u"closed").Type(u"\nclosed");
  const istr text = vnkPageGetText(edited.page()).text;
  // find looks for the first place and rfind for the last one, and they differ only if the word
  // stands there twice.
  EXPECT_NE(text.find(u"closed"), text.rfind(u"closed")) << istrtoUTF8(text);
}

// The text that is edited may have begun pages before.
TEST(ColumnFlow, TheFirstPagesAreThoseBehindTheEditedOne) {
  PdfBuilder pdf = pages("BT /F 5 Tf " + column(10, 90, 0, 14) + "ET", "BT /F 5 Tf " + column(10, 90, 14, 14) + "ET");
  // The tree already names the pages 7 and 9, which the loop below adds. Each of them takes two
  // numbers, the page first and then its content, so their contents are 8 and 10.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 7 0 R 9 0 R]/Count 4/MediaBox[0 0 200 100]>>");
  // 147 stands at 60 and 148 at 46, which leaves 14 between them instead of the usual 6.
  const std::string apart =
      "BT /F 5 Tf " + column(10, 90, 42, 6) + column(10, 46, 48, 3) + column(10, 20, 51, 2) + "ET";
  for (const std::string& content : {"BT /F 5 Tf " + column(10, 90, 28, 14) + "ET", apart}) {
    const std::string number = std::to_string(content == apart ? 10 : 8);
    pdf.Add("<</Type/Page/Parent 2 0 R/Contents " + number + " 0 R/Resources<<" + std::string(kFonts) + ">>>>");
    pdf.AddStream("", content);
  }
  const EditedPage edited(pdf);
  const auto whiteAbove = [&](istrview above, istrview below) {
    const auto heightOf = [&](istrview word) {
      const std::string place = placeOf(edited.page(3), word);
      // A missing word counts as 0, so that the differences can be taken without stoi throwing on
      // an empty string.
      return place.empty() ? 0 : std::stoi(place.substr(place.find(' ')));
    };
    return heightOf(above) - heightOf(below);
  };
  const int white = whiteAbove(u"147", u"148");
  // The last argument is the page, counted from 0. The third one holds 128 to 141, and its text
  // began two pages before.
  Typed typed(edited, u"130 goes", 2);
  typed.Type(kSentence, 2);
  EXPECT_NE(placeOf(edited.page(3), u"141"), "");
  // Some of the white may go to make room, but 0.7 * 14 is 9.8, so paragraphs that close up to 6
  // like lines of one text would fail.
  EXPECT_GT(whiteAbove(u"147", u"148"), 0.7 * white);
}

// Both pages begin at the same height with a title of size 7 over text of size 5. What the first
// one can't hold must not come to the second one, where it would push 111 down.
TEST(ColumnFlow, NoTextGoesOnFromSlideToSlide) {
  const auto slide = [](const char* title, int first, int count) {
    return "BT /F 7 Tf 10 90 Td (" + std::string(title) + ") Tj /F 5 Tf " + column(10, 80, first, count) + "ET";
  };
  const EditedPage edited(pages(slide("What we have done", 0, 11), slide("How it goes on", 11, 5)));
  const std::string first = placeOf(edited.page(1), u"111 ");
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence, 3);
  EXPECT_EQ(placeOf(edited.page(1), u"111 "), first);
}

// Their titles may be no larger than the text, but they have the proportions of a screen.
TEST(ColumnFlow, NoTextGoesOnFromSlideToSlideWithSmallTitles) {
  PdfBuilder pdf = pages("BT /F 5 Tf " + column(10, 90, 0, 12) + "ET",
                         "BT /F 5 Tf 10 90 Td (How it goes on) Tj " + column(10, 80, 12, 5) + "ET");
  // 160 by 100 is the shape of a screen. The title has the size of the text here, so that the
  // shape is what has to tell.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 160 100]>>");
  const EditedPage edited(pdf);
  const std::string first = placeOf(edited.page(1), u"How it");
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence, 3);
  EXPECT_EQ(placeOf(edited.page(1), u"How it"), first);
}

// As on both pages of a spread.
TEST(ColumnFlow, ShortTextsBesideEachOtherAreNotOneParagraph) {
  constexpr char kTitle[] = " Tm (Consolidated Manufacturing and Others) Tj T* (Years that ended in March, 2020) Tj ";
  const EditedPage edited(
      pages(std::string("BT /F 4 Tf 6 TL 1 0 0 1 5 90") + kTitle + "1 0 0 1 105 90" + kTitle + "ET", ""));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  // The lines of one title have 37 and 31 letters, 69 with what divides them. A paragraph of 80 or
  // more would have words of both titles in it.
  for (const DKTLStory* story : stories)
    for (std::uint32_t para = 0; para < story->paras.size(); ++para)
      EXPECT_LT(story->paras[para].end - dkTLParaStart(*story, para), 80U);
}

// Nobody knows what belongs together there.
TEST(ColumnFlow, WhereNobodyCanReadTheTextNothingElseMoves) {
  // Identity-H makes glyph numbers of the codes of font U, and as its ordering is Identity and it
  // has no ToUnicode map, nothing says which letters they are.
  constexpr char kUnread[] =
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/U<</Type/Font/Subtype/Type0/BaseFont/X/Encoding"
      "/Identity-H/DescendantFonts[<</Type/Font/Subtype/CIDFontType2/BaseFont/X/CIDSystemInfo<</Registry(Adobe)"
      "/Ordering(Identity)/Supplement 0>>/FontDescriptor<</Type/FontDescriptor/FontName/X/Flags 4>>>>]>>>>";
  for (const bool readable : {true, false}) {
    const std::string line =
        readable ? "(words with as many letters) Tj " : "<010001010102010301040105010601070108> Tj ";
    const EditedPage edited(PdfBuilder::Page("BT 6 TL 10 90 Td /F 5 Tf (The title of this text) Tj T* /" +
                                                 std::string(readable ? "F" : "U") + " 5 Tf " + line + "T* " + line +
                                                 "T* /F 5 Tf (Below) Tj ET",
                                             kUnread));
    const std::string before = placeOf(edited.page(), u"Below");
    Typed(edited, u"this text").Type(u" is longer than its line has room for, and goes on");
    // Both sides are checked: readable text below has to make room for the longer title, and text
    // that can't be read has to stay. A page on which nothing ever moves would fail for the
    // readable one.
    EXPECT_EQ(placeOf(edited.page(), u"Below") == before, !readable);
  }
}

// The second page begins with a title of size 12, more than twice the size of the text.
TEST(ColumnFlow, NoTextGoesOnIntoANewChapter) {
  const std::string full = "BT /F 5 Tf " + column(10, 90, 0, 14) + "ET";
  const EditedPage edited(pages(full, "BT /F 12 Tf 10 80 Td (Chapter) Tj /F 5 Tf " + column(10, 60, 14, 6) + "ET"));
  const DrawnPage second(edited.doc(), 2, 1);
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence);
  // The picture of the second page must be the same, so neither a line that comes over nor another
  // page at its place would pass.
  EXPECT_EQ(second.Difference(DrawnPage(edited.doc(), 2, 1)), 0);
}

// The parts of a book begin on the right.
TEST(ColumnFlow, ANewPageComesBeforeTheEmptyOneInFrontOfAPart) {
  PdfBuilder pdf = pages("BT /F 5 Tf " + column(10, 90, 0, 14) + "ET", "");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 7 0 R]/Count 3/MediaBox[0 0 110 100]>>");
  // This becomes object 7 and its content object 8, as the tree above and the page itself have
  // named them.
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 8 0 R/Resources<<" + std::string(kFonts) + ">>>>");
  pdf.AddStream("", "BT /F 12 Tf 10 80 Td (Part) Tj /F 5 Tf " + column(10, 60, 14, 6) + "ET");
  const PaperPage edited(pdf);
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence, 3);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_NE(placeOf(edited.page(1), u"113"), "");
  // The part was the third page and is now the fourth. The order is the text, its new page, the
  // empty page and the part, so that the empty page still stands right before the part.
  EXPECT_NE(placeOf(edited.page(3), u"Part"), "");
  // With the typed text the new page has to go too, or the part would stay one page too far back.
  typed.Delete(3 * kSentence.size());
  EXPECT_NE(placeOf(edited.page(0), u"113"), "");
  EXPECT_NE(placeOf(edited.page(2), u"Part"), "") << "the new page is gone";
}

// Its last line has no full stop, but nothing goes on in the title of the next part.
TEST(ColumnFlow, TextFillsThePageAboveTheNextPart) {
  // Counting from 1 makes 112 the last line, one that goes on and has no full stop. It stands at
  // 50, so the page has white below it.
  PdfBuilder pdf = pages("BT /F 5 Tf " + column(10, 116, 1, 12) + "ET",
                         "BT /F 6 Tf 1 0 0 1 10 116 Tm (2 Results) Tj /F 5 Tf " + column(10, 106, 20, 6) + "ET");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 110 130]>>");
  const EditedPage edited(pdf);
  const std::string title = placeOf(edited.page(1), u"Results");
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence, 3);
  EXPECT_EQ(placeOf(edited.page(1), u"Results"), title);
  // The text has to use the white at the foot of its own page before anything leaves it.
  EXPECT_NE(placeOf(edited.page(), u"112"), "");
}

// The two letters differ just in the name behind "Dear". The text of the first one fills its page
// down to the signature, and must get a page of its own instead of running on into the second
// letter.
TEST(ColumnFlow, LettersToManyPeopleKeepApart) {
  const auto letter = [](const std::string& name) {
    return "BT /F 3 Tf 1 0 0 1 10 95 Tm (12 Mill Lane) Tj /F 5 Tf 1 0 0 1 10 85 Tm (Dear " + name + ",) Tj " +
           column(10, 78, 0, 11) + "1 0 0 1 10 9 Tm (Maryam Okafor) Tj ET";
  };
  PaperPage edited(pages(letter("Anna"), letter("Berk")));
  Typed typed(edited, u"103 goes");
  typeOntoNewPage(edited, typed);
  // What ends a letter stands there once, what stands at its head on each of its pages.
  EXPECT_EQ(placeOf(edited.page(), u"Maryam"), "");
  EXPECT_NE(placeOf(edited.page(1), u"Maryam"), "");
  // The address is at the same place on both pages, as it belongs to the head of the paper and not
  // to the running text.
  EXPECT_EQ(placeOf(edited.page(1), u"12 Mill"), placeOf(edited.page(), u"12 Mill"));
  typed.Delete(4 * kSentence.size());
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 2);
}

// All end at one place, and none is full: text grows down there, and takes no white from what stands above it.
TEST(ColumnFlow, LettersOfOnePageToManyPeopleHaveRoomBelowThem) {
  const auto letter = [](const std::string& name) {
    return "BT /F 5 Tf 1 0 0 1 10 92 Tm (Town Hall) Tj /F 3 Tf 1 0 0 1 10 81 Tm (Town Hall, 1 Mill Lane) Tj "
           "/F 5 Tf 1 0 0 1 10 76 Tm (" +
           name + ") Tj " + column(10, 63, 0, 5) + "1 0 0 1 10 28 Tm (Maryam Okafor) Tj ET";
  };
  const EditedPage edited(pages(letter("Anna"), letter("Berk")));
  Typed typed(edited, u"103 goes");
  typed.Type(u" on and on");
  // Text of size 5 on a baseline of 76 has its place at 74, so the name hasn't moved. The
  // signature goes from 26 to 20, which is the one line that the longer text needs.
  EXPECT_EQ(placeOf(edited.page(), u"Anna"), "10 74");
  EXPECT_EQ(placeOf(edited.page(), u"1 Mill"), "25 80");
  EXPECT_EQ(placeOf(edited.page(), u"Maryam"), "10 20") << "it was 26";
}

// A text that is known has its frames. Lines that others push to the next column have left theirs.
TEST(ColumnFlow, TextThatOthersPushToTheNextColumnIsReadAnew) {
  // 95 is the way from a column at x 10 to one at x 105, and 0 leaves the text in its own column,
  // just a line lower.
  for (const double aside : {0.0, 95.0}) {
    const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 12) + "ET",
                                  "BT /F 9 Tf 10 90 Td (Its Title) Tj /F 5 Tf " + column(10, 70, 24, 9) + "ET"));
    std::vector<DKTLStory*> first, second;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), first), 0);
    ASSERT_EQ(vnkPageBeginEdit(edited.page(1), second), 0);
    ASSERT_NE(first.front(), second.back());
    ++edited.page(1)->changeCount;
    const DKTLStory& pushed = *second.back();
    vnkStoriesFollow(*first.front(), {{pushed.lines.back().texts.front(), {aside, -6}}}, {});
    // The frames of the story must still be alive when its line only went down by 6, and be given
    // up when it went to the other column.
    EXPECT_EQ(pushed.pages.front().life.expired(), aside > 0);
  }
}

// Only some lines of it go, so that its frames are others than before.
TEST(ColumnFlow, APushedParagraphIsWholeWhenTheFileIsOpenedAgain) {
  // A picture between 62 and 72 divides the lines of the first page. The page ends with 110 and
  // the next one begins with 111, though 109, 110 and 111 are one paragraph.
  EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 3) + column(10, 54, 3, 8) + "ET 0.5 g 10 62 90 10 re f",
                          "BT /F 5 Tf " + column(10, 90, 11, 10) + "ET"));
  Typed(edited, u"100 goes").Type(kSentence, 2);
  edited.SaveAndReopen(false);
  const DKTLSelection above = placeBehind(edited.page(), u"105 ends");
  // 110 has to be on the second page now, and must be in one story with 105 above as well as with
  // the 111 that it had been cut from.
  for (const istrview word : {u"110 goes", u"111 ends", u"114 ends"})
    EXPECT_EQ(placeBehind(edited.page(1), word).story, above.story) << istrtoUTF8(word);
}

// Though the later letter says something else when the one before it is changed.
TEST(ColumnFlow, LettersToManyPeopleKeepApartWhereverWordsAreReplaced) {
  const auto letter = [](const std::string& name) {
    return "BT /F 5 Tf 1 0 0 1 10 92 Tm (Dear " + name + ",) Tj " + column(10, 85, 0, 12) + "ET";
  };
  const PaperPage edited(pages(letter("Anna"), letter("Berk")));
  VNKReplaceWhat what;
  what.search.text = u"goes on";
  // The new words begin and end with the ones that are sought, so whatever is replaced could be
  // found again, on its own page or on one it is pushed to.
  what.text = u"goes on and on, as long as anybody likes to hear of what is said in all of these letters, and goes on";
  DKReplaceCount count;
  ASSERT_EQ(vnkDocReplaceText(edited.doc(), what, nullptr, count), 0);
  // Of the 12 lines of a letter every third one ends its paragraph, so 8 have the words, and two
  // letters make 16.
  EXPECT_EQ(count.replaced, 16);
  EXPECT_EQ(count.overset, 0);
  std::string heads;  // what each page begins with
  for (int page = 0; page < dkDocGetPageCount(edited.doc()); ++page)
    heads += placeOf(edited.page(page), u"Dear") == "10 90" ? 'D' : '-';
  // Each letter now takes three pages, of which just the first one begins with "Dear" at its old
  // place. A letter that ran into the other one would change this row of signs.
  EXPECT_EQ(heads, "D--D--");
}

// Those of typesetting programs may fill one line after the other by chance, but have no blanks in their text.
TEST(ColumnFlow, OnlyWordProcessorsFillOneLineAfterTheOther) {
  for (const bool blanks : {true, false}) {
    // A number in TJ moves back by thousandths of the font size, so -278 moves on by 0.278 * 5 =
    // 1.39. The lines look alike both ways, but only the first kind has blanks in its text.
    std::string lines = "BT /F 5 Tf 6 TL 1 0 0 1 10 90 Tm ";
    for (int i = 0; i < 8; ++i)
      lines += blanks ? "(these words fill all of it) Tj T* "
                      : "[(these) -278 (words) -278 (fill) -278 (all) -278 (of) -278 (it)] TJ T* ";
    const EditedPage edited(pages(lines + "(to its end.) Tj ET", ""));
    const DKTLStory& story = onlyStory(edited);
    EXPECT_EQ(story.habits.firstFit, blanks);
  }
}

// In narrow columns these leave holes, which their files have in place of blanks.
TEST(ColumnFlow, HolesDontHideThatAWordProcessorHasSetThem) {
  // The holes here are more than four times as wide as the 278 of a usual blank, and about twice
  // as wide in the lines with 582.
  const std::string wide = "[(others) -1167 (widen) -1167 (lines)] TJ T* ",
                    usual = "(these words fill all of it) Tj T* ";
  std::string lines = "BT /F 5 Tf 6 TL 1 0 0 1 10 94 Tm ";
  // Of every five lines three have no blank at all, nine of fifteen in the whole text. The six
  // others must be enough to tell what kind of program it was.
  for (int i = 0; i < 3; ++i) lines += usual + usual + "[(holes) -582 (stand) -582 (between)] TJ T* " + wide + wide;
  const EditedPage edited(pages(lines + "(to its end.) Tj ET", ""));
  const DKTLStory& story = onlyStory(edited);
  EXPECT_TRUE(story.habits.firstFit);
}

// The foot takes the heights 16 to 4 and is the same on both pages. With four lines it could pass
// for the end of the text above it, and be pushed on with it.
TEST(ColumnFlow, AFootOfFourLinesStaysWhole) {
  const std::string foot =
      "BT /F 3 Tf 4 TL 1 0 0 1 12 16 Tm (Any Company) Tj T* (Long Street in a town) Tj T* (Some other words) Tj T* "
      "(Open on all days) Tj ET ";
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 11) + "ET " + foot,
                                "BT /F 5 Tf " + column(10, 90, 11, 4) + "ET " + foot));
  const std::string company = placeOf(edited.page(), u"Any Company"), street = placeOf(edited.page(), u"Long Street");
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence, 3);
  EXPECT_EQ(placeOf(edited.page(), u"Any Company"), company);
  EXPECT_EQ(placeOf(edited.page(), u"Long Street"), street);
  EXPECT_EQ(placeOf(edited.page(1), u"110").substr(0, 3), "10 ");
}

// Program text with values below each other reads as columns, though each line is one text.
TEST(ColumnFlow, TextsThatAreReadAsTwoLinesMoveOnce) {
  std::string content = "BT /F 5 Tf " + column(10, 90, 0, 3) + "1 0 0 1 12 60 Tm 8 TL ";
  for (const char* name : {"Apples", "Sloes", "Cherry", "Dates"})
    content += "(" + std::string(name) + std::string(30, ' ') + "Value of " + name + ") Tj T* ";
  const PaperPage edited(PdfBuilder::Page(content + "ET", kFonts));
  const auto heightOf = [&edited](istrview word) {
    const std::string place = placeOf(edited.page(), word);
    return std::stoi(place.substr(place.find(' ')));
  };
  const int before = heightOf(u"Dates");
  Typed(edited, u"101 goes").Type(kSentence);
  EXPECT_LT(heightOf(u"Dates"), before);
  // Sloes and Dates are two lines of 8 apart. If a line were moved once for each of the two texts
  // it is read as, the distances between the lines would no longer hold.
  EXPECT_EQ(heightOf(u"Dates") - heightOf(u"Sloes"), -16);
  EXPECT_NEAR(heightOf(u"Value of Dates"), heightOf(u"Dates"), 1);
}

// The title has two lines at 42 and 33, and its text follows with 150 at 24. They must leave the
// page together, neither line of the title before the other or after its text.
TEST(ColumnFlow, TitlesOfTwoLinesGoOnWithTheTextBelowThem) {
  const PaperPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 7) +
                                   "/F 8 Tf 1 0 0 1 10 42 Tm (How the title of this) Tj 0 -9 Td (part began) Tj /F 5 "
                                   "Tf " +
                                   column(10, 24, 50, 2) + "ET",
                               "BT /F 5 Tf " + column(10, 90, 26, 13) + "ET"));
  Typed typed(edited, u"103 goes");
  // One sentence at a time, so that the check is made at each step on the way and not only when
  // all has moved.
  for (int i = 0; i < 4; ++i) {
    typed.Type(kSentence);
    const bool stays = !placeOf(edited.page(), u"150").empty();
    EXPECT_EQ(!placeOf(edited.page(), u"How the").empty(), stays) << i;
    EXPECT_EQ(!placeOf(edited.page(), u"part began").empty(), stays) << i;
  }
  // 150 must have gone over in the end, or the loop would have said nothing about how the title
  // leaves.
  EXPECT_NE(placeOf(edited.page(1), u"150"), "");
}

// The items stand at x 14 and the text above them at x 10. The text must still go on to the next
// page, where the list does too.
TEST(ColumnFlow, TextGoesOnWhereAFewIndentedLinesEndIt) {
  const PaperPage edited(
      pages("BT /F 5 Tf " + column(10, 90, 0, 9) + "1 0 0 1 14 30 Tm (- One.) Tj 0 -9 Td (- Two.) Tj ET",
            "BT /F 5 Tf 1 0 0 1 14 90 Tm (- Three.) Tj ET"));
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence, 3);
  EXPECT_TRUE(typed.HasRoom());
  // 79 - 70 is 9, as far as the first two items stand apart at 30 and 21. The x is 17 because the
  // word stands behind the dash and the blank.
  EXPECT_EQ(placeOf(edited.page(1), u"Two"), "17 79");
  EXPECT_EQ(placeOf(edited.page(1), u"Three"), "17 70") << "with the white between items";
}

// It doesn't show how wide the page is.
TEST(ColumnFlow, TextBelowAPictureGoesOnAboveAShortList) {
  std::string list = "BT /F 5 Tf 1 0 0 1 10 90 Tm (All the forms) Tj ";
  for (int i = 0; i < 3; ++i)
    list += "1 0 0 1 10 " + std::to_string(78 - 7 * i) + " Tm (F-" + std::to_string(i) + ") Tj 25 0 Td (Form) Tj ";
  const PaperPage edited(
      pages("BT /F 5 Tf " + column(10, 90, 0, 6) + column(10, 25, 9, 3) + "ET 0.5 g 40 33 30 20 re f", list + "ET"));
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence, 3);
  EXPECT_TRUE(typed.HasRoom());
  // The lines below the picture come to the left edge of the list, above or among entries that are
  // much shorter than they are.
  EXPECT_EQ(placeOf(edited.page(1), u"109").substr(0, 3), "10 ");
}

// A document of two pages shows its running head only once, above its text or, in smaller letters, at its first line.
TEST(ColumnFlow, TextGoesOnBelowTheHeadThatOnlyTheSecondPageHas) {
  for (const char* drawn : {"BT /F 5 Tf 10 94 Td (A guide to gardens) Tj ET 10 92 75 0.4 re f ",
                            "BT /F 4 Tf 10 84 Td (A guide to gardens) Tj ET 10 82 75 0.4 re f "}) {
    const EditedPage edited(
        pages("BT /F 5 Tf " + column(10, 84, 0, 13) + "ET", drawn + ("BT /F 5 Tf " + column(10, 74, 13, 5)) + "ET"));
    const std::string head = placeOf(edited.page(1), u"A guide"), first = placeOf(edited.page(1), u"113");
    Typed(edited, u"101 goes").Type(kSentence);
    EXPECT_EQ(placeOf(edited.page(1), u"A guide"), head) << drawn;
    // 112 has to stand where 113 did, so the text begins at its old height on that page and not at
    // that of the head, which the second case puts as high as the first line of page one.
    EXPECT_EQ(placeOf(edited.page(1), u"112"), first) << drawn;
  }
}

// The text of the next page begins farther to the right.
TEST(ColumnFlow, NoLineLeavesThePaperWithItsColumn) {
  const std::string print =
      "1 0 0 1 10 12 Tm (Printed by the press of the town in the year when it was set up there first now) Tj ";
  const PaperPage edited(
      pages("BT /F 5 Tf " + column(10, 90, 0, 3) + "1 0 0 1 10 60 Tm (Thank you.) Tj " + print + "ET",
            "BT /F 5 Tf 1 0 0 1 40 90 Tm (What follows here is another text that has lines as long as those have) Tj "
            "0 -6 Td (of the first page, for it is wide.) Tj ET"));
  Typed typed(edited, u"Thank you.");
  typed.Type(u"\nA\nB\nC\nD\nE\nF");
  // The six new lines push this long line over. It must keep its x of 10, for at 40, where the
  // text of that page begins, its end would pass the edge of the paper.
  EXPECT_EQ(placeOf(edited.page(1), u"Printed").substr(0, 3), "10 ");
}

// Such as the end of a program above an index.
TEST(ColumnFlow, TextGoesOnAboveTwoColumnsThoughItsLastLinesAreShort) {
  const EditedPage edited(pages(
      "BT /F 5 Tf " + column(10, 90, 0, 14) +
          "1 0 0 1 10 6 Tm (A line as long as the page is wide ends it, and is the last one here.) Tj ET",
      "BT /F 5 Tf 6 TL 10 90 Td (So it) Tj T* (ends.) Tj " + column(10, 60, 21, 6) + column(105, 60, 27, 6) + "ET"));
  Typed(edited, u"101 goes").Type(kSentence);
  // The last line goes above the two columns, and no page is put in between for it.
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 2);
  EXPECT_NE(placeOf(edited.page(1), u"A line as"), "");
}

// An office has signed it with its seal.
TEST(ColumnFlow, OnlyWhatPeopleFillInKeepsAllOfAPageInItsPlace) {
  const auto isKept = [](const std::string& field) {
    PdfBuilder pdf = PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 13) + "ET", kFonts);
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[<</Subtype/Widget/T(a)/Rect[180 94 195 99]" +
                       field + ">>]/Resources<<" + std::string(kFonts) + ">>>>");
    // The EditedPage lives until the end of this expression, which is long enough for the call to
    // use its page.
    return vnkPageKeepsPlaces(EditedPage(pdf).page());
  };
  // A signature with a value is done and nothing is left to fill in. Without /V it still waits for
  // somebody to sign, and so keeps the places like a text field does.
  EXPECT_FALSE(isKept("/FT/Sig/V<</Type/Sig>>"));
  EXPECT_TRUE(isKept("/FT/Sig"));
  EXPECT_TRUE(isKept("/FT/Tx"));
}

// It stands above what people see, and no text goes there.
TEST(ColumnFlow, NotesOnPaperThatIsCutOffAreNoHeadOfAPage) {
  PdfBuilder pdf =
      pages("BT /F 5 Tf 1 0 0 1 10 190 Tm (Proof of the layout, to be removed) Tj " + column(10, 90, 0, 14) + "ET",
            "BT /F 5 Tf " + column(10, 90, 14, 6) + "ET");
  // The paper is 200 high, but people see just the lower 100 of it. The note at 190 lies outside.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 200]/CropBox[0 0 200 100]>>");
  const EditedPage edited(pdf);
  const std::string proof = placeOf(edited.page(0), u"Proof"), head = placeOf(edited.page(1), u"114 ends");
  Typed typed(edited, u"goes on with words to its enb");
  typed.Type(kSentence, 4);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 2);
  EXPECT_EQ(placeOf(edited.page(0), u"Proof"), proof);
  const DKPageText behind = vnkPageGetText(edited.page(1));
  EXPECT_NE(behind.text.find(u"113 goes"), istr::npos);
  // The first letter of the second page must stand where 114 began before. A head taken from the
  // note would have put the text elsewhere.
  EXPECT_EQ(
      std::to_string(std::lround(behind.boxes[0].left)) + " " + std::to_string(std::lround(behind.boxes[0].bottom)),
      head);
}

// The number of the postcode looks like that of an item.
TEST(ColumnFlow, ALineMoreInAnAddressStandsRightBelowTheLastOne) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 6 TL 10 90 Td (Anna Bell) Tj T* (Am Park 8) Tj T* (48155 Hill) Tj T* (Staff 204) Tj "
                       "0 -14 Td (West House) Tj T* (Mill Lane 5) Tj T* (48155 Hill) Tj ET",
                       kFonts));
  Typed(edited, u"204").Type(u"\nRoom 7", 1);
  const auto heightOf = [&](istrview word) {
    const std::string place = placeOf(edited.page(), word);
    return std::atoi(place.substr(place.find(' ') + 1).c_str());
  };
  // 6 is the distance between the lines of one address. A new item would stand farther down, as
  // the next address does with its 14.
  EXPECT_EQ(heightOf(u"Staff") - heightOf(u"Room"), 6);
}

// It begins where the text below that title does.
TEST(ColumnFlow, AColumnBesideATitleKeepsItsHead) {
  const PaperPage edited(
      pages("BT /F 5 Tf 1 0 0 1 10 90 Tm (Titles) Tj " + column(10, 78, 0, 11) + column(105, 78, 11, 11) + "ET",
            "BT /F 5 Tf " + column(10, 90, 22, 13) + column(105, 90, 35, 13) + "ET"));
  const std::string head = placeOf(edited.page(), u"111");
  Typed(edited, u"103 goes").Type(kSentence, 2);
  // 108, 109 and 110 go over, and 108 takes the place that 111 had, at 78 and not up at 90 beside
  // the title.
  EXPECT_EQ(placeOf(edited.page(), u"108"), head);
}

// Typesetters begin all pages with a baseline at one height, so a title reaches higher than a line of text.
TEST(ColumnFlow, LinesThatComeToThePageOfATitleStandAsFarApartAsOthers) {
  const PaperPage edited(pages("BT /F 7 Tf 1 0 0 1 10 90 Tm (Title) Tj /F 5 Tf " + column(10, 78, 0, 11) + "ET",
                               "BT /F 5 Tf " + column(10, 90, 11, 10) + "ET"));
  Typed(edited, u"103 goes").Type(kSentence, 2);
  const auto heightOf = [&](istrview word) {
    const std::string place = placeOf(edited.page(1), word);
    return std::atoi(place.substr(place.find(' ') + 1).c_str());
  };
  ASSERT_NE(placeOf(edited.page(1), u"110"), "");
  // 110 and 111 belong to one paragraph that the pages had divided, so they must stand 6 apart
  // like its other lines.
  EXPECT_EQ(heightOf(u"110") - heightOf(u"111"), 6);
}
