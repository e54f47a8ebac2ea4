// The heads of tables that only white parts: their lines are one row, and some names stand over several columns.
#pragma once

struct VNKGrid;
struct VNKPage;
struct VNKWalls;

/// Makes one row of the lines of a head, and lets names of groups stand over all columns that they name. True when
/// something changed.
bool vnkGridGroupHead(const VNKPage& page, const VNKWalls& walls, VNKGrid& grid);
