// Edits of the tree of page objects: walks, insert, move, remove, copy, group and dissolve.
//
// Marks belong to the place and not to the objects: when a run of objects holds only one end of a marked section, that
// mark stays behind. An object takes on the layers of the place to which it comes, unless DKLayersKept brings it back
// (dkd/visual/dkvislayers.h). What a form draws lies within the clip of its box, which is always there and goes only
// with the form.
//
// Every edit marks the page as changed, and the forms around the place. Functions return 0 or an error code; after an
// error the tree is as it was.
#pragma once

#include <vector>

#include "dkd/visual/dkvisual.h"

struct DKPage;

// ---- Walks

/// nullptr for what is no group.
inline DKGroup* asGroup(DKVisual* visual) {
  return visual && visual->kind == DKVisualKind::Group ? static_cast<DKGroup*>(visual) : nullptr;
}
inline const DKGroup* asGroup(const DKVisual* visual) {
  return asGroup(const_cast<DKVisual*>(visual));
}

/// The object before this one in drawing order, groups before what is in them; nullptr for the first one below `root`.
DKVisual* dkVisGetPrevInTree(const DKVisual* visual, const DKGroup* root);
bool dkVisHasAncestor(const DKVisual* visual, const DKGroup* group);
bool dkVisIsForm(const DKVisual* visual);
/// The innermost form around an object; nullptr when there is none.
DKGroup* dkVisGetFormGroup(const DKVisual* visual);
/// Whether this is the clip of a form's box.
bool dkVisIsFormBox(const DKVisual* visual);
/// The outermost clip that holds nothing but this object, or the object: pictures that were cropped have one of their
/// own, and go with it.
DKVisual* dkVisWithOwnClip(DKVisual* visual);

// ---- Edits

/// Notes that an object was changed: its page and the forms around it are written anew.
void dkVisSetChanged(DKPage* page, const DKVisual* visual);

/// Puts an object that is in no group behind `after`, or before all others of the group for nullptr. Its `parent` says
/// where it was before.
int dkVisInsertAfter(DKPage* page, DKGroup* group, DKVisual* after, DKVisual* visual);

/// Moves the objects from `first` to `last`, which are siblings, to a place as above.
int dkVisMoveChainAfter(DKPage* page, DKGroup* group, DKVisual* after, DKVisual* first, DKVisual* last);

/// Takes an object out of a group, to stand right behind it. Lines that left it one by one stay in their order.
int dkVisMoveOutOf(DKPage* page, DKGroup* group, DKVisual* visual);

/// Makes objects stand side by side in this order, where the last of them stands. Given from the lowest to the topmost,
/// none gets below an object that it covered. Each stays clipped as it was:
/// `objects` then holds the clips that came along in place of what is in them.
int dkVisListGather(DKPage* page, std::vector<DKVisual*>& objects);

/// One step up or down in drawing order, past the next object that can be seen, or all the way; within the form or the
/// user's group around them. What leaves a clip that it shares with others gets one like it. Nothing happens at the
/// end.
int dkVisBringForward(DKPage* page, DKVisual* visual);
int dkVisSendBackward(DKPage* page, DKVisual* visual);
int dkVisListBringToFront(DKPage* page, std::vector<DKVisual*> objects);
int dkVisListSendToBack(DKPage* page, std::vector<DKVisual*> objects);

/// Whether a clip takes something away from an object in it, but for a hair's breadth.
bool dkVisIsCutBy(const DKVisual* visual, const DKGroup* clip);
/// Gets objects ready to be moved without the others around them: what a shared clip doesn't cut leaves it, what is cut
/// gets a clip like it, and a clip goes along when all that is in it does. Nothing looks different by that, and the
/// order stays. `objects` then holds what has to be moved: the objects, or clips around them.
int dkVisListLeaveClips(DKPage* page, std::vector<DKVisual*>& objects);

int dkPageRemoveVisObject(DKPage* page, DKVisual* visual);

/// A copy with all that is in it, in the same page and not in a group yet.
DKVisual* dkVisCopy(DKPage* page, const DKVisual* visual);
/// Puts a copy right above an object, cropped like it. Returns 0 or an error code.
int dkVisDuplicate(DKPage* page, DKVisual* visual, DKVisual*& copy);

// ---- Groups

/// Makes the siblings from `first` to `last` one group of the user.
int dkGroupCreate(DKPage* page, DKVisual* first, DKVisual* last, DKGroup*& group);
/// Clips the siblings to a rectangle of page space.
int dkVisClipToRect(DKPage* page, DKVisual* first, DKVisual* last, const Rect& rect, DKGroup*& group);

/// Clips the siblings to the shape of a path, which then is no object any more. It may not be one of them.
int dkVisClipToPath(DKPage* page, DKVisual* first, DKVisual* last, DKPathObject* path, DKGroup*& group);
/// The opposite: the shape stays as a thin black line on top of what it clipped, clipping texts as black ones.
int dkVisRemoveClipPath(DKPage* page, DKGroup* clip);
/// Moves an object out of all clips around it, but for that of a form, to the place behind the outermost.
int dkVisRemoveFromClip(DKPage* page, DKVisual* visual);
/// After an object was moved: when it has left a clip that it had with others, it is seen as a whole.
void dkVisLeaveClip(DKPage* page, DKVisual* visual);
/// Gives a path other points. Where no clip cut anything off it, none does so now.
void dkPathReshape(DKPage* page, DKPathObject* path, const Point* points);

/// Makes the siblings a form, which is drawn as a whole.
int dkGroupCreateFormGroup(DKPage* page, DKVisual* first, DKVisual* last, DKGroup*& group);

/// The group's objects take its place. Those of a clip are no longer clipped. Those of a form look as before, unless it
/// was composed by itself and they overlap, blend or knock each other out in it.
int dkGroupDissolve(DKPage* page, DKGroup* group);
