#include "corvan2/page/basics/listsbeside.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkfont.h"
#include "global/ichartype.h"
#include "global/vnkmiddle.h"

namespace {

constexpr double kBefore = 3;  // points of white before a list

using Words = std::vector<const VNKWord*>;

Words findWords(const VNKPage& page, std::uint16_t turn) {
  constexpr std::size_t kMost = 5000;  // a map has more
  Words words;
  if (page.words.size() > kMost) return words;
  for (const VNKWord& word : page.words)
    if (word.turn == turn && !word.blank && word.size > 0) words.push_back(&word);
  return words;
}

// The first words of titles, in letters that are so many times larger than `size` at least.
Words findTitles(const VNKPage& page, const Words& words, double size, double least) {
  constexpr double kLargest = 2.2;
  Words large, titles;
  std::ranges::copy_if(words, std::back_inserter(large),
                       [&](const VNKWord* word) { return word->size > least * size && word->size < kLargest * size; });
  std::ranges::copy_if(large, std::back_inserter(titles), [&](const VNKWord* word) {
    return std::ranges::none_of(large, [word](const VNKWord* other) {
      return other != word && vnkIsNear(other->base, word->base) && other->left < word->left &&
             other->right > word->left - word->size;
    });
  });
  // Prices stand in a column, too, and some menus print them as large as their dishes.
  std::erase_if(titles, [&page](const VNKWord* word) { return vnkIsNumber(vnkWordText(page, *word)); });
  return titles;
}

// Where the line of a title ends, of which this is the first word.
double findEndOf(const Words& words, const VNKWord* title) {
  double end = title->right;
  for (const VNKWord* word : words)
    if (vnkIsNear(word->base, title->base) && word->left < end + title->size) end = std::max(end, word->right);
  return end;
}

// The baselines of what stands below a title, as far to the right as the next list, from top to bottom.
std::vector<double> findRows(const Words& words, const VNKWord* title, double right, double bottom) {
  std::vector<double> rows;
  for (const VNKWord* word : words)
    if (word->left > title->left - 1 && word->left < right && word->base < title->base - 1 && word->base > bottom)
      rows.push_back(word->base);
  std::ranges::sort(rows, std::ranges::greater());
  rows.erase(std::ranges::unique(rows, vnkIsNear).begin(), rows.end());
  return rows;
}

// The baselines that words stand on between two heights, from the bottom up.
struct Row {
  double base, size = 0;
  Words words;
};

std::vector<Row> findRowsUp(const Words& words, double bottom, double top) {
  std::vector<Row> rows;
  Words sorted;
  std::ranges::copy_if(words, std::back_inserter(sorted),
                       [=](const VNKWord* word) { return word->base > bottom && word->base < top; });
  std::ranges::sort(sorted, {}, [](const VNKWord* word) { return word->base; });
  for (const VNKWord* word : sorted) {
    if (rows.empty() || !vnkIsNear(rows.back().base, word->base)) rows.push_back({word->base, 0, {}});
    rows.back().size = std::max(rows.back().size, static_cast<double>(word->size));
    rows.back().words.push_back(word);
  }
  return rows;
}

// Whether a box stands around one of some titles, and not around the next one. Such boxes stand in rows, and each row
// makes room for the one above it.
bool areOnCards(const Words& titles, const VNKObstacles& drawn) {
  const auto isCard = [&titles](const Rect& box) {
    const auto holds = [&box](const VNKWord* title) { return rectHasPoint(box, vnkWordGetMiddle(*title)); };
    return std::ranges::any_of(titles, holds) && !std::ranges::all_of(titles, holds);
  };
  return std::ranges::any_of(drawn.pictures, isCard) || std::ranges::any_of(drawn.frames, isCard);
}

}  // namespace

VNKListsBeside::VNKListsBeside(const VNKPage& page, std::uint16_t turn) {
  const Words words = findWords(page, turn);
  if (words.empty()) return;
  std::vector<double> sizes;
  for (const VNKWord* word : words) sizes.push_back(word->size);
  const double size = vnkGetMiddle(sizes);
  const VNKObstacles& drawn = vnkPageGetObstacles(page, turn);
  if (!findByPages(page, turn, words) && !findByTitles(page, words, drawn, size) &&
      !findByMiddles(page, words, drawn, size) && !findByRows(page, words, drawn, size) &&
      !findByHeads(page, words, drawn, size))
    begins_.clear();
  drawn_ = vnkFindDrawnBeside(page, words, drawn);
  // The order in which a page was drawn is surer than looks. Titles found by these stay beside each other.
  const auto isAmong = [this](const VNKDrawnBeside& each) { return each.bottom < top_ && each.top > bottom_; };
  if (std::ranges::any_of(drawn_, isAmong)) begins_.clear();
}

int VNKListsBeside::count() const {
  std::size_t count = begins_.size();
  for (const VNKDrawnBeside& each : drawn_) count += each.begins.size();
  return static_cast<int>(count);
}

// Where those begin that a list stands beside, and which one of them it is.
const std::vector<double>* VNKListsBeside::findBegins(int list, std::size_t& place) const {
  if (list <= 0) return nullptr;
  place = static_cast<std::size_t>(list) - 1;
  if (place < begins_.size()) return &begins_;
  place -= begins_.size();
  for (const VNKDrawnBeside& each : drawn_) {
    if (place < each.begins.size()) return &each.begins;
    place -= each.begins.size();
  }
  return nullptr;
}

// From where to where their titles stand, and whether all of these are beside others.
template <class Lists>
void VNKListsBeside::noteTitles(const Lists& lists) {
  top_ = -HUGE_VAL;
  last_ = HUGE_VAL;
  std::vector<double> bases;
  for (const auto& [place, titles] : lists)
    for (const VNKWord* title : titles) {
      top_ = std::max(top_, title->base + title->size), last_ = std::min(last_, title->base);
      bases.push_back(title->base);
    }
  cards_ = std::ranges::none_of(bases, [&bases](double base) {
    return std::ranges::count_if(bases, [base](double other) { return vnkIsNear(other, base); }) == 1;
  });
}

// Two pages on one sheet: a line runs down between them, from one edge of the paper to the other, and no text crosses
// it. It counts as the ground of the page, so that nothing else knows it.
bool VNKListsBeside::findByPages(const VNKPage& page, std::uint16_t turn, const Words& words) {
  constexpr double kWhole = 0.97, kMiddle = 0.1;  // of the sheet; how far from its middle
  constexpr std::ptrdiff_t kFewest = 12;          // words on each page
  constexpr std::size_t kMost = 200;              // drawn things
  const double height = dkPageGetShownHeight(page.page), width = dkPageGetShownWidth(page.page);
  DKMatrix upright;
  if (width < height || !calcInverseMatrix(upright, page.turns[turn])) return false;
  for (const VNKDrawn& line : vnkPageFindDrawn(page.page, 0, kMost)) {
    const Rect wall = dkRectTransform(line.box, upright);
    if (wall.width() > kVNKRuleThin || wall.height() < kWhole * height) continue;
    const double seam = rectCentre(wall).x;
    const auto before = std::ranges::count_if(words, [seam](const VNKWord* word) { return word->right < seam; });
    const auto behind = std::ranges::count_if(words, [seam](const VNKWord* word) { return word->left > seam; });
    if (std::min(before, behind) < kFewest || before + behind < std::ssize(words) ||
        std::fabs((seam - page.page->cropBox.left) / width - 0.5) > kMiddle)
      continue;
    begins_ = {(*std::ranges::min_element(words, {}, &VNKWord::left))->left, seam + kBefore};
    top_ = wall.top, last_ = bottom_ = wall.bottom;
    return true;
  }
  return false;
}

// Each has several titles, and these begin below each other.
bool VNKListsBeside::findByTitles(const VNKPage& page, const Words& words, const VNKObstacles& drawn, double size) {
  constexpr double kLarger = 1.22;  // notes and names often have 10 and 12 points
  constexpr double kNarrowest = 3;  // ems; the title of a page may stand a little farther in
  std::map<long, Words> titles;     // by where they begin
  for (const VNKWord* title : findTitles(page, words, size, kLarger))
    titles[std::lround(title->left / kVNKNear)].push_back(title);
  std::erase_if(titles, [](const auto& each) { return each.second.size() < 2; });
  if (std::ranges::any_of(titles, [&drawn](const auto& each) { return areOnCards(each.second, drawn); })) return false;
  for (const auto& [place, own] : titles) begins_.push_back(own.front()->left);
  const auto areNear = [size](double left, double right) { return right - left < kNarrowest * size; };
  if (std::ranges::adjacent_find(begins_, areNear) != begins_.end()) return false;
  noteTitles(titles);
  bottom_ = findEnd(words, drawn, last_, size);
  return begins_.size() > 1 && std::ranges::all_of(titles, [this](const auto& each) {
           return std::ranges::all_of(each.second, [this](const VNKWord* word) { return word->base > bottom_; });
         });
}

// The same where titles stand in the middle of their lists: these reach as far to either side of them.
bool VNKListsBeside::findByMiddles(const VNKPage& page, const Words& words, const VNKObstacles& drawn, double size) {
  constexpr double kLarger = 1.22;  // notes and names often have 10 and 12 points
  begins_.clear();
  std::map<double, Words> lists;  // by the middle of their titles
  for (const VNKWord* title : findTitles(page, words, size, kLarger)) {
    const double middle = (title->left + findEndOf(words, title)) / 2;
    const auto known =
        std::ranges::find_if(lists, [middle](const auto& each) { return vnkIsNear(each.first, middle); });
    (known == lists.end() ? lists[middle] : known->second).push_back(title);
  }
  std::erase_if(lists, [](const auto& each) { return each.second.size() < 2; });
  if (lists.size() < 2 || std::ranges::any_of(lists, [&](const auto& each) { return areOnCards(each.second, drawn); }))
    return false;
  noteTitles(lists);
  double limit = HUGE_VAL;  // where the next list begins
  for (auto list = lists.rbegin(); list != lists.rend(); ++list) {
    const double middle = list->first;
    std::vector<double> ends;
    for (const VNKWord* word : words)
      if (word->base < top_ && word->base > last_ && word->left > middle && word->left < limit - 1)
        ends.push_back(word->right);
    std::ranges::sort(ends, std::ranges::greater());
    const auto begins = [&](const VNKWord* word, double right) {
      return word->base < top_ && word->base > last_ && vnkIsSameWall(word->left, 2 * middle - right);
    };
    // A line that somebody has typed may reach farther than the prices.
    const auto right = std::ranges::find_if(ends, [&](double end) {
      const auto endsThere = [end](double other) { return vnkIsSameWall(end, other); };
      return (end == ends.front() || std::ranges::count_if(ends, endsThere) > 1) &&
             std::ranges::count_if(words, [&](const VNKWord* word) { return begins(word, end); }) > 1;
    });
    if (right == ends.end()) return false;
    limit = (*std::ranges::find_if(words, [&](const VNKWord* word) { return begins(word, *right); }))->left;
    begins_.insert(begins_.begin(), limit);
  }
  bottom_ = findEnd(words, drawn, last_, size);
  return bottom_ < last_;
}

// Each has one title, at the height of the others, and rows at heights of its own.
bool VNKListsBeside::findByRows(const VNKPage& page, const Words& words, const VNKObstacles& drawn, double size) {
  constexpr double kLarger = 1.05;
  constexpr std::size_t kRows = 3;  // that stand beside none
  cards_ = false;
  Words titles = findTitles(page, words, size, kLarger);
  std::ranges::sort(titles, [](const VNKWord* a, const VNKWord* b) {
    return vnkIsNear(a->base, b->base) ? a->left < b->left : a->base > b->base;
  });
  const auto isBeside = [](const VNKWord* a, const VNKWord* b) { return vnkIsNear(a->base, b->base); };
  for (auto first = titles.begin(), end = first; first != titles.end(); first = end) {
    end = std::find_if_not(first, titles.end(), [&](const VNKWord* each) { return isBeside(*first, each); });
    if (end - first != 2) continue;
    const VNKWord *left = *first, *right = *std::next(first);
    begins_ = {left->left, right->left};
    top_ = left->base + left->size;
    last_ = left->base;
    bottom_ = findEnd(words, drawn, left->base, size);
    const std::vector<double> own = findRows(words, left, right->left - 1, bottom_);
    std::size_t apart = 0;
    bool together = false;  // the row above stands beside one
    for (const double row : findRows(words, right, HUGE_VAL, bottom_)) {
      const bool paired = std::ranges::any_of(own, [row](double other) { return vnkIsNear(row, other); });
      if (paired && together) {  // a table begins
        bottom_ = row + size;
        break;
      }
      together = paired;
      apart += !paired;
    }
    if (own.size() >= kRows && apart >= kRows) return true;
  }
  return false;
}

// Opening hours beside an address: each has a bold title, and the first one has values behind its words, which no head
// names. A table would name that column, and has values in the last one.
bool VNKListsBeside::findByHeads(const VNKPage& page, const Words& words, const VNKObstacles& drawn, double size) {
  constexpr std::size_t kRows = 3;
  constexpr double kApart = 1.5;  // ems
  cards_ = true;
  const auto isHead = [&](const VNKWord* word) {
    const bool bold = dkFontStyleIsBold(dkFontGetStyleCode(word->text->font));
    return bold && vnkHasLetter(vnkWordText(page, *word)) && std::ranges::none_of(words, [word](const VNKWord* other) {
             return other != word && vnkIsNear(other->base, word->base) && other->left < word->left &&
                    other->right > word->left - kApart * word->size;
           });
  };
  Words heads;
  std::ranges::copy_if(words, std::back_inserter(heads), isHead);
  for (const VNKWord* left : heads) {
    Words row;  // all that begins at its height
    std::ranges::copy_if(heads, std::back_inserter(row),
                         [left](const VNKWord* other) { return vnkIsNear(other->base, left->base); });
    const auto isPlain = [&](const VNKWord* word) {
      return vnkIsNear(word->base, left->base) && !dkFontStyleIsBold(dkFontGetStyleCode(word->text->font));
    };
    if (row.size() != 2 || std::ranges::any_of(words, isPlain)) continue;
    const VNKWord* right = row[0] == left ? row[1] : row[0];
    if (right->left < left->left || areOnCards({left, right}, drawn)) continue;
    begins_ = {left->left, right->left};
    top_ = left->base + left->size;
    last_ = left->base;
    bottom_ = findEnd(words, drawn, left->base, size);
    std::size_t valued = 0, worded = 0;
    for (const double base : findRows(words, left, right->left - 1, bottom_)) {
      Words line;
      std::ranges::copy_if(words, std::back_inserter(line), [&](const VNKWord* word) {
        return vnkIsNear(word->base, base) && word->left > left->left - 1;
      });
      std::ranges::sort(line, {}, &VNKWord::left);
      istr value, beside;
      double end = HUGE_VAL;
      for (const VNKWord* word : line) {
        if (word->left > right->left - 1)
          beside.append(vnkWordText(page, *word)).append(u" ");
        else if (word->left > end + kApart * word->size || !value.empty())
          value.append(vnkWordText(page, *word)).append(u" ");
        end = word->right;
      }
      valued += vnkHasDigit(value);
      worded += vnkHasLetter(beside) && !vnkIsValue(beside);
    }
    if (valued >= kRows && worded >= 2) return true;
  }
  return false;
}

// They end where something runs over the white between them: text, or the lines of a table below the last title, with
// its head; a box has its text in it. Browsers write letter by letter, so the white may lie between two letters, or
// between two words.
double VNKListsBeside::findEnd(const Words& words, const VNKObstacles& drawn, double title, double size) const {
  constexpr double kHead = 2;     // ems from the line below a head to its top
  constexpr double kBlank = 0.7;  // ems between words
  constexpr double kOwn = 0.4;    // no list begins as near as that to the one before
  double end = -HUGE_VAL;
  for (std::size_t i = 1; i < begins_.size(); ++i) {
    const double edge = begins_[i] - kBefore;
    const auto goesOn = [&](const VNKWord* word) {
      return std::ranges::any_of(words, [&](const VNKWord* next) {
        return next->left >= edge && next->left < word->right + kBlank * word->size &&
               vnkIsSamePlace(next->base, word->base) &&
               (!vnkIsNear(next->left, begins_[i]) || next->left < word->right + kOwn * word->size);
      });
    };
    // A line that is too long for its list ends on the words of the next one, or just behind where they would begin.
    const auto isTooLong = [&](const VNKWord* word) {
      const auto isBehind = [&](const VNKWord* next) {
        return next->left >= edge && vnkIsNear(next->base, word->base);
      };
      const auto next = std::ranges::find_if(words, isBehind);
      return next == words.end() ? word->right < begins_[i] + word->size
                                 : vnkIsNear((*next)->left, begins_[i]) && (*next)->left < word->right - 1;
    };
    for (const VNKWord* word : words)
      if (word->base < top_ && word->base > end && word->left < edge &&
          (word->right > edge ? !isTooLong(word) : word->right > edge - kBlank * word->size && goesOn(word)))
        end = word->base + word->size / 2;  // letters and dashes may begin above the baseline
    for (const Rect& rule : drawn.rules) {
      if (rule.top >= title - size || rule.left >= edge - kBefore || rule.right <= begins_[i] + kBefore) continue;
      const bool box =
          std::ranges::any_of(drawn.frames, [&rule](const Rect& frame) { return vnkIsNear(frame.top, rule.top); });
      end = std::max(end, std::min(rule.top + (box ? 0 : kHead * size), title - 1));
    }
  }
  return findHeadAbove(words, end);
}

// The table or text that ends them begins with its head, and with the title above that: neither reaches over the white.
double VNKListsBeside::findHeadAbove(const Words& words, double end) const {
  constexpr std::size_t kCells = 3;
  constexpr double kApart = 1.25;  // times as far from the text above as from its own
  if (end == -HUGE_VAL) return end;
  const std::vector<Row> rows = findRowsUp(words, -HUGE_VAL, top_);
  auto next = std::ranges::find_if(rows, [end](const Row& row) { return row.base > end; });
  if (next == rows.begin() || next == rows.end()) return end;
  const auto findCells = [](const Row& row) {
    std::vector<double> cells;
    for (const VNKWord* word : row.words)
      if (std::ranges::none_of(row.words, [word](const VNKWord* other) {
            return other->left < word->left && other->right > word->left - word->size;
          }))
        cells.push_back(word->left);
    return cells;
  };
  const std::vector<double> cells = findCells(*std::prev(next)), head = findCells(*next);
  const auto isCell = [&cells](double left) {
    return std::ranges::any_of(cells, [left](double cell) { return vnkIsNear(cell, left); });
  };
  if (head.size() >= kCells && head.size() == cells.size() && std::ranges::all_of(head, isCell))
    end = next->base + next->size / 2, ++next;
  if (next == rows.end() || std::next(next) == rows.end()) return end;
  const Row &title = *next, &own = *std::prev(next), &above = *std::next(next);
  const auto stands = [&](const VNKWord* word) {
    return word->size > above.size + kVNKSameSize || dkFontStyleIsBold(dkFontGetStyleCode(word->text->font));
  };
  if (findCells(title).size() == 1 && std::ranges::all_of(title.words, stands) &&
      above.base - title.base > kApart * (title.base - own.base))
    end = title.base + title.size / 2;
  return end;
}

bool VNKListsBeside::AreIn(const Rect& box) const {
  return begins_.size() > 1 && box.top > top_ && box.bottom < last_;
}

int VNKListsBeside::Find(Point begin) const {
  const auto findIn = [begin](const std::vector<double>& begins) {
    return std::max(static_cast<int>(std::ranges::upper_bound(begins, begin.x + 1) - begins.begin()), 1);
  };
  if (!begins_.empty() && begin.y <= top_ && begin.y > bottom_) return findIn(begins_);
  std::size_t before = begins_.size();
  for (const VNKDrawnBeside& each : drawn_) {
    if (begin.y <= each.top && begin.y > each.bottom) return static_cast<int>(before) + findIn(each.begins);
    before += each.begins.size();
  }
  return 0;
}

std::vector<Rect> VNKListsBeside::FindAreas(const Rect& text, double least) const {
  std::vector<Rect> areas;
  const Rect all{std::min(top_, text.top), text.left, std::max(bottom_, text.bottom), text.right};
  if (begins_.size() < 2 || cards_ || all.height() < least) return areas;
  for (int list = 1; list <= static_cast<int>(begins_.size()); ++list) KeepOwn(list, areas.emplace_back(all));
  return areas;
}

void VNKListsBeside::KeepOwn(int list, Rect& box) const {
  std::size_t place = 0;
  const std::vector<double>* begins = findBegins(list, place);
  if (!begins) return;
  if (place > 0) box.left = std::max(box.left, (*begins)[place] - kBefore);
  if (place + 1 < begins->size()) box.right = std::min(box.right, (*begins)[place + 1] - kBefore);
}

bool VNKListsBeside::AreApart(Point own, const Rect& box) const {
  constexpr double kOver = 3.5;  // points that lines may run over their list
  const int list = Find(own), other = Find({box.left, box.bottom});
  std::size_t place = 0;
  return list != other && findBegins(list, place) && findBegins(list, place) == findBegins(other, place) &&
         Find({box.right - kOver, box.bottom}) == other;
}
