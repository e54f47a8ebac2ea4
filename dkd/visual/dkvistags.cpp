/*
 * Ties page objects to the structure tree through marked content: a pair of marks around an object
 * carries an MCID, and the StructParents number of the form or page around it says where that MCID
 * is looked up. Finding walks back and outwards from an object to the marks still open there.
 * Tagging gets a new MCID first and then links a pair of marks around the object, in the same
 * chain of siblings that finding walks.
 */
#include "dkd/visual/dkvistags.h"

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dktag.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvislayers.h"

int dkVisGetTagNumber(const DKPage* page, const DKVisual* visual) {
  const DKGroup* form = visual->parent;
  while (form && !form->form) form = form->parent;
  const DKObj number = dkDictGet(form ? form->form->dict : page->dict, DKN.StructParents);
  return number.type == DKType::Int && number.integer <= INT32_MAX ? static_cast<int>(number.integer) : -1;
}

const DKDict* dkVisFindTag(const DKPage* page, const DKVisual* visual) {
  if (!dkDictGetDict(page->doc->catalog, DKN.StructTreeRoot)) return nullptr;
  // Marks may stand inside a clip instead of around it, so the search starts at the last object in
  // there that isn't a mark.
  while (visual->kind == DKVisualKind::Group && static_cast<const DKGroup*>(visual)->type == DKGroup::Type::Clip) {
    const DKVisual* inside = static_cast<const DKGroup*>(visual)->last;
    while (inside && inside->kind == DKVisualKind::Mark) inside = inside->prev;
    if (!inside) return nullptr;
    visual = inside;
  }
  int closed = 0;
  // Going back, an End cancels the next Begin met: with Begin, Begin, End, object, the End sets
  // `closed` to 1, the inner Begin takes it to 0, and the outer one is found open.
  for (const DKVisual* each = visual; each; each = each->prev ? each->prev : each->parent) {
    const auto* mark = each->kind == DKVisualKind::Mark ? static_cast<const DKMark*>(each) : nullptr;
    if (!mark) continue;
    if (mark->type == DKMark::End) ++closed;
    if ((mark->type != DKMark::Begin && mark->type != DKMark::BeginWithProperties) || closed-- > 0) continue;
    closed = 0;
    const DKObj id = dkDictGet(dkDocResolve(page->doc, mark->properties).asDict(), DKN.MCID);
    // An open mark without a usable MCID doesn't end the search, as one further out may have it.
    if (const int own = dkTagLeafGetMCID(id); own >= 0)
      return dkDocFindTagElem(page->doc, dkVisGetTagNumber(page, mark), own);
  }
  return nullptr;
}

void dkVisSetTag(DKPage* page, DKVisual* visual, const DKDict* element) {
  const int id = dkTagAddContent(page->doc, page->dict, element);
  // Nothing is linked yet, so the page's objects stay as they were.
  if (id < 0) return;
  DKDict* properties = dkDictCreate(page->doc, dkPageGetContent(page)->pool);
  dkDictPut(properties, DKN.MCID, DKObj(id));
  DKMark* begin = dkMarkCreate(page, DKMark::BeginWithProperties, visual->gstate, visual->layer);
  begin->tag = dkTagGetName(element);
  begin->properties = DKObj(properties);
  dkVisLinkAfter(visual->parent, visual->prev, begin);
  dkVisLinkAfter(visual->parent, visual, dkMarkCreate(page, DKMark::End, visual->gstate, visual->layer));
}
