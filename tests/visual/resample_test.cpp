// Images that are made coarser.
#include "dkd/visual/dkresample.h"

#include "dkd/content/dkimage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "tests/visual/editedpage.h"

namespace {

// An image of one colour, 72 dots an inch, in two places.
PdfBuilder plainImages(const std::string& space = "DeviceRGB", const char* pixel = "FF0000") {
  // Both places draw the one image object 5. At 64 pixels on 64 points it has 72 dots an inch, so
  // a limit of 36 halves its sides.
  PdfBuilder pdf = PdfBuilder::Page("q 64 0 0 64 0 0 cm /I Do Q q 64 0 0 64 100 0 cm /I Do Q", "/XObject<</I 5 0 R>>");
  std::string samples;
  for (int i = 0; i < 64 * 64; ++i) samples += pixel;
  pdf.AddStream(
      "/Type/XObject/Subtype/Image/Width 64/Height 64/BitsPerComponent 8/Filter/ASCIIHexDecode/ColorSpace/" + space,
      samples + ">");
  return pdf;
}

// ZIP loses nothing, so the tests can expect exact values of grey.
DKResampleSettings coarseGrey() {
  DKResampleSettings settings;
  settings.colour.limit = 36;
  settings.colour.format = DKResampleClass::ZIP;
  settings.toGrey = true;
  return settings;
}

// The cast is not checked: the index has to be that of an image, counted with the groups around
// it.
DKImage* imageAt(const EditedPage& page, int index) {
  return static_cast<DKImage*>(page.At(index));
}

}  // namespace

TEST(Resample, AnImageChangesWhereverItIsDrawn) {
  EditedPage edited(plainImages());
  ASSERT_EQ(edited.Colour(30, 30), "FF0000");
  DKImageResampler resampler(coarseGrey());
  // Noting changes nothing yet; the work is done in Finish(), once all uses are known. Two uses of
  // one image therefore count as one resampled image.
  for (const int index : {0, 1}) ASSERT_EQ(resampler.Note(edited.page(), imageAt(edited, index)), 0);
  ASSERT_EQ(resampler.Finish(edited.doc(), nullptr), 0);
  EXPECT_EQ(resampler.resampled, 1);
  EXPECT_EQ(dkDictGetInt(imageAt(edited, 0)->stream->dict, DKN.Width), 32);
  // Red weighs 0.299 in grey, and 0.299 * 255 is 76, or 4C.
  EXPECT_EQ(edited.Colour(30, 30), "4C4C4C") << "seen at once";
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Colour(130, 30), "4C4C4C");
}

TEST(Resample, OneImageChangesAlone) {
  EditedPage edited(plainImages());
  DKImageResampler resampler(coarseGrey());
  // Resample() works on this use alone, so the second place must keep the old image and the first
  // gets one of its own.
  ASSERT_EQ(resampler.Resample(edited.page(), imageAt(edited, 0)), 0);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Colour(30, 30), "4C4C4C");
  EXPECT_EQ(edited.Colour(130, 30), "FF0000");
}

// They are meant for a press, whose black must not become a mixture.
TEST(Resample, InksStayInks) {
  for (const auto format : {DKResampleClass::ZIP, DKResampleClass::JPEG}) {
    // The decode array is carried in with the space and turns the samples round: FF means no ink,
    // 99 is 0.6 and leaves 40 %, 4C is 0.3 and leaves 70 %. Ignoring it would swap light and dark.
    EditedPage edited(plainImages("DeviceCMYK/Decode[1 0 1 0 1 0 1 0]", "FF99FF4C"));  // 0, 40, 0 and 70 %
    const DrawnPage before(edited.doc(), 2);
    DKResampleSettings settings;
    settings.colour.limit = 36;
    settings.colour.format = format;
    DKImageResampler resampler(settings);
    ASSERT_EQ(resampler.Resample(edited.page(), imageAt(edited, 0)), 0);
    EXPECT_EQ(resampler.resampled, 1);
    edited.SaveAndReopen();
    EXPECT_EQ(dkDictGetInt(imageAt(edited, 0)->stream->dict, DKN.Width), 32);
    // For the press each pixel has four values, one for each ink, so the first four are one pixel.
    const auto pixels = dkImageLoad(edited.doc(), imageAt(edited, 0), 32, 32, DKPixelUse::Press);
    ASSERT_TRUE(pixels);
    constexpr int kLight[] = {255, 153, 255, 76};  // what the inks leave
    for (std::size_t i = 0; i < 4; ++i) EXPECT_NEAR(pixels->rgb[i], kLight[i], 3);
    EXPECT_LE(before.Difference(DrawnPage(edited.doc(), 2)), 3);
  }
}

TEST(Resample, ScansStayBlackAndWhite) {
  std::string samples;  // the left half is black
  // One row of 128 bits is 32 hex digits: 64 zero bits for black, then 64 set bits for white.
  for (int i = 0; i < 128; ++i) samples += std::string(16, '0') + std::string(16, 'F');
  PdfBuilder pdf = PdfBuilder::Page("q 64 0 0 64 0 0 cm /I Do Q", "/XObject<</I 5 0 R>>");
  pdf.AddStream("/Subtype/Image/Width 128/Height 128/BitsPerComponent 1/ColorSpace/DeviceGray/Filter/ASCIIHexDecode",
                samples + ">");
  for (const auto format : {DKResampleClass::Unchanged, DKResampleClass::Group3}) {
    EditedPage edited(pdf);
    DKResampleSettings settings;
    // 128 pixels on 64 points are 144 dots an inch, so this limit halves the width to 64. One bit
    // for each pixel must remain, with no greys from averaging.
    settings.mono.limit = 72;
    settings.mono.format = format;
    ASSERT_EQ(DKImageResampler(settings).Resample(edited.page(), imageAt(edited, 0)), 0);
    edited.SaveAndReopen();
    const DKDict* dict = imageAt(edited, 0)->stream->dict;
    EXPECT_EQ(dkDictGetInt(dict, DKN.Width), 64);
    EXPECT_EQ(dkDictGetInt(dict, DKN.BitsPerComponent), 1);
    EXPECT_EQ(edited.Colour(20, 30), "000000");
    EXPECT_EQ(edited.Colour(40, 30), "FFFFFF");
  }
}

// Somebody who covers a name by cropping the picture does not want it in the file.
TEST(Resample, HiddenPartsGo) {
  std::string samples, mask;  // red, green and blue thirds; the lower half is half transparent
  for (int y = 0; y < 60; ++y) {
    for (const char* pixel : {"FF0000", "00FF00", "0000FF"}) {
      for (int x = 0; x < 30; ++x) samples += pixel;
    }
    // The mask is an image of its own and has to be cut along with the colours, or the half
    // transparent part would shift. The comparison with the earlier drawing would notice.
    for (int x = 0; x < 90; ++x) mask += y < 30 ? "FF" : "80";
  }
  PdfBuilder pdf = PdfBuilder::Page(
      "q 32 0 26 100 re W n 0 60 -90 0 90 20 cm /I Do Q q 90 0 0 60 100 0 cm /I Do Q "
      "q 90 0 0 60 300 0 cm /I Do Q",
      "/XObject<</I 5 0 R>>");
  const std::string image = "/Subtype/Image/Width 90/Height 60/BitsPerComponent 8/Filter/ASCIIHexDecode/ColorSpace";
  pdf.AddStream(image + "/DeviceRGB/SMask 6 0 R", samples + ">");
  pdf.AddStream(image + "/DeviceGray", mask + ">");
  // Once each image is changed by itself, once all are noted first and changed in Finish(). The
  // three places share one image but need different parts of it, and both ways must give the same
  // result.
  for (const bool all : {false, true}) {
    EditedPage edited(pdf);
    const DrawnPage before(edited.doc(), 2);
    DKResampleSettings settings;
    settings.cut = true;
    DKImageResampler resampler(settings);
    for (const int index : {1, 2, 3}) {
      DKImage* each = imageAt(edited, index);
      ASSERT_EQ(all ? resampler.Note(edited.page(), each) : resampler.Resample(edited.page(), each), 0);
    }
    ASSERT_EQ(resampler.Finish(edited.doc(), nullptr), 0);
    // The second place shows the whole image and is left as it is, so two of three count.
    EXPECT_EQ(resampler.resampled, 2);
    edited.SaveAndReopen();
    EXPECT_EQ(dkDictGetInt(imageAt(edited, 3)->stream->dict, DKN.Width), 1) << "nobody sees it";
    // 26 points are 17.3 pixels at 60 pixels to 90 points; with 10 more on each side that is 37.3,
    // rounded up to whole pixels.
    EXPECT_EQ(dkDictGetInt(imageAt(edited, 1)->stream->dict, DKN.Height), 38)
        << "26 of 90 points, and 10 pixels on both sides";
    EXPECT_EQ(dkDictGetInt(imageAt(edited, 2)->stream->dict, DKN.Height), 60) << "all of it is seen there";
    EXPECT_LE(before.Difference(DrawnPage(edited.doc(), 2)), 3);
  }
}
