/*
 * Keeps an object in a marked group with a filled path below it and a stroked path above it, and
 * tells these parts by the mark together with their position. partsOf reads a group, place shapes
 * a path around what quadOf measures, link puts it into the tree, and say writes the mark anew.
 * While an object changes, takeOff unlinks the paths and parks them in the document's cache, from
 * where putOn takes them to fit and link them again.
 */
#include "dkd/visual/dkborder.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <utility>

#include "dkd/document/dkpage.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkerror.h"

namespace {

const DKName kBorder = dkNameCreate("Border"), kBackground = dkNameCreate("Background");

DKPathObject* asPath(DKVisual* visual) {
  return visual && visual->kind == DKVisualKind::Path ? static_cast<DKPathObject*>(visual) : nullptr;
}

// Marks among the children are passed over, since parts are told by position; a group of marks
// alone gives nullptr.
DKVisual* firstObject(const DKGroup* group) {
  DKVisual* each = group->first;
  while (each && each->kind == DKVisualKind::Mark) each = each->next;
  return each;
}

DKVisual* lastObject(const DKGroup* group) {
  DKVisual* each = group->last;
  while (each && each->kind == DKVisualKind::Mark) each = each->prev;
  return each;
}

// What such a group holds, where the file says so and it is true.
struct Parts {
  DKPathObject* background = nullptr;
  DKVisual* object = nullptr;
  DKPathObject* border = nullptr;
};

Parts partsOf(const DKGroup* group) {
  const DKDict* marks = dkGroupGetProperties(group);
  Parts parts;
  parts.object = firstObject(group);
  // The entry alone is not enough: the lowest object must be a path too, else it counts as the
  // object itself. With Background 2 and Border 1 in the mark, the row path, text, path is read as
  // ground, object and frame.
  if (dkDictGetInt(marks, kBackground) == DKFrame::Background && asPath(parts.object)) {
    parts.background = asPath(parts.object);
    do parts.object = parts.object->next;
    while (parts.object && parts.object->kind == DKVisualKind::Mark);
  }
  if (dkDictGetInt(marks, kBorder) == DKFrame::Border && lastObject(group) != parts.object)
    parts.border = asPath(lastObject(group));
  return parts;
}

bool isGroup(const DKVisual* visual) {
  return dkGroupGetMarkType(visual) == kBorder && partsOf(static_cast<const DKGroup*>(visual)).object;
}

// The group around an object, or the object itself when it is one.
DKGroup* groupOf(DKVisual* visual) {
  if (isGroup(visual)) return static_cast<DKGroup*>(visual);
  // The group holds the object together with its own clips, so the search starts from those. A
  // border or ground gives nullptr here, as it is not the framed object.
  DKGroup* around = dkVisWithOwnClip(visual)->parent;
  return around && isGroup(around) && !dkPathIsBorder(visual) ? around : nullptr;
}

// The mark is begun anew, so both flags count at each call; one left out is gone from the mark.
void say(DKPage* page, DKGroup* group, bool border, bool background) {
  DKDict* marks = dkGroupSetMarkType(page, group, kBorder);
  if (border) dkDictPut(marks, kBorder, DKObj(int{DKFrame::Border}));
  if (background) dkDictPut(marks, kBackground, DKObj(int{DKFrame::Background}));
}

// ---- The paths

// An object as it is seen, turned like it.
Quad seenQuad(const DKVisual* object) {
  const DKGroup* clip = object->kind == DKVisualKind::Group ? static_cast<const DKGroup*>(object) : nullptr;
  while (clip && clip->type == DKGroup::Type::Clip && firstObject(clip) && firstObject(clip) == lastObject(clip)) {
    object = firstObject(clip);
    clip = object->kind == DKVisualKind::Group ? static_cast<const DKGroup*>(object) : nullptr;
  }
  return dkVisGetSeenQuad(object);
}

// Texts of several lines are as many objects, some of which may be empty.
Quad quadOf(const Parts& parts) {
  Quad all{};
  for (const DKVisual* each = parts.object; each && each != parts.border; each = each->next) {
    if (each->kind == DKVisualKind::Mark) continue;
    const Quad quad = seenQuad(each);
    if (!rectIsEmpty(rectFromQuad(quad))) quadUnion(all, Quad(all), quad);
  }
  return all;
}

// A border lies half its width outside.
void place(DKPage* page, DKPathObject* path, const Quad& frame) {
  static constexpr std::uint8_t kOps[] = {DKPath::Move, DKPath::Line, DKPath::Line, DKPath::Line, DKPath::Close};
  const double reach = path->stroke ? dkVisGetLineWidth(path) / 2 : 0;
  Point* points = dkPageGetContent(page)->pool.NewArray<Point>(4);
  for (int i = 0; i < 4; ++i) {
    const auto outward = [&](Point other) {
      const double length = pointsDistance(other, frame.p[i]);
      return length > 0 ? Point{(frame.p[i].x - other.x) / length, (frame.p[i].y - other.y) / length} : Point();
    };
    // Along both edges, so far that the corner stays sharp on slanted frames too.
    const Point a = outward(frame.p[(i + 1) % 4]), b = outward(frame.p[(i + 3) % 4]);
    // With both edges pushed out by reach, the corner moves by reach / sine along each. For a
    // width of 2 and a right angle that is 1 / 1, so a corner at (10, 20) with neighbours to the
    // right and above goes to (9, 19); at 30 degrees it is 1 / 0.5 = 2. Nearly flat corners take
    // plain reach, or the division would throw them far off.
    const double sine = std::abs(a.x * b.y - a.y * b.x), by = sine > 0.01 ? reach / sine : reach;
    points[i] = {frame.p[i].x + (a.x + b.x) * by, frame.p[i].y + (a.y + b.y) * by};
  }
  path->path = {kOps, points, 5, 4};
  path->pen = {};
  dkVisUpdateBounds(path);
}

// The path gets colours and a width but no shape yet: place and link must follow. They tell border
// from ground by the stroke flag set here.
DKPathObject* makePath(DKPage* page, const DKGroup* group, const DKFrame& frame) {
  VNKChain& pool = dkPageGetContent(page)->pool;
  const bool border = frame.kind == DKFrame::Border;
  const double grey = border || !frame.white ? 0 : 1;
  auto* state = pool.New<DKGState>();
  state->fill = state->stroke = dkPageMakeColour(page, DKColourSpace::Family::Gray, &grey);
  state->lineWidth = std::max(frame.width, 0.0);
  auto* path = pool.New<DKPathObject>();
  path->kind = DKVisualKind::Path;
  path->gstate = state;
  path->layer = group->layer;
  path->stroke = border;
  path->fill = !border;
  return path;
}

void link(DKGroup* group, DKPathObject* path) {
  dkVisLinkAfter(group, path->stroke ? group->last : nullptr, path);
  dkVisUpdateBounds(group);
}

// ---- While the object changes

// The paths of groups whose object is being changed.
struct TakenOff {
  std::unordered_map<const DKGroup*, Parts> parts;
};

DKVisual* getObject(const DKGroup* group) {
  return partsOf(group).object;
}

void takeOff(DKPage* page, DKGroup* group) {
  const Parts parts = partsOf(group);
  for (DKPathObject* path : {parts.background, parts.border}) {
    if (path) dkVisRemove(path);
  }
  // The mark still names the parts while they are off. partsOf would then take an object that is a
  // path for its ground, so putOn relies on what is kept here.
  dkDocCache<TakenOff>(page->doc).parts[group] = parts;
}

// Needs a takeOff of the same group before it, since the entry is handed over by extract and used
// without a test.
void putOn(DKPage* page, DKGroup* group) {
  const auto taken = dkDocCache<TakenOff>(page->doc).parts.extract(group);
  // Neither path is linked at this moment, so the row from the object to the last sibling is
  // measured.
  const Quad frame = quadOf({nullptr, taken.mapped().object, nullptr});
  for (DKPathObject* path : {taken.mapped().background, taken.mapped().border}) {
    if (!path) continue;
    place(page, path, frame);
    link(group, path);
  }
}

}  // namespace

const DKAttachedKind kBorders{kBorder, getObject, takeOff, putOn};

int dkVisAddBorderBackground(DKPage* page, DKVisual* visual, const DKFrame& frame, DKVisual*& added) {
  DKGroup* group = groupOf(visual);
  if (!group) {
    DKVisual* const unit = dkVisWithOwnClip(visual);
    if (const int error = dkGroupCreate(page, unit, unit, group)) return error;
    // Only the Type at first: with Background already said, partsOf would take an object that is a
    // path for the ground.
    say(page, group, false, false);
  }
  const Parts parts = partsOf(group);
  if (DKPathObject* old = frame.kind == DKFrame::Border ? parts.border : parts.background) dkVisRemove(old);
  DKPathObject* path = makePath(page, group, frame);
  place(page, path, quadOf(partsOf(group)));
  link(group, path);
  // The other kind is carried over: a ground added to a framed object leaves Border in the mark.
  say(page, group, parts.border || frame.kind == DKFrame::Border,
      parts.background || frame.kind == DKFrame::Background);
  dkVisSetChanged(page, group);
  added = group;
  return 0;
}

// Whether a text goes on with the one before it: it stands in the same line, or in the next one.
static bool goesOn(const DKVisual* before, const DKVisual* text) {
  Rect near = rectFromQuad(dkVisGetSeenQuad(before));
  const Rect box = rectFromQuad(dkVisGetSeenQuad(text));
  // Half the smaller of the two heights: for 12 and 10 it is 5, so a text 8 points away starts a
  // new unit.
  const double gap = std::min(near.height(), box.height()) / 2;
  rectGrow(near, gap, gap);
  return rectOverlap(near, box);
}

int dkVisListAddFrame(DKPage* page, std::vector<DKVisual*> objects, const DKFrame& frame, DKVisual*& unit) {
  unit = objects[0];
  if (objects.size() > 1) {
    DKGroup* group = nullptr;
    // Each gives up its own frame of this kind first, and the list takes what is left, since the
    // old group may be dissolved.
    for (DKVisual*& each : objects) {
      if (const int error = dkVisRemoveBorderBackground(page, each, frame.kind, each)) return error;
    }
    if (const int error = dkVisListGather(page, objects)) return error;
    if (const int error = dkGroupCreate(page, objects.front(), objects.back(), group)) return error;
    say(page, group, false, false);
    unit = group;
  }
  return dkVisAddBorderBackground(page, unit, frame, unit);
}

int dkVisListAddBackground(DKPage* page, const std::vector<DKVisual*>& texts, const DKFrame& frame,
                           std::vector<DKVisual*>& groups) {
  for (std::size_t first = 0, end = 0; first < texts.size(); first = end) {
    // A run has at least one text and grows while neighbours go on. If only the second and third
    // of four are apart, two units of two come out. On an error the units made before it stay, in
    // groups too.
    for (end = first + 1; end < texts.size() && goesOn(texts[end - 1], texts[end]);) ++end;
    const auto begin = texts.begin();
    DKVisual* unit = nullptr;
    const std::vector<DKVisual*> lines(begin + static_cast<std::ptrdiff_t>(first),
                                       begin + static_cast<std::ptrdiff_t>(end));
    if (const int error = dkVisListAddFrame(page, lines, frame, unit)) return error;
    groups.push_back(unit);
  }
  return 0;
}

bool dkVisFitBorder(DKPage* page, const DKVisual* text, Rect& area) {
  bool any = false;
  // Goes from the inside out, so an outer frame is measured after the inner ones have been fitted.
  for (DKGroup* group = text->parent; group; group = group->parent) {
    if (!isGroup(group)) continue;
    const Parts parts = partsOf(group);
    const Quad frame = quadOf(parts);
    for (DKPathObject* path : {parts.background, parts.border}) {
      if (!path) continue;
      const Rect before = path->bbox;
      place(page, path, frame);
      if (rectEqual(before, path->bbox)) continue;
      area = any ? rectUnion(area, rectUnion(before, path->bbox)) : rectUnion(before, path->bbox);
      any = true;
    }
    // Once an inner frame has changed, the framed groups further out are marked too, even if their
    // own paths stay.
    if (any) dkVisSetChanged(page, group);
  }
  return any;
}

int dkVisRemoveBorderBackground(DKPage* page, DKVisual* visual, DKFrame::Kind kind, DKVisual*& left) {
  left = visual;
  DKGroup* group = groupOf(visual);
  if (!group || !dkVisHasBorderBackground(group, kind)) return 0;
  if (const int error = dkPageCheckEditable(page, group)) return error;
  const Parts parts = partsOf(group);
  dkVisRemove(kind == DKFrame::Border ? parts.border : parts.background);
  // parts still points to the path just removed, hence the test of the kind.
  const bool border = parts.border && kind != DKFrame::Border;
  const bool background = parts.background && kind != DKFrame::Background;
  left = border || background ? group : dkVisWithoutBorder(group);
  say(page, group, border, background);
  dkVisUpdateBounds(group);
  dkVisSetChanged(page, group);
  return border || background ? 0 : dkGroupDissolve(page, group);
}

bool dkVisHasBorderBackground(const DKVisual* visual, DKFrame::Kind kind) {
  const DKGroup* group = groupOf(const_cast<DKVisual*>(visual));
  if (!group) return false;
  const Parts parts = partsOf(group);
  return kind == DKFrame::Border ? parts.border : parts.background;
}

double dkVisGetBorderWidth(const DKVisual* visual) {
  const DKGroup* group = groupOf(const_cast<DKVisual*>(visual));
  const DKPathObject* border = group ? partsOf(group).border : nullptr;
  return border ? dkVisGetLineWidth(border) : 0;
}

const DKColour* dkVisGetBackgroundColour(const DKVisual* visual) {
  const DKGroup* group = groupOf(const_cast<DKVisual*>(visual));
  const DKPathObject* background = group ? partsOf(group).background : nullptr;
  return background ? &background->gstate->fill : nullptr;
}

// Out of the clips that went with it, too.
DKVisual* dkVisWithoutBorder(DKVisual* visual) {
  if (!isGroup(visual)) return visual;
  DKVisual* object = partsOf(static_cast<DKGroup*>(visual)).object;
  // Unselectable groups on the way are opened at their first object: group, clip, picture gives
  // the picture.
  while (object && !dkVisIsSelectable(object) && object->kind == DKVisualKind::Group)
    object = firstObject(static_cast<DKGroup*>(object));
  return object ? object : visual;
}

// groupOf asks this, so it must not ask groupOf in turn.
bool dkPathIsBorder(const DKVisual* path) {
  if (path->kind != DKVisualKind::Path || !path->parent || dkGroupGetMarkType(path->parent) != kBorder) return false;
  const Parts parts = partsOf(path->parent);
  return path == parts.border || path == parts.background;
}
