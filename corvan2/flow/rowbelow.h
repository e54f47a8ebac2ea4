// A new row of a list that is taken for no table: its first text goes on with a line more, which pushes what is below.
#pragma once

#include <optional>

#include "corvan2/flow/rows/listrows.h"
#include "corvan2/flow/rows/ownrow.h"
#include "dkd/edit/dksel.h"
#include "dkd/edit/dkselformat.h"

struct DKPage;

/// Where that line is to begin: behind the first text of a row. No story where others follow in it, or where the row
/// has more than one line.
DKTLSelection vnkFindEndOfFirst(DKPage* page, const VNKOwnRow& row);
/// Whether a row lacks the note that the next one above or below has. Begins that, in the same letters.
bool vnkLacksNote(DKPage* page, const VNKOwnRow& row);
int vnkBeginNoteBelow(DKPage* page, const VNKOwnRow& row, DKTLSelection& caret);
/// The empty line at a place where a row was begun like that.
DKTLSelection vnkFindBegunRow(DKPage* page, const Rect& cell, double base);
/// Where a column goes on that made no room when its row was begun: with a line more of the text at that place, at the
/// height of the new row.
std::optional<VNKListPlace> vnkFindLineBelow(DKPage* page, const VNKRowPlace& place, double base);
struct VNKTextLooks {
  DKTLFormat letters;
  double leading;  ///< from line to line
};
/// Those of a text that a row has at one of its places.
std::optional<VNKTextLooks> vnkGetLooksAt(DKPage* page, const VNKRowPlace& place);
