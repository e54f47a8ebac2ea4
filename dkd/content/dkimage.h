// The samples of images, as colours and coverage.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "dkd/visual/dkvisual.h"

class VNKProgress;

/// An image in sRGB. A stencil has coverage only and is painted with the fill colour.
struct DKPixels {
  int width = 0, height = 0;
  int channels = 3;               ///< 1: `rgb` holds greys; 4: what cyan, magenta, yellow and black leave of the light
  std::vector<std::uint8_t> rgb;  ///< empty for a stencil
  std::vector<std::uint8_t> alpha;  ///< empty when all is opaque

  /// The same as its last place on the screen wanted it: whoever types over a scan draws it with each key.
  struct Fitted {
    std::array<double, 6> place{};
    std::shared_ptr<const DKPixels> pixels;
  };
  mutable Fitted fitted{};
};

/// What pixels are for: to be painted, greys may come as such; a press has four channels.
enum class DKPixelUse : std::uint8_t { Colours, Painting, Press };

/// The image for a place of this size in pixels; where many samples fall on one pixel it comes made smaller by a whole
/// factor. Kept for the next drawing as long as the document's budget allows. nullptr when it cannot be read, and when
/// the progress object stopped it.
std::shared_ptr<const DKPixels> dkImageLoad(DKDoc* doc, const DKImage* image, double width, double height,
                                            DKPixelUse use = DKPixelUse::Colours, VNKProgress* progress = nullptr);

/// Width and height as the dictionary tells them; false for sizes that make no sense.
bool dkImageGetSize(const DKStream* stream, int& width, int& height);
/// The same with its mask, which may be finer: drawn letters are often a few pixels of one colour behind a large mask.
bool dkImageGetMaskedSize(const DKStream* stream, int& width, int& height);
