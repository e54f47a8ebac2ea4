// Program text whose lines consist of parts that stand apart, as labels, commands and remarks do. Their columns are
// texts of their own on the page, and lines again where text flows. So are reports that line printers have written.
#pragma once

struct VNKPage;
struct VNKPageItems;

/// Fills in VNKPageItems::listings, before the texts of the page are read. What seemed to be a table there is none.
void vnkItemsFindListings(VNKPageItems& items, const VNKPage& page);
/// Makes one paragraph of each of them. Blanks keep its parts where they stood.
void vnkItemsJoinListings(VNKPageItems& items);
