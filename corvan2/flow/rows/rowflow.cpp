/*
 * Lets a table row grow or shrink with the text in one of its cells, and adds or takes away whole
 * rows on the same path. vnkRowsTakeBack finds the geometry of the row and notes where the text
 * ends before it is laid out again; vnkRowsFlowOn then compares the new end, works out the lower
 * edge and has RowMover shift or stretch what depends on it. In between, vnkRowMakeHigher or
 * vnkRowTakeOut may mark the row for another one or for removal. They share story.row, which is
 * reused while the page has its last noted change count.
 */
#include "corvan2/flow/rows/rowflow.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <unordered_map>
#include <unordered_set>

#include "corvan2/flow/rows/rowgrowth.h"
#include "corvan2/flow/rows/rowlook.h"
#include "corvan2/flow/state/flowtext.h"
#include "corvan2/flow/state/groundholes.h"
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/listsbeside.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/storedgalleys.h"
#include "corvan2/page/readpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkplaces.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkpathshape.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

constexpr double kNear = 3;  // points between lines that are one

// Brings the lower edge of a row to another place.
class RowMover {
 public:
  RowMover(DKTLStory& story, VNKRowGrowth& row) : story_(story), page_(story.galleys.front().page), row_(row) {}

  // Both ways count downwards while y grows upwards, so they are subtracted, and negative ones go
  // up. `textDown` is for what follows the text inside the cell, `down` for the lower edge and
  // what hangs on it.
  void Run(double textDown, double down) {
    // Of such parts of a point nothing is lost on the way down and up again.
    constexpr double kParts = 1024;
    for (double* way : {&textDown, &down}) *way = std::round(*way * kParts) / kParts;
    if (std::fabs(textDown) > kVNKRounding)
      for (DKVisual* each : row_.inCell) move(each, textDown);
    if (std::fabs(down) < kVNKRounding) return;
    for (DKVisual* each : row_.across) {
      if (each->kind == DKVisualKind::Path && !isShaded(static_cast<DKPathObject*>(each)))
        stretch(static_cast<DKPathObject*>(each), down);
      else
        stretchImage(each, down);
    }
    // What is in `beneath` comes up by at most `rises`. With rises 10 and a row at its first
    // height, a way of -15 gives max(-15, -10) - max(0, -10) = -10; going down 15 again gives 0 -
    // (-10) = 10, so nothing drifts.
    const double before = row_.first - row_.edge,
                 beneath = std::max(before + down, -row_.rises) - std::max(before, -row_.rises);
    const auto wayOf = [&](const void* thing) { return row_.beneath.contains(thing) ? beneath : down; };
    for (DKVisual* each : row_.below)
      if (wayOf(each) != 0) move(each, wayOf(each));
    for (DKDict* annot : row_.annots) {
      Rect rect;
      dkAnnotMove(annot, dkMatrixTranslation(0, -wayOf(annot)));
      if (dkAnnotGetRect(annot, rect)) dkTLAddDamage(story_, page_, rect, true);
    }
    row_.edge -= down;
    row_.lowest -= down;
  }

  /// Takes the row away, whose last text was emptied.
  void Close() {
    if (row_.closes <= 0 || row_.closed) return;
    row_.closed = true;
    // Kept before Run shortens them: lengthening by the same way need not find the same points
    // below the edge again.
    row_.shapes.clear();
    for (DKVisual* each : row_.across)
      if (each->kind == DKVisualKind::Path) {
        auto* path = static_cast<DKPathObject*>(each);
        row_.shapes.emplace_back(path, path->path.points);
      }
    Run(0, -row_.closes);
    for (DKVisual* each : row_.ground) {
      damage(each);
      dkVisRemove(each);
      gone_.insert(each);
    }
  }
  /// Brings it back, for somebody types there again.
  void Open() {
    if (!row_.closed) return;
    row_.closed = false;
    // Backwards, since each one goes after the neighbour it had when it was taken out. If A and B
    // stood behind P and left in this order, both have P before them: linking B and then A gives
    // P, A, B, the other order P, B, A.
    for (auto each = row_.ground.rbegin(); each != row_.ground.rend(); ++each)
      dkVisLinkAfter((*each)->parent, (*each)->prev, *each);
    Run(0, row_.closes);
    for (const auto& [path, points] : row_.shapes) {
      dkPathReshape(page_, path, points);
      damage(path);
    }
  }

  // Shifts of whole visuals, added up over Open, Run and Close of one mover. Those that were only
  // stretched are missing, as they have no single way.
  const std::unordered_map<const DKVisual*, Point>& moved() const { return moved_; }
  const std::unordered_set<const DKVisual*>& gone() const { return gone_; }

 private:
  void damage(const DKVisual* visual) {
    Rect area = visual->bbox;
    rectGrow(area, 2, 2);
    dkTLAddDamage(story_, page_, area);
  }

  void move(DKVisual* visual, double down) {
    damage(visual);
    // A failure is dropped here: the visual is not noted as moved, and the rest of the row goes
    // on.
    if (dkVisualTransform(page_, visual, dkMatrixTranslation(0, -down))) return vnkErrorClear();
    damage(visual);
    moved_[visual].y -= down;
  }

  // Its points below the edge go down.
  void stretch(DKPathObject* path, double down) {
    vnkGroundFillHoles(page_, path);
    const DKPath& old = path->path;
    damage(path);
    Point* points = dkPageGetContent(page_)->pool.NewArray<Point>(old.pointCount);
    const double from = dkPathGetLengthenHeight(old, old.points, row_.edge + row_.lines);
    for (std::uint32_t i = 0; i < old.pointCount; ++i)
      points[i] = {old.points[i].x, old.points[i].y - (old.points[i].y < from ? down : 0)};
    // Has to be asked before the reshaping, as `old` refers to the path itself.
    const bool whole = dkPathGetBounds(old).top < row_.edge + row_.lines;
    dkPathReshape(page_, path, points);
    damage(path);
    if (whole) moved_[path].y -= down;
  }

  // Soft shadows of cards, and colours that run from edge to edge, end where their shape does.
  static bool isShaded(const DKPathObject* path) {
    return path->fill && (path->gstate->fill.isPattern() || path->gstate->softMask) && dkPathIsRectangle(path->path);
  }

  void stretchImage(DKVisual* line, double down) {
    const Rect box = line->bbox;
    if (box.top < row_.edge + row_.lines) return move(line, down);
    // Scales about the upper edge, which stays. For a box from 100 to 140 and a way of 20 the
    // factor is 1.5 and the shift -70: 140 stays 140, and 100 becomes 80.
    const double longer = (box.height() + down) / box.height();
    DKVisual* whole = dkVisWithOwnClip(line);
    damage(whole);
    if (dkVisualTransform(page_, whole, {1, 0, 0, longer, 0, box.top * (1 - longer)})) return vnkErrorClear();
    damage(whole);
  }

  DKTLStory& story_;
  DKPage* page_;
  VNKRowGrowth& row_;
  std::unordered_map<const DKVisual*, Point> moved_;
  std::unordered_set<const DKVisual*> gone_;
};

bool canGrow(const DKTLStory& story) {
  if (story.galleys.size() != 1 || story.lines.empty() || dkTLStoryIsFitted(story)) return false;
  const DKTLGalley& galley = story.galleys.front();
  return !galley.running && vnkTurnIsUpright(galley.turn) && dkTLGalleyCanGrow(story, galley) &&
         !dkTLGalleyIsTextPlus(galley) && dkTLGalleyGetVAlign(galley) == DKTLVAlign::Top;
}

// A row that was found goes by the change count, which vnkRowsNoteShown renews after the story's
// own changes, so that only others make it stale. A search without result holds as long as the
// story is current.
bool isCurrent(const DKTLStory& story) {
  if (!story.row || story.row->life.expired()) return false;
  return story.row->cell ? story.row->changeCount == story.galleys.front().page->changeCount
                         : dkTLStoryIsCurrent(story);
}

}  // namespace

// Has to run before the new layout, for `text` keeps the old foot. A failed search is kept as
// well, with `cell` false, and not repeated while it is current.
void vnkRowsTakeBack(DKTLStory& story) {
  if (story.freeFoot || !canGrow(story)) return;
  if (!isCurrent(story)) {
    story.row = std::make_shared<VNKRowGrowth>();
    DKPage* page = story.galleys.front().page;
    const bool fixed = vnkPageGetMoves(page) != VNKPageMoves::All || vnkPageRead(page)->grids.empty();
    story.row->life = dkPageGetContent(page)->life;
    story.row->cell = !fixed && vnkRowFindGrowth(story, *story.row);
  }
  if (!story.row->cell) return;
  story.row->text = vnkStoryGetFoot(story);
  story.freeFoot = true;
}

// False where no row takes part; true where it was dealt with here, even if `error` tells of a
// failure.
bool vnkRowsFlowOn(DKTLStory& story, int& error) {
  if (!story.row || !story.row->cell || !story.freeFoot) return false;
  VNKRowGrowth& row = *story.row;
  const VNKErrorGuard guard;
  RowMover mover(story, row);
  // A closed row comes back first, since the edges below are reckoned from its full height.
  mover.Open();
  // Unless it is tight, a row does not rise above its first edge: with `first` 300 and a text that
  // needs only 310 it stays at 300, and a `more` of 20 makes that 280.
  const auto edgeFor = [&](double text) {
    if (row.goes) return row.edge;  // as it is
    const double edge = row.GetLowest(text) - row.white;
    return (row.tight ? edge : std::min(row.first, edge)) - row.more;
  };
  double edge = edgeFor(vnkStoryGetFoot(story));
  const bool stays = vnkFlowStays(story) && row.more == 0;
  if (stays) edge = std::min(edge, row.first);  // nothing comes up, either
  // With an edge at 300, `lowest` 120 and `foot` 80 the row may reach down to 260. Where `lowest`
  // is below `foot` already, it cannot go down at all.
  const double least = stays ? row.first : row.edge - std::max(row.lowest - row.foot, 0.0);
  if (edge < (stays ? row.first : std::min(least, row.edge)) - kVNKOnEdge) {  // the page has no room for all lines
    if (row.more > 0) return error = vnkErrorSet(VNK_NOT_IN_SCOPE, "The page has no room for another row"), true;
    if (story.onlyWithRoom) return error = vnkErrorSet(VNK_NOT_IN_SCOPE, "The page has no room for this text"), true;
    // From here the text has a fixed limit, so the edge is reckoned again from the foot that this
    // layout leaves.
    story.freeFoot = false;
    story.galleys.front().lowest = least + row.white;
    if ((error = dkTLReflowFrames(story))) return true;
    edge = std::max(edgeFor(vnkStoryGetFoot(story)), least);
  }
  const double textDown = row.text - vnkStoryGetFoot(story), down = row.edge - edge;
  mover.Run(textDown, down);
  // This is also how a row marked by vnkRowTakeOut goes: its story has to be empty by now.
  if (dkTLStoryEnd(story) == 0 && !stays) mover.Close();
  dkTLOriginalsFollow(story, mover.moved());
  const bool higher = row.first - row.edge > kVNKRounding;
  // vnkPageFindFooter takes `footer` from this note, so that a grown row near the foot of the page
  // does not hide it. At its first height the row gets an empty note instead.
  if (row.more == 0 && !row.goes)
    dkTLGalleyNoteRowBefore(
        story.galleys.front(),
        higher ? DKTLRowBefore{row.top - row.first, row.white, row.tight, row.footer} : DKTLRowBefore());
  error = dkTLShow(story);
  if (error) return true;
  if (!mover.moved().empty() || !mover.gone().empty()) vnkStoriesFollow(story, mover.moved(), mover.gone());
  vnkStoryNoteShown(story);
  // Comes last, since `row` refers to what is let go here. The next vnkRowsTakeBack searches anew.
  if (row.more != 0 || row.goes) story.row = nullptr;  // there is another row now, or none
  return true;
}

void vnkRowsNoteShown(DKTLStory& story) {
  if (story.row) story.row->changeCount = story.galleys.front().page->changeCount;
}

void vnkStoryNoteShown(DKTLStory& story) {
  dkTLNoteFollowers(story);
  for (DKTLPageSeen& seen : story.pages) seen.changeCount = seen.page->changeCount;
  vnkRowsNoteShown(story);
}

// Changes nothing on the page yet: vnkRowsFlowOn lowers the edge by `more` or fails for want of
// room. Needs vnkRowsTakeBack first.
int vnkRowMakeHigher(DKTLStory& story, double more) {
  if (!story.row || !story.row->cell || !story.freeFoot)
    return vnkErrorSet(VNK_NOT_IN_SCOPE, "Rows of this table cannot be added");
  story.row->more = more;
  return 0;
}

// Its texts, lines from cell to cell, and ground. `below`: the line below it, too.
static bool isOfRow(const VNKRowGrowth& row, const DKVisual* visual, bool below) {
  constexpr double kHigh = 4;  // points; of more than a line
  Rect box = visual->bbox;
  if (visual->kind == DKVisualKind::Text) {
    const DKText* text = static_cast<const DKText*>(visual);
    return text->matrix.f < row.top && text->matrix.f > row.edge && box.right > row.table.left &&
           box.left < row.table.right;
  }
  if (visual->kind != DKVisualKind::Path) return false;
  box = dkPathGetBounds(static_cast<const DKPathObject*>(visual)->path);
  if (!rectInsideTol(box, row.table, kNear) || box.top > row.top + kNear || box.bottom < row.edge - kNear) return false;
  // With `top` 200, `edge` 180 and `lines` 1, dots from 186 to 187 are within, while a thin line
  // at either edge is not; the lower one counts only with `below`.
  const bool within = box.top < row.top - kNear && box.bottom > row.edge + row.lines + kNear;  // dots before a price
  return box.height() > kHigh || within || (below && box.top < row.edge + row.lines);
}

// How far what is below a row comes up. Lines from cell to cell may be a bit longer than the rows that are read between
// their texts, and end a bit lower where a line closes the table: that one stands as far below the row above then, and
// leaves as much of them.
static void findClosing(VNKRowGrowth& row, bool closed) {
  constexpr double kLeft = 0.5;  // points
  const double height = row.top - row.edge;
  const auto heightOf = [&row](const DKVisual* each) {
    if (each->kind != DKVisualKind::Path) return 0.0;
    const Rect box = dkPathGetBounds(static_cast<const DKPathObject*>(each)->path);
    return box.width() < kVNKRuleThin && vnkIsNear(box.height(), row.top - row.edge) ? box.height() : 0;
  };
  const auto line = std::ranges::find_if(row.ground, [&](const DKVisual* each) { return heightOf(each) > 0; });
  row.closes = line == row.ground.end() ? height : std::max(height, heightOf(*line));
  if (!closed || row.pitch <= 0 || !vnkIsNear(row.pitch, height)) return;
  row.closes = row.pitch;
  std::erase_if(row.ground, [&](const DKVisual* each) { return heightOf(each) > row.closes + kLeft; });
}

// Only marks the row and gathers what goes with it; Close removes that during vnkRowsFlowOn.
bool vnkRowTakeOut(DKTLStory& story, VNKRowLine line) {
  if (!story.row || !story.row->cell || !story.freeFoot) return false;
  VNKRowGrowth& row = *story.row;
  const std::unordered_set<const DKText*> own = dkTLGetTexts(story);
  const DKGroup* root = dkPageGetContent(story.galleys.front().page)->root;
  row.ground.clear();
  if (row.last && line == VNKRowLine::Below) line = VNKRowLine::Above;  // the other one closes the table
  if (line == VNKRowLine::Above) row.ground = row.above;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (isOfRow(row, each, line == VNKRowLine::Below) &&
        !(each->kind == DKVisualKind::Text && own.contains(static_cast<DKText*>(each))))
      row.ground.push_back(each);
  // Nothing in the cell is to follow the emptied text.
  row.inCell.clear();
  row.others = std::numeric_limits<double>::max();
  findClosing(row, line != VNKRowLine::Below);
  // Keeps the edge in place although the text is gone; otherwise a tight row would shrink first
  // and then come up by its whole height, too.
  row.goes = true;
  return true;
}
