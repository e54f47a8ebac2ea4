// Text of a scan that is to be changed: so far it lies invisibly over a picture of itself, which would go on showing
// the old words.
#pragma once

#include <span>

#include "dkd/visual/dkpagetext.h"

struct DKTLSelection;

/// The recognised paragraphs that these parts of a page's text touch become letters that are seen, in the place of the
/// printed ones. `shown` says whether anything has changed; then the page's text is to be read anew. Returns 0 or an
/// error code.
int vnkPageShowScanned(DKPage* page, const DKPageText& text, std::span<const DKTextRange> ranges, bool& shown);

/// The same for the paragraphs that a selection touches. It holds the same text afterwards, in the new story.
int vnkShowScanned(DKTLSelection& selection, bool& shown);
