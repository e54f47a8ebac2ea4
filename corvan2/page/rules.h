// What stands between texts: ruled lines part titles, rows and footnotes, and text does not flow through pictures.
#pragma once

#include <vector>

#include "corvan2/page/vnkpage.h"

/// What stands on a page, in one of its upright spaces.
VNKObstacles vnkPageFindObstacles(const VNKPage& page, std::uint16_t turn);

/// Where a path or an image is seen; lines have no area. False when it isn't.
bool vnkGetDrawnBox(const DKPage* page, const DKVisual* visual, Rect& box);
/// Where a form shows something. False when it holds nothing but text, for some programs write that into forms.
bool vnkGetFormBox(const DKPage* page, const DKVisual* form, Rect& box);
/// Where any object of a block is seen (VNKBlock::drawn).
bool vnkGetSeenBox(const DKPage* page, const DKVisual* visual, Rect& box);

/// Finds those pictures among them that a frame's text runs around, with the room that it leaves, and text boxes that
/// people have put over it.
void vnkGalleyFindAround(const VNKPage& page, VNKGalley& galley, const VNKObstacles& obstacles);
