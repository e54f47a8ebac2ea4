// Takes whole lines out as they stand, whatever texts they belong to.
#pragma once

#include "dkd/visual/dkpagetext.h"

/// Takes letters away where they stand. Nothing moves. Returns 0 or an error code.
int vnkPageEmptyText(DKPage* page, const DKPageText& text, const DKTextRange& range);

/// The same with all that is drawn beside them, and what stands below them in their column comes up. Returns
/// VNK_NOT_IN_SCOPE where their place is to stay, as in forms, or where something else stands beside them.
int vnkPageCloseUp(DKPage* page, const DKPageText& text, const DKTextRange& range);

/// Whether whole lines are marked that have a picture beside them, as each thing of a list has: it goes with them.
bool vnkTextHasPicture(DKPage* page, const DKPageText& text, const DKTextRange& range);
