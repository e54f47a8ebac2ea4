// Tables of pages, and their cells.
#include <cstdio>

#include "corvan2/page/tables.h"
#include "corvan2/page/vnkpage.h"
#include "tests/driver/commands.h"

namespace {

constexpr const char* kReasons[] = {"marked", "tagged", "ruled", "aligned"};

std::vector<std::string> textsOf(const VNKPage& page, const VNKGrid& grid) {
  std::vector<std::string> cells(grid.cells.size());
  for (const VNKGalley& galley : page.galleys) {
    for (const std::uint32_t i : galley.lines) {
      const VNKLine& line = page.lines[i];
      if (line.turn != grid.turn) continue;
      const int cell = vnkGridFindCell(grid, {(line.left + line.right) / 2, line.base + line.size / 4});
      if (cell < 0) continue;
      std::string& text = cells[static_cast<std::size_t>(cell)];
      text += (text.empty() ? "" : " ") + istrtoUTF8(vnkLineText(page, line));
    }
  }
  return cells;
}

int tables(DKDoc* doc, const Options&, const Words& words) {
  return forEachPage(doc, words, 1, [](DKPage* dkPage, int i) {
    const VNKPage page = vnkPageAnalyse(dkPage);
    for (const VNKTableArea& area : vnkPageFindTables(page)) {
      const Rect& box = area.box;
      std::printf("%d\t%s\t%.0f %.0f %.0f %.0f\n", i + 1, kReasons[area.why], box.left, box.bottom, box.right, box.top);
      const VNKGrid& grid = area.grid;
      const std::vector<std::string> texts = textsOf(page, grid);
      int row = 0;
      for (std::size_t c = 0; c < grid.cells.size(); ++c) {
        const VNKGridCell& cell = grid.cells[c];
        if (cell.row != row) std::printf("\n");
        row = cell.row;
        std::printf("\t");
        if (cell.rowSpan > 1 || cell.columnSpan > 1) std::printf("[%dx%d]", cell.rowSpan, cell.columnSpan);
        std::printf("%s", oneLine(texts[c]).c_str());
      }
      std::printf("\n");
    }
    return 0;
  });
}

const DriverCommand kTables(
    "tables IN [FIRST [LAST]]\n"
    "         page, reason and place of each table; then its rows, with spans as [ROWSxCOLUMNS]",
    1, 3, tables);

}  // namespace
