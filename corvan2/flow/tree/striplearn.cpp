#include "corvan2/flow/tree/striplearn.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <ranges>
#include <utility>

#include "corvan2/flow/tree/stripboxes.h"
#include "corvan2/flow/tree/stripends.h"
#include "corvan2/flow/tree/stripfloats.h"
#include "corvan2/flow/tree/stripframes.h"
#include "corvan2/flow/tree/stripparagraphs.h"
#include "corvan2/flow/tree/stripthings.h"
#include "corvan2/flow/tree/stripwhite.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dklists.h"

namespace {

// How far the first thing of a page stood below the last one of the page before. `rest`: the white below that.
double findGap(const VNKReadStrip& strip, std::size_t last, std::size_t first, double rest) {
  constexpr double kCutWhite = 20, kWhole = 0.85;  // points; of a line
  const double white = strip.things[first].from;
  if (!strip.pages.browser) {
    // More white than the half of a line belongs to it: an empty paragraph, which had no room on the page before.
    const bool hadNoRoom = white > kWhole * strip.line && rest < 2 * strip.line;
    if (white > strip.line / 2) return std::max(strip.spacing, hadNoRoom ? rest - strip.line + 1 : 0);
    const double gap = vnkStripFindGap(strip, last, first);
    if (strip.things[first].kind != VNKStripKind::Line) return gap;
    // Less comes of the page alone, where the first line of others is higher.
    if (strip.things[last].kind == VNKStripKind::Line) return gap - white;
    return vnkStripFindWhiteInRow(strip, first).value_or(std::max(gap, strip.line / 2));
  }
  const VNKStripThing& next = strip.things[first];
  // The foot of a page may have cut white between two boxes: both parts of it are left. Blank lines go as wholes.
  const double line = next.to - next.from;
  const bool isBlank = next.kind == VNKStripKind::Line && vnkStripIsNear(white, std::round(white / line) * line) &&
                       std::ranges::none_of(std::views::iota(0U, strip.things.size()), [&](std::size_t i) {
                         return strip.items[i].page == strip.items[first].page && strip.things[i].from < white &&
                                strip.things[i].from > kVNKStripSame;
                       });
  if (white > 2 * kVNKStripSame) return rest < kCutWhite && !isBlank ? rest : 0;
  return vnkStripFindGap(strip, last, first);
}

// Where a page began below the head of the strip, as a text tells that goes on there from the page before: its lines
// follow each other, though some may be blank.
std::optional<double> findTextGoingOn(const VNKReadStrip& strip, int page) {
  constexpr int kMany = 3;  // lines; fewer may have gone along so that none stands alone
  const double end = strip.pages[page - 1].begin + strip.pages.HeightOf(page - 1);
  std::unordered_map<const DKDict*, double> ends;  // of the texts of the page before
  std::unordered_map<const DKDict*, int> lines;    // on this page
  std::optional<std::size_t> first;
  for (std::size_t i = 0; i < strip.things.size(); ++i) {
    const VNKStripItem& item = strip.items[i];
    const VNKStripThing& thing = strip.things[i];
    if (item.ends && item.page == page - 1) {
      double& last = ends.try_emplace(vnkStripFindText(strip, item, true), thing.to).first->second;
      last = std::max(last, thing.to);
    }
    if (!item.begins || item.page != page) continue;
    const DKDict* text = vnkStripFindText(strip, item, false);
    ++lines[text];
    if (ends.contains(text) && (!first || thing.from < strip.things[*first].from)) first = i;
  }
  if (!first) return {};
  const VNKStripThing& text = strip.things[*first];
  const DKDict* element = vnkStripFindText(strip, strip.items[*first], false);
  const double line = text.to - text.from, last = ends[element];
  const double blank = std::round(text.from / line) * line;
  if (!vnkStripIsNear(text.from, blank)) return {};
  const double hidden = lines[element] < kMany ? 0 : std::floor((end - last) / line) * line;
  return last + std::max({blank, hidden, 0.0}) - text.from;
}

// Brings all to its place in the strip.
void joinPages(VNKReadStrip& strip) {
  std::vector<VNKStripThing>& things = strip.things;
  std::vector<VNKStripItem>& items = strip.items;
  const std::optional<VNKStripBoxes> boxes = strip.pages.browser ? std::optional<VNKStripBoxes>(strip) : std::nullopt;
  constexpr double kTooHigh = 4;  // points
  constexpr double kMargin = 50;  // points; what begins farther down stands in the middle of something
  for (std::size_t i = 0; i < things.size(); ++i) {
    const double top = strip.pages.TopOf(items[i].page);
    things[i].from += top, things[i].to += top;
    if (things[i].kind != VNKStripKind::Ground || things[i].from > 0 || !strip.pages[items[i].page].head) continue;
    items[i].pieces.front().over = -std::exchange(things[i].from, 0);
  }
  std::optional<std::size_t> last;
  std::size_t begin = 0;
  for (int page = 0; page < std::ssize(strip.pages.all); ++page) {
    std::size_t end = begin;
    std::optional<std::size_t> first, lowest;
    for (; end < things.size() && items[end].page == page; ++end) {
      // Also the foot of a card, but not the side of a table, which ends with the line below that.
      if (things[end].kind == VNKStripKind::Ground && (!lowest || things[end].to > things[*lowest].to) &&
          things[end].right - things[end].left > kVNKNodeThin &&
          things[end].to < strip.pages.HeightOf(page) - kVNKStripSame)
        lowest = end;
      if (things[end].kind == VNKStripKind::Ground) continue;
      if (!first || things[end].from < things[*first].from - kVNKStripSame) first = end;
      if (!lowest || things[end].to >= things[*lowest].to) lowest = end;  // a number stands before its text
    }
    VNKStripPage& own = strip.pages[page];
    if (page > 0) {
      const VNKStripPage& before = strip.pages[page - 1];
      own.begin = before.begin + strip.pages.HeightOf(page - 1);
      if (first && last) {
        const double white = things[*first].from;
        const double rest = before.begin + strip.pages.HeightOf(page - 1) - things[*last].to;
        // All drop the margin above what has no room, but keep it where a page was wanted.
        if (white > kMargin && rest > kMargin) {
          for (std::size_t i = begin; i < end; ++i)
            if (things[i].kind != VNKStripKind::Ground && things[i].from < things[*first].from) first = i;
          things[*first].needs = HUGE_VAL;
          things[*first].begins = true;
          things[*first].inset = things[*first].from;
        }
        if (white < kMargin) {
          std::optional<double> known;
          if (boxes) known = findTextGoingOn(strip, page);
          if (boxes && !known) known = boxes->FindBegin(page);
          if (!own.gap && known && *known > things[*last].to - kVNKStripSame) own.gap = *known - things[*last].to;
          if (!own.gap) own.gap = findGap(strip, *last, *first, rest);
          // Rows that share a line have one each where a page parts them.
          if (vnkStripIsRule(things[*last]) && vnkStripIsRule(things[*first])) own.gap = std::max(*own.gap, 0.0);
          own.begin = things[*last].to + *own.gap;
          for (std::size_t i = begin; i < end; ++i)
            if (things[i].kind != VNKStripKind::Ground && things[i].from < white + kVNKStripSame)
              things[i].inset = things[i].from, things[i].begins = strip.pages.browser;
          const int para = things[*first].para;
          const bool isOneText =
              (strip.pages.browser || white < strip.line / 2) && vnkStripIsOneText(strip, *last, *first);
          for (std::size_t i = begin; i < end && isOneText; ++i)
            if (things[i].para == para) things[i].para = things[*last].para;
        }
      }
    }
    for (std::size_t i = begin; i < end; ++i) {
      // No line reaches beyond the head of its page: this one is lower than it seems.
      if (strip.pages.browser && things[i].kind == VNKStripKind::Line && things[i].from < 0 &&
          things[i].from > -kTooHigh) {
        things[i].up += things[i].from;
        things[i].from = things[i].inset = 0;
      }
      items[i].at = things[i].from;
      things[i].from += own.begin;
      things[i].to += own.begin;
    }
    begin = end;
    if (lowest) last = lowest;
  }
}

bool goesOnInGround(const VNKReadStrip& strip, const VNKStripItem::Piece& last, const VNKStripItem::Piece& next) {
  const double aside = strip.pages.LeftOf(next.page) - strip.pages.LeftOf(last.page);
  const auto isLower = [&](std::size_t i) {
    return strip.items[i].page == last.page && strip.things[i].kind != VNKStripKind::Ground &&
           strip.pages.TopOf(last.page) - strip.items[i].at - (strip.things[i].to - strip.things[i].from) <
               last.box.bottom - kVNKStripSame;
  };
  // Rows end above the foot.
  const auto isSide = [&] {
    return next.over > 0 && std::ranges::none_of(std::views::iota(0U, strip.things.size()), isLower);
  };
  return last.page + 1 == next.page && vnkStripIsNear(last.box.left, next.box.left - aside) &&
         vnkStripIsNear(last.box.right, next.box.right - aside) &&
         vnkStripIsNear(next.box.top - next.over, strip.pages.TopOf(next.page)) &&
         (vnkStripIsNear(last.box.bottom, strip.pages.FootOf(last.page)) || isSide());
}

// What a page has cut from the foot of a ground may be as low as a line.
void findRests(VNKReadStrip& strip) {
  std::vector<VNKStripThing>& things = strip.things;
  const std::vector<VNKStripItem>& items = strip.items;
  for (std::size_t i = 0; i < things.size(); ++i) {
    if (things[i].kind != VNKStripKind::Whole ||
        !vnkStripIsNear(items[i].pieces.front().box.top, strip.pages.TopOf(items[i].page)))
      continue;
    for (std::size_t j = i; j-- > 0;)
      if (things[j].kind == VNKStripKind::Ground &&
          goesOnInGround(strip, items[j].pieces.front(), items[i].pieces.front()))
        things[i].kind = VNKStripKind::Ground;
  }
}

// Grounds that a page has cut.
void joinGrounds(VNKReadStrip& strip) {
  std::vector<VNKStripThing>& things = strip.things;
  std::vector<VNKStripItem>& items = strip.items;
  for (std::size_t i = things.size(); i-- > 0;) {
    if (things[i].kind != VNKStripKind::Ground) continue;
    for (std::size_t j = i; j-- > 0;) {
      if (things[j].kind != VNKStripKind::Ground ||
          !goesOnInGround(strip, items[j].pieces.back(), items[i].pieces.front()))
        continue;
      things[j].to = things[i].to;
      std::ranges::copy(items[i].pieces, std::back_inserter(items[j].pieces));
      things.erase(things.begin() + static_cast<std::ptrdiff_t>(i));
      items.erase(items.begin() + static_cast<std::ptrdiff_t>(i));
      break;
    }
  }
}

// What reaches down to the end of its page may end there as the ground of the paper does, and needs no room for a foot.
void findFootless(VNKReadStrip& strip) {
  for (std::size_t i = 0; i < strip.things.size(); ++i) {
    const std::vector<VNKStripItem::Piece>& pieces = strip.items[i].pieces;
    strip.things[i].footless |= strip.things[i].kind == VNKStripKind::Ground &&
                                vnkStripIsNear(pieces.back().box.bottom, strip.pages.FootOf(pieces.back().page));
  }
}

// The first thing that would stand on another page.
std::optional<std::size_t> findWrong(const VNKReadStrip& strip) {
  const std::vector<VNKStripThing>& things = strip.things;
  std::optional<std::size_t> wrong;
  for (std::size_t i = 0; i < things.size(); ++i)
    if (things[i].kind != VNKStripKind::Ground && things[i].page != strip.items[i].page &&
        (!wrong || things[i].from < things[*wrong].from))
      wrong = i;
  return wrong;
}

// Nobody knows how high lines by themselves are. One has room above the end of its page, so all like it are lower.
bool shrinkLines(VNKReadStrip& strip, const VNKStripThing& last, double end) {
  const double size = last.size, height = 2 * (end - (last.from + last.to) / 2);
  if (height < size) return false;
  std::map<std::pair<int, int>, int> lines;  // of each paragraph on a page
  for (std::size_t i = 0; i < strip.things.size(); ++i) ++lines[{strip.things[i].para, strip.items[i].page}];
  for (std::size_t i = 0; i < strip.things.size(); ++i) {
    VNKStripThing& each = strip.things[i];
    const double less = (each.to - each.from - height) / 2;
    if (each.kind != VNKStripKind::Line || std::fabs(each.size - size) > 0.1 || less <= 0) continue;
    if (&each == &last || lines[{each.para, strip.items[i].page}] == 1)
      each.from += less, each.up -= less, each.to -= less, strip.items[i].at += less;
  }
  return true;
}

// Blank lines of a word processor may have had room on the page before, and the text below them none. Returns how high
// they are, but 0 where the document has no others, or when `least` is too much. Above cells and items there are none,
// nor within a paragraph, and above footnotes these are the reason.
double addBlankLines(VNKReadStrip& strip, std::size_t first, double least) {
  constexpr int kMost = 2;
  VNKStripThing& text = strip.things[first];
  const VNKNode& node = *strip.items[first].node;
  const double line = strip.line + strip.spacing;
  const VNKNode* row = &node;
  while (row && row->kind != VNKNodeKind::Row) row = row->up;
  const bool hasNotes = strip.pages.notes.TopAtFirst(strip.pages.NotesOf(strip.items[first].page - 1)).has_value();
  const auto hasBlanks = [](const VNKStripThing& each) { return each.blanks > 0; };
  const auto isAbove = [&](const VNKStripThing& each) { return each.para == text.para && each.to < text.from; };
  if (std::ranges::any_of(strip.things, isAbove) || row || hasNotes || node.kind != VNKNodeKind::Text ||
      least > kMost * line || dkTLIsLabel(vnkTextGetLetters(node).substr(0, 1)) ||
      std::ranges::none_of(strip.things, hasBlanks))
    return 0;
  const int blanks = std::max(static_cast<int>(std::ceil(least / line)), 1);
  text.blanks += blanks;
  text.blank += blanks * line;
  text.line = strip.line;
  return blanks * line;
}

// A browser drops the white above what begins a page. It was so much that this had no room on the page before.
bool widenGap(VNKReadStrip& strip, std::size_t first, double room) {
  constexpr double kMost = 60;  // points; else something keeps together
  const double from = strip.things[first].from, least = room - (strip.things[first].to - from) + 1;
  const int page = strip.items[first].page;
  const auto isAbove = [&](std::size_t i) {
    return strip.things[i].kind != VNKStripKind::Ground && strip.items[i].page == page &&
           strip.things[i].from < from - kVNKStripSame;
  };
  if (least > kMost || std::ranges::any_of(std::views::iota(0U, strip.things.size()), isAbove)) return false;
  const double by = strip.pages.browser ? least : addBlankLines(strip, first, least);
  if (!strip.pages.browser && by == 0) return false;
  for (std::size_t i = 0; i < strip.things.size(); ++i) {
    VNKStripThing& thing = strip.things[i];
    const VNKStripItem& item = strip.items[i];
    // The box around it may begin within that white.
    thing.empty |=
        thing.kind == VNKStripKind::Ground && item.page < page && thing.from > from - kMost && thing.to > from;
    if (item.page >= page) thing.from += by;
    if (item.page >= page || (!item.pieces.empty() && item.pieces.back().page >= page)) thing.to += by;
  }
  for (int i = page; i < std::ssize(strip.pages.all); ++i) strip.pages[i].begin += by;
  return true;
}

// Where a row ends that is never cut and begins with a level line: with upright ones, or above the next level one.
double findFootOfRow(const VNKReadStrip& strip, std::size_t first) {
  constexpr double kHigh = 0.15;  // of a page
  const VNKStripThing& rule = strip.things[first];
  const int page = strip.items[first].page;
  double foot = rule.from, next = HUGE_VAL;
  for (std::size_t i = 0; i < strip.things.size() && vnkStripIsRule(rule); ++i) {
    const VNKStripThing& each = strip.things[i];
    if (strip.items[i].page != page || each.to - rule.from > kHigh * strip.pages.HeightOf(page)) continue;
    if (each.kind == VNKStripKind::Ground && vnkStripIsNear(each.from, rule.from)) foot = std::max(foot, each.to);
    if (vnkStripIsRule(each) && each.from > rule.from + kVNKNodeThin && each.left < rule.left + kVNKNodeThin &&
        each.right > rule.right - kVNKNodeThin)
      next = std::min(next, each.to);
  }
  if (strip.pages.browser) return foot;
  return strip.habits.whole && next < HUGE_VAL ? next : rule.from;
}

// Whether a row of a table begins there that has no room above `end`.
bool keepRow(VNKReadStrip& strip, std::size_t first, double end) {
  const VNKStripThing& rule = strip.things[first];
  const int page = strip.items[first].page;
  const double foot = findFootOfRow(strip, first);
  if (foot < end + kVNKStripSame) return false;
  bool any = false;
  for (std::size_t i = 0; i < strip.things.size(); ++i)
    if (VNKStripThing& each = strip.things[i]; vnkStripIsRule(each) && strip.items[i].page == page &&
                                               vnkStripIsNear(each.from, rule.from) && each.keeps < foot - each.from)
      each.keeps = foot - each.from, any = true;
  return any;
}

// Whether the last line of a paragraph stands by itself at the head of its column.
bool isLoneLast(const VNKReadStrip& strip, std::size_t line) {
  bool before = false, beside = false;
  for (std::size_t i = 0; i < strip.things.size(); ++i) {
    if (i == line || strip.things[i].para != strip.things[line].para) continue;
    (strip.items[i].page < strip.items[line].page ? before : beside) = true;
  }
  return strip.things[line].kind == VNKStripKind::Line && before && !beside;
}

// Nobody knows why a page ends below a thing, but it does. What stands beside or below it there gives way, too.
bool breakThere(VNKReadStrip& strip, std::size_t last) {
  constexpr double kHair = 0.1;  // points
  const double from = strip.things[last].from;
  const int page = strip.items[last].page;
  const double end = strip.pages[page].begin + strip.pages.HeightOf(page);
  const auto changeAll = [&](const auto& change) {
    bool any = false;
    for (std::size_t i = 0; i < strip.things.size(); ++i)
      if (strip.items[i].page == page && strip.things[i].kind != VNKStripKind::Ground &&
          strip.things[i].from > from - kVNKStripSame)
        any |= change(strip.things[i]);
    return any;
  };
  const auto fits = [=](VNKStripThing& thing) {
    const double room = end - thing.from;
    return vnkStripIsNear(thing.from, from) && thing.to > end - kHair && std::exchange(thing.fits, room) > room;
  };
  return (strip.pages.browser &&
          changeAll([](VNKStripThing& thing) { return !std::exchange(thing.footless, true); })) ||
         changeAll(fits) || changeAll([](VNKStripThing& thing) { return !std::exchange(thing.parts, true); }) ||
         changeAll([](VNKStripThing& thing) {
           return std::exchange(thing.keeps, 0) > 0 || std::exchange(thing.needs, 0) > 0;
         });
}

bool explain(VNKReadStrip& strip, std::size_t wrong) {
  constexpr double kWide = 0.15;  // of a page; so much white was wanted
  VNKStripThing& thing = strip.things[wrong];
  if (thing.page > strip.items[wrong].page) {
    const int page = strip.items[wrong].page;
    const double end = strip.pages[page].begin + strip.pages.HeightOf(page);
    if (thing.kind == VNKStripKind::Line && thing.to - thing.spare > end && shrinkLines(strip, thing, end)) return true;
    if (strip.pages.browser || strip.known) return breakThere(strip, wrong);
    if (std::exchange(strip.habits.whole, false)) return true;
    const bool begins = std::ranges::none_of(strip.things, [&thing](const auto& each) {
      return each.para == thing.para && each.from < thing.from - kVNKStripSame;
    });
    if (thing.kind == VNKStripKind::Line && !std::exchange(begins ? strip.habits.first : strip.habits.last, true))
      return true;
    return breakThere(strip, wrong);
  }
  // It could have stood there. Where columns are level, only a hair may have been missing.
  if (strip.habits.level > 0 && strip.pages[thing.page].page == strip.pages.all.back().page) {
    if (isLoneLast(strip, wrong) && !std::exchange(strip.habits.last, true)) return true;
    double end = thing.to;
    for (const VNKStripThing& each : strip.things)
      if (each.page == thing.page && each.kind != VNKStripKind::Ground) end = std::max(end, each.to);
    return std::exchange(thing.needs, end - thing.from + 1) == 0;
  }
  const double height = strip.pages.HeightOf(thing.page);
  const double white = strip.pages[thing.page].begin + height - thing.from;
  const bool isClose = thing.to - thing.spare > thing.from + white;  // only a hair was missing
  if (strip.pages.browser && isClose && !std::exchange(strip.habits.strict, true)) return true;
  if (keepRow(strip, wrong, thing.from + white)) return true;
  if (thing.needs == 0 && widenGap(strip, wrong, white)) return true;
  const bool wanted =
      white > kWide * height &&
      !strip.pages.notes.TopAtFirst(strip.pages.NotesOf(strip.items[wrong].page));  // or its note had none
  const double needs = wanted ? HUGE_VAL : white + 1;
  if (wanted && !strip.pages.browser) thing.begins = true, thing.inset = strip.items[wrong].at;
  return std::exchange(thing.needs, needs) < needs;
}

bool standsThere(const VNKReadStrip& strip) {
  for (std::size_t i = 0; i < strip.things.size(); ++i)
    if (strip.things[i].kind != VNKStripKind::Ground && !vnkStripIsNear(strip.things[i].at, strip.items[i].at))
      return false;
  return true;
}

// Finds out why each page ends where it does.
bool explainCut(VNKReadStrip& strip) {
  constexpr std::size_t kEach = 12;  // tries for a page; some need several
  for (std::size_t tries = 0; tries < kEach * (strip.pages.all.size() + 2); ++tries) {
    vnkStripCut(strip.things, strip.pages.GetHeights(), strip.habits);
    const std::optional<std::size_t> wrong = findWrong(strip);
    if (!wrong && standsThere(strip)) return true;
    if (!wrong) return false;
    if (!explain(strip, *wrong)) return false;
  }
  return false;
}

// Whether text goes on in the next column of the last page though the one before has white.
bool endsEarly(const VNKReadStrip& strip) {
  constexpr double kLeast = 3;  // lines
  const VNKStripPages& pages = strip.pages;
  if (pages.more || !pages.HasColumns()) return false;
  std::vector<double> ends(pages.all.size(), 0);
  for (std::size_t i = 0; i < strip.things.size(); ++i) {
    double& end = ends[static_cast<std::size_t>(strip.items[i].page)];
    end = std::max(end, strip.items[i].at + strip.things[i].to - strip.things[i].from);
  }
  for (int i = 0; i + 1 < std::ssize(pages.all); ++i)
    if (pages[i].page == pages.all.back().page && ends[static_cast<std::size_t>(i) + 1] > 0 &&
        pages.HeightOf(i) - ends[static_cast<std::size_t>(i)] > kLeast * strip.line)
      return true;
  return false;
}

}  // namespace

VNKTitleLook vnkStripGetLook(const VNKReadStrip& strip, std::size_t title) {
  return {std::lround(10 * strip.things[title].size), vnkTextIsBold(*strip.items[title].node)};
}

void vnkStripTakeForText(VNKReadStrip& strip, const std::set<VNKTitleLook>& looks) {
  for (std::size_t i = 0; i < strip.things.size(); ++i)
    if (strip.things[i].title && looks.contains(vnkStripGetLook(strip, i))) strip.things[i].title = false;
}

bool vnkStripRead(VNKReadStrip& strip, const std::optional<VNKCutHabits>& known) {
  constexpr double kLeast = 100;  // points that a page holds
  VNKStripPages& pages = strip.pages;
  if (!pages.MayBeStrip()) return false;
  strip.habits.feet = pages.browser;
  strip.habits.rules = !pages.browser && std::ranges::any_of(pages.all, &VNKStripPage::head);
  if (!vnkStripFindThings(strip)) return false;
  if (!pages.browser) {
    strip.captions = vnkStripFindCaptions(pages);
    vnkStripLeaveFloats(strip);
  }
  vnkStripFindSpacing(strip);
  vnkStripFindEnds(strip, known ? std::optional(known->foot) : std::nullopt);
  strip.habits.first = pages.loneFirst;
  strip.habits.last = pages.loneLast;
  strip.habits.whole = !pages.browser;  // until one is cut
  strip.known = known.has_value();
  if (known) known->TellTo(strip.habits), vnkStripTakeForText(strip, known->texts);
  pages.ReadCut(strip.habits);
  if (pages.top - pages.foot < kLeast) return false;
  findRests(strip);
  vnkStripFindSpacing(strip);
  if (!pages.browser) vnkStripFindFrames(strip);
  joinPages(strip);
  joinGrounds(strip);
  if (pages.browser)
    findFootless(strip), vnkStripFindWhiteOfRows(strip), vnkStripFindWhiteOfButtons(strip),
        vnkStripFindBlankLinesWithin(strip);
  else
    vnkStripFindBlankLines(strip);
  return true;
}

bool vnkStripLearn(VNKReadStrip& strip, const std::optional<VNKCutHabits>& known) {
  if (!vnkStripRead(strip, known)) return false;
  if (!endsEarly(strip)) return explainCut(strip);
  const std::vector<VNKStripThing> things = strip.things;
  const VNKStripHabits habits = strip.habits;
  strip.habits.level = strip.pages.columns;
  if (explainCut(strip)) return true;
  strip.things = things;
  strip.habits = habits;
  strip.endsEarly = true;
  return explainCut(strip);
}
