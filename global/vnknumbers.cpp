/*
 * Converts numbers with to_chars and from_chars, which ignore the locale and need no memory of
 * their own. The writers append to the caller's string from a buffer on the stack.
 */
#include "global/vnknumbers.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace {
// The longest fixed notation of a double has 309 digits before the point or some 1,080 characters after it.
constexpr std::size_t kLongestReal = 1100;
}  // namespace

void vnkAppendReal(std::string& out, double value) {
  if (!std::isfinite(value) || value == 0) {
    out += '0';
    return;
  }
  char text[kLongestReal];
  const auto end = std::to_chars(text, text + sizeof text, value, std::chars_format::fixed).ptr;
  out.append(text, end);
}

void vnkAppendFixed(std::string& out, double value, int decimals) {
  if (!std::isfinite(value)) value = 0;
  char text[kLongestReal];
  char* end = std::to_chars(text, text + sizeof text, value, std::chars_format::fixed, decimals).ptr;
  // Without this condition 100 would lose its zeros and become 1. With two decimals, 2.50 becomes
  // 2.5, and -0.001 goes from -0.00 to -0, which is then written as 0.
  if (decimals > 0) {
    while (end[-1] == '0') --end;
    if (end[-1] == '.') --end;
  }
  const std::string_view shown(text, static_cast<std::size_t>(end - text));
  out += shown == "-0" ? std::string_view("0") : shown;
}

void vnkAppendInteger(std::string& out, std::int64_t value) {
  char text[24];
  out.append(text, std::to_chars(text, text + sizeof text, value).ptr);
}

std::int64_t vnkRound(double value) {
  // Stays below the largest 64-bit integer, about 9.2e18, beyond which llround has no defined
  // result.
  constexpr double kMost = 1e18;
  return std::isfinite(value) ? std::llround(std::clamp(value, -kMost, kMost)) : 0;
}

std::size_t vnkReadReal(std::string_view text, double& value, bool exponent) {
  const char* first = text.data();
  const char* last = first + text.size();
  const bool plus = first != last && *first == '+';
  // The plus is skipped by hand because from_chars takes none; without this check "+-5" would pass
  // as -5.
  if (plus && text.size() > 1 && text[1] == '-') return 0;
  const auto format = exponent ? std::chars_format::general : std::chars_format::fixed;
  const auto [end, error] = std::from_chars(first + plus, last, value, format);
  if (error == std::errc::invalid_argument) return 0;
  // The characters still count as read, so the caller gets past a number too large or too small
  // for a double.
  if (error == std::errc::result_out_of_range) value = 0;
  return static_cast<std::size_t>(end - first);
}
