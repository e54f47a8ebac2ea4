// Ranges of codes, and the look-up of the one that a code lies in.
#pragma once

#include <cstdint>
#include <vector>

/// Codes in a row, whose values may count up with them.
struct DKSpan {
  std::uint64_t low, high;
  std::uint64_t start;  ///< the code that has `value`; may lie before `low` when another span covers the first codes
  std::uint32_t value;
};

class DKSpans {
 public:
  std::vector<DKSpan> all;

  /// Sorts them and cuts those that overlap, so that each code lies in one of them: the first or the last in the list.
  void MakeDisjoint(bool lastWins);

  /// The span of a code; nullptr when it lies in none. They have to be disjoint.
  const DKSpan* Find(std::uint64_t code) const;

 private:
  // Asked for each letter of each text: most codes lie near to the first one, and have their span here, from 1.
  std::vector<std::uint16_t> near_;
};
