// A page as its author's program laid it out: one tree of cards, stacks and rows.
//
// Each thing goes into the smallest box that holds it. In a box, white bands part a stack and white strips part a row.
// White may run through by chance, such as between two lists beside each other: programs draw a page in the order of
// their own tree, so a group is a node only when its texts are drawn one behind the other.
#pragma once

#include <climits>
#include <cstdint>
#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "corvan2/page/tree/ruledtables.h"
#include "dkd/visual/dkvisual.h"

struct DKPage;

enum class VNKNodeKind : std::uint8_t {
  Text,   ///< on one baseline
  Drawn,  ///< a rule, a picture, a ground without anything on it
  Card,   ///< a ground, a border or a picture that holds another node
  Stack,  ///< nodes below each other
  Row,    ///< nodes beside each other
  Heap,   ///< nobody knows
};

/// All in page space.
struct VNKNode {
  VNKNodeKind kind;
  Rect box;                                    ///< of lines of text as high as their letters reach
  int first = INT_MAX, last = -1;              ///< when its texts are drawn; the last one is -1 without any
  double base = 0, size = 0;                   ///< of a text
  std::vector<DKVisual*> visuals;              ///< of a text, or what is drawn: all grounds and borders of a card
  std::vector<std::unique_ptr<VNKNode>> kids;  ///< from top to bottom, or from left to right
  VNKNode* up = nullptr;
  std::unique_ptr<VNKRuledTable> table;  ///< a card may be one

  bool HasText() const { return last >= 0; }
  std::size_t PlaceInUp() const;
};

/// Calls `visit` for a node and all below it.
template <class Node, class Visit>
void vnkNodeForEach(Node& node, const Visit& visit) {
  visit(node);
  for (const auto& kid : node.kids) vnkNodeForEach(*kid, visit);
}

struct VNKPageTree {
  std::unique_ptr<VNKNode> root;  ///< a card that is the paper; no kids on an empty page
  std::unordered_map<const DKVisual*, VNKNode*> nodes;
  VNKNode* Find(const DKVisual* visual) const {
    const auto found = nodes.find(visual);
    return found == nodes.end() ? nullptr : found->second;
  }
  /// Whether this is a sheet of paper. White tells other things on labels and tickets.
  bool IsSheet() const;
};

/// `without`: what has its place on the paper, whatever the text does.
VNKPageTree vnkPageMakeTree(DKPage* page, const std::unordered_set<const DKVisual*>& without = {});
