// A story is made of the objects that show it: their codes become characters, and what justifying added is taken out.
#pragma once

#include "dkd/layout/dktlstory.h"

/// Codes of a text object that belong to one word, in reading order. `gap`: before them is white space that no code
/// shows.
struct DKTLSpan {
  DKText* text = nullptr;
  std::uint32_t first = 0, end = 0;
  bool gap = false;
  bool bold = false;  ///< by being printed over itself
};
enum class DKTLLineEnd : std::uint8_t { Wrap, Hyphen, Break, Para };
struct DKTLSourceLine {
  std::vector<DKTLSpan> spans;
  DKTLLineEnd end = DKTLLineEnd::Wrap;
  std::vector<DKTLSpan> copies = {};  ///< that are printed over others
  bool overset = false;               ///< it had no room: its texts are invisible
  /// That part it from the next one and aren't shown, where that is known; -1 for none. Else there is one, unless the
  /// line could end there without.
  int blanks = 0;
};
/// What analysis found: a frame's lines from top to bottom. The last one ends a paragraph.
struct DKTLSourceGalley {
  DKTLGalley galley;
  std::vector<DKTLSourceLine> lines;
  std::vector<DKTLParaProps> paras;  ///< one for each line that ends a paragraph
  std::vector<const DKDict*> dicts;  ///< of which they were read, if they were
};
/// Returns 0 or an error code. Nothing on the page changes.
int dkTLCreateFromTexts(std::span<const DKTLSourceGalley> galleys, DKTLStory& story);
