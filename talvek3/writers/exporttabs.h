// A page as rows and columns of text, as a typewriter with tabs would have it, for web pages that keep the layout.
//
// Each paragraph is a cell, and a line is as many as wide gaps part. What begins at nearly the same place stands in one
// column; empty cells and rows fill what is between.
#pragma once

#include "corvan2/doc/items/ditem.h"

/// One table for each page, in place of its items. The content was read with VNKReadOptions::layout.
void exportMakeTabs(VNKContent& content);
