// Lines hold their characters from left to right, but Hebrew and Arabic are read and typed from right to left.
#pragma once

#include <cstdint>
#include <vector>

#include "global/ichar.h"

struct IstrOrder {
  istr text;                        ///< brackets turn round where their direction does
  std::vector<std::uint32_t> from;  ///< where each code unit was before
};

/// Does a line begin at the right? Its first and last letters tell, and of both directions the more frequent one.
bool istrIsRightToLeft(istrview shown);

/// A line of both directions for those who put it in order: between the groups of a number, as in "3 001", it gets
/// signs that belong to the number instead of blanks, at which it would be turned round.
istr istrHoldGroups(istrview line);

/// The characters of one line as people read them.
IstrOrder istrToRead(istrview shown);
/// The same for a line that is known to begin at the right, or at the left.
IstrOrder istrToRead(istrview shown, bool fromRight);
/// The way back: how they stand from left to right, in a line that was `before` and keeps its direction as long as it
/// has letters of both.
istr istrToShow(istrview read, istrview before);
/// The same for a line that is known to begin at the right: "10 2014" stands as "2014 10" there.
istr istrToShowFromRight(istrview read);

/// Whether a character may be a ligature, or a form in which an Arabic letter joins others.
constexpr bool icharIsForm(ichar c) {
  return (c >= 0xFB00 && c <= 0xFDFB) || (c >= 0xFE70 && c <= 0xFEFC) || c == 0x132 || c == 0x133;
}
/// The letters that people type for ligatures and for the forms in which Arabic letters join.
istr istrSpellOut(istrview text);

/// A text as fonts show it, while each letter keeps its place.
struct IstrShapes {
  istr text;  ///< Arabic letters are joined and brackets turned round; 0 for a letter that is part of the one beside it
  std::vector<std::uint8_t> levels;  ///< how deep a letter lies in texts of other directions: odd ones run to the left
};
/// Of one or several lines, each of which begins where its first letter does.
IstrShapes istrToShapes(istrview read);
/// Which letters of a line stand where, from left to right.
std::vector<std::int32_t> istrOrderLine(const std::vector<std::uint8_t>& levels);

/// Gives the Arabic letters of whole words, which stand from left to right, the forms in which they join. Other texts
/// stay as they are.
istr istrJoinArabic(istrview shown);
