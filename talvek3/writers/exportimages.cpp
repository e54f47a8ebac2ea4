#include "talvek3/writers/exportimages.h"

#include <algorithm>
#include <map>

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

// The images of a page as people see them, each by itself.
std::vector<DItem> seenImages(DKDoc* doc, int index) {
  DKPage* page = dkDocGetPage(doc, index);
  const std::vector<DKImage*> images = page ? dkPageGetImageArray(page, true) : std::vector<DKImage*>();
  std::vector<DItem> all;
  for (std::size_t i = 0; i < images.size(); ++i) {
    DItem item;
    item.page = index;
    Rect seen;
    if (!dkVisGetVisibleRect(page, images[i], seen) || !rectIntersect(item.box, seen, images[i]->bbox)) continue;
    item.box = dkRectTransform(item.box, dkPageGetMatrix(page));
    if (std::min(item.box.width(), item.box.height()) < kLeast) continue;
    item.what = PictureInfo{.object = static_cast<int>(i), .withText = false, .captions = {}};
    all.push_back(std::move(item));
  }
  return all;
}

bool touch(const Rect& one, const Rect& other) {
  constexpr double kGap = 0.25;  // points, that rounding leaves between the pieces of one picture
  return one.left < other.right + kGap && other.left < one.right + kGap && one.bottom < other.top + kGap &&
         other.bottom < one.top + kGap;
}

// Images in frames are drawings to people who read the page, and images to those who want them. What is made of pieces,
// or has words and more to it than its images, stays whole.
void takeFromFrames(const std::vector<DItem>& images, std::vector<DItem>& pictures) {
  constexpr double kLeastShare = 0.8;  // of the drawing, that its images fill
  std::vector<DItem> taken;
  for (DItem& picture : pictures) {
    std::vector<DItem> inside;
    double area = 0;
    bool pieces = false;
    for (const DItem& image : images) {
      if (!rectHasPoint(picture.box, rectCentre(image.box))) continue;
      pieces |= std::ranges::any_of(inside, [&](const DItem& other) { return touch(image.box, other.box); });
      area += rectArea(image.box);
      inside.push_back(image);
    }
    const auto& info = std::get<PictureInfo>(picture.what);
    const bool drawn = info.object < 0 && info.words.empty();
    if (drawn && !pieces && !inside.empty() && area >= kLeastShare * rectArea(picture.box))
      std::ranges::move(inside, std::back_inserter(taken));
    else
      taken.push_back(std::move(picture));
  }
  pictures = std::move(taken);
}

// What no text stands beside is no picture of the text, but people want it all the same.
void addOthers(const std::vector<DItem>& images, std::vector<DItem>& pictures) {
  const std::size_t first = pictures.size();
  for (const DItem& image : images) {
    const auto isIn = [&](const DItem& other) {
      return rectHasPoint(other.box, rectCentre(image.box)) && rectArea(other.box) > rectArea(image.box) / 2;
    };
    if (std::any_of(pictures.begin(), pictures.begin() + static_cast<std::ptrdiff_t>(first), isIn)) continue;
    pictures.push_back(image);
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
  std::vector<DItem> found, pictures;
  collect(content.items, found);
  std::map<int, std::vector<DItem>> pages;
  for (DItem& each : found) pages[each.page].push_back(std::move(each));
  for (const VNKPageLook& look : content.pages) {
    const std::vector<DItem> images = seenImages(doc, look.page);
    takeFromFrames(images, pages[look.page]);
    addOthers(images, pages[look.page]);
  }
  for (auto& [page, own] : pages) std::ranges::move(own, std::back_inserter(pictures));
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
