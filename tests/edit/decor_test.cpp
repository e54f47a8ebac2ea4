// Lines under letters and through them.
#include "corvan2/flow/frames/beginedit.h"
#include "dkd/document/dksettings.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/layout/dkdecor.h"
#include "dkd/visual/dkvispaint.h"
#include "tests/driver/findwords.h"
#include "tests/layout/flowingpage.h"

namespace {

// These tests check that lines under and through letters are properties of the text: they are
// found in a page's drawings, grow and shrink with their words, break with the lines of text and
// survive saving. Most of them lay out this text, with or without a drawn rectangle, then edit it
// and look at colours at single points, at the page's tree or at the number of paths in it.
// Formats are set on a selection and reach the page once the story is shown. Tests that save and
// reopen look their words up again afterwards, as the stories are then new ones.
const std::vector<std::string> kText = {"The quick brown fox jumps over the", "lazy dog and sleeps.\n",
                                        "Another paragraph stands here.\n"};
// Under "lazy dog", in blue.
constexpr char kLine[] = "0 0 1 rg 20 74 39.5 0.6 re f";

// The selection found lies behind the words, and its start is moved back by their length, by 8 for
// "lazy dog".
DKTLSelection select(FlowingPage& page, istrview words) {
  DKTLSelection range = page.Behind(words);
  range.first -= static_cast<std::uint32_t>(words.size());
  return range;
}
// The story is shown here as well, so callers can look at the page's colours and tree right away.
// A failed ASSERT leaves only this helper, not the test that called it.
void underline(FlowingPage& page, istrview words, bool on) {
  DKTLSelection range = select(page, words);
  DKTLFormat format;
  format.underline = {.on = on};
  ASSERT_EQ(dkTLSelectSetFormat(range, format), 0);
  ASSERT_EQ(dkTLShow(page.story), 0);
}

}  // namespace

TEST(LetterLines, ThoseOfTheFileGrowAndComeBack) {
  // The drawn line runs from x 20 to 59.5 and from y 74 to 74.6. So 74.3 is the middle of its
  // height, x 40 lies in it and x 75 beyond its end.
  FlowingPage page(kText, {}, "", kLine);
  const DKTLFormat format = dkTLSelectGetFormat(select(page, u"lazy dog"));
  ASSERT_TRUE(format.underline && format.underline->on);
  EXPECT_TRUE(format.underline->colour) << "the letters are black";
  // In "dog and" only a part is underlined, so the format has no value at all, which is not the
  // same as a line that is off.
  EXPECT_FALSE(dkTLSelectGetFormat(select(page, u"dog and")).underline);
  const std::string tree = page.Tree();
  EXPECT_EQ(page.Colour(40, 74.3), "0000FF");
  EXPECT_EQ(page.Colour(75, 74.3), "FFFFFF");
  page.Type(u"lazy", u" and sleepy");
  EXPECT_EQ(page.Colour(95, 74.3), "0000FF") << "what is typed in it has it too";
  page.Delete(u"lazy and sleepy", 11);
  EXPECT_EQ(page.Colour(75, 74.3), "FFFFFF");
  // Eleven characters were typed and eleven deleted. The line must be the very same object as
  // before, not merely one that looks like it.
  EXPECT_EQ(page.Tree(), tree);
  underline(page, u"lazy dog", false);
  EXPECT_EQ(page.Colour(40, 74.3), "FFFFFF");
  page.SaveAndReopen(false);
}

// Senders above the address of a letter, and titles.
TEST(LetterLines, AreLowerWhereTheyAreAsWideAsAllOfALine) {
  // The line ends at 20 + 37.24 = 57.24, so blue at x 75 can only come from its growing with the
  // typed words.
  FlowingPage page({"lazy dog\n"}, {}, "", "0 0 1 rg 20 83 37.24 1 re f");
  page.Type(u"lazy", u" and sleepy");
  EXPECT_EQ(page.Colour(75, 83.5), "0000FF");
}

// As browsers draw them, so that "y" doesn't touch them.
TEST(LetterLines, MayHaveGapsWhereLettersReachThrough) {
  // The pieces run from 20 to 33.2 and from 37.3 to 59.5, and x 35 lies in the gap between them.
  FlowingPage page(kText, {}, "", "0 0 1 rg 20 74 13.2 0.6 re f 37.3 74 22.2 0.6 re f");
  const std::string tree = page.Tree();
  EXPECT_EQ(page.Colour(35, 74.3), "FFFFFF");
  page.Type(u"lazy", u" or sleepy");
  // The five points include 35: while the text differs from that of the file, the line is drawn in
  // one piece.
  for (const double x : {25, 35, 42, 75, 95}) EXPECT_EQ(page.Colour(x, 74.3), "0000FF") << x;
  page.Delete(u"lazy or sleepy", 10);
  EXPECT_EQ(page.Colour(35, 74.3), "FFFFFF");
  // With the old text back, the two pieces of the file return, gap and all.
  EXPECT_EQ(page.Tree(), tree);
}

TEST(LetterLines, EachLineOfTextHasItsPart) {
  FlowingPage page(kText);
  const std::string tree = page.Tree();
  underline(page, u"over the lazy", true);
  const auto countPaths = [&] {
    const std::string now = page.Tree();
    // A path shows in the tree as a "P", so counting that letter counts the drawn lines.
    return std::count(now.begin(), now.end(), 'P');
  };
  // "over the" ends the first line of text and "lazy" begins the second, so one underline needs
  // two paths.
  EXPECT_EQ(countPaths(), 2);
  // The typed words push "over the" down to "lazy", and one path is enough for both.
  page.Type(u"quick", u", very quick and slim");
  EXPECT_EQ(countPaths(), 1) << "they stand side by side now";
  page.Delete(u", very quick and slim", 21);
  underline(page, u"over the lazy", false);
  // The underline was set by the test and not found in the file, so switching it off must leave no
  // trace.
  EXPECT_EQ(page.Tree(), tree);
}

TEST(LetterLines, ThoseThroughLettersMayBearWords) {
  EditedPage page(PdfBuilder::Page("BT /F 20 Tf 10 40 Td (A secret for nobody) Tj ET", kHelvetica));
  const auto find = [&](istrview words) {
    // Beginning to edit anew each time gives the stories of the page as it is now, which a
    // selection from before the saving would not have.
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
    return findWords(stories, words);
  };
  const auto setStrike = [&](const DKTLLineStyle& style) {
    DKTLSelection range = find(u"secret for");
    ASSERT_EQ(dkTLSelectSetFormat(range, {.strike = style}), 0);
    ASSERT_EQ(dkTLShow(*range.story), 0);
  };
  const auto countPaths = [&] {
    const std::string tree = page.Tree();
    return std::count(tree.begin(), tree.end(), 'P');
  };
  const DKName label = dkNameCreate("(X)");
  setStrike({.on = true, .weight = 1.1, .label = label});
  EXPECT_EQ(countPaths(), 2) << "the bar, and the words on it";
  page.SaveAndReopen(false);
  const DKTLFormat format = dkTLSelectGetFormat(find(u"secret"));
  ASSERT_TRUE(format.strike && format.strike->on);
  EXPECT_EQ(format.strike->label, label);
  // A default style is off, so this removes the strike.
  setStrike({});
  EXPECT_EQ(countPaths(), 0) << "they go together";
}

TEST(LetterLines, AreKnownAgainAsTheyWereSet) {
  // A line that somebody else has drawn under "lazy dog" stays a drawing while nobody edits its text.
  EditedPage page(
      PdfBuilder::Page("BT /F 10 Tf 20 88 Td (The quick brown fox) Tj 0 -40 Td (The lazy dog) Tj ET "
                       "0 0 1 rg 39 46 39.5 0.6 re f",
                       kHelvetica));
  const auto find = [&](istrview words) {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
    return findWords(stories, words);
  };
  // Lower than any line that would be taken for an underline.
  const double red[] = {1, 0, 0};
  // Weight and offset are parts of the letter size: at 10 points the line is 1.5 thick and lies 5
  // below the baseline at 88, so around y 83.
  const DKTLLineStyle low{.on = true,
                          .weight = 0.15,
                          .offset = -0.5,
                          .colour = dkPageMakeColour(page.page(), DKColourSpace::Family::RGB, red)};
  // One word gets a line with values of its own, the other one that is merely on.
  for (const auto& [words, style] : {std::pair(u"quick", low), std::pair(u"fox", DKTLLineStyle{.on = true})}) {
    DKTLSelection range = find(words);
    ASSERT_EQ(dkTLSelectSetFormat(range, {.underline = style}), 0);
    ASSERT_EQ(dkTLShow(*range.story), 0);
  }
  page.SaveAndReopen(false);
  std::string program;
  ASSERT_TRUE(dkPageGetProgram(page.page(), program));
  int marks = 0;
  for (std::size_t at = program.find("/VnkTDA"); at != std::string::npos; at = program.find("/VnkTDA", at + 1)) ++marks;
  // One mark for each of the two lines set here, and none for the line that was drawn under "lazy
  // dog".
  EXPECT_EQ(marks, 2);
  const DKTLFormat quick = dkTLSelectGetFormat(find(u"quick")), fox = dkTLSelectGetFormat(find(u"fox"));
  ASSERT_TRUE(quick.underline && fox.underline);
  EXPECT_NEAR(quick.underline->offset.value_or(0), -0.5, 1e-3);
  EXPECT_NEAR(quick.underline->weight.value_or(0), 0.15, 1e-3);
  ASSERT_TRUE(quick.underline->colour);
  EXPECT_EQ(quick.underline->colour->rgb().r, 1);
  // Weight, offset and colour must come back unset, not as the numbers that the line happened to
  // be drawn with.
  EXPECT_TRUE(*fox.underline == DKTLLineStyle{.on = true}) << "as usual for its letters, whatever size they get";
  EXPECT_TRUE(dkTLSelectGetFormat(find(u"lazy dog")).underline->on);
  {
    const DKSettingsScope scope;
    // With detection off, only lines that are marked in the file count. The texts have to be read
    // again for that, and once more after this block.
    dkSettings().detectLines = false;
    vnkDocRereadTexts(page.doc());
    EXPECT_FALSE(dkTLSelectGetFormat(find(u"lazy dog")).underline->on) << "it is a drawing";
    EXPECT_TRUE(dkTLSelectGetFormat(find(u"fox")).underline->on) << "the file says so";
  }
  vnkDocRereadTexts(page.doc());
  DKTLSelection range = find(u"quick");
  EXPECT_EQ(page.Colour(50, 83), "FF0000");
  ASSERT_EQ(dkTLSelectSetFormat(range, {.underline = DKTLLineStyle()}), 0);
  ASSERT_EQ(dkTLShow(*range.story), 0);
  EXPECT_EQ(page.Colour(50, 83), "FFFFFF") << "it goes with its letters";
}

TEST(LetterLines, TheBarOfAFractionIsNone) {
  // "a + x" has its baseline at 54.5 and "b" at 41.5. The bar from y 52.2 to 52.7 is only 2.3
  // points below the upper letters, just where an underline would be.
  const EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 20 50 Td (The height is) Tj 60 4.5 Td (a + x) Tj 8 -13 Td (b) Tj ET "
                       "80 52.2 21.7 0.5 re f",
                       kHelvetica));
  const auto spanOf = [&edited](int index) {
    auto* text = static_cast<DKText*>(edited.At(index));
    return DKTLSpan{text, 0, static_cast<std::uint32_t>(dkTextGetCodeCount(text)), false};
  };
  DKTLSourceGalley source;
  source.galley.page = edited.page();
  source.galley.box = {60, 20, 0, 180};
  // The story is put together by hand, so that the upper part surely stands in one line with "The
  // height is" and "b" in a paragraph of its own, whatever reading the page would make of them.
  source.lines = {{{spanOf(0), spanOf(1)}, DKTLLineEnd::Para}, {{spanOf(2)}, DKTLLineEnd::Para}};
  source.paras.resize(2);
  DKTLStory story;
  ASSERT_EQ(dkTLCreateFromTexts({&source, 1}, story), 0);
  dkTLFindRules(story);
  EXPECT_TRUE(story.rules.empty());
}

TEST(LetterLines, TheSideOfACellIsNone) {
  const std::string line = kLine;
  const auto isUnderlined = [](const std::string& drawn) {
    FlowingPage page(kText, {}, "", drawn);
    const DKTLFormat format = dkTLSelectGetFormat(select(page, u"lazy dog"));
    return format.underline && format.underline->on;
  };
  // The second piece starts at 59.5, where the first ends, and is just as high. With 30 points it
  // ends at 89.5; with 200 it runs on to 259.5, far past the words.
  EXPECT_TRUE(isUnderlined(line + " 59.5 74 30 0.6 re f")) << "another line of letters begins there";
  EXPECT_FALSE(isUnderlined(line + " 59.5 74 200 0.6 re f")) << "it goes on beside the text";
  EXPECT_FALSE(isUnderlined(line + " 59.5 60 0.6 40 re f")) << "an upright one meets it";
}
