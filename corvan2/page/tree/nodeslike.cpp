#include "corvan2/page/tree/nodeslike.h"

#include <algorithm>
#include <cmath>

std::vector<const VNKNode*> vnkNodeGetTexts(const VNKNode& node) {
  std::vector<const VNKNode*> texts;
  vnkNodeForEach(node, [&texts](const VNKNode& each) {
    if (each.kind == VNKNodeKind::Text) texts.push_back(&each);
  });
  return texts;
}

bool vnkNodeIsLike(const VNKNode& node, const VNKNode& other) {
  constexpr double kNear = 3, kSameSize = 0.06;  // points; ems
  if (!node.HasText() || !other.HasText() || node.kind != other.kind) return false;
  const VNKNode &first = *vnkNodeGetTexts(node).front(), &its = *vnkNodeGetTexts(other).front();
  const auto near = [](double a, double b) { return std::fabs(a - b) < kNear; };
  return std::fabs(first.size - its.size) < kSameSize * first.size &&
         (near(node.box.left, other.box.left) || near(node.box.right, other.box.right) ||
          near(node.box.left + node.box.right, other.box.left + other.box.right));
}

const VNKNode* vnkNodeFindLike(const VNKNode& node, bool below) {
  if (!node.up || node.up->kind != VNKNodeKind::Stack) return nullptr;
  const auto& kids = node.up->kids;
  for (std::size_t i = node.PlaceInUp(); below ? ++i < kids.size() : i-- > 0;)
    if (kids[i]->HasText()) return vnkNodeIsLike(node, *kids[i]) ? kids[i].get() : nullptr;
  return nullptr;
}

std::optional<double> vnkNodeGetPitch(const VNKNode& node) {
  const VNKNode* row = &node;
  while (row->up && row->up->kind != VNKNodeKind::Stack && row->up->up) row = row->up;
  const auto baseOf = [](const VNKNode& each) { return vnkNodeGetTexts(each).front()->base; };
  std::optional<double> pitch;
  if (const VNKNode* next = vnkNodeFindLike(*row, true)) pitch = baseOf(*row) - baseOf(*next);
  if (const VNKNode* last = vnkNodeFindLike(*row, false)) {
    const double above = baseOf(*last) - baseOf(*row) - last->box.height() + row->box.height();
    if (!pitch || above < *pitch) pitch = above;
  }
  return pitch;
}
