/*
 * Decodes JBIG2 bitmaps with an arithmetic decoder, and pastes, cuts, grows and budgets such
 * bitmaps. Both decoders slide small windows of bits along neighbouring rows, join them into one
 * number and pick with it the context for the next pixel. The order of reads therefore matters:
 * one bit too many or too few spoils what follows. JBDecodeGeneric looks only at the new bitmap,
 * through GenericDecoder, while JBDecodeRefinement also looks at an old one shifted by dx and dy.
 * Both start from a white bitmap and ask before each row whether the data have ended.
 */
#include "dkd/file/dkjbig2bitmap.h"

#include <algorithm>
#include <cstring>

namespace {

// The neighbours of a pattern are runs in the row itself and in the two above; the context has them as one number, the
// last one before the pixel lowest. `right` counts columns to the right of the pixel, `row` is the context in which the
// bit for repeated rows is read.
struct Pattern {
  int own, above, aboveRight, top, topRight;
  std::uint32_t row;
};
// The first entry makes 16 bits: 4 of the own row in bits 0 to 3, 7 of the row above (x + 3 down
// to x - 3) in bits 4 to 10, and 5 of the top row in bits 11 to 15.
constexpr Pattern kPatterns[] = {
    {4, 7, 3, 5, 2, 0x9B25}, {3, 6, 3, 4, 2, 0x0795}, {2, 5, 2, 3, 1, 0x00E5}, {4, 6, 2, 0, 0, 0x0195}};

constexpr JBPlace kUsual[4][4] = {{{3, -1}, {-3, -1}, {2, -2}, {-2, -2}}, {{3, -1}}, {{2, -1}}, {{2, -1}}};
constexpr JBPlace kUsualTwelve[] = {{-2, 0}, {0, -2}, {-2, -1}, {-1, -2}, {1, -2},  {2, -1},
                                    {-3, 0}, {-4, 0}, {2, -2},  {3, -1},  {-2, -2}, {-3, -1}};

// Must agree with the way row_ joins its windows. In pattern 0, {3, -1} gives 4 + 3 - 3 = bit 4
// and {-2, -2} gives 4 + 7 + 2 + 2 = bit 15.
int bitOf(const Pattern& pattern, JBPlace place) {
  if (place.y == 0) return -place.x - 1;
  if (place.y == -1) return pattern.own + pattern.aboveRight - place.x;
  return pattern.own + pattern.above + pattern.topRight - place.x;
}

struct Moved {
  JBPlace place;
  int bit;
};

// Rows are read with some white around them, so that no neighbour needs a look at the edges.
constexpr int kMargin = 8;

class GenericDecoder {
 public:
  GenericDecoder(JBArithmetic& data, JBContexts& contexts, const JBGenericRegion& region, JBBitmap& bitmap)
      : data_(data), contexts_(contexts), region_(region), bitmap_(bitmap), pattern_(kPatterns[region.pattern]) {
    contexts_.resize(std::size_t{1} << (pattern_.own + pattern_.above + pattern_.top));
    const std::vector<JBPlace> usual = JBUsualPlaces(region.pattern, region.moved.size() == 12);
    for (std::size_t i = 0; i < std::min(usual.size(), region.moved.size()); ++i) {
      const JBPlace place = region.moved[i];
      // Neighbours at their usual place are left out, so a region that moves none of them can use
      // the plain row_<false>.
      if (place.x == usual[i].x && place.y == usual[i].y) continue;
      moved_.push_back({place, bitOf(pattern_, usual[i])});
      movedBits_ |= 1u << moved_.back().bit;
    }
    for (auto& row : rows_) row.assign(static_cast<std::size_t>(region.width) + 2 * kMargin, 0);
  }

  bool Run() {
    bool same = false;
    for (int y = 0; y < region_.height; ++y) {
      if (data_.exhausted()) return false;
      // The bit changes the state rather than giving it: 1, 0, 1 mean a repeated, a repeated and a
      // decoded row.
      if (region_.repeats && data_.Bit(contexts_[pattern_.row])) same = !same;
      std::vector<std::uint8_t>& row = rows_[2];
      if (same) {
        row = rows_[1];
      } else {
        // This buffer still holds an older row after the rotation, and row_ writes nothing for
        // skipped pixels, so they are white only because of this.
        std::fill(row.begin(), row.end(), std::uint8_t{0});
        if (moved_.empty() && !region_.skip)
          row_<false>(y);
        else
          row_<true>(y);
      }
      std::copy_n(row.data() + kMargin, region_.width, bitmap_.Row(y));
      // The row just done becomes the one above, and that one the top row; the oldest buffer is
      // used again.
      std::rotate(rows_, rows_ + 1, rows_ + 3);
    }
    return true;
  }

 private:
  template <bool special>
  void row_(int y) {
    const std::uint8_t *top = rows_[0].data() + kMargin, *above = rows_[1].data() + kMargin;
    std::uint8_t* own = rows_[2].data() + kMargin;
    const std::uint32_t ownMask = (1u << pattern_.own) - 1, aboveMask = (1u << pattern_.above) - 1,
                        topMask = (1u << pattern_.top) - 1;
    std::uint32_t ownBits = 0, aboveBits = 0, topBits = 0;
    // Takes in columns 0 to aboveRight - 1 beforehand, as the loop adds one more column before
    // each pixel. The zeros left of them stand for the white beyond the edge.
    for (int x = 0; x < pattern_.aboveRight; ++x) aboveBits = aboveBits << 1 | above[x];
    for (int x = 0; x < pattern_.topRight; ++x) topBits = topBits << 1 | top[x];
    for (int x = 0; x < region_.width; ++x) {
      aboveBits = (aboveBits << 1 | above[x + pattern_.aboveRight]) & aboveMask;
      topBits = (topBits << 1 | top[x + pattern_.topRight]) & topMask;
      std::uint32_t context = (topBits << pattern_.above | aboveBits) << pattern_.own | ownBits;
      if constexpr (special) {
        if (region_.skip && region_.skip->Get(x, y)) {
          // The windows must move on past a skipped pixel too, which counts as white for those
          // after it.
          ownBits = ownBits << 1 & ownMask;
          continue;
        }
        // A moved neighbour keeps its bit number; only the place its pixel is read from changes.
        context &= ~movedBits_;
        for (const Moved& each : moved_) context |= static_cast<std::uint32_t>(get(x, y, each.place)) << each.bit;
      }
      const auto pixel = static_cast<std::uint8_t>(data_.Bit(contexts_[context]));
      own[x] = pixel;
      ownBits = (ownBits << 1 | pixel) & ownMask;
    }
  }

  int get(int x, int y, JBPlace place) const {
    // The bitmap receives a row only once it is complete, so neighbours in the current row come
    // from rows_[2].
    if (place.y != 0) return bitmap_.Get(x + place.x, y + place.y);
    const int column = x + place.x;
    return column >= 0 && column < x ? rows_[2][static_cast<std::size_t>(column + kMargin)] : 0;
  }

  JBArithmetic& data_;
  JBContexts& contexts_;
  const JBGenericRegion& region_;
  JBBitmap& bitmap_;
  const Pattern& pattern_;
  std::vector<Moved> moved_;
  std::uint32_t movedBits_ = 0;
  std::vector<std::uint8_t> rows_[3];
};

// Whether a row repeats is read in the context where only the old pixel at the same place is black.
constexpr std::uint32_t kRowContexts[] = {0x100, 0x080};

}  // namespace

// ---- Bitmaps

void JBBitmap::Grow(int newHeight, bool black) {
  height = newHeight;
  // Pixels lie row after row and the width stays, so the rows kept do not move. Pointers got from
  // Row before may no longer hold.
  pixels_.resize(static_cast<std::size_t>(width) * static_cast<std::size_t>(height), black ? 1 : 0);
}

// Nothing is clipped here: x and x + columns must lie within the width.
JBBitmap JBBitmap::Cut(int x, int columns) const {
  JBBitmap part(columns, height);
  for (int y = 0; y < height; ++y) std::copy_n(Row(y) + x, columns, part.Row(y));
  return part;
}

void JBPut(JBBitmap& target, const JBBitmap& source, std::int64_t x, std::int64_t y, JBCombine how) {
  // Clips in source coordinates. With x = -3, a source 10 wide and a target 5 wide, columns 3 to 7
  // are used and land on 0 to 4.
  const std::int64_t left = std::max<std::int64_t>(0, -x),
                     right = std::min<std::int64_t>(source.width, target.width - x);
  const std::int64_t first = std::max<std::int64_t>(0, -y),
                     end = std::min<std::int64_t>(source.height, target.height - y);
  if (left >= right) return;
  for (std::int64_t row = first; row < end; ++row) {
    const std::uint8_t* from = source.Row(static_cast<int>(row)) + left;
    std::uint8_t* to = target.Row(static_cast<int>(y + row)) + x + left;
    const std::int64_t count = right - left;
    switch (how) {
      case JBCombine::Or:
        for (std::int64_t i = 0; i < count; ++i) to[i] |= from[i];
        break;
      case JBCombine::And:
        for (std::int64_t i = 0; i < count; ++i) to[i] &= from[i];
        break;
      case JBCombine::Xor:
        for (std::int64_t i = 0; i < count; ++i) to[i] ^= from[i];
        break;
      case JBCombine::Xnor:
        // Flipping only the lowest bit keeps the bytes at 0 or 1, which the context windows rely
        // on.
        for (std::int64_t i = 0; i < count; ++i) to[i] ^= from[i] ^ 1;
        break;
      case JBCombine::Replace:
        std::copy_n(from, count, to);
        break;
    }
  }
}

bool JBBudget::Take(std::int64_t width, std::int64_t height) {
  constexpr std::int64_t kLongestSide = 1 << 24, kLargest = 1 << 28;
  constexpr std::int64_t kLeast = 64;  // even an empty one has to be read
  // The sides are checked before they are multiplied, so the product cannot overflow. A stop is
  // remembered like a budget used up.
  if (left_ < 0 || width < 0 || height < 0 || width > kLongestSide || height > kLongestSide ||
      width * height > kLargest || JBStopScope::IsStopped()) {
    left_ = -1;
    return false;
  }
  left_ -= width * height + kLeast;
  return left_ >= 0;
}

// ---- Pixels

std::vector<JBPlace> JBUsualPlaces(int pattern, bool twelve) {
  if (twelve) return {std::begin(kUsualTwelve), std::end(kUsualTwelve)};
  const JBPlace* places = kUsual[pattern];
  return {places, places + (pattern == 0 ? 4 : 1)};
}

bool JBDecodeGeneric(JBArithmetic& data, JBContexts& contexts, const JBGenericRegion& region, JBBitmap& bitmap) {
  bitmap = JBBitmap(region.width, region.height);
  return GenericDecoder(data, contexts, region, bitmap).Run();
}

bool JBDecodeRefinement(JBArithmetic& data, JBContexts& contexts, const JBRefinement& region, JBBitmap& bitmap) {
  // This replaces the bitmap, so region.old must not point to the same one.
  bitmap = JBBitmap(region.width, region.height);
  const bool large = region.pattern == 0;
  contexts.resize(std::size_t{1} << (large ? 13 : 10));
  const auto isUsual = [](JBPlace place) { return place.x == -1 && place.y == -1; };
  const bool moved = large && !(isUsual(region.moved[0]) && isUsual(region.moved[1]));

  // Rows of the old bitmap above, at and below the pixel, and the new row above it, each with white beside it.
  const std::size_t length = static_cast<std::size_t>(region.width) + 2;
  std::vector<std::uint8_t> old[3], above(length, 0);
  const auto readOld = [&](int y, std::vector<std::uint8_t>& row) {
    row.assign(length, 0);
    // Index 0 of a row stands for column -1 of the new bitmap. With dx = 2, from is -3 and first
    // is 3, so old column 0 lands at index 3, which is new column 2.
    const std::int64_t from = std::int64_t{-1} - region.dx, fromY = std::int64_t{y} - region.dy;
    if (fromY < 0 || fromY >= region.old->height) return;
    const std::int64_t first = std::max<std::int64_t>(0, -from),
                       end = std::min(static_cast<std::int64_t>(length), region.old->width - from);
    if (first < end)
      std::copy_n(region.old->Row(static_cast<int>(fromY)) + from + first, end - first,
                  &row[static_cast<std::size_t>(first)]);
  };
  // Filled one place further on than needed, since the loop rotates before it reads the row below.
  readOld(-1, old[1]);
  readOld(0, old[2]);

  bool same = false;
  for (int y = 0; y < region.height; ++y) {
    if (data.exhausted()) return false;
    if (region.repeats && data.Bit(contexts[kRowContexts[region.pattern]])) same = !same;
    std::rotate(old, old + 1, old + 3);
    readOld(y + 1, old[2]);
    std::uint8_t* own = bitmap.Row(y);
    // Three neighbours of each row, the right one lowest.
    const auto begin = [](const std::vector<std::uint8_t>& row) { return std::uint32_t{row[0]} << 1 | row[1]; };
    std::uint32_t left = 0, fresh = begin(above), rows[3] = {begin(old[0]), begin(old[1]), begin(old[2])};
    for (int x = 0; x < region.width; ++x) {
      const std::size_t next = static_cast<std::size_t>(x) + 2;
      fresh = (fresh << 1 | above[next]) & 7;
      for (int i = 0; i < 3; ++i) rows[i] = (rows[i] << 1 | old[i][next]) & 7;
      const std::uint32_t around = rows[0] << 6 | rows[1] << 3 | rows[2];
      // In a repeated row, a pixel whose nine old neighbours are alike takes their colour without
      // a bit being read; the others are decoded as usual.
      if (same && (around == 0 || around == 0x1FF)) {
        left = around & 1;
      } else {
        std::uint32_t context = fresh << 1 | left;
        // The small pattern drops three corners of the old 3 by 3 square, leaving 6 bits: two
        // below, three beside and one above. With the 4 new pixels that makes 10.
        context |= (large ? around : (around & 3) | (around >> 1 & 0x1C) | (around >> 2 & 0x20)) << 4;
        if (moved) {
          const JBPlace here = region.moved[0], there = region.moved[1];
          // The mask clears bits 3 and 12, the upper left neighbours in the new and the old
          // bitmap. The new one can be read from the bitmap even in this row, since own points
          // into it.
          context = (context & 0x0FF7) | static_cast<std::uint32_t>(bitmap.Get(x + here.x, y + here.y)) << 3 |
                    static_cast<std::uint32_t>(region.old->Get(x - region.dx + there.x, y - region.dy + there.y)) << 12;
        }
        left = static_cast<std::uint32_t>(data.Bit(contexts[context]));
      }
      own[x] = static_cast<std::uint8_t>(left);
    }
    // Shifted by one, so that the white at both ends stays.
    if (region.width > 0) std::copy_n(own, region.width, above.begin() + 1);
  }
  return true;
}
