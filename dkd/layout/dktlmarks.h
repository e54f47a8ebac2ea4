// What is drawn in a line of text and goes where its words go.
#pragma once

#include "global/quad.h"

struct DKPage;
struct DKTLStory;
struct DKVisual;

/// Notes the paths that lie within the letters of one line: underlines, strikes, colours behind words, and boxes over
/// redacted ones with their labels. So it does with pictures between two words, and with signs that can't be read, in
/// its middle or right before a centred one.
void dkTLFindMarks(DKTLStory& story, DKPage* page);
/// What it covers; of letters only what is drawn.
Rect dkTLMarkGetInk(const DKVisual* visual);
/// Brings them to where their letters stand now, perhaps on another page, and back. Colours get as wide as the words on
/// them.
void dkTLMoveMarks(DKTLStory& story);
