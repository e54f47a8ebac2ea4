/*
 * Brings the objects of one page onto another. The source's program is interpreted again with
 * resources copied into the target document, so the new objects depend on that document and not on
 * the source. They are cleaned of page marks, appended on top, given fonts and then transformed.
 * Placing a whole page builds on this: it pastes, removes what lies outside the visible part,
 * clips if needed and groups the rest.
 */
#include "dkd/visual/dkpagepaste.h"

#include "dkd/content/dkresources.h"
#include "dkd/document/dkcopy.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkfields.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagetidy.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

// Marks tell about the page that the objects came from, its layers included. Only fields come along.
void dropMarks(DKGroup* group, DKDoc* from, DKDoc* to) {
  for (DKVisual* each = group->first; each; each = each->next) {
    each->layer = nullptr;
    each->locked = false;
    if (each->kind == DKVisualKind::Mark) dkVisRemove(each);
    if (auto* text = each->kind == DKVisualKind::Text ? static_cast<DKText*>(each) : nullptr; text && from != to) {
      // Between two documents the field has to be imported; within one document the existing one
      // still applies.
      text->field = dkDocImportField(to, from, text->field);
      text->attribs = nullptr;
    }
    if (each->kind != DKVisualKind::Group) continue;
    auto* inner = static_cast<DKGroup*>(each);
    // A form loses its own layer and lock, but its inside is left alone.
    if (inner->type != DKGroup::Type::Form) dropMarks(inner, from, to);
  }
}

void collect(DKVisual* visual, std::vector<DKVisual*>& objects) {
  // A selectable group is taken as a whole and not searched further, so no object is listed along
  // with its own group.
  if (dkVisIsSelectable(visual)) return objects.push_back(visual);
  if (visual->kind != DKVisualKind::Group) return;
  for (DKVisual* each = static_cast<DKGroup*>(visual)->first; each; each = each->next) collect(each, objects);
}

}  // namespace

int dkPagePasteObjects(DKPage* page, DKPage* source, const DKMatrix& matrix, std::vector<DKVisual*>& pasted) {
  // Checked before anything is copied or linked, so a refusal leaves the page as it was.
  if (const int error = dkPageCheckEditable(page)) return error;
  DKDoc* doc = page->doc;
  std::string program;
  if (!dkPageGetProgram(source, program)) return vnkErrorSet(VNK_PARSING, "The copied objects cannot be read");
  const DKObj resources = dkDocResolve(doc, dkObjCopyToDoc(doc, source->doc, DKObj(source->resources)));
  dkResDictDetach(doc, resources.asDict());
  DKStream* stream = dkStreamCreate(doc, doc->pool, nullptr, program, false);
  auto content = dkContentFromStream(doc, stream, resources.asDict(), {});
  if (!content->complete) return vnkErrorSet(VNK_PARSING, "The copied objects cannot be read");

  dkContentTidy(*content);
  dropMarks(content->root, source->doc, doc);
  DKPageContent* target = dkPageGetContent(page);
  // Remembered because the objects move to the end of the target's list: from here on, following
  // next visits exactly the pasted ones.
  DKVisual* const first = content->root->first;
  for (DKVisual* each = first; each;) {
    // Appending relinks the object, so its successor is read first.
    DKVisual* next = each->next;
    dkGroupAppend(target->root, each);
    collect(each, pasted);
    each = next;
  }
  // The objects lie in the pool of this record; it has to live as long as the page's content does.
  target->joined.push_back(std::move(content));
  dkPageSetChanged(page);
  if (first) {
    dkPageRebindFonts(page, first);
    dkDocAddVisualFonts(page, first);
  }
  int error = 0;
  for (DKVisual* each = dkMatrixIsIdentity(matrix) ? nullptr : first; each && !error; each = each->next)
    error = dkVisualTransform(page, each, matrix);
  return error;
}

int dkPagePlacePage(DKPage* page, DKPage* source, const DKMatrix& matrix, DKGroup*& group) {
  group = nullptr;
  DKGroup* const root = dkPageGetContent(page)->root;
  // The last object before pasting marks where the new ones begin. The list of pasted objects
  // cannot tell, as it may hold members of groups.
  DKVisual* const below = root->last;
  std::vector<DKVisual*> pasted;
  if (const int error = dkPagePasteObjects(page, source, matrix, pasted)) return error;
  const Rect box = dkRectTransform(dkPageVisibleBounds(source), matrix);
  bool any = false, whole = true;
  for (DKVisual* each : pasted) {
    if (dkVisHitRect(each, box)) {
      any = true;
      // Stays true only if all remaining objects lie entirely inside the box; then no clip is
      // needed.
      whole &= dkVisIsInRect(each, box);
    } else if (const int error = dkPageRemoveVisObject(page, each)) {
      return error;
    }
  }
  // Found only now, since the first pasted object may just have been removed. On a page that was
  // empty the new ones start at the root.
  DKVisual* const first = below ? below->next : root->first;
  if (!any || !first) return 0;
  DKGroup* clip = nullptr;
  if (whole) return dkGroupCreate(page, first, root->last, group);
  // The clip encloses all the new objects and is then the single member of the user's group.
  if (const int error = dkVisClipToRect(page, first, root->last, box, clip)) return error;
  return dkGroupCreate(page, clip, clip, group);
}

DKMatrix dkPageGetMatrixTo(const DKPage* page, const DKPage* other) {
  DKMatrix back;
  if (page->rotation == other->rotation || !calcInverseMatrix(back, dkPageGetMatrix(other))) return {};
  // Heights are as shown. From a page 600 high to one 800 high the shift is 200, so a point at 550
  // goes to 750 and stays 50 below the upper edge.
  const double higher = dkPageGetShownHeight(other) - dkPageGetShownHeight(page);
  return dkMatrixConcat(dkMatrixConcat(dkPageGetMatrix(page), dkMatrixTranslation(0, higher)), back);
}
