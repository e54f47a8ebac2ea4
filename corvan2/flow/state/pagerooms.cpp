#include "corvan2/flow/state/pagerooms.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <span>
#include <tuple>
#include <unordered_set>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkvisual.h"

namespace {

constexpr double kBorder = 6.5;  // points that a line around a card is thick at most, as its clip shows it

// Colours that run into each other, drawn over a plain ground or alone.
bool isShaded(const DKGroup* group) {
  bool any = false;
  for (const DKVisual* each = group->first; each; each = dkVisGetNextInTree(each, group)) {
    if (each->kind != DKVisualKind::Group && each->kind != DKVisualKind::Shading) return false;
    any |= each->kind == DKVisualKind::Shading;
  }
  return any;
}

// A ground and its border, cut to round corners together. Browsers draw dashed ones so.
bool isBordered(const DKGroup* group) {
  constexpr double kEdge = 4;  // points
  bool any = false;
  for (const DKVisual* each = group->first; each; each = dkVisGetNextInTree(each, group)) {
    if (each->kind == DKVisualKind::Group || each->kind == DKVisualKind::Mark) continue;
    if (each->kind != DKVisualKind::Path || !rectInsideTol(group->bbox, each->bbox, kEdge)) return false;
    any = true;
  }
  return any;
}

// Texts stand on it, whatever its shape is.
bool isPicture(const DKVisual* drawn) {
  return drawn->kind != DKVisualKind::Path || static_cast<const DKPathObject*>(drawn)->fill;
}

// Four lines around a card, which browsers draw for a dashed border. The cells of a table touch each other.
void joinFrames(const VNKFlowColumn& column, std::vector<const VNKFlowItem*>& grounds,
                std::vector<VNKPageRoom>& rooms) {
  constexpr double kLeast = 36;  // points that a card is high and wide
  const auto isAcross = [](const VNKFlowItem* item) {
    return item->box.height() < kBorder && item->box.width() > kLeast;
  };
  std::vector<const VNKFlowItem*> joined;
  for (const VNKFlowItem* head : grounds) {
    if (!isAcross(head)) continue;
    std::vector<const VNKFlowItem*> sides;
    for (const VNKFlowItem* side : grounds)
      if (side->box.width() < kBorder && side->box.height() > kLeast && vnkIsNear(side->box.top, head->box.top) &&
          (vnkIsNear(side->box.left, head->box.left) || vnkIsNear(side->box.right, head->box.right)))
        sides.push_back(side);
    if (sides.size() != 2 || !vnkIsNear(sides[0]->box.bottom, sides[1]->box.bottom)) continue;
    const Rect frame = rectUnion(sides[0]->box, sides[1]->box);
    const auto isFoot = [&](const VNKFlowItem* item) {
      return isAcross(item) && vnkIsNear(item->box.bottom, frame.bottom) && vnkIsNear(item->box.left, frame.left) &&
             vnkIsNear(item->box.right, frame.right);
    };
    const auto foot = std::ranges::find_if(grounds, isFoot);
    const auto touches = [&frame](const VNKFlowItem* item) {
      return rectOverlap(item->box, frame) && !rectInsideTol(item->box, frame, -kBorder);
    };
    if (foot == grounds.end() || std::ranges::count_if(grounds, touches) > 4) continue;
    rooms.push_back({VNKRoomKind::Ground, &column, frame, {head, sides[0], sides[1], *foot}});
    rooms.back().framed = true;
    joined.insert(joined.end(), rooms.back().pieces.begin(), rooms.back().pieces.end());
  }
  std::erase_if(grounds, [&joined](const VNKFlowItem* item) { return std::ranges::count(joined, item) > 0; });
}

// What people see as one ground or border, from top to bottom: programs also draw them in strips, or line by line.
void addGrounds(const VNKFlowColumn& column, std::vector<VNKPageRoom>& rooms) {
  std::vector<const VNKFlowItem*> grounds;
  for (const VNKFlowItem& item : column.items) {
    if (item.text || item.objects.size() != 1) continue;
    if (vnkFlowIsGround(item))
      grounds.push_back(&item);
    else if (isPicture(item.objects[0]))
      rooms.push_back({VNKRoomKind::Picture, &column, item.box, {&item}, vnkVisualIsSoft(item.objects[0])});
  }
  joinFrames(column, grounds, rooms);
  std::ranges::stable_sort(grounds, {}, [](const VNKFlowItem* item) {
    return std::tuple(std::lround(item->box.left), std::lround(item->box.right), -item->box.top);
  });
  const VNKFlowItem* above = nullptr;
  for (const VNKFlowItem* item : grounds) {
    if (!above || !vnkGetShade(above->objects[0], above->box, item->objects[0], item->box))
      rooms.push_back({VNKRoomKind::Ground, &column, item->box, {}, vnkVisualIsSoft(item->objects[0])});
    rooms.back().pieces.push_back(item);
    rooms.back().box = rectUnion(rooms.back().box, item->box);
    above = item;
  }
}

// The column with the text that a box around most of a page ends with. It has white around it, and more of that below:
// what goes around a whole page belongs to the paper.
VNKFlowColumn* findColumnIn(const Rect& box, VNKFlowSheet& sheet) {
  constexpr double kLarge = 0.5,
                   kNearlyAll = 0.8;             // of the height of the paper; of its width, that the column takes up
  constexpr double kEdge = 5, kLeastBelow = 20;  // points
  const Rect& paper = sheet.paper;
  const double above = paper.top - box.top, below = box.bottom - paper.bottom;
  if (sheet.ends || box.height() < kLarge * paper.height() || below <= above + kLeastBelow ||
      std::min({above, box.left - paper.left, paper.right - box.right}) <= kEdge)
    return nullptr;
  const auto column = std::ranges::find_if(sheet.columns, [&box](const VNKFlowColumn& each) {
    return each.running && each.box.width() > kNearlyAll * box.width() && rectOverlap(each.box, box);
  });
  return column == sheet.columns.end() ? nullptr : &*column;
}

// Lines between the rows of a list are as long as each other, and join nothing.
bool isBetweenRows(const VNKFlowItem* line, const VNKPageRoom& drawing) {
  constexpr std::ptrdiff_t kFewest = 3;
  return line->box.height() < kBorder && std::ranges::count_if(drawing.pieces, [line](const VNKFlowItem* other) {
                                           return other->box.height() < kBorder &&
                                                  vnkIsSamePlace(other->box.left, line->box.left) &&
                                                  vnkIsSamePlace(other->box.right, line->box.right);
                                         }) >= kFewest;
}

// Boxes beside each other, as high as each other, with several lines of more than one size, as prices have: those of a
// diagram say one thing, and lines run from one to the next.
bool standInRow(const VNKPageRoom& drawing, const std::vector<const VNKFlowItem*>& texts) {
  constexpr double kHigh = 60;  // points
  constexpr std::size_t kLines = 4;
  const auto findLines = [&texts](const Rect& card) {
    std::vector<double> sizes;
    for (const VNKFlowItem* text : texts)
      if (rectInside(text->box, card)) sizes.push_back(text->size);
    return sizes;
  };
  const auto isCard = [&](const VNKFlowItem* card) {
    if (card->box.height() < kHigh || !vnkFlowIsGround(*card)) return false;
    const std::vector<double> sizes = findLines(card->box);
    return sizes.size() >= kLines && !vnkIsSameSize(std::ranges::min(sizes), std::ranges::max(sizes));
  };
  std::vector<const VNKFlowItem*> cards;
  std::ranges::copy_if(drawing.pieces, std::back_inserter(cards), isCard);
  const auto isBeside = [&cards](const VNKFlowItem* card) {
    return std::ranges::any_of(cards, [card](const VNKFlowItem* other) {
      return vnkIsNear(card->box.top, other->box.top) && vnkIsNear(card->box.bottom, other->box.bottom) &&
             !rectOverlapX(card->box, other->box);
    });
  };
  const auto isOnCard = [&cards](const VNKFlowItem* piece) {
    return std::ranges::any_of(cards, [piece](const VNKFlowItem* card) {
      return rectHasPointTol(card->box, rectCentre(piece->box), kBorder);
    });
  };
  return !cards.empty() && std::ranges::all_of(cards, isBeside) && std::ranges::all_of(drawing.pieces, isOnCard);
}

// Paragraphs run in cards, or several texts stand on one ground and nothing else is drawn but rows beside it.
bool areCards(const VNKPageRoom& drawing, const VNKFlowSheet& sheet) {
  constexpr double kWide = 12, kEdge = 4;  // ems, for labels break sooner; points
  constexpr std::size_t kTexts = 3;
  std::vector<const VNKFlowItem*> texts;
  for (const VNKFlowColumn& column : sheet.columns)
    for (const VNKFlowItem& item : column.items)
      if (item.text && item.kind == VNKBlockKind::Picture && rectOverlapY(item.box, drawing.box))
        texts.push_back(&item);
  const auto runsOn = [](const VNKFlowItem* item) { return !item->ends && item->box.width() > kWide * item->size; };
  const auto isWhole = [&box = drawing.box](const VNKFlowItem* item) {
    return vnkVisualIsGround(item->objects.front()) &&
           (std::fabs(item->box.width() - box.width()) < kEdge || std::fabs(item->box.height() - box.height()) < kEdge);
  };
  return std::ranges::any_of(texts, runsOn) || standInRow(drawing, texts) ||
         (texts.size() >= kTexts && std::ranges::all_of(drawing.pieces, [&](const VNKFlowItem* item) {
            return isWhole(item) || isBetweenRows(item, drawing);
          }));
}

void addDrawings(const VNKFlowSheet& sheet, std::vector<VNKPageRoom>& rooms) {
  std::map<std::uint32_t, VNKPageRoom> drawings;
  for (const VNKFlowColumn& column : sheet.columns)
    for (const VNKFlowItem& item : column.items) {
      if (item.drawing == UINT32_MAX) continue;
      VNKPageRoom& drawing =
          drawings.try_emplace(item.drawing, VNKPageRoom{VNKRoomKind::Drawing, &column, {}, {}}).first->second;
      drawing.drawing = item.drawing;
      drawing.box = rectAddRect(drawing.box, item.box);
      drawing.pieces.push_back(&item);
    }
  for (auto& [number, drawing] : drawings) {
    if (areCards(drawing, sheet)) drawing.kind = VNKRoomKind::Cards;
    rooms.push_back(std::move(drawing));
  }
}

}  // namespace

bool vnkVisualIsSoft(const DKVisual* visual) {
  return visual->gstate && visual->gstate->softMask;
}

bool vnkFlowIsGround(const VNKFlowItem& item) {
  if (item.text || item.objects.size() != 1) return false;
  const bool side = std::min(item.box.width(), item.box.height()) < kBorder;  // a clip may show no more of a border
  return (side && item.objects[0]->kind == DKVisualKind::Path) || vnkVisualIsGround(item.objects[0]);
}

void vnkFlowAddLargeRooms(const DKMatrix& upright, VNKFlowSheet& sheet) {
  constexpr double kLeast = 12;  // points that a room is high
  std::unordered_set<const DKVisual*> known;
  for (const VNKFlowColumn& column : sheet.columns)
    for (const VNKFlowItem& item : column.items) known.insert(item.objects.begin(), item.objects.end());
  for (const VNKDrawn& drawn : vnkPageFindDrawn(sheet.page, kLeast)) {
    const DKVisual* each = drawn.visual;
    while (each && !known.contains(each)) each = each->parent;
    const bool ruled = vnkVisualIsRuled(drawn.visual);
    if (each || !(ruled || isPicture(drawn.visual))) continue;
    const Rect box = dkRectTransform(drawn.box, upright);
    if (VNKFlowColumn* column = ruled ? findColumnIn(box, sheet) : nullptr) {
      VNKFlowItem& item = column->items.emplace_back();
      item.objects = {drawn.visual};
      item.box = box;
      item.ReadOn(sheet.page);
    } else {
      sheet.rooms.push_back({VNKRoomKind::Picture, nullptr, box, {}, vnkVisualIsSoft(drawn.visual)});
    }
  }
}

void vnkFlowListRooms(VNKFlowSheet& sheet) {
  std::vector<VNKPageRoom>& rooms = sheet.rooms;
  for (const VNKFlowColumn& column : sheet.columns) addGrounds(column, rooms);
  for (VNKPageRoom& room : rooms) {
    const VNKFlowColumn* columns = room.column ? room.column : sheet.columns.data();
    for (const VNKFlowColumn& column : std::span(columns, room.column ? 1 : sheet.columns.size()))
      for (const VNKFlowItem& item : column.items)
        if (item.text && rectInside(item.box, room.box)) room.end = std::min(room.end, item.box.bottom);
  }
  addDrawings(sheet, rooms);
}

const VNKPageRoom* vnkFlowFindDrawing(const VNKFlowSheet& sheet, const DKVisual* label) {
  const auto number = sheet.labels.find(label);
  const auto drawing = number == sheet.labels.end()
                           ? sheet.rooms.end()
                           : std::ranges::find(sheet.rooms, number->second, &VNKPageRoom::drawing);
  return drawing == sheet.rooms.end() ? nullptr : &*drawing;
}

bool vnkVisualIsRuled(const DKVisual* visual) {
  constexpr double kUpright = 2;  // points; scanned forms are crooked
  constexpr double kCorner = 20;
  constexpr int kFewestSides = 2;
  int curves = 0, sides = 0;
  constexpr std::uint32_t kRectangle = 5;
  if (visual->kind != DKVisualKind::Path) return false;
  const DKPath& path = static_cast<const DKPathObject*>(visual)->path;
  if (path.opCount <= kRectangle) return true;
  for (std::uint32_t op = 0, point = 0; op < path.opCount; ++op) {
    if (path.ops[op] == DKPath::Close) continue;
    if (path.ops[op] == DKPath::Curve) {
      const Point from = path.points[point - 1], to = path.points[point + 2];
      if (std::max(std::fabs(to.x - from.x), std::fabs(to.y - from.y)) > kCorner) return false;
      ++curves;
      point += 3;
      continue;
    }
    const Point to = path.points[point++];
    if (path.ops[op] == DKPath::Move) continue;
    const Point from = path.points[point - 2];
    if (std::fabs(to.x - from.x) > kUpright && std::fabs(to.y - from.y) > kUpright) return false;
    sides += std::hypot(to.x - from.x, to.y - from.y) > kUpright;
  }
  return curves == 0 || sides >= kFewestSides;  // a badge has none
}

bool vnkVisualIsGround(const DKVisual* visual) {
  if (visual->kind != DKVisualKind::Group) return vnkVisualIsRuled(visual);
  const auto* group = static_cast<const DKGroup*>(visual);
  return isShaded(group) || isBordered(group);
}
