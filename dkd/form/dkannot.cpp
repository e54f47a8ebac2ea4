#include "dkd/form/dkannot.h"

#include "dkd/document/dksettings.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkannotlook.h"
#include "dkd/object/dkdictmatrix.h"
#include "dkd/object/dknames.h"

DKStream* dkAnnotGetAppearance(const DKDict* annot) {
  const DKObj normal = dkDictGet(dkDictGetDict(annot, DKN.AP), DKN.N);
  if (normal.asStream()) return normal.stream;
  if (normal.type != DKType::Dict) return nullptr;
  // One appearance for each state; a box without a state is off.
  DKName state = dkDictGetName(annot, DKN.AS);
  if (!state) state = dkDictGet(annot, DKN.V).asName();
  if (!state) state = dkDictGet(dkDictGetDict(annot, DKN.Parent), DKN.V).asName();
  return dkDictGet(normal.dict, state ? state : dkNameCreate("Off")).asStream();
}

DKMatrix dkAnnotGetMatrix(const DKPage* page, const DKDict* annot, const Rect& place, const DKStream* appearance) {
  Rect box;
  if (!dkArrayToRect(dkDictGetArray(appearance->dict, DKN.BBox), box)) return {};
  const Rect shown = dkRectTransform(box, dkDictGetMatrix(appearance->dict, DKN.Matrix));

  const double sx = shown.width() > 0 ? place.width() / shown.width() : 1;
  const double sy = shown.height() > 0 ? place.height() / shown.height() : 1;
  DKMatrix fit{sx, 0, 0, sy, place.left - shown.left * sx, place.bottom - shown.bottom * sy};
  if ((dkDictGetInt(annot, DKN.F) & DK_ANNOT_NO_ROTATE) && page->rotation != 0) {
    // It stands upright however the page is turned, and keeps its upper left corner.
    const Point corner{place.left, place.top};
    fit = dkMatrixConcat(fit, dkMatrixRotateAbout(degToRad(90.0 * page->rotation), corner));
  }
  return fit;
}

// The stored appearance. Only an annotation without any gets one of ours: an empty state is meant to show nothing.
static DKAnnotLook lookOf(const DKPage* page, const DKDict* annot) {
  if (!dkDictGetDict(annot, DKN.AP)) return dkAnnotBuildLook(page, annot);
  DKAnnotLook look{dkAnnotGetAppearance(annot), {}};
  if (!dkArrayToRect(dkDictGetArray(annot, DKN.Rect), look.place)) look.form = nullptr;
  return look;
}

std::vector<std::unique_ptr<DKPageContent>> dkPageGetAppearances(DKPage* page) {
  std::vector<std::unique_ptr<DKPageContent>> appearances;
  const DKArray* annots = dkDictGetArray(page->dict, DKN.Annots);
  for (std::uint32_t i = 0; annots && i < annots->count; ++i) {
    const DKDict* annot = dkArrayGet(annots, i).asDict();
    const DKName subtype = dkDictGetName(annot, DKN.Subtype);
    if (!annot || subtype == DKN.Popup || (dkDictGetInt(annot, DKN.F) & (DK_ANNOT_HIDDEN | DK_ANNOT_NO_VIEW))) continue;
    if (subtype == DKN.Widget && !dkSettings().showFields) continue;
    const DKAnnotLook look = lookOf(page, annot);
    if (!look.form) continue;
    const DKMatrix matrix = dkAnnotGetMatrix(page, annot, look.place, look.form);
    appearances.push_back(dkContentFromForm(page->doc, look.form, page->resources, matrix, dkDictGet(annot, DKN.OC)));
  }
  return appearances;
}
