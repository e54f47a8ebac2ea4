#include "corvan2/flow/rows/besiderow.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "corvan2/flow/rows/ownrow.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpage.h"

namespace {

constexpr double kCard = 24;  // points; lower grounds are those of a word or a row

struct Unit {
  Rect box;
  bool card = false;    // or below one that stays
  bool parted = false;  // by an upright line
  bool goes = false;
};

// The cards, lines of text and rules of a page. What stands on a card belongs to it.
class Units {
 public:
  Units(const VNKPage& page, std::uint16_t turn, const VNKRowList& list, double edge)
      : row_{list.box.top, list.box.left, edge, list.box.right},
        end_(list.apart ? list.box.bottom : HUGE_VAL),
        rules_(vnkPageFindRules(page.page)) {
    const auto holdsRow = [this](const Rect& box) {
      return rectOverlapX(box, row_) && box.top > row_.bottom && box.bottom < row_.bottom;
    };
    for (const Rect& frame : vnkPageGetObstacles(page, turn).frames)
      if (!holdsRow(frame)) units_.push_back({frame, true}), cards_.push_back(frame);
    const std::size_t frames = cards_.size();
    for (const VNKDrawn& each : vnkPageFindDrawn(page.page, kVNKRuleThin)) {
      const auto isSide = [&each](const Rect& frame) { return rectInsideTol(each.box, frame, kVNKNear); };
      if (holdsRow(each.box) || each.box.width() <= kVNKRuleThin ||
          std::any_of(cards_.begin(), cards_.begin() + static_cast<std::ptrdiff_t>(frames), isSide))
        continue;
      const bool card = each.box.height() > kCard;
      units_.push_back({each.box, card});
      if (card) cards_.push_back(each.box);
    }
    for (const VNKLine& line : page.lines) {
      const Rect box{line.top, line.left, line.bottom, line.right};
      const auto holds = [&box](const Rect& card) { return rectHasPoint(card, rectCentre(box)); };
      if (line.turn == turn && !line.running && std::ranges::none_of(cards_, holds))
        units_.push_back({box, false, isParted(line)});
    }
    std::ranges::sort(units_, std::ranges::greater(), [](const Unit& unit) { return unit.box.top; });
  }

  std::vector<Rect> FindStaying() {
    std::vector<Rect> staying;
    if (std::ranges::none_of(units_, [this](const Unit& unit) { return isBeside(unit); })) return staying;
    for (bool more = true; std::exchange(more, false);)
      for (Unit& unit : units_)
        if (!unit.goes && !isBeside(unit) && unit.box.top < row_.bottom + 1 &&
            (rectOverlapX(unit.box, row_) || std::ranges::any_of(units_, [&unit](const Unit& other) {
               return other.goes && takesAlong(other.box, unit.box);
             })))
          unit.goes = more = true;
    std::vector<const Unit*> above;
    for (Unit& unit : units_) {
      if (unit.goes || (!isBeside(unit) && !goesOn(unit, above))) continue;
      above.push_back(&unit);
      staying.push_back(unit.box);
    }
    return staying;
  }

 private:
  // What is below it or on it, the next cell of the same bar or line, and the next card of a row.
  static bool takesAlong(const Rect& goes, const Rect& box) {
    const bool next =
        box.height() > kCard || std::min(std::fabs(goes.right - box.left), std::fabs(goes.left - box.right)) < kVNKNear;
    const bool below = goes.bottom > box.bottom && goes.top >= box.top;
    return (below && rectOverlapX(goes, box)) || rectHasPoint(goes, rectCentre(box)) ||
           (next && vnkIsNear(goes.top, box.top) && vnkIsNear(goes.bottom, box.bottom));
  }
  bool isBeside(const Unit& unit) const {
    return (unit.card || unit.parted) && !rectOverlapX(unit.box, row_) && unit.box.top > row_.bottom;
  }
  bool isParted(const VNKLine& line) const {
    if (line.base > end_ - line.size && (line.left > row_.right || line.right < row_.left)) return true;
    return line.left > row_.right ? vnkRulesPart(rules_, line.base, row_.right, line.left)
                                  : vnkRulesPart(rules_, line.base, line.right, row_.left);
  }
  // Titles belong to what is below them. An upright line parts no more than it stands beside.
  bool goesOn(Unit& unit, const std::vector<const Unit*>& staying) const {
    double above = HUGE_VAL, below = HUGE_VAL;
    for (const Unit* each : staying)
      if (rectOverlapX(each->box, unit.box) && (each->card || unit.parted)) {
        above = std::min(above, std::max(each->box.bottom - unit.box.top, 0.0));
        unit.card |= each->card;
      }
    for (const Unit& each : units_)
      if (each.goes && rectOverlapX(each.box, unit.box) && each.box.top < unit.box.top)
        below = std::min(below, std::max(unit.box.bottom - each.box.top, 0.0));
    return above < HUGE_VAL && above <= below;
  }

  const Rect row_;
  const double end_;  // so far down all beside the row stays
  const std::vector<Rect> rules_;
  std::vector<Rect> cards_;
  std::vector<Unit> units_;  // from top to bottom
};

}  // namespace

VNKBesideRow::VNKBesideRow(const VNKPage& page, std::uint16_t turn, const VNKRowList& list, double edge) {
  constexpr std::size_t kMost = 1000;  // lines; a map has more
  if (page.lines.size() < kMost) staying_ = Units(page, turn, list, edge).FindStaying();
}

bool VNKBesideRow::Stays(const Rect& box) const {
  return std::ranges::any_of(
      staying_, [middle = rectCentre(box)](const Rect& each) { return rectHasPointTol(each, middle, kVNKNear); });
}

// Whether most texts beside a row of a list and those below it stand at other heights than these: addresses do, cells
// of a table don't.
static bool standsApart(const VNKPage& page, const Rect& table, const VNKOwnRow& row) {
  constexpr int kLeast = 2;
  constexpr double kMargin = 1.5;  // ems from its texts to the sides of a table
  const Rect& list = row.list;
  // Where the list is all of its table, an address beside that is none of its cells either.
  const double margin = kMargin * row.size;
  const bool alone = list.left - table.left < margin && table.right - list.right < margin;
  const Rect& around = alone ? page.page->cropBox : table;
  std::vector<double> bases;
  const auto isIn = [](const Rect& box, const VNKLine& line) {
    return rectHasPoint(box, {(line.left + line.right) / 2, line.base + line.size / 4});
  };
  for (const VNKLine& line : page.lines)
    if (isIn(list, line)) bases.push_back(line.base);
  int level = 0, others = 0;
  for (const VNKLine& line : page.lines) {
    if (line.running || isIn(list, line) || !isIn({row.base + row.size, around.left, list.bottom, around.right}, line))
      continue;
    const auto isBeside = [&line](double base) { return vnkIsNear(base, line.base); };
    ++(std::ranges::any_of(bases, isBeside) ? level : others);
  }
  return others >= kLeast && others > level;
}

VNKRowList vnkRowFindList(const VNKPage& page, const Rect& table, Point text) {
  const std::optional<VNKOwnRow> row = vnkPageFindOwnRow(page, text);
  if (!row || row->ruled || row->rows < 2) return {table};
  if (standsApart(page, table, *row)) return {row->list, true};
  const std::vector<Rect> rules = vnkPageFindRules(page.page);
  Rect list = table;
  if (vnkRulesPart(rules, row->base, table.left + kVNKNear, row->list.left)) list.left = row->list.left;
  if (vnkRulesPart(rules, row->base, row->list.right, table.right - kVNKNear)) list.right = row->list.right;
  return {list};
}
