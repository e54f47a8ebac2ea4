// The lines above and below a table whose rows lines part: the white that its texts have around them is in it, too.
#pragma once

struct VNKGrid;
struct VNKWalls;

/// Lets the first row begin and the last one end there. False when there is none, or they do so already.
bool vnkGridTakeClosingLines(const VNKWalls& walls, VNKGrid& grid);
