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

constexpr int kWidth = 70, kHeight = 90, kStrip = 16;

// Adds a page to a TIFF file. `at` gives the samples of a pixel.
struct Page {
  int compression, photometric, samples, bits = 8;
  int strip = kStrip, predictor = PREDICTOR_NONE;
};
void addPage(TIFF* tiff, const Page& page) {
  TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, kWidth);
  TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, kHeight);
  TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, page.bits);
  TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, page.samples);
  TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
  TIFFSetField(tiff, TIFFTAG_COMPRESSION, page.compression);
  TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, page.photometric);
  TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, page.strip);
  if (page.predictor != PREDICTOR_NONE) TIFFSetField(tiff, TIFFTAG_PREDICTOR, page.predictor);
  if (page.compression == COMPRESSION_JPEG) {
    TIFFSetField(tiff, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
    TIFFSetField(tiff, TIFFTAG_JPEGQUALITY, 95);
  }
  // Red above and blue below, or black above and white below.
  for (int y = 0; y < kHeight; ++y) {
    const bool above = y < 50;
    std::vector<std::uint8_t> row(static_cast<std::size_t>(kWidth * page.samples));
    for (std::size_t i = 0; i < row.size(); ++i) {
      if (page.samples == 3) row[i] = i % 3 == (above ? 0 : 2) ? 255 : 0;
      if (page.samples == 1) row[i] = above == (page.photometric == PHOTOMETRIC_MINISWHITE) ? 255 : 0;
    }
    TIFFWriteScanline(tiff, row.data(), static_cast<std::uint32_t>(y));
  }
  TIFFWriteDirectory(tiff);
}

}  // namespace

TEST(ImagePages, OfTIFFFilesKeepTheirCompressedData) {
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
    EXPECT_EQ(dkStreamFilters(image).at(0).name, each.filter);
    const bool differences = each.page.predictor != PREDICTOR_NONE && each.page.photometric == PHOTOMETRIC_RGB;
    EXPECT_EQ(dkDictGetInt(dkDictGetDict(image, DKN.DecodeParms), dkNameCreate("Predictor"), 1), differences ? 2 : 1);
    const DrawnPage drawn(doc.get(), 1, i);
    const double left = (594 - kWidth) / 2.0, top = (828 + kHeight) / 2.0;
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
  VNKJPEGStrips exact{{}, {}, kWidth, kHeight, kStrip}, filled = exact;
  for (std::uint32_t i = 0; i < TIFFNumberOfStrips(tiff); ++i) {
    std::string strip(static_cast<std::size_t>(TIFFRawStripSize(tiff, i)), '\0');
    ASSERT_GT(TIFFReadRawStrip(tiff, i, strip.data(), static_cast<tmsize_t>(strip.size())), 0);
    exact.strips.push_back(strip);
    filled.strips.push_back(strip + '\0');
  }
  TIFFClose(tiff);
  ASSERT_FALSE(vnkJoinJPEGStrips(exact).empty());
  EXPECT_EQ(vnkJoinJPEGStrips(filled), vnkJoinJPEGStrips(exact));
}
