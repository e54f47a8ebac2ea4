// Pages with tables, written letter by letter, and what is read of them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "global/icharencode.h"
#include "tests/visual/editedpage.h"

namespace tablepages {

// Each text has its own BT and ET, so x and y are places on the page and not steps from the text
// before. Letters aren't escaped: brackets among them have to come in pairs.
inline std::string text(double x, double y, std::string_view letters) {
  return "BT /F 8 Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" + std::string(letters) + ") Tj ET ";
}
// Figures of Helvetica are as wide as each other.
inline std::string figure(double right, double y, std::string_view digits) {
  // Adds up widths in parts of the font size, so that figures end at `right`. "920.68" is 5 *
  // 0.556 + 0.278 = 3.058, at 8 points 24.46 wide, and with its end at 386 it starts at 361.54.
  // Any character but a comma or point counts as a digit.
  double width = 0;
  for (const char c : digits) width += c == ',' || c == '.' ? 0.278 : 0.556;
  return text(right - 8 * width, y, digits);
}
inline std::string line(double left, double y, double right) {
  return std::to_string(left) + " " + std::to_string(y) + " m " + std::to_string(right) + " " + std::to_string(y) +
         " l S ";
}
inline std::string upright(double x, double bottom, double top) {
  return std::to_string(x) + " " + std::to_string(bottom) + " m " + std::to_string(x) + " " + std::to_string(top) +
         " l S ";
}

// The numbers follow the order of adding: catalog 1, pages 2, page 3, content 4. Tests replace 1
// and 3 and add their own from 5 on, so this order has to stay.
inline PdfBuilder pageOf(const std::string& content) {
  PdfBuilder pdf;
  pdf.Add("<</Type/Catalog/Pages 2 0 R>>");
  pdf.Add("<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 300]>>");
  pdf.Add(
      "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica"
      ">>/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>>>>>");
  pdf.AddStream("", content);
  return pdf;
}

// A row in a line, its cells parted by "|"; tables by an empty line.
inline std::string rowsOf(const std::string& content) {
  const EditedPage edited(pageOf(content));
  const VNKPage page = vnkPageAnalyse(edited.page());
  std::string rows;
  for (const VNKTableArea& area : page.tables) {
    std::vector<std::string> cells(area.grid.cells.size());
    for (const VNKWord& word : page.words) {
      // A word belongs to the cell that its middle is in. Blank words and those outside this table
      // are passed over.
      const int cell = word.blank ? -1 : vnkGridFindCell(area.grid, vnkWordGetMiddle(word));
      if (cell < 0) continue;
      std::string& all = cells[static_cast<std::size_t>(cell)];
      all += (all.empty() ? "" : " ") + istrtoUTF8(vnkWordText(page, word));
    }
    int row = 0;
    for (std::size_t i = 0; i < cells.size(); ++i) {
      // Cells are expected in the order of their rows, as a new line begins wherever the row
      // changes. A cell without words still gets its "|".
      const bool anew = area.grid.cells[i].row != row;
      row = area.grid.cells[i].row;
      rows += (i == 0 ? "" : anew ? "\n" : "|") + cells[i];
    }
    rows += "\n\n";
  }
  return rows;
}

}  // namespace tablepages
