#include "corvan2/flow/tree/stripboxes.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dktag.h"
#include "dkd/object/dknames.h"

namespace {

constexpr int kDeepest = 100;

const DKDict* getAround(const DKDict* element) {
  return dkDictGetDict(element, DKN.P);
}

// The box of a text: that has an element of its own.
const DKDict* getBox(const VNKReadStrip& strip, std::size_t text) {
  return getAround(strip.items[text].begins);
}

// Whether the boxes from two texts up to those around them have the same tags.
bool areSameTags(const DKDict* one, const DKDict* around, const DKDict* other, const DKDict* otherAround) {
  for (int i = 0; i < kDeepest && one && other; ++i, one = getAround(one), other = getAround(other)) {
    if (one == around || other == otherAround) return one == around && other == otherAround;
    if (dkTagGetName(one) != dkTagGetName(other)) return false;
  }
  return false;
}

const DKDict* findCommon(const DKDict* one, const DKDict* other) {
  std::vector<const DKDict*> boxes;
  for (int i = 0; i < kDeepest && one; ++i, one = getAround(one)) boxes.push_back(one);
  for (int i = 0; i < kDeepest && other; ++i, other = getAround(other))
    if (std::ranges::find(boxes, other) != boxes.end()) return other;
  return nullptr;
}

}  // namespace

VNKStripBoxes::VNKStripBoxes(const VNKReadStrip& strip) : strip_(strip) {
  for (std::size_t begin = 0, end = 0; begin < strip.things.size(); begin = end) {
    while (end < strip.things.size() && strip.items[end].page == strip.items[begin].page) ++end;
    readPage(begin, end);
  }
}

void VNKStripBoxes::readPage(std::size_t begin, std::size_t end) {
  const std::vector<VNKStripThing>& things = strip_.things;
  std::vector<Box> boxes;
  std::unordered_map<const DKDict*, std::size_t> places;
  for (std::size_t i = begin; i < end; ++i) {
    const DKDict* element = strip_.items[i].begins ? getBox(strip_, i) : nullptr;
    for (int deep = 0; deep < kDeepest && element; ++deep) {
      const DKDict* around = getAround(element);
      const auto [place, isNew] = places.try_emplace(element, boxes.size());
      if (isNew) boxes.push_back({element, around, i, i});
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
    if (above && box.around) {
      const double white = things[box.first].from - things[above->last].to;
      if (white > -kVNKStripSame) {
        pairs_.push_back({above->last, box.first, box.around});
        whites_.push_back(white);
      }
    }
    above = &box;
  }
}

bool VNKStripBoxes::isSameLook(std::size_t one, std::size_t other) const {
  constexpr double kSameSize = 0.1;  // points
  return std::fabs(strip_.things[one].size - strip_.things[other].size) < kSameSize &&
         vnkTextIsBold(*strip_.items[one].node) == vnkTextIsBold(*strip_.items[other].node);
}

bool VNKStripBoxes::isLike(const Pair& one, const Pair& other) const {
  return isSameLook(one.above, other.above) && isSameLook(one.below, other.below) &&
         areSameTags(getBox(strip_, one.above), one.around, getBox(strip_, other.above), other.around) &&
         areSameTags(getBox(strip_, one.below), one.around, getBox(strip_, other.below), other.around);
}

std::optional<double> VNKStripBoxes::FindWhite(std::size_t last, std::size_t next) const {
  if (!strip_.items[last].begins || !strip_.items[next].begins) return {};
  const Pair cut{last, next, findCommon(getBox(strip_, last), getBox(strip_, next))};
  if (!cut.around) return {};
  std::vector<double> whites;
  for (std::size_t i = 0; i < pairs_.size(); ++i)
    if (isLike(pairs_[i], cut)) whites.push_back(whites_[i]);
  if (whites.empty()) return {};
  const auto middle = whites.begin() + static_cast<std::ptrdiff_t>((whites.size() - 1) / 2);
  std::ranges::nth_element(whites, middle);
  return *middle;
}
