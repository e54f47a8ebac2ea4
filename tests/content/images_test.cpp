/*
 * Checks how images in PDF files are decoded, drawn, described and given up, on files built in
 * memory. The helpers encode pictures of one colour with OpenJPEG and libjpeg, or join JBIG2 bytes
 * by hand; a test then calls a decoder directly, or puts the data into a page and looks at the
 * colours drawn. The first object added after a page gets number 5, so resources can name `5 0 R`
 * before it exists, and the order of additions matters. Tests that measure or limit memory do so
 * in a forked child, whose exit status is the result.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <ctime>
#include <fstream>

#include <jpeglib.h>
#include <openjpeg.h>

#include "dkd/content/dkimage.h"
#include "dkd/content/dkimagecodecs.h"
#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkscan.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "tests/support/drawnpage.h"
#include "tests/support/tempfolder.h"

namespace {

std::unique_ptr<DKDoc> opened(const PdfBuilder& pdf) {
  std::unique_ptr<DKDoc> doc;
  // EXPECT rather than ASSERT, which cannot stand in a function that returns a value; after a
  // failure the caller still gets `doc` as it is.
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  return doc;
}

// JPEG 2000 data of 16 by 16 equal pixels.
std::string makeJPX(const std::vector<int>& pixel, OPJ_COLOR_SPACE space) {
  const TempFolder folder;
  const std::string path = folder.file("image.jp2");
  std::vector<opj_image_cmptparm_t> components(pixel.size());
  for (opj_image_cmptparm_t& each : components) {
    each = {};
    each.dx = each.dy = 1;
    each.w = each.h = 16;
    each.prec = 8;
  }
  opj_image_t* image = opj_image_create(static_cast<OPJ_UINT32>(pixel.size()), components.data(), space);
  image->x1 = image->y1 = 16;
  for (std::size_t c = 0; c < pixel.size(); ++c) std::fill_n(image->comps[c].data, 256, pixel[c]);
  // A fourth component is marked as opacity, not as a colour.
  if (pixel.size() == 4) image->comps[3].alpha = 1;
  opj_cparameters_t parameters;
  opj_set_default_encoder_parameters(&parameters);
  parameters.tcp_numlayers = 1;
  parameters.cp_disto_alloc = 1;
  // The default of six resolutions halves the sides five times, which 16 pixels do not allow; two
  // resolutions need one halving.
  parameters.numresolution = 2;
  opj_codec_t* codec = opj_create_compress(OPJ_CODEC_JP2);
  opj_setup_encoder(codec, &parameters, image);
  opj_stream_t* stream = opj_stream_create_default_file_stream(path.c_str(), OPJ_FALSE);
  EXPECT_TRUE(opj_start_compress(codec, image, stream) && opj_encode(codec, stream) && opj_end_compress(codec, stream));
  // Destroying the stream closes the file, so this has to come before the file is read back.
  opj_stream_destroy(stream);
  opj_destroy_codec(codec);
  opj_image_destroy(image);
  return readWholeFile(path);
}

// JPEG data of 16 by 16 equal pixels with three colours or four inks.
std::string makeJPEG(const std::vector<JSAMPLE>& ink, J_COLOR_SPACE stored, bool marker) {
  jpeg_compress_struct info;
  jpeg_error_mgr errors;
  info.err = jpeg_std_error(&errors);
  jpeg_create_compress(&info);
  // With no buffer and size 0, jpeg_mem_dest allocates one itself, and whoever called it has to
  // free it after copying.
  unsigned char* bytes = nullptr;
  unsigned long size = 0;
  jpeg_mem_dest(&info, &bytes, &size);
  info.image_width = info.image_height = 16;
  info.input_components = static_cast<int>(ink.size());
  info.in_color_space = ink.size() == 4 ? JCS_CMYK : JCS_RGB;
  // The defaults depend on in_color_space, so that is set before. They also choose a stored colour
  // space, so `stored` is set after them.
  jpeg_set_defaults(&info);
  jpeg_set_colorspace(&info, stored);
  // jpeg_set_colorspace resets both marker flags, so they are set after it. With both on, a file
  // of stored RGB carries a JFIF header, which implies YCbCr, and an Adobe marker, which says
  // otherwise.
  info.write_JFIF_header = TRUE;

  info.write_Adobe_marker = marker;
  // Quality 100 makes the quantisation steps 1, so that colours come back with hardly more than
  // rounding errors.
  jpeg_set_quality(&info, 100, TRUE);
  jpeg_start_compress(&info, TRUE);
  std::vector<JSAMPLE> row;
  for (int x = 0; x < 16; ++x) row.insert(row.end(), ink.begin(), ink.end());
  JSAMPROW line = row.data();
  for (int y = 0; y < 16; ++y) jpeg_write_scanlines(&info, &line, 1);
  jpeg_finish_compress(&info);
  jpeg_destroy_compress(&info);
  const std::string data(reinterpret_cast<char*>(bytes), size);
  std::free(bytes);
  return data;
}

// A white page of equal sides, without anything on it.
std::string emptyJBIG2(std::uint32_t side) {
  // The length is given because the bytes contain zeros, at which a plain C string would end.
  std::string data("\0\0\0\0\x30\0\x01\0\0\0\x13", 11);
  // The shifts run 24, 16, 8, 0 and then again, which writes `side` twice with the highest byte
  // first: 16000 becomes 00 00 3E 80, two times. With 11 bytes before and 11 after, the result has
  // 30.
  for (int i = 0; i < 8; ++i) data += static_cast<char>(side >> (24 - i % 4 * 8));
  return data + std::string(11, '\0');
}

// Stretches the image over 200 by 100 points and returns the colour in its middle as six hex
// digits. `keys` is added to the image's dictionary, for its filter and colour space.
std::string colourOfImage(const std::string& keys, const std::string& data) {
  PdfBuilder pdf = PdfBuilder::Page("200 0 0 100 0 0 cm /I Do", "/XObject<</I 5 0 R>>");
  pdf.AddStream("/Type/XObject/Subtype/Image/Width 16/Height 16" + keys, data);
  return DrawnPage(pdf).At(100, 50);
}

}  // namespace

TEST(Images, JPEG2000ColoursAndOpacity) {
  // 76, 85, 255 is pure red as brightness and two differences. Rounding costs one step on the way
  // back: 76 + 1.402 * (255 - 128) is about 254, hence FE below.
  const std::string red = makeJPX({255, 0, 0}, OPJ_CLRSPC_SRGB), differences = makeJPX({76, 85, 255}, OPJ_CLRSPC_SYCC),
                    half = makeJPX({255, 0, 0, 51}, OPJ_CLRSPC_SRGB);
  EXPECT_EQ(colourOfImage("/Filter/JPXDecode", red), "FF0000");
  EXPECT_EQ(colourOfImage("/Filter/JPXDecode/ColorSpace/DeviceRGB", differences), "FE0000");
  EXPECT_EQ(colourOfImage("/Filter/JPXDecode/ColorSpace/DeviceGray", red), "FF0000") << "the data know better";
  EXPECT_EQ(colourOfImage("/Filter/JPXDecode", half), "FF0000");
  // An opacity of 51 of 255 is a fifth: over white, green and blue become 255 * 4 / 5 = 204, or
  // CC. Without SMaskInData, as above, the fourth component is ignored.
  EXPECT_EQ(colourOfImage("/Filter/JPXDecode/SMaskInData 1", half), "FFCCCC");
  DKSamples cut;
  EXPECT_EQ(dkJPXDecode(std::string_view(red).substr(0, red.size() - 8), 0, false, cut), 0) << "its end is missing";
}

TEST(Images, JPEGInksComeBackAsTheyWere) {
  const std::vector<JSAMPLE> inks = {200, 30, 90, 60}, colours = {200, 30, 90};
  // `transform` is -1 only where the marker tells how the colours are stored. The third case shows
  // that the marker outweighs a transform of 0, the fifth that a transform of 1 counts when there
  // is no marker.
  const struct {
    J_COLOR_SPACE stored;
    bool marker;
    int transform;
  } cases[] = {{JCS_CMYK, true, -1}, {JCS_YCCK, true, -1}, {JCS_YCCK, true, 0},  {JCS_CMYK, false, 0},
               {JCS_YCCK, false, 1}, {JCS_RGB, true, -1},  {JCS_YCbCr, true, -1}};
  for (const auto& each : cases) {
    const std::vector<JSAMPLE>& ink = each.stored == JCS_RGB || each.stored == JCS_YCbCr ? colours : inks;
    DKSamples samples;
    ASSERT_EQ(dkJPEGDecode(makeJPEG(ink, each.stored, each.marker), 1, each.transform, samples), 0);
    ASSERT_EQ(samples.components, static_cast<int>(ink.size()));
    // The pixels are equal, so the first one stands for the picture.
    for (std::size_t c = 0; c < ink.size(); ++c)

      EXPECT_NEAR(static_cast<unsigned char>(samples.data[c]), ink[c], 2) << each.stored << each.marker;
  }
}

TEST(Images, OnesThatArePressedFlatShowNothing) {
  // The second side of the matrix is zero, so the image has no height and lies at 50.5. The rows
  // around it are checked for a thin line that might be left.
  PdfBuilder pdf = PdfBuilder::Page("200 0 0 0 0 50.5 cm /I Do", "/XObject<</I 5 0 R>>");
  pdf.AddStream("/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "0");
  const DrawnPage page(pdf);
  for (const int y : {48, 49, 50, 51}) EXPECT_EQ(page.At(100, y), "FFFFFF") << y;
}

// What the dictionary says about a picture is small; what its data ask for would take gigabytes.
// Half of their rows are there.
TEST(Images, DataThatEndEarlyLeaveThePaperWhite) {
  // Each row holds 16 pixels: 48 bytes for three colours, 64 for four inks, 2 for single bits. Its
  // values paint something darker than paper, also under the reversed Decode and as a mask.
  // Filling the missing rows with zeros would therefore show in several of the cases.
  for (const auto& [keys, row] : {std::pair("/BitsPerComponent 8/ColorSpace/DeviceRGB", std::string(48, 'a')),
                                  {"/BitsPerComponent 8/ColorSpace/DeviceCMYK", std::string(64, 'a')},
                                  {"/BitsPerComponent 1/ColorSpace/DeviceGray", std::string(2, '\0')},
                                  {"/BitsPerComponent 1/ColorSpace/DeviceGray/Decode[1 0]", std::string(2, '\xFF')},
                                  {"/ImageMask true", std::string(2, '\0')}}) {
    std::string data;
    for (int i = 0; i < 8; ++i) data += row;
    PdfBuilder pdf = PdfBuilder::Page("200 0 0 100 0 0 cm /I Do", "/XObject<</I 5 0 R>>");
    pdf.AddStream("/Type/XObject/Subtype/Image/Width 16/Height 16" + std::string(keys), data);
    const DrawnPage page(pdf);
    // Image data start with the top row while y counts from the bottom, so 75 lies in the half
    // that has data and 25 in the one that has none.
    EXPECT_NE(page.At(100, 75), "FFFFFF") << keys;
    EXPECT_EQ(page.At(100, 25), "FFFFFF") << keys;
  }
}

TEST(Images, DataLargerThanTheDictionarySaysTakeNoMoreMemory) {
  const std::vector<JSAMPLE> ink = {200, 30, 90, 60};
  std::string jpeg = makeJPEG(ink, JCS_CMYK, true), jpx = makeJPX({255, 0, 0}, OPJ_CLRSPC_SRGB);
  // After the frame marker come two bytes of length and one of precision, so height and width
  // start at `frame` + 5. Both become 0x3E80, which is 16000.
  const std::size_t frame = jpeg.find("\xFF\xC0");
  // Leaves the bare codestream, without the boxes around it. The offsets below count from its
  // start, so this has to come first; they set the sides of picture and tile to 0x2EE0, which is
  // 12000.
  jpx.erase(0, jpx.find("\xFF\x4F\xFF\x51"));
  jpeg.replace(frame + 5, 4, "\x3E\x80\x3E\x80", 4);
  for (const std::size_t at : {8, 12, 24, 28}) jpx.replace(at, 4, std::string("\x00\x00\x2E\xE0", 4));
  const std::string jbig2(
      "\0\0\0\0\x30\0\x01\0\0\0\x13\0\x01\x5F\x90\0\x01\x5F\x90\0\0\0\0\0\0\0\0\0\0\0"
      "\0\0\0\x01\x31\0\x01\0\0\0\0",
      41);
  // Copied after the sides were changed, so this one is as large. FF C2 declares a progressive
  // frame, for which libjpeg keeps the coefficients of the whole picture.
  std::string scans = jpeg;
  scans[frame + 1] = '\xC2';
  const struct {
    const char* filter;
    const std::string& data;
  } cases[] = {{"DCTDecode", jpeg}, {"DCTDecode", scans}, {"JPXDecode", jpx}, {"JBIG2Decode", jbig2}};
  for (const auto& each : cases) {
    // The peak of memory use never falls within a process, so each file gets its own; otherwise a
    // large case would hide the next ones.
    const pid_t child = fork();
    if (child == 0) {
      PdfBuilder pdf = PdfBuilder::Page("0 1 0 rg 0 0 200 100 re f 200 0 0 100 0 0 cm /I Do", "/XObject<</I 5 0 R>>");
      pdf.AddStream(std::string("/Type/XObject/Subtype/Image/Width 100/Height 100/ColorSpace/DeviceGray"
                                "/BitsPerComponent 1/Filter/") +
                        each.filter,
                    each.data);
      // Measured after the file is built, so that only opening and drawing count.
      rusage before, after;
      getrusage(RUSAGE_SELF, &before);
      const DrawnPage page(pdf);
      getrusage(RUSAGE_SELF, &after);
      // 16000 by 16000 pixels of four inks would take 1,024,000 of these.
      constexpr long kMost = 100'000;  // kilobytes
      // _exit leaves without running the test framework's end in the child; 0 means that the page
      // was drawn within the limit.
      _exit(!page.ok() || after.ru_maxrss - before.ru_maxrss > kMost);
    }
    // Starts as a failure, so that a waitpid that fails is noticed too.
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0) << each.filter;
  }
}

TEST(Images, APictureWithoutMemoryIsLeftOut) {
  const pid_t child = fork();
  if (child == 0) {
    PdfBuilder pdf = PdfBuilder::Page("0 1 0 rg 0 0 200 100 re f 200 0 0 100 0 0 cm /I Do", "/XObject<</I 5 0 R>>");
    pdf.AddStream("/Type/XObject/Subtype/Image/Width 16000/Height 16000/ColorSpace/DeviceGray/Filter/JBIG2Decode",
                  emptyJBIG2(16000));
    // The first number in statm is the size of the address space in pages. The limit is that size
    // plus 100 MiB, while one byte for each of the 16000 by 16000 pixels would need 256,000,000.
    // It is set in a child because it holds for the rest of the process.
    std::ifstream statm("/proc/self/statm");
    rlim_t pages = 0;
    statm >> pages;
    const rlim_t most = pages * static_cast<rlim_t>(getpagesize()) + (100 << 20);
    const rlimit limit{most, most};
    setrlimit(RLIMIT_AS, &limit);
    // The green below shows only if the image was not painted; a white picture would cover it.
    _exit(DrawnPage(pdf).At(100, 50) != "00FF00");
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

TEST(Images, WhoClosesADocumentWaitsForNoPicture) {
  // Regions as large as the page, whose pixels take many seconds.
  const std::string side("\0\0\x3E\x80", 4), pixels(1 << 20, '\x2A');
  const std::string region = side + side + std::string(10, '\0') + "\3\xFF\xFD\xFF\2\xFE\xFE\xFE" + pixels;
  std::string head("\0\0\0\1\x26\0\1", 7);
  // The length of the region goes in as four bytes, highest first, and has to match what follows.
  for (int shift = 24; shift >= 0; shift -= 8) head += static_cast<char>(region.size() >> shift);
  std::string regions;
  for (int i = 0; i < 6; ++i) regions += head + region;
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.AddStream("/Type/XObject/Subtype/Image/Width 16000/Height 16000/ColorSpace/DeviceGray/Filter/JBIG2Decode",
                emptyJBIG2(16000).substr(0, 30) + regions);
  // Counts processor time of the whole process, other threads included. The block below closes the
  // document before the time is taken, so work that goes on until closing is counted.
  const std::clock_t start = std::clock();
  {
    const std::unique_ptr<DKDoc> doc = opened(pdf);
    const DKImage image = dkImageOfStream(dkDocGetObj(doc.get(), dkRefMake(5, 0)).asStream());
    VNKProgress progress;
    int asked = 0;
    // Says yes from the fourth question on, so loading has already begun when it is cancelled.
    progress.SetCallbacks({{}, {}, [&] { return ++asked > 3; }});
    EXPECT_EQ(dkImageLoad(doc.get(), &image, 100, 100, DKPixelUse::Colours, &progress), nullptr);
    EXPECT_TRUE(progress.cancelled());
  }
  EXPECT_LT(std::clock() - start, 4 * CLOCKS_PER_SEC);
}

TEST(Images, FiltersAfterAnImageFilterAreRefused) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.AddStream("/Filter[/ASCIIHexDecode/DCTDecode]", "00>");
  pdf.AddStream("/Filter[/DCTDecode/ASCIIHexDecode]", "00>");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  DKStreamData data;
  // Decoding stops in front of the image filter and names it: the single byte left here is no
  // JPEG, yet the result is 0.
  EXPECT_EQ(dkStreamDecode(dkDocGetObj(doc.get(), dkRefMake(5, 0)).asStream(), data), 0);
  EXPECT_EQ(data.imageFilter, DKN.DCTDecode);
  // `data = {}` empties the result before it is passed, so nothing of the first stream remains in
  // it.
  EXPECT_EQ(dkStreamDecode(dkDocGetObj(doc.get(), dkRefMake(6, 0)).asStream(), data = {}), VNK_UNEXPECTED_FORMAT);
}

// Whoever reads a large stream can be stopped before its end.
TEST(Images, ReadingLargeStreamsCanBeStopped) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.AddStream("", std::string(3 << 20, 'x'));
  const auto doc = opened(pdf);
  const DKStream* stream = dkDocGetObj(doc.get(), dkRefMake(5, 0)).asStream();
  VNKProgress progress;
  DKStreamData data;
  EXPECT_EQ(dkStreamDecode(stream, data, &progress), 0);
  EXPECT_EQ(data.bytes.size(), std::size_t{3} << 20);
  progress.Cancel();
  EXPECT_EQ(dkStreamDecode(stream, data = {}, &progress), VNK_CANCEL);
  // Some bytes may have been read before the stop, but not the whole stream.
  EXPECT_LT(data.bytes.size(), std::size_t{3} << 20);
}

TEST(Images, TellTheirResolutionAndTakeNames) {
  // The image's width runs along (0, 144) and its height along (-72, 0): two inches and one, which
  // gives 300 / 2 = 150 and 200 / 1 = 200 dots per inch.
  PdfBuilder pdf =
      PdfBuilder::Page("q 0 144 -72 0 72 0 cm /Im Do Q q 72 0 0 72 80 0 cm BI /W 36 /H 18 /BPC 1 /IM true ID \xFF EI Q",
                       "/XObject<</Im 5 0 R>>");
  pdf.AddStream(
      "/Type/XObject/Subtype/Image/Width 300/Height 200/BitsPerComponent 8/ColorSpace/DeviceCMYK"
      "/OPI<</1.3<</Type/OPI/Version 1.3/F<</Type/Filespec/F(large.tif)>>>>>>",
      "x");
  // Becomes object 6, the palette that the image is given further down.
  pdf.Add("[/Indexed/DeviceRGB 1<000000FFFFFF>]");
  const std::unique_ptr<DKDoc> doc = opened(pdf);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  // Without the flag only the image from the resources is listed; with it, the inline one comes
  // second.
  ASSERT_EQ(dkPageGetImageArray(page, false).size(), 1U);
  const std::vector<DKImage*> images = dkPageGetImageArray(page, true);
  ASSERT_EQ(images.size(), 2U);
  DKImageInfo info;
  ASSERT_TRUE(dkImageGetInfo(doc.get(), images[0], info));
  EXPECT_NEAR(info.dpiX, 150, 1e-9) << "300 pixels along two inches, though it is turned";
  EXPECT_NEAR(info.dpiY, 200, 1e-9);
  EXPECT_EQ(info.space, dkColourDevice(DKColourSpace::Family::CMYK));
  EXPECT_EQ(info.channels, 4);
  EXPECT_EQ(info.memory, 300 * 200 * 4);
  EXPECT_EQ(info.original, "large.tif");
  dkDictPut(images[0]->stream->dict, dkNameCreate("OPI"),
            dkDocReadValue(doc.get(), "<</1.3<</ID(disk:pages/large.eps.lay)>>>>"));
  ASSERT_TRUE(dkImageGetInfo(doc.get(), images[0], info));
  EXPECT_EQ(info.original, "large.eps") << "without its folder and what another program has added";
  DKDict* image = images[0]->stream->dict;
  dkDictPut(image, DKN.BitsPerComponent, DKObj(4));
  images[0]->space = dkColourLoadSpace(doc.get(), dkDocGetObj(doc.get(), dkRefMake(6, 0)), nullptr);
  ASSERT_TRUE(dkImageGetInfo(doc.get(), images[0], info));
  EXPECT_EQ(info.palette, 2);
  EXPECT_EQ(info.channels, 3) << "of what stands in the palette";
  // Two pixels share a byte at 4 bits, so this counts the indices and not the colours that they
  // stand for.
  EXPECT_EQ(info.memory, 300 / 2 * 200);
  images[0]->space = dkColourDevice(DKColourSpace::Family::CMYK);
  ASSERT_TRUE(dkImageGetInfo(doc.get(), images[1], info));
  EXPECT_EQ(info.bits, 1);

  EXPECT_EQ(dkImageDefaultName(page, images[1]), u"image1-2");
  EXPECT_EQ(dkImageSetName(page, images[0], u"Gr\u00FC\u00DFe"), 0);
  EXPECT_TRUE(dkPageImageNameUsed(page, u"Gr\u00FC\u00DFe"));
  // An inline image has no entry in the resources, and naming it has to fail.
  EXPECT_NE(dkImageSetName(page, images[1], u"inline"), 0);
  EXPECT_EQ(dkImageGetFit(images[0]).alignV, 'M');
  EXPECT_EQ(dkImageSetFit(page, images[0], {2, 'T', 'L'}), 0);
  EXPECT_EQ(dkImageGetFit(images[0]).scale, 2);
  EXPECT_TRUE(dkDocIsModified(doc.get()));
}

// Short keys are for inline images, but some files have them in others.
// A small image with a large mask was first drawn small, as on a thumbnail.
TEST(Images, MasksAreReadAnewForLargerPictures) {
  PdfBuilder pdf = PdfBuilder::Page("q 200 0 0 100 0 0 cm /Im Do Q", "/XObject<</Im 5 0 R>>");
  pdf.AddStream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/SMask 6 0 R",
                std::string(1, 0));
  std::string stripes;
  // Stripes ten pixels wide; 200 is a multiple of 20, so each row starts alike and the stripes are
  // upright.
  for (int i = 0; i < 200 * 100; ++i) stripes += static_cast<char>(i / 10 % 2 ? 255 : 0);
  pdf.AddStream("/Subtype/Image/Width 200/Height 100/BitsPerComponent 8/ColorSpace/DeviceGray", stripes);
  const auto doc = opened(pdf);
  // Drawing at a tenth comes first, on the same document. If a mask reduced for that size were
  // used again, the next drawing would differ from that of a freshly opened file.
  EXPECT_TRUE(DrawnPage(doc.get(), 0.1).ok());
  EXPECT_LE(DrawnPage(doc.get(), 1).Difference(DrawnPage(pdf, 1)), 0);
}

TEST(Images, WithShortKeysStayTheFilesOwn) {
  PdfBuilder pdf = PdfBuilder::Page("/Im Do /Im Do", "/XObject<</Im 5 0 R>>");
  pdf.AddStream("/Subtype/Image/W 1/H 1/BPC 8/CS/G", "x");
  const std::unique_ptr<DKDoc> doc = opened(pdf);
  const std::vector<DKImage*> images = dkPageGetImageArray(dkDocGetPage(doc.get(), 0), false);
  ASSERT_EQ(images.size(), 2U);
  // Compares addresses: both uses have to refer to the document's own stream, not to a copy with
  // the keys written out.
  for (const DKImage* image : images) EXPECT_EQ(image->stream, dkDocGetObj(doc.get(), dkRefMake(5, 0)).asStream());
}
