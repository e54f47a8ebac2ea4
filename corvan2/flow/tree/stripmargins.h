// The white that a browser gives things above and below. Between two of them only the larger one counts, and where a
// page is cut, it is gone.
#pragma once

#include <optional>
#include <vector>

#include "corvan2/flow/tree/readstrip.h"

class VNKStripMargins {
 public:
  /// Asked before the pages are joined.
  explicit VNKStripMargins(const VNKReadStrip& strip);
  /// Between the last thing of a page and the first one of the next, as others like them have it. None where nothing is
  /// like them.
  std::optional<double> FindGap(std::size_t last, std::size_t next) const;

 private:
  struct Look {
    bool text = false, bold = false, marked = false;  ///< the last: a sign stands before it
    double left = 0, right = 0, size = 0;
    std::optional<double> above = {}, below = {};  ///< white, where it begins or ends a paragraph
    std::size_t over = 0;                          ///< what stands above it
  };
  static bool isLike(const Look& a, const Look& b);

  std::vector<Look> looks_;
};
