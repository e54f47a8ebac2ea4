// Recognised text is corrected where it lies over its picture: only the word that changes is set anew, as wide as it
// was.
#pragma once

#include <functional>
#include <vector>

#include "dkd/edit/dksel.h"

/// Edits text while its document is in correction mode (dkDocSetOCRCorrectionMode). `replace` puts characters in the
/// place of a selection, as in any text. Ends of lines and paragraphs stay what they are.
using DKTLReplace = std::function<int(DKTLSelection& at, const std::vector<DKTLChar>& made)>;
int dkTLCorrect(DKTLSelection& at, const std::vector<DKTLChar>& made, const DKTLReplace& replace);
