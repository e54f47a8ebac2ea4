// Pages as tables, for formats that can put nothing else in its place: a grid runs along the edges of all frames and
// pictures, and each of them is a cell.
#pragma once

#include "corvan2/doc/items/ditem.h"

/// The content was read with VNKReadOptions::layout; each page becomes a table.
void exportMakeGrid(VNKContent& content);
