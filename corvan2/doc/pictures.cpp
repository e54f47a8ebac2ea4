#include "corvan2/doc/pictures.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <memory>
#include <vector>

#include "dkd/content/dkimage.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkjpeg.h"

namespace {

// How the rows of an image stand on the page as it is shown.
struct Turn {
  bool swapped = false;                ///< its rows run up or down
  bool fromRight = false, up = false;  ///< along and across what is seen, its pixels count from the other end

  Turn(const DKPage* page, const DKImage* image) {
    const DKMatrix shown = dkMatrixConcat(image->matrix, dkPageGetMatrix(page));
    swapped = std::fabs(shown.b) > std::fabs(shown.a);
    fromRight = swapped ? shown.c > 0 : shown.a < 0;
    up = swapped ? shown.b > 0 : shown.d < 0;
  }
  bool IsUpright() const { return !swapped && !fromRight && !up; }
};

// The fewest channels that hold it: scans are black and white, and most drawings grey.
VNKPixelKind kindOf(const DKPixels& pixels) {
  if (!pixels.alpha.empty()) return VNKPixelKind::RGBA;
  bool grey = true, bits = true;
  for (std::size_t i = 0; i + 2 < pixels.rgb.size() && grey; i += 3) {
    const std::uint8_t value = pixels.rgb[i];
    grey = value == pixels.rgb[i + 1] && value == pixels.rgb[i + 2];
    bits = bits && (value == 0 || value == 255);
  }
  return !grey ? VNKPixelKind::RGB : bits ? VNKPixelKind::Bits : VNKPixelKind::Grey;
}

std::uint8_t onPaper(int value, int alpha) {
  return static_cast<std::uint8_t>(255 + (value - 255) * alpha / 255);
}

int write(const DKPixels& pixels, const Turn& turn, double dotsPerInch, VNKPictureFile& file) {
  VNKMemoryOutput memory;
  std::unique_ptr<VNKImageOutput> output;
  if (const int error = VNKImageOutput::Create(file.format, memory, output)) return error;
  output->jpegQuality = file.quality;
  output->jpegProgressive = file.progressive;
  const int width = pixels.width, height = pixels.height;
  VNKImagePage page;
  page.width = turn.swapped ? height : width;
  page.height = turn.swapped ? width : height;
  page.dotsPerInch = dotsPerInch;
  page.comment = file.comment;
  page.copyright = file.copyright;
  page.source = file.source;
  page.kind = kindOf(pixels);
  if (file.format == VNKImageFormat::JPEG && page.kind == VNKPixelKind::Bits) page.kind = VNKPixelKind::Grey;
  const bool onWhite =
      page.kind == VNKPixelKind::RGBA && (file.format == VNKImageFormat::JPEG || file.format == VNKImageFormat::BMP);
  if (onWhite) page.kind = VNKPixelKind::RGB;
  if (const int error = output->Begin(page)) return error;
  std::vector<std::uint8_t> row(vnkPixelRowBytes(page.kind, page.width));
  for (int y = 0; y < page.height; ++y) {
    if (page.kind == VNKPixelKind::Bits) std::ranges::fill(row, std::uint8_t{0});
    const int down = turn.up ? page.height - 1 - y : y;
    for (int x = 0; x < page.width; ++x) {
      const int along = turn.fromRight ? page.width - 1 - x : x;
      const auto from = static_cast<std::size_t>(turn.swapped ? along : down) * static_cast<std::size_t>(width) +
                        static_cast<std::size_t>(turn.swapped ? down : along);
      const auto to = static_cast<std::size_t>(x);
      const std::uint8_t* colour = &pixels.rgb[from * 3];
      switch (page.kind) {
        case VNKPixelKind::Bits:
          if (*colour) row[to / 8] = static_cast<std::uint8_t>(row[to / 8] | 128 >> to % 8);
          break;
        case VNKPixelKind::Grey:
          row[to] = *colour;
          break;
        case VNKPixelKind::RGBA:
          std::copy_n(colour, 3, &row[to * 4]);
          row[to * 4 + 3] = pixels.alpha[from];
          break;
        default:
          for (std::size_t i = 0; i < 3; ++i)
            row[to * 3 + i] = onWhite ? onPaper(colour[i], pixels.alpha[from]) : colour[i];
      }
    }
    if (const int error = output->WriteRow(row.data())) return error;
  }
  if (const int error = output->End()) return error;
  file.bytes = memory.Take();
  return 0;
}

void appendNumber(std::string& out, std::uint32_t number, int bytes) {
  for (int i = 0; i < bytes; ++i) out += static_cast<char>(number >> (8 * i));
}

// Fax data stand in a TIFF file as they do in a document: nothing is decoded. False for data that these files can't
// have, and for images of other colours than black and white.
bool copyFax(const DKImage* image, double dotsPerInch, VNKPictureFile& file) {
  const DKDict* dict = image->stream->dict;
  const std::vector<DKFilterStep> filters = dkStreamFilters(dict);
  const DKName space = dkDictGetName(dict, DKN.ColorSpace);
  if (filters.size() != 1 || filters[0].name != DKN.CCITTFaxDecode ||
      (space != DKN.DeviceGray && space != DKN.CalGray) || dkDictFind(dict, DKN.SMask) || dkDictFind(dict, DKN.Mask))
    return false;
  const DKDict* fax = filters[0].parameters;
  const std::int64_t k = dkDictGetInt(fax, DKN.K), columns = dkDictGetInt(fax, DKN.Columns, 1728);
  if (columns != file.width || dkDictGet(fax, DKN.EncodedByteAlign).asBool() ||
      (k >= 0 && !dkDictGet(fax, dkNameCreate("EndOfLine")).asBool()))
    return false;
  std::string data;
  if (dkStreamGetRaw(image->stream, data)) return vnkErrorClear(), false;
  const DKArray* decode = dkDictGetArray(dict, DKN.Decode);
  const bool turned = dkArrayGetCount(decode) > 0 && dkArrayGet(decode, 0).asReal() > 0;
  const bool blackIsZero = dkDictGet(fax, DKN.BlackIs1).asBool() != turned;
  constexpr std::uint32_t kShort = 3, kLong = 4, kRatio = 5, kHeader = 8, kEntry = 12;
  const std::uint32_t width = static_cast<std::uint32_t>(file.width), height = static_cast<std::uint32_t>(file.height),
                      length = static_cast<std::uint32_t>(data.size());
  struct Entry {
    std::uint32_t tag, type, value;
  };
  std::vector<Entry> entries = {{256, kLong, width},
                                {257, kLong, height},
                                {258, kShort, 1},
                                {259, kShort, k < 0 ? 4U : 3U},
                                {262, kShort, blackIsZero ? 1U : 0U},
                                {273, kLong, 0},
                                {277, kShort, 1},
                                {278, kLong, height},
                                {279, kLong, length},
                                {282, kRatio, 0},
                                {283, kRatio, 0},
                                {k < 0 ? 293U : 292U, kLong, k > 0 ? 1U : 0U},
                                {296, kShort, 2}};
  const auto ratio = static_cast<std::uint32_t>(kHeader + 2 + entries.size() * kEntry + 4);
  std::string& out = file.bytes = std::string("II*\0", 4);
  appendNumber(out, kHeader, 4);
  appendNumber(out, static_cast<std::uint32_t>(entries.size()), 2);
  for (const Entry& entry : entries) {
    appendNumber(out, entry.tag, 2);
    appendNumber(out, entry.type, 2);
    appendNumber(out, 1, 4);
    appendNumber(out, entry.type == kRatio ? ratio : entry.tag == 273 ? ratio + 8 : entry.value, 4);
  }
  appendNumber(out, 0, 4);
  constexpr double kDigits = 100;
  appendNumber(out, static_cast<std::uint32_t>(std::lround(std::clamp(dotsPerInch, 1.0, 1e6) * kDigits)), 4);
  appendNumber(out, static_cast<std::uint32_t>(kDigits), 4);
  out += data;
  return true;
}

void appendSegment(std::string& out, unsigned char mark, std::string_view bytes) {
  constexpr std::size_t kLongest = 65533;
  bytes = bytes.substr(0, kLongest);
  const std::size_t length = bytes.size() + 2;
  out += '\xFF';
  for (const std::size_t each : {std::size_t{mark}, length >> 8, length & 255}) out += static_cast<char>(each);
  out += bytes;
}

// Writes into copied JPEG data what files that are written anew tell, too: how large the image was, and what it is. The
// segment for the first also says what its colours are, and so can't be added where another one says otherwise.
void tellFacts(double dotsPerInch, VNKPictureFile& file) {
  constexpr unsigned char kFirst = 0xE0, kColours = 0xEE, kComment = 0xFE;
  constexpr std::size_t kUnit = 11, kSize = 18, kTransform = 15;  // places in these segments, and a whole one
  std::string& bytes = file.bytes;
  const auto dots = static_cast<unsigned>(std::clamp(dotsPerInch + 0.5, 1.0, 65535.0));
  const char high = static_cast<char>(dots >> 8), low = static_cast<char>(dots & 255);
  const std::string density{'\1', high, low, high, low};
  std::size_t at = 0, behind = 2;
  bool known = false, others = false;
  for (VNKJPEGSegment segment; vnkJPEGNextSegment(bytes, at, segment);) {
    const std::string_view data = segment.bytes.substr(4);
    if (segment.mark == kFirst && data.starts_with("JFIF") && segment.bytes.size() >= kSize) {
      bytes.replace(at - segment.bytes.size() + kUnit, density.size(), density);
      known = true;
      behind = at;
      break;
    }
    others |= segment.mark == kColours && data.starts_with("Adobe") && segment.bytes.size() > kTransform &&
              segment.bytes[kTransform] != 1;
  }
  if (!bytes.starts_with("\xFF\xD8")) return;
  std::string facts;
  if (!known && !others) appendSegment(facts, kFirst, std::string("JFIF\0\1\2", 7) + density + std::string(2, '\0'));
  for (const std::string& text : {file.comment, file.copyright})
    if (!text.empty()) appendSegment(facts, kComment, text);
  bytes.insert(behind, facts);
}

// Segments stand one behind the other, each with its length, up to the one that begins a frame.
bool isProgressive(std::string_view jpeg) {
  constexpr unsigned char kFirstFrame = 0xC0, kLastFrame = 0xCF, kProgressive = 0xC2;
  const auto at = [jpeg](std::size_t i) { return static_cast<unsigned char>(jpeg[i]); };
  for (std::size_t i = 2; i + 3 < jpeg.size() && at(i) == 0xFF; i += 2U + (at(i + 2) << 8U | at(i + 3))) {
    const unsigned char kind = at(i + 1);
    const bool table = kind == 0xC4 || kind == 0xC8 || kind == 0xCC;
    if (kind >= kFirstFrame && kind <= kLastFrame && !table) return kind == kProgressive;
  }
  return false;
}

}  // namespace

bool vnkImageIsWhole(DKPage* page, const DKImage* image) {
  constexpr double kStraight = 1e-3, kCut = 0.5;  // of its size; points
  const DKMatrix& m = image->matrix;
  const double size = std::max({std::fabs(m.a), std::fabs(m.b), std::fabs(m.c), std::fabs(m.d)}) * kStraight;
  const bool along = std::fabs(m.b) < size && std::fabs(m.c) < size,
             across = std::fabs(m.a) < size && std::fabs(m.d) < size;
  Rect seen;
  return (along || across) && image->stream && !dkDictGet(image->stream->dict, DKN.ImageMask).asBool() &&
         dkVisGetVisibleRect(page, image, seen) && rectInsideTol(image->bbox, seen, kCut);
}

// Files can't say that their numbers are amounts of an ink or places in a table, and would show a negative.
static bool hasOwnColours(const DKDict* image) {
  const DKName space = dkArrayGet(dkDictGetArray(image, DKN.ColorSpace), 0).asName();
  return space == DKN.Separation || space == DKN.DeviceN || space == DKN.Indexed || space == DKN.Lab;
}

bool vnkImageIsJPEG(const DKImage* image) {
  const std::vector<DKFilterStep> filters = dkStreamFilters(image->stream->dict);
  return filters.size() == 1 && filters[0].name == DKN.DCTDecode && !dkDictFind(image->stream->dict, DKN.SMask) &&
         !dkDictFind(image->stream->dict, DKN.Mask) && !dkDictFind(image->stream->dict, DKN.Decode) &&
         !hasOwnColours(image->stream->dict);
}

const char* vnkImageGetSuffix(const DKImage* image) {
  return vnkImageIsJPEG(image) ? "jpg" : "png";
}

int vnkImageGetFile(DKPage* page, const DKImage* image, VNKPictureFile& file) {
  const Turn turn(page, image);
  const bool jpeg = vnkImageIsJPEG(image);
  file.format = file.wanted.value_or(jpeg ? VNKImageFormat::JPEG : VNKImageFormat::PNG);
  int width = 0, height = 0;
  if (!dkImageGetMaskedSize(image->stream, width, height))
    return vnkErrorSet(VNK_INVALID_IMAGE, "An image needs a size");
  file.width = turn.swapped ? height : width;
  file.height = turn.swapped ? width : height;
  constexpr double kPoints = 72;
  const double length = std::hypot(image->matrix.a, image->matrix.b);
  const double dotsPerInch = length > 0 ? width * kPoints / length : kPoints;
  if (jpeg && file.format == VNKImageFormat::JPEG && turn.IsUpright()) {
    const int error = dkStreamGetRaw(image->stream, file.bytes);
    if (error) return error;
    if (!file.progressive || isProgressive(file.bytes)) {
      if (file.wanted) tellFacts(dotsPerInch, file);
      return 0;
    }
  }
  if (file.format == VNKImageFormat::TIFF && turn.IsUpright() && copyFax(image, dotsPerInch, file)) return 0;
  const std::shared_ptr<const DKPixels> pixels = dkImageLoad(page->doc, image, width, height);
  if (!pixels || pixels->rgb.empty()) return vnkErrorOr(VNK_INVALID_IMAGE);
  return write(*pixels, turn, dotsPerInch, file);
}
