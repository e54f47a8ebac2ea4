// Puts other text in the place of what was found on a page (dkPageTextFind).
//
// Where text flows, its paragraph is set anew. Other text, such as that which runs down, is changed line by line.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "dkd/edit/dkreplace.h"
#include "dkd/visual/dkpagetext.h"

/// A range of the page's text in one of the stories that it has there; no story where it does not flow.
DKTLSelection dkFindInStories(std::span<DKTLStory* const> stories, const DKPage* page, const DKPageText& text,
                              const DKTextRange& range);

struct DKReplacement {
  DKTextRange range;
  istr text;
};
struct DKReplaceCount {
  int replaced = 0, left = 0;  ///< the second runs over several objects of text that does not flow
  int collided = 0;            ///< left too, for the new text had no room: see DKReplaceInfo::keepClear, DKReplaceHow
  int locked = 0;              ///< left too
  int lost = 0;     ///< text that grew has moved theirs to another page: whoever replaces looks for them anew
  int overset = 0;  ///< frames whose text had room before
  int scanned = 0;  ///< of those replaced: invisible text of scans, whose pictures still show the old words
};

/// Edits a story and brings it to its pages, as vnkChangeStory does.
using DKTLChange = std::function<int(DKTLStory& story, const std::function<int(DKTLStory&)>& edit)>;

struct DKReplaceHow {
  DKTLChange change;
  /// Whether the last change has harmed other text. What did is taken back, and counts as collided.
  std::function<bool(const DKTLStory& story)> harms = {};
  DKTLChange takeBack = {};  ///< likewise, and all that had moved goes back
};

/// Replaces ranges, which stand in their order, and counts them. `stories` are those of vnkPageBeginEdit, `text` is the
/// page's as it was then. Returns 0 or an error code; then some may have been replaced.
int dkPageReplace(DKPage* page, std::span<DKTLStory* const> stories, const DKPageText& text,
                  std::span<const DKReplacement> replacements, const DKReplaceInfo& info, const DKReplaceHow& how,
                  DKReplaceCount& count);
