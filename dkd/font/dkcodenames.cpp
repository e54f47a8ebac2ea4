// All names of a font have numbers of one base, which only all together tell: "G48" is "H" beside "G6C", and "0" beside
// "G108". Other programs number glyphs in the same way; these numbers begin at 1 or go beyond all codes.
#include "dkd/font/dkcodenames.h"

#include <charconv>

#include "dkd/font/dkglyphnames.h"
#include "global/vnkutils.h"

namespace {

constexpr std::uint32_t kNone = ~0U, kFirstLetter = 0x20, kLastCode = 0xFF;

std::uint32_t numberIn(std::string_view digits, int base) {
  std::uint32_t value = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, base);
  return error == std::errc() && end == digits.data() + digits.size() ? value : kNone;
}

// Without a letter before it, a number is a decimal one. Names of one character are that character.
bool isNumber(std::string_view name) {
  return name.size() > 1 && numberIn(name, 10) != kNone;
}

std::string_view digitsBehindLetter(std::string_view name) {
  if (name.size() < 2 || name.size() > 5 || std::string_view("CGXcgx").find(name[0]) == name.npos) return {};
  return dkGlyphNameToUnicode(name).empty() ? name.substr(1) : std::string_view();
}

int baseOf(const std::string (&names)[256]) {
  int count = 0, same = 0;
  for (std::uint32_t code = 0; code < 256; ++code) {
    const std::string_view digits = digitsBehindLetter(names[code]);
    const std::uint32_t value = numberIn(digits, 16);
    if (value == kNone) continue;
    if (numberIn(digits, 10) == kNone) return 16;
    ++count;
    same += value == code;
  }
  return 2 * same > count ? 16 : 10;
}

}  // namespace

bool dkGlyphNameIsCode(std::string_view name, std::uint32_t code) {
  if (name.size() < 2 || name.size() > 5 || vnkIsDigit(name[0])) return false;
  return numberIn(name.substr(1), 10) == code || numberIn(name.substr(1), 16) == code;
}

std::vector<DKCodeName> dkGlyphNamesReadCodes(const std::string (&names)[256]) {
  const int base = baseOf(names);
  std::vector<DKCodeName> read;
  for (std::uint32_t code = 0; code < 256; ++code) {
    const std::string& name = names[code];
    const std::uint32_t value = isNumber(name) ? numberIn(name, 10) : numberIn(digitsBehindLetter(name), base);
    if (value == kNone || value == '\t' || value == '\n' || value == '\r') continue;  // codes of text have these, too
    if (value > kLastCode || (value < kFirstLetter && base == 10)) return {};
    if (value >= kFirstLetter) read.push_back({static_cast<std::uint8_t>(code), static_cast<std::uint8_t>(value)});
  }
  return read;
}
