// Worksheets to reckon with: numbered lines, each with its number again at the right, where the outcome is written.
#pragma once

#include <vector>

#include "corvan2/page/basics/grids.h"

struct VNKPage;

/// Adds them with a row for each line: its number, its text, the number again, and room for the amount.
void vnkPageFindWorksheets(const VNKPage& page, std::vector<VNKTableArea>& tables);
