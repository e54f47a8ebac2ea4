// Installed fonts that stand in for those which a file does not embed.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

class DKFontFace;

struct DKFontWish {
  std::string name;  ///< as in the file, without the tag of a subset
  bool fixed = false, serif = false, italic = false, bold = false;
  std::string language;  ///< "ja", "zh-cn" ...: for the East Asian collections
};

/// The families with the same widths as a well-known one, the best one first; empty when there are none.
std::vector<std::string> dkFontStandInFamilies(std::string_view name);

/// The best installed font; nullptr when none is installed at all.
std::shared_ptr<DKFontFace> dkFontFindInstalled(const DKFontWish& wish);

/// An installed font that has a glyph for a character which the wished one lacks; nullptr when none has.
std::shared_ptr<DKFontFace> dkFontFindForCharacter(char32_t character, const DKFontWish& wish);
