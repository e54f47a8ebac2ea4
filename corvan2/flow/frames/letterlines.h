// Lines under words and through them, for who takes hold of them as objects.
#pragma once

#include <vector>

struct DKPage;
struct DKVisual;

/// Of these objects, the lines under and through words that have the colour of their letters.
std::vector<const DKVisual*> vnkPageFindLetterLines(DKPage* page, const std::vector<DKVisual*>& objects);
