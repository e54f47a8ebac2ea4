// Pages are read as people see them: words, lines, paragraphs, columns and the stories that run through them.
#include "corvan2/page/readpage.h"
#include "tests/corvan2/readpages.h"

// Each pair is the content of a page and how it should read. In the result "|" parts paragraphs
// and "#" closes a text that stands by itself.
TEST(Analysis, ParagraphsBeginWhereWhoeverSetThemBeganThem) {
  const std::pair<const char*, const char*> kPages[] = {
      // The last line leaves room for the next word.
      {"6 TL 10 90 Td (This line is as long as any other in the) Tj T* (frame. That is its end.) Tj T* (The next one "
       "begins without any space between) Tj T* (them.) Tj",
       "This line is as long as any other in the frame. That is its end.|The next one begins without any space between "
       "them.#"},
      // More space than usual, and words that were parted.
      {"6 TL 10 90 Td (Each of these lines reaches the very edge) Tj T* (of it, and words are parted wherever they "
       "reach"
       "-) Tj T* (ed it. Then there is space.) Tj 0 -10 Td (Here something else begins.) Tj",
       "Each of these lines reaches the very edge of it, and words are parted wherever they reached it. Then there is "
       "space.|Here something else begins.#"},
      // Items of a list, whose label stands before the text.
      {"6 TL 10 90 Td (1.) Tj 8 0 Td (The first item runs over two lines, so the) Tj T* (second one begins below its "
       "text.) Tj -8 -6 Td (2.) Tj 8 0 Td (The second item.) Tj",
       "1.\tThe first item runs over two lines, so the second one begins below its text.|2.\tThe second item.#"},
      // The last paragraph in small letters has the lines of larger ones.
      {"6 TL 10 90 Td (These lines stand as near to each other as) Tj T* (all others do, here and anywhere else, but) "
       "Tj "
       "T* (then) Tj 0 -8 Td (Something begins whose lines are farther so) Tj 0 -8 Td (apart.) Tj",
       "These lines stand as near to each other as all others do, here and anywhere else, but then|Something begins "
       "whose lines are farther so apart.#"},
      // Verses may begin with small letters, and leave much room.
      {"6 TL 10 90 Td (the rain came down all night) Tj T* (on the roof) Tj T* (and on all of us) Tj T* (in the dark) "
       "Tj T* (who slept through all of it) Tj T* (in the end) Tj",
       "the rain came down all night|on the roof|and on all of us|in the dark|who slept through all of it|in the "
       "end#"}};
  // Line ends become blanks, but "reach-" and "ed" are joined to "reached" without the hyphen. A
  // tab stands between the label of an item and its text.
  for (const auto& [content, expected] : kPages) EXPECT_EQ(read(EditedPage(pageWith(content)).page()), expected);
}

// A name under a short line of a letter may have its middle there, or its end.
TEST(Analysis, ALineAmidTextIsNoHeadThoughOtherPagesHaveTheSame) {
  // On both pages the second line stands at 84 and differs in its figures only, as running heads
  // with page numbers do. The lines around it at the same distance show that it belongs to the
  // text.
  PdfBuilder pdf =
      pageWith("6 TL 10 90 Td (White and snow) Tj T* (Black 1 0 1) Tj T* (Grey mice) Tj T* (So it ends) Tj");
  // Object 2 is the page tree. New objects are numbered in the order in which they are added, so
  // the page added next is 5 and its content 6. `Kids` and `Contents` rely on that order.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + std::string(kFonts) + ">>>>");
  pdf.AddStream("", "BT /F 5 Tf 6 TL 10 90 Td (Red roses) Tj T* (Black 2 2 0) Tj T* (Yellow sun) Tj T* (Over) Tj ET");
  const EditedPage edited(pdf);
  EXPECT_TRUE(std::ranges::none_of(vnkPageAnalyse(edited.page(1)).galleys, &VNKGalley::running));
}

TEST(Analysis, BlanksInPlaceOfAPageNumberAreNone) {
  // The last step leads from 84 down to 14, where the "7" stands alone at the foot and becomes the
  // last story.
  const EditedPage edited(pageWith("6 TL 10 90 Td (White and snow) Tj T* (Black 1 0 1) Tj 0 -70 Td (7) Tj"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  // The range from 0 to 1 selects the figure, so the blank takes its place and the line itself
  // stays on the page.
  DKTLSelection number{stories.back(), 0, 1};
  ASSERT_EQ(vnkChangeStory(*number.story, [&](DKTLStory&) { return dkTLInsertText(number, u" "); }), 0);
  const VNKPage page = vnkPageAnalyse(edited.page());
  // The line must not vanish from the analysis, though the text read from it is empty.
  ASSERT_EQ(page.lines.size(), 3u);
  EXPECT_EQ(vnkLineText(page, page.lines.back()), u"");
}

// A line by itself is as wide as all text of its page.
TEST(Analysis, ABlankPageWithAHeadTakesItFromNoOther) {
  // The first page has nothing but its head, and a different one: "iv" and "Contents" where the
  // others have a figure and "The Boat". The second page must still find its head by the third.
  PdfBuilder pdf = PdfBuilder::Page("BT /F 5 Tf 10 90 Td (iv) Tj 100 0 Td (Contents) Tj ET", kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 7 0 R]/Count 3/MediaBox[0 0 200 100]>>");
  for (const char* number : {"2", "4"}) {
    // The two pages become objects 5 and 7 with their contents in 6 and 8, which is why the number
    // is chosen by the figure in the head.
    pdf.Add("<</Type/Page/Parent 2 0 R/Contents " + std::to_string(*number == '2' ? 6 : 8) + " 0 R/Resources<<" +
            std::string(kFonts) + ">>>>");
    pdf.AddStream("", "BT /F 5 Tf 10 90 Td (" + std::string(number) +
                          ") Tj 100 0 Td (The Boat) Tj -100 -20 Td (All of this text is as wide as the column that it "
                          "stands in.) Tj 0 -6 Td (It ends.) Tj ET");
  }
  const EditedPage edited(pdf);
  EXPECT_TRUE(std::ranges::any_of(vnkPageAnalyse(edited.page(1)).galleys, &VNKGalley::running));
}

TEST(Analysis, HeadsOfShortSectionsAreKnownByTheirPageNumbers) {
  constexpr const char* kSections[] = {"Introduction", "Getting started", "Options", "Fonts", "Index"};
  // Builds five pages with a different title on each and tells whether the second has a running
  // head. `step` is what the printed number grows by from page to page, and `others` the size of
  // the running text on all pages but the second.
  const auto headsOn = [&](int step, const char* others = "5") {
    PdfBuilder pdf = PdfBuilder::Page("", kFonts);
    std::string kids;
    for (int i = 0; i < 5; ++i) {
      // The pages are objects 5, 7, 9, 11 and 13. The page that the builder made first is object
      // 3, and it isn't listed, so it doesn't count as a page.
      kids += std::to_string(5 + 2 * i) + " 0 R ";
      pdf.Add("<</Type/Page/Parent 2 0 R/Resources<<" + std::string(kFonts) + ">>/Contents " +
              std::to_string(6 + 2 * i) + " 0 R>>");
      // With a step of 1 the heads end in 3, 4, 5, 6 and 7, as page numbers would. With a step of
      // 7 they end in 3, 10, 17, 24 and 31, which don't follow the pages.
      pdf.AddStream(
          "", "BT /F 5 Tf 10 90 Td (" + std::string(kSections[i]) + ") Tj 170 0 Td (" + std::to_string(3 + step * i) +
                  ") Tj /F " + (i == 1 ? "5" : others) +
                  " Tf -170 -20 Td (All of this text is as wide as the column that it stands in, and) Tj 0 -6 Td "
                  "(there is another line below it that says something else.) Tj ET");
    }
    pdf.Replace(2, "<</Type/Pages/Kids[" + kids + "]/Count 5/MediaBox[0 0 200 100]>>");
    const EditedPage edited(pdf);
    return std::ranges::any_of(vnkPageAnalyse(edited.page(1)).galleys, &VNKGalley::running);
  };
  EXPECT_TRUE(headsOn(1));
  EXPECT_FALSE(headsOn(7)) << "other numbers";
  EXPECT_TRUE(headsOn(1, "4")) << "an index is set smaller";
}

TEST(Analysis, InitialsAreNoLabelOfAnItem) {
  // Both texts begin with a letter and a full stop, as an item "R." would.
  for (const char* text : {"R. J. Smythe tells what he has seen there.", "S. Meyer"}) {
    const EditedPage edited(pageWith("10 80 Td (" + std::string(text) + ") Tj"));
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    // An item would have its first line farther left than the others. Equal values say that
    // nothing hangs.
    EXPECT_NEAR(stories[0]->paras[0].props.start, stories[0]->paras[0].props.first, 0.1) << text;
  }
  // Here the same name is followed by one with the next letter of the alphabet, and S and T in
  // sequence make both of them labels.
  const EditedPage list(pageWith("10 80 Td (S. Meyer) Tj 0 -14 Td (T. Walker) Tj"));
  EXPECT_TRUE(vnkPageAnalyse(list.page()).lines.front().label);
}

TEST(Analysis, AnAddressBelowACentredNameIsALineOfItsOwn) {
  // Letters are 2.5 points wide in this size and blanks 1.5. The name is 26.5 wide from 75 and the
  // address 117.5 from 29.5, so both have their middle at 88.25. The long line is no continuation
  // of the short one, though they stand only 6 apart.
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf 6 TL 75 90 Td (The Company) Tj -45.5 -6 Td (alice,bob,charles,doris,emily,frank@example.com) Tj ET",
      evenFont()));
  const DKTLStory& story = onlyStory(edited);
  // One story with two paragraphs: the lines stay together as a block but don't flow into each
  // other.
  EXPECT_EQ(story.paras.size(), 2u);
}

TEST(Analysis, ASmallDateCloseBelowATitleIsALineOfItsOwn) {
  // The date stands 5.8 below a title of 12 points, nearer than a second line of that title would,
  // and begins 20 farther right.
  const EditedPage edited(
      PdfBuilder::Page("BT /F 12 Tf 20 80 Td (Note of costs) Tj /F 4.8 Tf 20 -5.8 Td (May 2026) Tj ET", evenFont()));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  const DKTLStory& title = *stories[0];
  // Only the 13 letters of the title are compared. If the date had been drawn into its line, other
  // words would stand among them or the line would begin differently.
  EXPECT_EQ(istrtoUTF8(dkTLGetStr(title, 0, title.lines[0].end)).substr(0, 13), "Note of costs");
}

TEST(Analysis, ATitleOverTwoColumnsStaysApartThoughOneBeginsWithAPicture) {
  // The left column begins at 81 and the right one at 41, below a picture that reaches from 48 to
  // 85. The text object is closed before the rectangle is painted and opened again behind it,
  // since the content is placed inside one.
  const EditedPage edited(
      pageWith("50 90 Td (A Title Over Both of Them Here) Tj -40 -9 Td 6 TL (The first column of text) Tj T* "
               "(goes on in these lines) Tj T* (and ends here.) Tj 95 -28 Td (The second one) Tj T* "
               "(has a picture above.) Tj ET 0.5 g 105 48 80 37 re f BT"));
  // The 31 characters are the title and its "#". A "|" there would mean that the title had been
  // joined to the first column.
  EXPECT_EQ(read(edited.page()).substr(0, 31), "A Title Over Both of Them Here#");
}

// Two columns of running text, which begin at these heights, below other text.
static EditedPage aboveTwoColumns(std::string content, int leftTop, int rightTop) {
  // Twenty lines in each column, 6 apart, so a column that begins at 136 ends at 22. Each line
  // begins with its own number, 5 to 24 at the left and 105 to 124 at the right, so that no two
  // are alike.
  for (const auto& [left, top] : {std::pair(5, leftTop), std::pair(105, rightTop)})
    for (int line = 0; line < 20; ++line)
      content += "1 0 0 1 " + std::to_string(left) + " " + std::to_string(top - 6 * line) + " Tm (" +
                 std::to_string(line + left) + " lines of text that go on here) Tj ";
  PdfBuilder pdf = PdfBuilder::Page(content + "ET", evenFont());
  // Twice as high as the pages of other tests here, to have room for the titles above the columns.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 200]>>");
  return EditedPage(pdf);
}

TEST(Analysis, TitlesAboveTwoColumnsAreNoCells) {
  // "A release" and "Contents" share the baseline 150 and look like a row of a table. The columns
  // below them begin at different heights, 136 and 143.
  const EditedPage edited = aboveTwoColumns(
      "BT /F 6 Tf 1 0 0 1 5 180 Tm (The News) Tj 1 0 0 1 150 180 Tm (May 2024) Tj 1 0 0 1 5 150 Tm "
      "(A release) Tj 1 0 0 1 105 150 Tm (Contents) Tj /F 5 Tf ",
      136, 143);
  const std::shared_ptr<const VNKPage> page = vnkPageRead(edited.page());
  // Only what begins on the baseline 150 is judged. The name and date at 180 may be taken for
  // cells or not.
  for (const VNKGalley& galley : page->galleys)
    EXPECT_FALSE(galley.cell && page->lines[galley.lines[0]].base == 150) << galley.lines.size();
}

TEST(Analysis, TheEndOfAParagraphIsNoCellThoughAShortLineStandsBesideItInTheNextColumn) {
  // The short line at the right stands on the baseline of the first line at the left, and the left
  // text has a second line at 174. Neither side is a row.
  const EditedPage edited = aboveTwoColumns(
      "BT /F 5 Tf 6 TL 1 0 0 1 5 180 Tm (in which this text goes on until) Tj T* (it ends.) Tj 1 0 0 1 105 180 Tm "
      "(shown here:) Tj ",
      150, 150);
  for (const VNKGalley& galley : vnkPageRead(edited.page())->galleys) EXPECT_FALSE(galley.cell) << galley.box.top;
}

TEST(Analysis, NotesInTheMarginAreNoPartOfTheLineBesideThem) {
  // The note begins at 21.2 and the line beside it at 30, both on the baseline 78. In 3.5 points
  // the note ends near 28, so about 2 points part them, hardly more than a blank.
  const EditedPage edited(pageWith(
      "6 TL 30 90 Td (The first line of this text) Tj T* (has some others below it and) Tj /F 3.5 Tf -8.8 -6 Td "
      "(note) Tj /F 5 Tf 8.8 0 Td (begins where all of them do,) Tj T* (so that no word before it can) Tj T* "
      "(ever be one of them.) Tj"));
  // The sentence runs past the note, from the second line to the third, and the note is read
  // behind it as a text of its own.
  EXPECT_EQ(read(edited.page()),
            "The first line of this text has some others below it and begins where all of them do, so that no word "
            "before it can ever be one of them.#note#");
  // The same with a note in the size of the text. It ends at 35.5, and the lines begin at 40. It
  // stands to their left and is read first.
  std::string named = "BT /F 5 Tf ";
  for (int i = 0; i < 6; ++i)
    named += "1 0 0 1 40 " + std::to_string(90 - 6 * i) + " Tm (Each line is as long as all of them) Tj ";
  const EditedPage before(PdfBuilder::Page(named + "1 0 0 1 25.5 78 Tm (name) Tj ET", evenFont()));
  EXPECT_TRUE(read(before.page()).starts_with("name#")) << read(before.page());
  // Now the note stands behind the lines. They end at 121.5 and it begins at 124, which is 2.5
  // points of white where a blank has 1.5. That the other lines all end there shows where the
  // column does.
  std::string content = "BT /F 5 Tf ";
  for (int i = 0; i < 6; ++i)
    content +=
        "1 0 0 1 10 " + std::to_string(90 - 6 * i) + " Tm (Each of these lines is as long as all of them are) Tj ";
  const EditedPage behind(PdfBuilder::Page(content + "1 0 0 1 124 78 Tm (a note) Tj ET", evenFont()));
  EXPECT_TRUE(read(behind.page()).ends_with("#a note#")) << read(behind.page());
}

// Old programs draw an accent first, somewhat farther right than its letter begins.
TEST(Analysis, AnAccentThatIsDrawnByItselfGoesWithItsLetter) {
  // The accent is drawn at 21.65 and the "u" at 21.1, which is 0.55 farther left. The code 310 is
  // read as a dieresis, and it must neither part the word nor go to the letter before it.
  const EditedPage edited(pageWith(
      "10 50 Td (die fr) Tj 11.65 0.2 Td (\\310) Tj -0.55 -0.2 Td (uhen Jahre) Tj -11.1 -6 Td (der Stadt) Tj"));
  EXPECT_EQ(read(edited.page()), "die fr\u00A8uhen Jahre der Stadt#");
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  // Five characters are put before "fr", so the accent moves from place 6 to 11 and its letter
  // from 7 to 12.
  DKTLSelection at{stories[0], 4, 4};
  ASSERT_EQ(dkTLInsertText(at, u"ganz "), 0);
  // The line is laid out anew here. Its extents are read afterwards, and the accent must still
  // stand 0.55 to the right of its letter.
  ASSERT_EQ(vnkShowStory(*stories[0]), 0);
  const DKTLLine& line = stories[0]->lines[0];
  EXPECT_NEAR(dkTLLineGetExtent(*stories[0], line, 11, 12).left - dkTLLineGetExtent(*stories[0], line, 12, 13).left,
              0.55, 0.01);
}

TEST(Analysis, TextThatNobodySeesIsNoPartOfOthers) {
  // `3 Tr` makes text invisible. The hidden line stands 6 below the others, just where the next
  // line of the paragraph would be, so only its look can part it.
  const EditedPage edited(pageWith(
      "6 TL 10 90 Td (Some words that can be seen by) Tj T* (all and go on here.) Tj 3 Tr 0 -6 Td (Hidden words) Tj"));
  EXPECT_EQ(read(edited.page()), "Some words that can be seen by all and go on here.#Hidden words#");
}

TEST(Analysis, TextFlowsFromColumnToColumn) {
  // One operator shows lines of both columns, as some files have it.
  const EditedPage edited(
      pageWith("6 TL 10 90 Td [(The left column of this)-6000(goes on in the right one)] TJ T* [(page is read first, "
               "and it)-6000(without a new paragraph,)] TJ T* [(ends in a sentence that)-6000(as people would read "
               "it.)] TJ"));
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(edited.page()).text),
            "The left column of this page is read first, and it ends in a sentence that goes on in the right one "
            "without a new paragraph, as people would read it.");
}

// Others reach the edge: the next word would have had no room there only if the line weren't stretched.
TEST(Analysis, AJustifiedParagraphEndsWithItsColumnWhereTheLastLineIsShort) {
  // The right column begins with a long word and a capital, behind a last line that is shorter
  // than those above it.
  const std::string line = "(and on it goes and goes, and on) Tj T* ", last = "(and it ends with this.) Tj ";
  const EditedPage edited(pageWith("6 TL 10 90 Td " + line + line + line + line + last +
                                   "1 0 0 1 100 90 Tm (Extraordinarily it goes, and on) Tj T* " + line + line + last));
  // The "|" is what matters: both columns belong to one text, but a new paragraph begins at the
  // top of the second.
  const std::string text = read(edited.page());
  EXPECT_NE(text.find("ends with this.|Extraordinarily"), std::string::npos) << text;
}

TEST(Analysis, AWordInQuotationMarksEndsNoSentence) {
  // The first line ends with a closing quotation mark, and the next goes on in small letters.
  const EditedPage edited(pageWith(
      "10 90 Td 7 TL (It used to have some files whose names were all 'mixed-case') Tj T* (file names, which other "
      "programs don't know at all and can't open, so that) Tj T* (they have others now.) Tj"));
  // The straight mark of the content is read as U+2019. One blank joins the lines, where a "|"
  // would mean that the mark had ended the paragraph.
  EXPECT_NE(read(edited.page()).find("mixed-case\u2019 file names"), std::string::npos) << read(edited.page());
}

TEST(Analysis, SentencesGoOnBelowTheCaptionOfAPicture) {
  // Three lines stand at the left, at 78, 72 and 66. The picture at the right reaches from 87 to
  // 98, its caption stands at 81 and two more lines at 69 and 63.
  const std::string line = "(and on it goes and goes, and on) Tj ";
  const EditedPage edited(pageWith("6 TL 10 78 Td " + line + "T* " + line + "T* " + line +
                                   "100 15 Td (Figure 1. A grey picture) Tj 0 -12 Td " + line + "T* " + line +
                                   "ET .5 g 110 87 70 11 re f BT"));
  // The sentence is there five times, three from the left column and two from the right. The
  // caption between them comes after the whole text, not in its middle.
  std::string text = "and on it goes and goes, and on";
  for (int i = 0; i < 4; ++i) text += " and on it goes and goes, and on";
  EXPECT_EQ(read(edited.page()), text + "#Figure 1. A grey picture#");
}

TEST(Analysis, TextFlowsThroughAllColumnsOfSeveralPages) {
  // The second column begins 90 to the right and 6 up from the last line of the first, which is
  // back at 90. The two columns are therefore level.
  const auto columns = [](const std::string& line) {  // two lines in each
    return "6 TL 10 90 Td " + line + " Tj T* " + line + " Tj 90 6 Td " + line + " Tj T* " + line + " Tj";
  };
  PdfBuilder pdf = pageWith(columns("(this text goes on and on and on)"));
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + std::string(kFonts) + ">>>>");
  pdf.AddStream("", "BT /F 5 Tf " + columns("(on and on and on this text goes)") + " ET");
  // The file is opened anew for each page, so that once the first and once the second page is the
  // one that is read first. The story must have all four columns either way.
  for (const int page : {0, 1}) {
    const EditedPage edited(pdf);
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(page), stories), 0);
    ASSERT_EQ(stories.size(), 1u) << read(edited.page(page));
    EXPECT_EQ(stories[0]->galleys.size(), 4u) << "what has no room on page " << page << " would be hidden";
  }
}

TEST(Analysis, SentencesGoOnBelowTheTableOfTheNextPage) {
  // Fourteen lines from 90 down to 12 fill the first page to its foot, and none of them ends in a
  // full stop. So the text has to go on somewhere.
  const std::string line = "(and on it goes and goes and goes and goes and goes and goes and on) Tj ";
  std::string text = "6 TL 10 90 Td ", table;
  for (int i = 0; i < 14; ++i) text += line + "T* ";
  // Six cells in three rows. The lines around them run from 72 to 96, and the text goes on below
  // them at 60.
  for (const int y : {90, 82, 74})
    for (const int x : {12, 72})
      table += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (A cell with many words) Tj ";
  PdfBuilder pdf = pageWith(text);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + std::string(kFonts) + ">>>>");
  pdf.AddStream("",
                "10 72 m 190 72 l 10 80 m 190 80 l 10 88 m 190 88 l 10 96 m 190 96 l 10 72 m 10 96 l 70 72 m 70 96 l "
                "190 72 m 190 96 l S BT /F 5 Tf " +
                    table + "6 TL 1 0 0 1 10 60 Tm " + line + "T* (until it ends.) Tj ET");
  const EditedPage edited(pdf);
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(0), stories), 0);
  ASSERT_EQ(stories.size(), 1U);
  // One paragraph in two frames: the page break ends nothing, and the cells of the table have no
  // part in it.
  EXPECT_EQ(stories[0]->paras.size(), 1U);
  EXPECT_EQ(stories[0]->galleys.size(), 2U);
}

TEST(Analysis, ALineOfTheTextIsNoHeadThoughOtherPagesHaveOneThere) {
  // On both other pages "Name Old New" stands at 76. The third line of the first page stands there
  // too, as 90 less two steps of 7, but it is in the middle of a paragraph.
  const std::string table = "BT /F 5 Tf 10 76 Td (Name Old New) Tj 6 TL 0 -20 Td (Apples and pears are fruit) Tj ET";
  PdfBuilder pdf = pageWith(
      "7 TL 10 90 Td (This text has many lines,) Tj T* (one after the other,) Tj T* "
      "(and this is the third) Tj T* (of them all, before) Tj T* (it ends at last.) Tj");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 7 0 R]/Count 3/MediaBox[0 0 200 100]>>");
  for (const char* content : {"6 0 R", "8 0 R"}) {
    pdf.Add("<</Type/Page/Parent 2 0 R/Contents " + std::string(content) + "/Resources<<" + kFonts + ">>>>");
    pdf.AddStream("", table);
  }
  const EditedPage edited(pdf);
  // A head would be cut out and read by itself. The third line has to stay between the second and
  // the fourth.
  EXPECT_EQ(
      read(edited.page()),
      "This text has many lines, one after the other, and this is the third of them all, before it ends at last.#");
}

TEST(Analysis, TextFlowsOnBeforeAHeadingButNotIntoTheNextChapter) {
  // The running text has 5 points. A heading of 6.5 is a section within the text, and one of 10
  // begins a chapter.
  for (const std::string size : {"6.5", "10"}) {
    PdfBuilder pdf = pageWith("6 TL 10 12 Td (This text goes on until the page is full,) Tj T* (and here it ends.) Tj");
    // The page is 115 wide, which the lines nearly fill, and the first page has its last lines at
    // 12 and 6. Both say that the text is cut off by the page and not finished.
    pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 115 100]>>");
    pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + std::string(kFonts) + ">>>>");
    pdf.AddStream("", "BT /F " + size +
                          " Tf 10 90 Td (A heading) Tj /F 5 Tf 0 -8 Td (with the text below it that is as "
                          "long) Tj 0 -6 Td (as the other one.) Tj ET");
    const EditedPage edited(pdf);
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    // Before the small heading the story has a frame on each page. Before the large one it ends
    // with its own page, so that typing at its end never pushes words into the next chapter.
    EXPECT_EQ(stories.at(0)->galleys.size(), size == "10" ? 1u : 2u);
  }
}

TEST(Analysis, AShortPageDoesNotTellWhereTextEnds) {
  // A letter, and a sheet with one word behind it.
  PdfBuilder pdf = pageWith("6 TL 10 90 Td (This letter was written in a word processor, and is) Tj T* (short.) Tj");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + std::string(kFonts) + ">>>>");
  pdf.AddStream("", "BT /F 5 Tf 10 90 Td (Enclosure) Tj ET");
  const EditedPage edited(pdf);
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  DKTLSelection at{stories[0], 5, 5};
  const auto type = [&](DKTLStory&) {
    // More than a whole line is put in, so the text needs lines below those it had.
    return dkTLInsertText(at, u"and here is more than a line of it and one more line that is as long as this one ");
  };
  ASSERT_EQ(vnkChangeStory(*stories[0], type), 0);
  EXPECT_EQ(linesOf(edited.page()).find('!'), std::string::npos) << linesOf(edited.page());
}

TEST(Analysis, APageReadsTheSameWhicheverWasOpenedFirst) {
  // "here" and "hree" have the same letters, so the lines of both pages are equally wide and
  // differ only in what they say. Each page has a title line at 94 and twelve lines from 84 down
  // to 18.
  const auto content = [](const std::string& word) {
    const std::string line = "(these lines are as long as all of the others " + word + " and there) Tj T* ";
    return "6 TL 10 94 Td (Title) Tj 114.23 0 Td ([kind]) Tj -114.23 -10 Td " + line + line + line + line + line +
           line + line + line + line + line + line + line;
  };
  PdfBuilder pdf = pageWith(content("here"));
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + std::string(kFonts) + ">>>>");
  pdf.AddStream("", "BT /F 5 Tf " + content("hree") + " ET");
  // The tab and the "#" say that both parts of the head are one line, and that this line stands
  // apart from the text below.
  const auto header = [](DKPage* page) {
    const std::string text = read(page);
    return text.find("Title\t[kind]#") != std::string::npos;
  };
  // Two documents from one file, so that neither knows what was read in the other. In `edited` the
  // second page is read first, in `other` the first one is.
  const EditedPage edited(pdf), other(pdf);
  EXPECT_TRUE(header(edited.page(1)));
  EXPECT_TRUE(header(other.page(0)));
  EXPECT_TRUE(header(other.page(1))) << "the page before has told which frames stand here";
  // What was read is kept and handed out again, as the same object, until the page is marked as
  // changed. The caller's own pointer keeps the old reading alive, so the two addresses can be
  // compared.
  const std::shared_ptr<const VNKPage> known = vnkPageRead(other.page(1));
  EXPECT_EQ(vnkPageRead(other.page(1)), known) << "nothing has changed";
  dkPageSetChanged(other.page(1));
  EXPECT_NE(vnkPageRead(other.page(1)), known);
}

TEST(Analysis, PlacesInALineAreWhereItsLettersStand) {
  // Typesetting programs leave more room behind a sentence than between words.
  const EditedPage edited(
      pageWith("6 TL 10 90 Td [(aaa.)-900(bbb)-300(ccc)] TJ T* [(aaa.)-300(bbb)-900(ccc)] TJ T* "
               "[(aaa.)-600(bbb)-600(ccc)] TJ T* (aaa.) Tj"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  DKTLStory& story = *stories.at(0);
  ASSERT_EQ(story.paras[0].props.align, DKTLAlign::Justify);
  // Widths of Helvetica: 0.556 for each of "a", "b" and 0.278 for the full stop, times 5 points.
  constexpr double kWord = 3 * 0.556 * 5, kStop = 0.278 * 5;
  for (const std::uint32_t line : {0U, 1U}) {
    const double gap = line == 0 ? 4.5 : 1.5;
    // Place 5 is the first "b", behind "aaa." and its blank. In the first line it stands at 10 +
    // 8.34 + 1.39 + 4.5 = 24.23, in the second 3 points farther left. Blanks of one mean width
    // would put it wrong in both.
    EXPECT_NEAR(dkTLGetCaret(story, {story.lines[line].first + 5}).foot.x, 10 + kWord + kStop + gap, 0.05) << line;
  }
  DKReplaceCount count;
  ASSERT_EQ(vnkPageReplaceText(edited.page(), {{u"bbb"}, u"xyz"}, count), 0);
  EXPECT_EQ(count.replaced, 3);
  // The same story object is read again after the replacement, so it has to follow changes that
  // weren't typed into it. The twelve characters are the first line with its blanks.
  EXPECT_EQ(dkTLGetStr(story, 0, 12), u"aaa. xyz ccc");
}

TEST(Analysis, EachPageOfALongTextCanBeEdited) {
  const EditedPage edited(longText());
  // A story reaches beyond the page that was asked for, but one of its frames has to stand on that
  // page, or nobody could edit it from there.
  for (int i = 0; i < kLongText; ++i) {
    DKPage* page = edited.page(i);
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(page, stories), 0);
    ASSERT_EQ(stories.size(), 1u);
    const std::vector<DKTLGalley>& galleys = stories[0]->galleys;
    EXPECT_GT(galleys.size(), 1u);
    EXPECT_TRUE(std::any_of(galleys.begin(), galleys.end(), [&](const auto& each) { return each.page == page; }))
        << "page " << i;
  }
  // The stories of distant pages overlap, and each edit makes others old.
  const std::string before = textOfAll(edited);
  std::size_t typed = 0;
  // The pages come in no order, and 0 and 4 come twice, so stories are asked for again after edits
  // elsewhere have touched the text that they share.
  for (const int i : {0, 9, 4, 11, 4, 0, 8, 1}) {
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(i), stories), 0);
    DKTLStory& story = *stories.at(0);
    // The story may begin on an earlier page. The first line whose frame stands on this page is
    // where the letter is typed.
    const auto line = std::find_if(story.lines.begin(), story.lines.end(), [&](const DKTLLine& each) {
      return story.galleys[each.galley].page == edited.page(i);
    });
    ASSERT_NE(line, story.lines.end());
    DKTLSelection at{&story, line->first + 7, line->first + 7};
    ASSERT_EQ(dkTLInsertText(at, u"Q"), 0);
    ASSERT_EQ(dkTLShow(story), 0);
    std::string now = textOfAll(edited);
    // `std::erase` returns how many it removed. All letters typed so far must be there, so one
    // that got lost in an earlier round is noticed as well as the new one.
    EXPECT_EQ(std::erase(now, 'Q'), ++typed) << "page " << i;
    // Without those letters the whole text must be what it was: nothing lost, doubled or moved to
    // another place.
    EXPECT_EQ(now, before) << "page " << i;
  }
}

TEST(Analysis, ANoteOfOneLineGoesOnWhereTheTextAboveItBegins) {
  // The small "1" stands at 16 and the note behind it at 17.7, while the text above begins at 10.
  // The note has one line, so nothing in it tells where a second would begin.
  const EditedPage edited(
      pageWith("10 90 Td (All of this text is as wide as the column that it) Tj 0 -6 Td (stands in, and ends there.) "
               "Tj /F 3 Tf 6 -44 Td (1) Tj /F 4 Tf 1.7 -1.5 Td (See the letter of May.) Tj"));
  const VNKPage page = vnkPageAnalyse(edited.page());
  ASSERT_EQ(page.galleys.size(), 2u);
  const VNKGalley& note = page.galleys[1];
  // The frame is taken from the text above. The first line is indented by 6 in it, which is 16
  // less 10, and further lines would begin at 10.
  EXPECT_NEAR(note.box.left, 10, 0.1);
  EXPECT_NEAR(note.paras.at(0).props.start, 0, 0.1);
  EXPECT_NEAR(note.paras.at(0).props.first, 6, 0.3);
}

TEST(Analysis, TheNumberOfANoteBelongsToItsLineAlsoBehindABlank) {
  // The figure is set smaller, 2 points above the baseline of the first line and 6 above that of
  // nothing else: the second line stands at 74. It must be read before "And more", not behind it.
  const EditedPage edited(
      pageWith("10 80 Td (some words that go on.) Tj /F 3.5 Tf 54 2 Td (1) Tj /F 5 Tf -54 -8 Td (And more) Tj"));
  EXPECT_EQ(read(edited.page()), "some words that go on. 1 And more#");
}

TEST(Analysis, AShortLineBelongsToTheIndentedOneAboveIt) {
  // The first line begins at 20 and the second at 10. Such a step to the left is the end of an
  // indent, even where the second line is a single word.
  const EditedPage edited(
      pageWith("20 90 Td (The first line of a paragraph is indented, and its last) Tj -10 -6 Td (word) Tj"));
  // Two heights before one "#" mean that both lines stand in the same text.
  EXPECT_EQ(linesOf(edited.page()), "90 84 # ");
  const EditedPage shorter(
      pageWith("20 90 Td (The first line of a paragraph is indented, and its last one ends where it) Tj "
               "-10 -6 Td (is.) Tj"));
  EXPECT_EQ(linesOf(shorter.page()), "90 84 # ");
  // The notes begin at 20 and the last word at 10. It is left of the labels, but it still ends the
  // second note, which filled its line.
  const EditedPage notes(
      pageWith("10 90 Td (All that is said in this text fills the column to its end, as these words do) Tj 10 -12 Td "
               "(1. The first note) Tj 0 -6 Td (2. The second one begins farther right than the line behind it) Tj "
               "-10 -6 Td (does.) Tj"));
  EXPECT_TRUE(read(notes.page())
                  .ends_with("1.\tThe first note|2.\tThe second one begins farther right than the line "
                             "behind it does.#"))
      << read(notes.page());
}

TEST(Analysis, LinesWithAnotherTextBetweenThemStayApart) {
  // The last line begins at 10 as the first one does, but the line at 76 lies between them and
  // begins at 35. None of the three may be joined across it.
  const EditedPage edited(pageWith("10 90 Td (At the head) Tj 25 -14 Td (between) Tj -25 -5 Td (below) Tj"));
  EXPECT_EQ(linesOf(edited.page()), "90 # 76 # 71 # ");
}

// A line that would underline large letters parts them from small ones above it.
TEST(Analysis, TheYearOfAFormIsNoPartOfTheNumberAboveIt) {
  // The thin line is at 86.5. The small number stands above it at 90, and the year in 20 points
  // has its baseline at 70 and reaches close below the line.
  const EditedPage page(
      pageWith("/F 5 Tf 10 90 Td (Number 1545-0074) Tj /F 20 Tf 4 -20 Td (2013) Tj ET 0.5 w 5 86.5 m "
               "100 86.5 l S BT"));
  EXPECT_EQ(read(page.page()), "Number 1545-0074#2013#");
}

TEST(Analysis, EntriesOfContentsHaveTheirPageNumbersWithAndWithoutDots) {
  // Links are drawn last, and chapters have no dots.
  std::string content = "BT /F 5 Tf ";
  const auto show = [&content](int x, int y, const std::string& text) {
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  };
  // The parts are drawn out of reading order: the word and page number of a chapter before its own
  // number, and the label of the entry last. They have to be put in order by place alone.
  for (int i = 0; i < 3; ++i) {
    const int y = 90 - 18 * i;
    const std::string chapter = std::to_string(i + 1), page = std::to_string(4 * i + 2);
    show(18, y, "Chapter");
    show(112, y, page);
    show(10, y, chapter);
    show(32, y - 6, "What it is about . . . . . . . . .");
    show(112, y - 6, page);
    show(18, y - 6, chapter + ".1");
  }
  // The dots that lead to the page number are left out, and a tab stands for them. Chapters get
  // the same tab without having had dots.
  EXPECT_EQ(read(EditedPage(PdfBuilder::Page(content + "ET", evenFont())).page()),
            "1 Chapter\t2|1.1\tWhat it is about\t2|2 Chapter\t6|2.1\tWhat it is about\t6|3 Chapter\t10|"
            "3.1\tWhat it is about\t10#");
}

// There are more dots beside them.
TEST(Analysis, EntriesInNarrowColumnsHaveTheirPageNumbersBehindFewDots) {
  std::string content = "BT /F 5 Tf ";
  const auto show = [&content](int x, int y, const std::string& text) {
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  };
  // The left entries have their page numbers at 60, and the second column begins at 90 with many
  // dots. Those dots must not make the left column look like one without page numbers.
  for (int i = 0; i < 4; ++i) {
    const int y = 90 - 12 * i;
    show(10, y, "Chapter " + std::to_string(i + 1) + (i == 2 ? " of . . ." : ""));
    show(60, y, std::to_string(i + 2));
    show(90, y, "Annexe . . . . . . .");
    show(140, y, std::to_string(i + 7));
  }
  // The three dots of the third entry stay in its text, unlike the long rows of dots in contents
  // of one column.
  EXPECT_TRUE(read(EditedPage(PdfBuilder::Page(content + "ET", evenFont())).page())
                  .starts_with("Chapter 1\t2|Chapter 2\t3|Chapter 3 of . . .\t4|Chapter 4\t5#"))
      << read(EditedPage(PdfBuilder::Page(content + "ET", evenFont())).page());
}

// Lines of 3 points at the left and at the right, 4 points apart.
std::string twoSides(const std::string& area) {
  // The widest line at the left ends near 22.8, and the right side begins at 24.5. Less than 2
  // points part them, so by themselves they read as one text.
  std::string content = "4 TL /F 3 Tf 1 0 0 1 10 80 Tm ";
  for (const char* line : {"(one two) Tj T* ", "(three four) Tj T* ", "(five) Tj "}) content += line;
  content += "1 0 0 1 24.5 80 Tm (six) Tj T* (seven) Tj T* (eight) Tj";
  PdfBuilder pdf = pageWith(content);
  std::string page = "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Resources<<" +
                     std::string(kFonts) + ">>/Annots[" + area + "]>>";
  // The page is written anew to take the annotations of `area`, which may be empty.
  pdf.Replace(3, page);
  return pdf.File();
}

TEST(Analysis, TextKeepsToZonesThatPeopleDraw) {
  // The zone ends at 24, in the narrow white between the two sides.
  const std::string kZone = "<</Type/Annot/Subtype/Link/Rect[8 70 24 90]/A<</S/Velno#20Zone#20Box/End 1>>>>";
  for (const bool drawn : {false, true}) {
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(twoSides(drawn ? kZone : "")), {}, doc), 0);
    DKPage* page = dkDocGetPage(doc.get(), 0);
    // Both sides of the comparison are truth values: the parted reading must come with the zone,
    // and must not come without it.
    EXPECT_EQ(read(page) == "one two three four five#six seven eight#", drawn) << read(page);
    if (!drawn) continue;
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(page, stories), 0);
    ASSERT_EQ(vnkChangeStory(*stories[0],
                             [](DKTLStory& story) {
                               // The words are put behind "one", and are more than the narrow zone
                               // has room for on that line.
                               DKTLSelection at{&story, 3, 3};
                               return dkTLInsertText(at, u" and more words");
                             }),
              0);
    // A line either stays inside the zone or is marked as having no room. It may not run on over
    // the words at the right.
    for (const DKTLLine& line : stories[0]->lines)
      EXPECT_TRUE(line.flags & DKTL_LINE_OVERSET || (line.x + line.width < 24.1 && line.y > 70)) << line.y;
  }
}

TEST(Analysis, TextForgetsAZoneThatIsDeleted) {
  const std::string kZone = "<</Type/Annot/Subtype/Link/Rect[8 70 24 90]/A<</S/Velno#20Zone#20Box/End 1>>>>";
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(twoSides(kZone)), {}, doc), 0);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page, stories), 0);
  const std::size_t before = stories.size();
  ASSERT_EQ(dkPageDeleteAnnot(page, 0), 0);
  // Stories are asked for again, because those from before were made with the zone.
  ASSERT_EQ(vnkPageBeginEdit(page, stories), 0);
  EXPECT_LT(stories.size(), before);
  // Without the zone each line runs across both sides: "one two" is followed by "six" at the same
  // height.
  EXPECT_EQ(read(page), "one two six three four seven five eight#");
}

// Each line of a form says what belongs into the field beside it.
TEST(Analysis, TheNamesOfFieldsStandAlone) {
  // The first two labels have a field beside them at 45. "Gender:" has none, and "Agree" has a
  // small one before it. They stand 6 apart, as lines of one paragraph would.
  PdfBuilder pdf =
      pageWith("/F 5 Tf 6 TL 10 80 Td (First Name) Tj T* (Birthday) Tj T* (Gender:) Tj 6 -6 Td (Agree) Tj");
  const auto field = [](const char* rect) {
    return "<</Type/Annot/Subtype/Widget/FT/Tx/Rect[" + std::string(rect) + "]>>";
  };
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                     ">>/Annots[" + field("45 79 80 84") + field("45 73 80 78") + field("10 61 14 65") + "]>>");
  const EditedPage edited(std::move(pdf));
  EXPECT_EQ(read(edited.page()), "First Name#Birthday#Gender:#Agree#");
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  // The first label may grow only as far as its field. The third has free space beside it, so its
  // frame goes on to the right.
  EXPECT_LT(stories.at(0)->galleys.at(0).box.right, 45);  // they don't run under it
  EXPECT_GT(stories.at(2)->galleys.at(0).box.right, 150);
}

TEST(Analysis, QuestionsBeforeTickBoxesStandAlone) {
  // Each question is followed by its own box, and the boxes don't stand below each other exactly:
  // one begins at 94, the other at 96, each just behind its words.
  PdfBuilder pdf = pageWith(
      "/F 5 Tf 8 TL 10 90 Td (Pictures of us may be printed there) Tj T* (We can take some other people along) Tj");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                     ">>/Annots[<</Type/Annot/Subtype/Widget/FT/Btn/Rect[94 89 98 94]>><</Type/Annot/Subtype/Widget"
                     "/FT/Btn/Rect[96 81 100 86]>>]>>");
  const EditedPage edited(std::move(pdf));
  EXPECT_EQ(read(edited.page()), "Pictures of us may be printed there#We can take some other people along#");
}

// They stay where they are when words before them get longer.
TEST(Analysis, FieldsPartTheWordsAroundThem) {
  // `fields` begins inside the first annotation and ends inside the last one, since the text
  // around it opens and closes them. Parentheses in the content are escaped, because bare ones
  // delimit its strings.
  const struct {
    const char *what, *content, *fields, *read;
  } cases[] = {
      {"labels and their boxes",
       "(Paid: \\(1\\)) Tj 26 0 Td (Cash) Tj 16 0 Td (\\(2\\)) Tj 14 0 Td (Bank) Tj 16 0 Td (\\(3\\)) Tj 14 0 Td "
       "(Other) Tj",
       "/Rect[30 89 35 94]>><</Subtype/Widget/FT/Btn/Rect[60 89 65 94]>><</Subtype/Widget/FT/Btn/Rect[90 89 95 94]",
       "Paid: (1)#Cash (2)#Bank (3)#Other#"},
      {"an item that is ticked, whose lines hang",
       "(a.) Tj 8 0 Td (I want all of it to be sent to me) Tj T* (and to my bank.) Tj", "/Rect[3 89 8 94]",
       "a.\tI want all of it to be sent to me and to my bank.#"},
  };
  // In the first case boxes at 30, 60 and 90 part the words. "Cash" at 36 and "(2)" at 52 have
  // none between them and stay together. In the second the box stands before the label, so it cuts
  // neither the label from its text nor the second line from the first.
  for (const auto& [what, content, fields, text] : cases) {
    PdfBuilder pdf = pageWith("/F 5 Tf 6 TL 10 90 Td " + std::string(content));
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                       ">>/Annots[<</Subtype/Widget/FT/Btn" + fields + ">>]>>");
    EXPECT_EQ(read(EditedPage(std::move(pdf)).page()), text) << what;
  }
}

TEST(Analysis, BoxesWithNumbersTellWhatIsReadFirst) {
  const auto box = [](const char* rect, int number) {
    return "<</Type/Annot/Subtype/Link/Rect[" + std::string(rect) + "]/A<</S/Velno#20Order#20Box/Flags " +
           std::to_string(number) + ">>>>";
  };
  const std::string kZones = "<</Type/Annot/Subtype/Link/Rect[8 70 24 90]/A<</S/Velno#20Zone#20Box/End 1>>>>";
  std::unique_ptr<DKDoc> doc;
  // The left side gets number 2 and the right side number 1, so the right one is read first,
  // against the usual order. The zone is still needed to part the two.
  const std::string file = twoSides(kZones + box("8 70 20 90", 2) + box("28 70 40 90", 1));
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
  EXPECT_EQ(read(dkDocGetPage(doc.get(), 0)), "six seven eight#one two three four five#");
}

// A column of numbers at the right edge of another text, which has no lines around it.
TEST(Analysis, RowsWithoutLinesStayRows) {
  // The sums begin at different places but all end at 85, which tells that they are aligned to the
  // right.
  const EditedPage edited(
      pageWith("6 TL 1 0 0 1 20 80 Tm (Apples) Tj T* (Pears and more) Tj T* (Nuts) Tj T* (Plums) Tj "
               "1 0 0 1 72.49 80 Tm (33,00) Tj 1 0 0 1 69.71 74 Tm (133,00) Tj 1 0 0 1 75.27 68 Tm (3,50) Tj "
               "1 0 0 1 75.27 62 Tm (8,95) Tj"));
  EXPECT_EQ(read(edited.page()), "Apples#33,00#Pears and more#133,00#Nuts#3,50#Plums#8,95#");
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  // Stories come row by row, a name and then its sum, so number 5 is the "3,50" of the third row.
  DKTLStory& sum = *stories[5];
  const double right = sum.lines[0].x + sum.lines[0].width;
  ASSERT_EQ(vnkChangeStory(sum,
                           [](DKTLStory& story) {
                             DKTLSelection at{&story, 0, 0};
                             return dkTLInsertText(at, u"777.77");
                           }),
            0);
  ASSERT_EQ(sum.lines.size(), 1);
  // The right end is kept from before the change. If the left end stayed instead, the longer
  // number would leave its column.
  EXPECT_NEAR(sum.lines[0].x + sum.lines[0].width, right, 0.01) << "it grows to the left";
}

// Lines that are as wide as each other are full.
TEST(Analysis, WhoBeginsToSpeakBeginsAParagraph) {
  // The lines have the same letters in another order, so they are equally wide, and each ends in a
  // full stop. Their shape gives no sign of a paragraph, and only the mark at the beginning
  // decides.
  const auto textWith = [](const std::string& quote) {
    const std::string content = "6 TL 10 90 Td (" + quote + "one two three four.) Tj T* (" + quote +
                                "four three two one.) Tj T* (" + quote + "two one four three.) Tj";
    return read(EditedPage(pageWith(content)).page());
  };
  EXPECT_EQ(textWith(""), "one two three four. four three two one. two one four three.#");
  EXPECT_EQ(textWith("\""), "\"one two three four.|\"four three two one.|\"two one four three.#");
}

TEST(Analysis, AFirstLineMayBeIndentedFarBelowATitle) {
  // The first line begins at 28 and the next ones at 10, an indent of 18. It stands 10 below the
  // title, where the lines of the text stand 6 apart.
  const EditedPage edited(pageWith(
      "6 TL 10 90 Td (A title that says it) Tj 18 -10 Td (The first line of this text begins far to the right of the "
      "others and) "
      "Tj -18 -6 Td (these fill all of the column, as one sees by the title that stands above it,) Tj T* (until "
      "they end.) Tj"));
  // The only "|" is behind the title. The far indent must not make the first line a text of its
  // own.
  EXPECT_EQ(read(edited.page()),
            "A title that says it|The first line of this text begins far to the right of the others and these fill all "
            "of the column, "
            "as one sees by the title that stands above it, until they end.#");
}

TEST(Analysis, AddressesAreSetLineByLine) {
  // The address stands at 90, and the text begins 34 below it at 10. Neither line of the address
  // fills that width, so nothing says that the second continues the first.
  std::string text = "6 TL 90 95 Td (Mill House Cottage) Tj T* (Littlebarton) Tj -80 -34 Td ";
  for (int i = 0; i < 6; ++i) text += "(The men who have lived there for years leave stones on hills,) Tj T* ";
  EXPECT_EQ(read(EditedPage(pageWith(text)).page()).substr(0, 32), "Mill House Cottage|Littlebarton#");
}

TEST(Analysis, EntriesOfAnIndexMayBeginWithSmallLetters) {
  // A small letter at the beginning of a line mostly speaks for a sentence that goes on. Here each
  // line ends in page numbers, and that outweighs it.
  EXPECT_EQ(read(EditedPage(pageWith("6 TL 10 90 Td (Aldham, 5, 18) Tj T* (bridge, 11) Tj T* (cable, 5, 26) Tj T* "
                                     "(Marden, 11) Tj T* (mill, 11, 18) Tj T* (tolls, 26) Tj"))
                     .page()),
            "Aldham, 5, 18|bridge, 11|cable, 5, 26|Marden, 11|mill, 11, 18|tolls, 26#");
}

TEST(Analysis, WhatIsSaidOfTermsAndSingleSentencesStayRows) {
  // All terms are drawn first, and then `40 18 Td` goes back up to the first row at 90. What is
  // said of each term must be read beside it, not after the whole list.
  const EditedPage terms(
      pageWith("6 TL 10 90 Td (House) Tj T* (Sea) Tj T* (Hill) Tj T* (Stone) Tj 40 18 Td (Somebody lives there) Tj T* "
               "(There is some salt in it) Tj T* (Stones lie there) Tj T* (The men leave them on hills) Tj"));
  EXPECT_EQ(read(terms.page()),
            "House#Somebody lives there#Sea#There is some salt in it#Hill#Stones lie there#Stone#The men leave them on "
            "hills#");
  // The same with three rows whose right side begins with small letters. They are not to be joined
  // to one sentence down the column.
  const EditedPage doses(
      pageWith("6 TL 10 90 Td (Apples) Tj T* (Pears) Tj T* (Nuts) Tj 30 12 Td (twice a day with meals) Tj T* (once in "
               "the morning after tea) Tj T* (as required) Tj"));
  EXPECT_EQ(read(doses.page()), "Apples#twice a day with meals#Pears#once in the morning after tea#Nuts#as required#");
  // One column now. Each line is a whole sentence and ends far from the edge in a different place,
  // so each is a paragraph, but all stay in one story.
  const EditedPage sentences(
      pageWith("6 TL 10 90 Td (The first one is this.) Tj T* (Here is the second, which is longer.) Tj T* "
               "(Then comes a third one.) Tj T* (So it ends.) Tj"));
  EXPECT_EQ(read(sentences.page()),
            "The first one is this.|Here is the second, which is longer.|Then comes a third one.|So it "
            "ends.#");
}

// Where the next word would have had room, somebody wanted the line to end.
TEST(Analysis, TitlesBreakWhereTheirAuthorBrokeThem) {
  // In 8 points letters are 4 wide and blanks 2.4. The title lines are 48.8 and 71.2 wide and both
  // have their middle at 100. "Hills" would have fitted behind "The" in a column as wide as the
  // text below.
  std::string text = " 6 TL /F 5 Tf 1 0 0 1 10 30 Tm";
  for (int i = 0; i < 4; ++i)
    text += " (The men who go by there say that all of the island has high hills and some sons) Tj T*";
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 8 Tf 1 0 0 1 75.6 80 Tm (Stones On The) Tj 1 0 0 1 64.4 70 Tm (Hills of the Island) Tj" + text + " ET",
      evenFont()));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  ASSERT_EQ(vnkChangeStory(*stories[0],
                           [](DKTLStory& story) {
                             // The first line takes places 0 to 13 with its break, and the second
                             // has 19 letters and blanks, so 33 is the end of the title.
                             DKTLSelection at{&story, 33, 33};
                             return dkTLInsertText(at, u"s");
                           }),
            0);
  EXPECT_TRUE(read(edited.page()).starts_with("Stones On The Hills of the Islands#")) << read(edited.page());
  // The first line still ends behind "The". If the break had been dropped as a mere line end, the
  // change would have drawn "Hills" up into it.
  EXPECT_EQ(stories[0]->lines[0].end, 14U);
}

// All letters are 5 points wide, blanks 3.
TEST(Analysis, AddressesAtTheRightEdgeAreSetLineByLine) {
  std::string content = "BT /F 10 Tf", expected;
  for (int line = 0; const std::string text : {"8 Castle Road", "Norwich NR2 1AB", "jane@fisher.example"}) {
    const auto blanks = static_cast<double>(std::count(text.begin(), text.end(), ' '));
    // Places each line so that it ends at 190. "8 Castle Road" has 11 letters and 2 blanks and
    // begins at 190 - 55 - 6 = 129.
    const double left = 190 - 5 * (static_cast<double>(text.size()) - blanks) - 3 * blanks;
    content += " 1 0 0 1 " + std::to_string(left) + " " + std::to_string(190 - 12 * line++) + " Tm (" + text + ") Tj";
    expected += (expected.empty() ? "" : "|") + text;
  }
  content += " 12 TL 1 0 0 1 10 120 Tm";
  for (int line = 0; line < 3; ++line) content += " (the men who go by say all of it has sons) Tj T*";
  const EditedPage edited(PdfBuilder::Page(content + " ET", evenFont()));
  // Only the beginning is compared: the lines with "|" between them, and the "#" that parts them
  // from the text below.
  EXPECT_EQ(read(edited.page()).substr(0, expected.size() + 1), expected + "#");
}

// Letters that are not as wide as each other: 4 or 5 points in 10, and blanks 2.78.
double unevenWidth(std::string_view text) {
  double width = 0;
  // Must agree with the widths that `unevenFont` writes into the file, or words would not end
  // where the tests mean them to. An "a" has code 97, and 97 - 33 is even, so it is 4 wide.
  for (const char c : text) width += c == ' ' ? 2.78 : (c - 33) % 2 ? 5 : 4;
  return width;
}
std::string unevenFont() {
  // The first width is that of the blank, code 32. The 90 others follow from code 33 to 122, so
  // even steps get 400 and odd ones 500.
  std::string widths = "278";
  for (int i = 0; i < 90; ++i) widths += i % 2 ? " 500" : " 400";
  return "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/FirstChar 32/LastChar 122/Widths[" + widths + "]>>>>";
}

TEST(Analysis, LinesOfFewWordsThatWereJustifiedStayWhole) {
  constexpr std::pair<std::string_view, std::string_view> kLines[] = {{"Some men leave them and", "stones"},
                                                                      {"incident", "pariahs"},
                                                                      {"reprehend", "magnificent"},
                                                                      {"comma", "temporal"},
                                                                      {"voluptuous", "temporal"}};  // as long
  std::string content;
  for (int i = 0; i < 5; ++i) {
    const auto& [first, last] = kLines[i];
    // The widths are for 10 points and the text has 5, hence the half. The second word always ends
    // at 75, so the lines are flush at both sides, with gaps that differ from line to line.
    for (const auto& [x, word] : {std::pair(10.0, first), std::pair(75 - unevenWidth(last) / 2, last)})
      content += "BT /F 5 Tf " + std::to_string(x) + " " + std::to_string(90 - 6 * i) + " Td (" + std::string(word) +
                 ") Tj ET ";
  }
  const EditedPage edited(PdfBuilder::Page(content, unevenFont()));
  // Each line has one wide gap, 25 points in the last one. Taken for two columns, the page would
  // have ten lines instead of five.
  EXPECT_EQ(vnkPageAnalyse(edited.page()).lines.size(), 5U);
}

// A note with long addresses breaks early, and no other line tells where its column ends.
TEST(Analysis, LinesWithTheSameWhiteBetweenTheirWordsAreWhole) {
  std::string content = "BT /F 5 Tf";
  // Sets words from 10 on with the same white behind each. The lines get 12 and 11 points, far
  // more than a blank, and end at different places.
  const auto add = [&content](int up, std::initializer_list<std::string_view> words, double white) {
    double left = 10;
    for (const std::string_view word : words) {
      content += " 1 0 0 1 " + std::to_string(left) + " " + std::to_string(up) + " Tm (" + std::string(word) + ") Tj";
      left += unevenWidth(word) / 2 + white;
    }
  };
  add(90, {"Now", "reports", "are", "available", "from"}, 12);
  add(84, {"stone/hill", "and", "leave", "a", "stone/well"}, 11);
  const EditedPage edited(PdfBuilder::Page(content + " ET", unevenFont()));
  // The even white inside a line is the sign that it was stretched. Split at each gap, the page
  // would have ten lines.
  EXPECT_EQ(vnkPageAnalyse(edited.page()).lines.size(), 2U);
}

// Some programs write a blank as the white behind each of the few letters around it.
TEST(Analysis, AStepBehindFewLettersIsABlank) {
  // With `3 Tc` each letter is followed by 3 points, the width of a blank here. The comma stands
  // at 38 and is 5 wide, so the "h" begins at 46. The full stop is then set at 51, right behind
  // the "h", and belongs to it without a blank.
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 10 Tf 10 90 Td (stone) Tj /F 6 Tf 25 3 Td (2) Tj /F 10 Tf 3 Tc 3 -3 Td (,h) Tj 13 0 Td (.) Tj 0 Tc 8 0 Td "
      "(leave) Tj 3 Tc 25 0 Td (.at) Tj 0 Tc 21 0 Td (hese) Tj ET",
      evenFont()));
  EXPECT_EQ(read(edited.page()), "stone2, h. leave. a these#");
}

TEST(Analysis, LinesOnCopiesInAnotherColourAreLinesOfTheirOwn) {
  std::string text;
  for (const char* line :
       {"stone there who go by", "there who stone by go", "who there go stone by", "by go who there stone"})
    text += " (" + std::string(line) + ") Tj T*";
  // Both copies start at the same place, first in grey and then in black, and cover each other
  // exactly.
  const std::string place = " g 12 TL 1 0 0 1 20 100 Tm";
  const EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 0.5" + place + text + " 0" + place + text + " ET", evenFont()));
  // Four lines in each colour. Joined by place alone, each pair would become one line with every
  // letter twice.
  EXPECT_EQ(vnkPageAnalyse(edited.page()).lines.size(), 8U) << read(edited.page());
}

// All letters are 5 points wide, blanks 3.
TEST(Analysis, ItemsOfFewWordsThatWereJustifiedStayWhole) {
  // The first line has gaps of 15 between its words and the second gaps of 25, and both end at 130
  // as the full lines below do. Only 4 points stand between the label and "in".
  std::string content = "BT /F 10 Tf";
  for (const auto& [left, word] : {std::pair(6, "1."), {20, "in"}, {45, "stone"}, {85, "to"}, {110, "hill"}})
    content += " 1 0 0 1 " + std::to_string(left) + " 100 Tm (" + word + ") Tj";
  for (const auto& [left, word] : {std::pair(20, "those"), {70, "we"}, {105, "leave"}})
    content += " 1 0 0 1 " + std::to_string(left) + " 88 Tm (" + word + ") Tj";
  content += " 12 TL 1 0 0 1 20 76 Tm";
  for (const char* line : {"leave stone who go by it", "there sons who go by now", "stone leave who by go it"})
    content += " (" + std::string(line) + ") Tj T*";
  const EditedPage edited(PdfBuilder::Page(content + " ET", evenFont()));
  // A tab is expected behind the label alone. The wide gaps inside the lines count as plain
  // blanks.
  EXPECT_TRUE(read(edited.page()).starts_with("1.\tin stone to hill those we leave leave stone"))
      << read(edited.page());
}

TEST(Analysis, ItemsKeepTheirOnlyOtherLine) {
  // The second line begins at 17, 7 to the right of the dash, where the text of the item does. An
  // item has just these two lines, so no third one confirms the indent.
  constexpr std::string_view kItem =
      "(\\261 to leave all stones that lie on the high hills) Tj 7 -6 Td (below them) Tj ";
  // The code 261 is read as U+2013. The next dash begins a new paragraph, and the short line
  // before it stays with its own item.
  EXPECT_EQ(read(EditedPage(pageWith("10 90 Td " + std::string(kItem) + "-7 -6 Td " + std::string(kItem))).page()),
            "\u2013 to leave all stones that lie on the high hills below them|"
            "\u2013 to leave all stones that lie on the high hills below them#");
}

TEST(Analysis, ALineCutsNoLabelOffItsItem) {
  const auto textWith = [](const std::string& label) {
    // An upright bar half a point wide stands at 18, between the label at 10 and the text at 22.
    // It is higher than the line, as the rule of a table would be.
    return read(EditedPage(pageWith("1 0 0 1 10 80 Tm (" + label + ") Tj 1 0 0 1 22 80 Tm (The first thing) Tj ET " +
                                    "18 50 0.5 45 re f BT"))
                    .page());
  };
  // A number before the bar is still the label of what stands behind it. A plain word there is a
  // text of its own.
  EXPECT_EQ(textWith("1."), "1.\tThe first thing#");
  EXPECT_EQ(textWith("so"), "so#The first thing#");
}

TEST(Analysis, UprightLinesPartTextsThoughTheyAreDrawnRowByRow) {
  // The three pieces, each 10 high, touch at 75 and 65 and make one line from 55 to 85. One piece
  // alone is hardly higher than the text.
  EXPECT_EQ(read(EditedPage(pageWith("1 0 0 1 14 80 Tm (by) Tj 1 0 0 1 22 80 Tm (Anna Green) Tj ET "
                                     "20 75 0.5 10 re f 20 65 0.5 10 re f 20 55 0.5 10 re f BT"))
                     .page()),
            "by#Anna Green#");
}

TEST(Analysis, TablesAreReadRowByRow) {
  // The rows are 8 apart and the columns 80, and no line is drawn. Each cell ends with "#", so
  // typing in one doesn't push words into the next.
  const EditedPage edited(
      pageWith("10 90 Td (Apples) Tj 80 0 Td (12) Tj -80 -8 Td (Pears) Tj 80 0 Td (7) Tj -80 -8 Td (Plums) Tj "
               "80 0 Td (30) Tj"));
  EXPECT_EQ(read(edited.page()), "Apples#12#Pears#7#Plums#30#") << "each cell is edited by itself";
}

// Their blanks aren't in the file, and the places of their columns are all that keeps them apart.
TEST(Analysis, TablesOfATypewriterAreLinesWithColumns) {
  // In Courier of 5 points each letter is 3 wide. The columns begin at 10, 60 and 100, and the
  // white between them is all steps.
  const std::string rows =
      "1 0 0 1 10 90 Tm (Mode) Tj 1 0 0 1 60 90 Tm (Match) Tj 1 0 0 1 100 90 Tm (None) Tj "
      "1 0 0 1 10 84 Tm (----------------------------------------) Tj "
      "1 0 0 1 10 78 Tm (append) Tj 1 0 0 1 60 78 Tm (At the end) Tj 1 0 0 1 100 78 Tm (At the end) Tj "
      "1 0 0 1 10 72 Tm (delete) Tj 1 0 0 1 60 72 Tm (All of it) Tj 1 0 0 1 100 72 Tm (Nothing) Tj";
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf " + rows + " ET", "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  ASSERT_EQ(stories.size(), 1) << read(edited.page());
  DKTLStory& story = *stories[0];
  const istr text = dkTLGetStr(story, 0, dkTLStoryEnd(story));
  DKTLSelection at{&story, static_cast<std::uint32_t>(text.find(u"append")), 0};
  // With both ends at the same place this is a caret, so the word is typed before "append" and
  // replaces nothing.
  at.last = at.first;
  ASSERT_EQ(dkTLInsertText(at, u"to "), 0);
  ASSERT_EQ(vnkShowStory(story), 0);
  EXPECT_EQ(story.lines.size(), 4);
  std::string places;
  for (const DKText* each : story.lines[2].texts) places += std::to_string(std::lround(each->matrix.e)) + " ";
  // "to " takes 9 points, so "append" moves from 10 to 19. The second and third columns stay at 60
  // and 100, since the gap before them shrinks by as much.
  EXPECT_EQ(places, "10 19 60 100 ") << "the columns stay";
}

TEST(Analysis, SentencesOfATypewriterFlowAndProgramsDoNot) {
  // Sentences may be broken anew when they are typed in. The second text has an indented line and
  // the third begins its lines with "%", and there each line must stay by itself.
  for (const auto& [lines, keeps] :
       {std::pair{"(We have seen the old house at the) Tj T* (end of the lane, where the windows) Tj T* (look out over "
                  "the fields.) Tj",
                  false},
        {"(for each of them do what is said in) Tj T* (  call next until there is nothing) Tj T* (end) Tj", true},
        {"(% We have seen the old house at the) Tj T* (% end of the lane, and its windows) Tj", true}}) {
    const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf 6 TL 10 90 Td " + std::string(lines) + " ET",
                                             "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
    EXPECT_EQ(onlyStory(edited).paras[0].props.keepLines, keeps) << lines;
  }
}

TEST(Analysis, StoriesStayWhileTheyAreTypedIn) {
  const EditedPage edited(pageWith("10 90 Td (One text) Tj 0 -60 Td (and another one) Tj"));
  std::vector<DKTLStory*> stories, again;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  ASSERT_EQ(stories.size(), 2u);
  DKTLSelection at{stories[0], 3, 3};
  ASSERT_EQ(dkTLInsertText(at, u" small"), 0);
  // The edit is brought to the page by the story itself, so asking for the stories again must
  // return the same object. A new one would leave the caret pointing to a story that is no longer
  // used.
  ASSERT_EQ(dkTLShow(*stories[0]), 0);
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), again), 0);
  EXPECT_EQ(again[0], stories[0]) << "somebody types in it";
  EXPECT_EQ(read(edited.page()), "One small text#and another one#");
  // Marks the page as changed from outside. It is then read anew, and what was typed must be found
  // in its content.
  dkPageSetChanged(edited.page());  // by something else
  EXPECT_EQ(read(edited.page()), "One small text#and another one#");
}

TEST(Analysis, FramesThatShareATextStayApart) {
  // Only blanks part them, so each line is one object.
  const std::string blanks(20, ' ');
  // Twenty blanks of 1.39 points make a gap of about 28, so the right side begins near the same
  // place in each line, though the strings differ in length.
  const EditedPage edited(pageWith("6 TL 10 90 Td (Left side one of it" + blanks + "Right text) Tj T* (and two of it" +
                                   blanks + "     is here,) Tj T* (and its third one" + blanks + " too.) Tj"));
  std::vector<DKTLStory*> stories, again;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  ASSERT_EQ(stories.size(), 2u);
  // The first letter of the second line. Typing there moves what follows in the same object, and
  // the right side must not go with it.
  const auto second = stories[0]->lines.at(1).first;
  DKTLSelection at{stories[0], second, second};
  ASSERT_EQ(dkTLInsertText(at, u"x"), 0);
  ASSERT_EQ(dkTLShow(*stories[0]), 0);
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), again), 0);
  ASSERT_EQ(again.size(), 2u) << "the other one can be edited too";
  EXPECT_EQ(again[0], stories[0]);
  // The story at the right must still begin with its own words, though the objects that it shares
  // have been split or written anew.
  EXPECT_EQ(istrtoUTF8(dkTLGetStr(*again[1], 0, 10)), "Right text");
}

TEST(Analysis, TextBeyondAllNumbersIsPassedOver) {
  // A number of 308 nines is close to the largest that a double can hold. Going left from it three
  // times passes zero and ends beyond the range on the other side.
  const std::string far(308, '9');
  const EditedPage edited(pageWith("1 0 0 1 " + far + " 50 Tm (far) Tj -" + far + " 0 Td -" + far + " 0 Td -" + far +
                                   " 0 Td (away) Tj 1 0 0 1 10 50 Tm (near) Tj"));
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(edited.page()).text), "near");
  EXPECT_EQ(read(edited.page()), "near#");
  // Nothing else is on this page. It must read as empty, without a "#", and not fail for want of a
  // usable place.
  const EditedPage empty(pageWith("1 0 0 1 -" + far + " 50 Tm -" + far + " 0 Td (only that) Tj"));
  EXPECT_EQ(read(empty.page()), "");
}

// It is taken back behind each letter, and the blanks are what is left of it.
TEST(Analysis, SpacingBetweenLettersThatIsTakenBackJoinsNoWords) {
  // 310 thousandths of 5 points are 1.55, just what `Tc` adds behind each letter. Between "(s)"
  // and "(w)" no number takes it back, so 1.55 points of white remain, and they are the blank.
  const EditedPage edited(pageWith("10 80 Td 1.55 Tc [(T)310(h)310(i)310(s)(w)310(a)310(s)(d)310(o)310(n)310(e)] TJ"));
  EXPECT_EQ(vnkPageGetText(edited.page()).text, u"This was done");
  // Here 4125 takes back 20.6 points and `Tc` adds 20.5. It remains inside "(12)" and "(45)",
  // which is why the blanks stand behind the 1 and the 4.
  const EditedPage figures(pageWith("10 80 Td 20.5 Tc [(12)4125(3)4125(45)4125(6)] TJ"));
  EXPECT_EQ(vnkPageGetText(figures.page()).text, u"1 234 56") << "it steps from column to column";
}

// Some programs write kerning and blanks as spacing of two letters.
TEST(Analysis, SpacingOfTwoLettersIsABlankWhereTheLineBesideThemHasNone) {
  // The "e" ends the word "are" and the "w" begins "wrong", but one string with a spacing of 2
  // shows both. The strings around it have no spacing, so those 2 points are a blank.
  const EditedPage edited(pageWith("10 80 Td (said We ar) Tj 2 Tc 23.9 0 Td (ew) Tj 0 Tc 8.4 0 Td (rong) Tj"));
  EXPECT_EQ(vnkPageGetText(edited.page()).text, u"said We are wrong");
  DKTLStory& story = onlyStory(edited);
  // Places 12 to 17 are "wrong", whose first letter was shown with the spacing and the others
  // without.
  DKTLSelection at{&story, 12, 17};
  ASSERT_EQ(dkTLInsertText(at, u"Kate"), 0);
  // The new word must not inherit the spacing of the "w" that it replaces, or its letters would
  // stand 2 points apart.
  EXPECT_EQ(story.styles[story.chars[13].style].charSpace, 0);
}

// Letters that stand apart by steps between them are words where a blank, or the narrowness of the steps, says so.
TEST(Analysis, SpreadTitlesHaveTheirWords) {
  const auto textOf = [](const std::string& content) {
    const EditedPage edited(pageWith(content));
    return read(edited.page());
  };
  // The steps between the letters are nearly 1 point, and real blanks stand between the words.
  // Once there are such blanks, the steps part nothing.
  EXPECT_EQ(textOf("10 80 Td [(P)-190(R)-180(I)-200(C)-175(E)-190( )-185(&)-180( )-190(C)-180(O)] TJ"), "PRICE & CO#");
  // No blank here, but the steps are even and only 0.8 points wide, so the letters are one word.
  EXPECT_EQ(textOf("10 80 Td [(R)-163(E)-163(P)-164(O)-163(R)-163(T)] TJ"), "REPORT#");
  EXPECT_EQ(textOf("10 80 Td [()(R)-163(E)-163(P)-164()(O)-163(R)-163(T)()] TJ"), "REPORT#") << "empty strings";
  // The step between "F" and "A" is 165 where the others are about 254. That one is narrower must
  // not make blanks of the wider ones.
  EXPECT_EQ(textOf("10 80 Td [(O)-254(U)-250(R)-255( )-254(F)-165(A)-255(I)-254(R)] TJ"), "OUR FAIR#") << "kerned";
  // Steps of 1.5 points between figures do part them: a row of numbers is no spread word.
  EXPECT_EQ(textOf("10 80 Td [(1)-300(2)-300(3)-300(4)-300(5)-300(6)] TJ"), "1 2 3 4 5 6#") << "figures in a row";
}
