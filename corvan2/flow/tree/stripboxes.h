// How far the boxes of a tagged page stand apart that follow each other in one box around them.
//
// A browser tags each of its boxes. Two that have the same tags down to their texts, and the same letters, have the
// same white between them wherever they meet, whatever that is made of: margins, borders and all. Where a page is cut,
// only part of it is left.
#pragma once

#include <optional>
#include <vector>

#include "corvan2/flow/tree/readstrip.h"

class VNKStripBoxes {
 public:
  /// Asked before the pages are joined.
  explicit VNKStripBoxes(const VNKReadStrip& strip);
  /// From the end of the last text of a page to the first one of the next, as others like them have it. None where
  /// nothing is like them.
  std::optional<double> FindWhite(std::size_t last, std::size_t next) const;

 private:
  struct Pair {
    std::size_t above, below;  ///< the text that ends the one box, and that which begins the other
    const DKDict* around;
  };
  struct Box {
    const DKDict *element, *around;
    std::size_t first, last;  ///< the texts that stand highest and lowest in it
  };
  void readPage(std::size_t begin, std::size_t end);
  bool isLike(const Pair& one, const Pair& other) const;
  bool isSameLook(std::size_t one, std::size_t other) const;

  const VNKReadStrip& strip_;
  std::vector<Pair> pairs_;
  std::vector<double> whites_;  ///< of each pair
};
