/*
 * Collects the text of items, going down into captions and table cells, and tells on which side of
 * an area a box stands.
 */
#include "corvan2/doc/items/itemtexts.h"

#include <cmath>

// The item has to hold a paragraph, otherwise `std::get` throws.
istr vnkItemGetText(const DItem& item) {
  istr text;
  for (const TextRun& run : std::get<ParaInfo>(item.what).runs) text += run.text;
  return text;
}

istr vnkItemsGetText(const std::vector<DItem>& items) {
  istr all;
  const auto add = [&all](const istr& text) {
    // A blank goes between two texts that both say something, so empty items leave no double
    // blanks.
    if (!all.empty() && !text.empty()) all += u' ';
    all += text;
  };
  for (const DItem& item : items) {
    if (std::holds_alternative<ParaInfo>(item.what)) add(vnkItemGetText(item));
    if (const auto* picture = std::get_if<PictureInfo>(&item.what)) {
      add(picture->words);
      add(vnkItemsGetText(picture->captions));
    }
    if (const auto* table = std::get_if<VNKTable>(&item.what))
      for (const auto& row : table->rows)
        for (const VNKTableCell& cell : row) add(vnkItemsGetText(cell.items));
  }
  return all;
}

DKTLAlign vnkAlignIn(const Rect& area, const Rect& box) {
  constexpr double kCentred = 0.15;  // of the area; what is farther off belongs to one of its sides
  const double left = box.left - area.left, right = area.right - box.right;
  // In an area 100 wide, margins of 20 and 30 differ by less than 15 and mean centred; 10 and 40
  // mean left. A box that fills the area counts as centred.
  return std::fabs(left - right) < kCentred * area.width() ? DKTLAlign::Centre
         : left < right                                    ? DKTLAlign::Left
                                                           : DKTLAlign::Right;
}
