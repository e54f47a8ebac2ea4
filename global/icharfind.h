// Finding and replacing in texts.
#pragma once

#include "global/ichar.h"

struct IstrFindOptions {
  bool matchCase = false;
  bool wildcards = false;   ///< ? is any character, * any number of them, + at least one
  bool wholeWords = false;  ///< between spaces, punctuation or the text's ends
  bool regex = false;       ///< a regular expression, and nothing of the above but the case (icharregex.h)
};

struct IstrMatch {
  std::size_t at = istrview::npos, length = 0;
  explicit operator bool() const { return at != istrview::npos; }
};

/// The first match that begins at `from` or later. The shortest one counts, but a pattern that ends in * matches to
/// the end of the text.
IstrMatch istrFind(istrview text, istrview part, const IstrFindOptions& options, std::size_t from = 0);

/// Replaces every match; what was put in is not searched again. Gives the number of replacements.
std::size_t istrReplaceAll(istr& text, istrview part, istrview replacement, const IstrFindOptions& options);

/// Whether a word goes on behind an apostrophe: "can" is none in "can't", though "Smith" is one in "Smith's".
bool istrIsContracted(istrview text, std::size_t end);
