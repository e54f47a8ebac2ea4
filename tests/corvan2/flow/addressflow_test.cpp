// Addresses in text that flows, and beside each other.
#include "tests/corvan2/flowingpages.h"

// There is white enough below it.
TEST(AddressFlow, AnAddressMovesNothingBesideIt) {
  // From 92 in steps of 7 the eight numbers stand at 92 down to 43, so 403 is at 71. The address
  // beside them has lines at 90, 84 and 78, and the sentence below both is at 30.
  std::string details = "1 0 0 1 120 92 Tm 7 TL ";
  for (int i = 0; i < 8; ++i) details += "(Number " + std::to_string(400 + i) + ") Tj T* ";
  const EditedPage edited(
      pages("BT /F 5 Tf 6 TL 1 0 0 1 10 90 Tm (Some Company) Tj T* (Long Street 5) Tj T* (Any Town) "
            "Tj " +
                details + "1 0 0 1 10 30 Tm (What we have sent) Tj ET",
            ""));
  enlarge(edited);
  // Read after enlarge, so that nothing it does to the page counts as a move made by typing.
  const std::string number = placeOf(edited.page(), u"403"), sent = placeOf(edited.page(), u"What"),
                    town = placeOf(edited.page(), u"Any Town");
  Typed(edited, u"Street 5").Type(u"\nSecond floor");
  // Shows that the new line took effect. Without this the two checks below would also hold if
  // typing had changed nothing.
  EXPECT_NE(placeOf(edited.page(), u"Any Town"), town);
  EXPECT_EQ(placeOf(edited.page(), u"403"), number);
  EXPECT_EQ(placeOf(edited.page(), u"What"), sent);
}

// As in the window of a letter. What is below it has its like beside itself.
TEST(AddressFlow, AnAddressTakesTheWhiteAboveRowsThatOthersShare) {
  // The address stands at 682, 670 and 658. The row at 580 has words at 40 and at 255, so it
  // belongs to both sides. Two more lines of 12 reach 634, still 54 above that row.
  const EditedPage edited(letterPage(
      "BT /F 9 Tf 10 TL 1 0 0 1 40 750 Tm (Service) Tj T* (75371 Paris) Tj 1 0 0 1 40 580 Tm (Contact) Tj T* "
      "(anna@green.example) Tj /F 11 Tf 12 TL 1 0 0 1 300 682 Tm (Anna Green) Tj T* (35 Mill Lane) Tj T* (Villeroy) Tj "
      "/F 9 Tf 10 TL 1 0 0 1 255 580 Tm (Name of the client) Tj T* (Green and daughters) Tj 1 0 0 1 40 520 Tm (Invoice "
      "of the second of July, which has to be paid until the end of the month) Tj ET"));
  const std::string name = placeOf(edited.page(), u"Name of"), invoice = placeOf(edited.page(), u"Invoice");
  // Kept for both rounds, so that Europe goes behind France and not behind Villeroy again.
  Typed typed(edited, u"Villeroy");
  for (const ichar* line : {u"\nFrance", u"\nEurope"}) {
    typed.Type(line);
    EXPECT_EQ(placeOf(edited.page(), u"Name of"), name);
    EXPECT_EQ(placeOf(edited.page(), u"Invoice"), invoice);
  }
  EXPECT_EQ(placeOf(edited.page(), u"Europe").substr(0, 3), "300");
}

// They are no rows of a table.
TEST(AddressFlow, OfTwoAddressesBesideEachOtherOnlyOneGrows) {
  const EditedPage edited(letterPage(
      "BT /F 12 Tf 14 TL 1 0 0 1 57 780 Tm (Anna Green) Tj T* (Garden House) Tj T* (12 Mill Lane) Tj T* (York) Tj "
      "1 0 0 1 300 780 Tm (Tom Wu) Tj T* (Wu and Sons) Tj T* (7 Kings Road) Tj T* (Leeds) Tj ET"));
  // Both stand at 752, two lines of 14 below 780, so they would go down together if the addresses
  // were read as rows.
  const std::string street = placeOf(edited.page(), u"12 Mill"), other = placeOf(edited.page(), u"7 Kings");
  Typed(edited, u"Garden House").Type(u"\nSecond floor");
  EXPECT_NE(placeOf(edited.page(), u"12 Mill"), street);
  EXPECT_EQ(placeOf(edited.page(), u"7 Kings"), other);
}

// Browsers set lines that far apart.
TEST(AddressFlow, AListBesideAnAddressGetsALineOfItsOwn) {
  PdfBuilder pdf = letterPage(
      "BT /B 11 Tf 16.5 TL 1 0 0 1 57 700 Tm (Send it to) Tj /F 11 Tf T* (Harbour Club) Tj T* (14 Quay Road) Tj T* "
      "(Whitby) Tj /B 11 Tf 1 0 0 1 300 700 Tm (Please bring) Tj /F 11 Tf T* (A proof of address) Tj T* (One "
      "photograph) "
      "Tj ET");
  // The content sets its heads in /B, so the page object is replaced by one whose resources name
  // both fonts. Parent and Contents must go on pointing at objects 2 and 4.
  pdf.Replace(3,
              "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont"
              "/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>>>>>");
  const EditedPage edited(pdf);
  const std::string street = placeOf(edited.page(), u"14 Quay");
  Typed(edited, u"A proof of address").Type(u"\nA towel");
  EXPECT_EQ(placeOf(edited.page(), u"A towel").substr(0, 3), "300");
  // The street stands at 667, as does the photograph in the list, which has to make room for the
  // towel.
  EXPECT_EQ(placeOf(edited.page(), u"14 Quay"), street);
}

TEST(AddressFlow, LettersGetLongerBesideTheAddressOfTheirSender) {
  // Each Td counts from the start of the line before, so "14 0" steps to the number behind a label
  // and "-14 -5" goes back to 130, one line lower. That puts Tel at 77, Fax at 72 and Account at
  // 40.
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf " + column(10, 90, 0, 3) + column(10, 69, 3, 3) + column(10, 48, 6, 3) +
          "/F 4 Tf 1 0 0 1 130 90 Tm 5 TL (Hofer and Sons) Tj T* (Church Lane 5) Tj 0 -8 Td (Tel) Tj 14 0 Td (4711) Tj "
          "-14 -5 Td (Fax) Tj 14 0 Td (4712) Tj -14 -5 Td (anna@hofer.example) Tj 0 -11 Td (Your sign) Tj T* (AH) Tj "
          "0 -11 Td (Account) Tj T* (0815) Tj ET",
      kFonts));
  enlarge(edited);
  const std::string telephone = placeOf(edited.page(), u"Tel"), account = placeOf(edited.page(), u"Account"),
                    text = placeOf(edited.page(), u"103");
  Typed(edited, u"100 goes").Type(kSentence);
  EXPECT_NE(placeOf(edited.page(), u"103"), text);
  EXPECT_EQ(placeOf(edited.page(), u"Tel"), telephone);
  EXPECT_EQ(placeOf(edited.page(), u"Account"), account);
}
