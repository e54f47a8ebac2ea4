#include "corvan2/flow/columns/wholecards.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "corvan2/flow/columns/cardfeet.h"
#include "corvan2/flow/state/flowsheet.h"
#include "corvan2/page/basics/alike.h"

void vnkFlowKeepCardsWhole(const VNKFlowSheet& sheet, const VNKFlowColumn& column, const VNKRooms& rooms,
                           const Rect& text, std::unordered_map<const VNKFlowItem*, double>& moves) {
  constexpr double kLeast = 12;                        // points that a card is high
  constexpr double kSideBar = 80;                      // and wide, at the side of a text
  const auto isAlone = [&](const VNKPageRoom& room) {  // the text doesn't stand on it
    return room.column == &column && room.kind <= VNKRoomKind::Picture && room.box.height() > kLeast &&
           std::ranges::all_of(room.pieces, [&](const VNKFlowItem* piece) {
             return moves.contains(piece) && !rooms.EndsWithPage(*piece);
           });
  };
  // Its first line stands in a row with one below or above the text.
  const auto isInRow = [&](const VNKPageRoom& card) {
    const VNKFlowItem* first = nullptr;
    for (const VNKFlowItem& item : column.items)
      if (item.text && rectInside(item.box, card.box) && (!first || item.base > first->base)) first = &item;
    return !first || std::ranges::any_of(column.items, [&](const VNKFlowItem& item) {
      return item.text && rectOverlapX(item.box, text) && vnkIsInRow(item.base, first->base, first->size);
    });
  };
  // Cards below each other at the side of the text are a column of their own, but for small ones, which have the number
  // or the date of an entry.
  const auto isInSideBar = [&](const VNKPageRoom& card) {
    return card.box.width() > kSideBar && !rectOverlapX(card.box, text) &&
           std::ranges::any_of(sheet.rooms,
                               [&](const VNKPageRoom& above) {
                                 return isAlone(above) && above.box.bottom > card.box.top &&
                                        above.box.top > text.bottom && vnkIsNear(above.box.left, card.box.left) &&
                                        vnkIsNear(above.box.right, card.box.right) &&
                                        moves.at(above.pieces.front()) == 0;
                               }) &&
           !isInRow(card);
  };
  // Buttons at the foot of cards go with these.
  const auto standsOnAnother = [&sheet](const VNKPageRoom& button, const VNKPageRoom& own) {
    return std::ranges::any_of(sheet.rooms, [&](const VNKPageRoom& card) {
      return &card != &button && rectInside(button.box, card.box) && !rectInside(own.box, card.box);
    });
  };
  // A photo goes where the words beside or below it go.
  const auto hasText = [](const VNKPageRoom& room) { return room.end < HUGE_VAL; };
  std::vector<const VNKPageRoom*> cards;
  for (const VNKPageRoom& room : sheet.rooms)
    if (isAlone(room)) cards.push_back(&room);
  // What is on one of them may be a card again, and goes along with that.
  std::ranges::stable_sort(cards, std::ranges::greater(), [](const VNKPageRoom* room) { return rectArea(room->box); });
  std::vector<Rect> known;
  for (const VNKPageRoom* card : cards) {
    const auto holds = [card](const Rect& other) { return rectHasPoint(other, rectCentre(card->box)); };
    if (std::ranges::any_of(known, holds)) continue;
    std::vector<const VNKPageRoom*> row{card};
    for (const VNKPageRoom* other : vnkFlowFindCardsBeside(sheet, card->box))
      if (isAlone(*other) && hasText(*other) && !standsOnAnother(*other, *card)) row.push_back(other);
    double by = 0;
    for (const VNKPageRoom* each : row)
      if (const double own = isInSideBar(*each) ? 0 : moves.at(each->pieces.front()); std::fabs(own) > std::fabs(by))
        by = own;
    for (const VNKPageRoom* each : row) {
      known.push_back(each->box);
      for (auto& [item, move] : moves)
        if (rectHasPoint(each->box, rectCentre(item->box))) move = by;
    }
  }
}
