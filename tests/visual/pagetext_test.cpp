// The text of a page: words and lines come from where the characters stand, and searches find across them.
#include <gtest/gtest.h>

#include "corvan2/page/vnkpagetext.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/visual/dkpagetext.h"
#include "global/vnkerror.h"
#include "tests/visual/editedpage.h"

// Reads the text of small pages back from where their characters stand, then searches, measures
// and replaces in it. A text is a snapshot with a box for each character; searches give ranges of
// it, and those ranges lead to boxes, to quads or to a replacement on the page. After a
// replacement the text has to be read again. The cases cover gaps, line ends, accents, ligatures,
// Hebrew, wildcards, hidden layers and formats.
TEST(PageText, GapsAndNewLinesSeparateWords) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 10 80 Td (Sound) Tj [( p)10(ap)-15(er)-158(trail)] TJ 0 -12 Td (goes on) Tj ET "
                       "BT /F 10 Tf 10 50 Td (Paper) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  const DKPageText text = vnkPageGetText(edited.page());
  EXPECT_EQ(istrtoUTF8(text.text), "Sound paper trail goes on Paper");
  ASSERT_EQ(text.boxes.size(), text.text.size());

  // Case is ignored unless the second field is set; the third asks for whole words.
  EXPECT_EQ(dkPageTextFind(text, {u"paper"}).size(), 2);
  EXPECT_EQ(dkPageTextFind(text, {u"paper", true}).size(), 1);
  EXPECT_EQ(dkPageTextFind(text, {u"on", false, true}).size(), 1);
  // Any run of white space in the wanted text stands for the one space between words, also where
  // that space is a line end.
  const auto across = dkPageTextFind(text, {u"trail  \n goes"});
  ASSERT_EQ(across.size(), 1);
  const auto boxes = dkPageTextGetBoxes(text, across[0]);
  ASSERT_EQ(boxes.size(), 2) << "one on each line";
  EXPECT_NEAR(boxes[1].left, 10, 0.5);
  EXPECT_LT(boxes[1].top, boxes[0].bottom + 3);
}

TEST(PageText, LettersUnderAccentsOfTheirOwnAreFound) {
  // The accent, a step back, and its letter, as TeX sets them; the last line has an accent beside a letter.
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 10 Tf 10 80 Td [(J)-111(\\250)444(urgen M)-111(\\250)444(uller)] TJ "
      "0 -12 Td [(\\250)444(uber Br)-111(\\250)444(u-)] TJ 0 -12 Td (cken) Tj 0 -12 Td (M\\250uller) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>>>"));
  const DKPageText text = vnkPageGetText(edited.page());
  const auto found = dkPageTextFind(text, {u"m\u00FCller", false, true});
  // Only the first line counts. There the accent is moved 1.11 to the right, is 3.33 wide, and the
  // step back of 4.44 puts the u right behind the M, under the accent. In the last line nothing
  // steps back, so the accent stands beside the u and makes no ü.
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(text.text.substr(found[0].first, found[0].length), u"M\u00A8uller") << "all of it is replaced or redacted";
  EXPECT_EQ(dkPageTextFind(text, {u"J\u00FCrgen M"}).size(), 1u);
  EXPECT_EQ(dkPageTextFind(text, {u"J\u00A8urgen"}).size(), 1u) << "as it is copied";
  EXPECT_EQ(dkPageTextFind(text, {u"\u00FCber", true, true}).size(), 1u);
  // Two rules meet here: the accent joins its u, and the hyphen at the line end is passed over.
  EXPECT_EQ(dkPageTextFind(text, {u"Br\u00FCcken"}).size(), 1u) << "parted behind such a letter";
  EXPECT_EQ(dkPageTextFind(text, {.text = u"J\u00FCrg*n", .wildcards = true}).size(), 1u);
}

TEST(PageText, QuadsOfLettersOfSeveralHeightsAreRectangles) {
  const EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 20 40 Td (Feather) Tj /F 9 Tf (stone) Tj ET",
                                           "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  const DKPageText text = vnkPageGetText(edited.page());
  const std::vector<DKTextRange> found = dkPageTextFind(text, {u"Featherstone"});
  // The change from size 10 to 9 leaves no gap, so both pieces read as one word.
  ASSERT_EQ(found.size(), 1u);
  const std::vector<Quad> quads = dkPageTextGetQuads(text, found[0]);
  ASSERT_EQ(quads.size(), 1u);
  // Corners 0 and 3 share one level edge and 1 and 2 the other, so the smaller letters must not
  // make the quad slant.
  EXPECT_NEAR(quads[0].p[0].y, quads[0].p[3].y, 1e-6);
  EXPECT_NEAR(quads[0].p[1].y, quads[0].p[2].y, 1e-6);
}

TEST(PageText, QuadsLieAlongTurnedLines) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 0.8 0.6 -0.6 0.8 50 20 Tm (slanted line) Tj "
                       "0 1 -1 0 30 20 Tm (upwards) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  const DKPageText text = vnkPageGetText(edited.page());
  // The first matrix turns by the angle whose cosine is 0.8, which is 36.87 degrees. "slanted " is
  // about 35 long, so "line" starts near 50 + 0.8 * 35 = 78. The second line runs straight up at
  // 30 with its letters' undersides to the right, hence 32.
  for (const auto& [word, angle, x] : {std::tuple(u"line", 36.87, 77.5), {u"upwards", 90.0, 32.0}}) {
    const std::vector<DKTextRange> found = dkPageTextFind(text, {word});
    ASSERT_EQ(found.size(), 1u);
    const std::vector<Quad> quads = dkPageTextGetQuads(text, found[0]);
    ASSERT_EQ(quads.size(), 1u);
    EXPECT_NEAR(quadGetAngle(quads[0]), angle, 0.1);
    EXPECT_NEAR(quads[0].p[0].x, x, 3);
  }
}

TEST(PageText, WildcardsStayWithinTheirParagraphOrWord) {
  // The text is made by hand, without boxes. The 32 is where a paragraph starts, at the last
  // "Smith".
  const DKPageText text{u"It\u2019s Smith, Smithson and Smyth. Smith again", {}, {}, {32}};
  // A question mark is one character, a star none or more, and a plus at least one. With whole
  // words a star ends with the word; otherwise it takes as little as it can, so "S*h" stops at the
  // first h. A star at the end runs on to the end of the paragraph, which gives "Smyth. " with its
  // space. A straight apostrophe finds a curly one.
  const struct {
    DKTextSearch search;
    std::vector<istr> found;
  } cases[] = {
      {{u"sm?th", false, true, true}, {u"Smith", u"Smyth", u"Smith"}},
      {{u"smith*", false, true, true}, {u"Smith", u"Smithson", u"Smith"}},
      {{u"smith+", false, true, true}, {u"Smithson"}},
      {{u"S*h", true, false, true}, {u"Smith", u"Smith", u"Smyth", u"Smith"}},
      {{u"smyth*", false, false, true}, {u"Smyth. "}},
      {{u"it's", false, false, false}, {u"It\u2019s"}},
  };
  for (const auto& [search, expected] : cases) {
    std::vector<istr> found;
    for (const DKTextRange& range : dkPageTextFind(text, search))
      found.push_back(text.text.substr(range.first, range.length));
    EXPECT_EQ(found, expected) << istrtoUTF8(search.text);
  }
}

TEST(PageText, RangesAreReplacedFromTheLastOneOn) {
  const EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 10 80 Td [(one)-400(two one)] TJ 0 -12 Td (one) Tj ET",
                                           "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  DKPage* page = edited.page();
  const DKPageText text = vnkPageGetText(page);
  const std::vector<DKTextRange> found = dkPageTextFind(text, {u"one"});
  ASSERT_EQ(found.size(), 3u);
  // The ranges belong to the text as first read. Going backwards, each replacement changes only
  // what lies behind the ranges still to come, so these keep fitting.
  for (auto range = found.rbegin(); range != found.rend(); ++range)
    EXPECT_EQ(dkPageTextReplace(page, text, *range, u"three"), 0);
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(page).text), "three two three three");
  const DKPageText changed = vnkPageGetText(page);
  // A search may run over a line end, but a replacement may not: the last word of the first line
  // and the second line make one match that is refused.
  const std::vector<DKTextRange> across = dkPageTextFind(changed, {u"three three"});
  ASSERT_EQ(across.size(), 1u);
  EXPECT_EQ(dkPageTextReplace(page, changed, across[0], u"x"), VNK_NOT_IN_SCOPE) << "these are two lines";
}

TEST(PageText, TheRestOfALineMovesAlong) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 10 80 Td (one) Tj /F 9 Tf 20 0 Td (two) Tj /F 10 Tf 17 0 Td (three) Tj "
                       "80 0 Td (column) Tj -117 -12 Td (below) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  DKPage* page = edited.page();
  // Reads the page anew at each call, since an older text does not follow replacements. A word
  // that is missing throws instead of giving a wrong place.
  const auto leftOf = [&](istrview word) {
    const DKPageText text = vnkPageGetText(page);
    return text.boxes.at(text.text.find(word)).left;
  };
  // Taken before the replacement, to compare with afterwards.
  const double two = leftOf(u"two"), three = leftOf(u"three"), column = leftOf(u"column"), below = leftOf(u"below");
  const DKPageText text = vnkPageGetText(page);
  ASSERT_EQ(dkPageTextReplace(page, text, dkPageTextFind(text, {u"one"}).at(0), u"eleven"), 0);
  // Letters of Courier are 0.6 of the size wide, so three more at size 10 take 18. The words close
  // behind move by that, whatever their own size.
  EXPECT_NEAR(leftOf(u"two"), two + 18, 0.1) << "by three letters";
  EXPECT_NEAR(leftOf(u"three"), three + 18, 0.1);
  // The column starts at 127 while "three" ends at 77. A gap of 50 parts it from the line, so it
  // stays put, as does the line below.
  EXPECT_NEAR(leftOf(u"column"), column, 0.1);
  EXPECT_NEAR(leftOf(u"below"), below, 0.1);
}

TEST(PageText, LigaturesAreFoundByTheirLetters) {
  const EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 10 80 Td (e\001cient \002eld) Tj ET",
                                           "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Times-Roman/Encoding"
                                           "<</Differences[1/ffi/fi]>>>>>>"));
  DKPage* page = edited.page();
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(page).text), "efficient field");
  const DKPageText text = vnkPageGetText(page);
  // The first two letters are one character on the page, yet the range starts at the f, so the
  // ligature is replaced as a whole.
  const std::vector<DKTextRange> found = dkPageTextFind(text, {u"field"});
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(dkPageTextReplace(page, text, found[0], u"ox"), 0);
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(page).text), "efficient ox");
}

// Pages hold these from left to right too.
TEST(PageText, HebrewIsReadAndGrowsFromTheRight) {
  const EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 100 80 Td (DD) Tj 15 0 Td (CBA) Tj 80 0 Td (AB) Tj ET",
                                           "/Font<</F<</Type/Font/Subtype/TrueType/BaseFont/DejaVuSans/FirstChar 65"
                                           "/Widths[600 600 600 600]/Encoding"
                                           "<</Differences[65/uni05D0/uni05D1/uni05D2/uni05D3]>>>>>>"));
  DKPage* page = edited.page();
  const DKPageText before = vnkPageGetText(page);
  // The page draws DD, CBA and AB from left to right; read from the right, that gives AB's letters
  // first, each word turned round.
  EXPECT_EQ(istrtoUTF8(before.text), "בא אבג דד");
  const std::vector<DKTextRange> found = dkPageTextFind(before, {u"אבג"});
  ASSERT_EQ(found.size(), 1u);
  // The word starts at 115 and its three letters are 6 wide each, so its right edge is 133. That
  // is where reading begins and what has to stay fixed.
  EXPECT_NEAR(before.boxes[found[0].first].right, 133, 0.1);
  ASSERT_EQ(dkPageTextReplace(page, before, found[0], u"אבגד"), 0);
  const DKPageText after = vnkPageGetText(page);
  EXPECT_EQ(istrtoUTF8(after.text), "בא אבגד דד");
  EXPECT_NEAR(after.boxes[after.text.find(u"אבגד")].right, 133, 0.1);
  // The word grew by 6 to the left, so its neighbour's right edge goes from 112 to 106.
  EXPECT_NEAR(after.boxes[after.text.find(u"דד")].right, 106, 0.1) << "what is read behind it moves along";
}

// Browsers say what each bracket is when it is read, which is not how it looks.
TEST(PageText, BracketsInHebrewAreReadAsTheyLook) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 100 80 Td (DD ) Tj /Span<</ActualText(\\))>>BDC (\\() Tj EMC (CBA) Tj "
                       "/Span<</ActualText(\\()>>BDC (\\)) Tj EMC ( AB) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier/Encoding"
                       "<</Differences[65/uni05D0/uni05D1/uni05D2/uni05D3]>>>>>>"));
  // Read from the right, the first bracket is drawn as a closing one and labelled as an opening
  // one. The label is what counts, and it must not be mirrored a second time.
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(edited.page()).text), "בא (אבג) דד");
}

TEST(PageText, KeepsItsLinesAndLeavesOutHiddenLayers) {
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 10 Tf 10 80 Td (seen) Tj /OC /Off BDC ( hidden) Tj EMC 0 -12 Td (below it) Tj ET /OC /Off BDC /X Do EMC",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>/Properties<</Off 5 0 R>>/XObject<</X 6 0 R>>");
  // The catalog turns the layer off. It holds both the word beside "seen" and the form, so neither
  // may show up in the text.
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R]/D<</OFF[5 0 R]>>>>>>");
  pdf.Add("<</Type/OCG/Name(Off)>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]", "BT /F 10 Tf 10 20 Td (form) Tj ET");
  const EditedPage edited(pdf);
  const DKPageText text = vnkPageGetText(edited.page());
  EXPECT_EQ(istrtoUTF8(dkPageTextGetLines(text)), "seen\nbelow it");
  // The range counts characters of the text, where the line end is one space: 8 from place 2 are
  // "en", that space and "below".
  EXPECT_EQ(istrtoUTF8(dkPageTextGetLines(text, {2, 8})), "en\nbelow");
}

TEST(PageText, WordsThatALineEndPartsAreFound) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 10 80 Td (he con-) Tj 0 -12 Td (ducted a well-) Tj 0 -12 Td (known choir) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  const DKPageText text = vnkPageGetText(edited.page());
  // Gives the matches as they stand in the text, so the hyphen and the space at a line end show up
  // inside them.
  const auto found = [&](istrview wanted, bool words = true) {
    std::string places;
    for (const DKTextRange& range : dkPageTextFind(text, {istr(wanted), false, words}))
      places += istrtoUTF8(text.text.substr(range.first, range.length)) + ";";
    return places;
  };
  // The hyphen at a line end may be left out, as here, or belong to the word, as in "well-known",
  // or be searched for itself.
  EXPECT_EQ(found(u"conducted"), "con- ducted;");
  EXPECT_EQ(found(u"he conducted a"), "he con- ducted a;");
  EXPECT_EQ(found(u"well-known"), "well- known;");
  EXPECT_EQ(found(u"con-"), "con-;");
  EXPECT_EQ(found(u"c", false), "c;c;c;") << "each place once";
  EXPECT_EQ(found(u"conductor"), "");
  // Without boxes nothing tells that a line ends behind the hyphen, so it is not passed over.
  EXPECT_TRUE(dkPageTextFind({u"con- ducted", {}, {}, {}}, {u"conducted"}).empty()) << "a text that stands nowhere";
}

TEST(PageText, OnlyTextsOfAFormatAreFound) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 2 0 0 2 10 80 Tm 1 0 0 rg (word) Tj ET BT /F 10 Tf 10 60 Td 0 g (word) Tj ET "
                       "BT /G 12 Tf 10 40 Td (word) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/G<</Type/Font/Subtype/Type1/BaseFont"
                       "/ABCDEF+Times-Roman>>>>"));
  const DKPageText text = vnkPageGetText(edited.page());
  // The size is the one seen on the page: size 5 under a matrix that doubles it counts as 10, so
  // two texts match. Several wishes have to hold together, so 12 and red finds nothing. The texts
  // are filled and not outlined, so a line colour finds none, not even black.
  const struct {
    DKTextFormat format;
    std::size_t found;
  } cases[] = {{{}, 3},
               {{.size = 10}, 2},
               {{.fontKey = dkFontNameKey("Times-Roman")}, 1},
               {{.fill = DKRGB{1, 0, 0}}, 1},
               {{.size = 12, .fill = DKRGB{1, 0, 0}}, 0},
               {{.line = DKRGB{0, 0, 0}}, 0}};
  for (const auto& each : cases)
    EXPECT_EQ(dkPageTextFind(text, {u"word", false, false, false, each.format}).size(), each.found) << &each - cases;
  EXPECT_EQ(dkPageTextFind(text, {u"w??d", false, false, true, {.fill = DKRGB{1, 0, 0}}}).size(), 1u);
  // An empty wanted text gives whole runs of the format. The first two texts share the font and
  // make one run, although their colours differ.
  const std::vector<DKTextRange> runs = dkPageTextFind(text, {{}, false, false, false, {.fontKey = "helv*"}});
  ASSERT_EQ(runs.size(), 1u) << "without a text, as much as has the format";
  EXPECT_EQ(istrtoUTF8(text.text.substr(runs[0].first, runs[0].length)), "word word");
  // The key has to match as a whole; only a star, as in "helv*" above, lets its end stay open.
  EXPECT_TRUE(dkPageTextFind(text, {{}, false, false, false, {.fontKey = "times"}}).empty());
}
