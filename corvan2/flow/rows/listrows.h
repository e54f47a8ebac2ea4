// Lines that begin a row below a text, where its list is none in the tree of the page.
#pragma once

#include <optional>

#include "dkd/edit/dksel.h"
#include "dkd/layout/dktlstory.h"

/// A name below the note of the one above, with its value behind a tab.
struct VNKListEntry {
  DKTLStyle letters;  ///< as names have them
  double end = 0;     ///< of values
};

/// Where typing goes on, in a new line.
struct VNKListPlace {
  DKTLSelection at;
  double lower = 0;                     ///< than the last line there: as far as rows stand below each other
  std::optional<double> base{};         ///< or at the height of what was typed into the column before
  std::optional<VNKListEntry> entry{};  ///< where names have notes below them, it begins there

  int BeginLine(DKTLSelection& caret) const;  ///< an edit of its story
};
/// The middle of the line around a caret on its page.
Point vnkGetCaretPlace(const DKTLSelection& caret);
/// Whether nothing but blanks stands behind a caret: word processors leave one in each cell.
bool vnkIsBehindText(const DKTLSelection& caret);
