// The room that text has in the cells of tables. Lines part them, but how near a text may come to these, only the texts
// of its column tell.
#pragma once

#include <cmath>
#include <map>
#include <optional>

#include "corvan2/page/basics/vnkpage.h"

/// How near the texts of a column come to its edges, and whether they end or stand below each other.
struct VNKInset {
  double left = HUGE_VAL, right = HUGE_VAL, mostLeft = 0, mostRight = 0, offMiddle = 0;
  double leastMiddle = HUGE_VAL, mostMiddle = -HUGE_VAL;  ///< how far their middles are from the column's, twice
  int lines = 0;

  bool HaveOneMiddle(double same) const;
};
struct VNKCellRoom {
  double left, right;
  const VNKInset* inset;  ///< of its column
};

class VNKCellRooms {
 public:
  explicit VNKCellRooms(const VNKPage& page);
  /// Nothing for text that stands in no cell.
  std::optional<VNKCellRoom> Get(const VNKGalley& galley) const;

 private:
  const VNKPage& page_;
  std::map<VNKCellColumn, VNKInset> insets_;
};
