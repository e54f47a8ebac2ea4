#include "corvan2/flow/tree/stripfloats.h"

#include <algorithm>
#include <map>

#include "corvan2/flow/tree/stripparagraphs.h"
#include "corvan2/flow/tree/stripthings.h"

namespace {

class FloatFinder {
 public:
  explicit FloatFinder(const VNKReadStrip& strip) : strip_(strip) {
    for (const VNKStripThing& each : strip.things)
      if (each.para >= 0) ++lines_[each.para];
    for (std::size_t i = 0; i < strip.things.size(); ++i)
      if (isCaption(i)) captioned_.insert(strip.things[i].para);
  }

  // Where the last caption above the text of a page ends, when that begins below figures.
  std::optional<double> FindFoot(int page) const {
    std::vector<std::size_t> own;
    for (std::size_t i = 0; i < strip_.things.size(); ++i)
      if (strip_.items[i].page == page) own.push_back(i);
    double text = HUGE_VAL;  // where it begins
    std::optional<std::size_t> first;
    for (const std::size_t i : own)
      if (isText(i) && strip_.things[i].from < text) text = strip_.things[i].from, first = i;
    double foot = -HUGE_VAL;  // of the captions
    for (const std::size_t i : own)
      if (captioned_.contains(strip_.things[i].para) && strip_.things[i].from < text)
        foot = std::max(foot, strip_.things[i].to);
    bool hasPicture = false;
    for (const std::size_t i : own) {
      const VNKStripThing& thing = strip_.things[i];
      if (thing.from + thing.to > 2 * foot) continue;
      if (thing.to > text + kVNKStripSame) return {};  // it stands beside the text
      hasPicture |= thing.kind != VNKStripKind::Line;
    }
    return first && hasPicture && (strip_.typeset || goesOn(page, *first)) ? std::optional(-foot) : std::nullopt;
  }

 private:
  bool isCaption(std::size_t i) const {
    return strip_.things[i].kind == VNKStripKind::Line &&
           strip_.captions.contains(strip_.items[i].node->visuals.front());
  }

  // Words in figures are short, and so may be lines between them.
  bool isText(std::size_t i) const {
    constexpr int kFew = 2;       // lines
    constexpr double kWide = 20;  // ems
    const VNKStripThing& thing = strip_.things[i];
    return thing.kind == VNKStripKind::Line && !captioned_.contains(thing.para) &&
           (lines_.at(thing.para) > kFew || thing.right - thing.left > kWide * thing.size);
  }

  // Whether a text of the page before does so below the figure.
  bool goesOn(int page, std::size_t text) const {
    std::optional<std::size_t> last;
    for (std::size_t i = 0; i < strip_.things.size(); ++i)
      if (strip_.items[i].page + 1 == page && strip_.things[i].kind == VNKStripKind::Line &&
          (!last || strip_.things[i].to > strip_.things[*last].to))
        last = i;
    return last && vnkStripIsOneText(strip_, *last, text);
  }

  const VNKReadStrip& strip_;
  std::unordered_set<int> captioned_;  ///< paragraphs
  std::map<int, int> lines_;           ///< of each paragraph
};

}  // namespace

// Leaves all above a place out of the tree of a page. What lay below others comes to light then, and goes, too.
static void leaveAbove(VNKStripPage& page, double foot) {
  std::unordered_set<const DKVisual*> fixed;
  for (const auto& each : vnkPageMakeTree(page.page).nodes)
    if (!page.tree.Find(each.first)) fixed.insert(each.first);
  const auto addAbove = [&] {
    const std::size_t count = fixed.size();
    for (const auto& [visual, node] : page.tree.nodes)
      if (node->up && rectCentre(node->box).y > foot) fixed.insert(visual);
    return fixed.size() > count;
  };
  while (addAbove()) page.tree = vnkPageMakeTree(page.page, fixed);
}

void vnkStripLeaveFloats(VNKReadStrip& strip) {
  const FloatFinder finder(strip);
  std::vector<std::optional<double>> feet;
  for (int page = 1; page < std::ssize(strip.pages.all); ++page) feet.push_back(finder.FindFoot(page));
  if (std::ranges::none_of(feet, [](const auto& foot) { return foot.has_value(); })) return;
  for (std::size_t i = 0; i < feet.size(); ++i)
    if (feet[i]) leaveAbove(strip.pages.all[i + 1], *feet[i]);
  strip.things.clear();
  strip.items.clear();
  vnkStripFindThings(strip);
}
