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

/// Sorts spans and cuts those that overlap, so that each code lies in one of them: the first or the last in the list.
void dkSpansMakeDisjoint(std::vector<DKSpan>& spans, bool lastWins);

/// The span of a code among disjoint ones; nullptr when it lies in none.
const DKSpan* dkSpansFind(const std::vector<DKSpan>& spans, std::uint64_t code);
