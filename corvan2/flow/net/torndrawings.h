// Drawings whose parts touch, such as tables, charts and boxes with their pictures: an edit that moves some of them and
// not the others has torn them apart.
#pragma once

#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "corvan2/page/basics/rules.h"

struct DKPage;
struct DKVisual;

class VNKDrawingsBefore {
 public:
  VNKDrawingsBefore() = default;
  /// As they stand now.
  explicit VNKDrawingsBefore(DKPage* page);
  /// How many of them are apart from one that they touched. `marks` go with the words of a text, as lines under them
  /// do.
  int CountTorn(DKPage* page, const std::unordered_set<const DKVisual*>& marks) const;

 private:
  struct Drawing {
    const DKVisual* visual;  ///< only to know it again, while the page's objects live
    Rect box;
  };
  std::vector<Drawing> drawings_;  ///< from left to right
};
