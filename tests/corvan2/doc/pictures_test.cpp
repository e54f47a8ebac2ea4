// Images as files for other programs.
#include "corvan2/doc/pictures.h"

#include <gtest/gtest.h>

#include "dkd/content/dkimageinfo.h"
#include "tests/visual/editedpage.h"

namespace {

// The colours of an image of two rows, "RG" above "BW", as they stand in the file: row by row.
std::string coloursOf(const std::string& matrix) {
  const EditedPage page(PdfBuilder::Page("q " + matrix +
                                         " cm BI /W 2 /H 2 /BPC 8 /CS /RGB /F /AHx ID "
                                         "FF0000 00FF00 0000FF FFFFFF> EI Q"));
  const std::vector<DKImage*> images = dkPageGetImageArray(page.page(), true);
  // Slanted and cut images end here, as their pixels alone wouldn't show what the page does.
  if (images.size() != 1 || !vnkImageIsWhole(page.page(), images[0])) return "drawn";
  VNKPictureFile file;
  file.wanted = VNKImageFormat::Raw;
  EXPECT_EQ(vnkImageGetFile(page.page(), images[0], file), 0);
  std::string colours;
  // Three bytes a pixel, of which the first two tell the four colours apart: red alone is R, both
  // are W, green alone is G and neither is B.
  for (std::size_t i = 0; i + 2 < file.bytes.size(); i += 3)
    colours += file.bytes[i] ? file.bytes[i + 1] ? 'W' : 'R' : file.bytes[i + 1] ? 'G' : 'B';
  return colours;
}

}  // namespace

TEST(Pictures, ComeAsPeopleSeeThem) {
  EXPECT_EQ(coloursOf("50 0 0 50 10 10"), "RGBW");
  EXPECT_EQ(coloursOf("-50 0 0 50 60 10"), "GRWB") << "mirrored";
  EXPECT_EQ(coloursOf("50 0 0 -50 10 60"), "BWRG") << "upside down";
  // The matrix takes image x upwards and image y to the left: the corner of R goes to 10 10 at the
  // bottom left, that of G to 10 60 above it, W to 60 60 and B to 60 10. Read row by row that is
  // GW above RB.
  EXPECT_EQ(coloursOf("0 50 -50 0 60 10"), "GWRB") << "a quarter against the clock";
  EXPECT_EQ(coloursOf("0 -50 50 0 10 60"), "BRWG") << "with the clock";
  EXPECT_EQ(coloursOf("50 10 -10 50 20 10"), "drawn") << "slanted";
  EXPECT_EQ(coloursOf("0 0 30 30 re W n 50 0 0 50 10 10"), "drawn") << "cut";
}

// Office programs draw effects on letters so: four pixels of one colour behind their shape.
TEST(Pictures, AreAsFineAsTheirMasks) {
  PdfBuilder pdf = PdfBuilder::Page("q 80 0 0 40 10 10 cm /I Do Q", "/XObject<</I 5 0 R>>");
  const std::string image = "/Type/XObject/Subtype/Image/BitsPerComponent 8";
  // The page names the image as object 5 and the image its mask as object 6, so the two streams
  // have to be added in this order.
  pdf.AddStream(image + "/Width 1/Height 1/ColorSpace/DeviceGray/SMask 6 0 R", std::string(1, '\0'));
  pdf.AddStream(image + "/Width 8/Height 4/ColorSpace/DeviceGray", std::string(32, '\x80'));
  const EditedPage page(pdf);
  const std::vector<DKImage*> images = dkPageGetImageArray(page.page(), true);
  ASSERT_EQ(images.size(), 1U);
  VNKPictureFile file;
  ASSERT_EQ(vnkImageGetFile(page.page(), images[0], file), 0);
  // The image has one pixel and the mask 8 by 4. The file takes the finer size, or the shape would
  // be lost.
  EXPECT_EQ(std::pair(file.width, file.height), std::pair(8, 4));
}

// With a segment that tells another size, without any, and with one that says that the colours are red, green and blue.
TEST(Pictures, CopiedPhotographsTellTheirSizeAndWhatTheyAre) {
  const std::string size = std::string("\xFF\xE0\0\x10JFIF\0\1\1\0\0\1\0\1\0\0", 20), colours(
                                                                                          "\xFF\xEE\0\x0E"
                                                                                          "Adobe\0\x64\0\0\0\0\0",
                                                                                          16);
  const std::string rest = std::string("\xFF\xDA\0\2", 4) + "data";
  for (const std::string& head : {size, std::string(), colours}) {
    PdfBuilder pdf = PdfBuilder::Page("q 72 0 0 36 10 10 cm /I Do Q", "/XObject<</I 5 0 R>>");
    pdf.AddStream(
        "/Type/XObject/Subtype/Image/BitsPerComponent 8/Width 300/Height 150/ColorSpace/DeviceRGB/Filter/DCTDecode",
        "\xFF\xD8" + head + rest);
    const EditedPage page(pdf);
    const std::vector<DKImage*> images = dkPageGetImageArray(page.page(), true);
    ASSERT_EQ(images.size(), 1U);
    VNKPictureFile file;
    file.wanted = VNKImageFormat::JPEG;
    file.comment = "A mill";
    ASSERT_EQ(vnkImageGetFile(page.page(), images[0], file), 0);
    // 72 by 36 points are 1 by 1/2 inch, so 300 by 150 pixels are 300 an inch both ways: 0x012C,
    // behind a 1 that means inches.
    const std::string density = std::string("JFIF\0\1", 6), dots("\1\x01\x2C\x01\x2C", 5);  // 300 an inch
    // A JFIF segment implies YCbCr, which would contradict a head that says red, green and blue,
    // so that one gets neither.
    EXPECT_EQ(file.bytes.find(dots) != std::string::npos, head != colours);
    EXPECT_EQ(file.bytes.find(density) != std::string::npos, head != colours);
    // The length 8 counts its own two bytes and the six letters. The literal is parted because the
    // A would otherwise be read as a further digit of \x08.
    EXPECT_NE(file.bytes.find(std::string("\xFF\xFE\0\x08"
                                          "A mill",
                                          10)),
              std::string::npos);
    // Everything from the start of the scan on is kept byte for byte, so the photograph isn't
    // packed anew.
    EXPECT_TRUE(file.bytes.ends_with(rest));
  }
}

// A grey photograph that is printed in an ink of its own has high numbers where it is dark.
TEST(Pictures, PhotographsInInksAreNotCopied) {
  // C0 1 and C1 0 turn the numbers round: 0 is white and 1 is black. Taken for plain grey, the
  // bytes would show a negative. The last bracket closes the array that the two ink spaces below
  // open.
  const std::string ink = "/DeviceGray<</FunctionType 2/Domain[0 1]/C0[1]/C1[0]/N 1>>]";
  for (const auto& [space, copied] : {std::pair<std::string, bool>("/DeviceGray", true),
                                      {"[/Separation/Black" + ink, false},
                                      {"[/DeviceN[/Black]" + ink, false}}) {
    PdfBuilder pdf = PdfBuilder::Page("q 72 0 0 36 10 10 cm /I Do Q", "/XObject<</I 5 0 R>>");
    pdf.AddStream(
        "/Type/XObject/Subtype/Image/BitsPerComponent 8/Width 30/Height 15/Filter/DCTDecode/ColorSpace" + space,
        "data");
    const EditedPage page(pdf);
    const std::vector<DKImage*> images = dkPageGetImageArray(page.page(), true);
    ASSERT_EQ(images.size(), 1U);
    // The stream is just "data", so the answer has to come from its filter and colour space.
    EXPECT_EQ(vnkImageIsJPEG(images[0]), copied) << space;
  }
}
