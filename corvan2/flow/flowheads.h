// Headers and footers for pages that text makes for itself.
#pragma once

struct DKPage;

/// Gives a new page the running heads of the one before it, with the lines beside them and its own number. A number
/// that can't be made is left out.
void vnkPageCopyHeads(DKPage* page, DKPage* before);
