// Bars below the items of a list that say how much: how well somebody speaks a language, how far a task is done.
#pragma once

#include <vector>

#include "dkd/layout/dktlstory.h"

/// Those of a page. Each one is drawn on a longer one, with which it begins; others like it stand above or below.
class DKTLItemBars {
 public:
  explicit DKTLItemBars(DKPage* page);
  /// Whether a path is the bar of the item that ends with a line, or the longer one.
  bool IsOf(const DKVisual* path, const DKTLLine& line) const;
  /// How far below each other the items of its list stand.
  double GetPitch(const DKVisual* bar) const;

 private:
  std::vector<const DKVisual*> bars_;
};

/// Whether a mark of a text is such a bar: these are the only ones that stand below the letters.
bool dkTLIsItemBar(const DKTLMark& mark);
