// Blanks to be filled in within a text, "I, ________, born on ________, declare ...": what is typed there stands on the
// line, which gives way to it and keeps its end. A blank that ends its line, or leads to the next, is a tab, see
// dktabs.
#pragma once

#include "dkd/edit/dksel.h"

/// What is selected will be taken out: where somebody had typed it on a blank, its signs come back first.
void dkTLBlankGrow(DKTLSelection& range);
/// [first, end) was just typed: a blank that begins there loses as many signs as that needs, but for the last one.
void dkTLBlankShrink(DKTLSelection& at, std::uint32_t first, std::uint32_t end);
