// Where words may be parted, by patterns that each language has a file of.
//
// A pattern is a few letters with numbers between them. Of all patterns that a word contains the largest number counts
// at each place, and an odd one allows a hyphen there. Exceptions are whole words with their hyphens.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "global/ichar.h"

struct DKHyphenDict;

/// The patterns of a file. Each thread keeps those that it used last. Returns nullptr and an error when the file can't
/// be read.
std::shared_ptr<const DKHyphenDict> vnkHyphenGet(const std::string& path);

/// After how many letters of a word there may be a hyphen, ascending. The word ends at the first blank, comma, full
/// stop, colon, semicolon or hyphen. At both ends it keeps as many letters as the language asks for.
std::vector<std::uint32_t> vnkHyphenateWord(const DKHyphenDict& dict, istrview word);
