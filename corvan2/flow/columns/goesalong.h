// What goes along when an edited text grows: all that stands below the edited line, and of what stands beside the text
// whatever belongs to a line below that.
#pragma once

#include <functional>
#include <unordered_map>
#include <vector>

#include "corvan2/flow/columns/growth.h"
#include "corvan2/flow/state/flowcolumns.h"
#include "corvan2/flow/state/flowtext.h"

class VNKGoesAlong {
 public:
  VNKGoesAlong(const DKTLStory& story, const VNKFlowSheet& sheet, const VNKFlowColumn& column, const VNKGrowth& growth);
  bool Has(const VNKFlowItem& item) const;

 private:
  const VNKFlowItem* findNextName() const;
  void findBeside(bool named);
  std::vector<const VNKFlowItem*> findTextsBeside() const;
  bool hasPartner(const VNKFlowItem& cell) const;
  bool isToWriteOn(const VNKFlowItem& item) const;
  bool isAtEndOfText(const VNKFlowItem& item) const;
  bool isInPictureColumn(const VNKFlowItem& picture) const;

  const VNKColumnFlow& state_;
  const VNKFlowColumn& column_;
  const VNKGrowth& growth_;
  const Rect text_;  ///< the frame that has grown, as far as its text reaches
  double from_;
  std::unordered_map<const VNKFlowItem*, double> beside_;  ///< the height that counts for each; HUGE_VAL for what stays
};

/// A frame as far as its text reaches: sums at its right edge leave the left side to the names beside them.
Rect vnkFlowGetTextBox(const DKTLStory& story, std::uint32_t galley);
