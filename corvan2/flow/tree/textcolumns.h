// The columns of running text that a page has beside each other, and its footnotes. Text goes on from the foot of one
// column to the head of the next.
#pragma once

#include <optional>
#include <unordered_set>
#include <vector>

#include "corvan2/page/sheet/surroundings.h"
#include "global/ichar.h"
#include "global/quad.h"

struct DKPage;
struct DKVisual;

struct VNKReadColumn {
  double left, width;
  std::size_t lines = 0;
  bool under = false;  ///< something stands above all columns
  std::unordered_set<const DKVisual*> things{};
};

struct VNKFootnote {
  istr label;
  const DKVisual* sign;               ///< in the text; nullptr where nobody knows it
  std::optional<std::size_t> column;  ///< that it stands below; none: below all of them
  std::unordered_set<const DKVisual*> things{};
};

struct VNKTextPage {
  std::vector<VNKReadColumn> columns;  ///< in the order in which they are read
  std::vector<VNKFootnote> notes;      ///< from top to bottom. The first one of a foot has what is drawn above it
  std::unordered_set<const DKVisual*> running;  ///< heads and feet
  VNKLastLine last;                             ///< of the pages around
  bool filled = false;                          ///< text goes on there
  bool loneFirst = false, loneLast = false;     ///< lines of paragraphs that a page has by themselves
  double lowest = 0;                            ///< or may end, where none of them is full
};

/// No columns where something else than notes stands below or between them, or one is the translation of another.
VNKTextPage vnkPageReadColumns(DKPage* page);
