// Words are parted where justified lines would have too much white space, and are whole again when they have room.
#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dksettings.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dktlmake.h"
#include "tests/layout/flowingpage.h"

namespace {

// The "|" between lines in what Lines() returns is what these tests look for: "-|" is a line that
// ends in a hyphen.
const std::vector<std::string> kText = {"Each of these lines is as", "wide as all the others are",
                                        "in this narrow frame.\n"};

class WordParts : public testing::Test {
 protected:
  WordParts() { dkSettings().hyphenation = DOVRA_HYPHENATION "/hyph-en-us.tex"; }

  // Leaves hyphenate at its default, which lets words be parted; tests that want them whole switch
  // it off themselves.
  static DKTLParaProps justified() {
    DKTLParaProps props;
    props.align = DKTLAlign::Justify;
    return props;
  }
  static std::string typed(FlowingPage& page) {
    // The edge is moved directly in the galley before typing, so that the layout which Type sets
    // off already has the narrow width.
    page.story.galleys[0].box.right = 140;
    page.Type(u"all", u" incomprehensibilities notwithstanding internationalization");
    return page.Lines();
  }
  // The story as somebody finds it who opens the file.
  static void readAgain(const FlowingPage& page, const DKTLParaProps& props, DKTLStory& again) {
    DKTLSourceGalley source;
    source.galley = page.story.galleys[0];
    for (const DKTLLine& line : page.story.lines) {
      // The loop must go by reference: the last line is told from the others by its address, and a
      // copy would match none. It alone ends the paragraph, the others are wrapped.
      source.lines.push_back({{}, &line == &page.story.lines.back() ? DKTLLineEnd::Para : DKTLLineEnd::Wrap});
      for (DKText* each : line.texts)
        source.lines.back().spans.push_back({each, 0, static_cast<std::uint32_t>(dkTextGetCodeCount(each)), false});
    }
    // One set of properties is enough, since only the last line was marked as the end of a
    // paragraph.
    source.paras = {props};
    // ASSERT_EQ can stand only in a function that returns void, so the story is handed back
    // through a parameter. A failure leaves this function, not the test that called it.
    ASSERT_EQ(dkTLCreateFromTexts({&source, 1}, again), 0);
  }

 private:
  // Members are built before the constructor's body runs, so this scope already exists when the
  // path to the patterns is set.
  const DKSettingsScope settings_;
};

}  // namespace

TEST_F(WordParts, GetAHyphenAtTheEndOfALine) {
  FlowingPage page(kText, justified());
  const std::string before = page.Lines();
  const std::string lines = typed(page);
  EXPECT_NE(lines.find("-|"), std::string::npos) << lines;
  // The hyphen belongs to the line as it is shown and not to the text: read from the story, the
  // three words have none between their letters.
  const istr all = dkTLGetStr(page.story, 0, dkTLStoryEnd(page.story));
  EXPECT_NE(all.find(u"incomprehensibilities notwithstanding internationalization"), istr::npos) << "it is never read";
  // typed() put the edge at 140; the rest is tolerance for rounding.
  for (const DKTLLine& line : page.story.lines) EXPECT_LT(line.x + line.width, 140.6);
}

TEST_F(WordParts, StayWholeWhereNobodyWantsThemParted) {
  DKTLParaProps props = justified();
  // There are two switches, and either is enough. This page has the paragraph's off; the next one
  // leaves that on and turns off the document's, before anything is typed.
  props.hyphenate = false;
  FlowingPage para(kText, props);
  EXPECT_EQ(typed(para).find("-|"), std::string::npos);
  FlowingPage page(kText, justified());
  dkDocSetHyphenation(page.doc(), false);
  EXPECT_EQ(typed(page).find("-|"), std::string::npos);
}

TEST_F(WordParts, AddressesAndCommandsGetNoHyphens) {
  for (const istrview address : {u" https://incomprehensibilities/notwithstanding", u" /incomprehensibilities",
                                 u" incomprehensibilities@example.org", u" \\incomprehensibilities"}) {
    FlowingPage page(kText, justified());
    page.story.galleys[0].box.right = 140;
    page.Type(u"all", address);
    // substr(1) drops the blank that only parts the address from "all". A break inside the address
    // would put "|" into it, and then it would not be found.
    EXPECT_NE(page.Lines().find(istrtoUTF8(address.substr(1))), std::string::npos) << page.Lines();
  }
}

TEST_F(WordParts, WordsWithHyphensArePartedThereOnly) {
  for (const bool wordProcessor : {false, true}) {
    FlowingPage page(kText, justified());
    page.story.galleys[0].box.right = 140;
    page.story.habits.firstFit = wordProcessor;
    page.Type(u"all", u" self-incomprehensibilities self-internationalization");
    const std::string lines = page.Lines();
    const auto isWhole = [&lines](const char* word) { return lines.find(word) != std::string::npos; };
    // With firstFit, at least one of the two long words has to be broken, not necessarily both.
    // Without it both must be found whole, so that lines end only at the hyphens that were typed.
    EXPECT_EQ(isWhole("incomprehensibilities") && isWhole("internationalization"), !wordProcessor) << lines;
  }
}

TEST_F(WordParts, EditedTextIsSetAnewWhenPeopleChangeTheirMind) {
  FlowingPage page(kText, justified());
  const std::string parted = typed(page);
  // The switch alone moves no text: the story is reflowed with the new wish and then shown, and
  // only after that are the lines read.
  const auto wish = [&](bool on) {
    dkDocSetHyphenation(page.doc(), on);
    EXPECT_EQ(dkTLReflowEdited(page.story), 0);
    EXPECT_EQ(dkTLShow(page.story), 0);
    return page.Lines();
  };
  EXPECT_EQ(wish(false).find("-|"), std::string::npos);
  // Compared with the whole text from the first time, so the same breaks must come back, not just
  // some hyphen.
  EXPECT_EQ(wish(true), parted);
}

TEST_F(WordParts, LettersGiveBeforeBlanksBecomeHoles) {
  DKTLParaProps props = justified();
  // Without hyphens a loose line can only be filled by its blanks and by the gaps between letters,
  // which is what is measured here.
  props.hyphenate = false;
  FlowingPage page({"Each of these lines is as wide as", "all the others are in this frame.\n"}, props);
  page.Type(u"Each", u" one of those unquestionable uncharacteristic");
  // This refers into the story's own lines, so nothing may lay the story out again while it is in
  // use. readAgain takes the page as const.
  const DKTLLine& spaced = page.story.lines[0];
  ASSERT_GT(spaced.letterGap, 0);
  EXPECT_NEAR(spaced.x + spaced.width, 180, 0.1);
  const DKText* text = spaced.texts.front();
  EXPECT_NEAR(text->charSpace, spaced.letterGap, 1e-6);
  EXPECT_NEAR(text->bbox.right, 180, 1) << "the letters end where the line does";
  // Who opens the file again finds the letters as they are by themselves.
  DKTLStory again;
  readAgain(page, props, again);
  EXPECT_NEAR(again.lines[0].letterGap, spaced.letterGap, 1e-4);
  EXPECT_NEAR(again.lines[0].width, spaced.width, 0.01);
  // The gap found on reading is kept with the line. Were it in the style of the letters as well,
  // it would count as something their author chose.
  for (const DKTLChar& c : again.chars) EXPECT_EQ(again.styles[c.style].charSpace, 0);
}

TEST_F(WordParts, ALetterOverTheNextOneMovesNoOthers) {
  FlowingPage page({"Each of these lines is as wide as", "all the others are in this frame.\n"}, justified());
  // Character 1 is the "a" of "Each". 2000 thousandths move it by twice the font size, and this
  // must be set before Type lays out the line.
  page.story.chars[1].adjust = 2000;  // thousandths of the size; farther back than it is wide
  page.Type(u"Each", u" one");
  for (const DKTLLine& line : page.story.lines) EXPECT_EQ(line.letterGap, 0);
}

// Some programs set the letters of each line a little apart.
TEST_F(WordParts, LinesWithSpacedLettersStayAboveTypedText) {
  FlowingPage page({"Each of these lines is as wide as", "paragraphs on this page are, and",
                    "nevertheless ends before another", "paragraph that goes on.\n"},
                   justified());
  // "paragraph" alone would already match "paragraphs" in the second line. With "that" it is found
  // in the last one, and so the three lines before it are kept for comparison.
  const std::string before = page.Lines(), above = before.substr(0, before.find("paragraph that"));
  for (const int line : {0, 1}) page.story.lines[line].texts.front()->charSpace = 0.1;
  DKTLStory story;
  readAgain(page, justified(), story);
  ASSERT_GT(story.lines[0].letterGap, 0);
  // " goes on." has 9 characters, so this is the place behind "that". After both insertions the
  // text reads "that still goes on."
  const std::uint32_t behindThat = dkTLStoryEnd(story) - 9;
  DKTLSelection at{&story, behindThat, behindThat, false};
  for (const istrview typed : {u" ", u"still"}) {
    ASSERT_EQ(dkTLInsertText(at, typed), 0);
    ASSERT_EQ(dkTLShow(story), 0);
    EXPECT_TRUE(page.Lines().starts_with(above)) << page.Lines();
  }
}

// Their letters stand apart there. Half of such lines are wider than the cell by less than anybody could measure.
TEST_F(WordParts, JustifiedLinesInACellAllReachItsEdge) {
  DKTLParaProps props = justified();
  props.hyphenate = false;
  FlowingPage page(kText, props);
  page.story.galleys[0].ruled = true;
  page.Type(u"all", u" incomprehensibilities notwithstanding internationalization of");
  int spaced = 0;
  // Eighteen widths, from 140 to 168.9, so that the words fall into lines in many different ways.
  for (double right = 140; right < 170; right += 1.7) {
    ASSERT_EQ(dkTLGalleyResize(page.story, 0, {98, 20, 0, right}), 0);
    ASSERT_EQ(dkTLShow(page.story), 0);
    // The last line of a justified paragraph is not stretched and is left out. Adding to i, rather
    // than taking 1 from the unsigned size, also holds for a story without lines.
    for (std::size_t i = 0; i + 1 < page.story.lines.size(); ++i) {
      const DKTLLine& line = page.story.lines[i];
      if (line.gap == 0) continue;  // a word alone
      EXPECT_NEAR(line.texts.back()->bbox.right, right, 1) << page.Lines();
      spaced += line.letterGap > 0;
    }
  }
  // Makes sure that the loop has met lines with spaced letters; otherwise it could pass on
  // stretched blanks alone.
  EXPECT_GT(spaced, 3);
}

TEST_F(WordParts, StayWholeInATextWhoseAuthorPartsNone) {
  std::vector<std::string> lines(6, "All of these lines are as wide as");
  for (const bool parts : {false, true}) {
    // The second round goes on with the lines of the first, which had one put in front. Index 1 is
    // an "All" line then too, and one such line ending in a hyphen is enough to let typed words be
    // parted.
    if (parts) lines[1] = "All of these lines are as wide-";
    lines.back() = "the others are.\n";
    lines.insert(lines.begin(), "Some of these lines are as wide as");
    FlowingPage page(lines, justified());
    page.Type(u"Some", u" incomprehensibilities notwithstanding internationalization");
    const std::string now = page.Lines();
    EXPECT_EQ(now.find("-|") != std::string::npos, parts) << now;
  }
}
