/*
 * Finds the white gutters between columns of form fields, and tells whether a gap in a line of
 * text stands above one. The constructor pairs each field with its right neighbour and gathers the
 * gaps that lie at the same place in several rows; Part only compares with these.
 */
#include "corvan2/page/lines/fieldcolumns.h"

#include <algorithm>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"

// The nearest field to the right in the same row.
static const Rect* findNext(const std::vector<Rect>& fields, const Rect& field) {
  constexpr double kFarthest = 24;  // points
  const Rect* next = nullptr;
  for (const Rect& other : fields)
    if (other.left > field.right && other.left < field.right + kFarthest && vnkIsSamePlace(other.top, field.top) &&
        vnkIsSamePlace(other.bottom, field.bottom) && (!next || other.left < next->left))
      next = &other;
  return next;
}

VNKFieldColumns::VNKFieldColumns(const VNKPage& page) {
  constexpr std::size_t kFewest = 3, kMost = 2000;  // rows; fields
  // Each field is compared with all others, so the work grows with the square of their number.
  // Above this limit there are no gutters, and Part is false throughout.
  if (page.fields.size() > kMost) return;
  struct Gutter {
    Rect place;
    std::size_t rows;
  };
  std::vector<Gutter> found;
  for (const Rect& field : page.fields) {
    const Rect* next = findNext(page.fields, field);
    if (!next) continue;
    const Rect white{field.top, field.right, field.bottom, next->left};
    const auto same = std::ranges::find_if(found, [&white](const Gutter& each) {
      return vnkIsSamePlace(each.place.left, white.left) && vnkIsSamePlace(each.place.right, white.right);
    });
    // Rows of the same gutter are merged into one place, whose top is that of the highest row;
    // Part measures from there.
    if (same == found.end())
      found.push_back({white, 1});
    else
      same->place = rectAddRect(same->place, white), ++same->rows;
  }
  for (const Gutter& each : found)
    if (each.rows >= kFewest) gutters_.push_back(each.place);
}

// At size 10, with a gutter from 104 to 110 whose top is 500, white from 100 to 115 parts a line
// if its baseline is above 500 and below 560: it is wider than 10 and spans the middle, 107.
bool VNKFieldColumns::Part(double base, double size, double left, double right) const {
  constexpr double kLeast = 1, kFarthest = 6;  // ems of white, which no blank has; from a head to the first row
  return right - left > kLeast * size && std::ranges::any_of(gutters_, [&](const Rect& gutter) {
           const double middle = (gutter.left + gutter.right) / 2;
           return base > gutter.top && base < gutter.top + kFarthest * size && left < middle && right > middle;
         });
}
