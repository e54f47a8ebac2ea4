// The fonts that other programs will take for those of a document, and how wide letters become in them.
#pragma once

#include <memory>
#include <unordered_map>

#include "corvan2/doc/items/ditem.h"
#include "dkd/font/dkfontfind.h"

class DKFontFace;

class VNKStandIn {
 public:
  /// For the letters of CharStyle::family.
  explicit VNKStandIn(const CharStyle& style);
  /// How far a letter moves the pen, in ems; less than nothing for what no installed font has.
  double GetAdvance(char32_t letter);

 private:
  std::shared_ptr<DKFontFace> face_;  ///< as wide as the one that they will take; nullptr when none is known to be
  DKFontWish wish_;                   ///< for what it lacks
  std::unordered_map<char32_t, double> advances_;
};
