// Cuts text objects in two and joins neighbours to one. No character moves by it.
//
// Characters count as the font reads them, from 0. A new text stands right behind the one that it was cut from.
#pragma once

#include "dkd/visual/dkvisual.h"

struct DKPage;
struct DKPageContent;

std::size_t dkTextGetCodeCount(const DKText* text);

/// Cuts before a character. Gives the new text with what stood behind the cut; nullptr where one of them would be
/// empty.
DKText* dkTextSplitAt(DKPage* page, DKText* text, std::size_t index);

// ---- Preparing content, which does not count as a change

/// Cuts and joins the texts of content that was just read.
void dkContentTidyTexts(DKPageContent& content);
/// Cuts before a character. `text` is the first part then, or the second where only blanks stand before it; returns the
/// other one, or nullptr when there was nothing to cut.
DKText* dkContentSplitTextAt(DKPageContent& content, DKText* text, std::size_t index);
