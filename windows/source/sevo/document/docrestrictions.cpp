/*
 * Looks up by name what the open document or the program's own restrictions ask for, and applies
 * the answers to copying, approval and movements. With no document open GetDocUserRestriction
 * answers false, so KeepLockedEdges then returns the movement unchanged.
 */
#include "sevo/document/docrestrictions.h"

#include "dkd/document/dkrespages.h"
#include "dkd/security/dksecurity.h"
#include "platform/resource.h"
#include "sevo/document/document.h"
#include "sevo/document/restrictions.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"

bool GetDocUserRestriction(const char* name) {
  DKDoc* doc = GetActiveDKDoc();
  return doc && dkDocGetUserRestriction(doc, name);
}

bool MayCopyContent() {
  const bool may = GetActiveDocument().CheckPermission(DK_PERM_COPY);
  if (!may) showMessage(translated("The permissions set for this document do not allow copying"));
  return may;
}

bool IsApprovalLocked(DKDoc* doc) {
  const bool needed = GetRestrictions().IsSet("ApprovalRequired") || dkDocGetUserRestriction(doc, "ApprovalRequired");
  return needed && GetRestrictions().IsWithheld("OnUpdateUserConfig");
}

DKMatrix KeepLockedEdges(const DKMatrix& movement, const Quad& frame) {
  const bool both = GetDocUserRestriction("LockTopLeft");
  if (!both && !GetDocUserRestriction("LockLeft")) return movement;
  const Rect before = rectFromQuad(frame), after = rectFromQuad(dkQuadTransform(frame, movement));
  DKMatrix kept = movement;
  // An edge at 100 that would land on 112 adds -12 to e, which puts it back at 100.
  kept.e += before.left - after.left;
  if (both) kept.f += before.top - after.top;
  return kept;
}
