// Tables right below each other, and what stands above one.
#include <gtest/gtest.h>

#include "tests/corvan2/tablepages.h"

using namespace tablepages;

namespace {

struct Row {
  double base;
  std::vector<std::pair<double, std::string>> cells;
};

std::string draw(const std::vector<Row>& rows) {
  std::string page;
  for (const Row& row : rows)
    for (const auto& [x, letters] : row.cells) page += text(x, row.base, letters);
  return page;
}

}  // namespace

// The first one has lines all around its cells, the second one other columns, and a title of its own.
TEST(TablesBelowEachOther, ATitleAndNewNamesBeginAnotherOne) {
  std::string page =
      draw({{134, {{10, "Medicine"}, {123, "Dose"}, {198, "Morning"}, {248, "Noon"}, {289, "Evening"}, {340, "Night"}}},
            {120, {{10, "Ramipril"}, {123, "5 mg"}, {210, "1"}, {256, "0"}, {301, "0"}, {347, "0"}}},
            {106, {{10, "Metformin"}, {123, "850 mg"}, {210, "1"}, {256, "0"}, {301, "1"}, {347, "0"}}},
            {93, {{10, "Simvastatin"}, {123, "20 mg"}, {210, "0"}, {256, "0"}, {301, "0"}, {347, "1"}}},
            {73, {{9, "Laboratory, 16 March 2026"}}},
            {61, {{10, "Value"}, {123, "Result"}, {191, "Normal"}, {271, "Remark"}}},
            {48, {{10, "HbA1c"}, {123, "7.1 %"}, {191, "below 6.5 %"}, {271, "raised"}}},
            {35, {{10, "LDL cholesterol"}, {123, "3.9 mmol/l"}, {191, "below 3.0 mmol/l"}, {271, "raised"}}},
            {22, {{10, "Creatinine"}, {123, "88 mmol/l"}, {191, "60 to 110 mmol/l"}}},
            {10, {{10, "Potassium"}, {123, "4.2 mmol/l"}, {191, "3.5 to 5.1 mmol/l"}}}});
  for (const double y : {145, 130, 116, 103, 89}) page += line(9, y, 373);
  for (const double x : {9, 121, 190, 236, 281, 327, 373}) page += upright(x, 89, 145);
  for (const double y : {57, 44, 31, 19, 6}) page += line(9, y, 373);
  const std::string rows = rowsOf(page);
  EXPECT_NE(rows.find("Simvastatin|20 mg|0|0|0|1\n\n"), std::string::npos) << rows;
  EXPECT_NE(rows.find("Value|Result|Normal|Remark\n"), std::string::npos) << rows;
}

// Grounds leave the names out, and what stands above them in rows has columns of its own.
TEST(TablesBelowEachOther, NamesOfColumnsGoWithTheRowsBelowThem) {
  std::vector<Row> rows = {
      {180, {{8, "Sent to"}, {204, "Leeds"}, {293, "12"}}},
      {167, {{8, "Paid by"}, {204, "Card"}, {293, "14"}}},
      {153, {{8, "Parcels"}, {204, "Three"}, {293, "16"}}},
      {140, {{8, "Weight"}, {204, "Heavy"}, {293, "18"}}},
      {127, {{8, "Article"}, {65, "Description"}, {266, "Sent"}, {304, "To follow"}, {346, "Checked"}}}};
  std::string grounds;
  const double edges[] = {5, 62, 243, 283, 336, 386};
  for (int row = 0; row < 5; ++row) {
    rows.push_back({113.5 - 13.3 * row, {{8, "AB-1"}, {65, "Seed tray"}, {266, "12"}, {304, "0"}, {346, "no"}}});
    for (int i = 0; i < 5; ++i)
      grounds += (row % 2 ? "0.9 g " : "1 g ") + std::to_string(edges[i]) + " " + std::to_string(109.5 - 13.3 * row) +
                 " " + std::to_string(edges[i + 1] - edges[i]) + " 13.3 re f ";
  }
  const std::string found = rowsOf(grounds + "0 g " + draw(rows) + line(5, 123, 386));
  EXPECT_NE(found.find("Article|Description|Sent|To follow|Checked\nAB-1|Seed tray|12|0|no\n"), std::string::npos)
      << found;
}

// One card has amounts, and its lines stand at the height of those beside it.
TEST(TablesBesideOthers, CardsWithTitlesAreNoTableTogether) {
  const auto pageWith = [](const std::string& amounts) {
    std::string page;
    for (const int x : {10, 140, 270}) page += std::to_string(x) + " 100 120 90 re S ";
    int y = 170;
    for (const char* const row : {"Ship to", "M Etcheverry", "7 Juniper Street", "Boise"})
      page += text(18, y -= 12, row);
    y = 170;
    for (const char* const row : {"Delivery", "UPS Ground", "March 8", "Side door"}) page += text(148, y -= 12, row);
    y = 170;
    for (const char* const row : {"Summary", "Items", "Shipping", "Tax"}) page += text(278, y -= 12, row);
    return page + amounts + text(350, 146, "149.50") + text(350, 134, "7.95") + text(350, 122, "8.97");
  };
  const std::string cards = rowsOf(pageWith(""));
  EXPECT_NE(cards.find("Items|149.50\nShipping|7.95\nTax|8.97"), std::string::npos) << cards;
  EXPECT_EQ(cards.find("Boise"), std::string::npos) << cards;
  const std::string columns = rowsOf(pageWith(text(350, 158, "Amount")));
  EXPECT_NE(columns.find("Boise"), std::string::npos) << "a name for each column: " << columns;
}

// Two days beside each other, with the place below each event.
TEST(TablesBesideOthers, ProgrammesOfTwoDaysAreTwoTables) {
  const char* const events[][4] = {{"9:00", "Welcome", "9:00", "Team games"},
                                   {"10:15", "First aid", "11:00", "Cooking"},
                                   {"14:00", "Guided tour", "15:30", "Farewell"}};
  const auto pageWith = [&](const char* more) {
    std::string page = text(10, 220, "Monday") + text(200, 220, "Tuesday");
    int y = 200;
    for (const auto& [time, name, next, other] : events) {
      page += text(10, y, time) + text(50, y, name) + text(200, y, next) + text(240, y, other) + text(330, y, more);
      page += text(50, y - 10, "Hall") + text(240, y - 10, "Kitchen");
      y -= 30;
    }
    return page + text(10, 60, "Lunch is at noon on both days.");
  };
  EXPECT_EQ(rowsOf(pageWith("")),
            "9:00|Welcome Hall\n10:15|First aid Hall\n14:00|Guided tour Hall\n\n"
            "9:00|Team games Kitchen\n11:00|Cooking Kitchen\n15:30|Farewell Kitchen\n\n");
  EXPECT_EQ(rowsOf(pageWith("4.50")).find("15:30|Farewell Kitchen\n"), std::string::npos) << "that has a price";
}
