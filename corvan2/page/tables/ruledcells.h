// Cells that lines leave together, though their texts stand in rows and columns.
#pragma once

struct VNKGrid;
struct VNKPage;

/// Parts cells of a drawn table where its other rows have columns, and where all columns have text at one height: many
/// tables have lines between the columns of their head only, or no lines between rows.
void vnkGridPartCells(const VNKPage& page, VNKGrid& grid);
