/*
 * Decides whether a table marked `placed` reads as named amounts, finds the titles of tables, and
 * gathers figures and names that stand outside the tables it accepts. sheetReadPlaced parts each
 * row into its lines with partRow and sheetPartLines, and keeps the result if saysAmounts agrees.
 * sheetFindLeft makes the same test, so the texts of a refused table are searched like loose ones.
 * Heights grow upwards: a higher line has the greater y.
 */
#include "talvek3/writers/sheetplaced.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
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
  // Looks at what surrounds the first and last digit: up to three letters may follow, as in "12
  // kg", none may stand between, and those in front must be a currency to dkTLIsCurrency. Text
  // without a digit is refused.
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

// What stands on one line is a row: a cell may have several that stand below each other, and those beside it others.
std::vector<std::vector<VNKTableCell>> partRow(const std::vector<VNKTableCell>& row) {
  std::vector<std::vector<DItem>> cells;
  std::vector<double> heights;  // of the lines, from the top
  const auto isOn = [](const DItem& line, double height) {
    return std::fabs(rectCentre(line.box).y - height) <= line.box.height() / 2;
  };
  for (const VNKTableCell& cell : row) {
    cells.emplace_back();
    for (const DItem& item : cell.items) std::ranges::move(sheetPartLines(item), std::back_inserter(cells.back()));
    for (const DItem& line : cells.back())
      if (std::ranges::none_of(heights, [&](double height) { return isOn(line, height); }))
        heights.push_back(rectCentre(line.box).y);
  }
  // A row with one height or none goes back as it was, its row spans and unparted items included.
  if (heights.size() < 2) return {row};
  std::ranges::sort(heights, std::greater());
  // Each new row starts with all the cells of the old one, so columns keep their index where a
  // cell has no line. Row spans counted the old rows and are reset.
  std::vector<std::vector<VNKTableCell>> rows(heights.size(), row);
  for (auto& each : rows)
    for (VNKTableCell& cell : each) cell.items.clear(), cell.rowSpan = 1;
  for (std::size_t column = 0; column < cells.size(); ++column)
    for (DItem& line : cells[column]) {
      // There is a match for each line, since it either fitted a listed height or added its own.
      // Where several fit, the highest takes it.
      const auto height = std::ranges::find_if(heights, [&](double each) { return isOn(line, each); });
      rows[static_cast<std::size_t>(height - heights.begin())][column].items.push_back(std::move(line));
    }
  return rows;
}

// How a row of amounts is read: "Total" and what it is.
struct NamedRow {
  // Reads from left to right, so an amount before the first name does not count: "Total", "3",
  // "12.50" have two amounts, "3", "Total" none.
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
  // Of several named rows, at least half of all must be so: 3 of 6 pass, 3 of 7 do not. A single
  // named row among others is too little, and without rows the answer is false before front() is
  // reached.
  return named > 1 ? 2 * named >= std::ssize(rows)
                   : rows.size() == 1 && (read.front().money || read.front().amounts >= kMany);
}

}  // namespace

std::vector<DItem> sheetPartLines(const DItem& item) {
  const auto* para = std::get_if<ParaInfo>(&item.what);
  std::vector<DItem> lines{item};
  if (!para || textOf(item).find(u'\u2028') == istr::npos) return lines;
  std::get<ParaInfo>(lines.back().what).runs.clear();
  const DItem empty = lines.back();
  for (const TextRun& run : para->runs) {
    // With `<=`, a separator at the end of a run still opens a line, which the next run fills.
    // Without a separator the next run goes on in the same line.
    for (std::size_t at = 0, end; at <= run.text.size(); at = end + 1) {
      if (at > 0) lines.push_back(empty);
      end = std::min(run.text.find(u'\u2028', at), run.text.size());
      TextRun part = run;
      part.text = run.text.substr(at, end - at);
      if (!part.text.empty()) std::get<ParaInfo>(lines.back().what).runs.push_back(std::move(part));
    }
  }
  // Lines share the height evenly, empty ones too: 36 points with two separators give three lines
  // of 12.
  const double height = item.box.height() / static_cast<double>(lines.size());
  for (std::size_t i = 0; i < lines.size(); ++i) {
    lines[i].box.top = item.box.top - static_cast<double>(i) * height;
    lines[i].box.bottom = lines[i].box.top - height;
  }
  return lines;
}

std::optional<VNKTable> sheetReadPlaced(const VNKTable& placed) {
  VNKTable table = placed;
  table.rows.clear();
  for (const auto& row : placed.rows) std::ranges::move(partRow(row), std::back_inserter(table.rows));
  return saysAmounts(table.rows) ? std::optional(std::move(table)) : std::nullopt;
}

namespace {

bool isShortName(istrview text) {
  constexpr std::ptrdiff_t kMostBlanks = 4;
  constexpr std::size_t kLongest = 40;
  return vnkHasLetter(text) && text.size() <= kLongest && std::ranges::count(text, u' ') <= kMostBlanks;
}

// Dots lead to a figure, or a tab that stands for them.
istr behindDots(istr text) {
  // A tab goes before dots, and the last of either counts: "Rent .... 450" gives "450". Without
  // them the text loses just its leading blanks.
  constexpr istrview kDots = u"...";
  if (const std::size_t tab = text.rfind(u'\t'); tab != istr::npos)
    text.erase(0, tab + 1);
  else if (const std::size_t dots = text.rfind(kDots); dots != istr::npos)
    text.erase(0, dots + kDots.size());
  return text.erase(0, text.find_first_not_of(u" \u00A0"));
}

bool isBold(const ParaInfo& para, const std::vector<CharStyle>& styles) {
  // all_of is true for no runs at all, so they are asked for first.
  return !para.runs.empty() && std::ranges::all_of(para.runs, [&styles](const TextRun& run) {
    return styles[static_cast<std::size_t>(run.style)].bold;
  });
}

// Right above a table, or beside its rows.
bool isNear(const DItem& item, const DItem& table) {
  // For a text 10 high and a table whose top is at 500, "above" means a bottom between 495 and
  // 512.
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

// Takes the lowest paragraph above the table and only then asks whether it names something. Where
// running text is nearest the result is empty, even with a heading further up.
istr sheetFindTitle(const std::vector<DItem>& items, const DItem& table, const std::vector<CharStyle>& styles) {
  constexpr double kFar = 1.5;  // times the height of a line
  const DItem* title = nullptr;
  for (const DItem& item : items) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    if (!para || item.page != table.page || item.box.bottom < table.box.top - item.box.height() / 2 ||
        !rectOverlapX(item.box, table.box) || (title && item.box.bottom >= title->box.bottom))
      continue;
    // A paragraph of several lines is as high as all of them together. Its leading, where known,
    // keeps the gap to one and a half lines: 18 points for a leading of 12.
    const double leading = para->props.leading;
    const double line = leading > 0 ? std::min(item.box.height(), leading) : item.box.height();
    if (item.box.bottom > table.box.top + kFar * line) continue;
    title = &item;
  }
  if (!title) return {};
  const auto& para = std::get<ParaInfo>(title->what);
  istr text = textOf(*title);
  std::ranges::replace_if(
      text, [](ichar c) { return c == u'\t' || c == u'\u2028'; }, u' ');
  const bool names = para.heading > 0 || para.entity == "Caption" || isBold(para, styles) || isShortName(text);
  return names && vnkHasLetter(text) ? text : istr();
}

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
    // Figures are tried first, so "Rent .... 450" leaves "450" and no name.
    if (istr figure = behindDots(text); isAmount(figure))
      left.figures.push_back(std::move(figure));
    else if (isShortName(text) &&
             std::ranges::any_of(tables, [item](const DItem* table) { return isNear(*item, *table); }))
      left.names.push_back(std::move(text));
  }
  // Each name equal to a title goes, also where it stands twice. An empty title removes nothing,
  // as names have letters.
  for (const DItem* table : tables) std::erase(left.names, sheetFindTitle(content.items, *table, content.styles));
  return left;
}
