// What is printed on a form stays beside the numbers and fields that it belongs to.
#include "tests/corvan2/flowingpages.h"

namespace {

// Fields as "LEFT BOTTOM RIGHT TOP".
PdfBuilder form(const std::string& content, const std::vector<std::string>& fields) {
  PdfBuilder pdf = PdfBuilder::Page(content, kFonts);
  std::string annots;
  for (const std::string& place : fields) annots += "<</Subtype/Widget/FT/Tx/T(a)/Rect[" + place + "]>>";
  // Object 3 is the page. It is written anew because the fields must be listed in its `/Annots`,
  // and it still points to the content in object 4.
  pdf.Replace(
      3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) + ">>/Annots[" + annots + "]>>");
  return pdf;
}

// Counted, with a field behind each of them and its number before that.
PdfBuilder countedRows() {
  constexpr const char* kLabels[] = {"Wages and salaries", "Interest of banks", "Rents of houses", "Gains of horses"};
  std::string content = "BT /F 5 Tf ";
  std::vector<std::string> fields;
  for (int i = 0; i < 4; ++i) {
    // Baselines are 80, 72, 64 and 56. A field reaches from 2 below its baseline to 6 above it, so
    // the first one ends at 78, just where the second begins: no white parts the rows.
    const int base = 80 - 8 * i;
    const std::string number = std::to_string(i + 1), at = " " + std::to_string(base) + " Tm ";
    content += "1 0 0 1 10" + at + "(" + number + ") Tj 1 0 0 1 18" + at + "(" + kLabels[i] +
               " . . . . . . .) Tj 1 0 0 1 122" + at + "(" + number + ") Tj ";
    fields.push_back("130 " + std::to_string(base - 2) + " 180 " + std::to_string(base + 6));
  }
  return form(content + "ET", fields);
}

}  // namespace

TEST(FormRows, ARowThatIsTakenOutMovesNoOther) {
  const EditedPage edited(countedRows());
  // Places are kept as text before the edit, because `placeOf` reads the page anew at each call.
  const std::string third = placeOf(edited.page(), u"Rents"), last = placeOf(edited.page(), u"Gains");
  DKTLSelection gone = placeBehind(edited.page(), u"Interest");
  // Without this only a caret would stand behind "Interest", and the deletion would not take the
  // whole row.
  dkTLSelectParagraph(gone);
  ASSERT_EQ(vnkChangeStory(*gone.story, [&](DKTLStory&) { return dkTLSelectionDelete(gone); }), 0);
  // `placeOf` returns an empty string for a word that it doesn't find, so this says that the row
  // is gone.
  EXPECT_EQ(placeOf(edited.page(), u"Interest"), "");
  EXPECT_EQ(placeOf(edited.page(), u"Rents"), third);
  EXPECT_EQ(placeOf(edited.page(), u"Gains"), last);
}

TEST(FormRows, ALongerRowMovesNoOther) {
  const EditedPage edited(countedRows());
  const std::string third = placeOf(edited.page(), u"Rents"), last = placeOf(edited.page(), u"Gains");
  Typed typed(edited, u"Interest");
  // Typed in the middle of the label, before " of banks", one change for each key. The row must
  // take in all of it without pushing the next ones down.
  typed.Type(u" of the taxpayer and of his spouse");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(placeOf(edited.page(), u"Rents"), third);
  EXPECT_EQ(placeOf(edited.page(), u"Gains"), last);
}

TEST(FormRows, TheSecondLineOfALabelGoesOnWithIt) {
  // The label has baselines at 80 and 74, and the next row stands at 66. The second line has no
  // number of its own before it, and that tells it from a row.
  const EditedPage edited(
      form("BT /F 5 Tf 10 80 Td (4) Tj 8 0 Td (The rents of all houses that the taxpayer) Tj 0 -6 Td (has let . . . . "
           ".) Tj -8 -8 Td (5) Tj 8 0 Td (Nothing else . . . . . . . . .) Tj ET",
           {"130 72 180 80", "130 64 180 71"}));
  const DKTLSelection label = placeBehind(edited.page(), u"The rents");
  const istr text = dkTLGetStr(*label.story, 0, dkTLStoryEnd(*label.story));
  // The file has no blank between "taxpayer" and "has let". It comes from joining the two lines
  // into one paragraph.
  EXPECT_NE(text.find(u"taxpayer has let"), istr::npos);
  EXPECT_EQ(text.find(u"Nothing"), istr::npos);
}

TEST(FormRows, WhatStandsBelowADeclarationStaysThere) {
  // Four lines from 90 to 72, and the last `T*` leads to 66. "Signed" then stands at 52 and "Date"
  // at 40, each with fields beside it.
  std::string content = "BT /F 5 Tf 6 TL 10 90 Td ";
  for (const char* line :
       {"I declare that what I have said here is true", "and that I have kept no part of it from the",
        "office. All that I know of it is said there,", "and nothing of it has been changed since."})
    content += "(" + std::string(line) + ") Tj T* ";
  const EditedPage edited(form(content + "0 -14 Td (Signed) Tj 0 -12 Td (Date) Tj ET",
                               {"40 50 90 58", "100 50 150 58", "40 38 90 46", "100 38 150 46", "40 20 90 30"}));
  const std::string signedAt = placeOf(edited.page(), u"Signed");
  // Begins with the blank behind "office.", so that deleting as many characters as it has ends
  // exactly behind that full stop, and typing it again restores the text.
  constexpr istrview kGone = u" All that I know of it is said there, and nothing of it has been changed since.";
  Typed typed(edited, u"changed since.");
  typed.Delete(kGone.size());
  EXPECT_EQ(placeOf(edited.page(), u"Signed"), signedAt);
  typed.Type(kGone);
  typed.Type(u" So it is.");
  EXPECT_EQ(placeOf(edited.page(), u"Signed"), signedAt) << "there is white above it";
}

TEST(FormRows, AnAnswerBeginsWhereItsLineDoes) {
  // The answer is a text of its own at 50, one point above the baseline of the line of underscores
  // that it is written on.
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 10 80 Td (A title of the contract) Tj 0 -8 Td (The tenant "
                       "_____________________________ and others) Tj 40 1 Td (Anna Green) Tj ET",
                       kFonts));
  const std::string begin = placeOf(edited.page(), u"Anna");
  Typed(edited, u"Anna Green").Type(u" and Sons");
  EXPECT_EQ(placeOf(edited.page(), u"Anna"), begin);
}

// "HOOD" runs down beside the text.
TEST(FormRows, LettersBelowEachOtherBelongToNoLineBesideThem) {
  // The lines stand 6 apart from 90 down to 48, the letters 8 apart from 84 to 60, so the letters
  // are near to some lines and between others.
  std::string content = "BT /F 5 Tf 6 TL 10 90 Td ";
  for (int i = 0; i < 8; ++i) content += "(What is said here goes on to its end and on) Tj T* ";
  content += "/F 8 Tf 1 0 0 1 108 84 Tm 8 TL ";
  for (const char letter : {'H', 'O', 'O', 'D'}) content += "(" + std::string(1, letter) + ") Tj T* ";
  const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  const DKTLSelection text = placeBehind(edited.page(), u"What is");
  // No line of the text has a capital H, O or D, so finding one means that a letter was taken into
  // it.
  EXPECT_EQ(dkTLGetStr(*text.story, 0, dkTLStoryEnd(*text.story)).find_first_of(u"HOD"), istr::npos);
}
