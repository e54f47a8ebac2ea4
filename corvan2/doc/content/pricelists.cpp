#include "corvan2/doc/content/pricelists.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkfigures.h"
#include "global/ichartype.h"

namespace {

constexpr double kLevel = 0.75;  // ems between the baselines of a name and its price; receipts are scanned askew
constexpr double kAbove = 0.9;   // ems that a line reaches above its baseline

// Some programs place each letter by itself.
struct Word {
  istr text;
  double left, right, base, size;
};

bool isLevel(const Word& one, const Word& other) {
  return std::fabs(one.base - other.base) < kLevel * std::min(one.size, other.size);
}

// "7.50", "1,250.00", "£32.00" or "€48".
bool isPrice(istrview text) {
  constexpr std::size_t kCents = 3, kMostWhole = 5;  // the first with their point
  const auto digit = std::ranges::find_if(text, [](ichar c) { return vnkIsDigit(char32_t{c}); });
  const istrview before = text.substr(0, static_cast<std::size_t>(digit - text.begin()));
  const istrview number = text.substr(before.size());
  const auto isDigit = [](ichar c) { return vnkIsDigit(char32_t{c}); };
  if (dkTLIsCurrency(before) && number.size() <= kMostWhole && !number.empty() && std::ranges::all_of(number, isDigit))
    return true;
  if (number.size() <= kCents || (!before.empty() && !dkTLIsCurrency(before) && before != u"-")) return false;
  const ichar point = number[number.size() - kCents];
  return (point == u'.' || point == u',') &&
         std::ranges::all_of(number, [](ichar c) { return vnkIsDigit(char32_t{c}) || c == u'.' || c == u','; }) &&
         vnkIsDigit(char32_t{number[number.size() - 2]}) && vnkIsDigit(char32_t{number.back()});
}

// They lead to a price, and may end right before it.
bool isDots(const Word* word) {
  return std::ranges::all_of(word->text, [](ichar c) { return c == u'.'; });
}

struct Entry {
  const Word* price;
  double left, right;  ///< of its name
  double begin;        ///< of the price, with the sign of its currency
  double top;
};

class ListFinder {
 public:
  explicit ListFinder(const VNKPage& page) : page_(page) {
    constexpr double kSameBase = 0.1, kTouch = 0.12;  // points; ems between letters of a word
    std::vector<Word> pieces;
    for (const VNKWord& word : page.words)
      if (!word.blank && word.size > 0) addPiece(word, pieces);
    std::ranges::stable_sort(pieces, {}, &Word::left);
    std::ranges::stable_sort(pieces, std::greater(),
                             [](const Word& word) { return std::lround(word.base / kSameBase); });
    for (Word& piece : pieces) {
      if (!words_.empty() && std::fabs(words_.back().base - piece.base) < 2 * kSameBase &&
          std::fabs(piece.left - words_.back().right) < kTouch * piece.size) {
        words_.back().text += piece.text;
        words_.back().right = piece.right;
      } else {
        words_.push_back(std::move(piece));
      }
    }
  }

  std::vector<VNKGrid> Run() const {
    constexpr std::size_t kLeast = 4;  // entries with the same edges, perhaps below several headings
    std::vector<std::vector<Entry>> lists;
    for (const Word& each : words_) {
      const Word* word = &each;
      Entry entry{word, 0, 0, word->left, 0};
      if (!isPrice(word->text) || !findName(entry)) continue;
      const auto list =
          std::ranges::find_if(lists, [&entry](const std::vector<Entry>& each) { return isNext(each.back(), entry); });
      if (list == lists.end())
        lists.push_back({entry});
      else
        list->push_back(entry);
    }
    std::vector<VNKGrid> grids;
    for (const std::vector<Entry>& list : lists) {
      std::size_t alike = 0;
      for (const std::vector<Entry>& other : lists)
        if (haveSameEdges(list.front(), other.front())) alike += other.size();
      if (list.size() < 2 || alike < kLeast) continue;
      if (VNKGrid grid = gridOf(list); !grid.cells.empty()) grids.push_back(std::move(grid));
    }
    return grids;
  }

 private:
  // Where a receipt was scanned askew, a word or two may lean a little more than the others.
  void addPiece(const VNKWord& word, std::vector<Word>& pieces) const {
    constexpr double kLeans = 0.03;
    Point begin{word.left, word.base}, end{word.right, word.base};
    if (word.turn != page_.mainTurn) {
      DKMatrix upright;
      if (!calcInverseMatrix(upright, page_.turns[page_.mainTurn])) return;
      const DKMatrix turn = dkMatrixConcat(page_.turns[word.turn], upright);
      if (std::fabs(turn.b) > kLeans || turn.a < 0) return;
      begin = dkPointTransform(begin, turn);
      end = dkPointTransform(end, turn);
    }
    pieces.push_back({istr(vnkWordText(page_, word)), begin.x, end.x, begin.y, word.size});
  }

  // The words before a price, with white or dots between them.
  bool findName(Entry& entry) const {
    constexpr double kApart = 1, kBlank = 1.5, kBehind = 1.5;  // ems
    const Word& price = *entry.price;
    std::vector<const Word*> before;
    for (const Word& each : words_) {
      const Word* word = &each;
      if (word == &price || !isLevel(*word, price)) continue;
      if (word->left > price.right - 1 && word->left < price.right + kBehind * price.size) return false;
      if (word->right < price.left + 1) before.push_back(word);
    }
    std::ranges::sort(before, std::greater(), &Word::right);
    auto each = before.begin();
    if (each != before.end() && dkTLIsCurrency((*each)->text) && entry.begin - (*each)->right < kApart * price.size)
      entry.begin = (*each++)->left;
    // Behind the dots "from €110" is a price, too.
    auto own = each;
    double begin = entry.begin;
    for (; own != before.end() && !isDots(*own) && begin - (*own)->right < kApart * price.size; ++own)
      begin = (*own)->left;
    if (own != before.end() && isDots(*own)) {
      each = own;
      entry.begin = begin;
    }
    const bool dots = each != before.end() && isDots(*each);
    each = std::find_if_not(each, before.end(), isDots);
    if (each == before.end() || (!dots && entry.begin - (*each)->right < kApart * price.size)) return false;
    entry.right = (*each)->right;
    entry.left = (*each)->left;
    entry.top = std::max(price.base, (*each)->base) + kAbove * price.size;
    bool letters = false;
    for (; each != before.end() && entry.left - (*each)->right < kBlank * price.size; ++each) {
      entry.left = std::min(entry.left, (*each)->left);
      letters |= vnkHasLetter((*each)->text);
    }
    return letters;
  }

  static bool haveSameEdges(const Entry& one, const Entry& other) {
    const double size = one.price->size;
    return std::fabs(one.price->right - other.price->right) < size && std::fabs(one.left - other.left) < size;
  }
  static bool isNext(const Entry& above, const Entry& entry) {
    constexpr double kFarthest = 6;  // ems, with a description between them
    const double down = above.price->base - entry.price->base;
    return haveSameEdges(above, entry) && down > entry.price->size / 2 && down < kFarthest * entry.price->size;
  }

  VNKGrid gridOf(const std::vector<Entry>& list) const {
    constexpr double kMargin = 2;    // points
    constexpr double kMiddle = 0.3;  // ems above the baseline
    VNKGrid grid;
    grid.turn = page_.mainTurn;
    grid.ruled = true;  // what describes an entry stays below its name
    double left = HUGE_VAL, name = 0, begin = HUGE_VAL, right = 0;
    for (const Entry& each : list) {
      left = std::min(left, each.left);
      name = std::max(name, each.right);
      begin = std::min(begin, each.begin);
      right = std::max(right, each.price->right);
      grid.rows.push_back(each.top);
    }
    if (name > begin) return grid;
    grid.columns = {left - kMargin, std::max(begin - 2 * kMargin, (name + begin) / 2), right + kMargin};
    grid.rows.push_back(findEnd(list.back(), grid));
    grid.box = {grid.rows.front(), grid.columns.front(), grid.rows.back(), grid.columns.back()};
    // With more beside the names it is another kind of table.
    for (const Word& each : words_) {
      const Word* word = &each;
      const Point middle{(word->left + word->right) / 2, word->base + kMiddle * word->size};
      if (!rectHasPoint(grid.box, middle) || isDots(word)) continue;
      const auto isOwn = [word](const Entry& each) {
        return isLevel(*word, *each.price) && word->left > each.begin - 1;
      };
      if (word->right > grid.columns[1] && std::ranges::none_of(list, isOwn)) return grid;
    }
    int row = 0;
    if (const Word* heading = findHeading(list.front(), grid)) {
      grid.rows.insert(grid.rows.begin(), heading->base + kAbove * heading->size);
      grid.box.top = grid.rows.front();
      grid.cells.push_back({row++, 0, 1, 2, {}});
    }
    for (; row + 1 < static_cast<int>(grid.rows.size()); ++row)
      for (int column = 0; column < 2; ++column) grid.cells.push_back({row, column, 1, 1, {}});
    vnkGridFinish(grid);
    return grid;
  }

  // In larger letters right above the first entry. Lists beside each other have one each, which no column reads alone.
  const Word* findHeading(const Entry& first, const VNKGrid& grid) const {
    constexpr double kFarthest = 4, kLarger = 1.15;  // ems; times
    const Word* heading = nullptr;
    for (const Word& word : words_) {
      if (word.base <= first.top) break;
      if (word.left > grid.box.left && word.right < grid.box.right) heading = &word;
    }
    const bool found = heading && heading->size > kLarger * first.price->size &&
                       heading->base - first.price->base < kFarthest * heading->size;
    return found ? heading : nullptr;
  }

  // Below the description of the last entry, which stands close to its name.
  double findEnd(const Entry& last, const VNKGrid& grid) const {
    constexpr double kClose = 1.6, kBelow = 0.35;  // ems between baselines; below the last one
    double base = last.price->base, size = last.price->size;
    for (const Word& each : words_) {
      const Word* word = &each;
      if (word->base > base - size / 2 || std::fabs(word->left - last.left) > size / 2) continue;
      if (base - word->base > kClose * size || word->size > last.price->size) break;
      base = word->base;
    }
    for (const Word& word : words_)
      if (isLevel(word, *last.price) && word.left > grid.columns.front() && word.right < grid.columns.back())
        base = std::min(base, word.base);
    return base - kBelow * size;
  }

  const VNKPage& page_;
  std::vector<Word> words_;  // from top to bottom
};

}  // namespace

void vnkPageFindPriceLists(const VNKPage& page, std::vector<VNKTableArea>& tables) {
  constexpr double kSame = 2;  // points
  if (page.turns.empty()) return;
  const DKMatrix shown = dkMatrixConcat(page.turns[page.mainTurn], dkPageGetMatrix(page.page));
  for (VNKGrid& grid : ListFinder(page).Run()) {
    const Rect box = dkRectTransform(grid.box, shown);
    // White alone may have told some of its entries, without their heading.
    std::erase_if(tables, [&](const VNKTableArea& table) {
      return table.why == VNKTableArea::Aligned && !table.grid.ruled &&
             table.grid.columns.size() == grid.columns.size() && table.grid.rows.size() <= grid.rows.size() &&
             rectInsideTol(table.box, box, kSame);
    });
    const auto overlaps = [&box](const VNKTableArea& table) { return rectOverlap(table.box, box); };
    if (std::ranges::none_of(tables, overlaps))
      tables.push_back({box, VNKTableArea::Aligned, nullptr, std::move(grid)});
  }
  std::ranges::stable_sort(tables, std::greater(), [](const VNKTableArea& area) { return area.box.top; });
}
