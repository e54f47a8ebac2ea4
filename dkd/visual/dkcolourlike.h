// New colours in the spaces of the old ones, so that a document keeps to the spaces that its printer expects.
#pragma once

#include "dkd/content/dkcolour.h"

struct DKPage;

/// `colour` as the space of `target` tells it, which it is to replace; its values are new. Greys, spot colours and
/// patterns can't hold every colour: for these the space of `model` decides, the object's other colour, then that of
/// `usual`, and without their help CMYK.
DKColour dkColourConvertLike(DKPage* page, const DKColour& target, const DKColour& colour, const DKColour& model,
                             const DKColour& usual = {});

/// A colour as the page's other objects have them: mixed of inks where any is, else of light.
DKColour dkPageGetUsualColour(DKPage* page);

/// Black or white, whichever is read better on a colour.
DKColour dkColourLegibleOn(DKPage* page, const DKRGB& ground);

/// White paper shows through it unchanged.
bool dkColourIsWhite(const DKColour& colour);
