/*
 * Turns page sizes in points into a column of whole-pixel rectangles, and finds pages by height
 * and converts points with them. SetSizes comes first, then Arrange, after which sizes and
 * rectangles match by index. The searches are binary and rely on the rectangles lying in order
 * from top to bottom.
 */
#include "sevo/view/pagecolumn.h"

#include <algorithm>
#include <cmath>

void PageColumn::SetSizes(std::vector<QSizeF> sizes) {
  // Bounds that keep the column's heights within an int. 100,000 pages of 842 points may be zoomed
  // to about 11.9 instead of 32.
  constexpr double kLargest = 1e6, kPixels = 1e9;
  sizes_ = std::move(sizes);
  double height = 1;
  for (QSizeF& size : sizes_) {
    size = size.boundedTo({kLargest, kLargest});
    height += size.height();
  }
  highestZoom_ = std::min(kHighestZoom, kPixels / height);
}

void PageColumn::Arrange(double zoom, QSize window) {
  zoom_ = zoom;
  pages_.clear();
  pages_.reserve(sizes_.size());
  int y = kMargin, width = 0;
  for (const QSizeF& size : sizes_) {
    const auto pixels = [zoom](double points) {
      // The small deduction keeps a rounding error from adding a pixel: 800.0001 stays 800, while
      // 800.5 becomes 801.
      return std::max(1, static_cast<int>(std::ceil(points * zoom - 1e-3)));
    };
    pages_.emplace_back(0, y, pixels(size.width()), pixels(size.height()));
    width = std::max(width, pages_.back().width());
    y += pages_.back().height() + kGap;
  }
  // Pages that are hardly wider than the one that was fitted rather take from the margins than need a scroll bar.
  constexpr int kLeastMargin = 5;
  const bool fits = width + 2 * kLeastMargin <= window.width();
  // In a window 1000 wide, a page of 985 makes the column 1000 and needs no scrolling; one of 995
  // makes it 1025.
  const int whole = fits ? std::min(width + 2 * kMargin, window.width()) : width + 2 * kMargin;
  size_ = sizes_.empty() ? QSize() : QSize(whole, y - kGap + kMargin);
  const int middle = std::max(size_.width(), window.width());
  for (QRect& page : pages_) page.moveLeft((middle - page.width()) / 2);
}

double PageColumn::FitZoom(bool whole, int index, QSize window, double width) const {
  const QSizeF size = sizes_[static_cast<std::size_t>(index)];
  const double byWidth = (window.width() - 2 * kMargin) / (width > 0 ? width : size.width());
  const double byHeight = (window.height() - 2 * kMargin) / size.height();
  // Below 30 pixels the quotients turn negative, which no zoom may be.
  constexpr double kLeast = 1e-3;  // windows can be smaller than their margins
  return std::max(whole ? std::min(byWidth, byHeight) : byWidth, kLeast);
}

int PageColumn::At(int y) const {
  // With one page ending at 814 and the next starting at 845, heights up to 829 belong to the
  // first. Below the last page, the last is taken.
  const auto next = std::lower_bound(pages_.begin(), pages_.end(), y,
                                     [](const QRect& page, int height) { return page.bottom() + kGap / 2 < height; });
  return next == pages_.end() ? count() - 1 : static_cast<int>(next - pages_.begin());
}

std::pair<int, int> PageColumn::Between(int top, int bottom) const {
  const auto first = std::lower_bound(pages_.begin(), pages_.end(), top,
                                      [](const QRect& page, int height) { return page.bottom() < height; });
  const auto last =
      std::lower_bound(first, pages_.end(), bottom, [](const QRect& page, int height) { return page.top() < height; });
  // In a gap the first is the page after it and the last the page before, so first > last.
  return {static_cast<int>(first - pages_.begin()), static_cast<int>(last - pages_.begin()) - 1};
}

int PageColumn::Main(int top, int bottom) const {
  const auto [first, last] = Between(top, bottom);
  // The page nearest the middle stands when none is seen. On a tie the upper page wins.
  int best = At((top + bottom) / 2), most = 0;
  for (int i = first; i <= last; ++i) {
    const int seen = std::min(bottom, page(i).bottom()) - std::max(top, page(i).top());
    if (seen > most) best = i, most = seen;
  }
  return best;
}

QPointF PageColumn::ToPage(int index, QPointF document) const {
  const QPointF inPage = (document - page(index).topLeft()) / zoom_;
  // Uses the height in points, not the rounded-up pixels, so that FromPage is its exact reverse.
  return {inPage.x(), points(index).height() - inPage.y()};
}

QPointF PageColumn::FromPage(int index, QPointF point) const {
  return page(index).topLeft() + QPointF(point.x(), points(index).height() - point.y()) * zoom_;
}
