// What numbers headings, figures and tables: "Figure 3:", "Tabelle 2.", "Chapter 4", "A.1.2".
//
// The words are those of all languages in which texts can be spelt, whatever the document says of its own.
#pragma once

#include <cstddef>

#include "global/ichar.h"

/// How many letters of a paragraph name what it is the caption of; 0 when it is none. A sentence that only begins so
/// ("Figure 3 shows that") isn't one.
std::size_t vnkGetCaptionLabel(istrview text);

struct VNKHeadingNumber {
  std::size_t end = 0;   ///< behind it and the blanks there; 0 without a number
  int depth = 0;         ///< 1 for "3", 2 for "3.1" and "A.1"
  bool chapter = false;  ///< a word says what it is: "Chapter 3", "Anhang A"; the number may stand below "CHAPTER"
};
VNKHeadingNumber vnkGetHeadingNumber(istrview text);

/// "[12]", "(3)", "4.": nothing but the label of an item, which stands beside it.
bool vnkIsLabelAlone(istrview text);

/// "1", "12", "*", "†": what marks a footnote, and the place in the text that has it. Higher numbers count lines, or
/// are years.
bool vnkIsNoteMark(istrview text);

/// "No.", "Pos.", "#": the name of a column whose numbers only count the rows of their table. Others say what stands
/// there: "Pin #", "Room".
bool vnkNamesRowNumbers(istrview head);
