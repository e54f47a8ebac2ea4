// Which rows of a table are of one kind. Where only white parts rows, all texts of a page may be read as one table:
// addresses, then the names of columns with their items, then sums.
#pragma once

struct VNKGrid;
struct VNKPage;

/// The rows that have a text wherever one of them has: items, with the names above them.
struct VNKRowsLike {
  int first, end;  ///< up to the last one; other rows may stand between them, such as names of groups
};
/// All rows, where hardly any other one is like it.
VNKRowsLike vnkGridFindRowsLike(const VNKPage& page, const VNKGrid& grid, int row);
