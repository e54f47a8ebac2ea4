// The one road from an edit to the pages.
#pragma once

#include <functional>
#include <vector>

#include "dkd/layout/dktlstory.h"

/// Edits a story of a page (vnkPageBeginEdit) and brings it to its pages, where what stands below makes room for it.
/// Other stories that are known still hold afterwards, but those whose lines went on to another page: so whoever
/// changes several of a page begins with the last one. After an error, of the edit or of the pages, these are as
/// they were, and the story is made anew for whoever asks next. `damage` gets what has to be drawn anew.
int vnkChangeStory(DKTLStory& story, const std::function<int(DKTLStory&)>& edit,
                   std::vector<DKTLDamage>* damage = nullptr);
