// Words that are wider in the file than their author's program thought.
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "tests/visual/editedpage.h"

namespace {

constexpr char kPlainAndBold[] =
    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>";

std::string readLines(const std::string& content) {
  const EditedPage edited(PdfBuilder::Page("BT " + content + "ET", kPlainAndBold));
  const std::shared_ptr<const VNKPage> page = vnkPageRead(edited.page());
  std::string all;
  for (const VNKLine& line : page->lines) all += istrtoUTF8(vnkLineText(*page, line)) + "|";
  return all;
}

}  // namespace

TEST(Overruns, WhatBeginsWithinBoldWordsGoesOnBehindThem) {
  const std::string bold = "/B 8 Tf 10 60 Td (Tuition and fees deduction. ) Tj ",
                    plain = " 92 0 Td (Is it more than you have paid?) Tj ";
  EXPECT_EQ(readLines(bold + "/F 8 Tf" + plain), "Tuition and fees deduction. Is it more than you have paid?|");
  // One text over another is a fault of the page.
  EXPECT_EQ(readLines(bold + plain).find("deduction. Is"), std::string::npos);
}

// They stand a little higher or lower than the others, and the blanks around them are in no text.
TEST(Overruns, BoldWordsThatWereDrawnLastStandInTheirSentence) {
  EXPECT_EQ(readLines("/F 8 Tf 1 0 0 1 10 60 Tm (Look at) Tj 1 0 0 1 58 60.4 Tm (of the Form 1040 and) Tj "
                      "1 0 0 1 158 59.6 Tm (of the other) Tj "
                      "/B 8 Tf 1 0 0 1 35.5 59.4 Tm (line 37) Tj 1 0 0 1 134.5 60.2 Tm (line 4) Tj "),
            "Look at line 37 of the Form 1040 and line 4 of the other|");
}
