// What moves when a row of a table changes its height.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "dkd/visual/dkvisual.h"
#include "global/quad.h"

struct DKDict;
struct DKMatrix;
struct DKPathObject;
struct DKTLStory;

inline constexpr double kVNKOnEdge = 2;  // points; half of a thick line

// All in page space, for text that stands upright there, whichever side it is read from.
struct VNKRowGrowth {
  std::uint32_t changeCount = 0;  ///< of the page when this was last true
  std::weak_ptr<const void> life;
  bool cell = false;  ///< else the text stands in none, and all that follows says nothing

  double first = 0;                         ///< the lower edge of the row before the first edit
  double edge = 0;                          ///< and now
  double lines = kVNKOnEdge;                ///< so far above it there are lines that belong to it
  double white = 0;                         ///< between the text and that edge
  bool tight = false;                       ///< this text decides how high its row is
  double others = 1e9;                      ///< the lowest text of the row's other cells
  double text = 0;                          ///< the lower end of the text before the edit that is going on
  double lowest = 1e9;                      ///< of all that moves
  double foot = -1e9;                       ///< so far down it may go
  double top = 0;                           ///< of the cell
  double footer = -1e9;                     ///< the top of what stays at the foot of the page
  double more = 0;                          ///< room for another row below its texts
  bool goes = false;                        ///< the row is taken out
  bool last = false;                        ///< what is below it closes the table
  double pitch = 0;                         ///< from the texts of the row above to its own, as far as that can be told
  Rect table;                               ///< with its outermost lines
  std::vector<DKVisual*> inCell;            ///< texts below this one in the same cell
  std::vector<DKVisual*> below;             ///< what goes down as it is
  std::unordered_set<const void*> beneath;  ///< of that and of `annots`, what stands below the table
  double rises = 1e9;                       ///< so far may the others come up: texts beside the table end there
  std::vector<DKVisual*> across;            ///< lines and boxes of the table that become longer
  std::vector<DKVisual*> above;             ///< lines between it and the row above
  std::vector<DKDict*> annots;

  double closes = 0;              ///< so far come others up when this text is emptied, the last one of its row
  std::vector<DKVisual*> ground;  ///< the stripe and the bullet of the row, which go then
  bool closed = false;            ///< that has happened
  std::vector<std::pair<DKPathObject*, const Point*>> shapes;  ///< of `across`, until then

  /// Where the texts of the row end when this one ends at `text`.
  double GetLowest(double end) const {
    double least = std::min(end, others);
    for (const DKVisual* each : inCell) least = std::min(least, each->bbox.bottom - text + end);
    return least;
  }
};

/// False where the text stands in no cell.
bool vnkRowFindGrowth(const DKTLStory& story, VNKRowGrowth& row);
/// Where the text ends, without lines that have no room.
double vnkStoryGetFoot(const DKTLStory& story);
/// Upright, whichever side it is read from.
bool vnkTurnIsUpright(const DKMatrix& turn);
