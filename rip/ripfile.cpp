#include "rip/ripfile.h"

#include <png.h>

#include <cmath>
#include <csetjmp>

#include "global/vnkerror.h"
#include "global/vnkfile.h"

namespace {

void writeBytes(png_structp png, png_bytep bytes, png_size_t size) {
  static_cast<VNKOutput*>(png_get_io_ptr(png))->Write(bytes, size);
}
void flushNothing(png_structp) {}

// libpng leaves through longjmp, so nothing here may need a destructor.
bool writeImage(png_structp png, png_infop info, RipSurface& surface, std::uint8_t* row, png_uint_32 dotsPerMetre) {
  if (setjmp(png_jmpbuf(png))) return false;
  const RipBox& box = surface.box();
  png_set_compression_level(png, 3);
  png_set_IHDR(png, info, static_cast<png_uint_32>(box.width()), static_cast<png_uint_32>(box.height()), 8,
               PNG_COLOR_TYPE_RGB, PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
  png_set_pHYs(png, info, dotsPerMetre, dotsPerMetre, PNG_RESOLUTION_METER);
  png_write_info(png, info);
  for (int y = box.top; y < box.bottom; ++y) {
    const std::uint8_t* pixel = surface.at(box.left, y);
    std::uint8_t* out = row;
    for (int x = 0; x < box.width(); ++x, pixel += 4) {
      for (int c = 0; c < 3; ++c) *out++ = pixel[c];
    }
    png_write_row(png, row);
  }
  png_write_end(png, info);
  return true;
}

}  // namespace

int ripWritePNG(RipSurface& surface, const std::string& path, double dotsPerInch) {
  VNKFileReplacement file;
  if (const int error = file.Open(path)) return error;
  png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
  png_infop info = png ? png_create_info_struct(png) : nullptr;
  if (!info) return vnkErrorSet(VNK_NO_MEMORY, "PNG writer");
  png_set_write_fn(png, static_cast<VNKOutput*>(&file), writeBytes, flushNothing);
  std::vector<std::uint8_t> row(static_cast<std::size_t>(surface.box().width()) * 3);
  const bool written =
      writeImage(png, info, surface, row.data(), static_cast<png_uint_32>(std::lround(dotsPerInch / 0.0254)));
  png_destroy_write_struct(&png, &info);
  return written ? file.Commit() : vnkErrorSet(VNK_WRITE_FAILED, "Cannot write '%s'", path.c_str());
}
