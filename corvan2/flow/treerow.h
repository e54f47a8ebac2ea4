// A new row, item or card of a list is made of the one above it, as the tree of the page has that: with its grounds,
// rules and signs, and with the letters of each column.
#pragma once

#include "dkd/edit/dksel.h"
#include "global/quad.h"

struct DKPage;
struct VNKCellArea;
struct VNKNewRow;

/// Whether a caret stands behind the last text of a row that has another one like it above or below.
bool vnkEndsTreeRow(const DKTLSelection& caret);
/// Makes an empty row below the one at a place. Returns VNK_NOT_IN_SCOPE, with nothing changed, where none is.
int vnkPageAddTreeRow(DKPage* page, Point at, VNKNewRow& made);
/// A long text in the first cells of such a row may have made their columns wider, and moved the others.
void vnkTreeRowFollow(VNKNewRow& made);
/// Behind the text that stands in a cell of such a row; no story where it is empty.
DKTLSelection vnkFindTextInRow(const VNKCellArea& cell);
