// The format is told by a file's first bytes. Samples are made room for only as far as the file can hold them, so that
// a header with a huge size costs nothing.
#include "global/vnkimagein.h"

#include <lcms2.h>
#include <png.h>
#include <tiffio.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <map>
#include <string_view>

#include "global/gstr.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkjpeg.h"
#include "global/vnkjpegstrips.h"

namespace {

// The limit for decoded rows, for single blocks of a TIFF file and for each piece of memory its
// library asks for.
constexpr std::uint64_t kMostBytes = std::uint64_t{1} << 30;

// Gives back the error code, so that callers can return it directly.
int damaged(const char* format) {
  return vnkErrorSet(VNK_INVALID_IMAGE, "The %s file is damaged or not whole", format);
}
int unsupported(const char* what = "Image has an unsupported colour space") {
  // Passed through "%s", so that a percent sign in a translation is not taken for a format.
  return vnkErrorSet(VNK_UNSUPPORTED_IMAGE, "%s", dkGStrLookup(what));
}

// Takes the last of `samples` bytes of each pixel out of the rows.
void separateAlpha(VNKImage& image, std::size_t samples) {
  // Works in place from front to back: the colours of pixel i go to i * colours, which never lies
  // behind their old place, so nothing unread is overwritten. With 4 samples pixel 2 moves from 8
  // to 6, and its alpha is still at 11. Old and new place can overlap, hence memmove.
  const std::size_t pixels = static_cast<std::size_t>(image.width) * static_cast<std::size_t>(image.height),
                    colours = samples - 1;
  image.alpha.resize(pixels);
  for (std::size_t i = 0; i < pixels; ++i) {
    std::memmove(&image.rows[i * colours], &image.rows[i * samples], colours);
    image.alpha[i] = static_cast<std::uint8_t>(image.rows[i * samples + colours]);
  }
  image.rows.resize(pixels * colours);
}

// A palette's colours in the place of its indexes.
int expandPalette(VNKPackedImage& image) {
  // Rows begin at whole bytes: 10 pixels of 1 bit take (10 + 7) / 8 = 2 bytes.
  const auto width = static_cast<std::size_t>(image.width), height = static_cast<std::size_t>(image.height),
             bits = static_cast<std::size_t>(image.bits), row = (width * bits + 7) / 8;
  // Each pixel becomes 3 bytes. Dividing the limit instead of multiplying the size avoids an
  // overflow.
  if (width * height > kMostBytes / 3) return unsupported();
  std::string colours(width * height * 3, '\0');
  for (std::size_t y = 0; y < height; ++y) {
    for (std::size_t x = 0; x < width; ++x) {
      const auto byte = static_cast<unsigned char>(image.rows[y * row + x * bits / 8]);
      // The leftmost pixel has the highest bits. With 4 bits, pixel 2 is in byte 1 with a shift of
      // 8 - 4 - 0 = 4, and pixel 3 in the same byte with a shift of 8 - 4 - 4 = 0.
      const std::size_t index = (byte >> (8 - bits - x * bits % 8) & ((1U << bits) - 1)) * 3;
      // An index beyond the palette stays black, as the text was filled with zeros.
      if (index + 3 <= image.palette.size()) std::copy_n(&image.palette[index], 3, &colours[(y * width + x) * 3]);
    }
  }
  image.rows = std::move(colours);
  image.palette.clear();
  image.channels = 3;
  image.bits = 8;
  return 0;
}

// What cameras note: a little TIFF file without a picture, of which the first list tells how the camera was held.
int readOrientation(std::string_view exif) {
  // "II" means that the lowest byte of a number comes first, "MM" the highest.
  const bool little = exif.starts_with("II");
  const auto number = [&](std::size_t at, std::size_t bytes) {
    std::size_t value = 0;
    // Places come from the file, so whatever lies outside reads as 0. Subtracting from the size
    // cannot overflow, as adding to `at` could.
    if (at > exif.size() || exif.size() - at < bytes) return value;
    for (std::size_t i = 0; i < bytes; ++i)
      value = value << 8 | static_cast<unsigned char>(exif[at + (little ? bytes - 1 - i : i)]);
    return value;
  };
  if (!little && !exif.starts_with("MM")) return 1;
  // The place of the first list is at 4. The list begins with its count in 2 bytes, then come
  // entries of 12 bytes: for a list at 8 they are at 10, 22 and so on. The count is at most 65535,
  // which bounds the loop.
  const std::size_t list = number(4, 4), count = number(list, 2);
  for (std::size_t i = 0; i < count; ++i) {
    const std::size_t entry = list + 2 + 12 * i, value = number(entry + 8, 2);
    // 0x112 is the tag for orientation. Its value lies 8 bytes into the entry; anything but 1 to 8
    // counts as 1, upright.
    if (number(entry, 2) == 0x112) return value >= 1 && value <= 8 ? static_cast<int>(value) : 1;
  }
  return 1;
}

// ---- JPEG

struct JPEGHeader {
  // Zeroed, so that the destructor has nothing to free if creating the decoder fails.
  jpeg_decompress_struct info{};
  VNKJPEGErrors errors;

  ~JPEGHeader() { jpeg_destroy_decompress(&info); }
  bool Read(std::string_view file) {
    // Set before the decoder is created, since that step can already report an error.
    info.err = &errors.manager;
    // Errors of the library jump back to here. No object with a destructor may be made below, as
    // the jump would skip it.
    if (setjmp(errors.escape)) return false;
    jpeg_create_decompress(&info);
    // The library reads from the caller's bytes without a copy, so they must stay while it reads.
    jpeg_mem_src(&info, reinterpret_cast<const unsigned char*>(file.data()), file.size());
    // Without this the library drops such markers, and readJPEG() would find no Exif data. 0xFFFF
    // keeps them at full length.
    jpeg_save_markers(&info, JPEG_APP0 + 1, 0xFFFF);
    return jpeg_read_header(&info, TRUE) == JPEG_HEADER_OK;
  }
};

// Reads the header only and decodes no pixels. For packed reading, readFile() then hands over the
// whole file as the rows.
int readJPEG(std::string_view file, VNKPackedImage& image) {
  JPEGHeader header;
  if (!header.Read(file)) return vnkErrorSet(VNK_SYSTEM, "JPEG Compression Engine : %s", header.errors.message);
  const jpeg_decompress_struct& info = header.info;
  image.width = static_cast<int>(info.image_width);
  image.height = static_cast<int>(info.image_height);
  image.channels = info.num_components;
  // By custom, four inks with this marker are stored reversed, with 255 for no ink.
  image.lightInks = image.channels == 4 && info.saw_Adobe_marker;
  // Unit 1 is dots per inch, 2 dots per centimetre: 118 become 299.72. Otherwise the numbers give
  // only the shape of a pixel, and the resolution becomes 0.
  const double unit = info.density_unit == 1 ? 1 : info.density_unit == 2 ? 2.54 : 0;
  image.dotsPerInchX = info.X_density * unit;
  image.dotsPerInchY = info.Y_density * unit;
  for (const jpeg_marker_struct* marker = info.marker_list; marker; marker = marker->next) {
    // The length is given because the two zero bytes would end the text early. Other data use the
    // same kind of marker, so the beginning has to be compared.
    constexpr std::string_view kExif("Exif\0\0", 6);
    const std::string_view data(reinterpret_cast<const char*>(marker->data), marker->data_length);
    if (data.starts_with(kExif)) image.orientation = readOrientation(data.substr(kExif.size()));
  }
  return 0;
}

// ---- PNG

class PNGReader {
 public:
  // Keeps a view of the file, which must outlive the reader. With `packed`, a palette without
  // transparency is kept instead of being turned into RGB.
  PNGReader(std::string_view file, bool packed) : file_(file), packed_(packed) {}
  // Does nothing while the pointers are null, so Read() can return at any step.
  ~PNGReader() { png_destroy_read_struct(&png_, &info_, nullptr); }

  int Read(VNKPackedImage& image) {
    // Has to come before the library sees the file.
    if (!headersFit()) return damaged("PNG");
    png_ = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, leave, ignore);
    info_ = png_ ? png_create_info_struct(png_) : nullptr;
    if (!info_) return vnkErrorSet(VNK_NO_MEMORY, "PNG decompression struct");
    png_set_read_fn(png_, this, read);
    if (!readHeader(image)) return damaged("PNG");
    // In 64 bits, as the product may not fit in 32. A file of 1,000 bytes that claims 2,000,000
    // bytes of pixels is refused: 2,000,000 / 1032 is 1937, more than 1,000.
    const std::uint64_t size = std::uint64_t{rowBytes_} * static_cast<std::uint64_t>(image.height);
    // Deflate makes data at most 1032 times smaller.
    if (size > kMostBytes || size / 1032 > file_.size()) return damaged("PNG");
    image.rows.resize(size);
    if (!readRows(reinterpret_cast<png_bytep>(image.rows.data()), image.height)) return damaged("PNG");
    // Grey with alpha has 2 samples for 1 channel, colours with alpha 4 for 3.
    if (samples_ > image.channels) separateAlpha(image, static_cast<std::size_t>(samples_));
    return 0;
  }

 private:
  // The library makes room for a chunk before it reads it, however long the chunk claims to be.
  bool headersFit() const {
    // Starts behind the 8 bytes of the signature. A chunk is a length and a name of 4 bytes each,
    // the data, and a checksum of 4, hence the 12. A first chunk with 13 bytes of data leads from
    // 8 to 33.
    for (std::size_t at = 8; at + 12 <= file_.size();) {
      std::size_t length = 0;
      for (std::size_t i = 0; i < 4; ++i) length = length << 8 | static_cast<unsigned char>(file_[at + i]);
      // Pixel data are taken in pieces, so their length is not checked here. If they are cut off,
      // read() ends the work.
      if (file_.substr(at + 4, 4) == "IDAT") return true;
      if (length > file_.size() - at - 12) return false;
      at += length + 12;
    }
    return false;
  }
  bool readHeader(VNKPackedImage& image) {
    // Errors jump to the latest setjmp, whose function must still be running. That is why
    // readHeader() and readRows() each have their own.
    if (setjmp(png_jmpbuf(png_))) return false;
    png_read_info(png_, info_);
    const int colour = png_get_color_type(png_, info_);
    // Everything behind this reader expects at most 8 bits for a sample.
    if (png_get_bit_depth(png_, info_) == 16) png_set_scale_16(png_);
    png_colorp colours = nullptr;
    int colourCount = 0;
    // A palette stays only when it was asked for and has no transparency, which indexes could not
    // carry to the alpha values.
    if (packed_ && colour == PNG_COLOR_TYPE_PALETTE && !png_get_valid(png_, info_, PNG_INFO_tRNS) &&
        png_get_PLTE(png_, info_, &colours, &colourCount)) {
      for (const png_color* each = colours; each != colours + colourCount; ++each) {
        for (const png_byte value : {each->red, each->green, each->blue}) image.palette += static_cast<char>(value);
      }
    } else if (colour == PNG_COLOR_TYPE_PALETTE) {
      png_set_palette_to_rgb(png_);
      if (png_get_valid(png_, info_, PNG_INFO_tRNS)) png_set_tRNS_to_alpha(png_);
    }
    // Gives 1, or 7 for an interlaced file. It has to be called before png_read_update_info(),
    // which settles all conversions.
    passes_ = png_set_interlace_handling(png_);
    // From here on the library tells bits, samples and row size as they will come out, not as they
    // are stored.
    png_read_update_info(png_, info_);
    image.width = static_cast<int>(png_get_image_width(png_, info_));
    image.height = static_cast<int>(png_get_image_height(png_, info_));
    image.bits = png_get_bit_depth(png_, info_);
    samples_ = png_get_channels(png_, info_);
    // 1 or 2 samples are grey or a palette's index, 3 or 4 are colours; an even number includes
    // alpha.
    image.channels = samples_ <= 2 ? 1 : 3;
    rowBytes_ = png_get_rowbytes(png_, info_);
    png_uint_32 x = 0, y = 0, exifSize = 0;
    png_bytep exif = nullptr;
    if (png_get_eXIf_1(png_, info_, &exifSize, &exif))
      image.orientation = readOrientation({reinterpret_cast<const char*>(exif), exifSize});
    // Stays unknown when the file has no resolution; the image's own values are then left alone.
    int unit = PNG_RESOLUTION_UNKNOWN;
    png_get_pHYs(png_, info_, &x, &y, &unit);
    if (unit == PNG_RESOLUTION_METER) {
      // From dots per metre: 11,811 * 0.0254 gives 300 dots per inch.
      image.dotsPerInchX = x * 0.0254;
      image.dotsPerInchY = y * 0.0254;
    }
    return true;
  }
  bool readRows(png_bytep rows, int height) {
    if (setjmp(png_jmpbuf(png_))) return false;
    // Each pass goes over all rows again and adds pixels to what the earlier ones left, so one
    // buffer must serve them all.
    for (int pass = 0; pass < passes_; ++pass) {
      for (int y = 0; y < height; ++y) png_read_row(png_, rows + static_cast<std::size_t>(y) * rowBytes_, nullptr);
    }
    return true;
  }
  static void read(png_structp png, png_bytep to, png_size_t size) {
    auto* self = static_cast<PNGReader*>(png_get_io_ptr(png));
    // at_ never passes the end, so the subtraction cannot wrap. png_error() does not return; it
    // comes to leave(), which jumps to the setjmp.
    if (size > self->file_.size() - self->at_) png_error(png, "too short");
    std::memcpy(to, self->file_.data() + self->at_, size);
    self->at_ += size;
  }
  [[noreturn]] static void leave(png_structp png, png_const_charp) { png_longjmp(png, 1); }
  static void ignore(png_structp, png_const_charp) {}

  std::string_view file_;
  bool packed_;
  std::size_t at_ = 0, rowBytes_ = 0;
  png_structp png_ = nullptr;
  png_infop info_ = nullptr;
  int passes_ = 1, samples_ = 0;
};

// ---- TIFF

class TIFFReader {
 public:
  explicit TIFFReader(const std::string& path) {
    // Options hold for this file only, so the library's global handlers stay as they are.
    TIFFOpenOptions* options = TIFFOpenOptionsAlloc();
    TIFFOpenOptionsSetErrorHandlerExtR(options, ignore, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options, ignore, nullptr);
    // Stops the library from making room for a huge size that a damaged file claims.
    TIFFOpenOptionsSetMaxSingleMemAlloc(options, static_cast<tmsize_t>(kMostBytes));
    tiff_ = TIFFOpenExt(path.c_str(), "rm", options);  // a mapped file must not become shorter meanwhile
    TIFFOpenOptionsFree(options);
  }
  ~TIFFReader() {
    if (tiff_) TIFFClose(tiff_);
  }

  // Small versions of pages, and masks, have places of their own in the file. Pages come by their numbers, where all
  // have one.
  std::vector<tdir_t> GetPages() const {
    std::vector<tdir_t> pages;
    std::map<int, tdir_t> numbered;
    if (!tiff_) return pages;
    tdir_t place = 0;
    do {
      std::uint32_t kind = 0;
      TIFFGetField(tiff_, TIFFTAG_SUBFILETYPE, &kind);
      // In a do loop `continue` goes to the condition, so the next directory is still read.
      if (kind & (FILETYPE_REDUCEDIMAGE | FILETYPE_MASK)) continue;
      std::uint16_t number = 0, count = 0;
      // The map sorts by page number and keeps the first of equal ones. A repeated or absent
      // number makes it smaller than `pages`, and then the order in the file stays.
      if (TIFFGetField(tiff_, TIFFTAG_PAGENUMBER, &number, &count)) numbered.emplace(number, place);
      pages.push_back(place);
    } while (++place < kMostPages && TIFFReadDirectory(tiff_));
    // Places 0, 1 and 2 with the numbers 2, 0 and 1 give the order 1, 2, 0.
    if (numbered.size() == pages.size())
      std::transform(numbered.begin(), numbered.end(), pages.begin(), [](const auto& each) { return each.second; });
    return pages;
  }

  int Read(VNKPackedImage& image, int page, bool packed) {
    std::uint32_t width = 0, height = 0;
    const std::vector<tdir_t> pages = GetPages();
    const auto place = static_cast<std::size_t>(page);
    // A negative page becomes a huge number and is refused here. Page 0 is let through even if the
    // file has nothing but small versions and masks; its first directory is then read.
    if (place >= std::max<std::size_t>(pages.size(), 1)) return damaged("TIFF");
    // GetPages() has walked through the file, so the directory must be set, for the first page as
    // well.
    if (tiff_ && !TIFFSetDirectory(tiff_, pages.empty() ? 0 : pages[place])) return damaged("TIFF");
    if (!tiff_ || !TIFFGetField(tiff_, TIFFTAG_IMAGEWIDTH, &width) ||
        !TIFFGetField(tiff_, TIFFTAG_IMAGELENGTH, &height) || width == 0 || height == 0 || width > kLongestSide ||
        height > kLongestSide)
      return damaged("TIFF");
    width_ = width;
    height_ = height;
    image.width = static_cast<int>(width);
    image.height = static_cast<int>(height);
    readResolution(image);
    if (const int turn = field(TIFFTAG_ORIENTATION); turn >= 1 && turn <= 8) image.orientation = turn;
    image.bits = field(TIFFTAG_BITSPERSAMPLE);
    samples_ = field(TIFFTAG_SAMPLESPERPIXEL);
    photometric_ = field(TIFFTAG_PHOTOMETRIC);
    // Up to 8 bits or exactly 16 are read. Sample formats beyond whole numbers, such as floating
    // point, are refused.
    const bool wide = image.bits == 16;
    if ((image.bits > 8 && !wide) || samples_ == 0 || samples_ > 16 || field(TIFFTAG_SAMPLEFORMAT) > SAMPLEFORMAT_INT)
      return unsupported();
    // Tried first, as nothing has to be decoded if it works. If it fails, the steps below decode
    // the same page.
    if (packed && takePacked(image)) {
      readProfile(image);
      return 0;
    }
    // Makes the library turn brightness and differences into RGB while decoding. It must follow
    // takePacked(), which needs the colours as stored, and precede the reading of blocks.
    if (photometric_ == PHOTOMETRIC_YCBCR && field(TIFFTAG_COMPRESSION) == COMPRESSION_JPEG) {
      TIFFSetField(tiff_, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
      photometric_ = PHOTOMETRIC_RGB;
    }
    image.channels = channels();
    // One sample more than the colours need is taken as alpha, but only where samples fill whole
    // bytes.
    const bool bytes = image.bits == 8 || (wide && photometric_ != PHOTOMETRIC_PALETTE),
               alpha = bytes && samples_ == image.channels + 1;
    // Layouts that the steps below can handle. For all others the library makes RGB.
    const bool plain = image.channels && (samples_ == image.channels || alpha) &&
                       (bytes || (samples_ == 1 && (image.bits == 1 || image.bits == 2 || image.bits == 4)));
    if (!plain) return readConverted(image);
    if (packed) {
      image.fax = isFax();
      // Changes a setting of the library, so it has to come before readBlocks(). With alpha it is
      // left out, because the samples are taken apart afterwards.
      image.differences = !alpha && keepDifferences(image);
    }
    if (const int error = readBlocks(image)) return error;
    // Must come first: separateAlpha() and divideByAlpha() count on samples of one byte.
    if (wide) shorten(image);
    if (alpha) {
      separateAlpha(image, static_cast<std::size_t>(samples_));
      divideByAlpha(image);
    }
    if (photometric_ == PHOTOMETRIC_MINISWHITE) {
      // Here 0 stands for white. Turning all bits over works for each depth, as with 4 bits 0
      // becomes 15.
      for (char& byte : image.rows) byte = static_cast<char>(~byte);
    }
    if (photometric_ == PHOTOMETRIC_PALETTE) return readPalette(image);
    readProfile(image);
    return 0;
  }

 private:
  // 16,777,216, which fits an int and keeps the product of row size and height in readBlocks()
  // within 64 bits.
  static constexpr std::uint32_t kLongestSide = 1 << 24;
  static constexpr tdir_t kMostPages = 10'000;

  int field(std::uint32_t tag) const {
    // Only for tags with a single value of 16 bits: the library writes as many bytes as the tag
    // has, and a larger value would run over this one.
    std::uint16_t value = 0;
    TIFFGetFieldDefaulted(tiff_, tag, &value);
    return value;
  }
  int channels() const {
    switch (photometric_) {
      case PHOTOMETRIC_MINISWHITE:
      case PHOTOMETRIC_MINISBLACK:
      case PHOTOMETRIC_PALETTE:
        return 1;
      case PHOTOMETRIC_RGB:
        return 3;
      case PHOTOMETRIC_SEPARATED:
        return 4;
      default:
        // 0 is no error: Read() then leaves the conversion to the library.
        return 0;
    }
  }
  void readResolution(VNKImage& image) const {
    float x = 0, y = 0;
    TIFFGetField(tiff_, TIFFTAG_XRESOLUTION, &x);
    TIFFGetField(tiff_, TIFFTAG_YRESOLUTION, &y);
    const int unit = field(TIFFTAG_RESOLUTIONUNIT);
    const double factor = unit == RESUNIT_INCH ? 1 : unit == RESUNIT_CENTIMETER ? 2.54 : 0;
    // Put as "not within the range" so that NaN is refused, too.
    if (!(x > 0 && x < 1e6f && y > 0 && y < 1e6f)) return;
    image.dotsPerInchX = x * factor;
    image.dotsPerInchY = y * factor;
  }
  void readProfile(VNKPackedImage& image) const {
    std::uint32_t size = 0;
    void* bytes = nullptr;
    // With a palette the profile describes its colours, not the indexes, so it needs 3 channels.
    const int channels = image.palette.empty() ? image.channels : 3;
    // The bytes belong to the library and are copied. A profile for another number of channels is
    // passed over in favour of the calibration, which has no meaning for inks.
    if (TIFFGetField(tiff_, TIFFTAG_ICCPROFILE, &size, &bytes) && bytes && isProfileFor(channels, bytes, size))
      image.profile.assign(static_cast<const char*>(bytes), size);
    else if (photometric_ != PHOTOMETRIC_SEPARATED)
      readCalibration(image, channels);
  }

  static bool isProfileFor(int channels, const void* bytes, std::uint32_t size) {
    const cmsHPROFILE profile = cmsOpenProfileFromMem(bytes, size);
    // A grey profile has 1 channel, one for RGB 3 and one for CMYK 4; a mismatch could not be
    // applied to the pixels.
    const bool fits = profile && cmsChannelsOf(cmsGetColorSpace(profile)) == static_cast<cmsUInt32Number>(channels);
    if (profile) cmsCloseProfile(profile);
    return fits;
  }

  void readCalibration(VNKImage& image, int channels) const {
    const float *white = nullptr, *primaries = nullptr;
    const auto isSound = [](const float* values, int count) {  // nothing is divided by 0
      bool sound = values != nullptr;
      // Values come in pairs of x and y. The odd ones are y, by which colours are divided, so they
      // must be at least 0.001. NaN fails the comparison.
      for (int i = 0; sound && i < count; ++i) sound = values[i] >= (i % 2 ? 1e-3F : 0) && values[i] <= 1;
      return sound;
    };
    TIFFGetField(tiff_, TIFFTAG_WHITEPOINT, &white);
    if (channels == 3) TIFFGetField(tiff_, TIFFTAG_PRIMARYCHROMATICITIES, &primaries);
    // Starts with the defaults of its type, so a file that gives only the white or only the
    // primaries leaves the other at those.
    VNKCalibration calibration;
    if (isSound(white, 2)) std::copy_n(white, 2, calibration.white.begin());
    if (isSound(primaries, 6)) std::copy_n(primaries, 6, calibration.primaries.begin());
    if (isSound(white, 2) || isSound(primaries, 6)) image.calibration = calibration;
    const std::uint16_t* tables[3] = {};
    if (TIFFGetField(tiff_, TIFFTAG_TRANSFERFUNCTION, &tables[0], &tables[1], &tables[2]) && tables[0])
      makeProfile(image, calibration, channels, tables);
  }

  // The tables say how much light each value stands for, which only a profile can hold. They are meant for colours as
  // these come out, so palettes and values that stood for brightness and differences have them too. Where larger values
  // are darker, some writers count light from the first one, others from the last.
  void makeProfile(VNKImage& image, const VNKCalibration& calibration, int channels,
                   const std::uint16_t* const* tables) const {
    constexpr std::size_t kMost = 4096;  // more entries tell nothing that could be seen
    // With 8 bits all 256 entries are taken. With 16 bits there are 65536, so steps is 4095 and
    // entry k comes from k * 65535 / 4095: 1 from 16, and 4095 from 65535, so both ends are kept.
    const std::size_t size = std::size_t{1} << std::min(field(TIFFTAG_BITSPERSAMPLE), 16), last = size - 1,
                      steps = std::min(size, kMost) - 1;
    cmsToneCurve* curves[3] = {};
    for (int i = 0; i < channels; ++i) {
      // One table can serve all channels.
      const std::uint16_t* table = tables[i] ? tables[i] : tables[0];
      std::vector<std::uint16_t> curve(steps + 1);
      for (std::size_t k = 0; k <= steps; ++k) curve[k] = table[k * last / steps];
      // A falling curve is turned round, so that grey always becomes lighter with larger values,
      // whichever way the writer counted.
      if (channels == 1 && curve.front() > curve.back()) std::reverse(curve.begin(), curve.end());
      curves[i] = cmsBuildTabulatedToneCurve16(nullptr, static_cast<cmsUInt32Number>(curve.size()), curve.data());
    }
    const cmsCIExyY white{calibration.white[0], calibration.white[1], 1};
    const std::array<double, 6>& p = calibration.primaries;
    const cmsCIExyYTRIPLE primaries{{p[0], p[1], 1}, {p[2], p[3], 1}, {p[4], p[5], 1}};
    const cmsHPROFILE profile =
        channels == 1 ? cmsCreateGrayProfile(&white, curves[0]) : cmsCreateRGBProfile(&white, &primaries, curves);
    cmsUInt32Number length = 0;
    // The first call only tells the length, the second fills the buffer. If that fails, the
    // profile is emptied, so that no half of it remains.
    if (profile && cmsSaveProfileToMem(profile, nullptr, &length)) {
      image.profile.resize(length);
      if (!cmsSaveProfileToMem(profile, image.profile.data(), &length)) image.profile.clear();
    }
    if (profile) cmsCloseProfile(profile);
    // Their memory is not the profile's, so they are freed separately. For grey only the first has
    // been made.
    for (cmsToneCurve* curve : curves)
      if (curve) cmsFreeToneCurve(curve);
  }

  // A strip as it is stored, not decoded. Any failure gives an empty text, which takePacked() or
  // the joining of strips has to deal with.
  std::string rawStrip(std::uint32_t strip) const {
    const std::uint64_t size = TIFFGetStrileByteCount(tiff_, strip);
    // The size is what the file claims, so it is checked before room is made.
    if (size == 0 || size > kMostBytes) return {};
    const std::unique_ptr<char[]> bytes(new char[size]);
    const tmsize_t got = TIFFReadRawStrip(tiff_, strip, bytes.get(), static_cast<tmsize_t>(size));
    return got > 0 ? std::string(bytes.get(), static_cast<std::size_t>(got)) : std::string();
  }

  // Takes the data as they are, where they are one stream or can be joined to one.
  bool takePacked(VNKPackedImage& image) const {
    const int compression = field(TIFFTAG_COMPRESSION);
    const std::uint32_t strips = TIFFNumberOfStrips(tiff_);
    // Tiles do not form one stream from top to bottom. The number of strips is held to that of the
    // rows, which also bounds the loop below.
    if (TIFFIsTiled(tiff_) || strips == 0 || strips > height_) return false;
    // Each strip of Group 4 data starts anew from a white line, so several cannot simply be put
    // one after another.
    if (compression == COMPRESSION_CCITTFAX4 && strips == 1 && image.bits == 1 && samples_ == 1 &&
        photometric_ <= PHOTOMETRIC_MINISBLACK) {
      image.rows = rawStrip(0);
      // Raw bytes come in the file's own bit order; the stream has to begin with the highest bit.
      if (field(TIFFTAG_FILLORDER) == FILLORDER_LSB2MSB)
        TIFFReverseBits(reinterpret_cast<std::uint8_t*>(image.rows.data()), static_cast<tmsize_t>(image.rows.size()));
      image.packing = VNKImagePacking::Group4;
      // The code's black runs stand for bits of 1. Where 0 is black, those bits are light, so the
      // decoder has to write them as 1.
      image.blackIsOne = photometric_ == PHOTOMETRIC_MINISBLACK;
      image.channels = 1;
    } else if (compression == COMPRESSION_JPEG && image.bits == 8 && takesJPEG()) {
      VNKJPEGStrips picture{{}, {}, image.width, image.height, image.height};
      std::uint32_t size = 0, height = 0;
      const char* tables = nullptr;
      // Strips may share tables that the file holds only once. The view points into the library's
      // memory, valid while this directory is the current one.
      if (TIFFGetField(tiff_, TIFFTAG_JPEGTABLES, &size, &tables) && tables) picture.tables = {tables, size};
      TIFFGetFieldDefaulted(tiff_, TIFFTAG_ROWSPERSTRIP, &height);
      // A file that does not say has a huge default here, meaning all rows in one strip.
      picture.stripHeight = static_cast<int>(std::min(height, height_));
      for (std::uint32_t i = 0; i < strips; ++i) picture.strips.push_back(rawStrip(i));
      image.rows = vnkJoinJPEGStrips(picture);
      image.packing = VNKImagePacking::JPEG;
      image.plainColours = photometric_ != PHOTOMETRIC_YCBCR;
      image.channels = samples_;
    }
    // Nothing usable came out: the packing goes back to None, and Read() decodes the page instead.
    if (!image.rows.empty()) return true;
    image.packing = VNKImagePacking::None;
    return false;
  }
  bool takesJPEG() const {
    // With separate planes each sample would have a JPEG stream of its own.
    const bool together = samples_ == 1 || field(TIFFTAG_PLANARCONFIG) == PLANARCONFIG_CONTIG;
    return together && ((photometric_ == PHOTOMETRIC_MINISBLACK && samples_ == 1) ||
                        ((photometric_ == PHOTOMETRIC_RGB || photometric_ == PHOTOMETRIC_YCBCR) && samples_ == 3) ||
                        (photometric_ == PHOTOMETRIC_SEPARATED && samples_ == 4));
  }

  bool isFax() const {
    const int compression = field(TIFFTAG_COMPRESSION);
    return samples_ == 1 && field(TIFFTAG_BITSPERSAMPLE) == 1 &&
           (compression == COMPRESSION_CCITTRLE || compression == COMPRESSION_CCITTRLEW ||
            compression == COMPRESSION_CCITTFAX3 || compression == COMPRESSION_CCITTFAX4);
  }
  // The library undoes them only where the file says that there are some.
  bool keepDifferences(const VNKImage& image) const {
    const int compression = field(TIFFTAG_COMPRESSION);
    const bool known = compression == COMPRESSION_LZW || compression == COMPRESSION_DEFLATE ||
                       compression == COMPRESSION_ADOBE_DEFLATE;
    const bool whole = !TIFFIsTiled(tiff_) && (samples_ == 1 || field(TIFFTAG_PLANARCONFIG) == PLANARCONFIG_CONTIG);
    // Read() turns over all bits where 0 is white, which would spoil differences.
    const bool asTheyAre = photometric_ != PHOTOMETRIC_MINISWHITE && photometric_ != PHOTOMETRIC_PALETTE;
    // Samples 10, 12, 15 are stored as 10, 2, 3, and stay so once the predictor is set to none.
    // That comes last in the condition, so the setting changes only when all the rest fits.
    return known && whole && asTheyAre && image.bits == 8 && field(TIFFTAG_PREDICTOR) == PREDICTOR_HORIZONTAL &&
           TIFFSetField(tiff_, TIFFTAG_PREDICTOR, PREDICTOR_NONE) == 1;
  }

  // Strips are blocks as wide as the image. Each sample may have blocks of its own.
  int readBlocks(VNKImage& image) const {
    const bool tiled = TIFFIsTiled(tiff_), apart = samples_ > 1 && field(TIFFTAG_PLANARCONFIG) == PLANARCONFIG_SEPARATE;
    const auto samples = static_cast<std::size_t>(samples_);
    std::uint32_t blockWidth = width_, blockHeight = height_;
    if (tiled) {
      TIFFGetField(tiff_, TIFFTAG_TILEWIDTH, &blockWidth);
      TIFFGetField(tiff_, TIFFTAG_TILELENGTH, &blockHeight);
    } else {
      // Without this tag one strip holds everything; the default is a huge number, which is cut to
      // the height.
      TIFFGetFieldDefaulted(tiff_, TIFFTAG_ROWSPERSTRIP, &blockHeight);
      blockHeight = std::min(blockHeight, height_);
    }
    const std::size_t sampleBytes = image.bits == 16 ? 2 : 1;
    const std::uint64_t blockSize = tiled ? TIFFTileSize64(tiff_) : TIFFStripSize64(tiff_),
                        blockRow = tiled ? TIFFTileRowSize64(tiff_) : TIFFScanlineSize64(tiff_);
    // Bytes of a whole row in the result, rounded up: 10 pixels of 1 bit take 2. blockRow is the
    // same for one block in the file, and with separate planes for one sample only.
    const std::uint64_t row = (std::uint64_t{width_} * samples * static_cast<std::uint64_t>(image.bits) + 7) / 8;
    // None may be 0, or the loops would never move on; and both sizes are checked before room is
    // made.
    if (blockWidth == 0 || blockHeight == 0 || blockSize == 0 || blockRow == 0 || blockSize > kMostBytes ||
        row * height_ > kMostBytes)
      return damaged("TIFF");
    const std::unique_ptr<char[]> block(new char[blockSize]);
    for (std::uint32_t y = 0; y < height_; y += blockHeight) {
      const std::uint32_t rows = std::min(blockHeight, height_ - y);
      for (std::uint32_t x = 0; x < width_; x += blockWidth) {
        for (std::uint16_t s = 0; s < (apart ? samples_ : 1); ++s) {
          const auto size = static_cast<tmsize_t>(blockSize);
          const tmsize_t got = tiled ? TIFFReadEncodedTile(tiff_, TIFFComputeTile(tiff_, x, y, 0, s), block.get(), size)
                                     : TIFFReadEncodedStrip(tiff_, TIFFComputeStrip(tiff_, y, s), block.get(), size);
          // The last strip may hold fewer rows than the others, so only the rows needed are asked
          // for.
          if (got < 0 || static_cast<std::uint64_t>(got) < blockRow * rows) return damaged("TIFF");
          // Grows block by block as data really arrive, so a short file with a huge size fails
          // before much memory is used.
          if (image.rows.size() < row * (y + rows)) image.rows.resize(row * (y + rows));
          // Tiles can reach past the right edge: with a width of 100 and tiles of 64, the second
          // one gives 36 pixels.
          const std::size_t pixels = std::min(blockWidth, width_ - x);
          for (std::uint32_t i = 0; i < rows; ++i) {
            const char* from = block.get() + blockRow * i;
            char* to = image.rows.data() + row * (y + i);
            if (apart) {
              // Puts the samples of a pixel side by side: with 3 samples of one byte, sample 1 of
              // pixel 2 goes to 2 * 3 + 1 = 7.
              for (std::size_t p = 0; p < pixels; ++p)
                std::memcpy(to + ((x + p) * samples + s) * sampleBytes, from + p * sampleBytes, sampleBytes);
            } else {
              // Tile widths are multiples of 16 in this format, so a tile begins at a whole byte
              // even with 1 bit for a pixel. The minimum cuts off what lies past the right edge.
              const std::uint64_t start = x * samples * static_cast<std::size_t>(image.bits) / 8;
              std::memcpy(to + start, from, std::min(blockRow, row - start));
            }
          }
        }
      }
    }
    return 0;
  }

  void divideByAlpha(VNKImage& image) const {
    // Only where the file says that its colours are already multiplied by alpha.
    std::uint16_t count = 0, *kinds = nullptr;
    if (!TIFFGetField(tiff_, TIFFTAG_EXTRASAMPLES, &count, &kinds) || !count || kinds[0] != EXTRASAMPLE_ASSOCALPHA)
      return;
    const std::size_t colours = static_cast<std::size_t>(image.channels);
    for (std::size_t i = 0; i < image.alpha.size(); ++i) {
      const int alpha = image.alpha[i];
      // Undoes the multiplication, rounded: 64 with alpha 128 gives (64 * 255 + 64) / 128 = 128.
      // With alpha 0 nothing can be won back, and dividing is avoided. The limit of 255 catches
      // colours larger than their alpha.
      for (std::size_t c = 0; alpha && c < colours; ++c) {
        char& value = image.rows[i * colours + c];
        value = static_cast<char>(std::min(255, (static_cast<unsigned char>(value) * 255 + alpha / 2) / alpha));
      }
    }
  }

  // Samples of 16 bits, which the library gives in this machine's order, become bytes.
  static void shorten(VNKImage& image) {
    // In place, as byte i is written only after the bytes 2i and 2i + 1 were read. Rounded: 65535
    // gives 255, and 32768 gives 128.
    for (std::size_t i = 0; i < image.rows.size() / 2; ++i) {
      std::uint16_t value;
      std::memcpy(&value, &image.rows[2 * i], 2);
      image.rows[i] = static_cast<char>((value * 255 + 32767) / 65535);
    }
    image.rows.resize(image.rows.size() / 2);
    image.bits = 8;
  }

  // Some writers give the colours 8 bits instead of 16.
  int readPalette(VNKPackedImage& image) const {
    std::uint16_t* maps[3] = {};
    // Indexes with alpha have no way on from here.
    if (!image.alpha.empty() || !TIFFGetField(tiff_, TIFFTAG_COLORMAP, &maps[0], &maps[1], &maps[2]))
      return unsupported();
    const std::size_t count = std::size_t{1} << image.bits;
    // If no value of the three maps is above 255, they are taken as they are; otherwise 65535
    // becomes 255.
    const bool wide = std::any_of(maps, maps + 3, [count](const std::uint16_t* map) {
      return std::any_of(map, map + count, [](std::uint16_t value) { return value > 255; });
    });
    for (std::size_t i = 0; i < count; ++i) {
      for (const std::uint16_t* map : maps) image.palette += static_cast<char>(wide ? map[i] * 255 / 65535 : map[i]);
    }
    // After the palette is filled, because readProfile() takes its number of channels from that.
    readProfile(image);
    return 0;
  }

  // The library's own way to RGB, for rarer colours.
  int readConverted(VNKPackedImage& image) const {
    // The library writes its reason here and counts on 1024 characters.
    char message[1024];
    TIFFSetField(tiff_, TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);  // all are turned later, and by the same
    if (photometric_ == PHOTOMETRIC_PALETTE || !TIFFRGBAImageOK(tiff_, message)) return unsupported();
    const std::uint64_t pixels = std::uint64_t{width_} * height_;
    // The raster takes 4 bytes for each pixel.
    if (pixels > kMostBytes / 4) return damaged("TIFF");
    const std::unique_ptr<std::uint32_t[]> raster(new std::uint32_t[pixels]);
    if (!TIFFReadRGBAImageOriented(tiff_, width_, height_, raster.get(), ORIENTATION_TOPLEFT, 1))
      return damaged("TIFF");
    image.bits = 8;
    image.channels = 3;
    image.rows.resize(pixels * 3);
    for (std::size_t i = 0; i < pixels; ++i) {
      // Red is in the lowest 8 bits, then green and blue: 0xFF030201 gives the bytes 1, 2, 3. The
      // highest 8 bits, alpha, are dropped.
      for (unsigned c = 0; c < 3; ++c) image.rows[3 * i + c] = static_cast<char>(raster[i] >> 8 * c);
    }
    // Other colours, such as inks, have left the space that the file's profile describes.
    if (photometric_ == PHOTOMETRIC_RGB || photometric_ == PHOTOMETRIC_YCBCR) readProfile(image);
    return 0;
  }

  // A result other than 0 tells the library that the message is dealt with, so the global handler
  // does not print it.
  static int ignore(TIFF*, void*, const char*, const char*, va_list) { return 1; }

  // Null when the file could not be opened: GetPages() then finds no pages and Read() returns an
  // error.
  TIFF* tiff_;
  std::uint32_t width_ = 0, height_ = 0;
  int samples_ = 0, photometric_ = 0;
};

// ---- BMP

// How many bits of a pixel have a colour, and where they begin.
struct BMPField {
  std::uint32_t mask = 0;
  int Read(std::uint32_t pixel) const {
    if (mask == 0) return 0;
    // `unit` is the lowest bit of the mask. For 0x7C00 it is 1024 and `most` is 31, so a value of
    // 16 becomes (16 * 255 + 15) / 31 = 132.
    const std::uint64_t unit = mask & (~mask + 1), most = mask / unit;
    return static_cast<int>(((pixel & mask) / unit * 255 + most / 2) / most);
  }
};

int readBMP(std::string_view file, VNKPackedImage& image) {
  // Lowest byte first, and without a look at the file's size: whoever calls it must have made sure
  // that the bytes are there.
  const auto number = [&](std::size_t at, int bytes) {
    std::uint32_t value = 0;
    for (int i = 0; i < bytes; ++i)
      value |= std::uint32_t{static_cast<unsigned char>(file[at + static_cast<std::size_t>(i)])} << 8 * i;
    return value;
  };
  constexpr std::uint32_t kShortHeader = 40, kHeaderWithAlpha = 56, kMasks = 3;
  // More than 56 bytes cover all fixed fields read below, the last of which ends at 50. Too small
  // a file gets 0 here and is refused by the next check.
  const std::uint32_t header = file.size() > 56 ? number(14, 4) : 0;
  if (header < kShortHeader || header > file.size() - 14 - 4)
    return unsupported("This kind of bitmap file is not supported");
  const std::uint32_t start = number(10, 4), bits = number(28, 2), packing = number(30, 4);
  // Read as signed, because a negative height means that the top row comes first.
  const auto width = static_cast<std::int32_t>(number(18, 4)), height = static_cast<std::int32_t>(number(22, 4));
  const bool indexed = bits == 1 || bits == 4 || bits == 8, masked = bits == 16 || bits == 32;
  if (packing != 0 && !(packing == kMasks && masked)) return unsupported("Compressed Bitmaps are not supported");
  if (number(26, 2) != 1 || !(indexed || masked || bits == 24)) return unsupported();
  // Widened first, as the lowest value of 32 bits has no positive counterpart there.
  const std::uint64_t columns = static_cast<std::uint64_t>(std::abs(std::int64_t{width})),
                      rows = static_cast<std::uint64_t>(std::abs(std::int64_t{height}));
  // Stored rows fill up to 4 bytes: 10 pixels of 24 bits take (240 + 31) / 32 * 4 = 32, not 30.
  const std::uint64_t stored = (columns * bits + 31) / 32 * 4;
  // The order counts: no columns would make `stored` 0 and the division fail. This check also
  // allows the loops below to read pixels without looking at the end again.
  if (columns == 0 || rows == 0 || start > file.size() || rows > (file.size() - start) / stored) return damaged("BMP");
  image.width = static_cast<int>(columns);
  image.height = static_cast<int>(rows);
  image.bits = indexed ? static_cast<int>(bits) : 8;
  image.channels = indexed ? 1 : 3;
  image.dotsPerInchX = number(38, 4) * 0.0254;
  image.dotsPerInchY = number(42, 4) * 0.0254;
  if (indexed) {
    // The palette follows the header. 0 colours told means all that the bits allow. The count is
    // held to what fits before the pixels: with a header of 40 it begins at 54, and pixels from 62
    // leave room for 2 entries.
    const std::size_t colours = 14 + std::size_t{header}, most = std::size_t{1} << bits, told = number(46, 4),
                      count = std::min(told == 0 ? most : std::min(told, most),
                                       (std::max(std::size_t{start}, colours) - colours) / 4);
    for (std::size_t i = 0; i < count; ++i) {
      // Entries hold blue, green, red and a byte that is skipped.
      for (const std::size_t c : {2, 1, 0}) image.palette += file[colours + 4 * i + c];
    }
  }
  // The usual masks: 5 bits for each colour in 16, or 8 in 32. Alpha has none unless the file
  // gives it.
  BMPField fields[4] = {
      {bits == 16 ? 0x7C00U : 0xFF0000U}, {bits == 16 ? 0x3E0U : 0xFF00U}, {bits == 16 ? 0x1FU : 0xFFU}, {}};
  if (packing == kMasks) {
    // Larger headers have a fourth mask, for alpha. With shorter ones, only three follow.
    const std::size_t count = header >= kHeaderWithAlpha ? 4 : 3;
    if (file.size() < 54 + 4 * count) return damaged("BMP");
    for (std::size_t i = 0; i < count; ++i) fields[i].mask = number(54 + 4 * i, 4);
  }
  const std::size_t row = indexed ? (columns * bits + 7) / 8 : columns * 3, step = bits / 8;
  image.rows.resize(row * rows);
  if (fields[3].mask) image.alpha.reserve(columns * rows);
  for (std::uint64_t y = 0; y < rows; ++y) {
    // Usually the bottom row comes first: of 3 rows, row 0 of the image is then stored as row 2.
    std::size_t from = start + stored * (height < 0 ? y : rows - 1 - y);
    char* to = image.rows.data() + row * y;
    if (indexed) {
      std::copy_n(file.data() + from, row, to);
      continue;
    }
    for (std::size_t x = 0; x < columns; ++x, from += step, to += 3) {
      if (!masked) {
        // Blue, green, red in the file become red, green, blue.
        std::reverse_copy(file.data() + from, file.data() + from + 3, to);
        continue;
      }
      const std::uint32_t pixel = number(from, static_cast<int>(step));
      for (std::size_t c = 0; c < 3; ++c) to[c] = static_cast<char>(fields[c].Read(pixel));
      if (fields[3].mask) image.alpha.push_back(static_cast<std::uint8_t>(fields[3].Read(pixel)));
    }
  }
  // Black and white needs no palette.
  const std::string black(3, '\0'), white(3, '\xFF');
  // After this a bit of 0 is black. Where the palette puts white first, all bits are turned over;
  // without a palette they stay as they are.
  if (bits == 1 && (image.palette == white + black || image.palette == black + white || image.palette.empty())) {
    if (image.palette.starts_with(white)) {
      for (char& byte : image.rows) byte = static_cast<char>(~byte);
    }
    image.palette.clear();
  }
  return 0;
}

// Only its beginning is looked at: such files can be large, and are asked for page by page.
int isTIFF(const std::string& path, bool& is) {
  std::shared_ptr<VNKSource> source;
  if (const int error = VNKSource::Open(path, source)) return error;
  // The two letters of the byte order are enough here; whether the rest is sound is left to the
  // library.
  const auto* start = reinterpret_cast<const char*>(source->Data(0, 2));
  is = start && (std::string_view(start, 2) == "II" || std::string_view(start, 2) == "MM");
  return 0;
}

}  // namespace

// Fills `image` anew for any format. Only TIFF files are opened by their path and have pages; the
// others are loaded whole, and `page` plays no part.
static int readFile(const std::string& path, VNKPackedImage& image, int page, bool packed) {
  image = {};
  bool tiff = false;
  if (const int error = isTIFF(path, tiff)) return error;
  if (tiff) {
    image.format = VNKImageFormat::TIFF;
    return TIFFReader(path).Read(image, page, packed);
  }
  std::string bytes;
  if (const int error = vnkReadFile(path, bytes)) return error;
  const std::string_view file = bytes;
  if (file.starts_with("\xFF\xD8")) {
    image.format = VNKImageFormat::JPEG;
    if (const int error = readJPEG(file, image)) return error;
    if (packed) {
      image.packing = VNKImagePacking::JPEG;
      // Moved only after readJPEG() is done, since `file` is a view of these bytes.
      image.rows = std::move(bytes);
    }
    return 0;
  }
  if (file.starts_with("\x89PNG\r\n\x1A\n")) {
    image.format = VNKImageFormat::PNG;
    return PNGReader(file, packed).Read(image);
  }
  if (file.starts_with("BM")) {
    image.format = VNKImageFormat::BMP;
    return readBMP(file, image);
  }
  return vnkErrorSet(VNK_UNEXPECTED_FORMAT, "This is not an image file");
}

int vnkImageRead(const std::string& path, VNKImage& image, int page) {
  VNKPackedImage read;
  int error = readFile(path, read, page, false);
  // Callers of this function get no palette, as VNKImage alone cannot tell them of one.
  if (!error && !read.palette.empty()) error = expandPalette(read);
  // Happens after an error as well, so the caller's former image is gone in any case.
  image = std::move(read);
  return error;
}

int vnkImageReadPacked(const std::string& path, VNKPackedImage& image, int page) {
  return readFile(path, image, page, true);
}

int vnkImageGetPageCount(const std::string& path) {
  bool tiff = false;
  // A file that cannot be opened also counts as one page; the error shows when that page is read.
  if (isTIFF(path, tiff) != 0 || !tiff) return 1;
  // At least 1, to match Read(), which accepts page 0 even when no directory counts as a page.
  return std::max(1, static_cast<int>(TIFFReader(path).GetPages().size()));
}
