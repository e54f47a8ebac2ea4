// Fonts for the languages of the world: the Noto family has one for each script, in several looks.
#pragma once

#include <span>
#include <string_view>

struct DKInstalledFont;

/// What the name of a font says of its looks: a bit for each word, such as "serif" or "bold".
unsigned dkFontClassOfName(std::string_view name);

/// Which of the fonts stands in for one that lacks the letters of a language, by its code or English name. Of languages
/// that need no font of their own it is one of the others; nullptr when there is none.
const DKInstalledFont* dkFontClassifyChoose(std::span<const DKInstalledFont> fonts, std::string_view missing,
                                            std::string_view language);
/// Whether a language needs a font of its own.
bool dkLanguageHasFonts(std::string_view language);
