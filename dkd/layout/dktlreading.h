// How new lines are read, where their looks would tell the next reader something else.
//
// Who opens a file again sees objects with their places, and finds words and their order by white space and direction.
// That is right for nearly all lines. It fails for letters that are set wide or close, for signs that hang nearer to
// the next line than to their own, and where text of both directions could be read in more than one way. Only for those
// a line's texts say it themselves (DKTextReading), so that what was typed comes back.
//
// Any line that is set anew says there what its author had in its place: so lines come back when typed text is deleted,
// however often the file was saved in between.
#pragma once

#include "dkd/layout/dktlstory.h"

/// To be called when a line has got its objects; `end` is behind the last character that they show.
void dkTLNoteReading(const DKTLStory& story, const DKTLLine& line, std::uint32_t end);
/// The same for a line of the file, whose texts are read as they were: only their places in it are noted.
void dkTLNotePlaces(const DKTLStory& story, const DKTLLine& line);

/// Puts characters that stand along a line into the order that one of its texts says. False when none does.
bool dkTLPutInStoredOrder(std::span<DKTLChar> chars, std::span<DKText* const> texts);
