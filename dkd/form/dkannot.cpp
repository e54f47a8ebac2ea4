/*
 * Decides which annotations of a page are to be seen, and where and how each is drawn. An
 * annotation first passes isShown; lookOf then picks its stored appearance or has one built, and a
 * matrix fits that into its place. Drawing and finding the annotation under a point both go
 * through these steps and share keepLook, so what is hit agrees with what is drawn. The view that
 * is passed along holds what differs between screen, print and a field in use.
 */
#include "dkd/form/dkannot.h"

#include "dkd/document/dksettings.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkannotlook.h"
#include "dkd/form/dkfield.h"
#include "dkd/object/dkdictmatrix.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkvisual.h"

static DKStream* streamOf(const DKDict* annot, DKName key) {
  const DKObj normal = dkDictGet(dkDictGetDict(annot, DKN.AP), key);
  if (normal.asStream()) return normal.stream;
  if (normal.type != DKType::Dict) return nullptr;
  // One appearance for each state; a box without a state is off.
  DKName state = dkDictGetName(annot, DKN.AS);
  // Boxes without a state of their own go by their value, and then by that of the field they
  // belong to.
  if (!state) state = dkDictGet(annot, DKN.V).asName();
  if (!state) state = dkDictGet(dkDictGetDict(annot, DKN.Parent), DKN.V).asName();
  return dkDictGet(normal.dict, state ? state : dkNameCreate("Off")).asStream();
}

DKStream* dkAnnotGetAppearance(const DKDict* annot, bool pressed) {
  // Without a look for the pressed state, the normal one stays.
  DKStream* down = pressed ? streamOf(annot, DKN.D) : nullptr;
  return down ? down : streamOf(annot, DKN.N);
}

bool dkAnnotHasPressedLook(const DKDict* annot) {
  return dkDictGetDict(annot, DKN.AP) ? streamOf(annot, DKN.D) != nullptr
                                      : dkDictGetName(annot, DKN.Subtype) == DKN.Text;
}

// What keeps an annotation upright and at its size. Its upper left corner stays.
static DKMatrix keepLook(const DKPage* page, const DKDict* annot, const Rect& place, double zoom) {
  const std::int64_t flags = dkDictGetInt(annot, DKN.F);
  const Point corner{place.left, place.top};
  DKMatrix matrix;
  // Shrinks by the zoom around the corner. At zoom 2 with the corner at x = 100, a point at 140
  // moves to 120, and the page then shows it 40 from the corner again.
  if ((flags & DK_ANNOT_NO_ZOOM) && zoom > 0)
    matrix = {1 / zoom, 0, 0, 1 / zoom, corner.x * (1 - 1 / zoom), corner.y * (1 - 1 / zoom)};
  // The page counts its rotation in quarter turns. Both steps leave the corner where it is, so
  // their order makes no difference.
  if ((flags & DK_ANNOT_NO_ROTATE) && page->rotation != 0)
    matrix = dkMatrixConcat(matrix, dkMatrixRotateAbout(degToRad(90.0 * page->rotation), corner));
  return matrix;
}

// Maps the box of an appearance, as its own Matrix leaves it, onto the place on the page. That
// Matrix is only used for measuring and is not part of the result. A box from 0 to 50 in a place
// from 100 to 200 gives a scale of 2 and a shift of 100. False without a box, with `matrix`
// unchanged.
bool dkLookFit(const DKStream* appearance, const Rect& place, DKMatrix& matrix) {
  Rect box;
  if (!dkArrayToRect(dkDictGetArray(appearance->dict, DKN.BBox), box)) return false;
  const Rect shown = dkRectTransform(box, dkDictGetMatrix(appearance->dict, DKN.Matrix));
  // A flat box keeps its scale, as there is nothing to divide by.
  const double sx = shown.width() > 0 ? place.width() / shown.width() : 1;
  const double sy = shown.height() > 0 ? place.height() / shown.height() : 1;
  matrix = {sx, 0, 0, sy, place.left - shown.left * sx, place.bottom - shown.bottom * sy};
  return true;
}

DKMatrix dkAnnotGetMatrix(const DKPage* page, const DKDict* annot, const Rect& place, const DKStream* appearance,
                          double zoom) {
  DKMatrix fit;
  if (!dkLookFit(appearance, place, fit)) return {};
  return dkMatrixConcat(fit, keepLook(page, annot, place, zoom));
}

// Programs that fill in a form may leave it to the reader to draw the texts: their appearances are empty or show old
// values then.
static bool isLeftToReader(DKDoc* doc, const DKDict* annot) {
  static const DKName kNeedAppearances = dkNameCreate("NeedAppearances");
  if (!dkDictGet(annot, DKN.Subtype).isName(DKN.Widget)) return false;
  if (!dkDictGet(dkDictGetDict(doc->catalog, DKN.AcroForm), kNeedAppearances).asBool()) return false;
  const DKName type = dkFieldGetType(annot);
  // Only text and choice fields show their value as text; buttons keep the looks they have.
  return type == DKN.Tx || type == DKN.Ch;
}

bool dkAnnotIsDrawnByReader(DKDoc* doc, const DKDict* annot) {
  const DKDict* looks = dkDictGetDict(annot, DKN.AP);
  return !looks || !looks->count || isLeftToReader(doc, annot) || dkFieldIsBoxWithoutLooks(annot);
}

static DKAnnotLook lookOf(const DKPage* page, const DKDict* annot, const DKAnnotView& view) {
  const bool pressed = annot == view.pressed;
  // Comes first, because a stored appearance knows nothing of how far the field is scrolled.
  if (annot == view.scrolled) return dkAnnotBuildLook(page, annot, pressed, &view.scroll);
  if (dkAnnotIsDrawnByReader(page->doc, annot)) return dkAnnotBuildLook(page, annot, pressed);
  DKAnnotLook look{dkAnnotGetAppearance(annot, pressed), {}};
  // Without a place nothing can be drawn, and callers take an empty form as a sign of that.
  if (!dkArrayToRect(dkDictGetArray(annot, DKN.Rect), look.place)) look.form = nullptr;
  return look;
}

bool dkAnnotIsAnswer(const DKDict* annot) {
  // An annotation with IRT but grouped with the other one is no answer, and is shown on its own.
  // Without RT it counts as an answer.
  static const DKName kRT = dkNameCreate("RT"), kGroup = dkNameCreate("Group");
  return dkDictGetName(annot, DKN.Subtype) == DKN.Text && dkDictGetDict(annot, DKN.IRT) &&
         dkDictGetName(annot, kRT) != kGroup;
}

static bool isShown(const DKDict* annot, const DKAnnotView& view = {}) {
  const DKName subtype = dkDictGetName(annot, DKN.Subtype);
  const std::int64_t flags = dkDictGetInt(annot, DKN.F);
  // Each output has its own flag: an annotation with NO_VIEW and PRINT is missing on the screen
  // but gets printed, while HIDDEN holds for both.
  const bool wanted = view.print ? (flags & DK_ANNOT_PRINT) != 0 : !(flags & DK_ANNOT_NO_VIEW);
  if (!annot || subtype == DKN.Popup || (flags & DK_ANNOT_HIDDEN) || !wanted || dkAnnotIsAnswer(annot)) return false;
  return subtype == DKN.Widget ? dkSettings().showFields : view.comments;
}

// A marker pen darkens the text under it, whatever the appearance says.
static void multiply(DKPageContent& appearance) {
  if (!appearance.root->first || appearance.root->first->kind != DKVisualKind::Group) return;
  auto* form = static_cast<DKGroup*>(appearance.root->first);
  // The change goes into a copy, so that others with the same state are not darkened too. The copy
  // lives in the pool of the content, as long as that does.
  auto* state = appearance.pool.New<DKGState>(*form->gstate);
  state->blend = DKBlend::Multiply;
  form->gstate = state;
  form->transparency = true;
}

DKAnnotDrawing dkPageGetDrawing(const DKPage* page, const DKDict* annot, const DKAnnotView& view) {
  if (!isShown(annot, view)) return {};
  const DKAnnotLook look = lookOf(page, annot, view);
  if (!look.form) return {};
  return {look.form, dkAnnotGetMatrix(page, annot, look.place, look.form, view.zoom), dkDictGet(annot, DKN.OC),
          !view.asWritten && dkDictGet(annot, DKN.Subtype).isName(dkNameCreate("Highlight"))};
}

std::unique_ptr<DKPageContent> dkPageGetAppearance(DKPage* page, const DKDict* annot, const DKAnnotView& view) {
  const DKAnnotDrawing drawing = dkPageGetDrawing(page, annot, view);
  if (!drawing.form) return nullptr;
  auto appearance = dkContentFromForm(page->doc, drawing.form, page->resources, drawing.matrix, drawing.layer);
  if (drawing.multiplies) multiply(*appearance);
  return appearance;
}

std::vector<std::unique_ptr<DKPageContent>> dkPageGetAppearances(DKPage* page, const DKAnnotView& view) {
  std::vector<std::unique_ptr<DKPageContent>> appearances;
  const DKArray* stored = dkDictGetArray(page->dict, DKN.Annots);
  std::vector<const DKDict*> annots;
  for (std::uint32_t i = 0; i < dkArrayGetCount(stored); ++i) annots.push_back(dkArrayGet(stored, i).asDict());
  const auto isComment = [](const DKDict* annot) { return !dkDictGet(annot, DKN.Subtype).isName(DKN.Widget); };
  // Later appearances lie over earlier ones, so fields end up on top. Within both groups the order
  // of the page stays.
  if (view.fieldsLast) std::ranges::stable_partition(annots, isComment);
  std::set<const DKDict*> seen;  // a small file can name one thousands of times
  for (const DKDict* annot : annots) {
    // The check for null has to come first, as the reference is read at the end. Of an annotation
    // that is listed twice, the first place counts.
    if (!annot || !seen.insert(annot).second || (view.without && view.without->contains(annot->ref))) continue;
    auto appearance = dkPageGetAppearance(page, annot, view);
    if (!appearance) continue;
    // Only the letters are hidden, and frame and background stay. What was hidden before remains
    // so.
    if (view.wordless && view.wordless->contains(annot))
      for (DKVisual* each = appearance->root->first; each; each = dkVisGetNextInTree(each, appearance->root))
        each->hidden = each->hidden || each->kind == DKVisualKind::Text;
    appearances.push_back(std::move(appearance));
  }
  return appearances;
}

bool dkAnnotGetSeenRect(const DKPage* page, const DKDict* annot, Rect& rect, double zoom) {
  if (!isShown(annot)) return false;
  // The place comes from the look and not straight from the annotation, since a look that is built
  // brings its own. `rect` is set only when there is something to see.
  const DKAnnotLook look = lookOf(page, annot, {});
  if (look.form) rect = dkRectTransform(look.place, keepLook(page, annot, look.place, zoom));
  return look.form != nullptr;
}

bool dkAnnotIsAt(const DKPage* page, const DKDict* annot, Point point, double zoom) {
  Rect rect;
  return dkAnnotGetSeenRect(page, annot, rect, zoom) && rectHasPoint(rect, point);
}
