// Notes below each other, each of which is a sentence with a line of its own.
#include <gtest/gtest.h>

#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "tests/visual/editedpage.h"

namespace {

constexpr char kFonts[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
const std::string kTable = "BT /F 5 Tf 10 90 Td (Who) Tj 80 0 Td (What) Tj 80 0 Td (When is it?) Tj ET ";

// The paragraphs below the table, by their first and last words.
std::string parasOf(const std::string& content) {
  // The table's text object is closed by its own ET, so the content has to bring its own BT and
  // ET.
  const EditedPage edited(PdfBuilder::Page(kTable + content, kFonts));
  const auto page = vnkPageRead(edited.page());
  std::string text;
  for (const VNKGalley& galley : page->galleys)
    for (const VNKPara& para : galley.paras) {
      // A paragraph holds positions in its galley's list of lines, and that list holds positions
      // in the page's lines. Its end is exclusive, hence the - 1.
      const istr first = vnkLineText(*page, page->lines[galley.lines[para.first]]),
                 last = vnkLineText(*page, page->lines[galley.lines[para.end - 1]]);
      // The table's row has its baseline at 90 and drops out here, while text from 80 downwards
      // stays. In a line without a space, both searches give the whole line.
      if (page->lines[galley.lines[para.first]].base < 88)
        text += istrtoUTF8(first.substr(0, first.find(u' ')) + u"-" + last.substr(last.rfind(u' ') + 1)) + " ";
    }
  return text;
}

}  // namespace

TEST(SentenceLines, BelowATableAreNoParagraph) {
  const std::string plate = "BT /F 5 Tf 10 60 Td (Bring a plate. Drinks are there.) Tj ",
                    dogs = "0 -6 Td (Dogs stay at home.) Tj ", pay = "0 -6 Td (Children pay nothing.) Tj ";
  EXPECT_EQ(parasOf(plate + dogs + "ET"), "Bring-there. Dogs-home. ");
  EXPECT_EQ(parasOf(plate + pay + dogs + "ET"), "Bring-there. Children-nothing. Dogs-home. ");
  // A line that begins with a small letter goes on with the sentence above, though that one ended
  // with a full stop.
  EXPECT_EQ(parasOf(plate + "0 -6 Td (and cups, too.) Tj ET"), "Bring-too. ");
  const std::string text = "BT /F 5 Tf 10 80 Td (We meet at the gate of the) Tj 0 -6 Td (allotments at noon.) Tj ET ";
  // Here a sentence wraps from 80 to 74, so the notes at 60 and 54 are taken as running text too
  // and become one paragraph.
  EXPECT_EQ(parasOf(text + plate + dogs + "ET"), "We-noon. Bring-home. ") << "the other text runs on";
}
