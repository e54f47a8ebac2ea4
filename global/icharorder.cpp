#include "global/icharorder.h"

#include <unicode/ubidi.h>
#include <unicode/uchar.h>
#include <unicode/unorm2.h>
#include <unicode/ushape.h>
#include <algorithm>

#include <memory>
#include <numeric>

namespace {

// The letters of a text by their direction.
struct Letters {
  // Digits, blanks and punctuation have no direction of their own here and are passed over. A text
  // without letters leaves both counts at 0 and both flags false.
  explicit Letters(istrview text) {
    for (std::size_t at = 0; at < text.size();) {
      const UCharDirection direction = u_charDirection(static_cast<UChar32>(istrNext(text, at)));
      const bool left = direction == U_RIGHT_TO_LEFT || direction == U_RIGHT_TO_LEFT_ARABIC;
      if (!left && direction != U_LEFT_TO_RIGHT) continue;
      if (!toLeft && !toRight) firstToLeft = left;
      lastToLeft = left;
      ++(left ? toLeft : toRight);
    }
  }
  int toLeft = 0, toRight = 0;
  bool firstToLeft = false, lastToLeft = false;
};

// A pair of code units that came out backwards.
void mendSurrogates(IstrOrder& order) {
  for (std::size_t i = 0; i + 1 < order.text.size(); ++i) {
    if (!isLowSurrogate(order.text[i]) || !isHighSurrogate(order.text[i + 1])) continue;
    std::swap(order.text[i], order.text[i + 1]);
    std::swap(order.from[i], order.from[i + 1]);
    ++i;
  }
}

// "Windows 95" looks the same on a page whichever stands first in the text. People write the number behind its word, so
// it is held for a part of that.
istr holdNumbers(istr shown) {
  constexpr ichar kLetter = u'a';
  bool behindWord = false, behindDigit = false;
  for (ichar& c : shown) {
    // Blanks and hyphens keep the tie to the word, and so do a point or comma right behind a
    // digit. Thus "Windows 95" becomes "Windows aa" and is ordered as one run to the right.
    const bool ties = c == u' ' || c == u'-' || (behindDigit && (c == u'.' || c == u','));
    behindDigit = u'0' <= c && c <= u'9';
    if (behindDigit && behindWord) c = kLetter;
    if (!behindDigit && !ties) behindWord = u_charDirection(c) == U_LEFT_TO_RIGHT;
  }
  return shown;
}

IstrOrder reorder(istrview text, UBiDiReorderingMode mode, bool fromRight) {
  IstrOrder order{istr(text), std::vector<std::uint32_t>(text.size())};
  // Each unit starts at its own place, so the early returns and a failure of ICU give the line
  // unchanged with a fitting map.
  std::iota(order.from.begin(), order.from.end(), 0);
  const Letters letters(text);
  // Without letters that run to the left there is nothing to turn, unless the line begins at the
  // right and has no letters at all: the numbers in "10 2014" still change places then.
  if (!letters.toLeft && (letters.toRight || !fromRight)) return order;
  const std::unique_ptr<UBiDi, decltype(&ubidi_close)> line(ubidi_open(), ubidi_close);
  UErrorCode status = U_ZERO_ERROR;
  std::vector<int32_t> from(text.size());
  ubidi_setReorderingMode(line.get(), mode);
  istr held = istrHoldGroups(text);  // it only refers to it
  if (mode != UBIDI_REORDER_DEFAULT && fromRight) held = holdNumbers(std::move(held));
  ubidi_setPara(line.get(), held.data(), static_cast<int32_t>(held.size()), fromRight, nullptr, &status);
  ubidi_getVisualMap(line.get(), from.data(), &status);
  if (U_FAILURE(status)) return order;
  for (std::size_t i = 0; i < text.size(); ++i) {
    // `from` leads from the new place to the old one. The unit comes from `text`, not from `held`,
    // whose letters and blanks serve only to find the order.
    const ichar unit = text[static_cast<std::size_t>(from[i])];
    const bool turned = ubidi_getLevelAt(line.get(), from[i]) & 1;
    // Odd levels run to the left, where an opening bracket has to look like a closing one. Half of
    // a pair can't be mirrored by itself.
    order.text[i] = turned && !U16_IS_SURROGATE(unit) ? static_cast<ichar>(u_charMirror(unit)) : unit;
    order.from[i] = static_cast<std::uint32_t>(from[i]);
  }
  mendSurrogates(order);
  return order;
}

// Ligatures of letters, and the forms of letters in the blocks for old character sets.
constexpr bool isArabic(ichar c) {
  return c >= 0x600 && c <= 0x6FF;
}

}  // namespace

bool istrIsRightToLeft(istrview shown) {
  const Letters letters(shown);
  // Only when the first and last letters disagree do the counts decide, and a tie goes to the
  // left. A line without letters begins at the left.
  return letters.firstToLeft == letters.lastToLeft ? letters.firstToLeft : letters.toLeft > letters.toRight;
}

istr istrHoldGroups(istrview line) {
  constexpr ichar kNoBreak = 0xA0;
  constexpr std::size_t kGroup = 3;
  istr held(line);
  const auto countDigits = [line](std::size_t at) {
    std::size_t end = at;
    while (end < line.size() && u_isdigit(line[end])) ++end;
    return end - at;
  };
  for (std::size_t at = 0; at < line.size();) {
    std::size_t digits = countDigits(at);
    at += std::max(digits, std::size_t{1});
    // A number can only begin with one to three digits. "2014 100" therefore stays as it is.
    if (digits == 0 || digits > kGroup) continue;
    // Each blank followed by exactly three digits is replaced, one unit for one, so places stay
    // the same. In "3 001" this is the blank at 1, and `at` moves on to 5.
    for (; at < line.size() && u_isspace(line[at]) && countDigits(at + 1) == kGroup; at += 1 + kGroup)
      held[at] = kNoBreak;
  }
  return held;
}

IstrOrder istrToRead(istrview shown) {
  return istrToRead(shown, istrIsRightToLeft(shown));
}

IstrOrder istrToRead(istrview shown, bool fromRight) {
  return reorder(shown, UBIDI_REORDER_INVERSE_LIKE_DIRECT, fromRight);
}

istr istrToShow(istrview read, istrview before) {
  const Letters letters(read);
  // With letters of one direction only, these decide; the line as it was is asked only about a
  // mixture.
  const bool mixed = letters.toLeft && letters.toRight;
  return reorder(read, UBIDI_REORDER_DEFAULT, mixed ? istrIsRightToLeft(before) : letters.toLeft > 0).text;
}

istr istrToShowFromRight(istrview read) {
  return reorder(read, UBIDI_REORDER_DEFAULT, true).text;
}

IstrShapes istrToShapes(istrview read) {
  const auto length = static_cast<int32_t>(read.size());
  IstrShapes shapes{istr(read), std::vector<std::uint8_t>(read.size())};
  if (!Letters(read).toLeft) return shapes;
  const std::unique_ptr<UBiDi, decltype(&ubidi_close)> lines(ubidi_open(), ubidi_close);
  UErrorCode status = U_ZERO_ERROR;
  const istr held = istrHoldGroups(read);
  // Each paragraph takes its direction from its first letter, and runs to the right if it has
  // none.
  ubidi_setPara(lines.get(), held.data(), length, UBIDI_DEFAULT_LTR, nullptr, &status);
  const UBiDiLevel* levels = ubidi_getLevels(lines.get(), &status);
  if (U_FAILURE(status)) return shapes;
  std::copy(levels, levels + read.size(), shapes.levels.begin());
  // A form of two letters leaves a blank beside it.
  u_shapeArabic(read.data(), length, shapes.text.data(), length,
                U_SHAPE_LETTERS_SHAPE | U_SHAPE_TEXT_DIRECTION_LOGICAL | U_SHAPE_LENGTH_FIXED_SPACES_NEAR, &status);
  // The levels are still good when only the shaping failed, so brackets are mirrored all the same.
  if (U_FAILURE(status)) shapes.text = read;
  for (std::size_t i = 0; i < read.size(); ++i) {
    ichar& shape = shapes.text[i];
    // A blank that the original has stays one; only a blank that the shaping put in place of a
    // letter becomes 0.
    if (shape == u' ' && read[i] != u' ') shape = 0;
    if (shapes.levels[i] % 2 && !U16_IS_SURROGATE(shape)) shape = static_cast<ichar>(u_charMirror(shape));
  }
  return shapes;
}

std::vector<std::int32_t> istrOrderLine(const std::vector<std::uint8_t>& levels) {
  std::vector<std::int32_t> order(levels.size());
  // Gives for each place on the line the index of its letter: levels 0, 1, 1 give 0, 2, 1.
  ubidi_reorderVisual(levels.data(), static_cast<int32_t>(levels.size()), order.data());
  return order;
}

istr istrSpellOut(istrview text) {
  istr letters;
  for (const ichar c : text) {
    UErrorCode status = U_ZERO_ERROR;
    ichar spelled[32];
    const int32_t length =
        icharIsForm(c) ? unorm2_normalize(unorm2_getNFKCInstance(&status), &c, 1, spelled, std::size(spelled), &status)
                       : 0;
    // Some forms, such as vowel signs by themselves, come apart into a blank and a mark. They stay
    // whole, as does a character that ICU fails on; 0xFB03 becomes "ffi".
    if (length > 0 && U_SUCCESS(status) && spelled[0] != u' ')
      letters.append(spelled, static_cast<std::size_t>(length));
    else
      letters += c;
  }
  return letters;
}

istr istrJoinArabic(istrview shown) {
  if (std::none_of(shown.begin(), shown.end(), isArabic)) return istr(shown);
  istr joined(shown.size(), u'\0');
  UErrorCode status = U_ZERO_ERROR;
  const int32_t length = u_shapeArabic(
      shown.data(), static_cast<int32_t>(shown.size()), joined.data(), static_cast<int32_t>(joined.size()),
      U_SHAPE_LETTERS_SHAPE | U_SHAPE_TEXT_DIRECTION_VISUAL_LTR | U_SHAPE_LENGTH_GROW_SHRINK, &status);
  if (U_FAILURE(status)) return istr(shown);
  // Two letters may join into one form, so the result can be shorter than the line.
  joined.resize(static_cast<std::size_t>(length));
  return joined;
}
