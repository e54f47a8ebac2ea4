#include "dkd/layout/dktlgrounds.h"

#include <algorithm>
#include <ranges>
#include <unordered_set>

#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstory.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvisual.h"

namespace {

struct Covered {
  Rect box;
  bool text;
};

bool isMereClip(const DKVisual* visual) {
  return visual && visual->kind == DKVisualKind::Group &&
         static_cast<const DKGroup*>(visual)->type == DKGroup::Type::Clip && !dkVisIsFormBox(visual);
}

void addCovered(const DKVisual* visual, std::vector<Covered>& found) {
  if (isMereClip(visual)) {
    for (const DKVisual* each = static_cast<const DKGroup*>(visual)->first; each; each = each->next)
      addCovered(each, found);
    return;
  }
  const bool text = visual->kind == DKVisualKind::Text;
  found.push_back({text ? visual->bbox : rectFromQuad(dkVisGetSeenQuad(visual)), text});
}

const DKLayerLink* layerOf(const DKVisual* visual) {
  while (isMereClip(visual) && static_cast<const DKGroup*>(visual)->first)
    visual = static_cast<const DKGroup*>(visual)->first;
  return visual->layer;
}

bool isFilled(const DKVisual* visual) {
  return visual->kind == DKVisualKind::Path && static_cast<const DKPathObject*>(visual)->fill;
}

// The strips between these places of a group, so many of them, which can go beneath the first one without covering
// anything else.
std::vector<DKVisual*> findStrips(DKVisual* first, const std::unordered_set<const DKVisual*>& homes,
                                  std::ptrdiff_t count) {
  constexpr std::size_t kMost = 2000;  // objects among the text; drawings are no grounds
  constexpr double kTouch = 0.1;       // points that a strip may reach into the borders beside it
  const DKVisual* any = first;
  while (any && !isFilled(any)) any = any->next;
  if (!any) return {};
  const DKLayerLink* layer = layerOf(first);
  std::vector<Covered> between;
  std::vector<DKVisual*> strips;
  std::size_t passed = 0;  // of them, that more of the text comes behind
  for (DKVisual* each = first; each && count > 0 && between.size() < kMost; each = each->next) {
    if (each->kind == DKVisualKind::Mark) continue;  // each paragraph of a tagged page has its own
    if (homes.contains(each)) passed = strips.size(), --count;
    Rect inner = rectFromQuad(dkVisGetSeenQuad(each));
    rectGrow(inner, -kTouch, -kTouch);
    const auto isCovered = [&inner](const Covered& below) {
      return below.text ? rectHasPoint(inner, rectCentre(below.box)) : rectOverlap(inner, below.box);
    };
    if (isFilled(each) && each->layer == layer && std::ranges::none_of(between, isCovered))
      strips.push_back(each);
    else
      addCovered(each, between);
  }
  strips.resize(passed);
  return strips;
}

bool isLinked(const DKVisual* visual, const DKGroup* group) {
  return visual->parent == group && (visual->next ? visual->next->prev : group->last) == visual;
}

}  // namespace

DKTLGrounds::DKTLGrounds(const DKTLStory& story) {
  // Each line may have a clip or a form of its own, which then stands between the strips in its place.
  std::unordered_set<const DKVisual*> homes;
  std::vector<const DKVisual*> places;
  for (const DKText* home : story.homes)
    for (const DKVisual* each = home; each->parent && homes.insert(each).second; each = each->parent)
      places.push_back(each);
  std::unordered_set<const DKGroup*> seen;
  for (const DKVisual* home : places) {
    const DKGroup* group = home->parent;
    if (!group || !seen.insert(group).second) continue;
    DKVisual* first = group->first;
    while (!homes.contains(first)) first = first->next;
    const auto count = std::ranges::count(places, group, &DKVisual::parent);
    for (DKVisual* each : findStrips(first, homes, count)) strips_.push_back({each, first, each->prev, each->next});
  }
}

void DKTLGrounds::damage(DKTLStory& story, const Strip& strip) {
  for (const DKTLPageSeen& seen : story.pages)
    if (dkVisHasAncestor(strip.path, dkPageGetContent(seen.page)->root))
      dkTLAddDamage(story, seen.page, strip.path->bbox);
}

void DKTLGrounds::Lower(DKTLStory& story) {
  if (std::exchange(lowered_, true)) return;
  for (const Strip& each : strips_) {
    DKGroup* group = each.path->parent;
    if (!isLinked(each.path, group) || !isLinked(each.first, group)) continue;
    dkVisRemove(each.path);
    dkVisLinkAfter(group, each.first->prev, each.path);
    damage(story, each);
  }
}

void DKTLGrounds::PutBack(DKTLStory& story) {
  if (!std::exchange(lowered_, false)) return;
  for (const Strip& each : strips_ | std::views::reverse) {
    // A neighbour may be gone with the clip around its text.
    DKGroup* group = each.path->parent;
    const bool next = each.next && isLinked(each.next, group);
    if (!isLinked(each.path, group) || (!next && each.after && !isLinked(each.after, group))) continue;
    dkVisRemove(each.path);
    dkVisLinkAfter(group, next ? each.next->prev : each.after, each.path);
    damage(story, each);
  }
}
