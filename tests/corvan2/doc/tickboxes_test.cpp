// Boxes to tick that are drawn, not written.
#include "tests/corvan2/readcontents.h"

namespace {

std::string readLine(const std::string& drawn) {
  // The words begin at x 30 and 70. Boxes from 18 to 27 and from 58 to 67 thus end 3 points before
  // them.
  VNKContent content = readFile(PdfBuilder::Page("BT /F 10 Tf 30 80 Td (yes) Tj 40 0 Td (no) Tj ET " + drawn,
                                                 "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  std::string all;
  vnkForEachItem(content.items, [&all](DItem& item) {
    if (std::holds_alternative<ParaInfo>(item.what)) all += istrtoUTF8(textOf(item)) + "|";
  });
  return all;
}

}  // namespace

TEST(TickBoxes, StandBeforeTheirWordsWithWhatIsInThem) {
  const std::string first = "18 79 9 9 re S ", second = "58 79 9 9 re S ";
  // An outline alone (S) is an empty box, one that is also filled (B) is a full box, and two
  // diagonals through the outline make a crossed one.
  const struct {
    std::string drawn;
    const char *yes, *no;
  } cases[] = {{first + second, "☐ yes", "☐ no"},
               {first + "58 79 9 9 re B ", "☐ yes", "■ no"},
               {first + second + "18 79 m 27 88 l S 18 88 m 27 79 l S ", "☒ yes", "☐ no"}};
  for (const auto& each : cases) {
    const std::string all = readLine(each.drawn);
    EXPECT_NE(all.find(each.yes), std::string::npos) << all;
    EXPECT_NE(all.find(each.no), std::string::npos) << all;
  }
}

TEST(TickBoxes, AreNeitherCellsForLettersNorWhatAPageIsAdornedWith) {
  // The third box of the first case is the very one that counts as a tick box in the test above.
  // Here it touches a row of others at x 9 and 18. A filled square without an outline gets no sign
  // either, whatever its colour.
  for (const char* drawn :
       {"0 79 9 9 re S 9 79 9 9 re S 18 79 9 9 re S ", "18 79 9 9 re f ", "1 0 0 rg 18 79 9 9 re f "}) {
    const std::string all = readLine(drawn);
    for (const char* sign : {"☐", "☒", "■"}) EXPECT_EQ(all.find(sign), std::string::npos) << drawn << all;
  }
}
