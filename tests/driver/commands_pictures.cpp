// Commands that draw pages and show what their streams hold.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "dkd/content/dkimage.h"
#include "dkd/document/dklayoutinfo.h"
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
int boxes(DKDoc* doc, const Options&, const Words& words) {
  return forEachPage(doc, words, 1, [](DKPage* page, int i) {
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
    return 0;
  });
}

int render(DKDoc* doc, const Options&, const Words& words) {
  constexpr std::pair<std::string_view, RipDevice> kDevices[] = {
      {"bitmap", RipDevice::Bitmap}, {"dithered", RipDevice::Dithered}, {"grey", RipDevice::Grey},
      {"rgb", RipDevice::RGB},       {"cmyk", RipDevice::CMYK},         {"rgba", RipDevice::RGBA},
      {"paper", RipDevice::RGB},     {"correct", RipDevice::RGB},       {"screen", RipDevice::RGB}};
  const double dpi = std::atof(words[2].c_str());
  RipParams params;
  params.page = findPage(doc, words[1]);
  if (!params.page) return VNK_OUT_OF_RANGE;
  if (!(dpi > 0)) return vnkErrorSet(VNK_OUT_OF_RANGE, "No such resolution");
  params.scaleX = params.scaleY = dpi / 72;
  std::unique_ptr<DKPageContent> preview;
  if (words.size() == 6) preview = dkPageShowFontFamily(params.page, words[5]);
  params.content = preview.get();
  dkDocSetOCRCorrectionMode(doc, words.size() > 4 && words[4] == "correct");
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
  params.annotView.print = device == "paper";
  if (device == "screen") params.screen = RipScreen::Grey;
  return ripRenderImage(params, {words[3], format, dpi, {}, {}});
}

int time(DKDoc* doc, const Options& options, const Words& words) {
  const int error = forEachPage(doc, words, 1, [&](DKPage* page, int) {
    RipParams params;
    params.page = page;
    params.scaleX = params.scaleY = std::atof(words[3].c_str()) / 72;
    std::unique_ptr<RipSurface> surface;
    return ripRender(params, surface);
  });
  if (error) return error;
  std::printf("%.3f\n", std::chrono::duration<double>(std::chrono::steady_clock::now() - options.start).count());
  return 0;
}

// A number for each page that changes with any pixel of it: two states of the program are compared in seconds.
int hashes(DKDoc* doc, const Options&, const Words& words) {
  return forEachPage(doc, words, 1, [](DKPage* page, int i) {
    RipParams params;
    params.page = page;
    std::unique_ptr<RipSurface> surface;
    if (const int error = ripRender(params, surface)) return error;
    const RipBox& box = surface->box();
    std::size_t hash = 0;
    for (int y = box.top; y < box.bottom; ++y) {
      const std::string_view row(reinterpret_cast<const char*>(surface->at(box.left, y)),
                                 static_cast<std::size_t>(box.width()) * static_cast<std::size_t>(surface->pixel()));
      hash = hash * 31 + std::hash<std::string_view>()(row);
    }
    std::printf("%d %zx\n", i + 1, hash);
    return 0;
  });
}

template <class Visit>
void forEachStream(DKDoc* doc, const Visit& visit) {
  for (std::uint32_t number = 1; number < doc->xref.entries.size(); ++number) {
    const DKObj value = dkDocGetObj(doc, dkRefMake(number, doc->xref.entries[number].generation));
    if (const DKStream* stream = value.asStream()) visit(number, stream);
  }
}

// Each image of the file as NUMBER.ppm in sRGB, or as NUMBER.pgm for a stencil, 255 where it paints.
int images(DKDoc* doc, const Options&, const Words& words) {
  int failed = 0;
  forEachStream(doc, [&](std::uint32_t number, const DKStream* stream) {
    int width, height;
    if (!dkDictGet(stream->dict, DKN.Subtype).isName(DKN.Image) || !dkImageGetSize(stream, width, height)) return;
    DKImage image;
    image.stream = const_cast<DKStream*>(stream);
    const auto pixels = dkImageLoad(doc, &image, width, height);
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
int streams(DKDoc* doc, const Options&, const Words&) {
  forEachStream(doc, [&](std::uint32_t number, const DKStream* stream) {
    DKStreamData data;
    if (dkStreamDecode(stream, data) != 0)
      std::printf("%u %s\n", number, vnkErrorMessage().c_str());
    else if (data.damaged)
      std::printf("%u damaged, %zu bytes\n", number, data.bytes.size());
    int width, height;
    if (!dkDictGet(stream->dict, DKN.Subtype).isName(DKN.Image) || !dkImageGetSize(stream, width, height)) return;
    DKImage image;
    image.stream = const_cast<DKStream*>(stream);
    if (!dkImageLoad(doc, &image, width, height)) std::printf("%u image cannot be read\n", number);
  });
  return 0;
}

const DriverCommand kBoxes("boxes FILE [FIRST [LAST]]", 1, 3, boxes);
const DriverCommand kRender(
    "render FILE PAGE DPI OUT.png|.tif|.jpg|.bmp|.raw [DEVICE [FONT TO SHOW]]\n"
    "         where DEVICE is bitmap, dithered, grey, rgb, cmyk, rgba, paper for what is printed, screen for the "
    "window,\n"
    "         or correct for recognised text while it is corrected",
    4, 6, render);
const DriverCommand kTime("time FILE FIRST LAST DPI", 4, 4, time);
const DriverCommand kHashes("hashes FILE [FIRST [LAST]]", 1, 3, hashes);
const DriverCommand kImages("images FILE FOLDER", 2, 2, images);
const DriverCommand kStreams("streams FILE", 1, 1, streams);

}  // namespace
