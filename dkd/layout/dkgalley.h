// Text frames by hand: their edges, and which of them belong together.
//
// These change a story only; dkTLShow brings it to the page. Whatever comes of it, no text is lost: what finds no room
// in the last frame is hidden and marked, and is seen again when there is room.
#pragma once

#include "dkd/layout/dktlstory.h"

/// Gives a frame another box, in its upright space, and lets the text flow anew. It keeps the height that it is given;
/// with a new width alone it grows and shrinks as before. Boxes that are too small are made as large as they must be.
int dkTLGalleyResize(DKTLStory& story, std::uint32_t galley, const Rect& box);

/// Text no longer makes the frame higher, unless all frames grow (DKSettings).
void dkTLGalleyKeepHeight(DKTLStory& story, std::uint32_t galley);
void dkTLGalleyLetGrow(DKTLGalley& galley);  ///< again
bool dkTLGalleyKeepsHeight(const DKTLGalley& galley);
/// Whether its width was given by somebody or by the lines of a table. Text may widen all others.
bool dkTLGalleyHasGivenWidth(const DKTLGalley& galley);
bool dkTLGalleyCanGrow(const DKTLStory& story, const DKTLGalley& galley);

/// Moves a frame's upper edge and its text; what loses its room flows on.
int dkTLGalleyMoveDown(DKTLStory& story, std::uint32_t galley, double by);

/// What stands behind a line of a frame gets a frame of its own, in which the text goes on. An error for the last line.
int dkTLGalleySplitAfter(DKTLStory& story, std::uint32_t line);
/// Does so behind each paragraph; empty ones that follow each other stay together. An error where there is only one.
int dkTLGalleySplitParas(DKTLStory& story, std::uint32_t galley);

/// One frame in place of this one and the next, which has to lie below it on the same page.
int dkTLGalleyJoinNext(DKTLStory& story, std::uint32_t galley);
/// Joins all frames of a story that can be, and counts the places where two stay `apart`. An error when none can.
int dkTLChainJoinGalleys(DKTLStory& story, int& apart);

/// Text of all frames begins at the other side of them from now on: it is read from there.
int dkTLStoryTurnDirection(DKTLStory& story);

// ---- What a frame's dictionary says

/// To be changed by whoever asks: no other frame has it.
DKDict* dkTLGalleyOwnDict(DKTLGalley& galley);

/// Text that was filled into a form without fields; `cross`: into a small square.
void dkTLGalleySetTextPlus(DKTLGalley& galley, bool cross);
bool dkTLGalleyIsTextPlus(const DKTLGalley& galley);
bool dkTLFrameIsTextPlus(const DKDict* dict);  ///< of the same, by its dictionary

/// How far it went up for text that had no room below, so that it comes back when text is deleted, also after saving. 0
/// for one that was moved otherwise since.
double dkTLGalleyGetRaised(const DKTLGalley& galley);
void dkTLGalleyNoteRaised(DKTLGalley& galley, double by);

/// How far its edges have gone into the white beside it, for a text that had no room otherwise. Whoever gives it
/// another box forgets that.
DKTLPush dkTLGalleyGetWider(const DKTLGalley& galley);
void dkTLGalleyNoteWider(DKTLGalley& galley, const DKTLPush& wider);

/// Where it stands in the order that people have given to text boxes for exports; 0 for none.
int dkTLGalleyGetMark(const DKTLGalley& galley);
void dkTLGalleySetMark(DKTLGalley& galley, int mark);
bool dkTLGalleyIsCheckBox(const DKTLGalley& galley);
