#include "corvan2/doc/replace/textfields.h"

#include <utility>
#include <vector>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkfieldpages.h"
#include "dkd/edit/dkreplace.h"

static int replaceInStory(DKTLStory& story, const DKPage* page, const VNKFieldText& textOf, int& count) {
  std::vector<std::pair<DKTLSelection, istr>> texts;
  const std::vector<DKTLFieldRun> runs = dkTLFindFields(story);
  for (auto run = runs.rbegin(); run != runs.rend(); ++run) {  // those before it keep their places
    const DKDict* field = dkDocFindField(page->doc, run->id);
    if (!field || story.galleys[story.lines[dkTLLineOf(story, {run->first})].galley].page != page) continue;
    const std::optional<istr> text = textOf(field, page);
    if (!text || dkTLGetStr(story, run->first, run->end) == *text) continue;
    texts.push_back({{&story, run->first, run->end}, *text});
  }
  if (texts.empty()) return 0;
  return vnkChangeStory(story, [&](DKTLStory&) {
    for (auto& [letters, text] : texts) {
      if (const int error = dkTLReplaceSelection(letters, text, {})) return error;
      ++count;
    }
    return 0;
  });
}

int vnkPageReplaceFields(DKPage* page, const VNKFieldText& textOf, int& count) {
  std::vector<DKTLStory*> stories;
  if (dkPageGetFieldIDs(page->doc, dkDocFindPage(page->doc, page->ref)).empty()) return 0;
  if (const int error = vnkPageBeginEdit(page, stories)) return error;
  for (auto story = stories.rbegin(); story != stories.rend(); ++story) {
    if (const int error = replaceInStory(**story, page, textOf, count)) return error;
  }
  return 0;
}

int vnkDocReplaceFields(DKDoc* doc, const VNKFieldText& textOf, int& count) {
  std::vector<int> pages = dkDocGetAllPages(doc);
  std::erase_if(pages, [doc](int i) { return dkPageGetFieldIDs(doc, i).empty(); });
  const auto replace = [&](DKPage* page, int) { return vnkPageReplaceFields(page, textOf, count); };
  return dkDocForEachPage(doc, pages, nullptr, replace, 0, kPagesOfStory);
}
