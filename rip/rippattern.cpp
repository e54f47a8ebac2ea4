// Patterns: shadings, and little pages that are repeated over the plane.
#include <algorithm>
#include <cmath>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dkdictmatrix.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpatterns.h"
#include "rip/rippainter.h"
#include "rip/ripshading.h"

namespace {

std::size_t bytesOf(const RipBox& box, RipPixel pixel) {
  return static_cast<std::size_t>(box.width()) * static_cast<std::size_t>(box.height()) *
         static_cast<std::size_t>(pixel);
}

// One cell of a pattern, repeated over the plane.
class TilingSource : public RipSource {
 public:
  TilingSource(std::shared_ptr<RipSurface> cell, const DKMatrix& toCell, double stepX, double stepY, double scaleX,
               double scaleY)
      : cell_(std::move(cell)), toCell_(toCell), stepX_(stepX), stepY_(stepY), scaleX_(scaleX), scaleY_(scaleY) {}
  // Walks back from each device pixel to the cell, so a turned or slanted pattern needs no turned
  // cell. The nearest cell pixel is copied without mixing.
  void Fill(int x, int y, int count, std::uint8_t* pixels) override {
    const RipBox& box = cell_->box();
    const auto size = static_cast<std::size_t>(cell_->pixel());
    for (int i = 0; i < count; ++i, pixels += size) {
      Point p = dkPointTransform({x + i + 0.5, y + 0.5}, toCell_);
      // Brings the point into the first step, also from the negative side: with a step of 10, -3
      // gives floor(-0.3) = -1 and so 7.
      p.x -= std::floor(p.x / stepX_) * stepX_;
      p.y -= std::floor(p.y / stepY_) * stepY_;
      // Rounding can put a point that lies just below the step on the cell's far edge, which is
      // one pixel too far to read.
      const int cx = std::min(static_cast<int>(p.x * scaleX_), box.right - 1),
                cy = std::min(static_cast<int>(p.y * scaleY_), box.bottom - 1);
      const std::uint8_t* pixel = cell_->at(std::max(cx, 0), std::max(cy, 0));
      std::copy_n(pixel, size, pixels);
    }
  }

 private:
  std::shared_ptr<RipSurface> cell_;
  DKMatrix toCell_;
  double stepX_, stepY_, scaleX_, scaleY_;
};

constexpr double kFewTiles = 64;       // so many are drawn one by one, exactly
constexpr double kMostOverlaps = 100;  // of a row or column of boxes at one point
constexpr double kLargestCell = 4e6;   // pixels

// The part of a pattern's box that something is drawn in: boxes are often far larger.
Rect usedOf(const DKGroup* root, const Rect& box) {
  // Starts inside out, so that the first thing drawn sets the sides. If nothing is drawn it stays
  // so, and makeTiling's loops then run over no tile.
  Rect used = {box.bottom, box.right, box.top, box.left};
  for (const DKVisual* each = root->first; each; each = each->next) {
    if (each->kind == DKVisualKind::Mark) continue;
    // A shading counts as filling the whole box, whatever its own reach.
    if (each->kind == DKVisualKind::Shading) return box;
    const Rect reach = ripReachOf(each);
    used = {std::max(used.top, std::min(reach.top, box.top)), std::min(used.left, std::max(reach.left, box.left)),
            std::min(used.bottom, std::max(reach.bottom, box.bottom)),
            std::max(used.right, std::min(reach.right, box.right))};
  }
  return used;
}

}  // namespace

// Finds or makes the source for the pattern in an object's fill or stroke colour. Without a
// source, `nothing` is true for an empty area, for no chosen pattern and for a tiling that gave
// none; it stays false for a shading that cannot be read or a pattern of neither kind.
std::shared_ptr<RipSource> RipPainter::patternSource(const DKVisual* object, bool stroke, const RipBox& area,
                                                     bool& nothing) {
  nothing = area.empty();
  if (nothing) return nullptr;
  DKMatrix space;
  const DKColour& colour = dkVisFindPattern(object, stroke, space);
  nothing = colour.pattern.isNull();  // none was chosen yet
  if (nothing) return nullptr;
  const DKObj pattern = dkDocResolve(shared_.doc, colour.pattern);
  const DKDict* dict = pattern.asDict();
  const bool shading = dkDictGetInt(dict, DKN.PatternType) == 2;
  if (!shading && !pattern.asStream()) return nullptr;
  RipColour ink{};
  // Such a tiling has no colours of its own and takes those set along with the pattern. The ink is
  // part of the key below, so one pattern in two colours makes two entries.
  if (!shading && dkDictGetInt(dict, DKN.PaintType) == 2 && colour.space->base())
    ink = only_ ? *only_ : ripPrepareColour(surface_.pixel(), colour.space->base(), colour.values);
  const DKMatrix m = dkMatrixConcat(dkMatrixConcat(dkDictGetMatrix(dict, DKN.Matrix), space), matrix_);
  const RipShared::PatternKey key{dict, resources_, {m.a, m.b, m.c, m.d, m.e, m.f}, surface_.pixel(), ink};
  const auto found = shared_.patterns.find(key);
  if (found != shared_.patterns.end()) {
    const auto& made = found->second.made;
    // An entry with `made` holds pixels for that box alone and serves again only if the box covers
    // the new area. Entries without it can be asked for pixels anywhere.
    if (!made || ripBoxIntersect(*made, area) == area) return found->second.source;
  }
  RipShared::Pattern fresh;
  if (shading) {
    // A mesh that is asked for again is made for all that may still come.
    fresh = makeShading(dkDictGet(dict, DKN.Shading), m, found == shared_.patterns.end() ? area : surface_.box());
  } else {
    fresh = makeTiling(pattern.stream, m, ink, area);
    nothing = !fresh.source;
  }
  if (!fresh.source) return nullptr;
  // Looked at before the new entry is added, so the total may pass the limit by one pattern.
  // Clearing ends the life of `found`, which must not be read from here on; sources still held
  // elsewhere live on through their shared pointers.
  if (shared_.patternBytes > kMostMaskBytes) {
    shared_.patterns.clear();
    shared_.patternBytes = 0;
  }
  shared_.patternBytes += fresh.bytes;
  return (shared_.patterns[key] = std::move(fresh)).source;
}

RipShared::Pattern RipPainter::makeShading(const DKObj& shading, const DKMatrix& matrix, const RipBox& area) {
  RipShared::Pattern made;
  // Other shadings work out their colours when asked, so they get neither a box nor a size.
  if (ripShadingIsMesh(shading)) {
    made.made = area;
    made.bytes = bytesOf(area, surface_.pixel());
  }
  made.source = ripMakeShading(shared_.doc, shading, resources_, matrix, true, area, surface_.pixel(),
                               [this] { return stop(true); });
  return made;
}

// Paints a tiling in one of two ways: tile by tile into a surface as large as `area`, or once into
// a single cell that TilingSource repeats. An empty result means that the box, steps or matrix are
// of no use, or that the nesting was refused.
RipShared::Pattern RipPainter::makeTiling(DKStream* pattern, const DKMatrix& toDevice, const RipColour& ink,
                                          const RipBox& area) {
  const DKDict* dict = pattern->dict;
  double b[4];
  if (dkArrayGetReals(dkDictGetArray(dict, DKN.BBox), b, 4) != 4) return {};
  Rect box{b[3], b[0], b[1], b[2]};
  rectNormalise(box);
  double stepX = std::fabs(dkDictGetReal(dict, DKN.XStep)), stepY = std::fabs(dkDictGetReal(dict, DKN.YStep));
  // Written as a denial so that a step that is no number is caught like zero. The box's own size
  // then serves as the step, and is tested the same way below.
  if (!(stepX > 1e-6)) stepX = box.width();
  if (!(stepY > 1e-6)) stepY = box.height();
  DKMatrix toPattern;
  if (rectIsEmpty(box) || !(stepX > 1e-6) || !(stepY > 1e-6) || !calcInverseMatrix(toPattern, toDevice)) return {};

  const Rect seen = dkRectTransform({static_cast<double>(area.bottom), static_cast<double>(area.left),
                                     static_cast<double>(area.top), static_cast<double>(area.right)},
                                    toPattern);
  // Tile n covers the box moved by n steps. With a box from 0 to 10, a step of 10 and 25 to 42 in
  // view, this gives floor(1.5) = 1 to ceil(4.2) = 5: tiles 2 to 4 are needed, and one more at
  // either end allows for rounding.
  const double firstX = std::floor((seen.left - box.right) / stepX), lastX = std::ceil((seen.right - box.left) / stepX);
  const double firstY = std::floor((seen.bottom - box.top) / stepY), lastY = std::ceil((seen.top - box.bottom) / stepY);
  const double tiles = (lastX - firstX + 1) * (lastY - firstY + 1);

  const RipNesting nesting(shared_, pattern, 0, area);
  if (!nesting) return {};
  // Kept apart from the finished sources, so that the same pattern in another scale or colour is
  // not read again.
  std::unique_ptr<DKPageContent>& content = shared_.patternContents[{pattern, resources_}];
  if (!content) content = dkContentFromStream(shared_.doc, pattern, resources_, {});
  const bool uncoloured = dkDictGetInt(dict, DKN.PaintType) == 2;
  const auto draw = [&](RipSurface& surface, const DKMatrix& matrix) {
    RipPainter inner(shared_, surface, {surface.box(), {}});
    if (uncoloured) inner.SetOnlyColour(ink);
    // The clip is a path and not a rectangle of pixels, because the matrix may turn the box.
    // Closing takes no point, hence five operators with four points.
    const Point corners[] = {
        {box.left, box.bottom}, {box.right, box.bottom}, {box.right, box.top}, {box.left, box.top}};
    constexpr std::uint8_t kOps[] = {DKPath::Move, DKPath::Line, DKPath::Line, DKPath::Line, DKPath::Close};
    inner.matrix_ = matrix;
    inner.addClipPath({kOps, corners, 5, 4}, false);
    inner.Draw(content->root, matrix, ripResourcesOf(pattern, resources_));
  };
  RipShared::Pattern made;
  double sx, sy;
  dkMatrixGetScale(toDevice, sx, sy);
  // A cell has whole pixels. A step of 5 at a scale of 2.06 would be 10.3 pixels and becomes 10,
  // so the cell is drawn at a scale of 2 and TilingSource stretches it while sampling.
  const double cellWidth = std::max(1.0, std::round(stepX * sx)), cellHeight = std::max(1.0, std::round(stepY * sy));
  if (tiles <= kFewTiles || cellWidth * cellHeight > kLargestCell) {
    auto surface = std::make_shared<RipSurface>(area, surface_);
    // With a million tiles or more, or a count that is no number, none is drawn.
    for (double y = firstY; y <= lastY && tiles < 1e6 && !stop(); ++y) {
      for (double x = firstX; x <= lastX && !stop(); ++x)
        draw(*surface, dkMatrixConcat(dkMatrixTranslation(x * stepX, y * stepY), toDevice));
    }
    made = {area, std::make_shared<RipSurfaceSource>(std::move(surface)), bytesOf(area, surface_.pixel())};
  } else {
    // A cell holds one step, from the corner of the box on; what reaches over its edges comes in from the neighbours.
    const double scaleX = cellWidth / stepX, scaleY = cellHeight / stepY;
    const RipBox size{0, 0, static_cast<int>(cellWidth), static_cast<int>(cellHeight)};
    auto cell = std::make_shared<RipSurface>(size, surface_);
    const Rect used = usedOf(content->root, box);
    // First and last tile whose used part reaches into the cell. With the box at 0, a step of 10
    // and a used part from 0 to 25 they are floor(-2.5) + 1 = -2 and 0: the tile at -20 still
    // covers 0 to 5.
    const auto first = [](double from, double to, double step) { return std::floor((from - to) / step) + 1; };
    const auto last = [](double from, double to, double step) { return std::ceil((from - to) / step); };
    const double toX = last(box.left, used.left, stepX), toY = last(box.bottom, used.bottom, stepY);
    // Where too many overlap, the first ones go, since the later ones are painted over them.
    const double fromX = std::max(first(box.left, used.right, stepX), toX - kMostOverlaps),
                 fromY = std::max(first(box.bottom, used.top, stepY), toY - kMostOverlaps);
    for (double y = fromY; y <= toY && !stop(); ++y) {
      for (double x = fromX; x <= toX && !stop(); ++x)
        draw(*cell, {scaleX, 0, 0, scaleY, (x * stepX - box.left) * scaleX, (y * stepY - box.bottom) * scaleY});
    }
    // Leads to pattern units counted from the box's corner, not to pixels: the steps have to be
    // taken off before TilingSource applies the scale.
    const DKMatrix toCell = dkMatrixConcat(toPattern, dkMatrixTranslation(-box.left, -box.bottom));
    made.bytes = bytesOf(size, surface_.pixel());
    made.source = std::make_shared<TilingSource>(std::move(cell), toCell, stepX, stepY, scaleX, scaleY);
  }
  return made;
}
