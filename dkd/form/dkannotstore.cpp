/*
 * Makes a look that may exist only in memory an object of the document, and the normal appearance
 * of an annotation. dkAnnotStoreLook gets the object from dkDocAddLook, which decodes the stream
 * and rebuilds its dictionary through ownCopy. A look that is null or can't be decoded gives the
 * reference 0, and the annotation is then left unchanged.
 */
#include "dkd/form/dkannotstore.h"

#include "dkd/document/dkdoc.h"
#include "dkd/document/dksettings.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"

namespace {

constexpr int kDeepest = 16;
constexpr std::size_t kWorthPacking = 500;  // bytes

// What stands in the look itself is copied; fonts are made for many looks, and become objects.
DKObj ownCopy(DKDoc* doc, const DKObj& value, int depth = 0) {
  // What has an object number is referred to and not entered, which also ends cycles that run
  // through such objects.
  if (const DKRef ref = value.asDict() ? value.asDict()->ref : value.asArray() ? value.array->ref : 0)
    return DKObj::Ref(ref);
  if (value.type == DKType::Stream || dkDictGet(value.asDict(), DKN.Type).isName(DKN.Font))
    return DKObj::Ref(dkDocAddObj(doc, value));
  // Counted from 0 at an entry of the look, values down to depth 16 are copied and deeper ones
  // come out empty.
  if (depth > kDeepest) return {};
  if (const DKArray* array = value.asArray()) {
    DKArray* copy = dkArrayCreate(doc, doc->pool, array->count);
    for (const DKObj& item : *array) dkArrayAppend(copy, ownCopy(doc, item, depth + 1));
    return DKObj(copy);
  }
  if (value.type != DKType::Dict) return value;
  DKDict* copy = dkDictCreate(doc, doc->pool);
  for (const DKDictEntry& entry : *value.dict) dkDictPut(copy, entry.key, ownCopy(doc, entry.value, depth + 1));
  return DKObj(copy);
}

}  // namespace

DKRef dkDocAddLook(DKDoc* doc, const DKStream* look) {
  DKStreamData data;
  if (!look || dkStreamDecode(look, data)) return 0;
  DKDict* dict = dkDictCreate(doc, doc->pool);
  for (const DKDictEntry& entry : *look->dict) {
    // These three describe the bytes as they were stored, while the new stream starts from decoded
    // ones.
    if (entry.key != DKN.Length && entry.key != DKN.Filter && entry.key != DKN.DecodeParms)
      dkDictPut(dict, entry.key, ownCopy(doc, entry.value));
  }
  DKStream* stream = dkStreamCreate(doc, doc->pool, dict, data.bytes, data.bytes.size() > kWorthPacking);
  const DKSettingsScope settings;
  dkSettings().assignObjectIds = false;  // nobody looks for it
  return dkDocAddObj(doc, DKObj(stream));
}

int dkAnnotStoreLook(DKDict* annot, const DKAnnotLook& look) {
  if (!annot || !look.form) return vnkErrorSet(VNK_MISSING_ARGUMENTS, "There is no look to store");
  const DKRef form = dkDocAddLook(annot->doc, look.form);
  if (!form) return vnkErrorOr(VNK_INVALID_DATA);
  DKDict* appearances = dkDictCreate(annot->doc, *annot->pool);
  dkDictPut(appearances, DKN.N, DKObj::Ref(form));
  dkDictPut(annot, DKN.AP, DKObj(appearances));
  Rect rect;
  // A look may fill another box than the file gave: the "Note" icon, 18 by 20, hung from left 100
  // and top 700 ends at right 118 and bottom 680.
  if (!dkAnnotGetRect(annot, rect) || !rectEqual(rect, look.place)) dkAnnotSetRect(annot, look.place);
  return 0;
}
