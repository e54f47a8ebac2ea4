// A new row of a list that is taken for no table: its first text goes on with a line more, which pushes what is below.
#pragma once

#include <optional>

#include "corvan2/flow/rows/listrows.h"
#include "corvan2/flow/rows/rowplace.h"
#include "dkd/edit/dksel.h"
#include "dkd/edit/dkselformat.h"

struct DKPage;

/// The note that others of its list have below them, and a row lacks.
struct VNKLackingNote {
  DKTLSelection name;   ///< behind the first text of the row
  double lower = 0;     ///< so far below that the note begins
  DKTLStyle letters{};  ///< of such notes
  Rect row;             ///< as people read the page
};
/// Where a caret stands in the last text of that row.
std::optional<VNKLackingNote> vnkFindLackingNote(const DKTLSelection& caret);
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
