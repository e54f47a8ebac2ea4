// Takes text out that people have marked over several frames of a page.
#pragma once

#include "dkd/visual/dkpagetext.h"

struct DKPage;

/// `text` is the page's as it is now. Returns 0 or an error code: VNK_NOT_IN_SCOPE where nothing there flows.
int vnkPageDeleteText(DKPage* page, const DKPageText& text, const DKTextRange& range);
