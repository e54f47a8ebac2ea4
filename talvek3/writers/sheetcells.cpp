#include "talvek3/writers/sheetcells.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <set>
#include <utility>

#include "global/icharorder.h"
#include "global/ichartype.h"
#include "talvek3/writers/raiseddigits.h"
#include "talvek3/writers/sheetblocks.h"
#include "talvek3/writers/sheetnear.h"
#include "talvek3/writers/sheetnumbers.h"
#include "talvek3/writers/sheetothers.h"
#include "talvek3/writers/sheetpages.h"
#include "talvek3/writers/sheetplaced.h"
#include "talvek3/writers/sheetstacks.h"

namespace {

istr textOf(const std::vector<DItem>& items, const std::vector<CharStyle>& styles) {
  istr text;
  for (const DItem& item : items) {
    const ParaInfo* para = std::get_if<ParaInfo>(&item.what);
    if (!para) continue;
    if (!text.empty()) text += u'\n';
    if (!para->label.empty()) text += para->label + u' ';
    std::vector<TextRun> runs = para->runs;
    exportRaiseDigits(runs, styles);
    istr own;
    for (const TextRun& run : runs) own += run.text;
    // Only letters tell spreadsheets to begin at the right: "3 001" has none.
    text += para->fromRight && !vnkHasLetter(own) ? istrToShowFromRight(own) : own;
  }
  std::erase(text, u'\uFFFC');
  std::ranges::replace(text, u'\u2028', u'\n');
  // One blank parts the thousands of a number, a tab two numbers.
  const auto isDigit = [&text](std::size_t at) { return at < text.size() && vnkIsDigit(char32_t{text[at]}); };
  for (std::size_t at = 0; (at = text.find(u'\t', at)) != istr::npos; ++at)
    text.replace(at, 1, at > 0 && isDigit(at - 1) && isDigit(at + 1) ? 2 : 1, u' ');
  text.erase(text.find_last_not_of(u' ') + 1);  // where dots led to the figures
  return text;
}

bool isBold(const std::vector<DItem>& items, const std::vector<CharStyle>& styles) {
  bool any = false;
  for (const DItem& item : items) {
    const ParaInfo* para = std::get_if<ParaInfo>(&item.what);
    if (!para) continue;
    for (const TextRun& run : para->runs) {
      if (run.text.find_first_not_of(u" \u00A0") == istr::npos) continue;
      if (!styles[static_cast<std::size_t>(run.style)].bold) return false;
      any = true;
    }
  }
  return any;
}

SheetPlace placeOf(const std::vector<DItem>& items, const std::vector<CharStyle>& styles) {
  SheetPlace place;
  for (const DItem& item : items) {
    const ParaInfo* para = std::get_if<ParaInfo>(&item.what);
    if (!para || para->runs.empty()) continue;
    if (place.line > 0) {
      place.box = place.text = rectUnion(place.text, item.box);
      continue;
    }
    const double size = styles[static_cast<std::size_t>(para->runs.front().style)].size;
    place = {item.page, item.column.number, item.box, item.box, item.turn, std::min(size, item.box.height())};
  }
  return place;
}

std::vector<SheetCell> cellsOf(const VNKTable& table, const std::vector<CharStyle>& styles) {
  std::vector<SheetCell> cells;
  std::vector<int> below(table.columns.size());  // rows that cells from above still reach over
  for (std::size_t row = 0; row < table.rows.size(); ++row) {
    std::size_t column = 0;
    const auto skip = [&] {
      for (; column < below.size() && below[column] > 0; ++column) --below[column];
    };
    for (const VNKTableCell& each : table.rows[row]) {
      skip();
      if (column >= below.size()) break;
      SheetCell cell{.row = static_cast<int>(row), .column = static_cast<int>(column)};
      cell.rowSpan = std::clamp(each.rowSpan, 1, static_cast<int>(table.rows.size() - row));
      for (cell.columnSpan = 0;
           column < below.size() && below[column] == 0 && cell.columnSpan < std::max(each.columnSpan, 1);
           ++column, ++cell.columnSpan)
        below[column] = cell.rowSpan - 1;
      SheetCell read = sheetReadCell(each.items, styles);
      cell.text = std::move(read.text);
      cell.bold = read.bold;
      cell.place = read.place;
      if (each.box.height() > 0) cell.place.box = each.box;
      cells.push_back(std::move(cell));
    }
    skip();
  }
  // Those without text stand on the page of the others beside them.
  const auto first = std::ranges::find_if(cells, [](const SheetCell& cell) { return !cell.text.empty(); });
  int page = first == cells.end() ? 0 : first->place.page;
  for (SheetCell& cell : cells) {
    if (cell.text.empty()) cell.place.page = page;
    page = cell.place.page;
  }
  return cells;
}

// A title, or a longer text, may end within a column of nearly all other rows: who sorts these has to find one column
// there, not two that are one in each row. Then it ends where that column does.
void joinColumns(SheetTable& table) {
  constexpr std::size_t kRare = 4;  // one row in so many, at most
  std::set<int> begins;
  for (const SheetCell& cell : table.cells) begins.insert(cell.column);
  for (int edge = static_cast<int>(table.columns.size()) - 1; edge > 0; --edge) {
    std::map<int, std::pair<SheetCell*, SheetCell*>> beside;  // what ends there in a row, and what begins
    std::size_t across = 0;
    bool high = false;
    for (SheetCell& cell : table.cells) {
      const int end = cell.column + cell.columnSpan;
      if (cell.column < edge && end > edge) across += static_cast<std::size_t>(cell.rowSpan);
      if (cell.column != edge && end != edge) continue;
      (end == edge ? beside[cell.row].first : beside[cell.row].second) = &cell;
      high |= cell.rowSpan > 1;
    }
    const auto endsLater = [&](const SheetCell* behind) {
      return behind && behind->columnSpan > 1 && begins.contains(edge + 1);
    };
    const auto endsBefore = [&](const SheetCell* before) {
      return before && before->columnSpan > 1 && begins.contains(edge - 1);
    };
    if (beside.empty() || high || across < kRare * beside.size() || !std::ranges::all_of(beside, [&](const auto& row) {
          return endsLater(row.second.second) || endsBefore(row.second.first);
        }))
      continue;
    for (const auto& [row, cells] : beside) {
      const auto [before, behind] = cells;
      const int step = endsLater(behind) ? 1 : -1;
      if (before) before->columnSpan += step;
      if (behind) behind->column += step, behind->columnSpan -= step;
    }
    begins.erase(edge);
  }
}

// Double lines leave columns and rows between them in which no cell begins, or only such that no letter has room in:
// all go on over them.
void dropUnused(SheetTable& table) {
  double line = HUGE_VAL;  // the lowest one
  for (const SheetCell& cell : table.cells)
    if (cell.place.line > 0) line = std::min(line, cell.place.line);
  std::erase_if(table.cells, [line](const SheetCell& cell) {
    const Rect& box = cell.place.box;
    return cell.text.empty() && box.height() > 0 && (box.height() < line || box.width() < line / 2);
  });
  // Where each column or row goes to, and the end of the last one.
  const auto move = [&table](std::size_t count, int SheetCell::*place, int SheetCell::*span) {
    std::vector<int> to(count + 1);
    for (const SheetCell& cell : table.cells) to[static_cast<std::size_t>(cell.*place) + 1] = 1;
    std::partial_sum(to.begin(), to.end(), to.begin());
    for (SheetCell& cell : table.cells) {
      const int end = to[static_cast<std::size_t>(cell.*place + cell.*span)];
      cell.*place = to[static_cast<std::size_t>(cell.*place)];
      cell.*span = end - cell.*place;
    }
    return to;
  };
  const std::vector<int> to = move(table.columns.size(), &SheetCell::column, &SheetCell::columnSpan);
  std::vector<double> columns(static_cast<std::size_t>(to.back()));
  for (std::size_t i = 0; i < table.columns.size() && !columns.empty(); ++i)
    columns[static_cast<std::size_t>(std::max(to[i + 1] - 1, 0))] += table.columns[i];
  table.columns = std::move(columns);
  table.rows = move(static_cast<std::size_t>(table.rows), &SheetCell::row, &SheetCell::rowSpan).back();
}

// People begin with the right column where most cells are read from there.
void turnRound(SheetTable& table) {
  int fromRight = 0, others = 0;
  for (const SheetCell& cell : table.cells) {
    const bool turned = std::ranges::any_of(cell.text, [](ichar c) { return vnkIsRtl(char32_t{c}); });
    fromRight += turned;
    others += !turned && vnkHasLetter(cell.text);
  }
  table.fromRight = fromRight > others;
  if (!table.fromRight) return;
  std::ranges::reverse(table.columns);
  for (SheetCell& cell : table.cells)
    cell.column = static_cast<int>(table.columns.size()) - cell.column - cell.columnSpan;
  std::ranges::sort(table.cells, {}, [](const SheetCell& cell) { return std::pair(cell.row, cell.column); });
}

// Cells in which texts stand beside each other are several. The last ones come first: the others keep their numbers.
void partCells(const VNKTable& table, double left, const std::vector<CharStyle>& styles, SheetTable& sheet) {
  std::vector<const VNKTableCell*> cells;
  for (const auto& row : table.rows)
    for (const VNKTableCell& cell : row) cells.push_back(&cell);
  if (cells.size() != sheet.cells.size()) return;  // some had no room
  for (std::size_t i = cells.size(); i-- > 0;) {
    std::vector<SheetCell> texts;
    for (const DItem& item : cells[i]->items)
      if (SheetCell text = sheetReadCell({item}, styles); !text.text.empty()) texts.push_back(std::move(text));
    if (sheetStandBeside(texts)) sheetPartCell(sheet, left, i, std::move(texts));
  }
}

void collect(const std::vector<DItem>& items, const std::vector<CharStyle>& styles, std::vector<SheetTable>& tables) {
  for (const DItem& item : items) {
    const VNKTable* found = std::get_if<VNKTable>(&item.what);
    if (!found) continue;
    std::optional<VNKTable> table = found->placed ? sheetReadPlaced(*found) : *found;
    if (!table) {
      for (const auto& row : found->rows)
        for (const VNKTableCell& cell : row) collect(cell.items, styles, tables);
      continue;
    }
    tables.push_back({sheetFindTitle(items, item, styles), table->columns, static_cast<int>(table->rows.size()),
                      cellsOf(*table, styles)});
    partCells(*table, item.box.left, styles, tables.back());
    for (SheetCell& cell : tables.back().cells) cell.place.column = item.column.number;
    joinColumns(tables.back());
    dropUnused(tables.back());
    turnRound(tables.back());
    for (const auto& row : table->rows)
      for (const VNKTableCell& cell : row) collect(cell.items, styles, tables);
  }
}

}  // namespace

SheetCell sheetReadCell(const std::vector<DItem>& items, const std::vector<CharStyle>& styles) {
  return {.text = textOf(items, styles), .bold = isBold(items, styles), .place = placeOf(items, styles)};
}

std::vector<SheetTable> sheetReadTables(const VNKContent& content, bool others) {
  std::vector<SheetTable> tables;
  collect(content.items, content.styles, tables);
  SheetTable rest = others ? sheetReadOthers(content) : SheetTable();
  tables.push_back(std::move(rest));
  sheetFindNumbers(tables, content.language);
  rest = std::move(tables.back());
  tables.pop_back();
  sheetTakeNear(tables, rest);
  if (others) {
    sheetJoinStacks(tables);
    sheetJoinPages(content, tables, rest);
    std::ranges::for_each(tables, dropUnused);
  }
  if (rest.cells.empty()) return tables;
  dropUnused(rest);
  rest.title = tables.empty() ? u"Text" : u"Other text";
  tables.push_back(std::move(rest));
  return tables;
}
