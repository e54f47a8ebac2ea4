// A row that was just made, and its cells.
#pragma once

#include <optional>
#include <vector>

#include "corvan2/flow/rows/emptycell.h"
#include "corvan2/flow/rows/rowplace.h"
#include "dkd/edit/dksel.h"

struct DKPage;
struct VNKTreeRow;

struct VNKCellArea {
  DKPage* page = nullptr;
  Rect table, box;                        ///< as people read the page
  std::optional<double> base = {};        ///< of its first line, where a row was just made
  std::optional<VNKRowPlace> place = {};  ///< of the text above it, which the new one keeps to
  std::optional<VNKEmptyCell> made = {};  ///< of a row that is one of the page's tree
  DKMatrix turn = {};                     ///< from that space to page space
};

/// An empty row that was just made. Where nothing but white parts rows, none is read there before it has text. All
/// places are as people read the page.
struct VNKNewRow {
  DKPage* page = nullptr;
  double top = 0, bottom = 0;
  std::vector<double> columns = {};  ///< their edges from left to right
  Rect table = {};
  double base = 0;                       ///< of its first lines
  std::vector<VNKRowPlace> places = {};  ///< of the texts above its columns, where nothing but white parts these
  std::size_t begin = 0;                 ///< the column where somebody goes on
  istr number = {};                      ///< that it has got by itself in its first column
  std::vector<VNKEmptyCell> cells = {};  ///< where it is one of the page's tree
  bool saysMore = false;                 ///< of the row above, as others do: a row only once Tab makes it one
  DKMatrix turn = {};                    ///< from the space of its places to page space

  VNKCellArea GetCell(std::size_t column) const;
  /// That of a text, by its place: it may be longer than those above it.
  std::ptrdiff_t FindColumn(double left, double right) const;
  void KeepTo(const VNKTreeRow& row);  ///< its columns are those of that row
  /// The number that somebody has typed behind the same one, which the row had got; empty when nobody did.
  DKTLSelection FindNumberAgain(const DKTLSelection& caret) const;
  /// Whether a place in page space is within it.
  bool Holds(DKPage* on, Point at) const;
  bool IsEmpty() const;
};
