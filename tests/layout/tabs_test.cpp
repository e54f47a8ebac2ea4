// Tabs: where they lead, and what leads there.
#include "corvan2/flow/frames/beginedit.h"
#include "dkd/edit/dkfields.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/layout/dktabs.h"
#include "dkd/layout/dktlmake.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/object/dknames.h"
#include "tests/layout/flowingpage.h"

namespace {

// From the frame's edge.
double placeOf(const FlowingPage& page, std::uint32_t at) {
  return dkTLGetColumn(page.story, {at, false});
}

}  // namespace

TEST(Tabs, TextStandsAtItsStop) {
  const struct {
    DKTLTab stop;
    istrview behind;  // the letter that stands
    double expected;
  } cases[] = {{{100, DKTLTabKind::Start}, u"a\t", 100},
               {{100, DKTLTabKind::End}, u"12.50", 100},
               {{100, DKTLTabKind::Decimal}, u"12", 100},
               {{100, DKTLTabKind::Centre}, u"\t", 100}};
  for (const auto& each : cases) {
    FlowingPage page({"a\n"});
    DKTLSelection all{&page.story, 0, 1};
    ASSERT_EQ(dkTLSelectChangeTab(all, nullptr, &each.stop), 0);
    page.Type(u"a", u"\t12.50");
    double place = placeOf(page, page.Behind(each.behind).last);
    if (each.stop.kind == DKTLTabKind::Centre) place = (place + placeOf(page, page.Behind(u"12.50").last)) / 2;
    EXPECT_NEAR(place, each.expected, 0.1) << static_cast<int>(each.stop.kind);
  }
}

TEST(Tabs, WithoutStopsThereIsOneEveryInch) {
  FlowingPage page({"a\n", "b\n"});
  page.Type(u"a", u"\tx");
  EXPECT_NEAR(placeOf(page, page.Behind(u"\t").last), 72, 0.1);
  page.Type(u"a", u" and some more words");
  EXPECT_NEAR(placeOf(page, page.Behind(u"\t").last), 144, 0.1);
}

TEST(Tabs, LeadToWhereTheLinesAroundGoOn) {
  FlowingPage page({"22.4.   Bread\n", "29.4.   Milk and more\n", "13.5.   Tea\n"});
  const double column = placeOf(page, page.Behind(u"22.4.   ").last);
  page.Type(u"Milk and more", u"\n6.5.\tSugar");
  EXPECT_NEAR(placeOf(page, page.Behind(u"6.5.\t").last), column, 0.1);
}

TEST(Tabs, LeadersGrowAndShrinkWithTheTitle) {
  const std::vector<std::string> contents = {"First title . . . . . . . . . . . . . . . . . . 1\n",
                                             "Second . . . . . . . . . . . . . . . . . . . . 2\n"};
  FlowingPage page(contents);
  const std::string tree = page.Tree();
  EXPECT_EQ(dkTLGetStr(page.story, 0, dkTLStoryEnd(page.story)), u"First title\t1\nSecond\t2");
  const double number = placeOf(page, page.Behind(u"First title\t").last);
  const auto dots = [&] {
    const std::string shown = page.Lines();
    return std::count(shown.begin(), shown.begin() + static_cast<std::ptrdiff_t>(shown.find("|76")), '.');
  };
  page.Type(u"First", u" and longest");
  EXPECT_LT(dots(), 10);
  EXPECT_NEAR(placeOf(page, page.Behind(u"title\t").last), number, 0.1);
  page.Delete(u" and longest", 12);
  EXPECT_EQ(page.Tree(), tree);
  page.Delete(u"First title", 6);
  EXPECT_GT(dots(), 20);
  page.SaveAndReopen(false);
}

// The indent of its paragraph is no stop for them.
TEST(Tabs, LeadersStayBetweenTwoNumbers) {
  FlowingPage page({"3. First title . . . . . . . . . . . . . . . . . . 3\n"});
  page.story.paras.front().props.start = 12;
  const double number = placeOf(page, page.Behind(u"\t").last);
  DKTLSelection title{&page.story, 2, page.Behind(u"First title").last};
  ASSERT_EQ(dkTLSelectionDelete(title), 0);
  EXPECT_NEAR(placeOf(page, page.Behind(u"\t").last), number, 0.1);
  page.Type(u"3.", u" Anew");
  EXPECT_NEAR(placeOf(page, page.Behind(u"\t").last), number, 0.1);
}

TEST(Tabs, BlanksOfAFormGetShorterWhereTheirLabelGrows) {
  FlowingPage page({"Phone:____________      Town:________________\n"});
  EXPECT_EQ(dkTLGetStr(page.story, 0, dkTLStoryEnd(page.story)), u"Phone:\t\tTown:\t") << "the white between them, too";
  const double town = placeOf(page, page.Behind(u"Phone:\t").last);
  page.Type(u"Phone", u" at home");
  EXPECT_NEAR(placeOf(page, page.Behind(u"home:\t").last), town, 0.1);
  EXPECT_NE(page.Lines().find("____"), std::string::npos) << page.Lines();
}

TEST(Tabs, LinesToWriteOnBeginRightBehindTheirLabel) {
  constexpr double kBegin = 13, kSign = 5, kEnd = 100;
  DKTLTab stop{kEnd, DKTLTabKind::End, U'_', kSign, 2};
  const DKTLLeaders line = dkTLGetLeaders(stop, kBegin, kEnd - kBegin, kSign);
  EXPECT_EQ(line.x, kBegin);
  EXPECT_NEAR(line.x + (line.count - 1) * line.step + kSign, kEnd, 0.01);
  EXPECT_LE(line.step, kSign) << "without gaps";
  stop.leader = U'.';
  EXPECT_EQ(dkTLGetLeaders(stop, kBegin, kEnd - kBegin, kSign).x, 17) << "below those of other lines";
}

TEST(Tabs, AClickOnABlankLeadsToItsBeginning) {
  FlowingPage page({"Phone:____________ Town:____________\n"});
  const Point begin = dkTLGetCaret(page.story, {6}).foot, end = dkTLGetCaret(page.story, {7}).foot;
  const auto at = [&](double share) {
    const Point point{begin.x + share * (end.x - begin.x), begin.y + 1};
    return dkTLCharNearest(page.story, page.story.pages.front().page, point).at;
  };
  EXPECT_EQ(at(0.1), 6U);
  EXPECT_EQ(at(0.7), 6U);
  EXPECT_EQ(at(0.97), 7U);
}

// A single space parts the blank from the next label.
TEST(Tabs, FillingInOneBlankLeavesTheNext) {
  FlowingPage page({"Town:____________ Name:____________\n"});
  page.Type(u"Town:", u"Hallstedt");
  const std::string shown = page.Lines();
  EXPECT_EQ(shown.find('|'), shown.size() - 1) << "one line: " << shown;
  EXPECT_NE(shown.find("____", shown.find("Name:")), std::string::npos) << shown;

  DKTLSelection on = page.Behind(u"Name:");
  const DKTLPageQuad blank = dkTLSelectionGetBBoxes({&page.story, on.last, on.last + 1}).front();
  dkTLSelectWordUnder(on, blank.page, quadCentre(blank.quad));
  EXPECT_TRUE(on.empty()) << "a double click doesn't mark the colon";
}

TEST(Tabs, AFewDotsBeforeAFigureOrABlankGiveWay) {
  const struct {
    const char* line;
    istrview read, label, typed, behind;
  } cases[] = {{"Married filing . . . . . . 76,950\n", u"Married filing\t76,950", u"filing", u" it", u"\t"},
               {"Records .   .   .   .   1 hr., 18 min.\n", u"Records\t1 hr., 18 min.", u"Records", u" it", u"\t"},
               {"Contracts (line 22)...... e. __________\n", u"Contracts (line 22)\te. \t", u"22", u" b", u"22 b)\t"},
               {"Mining...... g. ________      12. ________\n", u"Mining\tg. \t\t12. \t", u"Mining", u" it", u"it\t"}};
  for (const auto& [line, read, label, typed, behind] : cases) {
    FlowingPage page({line});
    EXPECT_EQ(dkTLGetStr(page.story, 0, dkTLStoryEnd(page.story)), read);
    const double place = placeOf(page, page.Behind(u"\t").last);
    page.Type(label, typed);
    EXPECT_NEAR(placeOf(page, page.Behind(behind).last), place, 0.1) << line;
  }
}

TEST(Tabs, ALabelThatPassesItsDotsLeavesTheBlankBehindIt) {
  FlowingPage page({"Contracts (line 22)...... e. __________\n"});
  page.Type(u"22", u" and so on");
  const std::string shown = page.Lines();
  EXPECT_EQ(shown.find('|'), shown.size() - 1) << "one line: " << shown;
  EXPECT_NE(shown.find("__", shown.find("e. ")), std::string::npos) << shown;
}

TEST(Tabs, WhatIsWrittenOnDotsStandsApartFromItsLabel) {
  for (const char* line : {"Town: ....................\n", "Town: ............ Name: ............\n"}) {
    FlowingPage page({line});
    const DKTLSelection dots = page.Behind(u"Town: ");
    const DKTLPageQuad blank = dkTLSelectionGetBBoxes({&page.story, dots.last, dots.last + 1}).front();
    EXPECT_EQ(dkTLCharNearest(page.story, blank.page, quadCentre(blank.quad)).at, dots.last);
    page.Type(u"Town: ", u"York");
    EXPECT_NE(page.Lines().find("Town: York..."), std::string::npos) << page.Lines();
  }
}

// They lead to nothing: however the lines of the sentence break, people go on writing on them.
TEST(Tabs, DotsInASentenceStayAsTheyAre) {
  const std::vector<std::string> sentences[] = {
      {"Signed by us on the ........ day of ............ 2026\n"},
      {"All of this was read aloud to both of them there and then", "signed on .................... 2026\n"}};
  for (const std::vector<std::string>& sentence : sentences) {
    FlowingPage page(sentence);
    page.Type(u"igned", u" in the old town hall at York");
    EXPECT_EQ(std::ranges::count(page.Lines(), '.'), 20) << page.Lines();
  }
}

// The longest one isn't the last.
TEST(Tabs, BlanksOfAFormMayBeDotted) {
  FlowingPage page({"Phone:................       Town:..........\n"});
  EXPECT_EQ(dkTLGetStr(page.story, 0, dkTLStoryEnd(page.story)), u"Phone:\tTown:\t");
}

TEST(Tabs, ALeaderIsSetAndChanged) {
  FlowingPage page({"a\n"});
  DKTLSelection all{&page.story, 0, 1};
  const DKTLTab dots{100, DKTLTabKind::End, U'.'}, lines{100, DKTLTabKind::End, U'_'}, none{100, DKTLTabKind::End};
  ASSERT_EQ(dkTLSelectChangeTab(all, nullptr, &dots), 0);
  page.Type(u"a", u"\t9");
  EXPECT_NE(page.Lines().find("....."), std::string::npos) << page.Lines();
  ASSERT_EQ(dkTLSelectChangeTab(all, &dots, &lines), 0);
  ASSERT_EQ(dkTLShow(page.story), 0);
  EXPECT_NE(page.Lines().find("_____"), std::string::npos) << page.Lines();
  ASSERT_EQ(dkTLSelectChangeTab(all, &lines, &none), 0);
  ASSERT_EQ(dkTLShow(page.story), 0);
  EXPECT_EQ(page.Lines().find_first_of("._"), std::string::npos) << page.Lines();
}

// An arrow may stand behind them as a text by itself.
TEST(Tabs, SomeDotsAtTheEndOfALabelGiveWayToIt) {
  FlowingPage page({"Schedule (if you have any) . . . . . .\n"});
  page.Type(u"any)", u" now");
  const std::string shown = page.Lines();
  EXPECT_EQ(shown.find('|'), shown.size() - 1) << "one line: " << shown;
  EXPECT_LT(std::ranges::count(shown, '.'), 6) << shown;
}

TEST(Tabs, DotsOfALabelThatFillsItsLineTakeNoOther) {
  FlowingPage page({"Schedule (if you have any) . . . . . .\n"});
  page.Type(u"any)", u" of rents");
  const std::string shown = page.Lines();
  EXPECT_EQ(shown.find('|'), shown.size() - 1) << "one line: " << shown;
  EXPECT_EQ(std::ranges::count(shown, '.'), 0) << shown;
}

TEST(Tabs, TheBlankBehindALabelOfTwoLinesStaysAtItsPlace) {
  FlowingPage page({"Tax: subtract line 27 from", "line 26, or zero...... 28. ________\n"});
  const double place = placeOf(page, page.Behind(u"zero\t").last);
  page.Delete(u", or zero", 9);
  EXPECT_NEAR(placeOf(page, page.Behind(u"26\t").last), place, 0.1);
}

// A title that leaves its number no room: the line is filled up to its end, and these dots are no letters.
TEST(Tabs, LeadersTrailLinesThatEndBeforeTheirTab) {
  FlowingPage page({"A title that goes on and on\n"});
  DKTLSelection all{&page.story, 0, 1};
  const double right = page.story.galleys[0].box.width();
  const DKTLTab stop{.at = right, .kind = DKTLTabKind::End, .leader = U'.', .trailing = true};
  ASSERT_EQ(dkTLSelectChangeTab(all, nullptr, &stop), 0);
  page.Type(u"on and on", u"\t1234567890");
  const std::string shown = page.Lines();
  EXPECT_NE(shown.find("on and on....."), std::string::npos) << shown;
  page.Delete(u"on and on", 7);  // now there is room beside it
  EXPECT_EQ(page.story.lines.size(), 1);
  page.Type(u"goes on", u" and on");
  EXPECT_EQ(page.Lines(), shown);
  page.SaveAndReopen(false);
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  EXPECT_EQ(dkTLGetStr(*stories[0], 0, dkTLStoryEnd(*stories[0])), u"A title that goes on and on\t1234567890");
}

TEST(Tabs, AStopCanPartAField) {
  for (const bool inField : {true, false}) {
    FlowingPage page({"a\n"});
    DKTLSelection all{&page.story, 0, 1};
    const DKTLTab stop{.at = 100, .inField = inField};
    ASSERT_EQ(dkTLSelectChangeTab(all, nullptr, &stop), 0);
    page.Type(u"a", u"\tb");
    const DKDict* field = dkTLFieldCreate(page.story.pages.front().page->doc, "Town");
    all = {&page.story, 0, 3};
    ASSERT_EQ(dkTLSelectSetField(all, static_cast<std::uint32_t>(dkDictGetInt(field, DKN.ID))), 0);
    EXPECT_EQ(dkTLFindFields(page.story).size(), inField ? 1 : 2);
  }
}

TEST(Tabs, AnEllipsisLeadsNowhere) {
  const FlowingPage page({"Wait for it . . . it comes, 1, 2, . . . . and so on.\n"});
  EXPECT_EQ(dkTLGetStr(page.story, 0, dkTLStoryEnd(page.story)).find(u'\t'), istr::npos);
}

TEST(Tabs, GapsThatEndAtAStopAreTabsAgain) {
  // The second line is the first one of a text that is set in: nothing stops it before.
  for (const auto& [gap, start] : {std::pair("-6644", 0), {"-8444", 90}}) {
    const EditedPage page(
        PdfBuilder::Page("BT /F 10 Tf 20 80 Td [(a)" + std::string(gap) + "(b c)] TJ ET", kHelvetica));
    DKTLSourceGalley source;
    source.galley.page = page.page();
    source.galley.box = {90, 20, 0, 180};
    source.lines = {{{{static_cast<DKText*>(page.At(0)), 0, 1, false}, {static_cast<DKText*>(page.At(1)), 0, 3, true}},
                     DKTLLineEnd::Para}};
    source.paras = {{}};
    source.paras[0].start = start;
    DKTLStory story;
    ASSERT_EQ(dkTLCreateFromTexts({&source, 1}, story), 0);
    EXPECT_EQ(dkTLGetStr(story, 0, 5), u"a\tb c") << start;
  }
}

TEST(Tabs, WhatEndsAtAStopBeginsBehindTheWidestGap) {
  const struct {
    const char* shown;
    std::uint32_t parted;  // characters before the widest gap, which begins another object
    istrview read;
  } cases[] = {{"[(aa)-600(bb)-8000(cc)]", 4, u"aa bb\tcc"}, {"[(aa)-8000(bb)-600(cc)]", 2, u"aa\tbb cc"}};
  for (const auto& each : cases) {
    const EditedPage page(PdfBuilder::Page("BT /F 10 Tf 20 80 Td " + std::string(each.shown) + " TJ ET", kHelvetica));
    DKTLSourceGalley source;
    source.galley.page = page.page();
    source.galley.box = {90, 20, 0, 180};
    auto *before = static_cast<DKText*>(page.At(0)), *behind = static_cast<DKText*>(page.At(1));
    ASSERT_TRUE(before && behind);
    DKTLSourceLine& line = source.lines.emplace_back();
    for (std::uint32_t at = 0; at < 6; at += 2) {
      const bool first = at < each.parted;
      const std::uint32_t from = first ? at : at - each.parted;
      line.spans.push_back({first ? before : behind, from, from + 2, at > 0});
    }
    line.end = DKTLLineEnd::Para;
    source.paras = {{.tabs = std::vector<DKTLTab>{{behind->bbox.right - 20, DKTLTabKind::End}}}};
    DKTLStory story;
    ASSERT_EQ(dkTLCreateFromTexts({&source, 1}, story), 0);
    EXPECT_EQ(dkTLGetStr(story, 0, 8), each.read);
  }
}

TEST(Tabs, TextThatRunsOnBehindANumberStaysInItsFrame) {
  FlowingPage page({"A town by the river and all that\n"});
  DKTLSelection all{&page.story, 0, 1};
  const DKTLTab stop{.at = 120, .kind = DKTLTabKind::Decimal};
  ASSERT_EQ(dkTLSelectChangeTab(all, nullptr, &stop), 0);
  page.Type(u"A", u"\t3.14");
  for (const DKTLLine& line : page.story.lines)
    EXPECT_LE(line.x + line.width, page.story.galleys[0].box.right + 1) << page.Lines();
}

// Where the next line would begin at the same place, a full one isn't parted before its text.
TEST(Tabs, TextAtTheIndentHasNoMoreRoomOnTheNextLine) {
  FlowingPage page({"Hint\n"});
  page.Type(u"Hint", u"\tmore words than there is room for");
  DKTLParaProps props = page.story.paras.front().props;
  const auto isParted = [&](double start) {
    props.start = start;
    return dkTLSetTabs(page.story, props, page.story.lines.front(), 0, 100, false).has_value();
  };
  EXPECT_FALSE(isParted(40));
  EXPECT_TRUE(isParted(0));
}
