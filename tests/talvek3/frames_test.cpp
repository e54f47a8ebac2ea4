// Text boxes of laid-out files: each line has to come to where it was, whatever font it is set in.
#include "talvek3/writers/exportframes.h"

#include <gtest/gtest.h>

#include "tests/talvek3/textitem.h"

namespace {

// A line of letters that are all `letter` points wide, with gaps where blanks stand.
LinePlace lineAt(double x, double y, istrview words, double letter, double gap, std::uint32_t first = 0) {
  // The line reaches from 9 points above its baseline to 2 below; paraOf() makes its box with the
  // same numbers, so they have to change together.
  LinePlace line{{x, y}, 0, 9, -2, {}};
  for (std::size_t at = 0; at < words.size();) {
    const std::size_t end = std::min(words.find_first_of(u" \t", at), words.size());
    const auto letters = static_cast<double>(end - at);
    // Words are ranges in the text of the whole paragraph, and `first` is where this line begins
    // in it: in "one two" the second line has first = 4, and its word is 4 to 7. Their left and
    // right edges count from the start of the line.
    line.words.push_back({first + static_cast<std::uint32_t>(at), first + static_cast<std::uint32_t>(end), line.width,
                          line.width + letters * letter});
    // The gap is added only if a blank follows, so the width ends with the last letter: "one two"
    // with letters of 6 and a gap of 30 is 18 + 30 + 18 = 66 wide.
    line.width += letters * letter + (end < words.size() ? gap : 0);
    at = end + 1;
  }
  return line;
}

// The item's box encloses all its lines. `words` has to be the text of the lines in order, with
// one character between two lines, or the ranges of their words point to the wrong letters.
DItem paraOf(istrview words, std::vector<LinePlace> lines) {
  DItem item = text(words);
  item.frame = 0;
  for (const LinePlace& line : lines)
    item.box = rectAddRect(item.box, {line.start.y + 9, line.start.x, line.start.y - 2, line.start.x + line.width});
  std::get<ParaInfo>(item.what).lines = std::move(lines);
  return item;
}

VNKContent contentOf(std::vector<DItem> items) {
  VNKContent content;
  // A letter of this family is 0.6 of its size wide, so lines made with letters of 6 points have
  // their natural width at size 10, and 4.5 or 5.7 means squeezed.
  content.styles = {{.family = "Courier New", .size = 10}};
  content.items = std::move(items);
  return content;
}

std::vector<ExportFrame> framesOf(const VNKContent& content) {
  return ExportFrameFinder(content, exportWordAscent, {}).Find(content.items);
}
// The result refers into the frame. Where the frame is a temporary, the paragraph has to be
// copied, as the test of the tabs does.
const ParaInfo& paraOf(const ExportFrame& frame, std::size_t number) {
  return std::get<ParaInfo>(frame.items.at(number).what);
}

}  // namespace

TEST(ExportFrames, LinesComeToWhereTheyWere) {
  const VNKContent content =
      contentOf({paraOf(u"one two", {lineAt(50, 700, u"one", 6, 6), lineAt(50, 685, u"two", 6, 6, 4)}),
                 paraOf(u"below", {lineAt(60, 660, u"below", 6, 6)}), paraOf(u"last", {lineAt(50, 648, u"last", 6, 6)}),
                 paraOf(u"beside", {lineAt(200, 648, u"beside", 6, 6)})});
  const std::vector<ExportFrame> frames = framesOf(content);
  ASSERT_EQ(frames.size(), 2U) << "what stands beside the text above needs a box of its own";
  ASSERT_EQ(frames[0].items.size(), 3U);
  // Goes down the box as a program that sets the text would: the first baseline of a paragraph is
  // the ascent below its top, and the next paragraph begins after all its lines and the space
  // behind it. The leading of 15 is 700 - 685, and the first line of "below" is indented by 60 -
  // 50 = 10.
  double y = frames[0].box.top;
  for (const auto& [number, lines, base] : {std::tuple(0, 2, 700.0), {1, 1, 660.0}, {2, 1, 648.0}}) {
    const DKTLParaProps& props = paraOf(frames[0], static_cast<std::size_t>(number)).props;
    EXPECT_NEAR(y - exportWordAscent(props.leading, 10), base, 0.01) << number;
    y -= lines * props.leading + props.spaceAfter;
  }
  EXPECT_EQ(paraOf(frames[0], 0).props.leading, 15);
  EXPECT_EQ(paraOf(frames[0], 1).props.first, 10);
  EXPECT_DOUBLE_EQ(frames[0].box.left, 50);
}

// As in drawings, where something else stands in the gap.
TEST(ExportFrames, TurnedLinesHaveABoxForEachPart) {
  DItem label = paraOf(u"one two", {lineAt(50, 700, u"one two", 6, 30)});
  label.turn = 90;
  const std::vector<ExportFrame> frames = framesOf(contentOf({label}));
  ASSERT_EQ(frames.size(), 2U);
  EXPECT_EQ(paraOf(frames[1], 0).runs.at(0).text, u"two");
  // Both words are 18 points long with 30 between them, so their centres are 9 + 30 + 9 = 48
  // apart. Turned by 90 degrees, that distance is one of height.
  EXPECT_NEAR(rectCentre(frames[1].box).y - rectCentre(frames[0].box).y, 48, 0.1);
}

TEST(ExportFrames, LettersAreAsWideAsTheyWere) {
  // The letters of this family are 6 points wide.
  const VNKContent content = contentOf({paraOf(u"narrow words", {lineAt(50, 700, u"narrow words", 4.5, 4)})});
  const std::vector<ExportLetters> letters = ExportLetterWidths(content, {}).looks();
  EXPECT_NEAR(letters.at(0).stretch, 0.75, 0.001);
  EXPECT_NEAR(letters.at(0).blank, 0.6, 0.001);
}

// As forms have it, where a long label has to end before its box.
TEST(ExportFrames, SqueezedLinesStaySoAmongOthersOfTheirLook) {
  const VNKContent content = contentOf({paraOf(u"pressed label", {lineAt(50, 700, u"pressed label", 4.5, 4)}),
                                        paraOf(u"other labels", {lineAt(50, 650, u"other labels", 6, 6)}),
                                        paraOf(u"another one", {lineAt(50, 600, u"another one", 6, 6)})});
  const double stretch = ExportLetterWidths(content, {}).looks().at(0).stretch;
  const std::vector<ExportFrame> frames = framesOf(content);
  // The stretch belongs to the look that all three share, and `fits` has a factor for each
  // paragraph. Only the product of both with the natural 6 points tells how wide the letters come
  // out.
  for (const auto& [number, letter] : {std::pair(0, 4.5), {1, 6.0}, {2, 6.0}})
    EXPECT_NEAR(6 * stretch * frames.at(0).fits.at(static_cast<std::size_t>(number)), letter, 0.05) << number;
}

TEST(ExportFrames, TextsAtTheRightEndWhereTheirLettersDid) {
  DItem number = paraOf(u"3.", {lineAt(50, 700, u"3.", 6, 6)});
  auto& para = std::get<ParaInfo>(number.what);
  para.props.align = DKTLAlign::Right;
  // The line now claims to be 24 wide and to end at 74, but its letters still end at 50 + 12 = 62,
  // which is where the right edge of the text has to be.
  para.lines[0].width += 12;  // blanks that no word has
  const ExportFrame frame = framesOf(contentOf({number})).at(0);
  EXPECT_NEAR(frame.box.right - paraOf(frame, 0).props.end, 62, 0.1);
}

TEST(ExportFrames, LinesHoldTheirWords) {
  // Neither does "long" fit behind "is", nor does "words" need a line of its own.
  const VNKContent content = contentOf({paraOf(
      u"this is longer words", {lineAt(50, 700, u"this is", 6, 6), lineAt(50, 688, u"longer words", 6, 6, 8)})});
  const ExportFrame frame = framesOf(content).at(0);
  const double room = frame.box.width() - paraOf(frame, 0).props.end;
  // "longer words" needs 12 * 6 = 72 points and must fit. "this is longer" would need 14 * 6 = 84
  // and must not, or "longer" would move up to the first line.
  EXPECT_GT(room, 72);
  EXPECT_LT(room, 84);
}

TEST(ExportFrames, LettersGiveWayWhereBothEdgesAreSeen) {
  // The first line was set closer than the others. Its words are narrower now, and nothing moves to another line.
  DItem item = paraOf(u"squeezed in words that stand here",
                      {lineAt(50, 700, u"squeezed in words", 5.7, 5.7), lineAt(50, 688, u"that stand here", 6, 9, 18)});
  auto& para = std::get<ParaInfo>(item.what);
  para.props.align = DKTLAlign::Justify;
  const ExportFrame frame = framesOf(contentOf({item})).at(0);
  // The first line has 17 characters, which are 102 points at their natural width but had only
  // 96.9. The second line is 13 * 6 + 2 * 9 = 96 wide, so both end at about the same edge.
  const double line = 17 * 5.7, stretch = ExportLetterWidths(contentOf({item}), {}).looks()[0].stretch;
  EXPECT_NEAR(frame.box.width() - paraOf(frame, 0).props.end, line, 3) << "the right edge stays";
  EXPECT_LE(17 * 6 * stretch * frame.fits.at(0), line + 0.5);
}

TEST(ExportFrames, OnlyWideGapsAreTabs) {
  // "a" begins 6 + 30 = 36 points into its line and "b" 6 + 60 = 66 into its own. Each needs a
  // stop, and "b" has to pass the one at 36 first, hence its two tabs.
  DItem program = paraOf(u"1 a\u20282 b", {lineAt(50, 700, u"1 a", 6, 30), lineAt(50, 688, u"2 b", 6, 60, 4)});
  std::get<ParaInfo>(program.what).props.keepLines = true;
  const ParaInfo made = paraOf(framesOf(contentOf({program})).at(0), 0);
  EXPECT_EQ(made.runs[0].text, u"1\ta\u20282\t\tb") << "the second line passes the stop of the first one";
  ASSERT_TRUE(made.props.tabs);
  EXPECT_EQ(made.props.tabs->size(), 2U);

  DItem contents = paraOf(u"Title\t7", {lineAt(50, 700, u"Title\t7", 6, 100)});
  // "Title" takes 30 points and the gap 100, so "7" goes from 130 to 136, and a stop that aligns
  // ends has to be at 136.
  std::get<ParaInfo>(contents.what).props.tabs = {{{136, DKTLTabKind::End, U'.'}}};
  const ParaInfo entry = paraOf(framesOf(contentOf({contents})).at(0), 0);
  EXPECT_EQ(entry.props.tabs->at(0).leader, U'.') << "dots still lead to the number";

  DItem form = paraOf(u"Date\tName", {lineAt(50, 700, u"Date\tName", 6, 100)});
  // "Name" begins at 24 + 100 = 124. The stop is 6 points before it, and the blank behind the tab
  // fills just these.
  std::get<ParaInfo>(form.what).props.tabs = {{{.at = 118, .leader = U'_'}}};
  const ParaInfo written = paraOf(framesOf(contentOf({form})).at(0), 0);
  EXPECT_EQ(written.runs[0].text, u"Date\t Name");
  EXPECT_EQ(written.props.tabs->at(0).leader, U'_') << "the line to write on stays, and ends before the next label";
  EXPECT_NEAR(written.props.tabs->at(0).at, 118, 0.1);

  // The gap at the tab is as wide as a blank, so the tab becomes one and the lines can flow
  // together.
  DItem flowing = paraOf(u"one,\ttwo six", {lineAt(50, 700, u"one,\ttwo", 6, 6), lineAt(50, 688, u"six", 6, 6, 9)});
  EXPECT_EQ(paraOf(framesOf(contentOf({flowing})).at(0), 0).runs[0].text, u"one, two six");
}
