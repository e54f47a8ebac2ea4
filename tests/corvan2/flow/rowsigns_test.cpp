// Letters and ticks that stand before a text, and belong to it.
#include "tests/corvan2/flowingpages.h"

namespace {

// The signs at 30 have the baselines of the texts at 44, but are drawn after all of them, so only
// their place shows which text they belong to.
const std::string kRows =
    "BT /F 5 Tf 1 0 0 1 44 80 Tm (He has written to us, and we have said yes.) Tj 0 -14 Td (He has got a letter from "
    "others.) Tj 0 -14 Td (He has said nothing.) Tj 1 0 0 1 30 80 Tm (A) Tj 0 -14 Td (C) Tj 0 -14 Td (G) Tj ET ";

std::string textOf(const EditedPage& edited) {
  return istrtoUTF8(vnkPageGetText(edited.page()).text);
}

}  // namespace

TEST(RowSigns, GoWithTheTextOfTheirRowAndComeBackWithIt) {
  EditedPage edited(PdfBuilder::Page(kRows, kFonts));
  const std::string letter = placeOf(edited.page(), u"C");
  Typed typed(edited, u"from others.");
  // std::size counts the null at the end of the literal too, so this leaves one letter, and the
  // sign must stay. Deleting that one empties the text.
  typed.Delete(std::size("He has got a letter from others.") - 2);
  EXPECT_EQ(placeOf(edited.page(), u"C"), letter);
  typed.Delete(1);
  EXPECT_EQ(placeOf(edited.page(), u"C"), "");
  EXPECT_NE(placeOf(edited.page(), u"G"), "");
  typed.Type(u"None");
  EXPECT_EQ(placeOf(edited.page(), u"C"), letter);
  Typed(edited, u"C").Type(u"1");
  EXPECT_NE(textOf(edited).find("C1"), std::string::npos) << "it can be changed as before";
  edited.SaveAndReopen(false);
  EXPECT_NE(textOf(edited).find("None"), std::string::npos);
}

TEST(RowSigns, StayWhereTheirRowHasMore) {
  const EditedPage edited(PdfBuilder::Page(kRows + "BT /F 5 Tf 180 66 Td (12) Tj ET", kFonts));
  // This empties the text, but the "12" on the same baseline is still there.
  Typed(edited, u"from others.").Delete(std::size("He has got a letter from others.") - 1);
  EXPECT_NE(placeOf(edited.page(), u"C"), "");
}

TEST(RowSigns, NamesOfValuesStay) {
  // "No." and "$" stand before their values much as the signs in kRows do, but they have to
  // outlast them.
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf 1 0 0 1 44 80 Tm (12) Tj 0 -20 Td (50.00) Tj 1 0 0 1 32 80 Tm (No.) Tj 0 -20 Td ($) Tj ET", kFonts));
  Typed(edited, u"12").Delete(2);
  Typed(edited, u"50.00").Delete(5);
  EXPECT_NE(placeOf(edited.page(), u"No."), "");
  EXPECT_NE(placeOf(edited.page(), u"$"), "");
}

// Browsers draw each letter by itself.
TEST(RowSigns, TheLastLettersOfAnotherTextAreNone) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf 1 0 0 1 30 80 Tm (o) Tj 3 0 Td (p) Tj 3 0 Td (e) Tj 3 0 Td (n) Tj 15 0 Td (Tram) Tj -21 -20 Td "
      "(At home) Tj ET",
      kFonts));
  // The "n" is 15 points before "Tram", about as far as a sign would be, but it ends the word
  // "open".
  Typed(edited, u"Tram").Delete(4);
  EXPECT_NE(textOf(edited).find("open"), std::string::npos) << textOf(edited);
}

TEST(RowSigns, TheNextCellOfATableHasNone) {
  // The line at 50 reaches from 55 to 70, so it parts "B" from "Good" but doesn't touch the row
  // above.
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 1 0 0 1 40 80 Tm (0.13) Tj 14 0 Td (0.19) Tj -14 -20 Td (B) Tj 14 0 Td (Good) Tj ET "
                       "50 55 m 50 70 l S",
                       kFonts));
  Typed(edited, u"0.19").Delete(4);
  Typed(edited, u"Good").Delete(4);
  EXPECT_NE(placeOf(edited.page(), u"0.13"), "");
  EXPECT_NE(placeOf(edited.page(), u"B"), "");
}
