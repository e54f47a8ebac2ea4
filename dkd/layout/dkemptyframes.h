// Linked text boxes that no text has reached yet.
//
// Frames lie in the file with their texts, and these have none. So their pages list them (`EmptyFrames`), by the story
// that they belong to; the frame before each names it as the next one.
//
// Other programs leave a point for them in the content, with no text behind it, and count them among the page's frames
// with a minus before their number.
#pragma once

#include <cstdint>
#include <functional>

#include "dkd/layout/dktlstory.h"

/// Notes the empty frames of a story that was edited, and forgets those that it has no longer.
void dkTLStoreEmptyFrames(const DKTLStory& story);
/// Adds those that its last frame leads to, to a story that was just made.
void dkTLReadEmptyFrames(DKTLStory& story);
/// Lists those of which only the content tells, for that may be written anew. `hasText` knows the numbers that its
/// texts have, as the content says them.
void dkPageListEmptyFrames(DKPage* page, const std::function<bool(std::int64_t)>& hasText);
/// Whether a page has an empty frame of this number.
bool dkPageHasEmptyFrame(const DKPage* page, std::int64_t id);
