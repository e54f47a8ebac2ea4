#include "dkd/visual/dksigngroup.h"

#include <utility>

#include "dkd/content/dkmarks.h"
#include "dkd/document/dkpage.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"

namespace {

const DKName kSignature = dkNameCreate("Signature"), kSignatureID = dkNameCreate("SignatureID");

// Calls `visit` for every signature in an object until it returns true.
template <class Visit>
bool forEachSignature(DKVisual* visual, std::string_view id, const Visit& visit) {
  if (visual->kind != DKVisualKind::Group) return false;
  auto* group = static_cast<DKGroup*>(visual);
  if (dkGroupIsSignature(group) && (id.empty() || dkGroupGetSignatureID(group) == id)) return visit(group);
  if (group->type == DKGroup::Type::Form) return false;
  for (DKVisual* each = group->first; each; each = each->next) {
    if (forEachSignature(each, id, visit)) return true;
  }
  return false;
}

const DKDict* propertiesOf(const DKVisual* visual) {
  if (visual->kind != DKVisualKind::Group) return nullptr;
  const auto* group = static_cast<const DKGroup*>(visual);
  if (group->type != DKGroup::Type::Select) return nullptr;
  const DKObj& properties = group->properties;
  return properties.type == DKType::Ref ? nullptr : properties.asDict();
}

}  // namespace

// The entry by which every group of the user is known comes first.
void dkGroupMakeSignature(DKPage* page, DKGroup* group, std::string_view id) {
  DKDict* properties = dkDictCopy(page->doc, dkPageGetContent(page)->pool, propertiesOf(group));
  dkDictPut(properties, kGroupTag, DKObj(DKN.Group));
  dkDictPut(properties, DKN.Type, DKObj(kSignature));
  dkDictPut(properties, kSignatureID, DKObj(dkNameCreate(id)));
  group->properties = DKObj(properties);
  dkVisSetChanged(page, group);
}

bool dkGroupIsSignature(const DKVisual* visual) {
  return dkDictGetName(propertiesOf(visual), DKN.Type) == kSignature;
}

std::string_view dkGroupGetSignatureID(const DKVisual* visual) {
  const DKName id = dkGroupIsSignature(visual) ? dkDictGetName(propertiesOf(visual), kSignatureID) : nullptr;
  return id ? id->view() : std::string_view();
}

void dkGroupNoteSignatureTransform(DKPage* page, DKGroup* group, const DKMatrix& matrix) {
  if (!dkGroupIsSignature(group)) return;
  const DKMatrix before = group->signatureTransform ? *group->signatureTransform : DKMatrix();
  const DKMatrix linear{matrix.a, matrix.b, matrix.c, matrix.d, 0, 0};
  group->signatureTransform = dkPageGetContent(page)->pool.New<DKMatrix>(dkMatrixConcat(before, linear));
}

DKMatrix dkGroupTakeSignatureTransform(DKGroup* group) {
  const DKMatrix* noted = std::exchange(group->signatureTransform, nullptr);
  return noted ? *noted : DKMatrix();
}

DKGroup* dkGroupFindSignature(DKVisual* visual, std::string_view id) {
  DKGroup* found = nullptr;
  forEachSignature(visual, id, [&](DKGroup* group) { return (found = group) != nullptr; });
  return found;
}

int dkPageCountSignatures(DKPage* page, std::string_view id) {
  int count = 0;
  forEachSignature(dkPageGetContent(page)->root, id, [&](DKGroup*) { return ++count, false; });
  return count;
}

bool dkPageHasSignature(DKPage* page, std::string_view id) {
  return dkPageCountSignatures(page, id) == 1;
}
