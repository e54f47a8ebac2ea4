// Makes the images of pages coarser, so that the document gets smaller.
#pragma once

#include <unordered_map>

#include "dkd/visual/dkvisual.h"
#include "global/vnkimageout.h"

struct DKDoc;
struct DKPage;
class VNKProgress;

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

/// For the images of one document.
class DKImageResampler {
 public:
  explicit DKImageResampler(const DKResampleSettings& settings) : settings_(settings) {}

  /// Gives one image other data where that makes it smaller; other places that draw the same keep what they have. Those
  /// of damaged pages stay.
  /// Returns 0 or an error code.
  int Resample(DKPage* page, DKImage* image);

  /// For all images of a document: notes how fine each has to be on a page. When all pages were seen, Finish changes
  /// the images wherever they are drawn. The pages stay as they are.
  void Note(DKPage* page, const DKImage* image);
  int Finish(DKDoc* doc, VNKProgress* progress);

  int resampled = 0;  ///< images that are smaller now
  int masks = 0;      ///< stencils and black-and-white images, which stay
  int others = 0;     ///< images in palettes, spot inks and special colours, which stay too

 private:
  struct Wish {
    int width = 0, height = 0;
    bool changes = false;  ///< else it is fine as it is
    VNKPixelKind kind = VNKPixelKind::RGB;
    bool jpeg = false;
    int quality = 0;
  };
  bool wishFor(DKDoc* doc, const DKImage* image, Wish& wish);

  DKResampleSettings settings_;
  std::unordered_map<DKStream*, Wish> wishes_;
};
