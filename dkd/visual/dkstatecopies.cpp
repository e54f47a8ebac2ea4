#include "dkd/visual/dkstatecopies.h"

#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dkdictmatrix.h"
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

void dkGStatePutExt(DKPage* page, DKGState& state, DKName key, const DKObj& value) {
  DKDict* ext = dkDictCopy(page->doc, dkPageGetContent(page)->pool, state.ext);
  dkDictPut(ext, key, value);
  state.ext = ext;
}

// The new pattern goes into the file, so it lies in the document's pool.
static bool movePattern(DKDoc* doc, DKColour& colour, const DKMatrix& matrix) {
  if (!colour.isPattern()) return false;
  const DKObj old = dkDocResolve(doc, colour.pattern);
  if (!old.asDict()) return false;
  DKDict* dict = dkDictCopy(doc, doc->pool, old.asDict());
  dkDictPutMatrix(dict, DKN.Matrix, dkMatrixConcat(dkDictGetMatrix(dict, DKN.Matrix), matrix));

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
