// A text grows, and what stands beside it is another text: that stays whole, though the lines of both may look like
// rows.
#include <array>

#include "tests/corvan2/flowingpages.h"

// Tm sets the place anew, so pieces can be joined in any order without moving. The order still
// decides what is drawn after what, which some tests depend on. The text goes into a PDF string as
// it is, so a lone bracket or a backslash in it would need an escape.
static std::string textAt(int x, int y, const char* text) {
  return "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
}

// Names at the left edge, and beside them what is said of each.
static std::string rowsAt(int x, std::initializer_list<std::pair<const char*, const char*>> rows) {
  // The text object stays open: callers may add more to it and have to end it with ET. Each name
  // is followed at once by its text, so the drawing goes row by row.
  std::string content = "BT /F 10 Tf ";
  int y = 700;
  for (const auto& [name, text] : rows) {
    content += textAt(60, y, name) + textAt(x, y, text);
    y -= 14;
  }
  return content;
}

static int heightOf(const EditedPage& edited, istrview word) {
  // The place is "x y". Cutting it at the blank works however many digits x has, and stoi skips
  // the blank. If the word isn't found the place is empty, and substr throws.
  const std::string place = placeOf(edited.page(), word);
  return std::stoi(place.substr(place.find(' ')));
}

TEST(TextsBeside, AnAddressStaysWholeWhenTheOneBesideItGetsALine) {
  std::string sender, receiver;
  int y = 700;
  // The first pair gives the list its type, which the bare braces after it need.
  for (const auto& [from, to] : {std::pair("Naomi Fairchild", "Fairchild Interiors"),
                                 {"Garden Flat", "Park Street"},
                                 {"Bristol South", "Bristol North"}}) {
    // Gathered apart, so that the whole sender is drawn before the receiver: two blocks, not three
    // rows.
    sender += textAt(60, y, from), receiver += textAt(300, y, to);
    y -= 14;
  }
  const EditedPage edited(
      letterPage("BT /F 10 Tf " + sender + receiver + textAt(60, 630, "Thank you for your order.") + "ET"));
  const DrawnPage before(edited.doc(), 1);
  const int garden = heightOf(edited, u"Garden"), south = heightOf(edited, u"South"),
            thank = heightOf(edited, u"Thank");
  Typed typed(edited, u"Park Street");
  typed.Type(u"\nSecond floor");
  EXPECT_EQ(heightOf(edited, u"Garden"), garden);
  EXPECT_EQ(heightOf(edited, u"South"), south) << "no hole above it";
  // Second floor takes the height 672 less 3, which Bristol South has on the other side, and
  // Bristol North goes one line of 14 below it.
  EXPECT_EQ(heightOf(edited, u"Second"), south);
  EXPECT_EQ(heightOf(edited, u"North"), south - 14);
  EXPECT_EQ(heightOf(edited, u"Thank"), thank - 14) << "below both";
  // The line break and the twelve characters of "Second floor".
  typed.Delete(13);
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 1)), 0);
}

TEST(TextsBeside, ValuesStayInRowsWithTheirNames) {
  const std::string rows =
      rowsAt(300, {{"Room", "118.00"}, {"Breakfast", "24.50"}, {"Parking", "15.00"}, {"City tax", "6.00"}});
  const EditedPage edited(letterPage(rows + textAt(60, 610, "Thank you for your stay.") + "ET"));
  const int parking = heightOf(edited, u"Parking");
  // Only the name gets a second line. Its value stays in one, yet the rows below have to move as
  // wholes.
  Typed(edited, u"Breakfast").Type(u"\nfor two");
  EXPECT_LT(heightOf(edited, u"Parking"), parking);
  EXPECT_EQ(heightOf(edited, u"15.00"), heightOf(edited, u"Parking"));
  EXPECT_EQ(heightOf(edited, u"6.00"), heightOf(edited, u"tax"));
}

// Though most of them say no figures: else each name would stand beside the text of the one above it.
TEST(TextsBeside, NamesGoDownWithTheirTexts) {
  const std::string rows = rowsAt(200, {{"Languages", "English, Spanish and a little French"},
                                        {"Computer", "Word, Excel and programs for accounts"},
                                        {"Driving", "Cars and small lorries"},
                                        {"Other", "First aid"}});
  const EditedPage edited(letterPage(rows + textAt(60, 610, "I would like to begin in May.") + "ET"));
  const int driving = heightOf(edited, u"Driving");
  // Here it is the text on the right that gets longer, and the names on the left have to follow.
  Typed(edited, u"accounts").Type(u"\nand for drawings");
  EXPECT_LT(heightOf(edited, u"Driving"), driving);
  EXPECT_EQ(heightOf(edited, u"Cars"), heightOf(edited, u"Driving"));
  EXPECT_EQ(heightOf(edited, u"First"), heightOf(edited, u"Other"));
}

// Who plays whom, with much white between: what is drawn in rows is that, and lists that are drawn one after the other
// are none.
TEST(TextsBeside, RowsAreDrawnOneAfterTheOther) {
  constexpr std::array kRoles{"Theseus Duke", "Hippolyta", "Lysander", "Hermia"};
  constexpr std::array kPlayers{"Oliver Grant", "Maya Singh", "Tom Burke", "Eva Lind"};
  // Both passes show the same page. They differ only in the order of drawing: role and player in
  // turn, or all roles and then all players.
  for (const bool inRows : {true, false}) {
    std::string roles, players, rows;
    for (std::size_t i = 0; i < kRoles.size(); ++i) {
      const int y = 700 - 14 * static_cast<int>(i);
      const std::string role = textAt(60, y, kRoles[i]), player = textAt(300, y, kPlayers[i]);
      roles += role, players += player, rows += role + player;
    }
    const EditedPage edited(letterPage("BT /F 10 Tf " + (inRows ? rows : roles + players) +
                                       textAt(60, 610, "Rehearsals are on Tuesdays.") + "ET"));
    const int lysander = heightOf(edited, u"Lysander");
    Typed(edited, u"Singh").Type(u"\nand Charlotte");
    // Lysander and Tom Burke both stand at 672. Burke is below the edited player and goes down
    // either way, but Lysander goes along only where the two were drawn as a row.
    EXPECT_EQ(heightOf(edited, u"Lysander"), lysander - (inRows ? 14 : 0));
    EXPECT_EQ(heightOf(edited, u"Burke"), lysander - 14);
  }
}

TEST(TextsBeside, AddressesBesideEachOtherAreNone) {
  const EditedPage edited(letterPage(
      "BT /F 10 Tf " + textAt(60, 700, "Naomi Fairchild") + textAt(60, 686, "Garden Flat 3") +
      textAt(60, 672, "Bristol BS3") + textAt(300, 700, "Fairchild Interiors") + textAt(300, 686, "Park Street") +
      textAt(300, 672, "Bristol BS6") + textAt(60, 630, "Thank you for your order.") + "ET"));
  Typed(edited, u"Park Street").Type(u"\nSecond floor");
  // 672 - 3 = 669, as before the typing. The other address went down a line: 672 - 14 - 3 = 655.
  // That the lines end with figures makes no rows of them.
  EXPECT_EQ(heightOf(edited, u"BS3"), 669) << "boxes reach three points below the baseline";
  EXPECT_EQ(heightOf(edited, u"BS6"), 655);
}

// The edited line is the next one to both, and belongs to the block of one of them.
TEST(TextsBeside, TwoTextsAboveTheEditedLineAreNoBlockWithIt) {
  // Courier letters are 0.6 em wide, 3 points at this size. The lower line has 19 of them and
  // reaches from 60 to 117, just where "Two" ends, so it lies below both words.
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 1 0 0 1 60 70 Tm (One) Tj 1 0 0 1 108 70 Tm (Two) Tj "
                       "1 0 0 1 60 63 Tm (What both have here) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  const int height = heightOf(edited, u"here");
  Typed(edited, u"have").Type(u" now");
  EXPECT_EQ(heightOf(edited, u"Two"), heightOf(edited, u"One"));
  EXPECT_EQ(heightOf(edited, u"now"), height);
}

// All begin at one height, but the sums have rows of their own. Boxes reach three points below the baseline.
TEST(TextsBeside, SumsBesideAnAddressAreNoRowsWithIt) {
  const auto content = "BT /F 11 Tf " + textAt(60, 700, "Address") + "/F 10 Tf " + textAt(60, 682, "Naomi Whitaker") +
                       textAt(60, 668, "Cedar Close") + textAt(60, 654, "Exeter") + "/F 11 Tf " +
                       textAt(220, 700, "Sent by") + "/F 10 Tf " + textAt(220, 682, "Royal Post") +
                       textAt(220, 668, "Expected Friday") + textAt(380, 700, "Subtotal") + textAt(500, 700, "45.25") +
                       textAt(380, 687, "Shipping") + textAt(500, 687, "13.95") + textAt(380, 663, "Total") +
                       textAt(500, 663, "59.20") + textAt(60, 610, "Thank you for your order.") + "ET";
  const EditedPage address(letterPage(content));
  Typed(address, u"Cedar Close").Type(u"\nGarden flat");
  // Garden flat takes the baseline 654, and Exeter goes from there to 640. Total stays at 663,
  // though the address beside it grew, and the thanks below everything go from 610 to 596.
  EXPECT_EQ(heightOf(address, u"Garden"), 651);
  EXPECT_EQ(heightOf(address, u"Exeter"), 637);
  EXPECT_EQ(heightOf(address, u"Total"), 660);
  EXPECT_EQ(heightOf(address, u"Thank"), 593);
  // A fresh page from the same content, so that the first edit has no part in what follows.
  const EditedPage sums(letterPage(content));
  // The tab parts the name from its sum: the new line has to fill both columns of the sums, and
  // Shipping goes down with its own sum.
  Typed(sums, u"45.25").Type(u"\nDiscount\t15.20");
  EXPECT_EQ(heightOf(sums, u"Discount"), heightOf(sums, u"15.20"));
  EXPECT_EQ(heightOf(sums, u"Shipping"), heightOf(sums, u"13.95"));
  EXPECT_LT(heightOf(sums, u"Shipping"), heightOf(sums, u"Discount"));
  EXPECT_EQ(heightOf(sums, u"Naomi"), 679) << "no hole below its title";
}
