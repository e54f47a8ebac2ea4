// An edited text that moves nothing comes to its pages.
#pragma once

#include "dkd/layout/dktlstory.h"

/// As dkTLShow, with new pages for linked frames that have no room.
int vnkShowStory(DKTLStory& story);
