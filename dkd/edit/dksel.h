// Selected text of a story.
#pragma once

#include "dkd/layout/dktlplace.h"

/// From `first` to `last`, the place of the caret, which may stand before it.
struct DKTLSelection {
  DKTLStory* story = nullptr;
  std::uint32_t first = 0, last = 0;
  bool atLineEnd = false;   ///< the caret, see DKTLPlace
  std::uint8_t within = 0;  ///< the same; 0 when anything is selected

  bool empty() const { return first == last; }
  std::uint32_t begin() const { return first < last ? first : last; }
  std::uint32_t end() const { return first < last ? last : first; }
  DKTLPlace caret() const { return {last, atLineEnd, empty() ? within : std::uint8_t{0}}; }
};

/// Each widens a selection to the whole words, paragraphs or story that it touches. A paragraph includes the sign that
/// ends it, but for the last one; of program text each line is one. An empty selection takes what lies at the caret;
/// between a word and a sign, the word.
void dkTLSelectWord(DKTLSelection& selection);
/// What a double-click means: the word, or a whole number, date or time with the signs in it.
void dkTLSelectWordOrNumber(DKTLSelection& selection);
/// The same at a point of a page, for an empty selection at the place nearest to it.
void dkTLSelectWordUnder(DKTLSelection& selection, const DKPage* page, Point point);
void dkTLSelectParagraph(DKTLSelection& selection);
void dkTLSelectStory(DKTLSelection& selection);

/// The letters that an object of the page shows; no story when none of these has it.
DKTLSelection dkTLSelectText(std::span<DKTLStory* const> stories, const DKText* text);

struct DKTLPageQuad {
  DKPage* page;
  Quad quad;
};
/// One for each line, in page space; those of a frame don't overlap. A selected paragraph end has some width, so that
/// empty paragraphs are seen.
std::vector<DKTLPageQuad> dkTLSelectionGetBBoxes(const DKTLSelection& selection);

istr dkTLSelectionGetText(const DKTLSelection& selection);
/// The same as a piece of HTML, with fonts, sizes and colours, lines under letters and raised ones. Escaped: it holds
/// no markup but ours.
istr dkTLSelectionGetRichText(const DKTLSelection& selection);
