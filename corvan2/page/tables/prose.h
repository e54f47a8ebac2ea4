// Running text beside and between tables: paragraphs of three lines and more that fill their width, and which no
// neighbour makes cells.
#pragma once

#include <cstdint>
#include <vector>

#include "global/quad.h"

struct VNKPage;

class VNKProse {
 public:
  /// The page has its paragraphs.
  VNKProse(const VNKPage& page, std::uint16_t turn);
  bool Has(std::size_t word) const { return words_[word] != 0; }
  /// Takes text that goes on above or below off a box: it stands beside some rows by chance. False when nothing is
  /// left.
  bool Leave(Rect& box) const;

 private:
  std::vector<char> words_;
  std::vector<Rect> paragraphs_;  ///< from the first baseline to the last one
};
