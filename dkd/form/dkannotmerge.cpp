/*
 * Turns what annotations show into forms that the page draws as a part of its own content.
 * dkPageMergeAnnots gathers the forms in the order of the page's list, then puts the old page
 * content in front of them as one more form. dkDocFlattenForm does this for the widgets of each
 * page and then takes them out of the form and off the page. Drawing has to come first, since it
 * finds the annotations through that list.
 */
#include "dkd/form/dkannotmerge.h"

#include <algorithm>

#include "dkd/content/dkpagesheet.h"
#include "dkd/document/dksettings.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkannotstore.h"
#include "dkd/form/dkfield.h"
#include "dkd/form/dkfieldadd.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"

namespace {

// Looks of the file are used as they are, unless they lack what a reader needs to draw them as a part of the page, or
// the page has to know more of them.
DKRef formOf(const DKPage* page, const DKAnnotDrawing& drawing) {
  const DKDict* look = drawing.form->dict;
  const bool whole = dkDictGet(look, DKN.Subtype).isName(DKN.Form) && dkDictGetDict(look, DKN.Resources);
  if (look->ref && whole && drawing.layer.isNull() && !drawing.multiplies) return look->ref;
  // What is added below goes into a copy, so a stored look that other annotations may share stays
  // as it was.
  const DKRef ref = dkDocAddLook(page->doc, drawing.form);
  DKDict* dict = dkDocGetObj(page->doc, ref).asDict();
  if (!dict) return 0;
  dkDictPut(dict, DKN.Subtype, DKObj(DKN.Form));
  if (!dkDictGetDict(dict, DKN.Resources)) dkDictPut(dict, DKN.Resources, DKObj(page->resources));
  if (const DKDict* layer = drawing.layer.asDict())
    dkDictPut(dict, DKN.OC, layer->ref ? DKObj::Ref(layer->ref) : drawing.layer);
  if (drawing.multiplies) dkDictPut(dkDictMakeDict(dict, DKN.Group), DKN.S, DKObj(DKN.Transparency));
  return ref;
}

}  // namespace

int dkPageMergeAnnots(DKPage* page, const DKAnnotView& view, const std::vector<const DKDict*>* only) {
  std::vector<DKPlacedForm> forms;
  const DKArray* annots = dkDictGetArray(page->dict, DKN.Annots);
  for (std::uint32_t i = 0; i < dkArrayGetCount(annots); ++i) {
    const DKDict* annot = dkArrayGet(annots, i).asDict();
    if (only && std::ranges::find(*only, annot) == only->end()) continue;
    const DKAnnotDrawing drawing = dkPageGetDrawing(page, annot, view);
    if (!drawing.form) continue;
    const DKRef form = formOf(page, drawing);
    if (!form) return vnkErrorOr(VNK_INVALID_DATA);
    forms.push_back({form, drawing.matrix, drawing.multiplies});
  }
  if (forms.empty()) return 0;
  DKRef below = 0;
  // The looks all have their forms by now, so one that fails returns before the page's content is
  // replaced.
  if (const int error = dkPageGetAsForm(page, below)) return error;
  forms.insert(forms.begin(), {below, {}});
  dkPageSetForms(page, forms);
  return 0;
}

static int flatten(DKPage* page) {
  std::vector<const DKDict*> widgets, drawn;
  for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
    const DKDict* annot = dkPageGetAnnot(page, i);
    if (!annot || dkDictGetName(annot, DKN.Subtype) != DKN.Widget) continue;
    widgets.push_back(annot);
    // A button without the print flag gets into `widgets` only and so goes without being drawn;
    // other kinds get into both lists whatever their flags.
    if (dkAcroFormGetKind(annot) != DKFieldKind::Button || dkDictGetInt(annot, DKN.F) & DK_ANNOT_PRINT)
      drawn.push_back(annot);
  }
  if (const int error = drawn.empty() ? 0 : dkPageMergeAnnots(page, {}, &drawn)) return error;
  dkFormRemoveWidgets(page->doc, {widgets.begin(), widgets.end()});
  // The place is looked up anew each time, as deleting shifts the rest: of widgets at 0 and 1, the
  // second is at 0 once the first is gone.
  for (const DKDict* each : widgets)
    if (const int error = dkPageDeleteAnnot(page, dkPageFindAnnot(page, each))) return error;
  return 0;
}

int dkDocFlattenForm(DKDoc* doc, VNKProgress* progress) {
  const DKSettingsScope before;
  dkSettings().showFields = true;
  const auto each = [](DKPage* page, int) { return flatten(page); };
  if (const int error = dkDocForEachPage(doc, dkDocGetAllPages(doc), progress, each)) return error;
  // An error on a page returns before this, so the entry goes only after the last page is done.
  dkDictRemove(doc->catalog, DKN.AcroForm);
  dkDocSetModified(doc);
  return 0;
}
