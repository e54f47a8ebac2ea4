// Text that grows moves what stands below it down: a title the columns under it, a box the next one.
#pragma once

#include "dkd/layout/dktlstory.h"

/// Brings a story to its pages after an edit, as dkTLShow does. Where it has no room for all of its text, the frames
/// below move down and keep their distance, with the rules between them; when the text grows shorter again, they come
/// back. A rule right under its last line follows that up too, as do the frames below it. Frames that would lose
/// text by that stay where they are. What has to be drawn anew is all noted with this story.
int vnkShowStory(DKTLStory& story);
