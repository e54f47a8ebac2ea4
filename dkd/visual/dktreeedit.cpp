/*
 * Changes the tree of objects on a page: moves, inserts, copies, groups, clips and dissolves. Most
 * edits come down to one path: check the run of siblings and the place, take the run out, and put
 * it in elsewhere with its layers, patterns and depths brought up to date. The checks come first
 * because taking out already changes the tree. Marks whose partner is outside a run stay behind,
 * so that the marked stretches of the page remain paired. Objects that must leave a clip get a
 * copy of it, or go free where the clip does not cut them. The box of a form is never moved or
 * dissolved by itself, and what is put into such a form lands in its box.
 */
#include "dkd/visual/dktreeedit.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "dkd/content/dkformcreate.h"
#include "dkd/content/dkmarks.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfont.h"
#include "dkd/object/dkdictmatrix.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkpatterns.h"
#include "dkd/visual/dkstatecopies.h"
#include "dkd/visual/dkvislayers.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

using GroupType = DKGroup::Type;

// ---- Places

int groupsInside(const DKVisual* visual) {
  // Counts levels: 0 for a plain object, 1 for a group without groups in it.
  const DKGroup* group = asGroup(visual);
  if (!group) return 0;
  int most = 0;
  for (const DKVisual* each = group->first; each; each = each->next) most = std::max(most, groupsInside(each));
  return most + 1;
}

// The group must be linked already, and its parent's depth must be right, because the new depth is
// counted from there.
void setDepth(DKVisual* visual) {
  DKGroup* group = asGroup(visual);
  if (!group) return;
  group->depth = group->parent->depth + 1;
  for (DKVisual* each = group->first; each; each = each->next) setDepth(each);
}

// The groups of the user are as large as what is in them.
void updateBoundsAround(DKGroup* group) {
  // Goes from the inside outwards, since an outer box depends on the inner ones, and ends at the
  // first group of another type.
  for (; group && group->type == GroupType::Select; group = group->parent) dkVisUpdateBounds(group);
}

// A place right behind `after`, or at the very beginning of the group when `after` is null.
struct Place {
  DKGroup* group;
  DKVisual* after;
};

// May change `place`, so callers must go on with the changed one. Nothing in the tree is touched,
// whether it fails or not.
int checkPlace(Place& place, const DKVisual* first, const DKVisual* last) {
  // What is put into a form goes into its box.
  if (place.group->type == GroupType::Form && place.group->first && dkVisIsFormBox(place.group->first)) {
    place.group = static_cast<DKGroup*>(place.group->first);
    // Whatever stood before the place in the form, the new objects go to the end of the box; a
    // null place stays the beginning.
    place.after = place.after ? place.group->last : nullptr;
  }
  if (place.after && place.after->parent != place.group)
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "The place is not in the group");
  for (const DKVisual* each = first; each; each = each->next) {
    // The place must not lie within the run: it would leave the tree together with the objects
    // that are to be linked there.
    if (each == place.after || each == place.group || (asGroup(each) && dkVisHasAncestor(place.group, asGroup(each))))
      return vnkErrorSet(VNK_INVALID_ARGUMENT, "Objects cannot be moved into themselves");
    // A group of depth 3 that takes in a group with one more level inside gives 3 + 2 = 5, the
    // depth of the innermost one.
    if (place.group->depth + groupsInside(each) > kDeepestGroup)
      return vnkErrorSet(VNK_LIMIT, "There are too many groups within groups");
    if (each == last) break;
  }
  return 0;
}

// Makes sure that `last` can be reached from `first` through `next`. Loops that run up to `last`
// or `last->next` rely on it and would go past the end of the list otherwise.
int checkRun(DKPage* page, const DKVisual* first, const DKVisual* last) {
  if (const int error = dkPageCheckEditable(page, first->parent)) return error;
  for (const DKVisual* each = first; each; each = each->next) {
    if (!each->parent || dkVisIsFormBox(each)) break;
    if (each == last) return 0;
  }
  return vnkErrorSet(VNK_INVALID_ARGUMENT, "These objects do not stand side by side in one group");
}

// ---- Runs of objects on their way

struct Run {
  // In their order, without the marks that stayed.
  std::vector<DKVisual*> objects;
  std::vector<DKVisual*> marks;  ///< that stayed
  Place place;                   ///< where they were, before the marks
  // The layer that held in front of the run; putIn compares it with the layer at the new place.
  const DKLayerLink* layer = nullptr;
};

// Marks whose other end is not in the run, in their order. A form's marks are its own.
class UnmatchedMarks {
 public:
  // Pairs marks like brackets: an end closes the latest open begin, across the borders of groups.
  // Of end, begin, begin, end the first two remain. Marks of other types are passed over and move
  // with the run.
  void Look(DKVisual* visual) {
    if (const DKGroup* group = asGroup(visual); group && group->type != GroupType::Form) {
      for (DKVisual* each = group->first; each; each = each->next) Look(each);
    }
    if (visual->kind != DKVisualKind::Mark) return;
    const auto type = static_cast<DKMark*>(visual)->type;
    if (type == DKMark::Begin || type == DKMark::BeginWithProperties)
      begins_.push_back(visual);
    else if (type == DKMark::End && begins_.empty())
      ends_.push_back(visual);
    else if (type == DKMark::End)
      begins_.pop_back();
  }
  std::vector<DKVisual*> Take() {
    // This is their order in the page, too: an end is unmatched only while no begin is open, so no
    // remaining begin can stand before it. The list is moved out, so ask for it once.
    ends_.insert(ends_.end(), begins_.begin(), begins_.end());
    return std::move(ends_);
  }

 private:
  std::vector<DKVisual*> ends_, begins_;
};

// Unlinks the run and puts its unmatched marks back where it stood. Check with checkRun before:
// from here on there is no way to refuse.
Run takeOut(DKPage* page, DKVisual* first, DKVisual* last) {
  // Has to come while the object is still linked, since the forms and groups around it are found
  // through its parent.
  dkVisSetChanged(page, first);
  Run run;
  run.place = {first->parent, first->prev};
  run.layer = dkVisGetLayerBefore(page->doc, first);
  UnmatchedMarks unmatched;
  // The whole run is noted before anything is removed, as removing changes the links that this
  // walks along.
  for (DKVisual* each = first;; each = each->next) {
    run.objects.push_back(each);
    unmatched.Look(each);
    if (each == last) break;
  }
  run.marks = unmatched.Take();
  for (DKVisual* each : run.objects) dkVisRemove(each);
  const std::unordered_set<const DKVisual*> staying(run.marks.begin(), run.marks.end());
  std::erase_if(run.objects, [&](const DKVisual* each) { return staying.contains(each); });
  DKVisual* after = run.place.after;
  for (DKVisual* mark : run.marks) {
    // Marks from the top of the run were unlinked above with the others; only those in a group of
    // the run are still linked there.
    if (mark->parent != run.place.group) dkVisRemove(mark);  // it was in a group of the run
    dkVisLinkAfter(run.place.group, after, mark);
    after = mark;
  }
  updateBoundsAround(run.place.group);
  return run;
}

// The second half of a move. `place` must have passed checkPlace, and the objects must be
// unlinked.
void putIn(DKPage* page, const Run& run, Place place) {
  // Read before anything is linked, so that it is the layer of the place and not one that the run
  // brings along.
  const DKLayerLink* layer = place.after ? dkVisGetLayerBehind(place.after) : place.group->layer;
  DKLayerMove layers(dkPageGetContent(page)->pool, run.layer, layer);
  // Even when both places are in the same layer, a mark that stayed may have opened or closed one
  // for the objects behind it.
  const bool otherLayer = layer != run.layer || !run.marks.empty();
  for (const DKVisual* mark : run.marks) layers.Drop(mark->layer);  // what holds behind it
  dkVisListMovePatterns(page, run.objects, {}, dkGroupGetPatternSpace(place.group));
  for (DKVisual* each : run.objects) {
    dkVisLinkAfter(place.group, place.after, each);
    // Each object becomes the place for the next one, which keeps their order.
    place.after = each;
    if (otherLayer) layers.Apply(each);
    // Only after linking, because the depth is counted from the new parent.
    setDepth(each);
  }
  // A run can consist of nothing but marks that stayed behind.
  if (run.objects.empty()) return;
  updateBoundsAround(place.group);
  // takeOut has reported the old place; the new one may be in another form, which must be written
  // anew as well.
  dkVisSetChanged(page, run.objects.front());
}

// The group is not linked yet and has no place of its own; it takes state and layer from the
// object that it is made for.
DKGroup* newGroup(DKPage* page, GroupType type, const DKVisual* like) {
  auto* group = dkPageGetContent(page)->pool.New<DKGroup>();
  group->kind = DKVisualKind::Group;
  group->type = type;
  group->gstate = like->gstate;
  group->layer = dkVisGetLayerBefore(page->doc, like);
  return group;
}

// Puts a new group into the place of its objects. They go into `inner`, which is the group or already in it.
int wrap(DKPage* page, DKVisual* first, DKVisual* last, DKGroup* group, DKGroup* inner) {
  // `group` must not be linked yet. With a form, `inner` is the box in it; otherwise both are the
  // same group.
  if (const int error = checkRun(page, first, last)) return error;
  int deepest = 0;
  for (const DKVisual* each = first; each != last->next; each = each->next)
    deepest = std::max(deepest, groupsInside(each));
  // Under a parent of depth 3, a form with its box adds 2 and a plain group among the objects 1,
  // which makes 6.
  if (first->parent->depth + groupsInside(group) + deepest > kDeepestGroup)
    return vnkErrorSet(VNK_LIMIT, "There are too many groups within groups");
  const Run run = takeOut(page, first, last);
  // Only unmatched marks were in the run. They are back in their place by now, and the new group
  // was never linked.
  if (run.objects.empty()) return vnkErrorSet(VNK_INVALID_ARGUMENT, "There is nothing to group");
  // The group goes in front of the marks that stayed, so the layer is asked for there, after the
  // run has gone.
  group->layer = run.place.after ? dkVisGetLayerBehind(run.place.after) : run.place.group->layer;
  dkVisLinkAfter(run.place.group, run.place.after, group);
  setDepth(group);
  // putIn takes the layer of an empty place from the group itself, so it must be set before.
  inner->layer = group->layer;
  putIn(page, run, {inner, nullptr});
  dkVisUpdateBounds(group);
  updateBoundsAround(group->parent);
  return 0;
}

// ---- Copies

template <class T>
T* copyRecord(VNKChain& pool, const DKVisual* visual) {
  // A flat copy, whose neighbours are cut off because they belong to the source. The parent is
  // still that of the source until the copy is linked. T must fit the visual's kind: the cast does
  // not check it.
  T* copy = pool.New<T>(*static_cast<const T*>(visual));
  copy->prev = copy->next = nullptr;
  return copy;
}

DKVisual* copyVisual(VNKChain& pool, const DKVisual* visual);

// With what it clips by, and nothing in it.
DKGroup* copyEmptyGroup(VNKChain& pool, const DKGroup* source) {
  auto* group = copyRecord<DKGroup>(pool, source);
  group->first = group->last = nullptr;
  // Points to the link that the next copy goes into, at first the head of the list. It replaces
  // the source's texts, which the flat copy still refers to.
  DKVisual** end = &group->clipTexts;
  for (const DKVisual* each = source->clipTexts; each; each = each->next) {
    *end = copyVisual(pool, each);
    end = &(*end)->next;
  }
  return group;
}

// Points, texts and states are never changed in place, so copies share them.
DKVisual* copyVisual(VNKChain& pool, const DKVisual* visual) {
  switch (visual->kind) {
    case DKVisualKind::Text:
      return copyRecord<DKText>(pool, visual);
    case DKVisualKind::Path:
      return copyRecord<DKPathObject>(pool, visual);
    case DKVisualKind::Image:
      return copyRecord<DKImage>(pool, visual);
    case DKVisualKind::Shading:
      return copyRecord<DKShadingObject>(pool, visual);
    case DKVisualKind::Mark:
      return copyRecord<DKMark>(pool, visual);
    case DKVisualKind::Group:
      break;
  }
  const auto* source = static_cast<const DKGroup*>(visual);
  DKGroup* group = copyEmptyGroup(pool, source);
  // Groups are copied in depth, so that the copy has children of its own that can be moved without
  // touching the source.
  for (const DKVisual* each = source->first; each; each = each->next) dkGroupAppend(group, copyVisual(pool, each));
  return group;
}

// ---- Order

bool isSeen(const DKVisual* visual) {
  // Marks and paths that are neither filled nor stroked draw nothing themselves. Passing one of
  // them would be a step in which the user sees no change.
  const DKPathObject* path = visual->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(visual) : nullptr;
  return visual->kind != DKVisualKind::Mark && (!path || path->fill || path->stroke);
}

// The next sibling that can be seen, upward or downward.
DKVisual* neighbourOf(const DKVisual* visual, bool up) {
  DKVisual* each = up ? visual->next : visual->prev;
  while (each && !isSeen(each)) each = up ? each->next : each->prev;
  return each;
}

// The clip around an object, when there is something beyond it that the object could pass.
DKGroup* clipToLeave(const DKVisual* visual, bool up) {
  // Looks outwards through directly nested clips for one with a visible neighbour, but gives the
  // innermost: objects leave one clip at a time. The search ends at the box of a form, so nothing
  // steps out of a form.
  DKGroup* const clip = visual->parent;
  for (const DKGroup* each = clip; each->type == GroupType::Clip && !dkVisIsFormBox(each); each = each->parent) {
    if (neighbourOf(each, up)) return clip;
  }
  return nullptr;
}

// Moves an object out of a clip into one like it, right above that or below. Gives the new clip.
int splitClip(DKPage* page, DKGroup* clip, DKVisual*& visual, bool up) {
  // What remains in the old clip keeps its place. The caller goes on with the new clip in place of
  // the object.
  DKGroup* own = copyEmptyGroup(dkPageGetContent(page)->pool, clip);
  // Set before the move, which reads the layer of an empty group from the group.
  own->layer = up ? dkVisGetLayerBehind(clip) : dkVisGetLayerBefore(page->doc, clip);
  dkVisLinkAfter(clip->parent, up ? clip : clip->prev, own);
  // On an error the empty copy is unlinked again, and `visual` is unchanged.
  if (const int error = dkVisMoveChainAfter(page, own, nullptr, visual, visual)) return dkVisRemove(own), error;
  visual = own;
  return 0;
}

// With A and B in a clip and C above it, bringing B forward finds nothing above B inside. B gets a
// copy of the clip right above the old one, and in the next round this copy passes C.
int moveStep(DKPage* page, DKVisual* visual, bool up) {
  if (const int error = checkRun(page, visual, visual)) return error;
  for (;;) {
    visual = dkVisWithOwnClip(visual);
    // Downward the object goes behind the one before its neighbour, which is right below the
    // neighbour; null there means the beginning of the group.
    if (DKVisual* const other = neighbourOf(visual, up))
      return dkVisMoveChainAfter(page, visual->parent, up ? other : other->prev, visual, visual);
    DKGroup* const clip = clipToLeave(visual, up);
    // Already at the end, which is no error.
    if (!clip) return 0;
    if (const int error = splitClip(page, clip, visual, up)) return error;
  }
}

}  // namespace

// ---- Walks

DKVisual* dkVisGetPrevInTree(const DKVisual* visual, const DKGroup* root) {
  // Walks backwards through drawing order, in which a group comes before its contents. So the
  // predecessor is the last object deep inside the previous sibling, or the parent where there is
  // no sibling. `root` itself is not given.
  if (visual == root) return nullptr;
  if (!visual->prev) return visual->parent == root ? nullptr : visual->parent;
  DKVisual* prev = visual->prev;
  for (DKGroup* group = asGroup(prev); group && group->last; group = asGroup(prev)) prev = group->last;
  return prev;
}

// An object does not count as its own ancestor.
bool dkVisHasAncestor(const DKVisual* visual, const DKGroup* group) {
  for (const DKGroup* each = visual->parent; each; each = each->parent) {
    if (each == group) return true;
  }
  return false;
}

bool dkVisIsForm(const DKVisual* visual) {
  return visual->kind == DKVisualKind::Group && static_cast<const DKGroup*>(visual)->type == GroupType::Form;
}

// Begins at the parent, so that for a form this gives the next one around it, and loops can climb
// from form to form.
DKGroup* dkVisGetFormGroup(const DKVisual* visual) {
  DKGroup* group = visual->parent;
  while (group && group->type != GroupType::Form) group = group->parent;
  return group;
}

// The box is the clip that stands first in a form whose dictionary has a BBox with four numbers.
// Code that moves or removes clips asks this, as the box belongs to the form and not to the
// objects in it.
bool dkVisIsFormBox(const DKVisual* visual) {
  const DKGroup* form = visual->parent;
  if (!form || form->type != GroupType::Form || form->first != visual) return false;
  double box[4];
  return asGroup(visual) && asGroup(visual)->type == GroupType::Clip &&
         dkArrayGetReals(dkDictGetArray(form->form->dict, DKN.BBox), box, 4) == 4;
}

// Marks do not count as company. The object must have a parent.
static bool isAlone(const DKVisual* visual) {
  for (const DKVisual* each = visual->parent->first; each; each = each->next) {
    if (each != visual && each->kind != DKVisualKind::Mark) return false;
  }
  return true;
}

// Climbs as long as a clip holds nothing but this object and marks. An image in two nested clips
// of its own gives the outer one, so that moving it takes both along.
DKVisual* dkVisWithOwnClip(DKVisual* visual) {
  for (DKGroup* clip = visual->parent; clip && clip->type == GroupType::Clip; clip = clip->parent) {
    if (dkVisIsFormBox(clip) || !isAlone(visual)) break;
    visual = clip;
  }
  return visual;
}

// ---- Edits

void dkVisSetChanged(DKPage* page, const DKVisual* visual) {
  // All forms around the object are marked, not only the nearest one, since each may itself stand
  // in another.
  for (DKGroup* form = dkVisGetFormGroup(visual); form; form = dkVisGetFormGroup(form)) form->changed = true;
  updateBoundsAround(visual->parent);
  dkPageSetChanged(page);
}

// For an object that is not in the tree yet, so there is nothing to take out. On an error it stays
// unlinked.
int dkVisInsertAfter(DKPage* page, DKGroup* group, DKVisual* after, DKVisual* visual) {
  if (const int error = dkPageCheckEditable(page, group)) return error;
  Place place{group, after};
  if (const int error = checkPlace(place, visual, visual)) return error;
  Run run;
  run.objects = {visual};
  run.layer = dkVisGetLayerBefore(page->doc, visual);
  putIn(page, run, place);
  return 0;
}

// Both checks come before takeOut, so a refused move leaves the tree as it was. `after` must not
// be part of the run, not even when the objects are to stay where they are.
int dkVisMoveChainAfter(DKPage* page, DKGroup* group, DKVisual* after, DKVisual* first, DKVisual* last) {
  Place place{group, after};
  if (const int error = checkRun(page, first, last)) return error;
  if (const int error = checkPlace(place, first, last)) return error;
  putIn(page, takeOut(page, first, last), place);
  return 0;
}

// Behind the group, and behind the texts that directly follow it and end no more than 1 below the
// object's top. With a top of 100, a text with its bottom at 99.5 is passed and one at 98 ends the
// search.
int dkVisMoveOutOf(DKPage* page, DKGroup* group, DKVisual* visual) {
  const auto isLineAbove = [visual](const DKVisual* each) {
    return each && each->kind == DKVisualKind::Text && each->bbox.bottom >= visual->bbox.top - 1;
  };
  DKVisual* after = group;
  while (isLineAbove(after->next)) after = after->next;
  return dkVisMoveChainAfter(page, group->parent, after, visual, visual);
}

namespace {

// Moves objects up into a group around them, with their clips. Those that shared one still do.
class Lift {
 public:
  Lift(DKPage* page, const DKGroup* target, const std::vector<DKVisual*>& objects)
      : page_(page), target_(target), chosen_(objects.begin(), objects.end()) {}

  // `target_` must be somewhere around the object, or the climb has no end to reach. When a clip
  // comes along, `visual` becomes that clip, and it counts as chosen so that the clip around it
  // can be found whole, too.
  int Move(DKVisual*& visual) {
    while (visual->parent != target_) {
      if (const int error = step(visual)) return error;
      chosen_.insert(visual);
    }
    return 0;
  }

 private:
  int step(DKVisual*& visual) {
    DKGroup* group = visual->parent;
    if (group->type != GroupType::Clip || dkVisIsFormBox(group)) {
      // Leaving the box alone would still be inside the form, so the object goes behind the form
      // itself.
      if (dkVisIsFormBox(group)) group = group->parent;
      return dkVisMoveChainAfter(page_, group->parent, group, visual, visual);
    }
    // Another object has left this clip before: this one joins it at the end of the same copy,
    // instead of getting one more.
    const auto other = others_.find(group);
    if (other != others_.end()) {
      const int error = dkVisMoveChainAfter(page_, other->second, other->second->last, visual, visual);
      visual = other->second;
      return error;
    }
    if (isWhole(group)) {
      // Everything in the clip moves, so the clip can go as it is. The other objects in it will
      // arrive at the same clip, which liftInto then reduces to one entry.
      visual = group;
      return 0;
    }
    if (const int error = splitClip(page_, group, visual, true)) return error;
    others_[group] = static_cast<DKGroup*>(visual);
    return 0;
  }

  bool isWhole(const DKGroup* clip) const {
    const DKVisual* each = clip->first;
    while (each && (each->kind == DKVisualKind::Mark || chosen_.contains(each))) each = each->next;
    return !each;
  }

  DKPage* page_;
  const DKGroup* target_;
  std::unordered_set<const DKVisual*> chosen_;
  std::unordered_map<const DKGroup*, DKGroup*> others_;  ///< the clips of objects that left those they shared
};

}  // namespace

// The innermost group that holds all of them. The list must not be empty, and its objects must be
// in one tree.
static const DKGroup* groupAround(const std::vector<DKVisual*>& objects) {
  const DKGroup* common = objects.front()->parent;
  for (const DKVisual* each : objects) {
    while (!dkVisHasAncestor(each, common)) common = common->parent;
  }
  return common;
}

// `objects` then holds what lies in the group: the clips that came along in place of what is in them.
static int liftInto(DKPage* page, const DKGroup* group, std::vector<DKVisual*>& objects) {
  Lift lift(page, group, objects);
  for (DKVisual*& each : objects) {
    if (const int error = lift.Move(each)) return error;
  }
  // Only equal neighbours are dropped, so the objects of one clip must stand side by side in the
  // list, as they do in drawing order.
  objects.erase(std::unique(objects.begin(), objects.end()), objects.end());
  return 0;
}

// Makes the objects neighbours in one group. The last one keeps its place there, and the others
// are drawn up to it from the top down: of A x B y C, B moves first, then A, which gives x y A B
// C.
int dkVisListGather(DKPage* page, std::vector<DKVisual*>& objects) {
  if (objects.empty()) return 0;
  if (const int error = liftInto(page, groupAround(objects), objects)) return error;
  for (std::size_t i = objects.size() - 1; i > 0; --i) {
    DKVisual *above = objects[i], *each = objects[i - 1];
    if (above->prev == each) continue;
    if (const int error = dkVisMoveChainAfter(page, above->parent, above->prev, each, each)) return error;
  }
  return 0;
}

int dkVisBringForward(DKPage* page, DKVisual* visual) {
  return moveStep(page, visual, true);
}
int dkVisSendBackward(DKPage* page, DKVisual* visual) {
  return moveStep(page, visual, false);
}

// Out of the clips that have something beyond them, and then past everything there.
static int moveToEnd(DKPage* page, std::vector<DKVisual*>& objects, bool up) {
  // `objects` should be in drawing order, which they keep among themselves.
  if (objects.empty()) return 0;
  const DKGroup* target = groupAround(objects);
  for (const DKGroup* each = target; each->type == GroupType::Clip && !dkVisIsFormBox(each); each = each->parent) {
    // No break here: a clip further out may have something beyond it as well, and the outermost
    // one of them decides.
    if (neighbourOf(each, up)) target = each->parent;
  }
  if (const int error = liftInto(page, target, objects)) return error;
  // Each goes to the very beginning in turn, so the last must go first: B and then A gives A B.
  if (!up) std::reverse(objects.begin(), objects.end());
  for (DKVisual* each : objects) {
    DKGroup* const group = each->parent;
    // Nothing visible lies beyond it. Without this, `group->last` could be the object itself,
    // which checkPlace refuses as a place.
    if (!neighbourOf(each, up)) continue;
    if (const int error = dkVisMoveChainAfter(page, group, up ? group->last : nullptr, each, each)) return error;
  }
  return 0;
}

int dkVisListBringToFront(DKPage* page, std::vector<DKVisual*> objects) {
  return moveToEnd(page, objects, true);
}
int dkVisListSendToBack(DKPage* page, std::vector<DKVisual*> objects) {
  return moveToEnd(page, objects, false);
}

// ---- Out of shared clips

bool dkVisIsCutBy(const DKVisual* visual, const DKGroup* clip) {
  constexpr double kSpare = 1;  // points
  // A shading that is bounded by nothing but this clip would spread without it.
  const auto endless = [clip](const DKVisual* each) {
    return each->kind == DKVisualKind::Shading && dkVisGetClipPath(each) == clip;
  };
  // Only a rectangle can be compared with a box below. For clips of text or of another shape the
  // answer is yes without measuring.
  if (clip->clipTexts || endless(visual) || !dkPathIsRectangle(clip->path)) return true;
  if (const DKGroup* group = asGroup(visual)) {
    for (const DKVisual* each = group->first; each; each = dkVisGetNextInTree(each, group)) {
      if (endless(each)) return true;
    }
  }
  // A box that sticks out by 0.8 points still counts as uncut, one by 1.5 does not.
  return !rectInsideTol(visual->bbox, clip->bbox, kSpare);
}

namespace {

// Cuts clips into pieces, from the innermost outwards: marks stay where they are, so tags and layers hold as before.
class ClipLeaver {
 public:
  ClipLeaver(DKPage* page, const std::vector<DKVisual*>& objects) : page_(page) {
    for (DKVisual* each : objects) choose(each);
  }

  int Run() {
    while (!clips_.empty()) {
      // The set is ordered by depth, so this is the deepest clip. Handling it can only add clips
      // further out, which is why the loop ends and no clip has to be visited again.
      DKGroup* clip = clips_.rbegin()->second;
      clips_.erase(std::prev(clips_.end()));
      // Clips that were handled before an error stay changed.
      if (const int error = dkPageCheckEditable(page_, clip)) return error;
      isWhole(clip) ? take(clip) : cut(clip);
    }
    return 0;
  }

  // In drawing order.
  std::vector<DKVisual*> Take() const {
    // Collected anew from the tree, because clips and pieces may have taken the place of the
    // objects chosen at first.
    std::vector<DKVisual*> objects;
    const DKGroup* root = dkPageGetContent(page_)->root;
    for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      if (chosen_.contains(each)) objects.push_back(each);
    }
    return objects;
  }

 private:
  // Also notes the clip around the object for Run. The box of a form is left out, so nothing gets
  // out of its form.
  void choose(DKVisual* visual) {
    chosen_.insert(visual);
    DKGroup* clip = visual->parent;
    if (clip && clip->type == GroupType::Clip && !dkVisIsFormBox(clip)) clips_.emplace(clip->depth, clip);
  }

  bool isWhole(const DKGroup* clip) const {
    const DKVisual* each = clip->first;
    while (each && (each->kind == DKVisualKind::Mark || chosen_.contains(each))) each = each->next;
    return !each;
  }

  // The clip now stands for its contents. This may make the clip around it whole in turn.
  void take(DKGroup* clip) {
    for (const DKVisual* each = clip->first; each; each = each->next) chosen_.erase(each);
    choose(clip);
  }

  // Stays: not chosen. Goes: chosen and cut by the clip, so it needs a copy of it. Leaves: chosen
  // and not cut, so it can stand free.
  enum class Part { Stays, Goes, Leaves };
  Part partOf(const DKVisual* visual, const DKGroup* clip) const {
    return !chosen_.contains(visual) ? Part::Stays : dkVisIsCutBy(visual, clip) ? Part::Goes : Part::Leaves;
  }

  // Of a clip with a, B and c, where only B is chosen, a stays in the clip and c gets a copy of
  // it. B stands between them, free if it is not cut and in a copy of its own if it is. So the
  // drawing order is kept.
  void cut(DKGroup* clip) {
    dkVisSetChanged(page_, clip);
    // A list of its own, as the loop changes the links between the objects.
    std::vector<DKVisual*> inside;
    for (DKVisual* each = clip->first; each; each = each->next) inside.push_back(each);
    Part part = Part::Stays;  // the clip itself keeps what comes first
    DKGroup* piece = clip;
    DKVisual* after = clip;
    for (DKVisual* each : inside) {
      // A mark goes with what came before it, so that it never begins a piece.
      const Part next = each->kind == DKVisualKind::Mark ? part : partOf(each, clip);
      if (next != part) {
        part = next;
        // Later objects that stay need a new piece, too: back in the old clip they would be drawn
        // below what has left it.
        piece = nullptr;
      }
      if (piece == clip) continue;
      if (part != Part::Leaves && !piece) {
        piece = copyEmptyGroup(dkPageGetContent(page_)->pool, clip);
        // Asked for while the object is still linked in its old place.
        piece->layer = dkVisGetLayerBefore(page_->doc, each);
        dkVisLinkAfter(clip->parent, after, piece);
        after = piece;
        if (part == Part::Goes) choose(piece);
      }
      dkVisRemove(each);
      if (part == Part::Leaves) {
        dkVisLinkAfter(clip->parent, after, each);
        after = each;
        // It is now one level further out. Objects in a piece need no new depth, because the copy
        // is as deep as the clip.
        setDepth(each);
        if (each->kind != DKVisualKind::Mark) choose(each);
      } else {
        dkVisLinkAfter(piece, piece->last, each);
        // The piece was chosen in its place.
        chosen_.erase(each);
      }
    }
    if (!clip->first) dkVisRemove(clip);
  }

  DKPage* page_;
  std::unordered_set<const DKVisual*> chosen_;
  std::set<std::pair<int, DKGroup*>> clips_;  ///< with something chosen in them, by depth
};

}  // namespace

int dkVisListLeaveClips(DKPage* page, std::vector<DKVisual*>& objects) {
  const auto isClipped = [](const DKVisual* each) { return each->parent && each->parent->type == GroupType::Clip; };
  // The list is returned as it is then, not sorted into drawing order.
  if (std::none_of(objects.begin(), objects.end(), isClipped)) return 0;
  ClipLeaver leaver(page, objects);
  if (const int error = leaver.Run()) return error;
  objects = leaver.Take();
  return 0;
}

// A group that holds only one end of a marked stretch leaves that mark behind in its place.
int dkPageRemoveVisObject(DKPage* page, DKVisual* visual) {
  if (const int error = checkRun(page, visual, visual)) return error;
  takeOut(page, visual, visual);
  return 0;
}

// The copy is not linked anywhere; dkVisInsertAfter can do that.
DKVisual* dkVisCopy(DKPage* page, const DKVisual* visual) {
  return copyVisual(dkPageGetContent(page)->pool, visual);
}

// A clip that holds only this object is copied with it, so that the copy is cut in the same way
// but can be moved alone. `copy` is set only on success.
int dkVisDuplicate(DKPage* page, DKVisual* visual, DKVisual*& copy) {
  DKVisual* const unit = dkVisWithOwnClip(visual);
  DKVisual* const added = dkVisCopy(page, unit);
  added->parent = unit->parent;
  if (const int error = dkVisInsertAfter(page, unit->parent, unit, added)) return error;
  copy = added;
  // The clips of its own hold nothing else but marks.
  for (const DKVisual* each = visual; each != unit; each = each->parent) {
    // Goes down as many levels as there are clips between the object and what was copied, to give
    // the counterpart of the object and not its clip.
    copy = static_cast<DKGroup*>(copy)->first;
    while (copy->kind == DKVisualKind::Mark) copy = copy->next;
  }
  return 0;
}

// ---- Groups

int dkGroupCreate(DKPage* page, DKVisual* first, DKVisual* last, DKGroup*& group) {
  // `group` is set even when wrap fails, but is then not in the tree.
  group = newGroup(page, GroupType::Select, first);
  group->properties = dkMarkNewGroup(page->doc, dkPageGetContent(page)->pool);
  return wrap(page, first, last, group, group);
}

static DKGroup* newRectClip(DKPage* page, const DKVisual* like, const Rect& rect) {
  DKGroup* group = newGroup(page, GroupType::Clip, like);
  group->path = dkPathFromRect(dkPageGetContent(page)->pool, rect);
  dkVisUpdateBounds(group);
  return group;
}

int dkVisClipToRect(DKPage* page, DKVisual* first, DKVisual* last, const Rect& rect, DKGroup*& group) {
  group = newRectClip(page, first, rect);
  return wrap(page, first, last, group, group);
}

// Uses up the path object: its outline becomes the clip, and the object leaves the tree before the
// run is walked again. So it may stand within the run but must not be its first or last object.
int dkVisClipToPath(DKPage* page, DKVisual* first, DKVisual* last, DKPathObject* path, DKGroup*& group) {
  // Checked here already, so that the path is not removed for a run that wrap would refuse.
  if (const int error = checkRun(page, first, last)) return error;
  group = newGroup(page, GroupType::Clip, first);
  group->path = path->path;
  group->evenOdd = path->evenOdd;
  dkVisUpdateBounds(group);
  if (const int error = dkPageRemoveVisObject(page, path)) return error;
  return wrap(page, first, last, group, group);
}

// What clipped becomes something to be seen, which the user can go on with.
static void addClipShape(DKPage* page, DKGroup* clip, DKVisual* after) {
  VNKChain& pool = dkPageGetContent(page)->pool;
  const auto add = [&](DKVisual* visual, const DKGState& state) {
    visual->gstate = pool.New<DKGState>(state);
    visual->layer = dkVisGetLayerBehind(after);
    dkVisUpdateBounds(visual);
    dkVisLinkAfter(after->parent, after, visual);
    // The next shape goes above this one, which keeps the order of the texts.
    after = visual;
  };
  DKGState black;
  black.fill = black.stroke = dkInitialColour();
  black.lineWidth = 0;
  if (!clip->clipTexts) {
    auto* line = pool.New<DKPathObject>();
    line->kind = DKVisualKind::Path;
    line->path = clip->path;
    line->stroke = true;
    add(line, black);
  }
  const DKVisual* before = clip->prev;
  for (const DKVisual* each = clip->clipTexts; each; each = each->next) {
    auto* text = pool.New<DKText>(*static_cast<const DKText*>(each));
    // Many texts that clip were painted too, and so are there already.
    if (before && before->kind == DKVisualKind::Text && static_cast<const DKText*>(before)->pieces == text->pieces)
      continue;
    // In PDF, mode 0 fills the letters; the mode of the source was for clipping.
    text->mode = 0;
    text->layout = nullptr;
    add(text, black);
  }
}

int dkVisRemoveClipPath(DKPage* page, DKGroup* clip) {
  if (clip->type != GroupType::Clip || !clip->parent || dkVisIsFormBox(clip))
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "This is no clip that can be removed");
  if (const int error = dkPageCheckEditable(page, clip)) return error;
  // The shape is put right behind the clip, and dissolving then puts the contents between the two.
  // So the shape ends up on top of them.
  addClipShape(page, clip, clip);
  return dkGroupDissolve(page, clip);
}

int dkVisRemoveFromClip(DKPage* page, DKVisual* visual) {
  // Passes all clips that directly enclose each other, up to the first group of another type. The
  // box of a form does not count, so the object stays within its form. Without a clip nothing
  // happens, and that is a success.
  DKGroup* outermost = nullptr;
  for (DKGroup* group = visual->parent; group && group->type == GroupType::Clip; group = group->parent) {
    if (!dkVisIsFormBox(group)) outermost = group;
  }
  return outermost ? dkVisMoveChainAfter(page, outermost->parent, outermost, visual, visual) : 0;
}

// Moves an object out of its clip, to the place between what it covers there and what covers it.
static int leaveClip(DKPage* page, DKVisual* visual) {
  DKGroup* const clip = visual->parent;
  // Of a clip with a, V and b, a moves into a copy below the clip, and V goes between both: copy
  // with a, V, clip with b. Where nothing visible lies under V, it simply goes below the clip.
  if (neighbourOf(visual, false)) {
    DKGroup* below = copyEmptyGroup(dkPageGetContent(page)->pool, clip);
    below->layer = dkVisGetLayerBefore(page->doc, clip);
    dkVisLinkAfter(clip->parent, clip->prev, below);
    if (const int error = dkVisMoveChainAfter(page, below, nullptr, clip->first, visual->prev))
      return dkVisRemove(below), error;
  }
  return dkVisMoveChainAfter(page, clip->parent, clip->prev, visual, visual);
}

void dkVisLeaveClip(DKPage* page, DKVisual* visual) {
  const auto isClip = [](const DKGroup* group) {
    return group && group->type == GroupType::Clip && !dkVisIsFormBox(group);
  };
  // Only the nearest clip is asked whether the object sticks out, by more than a point. Once it
  // does, the object leaves the outer ones, too.
  if (!isClip(visual->parent) || rectInsideTol(visual->bbox, visual->parent->bbox, 1)) return;
  while (isClip(visual->parent))
    if (leaveClip(page, visual)) return vnkErrorClear();
}

// The box of a path has room for corners, which a line has none of. Each side of a frame may have a clip of its own,
// that cuts its ends askew.
static bool isLineWithin(const DKPathObject* path, const DKGroup* clip) {
  // A horizontal line in a slanted clip 3 points high counts as one within; in a slanted clip 50
  // points high it does not.
  constexpr double kLine = 0.01, kThin = 4;  // points
  const Rect box = dkPathGetBounds(path->path);
  const auto isThinner = [](const Rect& each, double most) { return std::min(each.width(), each.height()) < most; };
  return isThinner(box, kLine) && (dkPathIsRectangle(clip->path) || isThinner(clip->bbox, kThin)) &&
         rectInsideTol(box, clip->bbox, 1);
}

void dkPathReshape(DKPage* page, DKPathObject* path, const Point* points) {
  const DKGroup* clip = path->parent;
  // Asked before the points change. A path that was already cut stays in its clip, as it looked
  // that way on purpose or not; one that was whole shall not be cut by its new shape.
  const bool cut = clip && clip->type == GroupType::Clip && dkVisIsCutBy(path, clip) && !isLineWithin(path, clip);
  // Also from before the change, for dkVisKeepInForms to compare with.
  const std::vector<DKGroup*> forms = dkVisGetFormsAround(path);
  dkPathSetPoints(page, path, points);
  if (!cut) dkVisLeaveClip(page, path);
  if (dkVisKeepInForms(page, path, forms)) vnkErrorClear();  // then the form cuts it
}

// How far ink may lie outside of an object's box: letters reach over their cells, those of icons by half their size.
static double inkReach(const DKVisual* visual) {
  if (visual->kind == DKVisualKind::Text) {
    const auto* text = static_cast<const DKText*>(visual);
    double sx, sy;
    dkMatrixGetScale(text->matrix, sx, sy);
    // One em in the larger direction of the matrix: a size of 12 at twice the scale reaches 24
    // points when the em is 1.
    return std::fabs(text->size) * text->font->em() * std::max(sx, sy);
  }
  const DKGroup* group = asGroup(visual);
  double reach = 0;
  for (const DKVisual* each = group ? group->first : nullptr; each; each = each->next)
    reach = std::max(reach, inkReach(each));
  return reach;
}

// The objects are written into the form when the page is written.
int dkGroupCreateFormGroup(DKPage* page, DKVisual* first, DKVisual* last, DKGroup*& group) {
  DKDoc* doc = page->doc;
  // The loops below run to `last->next` and need a run that is known to be in order.
  if (const int error = checkRun(page, first, last)) return error;
  Rect box = first->bbox;
  for (const DKVisual* each = first; each != last->next; each = each->next) {
    if (each->kind != DKVisualKind::Mark) box = rectAddRect(box, each->bbox);
  }
  // The box of a form clips, and edges that are cut twice grow pale.
  double spare = 1;
  // The margin is that of the object that reaches furthest, and at least one point.
  for (const DKVisual* each = first; each != last->next; each = each->next) spare = std::max(spare, inkReach(each));
  rectGrow(box, spare, spare);
  group = newGroup(page, GroupType::Form, first);
  group->form = dkFormCreate(doc, box, {}, DKObj(dkDictCreate(doc, doc->pool)), {});
  DKGroup* clip = newRectClip(page, first, box);
  // The clip must be the first child, or dkVisIsFormBox would not take it for the box. The objects
  // then go into it, as `inner` of wrap.
  dkGroupAppend(group, clip);
  return wrap(page, first, last, group, clip);
}

// What the form was painted with now holds for each of its objects.
static void inheritFormState(DKPage* page, DKGroup* form) {
  const DKGState& outer = *form->gstate;
  // Without a transparency group, or with a state that changes nothing, the objects look the same
  // on their own.
  if (!form->transparency || (outer.fillAlpha == 1 && outer.blend == DKBlend::Normal && !outer.softMask)) return;
  DKStateCopies states(page, [&](DKGState& state) {
    // Alphas multiply: 0.5 in a form painted with 0.5 becomes 0.25. Strokes take the form's fill
    // alpha as well, since that is what a form is painted with as a whole.
    state.fillAlpha *= outer.fillAlpha;
    state.strokeAlpha *= outer.fillAlpha;
    dkGStatePutExt(page, state, DKN.ca, DKObj(state.fillAlpha));
    dkGStatePutExt(page, state, DKN.CA, DKObj(state.strokeAlpha));
    // An object that blends in a way of its own keeps it, and so does one with its own soft mask
    // below.
    if (state.blend == DKBlend::Normal && outer.blend != DKBlend::Normal) {
      state.blend = outer.blend;
      dkGStatePutExt(page, state, DKN.BM, dkDictGet(outer.ext, DKN.BM));
    }
    if (!state.softMask && outer.softMask) {
      state.softMask = outer.softMask;
      state.softMaskMatrix = outer.softMaskMatrix;
      dkGStatePutExt(page, state, DKN.SMask, *dkDictFind(outer.ext, DKN.SMask));
    }
    return true;
  });
  for (DKVisual* each = form->first; each; each = each->next) states.Apply(each, DKStateCopies::SamePaint);
}

int dkGroupDissolve(DKPage* page, DKGroup* group) {
  if (!group->parent || dkVisIsFormBox(group))
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "This group cannot be dissolved");
  if (const int error = dkPageCheckEditable(page, group)) return error;
  // While the group is still linked, so that the forms around it can be found.
  dkVisSetChanged(page, group);
  const bool ownLayer = group->type == GroupType::Form && dkVisHasOwnLayer(group);
  if (group->type == GroupType::Form) inheritFormState(page, group);
  DKVisual* after = group;
  if (ownLayer) {
    // The form's own layer was an entry in its dictionary, which goes with it. A pair of marks
    // around the contents takes its place.
    DKMark* begin = dkMarkCreate(page, DKMark::BeginWithProperties, group->gstate, group->layer);
    begin->tag = DKN.OC;
    begin->properties = *dkDictFind(group->form->dict, DKN.OC);
    dkVisLinkAfter(group->parent, group, begin);
    dkVisLinkAfter(group->parent, begin, dkMarkCreate(page, DKMark::End, group->gstate, group->layer->outer));
    // The contents go behind the begin mark and so in front of the end mark, which is already
    // linked.
    after = begin;
  }
  if (group->first) {
    // Marks come along, even those whose other end is elsewhere: their order stays as it was.
    Run run;
    // The run is made by hand here, because takeOut would leave unmatched marks behind in a group
    // that is about to go.
    run.layer = dkVisGetLayerBefore(page->doc, group->first);
    UnmatchedMarks unmatched;
    for (DKVisual* each = group->first; each; each = each->next) {
      run.objects.push_back(each);
      unmatched.Look(each);
    }
    for (DKVisual* each : run.objects) dkVisRemove(each);
    // What a form left open ended with it.
    for (std::size_t i = group->type == GroupType::Form ? unmatched.Take().size() : 0; i > 0; --i)
      run.objects.push_back(dkMarkCreate(page, DKMark::End, group->gstate, run.layer));
    putIn(page, run, {group->parent, after});
  }
  // Last, because until now the group marked the place for its contents.
  dkVisRemove(group);
  updateBoundsAround(group->parent);
  return 0;
}
