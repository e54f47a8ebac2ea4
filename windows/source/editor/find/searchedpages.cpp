/*
 * Keeps the text of searched pages in a cache of the document, so that later searches can rule out
 * pages without reading them. Note stores a page, Get rebuilds a text that is good enough for
 * searching, and MayHave searches that. Of drops all pages once the document's change count
 * differs.
 */
#include "editor/find/searchedpages.h"

#include <algorithm>

#include "corvan2/doc/replace/overlines.h"
#include "corvan2/doc/replace/pagebreaks.h"
#include "dkd/document/dkdoc.h"
#include "global/ichartype.h"

SearchedPages& SearchedPages::Of(DKDoc* doc) {
  SearchedPages& pages = dkDocCache<SearchedPages>(doc);
  if (pages.changes_ != doc->changes) pages.Forget();
  pages.changes_ = doc->changes;
  return pages;
}

void SearchedPages::Note(int page, const DKPageText& text) {
  Page& known = pages_[page] = {dkPageTextGetLines(text), text.paras, {}};
  for (std::size_t at = 0; at < text.text.size(); ++at) {
    if (dkPageTextPartsNothing(text, at)) known.joins.push_back(at);
  }
}

bool SearchedPages::Get(int page, DKPageText& text) const {
  // Where letters stand matters only for words that a blank or the end of a line parts.
  constexpr Rect kUpper{11, 0, 10, 0.5}, kLower{1, 0, 0, 0.5};
  const auto known = pages_.find(page);
  if (known == pages_.end()) return false;
  const istr& lines = known->second.lines;
  text = {lines, {}, {}, known->second.paras};
  std::replace(text.text.begin(), text.text.end(), u'\n', u' ');
  if (!known->second.joins.empty()) text.boxes.resize(lines.size());
  for (const std::size_t at : known->second.joins) text.boxes[at] = text.boxes[at + 1] = kUpper;  // one on the other
  // In "exam-\nple" the hyphen at 4 gets the upper box and the p at 6 the lower one, which stands
  // for a new line.
  for (std::size_t at = lines.find(u'\n'); at != istr::npos; at = lines.find(u'\n', at + 1)) {
    if (at == 0 || at + 1 == lines.size() || !vnkIsHyphen(static_cast<char32_t>(lines[at - 1]))) continue;
    text.boxes.resize(lines.size());
    text.boxes[at - 1] = kUpper;
    text.boxes[at + 1] = kLower;
  }
  return true;
}

bool SearchedPages::MayHave(int page, const DKTextSearch& search) const {
  DKPageText text;
  if (search.text.empty() || !Get(page, text)) return true;
  DKTextSearch words = search;
  // The stored text has no formats, so a page may be reported whose matches all have the wrong
  // one.
  words.format = {};
  return !dkPageTextFind(text, words).empty() || VNKPageBreak(text, words).MayGoOn() ||
         !vnkPageFindOverLines(text, words).empty();
}
