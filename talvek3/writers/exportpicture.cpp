#include "talvek3/writers/exportpicture.h"

#include <algorithm>
#include <cmath>

#include "corvan2/doc/pictures.h"
#include "dkd/content/dkimageinfo.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisual.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "rip/ripfile.h"

namespace {

int draw(const RipParams& params, double dotsPerInch, bool photo, ExportPicture& picture) {
  RipImageFile file;
  file.dotsPerInch = dotsPerInch;
  if (photo) {
    file.format = VNKImageFormat::JPEG;
    picture.type = "image/jpeg";
    picture.suffix = "jpg";
  }
  if (const int error = vnkTmpName(file.path, picture.suffix)) return error;
  int error = ripRenderImage(params, file);
  if (!error) error = vnkReadFile(file.path, picture.bytes);
  vnkUnlink(file.path);
  return error;
}

}  // namespace

// An image by itself comes with its own pixels. False when it has to be drawn.
static bool loadImage(DKDoc* doc, const DItem& item, ExportPicture& picture) {
  const auto* info = std::get_if<PictureInfo>(&item.what);
  DKPage* page = info && info->object >= 0 ? dkDocGetPage(doc, item.page) : nullptr;
  if (!page) return false;
  const std::vector<DKImage*> images = dkPageGetImageArray(page, true);
  if (static_cast<std::size_t>(info->object) >= images.size()) return false;
  const DKImage* image = images[static_cast<std::size_t>(info->object)];
  const VNKErrorGuard guard;
  VNKPictureFile file;
  if (!vnkImageIsWhole(page, image) || vnkImageGetFile(page, image, file)) return false;
  if (file.format == VNKImageFormat::JPEG) {
    picture.type = "image/jpeg";
    picture.suffix = "jpg";
  }
  picture.bytes = std::move(file.bytes);
  return true;
}

int exportLoadPicture(DKDoc* doc, const DItem& item, VNKProgress& progress, ExportPicture& picture) {
  if (loadImage(doc, item, picture)) return 0;
  constexpr double kDotsPerInch = 200, kScale = kDotsPerInch / 72;
  RipParams params;
  params.page = dkDocGetPage(doc, item.page);
  if (!params.page) return vnkErrorOr(VNK_NO_SUCH_OBJECT);
  params.scaleX = params.scaleY = kScale;
  params.progress = &progress;
  const double height = dkPageGetShownHeight(params.page);
  params.area.left = static_cast<int>(std::floor(item.box.left * kScale));
  params.area.right = static_cast<int>(std::ceil(item.box.right * kScale));
  params.area.top = static_cast<int>(std::floor((height - item.box.top) * kScale));
  params.area.bottom = static_cast<int>(std::ceil((height - item.box.bottom) * kScale));
  return draw(params, kDotsPerInch, false, picture);
}

int exportDrawGround(DKDoc* doc, int page, VNKProgress& progress, ExportPicture& picture) {
  constexpr double kDotsPerInch = 150;
  RipParams params;
  params.page = dkDocGetPage(doc, page);
  if (!params.page) return vnkErrorOr(VNK_NO_SUCH_OBJECT);
  params.scaleX = params.scaleY = kDotsPerInch / 72;
  params.texts = false;
  params.progress = &progress;
  bool any = dkPageGetAnnotCount(params.page) > 0, photo = false;
  const DKGroup* root = dkPageGetContent(params.page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    photo = photo || each->kind == DKVisualKind::Image;
    any = any || (each->kind != DKVisualKind::Text && each->kind != DKVisualKind::Group);
  }
  return any ? draw(params, kDotsPerInch, photo, picture) : 0;
}
