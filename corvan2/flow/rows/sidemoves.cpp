/*
 * Sets a text between new side edges, and shifts texts, drawings and annotations beside it on the
 * page. What moves is marked for redrawing at its old place and its new one. Shifts of page
 * objects add up in one map, which keeps texts from being moved twice and which is handed to the
 * other stories at the end. Reshaped paths and annotations don't enter that map.
 */
#include "corvan2/flow/rows/sidemoves.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "corvan2/flow/frames/textshadows.h"
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkplaces.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

int vnkStoryFitTo(DKTLStory& story, VNKSide side, const Rect& frame) {
  for (std::uint32_t i = 0; i < story.paras.size(); ++i) {
    DKTLParaProps& props = story.paras[i].props;
    // Justified paragraphs keep their alignment and all their indents.
    if (props.align == DKTLAlign::Justify) continue;
    // Lines at the left tell where the next ones begin.
    for (DKTLLine& line : story.lines)
      if (side == VNKSide::Left && props.align != DKTLAlign::Left && dkTLParaOf(story, line.first) == i)
        line.x = story.galleys.front().box.left + (line.flags & DKTL_LINE_FIRST ? props.first : props.start);
    props.align = side == VNKSide::Left    ? DKTLAlign::Left
                  : side == VNKSide::Right ? DKTLAlign::Right
                                           : DKTLAlign::Centre;
    if (side != VNKSide::Left) props.start = props.first = 0;
    props.end = 0;  // the frame has no white at its right
  }
  // Put back after the resize, even when that fails.
  const std::optional<DKTLHeldLine> held = std::exchange(story.held, {});  // its lines may well end elsewhere
  const Rect before = story.galleys.front().box;
  // Takes the old box, so it comes before the resize. A centred text goes by the mean of both
  // shifts: edges moving by 0 and 20 give 10.
  dkTLMoveOriginals(story, 0, vnkSideOf(side, frame.left - before.left, frame.right - before.right));
  const int error = dkTLGalleyResize(story, 0, frame);
  story.held = held;
  if (error || story.lines.size() > 1) return error;
  DKTLLine& line = story.lines.front();
  const double indent = side == VNKSide::Left ? story.paras.front().props.first : 0;
  line.x = frame.left + indent;
  if (side != VNKSide::Left) line.x += vnkSideOf(side, 0, frame.width() - line.width);
  line.flags |= DKTL_LINE_MOVED;
  return 0;
}

void VNKSideMoves::damage(const Rect& area, bool annots) {
  Rect around = area;
  rectGrow(around, 2, 2);
  dkTLAddDamage(story_, page_, around, annots);
}

void VNKSideMoves::findParts() {
  shadows_ = vnkPageFindShadows(page_);
  const DKGroup* root = dkPageGetContent(page_)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (vnkTextIsBlank(each)) blanks_.push_back(static_cast<DKText*>(each));
}

// Blanks belong to no line, so they are found by their origin lying close to one.
void VNKSideMoves::MoveText(const DKTLStory& other, double by, double up) {
  if (by == 0 && up == 0) return;
  if (!shadows_) findParts();
  const auto moveOnce = [&](DKVisual* visual) {
    // A blank may lie near two lines, and a shadow may come up again with its text.
    if (!moved_.contains(visual)) Move(visual, by, up);
  };
  for (const DKTLLine& line : other.lines) {
    const Rect room{line.y + kVNKNear, line.x - kVNKNear, line.y - kVNKNear, line.x + line.width + kVNKNear};
    for (DKText* blank : blanks_)
      if (rectHasPoint(room, {blank->matrix.e, blank->matrix.f})) moveOnce(blank);
    for (DKText* text : line.texts) {  // lines may share one
      moveOnce(text);
      if (const auto shadow = shadows_->find(text); shadow != shadows_->end()) moveOnce(shadow->second);
    }
  }
}

void VNKSideMoves::Move(DKVisual* visual, double by, double up) {
  if (by == 0 && up == 0) return;
  damage(visual->bbox);
  // What failed isn't entered in the map, so the other stories aren't told of a shift that never
  // happened.
  if (dkVisualTransform(page_, visual, dkMatrixTranslation(by, up))) return vnkErrorClear();
  damage(visual->bbox);
  Point& moved = moved_[visual];
  // Adds up: moves by 5 and then by 3 are told as 8.
  moved = {moved.x + by, moved.y + up};
}

void VNKSideMoves::Reshape(DKVisual* visual, const std::function<double(double x)>& moveOf) {
  auto* path = static_cast<DKPathObject*>(visual);
  const DKPath& old = path->path;
  // The new points come from the page's pool; the old ones are only read. The visual has to be a
  // path, as the cast doesn't check it.
  Point* points = dkPageGetContent(page_)->pool.NewArray<Point>(old.pointCount);
  std::transform(old.points, old.points + old.pointCount, points, [&moveOf](const Point& p) {
    return Point{p.x + moveOf(p.x), p.y};
  });
  damage(path->bbox);
  dkPathReshape(page_, path, points);
  damage(path->bbox);
}

void VNKSideMoves::MoveAnnots(const Rect& area, const std::function<double(Point)>& moveOf, double up) {
  for (int i = 0; i < dkPageGetAnnotCount(page_); ++i) {
    DKDict* annot = dkPageGetAnnot(page_, i);
    Rect rect;
    if (!annot || !dkAnnotGetRect(annot, rect) || !rectInsideTol(rect, area, 1)) continue;
    // Asked once, for the centre, so an annotation moves as a whole and keeps its width.
    const double by = moveOf(rectCentre(rect));
    if (by == 0 && up == 0) continue;
    damage(rect, true);
    dkAnnotMove(annot, dkMatrixTranslation(by, up));
    if (dkAnnotGetRect(annot, rect)) damage(rect, true);
  }
}

void VNKSideMoves::Tell() {
  if (!moved_.empty()) vnkStoriesFollow(story_, moved_, {});
}
