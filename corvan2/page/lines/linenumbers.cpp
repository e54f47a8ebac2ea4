#include "corvan2/page/lines/linenumbers.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/linefacts.h"
#include "global/ichartype.h"

namespace {

constexpr double kSmaller = 0.9;      // times the text beside them
constexpr double kNear = 0.5;         // ems of white between them and their line, at least
constexpr double kLeast = 0.9;        // ems from line to line
constexpr std::size_t kFewest = 2;    // in a column
constexpr std::size_t kMost = 20000;  // words; a map has more

struct Range {
  double left, right;
};
struct Number {
  VNKWord* word;
  int value;
  Range beside;  ///< the nearest part of its line
  bool program;  ///< which is program text
};

// "12", or "12R" on a right page; 0 for anything else.
int valueOf(istrview text) {
  constexpr std::size_t kMostDigits = 5;
  int value = 0;
  std::size_t at = 0;
  for (; at < std::min(text.size(), kMostDigits) && vnkIsDigit(text[at]); ++at) value = 10 * value + (text[at] - u'0');
  return at == text.size() || (at > 0 && at + 1 == text.size() && text[at] >= u'A' && text[at] <= u'Z') ? value : 0;
}

class NumberFinder {
 public:
  explicit NumberFinder(VNKPage& page) : page_(page) {}

  void Run() {
    if (page_.words.size() > kMost) return;
    for (VNKWord& word : page_.words) {
      if (word.blank) continue;
      rows_[{word.turn, -std::lround(word.base)}].push_back(&word);
      largest_ = std::max(largest_, word.size);
    }
    const std::set<const VNKWord*> cells = findCells();
    // They end or begin at one place; between two columns they may have their middle there.
    constexpr double kMiddle = 0.5;
    std::set<const VNKWord*> listed;  // beside program text
    for (const double part : {1.0, 0.0, kMiddle}) {
      std::map<std::pair<int, long>, std::vector<Number>> columns;
      std::map<std::pair<int, long>, std::vector<VNKWord*>> steps;
      for (VNKWord& word : page_.words) {
        const int value = valueOf(vnkWordText(page_, word));
        if (value == 0 || listed.contains(&word) || cells.contains(&word)) continue;
        const std::pair place(word.turn, std::lround(std::lerp(word.left, word.right, part) / kVNKSamePlace));
        steps[place].push_back(&word);
        if (const auto beside = word.countsLines || part == kMiddle ? std::nullopt : findLine(word))
          columns[place].push_back({&word, value, *beside, isProgram(word)});
      }
      for (auto& [place, numbers] : columns) {
        const bool program = areOfProgram(numbers);
        const bool count = !program && countOn(numbers) && !areSaidAgain(numbers);
        for (const Number& each : numbers) {
          if (program) listed.insert(each.word);
          each.word->countsLines |= count;
        }
      }
      for (auto& [place, numbers] : steps) findRulers(numbers);
    }
  }

 private:
  // Words that have a cell between drawn lines for themselves: those of a table count its rows.
  std::set<const VNKWord*> findCells() const {
    std::map<const VNKGridCell*, std::vector<const VNKWord*>> cells;
    for (const VNKWord& word : page_.words)
      for (const VNKGrid& grid : page_.grids)
        if (const int cell = word.blank || grid.turn != word.turn ? -1 : vnkGridFindCell(grid, vnkWordGetMiddle(word));
            cell >= 0)
          cells[&grid.cells[static_cast<std::size_t>(cell)]].push_back(&word);
    std::set<const VNKWord*> alone;
    for (const auto& [cell, words] : cells)
      if (words.size() == 1) alone.insert(words.front());
    return alone;
  }

  // The line beyond which a small word stands, with nothing else on its side.
  std::optional<Range> findLine(const VNKWord& number) const {
    constexpr double kPart = 10;  // ems
    double left = 1e9, right = -1e9;
    for (const long off : {-1, 0, 1}) {
      const auto row = rows_.find({number.turn, off - std::lround(number.base)});
      if (row == rows_.end()) continue;
      for (const VNKWord* word : row->second) {
        if (!vnkIsAligned(word->base, number.base, word->size) || number.size > kSmaller * word->size) continue;
        left = std::min(left, word->left);
        right = std::max(right, word->right);
      }
    }
    const double white = kNear * number.size, part = kPart * number.size;
    if (left > right) return {};
    if (left - number.right > white) return Range{left, left + part};
    return number.left - right > white ? std::optional(Range{right - part, right}) : std::nullopt;
  }

  // Lines of forms have their number once more before the box that is filled in.
  bool areSaidAgain(const std::vector<Number>& numbers) const {
    const auto isAgain = [this](const Number& each) {
      const VNKWord& number = *each.word;
      return std::ranges::any_of(page_.words, [&](const VNKWord& word) {
        return &word != &number && word.turn == number.turn && vnkIsAligned(word.base, number.base, number.size) &&
               vnkWordText(page_, word) == vnkWordText(page_, number);
      });
    };
    return 2 * std::ranges::count_if(numbers, isAgain) > std::ssize(numbers);
  }

  // Those of program text belong to it, and go where it goes.
  bool isProgram(const VNKWord& number) const {
    const auto row = rows_.find({number.turn, -std::lround(number.base)});
    std::size_t fixed = 0, others = 0;  // sentences may have names of commands
    if (row != rows_.end())
      for (const VNKWord* word : row->second)
        if (word->size > number.size && !word->blank) ++(vnkPageIsFixedFont(page_, word->text->font) ? fixed : others);
    return fixed > others;
  }

  // Proofs, court papers and patents count in equal steps, wherever the lines of the text stand.
  void findRulers(std::vector<VNKWord*>& numbers) const {
    std::ranges::stable_sort(numbers, std::greater<>(), &VNKWord::base);
    for (std::size_t first = 0, end = 0; first + 1 < numbers.size(); first = std::max(first + 1, end - 1)) {
      const int more = countFrom(*numbers[first], *numbers[first + 1]);
      const double step = numbers[first]->base - numbers[first + 1]->base;
      for (end = first + 1; end < numbers.size(); ++end)
        if (countFrom(*numbers[end - 1], *numbers[end]) != more ||
            !vnkIsSamePlace(numbers[end - 1]->base - numbers[end]->base, step))
          break;
      const std::span<VNKWord*> run(numbers.begin() + first, numbers.begin() + end);
      if (more > 0 && step > kLeast * more * run[0]->size &&
          (more == 1 ? isBeyondText(run, run.size() == numbers.size()) : isBetweenText(run)))
        for (VNKWord* each : run) each->countsLines = true;
    }
  }
  int countFrom(const VNKWord& above, const VNKWord& below) const {
    return valueOf(vnkWordText(page_, below)) - valueOf(vnkWordText(page_, above));
  }

  // Lists and tables count too, but begin where other text does. Where notes stand farther out, or other numbers below
  // them, it tells that they have steps of their own: those of listed programs don't. Beside figures they are figures.
  bool isBeyondText(std::span<VNKWord* const> run, bool alone) const {
    constexpr std::size_t kFewestSteps = 12, kNoted = 4, kOff = 4;  // one of so many, at most and at least
    if (run.size() < kFewestSteps) return false;
    const auto program = std::ranges::count_if(run, [&](const VNKWord* each) { return isProgram(*each); });
    if (2 * program > std::ssize(run)) return false;
    const Range strip = stripOf(run);
    std::set<const VNKWord*> before, behind, aligned;
    std::size_t figures = 0, others = 0;
    for (const VNKWord& word : page_.words) {
      if (word.blank || word.turn != run[0]->turn || std::ranges::find(run, &word) != run.end()) continue;
      ++(vnkHasLetter(vnkWordText(page_, word)) ? others : figures);
      if (word.left <= strip.right && word.right >= strip.left) return false;
      const auto beside = std::ranges::find_if(
          run, [&](const VNKWord* number) { return std::abs(number->base - word.base) < number->size; });
      const VNKWord* number = beside == run.end() ? nullptr : *beside;
      (word.left > strip.right ? behind : before).insert(number);
      if (number && vnkIsAligned(number->base, word.base, word.size)) aligned.insert(number);
    }
    if (figures > others) return false;
    const std::size_t noted = std::min(before.size(), behind.size());
    return (alone && noted == 0) || (kNoted * noted <= run.size() && kOff * (run.size() - aligned.size()) > run.size());
  }

  // They leave lines out, which tells them from page numbers and figures in tables.
  bool isBetweenText(std::span<VNKWord* const> run) const {
    constexpr std::size_t kFewestSteps = 4;
    constexpr double kCounted = 0.75;  // of the lines; pictures may take the place of some
    if (run.size() < kFewestSteps || std::ranges::any_of(run, [&](VNKWord* each) { return isProgram(*each); }))
      return false;
    const VNKWord &first = *run.front(), &last = *run.back();
    const Range strip = stripOf(run);
    return countLines(first, last, {-1e9, 1e9}, kSmaller * first.size) >= kCounted * countFrom(first, last) &&
           std::ranges::none_of(page_.words, [&](const VNKWord& word) {
             return !word.blank && word.turn == first.turn && word.left <= strip.right && word.right >= strip.left &&
                    word.base < first.base && word.base > last.base && std::ranges::find(run, &word) == run.end();
           });
  }
  static Range stripOf(std::span<VNKWord* const> run) {
    return {(*std::ranges::min_element(run, {}, &VNKWord::left))->left,
            (*std::ranges::max_element(run, {}, &VNKWord::right))->right};
  }

  static bool areOfProgram(const std::vector<Number>& numbers) {
    return numbers.size() >= kFewest && 2 * std::ranges::count(numbers, true, &Number::program) > std::ssize(numbers);
  }
  // Whether they grow from line to line: by one, or by as many as there are lines between them.
  bool countOn(std::vector<Number>& numbers) const {
    if (numbers.size() < kFewest) return false;
    std::ranges::stable_sort(numbers, std::greater<>(), [](const Number& each) { return each.word->base; });
    std::size_t counted = 0;
    for (std::size_t i = 1; i < numbers.size(); ++i) {
      const int more = numbers[i].value - numbers[i - 1].value;
      if (more <= 0) return false;
      const VNKWord& above = *numbers[i - 1].word;
      counted += more == countLines(above, *numbers[i].word, numbers[i - 1].beside, above.size / kSmaller);
    }
    return 2 * counted >= numbers.size() - 1 && counted > 0;
  }
  // From one number to the next, of letters that are larger than `least`.
  int countLines(const VNKWord& first, const VNKWord& last, const Range& beside, double least) const {
    std::vector<double> bases;
    const auto end = rows_.upper_bound({first.turn, std::lround(largest_ / 2 - last.base) + 1});
    for (auto row = rows_.lower_bound({first.turn, -std::lround(first.base)}); row != end; ++row)
      for (const VNKWord* word : row->second)
        if (word->size > least && word->left < beside.right && word->right > beside.left &&
            word->base < first.base - word->size / 2 && word->base > last.base - word->size / 2)
          bases.push_back(word->base);
    std::ranges::sort(bases);
    int lines = 0;
    for (std::size_t i = 0; i < bases.size(); ++i) lines += i == 0 || bases[i] - bases[i - 1] > first.size / 2;
    return lines;
  }

  VNKPage& page_;
  std::map<std::pair<int, long>, std::vector<const VNKWord*>> rows_;  ///< by turn and height, from the top
  double largest_ = 0;                                                ///< size of a word
};

}  // namespace

void vnkPageFindLineNumbers(VNKPage& page) {
  NumberFinder(page).Run();
}

bool vnkPageLineNumbersStay(const VNKPage& page) {
  struct Height {
    double bottom = HUGE_VAL, top = -HUGE_VAL;  ///< baselines
  } text, numbers;
  for (const VNKGalley& galley : page.galleys) {
    for (std::size_t i = 0; i < galley.lines.size() && !galley.running && galley.turn == page.mainTurn; ++i) {
      const VNKLine& line = page.lines[galley.lines[i]];
      Height& height = line.countsLines ? numbers : text;
      height.bottom = std::min(height.bottom, line.base);
      height.top = std::max(height.top, line.base);
    }
  }
  return 2 * (numbers.top - numbers.bottom) > text.top - text.bottom;
}

bool vnkIsOfLineNumber(const VNKPage& page, const Rect& box) {
  constexpr double kAround = 0.3;  // ems
  return std::ranges::any_of(page.lines, [&](const VNKLine& line) {
    return line.countsLines && line.turn == page.mainTurn &&
           rectInsideTol(box, {line.top, line.left, line.bottom, line.right}, kAround * line.size);
  });
}
