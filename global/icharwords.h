// Words of texts in any script, by the boundaries that Unicode gives them.
#pragma once

#include <cstdint>
#include <vector>

#include "global/ichar.h"

/// How many words a text has; numbers count, punctuation does not. Chinese, Japanese and Thai words have no blanks
/// between them.
std::size_t istrCountWords(istrview text);

/// Thai and its neighbours: no blanks part their words, but lines end only between these.
bool vnkIsUnspacedWord(char32_t c);
/// Their vowels and tones that stand over or under a letter.
bool vnkIsMarkOnLetter(char32_t c);
/// Where Thai words and those of its neighbours meet, which have no blanks between them; lines may end there. Of other
/// scripts it says nothing.
std::vector<std::uint32_t> istrFindWordEnds(istrview text);

/// Whether a word ends at a place in a text and another one begins.
bool istrWordsMeetAt(istrview text, std::size_t at);
