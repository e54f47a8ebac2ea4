// Forms are parted into boxes, which tell what belongs where. Text that flows shows those that are tables, and loses
// the others.
#pragma once

#include <vector>

struct VNKContent;
struct VNKPage;
struct VNKPageItems;

class VNKFormBoxes {
 public:
  /// What the items of a page show of its boxes. They have been read by now.
  void Look(const VNKPageItems& items, const VNKPage& page);
  /// Sets VNKPageLook::designed for all pages of a form that loses its boxes on one of them, and for its instructions
  /// where these are no longer than it.
  void Mark(VNKContent& content) const;

 private:
  std::vector<int> pages_;  ///< that are forms
  bool lost_ = false;
};
