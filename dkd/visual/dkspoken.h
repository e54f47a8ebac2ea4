// Texts that stand for others. Marks in page content, and elements of the document's structure, may say what the
// letters beneath them mean: a ligature, a word that was parted, an abbreviation. Other programs search, copy and read
// aloud these texts and not the letters, so they go when the letters have changed.
#pragma once

#include <cstdint>
#include <span>
#include <unordered_map>
#include <vector>

#include "dkd/object/dkobj.h"
#include "global/ichar.h"

struct DKPage;
struct DKText;

/// Notes the letters beneath marks. Part of reading a page.
void dkPageNoteSpoken(DKPage* page);
/// Takes back what is said of letters that are others now. Part of writing a page; no edit has to know of it.
void dkPageCheckSpoken(DKPage* page);

/// What the codes of texts read as where marks in the content say it and the font doesn't. One glyph may be different
/// letters in different places, and several glyphs one letter: then the first has it, and the others read as nothing.
using DKSpokenTexts = std::unordered_map<const DKText*, std::vector<istr>>;
DKSpokenTexts dkPageGetSpoken(const DKPage* page);

/// Whether people who copy the page, or have it read aloud, get the words that others see.
bool dkPageSaysWhatItShows(DKPage* page);

/// Whether a text only says that a word may be parted there, or may not. Browsers show a soft hyphen as a blank and set
/// the next letters back over it: it is no blank and has no width.
bool dkTextIsUnseenSign(const DKText* text, const DKSpokenTexts& spoken);

/// Takes such texts from the element of marked content and from all elements around it. `owner` is the dictionary of
/// the page, or of the form that the mark stands in.
void dkTagForgetSpoken(const DKDict* owner, std::int64_t mcid, std::span<const DKName> keys);
