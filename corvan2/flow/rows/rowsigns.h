// The letter, number or tick before a text, which is a text or drawing by itself: it goes when nothing else is left of
// its row, and comes back when somebody types there again.
#pragma once

#include <vector>

#include "dkd/layout/dktlstory.h"

/// Stands around an edit.
class VNKRowSigns {
 public:
  explicit VNKRowSigns(const DKTLStory& story);
  /// When the text has changed and its page hasn't yet: the next row may stand in its place later.
  void Find(const DKTLStory& story);
  /// When it has come to its page. Returns whether that has changed.
  bool Follow(DKTLStory& story) const;

 private:
  std::vector<DKVisual*> find(const DKTLStory& story) const;

  bool written_;         ///< the story had text, and stood upright in one frame
  bool number_ = false;  ///< which was nothing but figures
  std::vector<DKVisual*> signs_;
  Point begin_;
  double size_ = 0;
};
