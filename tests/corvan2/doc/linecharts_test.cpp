#include "corvan2/doc/content/linecharts.h"

#include "tests/corvan2/readcontents.h"

namespace {

// Below a text. `pieces`: its line was drawn as several.
std::string chart(bool pieces) {
  std::string line = "1 0 0 RG 60 60 m ", words = "BT /F 8 Tf 1 0 0 1 20 180 Tm (What people eat in summer) Tj ";
  for (int i = 1; i <= 12; ++i) {
    const std::string at = std::to_string(60 + 12 * i) + " " + std::to_string(60 + 20 * (i % 4));
    line += at + (pieces ? " l S " + at + " m " : " l ");
  }
  for (int i = 0; i < 5; ++i) {
    words += "1 0 0 1 " + std::to_string(60 + 30 * i) + " 40 Tm (" + std::to_string(2010 + i) + ") Tj ";
    words += "1 0 0 1 45 " + std::to_string(58 + 16 * i) + " Tm (" + std::to_string(i) + ") Tj ";
  }
  return "0 G 56 50 m 56 140 l S 56 50 m 220 50 l S " + line + "S " + words +
         "1 0 0 1 60 28 Tm (Source: a survey of many households in all parts.) Tj ET";
}

std::string kindsOf(const std::string& page) {
  const VNKContent content = readPages({page});
  std::string found;
  for (const DItem& item : content.items)
    found += std::holds_alternative<PictureInfo>(item.what) ? "picture|" : "text|";
  return found;
}

}  // namespace

TEST(LineCharts, ArePicturesWithTheirFiguresAndNotes) {
  EXPECT_EQ(kindsOf(chart(false)), "text|picture|");
  EXPECT_EQ(kindsOf(chart(true)), "text|picture|") << "some programs draw each piece by itself";
}
