// Rows of tables as things that go to another page one by one.
//
// Lines and grounds are often drawn for a whole table. Before rows can part, they are cut at the edges between them;
// the page looks the same.
#pragma once

#include <functional>
#include <unordered_set>
#include <vector>

#include "corvan2/page/basics/vnkpage.h"

struct VNKCutPath {
  DKVisual* whole = nullptr;     ///< with its clip; on no page now
  std::vector<DKVisual*> parts;  ///< that stand there in its place
};
std::vector<VNKCutPath> vnkPageCutRows(DKPage* page);
/// When all rows are where they were: lines that are drawn in one look a little different.
void vnkPageJoinRows(DKPage* page, const std::vector<VNKCutPath>& cuts);

/// The rows of a page's tables. What a cell or a drawing spans is one row.
class VNKPartedRows {
 public:
  explicit VNKPartedRows(const VNKPage& page);
  /// The number of the row in which a box lies, -1 for none. Rows of a table follow each other, and no number stands on
  /// two pages. The box ends at the edges of the row. `column`: of the page, in which it stands.
  int Find(Rect& box, const Rect& column) const;
  /// Whether a box lies behind several rows though these part, as the ground of more than the table does.
  bool AreOn(const Rect& box) const;
  /// What stands above the rows of the table with that row, where it comes again at the head of other pages; none
  /// elsewhere. The next page may have it as a row like others.
  istr GetRunningHead(int row) const;

 private:
  struct Row {
    Rect box;
    int number;
    istr runningHead;  // of a first row that is one
  };
  std::vector<Row> rows_;
};

/// The row of a table in which a text stands, before an edit.
struct VNKRowEdge {
  double edge = 0;                             ///< where it ends
  double lines = 0;                            ///< so far above that edge there are lines that belong to it
  double text = 0;                             ///< and the text in it
  std::function<double(double text)> find;     ///< where it ends when the text ends there
  std::unordered_set<const DKVisual*> inCell;  ///< texts below this one in the same cell
  Rect table;                                  ///< with its outermost lines
};
