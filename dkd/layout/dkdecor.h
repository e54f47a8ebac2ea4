// Lines under letters and through them, as properties of the letters. On the page they are paths.
//
// Paths that lie so in a file are found and taken for such lines: then they grow with their letters, and can be taken
// away. As long as nothing is different they stay the objects that they are. From the first edit of their letters on,
// these say in the file how their lines are drawn (dklinesio.h).
#pragma once

#include <optional>

#include "dkd/content/dkcolour.h"

struct DKPathObject;
struct DKTLStory;
struct DKTLStyle;
struct DKTextLines;
struct DKVisual;

struct DKTLLineStyle {
  enum Part : std::uint8_t { Weight = 1, Offset = 2, Colour = 4, Label = 8 };

  bool on = false;
  std::optional<double> weight = {}, offset = {};  ///< parts of the letters' size; empty: as usual
  std::optional<DKColour> colour = {};             ///< empty: that of the letters
  DKName label = nullptr;                          ///< words in UTF-8 on a line through letters; nullptr: none
  std::uint8_t mixed = 0;  ///< of several letters: in which parts theirs differ, or are to stay as they are
  bool operator==(const DKTLLineStyle& other) const;
};

/// Where the middle of such a line is over the baseline, and how thick it is, in parts of the size.
constexpr double kUsualLineWeight = 0.0493, kUsualUnderline = -0.0757, kUsualStrike = 1.0 / 3;

/// What was drawn for letters that stand side by side. Its place is that of its DKTLMark.
struct DKTLRule {
  DKPathObject* path = nullptr;
  DKPathObject* label = nullptr;  ///< the words on it, as shapes; behind it in the tree
  bool strike = false;
  bool found = false;       ///< in the file: it is only put away, and comes back when the letters are as they were
  bool fill = false;        ///< how it was painted
  std::uint32_t count = 0;  ///< characters
  double width = 0, size = 0;
  DKTLLineStyle style;
};

/// Gives the letters of a story the lines that its pages have under them and through them. Changes nothing on the
/// pages.
void dkTLFindRules(DKTLStory& story);
bool dkTLIsRule(const DKTLStory& story, const DKVisual* path);

/// In which parts two lines differ.
std::uint8_t dkTLLineCompare(const DKTLLineStyle& a, const DKTLLineStyle& b);
/// What becomes of a line: all that is wanted, and the rest as it is.
DKTLLineStyle dkTLLineChange(const DKTLLineStyle& line, const DKTLLineStyle& wanted);

/// What the file is to say of the lines of letters; nullptr when they have none.
const DKTextLines* dkTLStyleGetLines(const DKTLStyle& style, VNKChain& pool);

/// Part of dkTLShow: lines that no longer fit their letters are drawn anew.
void dkTLShowRules(DKTLStory& story);
