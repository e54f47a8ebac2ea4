#include "talvek3/writers/exportpicture.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <vector>

#include "corvan2/flow/beginedit.h"
#include "corvan2/page/unreadable.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/layout/dktlstory.h"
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

int exportLoadPicture(DKDoc* doc, const DItem& item, VNKProgress& progress, ExportPicture& picture) {
  constexpr double kDotsPerInch = 200, kScale = kDotsPerInch / 72;
  RipParams params;
  params.page = dkDocGetPage(doc, item.page);
  if (!params.page) return vnkErrorOr(VNK_NO_SUCH_OBJECT);
  params.scaleX = params.scaleY = kScale;
  params.progress = &progress;
  if (const auto* info = std::get_if<PictureInfo>(&item.what)) params.texts = info->withText;
  const double height = dkPageGetShownHeight(params.page);
  params.area.left = static_cast<int>(std::floor(item.box.left * kScale));
  params.area.right = static_cast<int>(std::ceil(item.box.right * kScale));
  params.area.top = static_cast<int>(std::floor((height - item.box.top) * kScale));
  params.area.bottom = static_cast<int>(std::ceil((height - item.box.bottom) * kScale));
  return draw(params, kDotsPerInch, false, picture);
}

namespace {

// While it lives, a page doesn't show what is written apart.
class HiddenTexts {
 public:
  HiddenTexts(DKPage* page, bool lines) {
    const std::set<const DKFont*> unreadable = vnkPageFindUnreadableFonts(page);
    std::vector<DKTLStory*> stories;
    if (!lines && vnkPageBeginEdit(page, stories) == 0)
      for (const DKTLStory* story : stories)
        for (const DKTLMark& mark : story->marks) hide(mark.path);
    const DKGroup* root = dkPageGetContent(page)->root;
    for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
      if (each->kind == DKVisualKind::Text && !unreadable.contains(static_cast<const DKText*>(each)->font)) hide(each);
  }
  HiddenTexts(const HiddenTexts&) = delete;
  HiddenTexts& operator=(const HiddenTexts&) = delete;
  ~HiddenTexts() {
    for (DKVisual* each : hidden_) each->hidden = false;
  }

 private:
  void hide(DKVisual* visual) {
    if (!visual || visual->hidden) return;
    visual->hidden = true;
    hidden_.push_back(visual);
  }
  std::vector<DKVisual*> hidden_;
};

}  // namespace

int exportDrawGround(DKDoc* doc, int page, bool lines, VNKProgress& progress, ExportPicture& picture) {
  constexpr double kDotsPerInch = 150;
  RipParams params;
  params.page = dkDocGetPage(doc, page);
  if (!params.page) return vnkErrorOr(VNK_NO_SUCH_OBJECT);
  params.scaleX = params.scaleY = kDotsPerInch / 72;
  params.progress = &progress;
  const HiddenTexts hidden(params.page, lines);
  bool any = dkPageGetAnnotCount(params.page) > 0, photo = false;
  const DKGroup* root = dkPageGetContent(params.page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    photo = photo || each->kind == DKVisualKind::Image;
    any = any || (!each->hidden && each->kind != DKVisualKind::Group && each->kind != DKVisualKind::Mark);
  }
  return any ? draw(params, kDotsPerInch, photo, picture) : 0;
}
