// Entries beside each other, such as when, where and for how much: each has a name with a few lines below it, which
// stand as close as lines do, and they end at other heights. Nobody reads rows there.
#pragma once

#include <span>
#include <vector>

struct VNKEntryLine {
  double base, size;
  bool bold, number;  ///< the latter: digits and signs alone
};

/// `columns`: their lines from top to bottom.
bool vnkAreNamedEntries(std::span<const std::vector<VNKEntryLine>> columns);
