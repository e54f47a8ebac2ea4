// Numbers that count lines stand beside the text, and stay where they are; those of lists, tables and pages are text.
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/columns/vnkblock.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/sheet/lookaround.h"
#include "tests/corvan2/evenpage.h"

namespace {

// With 24 lines the text stands at heights 365 down to 20, inside the 400 by 400 sheets set below,
// and the letters that textAt derives from a line's number run from b to y.
constexpr int kLines = 24;

// Each piece brings its own BT, ET and absolute matrix, so pieces can be joined in any order. The
// text goes in unescaped and must hold no parentheses or backslashes.
std::string at(int x, int y, const std::string& text) {
  return "BT /F 10 Tf 1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ET ";
}
int heightOf(int line) {
  return 380 - 15 * line;
}
// Lines of text, each with its own words.
std::string textAt(int x, int every = 1) {
  std::string text;
  for (int i = 1; i <= kLines; i += every)
    text += at(x, heightOf(i), std::string(1, static_cast<char>('a' + i)) + " text goes on and on");
  return text;
}
// Numbers end below each other.
std::string numbersAt(int right, int every, const std::function<int(int)>& placeOf = heightOf) {
  // Counts from `every` upwards, so steps of five give 5, 10, 15 and 20. A digit is taken as 5
  // wide at size 10: with right = 60, the number 5 starts at 55 and 12 at 50. placeOf turns the
  // number into a height, which lets a case move numbers off the lines they would name.
  std::string numbers;
  for (int i = every; i <= kLines; i += every) {
    const std::string number = std::to_string(i);
    numbers += at(right - 5 * static_cast<int>(number.size()), placeOf(i), number);
  }
  return numbers;
}

}  // namespace

TEST(LineNumbers, StandInEqualStepsBesideMoreLinesThanTheyName) {
  const auto rows = [](int i) { return heightOf(i / 5); };
  // Raises each number 4 above the baseline of its line.
  const auto between = [](int i) { return heightOf(i) + 4; };
  const std::string note = at(10, heightOf(4), "see");
  std::string net;  // of lines
  for (int i = 0; i <= kLines; ++i)
    net += "40 " + std::to_string(heightOf(i) - 4) + " m 300 " + std::to_string(heightOf(i) - 4) + " l S ";
  for (const int x : {40, 70, 300})
    net += std::to_string(x) + " " + std::to_string(heightOf(0) - 4) + " m " + std::to_string(x) + " " +
           std::to_string(heightOf(kLines) - 4) + " l S ";
  // The count is how many lines must have countsLines set. Cases come in near pairs: the same note
  // gives 24 where the numbers stand between the lines but 0 where they share the baselines, and
  // between two columns every fifth number counts while a full run from 1 to 24 is a list.
  const struct {
    const char* what;
    std::string page;
    int count;
  } kCases[] = {
      {"a court paper", numbersAt(60, 1) + textAt(80), kLines},
      {"a proof with a note in its margin", numbersAt(60, 1, between) + textAt(80) + note, kLines},
      {"between the columns of a patent", textAt(20) + numbersAt(170, 5) + textAt(200), kLines / 5},
      {"at the right of a bill", textAt(20) + numbersAt(250, 5), kLines / 5},
      {"a table whose rows have numbers", numbersAt(60, 1) + textAt(80) + net, 0},
      {"a list beside a column", textAt(20) + numbersAt(180, 1) + textAt(200), 0},
      {"a program with a note", numbersAt(60, 1) + textAt(80) + note, 0},
      {"a table", textAt(20) + numbersAt(170, 5, rows) + textAt(200), 0},
      {"pages of chapters", textAt(20, 5) + numbersAt(250, 5), 0},
  };
  for (const auto& each : kCases) {
    SCOPED_TRACE(each.what);
    PdfBuilder pdf = PdfBuilder::Page(each.page, evenFont());
    // The sheet has to be 400 high, since the first line stands at 365 and the net reaches 376.
    pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 400]>>");
    const EditedPage edited(pdf);
    EXPECT_EQ(std::ranges::count(vnkPageAnalyse(edited.page()).lines, true, &VNKLine::countsLines), each.count);
  }
}

TEST(LineNumbers, KeepTheirUnderlines) {
  std::string rules;
  // Each rule lies 2 below a baseline and runs from 50 to 60, the width of two digits, so below 1
  // to 9 it begins 5 to the left of the digit.
  for (int i = 1; i <= kLines; ++i)
    rules += "50 " + std::to_string(heightOf(i) - 2) + " m 60 " + std::to_string(heightOf(i) - 2) + " l S ";
  PdfBuilder pdf = PdfBuilder::Page(numbersAt(60, 1) + textAt(80) + rules, evenFont());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 400]>>");
  const EditedPage edited(pdf);
  // A rule in a block's `drawn` would go along when that block moves, while the numbers stay. The
  // loop's reference keeps the analysed page alive although it is a temporary.
  for (const VNKBlock& block : vnkPageAnalyse(edited.page()).blocks) EXPECT_TRUE(block.drawn.empty()) << "they'd move";
}

// Those that count a whole page stay where they are while text moves along them.
TEST(LineNumbers, GoWithTheLinesOfAShortListing) {
  // The text has 24 lines both times; the numbers end at 8 in the first round and reach the last
  // line in the second.
  for (const int last : {8, kLines}) {
    std::string numbers;
    for (int i = 1; i <= last; ++i)
      numbers += "BT /F 6 Tf 1 0 0 1 30 " + std::to_string(heightOf(i)) + " Tm (" + std::to_string(i) + ") Tj ET ";
    PdfBuilder pdf = PdfBuilder::Page(numbers + textAt(80), evenFont());
    pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 400]>>");
    const EditedPage edited(pdf);
    VNKPage page = vnkPageAnalyse(edited.page());
    EXPECT_EQ(std::ranges::count(page.lines, true, &VNKLine::countsLines), last);
    // Both runs are counted as line numbers above; what differs is whether the blocks take them in
    // once the surroundings of the page are known.
    vnkPageFindBlocks(page, vnkPageLookAround(page, 0));
    std::size_t moving = 0;
    for (const VNKBlock& block : page.blocks) moving += block.lines.size();
    // For 8 numbers the blocks hold 24 + 8 = 32 lines, so the numbers move with the text. For 24
    // they hold just the 24 lines of text.
    EXPECT_EQ(moving, last == kLines ? kLines : kLines + last);
  }
}

// Forms say them again before the box that is filled in.
TEST(LineNumbers, ThatStandAtBothEndsOfTheirLinesAreText) {
  // The same eight numbers at the left alone are counted in the test above; here the second set at
  // 330 must bring the count to 0.
  constexpr int kFew = 8;
  std::string numbers;
  for (int i = 1; i <= kFew; ++i)
    for (const char* x : {"30 ", "330 "})
      numbers += "BT /F 6 Tf 1 0 0 1 " + (x + std::to_string(heightOf(i))) + " Tm (" + std::to_string(i) + ") Tj ET ";
  PdfBuilder pdf = PdfBuilder::Page(numbers + textAt(80), evenFont());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 400]>>");
  const EditedPage edited(pdf);
  EXPECT_EQ(std::ranges::count(vnkPageAnalyse(edited.page()).lines, true, &VNKLine::countsLines), 0);
}

// What begins with the name of a command is no listed program: the numbers of a manuscript stay apart from it. Those of
// a listing that fills the page go where its lines go, also where its last ones are remarks.
TEST(LineNumbers, StayBesideSentencesWithNamesOfCommandsAndGoWithListedPrograms) {
  constexpr int kProgram = 15;
  const struct {
    const char *first, *others;
    int counted;
  } kCases[] = {{"/F", "/F", kLines}, {"/T", "/T", 0}, {"/T", "/F", 0}};
  for (const auto& [first, others, counted] : kCases) {
    std::string content = "BT ";
    for (int i = 1; i <= kLines; ++i) {
      const std::string y = std::to_string(heightOf(i)), font = i > kProgram ? others : first;
      // At size 6 a number of one digit starts at 33 and one of two at 30, which lines up their
      // right ends. The word in Courier is 7 letters of 6 each, from 60 to 102, so the rest at 106
      // follows after a gap of 4.
      content += "/F 6 Tf 1 0 0 1 " + std::to_string(i < 10 ? 33 : 30) + ' ' + y + " Tm (" + std::to_string(i) +
                 ") Tj /T 10 Tf 1 0 0 1 60 " + y + " Tm (command) Tj " + font + " 10 Tf 1 0 0 1 106 " + y + " Tm (" +
                 std::string(1, static_cast<char>('a' + i)) + " text goes on and on) Tj ";
    }
    PdfBuilder pdf =
        PdfBuilder::Page(content + "ET", "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica" + evenWidths() +
                                             ">>/T<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>");
    pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 400]>>");
    const EditedPage edited(pdf);
    EXPECT_EQ(std::ranges::count(vnkPageAnalyse(edited.page()).lines, true, &VNKLine::countsLines), counted)
        << first << others;
  }
}
