// Case of texts, and what the look of a text says about it: a list's label, the end of a sentence.
#pragma once

#include <vector>

#include "global/ichar.h"

enum class IstrCase { Upper = 1, Lower = 2, Title = 3 };

istr istrLower(istrview text);
istr istrUpper(istrview text);

/// In title case every word gets a capital; the rest of its letters are small. `turkish`: there "i" keeps its dot.
istr istrChangeCase(istrview text, IstrCase mode, bool turkish = false);

/// Only the first character and each behind white space gets a capital; the others stay.
istr istrCapitaliseWords(istrview text);

/// A replacement with the capitals of the text that it replaces: "nettle", "Nettle" and "NETTLE" become "thistle",
/// "Thistle" and "THISTLE". Words that have capitals of their own, such as "PDF", keep them.
istr istrTakeCapitals(istrview replacement, istrview replaced);

/// How far a text was changed that comes in runs.
struct IstrCaseState {
  bool startsWord = true;  ///< the next letter does
};

/// The same for one run of a longer text. Its title case keeps words that have title form already, and writes "of",
/// "the" and their like small unless they begin the run.
istr istrChangeCaseRun(istrview text, IstrCase mode, IstrCaseState& state);

/// Whether a text numbers an item: "iv.", "(3)", "12b"; roman numerals count up to fifty.
bool istrIsListLabel(istrview text);

/// The number of a clause in its parts, "2.1" or "3."; empty for anything else.
std::vector<int> istrReadClause(istrview text);

/// Whether a sentence can end here: false behind letters, digits, commas, hyphens, opening brackets and "etc...".
bool istrEndsSentence(istrview text);

/// False for a text that begins with a small letter.
bool istrStartsNotLower(istrview text);
