// What is drawn once for each item of a list and belongs to it: a rule above it, or a bar below it that says how much,
// such as how well somebody speaks a language.
#pragma once

#include <utility>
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

/// The rules above the items of a text on a page, each with its line. Those of a table have other things below them.
std::vector<std::pair<const DKVisual*, const DKTLLine*>> dkTLFindItemRules(const DKTLStory& story, DKPage* page);

/// Whether a mark of a text is such a bar: these are the only ones that stand below the letters.
bool dkTLIsItemBar(const DKTLMark& mark);
/// Or such a rule.
bool dkTLIsItemRule(const DKTLMark& mark);
