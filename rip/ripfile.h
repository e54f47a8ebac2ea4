// Renderings as image files.
#pragma once

#include <optional>
#include <string>

#include "global/vnkcolour.h"
#include "global/vnkimageout.h"
#include "rip/rip.h"

struct RipImageFile {
  std::string path;
  VNKImageFormat format = VNKImageFormat::PNG;
  double dotsPerInch = 72;
  std::string description, author;
  VNKImageSource source = {};
  int jpegQuality = 85;
};

/// Renders a page, or an area of it, into an image file that tells its resolution. Large ones are drawn in bands.
/// PNG and BMP files hold no CMYK, and JPEG files no bitmaps; inks become RGB in a JPEG file. Returns 0 or an error
/// code, and after an error there is no file.
int ripRenderImage(const RipParams& params, const RipImageFile& file);
/// The same as the next page of a TIFF file that the caller begins and ends.
int ripRenderImage(const RipParams& params, const RipImageFile& file, VNKImageOutput& output);

/// Turns the rows of a rendering into those of the device, from the top down.
class RipRows {
 public:
  RipRows(RipDevice device, int width);
  VNKPixelKind kind() const { return kind_; }
  /// Valid until the next call.
  const std::uint8_t* Next(const std::uint8_t* pixels);

 private:
  VNKPixelKind kind_;
  std::size_t width_;
  std::optional<VNKDither> dither_;
  std::vector<std::uint8_t> grey_, row_;
};
