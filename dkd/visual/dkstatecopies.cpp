#include "dkd/visual/dkstatecopies.h"

#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"

const DKGState* DKStateCopies::Get(const DKGState* state) {
  const auto [place, fresh] = copies_.try_emplace(state, nullptr);
  if (fresh) {
    DKGState copy = *state;
    place->second = change_(copy) ? dkPageGetContent(page_)->pool.New<DKGState>(copy) : state;
  }
  return place->second;
}

void DKStateCopies::Apply(DKVisual* visual, Reach reach) {
  if (visual->gstate) visual->gstate = Get(visual->gstate);
  if (visual->kind != DKVisualKind::Group) return;
  auto* group = static_cast<DKGroup*>(visual);
  if (group->type == DKGroup::Type::Form && reach != All) {
    if (reach == SameStream || group->transparency) return;
    group->changed = true;
  }
  for (DKVisual* each = group->clipTexts; each; each = each->next) each->gstate = Get(each->gstate);
  for (DKVisual* each = group->first; each; each = each->next) Apply(each, reach);
}

static DKDict* copyOf(const DKDict* dict, DKDoc* doc, VNKChain& pool) {
  DKDict* copy = dkDictCreate(doc, pool);
  if (dict) {
    for (const DKDictEntry& entry : *dict) dkDictPut(copy, entry.key, entry.value);
  }
  return copy;
}

void dkGStatePutExt(DKPage* page, DKGState& state, DKName key, const DKObj& value) {
  DKDict* ext = copyOf(state.ext, page->doc, dkPageGetContent(page)->pool);
  dkDictPut(ext, key, value);
  state.ext = ext;
}

// The new pattern goes into the file, so it lies in the document's pool.
static bool movePattern(DKDoc* doc, DKColour& colour, const DKMatrix& matrix) {
  if (!colour.isPattern()) return false;
  const DKObj old = dkDocResolve(doc, colour.pattern);
  if (!old.asDict()) return false;
  double m[6] = {1, 0, 0, 1, 0, 0};
  dkArrayGetReals(dkDictGetArray(old.asDict(), DKN.Matrix), m, 6);
  const DKMatrix moved = dkMatrixConcat({m[0], m[1], m[2], m[3], m[4], m[5]}, matrix);
  DKArray* numbers = dkArrayCreate(doc, doc->pool, 6);
  for (const double each : {moved.a, moved.b, moved.c, moved.d, moved.e, moved.f}) dkArrayAppend(numbers, DKObj(each));
  DKDict* dict = copyOf(old.asDict(), doc, doc->pool);
  dkDictPut(dict, DKN.Matrix, DKObj(numbers));
  if (const DKStream* stream = old.asStream()) {
    DKStream* copy = doc->pool.New<DKStream>(*stream);
    copy->dict = dict;
    colour.pattern = DKObj::Ref(dkDocAddObj(doc, DKObj(copy)));
  } else {
    colour.pattern = DKObj(dict);
  }
  return true;
}

bool dkGStateMovePatterns(DKPage* page, DKGState& state, const DKMatrix& matrix) {
  const bool fill = movePattern(page->doc, state.fill, matrix);
  return movePattern(page->doc, state.stroke, matrix) || fill;
}
