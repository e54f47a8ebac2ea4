#pragma once

struct VNKGrid;
struct VNKPage;
struct VNKWalls;

// Makes one row of the lines of a table's head that white alone parted, and lets names of groups stand over all columns
// that they name. True when something changed.
bool vnkGridGroupHead(const VNKPage& page, const VNKWalls& walls, VNKGrid& grid);
