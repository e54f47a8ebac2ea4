/*
 * Writes numbers as Roman numerals in two styles, both digit by digit from a table of letters.
 * romanNumeral works from the units up and puts each digit in front; vnkRomanLabel reads the
 * decimal text from the left and appends.
 */
#include "global/roman.h"

namespace {

constexpr int kFirstTooLarge = 4000000;

// One, five and ten of a decimal place, from the units up.
constexpr std::string_view kNumeralLetters = "ivxlcdmVXLCDM";  // the ten of a place is the one of the next
constexpr std::string_view kLabelLetters = "ivxxlccdmmVXXLCCDMM";

}  // namespace

std::string romanNumeral(int number) {
  // The table ends at the letter for a million, so a 4 in that place would reach past it.
  if (number >= kFirstTooLarge) return {};
  std::string text;
  for (std::size_t place = 0; number > 0; number /= 10, place += 2) {
    const char one = kNumeralLetters[place];
    const int digit = number % 10;
    std::string letters;
    if (digit == 4 || digit == 9) {
      letters = {one, kNumeralLetters[place + (digit == 4 ? 1 : 2)]};
    } else {
      if (digit >= 5) letters = kNumeralLetters[place + 1];
      letters.append(static_cast<std::size_t>(digit % 5), one);
    }
    text.insert(0, letters);
  }
  return text;
}

istr vnkRomanLabel(int number) {
  const std::string digits = std::to_string(number);
  istr text;
  for (std::size_t i = 0; i < digits.size(); ++i) {
    const std::size_t place = digits.size() - 1 - i;
    // Skips zeros and a minus sign, which sorts before '0'.
    if (digits[i] <= '0' || place > 6) continue;
    const auto digit = static_cast<std::size_t>(digits[i] - '0');
    const auto letter = [place](std::size_t which) {
      const std::size_t at = place * 3 + which;
      return istr(at < kLabelLetters.size() ? 1 : 0,
                  static_cast<ichar>(at < kLabelLetters.size() ? kLabelLetters[at] : 0));
    };
    // Thousands above 5 count with "I": 6000 is "VI" and 9000 "IX".
    const istr one = place == 3 && digit > 5 ? istr(u"I") : letter(0);
    // A 4 in the thousands or millions falls through and repeats its letter, as in "mmmm".
    if (digit == 9 || (digit == 4 && place % 3 != 0) || (digit == 4 && place == 0)) {
      text += one + letter(digit == 9 ? 2 : 1);
      continue;
    }
    if (digit >= 5) text += letter(1);
    for (std::size_t count = digit >= 5 ? digit - 5 : digit; count-- > 0;) text += one;
  }
  return text;
}
