#include "dkd/visual/dksoftcopy.h"

#include <algorithm>
#include <numeric>

#include "dkd/content/dkimage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"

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
  return least == 0 && ink < kMostInk * most * static_cast<double>(soft->alpha.size()) &&
         std::equal(soft->rgb.begin() + soft->channels, soft->rgb.end(), soft->rgb.begin());
}
