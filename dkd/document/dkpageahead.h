// Pages that are read before their turn.
#pragma once

struct DKDoc;
struct DKPage;

/// A page with its objects, for those who look at the pages around another one: where somebody goes through the
/// document (DKPageWalk) it stays for its turn. nullptr where nobody does, and the page isn't in memory.
DKPage* dkDocGetPageAhead(DKDoc* doc, int index);
