// Which pictures and text boxes the lines of a frame keep out of.
//
// Text that was set around a picture stands beside it in several lines, and none of its lines runs over it. The
// distance that it keeps there is the one that new lines keep too.
#pragma once

#include <cstdint>
#include <vector>

struct VNKGalley;
struct VNKObstacles;
struct VNKPage;

/// Finds those pictures among them that a frame's text runs around, with the room that it leaves, and text boxes that
/// people have put over it: `over` are all of the page.
void vnkGalleyFindAround(const VNKPage& page, VNKGalley& galley, const VNKObstacles& obstacles,
                         const std::vector<std::uint32_t>& over);
