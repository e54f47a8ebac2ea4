// The white around a frame: how far its text could go before it meets other letters, lines, pictures or fields.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <unordered_set>
#include <vector>

#include "dkd/layout/dktlstory.h"

struct VNKDrawn;

/// What else is seen on the page of a frame, in its upright space.
struct VNKNeighbours {
  std::vector<Rect> texts;  ///< of other stories
  /// Lines, pictures and the fields of a form. What lies behind the text counts by its edges.
  std::vector<Rect> drawn;
};
VNKNeighbours vnkGalleyFindNeighbours(const DKTLStory& story, const DKTLGalley& galley);

/// Pictures as wide as the paper that all the text stands on: letter paper, perhaps in strips. `drawn` is all that
/// there is on the page, `texts` are those of other stories.
std::unordered_set<const DKVisual*> vnkGalleyFindPaper(const DKTLStory& story, const DKTLGalley& galley,
                                                       const std::vector<VNKDrawn>& drawn, std::vector<Rect> texts);

/// Whether something stands beside a line: what only comes near to it from above or below doesn't.
bool vnkStandsBeside(const DKTLLine& line, const Rect& box);

constexpr double kVNKApart = 0.8;  // ems between texts beside each other
constexpr double kVNKPad = 0.3;    // ems from letters to the edge of a box

/// The white that the text of a frame could take: beside all lines that are seen, and no farther than anything else on
/// the page; from the tops of capitals to below the last letters. A frame may reach over something at its right, and is
/// wider than that then.
/// Only beside the first `lines`, for a text that needs no more in that white.
Rect vnkGalleyFindWhite(const DKTLStory& story, const DKTLGalley& galley, const VNKNeighbours& neighbours,
                        std::size_t lines = SIZE_MAX);
/// Likewise beside one line only, wherever its frame ends.
Rect vnkLineFindWhite(const DKTLGalley& galley, const VNKNeighbours& neighbours, const DKTLLine& line);
/// The edge of what stands next below a baseline; -HUGE_VAL for nothing.
double vnkFindFloor(const VNKNeighbours& neighbours, double base, double left, double right);
/// Where the capitals of its first line end.
double vnkGalleyGetCapitals(const DKTLStory& story, const DKTLGalley& galley);
