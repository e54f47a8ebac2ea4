// Tables that lines part, as people fill them in: from cell to cell, and a row more where they want one.
#pragma once

#include <optional>
#include <vector>

#include "corvan2/flow/newrow.h"
#include "dkd/edit/dksel.h"

struct DKPage;

/// Where Tab leads from a place in a table.
struct VNKTableWay {
  std::optional<VNKCellArea> to;  ///< none behind the last cell, and before the first
};
/// None outside of such a table. `made`: the last row that was.
std::optional<VNKTableWay> vnkFindTableWay(DKPage* page, Point from, bool back, const VNKNewRow& made);

/// The cell at a place of the row that was just made; none beside it. While that row is empty no reading may find it.
std::optional<VNKCellArea> vnkFindNewCell(DKPage* page, Point at, const VNKNewRow& made);

/// Where somebody goes on in a cell: in a text of its own, or else at the end of what stands there, which is `end`
/// then.
std::optional<VNKEmptyCell> vnkEnterCell(const VNKCellArea& cell, DKTLSelection& end);

/// Whether somebody can begin in a row that was just made: other texts may have kept its place.
bool vnkRowTakesWords(const VNKNewRow& made);

/// Makes an empty row below the one at a place. It looks like that one and is as high as one line needs; what stands
/// below it makes room, as it does for text. Returns 0 or an error code.
int vnkPageAddRow(DKPage* page, Point at, VNKNewRow& made);
/// Whether Return at a caret asks for another row: behind the last word of one where the last cells have one line each,
/// and in an empty line below the text of the last cell.
bool vnkEndsTableRow(const DKTLSelection& caret);
/// Makes that one, and an empty line goes.
int vnkEndTableRow(DKTLSelection caret, VNKNewRow& made);
