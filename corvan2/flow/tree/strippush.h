// How far what stands on the pages behind goes along when the first one gets longer or shorter.
//
// All stands as far below the lowest thing above it as before. Columns that go on from one page to the next do so by
// themselves, and what runs across them follows the longest one.
#pragma once

#include <array>
#include <unordered_map>
#include <unordered_set>

#include "corvan2/page/tree/pagenode.h"

class VNKStripPush {
 public:
  /// `paper`: of all pages.
  explicit VNKStripPush(const Rect& paper) : paper_(paper) {}
  /// How far a thing of the first page reached down, or reaches now.
  void AddBefore(double left, double right, double to) { add(before_, left, right, to); }
  void AddNow(double left, double right, double to) { add(now_, left, right, to); }

  /// The next page, whose head is so far below that of the strip. `cut`: cards that go on there.
  void Push(const VNKNode& page, double begin, const std::unordered_set<const VNKNode*>& cut);

  double Of(const VNKNode& node) const { return find(down_, node); }
  /// Of the foot of a ground that was cut.
  double OfFoot(const VNKNode& node) const { return feet_.contains(&node) ? find(feet_, node) : Of(node); }

 private:
  using Sky = std::array<double, 160>;  ///< how far down something reaches in each part of the width
  using Downs = std::unordered_map<const VNKNode*, double>;

  static double find(const Downs& downs, const VNKNode& node) {
    const auto found = downs.find(&node);
    return found == downs.end() ? 0 : found->second;
  }
  void add(Sky& sky, double left, double right, double to) const;
  double findFoot(const Sky& sky, double left, double right) const;
  double findDown(const Rect& box) const;
  void push(const VNKNode& node, const Rect& across, const std::unordered_set<const VNKNode*>& cut);
  std::size_t placeOf(double x) const;

  const Rect paper_;
  double head_ = 0;  ///< of the page, as high as its top is in page space
  Sky before_{}, now_{};
  Downs down_, feet_;
};
