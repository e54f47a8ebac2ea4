#include "corvan2/page/tree/elementparts.h"

#include <algorithm>
#include <utility>

namespace {

using Node = std::unique_ptr<VNKNode>;
using Nodes = std::vector<Node>;

constexpr double kOver = 1.5;  // points that things may lie apart and still touch

struct Part {
  const DKDict* element = nullptr;  ///< nullptr for something drawn that touches none
  Nodes nodes;
  Rect box;
};

// The smallest element around all texts, with those around it.
std::vector<const DKDict*> findCommon(const Nodes& nodes) {
  std::vector<const DKDict*> common;
  for (const Node& node : nodes) vnkElementsMeet(common, node->elements);
  return common;
}

// How much two boxes share, when they touch.
double sharedArea(const Rect& a, const Rect& b) {
  const double wide = std::min(a.right, b.right) - std::max(a.left, b.left) + 2 * kOver;
  const double high = std::min(a.top, b.top) - std::max(a.bottom, b.bottom) + 2 * kOver;
  return wide > 0 && high > 0 ? wide * high : 0;
}

// What is drawn has no element: it belongs to the texts that it touches.
void addDrawn(std::vector<Part>& parts, Nodes drawn) {
  std::vector<Rect> boxes;
  for (const Part& part : parts) boxes.push_back(part.box);
  for (Node& node : drawn) {
    const auto shared = [&node](const Rect& box) { return sharedArea(box, node->box); };
    const auto most = std::ranges::max_element(boxes, {}, shared);
    const bool touches = shared(*most) > 0;
    Part& part = touches ? parts[static_cast<std::size_t>(most - boxes.begin())]
                         : parts.emplace_back(Part{nullptr, {}, node->box});
    part.box = rectUnion(part.box, node->box);
    part.nodes.push_back(std::move(node));
  }
}

std::vector<Part> findParts(Nodes& nodes, std::size_t depth) {
  std::vector<Part> parts;
  Nodes drawn;
  for (Node& node : nodes) {
    if (node->elements.empty()) {
      drawn.push_back(std::move(node));
      continue;
    }
    const DKDict* element = node->elements[depth];
    auto part = std::ranges::find(parts, element, &Part::element);
    if (part == parts.end()) part = parts.insert(part, Part{element, {}, node->box});
    part->box = rectUnion(part->box, node->box);
    part->nodes.push_back(std::move(node));
  }
  addDrawn(parts, std::move(drawn));
  return parts;
}

std::vector<std::vector<Part>> findRows(std::vector<Part> parts) {
  constexpr double kBeside = 0.35;  // of the lower one
  std::ranges::stable_sort(parts, std::greater<>(), [](const Part& part) { return part.box.top; });
  std::vector<std::vector<Part>> rows;
  Rect row;
  for (Part& part : parts) {
    const double over = std::min(row.top, part.box.top) - std::max(row.bottom, part.box.bottom);
    if (rows.empty() || over <= kBeside * std::min(row.height(), part.box.height())) {
      rows.emplace_back();
      row = part.box;
    }
    row = rectUnion(row, part.box);
    rows.back().push_back(std::move(part));
  }
  return rows;
}

// Else something stands beside two others that are below each other.
bool standBeside(std::vector<Part>& row) {
  std::ranges::stable_sort(row, {}, [](const Part& part) { return part.box.left; });
  for (std::size_t i = 1; i < row.size(); ++i)
    if (row[i].box.left < row[i - 1].box.right - kOver) return false;
  return true;
}

// Boxes without a meaning are no elements, such as the two halves of a head: what is level in them is drawn in turns
// with what is below it, and no row.
bool takeTurns(const std::vector<std::vector<Part>>& rows) {
  std::vector<std::pair<int, int>> drawn;
  for (const std::vector<Part>& row : rows) {
    std::pair<int, int> span = {INT_MAX, -1};
    for (const Part& part : row)
      for (const Node& node : part.nodes) span = {std::min(span.first, node->first), std::max(span.second, node->last)};
    if (span.second >= 0) drawn.push_back(span);
  }
  std::ranges::sort(drawn);
  return std::ranges::adjacent_find(drawn, [](const auto& one, const auto& next) { return next.first < one.second; }) !=
         drawn.end();
}

}  // namespace

std::vector<std::vector<Nodes>> vnkNodesPartByElements(Nodes& nodes) {
  const std::size_t depth = findCommon(nodes).size();
  const auto isPart = [depth](const Node& node) { return node->elements.empty() || node->elements.size() > depth; };
  if (depth == 0 || !std::ranges::all_of(nodes, isPart)) return {};
  std::vector<std::vector<Part>> rows = findRows(findParts(nodes, depth));
  const bool tell =
      std::ranges::all_of(rows, standBeside) && (rows.size() > 1 || rows.front().size() > 1) && !takeTurns(rows);
  nodes.clear();
  std::vector<std::vector<Nodes>> groups;
  for (std::vector<Part>& row : rows) {
    if (tell) groups.emplace_back();
    for (Part& part : row)
      if (tell)
        groups.back().push_back(std::move(part.nodes));
      else
        std::ranges::move(part.nodes, std::back_inserter(nodes));
  }
  return groups;
}
