#include "talvek3/writers/exportpicture.h"

#include <algorithm>
#include <cmath>

#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "rip/ripfile.h"

int exportLoadPicture(DKDoc* doc, const DItem& item, VNKProgress& progress, ExportPicture& picture) {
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
  RipImageFile file;
  file.dotsPerInch = kDotsPerInch;
  if (const int error = vnkTmpName(file.path, "png")) return error;
  int error = ripRenderImage(params, file);
  if (!error) error = vnkReadFile(file.path, picture.bytes);
  vnkUnlink(file.path);
  return error;
}
