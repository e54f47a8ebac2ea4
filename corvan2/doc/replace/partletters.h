// Single letters of a page as objects of their own, to be moved or taken away.
#pragma once

#include <vector>

#include "dkd/visual/dkpagetext.h"

class VNKMarkedPlaces;
struct DKPage;
struct DKVisual;

/// Cuts texts so that the marked letters are texts of their own, and gives these.
std::vector<DKVisual*> vnkPagePartLetters(DKPage* page, const VNKMarkedPlaces& marked);
/// Takes letters away where they stand. Nothing moves. Returns 0 or an error code.
int vnkPageEmptyText(DKPage* page, const DKPageText& text, const DKTextRange& range);
