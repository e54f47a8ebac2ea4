/*
 * Translates glyph names into characters and back, and hands out the name tables of encodings. A
 * name is looked up in the lists first, then read by its form, and at last split at its
 * underscores. The way back uses a map that is built at the first call, from the encodings and
 * then from the long list.
 */
#include "dkd/font/dkglyphnames.h"

#include <algorithm>
#include <charconv>
#include <iterator>
#include <unordered_map>

#include "dkd/object/dknames.h"

namespace {

struct GlyphName {
  std::string_view name;
  istrview text;
};

#include "dkglyphtables.inc"

template <std::size_t N>
const GlyphName* findName(const GlyphName (&names)[N], std::string_view name) {
  // A binary search: the tables must be sorted by the bytes of their names, or entries won't be
  // found.
  const GlyphName* found =
      std::lower_bound(std::begin(names), std::end(names), name,
                       [](const GlyphName& each, std::string_view wanted) { return each.name < wanted; });
  return found != std::end(names) && found->name == name ? found : nullptr;
}

// "uni" with groups of four digits, or "u" with four to six.
istr fromDigits(std::string_view digits, std::size_t group) {
  istr text;
  for (std::size_t at = 0; at < digits.size(); at += group) {
    const std::string_view part = digits.substr(at, group);
    unsigned long value = 0;
    const auto [end, error] = std::from_chars(part.data(), part.data() + part.size(), value, 16);
    // One bad group spoils the whole name: "unicorn" has the length of a "uni" name, but "corn"
    // stops being a number after its c.
    if (error != std::errc() || end != part.data() + part.size()) return {};
    istrAppend(text, static_cast<char32_t>(value));
  }
  return text;
}

}  // namespace

// A name without joints.
static istr unicodeOfPart(std::string_view name, bool dingbats) {
  if (dingbats) {
    if (const GlyphName* found = findName(kDingbatNames, name)) return istr(found->text);
  }
  if (const GlyphName* found = findName(kGlyphNames, name)) return istr(found->text);
  if (const GlyphName* found = findName(kFormulaNames, name)) return istr(found->text);
  if (name.starts_with("uni") && name.size() >= 7 && (name.size() - 3) % 4 == 0) return fromDigits(name.substr(3), 4);
  // Four to six digits fit into one group of six, so this gives a single character.
  if (name.starts_with('u') && name.size() >= 5 && name.size() <= 7) return fromDigits(name.substr(1), 6);
  return {};
}

istr dkGlyphNameToUnicode(std::string_view name, bool dingbats) {
  // The dot must not come first, so ".notdef" stays whole, while "f_i.liga" becomes "f_i".
  if (const std::size_t dot = name.find('.'); dot != std::string_view::npos && dot > 0) name = name.substr(0, dot);
  // The whole name goes first, so a listed name with an underscore isn't split.
  istr text = unicodeOfPart(name, dingbats);
  if (!text.empty() || name.find('_') == std::string_view::npos) return text;
  // "f_f_i" stands for what its parts stand for.
  while (!name.empty()) {
    const std::size_t end = std::min(name.find('_'), name.size());
    // The text is still empty here. A part that says nothing adds nothing, and the others still
    // count.
    text += unicodeOfPart(name.substr(0, end), dingbats);
    name.remove_prefix(std::min(end + 1, name.size()));
  }
  return text;
}

std::string_view dkGlyphNameFromUnicode(char32_t character) {
  static const auto names = [] {
    std::unordered_map<char32_t, std::string_view> map;
    const auto add = [&](const char* const* table) {
      for (int code = 0; code < 256; ++code) {
        const istr text = dkGlyphNameToUnicode(table[code]);
        // emplace keeps the name that came first, so the order of the tables decides. Names that
        // stand for several characters are left out.
        if (text.size() == 1) map.emplace(text[0], table[code]);
      }
    };
    add(kStandardNames);  // where several names have one character, the usual one comes first
    add(kWinAnsiNames);
    add(kMacRomanNames);
    for (const GlyphName& each : kGlyphNames) {
      std::size_t at = 0;
      const char32_t first = istrNext(each.text, at);
      // Reaching the end after one step means that the text is a single character, also one of two
      // UTF-16 units.
      if (at == each.text.size()) map.emplace(first, each.name);
    }
    return map;
  }();
  const auto found = names.find(character);
  return found == names.end() ? std::string_view() : found->second;
}

const char* const* dkEncodingGlyphNames(DKName encoding) {
  if (encoding == DKN.WinAnsiEncoding) return kWinAnsiNames;
  if (encoding == DKN.MacRomanEncoding) return kMacRomanNames;
  if (encoding == DKN.StandardEncoding) return kStandardNames;
  static const DKName kSymbol = dkNameCreate("Symbol");
  if (encoding == kSymbol) return kSymbolNames;
  return nullptr;
}
