// Numbers in tables.
#include "tests/corvan2/flowingpages.h"

// Retypes numbers in small tables and checks where they stand afterwards. Each test writes a page
// whose column shows its alignment: by decimal points, by right ends or by left ones. It then
// changes a number through Typed and compares an edge or a place with that of the column. The text
// is fetched anew for each measurement, since every key may move it.
TEST(Decimals, ChangedNumbersStandBelowTheOthersAtTheirPoints) {
  constexpr double kPoint = 80, kDigit = 5 * 0.556;
  std::string content = "BT /F 5 Tf ";
  int y = 90;
  for (const auto& [name, number] : {std::pair<std::string, std::string>{"Iron", "7.874"},
                                     {"Gold", "19.3"},
                                     {"Mercury", "13.5336"},
                                     {"Osmium", "22.59"},
                                     {"Cork", "0.24"}}) {
    // Each digit before the point moves the start to the left: "7.874" begins at 80 - 2.78 = 77.22
    // and "13.5336" at 74.44. So the points all stand at 80, while neither the left nor the right
    // ends agree.
    const double left = kPoint - kDigit * static_cast<double>(number.find('.'));
    content += "1 0 0 1 10 " + std::to_string(y) + " Tm (" + name + ") Tj 1 0 0 1 " + std::to_string(left) + " " +
               std::to_string(y) + " Tm (" + number + ") Tj ";
    y -= 8;
  }
  EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  const auto endOf = [&edited](istrview digits) {
    const DKPageText text = vnkPageGetText(edited.page());
    const std::size_t at = text.text.find(digits);
    return at == istr::npos ? 0 : text.boxes[at + digits.size() - 1].right;
  };
  Typed gold(edited, u"19.3"), osmium(edited, u"22.59");
  gold.Delete(4);
  gold.Type(u"1250.75");
  EXPECT_NEAR(endOf(u"1250"), kPoint, 0.1);
  osmium.Delete(5);
  osmium.Type(u"104");
  EXPECT_NEAR(endOf(u"104"), kPoint, 0.1) << "whole ones end there";
  edited.SaveAndReopen(false);
  // This takes "0.75" away, so one digit before the point goes too, and "125" must move to the
  // right to end at 80 again.
  Typed(edited, u"1250.75").Delete(4);
  EXPECT_NEAR(endOf(u"125"), kPoint, 0.1);
}

TEST(Decimals, LongerAmountsEndWhereTheOthersDo) {
  // All amounts are equally wide, so their left ends, points and right ends agree alike; only a
  // longer one shows which of them is kept.
  std::string content = "BT /F 5 Tf 8 TL 10 90 Td ";
  for (const char* amount : {"5.39", "3.89", "5.39", "7.10"})
    content += "(Repairs) Tj 70 0 Td (" + std::string(amount) + ") Tj -70 0 Td T* ";
  const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  const auto endOf = [&edited](istr amount) {
    const DKPageText text = vnkPageGetText(edited.page());
    return text.boxes[text.text.find(amount) + amount.size() - 1].right;
  };
  const double end = endOf(u"3.89");
  Typed amount(edited, u"3.89");
  amount.Delete(4);
  amount.Type(u"1003.89");
  EXPECT_NEAR(endOf(u"1003.89"), end, 0.1);
}

// With a blank behind each of them, and signs behind one that belong to a note.
TEST(Decimals, AmountsEndWhereTheyDidAfterEachKey) {
  std::string content = "BT /F 5 Tf 8 TL 10 90 Td ";
  for (const char* amount : {"5.8", "5.9", "6.0", "5.7", "5.3**"})
    content += "(Weight) Tj 70 0 Td (" + std::string(amount) + " ) Tj -70 0 Td T* ";
  const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  const auto endOf = [&edited](istr amount) {
    const DKPageText text = vnkPageGetText(edited.page());
    // The search starts behind the first amount, for "5." would be found in "5.8" otherwise.
    return text.boxes[text.text.find(amount, text.text.find(u"5.8") + 3) + amount.size() - 1].right;
  };
  const double end = endOf(u"6.0");
  Typed amount(edited, u"5.9");
  istr now = u"5.9";
  // Measured on the way are "5.", "15", "15." and "15.9"; what is shorter is skipped below.
  for (const ichar key : istrview(u"\b\b\b15.9")) {
    if (key == u'\b') {
      amount.Delete(1);
      now.pop_back();
    } else {
      amount.Type({&key, 1});
      now += key;
    }
    if (now.size() < 2) continue;  // other texts have that digit, too
    EXPECT_NEAR(endOf(now), end, 0.1) << istrtoUTF8(now);
  }
  // The digit goes in before the two signs, which stay beyond the common end.
  Typed(edited, u"5.3").Type(u"6");
  EXPECT_NEAR(endOf(u"5.36"), end, 0.1);
}

TEST(Decimals, AColumnThatBeginsAtOnePlaceKeepsThat) {
  // The numbers have three lengths and all begin at 80, so nothing but their left ends agrees.
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 8 TL 10 90 Td (Power) Tj 70 0 Td (28,406) Tj -70 0 Td T* (Gas) Tj "
                       "70 0 Td (7,193) Tj -70 0 Td T* (Water) Tj 70 0 Td (412) Tj ET",
                       kFonts));
  const std::string place = placeOf(edited.page(), u"28,406");
  Typed reading(edited, u"28,406");
  reading.Delete(6);  // as long as the next one on the way
  reading.Type(u"28,611");
  EXPECT_EQ(placeOf(edited.page(), u"28,611"), place);
}
