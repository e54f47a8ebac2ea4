// Entries that go with all that is drawn beside them.
#include "corvan2/doc/replace/deletetext.h"

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/markedtext.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Three jobs, each with its years and a drawn bullet, a title below them, and a column beside them.
std::string jobs() {
  // The jobs stand at 700, 640 and 580, each with its task 16 lower and a bullet whose foot is 14
  // lower, at 686, 626 and 566. "Schools" is below them at 520; "Phone" and "Languages" are in the
  // column at 40.
  std::string content;
  for (int i = 0; i < 3; ++i) {
    const std::string y = std::to_string(700 - 60 * i), number = std::to_string(i);
    const std::string below = std::to_string(700 - 60 * i - 16);
    content += "BT /F 10 Tf 1 0 0 1 200 " + y + " Tm (201" + number + ") Tj 1 0 0 1 300 " + y + " Tm (Job" + number +
               " in a shop) Tj 1 0 0 1 315 " + below + " Tm (Task" + number + " of it) Tj ET 304 " +
               std::to_string(700 - 60 * i - 14) + " 3 3 re f ";
  }
  return content +
         "BT /F 14 Tf 1 0 0 1 200 520 Tm (Schools) Tj /F 10 Tf 1 0 0 1 40 650 Tm (Phone) Tj "
         "1 0 0 1 40 560 Tm (Languages) Tj ET ";
}

// Deletes from the first `from` to the end of the next `to` behind it, and gives back the result
// of the deletion, 0 when it went well. Both must be on the page. They may be the same word, as
// the search for `to` begins where `from` does. The places are counted in the same text that is
// handed on.
int closeUp(const EditedPage& edited, istrview from, istrview to) {
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  const std::size_t first = text.text.find(from), end = text.text.find(to, first) + to.size();
  return vnkPageDeleteText(edited.page(), text, {first, end - first});
}

}  // namespace

TEST(CloseUp, EntriesGoWithTheirBulletsAndTheirColumnComesUp) {
  for (const auto& [from, to, moved, bullet] :
       {std::tuple{u"2011", u"Task1 of it", u"Job2", 686}, std::tuple{u"2012", u"Task2 of it", u"Schools", 626}}) {
    const EditedPage edited(letterPage(jobs()));
    const DKPageText before = vnkPageGetMarkedText(edited.page());
    ASSERT_EQ(closeUp(edited, from, to), 0);
    const DKPageText now = vnkPageGetMarkedText(edited.page());
    // How far the first letter of the words has gone up, in whole points; below zero would be
    // down.
    const auto way = [&](istrview words) {
      return std::lround(now.boxes[now.text.find(words)].bottom - before.boxes[before.text.find(words)].bottom);
    };
    EXPECT_EQ(now.text.find(to), istr::npos);
    EXPECT_EQ(way(moved), 60);
    // What stands lower has to close the gap by the distance of two jobs, 60, whichever of them
    // has gone.
    EXPECT_EQ(way(u"Schools"), 60);
    for (const istrview stays : {u"Job0", u"Phone", u"Languages"}) EXPECT_EQ(way(stays), 0) << istrtoUTF8(stays);
    std::set<long> bullets;
    for (const VNKDrawn& each : vnkPageFindDrawn(edited.page())) bullets.insert(std::lround(each.box.bottom));
    // The same for both cases: without the second job the bullet at 566 comes up to 626, and
    // without the third that one is gone.
    EXPECT_EQ(bullets, (std::set<long>{686, 626}));
  }
}

TEST(CloseUp, APictureAboveAnEntryStays) {
  // The picture is between 652 and 680, just above the second job at 640, and isn't part of what
  // is deleted.
  const EditedPage edited(letterPage(jobs() + "300 652 90 28 re f"));
  ASSERT_EQ(closeUp(edited, u"2011", u"Task1 of it"), 0);
  const std::vector<VNKDrawn> drawn = vnkPageFindDrawn(edited.page());
  EXPECT_TRUE(std::ranges::any_of(drawn, [](const VNKDrawn& each) { return std::lround(each.box.bottom) == 652; }));
}

namespace {

// Where words stand after whole lines have gone, against before.
class Closed {
 public:
  // Reads the page, deletes, and reads it again, so one object holds both states. The words asked
  // for later must be on the page both before and after.
  Closed(const std::string& content, istrview from, istrview to)
      : edited_(letterPage(content)), before_(vnkPageGetMarkedText(edited_.page())) {
    // An EXPECT, as the ASSERT macros can't return from a constructor.
    EXPECT_EQ(closeUp(edited_, from, to), 0);
    now_ = vnkPageGetMarkedText(edited_.page());
  }
  long Way(istrview words) const {
    return std::lround(now_.boxes[now_.text.find(words)].bottom - before_.boxes[before_.text.find(words)].bottom);
  }
  bool Has(istrview words) const { return now_.text.find(words) != istr::npos; }
  /// By their left and lower edges.
  std::map<std::pair<long, long>, long> GetHeights() const {
    // All in whole points. Drawings with the same left and lower edge share one entry, which has
    // the height of the last.
    std::map<std::pair<long, long>, long> heights;
    for (const VNKDrawn& each : vnkPageFindDrawn(edited_.page()))
      heights[{std::lround(each.box.left), std::lround(each.box.bottom)}] = std::lround(each.box.height());
    return heights;
  }

 private:
  // Must be declared before `before_`: members are set up in this order, and `before_` is read
  // from this page.
  EditedPage edited_;
  DKPageText before_, now_;
};

// Sets the place outright with Tm, so pieces can be joined in any order without moving each other.
// They need a BT and a font before them, and brackets in the text must come with their
// backslashes.
std::string at(int x, int y, const std::string& text) {
  return "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
}

}  // namespace

TEST(CloseUp, BarsComeUpAndLinesBesideEntriesGetShorter) {
  const Closed page("0.8 g 50 715 400 20 re f 50 615 400 20 re f 54 642 1.5 64 re f 0 g BT /F 10 Tf " +
                        at(60, 720, "Work") + at(70, 695, "Baker in Hull") + at(70, 680, "Bread and cakes") +
                        at(70, 660, "Cook in York") + at(70, 645, "Soups and fish") + at(60, 620, "Schools") +
                        at(70, 595, "Hull College") + "ET ",
                    u"Cook", u"fish");
  // From "Baker in Hull" at 695 to "Cook in York" at 660 it is 35, which is the height that goes.
  for (const istrview words : {u"Schools", u"Hull College"}) EXPECT_EQ(page.Way(words), 35) << istrtoUTF8(words);
  // The lower bar comes up from 615 to 650. The line beside the entries keeps its top at 706: its
  // foot goes from 642 to 677 and its height from 64 to 29.
  EXPECT_EQ(page.GetHeights(),
            (std::map<std::pair<long, long>, long>{{{50, 715}, 20}, {{50, 650}, 20}, {{54, 677}, 29}}));
}

// A browser cuts each side of a border with round corners out of the whole card.
TEST(CloseUp, TheSidesOfACardEndAtItsFoot) {
  std::string content =
      "q 40 730 m 41 730 l 41 510 l 50 501 l 410 501 l 419 510 l 419 730 l 420 730 l 420 500 l 40 500 l h W n ";
  // Each side is a clip, and what is filled is the whole card each time. Only the clip tells the
  // left side, the right side and the foot apart.
  for (const char* side : {"40 500 5 230", "415 500 5 230", "45 500 370 5"})
    content += "q " + std::string(side) + " re W n 40 500 380 230 re f Q ";
  content += "Q BT /F 10 Tf ";
  for (int i = 0; i < 4; ++i)
    content += at(60, 700 - 40 * i, "Item" + std::to_string(i)) + at(380, 700 - 40 * i, std::to_string(i) + "5.00");
  const Closed page(content + at(60, 530, "Thank you") + at(200, 480, "Fern and Hollow") + "ET ", u"Item1", u"15.00");
  // The items are 40 apart, and the white goes with the one deleted.
  EXPECT_EQ(page.Way(u"Thank"), 40);
  // The foot moves from 500 to 540 and stays 5 high. The sides keep their tops at 730 and shrink
  // from 230 to 190.
  EXPECT_EQ(page.GetHeights(),
            (std::map<std::pair<long, long>, long>{{{40, 540}, 190}, {{45, 540}, 5}, {{415, 540}, 190}}));
}

TEST(CloseUp, WhatStandsBelowSeveralColumnsWaitsForTheLongestOne) {
  const std::string cards = "1 w 50 500 120 80 re S 190 500 120 80 re S 330 500 120 80 re S ";
  // The other column ends either at 600, as low as the text that is deleted, or at 660, above what
  // is left of it.
  for (const int last : {600, 660}) {  // of the other column
    std::string content =
        "BT /F 10 Tf " + at(50, 640, "Trams") + at(50, 620, "Buses stop") + at(50, 600, "at all places");
    for (int y = 705; y >= last; y -= 15) content += at(340, y, "Beside it");
    for (const int x : {50, 190, 330}) content += at(x + 10, 540, "Card" + std::to_string(x));
    const Closed page(content + "ET " + cards, u"Buses", u"places");
    // With a column still reaching down to 600 the cards can't come up. Otherwise "Trams" at 640
    // is the lowest line instead of the one at 600, so they rise by 40.
    const long way = last == 600 ? 0 : 40;
    for (const istrview words : {u"Card50", u"Card190", u"Card330"}) EXPECT_EQ(page.Way(words), way) << last;
  }
}

// Every second one has a ground, which is higher than its text.
TEST(CloseUp, RowsStayAsFarApartAsTheyWere) {
  std::string content;
  const char* const names[] = {"Abbott", "Barlow", "Chen", "Dawson", "Edwards"};
  // Rows are 19 apart and a ground is 18.9 high, so it nearly fills its row. The ground of the
  // second one goes from 675 to 693.9.
  for (int i = 0; i < 5; ++i) {
    const std::string y = std::to_string(700 - 19 * i);
    if (i % 2 == 1) content += ".9 g 50 " + std::to_string(694 - 19 * i) + " 400 18.9 re f 0 g ";
    content += "BT /F 10 Tf 1 0 0 1 55 " + y + " Tm (" + names[i] + ") Tj 1 0 0 1 250 " + y + " Tm (Team of " +
               names[i] + ") Tj ET ";
  }
  // Rows with a ground and one without are taken out in turn, each on a fresh page.
  for (const int gone : {1, 2, 3}) {
    const istr name = utf8toistr(names[gone]);
    const Closed closed(content, name, u"Team of " + name);
    EXPECT_FALSE(closed.Has(name));
    // Those above the gap stay and those below come up by one row, whether they have a ground or
    // not.
    for (int i = 0; i < 5; ++i)
      EXPECT_TRUE(i == gone || closed.Way(utf8toistr(names[i])) == (i < gone ? 0 : 19)) << names[i];
  }
}

TEST(CloseUp, AnEntryGoesWithItsPriceAndTheRuleThatMostHave) {
  std::string content = "BT /F 10 Tf ", rules;
  // The rules stand 6 below their items, at 694, 674, 654 and 634. The last is 2 thick and closes
  // the list, the others are 0.5.
  for (int i = 0; i < 4; ++i) {
    content += at(50, 700 - 20 * i, "Item" + std::to_string(i)) + at(400, 700 - 20 * i, std::to_string(i) + "5.00");
    rules += "50 " + std::to_string(694 - 20 * i) + " 380 " + (i == 3 ? "2" : "0.5") + " re f ";
  }
  const Closed page(content + at(50, 615, "Total") + at(400, 615, "90.00") + "ET " + rules, u"Item3", u"35.00");
  EXPECT_FALSE(page.Has(u"35.00"));
  EXPECT_EQ(page.Way(u"Total"), 20);
  // The thick rule has moved up from 634 to 654, where the thin one of "Item2" was. lround makes 1
  // of the 0.5 of the others.
  EXPECT_EQ(page.GetHeights(), (std::map<std::pair<long, long>, long>{{{50, 694}, 1}, {{50, 674}, 1}, {{50, 654}, 2}}));
}

TEST(CloseUp, ADishGoesWithItsPriceBesideAnotherTable) {
  std::string content = "BT /F 10 Tf ", lines = "320 715 m 540 715 l S ";
  // The dishes at 55 and the table that begins at 320 have their rows at the same heights, so
  // height alone doesn't tell what belongs to an entry. Only the table has lines around its cells.
  for (int row = 0; row < 5; ++row) {
    const std::string number = std::to_string(row), below = std::to_string(695 - 20 * row);
    content += at(55, 700 - 20 * row, "Soup" + number + " of the day") + at(255, 700 - 20 * row, number + "5.00") +
               at(325, 700 - 20 * row, "Fish" + number) + at(485, 700 - 20 * row, "Hull" + number);
    lines += "320 " + below + " m 540 " + below + " l S ";
  }
  for (const char* x : {"320", "480", "540"}) lines += std::string(x) + " 615 m " + x + " 715 l S ";
  const Closed page(content + "ET " + lines, u"Soup1", u"15.00");
  EXPECT_FALSE(page.Has(u"15.00"));
  EXPECT_EQ(page.Way(u"Soup2"), 20);
  // The row of the table beside the deleted dish has to stay whole.
  EXPECT_EQ(page.Way(u"Fish2"), 0);
}

TEST(CloseUp, AListBesideKeepsItsBulletsAndFigures) {
  std::string content = "BT /F 10 Tf ", bullets;
  // Both lists have their lines at the same heights, 15 apart, and a bullet 10 points left of
  // each. Only the left one loses an entry.
  for (int row = 0; row < 4; ++row) {
    const int y = 700 - 15 * row;
    content += at(60, y, "Left" + std::to_string(row) + " of the lists") + at(330, y, std::to_string(row) + "5 kg");
    for (const int x : {50, 320}) bullets += std::to_string(x) + " " + std::to_string(y + 2) + " 3 3 re f ";
  }
  const Closed page(bullets + content + "ET", u"Left1", u"lists");
  EXPECT_EQ(page.Way(u"Left2"), 15);
  EXPECT_TRUE(page.Has(u"15 kg"));
  // All four bullets at 320 are still in place. Of those at 50 three are left, the lowest having
  // come up from 657 to 672.
  std::map<std::pair<long, long>, long> wanted;
  for (const int y : {702, 687, 672, 657}) wanted[{320, y}] = 3;
  for (const int y : {702, 687, 672}) wanted[{50, y}] = 3;
  EXPECT_EQ(page.GetHeights(), wanted);
}

TEST(CloseUp, ANumberBesideAListStaysWhereTheLinesAboveItSayMore) {
  // 655 is one step of 15 below the last skill at 670, so the numbers look like the end of the
  // same row.
  std::string content = "BT /F 10 Tf " + at(50, 655, "Skill3") + at(330, 655, "555 0102") + at(450, 655, "555 0107");
  for (int row = 0; row < 3; ++row) {
    content += at(50, 700 - 15 * row, "Skill" + std::to_string(row));
    for (const int x : {330, 450}) content += at(x, 700 - 15 * row, "Teacher in Hull");
  }
  // Just the one word goes, which is why it is both the beginning and the end.
  const Closed page(content + "ET", u"Skill3", u"Skill3");
  for (const istrview stays : {u"555 0102", u"555 0107"}) EXPECT_TRUE(page.Has(stays)) << istrtoUTF8(stays);
}

TEST(CloseUp, ABoxEndsHigherWhenItsLastEntryGoes) {
  std::string content = "0.8 g 40 600 200 120 re f 0 g BT /F 10 Tf ", rules;
  // The items go down from 700 to 620, each with a rule 7 below it. The box is from 600 to 720.
  for (int row = 0; row < 5; ++row) {
    content += at(50, 700 - 20 * row, "Item" + std::to_string(row) + " to buy");
    rules += "50 " + std::to_string(693 - 20 * row) + " 180 1 re f ";
  }
  const Closed page(content + at(50, 570, "Below it") + "ET " + rules, u"Item4", u"buy");
  EXPECT_EQ(page.Way(u"Below it"), 20);
  // Its top stays at 720 while its foot rises by one row, from 600 to 620.
  EXPECT_EQ(page.GetHeights().at({40, 620}), 100);
}

// Whatever the other column has at their heights.
TEST(CloseUp, AnswersGoWithBoxesThatTheirFontDoesntName) {
  std::string content = "BT /F 10 Tf ";
  // The box is the letter "a" in the font G, at 45, left of its answer.
  for (int row = 0; row < 8; ++row)
    content += at(60, 700 - 18 * row, "Left" + std::to_string(row) + " is an answer that somebody may tick") +
               "/G 10 Tf " + at(45, 700 - 18 * row, "a") + "/F 10 Tf ";
  // 14 apart from 703, against 18 apart from 700 on the left: no line has the height of one in the
  // other column.
  for (int row = 0; row < 8; ++row)
    content += at(330, 703 - 14 * row, "Right" + std::to_string(row) + " is a line of text that goes on and");
  // G gives code 97 the glyph name uni0084. That is a control character, so the name says nothing
  // of a box.
  PdfBuilder pdf = PdfBuilder::Page(content + "ET",
                                    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/G<</Type/Font/Subtype/"
                                    "Type1/BaseFont/Helvetica/Encoding<</Differences[97/uni0084]>>>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  ASSERT_EQ(closeUp(edited, u"Left3", u"tick"), 0);
  // The row has come up from 574 to 592, and its lower edge is 3 below that. On the right nothing
  // has moved: 605 less 3.
  EXPECT_EQ(placeOf(edited.page(), u"Left7"), "60 589");
  EXPECT_EQ(placeOf(edited.page(), u"Right7"), "330 602");
  std::set<long> boxes;
  const DKGroup* root = dkPageGetContent(edited.page())->root;
  // The boxes are found in the content by their left edge, as they have no readable letter to
  // search for.
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Text && vnkIsNear(each->bbox.left, 45))
      boxes.insert(std::lround(static_cast<const DKText*>(each)->matrix.f));
  // Seven of eight are left, 18 apart without a gap, so the box of the fourth answer went with it
  // and those below came up.
  EXPECT_EQ(boxes, (std::set<long>{592, 610, 628, 646, 664, 682, 700}));
}

TEST(CloseUp, PricesAtTheFeetOfCardsStayThere) {
  // Two cards from 560 to 720. The left one has three lines and the right one four, with a price
  // at 570 in each.
  std::string content = "1 w 50 560 150 160 re S 230 560 150 160 re S BT /F 10 Tf ";
  for (const int x : {60, 240})
    for (int row = 0; row < (x == 60 ? 3 : 4); ++row)
      content += at(x, 700 - 15 * row, (x == 60 ? "Left" : "Right") + std::to_string(row) + " is in it");
  const Closed page(content + at(60, 570, "Price 49") + at(240, 570, "Price 89") + "ET", u"Left0", u"in it");
  // Only the lines in the middle of the left card close up. Its price keeps its place at the foot,
  // level with that of the other card.
  EXPECT_EQ(page.Way(u"Left1"), 15);
  for (const istrview stays : {u"Price 49", u"Price 89", u"Right1"}) EXPECT_EQ(page.Way(stays), 0) << istrtoUTF8(stays);
}

TEST(CloseUp, ARuleOfDotsGoesAsOne) {
  std::string content = "BT /F 10 Tf ";
  for (int row = 0; row < 4; ++row) content += at(50, 700 - 20 * row, "Item" + std::to_string(row) + " to buy");
  content += "ET ";
  // Fifty dots of 1 by 1, 2 points apart, make up the rule below each item: 200 drawings in all.
  for (int row = 0; row < 4; ++row)
    for (int x = 50; x < 150; x += 2)
      content += std::to_string(x) + " " + std::to_string(693 - 20 * row) + " 1 1 re f ";
  const EditedPage edited(letterPage(content));
  DKTLSelection item = placeBehind(edited.page(), u"Item1 to buy");
  // "Item1 to buy" has 12 characters, so the selection now covers the whole line.
  item.first -= 12;
  EXPECT_TRUE(vnkSelectionHasSign(item));
  const Closed page(content, u"Item1", u"buy");
  EXPECT_EQ(page.Way(u"Item2"), 20);
  std::set<long> rules;
  for (const auto& [place, height] : page.GetHeights()) rules.insert(place.second);
  // The rules below the gap came up by 20: 653 was at 633.
  EXPECT_EQ(rules, (std::set<long>{693, 673, 653}));
  // Three rules of fifty dots. No single dot may be left behind or go missing.
  EXPECT_EQ(page.GetHeights().size(), 150);
}

// A title of both stands alone above the left one, at no height of the sums.
TEST(CloseUp, AddressesBelowSumsStayLevel) {
  std::string content = "BT /F 10 Tf ";
  // The sums are at 700, 682 and 664, in columns at 250 and 420. Nothing of them stands above the
  // address at 50, but the other one, at 250, is right below them.
  for (int row = 0; row < 3; ++row)
    content += at(250, 700 - 18 * row, "Sum" + std::to_string(row) + " to pay") + at(420, 700 - 18 * row, "12.50");
  content += at(50, 630, "About our customer");
  for (int row = 0; row < 4; ++row)
    content += at(50, 610 - 13 * row, "Home" + std::to_string(row) + " of Ann") +
               at(250, 610 - 13 * row, "Work" + std::to_string(row) + " of Ann");
  const Closed page(content + "ET", u"Sum1", u"12.50");
  // Had only the column below the sums come up, the two addresses would be 18 apart in height.
  for (const istrview words : {u"Sum2", u"About", u"Home0", u"Home3", u"Work0", u"Work3"})
    EXPECT_EQ(page.Way(words), 18) << istrtoUTF8(words);
}

// Who marks it by three clicks has the text behind its number, which is drawn with that.
TEST(CloseUp, TheTextOfAnItemIsMarkedWithoutItsNumber) {
  // The backslash is for the PDF, where a bracket alone would end the string.
  std::string content = "BT /F 10 Tf ";
  for (int i = 1; i < 4; ++i)
    content += at(50, 700 - 20 * i, std::to_string(i) + "\\) you need thing" + std::to_string(i));
  const EditedPage edited(letterPage(content + "ET"));
  DKTLSelection item = placeBehind(edited.page(), u"you need thing2");
  // 15 is the length of "you need thing2", so "2) " in front of it stays outside the selection.
  item.first -= 15;
  EXPECT_TRUE(vnkSelectionHasSign(item)) << "the next one is the second then";
}

// Without lines between them it is the number of an item, which goes with it.
TEST(CloseUp, ACellIsEmptiedAndItsRowKeepsItsNumber) {
  // The numbers are at 60 and the names at 80, with a line at 75 between them. The grid goes from
  // 50 to 250 and from 600 to 700, in rows of 20.
  std::string texts = "BT /F 10 Tf ", lines;
  for (int row = 0; row < 5; ++row) {
    const std::string number = std::to_string(row + 1);
    texts += at(60, 687 - 20 * row, number + ".") + at(80, 687 - 20 * row, "name" + number) +
             at(180, 687 - 20 * row, " ");  // as programs fill empty cells
  }
  for (int row = 0; row < 6; ++row) lines += "50 " + std::to_string(700 - 20 * row) + " 200 .5 re f ";
  for (const int x : {50, 75, 170, 250}) lines += std::to_string(x) + " 600 .5 100 re f ";
  // The name alone leaves an empty cell in a row that stays. From "3." on the whole row is taken,
  // and the next one comes up by 20.
  for (const auto& [first, isRow] : {std::pair(u"name3", false), {u"3.", true}}) {
    const Closed page(texts + "ET " + lines, first, u"name3");
    EXPECT_EQ(page.Way(u"name4"), isRow ? 20 : 0);
    EXPECT_EQ(page.Way(u"name2"), 0);
  }
  const EditedPage edited(letterPage(texts + "ET " + lines));
  DKTLSelection name = placeBehind(edited.page(), u"name3");
  // Covers the five characters of "name3". In a grid this is just what a cell holds, so no sign
  // belongs to it.
  name.first -= 5;
  EXPECT_FALSE(vnkSelectionHasSign(name));
}

TEST(CloseUp, SelectedItemsGoWithTheirDrawnBullets) {
  std::string content = "BT /F 10 Tf ", bullets;
  // The lists share their heights, but only the right one has drawn bullets, at 320.
  for (int i = 0; i < 3; ++i) {
    const std::string number = std::to_string(i);
    content += at(60, 700 - 30 * i, "Left" + number + " of all") + at(330, 700 - 30 * i, "Right" + number + " of all");
    bullets += "320 " + std::to_string(702 - 30 * i) + " 3 3 re f ";
  }
  // The whole line counts as an item with its bullet; a part of it is only words.
  for (const auto& [word, goes] : {std::pair(u"Right1 of all", true), {u"Right1", false}}) {
    const EditedPage edited(letterPage(content + "ET " + bullets));
    DKTLSelection selection = placeBehind(edited.page(), word);
    // The place is behind the word, so going back by its length selects it.
    selection.first -= static_cast<std::uint32_t>(istrview(word).size());
    ASSERT_EQ(vnkSelectionHasSign(selection), goes) << istrtoUTF8(word);
    if (!goes) continue;
    ASSERT_EQ(vnkSelectionTakeOut(selection), 0);
    EXPECT_EQ(vnkPageFindDrawn(edited.page()).size(), 2);
    // Baselines less 3: "Right2" came up from 640 to 670, and "Left2" in the other list is still
    // at 640.
    EXPECT_EQ(placeOf(edited.page(), u"Right2"), "330 667");
    EXPECT_EQ(placeOf(edited.page(), u"Left2"), "60 637");
  }
}

TEST(CloseUp, TheLastRowLeavesTheWhiteBelowItsTable) {
  std::string content = "BT /F 10 Tf ", rules;
  for (int row = 0; row < 4; ++row) {
    // Both columns go on in the note below, at 60 and 300, so only the wider gap of 40 tells it
    // from a fifth row.
    content += at(60, 700 - 20 * row, "Day" + std::to_string(row)) + at(300, 700 - 20 * row, "open from nine");
    rules += "50 " + std::to_string(693 - 20 * row) + " 380 1 re f ";
  }
  const Closed page(content + at(60, 600, "Note") + at(300, 600, "bring a hat") + "ET " + rules, u"Day3", u"nine");
  // The height of one row. Coming up by 40 would put the note where the last row was and close the
  // white below the table.
  EXPECT_EQ(page.Way(u"Note"), 20);
}

TEST(CloseUp, ALineOfAProgramStaysAsAnEmptyOne) {
  std::string content = "BT /F 10 Tf ";
  // Each line goes down by 12 before it is written, so the first is at 700, the second at 688 and
  // the third at 676.
  int y = 712;
  for (const char* line :
       {"int main\\(\\) {", "  int sum = 0;", "  while \\(read\\(&next\\)\\) sum += next;", "  return sum;", "}"})
    content += at(60, y -= 12, line);
  PdfBuilder pdf = PdfBuilder::Page(content + "ET", "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  ASSERT_EQ(closeUp(edited, u"int sum", u"0;"), 0);
  // An empty place means that the words are no longer found.
  EXPECT_EQ(placeOf(edited.page(), u"sum = 0"), "");
  // The left edge and its space are cut off, as only the height matters. 673 is still 3 below the
  // baseline of 676: the lines haven't closed up, and the deleted one leaves its place empty.
  EXPECT_EQ(placeOf(edited.page(), u"while").substr(3), "673");
}
