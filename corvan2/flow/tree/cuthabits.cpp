/*
 * Tries out how the pages of a document are cut and keeps the foot and habits that explain enough
 * of their ends. Each sample joins two pages behind each other; a set of habits explains it when
 * cutting the sample again leaves everything on the page it was read from. The search starts from
 * a likely foot and changes one habit at a time while more samples agree. The result is cached
 * with the document, so only the first call that gets that far pays for the reading.
 */
#include "corvan2/flow/tree/cuthabits.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <utility>
#include <vector>

#include "corvan2/flow/tree/striplearn.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "global/vnkerror.h"

namespace {

// Two pages behind each other, as their program has cut them.
using End = std::unique_ptr<VNKReadStrip>;
using Ends = std::vector<End>;

// From all parts of the document.
Ends readEnds(DKDoc* doc) {
  constexpr int kMost = 24;
  Ends ends;
  const int count = dkDocGetPageCount(doc) - 1, read = std::min(count, kMost);
  for (int number = 0; number < read; ++number) {
    // Spreads the samples over the whole document: with 101 pages count is 100 and read 24, so the
    // indices run 0, 4, 8, 12, 16, 20, 25 and on to 95. The last page is left out, having none
    // behind it.
    const int i = number * count / read;
    DKPage* page = dkDocGetPage(doc, i);
    if (!page) {
      vnkErrorClear();
      continue;
    }
    const VNKPageTree tree = vnkPageMakeTree(page);
    const std::vector<const VNKNode*> texts = vnkNodeGetTexts(*tree.root);
    if (texts.empty()) continue;
    const DKVisual* text = texts[texts.size() / 2]->visuals.front();  // no head or foot
    End own(new VNKReadStrip{{page, 1, text, {}}});
    if (own->pages.all.size() == 2 && !own->pages.HasColumns() && vnkStripRead(*own)) ends.push_back(std::move(own));
  }
  return ends;
}

// Overwrites the foot and the cut of the sample, while its items keep the pages as read to compare
// with. The habits are copied, so that no trial leaks into the next.
bool endsAgain(VNKReadStrip& end, const VNKCutHabits& known) {
  end.pages.foot = known.foot;
  VNKStripHabits habits = end.habits;
  known.TellTo(habits);
  vnkStripCut(end.things, end.pages.GetHeights(), habits);
  for (std::size_t i = 0; i < end.things.size(); ++i)
    if (end.things[i].kind != VNKStripKind::Ground && end.things[i].page != end.items[i].page) return false;
  return true;
}

std::ptrdiff_t countAgain(const Ends& ends, const VNKCutHabits& known) {
  return std::ranges::count_if(ends, [&known](const End& end) { return endsAgain(*end, known); });
}

// Titles keep with what is below them, unless some page ends with one that looks like them.
std::set<VNKTitleLook> findTexts(const Ends& ends) {
  std::set<VNKTitleLook> looks;
  for (const End& end : ends) {
    std::optional<std::size_t> last;
    for (std::size_t i = 0; i < end->things.size() && end->items[i].page == 0; ++i)
      if (end->things[i].kind != VNKStripKind::Ground && (!last || end->things[i].to > end->things[*last].to)) last = i;
    if (last && end->things[*last].title) looks.insert(vnkStripGetLook(*end, *last));
  }
  return looks;
}

// The habits under which most pages end where they do.
std::optional<VNKCutHabits> learn(const Ends& ends) {
  constexpr std::ptrdiff_t kFewest = 3;
  constexpr double kSame = 0.1;  // points
  std::vector<double> feet;
  // Must come before the first trial, which overwrites these feet.
  for (const End& end : ends) feet.push_back(end->pages.foot);
  std::ranges::sort(feet);
  feet.erase(std::unique(feet.begin(), feet.end(), [](double a, double b) { return std::fabs(a - b) < kSame; }),
             feet.end());
  // Above a running foot word processors mostly leave half a centimetre, and some room above its letters.
  constexpr double kAboveFoot = 16.3;  // points
  double feetTop = 0;
  for (const End& end : ends) feetTop = std::max(feetTop, end->pages.feetTop);
  // The guess goes first and so becomes the usual foot: 50 and 60 with a feetTop of 40 give 56.3,
  // 60, 50.
  if (feetTop > 0) feet.push_back(feetTop + kAboveFoot), std::ranges::reverse(feet);
  VNKCutHabits best{.foot = feet.empty() ? 0 : feet.front(), .texts = findTexts(ends)};
  for (const End& end : ends) vnkStripTakeForText(*end, best.texts);
  const double usual = best.foot;
  // The usual foot has one vote extra: where it explains 5 ends, another must explain 7 to replace
  // it.
  const auto count = [&](const VNKCutHabits& each) { return countAgain(ends, each) + (each.foot == usual ? 1 : 0); };
  std::ptrdiff_t most = count(best);
  bool again = true;
  const auto compare = [&](const VNKCutHabits& each) {
    const std::ptrdiff_t own = count(each);
    // Only a strictly higher count wins, so ties keep what is there and the rounds come to an end.
    if (own > most) best = each, most = own, again = true;
  };
  while (std::exchange(again, false)) {
    for (const double foot : feet) {
      VNKCutHabits other = best;
      other.foot = foot;
      compare(other);
    }
    for (const auto habit :
         {&VNKCutHabits::first, &VNKCutHabits::last, &VNKCutHabits::pictures, &VNKCutHabits::whole}) {
      VNKCutHabits other = best;
      other.*habit = !(best.*habit);
      compare(other);
    }
  }
  // Counted again without the extra vote, so two ends never suffice.
  return countAgain(ends, best) < kFewest ? std::nullopt : std::optional(best);
}

struct Known {
  // Kept apart from the habits, since finding none is an answer too and must not start the reading
  // again.
  bool asked = false;
  Rect paper;
  std::optional<VNKCutHabits> habits;
};

}  // namespace

std::optional<VNKCutHabits> vnkStripFindCutHabits(const VNKStripPages& pages) {
  if (pages.browser || pages.HasColumns() || !pages.MayBeStrip()) return {};
  DKPage* page = pages.all.front().page;
  Known& known = dkDocCache<Known>(page->doc);
  if (!known.asked) {
    known.asked = true;
    known.paper = page->cropBox;
    known.habits = learn(readEnds(page->doc));
  }
  return rectEqual(known.paper, page->cropBox) ? known.habits : std::nullopt;
}
