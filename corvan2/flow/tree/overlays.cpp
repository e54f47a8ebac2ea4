/*
 * Compares the things that neighbouring pages draw and picks out the runs that both draw at one
 * place and over other text. Each page becomes a flat list of visible boxes in drawing order, and
 * lists are matched pairwise, a page with the one before it and the one behind it. A run counts by
 * its letters, its size and its order against level text. Reading the overlay at a point runs this
 * on two pages only, looks up the nearest text in the result, and makes a tree only if that text
 * belongs to it.
 */
#include "corvan2/flow/tree/overlays.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <vector>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/sheet/surroundings.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkerror.h"

namespace {

// Two printouts of one thing may differ by less than this on each side.
constexpr double kExact = 0.1;  // points

struct Thing {
  const DKVisual* visual;
  Rect box;
  bool IsText() const { return visual->kind == DKVisualKind::Text; }
};
using Things = std::vector<Thing>;

// In the order in which they are drawn.
Things readThings(DKPage* page) {
  // Things without a visible box are left out here, so they can't break a run of equal things
  // later. A text counts only with the part of its own box that is visible.
  Things things;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    Rect box;
    const bool seen = each->kind == DKVisualKind::Text
                          ? dkVisGetVisibleRect(page, each, box) && rectIntersect(box, box, each->bbox)
                          : vnkGetDrawnBox(page, each, box);
    if (seen) things.push_back({each, box});
  }
  return things;
}

// Letters are compared last and only for texts, as the kind and the box rule out most pairs at
// less cost.
bool isSame(const Thing& one, const Thing& other) {
  return one.visual->kind == other.visual->kind && vnkIsPrintedAt(one.box, other.box) &&
         (!one.IsText() || vnkVisualGetLetters(one.visual) == vnkVisualGetLetters(other.visual));
}

// Things that a page draws one behind the other.
struct Run {
  // Half open: the thing at `end` no longer belongs to it.
  std::size_t begin, end;
  Rect box;  ///< of its texts and what is behind them
};

// Whether it lies over other text of its page: that stands level with it, and was drawn before.
bool isOver(const Things& things, const Run& run) {
  // One level text drawn after the run is enough to say no, and without any level text the answer
  // is no, too. Only heights are compared, so text far to the side counts as level.
  bool any = false;
  for (std::size_t i = 0; i < things.size(); ++i) {
    if ((i >= run.begin && i < run.end) || !things[i].IsText() || !rectOverlapY(things[i].box, run.box)) continue;
    if (i >= run.end) return false;
    any = true;
  }
  return any;
}

// Adds to what `overlays` holds already, so that it can be called once for each neighbour. Sizes
// are measured on the paper of `own`, for both lists.
void addOverlays(const Rect& paper, const Things& own, const Things& others,
                 std::unordered_set<const DKVisual*>& overlays) {
  // On paper of 600 by 800 a run has to be wider than 300 or higher than 240, and a ground is what
  // is wider than 480 and higher than 240.
  constexpr std::size_t kLetters = 8;
  constexpr double kWide = 0.5, kHigh = 0.3, kAll = 0.8;  // of the paper; a ground of all text is no bar
  const auto isGround = [&](const Thing& thing) {
    return !thing.IsText() && thing.box.width() > kAll * paper.width() && thing.box.height() > kHigh * paper.height();
  };
  // A picture behind all pages.
  for (const Thing& each : own)
    if (each.visual->kind == DKVisualKind::Image && isGround(each) &&
        std::ranges::any_of(others, [&each](const Thing& other) {
          return isSame(each, other) && vnkVisualGetBytes(each.visual) == vnkVisualGetBytes(other.visual);
        }))
      overlays.insert(each.visual);
  // Saves comparing each thing with all others: only those whose left side is within kExact are
  // tried as the begin of a run.
  std::multimap<double, std::size_t> places;  // by their left sides
  for (std::size_t j = 0; j < others.size(); ++j) places.emplace(others[j].box.left, j);
  for (std::size_t i = 0; i < own.size();) {
    std::size_t longest = 0, at = 0;
    const double left = own[i].box.left;
    for (auto same = places.lower_bound(left - kExact); same != places.end() && same->first < left + kExact; ++same) {
      const std::size_t j = same->second;
      std::size_t length = 0;
      // A ground ends a run, else its box would make any text on it look large enough.
      while (i + length < own.size() && j + length < others.size() && !isGround(own[i + length]) &&
             isSame(own[i + length], others[j + length]))
        ++length;
      // Of runs of equal length the first one found stays.
      if (length > longest) longest = length, at = j;
    }
    std::size_t letters = 0;
    Rect box;
    for (std::size_t k = i; k < i + longest; ++k) {
      if (own[k].IsText()) letters += vnkVisualGetLetters(own[k].visual).size();
      box = k == i ? own[k].box : rectUnion(box, own[k].box);
    }
    // It is enough that the run lies over text on one of both pages, as the other may have nothing
    // level with it.
    if (letters >= kLetters && (box.width() > kWide * paper.width() || box.height() > kHigh * paper.height()) &&
        (isOver(own, {i, i + longest, box}) || isOver(others, {at, at + longest, box})))
      for (std::size_t k = i; k < i + longest; ++k) overlays.insert(own[k].visual);
    // A run that fails the test is passed over whole, not tried again from its second thing.
    // Without a match the step is 1, or the loop would never end.
    i += std::max<std::size_t>(longest, 1);
  }
}

}  // namespace

// Not transitive: lefts of 10, 10.06 and 10.12 match in pairs of neighbours, but the first and the
// last don't.
bool vnkIsPrintedAt(const Rect& one, const Rect& other) {
  const auto near = [](double a, double b) { return std::fabs(a - b) < kExact; };
  return near(one.top, other.top) && near(one.left, other.left) && near(one.bottom, other.bottom) &&
         near(one.right, other.right);
}

// The sets stand in the order of `pages`. A single page has no neighbour and gets an empty set.
std::vector<std::unordered_set<const DKVisual*>> vnkPagesFindOverlays(std::span<DKPage* const> pages) {
  std::vector<Things> things;
  for (DKPage* page : pages) things.push_back(readThings(page));
  std::vector<std::unordered_set<const DKVisual*>> overlays(pages.size());
  for (std::size_t i = 0; i < pages.size(); ++i) {
    const Rect& paper = pages[i]->cropBox;
    if (i > 0) addOverlays(paper, things[i], things[i - 1], overlays[i]);
    if (i + 1 < pages.size()) addOverlays(paper, things[i], things[i + 1], overlays[i]);
  }
  return overlays;
}

// Measures the way aside plus the way up or down, and 0 inside of a box. For a text from 100 to
// 200 across and 50 to 62 up, the point (210, 70) is 10 + 8 = 18 away. Of equals the first one
// drawn stays.
const DKVisual* vnkPageFindNearest(DKPage* page, Point at) {
  const DKVisual* nearest = nullptr;
  double least = HUGE_VAL;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Text) continue;
    const double aside = std::max({each->bbox.left - at.x, at.x - each->bbox.right, 0.0});
    const double apart = std::max({each->bbox.bottom - at.y, at.y - each->bbox.top, 0.0});
    if (aside + apart < least) least = aside + apart, nearest = each;
  }
  return nearest;
}

// The page before is asked, and only the first page asks the one behind it. That one exists, as
// documents of one page were turned away.
std::optional<VNKPageTree> vnkPageReadOverlay(DKPage* page, Point at) {
  if (!vnkDocIsFromBrowser(page->doc) || dkDocGetPageCount(page->doc) < 2) return {};
  const int number = dkDocFindPage(page->doc, page->ref);
  DKPage* other = dkDocGetPage(page->doc, number > 0 ? number - 1 : number + 1);
  // The caller gets no tree rather than a failure, so the error must not stay set.
  if (!other) return vnkErrorClear(), std::nullopt;
  const std::unordered_set<const DKVisual*> own = vnkPagesFindOverlays(std::array{page, other}).front();
  // On a page without texts this looks for nullptr, which no set holds, and so ends here as well.
  if (!own.contains(vnkPageFindNearest(page, at))) return {};
  std::unordered_set<const DKVisual*> others;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (!own.contains(each)) others.insert(each);
  VNKPageTree tree = vnkPageMakeTree(page, others);
  tree.endless = true;
  return tree;
}
