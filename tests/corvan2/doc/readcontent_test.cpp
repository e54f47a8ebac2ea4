// What exports read of pages.
#include "corvan2/doc/content/readcontent.h"

#include <gtest/gtest.h>

#include "corvan2/doc/content/boxedtexts.h"
#include "corvan2/doc/content/contentlists.h"
#include "corvan2/doc/items/paratext.h"
#include "corvan2/page/basics/annots.h"
#include "dkd/form/dkthread.h"
#include "global/icharencode.h"
#include "global/vnkprogress.h"
#include "tests/corvan2/evenpage.h"
#include "tests/corvan2/readcontents.h"
#include "tests/visual/editedpage.h"

namespace {

// Reads with the default options but for layout, which is what tells the places of lines and
// words.
VNKContent read(const PdfBuilder& pdf, bool layout = false) {
  VNKReadOptions options;
  options.layout = layout;
  return readFile(pdf, options);
}

// rect is left, bottom, right and top, as PDF writes it, whereas the boxes given to C++ calls
// below begin with the top.
std::string linkTo(const std::string& rect, const std::string& uri) {
  return "<</Type/Annot/Subtype/Link/Rect[" + rect + "]/A<</S/URI/URI(" + uri + ")>>>>";
}

}  // namespace

TEST(ReadContent, LinesAreOneParagraphAndLinksLieOnTheirWords) {
  // By the widths of Helvetica the address begins at about 66 on the line at 68, so the first
  // rectangle, from 64, holds it and no earlier word; the other two lie on words at 10 and have
  // targets that are to be dropped.
  const VNKContent content = read(withAnnots(
      "BT /F 10 Tf 12 TL 10 80 Td (Words that go on in the next li-) Tj T* (ne, and visit www.example.org) Tj ET",
      linkTo("64 65 180 77", "www.example.org") + linkTo("10 65 30 77", "file://x://y") +
          linkTo("10 78 40 90", "javascript://a")));
  ASSERT_EQ(content.items.size(), 1U);
  EXPECT_EQ(textOf(content.items[0]), u"Words that go on in the next line, and visit www.example.org");
  const ParaInfo& para = std::get<ParaInfo>(content.items[0].what);
  ASSERT_EQ(content.links.size(), 1U) << "what isn't of the web leads nowhere";
  EXPECT_EQ(content.links[0].link.target, "http://www.example.org");
  // link is an index into content.links, so 0 is the link checked above.
  EXPECT_EQ(para.runs.back().link, 0);
  EXPECT_EQ(para.runs.back().text, u"www.example.org");
  EXPECT_EQ(content.styles[0].family, "Arial");
}

// Browsers name places a few points below the upper edge of a heading.
TEST(ReadContent, LinksToTheUpperHalfOfAHeadingLeadToIt) {
  // The heading has its baseline at 80 and its capitals reach to about 94, so the target height of
  // 90 goes through them; a search for the first text wholly below 90 would find the line at 60
  // instead.
  const VNKContent content = read(
      withAnnots("BT /F 20 Tf 10 80 Td (A heading) Tj /F 8 Tf 0 -20 Td (Some text that stands below, with a point.) Tj "
                 "0 -10 Td (And more of it, here.) Tj ET",
                 "<</Type/Annot/Subtype/Link/Rect[10 48 50 58]/Dest[3 0 R/XYZ 10 90 0]>>"));
  ASSERT_GE(content.items.size(), 2U);
  EXPECT_EQ(textOf(content.items[0]), u"A heading");
  EXPECT_EQ(content.items[0].targets.size(), 1U);
}

TEST(ReadContent, LayoutsTellWhereWordsStand) {
  const VNKContent content = read(PdfBuilder::Page("BT /F 10 Tf 10 80 Td (One two) Tj ET", kFonts), true);
  ASSERT_EQ(content.items.size(), 1U);
  const ParaInfo& para = std::get<ParaInfo>(content.items[0].what);
  ASSERT_EQ(para.lines.size(), 1U);
  ASSERT_EQ(para.lines[0].words.size(), 2U);
  EXPECT_NEAR(para.lines[0].start.x, 10, 0.01);
  EXPECT_NEAR(para.lines[0].start.y, 80, 0.01);
  // first and end count letters of the paragraph, with end behind the last one: the second word is
  // 4 to 7 in "One two".
  EXPECT_EQ(para.lines[0].words[1].first, 4U);
  EXPECT_EQ(para.lines[0].words[1].end, 7U);
  // left counts from the start of the line, not from the page: One and its blank are 7.78 + 5.56 +
  // 5.56 + 2.78 = 21.68 wide.
  EXPECT_NEAR(para.lines[0].words[1].left, 21.68, 0.05);  // by the widths of Helvetica
}

TEST(ReadContent, LayoutsFindTheirWordsWhereBlanksWereJoined) {
  VNKReadOptions options;
  options.layout = options.singleBlanks = true;
  const VNKContent content =
      readFile(PdfBuilder::Page("BT /F 10 Tf 10 80 Td (Test   the   last   word) Tj ET", kFonts), options);
  ASSERT_EQ(content.items.size(), 1U);
  const istr text = textOf(content.items[0]);
  EXPECT_EQ(text, u"Test the last word");
  const WordPlace& last = std::get<ParaInfo>(content.items[0].what).lines.at(0).words.back();
  // In the drawn text the word is 20 to 24, in the joined one of 18 letters it is 14 to 18; ranges
  // left as drawn would go beyond the end, and substr would throw.
  ASSERT_LE(last.end, text.size());
  EXPECT_EQ(text.substr(last.first, last.end - last.first), u"word");
}

TEST(ReadContent, LinesToWriteOnGoOnToTheirEnd) {
  const VNKContent content =
      read(PdfBuilder::Page("BT /F 5 Tf 10 80 Td (York, ____________ Bath, ____________) Tj ET", kFonts));
  ASSERT_EQ(content.items.size(), 1U);
  const ParaInfo& para = std::get<ParaInfo>(content.items[0].what);
  // Each run of underscores becomes one tab, and its sign goes to the leader of the tab stop, so
  // the letters no longer tell how long the line to write on is.
  EXPECT_EQ(textOf(content.items[0]), u"York, \t Bath, \t");
  ASSERT_TRUE(para.props.tabs && para.props.tabs->size() == 2);
  for (const DKTLTab& tab : *para.props.tabs) EXPECT_EQ(tab.leader, U'_');
}

TEST(ReadContent, LinesCanBeReadAsTheyStand) {
  const PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 10 Tf 12 TL 10 80 Td (1.  An item that goes on in the next li-) Tj T* (    ne) Tj T* (2.  Another) Tj ET",
      kFonts);
  // labels leaves 1. in the text and keepHyphens leaves li- unjoined; the second reading below
  // starts from fresh options, so neither has a part in it.
  VNKReadOptions options;
  options.layout = options.labels = options.keepHyphens = true;
  const VNKContent content = readFile(pdf, options);
  istr all;
  for (const DItem& item : content.items) {
    all += textOf(item) + u"|";
    for (const TextRun& run : std::get<ParaInfo>(item.what).runs)
      EXPECT_EQ(content.styles[static_cast<std::size_t>(run.style)].size, 10) << "labels look like their items";
  }
  EXPECT_NE(all.find(u"1."), istr::npos) << istrtoUTF8(all);
  EXPECT_NE(all.find(u"li-"), istr::npos) << istrtoUTF8(all);
  options = {};
  options.keepLines = true;
  const PdfBuilder lines = PdfBuilder::Page(
      "BT /F 10 Tf 12 TL 10 80 Td (Words that go on in the next line,) Tj T* (and end there) Tj ET", kFonts);
  // keepLines puts U+2028, the line separator, where the blank of a joined line would be.
  EXPECT_EQ(textOf(readFile(lines, options).items[0]), u"Words that go on in the next line,\u2028and end there");
}

TEST(ReadContent, LinesOfProgramTextKeepTheirIndents) {
  // Letters of Courier are 600 wide, thus 6 points at size 10, and a shift of 24 is four blanks.
  constexpr char kCourier[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>";
  const auto textIn = [&](const std::string& shown) {
    const VNKContent content = read(PdfBuilder::Page("BT /F 10 Tf 12 TL 10 80 Td " + shown + " ET", kCourier));
    // More or fewer items than one give a word that no expectation has, instead of reading past
    // the end.
    return content.items.size() == 1 ? istrtoUTF8(textOf(content.items[0])) : "parted";
  };
  // T* goes down from the shifted place, so the second and third line both begin at 34, the fourth
  // at 58, and -48 leads back to 10.
  EXPECT_EQ(textIn("(def mean\\(rows\\):) Tj T* 24 0 Td (total = 0) Tj T* (for row in rows:) Tj T* 24 0 Td "
                   "(total += row) Tj T* -48 0 Td (print\\(mean\\(rows\\)\\)) Tj"),
            istrtoUTF8(u"def mean(rows):\u2028    total = 0\u2028    for row in rows:\u2028        total += row\u2028"
                       u"print(mean(rows))"));
  EXPECT_EQ(textIn("(def one\\(\\):) Tj T* 24 0 Td (a = 1) Tj T* (return a) Tj"),
            istrtoUTF8(u"def one():\u2028    a = 1\u2028    return a"))
      << "the first line is the only one at the edge";
  // The numbers move to the right by thousandths of the size: 0.7 and 0.95 between letters and
  // even 1.92 before the comma are no blank, while 7.8 behind it is one.
  EXPECT_EQ(textIn("[(r)-70(o)-70(w)-70(s)-192(,)-780(n)-95(e)-95(x)-95(t)] TJ"), "rows, next")
      << "such letters are spread";
}

TEST(ReadContent, ProgramTextDoesNotEndAList) {
  // The paragraphs are made by hand, so the search for lists is tried without a page.
  VNKContent content;
  for (const char16_t* text : {u"1. Make it", u"make all", u"2. Try it", u"1999 was good", u"3. Ship it"}) {
    ParaInfo para;
    para.runs = {{text}};
    content.items.push_back({.what = para});
  }
  vnkContentFindLists(content);
  std::string labels;
  for (const DItem& item : content.items) labels += istrtoUTF8(std::get<ParaInfo>(item.what).label) + "|";
  // Paragraphs without a label add just a bar. The number and its blank have moved from the text
  // to the label, as "Try it" shows below.
  EXPECT_EQ(labels, "1.||2.||3.|");
  EXPECT_EQ(textOf(content.items[2]), u"Try it");
  EXPECT_TRUE(std::get<ParaInfo>(content.items[0].what).firstItem);
  // 3. carries on the list across the plain texts between, and so it doesn't begin one.
  EXPECT_FALSE(std::get<ParaInfo>(content.items[4].what).firstItem);
}

TEST(ReadContent, ItemsOfOneLineHangAsTheOneBeforeThem) {
  VNKContent content;
  // With a leading of 12, a box 24 high has two lines and one of 12 has a single line. An item of
  // one line can't show where its second line would begin, so (2) takes over the 28 of (1), while
  // (3) has two lines and keeps its own 0.
  for (const auto& [label, height, start] : {std::tuple{u"(1)", 24, 28}, {u"(2)", 12, 0}, {u"(3)", 24, 0}}) {
    ParaInfo para;
    para.runs = {{u"Words"}};
    para.label = label;
    para.props.list = DKTLList::Numbers;
    para.props.leading = 12;
    para.props.start = start;
    content.items.push_back({.box = {static_cast<double>(height), 0, 0, 100}, .what = para});
  }
  vnkContentFindLists(content);
  std::vector<double> starts;
  for (const DItem& item : content.items) starts.push_back(std::get<ParaInfo>(item.what).props.start);
  EXPECT_EQ(starts, (std::vector<double>{28, 28, 0})) << "the last one goes on below its label";
}

TEST(ReadContent, ItemsGoOnBelowTheirLabelWhereTheyDid) {
  // T* goes down 10, then indent shifts the second line; -indent and -14 lead back to the edge for
  // the next label, so the items begin at 88, 64 and 40.
  const auto startsIn = [](const std::string& indent) {
    std::string shown, starts;
    for (const char* label : {"\\(1\\)", "\\(2\\)", "\\(3\\)"})
      shown += "(" + std::string(label) + " Words of a contract that go on and on) Tj T* " + indent +
               " 0 Td (in the next line, where they come to an end) Tj -" + indent + " -14 Td ";
    const VNKContent content = read(PdfBuilder::Page("BT /F 8 Tf 10 TL 10 88 Td " + shown + "ET", kFonts));
    for (const DItem& item : content.items) {
      const ParaInfo& para = std::get<ParaInfo>(item.what);
      // start is rounded, since it comes from measured places and a small difference would change
      // the string.
      starts += istrtoUTF8(para.label) + " " + std::to_string(std::lround(para.props.start)) + "|";
    }
    return starts;
  };
  EXPECT_EQ(startsIn("0"), "(1) 0|(2) 0|(3) 0|");
  EXPECT_EQ(startsIn("12"), "(1) 12|(2) 12|(3) 12|");
}

TEST(ReadContent, ParagraphsSayWhatKindOfTextTheyAre) {
  const auto entitiesOf = [](const VNKContent& content) {
    std::string all;
    for (const DItem& item : content.items) all += std::get<ParaInfo>(item.what).entity + "|";
    return all;
  };
  const auto lines = [](int count) {
    std::string text;
    for (int i = 0; i < count; ++i) text += "(A line goes on and on) Tj T* ";
    return text;
  };
  VNKReadOptions options;
  options.articles = true;
  // Size 10 above size 4, a line that begins with "by", and eight lines of text behind it: these
  // become the three kinds once articles is set.
  EXPECT_EQ(
      entitiesOf(readFile(PdfBuilder::Page("BT 5 TL /F 10 Tf 10 86 Td (Headline) Tj /F 4 Tf 0 -8 Td (by Jane Doe) Tj "
                                           "0 -10 Td " +
                                               lines(8) + "ET",
                                           kFonts),
                          options)),
      "Headline|Byline|Text|");

  // Here the kinds come from tags: the marks 0 and 1 in the page are looked up in the ParentTree
  // under the StructParents number 0 of the page, whose list holds object 6, a Quote, for mark 0
  // and object 7, a P, for mark 1.
  PdfBuilder pdf = PdfBuilder::Page(
      "/Quote<</MCID 0>>BDC BT /F 10 Tf 10 80 Td (Said) Tj ET EMC /P<</MCID 1>>BDC BT /F 10 Tf 10 40 Td (Told) Tj ET "
      "EMC",
      kFonts);
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/StructTreeRoot 5 0 R>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/StructParents 0/Resources<<" + kFonts + ">>>>");
  // Objects get their numbers in the order in which they are added, and the references count on 5
  // for the tree and on 6 and 7 for its elements.
  pdf.Add("<</Type/StructTreeRoot/K[6 0 R 7 0 R]/ParentTree<</Nums[0[6 0 R 7 0 R]]>>>>");
  pdf.Add("<</Type/StructElem/S/Quote/P 5 0 R/Pg 3 0 R/K 0>>");
  pdf.Add("<</Type/StructElem/S/P/P 5 0 R/Pg 3 0 R/K 1>>");
  EXPECT_EQ(entitiesOf(read(pdf)), "Quote|Text|");
}

TEST(ReadContent, LinesThatLeaveThePageKeepTheirPlaceInLayouts) {
  // The first text starts at 180 and runs over the edge but keeps its words; the second would
  // start at 220, beyond the page, and gives no item.
  const VNKContent content = read(
      PdfBuilder::Page("BT /F 10 Tf 180 80 Td (This goes on beyond the edge) Tj 40 -40 Td (Gone) Tj ET", kFonts), true);
  ASSERT_EQ(content.items.size(), 1U);
  EXPECT_EQ(textOf(content.items[0]), u"This goes on beyond the edge");
}

// As on pages that a program turned upside down, and then its letters.
TEST(ReadContent, WordsOfASizeBelowZeroGoForward) {
  // A size below zero draws the letters upside down and to the left from 190. Rotate 180 then
  // turns 190, 20 into 10, 80 on a page of 200 by 100, where the words go to the right again.
  PdfBuilder pdf = PdfBuilder::Page("BT /F -10 Tf 1 0 0 1 190 20 Tm (One two three) Tj ET", kFonts);
  pdf.Replace(
      3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Rotate 180/MediaBox[0 0 200 100]/Resources<<" + kFonts + ">>>>");
  const VNKContent content = read(pdf, true);
  const LinePlace& line = std::get<ParaInfo>(content.items.at(0).what).lines.at(0);
  EXPECT_NEAR(line.start.x, 10, 0.1);
  ASSERT_EQ(line.words.size(), 3U);
  // Places within a line begin at 0, so -1 lets the first word pass; each later word must begin
  // behind the end of the one before.
  for (std::size_t i = 0; i < 3; ++i) EXPECT_GT(line.words[i].left, i == 0 ? -1 : line.words[i - 1].right);
}

TEST(ReadContent, ArrowsOfTeXStayInThePictureAndTextKeepsItsPlace) {
  const std::string fonts =
      "/Font<</F <</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"
      "/L <</Type/Font/Subtype/Type1/BaseFont/ABCDEF+LINE10>>>>";
  const VNKContent content =
      read(PdfBuilder::Page("BT /L 10 Tf 10 80 Td (P) Tj /F 10 Tf 12 0 Td (there) Tj ET", fonts), true);
  ASSERT_EQ(content.items.size(), 1U);
  EXPECT_NE(textOf(content.items[0]).find(u"there"), istr::npos);
  EXPECT_EQ(textOf(content.items[0]).find(u"P"), istr::npos);
  // start and left are added because the first word may stand away from the start of its line;
  // their sum has to be the 22 where the word was drawn, and the start itself may not fall back to
  // the sign at 10.
  const LinePlace& line = std::get<ParaInfo>(content.items[0].what).lines.at(0);
  EXPECT_NEAR(line.start.x + line.words.at(0).left, 22, 0.1);
  EXPECT_GT(line.start.x, 15);
}

TEST(ReadContent, PartsOfBracketsStayInThePicture) {
  const std::string fonts =
      "/Font<</F <</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/S <</Type/Font/Subtype/Type1/BaseFont/Symbol>>>>";
  // Octal 354 and 355 are pieces of a large brace in Symbol, drawn one above the other; the second
  // shares the height 70 with the word at 90.
  const VNKContent content = read(
      PdfBuilder::Page("BT /S 10 Tf 10 80 Td (\\354) Tj 0 -10 Td (\\355) Tj /F 10 Tf 80 0 Td (there) Tj ET", fonts),
      true);
  ASSERT_EQ(content.items.size(), 1U);
  EXPECT_EQ(textOf(content.items[0]), u"there");
}

TEST(ReadContent, TwoBlanksThatBecomeOneMoveNoWord) {
  VNKReadOptions options;
  options.layout = options.singleBlanks = true;
  const VNKContent content =
      readFile(PdfBuilder::Page("BT /F 10 Tf 12 TL 10 80 Td (One.  Two and) Tj T* (three) Tj ET", kFonts), options);
  const ParaInfo& para = std::get<ParaInfo>(content.items.at(0).what);
  // Joined, Two is 5 to 8 of the paragraph; counted with both blanks it would be 6 to 9, and the
  // cut would give "wo" and a blank.
  istr words;
  for (const LinePlace& line : para.lines)
    for (const WordPlace& word : line.words)
      words += textOf(content.items[0]).substr(word.first, word.end - word.first) + u"|";
  EXPECT_EQ(words, u"One.|Two|and|three|");
}

TEST(ReadContent, PicturesStandBetweenTheirTexts) {
  // The image covers 20 to 120 and 30 to 70, so the label at 50, 48 lies in it and is part of the
  // picture, which leaves three items.
  const VNKContent content =
      read(PdfBuilder::Page("BT /F 10 Tf 10 85 Td (Some words stand above.) Tj ET "
                            "q 100 0 0 40 20 30 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q "
                            "BT /F 8 Tf 50 48 Td (label) Tj ET BT /F 10 Tf 10 10 Td (Others go on below.) Tj ET",
                            kFonts));
  ASSERT_EQ(content.items.size(), 3);
  ASSERT_TRUE(std::holds_alternative<PictureInfo>(content.items[1].what));
  EXPECT_NEAR(content.items[1].box.width(), 100, 1);
  EXPECT_NEAR(content.items[1].box.height(), 40, 1);
}

TEST(ReadContent, PicturesBesideEachOtherAreReadFromLeftToRight) {
  std::string images;
  // The images are drawn row by row, upper row first, so object i of the page has to be item i;
  // reading down the columns would give 0, 3, 1 and so on.
  for (const char* place : {"10 120", "80 120", "150 120", "10 20", "80 20", "150 20"})
    images += std::string("q 40 0 0 40 ") + place + " cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q ";
  const VNKContent content = readPages({images});
  ASSERT_EQ(content.items.size(), 6U);
  for (int i = 0; i < 6; ++i) EXPECT_EQ(std::get<PictureInfo>(content.items[i].what).object, i);
}

// Their lines touch both, so all of it is read as one text.
TEST(ReadContent, FiguresInTheFrameOfTheirCaptionArePictures) {
  // The frame covers 50 to 170 in height and the image 64 to 168, and the caption stands at 54
  // between the lower edges of both.
  const VNKContent content = readPages(
      {"BT /F 9 Tf 20 180 Td (As one can see in Figure 3:) Tj ET 1 w 30 50 240 120 re S "
       "q 236 0 0 104 32 64 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q BT /F 9 Tf 60 54 Td (Figure 3: What one sees) Tj "
       "ET"});
  ASSERT_EQ(content.items.size(), 3U);
  EXPECT_TRUE(std::holds_alternative<PictureInfo>(content.items[1].what));
}

TEST(ReadContent, BoxesToTickStayBesideTheirWords) {
  // Words and boxes are drawn as two separate strings over the same line; the second Tm goes back
  // to x = 0, so the order of drawing is no help in reading.
  const VNKContent content = read(PdfBuilder::Page(
      "BT /F 10 Tf 10 80 Td [(Steel)-1100(Wood)-1100(Glass)] TJ /S 10 Tf 1 0 0 1 0 80 Tm [(n)-2260(n)-2830(n)] TJ ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/S<</Type/Font/Subtype/Type1/BaseFont/"
      "ZapfDingbats>>>>"));
  ASSERT_EQ(content.items.size(), 1U);
  const istr text = textOf(content.items[0]);
  // The search starts at 2 to pass the box before Steel, so the box it finds is the one that must
  // stand before Wood.
  EXPECT_LT(text.find(u"Steel"), text.find(u'\u25A0', 2));
  EXPECT_LT(text.find(u'\u25A0', 2), text.find(u"Wood"));
}

// The white between them is no more than between lines.
TEST(ReadContent, ALogoStandsAboveTheTitleBelowIt) {
  // The image ends at 146 and the capitals of the title reach up to about 144, which leaves 2
  // points between them.
  const VNKContent content = readPages(
      {"q 120 0 0 50 170 146 cm BI /W 1/H 1/BPC 8/CS/G ID a EI Q BT /F 14 Tf 90 134 Td (The Next Plan) Tj /F 10 Tf -70 "
       "-40 Td (This is what all of us are going to do in the coming weeks,) Tj 0 -12 Td (and after that we go on as "
       "we did before.) Tj ET"});
  ASSERT_FALSE(content.items.empty());
  EXPECT_TRUE(std::holds_alternative<PictureInfo>(content.items[0].what));
}

TEST(ReadContent, ScansBetweenPagesOfTextArePictures) {
  const std::string scan = "q 200 0 0 100 0 0 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q";
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 85 Td (See the findings.) Tj ET", kFonts);
  // MediaBox stands in the page tree, from which both pages inherit it; the image of 200 by 100
  // thus fills the second one to its edges.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R>>");
  pdf.Add("<</Length " + std::to_string(scan.size()) + ">>stream\n" + scan + "\nendstream");
  const EditedPage edited(pdf);
  // Hides the helper of the same name within this test, as numbers of pages are wanted here: one
  // document is read with and without its page of text, and both times one scan is counted.
  const auto readPages = [&](const std::vector<int>& pages) {
    VNKProgress progress;
    VNKContent content;
    EXPECT_EQ(vnkDocReadContent(edited.doc(), pages, {}, progress, content), 0);
    EXPECT_EQ(content.scans, 1);
    return content;
  };
  const VNKContent both = readPages({0, 1});
  ASSERT_EQ(both.items.size(), 2U);
  EXPECT_TRUE(std::holds_alternative<PictureInfo>(both.items[1].what));
  EXPECT_EQ(both.items[1].page, 1);
  // Nothing is read, yet scans is 1, so a caller can tell a scan from an empty page.
  EXPECT_TRUE(readPages({1}).items.empty()) << "by themselves they want to be recognised";
}

TEST(ReadContent, ImagesAreKnownByThemselvesUnlessSomethingLiesOnThem) {
  // -2 stands for no picture at all, so it can't be mistaken for -1, which is a picture that isn't
  // a single object of the page.
  const auto objectOf = [](const std::string& behind) {
    const VNKContent content = read(PdfBuilder::Page(
        "q 100 0 0 40 20 40 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q BT /F 10 Tf 10 10 Td (Others go on.) Tj ET " +
            behind,
        kFonts));
    const auto picture =
        std::ranges::find_if(content.items, [](auto& item) { return std::holds_alternative<PictureInfo>(item.what); });
    return picture == content.items.end() ? -2 : std::get<PictureInfo>(picture->what).object;
  };
  EXPECT_EQ(objectOf(""), 0);
  EXPECT_EQ(objectOf("BT /F 8 Tf 50 58 Td (label) Tj ET"), -1);
}

TEST(ReadContent, TextInAZoneBoxIsReadTogether) {
  constexpr const char* kWords[] = {"and goes on with more", "of which all lines have", "some that fill their width",
                                    "so that nobody takes it"};
  std::string columns;
  for (int line = 0; line < 8; ++line) {
    const std::string y = std::to_string(90 - 8 * line), number = std::to_string(line) + " " + kWords[line % 4];
    columns += "BT /F 6 Tf 10 " + y + " Td (left " + number + ") Tj 95 0 Td (right " + number + ") Tj ET ";
  }
  PdfBuilder pdf = PdfBuilder::Page(columns, kFonts);
  // #20 is a blank in a PDF name; the marker is a link annotation whose action has a name of its
  // own.
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + kFonts +
                     ">>/Annots[<</Type/Annot/Subtype/Link/Rect[5 72 195 98]/A<</S/Velno#20Zone#20Box>>>>]>>");
  istr text;
  for (const DItem& item : read(pdf).items) text += textOf(item) + u' ';
  const auto place = [&text](istrview words) { return text.find(words); };
  ASSERT_NE(place(u"right 2"), istr::npos);
  EXPECT_LT(place(u"right 2"), place(u"left 3")) << "all in the box comes first";
  // Below the box the columns are read one after the other, the left one down to its end first.
  EXPECT_LT(place(u"left 7"), place(u"right 3"));
}

TEST(ReadContent, ColumnsAreReadByHeightWhereThatIsWanted) {
  // The right column begins at 90 and the left one at 82, so the first item shows whether height
  // or side came first.
  std::string columns = "BT /F 6 Tf 105 90 Td (right column begins higher up) Tj ET ";
  for (int line = 1; line < 8; ++line) {
    const std::string y = std::to_string(90 - 8 * line), number = std::to_string(line);
    columns += "BT /F 6 Tf 10 " + y + " Td (left column with its line " + number +
               ") Tj 95 0 Td (right column and line " + number + ") Tj ET ";
  }
  VNKReadOptions options;
  for (const bool byHeight : {false, true}) {
    options.byHeight = byHeight;
    const VNKContent content = readFile(PdfBuilder::Page(columns, kFonts), options);
    ASSERT_EQ(content.items.size(), 2U);
    EXPECT_EQ(textOf(content.items[0]).starts_with(u"right"), byHeight);
  }
}

TEST(ReadContent, NumberedTextsAreReadInTheirOrder) {
  std::string page;
  for (const auto& [x, word] : {std::pair(10, "Left"), {110, "Right"}}) {
    page += "BT /F 5 Tf 6 TL " + std::to_string(x) + " 85 Td ";
    for (int i = 0; i < 5; ++i) page += "(" + std::string(word) + " words that go on and on) Tj T* ";
    page += "ET ";
  }
  PdfBuilder pdf = withAnnots(page, "5 0 R 6 0 R");
  // Flags holds the number of the box: 2 on the left and 1 on the right, so the right column is
  // read first. The boxes are added as objects 5 and 6, as the page refers to them.
  for (const char* box : {"/Rect[5 50 95 92]/A<</Flags 2", "/Rect[105 50 195 92]/A<</Flags 1"})
    pdf.Add("<</Type/Annot/Subtype/Link" + std::string(box) + "/S/Velno#20Order#20Box>>>>");
  const VNKContent content = readFile(pdf);
  ASSERT_FALSE(content.items.empty());
  EXPECT_TRUE(textOf(content.items[0]).starts_with(u"Right words"));
}

TEST(ReadContent, ArticlesGoOnWhereTheDocumentSaysSo) {
  std::string places;
  // Lines are 9 apart. The first word names the article, by which the order is told later, and
  // "here." ends its last line.
  const auto add = [&places](int x, int y, int lines, const std::string& name) {
    for (int line = 0; line < lines; ++line)
      places += "BT /F 8 Tf " + std::to_string(x) + " " + std::to_string(y - 9 * line) + " Td (" +
                (line + 1 < lines ? name + " text goes on until it ends" : "here.") + ") Tj ET ";
  };
  // The first article goes down to 185 - 45 = 140 and the last from 75 to 39, so the boxes of the
  // beads below, given as top, left, bottom and right, hold just these two.
  add(10, 185, 6, "first");
  add(10, 100, 8, "second");
  add(160, 185, 9, "third");
  add(160, 75, 5, "last");
  const EditedPage edited(pagesOf({places}));
  const auto order = [&] {
    VNKProgress progress;
    VNKContent content;
    EXPECT_EQ(vnkDocReadContent(edited.doc(), {0}, {}, progress, content), 0);
    istr names;
    // Cuts each text behind its first blank; without a blank, npos + 1 is 0 and nothing is added.
    for (const DItem& item : content.items) names += textOf(item).substr(0, textOf(item).find(u' ') + 1);
    return istrtoUTF8(names);
  };
  EXPECT_EQ(order(), "first second third last ");
  // The first bead is put in without one to follow, and the second is given thread 0 of the
  // document and that bead, so the thread leads from the first article to the last, and the two
  // between them have to wait.
  const DKDict* bead = dkThreadInsertBead(nullptr, edited.page(), {195, 5, 140, 145});
  dkThreadInsertBead(dkDocGetThread(edited.doc(), 0), edited.page(), {85, 155, 30, 295}, bead);
  EXPECT_EQ(order(), "first last second third ");
}

TEST(ReadContent, PicturesLeaveTextToThoseWhoEditIt) {
  // A frame that is there for its words, and more of them beside it.
  const VNKContent framed =
      read(PdfBuilder::Page("10 38 60 28 re S BT /F 8 Tf 14 56 Td (Please read) Tj "
                            "0 -9 Td (all this first) Tj 62 0 Td (Thanks) Tj ET",
                            kFonts));
  for (const DItem& item : framed.items) EXPECT_TRUE(std::holds_alternative<ParaInfo>(item.what));
  // A loop over no items would pass, so there has to be one.
  EXPECT_FALSE(framed.items.empty());
  // A title beside an image.
  const VNKContent beside =
      read(PdfBuilder::Page("q 30 0 0 40 10 40 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q "
                            "BT /F 8 Tf 60 60 Td (A title) Tj ET BT /F 8 Tf 10 10 Td (Others go on below.) Tj ET",
                            kFonts));
  ASSERT_EQ(beside.items.size(), 3U);
  const auto isTitle = [](const DItem& item) {
    return std::holds_alternative<ParaInfo>(item.what) && textOf(item) == u"A title";
  };
  const auto isImage = [](const DItem& item) {
    return std::holds_alternative<PictureInfo>(item.what) && std::abs(item.box.width() - 30) < 1;
  };
  // Counting tells that the title was neither lost in the picture nor read twice.
  EXPECT_EQ(std::ranges::count_if(beside.items, isTitle), 1);
  EXPECT_EQ(std::ranges::count_if(beside.items, isImage), 1);
}

TEST(ReadContent, TablesHaveTheirTextsInCells) {
  // The box is 100 by 40 from 10, 40 and is cut at 62; the upright line at 70 goes up to 62 and no
  // further, so the upper row is one cell over both columns.
  const VNKContent content = read(PdfBuilder::Page(
      "BT /F 6 Tf 10 90 Td (Above it) Tj 4 -18 Td (Head) Tj 0 -20 Td (A cell of many) Tj 0 -7 Td (words) Tj "
      "75 7 Td (12.50) Tj -79 -33 Td (Below it) Tj ET 10 40 100 40 re 10 62 m 110 62 l 70 40 m 70 62 l S",
      kFonts));
  ASSERT_EQ(content.items.size(), 3U);
  EXPECT_EQ(textOf(content.items[0]), u"Above it");
  EXPECT_EQ(textOf(content.items[2]), u"Below it");
  const VNKTable& table = std::get<VNKTable>(content.items[1].what);
  ASSERT_EQ(table.rows.size(), 2U);
  ASSERT_EQ(table.rows[0].size(), 1U);
  EXPECT_EQ(table.rows[0][0].columnSpan, 2);
  ASSERT_EQ(table.rows[1].size(), 2U);
  EXPECT_EQ(textOf(table.rows[1][0].items.at(0)), u"A cell of many words");
  EXPECT_EQ(textOf(table.rows[1][1].items.at(0)), u"12.50");
  EXPECT_EQ(std::get<ParaInfo>(table.rows[1][1].items[0].what).props.start, 0) << "it counts from its cell";
}

TEST(ReadContent, AMarkedTableIsReadWithoutTheTextAroundIt) {
  // No lines are drawn, so the table is known by its mark: from 40 to 80 it holds the rows at 72
  // and 52, not the texts at 90 and 26.
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 6 Tf 10 90 Td (Above it) Tj 4 -18 Td (Tea) Tj 0 -20 Td (Cups) Tj 75 0 Td (12.50) Tj 0 20 Td (3.00) Tj "
      "-79 -46 Td (Below it) Tj ET",
      kFonts));
  VNKAnnotSetup box;
  box.kind = VNKAnnotKind::Table;
  VNKReadOptions options;
  options.table = vnkAnnotCreate(edited.page(), {80, 5, 40, 120}, box);
  ASSERT_TRUE(options.table);
  VNKProgress progress;
  VNKContent content;
  ASSERT_EQ(vnkDocReadContent(edited.doc(), {0}, options, progress, content), 0);
  ASSERT_EQ(content.items.size(), 1U);
  EXPECT_EQ(std::get<VNKTable>(content.items[0].what).rows.size(), 2U);
}

TEST(ReadContent, LinesOfAddressesAndVersesAreOneParagraphWhereThatIsWanted) {
  const std::string address =
      "BT /F 8 Tf 10 TL 20 185 Td (Anna Berg) Tj T* (Northwind Cycles Ltd) Tj T* (12 Mill Lane) Tj ET ";
  const std::string verses =
      "BT /F 8 Tf 10 TL 20 130 Td (The light was gone and in the lane) Tj T* (A dog went by without a sound) Tj T* "
      "(And I could hear the evening train) Tj T* (That took my friends to other ground) Tj 0 -18 Td (For there was "
      "nobody who knew) Tj T* (That it would never come again) Tj T* (So I went home as people do) Tj T* (And closed "
      "the window for the rain) Tj ET";
  EXPECT_EQ(readPages({address}).items.size(), 3U);
  EXPECT_EQ(readPages({verses}).items.size(), 8U) << "they are no running text, though they end at one edge";
  // Lines are 10 apart, but 18 lie between the fourth and the fifth verse; there a new paragraph
  // begins though shortLines joins the others, so 11 lines give 3 items.
  VNKReadOptions options;
  options.shortLines = true;
  const VNKContent content = readPages({address + verses}, options);
  ASSERT_EQ(content.items.size(), 3U);
  EXPECT_EQ(textOf(content.items[0]), u"Anna Berg\u2028Northwind Cycles Ltd\u202812 Mill Lane");
  EXPECT_TRUE(textOf(content.items[2]).starts_with(u"For there was nobody who knew\u2028That it"));
}

TEST(ReadContent, BulletsStayInTheirCells) {
  // Octal 267 is 183, the bullet of the encoding below. It stands by itself in the first cell, so
  // it is the text of that cell and no label for the letter beside it.
  const VNKContent content = read(PdfBuilder::Page(
      "BT /F 6 Tf 14 82 Td (\\267) Tj 20 0 Td (a) Tj 20 0 Td (b) Tj -40 -10 Td (c) Tj 20 0 Td (d) Tj 20 0 Td (e) Tj ET "
      "10 70 60 20 re 10 80 m 70 80 l 30 70 m 30 90 l 50 70 m 50 90 l S",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[183/bullet]>>>>>>"));
  ASSERT_EQ(content.items.size(), 1U);
  std::string all;
  for (const auto& row : std::get<VNKTable>(content.items[0].what).rows)
    for (const VNKTableCell& cell : row) all += istrtoUTF8(textOf(cell.items.at(0))) + "|";
  EXPECT_EQ(all, "\u2022|a|b|c|d|e|");
}

TEST(ReadContent, PicturesStayInTheirCells) {
  // The image covers 20 to 80 and 60 to 85, the upper left cell 10 to 100 and 50 to 90; the
  // caption at 53 stands below the image and so is read behind it.
  const VNKContent content = read(PdfBuilder::Page(
      "10 10 180 80 re 10 50 m 190 50 l 100 10 m 100 90 l S q 60 0 0 25 20 60 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q "
      "BT /F 6 Tf 14 53 Td (Its caption) Tj 90 24 Td (Beside it) Tj -90 -47 Td (Below) Tj 90 0 Td (The last) Tj ET",
      kFonts));
  ASSERT_EQ(content.items.size(), 1U);
  const auto& rows = std::get<VNKTable>(content.items[0].what).rows;
  ASSERT_EQ(rows.size(), 2U);
  ASSERT_EQ(rows[0][0].items.size(), 2U);
  ASSERT_TRUE(std::holds_alternative<PictureInfo>(rows[0][0].items[0].what));
  EXPECT_NEAR(rows[0][0].items[0].box.width(), 60, 1);
  EXPECT_EQ(textOf(rows[0][0].items[1]), u"Its caption");
  EXPECT_EQ(rows[0][1].items.size(), 1U);
}

TEST(ReadContent, SignsOfWordPerfectAreBullets) {
  // The encoding calls the sign an exclamation mark, so it takes the name of the font to tell that
  // it is a bullet; ABCDEF+ is the prefix of a subset.
  const std::string fonts =
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"
      "/S<</Type/Font/Subtype/TrueType/BaseFont/ABCDEF+WPTypographicSymbols/Encoding/WinAnsiEncoding>>>>";
  const VNKContent content =
      read(PdfBuilder::Page("BT /S 10 Tf 10 80 Td (!) Tj /F 10 Tf 18 0 Td (One of them) Tj "
                            "/S 10 Tf -18 -12 Td (!) Tj /F 10 Tf 18 0 Td (Another one) Tj ET",
                            fonts));
  ASSERT_EQ(content.items.size(), 2U);
  EXPECT_EQ(std::get<ParaInfo>(content.items[0].what).label, u"•");
  EXPECT_EQ(textOf(content.items[1]), u"Another one");
}

TEST(ReadContent, FormulasAreDrawnAlsoWhereTheyStandCloseToTheText) {
  // The formula keeps the line distance of the text, from 80 to 70, so no white parts it from the
  // line above; what sets it apart are the font CMMI10 and the bar at 68 between a + b and c + d.
  const PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 8 Tf 10 TL 10 90 Td (Some words stand above, and say what the) Tj T* (next line is about, which has a "
      "bar:) Tj "
      "/M 8 Tf 60 -10 Td (a + b) Tj 3 -8 Td (c + d) Tj /F 8 Tf -63 -10 Td (Some words stand below, and say what the) "
      "Tj T* "
      "(last line was about, which had a bar.) Tj ET 70 68 20 .4 re f",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/M<</Type/Font/Subtype/Type1/BaseFont/CMMI10>>>>");
  std::string kinds;
  for (const DItem& item : read(pdf).items) {
    const auto* picture = std::get_if<PictureInfo>(&item.what);
    // 16 letters are "Some words stand", enough to tell a paragraph, while a picture is spelled
    // with its words in reading order, upper line first.
    kinds += picture ? "picture: " + istrtoUTF8(picture->words) + "|" : istrtoUTF8(textOf(item)).substr(0, 16) + "|";
  }
  EXPECT_EQ(kinds, "Some words stand|picture: a + b c + d|Some words stand|");
}

TEST(ReadContent, TheLimitsOfASumAreDrawnWithTheirFormula) {
  // The sum stands at 56, its limits n and k = m of size 5 at 65.5 and 48; three items mean that
  // both limits went into the one picture.
  const VNKContent content = read(PdfBuilder::Page(
      "BT /F 8 Tf 10 90 Td (Some words stand above, and say what the next) Tj 0 -10 Td (line is about, which has a "
      "sum:) Tj /M 8 Tf 40 -24 Td (h = a + b + c + d) Tj /M 5 Tf 20 9.5 Td (n) Tj 0 -17.5 Td (k = m) Tj "
      "/F 8 Tf -60 -18 Td (Some words stand below, and say what the last) Tj 0 -10 Td (line was about.) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/M<</Type/Font/Subtype/Type1/BaseFont/CMMI10>>>>"));
  ASSERT_EQ(content.items.size(), 3U);
  EXPECT_TRUE(std::holds_alternative<PictureInfo>(content.items[1].what));
}

TEST(ReadContent, FractionsAreDrawnAlsoAtTheEdgeOfTheirColumn) {
  // The formula begins at 10 like the text, so no indent sets it apart; the parts of its fractions
  // stand 5 above and below the line at 63, with bars at 65 that begin at 49 and 79.
  const VNKContent content = read(PdfBuilder::Page(
      "BT /F 8 Tf 10 90 Td (Some words stand above, and say what the) Tj 0 -10 Td (next line is about:) Tj /M 8 Tf 0 "
      "-17 Td (a +) Tj /F 8 Tf 40 5 Td (1.5) Tj 0 -10 Td (2.5) Tj /M 8 Tf 18 5 Td (+) Tj /F 8 Tf 12 5 Td (3.5) Tj 0 "
      "-10 "
      "Td (4.5) Tj -70 -14 Td (Some words stand below, and say what the last) Tj 0 -10 Td (line was about.) Tj ET 49 "
      "65 "
      "14 .4 re f 79 65 14 .4 re f",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/M<</Type/Font/Subtype/Type1/BaseFont/CMMI10>>>>"));
  ASSERT_EQ(content.items.size(), 3U);
  EXPECT_TRUE(std::holds_alternative<PictureInfo>(content.items[1].what));
}

TEST(ReadContent, WhatStandsBetweenTheLinesOfAFractionIsDrawnWithIt) {
  // lim is set in Helvetica at 62, between a + b at 67.4 and c + d at 56.4. Two items mean that it
  // didn't become a line of text of its own.
  const PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 8 Tf 10 90 Td (Some words stand above, and say what the next line) Tj 0 -10 Td (is about, which has a "
      "bar:) Tj 30 -18 Td (\\(a\\) lim) Tj /M 8 Tf 34 5.4 Td (a + b) Tj 0 -11 Td (c + d) Tj ET 73 63 20 .4 re f",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/M<</Type/Font/Subtype/Type1/BaseFont/CMMI10>>>>");
  const VNKContent content = read(pdf);
  ASSERT_EQ(content.items.size(), 2U);
  const auto* picture = std::get_if<PictureInfo>(&content.items[1].what);
  ASSERT_TRUE(picture);
  EXPECT_NE(picture->words.find(u"lim"), istr::npos);
}

// They were taken for a formula: numbers, bars and a line.
TEST(ReadContent, PhoneNumbersBesideAnAddressAreText) {
  const VNKContent content = read(PdfBuilder::Page(
      "BT /F 5 Tf 10 80 Td (Ada | Way 1 | Town) Tj 110 3 Td (Phone: +41 00 000 00) Tj 0 -6 Td (Fax: +41 00 000 00) Tj "
      "-110 -6 Td (Ben 2) Tj ET 10 78 50 .4 re f",
      kFonts));
  for (const DItem& item : content.items) EXPECT_FALSE(std::holds_alternative<PictureInfo>(item.what));
}

TEST(ReadContent, ItemsInCellsKeepTheirLabels) {
  // Nine texts in three columns and three rows, without lines between them; the expected strings
  // have the bullet in the text itself and not in the label of the paragraph.
  std::string rows;
  for (int i = 0; i < 3; ++i) {
    const std::string y = std::to_string(80 - 16 * i);
    for (const char* x : {"10", "80", "150"})
      rows += std::string("BT /F 8 Tf ") + x + " " + y + " Td (\\267 Word " + std::to_string(i) + ") Tj ET ";
  }
  std::string cells;
  // The loop goes over a member of what read returns by value; binding it keeps the whole content
  // alive until the loop ends.
  for (const DItem& item : read(PdfBuilder::Page(rows, kFonts)).items)
    if (const auto* table = std::get_if<VNKTable>(&item.what))
      for (const auto& row : table->rows)
        for (const VNKTableCell& cell : row)
          for (const DItem& each : cell.items) cells += istrtoUTF8(textOf(each)) + "|";
  EXPECT_EQ(cells,
            "\u2022 Word 0|\u2022 Word 0|\u2022 Word 0|\u2022 Word 1|\u2022 Word 1|\u2022 Word 1|\u2022 Word 2|\u2022 "
            "Word 2|\u2022 Word 2|");
}

TEST(ReadContent, NamesAndFiguresStayOnTheirLinesWithinACell) {
  // The upright line at 100 ends at 80, so the head has two cells and the row below is a single
  // one, in which Net and 12.50 share a height and are joined by a tab.
  const VNKContent content = read(PdfBuilder::Page(
      "10 96 m 190 96 l 10 80 m 190 80 l 10 20 m 190 20 l 10 20 m 10 96 l 100 80 m 100 96 l 190 20 m 190 96 l S "
      "BT /F 8 Tf 14 85 Td (What) Tj 100 0 Td (How much) Tj -20 -20 Td (Net) Tj 0 -14 Td (Tax) Tj 60 14 Td (12.50) Tj "
      "0 -14 Td (2.50) Tj ET",
      kFonts));
  std::string cells;
  for (const DItem& item : content.items)
    if (const auto* table = std::get_if<VNKTable>(&item.what))
      for (const DItem& each : table->rows.back().front().items) cells += istrtoUTF8(textOf(each)) + "|";
  EXPECT_EQ(cells, "Net\t12.50|Tax\t2.50|");
}

TEST(ReadContent, NotesInFramesAreTextWithTheirSign) {
  // The frame covers 5.5 to 75.5 in height and holds an image of 20 by 20, the word Tip at 62 and
  // a sentence at 22 to the right of the image; the frame itself isn't an item.
  const PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 8 Tf 20 88 Td (Some words stand above this frame.) Tj ET 20.5 5.5 170 70 re S "
      "q 20 0 0 20 30 15 cm BI /W 1 /H 1 /BPC 8 /CS /G ID x EI Q "
      "BT /F 8 Tf 30 62 Td (Tip) Tj /F 6 Tf 40 -40 Td (This is the sentence that explains it.) Tj ET",
      kFonts);
  std::string kinds;
  for (const DItem& item : read(pdf).items)
    kinds += std::holds_alternative<PictureInfo>(item.what) ? "picture|" : istrtoUTF8(textOf(item)) + "|";
  EXPECT_EQ(kinds, "Some words stand above this frame.|Tip|picture|This is the sentence that explains it.|");
}

TEST(ReadContent, RemarksStayBesideTheirProgramText) {
  // Code and remarks are drawn one block after the other; 120 30 Td goes back up three lines of
  // 10, so the lines pair by height and a tab stands between the two.
  EXPECT_EQ(
      textsOf({"BT /C 8 Tf 10 TL 10 180 Td (load a) Tj T* (add a, b) Tj T* (store a) Tj T* (jump) Tj "
               "120 30 Td (// takes the first one) Tj T* (// and the second) Tj T* (// keeps it) Tj T* (// goes on) "
               "Tj ET"}),
      "load a\t// takes the first one\u2028add a, b\t// and the second\u2028store a\t// keeps "
      "it\u2028jump\t// goes on|");
}

TEST(ReadContent, WhatStandsAtTheRightBetweenOthersIsReadThere) {
  // Heights fall by 15 from 180 to 135 while the places change between left and right; read as
  // columns, Plaintiff and Defendant would come behind both names.
  EXPECT_EQ(textsOf({"BT /F 10 Tf 10 180 Td (Ada Miller, who lives in the old house) Tj 220 -15 Td (Plaintiff) Tj "
                     "-220 -15 Td (The Minister of all that is left) Tj 214 -15 Td (Defendant) Tj ET"}),
            "Ada Miller, who lives in the old house|Plaintiff|The Minister of all that is left|Defendant|");
}

TEST(ReadContent, CentredLinesEndWhereTheAuthorEndedThem) {
  // By the widths of Helvetica the first three lines have their middle at 150: the first is 36.7
  // wide and begins at 131.66. They share no left edge, and the break between the lines at 130 and
  // 118 is kept as U+2028 and not joined by a blank.
  EXPECT_EQ(
      textsOf({"BT /F 10 Tf 1 0 0 1 131.66 160 Tm (This is it) Tj 1 0 0 1 109.42 130 Tm (has learned to sail) Tj "
               "1 0 0 1 112.48 118 Tm (on 4 May in York) Tj 1 0 0 1 20 40 Tm (Ada) Tj 1 0 0 1 240 40 Tm (Tom) Tj ET"}),
      istrtoUTF8(u"This is it|has learned to sail\u2028on 4 May in York|"));
}

TEST(ReadContent, SoftHyphensThatAreDrawnWithinALineAreHyphens) {
  // The encoding draws the soft hyphen for code 65, so the A between 13 and 24 is the sign that
  // has to come out as a plain hyphen.
  constexpr char kSoft[] =
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[65/sfthyphen]>>>>>>";
  const VNKContent content = read(PdfBuilder::Page("BT /F 10 Tf 10 50 Td (13A24 months) Tj ET", kSoft));
  ASSERT_EQ(content.items.size(), 1U);
  EXPECT_EQ(textOf(content.items.front()), u"13-24 months");
}

TEST(ReadContent, TextWithAShadowIsOne) {
  // The grey copy lies 1 to the right and 1 below the black one and counts as its shadow; the same
  // words at 40 are far away and remain, so being equal isn't enough.
  EXPECT_EQ(textsOf({"0.5 g BT /F 20 Tf 21 99 Td (Summer sale) Tj ET 0 g BT /F 20 Tf 20 100 Td (Summer sale) Tj ET "
                     "BT /F 20 Tf 20 40 Td (Summer sale) Tj ET"}),
            "Summer sale|Summer sale|");
}

// As TeX writes them: the accent, back by its width, and the letter; over large letters it is raised.
TEST(ReadContent, AccentsByThemselvesBelongToTheirLetters) {
  // 333 moves back 3.33 at size 10, the width of the accent, so the o is drawn under it. Behind P
  // the accent is raised by 0.6 and comes before its a, both at 16.7 where P ends. Each pair has
  // to become one letter, U+00F3 and U+00E1.
  const VNKContent content = read(PdfBuilder::Page(
      "BT /F 10 Tf 10 80 Td [(Secci\\023) 333 (on a cargo de todos)] TJ 0 -30 Td (P) Tj 6.7 0.6 Td (\\023) Tj 0 -0.6 "
      "Td "
      "(agina) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[19/acute]>>>>>>"));
  istr text;
  for (const DItem& item : content.items) text += textOf(item) + u'|';
  EXPECT_EQ(text, u"Secci\u00F3n a cargo de todos|P\u00E1gina|") << istrtoUTF8(text);
}

TEST(ReadContent, RaisedLettersAreMeasuredByThoseAroundThem) {
  VNKReadOptions options;
  // The raised 6 has size 3.5, below the limit of 4, and still goes with 3 x 10 beside it. The
  // text shows no power any more, so the script of its style has to: 1 is raised.
  options.limits.size = 4;
  const VNKContent content =
      readFile(PdfBuilder::Page("BT /F 6 Tf 10 80 Td (3 x 10) Tj /F 3.5 Tf 2.5 Ts (6) Tj 0 Ts /F 3 "
                                "Tf 0 -40 Td (tiny) Tj 3 Tr 0 -10 Td (unseen) Tj ET",
                                kFonts),
               options);
  ASSERT_EQ(content.items.size(), 2U);
  EXPECT_EQ(textOf(content.items[0]), u"3 x 106");
  EXPECT_EQ(textOf(content.items[1]), u"tiny");  // small print, without what nobody sees
  EXPECT_EQ(
      content.styles[static_cast<std::size_t>(std::get<ParaInfo>(content.items[0].what).runs.back().style)].script, 1);
}

TEST(ReadContent, PicturesSayWhatIsWrittenInThem) {
  // The triangle reaches from 30 to 78, and Valve at 48 and the words of size 2 at 40 lie in that
  // height. Just the beginning of the words is checked, so the tiny ones may be there or not.
  const VNKContent content =
      read(PdfBuilder::Page("BT /F 8 Tf 10 90 Td (Some words stand above.) Tj ET 0 0.5 0 rg 20 30 m 60 78 l 120 30 l f "
                            "0 g BT /F 8 Tf 50 48 Td (Valve) Tj /F 2 Tf 0 -8 Td (scale 1 to 10) Tj ET BT /F 8 Tf 10 10 "
                            "Td (Others go on below.) Tj ET",
                            kFonts));
  ASSERT_EQ(content.items.size(), 3U);
  EXPECT_TRUE(std::get<PictureInfo>(content.items[1].what).words.starts_with(u"Valve"));
}

// The text beside a label goes on at the top of the next page.
TEST(ReadContent, CellsHaveTheirTextToItsEnd) {
  // next copies the beginning of first before the loop fills it, so both pages start at the same
  // place, 90, 180; thirteen lines from there end at 36.
  std::string first = "BT /F 10 Tf 12 TL 90 180 Td ", next = first;
  for (int i = 0; i < 13; ++i) first += "(words that fill this line and the next) Tj T* ";
  next += "(until there is no more to be said.) Tj T* ET";
  const std::string text = "BT /F 10 Tf 10 180 Td (Label) Tj ET " + first + "ET";
  istr all;
  VNKContent content = readPages({text, next});
  // The paragraphs may lie in cells of a table, which a plain loop over content.items wouldn't
  // enter.
  vnkForEachItem(content.items, [&all](const DItem& item) {
    if (std::holds_alternative<ParaInfo>(item.what)) all += textOf(item) + u'|';
  });
  EXPECT_NE(all.find(u"until there is no more"), istr::npos) << istrtoUTF8(all);
}

TEST(ReadContent, BracketsInTextFromTheRightOpenBeforeTheyClose) {
  const auto turned = [](istrview text) {
    ParaInfo para;
    para.runs = {{istr(text)}};
    vnkParaTurnBrackets(para);
    return para.runs[0].text;
  };
  // The first text has its brackets the wrong way round and they are swapped; the second has them
  // right and must come back unchanged, so the turn can't be a plain exchange of signs.
  EXPECT_EQ(turned(u"\u05D0 )\u05D1( \u05D2"), u"\u05D0 (\u05D1) \u05D2");
  EXPECT_EQ(turned(u"\u05D0 (\u05D1) \u05D2"), u"\u05D0 (\u05D1) \u05D2");
  EXPECT_EQ(turned(u"a) first b) second"), u"a) first b) second") << "labels have no partner";
}

TEST(ReadContent, MarkedBoxesTakeLinesNotWholeParagraphs) {
  const auto marked = [](const char* kind) {
    // Lines stand at 80, 70 and 60, so the mark from 68 to 77 holds just the second one.
    PdfBuilder pdf = PdfBuilder::Page(
        "BT /F 8 Tf 10 TL 10 80 Td (The first line of them goes on here) Tj T* (and the second one does it) Tj T* "
        "(until "
        "the third line ends it.) Tj ET",
        kFonts);
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + kFonts +
                       ">>/Annots[<</Type/Annot/Subtype/Link/Rect[0 68 200 77]/A<</S/Velno#20" + kind +
                       "#20Box>>>>]>>");
    return read(pdf);
  };
  const VNKContent cropped = marked("Crop");
  ASSERT_EQ(cropped.items.size(), 1U);
  EXPECT_EQ(textOf(cropped.items[0]), u"and the second one does it");
  const VNKContent drawn = marked("Image");
  ASSERT_EQ(drawn.items.size(), 2U);
  // The picture may stand before or behind the rest, so its place is looked up first; the
  // ASSERT_EQ above made sure that there are two items.
  const bool first = std::holds_alternative<PictureInfo>(drawn.items[0].what);
  EXPECT_EQ(std::get<PictureInfo>(drawn.items[first ? 0 : 1].what).words, u"and the second one does it");
  // What is left on both sides of the line is joined to one paragraph, with a blank where the line
  // was.
  EXPECT_EQ(textOf(drawn.items[first ? 1 : 0]), u"The first line of them goes on here until the third line ends it.");
}

TEST(ReadContent, PagesWithNothingButADrawingAreRead) {
  // The last item is checked, as the drawing of the first page may give one too.
  const VNKContent content =
      readPages({"20 20 m 150 180 l 280 20 l f", "BT /F 10 Tf 20 150 Td (Apples are red) Tj ET"});
  EXPECT_EQ(content.pages.size(), 2U);
  ASSERT_FALSE(content.items.empty());
  EXPECT_EQ(textOf(content.items.back()), u"Apples are red");
}

// As those of a menu: none of them shows how long it may be.
TEST(ReadContent, CentredLinesHaveMarginsAsWideAsTheOneAbove) {
  // The lines begin at 95, 93.75 and 81, so they share no edge from which a column could be
  // measured; the margins at both sides are compared with the upper one.
  const VNKContent content = read(PdfBuilder::Page(
      "BT /F 5 Tf 1 0 0 1 95 80 Tm (Soup) Tj 1 0 0 1 93.75 70 Tm (Trout) Tj 1 0 0 1 81 60 Tm (Tarts with plums) Tj ET",
      evenFont()));
  ASSERT_EQ(content.pages.size(), 1U);
  EXPECT_NEAR(content.pages[0].left, content.pages[0].top, 0.1);
  EXPECT_NEAR(content.pages[0].right, content.pages[0].top, 0.1);
}

// However many labels a diagram has, and whether some of them stand in boxes like cells.
TEST(ReadContent, DrawingsWithACaptionArePictures) {
  // This one has four boxes of 30 by 20 that look like cells and five labels outside of them. The
  // text stays open behind BT here and in the two below, since the loop adds the caption and the
  // ET.
  std::string drawing =
      "95 100 m 200 175 l S 95 100 m 250 62 l S 30 70 60 20 re 30 70 30 20 re 30 90 60 20 re 30 90 30 20 re S BT /F 9 "
      "Tf ";
  for (const char* place : {"33 75", "63 75", "33 95", "63 95"})
    drawing += std::string("1 0 0 1 ") + place + " Tm (Box) Tj ";
  for (int row = 0; row < 5; ++row)
    drawing += "1 0 0 1 110 " + std::to_string(70 + 20 * row) + " Tm (Labels of the drawing) Tj ";
  const std::string curve =
      "60 80 m 240 80 l S 60 76 m 60 170 l S 60 160 m 120 150 l 180 130 l 240 100 l S "
      "BT /F 9 Tf 1 0 0 1 57 69 Tm (0) Tj 60 0 Td (250) Tj 55 0 Td (500) Tj 55 0 Td (1000) Tj ";
  // Walls at 60, 130 and 240 between 70 and 170 look like a table with two cells, Hall and
  // Kitchen, yet with a caption below they are expected as a picture.
  const std::string plan =
      "60 70 m 240 70 l S 60 170 m 240 170 l S 60 70 m 60 170 l S 240 70 m 240 170 l S 130 70 m 130 170 l S "
      "BT /F 9 Tf 1 0 0 1 80 140 Tm (Hall) Tj 1 0 0 1 170 110 Tm (Kitchen) Tj ";
  for (const std::string& each : {drawing, curve, plan}) {
    const VNKContent content = readPages({each + "1 0 0 1 90 45 Tm (Figure 1: All of it.) Tj ET"});
    // The caption must remain text of its own, and no label may become a third item.
    ASSERT_EQ(content.items.size(), 2U) << each;
    EXPECT_TRUE(std::holds_alternative<PictureInfo>(content.items[0].what));
    EXPECT_EQ(textOf(content.items[1]), u"Figure 1: All of it.");
  }
}

TEST(ReadContent, TextKnowsItsColumns) {
  const auto column = [](int x, const char* begin) {
    std::string text = "BT /F 9 Tf 11 TL " + std::to_string(x) + " 150 Td (" + begin + ") Tj ";
    for (int line = 0; line < 6; ++line) text += "T* (of a text that runs on and) Tj ";
    return text + "ET ";
  };
  const std::string text = "BT /F 14 Tf 20 180 Td (A title over both of the columns below) Tj ET " +
                           column(20, "One column has lines") + column(160, "Another one has them too");
  const VNKContent content = readPages({text});
  ASSERT_GE(content.items.size(), 2U);
  // The title goes over both columns and so counts as text of one column; the texts below it know
  // of two.
  EXPECT_EQ(content.items.front().column.count, 1);
  EXPECT_EQ(content.items[1].column.count, 2);
  EXPECT_EQ(content.items.back().column.count, 2);
  // The line at 153 stands between the columns that begin at 20 and 160; it mustn't count as an
  // edge that makes the white narrower.
  const VNKContent parted = readPages({text + "0.5 w 153 80 m 153 160 l S"});
  EXPECT_EQ(parted.items.back().column.count, 2);
  EXPECT_NEAR(parted.items.back().column.gap, content.items.back().column.gap, 0.1) << "a line stands in the white";
}

// A logo at the right belongs to the head of the page, though the left column was read before it.
TEST(ReadContent, NothingStandsBetweenColumns) {
  const auto column = [](int x) {
    std::string text = "BT /F 9 Tf 11 TL " + std::to_string(x) + " 150 Td (A column has lines as any) Tj ";
    for (int line = 0; line < 6; ++line) text += "T* (of a text that runs on and) Tj ";
    return text + "ET ";
  };
  const VNKContent content = readPages({"BT /F 14 Tf 20 180 Td (The title) Tj ET " + column(20) + column(160) +
                                        "q 40 0 0 20 240 172 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q"});
  std::string columns;
  // One digit for each item: 1 for the full width, 2 for the left of two columns and 4 for the
  // right one, so 1124 is a good order and 1214 isn't.
  for (const DItem& item : content.items) columns += std::to_string(item.column.count * (1 + item.column.number));
  // The first digit that isn't 1 must be a 2, and no 1 may come behind it: the title and the logo
  // at the right stand before both columns.
  EXPECT_EQ(columns.find_first_not_of('1'), columns.find('2')) << columns;
  EXPECT_EQ(columns.find('1', columns.find('2')), std::string::npos) << columns;
}

TEST(ReadContent, TheWhiteBelowATextStaysWhereADateIsReadBehindIt) {
  // The greeting stands at 132 and the letter at 106, so their baselines are 26 apart, of which
  // about 13 are the white below the greeting; the date on the right, at 150, has no part in that.
  std::string page =
      "BT /F 10 Tf 20 180 Td (Mill Lane 14) Tj 0 -12 Td (Leeds) Tj 0 -36 Td (Dear Ms Field,) Tj ET "
      "BT /F 10 Tf 230 150 Td (12 March) Tj ET BT /F 10 Tf 20 106 Td ";
  for (int i = 0; i < 4; ++i) page += "(Thank you for your letter of last week, which we have read) Tj 0 -12 Td ";
  const VNKContent content = readPages({page + "ET"});
  ASSERT_EQ(content.items.size(), 5U);
  EXPECT_EQ(textOf(content.items[3]), u"Dear Ms Field,");
  EXPECT_NEAR(std::get<ParaInfo>(content.items[3].what).props.spaceAfter, 13, 1);
}

TEST(ReadContent, NotesKeepTheirGroundWhereThatIsWanted) {
  // The ground covers 20 to 220 and 100 to 140, and both lines of the note begin at 30: that gives
  // the 10 of inside.
  const std::string page =
      "1 .9 .9 rg 20 100 200 40 re f 1 0 0 RG 20 100 200 40 re S 0 g BT /F 10 Tf 20 170 Td (Before the note) Tj "
      "10 -45 Td (Mind the step) Tj 0 -14 Td (when you leave.) Tj -10 -50 Td (Behind the note) Tj ET";
  VNKReadOptions options;
  options.grounds = true;
  const VNKContent content = readPages({page}, options);
  ASSERT_EQ(content.items.size(), 3U);
  const auto* box = std::get_if<VNKTable>(&content.items[1].what);
  ASSERT_TRUE(box);
  EXPECT_TRUE(box->ruled);
  EXPECT_NEAR(box->inside, 10, 1);
  // From the baseline at 170 to the edge at 140 are 30, less what letters reach below their
  // baseline.
  EXPECT_NEAR(std::get<ParaInfo>(content.items[0].what).props.spaceAfter, 27, 1) << "from the text to its edge";
  ASSERT_TRUE(box->rows[0][0].ground);
  EXPECT_NEAR(static_cast<double>(box->rows[0][0].ground->g), 0.9, 0.01);
  // Without the option the frame is no table: the same page gives just paragraphs.
  for (const DItem& item : readPages({page}).items) EXPECT_TRUE(std::holds_alternative<ParaInfo>(item.what));
  const VNKContent covered = readPages({"0 g 19 99 202 42 re f 1 g 20 100 200 40 re f " + page.substr(23)}, options);
  for (const DItem& item : covered.items) {
    const auto* frame = std::get_if<VNKTable>(&item.what);
    EXPECT_FALSE(frame && frame->rows[0][0].ground) << "white lies on it";
  }
}

TEST(ReadContent, ShortTextAtTheEdgeOfItsGroundHasRoomForMore) {
  VNKContent content;
  ParaInfo title;
  title.runs = {{u"A title"}};
  title.props.align = DKTLAlign::Right;
  content.items = {{.box = {150, 230, 140, 270}, .what = title}};
  // The title ends at 270 and its ground at 280, which makes the 10; the left side has 210 free,
  // and that room isn't taken for a margin inside.
  vnkContentBoxTexts({{.box = {170, 20, 120, 280}, .colour = DKRGB{0, 0, 1}}}, content);
  EXPECT_NEAR(std::get<VNKTable>(content.items[0].what).inside, 10, 0.1);
}

TEST(ReadContent, NumbersOfChaptersStandAboveTheirNames) {
  // Both pages end with this; it starts with its font and a shift, as it goes on in the text that
  // was opened for the number above.
  const std::string text =
      "/F 10 Tf 12 TL 0 -30 Td (This is what the chapter is about, and it goes on to the end) Tj T* "
      "(of this line and then of that one, which ends here.) Tj ET";
  const VNKContent content =
      readPages({"BT /F 14 Tf 20 180 Td (Part I) Tj /F 20 Tf 0 -24 Td (Textbook problems) Tj " + text,
                 "BT /F 14 Tf 20 180 Td (Part II) Tj /F 20 Tf 0 -24 Td (Scheduling) Tj " + text});
  ASSERT_FALSE(content.items.empty());
  // The sizes 14 and 20 differ, and yet number and name are one heading with a line break.
  EXPECT_EQ(istrtoUTF8(textOf(content.items[0])), "Part I\u2028Textbook problems");
}

TEST(ReadContent, LettersAreBoldAsTheyLookWhereTheirFontHasNoName) {
  const auto isBold = [](int stem) {
    PdfBuilder pdf = PdfBuilder::Page("BT /T 10 Tf 10 50 Td (nnnn) Tj ET", "/Font<</T 5 0 R>>");
    // Object 5 is the font and 6 its letter n, a bar 700 high and stem wide. The advance of 600 is
    // the same in both cases, so the thickness alone decides: 150 is bold and 80 isn't.
    pdf.Add(
        "<</Type/Font/Subtype/Type3/FontBBox[0 0 600 700]/FontMatrix[.001 0 0 .001 0 0]/FirstChar 110/LastChar 110"
        "/Widths[600]/Encoding<</Differences[110/n]>>/CharProcs<</n 6 0 R>>/Resources<<>>>>");
    const std::string right = std::to_string(stem);
    pdf.AddStream("", "600 0 d0 0 0 m " + right + " 0 l " + right + " 700 l 0 700 l h f");
    const VNKContent content = read(pdf);
    // A page without items, or with something else than a paragraph in front, counts as not bold
    // instead of failing here.
    const auto* para = content.items.empty() ? nullptr : std::get_if<ParaInfo>(&content.items[0].what);
    return para && content.styles[static_cast<std::size_t>(para->runs[0].style)].bold;
  };
  EXPECT_TRUE(isBold(150));
  EXPECT_FALSE(isBold(80));
}

// Office programs have them on the second level of their lists.
TEST(ReadContent, LettersOfAnotherFontAreBullets) {
  // The o stands at 20 and the words at 38. sign is the font it is drawn with: with /F, the font
  // of the words, it is a letter like theirs, and with /C it is a bullet.
  const auto countItems = [](const std::string& sign) {
    std::string page = "BT /F 10 Tf 20 182 Td (This program can be started in several ways:) Tj 0 -12 Td ";
    for (const char* text :
         {"Running it under any system", "Running it under windows only", "Running it nowhere at all"})
      page += sign + " 10 Tf (o) Tj /F 10 Tf 18 0 Td (" + std::string(text) + ") Tj -18 -12 Td ";
    const VNKContent content = readPages({page + "ET"});
    return std::ranges::count_if(content.items, [](const DItem& item) {
      const auto* para = std::get_if<ParaInfo>(&item.what);
      return para && para->props.list == DKTLList::Bullets;
    });
  };
  EXPECT_EQ(countItems("/C"), 3);
  EXPECT_EQ(countItems("/F"), 0);
}
