#include "rip/ripsurface.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "rip/ripblend.h"

RipBox ripBoxIntersect(const RipBox& a, const RipBox& b) {
  RipBox box{std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
             std::min(a.bottom, b.bottom)};
  if (box.empty()) box = {a.left, a.top, a.left, a.top};
  return box;
}

RipBox ripBoxAround(const Rect& rect, const RipBox& limit) {
  // The comparison is made before the conversion, which numbers beyond int would not survive; NaN gives nothing.
  const auto edge = [](double value, int low, int high) {
    return value > low ? value < high ? static_cast<int>(value) : high : low;
  };
  const RipBox box{edge(std::floor(rect.left), limit.left, limit.right),
                   edge(std::floor(std::min(rect.top, rect.bottom)), limit.top, limit.bottom),
                   edge(std::ceil(rect.right), limit.left, limit.right),
                   edge(std::ceil(std::max(rect.top, rect.bottom)), limit.top, limit.bottom)};
  return ripBoxIntersect(limit, box);
}

RipSurface::RipSurface(const RipBox& box, bool white)
    : box_(box),
      data_(static_cast<std::size_t>(box.width()) * static_cast<std::size_t>(box.height()) * 4, white ? 255 : 0) {}

// Cuts a run to the clip and works its masks into the coverages. False when nothing is left.
bool RipSurface::clipSpan(int& x, int y, int& count, const std::uint8_t*& covers, const RipClip& clip) {
  const RipBox limit = ripBoxIntersect(box_, clip.box);
  if (y < limit.top || y >= limit.bottom) return false;
  const int start = std::max(x, limit.left), end = std::min(x + count, limit.right);
  if (start >= end) return false;
  if (covers) covers += start - x;
  x = start;
  count = end - start;
  for (const auto& mask : clip.masks) {
    const RipBox& box = mask->box;
    if (y < box.top || y >= box.bottom || end <= box.left || start >= box.right) return false;
    if (covers_.size() < static_cast<std::size_t>(count)) covers_.resize(static_cast<std::size_t>(count));
    const std::uint8_t* row = mask->row(y) - box.left;
    for (int i = 0; i < count; ++i) {
      const int at = x + i;
      const unsigned own = at >= box.left && at < box.right ? row[at] : 0;
      covers_[static_cast<std::size_t>(i)] = static_cast<std::uint8_t>(covers ? ripMul(own, covers[i]) : own);
    }
    covers = covers_.data();
  }
  return true;
}

void RipSurface::Span(int x, int y, int count, const std::uint8_t* covers, const RipClip& clip, const RipColour& colour,
                      DKBlend blend) {
  if (!clipSpan(x, y, count, covers, clip)) return;
  std::uint8_t* pixel = at(x, y);
  if (blend == DKBlend::Normal && colour.a == 255) {
    const std::uint8_t solid[4] = {colour.r, colour.g, colour.b, 255};
    for (int i = 0; i < count; ++i, pixel += 4) {
      const unsigned cover = covers ? covers[i] : 255;
      if (cover == 255) {
        std::memcpy(pixel, solid, 4);
      } else if (cover) {
        const unsigned rest = 255 - cover;
        for (int c = 0; c < 4; ++c) {
          const unsigned t = solid[c] * cover + pixel[c] * rest + 128;
          pixel[c] = static_cast<std::uint8_t>((t + (t >> 8)) >> 8);
        }
      }
    }
    return;
  }
  for (int i = 0; i < count; ++i, pixel += 4) {
    const unsigned alpha = covers ? ripMul(covers[i], colour.a) : colour.a;
    if (!alpha) continue;
    const std::uint8_t source[4] = {
        static_cast<std::uint8_t>(ripMul(colour.r, alpha)), static_cast<std::uint8_t>(ripMul(colour.g, alpha)),
        static_cast<std::uint8_t>(ripMul(colour.b, alpha)), static_cast<std::uint8_t>(alpha)};
    ripBlendPixel(pixel, source, blend);
  }
}

void RipSurface::Span(int x, int y, int count, const std::uint8_t* covers, const RipClip& clip, RipSource& source,
                      std::uint8_t alpha, DKBlend blend) {
  if (!clipSpan(x, y, count, covers, clip)) return;
  if (colours_.size() < static_cast<std::size_t>(count) * 4) colours_.resize(static_cast<std::size_t>(count) * 4);
  source.Fill(x, y, count, colours_.data());
  std::uint8_t* pixel = at(x, y);
  std::uint8_t* from = colours_.data();
  for (int i = 0; i < count; ++i, pixel += 4, from += 4) {
    const unsigned cover = covers ? ripMul(covers[i], alpha) : alpha;
    if (!cover || !from[3]) continue;
    if (cover != 255) {
      for (int c = 0; c < 4; ++c) from[c] = static_cast<std::uint8_t>(ripMul(from[c], cover));
    } else if (from[3] == 255 && blend == DKBlend::Normal) {
      std::memcpy(pixel, from, 4);
      continue;
    }
    ripBlendPixel(pixel, from, blend);
  }
}

void RipSurface::Box(const RipBox& box, const RipClip& clip, const RipColour& colour, DKBlend blend) {
  for (int y = std::max(box.top, clip.box.top); y < std::min(box.bottom, clip.box.bottom); ++y)
    Span(box.left, y, box.width(), nullptr, clip, colour, blend);
}

void RipSurface::LayOnWhite() {
  for (std::size_t i = 0; i < data_.size(); i += 4) {
    const unsigned rest = 255u - data_[i + 3];
    if (rest == 0) continue;
    for (std::size_t c = 0; c < 4; ++c) data_[i + c] = static_cast<std::uint8_t>(std::min(255u, data_[i + c] + rest));
  }
}

void RipSurface::Compose(RipSurface& group, const RipClip& clip, std::uint8_t alpha, DKBlend blend) {
  class GroupSource : public RipSource {
   public:
    explicit GroupSource(RipSurface& from) : from_(from) {}
    void Fill(int x, int y, int count, std::uint8_t* rgba) override {
      std::memcpy(rgba, from_.at(x, y), static_cast<std::size_t>(count) * 4);
    }

   private:
    RipSurface& from_;
  } source(group);
  RipClip inner = clip;
  inner.box = ripBoxIntersect(clip.box, group.box());
  for (int y = inner.box.top; y < inner.box.bottom; ++y)
    Span(inner.box.left, y, inner.box.width(), nullptr, inner, source, alpha, blend);
}
