// What people read as one piece of text: the letters side by side on a line, each once.
//
// Programs draw it in one text or letter by letter, from either side, with its shadow, with parts in other fonts,
// raised or lowered.
#pragma once

#include <memory>
#include <vector>

#include "corvan2/page/tree/pagenode.h"

struct DKPage;

/// All that can be seen, as nodes. They are numbered in the order in which they are drawn. `rules` are the thin lines
/// of the page, which part texts. `upright`: from page space to that of the nodes and rules.
std::vector<std::unique_ptr<VNKNode>> vnkPageReadPieces(DKPage* page, const std::vector<Rect>& rules,
                                                        const DKMatrix& upright, bool isFromBrowser);
