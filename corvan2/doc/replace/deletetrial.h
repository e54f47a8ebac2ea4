// Deletions that would harm what wasn't marked: they are tried in a copy of the document, so that a more modest way can
// be taken.
#pragma once

#include <functional>

#include "dkd/visual/dkpagetext.h"

/// Takes a range of a page's text out. Returns 0 or an error code.
using VNKTakeText = std::function<int(DKPage* page, const DKPageText& text, const DKTextRange& range)>;

/// Whether all else is there after `take`, and each value still stands beside its name. Only asked where whole lines
/// are marked: what is left of others has to flow together, and does so in sight.
bool vnkDeletionKeepsRest(DKPage* page, const DKPageText& text, const DKTextRange& range, const VNKTakeText& take);

/// Takes letters away where they stand. Nothing moves. Returns 0 or an error code.
int vnkPageEmptyText(DKPage* page, const DKPageText& text, const DKTextRange& range);
