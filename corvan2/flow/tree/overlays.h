// What has its place in the window of a browser, such as a bar at its head or a menu at its side: that is printed on
// each page anew, over all that stands there.
#pragma once

#include <span>
#include <unordered_set>
#include <vector>

struct DKPage;
struct DKVisual;

/// Those of each page, told by the ones before and behind it.
std::vector<std::unordered_set<const DKVisual*>> vnkPagesFindOverlays(std::span<DKPage* const> pages);
