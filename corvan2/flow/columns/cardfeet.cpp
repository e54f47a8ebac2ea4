/*
 * Compares boxes to find the cards next to a given one, and changes their items and columns when
 * that one grows. The three searches leave the sheet as it is: one gathers cards of equal height,
 * one handles rows whose cards end at different heights, and one looks for a drawn item that
 * recurs at the feet of equal cards. The last function takes such a foot and a distance, lengthens
 * or lowers the items, and adjusts the columns. Heights count upwards, so a lower foot is a
 * smaller number.
 */
#include "corvan2/flow/columns/cardfeet.h"

#include <algorithm>
#include <cmath>

#include "corvan2/flow/state/flowsheet.h"

namespace {

constexpr double kNear = 1;     // points
constexpr double kWide = 3;     // likewise: lines at the side of a text are no cards
constexpr double kShadow = 12;  // that a shadow reaches beyond its card

bool isAsHigh(const Rect& a, const Rect& b) {
  return std::fabs(a.top - b.top) < kNear && std::fabs(a.bottom - b.bottom) < kNear;
}

// Soft shadows of two cards may reach into each other.
bool areBeside(const Rect& a, const Rect& b) {
  constexpr double kMost = 0.25;  // of the narrower one
  // Negative when there is a gap between them, which passes too. Cards 200 and 120 wide may share
  // less than 24 points, two of 60 less than 15. A box shares its full width with itself, so a
  // card is never beside itself.
  const double shared = std::min(a.right, b.right) - std::max(a.left, b.left);
  return shared < std::min(2 * kShadow, kMost * std::min(a.width(), b.width()));
}

// Or the card itself, or a line along its side.
bool isShadowOf(const VNKFlowItem& item, const Rect& card) {
  if (!item.text && item.box.width() < 2 * kWide && isAsHigh(item.box, card) && rectInside(item.box, card)) return true;
  return !item.text && rectInsideTol(card, item.box, kNear) && item.box.width() < card.width() + 2 * kShadow &&
         item.box.height() < card.height() + 2 * kShadow;
}

}  // namespace

// The pointers lead into `sheet.rooms` and hold only as long as that vector isn't changed.
std::vector<const VNKPageRoom*> vnkFlowFindCardsBeside(const VNKFlowSheet& sheet, const Rect& card) {
  std::vector<const VNKPageRoom*> cards;
  for (const VNKPageRoom& room : sheet.rooms)
    if (room.column && room.kind <= VNKRoomKind::Picture && isAsHigh(room.box, card) && areBeside(room.box, card) &&
        room.box.width() >= kWide &&
        std::ranges::all_of(cards, [&room](const auto* other) { return areBeside(other->box, room.box); }))
      cards.push_back(&room);
  return cards;
}

std::optional<double> vnkFlowFindLowestBeside(const VNKFlowSheet& sheet, const VNKFlowColumn& column,
                                              const Rect& card) {
  constexpr double kLeast = 36;  // points that cards are high; labels in a row are lower
  std::vector<Rect> row{card};
  double other = HUGE_VAL;
  for (const VNKPageRoom& room : sheet.rooms) {
    if (room.column != &column || room.kind != VNKRoomKind::Ground || room.end == HUGE_VAL ||
        room.box.height() < kLeast || std::fabs(room.box.top - card.top) > kNear || !areBeside(room.box, card))
      continue;
    row.push_back(room.box);
    // Cards as high as this one stay in the row but set no foot, so a row of equal cards gives
    // none.
    if (!isAsHigh(room.box, card)) other = std::min(other, room.box.bottom);  // those grow along
  }
  if (other == HUGE_VAL || card.height() < kLeast) return {};
  const auto byFoot = [](const Rect& box) { return box.bottom; };
  const double lowest = std::ranges::min(row, {}, byFoot).bottom, highest = std::ranges::max(row, {}, byFoot).bottom;
  for (const VNKFlowItem& item : column.items) {
    const Point middle = rectCentre(item.box);
    const auto isOn = [&](const Rect& box) { return rectHasPoint(box, middle) || isShadowOf(item, box); };
    // With feet at 300, 340 and 360, an item centred at 320 under the card that ends at 340 rules
    // the row out, while one within the card that ends at 300 does not.
    if (middle.y > lowest && middle.y < highest && item.box.top < card.top && std::ranges::none_of(row, isOn))
      return {};
  }
  return other;
}

std::optional<double> vnkFlowFindCardFoot(const VNKFlowSheet& sheet, const VNKFlowColumn& column, const Rect& card,
                                          double below) {
  const VNKFlowItem* foot = nullptr;
  const auto isBorder = [&card](const VNKFlowItem& item) {
    return std::fabs(item.box.bottom - card.bottom) < kNear && std::fabs(item.box.width() - card.width()) < kNear;
  };
  // The lines between the items of a list, and their ticks, may stand at one height in all cards.
  const auto isOfList = [&](const VNKFlowItem& item) {
    // An item overlaps itself in height, so it never counts as its own twin.
    return std::ranges::any_of(column.items, [&](const VNKFlowItem& other) {
      return !other.text && rectInside(other.box, card) && std::fabs(other.box.left - item.box.left) < kNear &&
             std::fabs(other.box.right - item.box.right) < kNear &&
             std::fabs(other.box.height() - item.box.height()) < kNear && !rectOverlapY(other.box, item.box);
    });
  };
  // Of those left, the one with the highest top wins, as all from there down belongs to the foot.
  for (const VNKFlowItem& item : column.items)
    if (!item.text && rectInside(item.box, card) && item.box.top < below && !isBorder(item) && !isOfList(item) &&
        (!foot || item.box.top > foot->box.top))
      foot = &item;
  if (!foot) return {};
  const auto hasFoot = [&](const VNKPageRoom* other) {
    return std::ranges::any_of(sheet.columns, [&](const VNKFlowColumn& each) {
      return std::ranges::any_of(each.items, [&](const VNKFlowItem& item) {
        return !item.text && rectInside(item.box, other->box) && isAsHigh(item.box, foot->box);
      });
    });
  };
  // Without cards beside it this holds as well, and the card's own foot is enough.
  if (!std::ranges::all_of(vnkFlowFindCardsBeside(sheet, card), hasFoot)) return {};
  return foot->box.top;
}

void vnkFlowGrowCardsBeside(VNKFlowSheet& sheet, const Rect& card, double foot, double by,
                            const std::function<bool(const VNKFlowItem&)>& known) {
  const std::vector<const VNKPageRoom*> cards = vnkFlowFindCardsBeside(sheet, card);
  for (VNKFlowColumn& column : sheet.columns) {
    // A card and its shadow may both set this, yet the column goes down only once.
    bool ends = false;  // with one of them
    for (VNKFlowItem& item : column.items)
      for (const VNKPageRoom* other : cards) {
        if (isShadowOf(item, other->box)) {
          // Skipped before `ends` is set, so a known item doesn't lower the column either.
          if (known(item)) continue;
          item.longer.Add(foot + kNear, by);
          ends |= item.box.bottom < column.lowest + kShadow;
        } else if (rectInside(item.box, other->box) && item.box.top < foot + kNear) {
          item.down += by;
          // Adding and taking back the same distances can leave a tiny rest; below 0.01 points it
          // counts as not moved.
          if (std::fabs(item.down) < kNear / 100) item.down = 0;
        }
      }
    if (ends) column.bottom -= by, column.floor -= by;
  }
}
