// Letters that nobody can read for each other, or for a line through them, are counted, and nothing else is.
#include "corvan2/flow/net/pageguard.h"

#include "tests/corvan2/evenpage.h"

// Seven letters, each 5 wide at size 10, stand from x = 10 to 45 on the baseline 50. The content
// goes on in the same text object, so tests that draw lines close it with ET first and open
// another with BT.
static VNKHarm countHarm(const std::string& content) {
  const EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 10 50 Td (letters) Tj " + content + " ET", evenFont()));
  return vnkPageCountHarm(edited.page());
}

// Shifted by 2, each letter covers 3 of the one it was on and 2 of the next. Seven letters make 14
// pairs, less one, as nothing follows the last: 13.
TEST(PageGuard, OnlyLettersThatLieOnOthersCount) {
  EXPECT_EQ(countHarm("2 -1 Td (another) Tj").lying, 13) << "each letter but the last one lies on two";
  EXPECT_EQ(countHarm("0 -10 Td (letters) Tj").lying, 0) << "lines stand close";
  EXPECT_EQ(countHarm("0.5 -0.5 Td (letters) Tj").lying, 0) << "a shadow";
  EXPECT_EQ(countHarm("3 Tr 2 -1 Td (another) Tj").lying, 0) << "nobody sees it";
  const std::string lines = "0 -10 Td (letters) Tj 0 -10 Td (letters) Tj ";
  EXPECT_GT(countHarm(lines + "/F 25 Tf 0 8 Td (DRAFT) Tj").lying, 0) << "large letters over them";
  EXPECT_EQ(countHarm(lines + "/F 40 Tf 0 0 Td (DRAFT) Tj").lying, 0) << "a watermark";
}

// At 53 a line runs through the letters. From 25 on it meets the last four, but from 10 to 45 it
// meets all seven, which is how words are struck out. An upright line at 25 touches the third
// letter and the fourth.
TEST(PageGuard, LinesThroughLettersCount) {
  EXPECT_EQ(countHarm("ET 25 53 m 60 53 l S BT").crossed, 4) << "it begins behind the third one";
  EXPECT_EQ(countHarm("ET 10 53 m 45 53 l S BT").crossed, 0) << "they are struck out";
  EXPECT_EQ(countHarm("ET 5 48 m 60 48 l S BT").crossed, 0) << "it stands under them";
  EXPECT_EQ(countHarm("ET 25 40 m 25 70 l S BT").crossed, 2) << "the side of a cell between two of them";
  EXPECT_EQ(countHarm("ET 9 40 m 9 70 l 46 40 m 46 70 l S BT").crossed, 0) << "they stand between its sides";
}

// The page is white, so a white fill hides the five letters. With 2 Tr their edges are drawn as
// well, in the colour set by G, and that decides.
TEST(PageGuard, LettersThatAreAsTheirGroundCount) {
  EXPECT_EQ(countHarm("1 g 0 -20 Td (white) Tj").unseen, 5);
  EXPECT_EQ(countHarm("1 g 1 G 2 Tr 0 -20 Td (white) Tj").unseen, 5) << "bold ones have an edge, too";
  EXPECT_EQ(countHarm("1 g 0 G 2 Tr 0 -20 Td (white) Tj").unseen, 0) << "a black edge shows them";
}

// People write on a form where its fields are closed.
TEST(PageGuard, LettersUnderAFieldCountIfItMayHideThem) {
  // /Ff 1 makes a field read-only. Nobody can write into it then, so it hides letters only if it
  // has a value.
  for (const auto& [keys, covered] : {std::pair("", true), {"/Ff 1", false}, {"/Ff 1/V(12)", true}}) {
    PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 50 Td (letters) Tj ET", evenFont());
    // The page and the form both refer to object 5, so the field has to be added as the fifth one.
    // Its rectangle lies over all the letters.
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/MediaBox[0 0 200 100]/Annots[5 0 R]/Resources<<" +
                       std::string(evenFont()) + ">>>>");
    pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/Rect[5 45 90 65]" + std::string(keys) + ">>");
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]>>>>");
    const EditedPage edited(pdf);
    EXPECT_EQ(vnkPageCountHarm(edited.page()).covered > 0, covered) << keys;
  }
}

// One accent may lie on its letter.
TEST(PageGuard, ALetterOnABraceIsHarm) {
  EXPECT_TRUE(countHarm("/F 24 Tf 31 -6 Td (\\() Tj").Any());
  EXPECT_FALSE(countHarm("/F 10 Tf 32 0 Td (') Tj").Any());
}

// The small letters run upwards, 0.1 apart. With 5000 of them harm is still counted. With twice as
// many counting is given up and the sum is 0, though "another" lies on "letters" as before.
TEST(PageGuard, NobodyWaitsForAllPairsOfLetters) {
  const std::string upwards = "0 0.02 -0.02 0 10 20 Tm (" + std::string(5000, 'a') + ") Tj ";
  EXPECT_GT(countHarm("2 -1 Td (another) Tj " + upwards).Sum(), 0);
  EXPECT_EQ(countHarm("2 -1 Td (another) Tj " + upwards + upwards).Sum(), 0);
}
