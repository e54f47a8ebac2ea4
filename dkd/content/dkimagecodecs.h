// JPEG and JPEG 2000 to rows of samples, and samples to JPEG.
#pragma once

#include <string>
#include <string_view>

#include "global/vnkimageout.h"

class VNKProgress;

struct DKSamples {
  int width = 0, height = 0, components = 0, bits = 8;
  int precision = 0;      ///< bits that the values use, when fewer than they take
  std::string data;       ///< rows padded to whole bytes, components side by side
  bool hasAlpha = false;  ///< the last component is opacity
};

/// Whether a picture of this size can be drawn; sets an error when it is too large. Who decodes pictures asks before he
/// begins, with the size that the data have: what a dictionary says about them can be something else.
bool dkImageCheckSize(std::int64_t width, std::int64_t height);
/// What JPEG data may take while all their scans are gathered, in bytes; the library refuses more.
constexpr long kDKMostJPEGMemory = 1L << 29;
/// Size and components that JPEG or JPEG 2000 data have, read from their beginning. False for what is damaged there.
bool dkJPEGReadSize(std::string_view in, DKSamples& out);
bool dkJPXReadSize(std::string_view in, DKSamples& out);

/// `factor` 1, 2, 4 or 8 makes the picture smaller while it is decoded, which is much faster. Returns 0 or an error;
/// stopped by the progress object, it may have filled a part.
int dkJPEGDecode(std::string_view in, int factor, int colourTransform, DKSamples& out, VNKProgress* progress = nullptr);
/// `indexes`: the samples stay indexes where the data have a palette of their own.
int dkJPXDecode(std::string_view in, int reduce, bool indexes, DKSamples& out);

/// Packs whole rows of pixels. CMYK stays as it is. Returns 0 or an error code.
int dkJPEGEncode(const std::uint8_t* pixels, int width, int height, VNKPixelKind kind, int quality, std::string& data);
