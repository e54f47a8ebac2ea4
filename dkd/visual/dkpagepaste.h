// Puts the objects of a page of another document, mostly one of some copied objects, on top of a page.
#pragma once

#include <vector>

#include "dkd/visual/dkvisual.h"

struct DKPage;

/// The objects keep their places but for the matrix, and lie on no layer. `pasted` gets those that can be selected.
/// What they use is copied only once, however often they are pasted, as long as the source's document is open; texts
/// use the fonts of the page's document where these show the same. Returns 0 or an error code.
int dkPagePasteObjects(DKPage* page, DKPage* source, const DKMatrix& matrix, std::vector<DKVisual*>& pasted);

/// For what goes to the same place of another page: where that is turned otherwise, what was upright stays so, and as
/// far from the upper left corner.
DKMatrix dkPageGetMatrixTo(const DKPage* page, const DKPage* other);

/// Puts what can be seen of a whole page on top of another one, as a group of the user; nullptr when nothing is seen.
/// What was cropped away there stays away.
int dkPagePlacePage(DKPage* page, DKPage* source, const DKMatrix& matrix, DKGroup*& group);
