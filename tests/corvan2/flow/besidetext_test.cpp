// What stands beside an edited text and is no row with it keeps its shape.
#include "corvan2/page/basics/listsbeside.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/readpage.h"
#include "dkd/layout/dkpagepaths.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Line i stands at top - leading * i, for Td counts from the corner of the page after BT. Size and
// leading are given apart, so that a list can have its rows farther apart than its letters need.
std::string text(int left, int top, int size, int leading, const std::vector<std::string>& lines) {
  std::string content = "BT /F " + std::to_string(size) + " Tf " + std::to_string(leading) + " TL " +
                        std::to_string(left) + " " + std::to_string(top) + " Td ";
  for (const std::string& line : lines) content += "(" + line + ") Tj T* ";
  return content + "ET ";
}

// How far each of them has gone down; the words stand once on the page.
class Ways {
 public:
  // Reads the heights at once, so it must be made before the typing whose effect it is to show. It
  // keeps a reference to the page, which has to live longer than it does.
  Ways(const EditedPage& edited, std::vector<istrview> words) : edited_(edited), words_(std::move(words)) {
    first_ = heights();
  }
  // Gives the ways in the order of the words, rounded to whole points: positive for down, negative
  // for up. It reads the page anew, so it can be asked again after more typing, and counts from
  // the first heights each time.
  std::vector<long> Down() const {
    std::vector<long> ways;
    const std::vector<double> now = heights();
    for (std::size_t i = 0; i < now.size(); ++i) ways.push_back(std::lround(first_[i] - now[i]));
    return ways;
  }

 private:
  std::vector<double> heights() const {
    std::vector<double> all;
    for (const istrview word : words_) {
      // The place is a text with x and y and a space between them, and what follows the space is
      // the height.
      const std::string place = placeOf(edited_.page(), word);
      // A missing word makes the test fail but does not stop it, as ASSERT cannot be used in a
      // function that returns a value. The 0 below keeps std::stod from throwing on an empty text.
      EXPECT_FALSE(place.empty()) << istrtoUTF8(word);
      all.push_back(place.empty() ? 0 : std::stod(place.substr(place.find(' ') + 1)));
    }
    return all;
  }

  const EditedPage& edited_;
  const std::vector<istrview> words_;
  std::vector<double> first_;
};

}  // namespace

// Its rows are farther apart than the lines of the address, and one of them stands beside such a line by chance.
TEST(BesideText, AListBesideAnAddressStaysAsAWhole) {
  // The list has steps of 23 from 722, so "Due date" stands at 676, and so does the third line of
  // the address, 24 below 700. The two new lines take 664 and 652, far above the services at 560.
  const EditedPage edited(
      letterPage(text(50, 700, 9, 12, {"Bill to", "Tom Riddel", "tom@riddel.example"}) +
                 text(390, 722, 9, 23, {"Date", "Terms", "Due date", "Order", "Balance"}) +
                 text(510, 722, 9, 23, {"Jan 1", "30 days", "Jan 31", "PO 123", "127.50"}) +
                 text(50, 560, 9, 16, {"Service A", "Repair of the pump", "Service B", "Cleaning"})));
  const Ways list(edited, {u"Terms", u"Due date", u"Order", u"Balance", u"30 days", u"PO 123", u"127.50"});
  Typed(edited, u"riddel.example").Type(u"\n1420 Long Avenue\nMinneapolis");
  EXPECT_EQ(list.Down(), std::vector<long>(7, 0));
}

// One frame holds the address and the title below it.
TEST(BesideText, LabelsKeepTheirValuesBelowAnAddress) {
  // The number of the invoice stands at 528 and "Customer" at 529, so these belong to one row
  // although they differ by a point. The address ends at 594, with the title 48 below it.
  const EditedPage edited(letterPage(
      text(65, 630, 9, 12, {"Vive Ltd.", "93 Sai Yu Road", "Yuen Long", "Hong Kong"}) +
      text(54, 546, 14, 14, {"Invoice"}) + text(54, 528, 9, 12, {"Invoice no.", "Invoice date"}) +
      text(148, 528, 9, 12, {"30064443", "7 May 2014"}) + text(369, 551, 9, 22, {"Page 1", "Customer"}) +
      text(464, 529, 9, 12, {"47774"}) + text(54, 450, 9, 14, {"We thank you for your order", "and send you this."})));
  const Ways below(edited, {u"Invoice no", u"30064443", u"Page 1", u"Customer", u"47774"});
  Typed(edited, u"Hong Kong").Type(u"\nChina");
  const std::vector<long> ways = below.Down();
  // How far they go is left open. What counts is that labels, values and the texts at the right go
  // the same way, or none of them goes.
  EXPECT_EQ(ways, std::vector<long>(5, ways.front()));
}

TEST(BesideText, ATextBesideACardGoesOnBelowIt) {
  const std::vector<std::string> tasks{"Your tasks",    "You lead a team",     "You plan all shifts", "You check goods",
                                       "Your profile",  "Three years of work", "A forklift licence",  "Good at sums",
                                       "What we offer", "28 days of holiday",  "A pension scheme",    "Free lunch"};
  // The card reaches from 710 down to 600. The tasks run from 700 to 535 in steps of 15, so the
  // first seven stand beside the card and those from "Good at sums" at 595 on stand below its
  // edge.
  const EditedPage edited(letterPage(
      ".9 .95 .9 rg 340 600 200 110 re f 0 g " + text(350, 695, 9, 11, {"Your contact", "Olivia Grant", "Phone 018"}) +
      text(350, 645, 9, 11, {"Greenline", "Unit 4, Lakeside", "Doncaster"}) + text(57, 700, 10, 15, tasks)));
  const Ways job(edited, {u"You plan", u"Your profile", u"A forklift", u"Good at", u"What we", u"Free lunch"}),
      card(edited, {u"Greenline", u"Doncaster"});
  // The new line goes to 662 and moves the lower address by 11, so that "Doncaster" gets from 623
  // to 612. That is still on the card, so the card need not push anything.
  Typed(edited, u"Phone 018").Type(u"\nMobile 118");
  EXPECT_EQ(job.Down(), std::vector<long>(6, 0));
  EXPECT_EQ(card.Down(), std::vector<long>(2, 11));
}

// Its rows stand at one height with those of the other list.
TEST(BesideText, ADishKeepsItsNote) {
  std::string content = text(142, 690, 13, 13, {"Starters"}) + text(411, 690, 13, 13, {"Mains"}) +
                        text(150, 540, 13, 13, {"Soups"}) + text(405, 540, 13, 13, {"Desserts"});
  const std::vector<std::string> dishes{"Roast", "Stew", "Cod", "Tart", "Mousse"};
  for (int i = 0; i < 5; ++i) {
    // The rows stand at 650, 614 and 578, then at 502 and 466. The 40 more make room for the
    // second pair of headings at 540.
    const int y = 650 - 36 * i - (i > 2 ? 40 : 0);
    const std::string& name = dishes[static_cast<std::size_t>(i)];
    content +=
        text(51, y, 10, 12, {"Pasta " + std::to_string(i)}) + text(51, y - 12, 9, 10, {"with cheese and pears"}) +
        text(256, y, 10, 12, {std::to_string(10 + i) + ".50"}) + text(315, y, 10, 12, {name}) +
        text(315, y - 12, 9, 10, {name + " from our oven"}) + text(520, y, 10, 12, {std::to_string(20 + i) + ".80"});
  }
  const EditedPage edited(letterPage(content));
  const Ways dish(edited, {u"Cod", u"Cod from", u"22.80"});
  // The name has the width from 51 to the price at 256, which this text exceeds. "Cod" stands at
  // 578 too, the very height of the line that gets longer, and must not be taken for a part of the
  // same row.
  Typed(edited, u"Pasta 2").Type(u" with spinach, ricotta and much more of all that");
  EXPECT_EQ(dish.Down(), std::vector<long>(3, 0));
}

TEST(BesideText, MoreDatesOfAJobMoveAllBelowThem) {
  std::string content;
  for (int i = 0; i < 3; ++i) {
    const int y = 650 - 90 * i;
    const std::string number = std::to_string(i);
    // Job 1 has its title and its dates at 560 and its firm at 545. A second line of the dates
    // comes to 549, where it would stand beside the firm, so the rest of the job has to give way.
    content += text(45, y, 11, 13, {"Manager " + number}) + text(290, y, 9, 11, {"2020 to 202" + number}) +
               text(45, y - 15, 9, 11, {"Harbour " + number}) +
               text(58, y - 33, 9, 13,
                    {"Budget " + number + " for all the rooms, the furniture and all travel of the whole firm",
                     "Hired " + number + " assistants"});
  }
  const EditedPage edited(letterPage(content));
  const Ways job(edited, {u"Harbour 1", u"Budget 1", u"Harbour 2"});
  Typed dates(edited, u"to 2021");
  dates.Type(u"\nPart time");
  const long down = job.Down().front();
  // Without this the next check would also hold if nothing had moved at all.
  EXPECT_GT(down, 8);
  EXPECT_EQ(job.Down(), std::vector<long>(3, down));
}

// Both are larger than the notes between the dishes, but no list begins with prices.
TEST(BesideText, PricesGoWithTheirDishes) {
  // Both lists have rows at 650, 614, 578, 542 and 506, so each row of the one has its like in the
  // other. The content has the whole left list first and then the right one.
  std::string pasta, roast;
  for (int i = 0; i < 5; ++i) {
    const int y = 650 - 36 * i;
    const std::string number = std::to_string(i);
    pasta += text(51, y, 11, 13, {"Pasta " + number}) + text(51, y - 12, 8, 9, {"with cheese and pears"}) +
             text(256, y, 11, 13, {"1" + number + ".50"});
    roast += text(315, y, 11, 13, {"Roast " + number}) + text(315, y - 12, 8, 9, {"fresh from our oven"}) +
             text(520, y, 11, 13, {"2" + number + ".80"});
  }
  const EditedPage edited(letterPage(pasta + roast));
  const Ways next(edited, {u"Pasta 3", u"13.50", u"Pasta 4", u"14.50"}), other(edited, {u"Roast 3", u"23.80"});
  Typed(edited, u"Pasta 2").Type(u" with spinach, ricotta and much more of all that");
  // 13 is the leading of the names. The prices at 256 are texts of their own and have to go the
  // same way as the dishes at 51, or 13.50 would stand beside the wrong line.
  EXPECT_EQ(next.Down(), std::vector<long>(4, 13));
  EXPECT_EQ(other.Down(), std::vector<long>(2, 0));
}

namespace {

// Sets the fill back to black, so that text added behind it can be read. What comes later is
// painted above what came before, so a card has to be added before its words.
std::string rectangle(int left, int bottom, int width, int height, const std::string& grey = ".9") {
  return grey + " g " + std::to_string(left) + " " + std::to_string(bottom) + " " + std::to_string(width) + " " +
         std::to_string(height) + " re f 0 g ";
}

// Four lines, so at a leading of 14 the last one stands 42 below the first. The tests that type
// into it do so behind its last words.
const std::vector<std::string> kArticle{
    "After seven months of work the library in Church Lane", "opens its doors on the third of May. The roof is tight,",
    "the heating works, and the children have a room of", "their own with cushions and a small stage."};

}  // namespace

TEST(BesideText, CardsAtTheSideStayWhole) {
  // The article ends at 658 and the next heading stands at 610, beside the second card, which
  // reaches from 635 down to 560. That heading has to go down while the card at its side stays.
  const EditedPage edited(
      letterPage(text(40, 700, 10, 14, kArticle) + text(40, 610, 10, 14, {"What changed", "We open on Sundays, too."}) +
                 rectangle(420, 650, 135, 65) + text(430, 700, 9, 13, {"Next course", "Sourdough", "Six places"}) +
                 rectangle(420, 560, 135, 75) + text(430, 620, 9, 13, {"Most read", "Soup", "Butter", "Boards"})));
  const Ways cards(edited, {u"Next", u"Sourdough", u"Six", u"Most", u"Soup", u"Butter", u"Boards"}),
      below(edited, {u"What changed", u"We open"});
  Typed(edited, u"small stage.").Type(u" Everybody is welcome there, and so are all of your dogs.");
  EXPECT_EQ(cards.Down(), std::vector<long>(7, 0));
  EXPECT_EQ(below.Down(), std::vector<long>(2, 14));
}

// Their edges stand below the white between the columns above them.
TEST(BesideText, ThreeCardsBelowTwoColumnsGrowTogether) {
  // The cards of the row are 170 wide and begin at 34, 213 and 392. The gap between the first two,
  // from 204 to 213, lies below the articles, so the columns above do not tell where the cards
  // end.
  std::string content =
      text(34, 700, 10, 14, kArticle) + text(34, 640, 10, 14, kArticle) + rectangle(392, 580, 170, 135) +
      text(402, 695, 10, 20,
           {"Library opening, Church Lane", "Spring walk, meet at the mill", "Concert of the school choir"});
  const std::vector<std::string> names{"Market stalls", "Tea on Tuesdays", "Pottery course"};
  for (int i = 0; i < 3; ++i)
    content +=
        rectangle(34 + 179 * i, 522, 170, 38) +
        text(44 + 179 * i, 545, 10, 14, {names[static_cast<std::size_t>(i)], "Free, " + std::to_string(i) + " pm"});
  const EditedPage edited(letterPage(content + rectangle(34, 460, 528, 26, ".7") +
                                     text(200, 470, 9, 12, {"The Village Post, Church Lane 2"})));
  const Ways cards(edited, {u"Market stalls", u"Tea on", u"Pottery"}), foot(edited, {u"The Village"});
  Typed(edited, u"2 pm").Type(u"\nBring a towel\nand old clothes\nand a friend");
  EXPECT_EQ(cards.Down(), std::vector<long>(3, 0));
  // Three lines of 14 make 42. The first card had room for its own words and nothing more, and the
  // bar with the name of the paper keeps its distance to the row.
  EXPECT_EQ(foot.Down(), std::vector<long>(1, 42));
  std::vector<long> ends;
  // The three cards are found by their upper edge at 560, which must not move. The other
  // rectangles begin at 715 and, before typing, at 486. Their lower ends have to agree, though
  // only the third card got more text.
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
    if (each->kind == DKVisualKind::Path && std::lround(each->bbox.top) == 560)
      ends.push_back(std::lround(each->bbox.bottom));
  EXPECT_EQ(ends, std::vector<long>(3, ends.front()));
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 1);
}

TEST(BesideText, ARowOfCardsGoesUpTogether) {
  std::string content;
  const std::vector<std::string> names{"Forest", "Plum", "Bonfire", "Rain", "Harbour", "Orchard"};
  for (int i = 0; i < 6; ++i) {
    // The rows of cards begin at 757 and at 557, and each card is 184 high. Card 1 has a second
    // line, so its price stands at 591 where its neighbours have theirs at 605.
    const int left = 37 + 180 * (i % 3), top = 757 - 200 * (i / 3);
    std::vector<std::string> lines{"Pine and moss, burns for 4" + std::to_string(i)};
    if (i == 1) lines.emplace_back("hours or so");
    const int price = top - 152 - (i == 1 ? 14 : 0);
    content += rectangle(left, top - 184, 162, 184) + rectangle(left, top - 96, 162, 96, ".5") +
               text(left + 11, top - 116, 12, 16, {names[static_cast<std::size_t>(i)]}) +
               text(left + 11, top - 132, 10, 14, lines) +
               text(left + 11, price, 12, 16, {std::to_string(18 + i) + ".00"});
  }
  const EditedPage edited(letterPage(content));
  const Ways row(edited, {u"Rain", u"Harbour", u"Orchard", u"21.00", u"22.00", u"23.00"});
  // Twelve characters are the eleven of "hours or so" and the line break before them, so the line
  // goes away as a whole and no empty one is left.
  Typed(edited, u"hours or so").Delete(12);
  // Less than zero is up. The first row loses the 14 that the second line took, and the second row
  // follows with names and prices alike.
  EXPECT_EQ(row.Down(), std::vector<long>(6, -14));
}

TEST(BesideText, ABulletBesideTheTextStaysWithItsOwn) {
  // A bullet is a drawn square at left, 2 above the baseline of its item, and the words begin 12
  // further right. The items stand at 600, 581 and 562.
  const auto list = [](int left, const std::vector<std::string>& items) {
    std::string content = text(left + 12, 600, 10, 19, items);
    for (std::size_t i = 0; i < items.size(); ++i)
      content += rectangle(left, 602 - 19 * static_cast<int>(i), 3, 3, "0");
    return content;
  };
  const EditedPage edited(letterPage(
      text(57, 700, 10, 14, kArticle) + list(59, {"Bind bouquets", "Advise customers", "Decorate weddings"}) +
      list(318, {"Training as a florist", "Good Dutch", "A driving licence"}) + rectangle(57, 480, 480, 67) +
      text(85, 525, 10, 16, {"Interested? Send a short letter and some photos of your work", "to us until May."})));
  const Ways list2(edited, {u"Good Dutch", u"A driving"}), box(edited, {u"Interested", u"to us"});
  // The new item comes to 543, but the box below begins at 547, so it has to go down by the full
  // step of 19. The other list has bullets at the same heights, and neither they nor its words may
  // follow.
  Typed(edited, u"weddings").Type(u"\nOrder at the market");
  EXPECT_EQ(list2.Down(), std::vector<long>(2, 0));
  EXPECT_EQ(box.Down(), std::vector<long>(2, 19));
}

// They are no diagram, though each text on them is short.
TEST(BesideText, AButtonGoesDownInItsCard) {
  std::string content;
  const std::vector<std::string> names{"Starter", "Regular", "Private"};
  for (int i = 0; i < 3; ++i) {
    const int left = 40 + 178 * i, high = i == 1 ? 30 : 0;
    const std::string number = std::to_string(i);
    content +=
        "1 w " + std::to_string(left) + " 456 160 257 re S " +
        text(left + 50, 680, 12, 14, {names[static_cast<std::size_t>(i)]}) +
        text(left + 50, 652, 20, 22, {"$" + number + "49"}) +
        text(left + 18, 600, 9, 23, {"Groups of " + number, "Mornings " + number, "Cap " + number + " included"}) +
        rectangle(left + 18, 507 - high, 124, 27, ".5") + text(left + 48, 515 - high, 9, 12, {"Book " + number});
    for (int row = 0; row < 3; ++row) content += rectangle(left + 18, 615 - 23 * row, 124, 1);
  }
  const EditedPage edited(letterPage(content + text(40, 410, 12, 14, {"Questions"})));
  // The button has 51 of white below it in its card. It can go down there without making the card
  // longer, which is why the heading at 410 has to stay.
  const Ways own(edited, {u"Book 2"}), others(edited, {u"Book 0", u"Book 1", u"Questions"});
  Typed(edited, u"2 included").Type(u"\nTowel");
  EXPECT_GT(own.Down().front(), 9);
  EXPECT_EQ(others.Down(), std::vector<long>(3, 0));
}

// The first line is shorter than the second one, and what stands above both reaches farther.
TEST(BesideText, OneOfTwoAddressesGrowsBelowTheNameOfTheShop) {
  // Both addresses have lines at 719, 704, 689 and 674, and the head of the table stands at 637. A
  // fifth line on the left ends at 659.
  const EditedPage edited(
      letterPage(text(43, 782, 14, 16, {"Willow and Wool"}) + text(43, 736, 8, 12, {"SHIP TO"}) +
                 text(43, 719, 10, 15, {"Grace Lind", "Flat 3, 27 Park Crescent", "Edinburgh 19", "England"}) +
                 text(298, 736, 8, 12, {"BILL TO"}) +
                 text(298, 719, 10, 15, {"Peter Holm", "4 Dean Terrace", "Leeds 12", "Wales"}) +
                 text(43, 637, 9, 12, {"ITEMS"}) + text(500, 637, 9, 12, {"QUANTITY"}) +
                 text(43, 607, 10, 14, {"Merino scarf"}) + text(530, 607, 10, 14, {"1 of 1"})));
  // QUANTITY and "1 of 1" stand far at the right, away from the address that grows. They go with
  // it nevertheless, since they share their rows with ITEMS and the scarf.
  const Ways other(edited, {u"4 Dean", u"Leeds", u"Wales"}), own(edited, {u"Flat 3", u"ITEMS", u"QUANTITY", u"1 of 1"});
  Typed(edited, u"Grace Lind").Type(u"\nc/o Fisher");
  EXPECT_EQ(other.Down(), std::vector<long>(3, 0));
  EXPECT_EQ(own.Down(), std::vector<long>(4, 15));
}

TEST(BesideText, WhatSomebodySaidKeepsItsNameBesideALongerText) {
  // The words stand at 324 and the name at 311, just 13 below. A second line of the words would
  // come to 310, right onto the name, so the name has to give way.
  const EditedPage edited(
      letterPage(text(40, 347, 12, 14, {"What customers say"}) + rectangle(40, 306, 2, 29, ".4") +
                 rectangle(306, 306, 2, 29, ".4") + text(53, 324, 10, 14, {"Easy to set up, and still bright."}) +
                 text(53, 311, 8, 10, {"Karin, 12 April"}) + text(320, 324, 10, 14, {"I bought two and came back."}) +
                 text(320, 311, 8, 10, {"Oliver, 2 May"})));
  const Ways other(edited, {u"Easy to", u"Karin"}), own(edited, {u"Oliver"});
  Typed(edited, u"came back.").Type(u" Then I took four more of them for all of my friends in town.");
  EXPECT_EQ(other.Down(), std::vector<long>(2, 0));
  EXPECT_GT(own.Down().front(), 10);
}

TEST(BesideText, ItEndsBeforeTheBulletsOfTheNextList) {
  std::string content = text(57, 700, 10, 14, kArticle);
  const std::vector<std::string> left{"Bind bouquets", "Advise customers", "Decorate weddings"},
      right{"Training as a florist", "Good Dutch", "A driving licence"};
  for (int i = 0; i < 3; ++i) {
    const int y = 600 - 19 * i;
    const auto at = static_cast<std::size_t>(i);
    // Each bullet is drawn behind its own item and before the item at the right, so the order in
    // the content mixes both lists row by row.
    content += text(71, y, 10, 12, {left[at]}) + rectangle(59, y + 2, 3, 3, "0") + text(330, y, 10, 12, {right[at]}) +
               rectangle(318, y + 2, 3, 3, "0");
  }
  const EditedPage edited(letterPage(content));
  Typed(edited, u"weddings").Type(u" in summer, but please ask us for more of that before you come");
  const DKTLSelection at = placeBehind(edited.page(), u"weddings");
  // The bound below says something only if the text broke into lines, so this is checked first.
  ASSERT_GT(at.story->lines.size(), 1U);
  // 318 is where the bullets of the other list begin. Its words begin at 330, and an edge taken
  // from them would let the lines run over the bullets.
  EXPECT_LT(at.story->galleys.front().box.right, 318);
}

// One note reaches farther than the prices.
TEST(BesideText, ALongerNoteMovesNoDishOfTheOtherList) {
  const std::vector<std::vector<std::string>> dishes{
      {"Tomato soup", "with basil and toasted bread", "Roast chicken", "with potatoes from the oven"},
      {"Smoked trout", "on cucumber, with horseradish cream and our own bread", "Beef stew",
       "cooked for six hours in red wine"},
      {"Cheese salad", "with walnuts and pears", "Cod in butter", "with spinach and lemon"},
      {"Tagliatelle", "fresh from the market", "Apple tart", "warm, with vanilla ice cream"},
      {"Lasagne", "as our grandmother makes it", "Mousse", "dark, with sea salt"}};
  std::string content;
  for (const int half : {0, 1}) {
    const int left = 51 + 264 * half;
    const auto at = static_cast<std::size_t>(2 * half);
    content += text(half ? 413 : 140, 680, 13, 14, {half ? "Mains" : "Starters"});
    for (int i = 0; i < 5; ++i) {
      // Rows 0 to 2 stand at 656, 619 and 582, the others at 507 and 470. The 38 more leave room
      // for the headings at 530, which are added just before row 3.
      const int y = 656 - 37 * i - (i > 2 ? 38 : 0);
      const std::vector<std::string>& row = dishes[static_cast<std::size_t>(i)];
      if (i == 3) content += text(half ? 404 : 147, 530, 13, 14, {half ? "Desserts" : "Pasta"});
      // Each row of dishes holds name and note of the left list and then of the right one, so at
      // is 0 or 2. The prices stand 205 to the right of the names, at 256, and the long note on
      // the trout passes that while the other list begins at 315.
      content += text(left, y, 10, 12, {row[at]}) + text(left, y - 13, 9, 11, {row[at + 1]}) +
                 text(left + 205, y, 10, 12, {std::to_string(6 + i + 5 * half) + ".50"});
    }
  }
  content += rectangle(51, 420, 493, 1) + text(150, 399, 8, 12, {"All prices in euros. Ask us about allergies."});
  const EditedPage edited(letterPage(content));
  // The move rests on the page being read as two lists. If this fails, the trouble lies in the
  // reading and not in the flow.
  EXPECT_EQ(VNKListsBeside(*vnkPageRead(edited.page()), 0).count(), 2);
  const Ways other(edited, {u"Beef stew", u"cooked", u"Cod in", u"with spinach", u"Desserts", u"Mousse"}),
      own(edited, {u"Tagliatelle", u"fresh from", u"Lasagne"});
  Typed(edited, u"walnuts and pears").Type(u"; please ask for more of that, because it takes a line more than before");
  EXPECT_EQ(other.Down(), std::vector<long>(6, 0));
  // The way down is not fixed to a number, but has to be about a line of the notes, whose leading
  // is 11.
  for (const long way : own.Down()) EXPECT_GT(way, 8);
}

// Their heads are bold, as those of a table are, and their lines stand far apart.
TEST(BesideText, OneOfThreeAddressesGrows) {
  const std::vector<std::vector<std::string>> lines{
      {"From", "Oakfield Joinery", "3 Station Yard", "Hexham 19", "England"},
      {"Bill to", "Marta Keller", "18 Castle Street", "Durham 12", "Scotland"},
      {"Deliver to", "Keller Books", "5 Market Place", "Leeds 14", "Wales"}};
  std::string content = text(45, 779, 20, 24, {"Invoice 2026-118"});
  for (int i = 0; i < 3; ++i) {
    const std::vector<std::string>& own = lines[static_cast<std::size_t>(i)];
    content += "BT /B 9 Tf " + std::to_string(45 + 174 * i) + " 742 Td (" + own[0] + ") Tj ET ";
    for (int row = 1; row < 5; ++row)
      content += text(45 + 174 * i, 742 - 15 * row + row / 3, 9, 15, {own[static_cast<std::size_t>(row)]});
  }
  PdfBuilder pdf = PdfBuilder::Page(content + text(45, 620, 10, 14, {"We thank you for your order."}),
                                    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"
                                    "/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>");
  // Object 2 is the node above the page, which hands down its MediaBox. The title stands at 779
  // and the third address begins at 393, so the sheet has to be this large.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  // The street of the second address stands at 712, as do those beside it. The heads have one
  // height too, as in a table, yet a row must not go down as a whole here.
  const Ways others(edited, {u"3 Station", u"Hexham", u"England", u"5 Market", u"Leeds", u"Wales"}),
      own(edited, {u"18 Castle", u"Scotland"});
  Typed(edited, u"Marta Keller").Type(u"\nSecond floor");
  EXPECT_EQ(others.Down(), std::vector<long>(6, 0));
  for (const long way : own.Down()) EXPECT_GT(way, 12);
}

TEST(BesideText, APhotoStaysBesideTheFirstLine) {
  std::string content = text(43, 715, 13, 16, {"Who speaks"});
  const std::vector<std::string> speakers{"Ingrid Moss",  "Keeps twelve hives on the opera.",
                                          "Daniel Okoro", "Teaches how honey is made.",
                                          "Li Wen",       "Counts all wild bees.",
                                          "Rosa Lind",    "Sells at the Saturday market."};
  for (int i = 0; i < 4; ++i) {
    const int left = 43 + 266 * (i % 2), top = 703 - 68 * (i / 2);
    const auto at = static_cast<std::size_t>(2 * i);
    // A photo is 51 high, with the name 10 below its upper edge and the sentence 21 below. For the
    // first person that is 703, 693 and 682, so a third line at 671 still ends above the foot of
    // the photo at 652.
    content += rectangle(left, top - 51, 51, 51, ".5") + text(left + 62, top - 10, 11, 12, {speakers[at]}) +
               text(left + 62, top - 21, 9, 11, {speakers[at + 1]});
  }
  const EditedPage edited(letterPage(content));
  Typed(edited, u"on the opera.").Type(u" She came to them by chance, and stayed.");
  std::vector<long> tops;
  // Walks through the whole tree in drawing order, so the tops come as the speakers do: two of the
  // upper row, then two of the lower one.
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
    if (each->kind == DKVisualKind::Path) tops.push_back(std::lround(each->bbox.top));
  ASSERT_EQ(tops.size(), 4U);
  EXPECT_EQ(tops[0], 703);
  EXPECT_EQ(tops[1], 703);
  // The lower row may stay or go, but its two photos have to keep one height.
  EXPECT_EQ(tops[2], tops[3]);
}

// When, where and for how much: each has lines of its own, which stand as close as those of one text.
TEST(BesideText, AnEntryGrowsWithoutThoseBesideIt) {
  const std::vector<std::vector<std::string>> lines{
      {"When", "Thursday, 21 May", "19:00"}, {"Where", "City Library", "Room 2"}, {"Tickets", "Free, but please book"}};
  std::string content = rectangle(43, 507, 510, 57, ".9") + text(43, 715, 13, 16, {"Who speaks"});
  for (int i = 0; i < 3; ++i) {
    const std::vector<std::string>& own = lines[static_cast<std::size_t>(i)];
    // The head is at 545 and the lines below it at 533 and 521. All steps are 12, so the distance
    // does not tell the head from the lines, and the three entries stand at the same heights.
    content += text(54 + 163 * i, 545, 9, 12, {own[0]}) +
               text(54 + 163 * i, 533, 10, 12, std::vector<std::string>(own.begin() + 1, own.end()));
  }
  const EditedPage edited(letterPage(content + text(43, 475, 13, 16, {"Afterwards there is bread with honey"})));
  const Ways others(edited, {u"Thursday", u"19:00", u"Free, but"}), below(edited, {u"Room 2", u"Afterwards"});
  Typed(edited, u"City Library").Type(u"\nMain building");
  EXPECT_EQ(others.Down(), std::vector<long>(3, 0));
  // The room comes to 509, while the ground ends at 507. The ground has to grow, and the heading
  // below it goes the same 12.
  EXPECT_EQ(below.Down(), std::vector<long>(2, 12));
}

// At the right stands which account it is, in as many lines as the address has.
TEST(BesideText, AnAddressGrowsBesideAnAccount) {
  const EditedPage edited(
      letterPage(text(43, 740, 9, 12, {"Mrs Clara Dunmore", "Flat 3, 58 Castle Road", "Norwich NR1"}) +
                 text(443, 740, 9, 12, {"Current account", "Account no. 4471 0932", "Sort code 20-55"}) +
                 text(43, 660, 9, 12, {"If anything on this statement is wrong, please call us on the day"})));
  const Ways account(edited, {u"Current", u"4471", u"20-55"}), own(edited, {u"Norwich"});
  Typed(edited, u"58 Castle Road").Type(u"\nThorpe Hamlet");
  // "Norwich" and "20-55" share the height 716 before typing. Afterwards the first one is 12 lower
  // and the second one still there.
  EXPECT_EQ(account.Down(), std::vector<long>(3, 0));
  EXPECT_EQ(own.Down(), std::vector<long>{12});
}

// The smaller letters of the text beside it are no note to a job, which would leave white below them.
TEST(BesideText, OneOfTwoTextsWithHeadingsPushesWhatIsBelowBoth) {
  const EditedPage edited(letterPage(
      text(40, 507, 11, 12, {"How to book"}) +
      text(40, 490, 9, 13, {"Online at classes.example or at our office, Monday to", "Thursday from 9:00 to 16:00."}) +
      text(307, 507, 11, 12, {"Prices"}) +
      text(307, 490, 9, 13, {"Students and pensioners pay half. Books and paints are", "not included."}) +
      text(40, 453, 9, 13,
           {"All classes take place in the old grammar school at the market, and have ten evenings."})));
  const Ways below(edited, {u"All classes"}), beside(edited, {u"Thursday"});
  Typed(edited, u"not included.")
      .Type(u" Who books two courses pays ten euros less for the second one, and nothing else.");
  EXPECT_EQ(below.Down(), std::vector<long>{13});
  EXPECT_EQ(beside.Down(), std::vector<long>{0});
}

// Cards below a title are to be read, and not to be cut.
TEST(BesideText, ATextAboveACatalogueMovesItsCards) {
  std::string content =
      text(40, 756, 9, 13, {"All prices in euros with tax. Orders until 15 December arrive before Christmas."});
  for (int i = 0; i < 8; ++i) {
    const int left = 40 + 265 * (i % 2), top = 740 - 82 * (i / 2);
    // The first cards begin at 740, right below the text at 756, whose next line would come to
    // 743. From one row of cards to the next it is 82, of which 10 are white.
    content += rectangle(left, top - 72, 250, 72) +
               text(left + 75, top - 20, 9, 13,
                    {"Kitchen thing", "Art. 31" + std::to_string(10 + i), "for " + std::to_string(20 + i)});
  }
  const EditedPage edited(letterPage(content));
  const Ways cards(edited, {u"3110", u"3111", u"3116"});
  Typed(edited, u"before Christmas.")
      .Type(u" Gift wrapping is free from 50 euros on, just write it into the field for notes below.");
  const std::vector<long> ways = cards.Down();
  EXPECT_GT(ways.front(), 8);
  // 3110 and 3111 stand beside each other and 3116 is in the last row, so equal ways mean that the
  // catalogue keeps its shape from top to bottom.
  EXPECT_EQ(ways, std::vector<long>(3, ways.front()));
}

// The title is narrower than the text above it, and as bold as the first row of its table.
TEST(BesideText, ATitleGoesDownWithTheTableBelowIt) {
  const auto bold = [](int left, int top, const std::string& line) {
    return "BT /B 12 Tf " + std::to_string(left) + " " + std::to_string(top) + " Td (" + line + ") Tj ET ";
  };
  // Labels and values make four columns with rows at 746, 728 and 710. The title follows at 681
  // and belongs to the table below, not to these rows.
  std::string content = text(51, 746, 12, 18, {"Client:", "Address:", "Prepared by:"}) +
                        text(159, 746, 12, 18, {"Oliver Brandt", "55 Station Road", "Sabine Meyer"}) +
                        text(366, 746, 12, 18, {"Client no.:", "Tax year:", "Date:"}) +
                        text(455, 746, 12, 18, {"10442", "2024", "6 May 2025"}) + bold(51, 681, "Fee statement") +
                        "0.5 w ";
  // The lines of the table stand 9 below their rows: the heads are at 649 over the line at 640,
  // the cells at 626, 603 and 580 over those at 617, 594 and 571.
  for (const int line : {665, 640, 617, 594, 571})
    content += "51 " + std::to_string(line) + " m 543 " + std::to_string(line) + " l S ";
  const std::vector<std::pair<int, std::vector<std::string>>> columns{{57, {"Service", "Return", "Rents", "Letter"}},
                                                                      {361, {"Hours", "4.5", "3", "1"}},
                                                                      {440, {"Rate", "80", "85", "90"}}};
  for (const auto& [left, cells] : columns)
    content += bold(left, 649, cells[0]) + text(left, 626, 12, 23, {cells[1], cells[2], cells[3]});
  PdfBuilder pdf = PdfBuilder::Page(content,
                                    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"
                                    "/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  const Ways below(edited, {u"Fee", u"Service", u"Letter"});
  // The value begins at 159 and "Date:" stands in the same row at 366. The longer name does not
  // fit between them, so it has to break and take a second line.
  Typed(edited, u"Sabine Meyer").Type(u"-Heidelberg, Chartered Tax Adviser");
  const std::vector<long> ways = below.Down();
  EXPECT_GT(ways[0], 10);
  EXPECT_EQ(ways, std::vector<long>(3, ways[0]));
}

// What stands below them begins where the longest one ends.
TEST(BesideText, AnAddressGrowsIntoTheWhiteBesideALongerOne) {
  const EditedPage edited(
      letterPage(text(43, 719, 10, 14, {"Cloud Notes", "200 Pine Street", "Portland 97204"}) +
                 text(298, 719, 10, 14, {"Bill to", "Laura Holm", "Vestergade", "Aarhus", "Denmark"}) +
                 text(43, 600, 10, 14, {"Thank you for your order. We will send it to you within a week."})));
  const Ways other(edited, {u"Laura", u"Aarhus", u"Denmark"}), below(edited, {u"Thank you"}),
      own(edited, {u"Portland"});
  // Kept for both steps, so that the door and the bell follow the floor.
  Typed typed(edited, u"200 Pine Street");
  typed.Type(u"\nFloor");
  EXPECT_EQ(other.Down(), std::vector<long>(3, 0));
  // The left address ends at 691 and the right one at 663. With one line more the left one ends at
  // 677, still beside the other, so nothing below has a reason to move.
  EXPECT_EQ(below.Down(), std::vector<long>(1, 0));
  typed.Type(u"\nDoor\nBell");
  EXPECT_EQ(other.Down(), std::vector<long>(3, 0));
  EXPECT_GT(below.Down()[0], 0);
  // After three lines "Portland" is 42 lower, at 649. The first 28 of that were white beside the
  // longer address, so what is below may go less than 28.
  EXPECT_LT(below.Down()[0], own.Down()[0] - 14) << "the longer one had two lines more";
}

TEST(BesideText, AListStaysBesideALongerOne) {
  std::string content;
  const auto list = [&content](int left, const std::string& title, const std::vector<std::string>& items) {
    content += text(left, 640, 14, 14, {title});
    int y = 615;
    for (const std::string& item : items) {
      // Each item is a text of its own, 20 below the one before, though its leading is 14. The
      // step of the list can be seen only from the places of its items.
      content += text(left + 12, y, 11, 14, {item}) + rectangle(left + 2, y + 2, 3, 3, "0");
      y -= 20;
    }
  };
  list(43, "What you do", {"Bind bouquets", "Advise customers", "Decorate weddings"});
  list(300, "What we offer", {"Time for courses", "Good wages", "Free flowers"});
  const EditedPage edited(letterPage(content + text(43, 530, 11, 14, {"Write to us by the end of July."})));
  const Ways other(edited, {u"Advise", u"Decorate"}), own(edited, {u"Free flowers", u"Write to us"});
  Typed(edited, u"Good wages").Type(u"\nA bicycle");
  EXPECT_EQ(other.Down(), std::vector<long>(2, 0));
  // A new item takes the step of 20 that the list has, not the 14 that the text itself gives.
  EXPECT_NEAR(own.Down()[0], 20, 2);
  EXPECT_EQ(own.Down()[1], own.Down()[0]);
}

// The white below each person is part of the column, also below the last one.
TEST(BesideText, TheLastOfSeveralPeopleHasWhiteBelowAsTheOthers) {
  std::string content = text(60, 664, 14, 14, {"People who work with us"});
  for (int i = 0; i < 3; ++i) {
    const int top = 640 - 60 * i;
    // A person has lines at top, then 13, 26 and 39 lower, and the next one begins 60 below. That
    // leaves 21 from the last line to the next name.
    content += rectangle(60, top - 40, 50, 50, ".6") +
               text(120, top, 10, 13,
                    {"Person " + std::to_string(i), "One of those who began all of this in their youth",
                     "and who still come each day of the week, just to", "look at it."});
  }
  std::vector<std::string> news;
  for (int i = 0; i < 16; ++i) news.push_back("News of May " + std::to_string(10 + i));
  const EditedPage edited(
      letterPage(content + text(450, 664, 10, 13, news) + text(60, 420, 10, 13, {"Write to us by the end of July."})));
  const Ways below(edited, {u"Person 2", u"Write to us"});
  // These words end the text of each person. The one that grows is not the last, as "Person 2"
  // goes down by a line.
  Typed(edited, u"look at it.").Type(u" And he does so in the winter, when it is cold in there.");
  EXPECT_EQ(below.Down()[0], 13);
  // The last person ends at 481 before and at 468 after, and the news at 469. Measured by lines
  // alone the column would hardly pass the news, so a way of 10 shows that the white below the
  // last person counts.
  EXPECT_NEAR(below.Down()[1], 10, 1) << "so much longer than the news is the column now";
}

// They stand nearer to the bar than to the jobs.
TEST(BesideText, YearsGoWithTheirJobsBesideASideBar) {
  // The bar covers 432 to 612 over the height of the page. The years begin at 380, close to it,
  // and share the heights 594, 520 and 446 with the titles of the jobs.
  const EditedPage edited(letterPage(
      ".1 .2 .3 rg 432 0 180 842 re f 0 g " +
      text(30, 640, 9, 14,
           {"Reliable manager with eleven years of experience in retail and trade.",
            "He leads teams of thirty people and brings parcels out on time."}) +
      text(30, 594, 9, 15,
           {"Head of Warehouse", "Nordlicht Ltd, Kiel", "Responsible for all pallet places",
            "Introduced new shift plans"}) +
      text(380, 594, 8, 14, {"2019 to today"}) +
      text(30, 520, 9, 15,
           {"Shift Supervisor at night", "Baltic Foods, Luebeck", "Planned the early shift", "Trained new employees"}) +
      text(380, 520, 8, 14, {"2015 to 2019"}) +
      text(30, 446, 9, 15, {"Warehouse Clerk", "Hansen Ltd, Flensburg", "Goods receipt and picking"}) +
      text(380, 446, 8, 14, {"2013 to 2015"}) + "1 g " +
      text(450, 600, 9, 15,
           {"Contact", "d.brandt@mail.example", "Telephone 431 555 0192", "Holtenauer Strasse 88",
            "24105 Kiel, Germany"}) +
      text(450, 500, 9, 15,
           {"Languages", "German, native speaker", "English, spoken fluently", "Danish, reading only",
            "Finnish, a few words"})));
  const Ways years(edited, {u"2019 to", u"2015 to", u"Shift Super", u"2013 to", u"Clerk", u"Finnish"});
  Typed(edited, u"new shift plans").Type(u"\nSaved a lot of material");
  const std::vector<long> ways = years.Down();
  EXPECT_GT(ways[2], 8);
  // The years of the first job stand above the new line and stay. The later years go as far as
  // their jobs, and "Finnish", at 440 in the bar beside the third job, does not move.
  EXPECT_EQ(ways, (std::vector<long>{0, ways[2], ways[2], ways[2], ways[2], 0}));
}

// They begin behind it, also those that stand below it.
TEST(BesideText, LinesBesideAPhotoDoNotRunAroundIt) {
  // The photo reaches from 49 to 85 and down to 660. The last line stands at 649, already below
  // it, so a text that ran around the photo could begin further left from there on.
  const EditedPage edited(
      letterPage(text(40, 740, 16, 20, {"Who does what at our shop"}) + text(40, 722, 8, 10, {"As of 1 July"}) +
                 ".2 .3 .8 rg 49 660 36 36 re f 0 g " +
                 text(106, 688, 10, 13, {"Julia Marsh", "Orders, contracts", "01632 960 801", "julia@hill.example"})));
  Typed(edited, u"960 801").Type(u"\nMobile 118");
  for (const istrview word : {u"Julia Marsh", u"Mobile", u"julia@hill"})
    EXPECT_NEAR(std::stod(placeOf(edited.page(), word)), 106, 0.1) << istrtoUTF8(word);
}

// The ground reaches beyond the rows on both sides, as browsers draw it.
TEST(BesideText, AFewRowsTakeTheirGroundAlong) {
  std::vector<std::string> days{"Date"}, works{"Description"}, out{"Out"}, balance{"Balance"};
  for (int i = 1; i < 13; ++i) {
    days.push_back(std::to_string(i) + " Apr");
    works.push_back("Card payment no. " + std::to_string(i));
    out.push_back(std::to_string(i) + "4.10");
    balance.push_back(std::to_string(i) + "89.60");
  }
  const EditedPage edited(
      letterPage(".9 .95 1 rg 43 636 510 43 re f 0 g " +
                 text(43, 737, 9, 12, {"Mr Peter Hallam", "Flat 3, 27 Quay Road", "Whitby YO21 3PW"}) +
                 text(440, 737, 9, 12, {"Current account", "Sort code: 20-45-77", "Account no. 73310945"}) +
                 text(53, 662, 8, 15, {"Opening balance", "1,284.60"}) +
                 text(181, 662, 8, 15, {"Money in", "2,950.00"}) + text(309, 662, 8, 15, {"Money out", "1,837.44"}) +
                 text(436, 662, 8, 15, {"Closing balance", "2,397.16"}) + text(49, 600, 8, 22, days) +
                 text(111, 600, 8, 22, works) + text(380, 600, 8, 22, out) + text(500, 600, 8, 22, balance)));
  const Ways rows(edited, {u"Opening", u"2,950.00"});
  // The box is copied, since the page is about to change. The ground is the first drawing of the
  // page, so front() gives it before and after.
  const Rect before = vnkPageFindDrawn(edited.page()).front().box;
  Typed(edited, u"73310945").Type(u"\nIBAN");
  EXPECT_GT(rows.Down().front(), 3);
  const Rect ground = vnkPageFindDrawn(edited.page()).front().box;
  // Compares the way of the ground with that of a label and a sum, so the three have to go
  // together by the same number of points.
  EXPECT_EQ(std::vector<long>(2, std::lround(before.top - ground.top)), rows.Down());
}

// People with a photo each, beside and below each other: the lists that their names make begin behind the photos.
TEST(BesideText, PhotosGoWithTheWordsBehindThem) {
  const auto person = [](int left, int top, const std::string& name, const std::string& number) {
    // Gives a point relative to the name. The four corners below make a square standing on its
    // tip, 48 wide, whose upper end is 8 above the baseline of the name.
    const auto at = [&](int x, int y) { return std::to_string(left + x) + " " + std::to_string(top + y); };
    return ".2 .3 .8 rg " + at(24, -40) + " m " + at(48, -16) + " l " + at(24, 8) + " l " + at(0, -16) + " l f 0 g " +
           text(left + 57, top, 11, 15, {name}) +
           text(left + 57, top - 15, 9, 14, {"Orders and stalls", number, "Phone " + number});
  };
  const EditedPage edited(letterPage(text(40, 783, 16, 20, {"Who does what at our shop"}) +
                                     text(40, 764, 9, 10, {"As of 1 July"}) + person(49, 728, "Julia Marsh", "801") +
                                     person(312, 728, "Owen Price", "802") + person(49, 625, "Sara Lindh", "803") +
                                     person(312, 625, "Tom Abel", "804")));
  const auto photos = [&edited] {
    std::vector<double> tops;
    for (const VNKDrawn& drawn : vnkPageFindDrawn(edited.page())) tops.push_back(drawn.box.top);
    return tops;
  };
  const Ways words(edited, {u"Sara Lindh", u"Tom Abel"});
  // Taken before typing, in drawing order: the two photos of the upper row, then the two below.
  const std::vector<double> before = photos();
  Typed(edited, u"Phone 802").Type(u"\nMobile 118");
  const std::vector<double> now = photos();
  ASSERT_EQ(now.size(), 4);
  EXPECT_EQ(now[0], before[0]);
  EXPECT_EQ(now[1], before[1]);
  // No number is asked for, but each photo of the lower row has to go as far as the name behind
  // it, be that zero or a whole line.
  EXPECT_EQ(words.Down(), (std::vector<long>{std::lround(before[2] - now[2]), std::lround(before[3] - now[3])}));
}

// With round corners, on a page that reads as one drawing.
TEST(BesideText, ACardKeepsItsTextsWhenAListBesideItGetsARow) {
  // The path is one card from 388 to 556 and from 750 down to 477, with corners drawn as curves of
  // 8. The thin lines of the list end at 373, before it.
  std::string content =
      ".93 g 396 477 m 548 477 l 552 477 556 481 556 485 c 556 742 l 556 746 552 750 548 750 c 396 750 l 392 750 388 "
      "746 388 742 c 388 485 l 388 481 392 477 396 477 c f .8 g ";
  for (int i = 0; i < 3; ++i) content += "40 " + std::to_string(648 - 22 * i) + " 333 .7 re f ";
  content += "0 g BT /F 10 Tf ";
  // Tm sets the place outright, so the order of the calls does not matter. The words stay in one
  // text object, from the BT above to the ET added when the page is made.
  const auto add = [&content](int x, int y, const char* text) {
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  };
  const char* const rows[][2] = {
      {"Double room", "240.00"}, {"Breakfast", "56.00"}, {"City tax", "8.00"}, {"Sum", "304.00"}};
  for (int i = 0; i < 4; ++i) add(40, 656 - 22 * i, rows[i][0]), add(340, 656 - 22 * i, rows[i][1]);
  const char* const card[] = {"Address",       "Uferweg 2", "6900 Bregenz", "Reception",
                              "Open to 10 pm", "Parking",   "12 a night"};
  for (int i = 0; i < 7; ++i) add(399, 730 - 20 * i, card[i]);
  add(40, 560, "We look forward to your visit.");
  const EditedPage edited(letterPage(content + "ET"));
  // The card is the drawing higher than 100, as the lines of the list measure .7. If none is
  // found, the 0 makes the check against 750 fail.
  const auto findTop = [&edited] {
    for (const VNKDrawn& each : vnkPageFindDrawn(edited.page()))
      if (each.box.height() > 100) return each.box.top;
    return 0.0;
  };
  const std::string parking = placeOf(edited.page(), u"Parking");
  // Breakfast is at 634 and "Parking" at 630, so the new row comes in right beside the words of
  // the card.
  Typed(edited, u"Breakfast").Type(u"\nLunch");
  EXPECT_EQ(placeOf(edited.page(), u"Parking"), parking);
  EXPECT_NEAR(findTop(), 750, 0.5);
}

// The boxes stand a little above the baselines, on the ground of the page.
TEST(BesideText, BoxesToTickGoWithTheirAnswers) {
  const std::vector<std::string> answers{"Yes, in all towns", "Yes, in some towns", "Other", "Not applicable"};
  // The ground covers the page, and the boxes stand on it at 701, 671, 641 and 611, one point
  // above the baselines of the answers. They must be drawn after it to be seen.
  std::string content = rectangle(0, 0, 600, 800, ".8");
  for (int i = 0; i < 4; ++i) content += rectangle(60, 701 - 30 * i, 8, 8, "1");
  const EditedPage edited(letterPage(content + text(80, 700, 10, 30, answers)));
  const auto boxes = [&edited] {
    std::vector<long> all;
    // The width keeps out the ground, which is a path too.
    for (const DKPathObject* path : dkPageGetPaths(edited.page()))
      if (path->bbox.width() < 10) all.push_back(std::lround(path->bbox.bottom));
    return all;
  };
  const std::vector<long> first = boxes();
  const Ways below(edited, {u"Other", u"Not applicable"});
  Typed(edited, u"in some towns")
      .Type(u" where people asked for it, and in those villages that have a court and at least one judge of their own");
  const std::vector<long> ways = below.Down(), now = boxes();
  ASSERT_GT(ways[0], 5);
  ASSERT_EQ(now.size(), 4U);
  // The second answer got longer, and its box stays beside its first line. The third and fourth
  // boxes each go down by the way of their own answer, which is taken off since heights count from
  // the foot.
  EXPECT_EQ(now, (std::vector<long>{first[0], first[1], first[2] - ways[0], first[3] - ways[1]}));
}

// A browser gives both as much white above as below.
TEST(BesideText, WhatHasItsMiddleInARowOrOnASlideKeepsIt) {
  // The picture reaches from 700 down to 600, with its middle at 650, and the three lines beside
  // it stand at 661, 647 and 633.
  const EditedPage row(letterPage(rectangle(50, 600, 100, 100, ".6") +
                                  text(200, 661, 10, 14, {"Sent by", "Boat", "Two weeks"}) +
                                  text(50, 500, 10, 14, {"Thank you for your order."})));
  const EditedPage slide(letterPage(text(50, 431, 30, 30, {"Start"}) + text(50, 389, 10, 14, {"It is free."})));
  // Skia writes this entry into the PDFs that it makes for a browser. It is set before typing, so
  // that both pages count as made by one.
  for (const EditedPage* page : {&row, &slide}) dkDocSetInfo(page->doc(), "Producer", u"Skia/PDF m150");
  const Ways ofRow(row, {u"Sent by", u"weeks", u"Thank"}), ofSlide(slide, {u"Start", u"free"});
  Typed typed(row, u"Boat");
  typed.Type(u"\nShip");
  // One line of 14 is shared out: the first line goes up by 7 and the last one down by 7. The text
  // still fits beside the picture, so the sentence at 500 stays.
  EXPECT_EQ(ofRow.Down(), (std::vector<long>{-7, 7, 0}));
  // Five characters are the line break and "Ship". Taking them away has to bring back the first
  // heights, so that typing and deleting leave no drift.
  typed.Delete(5);
  EXPECT_EQ(ofRow.Down(), (std::vector<long>{0, 0, 0}));
  Typed(slide, u"free.").Type(u"\nReally.");
  const std::vector<long> ways = ofSlide.Down();
  EXPECT_LT(ways[0], -5);
  // The heading and the text below it go up together, so the 42 between them are kept.
  EXPECT_EQ(ways[0], ways[1]);
}
