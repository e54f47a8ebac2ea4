// What a story knows of its layout goes onto the objects that show it, from where the content writer takes it.
#pragma once

#include "dkd/layout/dktlstory.h"

/// To be called when a story was made or shown. Changes nothing that is seen, and no page counts as changed. Frames of
/// which an object also shows something else are left out.
void dkTLStoreLayout(DKTLStory& story);
