// What a story knows of its layout goes onto the objects that show it, from where the content writer takes it.
#pragma once

#include "dkd/layout/dktlstory.h"

/// To be called when a story was made or shown. Changes nothing that is seen; after an edit (`edited`) a page counts as
/// changed when something else is stored there, such as the end of a paragraph where a line ended anyhow. Frames of
/// which an object also shows something else are left out.
void dkTLStoreLayout(DKTLStory& story, bool edited);
