// Another look for many texts of a page at once.
//
// One after the other, each of them would have the page read anew, and looked at behind it. But most lines stay where
// they are, with all that stands around them: these texts are changed first and shown together. For the others
// somebody finds room as usual.
#pragma once

#include <functional>
#include <span>
#include <vector>

struct DKPage;
struct DKTLStory;

/// Changes those of a page's stories whose lines keep their places then, without coming onto other text or drawn lines.
/// `edit` returns false where it changes nothing. `changed` gets them. Returns 0 or an error code.
int vnkPageChangeInPlace(DKPage* page, std::span<DKTLStory* const> stories,
                         const std::function<bool(DKTLStory& story)>& edit, std::vector<DKTLStory*>& changed);
