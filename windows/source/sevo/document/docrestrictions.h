// What a document asks of whoever edits it: to keep to its fonts and colours, to leave edges in place, to have the
// changes approved. Such wishes are stored in the document, by name.
#pragma once

#include "global/quad.h"

struct DKDoc;

/// Of the open document; false when there is none.
bool GetDocUserRestriction(const char* name);

/// Whether something out of the open document may go to other programs. The user is told when it may not.
bool MayCopyContent();

/// Whether changes of a document have to be approved by somebody else: only those may who can change its restrictions.
bool IsApprovalLocked(DKDoc* doc);

/// Takes back what a movement does to the upper and left edges of an object, where the open document wants them to
/// stay.
DKMatrix KeepLockedEdges(const DKMatrix& movement, const Quad& frame);
