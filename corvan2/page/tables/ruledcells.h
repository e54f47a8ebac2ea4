// Cells that lines leave together, though their texts stand in rows and columns.
#pragma once

#include <cstddef>
#include <functional>
#include <span>

struct VNKGrid;
struct VNKPage;

/// Parts cells of a drawn table where its other rows have columns, and where all columns have text at one height: many
/// tables have lines between the columns of their head only, or no lines between rows.
void vnkGridPartCells(const VNKPage& page, VNKGrid& grid);

/// Parts a row at these heights, from top to bottom. Cells of several rows go on over all of them, and so do those that
/// `stays` tells by their numbers.
void vnkGridPartRow(VNKGrid& grid, int row, std::span<const double> edges,
                    const std::function<bool(std::size_t)>& stays = {});
