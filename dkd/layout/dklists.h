// Items of lists: the labels that they begin with, and which paragraphs of a page are items.
//
// A label is a bullet or a number and the tab behind it; its characters are marked (DKTL_LABEL), so that the caret
// passes them. Indents tell the levels.
#pragma once

#include "dkd/layout/dktlstory.h"

/// What a text would label as the first word of a paragraph: "•", "–", "3.", "(b)", "iv)".
DKTLList dkTLLabelGetKind(istrview label);
/// Whether it labels what stands behind it at all: also "2.3.1", "[4]" and "*", which no list counts on from.
bool dkTLIsLabel(istrview text);

/// "(iv)" in its parts. The label before it tells whether "v." is a letter or a numeral.
struct DKTLLabel {
  enum Kind { None, Digits, Letter, Roman } kind = None;  ///< None: a bullet
  istr before, digits, after;
  int value = 0;
};
DKTLLabel dkTLLabelParse(istrview label, istrview before);

/// The label of the next item; that of the item before tells whether "v." is a letter or a numeral.
istr dkTLLabelGetNext(istrview label, istrview before);

/// Whether the labels of two items can follow each other: "(b)" is none of a list of "7." and "8.", though both may
/// stand on one level.
bool dkTLCountAlike(const DKTLStory& story, std::uint32_t para, std::uint32_t other);

/// Marks the items among the paragraphs of a story that was just made.
void dkTLFindLists(DKTLStory& story);
/// Marks the first word of a paragraph as its label when it could be one.
void dkTLTakeLabel(DKTLStory& story, std::uint32_t para);

/// Behind the label of a paragraph; its start when it has none.
std::uint32_t dkTLLabelEnd(const DKTLStory& story, std::uint32_t para);
/// Without the tab.
istr dkTLLabelGetStr(const DKTLStory& story, std::uint32_t para);

/// The item that this one counts on from, past those below it and past other text; -1 for the first of a list.
int dkTLItemBefore(const DKTLStory& story, std::uint32_t para);
