// From a page to the stories that can be edited on it.
#pragma once

#include <vector>

#include "dkd/layout/dktlstory.h"

/// The stories that have text on a page, as they are now, in reading order. They belong to the document and stay until
/// one of their pages changes otherwise or leaves memory. Changes no object. Returns 0 or an error code.
int vnkPageBeginEdit(DKPage* page, std::vector<DKTLStory*>& stories);

/// Lets the text of a story flow on into the frames of another one; that one is gone then.
int vnkLinkStories(DKTLStory& story, DKTLStory& next);
/// Takes a frame out of a story that has others. It has a story of its own then.
int vnkUnlinkGalley(DKTLStory& story, std::uint32_t galley);
