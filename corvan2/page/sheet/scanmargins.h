// The white or grey margin around what a scanned page shows.
#pragma once

#include "global/quad.h"

class VNKProgress;
struct DKPage;

/// What a page shows within such a margin, in page space. The whole crop box for pages that are no scans, for those
/// without a margin, and for blank ones. Returns 0, or `VNK_CANCEL` when the progress object stopped it.
int vnkScanFindContent(DKPage* page, VNKProgress* progress, Rect& content);
