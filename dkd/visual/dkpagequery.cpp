/*
 * Answers questions about the object tree of a page: the area it covers, the text under a point,
 * whether a white shape is hidden, and it writes chosen objects to a file. The bounds come from a
 * walk that narrows the visible part at each clip, while hit tests go through the tree in painting
 * order. For the export, unwanted objects are flagged for a while, the page is written as if
 * changed, and then flags, dictionary and resources are put back.
 */
#include "dkd/visual/dkpagequery.h"

#include <algorithm>
#include <array>
#include <unordered_set>
#include <utility>

#include "dkd/document/dkdocpages.h"
#include "dkd/document/dksettings.h"
#include "dkd/form/dklayer.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkcolourlike.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisflags.h"
#include "dkd/visual/dkvisquery.h"

namespace {

using GroupType = DKGroup::Type;

// ---- Bounds

bool isWhitePath(const DKVisual* visual) {
  if (visual->kind != DKVisualKind::Path) return false;
  const auto* path = static_cast<const DKPathObject*>(visual);
  // A path that neither fills nor strokes passes as white too, since it leaves nothing to see.
  return (!path->fill || dkColourIsWhite(visual->gstate->fill)) &&
         (!path->stroke || dkColourIsWhite(visual->gstate->stroke));
}

class Bounds {
 public:
  explicit Bounds(const DKPage* page) : page_(page) {}

  // `part` is what the clips around the group leave of the page.
  void Add(const DKGroup* group, const Rect& part) {
    for (const DKVisual* each = group->first; each; each = each->next) {
      if (each->kind == DKVisualKind::Mark || each->hidden || each->excluded || isWhitePath(each)) continue;
      if (each->layer && !dkLayerChainIsVisible(page_->doc, each->layer)) continue;
      const DKGroup* inner = asGroup(each);
      Rect box = part;
      if (inner && inner->type != GroupType::Clip)
        Add(inner, part);
      else if (inner)
        addClip(inner, part);
      else if (each->kind == DKVisualKind::Shading || meet(box, rectFromQuad(dkVisGetQuad(each)), part))
        add(box);
    }
  }

  // Tells an empty page from one whose box happens to have no size.
  bool any = false;
  Rect box;

 private:
  // Lines that lie flat on an edge have no area, but are seen.
  static bool meet(Rect& box, const Rect& a, const Rect& b) {
    if (!rectOverlapX(a, b) || !rectOverlapY(a, b)) return false;
    // Heights grow upwards. A flat line at 100 within a part from 0 to 800 gets top 100 and bottom
    // 100: no height, but still a box.
    box = {std::min(a.top, b.top), std::max(a.left, b.left), std::max(a.bottom, b.bottom), std::min(a.right, b.right)};
    return true;
  }
  void addClip(const DKGroup* clip, const Rect& part) {
    Rect left;
    // The clip's bounding box stands for its exact shape. If it misses the part altogether,
    // nothing inside is looked at.
    if (rectIntersect(left, clip->bbox, part)) Add(clip, left);
  }
  void add(const Rect& other) {
    box = any ? rectUnion(box, other) : other;
    any = true;
  }

  const DKPage* page_;
};

// ---- Points

// Calls `visit` for the objects that are hit, and can be seen there.
template <class Visit>
void forEachHit(DKPage* page, Point point, double zoom, const Visit& visit) {
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind == DKVisualKind::Mark || asGroup(each) || !dkVisHitPoint(each, point, zoom)) continue;
    Rect seen;
    // The object's own shape was hit, but clips around it may hide that place.
    if (dkVisGetVisibleRect(page, each, seen) && rectHasPoint(seen, point)) visit(each);
  }
}

template <class Object>
Object* smallestAt(DKPage* page, Point point, double zoom, DKVisualKind kind) {
  Object* found = nullptr;
  double least = 0;
  forEachHit(page, point, zoom, [&](DKVisual* each) {
    // The kind has to belong to the template's type, as the cast below relies on it.
    if (each->kind != kind || !dkPageObjectIsPickable(page, each)) return;
    const double area = each->bbox.width() * each->bbox.height();
    // Among equal areas the first one painted stays: of 50, 20 and 20 the second is returned.
    if (found && area >= least) return;
    found = static_cast<Object*>(each);
    least = area;
  });
  return found;
}

// ---- Writing some of the objects

// Marks everything but the chosen objects and the groups around them. A form that holds one of them comes as a whole.
class Exclusion {
 public:
  Exclusion(DKGroup* root, const std::vector<DKVisual*>& objects) : wanted_(objects.begin(), objects.end()) {
    for (const DKVisual* each : objects) {
      // Stops at a group that is already noted, because the groups around it were noted with it.
      for (const DKGroup* group = each->parent; group && around_.insert(group).second;) group = group->parent;
    }
    mark(root);
  }
  ~Exclusion() {
    // Clears just the flags set by this instance; objects that were excluded before are skipped
    // while marking and keep theirs.
    for (DKVisual* each : excluded_) each->excluded = false;
  }
  Exclusion(const Exclusion&) = delete;
  Exclusion& operator=(const Exclusion&) = delete;

 private:
  void mark(DKGroup* group) {
    for (DKVisual* each = group->first; each; each = each->next) {
      // The wanted test comes before the one for surrounding groups, so a chosen group stays
      // complete even if one of its members was chosen as well.
      if (each->excluded || each->kind == DKVisualKind::Mark || wanted_.contains(each)) continue;
      if (around_.contains(each)) {
        auto* inner = static_cast<DKGroup*>(each);
        if (inner->type != GroupType::Form) mark(inner);
        continue;
      }
      // The flag on a group stands for all that it holds, so its members are not marked one by
      // one.
      each->excluded = true;
      excluded_.push_back(each);
    }
  }

  std::unordered_set<const DKVisual*> wanted_, around_;
  std::vector<DKVisual*> excluded_;
};

}  // namespace

bool dkPageHidesInWhite(DKPage* page, const DKVisual* visual) {
  if (!isWhitePath(visual)) return false;
  const DKGroup* root = dkPageGetContent(page)->root;
  // Only what is painted before the shape can lie beneath it, so the walk ends there. Boxes are
  // compared, not outlines: a coloured object whose box merely overlaps already makes the answer
  // false.
  for (const DKVisual* each = root->first; each && each != visual; each = dkVisGetNextInTree(each, root)) {
    const bool draws = each->kind != DKVisualKind::Group && each->kind != DKVisualKind::Mark && !each->hidden;
    if (draws && !isWhitePath(each) && rectOverlap(each->bbox, visual->bbox)) return false;
  }
  return true;
}

bool dkPageContentBounds(DKPage* page, Rect& rect) {
  Bounds bounds(page);
  bounds.Add(dkPageGetContent(page)->root, page->cropBox);
  rect = bounds.box;
  return bounds.any;
}

DKText* dkPageTextAt(DKPage* page, Point point, double zoom) {
  return smallestAt<DKText>(page, point, zoom, DKVisualKind::Text);
}

// The page is written as if it was changed; then its own content comes back.
int dkPageExportObjects(DKPage* page, const std::vector<DKVisual*>& objects, const std::string& path) {
  const DKModifyLock lock(page->doc);
  DKPageContent* content = dkPageGetContent(page);
  // A copy of the entries, as writing the page may replace them or add others.
  const std::vector<DKDictEntry> before(page->dict->begin(), page->dict->end());
  DKDict* const resources = page->resources;
  const bool changed = std::exchange(page->changed, true);

  int error;
  {
    // The marks last for this block and are taken off at its end, also when writing fails.
    const Exclusion others(content->root, objects);
    const DKSettingsScope settings;
    dkSettings().storeLayoutInfo = false;  // it is that of the whole page
    error = dkPagesWriteFile({page}, path);
  }

  // The former value, not false: a page with changes still to be saved has to remain marked.
  page->changed = changed;
  page->resources = resources;
  while (page->dict->count) dkDictRemove(page->dict, page->dict->entries[0].key);
  // The dictionary was emptied first, so that keys added by the writing do not stay behind; the
  // old entries return in their former order.
  for (const DKDictEntry& entry : before) dkDictPut(page->dict, entry.key, entry.value);
  return error;
}
