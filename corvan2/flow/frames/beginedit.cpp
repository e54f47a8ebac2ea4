/*
 * Gives the stories that can be edited on a page, and keeps them in a cache of the document so
 * that a page which hasn't changed gets the same objects again. If the entry of a page no longer
 * holds, a StoryFinder reads the page, groups its frames into chains, takes over stories that show
 * some of them already and makes new ones from the rest. Change counts, zones and the life of the
 * page's content decide whether an entry holds. To have texts read anew, functions here raise the
 * count that a story has noted for its first page.
 */
#include "corvan2/flow/frames/beginedit.h"

#include <algorithm>
#include <map>
#include <memory>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "corvan2/flow/frames/galleychains.h"
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkinstalledfonts.h"
#include "dkd/layout/dkbidi.h"
#include "dkd/layout/dkfigures.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dkgalleylinks.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dkrunaround.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dkwordparts.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextsplit.h"
#include "global/vnkerror.h"

namespace {

class StoryFinder {
 public:
  explicit StoryFinder(DKPage* page) : page_(page), doc_(page->doc), known_(dkDocCache<VNKKnownStories>(page->doc)) {}
  // Runs after a failure too, for the pages of those stories that were made before it.
  ~StoryFinder() {
    for (DKPage* page : noted_) vnkPageKeepReading(page);
  }
  StoryFinder(const StoryFinder&) = delete;
  StoryFinder& operator=(const StoryFinder&) = delete;

  int Run() {
    // Has to come first: shownOn() builds its index of a page only once, from current_, and the
    // first analysed() asks for it already.
    noteKnown();
    std::unordered_set<const DKTLStory*> taken;
    for (const VNKStoryChain& chain : vnkPageFindChains(analysed(page_))) {
      VNKStoryChain fresh;
      // A known frame splits its chain. Of A B C D with B known, A becomes a new story, B brings
      // its own, and C and D make another one together. What is pending is made before the known
      // story is added, which keeps the reading order.
      for (const VNKStoryPart& part : chain) {
        std::shared_ptr<DKTLStory> story = findKnown(part);
        if (!story) {
          fresh.push_back(part);
          continue;
        }
        if (const int error = addNew(std::exchange(fresh, {}))) return error;
        // A known story with several frames on the page is met once for each, but listed once.
        if (taken.insert(story.get()).second) stories_.push_back(std::move(story));
      }
      if (const int error = addNew(std::move(fresh))) return error;
    }
    shareHabits();
    // vnkPageBeginEdit() hands out bare pointers. While a change is under way the old stories are
    // kept alive here, before the assignment below lets go of them.
    if (known_.changing > 0) {
      const auto& old = known_.pages[page_->ref].stories;
      known_.replaced.insert(known_.replaced.end(), old.begin(), old.end());
    }
    known_.pages[page_->ref] = {dkPageGetContent(page_)->life, page_->changeCount, std::move(stories_),
                                vnkPageGetZones(page_)};
    return 0;
  }

  /// The text that comes to the page from the one before, and goes on from there.
  int Continue(DKTLStory& story) {
    noteKnown();
    // Galley 0 only fills the place: the page is needed to look for the first frame of its main
    // text.
    const VNKStoryPart first{analysed(page_), 0};
    const int galley = vnkPageMainGalley(*first.page, false);
    if (galley < 0) return vnkErrorSet(VNK_DOES_NOT_EXIST, "The text ends here");
    VNKStoryChain chain{{first.page, static_cast<std::uint32_t>(galley)}};
    const VNKStoryChain columns = vnkPartGetColumns(chain.front()).second;
    chain.insert(chain.end(), columns.begin(), columns.end());
    // Nothing is looked for before the chain, since the caller's story ends there.
    VNKStoryEnds open;
    follower().FindBehind(chain, open);
    return make(chain, open, story);
  }

  // The story is dropped afterwards; what making it does to the page is all that is wanted.
  int Store(const std::shared_ptr<const VNKPage>& page) {
    DKTLStory story;
    return make({{page, 0}}, {}, story);
  }

  std::shared_ptr<const VNKPage> Analyse() {
    // Without this, cutTexts() would take no text for one that a current story shows, and would
    // split those as well.
    noteKnown();
    return analysed(page_);
  }

 private:
  // A few lines don't tell how their program breaks them; the longest text of the page does.
  void shareHabits() {
    constexpr std::size_t kFew = 12;
    if (stories_.empty()) return;
    const auto longest = std::ranges::max_element(stories_, {}, [](const auto& story) { return story->lines.size(); });
    const DKTLHabits& habits = (*longest)->habits;
    // With 24 lines or more the longest story is a measure for those of up to 12. If it has 30,
    // one of 8 takes the smaller leastBlank of the two, and one of 20 keeps its own.
    if ((*longest)->lines.size() < 2 * kFew || habits.firstFit) return;
    for (const auto& story : stories_) {
      if (story->lines.size() > kFew) continue;
      story->habits.firstFit = false;
      story->habits.leastBlank = std::min(story->habits.leastBlank, habits.leastBlank);
    }
  }

  // Other pages are read through analysed() as well, so their texts are cut before a story is made
  // of them.
  VNKChainFollower follower() {
    return {doc_, [this](DKPage* page) { return analysed(page); }};
  }
  std::shared_ptr<const VNKPage> analysed(DKPage* page) {
    std::shared_ptr<const VNKPage>& result = analysed_[page];
    if (!result) {
      result = vnkPageRead(page);
      // After a cut the first reading names texts and places in them that no longer hold.
      if (cutTexts(*result)) result = vnkPageRead(page);
    }
    return result;
  }

  // A text that several lines share, as the cells of a row, belongs to no frame. Each of them gets its own, and so do
  // blanks before a line, which don't belong to it.
  bool cutTexts(const VNKPage& page) {
    struct Begin {
      std::uint32_t code;
      const VNKLine* line;
    };
    std::unordered_map<DKText*, std::vector<Begin>> texts;
    for (const VNKGalley& galley : page.galleys) {
      for (const std::uint32_t i : galley.lines) {
        for (const std::uint32_t word : page.lines[i].words)
          texts[page.words[word].text].push_back({page.words[word].first, &page.lines[i]});
      }
    }
    const ShownTexts& shown = shownOn(page.page);
    bool any = false;
    for (auto& [text, begins] : texts) {
      std::sort(begins.begin(), begins.end(), [](const Begin& a, const Begin& b) { return a.code < b.code; });
      // Goes from the last word to the first, so that a cut leaves the codes before it valid. With
      // words at 0 and 5 in one line and at 9 in the next, it cuts at 9 only; if the first word
      // began at 3, it would cut there too. Texts that a current story shows start at 0 and are
      // left whole.
      for (std::size_t i = shown.contains(text) ? 0 : begins.size(); i-- > 0;) {
        if (i > 0 ? begins[i].line == begins[i - 1].line : begins[i].code == 0) continue;
        dkContentSplitTextAt(*dkPageGetContent(page.page), text, begins[i].code);
        any = true;
      }
    }
    return any;
  }

  int addNew(VNKStoryChain chain) {
    if (chain.empty()) return 0;
    // Find() may also add frames of the pages before and behind to the chain, so it has to run
    // before the story is made.
    const VNKStoryEnds open = follower().Find(chain);
    return make(chain, open, *stories_.emplace_back(std::make_shared<DKTLStory>()));
  }

  int make(const VNKStoryChain& chain, const VNKStoryEnds& open, DKTLStory& story) {
    if (const int error = vnkChainMakeStory(chain, open, story)) return error;
    for (const DKTLPageSeen& seen : story.pages) noted_.insert(seen.page);
    return 0;
  }

  // A story that shows this frame already: it was made for another of its pages, or somebody types in it right now. One
  // text can run through frames side by side, with blanks between them: so its place counts too.
  std::shared_ptr<DKTLStory> findKnown(const VNKStoryPart& part) {
    const VNKWord& word = part.page->words[part.page->lines[part.get().lines.front()].words.front()];
    // The middle of the first word has to lie within the line, give or take half the size. A word
    // from 100 to 130 of size 10 has its middle at 115: a line that starts at 112 and is 200 wide
    // matches, one that starts at 320 doesn't.
    const double middle = (word.left + word.right) / 2, near = word.size / 2;
    const auto [begin, end] = shownOn(part.page->page).equal_range(word.text);
    const auto found = std::find_if(begin, end, [&](const auto& each) {
      const DKTLLine& line = *each.second.line;
      return line.shown.x - near < middle && middle < line.shown.x + line.width + near;
    });
    return found == end ? nullptr : found->second.story;
  }
  void noteKnown() {
    std::erase_if(known_.pages, [](const auto& each) { return each.second.life.expired(); });
    // A story can stand under several pages; it is tested and added once, or shownOn() would enter
    // its lines twice.
    std::set<const DKTLStory*> noted;
    for (const auto& [ref, of] : known_.pages)
      for (const auto& story : of.stories)
        if (noted.insert(story.get()).second && dkTLStoryIsCurrent(*story)) current_.push_back(story);
  }

  struct Shown {
    std::shared_ptr<DKTLStory> story;
    const DKTLLine* line;
  };
  using ShownTexts = std::unordered_multimap<const DKText*, Shown>;
  const ShownTexts& shownOn(const DKPage* page) {
    const auto [known, fresh] = shown_.try_emplace(page);
    // For a page that was asked for before, the loop starts at its end and the index is returned
    // as it is. References to it stay valid when other pages are added, as a std::map doesn't move
    // its elements.
    for (std::size_t i = fresh ? 0 : current_.size(); i < current_.size(); ++i) {
      const DKTLStory& story = *current_[i];
      if (std::ranges::find(story.pages, page, &DKTLPageSeen::page) == story.pages.end()) continue;
      for (const DKTLLine& line : story.lines)
        if (story.galleys[line.galley].page == page)
          for (const DKText* text : line.texts) known->second.insert({text, {current_[i], &line}});
    }
    return known->second;
  }

  DKPage* page_;
  DKDoc* doc_;
  VNKKnownStories& known_;
  std::map<const DKPage*, std::shared_ptr<const VNKPage>> analysed_;
  std::vector<std::shared_ptr<DKTLStory>> current_;  ///< all that are known
  std::map<const DKPage*, ShownTexts> shown_;        ///< by them
  std::vector<std::shared_ptr<DKTLStory>> stories_;  ///< of the page
  std::set<DKPage*> noted_;                          ///< where frames of new ones stand
};

bool isCurrent(const DKPage* page, const VNKKnownStories::OfPage& known) {
  // A page without stories has only its own change count to tell that something is new; otherwise
  // the stories are asked.
  if (known.life.expired() || known.moreTexts || (known.stories.empty() && known.changeCount != page->changeCount))
    return false;
  return std::all_of(known.stories.begin(), known.stories.end(),
                     [](const auto& story) { return dkTLStoryIsCurrent(*story); });
}

// Where people have drawn or deleted zones texts are read anew. What was typed elsewhere keeps its frames. Returns
// whether there is anything to read.
bool followZones(DKPage* page, const VNKKnownStories::OfPage& known) {
  const std::vector<Rect> zones = vnkPageGetZones(page);
  if (std::ranges::equal(known.zones, zones, rectEqual)) return false;
  std::vector<Rect> changed;
  const auto addNew = [&changed](const std::vector<Rect>& from, const std::vector<Rect>& others) {
    for (const Rect& each : from)
      if (std::ranges::none_of(others, [&each](const Rect& other) { return rectEqual(each, other); }))
        changed.push_back(each);
  };
  // Both ways, to get the zones that were added and those that are gone.
  addNew(zones, known.zones);
  addNew(known.zones, zones);
  std::vector<const DKTextFrame*> frames;
  for (const auto& story : known.stories) {
    const auto isThere = [&](const DKTLGalley& galley) {
      // Zones are in page space, while the box of a turned galley is not.
      const Rect box = dkRectTransform(galley.box, galley.turn);
      return galley.page == page &&
             std::ranges::any_of(changed, [&box](const Rect& zone) { return rectOverlap(zone, box); });
    };
    // Stories that keep their frames are made anew as well, or findKnown() would hand back the old
    // ones.
    ++story->pages.front().changeCount;
    // Only an edited story away from all changed zones keeps its frames; one that was not edited
    // loses those on this page wherever it stands.
    if (story->edited && std::ranges::none_of(story->galleys, isThere)) continue;
    for (const DKTLGalley& galley : story->galleys)
      if (galley.page == page && galley.stored) frames.push_back(galley.stored);
  }
  dkPageForgetFrames(page, frames);
  return true;
}

// What the first key would have to wait for: patterns of words, names of months, and the fonts that are installed.
void readForTyping(const DKTLStory& story) {
  const DKTLWordParter patterns(story);
  dkTLIsMonth({}, 0);
  dkInstalledFontsByName({});
}

}  // namespace

int vnkPageBeginEdit(DKPage* page, std::vector<DKTLStory*>& stories) {
  stories.clear();
  VNKKnownStories& known = dkDocCache<VNKKnownStories>(page->doc);
  if (known.changing == 0) known.replaced.clear();
  const auto found = known.pages.find(page->ref);
  // The order counts: the later tests need the entry that was found, and followZones(), which
  // makes the page forget frames, is asked only while the entry is current.
  if (found == known.pages.end() || !isCurrent(page, found->second) || followZones(page, found->second)) {
    if (const int error = StoryFinder(page).Run()) return error;
    if (const auto& read = known.pages[page->ref].stories; !read.empty()) readForTyping(*read.front());
  }
  // Looked up again, because Run() may have created the entry or erased the one that `found`
  // pointed to.
  VNKKnownStories::OfPage& of = known.pages[page->ref];
  for (const auto& story : of.stories) stories.push_back(story.get());
  if (of.boxesSeen != page->changeCount) dkPageFindBoxesOver(page, stories);
  of.boxesSeen = page->changeCount;
  return 0;
}

void vnkDocRereadTexts(DKDoc* doc) {
  // Nothing is read here; that is left to the next vnkPageBeginEdit() of each page.
  vnkDocForgetReadings(doc);
  for (const auto& [ref, of] : dkDocCache<VNKKnownStories>(doc).pages)
    for (const auto& story : of.stories) ++story->pages.front().changeCount;
}

int vnkStoryAddPages(DKTLStory& story) {
  DKPage* last = story.galleys.back().page;
  DKPage* page = dkDocGetPage(last->doc, dkDocFindPage(last->doc, last->ref) + 1);
  // Cleared before anything can return, so it also holds behind the last page and after an error.
  story.openBehind = false;
  if (!page) return 0;
  DKTLStory next;
  if (const int error = StoryFinder(page).Continue(next)) return error;
  // A page that is translated by itself can be read from the other side than the next one.
  if (!next.galleys.empty() &&
      dkTLGalleyIsFromRight(next.galleys.front()) != dkTLGalleyIsFromRight(story.galleys.back()))
    return 0;
  // Taken before the other story is appended: from this place on the lines have to be set again.
  const std::uint32_t behind = dkTLStoryEnd(story);
  if (const int error = dkTLAppendStory(story, next, story.paraOpen)) return error;
  return dkTLReflow(story, behind);
}

std::shared_ptr<const VNKPage> vnkPageGetAnalysis(DKPage* page) {
  return StoryFinder(page).Analyse();
}

int vnkPageStoreBox(DKPage* page, const DKTextFrame* frame) {
  const auto reading = std::make_shared<const VNKPage>(vnkPageReadBox(page, frame));
  // Store() takes galley 0 and no other, so there has to be exactly one.
  if (reading->galleys.size() != 1) return vnkErrorSet(VNK_DOES_NOT_EXIST, "There is no text here");
  return StoryFinder(page).Store(reading);
}

// Find() goes back at most kPagesFollowed pages from the one a story is made for. Those and the
// page itself have to fit into what a walk keeps.
static_assert(kPagesOfStory > kPagesFollowed);
