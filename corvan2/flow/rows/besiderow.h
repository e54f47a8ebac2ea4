// What stands beside a list and has nothing to do with its rows: cards, and another list behind an upright line. It
// stays when a row gets higher, with all that goes on below it, until something runs below both.
#pragma once

#include <cstdint>
#include <vector>

#include "global/quad.h"

struct VNKPage;

class VNKBesideRow {
 public:
  VNKBesideRow() = default;
  /// `row`: what gets higher, down to the edge that moves.
  VNKBesideRow(const VNKPage& page, std::uint16_t turn, const Rect& row);
  bool Stays(const Rect& box) const;

 private:
  std::vector<Rect> staying_;
};

/// The part of a table that a text at some place belongs to, where an upright line parts two lists with labels and
/// values each; else all of it.
Rect vnkRowFindList(const VNKPage& page, const Rect& table, Point text);
