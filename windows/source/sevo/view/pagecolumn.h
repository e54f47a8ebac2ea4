// Where the pages lie: one column, in pixels of the document.
//
// A page's units are its points as it is shown, from its lower left corner upward. Document pixels count from the
// column's upper left corner downward.
#pragma once

#include <QPointF>
#include <QRect>
#include <QSizeF>
#include <vector>

constexpr double kLowestZoom = 0.0833, kHighestZoom = 32;  // pixels a point; larger sheets still fit into the window

class PageColumn {
 public:
  static constexpr int kMargin = 15, kGap = 30;

  void SetSizes(std::vector<QSizeF> sizes);
  /// Places the pages for a zoom and a window of this size.
  void Arrange(double zoom, QSize window);

  const std::vector<QSizeF>& sizes() const { return sizes_; }
  int count() const { return static_cast<int>(pages_.size()); }
  double zoom() const { return zoom_; }
  /// Up to which all pages together can be counted in pixels.
  double highestZoom() const { return highestZoom_; }
  const QRect& page(int index) const { return pages_[static_cast<std::size_t>(index)]; }
  QSizeF points(int index) const { return sizes_[static_cast<std::size_t>(index)]; }
  QSize size() const { return size_; }

  /// The zoom at which a page fits into the window, whole or in its width; `width` replaces the page's own when it is
  /// above 0.
  double FitZoom(bool whole, int index, QSize window, double width = 0) const;

  /// The page at this height, between two pages the nearer one; -1 when there are none.
  int At(int y) const;
  /// First and last page that touch these heights; first > last when none does.
  std::pair<int, int> Between(int top, int bottom) const;
  /// The page with most of the heights.
  int Main(int top, int bottom) const;

  QPointF ToPage(int index, QPointF document) const;
  QPointF FromPage(int index, QPointF page) const;

 private:
  std::vector<QSizeF> sizes_;
  std::vector<QRect> pages_;
  QSize size_;
  double zoom_ = 1, highestZoom_ = kHighestZoom;
};
