/*
 * Joins thin rectangles that touch into nets, takes each net as a table or as a single frame or
 * drops it, and then gathers frames that lie close together into further tables. Heights grow
 * upwards, so a top is the larger number. The rules are sorted from the top down before they are
 * paired, and a table must keep them in that order, since FindLevels reads them so. FindCell works
 * in any order.
 */
#include "corvan2/page/tree/ruledtables.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <utility>

namespace {

constexpr double kTouch = 1.5, kApart = 4;  // points between pieces of one line, and at least between two lines

// A square piece counts as upright.
bool isLevel(const Rect& rule) {
  return rule.width() > rule.height();
}

// Measures from the last place counted, not from the last value seen: 0, 3 and 6 give two places,
// 0 and 6.
std::size_t countPlaces(std::vector<double> at) {
  std::ranges::sort(at);
  std::size_t count = 0;
  double last = -HUGE_VAL;
  for (const double each : at)
    if (each > last + kApart) ++count, last = each;
  return count;
}

// Whether lines at a height run from side to side.
bool runThrough(const VNKRuledTable& table, double height) {
  constexpr double kMost = 0.8;
  std::vector<std::pair<double, double>> pieces;
  for (const Rect& rule : table.rules)
    if (isLevel(rule) && std::fabs(rectCentre(rule).y - height) < kApart) pieces.emplace_back(rule.left, rule.right);
  std::ranges::sort(pieces);
  double covered = 0, end = -HUGE_VAL;
  for (const auto& [left, right] : pieces) {
    // Sorted by their left ends, pieces that overlap count once: 0 to 50 and 40 to 100 cover 50 +
    // 50 = 100.
    covered += std::max(0.0, right - std::max(left, end));
    end = std::max(end, right);
  }
  return covered > kMost * table.box.width();
}

// At least two rows and two columns, or three columns of rows without lines between them.
bool isTable(const VNKRuledTable& table) {
  constexpr std::size_t kLeast = 3;
  std::vector<double> heights, sides;
  for (const Rect& rule : table.rules)
    isLevel(rule) ? heights.push_back(rectCentre(rule).y) : sides.push_back(rectCentre(rule).x);
  // The outer lines count too, so three uprights make two columns. Three levels with three
  // uprights pass; two levels need four uprights, as 2 + 3 is not above 5.
  const std::size_t levels = countPlaces(std::move(heights)), uprights = countPlaces(std::move(sides));
  return levels >= kLeast - 1 && uprights >= kLeast && levels + uprights > 2 * kLeast - 1 &&
         runThrough(table, table.box.top) && runThrough(table, table.box.bottom);
}

// Whether lines run around it and nowhere else. At the end of a page it may be open.
bool isFrame(const VNKRuledTable& net) {
  constexpr double kLeast = 8;  // points; less has no text in it
  const Rect& box = net.box;
  if (box.width() < kLeast || box.height() < kLeast) return false;
  bool left = false, right = false, level = false;
  for (const Rect& rule : net.rules) {
    const bool isLeft = rule.left - box.left < kTouch;
    const bool isRight = box.right - rule.right < kTouch;
    // A level line must reach the top or the bottom of the box, and an upright one its left or
    // right side. One line inside is enough to refuse the net.
    if (isLevel(rule) ? rule.top < box.top - kTouch && rule.bottom > box.bottom + kTouch : !isLeft && !isRight)
      return false;
    level |= isLevel(rule);
    left |= !isLevel(rule) && isLeft;
    right |= !isLevel(rule) && isRight;
  }
  // Both sides are needed but only one level line, so a frame without its top or its foot still
  // passes.
  return left && right && level;
}

// A frame inside another one is no neighbour, or a box would be joined with what it holds.
bool areNeighbours(const Rect& a, const Rect& b) {
  Rect around = a;
  rectGrow(around, kApart, kApart);
  return rectOverlap(around, b) && !rectInsideTol(a, b, kTouch) && !rectInsideTol(b, a, kTouch);
}

// White of zero or less is passed over, and the result is never above kApart: gaps of 2.5 and 3
// give 2.5.
double findLeastApart(const std::vector<VNKRuledTable>& cells) {
  double apart = kApart;
  for (const VNKRuledTable& cell : cells)
    for (const VNKRuledTable& below : cells)
      if (const double white = cell.box.bottom - below.box.top; white > 0 && rectOverlapX(cell.box, below.box))
        apart = std::min(apart, white);
  return apart;
}

// Some programs draw a frame around each cell, a little apart from the next ones.
void joinFrames(std::vector<VNKRuledTable> frames, VNKRuledBoxes& boxes) {
  constexpr std::size_t kLeast = 4;
  constexpr double kFull = 0.7;  // of the table
  while (!frames.empty()) {
    std::vector<VNKRuledTable> cells{std::move(frames.back())};
    frames.pop_back();
    // The list grows while it is walked, so neighbours of neighbours come in as well.
    for (std::size_t i = 0; i < cells.size(); ++i) {
      // A copy, because adding to the cells may move them in memory.
      const Rect box = cells[i].box;
      const auto near =
          std::ranges::partition(frames, [&box](const VNKRuledTable& frame) { return !areNeighbours(frame.box, box); });
      std::ranges::move(near, std::back_inserter(cells));
      frames.erase(near.begin(), near.end());
    }
    VNKRuledTable table{cells.front().box, {}};
    std::vector<double> tops, lefts;
    double full = 0;
    for (const VNKRuledTable& cell : cells) {
      table.box = rectUnion(table.box, cell.box);
      std::ranges::copy(cell.rules, std::back_inserter(table.rules));
      tops.push_back(cell.box.top);
      lefts.push_back(cell.box.left);
      full += rectArea(cell.box);
    }
    // Four cells of 50 by 20 with gaps of 2 fill 4000 of 102 by 42, about 93 percent, and pass. A
    // frame that stands alone ends here too and stays a frame.
    if (cells.size() < kLeast || countPlaces(std::move(tops)) < 2 || countPlaces(std::move(lefts)) < 2 ||
        full < kFull * rectArea(table.box)) {
      for (const VNKRuledTable& cell : cells) boxes.frames.push_back(cell.box);
      continue;
    }
    // The rules came cell by cell; FindLevels needs them from the top down again.
    std::ranges::sort(table.rules, std::greater<>(), &Rect::top);
    table.apart = findLeastApart(cells);
    boxes.tables.push_back(std::move(table));
  }
}

}  // namespace

Rect VNKRuledTable::FindCell(const Rect& text) const {
  const Point middle = rectCentre(text);
  // Starts from the whole table and shrinks to the nearest lines that pass the middle of the text.
  // With levels at 100, 80 and 60, a middle at 72 gives 80 and 60. A side without such a line
  // keeps the edge of the table.
  Rect cell = box;
  for (const Rect& rule : rules) {
    const Point at = rectCentre(rule);
    if (isLevel(rule)) {
      if (middle.x < rule.left - kTouch || middle.x > rule.right + kTouch) continue;
      if (at.y > middle.y) cell.top = std::min(cell.top, at.y);
      if (at.y < middle.y) cell.bottom = std::max(cell.bottom, at.y);
    } else if (middle.y > rule.bottom - kTouch && middle.y < rule.top + kTouch) {
      if (at.x < middle.x) cell.left = std::max(cell.left, at.x);
      if (at.x > middle.x) cell.right = std::min(cell.right, at.x);
    }
  }
  return cell;
}

// Levels within kApart of the last one taken are left out, so a double line at 100 and 98 gives
// only 100.
std::vector<double> VNKRuledTable::FindLevels() const {
  std::vector<double> levels;
  for (const Rect& rule : rules)  // from top to bottom
    if (const double at = rectCentre(rule).y;
        isLevel(rule) && (levels.empty() || levels.back() - at > kApart) && runThrough(*this, at))
      levels.push_back(at);
  return levels;
}

VNKRuledBoxes vnkRulesFindBoxes(std::vector<Rect> rules) {
  constexpr std::size_t kMost = 8000;  // a map
  // Pairing can take time with the square of the count, so beyond this nothing is found.
  if (rules.size() > kMost) return {};
  std::ranges::sort(rules, std::greater<>(), &Rect::top);
  std::vector<std::size_t> net(rules.size());
  std::iota(net.begin(), net.end(), 0);
  // Follows the links to the rule that stands for the whole net, and shortens the path on the way.
  const auto find = [&net](std::size_t i) {
    while (net[i] != i) i = net[i] = net[net[i]];
    return i;
  };
  // Thanks to the sorting, the inner loop can stop at the first rule too low to touch this one:
  // all after it start no higher.
  for (std::size_t i = 0; i < rules.size(); ++i)
    for (std::size_t j = i + 1; j < rules.size() && rules[j].top > rules[i].bottom - kTouch; ++j)
      if (rules[i].left < rules[j].right + kTouch && rules[j].left < rules[i].right + kTouch) net[find(j)] = find(i);
  // One place for each rule, but only those that stand for a net are filled; the others stay empty
  // and are skipped below.
  std::vector<VNKRuledTable> nets(rules.size()), frames;
  VNKRuledBoxes boxes;
  for (std::size_t i = 0; i < rules.size(); ++i) {
    VNKRuledTable& table = nets[find(i)];
    // The first rule sets the box by itself, so the default box has no part in the union.
    table.box = table.rules.empty() ? rules[i] : rectUnion(table.box, rules[i]);
    table.rules.push_back(rules[i]);
  }
  for (VNKRuledTable& net : nets) {
    if (net.rules.empty()) continue;
    if (isTable(net))
      boxes.tables.push_back(std::move(net));
    else if (isFrame(net))
      frames.push_back(std::move(net));
  }
  joinFrames(std::move(frames), boxes);
  return boxes;
}
