// Commands that draw pages and show what their streams hold.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "dkd/content/dkimage.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkfontpreview.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "rip/rip.h"
#include "rip/ripfile.h"
#include "tests/driver/commands.h"

namespace {

// Each character of the pages with its box, from the upper left corner of the page: left, top, right, bottom.
int boxes(const Options& options, const Words& words) {
  if (words.size() != 1 && words.size() != 3) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  const int pages = dkDocGetPageCount(doc.get());
  const int first = words.size() == 3 ? std::max(std::atoi(words[1].c_str()), 1) : 1;
  const int last = words.size() == 3 ? std::min(std::atoi(words[2].c_str()), pages) : pages;
  for (int i = first - 1; i < last; ++i) {
    DKPage* page = dkDocGetPage(doc.get(), i);
    const Rect& media = page->mediaBox;
    std::printf("page %d\n", i + 1);
    const DKGroup* root = dkPageGetContent(page)->root;
    for (const DKVisual* visual = root->first; visual; visual = dkVisGetNextInTree(visual, root)) {
      if (visual->kind != DKVisualKind::Text) continue;
      const auto* text = static_cast<const DKText*>(visual);
      dkTextForEachChar(text, [&](const DKPlacedChar& c) {
        const Rect cell = rectFromQuad(dkTextCell(text, c));
        std::printf("%.3f %.3f %.3f %.3f %s\n", cell.left - media.left, media.top - cell.top, cell.right - media.left,
                    media.top - cell.bottom, istrtoUTF8(text->font->Unicode(c.code, c.length)).c_str());
      });
    }
    dkPageRelease(doc.get(), i);
  }
  return 0;
}

int render(const Options& options, const Words& words) {
  constexpr std::pair<std::string_view, RipDevice> kDevices[] = {
      {"bitmap", RipDevice::Bitmap}, {"dithered", RipDevice::Dithered}, {"grey", RipDevice::Grey},
      {"rgb", RipDevice::RGB},       {"cmyk", RipDevice::CMYK},         {"rgba", RipDevice::RGBA}};
  if (words.size() < 4 || words.size() > 6) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  const double dpi = std::atof(words[2].c_str());
  RipParams params;
  params.page = dkDocGetPage(doc.get(), std::atoi(words[1].c_str()) - 1);
  if (!params.page || !(dpi > 0)) return vnkErrorSet(VNK_OUT_OF_RANGE, "No such page or resolution");
  params.scaleX = params.scaleY = dpi / 72;
  std::unique_ptr<DKPageContent> preview;
  if (words.size() == 6) preview = dkPageShowFontFamily(params.page, words[5]);
  params.content = preview.get();
  const VNKImageFormat format = words[3].ends_with(".tif")   ? VNKImageFormat::TIFF
                                : words[3].ends_with(".jpg") ? VNKImageFormat::JPEG
                                : words[3].ends_with(".bmp") ? VNKImageFormat::BMP
                                : words[3].ends_with(".raw") ? VNKImageFormat::Raw
                                                             : VNKImageFormat::PNG;
  const std::string device = words.size() > 4 ? words[4] : "rgb";
  const auto* chosen =
      std::find_if(std::begin(kDevices), std::end(kDevices), [&](const auto& each) { return each.first == device; });
  if (chosen == std::end(kDevices)) return usage();
  params.device = chosen->second;
  return ripRenderImage(params, {words[3], format, dpi, {}, {}});
}

int time(const Options& options, const Words& words) {
  if (words.size() != 4) return usage();
  const auto start = std::chrono::steady_clock::now();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  for (int page = std::atoi(words[1].c_str()); page <= std::atoi(words[2].c_str()); ++page) {
    RipParams params;
    params.page = dkDocGetPage(doc.get(), page - 1);
    if (!params.page) return vnkErrorSet(VNK_OUT_OF_RANGE, "No such page");
    params.scaleX = params.scaleY = std::atof(words[3].c_str()) / 72;
    std::unique_ptr<RipSurface> surface;
    if (const int error = ripRender(params, surface)) return error;
    dkPageRelease(doc.get(), page - 1);
  }
  std::printf("%.3f\n", std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  return 0;
}

template <class Visit>
void forEachStream(DKDoc* doc, const Visit& visit) {
  for (std::uint32_t number = 1; number < doc->xref.entries.size(); ++number) {
    const DKObj value = dkDocGetObj(doc, dkRefMake(number, doc->xref.entries[number].generation));
    if (const DKStream* stream = value.asStream()) visit(number, stream);
  }
}

// Each image of the file as NUMBER.ppm in sRGB, or as NUMBER.pgm for a stencil, 255 where it paints.
int images(const Options& options, const Words& words) {
  if (words.size() != 2) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  int failed = 0;
  forEachStream(doc.get(), [&](std::uint32_t number, const DKStream* stream) {
    int width, height;
    if (!dkDictGet(stream->dict, DKN.Subtype).isName(DKN.Image) || !dkImageGetSize(stream, width, height)) return;
    DKImage image;
    image.stream = const_cast<DKStream*>(stream);
    const auto pixels = dkImageLoad(doc.get(), &image, width, height);
    if (!pixels) {
      std::printf("%u cannot be read\n", number);
      return;
    }
    const bool stencil = pixels->rgb.empty();
    const std::vector<std::uint8_t>& data = stencil ? pixels->alpha : pixels->rgb;
    std::string out =
        (stencil ? "P5 " : "P6 ") + std::to_string(pixels->width) + " " + std::to_string(pixels->height) + " 255\n";
    out.append(data.begin(), data.end());
    if (const int error =
            vnkWriteFile(vnkPathJoin(words[1], std::to_string(number) + (stencil ? ".pgm" : ".ppm")), out))
      failed = error;
  });
  return failed;
}

// Decodes every stream, images down to their pixels, and tells which were damaged.
int streams(const Options& options, const Words& words) {
  if (words.size() != 1) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  forEachStream(doc.get(), [&](std::uint32_t number, const DKStream* stream) {
    DKStreamData data;
    if (dkStreamDecode(stream, data) != 0)
      std::printf("%u %s\n", number, vnkErrorMessage().c_str());
    else if (data.damaged)
      std::printf("%u damaged, %zu bytes\n", number, data.bytes.size());
    int width, height;
    if (!dkDictGet(stream->dict, DKN.Subtype).isName(DKN.Image) || !dkImageGetSize(stream, width, height)) return;
    DKImage image;
    image.stream = const_cast<DKStream*>(stream);
    if (!dkImageLoad(doc.get(), &image, width, height)) std::printf("%u image cannot be read\n", number);
  });
  return 0;
}

const DriverCommand kBoxes("boxes FILE [FIRST LAST]", boxes);
const DriverCommand kRender(
    "render FILE PAGE DPI OUT.png|.tif|.jpg|.bmp|.raw [DEVICE [FONT TO SHOW]]\n"
    "         where DEVICE is bitmap, dithered, grey, rgb, cmyk or rgba",
    render);
const DriverCommand kTime("time FILE FIRST LAST DPI", time);
const DriverCommand kImages("images FILE FOLDER", images);
const DriverCommand kStreams("streams FILE", streams);

}  // namespace
