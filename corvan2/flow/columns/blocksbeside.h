// Blocks beside each other, such as two addresses, or an address and the dates of an invoice: each is a text of its
// own, and what stands below them begins where the longest one ends.
#pragma once

#include <vector>

#include "global/quad.h"

struct DKTLStory;
struct VNKFlowColumn;
struct VNKFlowItem;
struct VNKFlowSheet;
struct VNKGrowth;

/// The edited one of several, all as they stood at first.
struct VNKBlocksBeside {
  Rect own;    ///< as wide as its part of the row
  Rect row;    ///< around all of them
  double end;  ///< of the longest other one

  /// Whether something belongs to another one.
  bool IsBeside(const Rect& box) const;
  bool IsBelow(const Rect& box) const { return rectCentre(box).y < row.bottom; }
};

/// From the innermost row of them outwards. None where lines beside each other are rows: the years of jobs, labels with
/// their values, the cells of a table.
std::vector<VNKBlocksBeside> vnkFlowFindBlocksBeside(const DKTLStory& story, const VNKFlowSheet& sheet,
                                                     const VNKFlowColumn& column, const VNKGrowth& growth);
