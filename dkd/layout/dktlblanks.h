// What justifying did to a line of the file is taken out of its characters, so that they can be set in another line.
#pragma once

#include "dkd/layout/dktlstory.h"

/// Whether it was stretched to the edge: the last line of a paragraph wasn't.
bool dkTLLineIsJustified(const DKTLStory& story, const DKTLLine& line);

/// Gives blanks and letters the room that they have by themselves, and what was added to the line: its `gap` and
/// `letterGap`.
void dkTLMeasureBlanks(DKTLStory& story);
