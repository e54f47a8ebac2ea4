/*
 * Marks groups as signatures and finds them again by the Type and SignatureID in the properties of
 * their mark. Finding and counting share one walk through the tree and differ only in what their
 * callback returns: true ends the walk, false goes on to the next signature.
 */
#include "dkd/visual/dksigngroup.h"

#include "dkd/document/dkpage.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkattached.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"

namespace {

const DKName kSignature = dkNameCreate("Signature"), kSignatureID = dkNameCreate("SignatureID");

// Calls `visit` for every signature in an object until it returns true.
template <class Visit>
bool forEachSignature(DKVisual* visual, std::string_view id, const Visit& visit) {
  if (visual->kind != DKVisualKind::Group) return false;
  auto* group = static_cast<DKGroup*>(visual);
  // What matches isn't searched further, so a signature inside it isn't counted; one with another
  // ID is still searched. A form can itself be a signature, as this comes before the test for
  // forms.
  if (dkGroupIsSignature(group) && (id.empty() || dkGroupGetSignatureID(group) == id)) return visit(group);
  if (group->type == DKGroup::Type::Form) return false;
  for (DKVisual* each = group->first; each; each = each->next) {
    if (forEachSignature(each, id, visit)) return true;
  }
  return false;
}

}  // namespace

void dkGroupMakeSignature(DKPage* page, DKGroup* group, std::string_view id) {
  dkDictPut(dkGroupSetMarkType(page, group, kSignature), kSignatureID, DKObj(dkNameCreate(id)));
  dkVisSetChanged(page, group);
}

bool dkGroupIsSignature(const DKVisual* visual) {
  return dkGroupGetMarkType(visual) == kSignature;
}

std::string_view dkGroupGetSignatureID(const DKVisual* visual) {
  const DKName id = dkGroupIsSignature(visual) ? dkDictGetName(dkGroupGetProperties(visual), kSignatureID) : nullptr;
  return id ? id->view() : std::string_view();
}

DKGroup* dkGroupFindSignature(DKVisual* visual, std::string_view id) {
  DKGroup* found = nullptr;
  forEachSignature(visual, id, [&](DKGroup* group) { return (found = group) != nullptr; });
  return found;
}

int dkPageCountSignatures(DKPage* page, std::string_view id) {
  int count = 0;
  // The comma yields false after counting, so the walk goes on to the end.
  forEachSignature(dkPageGetContent(page)->root, id, [&](DKGroup*) { return ++count, false; });
  return count;
}

bool dkPageHasSignature(DKPage* page, std::string_view id) {
  return dkPageCountSignatures(page, id) == 1;
}
