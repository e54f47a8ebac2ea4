// Typing in a table: a row is as high as its longest cell.
//
// A cell's text breaks at its edge and grows down. When it needs more room than the row has, the lower edge of the row
// goes down with all that stands below it, and the lines of the table become longer. When the text grows shorter again
// all comes back.
#pragma once

struct DKTLStory;

/// Before an edit: lines of a cell have no lower end.
void vnkRowsTakeBack(DKTLStory& story);

/// Behind it: fits the row to its texts and brings all to the page, as far as this has room. False when this is no
/// cell.
bool vnkRowsFlowOn(DKTLStory& story, int& error);

/// The text was shown again since, with the row as it is.
void vnkRowsNoteShown(DKTLStory& story);
/// And all that stands around it is where it is known to be.
void vnkStoryNoteShown(DKTLStory& story);

/// Within an edit: the row of this cell gets so much more room below its texts, from which another row is made. Less
/// than 0 takes that back. An error when it is no cell that moves what stands below it.
int vnkRowMakeHigher(DKTLStory& story, double more);

enum class VNKRowLine;

/// Within an edit that empties this cell: its row goes with all that stands in it, and what is below it comes up. Of
/// the lines around it that `line` goes, too (vnkTableFindLine). False, with nothing changed, where rows can't.
bool vnkRowTakeOut(DKTLStory& story, VNKRowLine line);
