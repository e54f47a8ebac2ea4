// Words of texts in any script, by the boundaries that Unicode gives them.
#pragma once

#include "global/ichar.h"

/// How many words a text has; numbers count, punctuation does not. Chinese, Japanese and Thai words have no blanks
/// between them.
std::size_t istrCountWords(istrview text);

/// Whether a word ends at a place in a text and another one begins.
bool istrWordsMeetAt(istrview text, std::size_t at);
