// What goes along when an edited text grows: all that stands below the edited line, and of what stands beside the text
// whatever belongs to a line below that.
#pragma once

#include <functional>
#include <unordered_map>
#include <vector>

#include "corvan2/flow/columns/blocksbeside.h"
#include "corvan2/flow/columns/growth.h"
#include "corvan2/flow/state/flowcolumns.h"
#include "corvan2/flow/state/flowtext.h"

class VNKGoesAlong {
 public:
  VNKGoesAlong(const DKTLStory& story, const VNKFlowSheet& sheet, const VNKFlowColumn& column, const VNKGrowth& growth);
  bool Has(const VNKFlowItem& item) const;
  /// Rows of blocks that the edited text stands in, from the innermost one outwards.
  const std::vector<VNKBlocksBeside>& Blocks() const { return blocks_; }

 private:
  const VNKFlowItem* findNextName() const;
  void findBeside(bool named);
  std::vector<const VNKFlowItem*> findTextsBeside() const;
  bool isTitleOfBelow(const VNKFlowItem& title) const;
  bool isRowBelow(const VNKFlowItem& cell) const;
  bool hasPartner(const VNKFlowItem& cell) const;
  bool isPhotoBeside(const VNKFlowItem& item) const;
  bool isToWriteOn(const VNKFlowItem& item) const;
  bool isAtEndOfText(const VNKFlowItem& item) const;
  bool isInPictureColumn(const VNKFlowItem& picture) const;

  const VNKColumnFlow& state_;
  const VNKFlowColumn& column_;
  const VNKGrowth& growth_;
  const Rect text_;  ///< the frame that has grown, as far as its text reaches
  double from_;
  std::vector<VNKBlocksBeside> blocks_;
  std::function<bool(const VNKFlowItem&)> isInOtherList_;
  std::unordered_map<const VNKFlowItem*, double> beside_;  ///< the height that counts for each; HUGE_VAL for what stays
};

/// Tells what stands in another list than a frame: each half of a menu has dishes of its own, though they may stand in
/// rows.
std::function<bool(const VNKFlowItem&)> vnkFlowFindOtherLists(const DKTLStory& story, const VNKFlowSheet& sheet,
                                                              std::uint32_t galley);
/// Whether an entry of the text begins at the height of something beside it: the dates of a job, in letters of their
/// own, stand nearly on one line with it. White above it parts entries.
bool vnkFlowStandsBesideEntry(const std::vector<VNKFlowMark>& lines, const VNKFlowItem& item);
/// Whether smaller letters stand below larger ones, as a dish has a note and a job its employer.
bool vnkFlowIsNote(const VNKFlowItem& name, const VNKFlowItem& note);
/// A frame as far as its text reaches: sums at its right edge leave the left side to the names beside them.
Rect vnkFlowGetTextBox(const DKTLStory& story, std::uint32_t galley);
