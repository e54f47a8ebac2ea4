// Images that are made coarser.
#include "dkd/visual/dkresample.h"

#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "tests/visual/editedpage.h"

namespace {

// A red image, 72 dots an inch, in two places.
PdfBuilder redImages() {
  PdfBuilder pdf = PdfBuilder::Page("q 64 0 0 64 0 0 cm /I Do Q q 64 0 0 64 100 0 cm /I Do Q", "/XObject<</I 5 0 R>>");
  std::string samples;
  for (int i = 0; i < 64 * 64; ++i) samples += "FF0000";
  pdf.AddStream(
      "/Type/XObject/Subtype/Image/Width 64/Height 64/BitsPerComponent 8/ColorSpace/DeviceRGB/Filter/ASCIIHexDecode",
      samples + ">");
  return pdf;
}

DKResampleSettings coarseGrey() {
  DKResampleSettings settings;
  settings.colour.limit = 36;
  settings.colour.format = DKResampleClass::ZIP;
  settings.toGrey = true;
  return settings;
}

DKImage* imageAt(const EditedPage& page, int index) {
  return static_cast<DKImage*>(page.At(index));
}

}  // namespace

TEST(Resample, AnImageChangesWhereverItIsDrawn) {
  EditedPage edited(redImages());
  ASSERT_EQ(edited.Colour(30, 30), "FF0000");
  DKImageResampler resampler(coarseGrey());
  for (const int index : {0, 1}) resampler.Note(edited.page(), imageAt(edited, index));
  ASSERT_EQ(resampler.Finish(edited.doc(), nullptr), 0);
  EXPECT_EQ(resampler.resampled, 1);
  EXPECT_EQ(dkDictGetInt(imageAt(edited, 0)->stream->dict, DKN.Width), 32);
  EXPECT_EQ(edited.Colour(30, 30), "4C4C4C") << "seen at once";
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Colour(130, 30), "4C4C4C");
}

TEST(Resample, OneImageChangesAlone) {
  EditedPage edited(redImages());
  DKImageResampler resampler(coarseGrey());
  ASSERT_EQ(resampler.Resample(edited.page(), imageAt(edited, 0)), 0);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Colour(30, 30), "4C4C4C");
  EXPECT_EQ(edited.Colour(130, 30), "FF0000");
}
