#include "talvek3/writers/exportimages.h"

#include <algorithm>

#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkerror.h"
#include "talvek3/writers/styledwriter.h"

namespace {

constexpr double kLeast = 12;           // points; smaller ones are bullets and pieces of lines
constexpr std::size_t kMostTiles = 40;  // of a page; more are one picture that a program has cut up

void collect(const std::vector<DItem>& items, std::vector<DItem>& pictures) {
  for (const DItem& item : items) {
    if (const auto* info = std::get_if<PictureInfo>(&item.what)) {
      pictures.push_back(item);
      std::get<PictureInfo>(pictures.back().what).captions.clear();
      collect(info->captions, pictures);
    } else if (const auto* table = std::get_if<VNKTable>(&item.what)) {
      for (const auto& row : table->rows)
        for (const VNKTableCell& cell : row) collect(cell.items, pictures);
    }
  }
}

// What no text stands beside is no picture of the text, but people want it all the same.
void addOthers(DKDoc* doc, int index, std::vector<DItem>& pictures) {
  DKPage* page = dkDocGetPage(doc, index);
  if (!page) return;
  const std::size_t first = pictures.size();
  const std::vector<DKImage*> images = dkPageGetImageArray(page, true);
  for (std::size_t i = 0; i < images.size(); ++i) {
    DItem item;
    item.page = index;
    Rect seen;
    if (!dkVisGetVisibleRect(page, images[i], seen) || !rectIntersect(item.box, seen, images[i]->bbox)) continue;
    item.box = dkRectTransform(item.box, dkPageGetMatrix(page));
    const auto isIn = [&](const DItem& other) {
      return other.page == index && rectHasPoint(other.box, rectCentre(item.box)) &&
             rectArea(other.box) > rectArea(item.box) / 2;
    };
    if (std::min(item.box.width(), item.box.height()) < kLeast ||
        std::any_of(pictures.begin(), pictures.begin() + static_cast<std::ptrdiff_t>(first), isIn))
      continue;
    item.what = PictureInfo{.object = static_cast<int>(i), .withText = false, .captions = {}};
    pictures.push_back(std::move(item));
  }
  if (pictures.size() - first <= kMostTiles) return;
  DItem whole = pictures[first];
  for (std::size_t i = first; i < pictures.size(); ++i) whole.box = rectAddRect(whole.box, pictures[i].box);
  std::get<PictureInfo>(whole.what).object = -1;
  pictures.resize(first);
  pictures.push_back(std::move(whole));
}

}  // namespace

std::vector<DItem> exportFindImages(DKDoc* doc, const VNKContent& content) {
  std::vector<DItem> pictures;
  collect(content.items, pictures);
  for (const VNKPageLook& look : content.pages) addOthers(doc, look.page, pictures);
  std::ranges::stable_sort(pictures, {}, &DItem::page);
  return pictures;
}

int exportWriteImages(DKDoc* doc, const VNKContent& content, const ExportSettings& settings, const std::string& path,
                      VNKProgress& progress) {
  VNKContent pictures;
  pictures.styles.emplace_back();
  pictures.pages = content.pages;
  pictures.items = exportFindImages(doc, content);
  if (pictures.items.empty())
    return vnkErrorSet(VNK_NOT_AVAILABLE, "These pages have no pictures, so there is nothing to export.");
  ExportSettings own = settings;
  own.outputImages = 1;
  own.imageSubfolder = false;
  return exportWritePicturesOnly(doc, pictures, own, path, progress);
}
