/*
 * Finds words that a search of one text misses because they begin at the end of a paragraph and go
 * on elsewhere. For each paragraph end, the folded words are cut at one length after another. The
 * first part is compared with the end of the paragraph, the rest with the paragraph starts of the
 * text behind. That text comes from a callback, so the next page is read only if a first part
 * fits. The search over a page and its next one then drops what the plain search finds already.
 */
#include "corvan2/doc/replace/pagebreaks.h"

#include <algorithm>

#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkpage.h"
#include "global/icharfold.h"
#include "global/ichartype.h"

// Text and format are held by reference, so both arguments must outlive the object. With wildcards
// the words stay empty, and then nothing is found.
VNKPageBreak::VNKPageBreak(const DKPageText& before, const DKTextSearch& search)
    : before_(before), matchCase_(search.matchCase), format_(search.format) {
  if (!search.wildcards) wanted_ = IstrFolded(search.text).text();
}

static std::vector<std::size_t> endsOfParas(const DKPageText& text) {
  std::vector<std::size_t> ends = text.paras;
  if (ends.empty() || ends.back() != text.text.size()) ends.push_back(text.text.size());
  return ends;
}

std::vector<VNKPartedMatch> VNKPageBreak::Find(const std::function<const DKPageText&()>& behind) const {
  std::vector<VNKPartedMatch> found;
  if (wanted_.size() < 2) return found;
  for (const std::size_t end : endsOfParas(before_)) findBehind(end, behind, false, found);
  return found;
}

std::vector<VNKPartedMatch> VNKPageBreak::FindInColumns() const {
  std::vector<VNKPartedMatch> found;
  if (wanted_.size() < 2) return found;
  const auto same = [this]() -> const DKPageText& { return before_; };
  for (const std::size_t end : endsOfParas(before_)) findBehind(end, same, true, found);
  return found;
}

bool VNKPageBreak::MayGoOn() const {
  bool asked = false;
  // The text behind is asked for once a first part has passed its tests, so the call itself is the
  // answer. No rest can be found in the empty text.
  Find([&asked]() -> const DKPageText& {
    static const DKPageText kNone;
    asked = true;
    return kNone;
  });
  return asked;
}

void VNKPageBreak::findBehind(std::size_t end, const std::function<const DKPageText&()>& behind, bool columns,
                              std::vector<VNKPartedMatch>& found) const {
  const istrview text = before_.text;
  while (end > 0 && text[end - 1] == u' ') --end;
  if (end == 0) return;
  const bool parted = vnkIsHyphen(char32_t{text[end - 1]});
  // Twice the length of the words leaves room for what folding leaves out, such as soft hyphens.
  const std::size_t from = end - std::min(end, reach());
  const IstrFolded last(text.substr(from, end - from));
  const istrview read = last.text();
  const bool hyphen = parted && !read.empty() && vnkIsHyphen(char32_t{read.back()});  // soft ones are left out
  for (std::size_t length = 1; length < wanted_.size(); ++length) {
    const istrview first = istrview(wanted_).substr(0, length);
    istrview rest = istrview(wanted_).substr(length);
    // A word is parted behind a hyphen, which may belong to it; others between two words.
    const bool blank = rest.front() == u' ';
    // Without a hyphen, the cut must lie before a blank of the words: for "net amount" behind "the
    // net", length 3 leaves " amount". The break stands for the blank, which is then dropped.
    if (!parted && (!blank || columns)) continue;
    if (blank) rest.remove_prefix(1);
    // The hyphen is tried as a part of the words, then as a mark of the break. At the end "well-",
    // "well-known" fits with length 5 at place 5, "wellknown" with length 4 at place 4.
    for (const std::size_t place : {read.size(), read.size() - (hyphen ? 1u : 0u)}) {
      if (place < length || rest.empty() || !equal(read.substr(place - length, length), first)) continue;
      const IstrMatch match = last.GetOriginal({place - length, length});
      const std::size_t begin = from + match.at;
      // A letter or digit before the match means that it begins within a longer word, as in
      // "farewell-" for "wellknown".
      if (!match || (begin > 0 && vnkIsAlnum(char32_t{text[begin - 1]}))) continue;
      if (!hasFormat(before_, {begin, match.length})) continue;
      DKTextRange range{};
      if (!findGoingOn(behind(), rest, range)) continue;
      // The first part runs up to the end of the paragraph, so a hyphen that marks the break is in
      // it. The shortest first part that goes on wins, and a paragraph end gives one match at
      // most.
      found.push_back({{begin, end - begin}, range});
      return;
    }
  }
}

bool VNKPageBreak::findGoingOn(const DKPageText& behind, istrview rest, DKTextRange& range) const {
  const istrview text = behind.text;
  std::vector<std::size_t> starts{0};
  starts.insert(starts.end(), behind.paras.begin(), behind.paras.end());
  for (std::size_t start : starts) {
    while (start < text.size() && text[start] == u' ') ++start;
    const IstrFolded next(text.substr(start, reach()));
    const istrview read = next.text();
    if (read.size() < rest.size() || !equal(read.substr(0, rest.size()), rest)) continue;
    const IstrMatch match = next.GetOriginal({0, rest.size()});
    const std::size_t begin = start + match.at, end = begin + match.length;
    if (!match || (end < text.size() && vnkIsAlnum(char32_t{text[end]}))) continue;
    if (!hasFormat(behind, {begin, match.length})) continue;
    range = {begin, match.length};
    return true;
  }
  return false;
}

bool VNKPageBreak::equal(istrview a, istrview b) const {
  return matchCase_ ? a == b : istrEqualNoCase(a, b);
}

// Characters without an owner, or beyond the list of owners, pass with whatever format is wanted.
bool VNKPageBreak::hasFormat(const DKPageText& page, const DKTextRange& range) const {
  if (!format_.IsAny()) {
    for (std::size_t at = range.first; at < range.first + range.length && at < page.owners.size(); ++at) {
      if (page.owners[at] && !dkTextHasFormat(page.owners[at], format_)) return false;
    }
  }
  return true;
}

std::vector<VNKPartedMatch> vnkPageFindParted(const DKPage* page, const DKPageText& text, const DKTextSearch& search) {
  DKDoc* doc = page->doc;
  const int behind = dkDocFindPage(doc, page->ref) + 1;
  if (behind <= 0 || behind >= dkDocGetPageCount(doc)) return {};
  const DKPage* known = doc->pages[static_cast<std::size_t>(behind)].page.get();
  // This has to be noted before the next page is fetched. A page that was loaded just for this
  // search is released again below.
  const bool loaded = known && known->content;
  std::optional<DKPageText> next;
  std::vector<VNKPartedMatch> found = VNKPageBreak(text, search).Find([&]() -> const DKPageText& {
    if (!next) next = vnkPageGetText(dkDocGetPage(doc, behind));
    return *next;
  });
  if (next && !loaded) dkPageRelease(doc, behind);
  if (found.empty()) return found;
  // What goes on in the next paragraph of its page is whole.
  const std::vector<DKTextRange> whole = dkPageTextFind(text, search);
  std::erase_if(found, [&whole](const VNKPartedMatch& match) {
    return std::ranges::any_of(whole, [&match](const DKTextRange& range) {
      return range.first < match.begin.first + match.begin.length && range.first + range.length > match.begin.first;
    });
  });
  return found;
}
