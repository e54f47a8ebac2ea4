/*
 * Adds places to a trail whose last entry is the current one after each call.
 */
#include "global/vnkhistory.h"

void VNKHistory::AddPos(const VNKHistoryPos& pos) {
  constexpr std::size_t kMostPlaces = 100;
  // Resizing an empty list would put a blank place in it.
  if (!places_.empty()) places_.resize(current_ + 1);
  places_.push_back(pos);
  if (places_.size() > kMostPlaces) places_.pop_front();
  current_ = places_.size() - 1;
}
