// The lines and grounds of a row that is made out of another one.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "dkd/visual/dkvisual.h"
#include "global/quad.h"

struct DKPage;
class VNKChain;
struct VNKDrawn;

/// Calls `each` with the places of the level lines in a path, such as all of a table. Stroked ones have no height.
void vnkPathForEachLevelLine(const DKPathObject& path, const std::function<void(const Rect& line)>& each);
/// Those no farther than `near` from a height, as a path of their own.
DKPath vnkPathGetLevelLines(VNKChain& pool, const DKPathObject& path, double height, double near);

/// Some programs draw a frame of the same colour around each ground, right behind it. That is no line of the table.
bool vnkFramesGround(const std::vector<VNKDrawn>& drawn, std::size_t number);

/// Where the ground of a table's last row ends, from its upper edge to below its texts. `bottom` where it has none.
double vnkTableFindFoot(const DKPage* page, const Rect& table, double top, double bottom);

/// Makes a ground higher or lower: so far its upper and its lower edge go up.
void vnkGroundMoveEdges(DKPage* page, DKPathObject* ground, double top, double bottom);
