/*
 * Recognises a picture that is the blurred shadow of a text, and works out how letters could take
 * its place. Both steps take the alpha of the picture for its ink: first in a small copy, which is
 * enough to judge its shape, then in a much larger one, to measure strength and offset.
 */
#include "dkd/visual/dksoftcopy.h"

#include <algorithm>
#include <numeric>

#include "dkd/content/dkimage.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dkvispaint.h"

bool dkImageIsSoftCopy(DKDoc* doc, const DKImage* image, const DKText* text) {
  constexpr int kAcross = 96, kDown = 24;  // pixels
  constexpr double kMostInk = 0.5;
  if (!image->stream || !dkDictFind(image->stream->dict, DKN.SMask) || !rectInside(text->bbox, image->bbox) ||
      !rectInsideTol(image->bbox, text->bbox, text->bbox.height()))
    return false;
  const std::shared_ptr<const DKPixels> soft = dkImageLoad(doc, image, kAcross, kDown);
  if (!soft || soft->alpha.empty() || soft->rgb.empty()) return false;
  const auto [least, most] = std::ranges::minmax(soft->alpha);
  const double ink = std::accumulate(soft->alpha.begin(), soft->alpha.end(), 0.0);
  // Some place must be wholly clear, and the mean alpha below half of the greatest: with 200 as
  // the greatest, below 100. A mask of zeros fails, as 0 < 0 is false. Comparing the colours with
  // themselves one pixel on finds whether all are the same.
  return least == 0 && ink < kMostInk * most * static_cast<double>(soft->alpha.size()) &&
         std::equal(soft->rgb.begin() + soft->channels, soft->rgb.end(), soft->rgb.begin());
}

std::optional<DKSoftLook> dkSoftCopyGetLook(DKPage* page, const DKImage* image, const DKText* text) {
  constexpr double kBlurred = 0.6;  // of its darkest place is what letters have in the middle
  Rect letters;
  if (!dkTextGetInk(text, letters)) return {};
  const std::shared_ptr<const DKPixels> soft = dkImageLoad(page->doc, image, 1e4, 1e4);
  if (!soft || soft->alpha.empty() || soft->rgb.empty() || soft->channels != 3) return {};
  const int most = *std::ranges::max_element(soft->alpha);
  int left = soft->width, right = 0, top = soft->height, bottom = 0;
  for (int y = 0; y < soft->height; ++y)
    for (int x = 0; x < soft->width; ++x)
      if (2 * soft->alpha[static_cast<std::size_t>(y) * static_cast<std::size_t>(soft->width) +
                          static_cast<std::size_t>(x)] >
          most) {
        left = std::min(left, x), right = std::max(right, x + 1);
        top = std::min(top, y), bottom = std::max(bottom, y + 1);
      }
  // Rows count from the top, so their part of the height is taken off box.top. With left 40 and
  // right 180 of 200 pixels, the middle lies at 0.55 of the width.
  const Rect& box = image->bbox;
  const Point ink = rectCentre(letters), middle{box.left + box.width() * (left + right) / 2 / soft->width,
                                                box.top - box.height() * (top + bottom) / 2 / soft->height};
  const double rgb[3] = {soft->rgb[0] / 255.0, soft->rgb[1] / 255.0, soft->rgb[2] / 255.0};
  return DKSoftLook{dkPageMakeColour(page, DKColourSpace::Family::RGB, rgb),
                    kBlurred * most / 255,
                    {middle.x - ink.x, middle.y - ink.y}};
}
