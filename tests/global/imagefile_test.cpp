/*
 * Sends generated pixels through VNKImageOutput, reads the files back with vnkImageRead and
 * compares size, rows, opacity and resolution. writeImage keeps the order of calls: Create, Begin
 * with a page, one WriteRow for each row, then End. Where a file has to have a form such as tiles,
 * separate planes or interlacing, writeTIFF and writePNG build it with libtiff and libpng
 * directly. Other tests patch the bytes of finished files to reach headers, orientations and
 * damage.
 */
#include <gtest/gtest.h>
#include <png.h>
#include <tiffio.h>

#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkimagein.h"
#include "tests/support/tempfolder.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// Rows of a pattern in which neither direction nor order of colours can be mistaken.
Bytes pattern(VNKPixelKind kind, int width, int height) {
  Bytes rows(vnkPixelRowBytes(kind, width) * static_cast<std::size_t>(height));
  std::uint32_t value = 7;
  // The arithmetic wraps at 32 bits, and bits 16 to 23 are taken because the low bits of such a
  // generator repeat soon. It starts from 7 on each call, so equal arguments give equal rows.
  for (std::uint8_t& byte : rows) byte = static_cast<std::uint8_t>((value = value * 1103515245 + 12345) >> 16);
  return rows;
}

// `target`: a path, or any output.
template <class Target>
int writeImage(VNKImageFormat format, Target& target, const VNKImagePage& page, const Bytes& rows) {
  std::unique_ptr<VNKImageOutput> file;
  // The first error ends the work, and the output is then destroyed without End. The rows aren't
  // counted against page.height, so a test can hand over too few of them.
  if (const int error = VNKImageOutput::Create(format, target, file)) return error;
  if (const int error = file->Begin(page)) return error;
  const std::size_t size = vnkPixelRowBytes(page.kind, page.width);
  for (std::size_t at = 0; at < rows.size(); at += size) {
    if (const int error = file->WriteRow(&rows[at])) return error;
  }
  return file->End();
}

VNKImagePage makePage(VNKPixelKind kind, int width, int height, double dotsPerInch = 300) {
  VNKImagePage page;
  page.kind = kind;
  page.width = width;
  page.height = height;
  page.dotsPerInch = dotsPerInch;
  return page;
}

std::string text(const Bytes& bytes) {
  return {bytes.begin(), bytes.end()};
}

// A TIFF file of a kind that we don't write ourselves.
struct TiffFields {
  int width, height, bits, samples, photometric;
  bool tiled = false, apart = false;
  // Either empty or 768 entries: 256 reds, then the greens, then the blues.
  std::vector<std::uint16_t> palette = {};
};
// The blocks must already lie in the order of the file, one whole strip or tile after another,
// since nothing is rearranged here. The name is fixed, so a further call in the same folder
// replaces the file.
std::string writeTIFF(const TempFolder& folder, const TiffFields& f, const Bytes& blocks) {
  const std::string path = folder.file("other.tif");
  TIFF* tiff = TIFFOpen(path.c_str(), "w");
  TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, f.width);
  TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, f.height);
  TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, f.bits);
  TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, f.samples);
  TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, f.photometric);
  TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, f.apart ? PLANARCONFIG_SEPARATE : PLANARCONFIG_CONTIG);
  TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_LZW);
  const std::uint16_t* colours = f.palette.data();
  if (colours) TIFFSetField(tiff, TIFFTAG_COLORMAP, colours, colours + 256, colours + 512);
  // libtiff takes a pointer to changeable data and may alter the buffer while it encodes, so it
  // gets a copy.
  Bytes copy = blocks;
  if (f.tiled) {
    TIFFSetField(tiff, TIFFTAG_TILEWIDTH, 16);
    TIFFSetField(tiff, TIFFTAG_TILELENGTH, 16);
    const std::size_t size = static_cast<std::size_t>(TIFFTileSize(tiff));
    for (std::uint32_t i = 0; i * size < copy.size(); ++i)
      TIFFWriteEncodedTile(tiff, i, &copy[i * size], static_cast<tmsize_t>(size));
  } else {
    // One strip holds the full height. With separate planes it covers a single plane, so the 18
    // bytes of 3 by 2 RGB pixels go out as three strips of 6.
    TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, f.height);
    const std::size_t size = static_cast<std::size_t>(TIFFStripSize(tiff));
    for (std::uint32_t i = 0; i * size < copy.size(); ++i)
      TIFFWriteEncodedStrip(tiff, i, &copy[i * size], static_cast<tmsize_t>(size));
  }
  TIFFClose(tiff);
  return path;
}

// Takes the rows in plain order from top to bottom; libpng itself spreads them over the
// interlacing passes. The number of bytes must be a multiple of the height, from which the length
// of a row follows.
std::string writePNG(const TempFolder& folder, int width, int height, int bits, int colour, const Bytes& rows,
                     const std::vector<png_color>& palette = {}, Bytes opacity = {}) {
  const std::string path = folder.file("other.png");
  std::FILE* file = std::fopen(path.c_str(), "wb");
  png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
  png_infop info = png_create_info_struct(png);
  png_init_io(png, file);
  png_set_IHDR(png, info, static_cast<png_uint_32>(width), static_cast<png_uint_32>(height), bits, colour,
               PNG_INTERLACE_ADAM7, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
  // Palette and opacity have to be set before png_write_info, which writes the chunks that precede
  // the pixels.
  if (!palette.empty()) png_set_PLTE(png, info, palette.data(), static_cast<int>(palette.size()));
  if (!opacity.empty()) png_set_tRNS(png, info, opacity.data(), static_cast<int>(opacity.size()), nullptr);
  png_write_info(png, info);
  std::vector<png_bytep> pointers;
  const std::size_t size = rows.size() / static_cast<std::size_t>(height);
  for (std::size_t at = 0; at < rows.size(); at += size) pointers.push_back(const_cast<png_bytep>(&rows[at]));
  png_write_image(png, pointers.data());
  png_write_end(png, info);
  png_destroy_write_struct(&png, &info);
  std::fclose(file);
  return path;
}

}  // namespace

TEST(ImageFiles, PicturesGoIntoMemoryToo) {
  const TempFolder folder;
  const VNKImagePage page = makePage(VNKPixelKind::RGB, 37, 21);
  const Bytes rows = pattern(page.kind, page.width, page.height);
  for (const VNKImageFormat format :
       {VNKImageFormat::PNG, VNKImageFormat::TIFF, VNKImageFormat::JPEG, VNKImageFormat::BMP, VNKImageFormat::Raw}) {
    const std::string path = folder.file("picture");
    VNKMemoryOutput memory;
    memory.Write("before");  // as in a ZIP file
    ASSERT_EQ(writeImage(format, path, page, rows), 0);
    ASSERT_EQ(writeImage(format, memory, page, rows), 0);
    // TIFF and BMP files hold offsets from their own start; equal bytes show that what stands
    // before the picture in memory doesn't shift them.
    EXPECT_EQ(memory.Take(), "before" + readWholeFile(path)) << static_cast<int>(format);
  }
}

TEST(ImageFiles, WhatIsWrittenReadsBack) {
  using enum VNKPixelKind;
  using enum VNKImageFormat;
  const struct {
    VNKImageFormat format;
    VNKPixelKind kind;
    int channels, bits;
  } cases[] = {{PNG, Bits, 1, 1}, {PNG, Grey, 1, 8},  {PNG, RGB, 3, 8},  {TIFF, Bits, 1, 1}, {TIFF, Grey, 1, 8},
               {TIFF, RGB, 3, 8}, {TIFF, CMYK, 4, 8}, {BMP, Bits, 1, 1}, {BMP, RGB, 3, 8}};
  const TempFolder folder;
  for (const auto& each : cases) {
    SCOPED_TRACE(testing::Message() << int(each.format) << ", kind " << int(each.kind));
    // With one bit a pixel, 24 pixels fill 3 bytes exactly, while 35 take 5 bytes and leave 5 bits
    // unused.
    for (const int width : {24, 35}) {
      Bytes rows = pattern(each.kind, width, 21);
      if (each.kind == Bits && width == 35) {  // what lies behind the last pixel need not be kept
        // The fifth byte of each row holds pixels 32 to 34 in its upper three bits, which 0xE0
        // keeps. The same mask goes over the rows that are read, so the unused bits can't make a
        // difference.
        for (std::size_t i = 4; i < rows.size(); i += 5) rows[i] &= 0xE0;
      }
      const std::string path = folder.file("image");
      ASSERT_EQ(writeImage(each.format, path, makePage(each.kind, width, 21), rows), 0) << vnkErrorMessage();
      VNKImage image;
      ASSERT_EQ(vnkImageRead(path, image), 0) << vnkErrorMessage();
      EXPECT_EQ(image.format, each.format);
      EXPECT_EQ(image.width, width);
      EXPECT_EQ(image.height, 21);
      EXPECT_EQ(image.channels, each.channels);
      EXPECT_EQ(image.bits, each.bits);
      // Resolution can be rounded: BMP files get 11808 dots per metre, which is 299.92 dots per
      // inch.
      EXPECT_NEAR(image.dotsPerInchX, 300, 0.1);
      if (each.kind == Bits && width == 35) {
        for (std::size_t i = 4; i < image.rows.size(); i += 5) image.rows[i] &= static_cast<char>(0xE0);
      }
      EXPECT_TRUE(image.rows == text(rows));
      EXPECT_TRUE(image.alpha.empty());
    }
  }
}

TEST(ImageFiles, OpacityStandsApart) {
  const TempFolder folder;
  const Bytes rows = pattern(VNKPixelKind::RGBA, 9, 5);
  for (const VNKImageFormat format : {VNKImageFormat::PNG, VNKImageFormat::TIFF}) {
    const std::string path = folder.file("alpha");
    ASSERT_EQ(writeImage(format, path, makePage(VNKPixelKind::RGBA, 9, 5), rows), 0);
    VNKImage image;
    ASSERT_EQ(vnkImageRead(path, image), 0) << vnkErrorMessage();
    ASSERT_EQ(image.alpha.size(), 45u);
    ASSERT_EQ(image.rows.size(), 135u);
    for (std::size_t i = 0; i < 45; ++i) {
      EXPECT_EQ(image.alpha[i], rows[4 * i + 3]);
      // Pixel 1 comes from bytes 4 to 6 of the written rows and has to stand in bytes 3 to 5.
      EXPECT_EQ(image.rows.substr(3 * i, 3), text(rows).substr(4 * i, 3));
    }
  }
}

// Names with accents are found again by other programs.
TEST(ImageFiles, PNGTextsTellWhichCharactersTheyHold) {
  const TempFolder folder;
  VNKImagePage page = makePage(VNKPixelKind::Grey, 2, 1);
  page.comment = "Plan";
  page.copyright = "J\u00F6rg";
  const std::string path = folder.file("named.png");
  ASSERT_EQ(writeImage(VNKImageFormat::PNG, path, page, {0, 255}), 0);
  std::string bytes;
  ASSERT_EQ(vnkReadFile(path, bytes), 0);
  // The lengths are given because the strings contain zero bytes, at which a plain literal would
  // end. A tEXt chunk holds Latin-1, so the UTF-8 name needs an iTXt chunk, whose keyword is
  // followed by more fields that are zero here.
  EXPECT_NE(bytes.find(std::string("tEXtComment\0Plan", 16)), std::string::npos);
  EXPECT_NE(bytes.find(std::string("iTXtCopyright\0\0\0\0\0J\u00F6rg", 23)), std::string::npos);
}

TEST(ImageFiles, FormatsRefuseWhatTheyCannotHold) {
  using enum VNKPixelKind;
  const TempFolder folder;
  const std::string path = folder.write("old", "old content");
  // All attempts aim at a file that exists, so the last check shows that none of them replaced it.
  for (const auto& [format, kind] :
       std::initializer_list<std::pair<VNKImageFormat, VNKPixelKind>>{{VNKImageFormat::PNG, CMYK},
                                                                      {VNKImageFormat::JPEG, Bits},
                                                                      {VNKImageFormat::JPEG, RGBA},
                                                                      {VNKImageFormat::BMP, CMYK},
                                                                      {VNKImageFormat::TIFF, Indexed8}})
    EXPECT_EQ(writeImage(format, path, makePage(kind, 4, 4), pattern(kind, 4, 4)), VNK_UNEXPECTED_FORMAT);
  // An image that lacks rows doesn't replace a file either.
  EXPECT_NE(writeImage(VNKImageFormat::PNG, path, makePage(RGB, 4, 4), pattern(RGB, 4, 3)), 0);
  EXPECT_EQ(readWholeFile(path), "old content");
}

TEST(ImageFiles, JPEGFilesHoldCMYKAsRGB) {
  const TempFolder folder;
  const std::string path = folder.file("cmyk.jpg");
  Bytes rows(16 * 16 * 4, 0);
  for (std::size_t i = 0; i < rows.size(); i += 4) rows[i] = 255;  // cyan
  VNKImagePage page = makePage(VNKPixelKind::CMYK, 16, 16, 150);
  page.copyright = "(c) somebody";
  ASSERT_EQ(writeImage(VNKImageFormat::JPEG, path, page, rows), 0) << vnkErrorMessage();
  VNKImage image;
  ASSERT_EQ(vnkImageRead(path, image), 0);
  EXPECT_EQ(image.channels, 3);
  EXPECT_EQ(image.width, 16);
  EXPECT_EQ(image.dotsPerInchY, 150);
  EXPECT_NE(readWholeFile(path).find("(c) somebody"), std::string::npos);
}

TEST(ImageFiles, TIFFFilesHaveSeveralPages) {
  const TempFolder folder;
  const std::string path = folder.file("pages.tif");
  std::unique_ptr<VNKImageOutput> file;
  ASSERT_EQ(VNKImageOutput::Create(VNKImageFormat::TIFF, path, file), 0);
  for (const VNKPixelKind kind : {VNKPixelKind::RGB, VNKPixelKind::Bits, VNKPixelKind::Grey}) {
    // Begin follows directly on the last row of the page before; End comes once, after all pages.
    ASSERT_EQ(file->Begin(makePage(kind, 20, 2)), 0);
    const Bytes rows = pattern(kind, 20, 1);
    for (int y = 0; y < 2; ++y) ASSERT_EQ(file->WriteRow(rows.data()), 0);
  }
  ASSERT_EQ(file->End(), 0) << vnkErrorMessage();
  TIFF* tiff = TIFFOpen(path.c_str(), "r");
  ASSERT_TRUE(tiff);
  EXPECT_EQ(TIFFNumberOfDirectories(tiff), 3);
  TIFFClose(tiff);
}

TEST(ImageFiles, BitmapHeaders) {
  const TempFolder folder;
  const std::string path = folder.file("a.bmp");
  ASSERT_EQ(
      writeImage(VNKImageFormat::BMP, path, makePage(VNKPixelKind::Bits, 10, 3), pattern(VNKPixelKind::Bits, 10, 3)),
      0);
  std::string bytes = readWholeFile(path);
  // 14 + 40 bytes of headers and two colours of 4 bytes make 62; 10 pixels take 2 bytes, padded to
  // 4, in each of 3 rows.
  EXPECT_EQ(bytes.size(), 62u + 4 * 3);
  EXPECT_EQ(bytes.substr(38, 4), std::string("\x20\x2E\0\0", 4));  // 11808 dots per metre
  VNKImagePage page = makePage(VNKPixelKind::Indexed4, 3, 1);
  page.palette = {1, 2, 3, 4, 5, 6};
  // Each half byte is a pixel, so the bytes give the colours 0, 1 and 0; the last half byte is
  // unused.
  ASSERT_EQ(writeImage(VNKImageFormat::BMP, path, page, {0x01, 0x00}), 0);
  bytes = readWholeFile(path);
  // The table has room for 16 colours of 4 bytes although the page has two, and the row of 2 bytes
  // is padded to 4.
  EXPECT_EQ(bytes.size(), 54u + 64 + 4);
  EXPECT_EQ(bytes.substr(54, 9), std::string("\3\2\1\0\6\5\4\0\0", 9));
  VNKImage image;
  ASSERT_EQ(vnkImageRead(path, image), 0);
  EXPECT_EQ(image.rows, "\1\2\3\4\5\6\1\2\3");
  // Newer headers tell where the colours lie, also that of opacity.
  std::string masked = bytes.substr(0, 54);
  // The masks added below fill 16 bytes from 54 on, so the pixel begins at 70. The height of 1
  // stays as it was in the file above.
  masked[10] = 70;
  masked[14] = 56;
  masked[18] = 1;
  masked[28] = 32;
  masked[30] = 3;
  masked += std::string("\0\0\0\xFF\0\0\xFF\0\0\xFF\0\0\xFF\0\0\0", 16) + "\x80\x10\x20\x30";
  ASSERT_EQ(vnkImageRead(folder.write("b.bmp", masked), image), 0) << vnkErrorMessage();
  // The pixel's last byte is red and its first is opacity, as the masks say.
  EXPECT_EQ(image.rows, "\x30\x20\x10");
  EXPECT_EQ(image.alpha, Bytes{0x80});
}

TEST(ImageFiles, PhotographsTellHowTheCameraWasHeld) {
  const TempFolder folder;
  const std::string path = folder.file("a.jpg");
  ASSERT_EQ(writeImage(VNKImageFormat::JPEG, path, makePage(VNKPixelKind::RGB, 8, 4), pattern(VNKPixelKind::RGB, 8, 4)),
            0);
  const std::string plain = readWholeFile(path);
  VNKImage image;
  ASSERT_EQ(vnkImageRead(path, image), 0);
  EXPECT_EQ(image.orientation, 1);
  // The same entry in both byte orders, II with the low byte first and MM with the high byte
  // first. Each block is 36 bytes long, and its length field 0x22 = 34 leaves out the two bytes of
  // the marker.
  const std::string little(
      "\xFF\xE1\0\x22"
      "Exif\0\0II*\0\x08\0\0\0\1\0\x12\1\3\0\1\0\0\0\6\0\0\0\0\0\0\0",
      36),
      big("\xFF\xE1\0\x22"
          "Exif\0\0MM\0*\0\0\0\x08\0\1\1\x12\0\3\0\0\0\1\0\x08\0\0\0\0\0\0",
          36);
  ASSERT_EQ(vnkImageRead(folder.write("b.jpg", plain.substr(0, 2) + little + plain.substr(2)), image), 0);
  EXPECT_EQ(image.orientation, 6);
  ASSERT_EQ(vnkImageRead(folder.write("c.jpg", plain.substr(0, 2) + big + plain.substr(2)), image), 0);
  EXPECT_EQ(image.orientation, 8);
}

TEST(ImageFiles, PalettesBecomeColours) {
  const TempFolder folder;
  VNKImage image;
  // Two bits a pixel, interlaced: 0 1 2 3 in each row.
  const std::vector<png_color> palette = {{255, 0, 0}, {0, 255, 0}, {0, 0, 255}, {9, 8, 7}};
  const std::string colours("\xFF\0\0\0\xFF\0\0\0\xFF\x09\x08\x07", 12);
  ASSERT_EQ(vnkImageRead(writePNG(folder, 4, 2, 2, PNG_COLOR_TYPE_PALETTE, {0x1B, 0x1B}, palette), image), 0);
  EXPECT_EQ(image.rows, colours + colours);
  EXPECT_TRUE(image.alpha.empty());
  // Opacity is given for the first two colours only; the others count as opaque, 255.
  ASSERT_EQ(vnkImageRead(writePNG(folder, 4, 2, 2, PNG_COLOR_TYPE_PALETTE, {0x1B, 0x1B}, palette, {0, 128}), image), 0);
  EXPECT_EQ(image.rows, colours + colours);
  EXPECT_EQ(image.alpha, (Bytes{0, 128, 255, 255, 0, 128, 255, 255}));

  TiffFields fields{2, 1, 8, 1, PHOTOMETRIC_PALETTE};
  // TIFF palettes have 16-bit entries, but some files fill them with values up to 255, and both
  // must give the same colours. The wide 32768 is scaled by 255 / 65535 to 127.5 and cut to 127,
  // where a shift by 8 bits would give 128.
  for (const bool wide : {true, false}) {
    fields.palette.assign(768, 0);
    fields.palette[5] = wide ? 65535 : 255;
    fields.palette[256 + 5] = wide ? 32768 : 127;
    ASSERT_EQ(vnkImageRead(writeTIFF(folder, fields, {0, 5}), image), 0) << vnkErrorMessage();
    EXPECT_EQ(image.channels, 3);
    EXPECT_EQ(image.rows, std::string("\0\0\0\xFF\x7F\0", 6));
  }
}

TEST(ImageFiles, DeepPNGFilesLoseTheLowerBits) {
  const TempFolder folder;
  VNKImage image;
  ASSERT_EQ(vnkImageRead(writePNG(folder, 1, 1, 16, PNG_COLOR_TYPE_RGB_ALPHA, {1, 1, 2, 2, 3, 3, 4, 4}), image), 0);
  EXPECT_EQ(image.rows, "\1\2\3");
  EXPECT_EQ(image.alpha, Bytes{4});
  ASSERT_EQ(vnkImageRead(writePNG(folder, 2, 1, 4, PNG_COLOR_TYPE_GRAY, {0x7A}), image), 0);
  EXPECT_EQ(image.bits, 4);
  EXPECT_EQ(image.rows, "\x7A");
}

TEST(ImageFiles, TIFFFilesInTilesAndPlanes) {
  const TempFolder folder;
  VNKImage image;
  Bytes planes, tiles;
  for (int s = 0; s < 3; ++s) {
    for (int i = 0; i < 6; ++i) planes.push_back(static_cast<std::uint8_t>(10 * i + s));
  }
  ASSERT_EQ(vnkImageRead(writeTIFF(folder, {3, 2, 8, 3, PHOTOMETRIC_RGB, false, true}, planes), image), 0);
  // The planes come back interleaved: byte 7 is sample 1 of pixel 2, so 10 * 2 + 1 = 21.
  for (std::size_t i = 0; i < 18; ++i) EXPECT_EQ(image.rows[i], static_cast<char>(10 * (i / 3) + i % 3));
  // 20 by 18 pixels in four tiles; a pixel's value is x + 20 y.
  for (int tile = 0; tile < 4; ++tile) {
    // The tiles reach to 32 by 32 pixels, and what lies beyond 20 by 18 has to be dropped. Tile 3
    // begins at x = 16, y = 16 with 336, which is kept as 336 - 256 = 80; the comparison below
    // wraps in the same way.
    for (int i = 0; i < 256; ++i)
      tiles.push_back(static_cast<std::uint8_t>(tile % 2 * 16 + i % 16 + 20 * (tile / 2 * 16 + i / 16)));
  }
  ASSERT_EQ(vnkImageRead(writeTIFF(folder, {20, 18, 8, 1, PHOTOMETRIC_MINISBLACK, true}, tiles), image), 0);
  ASSERT_EQ(image.rows.size(), 360u);
  for (std::size_t i = 0; i < 360; ++i) ASSERT_EQ(image.rows[i], static_cast<char>(i)) << i;
  // On a little-endian machine the two bytes are the sample 0x9899, whose high byte remains.
  ASSERT_EQ(vnkImageRead(writeTIFF(folder, {1, 1, 16, 1, PHOTOMETRIC_MINISBLACK}, {0x99, 0x98}), image), 0);
  EXPECT_EQ(image.bits, 8);
  EXPECT_EQ(image.rows, "\x98");
}

// Truncated anywhere, or with any byte changed, a file gives an error or an image of the size that it claims.
TEST(ImageFiles, DamagedFilesEndQuickly) {
  const TempFolder folder;
  for (const VNKImageFormat format :
       {VNKImageFormat::PNG, VNKImageFormat::TIFF, VNKImageFormat::JPEG, VNKImageFormat::BMP}) {
    const std::string path = folder.file("whole");
    ASSERT_EQ(writeImage(format, path, makePage(VNKPixelKind::RGB, 12, 9), pattern(VNKPixelKind::RGB, 12, 9)), 0);
    const std::string whole = readWholeFile(path);
    // Any error is accepted. Without one, the rows must fill the claimed size, each rounded up to
    // whole bytes; for JPEG it is enough that the call returns.
    const auto check = [&](const std::string& bytes) {
      VNKImage image;
      if (vnkImageRead(folder.write("damaged", bytes), image) != 0 || format == VNKImageFormat::JPEG) return;
      const std::size_t bits = static_cast<std::size_t>(image.width * image.channels * image.bits);
      EXPECT_EQ(image.rows.size(), (bits + 7) / 8 * static_cast<std::size_t>(image.height));
    };
    for (std::size_t size = 0; size < whole.size(); size += 7) check(whole.substr(0, size));
    for (std::size_t at = 0; at < whole.size(); ++at) {
      std::string changed = whole;
      changed[at] = static_cast<char>(changed[at] ^ (at % 2 ? 0xFF : 0x41));
      check(changed);
    }
  }
  // Sizes that no such file can hold.
  std::string huge = readWholeFile(folder.file("whole"));
  // The loop ended with BMP, so this is a bitmap, whose width and height lie in bytes 18 to 25.
  // Both become 0x7FFFFFFF.
  huge.replace(18, 8, "\xFF\xFF\xFF\x7F\xFF\xFF\xFF\x7F");
  VNKImage image;
  EXPECT_EQ(vnkImageRead(folder.write("huge", huge), image), VNK_INVALID_IMAGE);
  EXPECT_EQ(vnkImageRead(folder.write("text", "no image"), image), VNK_UNEXPECTED_FORMAT);
}
