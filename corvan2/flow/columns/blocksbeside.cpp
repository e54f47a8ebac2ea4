// A row of blocks is found as a browser would have made it: from the edited line, white that runs across all of them
// ends it only where that is wider than between their lines, and upright white parts them from top to bottom.
#include "corvan2/flow/columns/blocksbeside.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <iterator>
#include <utility>
#include <vector>

#include "corvan2/flow/columns/growth.h"
#include "corvan2/flow/state/flowcolumns.h"
#include "corvan2/page/basics/textbands.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlstory.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dkvisual.h"
#include "global/ichartype.h"

namespace {

constexpr double kGutter = 1.5;    // ems of white between blocks, at least
constexpr double kBetween = 1.25;  // ems between lines of a block, at most
constexpr double kMore = 0.7;      // ems more than between most of them
constexpr double kInBlock = 2.2;   // the same, where the block beside it goes on

// Lines without any height count, too.
Rect around(const Rect& a, const Rect& b) {
  return {std::max(a.top, b.top), std::min(a.left, b.left), std::min(a.bottom, b.bottom), std::max(a.right, b.right)};
}

bool isIn(const Rect& a, const Rect& b) {
  constexpr double kBeyond = 0.1;  // points
  return !(a.left < b.left - kBeyond || a.right > b.right + kBeyond || a.top > b.top + kBeyond ||
           a.bottom < b.bottom - kBeyond);
}

struct Thing {
  Rect box;
  double base = 0, size = 0;       ///< 0 for what is no text
  bool bold = false, own = false;  ///< the second: it is the edited line
  const VNKFlowItem* item = nullptr;
  bool IsFigure() const {
    const auto isFigure = [](const DKVisual* visual) {
      return visual->kind != DKVisualKind::Text || vnkIsFigure(dkTextGetString(static_cast<const DKText*>(visual)));
    };
    return item && std::ranges::all_of(item->objects, isFigure);
  }
  bool IsUpright() const {
    return size == 0 && box.width() < kFlowThin && box.height() > 2 * kFlowThin;
  }  ///< a line between or beside blocks
};
/// Between two gutters.
struct Part {
  Rect box;
  std::vector<const Thing*> things;  ///< from top to bottom
  bool own = false;
};

// Which of a frame's first lines it is. Those that were typed have others below them, which are those of the author.
std::ptrdiff_t findEdited(const std::vector<VNKFlowMark>& first, const VNKGrowth& growth) {
  const auto edited = std::ranges::find_if(
      growth.before, [&growth](const VNKFlowMark& line) { return std::fabs(line.y - growth.edited) < 1; });
  const std::ptrdiff_t below = std::max<std::ptrdiff_t>(growth.before.end() - edited - 1, 0);
  return std::max<std::ptrdiff_t>(std::ssize(first) - 1 - below, 0);
}

// The lines of the story as they were at first: one that was typed since may be longer.
void addOwn(const DKTLStory& story, const VNKGrowth& growth, std::vector<Thing>& things) {
  const VNKColumnFlow& state = *story.flow;
  const DKPage* page = story.galleys[growth.galley].page;
  for (std::uint32_t i = 0; i < story.galleys.size(); ++i) {
    if (story.galleys[i].page != page) continue;
    const std::vector<VNKFlowMark> lines = vnkFlowGetFirst(state, i);
    const std::ptrdiff_t edited = i == growth.galley ? findEdited(lines, growth) : -1;
    double left = HUGE_VAL, right = -HUGE_VAL, widest = 0;
    for (const DKTLLine& line : story.lines)
      if (line.galley == i && line.width > 0)
        left = std::min(left, line.x), right = std::max(right, line.x + line.width);
    for (const VNKFlowMark& line : lines) widest = std::max(widest, line.width);
    if (left == HUGE_VAL) continue;
    const DKTLAlign align = story.paras.front().props.align;
    if (align == DKTLAlign::Right) left = right - widest;
    if (align == DKTLAlign::Centre) left = (left + right - widest) / 2;
    for (const VNKFlowMark& line : lines)
      if (line.length > 1 || &line - lines.data() == edited)
        things.push_back({vnkFlowGetLineBox(line.y, left, left + widest, line.size), line.y, line.size, false,
                          &line - lines.data() == edited});
  }
}

class Finder {
 public:
  Finder(const DKTLStory& story, const VNKFlowSheet& sheet, const VNKFlowColumn& column, const VNKGrowth& growth)
      : size_(story.flow->size), white_(story.flow->WhiteBetweenLines()), cells_(story.flow->cells) {
    addOwn(story, growth, things_);
    std::ptrdiff_t lines = 0, values = 0;
    for (const DKTLLine& line : story.lines) {
      if (line.galley != growth.galley || line.width <= 0) continue;
      ++lines;
      values += isValue(dkTLGetStr(story, line.first, line.end));
    }
    values_ = lines > 0 && 4 * values > 3 * lines;
    for (const VNKFlowMark& line : vnkFlowGetFirst(*story.flow, growth.galley)) lowest_ = std::min(lowest_, line.y);
    Rect own{-HUGE_VAL, HUGE_VAL, HUGE_VAL, -HUGE_VAL};
    for (const Thing& thing : things_)
      if (thing.own) own = own.top == -HUGE_VAL ? thing.box : around(own, thing.box);
    row_ = own;
    if (own.top == -HUGE_VAL) return;
    Rect ground{HUGE_VAL, -HUGE_VAL, -HUGE_VAL, HUGE_VAL};  // the narrowest one under the text
    const auto isUnder = [&own](const VNKFlowItem& item) {
      return !item.text && isIn({rectCentre(own).y, own.left + 1, rectCentre(own).y, own.left + 1}, item.box) &&
             item.box.height() > kFlowThin;
    };
    for (const VNKFlowItem& item : column.items)
      if (isUnder(item) && item.box.width() < ground.width()) ground = item.box;
    // A bar along the side of the page is in no column, and its texts stand beside no others.
    std::vector<Rect> bars;
    for (const VNKPageRoom& room : sheet.rooms) {
      if (room.kind != VNKRoomKind::Picture) continue;
      if (!isIn(own, room.box))
        bars.push_back(room.box);
      else if (room.box.width() < ground.width())
        ground = room.box;
    }
    const auto isOnBar = [&bars](const VNKFlowItem& item) {
      return std::ranges::any_of(bars, [&item](const Rect& bar) { return isIn(item.box, bar); });
    };
    for (const VNKFlowItem& item : column.items)
      if (!isUnder(item) && rectHasPoint(ground, rectCentre(item.box)) && !isOnBar(item))
        things_.push_back({item.box, item.base, item.text ? item.size : 0, item.bold, false, &item});
  }

  // From the outer rows to the inner ones, as a card may stand beside two lists.
  std::vector<VNKBlocksBeside> Find() {
    std::vector<VNKBlocksBeside> rows;
    const Rect text = row_;
    while (text.top > -HUGE_VAL) {
      row_ = text;
      take(row_);
      while (goOn(true)) {
      }
      while (goOn(false)) {
      }
      std::vector<Part> parts = findParts(row_);
      joinOwnRows(parts);
      const auto own = std::ranges::find_if(parts, &Part::own);
      if (own == parts.end() || parts.size() < 2) break;
      double end = HUGE_VAL;
      for (const Part& part : parts)
        if (!part.own) end = std::min(end, part.box.bottom);
      const auto isRow = [&](const Part& part) { return !part.own && areRows(*own, part); };
      if (std::ranges::any_of(parts, isRow)) return {};
      if (lowest_ < row_.bottom) end = own->box.bottom;  // the rest of the frame goes down with its lines
      rows.insert(rows.begin(), {own->box, row_, end});
      named_ = areLists(*own, parts) || areNamed(findLevel(*own, parts)) || standBesideTitles(*own, parts);
      std::vector<Thing> inner;
      for (const Thing* thing : own->things) inner.push_back(*thing);
      if (inner.size() == things_.size()) break;
      things_ = std::move(inner);
    }
    if (cells_ && !named_) return {};
    return rows;
  }

 private:
  // All that overlaps in height belongs to one row.
  void take(Rect& row) const {
    for (bool more = true; std::exchange(more, false);)
      for (const Thing& thing : things_)
        if (thing.box.top > row.bottom && thing.box.bottom < row.top && !isIn(thing.box, row)) {
          row = around(row, thing.box);
          more = true;
        }
  }

  std::vector<Part> findParts(const Rect& row) const {
    std::vector<const Thing*> inRow;
    for (const Thing& thing : things_)
      if (isIn(thing.box, row) && !thing.IsUpright()) inRow.push_back(&thing);
    std::ranges::sort(inRow, {}, [](const Thing* thing) { return thing->box.left; });
    std::vector<Part> parts;
    for (const Thing* thing : inRow) {
      if (parts.empty() || thing->box.left > parts.back().box.right + kGutter * size_)
        parts.push_back({thing->box, {}});
      Part& part = parts.back();
      part.box = around(part.box, thing->box);
      part.things.push_back(thing);
      part.own |= thing->own;
    }
    for (Part& part : parts)
      std::ranges::stable_sort(part.things, std::ranges::greater(), [](const Thing* thing) { return thing->box.top; });
    return parts;
  }

  // Takes what stands next above or below the row, if that belongs to its blocks.
  bool goOn(bool up) {
    const Thing* next = nullptr;
    for (const Thing& thing : things_) {
      const bool beyond = up ? thing.box.bottom >= row_.top : thing.box.top <= row_.bottom;
      if (beyond && !isIn(thing.box, row_) &&
          (!next || (up ? thing.box.bottom < next->box.bottom : thing.box.top > next->box.top)))
        next = &thing;
    }
    if (!next) return false;
    const double white = up ? next->box.bottom - row_.top : row_.bottom - next->box.top;
    if (white > std::min(kBetween * std::max(size_, next->size), white_ + kMore * size_)) return false;
    Rect more = next->box;
    take(more);
    const Rect row = around(row_, more);
    const std::vector<Part> before = findParts(row_), now = findParts(row), added = findParts(more);
    const auto goesOn = [&before](const Part& part) {
      return std::ranges::any_of(before, [&part](const Part& each) { return rectOverlapX(each.box, part.box); });
    };
    if (std::ranges::none_of(added, goesOn)) return false;  // it stands beside white
    for (const Part& part : now) {
      const auto isPart = [&part](const Part& other) { return isIn(other.box, part.box); };
      if (part.own && std::ranges::count_if(before, isPart) > 1) return false;  // it stands across them
      const auto own = std::ranges::find_if(before, isPart), other = std::ranges::find_if(added, isPart);
      if (own == before.end() || other == added.end()) continue;
      const double between = up ? other->box.bottom - own->box.top : own->box.bottom - other->box.top;
      if (between > kInBlock * size_) return false;  // the next row begins where the longest block ends
    }
    row_ = row;
    return true;
  }

  bool areRows(const Part& own, const Part& other) const {
    const auto hasPartner = [](const Thing* line, const Part& part) {
      return std::ranges::any_of(part.things, [line](const Thing* each) {
        return each->size > 0 && line->size > 0 && vnkIsInRow(each->base, line->base, line->size);
      });
    };
    const auto isSparse = [&](const Part& few, const Part& many) {  // its lines stand beside every other one only
      std::vector<const Thing*> lines;
      for (const Thing* thing : few.things)
        if (thing->size > 0) lines.push_back(thing);
      if (lines.size() < 2 || !std::ranges::all_of(lines, [&](const Thing* line) { return hasPartner(line, many); }) ||
          !areLevel(lines, many))
        return false;
      return std::ranges::any_of(many.things, [&](const Thing* line) {
        return line->size > 0 && line->base < lines.front()->base && line->base > lines.back()->base &&
               !hasPartner(line, few);
      });
    };
    const auto isInRows = [&](const Part& part, const Part& beside) {
      return std::ranges::all_of(part.things,
                                 [&](const Thing* line) { return line->size == 0 || hasPartner(line, beside); });
    };
    if ((values_ && isInRows(own, other)) || (areValues(other) && isInRows(other, own))) return true;
    return isSparse(own, other) || isSparse(other, own) || haveSameEntries(own, other);
  }

  // Whether all lines are as far from those beside them: nearly level ones may be so by chance, and then some are more.
  static bool areLevel(const std::vector<const Thing*>& lines, const Part& beside) {
    constexpr double kMost = 0.2;  // ems
    double least = HUGE_VAL, most = -HUGE_VAL;
    for (const Thing* line : lines) {
      double way = HUGE_VAL;
      for (const Thing* each : beside.things)
        if (each->size > 0 && std::fabs(each->base - line->base) < std::fabs(way)) way = each->base - line->base;
      least = std::min(least, way), most = std::max(most, way);
    }
    return most - least < kMost * lines.front()->size;
  }

  // Prices and the like stand behind what they are for.
  static bool isValue(istrview text) { return vnkHasDigit(text.substr(0, 2)); }
  static bool areValues(const Part& part) {
    std::size_t lines = 0, values = 0, setRight = 0;
    for (const Thing* thing : part.things) {
      if (!thing->item || thing->size == 0) continue;
      istr text;  // browsers may draw each letter by itself
      for (const DKVisual* each : thing->item->objects)
        if (each->kind == DKVisualKind::Text && text.size() < 2)
          text += dkTextGetString(static_cast<const DKText*>(each));
      ++lines;
      values += isValue(text);
      setRight += thing->item->cell;
    }
    // Below prices at the right edge "free" is one, too.
    return lines > 0 && (4 * values > 3 * lines || (setRight == lines && 2 * values > lines));
  }

  // White parts both into entries that begin at one height, such as jobs with their years and places.
  static bool haveSameEntries(const Part& own, const Part& other) {
    constexpr double kApart = 1.5, kMore = 1.2;  // ems between baselines; times the least there is between them
    const auto findBegins = [](const Part& part) {
      std::vector<const Thing*> lines, begins;
      std::ranges::copy_if(part.things, std::back_inserter(lines), [](const Thing* thing) { return thing->size > 0; });
      double least = HUGE_VAL;
      for (std::size_t i = 1; i < lines.size(); ++i)
        if (const double way = lines[i - 1]->base - lines[i]->base; way > lines[i]->size / 2)
          least = std::min(least, way);
      for (std::size_t i = 2; i < lines.size(); ++i)  // the second line stands below a title
        if (lines[i - 1]->base - lines[i]->base > std::max(kApart * lines[i]->size, kMore * least))
          begins.push_back(lines[i]);
      return begins;
    };
    const std::vector<const Thing*> mine = findBegins(own), others = findBegins(other);
    return std::ranges::any_of(mine, [&others](const Thing* line) {
      return std::ranges::any_of(others, [line](const Thing* each) {
        return vnkIsAligned(each->base, line->base, std::max(line->size, each->size));
      });
    });
  }

  // Each with bullets or ticks of its own, as no row of a table has them twice.
  static bool areLists(const Part& own, const std::vector<Part>& parts) {
    const auto isList = [](const Part& part) {
      const auto hasSign = [&part](const Thing* line) {
        return line->size > 0 && std::ranges::any_of(part.things, [line](const Thing* sign) {
                 return sign->size == 0 && sign->box.right < line->box.left && sign->box.height() < 1.5 * line->size &&
                        rectCentre(sign->box).y < line->box.top && rectCentre(sign->box).y > line->box.bottom;
               });
      };
      return std::ranges::count_if(part.things, hasSign) > 1;
    };
    return isList(own) && std::ranges::count_if(parts, isList) > 1;
  }

  // The edited one and those that could be in rows with it: most lines of sums beside an address stand at other
  // heights.
  static std::vector<Part> findLevel(const Part& own, std::vector<Part> parts) {
    const auto isLevel = [&own](const Thing* line) {
      return std::ranges::any_of(own.things, [line](const Thing* each) {
        return each->size > 0 && vnkIsInRow(each->base, line->base, line->size);
      });
    };
    std::erase_if(parts, [&](const Part& part) {
      std::ptrdiff_t lines = 0, level = 0;
      for (const Thing* thing : part.things)
        if (thing->size > 0) ++lines, level += isLevel(thing);
      return !part.own && lines - level > 1 && 2 * level < lines;
    });
    return parts;
  }

  // As the dates in the head of a bill do beside the name of the firm: no cell of their table has such letters.
  static bool isBelowTitle(const Part& part, const Part& own) {
    constexpr double kLarger = 1.4;
    const auto first = std::ranges::find_if(part.things, [](const Thing* thing) { return thing->size > 0; });
    return first != part.things.end() && std::ranges::all_of(own.things, [first](const Thing* thing) {
             return thing->size * kLarger < (*first)->size;
           });
  }
  static bool standBesideTitles(const Part& own, const std::vector<Part>& parts) {
    return std::ranges::all_of(parts, [&own](const Part& part) { return part.own || isBelowTitle(part, own); });
  }
  // Labels and values are one block beside such a title, however much white is between them.
  static void joinOwnRows(std::vector<Part>& parts) {
    const auto own = std::ranges::find_if(parts, &Part::own);
    if (own == parts.end()) return;
    const auto isRow = [&own](const Part& part) {
      return !part.own && part.things.size() == own->things.size() &&
             std::ranges::equal(part.things, own->things, [](const Thing* a, const Thing* b) {
               return a->size > 0 && b->size > 0 && vnkIsNear(a->base, b->base);
             });
    };
    const auto isOther = [&](const Part& part) { return !part.own && !isRow(part); };
    if (std::ranges::none_of(parts, isOther) ||
        std::ranges::any_of(parts, [&](const Part& part) { return isOther(part) && !isBelowTitle(part, *own); }))
      return;
    for (const Part& part : parts)
      if (isRow(part)) own->box = around(own->box, part.box);
    std::erase_if(parts, isRow);
  }

  // Close lines below a name in other letters, which end at other heights. Columns of figures are a table.
  static bool areNamed(const std::vector<Part>& parts) {
    constexpr double kFarthest = 1.7;  // ems between lines
    if (parts.size() < 2) return true;
    std::size_t least = SIZE_MAX, most = 0;
    for (const Part& part : parts) {
      std::vector<const Thing*> lines;
      for (const Thing* thing : part.things)
        if (thing->size > 0) lines.push_back(thing);
      if (lines.size() < 2 || !vnkIsInRow(lines[0]->base, parts[0].things[0]->base, lines[0]->size)) return false;
      if (lines[0]->item && lines[1]->item && lines[0]->bold == lines[1]->bold &&
          vnkIsSameSize(lines[0]->size, lines[1]->size))
        return false;
      if (std::all_of(lines.begin() + 1, lines.end(), std::mem_fn(&Thing::IsFigure))) return false;
      for (std::size_t i = 2; i < lines.size(); ++i)
        if (lines[i - 1]->base - lines[i]->base > kFarthest * lines[i]->size) return false;
      least = std::min(least, lines.size());
      most = std::max(most, lines.size());
    }
    return least < most;
  }

  const double size_, white_;
  const bool cells_;
  double lowest_ = HUGE_VAL;  ///< the last line of the edited frame
  bool values_ = false;       ///< the edited frame has nothing but prices and the like
  bool named_ = false;        ///< the innermost row has lists or names with their lines
  std::vector<Thing> things_;
  Rect row_;
};

}  // namespace

bool VNKBlocksBeside::IsBeside(const Rect& box) const {
  const Point middle = rectCentre(box);
  return middle.y > row.bottom && middle.y < row.top && (box.right < own.left || box.left > own.right);
}

std::vector<VNKBlocksBeside> vnkFlowFindBlocksBeside(const DKTLStory& story, const VNKFlowSheet& sheet,
                                                     const VNKFlowColumn& column, const VNKGrowth& growth) {
  if (story.flow->prose || growth.row) return {};
  return Finder(story, sheet, column, growth).Find();
}
