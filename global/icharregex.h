// Regular expressions over texts. In a replacement \1 to \9 stand for what the groups matched, \0 for all of it.
#pragma once

#include "global/ichar.h"
#include "global/icharfind.h"

/// Nothing, too, when the expression is none, or takes too long on this text.
IstrMatch istrRegexFind(istrview text, istrview pattern, bool matchCase, std::size_t from = 0);

/// Replaces every match and gives their number.
std::size_t istrRegexReplace(istr& text, istrview pattern, istrview replacement, bool matchCase);

bool istrIsRegex(istrview pattern);
