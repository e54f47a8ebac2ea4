#include "corvan2/flow/tree/treeflow.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <unordered_set>

#include "corvan2/flow/frames/showstory.h"
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/tree/evencolumns.h"
#include "corvan2/flow/tree/fixedplaces.h"
#include "corvan2/flow/tree/moveobjects.h"
#include "corvan2/flow/tree/newbox.h"
#include "corvan2/flow/tree/overlays.h"
#include "corvan2/flow/tree/paragraphpitch.h"
#include "corvan2/flow/tree/treemoves.h"
#include "corvan2/page/tree/linereach.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/layout/dkbidi.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dkrunaround.h"
#include "dkd/layout/dktlshow.h"
#include "global/vnkerror.h"

static constexpr double kSame = 0.05;  // points

VNKTreeFlow::VNKTreeFlow(DKTLStory& story) : story_(story), before_(vnkFlowGetMarks(story)), pictures_(story, before_) {
  flows_ = canFlow();
  free_ = story.freeFoot;
  if (flows_) story.freeFoot = true;
}

// Whether the lines stand upright for people who read the page, from whichever side, and nothing is slanted.
static bool isReadUpright(const DKTLGalley& galley) {
  DKMatrix turn = galley.turn;
  if (dkTLGalleyIsFromRight(galley)) turn = {-turn.a, -turn.b, turn.c, turn.d, turn.e, turn.f};
  return vnkIsTurnedAlike(turn, vnkPageGetReadingTurn(galley.page));
}

bool VNKTreeFlow::canFlow() const {
  if (story_.lines.empty() || !story_.flow || dkTLStoryIsFitted(story_)) return false;
  return !vnkFlowStays(story_) && std::ranges::all_of(story_.galleys, [this](const DKTLGalley& galley) {
    return vnkPageIsSheet(galley.page) && !galley.running && !galley.overset && galley.boxesOver == 0 &&
           isReadUpright(galley) && dkTLGalleyCanGrow(story_, galley) && !dkTLGalleyIsTextPlus(galley) &&
           dkTLGalleyGetVAlign(galley) == DKTLVAlign::Top && !vnkPageKeepsPlaces(galley.page);
  });
}

// Somebody else finds room for its lines.
bool VNKTreeFlow::leave() {
  const bool carried = pictures_.PutBack();
  if (story_.flow && story_.flow->steps) story_.flow->steps->laidOut = false;
  if (flows_ && (!free_ || carried)) {
    story_.freeFoot = free_;
    dkTLReflowFrames(story_);
  }
  return false;
}

// Whether they take all of the text, and let it go on from one to the next.
bool VNKTreeFlow::hasRoomInFrames() const {
  DKTLStory story = dkTLStoryCopy(story_);
  story.freeFoot = free_;
  dkTLReflowFrames(story);
  return std::ranges::none_of(story.galleys, &DKTLGalley::overset);
}

// The only frame that has got higher or lower.
std::optional<std::uint32_t> VNKTreeFlow::findGrown(const std::vector<VNKFlowMark>& now) const {
  std::map<std::uint32_t, double> before, feet;
  for (const VNKFlowMark& line : before_) before[line.galley] = line.y;
  for (const VNKFlowMark& line : now) feet[line.galley] = line.y;
  std::optional<std::uint32_t> grown;
  if (before.size() != feet.size()) return {};
  for (const auto& [galley, y] : before) {
    if (!feet.contains(galley)) return {};
    if (std::fabs(feet[galley] - y) < kSame) continue;
    if (grown) return {};
    grown = galley;
  }
  return grown;
}

static std::vector<VNKFlowMark> linesOf(std::uint32_t galley, std::vector<VNKFlowMark> lines) {
  std::erase_if(lines, [galley](const VNKFlowMark& line) { return line.galley != galley; });
  return lines;
}

// How many lines at the end of a frame only go along with those above them.
static std::size_t countSame(const std::vector<VNKFlowMark>& before, const std::vector<VNKFlowMark>& now) {
  const double by = before.back().y - now.back().y;
  std::size_t same = 0;
  while (same + 1 < std::min(before.size(), now.size())) {
    const VNKFlowMark &was = before[before.size() - 1 - same], &is = now[now.size() - 1 - same];
    const bool drawn = was.signs == 0;  // bullets become letters
    const double width = was.width - (is.width - (drawn ? is.signsWidth : 0));
    if (std::fabs(was.y - is.y - by) > kSame || was.length != is.length - (drawn ? is.signs : 0) ||
        was.begins != is.begins || std::fabs(width) > kSame)
      break;
    ++same;
  }
  return same;
}

// How far below a paragraph another one of its kind would begin, by what stands there now. Its own lines stand
// `leading` apart. Headings have other white above them: then the new one has none, nor below a text at the end.
static std::optional<double> findPitch(const VNKNode& first, const VNKNode& last, double leading) {
  if (const std::optional<double> pitch = vnkNodeGetPitch(first, last)) return pitch;
  if (!last.up || last.up->kind != VNKNodeKind::Stack) return {};
  if (const std::optional<double> pitch = vnkTextGetUsualPitch(last, leading)) return pitch;
  const std::optional<VNKLineReach> reach = vnkTextGetReach(last);
  const VNKNode* next =
      last.PlaceInUp() + 1 < last.up->kids.size() ? last.up->kids[last.PlaceInUp() + 1].get() : nullptr;
  if (!next || (next->kind == VNKNodeKind::Text && vnkTextIsBold(*next) && !vnkTextIsBold(last)))
    return reach && &first == &last ? std::optional(reach->up + reach->down) : std::nullopt;
  return vnkNodeGetEdge(last, true) - vnkNodeGetEdge(*next, true);
}

// Whether the white below a paragraph is as high as whole lines: then these are blank, and a new one has none.
static bool hasBlankLines(const VNKNode& last, double pitch, double leading) {
  constexpr double kExact = 0.1;  // points
  const double lines = std::round(pitch / leading);
  const std::size_t next = last.PlaceInUp() + 1;
  const bool isDrawnOn = next < last.up->kids.size() && !last.up->kids[next]->HasText();
  return !isDrawnOn && lines > 1 && std::fabs(pitch - lines * leading) < kExact;
}

// The line of a paragraph that was just begun. `own`: the lines of its frame, of which the last ones are the `same`.
std::optional<std::size_t> VNKTreeFlow::findBegun(const std::vector<VNKFlowMark>& now,
                                                  const std::vector<VNKFlowMark>& own, std::size_t same) const {
  if (now.size() != before_.size() + 1) return {};
  const auto offset =
      static_cast<std::size_t>(std::ranges::find(now, own.front().galley, &VNKFlowMark::galley) - now.begin());
  const std::size_t place = offset + own.size() - 1 - same;
  const DKTLLine& line = story_.lines[place];
  if (place == offset || !(line.flags & DKTL_LINE_FIRST)) return {};
  std::uint32_t text = dkTLLabelEnd(story_, dkTLParaOf(story_, line.first));
  while (text < line.end && story_.chars[text].flags & (DKTL_BLANK | DKTL_GAP)) ++text;  // it stood behind the caret
  const bool isEmpty = text >= line.end || (story_.chars[text].flags & DKTL_PARA_END);
  return isEmpty ? std::optional(place) : std::nullopt;
}

// It stands as far below the one above it as others do: so much more than its lines tell.
double VNKTreeFlow::findWhiteAbove(const VNKPageTree& tree, std::size_t begun) const {
  constexpr double kMost = 1.5;  // ems of white between them
  std::size_t begin = begun - 1;
  while (begin > 0 && !before_[begin].begins) --begin;
  const DKTLLine &line = story_.lines[begun], &above = story_.lines[begun - 1];
  const VNKNode *first = tree.Find(before_[begin].text), *last = tree.Find(before_[begun - 1].text);
  if (!first || !last) return 0;
  const auto isLevel = [&line](const VNKNode* text) { return std::fabs(text->base - line.y) < kSame; };
  if (last->up->kind == VNKNodeKind::Row && std::ranges::any_of(vnkNodeGetTexts(*last->up), isLevel))
    return 0;  // it stands beside a line that another cell has got
  const double after = dkTLSelectGetParaFormat({&story_, above.first, above.first}).spaceAfter.value_or(0);
  const double down = above.y - line.y, leading = down - after;
  DKPage* page = story_.galleys[above.galley].page;
  if (vnkDocIsFromBrowser(page->doc)) {
    const std::optional<double> pitch = vnkFindPitchOfNewBox(page, before_[begin].text, before_[begun - 1].text);
    return pitch ? std::max(*pitch - down, -after) : 0;
  }
  std::optional<double> pitch = findPitch(*first, *last, leading);
  // More may have blank lines in it.
  if (const std::optional<double> usual = vnkFindPitchOfParagraphs(page, *last, leading);
      usual && (!pitch || *usual < *pitch))
    pitch = usual;
  if (pitch && hasBlankLines(*last, *pitch, leading)) pitch = leading;
  const double more = pitch ? *pitch - down : 0;
  return std::fabs(more) < kSame || more > kMost * static_cast<double>(above.size) ? 0 : std::max(more, -after);
}

void VNKTreeFlow::widenWhiteAbove(const Change& change) {
  if (change.white == 0) return;
  const std::uint32_t above = story_.lines[*change.begun - 1].first;
  DKTLSelection para{&story_, above, above};
  const double after = dkTLSelectGetParaFormat(para).spaceAfter.value_or(0);
  if (dkTLSelectSetParaFormat(para, {.spaceAfter = after + change.white})) vnkErrorClear();
}

bool VNKTreeFlow::isUnchanged(const std::vector<VNKFlowMark>& now) const {
  return std::ranges::equal(
      before_, now, [](const auto& a, const auto& b) { return a.galley == b.galley && std::fabs(a.y - b.y) < kSame; });
}

// Finds out which text has got higher, and which lines only make room for it: those below it, and those of other
// frames.
std::optional<VNKTreeFlow::Change> VNKTreeFlow::findChange(const VNKPageTree& tree, std::uint32_t grown,
                                                           const std::vector<VNKFlowMark>& all) const {
  const std::vector<VNKFlowMark> before = linesOf(grown, before_), now = linesOf(grown, all);
  Change change;
  change.galley = grown;
  const std::size_t same = countSame(before, now);
  change.begun = findBegun(all, now, same);
  if (change.begun) change.white = findWhiteAbove(tree, *change.begun);
  change.by = before.back().y - now.back().y + change.white;
  std::size_t edited = before.size() - same, own = 0;
  const std::ptrdiff_t more = std::ssize(now) - std::ssize(before);
  for (std::size_t i = 0; i < before_.size(); ++i) {
    const bool isOwn = before_[i].galley == grown;
    if (isOwn ? own++ >= edited : story_.galleys[before_[i].galley].page == story_.galleys[grown].page)
      change.others.push_back({&before_[i], i + static_cast<std::size_t>(own > 0 ? more : 0)});
  }
  while (edited-- > 0 && !change.text) change.text = vnkTreeFindLine(tree, before[edited]);
  if (!change.text) return {};
  return change;
}

// Its texts, and the lines under its words; `all`: with those of lines that others move.
std::unordered_set<const DKVisual*> VNKTreeFlow::getOwn(const Change& change, bool all) const {
  std::unordered_set<const DKVisual*> own;
  for (const DKText* text : dkTLGetTexts(story_)) own.insert(text);
  for (const DKTLMark& mark : story_.marks) own.insert(mark.path);
  for (const Line& line : change.others)
    if (!all && line.was->galley != change.galley)
      for (const DKText* text : story_.lines[line.place].texts) own.erase(text);
  return own;
}

// What has its place on the paper stays, and blank lines go as their text has it.
double VNKTreeFlow::downOf(const Line& line, const VNKPageTree& tree, const VNKTreeMoves& moves) const {
  if (!line.was->text) return line.was->y - story_.lines[line.place].y;
  const VNKNode* node = tree.Find(line.was->text);
  return node ? moves.Of(*node) : 0;
}

// Whether white is above the first of the `own` lines of a text, which may be a stack by themselves. A new row stands
// as near to the others as they do.
static bool standsApart(const VNKNode& text, const std::unordered_set<const DKVisual*>& own) {
  const auto isOwn = [&own](const VNKNode& node) {
    bool all = true;
    vnkNodeForEach(node,
                   [&](const VNKNode& each) { all &= each.visuals.empty() || own.contains(each.visuals.front()); });
    return all;
  };
  const VNKNode* whole = &text;
  while (whole->up && isOwn(*whole->up)) whole = whole->up;
  if (!whole->up || whole->up->kind != VNKNodeKind::Stack) return false;
  double top = whole->box.top;
  for (const auto& kid : whole->up->kids)
    if (isOwn(*kid)) top = std::max(top, kid->box.top);
  return std::ranges::none_of(whole->up->kids, [&](const auto& kid) {
    return !isOwn(*kid) && rectOverlapX(kid->box, whole->box) && kid->box.top > top &&
           kid->box.bottom - top < text.size;
  });
}

// Places for all that moves, or none where the page has no room for the text.
std::optional<VNKTreeFlow::Layout> VNKTreeFlow::lay(const VNKPageTree& tree, Change change, std::optional<double> cut,
                                                    bool head, bool squeezes) const {
  Layout layout{VNKTreeMoves(tree, cut), {}};
  change.text = tree.Find(change.text->visuals.front());
  if (!change.text) return {};
  const std::vector<VNKTreeSteps::Step>& steps = story_.flow->steps->steps;
  if (!steps.empty() && std::fabs(steps.back().by + change.by) < kSame &&
      steps.back().lines.size() == change.others.size() && layout.moves.TakeBack(steps.back())) {
    for (const double down : steps.back().lines) layout.down.push_back(-down);
    layout.raised = -steps.back().raised;
    layout.isBack = true;
    return layout;
  }
  // Each paragraph makes room for itself, or the text as a whole where that would tear something.
  const std::vector<Grown> whole{{change.text, change.by}}, parts = findParts(tree, change);
  // What somebody has put into the white of a page, such as the address of a letter, moves nothing while it has room.
  const bool isFree =
      dkTLFrameIsPutOver(story_.galleys[change.galley].dict) && standsApart(*change.text, getOwn(change, true));
  const auto hasRoom = [&](const std::vector<Grown>& grown, bool takesWhite) {
    layout.moves = VNKTreeMoves(tree, cut);
    if (takesWhite) layout.moves.TakeWhite(head || isFree);
    if (squeezes) layout.moves.Squeeze();
    if (!tree.browser) layout.moves.KeepLevel();
    return findRoom(tree, change, grown, layout.moves);
  };
  // Its own lines below it have to make room.
  const bool isLast =
      std::ranges::none_of(change.others, [&](const Line& l) { return l.was->galley == change.galley; });
  const bool stays =
      (isFree && isLast && hasRoom({}, false)) || ((head || isFree) && change.by > 0 && hasRoom(whole, true));
  const bool parted = !stays && !parts.empty() && (hasRoom(parts, false) || hasRoom(parts, true));
  if (!stays && !parted && !hasRoom(whole, false) && !hasRoom(whole, true)) return {};
  for (const Line& line : change.others) layout.down.push_back(downOf(line, tree, layout.moves));
  layout.raised = layout.moves.raised();
  return layout;
}

// Several paragraphs can be edited at once, and stand in boxes or have bullets. Nothing where only the last one grows.
std::vector<VNKTreeFlow::Grown> VNKTreeFlow::findParts(const VNKPageTree& tree, const Change& change) const {
  const std::vector<VNKFlowMark> before = linesOf(change.galley, before_);
  const std::vector<VNKFlowMark> now = linesOf(change.galley, vnkFlowGetMarks(story_));
  const auto findBegins = [](const std::vector<VNKFlowMark>& lines) {
    std::vector<std::size_t> begins;
    for (std::size_t i = 1; i < lines.size(); ++i)
      if (lines[i].begins) begins.push_back(i);
    return begins;
  };
  const std::vector<std::size_t> old = findBegins(before), begins = findBegins(now);
  if (change.begun || old.size() != begins.size()) return {};
  std::vector<Grown> parts;
  double down = 0;
  for (std::size_t i = 0; i < old.size(); ++i) {
    const auto isNext = [&](const Line& line) { return line.was->text == before[old[i]].text; };
    if (std::ranges::any_of(change.others, isNext)) break;  // all below only make room
    const double more = before[old[i]].y - now[begins[i]].y - down;
    const VNKNode* text = std::fabs(more) < kSame ? nullptr : tree.Find(before[old[i] - 1].text);
    if (!text) continue;
    parts.push_back({text, more});
    down += more;
  }
  if (parts.empty()) return {};
  if (std::fabs(change.by - down) >= kSame) parts.push_back({change.text, change.by - down});
  return parts;
}

bool VNKTreeFlow::findRoom(const VNKPageTree& tree, const Change& change, const std::vector<Grown>& grown,
                           VNKTreeMoves& moves) const {
  for (const Grown& part : grown) moves.GrowText(*part.text, part.by, change.begun.has_value());
  std::vector<double> heights;
  for (const DKTLLine& line : story_.lines) heights.push_back(line.y + moves.raised());
  for (const Line& line : change.others) heights[line.place] = line.was->y - downOf(line, tree, moves);
  std::vector<Rect> texts;
  for (std::size_t i = 0; i < story_.lines.size(); ++i)
    if (const DKTLLine& line = story_.lines[i]; line.galley == change.galley && line.width > 0)
      texts.push_back(dkTLGalleyFromLeft(story_.galleys[line.galley],
                                         vnkNodeBoxOfLine(heights[i], line.size, line.x, line.x + line.width)));
  constexpr double kApart = 1;  // ems of white below a text for which nothing moves
  if (grown.empty())
    for (Rect& text : texts) text.bottom -= kApart * text.height();
  const std::unordered_set<const DKVisual*> own = getOwn(change, false);
  return moves.Fits() && moves.IsSound(own) && moves.HaveRoom(*change.text, own, texts);
}

static void lower(DKTLGalley& galley, double by) {
  for (double* height :
       {&galley.box.top, &galley.box.bottom, &galley.top, &galley.foot, &galley.lowest, &galley.filled})
    *height -= by;
}

void VNKTreeFlow::moveLines(const Change& change, const Layout& layout) {
  if (std::fabs(layout.raised) >= kSame) {
    for (DKTLLine& line : story_.lines)
      if (line.galley == change.galley) line.y += layout.raised, line.flags |= DKTL_LINE_MOVED;
    lower(story_.galleys[change.galley], -layout.raised);
  }
  for (std::size_t i = 0; i < change.others.size(); ++i) {
    const auto& [was, place] = change.others[i];
    DKTLLine& line = story_.lines[place];
    const double y = was->y - layout.down[i];
    if (std::fabs(y - line.y) < kSame) continue;
    if (line.galley != change.galley && (place == 0 || story_.lines[place - 1].galley != line.galley))
      lower(story_.galleys[line.galley], line.y - y);
    line.y = y;
    line.flags |= DKTL_LINE_MOVED;
  }
}

int VNKTreeFlow::apply(const Change& change, const Layout& layout) {
  DKPage* page = story_.galleys[change.galley].page;
  const std::unordered_set<const DKVisual*> own = getOwn(change, true);
  std::vector<VNKTreeSteps::Step>& steps = story_.flow->steps->steps;
  if (layout.isBack)
    steps.pop_back();
  else
    steps.push_back(layout.moves.GetStep(change.by, layout.down, own));
  story_.flow->steps->laidOut = true;
  widenWhiteAbove(change);
  moveLines(change, layout);
  const auto moved = vnkPageMoveNodes(
      page, layout.moves, own, [&](const Rect& area, bool annots) { dkTLAddDamage(story_, page, area, annots); });
  dkTLOriginalsFollow(story_, moved);
  pictures_.Settle(layout.moves);
  vnkFlowFitGalleys(story_);
  if (const int error = dkTLShow(story_)) return error;
  vnkStoriesFollow(story_, moved, {});
  vnkStoryNoteShown(story_);
  return 0;
}

// A text through columns of a browser, which end at one height. False where these are others.
bool VNKTreeFlow::fillColumns(const std::vector<VNKFlowMark>& now, int& error) {
  constexpr double kSameWidth = 0.1;  // of it; ragged lines don't tell where their column ends
  const std::vector<DKTLGalley>& galleys = story_.galleys;
  DKPage* page = galleys.front().page;
  if (galleys.size() < 2 || !vnkDocIsFromBrowser(page->doc)) return false;
  for (std::size_t i = 1; i < galleys.size(); ++i)
    if (galleys[i].page != page || galleys[i].box.left < galleys[i - 1].box.right ||
        std::fabs(galleys[i].box.width() - galleys[0].box.width()) > kSameWidth * galleys[0].box.width())
      return false;
  const std::optional<VNKEvenColumns> even = vnkColumnsFill(before_, now);
  if (!even) return false;
  const VNKPageTree tree = vnkPageMakeTree(page);
  Change change;
  change.by = even->higher;
  change.text = tree.Find(std::ranges::min_element(before_, {}, &VNKFlowMark::y)->text);
  if (!change.text) return false;
  Layout layout{VNKTreeMoves(tree), {}};
  layout.moves.GrowText(*change.text, change.by);
  if (!layout.moves.Fits() || !layout.moves.IsSound(getOwn(change, true))) return false;
  for (std::size_t i = 0; i < even->lines.size(); ++i) {
    DKTLLine& line = story_.lines[i];
    const auto& [galley, y] = even->lines[i];
    line.x += galleys[galley].box.left - galleys[line.galley].box.left;
    line.y = y;
    line.galley = galley;
    line.flags |= DKTL_LINE_MOVED;
  }
  for (std::uint32_t i = 0; i < galleys.size(); ++i) {
    const auto first = std::ranges::find(story_.lines, i, &DKTLLine::galley);
    if (first != story_.lines.end()) vnkFlowBeginAt(story_, i, *first);
  }
  error = apply(change, layout);
  return true;
}

// With the pages behind its own.
VNKStripFlow VNKTreeFlow::flowOnPages(const Change& change, const std::vector<VNKFlowMark>& now) const {
  std::size_t behind = 0;  // lines of other frames, and those that only make room
  while (behind < now.size() && now[now.size() - 1 - behind].galley != change.galley) ++behind;
  behind += static_cast<std::size_t>(
      std::ranges::count_if(change.others, [&](const Line& line) { return line.was->galley == change.galley; }));
  return VNKStripFlow(story_,
                      {change.galley, change.by, before_, behind, getOwn(change, true), change.begun, change.white});
}

// Whether a column ends with a figure, which has its place there and may have a caption: no text goes on below it.
static bool endsWithFigure(const VNKNode& column) {
  constexpr std::ptrdiff_t kMost = 3;  // lines of a caption
  const auto isText = [](const auto& each) { return each->kind == VNKNodeKind::Text; };
  const auto last = std::find_if_not(column.kids.rbegin(), column.kids.rend(), isText);
  return last != column.kids.rend() && last - column.kids.rbegin() <= kMost && (*last)->kind == VNKNodeKind::Card;
}

// The parts of a row, also of rows in it, without notes in smaller letters at the side of the page.
static std::vector<const VNKNode*> findColumns(const VNKNode& row, const VNKNode& text) {
  constexpr double kSmaller = 0.9, kNarrow = 0.7;
  std::vector<const VNKNode*> columns;
  for (const auto& kid : row.kids) {
    if (kid->kind == VNKNodeKind::Row) {
      std::ranges::copy(findColumns(*kid, text), std::back_inserter(columns));
      continue;
    }
    const std::vector<const VNKNode*> texts = vnkNodeGetTexts(*kid);
    const auto isSmall = [&text](const VNKNode* each) { return each->size < kSmaller * text.size; };
    const bool isNote = kid->box.width() < kNarrow * text.box.width() && std::ranges::all_of(texts, isSmall);
    if (texts.empty() || !isNote) columns.push_back(kid.get());
  }
  return columns;
}

// Whether a text stands in columns of running text that end at one height, up to so many lines: what is longer in one
// goes on in the others.
static bool isInLevelColumns(const VNKNode& text, double lines) {
  constexpr double kSameWidth = 0.05, kWide = 15;  // of it; ems
  constexpr std::size_t kLeast = 4;                // lines
  const VNKNode* column = &text;
  while (column->up && !(column->up->kind == VNKNodeKind::Row && column->kind == VNKNodeKind::Stack)) {
    if (column->kind == VNKNodeKind::Card) return false;
    column = column->up;
  }
  if (!column->up) return false;
  const VNKNode* row = column->up;
  while (row->up && row->up->kind == VNKNodeKind::Row) row = row->up;
  const std::vector<const VNKNode*> columns = findColumns(*row, text);
  const auto isLevel = [&](const VNKNode* other) {
    return other->kind == VNKNodeKind::Stack && vnkNodeGetTexts(*other).size() >= kLeast &&
           std::fabs(other->box.width() - column->box.width()) < kSameWidth * column->box.width() &&
           std::fabs(other->box.top - column->box.top) < text.size / 2 &&
           std::fabs(other->box.bottom - column->box.bottom) < lines * text.size;
  };
  const auto hasFigure = [](const VNKNode* other) { return endsWithFigure(*other); };
  return column->box.width() > kWide * text.size && columns.size() > 1 && std::ranges::all_of(columns, isLevel) &&
         !std::ranges::all_of(columns, hasFigure);
}

// Whether something stands below the columns of a text, as the next section does.
static bool isAboveSection(const VNKNode* text) {
  while (text && text->up && text->up->kind != VNKNodeKind::Row) text = text->up;
  for (const VNKNode* node = text ? text->up : nullptr; node && node->up; node = node->up)
    if (node->up->kind == VNKNodeKind::Stack && node->PlaceInUp() + 1 < node->up->kids.size()) return true;
  return false;
}

// Without the foot of the page, unless that is what somebody edits, or has made room before. Where other pages tell
// more, they are asked later.
VNKPageTree VNKTreeFlow::readPage(std::uint32_t galley) const {
  DKPage* page = story_.galleys[galley].page;
  if (vnkDocHasStrip(page->doc)) {
    const auto own = std::ranges::find_if(
        before_, [galley](const VNKFlowMark& line) { return line.galley == galley && line.text != nullptr; });
    std::optional<VNKPageTree> overlay =
        own == before_.end() ? std::nullopt : vnkPageReadOverlay(page, rectCentre(own->text->bbox));
    return overlay ? std::move(*overlay) : vnkPageMakeTree(page);
  }
  VNKPageTree tree = vnkPageReadAlone(page).tree;
  const auto isFixed = [&](const VNKFlowMark& line) {
    return line.galley == galley && line.text && !tree.Find(line.text);
  };
  const auto hasMoved = [&tree](const VNKTreeSteps::Thing& thing) { return !tree.Find(thing.visual); };
  const std::vector<VNKTreeSteps::Step>& steps = story_.flow->steps->steps;
  const bool whole =
      std::ranges::any_of(before_, isFixed) || (!steps.empty() && std::ranges::any_of(steps.back().things, hasMoved));
  return whole ? vnkPageMakeTree(page) : std::move(tree);
}

int VNKTreeFlow::showOnPages(const Change& change, VNKStripFlow& pages) {
  widenWhiteAbove(change);
  if (const int error = pages.Show()) return error;
  vnkStoryNoteShown(story_);
  return 0;
}

bool VNKTreeFlow::Show(int& error) {
  if (!flows_ || !story_.flow) return leave();
  pictures_.Carry();
  const std::vector<VNKFlowMark> now = vnkFlowGetMarks(story_);
  if (isUnchanged(now)) {
    error = dkTLShow(story_);
    if (!error) vnkStoryNoteShown(story_);
    return true;
  }
  if (!story_.flow->steps) story_.flow->steps = std::make_shared<VNKTreeSteps>();
  return fillColumns(now, error) || makeRoom(now, error) || leave();
}

// The pages behind its own are asked first.
bool VNKTreeFlow::makeRoom(const std::vector<VNKFlowMark>& now, int& error) {
  constexpr double kNearlyLevel = 5;  // lines; those that stay together may leave a column a little higher
  const std::optional<std::uint32_t> grown = findGrown(now);
  if (!grown) return false;
  const VNKPageTree tree = readPage(*grown);
  const std::optional<Change> change = findChange(tree, *grown, now);
  if (!change) return false;
  VNKStripFlow pages = flowOnPages(*change, now);
  DKDoc* doc = story_.galleys[*grown].page->doc;
  const bool isNearlyLevel = !vnkDocIsFromBrowser(doc) && isInLevelColumns(*change->text, kNearlyLevel);
  const bool isStrip = isNearlyLevel || vnkDocHasStrip(doc), found = isStrip && pages.Find();
  if (!found || !pages.Flows()) return makeRoomOnPage(tree, *change, pages, found || pages.StaysOnPage(), error);
  if (pictures_.Has(*grown)) return false;
  error = showOnPages(*change, pages);
  return true;
}

// `found`: where the pages behind it are cut is known, too.
bool VNKTreeFlow::makeRoomOnPage(const VNKPageTree& tree, const Change& change, VNKStripFlow& pages, bool found,
                                 int& error) {
  constexpr double kLevel = 1.6;  // lines
  DKPage* page = story_.galleys[change.galley].page;
  const bool isStrip = pages.HasTree();
  // It goes back in exact steps.
  const auto isFixed = [&](const VNKFlowMark& line) {
    return line.galley == change.galley && line.text && tree.Find(line.text) && !pages.tree().Find(line.text);
  };
  const bool fixed = isStrip && std::ranges::any_of(before_, isFixed);
  const bool head = fixed && tree.fixed.empty();  // a menu is a page of its own
  const VNKPageTree& own = isStrip && !fixed ? pages.tree() : tree;
  const std::optional<double> cut = found ? std::optional(pages.foot()) : std::nullopt;
  const bool isLevel = !vnkDocIsFromBrowser(page->doc) && !(found && pages.HasColumns()) &&
                       isInLevelColumns(*change.text, kLevel) &&
                       !isAboveSection(own.Find(change.text->visuals.front()));
  if (isLevel && hasRoomInFrames()) return false;
  std::optional<Layout> layout = lay(own, change, cut, head, isLevel);
  if (isLevel && !layout) return false;
  std::optional<VNKPageTree> whole;  // the foot of an only page makes room when nothing else does
  if (!layout && !isStrip && change.by > 0) layout = lay(whole.emplace(vnkPageMakeTree(page)), change);
  // A single page goes on to a new one when it is full.
  if (!layout && !isStrip && change.by > 0 && !pictures_.Has(change.galley) && pages.Find() && pages.Flows()) {
    error = showOnPages(change, pages);
    return true;
  }
  // The frame of a cell may reach below its table.
  if (!layout && change.by > 0 && (VNKTreeMoves(own, cut).IsFull() || !hasRoomInFrames()))
    layout = lay(own, change, cut, head, true);
  if (!layout) {
    story_.flow->steps->steps.clear();
    return false;
  }
  error = apply(change, *layout);
  return true;
}
