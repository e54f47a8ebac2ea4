// Headers and footers for pages that text makes for itself.
#pragma once

#include <unordered_set>

struct DKPage;
struct DKVisual;

/// Gives a new page behind all others the running heads that it would have there, with the logos, rules and grounds
/// around them and its own number. In books whose left and right pages differ these come from the last one on its side.
/// `text`: what is known to be no head, wherever it stands.
void vnkPageCopyHeads(DKPage* page, const std::unordered_set<const DKVisual*>& text = {});
