// Takes text out that people have marked over several frames of a page.
#pragma once

#include "dkd/visual/dkpagetext.h"

struct DKPage;
struct DKTLSelection;

/// `text` is the page's as it is now. Returns 0 or an error code: VNK_NOT_IN_SCOPE where nothing there flows.
int vnkPageDeleteText(DKPage* page, const DKPageText& text, const DKTextRange& range);

/// Whether whole paragraphs are selected that have a bullet or a box drawn for them alone, which goes with them then,
/// or a number that others count on from.
bool vnkSelectionHasSign(const DKTLSelection& selection);
/// Takes out what is selected, as vnkPageDeleteText does. Its story is gone then.
int vnkSelectionTakeOut(const DKTLSelection& selection);
