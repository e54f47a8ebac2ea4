// How the author's program broke lines is seen in them: which of them end though the next word would have had room, and
// how narrow and wide their blanks are.
#pragma once

#include "dkd/layout/dktlstory.h"

/// Once blanks are measured. Marks the ends that nobody may move with `DKTL_KEPT_END`, and fills `habits`.
void dkTLFindHabits(DKTLStory& story);
