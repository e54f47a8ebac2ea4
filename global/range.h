// Page ranges as users write them ("1-3,7,10-#"), and the places that a view went through.
#pragma once

#include <climits>
#include <deque>
#include <string>
#include <string_view>
#include <vector>

#include "global/quad.h"

/// Stands for the last page of the document, whatever its number.
constexpr int kRangeEnd = 1000000;

struct PageRange {
  struct Part {
    int first, last;  ///< counted from 0
  };
  std::vector<Part> parts;
};

/// Reads a range of at most 24 parts. "#" is the last page and "-1" means all pages. Returns 0 or an error code.
int rangeParse(PageRange& range, std::string_view text);

/// The text of a range, which has at most 12 characters. Returns 0 or an error code.
int rangeToStr(std::string& text, const PageRange& range);

bool rangeContains(const PageRange& range, int page, int pageCount);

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
