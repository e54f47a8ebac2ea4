/*
 * Draws small pages in PDF operators and checks what reading makes of them: a line chart becomes
 * one picture that takes in its labels and its note, and the frame of a card becomes none. Both
 * are paths of many short lines, so each test limits the other. kindsOf() turns the items, in
 * their order, into a string to compare.
 */
#include "corvan2/doc/content/linecharts.h"

#include "tests/corvan2/readcontents.h"

namespace {

// Below a text. `pieces`: its line was drawn as several.
std::string chart(bool pieces) {
  std::string line = "1 0 0 RG 60 60 m ", words = "BT /F 8 Tf 1 0 0 1 20 180 Tm (What people eat in summer) Tj ";
  // The points go 72 80, 84 100, 96 120, 108 60 and so on to 204 60. With `pieces` each line is
  // stroked at once and the next path starts from the same point, so the page looks alike either
  // way.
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

// Its corners are drawn as many short lines, from one side up and down to the other.
TEST(LineCharts, TheFrameOfACardIsNone) {
  std::string frame = "0 G 30 60 m ", words = "BT /F 8 Tf ";
  // Thirteen lines in all, against the twelve of chart(), so a count of them can't tell the two
  // apart.
  for (int i = 0; i < 6; ++i) frame += std::to_string(30 + i) + " " + std::to_string(145 + i) + " l ";
  for (int i = 0; i < 6; ++i) frame += std::to_string(205 + i) + " " + std::to_string(150 - i) + " l ";
  for (int i = 0; i < 5; ++i) {
    const std::string y = std::to_string(135 - 15 * i);
    words +=
        "1 0 0 1 40 " + y + " Tm (Guests of a house) Tj 1 0 0 1 180 " + y + " Tm (" + std::to_string(12 + i) + ") Tj ";
  }
  EXPECT_EQ(kindsOf(frame + "210 60 l h S " + words + "ET").find("picture"), std::string::npos);
}
