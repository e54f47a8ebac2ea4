// Word processors paint the soft shadow of words as a picture, right before these.
#pragma once

#include <optional>

#include "dkd/content/dkcolour.h"
#include "dkd/visual/dkvisual.h"

struct DKDoc;
struct DKPage;

/// Whether an image of one colour is such a shadow of a text: a little larger, and clear between its letters. The
/// ground of a badge may be as large, but fills its place.
bool dkImageIsSoftCopy(DKDoc* doc, const DKImage* image, const DKText* text);

/// What letters need that shall look like such a shadow.
struct DKSoftLook {
  DKColour colour;
  double opacity;
  Point by;  ///< from the text
};
std::optional<DKSoftLook> dkSoftCopyGetLook(DKPage* page, const DKImage* image, const DKText* text);
