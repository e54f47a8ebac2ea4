// Names of glyphs that are numbers, as printer drivers write them: "G48", "C72" or "72" for "H".
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

/// Whether the name is a letter and this code, in either base: "a192", "G41", "C0065".
bool dkGlyphNameIsCode(std::string_view name, std::uint32_t code);

struct DKCodeName {
  std::uint8_t code;   ///< that has the name
  std::uint8_t meant;  ///< the code of its letter, as Windows has them
};
/// What those of an encoding's names mean that tell their letters so; nothing when they count glyphs instead.
std::vector<DKCodeName> dkGlyphNamesReadCodes(const std::string (&names)[256]);
