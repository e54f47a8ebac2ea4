// Listed programs go on from page to page.
#include "tests/corvan2/flowingpages.h"

TEST(ProgramFlow, LinesThatGoToTheNextPageStandAsFarFromTheRestAsFromEachOther) {
  constexpr char kBoth[] =
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/T<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>";
  // Draws `count` lines from the height `top` down in steps of 5, numbered from `first`. The
  // letters between the braces change with the number: 210 % 26 is 2, which gives "ccccccccc".
  const auto program = [](int top, int first, int count) {
    std::string content = "/T 4 Tf 5 TL 1 0 0 1 10 " + std::to_string(top) + " Tm ";
    for (int i = first; i < first + count; ++i)
      content += "(  begin" + std::to_string(i) + "{" + std::string(9, static_cast<char>('a' + i % 26)) + "}%) Tj T* ";
    return content;
  };
  PdfBuilder pdf = PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 6) + program(51, 210, 8) + "ET", kBoth);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 110 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + std::string(kBoth) + ">>>>");
  pdf.AddStream("", "BT " + program(90, 218, 4) + "/F 5 Tf " + column(10, 61, 6, 3) + program(40, 222, 3) + "ET");
  const EditedPage edited(pdf);
  Typed(edited, u"101 goes").Type(kSentence, 2);
  const auto heightOf = [&](istrview word) {
    const std::string place = placeOf(edited.page(1), word);
    return place.empty() ? 0 : std::stoi(place.substr(place.find(' ')));
  };
  ASSERT_GT(heightOf(u"begin217"), 0);
  EXPECT_EQ(heightOf(u"begin217") - heightOf(u"begin218"), 5);
}
