// A page with text of both directions is analysed from both sides. Each frame belongs to the side from which most of
// its lines are read, and every word to one frame only.
#pragma once

struct VNKPage;

/// Whether some lines are read from the right: then the page has to be read from that side too.
bool vnkPageHasFromRight(const VNKPage& page);
/// Puts words in the order in which they are read from the right, into spaces whose x grows to the left.
void vnkPageTurnRound(VNKPage& page);
/// Leaves each word to the frames of one side only.
void vnkPageShareGalleys(VNKPage& fromLeft, VNKPage& fromRight);
