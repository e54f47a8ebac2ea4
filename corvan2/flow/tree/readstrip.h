// All that stands on the pages of a strip, below each other as it was before its program cut it.
#pragma once

#include <set>
#include <utility>

#include "corvan2/flow/tree/stripcut.h"
#include "corvan2/flow/tree/strippages.h"

constexpr double kVNKStripSame = 1.5;  ///< points
inline bool vnkStripIsNear(double a, double b) {
  return std::fabs(a - b) < kVNKStripSame;
}

constexpr double kVNKMiddleOfLine = 0.35;  ///< ems from the baseline to the middle of a line with its leading

/// What a thing of the strip is on its pages.
struct VNKStripItem {
  struct Piece {
    int page;
    DKVisual* visual;
    Rect box;
    double over = 0;  ///< so far it reaches up beside the head of a table
  };
  int page = 0;                       ///< the first one, counted from the head of the strip
  double at = 0;                      ///< how far below the head of that page it stands
  const VNKNode* node = nullptr;      ///< in the tree of that page; none of a new line
  std::vector<Piece> pieces{};        ///< of a ground: one for each page
  std::optional<std::size_t> line{};  ///< of an edited text
  /// What a tagged document has of its first and its last words.
  const DKDict *begins = nullptr, *ends = nullptr;
  const DKDict* drawnFor = nullptr;  ///< likewise, the element of a picture, a ground or a border
};

/// The size of its letters, in tenths of points, and whether they are bold.
using VNKTitleLook = std::pair<long, bool>;

/// What the ends of many pages tell about their program.
struct VNKCutHabits {
  double foot = 0;                                                    ///< where text has to end
  bool first = false, last = false, pictures = false, whole = false;  ///< as in VNKStripHabits
  std::set<VNKTitleLook> texts = {};                                  ///< what looks like a title, but ends pages
  void TellTo(VNKStripHabits& strip) const {
    strip.first = first, strip.last = last, strip.pictures = pictures, strip.whole = whole;
  }
};

struct VNKReadStrip {
  VNKStripPages pages;
  std::vector<VNKStripThing> things = {};
  std::vector<VNKStripItem> items = {};          ///< for each thing
  VNKStripHabits habits = {};                    ///< of its program
  bool typeset = false;                          ///< by a typesetter, which makes all white itself
  bool known = false;                            ///< all pages of its document tell them
  bool endsEarly = false;                        ///< some column of the last page does so, and nobody knows why
  std::unordered_set<const DKDict*> lines = {};  ///< elements of a tagged document whose kids are words of one line
  double leading = 1.2;                          ///< ems
  double line = 0, spacing = 0;  ///< of most text: how high lines are, and how far paragraphs stand apart
  std::unordered_set<const DKVisual*> captions = {};  ///< their first words; not looked for on pages of browsers
};
