// A text of one page gets higher or lower, and the tree of the page is laid out anew.
#pragma once

#include <vector>

#include "corvan2/flow/state/flowtext.h"

struct DKTLStory;

/// Stands around an edit, behind what takes a story back to its places.
class VNKTreeFlow {
 public:
  explicit VNKTreeFlow(DKTLStory& story);
  /// Brings the edited text to its page, with all that makes room for it. False, with nothing changed, where somebody
  /// else has to: the text goes on elsewhere, or the page has no room for it.
  bool Show(int& error);

 private:
  bool canFlow() const;
  bool leave();

  DKTLStory& story_;
  std::vector<VNKFlowMark> before_;
  bool flows_ = false, free_ = false;
};
