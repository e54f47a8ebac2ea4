#include "corvan2/doc/vnkredact.h"

#include <algorithm>

#include "corvan2/page/vnkpagetext.h"
#include "dkd/edit/dkannotredact.h"
#include "dkd/font/dkfont.h"
#include "dkd/save/dkredact.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/icharfold.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

namespace {

// Whether a page shows more than its text tells: it is a picture, or most of its letters stand for none.
bool isUnreadable(DKPage* page, const DKPageText& text) {
  std::size_t letters = 0;
  bool picture = false;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
    picture |= each->kind == DKVisualKind::Image;
    if (each->kind != DKVisualKind::Text) continue;
    const auto* shown = static_cast<const DKText*>(each);
    const std::size_t size = shown->font->kind() == DKFont::Kind::Composite ? 2 : 1;
    for (std::uint32_t i = 0; i < shown->pieceCount; ++i) letters += shown->pieces[i].length / size;
  }
  return text.text.empty() ? picture || letters > 0 : letters > 2 * text.text.size();
}

// ---- Words that begin on one page and end on the next

// Between the edges of two pages stand headers and page numbers, so each paragraph may be the one that goes on. So it
// is with columns, where `before` and `behind` are the same; there only a hyphen tells that a text goes on.
class PageBreak {
 public:
  PageBreak(const DKPageText& before, const DKPageText& behind, const DKTextSearch& search)
      : before_(before), behind_(behind), matchCase_(search.matchCase), format_(search.format) {
    if (!search.wildcards) wanted_ = IstrFolded(search.text).text();
  }

  /// The parts of all matches, on the one page and on the other.
  void Find(std::vector<DKTextRange>& ends, std::vector<DKTextRange>& begins) const {
    if (wanted_.size() < 2) return;
    std::vector<std::size_t> paras = before_.paras;
    if (paras.empty() || paras.back() != before_.text.size()) paras.push_back(before_.text.size());
    for (const std::size_t end : paras) findBehind(end, ends, begins);
  }

 private:
  void findBehind(std::size_t end, std::vector<DKTextRange>& ends, std::vector<DKTextRange>& begins) const {
    const istrview text = before_.text;
    while (end > 0 && text[end - 1] == u' ') --end;
    if (end == 0) return;
    const bool parted = vnkIsHyphen(char32_t{text[end - 1]});
    const std::size_t from = end - std::min(end, reach());
    const IstrFolded last(text.substr(from, end - from));
    const istrview read = last.text();
    const bool hyphen = parted && !read.empty() && vnkIsHyphen(char32_t{read.back()});  // soft ones are left out
    for (std::size_t length = 1; length < wanted_.size(); ++length) {
      const istrview first = istrview(wanted_).substr(0, length);
      istrview rest = istrview(wanted_).substr(length);
      // A word is parted behind a hyphen, which may belong to it; others between two words.
      const bool blank = rest.front() == u' ';
      if (!parted && (!blank || &before_ == &behind_)) continue;
      if (blank) rest.remove_prefix(1);
      for (const std::size_t behind : {read.size(), read.size() - (hyphen ? 1u : 0u)}) {
        if (behind < length || rest.empty() || !equal(read.substr(behind - length, length), first)) continue;
        const IstrMatch match = last.GetOriginal({behind - length, length});
        const std::size_t begin = from + match.at;
        if (!match || (begin > 0 && vnkIsAlnum(char32_t{text[begin - 1]}))) continue;
        if (!hasFormat(before_, {begin, match.length})) continue;
        if (!findGoingOn(rest, begins)) continue;
        ends.push_back({begin, end - begin});
        return;
      }
    }
  }

  bool findGoingOn(istrview rest, std::vector<DKTextRange>& begins) const {
    const istrview text = behind_.text;
    std::vector<std::size_t> starts{0};
    starts.insert(starts.end(), behind_.paras.begin(), behind_.paras.end());
    for (std::size_t start : starts) {
      while (start < text.size() && text[start] == u' ') ++start;
      const IstrFolded next(text.substr(start, reach()));
      const istrview read = next.text();
      if (read.size() < rest.size() || !equal(read.substr(0, rest.size()), rest)) continue;
      const IstrMatch match = next.GetOriginal({0, rest.size()});
      const std::size_t begin = start + match.at, end = begin + match.length;
      if (!match || (end < text.size() && vnkIsAlnum(char32_t{text[end]}))) continue;
      if (!hasFormat(behind_, {begin, match.length})) continue;
      begins.push_back({begin, match.length});
      return true;
    }
    return false;
  }

  // How much of a page's text a part can take, also with signs in it that nobody sees.
  std::size_t reach() const { return 2 * wanted_.size(); }

  bool equal(istrview a, istrview b) const { return matchCase_ ? a == b : istrEqualNoCase(a, b); }

  bool hasFormat(const DKPageText& page, const DKTextRange& range) const {
    const std::span owners = std::span(page.owners).subspan(range.first, range.length);
    return format_.IsAny() || std::all_of(owners.begin(), owners.end(), [&](const DKText* owner) {
             return !owner || dkTextHasFormat(owner, format_);
           });
  }

  const DKPageText &before_, &behind_;
  bool matchCase_;
  const DKTextFormat& format_;
  istr wanted_;
};

std::vector<Quad> quadsOf(const DKPageText& text, const std::vector<DKTextRange>& ranges) {
  std::vector<Quad> quads;
  for (const DKTextRange& range : ranges) {
    const std::vector<Quad> more = dkPageTextGetQuads(text, range);
    quads.insert(quads.end(), more.begin(), more.end());
  }
  return quads;
}

}  // namespace

VNKRedacted vnkDocRedactText(DKDoc* doc, const DKTextSearch& search, const DKRedactStyle& style, VNKProgress* progress,
                             const std::function<void(int page)>& release) {
  VNKRedacted result;
  const VNKErrorGuard guard;
  const int pages = dkDocGetPageCount(doc);
  DKPageText text = pages ? vnkPageGetAllText(dkDocGetPage(doc, 0)) : DKPageText();
  std::vector<DKTextRange> begins;
  for (int index = 0; index < pages && !result.stopped; ++index) {
    DKPage* page = dkDocGetPage(doc, index);
    DKPageText next = index + 1 < pages ? vnkPageGetAllText(dkDocGetPage(doc, index + 1)) : DKPageText();
    const std::vector<DKTextRange> found = dkPageTextFind(text, search);
    std::vector<DKTextRange> parts = std::move(begins), columns;
    begins.clear();
    PageBreak(text, text, search).Find(parts, columns);
    parts.insert(parts.end(), columns.begin(), columns.end());
    PageBreak(text, next, search).Find(parts, begins);
    if (isUnreadable(page, text)) result.unreadable.push_back(index);
    if (!dkPageIsEditable(page) || dkPageRedactText(page, text, found, style, quadsOf(text, parts)) != 0) {
      result.damaged.push_back(index);
    } else if (!found.empty() || !parts.empty()) {
      result.count += found.size() + columns.size() + begins.size();
      result.last = index;
      if (result.first < 0) result.first = index;
    }
    release(index);
    text = std::move(next);
    // A word that goes on behind this page is not left half there.
    result.stopped = progress && progress->Add(100.0 / pages) && begins.empty() && index + 1 < pages;
  }
  // The words can also stand where no page has them.
  if (!search.wildcards) dkDocAddRedaction(doc, search.text, {.wholeWords = true});
  if (dkDocRedactElsewhere(doc)) result.first = result.last = -1;
  return result;
}
