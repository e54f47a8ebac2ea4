// What is typed into a room of a floor plan moves no wall and no other room.
#include "corvan2/page/sheet/floorplan.h"
#include "corvan2/page/readpage.h"

#include "tests/corvan2/flowingpages.h"

namespace {

// The outer walls go from 10 to 190 and from 10 to 90. The wall across at 50 has an opening from
// 40 to 60, and the upright one at 100 comes down from 90 to 60.
constexpr const char* kHouse = "10 10 180 80 re S 10 50 m 40 50 l S 60 50 m 92 50 l S 100 60 m 100 90 l S ";
// kDoor ends at 36 and so leaves an opening up to 60, where the upper part begins; kNoDoor closes
// it.
const std::string kDoor = "100 10 m 100 36 l S ", kNoDoor = "100 10 m 100 60 l S ";

std::string labels() {
  return "BT /F 5 Tf 20 40 Td (Kitchen) Tj 0 -6 Td (12 m) Tj 100 6 Td (Hall) Tj 0 -6 Td (9 m) Tj "
         "-100 46 Td (Bedroom) Tj 100 0 Td (Bath) Tj ET";
}

}  // namespace

TEST(FloorPlan, HasWallsWithDoorsAndNoRunningText) {
  const auto isPlan = [](const std::string& content) {
    const EditedPage edited(PdfBuilder::Page(content, kFonts));
    return vnkPageIsFloorPlan(vnkPageAnalyse(edited.page()));
  };
  EXPECT_TRUE(isPlan(kHouse + kDoor + labels()));
  EXPECT_FALSE(isPlan(kHouse + kNoDoor + labels()));
  EXPECT_FALSE(isPlan(kHouse + kDoor + labels() +
                      " BT /F 5 Tf 15 70 Td (A flat with a view of the river and the old town) Tj ET"));
}

TEST(FloorPlan, OneRoomGrowsByItself) {
  const EditedPage edited(PdfBuilder::Page(kHouse + kDoor + labels(), kFonts));
  // Keyed by text, and rounded to whole points so that tiny shifts don't count.
  const auto places = [&] {
    std::map<istr, std::pair<double, double>> places;
    const VNKPage page = vnkPageAnalyse(edited.page());
    for (const VNKLine& line : page.lines)
      places[vnkLineText(page, line)] = {std::round(line.left), std::round(line.base)};
    return places;
  };
  auto before = places();
  Typed typed(edited, u"Kitchen");
  typed.Type(u"\nand larder");
  auto after = places();
  EXPECT_LT(after[u"12 m"].second, before[u"12 m"].second);
  // These two are expected to differ, as one went down and the other is new; what is left has to
  // be equal in names and places.
  for (const istr& text : {istr(u"12 m"), istr(u"and larder")}) before.erase(text), after.erase(text);
  EXPECT_EQ(after, before);
}
