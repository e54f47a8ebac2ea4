// Columns that the rows of a drawn table have in common, though no lines part them: many tables have nothing but
// grounds of their rows, and an upright line at the side.
#pragma once

struct VNKGrid;
struct VNKPage;

/// Parts cells below each other where the texts of all of them begin at the same places.
void vnkGridPartCommonColumns(const VNKPage& page, VNKGrid& grid);
