// An edited text that moves nothing comes to its pages.
#pragma once

#include "dkd/layout/dktlstory.h"

/// As dkTLShow, with grounds and borders of text boxes, and with new pages for linked frames that have no room. What
/// has to be drawn anew is noted with the story.
int vnkShowStory(DKTLStory& story);
