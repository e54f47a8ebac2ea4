// Forms are parted into boxes, which tell what belongs where. Text that flows shows those that are tables, and loses
// the others. So do plots, plans, and forms that were printed without their fields, where many lines are lost.
#pragma once

#include <vector>

struct VNKContent;
struct VNKPage;
struct VNKPageItems;

class VNKFormBoxes {
 public:
  /// What the items of a page show of its boxes. They have been read by now.
  void Look(const VNKPageItems& items, const VNKPage& page);
  /// Sets VNKPageLook::designed for all pages of a form that loses its boxes on one of them, and for what
  /// explains it where that is no longer and no running text; and for each page that loses lines longer than itself.
  void Mark(VNKContent& content) const;

 private:
  std::vector<int> forms_, drawn_;  ///< pages; the latter lose many lines
  bool lost_ = false;
};
