/*
 * Chooses a space for a new colour by the family of the colour it replaces, then works out the
 * values from the red, green and blue that the new colour is seen as. A walk over the page's tree
 * can supply the colour of last resort, which callers pass into the conversion. Inks that are
 * already known are kept as they are, since a detour through light would mix them anew.
 */
#include "dkd/visual/dkcolourlike.h"

#include <algorithm>
#include <cmath>

#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvispaint.h"
#include "global/vnkcolour.h"

namespace {

using Family = DKColourSpace::Family;

// The margin is for rounding only: 254 of 255 is 0.996 and doesn't count as white.
constexpr double kWhite = 0.9995;
constexpr int kMostSteps = 12;

// How a colour is told by its components: an ICC profile says only how many it has.
Family kindOf(const DKColourSpace* space) {
  // A colour without a space counts as a pattern, so as a target it leaves the choice to the
  // model.
  if (!space) return Family::Pattern;
  if (space->family == Family::Indexed && space->base()) return kindOf(space->base());
  if (space->family != Family::ICC) return space->family;
  return space->components == 1 ? Family::Gray : space->components == 4 ? Family::CMYK : Family::RGB;
}

double distance(const DKRGB& a, const DKRGB& b) {
  return std::fabs(static_cast<double>(a.r - b.r)) + std::fabs(static_cast<double>(a.g - b.g)) +
         std::fabs(static_cast<double>(a.b - b.b));
}

// The red, green and blue of another profile: each value goes where the colour still lacks something.
void matchRGB(const DKColourSpace* space, const DKRGB& wanted, double* values) {
  // The values come in as a first guess and are replaced only by a try that is nearer, so the
  // result is never worse than the guess. The limit of 0.004 is about one step in 255, summed over
  // the three channels.
  double tried[3] = {values[0], values[1], values[2]};
  double best = distance(space->ToRGB(values), wanted);
  for (int i = 0; i < kMostSteps && best > 0.004; ++i) {
    const DKRGB now = space->ToRGB(tried);
    const double missing[] = {static_cast<double>(wanted.r - now.r), static_cast<double>(wanted.g - now.g),
                              static_cast<double>(wanted.b - now.b)};
    for (int c = 0; c < 3; ++c) tried[c] = std::clamp(tried[c] + missing[c], 0.0, 1.0);
    const double left = distance(space->ToRGB(tried), wanted);
    if (left < best) std::copy_n(tried, 3, values), best = left;
  }
}

void toCMYK(const DKColour& colour, double* values) {
  // An indexed colour holds a place in its palette, not four inks, so it takes the way through
  // light even when the palette is of inks.
  if (kindOf(colour.space) == Family::CMYK && colour.space->family != Family::Indexed) {
    std::copy_n(colour.values, 4, values);
    return;
  }
  const DKRGB rgb = colour.rgb();
  const VNKFourChannels inks = vnkRGBToCMYKf({rgb.r, rgb.g, rgb.b});
  std::copy(inks.begin(), inks.end(), values);
}

void toLab(const DKRGB& rgb, double* values) {
  const VNKThreeChannels lab = vnkRGBToLabf({rgb.r, rgb.g, rgb.b});
  // Scales 0 to 1 up to the ranges of Lab: 0 to 100 for lightness, -128 to 127 for the other two.
  values[0] = static_cast<double>(lab[0]) * 100;
  for (int i = 1; i < 3; ++i) values[i] = static_cast<double>(lab[i]) * 255 - 128;
}

}  // namespace

DKColour dkPageGetUsualColour(DKPage* page) {
  static constexpr double kBlack[4] = {0, 0, 0, 1};
  const auto ofInks = [](const DKColour& colour) { return kindOf(colour.space) == Family::CMYK; };
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
    if (each->gstate && (ofInks(each->gstate->fill) || ofInks(each->gstate->stroke)))
      return {dkColourDevice(Family::CMYK), kBlack, {}};
  }
  return {dkColourDevice(Family::RGB), kBlack, {}};
}

DKColour dkColourConvertLike(DKPage* page, const DKColour& target, const DKColour& colour, const DKColour& model,
                             const DKColour& usual) {
  const DKColourSpace* space = target.space;
  if (!colour.space || colour.isPattern() || space == colour.space) return dkPageCopyColour(page, colour);
  // A palette has only its own entries; its base space can hold the new values.
  if (space && space->family == Family::Indexed) space = space->base();
  const DKRGB rgb = colour.rgb();
  double values[4] = {static_cast<double>(rgb.r), static_cast<double>(rgb.g), static_cast<double>(rgb.b), 0};
  switch (kindOf(space)) {
    case Family::RGB:
      matchRGB(space, rgb, values);
      break;
    case Family::CMYK:
      toCMYK(colour, values);
      break;
    case Family::Lab:
      toLab(rgb, values);
      break;
    case Family::Gray:
      // Red, green and blue of a grey are equal, so the first value already is its level.
      if (kindOf(colour.space) == Family::Gray) break;
      [[fallthrough]];
    default: {
      const bool isGrey = kindOf(colour.space) == Family::Gray;
      Family other = kindOf(model.space);
      // Only a colour that isn't grey asks `usual`. Red for a spot colour whose model is grey
      // becomes RGB if `usual` is RGB, else CMYK; a grey in the same place is copied as it is.
      if (other != Family::RGB && other != Family::CMYK && !isGrey) other = kindOf(usual.space);
      if (other == Family::RGB) return dkPageMakeColour(page, Family::RGB, values);
      if (other != Family::CMYK && isGrey) return dkPageCopyColour(page, colour);
      toCMYK(colour, values);
      return dkPageMakeColour(page, Family::CMYK, values);
    }
  }
  return dkPageCopyColour(page, {space, values, {}});
}

DKColour dkColourLegibleOn(DKPage* page, const DKRGB& ground) {
  // Weighs the channels by how bright they seem: pure green gives 0.587 and gets black, pure red
  // 0.299 and gets white.
  const double grey[1] = {0.299 * ground.r + 0.587 * ground.g + 0.114 * ground.b > 0.5 ? 0.0 : 1.0};
  return dkPageMakeColour(page, DKColourSpace::Family::Gray, grey);
}

bool dkColourIsWhite(const DKColour& colour) {
  if (!colour.space || colour.isPattern()) return false;
  const DKRGB rgb = colour.rgb();
  return static_cast<double>(std::min({rgb.r, rgb.g, rgb.b})) >= kWhite;
}
