// Names of East Asian fonts in their own scripts, and the names by which they are installed.
//
// Files write these names in the code page of the system that made them.
#pragma once

#include <string>
#include <string_view>

/// The installed spelling of a name in another script ("SimSun"); empty when there is none.
std::string dkECNameLookup(std::string_view alias);
/// Is it the other name of a known font? A subset tag before it does not count.
bool dkECNameIsAlias(std::string_view name);

/// A name of a font as UTF-8: one that is known from a Chinese or Japanese code page is decoded, others stay.
std::string dkFontConvertCJKName(std::string_view name);
