/*
 * Keeps two outlines of how far down things reach, one as it was and one as it is now, in narrow
 * parts across the paper, and moves a node by the difference between the two above it. Push goes
 * down a page, and what it places is added to both outlines, so that things further below follow.
 * The reach of the first page has to be added before Push, and the pages have to come in their
 * order.
 */
#include "corvan2/flow/tree/strippush.h"

#include <algorithm>

// Whether its nodes are texts of their own, and no cells of a table.
static bool hasColumns(const VNKNode& row) {
  const auto isColumn = [](const auto& kid) {
    return kid->kind == VNKNodeKind::Stack || kid->kind == VNKNodeKind::Card;
  };
  return row.kind == VNKNodeKind::Row && std::ranges::count_if(row.kids, isColumn) > 1;
}

std::size_t VNKStripPush::placeOf(double x) const {
  const double part = (x - paper_.left) / paper_.width() * static_cast<double>(before_.size());
  return static_cast<std::size_t>(std::clamp(part, 0.0, static_cast<double>(before_.size() - 1)));
}

void VNKStripPush::add(Sky& sky, double left, double right, double to) const {
  for (std::size_t i = placeOf(left); i <= placeOf(right); ++i) sky[i] = std::max(sky[i], to);
}

double VNKStripPush::findFoot(const Sky& sky, double left, double right) const {
  const double inset = std::min(4.0, (right - left) / 2);  // columns may touch each other
  const std::size_t first = placeOf(left + inset), last = placeOf(right - inset);
  return *std::max_element(sky.begin() + static_cast<std::ptrdiff_t>(first),
                           sky.begin() + static_cast<std::ptrdiff_t>(last) + 1);
}

double VNKStripPush::findDown(const Rect& box) const {
  const double before = findFoot(before_, box.left, box.right);
  if (before > 0) return findFoot(now_, box.left, box.right) - before;
  // Where nothing stood above, it follows the lowest thing of the whole width.
  return *std::ranges::max_element(now_) - *std::ranges::max_element(before_);
}

void VNKStripPush::push(const VNKNode& node, const Rect& across, const std::unordered_set<const VNKNode*>& cut) {
  if (node.kind == VNKNodeKind::Card && (!node.up || cut.contains(&node))) {
    push(*node.kids.front(), node.up ? node.box : across, cut);
    // The foot comes last, as it follows what was just placed on the card.
    feet_[&node] = findDown(node.box);
    return;
  }
  if (node.kind == VNKNodeKind::Stack && (node.up->kind != VNKNodeKind::Stack)) {
    for (const auto& kid : node.kids) push(*kid, across, cut);
    return;
  }
  // Columns that begin here begin together.
  if (hasColumns(node) && (node.up->kind != VNKNodeKind::Stack || node.PlaceInUp() == 0)) {
    for (const auto& kid : node.kids) push(*kid, kid->box, cut);
    return;
  }
  // Found before its own reach is added, or it would follow itself. Where things reached 500 and
  // now reach 530, a node that ended at 560 goes down 30 and adds 560 and 590.
  const double down = findDown(across);
  vnkNodeForEach(node, [&](const VNKNode& each) { down_[&each] = down; });
  const double to = head_ - node.box.bottom;
  add(before_, across.left, across.right, to);
  add(now_, across.left, across.right, to + down);
}

void VNKStripPush::Push(const VNKNode& page, double begin, const std::unordered_set<const VNKNode*>& cut) {
  if (page.kids.empty()) return;
  head_ = begin;
  push(page, page.kids.front()->box, cut);
}
