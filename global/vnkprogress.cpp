/*
 * Turns the advance of a long operation into calls of the application's callbacks, and a wish to
 * stop into a recorded error. CheckCancel is where it all meets: whatever reports something asks
 * it afterwards. Percent and Status drop its answer, so their caller learns of a cancel from the
 * next Add or Poll, or from cancelled(). Both share status_, by which a text equal to the last one
 * is not sent again.
 */
#include "global/vnkprogress.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "global/gstr.h"

namespace {
constexpr auto kPollInterval = std::chrono::milliseconds(8);
constexpr int kCallsPerClock = 64;  // the clock is read once in so many polls
constexpr int kPercentStep = 6;
constexpr std::size_t kTextSize = 1024;
}  // namespace

void VNKProgress::Reset() {
  position_ = reported_ = 0;
  cancelled_ = false;
  status_.clear();
}

bool VNKProgress::CheckCancel() {
  if (!cancelled_ && callbacks_.cancel) cancelled_ = callbacks_.cancel();
  if (cancelled_) vnkErrorSet(VNK_CANCEL, "User cancelled operation");
  return cancelled_;
}

bool VNKProgress::pollClock() {
  // Poll counts this down: 63 calls return at once, and the 64th comes here.
  untilClock_ = kCallsPerClock;
  const auto now = std::chrono::steady_clock::now();
  if (now - last_ < kPollInterval) return false;
  last_ = now;
  return CheckCancel();
}

bool VNKProgress::Add(double amount) {
  if (position_ < total_ && amount > 0) {
    position_ += amount;
    if (static_cast<long>(position_) > static_cast<long>(reported_) && callbacks_.percent && total_ > 0) {
      // The last step may overshoot: 99 of 100 and 5 more would give 104. The tiny addend saves a
      // percent that rounding left just below its whole number.
      callbacks_.percent(std::min(100, static_cast<int>(100 / total_ * position_ + 1e-9)));
      reported_ = position_;
    }
  }
  return CheckCancel();
}

void VNKProgress::Percent(int level, const char* label, double total, double done) {
  if (total <= 0) return;
  const int percent = std::clamp(static_cast<int>(100 / total * done), 0, 100);
  // After 10, 15 is dropped and 16 is sent. Zero passes at any time, so that a new count can begin
  // after a high one.
  if (percent != 0 && std::abs(percent - lastPercent_) < kPercentStep) return;
  lastPercent_ = percent;
  const std::string text = std::string(dkGStrLookup(label)) + ' ' + std::to_string(percent) + '%';
  if (text != status_) {
    status_ = text;
    if (callbacks_.status) callbacks_.status(level, text);
    if (callbacks_.percent) callbacks_.percent(percent);
  }
  CheckCancel();
}

void VNKProgress::Status(int level, const char* format, ...) {
  if (!callbacks_.status) return;
  char text[kTextSize];
  va_list values;
  va_start(values, format);
  std::vsnprintf(text, sizeof text, dkGStrLookup(format), values);
  va_end(values);
  // The std::string picks the other overload; the bare array would call this one again, without
  // end.
  Status(level, std::string(text));
}

void VNKProgress::Status(int level, const std::string& name) {
  if (!callbacks_.status || name == status_) return;
  status_ = name;
  callbacks_.status(level, name);
  CheckCancel();
}
