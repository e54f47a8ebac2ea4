#include "corvan2/page/tables/rowcolumns.h"

#include <algorithm>
#include <iterator>
#include <vector>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/tables/figurelines.h"

namespace {

class ColumnSplitter {
 public:
  ColumnSplitter(const VNKPage& page, VNKGrid& grid) : page_(page), grid_(grid) {}

  void Run() {
    for (int column = static_cast<int>(grid_.columns.size()) - 2; column >= 0; --column)
      if (const std::vector<double> edges = findEdges(column); !edges.empty()) split(column, edges);
  }

 private:
  // Without signs of money before their figures.
  std::vector<VNKLineText> readTexts(const VNKGridCell& cell) const {
    std::vector<VNKLineText> texts;
    for (const VNKFigureLine& line : vnkFindFigureLines(page_, vnkPageFindWordsIn(page_, grid_.turn, cell.box)))
      std::ranges::copy_if(line.texts, std::back_inserter(texts),
                           [](const VNKLineText& text) { return text.letters + text.digits > 0; });
    return texts;
  }

  // Where its texts begin, but for the first place. Labels with room to fill in stand beside each other as well, but
  // not all of them below others.
  std::vector<double> findEdges(int column) const {
    constexpr std::size_t kLeastRows = 4;
    constexpr double kBefore = 2;  // points of white before a text
    std::vector<std::vector<double>> rows;
    std::vector<double> begins;
    std::size_t parted = 0;
    for (const VNKGridCell& cell : grid_.cells) {
      if (cell.column != column || cell.columnSpan > 1 || cell.rowSpan > 1) continue;
      std::vector<double>& row = rows.emplace_back();
      for (const VNKLineText& text : readTexts(cell)) row.push_back(text.left);
      begins.insert(begins.end(), row.begin(), row.end());
      row = vnkGridFindEdges(row);
      parted += row.size() > 1;
    }
    if (rows.size() < kLeastRows || 4 * parted < 3 * rows.size()) return {};
    std::vector<double> edges = vnkGridFindEdges(begins);
    const auto isCommon = [&rows](double edge) {
      const auto begins = [edge](const std::vector<double>& row) {
        return std::ranges::any_of(row, [edge](double left) { return vnkIsSameWall(left, edge); });
      };
      return 2 * std::ranges::count_if(rows, begins) > std::ssize(rows);
    };
    if (!std::ranges::all_of(edges, isCommon)) return {};
    edges.erase(edges.begin());
    for (double& edge : edges) edge -= kBefore;
    return edges;
  }

  void split(int column, const std::vector<double>& edges) {
    const int more = static_cast<int>(edges.size());
    std::vector<VNKGridCell> cells;
    for (VNKGridCell cell : grid_.cells) {
      if (cell.column != column || cell.columnSpan > 1 || cell.rowSpan > 1) {
        if (cell.column > column)
          cell.column += more;
        else if (cell.column + cell.columnSpan > column)
          cell.columnSpan += more;
        cells.push_back(cell);
        continue;
      }
      const std::vector<VNKLineText> texts = readTexts(cell);
      const auto crosses = [&](int next) {
        const double edge = edges[static_cast<std::size_t>(next - column - 1)];
        return std::ranges::any_of(texts, [edge](const VNKLineText& text) { return text.Crosses(edge, 0); });
      };
      vnkGridCutCell(cell, column + more + 1, crosses, cells);
    }
    grid_.columns.insert(grid_.columns.begin() + column + 1, edges.begin(), edges.end());
    grid_.cells = std::move(cells);
    vnkGridFinish(grid_);
  }

  const VNKPage& page_;
  VNKGrid& grid_;
};

}  // namespace

void vnkGridPartCommonColumns(const VNKPage& page, VNKGrid& grid) {
  ColumnSplitter(page, grid).Run();
}
