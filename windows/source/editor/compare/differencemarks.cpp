/*
 * Turns the differences of a comparison into marks for the pages of both versions and paints them
 * over a canvas. Set() converts the places once into points of the shown page and sorts them by
 * side and page, so that Paint() looks up a single page and only scales its marks to the window.
 * Select() changes no mark, just the pair of numbers that Paint() compares with.
 */
#include "editor/compare/differencemarks.h"

#include <QPainter>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "sevo/view/pagecanvas.h"

QRectF GetShownPlace(DKDoc* doc, int page, const Rect& place) {
  const DKPage* record = dkDocGetPage(doc, page);
  if (!record) return {};
  const Rect shown = dkRectTransform(place, dkPageGetMatrix(record));
  return {shown.left, shown.bottom, shown.width(), shown.height()};
}

void DifferenceMarks::Set(const std::vector<VNKDifference>& differences, DKDoc* other, DKDoc* open) {
  // The selection is an index into the old list. Clear() may pass null documents, since without
  // differences neither is touched.
  Select(-1);
  DKDoc* const docs[2] = {other, open};
  for (int side = 0; side < 2; ++side) {
    marks_[side].clear();
    for (std::size_t i = 0; i < differences.size(); ++i) {
      // Counts the places of one difference on through all its pages: two on page 4 and one on
      // page 5 get 0, 1 and 2.
      int number = 0;
      for (const auto& [page, place] : differences[i].sides[side].places)
        marks_[side][page].push_back(
            {GetShownPlace(docs[side], page, place), static_cast<int>(i), number++, differences[i].kind});
    }
  }
}

// Letters show through, on light and on dark ground. A box takes the middle of its line's height, so that lines stay
// apart.
void DifferenceMarks::Paint(QPainter& painter, const PageCanvas& canvas, int side, int page) const {
  constexpr int kOpacity = 70, kSelectedOpacity = 110;
  constexpr double kMiddle = 0.8;
  const auto marks = marks_[side].find(page);
  if (marks == marks_[side].end()) return;
  const QRect window = canvas.viewport()->rect();
  for (const Mark& mark : marks->second) {
    QRectF place = canvas.PageRectToClient(page, mark.place);
    // The margin of 4 pixels keeps marks whose foot or frame reaches into the window although
    // their place lies just outside.
    if (!place.adjusted(-4, -4, 4, 4).intersects(window)) continue;
    const auto [difference, number] = selected_;
    const bool selected = mark.difference == difference && (number < 0 || mark.number == number);
    const QColor line(200, 0, 0), fill(255, 0, 0, selected ? kSelectedOpacity : kOpacity);
    const double width = selected ? 2 : 1;
    if (mark.place.width() <= 0 || mark.place.height() <= 0) {  // nothing here: a caret, with a foot to be found by
      painter.fillRect(QRectF(place.left() - width / 2, place.top(), width, place.height()), line);
      painter.fillRect(QRectF(place.left() - 3, place.bottom() - 1, 6, 2), line);
    } else if (mark.kind == VNKDifference::Moved) {
      painter.setPen(QPen(line, width, Qt::DashLine));
      painter.drawRect(place.adjusted(-1, -1, 0, 0));
    } else if (mark.kind == VNKDifference::Look) {
      painter.fillRect(QRectF(place.left(), place.bottom(), place.width(), width + 1), line);
    } else {
      const double off = mark.kind == VNKDifference::Appearance ? 0 : place.height() * (1 - kMiddle) / 2;
      painter.fillRect(place.adjusted(0, off, 0, -off), fill);
      if (!selected) continue;
      painter.setPen(QPen(line, 1));
      painter.drawRect(place.adjusted(-1, -1, 0, 0));
    }
  }
}
