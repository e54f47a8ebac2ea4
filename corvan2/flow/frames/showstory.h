// An edited text that moves nothing comes to its pages.
#pragma once

#include "dkd/layout/dktlstory.h"

/// As dkTLShow, with new pages for linked frames that have no room.
int vnkShowStory(DKTLStory& story);
/// It was shown again since, and all that stands around it is where it is known to be.
void vnkStoryNoteShown(DKTLStory& story);
