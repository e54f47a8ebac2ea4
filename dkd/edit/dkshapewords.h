// Words of scripts whose letters change each other are set as a whole, whenever one of their letters comes or goes.
//
// The characters of the story are then what shows a syllable, and read as its letters in their order.
#pragma once

#include "dkd/edit/dksel.h"

/// Sets the words anew that reach into a part of the text. The caret stays where it is among the letters. Words for
/// which there is no font keep their letters side by side.
void dkTLShapeWords(DKTLSelection& caret, std::uint32_t first, std::uint32_t end);

/// What is left of the syllable before the caret when its last letter goes; empty when it has one only.
istr dkTLSyllableWithoutLast(const DKTLSelection& caret);
