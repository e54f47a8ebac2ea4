/*
 * Cuts images down to what can be seen of them, averages their pixels to a lower resolution and
 * encodes them again. wishFor settles what should become of an image at one place, and makeData
 * turns that wish into data. Resample gives one place a new stream, shared through copies_ with
 * places that want the same, while Note gathers wishes and Finish overwrites the streams
 * themselves. So Finish has to come after the last Note, when the largest size wanted of each
 * stream is known.
 */
#include "dkd/visual/dkresample.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "dkd/content/dkcolour.h"
#include "dkd/content/dkimage.h"
#include "dkd/content/dkimagecodecs.h"
#include "dkd/content/dkimagedata.h"
#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkfilters.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Format = DKResampleClass::Format;

constexpr int kLeastPixels = 50;  // along both sides; there is nothing to gain from smaller images
constexpr int kSparePixels = 10;  // that stay around what is seen of an image, as its edges are smoothed

struct Samples {
  const Bytes& bytes;
  int width, height, channels;
};
// Right and bottom are the first column and row that no longer belong to it.
struct Area {
  int left, top, right, bottom;
};

// Each new pixel is the mean of the old ones that it covers.
Bytes shrink(const Samples& from, const Area& area, int width, int height) {
  constexpr std::size_t kMostChannels = 4;
  const auto channels = static_cast<std::size_t>(from.channels);
  Bytes to(static_cast<std::size_t>(width) * static_cast<std::size_t>(height) * channels);
  std::uint8_t* out = to.data();
  // The old pixel at which new pixel i begins. Ten columns made into four begin at 0, 2, 5 and 7
  // and end at 10, so neighbours share an edge and no old pixel is left out or counted twice. The
  // product is taken in 64 bits, as it can exceed an int.
  const auto edge = [](int i, int first, int last, int now) {
    return first + static_cast<int>(std::int64_t{i} * (last - first) / now);
  };
  for (int y = 0; y < height; ++y) {
    // Where the area has fewer rows than are wanted, two edges can coincide; one row is taken all
    // the same, else the mean would divide by zero.
    const int top = edge(y, area.top, area.bottom, height),
              bottom = std::max(edge(y + 1, area.top, area.bottom, height), top + 1);
    for (int x = 0; x < width; ++x) {
      const int left = edge(x, area.left, area.right, width),
                right = std::max(edge(x + 1, area.left, area.right, width), left + 1);
      std::uint64_t sum[kMostChannels] = {};
      for (int row = top; row < bottom; ++row) {
        const std::size_t first = static_cast<std::size_t>(row) * static_cast<std::size_t>(from.width);
        const std::uint8_t* sample = &from.bytes[(first + static_cast<std::size_t>(left)) * channels];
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

// Works in place: pixel i is written at i and read from 3i onwards, so nothing is overwritten
// before it is read. The weights add up to 1000 and the 500 rounds, so white stays (255000 + 500)
// / 1000 = 255.
void makeGrey(Bytes& rgb) {
  for (std::size_t i = 0; i < rgb.size() / 3; ++i)
    rgb[i] = static_cast<std::uint8_t>((rgb[3 * i] * 299 + rgb[3 * i + 1] * 587 + rgb[3 * i + 2] * 114 + 500) / 1000);
  rgb.resize(rgb.size() / 3);
}

// Rows of a bit a pixel, 1 for white.
std::string makeBits(const Bytes& grey, int width) {
  const auto columns = static_cast<std::size_t>(width), rowBytes = (columns + 7) / 8;
  std::string rows(grey.size() / columns * rowBytes, '\0');
  for (std::size_t i = 0; i < grey.size(); ++i) {
    const std::size_t x = i % columns;
    // The leftmost pixel is the highest bit. Column 10 sets 0x80 >> 2 = 0x20 in the second byte of
    // its row; the bits of darker pixels stay 0.
    if (grey[i] >= 128) rows[i / columns * rowBytes + x / 8] |= static_cast<char>(0x80 >> x % 8);
  }
  return rows;
}

bool isFax(Format format) {
  return format == Format::Group3 || format == Format::Group4;
}

}  // namespace

// What takes the place of an image's data. None when the image cannot be read.
int DKImageResampler::makeData(DKDoc* doc, const DKImage* image, const Wish& wish, DKImageData& made) {
  int columns = 0, rows = 0;
  // Success with no bytes in `made` tells the callers to leave the image alone; the same goes for
  // pixels that can't be loaded.
  if (!dkImageGetSize(image->stream, columns, rows)) return 0;
  const bool inks = wish.kind == VNKPixelKind::CMYK;
  const std::shared_ptr<const DKPixels> pixels =
      dkImageLoad(doc, image, columns, rows, inks ? DKPixelUse::Press : DKPixelUse::Colours);
  if (!pixels || pixels->rgb.empty()) return 0;
  // A finer mask has made the pixels as fine.
  const auto place = [](int at, int now, int was) { return static_cast<int>(std::int64_t{at} * now / was); };
  const Part& part = wish.part;
  // The part counts in the image's own pixels, and the loaded ones can be more. With 100 columns
  // loaded as 300, a part that begins at 10 begins at 30 here.
  const int left = place(part.left, pixels->width, columns), top = place(part.top, pixels->height, rows);
  const Area area{left, top, std::max(place(part.left + part.width, pixels->width, columns), left + 1),
                  std::max(place(part.top + part.height, pixels->height, rows), top + 1)};
  Bytes small = shrink({pixels->rgb, pixels->width, pixels->height, pixels->channels}, area, wish.width, wish.height);
  // A mask is stretched over the same square as its image, so it still fits when merely the number
  // of pixels changes. Once the image is cut, the mask has to lose the same edges.
  if (wish.cuts && !pixels->alpha.empty())
    made.alpha = shrink({pixels->alpha, pixels->width, pixels->height, 1}, area, wish.width, wish.height);
  if (wish.kind == VNKPixelKind::Grey || wish.kind == VNKPixelKind::Bits) makeGrey(small);
  if (inks) {
    for (std::uint8_t& each : small) each = static_cast<std::uint8_t>(255 - each);
  }
  made.width = wish.width;
  made.height = wish.height;
  made.bits = wish.kind == VNKPixelKind::Bits ? 1 : 8;
  // Inks were not converted, so their profile still holds.
  if (!inks) made.colours = DKObj(wish.kind == VNKPixelKind::RGB ? DKN.DeviceRGB : DKN.DeviceGray);
  if (isFax(wish.format)) {
    made.data = dkFaxPack(makeBits(small, wish.width), wish.width, wish.height, wish.format == Format::Group4);
  } else if (wish.format == Format::JPEG) {
    made.data.filter = DKN.DCTDecode;
    return dkJPEGEncode(small.data(), wish.width, wish.height, wish.kind, wish.quality, made.data.bytes);
  } else {
    made.data = {dkFlateEncode({reinterpret_cast<const char*>(small.data()), small.size()}), DKN.FlateDecode};
  }
  return 0;
}

// As far as the boxes of its clips and the page tell. False when that is all of it; where it is nothing, one pixel
// stays for the object's sake.
bool DKImageResampler::findVisiblePart(const DKPage* page, const DKImage* image, Part& part) {
  const Part whole = part;
  Rect seen;
  DKMatrix toImage;
  // An image squashed to a line has no way back from the page to its pixels; it counts as wholly
  // visible.
  if (!calcInverseMatrix(toImage, image->matrix)) return false;
  part = {0, 0, 1, 1};
  if (dkVisGetVisibleRect(page, image, seen)) {
    const Rect box = rectFromQuad(dkQuadTransform(quadFromRect(seen), toImage));  // within the unit square
    // Of 200 columns, a box from 0.25 to 0.5 gives 50 - 10 = 40 and 100 + 10 = 110, that is left
    // 40 and width 70. Clamping keeps the spare pixels from reaching over the edge.
    const auto pixel = [](double place, int spare, int size) {
      return static_cast<int>(std::clamp<double>(std::round(place * size) + spare, 0, size));
    };
    const int left = pixel(box.left, -kSparePixels, whole.width), right = pixel(box.right, kSparePixels, whole.width),
              top = pixel(1 - box.top, -kSparePixels, whole.height),
              bottom = pixel(1 - box.bottom, kSparePixels, whole.height);
    if (right > left && bottom > top) part = {left, top, right - left, bottom - top};
  }
  return part != whole;
}

// JPEG 2000 data may know their colours themselves. With four components they can have opacity or be inks.
static const DKColourSpace* spaceOfData(const DKImage* image) {
  DKStreamData data;
  DKSamples size;
  // A failure to decode doesn't stop the run: the error is cleared, the space stays unknown and
  // wishFor leaves the image as it is.
  if (dkStreamDecode(image->stream, data) != 0 || data.imageFilter != DKN.JPXDecode) return vnkErrorClear(), nullptr;
  if (!dkJPXReadSize(data.bytes, size) || (size.components != 1 && size.components != 3)) return nullptr;
  return dkColourDevice(size.components == 1 ? DKColourSpace::Family::Gray : DKColourSpace::Family::RGB);
}

// False for images that stay as they are whatever is wanted.
bool DKImageResampler::wishFor(const DKPage* page, const DKImage* image, Wish& wish) {
  DKImageInfo info;
  if (!image->ref || !dkImageGetInfo(page->doc, image, info)) return false;
  const DKDict* dict = image->stream->dict;
  if (!info.space && info.filter == DKN.JPXDecode) info.space = spaceOfData(image);
  using Family = DKColourSpace::Family;
  const bool plain = info.space && (info.space->family == Family::Gray || info.space->family == Family::RGB ||
                                    info.space->family == Family::CMYK || info.space->family == Family::ICC);
  // A colour that is left out would not be found again, a matte belongs to the old pixels, and opacity that lies within
  // the data would go with them.
  const bool special = dkDictGet(dict, DKN.Mask).type == DKType::Array ||
                       dkDictFind(dkDictGetDict(dict, DKN.SMask), dkNameCreate("Matte")) ||
                       dkDictGetInt(dict, dkNameCreate("SMaskInData")) != 0;
  if (!plain || special || (info.bits == 1 && info.space->components == 4)) return kept.insert(image->stream), false;

  const bool isGrey = info.space->components == 1, isMono = isGrey && info.bits == 1;
  // The class goes by what the image is now, so a colour image that becomes grey still follows the
  // settings for colour.
  const DKResampleClass& wanted = isMono ? settings_.mono : isGrey ? settings_.grey : settings_.colour;
  if (!wanted.wanted) return false;
  wish.part = {0, 0, info.columns, info.rows};
  wish.cuts = settings_.cut && findVisiblePart(page, image, wish.part);
  // The finer direction counts: at 300 by 200 dots and a limit of 150 the scale is 0.5 for both
  // sides, and 600 by 400 pixels become 300 by 200.
  const double dpi = std::max(info.dpiX, info.dpiY);
  const bool large = std::min(info.columns, info.rows) >= kLeastPixels;
  const bool coarser = large && wanted.limit > 0 && dpi > wanted.limit;
  const double scale = coarser ? wanted.limit / dpi : 1;
  wish.width = std::max(1, static_cast<int>(std::lround(wish.part.width * scale)));
  wish.height = std::max(1, static_cast<int>(std::lround(wish.part.height * scale)));
  wish.kind = isMono                        ? VNKPixelKind::Bits
              : isGrey || settings_.toGrey  ? VNKPixelKind::Grey
              : info.space->components == 4 ? VNKPixelKind::CMYK
                                            : VNKPixelKind::RGB;
  const bool wasJPEG = info.filter == DKN.DCTDecode || info.filter == DKN.JPXDecode;
  // Where no format is asked for, the old data decide: JPEG and JPEG 2000 become JPEG, and the
  // rest is packed without loss.
  wish.format = wanted.format != Format::Unchanged ? wanted.format
                : isMono                           ? Format::Group4
                : wasJPEG                          ? Format::JPEG
                                                   : Format::ZIP;
  wish.quality = wanted.quality;
  wish.changes = wish.cuts || coarser || (large && wanted.format != Format::Unchanged) || (settings_.toGrey && !isGrey);
  return true;
}

int DKImageResampler::Resample(DKPage* page, DKImage* image) {
  DKDoc* doc = page->doc;
  Wish wish;
  if (!dkPageIsEditable(page, image) || !wishFor(page, image, wish) || !wish.changes) return 0;
  // The pages that draw the same get the same.
  const auto [copy, fresh] = copies_.try_emplace({image->stream, wish.part, wish.width, wish.height}, nullptr);
  if (fresh) {
    DKImageData data;
    if (const int error = makeData(doc, image, wish, data)) return error;
    // A cut counts even if the data don't get smaller, since it is to take the hidden part out.
    if (data.data.bytes.empty() || (!wish.cuts && data.data.bytes.size() >= image->stream->length)) return 0;
    copy->second = dkStreamCreate(doc, doc->pool, dkDictCopy(doc, doc->pool, image->stream->dict), {});
    dkImageSetData(copy->second, data);
    dkDocAddObj(doc, DKObj(copy->second));
    ++resampled;
  }
  if (!copy->second) return 0;
  if (wish.cuts) {
    // The size is that of the old stream, so this has to come before image->stream changes.
    int columns = 0, rows = 0;
    dkImageGetSize(image->stream, columns, rows);
    const Part& part = wish.part;
    const double across = 1.0 / columns, down = 1.0 / rows;
    // New data fill the whole unit square, so that square is first moved onto the part. For
    // columns 40 to 110 of 200 and the upper 50 of 100 rows the matrix is {0.35, 0, 0, 0.5, 0.2,
    // 0.5}.
    image->matrix = dkMatrixConcat(
        {part.width * across, 0, 0, part.height * down, part.left * across, 1 - (part.top + part.height) * down},
        image->matrix);
    dkVisUpdateBounds(image);
  }
  image->stream = copy->second;
  image->ref = copy->second->dict->ref;
  dkVisSetChanged(page, image);
  return 0;
}

// The largest place of an image decides.
int DKImageResampler::Note(DKPage* page, DKImage* image) {
  Wish wish;
  const bool plain = wishFor(page, image, wish);
  // A cut belongs to one place on one page, whereas Finish changes data that several places can
  // share, so it can't wait.
  if (plain && wish.cuts) return Resample(page, image);
  const auto [known, fresh] = wishes_.try_emplace(image->stream, plain ? wish : Wish());
  // A place that needs no change wishes for the full width and so wins: 600 columns drawn at 300
  // and at 100 dots with a limit of 150 wish for 300 and 600, and stay at 600.
  if (!fresh && plain && wish.width > known->second.width) known->second = wish;
  return 0;
}

int DKImageResampler::Finish(DKDoc* doc, VNKProgress* progress) {
  for (const auto& [stream, wish] : wishes_) {
    // The wishes share half of the total between them. Stopping here leaves changed what was
    // changed before.
    if (progress && progress->Add(progress->total() / 2 / static_cast<double>(wishes_.size()))) return VNK_CANCEL;
    if (!wish.changes) continue;
    const DKImage image = dkImageOfStream(stream);
    DKImageData data;
    if (const int error = makeData(doc, &image, wish, data)) return error;
    if (data.data.bytes.empty() || data.data.bytes.size() >= stream->length) continue;
    dkImageSetData(stream, data);
    dkDocSetModified(doc);
    ++resampled;
  }
  return 0;
}
