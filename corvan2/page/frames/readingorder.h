// Reading order: the frames of a page are cut into bands from top to bottom, and a band into columns from left to
// right.
//
// Bands that can be cut at the same place belong to the same columns, which are read one after the other. The rows of a
// table are bands that stay by themselves.
#pragma once

struct VNKPage;

void vnkPageSortGalleys(VNKPage& page);
