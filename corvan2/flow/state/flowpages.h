// Pages that text makes for itself behind the last one, when there is no room any more.
#pragma once

#include "corvan2/flow/state/flowrows.h"
#include "corvan2/flow/state/flowtext.h"

/// A page behind the last one, for text that has no room in a column; perhaps one that was taken out before.
DKPage* vnkFlowAddPage(VNKColumnFlow& state, const VNKFlowSpot& spot);
/// Gives a page that was made for text the columns of another one, from which it comes out of `first`.
void vnkFlowLayOut(VNKFlowSheet& sheet, const VNKFlowSheet& from, const VNKFlowColumn& first);
/// Takes such pages out that have no text any more.
void vnkFlowTakePagesOut(const DKTLStory& story, const VNKFlowRoom& room);
