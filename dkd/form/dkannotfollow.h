// Links, highlights and notes go where their words go.
//
// Before a text is edited, its pages' annotations are bound to the characters that they lie on; notes to the nearest
// one. Edits move these numbers, and when the story is shown anew each annotation is put around its characters again. A
// link that is parted over two lines becomes two, and one again when they meet; without any characters left, links and
// highlights leave the page. Fields and areas that are marked for exports stay where they are.
#pragma once

#include <vector>

#include "dkd/layout/dktlstory.h"

/// Binds them, unless they are where they were left the last time. Changes nothing on the page.
void dkTLFindFollowers(DKTLStory& story);

/// Annotations that aren't the story's have been moved on its pages: its own are still where they were left.
void dkTLNoteFollowers(DKTLStory& story);

/// Tell of characters that were inserted, and of those that are about to be removed.
void dkTLFollowInsert(DKTLStory& story, std::uint32_t at, std::uint32_t count);
void dkTLFollowRemove(DKTLStory& story, std::uint32_t first, std::uint32_t end);

/// Takes over those of a story that was put behind this one, from this character and frame on.
void dkTLFollowAppend(DKTLStory& story, const DKTLStory& next, std::uint32_t chars, std::uint32_t galleys);

/// Brings the annotations to where their characters are now, and notes what is to be drawn anew.
void dkPageFollowText(DKTLStory& story);

/// The words under an annotation; those of all its parts where there are several.
struct DKTLUnder {
  struct Chars {
    std::uint32_t first, end;
  };
  const DKDict* annot;
  DKPage* page;
  istr text;
  std::vector<Chars> chars;  ///< where they stand in the story
};
std::vector<DKTLUnder> dkTLGetUnder(DKTLStory& story);

/// Puts one of them, by its place in that list, onto these characters of a changed paragraph. What it covers of other
/// paragraphs stays, and so do the others.
void dkTLPutOver(DKTLStory& story, std::size_t under, std::uint32_t first, std::uint32_t end);
