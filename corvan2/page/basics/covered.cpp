#include "corvan2/page/basics/covered.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <ranges>
#include <unordered_map>
#include <vector>

#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkvisflags.h"
#include "dkd/visual/dkvisquery.h"

namespace {

bool isOpaque(const DKVisual* visual) {
  for (; visual; visual = visual->parent) {
    const DKGState* state = visual->gstate;
    if (state && (state->fillAlpha < 1 || state->softMask || state->blend != DKBlend::Normal)) return false;
  }
  return true;
}

bool covers(const DKVisual* visual) {
  if (visual->kind == DKVisualKind::Image) {
    const DKStream* stream = static_cast<const DKImage*>(visual)->stream;
    const auto has = [stream](DKName key) { return dkDictFind(stream->dict, key) != nullptr; };
    return stream && !has(DKN.SMask) && !has(DKN.Mask) && !has(DKN.ImageMask) && isOpaque(visual);
  }
  if (visual->kind != DKVisualKind::Path) return false;
  const auto* path = static_cast<const DKPathObject*>(visual);
  return path->fill && path->gstate && !path->gstate->fill.isPattern() && dkPathIsRectangle(path->path) &&
         isOpaque(visual);
}

// The box of a path has room for corners of its lines that may be far longer than those of a rectangle.
Rect boxOf(const DKVisual* visual) {
  return visual->kind == DKVisualKind::Path ? dkPathGetBounds(static_cast<const DKPathObject*>(visual)->path)
                                            : visual->bbox;
}

constexpr double kEdge = 0.5;  // points that letters may look out

// Boxes by the heights that they reach over: a page may have thousands.
class Boxes {
 public:
  void Add(const Rect& box) {
    for (int band = bandOf(box.bottom - kEdge); band <= bandOf(box.top + kEdge); ++band) bands_[band].push_back(box);
  }
  bool HasAll(std::initializer_list<Point> points) const {
    return std::ranges::all_of(points, [this](Point point) { return Has(point); });
  }

 private:
  bool Has(Point point) const {
    const auto band = bands_.find(bandOf(point.y));
    return band != bands_.end() &&
           std::ranges::any_of(band->second, [&](const Rect& box) { return rectHasPointTol(box, point, kEdge); });
  }

 private:
  static int bandOf(double y) {
    constexpr double kHeight = 20, kFarthest = 1000;  // points; bands, beyond which all are one
    return static_cast<int>(std::clamp(std::floor(y / kHeight), -kFarthest, kFarthest));
  }
  std::unordered_map<int, std::vector<Rect>> bands_;
};

}  // namespace

std::unordered_map<const DKVisual*, VNKCover> vnkPageFindCoveredTexts(DKPage* page) {
  constexpr double kLeast = 4;  // points; the smallest height that covers text
  std::vector<const DKVisual*> drawn;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if ((each->kind == DKVisualKind::Text || covers(each)) && !dkVisIsHidden(page, each)) drawn.push_back(each);
  std::unordered_map<const DKVisual*, VNKCover> found;
  Boxes above, boxes;
  for (const DKVisual* each : drawn | std::views::reverse) {
    Rect seen;
    if (!dkVisGetVisibleRect(page, each, seen) || !rectIntersect(seen, Rect(seen), boxOf(each))) continue;
    if (each->kind != DKVisualKind::Text) {
      if (seen.height() <= kLeast || seen.width() <= kLeast) continue;
      above.Add(seen);
      if (each->kind == DKVisualKind::Path) boxes.Add(seen);
      continue;
    }
    // Fonts leave white above and below their letters. Scans may come in strips, and text may lie across two of them.
    constexpr double kWhite = 0.2;  // of the height
    const double top = seen.top - kWhite * seen.height(), bottom = seen.bottom + kWhite * seen.height();
    const auto isUnder = [&](const Boxes& covers) {
      return covers.HasAll(
          {{seen.left, top}, {seen.right, top}, {seen.left, bottom}, {seen.right, bottom}, rectCentre(seen)});
    };
    if (isUnder(above)) found.emplace(each, isUnder(boxes) ? VNKCover::Box : VNKCover::Picture);
  }
  return found;
}
