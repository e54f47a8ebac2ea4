// Groups that hold an object with what belongs to it: a line with its heads, a picture with its frame.
//
// The Type in a group's mark tells a feature its own groups, in the file too. What depends on how the object looks is
// taken off while that changes, and is made anew afterwards. So whoever edits objects need not know the features.
#pragma once

#include <vector>

#include "dkd/visual/dkvisual.h"

struct DKPage;

/// The properties in the mark of a user's group, and the Type among them; nullptr for all others.
const DKDict* dkGroupGetProperties(const DKVisual* visual);
DKName dkGroupGetMarkType(const DKVisual* visual);
/// Begins new properties with this Type; the feature puts its own entries there.
DKDict* dkGroupSetMarkType(DKPage* page, DKGroup* group, DKName type);

/// What a feature does with the parts that depend on an object.
struct DKAttachedKind {
  DKName type;  ///< of the group's mark
  /// What they depend on; nullptr for a group that was damaged.
  DKVisual* (*getObject)(const DKGroup* group);
  void (*takeOff)(DKPage* page, DKGroup* group);
  void (*putOn)(DKPage* page, DKGroup* group);
};

/// Takes off whatever depends on an object, or on those in it, while it changes.
class DKAttachedOff {
 public:
  DKAttachedOff(DKPage* page, DKVisual* changing);
  ~DKAttachedOff();
  DKAttachedOff(const DKAttachedOff&) = delete;
  DKAttachedOff& operator=(const DKAttachedOff&) = delete;

 private:
  void look(DKVisual* visual, const DKVisual* changing);

  struct Attached {
    const DKAttachedKind* kind;
    DKGroup* group;
  };
  DKPage* page_;
  std::vector<Attached> off_;  ///< outermost first
};
