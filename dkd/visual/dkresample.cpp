#include "dkd/visual/dkresample.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "dkd/content/dkcolour.h"
#include "dkd/content/dkimage.h"
#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkfilters.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisuals.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkimageout.h"
#include "global/vnkprogress.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// Each new pixel is the mean of the old ones that it covers, in as many channels as these have.
Bytes shrink(const DKPixels& from, int width, int height) {
  constexpr std::size_t kMost = 4;
  const auto channels = static_cast<std::size_t>(from.channels);
  Bytes to(static_cast<std::size_t>(width) * static_cast<std::size_t>(height) * channels);
  std::uint8_t* out = to.data();
  const auto edge = [](int i, int old, int now) { return static_cast<int>(std::int64_t{i} * old / now); };
  for (int y = 0; y < height; ++y) {
    const int top = edge(y, from.height, height), bottom = std::max(edge(y + 1, from.height, height), top + 1);
    for (int x = 0; x < width; ++x) {
      const int left = edge(x, from.width, width), right = std::max(edge(x + 1, from.width, width), left + 1);
      std::uint64_t sum[kMost] = {};
      for (int row = top; row < bottom; ++row) {
        const std::size_t first = static_cast<std::size_t>(row) * static_cast<std::size_t>(from.width);
        const std::uint8_t* sample = &from.rgb[(first + static_cast<std::size_t>(left)) * channels];
        for (int column = left; column < right; ++column) {
          for (std::size_t i = 0; i < channels; ++i) sum[i] += *sample++;
        }
      }
      const auto count = static_cast<std::uint64_t>(bottom - top) * static_cast<std::uint64_t>(right - left);
      for (std::size_t i = 0; i < channels; ++i) *out++ = static_cast<std::uint8_t>((sum[i] + count / 2) / count);
    }
  }
  return to;
}

void makeGrey(Bytes& rgb) {
  for (std::size_t i = 0; i < rgb.size() / 3; ++i)
    rgb[i] = static_cast<std::uint8_t>((rgb[3 * i] * 299 + rgb[3 * i + 1] * 587 + rgb[3 * i + 2] * 114 + 500) / 1000);
  rgb.resize(rgb.size() / 3);
}

int encodeJPEG(const Bytes& pixels, int width, int height, VNKPixelKind kind, int quality, std::string& file) {
  std::string path;
  if (const int error = vnkTmpName(path, "jpg")) return error;
  const auto write = [&] {
    std::unique_ptr<VNKImageOutput> output;
    if (const int error = VNKImageOutput::Create(VNKImageFormat::JPEG, path, output)) return error;
    output->jpegQuality = quality;
    output->jpegKeepsInks = true;
    VNKImagePage page;
    page.width = width;
    page.height = height;
    page.kind = kind;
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

// What takes the place of an image's data, encoded for JPEG and else as plain samples.
struct NewData {
  std::string content;
  int width, height;
  VNKPixelKind kind;
  bool jpeg;
};

// No content when the image cannot be read.
int makeData(DKDoc* doc, const DKImage* image, int quality, NewData& data) {
  int columns = 0, rows = 0;
  if (!dkImageGetSize(image->stream, columns, rows)) return 0;
  const bool inks = data.kind == VNKPixelKind::CMYK;
  const std::shared_ptr<const DKPixels> pixels = dkImageLoad(doc, image, columns, rows, inks);
  if (!pixels || pixels->rgb.empty()) return 0;
  Bytes small = shrink(*pixels, data.width, data.height);
  if (data.kind == VNKPixelKind::Grey) makeGrey(small);
  if (inks) {
    for (std::uint8_t& each : small) each = static_cast<std::uint8_t>(255 - each);
  }
  if (data.jpeg) return encodeJPEG(small, data.width, data.height, data.kind, quality, data.content);
  data.content.assign(small.begin(), small.end());
  return 0;
}

void putData(DKStream* stream, const NewData& data) {
  DKDict* dict = stream->dict;
  dkDictRemove(dict, DKN.Decode);
  dkDictPut(dict, DKN.Width, DKObj(std::int64_t{data.width}));
  dkDictPut(dict, DKN.Height, DKObj(std::int64_t{data.height}));
  dkDictPut(dict, DKN.BitsPerComponent, DKObj(std::int64_t{8}));
  // Inks were not converted, so their profile still holds.
  if (data.kind != VNKPixelKind::CMYK)
    dkDictPut(dict, DKN.ColorSpace, DKObj(data.kind == VNKPixelKind::Grey ? DKN.DeviceGray : DKN.DeviceRGB));
  dkStreamSetContent(stream, data.content, !data.jpeg);
  if (data.jpeg) dkDictPut(dict, DKN.Filter, DKObj(DKN.DCTDecode));
}

// What the data take in the file, about: samples are deflated there.
bool isSmaller(const NewData& data, const DKStream* old) {
  return !data.content.empty() && (data.jpeg ? data.content.size() : dkFlateEncode(data.content).size()) < old->length;
}

}  // namespace

// False for images that stay as they are whatever is wanted.
bool DKImageResampler::wishFor(DKDoc* doc, const DKImage* image, Wish& wish) {
  DKImageInfo info;
  if (!image->ref || !dkImageGetInfo(doc, image, info)) return false;
  const DKDict* dict = image->stream->dict;
  if (info.bits == 1) return ++masks, false;
  using Family = DKColourSpace::Family;
  const bool plain = info.space && (info.space->family == Family::Gray || info.space->family == Family::RGB ||
                                    info.space->family == Family::CMYK || info.space->family == Family::ICC);
  // A colour that is left out would not be found again, a matte belongs to the old pixels, and opacity that lies within
  // the data would go with them.
  const bool special = dkDictGet(dict, DKN.Mask).type == DKType::Array ||
                       dkDictFind(dkDictGetDict(dict, DKN.SMask), dkNameCreate("Matte")) ||
                       dkDictGetInt(dict, dkNameCreate("SMaskInData")) != 0;
  if (!plain || special) return ++others, false;
  const bool isGrey = info.space->components == 1;
  const DKResampleClass& wanted = isGrey ? settings_.grey : settings_.colour;
  if (!wanted.wanted) return false;
  const double dpi = std::max(info.dpiX, info.dpiY);
  const bool coarser = wanted.limit > 0 && dpi > wanted.limit, wasJPEG = info.filter == DKN.DCTDecode;
  const double scale = coarser ? wanted.limit / dpi : 1;
  wish.width = std::max(1, static_cast<int>(std::lround(info.columns * scale)));
  wish.height = std::max(1, static_cast<int>(std::lround(info.rows * scale)));
  wish.kind = isGrey || settings_.toGrey    ? VNKPixelKind::Grey
              : info.space->components == 4 ? VNKPixelKind::CMYK
                                            : VNKPixelKind::RGB;
  wish.jpeg = wanted.format == DKResampleClass::JPEG ||
              (wanted.format == DKResampleClass::Unchanged && (wasJPEG || info.filter == DKN.JPXDecode));
  wish.quality = wanted.quality;
  wish.changes = coarser || wanted.format != DKResampleClass::Unchanged || (settings_.toGrey && !isGrey);
  return true;
}

int DKImageResampler::Resample(DKPage* page, DKImage* image) {
  DKDoc* doc = page->doc;
  if (!dkPageIsEditable(page, image)) return 0;
  Wish wish;
  if (!wishFor(doc, image, wish) || !wish.changes) return 0;
  NewData data{{}, wish.width, wish.height, wish.kind, wish.jpeg};
  if (const int error = makeData(doc, image, wish.quality, data)) return error;
  if (!isSmaller(data, image->stream)) return 0;
  DKStream* stream = dkStreamCreate(doc, doc->pool, dkDictCopy(doc, doc->pool, image->stream->dict), {});
  putData(stream, data);
  image->stream = stream;
  image->ref = dkDocAddObj(doc, DKObj(stream));
  dkVisSetChanged(page, image);
  ++resampled;
  return 0;
}

// The largest place of an image decides.
void DKImageResampler::Note(DKPage* page, const DKImage* image) {
  const auto known = wishes_.find(image->stream);
  const int masksBefore = masks, othersBefore = others;
  Wish wish;
  const bool plain = wishFor(page->doc, image, wish);
  if (known == wishes_.end()) {
    wishes_.emplace(image->stream, plain ? wish : Wish());
    return;
  }
  masks = masksBefore;  // each image counts once
  others = othersBefore;
  if (plain && wish.width > known->second.width) known->second = wish;
}

int DKImageResampler::Finish(DKDoc* doc, VNKProgress* progress) {
  for (const auto& [stream, wish] : wishes_) {
    if (progress && progress->Add(progress->total() / 2 / static_cast<double>(wishes_.size()))) return VNK_CANCEL;
    if (!wish.changes) continue;
    DKImage image;
    image.kind = DKVisualKind::Image;
    image.stream = stream;
    image.ref = stream->dict->ref;
    NewData data{{}, wish.width, wish.height, wish.kind, wish.jpeg};
    if (const int error = makeData(doc, &image, wish.quality, data)) return error;
    if (!isSmaller(data, stream)) continue;
    putData(stream, data);
    dkDocSetModified(doc);
    ++resampled;
  }
  return 0;
}
