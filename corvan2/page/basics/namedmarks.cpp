#include "corvan2/page/basics/namedmarks.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"

// Arrows begin beside their words, and end higher or lower. What is higher than wide is the edge of something.
static bool isBeside(const VNKLabelPlace& label, const Rect& box) {
  constexpr double kHigh = 2.5, kMiddle = 0.3;  // ems
  constexpr double kSquare = 0.9;               // width to height: those of a legend are drawn in whole units
  const double middle = label.base + kMiddle * label.size;
  return box.width() >= kSquare * box.height() && box.height() < kHigh * label.size &&
         (vnkIsInRow(box.top, middle, label.size) || vnkIsInRow(box.bottom, middle, label.size) ||
          vnkIsInRow((box.top + box.bottom) / 2, middle, label.size));
}

std::vector<std::size_t> vnkFindNamedMarks(std::span<const VNKLabelPlace> labels, std::span<const Rect> drawn,
                                           bool behind) {
  constexpr double kApart = 3, kEdge = 0.5;  // ems to the words, and between where the marks begin
  std::vector<std::size_t> marks;
  double least = HUGE_VAL, most = -HUGE_VAL;
  for (const VNKLabelPlace& label : labels) {
    std::size_t mark = drawn.size();
    double nearest = kApart * label.size;
    for (std::size_t i = 0; i < drawn.size(); ++i) {
      const double apart = behind ? drawn[i].left - label.right : label.left - drawn[i].right;
      if (apart < -kVNKAligned * label.size || apart >= nearest || !isBeside(label, drawn[i])) continue;
      mark = i;
      nearest = apart;
    }
    if (mark == drawn.size()) return {};
    const double edge = behind ? drawn[mark].left : drawn[mark].right;
    least = std::min(least, edge), most = std::max(most, edge);
    if (most - least > kEdge * label.size) return {};
    marks.push_back(mark);
  }
  return marks;
}
