// Lists as the tree of a page has them: rows, items or cards below each other that are alike, and the columns that
// their texts make.
#pragma once

#include <optional>
#include <vector>

#include "corvan2/page/tree/pagetree.h"

/// What stands in one column of a row.
struct VNKTreeCell {
  Rect box;
  double base = 0, size = 0;      ///< of its first line
  const VNKNode* text = nullptr;  ///< the first one
  double last = 0;                ///< the baseline of its last line
  std::optional<double> lower{};  ///< than the highest one of its row, where each cell has a single line
};

struct VNKTreeColumn {
  double left = 0, right = 0;      ///< of its texts
  std::vector<VNKTreeCell> cells;  ///< the nearest one first
};

struct VNKTreeList {
  std::vector<const VNKNode*> rows;  ///< the nearest one first
  std::vector<VNKTreeColumn> columns;
};

/// Those that stand before its words.
std::vector<DKVisual*> vnkTextGetSigns(const VNKNode& text);
/// What parts the rows of a list.
bool vnkIsLevelRule(const VNKNode& node);

/// Whether something stands on the ground of a button or a field among the words of a sentence. Buttons stand beside
/// other ones.
bool vnkIsWithinSentence(const VNKNode& card);
/// Whether two texts below each other are labels of their own: other text stands between them, or something drawn
/// beside each, such as the lines of a legend and the charts of a figure.
bool vnkTextsAreParted(const VNKNode& text, const VNKNode& below);

/// The row of a list around a text; nullptr outside of lists. One with a single text is no row where nothing is drawn
/// for it: it is a paragraph like others. `signs`: those that are letters count, too.
const VNKNode* vnkNodeFindRow(const VNKNode& text, bool signs);
/// The texts of one line around one, such as the links at the foot of a page, though no other row is like them; nullptr
/// where nothing stands beside it.
const VNKNode* vnkNodeFindLoneRow(const VNKNode& text);
/// The ruled table around a node; nullptr without any.
const VNKNode* vnkNodeFindTable(const VNKNode& node);
/// The row of a ruled table around a text, when lines part all of its cells from those of other rows. A bill may have
/// lines around all of its rows alone: then nullptr.
const VNKNode* vnkNodeFindRuledRow(const VNKNode& text);
/// The first row of a list below one that only names its columns; nullptr below others.
const VNKNode* vnkRowFindItems(const VNKNode& row);
/// The last node that belongs to a row: itself, or what is said of it below it, as in others of its list.
const VNKNode& vnkRowGetEnd(const VNKNode& row);
/// The list of such a row. Columns that say nothing in any row are none: their signs belong to the rows.
VNKTreeList vnkRowGetList(const VNKNode& row);
/// From the last line of a row down to the first one of the next. `leading`: from line to line in its texts.
double vnkRowGetPitch(const VNKNode& row, double leading);
bool vnkRowHasOneLine(const VNKNode& row);
