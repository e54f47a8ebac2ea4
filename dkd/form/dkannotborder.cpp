/*
 * Turns the border entries of an annotation into drawing operators. Width, dashes and underline
 * are first gathered into one DKAnnotBorder; the drawing then sets colour, width and dashes before
 * it strokes the rectangle or its lower side. The annotation is only read, while the caller's
 * content and rectangle change.
 */
#include "dkd/form/dkannotborder.h"

#include <algorithm>
#include <span>

#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "global/vnknumbers.h"
#include "global/vnkutils.h"

std::vector<double> dkAnnotGetDashes(const DKDict* annot) {
  const DKDict* style = dkDictGetDict(annot, DKN.BS);
  // A style that isn't dashed settles it: the dashes of Border aren't looked at then.
  if (style && dkDictGetName(style, DKN.S) != DKN.D) return {};
  const DKArray* dashes =
      style ? dkDictGetArray(style, DKN.D) : dkArrayGet(dkDictGetArray(annot, DKN.Border), 3).asArray();
  double lengths[8];
  const std::size_t count = dkArrayGetReals(dashes, lengths, std::size(lengths));
  // One length serves for lines and gaps alike, so this gives 3 on, 3 off.
  if (style && !count) return {3};
  const std::span<const double> known(lengths, count);
  // A pattern with a negative length or with nothing but zeros can't be drawn, so the line becomes
  // solid: {0, 0} gives none, {0, 4} stays.
  const bool usable = std::ranges::all_of(known, [](double length) { return length >= 0; }) &&
                      std::ranges::any_of(known, [](double length) { return length > 0; });
  return usable ? std::vector<double>(known.begin(), known.end()) : std::vector<double>();
}

void dkLookAddDashes(const std::vector<double>& dashes, DKLookContent& look) {
  if (dashes.empty()) return;
  look.content += "[";
  for (const double length : dashes) look.content += vnkFtoa(length, 3) + " ";
  look.content += "] 0 d\n";
}

// The style counts before the older entry. Without either there is no border, whatever the format says: everybody does
// it so.
DKAnnotBorder dkAnnotGetBorder(const DKDict* annot) {
  constexpr double kWidest = 1000;
  const DKDict* style = dkDictGetDict(annot, DKN.BS);
  const DKArray* border = dkDictGetArray(annot, DKN.Border);
  DKAnnotBorder found;
  if (style || border)
    found.width = std::clamp(style ? dkDictGetReal(style, DKN.W, 1) : dkArrayGet(border, 2).asReal(1), 0.0, kWidest);
  found.underline = dkDictGetName(style, DKN.S) == DKN.U;
  found.dashes = dkAnnotGetDashes(annot);
  return found;
}

bool dkAnnotDrawBorder(const DKDict* annot, DKLookContent& drawing, Rect& place) {
  const DKAnnotBorder border = dkAnnotGetBorder(annot);
  const DKArray* components = dkDictGetArray(annot, DKN.C);
  // An empty C asks for no colour, whereas a missing one doesn't stop the drawing.
  const bool colourless = components && !components->count;
  if (colourless || border.width <= 0 || place.width() <= 0 || place.height() <= 0) return false;
  const VNKErrorGuard guard;  // a damaged colour is black
  const DKRGB colour = dkAnnotGetColour(annot).value_or(DKRGB());
  drawing.Add({colour.r, colour.g, colour.b}, "RG");
  drawing.Add({border.width}, "w");
  dkLookAddDashes(border.dashes, drawing);
  if (border.underline) {
    drawing.Add({place.left, place.bottom}, "m");
    drawing.Add({place.right, place.bottom}, "l S");
  } else {
    drawing.Add({place.left, place.bottom, place.width(), place.height()}, "re S");
  }
  // Only now, as the operators above need the old edges. Half of the stroke lies outside them.
  rectGrow(place, border.width, border.width);
  return true;
}
