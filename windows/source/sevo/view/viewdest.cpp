/*
 * Turns what the window shows into a destination in page space, undoing the matrix that shows the
 * page; without a page, or when that matrix has no inverse, the result carries the page number
 * alone.
 */
#include "sevo/view/viewdest.h"

#include <algorithm>
#include <cmath>

#include "sevo/view/view.h"
#include "utils/pagerect.h"

DKDest GetDestOfView(const CTalvekSevoView& view, DKDest::Fit fit) {
  DKDest dest;
  dest.page = view.GetCurrentPage();
  const DKPage* page = view.GetCurrentDKPage();
  DKMatrix toPage;
  if (!page || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return dest;
  dest.fit = fit;
  if (fit == DKDest::Rectangle) {
    dest.view = dkRectTransform(toRect(view.GetSeenPart(dest.page)), toPage);
  } else if (fit == DKDest::Position) {
    constexpr double kSteps = 1000;  // no more digits than anybody sees
    const QPointF corner = view.column().ToPage(dest.page, view.GetScrollPosition());
    // Beside or above the page the corner is pulled back to its edge: 10 points above it, y is -10
    // and becomes 0.
    const Point place = dkPointTransform({std::clamp(corner.x(), 0.0, dkPageGetShownWidth(page)),
                                          std::clamp(corner.y(), 0.0, dkPageGetShownHeight(page))},
                                         toPage);
    dest.hasLeft = dest.hasTop = true;
    dest.left = std::round(place.x * kSteps) / kSteps;
    dest.top = std::round(place.y * kSteps) / kSteps;
    dest.zoom = std::round(view.GetZoomScale() * kSteps) / kSteps;
  }
  return dest;
}
