#include "corvan2/page/lines/programlines.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/linefacts.h"

// A number that counts a line of program text has a font of its own, and so may the full stop behind it. A sentence may
// end with a word in such a font.
bool vnkLineIsFixed(const VNKPage& page, const VNKLine& line) {
  const VNKWord &first = page.words[line.words.front()], &last = page.words[line.words.back()];
  return vnkPageIsFixedFont(page, first.text->font) ||
         (vnkIsNumber(vnkWordText(page, first)) && vnkPageIsFixedFont(page, last.text->font));
}

static bool beginsComment(const VNKPage& page, const VNKLine& line) {
  const istrview first = vnkWordText(page, page.words[line.words.front()]);
  return first.starts_with(u"//") || first.starts_with(u"/*") || first.starts_with(u";;") || first == u"#";
}

// All that begins at the same place there does so.
bool vnkLineIsCommentOf(const VNKPage& page, const VNKLine& line, const VNKLine& next) {
  constexpr double kFarthest = 30, kNear = 12;  // ems
  if (line.stored || next.stored || !vnkLineIsFixed(page, line) || !vnkLineIsFixed(page, next) ||
      !beginsComment(page, next) || beginsComment(page, line) || next.left - line.right > kFarthest * next.size)
    return false;
  return std::ranges::all_of(page.lines, [&](const VNKLine& other) {
    return other.words.empty() || other.turn != next.turn || !vnkIsNear(other.left, next.left) ||
           std::abs(other.base - next.base) > kNear * next.size || beginsComment(page, other);
  });
}

// Whether a whole number of letters has room up to there.
static bool standsBelowLetters(const VNKWord& last, const VNKLine& next) {
  constexpr double kSamePlace = 0.05;  // letters: one in ten of other texts stands there by chance
  const double letters = (next.left - last.left) * last.length / (last.right - last.left);
  return std::abs(letters - std::round(letters)) < kSamePlace;
}

// It has one number for all of a line.
bool vnkLineGoesOnProgram(const VNKPage& page, const VNKLine& line, const VNKLine& next) {
  constexpr double kFarthest = 30;  // ems
  if (line.stored || next.stored || line.countsLines || !vnkLineIsFixed(page, next) ||
      vnkLineIsCounted(page, next, next.size) || !vnkLineIsCounted(page, line, next.size) ||
      next.left - line.right > kFarthest * next.size)
    return false;
  return line.words.size() == 1 ||
         (vnkLineIsFixed(page, line) && standsBelowLetters(page.words[line.words.back()], next));
}

// Bills and forms may be set in nothing else, and have columns.
static bool hasOtherLetters(const VNKPage& page) {
  return std::ranges::any_of(
      page.words, [&page](const VNKWord& word) { return !word.blank && !vnkPageIsFixedFont(page, word.text->font); });
}

// The file has them as one text, or each word by itself, as TeX draws them. Two columns have long lines.
bool vnkLinesAreListed(const VNKPage& page, const VNKLine& left, const VNKLine& right,
                       std::span<const std::uint32_t> row) {
  constexpr double kShort = 18, kFarthest = 20;  // ems
  const VNKWord &last = page.words[left.words.back()], &next = page.words[right.words.front()];
  const auto isListed = [&](std::uint32_t i) {
    const VNKLine& each = page.lines[i];
    return each.words.empty() ||
           (vnkPageIsFixedFont(page, page.words[each.words.front()].text->font) && each.size == left.size);
  };
  if (last.text == next.text && left.words.back() + 1 == right.words.front() &&
      vnkPageIsFixedFont(page, last.text->font))
    return vnkWordText(page, last).ends_with(u':') || hasOtherLetters(page);
  return std::min(left.right - left.left, right.right - right.left) < kShort * left.size &&
         right.left - left.right < kFarthest * left.size && standsBelowLetters(last, right) &&
         std::ranges::all_of(row, isListed) && hasOtherLetters(page);
}
