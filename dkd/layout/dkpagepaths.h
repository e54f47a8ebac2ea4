// The paths of a page, for each of its stories that looks for what is drawn around its letters.
#pragma once

#include <vector>

struct DKPage;
struct DKPathObject;
struct DKText;

/// In drawing order; they hold until the page changes.
const std::vector<DKPathObject*>& dkPageGetPaths(DKPage* page);
/// Likewise the texts that are nothing but a picture of a bullet, see dkd/visual/dkdrawnletters.h.
const std::vector<DKText*>& dkPageGetDrawnBullets(DKPage* page);
