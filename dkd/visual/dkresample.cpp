#include "dkd/visual/dkresample.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "dkd/content/dkcolour.h"
#include "dkd/content/dkimage.h"
#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkvisuals.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkimageout.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// Each new pixel is the mean of the old ones that it covers.
Bytes shrink(const DKPixels& from, int width, int height, bool grey) {
  const std::size_t channels = grey ? 1 : 3;
  Bytes to(static_cast<std::size_t>(width) * static_cast<std::size_t>(height) * channels);
  std::uint8_t* out = to.data();
  const auto edge = [](int i, int old, int now) { return static_cast<int>(std::int64_t{i} * old / now); };
  for (int y = 0; y < height; ++y) {
    const int top = edge(y, from.height, height), bottom = std::max(edge(y + 1, from.height, height), top + 1);
    for (int x = 0; x < width; ++x) {
      const int left = edge(x, from.width, width), right = std::max(edge(x + 1, from.width, width), left + 1);
      std::uint64_t sum[3] = {};
      for (int row = top; row < bottom; ++row) {
        const std::uint8_t* pixel = &from.rgb[(static_cast<std::size_t>(row) * static_cast<std::size_t>(from.width) +
                                               static_cast<std::size_t>(left)) *
                                              3];
        for (int column = left; column < right; ++column, pixel += 3) {
          for (int i = 0; i < 3; ++i) sum[i] += pixel[i];
        }
      }
      const auto count = static_cast<std::uint64_t>(bottom - top) * static_cast<std::uint64_t>(right - left);
      if (grey) {
        *out++ = static_cast<std::uint8_t>((sum[0] * 299 + sum[1] * 587 + sum[2] * 114 + count * 500) / (count * 1000));
      } else {
        for (const std::uint64_t each : sum) *out++ = static_cast<std::uint8_t>((each + count / 2) / count);
      }
    }
  }
  return to;
}

int encodeJPEG(const Bytes& pixels, int width, int height, bool grey, int quality, std::string& file) {
  std::string path;
  if (const int error = vnkTmpName(path, "jpg")) return error;
  const auto write = [&] {
    std::unique_ptr<VNKImageOutput> output;
    if (const int error = VNKImageOutput::Create(VNKImageFormat::JPEG, path, output)) return error;
    output->jpegQuality = quality;
    VNKImagePage page;
    page.width = width;
    page.height = height;
    page.kind = grey ? VNKPixelKind::Grey : VNKPixelKind::RGB;
    if (const int error = output->Begin(page)) return error;
    const std::size_t row = vnkPixelRowBytes(page.kind, width);
    for (int y = 0; y < height; ++y) {
      if (const int error = output->WriteRow(&pixels[row * static_cast<std::size_t>(y)])) return error;
    }
    if (const int error = output->End()) return error;
    return vnkReadFile(path, file);
  };
  const int error = write();
  vnkUnlink(path);
  return error;
}

}  // namespace

int DKImageResampler::make(DKPage* page, const DKImage* image, int width, int height, bool grey, bool jpeg, int quality,
                           Result& result) const {
  result = {width, height, nullptr, 0};
  DKDoc* doc = page->doc;
  int columns = 0, rows = 0;
  if (!dkImageGetSize(image->stream, columns, rows)) return 0;
  const std::shared_ptr<const DKPixels> pixels = dkImageLoad(doc, image, columns, rows);
  if (!pixels || pixels->rgb.empty() || pixels->channels != 3) return 0;
  const Bytes small = shrink(*pixels, width, height, grey);
  std::string content(small.begin(), small.end());
  if (jpeg) {
    if (const int error = encodeJPEG(small, width, height, grey, quality, content)) return error;
  }
  DKDict* dict = dkDictCopy(doc, doc->pool, image->stream->dict);
  dkDictRemove(dict, DKN.Decode);
  dkDictPut(dict, DKN.Width, DKObj(std::int64_t{width}));
  dkDictPut(dict, DKN.Height, DKObj(std::int64_t{height}));
  dkDictPut(dict, DKN.BitsPerComponent, DKObj(std::int64_t{8}));
  dkDictPut(dict, DKN.ColorSpace, DKObj(grey ? DKN.DeviceGray : DKN.DeviceRGB));
  DKStream* stream = dkStreamCreate(doc, doc->pool, dict, content, !jpeg);
  if (jpeg) dkDictPut(dict, DKN.Filter, DKObj(DKN.DCTDecode));
  if (stream->length >= image->stream->length) return 0;
  result.stream = stream;
  result.ref = dkDocAddObj(doc, DKObj(stream));
  return 0;
}

int DKImageResampler::Resample(DKPage* page, DKImage* image) {
  DKImageInfo info;
  if (!image->ref || !dkImageGetInfo(page->doc, image, info)) return 0;
  const DKDict* dict = image->stream->dict;
  if (info.bits == 1) return ++masks, 0;
  using Family = DKColourSpace::Family;
  const bool plain = info.space && (info.space->family == Family::Gray || info.space->family == Family::RGB ||
                                    info.space->family == Family::ICC);
  // A colour that is left out would not be found again, and a matte belongs to the old pixels.
  const bool special = dkDictGet(dict, DKN.Mask).type == DKType::Array ||
                       dkDictFind(dkDictGetDict(dict, DKN.SMask), dkNameCreate("Matte"));
  if (!plain || info.space->components == 4 || special) return ++others, 0;
  const bool isGrey = info.space->components == 1;
  const DKResampleClass& wanted = isGrey ? settings_.grey : settings_.colour;
  if (!wanted.wanted) return 0;
  const double dpi = std::max(info.dpiX, info.dpiY);
  const bool coarser = wanted.limit > 0 && dpi > wanted.limit;
  const bool grey = isGrey || settings_.toGrey;
  if (!coarser && wanted.format == DKResampleClass::Unchanged && grey == isGrey) return 0;

  const double scale = coarser ? wanted.limit / dpi : 1;
  const int width = std::max(1, static_cast<int>(std::lround(info.columns * scale)));
  const int height = std::max(1, static_cast<int>(std::lround(info.rows * scale)));
  Result result{};
  const auto [first, last] = made_.equal_range(image->stream);
  const auto known = std::find_if(
      first, last, [&](const auto& each) { return each.second.width == width && each.second.height == height; });
  if (known != last) {
    result = known->second;
  } else {
    const bool wasJPEG = info.filter == DKN.DCTDecode || info.filter == DKN.JPXDecode;
    const bool jpeg =
        wanted.format == DKResampleClass::JPEG || (wanted.format == DKResampleClass::Unchanged && wasJPEG);
    if (const int error = make(page, image, width, height, grey, jpeg, wanted.quality, result)) return error;
    made_.emplace(image->stream, result);
  }
  if (!result.ref) return 0;
  image->stream = result.stream;
  image->ref = result.ref;
  dkVisSetChanged(page, image);
  ++resampled;
  return 0;
}
