// Tables of pages, and their cells.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <utility>

#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/tables/tables.h"
#include "tests/driver/commands.h"

namespace {

constexpr const char* kReasons[] = {"marked", "tagged", "ruled", "aligned"};

// Line by line: a line of the page may run over several cells.
std::vector<std::string> textsOf(const VNKPage& page, const VNKGrid& grid) {
  std::vector<std::string> cells(grid.cells.size());
  std::vector<const VNKLine*> lines;
  for (const VNKGalley& galley : page.galleys)
    for (const std::uint32_t line : galley.lines) lines.push_back(&page.lines[line]);
  std::ranges::stable_sort(lines, [](const VNKLine* a, const VNKLine* b) {
    const long base = std::lround(a->base), other = std::lround(b->base);
    return base != other ? base > other : a->left < b->left;
  });
  std::vector<const VNKLine*> last(cells.size());
  for (const VNKLine* line : lines) {
    for (const std::uint32_t i : line->words) {
      const VNKWord& word = page.words[i];
      const int cell = word.turn == grid.turn ? vnkGridFindCell(grid, vnkWordGetMiddle(word)) : -1;
      if (cell < 0) continue;
      std::string& text = cells[static_cast<std::size_t>(cell)];
      const VNKLine* before = std::exchange(last[static_cast<std::size_t>(cell)], line);
      const bool apart = before != line || word.gap || (i > 0 && page.words[i - 1].blankBehind);
      text += (apart && !text.empty() ? " " : "") + istrtoUTF8(vnkWordText(page, word));
    }
  }
  return cells;
}

int tables(DKDoc* doc, const Options&, const Words& words) {
  return forEachPage(doc, words, 1, [](DKPage* dkPage, int i) {
    const VNKPage page = vnkPageAnalyse(dkPage);
    for (const VNKTableArea& area : page.tables) {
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

// The place of each cell, for tests that type there.
int cells(DKDoc* doc, const Options&, const Words& words) {
  return forEachPage(doc, words, 1, [](DKPage* dkPage, int i) {
    const VNKPage page = vnkPageAnalyse(dkPage);
    int table = 0;
    for (const VNKTableArea& area : page.tables) {
      const DKMatrix shown = dkMatrixConcat(page.turns[area.grid.turn], dkPageGetMatrix(dkPage));
      ++table;
      for (const VNKGridCell& cell : area.grid.cells) {
        const Rect box = dkRectTransform(cell.box, shown);
        std::printf("%d %d %s %d %d %d %d %.1f %.1f %.1f %.1f\n", i + 1, table, kReasons[area.why], cell.row + 1,
                    cell.column + 1, cell.rowSpan, cell.columnSpan, box.left, box.bottom, box.right, box.top);
      }
    }
    return 0;
  });
}

const DriverCommand kCells(
    "cells FILE [FIRST [LAST]]\n"
    "         page, number and reason of its table, row, column, how many of each it spans, and its place",
    1, 3, cells);
const DriverCommand kTables(
    "tables IN [FIRST [LAST]]\n"
    "         page, reason and place of each table; then its rows, with spans as [ROWSxCOLUMNS]",
    1, 3, tables);

}  // namespace
