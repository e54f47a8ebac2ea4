#include "corvan2/flow/tree/treeknows.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/tree/treelists.h"

// Whether a text stands on one line with others. These may be rows with it, or texts of their own: nobody knows.
// Columns of several lines are none, and bullets belong to their items.
static bool isInRow(const VNKNode& text) {
  constexpr double kSign = 2;  // ems
  const auto isSign = [](const VNKNode& node) {
    return node.kind == VNKNodeKind::Text && node.box.width() < kSign * node.size;
  };
  const auto isApart = [&isSign](const VNKNode& node) {
    return !node.HasText() || node.kind == VNKNodeKind::Stack || node.kind == VNKNodeKind::Card || isSign(node);
  };
  // Such lines part the cells of a table that isn't known as one.
  const auto isUpright = [](const auto& kid) {
    return kid->kind == VNKNodeKind::Drawn && kid->box.width() < 3 && kid->box.height() > 6;
  };
  for (const VNKNode *node = &text, *up = text.up; up; node = up, up = up->up) {
    if (up->kind == VNKNodeKind::Heap || up->table) return true;
    if (up->kind != VNKNodeKind::Row) continue;
    const auto beside =
        std::ranges::count_if(up->kids, [&](const auto& kid) { return kid.get() != node && !isApart(*kid); });
    // A sign belongs to the only text beside it.
    if (beside > (isSign(*node) ? 1 : 0) || std::ranges::count_if(up->kids, isUpright) > 1) return true;
  }
  return false;
}

// Whether a row has a text in all columns of its list, and these stand on one line. Of two it isn't known where the
// name ends and its value begins: there may be a table with more columns above.
static bool isEven(const VNKNode& row) {
  constexpr double kLevel = 0.5;  // points
  const std::vector<VNKTreeColumn> columns = vnkRowGetList(row).columns;
  const auto baseOf = [](const VNKTreeColumn& column) { return column.cells.front().base; };
  const auto [least, most] = std::ranges::minmax_element(columns, {}, baseOf);
  return columns.size() != 2 && (columns.empty() || baseOf(*most) - baseOf(*least) < kLevel);
}

// Whether a card is one path with lines of its own, such as those between two lists: the tree sees only its box.
static bool hasLinesWithin(const VNKNode& card) {
  return std::ranges::any_of(card.visuals, [](const DKVisual* each) {
    if (each->kind != DKVisualKind::Path) return false;
    const auto* drawn = static_cast<const DKPathObject*>(each);
    const auto begins = std::count(drawn->path.ops, drawn->path.ops + drawn->path.opCount, DKPath::Move);
    return drawn->stroke && !drawn->fill && begins > 1;
  });
}

bool vnkTreeKnowsRow(const VNKNode& row) {
  for (const VNKNode* up = row.up; up->up; up = up->up)
    if (hasLinesWithin(*up)) return false;
  return !isInRow(row) && isEven(row);
}
