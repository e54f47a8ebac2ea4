// Names of columns that are so near to each other that they were taken for one over several columns.
#pragma once

struct VNKGrid;
struct VNKPage;

/// Gives each of them its cell, where they stand over the figures of their columns. False when there are none.
bool vnkGridPartHead(const VNKPage& page, VNKGrid& grid);
