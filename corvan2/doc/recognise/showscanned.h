// Text of a scan that is to be changed: so far it lies invisibly over a picture of itself, which would go on showing
// the old words.
#pragma once

#include <functional>

struct DKPage;
struct DKText;
struct DKTLSelection;

/// The lines of recognised text that hold any of these objects become letters that are seen, in the place of the
/// printed ones. Words that stand on something else than paper stay in their picture. `shown` says whether anything has
/// changed. Returns 0 or an error code; then the page is as it was.
int vnkPageShowScanned(DKPage* page, const std::function<bool(const DKText*)>& isWanted, bool& shown);

/// The same for the paragraphs that a selection touches. It holds the same text afterwards, in the new story.
int vnkShowScanned(DKTLSelection& selection, bool& shown);
