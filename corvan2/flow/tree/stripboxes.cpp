/*
 * Learns from the tags of a document how far neighbouring boxes stand apart, to tell where a
 * page's text would go on below the page before, or where one more paragraph would stand. The
 * constructor turns the things of each page into lines and these into pairs of neighbours within
 * the same parent. Questions about a new pair are answered by pairs whose two sides look alike,
 * first from the strip and then, if that has no clear answer, from pages of the whole document,
 * which are read once and kept.
 */
#include "corvan2/flow/tree/stripboxes.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <unordered_map>

#include "corvan2/flow/tree/stripparagraphs.h"
#include "corvan2/flow/tree/stripthings.h"
#include "corvan2/page/basics/pagetags.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dktag.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"

namespace {

// Bounds each walk up the parents, so that a damaged tree whose parents form a loop can't hang it.
constexpr int kDeepest = 100;

const DKDict* getAround(const DKDict* element) {
  return dkDictGetDict(element, DKN.P);
}

// The nearest box around the second element that also holds the first. Each element counts as a
// box around itself, and null gives null.
const DKDict* findCommon(const DKDict* one, const DKDict* other) {
  std::vector<const DKDict*> boxes;
  for (int i = 0; i < kDeepest && one; ++i, one = getAround(one)) boxes.push_back(one);
  for (int i = 0; i < kDeepest && other; ++i, other = getAround(other))
    if (std::ranges::find(boxes, other) != boxes.end()) return other;
  return nullptr;
}

}  // namespace

bool VNKStripBoxes::Side::IsLike(const Side& other) const {
  constexpr double kSameSize = 0.1;  // points
  return std::fabs(size - other.size) < kSameSize && bold == other.bold && tags == other.tags;
}

VNKStripBoxes::VNKStripBoxes(const VNKReadStrip& strip) : strip_(strip), lines_(strip.pages.all.size()) {
  for (std::size_t begin = 0, end = 0; begin < strip.things.size(); begin = end) {
    // Things of a page must follow each other: if a page came again later, its lines would replace
    // the earlier ones.
    const int page = strip.items[begin].page;
    while (end < strip.things.size() && strip.items[end].page == page) ++end;
    readPage(lines_[static_cast<std::size_t>(page)] = readLines(begin, end));
  }
}

std::vector<VNKStripBoxes::Line> VNKStripBoxes::readLines(std::size_t begin, std::size_t end) const {
  std::vector<Line> lines;
  for (std::size_t i = begin; i < end; ++i) {
    const VNKStripThing& thing = strip_.things[i];
    if (thing.kind != VNKStripKind::Line || !strip_.items[i].begins || thing.frame >= 0) continue;
    const double base = thing.from + thing.up;
    lines.push_back({i, getAround(strip_.items[i].begins), thing.from, thing.to, base, base});
  }
  const std::size_t texts = lines.size();
  for (std::size_t i = begin; i < end; ++i) {
    const VNKStripThing& thing = strip_.things[i];
    const DKDict* element = strip_.items[i].drawnFor;
    // True if the element is the line's box or lies around it. Such a drawing is the ground or
    // border of something already listed, not a neighbour of it. Pictures added before count as
    // well, so a second drawing of the same element is dropped.
    const auto isIn = [element](const Line& line) { return findCommon(line.box, element) == element; };
    if (thing.kind != VNKStripKind::Whole || !element || std::ranges::any_of(lines, isIn)) continue;
    bool within = false;
    for (std::size_t j = 0; j < texts; ++j) {
      Line& line = lines[j];
      const double height = line.bottom - line.top;
      if (std::min(thing.to, line.bottom) - std::max(thing.from, line.top) < height / 4) continue;
      within = true;
      const double over = std::max(line.top - thing.from, 0.0), under = std::max(thing.to - line.bottom, 0.0);
      // The head moves up with the top, so the extra height of a picture doesn't count as pitch. A
      // line from 100 to 112 with its base at 110 and a picture from 90 gets its top at 90 and its
      // head at 100, while its foot stays at 110.
      line.top -= over, line.head -= over;
      line.bottom += under, line.foot += under;
    }
    if (!within) lines.push_back({i, strip_.items[i].drawnFor, thing.from, thing.to, thing.from, thing.to});
  }
  return lines;
}

// The tags of a side go from its line up to the shared parent, which is left out; tags used within
// lines are skipped, as they don't make a box. The pitch goes from foot to head, which are
// baselines for plain text and edges for a picture by itself.
VNKStripBoxes::Pair VNKStripBoxes::makePair(const Line& above, const Line& below, const DKDict* around) const {
  const auto makeSide = [&](const Line& line) {
    const bool isText = strip_.things[line.thing].kind == VNKStripKind::Line;
    Side side{strip_.things[line.thing].size, isText && vnkTextIsBold(*strip_.items[line.thing].node), {}};
    const DKDict* box = line.box;
    for (int i = 0; i < kDeepest && box && box != around; ++i, box = getAround(box))
      if (const DKName tag = dkTagGetName(box); tag && !vnkTagIsWithinLines(tag)) side.tags.push_back(tag);
    return side;
  };
  return {makeSide(above), makeSide(below), around, below.head - above.foot, below.top - above.bottom};
}

// Each line is entered in all boxes around it, so that a box knows its highest and lowest line on
// this page. Boxes with the same parent are then paired from top to bottom.
void VNKStripBoxes::readPage(const std::vector<Line>& lines) {
  struct Box {
    const DKDict* around;
    const Line *first, *last;  // that stand highest and lowest in it
  };
  constexpr double kClose = 0.4;  // ems
  std::vector<Box> boxes;
  std::unordered_map<const DKDict*, std::size_t> places;
  for (const Line& line : lines) {
    const DKDict* element = line.box;
    for (int deep = 0; deep < kDeepest && element; ++deep) {
      const DKDict* around = getAround(element);
      const auto [place, isNew] = places.try_emplace(element, boxes.size());
      if (isNew) boxes.push_back({around, &line, &line});
      Box& box = boxes[place->second];
      if (line.top < box.first->top) box.first = &line;
      if (line.bottom > box.last->bottom) box.last = &line;
      element = around;
    }
  }
  // The indices in places are stale after this. The pointers kept in before are taken later and
  // stay good, as boxes no longer changes.
  std::ranges::stable_sort(boxes, {}, [](const Box& box) { return box.first->top; });
  std::unordered_map<const DKDict*, const Box*> before;  // in each box
  for (const Box& box : boxes) {
    const Box*& above = before[box.around];
    // Lines may be set closer than their letters are high.
    const double close = kClose * strip_.things[box.first->thing].size;
    // Boxes side by side make no pair. At a size of 10, a box may begin up to 4 points above the
    // end of the one before.
    if (above && box.around && box.first->top > above->last->bottom - close)
      pairs_.push_back(makePair(*above->last, *box.first, box.around));
    above = &box;
  }
}

// Pages from all its parts, each by itself.
const VNKStripBoxes::Pairs& VNKStripBoxes::readDocument() const {
  constexpr int kMost = 24;
  DKDoc* doc = strip_.pages.all.front().page->doc;
  Known& known = dkDocCache<Known>(doc);
  if (known.asked) return known.pairs;
  known.asked = true;
  const int count = dkDocGetPageCount(doc), read = std::min(count, kMost);
  // Spreads the pages over the document: of 100 pages, 24 are read, beginning with 0, 4, 8 and
  // ending with 95.
  for (int i = 0; i < read; ++i) {
    DKPage* page = dkDocGetPage(doc, i * count / read);
    if (!page) {
      vnkErrorClear();
      continue;
    }
    VNKReadStrip own{{page, 0, nullptr, {}}};
    if (vnkStripFindThings(own)) std::ranges::move(VNKStripBoxes(own).pairs_, std::back_inserter(known.pairs));
  }
  return known.pairs;
}

// Asks pairs in the same parent first, then those of the strip, and the document last, as that may
// mean reading many pages. Only the sides and the parent of the cut are used, not its own
// distances.
std::optional<double> VNKStripBoxes::findPitch(const Pair& cut) const {
  const auto findMiddle = [&cut](const Pairs& pairs, bool beside = false) -> std::optional<double> {
    std::vector<double> pitches;
    for (const Pair& pair : pairs)
      if ((!beside || pair.around == cut.around) && pair.above.IsLike(cut.above) && pair.below.IsLike(cut.below))
        pitches.push_back(pair.pitch);
    if (pitches.empty()) return {};
    // The lower middle one, which counts if at least half of all are near it. Of 20, 20.5 and 35
    // it is 20.5; 20, 30, 40 and 50 give nothing.
    const auto middle = pitches.begin() + static_cast<std::ptrdiff_t>((pitches.size() - 1) / 2);
    std::ranges::nth_element(pitches, middle);
    const double pitch = *middle;
    const auto same = std::ranges::count_if(pitches, [pitch](double each) { return vnkStripIsNear(each, pitch); });
    return 2 * same >= std::ssize(pitches) ? std::optional(pitch) : std::nullopt;  // others have more between them
  };
  if (const std::optional<double> beside = findMiddle(pairs_, true)) return beside;
  const std::optional<double> near = findMiddle(pairs_);
  return near ? near : findMiddle(readDocument());
}

// Needs a page with another one before it, so at least 1. The result puts the head of the page's
// highest line one pitch below the foot of the lowest line before: with down at 0, a foot at 700,
// a pitch of 20 and a head at 60, it is 660.
std::optional<double> VNKStripBoxes::FindBegin(int page) const {
  const std::vector<Line>&before = lines_[static_cast<std::size_t>(page) - 1],
        &own = lines_[static_cast<std::size_t>(page)];
  if (before.empty() || own.empty()) return {};
  const Line &last = *std::ranges::max_element(before, {}, &Line::bottom),
             &next = *std::ranges::min_element(own, {}, &Line::top);
  const DKDict* around = findCommon(last.box, next.box);
  if (!around || vnkStripIsOneText(strip_, last.thing, next.thing)) return {};
  const double down = strip_.pages[page - 1].begin + strip_.pages.TopOf(page - 1) - strip_.pages.TopOf(page);
  const Pair cut = makePair(last, next, around);
  const std::optional<double> pitch = findPitch(cut);
  return pitch ? std::optional(down + last.foot + *pitch - next.head) : std::nullopt;
}

// Of two margins that meet the larger one counts. So white above or below a box is its own margin where its neighbour
// has less elsewhere, and no margin is larger than the least.
std::optional<double> VNKStripBoxes::findMargin(const Side& box) const {
  const auto findLeast = [this](const Side& like, Side Pair::*at) {
    double least = HUGE_VAL;
    for (const Pair& pair : pairs_)
      if ((pair.*at).IsLike(like)) least = std::min(least, pair.white);
    return least;
  };
  std::optional<double> own;
  // White of 20 between this box and a neighbour that has 8 elsewhere on the same side is more
  // than 9.5, so the neighbour can't be its cause and the 20 belong to this box.
  for (const Pair& pair : pairs_)
    if ((pair.above.IsLike(box) && pair.white > findLeast(pair.below, &Pair::below) + kVNKStripSame) ||
        (pair.below.IsLike(box) && pair.white > findLeast(pair.above, &Pair::above) + kVNKStripSame))
      own = std::max(own.value_or(0), pair.white);
  if (own) return own;
  // No pair shows a margin of its own, so the smallest white on either side is the upper bound
  // that is left.
  const double least = std::min(findLeast(box, &Pair::above), findLeast(box, &Pair::below));
  return least < HUGE_VAL ? std::optional(least) : std::nullopt;
}

// Treats the box as if it were repeated below itself: its last line is the upper side and its
// first line the lower one. Both must be among the lines read from the first page of the strip, or
// there is no answer.
std::optional<double> VNKStripBoxes::FindNext(std::size_t first, std::size_t last) const {
  const std::vector<Line>& lines = lines_.front();
  const auto head = std::ranges::find(lines, first, &Line::thing), foot = std::ranges::find(lines, last, &Line::thing);
  if (head == lines.end() || foot == lines.end()) return {};
  const Pair next = makePair(*foot, *head, getAround(vnkTagFindBox(strip_.items[last].begins)));
  if (const std::optional<double> pitch = findPitch(next)) return pitch;
  const std::optional<double> margin = findMargin(next.below);
  // A margin lies between edges, so the parts below the last baseline and above the first one are
  // added: 3, a margin of 10 and 9 make a pitch of 22.
  return margin ? std::optional(foot->bottom - foot->foot + *margin + head->head - head->top) : std::nullopt;
}
