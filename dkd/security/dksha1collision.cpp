// All known ways to such twins end in a block whose words differ from those of its twin in one of few patterns, by
// which the two computations run through equal states in the middle. So the twin of each block is computed from there,
// in both directions, for each pattern: when it ends where the block itself does, there are two texts. (Marc Stevens,
// "Counter-cryptanalysis", 2013)
#include "dkd/security/dksha1collision.h"

#include <algorithm>
#include <bit>
#include <vector>

namespace {

constexpr int kSteps = 80;
using Words = std::array<std::uint32_t, kSteps>;

struct Pattern {
  Words differences;
  int equal;  ///< the step before which the states are the same
};

// What is disturbed at a step is put right again in the next five.
Pattern makePattern(bool second, int first, int bit) {
  constexpr int kBefore = 5;  // steps that still work on the first words
  std::array<std::uint32_t, kBefore + kSteps> disturbed{};
  const auto at = [&](int step) -> std::uint32_t& { return disturbed[static_cast<std::size_t>(step + kBefore)]; };
  at(first + 15) = std::rotl(1U, bit);
  if (second) at(first + 1) = at(first + 3) = std::rotl(1U << 31, bit);
  for (int i = first + 16; i < kSteps; ++i) at(i) = std::rotl(at(i - 3) ^ at(i - 8) ^ at(i - 14) ^ at(i - 16), 1);
  for (int i = first - 1; i >= -kBefore; --i) at(i) = std::rotr(at(i + 16), 1) ^ at(i + 13) ^ at(i + 8) ^ at(i + 2);
  Pattern pattern{{}, first + 12};
  for (int i = 0; i < kSteps; ++i)
    pattern.differences[static_cast<std::size_t>(i)] = at(i) ^ std::rotl(at(i - 1), 5) ^ at(i - 2) ^
                                                       std::rotl(at(i - 3), 30) ^ std::rotl(at(i - 4), 30) ^
                                                       std::rotl(at(i - 5), 30);
  return pattern;
}

// Those by which a twin can be found with less work than by trying texts.
const std::vector<Pattern>& patterns() {
  static const std::vector<Pattern> all = [] {
    struct Kind {
      bool second;
      int first, last, bit;
    };
    std::vector<Pattern> made;
    for (const auto& [second, first, last, bit] :
         {Kind{false, 43, 52, 0}, {false, 46, 51, 2}, {true, 45, 56, 0}, {true, 46, 46, 2}, {true, 49, 51, 2}})
      for (int i = first; i <= last; ++i) made.push_back(makePattern(second, i, bit));
    return made;
  }();
  return all;
}

std::uint32_t mix(int step, std::uint32_t b, std::uint32_t c, std::uint32_t d) {
  if (step < 20) return ((b & c) | (~b & d)) + 0x5A827999;
  if (step < 40) return (b ^ c ^ d) + 0x6ED9EBA1;
  if (step < 60) return ((b & c) | (b & d) | (c & d)) + 0x8F1BBCDC;
  return (b ^ c ^ d) + 0xCA62C1D6;
}

template <class State>
void forward(State& s, int step, std::uint32_t word) {
  const auto [a, b, c, d, e] = s;
  s = {std::rotl(a, 5) + mix(step, b, c, d) + e + word, a, std::rotl(b, 30), c, d};
}

template <class State>
void back(State& s, int step, std::uint32_t word) {
  const auto [next, a, turned, c, d] = s;
  const std::uint32_t b = std::rotr(turned, 30);
  s = {a, b, c, d, next - std::rotl(a, 5) - mix(step, b, c, d) - word};
}

}  // namespace

void DKSha1Collision::Add(const unsigned char* bytes, std::size_t count) {
  while (count > 0) {
    if (left_ == 0 && count >= rest_.size()) {
      block(bytes);
      bytes += rest_.size();
      count -= rest_.size();
      continue;
    }
    const std::size_t taken = std::min(count, rest_.size() - left_);
    std::copy_n(bytes, taken, rest_.begin() + static_cast<std::ptrdiff_t>(left_));
    bytes += taken;
    count -= taken;
    left_ = (left_ + taken) % rest_.size();
    if (left_ == 0) block(rest_.data());
  }
}

void DKSha1Collision::block(const unsigned char* bytes) {
  Words words{};
  for (std::size_t i = 0; i < 16; ++i)
    words[i] = static_cast<std::uint32_t>(bytes[4 * i]) << 24 | static_cast<std::uint32_t>(bytes[4 * i + 1]) << 16 |
               static_cast<std::uint32_t>(bytes[4 * i + 2]) << 8 | bytes[4 * i + 3];
  for (std::size_t i = 16; i < kSteps; ++i)
    words[i] = std::rotl(words[i - 3] ^ words[i - 8] ^ words[i - 14] ^ words[i - 16], 1);
  std::array<State, kSteps + 1> states{state_};
  for (std::size_t i = 0; i < kSteps; ++i) forward(states[i + 1] = states[i], static_cast<int>(i), words[i]);
  const auto add = [](State sum, const State& other) {
    for (std::size_t i = 0; i < sum.size(); ++i) sum[i] += other[i];
    return sum;
  };
  state_ = add(state_, states.back());
  found_ = found_ || std::ranges::any_of(patterns(), [&](const Pattern& pattern) {
             const auto wordOf = [&](int step) {
               const auto i = static_cast<std::size_t>(step);
               return words[i] ^ pattern.differences[i];
             };
             State begin = states[static_cast<std::size_t>(pattern.equal)], end = begin;
             for (int i = pattern.equal - 1; i >= 0; --i) back(begin, i, wordOf(i));
             for (int i = pattern.equal; i < kSteps; ++i) forward(end, i, wordOf(i));
             return add(begin, end) == state_;
           });
}
