#include "talvek3/writers/docxcolumns.h"

#include <algorithm>
#include <numeric>

#include "talvek3/writers/docxtables.h"
#include "talvek3/writers/exportletters.h"

namespace {

// What a column needs, in points.
struct Needs {
  double word = 0;   ///< for its widest word
  double lines = 0;  ///< for texts that stand on one line to do so again
  double own = 0;    ///< of what it shows now, which it doesn't give away
};

// White between words, and where lines may end besides that.
constexpr istrview kWhite = u" \t\u2028\n", kMayEnd = u"-\u2010\u2013/";

void addText(const DItem& item, const ParaInfo& para, const ExportLetterWidths& widths, double margins, Needs& needs) {
  constexpr double kOneLine = 1.6;  // of its leading
  const bool centred = para.props.align == DKTLAlign::Centre;
  const double around = margins + (centred ? 0 : para.props.start + para.props.end);
  double line = 0, word = 0, longest = 0;
  for (const TextRun& run : para.runs)
    for (std::size_t at = 0, end; at < run.text.size(); at = end) {
      end = std::min(run.text.find_first_of(istr(kWhite) + istr(kMayEnd), at), run.text.size() - 1) + 1;
      const bool white = kWhite.find(run.text[end - 1]) != istrview::npos;
      const istrview letters = istrview(run.text).substr(at, end - at);
      line += widths.GetOwn(run.style, letters);
      word += widths.GetOwn(run.style, letters.substr(0, letters.size() - white));
      longest = std::max(longest, word);
      if (white || kMayEnd.find(run.text[end - 1]) != istrview::npos) word = 0;
    }
  needs.word = std::max(needs.word, longest + around);
  if (item.box.height() < kOneLine * para.props.leading) needs.lines = std::max(needs.lines, line + around);
  needs.own = std::max({needs.own, needs.word, needs.lines, item.box.width() + around});
}

// Columns below a common head keep the room for it.
void addNeeds(const Needs& cell, std::size_t first, std::size_t end, const std::vector<double>& columns,
              std::vector<Needs>& needs) {
  if (end == first + 1) {
    needs[first].word = std::max(needs[first].word, cell.word);
    needs[first].lines = std::max(needs[first].lines, cell.lines);
    needs[first].own = std::max(needs[first].own, cell.own);
    return;
  }
  const auto at = [&columns](std::size_t i) { return columns.begin() + static_cast<std::ptrdiff_t>(i); };
  const double part = cell.own / std::max(std::accumulate(at(first), at(end), 0.0), 1.0);
  for (std::size_t i = first; i < end; ++i) needs[i].own = std::max(needs[i].own, part * columns[i]);
}

std::vector<Needs> findNeeds(const VNKTable& table, const ExportLetterWidths& widths, double margins,
                             const std::vector<double>& columns) {
  std::vector<Needs> needs(columns.size());
  std::vector<int> above(needs.size());  // how many rows the cells from there still take
  for (const auto& row : table.rows) {
    auto cell = row.begin();
    for (std::size_t column = 0; column < needs.size(); ++column) {
      if (above[column] > 0) {
        --above[column];
        continue;
      }
      if (cell == row.end()) continue;
      const std::size_t end = std::min(column + static_cast<std::size_t>(std::max(cell->columnSpan, 1)), needs.size());
      std::fill(above.begin() + static_cast<std::ptrdiff_t>(column), above.begin() + static_cast<std::ptrdiff_t>(end),
                cell->rowSpan - 1);
      Needs cells;
      for (const DItem& item : cell->items) {
        if (const auto* para = std::get_if<ParaInfo>(&item.what); para && !docxIsTurned(*cell))
          addText(item, *para, widths, margins, cells);
        else  // as wide as it was
          cells.own = std::max(cells.own, item.box.width() + margins);
      }
      addNeeds(cells, column, end, columns, needs);
      column = end - 1;
      ++cell;
    }
  }
  return needs;
}

// Columns with less than they `need` get it from the others, as far as these have it.
void share(const std::vector<Needs>& needs, double Needs::*need, std::vector<double>& columns) {
  constexpr double kSpare = 0.5;  // points
  std::vector<double> lacks, spare;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    lacks.push_back(needs[i].*need > columns[i] ? needs[i].*need + kSpare - columns[i] : 0);
    spare.push_back(std::max(columns[i] - needs[i].own, 0.0));
  }
  const double wanted = std::accumulate(lacks.begin(), lacks.end(), 0.0),
               free = std::accumulate(spare.begin(), spare.end(), 0.0), moved = std::min(wanted, free);
  if (moved <= 0) return;
  for (std::size_t i = 0; i < columns.size(); ++i) columns[i] += moved * (lacks[i] / wanted - spare[i] / free);
}

}  // namespace

void docxFitColumns(const VNKTable& table, const ExportLetterWidths& widths, double margins,
                    std::vector<double>& columns) {
  const std::vector<Needs> needs = findNeeds(table, widths, margins, columns);
  share(needs, &Needs::word, columns);
  share(needs, &Needs::lines, columns);
}
