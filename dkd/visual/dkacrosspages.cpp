/*
 * Takes objects of one page to others, or clears the places where they lie. Begin notes the
 * objects' rectangles and, unless things are only to be deleted, keeps the objects as a document
 * in memory; Apply then runs once for each target page. Begin adds to the areas without emptying
 * them, so each round needs a fresh DKAcrossPages.
 */
#include "dkd/visual/dkacrosspages.h"

#include <algorithm>

#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagepaste.h"
#include "dkd/visual/dkpagequery.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisflags.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"

namespace {

constexpr double kSlack = 1;  // point

bool liesIn(const DKVisual* visual, const Rect& area) {
  const Rect box = rectFromQuad(dkVisGetSeenQuad(visual));
  if (!rectOverlap(box, area)) return false;
  if (rectInsideTol(box, area, kSlack)) return true;
  // A text counts by its height alone: with an area from 100 to 112, one from 99.5 to 112.5 goes
  // however wide it is, but one that starts at 98 stays.
  return visual->kind == DKVisualKind::Text && box.top <= area.top + kSlack && box.bottom >= area.bottom - kSlack;
}

}  // namespace

int dkPageDeleteObjectsInRects(DKPage* page, const std::vector<Rect>& areas) {
  for (DKVisual* each : dkPageGetPickable(page)) {
    if (std::none_of(areas.begin(), areas.end(), [&](const Rect& area) { return liesIn(each, area); })) continue;
    if (const int error = dkPageRemoveVisObject(page, each)) return error;
  }
  return 0;
}

DKAcrossPages::DKAcrossPages() = default;
DKAcrossPages::~DKAcrossPages() = default;

int DKAcrossPages::Begin(DKPage* source, const std::vector<DKVisual*>& objects, What what) {
  what_ = what;
  source_ = source->ref;
  for (const DKVisual* each : objects) areas_.push_back(rectFromQuad(dkVisGetSeenQuad(each)));
  rectListSimplify(areas_);
  if (what == Delete) return 0;
  // Opened from memory: nothing of it is left on the disk, whatever happens.
  std::string path, bytes;
  if (const int error = vnkTmpName(path, "pdf")) return error;
  int error = dkPageExportObjects(source, objects, path);
  if (!error) error = vnkReadFile(path, bytes);
  // Comes before the error is passed on, so that the file goes after a failed export too.
  vnkUnlink(path);
  return error ? error : dkDocOpenSource(VNKSource::FromMemory(std::move(bytes)), source->doc->password, copied_);
}

int DKAcrossPages::Apply(DKPage* page) {
  if (page->ref == source_ && what_ != Delete) return 0;
  if (const int error = dkPageCheckEditable(page)) return error;
  const DKPage* source = dkDocGetPage(page->doc, dkDocFindPage(page->doc, source_));
  // Areas and objects are in the source page's coordinates; if that page is gone, they are used as
  // they are.
  const DKMatrix turn = source ? dkPageGetMatrixTo(source, page) : DKMatrix();
  if (what_ != Copy) {
    std::vector<Rect> areas;
    for (const Rect& each : areas_) areas.push_back(dkRectTransform(each, turn));
    // Has to come before pasting: the new objects lie in these same areas and would be taken away
    // again.
    if (const int error = dkPageDeleteObjectsInRects(page, areas)) return error;
  }
  std::vector<DKVisual*> pasted;
  return what_ == Delete ? 0 : dkPagePasteObjects(page, dkDocGetPage(copied_.get(), 0), turn, pasted);
}

bool DKAcrossPages::IsAlike(const DKPage* page, const DKPage* other) {
  return rectEqual(page->cropBox, other->cropBox) && page->rotation == other->rotation;
}
