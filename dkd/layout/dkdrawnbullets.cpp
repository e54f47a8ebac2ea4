/*
 * Recognises small paths and drawn letters that look like bullets or boxes to tick, and pairs them
 * with the first lines of paragraphs. For each frame that needs it, the marks of its page are
 * collected once, turned into the frame's upright space and sorted by height, so that a line can
 * look up the one to its left. The pairs are then compared with each other to settle where further
 * lines begin and which level an item has. A paragraph takes a pair over as list properties, after
 * which the mark itself can be hidden.
 */
#include "dkd/layout/dkdrawnbullets.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "dkd/document/dkpage.h"
#include "dkd/document/dktag.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfield.h"
#include "dkd/layout/dkpagepaths.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/visual/dkdrawnletters.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvistags.h"

// Also serves as a mark: a sign equal to this one gets other size limits in FindBefore and the
// test for form fields.
static constexpr istrview kToTick = u"\u2610";
static constexpr double kSame = 0.5;  // points

// A square that stands on a corner.
static bool isDiamond(const DKPathObject* path) {
  constexpr double kOff = 0.1;  // of its width
  if (!dkPathHasFourCorners(path->path)) return false;
  const Rect box = dkPathGetBounds(path->path);
  const double off = kOff * box.width();
  // Each corner must lie near one middle line of the box and half a width from the other. In a box
  // 10 wide, the corner (5, 10) gives 0 and 5 and passes; the corner (0, 0) of an upright square
  // gives 5 and 5 and fails. A box without width fails too, since nothing is less than 0.
  return std::all_of(path->path.points, path->path.points + 4, [&](Point corner) {
    const double x = std::fabs(corner.x - (box.left + box.right) / 2);
    const double y = std::fabs(corner.y - (box.bottom + box.top) / 2);
    return std::min(x, y) < off && std::fabs(std::max(x, y) - box.width() / 2) < off;
  });
}

// The letter that a path looks like; empty when it is no bullet.
static istrview signOf(const DKPathObject* path) {
  const std::uint8_t* end = path->path.ops + path->path.opCount;
  const bool round = std::find(path->path.ops, end, DKPath::Curve) != end;
  const bool sides = std::find(path->path.ops, end, DKPath::Line) != end;  // between round corners
  if (path->fill && isDiamond(path)) return u"\u2666";
  // Fill goes before stroke, so a shape painted with both counts as a solid bullet and not as a
  // box to tick.
  if (path->fill) return round ? u"\u2022" : dkPathIsRectangle(path->path) ? u"\u25AA" : u"";
  if (!path->stroke) return {};
  if (round) return sides ? kToTick : u"\u25E6";
  return dkPathIsRectangle(path->path) ? kToTick : u"";
}

// Fields that are drawn stay where they are.
static bool hasField(DKPage* page, const Rect& place) {
  // Both rectangles are in the space of the page, so callers pass the bbox of the object and not
  // the upright box. Widgets without a readable rectangle are passed over.
  return std::ranges::any_of(dkPageGetWidgets(page), [&place](const DKDict* widget) {
    Rect box;
    return dkAnnotGetRect(widget, box) && rectOverlap(box, place);
  });
}

// Whether the structure of the document says so.
static bool isLabel(const DKPage* page, const DKVisual* drawn) {
  static const DKName kLabel = dkNameCreate("Lbl");
  const DKDict* element = dkVisFindTag(page, drawn);
  return element && dkTagIs(page->doc, element, kLabel);
}

DKTLBulletPaths::DKTLBulletPaths(DKPage* page, const DKMatrix& turn) : page_(page) {
  DKMatrix upright;
  // Without an inverse the list stays empty, and FindBefore then finds nothing.
  if (!calcInverseMatrix(upright, turn)) return;
  for (DKPathObject* path : dkPageGetPaths(page)) {
    // Bullets are about as wide as high; the half point is absolute, whatever the size of the
    // text.
    if (path->hidden || std::fabs(path->bbox.width() - path->bbox.height()) > kSame) continue;
    const istrview sign = signOf(path);
    if (sign.empty()) continue;
    paths_.push_back({path, sign, dkRectTransform(dkPathGetBounds(path->path), upright)});  // without room for mitres
  }
  for (DKText* text : dkPageGetDrawnBullets(page))
    if (!text->hidden) paths_.push_back({text, dkDrawnLetterGetBullet(text), dkRectTransform(text->bbox, upright)});
  // FindBefore searches by halves and depends on this order.
  std::ranges::stable_sort(paths_, {}, &DKTLBulletPath::Middle);
}

// With a size of 10 and a line that begins at (100, 500), the middle must lie from 501 to 506 and
// the right edge from 75 to 100. The width may be 1.5 to 6, or 6 to 12 for a box to tick. Of
// several that fit, the lowest is returned, not the nearest.
const DKTLBulletPath* DKTLBulletPaths::FindBefore(Point begin, double size) const {
  constexpr double kSmallest = 0.15, kLargest = 0.6, kFarthest = 2.5;  // ems; the last: from its text
  constexpr double kLeastToTick = 0.6, kLargestToTick = 1.2;           // likewise
  constexpr double kLowest = 0.1, kHighest = 0.6;                      // its middle over the baseline
  const auto lowest = std::ranges::lower_bound(paths_, begin.y + kLowest * size, {}, &DKTLBulletPath::Middle);
  for (auto each = lowest; each != paths_.end() && each->Middle() <= begin.y + kHighest * size; ++each) {
    const bool toTick = each->sign == kToTick;
    const double width = each->box.width();
    if (each->box.right <= begin.x && each->box.right >= begin.x - kFarthest * size &&
        width >= (toTick ? kLeastToTick : kSmallest) * size && width <= (toTick ? kLargestToTick : kLargest) * size &&
        (hasOthersBelow(*each) || isLabel(page_, each->drawn)) && !(toTick && hasField(page_, each->drawn->bbox)))
      return &*each;
  }
  return nullptr;
}

// Or above it.
bool DKTLBulletPaths::hasOthersBelow(const DKTLBulletPath& bullet) const {
  // The bullet is in the list too, but its distance to itself is 0 and so never more than its
  // height. Copies painted over each other do not vouch for one another for the same reason.
  return std::ranges::any_of(paths_, [&bullet](const DKTLBulletPath& each) {
    return each.sign == bullet.sign && std::fabs(each.box.left - bullet.box.left) <= kSame &&
           std::fabs(each.box.width() - bullet.box.width()) <= kSame &&
           std::fabs(each.Middle() - bullet.Middle()) > bullet.box.height();
  });
}

std::vector<DKTLDrawnBullet> dkTLFindDrawnBullets(const DKTLStory& story, bool onlyHanging) {
  constexpr double kStep = 2, kBelowBullet = 2;  // points
  std::vector<DKTLDrawnBullet> found;
  std::vector<DKTLDrawnBullet> notHanging;         // of paragraphs whose other lines begin elsewhere
  std::map<std::uint32_t, DKTLBulletPaths> paths;  // by frame
  for (std::uint32_t para = 0; para < story.paras.size(); ++para) {
    if (story.paras[para].props.list != DKTLList::None) continue;
    const std::size_t number = dkTLLineOf(story, {dkTLParaStart(story, para), false});
    const DKTLLine& line = story.lines[number];
    const DKTLGalley& galley = story.galleys[line.galley];
    // Such a line gives no place on the page to look beside.
    if (line.texts.empty() || line.flags & DKTL_LINE_OVERSET) continue;
    // try_emplace builds the collection only for a frame not met before; later paragraphs of that
    // frame use it again.
    const DKTLBulletPaths& drawn = paths.try_emplace(line.galley, galley.page, galley.turn).first->second;
    const DKTLBulletPath* bullet = drawn.FindBefore({line.x, line.y}, line.size);
    if (!bullet) continue;
    const double text = line.x - galley.box.left;
    found.push_back({para, bullet->drawn, bullet->sign, bullet->box.left - galley.box.left, text, text});
    // Only a second line of the same paragraph in the same frame can show another beginning.
    // Without one, the start stays at the text for now.
    if (number + 1 == story.lines.size() || story.lines[number + 1].first >= story.paras[para].end ||
        story.lines[number + 1].galley != line.galley || std::fabs(story.lines[number + 1].x - line.x) <= kSame)
      continue;
    notHanging.push_back(found.back());
    notHanging.back().start = story.lines[number + 1].x - galley.box.left;
  }
  // Items with the same sign, bullet edge and text edge are taken as one kind, so an item of a
  // single line learns its start from a longer one. With a bullet at 10 and text at 28, further
  // lines at 11 set the start to 11 for all of that kind. Further lines at 40 drop the whole kind
  // if onlyHanging is set, and otherwise set the start to 40.
  const auto goesOnElsewhere = [&notHanging, onlyHanging](DKTLDrawnBullet& each) {
    for (const DKTLDrawnBullet& other : notHanging) {
      if (each.sign != other.sign || std::fabs(each.first - other.first) > kSame ||
          std::fabs(each.text - other.text) > kSame)
        continue;
      if (onlyHanging && std::fabs(other.start - other.first) > kBelowBullet) return true;
      each.start = other.start;
    }
    return false;
  };
  std::erase_if(found, goesOnElsewhere);
  // Levels are counted over the whole story, after the removal, so dropped items leave no gap.
  // Edges at 10, 10.4 and 28 become the steps 5, 5 and 14, and so the levels 1, 1 and 2.
  std::set<long> levels;
  for (const DKTLDrawnBullet& each : found) levels.insert(std::lround(each.first / kStep));
  for (DKTLDrawnBullet& each : found)
    each.level =
        static_cast<std::uint8_t>(1 + std::distance(levels.begin(), levels.find(std::lround(each.first / kStep))));
  return found;
}

void dkTLTakeDrawnBullet(const DKTLDrawnBullet& bullet, DKTLParaProps& props) {
  props.list = DKTLList::Bullets;
  props.level = bullet.level;
  props.first = bullet.first;
  props.start = bullet.start;
  // When further lines begin left of the text, the start no longer marks where the first words go,
  // so a tab does. Otherwise the tabs stay as they were.
  if (bullet.start < bullet.text) props.tabs = {DKTLTab{bullet.text}};
}

// Ask before dkTLDrawnBulletHide: that clears the fill flag, and a filled path would then give its
// stroke colour. The reference points into the graphics state of the object.
const DKColour& dkTLDrawnBulletGetColour(const DKVisual* drawn) {
  const bool strokes = drawn->kind == DKVisualKind::Path && !static_cast<const DKPathObject*>(drawn)->fill;
  return strokes ? drawn->gstate->stroke : drawn->gstate->fill;
}

// The object stays where it is and merely paints nothing, so pointers to it remain valid. A path
// hidden so has neither fill nor stroke, and signOf no longer takes it for a bullet.
void dkTLDrawnBulletHide(DKPage* page, DKVisual* drawn) {
  if (drawn->kind == DKVisualKind::Text)
    static_cast<DKText*>(drawn)->pieceCount = 0;
  else
    static_cast<DKPathObject*>(drawn)->fill = static_cast<DKPathObject*>(drawn)->stroke = false;
  dkVisSetChanged(page, drawn);
}
