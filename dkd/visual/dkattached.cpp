/*
 * Finds the groups whose attached parts depend on an object that is about to change, has those
 * parts taken off, and has them put back when the DKAttachedOff goes out of scope. The Type in a
 * group's mark, matched against kKinds, tells which feature handles it. Outer groups lose their
 * parts first and get them back last.
 */
#include "dkd/visual/dkattached.h"

#include <algorithm>

#include "dkd/content/dkmarks.h"
#include "dkd/document/dkpage.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkarrows.h"
#include "dkd/visual/dkborder.h"
#include "dkd/visual/dkpagecontent.h"

static constexpr const DKAttachedKind* kKinds[] = {&kArrowHeads, &kBorders};

const DKDict* dkGroupGetProperties(const DKVisual* visual) {
  const auto* group = visual->kind == DKVisualKind::Group ? static_cast<const DKGroup*>(visual) : nullptr;
  return group && group->type == DKGroup::Type::Select ? group->properties.asDict() : nullptr;
}

DKName dkGroupGetMarkType(const DKVisual* visual) {
  return dkDictGetName(dkGroupGetProperties(visual), DKN.Type);
}

DKDict* dkGroupSetMarkType(DKPage* page, DKGroup* group, DKName type) {
  group->properties = dkMarkNewGroup(page->doc, dkPageGetContent(page)->pool);
  dkDictPut(group->properties.dict, DKN.Type, DKObj(type));
  return group->properties.dict;
}

// A visual counts as within itself, so a change of the object itself is covered too.
static bool isWithin(const DKVisual* visual, const DKVisual* outer) {
  while (visual && visual != outer) visual = visual->parent;
  return visual != nullptr;
}

void DKAttachedOff::look(DKVisual* visual, const DKVisual* changing) {
  const DKName type = dkGroupGetMarkType(visual);
  if (!type) return;
  for (const DKAttachedKind* kind : kKinds) {
    if (kind->type != type) continue;
    auto* group = static_cast<DKGroup*>(visual);
    // A part may also change by itself: then it stays.
    const DKVisual* object = kind->getObject(group);
    if (object && (isWithin(changing, object) || isWithin(object, changing))) off_.push_back({kind, group});
  }
}

DKAttachedOff::DKAttachedOff(DKPage* page, DKVisual* changing) : page_(page) {
  for (DKGroup* group = changing->parent; group; group = group->parent) look(group, changing);
  // The climb finds inner groups first; after the turn the outermost leads, and the walk below
  // adds deeper ones behind.
  std::reverse(off_.begin(), off_.end());
  if (changing->kind == DKVisualKind::Group) {
    const auto* group = static_cast<DKGroup*>(changing);
    for (DKVisual* each = changing; each; each = dkVisGetNextInTree(each, group)) look(each, changing);
  }
  // Only after the search, since taking off unlinks paths from the tree that was being walked.
  for (const Attached& each : off_) each.kind->takeOff(page_, each.group);
}

DKAttachedOff::~DKAttachedOff() {
  // Innermost first, so that an outer frame is measured around an object that has its own parts
  // again.
  for (auto each = off_.rbegin(); each != off_.rend(); ++each) each->kind->putOn(page_, each->group);
}
