// Selected text of a story.
#pragma once

#include "dkd/layout/dktlstory.h"

/// From `first` to `last`, the place of the caret, which may stand before it.
struct DKTLSelection {
  DKTLStory* story = nullptr;
  std::uint32_t first = 0, last = 0;
  bool atLineEnd = false;  ///< the caret, see DKTLPlace

  bool empty() const { return first == last; }
  std::uint32_t begin() const { return first < last ? first : last; }
  std::uint32_t end() const { return first < last ? last : first; }
};

/// Each widens a selection to the whole words, paragraphs or story that it touches.
void dkTLSelectWord(DKTLSelection& selection);
void dkTLSelectParagraph(DKTLSelection& selection);
void dkTLSelectStory(DKTLSelection& selection);

struct DKTLPageQuad {
  DKPage* page;
  Quad quad;
};
/// One for each line, in page space.
std::vector<DKTLPageQuad> dkTLSelectionGetBBoxes(const DKTLSelection& selection);
istr dkTLSelectionGetText(const DKTLSelection& selection);
