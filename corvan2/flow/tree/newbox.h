// How far below a paragraph, a heading or an item of a browser's page another one begins that is like it.
#pragma once

#include <optional>

struct DKPage;
struct DKVisual;

/// From the last baseline of the one with these texts to the first of the new one. None where tags don't tell: a box
/// without a name has whatever margins its style sheet gives it.
std::optional<double> vnkFindPitchOfNewBox(DKPage* page, const DKVisual* first, const DKVisual* last);
