#include "rip/ripfile.h"

int ripRenderImage(const RipParams& params, VNKImageFormat format, const std::string& path, double dotsPerInch) {
  std::unique_ptr<VNKImageOutput> file;
  if (const int error = VNKImageOutput::Create(format, path, file)) return error;
  const RipBox whole = ripBoxToDraw(params);
  VNKImagePage page;
  page.width = whole.width();
  page.height = whole.height();
  page.dotsPerInch = dotsPerInch;
  if (const int error = file->Begin(page)) return error;
  std::vector<std::uint8_t> row(vnkPixelRowBytes(page.kind, page.width));
  const auto write = [&](RipSurface& band) {
    const RipBox& box = band.box();
    for (int y = box.top; y < box.bottom; ++y) {
      const std::uint8_t* pixel = band.at(box.left, y);
      std::uint8_t* out = row.data();
      for (int x = 0; x < box.width(); ++x, pixel += 4) out = std::copy_n(pixel, 3, out);
      if (const int error = file->WriteRow(row.data())) return error;
    }
    return 0;
  };
  if (const int error = ripRenderBands(params, write)) return error;
  return file->End();
}
