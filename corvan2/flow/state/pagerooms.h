// The rooms of a page, as it was read: places whose texts keep to themselves. Who wants to know what an edit may move
// asks this list; a new kind of place is one more entry in it.
#pragma once

#include <vector>

#include "corvan2/flow/state/flowcolumns.h"

/// All that stands on the sheet is where it belongs. `upright`: from the page to its columns.
std::vector<VNKPageRoom> vnkFlowListRooms(const DKMatrix& upright, const VNKFlowSheet& sheet);
/// Where a text of the story stands among the labels; nullptr for none.
const VNKPageRoom* vnkFlowFindDrawing(const VNKFlowSheet& sheet, const DKVisual* label);

/// Whether something is drawn under or around texts, and can get longer.
bool vnkFlowIsGround(const VNKFlowItem& item);
/// Whether a path has lines and right angles only, but for round corners: boxes, and all lines of a form.
bool vnkVisualIsRuled(const DKVisual* visual);
/// Whether it is one ground or border, which can get longer: such a path, a gradient, or both in a clip of their own.
bool vnkVisualIsGround(const DKVisual* visual);
