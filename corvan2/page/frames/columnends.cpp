/*
 * Finds how far right a frame may be widened before it would run into the column beside it. The
 * constructor sorts the lines by baseline and records where a left column goes on under the end of
 * a right one. Keep first lowers the wanted edge by what findBetween and findDrawnLater give, then
 * looks the frame up among the recorded columns. Heights grow upwards, and HUGE_VAL means that a
 * test sets no limit. Pointers into the page's lines are held, so these must not move while the
 * object is in use.
 */
#include "corvan2/page/frames/columnends.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/tree/pagetree.h"
#include "dkd/document/dkpage.h"

VNKColumnEnds::VNKColumnEnds(const VNKPage& page) : page_(page) {
  constexpr double kNarrowest = 12;   // ems of running text
  constexpr std::size_t kFewest = 3;  // lines
  using Lines = std::vector<const VNKLine*>;
  Lines all;
  rising_.reserve(page.lines.size());
  for (const VNKLine& line : page.lines) rising_.push_back(&line);
  std::ranges::stable_sort(rising_, {}, &VNKLine::base);
  std::map<std::pair<std::uint16_t, long>, Lines> begins;  // by turn and place
  // Left edges are rounded, so 71.6 and 72.4 share the key 72. `all` also keeps the lines whose
  // group is dropped below for being too small, as a single one of them can show that text runs
  // across two columns.
  for (const VNKLine& line : page.lines)
    if (!line.running && line.place.grid < 0 && line.right - line.left > kNarrowest * line.size)
      all.push_back(&line), begins[{line.turn, std::lround(line.left)}].push_back(&line);
  std::erase_if(begins, [](const auto& each) { return each.second.size() < kFewest; });
  for (const auto& [begin, beside] : begins) {
    const double next = beside.front()->left;
    const double top = std::ranges::max(beside, {}, &VNKLine::top)->top,
                 end = std::ranges::min(beside, {}, &VNKLine::bottom)->bottom;
    // Text over both columns ends them.
    const auto isAcross = [&, turn = begin.first](const VNKLine* line) {
      return line->turn == turn && line->left < next - 1 && line->right > next && line->top < top;
    };
    if (std::ranges::any_of(all, isAcross)) continue;
    for (const auto& [place, lines] : begins) {
      // Keys are ordered by turn and then by place, so a smaller key with the same turn is a
      // column farther left.
      if (place >= begin || place.first != begin.first) continue;
      Column column{begin.first, lines.front()->left, 0, end, end, next};
      std::size_t inside = 0, below = 0;
      for (const VNKLine* line : lines) {
        // A line that reaches past `next` is not text of the left column alone, and would push
        // `right` into the other one.
        if (line->right > next) continue;
        ++inside;
        below += line->top < end;
        column.right = std::max(column.right, line->right);
        column.bottom = std::min(column.bottom, line->bottom);
      }
      if (inside >= kFewest && below > 0) columns_.push_back(column);
    }
  }
}

// Both limits are excluded: findLines(100, 120) gives the baselines over 100 and under 120, lowest
// first.
std::span<const VNKLine* const> VNKColumnEnds::findLines(double above, double below) const {
  const auto begin = std::ranges::upper_bound(rising_, above, {}, &VNKLine::base);
  return {begin, std::ranges::lower_bound(begin, rising_.end(), below, {}, &VNKLine::base)};
}

// The last line of an address beside two groups of short texts may stand at the height of the white between these: it
// ends where the lines above it do.
double VNKColumnEnds::findBetween(const VNKGalley& galley) const {
  constexpr double kNear = 1.6, kBelow = 2.5, kApart = 1;  // ems
  if (galley.lines.size() > 1 || galley.running) return HUGE_VAL;
  const VNKLine& own = page_.lines[galley.lines.front()];
  const auto beginsAt = [&own](double left) {
    return [&own, left](const VNKLine* line) { return line->turn == own.turn && vnkIsNear(line->left, left); };
  };
  const auto near = findLines(own.base, own.base + kNear * own.size);
  const auto above = std::ranges::find_if(near, beginsAt(own.left));
  if (above == near.end()) return HUGE_VAL;
  const auto below = findLines(own.base - kBelow * own.size, own.base);
  // With size 10 and an own right edge of 200, a text beside the line above counts from 210 on, if
  // another one begins at its place less than 25 below this line. If it begins at 230, the result
  // is 220.
  double end = HUGE_VAL;
  for (const VNKLine* beside : findLines((*above)->base - own.size, (*above)->base + own.size))
    if (beside->turn == own.turn && beside->left >= own.right + kApart * own.size &&
        vnkIsInRow(beside->base, (*above)->base, own.size) && std::ranges::any_of(below, beginsAt(beside->left)))
      end = std::min(end, beside->left - kApart * own.size);
  return end;
}

// Browsers draw one column after the other: texts that stand higher than this one, and beside those above it, but were
// drawn later are the next column.
double VNKColumnEnds::findDrawnLater(const VNKGalley& galley) const {
  constexpr std::size_t kFewest = 3, kMost = 1000;  // lines
  if (galley.running || page_.lines.size() > kMost || !vnkDocIsFromBrowser(page_.page->doc)) return HUGE_VAL;
  const auto wordOf = [](const VNKLine& line) { return line.words.front(); };
  // Word indexes serve as the order of drawing: below `first` is earlier than the frame, above
  // `last` is later.
  std::uint32_t first = UINT32_MAX, last = 0;
  for (const std::uint32_t i : galley.lines)
    first = std::min(first, wordOf(page_.lines[i])), last = std::max(last, wordOf(page_.lines[i]));
  const Rect& box = galley.box;
  double end = HUGE_VAL, own = box.right;
  std::size_t beside = 0;
  for (const VNKLine* line : findLines(box.top, HUGE_VAL)) {  // upwards
    if (line->turn != galley.turn || line->running) continue;
    const bool isAbove = line->left < own && line->right > box.left;
    if (isAbove && line->right > end) break;  // it stands across both
    // Earlier lines over the frame belong to its column and may be wider than it; later ones must
    // begin beyond the widest found so far.
    if (wordOf(*line) < first && isAbove)
      own = std::max(own, line->right);
    else if (wordOf(*line) > last && line->left > own)
      end = std::min(end, line->left), ++beside;
  }
  return beside >= kFewest && end > own ? end - page_.lines[galley.lines.front()].size : HUGE_VAL;
}

double VNKColumnEnds::Keep(const VNKGalley& galley, double right) const {
  // The white taken off in findDrawnLater may lead to an edge inside the frame: with the next
  // column at 305, size 10 and a frame that ends at 300 it gives 295, which is raised to 300.
  right = std::min({right, findBetween(galley), std::max(findDrawnLater(galley), galley.box.right)});
  const Rect& box = galley.box;
  double end = 0, next = right;
  for (const Column& column : columns_) {
    if (galley.running || column.turn != galley.turn || column.left > box.left + 1 || column.right < box.left ||
        box.top > column.top || box.bottom < column.bottom - 1 || column.next < box.right || column.next > next)
      continue;
    // The nearest `next` wins; among columns with the same one, the widest `right` does.
    end = column.next < next ? column.right : std::max(end, column.right);
    next = column.next;
  }
  return end > 0 ? std::max(end, box.right) : right;
}
