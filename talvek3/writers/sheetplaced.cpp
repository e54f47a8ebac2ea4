#include "talvek3/writers/sheetplaced.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "dkd/layout/dkfigures.h"
#include "global/ichartype.h"

namespace {

istr textOf(const DItem& item) {
  istr text;
  if (const auto* para = std::get_if<ParaInfo>(&item.what))
    for (const TextRun& run : para->runs) text += run.text;
  return text;
}
// A number with its sign or unit, but no "3 to 5", nor "Tax 21%".
bool isAmount(istrview text) {
  constexpr std::size_t kLongest = 20;
  constexpr std::ptrdiff_t kUnit = 3;  // letters
  const auto isDigit = [](ichar c) { return vnkIsDigit(char32_t{c}); };
  const auto isLetter = [](ichar c) { return vnkIsAlpha(char32_t{c}); };
  const auto first = std::ranges::find_if(text, isDigit);
  if (first == text.end() || text.size() > kLongest || std::ranges::count_if(text, isLetter) > kUnit) return false;
  const auto end = std::find_if(text.rbegin(), text.rend(), isDigit).base();
  istrview before = text.substr(0, static_cast<std::size_t>(first - text.begin()));
  while (!before.empty() && before.back() == u' ') before.remove_suffix(1);
  return std::none_of(first, end, isLetter) && (!vnkHasLetter(before) || dkTLIsCurrency(before));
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

// How a row of amounts is read: "Total" and what it is.
struct NamedRow {
  explicit NamedRow(const std::vector<VNKTableCell>& row) {
    constexpr std::ptrdiff_t kMostWords = 6;
    bool name = false;
    for (const VNKTableCell& cell : row) {
      for (const DItem& item : cell.items) {
        const istr text = textOf(item);
        if (isAmount(text)) {
          amounts += name;
          money |= name && dkTLIsMoney(text);
        } else if (vnkHasLetter(text)) {
          name = true;
          wordy |= std::ranges::count(text, u' ') >= kMostWords;
        }
      }
    }
  }
  std::size_t amounts = 0;  // behind a name
  bool money = false;       // among them
  bool wordy = false;       // running text stands beside them
};

// A single row may be the head of the page, or belong to a drawing, unless it says money or has many figures.
bool saysAmounts(const std::vector<std::vector<VNKTableCell>>& rows) {
  constexpr std::size_t kMany = 3;
  std::vector<NamedRow> read(rows.begin(), rows.end());
  if (std::ranges::any_of(read, &NamedRow::wordy)) return false;
  const auto named = std::ranges::count_if(read, [](const NamedRow& row) { return row.amounts > 0; });
  return named > 1 ? 2 * named >= std::ssize(rows)
                   : rows.size() == 1 && (read.front().money || read.front().amounts >= kMany);
}

}  // namespace

std::optional<VNKTable> sheetReadPlaced(const VNKTable& placed) {
  VNKTable table = placed;
  table.rows.clear();
  for (const auto& row : placed.rows) std::ranges::move(partRow(row), std::back_inserter(table.rows));
  return saysAmounts(table.rows) ? std::optional(std::move(table)) : std::nullopt;
}

namespace {

// Where the last texts of its rows end.
std::optional<double> endOf(const VNKTable& table) {
  std::optional<double> end;
  for (const auto& row : table.rows)
    for (const DItem& item : row.empty() ? std::vector<DItem>() : row.back().items)
      if (isAmount(textOf(item))) end = std::max(end.value_or(0), item.box.right);
  return end;
}

bool isSum(const std::vector<VNKTableCell>& row) {
  return row.size() == 2 && NamedRow(row).amounts == 1 && row.back().items.size() == 1;
}

}  // namespace

bool sheetJoinSums(const DItem& above, const DItem& below, VNKTable& table, const VNKTable& sums) {
  constexpr double kSame = 4, kFarthest = 36;  // points between the ends of amounts, and between the two
  const std::optional<double> end = endOf(table), own = endOf(sums);
  const double white = above.box.bottom - below.box.top;
  if (table.columns.size() < 2 || above.page != below.page || !(above.box.height() > 0) || !end || !own ||
      std::fabs(*end - *own) > kSame || std::fabs(white) > kFarthest || below.box.left < above.box.left - kSame ||
      !std::ranges::all_of(sums.rows, isSum))
    return false;
  for (const auto& row : sums.rows) {
    table.rows.emplace_back(table.columns.size() - 2);
    std::ranges::copy(row, std::back_inserter(table.rows.back()));
  }
  return true;
}

namespace {

bool isShortName(istrview text) {
  constexpr std::ptrdiff_t kMostBlanks = 4;
  constexpr std::size_t kLongest = 40;
  return vnkHasLetter(text) && text.size() <= kLongest && std::ranges::count(text, u' ') <= kMostBlanks;
}

// Dots lead to a figure, or a tab that stands for them.
istr behindDots(istr text) {
  constexpr istrview kDots = u"...";
  if (const std::size_t tab = text.rfind(u'\t'); tab != istr::npos)
    text.erase(0, tab + 1);
  else if (const std::size_t dots = text.rfind(kDots); dots != istr::npos)
    text.erase(0, dots + kDots.size());
  return text.erase(0, text.find_first_not_of(u" \u00A0"));
}

// Right above a table, or beside its rows.
bool isNear(const DItem& item, const DItem& table) {
  constexpr double kAbove = 1.2, kBeside = 60;  // times the height of a line; points
  const Rect &text = item.box, &rows = table.box;
  const double line = text.height(), middle = rectCentre(text).y;
  const bool above = text.bottom > rows.top - line / 2 && text.bottom < rows.top + kAbove * line &&
                     text.right > rows.left && text.left < rows.right;
  const bool beside =
      middle < rows.top && middle > rows.bottom && text.right > rows.left - kBeside && text.left < rows.right + kBeside;
  return item.page == table.page && (above || beside);
}

}  // namespace

SheetLeft sheetFindLeft(const VNKContent& content) {
  std::vector<const DItem*> tables, others;
  for (const DItem& item : content.items) {
    const auto* table = std::get_if<VNKTable>(&item.what);
    if (table && (!table->placed || sheetReadPlaced(*table))) {
      tables.push_back(&item);
      continue;
    }
    others.push_back(&item);
    if (!table) continue;
    for (const auto& row : table->rows)
      for (const VNKTableCell& cell : row)
        for (const DItem& each : cell.items) others.push_back(&each);
  }
  SheetLeft left;
  for (const DItem* item : others) {
    istr text = textOf(*item);
    if (istr figure = behindDots(text); isAmount(figure))
      left.figures.push_back(std::move(figure));
    else if (isShortName(text) &&
             std::ranges::any_of(tables, [item](const DItem* table) { return isNear(*item, *table); }))
      left.names.push_back(std::move(text));
  }
  return left;
}
