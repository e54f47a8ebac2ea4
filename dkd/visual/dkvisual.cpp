#include "dkd/visual/dkvisual.h"

#include "dkd/object/dkobj.h"

DKVisual* dkVisGetNextInTree(const DKVisual* visual, const DKGroup* root) {
  if (visual->kind == DKVisualKind::Group) {
    if (DKVisual* first = static_cast<const DKGroup*>(visual)->first) return first;
  }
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

void dkVisRemove(DKVisual* visual) {
  DKGroup* group = visual->parent;
  if (!group) return;
  (visual->prev ? visual->prev->next : group->first) = visual->next;
  (visual->next ? visual->next->prev : group->last) = visual->prev;
}

DKBlend dkBlendFromName(const DKObj& value) {
  static constexpr std::string_view kNames[] = {
      "Normal",    "Multiply",  "Screen",     "Overlay",   "Darken", "Lighten",    "ColorDodge", "ColorBurn",
      "HardLight", "SoftLight", "Difference", "Exclusion", "Hue",    "Saturation", "Color",      "Luminosity"};
  if (const DKArray* list = value.asArray()) {
    for (std::uint32_t i = 0; i < list->count; ++i) {
      const DKBlend blend = dkBlendFromName(dkArrayGet(list, i));
      if (blend != DKBlend::Normal) return blend;
    }
    return DKBlend::Normal;
  }
  for (std::size_t i = 0; value.asName() && i < std::size(kNames); ++i) {
    if (value.name->view() == kNames[i]) return static_cast<DKBlend>(i);
  }
  return DKBlend::Normal;
}
