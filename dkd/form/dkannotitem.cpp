/*
 * Makes, changes, deletes and hit-tests comments, with the annotation dictionary as the only place
 * where their state is kept. A new comment gets its keys first, then its look, and joins the
 * page's list last, so that a failure on the way leaves no half-made entry there. Edits pass
 * through dkAnnotItemTouch, which sees to the object number and the date. Those that change what
 * is drawn end with dkAnnotItemWriteAppearance, which builds the look from the dictionary, so all
 * keys have to be put before it runs.
 */
#include "dkd/form/dkannotitem.h"

#include <algorithm>
#include <cmath>

#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotdraw.h"
#include "dkd/form/dkannotlook.h"
#include "dkd/form/dkannotstore.h"
#include "dkd/form/dkannotstyle.h"
#include "dkd/form/dkplaces.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpathgeom.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"

namespace {

const DKName kInk = dkNameCreate("Ink"), kInkList = dkNameCreate("InkList"), kLine = dkNameCreate("Line");
const DKName kCircle = dkNameCreate("Circle"), kSubj = dkNameCreate("Subj"), kOpen = dkNameCreate("Open");

// Keeps three decimals: 12.34567 is stored as 12.346.
DKObj coordinate(double value) {
  return DKObj(std::round(value * 1000) / 1000);
}

// Flattens the points to x, y, x, y, so three points give six numbers. The array comes from the
// annotation's own pool, since its dictionary goes on holding it.
DKArray* pointArray(const DKDict* annot, const std::vector<Point>& points) {
  DKArray* array = dkArrayCreate(annot->doc, *annot->pool, static_cast<std::uint32_t>(points.size() * 2));
  for (const Point& point : points) {
    dkArrayAppend(array, coordinate(point.x));
    dkArrayAppend(array, coordinate(point.y));
  }
  return array;
}

// Corners of marked text as most programs expect them: the upper edge from its beginning, then the lower one.
void putQuads(DKDict* annot, const std::vector<Quad>& quads) {
  std::vector<Point> points;
  // p[0] begins the lower edge and p[1] the upper one, so for upright text the order 1, 2, 0, 3
  // gives upper left, upper right, lower left, lower right.
  for (const Quad& quad : quads) points.insert(points.end(), {quad.p[1], quad.p[2], quad.p[0], quad.p[3]});
  dkDictPut(annot, DKN.QuadPoints, DKObj(pointArray(annot, points)));
}

void putStrokes(DKDict* annot, DKName subtype, const std::vector<std::vector<Point>>& strokes) {
  // Only ink is an array of arrays. Everything else has one flat list, for which strokes[0] alone
  // is read, so the caller has to make sure that there is at least one stroke.
  if (subtype != kInk)
    return dkDictPut(annot, subtype == kLine ? DKN.L : DKN.Vertices, DKObj(pointArray(annot, strokes[0])));
  DKArray* list = dkArrayCreate(annot->doc, *annot->pool, static_cast<std::uint32_t>(strokes.size()));
  for (const std::vector<Point>& stroke : strokes) dkArrayAppend(list, DKObj(pointArray(annot, stroke)));
  dkDictPut(annot, kInkList, DKObj(list));
}

// A text box is as high as it was drawn, or as its text needs.
void makeRoomForText(DKDict* annot, const Rect* page = nullptr) {
  Rect rect;
  // Without a readable rectangle nothing is changed here; dkAnnotItemWriteAppearance reports that
  // afterwards.
  if (dkAnnotGetRect(annot, rect)) dkAnnotSetRect(annot, dkAnnotGetRectForText(annot, rect, page));
}

Rect placeOf(const DKNewComment& comment) {
  // Of a note's rectangle only the upper left corner counts. With an icon 20 wide and 24 high, a
  // corner at left 100 and top 700 gives right 120 and bottom 676.
  if (comment.subtype != DKN.Text) return comment.rect;
  const DKNoteIcon& icon = dkNoteIconFind(comment.name);
  const Rect& rect = comment.rect;
  return {rect.top, rect.left, rect.top - icon.height, rect.left + icon.width};
}

// As high as another stamp and from its upper left corner on, as both are read.
Rect stampRect(const DKPage* page, std::string_view name, const Rect& other) {
  DKMatrix toPage;
  const Point size = dkStampGetSize(page->doc, name);
  // The width is worked out as the page is shown, because on a page turned by 90 degrees height
  // and width change places in page space. A stamp of 200 by 100 that replaces one shown 50 high
  // becomes 100 wide.
  Rect shown = dkRectTransform(other, dkPageGetMatrix(page));
  // A stamp without height would divide by zero, and without an inverse there is no way back to
  // page space. The old rectangle is kept then.
  if (size.y <= 0 || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return other;
  shown.right = shown.left + shown.height() * size.x / size.y;
  return dkRectTransform(shown, toPage);
}

}  // namespace

bool dkAnnotIsComment(const DKDict* annot) {
  // Null and annotations without a subtype are no comments, while subtypes that aren't named here
  // do count.
  const DKName subtype = annot ? dkDictGetName(annot, DKN.Subtype) : nullptr;
  return subtype && subtype != DKN.Popup && subtype != DKN.Link && subtype != DKN.Widget &&
         subtype->view() != "Watermark";
}

std::vector<DKDict*> dkAnnotGetAnswers(const DKPage* page, const DKDict* annot) {
  constexpr int kMost = 50;  // one behind the other
  std::vector<DKDict*> answers;
  for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
    DKDict* each = dkPageGetAnnot(page, i);
    if (!each || each == annot || !dkAnnotIsAnswer(each)) continue;
    const DKDict* to = each;
    // Climbs from the answer towards the comment, so answers to answers are found too: if C
    // answers B and B answers A, C reaches A in two steps. The limit ends the walk where damaged
    // files make IRT run in a circle; answers more than 50 steps away are left out.
    for (int step = 0; to && to != annot && step < kMost; ++step) to = dkDictGetDict(to, DKN.IRT);
    if (to == annot) answers.push_back(each);
  }
  return answers;
}

// ---- Hits

static bool isOnEllipse(Point p, const Rect& box, double reach) {
  // The point is on the line when it is within the ellipse grown by reach, but not within the one
  // shrunk by it. A circle of radius 10 with reach 2 is hit beyond 8 and up to 12 from its centre.
  // When shrinking leaves no width or height, there is no hole and the whole inside counts.
  const double rx = box.width() / 2, ry = box.height() / 2;
  const double x = p.x - box.left - rx, y = p.y - box.bottom - ry;
  const auto within = [&](double a, double b) { return a > 0 && b > 0 && std::hypot(x / a, y / b) <= 1; };
  return within(rx + reach, ry + reach) && !within(rx - reach, ry - reach);
}

bool dkAnnotItemHitTest(const DKPage* page, const DKDict* annot, Point point, double reach, double zoom) {
  static const DKName kIC = dkNameCreate("IC"), kPolygon = dkNameCreate("Polygon");
  Rect rect;
  // Far most are missed, which shall cost nothing. Notes have their own size, though.
  const DKName subtype = dkDictGetName(annot, DKN.Subtype);
  // The quick test on the next line trusts Rect, which isn't what is seen of annotations that keep
  // their size or stay upright. These, and those without AP, go on to dkAnnotGetSeenRect.
  const bool fixed = subtype == DKN.Text || dkDictGetInt(annot, DKN.F) & (DK_ANNOT_NO_ZOOM | DK_ANNOT_NO_ROTATE);
  if (!fixed && dkDictFind(annot, DKN.AP) && !(dkAnnotGetRect(annot, rect) && rectHasPointTol(rect, point, reach)))
    return false;
  if (!dkAnnotGetSeenRect(page, annot, rect, zoom) || !rectHasPointTol(rect, point, reach)) return false;
  // Marked text is hit on its pieces only, since its rectangle also spans the gaps between lines
  // and the unmarked ends.
  if (dkDictGetArray(annot, DKN.QuadPoints)) {
    const std::vector<Quad> quads = dkAnnotGetMarkedQuads(annot);
    return std::ranges::any_of(quads, [&](const Quad& quad) { return quadHasPointTol(quad, point, reach); });
  }
  // A fill makes the whole rectangle count, while an empty IC means that there is none. On a line,
  // IC colours just the endings, so the line itself is still measured.
  if (dkArrayGetCount(dkDictGetArray(annot, kIC)) && subtype != kLine) return true;
  // Lines are drawn around their middle, so half the width is added: width 4 and reach 3 hit up to
  // 5 points away.
  const double near = reach + dkAnnotGetLineWidth(annot) / 2;
  const Rect inner = dkAnnotGetInnerRect(annot, rect);
  if (subtype == kCircle) return isOnEllipse(point, inner, near);
  if (subtype == DKN.Square)
    return !rectHasPoint({inner.top - near, inner.left + near, inner.bottom + near, inner.right - near}, point);
  std::vector<std::vector<Point>> strokes = dkAnnotGetStrokes(annot);
  // Where there are no strokes to measure, anywhere in the rectangle is a hit.
  if (strokes.empty() || !rectHasPointTol(rect, strokes[0][0], near)) return true;  // its points mean something else
  // Repeating the first point closes the polygon, or its last edge could not be hit.
  if (subtype == kPolygon) strokes[0].push_back(strokes[0][0]);
  return std::ranges::any_of(strokes, [&](const std::vector<Point>& stroke) {
    return dkPolygonNearPoint({stroke, {stroke.size()}}, point, near);
  });
}

// ---- Making and deleting

// Others can only name it then.
static int makeObject(DKPage* page, DKDict* annot) {
  // A dictionary can stand in the page's list directly, without a number. It is then added to the
  // document and its entry replaced by a reference. Those that have a number, or aren't in the
  // list, need nothing and give 0.
  const int index = annot->ref ? -1 : dkPageFindAnnot(page, annot);
  if (index < 0) return 0;
  const DKRef ref = dkDocAddObj(page->doc, DKObj(annot));
  if (!ref) return vnkErrorOr(VNK_INVALID_DATA);
  dkDictGetArray(page->dict, DKN.Annots)->items[index] = DKObj::Ref(ref);
  return 0;
}

DKDict* dkAnnotItemNew(DKPage* page, const DKNewComment& comment) {
  DKDict* annot = dkAnnotCreate(page, placeOf(comment), comment.subtype, comment.popup ? &*comment.popup : nullptr);
  if (!annot) return nullptr;
  dkDictPut(annot, DKN.P, DKObj::Ref(page->ref));
  if (!comment.quads.empty()) putQuads(annot, comment.quads);
  if (!comment.strokes.empty()) putStrokes(annot, comment.subtype, comment.strokes);
  if (!comment.name.empty()) dkAnnotSetIconName(annot, comment.name);
  if (comment.subtype == DKN.FreeText) {
    dkAnnotSetTextStyle(annot, comment.colour);
    // The page counts its rotation in quarter turns: 1 becomes 90 degrees.
    if (page->rotation != 0) dkDictPut(annot, DKN.Rotate, DKObj(90 * page->rotation));  // upright as it is shown
  } else if (comment.subtype != DKN.Stamp) {
    dkAnnotSetColour(annot, comment.colour);
  }
  // In a text box C is the background, so its interior goes there and not into IC. The colour of
  // its text is in DA.
  const DKAnnotPaint inside = comment.subtype == DKN.FreeText ? DKAnnotPaint::Stroke : DKAnnotPaint::Interior;
  if (comment.interior) dkAnnotSetColour(annot, *comment.interior, inside);
  const bool lines = comment.subtype != DKN.Text && comment.subtype != DKN.Stamp && comment.quads.empty();
  if (lines) dkAnnotSetBorderStyleWidth(annot, comment.lineWidth);
  // Full opacity is the default and needs no key; values below 0 are written as 0.
  if (comment.opacity < 1) dkDictPut(annot, DKN.CA, DKObj(std::max(comment.opacity, 0.0)));
  dkDictSetText(annot, DKN.T, comment.author);
  dkDictSetText(annot, kSubj, comment.subject);
  dkDictSetText(annot, DKN.Contents, comment.contents);
  // Has to follow the style and the contents, from which the height is found.
  if (comment.subtype == DKN.FreeText) makeRoomForText(annot);
  // IRT can only hold a reference, so the answered comment gets its object number first.
  if (comment.answered && !makeObject(page, comment.answered))
    dkDictPut(annot, DKN.IRT, DKObj::Ref(comment.answered->ref));
  // These run from left to right and stop at the first error, so nothing is listed without a date
  // and a look.
  if (dkAnnotItemTouch(page, annot) || dkAnnotItemWriteAppearance(page, annot) || dkPageAddAnnot(page, annot)) {
    const VNKErrorGuard guard;
    // dkAnnotCreate has already put the window on the page, ahead of its comment, so it has to be
    // taken off again.
    dkAnnotItemDeletePopup(page, annot);
    dkXRefDeleteObj(page->doc, annot->ref);
    return nullptr;
  }
  return annot;
}

int dkAnnotItemDelete(DKPage* page, DKDict* annot) {
  static const DKName kIRT = dkNameCreate("IRT"), kRT = dkNameCreate("RT");
  const int index = dkPageFindAnnot(page, annot);
  if (index < 0) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "Cannot find a corresponding annotation in the PDF");
  for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
    DKDict* reply = dkPageGetAnnot(page, i);
    // Only direct replies are cut loose. Answers to those replies still point at them, so the rest
    // of a thread holds together. RT goes as well, as it only says how IRT is meant.
    if (!reply || reply == annot || dkDictGetDict(reply, kIRT) != annot) continue;
    dkDictRemove(reply, kIRT);
    dkDictRemove(reply, kRT);
  }
  {
    const VNKErrorGuard guard;  // windows can be missing from the list of the page
    dkAnnotItemDeletePopup(page, annot);
  }
  // Looked up again because the window may have stood before the comment: when a window at 2 is
  // gone, a comment at 5 is at 4.
  return dkPageDeleteAnnot(page, dkPageFindAnnot(page, annot));
}

// ---- Changing

int dkAnnotItemTouch(DKPage* page, DKDict* annot) {
  // The number comes first, so a failure leaves date and document as they were. Callers may use
  // plain dkDictPut afterwards, since the document is marked as modified here.
  if (const int error = makeObject(page, annot)) return error;
  dkDictPut(annot, DKN.M, DKObj(dkStringCreate(*annot->pool, pdDateNow())));
  dkDocSetModified(page->doc);
  return 0;
}

int dkAnnotItemWriteAppearance(DKPage* page, DKDict* annot) {
  const DKName subtype = dkDictGetName(annot, DKN.Subtype);
  // The old look goes before anything can fail, so an error further on leaves the comment without
  // a look, not with an outdated one.
  dkDictRemove(annot, DKN.AP);
  if (subtype == DKN.Text) return 0;
  Rect rect;
  if (!dkAnnotGetRect(annot, rect)) return vnkErrorSet(VNK_MISSING_KEY, "The comment has no place");
  // Read while Rect and the old margins still belong together. Once the look is stored, new
  // margins are noted between look.place and this rectangle, so that a square or circle keeps its
  // place on the page.
  const Rect inner = dkAnnotGetInnerRect(annot, rect);
  const DKAnnotLook look = dkAnnotBuildLook(page, annot);
  if (!look.form) return vnkErrorSet(VNK_INVALID_DATA, "There is nothing to be seen of the comment");
  if (const int error = dkAnnotStoreLook(annot, look)) return error;
  if (subtype == DKN.Square || subtype == kCircle) dkAnnotSetInnerRect(annot, look.place, inner);
  return 0;
}

void dkAnnotSetInnerRect(DKDict* annot, const Rect& rect, const Rect& inner) {
  static const DKName kRD = dkNameCreate("RD");
  DKArray* margins = dkArrayCreate(annot->doc, *annot->pool, 4);
  // In the order left, top, right, bottom, each counted inwards. An outer rectangle from 10 to 60
  // and a shape from 12 to 59 give 2 on the left and 1 on the right. A shape that sticks out gets
  // 0.
  for (const double margin :
       {inner.left - rect.left, rect.top - inner.top, rect.right - inner.right, inner.bottom - rect.bottom})
    dkArrayAppend(margins, coordinate(std::max(margin, 0.0)));
  dkDictPut(annot, kRD, DKObj(margins));
}

void dkAnnotSetTextStyle(DKDict* annot, const DKRGB& colour) {
  // Starts from the old DA and replaces the colour only. A text box without a font or a positive
  // size gets Helv and 12.
  DKTextStyle style = dkTextStyleRead(dkDictGet(annot, DKN.DA).asString());
  dkTextStyleSetColour(style, colour);
  if (style.font.empty()) style.font = "Helv";
  if (style.size <= 0) style.size = 12;
  dkDictPut(annot, DKN.DA, DKObj(dkStringCreate(*annot->pool, dkTextStyleWrite(style))));
}

int dkAnnotItemMove(DKPage* page, DKDict* annot, double dx, double dy) {
  if (const int error = dkAnnotItemTouch(page, annot)) return error;
  const DKMatrix matrix = dkMatrixTranslation(dx, dy);
  // The look isn't built anew, so one that another program drew survives the move.
  dkAnnotMove(annot, matrix);
  if (DKDict* popup = dkDictGetDict(annot, DKN.Popup)) dkAnnotMove(popup, matrix);
  return 0;
}

// In a text box it is set like the old one. What was typed without a frame grows along its lines before it is broken.
int dkAnnotItemSetContents(DKPage* page, DKDict* annot, istrview contents) {
  if (const int error = dkAnnotItemTouch(page, annot)) return error;
  const bool box = dkDictGetName(annot, DKN.Subtype) == DKN.FreeText;
  // Style and kind are judged by the text that is shown now, so both have to be asked before
  // Contents and RC change.
  const DKTextStyle style = box ? dkAnnotItemGetTextStyle(page, annot) : DKTextStyle();
  const bool free = box && dkAnnotIsTypedFreely(annot, dkAnnotItemGetShownText(page, annot), style);
  dkDictSetText(annot, DKN.Contents, contents);
  dkDictRemove(annot, DKN.RC);  // other programs would still show the old text from there
  if (!box) return 0;
  // Keeps the style that was found above, as the new look is built from the dictionary.
  dkDictPut(annot, DKN.DA, DKObj(dkStringCreate(*annot->pool, dkTextStyleWrite(style))));
  makeRoomForText(annot, free ? &page->cropBox : nullptr);
  return dkAnnotItemWriteAppearance(page, annot);
}

int dkAnnotItemSetText(DKPage* page, DKDict* annot, DKName key, istrview text) {
  if (const int error = dkAnnotItemTouch(page, annot)) return error;
  // No look is written here, so this suits keys that aren't drawn; the contents of a text box need
  // dkAnnotItemSetContents. Empty text removes the key.
  dkDictSetText(annot, key, text);
  return 0;
}

int dkAnnotItemSetIconName(DKPage* page, DKDict* annot, std::string_view name) {
  Rect rect;
  // Asked before the touch, so that a comment without a place isn't changed at all.
  if (!dkAnnotGetRect(annot, rect)) return vnkErrorSet(VNK_MISSING_KEY, "The comment has no place");
  if (const int error = dkAnnotItemTouch(page, annot)) return error;
  dkAnnotSetIconName(annot, name);
  if (dkDictGetName(annot, DKN.Subtype) == DKN.Text) {
    const DKNoteIcon& icon = dkNoteIconFind(name);
    dkAnnotSetRect(annot, {rect.top, rect.left, rect.top - icon.height, rect.left + icon.width});
  } else {
    dkAnnotSetRect(annot, stampRect(page, name, rect));
  }
  // For a note this just removes AP, so that no old icon stays behind.
  return dkAnnotItemWriteAppearance(page, annot);
}

// ---- Windows

std::optional<DKPopup> dkAnnotItemGetPopup(const DKDict* annot) {
  const DKDict* window = dkDictGetDict(annot, DKN.Popup);
  DKPopup popup;
  if (!window || !dkAnnotGetRect(window, popup.box) || rectIsEmpty(popup.box)) return {};
  popup.open = dkDictGet(window, kOpen).asBool();
  return popup;
}

int dkAnnotItemSetPopup(DKPage* page, DKDict* annot, const DKPopup& popup) {
  DKDict* window = dkDictGetDict(annot, DKN.Popup);
  // Making a window changes the comment, which needs a number for the window's Parent and gets a
  // new date. Moving or opening a window that exists leaves the date alone.
  if (!window) {
    if (const int error = dkAnnotItemTouch(page, annot)) return error;
    return dkAnnotAddPopup(page, annot, popup) ? 0 : vnkErrorOr(VNK_INVALID_DATA);
  }
  dkAnnotSetRect(window, popup.box);
  dkAnnotSetOpen(window, popup.open);
  return 0;
}
