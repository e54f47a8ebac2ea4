// The two ways in which JBIG2 data hold numbers: an arithmetic coder whose contexts learn as they go, and prefix codes.
//
// Both go on with ones when the data have ended, as the standard wants it; who decodes asks `exhausted` now and then.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "global/vnkprogress.h"

// How likely the rarer value is, and the states that follow after the usual and after the rarer one.
struct JBState {
  std::uint16_t share;
  std::uint8_t usual, rare;
  bool exchange;
};
inline constexpr JBState kJBStates[] = {
    {0x5601, 1, 1, true},    {0x3401, 2, 6, false},   {0x1801, 3, 9, false},   {0x0AC1, 4, 12, false},
    {0x0521, 5, 29, false},  {0x0221, 38, 33, false}, {0x5601, 7, 6, true},    {0x5401, 8, 14, false},
    {0x4801, 9, 14, false},  {0x3801, 10, 14, false}, {0x3001, 11, 17, false}, {0x2401, 12, 18, false},
    {0x1C01, 13, 20, false}, {0x1601, 29, 21, false}, {0x5601, 15, 14, true},  {0x5401, 16, 14, false},
    {0x5101, 17, 15, false}, {0x4801, 18, 16, false}, {0x3801, 19, 17, false}, {0x3401, 20, 18, false},
    {0x3001, 21, 19, false}, {0x2801, 22, 19, false}, {0x2401, 23, 20, false}, {0x2201, 24, 21, false},
    {0x1C01, 25, 22, false}, {0x1801, 26, 23, false}, {0x1601, 27, 24, false}, {0x1401, 28, 25, false},
    {0x1201, 29, 26, false}, {0x1101, 30, 27, false}, {0x0AC1, 31, 28, false}, {0x09C1, 32, 29, false},
    {0x08A1, 33, 30, false}, {0x0521, 34, 31, false}, {0x0441, 35, 32, false}, {0x02A1, 36, 33, false},
    {0x0221, 37, 34, false}, {0x0141, 38, 35, false}, {0x0111, 39, 36, false}, {0x0085, 40, 37, false},
    {0x0049, 41, 38, false}, {0x0025, 42, 39, false}, {0x0015, 43, 40, false}, {0x0009, 44, 41, false},
    {0x0005, 45, 42, false}, {0x0001, 45, 43, false}, {0x5601, 46, 46, false},
};

/// What the coder has learnt, a byte for each context.
using JBContexts = std::vector<std::uint8_t>;

/// While it lives, the progress object can end all decoding on this thread.
class JBStopScope {
 public:
  explicit JBStopScope(VNKProgress* progress) : before_(std::exchange(current_, progress)) {}
  ~JBStopScope() { current_ = before_; }
  JBStopScope(const JBStopScope&) = delete;
  JBStopScope& operator=(const JBStopScope&) = delete;
  static bool IsStopped() { return current_ && current_->PollStep(); }

 private:
  static thread_local inline VNKProgress* current_ = nullptr;
  VNKProgress* before_;
};

class JBArithmetic {
 public:
  explicit JBArithmetic(std::string_view bytes);
  int Bit(std::uint8_t& context);
  /// A number with 512 contexts of its own; nothing where the data say "out of band".
  std::optional<int> Number(JBContexts& contexts);
  /// One of 2^length numbers; it has as many contexts.
  std::uint32_t Identifier(JBContexts& contexts, int length);
  /// The data ended long ago, or nobody waits for what they hold.
  bool exhausted() const { return missing_ > kMostMissing || JBStopScope::IsStopped(); }

 private:
  static constexpr int kMostMissing = 1 << 18;  // bytes read behind the end; sound data can leave out many
  void readByte();

  std::string_view bytes_;
  std::size_t at_ = 0;
  std::uint32_t code_ = 0, interval_ = 0x8000;
  int shift_ = 0, missing_ = 0;
};

// Called for each pixel, so it is to be a part of its callers.
inline int JBArithmetic::Bit(std::uint8_t& context) {
  const JBState& state = kJBStates[context >> 1];
  const int usual = context & 1;
  const std::uint32_t share = state.share;
  interval_ -= share;
  bool rare;
  if (code_ >> 16 < share) {
    rare = interval_ >= share;
    interval_ = share;
  } else {
    code_ -= share << 16;
    if (interval_ & 0x8000) return usual;
    rare = interval_ < share;
  }
  if (rare)
    context = static_cast<std::uint8_t>(state.rare << 1 | (usual ^ (state.exchange ? 1 : 0)));
  else
    context = static_cast<std::uint8_t>(state.usual << 1 | usual);
  do {
    if (shift_ == 0) readByte();
    interval_ <<= 1;
    code_ <<= 1;
    --shift_;
  } while (!(interval_ & 0x8000));
  return rare ? 1 - usual : usual;
}

class JBBits {
 public:
  explicit JBBits(std::string_view bytes) : bytes_(bytes) {}
  std::uint32_t Read(int count);
  void Align() { at_ = (at_ + 7) / 8 * 8; }
  /// The bytes from here on; the place is a whole byte then.
  std::string_view Rest();
  void SkipBytes(std::size_t count) { at_ += count * 8; }
  bool exhausted() const { return at_ > bytes_.size() * 8 + 64 || JBStopScope::IsStopped(); }

 private:
  std::string_view bytes_;
  std::size_t at_ = 0;
};

/// A table of prefix codes. Each stands for a range of numbers, and the bits behind it say which one is meant.
class JBTable {
 public:
  struct Line {
    enum Kind : std::uint8_t { Up, Down, OutOfBand };
    std::uint8_t prefix, range;  ///< lengths in bits; no code has a prefix of 0
    std::int32_t low;
    Kind kind = Up;
  };
  JBTable() = default;
  explicit JBTable(std::vector<Line> lines);
  /// The tables that the standard has itself, 1 to 15.
  static const JBTable& Standard(int number);

  std::optional<int> Read(JBBits& bits) const;
  bool empty() const { return order_.empty(); }

 private:
  static constexpr int kLongest = 32;
  std::vector<Line> lines_;
  std::vector<std::uint32_t> order_;                           // lines by their codes
  std::array<std::uint64_t, kLongest + 1> first_{}, count_{};  // of the codes of each length
};
