// Reflow: lines break anew from a place on until one begins as before, what lies below moves, and text without room
// flows on into the next linked frame. Changes lines and frames only; dkTLShow brings them to the page.
#pragma once

#include "dkd/layout/dktlstory.h"

/// Sets the paragraph that holds a character anew, and with `endPara` all those before that one.
int dkTLReflow(DKTLStory& story, std::uint32_t from, std::uint32_t endPara = 0);
/// Lines find their places in the frames anew, which have moved or got other room. Only paragraphs that come into a
/// frame of another width are broken again.
int dkTLReflowFrames(DKTLStory& story);

/// Breaks all lines anew that were set since the story was made: words are parted in another way now.
int dkTLReflowEdited(DKTLStory& story);

/// What has to be drawn anew since the last call, as dkTLShow has noted it.
std::vector<DKTLDamage> dkTLTakeDamage(DKTLStory& story);
