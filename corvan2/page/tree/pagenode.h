// What the tree of a page is made of.
#pragma once

#include <climits>
#include <cstdint>
#include <memory>
#include <vector>

#include "corvan2/page/tree/ruledtables.h"
#include "dkd/document/dktag.h"
#include "dkd/visual/dkvisual.h"

constexpr double kVNKLettersUp = 0.8, kVNKLettersDown = 0.22;  ///< ems that letters reach from their baseline
/// How high the letters of a line reach.
inline Rect vnkNodeBoxOfLine(double base, double size, double left, double right) {
  return {base + kVNKLettersUp * size, left, base - kVNKLettersDown * size, right};
}

constexpr double kVNKNodeThin = 4;  ///< points; lines that are drawn are no thicker
/// Whether something drawn is a line from side to side.
inline bool vnkIsLevelLine(const Rect& box) {
  return box.height() < kVNKNodeThin && box.width() > 2 * box.height();
}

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
  DKTagTable tagged = {};                      ///< of a text: the cell that the tags of a browser's print tell
  std::vector<const DKDict*> elements;         ///< those of a browser's page around all its texts, the outermost first
  std::vector<DKVisual*> visuals;              ///< with lines under its words, or all borders of a card
  std::vector<DKVisual*> blanks;               ///< of a text: they are texts of their own, and go along with it
  std::vector<std::unique_ptr<VNKNode>> kids;  ///< from top to bottom, or from left to right
  VNKNode* up = nullptr;
  std::unique_ptr<VNKRuledTable> table;  ///< a card may be one

  bool HasText() const { return last >= 0; }
  std::size_t PlaceInUp() const;
};

/// Keeps those that are around others, too. Texts without any tell nothing, such as the one for a missing picture.
void vnkElementsMeet(std::vector<const DKDict*>& elements, const std::vector<const DKDict*>& others);

/// Calls `visit` for a node and all below it.
template <class Node, class Visit>
void vnkNodeForEach(Node& node, const Visit& visit) {
  visit(node);
  for (const auto& kid : node.kids) vnkNodeForEach(*kid, visit);
}
