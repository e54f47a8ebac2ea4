/*
 * Takes marked lines off a page and lets what stands below come up. `vnkPageCloseUp` has a
 * `VNKClosingPlan` work out what goes and how far the rest moves before anything is changed;
 * letters, labels, drawn things and annotations then follow that one plan in turn.
 * `vnkPageEmptyText` is the first of these steps and can be called alone, where nothing is to
 * move.
 */
#include "corvan2/doc/replace/closeup.h"

#include <algorithm>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "corvan2/doc/replace/closingplan.h"
#include "corvan2/doc/replace/markedplaces.h"
#include "corvan2/doc/replace/partletters.h"
#include "corvan2/flow/rows/rowlook.h"
#include "corvan2/flow/rows/stripes.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkplaces.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

int closeAnnots(DKPage* page, const VNKClosingPlan& plan) {
  // Counts down, as deleting an annotation changes the indexes of those behind it. Links in the
  // place go; other annotations there stay where they are.
  for (int i = dkPageGetAnnotCount(page); i-- > 0;) {
    DKDict* annot = dkPageGetAnnot(page, i);
    Rect box;
    if (!annot || !dkAnnotGetRect(annot, box)) continue;
    if (rectHasPoint(plan.place(), rectCentre(box))) {
      if (dkDictGetName(annot, DKN.Subtype) != DKN.Link) continue;
      if (const int error = dkPageDeleteAnnot(page, i)) return error;
    } else if (const double shift = plan.GetShift(box); shift > 0) {
      dkAnnotMove(annot, dkMatrixTranslation(0, shift));
    }
  }
  return 0;
}

int deleteLabels(DKPage* page, const VNKClosingPlan& plan) {
  // Removal waits until the walk is over, because the walk steps on from the object it is at.
  std::vector<DKVisual*> gone;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind == DKVisualKind::Text && plan.HasLabel(each->bbox)) gone.push_back(each);
  }
  for (DKVisual* each : gone)
    if (const int error = dkPageRemoveVisObject(page, each)) return error;
  return 0;
}

int closeDrawn(DKPage* page, const VNKClosingPlan& plan) {
  std::map<double, std::vector<DKVisual*>> moved;  // by how far
  std::vector<std::pair<DKPathObject*, double>> shorter;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    const bool form = each->kind == DKVisualKind::Group && dkVisIsForm(each);
    // Members of a plain group are visited by themselves, so moving the group too would shift them
    // twice. A form moves whole instead, and what is inside it is passed over.
    if ((each->kind == DKVisualKind::Group && !form) || each->kind == DKVisualKind::Mark || dkVisGetFormGroup(each) ||
        std::ranges::find(plan.gone(), each) != plan.gone().end())
      continue;
    Rect box;
    // An end of 0 is an answer, too: the thing stays as it is, and isn't asked for a shift, as
    // with backdrops. Above 0, a path keeps its top and just its lower edge comes up.
    if (const std::optional<double> end = plan.GetShiftOfEnd(each)) {
      if (*end > 0 && each->kind == DKVisualKind::Path) shorter.emplace_back(static_cast<DKPathObject*>(each), *end);
    } else if (const double shift = plan.GetShift(vnkGetSeenBox(page, each, box) ? box : each->bbox); shift > 0) {
      moved[shift].push_back(each);
    }
  }
  for (const auto& [path, shift] : shorter) vnkGroundMoveEdges(page, path, 0, shift);
  for (const auto& [shift, visuals] : moved)
    if (const int error = dkVisListTransform(page, visuals, dkMatrixTranslation(0, shift))) return error;
  for (DKVisual* each : plan.gone())
    if (const int error = dkPageRemoveVisObject(page, each)) return error;
  return 0;
}

}  // namespace

int vnkPageEmptyText(DKPage* page, const DKPageText& text, const DKTextRange& range) {
  for (DKVisual* each : vnkPagePartLetters(page, VNKMarkedPlaces(text, range)))
    if (const int error = dkPageRemoveVisObject(page, each)) return error;
  return 0;
}

int vnkPageCloseUp(DKPage* page, const DKPageText& text, const DKTextRange& range) {
  VNKClosingPlan plan(page, text, range);
  if (!plan.Find()) return vnkErrorSet(VNK_NOT_IN_SCOPE, "This text cannot be changed");
  if (const int error = vnkPageEmptyText(page, text, range)) return error;
  if (const int error = deleteLabels(page, plan)) return error;
  if (const int error = closeDrawn(page, plan)) return error;
  if (const int error = closeAnnots(page, plan)) return error;
  return vnkPageMendStripes(page, {rectCentre(plan.place()).x, plan.place().top + 1});
}
