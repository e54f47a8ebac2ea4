// Saves by adding to a file instead of writing it anew: its bytes stay as they are, and so do the signatures over them.
#pragma once

#include <vector>

#include "dkd/object/dkobj.h"

class VNKOutput;
class VNKProgress;

/// Writes the document's file as it was read, and behind it these objects as they are now, with the new ones that they
/// lead to. Returns 0 or an error code: a damaged file cannot be added to, and its protection cannot change that way.
int dkDocAppend(DKDoc* doc, VNKOutput& out, const std::vector<DKRef>& changed, VNKProgress* progress = nullptr);

/// The same for a document whose file has one such addition already: that is written anew, as the objects are now.
/// `before` is the document of the file without it.
int dkDocAppendAnew(DKDoc* doc, const DKDoc* before, VNKOutput& out, std::vector<DKRef> changed,
                    VNKProgress* progress = nullptr);
