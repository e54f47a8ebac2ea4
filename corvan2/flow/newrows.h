// Tables that lines part, as people fill them in: from cell to cell, and a row more where they want one.
#pragma once

#include <optional>
#include <vector>

#include "corvan2/flow/rows/emptycell.h"
#include "corvan2/flow/rows/ownrow.h"
#include "dkd/edit/dksel.h"

struct DKPage;
struct VNKGrid;
struct VNKPage;
struct VNKTreeRow;

/// Whether lines part the columns of an upright table, so that rows may come and go. A box with text is none yet.
bool vnkGridHasRows(const VNKPage& page, const VNKGrid& grid);

struct VNKCellArea {
  DKPage* page = nullptr;
  Rect table, box;                        ///< upright, of page space
  std::optional<double> base = {};        ///< of its first line, where a row was just made
  std::optional<VNKCellNote> note = {};   ///< see VNKEmptyCell
  std::optional<VNKRowPlace> place = {};  ///< of the text above it, which the new one keeps to
  std::optional<VNKEmptyCell> made = {};  ///< of a row that is one of the page's tree
};

/// An empty row that was just made. Where nothing but white parts rows, none is read there before it has text.
struct VNKNewRow {
  DKPage* page = nullptr;
  double top = 0, bottom = 0;
  std::vector<double> columns = {};  ///< their edges from left to right
  Rect table = {};
  double base = 0;                       ///< of its first lines
  std::optional<VNKCellNote> note = {};  ///< of its first cell, in a table that white parts
  std::vector<istr> below = {};          ///< the texts of the next row
  std::vector<int> numbers = {};         ///< of its columns in the table, where these aren't the same
  std::vector<VNKRowPlace> places = {};  ///< of the texts above its columns, where nothing but white parts these
  std::size_t begin = 0;                 ///< the column where somebody goes on
  istr number = {};                      ///< that it has got by itself in its first column
  std::vector<VNKEmptyCell> cells = {};  ///< where it is one of the page's tree
  bool saysMore = false;                 ///< of the row above, as others do: a row only once Tab makes it one

  VNKCellArea GetCell(std::size_t column) const;
  /// That of a text, by its place: it may be longer than those above it.
  std::ptrdiff_t FindColumn(double left, double right) const;
  void SkipColumns(double left);                             ///< that begin before this place
  void KeepTo(const VNKPage& read, const VNKOwnRow& above);  ///< its columns are those of that row
  void KeepTo(const VNKTreeRow& row);
  void JoinNumber();  ///< the first column only counts the rows, and its list does so by itself
  /// The row above has its first text there, such as the name of a sum.
  void BeginWithColumnOf(double text, const VNKGrid& grid, bool ruled);
  /// The number that somebody has typed behind the same one, which the row had got; empty when nobody did.
  DKTLSelection FindNumberAgain(const DKTLSelection& caret) const;
  /// Whether it is still there: after Undo, the next row may stand in its place.
  bool IsOn(DKPage* on) const;
  /// The same, and a place is within it.
  bool Holds(DKPage* on, Point at) const;
};

/// Where Tab leads from a place in a table.
struct VNKTableWay {
  std::optional<VNKCellArea> to;  ///< none behind the last cell, and before the first
};
/// None outside of such a table. `made`: the last row that was.
std::optional<VNKTableWay> vnkFindTableWay(DKPage* page, Point from, bool back, const VNKNewRow& made);

/// Where somebody goes on in a cell: in a text of its own, or else at the end of what stands there, which is `end`
/// then.
std::optional<VNKEmptyCell> vnkEnterCell(const VNKCellArea& cell, DKTLSelection& end);

/// Whether somebody can begin in a row that was just made: other texts may have kept its place.
bool vnkRowTakesWords(const VNKNewRow& made);

/// Whether a row is in a table that takes more of them.
bool vnkPageTakesRow(DKPage* page, const VNKOwnRow& row);
/// How wide the first cell of a row below a place is, in a table with lines. None where something stands behind that
/// place in its own row.
std::optional<double> vnkFindRoomOfNextRow(DKPage* page, Point at);
/// Makes an empty row below the one at a place. It looks like that one and is as high as one line needs; what stands
/// below it makes room, as it does for text. Returns 0 or an error code.
int vnkPageAddRow(DKPage* page, Point at, VNKNewRow& made);
/// Whether Return at a caret asks for another row: behind the last word of one where the last cells have one line each,
/// and in an empty line below the text of the last cell.
bool vnkEndsTableRow(const DKTLSelection& caret);
/// Makes that one, and an empty line goes.
int vnkEndTableRow(DKTLSelection caret, VNKNewRow& made);

/// The middle of the line around a caret on its page, by which these functions find its cell.
Point vnkGetCaretPlace(const DKTLSelection& caret);
