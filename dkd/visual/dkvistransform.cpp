/*
 * Applies a matrix to page objects and keeps visible what could be seen of them.
 * dkVisListTransform checks its input, calls dkVisListLeaveClips, and then for each object notes
 * the forms that show it whole, moves patterns and masks, runs Transform through the object and
 * has those forms widened or the object moved out of them. The order counts, since these forms can
 * only be told while the object has its old box. The functions at the end make smaller edits: they
 * give a path or clip another array of points, and a clip that fits a single path follows it.
 */
#include "dkd/visual/dkvistransform.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <utility>

#include "dkd/document/dkpage.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkattached.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkpatterns.h"
#include "dkd/visual/dkstatecopies.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"
#include "global/quaddrag.h"
#include "global/vnkerror.h"

namespace {

// What a transform does to pens: flat ones turn with their objects, but none becomes wider.
DKMatrix penTurn(const DKMatrix& matrix, double lineScale) {
  double sx, sy;
  dkMatrixGetScale(matrix, sx, sy);
  // Both axes equally long and at right angles: the matrix without its size serves as the turn,
  // which keeps a mirroring. {0, 2, -2, 0} gives {0, 1, -1, 0}, so a line of width 1 turns and
  // stays 1 wide. For uneven scaling or a slant only the angle is taken.
  const bool similar =
      std::fabs(sx - sy) <= 0.001 * sx && std::fabs(matrix.a * matrix.c + matrix.b * matrix.d) <= 0.001 * sx * sy;
  const double angle = dkMatrixGetAngle(matrix);
  DKMatrix turn{std::cos(angle), std::sin(angle), -std::sin(angle), std::cos(angle), 0, 0};
  if (similar) turn = {matrix.a / sx, matrix.b / sx, matrix.c / sx, matrix.d / sx, 0, 0};
  return dkMatrixConcat(turn, {lineScale, 0, 0, lineScale, 0, 0});
}

// Carries one matrix through an object and everything below it. The matrix stays the same at all
// depths, as all points are in page space; only the pens handed down change on entering a form.
class Transform {
 public:
  Transform(DKPage* page, const DKMatrix& matrix) : pool_(dkPageGetContent(page)->pool), matrix_(matrix) {}

  void Apply(DKVisual* visual, const DKMatrix& pens) {
    // The new axes come from the old frame, so they are worked out before the shape changes and
    // stored after it. Moving and even enlarging leave directions alone and skip both.
    const bool turns = !keepsDirections_ && dkVisHasAxes(visual);
    const DKMatrix axes = turns ? turnedAxes(visual) : DKMatrix();
    switch (visual->kind) {
      case DKVisualKind::Path: {
        auto* object = static_cast<DKPathObject*>(visual);
        object->path = dkPathTransform(pool_, object->path, matrix_);
        object->pen = dkMatrixConcat(object->pen, pens);
        break;
      }
      case DKVisualKind::Text: {
        auto* text = static_cast<DKText*>(visual);
        text->matrix = dkMatrixConcat(text->matrix, matrix_);
        text->pen = dkMatrixConcat(text->pen, pens);
        break;
      }
      case DKVisualKind::Image:
        apply(static_cast<DKImage*>(visual)->matrix);
        break;
      case DKVisualKind::Shading:
        apply(static_cast<DKShadingObject*>(visual)->matrix);
        break;
      case DKVisualKind::Group:
        group(static_cast<DKGroup*>(visual), pens);
        break;
      default:
        break;
    }
    if (turns) setAxes(visual, axes);
    // Comes last: the box is made from the new shape, and that of a group from its objects, which
    // the recursion has finished by now.
    dkVisUpdateBounds(visual);
  }

 private:
  void apply(DKMatrix& matrix) { matrix = dkMatrixConcat(matrix, matrix_); }

  void group(DKGroup* group, const DKMatrix& pens) {
    const bool form = group->type == DKGroup::Type::Form;
    if (form) apply(group->matrix);
    if (group->type == DKGroup::Type::Select) noteTurn(group);
    // In a form the pens take the whole linear part, line scale left out, so lines there grow with
    // the form: at twice the size they are twice as wide.
    const DKMatrix inner = form ? DKMatrix{matrix_.a, matrix_.b, matrix_.c, matrix_.d, 0, 0} : pens;
    for (DKVisual* each = group->clipTexts; each; each = each->next) Apply(each, inner);
    for (DKVisual* each = group->first; each; each = each->next) Apply(each, inner);
    // Only now, as the frame of a shading is that of its clip.
    if (group->path.opCount) group->path = dkPathTransform(pool_, group->path, matrix_);
  }

  DKMatrix turnedAxes(const DKVisual* visual) const {
    const DKMatrix axes =
        dkMatrixConcat(quadGetAxes(dkVisGetQuad(visual)), {matrix_.a, matrix_.b, matrix_.c, matrix_.d, 0, 0});
    double along, up;
    dkMatrixGetScale(axes, along, up);
    // Mirroring left to right turns upright axes into {-1, 0, 0, 1}; `along` is negated as well,
    // and the division below gives {1, 0, 0, 1} again. Upside down, `up` does the same for the
    // other axis.
    if (axes.a * axes.d < axes.b * axes.c) (axes.a < 0 ? along : up) *= -1;  // mirrored frames are frames as well
    return {axes.a / along, axes.b / along, axes.c / up, axes.d / up, 0, 0};
  }
  static bool isUpright(const DKMatrix& axes) {
    const auto areNull = [](double a, double b) { return std::fabs(a) + std::fabs(b) < kGeometryTolerance; };
    // Quarter turns count as upright too: then a and d are null instead of b and c.
    return areNull(axes.b, axes.c) || areNull(axes.a, axes.d);
  }
  // The frame goes along with what is in it. Where that leaves it upright, the object mostly tells so by itself.
  void setAxes(DKVisual* visual, const DKMatrix& axes) {
    // Cleared first, so that the frame asked for below is the one the object has without stored
    // axes.
    visual->axes = nullptr;
    if (!isUpright(axes) || !isUpright(quadGetAxes(dkVisGetQuad(visual)))) visual->axes = pool_.New<DKMatrix>(axes);
  }

  void noteTurn(DKGroup* group) {
    const DKMatrix linear{matrix_.a, matrix_.b, matrix_.c, matrix_.d, 0, 0};
    // Adds to what was noted before, so several turns in a row count as one until
    // dkGroupTakeTransform takes them.
    group->turned = pool_.New<DKMatrix>(group->turned ? dkMatrixConcat(*group->turned, linear) : linear);
  }

  VNKChain& pool_;
  const DKMatrix matrix_;
  const bool keepsDirections_ = matrix_.b == 0 && matrix_.c == 0 && matrix_.a == matrix_.d && matrix_.a > 0;
};

// A mask that moved has to be set again, which the writer sees by another dictionary.
void moveMasks(DKPage* page, DKVisual* visual, const DKMatrix& matrix) {
  // From the old dictionary to its new one: states that shared a dictionary share the new one too,
  // instead of getting one each.
  std::unordered_map<const DKDict*, const DKDict*> moved;
  DKStateCopies states(page, [&](DKGState& state) {
    if (!state.softMask) return false;
    state.softMaskMatrix = dkMatrixConcat(state.softMaskMatrix, matrix);
    const DKDict*& ext = moved[state.ext];
    if (!ext) {
      dkGStatePutExt(page, state, DKN.SMask, *dkDictFind(state.ext, DKN.SMask));
      ext = state.ext;
    }
    state.ext = ext;
    return true;
  });
  states.Apply(visual, DKStateCopies::All);
}

// Makes the box of a form larger for an object in it, unless others would be seen then that it hides.
bool widenForm(DKPage* page, DKGroup* form, const DKVisual* visual) {
  constexpr double kHidden = 3;  // points; ends of lines may be cut
  auto* clip = static_cast<DKGroup*>(form->first);
  // Only a rectangle can be widened by taking the union of boxes. Up to the end of the loop below
  // nothing is changed, so false leaves the form as it was.
  if (!dkPathIsRectangle(clip->path)) return false;
  const Rect box = rectUnion(dkPathGetBounds(clip->path), visual->bbox);
  const auto isOfVisual = [visual](const DKVisual* each) {
    while (each && each != visual) each = each->parent;
    return each != nullptr;
  };
  // An object stands in the way when it reaches into the wider box and sticks out of the present
  // one by more than kHidden. One that sticks out by 2 points doesn't, nor does the moved object
  // or anything in it.
  for (const DKVisual* each = clip->first; each; each = dkVisGetNextInTree(each, clip))
    if (each->kind != DKVisualKind::Group && rectOverlap(each->bbox, box) &&
        !rectInsideTol(each->bbox, clip->bbox, kHidden) && !isOfVisual(each))
      return false;
  const auto widen = [&](DKGroup* around) {
    const Rect wide = rectUnion(dkPathGetBounds(around->path), box);
    around->path = dkPathFromRect(dkPageGetContent(page)->pool, wide);
    dkVisUpdateBounds(around);
    dkVisSetChanged(page, around);
  };
  widen(clip);
  dkVisUpdateBounds(form);  // else the larger part isn't drawn
  dkVisSetChanged(page, form);
  const DKVisual* whole = dkVisWithOwnClip(form);  // programs put another clip around that
  for (const DKVisual* each = form; each != whole; each = each->parent)
    if (each->parent->type == DKGroup::Type::Clip && dkPathIsRectangle(each->parent->path)) widen(each->parent);
  return true;
}

}  // namespace

// Has to be asked before the object changes, as it compares the present boxes; dkVisKeepInForms
// takes the result afterwards, in this order.
std::vector<DKGroup*> dkVisGetFormsAround(const DKVisual* visual) {
  std::vector<DKGroup*> forms;
  for (DKGroup* each = visual->parent; each; each = each->parent)
    if (dkVisIsFormBox(each) && !dkVisIsCutBy(visual, each)) forms.push_back(each->parent);
  return forms;
}

int dkVisKeepInForms(DKPage* page, DKVisual* visual, const std::vector<DKGroup*>& forms) {
  // From the outside to the inside. Once a form can't be widened the inner ones needn't be,
  // because the object leaves them together with it.
  for (auto form = forms.rbegin(); form != forms.rend(); ++form)
    if (dkVisIsCutBy(visual, static_cast<const DKGroup*>((*form)->first)) && !widenForm(page, *form, visual)) break;
  // The outermost form that still cuts the object is the one to leave; moving out of an inner one
  // would leave it cut.
  const auto cutting = std::find_if(forms.rbegin(), forms.rend(), [visual](const DKGroup* form) {
    return dkVisIsCutBy(visual, static_cast<const DKGroup*>(form->first));
  });
  return cutting == forms.rend() ? 0 : dkVisMoveOutOf(page, *cutting, visual);
}

int dkVisListTransform(DKPage* page, std::vector<DKVisual*> objects, const DKMatrix& matrix, double lineScale) {
  DKMatrix back;
  // Both checks come before any change. Later on an error ends the loop, and objects already done
  // stay transformed.
  if (!calcInverseMatrix(back, matrix)) return vnkErrorSet(VNK_OUT_OF_RANGE, "non-invertible matrix");
  if (std::any_of(objects.begin(), objects.end(), dkVisIsFormBox))
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "The box of a form moves only with the form");
  if (const int error = dkVisListLeaveClips(page, objects)) return error;
  for (DKVisual* each : objects) {
    const DKAttachedOff attached(page, each);
    const std::vector<DKGroup*> forms = dkVisGetFormsAround(each);
    dkVisListMovePatterns(page, {each}, matrix, dkVisGetPatternSpace(each));
    moveMasks(page, each, matrix);
    Transform(page, matrix).Apply(each, penTurn(matrix, std::fabs(lineScale)));
    dkVisSetChanged(page, each);
    if (const int error = dkVisKeepInForms(page, each, forms)) return error;
  }
  return 0;
}

int dkVisualTransform(DKPage* page, DKVisual* visual, const DKMatrix& matrix, double lineScale) {
  return dkVisListTransform(page, {visual}, matrix, lineScale);
}

DKMatrix dkPageFromShown(const DKPage* page, const DKMatrix& shown) {
  const DKMatrix toShown = dkPageGetMatrix(page);
  DKMatrix back;
  // To the shown page, the movement there, and back. Where the page is shown at twice its size, a
  // shown move by 10 becomes one by 5 in page space. A page matrix without an inverse gives the
  // default matrix.
  return calcInverseMatrix(back, toShown) ? dkMatrixConcat(dkMatrixConcat(toShown, shown), back) : DKMatrix();
}

DKMatrix dkGroupTakeTransform(DKGroup* group) {
  // Taking it also clears it, so the next noteTurn starts anew and asking twice gives the default
  // matrix the second time.
  const DKMatrix* turned = std::exchange(group->turned, nullptr);
  return turned ? *turned : DKMatrix();
}

bool dkPathSetLineEnds(DKPage* page, DKPathObject* path, Point from, Point to) {
  Point oldFrom, oldTo;
  if (!dkPathGetLine(path->path, oldFrom, oldTo)) return false;
  const DKAttachedOff attached(page, path);
  Point* points = dkPageGetContent(page)->pool.NewArray<Point>(2);
  points[0] = from;
  points[1] = to;
  // Only the points are replaced; the operators and both counts still fit, as a line has two
  // points.
  path->path.points = points;
  dkVisUpdateBounds(path);
  dkVisSetChanged(page, path);
  return true;
}

// How far a corner of a clip goes in one direction: with the end of the path that it stands at, and else, as the edge
// of a hole in the ground of a cell, only as far as the ends on both sides of it.
static double followEnds(const DKPath& path, const Point* moved, const Point& corner, double Point::*way,
                         double spare) {
  double Point::*across = way == &Point::x ? &Point::y : &Point::x;
  struct End {
    double off = HUGE_VAL, aside = 0, by = 0;
  };
  // The nearest points of the path on either side of the corner. A point within `spare` counts for
  // both sides, and of two equally far off the one less aside wins.
  End above, below;
  for (std::uint32_t i = 0; i < path.pointCount; ++i) {
    const double off = path.points[i].*way - corner.*way, aside = std::fabs(path.points[i].*across - corner.*across);
    const auto isNearer = [&](const End& known) {
      return std::fabs(off) < known.off || (std::fabs(off) == known.off && aside < known.aside);
    };
    for (End* end : {&above, &below})
      if ((end == &above ? off >= -spare : off <= spare) && isNearer(*end))
        *end = {std::fabs(off), aside, moved[i].*way - path.points[i].*way};
  }
  const End& nearest = above.off < below.off ? above : below;
  // A corner at an end, or beyond all points, moves as that end does. Between two ends the smaller
  // movement counts: with ends at 0 and 100, of which the second moves by 20, a corner at 100
  // moves by 20 and one at 50 stays.
  if (nearest.off <= spare || above.off == HUGE_VAL || below.off == HUGE_VAL) return nearest.by;
  return std::fabs(above.by) < std::fabs(below.by) ? above.by : below.by;
}

// The path has to be the only object in the clip, and the edges of both boxes may differ by 1
// point at most: for a path from 10 to 110, a clip from 9 to 111 fits and one from 5 to 115
// doesn't.
static bool isForItOnly(const DKGroup* clip, const DKPathObject* path) {
  constexpr double kSpare = 1;  // points
  if (!clip || clip->type != DKGroup::Type::Clip || clip->clipTexts || dkVisIsFormBox(clip)) return false;
  Rect own = dkPathGetBounds(path->path);
  rectGrow(own, kSpare, kSpare);
  return clip->first == path && !path->next && rectInsideTol(clip->bbox, own, 0) &&
         rectInsideTol(own, clip->bbox, 2 * kSpare);
}

void dkClipSetPoints(DKPage* page, DKGroup* clip, const Point* points) {
  clip->path.points = points;
  dkVisUpdateBounds(clip);
  dkVisSetChanged(page, clip);
}

// `points` must be another array than the path's present one, since the clip follows the
// difference between the two. It is kept, not copied, so it has to live as long as the path.
void dkPathSetPoints(DKPage* page, DKPathObject* path, const Point* points) {
  const DKPath old = path->path;
  DKGroup* clip = path->parent;
  // Tested while the path still has its old points, as the clip is compared with the old box.
  if (isForItOnly(clip, path)) {
    constexpr double kBorder = 8, kSpare = 1;  // points; the bevel of a border is no longer than that is wide
    const Rect box = dkPathGetBounds(old);
    // A bevelled corner may lie as far from the end as the border is thick: one 4 points thick
    // gets a spare of 5, a shape 20 points thick only 1.
    const double thin = std::min(box.width(), box.height()), spare = kSpare + (thin < kBorder ? thin : 0);
    Point* corners = dkPageGetContent(page)->pool.NewArray<Point>(clip->path.pointCount);
    for (std::uint32_t i = 0; i < clip->path.pointCount; ++i) {
      const Point& at = clip->path.points[i];
      corners[i] = {at.x + followEnds(old, points, at, &Point::x, spare),
                    at.y + followEnds(old, points, at, &Point::y, spare)};
    }
    dkClipSetPoints(page, clip, corners);
  }
  path->path.points = points;
  dkVisUpdateBounds(path);
  dkVisSetChanged(page, path);
}
