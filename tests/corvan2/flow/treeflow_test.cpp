// Text that gets longer finds room as its page is laid out.
#include "corvan2/flow/tree/treeflow.h"

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/visual/dkborder.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// The text object begins anew, so Td counts from the origin of the page and x and y are the place
// of the first baseline. The next ones follow 16 points apart: 700, 684, 668.
std::string lines(int x, int y, const std::vector<std::string>& texts) {
  std::string content = "BT /F 12 Tf 16 TL " + std::to_string(x) + " " + std::to_string(y) + " Td ";
  for (const std::string& text : texts) content += "(" + text + ") Tj T* ";
  return content + "ET ";
}

// Three columns of rows. Only the head and the foot of the table have level lines.
PdfBuilder tableWithoutRows() {
  // Cells are named by column and row: "bmaker3" is the second cell of the row with index 3, at x
  // = 184 and y = 690 - 3 * 14 = 648.
  std::string content = "BT /F 10 Tf ";
  for (int row = 0; row < 8; ++row)
    for (int column = 0; column < 3; ++column)
      content += "1 0 0 1 " + std::to_string(104 + 80 * column) + " " + std::to_string(690 - 14 * row) + " Tm (" +
                 static_cast<char>('a' + column) + "maker" + std::to_string(row) + ") Tj ";
  content += "1 0 0 1 100 540 Tm (Table 4. Makers) Tj ET ";
  // The level lines at 702 and 687 enclose the head, and that at 588 ends the table. So the seven
  // rows between 687 and 588 have nothing drawn between them.
  for (const int y : {702, 687, 588}) content += "100 " + std::to_string(y) + " 240 .5 re f ";
  for (const int x : {100, 180, 260, 340}) content += std::to_string(x) + " 588 .5 114 re f ";
  return letterPage(content);
}

// Hebrew lines of two letters in all words, which end at one edge.
std::string hebrewLines(int right, int y, const std::vector<std::string>& texts) {
  // These are the widths of A, B and the blank in Helvetica, so the texts may have no other signs.
  constexpr double kLetter = 0.667, kBlank = 0.278;  // ems
  std::string content = "BT /H 12 Tf ";
  for (const std::string& text : texts) {
    const auto blanks = static_cast<double>(std::ranges::count(text, ' '));
    const double width = 12 * (kLetter * (static_cast<double>(text.size()) - blanks) + kBlank * blanks);
    // Each line begins as far left of the edge as it is wide. "AAB" takes 12 * 3 * 0.667 = 24
    // points, and with the edge at 490 it begins at 466. Letters are drawn from left to right, so
    // the word that is read last comes first in the string.
    content += "1 0 0 1 " + std::to_string(right - width) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
    y -= 16;
  }
  return content + "ET ";
}

}  // namespace

// The large brackets of formulas have codes that some files call blanks.
TEST(TreeFlow, SignsThatAreSeenAreNoBlanks) {
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 10 Tf 10 80 Td (Word) Tj /G 10 Tf 90 0 Td (\\() Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/G<</Type/Font/Subtype/Type1/BaseFont/Helvetica"
      "/ToUnicode 5 0 R>>>>");
  // Becomes object 5, which font G names as its ToUnicode. It maps the code of the opening
  // bracket, hexadecimal 28, to the control character U+0010.
  pdf.AddStream("", "1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfchar <28> <0010> endbfchar");
  const EditedPage edited(pdf);
  // The bracket counts as a text beside "Word", since it is drawn, whatever its code says. If it
  // were taken for a blank, only one text would be left.
  EXPECT_EQ(vnkNodeGetTexts(*vnkPageMakeTree(edited.page()).root).size(), 2U);
}

TEST(TreeFlow, ALongerCellMovesTheRowsBelowAndNoneAbove) {
  const EditedPage edited(tableWithoutRows());
  // The places looked up here have an x of three digits, so the height begins at the fifth
  // character.
  const auto heightOf = [&edited](istrview word) { return std::stoi(placeOf(edited.page(), word).substr(4)); };
  const int above = heightOf(u"cmaker2"), own = heightOf(u"cmaker3"), below = heightOf(u"cmaker4");
  // The column is 80 points wide, too narrow for both words, so the cell gets a second line.
  Typed(edited, u"bmaker3").Type(u" incorporated");
  EXPECT_EQ(heightOf(u"cmaker2"), above);
  EXPECT_EQ(heightOf(u"cmaker3"), own);
  EXPECT_LT(heightOf(u"cmaker4"), below - 8);
  // All cells of the next row keep one height, though only the middle column has grown.
  for (const istrview word : {u"amaker4", u"bmaker4"}) EXPECT_EQ(heightOf(word), heightOf(u"cmaker4"));
  // The caption had its baseline at 540 and the foot of its box 3 below. It must go down exactly
  // as far as the rows, so that the table keeps its distance to it.
  EXPECT_EQ(540 - heightOf(u"Table 4") - 3, below - heightOf(u"cmaker4"));
}

TEST(TreeFlow, TheBorderOfATextFitsItAsItGrows) {
  const EditedPage edited(letterPage(lines(72, 700, {"A short line."}) + lines(72, 600, {"Another one."})));
  DKVisual* group = nullptr;
  // The call gives the group back through its last argument. The lines after it read from that
  // group, so the test has to stop here if the call fails.
  ASSERT_EQ(dkVisAddBorderBackground(edited.page(), edited.At(0), {DKFrame::Border, 1}, group), 0);
  const auto* framed = static_cast<const DKGroup*>(group);
  // The border is the last child of the group. It is looked up on each call, so the height is the
  // one after the edit.
  const auto heightOfBorder = [framed] { return framed->last->bbox.height(); };
  const double before = heightOfBorder();
  Typed(edited, u"short").Type(u" and no longer");
  // The new words don't widen the box but wrap in it. A line of 12 points takes 1.2 * 12 = 14.4,
  // so two more make 28.8.
  EXPECT_NEAR(heightOfBorder(), before + 2 * 14.4, 1) << "two lines more";
}

// Some programs draw an image of one clear dot where a shape has no colour.
TEST(TreeFlow, TextTakesTheWhiteAboveABoxAtTheFootOfThePage) {
  const std::vector<std::string> about{"The service is run by a charity that", "has helped people here for many",
                                       "years and in all towns."};
  // The column beside it runs from 760 down to 760 - 39 * 16 = 136, past the white that the short
  // text may use.
  std::vector<std::string> beside;
  for (int i = 0; i < 40; ++i) beside.push_back("Line " + std::to_string(100 + i) + " of what others say about it.");
  PdfBuilder pdf =
      letterPage("q 260 0 0 704 30 20 cm /D Do Q " + lines(40, 760, about) + ".6 .9 .9 rg 40 40 200 220 re f 0 g " +
                     lines(50, 230, {"They helped me a lot.", "I thank them all."}) + lines(320, 760, beside),
                 std::string(kFonts) + "/XObject<</D 5 0 R>>");
  // The image is object 5 and its mask object 6. It covers 30 to 290 and 20 to 724 on the page, so
  // it lies under the white below the text as well as under the box.
  pdf.AddStream("/Type/XObject/Subtype/Image/Width 1/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8/SMask 6 0 R",
                "x");
  // The one sample is zero, which makes the image wholly clear. The string is built with a length,
  // since a literal would end at the zero and give no data.
  pdf.AddStream("/Type/XObject/Subtype/Image/Width 1/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8",
                std::string(1, '\0'));
  const EditedPage edited(pdf);
  Typed typed(edited, u"in all towns.");
  typed.Type(u" It costs nothing, and nobody has to say who they are.");
  // The text keeps its size: it takes room instead of getting smaller.
  EXPECT_EQ(typed.Size(), 12);
  // The box at the foot of the page stays. Its first baseline is at 230, and at 12 points the
  // boxes of text reach 4 below it.
  EXPECT_EQ(placeOf(edited.page(), u"They helped"), "50 226");
  // The text ended at 728 and now needs the next line: 728 - 16 - 4 = 708. The blank is part of
  // the result because x has three digits here.
  EXPECT_EQ(placeOf(edited.page(), u"who they are").substr(3), " 708");
}

TEST(TreeFlow, ABoxOfFourLinesMayHaveNothingInIt) {
  // The box is four thin filled rectangles, from 59 to 202 across and 48 to 102 up, with no text
  // inside. It must not keep the text above from growing.
  const EditedPage edited(letterPage("60 48 1 54 re f 200 48 1 54 re f 59 48.5 143 1 re f 59 100.5 143 1 re f " +
                                     lines(60, 700, {"A page with a box.", "It is empty."})));
  Typed(edited, u"with a box").Type(u"\nand a line");
  // One line down from 684 is 668, less 4 for the foot of the box of the text.
  EXPECT_EQ(placeOf(edited.page(), u"It is").substr(3), "664");
}

// Both columns have a gap at one height, and the last one ends with a button.
TEST(TreeFlow, AColumnMovesNothingInTheOneBesideIt) {
  // On the left, white parts the lines at 668 and 640; on the right the grey field begins just
  // below 668. A cut through both at that height would make rows of what are two columns.
  const EditedPage edited(letterPage(
      lines(40, 700, {"Ask us", "We are here for you,", "and like to help."}) +
      lines(40, 640,
            {"Contact", "By letter or in person", "at our desk, or call", "us in the morning,", "on weekdays."}) +
      lines(320, 700, {"Any questions?", "Write them down here.", "Your message:"}) +
      ".9 g 320 560 220 104.5 re f 0 g " + lines(320, 545, {"Send"}) +
      lines(40, 480, {"What stands below both columns, as wide as all of the page is here"})));
  const std::string button = placeOf(edited.page(), u"Send"), below = placeOf(edited.page(), u"What stands");
  // The left column ends at 576, so the new line goes to 560. The wide text stands only at 480,
  // and the white above it is enough: neither that text nor the button has to move.
  Typed(edited, u"on weekdays.").Type(u"\nOr write");
  EXPECT_EQ(placeOf(edited.page(), u"Send"), button);
  EXPECT_EQ(placeOf(edited.page(), u"What stands"), below);
}

// The white around a text is that of the text, not of the bar above it.
TEST(TreeFlow, ABoxWithABarAtItsHeadKeepsTheWhiteAtItsFoot) {
  // The box reaches from 575 to 680 and the bar fills its head from 650. The last line of the text
  // is at 604, with 29 points of white below it.
  const EditedPage edited(letterPage("40 575 300 105 re S .8 g 41 650 298 29 re f 0 g " + lines(60, 660, {"News"}) +
                                     lines(60, 620, {"There is a text in this box", "and white around it."}) +
                                     lines(40, 530, {"Below the box"})));
  const int below = std::stoi(placeOf(edited.page(), u"Below").substr(3));
  Typed(edited, u"around it.").Type(u"\nOne more line");
  // A line would fit into the white within the box, but that is kept: the box grows by the whole
  // 16 points and moves what follows by as much.
  EXPECT_EQ(std::stoi(placeOf(edited.page(), u"Below").substr(3)), below - 16);
}

// Its letters are much smaller than the title is high.
TEST(TreeFlow, ASubtitleGoesDownWithItsTitle) {
  // The subtitle stands 32 points below a title of 90. That is much white for letters of 9, but
  // little for the title, by which it has to be judged.
  const EditedPage edited(letterPage("BT /F 90 Tf 40 500 Td (Big) Tj /F 9 Tf 0 -32 Td (Small Text) Tj ET"));
  const int before = std::stoi(placeOf(edited.page(), u"Small").substr(3));
  Typed(edited, u"Big").Type(u" results of the north");
  // The title wraps, and a line of 90 points pushes the subtitle down by about its own height.
  EXPECT_LT(std::stoi(placeOf(edited.page(), u"Small").substr(3)), before - 80);
}

// Chapters have drawn numbers, each in a form of its own, and the drawing of the page goes column by column.
TEST(TreeFlow, ALongerEntryOfContentsMovesItsOwnColumnOnly) {
  std::string content;
  // The outer loop is over the columns, so the whole left one is drawn before the right one,
  // though their entries share the same heights.
  for (const int left : {40, 320})
    for (int i = 0; i < 12; ++i) {
      // After every four entries 30 more points are left: entry 3 is at 658, entry 4 at 700 - 56 -
      // 30 = 614.
      const int y = 700 - 14 * i - (i / 4) * 30;
      const auto add = [&](int x, const std::string& text) {
        content += "BT /F 9 Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" + text + ") Tj ET ";
      };
      // The drawn number stands at the first entry of each chapter, in a form and not as text.
      if (i % 4 == 0) content += "q 1 0 0 1 " + std::to_string(left) + " " + std::to_string(y + 14) + " cm /C Do Q ";
      // An entry has three texts: its number, its name, and the page, which is left + i. For entry
      // 5 on the left these are "1.5", "Matters of fsia" and "45".
      add(left + 20, std::to_string(left / 40) + "." + std::to_string(i));
      add(left + 45, std::string("Matters of ") + static_cast<char>('a' + i) + (left < 100 ? "sia" : "rica"));
      add(left + 215, std::to_string(left + i));
    }
  PdfBuilder pdf = letterPage(content, std::string(kFonts) + "/XObject<</C 5 0 R>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 14 16]", "1 0 0 rg 2 0 3 15 re f 9 0 3 3 re f");
  const EditedPage edited(pdf);
  // x may have two digits or three. With three a blank is left in front of the height, which stoi
  // skips.
  const auto heightOf = [&edited](istrview word) { return std::stoi(placeOf(edited.page(), word).substr(3)); };
  const int own = heightOf(u"fsia"), beside = heightOf(u"frica");
  Typed(edited, u"of bsia").Type(u" and all that people have told about them");
  EXPECT_LT(heightOf(u"fsia"), own - 8);
  // The page number 45 belongs to the entry "fsia", so both must still share a line after the
  // move.
  EXPECT_EQ(heightOf(u"45"), heightOf(u"fsia"));
  // "frica" is the entry at the same height in the other column, which must not follow.
  EXPECT_EQ(heightOf(u"frica"), beside);
}

// Wide lists are often printed across the paper, and shown turned.
TEST(TreeFlow, AllColumnsOfATurnedPageGoDownWithTheirRow) {
  // The matrix turns the page by a quarter: a point at x, y goes to 595 - y, x. Row 3 has y = 464
  // and so stands at 131 from the left, row 4 at 143.
  std::string content = "0 1 -1 0 595 0 cm BT /F 9 Tf ";
  for (int row = 0; row < 8; ++row)
    for (int column = 0; column < 4; ++column)
      content += "1 0 0 1 " + std::to_string(50 + 110 * column) + " " + std::to_string(500 - 12 * row) + " Tm (" +
                 static_cast<char>('a' + column) + "licence " + std::to_string(row) + ") Tj ";
  PdfBuilder pdf = letterPage(content + "ET");
  // The turn for showing is set on the page tree, and the page inherits it. With it the rows read
  // upright again.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/Rotate 90/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  // Down, as the reader sees it, is towards a larger x of the paper. So the first number of the
  // place is read, and stoi stops at the blank.
  const auto downOf = [&edited](istrview word) { return std::stoi(placeOf(edited.page(), word)); };
  const int above = downOf(u"dlicence 3"), below = downOf(u"dlicence 4");
  Typed(edited, u"blicence 3").Type(u" of an Italian restaurant");
  EXPECT_EQ(downOf(u"dlicence 3"), above);
  // Greater and not less, because x grows downwards here.
  EXPECT_GT(downOf(u"dlicence 4"), below + 8);
  for (const istrview word : {u"alicence 4", u"blicence 4", u"clicence 4"})
    EXPECT_EQ(downOf(word), downOf(u"dlicence 4")) << istrtoUTF8(word);
}

// Some programs fill the shape between two rectangles.
TEST(TreeFlow, AFrameKeepsItsThickness) {
  // The two rectangles are one path, and the even-odd fill leaves the inner one white. Its points
  // lie at four heights: 600 and 602 at the foot, 658 and 660 at the head.
  const EditedPage edited(
      letterPage("100 600 200 60 re 102 602 196 56 re f* BT /F 10 Tf 106 640 Td 12 TL (Appendix A) "
                 "Tj T* (of all) Tj T* (the papers) Tj ET"));
  Typed(edited, u"of all").Type(u"\nand more");
  for (const DKVisual* each = edited.root()->first; each; each = each->next) {
    if (each->kind != DKVisualKind::Path) continue;
    // A set holds each height once and in order, so the first is the outer edge at the foot and
    // the second the inner one.
    std::set<long> heights;
    const DKPath& path = static_cast<const DKPathObject*>(each)->path;
    for (std::uint32_t i = 0; i < path.pointCount; ++i) heights.insert(std::lround(path.points[i].y));
    ASSERT_EQ(heights.size(), 4U);
    EXPECT_LT(*heights.begin(), 595);
    // Both edges at the foot must move by the same distance. If the path were only stretched, the
    // 2 points between them would grow, and if just the lowest points moved, the foot would get as
    // thick as the line that was added.
    EXPECT_EQ(*std::next(heights.begin()), *heights.begin() + 2);
  }
}

TEST(TreeFlow, ATitleTakesItsLineAndTheColumnsBelowItAlongAndBack) {
  const EditedPage edited(
      letterPage(lines(60, 700, {"A title over two columns"}) + "60 690 480 1 re f " +
                 lines(60, 660, {"The left column is read", "first of all, and then", "the right one goes on."}) +
                 lines(320, 660, {"What stands here is read", "only when the first column", "has come to its end."})));
  // Takes the heights of both columns and the foot of the rule, in the same order on each call, so
  // that lists from before and after can be compared item by item.
  const auto places = [&edited] {
    std::vector<int> all;
    for (const istrview word : {u"The left", u"What stands"}) {
      const std::string place = placeOf(edited.page(), word);
      all.push_back(std::stoi(place.substr(place.find(' '))));
    }
    for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
      if (each->kind == DKVisualKind::Path) all.push_back(static_cast<int>(std::lround(each->bbox.bottom)));
    return all;
  };
  const std::vector<int> before = places();
  const istr more = u" that has become much longer than it was, so that it needs another line here below the first one";
  Typed typed(edited, u"over two columns");
  typed.Type(more);
  const std::vector<int> now = places();
  // The title gets one more line. The rule and both columns have to go down by about that much,
  // and none of them may stay.
  for (std::size_t i = 0; i < before.size(); ++i) EXPECT_NEAR(before[i] - now[i], 14, 3) << i;
  typed.Delete(more.size());
  // Here no tolerance is given: after the deletion each height, as a whole number, must be the old
  // one.
  EXPECT_EQ(places(), before);
}

// The strips of a background reach across the panels, and the last of these has white to spare.
TEST(TreeFlow, APanelMovesTheNextOneWhoseFootStays) {
  std::string content;
  // Six strips of 125 points from 20 up to 770, each in its own shade. Their borders fall inside
  // the panels, so they don't mark where one panel ends.
  for (int i = 0; i < 6; ++i)
    content += "." + std::to_string(60 + 3 * i) + " .8 .9 rg 20 " + std::to_string(20 + 125 * i) + " 572 125 re f ";
  // Each panel is a white ground and a line around it, as two paths. The upper reaches from 420 to
  // 760, the lower from 30 to 410.
  content += "1 g 40 420 300 340 re f 0 G 40 420 300 340 re S 40 30 300 380 re f 40 30 300 380 re S 0 g ";
  const std::vector<std::string> text{"We want to find out how people read their maps,",
                                      "and why some of them lose their way in places",
                                      "that they have known for as long as they live."};
  const EditedPage edited(letterPage(content + lines(50, 740, {"Aims of this work"}) + lines(50, 465, text) +
                                     lines(50, 390, {"What was found"}) + lines(50, 130, text)));
  const auto boxes = [&edited] {
    std::vector<Rect> found;
    // Only stroked paths count, which leaves out the strips and the white grounds. The upper panel
    // was drawn first, so it is the first in the list.
    for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
      if (each->kind == DKVisualKind::Path && static_cast<const DKPathObject*>(each)->stroke)
        found.push_back(each->bbox);
    return found;
  };
  const std::vector<Rect> before = boxes();
  Typed(edited, u"they live.").Type(u" Now it is longer by a sentence.");
  const std::vector<Rect> now = boxes();
  ASSERT_EQ(now.size(), 2);
  // One more line makes the upper panel longer at its foot, and the head of the lower one gives
  // way by as much. Its own foot stays, because there is white between its title at 390 and its
  // text at 130.
  EXPECT_NEAR(before[0].bottom - now[0].bottom, 16, 3);
  EXPECT_NEAR(before[1].top - now[1].top, 16, 3);
  EXPECT_NEAR(before[1].bottom, now[1].bottom, 0.1);
}

TEST(TreeFlow, ABoxAmongOthersGetsHigherWithItsNextParagraph) {
  std::string content;
  // The boxes are 34 high and 50 apart, so 16 points of white part them. The text stands 13 above
  // the foot of its box.
  for (int i = 0; i < 3; ++i)
    content += "60 " + std::to_string(680 - 50 * i) + " 400 34 re S " +
               lines(70, 693 - 50 * i, {"Note " + std::to_string(i) + " of those for all who come here"});
  const EditedPage edited(letterPage(content));
  Typed(edited, u"Note 0 of those for all who come here").Type(u"\nand more");
  // Stays infinite if no path is found, and then the first check on it fails.
  double foot = HUGE_VAL;
  // Only the first box reaches above 700: its head is at 680 + 34 = 714, those of the others at
  // 664 and 614.
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
    if (each->kind == DKVisualKind::Path && each->bbox.top > 700) foot = each->bbox.bottom;
  const std::string more = placeOf(edited.page(), u"and more"), next = placeOf(edited.page(), u"Note 1");
  // The new line must lie inside the box, and the next note must keep a distance from it, so the
  // box grows and the others go down.
  EXPECT_LT(foot, std::stoi(more.substr(more.find(' '))));
  EXPECT_GT(foot, std::stoi(next.substr(next.find(' '))) + 20);
}

TEST(TreeFlow, PicturesGoDownWithTheTextThatRunsAroundThem) {
  std::string content;
  // Each picture reaches from 648 to 700, less 70 for each person before it, and the three lines
  // beside it stand at 690, 674 and 658. So a person and a picture share one band of the page.
  for (int i = 0; i < 3; ++i)
    content += ".5 g 60 " + std::to_string(648 - 70 * i) + " 60 52 re f 0 g " +
               lines(130, 690 - 70 * i,
                     {"Person " + std::to_string(i) + " is somebody who works here with all",
                      "of the others, and does so", "for years by now, as we do."});
  content += lines(60, 470,
                   {"All of them are glad to see you whenever you come by on any day of the week, or",
                    "you can write to them, as many people do who live far away from here."});
  const EditedPage edited(letterPage(content));
  const auto heightOf = [&edited](istrview word) {
    const std::string place = placeOf(edited.page(), word);
    return std::stoi(place.substr(place.find(' ')));
  };
  const int before = heightOf(u"Person 2") - heightOf(u"Person 1");
  // The text beside the first picture gets longer than that picture is high, so what follows has
  // to move.
  Typed(edited, u"of the others, and does so")
      .Type(u" with more words than there is room for in lines here, and yet more");
  EXPECT_LT(heightOf(u"Person 1"), 620);
  // Persons 1 and 2 are both below the edit and must go down by the same distance.
  EXPECT_EQ(heightOf(u"Person 2") - heightOf(u"Person 1"), before);
  std::vector<double> tops;
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
    if (each->kind == DKVisualKind::Path) tops.push_back(each->bbox.top);
  ASSERT_EQ(tops.size(), 3);
  // The first picture stays at the head of its text.
  EXPECT_NEAR(tops[0], 700, 0.1);
  // The other two keep their distance to the first line of their own person, whatever way that has
  // gone.
  EXPECT_NEAR(tops[1] - heightOf(u"Person 1"), tops[2] - heightOf(u"Person 2"), 1);
}

// Every other row has a ground, and one path has the lines between all columns.
TEST(TreeFlow, GroundsOfRowsKeepTheirHeightUnderOnePathOfLines) {
  std::string content, texts;
  for (int row = 0; row < 12; ++row) {
    const int y = 700 - 26 * row;
    const std::string foot = " " + std::to_string(y - 10);
    // A ground is two rectangles, one below the name and one below the figures, and only the even
    // rows have them. They are 26 high, as the rows are, so rows without a ground fill the
    // distance between two.
    if (row % 2 == 0) content += ".8 g 60" + foot + " 100 26 re f .9 g 160" + foot + " 360 26 re f 0 g ";
    texts += lines(64, y, {"District " + std::to_string(100 + row)});
    for (int column = 0; column < 6; ++column)
      texts += lines(180 + 60 * column, y, {std::to_string(80 + row) + "." + std::to_string(column)});
  }
  // Seven upright lines from 404 to 716 go into one path, which spans all twelve rows. It has to
  // get longer as a whole, while the grounds under it have to be moved one by one.
  for (int column = 0; column < 7; ++column)
    content += std::to_string(160 + 60 * column) + " 404 m " + std::to_string(160 + 60 * column) + " 716 l ";
  const EditedPage edited(letterPage(content + "S 60 404 460 312 re S " + texts));
  // The column of the names is 100 points wide, and this name now needs two lines.
  Typed(edited, u"District 108").Type(u" or Hills");
  // In the order of drawing, the six rows with a ground give two heights each. District 108 is in
  // the row with index 8, the fifth that has one, so its rectangles have the indexes 8 and 9.
  std::vector<long> heights;
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
    if (each->kind == DKVisualKind::Path && static_cast<const DKPathObject*>(each)->fill)
      heights.push_back(std::lround(each->bbox.height()));
  ASSERT_EQ(heights.size(), 12);
  // Ten of the twelve keep the old height. The two of the edited row get higher, and by the same
  // amount, else the row would have a step in its ground.
  EXPECT_EQ(std::ranges::count(heights, 26), 10);
  EXPECT_GT(heights[8], 26);
  EXPECT_EQ(heights[8], heights[9]);
}

// Whose value is in two lines, of which no line above is a part.
TEST(TreeFlow, ALabelGoesDownWithItsValue) {
  // The label is at 684 like the first line of its value, but it belongs to a text that began at
  // 700, with nothing beside that line.
  const EditedPage edited(letterPage(lines(130, 700, {"Section 54957", "Spoken for by:"}) +
                                     lines(270, 684, {"President Lucey and", "Vice-President Kausar"}) +
                                     lines(130, 652, {"The employee is spoken for by herself."})));
  Typed(edited, u"Section 54957").Type(u"\nOf the code");
  // Label and value go from 684 to 668 together, and their boxes reach 4 lower. The second line of
  // the value keeps its 16 points below the first.
  EXPECT_EQ(placeOf(edited.page(), u"Spoken"), "130 664");
  EXPECT_EQ(placeOf(edited.page(), u"President Lucey"), "270 664");
  EXPECT_EQ(placeOf(edited.page(), u"Vice-"), "270 648");
}

// What stands above the edited text never does.
TEST(TreeFlow, OnAFullPageTheWidestWhiteBelowGivesWay) {
  std::vector<std::string> bill, notes;
  for (int i = 0; i < 24; ++i) bill.push_back("Service " + std::to_string(100 + i));
  for (int i = 0; i < 14; ++i) notes.push_back("Note " + std::to_string(100 + i) + " on what was ordered.");
  // The title is 50 points above the bill, which ends at 690 - 23 * 16 = 322. From there to the
  // notes at 268 it is 54, the widest white, and the notes go on down to 60, so they have no room
  // to give.
  const EditedPage edited(
      letterPage(lines(60, 740, {"This is the bill for May."}) + lines(60, 690, bill) + lines(60, 268, notes)));
  const std::string title = placeOf(edited.page(), u"This is"), note = placeOf(edited.page(), u"Note 100");
  Typed(edited, u"Service 110").Type(u"\nThanks.");
  EXPECT_EQ(placeOf(edited.page(), u"This is"), title);
  // The line is taken from the white between bill and notes, which goes from 54 to 38 points. The
  // notes stay on the page and at their place.
  EXPECT_EQ(placeOf(edited.page(), u"Note 100"), note);
  // 322 - 16 - 4 = 302: the last line of the bill has moved by one line and no more.
  EXPECT_EQ(placeOf(edited.page(), u"Service 123"), "60 302");
}

// Its lowest points are near the foot of the ground, which gets longer.
TEST(TreeFlow, TheCurveOfAChartKeepsItsShape) {
  const std::vector<std::string> labels{"Rates", "1200", "1000", "800",  "600",   "400",
                                        "200",   "0",    "May",  "2026", "Source"};
  // The ground reaches from 500 to 700. The curve is one stroked path between 540 and 640, whose
  // lowest points are at 540 and 542, so they might be taken for part of the foot that moves.
  const EditedPage edited(
      letterPage(".9 g 100 500 300 200 re f 0 g 120 540 m 180 620 l 240 560 l 300 640 l 380 542 l S " +
                 lines(110, 670, labels) + lines(200, 635, {"of all the years until now"})));
  Typed(edited, u"Rates").Type(u"\nand more");
  // The last label stood at 510 and is now below the old foot of the ground.
  EXPECT_LT(std::stoi(placeOf(edited.page(), u"Source").substr(4)), 500);
  // The ground is filled and the curve is stroked, which tells them apart whatever their order.
  const auto isCurve = [](const DKVisual* each) {
    return each->kind == DKVisualKind::Path && static_cast<const DKPathObject*>(each)->stroke;
  };
  const DKVisual* curve = edited.root()->first;
  while (!isCurve(curve)) curve = curve->next;
  // 640 - 540 = 100. The height is that of the points of the path itself, so one point pulled down
  // with the ground would show here.
  EXPECT_NEAR(dkPathGetBounds(static_cast<const DKPathObject*>(curve)->path).height(), 100, 0.1);
}

// Nothing tells that but its own looks, and no more white is above it than between other things.
TEST(TreeFlow, TheFootOfAnOnlyPageStaysWhereTextGetsShorter) {
  std::string content = "BT /F 9 Tf ";
  // Sixty lines from 760 down to 760 - 59 * 12 = 52, numbered 100 to 159.
  for (int line = 0; line < 60; ++line)
    content += "1 0 0 1 60 " + std::to_string(760 - 12 * line) + " Tm (" + std::to_string(100 + line) +
               " goes on with words that are as long as those of all others here, to its end) Tj ";
  // The foot is a dark bar from 20 to 34 with white words in it, close below the last line of the
  // text.
  const EditedPage edited(letterPage(content +
                                     "ET 0 0 .6 rg 60 20 400 14 re f 1 g BT /F 7 Tf 1 0 0 1 64 25 Tm (74) Tj "
                                     "1 0 0 1 90 25 Tm (Income Fund) Tj 1 0 0 1 400 25 Tm (funds.example) Tj ET"));
  const std::string foot = placeOf(edited.page(), u"Income"), above = placeOf(edited.page(), u"158");
  Typed(edited, u" 130 goes on with words that are as long as those of all others here, to its end").Delete(81);
  // The text above the foot does move up, so the next check is not met just because nothing
  // happened.
  EXPECT_NE(placeOf(edited.page(), u"158"), above);
  EXPECT_EQ(placeOf(edited.page(), u"Income"), foot);
}

// Left behind, they would part the words that come there.
TEST(TreeFlow, BlanksGoAlongWhereLettersAreDrawnOneByOne) {
  // Each sign is a text object of its own, the blanks too. Courier at 10 points has signs of 6
  // points, so the sign k of a row stands at 60 + 6 * k.
  const std::vector<std::string> texts{"All boats are in", "No sail is up", "Wind comes at noon", "We row out then",
                                       "A man is at the oar"};
  std::string content = "0.5 w ";
  // Six level lines, 32 points apart, make five rows of one cell. Each text has its baseline 15
  // points below the line above it.
  for (int y = 552; y <= 712; y += 32) content += "54 " + std::to_string(y) + " m 306 " + std::to_string(y) + " l S ";
  for (const char* x : {"54 ", "306 "}) content += std::string(x) + "552 m " + x + "712 l S ";
  content += "BT /F 10 Tf ";
  for (std::size_t i = 0; i < texts.size(); ++i)
    for (std::size_t k = 0; k < texts[i].size(); ++k)
      content += "1 0 0 1 " + std::to_string(60 + 6 * k) + " " + std::to_string(697 - 32 * i) + " Tm (" + texts[i][k] +
                 ") Tj ";
  const EditedPage edited(letterPage(content + "ET", "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  Typed(edited, u"in").Type(u"\nthe\nbay");
  // Blanks and other signs are kept apart, each by the baselines on which they are drawn.
  std::set<long> words, blanks;  // their baselines
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
    if (each->kind == DKVisualKind::Text)
      (vnkTextIsBlank(each) ? blanks : words).insert(std::lround(static_cast<const DKText*>(each)->matrix.f));
  // The second row stood at 665. No letter may be left there, since the first row has grown by two
  // lines.
  EXPECT_FALSE(words.contains(697 - 32)) << "it has moved";
  EXPECT_GE(blanks.size(), 4U);
  // Each baseline that has a blank must also have letters; a blank left behind would have one of
  // its own. The sets are sorted, which includes() needs.
  EXPECT_TRUE(std::ranges::includes(words, blanks));
}

TEST(TreeFlow, WhatStandsBelowTextFromTheRightMakesRoomForIt) {
  const std::string rules = "100 600 m 500 600 l S 100 620 m 500 620 l S 100 640 m 500 640 l S ";
  // Each case puts something else below the same Hebrew text, and all of it has to go down as one.
  const struct {
    const char* what;
    std::string content;
  } cases[] = {
      {"English", lines(60, 630, {"Below stands a text in English", "of two lines."})},
      {"a table", rules + hebrewLines(490, 626, {"AAB"}) + hebrewLines(300, 626, {"BBA"}) +
                      hebrewLines(490, 606, {"ABB"}) + hebrewLines(300, 606, {"BAA"})},
      {"a picture", ".5 g 200 560 150 80 re f 0 g "},
      {"a box", "60 560 480 80 re S " + hebrewLines(530, 610, {"BBAA AABB BABA", "ABA BAB"})},
      {"a list", "BT /F 12 Tf 1 0 0 1 530 630 Tm (\\225) Tj 1 0 0 1 530 614 Tm (\\225) Tj ET " +
                     hebrewLines(520, 630, {"BBAA AABB BABA", "ABA BAB"})},
  };
  for (const auto& below : cases) {
    // Names the case in the message if a check below fails.
    SCOPED_TRACE(below.what);
    const EditedPage edited(letterPage(
        hebrewLines(540, 700, {"ABAB BABA AABB BBAA ABAB BABA AABB BBAA ABAB BABA AABB BBAA", "ABBA BAB AB"}) +
            below.content,
        "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>/H<</Type/Font/Subtype/Type1"
        "/BaseFont/Helvetica/Encoding<</Differences[65/uni05D0/uni05D1]>>>>>>"));
    // Groups are left out, since their foot is that of their parts. The list follows the order of
    // drawing, in which the text comes first and what stands below it last.
    const auto getFeet = [&edited] {  // as they are drawn
      std::vector<double> feet;
      for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
        if (each->kind != DKVisualKind::Group) feet.push_back(each->bbox.bottom);
      return feet;
    };
    std::vector<double> before = getFeet();
    // The edited text stands at 700 and 684, so its feet lie above 660, while those of the things
    // below it are lower. Only the latter are kept.
    std::erase_if(before, [](double foot) { return foot > 660; });
    istr more;
    for (int i = 0; i < 40; ++i) more += u" \u05D0\u05D1\u05D0\u05D1";
    // The word looks the same from both sides, so it is found whether letters are taken as drawn
    // or as read. It stands leftmost in the last line and thus ends the paragraph, which grows by
    // 200 signs.
    Typed(edited, u"\u05D0\u05D1\u05D1\u05D0").Type(more);
    std::vector<double> now = getFeet();
    ASSERT_GE(now.size(), before.size());
    // The typed text may have added objects in front, so only the last ones are compared, as many
    // as there were before. The check above makes sure that there are enough of them.
    now.erase(now.begin(), now.end() - std::ssize(before));
    EXPECT_GT(before.front() - now.front(), 30);
    // The first one tells how far it went, and the others must have gone equally far, so a bullet
    // stays with its item and a line with its table.
    for (std::size_t i = 0; i < now.size(); ++i)
      EXPECT_NEAR(before[i] - now[i], before.front() - now.front(), 0.1) << i;
  }
}

// It is as long as the words of the full cell above it.
TEST(TreeFlow, TheHeadOfATableWithinACellIsNoLineUnderTheTextAbove) {
  // The outer table has level lines at 714, 696.5 and 660. The inner one lies in its lower left
  // cell, from 676 to 696, so its head is only half a point below the line of the outer one.
  const EditedPage edited(letterPage(lines(100, 700, {"A cell that is full of words"}) + lines(104, 684, {"Inner"}) +
                                     lines(270, 684, {"Beside"}) +
                                     "96 714 304 .5 re f 96 696.5 304 .5 re f 96 660 304 .5 re f "
                                     "96 660 .5 54 re f 260 660 .5 54 re f 400 660 .5 54 re f "
                                     "101 696 148 .5 re f 101 676 148 .5 re f 101 676 .5 20 re f 249 676 .5 20 re f"));
  // The lines of the inner table are 148 wide and those of the outer one 304. Head and foot of the
  // inner table have the same width, but the head was drawn first and is found first.
  const auto headOfInner = [&edited] {
    for (const DKVisual* each = edited.root()->first; each; each = each->next)
      if (std::fabs(each->bbox.width() - 148) < 1) return each->bbox.top;
    return 0.0;
  };
  const double head = headOfInner(), inner = std::stoi(placeOf(edited.page(), u"Inner").substr(4));
  Typed(edited, u"full of words").Type(u" and of more words");
  const double down = inner - std::stoi(placeOf(edited.page(), u"Inner").substr(4));
  EXPECT_GT(down, 8);
  // The head goes down as far as the word in its cell. Left behind, it would strike through the
  // longer text above.
  EXPECT_NEAR(head - headOfInner(), down, 1);
}

// Two lines in the middle may be parted by hand, as on a certificate: a shorter name doesn't bring the next word up.
TEST(TreeFlow, LinesOfACertificateBreakWhereTheyDid) {
  const EditedPage edited(letterPage(
      "BT /F 34 Tf 1 0 0 1 226 680 Tm (Certificate) Tj /F 12 Tf 1 0 0 1 247.7 631 Tm (This is to certify that) Tj /F "
      "26 "
      "Tf 1 0 0 1 223 589.5 Tm (Anna Schmidt) Tj /F 12 Tf 1 0 0 1 169.4 559.4 Tm (has completed the course Bookkeeping "
      "for Beginners) Tj 1 0 0 1 237 535.6 Tm (on 1 June 2026 in Berlin.) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>>>"));
  // Exactly the last word is taken away. The line gets shorter, which would leave room for the
  // word "on" from the line below.
  Typed(edited, u"Beginners").Delete(9);
  // Both ends of the last line must still have one height, so none of its words has gone up alone.
  EXPECT_EQ(placeOf(edited.page(), u"on 1 June").substr(4), placeOf(edited.page(), u"Berlin").substr(4));
}

TEST(TreeFlow, ANewItemMakesRoomAmongThoseBelowAnother) {
  // Bullets and words are separate texts. Items have their bullet at 90 and their words at 108,
  // examples at 108 and 126, and the lines are 14 points apart.
  const EditedPage edited(
      letterPage("BT /F 12 Tf 1 0 0 1 72 700 Tm (The least of it may be any of these:) Tj 1 0 0 1 90 686 Tm (\\267) Tj "
                 "1 0 0 1 108 "
                 "686 Tm (The same for all) Tj 1 0 0 1 108 672 Tm (\\267) Tj 1 0 0 1 126 672 Tm (Example: four) Tj 1 0 "
                 "0 1 90 658 Tm "
                 "(\\267) Tj 1 0 0 1 108 658 Tm (Another for each) Tj 1 0 0 1 108 644 Tm (\\267) Tj 1 0 0 1 126 644 Tm "
                 "(Example: five "
                 "or six) Tj 1 0 0 1 90 630 Tm (\\267) Tj 1 0 0 1 108 630 Tm (Found by the program) Tj ET"));
  // Taken before the edit, as the place that the example below the new item should reach.
  const std::string next = placeOf(edited.page(), u"Found");
  typeBehind(edited.page(), u"Another for each", u"\n");
  // The example stood at 644. The empty new item takes that line, and the example goes to 630,
  // where "Found" stood before: both heights are 626.
  EXPECT_EQ(placeOf(edited.page(), u"Example: five"), "126 626");
  EXPECT_EQ(next, "108 626");
}

// What office programs leave between lines needs no room at the foot of a page.
TEST(TreeFlow, ALineFitsWhenItsLettersDo) {
  constexpr int kLines = 33;  // there is room for one more, and the next paragraph wants two
  // The last of the 33 lines is at 774.1 - 32 * 21.6 = 82.9. One more comes to 61.3, and a second
  // would come to 39.7.
  constexpr double kFirst = 774.1, kPitch = 21.6;
  const auto page = [](int first, int count) {
    std::string content = "BT /F 12 Tf ";
    for (int i = 0; i < count; ++i)
      content +=
          "1 0 0 1 57 " + std::to_string(kFirst - kPitch * i) + " Tm (" + std::to_string(first + i) +
          (i % 3 == 2 ? " ends it.) Tj " : " goes on with words that reach to the end of their line, as all do) Tj ");
    return content + "ET";
  };
  // Font, descriptor and font file become the objects 7, 8 and 9 in the order in which they are
  // added below. The first of them is named here already.
  PdfBuilder pdf = pages(page(100, kLines), page(200, 9), "/Font<</F 7 0 R>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  pdf.Add("<</Type/Font/Subtype/TrueType/BaseFont/DejaVuSans/FontDescriptor 8 0 R" + evenWidths() + ">>");
  pdf.Add("<</Type/FontDescriptor/FontName/DejaVuSans/Flags 32/FontFile2 9 0 R>>");
  // The test needs this font at this path.
  pdf.AddStream("", readWholeFile("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"));
  const EditedPage edited(pdf);
  typeBehind(edited.page(), u"132 ends it.", u"\nOne more");
  // The first new line still fits on its page. The one typed behind it doesn't and has to be on
  // the next page, not on both.
  EXPECT_NE(placeOf(edited.page(), u"One more"), "");
  typeBehind(edited.page(), u"One more", u"\nAnd another");
  EXPECT_EQ(placeOf(edited.page(), u"And another"), "");
  EXPECT_NE(placeOf(edited.page(1), u"And another"), "");
}

// Cells may hold lists, whose bullets are texts by themselves.
TEST(TreeFlow, AnItemMovesNothingInTheCellBesideIt) {
  std::string content = "72 400 470 0.8 re f 72 720 470 0.8 re f ";
  // Three upright lines make two cells of one row, from 400 to 720. The items on both sides share
  // their heights, but each cell is a list for itself.
  for (const int x : {72, 307, 541}) content += std::to_string(x) + " 400 0.8 320 re f ";
  for (const int x : {90, 325})
    for (int i = 0; i < 8; ++i)
      content += lines(x, 690 - 14 * i, {"\\225"}) +
                 lines(x + 18, 690 - 14 * i, {std::to_string(x + i) + " is an item of the list"});
  const EditedPage edited(letterPage(content));
  const std::string beside = placeOf(edited.page(), u"330 is"), below = placeOf(edited.page(), u"94 is");
  Typed(edited, u"92 is an item of the list").Type(u" that goes on in a second line of its cell");
  EXPECT_EQ(placeOf(edited.page(), u"330 is"), beside);
  // The items below the edited one do move, so the list made room in its own cell.
  EXPECT_NE(placeOf(edited.page(), u"94 is"), below);
}

// Such tables are drawn column by column, and only grounds behind every other row show these.
TEST(TreeFlow, StripesShowTheRowsOfATable) {
  std::string content;
  for (const auto& [x, name] : {std::pair(60, "Name"), std::pair(160, "Place"), std::pair(260, "Price")}) {
    for (int y = 700; y > 600; y -= 24) {
      const std::string left = std::to_string(x) + " ", row = std::to_string(y);
      // The rows are at 700, 676, 652, 628 and 604. Divided by 48, the first, third and fifth
      // leave 28 and get a ground, the others leave 4.
      if (y % 48 == 28) content += ".8 .9 1 rg " + left + std::to_string(y - 8) + " 100 24 re f 0 g ";
      // The two Td add up, so the words begin 4 points inside their column.
      content += "BT /F 9 Tf 4 0 Td " + left + row + " Td (" + name + row + ") Tj ET ";
    }
  }
  const EditedPage edited(letterPage(content));
  const std::string before = placeOf(edited.page(), u"Name652");
  Typed(edited, u"Place676").Type(u" and some words more than it has");
  const std::string name = placeOf(edited.page(), u"Name652"), place = placeOf(edited.page(), u"Place652");
  EXPECT_NE(name, before);
  // The names were drawn long before the places, but both cells of row 652 must end at one height.
  EXPECT_EQ(name.substr(name.find(' ')), place.substr(place.find(' ')));
}

// They have columns, which were drawn one after the other.
TEST(TreeFlow, TextsBelowStripesAreNoRowsOfTheirTable) {
  std::string content;
  // Six cells with grounds, in two rows that touch: 700 to 724 and 724 to 748. The table ends
  // there.
  for (const int y : {700, 724})
    for (const int x : {60, 220, 380})
      content += ".8 .9 1 rg " + std::to_string(x) + ' ' + std::to_string(y) + " 160 24 re f 0 g BT /F 10 Tf " +
                 std::to_string(x + 5) + ' ' + std::to_string(y + 8) + " Td (Cell) Tj ET ";
  for (const auto& [x, name, lines] : {std::tuple(60, "Left", 9), std::tuple(320, "Right", 15)})
    for (int line = 0; line < lines; ++line)
      content += "BT /F 10 Tf " + std::to_string(x) + ' ' + std::to_string(650 - 12 * line - 10 * (line / 3)) +
                 " Td (" + name + std::to_string(line) + " goes on with some more words) Tj ET ";
  const EditedPage edited(letterPage(content));
  const std::string beside = placeOf(edited.page(), u"Right8"), below = placeOf(edited.page(), u"Left8");
  Typed(edited, u"Left3").Type(kSentence, 2);
  EXPECT_EQ(placeOf(edited.page(), u"Right8"), beside);
  EXPECT_NE(placeOf(edited.page(), u"Left8"), below);
}

// Some programs draw a page from top to bottom, whatever columns it has.
TEST(TreeFlow, AColouredColumnIsNoTableWithTheTextBesideIt) {
  constexpr std::pair<const char*, int> kCases[] = {
      {"1 g 0 0 595 842 re f ", 16},           // the sheet
      {".2 .3 .5 rg 0 792 595 50 re f ", 16},  // the head of the page
      {".9 g 180 0 415 792 re f ", 13},        // the other column, which has lines of its own
  };
  for (const auto& [ground, pitch] : kCases) {
    std::string content = ground + std::string(".8 .9 1 rg 0 0 180 792 re f 0 g ");
    // Each line draws a skill on the left and then the work on the right within one text object,
    // as the rows of a table would be drawn.
    for (int line = 0; line < 10; ++line) {
      const std::string y = std::to_string(750 - 16 * line), number = std::to_string(line);
      content += "BT /F 10 Tf 1 0 0 1 30 " + y + " Tm (Skill" + number + ") Tj ";
      if (line % 3 < 2)
        content +=
            "1 0 0 1 210 " + std::to_string(750 - pitch * line) + " Tm (Work" + number + " was done in many towns) Tj ";
      content += "ET ";
    }
    const EditedPage edited(letterPage(content));
    const std::string beside = placeOf(edited.page(), u"Skill9");
    Typed(edited, u"Work1").Type(kSentence, 4);
    // The skills stay, whatever ground lies behind the page. The ground in the message tells which
    // case failed.
    EXPECT_EQ(placeOf(edited.page(), u"Skill9"), beside) << ground;
  }
}

// It gets no higher when the title beside it does.
TEST(TreeFlow, AFieldBesideATitleKeepsItsHeight) {
  // The field is a stroked rectangle at the height of the title, with a word in it that is a text
  // of its own.
  const EditedPage edited(letterPage(
      "BT /F 14 Tf 50 700 Td (Our Team) Tj ET q 0.5 G 400.5 696.5 120 16 re S Q BT /F 8 Tf 404 702 Td (Search) Tj ET "
      "BT /F 10 Tf 14 TL 50 660 Td (People are our strength, and we have many of them here) Tj T* (in all rooms) Tj "
      "ET"));
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"Our Team").Type(u"\nAnd Friends");
  // The field is the one drawn thing on this page, so the first entry below is the field.
  ASSERT_EQ(vnkPageFindDrawn(edited.page()).size(), 1U);
  // The rectangle is 16 high, and a line of 1 point, half of it outside on either side, makes that
  // 17.
  EXPECT_NEAR(vnkPageFindDrawn(edited.page())[0].box.height(), 17, 1);
  // The text below had its baseline at 660. It goes down with the title, so the title did get its
  // second line while the field stayed as it was.
  EXPECT_LT(std::stoi(placeOf(edited.page(), u"People").substr(3)), 655);
}
