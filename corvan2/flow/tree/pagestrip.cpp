#include "corvan2/flow/tree/pagestrip.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "corvan2/flow/tree/fixedplaces.h"
#include "corvan2/flow/tree/textcolumns.h"
#include "corvan2/page/basics/blocks.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"

namespace {

constexpr double kSame = 1.5;      // points
constexpr double kSameSize = 0.1;  // points
constexpr double kMiddle = 0.35;   // ems from the baseline to the middle of a line with its leading

bool isNear(double a, double b) {
  return std::fabs(a - b) < kSame;
}

double widthOfFirstWord(const VNKNode& text) {
  std::optional<double> begin;
  double end = 0;
  bool over = false;
  for (const DKVisual* each : text.visuals) {
    if (each->kind != DKVisualKind::Text) continue;
    const auto* shown = static_cast<const DKText*>(each);
    dkTextForEachChar(shown, [&](const DKPlacedChar& c) {
      const double left = dkPointTransform({c.pen.x, 0}, c.matrix).x;
      const istr said = dkTextOfCode(shown->font, c.code, c.length);
      if (begin && (said == u" " || left > end + kDKLeastBlank * text.size)) over = true;
      if (over || said == u" ") return;
      if (!begin) begin = left;
      end = dkPointTransform({c.next.x, 0}, c.matrix).x;
    });
  }
  return begin ? end - *begin : 0;
}

// Pictures, signs and level rules stay whole, and so do drawings without anything on them, unless a browser made them.
bool isCut(const DKVisual* visual, const Rect& box, bool isGround) {
  constexpr double kLeast = 20;  // points
  const bool upright = box.width() < kVNKNodeThin && box.height() > 2 * box.width();
  return visual->kind != DKVisualKind::Image && (upright || (isGround && box.height() > kLeast));
}

// Where the lines end that begin near a text, of its letters.
double findRight(const VNKNode& text) {
  constexpr double kNear = 8;  // ems
  double right = text.box.right;
  if (text.up)
    for (const auto& kid : text.up->kids)
      if (kid->kind == VNKNodeKind::Text && std::fabs(kid->size - text.size) < 0.05 * text.size &&
          std::fabs(kid->box.left - text.box.left) < kNear * text.size)
        right = std::max(right, kid->box.right);
  return right;
}

// Whether a line belongs to a table or a border.
bool touchesOthers(const VNKNode& root, const VNKNode& rule) {
  Rect around = rule.box;
  rectGrow(around, kSame, kSame);
  bool touches = false;
  vnkNodeForEach(root, [&](const VNKNode& node) {
    touches |= &node != &rule && node.up && node.kind != VNKNodeKind::Text && !node.visuals.empty() &&
               rectOverlap(node.box, around);
  });
  return touches;
}

// Whether a short line that stands by itself has only smaller text below it: footnotes, which go with the lines of
// their signs.
bool hasNotes(const VNKPageStrip::Page& page) {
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
        rule.box.width() > kShort * page.tree.root->box.width() || touchesOthers(*page.tree.root, rule))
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

bool isRule(const VNKStripThing& thing) {
  return thing.kind == VNKStripKind::Whole && vnkIsLevelLine({-thing.from, thing.left, -thing.to, thing.right});
}

// The line above a text in its stack, perhaps behind the number of its paragraph; nullptr without any.
const VNKNode* findLineAbove(const VNKNode& text) {
  constexpr double kNumber = 3;  // ems
  if (!text.up || text.up->kind != VNKNodeKind::Stack) return nullptr;
  const std::size_t place = text.PlaceInUp();
  const VNKNode* above = place > 0 ? text.up->kids[place - 1].get() : nullptr;
  if (above && above->kind == VNKNodeKind::Row && above->kids.size() == 2 &&
      above->kids.front()->kind == VNKNodeKind::Text && above->kids.front()->box.width() < kNumber * text.size)
    above = above->kids.back().get();
  return above && above->kind == VNKNodeKind::Text ? above : nullptr;
}

}  // namespace

bool vnkDocHasStrip(DKDoc* doc) {
  return dkDocGetPageCount(doc) > 1 || vnkDocIsFromBrowser(doc);
}

// Whether most of two pages is the same, such as letters to many people.
static bool areVersions(const VNKPageTree& page, const VNKPageTree& other) {
  constexpr std::ptrdiff_t kFewest = 10;  // lines
  const std::vector<const VNKNode*> own = vnkNodeGetTexts(*page.root), others = vnkNodeGetTexts(*other.root);
  const auto same = std::ranges::count_if(own, [&others](const VNKNode* text) {
    return std::ranges::any_of(others, [text](const VNKNode* each) { return vnkTextIsOnBothPages(*text, *each); });
  });
  return same >= kFewest && 2 * same > std::ssize(own);
}

static bool isInBox(const VNKNode& node) {
  const VNKNode* up = node.up;
  while (up->up && up->kind != VNKNodeKind::Card) up = up->up;
  return up->up != nullptr;
}

// What stands beside each other in a box are cells.
bool vnkTreeHasColumns(const VNKPageTree& tree) {
  constexpr std::size_t kLeast = 6;  // lines
  constexpr double kSameWidth = 0.05;
  bool found = false;
  vnkNodeForEach(*tree.root, [&](const VNKNode& node) {
    if (node.kind != VNKNodeKind::Row || isInBox(node)) return;
    double width = 0;
    for (const auto& kid : node.kids) {
      if (kid->kind != VNKNodeKind::Stack || vnkNodeGetTexts(*kid).size() < kLeast) continue;
      found |= width > 0 && std::fabs(kid->box.width() - width) < kSameWidth * width;
      width = kid->box.width();
    }
  });
  return found;
}

VNKPageStrip::VNKPageStrip(DKPage* first, int behind, const DKVisual* text) {
  DKDoc* doc = first->doc;
  const int at = dkDocFindPage(doc, first->ref), count = dkDocGetPageCount(doc);
  const int end = std::min(count, at + 1 + behind);
  more_ = end < count;
  habits_.feet = browser_ = vnkDocIsFromBrowser(doc);
  for (int i = at; i < end; ++i) {
    DKPage* page = dkDocGetPage(doc, i);
    if (!page) {
      vnkErrorClear();
      break;
    }
    pages_.push_back({page, vnkPageMakeTree(page)});
  }
  notes_ = std::ranges::any_of(pages_, hasNotes);
  for (std::size_t i = 1; i < pages_.size(); ++i) versions_ |= areVersions(pages_[i - 1].tree, pages_[i].tree);
  // The first one may be a title page, and the last one empty.
  std::vector<std::unordered_set<const DKVisual*>> fixed;
  std::optional<VNKPageTree> before;
  pageBefore_ = at > 0 ? dkDocGetPage(doc, at - 1) : nullptr;
  if (pageBefore_) before = vnkPageMakeTree(pageBefore_);
  if (before && !pages_.empty()) versions_ |= areVersions(*before, pages_.front().tree);
  for (std::size_t i = 0; i < pages_.size(); ++i) {
    std::vector<const VNKPageTree*> others;
    if (i > 0) others.push_back(&pages_[i - 1].tree);
    if (i + 1 < pages_.size()) others.push_back(&pages_[i + 1].tree);
    if (i == 0 && before) others.push_back(&*before);
    fixed.push_back(vnkPageFindFixed(pages_[i].page, pages_[i].tree, others));
  }
  if (before && !pages_.empty()) findLineBefore(*before);
  for (std::size_t i = 0; i < pages_.size(); ++i) {
    if (fixed[i].empty()) continue;
    feetTop_ = std::max(feetTop_, vnkTreeFindFeetTop(pages_[i].tree, fixed[i]));
    pages_[i].tree = vnkPageMakeTree(pages_[i].page, fixed[i]);
  }
  if (!browser_ && text) readColumns(text, fixed);
}

// Lines keep their ends when they go to another column. Few may all be short.
static bool areAsWide(const std::vector<VNKTextPage>& pages) {
  constexpr std::size_t kMany = 8;  // lines
  constexpr double kSameWidth = 0.12;
  double least = HUGE_VAL, most = 0;
  for (const VNKTextPage& page : pages)
    for (const VNKReadColumn& column : page.columns)
      if (column.lines >= kMany) least = std::min(least, column.width), most = std::max(most, column.width);
  return most < least || most - least < kSameWidth * most;
}

// Each column of running text becomes a page of its own, and footnotes are no text.
void VNKPageStrip::readColumns(const DKVisual* text, const std::vector<std::unordered_set<const DKVisual*>>& fixed) {
  constexpr double kSameColumn = 12;  // points
  std::vector<VNKTextPage> read;
  std::vector<double> lefts{0};
  bool any = false;
  for (const Page& page : pages_) {
    const VNKTextPage& own = read.emplace_back(vnkPageReadColumns(page.page));
    any |= !own.notes.empty();
    across_ |= std::ranges::any_of(own.notes, [](const VNKFootnote& note) { return !note.column; });
    if (own.columns.size() <= lefts.size()) continue;
    lefts.clear();
    for (const VNKReadColumn& column : own.columns) lefts.push_back(column.left);
  }
  if ((lefts.size() < 2 && !any) || (lefts.size() > 1 && !areAsWide(read))) return;
  for (const VNKTextPage& page : read) lowest_ = std::min(lowest_, page.lowest);
  std::vector<Page> columns;
  std::vector<std::vector<const VNKFootnote*>> notes;
  for (std::size_t i = 0; i < pages_.size(); ++i) {
    std::size_t known = 0;
    for (const double left : lefts) {
      const auto column = std::ranges::find_if(read[i].columns, [&](const VNKReadColumn& each) {
        return lefts.size() < 2 || std::fabs(each.left - left) < kSameColumn;
      });
      const bool found = column != read[i].columns.end();
      const auto number = static_cast<std::size_t>(column - read[i].columns.begin());
      const bool last = columns.size() % lefts.size() + 1 == lefts.size();
      std::unordered_set<const DKVisual*> others = fixed[i];
      others.insert(read[i].running.begin(), read[i].running.end());
      for (const auto& [visual, node] : pages_[i].tree.nodes)
        if (lefts.size() > 1 && !(found && column->things.contains(visual))) others.insert(visual);
      std::vector<const VNKFootnote*>& own = notes.emplace_back();
      for (const VNKFootnote& note : read[i].notes) {
        others.insert(note.things.begin(), note.things.end());
        if (across_ ? last : found && note.column == number) own.push_back(&note);
      }
      columns.push_back({pages_[i].page, vnkPageMakeTree(pages_[i].page, others)});
      columns.back().left = left;
      known += found;
      if (found) columns.back().under = column->under;
    }
    if (known < read[i].columns.size() || known == 0) return;
  }
  const auto first = std::ranges::find_if(columns, [text](const Page& page) { return page.tree.Find(text); });
  if (first == columns.end()) return;
  columns_ = static_cast<int>(lefts.size());
  notes_ = false;
  notes.erase(notes.begin(), notes.begin() + (first - columns.begin()));
  columns.erase(columns.begin(), first);
  pages_ = std::move(columns);
  for (std::size_t i = 0; i < pages_.size(); ++i) feet_.Add(pages_[i].page, static_cast<int>(i), notes[i]);
}

// The page at whose foot the notes of a text stand: notes below all columns are those of the last one.
int VNKPageStrip::footOf(int page) const {
  return across_ ? page + ((static_cast<int>(pages_.size()) - 1 - page) % columns_ + columns_) % columns_ : page;
}

double VNKPageStrip::TopOf(int page) const {
  return page < std::ssize(pages_) ? pages_[static_cast<std::size_t>(page)].top.value_or(top_) : top_;
}

double VNKPageStrip::FootOf(int page) const {
  const std::optional<double> notes = feet_.TopOf(footOf(page));
  return notes ? *notes + whiteAboveNotes_ : foot_;
}

double VNKPageStrip::LeftOf(int page) const {
  while (page >= std::ssize(pages_)) page -= columns_;
  return pages_[static_cast<std::size_t>(page)].left;
}

std::vector<double> VNKPageStrip::getHeights() const {
  std::vector<double> heights;
  for (int i = 0; i <= std::ssize(pages_); ++i) heights.push_back(heightOf(i));
  return heights;
}

// The page before is full, too.
void VNKPageStrip::findLineBefore(const VNKPageTree& before) {
  const std::unordered_set<const DKVisual*> fixed = vnkTreeFindSame(before, pages_.front().tree);
  for (const VNKNode* text : vnkNodeGetTexts(*before.root))
    if (!fixed.contains(text->visuals.front()) && text->base < lineBefore_.base) lineBefore_ = {text->base, text->size};
}

bool VNKPageStrip::GoesOn(const VNKNode& text) const {
  const VNKPageTree& tree = pages_.front().tree;
  if (isInBox(text)) return false;
  return HasColumns() || vnkTreeHasColumns(tree) || (pages_.size() > 1 && VNKTreeMoves(tree).IsFull());
}

int VNKPageStrip::FindPage(const DKPage* page, double x) const {
  constexpr double kOut = 12;  // points
  int found = -1;
  for (int i = 0; i < std::ssize(pages_); ++i) {
    const Page& each = pages_[static_cast<std::size_t>(i)];
    if (each.page == page && (!HasColumns() || each.left < x + kOut)) found = i;
  }
  return found;
}

// ---- What stands there

void VNKPageStrip::addGround(const VNKNode& node, DKVisual* visual, int page) {
  Rect box;
  if (!vnkGetDrawnBox(pages_[static_cast<std::size_t>(page)].page, visual, box)) box = node.box;
  const bool cut = isCut(visual, box, browser_ || node.kind != VNKNodeKind::Drawn);
  const double left = LeftOf(page);
  read_.push_back(
      {cut ? VNKStripKind::Ground : VNKStripKind::Whole, box.left - left, box.right - left, -box.top, -box.bottom});
  readItems_.push_back({page, 0, &node, {{page, visual, box}}});
}

void VNKPageStrip::readNode(const VNKNode& node, int page) {
  if (node.kind == VNKNodeKind::Text) {
    const double left = LeftOf(page);
    read_.push_back(
        {VNKStripKind::Line, node.box.left - left, node.box.right - left, -node.base, -node.base, node.size});
    readItems_.push_back({page, 0, &node});
  } else if (node.up) {
    for (DKVisual* each : node.visuals) addGround(node, each, page);
  }
  for (const auto& kid : node.kids) readNode(*kid, page);
}

bool VNKPageStrip::goesOn(const VNKNode& last, const VNKNode& next, double right, double aside) const {
  constexpr double kIndent = 3, kOutdent = 8;  // ems
  const double size = last.size;
  const double indent = next.box.left - aside - last.box.left;
  return std::fabs(next.size - size) < 0.05 * size && indent < kIndent * size && -indent < kOutdent * size &&
         right - last.box.right < widthOfFirstWord(next) + 0.5 * size;
}

// Lines of paragraphs are as high as they stand apart, and all others as most of these.
void VNKPageStrip::findParagraphs() {
  constexpr double kMost = 2;  // ems
  std::map<const VNKNode*, std::size_t> places;
  std::vector<double> leadings;
  std::vector<double> heights(read_.size());
  int paras = 0;
  for (std::size_t i = 0; i < read_.size(); ++i) {
    if (read_[i].kind != VNKStripKind::Line) continue;
    const VNKNode& text = *readItems_[i].node;
    places[&text] = i;
    const VNKNode* above = findLineAbove(text);
    const double leading = above ? above->base - text.base : 0;
    if (above && places.contains(above) && leading < kMost * text.size && leading > 0 &&
        goesOn(*above, text, findRight(text))) {
      const std::size_t last = places[above];
      read_[i].para = read_[last].para;
      heights[i] = leading;
      if (heights[last] == 0) heights[last] = leading;
      leadings.push_back(leading / text.size);
    } else {
      read_[i].para = paras++;
    }
  }
  if (!leadings.empty()) {
    std::ranges::nth_element(leadings, leadings.begin() + static_cast<std::ptrdiff_t>(leadings.size() / 2));
    leading_ = leadings[leadings.size() / 2];
  }
  std::map<int, int> lines;
  for (const VNKStripThing& thing : read_)
    if (thing.para >= 0) ++lines[thing.para];
  for (std::size_t i = 0; i < read_.size(); ++i) {
    VNKStripThing& thing = read_[i];
    if (thing.kind != VNKStripKind::Line) continue;
    const VNKNode& text = *readItems_[i].node;
    const double height = heights[i] > 0 ? heights[i] : leading_ * text.size;
    thing.from -= kMiddle * text.size + height / 2;
    thing.to = thing.from + height;
    if (i + 1 < read_.size() && read_[i + 1].kind == VNKStripKind::Line && !browser_) {
      const VNKNode& below = *readItems_[i + 1].node;
      thing.title =
          lines[thing.para] < 3 && (text.size > 1.1 * below.size || (vnkTextIsBold(text) && !vnkTextIsBold(below)));
    }
  }
}

// The number of a title is one with it.
void VNKPageStrip::joinNumbers() {
  for (std::size_t i = read_.size(); i-- > 1;) {
    VNKStripThing& number = read_[i - 1];
    const bool isLevel = readItems_[i].page == readItems_[i - 1].page && isNear(number.to, read_[i].to);
    if (read_[i].title && number.kind == VNKStripKind::Line && isLevel) number.title = true;
  }
}

// `/VNKCut [top foot gap]`: see VNKPageStrip::Note.
const DKName kCut = dkNameCreate("VNKCut");

void VNKPageStrip::readNotes() {
  for (Page& page : pages_) {
    const DKArray* note = dkDictGetArray(page.page->dict, kCut);
    if (dkArrayGetCount(note) != 3) continue;
    top_ = dkArrayGet(note, 0).asReal();
    foot_ = dkArrayGet(note, 1).asReal();
    page.gap = dkArrayGet(note, 2).asReal();
  }
}

void VNKPageStrip::Note(const std::vector<DKPage*>& pages) const {
  std::vector<double> first(pages.size(), HUGE_VAL), last(pages.size(), -HUGE_VAL);
  for (const VNKStripThing& thing : things_) {
    if (thing.kind == VNKStripKind::Note) continue;
    const auto begin = static_cast<std::size_t>(thing.page), end = static_cast<std::size_t>(thing.last);
    const bool ground = thing.kind == VNKStripKind::Ground;
    if (!ground) first[begin] = std::min(first[begin], thing.from - thing.inset);
    if (!ground || thing.end < heightOf(thing.last) - kSame) last[end] = std::max(last[end], thing.to);
  }
  for (std::size_t i = 0; i < pages.size(); ++i) {
    const double gap = i > 0 && first[i] < HUGE_VAL && last[i - 1] > -HUGE_VAL ? first[i] - last[i - 1] : 0;
    DKArray* note = dkArrayCreate(pages[i]->doc, pages[i]->doc->pool, 3);
    for (const double each : {top_, foot_, gap}) dkArrayAppend(note, DKObj(std::round(1e4 * each) / 1e4));
    dkDictPut(pages[i]->dict, kCut, DKObj(note));
  }
}

// The rectangles that cut off what is drawn in them.
static std::vector<Rect> findClips(DKPage* page) {
  std::vector<Rect> clips;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    const auto* clip = each->kind == DKVisualKind::Group ? static_cast<const DKGroup*>(each) : nullptr;
    if (clip && clip->type == DKGroup::Type::Clip && dkPathIsRectangle(clip->path))
      clips.push_back(dkPathGetBounds(clip->path));
  }
  return clips;
}

// Browsers show each part of their endless page through a window that has one place on all papers. Clips of its content
// are smaller, those that went along with it lie elsewhere, and those of a last page are on no other one.
std::optional<Rect> VNKPageStrip::findWindow() const {
  if (!browser_) return {};
  std::optional<Rect> window;
  const auto holdsAll = [this](const Rect& box) {
    return std::ranges::all_of(readItems_, [&box](const VNKStripItem& item) {
      return item.node->kind != VNKNodeKind::Text || rectInsideTol(item.node->box, box, 2 * kSame);
    });
  };
  const std::vector<Rect> before = pageBefore_ ? findClips(pageBefore_) : std::vector<Rect>();
  const auto isBefore = [&before](const Rect& box) {
    return before.empty() || std::ranges::any_of(before, [&box](const Rect& each) { return rectEqual(each, box); });
  };
  for (const Page& page : pages_)
    for (const Rect& box : findClips(page.page))
      if ((!window || rectArea(box) < rectArea(*window)) && holdsAll(box) && isBefore(box)) window = box;
  return window;
}

// Those below a title begin together, and those above notes end as near to them as any.
void VNKPageStrip::findColumnEnds() {
  std::vector<double> tops(pages_.size(), -HUGE_VAL), feet(pages_.size(), HUGE_VAL);
  for (std::size_t i = 0; i < read_.size(); ++i) {
    const auto page = static_cast<std::size_t>(readItems_[i].page);
    tops[page] = std::max(tops[page], -read_[i].from);
    feet[page] = std::min(feet[page], -read_[i].to);
  }
  top_ = std::ranges::max(tops);
  for (std::size_t i = 0; i < pages_.size(); ++i) {
    Page& own = pages_[i];
    if (!own.under) continue;
    double top = -HUGE_VAL;
    for (std::size_t j = 0; j < pages_.size(); ++j)
      if (pages_[j].page == own.page) top = std::max(top, tops[j]);
    if (top > -HUGE_VAL) own.top = top;
  }
  foot_ = std::ranges::min(feet);
  findWhiteAboveNotes(feet);
}

// Text ends as near to notes as on any page, or a little nearer: where it ends higher up, there was no room for a line.
void VNKPageStrip::findWhiteAboveNotes(const std::vector<double>& feet) {
  const double size = line_ / leading_, line = line_;
  foot_ = std::min(foot_, lowest_ + (kVNKBlockDown + kMiddle) * size - line / 2);
  double most = line, least = 0;
  std::vector<double> whites;
  for (std::size_t i = 0; i < pages_.size(); ++i)
    if (const auto notes = feet_.TopAtFirst(footOf(static_cast<int>(i)))) whites.push_back(feet[i] - *notes);
  for (const double white : whites) most = std::clamp(white, 0.0, most);
  for (const double white : whites)
    if (white - line < most) least = std::max(least, white - line);
  whiteAboveNotes_ = (least + most) / 2;
}

// Where text begins and ends on full pages.
void VNKPageStrip::findEnds() {
  if (const std::optional<Rect> window = findWindow()) {
    top_ = window->top, foot_ = window->bottom;
    return;
  }
  if (HasColumns()) return findColumnEnds();
  if (dkDocGetPageCount(pages_.front().page->doc) == 1) return;  // nothing tells
  const Rect& paper = pages_.front().tree.root->box;
  double top = -HUGE_VAL;
  const auto& [base, size] = lineBefore_;
  std::vector<double> feet(pages_.size() + 1, HUGE_VAL);
  feet.front() = base + (kMiddle - leading_ / 2) * size;
  for (std::size_t i = 0; i < read_.size(); ++i) {
    if (-read_[i].from < paper.top - kSame) top = std::max(top, -read_[i].from);
    double& foot = feet[static_cast<std::size_t>(readItems_[i].page) + 1];
    foot = std::min(foot, -read_[i].to);
  }
  top_ = top;
  // Most papers have as much white below their text as above it, unless something stands below it or several pages end
  // together higher up.
  const double even = paper.bottom + paper.top - top, several = 3 * leading_ * 10;
  const double foot = std::ranges::min(feet);
  const auto full = std::span(feet).first(feet.size() - (more_ ? 0 : 1));  // the last page may end anywhere
  const auto together = std::ranges::count_if(full, [=](double each) { return each < foot + several; });
  const bool higher = together > 1 && foot - even > several;
  const bool isEven = even < foot + kSame && !higher && feetTop_ < even + kSame;
  foot_ = std::max(paper.bottom, isEven ? even : std::min(foot, paper.top));
  feet.erase(feet.begin());
  feet.resize(pages_.size(), HUGE_VAL);
  findWhiteAboveNotes(feet);
}

// Whether a paragraph goes on from one line to another, which may be on the next page.
bool VNKPageStrip::isOneText(std::size_t last, std::size_t next) const {
  if (read_[last].kind != VNKStripKind::Line || read_[next].kind != VNKStripKind::Line) return false;
  const VNKNode &text = *readItems_[last].node, &goes = *readItems_[next].node;
  const double aside = LeftOf(readItems_[next].page) - LeftOf(readItems_[last].page);
  return goesOn(text, goes, std::max(findRight(text), findRight(goes) - aside), aside);
}

// How far paragraphs stand apart, and how high their lines are. More white between them is that of blank lines.
void VNKPageStrip::findSpacing() {
  constexpr double kExact = 0.1;      // points
  std::map<long, int> heights, gaps;  // in tenths of points
  const auto mostOf = [](const std::map<long, int>& counts) {
    const auto most = std::ranges::max_element(counts, {}, [](const auto& each) { return each.second; });
    return most == counts.end() ? 0 : static_cast<double>(most->first) / 10;
  };
  for (const VNKStripThing& thing : read_)
    if (thing.kind == VNKStripKind::Line) ++heights[std::lround(10 * (thing.to - thing.from))];
  line_ = mostOf(heights);
  for (std::size_t i = 0; i + 1 < read_.size(); ++i) {
    const VNKStripThing &one = read_[i], &other = read_[i + 1];
    if (one.kind != VNKStripKind::Line || other.kind != VNKStripKind::Line || one.para == other.para) continue;
    const double gap = other.from - one.to, lines = std::round(gap / line_);
    if (readItems_[i].page != readItems_[i + 1].page || std::fabs(other.size - one.size) > kExact || gap < -kExact)
      continue;
    if (lines < 1 || std::fabs(gap - lines * line_) > kExact) ++gaps[std::lround(10 * gap)];
  }
  spacing_ = std::max(mostOf(gaps), 0.0);
}

// Whether a single line has larger letters than most text.
bool VNKPageStrip::isHeading(std::size_t i) const {
  constexpr double kLarger = 1.2;
  const VNKStripThing& thing = read_[i];
  return thing.kind == VNKStripKind::Line && thing.to - thing.from > kLarger * line_;
}

// White that is too high to lie between two paragraphs, or above a title.
void VNKPageStrip::findBlankLines() {
  constexpr double kLeast = 0.85, kPart = 0.1;  // of a line
  std::vector<std::size_t> order;
  for (std::size_t i = 0; i < read_.size(); ++i)
    if (read_[i].kind != VNKStripKind::Ground) order.push_back(i);
  std::ranges::stable_sort(order, {}, [this](std::size_t i) { return read_[i].from; });
  struct White {
    std::size_t thing, above;
    double high;
  };
  std::vector<White> whites;
  std::optional<std::size_t> above;
  for (const std::size_t i : order) {
    if (above) whites.push_back({i, *above, read_[i].from - read_[*above].to});
    if (!above || read_[i].to > read_[*above].to) above = i;
  }
  const auto isBehindText = [this](const White& white) { return read_[white.above].kind == VNKStripKind::Line; };
  double behindText = HUGE_VAL, behindOthers = HUGE_VAL;  // above titles
  for (const White& white : whites) {
    double& least = isBehindText(white) ? behindText : behindOthers;
    if (read_[white.thing].title && white.high > kSame) least = std::min(least, white.high);
  }
  // Blank lines between them stand apart from the text above as all paragraphs do.
  const bool blankAboveTitles = behindText < HUGE_VAL && behindText > behindOthers + kSame;
  const double aboveTitles = blankAboveTitles ? 0 : std::min(behindText, behindOthers);
  for (const White& white : whites) {
    VNKStripThing& thing = read_[white.thing];
    const double own = thing.title ? aboveTitles : isBehindText(white) ? spacing_ : 0;
    const double blank = thing.inset > kLeast * line_ ? thing.inset : white.high - own;
    if (blank < kLeast * line_) continue;
    // They would stand at the head of this page.
    const int page = readItems_[white.thing].page;
    if (readItems_[white.above].page < page && thing.inset < kLeast * line_ &&
        thing.from - blank + line_ > pages_[static_cast<std::size_t>(page) - 1].begin + heightOf(page - 1))
      continue;
    const bool isInBox = std::ranges::any_of(read_, [&](const VNKStripThing& ground) {
      return ground.kind == VNKStripKind::Ground && ground.from < thing.from - white.high + kSame &&
             ground.to > thing.from;
    });
    if (isInBox) continue;
    thing.blank = blank;
    thing.blanks = std::max(static_cast<int>((blank + spacing_) / (line_ + spacing_) + kPart), 1);
    thing.line = line_;
    // Headings keep with the next line, also a blank one.
    VNKStripThing& title = read_[white.above];
    if (isHeading(white.above)) title.keeps = title.to - title.from + (white.high + line_) / 2;
  }
}

double VNKPageStrip::findGap(std::size_t last, std::size_t next) const {
  if (isOneText(last, next)) return 0;
  // A line that ends a row on one page begins the next one on the other.
  const VNKStripThing &above = read_[last], &below = read_[next];
  if (isRule(above) && isRule(below)) return kSame / 2;
  // As others of these kinds stand below each other.
  const auto sizeOf = [this](std::size_t i) {
    return readItems_[i].node->kind == VNKNodeKind::Text ? std::lround(4 * readItems_[i].node->size) : 0;
  };
  std::vector<double> gaps, any;
  for (std::size_t i = 0; i + 1 < read_.size(); ++i) {
    const VNKStripThing &one = read_[i], &other = read_[i + 1];
    if (one.kind == VNKStripKind::Ground || other.kind == VNKStripKind::Ground || one.para == other.para) continue;
    if (readItems_[i].page != readItems_[i + 1].page || other.from < one.to - kSame) continue;
    if (sizeOf(i + 1) == sizeOf(next)) any.push_back(other.from - one.to);
    if (sizeOf(i + 1) == sizeOf(next) && sizeOf(i) == sizeOf(last)) gaps.push_back(other.from - one.to);
  }
  std::vector<double>& known = gaps.empty() ? any : gaps;
  if (known.empty()) return 0.5 * leading_ * 10;
  std::ranges::sort(known);
  return known[known.size() / 2];
}

// Boxes below each other stand as far apart as others of their kind. None where a page doesn't begin with such a box.
std::optional<double> VNKPageStrip::findBoxGap(std::size_t last, std::size_t first) const {
  std::optional<std::size_t> box;
  const auto isAlike = [this](std::size_t one, std::size_t other) {
    return read_[one].kind == VNKStripKind::Ground && read_[other].kind == VNKStripKind::Ground &&
           isNear(read_[one].left, read_[other].left) && isNear(read_[one].right, read_[other].right);
  };
  for (std::size_t i = 0; i < read_.size(); ++i)
    if (readItems_[i].page == readItems_[first].page && read_[i].from < read_[first].from && isAlike(last, i)) box = i;
  if (!box) return {};
  std::optional<double> gap;
  for (std::size_t i = 0; i < read_.size(); ++i)
    for (std::size_t j = i + 1; j < read_.size() && readItems_[j].page == readItems_[i].page; ++j)
      if (isAlike(i, last) && isAlike(j, last) && read_[j].from > read_[i].to - kSame)
        gap = std::min(gap.value_or(HUGE_VAL), read_[j].from - read_[i].to);
  if (gap) *gap -= read_[*box].from;
  return gap;
}

// Brings all to its place in the strip.
void VNKPageStrip::joinPages() {
  constexpr double kMargin = 50;    // points; what begins farther down stands in the middle of something
  constexpr double kCutWhite = 20;  // points
  for (std::size_t i = 0; i < read_.size(); ++i) {
    const double top = TopOf(readItems_[i].page);
    read_[i].from += top, read_[i].to += top;
  }
  std::optional<std::size_t> last;
  std::size_t begin = 0;
  for (int page = 0; page < std::ssize(pages_); ++page) {
    std::size_t end = begin;
    std::optional<std::size_t> first, lowest;
    for (; end < read_.size() && readItems_[end].page == page; ++end) {
      // Also the foot of a card.
      if (read_[end].kind == VNKStripKind::Ground && (!lowest || read_[end].to > read_[*lowest].to) &&
          read_[end].to < heightOf(page) - kSame)
        lowest = end;
      if (read_[end].kind == VNKStripKind::Ground) continue;
      if (!first || read_[end].from < read_[*first].from - kSame) first = end;
      if (!lowest || read_[end].to >= read_[*lowest].to) lowest = end;  // a number stands before its text
    }
    Page& own = pages_[static_cast<std::size_t>(page)];
    if (page > 0) {
      const Page& before = pages_[static_cast<std::size_t>(page) - 1];
      own.begin = before.begin + heightOf(page - 1);
      if (first && last) {
        const double white = read_[*first].from;
        if (white < kMargin) {
          // More white than the half of a line belongs to it: its box has that, or an empty paragraph.
          if (!own.gap && browser_) own.gap = findBoxGap(*last, *first);  // grounds of cells touch each other
          const bool blank = !browser_ && white > line_ / 2;
          // The foot of a page may have cut white between two boxes: both parts of it are left.
          const double rest = before.begin + heightOf(page - 1) - read_[*last].to, cut = rest < kCutWhite ? rest : 0;
          if (!own.gap) own.gap = blank ? spacing_ : browser_ && white > 2 * kSame ? cut : findGap(*last, *first);
          own.begin = read_[*last].to + *own.gap;
          for (std::size_t i = begin; i < end; ++i)
            if (read_[i].kind != VNKStripKind::Ground && read_[i].from < white + kSame) read_[i].inset = read_[i].from;
          const int para = read_[*first].para;
          for (std::size_t i = begin; i < end && isOneText(*last, *first); ++i)
            if (read_[i].para == para) read_[i].para = read_[*last].para;
        }
      }
    }
    for (std::size_t i = begin; i < end; ++i) {
      readItems_[i].at = read_[i].from;
      read_[i].from += own.begin;
      read_[i].to += own.begin;
    }
    begin = end;
    if (lowest) last = lowest;
  }
}

// A browser parts no row from the white above its text: where one begins a page with that, others like it do, too.
void VNKPageStrip::findWhiteOfRows() {
  const auto hasWhite = [this](const VNKStripThing& line, double white) {
    return std::ranges::none_of(read_, [&](const VNKStripThing& each) {
      return each.kind != VNKStripKind::Ground && each.from < line.from - kSame &&
             each.to > line.from - white + kSame && each.left < line.right && each.right > line.left;
    });
  };
  for (const VNKStripThing& head : std::vector(read_)) {
    if (head.kind != VNKStripKind::Line || head.inset < kSame) continue;
    for (VNKStripThing& each : read_)
      if (each.kind == VNKStripKind::Line && each.inset == 0 && isNear(each.left, head.left) &&
          std::fabs(each.size - head.size) < kSameSize && hasWhite(each, head.inset))
        each.inset = head.inset;
  }
}

bool VNKPageStrip::goesOnInGround(const VNKStripItem::Piece& last, const VNKStripItem::Piece& next) const {
  const double aside = LeftOf(next.page) - LeftOf(last.page);
  return last.page + 1 == next.page && isNear(last.box.bottom, FootOf(last.page)) &&
         isNear(next.box.top, TopOf(next.page)) && isNear(last.box.left, next.box.left - aside) &&
         isNear(last.box.right, next.box.right - aside);
}

// What a page has cut from the foot of a ground may be as low as a line.
void VNKPageStrip::findRests() {
  for (std::size_t i = 0; i < read_.size(); ++i) {
    if (read_[i].kind != VNKStripKind::Whole ||
        !isNear(readItems_[i].pieces.front().box.top, TopOf(readItems_[i].page)))
      continue;
    for (std::size_t j = i; j-- > 0;)
      if (read_[j].kind == VNKStripKind::Ground &&
          goesOnInGround(readItems_[j].pieces.front(), readItems_[i].pieces.front()))
        read_[i].kind = VNKStripKind::Ground;
  }
}

// Grounds that a page has cut.
void VNKPageStrip::joinGrounds() {
  for (std::size_t i = read_.size(); i-- > 0;) {
    if (read_[i].kind != VNKStripKind::Ground) continue;
    for (std::size_t j = i; j-- > 0;) {
      if (read_[j].kind != VNKStripKind::Ground ||
          !goesOnInGround(readItems_[j].pieces.back(), readItems_[i].pieces.front()))
        continue;
      read_[j].to = read_[i].to;
      std::ranges::copy(readItems_[i].pieces, std::back_inserter(readItems_[j].pieces));
      read_.erase(read_.begin() + static_cast<std::ptrdiff_t>(i));
      readItems_.erase(readItems_.begin() + static_cast<std::ptrdiff_t>(i));
      break;
    }
  }
}

// ---- How its program cuts it

bool VNKPageStrip::Learn() {
  constexpr int kMostTries = 60;
  constexpr double kLeast = 100;  // points that a page holds
  const auto hasSameSize = [this](const Page& page) {
    const Rect &own = page.tree.root->box, &first = pages_.front().tree.root->box;
    return isNear(own.width(), first.width()) && isNear(own.height(), first.height());
  };
  const auto isTurned = [](const Page& page) { return page.page->rotation != 0; };
  if (pages_.empty() || notes_ || versions_ || std::ranges::any_of(pages_, isTurned) ||
      !std::ranges::all_of(pages_, hasSameSize))
    return false;
  if (!browser_ && !HasColumns() && std::ranges::any_of(pages_, vnkTreeHasColumns, &Page::tree)) return false;
  for (int i = 0; i < std::ssize(pages_); ++i) readNode(*pages_[static_cast<std::size_t>(i)].tree.root, i);
  if (read_.empty()) return false;
  findParagraphs();
  joinNumbers();
  findSpacing();
  findEnds();
  readNotes();
  if (top_ - foot_ < kLeast || hasHeadAgain()) return false;
  findRests();
  findSpacing();
  joinPages();
  joinGrounds();
  browser_ ? findWhiteOfRows() : findBlankLines();
  for (int tries = 0; tries < kMostTries; ++tries) {
    vnkStripCut(read_, getHeights(), habits_);
    const std::optional<std::size_t> wrong = findWrong();
    if (!wrong) return standsThere();
    if (!explain(*wrong)) return false;
  }
  return false;
}

// The first thing that would stand on another page.
std::optional<std::size_t> VNKPageStrip::findWrong() const {
  std::optional<std::size_t> wrong;
  for (std::size_t i = 0; i < read_.size(); ++i)
    if (read_[i].kind != VNKStripKind::Ground && read_[i].page != readItems_[i].page &&
        (!wrong || read_[i].from < read_[*wrong].from))
      wrong = i;
  return wrong;
}

// Nobody knows how high lines by themselves are. One has room above the end of its page, so all like it are lower.
bool VNKPageStrip::shrinkLines(const VNKStripThing& last, double end) {
  const double size = last.size, height = 2 * (end - (last.from + last.to) / 2);
  if (height < size) return false;
  std::map<std::pair<int, int>, int> lines;  // of each paragraph on a page
  for (std::size_t i = 0; i < read_.size(); ++i) ++lines[{read_[i].para, readItems_[i].page}];
  for (std::size_t i = 0; i < read_.size(); ++i) {
    VNKStripThing& each = read_[i];
    const double less = (each.to - each.from - height) / 2;
    if (each.kind != VNKStripKind::Line || std::fabs(each.size - size) > 0.1 || less <= 0) continue;
    if (&each == &last || lines[{each.para, readItems_[i].page}] == 1) each.from += less, each.to -= less;
  }
  return true;
}

bool VNKPageStrip::explain(std::size_t wrong) {
  constexpr double kWide = 0.15;  // of a page; so much white was wanted
  VNKStripThing& thing = read_[wrong];
  if (thing.page > readItems_[wrong].page) {
    const int page = readItems_[wrong].page;
    const double end = pages_[static_cast<std::size_t>(page)].begin + heightOf(page);
    if (thing.kind == VNKStripKind::Line && thing.to > end && shrinkLines(thing, end)) return true;
    if (browser_ && !std::exchange(thing.footless, true)) return true;
    const bool begins = std::ranges::none_of(
        read_, [&thing](const auto& each) { return each.para == thing.para && each.from < thing.from - kSame; });
    return !std::exchange(begins ? habits_.first : habits_.last, true);
  }
  // It could have stood there.
  const double height = heightOf(thing.page);
  const double white = pages_[static_cast<std::size_t>(thing.page)].begin + height - thing.from;
  const bool wanted =
      white > kWide * height && !feet_.TopAtFirst(footOf(readItems_[wrong].page));  // or its note had none
  const double needs = wanted ? HUGE_VAL : white + 1;
  return std::exchange(thing.needs, needs) < needs;
}

// All letters of the row around a text; none where it stands alone.
static istr readRow(const VNKNode& text) {
  istr said;
  if (text.up->kind != VNKNodeKind::Row || vnkNodeGetTexts(*text.up).size() < 2) return said;
  for (const VNKNode* each : vnkNodeGetTexts(*text.up)) said += vnkTextGetLetters(*each);
  return said;
}

// Whether a page begins with the head of a table that goes on there: its rows come below that.
bool VNKPageStrip::hasHeadAgain() const {
  for (int page = 1; page < std::ssize(pages_); ++page) {
    std::optional<std::size_t> first;
    for (std::size_t i = 0; i < read_.size(); ++i)
      if (readItems_[i].page == page && read_[i].kind == VNKStripKind::Line &&
          (!first || read_[i].from < read_[*first].from))
        first = i;
    const istr said = first ? readRow(*readItems_[*first].node) : istr();
    if (said.empty()) continue;
    for (std::size_t i = 0; i < read_.size(); ++i)
      if (readItems_[i].page + 1 == page && read_[i].kind == VNKStripKind::Line &&
          isNear(read_[i].left, read_[*first].left) && readRow(*readItems_[i].node) == said)
        return true;
  }
  return false;
}

bool VNKPageStrip::standsThere() const {
  for (std::size_t i = 0; i < read_.size(); ++i)
    if (read_[i].kind != VNKStripKind::Ground && !isNear(read_[i].at, readItems_[i].at)) return false;
  return true;
}

// The node that a page has of a ground.
const VNKNode* VNKPageStrip::findNode(const VNKStripItem::Piece& piece) const {
  return pages_[static_cast<std::size_t>(piece.page)].tree.Find(piece.visual);
}

// Nobody knows how much more room something needs that had too little for another reason than its height. Where notes
// stand on its page, these were the reason.
void VNKPageStrip::forgetNeeds(std::size_t i) {
  double& needs = things_[i].needs;
  needs = needs == HUGE_VAL || (needs > 0 && !feet_.TopAtFirst(footOf(items_[i].page))) ? HUGE_VAL : 0;
}

// What stands on the pages behind follows the first one.
void VNKPageStrip::pushPages(VNKStripPush& push) {
  std::unordered_set<const VNKNode*> cut;
  for (const VNKStripItem& item : items_)
    for (std::size_t i = 1; i < item.pieces.size(); ++i) cut.insert(findNode(item.pieces[i]));
  for (std::size_t i = 1; i < pages_.size(); ++i)
    push.Push(*pages_[i].tree.root, pages_[i].begin + TopOf(static_cast<int>(i)), cut);
  for (std::size_t i = 0; i < things_.size(); ++i) {
    VNKStripThing& thing = things_[i];
    const VNKStripItem& item = items_[i];
    const double down = item.page > 0 && item.node ? push.Of(*item.node) : 0;
    thing.from += down;
    thing.to += item.pieces.size() > 1 ? push.OfFoot(*findNode(item.pieces.back())) : down;
    if (down < 0) forgetNeeds(i);
  }
}

// Text in columns goes on from one to the next.
void VNKPageStrip::pushColumns(double down) {
  for (std::size_t i = 0; i < things_.size(); ++i) {
    VNKStripThing& thing = things_[i];
    const VNKStripItem& item = items_[i];
    if (item.page > 0 && item.node) thing.from += down;
    if (item.pieces.size() > 1 || (item.page > 0 && item.node)) thing.to += down;
    if (down < 0) forgetNeeds(i);
  }
}

void VNKPageStrip::Cut(const VNKTreeMoves& moves, const std::unordered_set<const DKVisual*>& gone,
                       const std::vector<VNKStripLine>& lines) {
  things_.clear();
  items_.clear();
  VNKStripPush push(pages_.front().tree.root->box);
  double before = 0, now = 0;  // where the first column ends
  std::unordered_map<const VNKNode*, std::size_t> known;
  int paras = 0;
  const auto add = [&](const VNKStripThing& thing, const VNKStripItem& item) {
    things_.push_back(thing);
    items_.push_back(item);
    if (item.page > 0 || item.pieces.size() > 1) return;
    push.AddNow(thing.left, thing.right, thing.to);
    now = std::max(now, thing.to);
  };
  for (std::size_t i = 0; i < read_.size(); ++i) {
    VNKStripThing thing = read_[i];
    const VNKStripItem& item = readItems_[i];
    paras = std::max(paras, thing.para + 1);
    known[item.node] = i;
    if (item.page == 0 && item.pieces.size() < 2) {
      push.AddBefore(thing.left, thing.right, thing.to);
      before = std::max(before, thing.to);
    }
    const bool isOwn =
        std::ranges::any_of(item.node->visuals, [&gone](const DKVisual* each) { return gone.contains(each); });
    if (item.page == 0) {
      const bool isDrawn = item.pieces.size() == 1;
      thing.from += isDrawn ? moves.At(*item.node, item.pieces.front().box.top) : moves.Of(*item.node);
      thing.to += isDrawn ? moves.At(*item.node, item.pieces.front().box.bottom) : moves.Of(*item.node);
    }
    if (!isOwn) {
      add(thing, item);
      continue;
    }
    // What stands on such a line goes by itself.
    for (DKVisual* each : item.node->visuals)
      if (!gone.contains(each) && item.pieces.empty()) {
        thing.kind = VNKStripKind::Whole;
        add(thing, {item.page, item.at, item.node, {{item.page, each, each->bbox}}});
      }
  }
  --paras;
  const VNKStripThing* last = nullptr;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const VNKStripLine& line = lines[i];
    if (line.begins || i == 0) ++paras;
    const auto was = line.node ? known.find(line.node) : known.end();
    const double height = was != known.end() ? read_[was->second].to - read_[was->second].from
                          : last             ? last->to - last->from
                                             : leading_ * line.size;
    const double from = pages_[static_cast<std::size_t>(line.page)].begin + TopOf(line.page) - line.base -
                        kMiddle * line.size - height / 2;
    const double left = LeftOf(line.page);
    VNKStripThing thing{VNKStripKind::Line, line.left - left, line.right - left, from, from + height, line.size, paras};
    if (last) thing.footless = last->footless;
    if (was != known.end()) {
      const VNKStripThing& old = read_[was->second];
      thing.title = old.title;
      thing.needs = old.needs;
      thing.keeps = old.keeps;
      thing.inset = old.inset;
      thing.footless = old.footless;
      thing.blank = old.blank;
      thing.blanks = old.blanks;
      thing.line = old.line;
    }
    add(thing, {line.page, from - pages_[static_cast<std::size_t>(line.page)].begin, line.node, {}, i});
    last = &things_.back();
  }
  HasColumns() ? pushColumns(now - before) : pushPages(push);
  constexpr int kMostTries = 12;
  feet_.Begin();
  for (int tries = 0; tries < kMostTries; ++tries) {
    begins_ = vnkStripCut(things_, getHeights(), habits_);
    if (!followSigns(lines)) break;
  }
  moveNotes();
}

// Whether some footnote has to go to another page. Then there is room for other lines.
bool VNKPageStrip::followSigns(const std::vector<VNKStripLine>& lines) {
  const auto findSign = [&](const VNKFootnote& note, int home) {
    std::optional<std::size_t> found;
    for (std::size_t i = 0; i < things_.size(); ++i) {
      const VNKStripItem& item = items_[i];
      const bool holds = item.line
                             ? std::ranges::find(lines[*item.line].signs, note.label) != lines[*item.line].signs.end()
                             : std::ranges::find(item.node->visuals, note.sign) != item.node->visuals.end();
      if (holds && (!found || std::abs(item.page - home) < std::abs(items_[*found].page - home))) found = i;
    }
    return note.sign ? found : std::nullopt;
  };
  return feet_.Follow(
      [&](const VNKFootnote& note, int home) {
        const std::optional<std::size_t> sign = findSign(note, home);
        return sign ? footOf(things_[*sign].page) : -1;
      },
      [&](const VNKFootnote& note, int home) {
        if (const std::optional<std::size_t> sign = findSign(note, home)) things_[*sign].needs = HUGE_VAL;
      });
}

void VNKPageStrip::moveNotes() {
  rules_.clear();
  for (const VNKStripNotes::Way& way : feet_.GetWays()) {
    if (way.copy || way.to < 0) {
      rules_.push_back(way);
      continue;
    }
    const Rect& box = way.node->box;
    const double from = TopOf(way.from) - box.top, to = TopOf(way.to) - box.top - way.up;
    VNKStripThing thing{VNKStripKind::Note, box.left, box.right, 0, 0};
    thing.page = thing.last = way.to;
    thing.at = to;
    things_.push_back(thing);
    items_.push_back({way.from, from, way.node});
  }
}

double VNKPageStrip::GetEnd(int page) const {
  const auto next = static_cast<std::size_t>(page) + 1;
  const double height = heightOf(page);
  return browser_ || next >= begins_.size() ? height : std::min(height, begins_[next] - begins_[next - 1]);
}

bool VNKPageStrip::Flows() const {
  for (std::size_t i = 0; i < things_.size(); ++i)
    if (things_[i].page != items_[i].page || (things_[i].page > 0 && !isNear(things_[i].at, items_[i].at))) return true;
  return false;
}

bool VNKPageStrip::LeavesCover() const {
  constexpr int kText = 3;  // lines of a paragraph
  std::map<int, int> lines;
  bool ends = pages_.size() < 2, leaves = false;
  for (std::size_t i = 0; i < read_.size(); ++i) {
    if (readItems_[i].page == 0 && read_[i].para >= 0 && ++lines[read_[i].para] >= kText) return false;
    ends |= readItems_[i].page == 1 && read_[i].needs == HUGE_VAL;
  }
  for (std::size_t i = 0; i < things_.size(); ++i) leaves |= items_[i].page == 0 && things_[i].last > 0;
  return ends && leaves;
}

bool VNKPageStrip::ChangesLevelColumns() const {
  constexpr double kLeast = 3;  // lines that a column has left white though text goes on in the next one
  if (more_ || !HasColumns()) return false;
  const DKPage* page = pages_.back().page;
  std::vector<double> ends(pages_.size(), 0);
  for (std::size_t i = 0; i < read_.size(); ++i) {
    double& end = ends[static_cast<std::size_t>(readItems_[i].page)];
    end = std::max(end, readItems_[i].at + read_[i].to - read_[i].from);
  }
  bool level = false, changes = false;
  for (int i = 0; i + 1 < std::ssize(pages_); ++i) {
    const double white = TopOf(i) - ends[static_cast<std::size_t>(i)] - feet_.TopAtFirst(footOf(i)).value_or(foot_);
    level |= pages_[static_cast<std::size_t>(i)].page == page && ends[static_cast<std::size_t>(i) + 1] > 0 &&
             white > kLeast * line_;
  }
  for (std::size_t i = 0; i < things_.size(); ++i) {
    const VNKStripItem& item = items_[i];
    const bool there = things_[i].page >= std::ssize(pages_) ||
                       pages_[static_cast<std::size_t>(things_[i].page)].page == page ||
                       pages_[static_cast<std::size_t>(item.page)].page == page;
    changes |= there && (things_[i].page != item.page || !isNear(things_[i].at, item.at));
  }
  return level && changes;
}

bool VNKPageStrip::IsOpen() const {
  const int last = static_cast<int>(pages_.size()) - 1;
  if (!more_) return false;
  for (std::size_t i = 0; i < things_.size(); ++i)
    if (std::max(things_[i].page, items_[i].page) >= last &&
        (things_[i].page != items_[i].page || !isNear(things_[i].at, items_[i].at)))
      return true;
  return false;
}

double VNKPageStrip::GetBase(std::size_t i) const {
  const VNKStripThing& line = things_[i];
  return TopOf(line.page) - line.at - (line.to - line.from) / 2 - kMiddle * line.size;
}
