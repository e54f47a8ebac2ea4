// Columns of running text, for exports that have such columns, too.
#pragma once

#include <vector>

#include "global/quad.h"

struct VNKPage;
struct VNKPageItems;

/// Long lists beside each other, each with titles of its own, as menus and reference cards have them: where they are on
/// the shown page, from left to right. None where the page has columns of running text.
std::vector<Rect> vnkItemsFindLists(const VNKPageItems& items, const VNKPage& page);

/// Fills in DItem::column of the page's items.
void vnkItemsFindColumns(VNKPageItems& items, const VNKPage& page);

/// Has the page's columns read one after the other, with nothing between them.
void vnkItemsReadColumns(VNKPageItems& items);

/// Joins what goes on at the top of the next column where pictures or titles hid that.
void vnkItemsJoinColumns(VNKPageItems& items);
