// Numbered lists and clauses that go on in another text.
#include "corvan2/doc/replace/deletetext.h"
#include "dkd/edit/dkclauses.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Writes the items first to end, both included, 6 points apart, for use between BT and ET. The
// letter comes from the number an item has at first: 1 is "Bnother", 2 is "Cnother". So a test can
// still tell which item it sees when the numbers have changed.
std::string items(int x, int y, int first, int end) {
  std::string content;
  for (int i = first; i <= end; ++i, y -= 6)
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + std::to_string(i) +
               ".) Tj 8 0 Td (" + static_cast<char>('A' + i) + "nother thing is to be done.) Tj ";
  return content;
}

std::string textOf(DKPage* page) {
  return istrtoUTF8(vnkPageGetText(page).text);
}

}  // namespace

TEST(ListBehind, CountsOnOverThePageUnlessAnotherListBegins) {
  const std::string first = "BT /F 5 Tf " + column(10, 90, 0, 6) + items(12, 48, 1, 2) + "ET";
  for (const int number : {3, 6}) {  // the second one goes on with another list
    // The first page ends with item 2. A second page that begins with 3 goes on with that list,
    // and one that begins with 6 doesn't.
    const EditedPage edited(
        pages(first, "BT /F 5 Tf " + items(12, 90, number, number + 1) + column(10, 70, 12, 6) + "ET"));
    Typed typed(edited, u"Bnother thing is to be done.");
    typed.Type(u"\nNew");
    // The new item becomes 2 and "Cnother" 3, so a list that goes on begins with 4 on the second
    // page. The other one keeps its 6.
    const int now = number == 3 ? 4 : number;
    EXPECT_NE(textOf(edited.page()).find("3. Cnother"), std::string::npos) << textOf(edited.page());
    EXPECT_EQ(textOf(edited.page(1)).substr(0, 2), std::to_string(now) + ".") << textOf(edited.page(1));
    EXPECT_NE(textOf(edited.page(1)).find(std::to_string(now + 1) + ". "), std::string::npos);
    typed.Delete(5);
    EXPECT_EQ(textOf(edited.page(1)).substr(0, 2), std::to_string(number) + ".");
  }
}

// As the headings of minutes do, between which the decisions stand in boxes.
TEST(ListBehind, CountsOnPastTextsWithASingleItem) {
  // A path can't be drawn within a text object, so each box ends the text and begins it again,
  // with its font. The "%d" is only a mark that boxAt replaces.
  const std::string box = " ET 10 %d 80 8 re f BT /F 5 Tf ";
  const auto boxAt = [&box](const char* y) { return std::string(box).replace(box.find("%d"), 2, y); };
  const EditedPage edited(pages("BT /F 5 Tf " + items(12, 90, 1, 2) + boxAt("68") + items(12, 58, 3, 3) + boxAt("42") +
                                    items(12, 32, 4, 6) + "ET",
                                "BT /F 5 Tf " + column(10, 90, 0, 6) + "ET"));
  // Deletes from the first place of one text to the end of the other. The page is read anew each
  // time, for the numbers and places differ after each deletion.
  const auto take = [&edited](istrview from, istrview to) {
    const DKPageText text = vnkPageGetText(edited.page());
    const std::size_t first = text.text.find(from), end = text.text.find(to) + to.size();
    return vnkPageDeleteText(edited.page(), text, {first, end - first});
  };
  // The first item of a text goes with its number, and the next one gets that.
  ASSERT_EQ(take(u"4.", u"Enother thing is to be done."), 0);
  EXPECT_NE(textOf(edited.page()).find("4. Fnother"), std::string::npos) << textOf(edited.page());
  // The boxes part the list into 1 to 2, 3 alone, and 4 to 6. "Dnother" is alone in its text and
  // must become 2, and the count must go on from it to the text behind: "Fnother" 3, "Gnother" 4.
  ASSERT_EQ(take(u"2.", u"Cnother thing is to be done."), 0);
  for (const char* item : {"1. Bnother", "2. Dnother", "3. Fnother", "4. Gnother"})
    EXPECT_NE(textOf(edited.page()).find(item), std::string::npos) << item << " in " << textOf(edited.page());
}

// Boxes part the points of an agenda, so that each of them is a text by itself.
TEST(ListBehind, HeadingsCountOnWhenTheFirstOfATextGoes) {
  std::string content = "BT /F 10 Tf ";
  const auto line = [&](int y, const std::string& words) {
    content += "1 0 0 1 50 " + std::to_string(y) + " Tm (" + words + ") Tj ";
  };
  const char* const points[] = {"Water", "Waiting list", "Hedge", "Rents", "Party", "Bees"};
  int y = 760;
  for (int i = 0; i < 6; ++i, y -= 70) {
    line(y, std::to_string(i + 1) + ". " + points[i]);
    line(y - 14, "The chair has spoken with two firms that can begin within three weeks, and one of");
    // The number makes the end of each point unique, so that the deletion below can find "other
    // 1.".
    line(y - 28, "them wants less than the other " + std::to_string(i) + ".");
  }
  content += "ET 0.8 g ";
  // No box stands below the second point or the fifth. So "Waiting list" begins a text in which
  // "Hedge" follows, and when it goes, "Hedge" has to take over its number.
  for (const int below : {0, 2, 3, 5}) content += "60 " + std::to_string(712 - 70 * below) + " 400 14 re f ";
  const EditedPage edited(letterPage(content));
  const DKPageText text = vnkPageGetText(edited.page());
  const std::size_t first = text.text.find(u"2."), end = text.text.find(u"other 1.") + 8;
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {first, end - first}), 0);
  const std::string now = textOf(edited.page());
  for (const char* point : {"1. Water", "2. Hedge", "3. Rents", "4. Party", "5. Bees"})
    EXPECT_NE(now.find(point), std::string::npos) << point << " in " << now;
}

// Only the two characters "2." go, and the words stay. The list on the next page still begins with
// 3, unlike when a whole item is deleted.
TEST(ListBehind, StaysAsItIsWhenANumberAboveItIsTakenOut) {
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 6) + items(12, 48, 1, 2) + "ET",
                                "BT /F 5 Tf " + items(12, 90, 3, 4) + column(10, 70, 12, 6) + "ET"));
  const DKPageText text = vnkPageGetText(edited.page());
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {text.text.find(u"2."), 2}), 0);
  EXPECT_EQ(textOf(edited.page()).find("2."), std::string::npos);
  EXPECT_EQ(textOf(edited.page(1)).substr(0, 2), "3.");
}

namespace {

// "6.1" to "6.3" and so on, in lines of their own.
std::string clauses(int y, int first, int end) {
  // As with items, the letter keeps the first number of a clause: 6.1 is "Bnother", 6.4 is
  // "Enother".
  std::string content;
  for (int i = first; i <= end; ++i, y -= 6)
    content += "1 0 0 1 10 " + std::to_string(y) + " Tm (6." + std::to_string(i) + ") Tj 14 0 Td (" +
               static_cast<char>('A' + i) + "nother thing is agreed.) Tj ";
  return content;
}

std::string clausesOf(DKPage* page) {
  const std::string text = textOf(page);
  std::string found;
  // Gives each number with the first letter of its words, such as "6.1B ", so one string shows
  // order and numbers at once. It takes three characters, so the second number must have a single
  // digit, and words must follow it.
  for (std::size_t at = text.find("6."); at != std::string::npos; at = text.find("6.", at + 1))
    found += text.substr(at, 3) + text.substr(text.find_first_not_of(" \t", at + 3), 1) + " ";
  return found;
}

}  // namespace

TEST(ListBehind, ClausesCountOnOverThePage) {
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 6) + clauses(48, 1, 3) + "ET",
                                "BT /F 5 Tf " + clauses(90, 4, 5) + column(10, 70, 12, 6) + "ET"));
  DKTLSelection at = placeBehind(edited.page(), u"Cnother thing is agreed.");
  // Both calls use the same caret, so the second one acts on the clause that the first one began.
  const auto end = [&](DKTLStory&) { return dkTLEndClause(at); };
  ASSERT_EQ(vnkChangeStory(*at.story, end), 0);
  // The new clause is 6.3 and "Dnother" becomes 6.4, so the second page begins with 6.5.
  EXPECT_EQ(clausesOf(edited.page(1)), "6.5E 6.6F ");
  ASSERT_EQ(vnkChangeStory(*at.story, end), 0) << "takes the new one's number away";
  EXPECT_EQ(clausesOf(edited.page()), "6.1B 6.2C 6.3D ");
  EXPECT_EQ(clausesOf(edited.page(1)), "6.4E 6.5F ");
  const DKPageText text = vnkPageGetText(edited.page());
  const std::size_t first = text.text.find(u"6.1"), last = text.text.find(u"6.3");
  // This ends just before "6.3", so "Bnother" and "Cnother" go together with the line that has
  // lost its number.
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {first, last - first}), 0);
  // Clauses may have moved up to the first page by now, so both pages are read as one.
  EXPECT_EQ(clausesOf(edited.page()) + clausesOf(edited.page(1)), "6.1D 6.2E 6.3F ");
  // What has come to the first page goes back as it is now.
  Typed typed(edited, u"Dnother thing is agreed.");
  // The long text drives clauses to the second page again, and they must keep their new numbers
  // rather than get back those they had there.
  typed.Type(kSentence, 4);
  EXPECT_EQ(clausesOf(edited.page()) + clausesOf(edited.page(1)), "6.1D 6.2E 6.3F ");
}

TEST(ListBehind, AClauseThatIsNumberedByHandChangesNoOthers) {
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 6) + clauses(48, 1, 3) + "ET",
                                "BT /F 5 Tf " + clauses(90, 4, 5) + column(10, 70, 12, 6) + "ET"));
  Typed typed(edited, u"6.3");
  typed.Delete(1);
  typed.Type(u"7");
  // The clause above is 6.7 now, but the next page doesn't count on to 6.8. Only clauses that come
  // or go change the others.
  EXPECT_EQ(clausesOf(edited.page(1)), "6.4E 6.5F ");
}
