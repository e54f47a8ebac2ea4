/*
 * Finds pages where texts of one line are spread over several sheets, and gives each such page a
 * single sheet. findTorn compares the cells of all sheets by their position and returns page
 * numbers. sheetJoinPages then has sheetReadOthers read each of these pages anew, and takes the
 * cells of that page out of `tables` and `rest`, which it changes in place.
 */
#include "talvek3/writers/sheetpages.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "talvek3/writers/sheetnumbers.h"
#include "talvek3/writers/sheetothers.h"

namespace {

// A text of a page, and what its sheet covers there.
struct Text {
  const SheetCell* cell;
  const SheetTable* sheet;
  const Rect* box;
  double middle() const { return cell->place.text.top - cell->place.line / 2; }
};

// Tables beside each other have white between them, and so have those beside running text.
bool areTorn(const Text& one, const Text& other) {
  // `one` may not be lower than `other`, as the difference of their middles keeps its sign. With
  // lines of 12, middles 3 apart and boxes that end at 200 and begin at 208 are torn; overlapping
  // boxes give a negative gap and pass too.
  const double line = one.cell->place.line;
  return one.sheet != other.sheet && one.middle() - other.middle() < line / 3 &&
         std::max(one.box->left, other.box->left) - std::min(one.box->right, other.box->right) < line;
}

std::set<int> findTorn(const std::vector<SheetTable>& tables, const SheetTable& rest) {
  constexpr std::ptrdiff_t kLeast = 3;  // texts
  std::map<std::pair<const SheetTable*, int>, Rect> boxes;
  for (const SheetTable& table : tables)
    for (const SheetCell& cell : table.cells)
      if (Rect& box = boxes[{&table, cell.place.page}]; cell.place.box.height() > 0)
        box = rectAddRect(box, cell.place.box);
  std::map<int, std::vector<Text>> pages;
  const auto add = [&](const SheetTable& sheet) {
    for (const SheetCell& cell : sheet.cells) {
      if (cell.text.empty() || cell.place.line <= 0 || cell.place.turn != 0 || cell.place.drawn) continue;
      // A table counts with its whole extent on the page, a text of `rest` with its own box.
      // References into a std::map outlast later insertions, so these pointers hold.
      const Rect* box = &sheet == &rest ? &cell.place.box : &boxes[{&sheet, cell.place.page}];
      pages[cell.place.page].push_back({&cell, &sheet, box});
    }
  };
  std::ranges::for_each(tables, add);
  add(rest);
  std::set<int> torn;
  for (auto& [page, texts] : pages) {
    std::ranges::sort(texts, std::greater(), &Text::middle);
    std::ptrdiff_t count = 0;
    for (auto text = texts.begin(); text != texts.end(); ++text) {
      const auto end = std::find_if(text, texts.end(), [text](const Text& other) {
        return text->middle() - other.middle() > text->cell->place.line;
      });
      count += std::any_of(text, end, [text](const Text& other) { return areTorn(*text, other); });
    }
    if (count >= kLeast) torn.insert(page);
  }
  return torn;
}

}  // namespace

void sheetJoinPages(const VNKContent& content, std::vector<SheetTable>& tables, SheetTable& rest) {
  for (const int page : findTorn(tables, rest)) {
    const auto isThere = [page](const SheetCell& cell) { return cell.place.page == page; };
    const auto isOn = [&isThere](const SheetTable& table) { return std::ranges::any_of(table.cells, isThere); };
    std::vector<SheetTable> whole = {sheetReadOthers(content, page)};
    std::ranges::sort(whole.front().cells, {}, [](const SheetCell& cell) { return std::pair(cell.row, cell.column); });
    sheetFindNumbers(whole, content.language);
    // There is such a table: a torn page needs two sheets, and only one can be `rest`. Its title
    // is copied before the insertion makes `first` invalid.
    const auto first = std::ranges::find_if(tables, isOn);
    whole.front().title = first->title;
    const auto place = tables.insert(first, std::move(whole.front()));
    std::for_each(place + 1, tables.end(), [&isThere](SheetTable& table) { std::erase_if(table.cells, isThere); });
    std::erase_if(tables, [](const SheetTable& table) { return table.cells.empty(); });
    std::erase_if(rest.cells, isThere);
  }
}
