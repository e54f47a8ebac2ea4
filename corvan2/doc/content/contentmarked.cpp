#include "corvan2/doc/content/contentmarked.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "corvan2/doc/content/contentpictures.h"
#include "corvan2/doc/items/pageitems.h"
#include "corvan2/page/basics/annots.h"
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

static bool isIn(const std::vector<Rect>& areas, const Rect& box) {
  return std::ranges::any_of(areas, [&](const Rect& area) { return rectHasPoint(area, rectCentre(box)); });
}

void vnkItemsFindMarked(VNKPageItems& items) {
  for (const VNKAnnot& each : vnkPageReadAnnots(items.page->doc, items.index)) {
    const auto kind = vnkAnnotGetKind(each.annot);
    if (kind == VNKAnnotKind::Crop) items.crops.push_back(dkRectTransform(each.rect, items.shown));
    if (kind == VNKAnnotKind::Image) items.images.push_back(dkRectTransform(each.rect, items.shown));
  }
  if (!items.crops.empty())
    std::erase_if(items.images, [&items](const Rect& image) { return !isIn(items.crops, image); });
}

bool vnkItemsIsText(const VNKPageItems& items, const Rect& line) {
  return (items.crops.empty() || isIn(items.crops, line)) && !isIn(items.images, line);
}

void vnkItemsKeepMarked(VNKPageItems& items, const VNKPage& page) {
  const auto isOut = [&items](const DItem& item) {  // its paragraphs have lost what isn't wanted
    return !std::holds_alternative<ParaInfo>(item.what) && item.page == items.index && !vnkItemsIsText(items, item.box);
  };
  if (!items.crops.empty() || !items.images.empty()) items.Take([&](std::size_t i) { return isOut(items[i]); });
  for (const Rect& image : items.images) {
    DItem item;
    item.page = items.index;
    item.box = image;
    item.what = PictureInfo{.words = vnkItemsGetWords(items, page, image), .captions = {}};
    std::size_t place = items.before;  // ahead of what follows below it
    while (place < items.size() &&
           (!rectOverlapX(items[place].box, image) || rectCentre(items[place].box).y > rectCentre(image).y))
      ++place;
    items.Insert(place, std::move(item));
  }
}
