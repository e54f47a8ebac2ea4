#include "corvan2/doc/content/pricelists.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <set>
#include <utility>

#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkfigures.h"
#include "dkd/visual/dktextchars.h"
#include "global/ichartype.h"

namespace {

constexpr double kLevel = 0.75;  // ems between the baselines of a name and its price; receipts are scanned askew
constexpr double kAbove = 0.9;   // ems that a line reaches above its baseline
constexpr double kClose = 1.6;   // ems between the baselines of an entry and what describes it

// Some programs place each letter by itself.
struct Word {
  istr text;
  double left, right, base, size;
};

Point middleOf(const Word& word) {
  constexpr double kMiddle = 0.3;  // ems above the baseline
  return {(word.left + word.right) / 2, word.base + kMiddle * word.size};
}

bool isLevel(const Word& one, const Word& other) {
  return std::fabs(one.base - other.base) < kLevel * std::min(one.size, other.size);
}

// They lead to a price, and may end right before it.
bool isDots(const Word* word) {
  return std::ranges::all_of(word->text, [](ichar c) { return c == u'.'; });
}

// So many lead to a price, also where they touch other letters.
bool isLeader(const Word& word) {
  constexpr std::size_t kFewest = 4;
  return word.text.size() >= kFewest && isDots(&word);
}

struct Entry {
  const Word* price;
  double left, right;  ///< of its name
  double begin;        ///< of the price, with the sign of its currency
  double top;
};

class ListFinder {
 public:
  ListFinder(const VNKPage& page, bool all) : page_(page), all_(all) {
    constexpr double kSameBase = 0.1, kTouch = 0.12;  // points; ems between letters of a word
    std::vector<Word> pieces;
    for (const VNKWord& word : page.words)
      if (!word.blank && word.size > 0 && !(all && addBesideDots(word, pieces))) addPiece(word, pieces);
    std::ranges::stable_sort(pieces, {}, &Word::left);
    std::ranges::stable_sort(pieces, std::greater(),
                             [](const Word& word) { return std::lround(word.base / kSameBase); });
    const auto join = [](std::vector<Word>& words, const auto& areOne) {
      std::vector<Word> joined;
      for (Word& word : words) {
        if (!joined.empty() && std::fabs(joined.back().base - word.base) < 2 * kSameBase &&
            std::fabs(word.left - joined.back().right) < kTouch * word.size && areOne(joined.back(), word)) {
          joined.back().text += word.text;
          joined.back().right = word.right;
        } else {
          joined.push_back(std::move(word));
        }
      }
      return joined;
    };
    if (all) pieces = join(pieces, [](const Word& one, const Word& next) { return isDots(&one) == isDots(&next); });
    // The point of "2.50" leads nowhere.
    words_ =
        join(pieces, [all](const Word& one, const Word& next) { return !all || !(isLeader(one) || isLeader(next)); });
    if (all) takeCurrencies();
  }

  // `least`: so many entries have the same edges, perhaps below several headings.
  std::vector<std::vector<Entry>> Run(std::size_t least) const {
    std::vector<std::vector<Entry>> lists;
    for (const Word& each : words_) {
      const Word* word = &each;
      Entry entry{word, 0, 0, word->left, 0};
      if (!dkTLIsMoney(word->text) || !findName(entry)) continue;
      const auto list =
          std::ranges::find_if(lists, [&entry](const std::vector<Entry>& each) { return isNext(each.back(), entry); });
      if (list == lists.end())
        lists.push_back({entry});
      else
        list->push_back(entry);
    }
    std::vector<std::vector<Entry>> found;
    for (const std::vector<Entry>& list : lists) {
      std::size_t alike = 0;
      for (const std::vector<Entry>& other : lists)
        if (haveSameEdges(list.front(), other.front())) alike += other.size();
      if (list.size() > 1 && alike >= least) found.push_back(list);
    }
    return found;
  }

  bool HasFigures(const VNKGrid& grid) const {
    return std::ranges::any_of(
        words_, [&grid](const Word& word) { return vnkHasDigit(word.text) && rectHasPoint(grid.box, middleOf(word)); });
  }
  // Whether the words of one table are in the other, too.
  bool HasAllOf(const VNKGrid& one, const VNKGrid& other) const {
    return one.turn == other.turn && std::ranges::all_of(words_, [&](const Word& word) {
             return !rectHasPoint(one.box, middleOf(word)) || rectHasPoint(other.box, middleOf(word));
           });
  }

  // Without cells where more stands beside the names.
  VNKGrid GetGrid(const std::vector<Entry>& list) const {
    constexpr double kMargin = 2;  // points
    VNKGrid grid;
    grid.turn = page_.mainTurn;
    grid.ruled = true;  // what describes an entry stays below its name
    double left = HUGE_VAL, name = 0, begin = HUGE_VAL, right = 0;
    std::set<std::size_t> titles;  // rows
    for (const Entry& each : list) {
      if (const Word* title = &each == list.data() ? nullptr : findTitle((&each)[-1], each)) {
        titles.insert(grid.rows.size());
        grid.rows.push_back(title->base + kAbove * title->size);
      }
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
      if (!rectHasPoint(grid.box, middleOf(*word)) || isDots(word)) continue;
      const auto isOwn = [word](const Entry& each) {
        return isLevel(*word, *each.price) && word->left > each.begin - 1;
      };
      if (word->right > grid.columns[1] && std::ranges::none_of(list, isOwn)) return grid;
    }
    int above = 0;
    if (const Word* heading = findHeading(list.front(), grid)) {
      grid.rows.insert(grid.rows.begin(), heading->base + kAbove * heading->size);
      grid.box.top = grid.rows.front();
      grid.cells.push_back({above++, 0, 1, 2, {}});
    }
    for (int row = above; row + 1 < static_cast<int>(grid.rows.size()); ++row) {
      const int columns = titles.contains(static_cast<std::size_t>(row - above)) ? 1 : 2;
      for (int column = 0; column < columns; ++column) grid.cells.push_back({row, column, 1, 3 - columns, {}});
    }
    vnkGridFinish(grid);
    return grid;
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

  // Behind an amount it is a part of that, and ends where others do.
  void takeCurrencies() {
    constexpr double kBlank = 0.6;  // ems
    for (std::size_t i = 0; i + 1 < words_.size();) {
      Word &word = words_[i], &next = words_[i + 1];
      const double white = next.left - word.right;
      if (!dkTLIsCurrency(next.text) || !dkTLIsMoney(word.text) || !vnkIsDigit(char32_t{word.text.back()}) ||
          !isLevel(word, next) || white < 0 || white > kBlank * word.size) {
        ++i;
        continue;
      }
      word.text += u' ' + next.text;
      word.right = next.right;
      words_.erase(words_.begin() + static_cast<std::ptrdiff_t>(i) + 1);
    }
  }

  // Programs that set dots with a tab write them, the name before and the price behind as one word.
  bool addBesideDots(const VNKWord& word, std::vector<Word>& pieces) const {
    constexpr istrview kDots = u"....";
    if (word.turn != page_.mainTurn || vnkWordText(page_, word).find(kDots) == istrview::npos) return false;
    DKMatrix upright;
    if (!calcInverseMatrix(upright, page_.turns[word.turn])) return false;
    const Word* last = nullptr;
    std::uint32_t code = 0;
    dkTextForEachChar(word.text, [&](const DKPlacedChar& c) {
      if (const std::uint32_t at = code++; at < word.first || at >= word.end) return;
      const double from = dkPointTransform(dkPointTransform(c.pen, c.matrix), upright).x,
                   to = dkPointTransform(dkPointTransform(c.next, c.matrix), upright).x;
      Word letter{dkTextOfCode(word.text->font, c.code, c.length), from, to, word.base, word.size};
      if (std::ranges::all_of(letter.text, [](ichar l) { return vnkIsSpace(char32_t{l}); })) return;
      if (last && isDots(last) == isDots(&letter)) {
        pieces.back().text += letter.text;
        pieces.back().right = to;
      } else {
        pieces.push_back(std::move(letter));
      }
      last = &pieces.back();
    });
    return true;
  }

  // The words before a price, with white or dots between them.
  bool findName(Entry& entry) const {
    constexpr double kApart = 1, kWide = 1.5;  // ems; receipts are scanned, or typed
    const double blank = all_ ? kApart : kWide;
    const Word& price = *entry.price;
    std::vector<const Word*> before;
    for (const Word& each : words_) {
      const Word* word = &each;
      if (word == &price || !isLevel(*word, price)) continue;
      if (word->left > price.right - 1 && word->left < price.right + blank * price.size) return false;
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
    for (; each != before.end() && entry.left - (*each)->right < blank * price.size; ++each) {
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

  // Of a group: farther from the entry above it than what describes this one, and nearer to its own.
  const Word* findTitle(const Entry& above, const Entry& first) const {
    const double size = first.price->size;
    for (const Word& word : words_)
      if (word.base < above.price->base - kClose * size && word.base > first.top - size / 2 &&
          std::fabs(word.left - first.left) < size / 2)
        return above.price->base - word.base > word.base - first.price->base ? &word : nullptr;
    return nullptr;
  }

  // A few words by themselves. Running text has more lines above them.
  bool isTitle(const Word& last, const Entry& first) const {
    constexpr std::ptrdiff_t kMostWords = 10;
    const auto isBeside = [&](const Word& word) { return isLevel(word, last) && word.right > first.left - 1; };
    const auto isAbove = [&](const Word& word) {
      return word.base > last.base + last.size / 2 && word.base < last.base + kClose * last.size &&
             word.left < last.right && word.right > first.left;
    };
    const auto begin = std::ranges::find_if(words_, isBeside);
    return std::fabs(begin->left - first.left) < last.size / 2 && last.right < first.price->right &&
           std::ranges::count_if(
               words_, [&](const Word& word) { return isBeside(word) && word.right < first.begin; }) <= kMostWords &&
           std::ranges::none_of(words_, isAbove);
  }

  // In larger letters right above the first entry. Lists beside each other have one each, which no column reads alone.
  const Word* findHeading(const Entry& first, const VNKGrid& grid) const {
    constexpr double kFarthest = 4, kLarger = 1.15;  // ems; times
    const Word* heading = nullptr;
    for (const Word& word : words_) {
      if (word.base <= first.top) break;
      if (word.left > grid.box.left && word.right < grid.box.right) heading = &word;
    }
    if (!heading || heading->base - first.price->base > kFarthest * heading->size) return nullptr;
    return heading->size > kLarger * first.price->size || (all_ && isTitle(*heading, first)) ? heading : nullptr;
  }

  // Below the description of the last entry, which stands close to its name.
  double findEnd(const Entry& last, const VNKGrid& grid) const {
    constexpr double kBelow = 0.35;  // ems below the last baseline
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
  const bool all_;           // see vnkPageFindPriceLists
  std::vector<Word> words_;  // from top to bottom
};

}  // namespace

void vnkPageFindPriceLists(const VNKPage& page, bool all, std::vector<VNKTableArea>& tables) {
  constexpr double kSame = 2;                 // points
  constexpr std::size_t kFew = 2, kMany = 4;  // entries
  if (page.turns.empty()) return;
  const DKMatrix shown = dkMatrixConcat(page.turns[page.mainTurn], dkPageGetMatrix(page.page));
  const ListFinder finder(page, all);
  // Names beside each other are no rows: each may be the title of a list.
  if (all)
    std::erase_if(tables, [&finder](const VNKTableArea& table) {
      return table.why == VNKTableArea::Placed && !finder.HasFigures(table.grid);
    });
  for (std::vector<Entry>& list : finder.Run(all ? kFew : kMany)) {
    VNKGrid grid = finder.GetGrid(list);
    Rect box = dkRectTransform(grid.box, shown);
    // White alone may have told some of its entries, without their heading.
    std::erase_if(tables, [&](const VNKTableArea& table) {
      return !grid.cells.empty() && table.why == VNKTableArea::Aligned && (all || !table.grid.ruled) &&
             table.grid.columns.size() == grid.columns.size() && table.grid.rows.size() <= grid.rows.size() &&
             (rectInsideTol(table.box, box, kSame) || (all && finder.HasAllOf(table.grid, grid)));
    });
    // The first sums may be in the table above them.
    const auto isInTable = [&](const Entry& each) {
      const Point amount = dkPointTransform({each.price->right - kSame, each.price->base + kSame}, shown);
      return std::ranges::any_of(tables,
                                 [amount](const VNKTableArea& table) { return rectHasPoint(table.box, amount); });
    };
    if (std::erase_if(list, isInTable) > 0 && !list.empty()) {
      grid = finder.GetGrid(list);
      box = dkRectTransform(grid.box, shown);
    }
    const auto overlaps = [&box](const VNKTableArea& table) { return rectOverlap(table.box, box); };
    if (!list.empty() && !grid.cells.empty() && std::ranges::none_of(tables, overlaps))
      tables.push_back({box, VNKTableArea::Aligned, nullptr, std::move(grid)});
  }
  std::ranges::stable_sort(tables, std::greater(), [](const VNKTableArea& area) { return area.box.top; });
}
