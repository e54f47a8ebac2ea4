// Shows on the pages of both versions what has changed: half transparent boxes, a dashed frame around what has moved, a
// line under what looks otherwise, and a small mark where words of the other version are missing.
#pragma once

#include <QRectF>
#include <map>
#include <vector>

#include "corvan2/doc/compare/vnkcompare.h"

class PageCanvas;
class QPainter;
struct DKDoc;

class DifferenceMarks {
 public:
  /// Of the other document and the open one.
  void Set(const std::vector<VNKDifference>& differences, DKDoc* other, DKDoc* open);
  void Clear() { Set({}, nullptr, nullptr); }
  /// Stands out from the others, as a whole or only one of its places; -1: none.
  void Select(int difference, int place = -1) { selected_ = {difference, place}; }

  /// `side` is 0 for the other document and 1 for the open one.
  void Paint(QPainter& painter, const PageCanvas& canvas, int side, int page) const;

 private:
  struct Mark {
    QRectF place;            ///< in points of the page as it is shown
    int difference, number;  ///< which of its places
    VNKDifference::Kind kind;
  };
  std::map<int, std::vector<Mark>> marks_[2];  ///< by page
  std::pair<int, int> selected_{-1, -1};
};

/// A place in page space, in points of the page as it is shown.
QRectF GetShownPlace(DKDoc* doc, int page, const Rect& place);
