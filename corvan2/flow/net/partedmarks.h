// What people see as one with some words, though it is drawn by itself: the bullet, tick or number before them, the
// small ground that they stand on, the value at the end of their row, the bar or arrow that a label names. An edit that
// moves one of them and not the other has parted them.
#pragma once

#include <cstdint>
#include <vector>

#include "corvan2/flow/net/pagepieces.h"

struct VNKDrawn;

class VNKMarksBefore {
 public:
  VNKMarksBefore() = default;
  /// As they stand before a text is edited. `pieces` and `drawn` are all that there is on the page.
  VNKMarksBefore(const DKTLStory& story, std::vector<VNKTextPiece> pieces, const std::vector<VNKDrawn>& drawn);
  /// What the lines of the story name, if each of them is a label: ticks and bars of charts, arrows. `drawn` may be
  /// more than above, for only what stands beside these lines takes time.
  void FindNamed(const DKTLStory& story, const std::vector<VNKTextPiece>& pieces, const std::vector<VNKDrawn>& drawn);
  /// How many stand apart from their words. That takes next to no time.
  int CountParted(const DKPage* page, const DKTLStory& story) const;

 private:
  enum class Bond : std::uint8_t {
    Before,   ///< the mark stands before the words
    Beneath,  ///< they stand on it
    Row,      ///< one is the value of the other, in a column of such
    Named,    ///< the words say what the mark beside them is
  };
  struct Pair {
    Bond bond;
    const DKVisual* mark;
    Rect box;
    VNKWords words;
  };
  void findWords(const VNKDrawn& mark, const std::vector<VNKTextPiece>& pieces, const std::vector<VNKDrawn>& drawn);
  void findValues(std::vector<VNKTextPiece>& pieces);

  std::vector<Pair> pairs_;
  istr letters_;  ///< of the story
};
