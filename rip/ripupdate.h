// What a drawing tells its caller on the way: how far it is, and which part of the page has become new.
#pragma once

#include <chrono>
#include <functional>

#include "rip/ripsurface.h"

class VNKProgress;

class RipUpdates {
 public:
  using Function = std::function<void(RipSurface& surface, const RipBox& changed)>;

  explicit RipUpdates(const Function& update) : update_(update) {}
  void SetSurface(RipSurface& surface) { surface_ = &surface; }

  /// The surface itself was painted on, not one of a group that is composed later.
  bool Wants(const RipSurface& painted) const { return update_ && &painted == surface_; }
  /// Collects the part and hands over what was collected, at first soon and then now and then.
  void Add(const RipBox& painted);

 private:
  RipSurface* surface_ = nullptr;
  const Function& update_;
  RipBox changed_;
  std::chrono::steady_clock::time_point next_ = std::chrono::steady_clock::now() + std::chrono::milliseconds(150);
};

/// Steps through a part of a progress object's total, in tenths however many objects there are.
class RipSteps {
 public:
  RipSteps(VNKProgress* progress, double span, int objects) : progress_(progress), span_(span), objects_(objects) {}
  void Next();

 private:
  VNKProgress* progress_;
  double span_;
  int objects_, done_ = 0;
};
