// Which letters of a page are text for those who read its copy.
#include "corvan2/doc/content/contentparas.h"

#include <gtest/gtest.h>

#include "corvan2/doc/content/readcontent.h"
#include "corvan2/doc/items/itemtexts.h"
#include "corvan2/doc/items/paratext.h"
#include "global/icharencode.h"
#include "tests/corvan2/readcontents.h"
#include "tests/visual/editedpage.h"

namespace {

// Its baseline is at 80. The tests below lay boxes over it or beside it.
constexpr const char* kUnder = "BT /F 10 Tf 10 80 Td (Under) Tj ET ";

// With layout, text that cannot be seen is kept and its style marked as unseen; without it, such
// text is left out.
VNKContent read(const std::string& page, bool layout) {
  VNKReadOptions options;
  options.layout = layout;
  return readFile(PdfBuilder::Page(page, kFonts), options);
}

// Those that are seen, each followed by "|".
std::string seenIn(VNKContent content) {
  std::string seen;
  vnkForEachItem(content.items, [&](const DItem& item) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    // Only the style of the first run is asked, which is enough for paragraphs whose letters are
    // all hidden or all seen. The paragraph must have a run.
    if (para && !content.styles[static_cast<std::size_t>(para->runs[0].style)].unseen)
      seen += istrtoUTF8(textOf(item)) + "|";
  });
  return seen;
}

}  // namespace

TEST(ContentParas, CoveredTextIsNotSeen) {
  // The white box reaches from 75 to 95 and is painted after the word at 80, so it hides it.
  // "Free" at 40 is far below the box.
  const std::string page = std::string(kUnder) + "1 g 5 75 100 20 re f 0 g BT /F 10 Tf 10 40 Td (Free) Tj ET";
  EXPECT_EQ(read(page, true).items.size(), 2U) << "layouts keep it for those who search";
  EXPECT_EQ(seenIn(read(page, true)), "Free|");
  EXPECT_EQ(read(page, false).items.size(), 1U);
}

// Its corners might reach over all of the page, were they sharp.
TEST(ContentParas, ABoxCoversNoTextBesideIt) {
  // A mitred corner may reach as far as the limit times the line width, here 1000 points, but at a
  // right angle it is only about 1.4 times the width. The box ends at 40, far below the word,
  // which has to be read as if there were no box.
  const std::string page = std::string(kUnder) + "1000 M 1 w 1 g 5 20 100 20 re B";
  EXPECT_EQ(seenIn(read(page, false)), seenIn(read(kUnder, false)));
}

// As where a page was made of two, each with its own head.
TEST(ContentParas, TextUponWhatCoversAnotherIsSeen) {
  // The box is hardly as high as the letters.
  const std::string page = std::string(kUnder) + "1 g 5 78 100 10 re f 0 g BT /F 10 Tf 12 80 Td (Over) Tj ET";
  // The order of painting decides. Both words stand at 80, but "Under" comes before the box and
  // "Over" after it.
  EXPECT_EQ(seenIn(read(page, true)), "Over|");
  EXPECT_EQ(seenIn(read(page, false)), "Over|");
}

TEST(ContentParas, BracesDrawnBesideLinesAreNoText) {
  // The matrix sets the size of the brace, first its width and then its height, next to two lines
  // that are 12 points apart.
  const auto textOfBrace = [](const char* matrix) {
    return seenIn(read("BT /F 10 Tf 10 80 Td (First) Tj 0 -12 Td (second) Tj ET BT /F 1 Tf " + std::string(matrix) +
                           " 60 68 Tm (}) Tj ET",
                       false));
  };
  // A brace 24 points high and 5 wide spans both lines, so it is a drawing. At 10 by 10, below, it
  // is a letter like the others.
  EXPECT_EQ(textOfBrace("5 0 0 24").find('}'), std::string::npos);
  EXPECT_NE(textOfBrace("10 0 0 10").find('}'), std::string::npos);
  // Tz 40 makes all letters narrow, brackets too. They are 0.4 times as wide as they would be,
  // against 5/24 or about 0.2 for the brace above, and have to stay.
  EXPECT_EQ(seenIn(read("BT /F 10 Tf 40 Tz 10 80 Td (Narrow \\(2013\\)) Tj ET", false)), "Narrow (2013)|");
}

// A line to sign on has no letters; a name stands below it.
TEST(ContentParas, TabsThatLeadAcrossAreParagraphs) {
  const VNKContent content =
      read("BT /F 10 Tf 12 TL 10 80 Td (............................) Tj T* (Anna) Tj ET", false);
  ASSERT_EQ(content.items.size(), 2U);
  // The dots are gone from the text. One tab stands for all of them, and its stop has the dot as
  // its leader.
  EXPECT_EQ(textOf(content.items[0]), u"\t");
  const auto& tabs = std::get<ParaInfo>(content.items[0].what).props.tabs;
  ASSERT_TRUE(tabs && !tabs->empty());
  EXPECT_EQ(tabs->back().leader, U'.');
}

// The widest of them says nothing of the page's width.
TEST(ContentParas, CentredLinesEndWhereTheirAuthorEndedThem) {
  const VNKContent content =
      readPages({"BT /F 10 Tf 120.3 150 Td (Please tell us) Tj ET BT /F 10 Tf 124.4 138 Td (if you come) Tj ET"}, {});
  ASSERT_EQ(content.items.size(), 1U);
  // The line separator keeps the break within a single paragraph. The lines begin at 120.3 and
  // 124.4, as the shorter one is set in on both sides.
  EXPECT_EQ(textOf(content.items[0]), u"Please tell us\u2028if you come");
}

// "Class ........   Date of birth ........"
TEST(ContentParas, LinesToWriteOnEndBeforeTheNextLabel) {
  ParaInfo para;
  para.runs = {{.text = u"Class\tBorn\t"}};
  // The dots of the first stop end at 168, though the next label begins only at 180. The second
  // stop has no such end before it.
  para.props.tabs = {{{.at = 180, .leader = U'.', .last = 168}, {450, DKTLTabKind::End, U'.'}}};
  vnkParaEndLeaders(para);
  // One stop cannot have both dots and white, so a second tab is put in: the first runs with dots
  // to 168, the other without them to 180, where "Born" begins. The stop at 450 makes three.
  EXPECT_EQ(para.runs[0].text, u"Class\t\tBorn\t");
  ASSERT_EQ(para.props.tabs->size(), 3U);
  EXPECT_EQ(para.props.tabs->at(0), (DKTLTab{.at = 168, .leader = U'.'}));
  EXPECT_EQ(para.props.tabs->at(1), (DKTLTab{.at = 180}));
}

// Programs for books end each line with a blank.
TEST(ContentParas, WordsThatLineEndsPartBecomeOneWhateverFollowsTheHyphen) {
  // The hyphen of "ve- " is not the last character of its line, as a blank follows. Both have to
  // go before "hicle" is added, and the blanks at the ends of the other lines must not become two.
  EXPECT_EQ(
      textsOf({"BT /F 10 Tf 12 TL 20 170 Td (Stay in your car until the ve- ) Tj T* (hicle stops. The vehicle ) Tj T* "
               "(has to stand level on its road) Tj ET"}),
      "Stay in your car until the vehicle stops. The vehicle has to stand level on its road|");
}

// "Form" alone would have had room above.
TEST(ContentParas, GoOnWithANameThatKeepsItsNumber) {
  // The second line ends early, and the name begins the third. Whether that is the end of a
  // paragraph depends on what would have fitted behind "then".
  const auto countTexts = [](const std::string& name) {
    const std::string texts = textsOf(
        {"BT /F 10 Tf 12 TL 20 180 Td (Ships that come in at night have to fill in all of these) Tj T* (papers that "
         "the "
         "harbour asks for, and then) Tj T* (" +
         name +
         " as well, for which nobody has any time.) Tj T* (But those who come at noon are free to do what they) Tj T* "
         "(like.) Tj ET"});
    // Each text ends with "|", so their count is that of the paragraphs.
    return std::ranges::count(texts, '|');
  };
  // "Form 4952" is not parted, and as a whole it had no room above, which explains the short line.
  // "Form letters" could have left "Form" there, so the short line ends a paragraph.
  EXPECT_EQ(countTexts("Form 4952"), 1);
  EXPECT_EQ(countTexts("Form letters"), 2);
}

// Some programs set the letters of listings into a grid, with a little white beside each.
TEST(ContentParas, WhiteBetweenTheLettersOfAListingIsNoBlank) {
  const auto open = [](const char* font) {
    // Numbers in the array are thousandths of the letter size, and negative ones move on to the
    // right: -160 at 10 points leaves 1.6 points of white, -60 leaves 0.6.
    return textsOf({std::string("BT /") + font +
                    " 10 Tf 20 180 Td [(open\\()-50(\")-160(harbour)-60(_)-60(file)-160(\")-60(\\))] TJ ET"});
  };
  // In the font of a listing the 1.6 points around the quotation marks are no blanks. In the other
  // font, below, the same gap is one, while 0.6 points are none in either.
  EXPECT_EQ(open("C"), "open(\"harbour_file\")|");
  EXPECT_EQ(open("F"), "open(\" harbour_file \")|");
  // The gap of 2.5 points comes at the change from one font to the other, and there it has to stay
  // a blank.
  EXPECT_EQ(textsOf({"BT /F 10 Tf 20 180 Td [(Write)-250] TJ /C 10 Tf (open) Tj ET"}), "Write open|");
}

// Half of each is white: the bracket stands in that of the quotation mark.
// They have neither names nor outlines.
TEST(ContentParas, FontsOfDotsLookAsPrintDoes) {
  // All letters share one drawing, so the widths are the only thing in which the two fonts differ.
  const auto familyWith = [](const std::string& widths) {
    std::string glyphs, names;
    for (const char letter : {'a', 'b', 'c', 'd', 'e', 'f'}) {
      glyphs += std::string("/") + letter + " 5 0 R";
      names += std::string("/") + letter;
    }
    PdfBuilder pdf = PdfBuilder::Page(
        "BT /T 1 Tf 10 80 Td (faded) Tj ET",
        "/Font<</T<</Type/Font/Subtype/Type3/FontBBox[0 0 10 10]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 102"
        "/Widths[" +
            widths + "]/Encoding<</Type/Encoding/Differences[97" + names + "]>>/CharProcs<<" + glyphs + ">>>>>>");
    // The letters refer to this stream as object 5, so nothing else may be added to the builder
    // before it. It paints an image of one dot, 5 by 8 points in size.
    pdf.AddStream("", "6 0 0 0 5 8 d1 q 5 0 0 8 0 0 cm BI /W 1 /H 1 /IM true /BPC 1 ID x EI Q");
    const VNKContent content = readFile(pdf);
    return content.styles.empty() ? std::string() : content.styles[0].family;
  };
  // The widths belong to the letters a to f, in this order. An f half as wide as the a makes a
  // print face, equal widths make one of a typewriter.
  EXPECT_EQ(familyWith("6 7 5 6 5 3"), "Times New Roman");
  EXPECT_EQ(familyWith("6 6 6 6 6 6"), "Courier New");
}

// Programs that set them may draw no blanks at all.
TEST(ContentParas, ColumnsOfAListingKeepTheirBlanks) {
  VNKReadOptions options;
  // Even where runs of blanks are to become one, the columns of a listing must keep theirs.
  options.singleBlanks = true;
  const auto textIn = [&options](const std::string& font) {
    // The gap is 12 points wide. In /C that is the width of two letters, so two blanks are put in;
    // in /F any gap between words is one blank.
    return istrtoUTF8(
        textOf(readPages({"BT " + font + " 10 Tf 20 150 Td [(the size is)-1200(12)] TJ ET"}, options).items[0]));
  };
  EXPECT_EQ(textIn("/C"), "the size is  12");
  EXPECT_EQ(textIn("/F"), "the size is 12");
}

TEST(ContentParas, AChineseBracketGoesOnBehindAQuotationMark) {
  // Each letter is 10 points wide, so the first five end at 70, but the second part begins at 62.
  // It overlaps the quotation mark by 8 points and still has to go on in the same line.
  const VNKContent content =
      readFile(PdfBuilder::Page("BT /F 10 Tf 20 80 Td (aaaab) Tj 42 0 Td (caaaa) Tj ET",
                                "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Song/FirstChar 97/LastChar "
                                "99/Widths[1000 1000 1000]/Encoding<</Type"
                                "/Encoding/Differences[97/uni4E01/quotedblright/uniFF08]>>>>>>"));
  ASSERT_EQ(content.items.size(), 1U);
  EXPECT_EQ(textOf(content.items[0]), u"\u4E01\u4E01\u4E01\u4E01\u201D\uFF08\u4E01\u4E01\u4E01\u4E01");
}

TEST(ContentParas, InContentsChaptersStandBehindTheirNumbers) {
  // Each chapter has two lines, 14 and 12 points below the one before. The moves to the right add
  // up to 250, which the last Td takes back, so each round begins at 20 again.
  std::string page = "BT /F 10 Tf 20 184 Td ";
  for (const char* chapter : {"1", "2", "3"}) {
    const std::string number = chapter;
    page += "0 -14 Td (" + number + ") Tj 18 0 Td (Fruit) Tj 232 0 Td (" + number + ") Tj -250 -12 Td 18 0 Td (" +
            number +
            ".1) Tj 22 0 Td (Apples and pears) Tj 90 0 Td (. . . . . . . . . . . . . . . . . . . .) Tj 120 0 Td (" +
            number + ") Tj -250 0 Td ";
  }
  const VNKContent content = readPages({page + "ET"}, {.grounds = true});
  ASSERT_FALSE(content.items.empty());
  // The number stands at 20, the title at 38 and the page at 270. Each gap becomes one tab,
  // although only the lines of the sections have dots.
  EXPECT_EQ(istrtoUTF8(vnkItemsGetText({content.items[0]})), "1\tFruit\t1");
}

TEST(ContentParas, WordsBetweenPhotographsAreNoPartOfThem) {
  // Photographs are 50 points high, so they fill 135 to 185, 72 to 122 and 10 to 60. The words at
  // 126 and 63 have only the gaps of 13 and 12 points between them.
  const auto photo = [](int bottom) {
    return "q 120 0 0 50 20 " + std::to_string(bottom) + " cm BI /W 2 /H 1 /CS /G /BPC 8 ID xy EI Q ";
  };
  const VNKContent content = readPages({photo(135) + photo(72) + photo(10) +
                                        "BT /F 8 Tf 20 126 Td (The house from the garden) Tj 0 -63 Td (The garden from "
                                        "the house) Tj ET"});
  std::string kinds;
  // All photographs are painted before the words, so this order shows that items follow their
  // place on the page and not the order of painting.
  for (const DItem& item : content.items)
    kinds += std::holds_alternative<ParaInfo>(item.what) ? istrtoUTF8(textOf(item)) + '|' : "photo|";
  EXPECT_EQ(kinds, "photo|The house from the garden|photo|The garden from the house|photo|");
}

TEST(ContentParas, NotesThatAreAddressesStandApart) {
  std::string page = "BT /F 10 Tf 12 TL 20 180 Td (Two houses are on the web, as nearly all of them are by now) Tj ET ";
  // The notes stand at 50, 40 and 30, each with a small raised number. The text above has no marks
  // for them, so they stay among the items: one text and three notes.
  for (const char* number : {"1", "2", "3"})
    page += "BT /F 5 Tf 3 Ts 20 " + std::to_string(60 - 10 * (number[0] - '0')) + " Td (" + number +
            ") Tj /F 8 Tf 0 Ts (http://example.org/houses/) Tj ET ";
  const VNKContent content = readPages({page});
  EXPECT_EQ(content.items.size(), 4U);
}

// The first line of the first item may not know yet that it is pushed.
TEST(ContentParas, ItemsBesideAPhotographAreIndentedAsBelowIt) {
  DKTLLine pushed, first;
  pushed.push.left = 246;
  DKTLParaProps props{.start = 262, .first = 0};
  // A line pushed aside by a picture has that push in its indent, which is taken off: 262 - 246
  // leaves 16.
  vnkParaDropPush({&pushed}, props);
  EXPECT_EQ(props.start, 16);
  EXPECT_EQ(props.first, 0);
  // Here the first line has no push of its own, but its indent of 246 is just that of the line
  // below, so it is dropped and start stays as it is.
  props = {.start = 16, .first = 246};
  vnkParaDropPush({&first, &pushed}, props);
  EXPECT_EQ(props.start, 16);
  EXPECT_EQ(props.first, 0);
}

TEST(ContentParas, FiguresInTextFromTheRightStayWhole) {
  ParaInfo para;
  para.runs = {{u"3 001 a 1 2 3"}};
  // Text from the left stays as it was, since its figures cannot change their order.
  vnkParaKeepFigures(para);
  EXPECT_EQ(para.runs[0].text, u"3 001 a 1 2 3");
  para.fromRight = true;
  vnkParaKeepFigures(para);
  // A blank before a group of three digits belongs to the figure and becomes one that does not
  // break. "1 2 3" are figures by themselves and keep their plain blanks.
  EXPECT_EQ(para.runs[0].text, u"3\u00A0001 a 1 2 3") << "digits by themselves stand in the order of the text";
}

// Office programs would go on with the blanks in a line of their own.
TEST(ContentParas, LinesEndWithTheirLastLetter) {
  std::vector<CharStyle> styles(2);
  ParaInfo para;
  // The blanks before the line end lie in two runs of different styles, so both have to be
  // shortened. Those behind "of all" stay, as no line end follows them.
  para.runs = {{u"Total     ", 0}, {u"  \u2028", 1}, {u"of all  ", 0}};
  vnkParaDropFill(para, styles);
  EXPECT_EQ(para.runs[0].text + para.runs[1].text + para.runs[2].text, u"Total\u2028of all  ");
  // Underlined blanks can be seen, so the run of "Name" has to keep all of them.
  styles[0].underline = true;
  para.runs = {{u"Name      ", 0}, {u"  \u2028", 1}};
  vnkParaDropFill(para, styles);
  EXPECT_EQ(para.runs[0].text, u"Name      ") << "a line to write on";
}

// Whole pages of letters that only their drawings tell, as old programs have written them.
TEST(ContentParas, UnreadableLinesAreSeenHoweverLowTheyAre) {
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /T 1 Tf 10 80 Td <0001020304> Tj ET BT /T 1 Tf 10 40 Td <0504030201> Tj ET",
      "/Font<</T<</Type/Font/Subtype/Type3/FontBBox[0 0 10 10]/FontMatrix[1 0 0 1 0 0]/FirstChar 0/LastChar 11"
      "/Widths[6 6 6 6 6 6 6 6 6 6 6 6]/Encoding<</Differences[0/a0/a1/a2/a3/a4/a5/a6/a7/a8/a9/a10/a11]>>"
      "/CharProcs<</a0 5 0 R/a1 5 0 R/a2 5 0 R/a3 5 0 R/a4 5 0 R/a5 5 0 R>>>>>>");
  // Object 5 again, which all letters that are used refer to: a filled box, 5 by 8 points. Neither
  // the codes nor names such as a0 tell which letters they are, so there is no text to read.
  pdf.AddStream("", "6 0 0 0 5 8 d1 0 0 5 8 re f");
  const VNKContent content = readFile(pdf);
  // Each line becomes a picture of its own, the one at 40 as well as the one at 80.
  ASSERT_EQ(content.items.size(), 2U);
  for (const DItem& item : content.items) EXPECT_TRUE(std::holds_alternative<PictureInfo>(item.what));
}

// Numbers below a line with a word above it look like a fraction, but for its letters.
TEST(ContentParas, AddressesBelowALineAreNoFormulas) {
  const VNKContent content =
      readPages({"BT /F 14 Tf 90 180 Td (Dr. Michael Miller) Tj ET BT /F 9 Tf 130 163 Td (Solicitor) Tj ET "
                 "0.6 w 30 160.5 m 280 160.5 l S BT /F 9 Tf 11 TL 190 152.5 Td (Millstr. 123) Tj T* (54321) Tj "
                 "T* (01234/4567-1) Tj T* (01234/4567-2) Tj ET "
                 "BT /F 9 Tf 6 80 Td (We have read your letter, and will answer it as soon as we can.) Tj ET"});
  // The word at 163 and the figures from 152.5 down have a line at 160.5 between them, like the
  // parts of a fraction. Each item still has to be a paragraph.
  for (const DItem& item : content.items) EXPECT_TRUE(std::holds_alternative<ParaInfo>(item.what));
}
