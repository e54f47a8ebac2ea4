// JPEG data, and faxes of Group 4, become the data of the image as they are. Others are read for their samples: faxes
// become one of Group 4, all else is deflated, with the differences between pixels where that is smaller. Opacity is
// an image of its own.
#include "dkd/document/dkimagepage.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>

#include "dkd/content/dkimagedata.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkfilters.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "global/vnkimagein.h"
#include "global/vnknumbers.h"

namespace {

// The most that a page measures when the image tells no resolution that sizeOnPaper can use.
constexpr double kPageWidth = 594, kPageHeight = 828;

DKObj numbersOf(DKDoc* doc, std::initializer_list<double> values) {
  constexpr double kUnit = 1e4;
  DKArray* array = dkArrayCreate(doc, doc->pool, static_cast<std::uint32_t>(values.size()));
  for (const double value : values) dkArrayAppend(array, DKObj(std::round(value * kUnit) / kUnit));
  return DKObj(array);
}

// Grey or red, green and blue as the eye sees them. The light of the three makes the white.
DKObj calibratedSpace(DKDoc* doc, const VNKCalibration& calibration, int channels) {
  constexpr double kGamma = 2.2;
  const auto [xw, yw] = calibration.white;
  const auto [xr, yr, xg, yg, xb, yb] = calibration.primaries;
  const auto key = [](const char* name) { return dkNameCreate(name); };
  DKDict* dict = dkDictCreate(doc, doc->pool);
  // From x and y of the white to X, Y and Z with Y = 1: 0.3127 and 0.3290 give 0.9505, 1 and
  // 1.0891.
  dkDictPut(dict, key("WhitePoint"), numbersOf(doc, {xw / yw, 1, (1 - xw - yw) / yw}));
  if (channels == 1) {
    dkDictPut(dict, key("Gamma"), DKObj(kGamma));
  } else {
    // Grows with the area of the triangle that the primaries span. Near 0 they lie on one line, no
    // shares can be found, and the colours stay those of the device.
    const double all = ((xg - xb) * yr - (xr - xb) * yg + (xr - xg) * yb) * yw;
    if (std::abs(all) < 1e-6) return DKObj(DKN.DeviceRGB);
    // The share of each primary in the light of the white; together they make 1. Primaries of
    // 0.64/0.33, 0.30/0.60 and 0.15/0.06 with the white above give 0.2126, 0.7152 and 0.0722.
    const double red = ((xg - xb) * yw - (xw - xb) * yg + (xw - xg) * yb) * yr / all,
                 green = -((xr - xb) * yw - (xw - xb) * yr + (xw - xr) * yb) * yg / all,
                 blue = ((xr - xg) * yw - (xw - xg) * yr + (xw - xr) * yg) * yb / all;
    // X and Z of a primary follow from its x, y and share: for that red, 0.64 * 0.2126 / 0.33 =
    // 0.4124 and (0.36 / 0.33 - 1) * 0.2126 = 0.0193.
    const auto x = [](double one, double other, double light) { return one * light / other; };
    const auto z = [](double one, double other, double light) { return ((1 - one) / other - 1) * light; };
    dkDictPut(dict, key("Matrix"),
              numbersOf(doc, {x(xr, yr, red), red, z(xr, yr, red), x(xg, yg, green), green, z(xg, yg, green),
                              x(xb, yb, blue), blue, z(xb, yb, blue)}));
    dkDictPut(dict, key("Gamma"), numbersOf(doc, {kGamma, kGamma, kGamma}));
  }
  DKArray* space = dkArrayCreate(doc, doc->pool, 2);
  dkArrayAppend(space, DKObj(key(channels == 1 ? "CalGray" : "CalRGB")));
  dkArrayAppend(space, DKObj(dict));
  return DKObj(space);
}

// The colours as the file describes them, or those of the device.
DKObj plainColoursOf(DKDoc* doc, const VNKPackedImage& image, int channels) {
  const DKObj device(channels == 1 ? DKN.DeviceGray : channels == 3 ? DKN.DeviceRGB : DKN.DeviceCMYK);
  // A profile comes before a calibration, and a calibration before the device. Four channels get
  // no calibrated space, as there is only one for grey and one for three colours.
  if (image.profile.empty())
    return image.calibration && channels != 4 ? calibratedSpace(doc, *image.calibration, channels) : device;
  DKDict* dict = dkDictCreate(doc, doc->pool);
  dkDictPut(dict, DKN.N, DKObj(std::int64_t{channels}));
  dkDictPut(dict, DKN.Alternate, device);
  DKArray* space = dkArrayCreate(doc, doc->pool, 2);
  dkArrayAppend(space, DKObj(DKN.ICCBased));
  // In a PDF file a stream has to be an object of its own, so the array only refers to it.
  dkArrayAppend(space, DKObj::Ref(dkDocAddObj(doc, DKObj(dkStreamCreate(doc, doc->pool, dict, image.profile)))));
  return DKObj(space);
}

DKObj coloursOf(DKDoc* doc, const VNKPackedImage& image) {
  if (image.palette.empty()) return plainColoursOf(doc, image, image.channels);
  DKArray* space = dkArrayCreate(doc, doc->pool, 4);
  dkArrayAppend(space, DKObj(dkNameCreate("Indexed")));
  // The palette has three bytes for a colour, so the base has three channels whatever
  // `image.channels` says. Next comes the highest index and not the count: 768 bytes give 255.
  dkArrayAppend(space, plainColoursOf(doc, image, 3));
  dkArrayAppend(space, DKObj(static_cast<std::int64_t>(image.palette.size() / 3 - 1)));
  dkArrayAppend(space, DKObj(dkStringCreate(doc->pool, image.palette)));
  return DKObj(space);
}

// In JPEG files of some programs inks count the other way round, and a marker says so.
void invertInks(DKDoc* doc, DKDict* dict) {
  // Two numbers for each of four inks, 1 0 1 0 and so on, which swap the ends of the range.
  DKArray* decode = dkArrayCreate(doc, doc->pool, 8);
  for (int i = 0; i < 8; ++i) dkArrayAppend(decode, DKObj(std::int64_t{i % 2 == 0}));
  dkDictPut(dict, DKN.Decode, DKObj(decode));
}

// Each sample of a row becomes its difference to the one before.
void takeDifferences(std::string& rows, std::size_t stride, std::size_t channels) {
  for (std::size_t row = 0; row + stride <= rows.size(); row += stride) {
    // Backwards, for each sample needs its left neighbour unchanged: 10 12 15 becomes 10 2 3. The
    // first pixel of a row stays, and results wrap at 256.
    for (std::size_t i = row + stride - 1; i >= row + channels; --i)
      rows[i] = static_cast<char>(rows[i] - rows[i - channels]);
  }
}

// Photographs become smaller by them, drawings larger. Some rows from the middle tell.
void packDifferences(VNKPackedImage& image) {
  constexpr std::size_t kRows = 64;
  constexpr int kQuick = 1;
  const auto channels = static_cast<std::size_t>(image.channels), height = static_cast<std::size_t>(image.height),
             stride = static_cast<std::size_t>(image.width) * channels;
  // The differences run over exactly width * channels bytes a row, so only 8-bit samples without a
  // palette or padding qualify.
  if (image.differences || image.packing != VNKImagePacking::None || image.bits != 8 || !image.palette.empty() ||
      image.rows.size() != stride * height)
    return;
  const std::size_t count = std::min(kRows, height);
  // From 1000 rows these are 468 to 531. Both versions of them are deflated quickly, and the real
  // rows change only if the differences came out smaller.
  std::string some = image.rows.substr((height - count) / 2 * stride, count * stride);
  const std::size_t plain = dkFlateEncode(some, kQuick).size();
  takeDifferences(some, stride, channels);
  image.differences = dkFlateEncode(some, kQuick).size() < plain;
  if (image.differences) takeDifferences(image.rows, stride, channels);
}

DKPackedData dataOf(VNKPackedImage& image) {
  if (image.fax) {
    if (DKPackedData fax = dkFaxPack(image.rows, image.width, image.height); !fax.bytes.empty()) return fax;
  }
  const auto key = [](const char* name) { return dkNameCreate(name); };
  packDifferences(image);
  DKPackedData data{std::move(image.rows)};
  switch (image.packing) {
    case VNKImagePacking::JPEG:
      data.filter = DKN.DCTDecode;
      // Tells the decoder that the channels are colours already and need no turning back from
      // brightness and colour differences.
      if (image.plainColours && image.channels > 1) data.parameters = {{key("ColorTransform"), DKObj(0)}};
      break;
    case VNKImagePacking::Group4:
      data.filter = DKN.CCITTFaxDecode;
      // A K below 0 means Group 4 to this filter, which needs to be told the width of a row.
      data.parameters = {{DKN.K, DKObj(-1)},
                         {DKN.Columns, DKObj(image.width)},
                         {DKN.Rows, DKObj(image.height)},
                         {key("BlackIs1"), image.blackIsOne ? DKObj(true) : DKObj()}};
      break;
    case VNKImagePacking::None:
      if (image.differences)
        data.parameters = {
            {key("Predictor"), DKObj(2)}, {key("Colors"), DKObj(image.channels)}, {key("Columns"), DKObj(image.width)}};
  }
  return data;
}

// Where the corners of the unit square come to lie.
DKMatrix uprightMatrix(int orientation) {
  // Indexed by the orientation of TIFF and Exif, which must be 1 to 8. Number 6 takes x, y to y, 1
  // - x, a quarter turn clockwise: the lower left corner comes to the upper left.
  static constexpr DKMatrix kTurns[] = {{1, 0, 0, 1, 0, 0},  {-1, 0, 0, 1, 1, 0},  {-1, 0, 0, -1, 1, 1},
                                        {1, 0, 0, -1, 0, 1}, {0, -1, -1, 0, 1, 1}, {0, -1, 1, 0, 0, 1},
                                        {0, 1, 1, 0, 0, 0},  {0, 1, -1, 0, 1, 0}};
  return kTurns[orientation - 1];
}

/// The size of a page that the image fills.
void sizeOnPaper(const DKImageXObject& image, double& width, double& height) {
  // Dots per inch: less tells of a screen and not of paper. PNG has them per metre, so 100 come back as 99.999.
  constexpr double kCoarsest = 99.9, kLargest = 14400;  // points
  // 2480 pixels at 300 dots per inch make 595.2 points. A missing resolution is 0 and fails the
  // test, and a page that would be too large falls through to the size from pixels.
  if (std::min(image.dotsPerInchX, image.dotsPerInchY) >= kCoarsest) {
    width = image.width * 72 / image.dotsPerInchX;
    height = image.height * 72 / image.dotsPerInchY;
    if (std::max(width, height) <= kLargest) return;
  }
  // Never above 1, so small images keep a point for each pixel; 1188 by 828 is halved to 594 by
  // 414.
  const double scale = std::min({1.0, kPageWidth / image.width, kPageHeight / image.height});
  width = image.width * scale;
  height = image.height * scale;
}

}  // namespace

int dkImageBuildXObject(DKDoc* doc, const std::string& path, DKImageXObject& object, int page) {
  VNKPackedImage image;
  if (const int error = vnkImageReadPacked(path, image, page)) {
    return error == VNK_UNEXPECTED_FORMAT
               ? vnkErrorSet(error, "The file: \"%s\" is not a valid/supported format", path.c_str())
               : error;
  }
  object.stream = dkImageCreate(
      doc, {image.width, image.height, image.bits, coloursOf(doc, image), dataOf(image), std::move(image.alpha)});
  if (image.lightInks) invertInks(doc, object.stream->dict);
  object.ref = object.stream->dict->ref;
  object.width = image.width;
  object.height = image.height;
  object.dotsPerInchX = image.dotsPerInchX;
  object.dotsPerInchY = image.dotsPerInchY;
  object.upright = uprightMatrix(image.orientation);
  // In the table of turns, a is 0 just for the four orientations that lie on their side. Sizes and
  // resolutions are told as seen, so they swap.
  if (object.upright.a == 0) {
    std::swap(object.width, object.height);
    std::swap(object.dotsPerInchX, object.dotsPerInchY);
  }
  return 0;
}

static int insertPage(DKDoc* doc, const std::string& path, int filePage, int index) {
  // The image is built before the page, so a file that cannot be read leaves no blank page behind.
  DKImageXObject image;
  if (const int error = dkImageBuildXObject(doc, path, image, filePage)) return error;
  double width, height;
  sizeOnPaper(image, width, height);
  DKPage* page = dkDocInsertBlankPage(doc, index, width, height);
  if (!page) return vnkErrorOr(VNK_NO_SUCH_OBJECT);
  DKDict* images = dkDictCreate(doc, doc->pool);
  dkDictPut(images, DKN.Image, DKObj::Ref(image.ref));
  dkDictPut(page->resources, DKN.XObject, DKObj(images));
  // First upright within the unit square, then stretched to the page. Orientation 6 on 595 by 842
  // gives 0 -842 595 0 0 842.
  const DKMatrix place = dkMatrixConcat(image.upright, {width, 0, 0, height, 0, 0});
  std::string program = "q ";
  for (const double value : {place.a, place.b, place.c, place.d, place.e, place.f}) {
    vnkAppendFixed(program, value, 5);
    program += ' ';
  }
  // The name /Image has to be the key under which the image stands in the page's XObject
  // resources.
  const DKObj content(dkStreamCreate(doc, doc->pool, nullptr, program + "cm /Image Do Q\n"));
  dkDictPut(page->dict, DKN.Contents, DKObj::Ref(dkDocAddObj(doc, content)));
  dkDocSetModified(doc);
  return 0;
}

int dkDocInsertFileAsPages(DKDoc* doc, const std::string& path, int index, int& count) {
  const int pages = vnkImageGetPageCount(path);
  // The caller's `count` is the counter of the loop, so on an error it tells the pages already
  // inserted, and those stay. Each page goes behind the one before.
  for (count = 0; count < pages; ++count) {
    if (const int error = insertPage(doc, path, count, index + count)) return error;
  }
  return 0;
}

int dkDocAddFileAsPage(DKDoc* doc, const std::string& path, bool useFirstPage) {
  int count = 0;
  if (const int error = dkDocInsertFileAsPages(doc, path, useFirstPage ? 0 : dkDocGetPageCount(doc), count))
    return error;
  // The old first page was pushed to index `count`, with three new pages to 3. It is deleted only
  // after the insertion succeeded.
  return useFirstPage ? dkDocDeletePages(doc, count, count) : 0;
}
