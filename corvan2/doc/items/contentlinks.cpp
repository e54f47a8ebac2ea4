#include "corvan2/doc/items/contentlinks.h"

#include <algorithm>
#include <cmath>

#include "corvan2/doc/items/ditem.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dkportfolio.h"
#include "dkd/form/dkbookmark.h"
#include "global/vnkutils.h"

namespace {

// Whether people read or see a file: others may be programs, which office programs start.
bool isToBeRead(const std::string& path) {
  constexpr std::string_view kMore[] = {".htm", ".html", ".rtf", ".csv", ".xlsx", ".pptx", ".odp", ".epub",
                                        ".gif", ".svg",  ".ps",  ".mp4", ".xml",  ".md",   ".zip"};
  const std::string lower = vnkStrLower(path);
  return !collectionPathMimeType(path).empty() ||
         std::ranges::any_of(kMore, [&lower](std::string_view ending) { return lower.ends_with(ending); });
}

// Links without a scheme get one; what a browser would run, or nobody knows, is no link.
bool makeSafe(DKLink& link) {
  if (link.kind == DKLink::File) return isToBeRead(link.target);
  if (link.kind != DKLink::URI) return link.kind != DKLink::None;
  link.target = vnkCompleteAddress(link.target);
  return vnkIsSafeAddress(link.target);
}

// How far text may begin above the place that a link names, in points. Some programs name the middle of a heading's first
// line.
double mostAbove(const DItem& item, const VNKContent& content) {
  constexpr double kAbove = 3, kOfHeading = 0.5;  // the latter: ems
  const auto* para = std::get_if<ParaInfo>(&item.what);
  if (!para || para->heading == 0 || para->runs.empty()) return kAbove;
  return std::max(kAbove, kOfHeading * content.styles[static_cast<std::size_t>(para->runs[0].style)].size);
}

}  // namespace

int VNKLinks::findPlace(const DKDest& dest) {
  if (dest.page < 0 || static_cast<std::size_t>(dest.page) >= pages_.size() ||
      !pages_[static_cast<std::size_t>(dest.page)])
    return -1;
  DKPage* page = dkDocGetPage(doc_, dest.page);
  if (!page) return -1;
  const double top = dest.fit == DKDest::Rectangle ? dest.view.top : dest.top;
  const bool has = dest.fit == DKDest::Rectangle || dest.hasTop;
  const Point point = dkPointTransform({dest.hasLeft ? dest.left : 0, top}, dkPageGetMatrix(page));
  const Place place{dest.page, has ? std::round(point.y) : HUGE_VAL};
  return places_.try_emplace(place, static_cast<int>(places_.size())).first->second;
}

int VNKLinks::Add(const DKDict* annot, VNKContent& content) {
  VNKContentLink link{dkDictReadLink(doc_, annot)};
  if (!makeSafe(link.link)) return -1;
  if (link.link.kind == DKLink::Place) link.target = findPlace(link.link.dest);
  content.links.push_back(std::move(link));
  return static_cast<int>(content.links.size()) - 1;
}

void VNKLinks::ReadOutline(VNKContent& content) {
  for (const DKBookmark& each : dkDocGetBookmarks(doc_)) {
    const DKLink link = dkBookmarkGetLink(doc_, each.item);
    const int target = link.kind == DKLink::Place ? findPlace(link.dest) : -1;
    content.outline.push_back({each.title, each.level, target});
  }
}

void VNKLinks::PlaceTargets(VNKContent& content) const {
  if (content.items.empty()) {  // nothing has a place
    for (VNKOutline& entry : content.outline) entry.target = -1;
    for (VNKContentLink& link : content.links) link.target = -1;
    return;
  }
  content.targets = static_cast<int>(places_.size());
  std::map<int, std::vector<std::size_t>> pages;
  for (std::size_t i = 0; i < content.items.size(); ++i) pages[content.items[i].page].push_back(i);
  for (const auto& [place, target] : places_) {
    const auto page = pages.lower_bound(place.page);
    std::size_t best = page == pages.end() ? content.items.size() - 1 : page->second.front();
    if (page != pages.end() && page->first == place.page && place.top != HUGE_VAL) {
      best = page->second.back();
      double least = HUGE_VAL;
      for (const std::size_t i : page->second) {
        const double below = place.top - content.items[i].box.top;
        if (below > -mostAbove(content.items[i], content) && below < least) best = i, least = below;
      }
    }
    content.items[best].targets.push_back(target);
  }
}
