// Two rounds: the first one finds the paragraphs that differ, and what their fonts will have to show; the second one
// puts the new text there, page by page, in the looks that the old one has.
//
// Pages change under way and their stories are made anew, so what is to come is known by the text that it replaces.
#include <algorithm>
#include <deque>
#include <map>
#include <unordered_map>

#include "corvan2/flow/beginedit.h"
#include "corvan2/flow/stories.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvispaint.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"
#include "talvek3/translate/transread.h"

namespace {

bool isWhite(ichar c) {
  return vnkIsSpace(char32_t{c});
}

// White space is one blank, unless the original has more.
istr withBlanks(istrview text) {
  istr out;
  for (const ichar c : text) {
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
  ichar c;
  int look;
  std::size_t run;
  bool operator==(const Unit& other) const { return c == other.c && look == other.look; }
};

std::vector<Unit> unitsOf(const TransRead& read) {
  std::vector<Unit> units;
  for (std::size_t i = 0; i < read.stretches.size(); ++i)
    for (const ichar c : read.stretches[i].text) units.push_back({c == 0xA0 ? u' ' : c, read.stretches[i].look, i});
  return units;
}

bool isPlain(const TransRun& run) {
  return dkTLFormatIsEmpty(run.own) && run.family.empty() && !run.resize && !run.colour;
}

// What comes in the place of a paragraph. Blanks at its ends stay as they are.
std::vector<Unit> unitsOf(const TransPara& para, const std::vector<Unit>& old) {
  std::vector<Unit> units;
  for (std::size_t i = 0; i < para.runs.size(); ++i) {
    for (const ichar c : withBlanks(para.runs[i].text)) {
      if (c == u' ' && !units.empty() && units.back().c == u' ') continue;
      units.push_back({c, para.runs[i].look, i});
    }
  }
  const auto isBlank = [](const Unit& unit) { return unit.c == u' '; };
  const auto first = std::find_if_not(units.begin(), units.end(), isBlank);
  units.erase(units.begin(), first);
  while (!units.empty() && isBlank(units.back())) units.pop_back();
  if (units.empty()) return units;
  const auto begin = std::find_if_not(old.begin(), old.end(), isBlank);
  units.insert(units.begin(), old.begin(), begin);
  const auto end = std::find_if_not(old.rbegin(), std::make_reverse_iterator(begin), isBlank).base();
  units.insert(units.end(), end, old.end());
  return units;
}

// Where the original has more blanks than one, a text that only lost these is the same.
bool isSame(const std::vector<Unit>& a, const std::vector<Unit>& b) {
  std::size_t i = 0, j = 0;
  const auto pass = [](const std::vector<Unit>& units, std::size_t at) {
    while (at > 0 && at < units.size() && units[at].c == u' ' && units[at - 1].c == u' ') ++at;
    return at;
  };
  for (;; ++i, ++j) {
    i = pass(a, i);
    j = pass(b, j);
    if (i == a.size() || j == b.size()) return i == a.size() && j == b.size();
    if (!(a[i] == b[j])) return false;
  }
}

class Import {
 public:
  Import(DKDoc* doc, const TransHow& how, VNKProgress& progress, TransDone& done)
      : doc_(doc), how_(how), progress_(progress), done_(done) {}

  int Run(const std::vector<TransStory>& stories) {
    for (const TransStory& story : stories)
      for (const TransPara& para : story.paras)
        if (how_.only.empty() || how_.only.contains(para.id)) wanted_.try_emplace(para.id, &para);
    const int last = how_.last < 0 ? dkDocGetPageCount(doc_) - 1 : std::min(how_.last, dkDocGetPageCount(doc_) - 1);
    if (const int error = look(last)) return error;
    for (const auto& [id, para] : wanted_)
      if (!known_.contains(id)) done_.unknown.push_back(id);
    std::sort(done_.unknown.begin(), done_.unknown.end());
    if (plans_.empty()) return 0;
    chooseFonts();
    const VNKPagesRead pages(doc_);
    for (auto& [page, plan] : plans_) {
      pages.Leave(page);
      progress_.Status(0, "Importing page %d of %d", page + 1, last + 1);
      if (progress_.CheckCancel()) return VNK_CANCEL;
      if (const int error = putPage(dkDocGetPage(doc_, page), plan)) return error;
    }
    return 0;
  }

 private:
  struct Planned {
    istr text;  ///< that is there
    std::int32_t id;
    const TransPara* now;  ///< nullptr: it stays
  };
  struct Wish {
    std::uint32_t para;
    Planned planned;
    TransRead read;
  };

  // ---- What differs

  int look(int last) {
    TransNumbers numbers;
    const VNKPagesRead pages(doc_);
    for (int i = how_.alone ? how_.first : 0; i <= last; ++i) {
      pages.Leave(i);
      DKPage* page = dkDocGetPage(doc_, i);
      if (!page) return vnkErrorCode();
      std::vector<Planned> plan;
      const auto each = [&](DKTLStory& story, std::uint32_t para, TransRead& read) {
        const istr text = read.GetText();
        const std::int32_t id = numbers.Get(story.paras[para].props, text);
        const auto found = wanted_.find(id);
        const TransPara* now = found == wanted_.end() ? nullptr : found->second;
        if (now) known_.insert(id);
        if (now && !differs(read, *now)) {
          ++done_.same;
          now = nullptr;
        }
        if (now) noteLetters(story, read, *now);
        plan.push_back({text, id, now});
      };
      if (const int error = transForEachPara(page, {}, each)) return error;
      if (i >= how_.first && std::any_of(plan.begin(), plan.end(), [](const Planned& each) { return each.now; }))
        plans_.emplace(i, std::move(plan));
      if (progress_.CheckCancel()) return VNK_CANCEL;
    }
    return 0;
  }

  static bool differs(const TransRead& read, const TransPara& now) {
    const std::vector<Unit> old = unitsOf(read), wanted = unitsOf(now, old);
    return !wanted.empty() && (!isSame(old, wanted) || now.align || !std::ranges::all_of(now.runs, isPlain));
  }

  // ---- Fonts

  static const TransStretch& modelOf(const TransRead& read, int look) {
    const TransStretch* plain = nullptr;
    for (const TransStretch& each : read.stretches) {
      if (!each.hasLetters) continue;
      if (each.look == look) return each;
      if (!plain || each.look == 0) plain = &each;
    }
    return plain ? *plain : read.stretches.front();
  }

  void noteLetters(const DKTLStory& story, const TransRead& read, const TransPara& now) {
    for (const TransRun& run : now.runs) {
      istr& letters = letters_[story.styles[modelOf(read, run.look).style].font];
      for (std::size_t at = 0; at < run.text.size();) {
        const std::size_t from = at;
        const char32_t c = istrNext(run.text, at);
        if (!vnkIsSpace(c) && letters.find(run.text.substr(from, at - from)) == istr::npos)
          letters.append(run.text, from, at - from);
      }
    }
  }

  // A font that lacks a letter gives way in all of the new text: no word has letters of two fonts. Single signs may
  // come from elsewhere, and letters of other scripts are words of their own.
  void chooseFonts() {
    for (const auto& [font, letters] : letters_) {
      istr missing, usual;
      const istr all = dkFontFindMissing(font, letters);
      for (std::size_t at = 0; at < all.size();)
        if (const char32_t c = istrNext(all, at); vnkIsAlpha(c) || vnkIsMark(c)) istrAppend(missing, c);
      if (missing.empty()) continue;
      for (std::size_t at = 0; at < letters.size();)
        if (const char32_t c = istrNext(letters, at); c < 0x250 && vnkIsAlnum(c)) istrAppend(usual, c);
      const VNKErrorGuard guard;
      DKFont* other = dkFontFindSubstituteForText(doc_, font, usual + missing);
      if (!other) other = dkFontFindSubstituteForText(doc_, font, missing);
      if (!other || other == font) continue;
      fonts_[font] = other;
      const auto nameOf = [](const DKFont* each) {
        return each->baseFont() ? dkFontGetFamilyAndStyle(each->baseFont()->view()).family : std::string("?");
      };
      const std::string change = nameOf(font) + ": " + nameOf(other);
      if (std::ranges::find(done_.fonts, change) == done_.fonts.end()) done_.fonts.push_back(change);
    }
  }

  // ---- Putting it there

  int putPage(DKPage* page, std::vector<Planned>& plan) {
    if (!page) return vnkErrorCode();
    if (!dkPageIsEditable(page)) return 0;
    std::unordered_map<istr, std::deque<Planned>> waiting;
    for (Planned& each : plan) waiting[each.text].push_back(std::move(each));
    std::vector<std::pair<DKTLStory*, std::vector<Wish>>> changes;
    const auto each = [&](DKTLStory& story, std::uint32_t para, TransRead& read) {
      const auto found = waiting.find(read.GetText());
      if (found == waiting.end() || found->second.empty()) return;
      const Planned planned = found->second.front();
      found->second.pop_front();
      if (!planned.now) return;
      if (changes.empty() || changes.back().first != &story) changes.push_back({&story, {}});
      changes.back().second.push_back({para, planned, std::move(read)});
    };
    if (const int error = transForEachPara(page, {}, each)) return error;
    for (auto change = changes.rbegin(); change != changes.rend(); ++change) {
      if (const int error = putStory(*change->first, change->second)) return error;
      if (progress_.CheckCancel()) return VNK_CANCEL;
    }
    return 0;
  }

  static bool isOverset(const DKTLStory& story) { return std::ranges::any_of(story.galleys, &DKTLGalley::overset); }

  int putStory(DKTLStory& story, const std::vector<Wish>& wishes) {
    const bool before = isOverset(story);
    const auto put = [&](DKTLStory&) {
      for (auto wish = wishes.rbegin(); wish != wishes.rend(); ++wish) {
        if (const int error = putPara(story, wish->para, wish->planned, wish->read)) return error;
        ++done_.replaced;
      }
      return 0;
    };
    if (const int error = vnkChangeStory(story, put)) return error;
    if (before || !isOverset(story)) return 0;
    if (how_.fitting) {
      ++done_.fitted;
      const auto fit = [&](DKTLStory&) {
        const int error = dkTLStorySetAutofitSettings(story, *how_.fitting);
        return error ? error : dkTLAutofit(story);
      };
      if (const int error = vnkChangeStory(story, fit)) return error;
    }
    done_.overset += isOverset(story);
    return 0;
  }

  std::uint16_t styleFor(DKTLStory& story, std::uint16_t like) const {
    DKTLStyle style = story.styles[like];
    const auto other = fonts_.find(style.font);
    if (other != fonts_.end()) dkTLStyleSetFont(style, other->second);
    if (how_.resetSpacing) style.charSpace = style.wordSpace = 0;
    if (how_.resetScale) style.scale = 1;
    return dkTLStyleAdd(story, style, like);
  }

  int putPara(DKTLStory& story, std::uint32_t para, const Planned& planned, const TransRead& read) {
    const std::vector<Unit> old = unitsOf(read), now = unitsOf(*planned.now, old);
    std::vector<std::uint32_t> places;
    for (const TransStretch& each : read.stretches) places.insert(places.end(), each.places.begin(), each.places.end());

    // From the first to the last letter that differs, or that gets another font.
    const auto stays = [&](const Unit& a, const Unit& b) {
      return a == b && !fonts_.contains(story.styles[modelOf(read, a.look).style].font);
    };
    std::size_t head = 0, tail = 0;
    const std::size_t most = std::min(old.size(), now.size());
    while (head < most && stays(old[head], now[head])) ++head;
    while (head > 0 && head < old.size() && places[head] == places[head - 1]) --head;  // within a ligature
    while (tail < most - head && stays(old[old.size() - 1 - tail], now[now.size() - 1 - tail])) ++tail;
    while (tail > 0 && tail < old.size() && places[old.size() - tail] == places[old.size() - tail - 1]) --tail;

    std::vector<DKTLChar> made;
    for (std::size_t at = head; at < now.size() - tail;) {
      std::size_t end = at;
      istr text;
      while (end < now.size() - tail && now[end].look == now[at].look) text += now[end++].c;
      const TransStretch& model = modelOf(read, now[at].look);
      DKTLChar like = story.chars[model.places.front()];
      like.style = styleFor(story, model.style);
      like.home = model.home;
      like.adjust = 0;
      if (const int error = dkTLMakeChars(story, places.front(), like, text, made)) return error;
      at = end;
    }
    const std::uint32_t first = head < places.size() ? places[head] : places.back() + 1;
    const std::uint32_t last = tail < places.size() ? std::max(places[places.size() - tail - 1] + 1, first) : first;
    DKTLSelection range{&story, first, last};
    if (const int error = dkTLInsertChars(range, made)) return error;
    story.paras[para].props.translation = planned.id;
    story.paras[para].props.translatedLook = read.base;
    putOver(story, para, read, now);
    return 0;
  }

  // Links and highlights lie on the words that stand for theirs, from the first to the last of them.
  static void putOver(DKTLStory& story, std::uint32_t para, const TransRead& read, const std::vector<Unit>& now) {
    if (std::ranges::all_of(read.stretches, [](const TransStretch& each) { return each.over.empty(); })) return;
    std::vector<std::uint32_t> places;
    const std::uint32_t end = story.paras[para].end - 1;
    for (std::uint32_t at = dkTLLabelEnd(story, para); at < end; ++at)
      if (!(story.chars[at].flags & DKTL_SOFT_HYPHEN))
        places.insert(places.end(), dkTLCharGetStr(story, at).size(), at);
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
      std::size_t first = at, last = behind;
      while (first < last && isWhite(now[first].c)) ++first;
      while (last > first && isWhite(now[last - 1].c)) --last;
      const auto found = stretches.find(now[at].look);
      if (first < last && found != stretches.end()) {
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

  DKDoc* doc_;
  const TransHow& how_;
  VNKProgress& progress_;
  TransDone& done_;
  std::unordered_map<std::int32_t, const TransPara*> wanted_;
  std::unordered_set<std::int32_t> known_;
  std::map<int, std::vector<Planned>> plans_;
  std::unordered_map<DKFont*, istr> letters_;  ///< that each font will have to show
  std::unordered_map<DKFont*, DKFont*> fonts_;
};

}  // namespace

int dkTranslateExport(DKDoc* doc, const TransWhat& what, VNKProgress& progress, std::vector<TransStory>& stories) {
  TransNumbers numbers;
  const VNKPagesRead pages(doc);
  const int count = dkDocGetPageCount(doc), last = what.last < 0 ? count - 1 : std::min(what.last, count - 1);
  for (int i = what.alone ? what.first : 0; i <= last; ++i) {
    pages.Leave(i);
    DKPage* page = dkDocGetPage(doc, i);
    if (!page) return vnkErrorCode();
    progress.Status(0, "Reading page %d of %d", i + 1, count);
    if (progress.CheckCancel()) return VNK_CANCEL;
    const DKTLStory* before = nullptr;
    const auto each = [&](DKTLStory& story, std::uint32_t para, const TransRead& read) {
      const std::int32_t id = numbers.Get(story.paras[para].props, read.GetText());
      if (i < what.first || (what.wants && !what.wants(story))) return;
      if (before != &story) {
        stories.push_back({i, {}, {}});
        for (const DKTLGalley& galley : story.galleys) stories.back().galleys.push_back(galley.id);
      }
      before = &story;
      const DKTLParaProps& props = story.paras[para].props;
      TransPara& made = stories.back().paras.emplace_back();
      made.id = id;
      made.page = i;
      made.level = props.list == DKTLList::None ? 0 : std::max<int>(props.level, 1);
      for (const TransStretch& stretch : read.stretches)
        made.runs.push_back({.text = stretch.text, .look = stretch.look, .fixedPitch = stretch.fixedPitch});
    };
    if (const int error = transForEachPara(page, {}, each)) return error;
  }
  return 0;
}

bool dkPageHasWords(DKPage* page) {
  bool any = false;
  const VNKErrorGuard guard;
  return page && transForEachPara(page, {}, [&](auto&, auto, auto&) { any = true; }) == 0 && any;
}

int dkTranslateImport(DKDoc* doc, const std::vector<TransStory>& stories, const TransHow& how, VNKProgress& progress,
                      TransDone& done) {
  return Import(doc, how, progress, done).Run(stories);
}
