/*
 * Measures the distance between baselines from the tagged lines that a browser's page has already.
 * It reads the page as a strip, finds the items of both texts, and takes the nearest other line in
 * the same box. Without one, the strip's boxes tell the distance.
 */
#include "corvan2/flow/tree/newbox.h"

#include <algorithm>
#include <cmath>

#include "corvan2/flow/tree/stripboxes.h"
#include "corvan2/flow/tree/stripthings.h"
#include "corvan2/page/basics/pagetags.h"
#include "dkd/document/dktag.h"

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
  // A text that isn't found gives the number of items, so this catches either one.
  if (std::max(begin, end) >= read.items.size()) return {};
  const DKDict* own = vnkTagFindBox(read.items[end].begins);
  if (!own || vnkTagFindBox(read.items[begin].begins) != own) return {};
  const VNKStripThing &head = read.things[begin], &foot = read.things[end];
  // Heights grow downwards here. With 10 above the first baseline and 4 below the last, a line is
  // 14 high.
  const double top = head.from + head.up, bottom = foot.from + foot.up, line = foot.to - bottom + head.up;
  // Other lines of the same box were ended by their author, or are boxes of one line. Those farther away tell nothing.
  double pitch = HUGE_VAL;
  for (std::size_t i = 0; i < read.items.size(); ++i) {
    if (!read.items[i].begins || vnkTagFindBox(read.items[i].begins) != own) continue;
    const double base = read.things[i].from + read.things[i].up;
    // Half a line drops negative distances, and those of the paragraph's own first and last line.
    for (const double apart : {top - base, base - bottom})
      if (apart > line / 2) pitch = std::min(pitch, apart);
  }
  // For a line of 14, a pitch of 18 is taken as it is, while 40 gives 14.
  if (pitch < HUGE_VAL) return pitch < 2 * line ? pitch : line;
  return dkTagGetName(own) == kUnnamed ? std::nullopt : VNKStripBoxes(read).FindNext(begin, end);
}
