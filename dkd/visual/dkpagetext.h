// The text of a page as people read it: the characters of all texts in drawing order, with the blanks and line ends
// that their places make, and where each of them stands.
#pragma once

#include <vector>

#include "dkd/document/dkpage.h"

struct DKPageText {
  istr text;                ///< never two white spaces in a row
  std::vector<Rect> boxes;  ///< of each code unit, in page space; empty for white space that is only a gap
};
DKPageText dkPageGetText(DKPage* page);

struct DKTextRange {
  std::size_t first, length;
};
struct DKTextSearch {
  istr text;
  bool matchCase = false, wholeWords = false;
};
/// All places of a text, in their order. White space matches any other.
std::vector<DKTextRange> dkPageTextFind(const DKPageText& page, const DKTextSearch& search);

/// The boxes of a range, joined where they stand side by side.
std::vector<Rect> dkPageTextGetBoxes(const DKPageText& page, const DKTextRange& range);
