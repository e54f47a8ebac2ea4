#include "rip/ripfile.h"

int ripWriteImage(RipSurface& surface, VNKImageFormat format, const std::string& path, double dotsPerInch) {
  std::unique_ptr<VNKImageOutput> file;
  if (const int error = VNKImageOutput::Create(format, path, file)) return error;
  const RipBox& box = surface.box();
  VNKImagePage page;
  page.width = box.width();
  page.height = box.height();
  page.dotsPerInch = dotsPerInch;
  if (const int error = file->Begin(page)) return error;
  std::vector<std::uint8_t> row(vnkPixelRowBytes(page.kind, page.width));
  for (int y = box.top; y < box.bottom; ++y) {
    const std::uint8_t* pixel = surface.at(box.left, y);
    std::uint8_t* out = row.data();
    for (int x = 0; x < box.width(); ++x, pixel += 4) out = std::copy_n(pixel, 3, out);
    if (const int error = file->WriteRow(row.data())) return error;
  }
  return file->End();
}
