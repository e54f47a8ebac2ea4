#include "corvan2/flow/tree/stripends.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "corvan2/page/basics/blocks.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"

namespace {

// The rectangles that cut off what is drawn in them.
std::vector<Rect> findClips(DKPage* page) {
  std::vector<Rect> clips;
  const DKPageContent& content = *dkPageGetContent(page);
  if (content.window) clips.push_back(*content.window);
  const DKGroup* root = content.root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    const auto* clip = each->kind == DKVisualKind::Group ? static_cast<const DKGroup*>(each) : nullptr;
    if (clip && clip->type == DKGroup::Type::Clip && dkPathIsRectangle(clip->path))
      clips.push_back(dkPathGetBounds(clip->path));
  }
  return clips;
}

// Browsers show each part of their endless page through a window that has one place on all papers, but for a few that
// nothing sticks out of. Clips of its content are smaller; on a single page they don't hold all.
std::optional<Rect> findWindow(const VNKReadStrip& strip) {
  const VNKStripPages& pages = strip.pages;
  if (!pages.browser) return {};
  std::vector<std::vector<Rect>> clips;
  if (pages.before) clips.push_back(findClips(pages.before));
  for (const VNKStripPage& page : pages.all) clips.push_back(findClips(page.page));
  const auto isOnMost = [&clips](const Rect& box) {
    const auto isOn = [&box](const std::vector<Rect>& page) {
      return std::ranges::any_of(page, [&box](const Rect& each) { return rectEqual(each, box); });
    };
    return 2 * std::ranges::count_if(clips, isOn) > std::ssize(clips);
  };
  const double paper = pages.all.front().page->cropBox.height();  // see-through things may have a clip as high as that
  std::optional<Rect> window;
  for (const std::vector<Rect>& page : clips)
    for (const Rect& box : page)
      if ((!window || rectArea(box) > rectArea(*window)) && box.height() < paper - 1 && isOnMost(box)) window = box;
  const auto isIn = [&window](const VNKStripItem& item) {
    return rectInsideTol(item.pieces.empty() ? item.node->box : item.pieces.front().box, *window, 2 * kVNKStripSame);
  };
  return window && clips.size() == 1 && !std::ranges::all_of(strip.items, isIn) ? std::nullopt : window;
}

// Text ends as near to notes as on any page, or a little nearer: where it ends higher up, there was no room for a line.
void findWhiteAboveNotes(VNKReadStrip& strip, const std::vector<double>& feet) {
  constexpr double kExact = 0.1;  // points
  VNKStripPages& pages = strip.pages;
  const double size = strip.line / strip.leading, line = strip.line;
  const auto usual = std::ranges::find_if(
      strip.things, [=](const VNKStripThing& thing) { return std::fabs(thing.to - thing.from - line) < kExact; });
  const double down = usual == strip.things.end() ? 0 : line - usual->spare - usual->up;
  // Fonts that tell how far they reach end where their page does; of others only the usual size is known.
  const bool isExact = pages.last.down > 0;
  pages.foot = std::min(pages.foot, pages.last.base - (isExact ? pages.last.down : down));
  // Where no page is full, text ends above the margin. Columns are full that end together so near to it.
  const double lowest = pages.lowest + kVNKBlockDown * size - down, foot = std::ranges::min(feet);
  const auto isLowest = [foot](double each) { return vnkStripIsNear(each, foot); };
  const bool areFull = std::ranges::count_if(feet, isLowest) > 1 && foot - lowest < 2 * line;
  if (pages.filled ? !isExact : !areFull) pages.foot = std::min(pages.foot, lowest);
  double most = line, least = 0;
  std::vector<double> whites;
  for (std::size_t i = 0; i < pages.all.size(); ++i)
    if (const auto notes = pages.notes.TopAtFirst(pages.NotesOf(static_cast<int>(i))))
      whites.push_back(feet[i] - *notes);
  for (const double white : whites) most = std::clamp(white, 0.0, most);
  for (const double white : whites)
    if (white - line < most) least = std::max(least, white - line);
  pages.whiteAboveNotes = (least + most) / 2;
}

// Those below a title begin together, and those above notes end as near to them as any.
void findColumnEnds(VNKReadStrip& strip) {
  VNKStripPages& pages = strip.pages;
  std::vector<double> tops(pages.all.size(), -HUGE_VAL), feet(pages.all.size(), HUGE_VAL);
  std::vector<bool> initials(pages.all.size());  // a large one begins the column, and reaches up higher than its line
  for (std::size_t i = 0; i < strip.things.size(); ++i) {
    const VNKStripThing& thing = strip.things[i];
    const auto page = static_cast<std::size_t>(strip.items[i].page);
    if (-thing.from > tops[page]) {
      tops[page] = -thing.from;
      initials[page] = thing.kind == VNKStripKind::Line && thing.to - thing.from > 2 * strip.line;
    }
    feet[page] = std::min(feet[page], strip.things[i].spare - strip.things[i].to);
  }
  pages.top = std::ranges::max(tops);
  for (std::size_t i = 0; i < pages.all.size(); ++i) {
    VNKStripPage& own = pages.all[i];
    double top = own.under ? -HUGE_VAL : pages.top;
    for (std::size_t j = 0; j < pages.all.size() && own.under; ++j)
      if (pages.all[j].page == own.page && (j == i || !initials[j])) top = std::max(top, tops[j]);
    // No white stands at the head of a column: beside a title of the first one it begins lower.
    if (tops[i] < top - strip.line) top = tops[i];
    if (top > -HUGE_VAL && top < pages.top) own.top = top;
  }
  pages.foot = std::ranges::min(feet);
  findWhiteAboveNotes(strip, feet);
  pages.foot = std::max(pages.foot, pages.feetTop);
}

// Where a page has more at its head than others, such as that of a table, text begins below it.
void findLowHeads(VNKStripPages& pages, const std::vector<double>& tops) {
  std::vector<double> heads(tops.size(), HUGE_VAL);  // their lower ends
  for (std::size_t i = 0; i < tops.size(); ++i)
    for (const Rect& head : pages.all[i].tree.fixed)
      if (head.bottom > tops[i] - kVNKStripSame) heads[i] = std::min(heads[i], head.bottom);
  for (std::size_t i = 0; i < tops.size(); ++i) {
    double top = -HUGE_VAL;
    for (std::size_t j = 0; j < tops.size(); ++j)
      if (heads[j] <= heads[i] + kVNKStripSame) top = std::max(top, tops[j]);
    if (top > -HUGE_VAL && top < pages.top) pages.all[i].top = top;
  }
}

}  // namespace

void vnkStripFindEnds(VNKReadStrip& strip, std::optional<double> known) {
  VNKStripPages& pages = strip.pages;
  if (const std::optional<Rect> window = findWindow(strip)) {
    pages.top = window->top, pages.foot = window->bottom;
    return;
  }
  if (pages.HasColumns()) return findColumnEnds(strip);
  if (pages.browser && dkDocGetPageCount(pages.all.front().page->doc) == 1) return;  // nothing tells
  const Rect& paper = pages.all.front().tree.root->box;
  std::vector<double> tops(pages.all.size(), -HUGE_VAL);
  const auto& [base, size, reach] = pages.lineBefore;
  std::vector<double> feet(pages.all.size() + 1, HUGE_VAL);
  feet.front() = base - (reach ? reach->down : (strip.leading / 2 - kVNKMiddleOfLine) * size);
  for (std::size_t i = 0; i < strip.things.size(); ++i) {
    const auto page = static_cast<std::size_t>(strip.items[i].page);
    const bool isBesideHead = pages.all[page].head && strip.things[i].kind == VNKStripKind::Ground;
    if (!isBesideHead && -strip.things[i].from < paper.top - kVNKStripSame)
      tops[page] = std::max(tops[page], -strip.things[i].from);
    double& foot = feet[page + 1];
    // Pictures may have their place on the paper.
    const bool isPicture = !pages.browser && !strip.items[i].pieces.empty() &&
                           strip.items[i].pieces.front().visual->kind == DKVisualKind::Image;
    if (!isPicture) foot = std::min(foot, strip.things[i].spare - strip.things[i].to);
  }
  pages.top = std::ranges::max(tops);
  findLowHeads(pages, tops);
  // Most papers have as much white below their text as above it, unless something stands below it or several pages end
  // together higher up. Pages that aren't even half full, such as those of a form, aren't at their end.
  const double even = paper.bottom + paper.top - pages.top, several = 3 * strip.leading * 10;
  const double foot = std::ranges::min(feet);
  const auto full = std::span(feet).first(feet.size() - (pages.more ? 0 : 1));  // the last page may end anywhere
  const auto together = std::ranges::count_if(full, [=](double each) { return each < foot + several; });
  const bool higher = together > 1 && pages.filled && foot - even > several && foot < rectCentre(paper).y;
  const bool isEven = even < foot + kVNKStripSame && !higher && pages.feetTop < even + kVNKStripSame;
  pages.foot = std::max(paper.bottom, isEven ? even : std::min(foot, paper.top));
  feet.erase(feet.begin());
  feet.resize(pages.all.size(), HUGE_VAL);
  findWhiteAboveNotes(strip, feet);
  if (known) pages.foot = std::min(*known, foot);
  if (known || pages.feetTop < foot + kVNKStripSame) pages.foot = std::max(pages.foot, pages.feetTop);
}
