#include "talvek3/writers/sheetnumbers.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <map>
#include <optional>
#include <set>

#include "dkd/layout/dkreadfigure.h"
#include "talvek3/writers/sheetcells.h"

namespace {

// Any date of a document can tell for all of them.
DKTLDateOrder findDateOrder(const std::vector<SheetTable>& tables) {
  DKTLDateOrder order = DKTLDateOrder::Unknown;
  for (const SheetTable& table : tables) {
    for (const SheetCell& cell : table.cells) {
      const DKTLDateOrder own = dkTLGetDateOrder(cell.text);
      if (own == DKTLDateOrder::Unknown) continue;
      if (order != DKTLDateOrder::Unknown && order != own) return DKTLDateOrder::Unknown;
      order = own;
    }
  }
  return order;
}

// Accounts write losses in brackets: these have the decimals of the amounts around them.
bool meanLosses(const std::vector<std::optional<DKTLFigure>>& figures) {
  std::set<int> decimals;
  bool amounts = false;
  for (const std::optional<DKTLFigure>& each : figures) {
    if (!each || !(each->bracketed || each->grouped || each->money)) continue;
    decimals.insert(each->number.decimals);
    amounts |= each->grouped || each->money;
  }
  return amounts && decimals.size() == 1;
}

// "3.99", "(0.21)" and "3.78" below them: the sum says that it is one.
bool addUp(const std::vector<std::optional<DKTLFigure>>& figures) {
  constexpr std::size_t kMost = 12;  // rows
  constexpr double kLeast = 100;     // of the last digit: small ones are a sum by chance
  for (std::size_t first = 0; first < figures.size(); ++first) {
    double sum = 0;
    bool losses = false;
    for (std::size_t i = first; i < std::min(figures.size(), first + kMost); ++i) {
      if (!figures[i]) continue;
      const DKTLNumber& number = figures[i]->number;
      const double digit = std::pow(10, -number.decimals);
      if (losses && std::fabs(number.value) >= kLeast * digit && std::fabs(sum - number.value) < digit / 2) return true;
      losses |= figures[i]->bracketed;
      sum += number.value;
    }
  }
  return false;
}

// Accounts say "%" in the first row and in sums: figures between them with as many decimals are percentages, too. All
// are shown as they are then, and can be compared.
void shareScale(std::vector<std::optional<DKTLFigure>>& figures) {
  const auto isPercent = [](const DKTLFigure& figure) { return figure.number.format.ends_with('%'); };
  std::set<int> decimals;
  std::size_t percents = 0, all = 0;
  for (const std::optional<DKTLFigure>& each : figures) {
    if (!each) continue;
    if (all++ == 0 && !isPercent(*each)) return;
    percents += isPercent(*each);
    decimals.insert(each->number.decimals - (isPercent(*each) ? 2 : 0));
  }
  if (percents == all || decimals.size() != 1 || *decimals.begin() == 0) return;
  for (std::optional<DKTLFigure>& each : figures) {
    if (!each || !isPercent(*each)) continue;
    each->number.value *= 100;
    each->number.decimals -= 2;
    each->number.format.replace(each->number.format.size() - 1, 1, "\"%\"");
  }
}

// "5 mm" and "3 cm" are no 8.
bool haveOneMeasure(const std::vector<std::optional<DKTLFigure>>& figures) {
  std::set<istr> measures;
  for (const std::optional<DKTLFigure>& each : figures)
    if (each && !each->measure.empty()) measures.insert(each->measure);
  return measures.size() < 2;
}

// Three digits behind a sign are decimals or thousands.
enum class Behind : std::uint8_t { Decimals, Either, Thousands };

// A column has as many decimals everywhere, or none: "3.597" above "732" are thousands, and so is all that stands with
// "1.234.567". "0.783", "2.5" or "1200" beside them say that they aren't; above them "2026" is a heading.
Behind findBehind(ichar sign, const std::vector<SheetCell*>& column) {
  constexpr double kHundred = 100, kThousand = 1000;
  constexpr int kLeast = 4;  // "1.204", "2.315" and "813" can be two results and how many were asked
  int parted = 0, whole = 0;
  bool twice = false;
  for (const SheetCell* cell : column) {
    const std::optional<DKTLFigure> decimal = dkTLReadFigure(cell->text, sign), grouped = dkTLReadFigure(cell->text, 0);
    if (!grouped) {
      if (decimal) return Behind::Decimals;
      continue;
    }
    const double value = std::abs(grouped->number.value);
    if (!decimal)
      twice = true;
    else if (decimal->number.value != grouped->number.value)
      ++parted;
    else if (!grouped->grouped && value >= kThousand && parted + whole > 0)
      return Behind::Decimals;
    else if (!grouped->grouped && value >= kHundred && value < kThousand)
      ++whole;
  }
  return twice || (parted > 0 && whole > 0 && parted + whole >= kLeast) ? Behind::Thousands : Behind::Either;
}

using Columns = std::map<std::pair<int, int>, std::vector<SheetCell*>>;  // by where they begin, and by their spans

Columns columnsOf(SheetTable& table) {
  Columns columns;
  for (SheetCell& cell : table.cells) columns[{cell.column, cell.columnSpan}].push_back(&cell);
  return columns;
}

// Each number that tells has a vote, and so has each column.
ichar findDecimalSign(std::vector<SheetTable>& tables, const std::string& language) {
  int points = 0;
  for (SheetTable& table : tables) {
    for (const SheetCell& cell : table.cells) {
      const ichar sign = dkTLFindDecimalSign(cell.text);
      points += sign == u'.' ? 1 : sign == u',' ? -1 : 0;
    }
    for (const auto& [number, column] : columnsOf(table))
      points += (findBehind(u',', column) == Behind::Thousands) - (findBehind(u'.', column) == Behind::Thousands);
  }
  if (points != 0) return points > 0 ? u'.' : u',';
  constexpr std::array kWithPoints = {"en", "ja", "zh", "ko", "he", "th", "hi"};
  return language.empty() || std::ranges::find(kWithPoints, language.substr(0, 2)) != kWithPoints.end() ? u'.' : u',';
}

// Where many texts are codes, whatever else has only digits is one, too.
void findInColumn(const std::vector<SheetCell*>& column, ichar decimalSign, DKTLDateOrder order) {
  constexpr int kCodes = 4;  // one in so many makes the column theirs
  std::vector<std::optional<DKTLFigure>> figures;
  int numbers = 0, codes = 0;
  bool zeros = false, several = false, lists = false;
  for (SheetCell* cell : column) {
    cell->number = dkTLReadDate(cell->text, order);
    figures.push_back(cell->number ? std::nullopt : dkTLReadFigure(cell->text, decimalSign));
    several |= !cell->number && !figures.back() && dkTLHasFigures(cell->text, decimalSign);
    lists |= !figures.back() && dkTLIsNumberList(cell->text);
    if (cell->number || cell == column.front()) continue;
    zeros |= !figures.back() && dkTLKeepsZeros(cell->text);
    if (figures.back())
      ++numbers;
    else if (!cell->text.starts_with(u'+') &&  // a phone says nothing of what stands below it
             dkTLIsCode(cell->text) && !dkTLIsRange(cell->text, decimalSign))
      ++codes;
  }
  shareScale(figures);
  const bool losses = meanLosses(figures) || addUp(figures), oneMeasure = haveOneMeasure(figures),
             allCodes = zeros || lists || kCodes * codes > numbers + codes;
  for (std::size_t i = 0; i < column.size(); ++i) {
    const std::optional<DKTLFigure>& figure = figures[i];
    const bool listed = lists && figure && figure->grouped;  // "413,424" beside longer lists is one, too
    if (figure && !listed && (figure->sure || !allCodes) && (!figure->bracketed || losses) &&
        !(figure->apart && several) && (figure->measure.empty() || oneMeasure))
      column[i]->number = figure->number;
  }
}

}  // namespace

void sheetFindNumbers(std::vector<SheetTable>& tables, const std::string& language) {
  const ichar decimalSign = findDecimalSign(tables, language);
  const DKTLDateOrder order = findDateOrder(tables);
  for (SheetTable& table : tables) {
    const Columns columns = columnsOf(table);
    std::map<Columns::key_type, Behind> behind;
    for (const auto& [number, column] : columns) behind[number] = findBehind(decimalSign, column);
    const auto has = [&behind](Behind what) {
      return std::ranges::any_of(behind, [what](const auto& each) { return each.second == what; });
    };
    // What one column tells holds for the others, unless one of them tells otherwise.
    const bool thousands = has(Behind::Thousands) && !has(Behind::Decimals);
    for (const auto& [number, column] : columns)
      findInColumn(column, thousands || behind[number] == Behind::Thousands ? ichar(0) : decimalSign, order);
  }
}
