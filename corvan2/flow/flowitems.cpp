#include "corvan2/flow/flowitems.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkplaces.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstory.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkattached.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvismove.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

class Mover {
 public:
  explicit Mover(DKTLStory& story) : story_(story) {}

  void Put(VNKFlowItem& item, DKPage* page, Point by);
  /// Takes it from another page, so that it can be put there behind or over what has come since.
  void TakeBack(VNKFlowItem& item) {
    comeBack(item);
    item.page = item.home;
    item.moved = item.own;
  }
  VNKFlowSteps Take() { return std::move(steps_); }

 private:
  void damage(DKPage* page, const DKVisual* visual);
  void transform(DKPage* page, DKVisual* visual, Point by);
  void leave(VNKFlowItem& item);
  void comeBack(VNKFlowItem& item);
  void stretch(VNKFlowItem& item);
  bool copyTo(VNKFlowItem& item, DKPage* page);

  DKTLStory& story_;
  VNKFlowSteps steps_;
};

// Tags belong to the page that they were made for.
static void dropMarks(DKVisual* copy) {
  while (copy && copy->kind == DKVisualKind::Group && static_cast<DKGroup*>(copy)->type == DKGroup::Type::Clip) {
    DKVisual* inside = nullptr;
    for (DKVisual *each = static_cast<DKGroup*>(copy)->first, *next; each; each = next) {
      next = each->next;
      each->kind == DKVisualKind::Mark ? dkVisRemove(each) : void(inside = each);
    }
    copy = inside;
  }
}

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

void Mover::transform(DKPage* page, DKVisual* visual, Point by) {
  damage(page, visual);
  if (dkVisualTransform(page, visual, dkMatrixTranslation(by.x, by.y))) return vnkErrorClear();
  damage(page, visual);
}

// Texts stay where they were, without letters, and other objects without being seen.
void Mover::leave(VNKFlowItem& item) {
  for (DKVisual* each : item.objects) {
    damage(item.home, each);
    each->excluded = true;
    if (each->kind == DKVisualKind::Text) {
      auto* text = static_cast<DKText*>(each);
      item.pieces.emplace_back(std::exchange(text->pieces, nullptr), std::exchange(text->pieceCount, 0));
    }
    dkVisSetChanged(item.home, each);
    steps_.gone.insert(each);
  }
}

void Mover::comeBack(VNKFlowItem& item) {
  for (DKVisual* copy : std::exchange(item.copies, {})) {
    damage(item.page, copy);
    if (dkPageRemoveVisObject(item.page, copy)) vnkErrorClear();
    steps_.gone.insert(copy);
  }
  auto pieces = item.pieces.begin();
  for (DKVisual* each : item.objects) {
    each->excluded = false;
    if (each->kind == DKVisualKind::Text) {
      auto* text = static_cast<DKText*>(each);
      std::tie(text->pieces, text->pieceCount) = *pieces++;
    }
    dkVisSetChanged(item.home, each);
    damage(item.home, each);
  }
  item.pieces.clear();
}

void Mover::Put(VNKFlowItem& item, DKPage* page, Point by) {
  const Point step{by.x - item.moved.x, by.y - item.moved.y};
  const bool stays = item.page == page;
  if (item.page == item.home) stretch(item);
  if (stays && std::hypot(step.x, step.y) < kFlowSame) return;
  if (!stays) {
    if (item.page != item.home) comeBack(item);
    if (page != item.home && !copyTo(item, page)) return;
    if (page != item.home) leave(item);
  }
  const bool own = page == item.home;
  for (DKVisual* each : own ? item.objects : item.copies) {
    transform(page, each, stays ? step : Point{by.x - item.own.x, by.y - item.own.y});
    steps_.moved[each] = step;
  }
  for (DKDict* annot : item.annots) {
    dkAnnotMove(annot, dkMatrixTranslation(step.x, step.y));
    if (!stays) moveToPage(annot, item.page, page);
    Rect rect;
    if (dkAnnotGetRect(annot, rect)) dkTLAddDamage(story_, page, rect, true);
  }
  if (own) item.own = by;
  item.page = page;
  item.moved = by;
}

// What stands above the text that grew stays.
void Mover::stretch(VNKFlowItem& item) {
  if (std::fabs(item.longer - item.stretched) < kFlowSame) return;
  auto* path = static_cast<DKPathObject*>(item.objects[0]);
  const std::uint32_t count = path->path.pointCount;
  if (item.points.size() != count) {
    item.points.assign(path->path.points, path->path.points + count);
    for (Point& point : item.points) point = {point.x - item.own.x, point.y - item.own.y};
  }
  damage(item.home, path);
  const DKAttachedOff attached(item.home, path);
  auto* points = dkPageGetContent(item.home)->pool.NewArray<Point>(count);
  for (std::uint32_t i = 0; i < count; ++i) {
    const Point& from = item.points[i];
    points[i] = {from.x + item.own.x, from.y + item.own.y};
    for (const auto& [at, by] : item.longerAt)
      if (from.y + item.off.y < at) points[i].y -= by;
  }
  path->path.points = points;
  dkVisUpdateBounds(path);
  dkVisSetChanged(item.home, path);
  damage(item.home, path);
  item.stretched = item.longer;
}

bool Mover::copyTo(VNKFlowItem& item, DKPage* page) {
  DKGroup* root = dkPageGetContent(page)->root;
  // What a clip cuts is cut there too.
  std::vector<DKVisual*> objects = item.objects;
  if (dkVisListLeaveClips(item.home, objects)) return vnkErrorClear(), false;
  // Lines of the story may have come there first, which stand on grounds and not under them.
  const auto known = std::find(story_.homePages.begin(), story_.homePages.end(), page);
  const DKVisual* home = nullptr;
  if (known != story_.homePages.end() && !item.text) home = story_.homes[known - story_.homePages.begin()];
  for (const DKVisual* each : objects) {
    DKVisual* copy = dkVisCopyToPage(page, each);
    dropMarks(copy);
    if (dkVisInsertAfter(page, root, home && home->parent == root ? home->prev : root->last, copy))
      return vnkErrorClear(), false;
    item.copies.push_back(copy);
  }
  return true;
}

void sortAsDrawn(std::vector<std::pair<const VNKFlowRow*, DKPage*>>& going) {
  std::unordered_map<const DKVisual*, std::size_t> order;
  std::unordered_set<const DKPage*> known;
  for (const auto& [row, page] : going) {
    if (!known.insert(row->item->home).second) continue;
    const DKGroup* root = dkPageGetContent(row->item->home)->root;
    for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) order.emplace(each, order.size());
  }
  std::stable_sort(going.begin(), going.end(), [&order](const auto& a, const auto& b) {
    return order[a.first->item->objects.front()] < order[b.first->item->objects.front()];
  });
}

Point placeOf(const VNKFlowRow& row) {
  return {row.by.x + row.item->off.x, row.by.y + row.item->off.y};
}

}  // namespace

VNKFlowSteps vnkFlowMoveItems(DKTLStory& story, const VNKFlowRoom& room) {
  VNKColumnFlow& state = *story.flow;
  Mover mover(story);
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
    if (fuller.contains(page)) mover.TakeBack(*row->item);
    going.emplace_back(row, page);
  }
  if (!fuller.empty()) sortAsDrawn(going);
  for (const auto& [row, page] : going) mover.Put(*row->item, page, placeOf(*row));
  for (VNKFlowSheet& sheet : state.sheets)
    for (VNKFlowColumn& column : sheet.columns)
      for (VNKFlowItem& item : column.items)
        if (item.placed == VNKFlowPlaced::Foot) mover.Put(item, item.home, {0, column.lift - item.down});
  return mover.Take();
}

VNKFlowSteps vnkFlowMoveItemsBack(DKTLStory& story) {
  Mover mover(story);
  for (VNKFlowSheet& sheet : story.flow->sheets) {
    for (VNKFlowColumn& column : sheet.columns) {
      for (VNKFlowItem& item : column.items) {
        item.longer = 0;
        item.longerAt.clear();
        mover.Put(item, item.home, {});
      }
    }
  }
  return mover.Take();
}
