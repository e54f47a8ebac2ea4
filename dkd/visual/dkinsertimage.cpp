#include "dkd/visual/dkinsertimage.h"

#include <algorithm>

#include "dkd/document/dkimagepage.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkgstate.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkerror.h"

namespace {

// From the unit square to page space, upright as the page is shown.
bool placeImage(const DKPage* page, const Rect& area, const DKImageXObject& file, bool fill, DKMatrix& matrix) {
  DKMatrix back;
  if (area.width() <= 0 || area.height() <= 0 || !calcInverseMatrix(back, dkPageGetMatrix(page))) return false;
  double scale = std::min(area.width() / file.width, area.height() / file.height);
  if (!fill) scale = std::min(scale, 1.0);
  const double width = file.width * scale, height = file.height * scale;
  const Point middle = rectCentre(area);
  matrix = dkMatrixConcat({width, 0, 0, height, middle.x - width / 2, middle.y - height / 2}, back);
  return true;
}

}  // namespace

int dkInsertImageApply(DKPage* page, const DKInsertImage& request, DKImage*& image) {
  DKVisual* target = request.target;
  const Rect area = target ? dkRectTransform(target->bbox, dkPageGetMatrix(page)) : request.area;
  DKImageXObject file;
  if (const int error = dkImageBuildXObject(page->doc, request.path, file)) return error;
  DKPageContent* content = dkPageGetContent(page);
  image = content->pool.New<DKImage>();
  image->kind = DKVisualKind::Image;
  if (!placeImage(page, area, file, target, image->matrix))
    return vnkErrorSet(VNK_OUT_OF_RANGE, "There is no room for the image");
  image->stream = file.stream;
  image->ref = file.ref;
  if (target) {
    image->gstate = target->gstate;  // with its clip and its opacity
  } else {
    auto* state = content->pool.New<DKGState>();
    state->fill = state->stroke = dkInitialColour();
    image->gstate = state;
  }
  dkVisUpdateBounds(image);
  DKGroup* group = target ? target->parent : content->root;
  if (const int error = dkVisInsertAfter(page, group, target ? target : group->last, image)) return error;
  return target ? dkPageRemoveVisObject(page, target) : 0;
}
