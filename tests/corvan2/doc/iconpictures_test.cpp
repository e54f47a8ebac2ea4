// Signs of icon fonts as browsers write them: drawn by the font itself, with a code that means nothing elsewhere.
#include "tests/corvan2/readcontents.h"

namespace {

// `said`: what the file says of the sign, if anything.
std::string sign(const std::string& said) {
  const std::string shown = "/I 8 Tf <8C> Tj ";
  return said.empty() ? shown : "/Span<</ActualText<FEFF" + said + ">>>BDC " + shown + "EMC ";
}

VNKContent readWith(const std::string& content, const VNKReadOptions& options = {.icons = true}) {
  PdfBuilder pdf = PdfBuilder::Page(
      content,
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/I<</Type/Font/Subtype/Type3/FontBBox[0 0 700 750]"
      "/FontMatrix[.001 0 0 .001 0 0]/FirstChar 140/LastChar 140/Widths[750]/Encoding<</Differences[140/g1]>>"
      "/CharProcs<</g1 5 0 R>>>>>>");
  pdf.AddStream("", "750 0 0 0 700 750 d1 0 0 700 750 re f");
  return readFile(pdf, options);
}

// Pictures are "#".
std::string shownOf(const DItem& item) {
  std::string text;
  for (const TextRun& run : std::get<ParaInfo>(item.what).runs) text += run.picture < 0 ? istrtoUTF8(run.text) : "#";
  return text;
}

}  // namespace

TEST(IconPictures, StandAmongTheLetters) {
  for (const std::string said : {"F095", ""}) {  // a telephone
    const VNKContent content = readWith("BT 10 80 Td /F 10 Tf (Call us: ) Tj " + sign(said) + "/F 10 Tf ( 0117) Tj ET");
    ASSERT_EQ(content.items.size(), 1U) << said;
    EXPECT_EQ(shownOf(content.items[0]), "Call us: # 0117") << said;
    ASSERT_EQ(content.signs.size(), 1U) << said;
    const Rect& box = content.signs[0].box;
    EXPECT_NEAR(box.width(), 6, 0.1) << said;
    EXPECT_TRUE(box.bottom <= 80 && box.top >= 86 && box.height() < 10) << said;
  }
}

TEST(IconPictures, AreBulletsOfLists) {
  std::string text;
  for (const char* y : {"80", "66", "52"})
    text += std::string("BT 10 ") + y + " Td " + sign("F00C") + "/F 10 Tf 14 0 Td (Lawn every week) Tj ET ";
  const VNKContent content = readWith(text);
  ASSERT_EQ(content.items.size(), 3U);
  for (std::size_t i = 0; i < 3; ++i) {
    EXPECT_EQ(shownOf(content.items[i]), "#\tLawn every week");
    const auto& para = std::get<ParaInfo>(content.items[i].what);
    EXPECT_TRUE(para.label.empty());
    ASSERT_EQ(para.runs[0].picture, static_cast<int>(i));
    EXPECT_TRUE(rectHasPoint(content.signs[i].box, {13, 83 - 14 * static_cast<double>(i)}));  // each its own
  }
  // The picture of a slide has them, and its texts begin behind them.
  const VNKContent laid = readWith(text, {.layout = true});
  ASSERT_FALSE(laid.items.empty());
  for (const DItem& item : laid.items) {
    const auto& para = std::get<ParaInfo>(item.what);
    EXPECT_TRUE(para.label.empty());
    EXPECT_EQ(shownOf(item), "Lawn every week");
    EXPECT_NEAR(para.lines[0].start.x + para.lines[0].words[0].left, 24, 0.1);
  }
}

// Text files and spreadsheets have no pictures: there the sign itself says more than nothing.
TEST(IconPictures, StayLettersForOthers) {
  const VNKContent content = readWith("BT 10 80 Td /F 10 Tf (Call ) Tj " + sign("F095") + "/F 10 Tf ( 0117) Tj ET", {});
  ASSERT_EQ(content.items.size(), 1U);
  EXPECT_EQ(shownOf(content.items[0]), "Call \uF095 0117");
  EXPECT_TRUE(content.signs.empty());
}
