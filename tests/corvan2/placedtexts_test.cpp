// Texts that stand beside each other in exports, without lines between them.
#include "tests/corvan2/readcontents.h"

TEST(PlacedTexts, WhatALabelSaysGoesOnUpToTheNextOne) {
  // The labels stand at 170, 134 and 110. With texts every 12 points from 170 down, three lines
  // belong to the first label, two to the second and one to the last.
  const std::string labels = "BT /F 10 Tf 20 170 Td (Writing) Tj 0 -36 Td (Reading) Tj 0 -24 Td (Cinema) Tj ET";
  std::string texts = "BT /F 10 Tf 12 TL 80 170 Td ";
  for (const char* line : {"The first steps.", "Figures for all.", "Books about numbers, and about what they are for.",
                           "Essays.", "Myths of the north.", "Comedies."})
    texts += "(" + std::string(line) + ") Tj T* ";
  // The texts come before the labels in the content, so rows can't be had from the order of
  // drawing.
  const VNKContent content = readPages({texts + "ET " + labels});
  ASSERT_EQ(content.items.size(), 1U);
  const auto* table = std::get_if<VNKTable>(&content.items[0].what);
  ASSERT_TRUE(table);
  ASSERT_EQ(table->rows.size(), 3U);
  for (const auto& [row, count] : {std::pair(0, 3U), {1, 2U}, {2, 1U}})
    EXPECT_EQ(table->rows[static_cast<std::size_t>(row)][1].items.size(), count) << row;
}
