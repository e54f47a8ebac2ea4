// A new row, item or card of a list is made of the one above it, as the tree of the page has that: with its grounds,
// rules and signs, and with the letters of each column.
#pragma once

#include <optional>
#include <vector>

#include "corvan2/flow/rows/emptycell.h"
#include "corvan2/flow/rows/rowplace.h"

struct DKPage;

/// One that was just made, and is empty.
struct VNKTreeRow {
  DKPage* page = nullptr;
  DKMatrix turn = {};  ///< from the space in which people read the page, where all below are, to page space
  Rect table = {};     ///< from its first row to this one
  double base = 0, top = 0, bottom = 0;
  double above = 0;                  ///< the lower end of the row above it, without what is said of that
  std::vector<double> columns = {};  ///< their edges from left to right
  std::vector<VNKRowPlace> places = {};
  std::vector<VNKEmptyCell> cells = {};
};

/// Whether a caret, which stands at a place of its page, is behind the last text of a row with another one like it
/// above or below. `left`: an empty line below that text ends it.
bool vnkEndsTreeRow(const DKTLSelection& caret, Point at, bool left);
/// The row that would be made below the one at a place. None where no row stands there, or the page can't take another.
std::optional<VNKTreeRow> vnkPageFindNextRow(DKPage* page, Point at);
/// Makes a row below the one at a place. Returns VNK_NOT_IN_SCOPE, with nothing changed, where none is.
/// `tight`: the page may end with as little white as printers need.
int vnkPageAddTreeRow(DKPage* page, Point at, VNKTreeRow& made, bool tight);
/// A long text in the first cells of such a row may have made their columns wider, and moved the others: where its
/// cells are now, below the text at a place as people read the page. `last`: the baseline of its last line by now. None
/// where it is no row any more.
std::optional<VNKTreeRow> vnkFindTreeRow(DKPage* page, Point above, double base, double last);
/// Behind the text that stands between two edges at a height, as people read the page; no story without any.
DKTLSelection vnkFindTextInRow(DKPage* page, double left, double right, double base);
