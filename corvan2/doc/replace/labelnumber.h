// What items, sections and clauses begin with, as a number: "(4)", "4.1", "§ 4", "b)" and "iv." count up.
#pragma once

#include <cstdint>
#include <vector>

#include "global/ichar.h"

struct VNKLabelNumber {
  enum Kind : std::uint8_t { Digits, Letter, Roman } kind = Digits;
  bool capital = false;            ///< "B", "IV"
  istr before, after;              ///< signs and words around it
  std::vector<int> parts;          ///< {4, 1} of "4.1"; one of letters
  std::size_t first = 0, end = 0;  ///< where it stands
  std::size_t least = 0;           ///< so many digits it has at least, as "04" does

  /// Nothing tells that "4" is no amount.
  bool IsBare() const { return before.empty() && after.empty() && parts.size() == 1; }
  /// Whether both can be numbers of one list.
  bool IsLike(const VNKLabelNumber& other) const;
  /// Another number of its list.
  istr Write(const std::vector<int>& number) const;
};

/// What a line may begin with; nothing where that is no number. "i)" is one letter behind "h)", and the first numeral.
std::vector<VNKLabelNumber> vnkReadLabelNumbers(istrview line);
