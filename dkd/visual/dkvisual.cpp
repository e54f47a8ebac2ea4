/*
 * Keeps the tree of page objects linked and their boxes current, and translates blend modes to and
 * from names. Siblings form a chain in both directions, with the group holding its ends, so each
 * linking function mends the neighbours or the group's `first` and `last`. Linking doesn't touch
 * boxes; dkVisUpdateBounds does that for one object and reads the stored boxes of a group's
 * objects, so inner objects have to be updated before the groups around them.
 */
#include "dkd/visual/dkvisual.h"

#include <algorithm>

#include "dkd/visual/dkdrawnletters.h"
#include "dkd/visual/dktextchars.h"

DKVisual* dkVisGetNextInTree(const DKVisual* visual, const DKGroup* root) {
  if (visual->kind == DKVisualKind::Group) {
    if (DKVisual* first = static_cast<const DKGroup*>(visual)->first) return first;
  }
  // An object without a follower climbs until a group has one. Reaching `root` ends the walk
  // before its own siblings are looked at. Texts in `clipTexts` aren't visited, as only `first`
  // and `next` are followed.
  while (visual && visual != root) {
    if (visual->next) return visual->next;
    visual = visual->parent;
  }
  return nullptr;
}

void dkGroupAppend(DKGroup* group, DKVisual* visual) {
  visual->parent = group;
  visual->prev = group->last;
  visual->next = nullptr;
  (group->last ? group->last->next : group->first) = visual;
  group->last = visual;
}

// The object must not be linked elsewhere any more: its old neighbours aren't mended here, see
// dkVisRemove.
void dkVisLinkAfter(DKGroup* group, DKVisual* after, DKVisual* visual) {
  visual->parent = group;
  visual->prev = after;
  visual->next = after ? after->next : group->first;
  (visual->next ? visual->next->prev : group->last) = visual;
  (after ? after->next : group->first) = visual;
}

void dkVisRemove(DKVisual* visual) {
  DKGroup* group = visual->parent;
  // The outermost group has no parent, so there is nothing to take it out of.
  if (!group) return;
  (visual->prev ? visual->prev->next : group->first) = visual->next;
  (visual->next ? visual->next->prev : group->last) = visual->prev;
}

// ---- Bounds

Rect dkPathGetBounds(const DKPath& path) {
  if (path.pointCount == 0) return {};
  // Starts at the first point, not at an empty box, which could draw the origin in.
  Rect box{path.points[0].y, path.points[0].x, path.points[0].y, path.points[0].x};
  for (std::uint32_t i = 1; i < path.pointCount; ++i) rectAddPoint(box, path.points[i]);
  return box;
}

// Mitres may reach far beyond the line.
static double strokeReach(const DKGState& state, const DKMatrix& pen) {
  double sx, sy;
  dkMatrixGetScale(pen, sx, sy);
  // A mitre may reach the limit times half the width: width 2, limit 10 and a pen of scale 1 give
  // 2 * 10 / 2 + 1 = 11 points. For other joins 1.5 also covers the corners of square caps, at
  // about 1.41 half widths.
  const double join = state.lineJoin == 0 ? std::max(1.0, state.miterLimit) : 1.5;
  return state.lineWidth * std::max(sx, sy) * join / 2 + 1;
}

static Rect textBounds(const DKText* text) {
  Rect box;
  bool any = false;
  dkTextForEachChar(text, [&](const DKPlacedChar& c) {
    const Rect cell = dkTextGetCellBox(text, c);
    box = any ? rectUnion(box, cell) : cell;
    any = true;
  });
  return box;
}

static Rect contentBounds(const DKVisual* first) {
  Rect box;
  bool any = false;
  for (const DKVisual* each = first; each; each = each->next) {
    if (each->kind == DKVisualKind::Mark) continue;
    box = any ? rectUnion(box, each->bbox) : each->bbox;
    any = true;
  }
  return box;
}

void dkVisUpdateBounds(DKVisual* visual) {
  static const Quad kUnitSquare{{{0, 0}, {0, 1}, {1, 1}, {1, 0}}};
  switch (visual->kind) {
    case DKVisualKind::Path: {
      const auto* object = static_cast<const DKPathObject*>(visual);
      visual->bbox = dkPathGetBounds(object->path);
      if (!object->stroke) break;
      const double reach = strokeReach(*object->gstate, object->pen);
      rectGrow(visual->bbox, reach, reach);
      break;
    }
    case DKVisualKind::Text:
      visual->bbox = textBounds(static_cast<const DKText*>(visual));
      break;
    case DKVisualKind::Image:
      visual->bbox = rectFromQuad(dkQuadTransform(kUnitSquare, static_cast<const DKImage*>(visual)->matrix));
      break;
    case DKVisualKind::Group: {
      const auto* group = static_cast<const DKGroup*>(visual);
      // A clip takes the box of its path, however far its content reaches beyond it. One made of
      // texts takes the box of these, and other groups that of their objects.
      const bool clips = group->type == DKGroup::Type::Clip && !group->clipTexts;
      visual->bbox =
          clips ? dkPathGetBounds(group->path) : contentBounds(group->clipTexts ? group->clipTexts : group->first);
      break;
    }
    default:
      break;
  }
}

// In the order of DKBlend, as the position is cast to the enum and back.
static constexpr std::string_view kBlendNames[] = {
    "Normal",    "Multiply",  "Screen",     "Overlay",   "Darken", "Lighten",    "ColorDodge", "ColorBurn",
    "HardLight", "SoftLight", "Difference", "Exclusion", "Hue",    "Saturation", "Color",      "Luminosity"};

DKName dkBlendGetName(DKBlend blend) {
  return dkNameCreate(kBlendNames[static_cast<std::size_t>(blend)]);
}

DKBlend dkBlendFromName(const DKObj& value) {
  if (const DKArray* list = value.asArray()) {
    for (std::uint32_t i = 0; i < list->count; ++i) {
      const DKBlend blend = dkBlendFromName(dkArrayGet(list, i));
      // An unknown name comes back as Normal too, so the list goes on: Foo, Multiply gives
      // Multiply.
      if (blend != DKBlend::Normal) return blend;
    }
    return DKBlend::Normal;
  }
  for (std::size_t i = 0; value.asName() && i < std::size(kBlendNames); ++i) {
    if (value.name->view() == kBlendNames[i]) return static_cast<DKBlend>(i);
  }
  return DKBlend::Normal;
}
