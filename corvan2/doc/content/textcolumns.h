// Columns of running text, for exports that have such columns, too.
#pragma once

struct VNKPage;
struct VNKPageItems;

/// Fills in DItem::column of the page's items.
void vnkItemsFindColumns(VNKPageItems& items, const VNKPage& page);

/// Joins what goes on at the top of the next column where pictures or titles hid that.
void vnkItemsJoinColumns(VNKPageItems& items);
