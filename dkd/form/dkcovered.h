// What was added to a signed page shows there, and which words of the page lie under it or right beside it.
//
// Programs differ in what they draw of comments and fields. So only the place counts, and never what it shows here, but
// for marks on words, which all draw alike.
#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "dkd/object/dkobj.h"
#include "global/quad.h"

struct DKPage;
struct DKPageContent;
class VNKProgress;

/// Puts a page with its words behind others.
void dkAddPage(std::string& pages, const std::string& page);

/// Pages with their words: `page 1, "100 euros"`, or the page alone for pictures and drawings. Empty for nothing.
struct DKAddedToPage {
  std::string shown;    ///< by comments that are more than marks on words and the icons of notes
  std::string covered;  ///< what lies under or beside all that was added
};
/// `added` are comments and fields on the page `now`, 0 for all that are no objects of their own. Nothing when somebody
/// stopped it.
DKAddedToPage dkPageFindAdded(DKPage* before, DKPage* now, const std::set<DKRef>& added,
                              VNKProgress* progress = nullptr);

/// Whether a marker pen without a look is drawn alike by all programs.
bool dkAnnotIsPlainMarker(const DKDict* annot);

/// What a comment on the page says, with the page: the words that it shows, then its text where that is another.
std::string dkPageQuoteComment(DKPage* page, const DKDict* comment);

/// What lies under comments on the page, in the same form: who takes them away brings it to light. Plain marks on words
/// hide none.
std::string dkPageFindUnder(DKPage* page, std::vector<const DKDict*> comments, VNKProgress* progress = nullptr);

// ---- What one sees of comments. Nothing here draws: the source is rip/ripcomments.cpp.

struct DKMarkedLine {
  Rect place;    ///< that the mark names
  Rect letters;  ///< of its words, from their base line up; nothing for none
};
struct DKWordMark {
  const DKDict* annot;
  Rect reach;
  std::vector<DKMarkedLine> lines;
};
enum class DKMarkLook : std::uint8_t {
  Plain,    ///< a ground under letters that stay legible, or a line below them
  OnWords,  ///< something else on its lines
  Other
};
/// Judges marks among what was `added` to a page, all of them together: they can hide a word that each leaves legible.
std::vector<DKMarkLook> dkPageSeeMarks(DKPage* page, const std::set<DKRef>& added, const std::vector<DKWordMark>& marks,
                                       VNKProgress* progress);

struct DKSeenLook {
  std::vector<bool> words;  ///< which of them one sees
  bool drawing;             ///< more than words in a frame or on a ground, or one line: it can be letters
};
DKSeenLook dkPageSeeLook(DKPage* page, const DKPageContent& look, const std::vector<Rect>& words);
