// Makes the images of pages coarser, so that the document gets smaller, and takes out what nobody sees of them.
#pragma once

#include <map>
#include <unordered_map>
#include <unordered_set>

#include "dkd/visual/dkvisual.h"
#include "global/vnkimageout.h"

struct DKDoc;
struct DKImageData;
struct DKPage;
class VNKProgress;

struct DKResampleClass {
  enum Format { Unchanged, JPEG, ZIP, Group3, Group4 };  ///< the last two are for black and white, and those only
  bool wanted = true;
  int limit = 0;  ///< dots an inch on the page; 0: none
  Format format = Unchanged;
  int quality = 75;  ///< of JPEG images, 1 to 100
};

struct DKResampleSettings {
  DKResampleClass colour, grey, mono;
  bool toGrey = false;  ///< colour images become grey
  bool cut = false;     ///< what clips and the edge of the page hide goes
};

/// For the images of one document.
class DKImageResampler {
 public:
  explicit DKImageResampler(const DKResampleSettings& settings) : settings_(settings) {}

  /// Gives one image other data where that makes it smaller; other places that draw the same keep what they have. Those
  /// of damaged pages stay. Returns 0 or an error code.
  int Resample(DKPage* page, DKImage* image);

  /// For all images of a document: notes how fine each has to be on a page. When all pages were seen, Finish changes
  /// the images wherever they are drawn, and the pages stay as they are. Only what is to be cut is changed at once.
  int Note(DKPage* page, DKImage* image);
  int Finish(DKDoc* doc, VNKProgress* progress);

  int resampled = 0;                         ///< images that are smaller now
  std::unordered_set<const DKStream*> kept;  ///< stencils, and images in palettes, spot inks and special colours

 private:
  /// Pixels of the image as it is.
  struct Part {
    int left = 0, top = 0, width = 0, height = 0;
    auto operator<=>(const Part&) const = default;
  };
  struct Wish {
    Part part;
    int width = 0, height = 0;
    bool cuts = false;
    bool changes = false;  ///< else it is fine as it is
    VNKPixelKind kind = VNKPixelKind::RGB;
    DKResampleClass::Format format = DKResampleClass::ZIP;
    int quality = 0;
  };
  struct Place {
    const DKStream* stream;
    Part part;
    int width, height;
    auto operator<=>(const Place&) const = default;
  };

  bool wishFor(const DKPage* page, const DKImage* image, Wish& wish);
  static bool findVisiblePart(const DKPage* page, const DKImage* image, Part& part);
  static int makeData(DKDoc* doc, const DKImage* image, const Wish& wish, DKImageData& made);

  DKResampleSettings settings_;
  std::unordered_map<DKStream*, Wish> wishes_;
  std::map<Place, DKStream*> copies_;  ///< nullptr: it would not be smaller
};
