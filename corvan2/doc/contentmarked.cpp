/*
 * Applies boxes that were drawn as annotations to the items of one page. Both functions bring each
 * box into the space of the items with `items.shown` and count an item as inside when its centre
 * is. Zones only change the order of the items, while crops and images take items out, and an
 * image puts a picture in the place of those it took.
 */
#include "corvan2/doc/contentmarked.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "corvan2/doc/contentheads.h"
#include "corvan2/doc/pageitems.h"
#include "corvan2/page/annots.h"
#include "dkd/document/dkpage.h"

void vnkItemsKeepZones(VNKPageItems& items) {
  for (const VNKAnnot& each : vnkPageReadAnnots(items.page->doc, items.index)) {
    if (vnkAnnotGetKind(each.annot) != VNKAnnotKind::Zone) continue;
    const Rect zone = dkRectTransform(each.rect, items.shown);
    const auto isIn = [&](std::size_t i) { return rectHasPoint(zone, rectCentre(items[i].box)); };
    std::size_t to = items.before;
    while (to < items.size() && !isIn(to)) ++to;
    for (std::size_t i = to; i < items.size(); ++i) {
      if (!isIn(i)) continue;
      // `starts` runs parallel to the items, so both lists get the same turn. With to = 2 and i =
      // 5 the item at 5 goes to 2, and those at 2, 3 and 4 move up by one in their old order.
      const auto turn = [to, i](auto& list) {
        const auto begin = list.begin();
        std::rotate(begin + static_cast<std::ptrdiff_t>(to), begin + static_cast<std::ptrdiff_t>(i),
                    begin + static_cast<std::ptrdiff_t>(i) + 1);
      };
      turn(items.content.items);
      turn(items.starts);
      ++to;
    }
  }
}

void vnkItemsKeepMarked(VNKPageItems& items) {
  std::vector<Rect> crops, images;
  for (const VNKAnnot& each : vnkPageReadAnnots(items.page->doc, items.index)) {
    const auto kind = vnkAnnotGetKind(each.annot);
    if (kind == VNKAnnotKind::Crop) crops.push_back(dkRectTransform(each.rect, items.shown));
    if (kind == VNKAnnotKind::Image) images.push_back(dkRectTransform(each.rect, items.shown));
  }
  const auto isIn = [](const std::vector<Rect>& areas, const DItem& item) {
    return std::ranges::any_of(areas, [&](const Rect& area) { return rectHasPoint(area, rectCentre(item.box)); });
  };
  if (!crops.empty()) {
    // `running` can hold heads of other pages, so the page is compared before anything is dropped.
    const auto isOut = [&](const DItem& item) { return item.page == items.index && !isIn(crops, item); };
    items.Take([&](std::size_t i) { return isOut(items[i]); });
    std::erase_if(items.running, isOut);
  }
  for (const Rect& image : images) {
    const auto isInside = [&](const DItem& item) { return isIn({image}, item); };
    // Image boxes count by their own centre, so where there are crops, one outside of them makes
    // no picture.
    if (!crops.empty() && !isIn(crops, {.box = image})) continue;
    auto [inside, place] = items.Take([&](std::size_t i) { return isInside(items[i]); });
    std::erase_if(items.running, [&](const DItem& item) { return item.page == items.index && isInside(item); });
    // Where nothing but a drawing stood, it comes behind what is above it.
    if (place == items.size())
      for (place = items.before; place < items.size() && items[place].box.bottom > image.top;) ++place;
    DItem item;
    item.page = items.index;
    item.box = image;
    item.what = PictureInfo{.words = vnkItemsGetText(inside), .captions = {}};
    items.Insert(place, std::move(item));
  }
}
