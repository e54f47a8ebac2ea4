// Short texts have the room of their page or column, not that of the texts beside them.
#include <gtest/gtest.h>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dktlplace.h"
#include "tests/corvan2/evenpage.h"
#include "tests/visual/editedpage.h"

namespace {

// Letters are 5 points wide, blanks 3.
double widthOf(std::string_view text) {
  // The blank is the one character that has a width of its own here, so all texts must be plain
  // ASCII of one byte a letter. These widths hold at size 10: "Our prices" has 9 letters and 1
  // blank, so 45 + 3 = 48. At size 20 each of them doubles.
  const auto blanks = static_cast<double>(std::ranges::count(text, ' '));
  return 5 * (static_cast<double>(text.size()) - blanks) + 3 * blanks;
}

// `x` is the point the text hangs on, not always its left edge. "Our prices" at x = 200 with a
// share of 0.5 begins at 200 - 24 = 176, and at x = 360 with a share of 1 at 312. `y` is the
// baseline, counted from the bottom of the page.
struct Line {
  double x, y;
  std::string text;
  double share = 0;  ///< of its width that lies left of `x`: 0.5 in the middle, 1 at the end
};

// 400 points wide and 300 high.
EditedPage pageOf(const std::vector<Line>& lines, const std::string& drawn = "") {
  // `drawn` comes before BT, so it may hold rules, fills or whole text objects with fonts of their
  // own. Each line sets its full text matrix, so none depends on where the one before it ended.
  // Texts go into the PDF string as they are, so they must have no unbalanced brackets or
  // backslashes.
  std::string content = drawn + " BT /F 10 Tf";
  for (const Line& line : lines)
    content += " 1 0 0 1 " + std::to_string(line.x - line.share * widthOf(line.text)) + " " + std::to_string(line.y) +
               " Tm (" + line.text + ") Tj";
  PdfBuilder pdf = PdfBuilder::Page(content + " ET", evenFont());
  // Object 2 is the page tree. It is replaced to give the page, which inherits its MediaBox from
  // there, the size that all numbers below are reckoned with.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 300]>>");
  return EditedPage(pdf);
}

// The first story that holds the text wins, so a test must choose words that no earlier story has.
// The end of the last paragraph is left out, as it is no letter. Without a match the test fails
// here and gets null, which callers that go on must check.
DKTLStory* storyWith(DKPage* page, std::string_view text) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(page, stories), 0);
  for (DKTLStory* story : stories)
    if (istrtoUTF8(dkTLGetStr(*story, 0, story->paras.back().end - 1)).find(text) != std::string::npos) return story;
  ADD_FAILURE() << text;
  return nullptr;
}

// Puts a word before a text, and tells where its first line is then.
std::pair<double, double> grow(DKPage* page, std::string_view text, istrview more) {
  // The page is changed for good, so a later call on it finds the text with what was put in
  // before. Tests that want two results from the same start make two pages.
  DKTLStory* story = storyWith(page, text);
  if (!story) return {};
  const std::string all = istrtoUTF8(dkTLGetStr(*story, 0, story->paras.back().end - 1));
  // This counts bytes of UTF-8 but serves as a position in the story. Both agree only while
  // everything before the text is ASCII.
  const auto at = static_cast<std::uint32_t>(all.find(text));
  EXPECT_EQ(vnkChangeStory(*story,
                           [&](DKTLStory& changed) {
                             // First and last are the same, so nothing is selected and the words
                             // go in before the text. `at` then points to the first new letter,
                             // and the loop below finds the line that holds it. When the text
                             // breaks, the result is thus the line where the new words begin.
                             DKTLSelection place{&changed, at, at};
                             return dkTLInsertText(place, more);
                           }),
            0);
  for (const DKTLLine& line : story->lines)
    if (line.first <= at && line.end > at) return {line.x, line.x + line.width};
  return {};
}

// The first line has 40 letters and 11 blanks, so it is 233 wide and ends at 273. It gives the
// pages a left margin of 40 and a line that ends well before the right one, against which the
// short texts are judged.
const std::vector<Line> kLetter = {{40, 200, "Please look at the list and tell us at once what is"},
                                   {40, 188, "missing."},
                                   {40, 160, "We thank you."}};

// The short texts come first in the content and the letter after them. All of their baselines must
// keep clear of 200, 188 and 160, or they would stand in the lines of the letter.
std::vector<Line> letterWith(std::vector<Line> more) {
  more.insert(more.end(), kLetter.begin(), kLetter.end());
  return more;
}

// `rows` has one entry more than the grid has rows, so one is taken off. Only the first grid
// counts, and a page without any gives 0.
int rowsOf(const std::vector<Line>& lines) {
  const EditedPage edited = pageOf(lines);
  const VNKPage page = vnkPageAnalyse(edited.page());
  return page.grids.empty() ? 0 : static_cast<int>(page.grids[0].rows.size()) - 1;
}

}  // namespace

// A text at the end must keep its right edge, so `second` is compared. For one in the middle the
// sum of both edges is twice its centre, whatever its width: 2 * 200 = 400. Most tests below check
// the middle in this way.
TEST(ShortTexts, StayWhereTheyWereSet) {
  const EditedPage end = pageOf(letterWith({{360, 250, "4 May 2026", 1}}));
  EXPECT_NEAR(grow(end.page(), "4 May", u"Thursday, ").second, 360, 0.1);
  const EditedPage middle = pageOf(letterWith({{200, 250, "Our prices", 0.5}}));
  const auto [left, right] = grow(middle.page(), "Our", u"All of ");
  EXPECT_NEAR(left + right, 400, 0.2);
}

// The left margin is 40 points wide, the right one 70. A rule shows it, or another title.
TEST(ShortTexts, KeepTheMiddleBetweenUnevenMargins) {
  // The rule runs from 40 to 330, so its middle is 185 and the sum of the edges must be 370. A
  // title moved to the middle of the sheet would give 400. In the second round nothing is drawn,
  // and only the other title line has the same middle.
  for (const std::string drawn : {"40 240 290 0.5 re f", ""}) {
    const EditedPage edited =
        pageOf(letterWith({{185, 270, "Our prices", 0.5}, {185, 255, "for all that we make", 0.5}}), drawn);
    const auto [left, right] = grow(edited.page(), "Our", u"All of ");
    EXPECT_NEAR(left + right, 370, 0.2) << drawn;
  }
}

// The date above a title ends at the right, so the frame of both would begin where the title does.
TEST(ShortTexts, InTheMiddleHaveTheWidthOfThePageBelowADate) {
  // The date is 176 wide and begins at 184, the title at 176. With the new words the title is 171
  // + 48 = 219 wide, so around 200 it must begin at 90.5, far to the left of both.
  const EditedPage edited =
      pageOf(letterWith({{360, 285, "York, on Thursday, the 4th of May 2026", 1}, {200, 255, "Our prices", 0.5}}));
  const auto [left, right] = grow(edited.page(), "Our", u"All of the best and most interesting ");
  EXPECT_NEAR(left + right, 400, 0.2);
  EXPECT_EQ(storyWith(edited.page(), "Our")->lines.size(), 2U);
}

// The new words are 182 wide and "My work" is 33, so on one line from 110 they end at 325. None of
// the entries below reaches nearly as far, and the address at the right stands higher.
TEST(ShortTexts, HaveTheWidthOfThePageBelowANameAndTheAddressBesideIt) {
  const EditedPage edited =
      pageOf({{360, 275, "12 Mill Lane", 1},
              {360, 263, "York YO1 7HH", 1},
              {110, 235, "My work"},
              {100, 217, "2024", 1},
              {110, 217, "Mill Lane"},
              {100, 203, "2022", 1},
              {110, 203, "Harbour"},
              {100, 189, "2019", 1},
              {110, 189, "Kings Road"}},
             "BT /F 20 Tf 1 0 0 1 40 280 Tm (Anna von) Tj 1 0 0 1 40 258 Tm (Whitfield-Gray) Tj ET");
  EXPECT_NEAR(grow(edited.page(), "My", u"More than the half of all of the others ").second, 325, 1);
}

// Footers stand at the left of many slides.
TEST(ShortTexts, ReachAcrossTheSlideHoweverFarItsFooterDoes) {
  // At size 10 the footer is 225 wide and ends at 245. The longer title is 280 wide at size 20 and
  // ends at 300 if it stays on one line. The limit of 270 lies between, so a title held to the
  // width of the footer fails.
  const auto slide = [](const std::string& title) {
    return "BT /F 20 Tf 1 0 0 1 20 260 Tm (" + title +
           ") Tj /F 10 Tf 1 0 0 1 20 10 Tm (School of Bread and Cake | Any Town | Old Country) Tj ET";
  };
  PdfBuilder pdf = PdfBuilder::Page(slide("Title"), evenFont());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 7 0 R]/Count 3/MediaBox[0 0 400 300]>>");
  // Each page is followed by its content stream: pages 5 and 7, streams 6 and 8. The numbers in
  // Kids and Contents rely on this order of calls. All three slides share the footer and differ in
  // their title.
  for (int i = 0; i < 2; ++i) {
    pdf.Add("<</Type/Page/Parent 2 0 R/Contents " + std::to_string(6 + 2 * i) + " 0 R/Resources<<" + evenFont() +
            ">>>>");
    pdf.AddStream("", slide(i == 0 ? "Flour" : "Sugar"));
  }
  const EditedPage edited(pdf);
  EXPECT_GT(grow(edited.page(), "Title", u"A much longer and better ").second, 270);
}

// All three lines begin at 40 and stand 12 apart, just as lines of running text would. The first
// paragraph must still end after the name, and the -1 leaves out its end mark.
TEST(ShortTexts, BelowEachOtherAreLinesOfTheirOwn) {
  const EditedPage edited =
      pageOf(letterWith({{40, 270, "Anna Green"}, {40, 258, "Head of Sales"}, {40, 246, "York 12"}}));
  const DKTLStory* story = storyWith(edited.page(), "Anna");
  ASSERT_TRUE(story);
  EXPECT_EQ(istrtoUTF8(dkTLGetStr(*story, 0, story->paras[0].end - 1)), "Anna Green");
}

// Though that is set as program text is.
TEST(ShortTexts, AtTheEndAboveAnAddressGrowToTheLeft) {
  // The name is 48 wide and ends at 312 + 48 = 360. The address has 16 letters of Courier, 6
  // points each, and ends at 264 + 96 = 360 too. Only these two right edges agree, as the title
  // ends near 340.
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 14 Tf 1 0 0 1 241 270 Tm (A Great Evening) Tj /F 10 Tf 1 0 0 1 312 250 Tm (Anna Green) Tj "
      "/M 10 Tf 1 0 0 1 264 234 Tm (anna@example.org) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica" + evenWidths() +
          ">>/M<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 300]>>");
  const EditedPage edited(pdf);
  const auto [left, right] = grow(edited.page(), "Anna", u"Maximiliane of the Heath and Moor and ");
  EXPECT_NEAR(right, 360, 0.5);
  // The whole name is 176 + 48 = 224 wide, so on one line it begins at 136. A start beyond 200
  // would mean that it was broken.
  EXPECT_LT(left, 200);
}

TEST(ShortTexts, AtTheEndGrowToTheLeftBelowTextThatDoesNot) {
  // The edge is 273. "Date 7 May 2019" is 69 wide and begins at 204, only 3 points from "Sign 4"
  // at 201. Their begins nearly agree, but "Sign 4" ends at 229, so the right edge of the date
  // must count.
  const double edge = 40 + widthOf(kLetter[0].text);
  const EditedPage edited =
      pageOf(letterWith({{40, 250, "Bill 17"}, {edge - 72, 262, "Sign 4"}, {edge, 250, "Date 7 May 2019", 1}}));
  const auto [left, right] = grow(edited.page(), "Date", u"Today and ");
  EXPECT_NEAR(right, edge, 0.5);
  // The width of the whole text shows that it is still on one line: 46 + 69 = 115, which takes its
  // begin back to 158.
  EXPECT_NEAR(right - left, widthOf("Today and Date 7 May 2019"), 0.5);
}

// Digits of most fonts aren't all as wide.
TEST(ShortTexts, DatesThatFillTheirRoomHaveSomeForOtherDigits) {
  // The date is 46 wide and begins at 227, so that it ends just at 273, where the long lines do.
  // One more digit makes it 51 wide, and it ends at 278. It must neither break nor move its begin
  // for these 5 points.
  const double date = 40 + widthOf(kLetter[0].text) - widthOf("1 May 2019");
  std::vector<Line> lines = {
      {40, 250, "Your sign"}, {date, 250, "Date"}, {40, 238, "AB and CD"}, {date, 238, "1 May 2019"}};
  // Five more full lines, from 140 down to 92, make 273 plain as the edge of the text.
  for (double y = 140; y > 80; y -= 12) lines.push_back({40, y, kLetter[0].text});
  const EditedPage edited = pageOf(letterWith(lines));
  const auto [left, right] = grow(edited.page(), "1 May", u"2");
  EXPECT_NEAR(left, date, 0.5);
  EXPECT_NEAR(right - left, widthOf("21 May 2019"), 0.5);
}

// The lines below it were ended where their author wanted it.
TEST(ShortTexts, AboveAListHaveTheRoomOfThePage) {
  // The longest of the lines below ends at 68 + 105 = 173. The heading grows to 133 + 48 = 181 and
  // ends at 221 if it stays whole, so a limit of 200 tells the page from the list.
  const EditedPage edited = pageOf({{40, 270, "Our prices"},
                                    {40, 250, "encl: Catalogue of York:"},
                                    {68, 238, "Prices-And-Goods-2026"},
                                    {68, 226, "Goods-And-Prices-2025"}});
  EXPECT_GT(grow(edited.page(), "Our", u"From Monday to Friday all of ").second, 200);
}

// Some programs centre a line with the blank behind it.
TEST(ShortTexts, InTwoLinesStayInTheMiddleThoughOneIsALittleOff) {
  const EditedPage edited = pageOf({{200.8, 280, "The Great University of York", 0.5},
                                    {200, 268, "Faculty of Arts", 0.5},
                                    {200, 240, "Anna Green", 0.5},
                                    {200.8, 200, "A long title about the old and the new walls around", 0.5},
                                    {200, 188, "of York", 0.5}});
  const auto [left, right] = grow(edited.page(), "of York", u"and towers ");
  // A line around 200.8 has edges that add up to 401.6. The wider tolerance takes that as the
  // middle as well as 400, but no text that kept its left edge instead.
  EXPECT_NEAR(left + right, 400, 2);
}

// The second column ends above the heading, but none of the first one goes on there.
TEST(ShortTexts, InAColumnBreakAtItsEndWhereTheNextOneIsFree) {
  // The heading stands at 180 between two blocks of the first column, which ends at 204. The
  // second column begins at 220 and has its last line at 234, so beside the heading there is only
  // white.
  std::vector<Line> lines = {{40, 180, "Our prices"}};
  for (int i = 0; i < 4; ++i) {
    lines.push_back({40, 270.0 - 12 * i, "All that we make is made in the town"});
    lines.push_back({40, 160.0 - 12 * i, "All that we make is made in the town"});
    lines.push_back({220, 270.0 - 12 * i, "Goods can be sent back within a week"});
  }
  const EditedPage edited = pageOf(lines);
  // On one line the text would be 187 + 48 = 235 wide and end at 275, in that white. It must break
  // before 200 instead and take two lines.
  EXPECT_LT(grow(edited.page(), "Our", u"From Monday to Friday all of the best of ").second, 200);
  EXPECT_EQ(storyWith(edited.page(), "Our")->lines.size(), 2U);
}

// The longest note neither goes on with the next one nor shows how wide the page is.
TEST(ShortTexts, NotesBelowColumnsReachAcrossThem) {
  // The second note is the longest and ends at 270. With the new words it is 80 + 230 = 310 wide
  // and ends at 350, far beyond the first column, which ends at 204, and beyond its own old edge.
  std::vector<Line> lines = {{40, 84, "See our letter to the men of York."},
                             {40, 72, "Some of them say that it was made in another town."},
                             {40, 60, "They came to see it in May."}};
  for (int i = 0; i < 8; ++i) {
    lines.push_back({40, 270.0 - 12 * i, "All that we make is made in the town"});
    lines.push_back({220, 270.0 - 12 * i, "Goods can be sent back within a week"});
  }
  const EditedPage edited = pageOf(lines);
  EXPECT_GT(grow(edited.page(), "Some", u"As far as we know ").second, 330);
  // Each note must stay a paragraph. If the longest one were taken for a full line, the next would
  // be joined to it.
  EXPECT_EQ(storyWith(edited.page(), "Some")->paras.size(), 3U);
}

// Program text may run over the edge of its page, which no other text does for that.
TEST(ShortTexts, BreakWithinThePageThoughOthersRunOverItsEdge) {
  // The 90 letters end at 40 + 450 = 490, outside the page of 400. If they set the width, the
  // first text could grow to 133 + 250 = 383 and end at 423 without a break.
  const EditedPage edited =
      pageOf({{40, 250, "Our prices are lower than ever before, and we mean it."}, {40, 100, std::string(90, 'x')}});
  EXPECT_LT(grow(edited.page(), "Our", u"From Monday to Friday all of ").second, 400);
  EXPECT_EQ(storyWith(edited.page(), "Our")->lines.size(), 2U);
}

// However long some of them are.
TEST(ShortTexts, SumsJobsAndCardsAreLinesOfTheirOwn) {
  // Each set tempts the analysis to join lines in another way: a long line above a short one,
  // figures that end at one edge, long entries beside dates, or numbers with their labels. The
  // letter is added to each, so that there is running text to compare with.
  const std::vector<Line> cards = {{40, 270, "Anna Green"},    {40, 258, "Teacher of mathematics and physics"},
                                   {40, 246, "0191 498 0022"}, {220, 270, "Maximilian of the Heath and Moor"},
                                   {220, 258, "Baker"},        {220, 246, "030 1234567"}};
  const std::vector<Line> sums = {
      {360, 270, "Sum 12,004.75", 1}, {360, 254, "VAT 2,310.40", 1}, {360, 238, "Total 9", 1}};
  const std::vector<Line> asLong = {{360, 270, "Sum 9,114.00", 1}, {360, 258, "VAT 1,822.80", 1}};
  const std::vector<Line> sender = {{360, 270, "Weir Hall Estates", 1}, {360, 258, "the landlord", 1}};
  const std::vector<Line> jobs = {{40, 270, "2014 - 2017"},
                                  {150, 270, "Baker in York. We thank you for your orders."},
                                  {40, 252, "2004 - 2008"},
                                  {150, 252, "Bookkeeper at a small publisher"}};
  const std::vector<Line> numbers = {
      {40, 270, "phone: 0191 498 0022"}, {40, 258, "telex: 0191 498 0033"}, {40, 246, "anna@example.org"}};
  for (const std::vector<Line>& lines : {cards, sums, asLong, sender, jobs, numbers}) {
    const EditedPage edited = pageOf(letterWith(lines));
    for (const Line& line : lines) {
      const DKTLStory* story = storyWith(edited.page(), line.text);
      ASSERT_TRUE(story);
      // The text of the paragraph must be the line exactly. One that took in a neighbour, or lost
      // a part of the line, doesn't count. The -1 leaves out the end mark of the paragraph.
      const auto isWhole = [&](std::uint32_t para) {
        return istrtoUTF8(dkTLGetStr(*story, dkTLParaStart(*story, para), story->paras[para].end - 1)) == line.text;
      };
      // The story may hold the other lines of the set too, so it is enough that one of its
      // paragraphs is this line.
      bool any = false;
      for (std::uint32_t para = 0; para < story->paras.size(); ++para) any |= isWhole(para);
      EXPECT_TRUE(any) << line.text;
    }
  }
}

// The new words and the title are 217 + 35 = 252 wide, from 74 to 326, across both columns of the
// table. If the title went to a second line, the first would be 214 wide, so more than 220 means
// one line.
TEST(ShortTexts, InTheMiddleAboveATableAreAsWideAsThePage) {
  const EditedPage edited = pageOf({{200, 270, "Minutes", 0.5},
                                    {40, 252, "Present"},
                                    {130, 252, "Anna Green, Tom Wu, Ruby Owen, and a guest from York"},
                                    {40, 236, "Absent"},
                                    {130, 236, "Noah Ward"},
                                    {40, 220, "Guests"},
                                    {130, 220, "Elif Demir"},
                                    {40, 190, "All who were there read the papers and had no questions."}});
  const auto [left, right] = grow(edited.page(), "Minutes", u"Thursday in the small hall of the old library, ");
  EXPECT_NEAR(left + right, 400, 0.2);
  EXPECT_GT(right - left, 220);
}

// The dash of the first item would have had room behind the line above it, and tells nothing.
TEST(ShortTexts, ItemsReachAsFarAsTheMarginWhateverTheirLabel) {
  // The first line ends at 350. A blank and the dash would need 8 points more and end at 358,
  // still within a margin of 360. The third line ends at 348, and "she" would take it to 366, so
  // that line did break at the margin.
  const EditedPage edited = pageOf({{40, 250, "All that we stated last year can be read so at home or in an office."},
                                    {40, 238, "- Bring the card of the club."},
                                    {40, 226, "- Who is not there may give the vote to another one, and if so he or"},
                                    {48, 214, "she has two at most."}});
  const VNKPage page = vnkPageAnalyse(edited.page());
  ASSERT_EQ(page.galleys.size(), 1U);
  // No line reaches 360. The edge is the left margin of 40 seen from the right side, not the end
  // of the longest line at 350.
  EXPECT_NEAR(page.galleys[0].box.right, 360, 0.5);
}

// Headings of such columns stand in the middle, so only the figures tell.
TEST(ShortTexts, FiguresEndBelowEachOtherWhateverTheirHeadingDoes) {
  // "Goals shot" has its middle at 230, but the figures below it reach from 225 to 250 and have
  // theirs at 237.5. In the last column "9" begins at 353 and "34" at 348, and only their end at
  // 358 is the same.
  std::vector<Line> lines = {{40, 250, "Team"}, {230, 250, "Goals shot", 0.5}, {345, 250, "Points", 0.5}};
  double y = 250;
  for (const auto& [team, goals, points] : {std::tuple{"Riverside", "38:17", "34"},
                                            {"Keynsham", "31:16", "30"},
                                            {"Frome Town", "29:21", "26"},
                                            {"Rovers", "12:33", "9"}}) {
    y -= 16;
    lines.push_back({40, y, team});
    lines.push_back({250, y, goals, 1});
    lines.push_back({358, y, points, 1});
  }
  const EditedPage edited = pageOf(lines);
  EXPECT_NEAR(grow(edited.page(), "38:17", u"1").second, 250, 0.1);
  EXPECT_NEAR(grow(edited.page(), "34", u"1").second, 358, 0.1);
}

// A heading in the middle of its cell shows at which side the codes below it stand, which are all as wide.
TEST(ShortTexts, CodesOfOneLengthKeepTheirSide) {
  // The cells run from 40 to 140, to 240 and to 360. Codes of 25 points stand 3 from a rule:
  // "P-002" from 43 to 68, "84.81" from 212 to 237. As all have one length, both of their edges
  // line up, and only the nearer rule tells the side.
  std::vector<Line> lines = {{90, 250, "Parcel", 0.5}, {190, 250, "Customs", 0.5}, {300, 250, "What it is", 0.5}};
  double y = 250;
  for (const auto& [parcel, customs, name] :
       {std::tuple{"P-001", "84.13", "Pumps"}, {"P-002", "84.81", "Valves"}, {"P-003", "85.44", "Cables for ships"}}) {
    y -= 16;
    lines.push_back({43, y, parcel});
    lines.push_back({237, y, customs, 1});
    lines.push_back({243, y, name});
  }
  std::string drawn = "0.5 w 40 198 m 40 262 l 140 198 m 140 262 l 240 198 m 240 262 l 360 198 m 360 262 l S";
  // Rules at 198, 214, 230, 246 and 262 close four rows, one for the headings and three for the
  // codes.
  for (int rule = 198; rule <= 262; rule += 16)
    drawn += " 40 " + std::to_string(rule) + " m 360 " + std::to_string(rule) + " l S";
  const EditedPage edited = pageOf(lines, drawn);
  EXPECT_NEAR(grow(edited.page(), "P-002", u"X").first, 43, 0.1);
  EXPECT_NEAR(grow(edited.page(), "84.81", u"1").second, 237, 0.1);
}

// One title of several lines begins where a name below it does. Both are set in the middle.
TEST(ShortTexts, InTheMiddleMayBeginBelowEachOtherByChance) {
  // "has completed..." is 188 wide around 200 and "Tom Wu" is 28 wide around 120, so both begin at
  // 106. Taken as a left edge, that would move the middle of whichever of them grows.
  const std::vector<Line> certificate = {
      {200, 270, "Certificate", 0.5},      {200, 240, "has completed a course in house building", 0.5},
      {200, 222, "on 4 May in York", 0.5}, {120, 180, "Tom Wu", 0.5},
      {280, 180, "Anna Green", 0.5},       {120, 164, "Baker", 0.5},
      {280, 164, "Head of school", 0.5}};
  const EditedPage title = pageOf(certificate), name = pageOf(certificate);
  const auto [left, right] = grow(title.page(), "has", u"now ");
  EXPECT_NEAR(left + right, 400, 0.2);
  const auto [begin, end] = grow(name.page(), "Tom", u"Maximilian ");
  EXPECT_NEAR(begin + end, 240, 0.2);
}

TEST(ShortTexts, BelowALineToSignKeepItsMiddle) {
  // The line to sign on runs from 40 to 160, with its middle at 100. The text below it is 74 wide,
  // from 63 to 137, and shares neither edge with the line, only the middle.
  const EditedPage edited = pageOf(letterWith({{100, 100, "York, 4 May 2026", 0.5}}), "40 113 120 0.5 re f");
  const auto [left, right] = grow(edited.page(), "York", u"in ");
  EXPECT_NEAR(left + right, 200, 0.2);
}

// Below the name and the town stand references with their headings, which part the page into columns.
TEST(ShortTexts, AboveARowOfEntriesReachAcrossIt) {
  // The second column begins at 140. The longer name is 111 + 48 = 159 wide and ends at 199, so it
  // must pass over that begin. More than 170 shows that it wasn't cut to the first column.
  const EditedPage edited = pageOf(letterWith({{40, 285, "Anna Green"},
                                               {40, 273, "York 12"},
                                               {40, 245, "Your sign"},
                                               {140, 245, "Our sign"},
                                               {240, 245, "Date"},
                                               {40, 233, "AG 14"},
                                               {140, 233, "WG 2207"},
                                               {240, 233, "4 May 2026"}}));
  EXPECT_GT(grow(edited.page(), "Anna", u"Maximiliane Wilhelmine ").second, 170);
}

TEST(ShortTexts, FirstColumnsThatEndAtTheRightGrowToTheLeft) {
  // Dishes end at 180, prices have their middle at 205 and translations begin at 230. Three
  // columns side by side are thus set in three ways, and each must be judged by itself.
  std::vector<Line> menu;
  double y = 250;
  for (const auto& [dish, price, translated] : {std::tuple{"Zwiebelsuppe", "7,50", "Onion soup"},
                                                {"Forelle mit Mandeln", "19,80", "Trout with almonds"},
                                                {"Kalbsbraten", "22,00", "Roast veal"},
                                                {"Apfelstrudel", "6,90", "Apple strudel"}}) {
    menu.insert(menu.end(), {{180, y, dish, 1}, {205, y, price, 0.5}, {230, y, translated}});
    y -= 20;
  }
  const EditedPage edited = pageOf(menu);
  const auto [left, right] = grow(edited.page(), "Apfelstrudel", u"Original Wiener ");
  EXPECT_NEAR(right, 180, 0.2);
  // The dish is now 76 + 60 = 136 wide and begins at 44. That is further left than the longest of
  // the others, which begins at 89, so the column must not hold it back.
  EXPECT_LT(left, 60);
}

// A title of one word has a font without blanks. Another part of that font, for other words, has them.
TEST(ShortTexts, NewWordsInATitleStandAsFarApartAsElsewhereInItsFont) {
  // There are 58 widths for the codes 65 to 122, and the blank, 32, isn't among them. This font
  // would give it the MissingWidth of 900, which is 9 points at size 10.
  std::string widths;
  for (int i = 0; i < 58; ++i) widths += " 500";
  const std::string font = "<</Type/Font/Subtype/Type1/BaseFont/",
                    letters = "/FirstChar 65/LastChar 122/Widths[" + widths + "]";
  const std::string fonts =
      "/Font<</T" + font + "AAAAAA+Lampe-Bold" + letters +
      "/FontDescriptor<</Type/FontDescriptor/FontName/AAAAAA+Lampe-Bold/Flags 32/MissingWidth 900>>>>" + "/F" + font +
      "BBBBBB+Lampe-Bold" + evenWidths() + ">>>>";
  const EditedPage edited(PdfBuilder::Page(
      "BT /T 10 Tf 1 0 0 1 40 200 Tm (Notice) Tj /F 10 Tf 1 0 0 1 40 100 Tm (All of it is here) Tj ET", fonts));
  const auto [left, right] = grow(edited.page(), "Notice", u"No ");
  // "No" is 10 wide, the blank 3 and "Notice" 30, together 43. The 3 comes from the font with the
  // other prefix and the same name behind it. With the missing width the line would be 49 wide.
  EXPECT_NEAR(right - left, 43, 0.05);
}

// Names below a certificate have half of it each, however short the one beside them is.
TEST(ShortTexts, InTheMiddleOfTheirPartOfThePageHaveAsMuchRoomAsIt) {
  // Around 280 the first new name is 91 + 28 = 119 wide and reaches from 220.5 to 339.5. The
  // second is 152 + 28 = 180 wide and would begin at 190, beyond the middle of the page at 200, so
  // it must break.
  const std::vector<Line> names = {{200, 270, "First Aid", 0.5},
                                   {120, 200, "Anna Green", 0.5},
                                   {280, 200, "Tom Wu", 0.5},
                                   {120, 184, "Teacher", 0.5},
                                   {280, 184, "Head of school", 0.5}};
  const EditedPage fits = pageOf(names), breaks = pageOf(names);
  const auto [left, right] = grow(fits.page(), "Tom", u"Maximilian Wilhelm ");
  EXPECT_NEAR(left + right, 560, 0.2);
  EXPECT_NEAR(right - left, 119, 0.1);
  grow(breaks.page(), "Tom", u"Dr Maximilian Ferdinand Wilhelm ");
  EXPECT_EQ(storyWith(breaks.page(), "Tom")->lines.size(), 2U);
}

TEST(ShortTexts, ColumnsOfShortCodesBeginWhereTheirHeadingDoes) {
  // All codes are 10 points wide, so their left and right edges line up equally well. "Class"
  // begins at 150 as they do but ends at 175, which settles that the column is set from the left.
  const EditedPage edited = pageOf({{40, 250, "Name"},
                                    {150, 250, "Class"},
                                    {40, 238, "Elif Demir"},
                                    {150, 238, "3b"},
                                    {40, 226, "Noah Ward"},
                                    {150, 226, "3a"},
                                    {40, 214, "Ruby Owen"},
                                    {150, 214, "3c"},
                                    {40, 202, "Sami Khoury"},
                                    {150, 202, "4a"}});
  EXPECT_NEAR(grow(edited.page(), "3c", u"4a and ").first, 150, 0.1);
}

TEST(ShortTexts, OnTheOtherHalfOfAFoldedCardAreNoRows) {
  // The left half has its lines at 260, 240, 220 and 200, the right one at 266, 250, 234 and 218.
  // No baseline is shared, yet some are only 6 apart and could pass for one row.
  const std::vector<Line> card = {
      {100, 260, "Invitation", 0.5},      {230, 266, "16:00"}, {270, 266, "The choir sings"},
      {100, 240, "to the farewell", 0.5}, {230, 250, "16:10"}, {270, 250, "A speech"},
      {100, 220, "of Anna Green", 0.5},   {230, 234, "16:25"}, {270, 234, "Songs"},
      {100, 200, "on 16 July 2027", 0.5}, {230, 218, "16:45"}, {270, 218, "Tea and cakes"}};
  const EditedPage edited = pageOf(card);
  const VNKPage page = vnkPageAnalyse(edited.page());
  // The fold is at 200. The times and their entries may form a grid or none, but none may begin on
  // the left half.
  for (const VNKGrid& grid : page.grids) EXPECT_GT(grid.box.left, 200);
}

// Though the first column goes on in the text below all of them.
TEST(ShortTexts, LastEntriesOfColumnsHaveTheWhiteOfTheirRow) {
  // The entries stand 20 apart, while the lines of the running text above are 12 apart. Below "*
  // Skill three" the next text follows after 30.
  std::vector<Line> lines = {{40, 205, "Core skills"},
                             {40, 175, "* Skill one"},
                             {150, 175, "* Skill four"},
                             {260, 175, "* Skill seven"},
                             {40, 155, "* Skill two"},
                             {150, 155, "* Skill five"},
                             {260, 155, "* Skill eight"},
                             {40, 135, "* Skill three"},
                             {150, 135, "* Skill six"},
                             {260, 135, "* Skill nine"},
                             {40, 105, "Career of the last years, and what came before"}};
  for (double y = 285; y > 230; y -= 12)
    lines.push_back({40, y, "This is a long line of running text that fills the whole width of its page, as"});
  const EditedPage edited = pageOf(lines);
  const VNKPage page = vnkPageAnalyse(edited.page());
  // The galley is found by the text of its last line, as the order of the galleys isn't fixed
  // here. The check for the end must come before the result is used.
  const auto isLast = [&page](const VNKGalley& galley) {
    return vnkLineText(page, page.lines[galley.lines.back()]).ends_with(u"three");
  };
  const auto last = std::ranges::find_if(page.galleys, isLast);
  ASSERT_NE(last, page.galleys.end());
  // The space is that between the entries, 20 - 12 = 8. Reckoned down to the text below the
  // columns it would be 30 - 12 = 18.
  EXPECT_NEAR(last->paras.back().props.spaceAfter, 8, 0.5);
}

TEST(ShortTexts, ListsWithoutLinesAreRows) {
  // Both columns begin at fixed places and nothing is drawn, so only the texts can tell whether a
  // pair belongs together. Each pair should give one row, and the two addresses no grid at all.
  const auto pairs = [](std::initializer_list<std::pair<const char*, const char*>> rows) {
    std::vector<Line> lines;
    for (double y = 250; const auto& [name, value] : rows) {
      lines.push_back({40, y, name});
      lines.push_back({150, y, value});
      y -= 12;
    }
    return lines;
  };
  EXPECT_EQ(rowsOf(pairs({{"river", "rio"}, {"cloud", "nube"}, {"to rain", "llover"}, {"lake", "lago"}})), 4);
  EXPECT_EQ(rowsOf(pairs({{"2021", "Baker in York"}, {"2015", "Head of sales"}, {"2009", "Apprentice"}})), 3);
  EXPECT_EQ(rowsOf(pairs({{"Monday", "closed"}, {"Friday", "9:00 to 12:00"}, {"Sunday", "by appointment"}})), 3);
  // Two addresses beside each other.
  EXPECT_EQ(rowsOf(pairs({{"Anna Green", "Tom Wu"}, {"12 Mill Lane", "7 Kings Road"}, {"York", "Leeds"}})), 0);
}

// The sides of a frame are lines of their own. A table has others between them.
TEST(ShortTexts, BreakInTheirFrame) {
  // The frame reaches from 36 to 136. "Number 82732057" ends at 113, and with 41 points more it
  // would end at 154, past the right side.
  const std::string frame =
      "0.5 w 36 262 m 136 262 l S 36 247 m 136 247 l S 36 247 m 36 262 l S 136 247 m 136 262 l S ";
  const EditedPage framed = pageOf(letterWith({{40, 250, "Number 82732057"}}), frame);
  EXPECT_LT(grow(framed.page(), "82732057", u"and also ").second, 136);
  EXPECT_EQ(storyWith(framed.page(), "Number")->lines.size(), 2U);
  // The last piece of `frame` is its right side, and cutting there leaves the other three. Without
  // that side nothing ends the line at 136, so the same words must stay on one line.
  const EditedPage open = pageOf(letterWith({{40, 250, "Number 82732057"}}), frame.substr(0, frame.rfind("136 247 m")));
  grow(open.page(), "82732057", u"and also ");
  EXPECT_EQ(storyWith(open.page(), "Number")->lines.size(), 1U);
}

// The other texts of a column tell where it ends, but not that a word must break there.
TEST(ShortTexts, AHeadingTakesTheWhiteBesideItsColumn) {
  // "Time" is 20 wide, the entries below it are 28. "OverTime" has no blank and is 40 wide, from
  // 220 to 260, so a column as narrow as its entries could only break it within the word.
  std::vector<Line> list = {{40, 250, "Service"}, {240, 250, "Time", 0.5}, {360, 250, "Price", 1}};
  int y = 236;
  for (const char* name : {"Wash and cut", "Colour of roots", "Highlights", "Long hair dry"}) {
    // `y` is an int, and braces don't allow a variable int to become a double by itself, hence the
    // casts.
    list.push_back({40, static_cast<double>(y), name});
    list.push_back({240, static_cast<double>(y), "45 min", 0.5});
    list.push_back({360, static_cast<double>(y), "38.00", 1});
    y -= 14;
  }
  const EditedPage edited = pageOf(list);
  grow(edited.page(), "Time", u"Over");
  const DKTLStory* story = storyWith(edited.page(), "OverTime");
  ASSERT_NE(story, nullptr);
  EXPECT_EQ(story->lines.size(), 1);
  EXPECT_NEAR(story->lines.front().x + story->lines.front().width / 2, 240, 1);
}

// The middle of a title, of a bar or of a cell may be anywhere by chance.
TEST(ShortTexts, KeepTheirBeginWhereOthersShowIt) {
  // "Thank you" is 86 wide at size 20, from 40 to 126, so its middle is 83, where "Paid" has its
  // own. Its begin at 40 is shared with the letter, and that must win.
  const EditedPage below =
      pageOf(letterWith({{83, 260, "Paid", 0.5}}), "BT /F 20 Tf 1 0 0 1 40 235 Tm (Thank you) Tj ET");
  EXPECT_NEAR(grow(below.page(), "Thank", u"Many ").first, 40, 0.1);
  // "Market Cross" is 58 wide, from 171 to 229, so its middle is 200, just that of the bar from 40
  // to 360.
  const EditedPage row = pageOf(letterWith({{76, 250, "Friday"}, {126, 250, "18:30"}, {171, 250, "Market Cross"}}),
                                "0.9 g 40 240 320 28 re f 0 g");
  EXPECT_NEAR(grow(row.page(), "Market", u"Old ").first, 171, 0.1);
}

// What stands beside the other lines of its frame ends that, but not the white beside its own.
TEST(ShortTexts, StayOnOneLineWhileThereIsWhiteBesideThem) {
  // Beside the name there is nothing, but the two lines below it have neighbours at 120. The name
  // grows to 130 + 43 = 173 and ends at 213. The street would end at 40 + 79 + 56 = 175, in its
  // neighbour, so it must break before 120.
  const std::vector<Line> address = {
      {40, 270, "Anna Gray"}, {40, 258, "12 Mill Lane"}, {40, 246, "York"}, {120, 246, "Page 1"}, {120, 258, "May 4"}};
  const EditedPage edited = pageOf(letterWith(address));
  EXPECT_GT(grow(edited.page(), "Anna", u"Doctor of Letters Mary Jane ").second, 150);
  const DKTLStory* story = storyWith(edited.page(), "Anna");
  ASSERT_NE(story, nullptr);
  EXPECT_EQ(story->lines.size(), 3U);
  EXPECT_LT(grow(edited.page(), "12 Mill", u"Old Harbour Gate ").second, 120);
}

// By chance it has as much white at one side as at the other.
TEST(ShortTexts, ANameBesideAPortraitBeginsThere) {
  // The name reaches from 60 to 113 and the line below it from 10 to 161. That leaves 50 points at
  // the left and 48 at the right, almost a centred line. The picture from 20 to 50 explains the
  // white at the left.
  const EditedPage edited =
      pageOf({{60, 200, "Callum Drum"}, {10, 180, "teaches all of us how to count it"}}, "0.5 g 20 190 30 30 re f 0 g");
  EXPECT_NEAR(grow(edited.page(), "Callum", u"Dr Mac ").first, 60, 0.1);
}

// An item is set in, and its frame ends where the text around it does.
TEST(ShortTexts, AnItemBreaksAtTheEdgeOfItsColumn) {
  // A full line is 189 wide and ends at 199. The item would be 174 + 87 = 261 wide and end at 301,
  // so it must break at the edge of the lines around it, though the page has room beyond.
  const std::string full = "these lines all end at the very same edge";
  std::vector<Line> lines;
  for (int i = 0; i < 5; ++i) lines.push_back({10, 280.0 - 12 * i, full});
  lines.push_back({40, 200, "An item of one line"});
  for (int i = 0; i < 3; ++i) lines.push_back({10, 170.0 - 12 * i, full});
  const EditedPage edited = pageOf(lines);
  EXPECT_LT(grow(edited.page(), "An item", u"Here we have some words more and then ").second, 10 + widthOf(full) + 1);
}
