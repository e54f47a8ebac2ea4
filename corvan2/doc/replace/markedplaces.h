// Where marked letters stand.
#pragma once

#include <algorithm>
#include <cmath>
#include <vector>

#include "dkd/visual/dkpagetext.h"

// The letters of a range, by their places: other readings of the page and copies that make text bold have them, too.
class VNKMarkedPlaces {
 public:
  VNKMarkedPlaces(const DKPageText& text, const DKTextRange& range) {
    for (std::size_t i = range.first; i < range.first + range.length; ++i)
      if (text.owners[i]) middles_.push_back(rectCentre(text.boxes[i]));
    std::ranges::sort(middles_, {}, &Point::y);
  }
  bool Have(const Rect& letter) const {
    constexpr double kBeside = 0.7;  // points between a letter and its copy
    const Point middle = rectCentre(letter);
    for (auto each = std::ranges::lower_bound(middles_, middle.y - kBeside, {}, &Point::y);
         each != middles_.end() && each->y < middle.y + kBeside; ++each)
      if (std::fabs(each->x - middle.x) < kBeside) return true;
    return false;
  }

 private:
  std::vector<Point> middles_;
};
