// What is a table on a page, and where its cells are.
//
// Thin lines and the edges of boxes are walls. Walls that touch belong to one drawing; it is a table when it parts text
// into rows and columns. Neighbours without a wall between them are one merged cell.
#pragma once

#include <vector>

#include "corvan2/page/tables/boxcells.h"
#include "global/quad.h"

struct VNKPage;

/// Fills VNKPage::grids. The page has its words.
void vnkPageFindGrids(VNKPage& page);

/// From top to bottom. The page is read to its end. `blank`: what parts columns in boxes that people have drawn.
std::vector<VNKTableArea> vnkPageFindTables(const VNKPage& page, double blank = kCellBlank);
/// Fills VNKPage::tables with them. True when it has more grids then: those of tables that marks, tags or white part.
/// Its lines are to be found anew.
bool vnkPageAddTables(VNKPage& page);
