// Numbered clauses and steps beside tables whose rows have numbers.
#include <gtest/gtest.h>

#include "tests/corvan2/tablepages.h"

using namespace tablepages;

namespace {

using Clauses = std::vector<std::pair<std::string, std::vector<std::string>>>;  // numbers with their lines

// Headings and clauses are short, and only 4.2 has a second line, so a number beside each of them
// looks much like the first cell of a row.
const Clauses kKeys = {{"4", {"Keys"}},
                       {"4.1", {"Each club gets two keys."}},
                       {"4.2", {"Lost keys must be reported at", "once. The club pays for them."}},
                       {"4.3", {"Keys must not be copied."}},
                       {"5", {"Costs"}},
                       {"5.1", {"The fee is 14 pounds an hour."}},
                       {"5.2", {"Schools pay half of it."}}};
const Clauses kFire = {{"6", {"Fire"}},
                       {"6.1", {"Doors to the stairs stay closed."}},
                       {"6.2", {"No candles are allowed here."}},
                       {"7", {"Noise"}},
                       {"7.1", {"After 9 pm windows stay closed,", "and music ends at half past."}},
                       {"7.2", {"Cars are parked behind the hall."}}};

// The number goes to the left edge, the words 28 to its right and a value, if the clause has one,
// 180 to its right. Number and value are drawn before y changes, so they share the baseline of the
// clause's first line.
std::string draw(const Clauses& clauses, double left, const std::vector<std::string>& values = {}) {
  std::string page;
  double y = 250;
  for (std::size_t i = 0; i < clauses.size(); ++i) {
    page += text(left, y, clauses[i].first);
    if (i < values.size()) page += figure(left + 180, y, values[i]);
    // Draws at the present y and then goes down 10. With the 4 added after each clause, kKeys has
    // its baselines at 250, 236, 222 and 212 for both lines of 4.2, and 198 for 4.3.
    for (const std::string& line : clauses[i].second) page += text(left + 28, std::exchange(y, y - 10), line);
    y -= 4;
  }
  return page;
}

std::size_t countTexts(const std::string& content) {
  const EditedPage edited(pageOf(content));
  return vnkPageAnalyse(edited.page()).galleys.size();
}

}  // namespace

TEST(ClauseLists, ShortClausesAreNoRows) {
  // An empty string means that no table was found. The clauses must also stay together as one
  // galley.
  EXPECT_EQ(rowsOf(draw(kKeys, 20)), "");
  EXPECT_EQ(countTexts(draw(kKeys, 20)), 1u);
}

TEST(ClauseLists, NumbersBeforeValuesCountRows) {
  // One price for each of the seven clauses. Clause 4.3 is the fourth and so gets 120.00; the
  // third column is what makes rows of the same numbers and words.
  const std::vector<std::string> prices = {"12.00", "14.50", "9.95", "120.00", "3.20", "7.50", "18.00"};
  const std::string rows = rowsOf(draw(kKeys, 20, prices));
  EXPECT_NE(rows.find("Keys must not be copied.|120.00\n"), std::string::npos) << rows;
}

// The lines of an item that has a list of its own look like two rows.
TEST(ClauseLists, ItemsWithListsOfTheirOwnAreNoRows) {
  // The place is that of the words; an empty number marks a line that goes on with the item above.
  struct Line {
    double x;
    const char *number, *words;
  };
  constexpr Line kLines[] = {
      {41, "1.", "Minutes of the last meeting. The minutes of 1 April were approved and signed."},
      {41, "2.", "Playground. The inspector found two broken swings. Mr Okafor has asked three firms for a"},
      {41, "", "price; the cheapest offer is 640. The council agreed to order the repair."},
      {41, "3.", "Footpath 14. The stile at Mill Lane has been replaced by a gate. Ms Nair will thank the"},
      {41, "", "volunteers."},
      {41, "4.", "Planning."},
      {67, "-", "extension at Rose Cottage, no objection."},
      {67, "-", "five houses behind the church: the council objects because of the narrow"},
      {67, "", "road and the risk of floods."},
      {67, "-", "new roof of the garage at 8 High Street: no objection."},
      {41, "5.", "Finance. The balance on 30 April was 18,402.17. Payments of 1,215.60 were approved."},
      {41, "6.", "Any other business. Mr Whitcombe asked for a bin at the bus stop. The clerk will ask the"},
      {41, "", "district council."}};
  std::string page;
  double y = 250;
  for (const Line& line : kLines) {
    // Dashes stand 10 before their words and numbers 11, so the inner list has its dashes at 57
    // and the outer one its numbers at 30.
    if (*line.number) page += text(line.x - (*line.number == '-' ? 10 : 11), y, line.number);
    // Lines follow each other by 10.6 whether an item ends or not, so only numbers and indents
    // tell the items apart.
    page += text(line.x, std::exchange(y, y - 10.6), line.words);
  }
  EXPECT_EQ(rowsOf(page), "");
}
