// Short texts stay on one line while there is white beside them. The frame of a heading, a name or a date may end where
// texts at other heights do, which tells nothing about its own line.
#pragma once

#include <optional>

struct DKTLStory;
struct VNKNeighbours;

/// Paragraphs that had one line, and got too long for their frame, get the white beside that line if it holds all of
/// them. In a column of running text they break at its edge. `others` is what stands around it, if somebody has looked.
/// Returns 0 or an error code.
int vnkStoryKeepOnOneLine(DKTLStory& story, std::optional<VNKNeighbours>& others);
