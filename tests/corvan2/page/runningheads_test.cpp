// Which lines at the edges of pages are running heads and feet, and which are text that only comes again.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "tests/visual/editedpage.h"

namespace {

constexpr char kFonts[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
// Where pages need different text, tests put letters or numbers before or behind it. With row + i
// letters, row 2 of the first page equals row 1 of the second, but no two pages agree at the same
// height.
constexpr char kText[] = "All of this text is as wide as the column that it stands in, and it says something else.";

// One line of a page: its size, place and words.
struct Line {
  // The words go into a PDF string as they are: brackets in pairs, as in "print(answer)", may
  // stand there, but a lone one or a backslash would change the string.
  int size, x, y;
  std::string text;
};
using Pages = std::vector<std::vector<Line>>;

// The running texts of each page, with "|" between them.
std::vector<std::string> runningOn(const Pages& pages, const std::string& drawn = {},
                                   const std::string& sheet = "500 700", const std::string& fonts = kFonts) {
  // New objects are numbered from 5 on, two for each page: three pages are 5, 7 and 9 with their
  // contents in 6, 8 and 10. These numbers are written out before the objects exist, so nothing
  // else may be added in the loop.
  PdfBuilder pdf = PdfBuilder::Page("", fonts);
  std::string kids;
  int number = 5;
  for (const std::vector<Line>& page : pages) {
    std::string content = drawn + " BT";
    for (const Line& line : page)
      content += " /F " + std::to_string(line.size) + " Tf 1 0 0 1 " + std::to_string(line.x) + " " +
                 std::to_string(line.y) + " Tm (" + line.text + ") Tj";
    kids += std::to_string(number) + " 0 R ";
    pdf.Add("<</Type/Page/Parent 2 0 R/Resources<<" + fonts + ">>/Contents " + std::to_string(number + 1) + " 0 R>>");
    pdf.AddStream("", content + " ET");
    number += 2;
  }
  // Object 2 comes last, when the kids are known, and the pages inherit its MediaBox. The sheet is
  // put between the brackets, so a caller may close these and add keys, as "500 700]/Rotate
  // 90/Note[" does.
  pdf.Replace(
      2, "<</Type/Pages/Kids[" + kids + "]/Count " + std::to_string(pages.size()) + "/MediaBox[0 0 " + sheet + "]>>");
  const EditedPage edited(pdf);
  std::vector<std::string> all;
  for (std::size_t i = 0; i < pages.size(); ++i) {
    // Pages are analysed one by one, yet heads are known by other pages, so the document must be
    // complete before. A page without heads gets an empty string, which keeps index i for page i.
    const VNKPage page = vnkPageAnalyse(edited.page(static_cast<int>(i)));
    std::string& running = all.emplace_back();
    for (const VNKGalley& galley : page.galleys)
      for (const std::uint32_t line : galley.running ? galley.lines : std::vector<std::uint32_t>())
        running += istrtoUTF8(vnkLineText(page, page.lines[line])) + "|";
  }
  return all;
}

// Turns an index into a number from 1 on: count("Case ", 0) is "Case 1".
std::string count(const char* text, std::size_t i) {
  return text + std::to_string(i + 1);
}

}  // namespace

TEST(RunningHeads, TitlesOfSlidesAreNoneThoughTheyCount) {
  Pages slides(5);
  // The titles count from "Case 1" to "Case 5" at one place, just as numbers of pages would, but
  // in the largest letters of the slide. The line below them moves down by one each time.
  for (std::size_t i = 0; i < slides.size(); ++i)
    slides[i] = {{6, 10, 265, "Contents and results"},
                 {12, 10, 240, count("Case ", i)},
                 {10, 10, 200 - static_cast<int>(i), count("What is seen in example ", i)},
                 {6, 10, 4, "The lecture"},
                 {6, 330, 4, std::to_string(i + 1) + " / 5"}};
  // The number of the page stands on a ground.
  for (const std::string& running : runningOn(slides, "0.5 g 0 0 360 12 re f 0 g", "360 270")) {
    EXPECT_NE(running.find("Contents"), std::string::npos) << running;
    EXPECT_EQ(running.find("Case"), std::string::npos) << running;
  }
}

// Printers turn wide pages, and these say how they are shown.
TEST(RunningHeads, StandUprightOnPagesThatAreShownTurned) {
  Pages pages(4);
  // The matrix takes x, y to 500 - y, x, so the head at 20, 480 lies at 20, 20 on the sheet; the
  // turn by 90 degrees brings it back to 20, 480 for the reader.
  for (std::size_t i = 0; i < pages.size(); ++i)
    pages[i] = {{8, 20, 480, "A report on fruit"},
                {10, 20, 400, kText},
                {10, 20, 388, kText},
                {8, 650, 15, std::to_string(i + 1)}};
  for (const std::string& running : runningOn(pages, "0 1 -1 0 500 0 cm", "500 700]/Rotate 90/Note["))
    EXPECT_NE(running.find("A report on fruit|"), std::string::npos) << running;
}

// Below it stands what only this page has.
TEST(RunningHeads, TheNumberOfTheFirstPageMayStandHigher) {
  Pages pages(4);
  for (std::size_t i = 0; i < pages.size(); ++i) {
    // No number comes twice on neighbouring pages: the first has 0 to 33 in steps of 3, the second
    // 20 to 53. At one height they grow by 20 from page to page, not by one as those behind "R-"
    // do.
    for (int line = 0; line < 12; ++line)
      pages[i].push_back({10, 40, 640 - 12 * line, kText + std::to_string(20 * i + 3 * line)});
    pages[i].push_back({12, 240, i == 0 ? 42 : 30, count("R-", i)});
  }
  pages[0].push_back({8, 40, 29, "Sep 13, 2013"});
  for (const std::string& running : runningOn(pages)) EXPECT_NE(running.find("R-"), std::string::npos) << running;
}

TEST(RunningHeads, TheFirstPageOfAPrefaceMayHaveItsNumberElsewhere) {
  const std::vector<Line> text{{10, 40, 500, kText}, {10, 40, 480, kText}, {10, 40, 460, kText}};
  Pages pages(4, text);
  pages[0].push_back({10, 248, 30, "i"});
  // The first page has its number at the foot, at 248, 30, and the others at the top right, at
  // 440, 670. What joins them is the sequence from i to iv.
  for (const auto& [page, number] : {std::pair{1, "ii"}, {2, "iii"}, {3, "iv"}}) {
    pages[page].insert(pages[page].begin(), {10, 440, 670, number});
    pages[page].push_back({10, 40, 400 - 20 * page, "This page ends with words of its own " + std::string(page, 'a')});
  }
  EXPECT_EQ(runningOn(pages)[0], "i|");
}

TEST(RunningHeads, TextMayStandRightAboveTheNumberOfItsPage) {
  Pages pages(4);
  for (std::size_t i = 0; i < pages.size(); ++i) {
    // The first page is filled down to 50, just 20 above its number, while the others stop at 206.
    // The numbers begin with A-5, so they need not match the place of a page in the file.
    for (int y = 650; y > (i == 0 ? 40 : 200); y -= 12)
      pages[i].push_back({10, 40, y, kText + std::to_string(20 * i) + std::to_string(y)});
    pages[i].push_back({12, 440, 30, count("A-", i + 4)});
  }
  EXPECT_EQ(runningOn(pages).front(), "A-5|");
}

TEST(RunningHeads, PointsOfSlidesThatGrowAreText) {
  const std::vector<Line> all{{14, 10, 240, "What we are going to say"},
                              {10, 20, 215, "The first point is short"},
                              {10, 20, 190, "The second one is longer"},
                              {10, 20, 165, "The third one ends them all"}};
  Pages slides{{{14, 10, 240, "An introduction"}, {10, 10, 120, kText}}};
  // The list grows from a title with one point to a title with three, and then stands there
  // complete once more. Its title is at one place on four slides of six and is still text.
  for (std::size_t i = 2; i <= all.size(); ++i) slides.emplace_back(all.begin(), all.begin() + static_cast<int>(i));
  slides.push_back(slides.back());
  slides.push_back({{14, 10, 240, "The end of it"}, {10, 10, 100, kText}});
  for (const std::string& running : runningOn(slides, {}, "560 270")) EXPECT_EQ(running, "");
}

// They count lines, not pages.
TEST(RunningHeads, NumberedLinesOfAProgramAreNoneThoughTheySayTheSame) {
  Pages pages(4);
  for (std::size_t i = 0; i < pages.size(); ++i) {
    for (std::size_t line = 0; line < 20; ++line) {
      const int y = 600 - 12 * static_cast<int>(line);
      // The number at one height grows by 21 from page to page: the first has 0 to 19, the second
      // 21 to 40. Those at the foot grow by one. The "else" that begins each page must not be
      // taken for a head either.
      const std::size_t number = 21 * i + line;
      pages[i].push_back({6, 40, y, std::to_string(number)});
      pages[i].push_back({10, 60, y, line == 0 ? "else" : count("call of function ", 7 * number)});
    }
    pages[i].push_back({10, 250, 40, std::to_string(i + 1)});
  }
  EXPECT_EQ(runningOn(pages), (std::vector<std::string>{"1|", "2|", "3|", "4|"}));
}

TEST(RunningHeads, EmptyLinesOfAProgramAreNoneThoughTheyHaveNothingButANumber) {
  Pages pages(4);
  for (std::size_t i = 0; i < pages.size(); ++i) {
    for (std::size_t line = 0; line < 20; ++line) {
      const int y = 600 - 12 * static_cast<int>(line);
      const std::size_t number = 100 + 21 * i + line;
      pages[i].push_back({6, 40, y, std::to_string(number)});
      // The first and last lines, at 600 and 372, have just their number, so nothing beside it
      // tells that it belongs to a program.
      if (line > 0 && line < 19) pages[i].push_back({10, 60, y, count("call of function ", 7 * number)});
    }
    pages[i].push_back({10, 250, 40, std::to_string(i + 1)});
  }
  EXPECT_EQ(runningOn(pages), (std::vector<std::string>{"1|", "2|", "3|", "4|"}));
}

TEST(RunningHeads, RowsOfTablesAreNoneThoughTheyBeginEachPage) {
  constexpr const char* kDone[] = {"Writing letters", "Building a bridge", "Painting it", "Selling it"};
  Pages pages(4);
  for (std::size_t i = 0; i < pages.size(); ++i) {
    // The rows at 643 and 623 begin with the same words on each page, and the number in the first
    // grows evenly: 2, 5, 8, 11. The lines drawn around their cells are what tells them from
    // heads.
    pages[i] = {{8, 200, 685, "Our plan"},
                {10, 55, 643, "Work package"},
                {10, 305, 643, std::to_string(3 * i + 2)},
                {10, 55, 623, "What is done"},
                {10, 305, 623, kDone[i]}};
    for (int row = 0; row < 9; ++row)
      pages[i].push_back({10, 50, 603 - 12 * row, std::string(static_cast<std::size_t>(row) + i, 'a') + " " + kText});
  }
  const std::string lines = "50 618 400 40 re S 50 638 m 450 638 l S 300 618 m 300 658 l S";
  for (const std::string& running : runningOn(pages, lines)) EXPECT_EQ(running, "Our plan|");
}

// The last rows of a table that goes on from the page before differ in nothing but numbers.
TEST(RunningHeads, RowsOfTablesAreNoneThoughTheirTableEndsThere) {
  for (const bool textBeside : {false, true}) {  // where others have their first row
    Pages pages(3);
    for (std::size_t i = 0; i < pages.size(); ++i) {
      pages[i] = {{8, 200, 685, "Our contract"}};
      for (int row = 0; row < 3; ++row) {
        // The numbers go on by 29 for each page: 31 to 33, 60 to 62 and 89 to 91. The words around
        // them are the same at the same heights wherever the rows stand.
        const std::string number = std::to_string(31 + 29 * static_cast<int>(i) + row);
        // Here text takes the place of the rows, so the table is seen on two pages of three while
        // its lines are drawn on each.
        if (i == 0 && textBeside) {
          pages[i].push_back({10, 50, 645 - 20 * row, kText});
          continue;
        }
        pages[i].push_back({10, 55, 645 - 20 * row, "Tool no. " + number});
        pages[i].push_back({10, 255, 645 - 20 * row, "1 pc"});
        pages[i].push_back({10, 355, 645 - 20 * row, number + ".50"});
      }
      for (int row = 0; row < 9; ++row)
        pages[i].push_back({10, 50, 570 - 12 * row, std::string(static_cast<std::size_t>(row) + i, 'a') + " " + kText});
    }
    const std::string lines =
        "50 600 400 60 re S 50 620 m 450 620 l S 50 640 m 450 640 l S 250 600 m 250 660 l S 350 600 m 350 660 l S";
    for (const std::string& running : runningOn(pages, lines)) EXPECT_EQ(running, "Our contract|") << textBeside;
  }
}

// Headings of sections, program text and sentences: others have them at the same place by chance.
TEST(RunningHeads, TextThatComesAgainSeldomIsNone) {
  const std::string full = "All of this line is as wide as the column that it stands in, and it goes on in the one";
  const struct {
    const char* what;
    std::string first, second;
  } kCases[] = {{"sections", "3.3 Files of the program", "4.8 Files of the program"},
                {"program text", "end;", "end;"},
                {"sentences", full, full}};
  for (const auto& [what, first, second] : kCases) {
    Pages pages(7);
    // The second and the fourth page of seven share their first line, or all of it but its number;
    // the others have one of their own at that place. Twice in seven is chance, even where the
    // words are equal.
    for (std::size_t i = 0; i < pages.size(); ++i) {
      pages[i].push_back({10, 50, 650,
                          i == 1   ? first
                          : i == 3 ? second
                                   : count("Another one begins here: number ", i)});
      for (int row = 1; row < 20; ++row)
        pages[i].push_back({10, 50, 650 - 12 * row, std::string(static_cast<std::size_t>(row) + i, 'a') + " " + kText});
    }
    const std::vector<std::string> running = runningOn(pages);
    EXPECT_EQ(running[1], "") << what;
    EXPECT_EQ(running[3], "") << what;
  }
}

TEST(RunningHeads, SmallLettersAndSectionsBelowHeadsAreText) {
  Pages listings(7), manual(7);
  for (std::size_t i = 0; i < listings.size(); ++i) {
    // The small lines of the third page stand at 650 and 640 like those of the second and fourth,
    // which share "end;". That its neighbours agree must not make heads of what the page between
    // them says.
    if (i == 2) listings[i] = {{8, 50, 650, "if it does"}, {8, 50, 640, "then it ends"}};
    if (i == 1 || i == 3) listings[i] = {{8, 50, 650, "end;"}, {8, 50, 640, count("another one ", i)}};
    // The three small lines come on each page and are heads. The larger heading 30 points below
    // them is none, though two pages have nearly the same one there.
    manual[i] = {{8, 50, 680, "Our program"},
                 {8, 50, 670, "Released in June"},
                 {8, 50, 660, "for everybody"},
                 {14, 50, 630,
                  i == 1   ? "3.3 Files of it"
                  : i == 3 ? "4.8 Files of it"
                           : "A part called " + std::string(i + 1, 'x')}};
    for (int row = 0; row < 20; ++row) {
      // The text depends on the row alone, so all seven pages have the same lines at the same
      // heights, and these must still not be running.
      const std::string text = std::string(static_cast<std::size_t>(row % 5 + 1), static_cast<char>('a' + row)) + kText;
      listings[i].push_back({10, 50, 628 - 12 * row, text});
      manual[i].push_back({10, 50, 610 - 12 * row, text});
    }
  }
  EXPECT_EQ(runningOn(listings)[2], "") << "where two others say the same";
  for (const std::string& running : runningOn(manual))
    EXPECT_EQ(running, "Our program|Released in June|for everybody|");
}

TEST(RunningHeads, RowsBelowATitleOfTwoPagesAreText) {
  Pages pages(7);
  for (std::size_t i = 0; i < pages.size(); ++i) {
    const bool titled = i == 2 || i == 3;
    if (titled) pages[i].push_back({12, 70, 670, "Words"});
    // row / 2 is 0, 0 and 1, so the last row loses its first letters: "PSP" follows twice "APSP".
    // Title and rows are the same on two neighbouring pages, which alone makes them no heads.
    for (int row = 0; row < 3 && titled; ++row)
      for (const auto& [x, text] : {std::pair(70, "APSP"), std::pair(110, "All the paths"), std::pair(400, "15")})
        pages[i].push_back({10, x, 640 - 12 * row, std::string(text).substr(static_cast<std::size_t>(row) / 2)});
    for (int y = titled ? 590 : 670; y > 400; y -= 12)
      pages[i].push_back({10, 50, y, std::string(static_cast<std::size_t>(y / 12) + i, 'a') + " " + kText});
  }
  EXPECT_EQ(runningOn(pages)[2], "");
}

TEST(RunningHeads, AProgramOnItsGroundIsNoneThoughALineEndsIt) {
  // With a thin line below them the words are a head; a grey ground of 14 points around them makes
  // them a listing, line or not. Its "0 g" sets black again for the text that follows.
  const std::string line = "50 648 410 .5 re f ", ground = ".9 g 50 648 410 14 re f 0 g ";
  const Pages pages = {{{10, 50, 600, kText}, {10, 50, 588, kText}},
                       {{9, 52, 652, "print(answer)"}, {10, 50, 630, kText}, {10, 50, 618, kText}}};
  EXPECT_EQ(runningOn(pages, line)[1], "print(answer)|");
  EXPECT_EQ(runningOn(pages, ground + line)[1], "");
}

TEST(RunningHeads, SmallNumberedLinesAboveTheSecondOfTwoPagesAre) {
  // The line counts as a head if its number is that of the page, 2 on the second, and its letters
  // are smaller than the 10 of the text. The first page has no such line to compare.
  const auto onSecond = [](int size, const char* number) {
    return runningOn(
        {{{10, 50, 600, kText}, {10, 50, 588, kText}},
         {{size, 50, 652, number}, {size, 90, 652, "Z. Smith"}, {10, 50, 625, kText}, {10, 50, 613, kText}}})[1];
  };
  EXPECT_NE(onSecond(9, "2"), "");
  EXPECT_EQ(onSecond(9, "3"), "") << "counts something else";
  EXPECT_EQ(onSecond(10, "2"), "") << "may be a heading";
}

TEST(RunningHeads, NumbersThatWereAddedLaterMayBeLargerThanTheText) {
  Pages pages(2);
  for (std::size_t i = 0; i < pages.size(); ++i) {
    for (int row = 0; row < 20; ++row)
      pages[i].push_back({10, 50, 610 - 12 * row, std::string(1, static_cast<char>('a' + row)) + kText});
    pages[i].push_back({8, 50, 40, count("Page ", i)});
    // The number of the sheet is larger than the text, 11 against 10, and stands below a small
    // one. Both count with the pages, and both are expected.
    pages[i].push_back({11, 50, 20, count("Sheet ", i)});
  }
  EXPECT_EQ(runningOn(pages)[0], "Page 1|Sheet 1|");
}

TEST(RunningHeads, NumbersOfPagesAreLargerThanAListedProgram) {
  Pages pages(4);
  for (std::size_t i = 0; i < pages.size(); ++i) {
    for (int row = 0; row < 20; ++row)
      pages[i].push_back({8, 50, 610 - 10 * row, std::string(static_cast<std::size_t>(row) + i, 'a') + " " + kText});
    // The listing has size 8 and the number 10. It counts from 21, so the second page gives 22.
    pages[i].push_back({10, 400, 40, std::to_string(i + 21)});
  }
  EXPECT_EQ(runningOn(pages)[1], "22|");
}

TEST(RunningHeads, NumbersCountOnThoughLeftAndRightPagesHaveTwoSizes) {
  Pages pages(3);
  const char* heads[] = {"Journal of Fruit, volume 7", "How apples grow", "Apples and pears"};
  for (std::size_t i = 0; i < pages.size(); ++i) {
    const int size = i % 2 ? 9 : 8;
    // Left and right pages have other sizes, 9 and 8, and other sides for head and number, and no
    // two heads say the same. What goes on from page to page is the count 1, 2, 3 beside them.
    pages[i] = {{size, i % 2 ? 250 : 50, 670, heads[i]}, {size, i % 2 ? 50 : 440, 670, std::to_string(i + 1)}};
    for (int row = 0; row < 20; ++row)
      pages[i].push_back({10, 50, 640 - 12 * row, std::string(static_cast<std::size_t>(row) + i, 'a') + " " + kText});
  }
  const std::vector<std::string> running = runningOn(pages);
  for (std::size_t i = 0; i < pages.size(); ++i) EXPECT_NE(running[i].find(heads[i]), std::string::npos) << running[i];
}

// Some journals count through the year.
TEST(RunningHeads, MayBeLargerThanTextWhereTheySayTheSameBesideTheNumberOfThePage) {
  Pages pages(4);
  for (std::size_t i = 0; i < pages.size(); ++i) {
    // The numbers run from 47701 to 47704 and change sides between 420 and 50. The title beside
    // them stays the same at one place, though its letters are 11 and those of the text 9.
    pages[i] = {{11, 120, 670, "Journal of Fruit / volume 7 / August 2020"},
                {11, i % 2 ? 50 : 420, 670, std::to_string(47701 + i)}};
    for (int row = 0; row < 20; ++row)
      pages[i].push_back({9, 50, 640 - 11 * row, std::string(static_cast<std::size_t>(row) + i, 'a') + " " + kText});
  }
  for (const std::string& running : runningOn(pages)) {
    EXPECT_NE(running.find("Journal"), std::string::npos) << running;
    EXPECT_NE(running.find("4770"), std::string::npos) << running;
  }
}

TEST(RunningHeads, BooksHaveTheirNumbersOutside) {
  // The number comes first on left pages and last on right ones. With the 7 put before its words,
  // the three lines count as headings, and each page gives an empty string.
  const auto withHeads = [](const std::vector<std::string>& heads) {
    Pages pages(heads.size());
    for (std::size_t i = 0; i < pages.size(); ++i) {
      pages[i] = {{9, 50, 670, heads[i]}};
      for (int row = 0; row < 20; ++row)
        pages[i].push_back({10, 50, 640 - 12 * row, std::string(static_cast<std::size_t>(row) + i, 'a') + " " + kText});
    }
    return runningOn(pages);
  };
  using Heads = std::vector<std::string>;
  EXPECT_EQ(withHeads({"6 Apples", "All fruit 7", "8 Pears"}), (Heads{"6 Apples|", "All fruit 7|", "8 Pears|"}));
  EXPECT_EQ(withHeads({"6 Apples", "7 All fruit", "8 Pears"}), Heads(3)) << "headings";
}

TEST(RunningHeads, ANumberInTheMiddleBelowTheTextOfASinglePageIsItsFoot) {
  // The last line of the text is 40 above the number whatever y is, so y changes the height on the
  // sheet and not the gap. No other page can help here: place and form of the number must do.
  const auto withFoot = [](int x, const std::string& number, const std::string& sheet = "500 700", int y = 60) {
    return runningOn(
        {{{10, 50, 600, kText}, {10, 50, 588, kText}, {10, 50, y + 40, "That is all."}, {10, x, y, number}}}, {},
        sheet)[0];
  };
  // A digit of Helvetica is 0.556 of its size wide. At size 10, one that begins at 247 has its
  // middle at about 249.8, half of the sheet's 500.
  EXPECT_EQ(withFoot(247, "1"), "1|");
  EXPECT_EQ(withFoot(247, "7"), "7|") << "that of a longer document";
  EXPECT_EQ(withFoot(239, "5-15"), "5-15|");
  EXPECT_EQ(withFoot(244, "-1-"), "-1-|");
  EXPECT_EQ(withFoot(247, "7", "500 700", 120), "") << "no page has that number above its margin";
  EXPECT_EQ(withFoot(400, "1"), "") << "a figure";
  EXPECT_EQ(withFoot(231, "1", "560 700"), "1|") << "the margins differ";
  EXPECT_EQ(withFoot(234, "Page 1"), "Page 1|") << "as large as the text";
  EXPECT_EQ(withFoot(400, "Room 1"), "");
  // At y = 40 the number may stand at the side, too, but its form still matters: "5" and "7-45"
  // pass and "2013" does not.
  EXPECT_EQ(withFoot(400, "5", "500 700", 40), "5|") << "no figure stands that low";
  EXPECT_EQ(withFoot(400, "7-45", "500 700", 40), "7-45|");
  EXPECT_EQ(withFoot(400, "2013", "500 700", 40), "");
  for (const char* foot : {"Annex I-A-1 Page 12 of 14", "Seite 3 von 3"})
    EXPECT_EQ(withFoot(300, foot), std::string(foot) + "|");
  // The first counts beyond its total, 14 of 12, and in the second a year stands between the 12
  // and "of 14".
  for (const char* text : {"We counted 14 of 12", "We saw 12 in 2013 of 14"}) EXPECT_EQ(withFoot(300, text), "");
}

TEST(RunningHeads, SmallLinesBelowALineAtTheFootOfALetterAre) {
  // The last argument lifts the end of the letter, the line and the foot together, so that height
  // alone changes. A line at 104 parts the foot at 90 from the text at 130; one at 122 is just 8
  // below the text and belongs to that.
  const auto withFoot = [](const std::string& first, int rule, int up = 0) {
    return runningOn({{{10, 50, 600, kText},
                       {10, 50, 588, kText},
                       {10, 50, 130 + up, "Yours sincerely"},
                       {8, 50, 90 + up, first},
                       {8, 50, 80 + up, "Bank of the Harbour, account 2017"}}},
                     "50 " + std::to_string(rule + up) + " 410 .5 re f")[0];
  };
  EXPECT_EQ(withFoot("Lamps and Chairs, 14 Harbour Street", 104),
            "Lamps and Chairs, 14 Harbour Street|Bank of the "
            "Harbour, account 2017|");
  EXPECT_EQ(withFoot("Lamps and Chairs, 14 Harbour Street", 104, 40), "") << "it ends a text, and not the sheet";
  EXPECT_EQ(withFoot("1 This is told elsewhere", 104), "") << "a footnote";
  EXPECT_EQ(withFoot("Source: what we counted ourselves", 122), "") << "the last line of a table";
}

TEST(RunningHeads, NumbersOfPagesAreSomeThoughNobodyKnowsTheirDigits) {
  // Differences names the characters from code 49 on, which are the digits 1 to 4. The names lie
  // in Unicode's private area, so a "1" on the page is read as U+F641, a character without a value
  // as a number. Four names are enough for four pages.
  constexpr char kOldDigits[] =
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica"
      "/Encoding<</Differences[49/uniF641/uniF642/uniF643/uniF644]>>>>>>";
  Pages pages(4);
  for (std::size_t i = 0; i < pages.size(); ++i) {
    for (int row = 0; row < 9; ++row)
      pages[i].push_back({10, 50, 603 - 12 * row, std::string(static_cast<std::size_t>(row) + i, 'a') + " " + kText});
    pages[i].push_back({10, 245, 40, std::to_string(i + 1)});
  }
  const std::vector<std::string> running = runningOn(pages, {}, "500 700", kOldDigits);
  EXPECT_EQ(running, (std::vector<std::string>{"\uF641|", "\uF642|", "\uF643|", "\uF644|"}));
}

TEST(RunningHeads, LargeLettersBehindTheFootOfEachPageAre) {
  Pages pages;
  for (const std::string text :
       {"Rivers carry sand and stones down to the sea, where they build new land along a coast",
        "Nobody had counted those birds before winter came, though many people fed them daily",
        "Bread needs flour, water, salt, some time to rise, and an oven that is really hot by then"}) {
    // The three texts differ, so "Draft" is all that the pages share. At size 200 it begins at y =
    // 5 and reaches up behind the text, whose last line is at 104.
    std::vector<Line>& page = pages.emplace_back();
    for (int row = 0; row < 9; ++row) page.push_back({10, 30, 200 - 12 * row, std::string(row + 1, 'a') + " " + text});
    page.push_back({200, 30, 5, "Draft"});
  }
  for (const std::string& running : runningOn(pages)) EXPECT_EQ(running, "Draft|");
}

// What comes from the page before stands below all of it.
TEST(RunningHeads, PagesOfAnInvoiceBeginWithItsAddressAndHeads) {
  Pages pages(2);
  for (std::size_t i = 0; i < pages.size(); ++i) {
    // The second page repeats everything down to the heads of the table at 450. On the first page
    // the receiver still counts as text. From 430 down the lines differ, as each page puts more
    // letters before them.
    pages[i] = {{7, 50, 620, "The sender, 1 Quay"},
                {10, 50, 560, "The receiver"},
                {10, 50, 548, "2 Hill Road"},
                {12, 50, 500, "Invoice"},
                {10, 300, 488, count("Page ", i)},
                {10, 50, 450, "Item"},
                {10, 400, 450, "Price"}};
    for (int row = 0; row < 9; ++row)
      pages[i].push_back({10, 50, 430 - 12 * row, std::string(static_cast<std::size_t>(row) + i, 'a') + " " + kText});
  }
  const std::vector<std::string> running = runningOn(pages);
  EXPECT_EQ(running[0].find("receiver"), std::string::npos) << "the first page has it for itself";
  for (const char* row : {"receiver", "Hill", "Invoice", "Page 2", "Price"})
    EXPECT_NE(running[1].find(row), std::string::npos) << row;
  EXPECT_EQ(running[1].find("All of this"), std::string::npos);
}

// Extracts have too few pages for heads that come again.
TEST(RunningHeads, HeadsOfShortExtractsChangeWithThePage) {
  struct Case {
    // The last field tells whether the heads are expected. At 8, below the 10 of the text,
    // different heads will do; at 12 one must come back, as "The chapter" does on the third page;
    // at 20 not even that helps.
    const char* name;
    int size;
    std::vector<std::string> heads;  // none on a page where a chapter begins
    bool running;
  };
  const Case cases[] = {
      {"small letters", 8, {"", "The report of the year", "Some data"}, true},
      {"chapter and section", 12, {"The chapter", "A section", "The chapter"}, true},
      {"titles", 12, {"One thing", "Another", "The last one"}, false},
      {"large titles", 20, {"The chapter", "A section", "The chapter"}, false},
      {"a page of its own", 8, {"", "What is told there", ""}, false},
  };
  for (const Case& each : cases) {
    Pages pages;
    std::vector<std::string> expected;
    for (const std::string& head : each.heads) {
      std::vector<Line>& page = pages.emplace_back();
      if (!head.empty()) page.push_back({each.size, 40, 660, head});
      for (int line = 0; line < 20; ++line) page.push_back({10, 40, 600 - 12 * line, kText});
      expected.push_back(each.running && !head.empty() ? head + "|" : "");
    }
    EXPECT_EQ(runningOn(pages), expected) << each.name;
  }
}

// Programs cut the picture of a letter paper into strips, and the lowest one is no ground of a foot.
TEST(RunningHeads, TextOnTheLowestStripOfALetterPaperIsNone) {
  const auto strip = [](int bottom, int height) {
    return "q 500 0 0 " + std::to_string(height) + " 0 " + std::to_string(bottom) +
           " cm BI /W 1 /H 1 /BPC 8 /CS /G ID \xff EI Q ";
  };
  const Pages pages{{{10, 50, 600, "Rivers carry sand down to the sea"}, {10, 50, 50, "and build new land there."}},
                    {{10, 50, 600, "Nobody had counted those birds"}, {10, 50, 38, "before the winter came."}}};
  std::string paper;
  // Ten strips of 70 cover the sheet. The lowest, from 0 to 70, lies behind the lines at 50 and 38
  // in both readings: alone it is the ground of a foot, as a part of the whole paper it is none.
  for (int bottom = 0; bottom < 700; bottom += 70) paper += strip(bottom, 70);
  for (const std::string& running : runningOn(pages, paper)) EXPECT_EQ(running, "");
  const std::vector<std::string> onGround = runningOn(pages, strip(0, 70));
  EXPECT_EQ(onGround, (std::vector<std::string>{"and build new land there.|", "before the winter came.|"}));
}

// A book of three pages: the left ones name it, and the one between them its chapter, in letters of another size.
TEST(RunningHeads, WordsOverALineOfSignsAreThoughNoOtherPageSaysThem) {
  // All heights hang on the base, so the middle page has everything one point higher, and its head
  // has size 11 instead of 12. The row of underscores is what it shares with the others, and it
  // belongs to the head.
  const auto page = [](int size, int base, const char* head, const std::string& text) {
    const std::string line(50, '_');
    return std::vector<Line>{{size, 50, base, head},
                             {12, 50, base - 14, line},
                             {11, 50, base - 28, text + " is as wide as the line above it, and more"},
                             {11, 50, base - 41, "of it follows after that."}};
  };
  const std::string line = std::string(50, '_') + "|";
  EXPECT_EQ(
      runningOn({page(12, 640, "Healthy Lives", "The first text"), page(11, 641, "What We Found", "The second one"),
                 page(12, 640, "Healthy Lives", "Another one")}),
      (std::vector<std::string>{"Healthy Lives|" + line, "What We Found|" + line, "Healthy Lives|" + line}));
}

// Letters to many people end with the same words at one place. Two chapters of a manual may say much the same, too, but
// their heads are those of all pages.
TEST(RunningHeads, AreAlsoThoseOfPagesThatSayTheSame) {
  const auto page = [](int number, const std::vector<std::string>& lines) {
    std::vector<Line> all{{10, 230, 660, "PUBLIC"}, {10, 40, 646, "18 February"}};
    for (int i = 0; i < 20; ++i) {
      const std::string& text = lines[static_cast<std::size_t>(i) % lines.size()];
      // Whenever the given lines are used up, one dot more is added, so no line comes twice on a
      // page: of two lines, row 5 is the second one with two dots.
      all.push_back({10, 40, 618 - 14 * i, text + std::string(static_cast<std::size_t>(i) / lines.size(), '.')});
    }
    all.push_back({10, 245, 40, std::to_string(number)});
    return all;
  };
  const std::vector<std::string> fields{
      "The first field is an angle that each projection has, east of the zero line",
      "The second field is a distance in metres, which may have three decimal places"};
  const auto own = [](const std::string& word) {
    return std::vector<std::string>{"This page tells of " + word + ", and nothing that it says is said on others"};
  };
  // Pages 2 and 4 are alike in all but their number, so by themselves they cannot tell heads from
  // text. Pages 1, 3 and 5 share just the two heads with them.
  const Pages pages{page(1, own("maps")), page(2, fields), page(3, own("rivers")), page(4, fields),
                    page(5, own("ice"))};
  std::vector<std::string> expected;
  for (int i = 1; i <= 5; ++i) expected.push_back("PUBLIC|18 February|" + std::to_string(i) + "|");
  EXPECT_EQ(runningOn(pages), expected);
}

TEST(RunningHeads, NameTheFirstSectionOfTheirPage) {
  const std::vector<std::string> titles{"Name and seat", "Members of the club", "How it ends"};
  Pages pages;
  for (const std::string& title : titles) {
    // No head comes again on another page, but each says the same as the heading 50 points below
    // it. The expected string has the words once, so the heading itself stays text.
    pages.push_back({{10, 70, 670, title}, {14, 70, 620, title}});
    for (int y = 590; y > 400; y -= 12) pages.back().push_back({10, 70, y, kText});
  }
  const std::vector<std::string> running = runningOn(pages);
  for (std::size_t i = 0; i < pages.size(); ++i) EXPECT_EQ(running[i], titles[i] + "|") << i;
}

// Chapters begin on right pages, so left ones may have nothing but their head and foot.
TEST(RunningHeads, OfAnEmptyPageAreThoseOfTheOthers) {
  Pages pages(7);
  for (std::size_t i = 0; i < pages.size(); ++i) {
    const std::string chapter = i < 2 ? " Chapter 1. Scope of this" : " Chapter 2. Becoming a Member";
    // The second chapter is named at the foot of the fourth and the sixth page, and the sixth has
    // no text. The fourth thus finds its words again just on an empty page, which must count like
    // the others.
    pages[i] = {i % 2 == 1 ? Line{10, 50, 40, std::to_string(i + 1) + chapter}
                           : Line{10, 440, 40, std::to_string(i + 1)}};
    pages[i].push_back({10, 50, 670, "The Handbook of Members, Release 12"});
    if (i != 1 && i != 5)
      for (int y = 600; y > 100; y -= 12) pages[i].push_back({10, 50, y, kText});
  }
  EXPECT_NE(runningOn(pages)[3].find("Becoming a Member"), std::string::npos);
}
