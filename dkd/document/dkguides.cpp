/*
 * Stores the guides and margins of a page and moves points to them. Guides stand in two lists of
 * places, each with a list of layers that belongs to it by index; every change to guides goes
 * through ownGuides first, which gives the page lists of its own. Places are in page space, so
 * adding and snapping bring shown points there through the inverse of the page matrix. Snapping
 * uses only the guides that dkPageGetGuides returns.
 */
#include "dkd/document/dkguides.h"

#include <algorithm>
#include <cmath>

#include "dkd/document/dkdocoptions.h"
#include "dkd/form/dklayer.h"
#include "dkd/object/dknames.h"

const DKName kGuideResources = dkNameCreate("VelnoGuides");

namespace {

const DKName kX = dkNameCreate("X"), kY = dkNameCreate("Y"), kXLayers = dkNameCreate("XLayers"),
             kYLayers = dkNameCreate("YLayers"), kMargins = dkNameCreate("Margins");

// Guides on a layer that is off are out of sight like everything on it.
std::vector<double> placesOf(const DKPage* page, const DKArray* array, const DKArray* layers) {
  // Where the list of layers is shorter, or its entry is no dictionary, the guide belongs to no
  // layer and is shown. Places of 0 and those a million or more away are left out.
  std::vector<double> places;
  for (std::uint32_t i = 0; i < dkArrayGetCount(array); ++i) {
    const double place = dkArrayGet(array, i).asReal(0);
    const DKDict* layer = i < dkArrayGetCount(layers) ? dkArrayGet(layers, i).asDict() : nullptr;
    if (place != 0 && std::abs(place) < 1e6 && (!layer || dkLayerIsVisible(page->doc, layer))) places.push_back(place);
  }
  return places;
}

// Resources can be shared with other pages, which are to keep their own guides.
DKDict* ownGuides(DKPage* page) {
  // All four arrays exist afterwards, even on a page that had no guides, so callers append and
  // count without a check for null.
  DKDict* resources = dkDictCopy(page->doc, page->doc->pool, page->resources);
  DKDict* guides = dkDictCopy(page->doc, page->doc->pool, dkDictGetDict(resources, kGuideResources));
  for (const DKName key : {kX, kY, kXLayers, kYLayers}) {
    DKArray* array = dkArrayCreate(page->doc, page->doc->pool);
    if (const DKArray* old = dkDictGetArray(guides, key)) {
      for (const DKObj& each : *old) dkArrayAppend(array, each);
    }
    dkDictPut(guides, key, DKObj(array));
  }
  dkDictPut(resources, kGuideResources, DKObj(guides));
  // The page's dictionary and the pointer in DKPage have to change together, or some readers would
  // still find the shared resources.
  dkDictPut(page->dict, DKN.Resources, DKObj(resources));
  page->resources = resources;
  return guides;
}

DKObj rounded(double place) {
  return DKObj(std::round(place * 1000) / 1000);
}

double snapToLine(const std::vector<double>& lines, double value, double distance) {
  // Takes the first line in the order of the list that is closer than `distance`, not the nearest:
  // with lines at 100 and 103 and a distance of 4, 102.5 goes to 100.
  const auto found =
      std::find_if(lines.begin(), lines.end(), [&](double line) { return std::abs(line - value) < distance; });
  return found == lines.end() ? value : *found;
}

double snapToGrid(double value, double step, double distance) {
  // With a step of 12 and a distance of 4, 34 goes to round(2.83) * 12 = 36, while 31 stays, as 36
  // is 5 away.
  const double nearest = std::round(value / step) * step;
  return std::abs(nearest - value) < distance ? nearest : value;
}

}  // namespace

DKGuides dkPageGetGuides(const DKPage* page) {
  const DKDict* guides = dkDictGetDict(page->resources, kGuideResources);
  return {placesOf(page, dkDictGetArray(guides, kX), dkDictGetArray(guides, kXLayers)),
          placesOf(page, dkDictGetArray(guides, kY), dkDictGetArray(guides, kYLayers))};
}

void dkPageAddGuide(DKPage* page, Point shown, bool vertical, const DKObj& layer) {
  DKMatrix toPage;
  if (page->doc->modifyLocked || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return;
  const Point place = dkPointTransform(shown, toPage);
  // An odd rotation makes the axes change places: a guide that is shown vertical then gives true
  // == false and goes to the Y list with place.y.
  const bool x = vertical == (page->rotation % 2 == 0);
  DKDict* guides = ownGuides(page);
  dkArrayAppend(dkDictGetArray(guides, x ? kX : kY), DKObj(x ? place.x : place.y));
  dkArrayAppend(dkDictGetArray(guides, x ? kXLayers : kYLayers), layer);
  dkDocSetModified(page->doc);
}

DKObj dkPageRemoveGuide(DKPage* page, double place, bool x) {
  DKObj layer;
  if (page->doc->modifyLocked) return layer;
  DKDict* guides = ownGuides(page);
  DKArray *places = dkDictGetArray(guides, x ? kX : kY), *layers = dkDictGetArray(guides, x ? kXLayers : kYLayers);
  // From the end on, so that a deletion does not shift entries still to be looked at. The layer
  // returned is therefore that of the match with the lowest index that has an entry in `layers`.
  for (std::uint32_t i = places->count; i-- > 0;) {
    if (std::abs(dkArrayGet(places, i).asReal(0) - place) > 1e-3) continue;
    dkArrayDelete(places, i);
    if (i >= layers->count) continue;
    layer = layers->items[i];  // the reference, for it may go to another page
    dkArrayDelete(layers, i);
  }
  dkDocSetModified(page->doc);
  return layer;
}

void dkPageCopyGuides(DKPage* page, const DKPage* from) {
  double margins[4];
  if (dkArrayGetReals(dkDictGetArray(from->dict, kMargins), margins, 4) == 4) {
    DKArray* same = dkArrayCreate(page->doc, page->doc->pool, 4);
    for (const double margin : margins) dkArrayAppend(same, DKObj(margin));
    dkDictPut(page->dict, kMargins, DKObj(same));
  }
  const DKDict* known = dkDictGetDict(from->resources, kGuideResources);
  if (!known) return;
  DKDict* guides = ownGuides(page);
  const auto copy = [&](DKName key, DKName layerKey, double low, double high) {
    const DKArray *places = dkDictGetArray(known, key), *layers = dkDictGetArray(known, layerKey);
    for (std::uint32_t i = 0; i < dkArrayGetCount(places); ++i) {
      const double place = dkArrayGet(places, i).asReal(0);
      if (place < low || place > high) continue;
      dkArrayAppend(dkDictGetArray(guides, key), DKObj(place));
      // A guide without a layer entry gets an empty one, so that the next layer does not slip to
      // it.
      dkArrayAppend(dkDictGetArray(guides, layerKey), i < dkArrayGetCount(layers) ? layers->items[i] : DKObj());
    }
  };
  copy(kX, kXLayers, page->cropBox.left, page->cropBox.right);
  copy(kY, kYLayers, page->cropBox.bottom, page->cropBox.top);
}

// Only scales and offsets count, a and e for X, d and f for Y; b and c have no part. A place of
// 100 in X with a = 0.5 and e = 20 moves to 70.
void dkPageMoveGuides(DKPage* page, const DKMatrix& matrix) {
  if (dkDictGetDict(page->resources, kGuideResources)) {
    const DKDict* guides = ownGuides(page);
    const auto move = [&](DKName key, double scale, double offset) {
      DKArray* places = dkDictGetArray(guides, key);
      for (std::uint32_t i = 0; i < places->count; ++i)
        places->items[i] = rounded(dkArrayGet(places, i).asReal() * scale + offset);
    };
    move(kX, matrix.a, matrix.e);
    move(kY, matrix.d, matrix.f);
  }
  double margins[4];  // top, left, bottom, right
  if (dkArrayGetReals(dkDictGetArray(page->dict, kMargins), margins, 4) != 4) return;
  DKArray* scaled = dkArrayCreate(page->doc, page->doc->pool, 4);
  // Margins are distances, so they take the scale but no offset. Odd indexes are left and right
  // and take a, even ones are top and bottom and take d.
  for (std::size_t i = 0; i < 4; ++i) dkArrayAppend(scaled, rounded(margins[i] * (i % 2 ? matrix.a : matrix.d)));
  dkDictPut(page->dict, kMargins, DKObj(scaled));
}

Rect dkPageGetMarginRect(const DKPage* page) {
  double margins[4] = {};  // top, left, bottom, right
  const Rect& crop = page->cropBox;
  if (dkArrayGetReals(dkDictGetArray(page->dict, kMargins), margins, 4) != 4) return crop;
  Rect rect{crop.top - margins[0], crop.left + margins[1], crop.bottom + margins[2], crop.right - margins[3]};
  // Margins that overlap are ignored in their direction: in a crop box from 0 to 200, 120 at the
  // left and 100 at the right would give 120 to 100, so the full width comes back. The negated
  // test also catches values that are no numbers.
  if (!(rect.right >= rect.left)) rect.left = crop.left, rect.right = crop.right;
  if (!(rect.top >= rect.bottom)) rect.top = crop.top, rect.bottom = crop.bottom;
  return rect;
}

void dkPageSetMarginRect(DKPage* page, const Rect& rect) {
  if (page->doc->modifyLocked) return;
  const Rect& crop = page->cropBox;
  DKArray* margins = dkArrayCreate(page->doc, page->doc->pool, 4);
  for (const double margin :
       {crop.top - rect.top, rect.left - crop.left, rect.bottom - crop.bottom, crop.right - rect.right})
    dkArrayAppend(margins, rounded(margin));
  dkDictPut(page->dict, kMargins, DKObj(margins));
  dkDocSetModified(page->doc);
}

// Each direction finds its own line. Guides come before margins, and margins before the grid.
bool dkPageSnapPoint(const DKPage* page, Point& shown, double distance) {
  const DKDocOptions options = dkDocReadOptions(page->doc);
  const DKMatrix toShown = dkPageGetMatrix(page);
  DKMatrix toPage;
  if ((!options.showGuides && !options.snapToGrid) || !calcInverseMatrix(toPage, toShown)) return false;
  const DKGuides guides = options.showGuides ? dkPageGetGuides(page) : DKGuides();
  // Without margins this is the crop box, so its edges attract points as well while guides are
  // shown.
  const Rect margins = dkPageGetMarginRect(page);
  const auto snapped = [&](double value, const std::vector<double>& lines, double low, double high) {
    double to = snapToLine(lines, value, distance);
    if (to == value && options.showGuides) to = snapToLine({low, high}, value, distance);
    if (to != value || !options.snapToGrid) return to;
    return snapToGrid(value, options.gridSpacing / options.gridDivisions, distance);
  };
  const Point from = dkPointTransform(shown, toPage);
  const Point to{snapped(from.x, guides.x, margins.left, margins.right),
                 snapped(from.y, guides.y, margins.bottom, margins.top)};
  if (std::abs(to.x - from.x) < 1e-9 && std::abs(to.y - from.y) < 1e-9) return false;
  shown = dkPointTransform(to, toShown);
  return true;
}

Point dkPageSnapRect(const DKPage* page, const Rect& shown, double distance) {
  const Point corners[] = {
      {shown.right, shown.top}, {shown.left, shown.bottom}, {shown.right, shown.bottom}, {shown.left, shown.top}};
  Point move;
  const auto takeNearer = [](double& best, double step) {
    // The smaller step wins, whatever its sign; 0 means that no corner has snapped yet. Steps of 3
    // from the right edge and -2 from the left one leave -2.
    if (std::abs(step) > 1e-9 && (best == 0 || std::abs(step) < std::abs(best))) best = step;
  };
  for (const Point& corner : corners) {
    Point to = corner;
    if (!dkPageSnapPoint(page, to, distance)) continue;
    takeNearer(move.x, to.x - corner.x);
    takeNearer(move.y, to.y - corner.y);
  }
  return move;
}
