// From characters back to the codes of a font: what typing and replacing text need.
#pragma once

#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "dkd/font/dkfont.h"
#include "global/ichartype.h"

struct DKFontCode {
  std::uint32_t code;
  int length;  ///< bytes
  bool operator==(const DKFontCode&) const = default;
};

/// What a font keeps for these look-ups; made by the first of them.
struct DKFontCodes {
  struct Entry {
    char32_t character;
    DKFontCode code;
  };
  std::vector<Entry> byCharacter;  ///< ascending; of several codes the preferred one comes first
  std::unordered_map<char32_t, std::optional<DKFontCode>> answers;
  std::uint64_t remapVersion = 0;  ///< of the user's map with which they were made, see DKFontEncodingMap
};

/// The code that shows a character; none when the font has no glyph for it. A no-break space may come as a space, and
/// other characters of the same look likewise.
std::optional<DKFontCode> dkFontGetGlyphIndex(DKFont* font, char32_t character);

/// Can the font show a character? Tabs, line ends and blanks other than the space need no glyph.
inline bool dkFontCheckChar(DKFont* font, char32_t character) {
  return (character != U' ' && vnkIsSpace(character)) || dkFontGetGlyphIndex(font, character).has_value();
}

/// The bytes that show a text. Characters that the font lacks are left out and added to `missing`, each once.
std::string dkFontTextToString(DKFont* font, istrview text, istr* missing = nullptr);

/// Calls `each(const DKFontCode&)` for every code that the font can have.
template <class Each>
void dkFontForEachCode(const DKFont* font, const Each& each) {
  constexpr std::size_t kMostCodes = 1 << 17;  // of a composite font; the largest installed CMap has about 30,000
  if (font->kind() == DKFont::Kind::Composite) {
    font->encoding()->ForEachCid(kMostCodes, [&](std::uint32_t code, int length, std::uint32_t) {
      each(DKFontCode{code, length});
    });
  } else {
    for (std::uint32_t code = 0; code < 256; ++code) each(DKFontCode{code, 1});
  }
}

/// All codes for which the font has something to show.
std::vector<DKFontCode> dkFontGetMappableChars(DKFont* font);
/// How many characters a font has; of TrueType programs the number of glyphs.
std::size_t dkFontGetMappableCount(DKFont* font);

/// A code and the font in which it is shown.
struct DKFontCharUse {
  DKFontCode code;
  DKFont* font;
};
/// The codes of several fonts by number, each with the first font that has it.
std::vector<DKFontCharUse> dkFontArrayGetMappedCharArray(const std::vector<DKFont*>& fonts);

/// The name of the glyph that a code shows; ".notdef" when there is none, empty when glyphs have no names.
std::string dkFontGetGlyphName(DKFont* font, const DKFontCode& code);

/// Appends the bytes of a code.
void dkFontAppendCode(std::string& bytes, const DKFontCode& code);
