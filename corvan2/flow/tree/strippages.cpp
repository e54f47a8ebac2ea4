#include "corvan2/flow/tree/strippages.h"

#include <algorithm>
#include <map>
#include <span>
#include <utility>

#include "corvan2/flow/tree/fixedplaces.h"
#include "corvan2/flow/tree/overlays.h"
#include "corvan2/flow/tree/textcolumns.h"
#include "corvan2/flow/tree/treemoves.h"
#include "corvan2/page/basics/pagetags.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "global/vnkerror.h"

namespace {

constexpr double kSame = 1.5;  // points

// Whether a short line that stands by itself has only smaller text below it: footnotes, which go with the lines of
// their signs.
bool hasNotes(const VNKStripPage& page) {
  constexpr double kShort = 0.45, kLeast = 20, kThin = 3, kSmaller = 0.95;  // of the paper; points; times
  constexpr double kNumber = 4;                                             // ems that the number of a page has at most
  const std::vector<const VNKNode*> texts = vnkNodeGetTexts(*page.tree.root);
  std::map<long, double> widths;  // by size in quarters of points
  for (const VNKNode* text : texts) widths[std::lround(4 * text->size)] += text->box.width();
  if (widths.empty()) return false;
  const auto less = [](const auto& a, const auto& b) { return a.second < b.second; };
  const double usual = static_cast<double>(std::ranges::max_element(widths, less)->first) / 4;
  bool found = false;
  vnkNodeForEach(*page.tree.root, [&](const VNKNode& rule) {
    if (rule.kind != VNKNodeKind::Drawn || rule.box.height() > kThin || rule.box.width() < kLeast ||
        rule.box.width() > kShort * page.tree.root->box.width() || vnkDrawnTouchesOthers(*page.tree.root, rule, kSame))
      return;
    bool any = false, smaller = true;
    for (const VNKNode* text : texts) {
      if (text->box.top > rule.box.bottom + kThin) continue;
      any |= text->box.left < rule.box.right;
      smaller &= text->size < kSmaller * usual || text->box.width() < kNumber * text->size;
    }
    found |= any && smaller;
  });
  return found;
}

}  // namespace

bool vnkDocHasStrip(DKDoc* doc) {
  return dkDocGetPageCount(doc) > 1 || vnkDocIsFromBrowser(doc);
}

// `/VNKCut [top foot white first last gap ...]`: where text begins and ends, what it leaves above notes, whether the
// first or last line of a paragraph may stand by itself (0 or 1), and how far the first thing of each column stood
// below the last one before it; null where nobody knows.
const DKName kCut = dkNameCreate("VNKCut");

// Whether most of two pages is the same, such as letters to many people. A page that text has gone on to may have
// little more than its head.
static bool areVersions(const VNKPageTree& page, const VNKPageTree& other, bool figures = false) {
  constexpr std::ptrdiff_t kFewest = 10;  // lines
  const std::vector<const VNKNode*> own = vnkNodeGetTexts(*page.root), others = vnkNodeGetTexts(*other.root);
  const auto same = std::ranges::count_if(own, [&](const VNKNode* text) {
    return std::ranges::any_of(others, [&](const VNKNode* each) {
      return vnkTextIsOnBothPages(*text, *each) && (!figures || vnkTextGetLetters(*text) == vnkTextGetLetters(*each));
    });
  });
  return same >= kFewest && 2 * same > std::ssize(own);
}

static bool isInBox(const VNKNode& node) {
  const VNKNode* up = node.up;
  while (up->up && up->kind != VNKNodeKind::Card) up = up->up;
  return up->up != nullptr;
}

// Whether text of a page goes on beside itself, as in papers: this one, or any. What stands beside each other in a box
// are cells.
static bool hasColumns(const VNKPageTree& tree, const VNKNode* text = nullptr) {
  constexpr std::size_t kLeast = 6;  // lines
  constexpr double kSameWidth = 0.05;
  const auto holds = [text](const VNKNode* column) {
    const VNKNode* up = text;
    while (up && up != column) up = up->up;
    return up == column;
  };
  bool found = false;
  vnkNodeForEach(*tree.root, [&](const VNKNode& node) {
    if (node.kind != VNKNodeKind::Row || isInBox(node)) return;
    const VNKNode* before = nullptr;
    for (const auto& kid : node.kids) {
      if (kid->kind != VNKNodeKind::Stack || vnkNodeGetTexts(*kid).size() < kLeast) continue;
      const double width = kid->box.width();
      found |= before && std::fabs(before->box.width() - width) < kSameWidth * width &&
               (!text || holds(before) || holds(kid.get()));
      before = kid.get();
    }
  });
  return found;
}

// Whether a browser has printed texts on two pages though its source has them once, as it does with heads of tables.
static bool isPrintedAgain(DKPage* page, DKPage* before, const std::unordered_set<const DKVisual*>& texts) {
  std::unordered_set<const DKDict*> elements;
  for (const auto& [text, own] : vnkPageReadTags(before)) elements.insert(own.back());
  const auto tags = vnkPageReadTags(page);
  return std::ranges::any_of(texts, [&](const DKVisual* text) {
    const auto own = tags.find(text);
    return own != tags.end() && elements.contains(own->second.back());
  });
}

// Text begins below the head of a table that goes on from the page before.
static void findTableHead(VNKStripPage& page, const VNKStripPage& before, std::unordered_set<const DKVisual*>& fixed) {
  std::unordered_set<const DKVisual*> head = fixed;
  const std::optional<double> foot = vnkTreeAddTableHead(page.page, page.tree, head, before.tree);
  if (!foot) return;
  if (vnkDocIsFromBrowser(page.page->doc)) {
    std::unordered_set<const DKVisual*> own = head;
    std::erase_if(own, [&fixed](const DKVisual* each) { return fixed.contains(each); });
    if (!isPrintedAgain(page.page, before.page, own)) return;
    page.top = foot;
  }
  page.head = true;
  fixed = std::move(head);
}

VNKStripPages::VNKStripPages(DKPage* first, int behind, const DKVisual* text,
                             const std::unordered_set<const DKVisual*>& edited) {
  DKDoc* doc = first->doc;
  const int at = dkDocFindPage(doc, first->ref), count = dkDocGetPageCount(doc);
  const int end = std::min(count, at + 1 + behind);
  more = end < count;
  browser = vnkDocIsFromBrowser(doc);
  for (int i = at; i < end; ++i) {
    DKPage* page = dkDocGetPage(doc, i);
    if (!page) {
      vnkErrorClear();
      break;
    }
    all.push_back({page, {}});
  }
  before = at > 0 ? dkDocGetPage(doc, at - 1) : nullptr;
  // The first one may be a title page, and the last one empty.
  std::vector<std::unordered_set<const DKVisual*>> fixed(all.size());
  if (browser) {
    std::vector<DKPage*> pages;
    if (before) pages.push_back(before);
    for (const VNKStripPage& each : all) pages.push_back(each.page);
    fixed = vnkPagesFindOverlays(pages);
    if (before) fixed.erase(fixed.begin());
  }
  for (std::size_t i = 0; i < all.size(); ++i) all[i].tree = vnkPageMakeTree(all[i].page, fixed[i]);
  // Text goes on to a new page before an empty one, which its author left so.
  const auto isEmpty = [](const VNKStripPage& page) { return page.tree.root->kids.empty(); };
  if (const auto empty = std::find_if(all.begin() + (all.empty() ? 0 : 1), all.end(), isEmpty); empty != all.end()) {
    all.erase(empty, all.end());
    more = false;
  }
  hasOtherNotes_ = std::ranges::any_of(all, hasNotes);
  std::optional<VNKPageTree> treeBefore;
  if (before) treeBefore = vnkPageMakeTree(before);
  // A letter to somebody else is no part of this one, and each table of a book has its page.
  if (treeBefore && !all.empty() && areVersions(*treeBefore, all.front().tree)) {
    tables_ |= browser || !areVersions(*treeBefore, all.front().tree, true);
    treeBefore.reset();
  }
  for (std::size_t i = 1; i < all.size(); ++i) {
    if (dkDictGetArray(all[i].page->dict, kCut) || !areVersions(all[i - 1].tree, all[i].tree)) continue;
    tables_ |= browser || !areVersions(all[i - 1].tree, all[i].tree, true);
    all.erase(all.begin() + static_cast<std::ptrdiff_t>(i), all.end());
    more = false;
  }
  for (std::size_t i = 0; i < all.size(); ++i) {
    std::vector<const VNKPageTree*> others;
    if (i > 0) others.push_back(&all[i - 1].tree);
    if (i + 1 < all.size()) others.push_back(&all[i + 1].tree);
    if (i == 0 && treeBefore) others.push_back(&*treeBefore);
    fixed[i].merge(vnkPageFindFixed(all[i].page, all[i].tree, others, edited));
    if (i > 0) vnkTreeAddKnown(all[i].tree, fixed[i], all[i - 1].tree, fixed[i - 1]);
    if (!browser) vnkTreeAddFirstRow(all[i].tree, fixed[i]);
  }
  for (std::size_t i = 1; i < all.size(); ++i) findTableHead(all[i], all[i - 1], fixed[i]);
  if (treeBefore && !all.empty()) findLineBefore(*treeBefore);
  for (std::size_t i = 0; i < all.size(); ++i) {
    if (fixed[i].empty()) continue;
    feetTop = std::max(feetTop, vnkTreeFindFeetTop(all[i].tree, fixed[i]));
    all[i].tree = vnkPageMakeTree(all[i].page, fixed[i]);
  }
  if (!browser && text) readColumns(text, fixed);
  if (!browser && !HasColumns()) findOuterMargins();
}

// How far aside a page has its text: all of it, as lines and grounds tell that are as wide as on another one.
static double findAside(const VNKPageTree& page, const VNKPageTree& other) {
  constexpr double kWide = 0.3, kSame = 0.5;  // of the paper; points
  constexpr int kFewest = 3;
  const auto findLeft = [](const VNKPageTree& tree) {
    double left = HUGE_VAL;
    for (const VNKNode* text : vnkNodeGetTexts(*tree.root)) left = std::min(left, text->box.left);
    return left;
  };
  const double aside = findLeft(page) - findLeft(other);
  int found = 0;
  vnkNodeForEach(*page.root, [&](const VNKNode& node) {
    const bool wide = !node.visuals.empty() && node.box.width() > kWide * page.root->box.width();
    vnkNodeForEach(*other.root, [&](const VNKNode& each) {
      found += wide && !each.visuals.empty() && std::fabs(each.box.width() - node.box.width()) < kSame &&
               std::fabs(node.box.left - each.box.left - aside) < kSame;
    });
  });
  return found < kFewest ? 0 : aside;
}

// Books have another margin on left pages than on right ones.
void VNKStripPages::findOuterMargins() {
  constexpr double kLeast = 4;  // points
  for (std::size_t i = 1; i < all.size() && std::fabs(outer_) < kLeast; i += 2)
    outer_ = findAside(all[i].tree, all.front().tree);
  if (std::fabs(outer_) < kLeast) outer_ = 0;
  for (std::size_t i = 1; i < all.size(); i += 2) all[i].left = outer_;
}

namespace {

// The columns that pages have together.
struct Places {
  std::vector<double> lefts{0}, middles{0};

  explicit Places(std::span<const VNKTextPage> pages) {
    for (const VNKTextPage& page : pages) {
      if (page.columns.size() <= lefts.size()) continue;
      lefts.clear();
      middles.clear();
      for (const VNKReadColumn& column : page.columns) {
        lefts.push_back(column.left);
        middles.push_back(column.left + column.width / 2);
      }
    }
  }
  // Signs of items and wide pictures may hang out of it.
  auto Find(const VNKTextPage& page, std::size_t place) const {
    return std::ranges::find_if(page.columns, [&](const VNKReadColumn& each) {
      return lefts.size() < 2 || (each.left < middles[place] && each.left + each.width > middles[place]);
    });
  }
  bool HasAllOf(const VNKTextPage& page) const {
    std::size_t known = 0;
    for (std::size_t i = 0; i < lefts.size(); ++i) known += Find(page, i) != page.columns.end();
    return known > 0 && known >= page.columns.size();
  }
};

// Lines keep their ends when they go to another column. Few may all be short.
bool areAsWide(std::span<const VNKTextPage> pages) {
  constexpr std::size_t kMany = 8;  // lines
  constexpr double kSameWidth = 0.12;
  double least = HUGE_VAL, most = 0;
  for (const VNKTextPage& page : pages)
    for (const VNKReadColumn& column : page.columns)
      if (column.lines >= kMany) least = std::min(least, column.width), most = std::max(most, column.width);
  return most < least || most - least < kSameWidth * most;
}

// How many pages have their text in the same columns as the first one.
std::size_t countAlike(std::span<const VNKTextPage> pages) {
  std::size_t count = pages.size();
  while (count > 0) {
    const std::span<const VNKTextPage> alike = pages.first(count);
    const Places places(alike);
    const auto isUnlike = [&places](const VNKTextPage& page) { return !places.HasAllOf(page); };
    const auto unlike = static_cast<std::size_t>(std::ranges::find_if(alike, isUnlike) - alike.begin());
    if (unlike == count && (places.lefts.size() < 2 || areAsWide(alike))) break;
    count = std::min(unlike, count - 1);
  }
  return count;
}

// Whether a page has running texts beside each other, however they are drawn.
bool hasTextsBeside(DKPage* page) {
  constexpr std::size_t kLeast = 12;  // lines
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  const auto isLong = [](const VNKGalley& text) { return text.lines.size() >= kLeast && !text.cell && !text.running; };
  return std::ranges::any_of(read->galleys, [&](const VNKGalley& one) {
    return isLong(one) && std::ranges::any_of(read->galleys, [&](const VNKGalley& other) {
             return isLong(other) && rectOverlapY(one.box, other.box) && !rectOverlapX(one.box, other.box);
           });
  });
}

}  // namespace

// Each column of running text becomes a page of its own, and footnotes are no text.
void VNKStripPages::readColumns(const DKVisual* text, const std::vector<std::unordered_set<const DKVisual*>>& fixed) {
  std::vector<VNKTextPage> read;
  for (const VNKStripPage& page : all) read.push_back(vnkPageReadColumns(page.page));
  const std::size_t alike = countAlike(read);
  if (alike < read.size()) {
    if (alike == 0 || Places(std::span(read).first(alike)).lefts.size() < 2) {
      hasOtherColumns_ = std::ranges::any_of(all, [](const VNKStripPage& each) { return hasTextsBeside(each.page); });
      return;
    }
    read.resize(alike);
    all.resize(alike);
    more = false;
    ends = true;
  }
  const Places places(read);
  const std::vector<double>& lefts = places.lefts;
  bool any = false;
  for (const VNKTextPage& page : read) {
    any |= !page.notes.empty();
    across |= std::ranges::any_of(page.notes, [](const VNKFootnote& note) { return !note.column; });
    filled |= page.filled;
    loneFirst |= page.loneFirst;
    loneLast |= page.loneLast;
    if (page.last.base - page.last.down < last.base - last.down) last = page.last;
  }
  if (lefts.size() < 2 && !any) return;
  for (const VNKTextPage& page : read) lowest = std::min(lowest, page.lowest);
  std::vector<VNKStripPage> parts;
  std::vector<std::vector<const VNKFootnote*>> feet;
  for (std::size_t i = 0; i < all.size(); ++i) {
    for (std::size_t place = 0; place < lefts.size(); ++place) {
      const auto column = places.Find(read[i], place);
      const bool found = column != read[i].columns.end();
      const auto number = static_cast<std::size_t>(column - read[i].columns.begin());
      const bool last = parts.size() % lefts.size() + 1 == lefts.size();
      std::unordered_set<const DKVisual*> others = fixed[i];
      others.insert(read[i].running.begin(), read[i].running.end());
      for (const auto& [visual, node] : all[i].tree.nodes)
        if (lefts.size() > 1 && !(found && column->things.contains(visual))) others.insert(visual);
      std::vector<const VNKFootnote*>& own = feet.emplace_back();
      for (const VNKFootnote& note : read[i].notes) {
        others.insert(note.things.begin(), note.things.end());
        if (across ? last : found && note.column == number) own.push_back(&note);
      }
      parts.push_back({all[i].page, vnkPageMakeTree(all[i].page, others)});
      parts.back().left = lefts[place];
      if (found) parts.back().under = column->under;
    }
  }
  auto first = std::ranges::find_if(parts, [text](const VNKStripPage& page) { return page.tree.Find(text); });
  const auto holds = [text](const VNKFootnote* note) { return note->things.contains(text); };
  for (std::size_t i = 0; i < feet.size() && first == parts.end(); ++i)
    if (std::ranges::any_of(feet[i], holds)) first = parts.begin() + static_cast<std::ptrdiff_t>(i);
  if (first == parts.end()) return;
  columns = static_cast<int>(lefts.size());
  hasOtherNotes_ = false;
  edited = static_cast<int>((first - parts.begin()) % columns);
  feet.erase(feet.begin(), feet.begin() + (first - parts.begin() - edited));
  parts.erase(parts.begin(), first - edited);
  all = std::move(parts);
  for (std::size_t i = 0; i < all.size(); ++i) notes.Add(all[i].page, static_cast<int>(i), feet[i]);
}

int VNKStripPages::NotesOf(int page) const {
  return across ? page + ((static_cast<int>(all.size()) - 1 - page) % columns + columns) % columns : page;
}

double VNKStripPages::TopOf(int page) const {
  if (page >= std::ssize(all) && HasColumns()) return top;
  return (*this)[std::min(page, static_cast<int>(all.size()) - 1)].top.value_or(top);  // new ones are like the last
}

double VNKStripPages::FootOf(int page) const {
  const std::optional<double> top = notes.TopOf(NotesOf(page));
  return top ? *top + whiteAboveNotes : foot;
}

double VNKStripPages::LeftOf(int page) const {
  if (page >= std::ssize(all) && !HasColumns()) return page % 2 ? outer_ : 0;
  while (page >= std::ssize(all)) page -= columns;
  return (*this)[page].left;
}

std::vector<double> VNKStripPages::GetHeights() const {
  std::vector<double> heights;
  for (int i = 0; i <= std::ssize(all); ++i) heights.push_back(HeightOf(i));
  return heights;
}

// The page before is full, too.
void VNKStripPages::findLineBefore(const VNKPageTree& tree) {
  const VNKPageTree* next = &all.front().tree;
  const std::unordered_set<const DKVisual*> fixed = vnkPageFindFixed(before, tree, {&next, 1});
  for (const VNKNode* text : vnkNodeGetTexts(*tree.root))
    if (!fixed.contains(text->visuals.front()) && text->base < lineBefore.base)
      lineBefore = {text->base, text->size, browser ? std::nullopt : vnkTextGetReach(*text)};
}

bool VNKStripPages::GoesOn(const VNKNode& text) const {
  const VNKPageTree& tree = GetEdited();
  if (isInBox(text)) return false;
  return HasColumns() || hasColumns(tree, &text) || (all.size() > 1 && VNKTreeMoves(tree).IsFull());
}

int VNKStripPages::FindPage(const DKPage* page, double x) const {
  constexpr double kOut = 12;  // points
  int found = -1;
  for (int i = 0; i < std::ssize(all); ++i) {
    const VNKStripPage& each = (*this)[i];
    if (each.page == page && (!HasColumns() || each.left < x + kOut)) found = i;
  }
  return found;
}

void VNKStripPages::ReadCut(VNKStripHabits& habits) {
  constexpr int kGaps = 5;
  for (int i = 0; i < std::ssize(all); ++i) {
    const DKArray* note = dkDictGetArray((*this)[i].page->dict, kCut);
    if (static_cast<int>(dkArrayGetCount(note)) != kGaps + columns) continue;
    top = dkArrayGet(note, 0).asReal();
    foot = dkArrayGet(note, 1).asReal();
    whiteAboveNotes = dkArrayGet(note, 2).asReal();
    habits.first |= dkArrayGet(note, 3).asReal() > 0;
    habits.last |= dkArrayGet(note, 4).asReal() > 0;
    if (const DKObj gap = dkArrayGet(note, static_cast<std::uint32_t>(kGaps + i % columns)); gap.isNumber())
      (*this)[i].gap = gap.asReal();
  }
}

void VNKStripPages::NoteCut(DKPage* page, const VNKStripHabits& habits,
                            std::span<const std::optional<double>> gaps) const {
  DKArray* note = dkArrayCreate(page->doc, page->doc->pool);
  const auto add = [note](std::optional<double> each) {
    dkArrayAppend(note, each ? DKObj(std::round(1e4 * *each) / 1e4) : DKObj());
  };
  for (const double each : {top, foot, whiteAboveNotes, habits.first ? 1.0 : 0, habits.last ? 1.0 : 0}) add(each);
  for (const std::optional<double> each : gaps) add(each);
  dkDictPut(page->dict, kCut, DKObj(note));
}

bool VNKStripPages::MayBeStrip() const {
  const auto isUnlike = [this](const VNKStripPage& page) {
    const Rect &own = page.tree.root->box, &first = all.front().tree.root->box;
    return page.page->rotation != 0 || std::fabs(own.width() - first.width()) >= kSame ||
           std::fabs(own.height() - first.height()) >= kSame;
  };
  return !all.empty() && !hasOtherNotes_ && !hasOtherColumns_ && !tables_ && std::ranges::none_of(all, isUnlike) &&
         (browser || HasColumns() ||
          std::ranges::none_of(all, [](const VNKStripPage& page) { return hasColumns(page.tree); }));
}
