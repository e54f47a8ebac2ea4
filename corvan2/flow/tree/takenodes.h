// Takes rows, items and paragraphs out of a page as it is laid out: what is below them comes up.
#pragma once

#include <unordered_set>

struct DKPage;
struct DKVisual;

/// Whether texts are whole nodes of one stack, and the page can be laid out without them.
bool vnkPageCanTakeNodes(DKPage* page, const std::unordered_set<const DKVisual*>& texts);
/// With all that is drawn for these texts alone. Returns VNK_NOT_IN_SCOPE, with nothing changed, where that can't be.
int vnkPageTakeNodes(DKPage* page, const std::unordered_set<const DKVisual*>& texts);
