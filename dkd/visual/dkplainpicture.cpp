/*
 * Judges pictures in four separate steps, from what the dictionary says down to the pixels. The
 * first asks whether dictionary and encoded data agree and leave other programs no room to read
 * them differently; the second, whether decoded data fill all rows and stay in the palette. The
 * third asks whether the last few stored bytes matter, the fourth whether the picture has too much
 * fine pattern to be made smaller. No state is kept between calls, and the last two take a picture
 * that is already loaded.
 */
#include "dkd/visual/dkplainpicture.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string>
#include <string_view>
#include <vector>

#include "dkd/content/dkcolour.h"
#include "dkd/content/dkimage.h"
#include "dkd/content/dkimagecodecs.h"
#include "dkd/file/dkfilters.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkvisual.h"
#include "global/vnkutils.h"

namespace {

// Whether the data of a black-and-white picture are as large as that, and of one kind for all programs.
bool isWholeScan(const DKStream* image, DKName filter, std::int64_t width, std::int64_t height) {
  DKStreamData data;
  if (dkStreamDecode(image, data) != 0 || !dkImageCheckSize(width, height)) return false;
  const DKDict* parameters = data.imageParameters;
  std::string rows;
  if (filter == DKN.JBIG2Decode) {
    DKStreamData shared;
    if (const DKStream* globals = dkDictGet(parameters, DKN.JBIG2Globals).asStream()) dkStreamDecode(globals, shared);
    int columns = 0, high = 0;
    bool whole = false;
    return dkJBIG2Decode(data.bytes, shared.bytes, rows, columns, high, &whole) == 0 && whole && columns == width &&
           high == height;
  }
  // A missing key passes, as its default holds; a value of another type fails, since programs
  // differ in what they make of it.
  const auto isOf = [parameters](DKName key, DKType type) {
    const DKObj value = dkDictGet(parameters, key);
    return value.isNull() || value.type == type;
  };
  const DKFaxParameters fax = dkFaxParameters(parameters, static_cast<int>(height));
  const std::int64_t said = dkDictGetInt(parameters, DKN.Rows);
  // Groups with K above 0 are refused. Rows may be missing or 0, but otherwise has to repeat the
  // height. Each row is filled up to whole bytes, so 10 pixels take (10 + 7) / 8 = 2.
  return isOf(DKN.K, DKType::Int) && isOf(DKN.Columns, DKType::Int) && isOf(DKN.Rows, DKType::Int) &&
         isOf(DKN.EndOfLine, DKType::Bool) && isOf(DKN.EncodedByteAlign, DKType::Bool) &&
         isOf(DKN.EndOfBlock, DKType::Bool) && isOf(DKN.BlackIs1, DKType::Bool) && (said == 0 || said == height) &&
         fax.columns == width && (fax.k < 0 ? !fax.endOfLine : fax.k == 0 && !fax.byteAlign) &&
         dkFaxDecode(data.bytes, rows, static_cast<std::size_t>((width + 7) / 8 * height), fax);
}

// In bytes.
double rowOfPicture(const DKDict* dict, const DKColourSpace* space) {
  const double bits =
      dkDictGetReal(dict, DKN.BitsPerComponent, 1) * (space ? static_cast<double>(space->components) : 1);
  // Never below zero, because a caller turns the result into an unsigned size. Ten pixels of three
  // 8-bit components give 30 bytes, and ten of one bit give 2.
  return std::max(std::ceil(dkDictGetReal(dict, DKN.Width) * bits / 8), 0.0);
}

// Rows are rounded up before they are multiplied: 10 by 3 pixels of one bit need 6 bytes, not 4.
double sizeOfPicture(const DKDict* dict, const DKColourSpace* space) {
  return rowOfPicture(dict, space) * dkDictGetReal(dict, DKN.Height);
}

// Of the two notes that tell the colours of JPEG data some programs follow the first one, and others the second.
bool tellsOneKind(std::string_view data) {
  // Both are counted from the length field, which comes right behind the two bytes of the mark.
  constexpr std::size_t kLength = 2, kKind = 13;  // behind the mark
  bool simple = false, plain = false;
  // Goes from segment to segment behind the opening mark, and stops where the scan begins or no
  // mark stands. The length counts its own two bytes but not the mark, so a length of 16 moves on
  // by 18.
  for (std::size_t at = 2; at + 4 < data.size() && data[at] == '\xFF' && data[at + 1] != '\xDA';) {
    const std::string_view part = data.substr(at + 2);
    simple |= part.substr(kLength).starts_with("JFIF");
    plain |= part.substr(kLength).starts_with("Adobe") && part.size() > kKind && part[kKind] == 0;
    at += 2 + vnkReadU16BE(reinterpret_cast<const unsigned char*>(part.data()));
  }
  return !(simple && plain);
}

// Whether JPEG 2000 data end where they should, and tell no other kind of colours than the picture has.
bool isWholeJPX(std::string_view data, int channels) {
  // The first two are counted from the letters "colr", and the kind is the last byte of a
  // four-byte number. It is looked at only if the method is 1, which means a numbered colour
  // space.
  constexpr std::size_t kMethod = 4, kKind = 10, kMostBehind = 16;
  const std::size_t colours = data.find("colr");
  const bool told = colours != data.npos && colours + kKind < data.size() && data[colours + kMethod] == 1;
  const std::string_view kinds = channels == 1 ? "\x11" : channels == 3 ? "\x10\x12" : "\x0C";  // grey; RGB, YCC; CMYK
  constexpr std::string_view kBegin = "\xFF\x4F\xFF\x51";
  const std::size_t begin = data.find(kBegin);
  // The codestream must lie inside a wrapper, hence not at 0, and there may be just one. Its end
  // mark has to be within the last 16 bytes, so a little padding is allowed.
  return (!told || kinds.find(data[colours + kKind]) != kinds.npos) && begin > 0 && begin != data.npos &&
         data.find(kBegin, begin + 1) == data.npos &&
         data.find("\xFF\xD9", data.size() - std::min(data.size(), kMostBehind)) != data.npos;
}

// A palette may end before the numbers do that stand in the data.
bool isInPalette(const DKDict* image, std::string_view data, std::size_t row) {
  const DKArray* space = dkDictGetArray(image, DKN.ColorSpace);
  const std::int64_t bits = dkDictGetInt(image, DKN.BitsPerComponent, 8), last = dkArrayGet(space, 2).asInt(),
                     width = dkDictGetInt(image, DKN.Width);
  // With 4 bits and a last entry of 15 or more no value can fall outside, so the pixels need not
  // be read.
  if (!dkArrayGet(space, 0).isName(DKN.Indexed) || bits < 1 || bits > 8 || last >= (1 << bits) - 1) return true;
  // Goes through whole rows only; a row of 0 bytes would never move on. The filling bits behind
  // the last pixel of a row are not tested.
  for (std::size_t begin = 0; row > 0 && begin + row <= data.size(); begin += row)
    for (std::int64_t i = 0; i < width; ++i) {
      const auto byte = static_cast<unsigned char>(data[begin + static_cast<std::size_t>(i * bits / 8)]);
      // Pixels begin at the high bits. With 4 bits and a last entry of 9, the byte 0xA3 gives 10
      // first, which is outside, and then 3.
      if ((byte >> (8 - bits - i * bits % 8) & ((1 << bits) - 1)) > last) return false;
    }
  return true;
}

}  // namespace

// The space may be null and is then loaded from the dictionary. The tests build on each other:
// later ones use the space and the channel count that earlier ones have made sure of.
bool dkPictureIsPlain(DKDoc* doc, const DKStream* image, const DKColourSpace* space) {
  const DKDict* dict = image->dict;
  const std::vector<DKFilterStep> filters = dkStreamFilters(dict);
  const DKName last = filters.empty() ? nullptr : filters.back().name;
  const bool stencil = dkDictGet(dict, DKN.ImageMask).asBool();
  const DKObj colours = dkDictGet(dict, DKN.ColorSpace), mask = dkDictGet(dict, DKN.Mask);
  // A depth of 0 means that none was given. The tests at the end refuse it, so only stencils and
  // JPEG 2000 data may leave it out.
  const std::int64_t width = dkDictGetInt(dict, DKN.Width), height = dkDictGetInt(dict, DKN.Height),
                     bits = dkDictGetInt(dict, DKN.BitsPerComponent, stencil ? 1 : 0);
  if (!space) space = dkColourLoadSpace(doc, colours, nullptr);
  DKStreamData data;
  DKSamples samples;
  if (last == DKN.JPXDecode) {  // the data have colours of their own, and some programs follow these
    const bool known = dkStreamDecode(image, data) == 0 && dkJPXReadSize(data.bytes, samples);
    // Without a colour space three channels are expected, and one is accepted below. A space that
    // cannot be loaded gives 0, so that the counts do not match.
    const int channels = !known || colours.isNull() ? 3 : space ? static_cast<int>(space->components) : 0;
    return known && isWholeJPX(data.bytes, samples.components) && !stencil && !mask.asArray() &&
           samples.width == width && samples.height == height &&
           (samples.components == channels || (colours.isNull() && samples.components == 1));
  }
  // From here on the space is null for stencils at most, which the lines below rely on.
  if (width <= 0 || height <= 0 || (!stencil && !(space && space->marks()))) return false;
  const std::size_t channels = stencil ? 1 : space->components;
  // Of each channel the least and the greatest value.
  const double most = std::exp2(static_cast<double>(bits ? bits : 8)) - 1;
  // A missing array passes. Otherwise RGB needs six numbers, for example, and what is not a number
  // becomes -1 and fails. A negative limit leaves the values themselves untested.
  const auto hasPairs = [&](const DKArray* array, double highest) {
    return !array || (array->count == 2 * channels &&
                      (highest < 0 || std::all_of(array->begin(), array->end(), [&](const DKObj& each) {
                         const double value = dkDocResolve(doc, each).asReal(-1);
                         return value >= 0 && value <= highest;
                       })));
  };
  // Two different ends of each channel.
  const DKArray* ends = dkDictGetArray(dict, DKN.Decode);
  // For a stencil the sum must be 1 and the product 0, which leaves just [0 1] and [1 0]. An odd
  // number at the end is caught by the count in hasPairs.
  for (std::uint32_t i = 0; i + 1 < dkArrayGetCount(ends); i += 2)
    if (const double from = dkArrayGet(ends, i).asReal(), to = dkArrayGet(ends, i + 1).asReal();
        from == to || (stencil && from + to != 1) || (stencil && from * to != 0))
      return false;
  const DKDict* cover = dkDictGetDict(dict, DKN.SMask);
  if (cover && !dkDictGet(cover, DKN.ColorSpace).isName(DKN.DeviceGray)) return false;
  // A mask must not have a mask itself.
  for (const DKDict* each : std::array<const DKDict*, 2>{cover, mask.asDict()})
    if (dkDictFind(each, DKN.SMask) || dkDictFind(each, DKN.Mask)) return false;
  const bool indexed = space && space->family == DKColourSpace::Family::Indexed;
  // Values of an indexed picture are palette entries, so the range has to be the plain one: [0 15]
  // for 4 bits.
  if (indexed && ends && (dkArrayGet(ends, 0).asReal() != 0 || dkArrayGet(ends, 1).asReal() != most)) return false;
  // Other spaces than the device ones may have ranges beyond 0 to 1, so there only the count is
  // tested. Colour keys are compared with raw samples, hence the limit from the depth.
  if (!hasPairs(ends, stencil || space->isDevice() ? 1 : -1) || (stencil && dkDictFind(dict, DKN.SMask)) ||
      !hasPairs(mask.asArray(), most) ||
      (mask.asStream() && (!dkDictGet(mask.asDict(), DKN.ImageMask).asBool() || dkDictFind(dict, DKN.SMask))))
    return false;
  if (last == DKN.CCITTFaxDecode || last == DKN.JBIG2Decode)
    return bits == 1 && isWholeScan(image, last, width, height);
  if (last != DKN.DCTDecode) return bits == 1 || (!stencil && (bits == 2 || bits == 4 || bits == 8 || bits == 16));
  // The JPEG header has its own size and channel count, and both must be those of the dictionary.
  return !stencil && bits == 8 && dkStreamDecode(image, data) == 0 && data.bytes.starts_with("\xFF\xD8\xFF") &&
         tellsOneKind(data.bytes) && !dkDictFind(data.imageParameters, DKN.ColorTransform) &&
         dkJPEGReadSize(data.bytes, samples) && samples.width == width && samples.height == height &&
         std::cmp_equal(samples.components, channels);
}

// Passes what is no picture and data still in an image format, as their size says nothing about
// the rows. More bytes than needed are accepted, fewer are not.
bool dkPictureIsWhole(const DKStream* stream, const DKStreamData& data) {
  const DKDict* dict = stream->dict;
  if (!dkDictGet(dict, DKN.Subtype).isName(DKN.Image) || data.imageFilter) return true;
  const DKColourSpace* space = dkColourLoadSpace(stream->doc, dkDictGet(dict, DKN.ColorSpace), nullptr);
  return static_cast<double>(data.bytes.size()) >= sizeOfPicture(dict, space) &&
         isInPalette(dict, data.bytes, static_cast<std::size_t>(rowOfPicture(dict, space)));
}

bool dkPictureNeedsAllData(const DKImage* image, const DKStreamData& data) {
  constexpr std::size_t kLast = 5;
  constexpr std::string_view kEndOfJPEG = "\xFF\xD9";
  const DKStream* stream = image->stream;
  // Line ends and blanks behind the data do not count as data. If nothing else is there, npos + 1
  // wraps to 0 and the view is empty.
  const std::string_view stored(stream->bytes, stream->length),
      bytes = stored.substr(0, stored.find_last_not_of("\r\n ") + 1);
  // Unfiltered data are compared untrimmed, since a blank at the end may be a pixel.
  if (dkStreamFilters(stream->dict).empty())
    return static_cast<double>(stored.size()) == sizeOfPicture(stream->dict, image->space);
  // The first end mark must also close the data; an earlier one, as in an embedded preview, gives
  // false.
  if (data.imageFilter == DKN.DCTDecode) return bytes.find(kEndOfJPEG) + kEndOfJPEG.size() == bytes.size();
  if (data.imageFilter == DKN.CCITTFaxDecode) {
    std::string rows;
    std::size_t used = 0;
    const int height = static_cast<int>(dkDictGetInt(stream->dict, DKN.Height));
    dkFaxDecode(data.bytes, rows, data.most, dkFaxParameters(data.imageParameters, height), nullptr, &used);
    // Up to four unread bytes are tolerated: of 100 bytes, 96 used pass and 95 do not.
    return used + kLast > data.bytes.size();
  }
  // The copy shares the bytes and has only its length shortened, so the picture itself stays as it
  // is. If decoding without the last five bytes yields as much and reports no damage, they were
  // not needed.
  DKStream cut = *stream;
  cut.length = bytes.size() - std::min(bytes.size(), kLast);
  DKStreamData less;
  return dkStreamDecode(&cut, less) != 0 || less.damaged || less.bytes.size() < data.bytes.size();
}

bool dkPictureStaysWhenSmaller(DKDoc* doc, const DKImage* image) {
  // The block side divides by both 2 and 3, so each position of either pattern gets equally many
  // pixels.
  constexpr int kBlock = 12, kOther = 100, kMost = 8;  // pixels, of 255, blocks
  constexpr double kWhole = 1e6;
  const std::shared_ptr<const DKPixels> pixels = dkImageLoad(doc, image, kWhole, kWhole, DKPixelUse::Painting);
  if (!pixels) return true;
  const std::vector<std::uint8_t>& samples = pixels->rgb.empty() ? pixels->alpha : pixels->rgb;
  const int channels = pixels->rgb.empty() ? 1 : pixels->channels, width = pixels->width;
  int others = 0;
  // Sorts the pixels of a block by their place in a grid of step by step, and compares each
  // group's mean with that of the block. A black and white chequerboard with step 2 gives 9180 * 4
  // - 18360 = 18360, above the limit of 14400. A plain edge through the middle gives 0, as all
  // groups share it alike.
  const auto isOther = [&](int left, int top, int step) {
    std::array<int, 9> sums{};
    int all = 0;
    for (int y = 0; y < kBlock; ++y)
      for (int x = 0; x < kBlock; ++x) {
        const std::size_t at =
            static_cast<std::size_t>(top + y) * static_cast<std::size_t>(width) + static_cast<std::size_t>(left + x);
        // Green stands for the lightness of coloured pixels.
        const int light = samples[at * static_cast<std::size_t>(channels) + (channels > 1 ? 1 : 0)];
        sums[static_cast<std::size_t>(y % step * step + x % step)] += light;
        all += light;
      }
    return std::any_of(sums.begin(), sums.begin() + step * step,
                       [&](int sum) { return std::abs(sum * step * step - all) > kOther * kBlock * kBlock; });
  };
  // Incomplete blocks at the right and bottom are left out, so a picture below 12 pixels either
  // way passes. A block counts once even if both steps find a pattern, and the ninth such block
  // decides.
  for (int top = 0; top + kBlock <= pixels->height; top += kBlock)
    for (int left = 0; left + kBlock <= width && others <= kMost; left += kBlock)
      others += isOther(left, top, 2) || isOther(left, top, 3);
  return others <= kMost;
}
