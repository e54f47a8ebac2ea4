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
  /// From the baseline of the last text of a page to that of the first one of the next, as others like them have it,
  /// here or on any page of the document. None where nothing is like them.
  std::optional<double> FindPitch(std::size_t last, std::size_t next) const;

 private:
  /// A text that ends or begins a box.
  struct Side {
    double size;
    bool bold;
    std::vector<DKName> tags;  ///< of the boxes around it, up to that which holds both
    bool IsLike(const Side& other) const;
  };
  struct Pair {
    Side above, below;
    const DKDict* around;  ///< the box that holds both
    double pitch;          ///< from baseline to baseline, as fonts of one size may make lines of other heights
  };
  using Pairs = std::vector<Pair>;
  /// What all pages tell, read when somebody first asks.
  struct Known {
    bool asked = false;
    Pairs pairs;
  };
  void readPage(std::size_t begin, std::size_t end);
  Pair makePair(std::size_t above, std::size_t below, const DKDict* around) const;
  const Pairs& readDocument() const;

  const VNKReadStrip& strip_;
  Pairs pairs_;
};
