#include "corvan2/flow/tree/stripmoves.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "corvan2/flow/state/flowheads.h"
#include "corvan2/flow/tree/moveobjects.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkplaces.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkpathshape.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvismove.h"
#include "dkd/visual/dkvistags.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"

namespace {

constexpr double kLeast = 0.02, kSame = 1.5;  // points

// The outermost one around an object. Browsers make forms of what is see-through.
DKGroup* findForm(const DKVisual* visual) {
  DKGroup* form = dkVisGetFormGroup(visual);
  while (form && dkVisGetFormGroup(form)) form = dkVisGetFormGroup(form);
  return form;
}

bool isMoved(const VNKPageStrip& strip, std::size_t i) {
  const VNKStripThing& thing = strip.things()[i];
  const VNKStripItem& item = strip.items()[i];
  return thing.page != item.page || std::fabs(thing.at - item.at) >= kLeast;
}

using Damage = std::function<void(DKPage* page, const Rect& area, bool annots)>;

// Soft shadows end where their shape does.
bool isSoftShadow(const DKPathObject* path) {
  return path->fill && path->gstate->softMask && dkPathIsRectangle(path->path);
}

class Mover {
 public:
  Mover(const VNKPageStrip& strip, const std::unordered_set<const DKVisual*>& own, const Damage& damage)
      : strip_(strip), own_(own), damage_(damage) {}

  VNKStripMoved Run() {
    makePages();
    moveAnnots();
    for (const VNKStripNotes::Way& way : strip_.rules()) moveRule(way);
    // What is drawn comes below the words that go with it.
    for (const std::size_t i : findDrawn()) isGround(i) ? moveGround(i) : moveWhole(i);
    for (std::size_t i = 0; i < strip_.things().size(); ++i)
      if (item(i).pieces.empty() && !item(i).line) moveWhole(i);
    takePagesOut();
    strip_.Note(result_.pages);
    return std::move(result_);
  }

 private:
  const VNKStripThing& thing(std::size_t i) const { return strip_.things()[i]; }
  const VNKStripItem& item(std::size_t i) const { return strip_.items()[i]; }
  // Also what is no higher than a row, and gets higher with that.
  bool isGround(std::size_t i) const {
    const double high = thing(i).to - thing(i).from;
    return thing(i).kind == VNKStripKind::Ground ||
           (item(i).pieces.size() == 1 && std::fabs(high - item(i).pieces.front().box.height()) > kLeast);
  }
  DKPage* page(int number) const { return result_.pages[static_cast<std::size_t>(number)]; }

  // All that is no text, from the undermost one up: a picture may lie on its frame, or the other way round.
  std::vector<std::size_t> findDrawn() const {
    std::unordered_map<const DKVisual*, std::size_t> order;
    for (const VNKStripPage& each : strip_.pages().all) {
      const DKGroup* root = dkPageGetContent(each.page)->root;
      for (const DKVisual* next = root->first; next; next = dkVisGetNextInTree(next, root))
        order.emplace(next, order.size());
    }
    std::vector<std::size_t> drawn;
    for (std::size_t i = 0; i < strip_.things().size(); ++i)
      if (!item(i).pieces.empty()) drawn.push_back(i);
    std::ranges::stable_sort(drawn, {}, [&](std::size_t i) { return order[item(i).pieces.front().visual]; });
    return drawn;
  }

  void makePages() {
    int last = 0;
    for (const VNKStripThing& each : strip_.things()) last = std::max(last, each.last);
    for (const VNKStripPage& each : strip_.pages().all) result_.pages.push_back(each.page);
    while (std::ssize(result_.pages) <= last) {
      DKPage* before = result_.pages.back();
      DKPage* page = dkDocInsertPageLike(before->doc, dkDocFindPage(before->doc, before->ref) + 1, before);
      result_.made.push_back(page);
      result_.pages.insert(result_.pages.end(), static_cast<std::size_t>(strip_.pages().columns), page);
    }
  }

  // Such as the last one, when its text has gone back.
  void takePagesOut() {
    while (strip_.IsEmptied(result_.pages.back())) {
      DKPage* page = result_.pages.back();
      const auto first = std::ranges::find(result_.pages, page);
      if (first == result_.pages.begin()) break;
      dkDocSetPageApart(page);
      result_.pages.erase(first, result_.pages.end());
    }
  }

  void note(DKPage* page, const DKVisual* visual) const {
    Rect area = visual->bbox;
    rectGrow(area, 2, 2);
    damage_(page, area, false);
  }

  void change(DKPage* page, DKVisual* visual, const DKMatrix& matrix) const {
    note(page, visual);
    if (dkVisualTransform(page, visual, matrix)) return vnkErrorClear();
    note(page, visual);
  }

  Point moveOf(std::size_t i) const {
    const double top = strip_.pages().TopOf(thing(i).page) - strip_.pages().TopOf(item(i).page);
    return {strip_.pages().LeftOf(thing(i).page) - strip_.pages().LeftOf(item(i).page), top + item(i).at - thing(i).at};
  }

  // On its own paper it comes below what was drawn on it, for that may go along later. What cuts it comes, too: each
  // side of a border may be all of that, seen through a clip.
  DKVisual* copyTo(DKPage* from, DKPage* to, DKVisual* visual, Point by, const DKVisual* next = nullptr) const {
    DKVisual* copy = dkVisCopySeen(from, to, visual);
    DKGroup* root = dkPageGetContent(to)->root;
    const DKVisual* above = visual;
    while (above->parent && above->parent != root) above = above->parent;
    if (!above->parent) above = next;
    if (dkVisInsertAfter(to, above ? above->parent : root, above ? above->prev : root->last, copy))
      return vnkErrorClear(), nullptr;
    dkVisSetTag(to, copy, dkVisFindTag(from, visual));
    change(to, copy, dkMatrixTranslation(by.x, by.y));
    while (copy->kind == DKVisualKind::Group && static_cast<DKGroup*>(copy)->type == DKGroup::Type::Clip)
      copy = static_cast<DKGroup*>(copy)->first;
    return copy;
  }

  // The line above footnotes comes with the first ones of a page, and goes with the last ones.
  void moveRule(const VNKStripNotes::Way& way) {
    for (DKVisual* each : way.node->visuals)
      if (way.to >= 0)
        copyTo(page(way.from), page(way.to), each,
               {strip_.pages().LeftOf(way.to) - strip_.pages().LeftOf(way.from), way.up});
      else
        remove(page(way.from), each);
  }

  void remove(DKPage* from, DKVisual* visual) {
    note(from, visual);
    if (dkPageRemoveVisObject(from, visual)) vnkErrorClear();
    result_.gone.insert(visual);
  }

  // Whether a line between two rows is parted from the upper one, which then has one, too.
  bool endsRowAbove(std::size_t i) const {
    const VNKStripThing& rule = thing(i);
    if (!vnkStripIsRule(rule) || rule.page == 0) return false;
    const auto isAbove = [&rule](const VNKStripThing& each) {
      return each.kind != VNKStripKind::Ground && each.page == rule.page && (each.at + each.end) / 2 < rule.at - kLeast;
    };
    if (std::ranges::any_of(strip_.things(), isAbove)) return false;
    return std::ranges::any_of(strip_.things(), [&rule](const VNKStripThing& side) {
      return side.to - side.from > kVNKNodeThin && side.right - side.left < kVNKNodeThin && side.page < rule.page &&
             side.to > rule.from - kVNKNodeThin && side.left > rule.left - kSame && side.right < rule.right + kSame;
    });
  }

  // Whether the next page begins with the row below a line, and has none there.
  bool beginsRowBelow(std::size_t i) const {
    const VNKStripThing& rule = thing(i);
    const auto next = static_cast<std::size_t>(rule.page) + 1;
    return vnkStripIsRule(rule) && next < result_.pages.size() &&
           std::fabs(rule.at - strip_.GetEnd(rule.page)) < kLeast && !hasHead(rule.page + 1) &&
           std::ranges::any_of(strip_.things(), [&](const VNKStripThing& side) {
             return side.kind == VNKStripKind::Ground && side.page <= rule.page && side.last > rule.page &&
                    side.left > rule.left - kSame && side.right < rule.right + kSame;
           });
  }

  // Whether it has that of a table that goes on there.
  bool hasHead(int number) const { return number < std::ssize(strip_.pages().all) && strip_.pages()[number].head; }

  // With the forms around some of them, each only once.
  std::vector<DKVisual*> asWholes(const std::vector<DKVisual*>& objects) {
    std::vector<DKVisual*> wholes;
    for (DKVisual* each : objects) {
      DKGroup* form = findForm(each);
      if (!form || forms_.insert(form).second) wholes.push_back(form ? form : each);
    }
    return wholes;
  }

  // What comes from the pages before is drawn before all that was there, as it is read. Words stand on their ground.
  const DKVisual* findAbove(std::size_t i) const {
    const VNKStripThing* text = thing(i).kind == VNKStripKind::Line ? &thing(i) : nullptr;
    return thing(i).page > item(i).page ? strip_.FindNext(page(thing(i).page), text) : nullptr;
  }

  void moveWhole(std::size_t i) {
    std::vector<DKVisual*> objects;
    for (DKVisual* each : item(i).pieces.empty() ? item(i).node->visuals : std::vector{item(i).pieces.front().visual})
      if (!own_.contains(each) && !own_.contains(vnkGetTextOfShadow(page(item(i).page), each))) objects.push_back(each);
    if (!objects.empty()) std::ranges::copy(item(i).node->blanks, std::back_inserter(objects));
    DKPage* from = page(item(i).page);
    const Point by = moveOf(i);
    if (beginsRowBelow(i))
      for (DKVisual* each : objects) copyTo(from, page(thing(i).page + 1), each, {0, item(i).at});
    if (page(thing(i).page) == from) {
      if (std::fabs(by.x) + std::fabs(by.y) < kLeast) return;
      for (DKVisual* each : asWholes(objects)) change(from, each, dkMatrixTranslation(by.x, by.y));
      for (const DKVisual* each : objects) {
        result_.moved[each].x += by.x;
        result_.moved[each].y += by.y;
      }
      return;
    }
    DKPage* to = page(thing(i).page);
    if (endsRowAbove(i)) {
      for (DKVisual* each : objects)
        copyTo(from, page(thing(i).page - 1), each, {0, item(i).at - strip_.GetEnd(thing(i).page - 1)});
      // The head of the table has its own line there.
      if (hasHead(thing(i).page)) {
        for (DKVisual* each : objects) remove(from, each);
        return;
      }
    }
    for (const DKVisual* each : objects) note(from, each);
    // There they are drawn in this order, and words stand on their ground.
    std::ranges::stable_partition(objects, [](const DKVisual* each) { return each->kind != DKVisualKind::Text; });
    DKVisAway away;
    const std::vector<DKVisual*> wholes = asWholes(objects);
    if (dkVisMoveToPage(from, to, wholes, dkMatrixTranslation(by.x, by.y), findAbove(i), away)) return vnkErrorClear();
    for (std::size_t j = 0; j < away.copies.size(); ++j) dkVisSetTag(to, away.copies[j], dkVisFindTag(from, wholes[j]));
    for (const DKVisual* each : away.copies) note(to, each);
    result_.gone.insert(objects.begin(), objects.end());
    result_.reached.insert(to);
  }

  // What cuts an object at its own edges, such as the shape of a card with round corners, goes with these.
  void reshapeClips(DKPage* page, const DKVisual* visual, const Rect& box, double up, double down) {
    DKPageContent* content = dkPageGetContent(page);
    for (DKGroup* clip = visual->parent; clip; clip = clip->parent) {
      if (clip->type != DKGroup::Type::Clip || clip->path.pointCount == 0 || dkVisIsFormBox(clip)) continue;
      const DKPath& old = clip->path;
      const Rect own = dkPathGetBounds(old);
      const auto isOf = [&](double Rect::*edge) {
        return std::fabs(own.*edge - box.*edge) < kSame &&
               !(content->window && std::fabs(own.*edge - (*content->window).*edge) < kSame);
      };
      const double head = isOf(&Rect::top) ? up : 0, foot = isOf(&Rect::bottom) ? down : 0;
      if ((head == 0 && foot == 0) || !reshaped_.insert(clip).second) continue;
      Point* points = content->pool.NewArray<Point>(old.pointCount);
      const double middle = rectCentre(own).y;
      for (std::uint32_t i = 0; i < old.pointCount; ++i)
        points[i] = {old.points[i].x, old.points[i].y + (old.points[i].y > middle ? head : foot)};
      dkClipSetPoints(page, clip, points);
    }
  }

  // A path may have all lines of a table: each of them goes with the text below it, or with the foot.
  double wayOfLine(const DKPage* own, const Rect& path, double y, double foot) const {
    double highest = -HUGE_VAL, way = foot;
    for (std::size_t i = 0; i < strip_.things().size(); ++i) {
      const VNKStripItem& each = item(i);
      if (!each.node || each.node->kind != VNKNodeKind::Text || page(each.page) != own) continue;
      const Rect& text = each.node->box;
      if (text.top > y + kSame || text.top < highest || text.bottom < path.bottom || !rectOverlapX(text, path))
        continue;
      highest = text.top;
      way = thing(i).page == each.page ? moveOf(i).y : foot;
    }
    return way;
  }

  // Brings an object with this box into another one. Its upper and its lower half keep their shape.
  void reshape(DKPage* page, DKVisual* visual, const Rect& box, const Rect& now) {
    if (const double aside = now.left - box.left; std::fabs(aside) >= kLeast) {
      change(page, visual, dkMatrixTranslation(aside, 0));
      return reshape(page, visual, {box.top, now.left, box.bottom, now.right}, now);
    }
    const double up = now.top - box.top, down = now.bottom - box.bottom;
    if (std::fabs(up) < kLeast && std::fabs(down) < kLeast) return;
    if (std::fabs(up - down) < kLeast) return change(page, visual, dkMatrixTranslation(0, up));
    if (visual->kind != DKVisualKind::Path || isSoftShadow(static_cast<const DKPathObject*>(visual))) {
      const double part = now.height() / std::max(box.height(), kLeast);
      return change(page, dkVisWithOwnClip(visual), {1, 0, 0, part, 0, now.bottom - part * box.bottom});
    }
    auto* path = static_cast<DKPathObject*>(visual);
    if (path->fill && path->gstate->fill.isPattern() && std::fabs(up) >= kLeast) {  // which begins with its upper edge
      change(page, visual, dkMatrixTranslation(0, up));
      return reshape(page, visual, {box.top + up, box.left, box.bottom + up, box.right}, now);
    }
    vnkGroundFillHoles(page, path);
    reshapeClips(page, path, box, up, down);
    const DKPath& old = path->path;
    constexpr std::uint32_t kMostOfBox = 16;  // points
    constexpr int kMostSides = 4;
    const double middle = rectCentre(box).y;
    Point* points = dkPageGetContent(page)->pool.NewArray<Point>(old.pointCount);
    const PathStats stats = pathSegmentStats(old);
    const bool isTable = !stats.curved() && (old.pointCount > kMostOfBox || stats.lines > kMostSides);
    std::map<double, double> ways;  // by height; many points share one
    for (std::uint32_t i = 0; i < old.pointCount; ++i) {
      const auto [x, y] = old.points[i];
      const auto [way, isNew] = ways.try_emplace(y, y > middle ? up : down);
      if (isNew && isTable && y < box.top - kSame && y > box.bottom + kSame)
        way->second = wayOfLine(page, box, y, down);
      points[i] = {x, y + way->second};
    }
    note(page, path);
    dkPathReshape(page, path, points);
    note(page, path);
  }

  // How far below the head of a page a line at the side of rows ends that go on: with the last line between them.
  double findEndOfRows(const VNKStripThing& side, int number) const {
    double end = 0;
    if (strip_.pages().browser) return strip_.GetEnd(number);  // which is that of the page
    for (std::size_t i = 0; i < strip_.things().size(); ++i) {
      const VNKStripThing& rule = thing(i);
      if (!vnkStripIsRule(rule) || rule.left > side.right + kSame || rule.right < side.left - kSame) continue;
      if (rule.page == number) end = std::max(end, rule.at + rule.to - rule.from);
      if (rule.page == number + 1 && endsRowAbove(i)) return strip_.GetEnd(number);
    }
    return end > 0 ? end : strip_.GetEnd(number);
  }

  void moveGround(std::size_t i) {
    const VNKStripThing& ground = thing(i);
    std::vector<VNKStripItem::Piece> pieces = item(i).pieces;
    const bool isCut = pieces.size() > 1;
    if (!isCut && findForm(pieces.front().visual) && isMoved(strip_, i)) return moveWhole(i);
    const auto placeOn = [&](int number, const VNKStripItem::Piece& piece) {
      const Rect& was = piece.box;
      const double top = strip_.pages().TopOf(number), end = strip_.pages().FootOf(number);
      const bool isCutSide = number < ground.last && ground.right - ground.left < kVNKNodeThin;
      const double foot = isCutSide ? top - findEndOfRows(ground, number) : end;
      const double aside = strip_.pages().LeftOf(number) - strip_.pages().LeftOf(piece.page);
      Rect now{was.top, was.left + aside, was.bottom, was.right + aside};
      const double over = piece.page == number ? piece.over : 0;
      now.top = number == ground.page                          ? top - ground.at + over
                : over > 0 || std::fabs(was.top - top) < kSame ? was.top
                                                               : top;
      now.bottom = number == ground.last ? top - ground.end : std::fabs(was.bottom - foot) < kSame ? was.bottom : foot;
      // It may reach beyond the text of its page.
      if (std::fabs(now.top - was.top) < kLeast && ground.end >= top - end - kLeast && was.bottom < end)
        now.bottom = was.bottom;
      return now;
    };
    const VNKStripItem::Piece model = pieces.front();
    const auto isNeeded = [&ground](int number) { return number >= ground.page && number <= ground.last; };
    for (int number = ground.page; number <= ground.last; ++number) {
      if (std::ranges::find(pieces, number, &VNKStripItem::Piece::page) != pieces.end()) continue;
      DKPage* to = page(number);
      // In the next column of its paper it stays below the words that stand on it.
      const auto same = std::ranges::find_if(
          pieces, [&](const VNKStripItem::Piece& each) { return !isNeeded(each.page) && page(each.page) == to; });
      if (same != pieces.end()) {
        reshape(to, same->visual, same->box, placeOn(number, *same));
        pieces.erase(same);
      } else if (DKVisual* copy = copyTo(page(model.page), to, model.visual, {},
                                         number > model.page ? strip_.FindNext(to) : nullptr)) {
        reshape(to, copy, model.box, placeOn(number, model));
      }
    }
    for (const VNKStripItem::Piece& piece : pieces)
      if (DKGroup* form = isCut ? findForm(piece.visual) : nullptr; form && !forms_.insert(form).second)
        continue;
      else if (isNeeded(piece.page))
        reshape(page(piece.page), form ? form : piece.visual, piece.box, placeOn(piece.page, piece));
      else
        remove(page(piece.page), piece.visual);
  }

  // Links and notes go with what they lie on.
  void moveAnnots() const {
    struct Way {
      DKDict* annot;
      DKPage *from, *to;
      Point by;
    };
    std::vector<Way> ways;
    for (int number = 0; number < std::ssize(strip_.pages().all); ++number) {
      DKPage* from = page(number);
      for (int i = 0; i < dkPageGetAnnotCount(from); ++i) {
        DKDict* annot = dkPageGetAnnot(from, i);
        Rect box;
        if (!annot || !dkAnnotGetRect(annot, box)) continue;
        const std::optional<std::size_t> under = findUnder(number, box);
        if (!under || item(*under).line) continue;
        const Point by = moveOf(*under);
        if (thing(*under).page != number || std::fabs(by.y) > kLeast)
          ways.push_back({annot, from, page(thing(*under).page), by});
      }
    }
    for (const Way& way : ways) {
      Rect box;
      dkAnnotGetRect(way.annot, box);
      damage_(way.from, box, true);
      dkAnnotMove(way.annot, dkMatrixTranslation(way.by.x, way.by.y));
      if (way.from != way.to) {
        dkPageDeleteAnnot(way.from, dkPageFindAnnot(way.from, way.annot), true);
        if (!way.annot->ref) dkDocAddObj(way.to->doc, DKObj(way.annot));
        dkPageAddAnnot(way.to, way.annot);
        if (dkDictFind(way.annot, DKN.P)) dkDictPut(way.annot, DKN.P, DKObj::Ref(way.to->ref));
      }
      if (dkAnnotGetRect(way.annot, box)) damage_(way.to, box, true);
    }
  }

  std::optional<std::size_t> findUnder(int number, const Rect& box) const {
    std::optional<std::size_t> under;
    for (std::size_t i = 0; i < strip_.things().size(); ++i) {
      const VNKStripItem& each = item(i);
      if (each.page != number || !each.node || thing(i).kind == VNKStripKind::Ground ||
          !rectHasPointTol(each.node->box, rectCentre(box), kSame))
        continue;
      if (!under || rectArea(each.node->box) < rectArea(item(*under).node->box)) under = i;
    }
    return under;
  }

  const VNKPageStrip& strip_;
  const std::unordered_set<const DKVisual*>& own_;
  const Damage& damage_;
  std::unordered_set<const DKGroup*> forms_;     ///< that have moved
  std::unordered_set<const DKGroup*> reshaped_;  ///< clips
  VNKStripMoved result_;
};

}  // namespace

// Several pages of a browser tell what it prints on each of them.
static bool canMakePages(const VNKPageStrip& strip) {
  const VNKStripPages& pages = strip.pages();
  const auto isMore = [&pages](const VNKStripThing& thing) { return thing.last >= std::ssize(pages.all); };
  return std::ranges::none_of(strip.things(), isMore) ||
         (pages.browser && dkDocGetPageCount(pages.all.back().page->doc) > 1) || !pages.ends;
}

// Whether all that is in forms goes with them, or none of it. Those of a ground that a page has cut get longer or lower
// with that, and so does all else that is drawn in them, such as round corners.
static bool keepsForms(const VNKPageStrip& strip, const std::unordered_set<const DKVisual*>& own) {
  struct Way {
    int pages;
    double down;
    bool asHigh, text;
  };
  std::unordered_map<const DKGroup*, std::vector<Way>> forms;
  std::unordered_set<const DKGroup*> cut;
  for (std::size_t i = 0; i < strip.things().size(); ++i) {
    const VNKStripItem& item = strip.items()[i];
    const VNKStripThing& thing = strip.things()[i];
    const std::vector<VNKStripItem::Piece>& pieces = item.pieces;
    if (item.line) continue;
    if (pieces.size() > 1 && thing.page == pieces.front().page && thing.last == pieces.back().page) {
      for (const VNKStripItem::Piece& piece : pieces) cut.insert(findForm(piece.visual));
      continue;
    }
    const double down = isMoved(strip, i) ? thing.at - item.at : 0;
    const bool asHigh = pieces.empty() || thing.kind != VNKStripKind::Ground ||
                        (pieces.size() == 1 && thing.last == thing.page &&
                         std::fabs(thing.end - thing.at - pieces.front().box.height()) < kLeast);
    for (const DKVisual* each : pieces.empty() ? item.node->visuals : std::vector{pieces.front().visual})
      if (const DKGroup* form = own.contains(each) ? nullptr : findForm(each))
        forms[form].push_back(
            {thing.page - item.page, down, asHigh || !isMoved(strip, i), each->kind != DKVisualKind::Path});
  }
  return std::ranges::all_of(forms, [&](const auto& form) {
    const std::vector<Way>& ways = form.second;
    const auto goesAlong = [&](const Way& way) {
      return way.asHigh && way.pages == ways.front().pages && std::fabs(way.down - ways.front().down) < kLeast;
    };
    const auto isOwn = [&form](const DKVisual* each) { return findForm(each) == form.first; };
    if (cut.contains(form.first)) return std::ranges::none_of(ways, &Way::text) && std::ranges::none_of(own, isOwn);
    const bool stays = ways.front().pages == 0 && ways.front().down == 0;
    return std::ranges::all_of(ways, goesAlong) && (stays || std::ranges::none_of(own, isOwn));
  });
}

bool vnkStripCanMove(const VNKPageStrip& strip, const std::unordered_set<const DKVisual*>& own) {
  return canMakePages(strip) && keepsForms(strip, own);
}

VNKStripMoved vnkStripMove(const VNKPageStrip& strip, const std::unordered_set<const DKVisual*>& own,
                           const std::function<void(DKPage* page, const Rect& area, bool annots)>& damage) {
  return Mover(strip, own, damage).Run();
}

void vnkStripCopyHeads(const VNKPageStrip& strip, const VNKStripMoved& moved) {
  std::unordered_set<const DKVisual*> text;  // which is no head, wherever it stands
  const auto take = [&text](const VNKNode& node) { text.insert(node.visuals.begin(), node.visuals.end()); };
  for (const VNKStripPage& each : strip.pages().all) vnkNodeForEach(*each.tree.root, take);
  for (DKPage* page : moved.made) vnkPageCopyHeads(page, text);
}
