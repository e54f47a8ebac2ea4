/*
 * Swaps the states that visuals point to for changed copies, remembered by the original's pointer,
 * while the setters below keep a state's fields and its dictionary in step.
 */
#include "dkd/visual/dkstatecopies.h"

#include "dkd/document/dkpage.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"

const DKGState* DKStateCopies::Get(const DKGState* state) {
  const auto [place, fresh] = copies_.try_emplace(state, nullptr);
  if (fresh) {
    DKGState copy = *state;
    // When the change returns false, the original pointer is remembered and the copy is dropped,
    // so nothing is taken from the pool.
    place->second = change_(copy) ? dkPageGetContent(page_)->pool.New<DKGState>(copy) : state;
  }
  return place->second;
}

void DKStateCopies::Apply(DKVisual* visual, Reach reach) {
  if (visual->gstate) visual->gstate = Get(visual->gstate);
  if (visual->kind != DKVisualKind::Group) return;
  auto* group = static_cast<DKGroup*>(visual);
  if (group->type == DKGroup::Type::Form && reach != All) {
    // The form's own state has been replaced by now; only what is inside it stays.
    if (group->transparency || group->damaged) return;
    group->changed = true;
  }
  for (DKVisual* each = group->clipTexts; each; each = each->next) each->gstate = Get(each->gstate);
  for (DKVisual* each = group->first; each; each = each->next) Apply(each, reach);
}

// A copied state still points to the original's dictionary, so the entry goes into a copy of that
// too.
void dkGStatePutExt(DKPage* page, DKGState& state, DKName key, const DKObj& value) {
  DKDict* ext = dkDictCopy(page->doc, dkPageGetContent(page)->pool, state.ext);
  dkDictPut(ext, key, value);
  state.ext = ext;
}

void dkGStateSetOpacity(DKPage* page, DKGState& state, double opacity) {
  state.fillAlpha = state.strokeAlpha = opacity;
  dkGStatePutExt(page, state, DKN.ca, DKObj(opacity));
  dkGStatePutExt(page, state, DKN.CA, DKObj(opacity));
}

// With fill 0.5 and stroke 1, both alphas and CA end at 0.5.
void dkGStateStrokeAsFilled(DKPage* page, DKGState& state) {
  if (state.strokeAlpha == state.fillAlpha) return;
  state.strokeAlpha = state.fillAlpha;
  dkGStatePutExt(page, state, DKN.CA, DKObj(state.strokeAlpha));
}
