#include "corvan2/flow/rows/decimals.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "corvan2/flow/state/flowtext.h"
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/page/basics/alike.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlplace.h"
#include "global/ichartype.h"

namespace {

constexpr std::size_t kLongest = 24;  // characters of a number
constexpr istrview kPoints = u".,";

bool isCell(const DKTLStory& story) {
  return story.galleys.size() == 1 && story.galleys.front().cell && story.lines.size() == 1 &&
         story.chars.size() <= kLongest;
}

// Without the signs of notes behind it. Empty when it is none.
istr numberOf(const DKTLStory& story) {
  static constexpr istrview kOthers = u".,+-\u2212\u2013' \u00A0\u202F";
  istr text = dkTLGetStr(story, 0, dkTLStoryEnd(story));
  text.erase(text.find_last_not_of(u" *\u2020\u2021") + 1);
  const auto isDigit = [](ichar c) { return vnkIsDigit(c); };
  const auto isPart = [](ichar c) { return vnkIsDigit(c) || kOthers.find(c) != istrview::npos; };
  if (!std::ranges::all_of(text, isPart) || std::ranges::none_of(text, isDigit)) text.clear();
  return text;
}

double placeIn(const DKTLStory& story, std::size_t end) {
  const DKTLLine& line = story.lines.front();
  double x = line.x;
  for (std::uint32_t at = line.first; at < end; ++at) x += dkTLCharGetWidth(story, line, at);
  return x;
}

// Many programs write a blank behind the text of a cell, which lines lose when they are laid out anew.
double findEnd(const DKTLStory& story, const istr& number) {
  std::size_t end = number.empty() ? dkTLStoryEnd(story) : number.size();
  while (end > 0 && story.chars[end - 1].flags & (DKTL_GAP | DKTL_BLANK)) --end;
  return placeIn(story, end);
}

// Whole numbers end at the point of the others.
double findPoint(const DKTLStory& story, const istr& number, ichar sign) {
  return placeIn(story, std::min(number.rfind(sign), number.size()));
}

struct Number {
  double down, left, point, right;  // the first: from the edited one
  ichar sign;
};

// The nearest ones in the column of a text.
std::vector<Number> findOthers(const DKTLStory& story) {
  constexpr std::size_t kMost = 8;
  const DKTLGalley& own = story.galleys.front();
  const DKTLLine& first = story.lines.front();  // its frame may reach over the next column
  const double left = first.width > 0 ? first.x : own.box.left,
               right = first.width > 0 ? first.x + first.width : own.box.right;
  std::vector<Number> others;
  const VNKKnownStories& known = dkDocCache<VNKKnownStories>(own.page->doc);
  const auto page = known.pages.find(own.page->ref);
  if (page == known.pages.end()) return others;
  for (const auto& each : page->second.stories) {
    if (each.get() == &story || !isCell(*each)) continue;
    const DKTLLine& line = each->lines.front();
    const DKTLGalley& galley = each->galleys.front();
    if (galley.page != own.page || !(galley.turn == own.turn) || line.x > right || line.x + line.width < left) continue;
    const istr number = numberOf(*each);
    const std::size_t point = number.find_last_of(kPoints);
    if (point == istr::npos) continue;
    others.push_back({std::fabs(line.y - story.lines.front().y), line.x, placeIn(*each, point), findEnd(*each, number),
                      number[point]});
  }
  std::ranges::sort(others, {}, &Number::down);
  others.resize(std::min(others.size(), kMost));
  return others;
}

// Where a column is set against one edge, that is how it goes on.
bool standAtPoints(const std::vector<Number>& numbers) {
  constexpr double kVaries = 1;  // point
  const auto varies = [&numbers](double Number::*edge) {
    const auto [least, most] = std::ranges::minmax(numbers, {}, edge);
    return most.*edge - least.*edge > kVaries;
  };
  return numbers.size() > 1 && !varies(&Number::point) && varies(&Number::left) && varies(&Number::right);
}

// Whether more amounts of a column end where one does than begin there. Those as long as each other don't show at which
// edge they stand, and mostly it is the right one.
bool endAt(const std::vector<Number>& numbers, double left, double right) {
  int ends = 0, begins = 0, both = 0;
  for (const Number& each : numbers) {
    const bool end = vnkIsSamePlace(each.right, right), begin = vnkIsSamePlace(each.left, left);
    both += end && begin;
    ends += end && !begin;
    begins += begin && !end;
  }
  return ends + both > 0 && (ends >= begins || both > begins);
}

}  // namespace

VNKDecimalColumn::VNKDecimalColumn(DKTLStory& story) : story_(story) {
  if (!isCell(story)) return;
  const std::vector<Number> others = findOthers(story);
  const istr number = numberOf(story);
  if (!standAtPoints(others)) {
    if (others.empty() || story.paras.front().props.align != DKTLAlign::Left) return;
    const DKTLLine& line = story.lines.front();
    const double left = line.width > 0 ? line.x : others.front().left,
                 right = line.width > 0 ? findEnd(story, number) : others.front().right;
    vnkFlowBegin(story);
    if (!story.flow) return;  // it can't be edited
    std::optional<bool>& ends = story.flow->endsBelowOthers;
    if (!ends) ends = endAt(others, left, right);
    if (*ends) end_ = number.empty() ? others.front().right : right;
    return;
  }
  const double point = others.front().point;
  if (!number.empty() && !vnkIsSamePlace(findPoint(story, number, others.front().sign), point)) return;
  point_ = point;
  sign_ = others.front().sign;
}

void VNKDecimalColumn::Align() {
  if (!(point_ || end_) || !isCell(story_)) return;
  const istr number = numberOf(story_);
  if (number.empty()) return;
  DKTLLine& line = story_.lines.front();
  line.x += point_ ? *point_ - findPoint(story_, number, sign_) : *end_ - findEnd(story_, number);
  line.flags |= DKTL_LINE_MOVED;
}
