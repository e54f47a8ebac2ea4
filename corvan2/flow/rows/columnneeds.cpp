/*
 * Adds up what the columns need, then sets each edge one share behind the edge before it.
 */
#include "corvan2/flow/rows/columnneeds.h"

std::vector<double> vnkShareOutWidth(double left, double width, std::span<const VNKColumnNeeds> columns) {
  double least = 0, most = 0;
  for (const VNKColumnNeeds& column : columns) {
    least += column.least;
    most += column.most;
  }
  const auto widthOf = [&](const VNKColumnNeeds& column) {
    if (width >= most) return most > 0 ? column.most * width / most : width / static_cast<double>(columns.size());
    // Words that are wider than the table make it wider.
    const double part = most > least ? std::max(width - least, 0.0) / (most - least) : 0;
    // Least 20 and 30, most 60 and 90, width 100: part is 50 / 100, which gives 40 and 60.
    return column.least + part * (column.most - column.least);
  };
  std::vector<double> edges{left};
  for (const VNKColumnNeeds& column : columns) edges.push_back(edges.back() + widthOf(column));
  return edges;
}
