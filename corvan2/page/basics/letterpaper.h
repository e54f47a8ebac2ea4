// Letter paper that is a picture. Some programs cut it into strips.
#pragma once

struct DKPage;
struct DKVisual;
struct Rect;

/// Whether something is a picture as wide as the paper, as such strips are. `seen`: its box on the page.
bool vnkIsStripOfPaper(const DKPage* page, const DKVisual* visual, const Rect& seen);
