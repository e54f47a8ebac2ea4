// White gaps that part columns, however narrow they are.
//
// Gaps between words stand anywhere. Where line after line something begins at the same place behind one, with running
// text at both sides, two columns stand beside each other. A line that runs over the gap doesn't change that. Lists
// with titles of their own need no running text.
#pragma once

#include <cstdint>
#include <vector>

#include "corvan2/page/basics/listsbeside.h"

struct VNKPage;
struct VNKWord;

class VNKWhiteGaps {
 public:
  /// The page has its words.
  explicit VNKWhiteGaps(const VNKPage& page);

  /// Whether a line that begins at `left` ends before a word on the same baseline that begins at `next`.
  bool Part(std::uint16_t turn, double base, double size, double left, double next) const;

 private:
  void findCuts(const VNKPage& page, const std::vector<VNKWord>& words, bool mirrored);

  struct Cut {
    std::uint16_t turn;
    double base, at;
    bool operator<(const Cut& other) const { return turn != other.turn ? turn < other.turn : base < other.base; }
  };
  std::vector<Cut> cuts_;       ///< ascending
  const VNKListsBeside lists_;  ///< of upright text
};
