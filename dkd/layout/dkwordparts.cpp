#include "dkd/layout/dkwordparts.h"

#include <algorithm>
#include <span>
#include <vector>

#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/layout/dkbidi.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlstyle.h"
#include "global/hyphenate.h"
#include "global/icharcase.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

constexpr std::size_t kShortest = 5;  // letters
// Times the room that a figure has: amounts with their signs, and mere digits, which may be a long code.
constexpr double kWiderAmount = 2, kWiderNumber = 1.2;
constexpr std::uint32_t kWithin = 0xFFFFFFFF;  // a letter of a ligature that isn't its last one
constexpr std::uint16_t kEndsWord = DKTL_GAP | DKTL_BLANK | DKTL_PARA_END | DKTL_LINE_BREAK | DKTL_TAB;
constexpr std::uint16_t kNoLetter = kEndsWord | DKTL_LABEL;

// How far a word may reach over the edges of its cell before it is parted, times their distance. Half an amount or date
// is another one: that had better reach out.
double reachOf(const DKTLStory& story, std::uint32_t first, std::uint32_t end) {
  const auto letters = std::span(story.chars).subspan(first, end - first);
  const auto has = [&letters](auto is) {
    return std::ranges::any_of(letters, [is](const DKTLChar& c) { return is(c.unit); });
  };
  if (!has([](ichar c) { return vnkIsDigit(c); }) || has([](ichar c) { return vnkIsAlpha(c); })) return 1;
  return has([](ichar c) { return c == u'.' || c == u','; }) ? kWiderAmount : kWiderNumber;
}

// Names such as McDonald stay whole.
bool mayBeParted(const istr& word) {
  if (word.size() < kShortest) return false;
  const istr rest = word.substr(1);
  return rest == istrLower(rest) || rest == istrUpper(rest);
}

bool isAddress(const DKTLStory& story, std::uint32_t first, std::uint32_t end) {
  istr text;
  for (; first < end; ++first) text += story.chars[first].unit;
  return dkTLIsAddress(text);
}

}  // namespace

bool dkTLIsAddress(istrview word) {
  return word.starts_with(u"/") || word.find(u"://") != istr::npos || word.find(u"www.") != istr::npos ||
         word.find(u'@') != istr::npos;
}

bool dkTLAddressGoesOn(istrview line, istrview next) {
  const istrview begin = line.substr(line.rfind(u' ') + 1), rest = next.substr(0, next.find(u' '));
  if (!dkTLIsAddress(begin) || rest.empty()) return false;
  if (begin.ends_with(u"://") || begin.ends_with(u"www.") || begin.ends_with(u'@')) return true;
  // One may also end in a slash, with a word behind it. A part of an address has signs of its own, or closes the
  // bracket that the address stands in.
  constexpr istrview kSigns = u"/=?&_#%";
  if (kSigns.find(begin.back()) == istrview::npos) return false;
  const bool closes = begin.find(u'(') != istrview::npos && begin.find(u')') == istrview::npos &&
                      rest.find(u')') != istrview::npos && rest.find(u'(') == istrview::npos;
  return closes || rest.find_first_of(kSigns) != istrview::npos;
}

bool dkTLMayBeSpaced(char16_t unit) {
  return unit < 0x0300 || (unit >= 0x0370 && unit < 0x0590) || unit >= 0x1E00;
}

// The usual ones, unless the text is in another language. "en" is that of both "en-us" and "en-gb".
static std::string patternsFor(const DKTLStory& story) {
  const std::string& usual = dkSettings().hyphenation;
  if (story.patterns.empty() || usual.empty()) return usual;
  const std::string begin = usual.substr(0, usual.rfind('/') + 1) + "hyph-";
  if (usual.starts_with(begin + std::string(story.patterns))) return usual;
  return begin + std::string(story.patterns == "en" ? "en-gb" : story.patterns) + ".tex";
}

DKTLWordParter::DKTLWordParter(const DKTLStory& story) : story_(story) {
  const std::string patterns = patternsFor(story);
  if (patterns.empty() || patterns.back() == '/' || !dkDocGetHyphenation(story.pages.front().page->doc)) return;
  if (dkTLGalleyIsFromRight(story.galleys.front())) return;  // where would the hyphen of a foreign word stand?
  const VNKErrorGuard guard;                                 // text flows without them, too
  dict_ = vnkHyphenGet(patterns);
}

// Who sets a text without any hyphen at the ends of its justified lines wants none. New text has no such lines.
bool DKTLWordParter::partsWords(std::uint32_t para) const {
  constexpr std::uint32_t kAround = 6000;  // characters
  constexpr int kEnough = 6;               // lines
  if (partsWords_) return *partsWords_;
  const std::uint32_t start = dkTLParaStart(story_, para), end = story_.paras[para].end,
                      most = static_cast<std::uint32_t>(story_.chars.size()) - 1,
                      last = dkTLParaOf(story_, std::min(end + kAround, most));
  int lines = 0;
  bool parted = false;
  for (std::uint32_t i = dkTLParaOf(story_, start - std::min(start, kAround)); i <= last && !parted; ++i) {
    const DKTLPara& each = story_.paras[i];
    const bool authored = !each.edited || each.before.letters > 0;
    if (!authored || (each.edited ? each.before.align : each.props.align) != DKTLAlign::Justify) continue;
    for (std::uint32_t at = dkTLParaStart(story_, i); at < each.end; ++at) {
      const std::uint16_t flags = story_.chars[at].flags;
      if (!(flags & DKTL_ENDED_LINE) || flags & (DKTL_PARA_END | DKTL_LINE_BREAK)) continue;
      ++lines;
      parted |= (flags & DKTL_SOFT_HYPHEN) != 0;
    }
  }
  partsWords_ = parted || lines < kEnough;
  return *partsWords_;
}

DKTLWordEnds DKTLWordParter::Find(std::uint32_t para, double room) const {
  DKTLWordEnds ends;
  const std::uint32_t start = dkTLParaStart(story_, para), end = story_.paras[para].end;
  // Where its author has parted a word, it may be parted again, though the hyphen went when somebody typed.
  const bool mayPart = story_.paras[para].props.hyphenate;
  for (std::uint32_t i = start; i + 1 < end && mayPart; ++i) {
    const DKTLChar &c = story_.chars[i], &next = story_.chars[i + 1];
    const bool goesOn = !(c.flags & (kEndsWord | DKTL_MAY_END | DKTL_SOFT_HYPHEN)) && !(next.flags & kEndsWord);
    if (c.flags & DKTL_ENDED_LINE && goesOn) addHyphen(i, false, ends);
  }
  const bool hyphenates = dict_ && mayPart, always = hyphenates && partsWords(para);
  if (!hyphenates && room <= 0) return ends;
  istr word;
  std::vector<std::uint32_t> characters;  // that show its letters
  // Typesetting programs part words with hyphens there only.
  const auto joins = [&](const DKTLChar& c) {
    return !story_.habits.firstFit && !(c.flags & kNoLetter) && vnkIsHyphen(c.unit);
  };
  bool address = false, joined = false, wide = false;
  for (std::uint32_t i = start; i < end; ++i) {
    const DKTLChar& c = story_.chars[i];
    if (c.flags & DKTL_SOFT_HYPHEN) continue;
    if (i == start || story_.chars[i - 1].flags & kEndsWord) {
      std::uint32_t behind = i;
      double width = 0;
      for (; behind < end && !(story_.chars[behind].flags & kEndsWord); ++behind)
        width += dkTLCharWidth(story_, story_.chars[behind]);
      address = isAddress(story_, i, behind);
      wide = room > 0 && width > reachOf(story_, i, behind) * room;
      if (wide) addAnywhere(i, behind, ends);
    }
    const istr read = c.flags & DKTL_LIGATURE ? dkTLCharGetLetters(story_, i) : istr(1, c.unit);
    if (!(c.flags & kNoLetter) && !read.empty() && vnkIsAlpha(read[0])) {
      word += read;
      characters.resize(word.size(), kWithin);
      characters.back() = i;
      continue;
    }
    if (hyphenates && (always || wide) && !address && !vnkIsDigit(c.unit) && !joined && !joins(c) &&
        mayBeParted(word)) {
      for (const std::uint32_t letters : vnkHyphenateWord(*dict_, word)) addHyphen(characters[letters - 1], wide, ends);
    }
    word.clear();
    characters.clear();
    joined = joins(c) || c.unit == u'\\';  // no name of a command is parted
  }
  return ends;
}

// Behind a sign only where another part of an address begins; no sign begins a line. Words get a hyphen, codes none.
void DKTLWordParter::addAnywhere(std::uint32_t first, std::uint32_t end, DKTLWordEnds& ends) const {
  const auto isSign = [](const DKTLChar& c) { return !vnkIsAlpha(c.unit) && !vnkIsDigit(c.unit); };
  const bool address = isAddress(story_, first, end);
  for (std::uint32_t i = first; i + 1 < end; ++i) {
    const DKTLChar &c = story_.chars[i], &next = story_.chars[i + 1];
    const bool usual = !address && c.flags & DKTL_MAY_END;
    if (usual || (c.flags | next.flags) & DKTL_SOFT_HYPHEN || next.flags & DKTL_PART || isSign(next) ||
        !dkTLMayBeSpaced(c.unit) || !dkTLMayBeSpaced(next.unit))
      continue;
    const bool parts = address && (c.unit == u'/' || c.unit == u'.');
    const bool inWord = !address && vnkIsLower(c.unit) && vnkIsLower(next.unit);
    ends.try_emplace(i, DKTLWordEnd{inWord ? hyphenOf(c.style, true) : 0,
                                    parts ? DKTLPartEnd::InAddress : DKTLPartEnd::BetweenLetters});
  }
}

void DKTLWordParter::addHyphen(std::uint32_t at, bool needed, DKTLWordEnds& ends) const {
  if (at == kWithin || story_.chars[at + 1].flags & DKTL_SOFT_HYPHEN) return;
  if (const float hyphen = hyphenOf(story_.chars[at].style, needed); hyphen > 0) ends[at] = {hyphen};
}

// Its width, or 0 where there is none. `needed`: the word has no room otherwise, so it may come from another font.
float DKTLWordParter::hyphenOf(std::uint16_t number, bool needed) const {
  const auto [known, fresh] = widths_.try_emplace({number, needed}, 0.0F);
  if (fresh) {
    const DKTLStyle& own = story_.styles[number];
    const DKTLStyle style = needed ? dkTLStyleWithHyphen(story_.pages.front().page->doc, own) : own;
    const std::optional<DKFontCode> code = dkTLStyleGetHyphen(style);
    if (code) known->second = dkTLStyleGetAdvance(style, *code);
  }
  return known->second;
}
