// Boxes beside each other with a text each.
#include <memory>
#include <set>

#include "corvan2/doc/replace/vnkreplace.h"
#include "tests/corvan2/evenpage.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Two addresses in boxes with 11 points of white below the longer one, and a list that stands in columns below them.
std::string addresses() {
  // The first baseline stands at the given top and T* goes down 13 points for each further line,
  // so four lines from 776 end at 737 and five end at 724. The words go into PDF strings as they
  // are, so a text with an unpaired parenthesis or a backslash would spoil the content.
  const auto text = [](int left, int top, const std::vector<std::string>& lines) {
    std::string content = "BT /F 9 Tf 13 TL " + std::to_string(left) + " " + std::to_string(top) + " Td ";
    for (const std::string& line : lines) content += "(" + line + ") Tj T* ";
    return content + "ET ";
  };
  std::string content = "0.8 w 46 714 250 82 re S 299 714 250 82 re S " +
                        text(56, 776, {"From", "Pedal Works", "Unit 4, Mill Estate", "Derby"}) +
                        text(309, 776, {"Deliver to", "Rowan Cycles", "Ms Priya Nair", "92 High Street", "Matlock"});
  content += "BT /F 18 Tf 46 680 Td (Delivery note) Tj ET ";
  int y = 650;
  for (const char* name : {"Chain", "Pads", "Tube", "Bell", "Lamp"}) {
    // Both columns begin at the left edges of the two addresses, 56 and 309, so only the title
    // between them and the frames tell the list from the texts above.
    content += text(56, y, {name}) + text(309, y, {std::to_string(y) + ".00"});
    y -= 24;
  }
  return content;
}

}  // namespace

TEST(CardsBeside, OneKeepsItsTextWhileTheOtherGrows) {
  const EditedPage page(letterPage(addresses()));
  // Both places are read before anything is typed, since they are what the later ones are measured
  // against.
  const std::string other = placeOf(page.page(), u"Matlock"), below = placeOf(page.page(), u"Delivery");
  Typed typed(page, u"Derby");
  // This becomes the fifth line, with its baseline at 724, level with the last line of the other
  // address and still above the frame's foot at 714.
  typed.Type(u"\nTel. 555");
  EXPECT_EQ(placeOf(page.page(), u"Matlock"), other);
  EXPECT_EQ(placeOf(page.page(), u"Delivery"), below) << "the longer text leaves a line of white there";
  // A sixth line would stand at 711, below the foot at 714, so now the frame has to grow.
  typed.Type(u"\nOpen daily");
  EXPECT_EQ(placeOf(page.page(), u"Matlock"), other);
  std::vector<long> feet;
  // The two frames are the only paths on this page, so the walk through the tree needs no other
  // test to find them.
  for (const DKVisual* each = page.root()->first; each; each = dkVisGetNextInTree(each, page.root()))
    if (each->kind == DKVisualKind::Path) feet.push_back(std::lround(each->bbox.bottom));
  ASSERT_EQ(feet.size(), 2U);
  EXPECT_EQ(feet[0], feet[1]) << "both grow";
  // One line of 13 points takes the foot from 714 to 701.
  EXPECT_NEAR(feet[0], 700, 5) << "by one line";
  EXPECT_NE(placeOf(page.page(), u"Delivery"), below);
}

// A short text with as much white above as below it stands there by chance where the next one begins at its height.
TEST(CardsBeside, AShortTextStaysAtTheHeightOfTheLongerOne) {
  // The short text has its baselines at 751, 738 and 725 in a box from 686 to 796, which looks
  // centred. The longer one begins at 751 too and goes on to 712, so the common height of the
  // first lines has to count for more than the even white.
  const EditedPage page(
      letterPage("0.8 w 46 686 250 110 re S 310 686 250 110 re S BT /F 9 Tf 13 TL 60 751 Td "
                 "(A bakery) Tj T* (with bread) Tj T* (and rolls) Tj ET BT /F 9 Tf 13 TL 324 751 Td "
                 "(A tailor) Tj T* (with suits) Tj T* (and shirts) Tj T* (and gloves) Tj ET "
                 "BT /F 9 Tf 46 660 Td (Below them) Tj ET"));
  const std::string other = placeOf(page.page(), u"bakery"), below = placeOf(page.page(), u"Below");
  // Three more lines end at 673, below the foot at 686. The box must grow, and a text taken for
  // centred would sink with its middle.
  Typed(page, u"gloves").Type(u"\nand hats\nand ties\nand more");
  EXPECT_EQ(placeOf(page.page(), u"bakery"), other);
  EXPECT_NE(placeOf(page.page(), u"Below"), below);
}

// The price of the sum is the widest: it begins where the frames of the labels above end.
TEST(CardsBeside, RowsOfABillGrowWithTheirCard) {
  // The left card is drawn before all else, because the end of the test takes the first node of
  // the page for it.
  std::string content = ".9 g 40 600 250 127 re f 305 600 250 127 re f 40 520 515 60 re f 0 g ";
  const auto add = [&content](double x, int y, const std::string& text, int size = 9) {
    content += "BT /F " + std::to_string(size) + " Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" + text +
               ") Tj ET ";
  };
  add(52, 706, "Your power", 12), add(317, 706, "What you have used", 12), add(52, 560, "Need help?", 12);
  add(52, 540, "Call us at any time of the day, for we like to talk to you about all of this.");
  int y = 681;
  // Only the first entry has to name std::pair: the type of the list comes from it, and the plain
  // braces follow.
  for (const auto& [label, price] : {std::pair("612 units at 24.8", "151.78"),
                                     {"Charge for 92 days", "56.28"},
                                     {"Tax of 5 %", "10.40"},
                                     {"Sum", "1218.46"}}) {
    add(52, y, label);
    // Prices end at 278, where the lines below the labels end too (52 + 226). Each character but
    // one takes 5.004 points and the remaining one 2.502, so "151.78" begins at 278 - 25.02 -
    // 2.502 = 250.478 and "1218.46" at 245.474.
    add(278 - 5.004 * static_cast<double>(std::string_view(price).size() - 1) - 2.502, y, price);
    if (price != std::string_view("1218.46")) content += ".8 g 52 " + std::to_string(y - 8) + " 226 .75 re f 0 g ";
    y -= 21;
  }
  // These stand at 618, the same height as the row of the sum, but on the other card. They show
  // whether a row is wrongly taken to reach across both.
  for (int i = 0; i < 4; ++i) add(325 + 60 * i, 618, "Q" + std::to_string(i + 1));
  const EditedPage page(letterPage(content));
  const std::string beside = placeOf(page.page(), u"Q3");
  // A place is a text with the height behind its first space, so this cuts off what comes before
  // it and reads the number.
  const auto heightOf = [&page](istrview word) {
    const std::string place = placeOf(page.page(), word);
    return std::stoi(place.substr(place.find(' ') + 1));
  };
  const int sum = heightOf(u"Sum"), help = heightOf(u"Need");
  // There is no line break in what is typed. The label gets higher only because it has to wrap
  // before it reaches its price.
  Typed(page, u"92 days").Type(u" from the first of October to the last of December");
  EXPECT_LT(heightOf(u"Sum"), sum - 8);
  // The card below has to go down by just as much as the last row does, or the white between them
  // would change.
  EXPECT_EQ(heightOf(u"Need") - help, heightOf(u"Sum") - sum);
  EXPECT_EQ(placeOf(page.page(), u"Q3"), beside);
  const DKVisual* card = page.root()->first;
  EXPECT_NEAR(card->bbox.bottom - 600, heightOf(u"Sum") - sum, 1);
}

TEST(CardsBeside, ButtonsStayAtTheFootOfAllOfThem) {
  std::string content;
  // Items go down from 670 by 20 points, so six of them end at 570, close above the button whose
  // top is at 539, while four end at 610. The number in each item begins with the count of its
  // card: "Item 43" is the last of four and "Item 65" the last of six.
  const auto add = [&content](int left, int items) {
    const std::string x = std::to_string(left);
    content += "0.8 w " + x + " 500 160 200 re S .2 .4 1 rg " + std::to_string(left + 10) +
               " 515 140 24 re f 0 g BT /F 10 Tf " + std::to_string(left + 50) + " 523 Td (Choose" +
               std::to_string(items) + ") Tj ET BT /F 10 Tf 20 TL " + std::to_string(left + 10) + " 670 Td ";
    for (int i = 0; i < items; ++i) content += "(Item " + std::to_string(10 * items + i) + ") Tj T* ";
    content += "ET ";
  };
  add(30, 4);
  add(210, 6);
  add(390, 3);
  const EditedPage page(
      letterPage(content + "BT /F 10 Tf 30 470 Td (Call us at any time, for we like to talk to you) Tj ET"));
  // Equal heights fall together in the set, so a size of one means that all three buttons are
  // level.
  const auto buttons = [&page] {
    std::set<std::string> heights;
    for (const istrview word : {u"Choose4", u"Choose6", u"Choose3"}) {
      const std::string place = placeOf(page.page(), word);
      heights.insert(place.substr(place.find(' ') + 1));
    }
    return heights;
  };
  const std::set<std::string> first = buttons();
  Typed typed(page, u"Item 43");
  typed.Type(u"\nA fifth");
  EXPECT_EQ(buttons(), first) << "another card needs that height";
  Typed fullest(page, u"Item 65");
  // A seventh item would stand at 550, only 11 points above the top of the button, so the fullest
  // card grows and takes the buttons of the others along.
  fullest.Type(u"\nA seventh");
  EXPECT_EQ(buttons().size(), 1U);
  EXPECT_NE(buttons(), first);
}

// Browsers draw the four sides of a dashed border one by one. The texts stand in the middle of cards that have a given
// height.
TEST(CardsBeside, CouponsWithLinesAroundThemKeepTheirShape) {
  std::string content;
  for (int i = 0; i < 4; ++i) {
    const int left = 28 + 278 * (i % 2), foot = 638 - 193 * (i / 2);
    const auto line = [&content](int x, int y, int width, int height) {
      for (const int number : {x, y, width, height}) content += std::to_string(number) + " ";
      content += "re f ";
    };
    // The order matters for the checks below: each card gives five paths, namely top, foot, left
    // side, right side and price, so path i belongs to card i / 5.
    line(left, foot + 173, 260, 2), line(left, foot, 260, 2), line(left, foot, 2, 175), line(left + 258, foot, 2, 175);
    line(left + 18, foot + 53, 70, 70);  // the price
    content += "BT /F 13 Tf " + std::to_string(left + 104) + " " + std::to_string(foot + 95) + " Td (Coupon " +
               std::to_string(i) + ") Tj /F 10 Tf 0 -17 Td (Order before May " + std::to_string(i) +
               ") Tj 0 -17 Td (Valid until May " + std::to_string(i) + ") Tj ET ";
  }
  const EditedPage page(letterPage(content));
  const auto feet = [&page] {
    std::vector<long> all;
    for (const DKVisual* each = page.root()->first; each; each = dkVisGetNextInTree(each, page.root()))
      if (each->kind == DKVisualKind::Path) all.push_back(std::lround(each->bbox.bottom));
    return all;
  };
  const std::vector<long> first = feet();
  const std::string below = placeOf(page.page(), u"Coupon 2");
  Typed typed(page, u"before May 0");
  typed.Type(u"\nA line more");
  EXPECT_EQ(feet(), first) << "there is room for it";
  typed.Type(u"\nAnd one\nMore\nMore\nMore\nMore\nMore");
  const std::vector<long> now = feet();
  // The loop below reads 20 entries of both lists, so it must not run with fewer.
  ASSERT_EQ(now.size(), 20U);
  // Path 1 is the foot of the first card, and heights count upwards, so a positive number means
  // that it went down.
  const long by = first[1] - now[1];
  EXPECT_GT(by, 10);
  for (std::size_t i = 0; i < 20; ++i) {
    // Only the tops of the two upper cards and the price of the first stay. Path 9, the price of
    // the second card, sinks by half to remain in the middle: 20 points if the cards grow by 40.
    // The sides reach down with the feet, and the lower two cards move as a whole.
    const bool stays = i == 0 || i == 4 || i == 5;  // the text beside the price fills its card now
    EXPECT_NEAR(static_cast<double>(first[i] - now[i]),
                stays    ? 0
                : i == 9 ? by / 2.0
                         : static_cast<double>(by),
                1)
        << i % 5 << " of card " << i / 5;
  }
  EXPECT_NE(placeOf(page.page(), u"Coupon 2"), below);
}

// Those of soft shadows reach into each other.
TEST(CardsBeside, ShadowsThatTouchPartNoRow) {
  std::string content;
  // Each ground is 172 wide but the next begins 160 further right, so neighbours overlap by 12
  // points, as from 200 to 212.
  for (const int left : {40, 200, 360}) content += std::to_string(left) + " 600 172 120 re f ";
  content = ".9 g " + content + "0 g ";
  const auto add = [&content](int left, const std::vector<std::string>& lines) {
    content += "BT /F 10 Tf 14 TL " + std::to_string(left + 20) + " 690 Td ";
    for (const std::string& line : lines) content += "(" + line + ") Tj T* ";
    content += "ET ";
  };
  add(40, {"Anna", "Driver"});
  add(200, {"Priya", "Head of the customer", "service team here", "0117"});
  add(360, {"Tom", "Head of the other", "customer teams", "0118"});
  const EditedPage edited(letterPage(content + "BT /F 10 Tf 40 560 Td (Call us at any time, for we like it) Tj ET"));
  const std::string below = placeOf(edited.page(), u"Call us");
  DKReplaceCount count;
  // The words to be found run over two lines of the second card, and one word takes their place.
  // That card gets a line shorter, while the third still has its four lines down to 648.
  EXPECT_EQ(vnkPageReplaceText(edited.page(), {{u"Head of the customer service team here"}, u"Nurse"}, count), 0);
  EXPECT_EQ(count.replaced, 1);
  EXPECT_EQ(placeOf(edited.page(), u"Call us"), below) << "the third card needs that height";
}

// As much white as it has above its photo.
TEST(CardsBeside, ANameKeepsTheWhiteAtTheSidesOfItsCard) {
  const EditedPage page(
      letterPage("0.9 g 40 600 160 100 re f 0.5 g 100 648 40 40 re f 0 g BT /F 11 Tf 99 630 Td (Tom Wu) Tj "
                 "/F 8 Tf 10 -17 Td (Nurse) Tj ET"));
  Typed typed(page, u"Tom Wu");
  typed.Type(u" of the Old Harbour");
  // The story is looked up after typing, and it holds both the name and the word below it: two
  // lines for the wrapped name and one for "Nurse".
  const DKTLStory& story = *placeBehind(page.page(), u"Nurse").story;
  EXPECT_EQ(story.lines.size(), 3U);
  // The card begins at 40, so each line has to leave more than 10 points at its side. The photo
  // has 12 above it, from 688 to 700.
  for (const DKTLLine& line : story.lines) EXPECT_GT(line.x, 50);
}

// Lines between the items stand at one height in all cards, but the lists have other items.
TEST(CardsBeside, AnItemMoreLeavesTheListsInOthersWhole) {
  const auto text = [](int left, int top, int size, int leading, const std::vector<std::string>& lines) {
    std::string content = "BT /F " + std::to_string(size) + " Tf " + std::to_string(leading) + " TL " +
                          std::to_string(left) + " " + std::to_string(top) + " Td ";
    for (const std::string& line : lines) content += "(" + line + ") Tj T* ";
    return content + "ET ";
  };
  // Items stand at 580, 557 and 534, and the lines at 575 and 552 lie 5 points below the first
  // two. These heights are the same in all cards, so the cards look like rows of one table. The
  // final "0 g" takes back the white of the button's label for what is drawn next.
  const auto card = [&text](int left, const std::string& name, const std::vector<std::string>& items, int button) {
    const std::string inside = std::to_string(left + 15);
    return ".8 G " + std::to_string(left) + " 450 160 170 re S .8 g " + inside + " 575 130 .7 re f " + inside +
           " 552 130 .7 re f 0 g " + text(left + 15, 600, 14, 20, {name}) + text(left + 15, 580, 9, 23, items) +
           ".5 .2 .9 rg " + inside + " " + std::to_string(button) + " 130 24 re f 1 g " +
           text(left + 45, button + 8, 9, 10, {"Book " + name}) + "0 g ";
  };
  const EditedPage edited(
      letterPage(card(40, "Starter", {"Groups of eight", "Saturday mornings"}, 510) +
                 card(217, "Regular", {"Groups of six", "Three times a week", "One can be moved"}, 470) +
                 card(395, "Private", {"One to one", "Any day you like"}, 510) + text(40, 420, 12, 14, {"Questions"}) +
                 text(40, 400, 9, 12, {"What do I bring with me?", "A towel, a bathing suit and a euro"}) +
                 text(309, 400, 9, 12, {"How old must children be?", "Five years, younger ones in groups"})));
  const auto find = [&edited](istrview word) { return placeOf(edited.page(), word); };
  const std::string saturday = find(u"Saturday"), any = find(u"Any day"), three = find(u"Three");
  // The new item pushes down "Three times a week" at 557. "Saturday mornings" and "Any day you
  // like" stand at that very height in the cards beside it and must not follow.
  typeBehind(edited.page(), u"Groups of six", u"\nTwo teachers");
  EXPECT_EQ(find(u"Saturday"), saturday);
  EXPECT_EQ(find(u"Any day"), any);
  EXPECT_NE(find(u"Three"), three);
}

// As browsers lay out a grid whose cards are only as high as their texts.
TEST(CardsBeside, EachMayEndWithItsOwnText) {
  std::string content;
  for (const int items : {2, 3, 4}) {
    // The button's top is at end, 20 points below the last item, and the card's foot 34 below end.
    // The height of 734 - end puts all tops at 700, while the feet for two, three and four items
    // are at 596, 576 and 556.
    const int left = 180 * items - 330, end = 670 - 20 * items;
    const std::string x = std::to_string(left + 10), foot = std::to_string(end - 34);
    content += "0.8 w " + std::to_string(left) + " " + foot + " 160 " + std::to_string(734 - end) +
               " re S .2 .4 1 rg " + x + " " + std::to_string(end - 24) + " 140 24 re f 0 g BT /F 10 Tf " +
               std::to_string(left + 50) + " " + std::to_string(end - 16) + " Td (Choose" + std::to_string(items) +
               ") Tj ET BT /F 10 Tf 20 TL " + x + " 670 Td ";
    for (int i = 0; i < items; ++i) content += "(Item " + std::to_string(10 * items + i) + ") Tj T* ";
    content += "ET ";
  }
  const EditedPage page(letterPage(content + "BT /F 14 Tf 30 530 Td (Questions) Tj /F 10 Tf 0 -30 Td "
                                             "(Call us at any time, for we like to talk to you about all of this and "
                                             "more, as long as you like) Tj ET"));
  const auto heightOf = [&page](istrview word) {
    const std::string place = placeOf(page.page(), word);
    return std::stoi(place.substr(place.find(' ') + 1));
  };
  const int button = heightOf(u"Choose3"), beside = heightOf(u"Choose4"), title = heightOf(u"Questions"),
            text = heightOf(u"Call us");
  Typed typed(page, u"Item 32");
  // The foot of this card goes from 576 to 556, just level with that of the longest card, so
  // nothing below has to make room.
  typed.Type(u"\nA fourth");
  EXPECT_EQ(heightOf(u"Choose3"), button - 20) << "the text beside it is longer, but on a card of its own";
  EXPECT_EQ(heightOf(u"Questions"), title) << "a longer card needs that height";
  // Now the foot reaches 536, which is 20 points below the longest card, and the texts below go
  // down by those 20 only, not by the 40 that the button has moved in all.
  typed.Type(u"\nA fifth");
  EXPECT_EQ(heightOf(u"Choose3"), button - 40);
  EXPECT_EQ(heightOf(u"Choose4"), beside);
  EXPECT_EQ(heightOf(u"Questions"), title - 20);
  EXPECT_EQ(heightOf(u"Call us"), text - 20);
}
