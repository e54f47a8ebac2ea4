// The row of a text as people see it: what stands beside it in one list, from label to value. Readings of whole tables
// may join lists that stand beside each other, or take texts for one that stand in two columns.
#pragma once

#include <optional>
#include <vector>

#include "dkd/layout/dktlpara.h"
#include "global/quad.h"

struct VNKPage;

/// Where one text of a row stands, and a new one below it.
struct VNKRowPlace {
  double left = 0, right = 0;         ///< of its letters
  double base = 0;                    ///< higher than the others where it has a note below it
  double from = 0, to = 0;            ///< the room that the texts beside it leave in all rows
  DKTLAlign align = DKTLAlign::Left;  ///< as it stands among those above and below it
  bool number = false;                ///< digits and signs
};

struct VNKOwnRow {
  std::vector<VNKRowPlace> places;  ///< from left to right
  double base = 0, size = 0;
  Rect list;           ///< around the rows that are like it
  int rows = 1;        ///< how many these are
  double pitch = 0;    ///< to the nearest one of them
  int numbers = 0;     ///< so many of them end with one
  bool ruled = false;  ///< lines part its texts

  /// The place of a text; -1 where it has none.
  int Find(double x) const;
};

/// The row with a text at a point of page space. None where it stands alone in it.
std::optional<VNKOwnRow> vnkPageFindOwnRow(const VNKPage& page, Point at);
