// Progress of a long operation, and the question whether the user wants it to stop.
//
// The engine never talks to windows: the application fills in the callbacks. A cancel is sticky.
#pragma once

#include <chrono>
#include <functional>
#include <string>

#include "global/vnkerror.h"

class VNKProgress {
 public:
  struct Callbacks {
    std::function<void(int level, const std::string& utf8)> status;
    std::function<void(int percent)> percent;  ///< 0 to 100
    std::function<bool()> cancel;              ///< true: stop
  };

  explicit VNKProgress(double total = 100) : total_(total) {}
  void SetCallbacks(Callbacks callbacks) {
    callbacks_ = std::move(callbacks);
    Reset();
  }
  void Reset();
  void SetTotal(double total) { total_ = total; }
  double total() const { return total_; }
  double position() const { return position_; }

  /// Advances and reports whole percents. True when the operation is to stop.
  bool Add(double amount);

  /// Sends "LABEL N%" when it moved by 6 points or more. The label is looked up like the formats of `Status`.
  void Percent(int level, const char* label, double total, double done);
  /// Says what is being done: a format and its values, as for `vnkErrorSet`. It is English in the code and sent in the
  /// language of the interface, when resources/messages has it. Level 0 is the main line.
  void Status(int level, const char* format, ...) __attribute__((format(printf, 3, 4)));
  /// A name that is the same in all languages.
  void Status(int level, const std::string& name);

  /// Asks whether to stop and then records error 31.
  bool CheckCancel();

  /// For inner loops: asks at most every 10 ms, which costs next to nothing in between.
  bool Poll() {
    if (cancelled_) return CheckCancel();
    if (--untilClock_ > 0) return false;
    return pollClock();
  }
  /// The same for steps that take long themselves, such as the rows of an image: looks at the clock each time.
  bool PollStep() {
    untilClock_ = 0;
    return Poll();
  }
  void Cancel() { cancelled_ = true; }
  bool cancelled() const { return cancelled_; }

 private:
  bool pollClock();

  double position_ = 0, reported_ = 0, total_;
  bool cancelled_ = false;
  int untilClock_ = 0, lastPercent_ = 0;
  std::chrono::steady_clock::time_point last_{};
  std::string status_;
  Callbacks callbacks_;
};
