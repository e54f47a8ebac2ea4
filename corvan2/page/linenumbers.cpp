#include "corvan2/page/linenumbers.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "corvan2/page/vnkpage.h"
#include "global/ichartype.h"

namespace {

constexpr double kSmaller = 0.9;      // times the text beside them
constexpr double kSameEdge = 0.3;     // points
constexpr double kSameBase = 0.1;     // ems
constexpr double kNear = 0.5;         // ems of white between them and their line, at least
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
    // They end or begin at one place.
    for (const bool atEnds : {true, false}) {
      std::map<std::pair<int, long>, std::vector<Number>> columns;
      std::map<std::pair<int, long>, std::vector<VNKWord*>> steps;
      for (VNKWord& word : page_.words) {
        const int value = valueOf(vnkWordText(page_, word));
        if (value > 0) steps[{word.turn, std::lround((atEnds ? word.right : word.left) / kSameEdge)}].push_back(&word);
        if (const auto beside = value > 0 && !word.countsLines ? findLine(word) : std::nullopt)
          columns[{word.turn, std::lround((atEnds ? word.right : word.left) / kSameEdge)}].push_back(
              {&word, value, *beside, isProgram(word)});
      }
      for (auto& [place, numbers] : columns)
        if (countOn(numbers))
          for (const Number& each : numbers) each.word->countsLines = true;
      for (auto& [place, numbers] : steps)
        if (countSteps(numbers))
          for (VNKWord* each : numbers) each->countsLines = true;
    }
  }

 private:
  // The line beyond which a small word stands, with nothing else on its side.
  std::optional<Range> findLine(const VNKWord& number) const {
    constexpr double kPart = 10;  // ems
    double left = 1e9, right = -1e9;
    for (const long off : {-1, 0, 1}) {
      const auto row = rows_.find({number.turn, off - std::lround(number.base)});
      if (row == rows_.end()) continue;
      for (const VNKWord* word : row->second) {
        if (std::abs(word->base - number.base) > kSameBase * word->size || number.size > kSmaller * word->size)
          continue;
        left = std::min(left, word->left);
        right = std::max(right, word->right);
      }
    }
    const double white = kNear * number.size, part = kPart * number.size;
    if (left > right) return {};
    if (left - number.right > white) return Range{left, left + part};
    return number.left - right > white ? std::optional(Range{right - part, right}) : std::nullopt;
  }

  bool isProgram(const VNKWord& number) const {
    const auto row = rows_.find({number.turn, -std::lround(number.base)});
    return row != rows_.end() && std::ranges::any_of(row->second, [&](const VNKWord* word) {
             return word->size > number.size && std::ranges::count(page_.fixedFonts, word->text->font) > 0;
           });
  }

  // Proofs count their lines in equal steps, wherever those of the text stand. Nothing else is as far out.
  bool countSteps(std::vector<VNKWord*>& numbers) const {
    constexpr std::size_t kFewestSteps = 12;
    constexpr double kSameStep = 0.5;  // points
    if (numbers.size() < kFewestSteps) return false;
    std::ranges::stable_sort(numbers, std::greater<>(), &VNKWord::base);
    const double step = numbers[0]->base - numbers[1]->base;
    double left = 1e9, right = -1e9;
    for (std::size_t i = 0; i < numbers.size(); ++i) {
      left = std::min(left, numbers[i]->left);
      right = std::max(right, numbers[i]->right);
      if (i > 0 && (valueOf(vnkWordText(page_, *numbers[i])) != valueOf(vnkWordText(page_, *numbers[i - 1])) + 1 ||
                    std::abs(numbers[i - 1]->base - numbers[i]->base - step) > kSameStep))
        return false;
    }
    const auto isBeyond = [&](bool before) {
      return std::ranges::all_of(page_.words, [&](const VNKWord& word) {
        return word.blank || word.turn != numbers[0]->turn || std::ranges::find(numbers, &word) != numbers.end() ||
               (before ? word.left > right : word.right < left);
      });
    };
    return isBeyond(true) || isBeyond(false);
  }

  // Whether they grow from line to line: by one, or by as many as there are lines between them.
  bool countOn(std::vector<Number>& numbers) const {
    if (numbers.size() < kFewest) return false;
    // Those of program text belong to it, and go where it goes.
    if (2 * std::ranges::count(numbers, true, &Number::program) > std::ssize(numbers)) return false;
    std::ranges::stable_sort(numbers, std::greater<>(), [](const Number& each) { return each.word->base; });
    std::size_t counted = 0;
    for (std::size_t i = 1; i < numbers.size(); ++i) {
      const int more = numbers[i].value - numbers[i - 1].value;
      if (more <= 0) return false;
      counted += more == countLines(numbers[i - 1], *numbers[i].word);
    }
    return 2 * counted >= numbers.size() - 1 && counted > 0;
  }
  // From one number to the next.
  int countLines(const Number& number, const VNKWord& last) const {
    const VNKWord& first = *number.word;
    std::vector<double> bases;
    const auto end = rows_.upper_bound({first.turn, std::lround(largest_ / 2 - last.base) + 1});
    for (auto row = rows_.lower_bound({first.turn, -std::lround(first.base)}); row != end; ++row)
      for (const VNKWord* word : row->second)
        if (word->size > first.size / kSmaller && word->left < number.beside.right &&
            word->right > number.beside.left && word->base < first.base - word->size / 2 &&
            word->base > last.base - word->size / 2)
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
