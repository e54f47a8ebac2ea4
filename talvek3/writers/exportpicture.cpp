/*
 * Turns pictures of a document into the bytes of image files. An item's picture is first sought as
 * a stored image with its own pixels; failing that, its part of the page is rendered into a
 * temporary file and read back. Objects that a picture must leave out are marked as hidden on the
 * page itself, and a guard object shows them again, so it has to outlive the rendering. Whole
 * pages go straight into one TIFF output, one after the other.
 */
#include "talvek3/writers/exportpicture.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "corvan2/doc/content/contentbackdrops.h"
#include "corvan2/doc/content/readfields.h"
#include "corvan2/doc/pictures.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/page/basics/unreadable.h"
#include "dkd/content/dkimage.h"
#include "dkd/content/dkimageinfo.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/layout/dkdecor.h"
#include "dkd/layout/dktlstory.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisual.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkimageout.h"
#include "global/vnkprogress.h"
#include "rip/ripfile.h"
#include "talvek3/writers/exportconfig.h"

namespace {

struct FileKind {
  VNKImageFormat format;
  const char *type, *suffix;
};
constexpr FileKind kPNG{VNKImageFormat::PNG, "image/png", "png"}, kJPEG{VNKImageFormat::JPEG, "image/jpeg", "jpg"},
    kTIFF{VNKImageFormat::TIFF, "image/tiff", "tif"}, kBMP{VNKImageFormat::BMP, "image/bmp", "bmp"};

constexpr int kProgressive = 1;  // as preferences number JPEG files that show themselves in steps

// As preferences number them.
const FileKind& kindOf(int imageFormat) {
  constexpr int kLastJPEG = 1, kLastTIFF = 3, kBitmaps = 4;
  // Tested first, since -1 would otherwise pass as a JPEG number. Of the rest, 0 and 1 give JPEG,
  // 2 and 3 TIFF, 4 BMP and greater ones PNG.
  if (imageFormat == kExportAsStored) return kPNG;
  return imageFormat <= kLastJPEG ? kJPEG : imageFormat <= kLastTIFF ? kTIFF : imageFormat == kBitmaps ? kBMP : kPNG;
}

std::string captionOf(const DItem& item) {
  std::string text;
  const auto* info = std::get_if<PictureInfo>(&item.what);
  for (std::size_t i = 0; info && i < info->captions.size(); ++i) {
    const auto* para = std::get_if<ParaInfo>(&info->captions[i].what);
    for (std::size_t run = 0; para && run < para->runs.size(); ++run) text += istrtoUTF8(para->runs[run].text);
    text += '\n';
  }
  return text;
}

// What files by themselves tell of their page. Those within other files are the same for each page that shows them.
std::string commentOf(const DKPage* page, const ExportSettings& settings) {
  if (settings.imageFormat == kExportAsStored) return {};
  const std::string title = istrtoUTF8(dkDocGetInfo(page->doc, "Title"));
  std::string text = "Taken from page " + std::to_string(dkDocFindPage(page->doc, page->ref) + 1);
  return title.empty() ? text : text + " of " + title;
}
VNKImageSource sourceOf(const DKPage* page, const ExportSettings& settings) {
  if (settings.imageFormat == kExportAsStored) return {};
  const std::string& path = page->doc->path;
  return {vnkPathGetName(path), dkDocFindPage(page->doc, page->ref) + 1};
}
std::string authorOf(const DKPage* page, const ExportSettings& settings) {
  return settings.imageFormat == kExportAsStored ? "" : istrtoUTF8(dkDocGetInfo(page->doc, "Author"));
}

// Renders to a temporary file, as the output writes to a path, then reads that file into
// `picture`. The size comes from the pixel area, so scales and area have to be in `params` before.
int draw(const RipParams& params, double dotsPerInch, const FileKind& kind, const ExportSettings& settings,
         ExportPicture& picture, const std::string& caption = {}) {
  RipImageFile file;
  file.dotsPerInch = dotsPerInch;
  file.format = kind.format;
  file.description = caption + commentOf(params.page, settings);
  file.author = authorOf(params.page, settings);
  file.source = sourceOf(params.page, settings);
  picture.type = kind.type;
  picture.suffix = kind.suffix;
  picture.width = std::abs(params.area.right - params.area.left);
  picture.height = std::abs(params.area.bottom - params.area.top);
  if (const int error = vnkTmpName(file.path, picture.suffix)) return error;
  std::unique_ptr<VNKImageOutput> output;
  int error = VNKImageOutput::Create(kind.format, file.path, output);
  if (!error) {
    output->jpegQuality = std::clamp(settings.jpegQuality, 5, 100);
    output->jpegProgressive = settings.imageFormat == kProgressive;
    error = ripRenderImage(params, file, *output);
  }
  if (!error) error = output->End();
  output.reset();
  if (!error) error = vnkReadFile(file.path, picture.bytes);
  // Also reached after an error in rendering or reading, so that the temporary file doesn't stay
  // behind.
  vnkUnlink(file.path);
  return error;
}

// JPEG files hold no bitmaps, and only TIFF files hold inks.
RipDevice deviceOf(const ExportSettings& settings, const FileKind& kind) {
  constexpr RipDevice kDevices[] = {RipDevice::Bitmap, RipDevice::Dithered, RipDevice::Grey, RipDevice::RGB,
                                    RipDevice::CMYK};
  constexpr int kFirstGrey = 3, kRGB = 4, kInks = 5;
  // Depths run from 1 to 5. A PNG with depth 5 falls to 4 and is RGB, a JPEG with depth 1 rises to
  // 3 and is grey.
  int depth = std::clamp(settings.renderDepth, 1, kInks);
  if (kind.format == VNKImageFormat::JPEG) depth = std::max(depth, kFirstGrey);
  if (kind.format != VNKImageFormat::TIFF) depth = std::min(depth, kRGB);
  return kDevices[depth - 1];
}

// Pixels a point, along and down. `usual`: what it has where nobody wants another size.
std::pair<double, double> scaleOf(const Rect& box, std::pair<double, double> usual, const ExportSettings& settings) {
  constexpr double kPoints = 72, kPercent = 100;
  enum { Size = 1, Most, Percent, Resolution };
  // At least one point each way, so that an empty box doesn't lead to a division by zero.
  const double x = settings.scaleX, y = settings.scaleY, width = std::max(box.width(), 1.0),
               height = std::max(box.height(), 1.0);
  // Comes before the test for sizes, as it needs none: number 3 means 300 dots an inch, thus 4.17
  // pixels a point. Numbers out of range take the nearest end of the list.
  if (settings.scaleMode == Resolution) {
    const auto last = static_cast<int>(std::size(kExportResolutions)) - 1;
    const double dots = kExportResolutions[std::clamp(settings.renderResolution, 0, last)];
    return {dots / kPoints, dots / kPoints};
  }
  if (x <= 0 && y <= 0) return usual;
  // One measure alone serves both directions and so keeps the proportions: 50 for x and none for y
  // halves both.
  if (settings.scaleMode == Percent)
    return {usual.first * (x > 0 ? x : y) / kPercent, usual.second * (y > 0 ? y : x) / kPercent};
  // A box 144 points wide that shall have 288 pixels gets 2 pixels a point, and the same downwards
  // when no height is given.
  if (settings.scaleMode == Size) return {(x > 0 ? x / width : y / height), (y > 0 ? y / height : x / width)};
  if (settings.scaleMode != Most) return usual;
  // The 1.0 keeps the picture from growing. At 2 pixels a point, 400 points make 800 pixels; a
  // limit of 400 gives the factor 0.5 and a scale of 1.
  const double smaller =
      std::min({1.0, x > 0 ? x / (usual.first * width) : HUGE_VAL, y > 0 ? y / (usual.second * height) : HUGE_VAL});
  return {usual.first * smaller, usual.second * smaller};
}

constexpr std::pair<double, double> kDrawn{200.0 / 72, 200.0 / 72}, kDrawnSmall{600.0 / 72, 600.0 / 72};

// The picture's object number is a place in the page's list of images. Null for an item without
// picture, a negative number or one past the end; callers then fall back to drawing.
const DKImage* imageOf(DKPage* page, const DItem& item) {
  const auto* info = std::get_if<PictureInfo>(&item.what);
  if (!info || info->object < 0) return nullptr;
  const std::vector<DKImage*> images = dkPageGetImageArray(page, true);
  return static_cast<std::size_t>(info->object) < images.size() ? images[static_cast<std::size_t>(info->object)]
                                                                : nullptr;
}

// Its own pixels, as they lie on the shown page.
std::pair<double, double> usualScale(DKPage* page, const DItem& item) {
  const DKImage* image = imageOf(page, item);
  DKImageInfo info;
  int columns = 0, rows = 0;
  constexpr double kLetters = 36;  // points; signs as small as letters have to be as sharp as these
  if (!image || !dkImageGetInfo(page->doc, image, info) || !dkImageGetMaskedSize(image->stream, columns, rows))
    return std::max(item.box.width(), item.box.height()) < kLetters ? kDrawnSmall : kDrawn;
  constexpr double kPoints = 72;
  // A mask can have more pixels than its image: 2000 masked columns over 1000 stored ones turn 150
  // dots an inch into 300.
  info.dpiX *= static_cast<double>(columns) / info.columns;
  info.dpiY *= static_cast<double>(rows) / info.rows;
  const DKMatrix shown = dkMatrixConcat(image->matrix, dkPageGetMatrix(page));
  // After a quarter turn the image's width lies along the height of the page, so its two
  // resolutions change places.
  const bool swapped = std::fabs(shown.b) > std::fabs(shown.a);
  return {(swapped ? info.dpiY : info.dpiX) / kPoints, (swapped ? info.dpiX : info.dpiY) / kPoints};
}

}  // namespace

// An image by itself comes with its own pixels, where nobody wants others. False when it has to be drawn.
static bool loadImage(DKDoc* doc, const DItem& item, const ExportSettings& settings, ExportPicture& picture) {
  constexpr int kRGB = 4;
  DKPage* page = dkDocGetPage(doc, item.page);
  constexpr int kResolution = 4;  // the other modes want a size
  const bool scaled =
      settings.scaleMode == kResolution || (settings.scaleMode != 0 && (settings.scaleX > 0 || settings.scaleY > 0));
  if (!page || scaled || settings.renderDepth != kRGB) return false;
  const DKImage* image = imageOf(page, item);
  if (!image) return false;
  const VNKErrorGuard guard;
  VNKPictureFile file;
  if (settings.imageFormat != kExportAsStored) file.wanted = kindOf(settings.imageFormat).format;
  file.quality = std::clamp(settings.jpegQuality, 5, 100);
  file.progressive = settings.imageFormat == kProgressive;
  if (settings.imageFormat != kExportAsStored) file.comment = captionOf(item) + commentOf(page, settings);
  file.copyright = authorOf(page, settings);
  file.source = sourceOf(page, settings);
  if (!vnkImageIsWhole(page, image) || vnkImageGetFile(page, image, file)) return false;
  // Where the stored form is kept, the format is known only now, so type and suffix follow from
  // the file that came out.
  for (const FileKind& kind : {kPNG, kJPEG, kTIFF, kBMP}) {
    if (kind.format != file.format) continue;
    picture.type = kind.type;
    picture.suffix = kind.suffix;
  }
  picture.bytes = std::move(file.bytes);
  picture.width = file.width;
  picture.height = file.height;
  return true;
}

namespace {

// What its page doesn't show while it lives.
class HiddenObjects {
 public:
  HiddenObjects() = default;
  HiddenObjects(const HiddenObjects&) = delete;
  HiddenObjects& operator=(const HiddenObjects&) = delete;
  ~HiddenObjects() {
    for (DKVisual* each : hidden_) each->hidden = false;
  }
  void Add(DKVisual* visual) {
    // What was hidden before isn't noted, so the destructor leaves it hidden.
    if (!visual || visual->hidden) return;
    visual->hidden = true;
    hidden_.push_back(visual);
  }

 private:
  std::vector<DKVisual*> hidden_;
};

// Page coordinates rise upwards and pixels count down from the top edge, hence the height less y.
// Edges are rounded outwards so that nothing is cut off: 10.3 to 20.1 at scale 2 gives 20 to 41.
// Page and scales have to be set already.
void setArea(RipParams& params, const Rect& box) {
  const double height = dkPageGetShownHeight(params.page);
  params.area.left = static_cast<int>(std::floor(box.left * params.scaleX));
  params.area.right = static_cast<int>(std::ceil(box.right * params.scaleX));
  params.area.top = static_cast<int>(std::floor((height - box.top) * params.scaleY));
  params.area.bottom = static_cast<int>(std::ceil((height - box.bottom) * params.scaleY));
}

// `parts` holds places in the page's list of drawn objects and has to be sorted for the binary
// search. An empty list hides nothing.
void hideOthers(DKPage* page, const std::vector<int>& parts, HiddenObjects& hidden) {
  if (parts.empty()) return;
  const std::vector<DKVisual*> drawn = vnkPageListDrawn(page);
  for (std::size_t i = 0; i < drawn.size(); ++i)
    if (!std::ranges::binary_search(parts, static_cast<int>(i))) hidden.Add(drawn[i]);
}

}  // namespace

int exportLoadPicture(DKDoc* doc, const DItem& item, const ExportSettings& settings, VNKProgress& progress,
                      ExportPicture& picture) {
  if (loadImage(doc, item, settings, picture)) return 0;
  RipParams params;
  params.page = dkDocGetPage(doc, item.page);
  if (!params.page) return vnkErrorOr(VNK_NO_SUCH_OBJECT);
  const FileKind& kind = kindOf(settings.imageFormat);
  const auto [x, y] = scaleOf(item.box, usualScale(params.page, item), settings);
  params.scaleX = x;
  params.scaleY = y;
  params.device = deviceOf(settings, kind);
  params.progress = &progress;
  // Declared out here so that it lives until the drawing at the end is done.
  HiddenObjects hidden;
  if (const auto* info = std::get_if<PictureInfo>(&item.what)) {
    params.texts = info->withText;
    if (info->pale) params.strength = kVNKPale;
    params.annotations = info->parts.empty();
    hideOthers(params.page, info->parts, hidden);
  }
  setArea(params, item.box);
  if (settings.scaleMode != 0) {  // as many pixels as were asked for, wherever it stands between those of its page
    const auto pixels = [](double length) { return std::max(static_cast<int>(std::lround(length)), 1); };
    // Rounding outwards makes the count depend on the place: 10 points from 10.3 on at scale 1
    // would cover 11 pixels, from 10 to 21, where 10 are due. At least one pixel remains.
    params.area.right = params.area.left + pixels(item.box.width() * x);
    params.area.bottom = params.area.top + pixels(item.box.height() * y);
  }
  constexpr double kPoints = 72;
  return draw(params, x * kPoints, kind, settings, picture,
              settings.imageFormat == kExportAsStored ? std::string() : captionOf(item));
}

namespace {

// What is written apart.
void hideTexts(DKPage* page, ExportOver over, HiddenObjects& hidden) {
  const std::set<const DKFont*> unreadable = vnkPageFindUnreadableFonts(page, true);
  const DKMatrix shown = dkPageGetMatrix(page);
  const auto stays = [&](const DKMatrix& matrix) {
    const DKMatrix turn = dkMatrixConcat(matrix, shown);
    return over == ExportOver::Upright && exportIsSlanted(radToDeg(std::atan2(turn.b, turn.a)));
  };
  std::vector<DKTLStory*> stories;
  if (over != ExportOver::Words && vnkPageBeginEdit(page, stories) == 0)
    for (DKTLStory* story : stories) {
      if (stays(story->galleys.front().turn)) continue;
      dkTLFindRules(*story);
      for (const DKTLMark& mark : story->marks) hidden.Add(mark.path);
    }
  const DKSpokenTexts spoken = dkPageGetSpoken(page);
  const auto isIcon = [&spoken](const DKText* text) {
    const std::vector<istr> signs = vnkTextGetLetters(text, spoken);
    // Letters of which each is a blank or a private sign make an icon. Text without any letters
    // isn't one.
    return !signs.empty() && std::ranges::all_of(signs, [](const istr& sign) {
      return sign.size() == 1 && (sign[0] == u' ' || vnkIsPrivateSign(sign[0]));
    });
  };
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Text) continue;
    const auto* text = static_cast<const DKText*>(each);
    if (!unreadable.contains(text->font) && !stays(text->matrix) && !isIcon(text)) hidden.Add(each);
  }
}

}  // namespace

bool exportIsSlanted(double turn) {
  constexpr double kQuarter = 90, kUpright = 3;
  // The distance to the nearest quarter turn: 92 degrees give 2 and count as straight, 80 give -10
  // and count as slanted.
  return std::fabs(std::remainder(turn, kQuarter)) > kUpright;
}

int exportDrawGround(DKDoc* doc, int page, ExportOver over, VNKProgress& progress, ExportPicture& picture) {
  constexpr double kDotsPerInch = 150;
  RipParams params;
  params.page = dkDocGetPage(doc, page);
  if (!params.page) return vnkErrorOr(VNK_NO_SUCH_OBJECT);
  params.scaleX = params.scaleY = kDotsPerInch / 72;
  params.progress = &progress;
  HiddenObjects hidden;
  // Goes before the search further down, which then counts only what stays visible.
  hideTexts(params.page, over, hidden);
  const std::set<const DKDict*> fields = vnkPageFindFieldTexts(params.page);
  // Only a pointer is kept, so `fields` has to last until the drawing ends.
  params.annotView.wordless = &fields;
  bool any = dkPageGetAnnotCount(params.page) > 0, photo = false;
  const DKGroup* root = dkPageGetContent(params.page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    photo = photo || each->kind == DKVisualKind::Image;
    any = any || (!each->hidden && each->kind != DKVisualKind::Group && each->kind != DKVisualKind::Mark);
  }
  // Photos are usually smaller as JPEG, while drawings keep their sharp edges as PNG. With nothing
  // to show, `picture` stays as the caller gave it.
  return any ? draw(params, kDotsPerInch, photo ? kJPEG : kPNG, {}, picture) : 0;
}

Rect exportGetPageArea(DKPage* page, const ExportSettings& settings) {
  const Rect whole{dkPageGetShownHeight(page), 0, 0, dkPageGetShownWidth(page)};
  if (!exportHasFeature(settings.configFile, "Auto Crop Render")) return whole;
  Rect drawn;
  // A page with nothing visible has no common area and is shown whole.
  return rectIntersect(drawn, whole, dkRectTransform(dkPageVisibleBounds(page), dkPageGetMatrix(page))) ? drawn : whole;
}

int exportDrawPages(DKDoc* doc, const std::vector<int>& pages, const ExportSettings& settings, const std::string& path,
                    VNKProgress& progress) {
  // Without a dot the search gives the greatest number, which the minimum turns into the full
  // length: `out` and `out.jpg` both become `out.tif`.
  const std::string stem = path.substr(0, std::min(path.find_last_of('.'), path.size()));
  std::unique_ptr<VNKImageOutput> output;
  if (const int error = VNKImageOutput::Create(VNKImageFormat::TIFF, stem + ".tif", output)) return error;
  for (const int index : pages) {
    RipParams params;
    params.page = dkDocGetPage(doc, index);
    if (!params.page) return vnkErrorOr(VNK_NO_SUCH_OBJECT);
    const Rect area = exportGetPageArea(params.page, settings);
    const auto [x, y] = scaleOf(area, kDrawn, settings);
    params.scaleX = x;
    params.scaleY = y;
    setArea(params, area);
    params.device = deviceOf(settings, kTIFF);
    params.progress = &progress;
    params.progressSpan = progress.total() / static_cast<double>(pages.size());
    constexpr double kPoints = 72;
    // Adds a page to the one output that the loop shares. An error returns at once, before End()
    // is called.
    if (const int error = ripRenderImage(params, {{}, kTIFF.format, x * kPoints, {}, {}}, *output)) return error;
  }
  return output->End();
}
