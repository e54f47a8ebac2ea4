// PNG, TIFF and JPEG go through their libraries, BMP is written here. The C libraries leave a failed call through
// longjmp, so each call stands in a function in which nothing needs a destructor.
#include "global/vnkimageout.h"

#include <png.h>
#include <tiffio.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <ctime>
#include <iterator>
#include <utility>

#include "global/vnkcolour.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkjpeg.h"

namespace {

// Indexed by the numeric value of VNKPixelKind, so the order must follow that enumeration, and a
// new kind needs an entry here. The BMP header and vnkPixelRowBytes() both take their sizes from
// it.
constexpr int kBitsPerPixel[] = {1, 8, 24, 32, 32, 4, 8};

int refuse(const char* format) {
  return vnkErrorSet(VNK_UNEXPECTED_FORMAT, "%s files cannot hold these colours", format);
}

// The factor is the one that readers of our files know: 300 dots per inch are 11808.
std::uint32_t dotsPerMetre(double dotsPerInch) {
  // Adding 0.5 before the cast rounds to the nearest whole number: 96 dots per inch give 3778.67,
  // then 3779.17, stored as 3779. The upper bound keeps the result within a signed 32-bit field as
  // well, which is how BMP headers hold it.
  return static_cast<std::uint32_t>(std::clamp(dotsPerInch * 1417 / 36 + 0.5, 0.0, 2e9));
}

constexpr char kSoftware[] = "Written using Velno Technology";

// Gives the local time in a strftime() form. A text that does not fit the 64 bytes makes
// strftime() return 0, and the result is then an empty string.
std::string timeNow(const char* form) {
  const std::time_t now = std::time(nullptr);
  std::tm parts{};
  localtime_r(&now, &parts);
  char text[64];
  return {text, std::strftime(text, sizeof text, form, &parts)};
}

// Hands rows to libpng one at a time; what it compresses comes back through the static write() and
// goes on to out(). That callback reports nothing to libpng, so begin() and writeRow() ask
// out().error() after each successful call, and for end() the caller, End(), does so.
class PNGOutput : public VNKImageOutput {
 public:
  // libpng accepts null pointers here, so this also holds when begin() refused the colours or
  // could not create the structures.
  ~PNGOutput() override { png_destroy_write_struct(&png_, &info_); }

 protected:
  int begin() override {
    int bits = 8, colour = PNG_COLOR_TYPE_RGB;
    switch (page_.kind) {
      case VNKPixelKind::Bits:
        bits = 1;
        // One-bit images are grey ones with fewer bits, so this case sets the depth and takes its
        // colour type from the next.
        [[fallthrough]];
      case VNKPixelKind::Grey:
        colour = PNG_COLOR_TYPE_GRAY;
        break;
      case VNKPixelKind::RGB:
        break;
      case VNKPixelKind::RGBA:
        colour = PNG_COLOR_TYPE_RGB_ALPHA;
        break;
      default:
        return refuse("PNG");
    }
    png_ = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, leave, ignore);
    info_ = png_ ? png_create_info_struct(png_) : nullptr;
    // info_ is null as well when png_ could not be made, so one test covers both allocations.
    if (!info_) return vnkErrorSet(VNK_NO_MEMORY, "PNG stream");
    png_set_write_fn(png_, &out(), write, flush);
    // These strings are members made before writeHeader() because that function calls setjmp(),
    // and a jump past a local string would skip its destructor.
    number_ = std::to_string(page_.source.page);
    time_ = timeNow("%c");
    return writeHeader(bits, colour) ? out().error() : failed();
  }
  int writeRow(const std::uint8_t* row) override { return writePixels(row) ? out().error() : failed(); }
  int end() override { return writeEnd() ? 0 : failed(); }

 private:
  bool writeHeader(int bits, int colour) {
    // Each function that calls libpng sets its own return point. A jump to one set by an earlier
    // function would land in a stack frame that no longer exists.
    if (setjmp(png_jmpbuf(png_))) return false;
    // A low zlib level, which favours speed over the smallest file.
    png_set_compression_level(png_, 3);
    png_set_IHDR(png_, info_, static_cast<png_uint_32>(page_.width), static_cast<png_uint_32>(page_.height), bits,
                 colour, PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    const png_uint_32 density = dotsPerMetre(page_.dotsPerInch);
    png_set_pHYs(png_, info_, density, density, PNG_RESOLUTION_METER);
    const std::pair<const char*, char*> facts[] = {{"Comment", page_.comment.data()},
                                                   {"Copyright", page_.copyright.data()},
                                                   {"Document Name", page_.source.document.data()},
                                                   {"Page Number", number_.data()},
                                                   {"Software", software_.data()},
                                                   {"Time", time_.data()}};
    constexpr int kWithoutSource = 2;
    const int count = page_.source.document.empty() ? kWithoutSource : static_cast<int>(std::size(facts));
    png_text texts[std::size(facts)] = {};
    for (std::size_t i = 0; i < std::size(facts); ++i) {
      texts[i].key = const_cast<char*>(facts[i].first);
      texts[i].text = facts[i].second;
    }
    for (png_text& text : texts) {  // readers take plain text chunks for Latin-1
      const std::string_view bytes = text.text;
      // Where char is signed, bytes from 0x80 up are negative, so a text with any character
      // outside ASCII fails this test and goes into an iTXt chunk, which is UTF-8. An empty text
      // counts as plain.
      const bool plain = std::all_of(bytes.begin(), bytes.end(), [](char c) { return c > 0; });
      text.compression = plain ? PNG_TEXT_COMPRESSION_NONE : PNG_ITXT_COMPRESSION_NONE;
    }
    png_set_text(png_, info_, texts, count);
    png_write_info(png_, info_);
    return true;
  }
  bool writePixels(const std::uint8_t* row) {
    if (setjmp(png_jmpbuf(png_))) return false;
    png_write_row(png_, row);
    return true;
  }
  bool writeEnd() {
    if (setjmp(png_jmpbuf(png_))) return false;
    png_write_end(png_, info_);
    return true;
  }
  int failed() const { return vnkErrorSet(VNK_WRITE_FAILED, "PNG engine failed"); }
  // libpng requires that its error handler does not return. The jump ends in the setjmp() of
  // whichever of writeHeader(), writePixels() or writeEnd() is running, which then returns false.
  [[noreturn]] static void leave(png_structp png, png_const_charp) { png_longjmp(png, 1); }
  static void ignore(png_structp, png_const_charp) {}
  static void write(png_structp png, png_bytep bytes, png_size_t size) {
    static_cast<VNKOutput*>(png_get_io_ptr(png))->Write(bytes, size);
  }
  static void flush(png_structp) {}

  std::string number_, software_ = kSoftware, time_;  ///< that libpng reads while it writes
  png_structp png_ = nullptr;
  png_infop info_ = nullptr;
};

// libtiff goes back to earlier places of its file, so it works on a temporary one.
class TIFFOutput : public VNKImageOutput {
 public:
  ~TIFFOutput() override {
    // The file is closed before it is removed. After end() tiff_ is null, so it is not closed
    // twice, and only the temporary file is left to delete.
    if (tiff_) TIFFClose(tiff_);
    if (!temporary_.empty()) vnkUnlink(temporary_);
  }

 protected:
  int begin() override {
    if (page_.kind == VNKPixelKind::Indexed4 || page_.kind == VNKPixelKind::Indexed8) return refuse("TIFF");
    // The first page creates the file. For each later page the file is open already, and
    // TIFFWriteDirectory() finishes the page before, so that the fields set next belong to a new
    // one.
    if (!tiff_) {
      if (const int error = vnkTmpName(temporary_, "tif")) return error;
      TIFFOpenOptions* options = TIFFOpenOptionsAlloc();
      // libtiff keeps the address of error_ for as long as the file is open, so this object must
      // stay where it is until TIFFClose().
      TIFFOpenOptionsSetErrorHandlerExtR(options, record, &error_);
      TIFFOpenOptionsSetWarningHandlerExtR(options, ignore, nullptr);
      tiff_ = TIFFOpenExt(temporary_.c_str(), "w", options);
      // The options are needed only during the call that opens the file, so they can go whether it
      // succeeded or not.
      TIFFOpenOptionsFree(options);
      if (!tiff_) return vnkErrorSet(VNK_CREATE_FAILED, "Failed to create tiff stream");
    } else if (!TIFFWriteDirectory(tiff_)) {
      return failed();
    }
    setFields();
    // The results of the single TIFFSetField() calls are not looked at; a failure that libtiff
    // reports has reached error_ through record().
    return error_;
  }
  int writeRow(const std::uint8_t* row) override {
    buffer_.assign(row, row + vnkPixelRowBytes(page_.kind, page_.width));  // the library may change it
    if (page_.kind == VNKPixelKind::Bits) {
      // Rows come with set bits as white, while the file is declared MINISWHITE, where 0 is white.
      // A byte 0xF0, four white pixels and four black ones, is stored as 0x0F.
      for (std::uint8_t& byte : buffer_) byte = static_cast<std::uint8_t>(~byte);
    }
    return TIFFWriteScanline(tiff_, buffer_.data(), static_cast<std::uint32_t>(row_), 0) == 1 ? 0 : failed();
  }
  int end() override {
    // Writes the directory of the last page; those of earlier pages were written by begin() when
    // the next page started.
    const bool written = TIFFWriteDirectory(tiff_) && !error_;
    TIFFClose(tiff_);
    tiff_ = nullptr;
    // error_ is looked at again because TIFFClose() may still write, and so may fail after the
    // directory went well.
    if (!written || error_) return failed();
    std::shared_ptr<VNKSource> file;
    if (const int error = VNKSource::Open(temporary_, file)) return error;
    // Only now does anything reach out(): the finished temporary file is copied there as a whole,
    // so a failure before this point leaves out() without a partial TIFF.
    return file->CopyTo(out(), 0, file->size()) ? 0 : vnkErrorSet(VNK_READ_FAILED, "Cannot read the new picture");
  }

 private:
  void setFields() {
    struct Layout {
      int bits, samples, photometric, compression;
    };
    // Fax data are usually black on white, so set bits are black there.
    constexpr Layout kLayouts[] = {{1, 1, PHOTOMETRIC_MINISWHITE, COMPRESSION_CCITTFAX4},
                                   {8, 1, PHOTOMETRIC_MINISBLACK, COMPRESSION_PACKBITS},
                                   {8, 3, PHOTOMETRIC_RGB, COMPRESSION_PACKBITS},
                                   {8, 4, PHOTOMETRIC_SEPARATED, COMPRESSION_PACKBITS},
                                   {8, 4, PHOTOMETRIC_RGB, COMPRESSION_PACKBITS}};
    const Layout& layout = kLayouts[static_cast<std::size_t>(page_.kind)];
    TIFFSetField(tiff_, TIFFTAG_IMAGEWIDTH, page_.width);
    TIFFSetField(tiff_, TIFFTAG_IMAGELENGTH, page_.height);
    TIFFSetField(tiff_, TIFFTAG_BITSPERSAMPLE, layout.bits);
    TIFFSetField(tiff_, TIFFTAG_SAMPLESPERPIXEL, layout.samples);
    TIFFSetField(tiff_, TIFFTAG_PHOTOMETRIC, layout.photometric);
    if (page_.kind == VNKPixelKind::CMYK) TIFFSetField(tiff_, TIFFTAG_INKSET, INKSET_CMYK);
    if (page_.kind == VNKPixelKind::RGBA) {
      const std::uint16_t alpha = EXTRASAMPLE_UNASSALPHA;
      // A fourth sample besides RGB has to be declared. This value says that it is opacity and
      // that the colours are not multiplied by it.
      TIFFSetField(tiff_, TIFFTAG_EXTRASAMPLES, 1, &alpha);
    }
    TIFFSetField(tiff_, TIFFTAG_COMPRESSION, layout.compression);
    TIFFSetField(tiff_, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    TIFFSetField(tiff_, TIFFTAG_SUBFILETYPE, 0);
    TIFFSetField(tiff_, TIFFTAG_XRESOLUTION, page_.dotsPerInch);
    TIFFSetField(tiff_, TIFFTAG_YRESOLUTION, page_.dotsPerInch);
    TIFFSetField(tiff_, TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);
    // TIFFDefaultStripSize() works from the fields set so far, such as width, sample layout and
    // compression, so this has to come after them. The minimum keeps a low image from claiming
    // more rows in a strip than it has.
    TIFFSetField(tiff_, TIFFTAG_ROWSPERSTRIP,
                 std::min(TIFFDefaultStripSize(tiff_, 0), static_cast<std::uint32_t>(page_.height)));
    if (!page_.profile.empty())
      TIFFSetField(tiff_, TIFFTAG_ICCPROFILE, static_cast<std::uint32_t>(page_.profile.size()), page_.profile.data());
    TIFFSetField(tiff_, TIFFTAG_IMAGEDESCRIPTION, (page_.comment + " " + page_.copyright).c_str());
    if (page_.source.document.empty()) return;
    TIFFSetField(tiff_, TIFFTAG_DOCUMENTNAME, page_.source.document.c_str());
    // TIFF counts pages from 0, so source page 1 is stored as 0. The second value is the total,
    // where 0 means that it is not known.
    TIFFSetField(tiff_, TIFFTAG_PAGENUMBER, page_.source.page - 1, 0);
    TIFFSetField(tiff_, TIFFTAG_SOFTWARE, kSoftware);
    TIFFSetField(tiff_, TIFFTAG_DATETIME, timeNow("%Y:%m:%d %H:%M:%S").c_str());
  }
  // Prefers the error that record() kept, since it has libtiff's own message; the general one is
  // for calls that failed without a report.
  int failed() const { return error_ ? error_ : vnkErrorSet(VNK_TIFF, "Cannot write the picture"); }

  // Receives libtiff's error messages and turns the first into an error code in error_. Longer
  // messages are cut to 511 characters. Returning 1 tells libtiff that the message is dealt with,
  // so it does not go on to the global handler.
  static int record(TIFF*, void* user, const char*, const char* format, va_list values) {
    char text[512];
    std::vsnprintf(text, sizeof text, format ? format : "", values);
    int& error = *static_cast<int*>(user);
    if (error) return 1;  // the first one tells the cause
    error = std::string_view(text) == "Maximum TIFF file size exceeded"
                ? vnkErrorSet(VNK_TIFF_TOO_LARGE,
                              "TIFF file size has exceeded the maximum size of 4GB\nPlease select a lower resolution, "
                              "or if you're exporting a multi-page TIFF, export fewer pages.")
                : vnkErrorSet(VNK_TIFF, "%s", text);
    return 1;
  }
  static int ignore(TIFF*, void*, const char*, const char*, va_list) { return 1; }

  std::string temporary_;
  TIFF* tiff_ = nullptr;
  int error_ = 0;
  std::vector<std::uint8_t> buffer_;
};

// Feeds rows to libjpeg, which fills bytes_; the destination callbacks pass each full buffer, and
// at the end the remainder, to out(). CMYK pages are either kept as inks or turned to RGB row by
// row, as jpegKeepsInks says. That setting must not change between begin() and the last row, or
// the rows would no longer have the number of samples the compressor was told.
class JPEGOutput : public VNKImageOutput {
 public:
  // Before jpeg_create_compress() the structure is all zero and has no memory manager, and then
  // this call does nothing. So it holds for a page that begin() refused, too.
  ~JPEGOutput() override { jpeg_destroy_compress(&info_); }

 protected:
  int begin() override {
    if (page_.kind != VNKPixelKind::Grey && page_.kind != VNKPixelKind::RGB && page_.kind != VNKPixelKind::CMYK)
      return refuse("JPEG");
    // Both are set before jpeg_create_compress(), which keeps these two members while it clears
    // the rest: it may already fail and need the error manager, and the callbacks find this object
    // through client_data.
    info_.err = &errors_.manager;
    info_.client_data = this;
    return writeHeader() ? out().error() : failed();
  }
  int writeRow(const std::uint8_t* row) override {
    if (page_.kind == VNKPixelKind::CMYK && !jpegKeepsInks) {
      // The buffer is a member so that it is allocated once and reused for each row, and so that
      // no vector lives in writePixels(), which an error leaves by a jump.
      rgb_.resize(static_cast<std::size_t>(page_.width) * 3);
      convertCMYKtoRGB(row, static_cast<std::size_t>(page_.width), rgb_.data());
      row = rgb_.data();
    }
    return writePixels(row) ? out().error() : failed();
  }
  int end() override { return writeEnd() ? 0 : failed(); }

 private:
  bool writeHeader() {
    if (setjmp(errors_.escape)) return false;
    jpeg_create_compress(&info_);
    destination_.init_destination = [](j_compress_ptr info) { self(info).emptyBuffer(); };
    destination_.empty_output_buffer = [](j_compress_ptr info) -> boolean {
      JPEGOutput& output = self(info);
      // libjpeg calls this when the buffer is full and expects all of it to be written, whatever
      // free_in_buffer says at that moment. TRUE tells it to go on with the emptied buffer.
      output.out().Write(output.bytes_, sizeof output.bytes_);
      output.emptyBuffer();
      return TRUE;
    };
    destination_.term_destination = [](j_compress_ptr info) {
      JPEGOutput& output = self(info);
      // At the end the buffer is partly filled: with 4096 bytes in all and 1000 still free, 3096
      // are written.
      output.out().Write(output.bytes_, sizeof output.bytes_ - output.destination_.free_in_buffer);
    };
    info_.dest = &destination_;
    info_.image_width = static_cast<JDIMENSION>(page_.width);
    info_.image_height = static_cast<JDIMENSION>(page_.height);
    const bool grey = page_.kind == VNKPixelKind::Grey, inks = page_.kind == VNKPixelKind::CMYK && jpegKeepsInks;
    info_.input_components = grey ? 1 : inks ? 4 : 3;
    info_.in_color_space = grey ? JCS_GRAYSCALE : inks ? JCS_CMYK : JCS_RGB;
    // The defaults depend on in_color_space, so that is set before. They also reset density,
    // quality and progression, so those are set after.
    jpeg_set_defaults(&info_);
    if (inks) jpeg_set_colorspace(&info_, JCS_YCCK);  // which packs better
    info_.density_unit = 1;                           // dots per inch
    // The field has 16 bits and the lower bound avoids a density of 0: a page with 0 dots per inch
    // gets 1, and 299.7 becomes 300.
    info_.X_density = info_.Y_density = static_cast<UINT16>(std::clamp(page_.dotsPerInch + 0.5, 1.0, 65535.0));
    if (jpegProgressive) jpeg_simple_progression(&info_);
    jpeg_set_quality(&info_, jpegQuality, TRUE);
    jpeg_start_compress(&info_, TRUE);
    // Markers of this kind have to stand between jpeg_start_compress() and the first row, so the
    // texts are written here and not in end().
    writeText(page_.copyright);
    writeText(page_.comment);
    return true;
  }
  void writeText(const std::string& text) {
    // The length field of a marker has 16 bits and counts its own two bytes, which leaves 65535 -
    // 2 for the text. What is longer is cut.
    constexpr std::size_t kLongest = 65533;
    if (text.empty()) return;
    jpeg_write_marker(&info_, JPEG_COM, reinterpret_cast<const JOCTET*>(text.data()),
                      static_cast<unsigned>(std::min(text.size(), kLongest)));
  }
  bool writePixels(const std::uint8_t* row) {
    if (setjmp(errors_.escape)) return false;
    auto* line = const_cast<JSAMPROW>(row);
    jpeg_write_scanlines(&info_, &line, 1);
    return true;
  }
  bool writeEnd() {
    if (setjmp(errors_.escape)) return false;
    jpeg_finish_compress(&info_);
    return true;
  }
  void emptyBuffer() {
    destination_.next_output_byte = bytes_;
    destination_.free_in_buffer = sizeof bytes_;
  }
  int failed() const { return vnkErrorSet(VNK_SYSTEM, "JPEG Compression Engine : %s", errors_.message); }
  static JPEGOutput& self(j_compress_ptr info) { return *static_cast<JPEGOutput*>(info->client_data); }

  jpeg_compress_struct info_{};
  VNKJPEGErrors errors_;
  jpeg_destination_mgr destination_{};
  JOCTET bytes_[1 << 12];
  std::vector<std::uint8_t> rgb_;
};

// Rows stand from the top down, which a negative height tells.
class BMPOutput : public VNKImageOutput {
 protected:
  int begin() override {
    if (page_.kind == VNKPixelKind::CMYK || page_.kind == VNKPixelKind::RGBA) return refuse("BMP");
    const std::uint32_t bits = static_cast<std::uint32_t>(kBitsPerPixel[static_cast<std::size_t>(page_.kind)]);
    const std::vector<std::uint8_t> palette = makePalette(bits);
    // BMP rows fill whole groups of four bytes: 5 RGB pixels take 15 bytes and are stored as 16.
    const std::size_t rowBytes = (vnkPixelRowBytes(page_.kind, page_.width) + 3) / 4 * 4;
    // Computed in 64 bits so that the test below sees the true size; the header has only 32 bits
    // for it. The 54 bytes are the file header of 14 and the information header of 40.
    const std::uint64_t pixels = std::uint64_t{rowBytes} * static_cast<std::uint64_t>(page_.height),
                        start = 54 + palette.size();
    if (pixels + start > UINT32_MAX) return vnkErrorSet(VNK_LIMIT, "The image is too large for a BMP file");
    // Zeroed once here. writeRow() overwrites only the bytes of the pixels, so the padding behind
    // them stays 0.
    stored_.assign(rowBytes, 0);
    out().Write("BM");
    put32(static_cast<std::uint32_t>(start + pixels));
    put32(0);
    put32(static_cast<std::uint32_t>(start));
    put32(40);
    put32(static_cast<std::uint32_t>(page_.width));
    put32(static_cast<std::uint32_t>(-page_.height));
    // Two 16-bit fields in one call: as the low half goes out first, 24 bits per pixel give the
    // bytes 1, 0, 24, 0.
    put32(1 | bits << 16);  // planes, bits per pixel
    put32(0);
    put32(static_cast<std::uint32_t>(pixels));
    put32(dotsPerMetre(page_.dotsPerInch));
    put32(dotsPerMetre(page_.dotsPerInch));
    // The number of palette entries at four bytes each; 0 for RGB, which has no palette.
    put32(static_cast<std::uint32_t>(palette.size() / 4));
    put32(0);
    out().Write(palette.data(), palette.size());
    return out().error();
  }
  int writeRow(const std::uint8_t* row) override {
    std::copy_n(row, vnkPixelRowBytes(page_.kind, page_.width), stored_.begin());
    if (page_.kind == VNKPixelKind::RGB) {
      // Rows come as red, green, blue and BMP wants blue first, so the outer two change places.
      // This is done in stored_ because the caller's row is constant.
      for (std::size_t i = 0; i < static_cast<std::size_t>(page_.width); ++i)
        std::swap(stored_[3 * i], stored_[3 * i + 2]);
    }
    out().Write(stored_.data(), stored_.size());
    return out().error();
  }
  int end() override { return 0; }

 private:
  // Blue, green, red and 0 for each index.
  std::vector<std::uint8_t> makePalette(std::uint32_t bits) const {
    // Images of more than 8 bits hold their colours themselves and get no palette. Bits and Grey
    // do get one, as BMP reads their samples as indices.
    if (bits > 8) return {};
    const std::size_t count = std::size_t{1} << bits;
    const bool given = page_.kind == VNKPixelKind::Indexed4 || page_.kind == VNKPixelKind::Indexed8;
    std::vector<std::uint8_t> palette(4 * count);
    for (std::size_t i = 0; i < count; ++i) {
      for (std::size_t c = 0; c < 3; ++c) {
        const std::size_t place = 3 * i + 2 - c;
        // Without a given palette the entries are an even grey ramp: 0 and 255 for one bit, and
        // the index itself for eight. A given palette has red first, so for index 1 the places 5,
        // 4 and 3 are read for blue, green and red. Entries beyond its end become black.
        palette[4 * i + c] = !given                         ? static_cast<std::uint8_t>(i * 255 / (count - 1))
                             : place < page_.palette.size() ? page_.palette[place]
                                                            : std::uint8_t{0};
      }
    }
    return palette;
  }
  void put32(std::uint32_t value) {
    // The lowest byte goes first, as BMP files want it, whatever the byte order of the machine.
    for (int shift = 0; shift < 32; shift += 8) out().Put(static_cast<char>(value >> shift));
  }

  std::vector<std::uint8_t> stored_;
};

// Writes the bytes of each row as they come, without header, padding or conversion. A reader has
// to know the size and the kind of pixels from elsewhere.
class RawOutput : public VNKImageOutput {
 protected:
  int begin() override { return 0; }
  int writeRow(const std::uint8_t* row) override {
    out().Write(row, vnkPixelRowBytes(page_.kind, page_.width));
    return out().error();
  }
  int end() override { return 0; }
};

}  // namespace

// Counts bits and rounds up to whole bytes: 10 pixels of one bit need 2 bytes, and 5 pixels of
// four bits need 3. The width is widened before the product, and it must not be negative.
std::size_t vnkPixelRowBytes(VNKPixelKind kind, int width) {
  return (static_cast<std::size_t>(width) * static_cast<std::size_t>(kBitsPerPixel[static_cast<std::size_t>(kind)]) +
          7) /
         8;
}

VNKImageOutput::VNKImageOutput() = default;
VNKImageOutput::~VNKImageOutput() = default;

static std::unique_ptr<VNKImageOutput> create(VNKImageFormat format) {
  switch (format) {
    case VNKImageFormat::PNG:
      return std::make_unique<PNGOutput>();
    case VNKImageFormat::TIFF:
      return std::make_unique<TIFFOutput>();
    case VNKImageFormat::JPEG:
      return std::make_unique<JPEGOutput>();
    case VNKImageFormat::BMP:
      return std::make_unique<BMPOutput>();
    case VNKImageFormat::Raw:
      return std::make_unique<RawOutput>();
  }
  // Reached only by a value that is none of the formats above, such as a number cast to the
  // enumeration.
  vnkErrorSet(VNK_UNEXPECTED_FORMAT, "Unknown output format");
  return nullptr;
}

// Only remembers the path. The file is opened by the first Begin(), so a path that cannot be
// written shows up there and not here.
int VNKImageOutput::Create(VNKImageFormat format, const std::string& path, std::unique_ptr<VNKImageOutput>& output) {
  output = create(format);
  if (!output) return VNK_UNEXPECTED_FORMAT;
  output->path_ = path;
  return 0;
}

// Only the address of out is kept, so the caller's stream must outlive the image output. With no
// file_ there is nothing to commit, and End() returns the state of the stream.
int VNKImageOutput::Create(VNKImageFormat format, VNKOutput& out, std::unique_ptr<VNKImageOutput>& output) {
  output = create(format);
  if (!output) return VNK_UNEXPECTED_FORMAT;
  output->out_ = &out;
  return 0;
}

int VNKImageOutput::Begin(const VNKImagePage& page) {
  if (page.width <= 0 || page.height <= 0) return vnkErrorSet(VNK_OUT_OF_RANGE, "An image needs a size");
  if (begun_ && row_ < page.height) return vnkErrorSet(VNK_NOT_READY, "The image before lacks rows");
  // begun_ stays set after the last row until End() is called, so a Begin() that finds it set asks
  // for a further page in the same file.
  if (begun_ && !dynamic_cast<TIFFOutput*>(this))
    return vnkErrorSet(VNK_UNEXPECTED_FORMAT, "Only TIFF files have several pages");
  if (!out_) {
    file_ = std::make_unique<VNKFileReplacement>();
    out_ = file_.get();
    if (const int error = file_->Open(path_)) return error;
  }
  // The page and the row count must be in place before begin(), since the formats read page_ while
  // they write their headers.
  page_ = page;
  row_ = 0;
  const int error = begin();
  // After a failed begin() both WriteRow() and End() refuse to go on.
  begun_ = !error;
  return error;
}

// Takes the rows from the top down, one for each call. After a row has failed, begun_ is off, so
// further rows and End() return errors and the format is not called again.
int VNKImageOutput::WriteRow(const std::uint8_t* row) {
  if (!begun_ || row_ >= page_.height) return vnkErrorSet(VNK_OUT_OF_RANGE, "The image has no such row");
  const int error = writeRow(row);
  begun_ = !error;
  // Counted after writeRow(), because TIFFOutput uses row_ as the number of the current line,
  // starting from 0.
  ++row_;
  return error;
}

int VNKImageOutput::End() {
  if (!begun_ || row_ < page_.height) return vnkErrorSet(VNK_NOT_READY, "The image lacks rows");
  // Cleared before end(), so a second End() is refused even if this one fails.
  begun_ = false;
  if (const int error = end()) return error;
  // Commit() is reached only when end() succeeded, so an image that could not be finished is not
  // committed to its path.
  return file_ ? file_->Commit() : out_->error();
}
