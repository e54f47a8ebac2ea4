// The places that a view went through.
#pragma once

#include <deque>

#include "global/quad.h"

/// A place in a document that Back and Forward return to.
struct VNKHistoryPos {
  int kind = 0, mode = 0;
  int page = 0;
  Rect view;  ///< what was visible, in page coordinates
  double zoom = 0;
};

class VNKHistory {
 public:
  /// Adds a place behind the current one, which it becomes; places that lay ahead are dropped, and the oldest when
  /// there are more than 100.
  void AddPos(const VNKHistoryPos& pos);
  bool CanGoBack() const { return current_ > 0; }
  bool CanGoForward() const { return current_ + 1 < places_.size(); }
  /// The place that becomes the current one; nullptr when there is none that way.
  const VNKHistoryPos* Back() { return CanGoBack() ? &places_[--current_] : nullptr; }
  const VNKHistoryPos* Forward() { return CanGoForward() ? &places_[++current_] : nullptr; }

 private:
  std::deque<VNKHistoryPos> places_;
  std::size_t current_ = 0;
};
