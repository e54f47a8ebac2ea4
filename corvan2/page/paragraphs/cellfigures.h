// How figures stand in the columns of a table. Their heads are often set otherwise: in the middle, or at the left.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <vector>

#include "corvan2/page/basics/grids.h"

struct VNKLine;
struct VNKPage;

class VNKCellFigures {
 public:
  /// The page has its lines, with their cells.
  explicit VNKCellFigures(const VNKPage& page);

  /// Whether a line of a cell is a figure that ends where those of its column do.
  bool EndsAtRight(const VNKLine& line) const;

 private:
  enum class Side : std::uint8_t { Unknown, Elsewhere, Right };  // at which they stand below each other
  struct Text {
    double left, right;
    bool figure;
  };
  struct Column {
    std::vector<Text> texts;
    double same = 0;  ///< points between edges that are meant to be the same
  };
  static Side sideOf(const Column& column, const Text& figure);

  const VNKPage& page_;
  std::map<VNKCellColumn, Column> columns_;
  std::set<int> right_;                   ///< grids with a column whose figures end below each other
  std::map<std::uint16_t, double> ends_;  ///< of the text outside all tables, by its turn
};
