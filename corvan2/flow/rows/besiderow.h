// What stands beside a list and has nothing to do with its rows: cards, and another list behind an upright line. It
// stays when a row gets higher, with all that goes on below it, until something runs below both.
#pragma once

#include <cstdint>
#include <vector>

#include "global/quad.h"

struct VNKPage;

/// What gets longer with a row.
struct VNKRowList {
  Rect box;
  bool apart = false;  ///< texts beside it stand at heights of their own
};
/// The part of a table that a text at some place belongs to, where two lists with labels and values each, or one and an
/// address, stand beside each other; else all of it.
VNKRowList vnkRowFindList(const VNKPage& page, const Rect& table, Point text);

class VNKBesideRow {
 public:
  VNKBesideRow() = default;
  /// `edge`: the lower one of the row that gets higher.
  VNKBesideRow(const VNKPage& page, std::uint16_t turn, const VNKRowList& list, double edge);
  bool Stays(const Rect& box) const;

 private:
  std::vector<Rect> staying_;
};
