// Boxes of a page in rows from top to bottom, for those who ask what stands near a place. Maps have tens of thousands
// of labels, and nobody can wait until each was compared with all others.
#pragma once

#include <cstdint>
#include <vector>

#include "global/quad.h"

class VNKNearby {
 public:
  explicit VNKNearby(const std::vector<Rect>& boxes);

  /// Calls `visit` with the number of each box that reaches into this height, and of some more; some may come twice.
  template <class Visit>
  void Beside(double bottom, double top, const Visit& visit) const {
    for (const std::uint32_t each : tall_) visit(each);
    for (std::size_t row = rowOf(top), last = rowOf(bottom); row <= last && row < rows_.size(); ++row)
      for (const std::uint32_t each : rows_[row]) visit(each);
  }
  /// The same for boxes that begin below `top`, from there down, until none that is left begins above `reached()`.
  template <class Visit, class Reached>
  void Below(double top, const Visit& visit, const Reached& reached) const {
    constexpr double kSpare = 0.01;  // of a row, for what rounding does at its edge
    for (const std::uint32_t each : tall_) visit(each);
    for (std::size_t row = rowOf(top); row < rows_.size(); ++row) {
      if (reached() > top_ - (static_cast<double>(row) - kSpare) * height_) return;
      for (const std::uint32_t each : rows_[row]) visit(each);
    }
  }

 private:
  std::size_t rowOf(double y) const;

  double top_ = 0, height_ = 1;                   ///< of all boxes; of a row
  std::vector<std::vector<std::uint32_t>> rows_;  ///< the boxes that reach into each
  std::vector<std::uint32_t> tall_;               ///< those that reach into many
};
