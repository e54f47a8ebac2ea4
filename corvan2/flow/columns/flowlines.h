// Brings the lines of a text to the columns where there is room for them. Those that come to another page get a frame
// there, which goes when they leave.
#pragma once

#include "corvan2/flow/state/flowrows.h"

void vnkFlowPlaceLines(DKTLStory& story, const VNKFlowRoom& room);
/// Makes frames as high as the lines that they have got, and drops those that have none.
void vnkFlowFitGalleys(DKTLStory& story);
/// Keeps the first `count` frames.
void vnkFlowDropGalleys(DKTLStory& story, std::size_t count);
