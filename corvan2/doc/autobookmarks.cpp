/*
 * Makes bookmarks from the headings of a document, from a page on. The headings are collected
 * first, then running heads and repeated ones are dropped and the ranks become levels. Old
 * bookmarks are removed only when the new ones are ready, so an error, a cancel or a lack of
 * headings leaves them as they were.
 */
#include "corvan2/doc/autobookmarks.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "corvan2/page/basics/labels.h"
#include "corvan2/page/headings.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkbookmark.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

constexpr double kWhite = 4;  // points above a heading that a click shows

// Two boxes at the same place of two pages.
bool areSimilar(const Rect& a, const Rect& b) {
  // The width may differ by more than the rest, because numbers in a running head can have more
  // digits on one page than on another.
  return std::abs(a.height() - b.height()) <= 2 && std::abs(a.width() - b.width()) <= 10 &&
         std::abs(a.left - b.left) <= 2 && std::abs(a.bottom - b.bottom) <= 2;
}

// Blanks at both ends go, and a run of them becomes one.
istr withSingleBlanks(istrview text) {
  istr title;
  for (const ichar c : text) {
    const bool blank = vnkIsSpace(char32_t{c});
    if (!blank || (!title.empty() && title.back() != u' ')) title += blank ? u' ' : c;
  }
  while (!title.empty() && title.back() == u' ') title.pop_back();
  return title;
}

istr withoutDigits(istr text) {
  std::erase_if(text, [](ichar c) { return vnkIsDigit(c); });
  return text;
}

// What comes again at its place on other pages, numbers aside, is a running head; so is a heading that follows itself.
// "2.1 Results" and "3.1 Results" are neither.
void dropRepeated(std::vector<VNKHeading>& headings) {
  // Headings are only marked at first, since `alike` refers to them by index.
  std::vector<char> skip(headings.size());
  std::map<istr, std::vector<std::size_t>> alike;
  for (std::size_t i = 0; i < headings.size(); ++i) {
    std::size_t next = i + 1;
    while (next < headings.size() && headings[next].rank > headings[i].rank) ++next;
    // Deeper headings in between do not count: with ranks 1, 2, 1 the third is compared to the
    // first. The later one goes, the earlier one stays.
    if (next < headings.size() && headings[next].rank == headings[i].rank && headings[next].title == headings[i].title)
      skip[next] = true;
    // Without digits "Page 3" and "Page 12" fall into one group.
    if (vnkGetHeadingNumber(headings[i].title).depth < 2) alike[withoutDigits(headings[i].title)].push_back(i);
  }
  // Here both of a pair are marked, so no copy of a running head is left, not even the first.
  for (const auto& [title, places] : alike)
    for (std::size_t a = 0; a < places.size(); ++a)
      for (std::size_t b = a + 1; b < places.size(); ++b)
        if (headings[places[a]].page != headings[places[b]].page &&
            areSimilar(headings[places[a]].box, headings[places[b]].box))
          skip[places[a]] = skip[places[b]] = true;
  std::size_t at = 0;
  // The counter runs along with the headings, so the predicate has to see each of them once and in
  // order.
  std::erase_if(headings, [&](const VNKHeading&) { return skip[at++] != 0; });
}

// Those from the first one on that leads to these pages.
void removeBookmarks(DKDoc* doc, int first) {
  const std::vector<DKBookmark> bookmarks = dkDocGetBookmarks(doc);
  const auto leadsThere = [&](const DKBookmark& bookmark) {
    const DKLink link = dkBookmarkGetLink(doc, bookmark.item);
    // From the first page on all bookmarks go, even those that lead to no page.
    return first == 0 || (link.kind == DKLink::Place && link.dest.page >= first);
  };
  auto each = std::find_if(bookmarks.begin(), bookmarks.end(), leadsThere);
  // Begins above any real level, so that the first one found is deleted. With levels 2, 3, 1 the
  // first and the last are deleted here, and the second goes with its parent.
  for (int level = 1 << 20; each != bookmarks.end(); ++each) {
    if (each->level > level) continue;  // went with the one above it
    level = each->level;
    dkBookmarkDelete(doc, each->item);
  }
}

}  // namespace

int vnkDocCreateBookmarks(DKDoc* doc, int first, const std::vector<std::string>& fonts, VNKProgress* progress,
                          int& count) {
  count = 0;
  VNKHeadings headings;
  if (const int error = vnkDocFindHeadings(doc, first, {true, false, fonts}, progress, headings)) {
    // A cancel is no failure to the caller: the error is cleared, and `count` stays 0.
    if (error != VNK_CANCEL) return error;
    vnkErrorClear();
    return 0;
  }
  dropRepeated(headings.all);
  if (headings.all.empty()) return 0;
  std::vector<DKNewBookmark> bookmarks;
  // Works as a stack: ranks 1, 3, 3, 2 give levels 0, 1, 1, 1. A rank that is left out thus makes
  // no gap in the levels.
  std::vector<int> above;  // the ranks that hold the next one
  for (const VNKHeading& heading : headings.all) {
    while (!above.empty() && above.back() >= heading.rank) above.pop_back();
    DKDest dest;
    dest.page = heading.page;
    dest.fit = DKDest::Position;
    dest.hasTop = true;
    dest.top = heading.box.top + kWhite;
    bookmarks.push_back({static_cast<int>(above.size()), withSingleBlanks(heading.title), dest});
    above.push_back(heading.rank);
  }
  // Has to come before the new ones are added, as those lead to the same pages and would be
  // removed too.
  removeBookmarks(doc, first);
  dkDocAddBookmarks(doc, bookmarks);
  count = static_cast<int>(bookmarks.size());
  return 0;
}
