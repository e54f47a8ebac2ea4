#include "dkd/layout/dktabs.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "dkd/document/dksettings.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/visual/dktextchars.h"
#include "global/ichartype.h"

namespace {

constexpr double kBeyond = 0.05;           // points from which on a stop lies behind a place
constexpr double kStandard = 72;           // points between the stops of paragraphs without own ones
constexpr double kSameWidth = 0.05;        // points
constexpr double kLeastWidth = 0.25;       // ems between two texts that have no room for their stop
constexpr double kLeastBehindLabel = 0.1;  // ems; some files have no more,
constexpr double kMostBehindLabel = 0.5;   // and where the text has no indent no more than this is a blank
constexpr double kClear = 1;               // point from dots that lead out of a frame to its edge
constexpr double kSameStop = 1;            // points between the ends of lines that dots lead to
constexpr std::uint16_t kWhite = DKTL_GAP | DKTL_BLANK, kEnd = DKTL_PARA_END | DKTL_LINE_BREAK;

double unitOf(const DKTLStory& story, const DKTLChar& c) {
  return dkTLStyleUnit(story.styles[c.style]);
}

void setWidth(const DKTLStory& story, DKTLChar& tab, double width) {
  const double unit = unitOf(story, tab);
  if (unit == 0) return;
  const bool label = tab.flags & DKTL_LABEL;
  if (width < (label ? kLeastBehindLabel : kLeastWidth) * std::abs(unit)) {
    const double own = dkTLCharWidth(story, tab) / std::abs(unit);
    width = (label && own > kLeastBehindLabel && own < kMostBehindLabel ? own : kLeastWidth) * std::abs(unit);
  }
  if (std::abs(width - dkTLCharWidth(story, tab)) > kSameWidth)
    tab.adjust = (static_cast<double>(tab.advance) - width) / unit * 1000;
}

// The sign is a code of the font around the tab; without one the tab stays white.
void setLeader(const DKTLStory& story, DKTLChar& tab, char32_t leader) {
  DKFont* font = story.styles[tab.style].font;
  istr sign;
  if (leader) istrAppend(sign, leader);
  if (tab.length > 0 && dkTextOfCode(font, tab.code, tab.length) == sign) return;
  const bool has = leader && dkFontAddCharacters(font, sign).empty();
  const std::optional<DKFontCode> code = has ? dkFontGetGlyphIndex(font, leader) : std::nullopt;
  tab.code = code ? code->code : kNoCode;
  tab.length = code ? static_cast<std::uint8_t>(code->length) : std::uint8_t{0};
}

bool isDecimalSign(const DKTLStory& story, std::uint32_t at, std::uint32_t end) {
  const ichar sign = story.chars[at].unit;
  return (sign == u'.' || sign == u',') && at + 1 < end && vnkIsDigit(story.chars[at + 1].unit);
}

// What stands before the stop of the text behind a tab, which reaches to the next tab or to the line's end.
double widthBeforeStop(const DKTLStory& story, DKTLTabKind kind, std::uint32_t first, std::uint32_t end) {
  if (kind == DKTLTabKind::Start) return 0;
  double width = 0, visible = 0;
  for (std::uint32_t i = first; i < end && !(story.chars[i].flags & (DKTL_TAB | kEnd)); ++i) {
    const DKTLChar& c = story.chars[i];
    if (kind == DKTLTabKind::Decimal && isDecimalSign(story, i, end)) return width;
    if (c.flags & DKTL_SOFT_HYPHEN && i + 1 < end) continue;
    width += dkTLCharWidth(story, c);
    if (!(c.flags & (DKTL_GAP | DKTL_BLANK))) visible = width;
  }
  return kind == DKTLTabKind::Centre ? visible / 2 : visible;
}

// Whether a tab would take the blank to write on that belongs to a later one: the text before it has passed its own
// stop.
bool takesBlankOfNext(const DKTLStory& story, const DKTLParaProps& props, const DKTLLine& line, std::uint32_t tab,
                      const DKTLTab& stop) {
  return stop.leader == U'_' && !props.tabs->empty() && stop.at == props.tabs->back().at &&
         std::any_of(story.chars.begin() + tab + 1, story.chars.begin() + line.end, dkTLIsTab);
}

// Whether nothing but a number stands behind a tab: "3. ....... 3." of a row whose name was taken out.
bool leadsToNumber(const DKTLStory& story, std::uint32_t tab, std::uint32_t end) {
  bool digit = false;
  for (std::uint32_t i = tab + 1; i < end && !(story.chars[i].flags & kEnd); ++i) {
    if (vnkIsAlpha(char32_t{story.chars[i].unit}) || story.chars[i].flags & DKTL_TAB) return false;
    digit |= vnkIsDigit(char32_t{story.chars[i].unit});
  }
  return digit;
}

// Dots at the end of a line lead out of its frame, and no farther than that.
bool isLast(const DKTLStory& story, std::uint32_t tab, std::uint32_t end) {
  return std::all_of(story.chars.begin() + tab + 1, story.chars.begin() + end,
                     [](const DKTLChar& c) { return c.flags & (kWhite | kEnd) && !(c.flags & DKTL_TAB); });
}

// Whether text has run on from the line above.
bool runsOn(const DKTLStory& story, const DKTLLine& line) {
  return line.first > 0 && !(story.chars[line.first - 1].flags & kEnd);
}

// Whether a tab is the line to write on behind the last label of its row, or at the end of a sentence that runs over
// several lines. What people have written on it has no colon at its end.
bool isToWriteOn(const DKTLStory& story, const DKTLLine& line, std::uint32_t tab) {
  std::uint32_t label = tab;
  while (label > line.first && story.chars[label - 1].flags & kWhite) --label;
  if (label == line.first || !isLast(story, tab, line.end)) return false;
  const DKTLChar& before = story.chars[label - 1];
  return before.unit == u':' || (runsOn(story, line) && !(before.flags & DKTL_TYPED));
}

}  // namespace

std::optional<DKTLTab> dkTLTabNext(const DKTLParaProps& props, double x, bool leads) {
  std::optional<DKTLTab> next;
  const auto offer = [&](const DKTLTab& tab) {
    if (tab.at > x + kBeyond && (!next || tab.at < next->at)) next = tab;
  };
  if (props.tabs) std::for_each(props.tabs->begin(), props.tabs->end(), offer);
  const bool none = props.tabs && props.tabs->empty();
  const bool hangs = props.start > x + kBeyond;  // then nothing stops it before the indent
  if (!next && !none && !hangs) offer({kStandard * (std::floor((x + kBeyond) / kStandard) + 1)});
  if (!(leads && next && next->leader)) offer({props.start});
  return next;
}

// Where the text of an item begins. A label that is longer than its indent has its text right behind it, unless a stop
// is near, as where the other lines begin below the label.
static double findBehindLabel(const DKTLParaProps& props, double x) {
  constexpr double kNear = 15;  // points
  const auto isNear = [x](const DKTLTab& tab) {
    return tab.kind == DKTLTabKind::Start && !tab.leader && tab.at > x && tab.at < x + kNear;
  };
  if (props.start > x || !props.tabs) return std::max(props.start, x);
  const auto stop = std::ranges::find_if(*props.tabs, isNear);
  return stop == props.tabs->end() ? x : stop->at;
}

// A label may have grown beyond the place where the line behind it ended.
static std::optional<DKTLTab> findStop(const DKTLStory& story, const DKTLParaProps& props, const DKTLLine& line,
                                       std::uint32_t tab, double x) {
  const bool passed = props.tabs && !props.tabs->empty() && props.tabs->back().at <= x + kBeyond;
  if (passed && props.tabs->back().leader == U'_' && isToWriteOn(story, line, tab)) return props.tabs->back();
  return dkTLTabNext(props, x, leadsToNumber(story, tab, line.end));
}

// A line to write on ends where it did when the label before it gets longer. Where less than half of it would be left,
// it is as long as it was, or goes on to the edge of the frame; so it is where other words have run to its line.
static double widthToWriteOn(const DKTLStory& story, const DKTLLine& line, std::uint32_t tab, const DKTLTab& stop,
                             double width, double room) {
  constexpr double kLeast = 0.5;
  const double first = stop.at - stop.phase;
  if (stop.leader != U'_' || !isToWriteOn(story, line, tab)) return width;
  if (runsOn(story, line)) return std::min(first, room);
  return width < kLeast * first ? std::max(width, std::min(first, room)) : width;
}

std::optional<std::uint32_t> dkTLSetTabs(DKTLStory& story, const DKTLParaProps& props, const DKTLLine& line, double x,
                                         double end, bool tight) {
  std::optional<std::uint32_t> over, open;  // the latter: text runs on from its stop
  std::optional<std::uint32_t> across;      // text reaches over its stop, and runs on behind its first word
  bool blank = false;
  double reached = x;
  for (std::uint32_t i = line.first; i < line.end; ++i) {
    DKTLChar& c = story.chars[i];
    if (c.flags & DKTL_TAB) {
      const bool label = c.flags & DKTL_LABEL;
      std::optional<DKTLTab> stop = label ? DKTLTab{findBehindLabel(props, x)} : findStop(story, props, line, i, x);
      if (stop && props.tabs && takesBlankOfNext(story, props, line, i, *stop)) stop = DKTLTab{x};
      if (stop) {
        const double behind = widthBeforeStop(story, stop->kind, i + 1, line.end);
        const bool leadsOut = stop->leader && stop->at > end && isLast(story, i, line.end);
        const double width = widthToWriteOn(
            story, line, i, *stop, (leadsOut ? std::max(end - kClear, x) : stop->at) - x - behind, end - kClear - x);
        setWidth(story, c, tight && stop->kind != DKTLTabKind::Start ? 0 : width);
        setLeader(story, c, stop->leader);
        if (width < 0 && !label && !over) over = i;
      }
      open.reset(), across.reset();
      const bool stays = label || (stop && stop->at == props.start);  // where the next line begins, too
      if (!stays && (!stop || stop->kind == DKTLTabKind::Start))
        open = i;
      else if (!stays && stop->kind != DKTLTabKind::End)
        across = i;
    }
    if (c.flags & kEnd || (c.flags & DKTL_SOFT_HYPHEN && i + 1 < line.end)) continue;
    x += dkTLCharWidth(story, c);
    if (std::exchange(blank, c.flags & (DKTL_GAP | DKTL_BLANK | DKTL_TAB)) && !blank && across && i > *across + 1)
      open = across;
    if (!(c.flags & (DKTL_GAP | DKTL_BLANK))) reached = x;
  }
  return !over && reached > end ? open : over;
}

DKTLLeaders dkTLGetLeaders(const DKTLTab& stop, double x, double width, double sign) {
  constexpr int kMost = 500;
  DKTLLeaders leaders;
  leaders.step = std::max(stop.step, sign);
  if (!(leaders.step > kBeyond)) return leaders;
  const bool beyond = x + width > stop.at + kBeyond;  // a line to write on behind a longer label
  const double last = stop.last > 0 && !beyond ? std::min(stop.last, x + width - sign) : x + width - sign;
  // A line to write on has no gaps at its ends; dots stand below each other.
  if (stop.leader == U'_' && last > x) {
    const double steps = std::max(std::ceil((last - x) / leaders.step - kSameWidth), 1.0);
    leaders = {x, (last - x) / steps, static_cast<int>(std::min(steps + 1, static_cast<double>(kMost)))};
    return leaders;
  }
  const double first = std::ceil((x - stop.phase) / leaders.step - kSameWidth);
  leaders.x = stop.phase + first * leaders.step;
  const double count = std::floor((last - leaders.x) / leaders.step + kSameWidth) + 1;
  leaders.count = static_cast<int>(std::clamp(count, 0.0, static_cast<double>(kMost)));
  return leaders;
}

std::optional<DKTLTab> dkTLTabOf(const DKTLStory& story, std::uint32_t tab) {
  const DKTLLine& line = story.lines[dkTLLineOf(story, {tab, false})];
  const double x = dkTLLineGetExtent(story, line, tab, tab + 1).left - story.galleys[line.galley].box.left;
  return findStop(story, story.paras[dkTLParaOf(story, tab)].props, line, tab, x);
}

bool dkTLLeadsToNothing(const DKTLStory& story, std::uint32_t tab) {
  constexpr double kFar = 0.45;  // ems from dot to dot; nearer ones are to be written on
  const DKTLPara& para = story.paras[dkTLParaOf(story, tab)];
  if (!dkTLIsTab(story.chars[tab]) || !para.props.tabs || para.props.tabs->empty()) return false;
  const DKTLTab& last = para.props.tabs->back();
  return last.leader == U'.' && last.step > kFar * std::abs(unitOf(story, story.chars[tab])) &&
         isLast(story, tab, para.end);
}

int dkTLFewestSigns(const DKTLChar& sign) {
  constexpr int kUnderscores = 4, kDots = 8;
  return sign.unit == u'_' ? kUnderscores : kDots;
}

std::uint32_t dkTLSignsEnd(const DKTLStory& story, std::uint32_t at) {
  const auto isSign = [&](const DKTLChar& c) {
    constexpr std::uint16_t kOther = DKTL_TAB | DKTL_TYPED | DKTL_LABEL | kWhite | kEnd;
    return (c.unit == u'_' || c.unit == u'.') && !(c.flags & kOther) && c.unit == story.chars[at].unit &&
           c.style == story.chars[at].style;
  };
  std::uint32_t end = at;
  while (end < dkTLStoryEnd(story) && isSign(story.chars[end])) ++end;
  return end;
}

bool dkTLIsBlankToFillIn(const DKTLStory& story, std::uint32_t at) {
  if (at >= dkTLStoryEnd(story)) return false;
  if (!(story.chars[at].flags & DKTL_TAB)) {
    std::uint32_t first = at;
    const std::uint32_t end = dkTLSignsEnd(story, at);
    while (first > 0 && end > at && dkTLSignsEnd(story, first - 1) == end) --first;
    return end > at && end - first >= static_cast<std::uint32_t>(dkTLFewestSigns(story.chars[at]));
  }
  const std::optional<DKTLTab> stop = dkTLTabOf(story, at);
  if (!stop || stop->leader != U'.') return stop && stop->leader == U'_';
  // Other dots lead to what stands behind them.
  return stop->kind == DKTLTabKind::Start || isLast(story, at, story.lines[dkTLLineOf(story, {at, false})].end);
}

// ---- Signs behind a line whose tab begins the next one

std::optional<DKTLTab> dkTLLineGetTrailing(const DKTLStory& story, std::size_t line) {
  if (line + 1 >= story.lines.size()) return {};
  const std::uint32_t next = story.lines[line + 1].first;
  const DKTLPara& para = story.paras[dkTLParaOf(story, story.lines[line].first)];
  const bool tab = next < para.end && dkTLIsTab(story.chars[next]);
  if (!tab || !para.props.tabs || para.props.tabs->empty()) return {};
  const DKTLTab& last = para.props.tabs->back();
  return last.trailing && last.leader ? std::optional(last) : std::nullopt;
}

// What the program that made a file has added behind the text of a line: a tab of ours whose text begins the next one,
// or more than one blank, which would be a gap between two words when the line is broken elsewhere.
static std::pair<std::uint32_t, std::uint32_t> findTrailing(const DKTLStory& story, std::size_t number) {
  const DKTLLine& line = story.lines[number];
  std::uint32_t at = line.end;
  const auto isWhite = [&](std::uint32_t i) {
    return story.chars[i].flags & kWhite && !(story.chars[i].flags & (DKTL_TAB | kEnd));
  };
  while (at > line.first && isWhite(at - 1)) --at;
  if (at <= line.first + 1) return {};
  if (dkTLLineGetTrailing(story, number))
    return story.chars[at - 1].flags & DKTL_TAB ? std::pair(at - 1, at) : std::pair(at, at);
  return line.end > at + 1 ? std::pair(at, line.end - 1) : std::pair(at, at);
}

void dkTLDropTrailing(DKTLStory& story) {
  std::vector<std::pair<std::uint32_t, std::uint32_t>> dropped(story.lines.size());
  for (std::size_t i = 0; i < story.lines.size(); ++i) dropped[i] = findTrailing(story, i);
  if (std::ranges::all_of(dropped, [](const auto& each) { return each.first == each.second; })) return;
  std::vector<DKTLChar> chars;
  std::uint32_t taken = 0;  // characters of the old row that have been looked at
  std::size_t para = 0;
  for (std::size_t i = 0; i < story.lines.size(); ++i) {
    DKTLLine& line = story.lines[i];
    const std::uint32_t end = line.end;
    line.first = static_cast<std::uint32_t>(chars.size());
    for (; taken < end; ++taken) {
      if (taken < dropped[i].first || taken >= dropped[i].second)
        chars.push_back(story.chars[taken]);
      else if (story.chars[taken].flags & DKTL_TAB)
        line.width -= static_cast<float>(dkTLCharWidth(story, story.chars[taken]));
    }
    line.end = static_cast<std::uint32_t>(chars.size());
    if (para < story.paras.size() && story.paras[para].end == end) story.paras[para++].end = line.end;
  }
  story.chars = std::move(chars);
}

// ---- Leaders that files have as single signs

namespace {

// Characters of a line that are dots with even gaps, and the white space around them.
struct Dots {
  std::uint32_t first = 0, end = 0, sign = 0;
  double x = 0, width = 0;     ///< with the white space, from the frame's edge
  double begin = 0, step = 0;  ///< of the dots themselves
  double last = 0;             ///< where the last one begins
  int count = 0;
  bool touch = false;  ///< no room for another is behind it
  bool blank = false;  ///< people write on it
};

void makeTab(const DKTLStory& story, DKTLChar& c, double width) {
  c.flags = DKTL_TAB;
  c.unit = u'\t';
  c.advance = 0;
  c.adjust = -width / unitOf(story, c) * 1000;
}

bool isDot(const DKTLChar& c) {
  return (c.unit == u'.' || c.unit == u'_') && !(c.flags & (DKTL_TAB | kWhite));
}

// Some programs set the colour anew for each dot.
bool lookAlike(const DKTLStory& story, const DKTLChar& a, const DKTLChar& b) {
  if (a.style == b.style) return true;
  const DKTLStyle &one = story.styles[a.style], &other = story.styles[b.style];
  return one.font == other.font && one.size == other.size && one.rise == other.rise && one.gstate && other.gstate &&
         dkColourEqual(one.gstate->fill, other.gstate->fill);
}

// Whether a full stop belongs to the letter before it, as in "etc. . . . .".
bool endsWord(const DKTLStory& story, const DKTLLine& line, std::uint32_t stop) {
  return stop > line.first && vnkIsAlnum(char32_t{story.chars[stop - 1].unit}) &&
         story.chars[stop - 1].style == story.chars[stop].style;
}

// The dots from a character on, as far as they are even; returns how many.
int readDots(const DKTLStory& story, const DKTLLine& line, std::uint32_t first, double x, Dots& dots) {
  constexpr double kEven = 0.25;  // of a step
  dots = {first, first, first, x, 0, x};
  double last = x;
  int count = 0;
  for (std::uint32_t i = first; i < line.end; ++i) {
    const DKTLChar& c = story.chars[i];
    if (isDot(c) && c.unit == story.chars[first].unit) {
      const double step = x - last;
      if (!lookAlike(story, c, story.chars[first]) || (count > 1 && std::abs(step - dots.step) > kEven * dots.step) ||
          (count == 1 && c.style != story.chars[first].style && endsWord(story, line, first)))
        break;
      if (count == 1) dots.step = step;
      last = x;
      dots.end = i + 1;
      ++count;
    } else if (!(c.flags & kWhite)) {
      break;
    }
    x += dkTLCharWidth(story, c);
  }
  if (count > 1) dots.step = (last - dots.begin) / (count - 1);
  dots.last = last;
  return dots.count = count;
}

constexpr double kApart = 1;  // ems from a blank to be filled in to the text that asks for the next one

// Dots that somebody has typed side by side. Those that lead over a page to something have gaps, or end there.
bool areTight(const DKTLStory& story, const Dots& dots) {
  constexpr double kTight = 1.5;  // times a dot
  return dots.step < kTight * dkTLCharWidth(story, story.chars[dots.sign]);
}

// What is written on a blank stands apart from its label, and from a word close behind it. `field`: others follow.
void takeWhiteSpace(const DKTLStory& story, const DKTLLine& line, Dots& dots, bool field = false) {
  const auto endsLine = [&] {
    return std::all_of(story.chars.begin() + dots.end, story.chars.begin() + line.end,
                       [](const DKTLChar& c) { return c.flags & (kWhite | kEnd); });
  };
  const bool blank = dots.blank =
      story.chars[dots.sign].unit == u'_' || (dots.count > 0 && areTight(story, dots) && (field || endsLine()));
  while (!blank && dots.first > line.first && story.chars[dots.first - 1].flags & kWhite)
    dots.x -= dkTLCharWidth(story, story.chars[--dots.first]);
  std::uint32_t end = dots.end;
  double behind = 0;
  for (; end < line.end && story.chars[end].flags & kWhite; ++end) behind += dkTLCharWidth(story, story.chars[end]);
  const bool last = end == line.end || story.chars[end].flags & kEnd;
  if (!blank || last || behind > kApart * std::abs(unitOf(story, story.chars[dots.sign]))) dots.end = end;
  dots.width = 0;
  for (std::uint32_t i = dots.first; i < dots.end; ++i) dots.width += dkTLCharWidth(story, story.chars[i]);
  constexpr double kTouching = 1.5;  // steps from the last one to the text
  dots.touch = dots.x + dots.width - dots.last < kTouching * dots.step;
}

// A title that fills its line leaves no room for dots, but its number ends where the others do. Where the file says
// that there is a tab, the white before the last of several numbers is a blank.
Dots findNumber(const DKTLStory& story, const DKTLLine& line) {
  const auto isTab = [](const DKTLChar& c) { return (c.flags & DKTL_TAB) != 0; };
  if (std::any_of(story.chars.begin() + line.first, story.chars.begin() + line.end, isTab)) return {};
  std::uint32_t at = line.end;
  while (at > line.first && story.chars[at - 1].flags & (kWhite | kEnd)) --at;
  const std::uint32_t end = at;
  while (at > line.first && !(story.chars[at - 1].flags & (kWhite | DKTL_TAB))) --at;
  const istr number = dkTLGetStr(story, at, end);
  const bool isNumber = vnkAreDigits(number);
  if (!isNumber || at == line.first || !(story.chars[at - 1].flags & kWhite)) return {};
  Dots dots{.first = at, .end = at, .sign = at - 1};
  takeWhiteSpace(story, line, dots);
  return dots;
}

// A few dots far from each other that end a line, or have only a value behind them, such as "1 hr., 18 min.": on forms
// they lead on to a box. A typewriter may set the three of a sentence that breaks off more than an em apart.
bool areFarApart(const DKTLStory& story, const Dots& dots, istrview behind) {
  constexpr int kFewest = 4;
  constexpr double kFar = 1, kFarther = 1.25;  // ems
  constexpr std::size_t kLongestValue = 20;
  const double step = dots.step / std::abs(unitOf(story, story.chars[dots.sign]));
  const bool many = dots.count >= kFewest;
  const auto isDigit = [](ichar c) { return vnkIsDigit(char32_t{c}); };
  return step > (many ? kFar : kFarther) &&
         (std::ranges::all_of(behind, [](ichar c) { return vnkIsSpace(char32_t{c}); }) ||
          (many && behind.size() <= kLongestValue && std::ranges::any_of(behind, isDigit)));
}

// Whether dots stand in a sentence, which goes on behind them: these are to be written on.
bool areWithinSentence(const DKTLStory& story, const Dots& dots, istrview behind) {
  constexpr std::ptrdiff_t kFewestBlanks = 3;
  while (!behind.empty() && vnkIsSpace(char32_t{behind.front()})) behind.remove_prefix(1);
  return !behind.empty() && vnkIsLower(char32_t{behind.front()}) && areTight(story, dots) &&
         std::ranges::count_if(behind, [](ichar c) { return vnkIsSpace(char32_t{c}); }) >= kFewestBlanks;
}

// The longest row of dots that leads to something; `known`: the line ends where such lines do, so two are enough, and
// if it is a paragraph, too (`alone`), "free of charge" behind them is no sentence that goes on.
Dots findDots(const DKTLStory& story, const DKTLLine& line, bool known, bool alone) {
  Dots best;
  int most = known ? 1 : 0;
  double x = line.x - story.galleys[line.galley].box.left;
  for (std::uint32_t i = line.first; i < line.end;) {
    Dots dots;
    const int count = isDot(story.chars[i]) ? readDots(story, line, i, x, dots) : 0;
    const istr behind = count > most ? dkTLGetStr(story, dots.end, line.end) : istr();
    // Underscores are to be written on: those that end a line behind a label go on to its end.
    const bool last = i > line.first && std::ranges::all_of(behind, [](ichar c) { return vnkIsSpace(char32_t{c}); });
    const bool leads = story.chars[i].unit == u'_' ? last : (known && alone) || !areWithinSentence(story, dots, behind);
    if (count > most && leads &&
        (dkTLIsLeader(known ? std::max(count, 4) : count, behind) || areFarApart(story, dots, behind))) {
      most = count;
      best = dots;
    }
    const std::uint32_t next = std::max(i + 1, dots.end);
    for (; i < next; ++i) x += dkTLCharWidth(story, story.chars[i]);
  }
  if (best.end > 0 && !known && dkTLHasBlanksInSentence(dkTLGetStr(story, line.first, line.end))) return {};
  if (best.end > 0) takeWhiteSpace(story, line, best);
  return best;
}

// Where a form has several blanks to be filled in on one line. The last one ends it. `last`: the line ends a paragraph;
// `alone`: and is all of it.
std::vector<Dots> findFields(const DKTLStory& story, const DKTLLine& line, bool last, bool alone) {
  constexpr int kFewest = 8, kFewestToBlank = 4;
  constexpr std::uint32_t kLabel = 5;  // characters between dots and the blank that they lead to
  std::vector<Dots> fields;
  double x = line.x - story.galleys[line.galley].box.left;
  for (std::uint32_t i = line.first; i < line.end;) {
    Dots dots;
    const int count = i > line.first && isDot(story.chars[i]) ? readDots(story, line, i, x, dots) : 0;
    const std::uint32_t next = std::max(i + 1, dots.end);
    for (; i < next; ++i) x += dkTLCharWidth(story, story.chars[i]);
    if (count < (story.chars[dots.sign].unit == u'.' ? kFewestToBlank : kFewest)) continue;
    takeWhiteSpace(story, line, dots, count >= kFewest);
    fields.push_back(dots);
  }
  const auto leadsToBlank = [&](const Dots& dots) {
    const Dots* next = &dots + 1;
    return last && next <= &fields.back() && story.chars[dots.sign].unit == u'.' &&
           story.chars[next->sign].unit == u'_' && next->first - dots.end <= kLabel;
  };
  std::erase_if(fields, [&](const Dots& dots) { return dots.count < kFewest && !leadsToBlank(dots); });
  const auto isParted = [&](const Dots& dots) {
    if (leadsToBlank(dots)) return true;
    const double white = dots.x + dots.width - dots.last - dots.step;
    const char16_t sign = story.chars[dots.sign].unit;
    const auto first = std::ranges::find_if_not(fields, leadsToBlank);
    if (first == fields.end() || story.chars[first->sign].unit != sign) return false;
    // Text that goes on over several lines has no stops, and dots may be left out words.
    return (alone && dots.blank) || white > kApart * std::abs(unitOf(story, story.chars[dots.sign]));
  };
  const auto endsLine = [&](const Dots& dots) { return dots.end == line.end || story.chars[dots.end].flags & kEnd; };
  if (fields.size() < 2 || !endsLine(fields.back()) || !std::all_of(fields.begin(), fields.end() - 1, isParted))
    return {};
  return fields;
}

}  // namespace

bool dkTLIsLeader(int dots, istrview behind) {
  constexpr int kEllipsis = 3, kMany = 6;
  constexpr std::size_t kLongestNumber = 6, kLongestFigure = 12;
  if (dots <= kEllipsis) return false;
  while (!behind.empty() && vnkIsSpace(char32_t{behind.front()})) behind.remove_prefix(1);
  while (!behind.empty() && vnkIsSpace(char32_t{behind.back()})) behind.remove_suffix(1);
  if (dots >= kMany) return true;
  const auto isLetter = [](ichar c) { return vnkIsAlnum(char32_t{c}); };
  const auto isOfFigure = [](ichar c) {
    return vnkIsDigit(char32_t{c}) || istrview(u"$\u20AC\u00A3.,").find(c) != istrview::npos;
  };
  return std::ranges::any_of(behind, isLetter) &&
         ((behind.size() <= kLongestNumber && std::ranges::all_of(behind, isLetter)) ||
          (behind.size() <= kLongestFigure && std::ranges::all_of(behind, isOfFigure)));
}

bool dkTLHasBlanksInSentence(istrview line) {
  constexpr istrview kDots = u"....";
  constexpr std::ptrdiff_t kFewestBlanks = 3;
  for (std::size_t at = line.find(kDots, 1); at != istrview::npos; at = line.find(kDots, at)) {
    at = std::min(line.find_first_not_of(u'.', at), line.size());
    const istrview behind = line.substr(std::min(line.find_first_not_of(u' ', at), line.size()));
    if (!behind.empty() && vnkIsLower(char32_t{behind.front()}) &&
        (std::ranges::count(behind, u' ') >= kFewestBlanks || behind.find(kDots) != istrview::npos))
      return true;
  }
  return false;
}

// Whether a letter or a digit is the next thing to be seen.
static bool isWord(const DKTLStory& story, std::uint32_t at, std::uint32_t end) {
  while (at < end && story.chars[at].flags & kWhite) ++at;
  return at < end && vnkIsAlnum(char32_t{story.chars[at].unit});
}

// Where a line's letters end, without the blanks behind them.
static double endOf(const DKTLStory& story, const DKTLLine& line) {
  double end = line.x + static_cast<double>(line.width);
  for (std::uint32_t i = line.end; i > line.first && story.chars[i - 1].flags & (kWhite | kEnd); --i)
    end -= dkTLCharWidth(story, story.chars[i - 1]);
  return end;
}

static void findLeaders(DKTLStory& story) {
  constexpr double kRoomForDots = 4;  // of them
  std::uint32_t taken = 0, kept = 0;  // characters that have been looked at, and how many there are of them now
  std::size_t para = 0;
  const auto takeUpTo = [&](std::uint32_t end) {
    const auto chars = story.chars.begin();
    if (kept < taken) std::move(chars + taken, chars + end, chars + kept);
    kept += end - taken;
    taken = end;
  };
  std::vector<std::optional<DKTLTab>> stops(story.galleys.size());  // where the last such line of each frame ends
  // Where the line above ends. A paragraph whose last line is shorter than that has no number at its edge: its dots are
  // to be written on.
  double above = 0;
  for (DKTLLine& line : story.lines) {
    const bool program = para < story.paras.size() && story.paras[para].props.keepLines;
    const double right = endOf(story, line) - story.galleys[line.galley].box.left;
    std::optional<DKTLTab>& stop = stops[line.galley];
    const bool known = stop && std::abs(stop->at - right) < kSameStop;
    const bool last = para < story.paras.size() && story.paras[para].end == line.end;
    const bool alone = last && line.flags & DKTL_LINE_FIRST;
    const bool runsOn = !known && !(line.flags & DKTL_LINE_FIRST) && above > right + kSameStop;
    above = right;
    std::vector<Dots> fields = program ? std::vector<Dots>() : findFields(story, line, last, alone);
    Dots dots;
    if (!fields.empty())
      dots = fields.back(), fields.pop_back();
    else if (!program)
      dots = findDots(story, line, known, alone);
    if (runsOn && dots.end > 0 && areTight(story, dots) && isWord(story, dots.end, line.end)) dots = {};
    const bool single = known && dots.end == dots.first;
    if (single && !program) dots = findNumber(story, line);
    const std::uint32_t end = line.end;
    line.first = kept;
    for (const Dots& field : fields) {
      takeUpTo(field.first);
      const char32_t sign{story.chars[field.sign].unit};
      const DKTLChar model = story.chars[field.sign];
      // Lines to write on that stand beside each other, as for two signatures: the white between them is a tab, too.
      const double drawn = field.last + field.step - field.x;
      const bool apart = sign == U'_' && field.width - drawn > kApart * std::abs(unitOf(story, model));
      const double width = apart ? drawn : field.width;
      story.chars[kept] = model;
      makeTab(story, story.chars[kept++], width);
      DKTLParaProps& props = story.paras[para].props;
      if (line.flags & DKTL_LINE_FIRST && props.start > field.x) props.start = props.first;
      if (!props.tabs) props.tabs.emplace();
      props.tabs->push_back({field.x + width, DKTLTabKind::Start, sign, field.step, field.begin, field.last});
      if (apart) {
        story.chars[kept] = model;
        makeTab(story, story.chars[kept++], field.width - drawn);
        props.tabs->push_back({field.x + field.width, DKTLTabKind::Start});
      }
      taken = field.end;
    }
    if (dots.end > dots.first) {
      takeUpTo(dots.first);
      const char32_t sign = single ? U'.' : char32_t{story.chars[dots.sign].unit};
      story.chars[kept] = story.chars[dots.sign];
      makeTab(story, story.chars[kept++], dots.width);
      taken = dots.end;
      DKTLParaProps& props = story.paras[para].props;
      // A single line tells nothing of the others: what was taken for their indent is what the dots lead to.
      if (line.flags & DKTL_LINE_FIRST && props.start > dots.x) props.start = props.first;
      // Long numbers come up to the dots that end before them; those above show that they do.
      const bool ends = !dots.touch || (known && std::abs(stop->last - dots.last) < kSameStop);
      if (!single) stop = {right, DKTLTabKind::End, sign, dots.step, dots.begin, ends ? dots.last : 0};
      // Stops that the paragraph is known to have stay.
      std::vector<DKTLTab> tabs = props.tabs.value_or(std::vector<DKTLTab>());
      std::erase_if(tabs, [right](const DKTLTab& tab) { return tab.at > right - kSameStop; });
      tabs.push_back(*stop);
      // Titles of chapters often have none, though there is room.
      if (single && dots.width > kRoomForDots * stop->step) tabs.back() = {right, stop->kind};
      props.tabs = std::move(tabs);
    }
    takeUpTo(end);
    line.end = kept;
    if (para < story.paras.size() && story.paras[para].end == end) story.paras[para++].end = line.end;
  }
  story.chars.resize(kept);
}

// Behind each gap before text that ends at a stop everything ends there: the widest one is the tab.
static bool isWidestFrom(const DKTLStory& story, std::uint32_t first, std::uint32_t end) {
  const double width = dkTLCharWidth(story, story.chars[first]);
  return std::none_of(story.chars.begin() + first + 1, story.chars.begin() + end, [&](const DKTLChar& c) {
    return c.flags & DKTL_GAP && c.length == 0 && dkTLCharWidth(story, c) > width;
  });
}

// Many programs write a blank and move on from there: behind the number of a row, such as "12" or "1 a", to its text,
// and elsewhere to a known stop.
static bool isBlankBeforeStop(const DKTLStory& story, const DKTLLine& line, std::uint32_t at, bool stops) {
  constexpr double kWider = 2;           // times the blank of the font
  constexpr std::uint32_t kLongest = 5;  // characters
  const DKTLChar& blank = story.chars[at];
  return blank.flags & DKTL_BLANK && at > line.first && (stops || at - line.first <= kLongest) &&
         dkTLCharWidth(story, blank) > kWider * static_cast<double>(blank.advance);
}

// White space that ends where a stop wants it to.
static void findGaps(DKTLStory& story) {
  constexpr double kAtStop = 0.3;  // points
  // Ems; at a stop that nobody has set it may be chance. Half an em, as stands behind many numbers, is rounded in
  // files.
  constexpr double kLeast = 0.49, kLeastUsual = 1;
  for (const DKTLLine& line : story.lines) {
    const DKTLParaProps& props = story.paras[dkTLParaOf(story, line.first)].props;
    double x = line.x - story.galleys[line.galley].box.left;
    // The blanks of a typewriter are wide, and end at few places. Behind a number that hangs out a title begins at the
    // indent.
    const bool hangs = line.flags & DKTL_LINE_FIRST && props.start > props.first;
    const bool sure = (props.tabs || hangs) && !props.keepLines;
    double taken = -HUGE_VAL;  // a stop at which the rest of the line ends already
    for (std::uint32_t i = line.first; i < line.end; ++i) {
      DKTLChar& c = story.chars[i];
      const double width = dkTLCharWidth(story, c);
      const double least = (sure ? kLeast : kLeastUsual) * std::abs(unitOf(story, c));
      const bool white =
          (c.flags & DKTL_GAP && c.length == 0) || (sure && isBlankBeforeStop(story, line, i, props.tabs.has_value()));
      const bool gap = white && i + 1 < line.end && width > least;
      if (dkTLIsTab(c))  // dots lead to all that stands behind them
        if (const std::optional<DKTLTab> stop = dkTLTabNext(props, x); stop && stop->kind != DKTLTabKind::Start)
          taken = stop->at;
      if (const std::optional<DKTLTab> stop = gap ? dkTLTabNext(props, x) : std::nullopt) {
        const double end = stop->at - widthBeforeStop(story, stop->kind, i + 1, line.end);
        const bool chance = !props.tabs && stop->at != props.start &&
                            (props.align == DKTLAlign::Justify || width <= kLeastUsual * std::abs(unitOf(story, c)));
        const bool widest = stop->kind == DKTLTabKind::Start || isWidestFrom(story, i, line.end);
        if (std::abs(x + width - end) < kAtStop && !chance && widest && stop->at > taken) {
          makeTab(story, c, width);
          if (stop->kind != DKTLTabKind::Start) taken = stop->at;
        }
      }
      x += width;
    }
  }
}

void dkTLFindTabs(DKTLStory& story) {
  if (story.styles.empty() || !dkSettings().detectTabs) return;
  findLeaders(story);
  findGaps(story);
}

bool dkTLLineHasDotsOnly(const DKTLStory& story, const DKTLLine& line, double left, double right) {
  bool any = false;
  double end = line.x;
  for (std::uint32_t at = line.first; at < line.end && end < right; ++at) {
    const DKTLChar& c = story.chars[at];
    const bool tab = c.flags & DKTL_TAB, white = c.flags & (kWhite | kEnd);
    const double begin = std::exchange(end, end + dkTLCharGetWidth(story, line, at)), middle = (begin + end) / 2;
    if (tab ? end <= left : middle <= left || middle >= right) continue;
    const bool dots = c.unit == u'.' || (tab && c.length > 0);
    if (!dots && !tab && !white) return false;
    any |= dots;
  }
  return any;
}
