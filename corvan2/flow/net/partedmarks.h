// What people see as one with some words, though it is drawn by itself: the bullet, tick or number before them, the
// small ground that they stand on, the value at the end of their row. An edit that moves one of them and not the other
// has parted them.
#pragma once

#include <cstdint>
#include <vector>

#include "dkd/layout/dktlstory.h"

struct VNKDrawn;

class VNKMarksBefore {
 public:
  VNKMarksBefore() = default;
  /// As they stand before a text is edited. `drawn` is all that there is on the page.
  VNKMarksBefore(const DKPage* page, const DKTLStory& story, const std::vector<VNKDrawn>& drawn);
  /// How many stand apart from their words. That takes next to no time.
  int CountParted(const DKPage* page, const DKTLStory& story) const;

  /// Words by where they begin: a text of the page, or a character of the edited story, whose texts are made anew.
  struct Words {
    const DKText* text;  ///< only to know it again, while the page's objects live; nullptr for the story's
    std::uint32_t at;
    Point begin;  ///< of the page
    double size;
  };
  struct Piece {  ///< of a line, as the file has it
    Words words;
    double right;
    const DKText* text;
  };

 private:
  enum class Bond : std::uint8_t {
    Before,   ///< the mark stands before the words
    Beneath,  ///< they stand on it
    Row,      ///< one is the value of the other, in a column of such
  };
  struct Pair {
    Bond bond;
    const DKVisual* mark;
    Rect box;
    Words words;
  };
  void findWords(const VNKDrawn& mark, const std::vector<Piece>& pieces, const std::vector<VNKDrawn>& drawn);
  void findValues(std::vector<Piece>& pieces);

  std::vector<Pair> pairs_;
  istr letters_;  ///< of the story
};
