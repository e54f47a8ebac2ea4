// Where the lines on the pages around begin and end. Each frame of a page asks, and there can be as many lines as
// frames.
#pragma once

#include <cmath>
#include <optional>
#include <span>
#include <vector>

#include "corvan2/page/sheet/surroundings.h"

class VNKLinesAround {
 public:
  using Extent = VNKSurroundings::Extent;
  VNKLinesAround(const VNKPage& page, const VNKSurroundings& around);

  /// Those that begin within two points of a place.
  std::span<const Extent> BeginningAt(double left) const;
  /// Without headers and footers: these needn't end where the text of a page does.
  std::ptrdiff_t CountEndsAt(double right) const;
  /// Where the first one begins and the last one ends.
  double first() const { return first_; }
  double last() const { return last_; }
  /// The column of running text that holds a short line. Others may stand beside it.
  struct Column {
    double left = 0, right = 0;
    bool IsBeside(const Column& other) const { return left > other.right || right < other.left; }
  };
  const Column* FindColumn(double left, double right) const;
  /// At which most text ends, here as there.
  const std::optional<double>& edge() const { return edge_; }

  static bool IsRunningText(const Extent& extent);
  /// Where most of the sorted ends are; nothing when they do not agree.
  static std::optional<double> FindSharedEdge(const std::vector<double>& ends);

 private:
  static std::vector<Column> findColumns(std::span<const Extent> byLeft);
  static std::optional<double> findEdge(const VNKPage& page, const VNKSurroundings& around);

  std::vector<Extent> byLeft_;  ///< by where they begin
  std::vector<double> ends_;    ///< ascending
  double first_ = HUGE_VAL, last_ = -HUGE_VAL;
  std::vector<Column> columns_;
  std::optional<double> edge_;
};
