/*
 * Turns the ascent, gap and descent of embedded TrueType fonts into the height of a line around
 * its baseline. The reach of a text scales them to points, and the edge of a node widens its box
 * by its texts.
 */
#include "corvan2/page/tree/linereach.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/tree/nodeslike.h"
#include "dkd/font/dkfontface.h"
#include "dkd/visual/dktextchars.h"

std::optional<VNKLineReach> vnkFontGetReach(const DKFont* font) {
  if (!font || !font->embedded() || !font->face() || !font->face()->isTrueType()) return {};
  const DKFaceMetrics metrics = font->face()->metrics();
  // Descent counts as negative below the baseline: ascent 0.9, gap 0.03 and descent -0.2 give 0.93
  // up and 0.2 down.
  if (metrics.ascent <= 0 || metrics.descent >= 0) return {};
  return VNKLineReach{metrics.ascent + std::max(metrics.gap, 0.0), -metrics.descent};
}

std::optional<VNKLineReach> vnkTextGetReach(const VNKNode& text) {
  std::optional<VNKLineReach> reach;
  for (const DKVisual* each : text.visuals) {
    if (each->kind != DKVisualKind::Text || vnkVisualGetLetters(each).empty()) continue;
    const auto* shown = static_cast<const DKText*>(each);
    const std::optional<VNKLineReach> own = vnkFontGetReach(shown->font);
    // One font without a reach leaves the whole line without one.
    if (!own) return {};
    const double size = std::min(shown->size * std::hypot(shown->matrix.c, shown->matrix.d), text.size);
    if (!reach) reach.emplace();
    reach->up = std::max(reach->up, own->up * size);
    reach->down = std::max(reach->down, own->down * size);
  }
  return reach;
}

double vnkNodeGetEdge(const VNKNode& node, bool head) {
  double edge = head ? node.box.top : node.box.bottom;
  // The ground or border of a card is its edge, whatever its texts reach.
  if (node.kind == VNKNodeKind::Card) return edge;
  for (const VNKNode* text : vnkNodeGetTexts(node))
    if (const std::optional<VNKLineReach> reach = vnkTextGetReach(*text))
      edge = head ? std::max(edge, text->base + reach->up) : std::min(edge, text->base - reach->down);
  return edge;
}
