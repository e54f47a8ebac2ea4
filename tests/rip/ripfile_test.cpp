// Pages as image files: the colours of each device come out as the samples that a reader finds.
#include <gtest/gtest.h>

#include <thread>

#include "dkd/document/dkdoc.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkimagein.h"
#include "global/vnkprogress.h"
#include "rip/ripfile.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

namespace {

// Draws small pages built in memory, writes them as image files and checks the samples,
// resolution, profile and transparency that a reader gets back. Rendered makes this round trip in
// its constructor and keeps the outcome, so a test states just the page, the device and the
// samples it expects. Tests of several pages in a file or of progress call the renderer
// themselves. Pages are plain pointers into a document, which has to stay alive until the drawing
// is done.
std::unique_ptr<DKDoc> open(const PdfBuilder& pdf) {
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  return doc;
}

// A page of 200 by 100 points at one pixel to a point, read back from the file that was made of it.
class Rendered {
 public:
  // The 144 dots per inch are just noted in the file; the picture stays 200 by 100 pixels. An
  // error is kept and not reported, since a test may expect it, and nothing is read then: At and
  // Whites need `error` to be 0.
  Rendered(const PdfBuilder& pdf, RipDevice device, VNKImageFormat format = VNKImageFormat::TIFF) {
    const auto doc = open(pdf);
    RipParams params;
    params.page = dkDocGetPage(doc.get(), 0);
    params.device = device;
    const std::string path = folder_.file("page");
    error = ripRenderImage(params, {path, format, 144, "A title", "Its author"});
    EXPECT_EQ(error ? 0 : vnkImageRead(path, image), 0);
    left = vnkFileExists(path);
  }
  using Samples = std::vector<int>;
  // Takes page coordinates, with y upwards, while the rows of the file begin at the top: y = 10 is
  // row 89. The length of a row comes from the data, so bytes that pad it do no harm.
  Samples At(int x, int y) const {
    const std::size_t row = image.rows.size() / static_cast<std::size_t>(image.height);
    const std::string_view line = std::string_view(image.rows).substr(row * static_cast<std::size_t>(99 - y), row);
    // The leftmost pixel is the highest bit: x = 100 is in byte 12, shifted right by 3. The sample
    // is 1 for white and 0 for black.
    if (image.bits == 1) return {static_cast<unsigned char>(line[static_cast<std::size_t>(x / 8)]) >> (7 - x % 8) & 1};
    Samples samples;
    for (int c = 0; c < image.channels; ++c)
      samples.push_back(static_cast<unsigned char>(line[static_cast<std::size_t>(x * image.channels + c)]));
    return samples;
  }
  // The share of white pixels, from 0 to 1. It adds up first samples, so it fits one-bit pictures
  // alone.
  double Whites() const {
    int whites = 0;
    for (int y = 0; y < 100; ++y) {
      for (int x = 0; x < 200; ++x) whites += At(x, y)[0];
    }
    return whites / 20000.0;
  }

  int error;
  bool left;  ///< there is a file
  VNKImage image;

 private:
  TempFolder folder_;
};

using Samples = Rendered::Samples;

}  // namespace

TEST(RenderedFiles, InksOfThePageReachThePress) {
  const std::string spaces =
      "/ColorSpace<</Spot[/Separation/Gold/DeviceCMYK<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/C1[0 0.2 0.8 0.4]/N 1>>]"
      "/Few[/Indexed/DeviceCMYK 1<0000000033669900>]>>/ExtGState<</Half<</ca 0.5>>/Multiply<</BM/Multiply>>>>";
  const Rendered page(
      PdfBuilder::Page("0.2 0.4 0.6 0.1 k 0 0 20 20 re f 0.4 g 20 0 20 20 re f 0 0 0 rg 40 0 20 20 re f "
                       "/Spot cs 0.5 scn 60 0 20 20 re f /Few cs 1 scn 80 0 20 20 re f "
                       "q /Half gs 0 0 1 0 k 100 0 20 20 re f Q "
                       "1 0 0 0 k 120 0 20 20 re f q /Multiply gs 0 0 1 0 k 120 0 20 20 re f Q "
                       "q 20 0 0 20 140 0 cm BI /W 1 /H 1 /BPC 8 /CS /CMYK /F /AHx ID 0A141E28> EI Q",
                       spaces),
      RipDevice::CMYK);
  ASSERT_EQ(page.image.channels, 4);
  EXPECT_EQ(page.image.dotsPerInchX, 144);
  EXPECT_EQ(page.image.profile, vnkPressProfile());
  // Samples are ink, so 255 is full: 0.2 * 255 = 51, and 0.1 * 255 = 25.5 goes up to 26.
  EXPECT_EQ(page.At(10, 10), Samples({51, 102, 153, 26}));
  // Ink is the reverse of light: (1 - 0.4) * 255 = 153.
  EXPECT_EQ(page.At(30, 10), Samples({0, 0, 0, 153})) << "greys take black only";
  EXPECT_EQ(page.At(50, 10), Samples({0, 0, 0, 255})) << "and so does black text from an office program";
  // The tint runs straight from no ink to 0, 0.2, 0.8, 0.4, so half of it is 0, 0.1, 0.4, 0.2 of
  // 255.
  EXPECT_EQ(page.At(70, 10), Samples({0, 26, 102, 51})) << "half a spot colour";
  EXPECT_EQ(page.At(90, 10), Samples({51, 102, 153, 0})) << "an entry of a table";
  EXPECT_EQ(page.At(110, 10), Samples({0, 0, 128, 0})) << "half transparent";
  // Painted plainly, the yellow would replace the cyan and leave 0, 0, 255, 0.
  EXPECT_EQ(page.At(130, 10), Samples({255, 0, 255, 0})) << "yellow on cyan";
  EXPECT_EQ(page.At(150, 10), Samples({10, 20, 30, 40})) << "an image";
  EXPECT_EQ(page.At(170, 10), Samples({0, 0, 0, 0})) << "paper";
}

TEST(RenderedFiles, GreysAndTransparency) {
  const PdfBuilder pdf = PdfBuilder::Page("0.5 g 0 0 100 100 re f 0 1 0 rg 100 0 50 100 re f");
  const Rendered grey(pdf, RipDevice::Grey);
  EXPECT_EQ(grey.At(50, 50), Samples({128}));
  // Green gives about 0.59 of the brightness of white, 150 of 255.
  EXPECT_EQ(grey.At(120, 50), Samples({150}));
  EXPECT_EQ(grey.At(180, 50), Samples({255}));

  const Rendered clear(pdf, RipDevice::RGBA, VNKImageFormat::PNG);
  // One byte of alpha for each pixel, kept apart from the colours, so At finds three samples
  // below. The first 200 bytes are the top row.
  ASSERT_EQ(clear.image.alpha.size(), 20000u);
  EXPECT_EQ(clear.image.alpha[120], 255);
  EXPECT_EQ(clear.image.alpha[180], 0);
  EXPECT_EQ(clear.At(120, 50), Samples({0, 255, 0}));
}

TEST(RenderedFiles, BlackAndWhite) {
  const PdfBuilder greys = PdfBuilder::Page("0.25 g 0 0 200 100 re f");
  EXPECT_EQ(Rendered(greys, RipDevice::Bitmap).Whites(), 0);
  EXPECT_NEAR(Rendered(greys, RipDevice::Dithered).Whites(), 0.25, 0.01);
  // The line covers 49.9 to 50.3, just 0.3 of the row looked at; a threshold on that pale grey
  // would lose it.
  const Rendered line(PdfBuilder::Page("0.4 w 0 50.1 m 200 50.1 l S"), RipDevice::Bitmap);
  EXPECT_EQ(line.At(100, 50), Samples({0})) << "thin lines stay";

  // A blend of many steps is left out, where it would be a black box; as many boxes of one grey are meant.
  for (const bool blend : {true, false}) {
    std::string content;
    // Strip 30 of the blend has a grey of 0.23, which alone would turn black like the 0.25 above,
    // so the steps between neighbours make the difference.
    for (int i = 0; i < 60; ++i)
      content += std::to_string(0.2 + (blend ? i * 0.001 : 0)) + " g " + std::to_string(i) + " 0 1 50 re f ";
    EXPECT_EQ(Rendered(PdfBuilder::Page(content), RipDevice::Bitmap).At(30, 20), Samples({blend ? 1 : 0}));
  }
}

TEST(RenderedFiles, WhatAFormatCannotHoldIsRefused) {
  const PdfBuilder pdf = PdfBuilder::Page("0 0 50 50 re f");
  for (const auto& [device, format] :
       std::initializer_list<std::pair<RipDevice, VNKImageFormat>>{{RipDevice::CMYK, VNKImageFormat::PNG},
                                                                   {RipDevice::CMYK, VNKImageFormat::BMP},
                                                                   {RipDevice::Bitmap, VNKImageFormat::JPEG},
                                                                   {RipDevice::Dithered, VNKImageFormat::JPEG}}) {
    const Rendered page(pdf, device, format);
    EXPECT_EQ(page.error, VNK_UNEXPECTED_FORMAT);
    EXPECT_FALSE(page.left);
  }
}

TEST(RenderedFiles, PagesShareATIFFFile) {
  const auto doc = open(PdfBuilder::Page("0 0 50 50 re f"));
  const TempFolder folder;
  RipParams params;
  params.page = dkDocGetPage(doc.get(), 0);
  const RipImageFile file{folder.file("pages.tif"), VNKImageFormat::TIFF, 72, {}, {}};
  std::unique_ptr<VNKImageOutput> output;
  // One output stays open for both pages, and End has to finish the file before it is read.
  ASSERT_EQ(VNKImageOutput::Create(file.format, file.path, output), 0);
  for (const RipDevice device : {RipDevice::RGB, RipDevice::Bitmap}) {
    params.device = device;
    ASSERT_EQ(ripRenderImage(params, file, *output), 0);
  }
  ASSERT_EQ(output->End(), 0);
  VNKImage first;
  ASSERT_EQ(vnkImageRead(file.path, first), 0);
  EXPECT_EQ(first.channels, 3);
}

// A stopped drawing leaves no file, and one that goes on tells how far it is and what has become new.
TEST(RenderedFiles, DrawingsTellWhatTheyDo) {
  const auto doc = open(PdfBuilder::Page("1 0 0 rg 10 10 20 20 re f 0 0 1 rg 100 10 20 20 re f 50 50 10 10 re f"));
  RipParams params;
  params.page = dkDocGetPage(doc.get(), 0);
  VNKProgress progress;
  int asked = 0;
  VNKProgress::Callbacks callbacks;
  callbacks.cancel = [&] {
    // Long enough for one update to fall due after the first square; the others follow too soon
    // for another.
    if (asked++ == 0) std::this_thread::sleep_for(std::chrono::milliseconds(160));  // a slow object
    return false;
  };
  progress.SetCallbacks(callbacks);
  params.progress = &progress;
  params.progressSpan = 50;
  std::vector<RipBox> parts;
  params.update = [&](RipSurface&, const RipBox& changed) { parts.push_back(changed); };
  std::unique_ptr<RipSurface> surface;
  ASSERT_EQ(ripRender(params, surface), 0);
  EXPECT_NEAR(progress.position(), 50, 1e-6);
  ASSERT_EQ(parts.size(), 1u);
  // Left, top, right and bottom, counted from the top of the page: y from 10 to 30 becomes 70 to
  // 90.
  EXPECT_EQ(parts[0], RipBox({10, 70, 30, 90}));

  // `params` still points to this progress, so the next drawing finds itself cancelled.
  progress.Cancel();
  const TempFolder folder;
  EXPECT_EQ(ripRenderImage(params, {folder.file("page.png"), VNKImageFormat::PNG, 72, {}, {}}), VNK_CANCEL);
  EXPECT_FALSE(vnkFileExists(folder.file("page.png")));
}
