// Takes whole lines out as they stand, whatever texts they belong to.
#pragma once

#include "dkd/visual/dkpagetext.h"

/// Takes letters away where they stand. Nothing moves. Returns 0 or an error code.
int vnkPageEmptyText(DKPage* page, const DKPageText& text, const DKTextRange& range);

/// The same with all that is drawn for them, see closingplan.h; what stands below comes up.
/// Returns VNK_NOT_IN_SCOPE where their place is to stay, as in forms, or where something else stands in it.
int vnkPageCloseUp(DKPage* page, const DKPageText& text, const DKTextRange& range);
