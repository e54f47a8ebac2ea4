// Bitmaps of JBIG2 data, and the two ways in which the data give their pixels: one after the other, and as changes to
// another bitmap.
//
// Each pixel is decoded in a context made of those already known around it. `moved` says which of these the data take
// from another place than usual.
#pragma once

#include <cstdint>
#include <vector>

#include "dkd/file/dkjbig2coders.h"

/// A byte for each pixel, 1 for black.
class JBBitmap {
 public:
  JBBitmap() = default;
  JBBitmap(int width, int height, bool black = false)
      : width(width),
        height(height),
        pixels_(static_cast<std::size_t>(width) * static_cast<std::size_t>(height), black ? 1 : 0) {}
  std::uint8_t* Row(int y) { return pixels_.data() + static_cast<std::size_t>(y) * static_cast<std::size_t>(width); }
  const std::uint8_t* Row(int y) const { return const_cast<JBBitmap*>(this)->Row(y); }
  /// White beyond the edges.
  int Get(int x, int y) const { return x >= 0 && y >= 0 && x < width && y < height ? Row(y)[x] : 0; }
  void Grow(int newHeight, bool black);
  JBBitmap Cut(int x, int columns) const;

  int width = 0, height = 0;

 private:
  std::vector<std::uint8_t> pixels_;
};

enum class JBCombine : std::uint8_t { Or, And, Xor, Xnor, Replace };
/// Puts `source` onto `target`; what sticks out is left away.
void JBPut(JBBitmap& target, const JBBitmap& source, std::int64_t x, std::int64_t y, JBCombine how);

/// How much work the data may ask for: a few bytes can name thousands of large bitmaps.
class JBBudget {
 public:
  explicit JBBudget(std::int64_t pixels) : left_(pixels) {}
  /// Whether a bitmap of this size may be made or painted. Once it may not, the answer stays so.
  bool Take(std::int64_t width, std::int64_t height);

 private:
  std::int64_t left_;
};

struct JBPlace {
  std::int8_t x = 0, y = 0;
};

struct JBGenericRegion {
  int width = 0, height = 0, pattern = 0;  ///< which of the four patterns of neighbours
  bool repeats = false;                    ///< a bit tells whether a row is that above
  std::vector<JBPlace> moved = {};         ///< 4, 1 or 12 neighbours, by their number
  const JBBitmap* skip = nullptr;          ///< where it is black, pixels stay white without being read
};
/// Where each neighbour that can be moved stands usually.
std::vector<JBPlace> JBUsualPlaces(int pattern, bool twelve = false);
/// False when the data ended before; the rest is white then.
bool JBDecodeGeneric(JBArithmetic& data, JBContexts& contexts, const JBGenericRegion& region, JBBitmap& bitmap);

struct JBRefinement {
  int width = 0, height = 0, pattern = 0;  ///< the pattern is 0 or 1
  const JBBitmap* old = nullptr;
  int dx = 0, dy = 0;  ///< of the old bitmap
  bool repeats = false;
  JBPlace moved[2] = {{-1, -1}, {-1, -1}};  ///< in the new and in the old bitmap, of pattern 0
};
bool JBDecodeRefinement(JBArithmetic& data, JBContexts& contexts, const JBRefinement& region, JBBitmap& bitmap);
