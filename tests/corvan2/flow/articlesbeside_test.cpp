// Short articles beside each other, as newsletters have them, and what stands below all of them.
#include <algorithm>
#include <tuple>

#include "corvan2/page/readpage.h"
#include "tests/corvan2/evenpage.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Td follows a fresh BT, so left and top are places on the page, and line i stands at top - 14 * i
// whatever the size. The lines go into PDF strings as they are, so they must not hold a backslash
// or a lone parenthesis.
std::string text(int left, int top, const std::vector<std::string>& lines, int size = 9) {
  std::string content =
      "BT /F " + std::to_string(size) + " Tf 14 TL " + std::to_string(left) + " " + std::to_string(top) + " Td ";
  for (const std::string& line : lines) content += "(" + line + ") Tj T* ";
  return content + "ET ";
}

// Reads the text of the page anew at each call, so it gives the box as it is now. The first place
// where the word is found counts. The word must not be empty, and should stand on one line, since
// just the boxes of its first and last letter are joined. A word that is not found gives an empty
// Rect.
Rect boxOf(DKPage* page, istrview word) {
  const DKPageText all = vnkPageGetText(page);
  const std::size_t at = all.text.find(word);
  return at == istr::npos ? Rect{} : rectUnion(all.boxes[at], all.boxes[at + word.size() - 1]);
}

// Two articles with a picture and a title each, and a section below them.
std::string newsletter() {
  // The pictures reach from 90 to 280 and from 306 to 496, and the articles below them have lines
  // at 490, 476 and 462. The title of the section is at 425, its list begins at 400, and both lie
  // below the two columns.
  return text(90, 700,
              {"Dear gardeners, the nights are free of frost at last and our greenhouse is full of young plants, and",
               "this month we have more than forty kinds of tomatoes for you, from tiny ones to giants of two",
               "pounds, which you should see before you buy any."}) +
         ".2 .6 .4 rg 90 530 190 90 re f .9 .6 .1 rg 306 530 190 90 re f 0 g " + text(90, 510, {"The workshop"}, 11) +
         text(306, 510, {"The rose of the year"}, 11) +
         text(90, 490,
              {"Come on Saturday and learn how to build a", "bed and to fill it with good earth. You need no",
               "tools for that."}) +
         text(306, 490,
              {"This one climbs up to three metres, smells of", "lemons and blooms until October. We have",
               "it from May on."}) +
         text(90, 425, {"Jobs for May"}, 14) +
         text(90, 400,
              {"Plant out the tomatoes, the beans and the courgettes, and tie in all that climbs.",
               "Mow the lawn once a week, and sow basil on the window sill, for it likes to be warm."}) +
         text(90, 350, {"See you soon in the shop."});
}

}  // namespace

TEST(ArticlesBeside, WhatStandsBelowBothGoesDownWithEither) {
  for (const istrview last : {u"for that.", u"May on."}) {
    // A new page for each of the two articles, since typing changes it.
    const EditedPage edited(letterPage(newsletter()));
    DKPage* page = edited.page();
    const double title = boxOf(page, u"Jobs").bottom, list = boxOf(page, u"Plant out").bottom,
                 above = boxOf(page, u"The workshop").bottom;
    Typed typed(edited, last);
    typed.Type(u" Whoever comes in the morning gets a cup of tea and a piece of cake from us, and a small plant.");
    // Heights count from the foot of the page, so before minus after is positive for what went
    // down. More than 20 means that one line of 14 would not be enough, and the list has to keep
    // its 25 below the title.
    const double by = title - boxOf(page, u"Jobs").bottom;
    EXPECT_GT(by, 20);
    EXPECT_NEAR(list - boxOf(page, u"Plant out").bottom, by, 0.1);
    EXPECT_NEAR(boxOf(page, u"The workshop").bottom, above, 0.1);
  }
}

// Mail has all of it in one table, whose rows have sides of their own, and its titles are bold, but no larger.
TEST(ArticlesBeside, InAFrameGrowBySidesOfBothColumns) {
  const std::string fonts =
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>"
      ">>";
  const auto title = [](int left, int top, const std::string& words) {
    return "BT /B 9 Tf " + std::to_string(left) + " " + std::to_string(top) + " Td (" + words + ") Tj ET ";
  };
  std::string content =
      text(90, 700,
           {"Dear gardeners, the nights are free of frost at last and our greenhouse is full of young",
            "plants, and this month we have more than forty kinds of tomatoes for you, from tiny ones",
            "to giants of two pounds, which you should see before you buy any."}) +
      ".2 .6 .4 rg 90 530 170 90 re f .9 .6 .1 rg 290 530 170 90 re f .8 g 90 636 185 .75 re f " +
      "275 636 185 .75 re f ";
  // The first pair names the type, and the braces behind it are turned into the same. The sides
  // become six thin rectangles, 84, 176 and 160 high, with the row of the articles in the middle.
  for (const auto& [top, bottom] : {std::pair(720, 636), {636, 460}, {460, 300}})
    for (const int side : {70, 479})
      content +=
          std::to_string(side) + " " + std::to_string(bottom) + " .75 " + std::to_string(top - bottom) + " re f ";
  content += "0 g " + title(90, 515, "The workshop") + title(290, 515, "The rose of the year") +
             text(90, 501, {"Come on Saturday and learn how to build", "a bed and to fill it with good earth."}) +
             text(290, 501, {"This one climbs up to three metres, it", "smells of lemons and blooms for long."}) +
             title(90, 445, "Jobs for May") +
             text(90, 431,
                  {"Plant out the tomatoes, the beans and the courgettes, and tie in all that climbs. Mow the",
                   "lawn once a week, and sow basil on the window sill, for it likes to be warm."});
  const EditedPage edited(letterPage(content, fonts));
  DKPage* page = edited.page();
  const double jobs = boxOf(page, u"Jobs").bottom, rose = boxOf(page, u"The rose").bottom;
  Typed typed(edited, u"good earth.");
  // The last line of the left article has no room for these words, so they take one line of 14,
  // and the row below goes down by just that.
  typed.Type(u" You need no tools.");
  EXPECT_NEAR(jobs - boxOf(page, u"Jobs").bottom, 14, 0.5);
  EXPECT_NEAR(boxOf(page, u"The rose").bottom, rose, 0.1);
  std::vector<double> ends;
  // Before typing no side is higher than 180. The row with the articles grows from 176 to about
  // 190, so this finds its two sides and leaves out those of the other rows. Only what lies
  // directly below the root is looked at.
  for (const DKVisual* each = dkPageGetContent(page)->root->first; each; each = each->next)
    if (each->bbox.width() < 3 && each->bbox.height() > 180) ends.push_back(each->bbox.bottom);
  ASSERT_EQ(ends.size(), 2U) << "the sides of the row with the articles";
  // The left article alone got longer, but the side at the right has to end where the left one
  // does, or the frame would be torn.
  EXPECT_NEAR(ends[0], ends[1], 0.1);
}

TEST(ArticlesBeside, LinesEndWhereThePictureAboveThemDoes) {
  const EditedPage edited(letterPage(newsletter()));
  Typed typed(edited, u"for that.");
  // Short words make a line end close to its edge. In Helvetica at 9 a space and an "a" take about
  // 7.5, so a line that ends at 280, where the picture does, leaves less than that free and
  // reaches at least 272.5.
  typed.Type(u" A i a i a i a i a i a i a i a i a i a i a i a i a i a i a i a i a i a i a i a i a i.");
  const DKPageText all = vnkPageGetText(edited.page());
  double end = 0;
  // Takes the letters between the title at 510 and the section below, and leaves out the right
  // article, which begins at 306. The longest line is the one that shows the edge.
  for (const Rect& box : all.boxes)
    if (box.top < 500 && box.bottom > 430 && box.left < 300) end = std::max(end, box.right);
  EXPECT_LT(end, 281);
  EXPECT_GT(end, 272);
}

// Each event has a rule below it, and none stands above the first one.
TEST(ArticlesBeside, AProgrammeBelowATextAndABoxGoesDownAsAWhole) {
  // The text has lines at 726, 712 and 698, while the box beside it reaches down to 660 and to 553
  // at the right. The rules of the programme go from 43 to 553, so they lie below both.
  std::string content = text(43, 726,
                             {"Once a year the whole quarter eats at one long table. Bring a chair,",
                              "a plate and something to share. Drinks can be bought at the bar, and",
                              "the money goes to the new playground."}) +
                        ".8 g 367 660 186 78 re f 0 g " + text(377, 720, {"Helpers wanted"}, 10) +
                        text(377, 704, {"We still need people for the bar."});
  int y = 618;
  for (const auto& [time, event, note] : {std::tuple("10:00", "Setting up the tables", "With coffee for all who help"),
                                          {"12:30", "Lunch at the long table", "Opened by the mayor, Mrs Sandberg"},
                                          {"14:00", "Games for children", "Sack race and a treasure hunt"},
                                          {"16:00", "Concert of the school choir", "Songs from five countries"},
                                          {"18:30", "Dancing", "With the band Blue Lanterns"}}) {
    // An event at y has its note at y - 16 and its rule at y - 26. The first stands at 618 with
    // its rule at 592, and the next one follows at 571.
    content += text(43, y, {time}, 10) + text(124, y, {event}, 11) + text(124, y - 16, {note}, 10) + ".8 g 43 " +
               std::to_string(y - 26) + " 510 .75 re f 0 g ";
    y -= 47;
  }
  const EditedPage edited(letterPage(content));
  DKPage* page = edited.page();
  // Checked before typing, so that a programme read wrongly shows here and not as a strange move
  // further down. It has to stop the test, since front() needs a grid.
  ASSERT_EQ(vnkPageRead(page)->grids.size(), 1u);
  EXPECT_EQ(vnkPageRead(page)->grids.front().rows.size(), 6u);
  const double first = boxOf(page, u"10:00").bottom, event = boxOf(page, u"Setting").bottom,
               last = boxOf(page, u"18:30").bottom;
  Typed typed(edited, u"playground.");
  // Two more lines would end at 670, still beside the box. The text has to get past 660 before it
  // can push the programme at 618.
  for (int i = 0; i < 4; ++i)  // so that it is longer than the box beside it
    typed.Type(u" Once a year the whole quarter eats at one long table, and you should be there.");
  const double by = first - boxOf(page, u"10:00").bottom;
  EXPECT_GT(by, 10);
  // The time and the event are texts of their own, in two columns. The same way for both, and for
  // the last time, means that no row was torn and the steps of 47 are kept.
  EXPECT_NEAR(event - boxOf(page, u"Setting").bottom, by, 0.1);
  EXPECT_NEAR(last - boxOf(page, u"18:30").bottom, by, 0.1);
}

// The addresses of a letter are short lines like those of a poem, but its paragraph shows where lines end.
TEST(ArticlesBeside, ALetterKeepsToItsEdgeBesideItsSender) {
  // The sender has eleven lines from 760 down to 620, so his last one stands beside the first line
  // of the paragraph at 624. The paragraph goes on at 610 and 596 with nothing beside it.
  const EditedPage edited(
      letterPage(text(62, 760, {"Mr Derek Holmes", "8 Willow Close", "Harrogate", "HG2 7JP"}, 10) +
                 text(62, 690, {"9 March 2026"}, 10) + text(62, 668, {"Dear Mr Holmes"}, 10) +
                 text(62, 646, {"Water damage to your kitchen on 12 February 2026"}, 10) +
                 text(62, 624,
                      {"Thank you for sending us the report of your plumber and the photographs. We",
                       "have now finished looking at your claim and are pleased to tell you that your",
                       "policy covers the damage."},
                      10) +
                 text(62, 574, {"We have worked out the payment as follows:"}, 10) +
                 text(460, 760,
                      {"Alder Mutual", "Claims Department", "PO Box 212", "Leeds LS1 4HR", "Telephone", "0113 496 0182",
                       "Mon to Fri", "Your reference", "HH44812026", "Handled by", "Sunita Rao"},
                      8)));
  Typed typed(edited, u"photographs.");
  typed.Type(u" Your neighbour has also confirmed when the leak began.");
  // "We" ended the first line before. Now "have now" has to follow it on one line, which shows
  // that the paragraph was set anew up to its own edge and that the old break did not stay.
  EXPECT_NEAR(boxOf(edited.page(), u"have now").bottom, boxOf(edited.page(), u"began. We").bottom, 0.1);
}
