#include <gtest/gtest.h>

#include "dkd/document/dkpage.h"
#include "dkd/visual/dkinsertimage.h"
#include "dkd/visual/dkvisflags.h"
#include "global/vnkfile.h"
#include "tests/support/drawnpage.h"
#include "tests/support/tempfolder.h"

namespace {

// A red picture as a BMP file. Its lowest rows can be black.
std::string redPicture(int width, int height, int black = 0) {
  const int row = (width * 3 + 3) / 4 * 4;
  std::string file = "BM";
  const auto number = [&](int value, int bytes) {
    for (int i = 0; i < bytes; ++i) file += static_cast<char>(value >> (8 * i));
  };
  number(54 + row * height, 4);
  number(0, 4);
  number(54, 4);
  number(40, 4);
  number(width, 4);
  number(height, 4);
  number(1, 2);
  number(24, 2);
  for (int i = 0; i < 6; ++i) number(i == 1 ? row * height : 0, 4);
  std::string pixels(static_cast<std::size_t>(row), '\0');
  for (int i = 0; i < width; ++i) pixels[static_cast<std::size_t>(i) * 3 + 2] = '\xff';
  for (int i = 0; i < height; ++i) file += i < black ? std::string(pixels.size(), '\0') : pixels;
  return file;
}

}  // namespace

// The left half of the old picture is cut away by its mask. That holds for the same picture that was edited elsewhere,
// but not for another one.
TEST(InsertImage, AnotherPictureIsNotCutOutInTheShapeOfTheOldOne) {
  for (const bool same : {true, false}) {
    const TempFolder folder;
    PdfBuilder pdf = PdfBuilder::Page("q 100 0 0 100 0 0 cm /Im Do Q", "/XObject<</Im 5 0 R>>");
    pdf.AddStream("/Subtype/Image/Width 2/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8/SMask 6 0 R", "aa");
    pdf.AddStream("/Subtype/Image/Width 2/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8", {"\0\xff", 2});
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
    DKPage* page = dkDocGetPage(doc.get(), 0);
    const DKInsertImage request{.path = folder.write("red.bmp", redPicture(same ? 2 : 4, same ? 1 : 2)),
                                .target = dkPageGetPickable(page).at(0),
                                .fit = DKInsertImage::Stretch};
    DKImage* image = nullptr;
    ASSERT_EQ(dkInsertImageApply(page, request, image), 0);
    const DrawnPage drawn(doc.get(), 1);
    EXPECT_EQ(drawn.At(20, 50), same ? "FFFFFF" : "FF0000");
    EXPECT_EQ(drawn.At(80, 50), "FF0000");
  }
}

// However the page and the old picture lie, people see the new one upright. On pages that are shown as they are, a
// turned picture was turned on purpose.
TEST(InsertImage, AnotherPictureStandsUprightOnPagesThatAreShownTurned) {
  const struct {
    int rotation;
    const char* matrix;  // of the old picture, over the whole page
    Point bottom;        // of the new one, on the page
  } cases[] = {{0, "200 0 0 100 0 0", {100, 10}},    {1, "200 0 0 100 0 0", {190, 50}},
               {2, "200 0 0 100 0 0", {100, 90}},    {3, "200 0 0 100 0 0", {10, 50}},
               {1, "0 100 -200 0 200 0", {190, 50}}, {0, "0 100 -200 0 200 0", {190, 50}}};
  for (const auto& each : cases) {
    const TempFolder folder;
    PdfBuilder pdf = PdfBuilder::Page(std::string("q ") + each.matrix + " cm /Im Do Q", "/XObject<</Im 5 0 R>>");
    pdf.AddStream("/Subtype/Image/Width 2/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8", "aa");
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
    DKPage* page = dkDocGetPage(doc.get(), 0);
    dkPageSetRotation(page, each.rotation);
    const DKInsertImage request{.path = folder.write("red.bmp", redPicture(8, 8, 2)),
                                .target = dkPageGetPickable(page).at(0),
                                .fit = DKInsertImage::Stretch};
    DKImage* image = nullptr;
    ASSERT_EQ(dkInsertImageApply(page, request, image), 0);
    dkPageSetRotation(page, 0);
    const DrawnPage drawn(doc.get(), 1);
    EXPECT_EQ(drawn.At(each.bottom.x, each.bottom.y), "000000") << each.rotation << ' ' << each.matrix;
    EXPECT_EQ(drawn.At(100, 50), "FF0000");
  }
}
