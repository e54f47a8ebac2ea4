// The rooms of a page, as it was read: places whose texts keep to themselves. Who wants to know what an edit may move
// asks this list; a new kind of place is one more entry in it.
#pragma once

#include "corvan2/flow/state/flowcolumns.h"

/// While a sheet is read: what is as large as its page and stands in no column. A box that ends with its text goes
/// along with that from now on. `upright`: from the page to its columns.
void vnkFlowAddLargeRooms(const DKMatrix& upright, VNKFlowSheet& sheet);
/// All others, once all that stands on the sheet is where it belongs.
void vnkFlowListRooms(VNKFlowSheet& sheet);
/// Where a text of the story stands among the labels; nullptr for none.
const VNKPageRoom* vnkFlowFindDrawing(const VNKFlowSheet& sheet, const DKVisual* label);

/// Whether it is a shadow with soft edges.
bool vnkVisualIsSoft(const DKVisual* visual);
/// Whether something is drawn under or around texts, and can get longer.
bool vnkFlowIsGround(const VNKFlowItem& item);
/// Whether a path has lines and right angles only, but for round corners: boxes, and all lines of a form.
bool vnkVisualIsRuled(const DKVisual* visual);
/// Whether it is one ground or border, which can get longer: such a path, a gradient, or both in a clip of their own.
bool vnkVisualIsGround(const DKVisual* visual);
