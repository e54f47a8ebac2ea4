// What belongs together on a page: its columns, and blocks from top to bottom.
#include <gtest/gtest.h>

#include "corvan2/page/surroundings.h"
#include "corvan2/page/vnkpage.h"
#include "tests/visual/editedpage.h"

namespace {

constexpr char kFonts[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

// Columns end with "#". A block is told by its first word and its last one, a picture by "[]".
std::string blocksOf(std::string_view content) {
  // The fonts have to reach the page together with its content, since /F is looked up there when
  // the text is read.
  const EditedPage edited(PdfBuilder::Page(std::string(content), kFonts));
  VNKPage page = vnkPageAnalyse(edited.page());
  vnkPageFindBlocks(page, vnkPageLookAround(page, kPagesAround));
  std::string text;
  for (const VNKColumn& column : page.columns) {
    for (const std::uint32_t i : column.blocks) {
      const VNKBlock& block = page.blocks[i];
      if (block.kind == VNKBlockKind::Picture) text += "[]";
      if (!block.lines.empty()) {
        // A line without a blank is its own first and last word: find gives npos and substr takes
        // all of it, and npos + 1 wraps round to 0 for the last one.
        const istr first = vnkLineText(page, page.lines[block.lines.front()]);
        const istr last = vnkLineText(page, page.lines[block.lines.back()]);
        text += istrtoUTF8(first.substr(0, first.find(u' ')) + u"-" + last.substr(last.rfind(u' ') + 1));
      }
      text += ' ';
    }
    // Overwrites the blank behind the column's last block, so a column needs at least one block
    // here.
    text.back() = '#';
  }
  return text;
}

std::string linesAt(int x, int y, std::string_view first, std::string_view last) {
  return "BT /F 5 Tf 6 TL 1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + std::string(first) +
         " is what it says here) Tj T* (and so it goes on and on) Tj T* (and on until its very) Tj T* (end comes "
         "with " +
         std::string(last) + ") Tj ET ";
}

TEST(Blocks, StandInColumnsBelowWhatGoesAcross) {
  // Four lines six apart go from 70 down to 52, and the next ones begin at 36, so white parts them
  // into two blocks.
  const std::string left = linesAt(10, 70, "One", "two"), right = linesAt(110, 70, "Five", "six");
  EXPECT_EQ(blocksOf(left + right), "One-two#Five-six#");
  EXPECT_EQ(blocksOf("BT /F 8 Tf 20 90 Td (A title stands over both of the columns) Tj ET " + left +
                     linesAt(10, 36, "Three", "four") + right),
            "A-columns#One-two Three-four#Five-six#");
  EXPECT_EQ(blocksOf("110 20 70 20 re f " + left + right), "One-two#Five-six []#");
}

TEST(Blocks, KeepTogetherWhatIsDrawnWithText) {
  // The ground reaches from 44 to 78, behind the upper four lines alone. It must neither show up
  // as "[]" nor part the column.
  EXPECT_EQ(blocksOf("0.9 g 8 44 90 34 re f 0 g " + linesAt(10, 70, "One", "two") + linesAt(10, 36, "Three", "four")),
            "One-two Three-four#");
}

}  // namespace
