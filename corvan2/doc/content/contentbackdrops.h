// What is drawn behind the texts of a page, and is neither their ground nor a line between them: curves, bands, the
// colour of a margin.
#pragma once

#include <map>

#include <vector>

#include "corvan2/doc/items/plainboxes.h"
#include "global/quad.h"

struct DItem;
struct DKPage;
struct DKVisual;
struct VNKContent;
struct VNKPageItems;

/// The strength of pictures that dark letters stand on, see PictureInfo::pale.
constexpr double kVNKPale = 0.3;

/// All that a page draws besides text and groups, in drawing order: PictureInfo::parts counts in it.
std::vector<DKVisual*> vnkPageListDrawn(DKPage* page);

/// Looks for them on the page, whose items are complete.
void vnkItemsFindBackdrops(VNKPageItems& items);
/// Makes pictures of those that no item shows, in VNKContent::backdrops. The letters have their own colours still.
/// Returns how many small signs are left on each page, such as the dots of a time line: text that flows has none.
std::map<int, int> vnkItemsTakeBackdrops(VNKPageItems& items);
/// Whether one of them adorns its page. Others lie behind a text, and go with it.
bool vnkIsAtPageEdge(const VNKContent& content, const DItem& item);
/// Whether a text lies on a box, also one that stands beside others. Cells of tables have grounds of their own.
bool vnkHasTextOn(const DItem& item, const Rect& box);
