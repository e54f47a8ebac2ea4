// The field behind a label of a form, with the line that is drawn below it: both begin later when the label gets
// longer. Before a text that stands at the right, as the rest of a sentence does, they end earlier.
#pragma once

#include <cstddef>
#include <optional>
#include <vector>

#include "dkd/layout/dktlstory.h"
#include "global/ichar.h"
#include "global/quad.h"

struct DKDict;
struct DKPathObject;
struct VNKDrawn;

class VNKFillInLine {
 public:
  /// Right beside a line of a text, each of which is a paragraph, and empty: nobody reads half of a name. `drawn` and
  /// `texts` are on its page, the latter without the own one.
  static std::optional<VNKFillInLine> Find(const DKTLStory& story, std::size_t line, const std::vector<VNKDrawn>& drawn,
                                           const std::vector<Rect>& texts);
  /// Within an edit of the text, behind it. Half of the field stays, so a longer text has to find its room elsewhere.
  /// So does a line all of whose label is still there, with a name or a number behind it: that was written on the line.
  int MakeRoom(DKTLStory& story);

 private:
  bool findField(const DKTLStory& story, Rect& field);
  Rect findRule(const std::vector<VNKDrawn>& drawn, const Rect* field);
  void limit(const std::vector<VNKDrawn>& drawn, const std::vector<Rect>& texts);
  double whiteTo(const Rect& box) const { return before_ ? text_.left - box.right : box.left - text_.right; }
  bool isBeside(const Rect& box) const;
  bool isWrittenOn(const DKTLStory& story) const;
  double middle() const { return text_.bottom + size_ / 4; }

  std::size_t line_ = 0, lines_ = 0;  ///< of the text, and how many it has
  istr label_;                        ///< that line at first
  Rect text_;                         ///< of that line at first, from its baseline on
  double size_ = 0;
  DKDict* field_ = nullptr;       ///< nullptr where only the line is seen
  DKPathObject* rule_ = nullptr;  ///< nullptr where only the field is
  bool before_ = false;           ///< they stand before the text
  double frame_ = 0;              ///< the edge of the text's frame that is near to them, at first
  double fits_ = 0;               ///< so wide may the text be while nothing moves
  double most_ = 0;               ///< so far their end beside the text may move
  double moved_ = 0;
};
