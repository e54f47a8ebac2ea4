// Addresses, lists and notes beside an edited text: their lines stand as far below each other as their author has set
// them, and an edit that takes some of them along leaves a hole among the others.
#pragma once

#include <vector>

#include "corvan2/flow/net/pagepieces.h"

struct VNKDrawn;

class VNKBlocksBefore {
 public:
  VNKBlocksBefore() = default;
  /// As they stand before a text is edited. What belongs to one block with that isn't looked at.
  VNKBlocksBefore(const std::vector<VNKTextPiece>& pieces, const std::vector<VNKDrawn>& drawn);
  /// How many holes there are now that nothing fills.
  int CountHoles(const DKPage* page) const;

 private:
  struct Neighbours {  ///< lines below each other, by what begins them
    const DKText *upper, *lower;
    Point apart;
    double right;  ///< where the longer one ended
  };
  std::vector<Neighbours> neighbours_;
};
