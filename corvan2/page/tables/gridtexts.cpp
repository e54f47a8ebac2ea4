#include "corvan2/page/tables/gridtexts.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/linefacts.h"
#include "dkd/font/dkfont.h"
#include "dkd/layout/dkfigures.h"
#include "dkd/layout/dklists.h"
#include "global/icharcase.h"
#include "global/ichartype.h"
#include "global/vnkmiddle.h"

namespace {

constexpr std::size_t kManyRows = 6;  // of which fewer can be alike by chance
constexpr double kTouches = 0.08;     // ems between the parts of a word
constexpr double kSameEdge = 1.5;     // points; menus set by hand fall apart with less
constexpr double kMisread = 0.2;      // ems; the line beside a recognised word may be taken for its last sign

}  // namespace

VNKGridTexts::VNKGridTexts(const VNKPage& page, const VNKGrid& grid)
    : rows_(grid.rows.size() - 1), columns_(grid.columns.size() - 1), texts_(rows_ * columns_), lines_(columns_) {
  for (const VNKWord& word : page.words) {
    if (word.turn != grid.turn || word.blank || vnkWordIsRule(page, word)) continue;
    const int cell = vnkGridFindCell(grid, vnkWordGetMiddle(word));
    if (cell < 0) continue;
    const VNKGridCell& found = grid.cells[static_cast<std::size_t>(cell)];
    Text& text = texts_[static_cast<std::size_t>(found.column) * rows_ + static_cast<std::size_t>(found.row)];
    const istrview letters = vnkWordText(page, word);
    const bool touches = !text.IsEmpty() && std::fabs(word.base - text.base) < 1 &&
                         std::fabs(word.left - text.lastRight) < kTouches * word.size;
    text.word = text.IsEmpty() || (touches && text.words == 1) ? text.word.append(letters) : istr();
    text.value = vnkReadWhole(text.word);
    text.bold &= dkFontStyleIsBold(dkFontGetStyleCode(word.text->font));
    text.all.append(touches ? u"" : u" ").append(letters);
    text.number = vnkIsNumber(text.all);
    text.whole = found.columnSpan > 1;
    const bool dots = letters.find_first_not_of(u"\u2026\u00B7._ ") == istrview::npos;
    if (dots)
      text.dots += letters.size();
    else if (!touches)
      text.fixed += vnkPageIsFixedFont(page, word.text->font);
    text.words += !touches && (!dots || text.IsEmpty());
    text.left = std::min(text.left, word.left);
    text.right = std::max(text.right, word.right);
    text.size = word.size;
    if (!text.whole) lines_[static_cast<std::size_t>(found.column)].try_emplace(std::round(word.base), word.size);
    if ((word.text->mode & 3) == 3) text.inexact = kMisread * word.size;
    if (word.base > text.top + 1) text.top = word.base, text.firstWord = word.right - word.left;
    if (word.base < text.base - 1) text.base = word.base, text.lastRight = word.right, ++text.lines;
    if (word.base < text.base + 1) text.lastRight = std::max(text.lastRight, word.right);
  }
}

VNKGridTexts::Column VNKGridTexts::columnOf(std::size_t column) const {
  Column texts;  // none where a list has no such column
  for (std::size_t row = 0; column < columns_ && row < rows_; ++row)
    if (const Text& text = at(column, row); !text.IsEmpty() && !text.whole) texts.push_back(&text);
  return texts;
}

// Rows of figures that nothing names are no contents, though these may be sorted.
bool VNKGridTexts::isAllFigures() const {
  constexpr std::size_t kLeast = 3;  // columns
  return columns_ >= kLeast &&
         std::ranges::all_of(texts_, [](const Text& text) { return text.IsEmpty() || text.number; });
}

// Whether a long list goes on beside itself, below the same names again.
bool VNKGridTexts::goesOnBeside() const {
  for (std::size_t width = 2; 2 * width <= columns_; ++width) {
    if (columns_ % width > 0) continue;
    bool same = true;
    for (std::size_t i = 0; i < columns_ && same; ++i) {
      const Text &name = at(i, 0), &first = at(i % width, 0);
      same = vnkHasLetter(name.all) && name.all == first.all;
    }
    if (same) return true;
  }
  return false;
}

// Dots lead from a title to its page, or to the number of a line to fill in, and in a table from the name of a row to
// several values.
bool VNKGridTexts::isContents() const {
  constexpr std::size_t kMostDots = 4;  // in each row; contents have more
  constexpr std::size_t kValues = 2;    // columns behind each one with dots
  constexpr std::size_t kNothing = 3;   // dots by themselves, in place of a value
  if (goesOnBeside()) return false;
  std::size_t dots = 0, values = 0;
  bool leads = false;
  for (std::size_t i = 0; i < columns_; ++i) {
    std::size_t own = 0;
    for (std::size_t row = 0; row < rows_; ++row)
      if (const Text& text = at(i, row); text.words > 1 || text.dots > kNothing) own += text.dots;
    dots += own;
    const Column column = columnOf(i);
    if (own < kMostDots * rows_ / 2) {
      values += 2 * column.size() > rows_ && !hasPages(column);
      continue;
    }
    if (leads && values < kValues) break;
    leads = true;
    values = 0;
  }
  return dots >= kMostDots * rows_ && (!leads || values < kValues);
}

std::size_t VNKGridTexts::CountFigures() const {
  std::size_t values = 0;
  for (std::size_t i = 1; i < columns_; ++i) {
    const Column column = columnOf(i);
    values += column.size() >= kManyRows && 4 * std::ranges::count_if(column, &Text::number) >= 3 * std::ssize(column);
  }
  return values;
}

// Program text has no columns of numbers, unlike what else is typed in letters of one width.
bool VNKGridTexts::IsTable(double leastFilled) const {
  constexpr std::size_t kLeastCells = 5;
  std::vector<std::size_t> rows(rows_), columns(columns_);
  std::size_t cells = 0, all = 0, words = 0, fixed = 0;
  for (std::size_t column = 0; column < columns_; ++column) {
    for (std::size_t row = 0; row < rows_; ++row) {
      const Text& text = at(column, row);
      ++all;
      if (text.IsEmpty()) continue;
      ++cells;
      ++rows[row];
      ++columns[column];
      words += text.words;
      fixed += text.fixed;
    }
  }
  // What a row says in several lines may have a row for each of them.
  for (std::size_t row = hasAmounts() ? rows_ : 0; row-- > 1;)
    if (rows[row] == 1 && isNextLine(row))
      rows.erase(rows.begin() + static_cast<std::ptrdiff_t>(row)), --cells, all -= columns_;
  const auto several = [](std::size_t count) { return count > 1; };
  return 2 * std::ranges::count_if(rows, several) > std::ssize(rows) && std::ranges::count_if(columns, several) > 1 &&
         static_cast<double>(cells) >= leastFilled * static_cast<double>(all) && cells >= kLeastCells && !areItems() &&
         !isNumbered() && !isContents() &&
         (2 * fixed < words || CountFigures() > 1 || (CountFigures() > 0 && hasBoldHeads()) || hasAmounts());
}

// Whether the only text of a row goes on from the one above it. In the first column it is a name.
bool VNKGridTexts::isNextLine(std::size_t row) const {
  for (std::size_t column = 1; column < columns_; ++column)
    if (!at(column, row).IsEmpty())
      return !at(column, row - 1).IsEmpty() && vnkIsNear(at(column, row - 1).left, at(column, row).left);
  return false;
}

bool VNKGridTexts::HasHeading() const {
  return namesColumns(0);
}

bool VNKGridTexts::namesColumns(std::size_t row) const {
  constexpr std::size_t kLeast = 3;
  for (std::size_t column = 0; column < columns_; ++column)
    if (const Text& text = at(column, row); text.IsEmpty() || text.whole || text.number || vnkIsValue(text.all))
      return false;
  return columns_ >= kLeast;
}

bool VNKGridTexts::HasNamedColumns() const {
  constexpr std::ptrdiff_t kUnit = 3;  // letters
  const auto isAmount = [](const Text* text) {
    return vnkHasDigit(text->all) &&
           std::ranges::count_if(text->all, [](ichar c) { return vnkIsAlpha(char32_t{c}); }) <= kUnit;
  };
  const Column amounts = columnOf(columns_ - 1);
  return HasHeading() && 2 * amounts.size() > rows_ && std::all_of(amounts.begin() + 1, amounts.end(), isAmount) &&
         !AreListsBeside();
}

bool VNKGridTexts::HasTitle() const {
  constexpr std::size_t kLeastRows = 3;
  std::size_t texts = 0;
  for (std::size_t column = 0; column < columns_; ++column) texts += !at(column, 0).IsEmpty();
  return rows_ >= kLeastRows && texts == 1 && !at(0, 0).IsEmpty() && namesColumns(1);
}

bool VNKGridTexts::IsHead() const {
  constexpr std::size_t kMost = 4;  // rows
  return rows_ <= kMost &&
         std::ranges::none_of(texts_, [](const Text& text) { return !text.IsEmpty() && text.number; });
}

bool VNKGridTexts::HasNamedFigures() const {
  std::size_t named = 0;
  for (std::size_t row = 0; row < rows_; ++row)
    named += vnkHasLetter(at(0, row).all) && !at(columns_ - 1, row).IsEmpty() && at(columns_ - 1, row).number;
  return named >= kManyRows && 3 * named >= 2 * rows_;
}

bool VNKGridTexts::HasNamedMoney() const {
  for (std::size_t row = 0; row < rows_; ++row)
    if (vnkHasLetter(at(0, row).all) && dkTLIsMoney(at(columns_ - 1, row).all)) return true;
  return false;
}

// A list whose bullets or numbers stand in a column of their own. Before values such numbers are values, too.
bool VNKGridTexts::areItems() const {
  const Column labels = columnOf(0);
  for (std::size_t i = 1; i < columns_; ++i)
    if (hasValues(columnOf(i))) return false;
  const auto isCount = [](const Text* text) { return text->value >= 0; };  // of something
  const auto isLabel = [](const Text* text) {
    const std::size_t first = std::min(text->all.find_first_not_of(u" \u00A7"), text->all.size());
    const istrview label = istrview(text->all).substr(first);
    return dkTLIsLabel(label) || vnkReadWhole(label) >= 0;
  };
  return labels.size() > 2 && !std::ranges::all_of(labels, isCount) && std::ranges::all_of(labels, isLabel);
}

// A listing, or a list: what stands before its rows only counts them. Those of a table have values, too.
bool VNKGridTexts::isNumbered() const {
  for (std::size_t column = 0; column < columns_; ++column) {
    std::size_t counted = 0, others = 0;
    int next = 0;
    for (std::size_t row = 0; row < rows_; ++row) {
      const Text& text = at(column, row);
      if (text.IsEmpty() || text.whole) {
        next += next > 0 && columns_ > 2;  // items go on over several rows; those of forms have more columns
        continue;
      }
      (text.value > 0 && (next == 0 || text.value == next) ? counted : others) += 1;
      next = text.value + 1;
    }
    if (counted < 2 || others > 0) continue;
    bool values = false;
    for (std::size_t i = 0; i < columns_; ++i) values |= i != column && hasValues(columnOf(i));
    return !values || columns_ < 4;
  }
  return false;
}

// Of a table of contents; the first ones may have Roman numbers.
bool VNKGridTexts::hasPages(const Column& column) const {
  std::vector<int> values;
  for (const Text* text : column)
    if (text->word.empty() || text->word.find_first_not_of(u"ivxl") != istr::npos) values.push_back(text->value);
  return column.size() > 2 && !values.empty() && values.front() > 0 && std::ranges::is_sorted(values);
}

// Spreadsheets set words at the left of a column, and figures at its right.
bool VNKGridTexts::isAligned(const Column& column) {
  const auto most = [&](auto getEdge, auto isWanted) {
    std::size_t best = 0;
    for (const Text* text : column) {
      const auto same = [&](const Text* other) {
        return isWanted(*other) && std::fabs(getEdge(*text) - getEdge(*other)) < kSameEdge + text->inexact;
      };
      if (isWanted(*text)) best = std::max(best, static_cast<std::size_t>(std::ranges::count_if(column, same)));
    }
    return best;
  };
  const auto left = [](const Text& text) { return text.left; };
  const auto right = [](const Text& text) { return text.right; };
  const auto all = [](const Text&) { return true; };
  const auto isNumber = [](const Text& text) { return text.number; };
  const std::size_t words = most(left, std::not_fn(isNumber)), figures = most(right, isNumber);
  const std::size_t aligned = std::max({most(left, all), most(right, all),
                                        most([](const Text& text) { return (text.left + text.right) / 2; }, all),
                                        words >= kManyRows / 2 && figures >= kManyRows / 2 ? words + figures : 0});
  return column.size() < 3 || 4 * aligned >= 3 * column.size();
}

// Numbers, what begins with digits, or codes that are all as long as each other.
bool VNKGridTexts::hasValues(const Column& column) {
  constexpr std::size_t kLongestCode = 4;
  const auto isDigit = [](ichar c) { return vnkIsDigit(char32_t{c}); };
  const auto isCode = [&](const Text* text) {
    return text->word.size() > 1 && text->word.size() <= kLongestCode &&
           text->word.size() == column.front()->word.size() &&
           std::ranges::all_of(text->word, [&](ichar c) { return (c >= u'A' && c <= u'Z') || isDigit(c); });
  };
  const auto begins = [&](const Text* text) { return !text->word.empty() && isDigit(text->word[0]); };
  return column.size() > 2 && (3 * std::ranges::count_if(column, &Text::number) > 2 * std::ssize(column) ||
                               std::ranges::all_of(column, isCode) || std::ranges::all_of(column, begins));
}

// Prices, times and dates, and few words such as "closed".
bool VNKGridTexts::hasPrices(const Column& column) {
  const auto isPrice = [](const Text* text) { return text->lines == 1 && vnkIsValue(text->all); };
  return column.size() > 2 && 3 * std::ranges::count_if(column, isPrice) >= 2 * std::ssize(column);
}

// Of money in the last column, such as those on a receipt, perhaps below its name.
bool VNKGridTexts::hasAmounts() const {
  Column column = columnOf(columns_ - 1);
  if (HasHeading()) column.erase(column.begin());
  const auto isAmount = [](const Text* text) {
    constexpr std::size_t kCents = 2;  // digits
    const std::size_t last = text->all.find_last_of(u".,");
    return text->lines == 1 && vnkIsValue(text->all) && last != istr::npos && last + kCents + 1 == text->all.size();
  };
  return column.size() > 2 && std::ranges::all_of(column, isAmount);
}

// `values`: the number of columns with values; `last`: whether the last one has some.
bool VNKGridTexts::isRegular(std::size_t& values, bool& last) const {
  bool groups = false;
  constexpr std::size_t kMostOfContents = 2;  // columns of numbers behind the first one
  const bool mayCount = isAllFigures() || goesOnBeside() || CountFigures() > kMostOfContents;
  for (std::size_t i = 0; i < columns_; ++i) {
    const Column column = columnOf(i);
    const bool aligned = isAligned(column);
    groups |= !aligned;
    if ((i > 0 && (!aligned || (!mayCount && hasPages(column)))) || isRunningText(i)) return false;
    last = hasValues(column) || hasPrices(column);
    values += last;
  }
  return !groups || (values > 1 && last);
}

// As columns of running text are.
bool VNKGridTexts::isWordy() const {
  constexpr std::size_t kFew = 2;  // words in a cell
  std::size_t words = 0, cells = 0;
  for (const Text& text : texts_) words += text.words, cells += !text.IsEmpty();
  return words > kFew * cells;
}

bool VNKGridTexts::hasBoldHead(const Column& column) {
  return column.front()->bold && std::ranges::none_of(column.begin() + 1, column.end(), &Text::bold);
}

// Rows of names, tasks and places below a bold head that names them, without a gap.
bool VNKGridTexts::hasBoldHeads() const {
  constexpr std::size_t kLeastRows = 4;
  for (std::size_t i = 0; i < columns_; ++i)
    if (const Column column = columnOf(i); column.size() < rows_ || column.front()->number || !hasBoldHead(column))
      return false;
  return rows_ >= kLeastRows;
}

// Words with their meanings, years with jobs, days with hours: row after row says one short thing of another. What is
// named is of one kind then, words or figures, while addresses beside each other have both, and running text fills its
// lines.
bool VNKGridTexts::hasPairs() const {
  constexpr std::size_t kLeastRows = 3, kFewWords = 5;
  constexpr double kRoom = 1;  // ems that are left before the next column
  const Column names = columnOf(0), others = columnOf(1);
  if (columns_ != 2 || rows_ < kLeastRows || names.size() != rows_ || others.size() != rows_) return false;
  const auto countFigures = [](const Column& column) {
    return std::ranges::count_if(column, [](const Text* text) { return vnkHasDigit(text->all); });
  };
  const std::ptrdiff_t figures = countFigures(names);
  if (figures != 0 && figures != std::ssize(names)) return false;
  if (rows_ == kLeastRows && figures + countFigures(others) == 0) return false;  // so do names, streets and towns
  double begin = HUGE_VAL;
  for (const Text* text : others) begin = std::min(begin, text->left);
  std::size_t full = 0, wide = 0, apart = 0;
  for (std::size_t row = 0; row < rows_; ++row) {
    if (names[row]->lines > 1 || others[row]->lines > 1) return false;
    wide += names[row]->words > kFewWords;
    apart += others[row]->left > begin + kVNKNear;
    full += row > 0 && names[row - 1]->lastRight + names[row]->firstWord > begin - kRoom * names[row]->size;
  }
  return 2 * full < rows_ && 2 * wide < rows_ && apart == 0;
}

namespace {

// White between two groups of lines in a column.
struct Gap {
  double top, bottom;
  double next;  // the baseline below it
};

// Lines that only others beside them part, in cells that have none here, are as far apart as several lines.
std::vector<Gap> findGaps(const std::map<double, double, std::greater<>>& lines) {
  constexpr double kMore = 1.3, kWhole = 0.12;  // times the distance of lines; of that, from several lines
  std::vector<double> steps;
  for (auto line = lines.begin(), next = line; line != lines.end() && ++next != lines.end(); line = next)
    steps.push_back(line->first - next->first);
  std::vector<Gap> gaps;
  if (steps.empty()) return gaps;
  const double leading = vnkGetMiddle(steps);
  for (auto line = lines.begin(), next = line; ++next != lines.end(); line = next) {
    const double count = (line->first - next->first) / leading;
    if (count > kMore && std::fabs(count - std::round(count)) > kWhole)
      gaps.push_back(
          {line->first - kVNKBlockDown * line->second, next->first + kVNKBlockUp * next->second, next->first});
  }
  return gaps;
}

}  // namespace

// Addresses and other short texts below each other, in columns that each go on by themselves: a row of a table ends at
// one height in all of them, and the next one begins so, though some of its cells may be empty. Clauses do so by
// chance.
bool VNKGridTexts::partAtOtherHeights() const {
  constexpr double kShared = 0.5;    // of the narrower white
  constexpr std::size_t kLeast = 4;  // times that columns disagree
  std::vector<std::vector<Gap>> gaps;
  for (const auto& lines : lines_) {
    const auto endsRow = [&](const Gap& gap) {
      return std::ranges::any_of(lines_, [&](const auto& others) {
        return &others != &lines &&
               std::ranges::any_of(others, [&gap](const auto& line) { return vnkIsNear(line.first, gap.next); });
      });
    };
    gaps.push_back(findGaps(lines));
    if (!isWordy()) std::erase_if(gaps.back(), endsRow);
  }
  std::size_t alike = 0, apart = 0;
  for (std::size_t i = 0; i < columns_; ++i)
    for (const Gap& gap : gaps[i])
      for (std::size_t other = 0; other < columns_; ++other) {
        if (other == i || lines_[other].empty() || lines_[other].begin()->first < gap.top ||
            lines_[other].rbegin()->first > gap.bottom)
          continue;
        const bool same = std::ranges::any_of(gaps[other], [&gap](const Gap& each) {
          const double shared = std::min(gap.top, each.top) - std::max(gap.bottom, each.bottom);
          return shared > kShared * std::min(gap.top - gap.bottom, each.top - each.bottom);
        });
        ++(same ? alike : apart);
      }
  return apart >= kLeast && 2 * apart >= alike;
}

// Names, streets and towns beside each other: in each column some lines have figures, and others none. Of a table, one
// column at least has cells of one kind.
bool VNKGridTexts::areAddresses() const {
  constexpr std::size_t kFewest = 4, kMost = 9;  // rows
  if (rows_ < kFewest || rows_ > kMost) return false;
  for (std::size_t i = 0; i < columns_; ++i) {
    const Column column = columnOf(i);
    if (std::ranges::any_of(column, &Text::number)) return false;
    const auto with = std::ranges::count_if(column, [](const Text* text) { return vnkHasDigit(text->all); });
    if (with < 1 || std::ssize(column) - with < 2) return false;
  }
  return true;
}

bool VNKGridTexts::AreListsBeside() const {
  return areAddresses() || findOtherRows() < columns_;
}

bool VNKGridTexts::IsList() const {
  return areItems() || isNumbered() || AreListsBeside() || partAtOtherHeights();
}

bool VNKGridTexts::StandsAlone() const {
  std::size_t values = 0;
  bool last = false;
  return !AreListsBeside() && isRegular(values, last) && (values > 0 || !partAtOtherHeights()) &&
         (columns_ > 2
              ? values > 0 || (rows_ >= kManyRows && !(isWordy() && runsOn(false)))
              : (values > 0 && (rows_ >= kManyRows || hasPrices(columnOf(1)) || hasBoldHeads())) || hasPairs());
}

bool VNKGridTexts::StandsAloneWithLines() const {
  std::size_t values = 0;
  bool last = false;
  return !AreListsBeside() && isRegular(values, last) && (values > 0 || !partAtOtherHeights()) &&
         (columns_ > 2 ? values > 0 || rows_ >= kManyRows : last && rows_ >= kManyRows) &&
         !runsOn(values > 0 && HasHeading());
}

// Whether two texts of a row begin, end or have their middle at one height.
bool VNKGridTexts::areLevel(std::size_t column, std::size_t other, std::size_t row) const {
  const Text &a = at(column, row), &b = at(other, row);
  return vnkIsNear(a.top, b.top) || vnkIsNear(a.base, b.base) || vnkIsNear(a.top + a.base, b.top + b.base);
}

// The first column whose rows aren't those of the columns before it: sums beside an address stand at other heights than
// its lines, though each sum is level with its name.
std::size_t VNKGridTexts::findOtherRows() const {
  const auto hasText = [this](std::size_t column, std::size_t row) {
    return !at(column, row).IsEmpty() && !at(column, row).whole;
  };
  const auto isInRow = [this](std::size_t i, std::size_t k, std::size_t row) {  // forms place each column by itself
    return vnkIsInRow(at(i, row).base, at(k, row).base, at(i, row).size);
  };
  for (std::size_t second = 1; second < columns_; ++second) {
    std::size_t beside = 0, apart = 0;
    for (std::size_t row = 0; row < rows_; ++row) {
      bool any = false, level = false;
      for (std::size_t i = 0; i < second; ++i)
        for (std::size_t k = second; k < columns_; ++k)
          if (hasText(i, row) && hasText(k, row)) any = true, level |= areLevel(i, k, row) || isInRow(i, k, row);
      beside += any;
      apart += any && !level;
    }
    if (apart > 1 && 2 * apart > beside) return second;
  }
  return columns_;
}

// Whether most texts of a column begin, end or have their middle as high as one beside them.
bool VNKGridTexts::standsInRows(std::size_t column) const {
  std::size_t all = 0, alike = 0;
  for (std::size_t row = 0; row < rows_; ++row) {
    const Text& text = at(column, row);
    if (text.IsEmpty() || text.whole) continue;
    bool beside = false, same = false;
    for (std::size_t i = 0; i < columns_; ++i) {
      const Text& other = at(i, row);
      if (i == column || other.IsEmpty() || other.whole) continue;
      beside = true;
      same |= areLevel(column, i, row);
    }
    all += beside;
    alike += same;
  }
  return 2 * alike >= all;
}

std::pair<std::size_t, std::size_t> VNKGridTexts::FindInRows() const {
  std::size_t first = 0, end = columns_;
  while (first + 2 < end && !standsInRows(first)) ++first;
  while (first + 2 < end && !standsInRows(end - 1)) --end;
  if (const std::size_t second = findOtherRows(); second > first && second + 1 < end && hasPrices(columnOf(end - 1)))
    first = second;
  return {first, end};
}

// Where justified lines end, though a long word may stand out; else where the longest one does.
double VNKGridTexts::findEnd(const Column& column) {
  constexpr std::ptrdiff_t kLeast = 3;
  double end = std::ranges::max(column, {}, &Text::right)->right;
  std::ptrdiff_t most = kLeast - 1;
  for (const Text* text : column) {
    const std::ptrdiff_t count =
        std::ranges::count_if(column, [text](const Text* other) { return vnkIsNear(other->right, text->right); });
    if (count > most) most = count, end = text->right;
  }
  return end;
}

// One line after the other of a paragraph, beside contents or notes in the margin: most rows end where the first word
// of the next one has no room.
bool VNKGridTexts::isRunningText(std::size_t column) const {
  constexpr std::size_t kLeast = 4, kLeastWords = 5;  // rows; in a line
  constexpr double kMost = 0.6;
  const Column texts = columnOf(column);
  std::size_t words = 0, lines = 0, full = 0, all = 0;
  for (const Text* text : texts) words += text->words, lines += text->lines;
  if (texts.empty() || words < kLeastWords * lines) return false;
  const double limit = findEnd(texts);
  for (std::size_t row = 1; row < rows_; ++row) {
    const Text &above = at(column, row - 1), &below = at(column, row);
    if (above.IsEmpty() || below.IsEmpty() || above.whole || below.whole) continue;
    ++all;
    full += above.lastRight + below.size / 4 + below.firstWord > limit + 1;
  }
  return all >= kLeast && static_cast<double>(full) > kMost * static_cast<double>(all);
}

// Lines of running text end where the next word has no room, also from one row to the next; or long texts stand beside
// each other. Names that a heading stands above end anywhere.
bool VNKGridTexts::runsOn(bool headed) const {
  constexpr double kMost = 0.6;
  constexpr std::size_t kLong = 8, kFew = 3;              // lines; words
  constexpr std::size_t kSentences = 4, kLeastWords = 5;  // that go on in the next row; in the first of them
  std::vector<std::size_t> tall(rows_);
  std::size_t full = 0, all = 0, sentences = 0;
  // Single words that others explain beside them are no lines of text.
  const bool codes = 2 * std::ranges::count_if(texts_, [](const Text& text) { return text.words > 1 && !text.whole; }) >
                     std::ssize(tall);
  for (std::size_t column = 0; column < columns_; ++column) {
    const Column texts = columnOf(column);
    if (headed && std::ranges::all_of(texts, [](const Text* text) { return text->lines == 1 && text->words <= kFew; }))
      continue;
    double limit = -HUGE_VAL;
    for (const Text* text : texts) limit = std::max(limit, text->right);
    for (std::size_t row = 0; row < rows_; ++row) {
      const Text& below = at(column, row);
      tall[row] += below.lines > kLong;
      if (row == 0) continue;
      const Text& above = at(column, row - 1);
      if (above.IsEmpty() || below.IsEmpty() || above.whole || below.whole || above.number || below.number) continue;
      if (codes && above.words == 1 && below.words == 1) continue;
      ++all;
      if (above.lastRight + below.size / 4 + below.firstWord <= limit + 1) continue;
      ++full;
      sentences += above.words >= kLeastWords && !istrEndsSentence(above.all) && vnkIsLower(char32_t{below.all[1]});
    }
  }
  return static_cast<double>(full) > kMost * static_cast<double>(all) || sentences >= kSentences ||
         std::ranges::any_of(tall, [](std::size_t count) { return count > 1; });
}
