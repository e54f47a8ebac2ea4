// What came of reading a table: each of its figures has a cell of its own.
//
// Lines, white and the names of columns tell where cells are, but between some of them there may be none of these. Two
// figures beside each other in row after row are two columns nevertheless, and lines that each have a name and their
// figures are rows.
#pragma once

struct VNKGrid;
struct VNKPage;

/// Parts the cells that have several. False when there are none.
bool vnkGridPartFigures(const VNKPage& page, VNKGrid& grid);
