/*
 * Turns the text frames that page analysis finds into stories and keeps these in a cache of the
 * document, under the reference of the page. Each galley is first copied into a source of lines
 * and spans, from which one story is made. A later call hands out the same stories as long as the
 * page object, its content and the stories are still current; otherwise the whole entry of the
 * page is made anew.
 */
#include "corvan2/beginedit.h"

#include <algorithm>
#include <memory>
#include <unordered_map>

#include "corvan2/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"

namespace {

// The stories of a document, by the pages that they were made from.
struct Stories {
  struct OfPage {
    DKPage* page = nullptr;
    const DKPageContent* content = nullptr;
    std::vector<std::unique_ptr<DKTLStory>> stories;
  };
  std::unordered_map<DKRef, OfPage> pages;
};

// Neighbouring words of one text object become one span if no gap lies between them: letters 0 to
// 3 and 3 to 7 give 0 to 7. A gap or another object begins a new span.
DKTLSourceLine sourceLine(const VNKPage& page, const VNKLine& line) {
  DKTLSourceLine source;
  for (const std::uint32_t i : line.words) {
    const VNKWord& word = page.words[i];
    DKTLSpan* last = source.spans.empty() ? nullptr : &source.spans.back();
    if (last && !word.gap && last->text == word.text && last->end == word.first)
      last->end = word.end;
    else
      source.spans.push_back({word.text, word.first, word.end, word.gap});
  }
  return source;
}

DKTLSourceGalley sourceGalley(const VNKPage& page, const VNKGalley& galley) {
  DKTLSourceGalley source;
  source.galley.page = page.page;
  source.galley.turn = page.turns[galley.turn];
  source.galley.box = galley.box;
  source.galley.lowest = galley.lowest;
  for (const VNKPara& para : galley.paras) {
    for (std::uint32_t i = para.first; i < para.end; ++i) {
      const VNKLine& line = page.lines[galley.lines[i]];
      source.lines.push_back(sourceLine(page, line));
      // The order of the cases matters: the last line ends its paragraph even if it has a hyphen,
      // and a hyphen counts only where the paragraph does not keep its lines.
      source.lines.back().end = i + 1 == para.end      ? DKTLLineEnd::Para
                                : para.props.keepLines ? DKTLLineEnd::Break
                                : line.hyphen          ? DKTLLineEnd::Hyphen
                                                       : DKTLLineEnd::Wrap;
    }
    source.paras.push_back(para.props);
  }
  return source;
}

// Text that goes down or from right to left is not laid out anew yet.
bool canFlow(const VNKPage& page, const VNKGalley& galley) {
  return std::none_of(galley.lines.begin(), galley.lines.end(),
                      [&](std::uint32_t i) { return page.lines[i].vertical || page.lines[i].rightToLeft; });
}

}  // namespace

int vnkPageBeginEdit(DKPage* page, std::vector<DKTLStory*>& stories) {
  stories.clear();
  const DKPageContent* content = dkPageGetContent(page);
  Stories::OfPage& known = dkDocCache<Stories>(page->doc).pages[page->ref];
  // A page on which no story was found is current too, so it is not analysed at each call.
  const bool current = known.page == page && known.content == content &&
                       std::all_of(known.stories.begin(), known.stories.end(),
                                   [](const auto& story) { return dkTLStoryIsCurrent(*story); });
  if (!current) {
    known = {page, content, {}};
    const VNKPage analysed = vnkPageAnalyse(page);
    for (const VNKGalley& galley : analysed.galleys) {
      if (!canFlow(analysed, galley)) continue;
      const DKTLSourceGalley source = sourceGalley(analysed, galley);
      auto story = std::make_unique<DKTLStory>();
      // Stories made so far go as well. The empty entry has no page, so the next call tries again
      // instead of returning half of them.
      if (const int error = dkTLCreateFromTexts({&source, 1}, *story)) return known = {}, error;
      known.stories.push_back(std::move(story));
    }
  }
  for (const auto& story : known.stories) stories.push_back(story.get());
  return 0;
}
