#include "corvan2/doc/content/pricelists.h"

#include "tests/corvan2/readcontents.h"

namespace {

// A name, dots and a price in each line.
std::string listOf(const std::vector<std::string>& prices) {
  std::string page = "BT /F 10 Tf 30 180 Td (Hair and nails) Tj ET ";
  for (std::size_t i = 0; i < prices.size(); ++i) {
    const std::string at = std::to_string(150 - 20 * i);
    page += "BT /F 10 Tf 30 " + at + " Td (Cut, wash and dry) Tj 90 0 Td (..............) Tj 50 0 Td (" + prices[i] +
            ") Tj ET ";
  }
  return page;
}

std::size_t rowsIn(const std::string& page) {
  std::size_t rows = 0;
  for (const DItem& item : readPages({page}).items)
    if (const auto* table = std::get_if<VNKTable>(&item.what)) rows += table->rows.size();
  return rows;
}

}  // namespace

TEST(PriceLists, AreTablesWithAndWithoutCents) {
  EXPECT_EQ(rowsIn(listOf({"$48", "$54", "$65", "$29", "$36"})), 5U);
  EXPECT_EQ(rowsIn(listOf({"$48.00", "$54.00", "$65.00", "$29.00", "$36.00"})), 5U);
}
