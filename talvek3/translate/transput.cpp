// Two rounds: the first one finds the paragraphs that differ, and what their fonts will have to show; the second one
// puts the new text there, page by page, in the looks that the old one has.
//
// Pages change under way and their stories are made anew, so what is to come is known by the text that it replaces.
#include <algorithm>
#include <charconv>
#include <cmath>
#include <deque>
#include <map>
#include <ranges>
#include <span>
#include <unordered_map>
#include <unordered_set>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/frames/showstory.h"
#include "corvan2/flow/stories.h"
#include "corvan2/flow/textboxes.h"
#include "corvan2/page/basics/annots.h"
#include "corvan2/page/sheet/lookaround.h"
#include "dkd/document/dkchanges.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/font/dkinstalledfonts.h"
#include "dkd/font/dkreplacedict.h"
#include "dkd/layout/dkbidi.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/visual/dkcolourarray.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvispaint.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"
#include "talvek3/translate/notofonts.h"
#include "talvek3/translate/transfields.h"
#include "talvek3/translate/transmarks.h"
#include "talvek3/translate/transread.h"

namespace {

bool isWhite(ichar c) {
  return vnkIsSpace(char32_t{c});
}

// White space is one blank, unless the original has more.
istr withBlanks(istrview text) {
  istr out;
  for (const ichar c : text) {
    // Tabs, line breaks within a paragraph and no-break spaces keep their meaning and aren't
    // merged. "a", blank, line feed, blank, "b" becomes "a b".
    const bool blank = c != u'\t' && c != 0x2028 && isWhite(c) && c != 0xA0;
    if (!blank)
      out += c;
    else if (!out.empty() && out.back() != u' ')
      out += u' ';
    else if (out.empty())
      out += u' ';
  }
  return out;
}

// The text as units that each know their run.
struct Unit {
  // One unit of UTF-16 with its look and the index of its run. The run isn't compared: the same
  // letters in the same looks are the same text, even if a translator has divided them otherwise.
  ichar c;
  int look;
  std::size_t run;
  bool operator==(const Unit& other) const { return c == other.c && look == other.look; }
};

istr textOf(const std::vector<Unit>& units) {
  istr text;
  for (const Unit& unit : units) text += unit.c;
  return text;
}

std::vector<Unit> unitsOf(const TransRead& read) {
  // Has to give one unit for each unit of the stretches, without dropping any: putPara uses the
  // index of a unit to find its character in the list of places.
  std::vector<Unit> units;
  for (std::size_t i = 0; i < read.stretches.size(); ++i)
    for (const ichar c : read.stretches[i].text) units.push_back({c == 0xA0 ? u' ' : c, read.stretches[i].look, i});
  return units;
}

// What comes in the place of a paragraph. Blanks at its ends stay as they are.
std::vector<Unit> unitsOf(const TransPara& para, const std::vector<Unit>& old) {
  // Joins the runs, then swaps the blanks at both ends for those of the old text: with "  Hi "
  // before, "Hola" becomes "  Hola ".
  std::vector<Unit> units;
  for (std::size_t i = 0; i < para.runs.size(); ++i) {
    for (const ichar c : withBlanks(para.runs[i].text)) {
      // A blank at the end of one run and another at the beginning of the next would otherwise
      // make two.
      if (c == u' ' && !units.empty() && units.back().c == u' ') continue;
      units.push_back({c, para.runs[i].look, i});
    }
  }
  const auto isBlank = [](const Unit& unit) { return unit.c == u' '; };
  const auto first = std::find_if_not(units.begin(), units.end(), isBlank);
  units.erase(units.begin(), first);
  while (!units.empty() && isBlank(units.back())) units.pop_back();
  // A translation without any text stays empty here, and both differs and putPara then leave the
  // paragraph alone.
  if (units.empty()) return units;
  const auto begin = std::find_if_not(old.begin(), old.end(), isBlank);
  units.insert(units.begin(), old.begin(), begin);
  // The search from the back stops at `begin`. In an old text of nothing but blanks they would be
  // inserted twice otherwise.
  const auto end = std::find_if_not(old.rbegin(), std::make_reverse_iterator(begin), isBlank).base();
  units.insert(units.end(), end, old.end());
  return units;
}

// Where the original has more blanks than one, a text that only lost these is the same. Another copy may have a tab
// read as a blank.
bool isSame(const std::vector<Unit>& a, const std::vector<Unit>& b) {
  const auto withoutTab = [](Unit unit) {
    if (unit.c == u'\t') unit.c = u' ';
    return unit;
  };
  std::size_t i = 0, j = 0;
  // Goes past blanks that follow a blank. In "a  b" against "a b" the first blanks match, the
  // second one is skipped, and "b" meets "b".
  const auto pass = [](const std::vector<Unit>& units, std::size_t at) {
    while (at > 0 && at < units.size() && units[at].c == u' ' && units[at - 1].c == u' ') ++at;
    return at;
  };
  for (;; ++i, ++j) {
    i = pass(a, i);
    j = pass(b, j);
    // Equal only if both end together; blanks left over at an end were passed before this.
    if (i == a.size() || j == b.size()) return i == a.size() && j == b.size();
    if (!(withoutTab(a[i]) == withoutTab(b[j]))) return false;
  }
}

// Does one import: Look has to come first, as it fills `plans_` and `letters_`, and Put uses them
// up. In Put the plans move to `waiting_`, by the text they replace, and from there to `taken_`
// once that text is met on a page. The stories handed to Look have to live until Put is done,
// since the plans point to their paragraphs.
class Import {
 public:
  Import(DKDoc* doc, const TransHow& how, VNKProgress& progress, TransDone& done)
      : doc_(doc), how_(how), progress_(progress), done_(done) {}

  /// Finds what differs, and what its fonts will have to show.
  int Look(const std::vector<TransStory>& stories, std::vector<DKFontNeed>& needs) {
    for (const TransStory& story : stories) {
      for (const TransPara& para : story.paras) {
        // Of several paragraphs with one number the first counts. An empty `only` means that all
        // are wanted.
        if (how_.only.empty() || how_.only.contains(para.id)) wanted_.try_emplace(para.id, &para);
        if (progress_.Poll()) return VNK_CANCEL;
      }
    }
    // A negative `last` stands for the last page, and one beyond the end is brought back to it.
    last_ = how_.last < 0 ? dkDocGetPageCount(doc_) - 1 : std::min(how_.last, dkDocGetPageCount(doc_) - 1);
    if (const int error = look(last_)) return error;
    // Numbers that weren't met on the pages read. The map has no order of its own, so they are
    // sorted for the report.
    for (const auto& [id, para] : wanted_)
      if (!known_.contains(id)) done_.unknown.push_back(id);
    std::sort(done_.unknown.begin(), done_.unknown.end());
    for (const auto& [font, letters] : letters_) needs.push_back({.font = dkFontGetName(font), .letters = letters});
    return 0;
  }
  // Plans also hold paragraphs that stay, which don't count.
  int Count() const {
    int count = 0;
    for (const auto& [page, plan] : plans_)
      count += static_cast<int>(std::ranges::count_if(plan, [](const Planned& each) { return each.now != nullptr; }));
    return count;
  }

  int Put() {
    if (plans_.empty()) return 0;
    const VNKTextsFlow flow(doc_);
    chooseFonts();
    // One direction is chosen for the whole import: that of the greater number of new letters.
    // `fromRight_` is set only if the frames run the other way. With 500 Arabic letters, 40 Latin
    // ones and 12 paragraphs in frames from the left, the frames count as -12 and the text turns.
    const bool fromRight = lettersFromRight_ > lettersFromLeft_;
    if (fromRight != (framesFromRight_ > 0)) done_.fromRight = fromRight_ = fromRight;
    for (auto& [page, plan] : plans_) {
      for (Planned& each : plan) {
        // Has to be counted before the plan is moved away on the next line. After this loop only
        // the keys of `plans_` are of use.
        left_[page] += each.now != nullptr;
        // Paragraphs that stay wait here too. Otherwise one of them could be given the translation
        // of another paragraph with the same text.
        waiting_[transKeyOf(each.text)].push_back(std::move(each));
      }
    }
    // From the end on: what has no room goes to pages that have their new text already, and all others are as they
    // were.
    for (const int page : std::views::keys(plans_) | std::views::reverse) {
      // Stories are changed as a whole, so a page's paragraphs may have been replaced already with
      // those of a later page.
      if (left_[page] == 0) continue;
      pages_.Leave(page + 2 * kPagesOfStory);  // those behind it
      progress_.Status(0, "Importing page %d of %d", page + 1, last_ + 1);
      if (progress_.Add(progress_.total() / static_cast<double>(plans_.size()))) return VNK_CANCEL;
      if (const int error = putPage(dkDocGetPage(doc_, page))) return error;
    }
    // Text that had no room has taken some along to pages that were done already, or to new ones.
    for (int i = plans_.begin()->first; countLeft() > 0 && i < dkDocGetPageCount(doc_); ++i)
      if (const int error = putPage(dkDocGetPage(doc_, i))) return error;
    // Includes paragraphs on pages that can't be edited, as nobody has taken them.
    done_.broken += countLeft();  // read otherwise once their pages had changed
    noteTexts();
    return 0;
  }

 private:
  // A paragraph as the first round found it. Its page is the one it had then, and helps to choose
  // among equal texts.
  struct Planned {
    istr text;  ///< that is there
    int page;
    std::int32_t id;
    const TransPara* now;  ///< nullptr: it stays
  };
  // One paragraph to replace. `para` and the places in `read` hold only as long as the story's
  // text before them is unchanged, which is why they are worked through from the end.
  struct Wish {
    std::uint32_t para;
    const Planned* planned;
    TransRead read;
  };

  int countLeft() const {
    std::ptrdiff_t count = 0;
    for (const auto& [text, left] : waiting_)
      count += std::ranges::count_if(left, [](const Planned& each) { return each.now != nullptr; });
    return static_cast<int>(count);
  }

  // ---- What differs

  int look(int last) {
    TransNumbers numbers(doc_);
    // Unless `alone` is set, pages before `first` are read as well: their paragraphs go through
    // the numbering in order and add to `order_` and `looks_`. They get no plan, so they aren't
    // changed.
    for (int i = how_.alone ? how_.first : 0; i <= last; ++i) {
      if (i >= kMostKept) pages_.Leave(i);
      DKPage* page = dkDocGetPage(doc_, i);
      if (!page) return vnkErrorCode();
      std::vector<Planned> plan;
      const auto each = [&](DKTLStory& story, std::uint32_t para, TransRead& read, const TransReader& reader) {
        noteLooks(story, read, reader);
        const istr text = read.GetText();
        const std::int32_t id = numbers.Get(story.paras[para].props, text);
        order_.push_back({id, transNumberOf(text)});
        const auto found = wanted_.find(id);
        const TransPara* now = found == wanted_.end() ? nullptr : found->second;
        if (now) known_.insert(id);
        // The checks go from broken to same, and what fails either one stays as it is. Letters and
        // direction are noted only for paragraphs that will really be replaced, so the others have
        // no say in fonts or in the turn.
        if (now && isTooLong(text, *now)) {
          ++done_.broken;
          now = nullptr;
        }
        if (now && !differs(read, *now)) {
          ++done_.same;
          now = nullptr;
        }
        if (now) noteLetters(story, read, *now);
        if (now) noteDirection(story, *now);
        // Added with a null `now` too, so that the second round can tell this text from an equal
        // one that changes.
        plan.push_back({text, i, id, now});
      };
      if (const int error = transForEachPara(page, {}, each)) return error;
      if (i >= how_.first && std::any_of(plan.begin(), plan.end(), [](const Planned& each) { return each.now; }))
        plans_.emplace(i, std::move(plan));
      if (progress_.CheckCancel()) return VNK_CANCEL;
    }
    return 0;
  }

  // Where a program has lost the marks between paragraphs, all text behind them lies in one.
  static bool isTooLong(istrview text, const TransPara& now) {
    constexpr std::size_t kSure = 20'000, kMostTimes = 20;  // letters; times the old text
    std::size_t length = 0;
    for (const TransRun& run : now.runs) length += run.text.size();
    // A text of 100 units may grow to 20,000, and one of 3,000 to 60,000.
    return length > std::max(kSure, kMostTimes * text.size());
  }

  static bool differs(const TransRead& read, const TransPara& now) {
    // The same letters still count as different if the translator asks for an alignment or a look.
    const std::vector<Unit> old = unitsOf(read), wanted = unitsOf(now, old);
    const auto hasWish = [](const TransRun& run) { return run.wish != nullptr; };
    return !wanted.empty() && (!isSame(old, wanted) || now.align || std::ranges::any_of(now.runs, hasWish));
  }

  // ---- Fonts

  static const TransStretch& modelOf(const TransRead& read, int look) {
    // Finds the stretch whose characters serve as a pattern for new text: the first one with
    // letters in the wanted look, else the last one in look 0, else the first with letters. If
    // none has letters, one with places has to do, and the paragraph must have at least one such
    // stretch.
    const TransStretch* plain = nullptr;
    for (const TransStretch& each : read.stretches) {
      if (!each.hasLetters || each.places.empty()) continue;  // some letters read as nothing
      if (each.look == look) return each;
      if (!plain || each.look == 0) plain = &each;
    }
    if (plain) return *plain;
    return *std::ranges::find_if(read.stretches, [](const TransStretch& each) { return !each.places.empty(); });
  }

  // White space alone between marked words has a width of its own, as in a list of page numbers.
  static const TransStretch& modelOf(const TransRead& read, std::span<const Unit> now, std::size_t at, istrview text) {
    const std::vector<TransStretch>& all = read.stretches;
    const std::size_t end = at + text.size();
    // The white space has to have neighbours on both sides, and a stretch with the same text has
    // to lie between the same two looks. For a title in look 1, a tab and a number in look 2, the
    // old tab between such looks is the pattern.
    for (std::size_t i = 1; at > 0 && end < now.size() && i + 1 < all.size(); ++i)
      if (!all[i].hasLetters && !all[i].places.empty() && all[i].text == text && all[i - 1].look == now[at - 1].look &&
          all[i + 1].look == now[end].look)
        return all[i];
    return modelOf(read, now[at].look);
  }

  void noteLooks(const DKTLStory& story, const TransRead& read, const TransReader& reader) {
    for (const TransStretch& each : read.stretches) {
      // Look 0 means the paragraph's base look, so it is kept under that number. The first stretch
      // found for a number stands for it in the whole document, and formatFor uses it for looks
      // that a paragraph lacks.
      const int number = each.look ? each.look : read.base;
      if (each.hasLetters && !looks_.contains(number))
        looks_.emplace(number, std::pair(story.styles[each.style].font, reader.See(each)));
    }
  }

  // Whether the new text is read otherwise than the old one.
  void noteDirection(const DKTLStory& story, const TransPara& now) {
    for (const TransRun& run : now.runs)
      for (const ichar c : run.text)
        if (vnkIsAlpha(char32_t{c})) ++(vnkIsRtl(char32_t{c}) ? lettersFromRight_ : lettersFromLeft_);
    // One vote for each paragraph that changes, by the first frame of its story; a sum above 0
    // means from the right.
    framesFromRight_ += dkTLGalleyIsFromRight(story.galleys.front()) ? 1 : -1;
  }

  void noteLetters(const DKTLStory& story, const TransRead& read, const TransPara& now) {
    for (const TransRun& run : now.runs) {
      if (run.seen.isRaw) continue;  // nobody else has these signs
      // Letters are noted for the font of the very stretch that putPara would take as a pattern,
      // before any font is replaced.
      istr& letters = letters_[story.styles[modelOf(read, run.look).style].font];
      for (std::size_t at = 0; at < run.text.size();) {
        const std::size_t from = at;
        // Steps by whole characters, so the two halves of a surrogate pair stay together. Each
        // sign is noted once.
        const char32_t c = istrNext(run.text, at);
        if (!vnkIsSpace(c) && letters.find(run.text.substr(from, at - from)) == istr::npos)
          letters.append(run.text, from, at - from);
      }
    }
  }

  // Made for its letters, it sets them better than those that have them besides others.
  DKFont* fontOfLanguage(const DKFont* font, istrview letters) const {
    // Gives nullptr if no installed font is found for the language, or if the one found lacks any
    // of these letters. The caller then goes on to its general substitutes.
    const DKInstalledFont* found = dkFontClassifyChoose(dkGetInstalledFontList(), dkFontGetName(font), how_.language);
    if (!found || !dkInstalledFontHasText(*found, letters)) return nullptr;
    return dkFontListLoadByPath(doc_, found->path, found->index);
  }

  // A font that lacks a letter gives way in all of the new text: no word has letters of two fonts. Single signs may
  // come from elsewhere, and letters of other scripts are words of their own.
  void chooseFonts() {
    for (const auto& [font, letters] : letters_) {
      const std::string chosen = dkReplaceDictLookup(doc_, dkFontGetName(font));
      istr missing, usual;
      const istr all = dkFontFindMissing(font, letters);
      // Noted before any decision, even for fonts that are to be left alone: withoutUnknown tries
      // just the signs in here.
      missing_ += all;
      if (chosen == kDKReplaceIgnore) continue;
      const bool replacesAll = !chosen.empty() && dkReplaceDictSubstituteAllChars(doc_);
      for (std::size_t at = 0; at < all.size();)
        if (const char32_t c = istrNext(all, at); vnkIsAlpha(c) || vnkIsMark(c)) istrAppend(missing, c);
      if (missing.empty() && !replacesAll) continue;
      for (std::size_t at = 0; at < letters.size();)
        if (const char32_t c = istrNext(letters, at); c < 0x250 && vnkIsAlnum(c)) istrAppend(usual, c);
      const VNKErrorGuard guard;
      // The order of preference is the font from the user's list, one made for the language, then
      // a general substitute. If nothing else turns up, the font gets no entry and stays.
      DKFont* other = chosen.empty() ? nullptr : dkReplaceDictGetFont(doc_, font);
      if (!other && missing.empty()) continue;
      if (!other && dkLanguageHasFonts(how_.language)) other = fontOfLanguage(font, missing);
      if (!other) other = dkFontFindSubstituteForText(doc_, font, usual + missing);
      if (!other) other = dkFontFindSubstituteForText(doc_, font, missing);
      if (!other || other == font) continue;
      fonts_[font] = other;
      const auto nameOf = [](const DKFont* each) {
        return each->baseFont() ? dkFontGetFamilyAndStyle(each->baseFont()->view()).family : std::string("?");
      };
      const std::string change = nameOf(font) + ": " + nameOf(other);
      if (nameOf(font) == nameOf(other)) continue;  // only some of its letters were in the file
      if (std::ranges::find(done_.fonts, change) == done_.fonts.end()) done_.fonts.push_back(change);
    }
  }

  // ---- Putting it there

  // The paragraph that went on on the next page until its frame left that text. All of its translation comes here.
  std::unordered_map<istr, std::vector<Planned>>::iterator findCut(istrview key, int page) {
    constexpr std::size_t kLeast = 20;  // letters of a line
    // Only pages whose frames were unlinked come into question. The least length keeps a short
    // line, such as a heading, from matching the beginning of some longer paragraph by chance.
    if (!parted_.contains(page) || key.size() < kLeast) return waiting_.end();
    return std::ranges::find_if(waiting_, [&](const auto& each) {
      return each.first.starts_with(key) && std::ranges::any_of(each.second, [page](const Planned& planned) {
               return planned.page == page && planned.now;
             });
    });
  }

  // What is to come in the place of a text: of several that are alike, that of the same page or the nearest one.
  const Planned* take(istrview text, int page) {
    const istr key = transKeyOf(text);
    auto found = waiting_.find(key);
    if (found == waiting_.end() || found->second.empty()) found = findCut(key, page);
    if (found == waiting_.end()) return nullptr;
    // Of equally near ones the first in the list is taken, so that equal texts on one page are
    // handed out in the order in which they were read.
    const auto nearest =
        std::ranges::min_element(found->second, {}, [page](const Planned& each) { return std::abs(each.page - page); });
    const TransPara* now = nearest->now;
    if (now) --left_[nearest->page];
    // Leaves the waiting list even if the paragraph stays, as its text has been met now. The
    // result points into `taken_`, where it keeps its address while more are added.
    taken_.push_back(std::move(*nearest));
    found->second.erase(nearest);
    return now ? &taken_.back() : nullptr;
  }

  // Where only some pages of a long text change their direction, their frames have to leave it first.
  int partStories(DKPage* page) {
    const int index = dkDocFindPage(doc_, page->ref);
    if (!plans_.contains(index)) return 0;
    // True for frames on pages without a plan, which are to keep their direction.
    const auto stays = [this](const DKTLGalley& galley) {
      return !plans_.contains(dkDocFindPage(doc_, galley.page->ref));
    };
    const auto find = [page](DKTLStory* story) { return std::ranges::find(story->galleys, page, &DKTLGalley::page); };
    // A story is parted only if it has several frames, runs against the new direction, has a frame
    // on a page that stays, and has one on this page.
    const auto parts = [&](DKTLStory* story) {
      return story->galleys.size() > 1 && dkTLGalleyIsFromRight(story->galleys.front()) != *fromRight_ &&
             std::ranges::any_of(story->galleys, stays) && find(story) != story->galleys.end();
    };
    constexpr int kMostFrames = 100;
    // One frame leaves at a time. After that the stories are fetched and searched anew, since
    // neither the pointers nor the numbers of frames hold any longer.
    for (int i = 0; i < kMostFrames; ++i) {  // stories are other ones each time
      std::vector<DKTLStory*> stories;
      if (const int error = vnkPageBeginEdit(page, stories)) return error;
      const auto story = std::ranges::find_if(stories, parts);
      if (story == stories.end()) return 0;
      const auto number = static_cast<std::uint32_t>(find(*story) - (*story)->galleys.begin());
      const auto unlink = [number](DKTLStory& linked) { return vnkUnlinkGalley(linked, number); };
      if (const int error = vnkChangeStory(**story, unlink)) return error;
      // Lets findCut look for paragraphs whose text now breaks off at the end of this page.
      parted_.insert(index);
    }
    return 0;
  }

  // Stories are changed as a whole: their paragraphs may come to other pages by that.
  int putPage(DKPage* page) {
    if (!page) return vnkErrorCode();
    // Not an error: the page keeps its text, and what still waits for it ends up among the broken
    // ones.
    if (!dkPageIsEditable(page)) return 0;
    if (fromRight_)
      if (const int error = partStories(page)) return error;
    // Bounds the rereading of a page whose stories keep changing. What is left by then is back in
    // `waiting_`, and the last pass of Put tries it again.
    constexpr int kMostRounds = 8;
    for (int round = 0; round < kMostRounds; ++round) {
      bool again = false;
      if (const int error = putStories(page, again)) return error;
      if (!again) break;
    }
    return 0;
  }

  // A change can make other stories of the page anew. They are read `again` then.
  int putStories(DKPage* page, bool& again) {
    // What is to change in one story. `length` is its number of characters when it was read, to
    // notice later whether it is still the same.
    struct Change {
      DKTLStory* story;
      std::size_t length;
      std::vector<Wish> wishes;
    };
    std::vector<Change> changes;
    const auto each = [&](DKTLStory& story, std::uint32_t para, TransRead& read, const TransReader&) {
      const DKTLLine& line = story.lines[dkTLLineOf(story, {dkTLParaStart(story, para)})];
      // The page is that of the paragraph's first line. A story may run over several pages, so
      // this needn't be the page at hand.
      const Planned* planned = take(read.GetText(), dkDocFindPage(doc_, story.galleys[line.galley].page->ref));
      if (!planned) return;
      // Paragraphs of a story come one after the other, so comparing with the last entry is enough
      // to group them.
      if (changes.empty() || changes.back().story != &story) changes.push_back({&story, story.chars.size(), {}});
      changes.back().wishes.push_back({para, planned, std::move(read)});
    };
    // Paragraphs that have their new text by now are known by their number. They would be looked
    // up as old text otherwise.
    const auto isDone = [this](const DKTLPara& para) { return newTexts_.contains(para.props.translation); };
    if (const int error = transForEachPara(page, {}, each, isDone)) return error;
    // Headers and footers come last: nothing moves when they change, so the page needn't be read anew for the others.
    std::ranges::stable_partition(changes, [](const Change& each) { return each.story->galleys.front().running; });
    // Goes backwards, so the running stories that were moved to the front get their turn last.
    for (auto change = changes.rbegin(); change != changes.rend(); ++change) {
      std::vector<DKTLStory*> stories;
      if (const int error = vnkPageBeginEdit(page, stories)) return error;
      // The pointer may be stale after an earlier change, so it is looked for among the current
      // stories before its characters are touched. Another length means that the paragraph numbers
      // and places of the wishes no longer fit.
      if (std::ranges::find(stories, change->story) == stories.end() || change->story->chars.size() != change->length) {
        for (const Wish& wish : change->wishes) {
          // Undoes what take did: the paragraph counts as left on its page and waits under its
          // text again, to be found in the next round.
          ++left_[wish.planned->page];
          waiting_[transKeyOf(wish.planned->text)].push_back(*wish.planned);
        }
        again = true;
        continue;
      }
      if (const int error = putStory(*change->story, change->wishes)) return error;
      if (progress_.CheckCancel()) return VNK_CANCEL;
    }
    return 0;
  }

  // Frames reach to the margin as a rule. What stands there beside short lines, such as the number of a page, would lie
  // under them once they begin at that side.
  static void leaveOthers(DKTLStory& story) {
    constexpr double kGap = 6;  // points
    for (std::uint32_t i = 0; i < story.galleys.size(); ++i) {
      DKTLGalley& galley = story.galleys[i];
      std::vector<DKTLStory*> stories;
      DKMatrix upright;
      // Boxes of other stories are compared in the upright coordinates of this frame, which needs
      // the inverse of its turn. A frame without one keeps its width.
      if (!calcInverseMatrix(upright, galley.turn) || vnkPageBeginEdit(galley.page, stories)) continue;
      std::vector<Rect> others;
      for (const DKTLStory* each : stories)
        for (const DKTLLine& line : each->lines)
          if (each != &story && each->galleys[line.galley].page == galley.page && !(line.flags & DKTL_LINE_OVERSET))
            others.push_back(
                dkRectTransform(dkTLLineGetBox(line), dkMatrixConcat(each->galleys[line.galley].turn, upright)));
      double right = galley.box.right;
      // Draws the right edge in to 6 points before whatever stands beside a line, but not into the
      // line itself. With a number at 480, a line that ends at 300 gives 474, and one that ends at
      // 478 gives 478.
      for (const DKTLLine& line : dkTLGalleyGetLines(story, i)) {
        const Rect own = dkTLLineGetBox(line);
        for (const Rect& other : others)
          if (other.left > own.right && std::min(own.top, other.top) - std::max(own.bottom, other.bottom) > 1)
            right = std::min(right, std::max(other.left - kGap, own.right));
      }
      galley.box.right = right;
    }
  }

  // Before its letters change: the space of its frames is another one afterwards.
  int turnDirection(DKTLStory& story) const {
    if (!fromRight_ || dkTLGalleyIsFromRight(story.galleys.front()) == *fromRight_) return 0;
    story.flow = nullptr;
    story.freeFoot = false;
    // Measures the lines where they lie now, so it has to come before the turn moves them.
    leaveOthers(story);
    if (const int error = dkTLStoryTurnDirection(story)) return error;
    return vnkShowStory(story);
  }

  static bool isOverset(const DKTLStory& story) { return std::ranges::any_of(story.galleys, &DKTLGalley::overset); }

  int putStory(DKTLStory& story, const std::vector<Wish>& wishes) {
    if (const int error = turnDirection(story)) return error;
    // Both are noted before the text changes: text that had no room earlier isn't blamed on the
    // translation, and the distance to fields is restored only where there was one.
    const bool before = isOverset(story), isOffFields = transGetRoomBeforeFields(story) == 1;
    story.keepsPages = how_.fitting.has_value();
    const auto put = [&](DKTLStory&) {
      // From the last paragraph to the first: a new text moves only what is behind it, so the
      // numbers and places noted for the earlier ones stay right.
      for (auto wish = wishes.rbegin(); wish != wishes.rend(); ++wish) {
        if (progress_.CheckCancel()) return static_cast<int>(VNK_CANCEL);
        if (const int error = putPara(story, wish->para, *wish->planned, wish->read)) return error;
        ++done_.replaced;
      }
      return 0;
    };
    links_.clear();
    if (const int error = vnkChangeStory(story, put)) return error;
    // Links need the lines of the finished layout, so they wait until the change is complete.
    if (const int error = layLinks(story)) return error;
    const bool isLonger = !before && isOverset(story);
    if (isLonger && how_.fitting) {
      ++done_.fitted;
      // Fitting is tried only where the new text has made the story too long. The story counts as
      // overset below if that wasn't enough.
      const auto fit = [&](DKTLStory&) {
        const int error = dkTLStorySetAutofitSettings(story, *how_.fitting);
        return error ? error : dkTLAutofit(story);
      };
      if (const int error = vnkChangeStory(story, fit)) return error;
    }
    if (how_.fitting && isOffFields)
      if (const int error = transKeepOffFields(story)) return error;
    done_.overset += isLonger && isOverset(story);
    return 0;
  }

  std::uint16_t styleFor(DKTLStory& story, std::uint16_t like, bool isRaw) const {
    // Works on a copy of the style and adds it to the story, so other text in the old style isn't
    // affected. Raw text keeps its font even if that gives way elsewhere.
    DKTLStyle style = story.styles[like];
    const auto other = fonts_.find(style.font);
    if (other != fonts_.end() && !isRaw) dkTLStyleSetFont(style, other->second);
    if (how_.resetSpacing) style.charSpace = style.wordSpace = 0;
    if (how_.resetScale) style.scale = 1;
    return dkTLStyleAdd(story, style, like);
  }

  // One sign that no font has would stop the whole import.
  std::vector<Unit> withoutUnknown(DKTLStory& story, const TransRead& read, const std::vector<Unit>& units) {
    const istr text = textOf(units);
    std::vector<Unit> known;
    for (std::size_t at = 0; at < text.size();) {
      const std::size_t first = at;
      istrNext(text, at);
      const istr sign = text.substr(first, at - first);
      // Only signs that some font lacks are worth the trial; the rest pass without being made.
      if (missing_.find(sign) != istr::npos) {
        const TransStretch& model = modelOf(read, units[first].look);
        DKTLChar like = story.chars[model.places.front()];
        std::vector<DKTLChar> made;
        const VNKErrorGuard guard;
        // The characters are made just to see whether some font can show the sign, and are then
        // thrown away. Other errors aren't handled here: the sign is kept, and the real attempt in
        // putPara reports them.
        if (dkTLMakeChars(story, model.places.front(), like, sign, made) == VNK_NOT_AVAILABLE) {
          if (done_.leftOut.find(sign) == istr::npos) done_.leftOut += sign;
          // Takes one of the two blanks around the sign along: "a", blank, sign, blank, "b"
          // becomes "a b".
          if (at < text.size() && text[at] == u' ' && (known.empty() || known.back().c == u' ')) ++at;
          continue;
        }
      }
      known.insert(known.end(), units.begin() + static_cast<std::ptrdiff_t>(first),
                   units.begin() + static_cast<std::ptrdiff_t>(at));
    }
    return known;
  }

  int putPara(DKTLStory& story, std::uint32_t para, const Planned& planned, const TransRead& read) {
    // `old` and `places` run in step, one entry for each unit, while a ligature has the same place
    // several times. Everything below rests on that.
    const std::vector<Unit> old = unitsOf(read), now = withoutUnknown(story, read, unitsOf(*planned.now, old));
    if (now.empty()) return 0;
    std::vector<std::uint32_t> places;
    for (const TransStretch& each : read.stretches) places.insert(places.end(), each.places.begin(), each.places.end());

    // From the first to the last letter that differs, or that gets another font. Brackets look to the other side where
    // the text changes its direction.
    const auto stays = [&](const Unit& a, const Unit& b) {
      return a == b && !fonts_.contains(story.styles[modelOf(read, a.look).style].font) &&
             !(fromRight_ && dkTLMirror(char32_t{a.c}) != char32_t{a.c});
    };
    // Both ends that are alike keep their characters. From "The red car" to "The new car" `head`
    // is 4 and `tail` is 4, so "red" alone is replaced by "new". The tail may not reach into the
    // head: from "aa" to "aaa" the head is 2, the tail 0, and one letter is inserted behind.
    std::size_t head = 0, tail = 0;
    const std::size_t most = std::min(old.size(), now.size());
    while (head < most && stays(old[head], now[head])) ++head;
    while (head > 0 && head < old.size() && places[head] == places[head - 1]) --head;  // within a ligature
    while (tail < most - head && stays(old[old.size() - 1 - tail], now[now.size() - 1 - tail])) ++tail;
    while (tail > 0 && tail < old.size() && places[old.size() - tail] == places[old.size() - tail - 1]) --tail;

    const std::vector<TransRun>& runs = planned.now->runs;
    const auto isRaw = [&runs](const Unit& unit) { return unit.run < runs.size() && runs[unit.run].seen.isRaw; };
    std::vector<DKTLChar> made;
    // Makes the new characters piece by piece, each of one look and either raw or not, as these
    // decide on the pattern and the font.
    for (std::size_t at = head; at < now.size() - tail;) {
      std::size_t end = at;
      istr text;
      while (end < now.size() - tail && now[end].look == now[at].look && isRaw(now[end]) == isRaw(now[at]))
        text += now[end++].c;
      const TransStretch& model = modelOf(read, now, at, text);
      DKTLChar like = story.chars[model.places.front()];
      like.style = styleFor(story, model.style, isRaw(now[at]));
      like.home = model.home;
      // The adjustment belonged to the old letter and its neighbour and would shift all letters
      // made from this pattern.
      like.adjust = 0;
      if (const int error = dkTLMakeChars(story, places.front(), like, text, made)) return error;
      at = end;
    }
    // If the whole old text stays, new letters go behind its last one. `last` is never before
    // `first`, so the range may be empty, which makes it a plain insertion.
    const std::uint32_t first = head < places.size() ? places[head] : places.back() + 1;
    std::uint32_t last = tail < places.size() ? std::max(places[places.size() - tail - 1] + 1, first) : first;
    // What a letter that goes is shown by besides goes too.
    while (last > first && last + 1 < story.paras[para].end && story.chars[last].flags & DKTL_PART) ++last;
    // Has to be made while the old characters are still there, since it finds the marks by them.
    const TransMarks marks(story, places, textOf(old), textOf(now), first, last);
    // Only with one character for each unit can the white spaces be found by index in what was
    // made.
    if (made.size() == now.size() - tail - head) {
      keepApart(story, read, now, head, made);
      marks.KeepGaps(story, head, made);
    }
    DKTLSelection range{&story, first, last};
    if (const int error = dkTLInsertChars(range, made)) return error;
    if (!marks.IsEmpty()) marks.Put(story, placesOf(story, para));
    // Comes before the number is written to the paragraph: a different number there is what tells
    // a first translation from a repeated one.
    keepNotes(planned, story.paras[para].props.translation != planned.id, read.base, now);
    story.paras[para].props.translation = planned.id;
    story.paras[para].props.translatedLook = read.base;
    // The new characters are in place now, so links and highlights can be moved onto them. Formats
    // follow in setOwn.
    putOver(story, para, read, now);
    return setOwn(story, para, planned, read, now);
  }

  // White that parts the title of a paragraph from its text stays as wide.
  static void keepApart(const DKTLStory& story, const TransRead& read, const std::vector<Unit>& now, std::size_t head,
                        std::vector<DKTLChar>& made) {
    for (std::size_t k = 1; k < read.stretches.size(); ++k) {
      if (!transIsApart(story, read.stretches[k])) continue;
      const int title = read.stretches[k - 1].look;
      // Starts at 1 at the earliest, because the letter before is looked at. Only the first blank
      // behind the title within the new part is widened.
      for (std::size_t i = std::max<std::size_t>(head, 1); i < head + made.size(); ++i) {
        if (now[i - 1].look != title || now[i].look == title || now[i].c != u' ') continue;
        DKTLChar& c = made[i - head];
        const double unit = dkTLStyleUnit(story.styles[c.style]);
        const double width = dkTLCharWidth(story, story.chars[read.stretches[k].places.front()]);
        // The adjustment is subtracted in thousandths of the unit, so a negative one widens. An
        // advance of 3 that should be 12 at a unit of 10 gives -900.
        if (unit != 0) c.adjust = (static_cast<double>(c.advance) - width) / unit * 1000;
        break;
      }
    }
  }

  // ---- What the translator asked for

  static std::vector<std::uint32_t> placesOf(const DKTLStory& story, std::uint32_t para) {
    std::vector<std::uint32_t> places;
    // Leaves out the label of a list and the mark at the end of the paragraph. A ligature is
    // listed once for each letter it stands for, and soft hyphens not at all, so the list matches
    // the units of the text.
    const std::uint32_t end = story.paras[para].end - 1;
    for (std::uint32_t at = dkTLLabelEnd(story, para); at < end; ++at)
      if (!(story.chars[at].flags & DKTL_SOFT_HYPHEN))
        places.insert(places.end(), dkTLCharGetStr(story, at).size(), at);
    return places;
  }

  // Looks that this paragraph doesn't have are those of another one.
  DKTLFormat formatFor(DKPage* page, const TransRun& run, const TransRead& read, double size) const {
    static const TransWish kNone;
    const TransWish& wish = run.wish ? *run.wish : kNone;
    DKTLFormat format = wish.format;
    std::optional<DKRGB> colour = wish.colour;
    // Looks that the paragraph has need nothing here, as the characters were already made after a
    // stretch with that look.
    const auto isKnown = [&] {
      return run.look == read.base ||
             std::ranges::any_of(read.stretches, [&](const TransStretch& each) { return each.look == run.look; });
    };
    const auto look = run.look ? looks_.find(run.look) : looks_.end();
    if (look != looks_.end() && !isKnown()) {
      const TransSeen& seen = look->second.second;
      if (!format.font) format.font = look->second.first;
      if (!format.size) format.size = seen.size;
      if (!format.underline && seen.underline) format.underline = DKTLLineStyle{.on = true};
      // The format wants the rise as a share of the font size, while translators and noted looks
      // give points: 4 points at a size of 12 become a third.
      if (!format.rise && seen.size > 0) format.rise = seen.rise / seen.size;
      if (!colour) colour = seen.colour;
    } else if (format.rise && size > 0) {
      *format.rise /= format.size.value_or(size);
    }
    // Set after the rise was divided. A named size counts from the paragraph's size and is rounded
    // to whole points: 1.29 times 14 gives 18.
    if (wish.resize) format.size = std::round(*wish.resize * size);
    if (!wish.family.empty()) {
      const DKFontStyle style = dkFontStyleMake(format.bold.value_or(false), format.italic.value_or(false));
      const VNKErrorGuard guard;
      // Raw text needs the font with exactly that name, as its signs mean nothing in a relative;
      // other text may take one of the family in the wanted style first.
      DKFont* font = run.seen.isRaw ? nullptr : dkDocFindFontByFamilyStyle(doc_, wish.family, style);
      if (!font) font = dkDocGetFontByName(doc_, wish.family);
      if (font) format.font = font;
    }
    static const std::vector<DKSwatch> kNoSwatches;
    // The catalogue is asked for only if a swatch is wanted. A swatch that is found goes before a
    // plain colour.
    const std::vector<DKSwatch>& swatches = wish.swatch >= 0 ? dkDocGetColourCatalogue(doc_, &progress_) : kNoSwatches;
    const auto swatch = std::ranges::find(swatches, wish.swatch, &DKSwatch::number);
    if (swatch != swatches.end()) {
      format.fill = DKTLPaint{true, swatch->colour};
    } else if (colour) {
      const double values[] = {static_cast<double>(colour->r), static_cast<double>(colour->g),
                               static_cast<double>(colour->b)};
      format.fill = DKTLPaint{true, dkPageMakeColour(page, DKColourSpace::Family::RGB, values)};
    }
    return format;
  }

  int setOwn(DKTLStory& story, std::uint32_t para, const Planned& planned, const TransRead& read,
             const std::vector<Unit>& now) {
    const std::vector<TransRun>& runs = planned.now->runs;
    DKPage* page = story.galleys[story.lines[dkTLLineOf(story, {dkTLParaStart(story, para)})].galley].page;
    const double size = dkTLParaGetSize(story, para);
    // Goes from the last run to the first and sets the format of each one in a single step.
    for (std::size_t end = now.size(); end > 0;) {
      std::size_t first = end - 1;
      while (first > 0 && now[first - 1].run == now[first].run) --first;
      const DKTLFormat format =
          now[first].run < runs.size() ? formatFor(page, runs[now[first].run], read, size) : DKTLFormat();
      // Fetched anew for each run, so that indices from before an earlier format aren't used.
      // Without a format this is spared.
      const std::vector<std::uint32_t> places =
          dkTLFormatIsEmpty(format) ? std::vector<std::uint32_t>() : placesOf(story, para);
      // If the paragraph doesn't read back unit for unit, the run can't be located, and its format
      // is left out.
      if (places.size() == now.size()) {
        DKTLSelection range{&story, places[first], places[end - 1] + 1};
        const VNKErrorGuard guard;  // letters that no such font has stay as they are
        dkTLSelectSetFormat(range, format);
      }
      end = first;
    }
    putLinks(story, para, planned, now);
    const DKTLParaProps& props = story.paras[para].props;
    DKTLParaFormat format;
    if (const std::optional<TransAlign>& wanted = planned.now->align) {
      format.align = wanted->align;
      format.lastLine = wanted->lastLine;
    }
    const int level = planned.now->level;
    // A level counts only within a list, where 0 in the paragraph is taken for 1. An equal level
    // isn't set again.
    if (props.list != DKTLList::None && level > 0 && level != std::max<int>(props.level, 1)) format.level = level;
    if (!format.align && !format.level) return 0;
    // An empty selection at the start of the text is enough, since these properties belong to the
    // paragraph.
    const std::uint32_t at = dkTLLabelEnd(story, para);
    DKTLSelection range{&story, at, at};
    return dkTLSelectSetParaFormat(range, format);
  }

  // Those that a translator asked for. New ones lie on the page once the text has its place.
  void putLinks(DKTLStory& story, std::uint32_t para, const Planned& planned, const std::vector<Unit>& now) {
    const std::vector<TransRun>& runs = planned.now->runs;
    if (std::ranges::all_of(runs, [](const TransRun& run) { return !run.wish || run.wish->link.empty(); })) return;
    const std::vector<std::uint32_t> places = placesOf(story, para);
    const std::vector<DKTLUnder> under = dkTLGetUnder(story);
    for (std::size_t at = 0; at < now.size() && places.size() == now.size();) {
      std::size_t end = at + 1;
      while (end < now.size() && now[end].run == now[at].run) ++end;
      const bool isLink = now[at].run < runs.size() && runs[now[at].run].wish;
      const std::string link = isLink ? runs[now[at].run].wish->link : std::string();
      const std::uint32_t first = places[at], behind = places[end - 1] + 1;
      constexpr std::string_view kKnown = "xref:";
      if (link.starts_with(kKnown)) {
        // The number behind "xref:" is hexadecimal and names an annotation that already lies under
        // the text: "xref:1f" is number 31. It is moved onto these words and no new one is made.
        std::uint32_t number = 0;
        std::from_chars(link.data() + kKnown.size(), link.data() + link.size(), number, 16);
        const auto same = [number](const DKTLUnder& each) { return dkRefNumber(each.annot->ref) == number; };
        const auto found = std::ranges::find_if(under, same);
        if (found != under.end()) dkTLPutOver(story, static_cast<std::size_t>(found - under.begin()), first, behind);
      } else if (vnkIsSafeAddress(link)) {
        const std::size_t length = story.chars.size();
        // Counted from the end: in a story of 500 characters a link from 120 to 130 is kept as 380
        // and 370. If the paragraphs before it then grow by 15, layLinks gets 135 to 145.
        links_.push_back({length - first, length - behind, link});
      }
      at = end;
    }
  }

  int layLinks(DKTLStory& story) {
    // Takes the list away as it goes, so that links can't be laid a second time.
    for (const NewLink& link : std::exchange(links_, {})) {
      const auto first = static_cast<std::uint32_t>(story.chars.size() - link.first),
                 end = static_cast<std::uint32_t>(story.chars.size() - link.end);
      for (const DKTLLine& line : story.lines) {
        // The part of the link within this line. A link that runs over two lines gets an
        // annotation on each, and lines without room on a page get none.
        const std::uint32_t from = std::max(first, line.first), to = std::min(end, line.end);
        if (from >= to || line.flags & DKTL_LINE_OVERSET) continue;
        VNKAnnotSetup setup;
        setup.visible = false;
        setup.link.kind = DKLink::URI;
        setup.link.target = link.target;
        DKPage* page = story.galleys[line.galley].page;
        if (!vnkAnnotCreate(page, rectFromQuad(dkTLLineGetQuad(story, line, from, to)), setup)) return vnkErrorCode();
      }
    }
    return 0;
  }

  // `now`: the paragraph's letters, each with its look.
  void keepNotes(const Planned& planned, bool isFirst, int base, const std::vector<Unit>& now) {
    if (!notes_) notes_.emplace(doc_, true);
    // A repeated translation leaves the original noted by the first one, or it would be
    // overwritten by an earlier translation.
    if (isFirst) notes_->SetOriginal(planned.id, planned.text);
    // The first entry is the base look, and behind it come the looks of the letters in the order
    // they appear. The search begins behind the first entry, so the base can be listed there
    // again.
    std::vector<std::int32_t> looks{base};
    for (const Unit& unit : now) {
      const int look = unit.look ? unit.look : base;
      if (!isWhite(unit.c) && std::find(looks.begin() + 1, looks.end(), look) == looks.end()) looks.push_back(look);
    }
    // With a single look there is nothing to tell apart, so an empty list is stored.
    notes_->SetLooks(planned.id, looks.size() > 2 ? looks : std::vector<std::int32_t>());
    newTexts_[planned.id] = transNumberOf(textOf(now));
  }

  // By which texts translated paragraphs are found when they have lost their numbers.
  void noteTexts() {
    std::unordered_map<std::int32_t, std::vector<std::int32_t>> paragraphs;
    // Makes an entry for each new text first, so that the loop below collects paragraphs for these
    // texts and no others.
    for (const auto& [id, text] : newTexts_) paragraphs[text];
    for (const auto& [id, was] : order_) {
      const auto changed = newTexts_.find(id);
      // A replaced paragraph counts under its new text, others under the one they had. An
      // untouched paragraph that reads like a translation is thereby listed too, in the order of
      // the document.
      const auto found = paragraphs.find(changed == newTexts_.end() ? was : changed->second);
      if (found != paragraphs.end()) found->second.push_back(id);
      if (changed == newTexts_.end() || changed->second == was) continue;
      std::vector<std::int32_t> others = notes_->GetParagraphs(was);
      // The paragraph no longer has its old text and is taken off that list. `notes_` exists here,
      // as keepNotes sets it up before it adds the first entry to `newTexts_`.
      if (std::erase(others, id)) notes_->SetParagraphs(was, others);
    }
    for (auto& [text, ids] : paragraphs) {
      for (const std::int32_t behind : notes_->GetParagraphs(text))  // on pages that were not read
        if (std::ranges::find(ids, behind) == ids.end()) ids.push_back(behind);
      notes_->SetParagraphs(text, ids);
    }
  }

  // Links and highlights lie on the words that stand for theirs, from the first to the last of them.
  static void putOver(DKTLStory& story, std::uint32_t para, const TransRead& read, const std::vector<Unit>& now) {
    if (std::ranges::all_of(read.stretches, [](const TransStretch& each) { return each.over.empty(); })) return;
    const std::vector<std::uint32_t> places = placesOf(story, para);
    // Without one place for each unit the words can't be found, and links and highlights aren't
    // moved here.
    if (places.size() != now.size()) return;
    std::map<int, std::vector<const TransStretch*>> stretches;  // of each look, in their order
    for (const TransStretch& each : read.stretches)
      if (each.hasLetters) stretches[each.look].push_back(&each);
    std::map<int, std::size_t> counts;
    struct Chars {
      std::uint32_t first, end;
    };
    std::map<std::uint32_t, Chars> ranges;
    for (std::size_t at = 0; at < now.size();) {
      std::size_t behind = at;
      while (behind < now.size() && now[behind].look == now[at].look && now[behind].run == now[at].run) ++behind;
      // White space at the ends of a piece isn't covered, and a piece of nothing else is passed
      // over.
      std::size_t first = at, last = behind;
      while (first < last && isWhite(now[first].c)) ++first;
      while (last > first && isWhite(now[last - 1].c)) --last;
      const auto found = stretches.find(now[at].look);
      if (first < last && found != stretches.end()) {
        // The first piece in a look stands for the first old stretch in that look, the second for
        // the second, and surplus ones for the last. With links A and B on two stretches, three
        // pieces give A, B and B, and B then reaches from the second piece to the third.
        const std::size_t number = std::min(counts[now[at].look]++, found->second.size() - 1);
        for (const std::uint32_t over : found->second[number]->over) {
          const Chars chars{places[first], places[last - 1] + 1};
          const auto [range, fresh] = ranges.try_emplace(over, chars);
          range->second = {std::min(range->second.first, chars.first), std::max(range->second.end, chars.end)};
        }
      }
      at = behind;
    }
    for (const auto& [over, chars] : ranges) dkTLPutOver(story, over, chars.first, chars.end);
  }

  /// Pages in memory from the first round to the second, which then needn't read them again.
  static constexpr int kMostKept = 400;

  DKDoc* doc_;
  // Is set up with `doc_`, so it has to be declared after it.
  VNKPagesRead pages_{doc_};
  int last_ = 0;
  const TransHow& how_;
  VNKProgress& progress_;
  TransDone& done_;
  std::unordered_map<std::int32_t, const TransPara*> wanted_;
  std::unordered_set<std::int32_t> known_;
  std::map<int, std::vector<Planned>> plans_;
  std::unordered_map<istr, std::vector<Planned>> waiting_;  ///< by their texts
  // A deque, because wishes hold pointers to its elements, and appending to it doesn't move them.
  std::deque<Planned> taken_;
  struct NewLink {
    std::size_t first, end;  ///< characters, counted from the story's end: what stands before them still changes
    std::string target;
  };
  std::vector<NewLink> links_;
  struct Numbered {
    std::int32_t id, text;
  };
  std::vector<Numbered> order_;  ///< all paragraphs as they were
  std::unordered_map<std::int32_t, std::int32_t> newTexts_;
  // Empty until the first paragraph is replaced.
  std::optional<TransNotes> notes_;
  std::unordered_map<int, int> left_;          ///< paragraphs of each page that are still to be replaced
  std::unordered_set<int> parted_;             ///< pages whose frames have left their texts
  std::unordered_map<DKFont*, istr> letters_;  ///< that each font will have to show
  istr missing_;                               ///< of these, in at least one font
  // Only fonts that give way, with what stands in for them.
  std::unordered_map<DKFont*, DKFont*> fonts_;
  std::optional<bool> fromRight_;  ///< the text changes its direction to this
  std::ptrdiff_t lettersFromRight_ = 0, lettersFromLeft_ = 0, framesFromRight_ = 0;
  std::unordered_map<int, std::pair<DKFont*, TransSeen>> looks_;  ///< of the document, by number
};

}  // namespace

// Runs both rounds. An error or a cancel in the first one returns before any text is replaced; the
// font needs are used only by the check below.
int dkTranslateImport(DKDoc* doc, const std::vector<TransStory>& stories, const TransHow& how, VNKProgress& progress,
                      TransDone& done) {
  Import import(doc, how, progress, done);
  std::vector<DKFontNeed> needs;
  const int error = import.Look(stories, needs);
  return error ? error : import.Put();
}

// Runs the first round alone, so no text is replaced. `done.replaced` then says how many
// paragraphs an import would set out to replace, and `needs` gets the letters by font.
int dkTransFlightCheck(DKDoc* doc, const std::vector<TransStory>& stories, const TransHow& how, VNKProgress& progress,
                       TransDone& done, std::vector<DKFontNeed>& needs) {
  Import import(doc, how, progress, done);
  const int error = import.Look(stories, needs);
  done.replaced = import.Count();
  return error;
}

istr dkTranslateGetOriginal(DKPage* page, Point point) {
  constexpr double kReach = 2;  // points
  const TransNotes notes(page->doc);
  std::vector<DKTLStory*> stories;
  const VNKErrorGuard guard;
  // Without notes there is no need to look at the page's text, so that is checked first. An empty
  // string stands for failure as well as for no original.
  if (notes.IsEmpty() || vnkPageBeginEdit(page, stories)) return {};
  DKTLPlace place;
  const DKTLStory* story = dkTLFindNearest(stories, page, point, kReach, place);
  if (!story) return {};
  const std::uint32_t para = dkTLParaOf(*story, place.at);
  // Read without the label and the end mark. The text goes along with the paragraph's properties,
  // for paragraphs that have lost their number.
  const istr text = dkTLGetStr(*story, dkTLLabelEnd(*story, para), story->paras[para].end - 1);
  return notes.GetOriginal(notes.FindParagraph(story->paras[para].props, text));
}
