// Short texts beside each other that each go on by themselves: addresses, or when, where and for how much, with a few
// lines below each name. Their lines stand as close as those of one text, and nobody reads rows there.
#pragma once

#include <span>
#include <vector>

struct VNKEntryLine {
  double base, size;
  bool bold;
  bool number;  ///< digits and signs alone
  bool digits;  ///< some, as the street of an address has
};

/// Ems from a name to the first line of the address below it, at most: the others stand closer.
constexpr double kVNKBelowName = 1.8;

/// Whether each has a name, and they end at other heights. `columns`: their lines from top to bottom.
bool vnkAreNamedEntries(std::span<const std::vector<VNKEntryLine>> columns);
/// Whether all of them have lines with figures and others without any, in no order that a table has.
bool vnkAreAddresses(std::span<const std::vector<VNKEntryLine>> columns);
