// From the lines of a story to the objects of its pages.
#pragma once

#include "dkd/layout/dktlstory.h"

/// Lines that changed become objects, those that only moved get another matrix. All or nothing: after an error the
/// pages and the story's objects are as they were.
int dkTLShow(DKTLStory& story);
