// Tables right below each other, and what stands above one.
#include <gtest/gtest.h>

#include "tests/corvan2/tablepages.h"

using namespace tablepages;

namespace {

struct Row {
  double base;
  std::vector<std::pair<double, std::string>> cells;
};

// Cells are written row by row, each at its own x and at the height of its row.
std::string draw(const std::vector<Row>& rows) {
  std::string page;
  for (const Row& row : rows)
    for (const auto& [x, letters] : row.cells) page += text(x, row.base, letters);
  return page;
}

}  // namespace

// The first one has lines all around its cells, the second one other columns, and a title of its own.
TEST(TablesBelowEachOther, ATitleAndNewNamesBeginAnotherOne) {
  // Six columns stand at heights 134 to 93, a title at 73, and four columns from 61 down. The last
  // two rows have no remark, so a row may have fewer cells than its table has columns.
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
  // Five lines and seven uprights close the first table around four rows and six columns. The
  // second one gets no uprights, so its columns show by its words alone.
  for (const double y : {145, 130, 116, 103, 89}) page += line(9, y, 373);
  for (const double x : {9, 121, 190, 236, 281, 327, 373}) page += upright(x, 89, 145);
  for (const double y : {57, 44, 31, 19, 6}) page += line(9, y, 373);
  const std::string rows = rowsOf(page);
  // The blank line after the last medicine tells that the table ends there and that the title is
  // no further row of it.
  EXPECT_NE(rows.find("Simvastatin|20 mg|0|0|0|1\n\n"), std::string::npos) << rows;
  EXPECT_NE(rows.find("Value|Result|Normal|Remark\n"), std::string::npos) << rows;
}
