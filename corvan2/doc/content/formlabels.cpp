/*
 * Finds the numbered lines of printed forms: a number at the left that stands once more far to the
 * right, in front of the box for the answer. Words are sorted from top to bottom first, and much
 * below relies on that order. findBeside checks whether two such columns stand next to each other;
 * if so, the page is cut into four parts that are searched one by one. In a part, LineFinder pairs
 * labels with their repeated numbers, and then cuts the list into forms by the column in which
 * these stand. The results point to words of the page, which has to outlive them.
 */
#include "corvan2/doc/content/formlabels.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <span>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "global/ichartype.h"

namespace {

using Words = std::vector<const VNKWord*>;

constexpr double kFar = 12;           // ems from the number of a line to where it stands once more
constexpr std::ptrdiff_t kLeast = 3;  // lines of a form
constexpr double kSameColumn = 6;     // points between the middles of numbers below each other
constexpr std::size_t kMostDigits = 3;

std::size_t countDigits(istrview word) {
  return static_cast<std::size_t>(std::ranges::find_if_not(word, [](ichar c) { return vnkIsDigit(char32_t{c}); }) -
                                  word.begin());
}
// What follows the last letter of a list is "aa".
bool isLetter(istrview word) {
  // "b" and "bb" pass, "ab" and "B" don't. The size is tested first, so an empty word is never
  // read.
  return (word.size() == 1 || (word.size() == 2 && word[0] == word[1])) && vnkIsLower(char32_t{word[0]});
}
class LineFinder {
 public:
  // `words`: from top to bottom.
  LineFinder(const VNKPage& page, const Words& words) : page_(page), words_(words) {}

  std::vector<std::vector<VNKFormLine>> Run() const {
    std::vector<VNKFormLine> all;
    const Words labels = findLabels();
    istr whole;  // "b" below "10a" is 10b
    for (std::size_t i = 0; i < labels.size(); ++i) {
      const istrview text = vnkWordText(page_, *labels[i]), own = vnkGetLineNumber(text);
      if (!own.empty()) whole = own.substr(0, countDigits(own));
      // After "10a", `whole` is "10", and a "b" below becomes "10b". Sizes are equal in the next
      // line when the label is digits alone, so "1" with an "a" close behind it is looked for as
      // "1a". A title has no number and finds nothing, but it stays in the list as a limit for the
      // line above.
      istr number = !own.empty() ? istr(own) : !whole.empty() && isLetter(text) ? whole + istr(text) : istr();
      if (own.size() == whole.size()) number += findLetter(*labels[i]);
      all.push_back(
          {labels[i], findAgain(*labels[i], number, i + 1 < labels.size() ? labels[i + 1]->base : -HUGE_VAL)});
    }
    std::vector<std::vector<VNKFormLine>> forms;
    find(all, forms);
    // find adds a form before those that it then finds above it, so the order has to be restored.
    std::ranges::stable_sort(forms, std::greater(), [](const auto& lines) { return lines.front().label->base; });
    return forms;
  }

 private:
  static constexpr double kFarthest = 90;  // points from one line of a form to the next

  // Those before and behind a form may have their boxes in another column.
  void find(std::span<const VNKFormLine> all, std::vector<std::vector<VNKFormLine>>& forms) const {
    // One column is chosen for the whole span. Once a form is found, what lies before and behind
    // it is searched again with a column of its own. Those spans are always shorter, so the
    // recursion ends.
    const double column = findColumn(all);
    std::size_t done = 0;
    bool any = false;
    for (std::size_t first = 0, end; first < all.size(); first = end) {
      end = first + 1;
      if (!isIn(all[first], column)) continue;
      while (end < all.size() && lowestOf(all[end - 1]) - all[end].label->base < kFarthest) ++end;
      // `end` is where the gap to the next line gets too large; `last` goes back to just behind
      // the last line with its number in the column. It stops at `first` at the latest, which is
      // in the column.
      std::size_t last = end;
      while (!isIn(all[last - 1], column)) --last;
      const auto isInTotals = [&](const VNKFormLine& line) { return isIn(line, middleOf(all[last])); };
      // A line right behind the others whose number stands further right, alone in that column, is
      // taken as the total of the form.
      const bool total = last < end && all[last].again && middleOf(all[last]) > column &&
                         std::ranges::count_if(all, isInTotals) == 1;  // else these are a form of their own
      if (total) ++last;
      while (first > done && goesOnWith(all.subspan(first, last - first), all[first - 1])) --first;
      std::vector<VNKFormLine> lines(all.begin() + static_cast<std::ptrdiff_t>(first),
                                     all.begin() + static_cast<std::ptrdiff_t>(last));
      const auto isSaid = [](const VNKFormLine& line) { return line.again != nullptr; };
      const auto said = std::ranges::count_if(lines, isSaid);
      // Has to come before the loop, which clears `again` for numbers outside the column, that of
      // the total included.
      if (total) lines.back().total = lines.back().again;
      for (VNKFormLine& line : lines)
        if (!isIn(line, column)) line.again = nullptr;
      // `said` was counted before the clearing: at least half of the lines must have had their
      // number repeated anywhere, and three of them in the column itself.
      if (std::ranges::count_if(lines, isSaid) < kLeast || 2 * said < std::ssize(lines) || !areCounted(lines)) continue;
      forms.push_back(std::move(lines));
      if (first > done) find(all.subspan(done, first - done), forms);
      done = end = last;
      any = true;
    }
    if (any && done < all.size()) find(all.subspan(done), forms);
  }

  // The first lines may have their boxes where others have them within their text.
  static bool goesOnWith(std::span<const VNKFormLine> lines, const VNKFormLine& above) {
    return above.again && above.label->base - lines.front().label->base < kFarthest &&
           std::ranges::any_of(lines, [&above](const VNKFormLine& line) { return isIn(line, middleOf(above)); });
  }

  // The figures at the axes of two charts beside each other are no numbers of lines.
  bool areCounted(const std::vector<VNKFormLine>& lines) const {
    int last = 0;
    // Equal numbers may follow each other: 1a, 1b, 2 reads as 1, 1, 2 and passes. Figures that go
    // down, as 40, 30, 20, fail.
    for (const VNKFormLine& line : lines) {
      if (!line.again) continue;
      const istrview number = vnkWordText(page_, *line.again);
      const int whole = vnkReadWhole(number.substr(0, countDigits(number)));
      if (whole < last) return false;
      last = whole;
    }
    return true;
  }

  // The repeated number can stand lower than the label when the text between them takes several
  // lines, so the gap to the next line is measured from there.
  static double lowestOf(const VNKFormLine& line) {
    return line.again ? std::min(line.again->base, line.label->base) : line.label->base;
  }
  // Needs `again`; callers test it first.
  static double middleOf(const VNKFormLine& line) { return (line.again->left + line.again->right) / 2; }
  static bool isIn(const VNKFormLine& line, double column) {
    return line.again && std::fabs(middleOf(line) - column) < kSameColumn;
  }
  // Some lines have boxes within their text, perhaps even most: what counts for all is the last column of numbers.
  static double findColumn(std::span<const VNKFormLine> lines) {
    constexpr std::ptrdiff_t kFew = 4;  // times as many stand in another column: chance has put them there
    std::vector<std::pair<double, std::ptrdiff_t>> columns;
    std::ptrdiff_t most = 0;
    for (const VNKFormLine& each : lines) {
      if (!each.again) continue;
      const double middle = middleOf(each);
      const auto count = std::ranges::count_if(lines, [middle](const VNKFormLine& line) { return isIn(line, middle); });
      columns.emplace_back(middle, count);
      most = std::max(most, count);
    }
    // With 12 numbers in one column and 3 in another, the limit is 3 and both stay, so the one
    // further right wins even with fewer. With 16 the limit is 4, and the 3 are dropped.
    std::erase_if(columns, [most](const auto& each) { return each.second < std::max(kLeast, most / kFew); });
    if (columns.empty()) return 0;
    const double last = std::ranges::max(columns).first;
    std::erase_if(columns, [last](const auto& each) { return each.first < last - kSameColumn; });
    return std::ranges::max_element(columns, {}, [](const auto& each) { return each.second; })->first;
  }

  // Words with nothing before them on their line that are numbers, and titles that begin left of these.
  Words findLabels() const {
    Words firsts;
    for (std::size_t i = 0; i < words_.size(); ++i) {
      const VNKWord& word = *words_[i];
      // Level words are neighbours in the sorted list, so both loops can stop at the first one
      // that isn't. The limit is half the size of the word that is tested.
      const auto isLevel = [&](std::size_t k) { return std::fabs(words_[k]->base - word.base) < word.size / 2; };
      bool first = true;
      for (std::size_t k = i; first && k-- > 0 && isLevel(k);) first = words_[k]->left > word.left;
      for (std::size_t k = i + 1; first && k < words_.size() && isLevel(k); ++k) first = words_[k]->left > word.left;
      if (first) firsts.push_back(&word);
    }
    double right = 0;  // of the widest number in their column
    std::vector<double> lefts;
    for (const VNKWord* word : firsts)
      if (!vnkGetLineNumber(vnkWordText(page_, *word)).empty()) lefts.push_back(word->left);
    if (lefts.empty()) return {};
    std::ranges::sort(lefts);
    // The median, so that a few numbers at the start of lines elsewhere don't shift the column.
    const double usual = lefts[lefts.size() / 2];
    constexpr double kColumn = 12;  // points that numbers may begin apart
    for (const VNKWord* word : firsts)
      if (!vnkGetLineNumber(vnkWordText(page_, *word)).empty() && std::fabs(word->left - usual) < kColumn)
        right = std::max(right, word->right);
    constexpr double kLetter = 8;  // points that letters below a number may stand behind it
    // Words that begin left of the column's right edge stay, numbers or not; a lone letter may
    // begin 8 points further right, as "b" does when set below the end of "10a".
    std::erase_if(firsts, [&](const VNKWord* word) {
      return word->left > right + (isLetter(vnkWordText(page_, *word)) ? kLetter : 0);
    });
    return firsts;
  }
  // "1 a", as some forms have it.
  istrview findLetter(const VNKWord& label) const {
    constexpr double kNear = 0.5;  // ems
    for (const VNKWord* word : words_)
      if (word->left > label.right - 1 && word->left < label.right + kNear * label.size &&
          std::fabs(word->base - label.base) < 1 && isLetter(vnkWordText(page_, *word)))
        return vnkWordText(page_, *word);
    return {};
  }
  // The same number far behind it, above the next line.
  const VNKWord* findAgain(const VNKWord& label, istrview number, double next) const {
    const VNKWord* found = nullptr;
    // The baseline may be up to half an em above that of the label, and has to stay half an em
    // above the next label. If the number occurs several times, the one furthest right is taken,
    // since others may belong to boxes within the text.
    for (const VNKWord* word : words_)
      if (!number.empty() && word->base < label.base + label.size / 2 && word->base > next + label.size / 2 &&
          word->left > label.right + kFar * label.size && vnkGetLineNumber(vnkWordText(page_, *word)) == number &&
          (!found || word->left > found->left))
        found = word;
    return found;
  }

  const VNKPage& page_;
  // Only a reference: the list has to live as long as the finder.
  const Words& words_;
};

// Where lines stand in two columns, each with boxes behind it.
struct Beside {
  // `top` and `bottom` bound the band that both columns share. Coordinates grow upwards, so `top`
  // is the greater.
  double top, bottom, left;  ///< of the second column
};
// Pairs each number with the nearest equal one to its right, not the furthest as findAgain does:
// the left column may have the same numbers as the right one. Two stacks of at least three pairs,
// one wholly left of the other, make the band. `beside` is left as it was when the result is
// false.
bool findBeside(const VNKPage& page, const Words& words, Beside& beside) {
  constexpr double kHighest = 50;  // points from a number to where it stands once more
  Words numbers;
  std::ranges::copy_if(words, std::back_inserter(numbers),
                       [&page](const VNKWord* word) { return !vnkGetLineNumber(vnkWordText(page, *word)).empty(); });
  std::vector<VNKFormLine> pairs;
  for (const VNKWord* word : numbers) {
    // Numbers of one column end at the same right edge, so the next line is found by it. With a
    // base of 700 the limit is 650, or higher if another number follows before that.
    double lowest = word->base - kHighest;  // above the number of the next line
    for (const VNKWord* other : numbers)
      if (std::fabs(other->right - word->right) < kSameColumn && other->base < word->base - word->size / 2)
        lowest = std::max(lowest, other->base + other->size / 2);
    const VNKWord* next = nullptr;
    for (const VNKWord* other : numbers)
      if (other->left > word->right + kFar * word->size && other->base < word->base + word->size / 2 &&
          other->base > lowest &&
          vnkGetLineNumber(vnkWordText(page, *other)) == vnkGetLineNumber(vnkWordText(page, *word)) &&
          (!next || other->left < next->left))
        next = other;
    if (next) pairs.push_back({word, next});
  }
  const auto isBelow = [](const VNKFormLine& one, const VNKFormLine& other) {
    return std::fabs(one.label->left - other.label->left) < kSameColumn &&
           std::fabs(one.again->right - other.again->right) < 2 * kSameColumn;
  };
  const auto countAlike = [&](const VNKFormLine& line) {
    return std::ranges::count_if(pairs, [&](const VNKFormLine& other) { return isBelow(line, other); });
  };
  // Counts in a copy, since erase_if moves the elements of `pairs` while it runs.
  std::erase_if(pairs, [&isBelow, all = pairs](const VNKFormLine& line) {
    return std::ranges::count_if(all, [&](const VNKFormLine& other) { return isBelow(line, other); }) < kLeast;
  });
  for (const VNKFormLine& second : pairs) {
    std::vector<VNKFormLine> lines;
    std::ranges::copy_if(pairs, std::back_inserter(lines),
                         [&](const VNKFormLine& line) { return isBelow(line, second); });
    // `pairs` keeps the order from top to bottom, so the front is the highest line of the second
    // column. The first column may begin less than 50 points above it.
    const double top = lines.front().label->base;
    std::vector<VNKFormLine> others;
    std::ranges::copy_if(pairs, std::back_inserter(others), [&](const VNKFormLine& line) {
      return line.again->right < second.label->left && line.label->base < top + kHighest;
    });
    const auto first = std::ranges::max_element(others, {}, countAlike);
    if (first == others.end() || countAlike(*first) < kLeast) continue;
    std::ranges::copy_if(others, std::back_inserter(lines),
                         [&](const VNKFormLine& line) { return isBelow(line, *first); });
    // Start values that any line replaces. `left` is taken from the second column alone and lies a
    // point before its labels, so that these fall to the right of it.
    beside = {-HUGE_VAL, HUGE_VAL, HUGE_VAL};
    for (const VNKFormLine& line : lines) {
      beside.top = std::max(beside.top, line.label->base + line.label->size);
      beside.bottom = std::min(beside.bottom, line.again->base - line.again->size / 2);
      if (isBelow(line, second)) beside.left = std::min(beside.left, line.label->left - 1);
    }
    // The last lines may be counted by letters. Below both columns lines run from edge to edge again.
    const auto next = std::ranges::find_if(numbers, [&](const VNKWord* word) {
      return word->base < beside.bottom && std::fabs(word->right - first->label->right) < kSameColumn;
    });
    if (next != numbers.end()) beside.bottom = (*next)->base + (*next)->size;
    return true;
  }
  return false;
}

}  // namespace

istrview vnkGetLineNumber(istrview word) {
  if (word.ends_with(u'.')) word.remove_suffix(1);
  const std::size_t digits = countDigits(word);
  // "7", "12." and "10a" are numbers, the second without its dot; "07", "1234" and "100a" aren't,
  // as a letter may follow two digits at most. The result is a view into `word`, empty if it is
  // none.
  const bool number = digits > 0 && digits <= kMostDigits && word[0] != u'0' &&
                      (digits == word.size() || (digits < kMostDigits && isLetter(word.substr(digits))));
  return number ? word : istrview();
}

std::vector<VNKForm> vnkPageFindNumberedLines(const VNKPage& page) {
  Words words;
  for (const VNKWord& word : page.words)
    if (word.turn == page.mainTurn && !word.blank && word.size > 0 && !word.countsLines) words.push_back(&word);
  // From top to bottom; stable, so words on the same baseline keep the order of the page.
  std::ranges::stable_sort(words, std::greater(), &VNKWord::base);
  std::vector<VNKForm> forms;
  const auto addFrom = [&](const Words& part, double right) {
    for (std::vector<VNKFormLine>& lines : LineFinder(page, part).Run())
      forms.push_back({std::move(lines), part, right});
  };
  Beside beside;
  if (!findBeside(page, words, beside)) {
    addFrom(words, HUGE_VAL);
    return forms;
  }
  // A word goes by its middle into the part above or below the band, and by its left edge into one
  // of the two columns. Each part keeps the sorted order, which LineFinder needs.
  Words above, left, right, below;
  for (const VNKWord* word : words) {
    const double middle = vnkWordGetMiddle(*word).y;
    (middle > beside.top        ? above
     : middle < beside.bottom   ? below
     : word->left < beside.left ? left
                                : right)
        .push_back(word);
  }
  addFrom(above, HUGE_VAL);
  // The left column ends where the second one begins; the other parts have no limit to the right.
  addFrom(left, beside.left);
  addFrom(right, HUGE_VAL);
  addFrom(below, HUGE_VAL);
  return forms;
}

// For a label of size 10 at 700 this is 709.
double vnkFormLineGetTop(const VNKFormLine& line) {
  constexpr double kAbove = 0.9;  // ems that a line reaches above its baseline
  return line.label->base + kAbove * line.label->size;
}

// The height of the topmost wall between two lines that has words below it and above the second
// line, so that a title there can be parted from the line before. 0 when there is none, or when
// the upper line has no repeated number to measure from.
double vnkFormFindTitle(const VNKWalls& walls, const std::vector<const VNKWord*>& words, const VNKFormLine& above,
                        const VNKFormLine& below) {
  if (!above.again) return 0;
  const double end = vnkFormLineGetTop(below);
  double title = 0;
  for (const VNKWall& wall : walls.across) {
    // The wall has to run from the lower line's number to behind the upper line's repeated one;
    // shorter ones are sides of boxes.
    const bool across =
        wall.from < below.label->left + kVNKSameWall && wall.to > above.again->right + above.again->size;
    // With a repeated number at 700 and a lower label of size 10 at 660, `end` is 669, and walls
    // count from 674 up to just above 700. A wall at 690 with a word at 680 gives 690.
    if (!across || wall.at > above.again->base + kVNKSameWall || wall.at < end + below.label->size / 2) continue;
    if (std::ranges::any_of(words, [&](const VNKWord* word) { return word->base < wall.at && word->base > end; }))
      title = std::max(title, wall.at);
  }
  return title;
}
