// Return and Tab in lists whose columns only white parts, such as programmes and price lists: behind the last word of a
// row a new one begins in the first column, and Tab goes on to the next.
#pragma once

#include <optional>

#include "dkd/edit/dksel.h"
#include "dkd/layout/dktlstory.h"

/// A name below the note of the one above, with its value behind a tab.
struct VNKListEntry {
  DKTLStyle letters;  ///< as names have them
  double end = 0;     ///< of values
};

/// Where typing goes on.
struct VNKListPlace {
  DKTLSelection at;
  bool newLine = false;                 ///< first BeginLine is to be called there
  double lower = 0;                     ///< than the last line there: as far as rows stand below each other
  std::optional<double> base{};         ///< or at the height of what was typed into the column before
  std::optional<VNKListEntry> entry{};  ///< where names have notes below them, it begins there

  int BeginLine(DKTLSelection& caret) const;  ///< an edit of its story
};
/// The middle of the line around a caret on its page.
Point vnkGetCaretPlace(const DKTLSelection& caret);
/// Whether nothing but blanks stands behind a caret: word processors leave one in each cell.
bool vnkIsBehindText(const DKTLSelection& caret);
/// None unless the caret stands behind the last word of a row.
std::optional<VNKListPlace> vnkFindNewRow(const DKTLSelection& caret);
/// None unless it stands behind a text of a row that has another column.
std::optional<VNKListPlace> vnkFindNextColumn(const DKTLSelection& caret);
/// Whether Tab goes on there with a row that has nothing but its name yet. A reading takes that for one more line of
/// the name above, so no table may be asked.
bool vnkIsInNewRow(const DKTLSelection& caret);
