// What a document has to translate: its paragraphs as they are read, in which languages.
#include <algorithm>
#include <ranges>

#include "corvan2/flow/frames/beginedit.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dktlplace.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"
#include "talvek3/translate/transmarks.h"
#include "talvek3/translate/transread.h"
#include "talvek3/translate/transtext.h"

// Stories with mark 0 go, the rest are ordered by ascending mark. The sort is stable, so stories
// that share a mark stay in the order they were read.
static void keepMarked(std::vector<TransStory>& stories) {
  std::erase_if(stories, [](const TransStory& story) { return story.mark == 0; });
  std::ranges::stable_sort(stories, {}, &TransStory::mark);
}

// The first line of a paragraph, on its page as it is shown.
static Rect lineOnPage(const DKTLStory& story, std::uint32_t para) {
  const DKTLLine& line = story.lines[dkTLLineOf(story, {dkTLParaStart(story, para)})];
  const DKTLGalley& galley = story.galleys[line.galley];
  // The box is in the galley's own coordinates, so the galley's turn has to be applied before the
  // page matrix.
  const Rect box{line.y + static_cast<double>(line.ascent), line.x, line.y + static_cast<double>(line.descent),
                 line.x + line.width};
  return dkRectTransform(box, dkMatrixConcat(galley.turn, dkPageGetMatrix(galley.page)));
}

// What printers write beside the page is no part of the document.
static bool isOnPages(const DKTLStory& story) {
  // One galley that overlaps its page's crop box is enough to keep the whole story.
  return std::ranges::any_of(story.galleys, [](const DKTLGalley& each) {
    return rectOverlap(dkRectTransform(each.box, each.turn), each.page->cropBox);
  });
}

int dkTranslateExport(DKDoc* doc, const TransWhat& what, VNKProgress& progress, std::vector<TransStory>& stories) {
  TransNumbers numbers(doc);
  // With 10 pages, a `last` of -1 and one of 50 both give 9.
  const int count = dkDocGetPageCount(doc), last = what.last < 0 ? count - 1 : std::min(what.last, count - 1);
  std::vector<int> pages = dkDocGetAllPages(doc);
  // Pages before `first` are still read unless `alone` is set, so that their paragraphs pass
  // through `numbers` too. With first 3 and last 5, pages 0 to 5 are read but only 3 to 5 give
  // stories.
  std::erase_if(pages, [&](int i) { return i > last || (what.alone && i < what.first); });
  const auto read = [&](DKPage* page, int i) {
    progress.Status(0, "Reading page %d of %d", i + 1, count);
    const DKTLStory* before = nullptr;
    const auto each = [&](DKTLStory& story, std::uint32_t para, const TransRead& read, const TransReader& reader) {
      // Must stay ahead of the returns below: paragraphs that the filters leave out are numbered
      // as well.
      const std::int32_t id = numbers.Get(story.paras[para].props, read.GetText());
      if (what.wordsOnly && !read.HasWords()) return;
      if (i < what.first || (what.wants && !what.wants(story)) || !isOnPages(story)) return;
      // `before` is the story of the last paragraph kept on this page, so an entry is made only
      // once a paragraph has passed the filters, and no story is added without paragraphs.
      if (before != &story) {
        stories.push_back({.page = i});
        for (const DKTLGalley& galley : story.galleys) {
          const DKMatrix shown = dkMatrixConcat(galley.turn, dkPageGetMatrix(galley.page));
          stories.back().galleys.push_back({galley.id, galley.previous, galley.next,
                                            dkDocFindPage(doc, galley.page->ref), dkRectTransform(galley.box, shown)});
          // The highest mark of its galleys counts, so one marked galley marks the story.
          stories.back().mark = std::max(stories.back().mark, dkTLGalleyGetMark(galley));
        }
      }
      before = &story;
      const DKTLParaProps& props = story.paras[para].props;
      TransPara& made = stories.back().paras.emplace_back();
      made.id = id;
      made.page = i;
      made.line = lineOnPage(story, para);
      const std::uint32_t start = dkTLParaStart(story, para);
      // An empty selection at the paragraph's start asks for the format of this paragraph alone.
      const DKTLParaFormat format = dkTLSelectGetParaFormat({&story, start, start});
      made.stands = {format.align.value_or(DKTLAlign::Left), format.lastLine.value_or(DKTLLastLine::Left)};
      // 0 is kept for paragraphs outside lists; a list paragraph whose own level is 0 becomes 1.
      made.level = props.list == DKTLList::None ? 0 : std::max<int>(props.level, 1);
      for (const TransStretch& stretch : read.stretches)
        made.runs.push_back({.text = stretch.text,
                             .look = stretch.look,
                             .seen = reader.See(stretch),
                             .fixedPitch = stretch.fixedPitch,
                             .isApart = transIsApart(story, stretch)});
    };
    return transForEachPara(page, {}, each);
  };
  if (const int error = dkDocForEachPage(doc, pages, &progress, read, 0, kPagesOfStory)) return error;
  // Waits until all pages are read, as the order by mark runs across pages.
  if (what.markedOnly) keepMarked(stories);
  return 0;
}

// False for a null page, and also when reading fails after words were found.
bool dkPageHasWords(DKPage* page) {
  bool any = false;
  const VNKErrorGuard guard;
  return page && transForEachPara(page, {}, [&](auto&, auto, auto& read, auto&) { any |= read.HasWords(); }) == 0 &&
         any;
}

std::string dkPageGetLanguage(DKPage* page) {
  std::vector<DKTLStory*> stories;
  const VNKErrorGuard guard;
  if (!page || vnkPageBeginEdit(page, stories)) return {};
  const DKTLStory* longest = nullptr;
  // The longest story that has patterns decides; of two equally long, the first wins.
  for (const DKTLStory* story : stories)
    if (!story->patterns.empty() && (!longest || story->chars.size() > longest->chars.size())) longest = story;
  // "en-us" gives "en"; without a hyphen, `find` returns npos and the whole string is kept.
  return longest ? std::string(longest->patterns.substr(0, longest->patterns.find('-'))) : std::string();
}
