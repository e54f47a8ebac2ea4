// What has its place in the window of a browser, such as a bar at its head or a menu at its side: that is printed on
// each page anew, over all that stands there.
#pragma once

#include <span>
#include <unordered_set>

struct DKPage;
struct DKVisual;

/// `others`: the pages before and behind it.
std::unordered_set<const DKVisual*> vnkPageFindOverlays(DKPage* page, std::span<DKPage* const> others);
