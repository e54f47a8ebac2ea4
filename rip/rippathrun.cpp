/*
 * Follows the chain of visuals from a filled path for as long as the next one is also a plain fill
 * in the same colour family, with the same sequence of path operators and nearly the same grey.
 * The last path of that run is returned, or the first visual itself if it is no such fill.
 */
#include "rip/rippathrun.h"

#include <algorithm>
#include <cmath>

#include "dkd/content/dkcolour.h"

namespace {

constexpr int kFewest = 50;           // paths behind the first one
constexpr float kTolerance = 0.005f;  // between the greys of two that follow each other
constexpr float kSame = 1e-6f;

const DKPathObject* filledPath(const DKVisual* visual) {
  if (!visual || visual->kind != DKVisualKind::Path) return nullptr;
  const auto* path = static_cast<const DKPathObject*>(visual);
  return path->fill && !path->stroke && !path->gstate->fill.isPattern() ? path : nullptr;
}

float greyOf(const DKPathObject* path) {
  const DKRGB c = path->gstate->fill.rgb();
  return 0.3f * c.r + 0.59f * c.g + 0.11f * c.b;
}

// Operators alone are compared, in number and order; the points may differ.
bool sameShape(const DKPath& a, const DKPath& b) {
  return std::equal(a.ops, a.ops + a.opCount, b.ops, b.ops + b.opCount);
}

}  // namespace

const DKVisual* ripCollapsePathRun(const DKVisual* first, bool& blend) {
  blend = false;
  const DKPathObject* start = filledPath(first);
  if (!start) return first;
  float grey = greyOf(start);
  int count = 0;
  bool differs = false;
  const DKVisual* last = first;
  while (const DKPathObject* next = filledPath(last->next)) {
    // Measured against the path just before, so a run may drift far: 200 steps of 0.004 add up to
    // 0.8.
    const float difference = std::fabs(greyOf(next) - grey);
    if (difference > kTolerance || next->gstate->fill.space->family != start->gstate->fill.space->family ||
        !sameShape(next->path, start->path))
      break;
    differs |= difference > kSame;
    grey = greyOf(next);
    last = next;
    ++count;
  }
  // The first path is not counted, so a blend takes 51 paths, and at least one step between them
  // that is more than rounding.
  blend = differs && count >= kFewest;
  return last;
}
