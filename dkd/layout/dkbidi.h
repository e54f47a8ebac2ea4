// Text of both directions.
//
// The space of a frame whose lines are read from the right counts from there: it mirrors the page, so that every
// measure, indent and break holds for them as for any others, and characters follow each other along x. Only words that
// run against their line stand the other way round.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "dkd/font/dkfontcodes.h"
#include "dkd/layout/dktlplace.h"

bool dkTLGalleyIsFromRight(const DKTLGalley& galley);
/// A box of the frame's space where x counts from the left, as for other frames, and the other way round.
Rect dkTLGalleyFromLeft(const DKTLGalley& galley, const Rect& box);

/// Where the characters of a line stand along x, from its first one on. Empty when they follow each other there.
struct DKTLCell {
  double left, right;
  bool against;  ///< its line
};
std::vector<DKTLCell> dkTLLineGetCells(const DKTLStory& story, const DKTLLine& line);

/// Puts characters that stand along x into the order in which they are read.
void dkTLPutInOrder(std::span<DKTLChar> chars, bool fromRight);

/// Whether the text goes on to the left of a place.
bool dkTLGoesLeft(const DKTLStory& story, const DKTLPlace& place);

/// The bracket that is meant by one in text from the right, and the other way round; other characters are themselves.
char32_t dkTLMirror(char32_t character);

/// A code for an Arabic letter in a font that has it in some of its forms only.
std::optional<DKFontCode> dkFontFindForm(DKFont* font, char32_t letter);

/// Gives Arabic letters the codes of the forms in which they join, from where the text changed up to `end`. Letters
/// that the font has in that form anywhere in the story show how it is done; else the font is asked for it.
void dkTLJoinLetters(DKTLStory& story, std::uint32_t first, std::uint32_t end);
