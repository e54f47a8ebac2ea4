// A page is looked at as a whole before its copy goes out: no line of it may be missing.
#pragma once

struct VNKPage;
struct VNKPageItems;

/// Puts lines of which no item has any word where they stand, with the looks of the text next to them.
void vnkItemsAddMissedLines(VNKPageItems& items, const VNKPage& page);
