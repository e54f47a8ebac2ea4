#include "talvek3/writers/sheetplaced.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "global/ichartype.h"

namespace {

istr textOf(const DItem& item) {
  istr text;
  if (const auto* para = std::get_if<ParaInfo>(&item.what))
    for (const TextRun& run : para->runs) text += run.text;
  return text;
}
bool isAmount(istrview text) {
  constexpr std::size_t kLongest = 20;
  constexpr std::ptrdiff_t kUnit = 3;  // letters
  const auto letters = std::ranges::count_if(text, [](ichar c) { return vnkIsAlpha(char32_t{c}); });
  return text.size() <= kLongest && letters <= kUnit && vnkHasDigit(text);
}

// Each line of texts beside each other is a row: a cell may have several that stand below each other.
std::vector<std::vector<VNKTableCell>> partRow(const std::vector<VNKTableCell>& row) {
  const auto most = std::ranges::max_element(row, {}, [](const VNKTableCell& cell) { return cell.items.size(); });
  if (most == row.end() || most->items.size() < 2) return {row};
  std::vector<std::vector<VNKTableCell>> rows(most->items.size(), row);
  for (auto& each : rows)
    for (VNKTableCell& cell : each) cell.items.clear(), cell.rowSpan = 1;
  for (std::size_t column = 0; column < row.size(); ++column) {
    for (const DItem& item : row[column].items) {
      const auto distance = [&item](const DItem& line) {
        return std::fabs(rectCentre(line.box).y - rectCentre(item.box).y);
      };
      const auto line = std::ranges::min_element(most->items, {}, distance);
      if (distance(*line) > item.box.height() / 2) return {row};
      rows[static_cast<std::size_t>(line - most->items.begin())][column].items.push_back(item);
    }
  }
  return rows;
}

// Whether a name and an amount stand in a row.
bool isNamed(const std::vector<VNKTableCell>& row) {
  bool name = false, amount = false;
  for (const VNKTableCell& cell : row) {
    for (const DItem& item : cell.items) {
      const istr text = textOf(item);
      (isAmount(text) ? amount : name) |= isAmount(text) || vnkHasLetter(text);
    }
  }
  return name && amount;
}

}  // namespace

std::optional<VNKTable> sheetReadPlaced(const VNKTable& placed) {
  VNKTable table = placed;
  table.rows.clear();
  for (const auto& row : placed.rows) std::ranges::move(partRow(row), std::back_inserter(table.rows));
  return 2 * std::ranges::count_if(table.rows, isNamed) >= std::ssize(table.rows) ? std::optional(std::move(table))
                                                                                  : std::nullopt;
}

std::vector<istr> sheetFindLeft(const VNKContent& content) {
  std::vector<istr> left;
  const auto add = [&left](const DItem& item) {
    if (istr text = textOf(item); isAmount(text)) left.push_back(std::move(text));
  };
  for (const DItem& item : content.items) {
    add(item);
    const auto* table = std::get_if<VNKTable>(&item.what);
    if (!table || !table->placed || sheetReadPlaced(*table)) continue;
    for (const auto& row : table->rows)
      for (const VNKTableCell& cell : row) std::ranges::for_each(cell.items, add);
  }
  return left;
}
