// Tables whose cells lines part: nets of lines that touch each other, in whatever pieces they are drawn, or a frame
// around each cell, a little apart from the next ones.
#pragma once

#include <vector>

#include "global/quad.h"

struct VNKRuledTable {
  Rect box;
  std::vector<Rect> rules;
  double apart = 0;  ///< from the lower line of a cell to the next one, where each has a frame of its own

  /// The cell around a text: up to the next lines on all sides. Columns without a line between them are one cell.
  Rect FindCell(const Rect& text) const;
  /// The heights at which lines run from side to side, from top to bottom.
  std::vector<double> FindLevels() const;
};

struct VNKRuledBoxes {
  std::vector<VNKRuledTable> tables;
  std::vector<Rect> frames;  ///< each around something else
};
/// Finds them among the thin lines of a page.
VNKRuledBoxes vnkRulesFindBoxes(std::vector<Rect> rules);
