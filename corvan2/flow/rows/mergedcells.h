// Cells that several rows have in common: the name of a group stands beside all of them.
#pragma once

#include <vector>

#include "global/quad.h"

struct DKVisual;
struct VNKGrid;
struct VNKGridCell;
struct VNKPage;

/// What stands at the head of such a cell stays there, and what stands in its middle does that again.
struct VNKMergedCell {
  Rect box, text;    ///< of page space
  double share = 0;  ///< of the way of the row's lower edge that its text goes

  /// Whether something in it would stick out when the row gets lower by so much.
  bool HasNoRoomFor(const Rect& thing, double lower) const;
};

/// Those that get higher or lower with a row.
class VNKMergedCells {
 public:
  VNKMergedCells() = default;
  VNKMergedCells(const VNKPage& page, const VNKGrid& grid, const VNKGridCell& row);

  /// The one that something stands in, in page space; nullptr for what is drawn around one, too.
  const VNKMergedCell* Find(const Rect& thing) const;
  /// Whether one begins with the row: the line above that is its upper edge, and none runs through it below the row.
  bool BeginHere() const { return begins_; }

 private:
  std::vector<VNKMergedCell> cells_;
  bool begins_ = false;
};
