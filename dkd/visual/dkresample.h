// Makes the images of pages coarser, so that the document gets smaller.
#pragma once

#include <unordered_map>

#include "dkd/visual/dkvisual.h"

struct DKPage;

struct DKResampleClass {
  enum Format { Unchanged, JPEG, ZIP };
  bool wanted = true;
  int limit = 0;  ///< dots an inch on the page; 0: none
  Format format = Unchanged;
  int quality = 75;  ///< of JPEG images, 1 to 100
};

struct DKResampleSettings {
  DKResampleClass colour, grey;
  bool toGrey = false;  ///< colour images become grey
};

/// For the images of one document. What several pages draw is made once for each size.
class DKImageResampler {
 public:
  explicit DKImageResampler(const DKResampleSettings& settings) : settings_(settings) {}

  /// Gives the image other data where that makes it smaller. Returns 0 or an error code.
  int Resample(DKPage* page, DKImage* image);

  int resampled = 0;  ///< images that are smaller now
  int masks = 0;      ///< stencils and black-and-white images, which stay
  int others = 0;     ///< images in palettes, inks and special colours, which stay too

 private:
  struct Result {
    int width, height;
    DKStream* stream;
    DKRef ref;  ///< 0: it would not be smaller
  };
  int make(DKPage* page, const DKImage* image, int width, int height, bool grey, bool jpeg, int quality,
           Result& result) const;

  DKResampleSettings settings_;
  std::unordered_multimap<const DKStream*, Result> made_;
};
