// Puts image files on pages.
#pragma once

#include <optional>
#include <string>

#include "dkd/visual/dkvisual.h"

struct DKPage;

struct DKInsertImage {
  std::string path;
  /// Of the page as it is shown, where the image is put in the middle. One pixel is one point; larger images are made
  /// smaller.
  Rect area = {};
  /// Its middle lies here instead, or as near as the area allows.
  std::optional<Point> middle = {};
  /// The image takes the place of this object, before and behind the same others, turned and mirrored like it.
  DKVisual* target = nullptr;
  enum Fit {
    Tagged,     ///< as the target's tag says; Inside without one
    Fill,       ///< covers what is seen of the target, and is cropped to it
    Inside,     ///< as large as its proportions allow there
    Stretch,    ///< takes on the target's proportions
    SamePixels  ///< exactly over all that the target was, cropped parts included
  } fit = Tagged;
};

/// The middle of a box of this size that lies in an area, as near to a place as can be.
Point dkMiddleWithin(const Rect& area, double width, double height, Point wanted);

/// An image that replaces another one takes over its tag and its opacity and, when it has as many pixels and no
/// transparency of its own, its soft mask. Returns 0 or an error code; then the page is as it was.
int dkInsertImageApply(DKPage* page, const DKInsertImage& request, DKImage*& image);
