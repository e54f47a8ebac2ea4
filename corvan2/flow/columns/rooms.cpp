// Where text of the edited frame ends tells how much white its rooms have; all of that is measured where things stood
// at first, so that they come back when the text does.
#include "corvan2/flow/columns/rooms.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <tuple>
#include <utility>

#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/state/pagerooms.h"
#include "corvan2/page/basics/alike.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlstory.h"
#include "dkd/visual/dkvisual.h"

namespace {

constexpr double kBorder = 6.5;   // points that a line around a card is thick at most, as its clip shows it
constexpr double kInside = 4.5;   // points that what a card holds is off its edges at least
constexpr double kShadow = 8;     // points that shadows reach beyond their boxes at most
constexpr double kTouches = 1;    // points between grounds that lie beside each other
constexpr double kLeast = 12;     // points that a room is high
constexpr double kCard = 36;      // points that cards are high; labels beside each other may be as wide by chance
constexpr double kSoftEdge = 10;  // points of a soft shadow around what has it

Rect placeOf(const VNKFlowItem& item) {
  Rect box = item.box;
  box.top -= item.down;
  box.bottom -= item.down + item.longer.all();
  return box;
}

// Soft ones reach far around their ground.
bool isSoftShadow(const Rect& box, const Rect& ground) {
  constexpr double kSoft = 60;  // points that it is wider
  return rectInside(ground, box) && box.width() > ground.width() + kTouches && box.width() < ground.width() + kSoft &&
         box.height() < ground.height() + kSoft;
}

// Where the lines of a frame begin and end at most, now and as wide as they were at first: a title that was written
// anew and is short as yet still stands on its ground, and not beside it.
std::pair<double, double> findReach(const DKTLStory& story, std::uint32_t galley) {
  std::pair reach{HUGE_VAL, -HUGE_VAL};
  for (const DKTLLine& line : story.lines)
    if (line.galley == galley) reach = {std::min(reach.first, line.x), std::max(reach.second, line.x + line.width)};
  double widest = 0;
  for (const VNKFlowMark& line : vnkFlowGetFirst(*story.flow, galley)) widest = std::max(widest, line.width);
  const Rect& frame = story.galleys[galley].box;
  return {std::min(reach.first, std::max(reach.second - widest, frame.left)),
          std::max(reach.second, std::min(reach.first + widest, frame.right))};
}

}  // namespace

VNKRooms::VNKRooms(const DKTLStory& story, const VNKFlowSheet& sheet, const VNKFlowColumn& column,
                   const VNKGrowth& growth, const VNKGoesAlong& along, double grown)
    : story_(story),
      state_(*story.flow),
      sheet_(sheet),
      column_(column),
      growth_(growth),
      along_(along),
      galley_(story.galleys[growth.galley]),
      text_{-HUGE_VAL, galley_.box.left, HUGE_VAL, galley_.box.right} {
  for (const VNKFlowMark& line : vnkFlowGetFirst(state_, growth.galley)) {
    text_.top = std::max(text_.top, line.y + kFlowUp * line.size);
    text_.bottom = std::min(text_.bottom, line.y - kFlowDown * line.size);
  }
  findOthers();
  findAround(grown);
  findOwnDrawing();
  findFoot(grown);
}

double VNKRooms::MoveOf(const VNKFlowItem& item) const {
  std::size_t room = 0;
  while (room < around_.size() && !rectHasPoint(around_[room].box, rectCentre(item.box))) ++room;
  return moves_[room];
}

const double* VNKRooms::MoveOfFoot(const VNKFlowItem& border) const {
  const auto found = borders_.find(&border);
  return found == borders_.end() ? nullptr : &found->second;
}

// Any ground or border that holds text is a room, however that was drawn.
void VNKRooms::findOthers() {
  Rect edited{growth_.edited + 1, growth_.left, growth_.edited, growth_.left + 1};  // the beginning of its line
  for (const VNKFlowMark& line : growth_.before)
    if (std::fabs(line.y - growth_.edited) < 1) edited.top = line.y + kFlowUp * line.size;
  head_ = std::max(growth_.from, edited.top);
  for (const VNKPageRoom& room : sheet_.rooms) {
    if (room.kind > VNKRoomKind::Picture) continue;
    Rect box = room.pieces.empty() ? room.box : rectUnion(placeOf(*room.pieces.front()), placeOf(*room.pieces.back()));
    // Of a white card only its shadow is drawn, which reaches into others.
    if (room.soft && std::min(box.width(), box.height()) > 4 * kSoftEdge) rectGrow(box, -kSoftEdge, -kSoftEdge);
    if (box.width() > column_.box.width() || box.height() < kLeast) continue;
    if (!rectInside(edited, box)) {
      if (room.end < HUGE_VAL) others_.push_back(box);
    } else if (!state_.cells && box.width() < own_.width()) {
      own_ = box;
      card_ = room.box;
    }
  }
}

bool VNKRooms::Keep(const VNKFlowItem& item) const {
  if (item.box.top < foot_) return true;
  if (borders_.contains(&item)) return false;
  const Rect place = placeOf(item);
  const Rect* room = nullptr;  // that it stands in, or is
  for (const Rect& ground : others_)
    if (isSoftShadow(place, ground) ||
        (rectHasPoint(ground, rectCentre(place)) && rectArea(ground) > rectArea(room ? *room : place) - kTouches))
      room = &ground;
  if (room && room->top > head_) return true;
  const Rect& moving = room ? *room : place;
  return drawing_.contains(&item) ||
         (moving.top > own_.bottom && (moving.left > own_.right - kTouches || moving.right < own_.left + kTouches));
}

// The ground under the text, a box around it, and upright lines beside it.
bool VNKRooms::isAround(const Rect& drawn, double top, double bottom) const {
  if (top < growth_.edited + 2 || bottom > growth_.edited - 1) return false;
  // What covers a few words of one line, such as a redaction, is no ground.
  const bool words = top - bottom < 1.6 * state_.leading && drawn.width() < 0.5 * galley_.box.width();
  const bool covers = !words && drawn.left < growth_.left + state_.size && drawn.right > growth_.left + 2 * state_.size;
  if (covers) return true;
  // An upright line, but none off the text's own ground, and no sign before one of its lines.
  constexpr double kSign = 1.3;  // ems
  return drawn.width() < kBorder && drawn.height() > kSign * state_.size && drawn.right > own_.left - kShadow &&
         drawn.left < own_.right + kShadow;
}

void VNKRooms::findAround(double grown) {
  struct Found {
    Rect box;
    std::vector<const VNKFlowItem*> pieces;
    VNKRoom room;
  };
  std::vector<Found> found;
  const auto endsAbove = [this](const VNKFlowItem* piece) {
    return piece->box.bottom - piece->down - piece->longer.all() > growth_.edited;
  };
  for (const VNKPageRoom& room : sheet_.rooms) {
    if (room.kind != VNKRoomKind::Ground || room.column != &column_) continue;
    const VNKFlowItem &head = *room.pieces.front(), &foot = *room.pieces.back();
    const double bottom = foot.box.bottom - foot.down - foot.longer.all();
    if (isAround(room.box, head.box.top - head.down, bottom)) found.push_back({room.box, room.pieces, {}});
  }
  for (Found& each : found) {
    // Strips above the edited line stay.
    while (each.pieces.size() > 1 && endsAbove(each.pieces[0])) each.pieces.erase(each.pieces.begin());
    for (const VNKFlowItem* piece : each.pieces) borders_.emplace(piece, 0);
  }
  for (Found& each : found) each.room = measure(each.box);
  std::ranges::stable_sort(found, {}, [](const Found& each) { return rectArea(each.room.box); });
  double before = grown - growth_.by, now = grown;
  moves_.push_back(growth_.by);
  const auto add = [&](const VNKRoom& room) {
    around_.push_back(room);
    before = room.Follow(before);
    now = room.Follow(now);
    moves_.push_back(now - before);
  };
  if (const std::optional<VNKRoom> white = findWhite()) add(*white);
  for (const auto& [ground, pieces, room] : found) {
    const bool edges = room.box.width() > kBorder;  // an upright line that ends on none is beside the text only
    // A ground may be drawn several times, and a box has two sides.
    const bool known = !around_.empty() && std::fabs(around_.back().box.bottom - room.box.bottom) < kBorder;
    if (edges && ground.height() > kBorder && !state_.cells && !known) add(room);
    for (const VNKFlowItem* piece : pieces) borders_[piece] = moves_.back();
  }
}

// Boxes of posters, slides and labels are as high as their place is, and have white below their text. Of that as much
// stays as there is above the text, and a line at least. What stands beside the text needs its room, too.
VNKRoom VNKRooms::measure(const Rect& border) const {
  constexpr double kWide = 2;      // lines; less white is meant to be there
  constexpr double kMiddle = 2.5;  // times
  VNKRoom room{border};
  double top = -HUGE_VAL, left = HUGE_VAL, goes = HUGE_VAL, stays = HUGE_VAL;
  for (const VNKFlowMark& line : state_.first) {
    if (story_.galleys[line.galley].page != galley_.page || line.y > room.box.top || line.y < room.box.bottom) continue;
    top = std::max(top, line.y + kFlowUp * line.size);
    double& end = line.galley == growth_.galley || line.y < growth_.from ? goes : stays;
    end = std::min(end, line.y - kFlowDown * line.size);
  }
  for (const VNKFlowItem& item : column_.items) {
    if (item.box.top > room.box.top - kInside || item.box.bottom < room.box.bottom + kInside ||
        !rectHasPoint(room.box, rectCentre(item.box)))
      continue;
    top = std::max(top, item.box.top);
    left = std::min(left, item.box.left);
    double& end = borders_.contains(&item) || along_.Has(item) ? goes : stays;
    end = std::min(end, item.box.bottom);
  }
  if (std::min(goes, stays) == HUGE_VAL) return room;  // nothing in it tells how much white it has
  // In the middle of a higher card there is more above the text than at its side.
  const double above = room.box.top - top, side = std::min(left, text_.left) - room.box.left,
               stay = above > kMiddle * side && side > 0 ? side : above;
  const double white = std::min(goes, stays) - room.box.bottom - std::max(stay, state_.leading);
  const bool wide = white > kWide * state_.leading;
  room.gives = std::max(goes - stays, 0.0) + (wide ? white : 0);
  room.keeps = wide ? 0 : std::max(stays - goes, 0.0);
  return room;
}

// White without borders: that below a text by itself, or beside a longer one.
std::optional<VNKRoom> VNKRooms::findWhite() {
  if (const std::optional<VNKRoom> form = findWhiteOfForm()) return form;
  const VNKRoom beside = findWhiteBeside();
  return beside.gives > 0 ? std::optional(beside) : std::nullopt;
}

// What is printed on a form stays where it is when the text above it gets shorter, and goes down only when that has
// taken all of the white.
std::optional<VNKRoom> VNKRooms::findWhiteOfForm() const {
  constexpr double kApart = 0.2;  // of a line
  const auto isFieldBelow = [this](const VNKFlowItem& item) {
    return item.objects.empty() && !item.annots.empty() && item.box.top - item.down < growth_.edited;
  };
  if (!vnkPageIsForm(galley_.page) || std::ranges::none_of(column_.items, isFieldBelow)) return {};
  const auto [left, right] = findReach(story_, growth_.galley);
  double next = -HUGE_VAL;
  for (const VNKFlowItem& item : column_.items)
    if (item.box.left < right && item.box.right > left && item.box.top < text_.bottom + kFlowSpare)
      next = std::max(next, item.box.top);
  return VNKRoom{
      {HUGE_VAL, left, text_.bottom, right}, std::max(text_.bottom - next - kApart * state_.leading, 0.0), 0};
}

// Beside a cell of a table without lines there may be a longer one, or a longer address beside another: down to its end
// there is room. What stands on other cards tells nothing of that.
VNKRoom VNKRooms::findWhiteBeside() const {
  constexpr double kLines = 1.8;  // ems from line to line, at most
  const std::vector<VNKFlowMark> lines = vnkFlowGetFirst(state_, growth_.galley);
  if ((state_.prose && !state_.cells) || lines.empty()) return {};
  const Rect text = vnkFlowGetTextBox(story_, growth_.galley);
  const double first = lines.front().y, end = std::ranges::min(lines, {}, &VNKFlowMark::y).y;
  const auto isBeside = [&](const VNKFlowItem& item) {
    return item.text && item.frame != UINT32_MAX && (item.box.right < text.left || item.box.left > text.right) &&
           rectHasPoint(own_, rectCentre(placeOf(item)));
  };
  const bool named = std::ranges::any_of(
      column_.items, [&text](const VNKFlowItem& item) { return item.name && rectOverlapX(item.box, text); });
  // Rows of a list may be farther apart than lines are: a new one stands as far below the last as that does.
  const auto isNextRow = [this](const VNKFlowItem& head, double way) {
    return std::ranges::any_of(column_.items, [&head, way](const VNKFlowItem& above) {
      return above.text && vnkIsNear(above.box.left, head.box.left) && vnkIsNear(above.base - head.base, way);
    });
  };
  double free = 0;
  for (const VNKFlowItem& head : column_.items) {
    if (!isBeside(head) || !head.begins || std::fabs(head.base - first) > 1) continue;
    double last = head.base;  // white parts its next entry from it, but for text with names beside it
    for (const VNKFlowItem& item : column_.items)
      if (item.IsInFrameOf(head) && item.base < last &&
          (named || last - item.base < kLines * item.size || isNextRow(head, last - item.base)))
        last = item.base;
    free = std::max(free, end - last);
  }
  // A list of numbers in the margin goes on beside other rows, and below a title its own text stands.
  for (const VNKFlowItem& item : column_.items)
    if (const double white = end - item.base - state_.leading;
        item.text && !isBeside(item) && item.base < end - 1 && white < free)
      free = state_.cells ? std::max(white, 0.0) : 0;
  return {{HUGE_VAL, text.left, end, text.right}, free, 0};
}

// A drawing beside its label isn't torn apart. One that stands below it goes down as a whole.
void VNKRooms::findOwnDrawing() {
  if (own_.right < 1e8) return;
  const VNKPageRoom* drawing = nullptr;
  for (const VNKFlowMark& line : growth_.before)
    if (!drawing && std::fabs(line.y - growth_.edited) < 1) drawing = vnkFlowFindDrawing(sheet_, line.text);
  if (!drawing || drawing->kind == VNKRoomKind::Cards) return;
  auto [left, right] = findReach(story_, growth_.galley);
  for (const auto& [border, move] : borders_)  // what stands below a box isn't beside its text
    if (border->box.height() > kBorder) {
      left = std::min(left, border->box.left - kShadow);
      right = std::max(right, border->box.right + kShadow);
    }
  bool tears = false;
  for (const VNKFlowItem* item : drawing->pieces) {
    const double middle = rectCentre(item->box).x;
    if (middle >= left && middle <= right) continue;
    drawing_.insert(item);
    tears |= item->box.top - item->down > growth_.edited;
  }
  if (!tears) drawing_.clear();
}

bool VNKRooms::EndsWithPage(const VNKFlowItem& item) const {
  return !item.text && item.box.top > foot_ && item.box.bottom < foot_ && item.box.top - item.down < growth_.edited &&
         vnkFlowIsGround(item);
}

// The heights that things take, at first, from top to bottom.
template <class Is>
std::vector<std::pair<double, double>> VNKRooms::findTaken(const Is& is) const {
  std::vector<std::pair<double, double>> taken;
  for (const VNKFlowItem& item : column_.items)
    if (is(item)) taken.emplace_back(item.box.top, item.box.bottom);
  for (const VNKFlowMark& line : state_.first)
    taken.emplace_back(line.y + kFlowUp * line.size, line.y - kFlowDown * line.size);
  std::ranges::sort(taken, std::ranges::greater());
  return taken;
}

// The ground of a cover reaches nearly to the foot of the sheet. Much of it is free, for one that text fills belongs to
// that.
double VNKRooms::findFootOnGround() const {
  constexpr double kMargin = 0.06, kWide = 0.75, kTall = 0.25;  // of the sheet
  constexpr double kFree = 0.3;                                 // of its height
  const Rect& paper = sheet_.paper;
  const auto ground = std::ranges::find_if(column_.items, [&](const VNKFlowItem& item) {
    return vnkFlowIsGround(item) && item.box.bottom < paper.bottom + kMargin * paper.height() &&
           item.box.width() > kWide * paper.width() && item.box.height() > kTall * paper.height() &&
           item.box.top - item.down < growth_.edited;
  });
  if (ground == column_.items.end()) return -HUGE_VAL;
  auto taken = findTaken([&](const VNKFlowItem& item) { return &item != &*ground; });
  taken.emplace_back(ground->box.bottom, ground->box.bottom);
  double end = ground->box.top, free = kFree * ground->box.height(), foot = -HUGE_VAL;
  for (const auto& [top, bottom] : taken) {
    if (top >= ground->box.top) continue;
    if (end - top > free) free = end - top, foot = (end + top) / 2;
    end = std::min(end, bottom);
  }
  return foot;
}

// What ends a page that no text goes on from, such as the address on a flyer, keeps its place at the foot as long as
// there is white above it: nobody makes a second page for it.
void VNKRooms::findFoot(double grown) {
  constexpr double kLeast = 2, kTight = 0.4;  // lines of white that stay; the second: where there is no more
  const double onGround = findFootOnGround();
  if (galley_.page->doc->pages.size() == 1 || sheet_.ends) {
    double end = HUGE_VAL, foot = -HUGE_VAL, tight = -HUGE_VAL;
    const auto isTaken = [this](const VNKFlowItem& item) {
      const bool shadow = own_.right < 1e8 && !item.text && rectInside(card_, item.box) && !item.objects.empty() &&
                          vnkVisualIsSoft(item.objects.front());
      return column_.Moves(item) && !Keep(item) && !shadow;
    };
    for (const auto& [top, bottom] : findTaken(isTaken)) {
      const double left = end < HUGE_VAL ? (end - top - grown) / state_.leading : 0;
      if (left > kLeast) foot = (end + top) / 2;
      if (left > kTight) tight = (end + top) / 2;
      end = std::min(end, bottom);
    }
    if (end - grown < column_.floor - kFlowSpare) foot_ = foot > -HUGE_VAL ? foot : tight;
  }
  foot_ = std::max(foot_, onGround);
}
