// Formats that show nothing side by side have what stands so one after the other.
#include "tests/corvan2/readcontents.h"

namespace {

// Sets its font in a text object of its own, so the pieces do not depend on each other and may be
// put in any order.
std::string put(double x, double y, const std::string& letters) {
  return "BT /F 8 Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" + letters + ") Tj ET ";
}

// Paragraphs end with "|", the cells of a row are parted by "/".
std::string textOf(const std::vector<DItem>& items) {
  // Calls itself for the cells, so a cell with several paragraphs keeps the "|" between them and
  // loses only the last one. An empty cell is asked for first, as its size less one would wrap
  // around.
  std::string text;
  for (const DItem& item : items) {
    if (std::holds_alternative<ParaInfo>(item.what)) text += istrtoUTF8(textOf(item)) + "|";
    const auto* table = std::get_if<VNKTable>(&item.what);
    for (std::size_t i = 0; table && i < table->rows.size(); ++i) {
      for (const VNKTableCell& cell : table->rows[i]) {
        const std::string own = textOf(cell.items);
        text += own.substr(0, own.empty() ? 0 : own.size() - 1) + "/";
      }
      // The "/" behind the last cell becomes the end of the row: two cells give "Net/20.00|".
      text.back() = '|';
    }
  }
  return text;
}

std::string readInTurn(const std::string& content, bool inTurn = true) {
  return textOf(readPages({content}, {.pictures = false, .inTurn = inTurn}).items);
}

}  // namespace

// The jobs have their years beside them, as the rows of a table.
TEST(InTurn, APartBehindAnUprightLineIsReadAfterTheOthers) {
  // "Work" and "Call me" stand at the same height, so reading by rows would mix the two parts. The
  // upright line at 170 is what keeps them apart.
  const std::string page = put(20, 170, "Work") + put(20, 150, "Cook, Inn") + put(130, 150, "2020") +
                           put(20, 138, "Soups and roasts for sixty") + put(20, 118, "Waiter, Cafe") +
                           put(130, 118, "2016") + put(20, 106, "Breakfast on the terrace") + put(20, 86, "School") +
                           put(190, 170, "Call me") + put(190, 155, "0161 496 0712") + put(190, 136, "Languages") +
                           put(190, 124, "English") + put(190, 112, "Polish") + put(190, 93, "Hobbies") +
                           put(190, 81, "Swimming") + "170 75 m 170 180 l S";
  EXPECT_EQ(readInTurn(page),
            "Work|Cook, Inn/2020|Soups and roasts for sixty|Waiter, Cafe/2016|Breakfast on the terrace|School|Call me|"
            "0161 496 0712|Languages|English|Polish|Hobbies|Swimming|");
}

TEST(InTurn, ACardIsReadWholeBesideRows) {
  // The grey card covers 170 to 280, and its lines stand at other heights than the rows beside it.
  const std::string page = "0.9 g 170 90 110 90 re f 0 g " + put(20, 170, "10:00") + put(70, 170, "Doors open") +
                           put(20, 150, "11:00") + put(70, 150, "Lamps and radios") + put(20, 130, "13:00") +
                           put(70, 130, "Soup") + put(20, 110, "14:00") + put(70, 110, "Clothes") +
                           put(180, 164, "Where") + put(180, 153, "Town Hall") + put(180, 142, "Baker Street") +
                           put(180, 121, "When") + put(180, 104, "On Saturday");
  const std::string text = readInTurn(page);
  // Rows and card are looked for separately: each has to be in one piece, but which comes first is
  // left open.
  EXPECT_NE(text.find("10:00/Doors open|11:00/Lamps and radios|13:00/Soup|14:00/Clothes|"), std::string::npos) << text;
  EXPECT_NE(text.find("Where|Town Hall|Baker Street|When|On Saturday|"), std::string::npos) << text;
}

TEST(InTurn, AddressesAreReadOneAfterTheOtherAndRowsStayRows) {
  const std::string addresses = put(20, 170, "Anna Weiss") + put(20, 160, "Mill Lane 4") + put(20, 150, "Leeds") +
                                put(170, 170, "Tom Bright") + put(170, 160, "High Street 9") + put(170, 150, "York");
  EXPECT_EQ(readInTurn(addresses), "Anna Weiss|Mill Lane 4|Leeds|Tom Bright|High Street 9|York|");
  // Without the option the addresses are one row of two cells with three paragraphs each, hence
  // the single "/" between "Leeds" and "Tom Bright".
  EXPECT_EQ(readInTurn(addresses, false), "Anna Weiss|Mill Lane 4|Leeds/Tom Bright|High Street 9|York|");
  // These stand at the same places as the addresses, so only what is written there can tell that
  // they are rows.
  const std::string sums = put(20, 170, "Net") + put(20, 160, "Tax") + put(20, 150, "Total") + put(170, 170, "20.00") +
                           put(170, 160, "4.00") + put(170, 150, "24.00");
  EXPECT_EQ(readInTurn(sums), "Net/20.00|Tax/4.00|Total/24.00|");
}
