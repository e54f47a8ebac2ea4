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

/// The same for an edit that can be done without: when the pages have no room for all of the text, they stay as they
/// are. Returns VNK_NOT_IN_SCOPE then.
int vnkChangeStoryInRoom(DKTLStory& story, const std::function<int(DKTLStory&)>& edit);

/// The same for an edit that undoes the last one: what had moved for that goes back, also where text would stay now.
int vnkUndoChange(DKTLStory& story, const std::function<int(DKTLStory&)>& edit);

/// Calls `each` for all stories of a page, from the last one on, while their edits may have others made anew. Ends with
/// the first error, which it returns.
int vnkPageChangeStories(DKPage* page, const std::function<int(DKTLStory& story)>& each);
/// The same for all pages of a document. Pages that can't be edited are passed over. Ends with the first error, which
/// it returns, or with VNK_CANCEL. `progress` may be nullptr.
int vnkDocChangeStories(DKDoc* doc, VNKProgress* progress, const std::function<int(DKTLStory& story)>& each);
