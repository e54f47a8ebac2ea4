// In which order the items of a page are read.
#pragma once

#include <cstddef>
#include <utility>
#include <vector>

#include "corvan2/doc/items/ditem.h"
#include "global/quad.h"

struct DKPage;

/// The last items of a content, from `before` on: those of one page. `starts` tells where the first line of each
/// begins, in page space, and `shown` leads from there to the page as it is shown.
class VNKItemOrder {
 public:
  VNKItemOrder(std::vector<DItem>& items, std::vector<Point>& starts, std::size_t before, const DKMatrix& shown)
      : items_(items), starts_(starts), before_(before), shown_(shown) {}

  /// Each item belongs to the first area in which it begins, else to that of the one before it.
  void ByAreas(const std::vector<Rect>& areas);
  /// What stands higher on the page comes first, whatever its column; beside each other from left to right.
  void ByHeight();
  /// What stands below each other is read down to the end of the page, and then what is at the right of it.
  void ByColumns();
  /// Texts of one article are read one after the other, from where its first one stands: each list has the areas of an
  /// article, in their order.
  void ByArticles(const std::vector<std::vector<Rect>>& articles);
  /// Texts that people have numbered change places among each other: areas with their numbers.
  void ByNumbers(const std::vector<std::pair<int, Rect>>& areas);
  /// As the file draws it.
  void ByDrawing(DKPage* page);

 private:
  using Places = std::vector<std::pair<std::size_t, std::size_t>>;  ///< pairs of a place and an item

  Point startOf(std::size_t item) const { return dkPointTransform(starts_[item], shown_); }
  void sortBy(Places order);

  std::vector<DItem>& items_;
  std::vector<Point>& starts_;
  std::size_t before_;
  const DKMatrix& shown_;
};
