#include "corvan2/doc/items/plainboxes.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"
#include "dkd/visual/dkpathshape.h"
#include "dkd/visual/dkvisual.h"

std::optional<VNKPlainBox> vnkGetPlainBox(const DKVisual* visual, const Rect& seen) {
  constexpr double kStraight = 0.8;  // of its edge; the rest are the corners
  constexpr std::ptrdiff_t kCorners = 4;
  if (visual->kind != DKVisualKind::Path) return {};
  const auto& object = *static_cast<const DKPathObject*>(visual);
  const DKGState& state = *object.gstate;
  if (!object.fill || object.stroke || state.fill.isPattern() || state.fillAlpha < 1 || state.softMask ||
      state.blend != DKBlend::Normal)
    return {};
  const DKPath& path = object.path;
  const std::uint8_t* end = path.ops + path.opCount;
  const std::ptrdiff_t curves = std::count(path.ops, end, DKPath::Curve);
  const Rect own = dkPathGetBounds(path);
  const double width = std::min(own.width(), own.height()), height = std::max(own.width(), own.height());
  if (std::count(path.ops, end, DKPath::Move) != 1 || curves > kCorners ||
      !vnkIsNear(width, std::min(seen.width(), seen.height())) ||
      !vnkIsNear(height, std::max(seen.width(), seen.height())))
    return {};
  double straight = 0;
  dkPathForEachRule(path, [&](Point from, Point to) {
    const auto isEdge = [](double a, double b, double first, double last) {
      return vnkIsNear(a, b) && (vnkIsNear(a, first) || vnkIsNear(a, last));
    };
    if (isEdge(from.x, to.x, own.left, own.right) || isEdge(from.y, to.y, own.bottom, own.top))
      straight += std::fabs(from.x - to.x) + std::fabs(from.y - to.y);
  });
  const double edge = 2 * (width + height);
  if (straight < kStraight * edge) return {};
  return VNKPlainBox{seen, state.fill.rgb(), curves == kCorners ? (edge - straight) / (2 * kCorners) : 0};
}
