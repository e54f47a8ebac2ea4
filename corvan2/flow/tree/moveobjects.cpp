/*
 * Carries out on the objects of a page what a VNKTreeMoves has worked out. vnkPageMoveNodes takes
 * annotations first, then visuals that get longer, then those that go up or down. A Mover does the
 * last two: it changes points, clips and matrices, reports the areas to draw anew, and adds up how
 * far things went. Heights are compared in upright coordinates, and the turn of the moves brings
 * results back to those of the page.
 */
#include "corvan2/flow/tree/moveobjects.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkplaces.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkpathshape.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

void vnkGroundFillHoles(DKPage* page, DKPathObject* ground) {
  constexpr double kTouches = 0.5;  // points
  // The ground has to be the one child of its clip, for a wider clip path would show more of its
  // siblings, too.
  DKGroup* clip = ground->parent;
  if (!ground->fill || ground->next || clip->first != ground || clip->type != DKGroup::Type::Clip || clip->clipTexts ||
      !dkPathIsRectangle(ground->path))
    return;
  // A clip of fewer than two boxes has nothing cut out between them.
  const std::vector<Rect> seen = dkPathComputeBBoxes(clip->path);
  const Rect box = dkPathGetBounds(ground->path);
  if (seen.size() < 2 || !rectInsideTol(clip->bbox, box, kTouches)) return;
  std::vector<Rect> covered = seen;
  // Only what comes after the clip is drawn over the ground and can account for a hole in it.
  for (const DKVisual* each = clip->next; each; each = each->next) {
    if (each->kind != DKVisualKind::Path) continue;
    const auto* path = static_cast<const DKPathObject*>(each);
    const Rect own = dkPathGetBounds(path->path);
    if (path->fill && dkPathIsRectangle(path->path) && rectInsideTol(own, box, kTouches)) covered.push_back(own);
  }
  // Between the edges of all of these, each place is covered or not.
  std::vector<double> across{box.left, box.right}, down{box.bottom, box.top};
  for (const Rect& each : covered) {
    across.insert(across.end(), {each.left, each.right});
    down.insert(down.end(), {each.bottom, each.top});
  }
  std::ranges::sort(across);
  std::ranges::sort(down);
  // Take a ground from 0 to 100, clip boxes 0 to 40 and 60 to 100, and a paragraph's box 40 to 60,
  // all of one width. The middles 20, 50 and 80 are covered, so the clip becomes the whole box.
  // Had the paragraph ended at 58, the middle 59 would lie in none, and the clip would stay. Cells
  // of half a point or less are passed over, so edges needn't meet exactly.
  for (std::size_t i = 1; i < across.size(); ++i)
    for (std::size_t j = 1; j < down.size(); ++j) {
      const Point middle{(across[i - 1] + across[i]) / 2, (down[j - 1] + down[j]) / 2};
      const bool wide = across[i] - across[i - 1] > kTouches && down[j] - down[j - 1] > kTouches;
      if (wide && std::ranges::none_of(covered, [&middle](const Rect& each) { return rectHasPoint(each, middle); }))
        return;
    }
  clip->path =
      dkPathCreate(dkPageGetContent(page)->pool, {DKPath::Move, DKPath::Line, DKPath::Line, DKPath::Line},
                   {{box.left, box.bottom}, {box.right, box.bottom}, {box.right, box.top}, {box.left, box.top}});
  dkVisUpdateBounds(clip);
}

namespace {

// Smaller distances count as no move.
constexpr double kLeast = 0.005;  // points

// Works on one page. turn_ leads from upright to page coordinates, and upright_ is its inverse.
// The turn and the damage callback are held by reference, so both must outlive it.
class Mover {
 public:
  Mover(DKPage* page, const DKMatrix& turn, const VNKDamage& damage) : page_(page), turn_(turn), damage_(damage) {
    calcInverseMatrix(upright_, turn);
  }

  // Positive values go towards the foot: 12 is the step (0, -12) in upright coordinates, which
  // turn_ makes a step sideways on a page turned by a quarter.
  void Move(DKVisual* visual, double down) {
    if (std::fabs(down) < kLeast) return;
    const Point by = dkVectorTransform({0, -down}, turn_);
    change(visual, dkMatrixTranslation(by.x, by.y));
    note(visual, down);
  }

  // Forms cut what leaves their box, so they go as one when all in them does.
  void MoveAll(const VNKTreeMoves& moves, const std::vector<std::pair<DKVisual*, double>>& all) {
    const std::unordered_map<const DKVisual*, double> down(all.begin(), all.end());
    std::unordered_set<const DKVisual*> forms;
    for (const auto& [visual, by] : all) {
      DKGroup* whole = nullptr;
      // The walk goes on up to the root, so the outermost form that can go as one wins. Its first
      // visual moves it. Later ones find it in forms and are only noted, or it would move again
      // for each of them.
      for (DKGroup* each = visual->parent; each; each = each->parent)
        if (dkVisIsForm(each) && (forms.contains(each) || moveAsOne(each, moves, down, by))) whole = each;
      if (!whole)
        Move(visual, by);
      else if (forms.insert(whole).second)
        Move(whole, by);
      // Visuals inside have gone as far as their form, so the map lists them beside it.
      if (whole) note(visual, by);
    }
  }

  void Lengthen(DKVisual* visual, const std::vector<VNKTreeMoves::Longer>& longer) {
    const Rect line = dkRectTransform(visual->bbox, upright_);
    if (vnkIsLevelLine(line)) {  // at the foot of a box
      double down = 0;
      // With a place at 300 and 12 points more, a line at 280 goes down by 12 and one at 320
      // stays. Several places add up.
      for (const auto& each : longer) down += line.bottom < each.from ? each.by : 0;
      return Move(visual, down);
    }
    // Clips are matched by the foot that the visual has now, so this has to come before its own
    // shape changes.
    lengthenClips(visual, longer);
    const bool isPath = visual->kind == DKVisualKind::Path;
    auto* path = isPath ? static_cast<DKPathObject*>(visual) : nullptr;
    if (path) vnkGroundFillHoles(page_, path);
    // A plain path gets new points: only those below a place go down, and round corners keep their
    // shape. The area is reported before and after, for the old and the new outline.
    if (path && !isShaded(path) && !isCut(path)) {
      drawAnew(path);
      dkPathReshape(page_, path, stretch(path->path, longer));
      return drawAnew(path);
    }
    const Rect box = dkRectTransform(path ? dkPathGetBounds(path->path) : visual->bbox, upright_);
    double by = 0;
    for (const auto& each : longer) {
      if (box.top < each.from) return Move(visual, each.by);
      if (box.bottom < each.from) by += each.by;
    }
    const bool stretches = path || visual->kind == DKVisualKind::Shading || vnkIsThinImage(visual);
    // The sum may be negative, too. A box that would have no height left stays as it is.
    if (by == 0 || box.height() + by <= 0 || !stretches) return;
    // Scales about the top. A box from 100 to 200 with 50 more has the part 1.5 and an offset of
    // -100: 200 stays 200, and 100 becomes 50. A clip of its own is scaled along, or it would cut
    // off what is new.
    const double part = (box.height() + by) / box.height();
    const DKMatrix stretched{1, 0, 0, part, 0, box.top * (1 - part)};
    change(dkVisWithOwnClip(visual), dkMatrixConcat(dkMatrixConcat(upright_, stretched), turn_));
  }

  // Steps in page coordinates, summed up when something moves more than once. What was only
  // stretched isn't in it.
  std::unordered_map<const DKVisual*, Point> moved;

 private:
  // What the moves don't know goes along with the form. A visual they know has to be in the map
  // with the same distance: two lines that both go 12 take the form with them, but not when one of
  // them stays.
  static bool moveAsOne(DKGroup* form, const VNKTreeMoves& moves,
                        const std::unordered_map<const DKVisual*, double>& down, double by) {
    for (DKVisual* each = form->first; each; each = dkVisGetNextInTree(each, form)) {
      const auto found = down.find(each);
      if (found == down.end() ? moves.Knows(each) : std::fabs(found->second - by) > kLeast) return false;
    }
    return true;
  }

  // Soft shadows, and colours that run from edge to edge, end where their shape does.
  static bool isShaded(const DKPathObject* path) {
    return path->fill && (path->gstate->fill.isPattern() || path->gstate->softMask) && dkPathIsRectangle(path->path);
  }

  // Whether a clip of its own ends where it does: both get longer.
  static bool isCut(const DKPathObject* path) {
    constexpr double kMore = 2;  // points
    // Looks at the clips between the path and the outermost one of its own. For a path 100 high, a
    // clip 101 high counts and one 103 high doesn't. A path without clips of its own is never cut.
    const DKVisual* whole = dkVisWithOwnClip(const_cast<DKPathObject*>(path));
    for (const DKVisual* each = path; each != whole; each = each->parent) {
      const DKGroup* clip = each->parent;
      if (clip->path.pointCount > 0 && dkPathGetBounds(clip->path).height() < path->bbox.height() + kMore) return true;
    }
    return false;
  }

  void drawAnew(const DKVisual* visual) const {
    Rect area = visual->bbox;
    rectGrow(area, 2, 2);
    damage_(area, false);
  }

  void note(const DKVisual* visual, double down) {
    const Point by = dkVectorTransform({0, -down}, turn_);
    Point& all = moved[visual];
    all = {all.x + by.x, all.y + by.y};
  }

  void change(DKVisual* visual, const DKMatrix& matrix) {
    drawAnew(visual);
    // A failure ends here with its error cleared, so the rest of the page still gets its places.
    if (dkVisualTransform(page_, visual, matrix)) return vnkErrorClear();
    drawAnew(visual);
  }

  // A frame may be a filled shape with a hole: both of its lower edges go down.
  static double findFoot(const std::vector<Point>& points, double from) {
    constexpr double kThick = 5, kFoot = 2;  // points
    const auto [low, high] = std::ranges::minmax(points, {}, &Point::y);
    double foot = from;
    // For a frame with its outer foot at 100, its inner one at 102 and a place at 101, the result
    // is 102.005, so the points of both edges lie below it. In shapes of 15 points or less, the
    // edges are too close to tell apart, and the place stays.
    if (std::fabs(from - low.y) < kFoot && high.y - low.y > 3 * kThick)
      for (const Point& each : points)
        if (each.y >= from && each.y < low.y + kThick) foot = std::max(foot, each.y + kLeast);
    return foot;
  }

  // The points of a path that gets longer.
  const Point* stretch(const DKPath& old, const std::vector<VNKTreeMoves::Longer>& longer) const {
    // The pool of the page owns the new points, so nothing here frees them.
    Point* points = dkPageGetContent(page_)->pool.NewArray<Point>(old.pointCount);
    const auto turned = [](const DKMatrix& matrix) {
      return [&matrix](Point p) { return dkPointTransform(p, matrix); };
    };
    std::transform(old.points, old.points + old.pointCount, points, turned(upright_));
    // Each place is compared with the old heights. With 12 more at 300 and 10 more at 200, a point
    // at 205 goes to 193 and no farther; judged by its new height, it would wrongly go down for
    // the second place as well.
    const std::vector<Point> before(points, points + old.pointCount);
    for (const auto& each : longer) {
      const double from = findFoot(before, dkPathGetLengthenHeight(old, before.data(), each.from));
      for (std::uint32_t i = 0; i < old.pointCount; ++i)
        if (before[i].y < from) points[i].y -= each.by;
    }
    std::transform(points, points + old.pointCount, points, turned(turn_));
    return points;
  }

  // What cuts a box at its foot, such as the shape of a card with round corners, cuts all that stands in it. What
  // browsers show the page through stays.
  void lengthenClips(DKVisual* visual, const std::vector<VNKTreeMoves::Longer>& longer) {
    constexpr double kSame = 1;  // points
    Rect seen;
    // Visuals with a clip of their own are left out. Where that clip ends with a path, isCut has
    // Lengthen scale both.
    if (dkVisWithOwnClip(visual) != visual || !vnkGetDrawnBox(page_, visual, seen)) return;
    const auto footOf = [this](const Rect& box) { return dkRectTransform(box, upright_).bottom; };
    const std::optional<Rect>& window = dkPageGetContent(page_)->window;
    for (DKGroup* clip = visual->parent; clip; clip = clip->parent) {
      if (clip->type != DKGroup::Type::Clip || clip->path.pointCount == 0 || dkVisIsFormBox(clip)) continue;
      const double foot = footOf(dkPathGetBounds(clip->path));
      // Visuals may share a clip, which must get longer only once. The insert comes last, so that
      // clips with another foot, or with that of the window, aren't marked as done.
      if (std::fabs(foot - footOf(seen)) < kSame && !(window && std::fabs(foot - footOf(*window)) < kSame) &&
          lengthened_.insert(clip).second)
        dkClipSetPoints(page_, clip, stretch(clip->path, longer));
    }
  }

  DKPage* page_;
  const DKMatrix& turn_;
  DKMatrix upright_;
  const VNKDamage& damage_;
  std::unordered_set<const DKGroup*> lengthened_;
};

}  // namespace

std::unordered_map<const DKVisual*, Point> vnkPageMoveNodes(DKPage* page, const VNKTreeMoves& moves,
                                                            const std::unordered_set<const DKVisual*>& own,
                                                            const VNKDamage& damage) {
  const auto isOwn = [&own](const VNKNode& node) {
    return std::ranges::any_of(node.visuals, [&own](const DKVisual* each) { return own.contains(each); });
  };
  // A shadow stays as well when its text is one of those, or the two would come apart.
  const auto stays = [&own, page](const DKVisual* each) {
    return own.contains(each) || own.contains(vnkGetTextOfShadow(page, each));
  };
  DKMatrix upright;
  calcInverseMatrix(upright, moves.turn());
  for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
    DKDict* annot = dkPageGetAnnot(page, i);
    Rect box;
    if (!annot || !dkAnnotGetRect(annot, box)) continue;
    // An annotation goes as far as the node under it, and stays where that one has a text of
    // `own`.
    const VNKNode* under = moves.FindUnder(dkRectTransform(box, upright));
    const double down = under && !isOwn(*under) ? moves.Of(*under) : 0;
    if (std::fabs(down) < kLeast) continue;
    // Reported with its old box here and with its new one after the move.
    damage(box, true);
    const Point by = dkVectorTransform({0, -down}, moves.turn());
    dkAnnotMove(annot, dkMatrixTranslation(by.x, by.y));
    if (dkAnnotGetRect(annot, box)) damage(box, true);
  }
  Mover mover(page, moves.turn(), damage);
  // This comes before MoveAll, for vnkGroundFillHoles has to find the grounds of paragraphs still
  // over the holes they fill.
  for (const auto& [node, longer] : moves.GetLonger())
    for (DKVisual* each : node->visuals)
      if (!stays(each)) mover.Lengthen(each, longer);
  std::vector<std::pair<DKVisual*, double>> all;
  for (const auto& [node, down] : moves.GetDown())
    for (const std::vector<DKVisual*>& visuals : {std::cref(node->visuals), std::cref(node->blanks)})
      for (DKVisual* each : visuals)
        if (!stays(each) && std::fabs(down) > kLeast) all.emplace_back(each, down);
  // All go in at once, for a form can only be judged when the distances of everything in it are
  // known.
  mover.MoveAll(moves, all);
  return std::move(mover.moved);
}
