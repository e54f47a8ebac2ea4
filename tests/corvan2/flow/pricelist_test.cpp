// Price lists and invoices whose rows have grounds, when one comes or goes.
#include <map>

#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/flow/begunline.h"
#include "corvan2/flow/newrows.h"
#include "corvan2/flow/rows/listrows.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/markedtext.h"
#include "dkd/content/dkcolour.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// The upper edge of the first row, and the height of each. Row i reaches from kTop - i * kHigh
// down to kTop - (i + 1) * kHigh.
constexpr int kTop = 700, kHigh = 14;

// Tm sets the place outright, so texts can be added in any order, but only between BT and ET and
// after a font is set.
std::string at(int x, int y, const std::string& text) {
  return "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
}

// Rows from the top; what begins with "=" is the name of a group on a dark ground, and what begins with "-" has a pale
// one.
std::string list(const std::vector<std::string>& rows) {
  // Grounds are gathered apart from the texts and put before them, since what is drawn later
  // covers what was drawn before.
  std::string grounds, texts = "0 g BT /F 9 Tf ";
  int y = kTop;
  for (const std::string& row : rows) {
    // The sign is no part of the name: substr(title || pale) skips one character if there is a
    // sign, and none otherwise.
    const bool title = row[0] == '=', pale = row[0] == '-';
    y -= kHigh;
    if (title || pale)
      grounds += (title ? "0.3 g 50 " : "0.9 g 50 ") + std::to_string(y) + " 400 " + std::to_string(kHigh) + " re f ";
    // Baselines are 4 above the lower edge of their row. A name of a group stands alone, while
    // other rows have three columns.
    texts += at(55, y + 4, row.substr(title || pale));
    if (!title) texts += at(250, y + 4, "30 min") + at(400, y + 4, "12.50");
  }
  return grounds + texts + at(55, y - 40, "Open on all days but Monday, from nine to six.") + "ET";
}

// By their upper edges, in rows from the top: how dark they are in tenths.
std::map<long, long> groundsOf(const DKPage* page) {
  // Row 3 has its upper edge at 700 - 42 = 658, which gives the key 3 again. A ground of 0.3
  // counts as 3 and one of 0.9 as 9; as all are grey, red alone tells how light they are.
  std::map<long, long> grounds;
  for (const VNKDrawn& each : vnkPageFindDrawn(page)) {
    // Rules are drawn as shapes, too, but are too low to be the ground of a row.
    if (each.box.height() < 5) continue;
    const DKRGB light = static_cast<const DKPathObject*>(each.visual)->gstate->fill.rgb();
    grounds[std::lround((kTop - each.box.top) / kHigh)] = std::lround(10 * light.r);
  }
  return grounds;
}

void takeOut(const EditedPage& edited, istrview first, istrview last) {
  // The end is looked for only from the beginning on, because all rows have the same price. From
  // "Shave" to "12.50" is thus one whole row with its minutes.
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  const std::size_t begin = text.text.find(first), end = text.text.find(last, begin) + last.size();
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {begin, end - begin}), 0);
}

// Names of groups are rows 1, 6 and 10, and pale grounds are under 3, 5, 8 and 12. Within each
// group white and pale rows take turns, beginning with a white one.
const std::vector<std::string> kRows{"Service",   "=Ladies", "Wash",       "-Cut",      "Colour", "-Curls", "=Gents",
                                     "Short cut", "-Shave",  "Beard trim", "=Children", "Small",  "-Taller"};

}  // namespace

TEST(PriceLists, NamesOfGroupsKeepTheirGrounds) {
  const std::string content = list(kRows);
  {
    const EditedPage edited(letterPage(content));
    VNKNewRow made;
    // 9.5 rows down is the middle of "Beard trim", which is white. The new row 10 below it is
    // pale, so the turns go on, and "Children" and "Taller" come one lower with their grounds, at
    // 11 and 13.
    ASSERT_EQ(vnkPageAddRow(edited.page(), {420, kTop - 9.5 * kHigh}, made), 0);
    EXPECT_EQ(groundsOf(edited.page()),
              (std::map<long, long>{{1, 3}, {3, 9}, {5, 9}, {6, 3}, {8, 9}, {10, 9}, {11, 3}, {13, 9}}));
  }
  const EditedPage edited(letterPage(content));
  // Without "Shave", "Beard trim" becomes row 8 and gets the pale ground, as it is now the second
  // of its group. The dark ground goes up to 9 with "Children", and "Taller" comes to 11.
  takeOut(edited, u"Shave", u"12.50");
  EXPECT_EQ(groundsOf(edited.page()), (std::map<long, long>{{1, 3}, {3, 9}, {5, 9}, {6, 3}, {8, 9}, {9, 3}, {11, 9}}));
}

TEST(PriceLists, TheLastRowGoesWithAGroundThatIsHigherThanItsText) {
  std::string content = list({"Service", "Wash", "-Cut", "Colour", "-Curls"});
  // The last row begins at 644 and ends at 630. Its ground "50 630 400 14" becomes "50 626 400
  // 18", so the upper edge and with it the key 4 stay, but it reaches 4 below the row. The seven
  // characters more are " 400 14".
  const std::string ground = "50 " + std::to_string(kTop - 5 * kHigh);
  content.replace(content.find(ground), ground.size() + 7, "50 " + std::to_string(kTop - 5 * kHigh - 4) + " 400 18");
  const EditedPage edited(letterPage(content));
  ASSERT_EQ(groundsOf(edited.page()), (std::map<long, long>{{2, 9}, {4, 9}}));
  takeOut(edited, u"Curls", u"12.50");
  // All of the row is gone, so its ground must go with it, and the other pale one stays.
  EXPECT_EQ(groundsOf(edited.page()), (std::map<long, long>{{2, 9}}));
}

// Below the amounts stand sums, whose names have no place in the first columns.
TEST(PriceLists, ANewSumBeginsWhereTheOthersDo) {
  // The items have four columns, at 55, 80, 300 and 400. The sums below have a name between 287
  // and 310 and an amount at 400.
  std::string content = "0.5 w BT /F 9 Tf " + at(55, 700, "No") + at(80, 700, "Item") + at(300, 700, "Price") +
                        at(400, 700, "Amount"),
              lines;
  int y = 700;
  for (const char* item : {"Desk", "Chair", "Lamp", "Shelf"}) {
    lines += "50 " + std::to_string(y - 4) + " m 450 " + std::to_string(y - 4) + " l S ";
    y -= 14;
    content +=
        at(55, y, std::to_string((700 - y) / 14)) + at(80, y, item) + at(300, y, "289.00") + at(400, y, "578.00");
  }
  lines += "50 " + std::to_string(y - 4) + " m 450 " + std::to_string(y - 4) + " l S ";
  content += at(310, y - 14, "Net") + at(400, y - 14, "925.00") + at(287, y - 25, "VAT 20 %") +
             at(400, y - 25, "185.00") + at(307, y - 36, "Total") + at(400, y - 36, "999.00") + "ET ";
  // Once more sums follow closely below, and once only the total does. In both cases the first
  // cell of the new row has to begin near the names of the sums. One made like the items would
  // begin at 55.
  for (const istrview sum : {u"925.00", u"185.00"}) {
    const EditedPage edited(letterPage(content + lines));
    VNKNewRow made;
    ASSERT_EQ(vnkEndTableRow(placeBehind(edited.page(), sum), made), 0);
    EXPECT_GT(made.GetCell(0).box.left, 200);
    EXPECT_LT(made.GetCell(0).box.left, 310);
    EXPECT_EQ(std::ssize(made.columns), 3);
  }
}

// A title between two groups stands as far below the row above it as the next row does below the title: it says nothing
// of that row, and a new one begins above it.
TEST(PriceLists, ARowMoreComesAboveTheNextTitle) {
  // Rows are 20 apart, from "Privet" at 700 to "Yew" at 660. "Roses" has no price and is thus the
  // title, at 641, and the next row is at 620.
  std::string content = "BT /F 9 Tf ";
  int y = 700;
  for (const auto& [name, price] : std::initializer_list<std::pair<const char*, const char*>>{{"Privet", "4.50"},
                                                                                              {"Hornbeam", "7.20"},
                                                                                              {"Yew", "18.90"},
                                                                                              {"Roses", ""},
                                                                                              {"New Dawn", "16.50"},
                                                                                              {"Lady Ann", "15.80"},
                                                                                              {"White", "8.40"}}) {
    content += at(55, *price ? y : y + 1, name);  // larger letters stand a bit higher
    if (*price) content += at(250, y, std::to_string(y % 90) + " cm") + at(400, y, price);
    y -= 20;
  }
  const EditedPage edited(letterPage(content + "ET "));
  const DKTLSelection caret = placeBehind(edited.page(), u"18.90");
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(caret, made), 0);
  // 660 - 20 = 640: the new row takes the place of the title, as the next one in the group of
  // "Yew".
  EXPECT_NEAR(made.base, 640, 1);
  EXPECT_FALSE(made.saysMore);
}

// In the right half of this menu stand other dishes, and a box below both.
TEST(PriceLists, ADishBeginsBelowTheNoteOfTheOneAbove) {
  // A dish has its name and price on one line and a smaller note 11 below. The price begins 190 to
  // the right of the name.
  std::string content = "BT ";
  const auto dish = [&content](int x, int y, const std::string& name, const std::string& price) {
    content += "/F 10 Tf " + at(x, y, name) + at(x + 190, y, price) + "/F 8 Tf " + at(x, y - 11, "with " + name);
  };
  for (const int x : {50, 310}) {
    content += "/F 14 Tf " + at(x + 80, 720, "First") + at(x + 80, 606, "Other");
    // Dishes are 30 apart, but those from the fourth on are 24 lower, to leave room for the title
    // at 606. So they stand at 696, 666 and 636, then at 582, 552 and 522.
    int y = 696;
    for (const char* name : {"Soup", "Trout", "Cheese", "Salad", "Lamb", "Pie"}) {
      // "Warm" sets the names on the right apart from those on the left, so that "with Pie" is
      // found only once.
      dish(x, y - (y < 610 ? 24 : 0), x == 50 ? name : "Warm " + std::string(name), std::to_string(y % 90) + ".50");
      y -= 30;
    }
  }
  content += "ET 50 460 500 20 re S BT /F 9 Tf " + at(60, 466, "Please ask for all that you can't eat.") + "ET";
  const EditedPage edited(letterPage(content));
  const std::string beside = placeOf(edited.page(), u"with Warm Pie");
  const DKTLSelection note = placeBehind(edited.page(), u"with Pie");
  DKTLSelection caret = note;
  const auto type = [&caret](istrview text) { return typeAt(caret, text); };
  ASSERT_EQ(type(u"\n"), 0);
  VNKBegunLine line;
  // The line is begun right behind the break, before it has any words. Whether it is a row is
  // asked only once a word stands there.
  line.Begin(caret);
  ASSERT_EQ(type(u"Beef"), 0);
  ASSERT_TRUE(line.IsRow(caret));
  VNKNewRow made;
  istr words;
  ASSERT_EQ(line.MakeRow(caret, made, words), 0);
  EXPECT_FALSE(made.saysMore);
  // "Pie" stands at 522 and its note at 511. The new dish comes at 522 - 30 = 492, a whole step
  // below the name and not a line below the note, with its price at 50 + 190 = 240.
  EXPECT_NEAR(made.base, 492, 1);
  ASSERT_EQ(made.places.size(), 2U);
  EXPECT_NEAR(made.places[1].left, 240, 1);
  // The box at 460 to 480 belongs to both halves, but dishes on the right have no part in what is
  // added on the left.
  EXPECT_EQ(placeOf(edited.page(), u"with Warm Pie"), beside);
}

// Browsers hide the end of the dots under the ground of the price: left behind, that would hide the price above it.
TEST(PriceLists, WhatHidesDotsGoesWithItsPrice) {
  std::string content;
  int y = kTop;
  for (const char* price : {"12.50", "13.50", "14.50", "15.50"}) {
    // The order matters: the white ground hides the end of the dots, and the price is drawn on top
    // of it. Each ground goes from 6 below the baseline to 14 above it, so it just touches the one
    // of the next row.
    content += "BT 0 g /F 9 Tf " + at(55, y, "Wash and dry " + std::string(116, '.')) + "ET 1 g 400 " +
               std::to_string(y - 6) + " 30 20 re f BT 0 g " + at(407, y, price) + "ET ";
    y -= 20;
  }
  // The ground of the whole list comes first, as it would cover all that was drawn before it.
  const EditedPage edited(letterPage("1 g 40 400 420 330 re f " + content));
  Typed typed(edited, u"13.50");
  typed.Type(u"\n");
  typed.Type(u"Cut\t9.50");
  std::vector<double> grounds;
  for (const VNKDrawn& each : vnkPageFindDrawn(edited.page()))
    if (each.box.width() < 50) grounds.push_back(std::round(each.box.bottom) + 6 - kTop);
  // The new row is at -40 and has no ground. Those of "14.50" and "15.50" went from -40 and -60 to
  // -60 and -80 with their prices. One left at -40 would lie over the new price.
  EXPECT_EQ(grounds, (std::vector<double>{0, -20, -60, -80}));
  EXPECT_EQ(placeOf(edited.page(), u"14.50").substr(0, 3), "407");
}

// Where nothing is to be paid, the last word at the right edge is no number.
TEST(PriceLists, APriceMoreStandsAboveTheNextRow) {
  std::string content = "BT /F 13 Tf " + at(60, 718, "Stalls") + "/F 10 Tf ";
  int y = 700;
  // The last words of the rows begin at 300, 294 and 302, so they share a right edge rather than a
  // left one.
  for (const auto& [name, price, x] :
       std::initializer_list<std::tuple<const char*, const char*, int>>{{"Table, 2 metres", "9.50", 300},
                                                                        {"Table, 3 metres", "16.50", 294},
                                                                        {"Children with a blanket", "free", 302}}) {
    content += at(60, y, name) + at(x, y, price);
    y -= 17;
  }
  const EditedPage edited(letterPage(content + at(60, 600, "Food") + at(60, 583, "Waffles") + "ET"));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(placeBehind(edited.page(), u"16.50"), made), 0);
  // The x has three digits here, so the height begins at the fifth character. It is a little below
  // the baseline, for which the test allows.
  const auto heightOf = [&](istrview word) { return std::stoi(placeOf(edited.page(), word).substr(4)); };
  // The new row takes the place of "free" at 666, which goes down by one step of 17 to 649.
  EXPECT_NEAR(heightOf(u"free"), 700 - 3 * 17 - 2, 2);
  EXPECT_NEAR(made.base, 700 - 2 * 17, 1);
}

// With dots that lead to its price, each line is a row by itself: Tab goes to the price of the next one.
TEST(PriceLists, LinesWithPricesGoOnWithTabs) {
  // Two lists stand side by side, and two more below them, each with a title and four rows.
  std::string content = "BT /F 14 Tf ";
  for (const int y : {720, 620})
    for (const int x : {45, 315}) content += at(x, y, "Service");
  content += "/F 10 Tf ";
  int price = 10;
  for (const int top : {700, 600})
    for (int row = 0; row < 4; ++row)
      for (const int x : {45, 315}) {
        // Prices count across first and then down: 10 and 11 share the first line, and 12 is the
        // second row on the left.
        const int y = top - 15 * row;
        content += at(x, y, "Wash") + at(x + 30, y, std::string(60, '.')) + at(x + 200, y, std::to_string(price++));
      }
  const EditedPage edited(letterPage(content + "ET"));
  DKTLSelection caret = placeBehind(edited.page(), u"12");
  VNKBegunLine line;
  const auto type = [&caret](istrview text) { return typeAt(caret, text); };
  ASSERT_EQ(type(u"\n"), 0);
  line.Begin(caret);
  ASSERT_EQ(type(u"Iron"), 0);
  // A name has been typed below a line with a price, and still it is no row to be made, unlike the
  // dish of the menu above.
  EXPECT_FALSE(line.IsRow(caret));
}
