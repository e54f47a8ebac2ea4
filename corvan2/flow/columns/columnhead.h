// Rows of one column come to the head of another one, and push what is there.
#pragma once

#include "corvan2/flow/state/flowrows.h"

/// Rows that leave the foot of a column.
struct VNKFlowLeaving {
  const VNKFlowColumn& column;
  std::vector<VNKFlowRow>& staying;
  std::vector<VNKFlowRow> going;
  const std::vector<istr>& headings;  ///< of the table that they belong to
};

/// The column that they come to.
struct VNKFlowReached {
  const VNKFlowColumn& column;
  const Rect& paper;
  std::vector<VNKFlowRow>& rows;
  std::vector<std::vector<VNKFlowRow>*> others =
      {};  ///< columns that go down with it, for what arrives stands across all
};

/// Whether the text of two columns begins at the same place. Line numbers and names in the margin make columns wider on
/// some pages, and indented lines are the most on others.
bool vnkFlowHaveSameEdge(const VNKFlowColumn& a, const VNKFlowColumn& b);
/// How far text goes aside to stand in another column as it does in its own. `paper`: of the page with that column.
double vnkFlowFindAside(const VNKFlowColumn& from, const VNKFlowColumn& to, const Rect& paper);
/// Whether a table goes on in a column, which has its heading once more.
bool vnkFlowBeginsWithTableHeading(const DKTLStory& story, const std::vector<VNKFlowRow>& rows,
                                   const std::vector<istr>& headings);
/// A table goes on there, below its heading when that is written again.
/// Returns how far what was there has gone down.
double vnkFlowPutAtHead(const DKTLStory& story, VNKFlowLeaving from, const VNKFlowReached& to);
