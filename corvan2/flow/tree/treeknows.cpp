#include "corvan2/flow/tree/treeknows.h"

#include <algorithm>

#include "corvan2/page/tree/treelists.h"

// Others beside a text, or beside what it stands in, may be rows with it, or texts of their own.
static bool isBesideOthers(const VNKNode& node) {
  for (const VNKNode* up = node.up; up; up = up->up)
    if (up->kind == VNKNodeKind::Row || up->kind == VNKNodeKind::Heap) return true;
  return false;
}

// Such as between an address and the letter: new lines may take it, or move what is below.
static bool hasWideWhiteBelow(const VNKNode& text) {
  constexpr double kWide = 60;  // points
  if (text.up->kind != VNKNodeKind::Stack) return false;
  const auto& kids = text.up->kids;
  for (std::size_t i = text.PlaceInUp() + 1; i < kids.size(); ++i)
    if (kids[i - 1]->box.bottom - kids[i]->box.top > kWide) return true;
  return false;
}

bool vnkTreeKnowsText(const VNKPageTree& tree, const VNKNode& text) {
  return tree.IsSheet() && !isBesideOthers(text) && !hasWideWhiteBelow(text);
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

// Cards and columns beside a list may belong to its rows.
bool vnkTreeKnowsRow(const VNKNode& row) {
  for (const VNKNode* up = row.up; up->up; up = up->up)
    if (up->kind == VNKNodeKind::Card) return false;
  return !isBesideOthers(row) && isEven(row);
}
