// Takes rows, items and paragraphs out of a page as it is laid out: what is below them comes up.
#pragma once

#include <unordered_set>

struct DKPage;
struct DKVisual;

/// With all that is drawn for these texts alone. Returns VNK_NOT_IN_SCOPE, with nothing changed, where they are no
/// whole nodes of one stack, or where text comes back from the next page.
int vnkPageTakeNodes(DKPage* page, const std::unordered_set<const DKVisual*>& texts);
