// What people take for one thing with a card, a badge or a button: the words and pictures on it, and its shadow.
#pragma once

#include <vector>

struct DKPage;
struct DKVisual;

/// What goes along when such a ground is dragged, or a picture with a border; nothing for all else. The page's texts
/// have their frames.
std::vector<DKVisual*> vnkPageFindStandingOn(DKPage* page, const DKVisual* ground);
