// The texts of a page as an edit finds them, to tell later where they stand: the net compares that with what it was.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "dkd/layout/dktlstory.h"

/// Words by where they begin: a text of the page, or a character of the edited story, whose texts are made anew.
struct VNKWords {
  const DKText* text;  ///< only to know it again, while the page's objects live; nullptr for the story's
  std::uint32_t at;    ///< the letter of the story, see vnkStoryCounts
  Point begin;         ///< of the page
  double size;
};
struct VNKTextPiece {  ///< of a line, as the file has it
  VNKWords words;
  double right;
  const DKText* text;
};

/// All that are seen upright, from below upwards.
std::vector<VNKTextPiece> vnkPageFindPieces(const DKPage* page, const DKTLStory& story);
/// Where a text stands now; nothing for what is turned or hidden.
std::optional<VNKWords> vnkTextGetWords(const DKText* text);
/// Prices, numbers, dates and hours: figures, for the most part. `first`: of its row, where whole numbers count lines.
bool vnkTextIsValue(const DKText* text, bool first = false);
/// False for what was taken out of its page since.
bool vnkVisualIsThere(const DKVisual* visual);
/// Drawn bullets become letters when somebody edits a list, so the labels of items don't count.
inline bool vnkStoryCounts(const DKTLChar& c) {
  return !(c.flags & DKTL_LABEL);
}
