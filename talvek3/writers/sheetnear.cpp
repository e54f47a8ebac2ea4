#include "talvek3/writers/sheetnear.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <optional>
#include <utility>

#include "corvan2/page/basics/labels.h"

namespace {

struct Span {
  double from = 0, to = 0;
  bool Has(double at) const { return from <= at && at <= to; }
  void Add(double low, double high) { from = std::min(from, low), to = std::max(to, high); }
};

// Inserts a row or a column before `at`: what reaches over it goes on doing so.
void makeRoom(std::vector<SheetCell>& cells, int at, int SheetCell::*place, int SheetCell::*span) {
  for (SheetCell& cell : cells) {
    if (cell.*place >= at)
      ++(cell.*place);
    else if (cell.*place + cell.*span > at)
      ++(cell.*span);
  }
}

// Heads and sums are short, labels of forms needn't be. Titles of several lines are bold.
bool isWordy(const SheetCell& text) {
  constexpr std::ptrdiff_t kMostBlanks = 20, kMostWrapped = 8;
  constexpr double kOneLine = 1.8;
  const bool wraps = !text.bold && text.place.text.height() > kOneLine * text.place.line;
  return std::ranges::count(text.text, u' ') >= (wraps ? kMostWrapped : kMostBlanks);
}

// The texts of a page that are in no table.
struct Others {
  std::vector<SheetCell> texts = {};
  std::vector<Rect> prose = {};
  bool few = false;    ///< less running text than else, as on a form: all stand with its tables
  bool alone = false;  ///< the same with one table: what stands to its side does, too, as the address of a bill
};

// That of the running text; 0 for none.
double findMainSize(const std::vector<SheetCell>& texts) {
  std::map<double, std::size_t> letters;
  for (const SheetCell& text : texts)
    if (isWordy(text)) letters[text.place.line] += text.text.size();
  return letters.empty() ? 0
                         : std::ranges::max_element(letters, {}, [](const auto& each) { return each.second; })->first;
}
// Small print isn't what a page has to tell, but explains something else there, and larger letters are titles.
bool isProse(const SheetCell& text, double mainSize) {
  constexpr double kOther = 0.07;  // of the size
  return isWordy(text) && !text.bold && std::fabs(text.place.line - mainSize) < kOther * mainSize &&
         vnkGetCaptionLabel(text.text) == 0;
}

// "Table 6:", and much white before what it is called; or a question of one line behind its number.
bool isLabelled(const SheetCell& text, const std::vector<SheetCell>& texts) {
  constexpr double kOneLine = 1.8;
  const bool one = text.place.text.height() < kOneLine * text.place.line;
  return std::ranges::any_of(texts, [&](const SheetCell& label) {
    return label.place.text.right < text.place.text.left &&
           (one ? !isWordy(label) : vnkGetCaptionLabel(label.text) > 0) &&
           std::fabs(label.place.text.top - text.place.text.top) < text.place.line / 2;
  });
}

// A table on one of its pages, and what stands near it there.
class NearTable {
 public:
  NearTable(SheetTable& table, int page, const Others& others) : table_(table), page_(page), others_(others) {
    rows_.assign(static_cast<std::size_t>(table.rows), kNothing);
    columns_.assign(table.columns.size(), kNothing);
    for (const SheetCell& cell : table.cells) {
      if (cell.place.page != page || cell.place.turn != 0 || !(cell.place.box.height() > 0)) continue;
      if (cell.rowSpan == 1) rows_[static_cast<std::size_t>(cell.row)].Add(cell.place.box.bottom, cell.place.box.top);
      if (cell.columnSpan == 1)
        columns_[static_cast<std::size_t>(cell.column)].Add(cell.place.box.left, cell.place.box.right);
      across_.Add(cell.place.box.left, cell.place.box.right);
      down_.Add(cell.place.box.bottom, cell.place.box.top);
      column_ = cell.place.column;
      named_ |= vnkGetCaptionLabel(cell.text) > 0;
    }
    own_ = down_;
  }

  // How many lines a text stands from the table, 0 between its rows and columns; nothing where it doesn't belong there.
  std::optional<double> FindDistance(const SheetCell& text) const {
    constexpr double kFarAbove = 3.5, kFarBelow = 2.5;  // lines
    constexpr double kBeside = 2, kWide = 20;           // farther than most heads; lines for one more
    constexpr double kTitle = 2;                        // times as far, for titles stand above
    constexpr double kTouches = 0.6;                    // lines
    const Rect& box = text.place.box;
    const double line = text.place.line;
    if ((text.place.column != column_ && !others_.few) || !(down_.from < down_.to)) return std::nullopt;
    if (down_.Has(middleOf(text))) {
      const double aside = std::max({box.left - across_.to, across_.from - box.right, 0.0});
      if (standsInProse(text) && !others_.few) return std::nullopt;
      if (aside == 0) return 0;
      const std::ptrdiff_t rows = countRows(text);
      return rows > 0 || others_.alone ? std::optional((rows > 1 ? 0 : kBeside) + aside / line / kWide) : std::nullopt;
    }
    if (!others_.alone && isBeside(text)) return std::nullopt;
    const bool above = middleOf(text) > down_.to;
    const double white = std::max((above ? box.bottom - down_.to : down_.from - box.top) / line, 0.0);
    // Notes follow right below, one after the other, however long they are.
    if (others_.few || (!above && white < kTouches)) return white;
    if (standsInProse(text) || (above && named_)) return std::nullopt;
    const double distance = !above && text.bold && !text.number ? kTitle * white : white;
    return distance < (above ? kFarAbove : kFarBelow) && !isNearerToProse(text, distance) ? std::optional(distance)
                                                                                          : std::nullopt;
  }

  void Take(SheetCell text) {
    const bool within = own_.Has(middleOf(text));
    named_ |= vnkGetCaptionLabel(text.text) > 0;
    text.row = findRow(text);
    text.column = findColumn(text, within || isBeside(text));
    text.rowSpan = text.columnSpan = 1;
    // A title has the room of all columns that it stands over.
    while (!within && covers(text, text.column + text.columnSpan)) ++text.columnSpan;
    across_.Add(text.place.box.left, text.place.box.right);
    const auto isThere = [&text](const SheetCell& cell) { return cell.row == text.row && cell.column == text.column; };
    if (const auto there = std::ranges::find_if(table_.cells, isThere); there != table_.cells.end()) {
      text.rowSpan = there->rowSpan, text.columnSpan = there->columnSpan;
      *there = std::move(text);
    } else {
      table_.cells.push_back(std::move(text));
    }
  }

 private:
  static constexpr Span kNothing{HUGE_VAL, -HUGE_VAL};
  static double middleOf(const SheetCell& text) { return text.place.text.top - text.place.line / 2; }

  bool isBeside(const SheetCell& text) const {
    return text.place.box.left > across_.to || text.place.box.right < across_.from;
  }

  // How many texts stand on the lines of rows where a text does beside the table, as labels do. 0 where most have lines
  // of their own.
  std::ptrdiff_t countRows(const SheetCell& text) const {
    std::ptrdiff_t all = 0, level = 0;
    for (const SheetCell& other : others_.texts) {
      if (!rectOverlapX(other.place.box, text.place.box) || !own_.Has(middleOf(other))) continue;
      ++all;
      level += std::ranges::any_of(table_.cells, [&](const SheetCell& cell) {
        const double near = std::min(cell.place.line, other.place.line) / 3;
        return cell.place.page == page_ && !cell.text.empty() &&
               (std::fabs(middleOf(cell) - middleOf(other)) < near ||
                std::fabs(cell.place.text.bottom - other.place.text.bottom) < near);
      });
    }
    return 3 * level >= 2 * all ? level : 0;
  }

  bool standsInProse(const SheetCell& text) const {
    return std::ranges::any_of(others_.prose, [&text](const Rect& box) { return rectEqual(box, text.place.box); });
  }
  // Headings stand at what follows them, and short lines of a text at the others. `distance`: lines to the table.
  bool isNearerToProse(const SheetCell& text, double distance) const {
    const Rect& box = text.place.box;
    return std::ranges::any_of(others_.prose, [&](const Rect& other) {
      const double white = std::max(other.bottom - box.top, box.bottom - other.top);
      return rectOverlapX(other, box) && white > -text.place.line && white < distance * text.place.line;
    });
  }

  int findRow(const SheetCell& text) {
    const double middle = middleOf(text);
    const Span line{text.place.box.top - text.place.line, text.place.box.top};
    const auto found = std::ranges::find_if(rows_, [middle](const Span& row) { return row.Has(middle); });
    if (found != rows_.end()) {
      const int row = static_cast<int>(found - rows_.begin());
      const SheetCell* other = findInColumn(text, row);
      if (other) return addRow(middle < middleOf(*other) ? row + 1 : row, line);
      found->Add(line.from, line.to);
      return row;
    }
    const auto isHere = [](const Span& row) { return row.from < row.to; };  // others are on other pages
    auto next = std::ranges::find_if(rows_, isHere);
    for (auto each = next; each != rows_.end(); ++each)
      if (isHere(*each) && each->from > middle) next = each + 1;
    down_.Add(text.place.text.bottom, text.place.text.top);
    return addRow(static_cast<int>(next - rows_.begin()), line);
  }
  int addRow(int row, const Span& line) {
    makeRoom(table_.cells, row, &SheetCell::row, &SheetCell::rowSpan);
    rows_.insert(rows_.begin() + row, line);
    ++table_.rows;
    return row;
  }
  // What stands above or below a text isn't in its row, though that is high.
  const SheetCell* findInColumn(const SheetCell& text, int row) const {
    const auto found = std::ranges::find_if(table_.cells, [&](const SheetCell& cell) {
      return cell.row == row && cell.rowSpan == 1 && cell.place.page == page_ && !cell.text.empty() &&
             rectOverlapX(cell.place.text, text.place.text) &&
             std::fabs(middleOf(cell) - middleOf(text)) > text.place.line / 2;
    });
    return found == table_.cells.end() ? nullptr : &*found;
  }

  bool isFree(int row, int column) const {
    return std::ranges::none_of(table_.cells, [=](const SheetCell& cell) {
      return cell.row <= row && row < cell.row + cell.rowSpan && cell.column <= column &&
             column < cell.column + cell.columnSpan && !(cell.text.empty() && cell.row == row && cell.column == column);
    });
  }

  // Whether a text stands over most of a column that is free in its row.
  bool covers(const SheetCell& text, int column) const {
    if (column >= static_cast<int>(columns_.size()) || !isFree(text.row, column)) return false;
    const Span& texts = columns_[static_cast<std::size_t>(column)];
    return 2 * getShared(texts, text) > texts.to - texts.from && texts.from < texts.to;
  }
  static double getShared(const Span& column, const SheetCell& text) {
    return std::min(column.to, text.place.box.right) - std::max(column.from, text.place.box.left);
  }

  // The nearest free one between those of the texts beside it. Rows of a table can have texts in a column that it
  // lacks.
  int findColumn(const SheetCell& text, bool within) {
    int first = 0, end = static_cast<int>(columns_.size()), best = -1;
    for (const SheetCell& cell : table_.cells) {
      if (cell.row != text.row || cell.text.empty() || cell.place.page != page_ || table_.fromRight) continue;
      if (cell.place.box.left < text.place.box.left)
        first = std::max(first, cell.column + cell.columnSpan);
      else
        end = std::min(end, cell.column);
    }
    double most = within ? 0 : -HUGE_VAL;  // points that both have; below 0 those between them
    for (int i = first; i < end; ++i) {
      if (!within && covers(text, i)) return i;
      const double shared = getShared(columns_[static_cast<std::size_t>(i)], text);
      if (shared <= most || !isFree(text.row, i)) continue;
      best = i;
      most = shared;
    }
    if (best >= 0) return best;
    const auto behind = std::ranges::find_if(
        columns_, [&text](const Span& column) { return column.from < column.to && column.from > text.place.box.left; });
    int column = std::clamp(static_cast<int>(behind - columns_.begin()), first, std::max(first, end));
    for (const SheetCell& cell : table_.cells)  // not amid one that is there
      if (cell.row <= text.row && text.row < cell.row + cell.rowSpan && cell.column < column)
        column = std::max(column, cell.column + cell.columnSpan);
    makeRoom(table_.cells, column, &SheetCell::column, &SheetCell::columnSpan);
    columns_.insert(columns_.begin() + column, {text.place.box.left, text.place.box.right});
    table_.columns.insert(table_.columns.begin() + column, text.place.box.right - text.place.box.left);
    return column;
  }

  SheetTable& table_;
  const int page_;
  const Others& others_;
  std::vector<Span> rows_, columns_;                           // what their texts cover
  Span across_ = kNothing, down_ = kNothing, own_ = kNothing;  // the last one without texts that came later
  int column_ = 0;
  bool named_ = false;  ///< "Table 3" begins it: what stands above that is another's
};

// Texts go to the nearest table, one after the other: the next one may stand at them.
bool takeNearest(std::vector<NearTable>& tables, std::vector<SheetCell>& texts) {
  struct Near {
    double distance;
    std::size_t text;
    NearTable* table;
  };
  std::vector<Near> near;
  for (std::size_t i = 0; i < texts.size(); ++i) {
    std::optional<Near> nearest;
    for (NearTable& table : tables)
      if (const std::optional<double> distance = table.FindDistance(texts[i]);
          distance && (!nearest || *distance < nearest->distance))
        nearest = {*distance, i, &table};
    if (nearest) near.push_back(*nearest);
  }
  if (near.empty()) return false;
  // Those on its lines come all at once, others one by one.
  std::ranges::stable_sort(near, {}, &Near::distance);
  const double most = near.front().distance;
  std::vector<char> taken(texts.size());
  for (const Near& each : near) {
    if (each.distance > most) break;
    each.table->Take(texts[each.text]);
    taken[each.text] = 1;
  }
  std::size_t i = 0;
  std::erase_if(texts, [&](const SheetCell&) { return taken[i++] != 0; });
  return true;
}

}  // namespace

void sheetTakeNear(std::vector<SheetTable>& tables, SheetTable& rest) {
  const double mainSize = findMainSize(rest.cells);
  std::map<int, Others> pages;
  std::map<int, std::size_t> letters;  // in tables
  std::vector<SheetCell> left;
  for (const SheetTable& table : tables)
    for (const SheetCell& cell : table.cells) letters[cell.place.page] += cell.text.size();
  for (SheetCell& cell : rest.cells)
    (cell.place.line > 0 && cell.place.turn == 0 && !cell.place.drawn ? pages[cell.place.page].texts : left)
        .push_back(std::move(cell));
  for (auto& [page, others] : pages) {
    constexpr std::size_t kMost = 3;  // times as much
    std::size_t prose = 0, names = 0;
    for (const SheetCell& text : others.texts) {
      const bool runs = isProse(text, mainSize) && !isLabelled(text, others.texts);
      if (runs) others.prose.push_back(text.place.box);
      (runs ? prose : names) += text.text.size();
    }
    const auto isColumn = [&prose = others.prose](const Rect& box) {
      return std::ranges::any_of(
          prose, [&box](const Rect& other) { return rectOverlapY(box, other) && !rectOverlapX(box, other); });
    };
    others.few = letters[page] > names + prose ||
                 (letters[page] + names > kMost * prose && std::ranges::none_of(others.prose, isColumn));
    std::vector<NearTable> near;
    for (SheetTable& table : tables)
      if (std::ranges::any_of(table.cells, [page](const SheetCell& cell) { return cell.place.page == page; }))
        near.emplace_back(table, page, others);
    others.alone = others.few && near.size() == 1;
    while (takeNearest(near, others.texts)) {
    }
    std::ranges::move(others.texts, std::back_inserter(left));
  }
  const auto placeOf = [](const SheetCell& cell) { return std::pair(cell.row, cell.column); };
  for (SheetTable& table : tables) std::ranges::sort(table.cells, {}, placeOf);
  std::ranges::sort(left, {}, placeOf);
  rest.cells = std::move(left);
}
