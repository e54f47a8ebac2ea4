// Where a label or an entry needs more lines than there is room for, its row grows: all that stands below it, with its
// lines, grounds and fields, goes down as far as it must, and white further down gets lower by as much. So a form stays
// whole, and nothing below that white moves.
//
// White above a line is there to be written in and is given least. What stands beside the form stays where it is.
#pragma once

struct DKTLStory;

/// What grows there: the row of a text, or a line below it that its rest goes on in.
enum class VNKWhiteFor : unsigned char { Row, Rest };

/// Moves what stands below the baseline `base` of a text down by `more`. False when the page has no white for that:
/// then nothing has changed. The text is to be shown already.
bool vnkStoryTakeWhiteBelow(DKTLStory& story, double base, double more, VNKWhiteFor what = VNKWhiteFor::Row);
/// How much there is for its row where the last answer was no.
double vnkStoryGetSpareWhite(const DKTLStory& story);
/// Whether all that it has moved is where it went.
bool vnkStoryHasWhiteBelow(const DKTLStory& story);
/// Brings all of it back before the next edit of the text, unless somebody else has changed the page since.
bool vnkStoryGiveWhiteBack(DKTLStory& story);
/// That did harm, and isn't tried again for each key.
void vnkStoryRefuseWhite(const DKTLStory& story, VNKWhiteFor what);
/// Notes that the page is as this text has left it.
void vnkStoryNoteWhite(const DKTLStory& story);
