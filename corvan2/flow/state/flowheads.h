// Headers and footers for pages that text makes for itself.
#pragma once

struct DKPage;

/// Gives a new page behind all others the running heads that it would have there, with the logos, rules and grounds
/// around them and its own number. In books whose left and right pages differ these come from the last one on its side.
void vnkPageCopyHeads(DKPage* page);
