/*
 * Deletes a range of a page's text from the stories that it runs through. The range counts
 * characters of the page, so it is first turned into ranges of each story, which are joined over
 * the blanks between them. All stories are searched before the first one is changed, and a range
 * that touches none of them is an error.
 */
#include "corvan2/doc/deletetext.h"

#include <algorithm>
#include <vector>

#include "corvan2/flow/beginedit.h"
#include "corvan2/flow/stories.h"
#include "corvan2/page/surroundings.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkfind.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "global/vnkerror.h"

namespace {

struct Marked {
  std::uint32_t first, end;
};

// What is marked of each story, object by object: a range of the page may run through several of them.
std::vector<Marked> findMarked(DKTLStory& story, const DKPage* page, const DKPageText& text, const DKTextRange& range) {
  std::vector<Marked> marked;
  DKTLStory* const only[] = {&story};
  const std::unordered_set<const DKText*> own = dkTLGetTexts(story);
  const std::size_t end = range.first + range.length;
  // Takes one run of characters with the same owner at a time. Owners A A B B B give the pieces
  // {0, 2} and {2, 3}, as first and length, and runs without an owner in this story are passed
  // over.
  for (std::size_t at = range.first; at < end;) {
    std::size_t behind = at + 1;
    while (behind < end && text.owners[behind] == text.owners[at]) ++behind;
    if (text.owners[at] && own.contains(text.owners[at])) {
      const DKTLSelection found = dkFindInStories(only, page, text, {at, behind - at});
      if (found.story) marked.push_back({found.begin(), found.end()});
    }
    at = behind;
  }
  // Objects may come in another order on the page than in the story, and `join` only compares with
  // the last range.
  std::ranges::sort(marked, {}, &Marked::first);
  return marked;
}

// Blanks and ends of paragraphs between two marked places are marked too.
void join(const DKTLStory& story, std::vector<Marked>& marked) {
  const auto isNothing = [](const DKTLChar& c) {
    return (c.flags &
            (DKTL_PARA_END | DKTL_LINE_BREAK | DKTL_TAB | DKTL_GAP | DKTL_BLANK | DKTL_LABEL | DKTL_SOFT_HYPHEN)) != 0;
  };
  std::vector<Marked> joined;
  for (const Marked& each : marked) {
    const auto begin = story.chars.begin();
    // Asking for overlap first keeps the iterators in order. {0, 5} and {6, 9} become {0, 9} when
    // a blank is at 5.
    if (!joined.empty() &&
        (joined.back().end >= each.first || std::all_of(begin + joined.back().end, begin + each.first, isNothing)))
      joined.back().end = std::max(joined.back().end, each.end);
    else
      joined.push_back(each);
  }
  // Whole paragraphs leave no empty one behind.
  for (Marked& each : joined) {
    // The mark has to begin no later than the end of the label and stop right at the paragraph's
    // end, which then goes too.
    const std::uint32_t para = dkTLParaOf(story, each.first);
    if (each.first <= dkTLLabelEnd(story, para) && each.end < dkTLStoryEnd(story) &&
        story.chars[each.end].flags & DKTL_PARA_END)
      ++each.end;
  }
  marked = std::move(joined);
}

}  // namespace

int vnkPageDeleteText(DKPage* page, const DKPageText& text, const DKTextRange& range) {
  const VNKTextsFlow flow(page->doc);
  std::vector<DKTLStory*> stories;
  if (const int error = vnkPageBeginEdit(page, stories)) return error;
  std::vector<std::pair<DKTLStory*, std::vector<Marked>>> changing;
  for (DKTLStory* story : stories) {
    std::vector<Marked> marked = findMarked(*story, page, text, range);
    if (marked.empty()) continue;
    join(*story, marked);
    changing.emplace_back(story, std::move(marked));
  }
  if (changing.empty()) return vnkErrorSet(VNK_NOT_IN_SCOPE, "This text cannot be changed");
  std::ranges::reverse(changing);  // what stands above others moves them
  for (const auto& [story, marked] : changing) {
    const int error = vnkChangeStory(*story, [&marked](DKTLStory& changed) {
      // From back to front, as a deletion moves what follows it: with {2, 5} and {10, 12},
      // deleting the first would leave the second three too far.
      for (auto each = marked.rbegin(); each != marked.rend(); ++each) {
        DKTLSelection selection{&changed, each->first, each->end};
        if (const int failed = dkTLSelectionDelete(selection)) return failed;
      }
      return 0;
    });
    if (error) return error;
  }
  return 0;
}
