#include "rip/ripglyphs.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "rip/rippath.h"

namespace {
constexpr double kLargestKept = 120;                    // pixels of the font's size
constexpr double kLargestBox = 1000;                    // pixels; outlines may reach far beyond that size
constexpr std::size_t kBudget = std::size_t{32} << 20;  // bytes of all masks
constexpr int kParts = 4;                               // places within a pixel that are told apart
constexpr double kHalf = 0.5137;  // many letters stand at an eighth of a pixel, but for the last digits of the file
}  // namespace

DKPath ripGlyphPath(const DKGlyphOutline& outline) {
  static_assert(static_cast<int>(DKGlyphOutline::Close) == static_cast<int>(DKPath::Close));
  return {reinterpret_cast<const std::uint8_t*>(outline.ops.data()), outline.points.data(),
          static_cast<std::uint32_t>(outline.ops.size()), static_cast<std::uint32_t>(outline.points.size())};
}

std::size_t RipGlyphCache::Hash::operator()(const Key& key) const {
  std::size_t hash = reinterpret_cast<std::size_t>(key.face) >> 4;
  const auto mix = [&](std::size_t value) { hash = (hash ^ value) * 0x9E3779B97F4A7C15u; };
  mix(key.glyph);
  for (const float each : {key.a, key.b, key.c, key.d}) mix(std::bit_cast<std::uint32_t>(each));
  mix(static_cast<std::size_t>(key.thirds) << 16 | static_cast<std::size_t>(key.partX) << 8 | key.partY);
  return hash ^ hash >> 32;
}

// Colours of neighbours are mixed as much as is needed for the eye to see grey. Ink stays the same.
static void soften(RipMask& mask) {
  constexpr unsigned kShares[] = {8, 77, 86, 77, 8};  // of 256
  std::vector<std::uint8_t> sharp(static_cast<std::size_t>(mask.box.width()) + 4);
  for (int y = mask.box.top; y < mask.box.bottom; ++y) {
    std::uint8_t* row = mask.row(y);
    std::copy_n(row, mask.box.width(), sharp.begin() + 2);
    for (std::size_t x = 0; x + 4 < sharp.size(); ++x) {
      unsigned sum = 0;
      for (std::size_t i = 0; i < 5; ++i) sum += kShares[i] * sharp[x + i];
      row[x] = static_cast<std::uint8_t>(std::min(sum >> 8, 255U));
    }
  }
}

const RipMask* RipGlyphCache::Get(DKFontFace* face, unsigned glyph, const DKMatrix& m, int& x, int& y, bool thirds) {
  double sx, sy;
  dkMatrixGetScale(m, sx, sy);
  if (!(std::max(sx, sy) <= kLargestKept) || !(std::fabs(m.e) < 1e8) || !(std::fabs(m.f) < 1e8)) return nullptr;
  const double placeX = std::floor(m.e * kParts + kHalf), placeY = std::floor(m.f * kParts + kHalf);
  x = static_cast<int>(std::floor(placeX / kParts));
  y = static_cast<int>(std::floor(placeY / kParts));
  const auto partX = static_cast<std::uint8_t>(placeX - x * kParts),
             partY = static_cast<std::uint8_t>(placeY - y * kParts);
  const Key key{face,
                glyph,
                static_cast<float>(m.a),
                static_cast<float>(m.b),
                static_cast<float>(m.c),
                static_cast<float>(m.d),
                partX,
                partY,
                thirds};
  if (const auto found = masks_.find(key); found != masks_.end()) return &found->second;
  const DKGlyphOutline& outline = face->Outline(glyph);
  if (outline.points.empty()) return &masks_[key];
  DKMatrix place = m;
  place.e = static_cast<double>(partX) / kParts;
  place.f = static_cast<double>(partY) / kParts;
  if (thirds) place.a *= 3, place.c *= 3, place.e *= 3;
  const DKPath path = ripGlyphPath(outline);
  Rect bounds{1e9, 1e9, -1e9, -1e9};  // device rows count downward: top is the smaller one here
  for (const Point& p : outline.points) {
    const Point q = dkPointTransform(p, place);
    bounds = {std::min(bounds.top, q.y), std::min(bounds.left, q.x), std::max(bounds.bottom, q.y),
              std::max(bounds.right, q.x)};
  }
  if (bounds.right - bounds.left > (thirds ? 3 : 1) * kLargestBox || bounds.bottom - bounds.top > kLargestBox)
    return nullptr;
  if (total_ > kBudget) {
    masks_.clear();
    total_ = 0;
  }
  RipMask& mask = masks_[key];
  mask.box = ripBoxAround(bounds, {-4096, -4096, 4096, 4096});
  if (thirds) {  // whole pixels, with room for what is softened
    const auto down = [](int third) { return (third >= 0 ? third : third - 2) / 3 * 3; };
    mask.box.left = down(mask.box.left - 2);
    mask.box.right = down(mask.box.right + 4);
  }
  mask.data.resize(static_cast<std::size_t>(mask.box.width()) * static_cast<std::size_t>(mask.box.height()));
  total_ += mask.data.size() + sizeof(Key) + sizeof(RipMask);
  ripFillPath(path, place, false, mask.box, [&](int left, int row, int count, const std::uint8_t* covers) {
    std::copy_n(covers, count, mask.row(row) + (left - mask.box.left));
  });
  if (thirds) soften(mask);
  return &mask;
}
