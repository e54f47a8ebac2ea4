// What is drawn for an item of a list or for some words of a line, and is more than a ground behind them: bars come and
// go with their items, and badges are as wide as their words.
#pragma once

#include <cmath>
#include <vector>

#include "dkd/layout/dktlstory.h"

/// Stands around an edit of a story, before that comes to its page.
class VNKItemParts {
 public:
  explicit VNKItemParts(DKTLStory& story);
  int Follow(DKTLStory& story) const;

 private:
  struct Item {
    std::uint32_t first, end;  ///< its paragraph
    std::vector<DKVisual*> bars;
  };
  struct Badge {
    DKVisual* ground;
    std::uint32_t at;  ///< its first character; it ends with the line
    double width;      ///< of its words
  };
  struct Change {
    std::uint32_t first, end, now;  ///< these characters have become those up to `now`
  };
  Change findChange(const DKTLStory& story) const;
  int followItems(DKTLStory& story, const Change& change) const;
  void followBadges(DKTLStory& story, const Change& change) const;

  std::vector<Item> items_;
  double pitch_ = HUGE_VAL;  ///< from item to item
  std::vector<Badge> badges_;
  std::vector<char16_t> text_;  ///< before the edit; empty where nothing follows it
};
