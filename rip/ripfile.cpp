#include "rip/ripfile.h"

#include <algorithm>

#include "global/gstr.h"
#include "global/vnkerror.h"

namespace {

VNKPixelKind kindOf(RipDevice device) {
  switch (device) {
    case RipDevice::Bitmap:
    case RipDevice::Dithered:
      return VNKPixelKind::Bits;
    case RipDevice::Grey:
      return VNKPixelKind::Grey;
    case RipDevice::CMYK:
      return VNKPixelKind::CMYK;
    case RipDevice::RGBA:
      return VNKPixelKind::RGBA;
    default:
      return VNKPixelKind::RGB;
  }
}

// Red, green and blue weigh 77, 151 and 28 of 256 parts, which leaves a grey as it is.
std::uint8_t greyOf(const std::uint8_t* pixel) {
  return static_cast<std::uint8_t>((77 * pixel[0] + 151 * pixel[1] + 28 * pixel[2] + 128) >> 8);
}

int refuse(RipDevice device, VNKImageFormat format) {
  const bool bits = kindOf(device) == VNKPixelKind::Bits;
  const char* reason = nullptr;
  if (device == RipDevice::CMYK && (format == VNKImageFormat::PNG || format == VNKImageFormat::BMP))
    reason = "unable to write CMYK in PNG or BMP";
  if (bits && format == VNKImageFormat::JPEG) reason = "Unable to write CMYK or bitmaps in JPEG format";
  return reason ? vnkErrorSet(VNK_UNEXPECTED_FORMAT, "%s", dkGStrLookup(reason)) : 0;
}

}  // namespace

RipRows::RipRows(RipDevice device, int width)
    : kind_(kindOf(device)), width_(static_cast<std::size_t>(width)), row_(vnkPixelRowBytes(kind_, width)) {
  if (device == RipDevice::Dithered) dither_.emplace(width_);
  if (kind_ == VNKPixelKind::Bits) grey_.resize(width_);
}

const std::uint8_t* RipRows::Next(const std::uint8_t* pixel) {
  std::uint8_t* out = row_.data();
  switch (kind_) {
    case VNKPixelKind::Bits:
      for (std::size_t x = 0; x < width_; ++x) grey_[x] = greyOf(pixel + 4 * x);
      if (dither_) {
        dither_->vnkDitherRow(grey_.data(), out);
        break;
      }
      std::fill(row_.begin(), row_.end(), std::uint8_t{0});
      for (std::size_t x = 0; x < width_; ++x) {
        if (grey_[x] > 127) out[x / 8] = static_cast<std::uint8_t>(out[x / 8] | 0x80 >> x % 8);
      }
      break;
    case VNKPixelKind::Grey:
      for (std::size_t x = 0; x < width_; ++x) out[x] = greyOf(pixel + 4 * x);
      break;
    case VNKPixelKind::CMYK:
      for (std::size_t x = 0; x < width_; ++x, pixel += 5) {
        for (const int ink : {0, 1, 2, 4}) *out++ = static_cast<std::uint8_t>(255 - pixel[ink]);
      }
      break;
    case VNKPixelKind::RGBA:
      for (std::size_t x = 0; x < width_; ++x, pixel += 4) {
        const int alpha = pixel[3];
        for (int c = 0; c < 3; ++c)
          *out++ = static_cast<std::uint8_t>(alpha ? std::min(255, (pixel[c] * 255 + alpha / 2) / alpha) : 255);
        *out++ = pixel[3];
      }
      break;
    default:
      for (std::size_t x = 0; x < width_; ++x, pixel += 4) out = std::copy_n(pixel, 3, out);
      break;
  }
  return row_.data();
}

int ripRenderImage(const RipParams& wanted, const RipImageFile& file, VNKImageOutput& output) {
  if (const int error = refuse(wanted.device, file.format)) return error;
  RipParams params = wanted;
  // The file would turn the inks into RGB, and colours that came from there would suffer for nothing.
  if (params.device == RipDevice::CMYK && file.format == VNKImageFormat::JPEG) params.device = RipDevice::RGB;
  const RipBox whole = ripBoxToDraw(params);
  RipRows rows(params.device, whole.width());
  VNKImagePage page;
  page.width = whole.width();
  page.height = whole.height();
  page.dotsPerInch = file.dotsPerInch;
  page.kind = rows.kind();
  page.comment = file.description;
  page.copyright = file.author;
  page.source = file.source;
  if (page.kind == VNKPixelKind::CMYK) page.profile = vnkPressProfile();
  if (const int error = output.Begin(page)) return error;
  return ripRenderBands(params, [&](RipSurface& band) {
    const RipBox& box = band.box();
    for (int y = box.top; y < box.bottom; ++y) {
      if (const int error = output.WriteRow(rows.Next(band.at(box.left, y)))) return error;
    }
    return 0;
  });
}

int ripRenderImage(const RipParams& params, const RipImageFile& file) {
  std::unique_ptr<VNKImageOutput> output;
  if (const int error = VNKImageOutput::Create(file.format, file.path, output)) return error;
  output->jpegQuality = file.jpegQuality;
  if (const int error = ripRenderImage(params, file, *output)) return error;
  return output->End();
}
