// Tables of which somebody tells the cells: the tags of a document, or the page itself, once its text was edited.
//
// White parts the columns of many tables. Who types there leaves less of it, so the frames of their texts say from then
// on which cells they are.
#pragma once

#include <span>

#include "corvan2/page/basics/grids.h"

struct VNKPage;
struct DKTLGalley;
struct VNKGalley;
struct VNKWalls;

struct VNKKnownCell {
  VNKGridCell place;
  Rect text;
  bool any = false;  ///< it has text
};
/// Halfway between the texts of its cells stand their edges, but where lines part rows. False where the cells don't
/// stand in `rows` and `columns`.
bool vnkGridFromCells(std::span<const VNKKnownCell> cells, int rows, int columns, const VNKWalls& walls, VNKGrid& grid);

/// Adds the tables that stored frames tell, in place of what is drawn there. The page has its words.
void vnkPageAddStoredTables(VNKPage& page);
/// Who types a row into a table without lines writes a paragraph more into each cell of the row above. In `grid`, which
/// such frames tell, these become a row of their own. The page has its paragraphs.
void vnkGridPartTypedRows(const VNKPage& page, VNKGrid& grid);

/// Lets a frame tell which cell it is, where nothing else would.
void vnkGalleyNoteCell(const VNKPage& page, const VNKGalley& galley, DKTLGalley& frame);
