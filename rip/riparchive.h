// Parts of pages as pixels, for files that can't have what is transparent.
#pragma once

#include "dkd/save/dkpdfa.h"

/// See DKPDFADraw.
int ripArchiveDraw(DKPage* page, const Rect& place, double scale, VNKProgress* progress, DKPDFAPicture& picture);
