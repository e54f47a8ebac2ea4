// Pixels, coverage masks and the painting of one onto the other.
//
// A surface holds red, green, blue and alpha, 8 bits each, colours multiplied by alpha. Everything that is painted
// comes down to spans: a row of coverages and a source of colour.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "dkd/visual/dkgstate.h"

/// Whole pixels; right and bottom lie outside. Rows count downward.
struct RipBox {
  int left = 0, top = 0, right = 0, bottom = 0;
  int width() const { return right - left; }
  int height() const { return bottom - top; }
  bool empty() const { return right <= left || bottom <= top; }
};
RipBox ripBoxIntersect(const RipBox& a, const RipBox& b);
/// The pixels that a rectangle in device space (y downward) touches; clamped to `limit`.
RipBox ripBoxAround(const Rect& rect, const RipBox& limit);

struct RipColour {
  std::uint8_t r = 0, g = 0, b = 0, a = 255;  ///< not multiplied
};

/// Coverage of a box's pixels, 0 to 255.
struct RipMask {
  RipBox box;
  std::vector<std::uint8_t> data;
  std::uint8_t* row(int y) {
    return data.data() + static_cast<std::size_t>(y - box.top) * static_cast<std::size_t>(box.width());
  }
  const std::uint8_t* row(int y) const { return const_cast<RipMask*>(this)->row(y); }
};

/// Where painting may happen: a box, and the masks that hold within it (clips that are no whole-pixel boxes, soft
/// masks). Copies share the masks.
struct RipClip {
  RipBox box;
  std::vector<std::shared_ptr<const RipMask>> masks;
};

/// Gives colours for a run of pixels, multiplied by their alpha.
class RipSource {
 public:
  virtual ~RipSource() = default;
  virtual void Fill(int x, int y, int count, std::uint8_t* rgba) = 0;
};

class RipSurface {
 public:
  RipSurface(const RipBox& box, bool white);

  const RipBox& box() const { return box_; }
  std::uint8_t* at(int x, int y) {
    return data_.data() + (static_cast<std::size_t>(y - box_.top) * static_cast<std::size_t>(box_.width()) +
                           static_cast<std::size_t>(x - box_.left)) *
                              4;
  }

  /// Paints a run of pixels. `covers` may be nullptr for full coverage; the clip holds.
  void Span(int x, int y, int count, const std::uint8_t* covers, const RipClip& clip, const RipColour& colour,
            DKBlend blend);
  void Span(int x, int y, int count, const std::uint8_t* covers, const RipClip& clip, RipSource& source,
            std::uint8_t alpha, DKBlend blend);
  void Box(const RipBox& box, const RipClip& clip, const RipColour& colour, DKBlend blend);

  void LayOnWhite();

  /// Composes a group that was painted by itself.
  void Compose(RipSurface& group, const RipClip& clip, std::uint8_t alpha, DKBlend blend);

 private:
  bool clipSpan(int& x, int y, int& count, const std::uint8_t*& covers, const RipClip& clip);
  RipBox box_;
  std::vector<std::uint8_t> data_;
  std::vector<std::uint8_t> covers_, colours_;
};
