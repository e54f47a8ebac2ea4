#include "corvan2/flow/tree/newbox.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "corvan2/flow/tree/stripthings.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/pagetags.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dktag.h"
#include "dkd/object/dknames.h"
#include "global/vnkmiddle.h"

namespace {

// Lines of the same box below each other.
struct Box {
  const DKDict* element;
  double from, to, size;
  bool bold;
  std::vector<double> bases{};

  bool IsLike(const Box& other) const {
    return dkTagGetName(element) == dkTagGetName(other.element) && vnkIsSameSize(size, other.size) &&
           bold == other.bold;
  }
};

std::vector<Box> readBoxes(const VNKReadStrip& page) {
  std::vector<Box> boxes;
  for (std::size_t i = 0; i < page.items.size(); ++i) {
    const DKDict* element = page.items[i].begins ? vnkTagFindBox(page.items[i].begins) : nullptr;
    if (!element) continue;
    const VNKStripThing& line = page.things[i];
    auto own = std::ranges::find(boxes, element, &Box::element);
    if (own == boxes.end())
      own = boxes.insert(own, {element, line.from, line.to, line.size, vnkTextIsBold(*page.items[i].node)});
    own->from = std::min(own->from, line.from), own->to = std::max(own->to, line.to);
    own->bases.push_back(line.from + line.up);
  }
  return boxes;
}

// Whether a box stands in that around another one, perhaps within others there.
bool isBeside(const Box& box, const Box& other) {
  constexpr int kDeepest = 100;
  const DKDict *around = dkDictGetDict(other.element, DKN.P), *up = box.element;
  for (int i = 0; i < kDeepest && up && up != around; ++i) up = dkDictGetDict(up, DKN.P);
  return up && up == around;
}

// Two boxes that follow each other in one.
struct Pair {
  const Box *above, *below;
  double white() const { return below->from - above->to; }
};

std::vector<Pair> findPairs(const VNKReadStrip& page, const std::vector<Box>& boxes) {
  std::vector<Pair> pairs;
  for (const Box& below : boxes) {
    const Box* above = nullptr;
    for (const Box& other : boxes)
      if ((isBeside(other, below) || isBeside(below, other)) && other.from < below.from &&
          other.to < below.from + kVNKStripSame && (!above || other.to > above->to))
        above = &other;
    const auto parts = [&](const VNKStripThing& thing) {
      return thing.from > above->to - kVNKStripSame && thing.to < below.from + kVNKStripSame;
    };
    if (above && std::ranges::none_of(page.things, parts)) pairs.push_back({above, &below});
  }
  return pairs;
}

// Of two margins that meet the larger one counts. So white above or below a box is its own margin where its neighbour
// has less elsewhere, and no margin is larger than the least.
std::optional<double> findWhite(const Box& box, const std::vector<Pair>& pairs) {
  const auto findLeast = [&pairs](const Box& like, const Box* Pair::*at) {
    double least = HUGE_VAL;
    for (const Pair& pair : pairs)
      if ((pair.*at)->IsLike(like)) least = std::min(least, pair.white());
    return least;
  };
  std::optional<double> own;
  for (const Pair& pair : pairs)
    if ((pair.above->IsLike(box) && pair.white() > findLeast(*pair.below, &Pair::below) + kVNKStripSame) ||
        (pair.below->IsLike(box) && pair.white() > findLeast(*pair.above, &Pair::above) + kVNKStripSame))
      own = std::max(own.value_or(0), pair.white());
  if (own) return own;
  const double least = std::min(findLeast(box, &Pair::above), findLeast(box, &Pair::below));
  return least < HUGE_VAL ? std::optional(least) : std::nullopt;
}

}  // namespace

std::optional<double> vnkFindPitchOfNewBox(DKPage* page, const DKVisual* first, const DKVisual* last) {
  static const DKName kUnnamed = dkNameCreate("NonStruct");
  VNKReadStrip read{{page, 0, nullptr, {}}};
  if (!vnkStripFindThings(read)) return {};
  const auto find = [&read](const DKVisual* text) {
    return std::ranges::find_if(read.items,
                                [text](const VNKStripItem& item) {
                                  return item.begins &&
                                         std::ranges::find(item.node->visuals, text) != item.node->visuals.end();
                                }) -
           read.items.begin();
  };
  const auto begin = static_cast<std::size_t>(find(first)), end = static_cast<std::size_t>(find(last));
  if (std::max(begin, end) >= read.items.size()) return {};
  const std::vector<Box> boxes = readBoxes(read);
  const auto own = std::ranges::find(boxes, vnkTagFindBox(read.items[end].begins), &Box::element);
  if (own == boxes.end() || vnkTagFindBox(read.items[begin].begins) != own->element) return {};
  const VNKStripThing &head = read.things[begin], &foot = read.things[end];
  const double top = head.from + head.up, bottom = foot.from + foot.up, line = foot.to - bottom + head.up;
  // Other lines of the same box were ended by their author, or are boxes of one line. Those farther away tell nothing.
  double pitch = HUGE_VAL;
  for (const double base : own->bases)
    for (const double apart : {top - base, base - bottom})
      if (apart > line / 2) pitch = std::min(pitch, apart);
  if (pitch < HUGE_VAL) return pitch < 2 * line ? pitch : line;
  if (dkTagGetName(own->element) == kUnnamed) return {};
  const std::vector<Pair> pairs = findPairs(read, boxes);
  std::vector<double> whites;
  for (const Pair& pair : pairs)
    if (pair.above->IsLike(*own) && pair.below->IsLike(*own)) whites.push_back(pair.white());
  const std::optional<double> white = whites.empty() ? findWhite(*own, pairs) : vnkGetMiddle(std::move(whites));
  return white ? std::optional(line + *white) : std::nullopt;
}
