// Where pages are cut: lines and pictures go to the next one whole, grounds are cut, and what belongs together stays
// so.
#include "corvan2/flow/tree/stripcut.h"

#include <cmath>

#include "corvan2/flow/tree/cuthabits.h"
#include "corvan2/flow/tree/fixedplaces.h"
#include "corvan2/flow/tree/overlays.h"
#include "corvan2/flow/tree/striplearn.h"
#include "corvan2/flow/tree/takenodes.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/tree/nodeslike.h"
#include "corvan2/page/tree/pagetree.h"
#include "tests/corvan2/flowingpages.h"

namespace {

VNKStripThing line(double from, int para) {
  return {VNKStripKind::Line, 0, 100, from, from + 10, 10, para};
}
VNKStripThing thing(VNKStripKind kind, double from, double to, double left = 0, double right = 100) {
  return {kind, left, right, from, to};
}

std::string cut(std::vector<VNKStripThing> things, VNKStripHabits habits = {}) {
  vnkStripCut(things, {50}, habits);
  std::string told;
  for (const VNKStripThing& each : things) {
    told += std::to_string(each.page) + ":" + std::to_string(std::lround(each.at)) + " ";
    if (each.kind == VNKStripKind::Ground)
      told += "to " + std::to_string(each.last) + ":" + std::to_string(std::lround(each.end)) + " ";
  }
  return told;
}

}  // namespace

TEST(StripCut, FormulasStayWhole) {
  std::vector<VNKStripThing> things{line(0, 0), line(20, 1), line(28, 2), line(42, 3), line(60, 4)};
  EXPECT_EQ(cut(things), "0:0 0:20 0:28 1:0 1:18 ");
  for (const std::size_t i : {1, 2, 3}) things[i].row = &things;  // a fraction with a root below it
  EXPECT_EQ(cut(things), "0:0 1:0 1:8 1:22 1:40 ");
}

// Each cell may have its own piece of the line between them, and letters begin within its thickness.
TEST(StripCut, OfTwoRowsTheLowerOneGoesByItself) {
  const auto rule = [](double at, double left) { return thing(VNKStripKind::Whole, at, at, left, left + 50); };
  const auto side = [](double from, double at) { return thing(VNKStripKind::Ground, from, from + 20, at, at); };
  VNKStripThing one = line(21, 0), other = line(40.3, 1);
  one.right = other.right = 40;
  std::vector<VNKStripThing> things{line(0, 2),    one,          other,        rule(20, 0),  rule(20, 50),
                                    rule(40, 0),   rule(40, 50), rule(60, 0),  rule(60, 50), side(20, 50),
                                    side(20, 100), side(40, 50), side(40, 100)};
  vnkStripCut(things, {50}, {});
  EXPECT_EQ(things[1].page, 0);
  EXPECT_EQ(things[2].page, 1);
  EXPECT_EQ(things[5].page, 0) << "it closes the upper one";
}

// A browser has its lower line on the page where its text is.
TEST(StripCut, ARowWhoseFootHasNoRoomGoesWithItsLine) {
  std::vector<VNKStripThing> things{line(0, 0), line(34, 1), thing(VNKStripKind::Whole, 51, 52),
                                    thing(VNKStripKind::Ground, 30, 52, 0, 0)};
  vnkStripCut(things, {50}, {.feet = true});
  EXPECT_EQ(things[1].page, 1);
  EXPECT_EQ(things[2].page, 1);
}

// Such as the closing brackets of a program, of which none stands right above the next one.
// Its upright lines run on beside the next row.
TEST(StripCut, ARowThatIsHigherThanItsTextIsNotCut) {
  const auto rule = [](double at) { return thing(VNKStripKind::Whole, at, at); };
  std::vector<VNKStripThing> things{line(0, 0), rule(20),    line(21, 1),
                                    rule(60),   line(61, 2), thing(VNKStripKind::Ground, 20, 100, 0, 0)};
  vnkStripCut(things, {50}, {});
  EXPECT_EQ(things[2].page, 1);
  things[3].from = things[3].to = 45;
  vnkStripCut(things, {50}, {});
  EXPECT_EQ(things[2].page, 0);
}

TEST(StripCut, LinesOfAParagraphKeepTheirOrderWhateverTheirIndents) {
  std::vector<VNKStripThing> things{line(8, 0), line(18, 0), line(28, 0), line(38, 0),
                                    thing(VNKStripKind::Ground, 0, 60)};
  things[2].left = 50, things[3].right = 50;
  vnkStripCut(things, {50}, {.feet = true});
  EXPECT_EQ(things[1].page, 0);
  EXPECT_EQ(things[2].page, 1);
  EXPECT_EQ(things[3].page, 1);
}

// Nothing is cut for ever.
TEST(StripCut, ARowMayBeHigherThanItsPage) {
  VNKStripThing high = line(35, 0);
  high.to = 120;
  EXPECT_NE(cut({thing(VNKStripKind::Whole, 30, 30), thing(VNKStripKind::Ground, 0, 125, 0, 0), high}), "");
}

TEST(StripCut, WhatHasNoRoomBeginsTheNextPage) {
  const auto paras = [](std::initializer_list<int> numbers) {
    std::vector<VNKStripThing> lines;
    for (const int number : numbers) lines.push_back(line(10.0 * static_cast<double>(lines.size()), number));
    return lines;
  };
  EXPECT_EQ(cut(paras({0, 0, 0, 1, 1, 2, 2})), "0:0 0:10 0:20 0:30 0:40 1:0 1:10 ");
  // No line of a paragraph stands alone, unless its program lets it.
  EXPECT_EQ(cut(paras({0, 0, 0, 1, 1, 1})), "0:0 0:10 0:20 1:0 1:10 1:20 ");
  EXPECT_EQ(cut(paras({0, 0, 0, 1, 1, 1}), {.first = true, .last = true}), "0:0 0:10 0:20 0:30 0:40 1:0 ");
  EXPECT_EQ(cut(paras({0, 0, 0, 0, 1, 1})), "0:0 0:10 0:20 0:30 1:0 1:10 ");
  // Browsers rather leave the last line of three alone than send them all on.
  EXPECT_EQ(cut(paras({0, 0, 0, 1, 1, 1}), {.feet = true}), "0:0 0:10 0:20 0:30 0:40 1:0 ");
  std::vector<VNKStripThing> parted = paras({0, 0, 0, 0, 1, 1});
  parted[4].parts = true;  // and its author's program has parted these
  EXPECT_EQ(cut(parted), "0:0 0:10 0:20 0:30 0:40 1:0 ");
  std::vector<VNKStripThing> title = paras({0, 0, 0, 0, 1, 2, 2});
  title[4].title = true;
  EXPECT_EQ(cut(title), "0:0 0:10 0:20 0:30 1:0 1:10 1:20 ");
  // White above the cut goes, and so does a page that its author has ended.
  EXPECT_EQ(cut({line(0, 0), line(10, 1), line(55, 2), line(65, 3)}), "0:0 0:10 1:0 1:10 ");
  std::vector<VNKStripThing> ended = paras({0, 1, 2});
  ended[1].needs = HUGE_VAL;
  EXPECT_EQ(cut(ended), "0:0 1:0 1:10 ");
}

// Though each of its lines is a paragraph by itself.
TEST(StripCut, ARowOfAFewLinesStaysWhole) {
  const auto rule = [](double at) { return thing(VNKStripKind::Whole, at, at + 0.2); };
  EXPECT_EQ(cut({line(0, 0), line(10, 0), line(20, 0), rule(30.2), line(31, 1), line(41, 2), rule(51.6)}),
            "0:0 0:10 0:20 0:30 1:0 1:10 1:21 ");
}

// As word processors end a text in columns.
TEST(StripCut, TheLastColumnsEndAtOneHeight) {
  std::vector<VNKStripThing> lines;
  for (int i = 0; i < 4; ++i) lines.push_back(line(10 * i, i));
  EXPECT_EQ(cut(lines, {.level = 2}), "0:0 0:10 1:0 1:10 ");
  for (int i = 4; i < 13; ++i) lines.push_back(line(10 * i, i));
  EXPECT_EQ(cut(lines, {.level = 2}), "0:0 0:10 0:20 0:30 0:40 1:0 1:10 1:20 1:30 1:40 2:0 2:10 3:0 ");
}

// Rounded places make it a hair higher.
TEST(StripCut, OfColumnsThatAreEquallyLowTheFirstOneHasTheLineMore) {
  std::vector<VNKStripThing> lines;
  for (int i = 0; i < 5; ++i) lines.push_back(line(10 * i, i));
  lines[2].to += 0.15;
  EXPECT_EQ(cut(lines, {.level = 2}), "0:0 0:10 0:20 1:0 1:10 ");
}

TEST(StripCut, ColumnsOfTheLastPageShareWhatIsTyped) {
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 12) + column(105, 90, 12, 12) + "ET",
                                "BT /F 5 Tf " + column(10, 90, 24, 6) + column(105, 90, 30, 6) + "ET"));
  enlarge(edited);
  const std::string head = placeOf(edited.page(1), u"130");
  Typed typed(edited, u"131 goes", 1);
  typed.Type(kSentence, 2);
  EXPECT_EQ(placeOf(edited.page(1), u"130").substr(0, 3), "26 ") << "of two more lines one is in each column";
  typed.Delete(2 * kSentence.size());
  EXPECT_EQ(placeOf(edited.page(1), u"130"), head);
}

TEST(StripCut, GroundsAreCutAndPicturesAreNot) {
  using enum VNKStripKind;
  EXPECT_EQ(cut({thing(Ground, 20, 85), line(25, 0), line(35, 1), line(45, 2), line(55, 3), line(80, 4)}),
            "0:20 to 1:40 0:25 0:35 1:0 1:10 1:35 ");
  EXPECT_EQ(cut({line(0, 0), thing(Whole, 15, 52), line(54, 1)}), "0:0 1:0 1:39 ");
  // A box doesn't begin without anything in it.
  EXPECT_EQ(cut({line(0, 0), thing(Ground, 35, 75), line(45, 1), line(55, 2)}), "0:0 1:0 to 1:40 1:10 1:20 ");
  // Nor does it end so: its last line goes along, or its last two where more of their paragraph stay.
  const std::vector<VNKStripThing> small{thing(Ground, 20, 60), line(25, 0), line(35, 0), line(62, 1)};
  EXPECT_EQ(cut(small, {.feet = true}), "0:20 to 1:25 0:25 1:0 1:27 ");
  const std::vector<VNKStripThing> card{thing(Ground, 0, 52), line(2, 0), line(12, 0), line(22, 0), line(32, 0)};
  EXPECT_EQ(cut(card, {.feet = true}), "0:0 to 1:30 0:2 0:12 1:0 1:10 ");
  // A browser may draw a line below each row, which is the foot of that.
  const std::vector<VNKStripThing> row{line(0, 0), line(38, 1), thing(Whole, 51, 52)};
  EXPECT_EQ(cut(row), "0:0 0:38 1:0 ");
  EXPECT_EQ(cut(row, {.rules = true}), "0:0 1:0 1:13 ");
  // Cells of a row go together, and another column stays.
  EXPECT_EQ(cut({line(0, 0), thing(Line, 41, 55, 0, 40), thing(Line, 41, 49, 50, 100)}), "0:0 1:0 1:0 ");
}

// A page of a browser: paragraphs of three lines, and a card that the page cuts.
static std::string textOf(int first, int count, int left = 50) {
  std::string text = "BT /F 10 Tf 14 TL 1 0 0 1 " + std::to_string(left) + " 767.5 Tm ";
  for (int i = first; i < first + count; ++i)
    text += "(" + std::to_string(100 + i) + (i % 3 == 2 ? " ends it" : " goes on with many words to its very en") +
            static_cast<char>('a' + i % 26) + ") Tj T* ";
  return text + "ET ";
}

TEST(StripCut, ACardThatAPageCutsGrowsOnTheNextOneAndComesBack) {
  PdfBuilder pdf = letterPage("0.9 g 40 64 300 154 re f 0 g " + textOf(0, 51));
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  pdf.Add(std::string("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<") + kFonts + ">>>>");
  pdf.AddStream("", "0.9 g 40 638 300 140 re f 0 g " + textOf(51, 18));
  EditedPage edited(pdf);
  const DrawnPage first(edited.doc(), 2), second(edited.page(1)->doc, 2);
  const std::string last = placeOf(edited.page(1), u"168");
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"150"), "") << "had no room any more";
  EXPECT_NE(placeOf(edited.page(1), u"150"), "");
  EXPECT_NE(placeOf(edited.page(1), u"168"), last);
  edited.SaveAndReopen(false);
  EXPECT_NE(placeOf(edited.page(1), u"150"), "");
  Typed again(edited, u"by hand.");
  again.Delete(kSentence.size());
  EXPECT_EQ(placeOf(edited.page(1), u"150"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"168"), last);
  EXPECT_EQ(first.Difference(DrawnPage(edited.doc(), 2)), 0);
}

static PdfBuilder twoPages(const std::string& first, const std::string& second) {
  PdfBuilder pdf = pages(first, second);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  return pdf;
}

// One page alone doesn't tell why it ends with the first line of a paragraph.
TEST(StripCut, MostPagesTellHowTheirProgramEndsThem) {
  const auto learn = [](int first, std::initializer_list<int> lines) {
    PdfBuilder pdf = letterPage("");
    std::string kids;
    for (const int count : lines) {
      const int content = pdf.AddStream("", textOf(first, count));
      kids += std::to_string(pdf.Add("<</Type/Page/Parent 2 0 R/Contents " + std::to_string(content) +
                                     " 0 R/Resources<<" + kFonts + ">>>>")) +
              " 0 R ";
      first += count;
    }
    pdf.Replace(2,
                "<</Type/Pages/Kids[" + kids + "]/Count " + std::to_string(lines.size()) + "/MediaBox[0 0 595 842]>>");
    const EditedPage edited(pdf);
    const std::optional<VNKCutHabits> known = vnkStripFindCutHabits({edited.page(), 1, nullptr, {}});
    return known ? std::string(known->first ? "first " : "") + (known->last ? "last" : "") : "unknown";
  };
  EXPECT_EQ(learn(1, {51, 51, 51, 51, 20}), "first ");
  EXPECT_EQ(learn(2, {51, 51, 51, 51, 20}), "last");
  EXPECT_EQ(learn(1, {50, 51, 51, 51, 20}), "") << "there was room for one more line";
  EXPECT_EQ(learn(1, {51, 20}), "unknown");
}

TEST(StripCut, ANameBesideTheTitleOfEachPageStaysThere) {
  const std::string title = "BT /F 10 Tf 250 800 Td (Curriculum) Tj ";
  const EditedPage edited(
      twoPages(title + "ET " + textOf(0, 50), title + "200 3 Td (Katie Smith) Tj ET " + textOf(50, 9)));
  const std::string name = placeOf(edited.page(1), u"Katie"), first = placeOf(edited.page(1), u"150");
  Typed(edited, u"103 goes").Type(kSentence, 4);
  EXPECT_NE(placeOf(edited.page(1), u"149"), "");
  EXPECT_NE(placeOf(edited.page(1), u"150"), first);
  EXPECT_EQ(placeOf(edited.page(1), u"Katie"), name);
}

// Bullets say nothing: two pages of lists aren't one text that somebody has typed into.
TEST(StripCut, ATitleAboveAListIsNoHeadOfItsPage) {
  const auto list = [](const std::string& title, const std::string& says) {
    std::string text = "BT /F 10 Tf 60 780 Td (" + title + ") Tj ";
    for (int i = 0; i < 20; ++i)
      text += (i == 0 ? "16 -18 Td" : "-12 -18 Td") + std::string(" (\\267) Tj 12 0 Td (") +
              (i < 19 ? says + std::to_string(i) : "Bugs") + ") Tj ";
    return text + "ET";
  };
  const EditedPage edited(twoPages(list("Release 7", "Bug "), list("Older ones", "News ")));
  const VNKPageTree first = vnkPageMakeTree(edited.page()), second = vnkPageMakeTree(edited.page(1));
  std::unordered_set<const DKVisual*> typed;
  for (const VNKNode* text : vnkNodeGetTexts(*first.root)) typed.insert(text->visuals.front());
  for (const DKVisual* each : vnkTreeFindSame(second, first, typed)) EXPECT_NE(vnkVisualGetLetters(each), u"Olderones");
}

TEST(StripCut, AFigureInAFrameOfLinesGoesWithItsCaption) {
  std::string frame = "BT /F 10 Tf 100 130 Td (Drawn) Tj 0 -50 Td (Figure 1: A frame.) Tj ET ";
  for (const char* line : {"50 170 m 300 170", "50 100 m 300 100", "50 100 m 50 170", "300 100 m 300 170"})
    frame += std::string(line) + " l S ";
  const EditedPage edited(twoPages(textOf(0, 42) + frame, textOf(42, 30)));
  Typed(edited, u"103 goes").Type(kSentence);
  ASSERT_NE(placeOf(edited.page(1), u"Figure 1"), "");
  EXPECT_NE(placeOf(edited.page(1), u"Drawn"), "");
}

// Two of them had room where one mostly parts paragraphs, and the next text had none.
TEST(StripCut, BlankLinesAtTheFootOfAPageGoOnWhenTheTextAboveThemGetsLonger) {
  const auto page = [](int begin, int end) {
    std::string content = "BT /F 10 Tf ";
    for (int i = begin; i < end; ++i)
      if (i % 4 < 3)
        content += "1 0 0 1 50 " + std::to_string(760 - 14 * (i - begin)) + " Tm (" + std::to_string(i) +
                   (i % 4 == 2 ? " ends it.) Tj "
                               : " goes on with words that reach to the end of their line, all of them do) Tj ");
    return content + "ET";
  };
  const EditedPage edited(twoPages(page(100, 147), page(202, 215)));
  EXPECT_EQ(placeOf(edited.page(1), u"202 ends"), "50 757");
  typeBehind(edited.page(), u"102 ends it.",
             u" And so it goes on, with more words than this line has room for, so that the text gets one more");
  EXPECT_EQ(placeOf(edited.page(1), u"202 ends"), "50 743");
}

TEST(StripCut, LinesOfAProgramThatDoNotFillTheirColumnAreParagraphs) {
  const EditedPage edited(letterPage(
      "BT /F 10 Tf 14 TL 50 700 Td (A text that is as wide as all of the others are, for it goes on in the next line) "
      "Tj T* (and ends there.) Tj /F 8 Tf 20 -20 Td 11 TL (begin) Tj T* (something) Tj T* (end) Tj ET"));
  VNKReadStrip strip{{edited.page(), 0, nullptr, {}}};
  ASSERT_TRUE(vnkStripRead(strip));
  std::string paras;
  for (const VNKStripThing& thing : strip.things) paras += std::to_string(thing.para);
  EXPECT_EQ(paras, "00123");
}

// Browsers show their pages through a window, and cut them at its foot.
// A text that goes on below it tells that its program has put it there.
TEST(StripCut, AFigureAtTheHeadOfAPageStaysThere) {
  std::string second = textOf(50, 30);
  second.replace(second.find("767.5"), 5, "590");  // where it begins
  second += "0.7 g 60 640 200 138 re f 0 g BT /F 10 Tf 60 624 Td (Figure 1: All of the gardens.) Tj ET ";
  const EditedPage edited(twoPages(textOf(0, 50), second));
  const std::string caption = placeOf(edited.page(1), u"Figure 1"), first = placeOf(edited.page(1), u"150");
  Typed(edited, u"103 goes").Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(1), u"Figure 1"), caption);
  EXPECT_EQ(placeOf(edited.page(1), u"148"), first) << "whose paragraph goes along";
}

// Typesetters draw no blanks between words, and never part a table. Word processors do so between its rows.
TEST(StripCut, ATableOfATypesetterStaysWhole) {
  const auto findPages = [](const std::string& blank) {
    std::string text = "BT /F 5 Tf 6 TL 10 92 Td ", rules;
    for (int i = 0; i < 11; ++i)
      text += "[(" + std::to_string(100 + i) + ")" + blank + "(words)" + blank + "(that)" + blank + "(say)" + blank +
              "(much)" + blank + "(of)" + blank + "(it)" + blank + "(all.)] TJ T* ";
    text += "0 -2 Td (One) Tj 40 0 Td (row) Tj -40 -8 Td (Two) Tj 40 0 Td (rows) Tj ET ";
    for (const char* y : {"29", "21", "13"}) rules += std::string("8 ") + y + " 80 0.4 re f ";
    for (const char* side : {"8", "46", "87.6"})
      for (const char* y : {"13", "21"}) rules += std::string(side) + " " + y + " 0.4 8 re f ";
    const PaperPage edited(pages(text + rules, "BT /F 5 Tf " + column(10, 90, 20, 8) + "ET"));
    Typed(edited, u"103").Type(u" and so this line needs some more room");
    return placeOf(edited.page(), u"One").empty() + 10 * placeOf(edited.page(), u"Two").empty();
  };
  EXPECT_EQ(findPages("-278"), 11);
  EXPECT_EQ(findPages("-1( )"), 10);
}

TEST(StripCut, ASinglePageOfABrowserGoesOnWhereThatCutsIt) {
  const EditedPage edited(letterPage("q 28 56 539 758 re W n 0.9 g 28 40 539 774 re f 0 g " + textOf(0, 51) + "Q"));
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence);
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 2);
  EXPECT_EQ(placeOf(edited.page(), u"150"), "");
  EXPECT_NE(placeOf(dkDocGetPage(edited.doc(), 1), u"150"), "");
}

// What is drawn at the edge of the paper stays there.
TEST(StripCut, ASinglePageThatIsFullGoesOnToANewOneAndComesBack) {
  const EditedPage edited(
      letterPage(textOf(0, 50) + "0 0 .6 rg 0 0 595 40 re f 1 g BT /F 10 Tf 50 16 Td (Smile) Tj ET"));
  const DrawnPage before(edited.doc(), 2);
  const std::string foot = placeOf(edited.page(), u"Smile");
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence, 4);
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 2);
  EXPECT_EQ(placeOf(edited.page(), u"Smile"), foot);
  EXPECT_EQ(placeOf(edited.page(), u"149"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"149").substr(0, 3), "50 ");
  typed.Delete(4 * kSentence.size());
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 1);
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 2)), 0);
}

// Its text begins below a box, and the next page has none.
TEST(StripCut, WhatGoesOnToANewPageStaysAtItsHeadWhileOneTypes) {
  std::string content = "0.5 w 50 420 490 370 re S BT /F 16 Tf 60 760 Td (Agenda) Tj ET BT /F 10 Tf 50 390 Td 13 TL ";
  for (int i = 100; i < 126; ++i) content += "(Matter " + std::to_string(i) + " is new) Tj T* ";
  const EditedPage edited(letterPage(content + "ET"));
  Typed typed(edited, u"Matter 104 is new");
  typed.Type(kSentence, 14);
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 2);
  const std::string last = placeOf(edited.page(1), u"Matter 125");
  ASSERT_NE(last, "");
  EXPECT_GT(std::stoi(last.substr(last.find(' '))), 700) << last;
}

TEST(StripCut, ColumnsOfAnOnlyPageShareWhatIsTyped) {
  const EditedPage edited(letterPage(textOf(0, 12) + textOf(12, 12, 310)));
  const std::string head = placeOf(edited.page(), u"112");
  Typed typed(edited, u"116 goes");
  typed.Type(kSentence, 4);
  EXPECT_EQ(placeOf(edited.page(), u"112").substr(0, 3), "50 ") << "a paragraph is no longer than four more lines";
  typed.Delete(4 * kSentence.size());
  EXPECT_EQ(placeOf(edited.page(), u"112"), head);
}

// Its program lets lines of paragraphs stand alone: the last one of the second does so at the head of the next column.
TEST(StripCut, ColumnsWithALoneLineShareWhatIsTyped) {
  const auto draw = [](int first, int count, int left) {
    std::string text = "BT /F 10 Tf 14 TL 1 0 0 1 " + std::to_string(left) + " 767.5 Tm ";
    for (int i = first; i < first + count; ++i)
      text += "(" + std::to_string(100 + i) +
              (i == 5 || i == 8 || i == 11 ? " ends it" : " goes on with many words to its very en") +
              static_cast<char>('a' + i) + ") Tj T* ";
    return text + "ET ";
  };
  const EditedPage edited(letterPage(draw(0, 8, 50) + draw(8, 8, 310)));
  Typed(edited, u"109 goes").Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"108").substr(0, 3), "50 ") << "of 17 lines the first column has 9";
  EXPECT_EQ(placeOf(edited.page(), u"109").substr(0, 3), "310");
}

// It stands in a line that is higher than itself, and keeps the white of that.
TEST(StripCut, AButtonDoesNotTouchTheHeadOfItsPage) {
  const EditedPage edited(letterPage("q 28 56 539 758 re W n 0.9 g 28 40 539 774 re f 0 g " + textOf(0, 48) +
                                     "0.5 0.7 1 rg 50 69 90 18 re f 0 g BT /F 10 Tf 60 74 Td (Press here) Tj ET Q"));
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"103 goes").Type(kSentence);
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 2);
  const std::string button = placeOf(edited.page(1), u"Press");
  ASSERT_NE(button, "");
  EXPECT_NEAR(std::stoi(button.substr(3)), 814 - 10 - 15, 2);
}

// Browsers make a form of what is see-through, with all that is in it.
TEST(StripCut, ASeeThroughButtonGoesToTheNextPageAsAWhole) {
  PdfBuilder pdf = letterPage("q 28 56 539 758 re W n 0.9 g 28 40 539 774 re f 0 g " + textOf(0, 48) + "/B Do Q",
                              std::string(kFonts) + "/XObject<</B 5 0 R>>");
  pdf.AddStream(
      std::string("/Type/XObject/Subtype/Form/BBox[0 0 595 842]/Group<</S/Transparency>>/Resources<<") + kFonts + ">>",
      "0.5 0.7 1 rg 50 62 90 18 re f 0 g BT /F 10 Tf 60 67 Td (Press here) Tj ET");
  EditedPage edited(pdf);
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"103 goes").Type(kSentence);
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 2);
  EXPECT_EQ(placeOf(edited.page(), u"Press"), "");
  EXPECT_NE(placeOf(edited.page(1), u"Press"), "");
  EXPECT_EQ(placeOf(edited.page(), u"147").substr(0, 2), "50");
  edited.SaveAndReopen(false);
  EXPECT_NE(placeOf(edited.page(1), u"Press"), "");
}

// They drop the white above what begins a page: it was as high as the room that was left.
TEST(StripCut, ATitleComesBackToThePageOfABrowserWithTheWhiteAboveIt) {
  const std::string window = "q 28 56 539 758 re W n ";
  PdfBuilder pdf = letterPage(window + textOf(0, 48) + "Q");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  pdf.Add(std::string("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<") + kFonts + ">>>>");
  pdf.AddStream("", window + "BT /F 16 Tf 50 799 Td (The Title) Tj ET " + textOf(48, 18) + "Q");
  const EditedPage edited(pdf);
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed typed(edited, u"its very enm");
  typed.Delete(90);  // two lines
  EXPECT_EQ(placeOf(edited.page(1), u"Title"), "");
  const std::string last = placeOf(edited.page(), u"147"), title = placeOf(edited.page(), u"Title");
  ASSERT_NE(title, "");
  EXPECT_GT(std::stoi(last.substr(3)) - std::stoi(title.substr(3)), 40);
}

// Other programs read a page in the order in which it is drawn, and browsers draw a word in parts.
TEST(StripCut, LinesThatComeToAPageAreReadBeforeWhatWasThere) {
  const EditedPage edited(twoPages(textOf(0, 51), "BT /F 10 Tf 1 0 0 1 50 767.5 Tm (T) Tj 6 0 Td (ags follow) Tj ET"));
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"103 goes").Type(kSentence, 2);
  istr said;
  const DKGroup* root = dkPageGetContent(edited.page(1))->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Text && !each->excluded) said += vnkVisualGetLetters(each);
  EXPECT_TRUE(said.starts_with(u"1")) << istrtoUTF8(said);
  EXPECT_TRUE(said.ends_with(u"Tagsfollow")) << istrtoUTF8(said);
}

// As a browser prints them: each through one window.
static PdfBuilder pagesOfBrowser(const std::string& first, const std::string& second) {
  const std::string window = "q 28 56 539 758 re W n ";
  PdfBuilder pdf = letterPage(window + first + "Q");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  pdf.Add(std::string("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<") + kFonts + ">>>>");
  pdf.AddStream("", window + second + "Q");
  return pdf;
}

TEST(StripCut, WhatTwoPagesOfABrowserBeginWithAlikeIsNoHeadOfANewOne) {
  const auto title = [](int y) { return "BT /F 10 Tf 50 " + std::to_string(y) + " Td (Example of it) Tj ET "; };
  const EditedPage edited(pagesOfBrowser(title(799) + textOf(0, 51), title(796) + textOf(51, 51)));
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"160 goes", 1).Type(kSentence);
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 3);
  EXPECT_NE(placeOf(edited.page(2), u"201"), "");
  EXPECT_EQ(placeOf(edited.page(2), u"Example"), "");
}

// Each column is cut by itself, and not the page as a whole.
TEST(StripCut, ColumnsOfABrowserGoOnInTheNextOnes) {
  const EditedPage edited(pagesOfBrowser(textOf(0, 51) + textOf(51, 51, 310), textOf(102, 51) + textOf(153, 51, 310)));
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"103 goes").Type(kSentence, 2);
  EXPECT_TRUE(placeOf(edited.page(), u"150").starts_with("310 ")) << placeOf(edited.page(), u"150");
  EXPECT_TRUE(placeOf(edited.page(1), u"201").starts_with("50 ")) << placeOf(edited.page(1), u"201");
  EXPECT_NE(placeOf(edited.page(1), u"201"), placeOf(edited.page(1), u"202"));
}

// A list with white between its items, which have drawn bullets.
static std::string itemsOf(int first, int count, int top = 804) {
  std::string content;
  for (int i = first; i < first + count; ++i, top -= 24)
    content += "60 " + std::to_string(top + 2) + " 3 3 re f BT /F 10 Tf 72 " + std::to_string(top) + " Td (" +
               std::to_string(100 + i) + std::string(5, static_cast<char>('a' + i % 26)) + " is one) Tj ET ";
  return content;
}

// Between two boxes of a browser is the larger one of their margins, which went where the page was cut.
TEST(StripCut, AnItemComesBackToThePageOfABrowserAsFarBelowItsListAsOthers) {
  const EditedPage edited(pagesOfBrowser(itemsOf(0, 31), itemsOf(31, 5)));
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"129ddddd is one").Type(kSentence, 14);
  const std::string last = placeOf(edited.page(1), u"130"), next = placeOf(edited.page(1), u"131");
  ASSERT_NE(last, "") << "there is no room for it any more";
  EXPECT_NEAR(std::stoi(last.substr(3)) - std::stoi(next.substr(3)), 24, 2);
}

// A sign before the first one makes no difference, and they are as high as they stand apart.
TEST(StripCut, TwoLinesOfAnItemAreOneParagraph) {
  const std::string item =
      "60 86 3 3 re f BT /F 10 Tf 11 TL 72 84 Td (This item has as many words as there is room for in the column of "
      "its "
      "text, which is quite wide, and ends) Tj T* (below them.) Tj ET ";
  const EditedPage edited(pagesOfBrowser(itemsOf(0, 30) + item, itemsOf(31, 5)));
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  VNKReadStrip strip{{edited.page(), 1, nullptr, {}}};
  ASSERT_TRUE(vnkStripLearn(strip));
  const VNKStripThing *first = nullptr, *last = nullptr;
  for (std::size_t i = 0; i < strip.things.size(); ++i) {
    if (strip.things[i].kind != VNKStripKind::Line || strip.items[i].page != 0) continue;
    first = last;
    last = &strip.things[i];
  }
  ASSERT_TRUE(first && last);
  EXPECT_EQ(first->para, last->para);
  EXPECT_NEAR(last->from, first->to, 0.1);
}

// What a line has more than its letters is above and below them, and the odd pixel below.
TEST(StripCut, LinesOfABrowserReachAsFarAsTheirFontAndTheirLeadingSay) {
  std::string widths;
  for (int i = 32; i <= 126; ++i) widths += "500 ";
  const std::string font = "/Font<</F<</Type/Font/Subtype/TrueType/BaseFont/Own/FirstChar 32/LastChar 126/Widths[" +
                           widths +
                           "]/FontDescriptor<</Type/FontDescriptor/FontName/Own/Flags 32/Ascent 880/Descent -210>>>>>>";
  const std::string text(100, 'a');
  const EditedPage edited(letterPage("q 28 56 539 758 re W n BT /F 10 Tf 15 TL 1 0 0 1 40 700 Tm (" + text +
                                         ") Tj T* (" + text + ") Tj T* (ends) Tj ET Q",
                                     font));
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  VNKReadStrip strip{{edited.page(), 0, nullptr, {}}};
  ASSERT_TRUE(vnkStripRead(strip));
  const auto line = std::ranges::find(strip.things, VNKStripKind::Line, &VNKStripThing::kind);
  ASSERT_NE(line, strip.things.end());
  EXPECT_NEAR(line->up, 9 + 2, 0.01);
  EXPECT_NEAR(line->to - line->from, 15, 0.01);
}

// Browsers print what has its place in their window on each page anew, beside or over the text that goes on.
TEST(StripCut, AMenuAtTheSideOfAWindowStaysThereOnAllPages) {
  const std::string menu =
      "0.9 g 28 56 92 758 re f 0 g BT /F 10 Tf 24 TL 36 700 Td (Begin here) Tj T* (All files) Tj T* (Help) Tj ET ";
  const EditedPage edited(pagesOfBrowser(textOf(0, 49, 130) + menu, textOf(49, 18, 130) + menu));
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"103 goes").Type(kSentence, 16);
  EXPECT_NE(placeOf(edited.page(1), u"148"), "") << "the text has gone on";
  for (const istrview entry : {u"Begin", u"Help"})
    EXPECT_EQ(placeOf(edited.page(0), entry), placeOf(edited.page(1), entry));
  const VNKPageTree tree = vnkPageMakeTree(edited.page(1));
  const auto texts = vnkNodeGetTexts(*tree.root);
  const auto entry =
      std::ranges::find(texts, u"Allfiles", [](const VNKNode* text) { return vnkTextGetLetters(*text); });
  ASSERT_NE(entry, texts.end());
  const std::string place = placeOf(edited.page(1), u"All files");
  ASSERT_EQ(vnkPageTakeNodes(edited.page(1), {(*entry)->visuals.front()}), 0);
  EXPECT_EQ(placeOf(edited.page(1), u"Help"), place) << "it leaves no hole";
}

// It makes room for itself alone, whatever stands beside it.
TEST(StripCut, AMenuAtTheSideOfAWindowIsAPageOfItsOwn) {
  const std::string menu =
      "0.9 g 28 56 92 758 re f 0 g BT /F 10 Tf 14 TL 36 697.5 Td (Begin here) Tj T* (All files) Tj T* (Help) Tj ET ";
  const EditedPage edited(pagesOfBrowser(textOf(0, 49, 130) + menu, textOf(49, 18, 130) + menu));
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  const VNKPageTree all = vnkPageMakeTree(edited.page());
  for (const VNKNode* text : vnkNodeGetTexts(*all.root)) {
    const std::optional<VNKPageTree> own = vnkPageReadOverlay(edited.page(), rectCentre(text->box));
    ASSERT_EQ(own.has_value(), text->box.left < 100);
    EXPECT_EQ(own ? vnkNodeGetTexts(*own->root).size() : 3, 3U);
  }
}

// It is one menu for its author, though each page shows it.
TEST(StripCut, AMenuAtTheSideOfAWindowChangesOnAllPages) {
  const std::string menu =
      "0.9 g 28 56 92 758 re f 0 g BT /F 10 Tf 24 TL 36 697.5 Td (Begin) Tj T* (All files) Tj T* (Help) Tj ET ";
  EditedPage edited(pagesOfBrowser(textOf(0, 40, 130) + menu, textOf(40, 18, 130) + menu));
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"Begin").Type(u" now");
  EXPECT_NE(placeOf(edited.page(1), u"Begin now"), "");
  EXPECT_EQ(vnkPageGetText(edited.page(1)).text.find(u"Begin now"),
            vnkPageGetText(edited.page(1)).text.rfind(u"Begin"));
  Typed(edited, u"103 goes").Type(u" now");
  EXPECT_EQ(placeOf(edited.page(1), u"103"), "") << "only menus are on all pages";
  const VNKPageTree tree = vnkPageMakeTree(edited.page());
  const auto texts = vnkNodeGetTexts(*tree.root);
  const auto entry =
      std::ranges::find(texts, u"Allfiles", [](const VNKNode* text) { return vnkTextGetLetters(*text); });
  ASSERT_NE(entry, texts.end());
  ASSERT_EQ(vnkPageTakeNodes(edited.page(), {(*entry)->visuals.front()}), 0);
  edited.SaveAndReopen(false);
  EXPECT_EQ(placeOf(edited.page(1), u"All files"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"Help"), placeOf(edited.page(), u"Help"));
}

// It is no part of the text, which no page could hold with it.
TEST(StripCut, APictureBehindAllPagesStaysThere) {
  const std::string fonts = std::string(kFonts) + "/XObject<</I 7 0 R>>";
  const std::string begin = "q 28 56 539 758 re W n q 539 0 0 758 28 56 cm /I Do Q ";
  PdfBuilder pdf = letterPage(begin + textOf(0, 51) + "Q", fonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + fonts + ">>>>");
  pdf.AddStream("", begin + textOf(51, 9) + "Q");
  pdf.AddStream("/Type/XObject/Subtype/Image/Width 1/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8", "w");
  const EditedPage edited(pdf);
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"103 goes").Type(kSentence);
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 2);
  EXPECT_NE(placeOf(edited.page(1), u"150"), "");
  ASSERT_EQ(vnkPageFindDrawn(edited.page(1)).size(), 1U);
  EXPECT_NEAR(vnkPageFindDrawn(edited.page(1))[0].box.top, 814, 0.1);
}

// It has no end: its last entries go where nobody sees them, and no white gives way.
TEST(StripCut, AMenuAtTheSideOfAWindowKeepsItsWhiteAtTheFootOfThePage) {
  const std::string menu =
      "0.9 g 28 56 92 758 re f 0 g BT /F 10 Tf 40 TL 36 144 Td (Begin here) Tj T* (All files) Tj T* (Help) Tj ET ";
  const EditedPage edited(pagesOfBrowser(textOf(0, 49, 130) + menu, textOf(49, 18, 130) + menu));
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  const std::string help = placeOf(edited.page(), u"Help");
  Typed(edited, u"Begin here").Type(u" and now go on with it", 4);
  const std::string next = placeOf(edited.page(), u"All files"), last = placeOf(edited.page(), u"Help");
  EXPECT_LT(std::stoi(last.substr(3)), std::stoi(help.substr(3)) - 5);
  EXPECT_EQ(std::stoi(next.substr(3)) - std::stoi(last.substr(3)), 40);
}

// Words of cards beside each other go on to the next page on the grounds that these have there, though the second one
// is drawn after the words of the first. Grounds that are see-through are forms.
TEST(StripCut, CardsThatAPageCutsTakeTheirWordsAlong) {
  const auto card = [](int left, int foot, int high, const std::string& words) {
    const std::string x = std::to_string(left);
    return "q 1 0 0 1 " + x + " " + std::to_string(foot) + " cm /B" + std::to_string(high) +
           " Do Q BT /F 10 Tf 20 TL " + std::to_string(left + 10) + " " + std::to_string(foot + high - 18) + " Td " +
           words + "ET ";
  };
  const std::string window = "q 28 56 539 758 re W n ",
                    fonts = std::string(kFonts) + "/XObject<</B54 7 0 R/B40 8 0 R>>";
  PdfBuilder pdf = letterPage(window + textOf(0, 47) + card(50, 56, 54, "(Left one) Tj T* (Left two) Tj ") +
                                  card(300, 56, 54, "(Right one) Tj T* (Right two) Tj ") + "Q",
                              fonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + fonts + ">>>>");
  pdf.AddStream("", window + card(50, 774, 40, "(Left end) Tj ") + card(300, 774, 40, "(Right end) Tj ") + "Q");
  for (const char* high : {"54", "40"})
    pdf.AddStream(std::string("/Type/XObject/Subtype/Form/BBox[0 0 200 ") + high + "]/Group<</S/Transparency>>",
                  std::string("0.9 g 0 0 200 ") + high + " re f");
  const EditedPage edited(pdf);
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"103 goes").Type(kSentence);
  ASSERT_NE(placeOf(edited.page(1), u"Right two"), "");
  const DKGroup* root = dkPageGetContent(edited.page(1))->root;
  bool isOnGround = false, isThere = false;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind == DKVisualKind::Path && !each->excluded) isOnGround |= each->bbox.left > 290;
    const bool isText = each->kind == DKVisualKind::Text && vnkVisualGetLetters(each) == u"Righttwo";
    isThere |= isText && isOnGround;
  }
  EXPECT_TRUE(isThere);
}

// A line under a link may be longer than what is seen of it.
TEST(StripCut, ALineUnderWordsStaysAsThinAsItWas) {
  const std::string rule = "q 50 600 100 40 re W n 50 625 400 0.7 re f Q ";
  const EditedPage edited(pagesOfBrowser(textOf(0, 51) + rule, textOf(51, 18)));
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  ASSERT_EQ(vnkPageFindDrawn(edited.page()).size(), 1U);
  Typed(edited, u"103 goes").Type(kSentence);
  ASSERT_EQ(vnkPageFindDrawn(edited.page()).size(), 1U);
  EXPECT_LT(vnkPageFindDrawn(edited.page())[0].box.height(), 1);
  EXPECT_LT(vnkPageFindDrawn(edited.page())[0].box.top, 615);
}

// A picture that needs most of a page leaves white on the one before. The window that a browser shows each page through
// tells how much, though it cuts nothing.
TEST(StripCut, PagesOfABrowserHoldMoreTextAndShapesStayAsTheyAre) {
  const std::string window = "q 28 56 539 758 re W n ";
  PdfBuilder pdf = letterPage(window + textOf(0, 29) + "Q");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 7 0 R]/Count 3/MediaBox[0 0 595 842]>>");
  for (const std::string content : {"6", "8"}) {
    pdf.Add("<</Type/Page/Parent 2 0 R/Contents " + content + " 0 R/Resources<<" + kFonts + ">>>>");
    pdf.AddStream("", window + "50 410 m 450 410 l 250 800 l f BT /F 10 Tf 50 395 Td (Tent " + content + ") Tj ET Q");
  }
  const EditedPage edited(pdf);
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"103 goes").Type(kSentence);
  EXPECT_NE(placeOf(edited.page(), u"128"), "");
  const std::vector<VNKDrawn> drawn = vnkPageFindDrawn(edited.page(1));
  ASSERT_EQ(drawn.size(), 1U);
  EXPECT_NEAR(drawn[0].box.height(), 390, 0.1);
}

// Slides and chapters begin where their author wants them to.
TEST(StripCut, APageThatBeginsWithMuchWhiteStaysWhenTheOneBeforeGetsLonger) {
  const std::string window = "q 28 56 539 758 re W n ";
  PdfBuilder pdf = letterPage(window + textOf(0, 20) + "Q");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  pdf.Add(std::string("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<") + kFonts + ">>>>");
  pdf.AddStream("", window + "BT /F 10 Tf 60 660 Td (Basement) Tj 0 -14 Td (It has some more.) Tj ET Q");
  const EditedPage edited(pdf);
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  const std::string before = placeOf(edited.page(1), u"Basement");
  Typed(edited, u"103 goes").Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(1), u"Basement"), before);
}
