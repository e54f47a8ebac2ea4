// Songs and other texts with their translation beside them, as exports read them.
#include <gtest/gtest.h>

#include "tests/corvan2/readcontents.h"

namespace {

// Lines below each other from a place on.
std::string linesAt(int left, int top, const std::vector<std::string>& lines) {
  // Tm sets the place outright, so a call doesn't depend on where the one before ended. T* needs a
  // TL from the caller, which songAt() sets behind its title.
  std::string text = "1 0 0 1 " + std::to_string(left) + " " + std::to_string(top) + " Tm ";
  for (const std::string& line : lines) text += "(" + line + ") Tj T* ";
  return text;
}

std::string songAt(int top) {
  // The first verse has its lines at top - 16, - 26 and - 36. The second begins at - 54, 18 points
  // on instead of 10, and this gap parts the verses on both sides.
  return "/F 12 Tf " + linesAt(20, top, {"A Song"}) + "/F 8 Tf 10 TL " +
         linesAt(20, top - 16,
                 {"Wie ist der Abend heut so still,", "und auf dem See liegt nun kein", "Boot, er ist leer."}) +
         linesAt(20, top - 54, {"Der Wald und auch die Nacht", "sind nicht mehr weit."}) +
         linesAt(160, top - 16, {"I go and I sing as I will", "of all that I see on the way", "and for it."}) +
         linesAt(160, top - 54, {"The wood is by the lake", "and the night is not far."});
}

std::string cellsOf(const DItem& item) {
  // An item gives its first twelve letters and "/", a cell ends with "|" and a row with a line
  // end. A verse torn in two would show as a second "/" in its cell.
  std::string text;
  for (const auto& row : std::get<VNKTable>(item.what).rows) {
    for (const VNKTableCell& cell : row) {
      for (const DItem& each : cell.items) text += istrtoUTF8(textOf(each).substr(0, 12)) + "/";
      text += "|";
    }
    text += "\n";
  }
  return text;
}

}  // namespace

TEST(ParallelTexts, SongsStandBesideTheirTranslationVerseByVerse) {
  const VNKContent content = readPages({"BT " + songAt(180) + songAt(90) + "ET"});
  // A title and a table for each song, so the tables are at 1 and 3.
  ASSERT_EQ(content.items.size(), 4U);
  for (const std::size_t i : {std::size_t{1}, std::size_t{3}}) {
    ASSERT_TRUE(std::holds_alternative<VNKTable>(content.items[i].what));
    EXPECT_TRUE(std::get<VNKTable>(content.items[i].what).placed);
    EXPECT_EQ(cellsOf(content.items[i]), "Wie ist der /|I go and I s/|\nDer Wald und/|The wood is /|\n");
    EXPECT_EQ(content.items[i].column.count, 1);
  }
}

// A sentence of the English goes on behind the first page, whose next one begins with German.
TEST(ParallelTexts, NoTranslationGoesOnInTheTextOfTheNextPage) {
  const std::string first =
      "BT /F 8 Tf 10 TL " +
      linesAt(
          20, 50,
          {"Wie ist der Abend heut so still,", "und auf dem See liegt nun kein", "Boot, er ist leer. Der Wald und"}) +
      linesAt(160, 50, {"I go and I sing as I will", "of all that I see on the way", "and for it. The wood and the"}) +
      "ET";
  const std::string second = "BT /F 8 Tf 10 TL " +
                             linesAt(20, 180, {"auch die Nacht sind nicht mehr", "weit von dem Haus und der Stadt."}) +
                             linesAt(160, 180, {"night are not far from the house", "and the town."}) + "ET";
  const VNKContent content = readPages({first, second});
  ASSERT_FALSE(content.items.empty());
  ASSERT_TRUE(std::holds_alternative<VNKTable>(content.items.back().what));
  // The English breaks off at "The wood and the" and goes on with "night are not far", but the
  // German column comes first on the next page. Its table has to stay whole, each side beginning
  // with its own words.
  EXPECT_EQ(cellsOf(content.items.back()), "auch die Nac/|night are no/|\n");
}
