// Image files as pages: what is compressed well already is taken over as it is.
#include <gtest/gtest.h>
#include <tiffio.h>

#include "dkd/document/dkimagepage.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "global/vnkjpegstrips.h"
#include "tests/support/drawnpage.h"
#include "tests/support/tempfolder.h"

namespace {

// 90 rows in strips of 16 give six strips, the last with 10 rows only. 70 pixels of one bit take 9
// bytes, with two bits left over.
constexpr int kWidth = 70, kHeight = 90, kStrip = 16;

// Adds a page to a TIFF file. `at` gives the samples of a pixel.
struct Page {
  // The cases fill these by position, so the order of the fields matters. What a case leaves out
  // is 8 bits, strips of 16 rows and no predictor.
  int compression, photometric, samples, bits = 8;
  int strip = kStrip, predictor = PREDICTOR_NONE;
};
void addPage(TIFF* tiff, const Page& page) {
  TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, kWidth);
  TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, kHeight);
  TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, page.bits);
  TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, page.samples);
  TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
  // The compression comes before the predictor and the JPEG settings, because libtiff knows those
  // tags only once their codec is chosen.
  TIFFSetField(tiff, TIFFTAG_COMPRESSION, page.compression);
  TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, page.photometric);
  TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, page.strip);
  if (page.predictor != PREDICTOR_NONE) TIFFSetField(tiff, TIFFTAG_PREDICTOR, page.predictor);
  if (page.compression == COMPRESSION_JPEG) {
    // In this mode libtiff takes RGB rows and converts them itself where the file holds YCbCr.
    // Without it the rows below would have to be YCbCr already.
    TIFFSetField(tiff, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
    TIFFSetField(tiff, TIFFTAG_JPEGQUALITY, 95);
  }
  // Red above and blue below, or black above and white below.
  for (int y = 0; y < kHeight; ++y) {
    // Row 50 is the third row of the fourth strip, 48 to 63, so the change of colour falls inside
    // a strip and not between two.
    const bool above = y < 50;
    // There is a byte for each sample even on pages with one bit. Those use only the first 9
    // bytes, and as a row holds nothing but 0 or nothing but 255, its bits are right too.
    std::vector<std::uint8_t> row(static_cast<std::size_t>(kWidth * page.samples));
    for (std::size_t i = 0; i < row.size(); ++i) {
      if (page.samples == 3) row[i] = i % 3 == (above ? 0 : 2) ? 255 : 0;
      // Black is 255 where the file counts from white and 0 where it counts from black. Above with
      // MINISWHITE is true == true and gives 255; above with MINISBLACK is true == false and gives
      // 0.
      if (page.samples == 1) row[i] = above == (page.photometric == PHOTOMETRIC_MINISWHITE) ? 255 : 0;
    }
    TIFFWriteScanline(tiff, row.data(), static_cast<std::uint32_t>(y));
  }
  // This ends the page. The next fields that are set belong to a new one.
  TIFFWriteDirectory(tiff);
}

}  // namespace

TEST(ImagePages, OfTIFFFilesKeepTheirCompressedData) {
  // A case's place here is also the number of its page. A strip of kHeight puts the whole page
  // into one strip, the others need six joined. YCbCr pages come back as FE instead of FF, since
  // the colours are rounded on the way there and back. LZW data is expected as Flate.
  const struct {
    Page page;
    DKName filter;
    const char *above, *below;
  } cases[] = {{{COMPRESSION_JPEG, PHOTOMETRIC_YCBCR, 3}, DKN.DCTDecode, "FE0000", "0000FE"},
               {{COMPRESSION_JPEG, PHOTOMETRIC_YCBCR, 3, 8, kHeight}, DKN.DCTDecode, "FE0000", "0000FE"},
               {{COMPRESSION_JPEG, PHOTOMETRIC_RGB, 3}, DKN.DCTDecode, "FF0000", "0000FF"},
               {{COMPRESSION_JPEG, PHOTOMETRIC_MINISBLACK, 1}, DKN.DCTDecode, "000000", "FFFFFF"},
               {{COMPRESSION_CCITTFAX4, PHOTOMETRIC_MINISWHITE, 1, 1, kHeight}, DKN.CCITTFaxDecode, "000000", "FFFFFF"},
               {{COMPRESSION_CCITTFAX4, PHOTOMETRIC_MINISBLACK, 1, 1, kHeight}, DKN.CCITTFaxDecode, "000000", "FFFFFF"},
               {{COMPRESSION_CCITTFAX4, PHOTOMETRIC_MINISBLACK, 1, 1}, DKN.CCITTFaxDecode, "000000", "FFFFFF"},
               {{COMPRESSION_CCITTFAX3, PHOTOMETRIC_MINISWHITE, 1, 1}, DKN.CCITTFaxDecode, "000000", "FFFFFF"},
               {{COMPRESSION_ADOBE_DEFLATE, PHOTOMETRIC_RGB, 3, 8, kStrip, PREDICTOR_HORIZONTAL},
                DKN.FlateDecode,
                "FF0000",
                "0000FF"},
               {{COMPRESSION_LZW, PHOTOMETRIC_MINISWHITE, 1, 8, kStrip, PREDICTOR_HORIZONTAL},
                DKN.FlateDecode,
                "000000",
                "FFFFFF"},
               {{COMPRESSION_LZW, PHOTOMETRIC_RGB, 3}, DKN.FlateDecode, "FF0000", "0000FF"}};
  const TempFolder folder;
  const std::string path = folder.file("pages.tif");
  TIFF* tiff = TIFFOpen(path.c_str(), "w");
  for (const auto& each : cases) addPage(tiff, each.page);
  TIFFClose(tiff);
  const auto doc = dkDocCreate(1, 1);
  ASSERT_EQ(dkDocAddFileAsPage(doc.get(), path, true), 0);
  ASSERT_EQ(dkDocGetPageCount(doc.get()), static_cast<int>(std::size(cases)));
  for (int i = 0; i < dkDocGetPageCount(doc.get()); ++i) {
    SCOPED_TRACE(i);
    const auto& each = cases[i];
    const DKDict* images = dkDictGetDict(dkDocGetPage(doc.get(), i)->resources, DKN.XObject);
    const DKDict* image = dkDictGet(images, DKN.Image).asDict();
    // The first filter tells whether the data kept its kind of compression: JPEG as DCTDecode, fax
    // as CCITTFaxDecode.
    EXPECT_EQ(dkStreamFilters(image).at(0).name, each.filter);
    // Value 2 means differences between neighbouring samples in TIFF and PDF alike, so the RGB
    // page keeps it. The grey LZW page has a predictor in the file as well, but its image must do
    // without; 1 is the answer when the key is absent.
    const bool differences = each.page.predictor != PREDICTOR_NONE && each.page.photometric == PHOTOMETRIC_RGB;
    EXPECT_EQ(dkDictGetInt(dkDictGetDict(image, DKN.DecodeParms), dkNameCreate("Predictor"), 1), differences ? 2 : 1);
    const DrawnPage drawn(doc.get(), 1, i);
    // These pages name no resolution and are as many points high as they have pixels. Heights
    // count from below, so top - 10 lies in row 10. Rows 10 and 40 are above the change at 50,
    // rows 60 and 85 below it, and 85 is in the short last strip.
    const double left = 0, top = kHeight;
    for (const double x : {left + 5, left + kWidth - 5}) {
      EXPECT_EQ(drawn.At(x, top - 10), each.above);
      EXPECT_EQ(drawn.At(x, top - 40), each.above);
      EXPECT_EQ(drawn.At(x, top - 60), each.below);
      EXPECT_EQ(drawn.At(x, top - 85), each.below);
    }
  }
}

TEST(ImagePages, StripsOfJPEGDataMayBeFilledUp) {
  const TempFolder folder;
  const std::string path = folder.file("strips.tif");
  TIFF* tiff = TIFFOpen(path.c_str(), "w");
  addPage(tiff, {COMPRESSION_JPEG, PHOTOMETRIC_YCBCR, 3});
  TIFFClose(tiff);
  tiff = TIFFOpen(path.c_str(), "r");
  // Both start from the same sizes and differ only in the strips that are added below.
  VNKJPEGStrips exact{{}, {}, kWidth, kHeight, kStrip}, filled = exact;
  for (std::uint32_t i = 0; i < TIFFNumberOfStrips(tiff); ++i) {
    std::string strip(static_cast<std::size_t>(TIFFRawStripSize(tiff, i)), '\0');
    // The raw strip is the JPEG data as it is in the file, without decoding.
    ASSERT_GT(TIFFReadRawStrip(tiff, i, strip.data(), static_cast<tmsize_t>(strip.size())), 0);
    exact.strips.push_back(strip);
    // One zero byte behind the data of each strip must not find its way into the joined picture.
    filled.strips.push_back(strip + '\0');
  }
  TIFFClose(tiff);
  // Without this, two empty results would count as equal in the next line.
  ASSERT_FALSE(vnkJoinJPEGStrips(exact).empty());
  EXPECT_EQ(vnkJoinJPEGStrips(filled), vnkJoinJPEGStrips(exact));
}

TEST(ImagePages, StandUprightAndAreAsLargeAsThePaper) {
  constexpr int kLong = 40, kShort = 20;
  const TempFolder folder;
  const std::string path = folder.file("turned.tif");
  TIFF* tiff = TIFFOpen(path.c_str(), "w");
  // The numbers are the TIFF orientations: 1 to 4 keep the sides of the picture, 5 to 8 exchange
  // width and height.
  for (std::uint16_t turn = 1; turn <= 8; ++turn) {
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, kLong);
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, kShort);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 8);
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 1);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK);
    TIFFSetField(tiff, TIFFTAG_ORIENTATION, turn);
    // 144 pixels to the inch are two to a point, so 40 by 20 pixels make a page of 20 by 10
    // points.
    TIFFSetField(tiff, TIFFTAG_XRESOLUTION, 144.0);
    TIFFSetField(tiff, TIFFTAG_YRESOLUTION, 144.0);
    for (std::uint32_t y = 0; y < kShort; ++y) {  // black in the quarter where the file's first pixel lies
      std::vector<std::uint8_t> row(kLong, 255);
      if (y < kShort / 2) std::fill_n(row.begin(), kLong / 2, std::uint8_t{0});
      TIFFWriteScanline(tiff, row.data(), y);
    }
    TIFFWriteDirectory(tiff);
  }
  TIFFClose(tiff);
  const auto doc = dkDocCreate(1, 1);
  ASSERT_EQ(dkDocAddFileAsPage(doc.get(), path, true), 0);
  for (int turn = 1; turn <= 8; ++turn) {
    SCOPED_TRACE(turn);
    const DKPage* page = dkDocGetPage(doc.get(), turn - 1);
    // The halves come from the two pixels to a point. Orientation 1 gives 20 by 10, orientation 6
    // gives 10 by 20.
    const double width = turn <= 4 ? kLong / 2 : kShort / 2, height = turn <= 4 ? kShort / 2 : kLong / 2;
    EXPECT_EQ(dkPageGetShownWidth(page), width);
    EXPECT_EQ(dkPageGetShownHeight(page), height);
    const DrawnPage drawn(doc.get(), 1, turn - 1);
    // These tell in which corner of the upright page the file's first pixel belongs. For 6 it is
    // the upper right one.
    const bool right = turn == 2 || turn == 3 || turn == 6 || turn == 7,
               below = turn == 3 || turn == 4 || turn == 7 || turn == 8;
    // All four quarters are looked at, and just one may be black. Heights count from below, so the
    // lower half is at 0.25. For orientation 6 the black point is 7.5, 15 on a page of 10 by 20.
    for (const bool x : {false, true}) {
      for (const bool y : {false, true})
        EXPECT_EQ(drawn.At(width * (x ? 0.75 : 0.25), height * (y ? 0.25 : 0.75)),
                  x == right && y == below ? "000000" : "FFFFFF");
    }
  }
}

TEST(ImagePages, OfTIFFFilesKeepTheirColours) {
  using Numbers = std::vector<double>;
  // `primaries` and `curve` say which tags the file gets, `space` and `matrix` what must come of
  // them. Without a curve the space is a calibrated one, with a curve a profile, or a palette for
  // the indexed picture.
  const struct {
    std::uint16_t samples;
    std::uint16_t kind;
    bool primaries, curve;
    const char* space;
    Numbers matrix;  // as other programs have it
  } cases[] = {{1, PHOTOMETRIC_MINISBLACK, false, false, "CalGray", {}},
               {3,
                PHOTOMETRIC_RGB,
                true,
                false,
                "CalRGB",
                {0.6454, 0.3328, 0.0303, 0.1810, 0.6121, 0.0690, 0.1378, 0.0551, 0.7259}},
               {1, PHOTOMETRIC_MINISBLACK, false, true, "ICCBased", {}},
               {1, PHOTOMETRIC_MINISWHITE, false, true, "ICCBased", {}},
               {1, PHOTOMETRIC_PALETTE, true, true, "Indexed", {}},
               {3, PHOTOMETRIC_RGB, true, true, "ICCBased", {}}};
  for (const auto& each : cases) {
    const TempFolder folder;
    const std::string path = folder.file("colours.tif");
    TIFF* tiff = TIFFOpen(path.c_str(), "w");
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, 1);
    // Samples and bits are set before the curves and the palette, because libtiff derives from
    // them how many curves of which length it reads.
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, 1);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 8);
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, each.samples);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, each.kind);
    TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    // The white point has x 0.3457 and y 0.3585. Divided by y this gives 0.9643, 1 and 0.8251, the
    // numbers expected below.
    const float white[] = {0.3457F, 0.3585F}, primaries[] = {0.64F, 0.33F, 0.21F, 0.71F, 0.15F, 0.06F};
    TIFFSetField(tiff, TIFFTAG_WHITEPOINT, white);
    if (each.primaries) TIFFSetField(tiff, TIFFTAG_PRIMARYCHROMATICITIES, primaries);
    std::vector<std::uint16_t> curve(256);  // light as it is: middle values are brighter than usual
    // 257 stretches 0 to 255 over the full 16 bits, as 255 * 257 is 65535.
    for (std::size_t i = 0; i < curve.size(); ++i) curve[i] = static_cast<std::uint16_t>(i * 257);
    if (each.curve) TIFFSetField(tiff, TIFFTAG_TRANSFERFUNCTION, curve.data(), curve.data(), curve.data());
    if (each.kind == PHOTOMETRIC_PALETTE)
      TIFFSetField(tiff, TIFFTAG_COLORMAP, curve.data(), curve.data(), curve.data());
    // 200 is 255 - 55, so the file that counts from white holds the same grey as the others. For
    // the palette 55 is an index, and the entry there is again the grey 55.
    const std::uint8_t value = each.kind == PHOTOMETRIC_MINISWHITE ? 200 : 55;
    std::uint8_t pixel[] = {value, value, value};
    TIFFWriteScanline(tiff, pixel, 0);
    TIFFClose(tiff);
    const auto doc = dkDocCreate(1, 1);
    DKImageXObject image;
    ASSERT_EQ(dkImageBuildXObject(doc.get(), path, image), 0);
    const DKArray* space = dkDictGetArray(image.stream->dict, DKN.ColorSpace);
    EXPECT_TRUE(dkArrayGet(space, 0).isName(dkNameCreate(each.space)));
    const DKDict* facts = dkArrayGet(space, 1).asDict();
    const auto numbersOf = [facts](const char* key) {
      const DKArray* array = dkDictGetArray(facts, dkNameCreate(key));
      Numbers numbers;
      for (std::uint32_t i = 0; i < dkArrayGetCount(array); ++i) numbers.push_back(dkArrayGet(array, i).asReal());
      return numbers;
    };
    // The numbers are compared exactly, so the matrix has to be rounded to four places. Only the
    // RGB file without a curve may have one.
    EXPECT_EQ(numbersOf("Matrix"), each.matrix);
    EXPECT_EQ(numbersOf("WhitePoint"), each.curve ? Numbers() : Numbers({0.9643, 1, 0.8251}));
    ASSERT_EQ(dkDocAddFileAsPage(doc.get(), path, true), 0);
    const std::string shown = DrawnPage(doc.get(), 1, 0).At(0.5, 0.5);
    if (each.curve) {
      // Comparing the strings compares the first two hex digits, the red channel. 55 is 37 in hex;
      // read as linear light it becomes about 80, and without a curve it stays near 37.
      EXPECT_GT(shown, "70") << shown;
    } else {
      EXPECT_LT(shown, "40") << shown;
    }
  }
}
