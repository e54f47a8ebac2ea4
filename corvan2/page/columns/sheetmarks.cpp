#include "corvan2/page/columns/sheetmarks.h"

#include <algorithm>

#include "corvan2/page/basics/rules.h"

namespace {

constexpr double kLongest = 0.25;  // of the sheet
constexpr double kShortest = 5;    // points
constexpr double kNear = 3;        // points
constexpr double kBeside = 5;      // points between a mark and what is written on it

bool isMark(double from, double to, double first, double last) {
  return to - from > kShortest && to - from < kLongest * (last - first) && (from < first + kNear || to > last - kNear);
}

// Numbers of the lines and arrows that begin at all four edges, and of what is written on them.
std::vector<std::size_t> findMarks(std::span<const VNKBlockItem> items, const Rect& sheet) {
  std::vector<Rect> lying, upright;
  bool left = false, right = false, top = false, bottom = false;
  for (const VNKBlockItem& item : items) {
    const Rect& box = item.box;
    if (item.line != -1 || std::min(box.width(), box.height()) > kVNKRuleThin) continue;
    if (isMark(box.left, box.right, sheet.left, sheet.right)) {
      lying.push_back(box);
      (box.left < sheet.left + kNear ? left : right) = true;
    } else if (isMark(box.bottom, box.top, sheet.bottom, sheet.top)) {
      upright.push_back(box);
      (box.bottom < sheet.bottom + kNear ? bottom : top) = true;
    }
  }
  // A title may have a line from one edge, and the next one from the other.
  if (!(left && right && top && bottom)) return {};
  const auto isOn = [](const Rect& box, const Rect& mark) {
    Rect reach = mark;
    rectGrow(reach, kBeside, kBeside);
    return rectOverlap(box, reach);
  };
  std::vector<std::size_t> found;
  for (std::size_t i = 0; i < items.size(); ++i) {
    const Rect& box = items[i].box;
    const auto isAlong = [&](const Rect& mark) {
      return isOn(box, mark) && box.left > mark.left - kNear && box.right < mark.right + kNear;
    };
    const auto isBeside = [&](const Rect& mark) {
      return isOn(box, mark) && box.bottom > mark.bottom - kNear && box.top < mark.top + kNear;
    };
    if (std::ranges::any_of(lying, isAlong) || std::ranges::any_of(upright, isBeside)) found.push_back(i);
  }
  return found;
}

}  // namespace

std::vector<std::size_t> vnkFindSheetMarks(std::span<const VNKBlockItem> items, const Rect& sheet) {
  const std::vector<std::size_t> marks = findMarks(items, sheet);
  std::vector<std::size_t> found;
  for (std::size_t i = 0; i < items.size(); ++i) {
    const bool outside = !rectOverlapX(items[i].box, sheet) || !rectOverlapY(items[i].box, sheet);
    if (outside || std::ranges::binary_search(marks, i)) found.push_back(i);
  }
  return found;
}
