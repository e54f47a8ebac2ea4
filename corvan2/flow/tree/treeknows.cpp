#include "corvan2/flow/tree/treeknows.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/tree/treelists.h"

// Whether a row is one of several that are alike: then all of it moves with the lines of its texts.
static bool isInList(const VNKNode& row) {
  constexpr std::size_t kLeast = 4;
  return row.up && row.up->kind == VNKNodeKind::Stack && vnkRowGetList(row).rows.size() >= kLeast;
}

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
  constexpr double kLow = 0.12;  // of the paper; there a table may go on to the next page, with its head again
  const VNKNode *within = &text, *paper = &text;
  while (paper->up) paper = paper->up;
  for (const VNKNode* up = text.up; up; up = up->up)
    if (up->table && up->box.bottom > paper->box.bottom + kLow * paper->box.height())
      within = up;  // its lines tell what belongs to a row
  for (const VNKNode *node = within, *up = within->up; up; node = up, up = up->up) {
    if (up->kind == VNKNodeKind::Heap || up->table) return true;
    if (up->kind != VNKNodeKind::Row) continue;
    const auto beside =
        std::ranges::count_if(up->kids, [&](const auto& kid) { return kid.get() != node && !isApart(*kid); });
    if (std::ranges::count_if(up->kids, isUpright) > 1) return true;
    if (beside > (isSign(*node) ? 1 : 0) && !isInList(*up)) return true;  // a sign belongs to the only text beside it
  }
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

// Whether a text stands beside a picture in the middle of a card with much white. That may have a height of its own.
static bool isInMiddle(const VNKNode& text) {
  constexpr double kWide = 30, kEven = 3;  // points
  const VNKNode* card = text.up;
  while (card->up && card->kind != VNKNodeKind::Card) card = card->up;
  if (!card->up || card->kids.front()->kind != VNKNodeKind::Row) return false;
  const Rect& content = card->kids.front()->box;
  const double above = card->box.top - content.top, below = content.bottom - card->box.bottom;
  return above > kWide && std::fabs(above - below) < kEven;
}

bool vnkTreeKnowsText(const VNKPageTree& tree, const VNKNode& text) {
  return tree.IsSheet() && !isInRow(text) && !hasWideWhiteBelow(text) && !isInMiddle(text);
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
