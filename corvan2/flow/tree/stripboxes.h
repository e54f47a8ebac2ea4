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
  /// How far below the head of the strip a page began, as others tell that are like its first text and the last one of
  /// the page before, here or on any page of the document. None where nothing is like them.
  std::optional<double> FindBegin(int page) const;
  /// From the baseline of the last line of a box to that of another one like it, if that stood right below.
  std::optional<double> FindNext(std::size_t first, std::size_t last) const;

 private:
  /// A line of text with the fields in it, or a picture or a field by itself.
  struct Line {
    std::size_t thing;
    const DKDict* box;  ///< that has an element of its own
    double top, bottom;
    double head, foot;  ///< the baseline for others, as fonts of one size may make lines of other heights
  };
  /// What ends or begins a box.
  struct Side {
    double size;
    bool bold;
    std::vector<DKName> tags;  ///< of the boxes around it, up to that which holds both
    bool IsLike(const Side& other) const;
  };
  struct Pair {
    Side above, below;
    const DKDict* around;  ///< the box that holds both
    double pitch;          ///< from the foot of the line above to the head of the one below
    double white;          ///< between them
  };
  using Pairs = std::vector<Pair>;
  /// What all pages tell, read when somebody first asks.
  struct Known {
    bool asked = false;
    Pairs pairs;
  };
  std::vector<Line> readLines(std::size_t begin, std::size_t end) const;
  void readPage(const std::vector<Line>& lines);
  Pair makePair(const Line& above, const Line& below, const DKDict* around) const;
  const Pairs& readDocument() const;
  std::optional<double> findPitch(const Pair& cut) const;
  std::optional<double> findMargin(const Side& box) const;

  const VNKReadStrip& strip_;
  std::vector<std::vector<Line>> lines_;  ///< of each page
  Pairs pairs_;
};
