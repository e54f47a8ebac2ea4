#include "corvan2/flow/frames/galleychains.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <set>

#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/page/basics/labels.h"
#include "corvan2/page/columns/columnspeech.h"
#include "corvan2/page/frames/beside.h"
#include "corvan2/page/tree/pagetree.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkemptyframes.h"
#include "dkd/layout/dktlmake.h"

namespace {

constexpr double kNarrowest = 10;  // ems; text in less is a label
constexpr double kTitle = 1.5;     // times the size of the text before it
constexpr std::uint32_t kLabelLines = 2;
constexpr double kLineLeft = 1.5;  // ems at the foot of a page that is full
constexpr double kChapterEnd = 6;  // ems at its foot
constexpr double kNotes = 0.95;    // times the size of the text that they belong to

// Else it is a label, behind which no text goes on.
bool isWide(const VNKPage& page, const VNKGalley& galley) {
  return galley.box.width() >= kNarrowest * page.lines[galley.lines.back()].size;
}

// "Figure 3: ..." was placed there, and belongs to no text before it.
bool beginsWithCaption(const VNKPage& page, const VNKGalley& galley) {
  istr text;
  for (std::uint32_t i = galley.paras.front().first; i < std::min(galley.paras.front().end, kLabelLines); ++i)
    text += vnkLineText(page, page.lines[galley.lines[i]]) + u' ';
  return vnkGetCaptionLabel(text) > 0;
}

bool isCaption(const VNKPage& page, const VNKGalley& galley) {
  return galley.paras.size() == 1 && beginsWithCaption(page, galley);
}

// A few words in the middle of a drawing have the room around them, as a column has.
bool isCentredLabel(const VNKPage& page, const VNKGalley& galley) {
  const VNKLine& line = page.lines[galley.lines.front()];
  return galley.lines.size() == 1 && galley.paras.front().props.align == DKTLAlign::Centre &&
         line.right - line.left < kNarrowest * line.size;
}

// White below it, as far as other text of the page would reach.
double roomBelow(const VNKGalley& galley) {
  return galley.box.bottom - galley.lowest;
}

// Remarks that an author left off the sheet, where nobody sees them: no text runs through them.
bool isOffSheet(const VNKPage& page, const VNKGalley& galley) {
  const Rect& sheet = page.page->mediaBox;
  return std::ranges::all_of(galley.lines, [&](std::uint32_t i) {
    const VNKLine& line = page.lines[i];
    return line.top < sheet.bottom || line.bottom > sheet.top;
  });
}

// Whether it is said of a table right above it, and stands above columns of running text.
bool isNoteOfTable(const VNKPage& page, const VNKGalley& galley) {
  constexpr double kNear = 2, kNarrow = 0.6;  // ems; of its width
  const double near = kNear * page.lines[galley.lines.front()].size;
  const auto isAbove = [&](const VNKGalley& cell) {
    return (cell.cell || cell.place.grid >= 0) && cell.box.bottom > galley.box.top - near / 2 &&
           cell.box.bottom < galley.box.top + near && rectOverlapX(cell.box, galley.box);
  };
  const auto isColumn = [&](const VNKGalley& each) {
    return !each.running && !each.cell && each.place.grid < 0 && each.box.top < galley.box.bottom + near / 2 &&
           each.box.width() < kNarrow * galley.box.width() && rectOverlapX(each.box, galley.box);
  };
  return std::ranges::any_of(page.galleys, isAbove) && std::ranges::count_if(page.galleys, isColumn) > 1;
}

bool isMain(const VNKPage& page, const VNKGalley& galley, double size) {
  if (galley.running || galley.place.grid >= 0 || isCaption(page, galley) || page.turns[galley.turn].d < 0.999 ||
      (!galley.frame && isOffSheet(page, galley)))
    return false;
  double width = 0, widest = 0;
  for (const std::uint32_t i : galley.lines) {
    const double own = page.lines[i].right - page.lines[i].left;
    if (std::abs(page.lines[i].size - size) < 0.06 * size) width += own;
    widest = std::max(widest, own);
  }
  // The last line of a paragraph that began on the page before may stand alone above a picture.
  if (galley.lines.size() == 1 && page.lines[galley.lines[0]].lower && width == widest && isWide(page, galley))
    return true;
  // The frame of a title at the right reaches as far to the left as its text may grow; no chapter is passed for that.
  const bool right = galley.paras.front().props.align == DKTLAlign::Right;
  return width > (right ? widest : galley.box.width()) * 0.9 && !isNoteOfTable(page, galley);
}

// Whether no other frame of the main text comes behind it, or before it. Asked for each cell of a table.
bool isOutermost(const VNKPage& page, std::uint32_t galley, bool last) {
  const auto main = [&](const VNKGalley& each) { return isMain(page, each, page.mainSize); };
  const auto own = page.galleys.begin() + galley;
  return last ? std::none_of(own + 1, page.galleys.end(), main) : std::none_of(page.galleys.begin(), own, main);
}

// Of different widths, for one text: they have their lines set alike, and begin at one height when they share a page.
bool areColumns(const VNKPage& page, const VNKGalley& from, const VNKPage& next, const VNKGalley& to) {
  constexpr std::size_t kLong = 12, kLeast = 3;  // lines
  const auto isJustified = [](const VNKGalley& galley) {
    return std::ranges::any_of(galley.paras, [](const auto& para) { return para.props.align == DKTLAlign::Justify; });
  };
  return from.lines.size() >= kLong && to.lines.size() >= kLeast && isJustified(from) && isJustified(to) &&
         (&page != &next || std::abs(from.box.top - to.box.top) < page.lines[from.lines.front()].size);
}

// Whether text ends above a frame that stands beside another one: that text comes from there, and the frame goes on
// below a table or picture.
bool isBelowText(const VNKPage& page, const VNKGalley& beside, const VNKGalley& frame) {
  constexpr double kSameWidth = 0.06, kSameSize = 0.06;  // of these; ragged lines make frames of one column differ
  const double width = frame.box.width(), size = page.lines[frame.lines.front()].size;
  return std::ranges::any_of(page.galleys, [&](const VNKGalley& each) {
    const VNKLine &first = page.lines[each.lines.front()], &last = page.lines[each.lines.back()];
    return last.base > frame.box.top && last.base < beside.box.top && rectOverlapX(each.box, frame.box) &&
           std::abs(each.box.width() - width) < kSameWidth * width && std::abs(first.size - size) < kSameSize * size &&
           !each.running && !each.cell && each.turn == frame.turn && !isCaption(page, each);
  });
}

// Whether a frame is the rest of a program, whose indented lines are frames of their own. No text goes on there.
bool isWithinProgram(const VNKPage& page, const VNKGalley& galley) {
  constexpr double kNear = 1;  // em
  const VNKLine& first = page.lines[galley.lines.front()];
  return first.fixed && std::ranges::any_of(page.galleys, [&](const VNKGalley& above) {
           const VNKLine& last = page.lines[above.lines.back()];
           return last.fixed && !above.running && last.base > first.base &&
                  last.bottom < first.top + kNear * first.size && rectOverlapX(above.box, galley.box);
         });
}

}  // namespace

int vnkPageMainGalley(const VNKPage& page, bool last) {
  const double size = page.mainSize;
  int found = -1;
  for (std::size_t i = 0; i < page.galleys.size(); ++i) {
    if (!isMain(page, page.galleys[i], size)) continue;
    found = static_cast<int>(i);
    if (!last) break;
  }
  return found;
}

namespace {

// Whether a box has other text above a frame that stands in it, or below that.
bool hasOthers(const VNKPage& page, const VNKGalley& galley, const Rect& box, bool above) {
  constexpr double kOver = 1.5;  // points
  const double first = page.lines[galley.lines.front()].base, last = page.lines[galley.lines.back()].base;
  return std::ranges::any_of(page.lines, [&](const VNKLine& line) {
    return line.turn == galley.turn && rectHasPoint(box, {line.left + kOver, line.base}) &&
           (above ? line.base > first + kOver : line.base < last - kOver);
  });
}

// What browsers put into a box stays there. A box goes on in the next page with the same sides.
bool partsBoxes(const VNKPage& page, const VNKGalley& from, const VNKPage& next, const VNKGalley& to) {
  constexpr double kSame = 1.5;  // points
  if (!vnkDocIsFromBrowser(page.page->doc)) return false;
  const Rect *one = vnkGalleyFindShape(page, from), *other = vnkGalleyFindShape(next, to);
  if (!one || !other) return one || other;
  if (std::fabs(one->left - other->left) > kSame || std::fabs(one->right - other->right) > kSame) return true;
  return &page == &next ? std::fabs(one->top - other->top) > kSame
                        : hasOthers(page, from, *one, false) || hasOthers(next, to, *other, true);
}

struct Flow {
  bool linked = false;  // the second frame takes what has no room in the first one
  bool para = false;    // a paragraph runs from one into the other
};

// Both frames belong to the same page, or the second one to the page behind.
Flow findFlow(const VNKPage& page, const VNKGalley& from, const VNKPage& next, const VNKGalley& to) {
  if (from.running || to.running || from.cell || to.cell || !vnkIsSameTurn(page, from.turn, next, to.turn)) return {};
  // A frame below the other one is no column: something stands between them. Beside a text there may be others.
  const bool ordered = from.order > 0 && from.order == to.order;
  if (&page == &next && !ordered &&
      (!isWide(page, from) || to.box.left < from.box.right || to.box.top < from.box.bottom))
    return {};
  if (beginsWithCaption(next, to) || isCaption(page, from)) return {};
  if (&page != &next && vnkPageIsSlide(next)) return {};
  if (from.place.isZone() || to.place.isZone() || (&page == &next && isCentredLabel(next, to))) return {};
  if (&page == &next && ordered) return {true, false};
  if (!isWide(page, from) || partsBoxes(page, from, next, to)) return {};
  const VNKLine &above = page.lines[from.lines.back()], &below = next.lines[to.lines.front()];
  const double size = above.size, width = from.box.width();
  const bool alike = std::abs(to.box.width() - width) < 0.06 * width;
  if (!above.fixed && isWithinProgram(next, to)) return {};
  // Pages begin and end with headings and program text too, but no text goes on before the title of a chapter.
  if (std::abs(below.size - size) > 0.06 * size || above.fixed != below.fixed)
    return {&page != &next && alike && below.size < kTitle * size, false};
  const bool runsOn = below.lower && !above.sentenceEnd, columns = alike || areColumns(page, from, next, to);
  if (&page == &next && (!columns || isBelowText(page, from, to))) return {};
  const VNKPara& last = from.paras.back();
  const double left = above.left - from.box.left, right = from.box.right - above.right;
  const bool centred = runsOn && std::abs(left - right) < 0.3 * size;
  // The last page of a chapter isn't full, whatever the next one begins with.
  const bool ends = &page != &next && !runsOn && !above.hyphen && roomBelow(from) > kChapterEnd * size;
  // Ragged lines don't tell the edge, but sentences that go on.
  constexpr double kMostRagged = 0.2;  // of the column
  const bool ragged = runsOn && alike && last.props.align == DKTLAlign::Left && last.end - last.first > 1 &&
                      right < kMostRagged * width;
  // Justified lines reach the edge, but for the last one of a paragraph.
  const bool isLast = above.sentenceEnd && last.props.align == DKTLAlign::Justify && last.end - last.first > 1;
  const double room = size / 3 + (isLast ? 0 : below.firstWord);
  const bool full = above.hyphen || ragged || (!ends && (centred ? left + right : right) < room);
  // A first line doesn't tell where the others begin.
  const bool aligned = centred || (runsOn && last.end - last.first == 1) ||
                       std::abs(below.left - to.box.left - last.props.start) < 0.3 * size;
  // A sentence can end with a full line; then the next paragraph shows only by its indent, or by being a line alone, as
  // headings are. What is narrower on the next page is some example, unless it begins within a sentence, and so are a
  // few lines beside others.
  constexpr std::size_t kFew = 2;
  const bool likely = below.lower || (&page == &next ? from.lines.size() > kFew : alike);
  const bool para = full && aligned && likely && !below.label && !above.leader && !above.endsAtEdge &&
                    above.bold == below.bold && !last.props.keepLines &&
                    (below.lower || !above.sentenceEnd ||
                     std::min(last.end - last.first, to.paras.front().end - to.paras.front().first) > 1);
  const bool goesOn = columns && (&page == &next || roomBelow(from) < kLineLeft * size);
  if (!para && !alike && !goesOn) return {};
  if (vnkGalleyReadSpeech(page, from).IsUnlike(vnkGalleyReadSpeech(next, to))) return {};  // but for its translation
  return {true, para};
}

// Whether the file says that no text goes on.
bool endsThere(const VNKStoryPart& part, bool behind) {
  return part.frame() && !(behind ? part.frame()->lastLine : part.frame()->lineBefore);
}

// Whether text flows from one frame into another one. What is stored tells it, else how they look. Only edited pages
// have something stored; then a link may lead to a frame that nobody knows yet.
Flow flowOf(const VNKStoryPart& from, const VNKStoryPart& to) {
  if (endsThere(from, true) || endsThere(to, false)) return {};
  const std::int64_t next = from.link(true), previous = to.link(false);
  if (!next && !previous) {
    Flow flow = findFlow(*from.page, from.get(), *to.page, to.get());
    flow.para &= !from.frame() || from.frame()->lastLine != DKTLLineEnd::Para;
    return flow;
  }
  if ((next && to.frame() && to.frame()->id != next) || (previous && from.frame() && from.frame()->id != previous))
    return {};
  return {true, (next ? from.frame()->lastLine : to.frame()->lineBefore) != DKTLLineEnd::Para};
}

// Browsers draw a text from its beginning to its end, whatever stands below its first columns.
std::size_t findDrawnBefore(const std::vector<VNKStoryChain>& chains, const VNKStoryPart& part) {
  const auto lastWord = [](const VNKStoryChain& chain) {
    const VNKStoryPart& last = chain.back();
    return last.page->lines[last.get().lines.back()].words.back();
  };
  const std::uint32_t first = part.page->lines[part.get().lines.front()].words.front();
  std::size_t found = chains.size();
  for (std::size_t i = 0; i < chains.size(); ++i)
    if (lastWord(chains[i]) < first && (found == chains.size() || lastWord(chains[i]) > lastWord(chains[found])))
      found = i;
  return found;
}

// The column before may have notes or pictures with small text below it. Where a sentence goes on, it may have begun
// before their captions, too.
// `open`: the chains behind which a paragraph may go on.
bool addToChain(std::vector<VNKStoryChain>& chains, const std::set<std::size_t, std::greater<>>& open,
                VNKStoryPart& part, std::size_t& added) {
  if (!part.frame() && vnkDocIsFromBrowser(part.page->page->doc)) {
    added = findDrawnBefore(chains, part);
    if (added == chains.size() || chains[added].back().frame()) return false;
    const Flow flow = flowOf(chains[added].back(), part);
    part.continues = flow.para;
    if (flow.linked) chains[added].push_back(part);
    return flow.linked;
  }
  const bool goesOn = part.page->lines[part.get().lines.front()].lower;
  bool passed = false;
  for (std::size_t at = chains.size(); at > 0;) {
    const auto next = passed ? open.upper_bound(at) : open.end();
    if (passed && next == open.end()) return false;
    at = passed ? *next : at - 1;
    VNKStoryChain* chain = &chains[at];
    const VNKStoryPart& last = chain->back();
    const double size = last.page->lines[last.get().lines.back()].size;
    const bool stored = last.frame() && part.frame();
    if (stored ? last.frame()->next != part.frame()->id
               : last.frame() || part.frame() || size < kNotes * part.page->lines[part.get().lines.front()].size)
      continue;
    const Flow flow = flowOf(last, part);
    const bool linked = passed ? flow.para : flow.linked;
    if (!linked && goesOn) {
      passed = true;
      continue;
    }
    part.continues = flow.para;
    if (linked) chain->push_back(part);
    added = at;
    return linked;
  }
  return false;
}

bool isFull(const VNKStoryPart& part) {
  const VNKGalley& galley = part.get();
  return roomBelow(galley) < kLineLeft * part.page->lines[galley.lines.back()].size;
}

// Text may also go on above its first frame, or in a column before that.
void joinStored(std::vector<VNKStoryChain>& chains) {
  for (auto chain = chains.begin(); chain != chains.end();) {
    VNKStoryPart& first = chain->front();
    const auto endsBefore = [&](const VNKStoryChain& each) {
      const VNKStoryPart& last = each.back();
      return &each != &*chain && last.frame() && last.frame()->next == first.frame()->id &&
             first.frame()->previous == last.frame()->id;
    };
    const auto before = first.frame() ? std::ranges::find_if(chains, endsBefore) : chains.end();
    const Flow flow = before == chains.end() ? Flow() : flowOf(before->back(), first);
    if (!flow.linked) {
      ++chain;
      continue;
    }
    first.continues = flow.para;
    before->insert(before->end(), chain->begin(), chain->end());
    chain = chains.erase(chain);
  }
}

}  // namespace

std::vector<VNKStoryChain> vnkPageFindChains(const std::shared_ptr<const VNKPage>& page) {
  std::vector<VNKStoryChain> chains;
  std::set<std::size_t, std::greater<>> open;
  for (std::uint32_t i = 0; i < page->galleys.size(); ++i) {
    VNKStoryPart part{page, i};
    std::size_t at = 0;
    if (!addToChain(chains, open, part, at)) {
      at = chains.size();
      chains.push_back({part});
    }
    if (part.frame() || isWide(*page, part.get()))
      open.insert(at);
    else
      open.erase(at);
  }
  joinStored(chains);
  return chains;
}

std::pair<VNKStoryChain, VNKStoryChain> vnkPartGetColumns(const VNKStoryPart& part) {
  for (const VNKStoryChain& chain : vnkPageFindChains(part.page)) {
    const auto at =
        std::find_if(chain.begin(), chain.end(), [&](const VNKStoryPart& each) { return each.galley == part.galley; });
    if (at != chain.end()) return {VNKStoryChain(chain.begin(), at), VNKStoryChain(at + 1, chain.end())};
  }
  return {};
}

// Pages may have been moved since the link was stored.
int VNKChainFollower::pageOfLink(const VNKStoryPart& part, bool behind) const {
  const int index = dkDocFindPageByGID(doc_, part.link(behind));
  return index >= 0 ? index : dkDocFindPage(doc_, behind ? part.frame()->nextPage : part.frame()->previousPage);
}

// The frame on another page that text may go on in behind a chain, or come from before it.
bool VNKChainFollower::findBeside(const VNKStoryChain& chain, bool behind, VNKStoryPart& part) const {
  const VNKStoryPart& end = behind ? chain.back() : chain.front();
  const std::int64_t id = end.link(behind);
  const int own = dkDocFindPage(doc_, end.page->page->ref);
  if (endsThere(end, behind) || (!id && own + 1 == (behind ? dkDocGetPageCount(doc_) : 1))) return false;
  if (!id && !(isMain(*end.page, end.get(), end.page->mainSize) && isOutermost(*end.page, end.galley, behind)))
    return false;
  const int index = id ? pageOfLink(end, behind) : own + (behind ? 1 : -1);
  DKPage* page = own < 0 || index == own ? nullptr : dkDocGetPage(doc_, index);
  if (!page || (id && dkPageHasEmptyFrame(page, id))) return false;
  part = {read_(page), 0};
  const std::vector<VNKGalley>& galleys = part.page->galleys;
  const auto named = std::find_if(galleys.begin(), galleys.end(),
                                  [id](const VNKGalley& each) { return id && each.frame && each.frame->id == id; });
  const int galley =
      named != galleys.end() ? static_cast<int>(named - galleys.begin()) : vnkPageMainGalley(*part.page, !behind);
  // Where the frame that it names is no more, its text may have moved to this page.
  if (galley < 0 || (id && named == galleys.end() && !isOutermost(*end.page, end.galley, behind))) return false;
  part.galley = static_cast<std::uint32_t>(galley);
  if (part.frame() && named == galleys.end()) {
    const std::int64_t back = part.link(!behind);
    if (id || (back && pageOfLink(part, !behind) != own)) return false;  // it leads elsewhere
  }
  const bool known =
      std::any_of(chain.begin(), chain.end(), [&](const VNKStoryPart& each) { return each.page == part.page; });
  return !known;
}

bool VNKChainFollower::addBefore(VNKStoryChain& chain, bool& open) const {
  VNKStoryPart part;
  open = false;
  if (!findBeside(chain, false, part)) return false;
  const Flow flow = flowOf(part, chain.front());
  open = flow.linked;
  if (!flow.para) return false;
  chain.front().continues = flow.para;
  const VNKStoryChain columns = vnkPartGetColumns(part).first;
  if (!columns.empty()) part.continues = flowOf(columns.back(), part).para;
  chain.push_front(part);
  chain.insert(chain.begin(), columns.begin(), columns.end());
  return true;
}

// `add`: else it only looks.
bool VNKChainFollower::addBehind(VNKStoryChain& chain, VNKStoryEnds& open, bool add) const {
  VNKStoryPart part;
  open.behind = open.para = false;
  if (!findBeside(chain, true, part)) return false;
  const VNKStoryPart& last = chain.back();
  const Flow flow = flowOf(last, part);
  // A full page hands on what is typed on it, also where a paragraph ends with it.
  open.behind = flow.linked;
  const bool known = last.link(true) || part.link(false);
  if (!flow.para && !(flow.linked && (known || isFull(last)))) return false;
  open.para = flow.para;
  if (!add) return false;
  part.continues = flow.para;
  chain.push_back(part);
  const VNKStoryChain columns = vnkPartGetColumns(part).second;
  chain.insert(chain.end(), columns.begin(), columns.end());
  return true;
}

VNKStoryEnds VNKChainFollower::Find(VNKStoryChain& chain) const {
  VNKStoryEnds open;
  for (int i = 0; i < kPagesFollowed && addBefore(chain, open.before); ++i) continue;
  FindBehind(chain, open);
  return open;
}

void VNKChainFollower::FindBehind(VNKStoryChain& chain, VNKStoryEnds& open) const {
  const auto own = static_cast<std::ptrdiff_t>(chain.size());
  int pages = 0;
  while (addBehind(chain, open, pages < kPagesFollowed)) ++pages;
  if (!open.para) return;
  // It ends with a paragraph, where there is one that ends with its page.
  for (auto part = chain.end(); part-- != chain.begin() + own;) {
    if (part->continues || part->page == std::prev(part)->page) continue;
    chain.erase(part, chain.end());
    open.para = false;
    return;
  }
}
