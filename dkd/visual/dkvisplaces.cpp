/*
 * Numbers what a page draws, from 0 on in tree order, and turns objects into such numbers and
 * back. Both directions use the same walk, so a place that was taken earlier is looked for by the
 * same way of counting. The last function needs no places: it compares two objects by where they
 * stand in the tree.
 */
#include "dkd/visual/dkvisplaces.h"

#include <unordered_set>

#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextsplit.h"
#include "dkd/visual/dktreeedit.h"

void dkPageForEachPlace(DKPage* page, const std::function<void(DKVisual* visual, const DKVisPlace& place)>& visit) {
  std::uint32_t next = 0;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    const auto* group = each->kind == DKVisualKind::Group ? static_cast<const DKGroup*>(each) : nullptr;
    const auto* path = each->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(each) : nullptr;
    if (each->kind == DKVisualKind::Mark || (group && group->type == DKGroup::Type::Clip)) continue;
    if (path && !path->fill && !path->stroke) continue;
    const bool text = each->kind == DKVisualKind::Text;
    const std::size_t count = text ? dkTextGetCodeCount(static_cast<const DKText*>(each)) : 1;
    const DKVisPlace place{next, static_cast<std::uint32_t>(count)};
    // A text without codes is not visited and takes no place, so it does not shift what follows.
    if (count > 0) visit(each, place);
    next += place.count;
  }
}

std::vector<DKVisPlace> dkPageGetPlaces(DKPage* page, const std::vector<DKVisual*>& objects) {
  std::vector<DKVisPlace> places;
  const std::unordered_set<const DKVisual*> wanted(objects.begin(), objects.end());
  if (wanted.empty()) return places;
  dkPageForEachPlace(page, [&](const DKVisual* visual, const DKVisPlace& place) {
    if (wanted.contains(visual)) places.push_back(place);
  });
  return places;
}

std::vector<DKVisual*> dkPageFindAtPlaces(DKPage* page, const std::vector<DKVisPlace>& places) {
  std::vector<DKVisual*> objects;
  auto next = places.begin();
  if (places.empty()) return objects;
  // Both lists ascend, so one pass is enough. `next` stays where it is after a match, for a text
  // may have been cut since: {3, 4} finds those now at {3, 2} and {5, 2}.
  dkPageForEachPlace(page, [&](DKVisual* visual, const DKVisPlace& place) {
    while (next != places.end() && next->first + next->count <= place.first) ++next;
    if (next != places.end() && next->first < place.first + place.count) objects.push_back(visual);
  });
  return objects;
}

bool dkVisIsBeneath(const DKVisual* visual, const DKVisual* other) {
  const auto depthOf = [](const DKVisual* each) {
    int depth = 0;
    while ((each = each->parent)) ++depth;
    return depth;
  };
  // Both are brought to one depth, then up to siblings. If one contains the other, they meet in
  // the same object, which does not follow itself: false.
  int depth = depthOf(visual), otherDepth = depthOf(other);
  for (; depth > otherDepth; --depth) visual = visual->parent;
  for (; otherDepth > depth; --otherDepth) other = other->parent;
  for (; visual->parent != other->parent; visual = visual->parent) other = other->parent;
  for (const DKVisual* each = visual->next; each; each = each->next)
    if (each == other) return true;
  return false;
}
