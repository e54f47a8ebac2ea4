// What the name of a font says: family and style, whatever the spelling.
//
// Files write one font as "ABCDEF+Arial,BoldItalic", "Arial-BoldItalicMT" or "Arial Bold Italic".
#pragma once

#include <string>
#include <string_view>

class DKFont;

struct DKFontNames {
  std::string name;    ///< family and style in one: letters and digits only, so that spellings compare
  std::string family;  ///< "TimesNewRoman"
  std::string style;   ///< "BoldItalic"; "Regular" when the name has none
};
DKFontNames dkFontGetFamilyAndStyle(std::string_view name);

/// The name, and the family alone, in lower case: two fonts are the same, or of one family, when these are equal.
std::string dkFontNameKey(std::string_view name);
std::string dkFontFamilyKey(std::string_view name);
/// Family and style, whatever size the font was designed for.
std::string dkFontFaceKey(std::string_view name);

/// What many files do not flag, but most names tell.
bool dkFontNameLooksSerif(std::string_view name);
bool dkFontNameLooksNarrow(std::string_view name);

/// The size in points that letters were drawn for, where a family has them for several: 17 of "LMRoman17-Regular". Else
/// 0.
double dkFontGetDesignSize(std::string_view name);

enum class DKFontStyle { Regular, Bold, Italic, BoldItalic };
constexpr DKFontStyle dkFontStyleMake(bool bold, bool italic) {
  return static_cast<DKFontStyle>((bold ? 1 : 0) + (italic ? 2 : 0));
}
constexpr bool dkFontStyleIsBold(DKFontStyle style) {
  return static_cast<int>(style) & 1;
}
constexpr bool dkFontStyleIsItalic(DKFontStyle style) {
  return static_cast<int>(style) & 2;
}

/// By the name alone.
DKFontStyle dkFontGetStyleCode(std::string_view name);
/// By the name and by what the file says of the font.
DKFontStyle dkFontGetStyleCode(const DKFont* font);

/// The name of a font as people read it: in UTF-8, and without the tag of a subset. Empty where it has none.
std::string dkFontGetReadableName(const DKFont* font);
