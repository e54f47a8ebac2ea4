#include "corvan2/doc/spelling.h"

#include <algorithm>

#include "corvan2/flow/beginedit.h"
#include "corvan2/flow/stories.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dktlplace.h"
#include "global/ichartype.h"
#include "global/vnkspell.h"

namespace {

bool isWhite(const DKTLStory& story, std::uint32_t at) {
  const istr text = dkTLCharGetStr(story, at);
  return std::any_of(text.begin(), text.end(), [](ichar c) { return vnkIsSpace(char32_t{c}) || c == u'\n'; });
}

bool isInner(ichar c) {  // may stand between the letters of a word
  return c == u'\'' || c == 0x2019 || vnkIsHyphen(char32_t{c});
}

// Dots, slashes and "@" between letters make an address, a file name or a number.
bool isAddress(istrview text) {
  constexpr istrview kSigns = u"@/\\._=&~";
  for (std::size_t i = 1; i + 1 < text.size(); ++i) {
    if (kSigns.find(text[i]) != istrview::npos && vnkIsAlnum(char32_t{text[i - 1]}) &&
        vnkIsAlnum(char32_t{text[i + 1]}))
      return true;
  }
  return text.find(u"://") != istrview::npos;
}

// The first word between two places for which `wanted` is true; it also hears whether a full stop follows. Letters up
// to the next blank are looked at together, each with the character that it belongs to.
template <class Wanted>
std::optional<VNKSpellingWord> findWord(const DKTLStory& story, std::uint32_t from, std::uint32_t to,
                                        const Wanted& wanted) {
  to = std::min(to, dkTLStoryEnd(story));
  for (std::uint32_t at = from; at < to;) {
    if (isWhite(story, at)) {
      ++at;
      continue;
    }
    istr text;
    std::vector<std::uint32_t> owners;
    for (; at < to && !isWhite(story, at); ++at) {
      const istr letters = dkTLCharGetStr(story, at);
      text += letters;
      owners.insert(owners.end(), letters.size(), at);
    }
    if (isAddress(text)) continue;
    for (std::size_t first = 0, end; first < text.size(); first = end + 1) {
      end = first;
      while (end < text.size() && (vnkIsAlnum(char32_t{text[end]}) || vnkIsMark(char32_t{text[end]}) ||
                                   text[end] == 0x00AD || (end > first && isInner(text[end]))))
        ++end;
      std::size_t last = end;
      while (last > first && isInner(text[last - 1])) --last;
      const istrview word = istrview(text).substr(first, last - first);
      if (!word.empty() && wanted(word, last < text.size() && text[last] == u'.'))
        return VNKSpellingWord{owners[first], owners[last - 1] + 1, istr(word)};
    }
  }
  return std::nullopt;
}

}  // namespace

bool VNKSpelling::isSkipped(istrview word) const {
  bool digits = false, letters = false, small = false, foreign = false;
  for (const ichar c : word) {
    digits = digits || vnkIsDigit(char32_t{c});
    letters = letters || vnkIsAlpha(char32_t{c});
    small = small || (vnkIsAlpha(char32_t{c}) && vnkToUpper(char32_t{c}) != char32_t{c});
    foreign = foreign ||
              !((c >= 0x20 && c <= 0x24F) || (c >= 0x1E02 && c <= 0x1EF3) || isInner(c) || (c >= 0xFB00 && c < 0xFB07));
  }
  return !letters || (skipNumbers && digits) || (skipUpperCase && !small) || (skipNonLatin && foreign);
}

bool VNKSpelling::IsWrong(istrview word) {
  if (isSkipped(word) || ignored.count(istr(word))) return false;
  const auto [place, fresh] = known_.try_emplace(istr(word), false);
  if (fresh) place->second = vnkSpellIsWord(*speller, word);
  return !place->second;
}

std::optional<VNKSpellingWord> VNKSpelling::FindNext(const DKTLStory& story, std::uint32_t from, std::uint32_t to) {
  return findWord(story, from, to, [this](istrview word, bool dot) {
    return IsWrong(word) && !(dot && !IsWrong(istr(word) + u'.'));  // "Prof."
  });
}

int vnkDocChangeWord(DKDoc* doc, istrview word, istrview by, VNKProgress* progress, int& changed) {
  return vnkDocChangeStories(doc, progress, [&](DKTLStory& story) {
    std::vector<VNKSpellingWord> words;
    std::uint32_t at = 0;
    const auto same = [word](istrview other, bool) { return other == word; };
    while (const auto next = findWord(story, at, dkTLStoryEnd(story), same)) {
      at = next->end;
      words.push_back(*next);
    }
    if (words.empty()) return 0;
    const int error = vnkChangeStory(story, [&](DKTLStory& text) {
      for (auto each = words.rbegin(); each != words.rend(); ++each) {
        DKTLSelection range{&text, each->first, each->end};
        if (const int failed = dkTLInsertText(range, by)) return failed;
      }
      return 0;
    });
    if (!error) changed += static_cast<int>(words.size());
    return error;
  });
}
