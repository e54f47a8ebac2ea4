// Cards and labels that will be cut apart keep their places on the sheet.
#include "corvan2/page/sheet/cardsheet.h"
#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/page/markedtext.h"
#include "corvan2/page/readpage.h"

#include "tests/corvan2/flowingpages.h"

namespace {

// Two beside each other, and three rows of them.
std::string cards() {
  // Tm places each card absolutely and T* goes down 6 within it, so the first card has its lines
  // at 90, 84 and 78, and the next one below begins at 60. Six cards of three lines make 18 lines.
  std::string content = "BT /F 5 Tf 6 TL ";
  for (const int top : {90, 60, 30})
    for (const int left : {10, 110})
      content += "1 0 0 1 " + std::to_string(left) + " " + std::to_string(top) +
                 " Tm (Anna Berger) Tj T* (Brewer Street 7) Tj T* (Tel. 555 1234) Tj ";
  return content + "ET";
}

// Each has a name of its own, and the same foot.
std::string badges() {
  std::string content = "BT /F 3 Tf ";
  const char* const names[] = {"Anna Berger", "Tom Wu", "Mary Green", "Eva Moor", "Ben Ash", "Lars Holm"};
  for (int i = 0; i < 6; ++i) {
    // The cards are counted row by row: for i = 3 the left edge is 110 and the top 90 - 30 = 60.
    const std::string left = std::to_string(i % 2 == 0 ? 10 : 110);
    const int top = 90 - 30 * (i / 2);
    // In the first card the name is at 90 and the foot at 76 and 72, while the next name follows
    // at 60. The white inside a card, 14, is thus larger than the 12 between two cards, so
    // distance alone would join a foot to the wrong name.
    content += "1 0 0 1 " + left + " " + std::to_string(top) + " Tm (" + names[i] + ") Tj 1 0 0 1 " + left + " " +
               std::to_string(top - 14) + " Tm (Fair at the Hall) Tj 0 -4 Td (12 June) Tj ";
  }
  return content + "ET";
}

// Places are rounded so that tiny shifts don't count, and sorted so that the order in which lines
// are found or drawn doesn't either. The limit itself is left out: 100 gives the right column of
// these sheets, 0 gives both.
std::vector<std::pair<double, double>> placesBeside(DKPage* page, double left) {
  std::vector<std::pair<double, double>> places;
  for (const VNKLine& line : vnkPageAnalyse(page).lines)
    if (line.left > left) places.push_back({std::round(line.left), std::round(line.base)});
  std::ranges::sort(places);
  return places;
}

}  // namespace

TEST(CardSheet, IsKnownByWhatItSaysAgainAndAgain) {
  const auto isSheet = [](const std::string& content) {
    const EditedPage edited(PdfBuilder::Page(content, kFonts));
    return vnkPageIsCardSheet(vnkPageAnalyse(edited.page()));
  };
  EXPECT_TRUE(isSheet(cards()));
  EXPECT_TRUE(isSheet(badges()));
  EXPECT_FALSE(isSheet("BT /F 5 Tf " + column(10, 90, 0, 13) + column(105, 90, 13, 13) + "ET"));
  // Two lines taking turns, six times, but in one column.
  std::string rows = "BT /F 5 Tf 6 TL 10 90 Td ";
  for (int i = 0; i < 6; ++i) rows += "(Yellow ducks) Tj T* (Blue ducks) Tj T* ";
  EXPECT_FALSE(isSheet(rows + "ET")) << "rows of a list are no cards";
  // The same three lines four times over, again in one column and evenly spaced.
  std::string text = "BT /F 5 Tf 6 TL 10 95 Td ";
  for (int i = 0; i < 4; ++i)
    text += "(Here is some text) Tj T* (that says no more) Tj T* (than it did before.) Tj T* ";
  EXPECT_FALSE(isSheet(text + "ET")) << "nor is text that repeats itself";
}

// They say nothing twice.
TEST(CardSheet, AnAddressLabelGoesAlone) {
  const char* const names[] = {"Adam Beck", "Carla Dunn", "Ewan Frost", "Gina Hall", "Ian Jones", "Kim Lee"};
  const char* const streets[] = {"High Street", "Oak Avenue", "Kirkgate", "The Green", "Park Road", "Station Yard"};
  std::string content = "BT /F 5 Tf 6 TL ";
  // Label i stands in column i % 2 and row i / 2. The one deleted below is number 1, at the top
  // right, and reads "4 Oak Avenue" and "Hull HU1 4HR" under its name.
  for (int i = 0; i < 6; ++i)
    content += "1 0 0 1 " + std::to_string(10 + 100 * (i % 2)) + " " + std::to_string(90 - 30 * (i / 2)) + " Tm (" +
               names[i] + ") Tj T* (" + std::to_string(3 + i) + " " + streets[i] + ") Tj T* (Hull HU" +
               std::to_string(i) + " 4HR) Tj ";
  const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  // The postcode has 7 characters, so end lies just behind the label's last one.
  const std::size_t first = text.text.find(u"Carla"), end = text.text.find(u"HU1 4HR") + 7;
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {first, end - first}), 0);
  const DKPageText now = vnkPageGetMarkedText(edited.page());
  // One character more than the range has gone: what parted the label from its neighbour goes with
  // it.
  EXPECT_EQ(now.text.size() + end - first + 1, text.text.size());
  const auto placeOf = [](const DKPageText& of, istrview words) {
    const Rect& box = of.boxes[of.text.find(words)];
    return std::pair(std::lround(box.left), std::lround(box.bottom));
  };
  // One label to the left of the gap, and both that stood below it in its column. If the sheet
  // were taken for flowing text, those below would move up.
  for (const istrview stays : {u"Adam Beck", u"Gina Hall", u"HU3 4HR", u"Kim Lee"})
    EXPECT_EQ(placeOf(now, stays), placeOf(text, stays)) << istrtoUTF8(stays);
}

TEST(CardSheet, OneCardGrowsByItself) {
  const EditedPage edited(PdfBuilder::Page(cards(), kFonts));
  const auto before = placesBeside(edited.page(), 100);
  // Three cards with three lines each stand at 110.
  ASSERT_EQ(before.size(), 9U);
  Typed typed(edited, u"Brewer Street");
  typed.Type(u" and the long name of another street behind it and one more");
  // The sheet began with 18 lines, so more than that proves that the typed words broke into new
  // ones.
  EXPECT_GT(vnkPageAnalyse(edited.page()).lines.size(), 18U);
  // Only the column beside the changed card is compared, and it must keep both its places and
  // their number.
  EXPECT_EQ(placesBeside(edited.page(), 100), before);
}

// The foot of a card isn't the beginning of the next one, nor is what stands beside it a cell of its row.
TEST(CardSheet, ANameGrowsIntoTheWhiteOfItsCard) {
  const EditedPage edited(PdfBuilder::Page(badges(), kFonts));
  const auto before = placesBeside(edited.page(), 0);
  // This is card 2, at the left of the second row: its name is at 60 and its foot begins at 46.
  Typed typed(edited, u"Mary");
  typed.Type(u" Ann Elizabeth Charlotte Victoria Louise of the Green Hill and of the Moor");
  auto after = placesBeside(edited.page(), 0);
  // The long name breaks once. Its second line must find room in the white above the foot, since
  // all former places, the foot's and those of the cards below included, are looked for next.
  EXPECT_EQ(after.size(), before.size() + 1);
  for (const auto& place : before)
    EXPECT_TRUE(std::ranges::count(after, place) > 0) << place.first << " " << place.second;
}

// Names may be much larger than the foot of the card above them, and what is on many cards looks like rows of a table.
TEST(CardSheet, ALargeNameBeginsItsCard) {
  std::string content = "BT ";
  for (int i = 0; i < 10; ++i) {
    const std::string left = std::to_string(i % 2 == 0 ? 10 : 110);
    // Each line has a Tm of its own, measured down from the card's top, so a change of size
    // doesn't move the lines that follow.
    const auto line = [&](double down, std::string_view text) {
      return "1 0 0 1 " + left + " " + std::to_string(95 - 20 * (i / 2) - down) + " Tm (" + std::string(text) + ") Tj ";
    };
    // The name has size 5 and the rest 1.5. The last line of the first card lies at 95 - 11.6 =
    // 83.4 and the next name at 75, so the white before a name is 8.4, against 5.5 inside the
    // card.
    content += "/F 5 Tf " + line(0, "Mr. X") + "/F 1.5 Tf " + line(2.5, "Teacher") + line(8, "Tel. 555 1234") +
               line(9.8, "Brewer Street 7") + line(11.6, "Newtown");
  }
  const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  const VNKPage read = vnkPageAnalyse(edited.page());
  for (const VNKGalley& galley : read.galleys) {
    EXPECT_FALSE(galley.cell);
    // A name may be the first line of its galley and nowhere else; behind another line it would
    // mean that two cards had been joined. Galleys without a name pass.
    for (const std::uint32_t i : galley.lines)
      EXPECT_TRUE(i == galley.lines.front() || vnkLineText(read, read.lines[i]) != u"Mr. X");
  }
}
