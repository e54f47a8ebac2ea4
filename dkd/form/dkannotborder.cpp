#include "dkd/form/dkannotborder.h"

#include <algorithm>

#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "global/vnknumbers.h"
#include "global/vnkutils.h"

// The style counts before the older entry. Without either there is no border, whatever the format says: everybody does
// it so.
DKAnnotBorder dkAnnotGetBorder(const DKDict* annot) {
  constexpr double kWidest = 1000;
  const DKDict* style = dkDictGetDict(annot, DKN.BS);
  const DKArray* border = dkDictGetArray(annot, DKN.Border);
  const DKName kind = dkDictGetName(style, DKN.S);
  const DKArray* dashes = style ? dkDictGetArray(style, DKN.D) : dkArrayGet(border, 3).asArray();
  DKAnnotBorder found;
  if (style || border)
    found.width = std::clamp(style ? dkDictGetReal(style, DKN.W, 1) : dkArrayGet(border, 2).asReal(1), 0.0, kWidest);
  found.underline = kind == DKN.U;
  if (style && kind != DKN.D) return found;
  double lengths[8];
  const std::size_t count = dkArrayGetReals(dashes, lengths, std::size(lengths));
  found.dashes.assign(lengths, lengths + count);
  if (style && !count) found.dashes = {3};
  const bool usable = std::ranges::all_of(found.dashes, [](double length) { return length >= 0; }) &&
                      std::ranges::any_of(found.dashes, [](double length) { return length > 0; });
  if (!usable) found.dashes.clear();
  return found;
}

bool dkAnnotDrawBorder(const DKDict* annot, DKLookContent& drawing, Rect& place) {
  const DKAnnotBorder border = dkAnnotGetBorder(annot);
  const DKArray* components = dkDictGetArray(annot, DKN.C);
  const bool colourless = components && !components->count;
  if (colourless || border.width <= 0 || place.width() <= 0 || place.height() <= 0) return false;
  const VNKErrorGuard guard;  // a damaged colour is black
  const DKRGB colour = dkAnnotGetColour(annot).value_or(DKRGB());
  drawing.Add({colour.r, colour.g, colour.b}, "RG");
  drawing.Add({border.width}, "w");
  if (!border.dashes.empty()) {
    drawing.content += "[";
    for (const double length : border.dashes) drawing.content += vnkFtoa(length, 3) + " ";
    drawing.content += "] 0 d\n";
  }
  if (border.underline) {
    drawing.Add({place.left, place.bottom}, "m");
    drawing.Add({place.right, place.bottom}, "l S");
  } else {
    drawing.Add({place.left, place.bottom, place.width(), place.height()}, "re S");
  }
  rectGrow(place, border.width, border.width);
  return true;
}
