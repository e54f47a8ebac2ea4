#include "corvan2/page/basics/unseen.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <span>

#include "corvan2/page/basics/alike.h"
#include "dkd/visual/dkpathgeom.h"

// Its corners may be round.
static bool isBox(const DKPathObject* path) {
  constexpr std::uint32_t kMost = 12;  // operators
  const std::span ops(path->path.ops, path->path.opCount);
  return dkPathIsRectangle(path->path) ||
         (ops.size() <= kMost && std::ranges::count(ops, DKPath::Move) == 1 && vnkVisualIsRuled(path));
}

bool vnkVisualHides(const DKVisual* visual) {
  const auto* path = visual->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(visual) : nullptr;
  return path && path->fill && path->gstate->fillAlpha > 0.9 && isBox(path);
}

// Some programs lay such a shape under each text.
static bool isClear(const DKVisual* visual) {
  const auto* path = visual->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(visual) : nullptr;
  const bool fills = !path || path->fill, strokes = path && path->stroke;
  return !(fills && visual->gstate->fillAlpha > 0) && !(strokes && visual->gstate->strokeAlpha > 0);
}

// Word processors colour a cell, and each of its paragraphs once more.
static bool isPartOfGround(const VNKDrawn& drawn, const std::vector<VNKDrawn>& all) {
  const auto isFilled = [](const DKVisual* visual) {
    return vnkVisualHides(visual) && !static_cast<const DKPathObject*>(visual)->stroke;
  };
  if (!isFilled(drawn.visual)) return false;
  const auto beneath = std::find_if(std::make_reverse_iterator(&drawn), std::make_reverse_iterator(all.data()),
                                    [&](const VNKDrawn& each) { return rectOverlap(each.box, drawn.box); });
  return beneath != std::make_reverse_iterator(all.data()) && isFilled(beneath->visual) &&
         rectInsideTol(drawn.box, beneath->box, kVNKSamePlace) &&
         dkColourEqual(beneath->visual->gstate->fill, drawn.visual->gstate->fill);
}

bool vnkIsUnseen(const VNKDrawn& drawn, const std::vector<VNKDrawn>& all) {
  constexpr float kPaper = 0.98F;
  const auto isPaper = [](const DKColour& colour) {
    if (colour.isPattern() || !colour.space) return false;
    const DKRGB rgb = colour.rgb();
    return std::min({rgb.r, rgb.g, rgb.b}) > kPaper;
  };
  // Outlines, too: some programs draw a white rim around each letter.
  const auto isWhite = [&isPaper](const DKVisual* visual) {
    const auto* path = visual->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(visual) : nullptr;
    return path && (path->fill || path->stroke) && (!path->fill || isPaper(path->gstate->fill)) &&
           (!path->stroke || isPaper(path->gstate->stroke));
  };
  if (isClear(drawn.visual) || isPartOfGround(drawn, all)) return true;
  if (!isWhite(drawn.visual)) return false;
  // Such as crop marks, which are one path around the page.
  const auto isOutline = [](const VNKDrawn& each) {
    const auto* path =
        each.visual->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(each.visual) : nullptr;
    return path && !path->fill && !vnkFindBar(path, each.box);
  };
  return std::none_of(all.data(), &drawn, [&](const VNKDrawn& beneath) {
    return rectOverlap(beneath.box, drawn.box) && !isWhite(beneath.visual) && !isOutline(beneath);
  });
}

std::optional<Rect> vnkFindBar(const DKVisual* visual, const Rect& seen) {
  constexpr double kLeast = 1.2, kLong = 20;  // points
  const auto* path = visual->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(visual) : nullptr;
  if (!path || !path->stroke || seen.height() > kLeast || seen.width() < kLong) return {};
  const double thick = path->gstate->lineWidth * std::hypot(path->pen.c, path->pen.d);
  if (thick < kLeast) return {};
  return Rect{seen.top + thick / 2, seen.left, seen.bottom - thick / 2, seen.right};
}
