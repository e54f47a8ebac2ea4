// Texts that nobody sees, for something opaque was drawn over them later.
#pragma once

#include <vector>

#include "global/quad.h"

struct DKPage;

/// Their boxes in page space. Some programs that recognise text put it there, too.
std::vector<Rect> vnkPageFindCoveredTexts(DKPage* page);
