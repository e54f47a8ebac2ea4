// How far paragraphs of an office program stand apart: their style says it for all of them.
#pragma once

#include <optional>

#include "corvan2/page/tree/pagenode.h"

struct DKPage;

/// From the last baseline of a paragraph that looks like a text to the first one of the next, as most have it on this
/// page and those around. `leading`: between its lines. None in tables, and where only blank lines part them.
std::optional<double> vnkFindPitchOfParagraphs(DKPage* page, const VNKNode& text, double leading);
