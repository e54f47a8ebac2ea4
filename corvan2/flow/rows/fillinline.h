// The field behind a label of a form, with the line that is drawn below it: both begin later when the label gets
// longer. Before a text that stands at the right, as the rest of a sentence does, they end earlier.
#pragma once

#include <optional>
#include <vector>

#include "dkd/layout/dktlstory.h"

struct DKDict;
struct DKPathObject;
struct VNKDrawn;

class VNKFillInLine {
 public:
  /// Right beside a text of one line, and empty: nobody reads half of a name. `drawn`: on its page.
  static std::optional<VNKFillInLine> Find(const DKTLStory& story, const std::vector<VNKDrawn>& drawn);
  /// Within an edit of the text, behind it. Half of the field stays, so a longer text has to find its room elsewhere.
  int MakeRoom(DKTLStory& story);

 private:
  DKDict* field_ = nullptr;
  DKPathObject* rule_ = nullptr;  ///< nullptr where only the field is seen
  bool before_ = false;           ///< they stand before the text
  double frame_ = 0;              ///< the edge of the text's frame that is near to them, at first
  double fits_ = 0;               ///< so wide may the text be while nothing moves
  double most_ = 0;               ///< so far their end beside the text may move
  double moved_ = 0;
};
