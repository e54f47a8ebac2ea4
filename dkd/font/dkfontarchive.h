// Fonts for files that have to look the same in thirty years: each carries a program with all letters that are shown,
// as wide as the font says. Sound programs stay. Else the font gets one with the outlines that are drawn for it today,
// under the names and codes that it has, so that no page changes.
#pragma once

#include <map>

#include "dkd/font/dkfont.h"

/// The codes that texts show in a font, with how many bytes they have.
struct DKFontUse {
  std::map<std::uint32_t, int> visible, hidden;
  int page = -1;  ///< the first one with such a text
};

struct DKFontArchiveRules {
  bool lists = false;    ///< subsets say which letters they have, and CMaps stand in the file
  bool unicode = false;  ///< each code has a text
};

struct DKFontArchived {
  enum { Kept, Mended, Replaced, NoLetters } what = Kept;
  int untold = 0;  ///< letters whose text nobody knows
};

/// Changes the dictionaries of a font, for a document that nobody edits any more.
DKFontArchived dkFontArchive(DKFont* font, const DKFontUse& use, const DKFontArchiveRules& rules);
