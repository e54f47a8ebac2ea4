// What has its place in the window of a browser, such as a bar at its head or a menu at its side: that is printed on
// each page anew, over all that stands there.
#pragma once

#include <optional>
#include <span>
#include <unordered_set>
#include <vector>

#include "corvan2/page/tree/pagetree.h"

struct DKPage;
struct DKVisual;

/// Whether two pages show a thing at one place, as far as a browser rounds it.
bool vnkIsPrintedAt(const Rect& one, const Rect& other);
/// Those of each page, told by the ones before and behind it.
std::vector<std::unordered_set<const DKVisual*>> vnkPagesFindOverlays(std::span<DKPage* const> pages);
/// The text of a page that stands at a point, or the nearest one above or below it. nullptr without any.
const DKVisual* vnkPageFindNearest(DKPage* page, Point at);
/// The tree of all that has its place there with the text at a point, which makes room for nothing else. None for other
/// texts.
std::optional<VNKPageTree> vnkPageReadOverlay(DKPage* page, Point at);
