// What the pages around one tell about it: their margins, the usual leading of each size, and the lines that stand on
// every page. One page alone is too little text to know.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "corvan2/page/basics/hyphens.h"
#include "corvan2/page/basics/vnkpage.h"

/// How often each distance between baselines comes, in tenths of points, by size in quarters.
using VNKLeadings = std::map<int, std::map<int, int>>;

/// That text has on a page.
struct VNKLastLine {
  double base = 1e9, down = 0;  ///< the latter: how far its fonts reach below that; 0 where nobody knows
};

struct VNKSurroundings {
  /// Where headers and footers of pages stand, and how large their letters are at most.
  struct Running {
    double base, size;
  };
  std::vector<Running> running;
  double foot = -1e9;  ///< where the ground ends that running feet stand on
  bool IsRunning(const VNKLine& line) const;
  /// What is drawn on the other pages, in page space.
  struct Drawn {
    Rect box;
    std::uint64_t bytes;  ///< that an image has in the file; else 0
  };
  std::vector<Drawn> drawn;
  /// Whether something, which is seen in this box of page space, stands there on another page too: logos do, and the
  /// grounds and rules of heads.
  bool IsDrawnAgain(const DKVisual* visual, const Rect& box) const;
  /// Where lines that run along x begin and end.
  struct Extent {
    float left, right;
    float next;             ///< where it would end with the first word of the line below; 0 when there is none
    bool fixed;             ///< program text, which ends where it likes
    DKName font = nullptr;  ///< of most of its letters, and their size
    float size = 0;
    float base = 0;
    bool running = false;  ///< at the height of a header or footer
  };
  std::vector<Extent> extents;
  VNKLeadings leadings;
  VNKVocabulary vocabulary;
  double lowest = 1e9;  ///< where text ends at the foot of a page
  VNKLastLine last;     ///< that text really has on any of them
  bool filled = false;  ///< it goes on there
  /// Whether some paragraph has only its first line on a page, or only its last one on the next.
  bool loneFirst = false, loneLast = false;
  double lowestBeside = 1e9;  ///< where it really does on the other pages, to the boxes of their letters
  double below = 0;           ///< how much farther down its letters reach there than VNKBlock::box does
  double size = 0;            ///< of most text; 0 without any
  bool inTurn = false;        ///< what else stands beside each other is, too: nothing will show it side by side

  /// From one baseline to the next within a paragraph, for text of a size.
  /// `height`: of its letters, which tells where no lines do and these are high.
  double Leading(double size, double height = 0) const;
  /// The same on pages of a browser: its lines are as high as all others, in parts of their size. Nothing where no
  /// text has several.
  std::optional<double> FindLeadingOfBrowser(double size) const;
  /// Nothing where no lines tell it.
  std::optional<double> FindLeading(double size) const;
};

/// Equal for sizes that people take for one.
int vnkGetSizeKey(double size);
/// That an image has in the file; else 0.
std::uint64_t vnkVisualGetBytes(const DKVisual* visual);
/// Whether letters are no larger than those of a running head: a title may begin a page where others say "(continued)".
bool vnkIsAsLarge(double size, const VNKSurroundings::Running& head);
