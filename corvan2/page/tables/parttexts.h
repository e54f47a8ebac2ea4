// What stands beside each other in one cell of a table that white parts, such as the parts of a form's head.
#pragma once

struct VNKGrid;
struct VNKPage;
struct VNKWalls;

/// Gives each of them a cell of its own: white runs down between them through all lines of the cell. Returns whether
/// any did.
bool vnkGridPartTexts(const VNKPage& page, const VNKWalls& walls, VNKGrid& grid);
