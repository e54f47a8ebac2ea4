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
