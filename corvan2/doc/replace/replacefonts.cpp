/*
 * Exchanges a font, a size or both throughout a document. On each page, the texts that can keep
 * their places are changed first, then the page's stories are changed as a whole. Further walks
 * take up pages that still show the old look. One Exchange object serves all walks: it decides
 * which letters are old, sets the new format on runs of them and counts what was done, kept or
 * lacking.
 */
#include "corvan2/doc/replace/replacefonts.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/manytexts.h"
#include "corvan2/flow/stories.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/columns/vnkblock.h"
#include "corvan2/page/lines/formulas.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/sheet/lookaround.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/layout/dkdecor.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextformat.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

namespace {

constexpr double kSameSize = 0.051;  // points: what is shown has one decimal

class Exchange {
 public:
  // The request and the counts are held by reference and must outlive the object. An empty key
  // means that no font was named, so each font but the new one counts as old.
  Exchange(const VNKFontExchange& what, VNKProgress* progress, VNKExchanged& done)
      : what_(what),
        progress_(progress),
        done_(done),
        key_(what.font.empty()  ? std::string()
             : what.wholeFamily ? dkFontFamilyKey(what.font)
                                : dkFontNameKey(what.font)) {
    if (what.newFont) format_.font = what.newFont;
    if (what.newSize > 0) format_.size = what.newSize;
    format_.labels = true;
  }

  /// All texts of a page that keep their places then.
  int ChangeInPlace(DKPage* page) {
    std::vector<DKTLStory*> stories, changed;
    if (const int error = vnkPageBeginEdit(page, stories)) return error;
    std::unordered_map<const DKTLStory*, int> letters;
    const auto edit = [&](DKTLStory& story) {
      // A story that is passed over here counts as unchanged, and the cancelling is reported at
      // the end.
      if (stops()) return false;
      const std::vector<VNKLookRun> runs = findRuns(story);
      const int before = done_.letters;
      const bool isChanged = !runs.empty() && setFormat(story, runs) == 0;
      // Whether the change stays is known only afterwards, so its letters are set aside. If the
      // count goes from 100 to 130, the story gets 30 and the count returns to 100; stories in
      // `changed` have theirs added below.
      letters[&story] = std::exchange(done_.letters, before) - before;
      return isChanged;
    };
    const int error = vnkPageChangeInPlace(page, stories, edit, changed);
    for (const DKTLStory* story : changed) done_.letters += letters[story];
    return stops() ? VNK_CANCEL : error;
  }

  int Change(DKTLStory& story) {
    if (stops()) return VNK_CANCEL;
    const std::vector<VNKLookRun> runs = findRuns(story);
    if (runs.empty()) return 0;
    const auto edit = [&](DKTLStory& text) { return setFormat(text, runs); };
    if (what_.newFont) {
      // A new font is set even if the story then no longer fits. It is counted only if it had room
      // before, so that an old overflow is not put down to the exchange.
      const bool hadRoom = hasRoom(story);
      const int error = vnkChangeStory(story, edit);
      if (!error && hadRoom && !hasRoom(story)) ++done_.withoutRoom;
      return error;
    }
    const int lettersBefore = done_.letters, error = vnkChangeStoryInRoom(story, edit);
    // With a size alone, a story that finds no room is no failure of the whole: the error is
    // cleared, the letters are taken back from the count, and the walk goes on.
    if (error != VNK_NOT_IN_SCOPE) return error;
    vnkErrorClear();
    done_.letters = lettersBefore;
    ++done_.kept;
    return 0;
  }

  /// For another walk: lines that have changed are shown by new objects.
  void ForgetDrawn() { drawn_.clear(); }

  /// Whether a page shows letters in the old font and size.
  bool IsOn(DKPage* page) const {
    const DKGroup* root = dkPageGetContent(page)->root;
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      if (each->kind == DKVisualKind::Text && !each->excluded && isOld(static_cast<const DKText*>(each))) return true;
    }
    return false;
  }

 private:
  // A page of figures takes long when each of them has to find its room.
  bool stops() { return progress_ && progress_->PollStep(); }

  std::vector<VNKLookRun> findRuns(DKTLStory& story) {
    dkTLFindRules(story);  // what has lines gets styles of its own by that, at the latest when its format is asked for
    if (keepsDrawn()) findDrawn(story);
    // Sized after the rules are found, since that may add styles. The answer is kept by style, as
    // letters of one style need be judged just once.
    std::vector<std::optional<bool>> known(story.styles.size());
    const auto isWanted = [&](std::uint32_t i) {
      // This is asked for each letter ahead of the kept answer, for letters of one style may stand
      // both in a formula and in plain text.
      if (isDrawn(story, i)) return false;
      std::optional<bool>& answer = known[story.chars[i].style];
      if (!answer) answer = hasOld(story, i);
      return *answer;
    };
    return vnkStoryFindRuns(story, isWanted);
  }
  int setFormat(DKTLStory& text, const std::vector<VNKLookRun>& runs) {
    const std::ptrdiff_t partedBefore = countParted(text);
    // From the last run to the first, so that the numbers of the runs still to come hold, whatever
    // happens behind them.
    for (auto run = runs.rbegin(); run != runs.rend(); ++run) {
      const istr lacking = what_.newFont ? findMissing(text, run->first, run->end) : istr();
      DKTLSelection range{&text, run->first, run->end};
      if (const int failed = dkTLSelectSetFormat(range, format_)) {
        if (failed != VNK_NOT_AVAILABLE) return failed;
        vnkErrorClear();  // the new font has none of these letters
        continue;
      }
      // Letters that the new font lacks are not counted: a run from 10 to 30 with 3 of them adds
      // 17.
      done_.letters += static_cast<int>(run->end - run->first - lacking.size());
    }
    // Compared with the count from before, so lines that were parted already don't refuse the new
    // size. Change takes this code as a story to be kept.
    if (!what_.newFont && countParted(text) > partedBefore)
      return vnkErrorSet(VNK_NOT_IN_SCOPE, "The page has no room for this text");
    return 0;
  }
  bool isOldFont(const DKFont* font) const {
    // Text in the new font is never old, even if its name gives the same key. Otherwise later
    // walks would find it again.
    if (!font || font == what_.newFont) return false;
    const std::string& name = font->wish().name;
    return key_.empty() || (what_.wholeFamily ? dkFontFamilyKey(name) : dkFontNameKey(name)) == key_;
  }
  // Without any size, all sizes are old. With an old size, those that look like it are; with only
  // a new one, all that differ from it. For a new size of 12, 12.04 counts as done and 11.9 as
  // old.
  bool isOldSize(double size) const {
    if (what_.size <= 0 && what_.newSize <= 0) return true;
    const auto is = [size](double other) { return std::fabs(size - other) < kSameSize; };
    return what_.size > 0 ? is(what_.size) : !is(what_.newSize);
  }
  bool isOld(const DKText* text) const { return isOldFont(text->font) && isOldSize(dkTextGetSize(text)); }
  bool hasOld(const DKTLStory& story, std::uint32_t at) const {
    return isOldFont(story.styles[story.chars[at].style].font) && isOldSize(dkTLCharGetSize(story, at));
  }

  // Letters in pictures and formulas stand to what is drawn there as they were set. So they keep their size while all
  // text gets another one.
  bool keepsDrawn() const { return what_.newSize > 0 && key_.empty(); }
  void findDrawn(const DKTLStory& story) {
    for (const DKTLPageSeen& seen : story.pages) {
      Drawn& drawn = drawn_[seen.page->ref];
      // The noted texts are bare pointers, good only while the page's objects live. An entry just
      // made has expired as well, so one test covers both the first reading and a page whose
      // objects were replaced.
      if (!drawn.life.expired()) continue;
      drawn = {seen.life, {}};
      VNKPage page = *vnkPageRead(seen.page);
      vnkPageFindBlocks(page, vnkPageLookAround(page, kPagesAround));
      // Formulas must be parted before the blocks are gone through, since their kind is what is
      // asked for there.
      vnkPagePartFormulas(page);
      for (const VNKBlock& block : page.blocks) {
        if (block.kind != VNKBlockKind::Formula && block.kind != VNKBlockKind::Picture) continue;
        for (const std::uint32_t line : block.lines)
          for (const std::uint32_t word : page.lines[line].words) drawn.texts.insert(page.words[word].text);
      }
    }
  }
  // A letter is traced to the text object that it came from. Unless drawn letters are to be kept,
  // the map stays empty and the answer is no.
  bool isDrawn(const DKTLStory& story, std::uint32_t at) const {
    const std::uint32_t home = story.chars[at].home;
    const auto found = drawn_.find(story.homePages[home]->ref);
    return found != drawn_.end() && found->second.texts.contains(story.homes[home]);
  }

  // The letters of a run that the font lacks, each as often as it stands there.
  istr findMissing(const DKTLStory& story, std::uint32_t first, std::uint32_t end) {
    istr lacking;
    for (std::uint32_t i = first; i < end; ++i) {
      if (story.chars[i].code == kNoCode || story.chars[i].flags & (DKTL_TAB | DKTL_BLANK)) continue;
      const istr letter = dkTLCharGetStr(story, i);
      if (letter.empty()) continue;
      const auto [known, fresh] = lacks_.try_emplace(letter, false);
      // The font is asked once for each different letter; the answer serves all later runs and
      // stories.
      if (fresh) known->second = !dkFontFindMissing(what_.newFont, letter).empty();
      if (!known->second) continue;
      // One unit for each letter, even if it has several, because the caller uses only the length.
      lacking += letter[0];
      if (done_.missing.find(letter) == istr::npos) done_.missing += letter;
    }
    return lacking;
  }

  // Lines in cells that end within a word or a figure, or go on over the edge, for the cell is too narrow for it.
  static std::ptrdiff_t countParted(const DKTLStory& story) {
    constexpr double kBeyond = 0.5;  // points
    constexpr int kEnds = DKTL_MAY_END | DKTL_SOFT_HYPHEN | DKTL_ENDED_LINE | DKTL_BLANK | DKTL_GAP | DKTL_TAB |
                          DKTL_LINE_BREAK | DKTL_PARA_END;
    return std::ranges::count_if(story.lines, [&story](const DKTLLine& line) {
      const DKTLGalley& galley = story.galleys[line.galley];
      // Outside cells nothing is counted. In a cell 100 points wide, a line of 100.4 still passes
      // and one of 100.6 counts as going over the edge.
      return galley.cell && line.end > line.first &&
             (!(story.chars[line.end - 1].flags & kEnds) || line.width > galley.box.width() + kBeyond);
    });
  }
  static bool hasRoom(const DKTLStory& story) {
    return std::ranges::none_of(story.lines, [](const DKTLLine& line) { return line.flags & DKTL_LINE_OVERSET; });
  }

  const VNKFontExchange& what_;
  VNKProgress* progress_;
  VNKExchanged& done_;
  const std::string key_;
  DKTLFormat format_;
  std::map<istr, bool> lacks_;
  struct Drawn {
    std::weak_ptr<const void> life;  ///< of the page's objects
    std::unordered_set<const DKText*> texts;
  };
  std::map<DKRef, Drawn> drawn_;  ///< pictures and formulas, by page
};

}  // namespace

bool vnkDocHasExchanged(DKDoc* doc, const VNKFontExchange& what) {
  VNKExchanged done;
  const Exchange exchange(what, nullptr, done);
  bool has = false;
  // The cancel code ends the walk at the first page that shows the old look. It is no error here,
  // so the result of the walk is not looked at.
  const auto look = [&](DKPage* page, int) { return (has = exchange.IsOn(page)) ? VNK_CANCEL : 0; };
  dkDocForEachPage(doc, dkDocGetAllPages(doc), nullptr, look);
  return has;
}

int vnkDocExchangeFont(DKDoc* doc, const VNKFontExchange& what, VNKProgress* progress, VNKExchanged& done) {
  Exchange exchange(what, progress, done);
  const auto changePage = [&](DKPage* page, int) {
    if (!dkPageIsEditable(page)) return 0;
    // This goes before the stories, so that what is changed here is no longer old when the page's
    // stories are searched.
    if (const int error = exchange.ChangeInPlace(page)) return error;
    return vnkPageChangeStories(page, [&](DKTLStory& story) { return exchange.Change(story); });
  };
  const VNKTextsFlow flow(doc);
  if (const int error = dkDocForEachPage(doc, dkDocGetAllPages(doc), progress, changePage, 1, kPagesOfStory))
    return error;
  // What moved may have been read as other stories then, which the walk had passed. Pages that are added push the last
  // ones behind its end.
  constexpr int kMostWalks = 4;
  // Starting from -1, at least one more walk is made. If it takes the document from 10 pages to
  // 11, another follows; if the count then stays at 11, the loop ends.
  for (int walk = 0, pages = -1; walk < kMostWalks && pages != dkDocGetPageCount(doc); ++walk) {
    pages = dkDocGetPageCount(doc);
    std::vector<int> left;
    // The pages are gathered by a walk that changes nothing, and only these are then edited.
    const auto look = [&](DKPage* page, int index) {
      if (exchange.IsOn(page)) left.push_back(index);
      return 0;
    };
    if (const int error = dkDocForEachPage(doc, dkDocGetAllPages(doc), nullptr, look)) return error;
    // Stories that were kept still show the old size, so their pages are walked again; without the
    // reset they would be counted twice.
    done.kept = 0;  // they may have room now
    exchange.ForgetDrawn();
    if (const int error = dkDocForEachPage(doc, left, nullptr, changePage, 1, kPagesOfStory)) return error;
  }
  return 0;
}

// Joins wanted letters into runs with an exclusive end. Signs without a code are never asked
// about. They join a run only between two wanted letters, not at its beginning or end.
std::vector<VNKLookRun> vnkStoryFindRuns(const DKTLStory& story,
                                         const std::function<bool(std::uint32_t at)>& isWanted) {
  std::vector<VNKLookRun> runs;
  const auto isSign = [&story](std::uint32_t at) { return story.chars[at].code == kNoCode; };
  for (std::uint32_t i = 0, end = dkTLStoryEnd(story); i < end; ++i) {
    if (isSign(i) || !isWanted(i)) continue;
    // Goes back over the signs before this letter. With a run {3, 5}, signs at 5 and 6 and a
    // wanted letter at 7, it reaches 5 and the run becomes {3, 8}. Were 6 an unwanted letter, it
    // would stay at 7 and a new run {7, 8} would begin.
    std::uint32_t from = i;
    while (!runs.empty() && from > runs.back().end && isSign(from - 1)) --from;
    if (!runs.empty() && from == runs.back().end)
      runs.back().end = i + 1;
    else
      runs.push_back({i, i + 1});
  }
  return runs;
}
