/*
 * Tells whether two lines of a form, one below the other, belong to different rows, judging by the
 * fields at their right, the numbers at their left and how the text ends. ArePartedBetween weighs
 * these together, while the other public methods answer for a single line. The findings for a line
 * are worked out on first use and kept by its index, so the page's lines, words and fields must
 * not change while the object is in use. On a page without fields no line is asked or counted.
 */
#include "corvan2/page/frames/formrows.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "global/ichartype.h"

namespace {

constexpr double kMiddle = 0.3;  // of the size over the baseline

// "7", "12", "4a", "b".
bool isRowNumber(istrview text) {
  constexpr std::size_t kLongest = 4;
  while (!text.empty() && (vnkIsSpace(char32_t{text.back()}) || text.back() == u'.')) text.remove_suffix(1);
  // The length is taken after dots and spaces are cut off, so "1234." passes and "12345" does not.
  if (text.empty() || text.size() > kLongest) return false;
  const auto isDigit = [](ichar c) { return vnkIsDigit(char32_t{c}); };
  const auto letter = std::ranges::find_if_not(text, isDigit);
  // Digits may be followed by one small letter at the very end: "4a" and "b" pass, "ab" and "4a1"
  // do not.
  return letter == text.end() || (std::next(letter) == text.end() && vnkIsLower(char32_t{*letter}));
}

// The larger size sets the tolerance: with sizes 10 and 12, baselines less than 3.6 apart are on
// one line.
bool areOnOneLine(const VNKLine& a, const VNKLine& b) {
  return a.turn == b.turn && std::abs(a.base - b.base) < kMiddle * std::max(a.size, b.size);
}

}  // namespace

VNKFormRows::VNKFormRows(const VNKPage& page) : page_(page), lines_(page.fields.empty() ? 0 : page.lines.size()) {}

const VNKFormRows::Line& VNKFormRows::get(const VNKLine& line) const {
  static constexpr Line kNone{HUGE_VAL, false, false};
  if (lines_.empty() || page_.turns[line.turn].d < 0.999 || line.words.empty()) return kNone;
  // The index comes from the address, so `line` must be an element of page_.lines itself; a copy
  // would give a wrong index.
  std::optional<Line>& known = lines_[static_cast<std::size_t>(&line - page_.lines.data())];
  // None of these three may go through get for the same line, or the first lookup would call
  // itself without end.
  if (!known) known = {findFieldEnd(line), isCounted(line), isNumber(line)};
  return *known;
}

// Gives the bottom of the nearest field behind the line, or HUGE_VAL if there is none or if
// another text stands between them, as the field then belongs to that text.
double VNKFormRows::findFieldEnd(const VNKLine& line) const {
  const double middle = line.base + kMiddle * line.size;
  const Rect* nearest = nullptr;
  for (const Rect& field : page_.fields)
    if (field.bottom < middle && field.top > middle && field.left > line.right - 1 &&
        (!nearest || field.left < nearest->left))
      nearest = &field;
  if (!nearest) return HUGE_VAL;
  const auto isBetween = [&](const VNKLine& other) {
    return &other != &line && areOnOneLine(line, other) && other.left > line.right - 1 && other.left < nearest->left;
  };
  // Its number, which may have a code before it, dots, and the brace of several lines.
  const auto mayStandThere = [this](const VNKLine& other) {
    constexpr std::size_t kCodeAndNumber = 2;  // words
    const istr text = vnkLineText(page_, other);
    // Leaders and braces pass, and so do "12" or a code followed by "12"; a longer text doesn't,
    // even if it ends in a number.
    return text.find_first_not_of(u". {}") == istr::npos ||
           (other.words.size() <= kCodeAndNumber && isRowNumber(vnkWordText(page_, page_.words[other.words.back()])));
  };
  const bool own =
      std::ranges::all_of(page_.lines, [&](const VNKLine& other) { return !isBetween(other) || mayStandThere(other); });
  return own ? nearest->bottom : HUGE_VAL;
}

// The white between a number and its text. Articles, which may begin a line, are nearer to the next word.
static bool isBehindNumber(double white, double size) {
  // At size 10 the white must be over 6 and under 30.
  constexpr double kNearest = 0.6, kFarthest = 3;  // ems
  return white > kNearest * size && white < kFarthest * size;
}

// "1 a" may be two words.
std::optional<VNKFormRows::Number> VNKFormRows::findNumber(const VNKLine& line) const {
  const auto next = [&](auto word) {
    return std::find_if(word + 1, line.words.end(), [this](std::uint32_t i) { return !page_.words[i].blank; });
  };
  const auto textOf = [this](auto word) { return vnkWordText(page_, page_.words[*word]); };
  // `last` is the word that ends the number, and `text` the first word behind it that isn't blank.
  auto last = line.words.begin(), text = next(last);
  if (!isRowNumber(textOf(last))) return {};
  const auto isLetterOf = [&](auto word) {
    const istrview letter = textOf(word);
    return letter.size() == 1 && vnkIsLower(char32_t{letter[0]}) && vnkIsDigit(char32_t{textOf(last).back()}) &&
           !isBehindNumber(page_.words[*word].left - page_.words[*last].right, line.size);
  };
  // In "1 a Total" at size 10, with 3 between "1" and "a" and 8 between "a" and "Total", the
  // letter joins the number and the text begins at "Total". With 8 before the "a" as well, it is
  // the first word of the text.
  if (text != line.words.end() && next(text) != line.words.end() && isLetterOf(text) &&
      isBehindNumber(page_.words[*next(text)].left - page_.words[*text].right, line.size))
    last = text, text = next(text);
  if (text == line.words.end()) return {};
  return Number{page_.words[*last].right, page_.words[*text].left};
}

bool VNKFormRows::isCounted(const VNKLine& line) const {
  const auto isFarBehind = [](const VNKLine& each, const Number& number) {
    return isBehindNumber(number.text - number.end, each.size);
  };
  // A number too near to its text still counts if another line of the same turn has its text at
  // the same place, with enough white before it.
  if (const std::optional<Number> number = findNumber(line)) {
    // "2a" comes nearer to its text than "1" above it.
    return isFarBehind(line, *number) || std::ranges::any_of(page_.lines, [&](const VNKLine& other) {
             if (other.turn != line.turn || other.words.empty()) return false;
             const std::optional<Number> above = findNumber(other);
             return above && vnkIsSamePlace(above->text, number->text) && isFarBehind(other, *above);
           });
  }
  return hasNumberBefore(line);
}

// A text by itself, which wouldn't go along with the one behind it.
bool VNKFormRows::hasNumberBefore(const VNKLine& line) const {
  return std::ranges::any_of(page_.lines, [&](const VNKLine& other) {
    return other.words.size() == 1 && areOnOneLine(line, other) && isBehindNumber(line.left - other.right, line.size) &&
           isRowNumber(vnkLineText(page_, other));
  });
}

// The reverse of hasNumberBefore: this line is the number by itself, and some text must follow at
// the right distance.
bool VNKFormRows::isNumber(const VNKLine& line) const {
  return line.words.size() == 1 && isRowNumber(vnkLineText(page_, line)) &&
         std::ranges::any_of(page_.lines, [&line](const VNKLine& other) {
           return !other.words.empty() && areOnOneLine(line, other) &&
                  isBehindNumber(other.left - line.right, line.size);
         });
}

bool VNKFormRows::IsAsked(const VNKLine& line) const {
  return get(line).fieldEnd < HUGE_VAL;
}

bool VNKFormRows::IsCounted(const VNKLine& line) const {
  return get(line).counted;
}

double VNKFormRows::FindCountedText(const VNKLine& line) const {
  // If the number is a line of its own, findNumber gives nothing here and the result is HUGE_VAL,
  // although the line is counted.
  const std::optional<Number> number = IsCounted(line) ? findNumber(line) : std::nullopt;
  return number ? number->text : HUGE_VAL;
}

// A field may stand behind the last line of its row.
bool VNKFormRows::isRowAsked(const VNKLine& first) const {
  constexpr double kNext = 1.6;  // ems from line to line
  const VNKLine* line = &first;
  // Goes down line by line until one has a field. Each step takes the highest line close below
  // that overlaps the first one sideways, and a counted line is passed over because it begins
  // another row.
  while (line && !IsAsked(*line)) {
    const VNKLine* next = nullptr;
    for (const VNKLine& other : page_.lines) {
      const double down = line->base - other.base;
      if (other.turn == line->turn && down > kMiddle * line->size && down < kNext * line->size &&
          other.left < first.right && other.right > first.left && !get(other).counted &&
          (!next || other.base > next->base))
        next = &other;
    }
    line = next;
  }
  return line != nullptr;
}

bool VNKFormRows::ArePartedBetween(const VNKLine& above, const VNKLine& next) const {
  constexpr istrview kEnds = u".?!";
  constexpr double kWhite = 1.8;  // ems from line to line
  if (get(above).number && get(next).number) return true;
  // A field may be as high as all lines of its row.
  const bool ends = IsAsked(above) && get(above).fieldEnd > next.base + kMiddle * next.size;
  // A number alone isn't enough, as numbered text may stand inside a row: the row above must have
  // ended, the number must stand apart, or a field must follow.
  if (get(next).counted) return ends || hasNumberBefore(next) || isRowAsked(next);
  // A small letter at the beginning continues the sentence, even below a field that has ended.
  if (next.lower) return false;
  const istr text = vnkLineText(page_, above);
  const bool closed = !text.empty() && kEnds.find(text.back()) != istrview::npos;
  // Below some white a row follows what was said of all rows.
  if (!ends) return closed && IsAsked(next) && !IsAsked(above) && above.base - next.base > kWhite * next.size;
  return closed || IsAsked(next);
}
