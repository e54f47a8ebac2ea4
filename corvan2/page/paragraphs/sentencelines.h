// Notes and rules below each other, each of them a sentence with a line of its own: below the table of a sheet, on a
// poster, in a form. Nothing is drawn around them that shows how far they could have gone.
#pragma once

#include <vector>

#include "corvan2/page/paragraphs/parafacts.h"

/// Those lines of a frame that begin such a sentence below another one.
std::vector<bool> vnkFindSentenceLines(const VNKParaFacts& facts, const VNKGalley& galley);
