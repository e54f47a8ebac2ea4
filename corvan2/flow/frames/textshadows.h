// Soft shadows of titles, which browsers paint as pictures: they go where their words go. Those of words that were
// changed show what isn't there any more, and are taken off.
#pragma once

#include <vector>

#include "dkd/layout/dktlstory.h"

struct DKVisual;

/// Stands around an edit.
class VNKTextShadows {
 public:
  explicit VNKTextShadows(const DKTLStory& story);
  /// When it has come to its pages.
  void Follow(DKTLStory& story) const;

 private:
  struct Shadow {
    DKPage* page;
    DKVisual* visual;
    const DKText* text;
    Rect place;  ///< of its words
    std::size_t letters;
  };
  std::vector<Shadow> shadows_;
};
