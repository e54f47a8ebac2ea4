#include "corvan2/flow/tree/stripboxes.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <unordered_map>

#include "corvan2/flow/tree/stripthings.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dktag.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"

namespace {

constexpr int kDeepest = 100;

const DKDict* getAround(const DKDict* element) {
  return dkDictGetDict(element, DKN.P);
}

// The box of a text: that has an element of its own.
const DKDict* getBox(const VNKReadStrip& strip, std::size_t text) {
  return getAround(strip.items[text].begins);
}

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

VNKStripBoxes::VNKStripBoxes(const VNKReadStrip& strip) : strip_(strip) {
  for (std::size_t begin = 0, end = 0; begin < strip.things.size(); begin = end) {
    while (end < strip.things.size() && strip.items[end].page == strip.items[begin].page) ++end;
    readPage(begin, end);
  }
}

VNKStripBoxes::Pair VNKStripBoxes::makePair(std::size_t above, std::size_t below, const DKDict* around) const {
  const auto makeSide = [&](std::size_t text) {
    Side side{strip_.things[text].size, vnkTextIsBold(*strip_.items[text].node), {}};
    const DKDict* box = getBox(strip_, text);
    for (int i = 0; i < kDeepest && box && box != around; ++i, box = getAround(box))
      side.tags.push_back(dkTagGetName(box));
    return side;
  };
  const auto baseOf = [this](std::size_t text) { return strip_.things[text].from + strip_.things[text].up; };
  return {makeSide(above), makeSide(below), around, baseOf(below) - baseOf(above)};
}

void VNKStripBoxes::readPage(std::size_t begin, std::size_t end) {
  struct Box {
    const DKDict* around;
    std::size_t first, last;  // the texts that stand highest and lowest in it
  };
  constexpr double kClose = 0.4;  // ems
  const std::vector<VNKStripThing>& things = strip_.things;
  std::vector<Box> boxes;
  std::unordered_map<const DKDict*, std::size_t> places;
  for (std::size_t i = begin; i < end; ++i) {
    const DKDict* element = strip_.items[i].begins ? getBox(strip_, i) : nullptr;
    for (int deep = 0; deep < kDeepest && element; ++deep) {
      const DKDict* around = getAround(element);
      const auto [place, isNew] = places.try_emplace(element, boxes.size());
      if (isNew) boxes.push_back({around, i, i});
      Box& box = boxes[place->second];
      if (things[i].from < things[box.first].from) box.first = i;
      if (things[i].to > things[box.last].to) box.last = i;
      element = around;
    }
  }
  std::ranges::stable_sort(boxes, {}, [&things](const Box& box) { return things[box.first].from; });
  std::unordered_map<const DKDict*, const Box*> before;  // in each box
  for (const Box& box : boxes) {
    const Box*& above = before[box.around];
    // Lines may be set closer than their letters are high.
    const double close = kClose * things[box.first].size;
    if (above && box.around && things[box.first].from > things[above->last].to - close)
      pairs_.push_back(makePair(above->last, box.first, box.around));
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

std::optional<double> VNKStripBoxes::FindPitch(std::size_t last, std::size_t next) const {
  if (!strip_.items[last].begins || !strip_.items[next].begins) return {};
  const DKDict* around = findCommon(getBox(strip_, last), getBox(strip_, next));
  if (!around) return {};
  const Pair cut = makePair(last, next, around);
  const auto findMiddle = [&cut](const Pairs& pairs, bool beside = false) -> std::optional<double> {
    std::vector<double> pitches;
    for (const Pair& pair : pairs)
      if ((!beside || pair.around == cut.around) && pair.above.IsLike(cut.above) && pair.below.IsLike(cut.below))
        pitches.push_back(pair.pitch);
    if (pitches.empty()) return {};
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
