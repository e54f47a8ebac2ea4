// A page as its author's program laid it out.
#include <cstdio>

#include "corvan2/page/tree/pagetree.h"
#include "dkd/visual/dktextchars.h"
#include "tests/driver/commands.h"

namespace {

// Prints a node and then its kids, one line each, indented by two spaces a level.
void print(const VNKNode& node, int depth) {
  // Indexed by the number of the node's kind, so the order must follow that enumeration, and a new
  // kind needs its word here.
  constexpr const char* kKinds[] = {"text", "drawn", "card", "stack", "row", "heap"};
  std::string text;
  for (const DKVisual* each : node.visuals)
    if (each->kind == DKVisualKind::Text)
      dkTextForEachChar(static_cast<const DKText*>(each), [&](const DKPlacedChar& c) {
        text += istrtoUTF8(static_cast<const DKText*>(each)->font->Unicode(c.code, c.length));
      });
  const Rect& box = node.box;
  // The star takes the width from 2 * depth and pads an empty string to it: depth 3 gives six
  // spaces.
  std::printf("%*s%s %.0f %.0f %.0f %.0f", 2 * depth, "", kKinds[static_cast<int>(node.kind)], box.left, box.top,
              box.right, box.bottom);
  if (node.HasText()) std::printf(" #%d-%d", node.first, node.last);
  // The count of visuals stands in for the text where a node has none to show.
  if (text.empty() && !node.visuals.empty()) std::printf(" (%zu drawn)", node.visuals.size());
  std::printf(" %s\n", oneLine(text).c_str());
  for (const auto& kid : node.kids) print(*kid, depth + 1);
}

int tree(DKDoc* doc, const Options&, const Words& words) {
  return forEachPage(doc, words, 1, [](DKPage* page, int) {
    // The tree is a temporary that lives to the end of this statement, long enough for the whole
    // recursion. A reference to its root must not be kept beyond it.
    print(*vnkPageMakeTree(page).root, 0);
    return 0;
  });
}

const DriverCommand kTree(
    "tree FILE [FIRST [LAST]]\n"
    "         cards, stacks and rows: left, top, right, bottom, and when its texts are drawn",
    1, 3, tree);

}  // namespace
