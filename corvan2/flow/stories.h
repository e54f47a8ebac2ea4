// The one road from an edit to the pages.
#pragma once

#include <functional>
#include <vector>

#include "dkd/layout/dktlstory.h"

class VNKProgress;
struct DKDoc;

/// Edits a story of a page (vnkPageBeginEdit) and brings it to its pages, where what stands below makes room for it.
/// Other stories that are known still hold afterwards, but those whose lines went on to another page: so whoever
/// changes several of a page begins with the last one. After an error, of the edit or of the pages, these are as
/// they were, and the story is made anew for whoever asks next. `damage` gets what has to be drawn anew.
int vnkChangeStory(DKTLStory& story, const std::function<int(DKTLStory&)>& edit,
                   std::vector<DKTLDamage>* damage = nullptr);

/// Calls `each` for all stories of a page, from the last one on, while their edits may have others made anew. Ends with
/// the first error, which it returns.
int vnkPageChangeStories(DKPage* page, const std::function<int(DKTLStory& story)>& each);
/// The same for all pages of a document. Pages that can't be edited are passed over. Ends with the first error, which
/// it returns, or with VNK_CANCEL. `progress` may be nullptr.
int vnkDocChangeStories(DKDoc* doc, VNKProgress* progress, const std::function<int(DKTLStory& story)>& each);
