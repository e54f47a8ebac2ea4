// The heads of a form's columns: what stands above two columns of fields is two texts, however near they come to each
// other.
#pragma once

#include <vector>

#include "global/quad.h"

struct VNKPage;

class VNKFieldColumns {
 public:
  explicit VNKFieldColumns(const VNKPage& page);

  /// Whether the white from `left` to `right` over a baseline stands above that between two such columns.
  bool Part(double base, double size, double left, double right) const;

 private:
  std::vector<Rect> gutters_;  ///< from the first to the last row
};
