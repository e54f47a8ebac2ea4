/*
 * Brings the objects and annotations that stand around a story's text to the places found for
 * them, as copies when that is on another page, and lengthens grounds whose text grew. Both
 * functions at the end work through one Mover: the closing lines of the last run are dropped
 * first, then Put is called for the items, and Take ends the work by handing out the steps.
 * Between runs the state lives in the items and in the flow's list of closing lines, so the fields
 * of an item must agree with what its page shows.
 */
#include "corvan2/flow/columns/flowitems.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <tuple>
#include <type_traits>
#include <utility>

#include "corvan2/flow/state/flowtext.h"
#include "corvan2/flow/state/groundholes.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkplaces.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstory.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkattached.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvismove.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

// An object and all that is in it: other stories know their texts only.
template <class Visual, class Visit>
void forEachIn(Visual* visual, const Visit& visit) {
  visit(visual);
  if (visual->kind != DKVisualKind::Group) return;
  auto* group = static_cast<std::conditional_t<std::is_const_v<Visual>, const DKGroup, DKGroup>*>(visual);
  // The next object is looked up after the visit, so a visit must leave the object in its tree.
  for (Visual* each = group->first; each; each = dkVisGetNextInTree(each, group)) visit(each);
}

// Distances of an item count from where it stood at first. `own` is how far its objects at home
// have gone, `moved` how far what is shown on `page` has gone; the two differ while copies
// elsewhere stand for the objects.
class Mover {
 public:
  explicit Mover(DKTLStory& story) : story_(story) {}

  void Put(VNKFlowItem& item, DKPage* page, Point by);
  /// Takes it from another page, so that it can be put there behind or over what has come since.
  void TakeBack(VNKFlowItem& item) {
    // Afterwards the item counts as standing at home, so that a Put to another page sees a change
    // of page and makes new copies.
    comeBack(item);
    item.page = item.home;
    item.moved = item.own;
  }
  /// Draws the line above rows that have come to another page, for it stands with the row above them.
  void Close(const VNKFlowRoom& room);
  void DropClosing();
  VNKFlowSteps Take() {
    // The steps are moved out here, so this has to be the last call on a Mover.
    for (const auto& [page, copies] : cells_) dkPageTakeFrames(page, copies);
    return std::move(steps_);
  }

 private:
  // Of a way that was measured in columns.
  DKMatrix onPage(Point way) const {
    const Point there = dkVectorTransform(way, story_.flow->turn);
    return dkMatrixTranslation(there.x, there.y);
  }
  void damage(DKPage* page, const DKVisual* visual);
  void transform(DKPage* page, DKVisual* visual, Point by);
  bool leave(VNKFlowItem& item, DKPage* page, Point by);
  void noteCells(const VNKFlowItem& item, DKPage* page);
  void comeBack(VNKFlowItem& item);
  void stretch(VNKFlowItem& item);
  void stretch(VNKFlowItem& item, DKPage* page, DKPathObject* path, Point at);
  void stretchShaded(const VNKFlowItem& item);
  void keepPoints(VNKFlowItem& item);
  bool isCut(const VNKFlowItem& item, DKPathObject* path) const;
  const DKVisual* findAbove(const VNKFlowItem& item, DKPage* page) const;

  DKTLStory& story_;
  VNKFlowSteps steps_;
  /// Texts in rows of tables that have gone to a page, with their copies: they are cells there, too.
  std::map<DKPage*, std::vector<std::pair<const DKText*, DKText*>>> cells_;
};

// An annotation without a reference is added to the document before the new page lists it. P is
// optional in an annotation, so it is rewritten only where there was one.
void moveToPage(DKDict* annot, DKPage* from, DKPage* to) {
  const int index = dkPageFindAnnot(from, annot);
  if (index >= 0) dkPageDeleteAnnot(from, index, true);
  if (!annot->ref) dkDocAddObj(to->doc, DKObj(annot));
  dkPageAddAnnot(to, annot);
  if (dkDictFind(annot, DKN.P)) dkDictPut(annot, DKN.P, DKObj::Ref(to->ref));
}

void Mover::damage(DKPage* page, const DKVisual* visual) {
  Rect area = visual->bbox;
  rectGrow(area, 2, 2);
  dkTLAddDamage(story_, page, area);
}

// The box changes in between, so damage is noted twice: first for the place that the object
// leaves, then for the one it comes to.
void Mover::transform(DKPage* page, DKVisual* visual, Point by) {
  damage(page, visual);
  if (dkVisualTransform(page, visual, onPage(by))) return vnkErrorClear();
  damage(page, visual);
}

// The copies are noted while they can still be read, the objects only once they are back. The
// item's page and distances are left for the caller to set.
void Mover::comeBack(VNKFlowItem& item) {
  for (const DKVisual* copy : item.away.copies) {
    damage(item.page, copy);
    forEachIn(copy, [this](const DKVisual* each) { steps_.gone.insert(each); });
  }
  dkVisMoveBack(item.home, item.page, item.objects, item.away);
  steps_.reached.insert(item.home);
  for (const DKVisual* each : item.objects) damage(item.home, each);
}

// `by` is the whole distance from the first place, not a further step: an item moved by -40 that
// is put at -55 on the same page goes 15 down.
void Mover::Put(VNKFlowItem& item, DKPage* page, Point by) {
  const Point step{by.x - item.moved.x, by.y - item.moved.y};
  const bool stays = item.page == page;
  // Stretching comes before the move because it reckons with `own`, where the objects still stand.
  // It also comes before the early return, since an item may grow without moving.
  if (page == item.home) stretch(item);
  if (stays && std::hypot(step.x, step.y) < kFlowSame) return;
  if (!stays) {
    // The way from one foreign page to another leads through home: the old copies go, and new ones
    // are made from the objects.
    if (item.page != item.home) comeBack(item);
    if (page != item.home && !leave(item, page, by)) return;
  }
  const bool own = page == item.home;
  // After a change of page the way starts where the objects at home stand. With `own` at -10 and
  // `moved` at -40, coming home to -25 moves the objects by -15, but the annotations, which have
  // no copies, by +15.
  const Point way = stays ? step : Point{by.x - item.own.x, by.y - item.own.y};
  const Point there = dkVectorTransform(way, story_.flow->turn);
  for (DKVisual* each : own ? item.objects : item.away.copies) {
    if (!own && !stays) continue;  // copies are made in their place
    transform(page, each, way);
    forEachIn(each, [&](const DKVisual* inner) { steps_.moved[inner] = there; });
  }
  for (DKDict* annot : item.annots) {
    dkAnnotMove(annot, onPage(step));
    if (!stays) moveToPage(annot, item.page, page);
    Rect rect;
    if (dkAnnotGetRect(annot, rect)) dkTLAddDamage(story_, page, rect, true);
  }
  if (own) item.own = by;
  item.page = page;
  item.moved = by;
}

// Whether a clip of its own ends where it does: both get longer.
bool Mover::isCut(const VNKFlowItem& item, DKPathObject* path) const {
  constexpr double kMore = 2;  // points
  const DKVisual* whole = dkVisWithOwnClip(path);
  if (whole == path) return false;
  for (const DKGroup* clip = path->parent;; clip = clip->parent) {
    const Rect shown = dkRectTransform(dkPathGetBounds(clip->path), story_.flow->upright);
    // A clip counts if it is less than 2 points higher than the item is now. Around an item 100
    // high, a clip of 101 has to grow too, but one of 300 has not.
    if (clip->path.pointCount > 0 && shown.height() < item.box.height() + item.stretched + kMore) return true;
    if (clip == whole) return false;
  }
}

// What stands above the text that grew stays.
void Mover::stretch(VNKFlowItem& item) {
  if (item.IsLongerBy(item.stretched)) return;
  auto* path = item.objects[0]->kind == DKVisualKind::Path ? static_cast<DKPathObject*>(item.objects[0]) : nullptr;
  // Browsers fill shapes with photos and gradients, which end where these did. Round corners stay round.
  // So do the masks of soft shadows.
  const bool filled =
      path && path->fill && (path->gstate->fill.isPattern() || path->gstate->softMask) && dkPathIsRectangle(path->path);
  // This comes before the points are kept, so that those are the points of the path that gets
  // stretched.
  if (path) vnkGroundFillHoles(item.home, path);
  if (path) keepPoints(item);
  // Shifting points leaves corners as they are. What is shaded, cut by its clip or no path at all
  // is scaled as a whole instead, with its clip.
  if (path && !filled && !isCut(item, path))
    stretch(item, item.home, path, item.own);
  else
    stretchShaded(item);
  item.stretched = item.longer.all();
}

// Those of its path at first.
void Mover::keepPoints(VNKFlowItem& item) {
  const DKPath& own = static_cast<const DKPathObject*>(item.objects[0])->path;
  // An equal count means that the points are kept already; they must not be read again from a path
  // that has been stretched since.
  if (item.points.size() == own.pointCount) return;
  item.points.assign(own.points, own.points + own.pointCount);
  for (Point& point : item.points) {
    point = dkPointTransform(point, story_.flow->upright);
    point = {point.x - item.own.x, point.y - item.own.y};
  }
}

// `at`: how far it stands from its place at first.
void Mover::stretch(VNKFlowItem& item, DKPage* page, DKPathObject* path, Point at) {
  const std::uint32_t count = path->path.pointCount;
  keepPoints(item);
  damage(page, path);
  const DKAttachedOff attached(page, path);
  auto* points = dkPageGetContent(page)->pool.NewArray<Point>(count);
  // The outline is built from the kept points and not from the drawn ones, so growth does not pile
  // up from call to call.
  for (std::uint32_t i = 0; i < count; ++i) points[i] = {item.points[i].x + at.x, item.points[i].y + at.y};
  for (const auto& [height, by] : item.longer.steps()) {
    const double from = dkPathGetLengthenHeight(path->path, item.points.data(), height - item.off.y);
    // Points are compared by their first place, so the steps add up. If one takes effect below 650
    // by 10 and one below 620 by 5, a point at 600 goes down 15, one at 640 goes down 10, and one
    // at 700 stays.
    for (std::uint32_t i = 0; i < count; ++i)
      if (item.points[i].y < from) points[i].y -= by;
  }
  for (std::uint32_t i = 0; i < count; ++i) points[i] = dkPointTransform(points[i], story_.flow->turn);
  dkPathReshape(page, path, points);
  damage(page, path);
}

// Colours that run from edge to edge go on doing so.
void Mover::stretchShaded(const VNKFlowItem& item) {
  const double before = item.box.height() + item.stretched, now = item.box.height() + item.longer.all();
  if (before <= 0 || now <= 0) return;
  const double top = item.box.top + item.own.y;
  // Heights are scaled so that `top` stays. If it is 700 and a height of 100 becomes 120, the
  // factor is 1.2 and the shift -140: 700 stays 700, and 600 becomes 580.
  const DKMatrix longer{1, 0, 0, now / before, 0, top - top * now / before};
  DKVisual* whole = dkVisWithOwnClip(item.objects[0]);
  damage(item.home, whole);
  // Heights mean something only while the page is upright, so its turn is taken off, the scaling
  // done and the turn put back.
  const DKMatrix onPage = dkMatrixConcat(dkMatrixConcat(story_.flow->upright, longer), story_.flow->turn);
  if (dkVisualTransform(item.home, whole, onPage)) return vnkErrorClear();
  damage(item.home, whole);
}

void Mover::noteCells(const VNKFlowItem& item, DKPage* page) {
  std::vector<const DKText*> texts;
  std::vector<DKText*> copies;
  for (const DKVisual* each : item.objects)
    forEachIn(each, [&texts](const DKVisual* inner) {
      if (inner->kind == DKVisualKind::Text) texts.push_back(static_cast<const DKText*>(inner));
    });
  for (DKVisual* each : item.away.copies)
    forEachIn(each, [&copies](DKVisual* inner) {
      if (inner->kind == DKVisualKind::Text) copies.push_back(static_cast<DKText*>(inner));
    });
  // Texts and copies are paired by their order in the tree. With unequal numbers the pairs would
  // be wrong, so none are noted.
  if (texts.size() != copies.size()) return;
  for (std::size_t i = 0; i < texts.size(); ++i) cells_[page].emplace_back(texts[i], copies[i]);
}

// Lines of the story may have come to a page first, which stand on grounds and not under them.
const DKVisual* Mover::findAbove(const VNKFlowItem& item, DKPage* page) const {
  // `homePages` and `homes` run side by side: the index found in one is used in the other.
  const auto known = std::ranges::find(story_.homePages, page);
  if (known == story_.homePages.end() || item.text) return nullptr;
  const DKVisual* home = story_.homes[known - story_.homePages.begin()];
  return home->parent == dkPageGetContent(page)->root ? home : nullptr;
}

// The copies are made at the first height and lengthened on the new page. `longer` is empty only
// for the first stretch and must be back before `copied` is set from it.
bool Mover::leave(VNKFlowItem& item, DKPage* page, Point by) {
  // What a clip cuts is cut there too, but none cuts what becomes longer only there.
  VNKFlowLonger longer = std::exchange(item.longer, {});
  stretch(item);
  item.longer = std::move(longer);
  // The objects already stand `own` away from their first place, so the copies need only the rest
  // of the way.
  const DKMatrix matrix = onPage({by.x - item.own.x, by.y - item.own.y});
  for (const DKVisual* each : item.objects) damage(item.home, each);
  if (dkVisMoveToPage(item.home, page, item.objects, matrix, findAbove(item, page), item.away))
    return vnkErrorClear(), false;
  for (const DKVisual* each : item.objects)
    forEachIn(each, [this](const DKVisual* inner) { steps_.gone.insert(inner); });
  steps_.reached.insert(page);
  if (item.tableRow >= 0) noteCells(item, page);
  item.copied = item.longer.all();
  // The kept points tell the first place, so the copy's path gets the whole of `by` here, not the
  // rest used for the matrix.
  if (!item.IsLongerBy(0) && item.away.copies[0]->kind == DKVisualKind::Path)
    stretch(item, page, static_cast<DKPathObject*>(item.away.copies[0]), by);
  for (const DKVisual* copy : item.away.copies) damage(page, copy);
  return true;
}

// The lines below a row, with the heights at which the next row begins: where no lines part the columns, white is
// between both.
std::vector<std::pair<const DKVisual*, double>> findClosing(const VNKColumnFlow& state, int tableRow) {
  std::vector<const VNKFlowItem*> items;
  constexpr double kNone = -1e9;
  double lowest = 1e9, next = kNone;
  for (const VNKFlowSheet& sheet : state.sheets) {
    for (const VNKFlowColumn& column : sheet.columns) {
      for (const VNKFlowItem& item : column.items) {
        if (item.tableRow == tableRow + 1) next = std::max(next, item.box.top);
        if (item.tableRow != tableRow) continue;
        items.push_back(&item);
        lowest = std::min(lowest, item.box.bottom);
      }
    }
  }
  // If the row ends at 500 and the next begins at 494, white is 6, and a line at 500 is paired
  // with 494. Without a next row, or if both overlap, it is 0.
  const double white = next > kNone ? std::max(lowest - next, 0.0) : 0;
  std::vector<std::pair<const DKVisual*, double>> lines;
  for (const VNKFlowItem* item : items) {
    // Only what begins no more than a point above the row's lowest edge passes as a line; the
    // ground of a cell begins higher.
    if (item->text || item->box.top > lowest + 1) continue;
    for (const DKVisual* each : item->Shown())
      if (each->kind == DKVisualKind::Path)
        lines.emplace_back(each, rectCentre(dkPathGetBounds(static_cast<const DKPathObject*>(each)->path)).y - white);
  }
  return lines;
}

void Mover::Close(const VNKFlowRoom& room) {
  VNKColumnFlow& state = *story_.flow;
  for (const auto& [spot, rows] : room.rows) {
    const std::vector<VNKFlowBand> bands = vnkFlowFindBands(rows);
    for (std::size_t i = 0; i < bands.size(); ++i) {
      // A row that follows another one in the same column has its line above it already.
      if (bands[i].tableRow < 0 || (i > 0 && bands[i - 1].tableRow >= 0)) continue;
      DKPage* page = state.sheets[spot.sheet].page;
      for (const auto& [line, y] : findClosing(state, bands[i].tableRow - 1)) {
        DKVisual* copy = dkVisCopyToPage(page, line);
        DKGroup* root = dkPageGetContent(page)->root;
        // The copy is drawn over what the page holds by now, so the items have to be in place
        // before.
        if (dkVisInsertAfter(page, root, root->last, copy)) return vnkErrorClear();
        state.closing.emplace_back(page, copy);
        // This keeps the distance to the row: a line at 500 paired with 494 goes up 206 for a row
        // that begins at 700, and stands at 706.
        transform(page, copy, {rows[bands[i].rows.front()].by.x, bands[i].box.top - y});
      }
    }
  }
}

void Mover::DropClosing() {
  // The list is emptied first, so a line that cannot be removed is not tried again in the next
  // run.
  for (const auto& [page, line] : std::exchange(story_.flow->closing, {})) {
    damage(page, line);
    if (dkPageRemoveVisObject(page, line)) vnkErrorClear();
  }
}

// `row.by` counts from where the item belongs, Put from where it stood at first, and `off` lies
// between: -30 and -10 make -40.
Point placeOf(const VNKFlowRow& row) {
  return {row.by.x + row.item->off.x, row.by.y + row.item->off.y};
}

// Objects are numbered in drawing order, page after page, so items of one home page stay together.
// Equal numbers keep the order of the room.
void sortAsDrawn(std::vector<std::pair<const VNKFlowRow*, DKPage*>>& going) {
  std::unordered_map<const DKVisual*, std::size_t> order;
  std::unordered_set<const DKPage*> known;
  for (const auto& [row, page] : going) {
    if (!known.insert(row->item->home).second) continue;
    const DKGroup* root = dkPageGetContent(row->item->home)->root;
    for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) order.emplace(each, order.size());
  }
  const auto placeOf = [&order](const VNKFlowItem& item) {  // a field has no objects
    return item.objects.empty() ? 0 : order[item.objects.front()];
  };
  std::ranges::stable_sort(going, {}, [&placeOf](const auto& each) { return placeOf(*each.first->item); });
}

}  // namespace

VNKFlowSteps vnkFlowMoveItems(DKTLStory& story, const VNKFlowRoom& room) {
  VNKColumnFlow& state = *story.flow;
  Mover mover(story);
  mover.DropClosing();
  std::vector<std::pair<const VNKFlowRow*, DKPage*>> going, there;
  std::unordered_set<const DKPage*> fuller;
  for (const auto& [spot, rows] : room.rows) {
    DKPage* page = state.sheets[spot.sheet].page;
    for (const VNKFlowRow& row : rows) {
      if (!row.item) continue;
      if (row.item->home == page) {
        mover.Put(*row.item, page, placeOf(row));
      } else if (row.item->page == page) {
        there.emplace_back(&row, page);
      } else {
        going.emplace_back(&row, page);
        fuller.insert(page);
      }
    }
  }
  // What arrives comes behind or over what is there already, as it was drawn: a ground stays behind its text.
  for (const auto& [row, page] : there) {
    // Copies that stay could not get between those that arrive. If a page shows A and C and B
    // comes, A and C are taken back and all three are copied in drawing order. A copy is also made
    // anew when its item's growth has changed since.
    if (fuller.contains(page) || !row->item->IsLongerBy(row->item->copied)) mover.TakeBack(*row->item);
    going.emplace_back(row, page);
  }
  if (!fuller.empty()) sortAsDrawn(going);
  for (const auto& [row, page] : going) mover.Put(*row->item, page, placeOf(*row));
  for (VNKFlowSheet& sheet : state.sheets)
    for (VNKFlowColumn& column : sheet.columns)
      for (VNKFlowItem& item : column.items)
        if (item.placed == VNKFlowPlaced::Foot)
          mover.Put(item, item.home, {0, column.lift - item.down});
        else if (!column.Moves(item))
          mover.Put(item, item.home, item.off);
  mover.Close(room);
  return mover.Take();
}

VNKFlowSteps vnkFlowMoveItemsBack(DKTLStory& story) {
  Mover mover(story);
  mover.DropClosing();
  for (VNKFlowSheet& sheet : story.flow->sheets)
    for (VNKFlowColumn& column : sheet.columns)
      for (VNKFlowItem& item : column.items) {
        // This has to come before Put, which stretches an item at home to what `longer` says.
        item.longer.Clear();
        mover.Put(item, item.home, {});
      }
  return mover.Take();
}
