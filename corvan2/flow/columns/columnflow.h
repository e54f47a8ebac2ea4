// A page is columns, a column is what stands in it from top to bottom.
//
// Text that grows moves what is below it as it stands, whatever that is. When its column is full, white between blocks
// gives a little; then whole lines go on to the next column or page. What was typed last decides alone: each time all
// is worked out from where things stood at first, so what is deleted again leaves nothing behind.
#pragma once

#include <memory>

struct DKPage;
struct DKTLStory;
struct VNKRowEdge;
struct VNKRowGrowth;

/// Before an edit: the story's lines go back to where they would stand if each column had room for all of them.
void vnkFlowTakeBack(DKTLStory& story);

/// Behind it: finds places for them and for what stands around them, and brings all to the pages. False when there is
/// no room, or when this is no text that runs through columns: then nothing has moved, and frames make room as
/// vnkShowStory does it.
bool vnkFlowOn(DKTLStory& story, int& error);

/// Within an edit that gives the story other frames, ahead of all else: people say now where its text goes on.
void vnkFlowLeave(DKTLStory& story);

/// Whether the last edit has looked for room on that page. When its objects leave the memory, the next edit reads all
/// pages anew.
bool vnkFlowKnowsPage(const DKTLStory& story, const DKPage* page);

/// From the next edit on the text moves nothing, and keeps to the white around it: what it has moved did harm.
void vnkFlowStay(DKTLStory& story);
/// That was no better: it moves things again. False when it had never stopped.
bool vnkFlowGoOn(DKTLStory& story);

/// For a text in a cell whose row has no room on its page any more: rows and what stands below them go on to the next
/// one, now and with each further edit. False when there is no room either.
bool vnkFlowRow(DKTLStory& story, const VNKRowEdge& row, int& error);
