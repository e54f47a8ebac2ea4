#include "corvan2/flow/net/torndrawings.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/letterpaper.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/unseen.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkvisual.h"

static constexpr double kTouch = 0.5, kApart = 2;  // points

// How far the edges of a drawing went.
struct Moved {
  double left, right, bottom, top;
  bool Any() const { return std::max({std::fabs(left), std::fabs(right), std::fabs(bottom), std::fabs(top)}) > kTouch; }
};

static bool touch(Rect a, const Rect& b, double within) {
  rectGrow(a, within, within);
  return rectOverlapX(a, b) && rectOverlapY(a, b);
}

// What is drawn there, but for dots. Nothing on maps.
static std::vector<VNKDrawn> findDrawn(const DKPage* page) {
  constexpr std::size_t kMap = 2000;
  std::vector<VNKDrawn> drawn = vnkPageFindDrawn(page, kApart, kMap);
  if (drawn.size() == kMap) drawn.clear();
  // A clip may show no more than a dot of a line.
  std::erase_if(drawn, [](const VNKDrawn& each) { return std::max(each.box.width(), each.box.height()) < kApart; });
  return drawn;
}

VNKDrawingsBefore::VNKDrawingsBefore(DKPage* page) {
  const std::vector<VNKDrawn> drawn = findDrawn(page);
  for (const VNKDrawn& each : drawn)
    // Nothing comes apart from letter paper.
    if (!vnkIsStripOfPaper(page, each.visual, each.box) && !vnkIsUnseen(each, drawn))
      drawings_.push_back({each.visual, each.box});
  std::ranges::sort(drawings_, {}, [](const Drawing& drawing) { return drawing.box.left; });
}

int VNKDrawingsBefore::CountTorn(DKPage* page, const std::unordered_set<const DKVisual*>& marks) const {
  if (drawings_.size() < 2) return 0;
  std::unordered_map<const DKVisual*, Rect> now;
  for (const VNKDrawn& each : vnkPageFindDrawn(page, kApart)) now.emplace(each.visual, each.box);
  struct Pair {
    const Rect *before, *now;
    bool moved;
  };
  std::vector<Pair> pairs;
  for (const auto& [visual, box] : drawings_) {
    const auto found = now.find(visual);
    if (found == now.end() || marks.contains(visual)) continue;
    const Rect& to = found->second;
    const Moved by{to.left - box.left, to.right - box.right, to.bottom - box.bottom, to.top - box.top};
    pairs.push_back({&box, &to, by.Any()});
  }
  if (std::ranges::none_of(pairs, &Pair::moved)) return 0;
  int torn = 0;
  for (auto one = pairs.begin(); one != pairs.end(); ++one)
    for (auto other = one + 1; other != pairs.end() && other->before->left <= one->before->right + kTouch; ++other)
      torn += (one->moved || other->moved) && touch(*one->before, *other->before, kTouch) &&
              !touch(*one->now, *other->now, kApart);
  return torn;
}
