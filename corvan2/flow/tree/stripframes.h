// Tables, and figures in a frame, that stay whole at the end of a page.
#pragma once

#include "corvan2/flow/tree/readstrip.h"

/// The first words of all captions.
std::unordered_set<const DKVisual*> vnkStripFindCaptions(const VNKStripPages& pages);

/// Numbers what is in each of them, with its caption. Typesetters never cut a table or a frame, unless it goes on from
/// page to page already; of word processors only figures are known to stay whole.
void vnkStripFindFrames(VNKReadStrip& strip);
