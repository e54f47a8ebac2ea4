// Each setting of a colour has values of its own, so a colour with the same record as that of the form around it came
// from outside. All that is painted with one setting goes on to share one.
#include "dkd/visual/dkpatterns.h"

#include <unordered_map>

#include "dkd/content/dkmovedcopy.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dkdictmatrix.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkstatecopies.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisquery.h"

namespace {

constexpr DKColour DKGState::*kColours[] = {&DKGState::fill, &DKGState::stroke};

// Goes outward through the forms as long as the colour has the same record as the form around it,
// and gives the space of the form whose content set it, or of the page. An object in form B within
// form A that has B's colour, but not A's, was coloured in the content of A, so its pattern lies
// in A's space.
const DKColour& findPattern(const DKGroup* form, const DKColour& own, DKColour DKGState::*which, DKMatrix& space) {
  const DKColour* colour = &own;
  for (; form; form = dkVisGetFormGroup(form)) {
    const DKColour& outer = form->gstate->*which;
    if (colour->values != outer.values) break;
    colour = &outer;
  }
  space = form ? dkGroupGetPatternSpace(form) : DKMatrix();
  return *colour;
}

// Calls `visit` for an object and all that the same content draws; what is in forms is not.
template <class Visit>
void forEachInContent(DKVisual* visual, const Visit& visit) {
  visit(visual);
  if (visual->kind != DKVisualKind::Group) return;
  auto* group = static_cast<DKGroup*>(visual);
  // A form itself is visited, since its state hands colours to its content, but that content isn't
  // entered here.
  if (group->type == DKGroup::Type::Form) return;
  for (DKVisual* each = group->clipTexts; each; each = each->next) visit(each);
  for (DKVisual* each = group->first; each; each = each->next) forEachInContent(each, visit);
}

using Choice = std::function<DKObj(const DKObj& pattern, const DKMatrix& space)>;

class PatternChange {
 public:
  PatternChange(DKPage* page, const DKGroup* from, const Choice& choose)
      : page_(page), from_(from), choose_(choose), states_(page, [this](DKGState& state) {
          bool any = false;
          // Not a short-circuit `||`, which would skip the stroke once the fill has changed.
          for (const auto which : kColours) any |= replace(state.*which, which);
          return any;
        }) {}

  void Apply(DKVisual* visual) { change(visual, states_); }

 private:
  void change(DKVisual* visual, DKStateCopies& states) {
    forEachInContent(visual, [&](DKVisual* each) {
      // Kept because follow has to compare with the old colours after the state was exchanged.
      const DKGState* before = each->gstate;
      if (!before) return;
      each->gstate = states.Get(before);
      if (each->gstate != before && dkVisIsForm(each)) follow(static_cast<DKGroup*>(each), *before);
    });
  }

  // What a form paints with a colour from outside.
  void follow(DKGroup* form, const DKGState& before) {
    const DKGState& now = *form->gstate;
    // Separate from the copies outside: what counts as inherited depends on the colours this form
    // had before.
    DKStateCopies states(page_, [&](DKGState& state) {
      bool any = false;
      for (const auto which : kColours) {
        const double* old = (before.*which).values;
        // Another record means that the content set the colour itself; such a pattern lies in the
        // form's space and stays.
        if ((state.*which).values != old || (now.*which).values == old) continue;
        state.*which = now.*which;
        any = true;
      }
      return any;
    });
    for (DKVisual* each = form->first; each; each = each->next) change(each, states);
  }

  bool replace(DKColour& colour, DKColour DKGState::*which) {
    if (!colour.isPattern()) return false;
    // Chooses once for each record. The colour itself is put in first, so when the choice is null
    // it stays and counts as unchanged.
    const auto [place, fresh] = replaced_.try_emplace(colour.values, colour);
    if (fresh) {
      DKMatrix space;
      const DKColour& found = findPattern(from_, colour, which, space);
      const DKObj pattern = choose_(found.pattern, space);
      if (!pattern.isNull()) {
        place->second = dkPageCopyColour(page_, found);
        place->second.pattern = pattern;
      }
    }
    const bool other = place->second.values != colour.values;
    colour = place->second;
    return other;
  }

  DKPage* page_;
  const DKGroup* from_;  ///< the form that the objects were in
  const Choice& choose_;
  std::unordered_map<const double*, DKColour> replaced_;
  DKStateCopies states_;
};

// A copy of a pattern that lies elsewhere in its own space.
DKObj movedPattern(DKDoc* doc, const DKObj& pattern, const DKMatrix& change) {
  const DKObj old = dkDocResolve(doc, pattern);
  if (!old.asDict()) return {};
  return dkDocGetMovedCopy(doc, old, dkMatrixConcat(dkDictGetMatrix(old.asDict(), DKN.Matrix), change));
}

}  // namespace

DKMatrix dkGroupGetPatternSpace(const DKGroup* group) {
  const bool form = group && group->type == DKGroup::Type::Form;
  // A group that is no form draws in the space of the form around it; without one that is the
  // page.
  if (group && !form) group = dkVisGetFormGroup(group);
  return group ? dkMatrixConcat(dkDictGetMatrix(group->form->dict, DKN.Matrix), group->matrix) : DKMatrix();
}

// Starts from the parent, so for a form this is the space it is painted in, not that of its
// content.
DKMatrix dkVisGetPatternSpace(const DKVisual* visual) {
  return dkGroupGetPatternSpace(visual->parent);
}

const DKColour& dkVisFindPattern(const DKVisual* visual, bool stroke, DKMatrix& space) {
  const auto which = stroke ? &DKGState::stroke : &DKGState::fill;
  return findPattern(dkVisGetFormGroup(visual), visual->gstate->*which, which, space);
}

DKStream* dkPathGetPatternImage(DKDoc* doc, const DKVisual* visual) {
  const bool painted = visual->kind == DKVisualKind::Path || visual->kind == DKVisualKind::Text;
  if (!painted || !dkVisIsFilled(visual)) return nullptr;
  DKMatrix space;
  const DKStream* pattern = dkDocResolve(doc, dkVisFindPattern(visual, false, space).pattern).asStream();
  const DKDict* objects = pattern ? dkDictGetDict(dkDictGetDict(pattern->dict, DKN.Resources), DKN.XObject) : nullptr;
  for (std::uint32_t i = 0; objects && i < objects->count; ++i) {
    DKStream* stream = dkDocResolve(doc, objects->entries[i].value).asStream();
    // The first image in the pattern's resources is taken; images inside forms there aren't looked
    // for.
    if (stream && dkDictGet(stream->dict, DKN.Subtype).isName(DKN.Image)) return stream;
  }
  return nullptr;
}

void dkVisListChangePatterns(DKPage* page, const std::vector<DKVisual*>& objects, const Choice& choose) {
  if (objects.empty()) return;
  // The form of the first object stands for all, so they have to come from the same content. A
  // single change for the whole list lets them go on sharing colours.
  PatternChange change(page, dkVisGetFormGroup(objects.front()), choose);
  for (DKVisual* each : objects) change.Apply(each);
}

void dkVisListMovePatterns(DKPage* page, const std::vector<DKVisual*>& objects, const DKMatrix& matrix,
                           const DKMatrix& space) {
  DKMatrix toSpace;
  // Without an inverse nothing is changed.
  if (!calcInverseMatrix(toSpace, space)) return;
  dkVisListChangePatterns(page, objects, [&](const DKObj& pattern, const DKMatrix& before) {
    // `after` is where the pattern's space goes with the objects, and `toSpace` takes back what
    // `space` will add. With `before` the identity, a move by 10 and a `space` that doubles, the
    // pattern is halved and moved by 5, which `space` brings back to full size and 10.
    const DKMatrix after = dkMatrixConcat(before, matrix);
    // Small differences count where a form's space is much larger than the page.
    return after == space ? DKObj() : movedPattern(page->doc, pattern, dkMatrixConcat(after, toSpace));
  });
}
