#include "corvan2/page/basics/nearby.h"

#include <algorithm>
#include <cmath>

VNKNearby::VNKNearby(const std::vector<Rect>& boxes) {
  constexpr std::size_t kOfRow = 8, kMostRows = 1000, kMostOfBox = 50;
  double bottom = HUGE_VAL;
  top_ = -HUGE_VAL;
  for (const Rect& box : boxes) {
    top_ = std::max(top_, box.top);
    bottom = std::min(bottom, box.bottom);
  }
  const std::size_t rows = std::clamp<std::size_t>(boxes.size() / kOfRow, 1, kMostRows);
  height_ = (top_ - bottom) / static_cast<double>(rows);
  const bool sound = height_ > 0 && std::isfinite(height_);
  rows_.resize(sound ? rows : 0);
  for (std::size_t i = 0; i < boxes.size(); ++i) {
    const auto number = static_cast<std::uint32_t>(i);
    const std::size_t first = sound ? rowOf(boxes[i].top) : 0, last = sound ? rowOf(boxes[i].bottom) : 0;
    if (!sound || last - first >= kMostOfBox) {
      tall_.push_back(number);
      continue;
    }
    for (std::size_t row = first; row <= last; ++row) rows_[row].push_back(number);
  }
}

std::size_t VNKNearby::rowOf(double y) const {
  const double row = (top_ - y) / height_;
  if (!(row > 0)) return 0;
  return row < static_cast<double>(rows_.size()) ? static_cast<std::size_t>(row) : rows_.size() - 1;
}
