// The lines and grounds of a row that is made out of another one.
#pragma once

#include "global/quad.h"

struct DKPage;
struct DKPathObject;
struct VNKGrid;

/// Columns that only white parts end with their longest text, but lines and grounds of the rows go on: widens the box
/// of such a table to theirs.
void vnkTableWiden(const DKPage* page, const VNKGrid& grid, Rect& table);

/// A row that has room for another one below its texts.
struct VNKHighRow {
  double top, edge, bottom;  ///< `edge`: where the new row begins
  double left, right;        ///< of the table
};

/// Makes a ground higher or lower: so far its upper and its lower edge go up.
void vnkGroundMoveEdges(DKPage* page, DKPathObject* ground, double top, double bottom);

/// Lines from cell to cell and grounds end at the new edge then, and begin again below it. Lines between rows stand
/// there as well; `last`: those above the row, for what is below it closes the table. Returns 0 or an error code.
int vnkPagePartRow(DKPage* page, const VNKHighRow& row, bool last);
