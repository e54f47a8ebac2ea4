/*
 * Applies a matrix to what the document keeps in page coordinates. For one annotation the
 * rectangle, the lists of points, the margins and the size of typed text are worked out from their
 * old values and put back in its dictionary; the page function does this once for each annotation,
 * then moves the boxes of article parts. Destinations can stand anywhere, so they are found by a
 * walk through the whole document and changed in place. Nothing records that a move was done: a
 * second call with the same matrix moves things again.
 */
#include "dkd/form/dkplaces.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <unordered_set>

#include "dkd/document/dkdocwalk.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkannot.h"
#include "dkd/object/dkdictmatrix.h"
#include "dkd/object/dknames.h"
#include "global/vnknumbers.h"
#include "global/vnkutils.h"

namespace {

// Parents can lead in a circle in a damaged file, so the climb to them ends here.
constexpr int kDeepest = 64;

// Far below what anybody sees, also after many moves, and keeps long fractions out of the file.
DKObj coordinate(double value) {
  // Five decimals stay: 12.3456789 becomes 12.34568.
  return DKObj(std::round(value * 1e5) / 1e5);
}

DKArray* movedRect(DKDoc* doc, const Rect& rect) {
  DKArray* array = dkArrayCreate(doc, doc->pool, 4);
  for (const double edge : {rect.left, rect.bottom, rect.right, rect.top}) dkArrayAppend(array, coordinate(edge));
  return array;
}

// Points as x and y in turn. An array of such arrays, as for several strokes of a pen, stays one. Strokes can be named
// again and again by reference, so there is a limit to all of them together.
constexpr std::uint32_t kMostNumbers = 4'000'000;

// `left` is shared by the outer list and its strokes and counts down with each item read; what
// lies beyond it is left out. `inner` is true within a stroke.
DKArray* movedPoints(DKDoc* doc, const DKArray* points, const DKMatrix& matrix, std::uint32_t& left, bool inner) {
  const std::uint32_t count = std::min(points->count, left);
  left -= count;
  DKArray* moved = dkArrayCreate(doc, doc->pool, count);
  for (std::uint32_t i = 0; i < count; ++i) {
    const DKObj x = dkArrayGet(points, i), y = dkArrayGet(points, i + 1);
    // Strokes are entered one level deep. An array inside a stroke is copied as it stands, so one
    // that holds itself can't recurse without end.
    if (x.type == DKType::Array && !inner) {
      dkArrayAppend(moved, DKObj(movedPoints(doc, x.array, matrix, left, true)));
    } else if (x.isNumber() && y.isNumber()) {
      const Point point = dkPointTransform({x.asReal(), y.asReal()}, matrix);
      dkArrayAppend(moved, coordinate(point.x));
      dkArrayAppend(moved, coordinate(point.y));
      // The y was used up together with its x, so the next round must begin at the next pair.
      ++i;
    } else {
      // The raw item is taken here, so a reference stays one.
      dkArrayAppend(moved, points->items[i]);
    }
  }
  return moved;
}

DKObj movedPoints(DKDoc* doc, const DKArray* points, const DKMatrix& matrix) {
  std::uint32_t left = kMostNumbers;
  return DKObj(movedPoints(doc, points, matrix, left, false));
}

// "/Helv 12 Tf 0 g" says in which size a field draws what is typed into it; 0 fits the field by itself.
std::string scaledFontSize(std::string_view appearance, double scale) {
  // Answers the whole text with its size scaled, or an empty one if there is nothing to scale.
  // With a scale of 1.5, "/Helv 12 Tf 0 g" gets the size 18, and what stands before and behind the
  // number is kept.
  const auto isSpace = [](char c) { return c == ' ' || (c >= '\t' && c <= '\r'); };
  for (std::size_t at = appearance.find("Tf"); at != appearance.npos; at = appearance.find("Tf", at + 1)) {
    // Letters within a longer word, as in the font name "/Tf1", are no operator.
    if (at == 0 || !isSpace(appearance[at - 1])) continue;
    std::size_t end = at;
    while (end > 0 && isSpace(appearance[end - 1])) --end;
    std::size_t start = end;
    while (start > 0 && !isSpace(appearance[start - 1])) --start;
    double size = 0;
    const char* const last = appearance.data() + end;
    // The word ahead must be a number to its last letter. A size of 0 has to stay 0, and a missing
    // word leaves it 0 as well, so both are passed over.
    if (std::from_chars(appearance.data() + start, last, size).ptr != last || size == 0) continue;
    return std::string(appearance.substr(0, start)) + vnkFtoa(size * scale, 2) + std::string(appearance.substr(end));
  }
  return {};
}

// A look fills the rectangle of its annotation, which stays upright: the look itself is turned, by its matrix. Looks
// can be shared, so this one gets its own.
DKObj turnedLook(const DKObj& look, const Rect& place, const DKMatrix& matrix) {
  const DKStream* stream = look.asStream();
  DKMatrix fit;
  if (!stream || !dkLookFit(stream, place, fit)) return look;
  DKDoc* doc = stream->doc;
  // The new matrix does three things in turn: what the look's own did, the fit into the old
  // rectangle, and the move. `place` must therefore be the rectangle from before the move.
  const DKMatrix own = dkDictGetMatrix(stream->dict, DKN.Matrix);
  // The stream object and its dictionary are both copied, as the new matrix would otherwise turn
  // the look for other annotations that use it.
  auto* turned = doc->pool.New<DKStream>(*stream);
  turned->dict = dkDictCopy(doc, doc->pool, stream->dict);
  dkDictPutMatrix(turned->dict, DKN.Matrix, dkMatrixConcat(dkMatrixConcat(own, fit), matrix));
  return DKObj::Ref(dkDocAddObj(doc, DKObj(turned)));
}

void turnLooks(DKDict* annot, const Rect& place, const DKMatrix& matrix) {
  const DKDict* looks = dkDictGetDict(annot, DKN.AP);
  if (!looks) return;
  // Changes go into a copy while the loop runs over the old dictionary, so putting entries doesn't
  // disturb it.
  DKDict* turned = dkDictCopy(annot->doc, annot->doc->pool, looks);
  for (const DKDictEntry& entry : *looks) {
    const DKObj look = dkDictGet(looks, entry.key);
    if (look.type != DKType::Dict) {
      dkDictPut(turned, entry.key, turnedLook(look, place, matrix));
      continue;
    }
    // A look with several states, as check boxes have, is a dictionary of looks, and each of them
    // is turned.
    DKDict* states = dkDictCopy(annot->doc, annot->doc->pool, look.dict);
    for (const DKDictEntry& state : *look.dict)
      dkDictPut(states, state.key, turnedLook(dkDictGet(look.dict, state.key), place, matrix));
    dkDictPut(turned, entry.key, DKObj(states));
  }
  dkDictPut(annot, DKN.AP, DKObj(turned));
}

void scaleText(DKDoc* doc, DKDict* annot, double scale) {
  const DKDict* holder = annot;
  for (int depth = 0; holder && !dkDictFind(holder, DKN.DA) && depth < kDeepest; ++depth)
    holder = dkDictGetDict(holder, DKN.Parent);
  if (!holder && dkDictGet(annot, DKN.Subtype).isName(DKN.Widget)) holder = dkDictGetDict(doc->catalog, DKN.AcroForm);
  const std::string text = scaledFontSize(dkDictGet(holder, DKN.DA).asString(), scale);
  // An inherited text is written to the annotation itself. Changed at the parent, it would be
  // scaled once more for each further child.
  if (!text.empty()) dkDictPut(annot, DKN.DA, DKObj(dkStringCreate(doc->pool, text)));
}

// Destinations are arrays that begin with their page and say how it is shown. They stand in links, bookmarks, actions
// and lists of names, so all objects are looked through.
bool isDest(const DKArray* array) {
  // The items are looked at unresolved: a page has to be named by reference, as the callers
  // compare that reference and not the page.
  return array && array->count > 1 && array->items[0].type == DKType::Ref && array->items[1].type == DKType::Name;
}

class DestMover {
 public:
  // The map is kept by reference and must outlive the mover.
  explicit DestMover(const std::unordered_map<std::uint32_t, DKMatrix>& pages) : pages_(pages) {}

  void Visit(DKArray* array) const {
    if (!isDest(array) || array->count < 3) return;
    const auto page = pages_.find(dkRefNumber(array->items[0].ref));
    if (page != pages_.end()) Move(array, page->second);
  }

 private:
  // Missing and null coordinates stay what they are.
  static void Move(DKArray* dest, const DKMatrix& matrix) {
    const std::string_view fit = dest->items[1].name->view();
    // An x takes a and e of the matrix, a y takes d and f. With a scale of 0.5 and a shift of 10
    // and 20, "XYZ 100 700" becomes "XYZ 60 370".
    const auto move = [&](std::uint32_t index, bool x) {
      const DKObj old = dkArrayGet(dest, index);
      if (old.isNumber())
        dest->items[index] = coordinate(x ? old.asReal() * matrix.a + matrix.e : old.asReal() * matrix.d + matrix.f);
    };
    if (fit == "FitH" || fit == "FitBH") return move(2, false);
    if (fit == "FitV" || fit == "FitBV") return move(2, true);
    if (fit != "XYZ" && fit != "FitR") return;
    move(2, true);
    move(3, false);
    // The next number of an XYZ is its zoom, not a place, and must not be moved; FitR has its
    // right and top edges there.
    if (fit == "XYZ") return;
    move(4, true);
    move(5, false);
  }

  const std::unordered_map<std::uint32_t, DKMatrix>& pages_;
};

}  // namespace

void dkAnnotMove(DKDict* annot, const DKMatrix& matrix) {
  DKDoc* doc = annot->doc;
  static const DKName kPointLists[] = {DKN.QuadPoints,          DKN.Vertices,        DKN.L, dkNameCreate("CL"),
                                       dkNameCreate("InkList"), dkNameCreate("Path")};
  static const DKName kRD = dkNameCreate("RD");
  const DKName subtype = dkDictGetName(annot, DKN.Subtype);
  const bool isIcon = subtype == DKN.Text || subtype == DKN.Popup || dkDictGetInt(annot, DKN.F) & DK_ANNOT_NO_ZOOM;
  const bool turns = std::abs(matrix.b) + std::abs(matrix.c) > 1e-9;
  Rect box;
  if (dkArrayToRect(dkDictGetArray(annot, DKN.Rect), box)) {
    // This has to come before the new rectangle is put, for the looks are fitted into the old one.
    if (turns && !isIcon) turnLooks(annot, box, matrix);
    Rect moved = dkRectTransform(box, matrix);
    // An icon hangs from its upper left corner. One of 20 by 20 with that corner at 50, 350 after
    // the move gets 50, 330, 70, 350, whatever the scale.
    if (isIcon) moved = {moved.top, moved.left, moved.top - box.height(), moved.left + box.width()};
    dkDictPut(annot, DKN.Rect, DKObj(movedRect(doc, moved)));
  }
  for (const DKName key : kPointLists) {
    if (const DKArray* points = dkDictGetArray(annot, key)) dkDictPut(annot, key, movedPoints(doc, points, matrix));
  }
  if (turns)  // what lies within the new rectangle has no margins that are upright
    dkDictRemove(annot, kRD);
  else if (const DKArray* margins = dkDictGetArray(annot, kRD))
    dkDictPut(annot, kRD, movedPoints(doc, margins, {matrix.a, 0, 0, matrix.d, 0, 0}));
  // The length of the turned x axis is the scale, as a quarter turn has 0 in a and d. Without a
  // turn the smaller of both scales is taken, so that the text still fits both ways.
  const double scale = turns ? std::hypot(matrix.a, matrix.b) : std::min(matrix.a, matrix.d);
  if (scale != 1 && (subtype == DKN.Widget || subtype == DKN.FreeText)) scaleText(doc, annot, scale);
}

void dkPageMoveAnnots(DKPage* page, const DKMatrix& matrix) {
  const DKArray* annots = dkDictGetArray(page->dict, DKN.Annots);
  std::unordered_set<const DKDict*> moved;  // damaged lists can name one twice
  for (std::uint32_t i = 0; i < dkArrayGetCount(annots); ++i) {
    DKDict* annot = dkArrayGet(annots, i).asDict();
    if (annot && moved.insert(annot).second) dkAnnotMove(annot, matrix);
  }
  const DKArray* beads = dkDictGetArray(page->dict, DKN.B);
  for (std::uint32_t i = 0; i < dkArrayGetCount(beads); ++i) {
    DKDict* bead = dkArrayGet(beads, i).asDict();
    Rect box;
    // The set is the same as for the annotations, so a dictionary that stands in both lists is
    // moved once.
    if (bead && !moved.insert(bead).second) continue;
    if (dkArrayToRect(dkDictGetArray(bead, DKN.R), box))
      dkDictPut(bead, DKN.R, DKObj(movedRect(page->doc, dkRectTransform(box, matrix))));
  }
}

// The walk goes through the whole document, so several pages are better given in one map than in
// several calls.
void dkDocMoveDests(DKDoc* doc, const std::unordered_map<std::uint32_t, DKMatrix>& pages) {
  if (pages.empty()) return;
  const DestMover mover(pages);
  dkDocForEachContainer(doc, [&mover](const DKObj& container) { mover.Visit(container.asArray()); });
}

void dkDocRedirectDests(DKDoc* doc, DKRef from, DKRef to) {
  // A destination belongs to the page it names at that moment, so it matters whether this runs
  // before or after dkDocMoveDests.
  dkDocForEachContainer(doc, [=](const DKObj& container) {
    DKArray* array = container.asArray();
    if (isDest(array) && array->items[0].ref == from) array->items[0] = DKObj::Ref(to);
  });
}
