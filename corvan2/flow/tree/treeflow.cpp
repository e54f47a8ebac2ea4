#include "corvan2/flow/tree/treeflow.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <unordered_set>

#include "corvan2/flow/columns/flowlines.h"
#include "corvan2/flow/rows/rowgrowth.h"
#include "corvan2/flow/state/flowstate.h"
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/tree/moveobjects.h"
#include "corvan2/flow/tree/stripmoves.h"
#include "corvan2/flow/tree/treemoves.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlshow.h"
#include "global/vnkerror.h"

static constexpr double kSame = 0.05;             // points
static constexpr double kUp = 0.8, kDown = 0.22;  // ems that letters reach from their baseline

VNKTreeFlow::VNKTreeFlow(DKTLStory& story) : story_(story), before_(vnkFlowGetMarks(story)) {
  flows_ = canFlow();
  free_ = story.freeFoot;
  if (flows_) story.freeFoot = true;
}

bool VNKTreeFlow::canFlow() const {
  if (story_.lines.empty() || !story_.flow || story_.onlyWithRoom || dkTLStoryIsFitted(story_)) return false;
  const VNKColumnFlow& flow = *story_.flow;
  return flow.sheets.empty() && !flow.full && !vnkFlowStays(story_) &&
         std::ranges::all_of(story_.galleys, [this](const DKTLGalley& galley) {
           return !galley.running && !galley.overset && vnkTurnIsUpright(galley.turn) && galley.turn.a > 0 &&
                  dkTLGalleyCanGrow(story_, galley) && !dkTLGalleyIsTextPlus(galley) &&
                  dkTLGalleyGetVAlign(galley) == DKTLVAlign::Top && !vnkPageKeepsPlaces(galley.page);
         });
}

// Somebody else finds room for its lines.
bool VNKTreeFlow::leave() {
  if (flows_ && !free_) {
    story_.freeFoot = false;
    dkTLReflowFrames(story_);
  }
  return false;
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

// How many lines at the end of a frame only go along with those above them.
static std::size_t countSame(const std::vector<VNKFlowMark>& before, const std::vector<VNKFlowMark>& now) {
  const double by = before.back().y - now.back().y;
  std::size_t same = 0;
  while (same + 1 < std::min(before.size(), now.size())) {
    const VNKFlowMark &was = before[before.size() - 1 - same], &is = now[now.size() - 1 - same];
    if (std::fabs(was.y - is.y - by) > kSame || was.length != is.length || was.begins != is.begins) break;
    ++same;
  }
  return same;
}

// A paragraph that was just begun stands as far below the one above it as others do.
void VNKTreeFlow::spaceNew(const VNKPageTree& tree) {
  constexpr double kMost = 1.5;  // ems of white between them
  const std::vector<VNKFlowMark> now = vnkFlowGetMarks(story_);
  if (before_.empty() || now.size() != before_.size() + 1) return;
  const std::size_t place = now.size() - 1 - countSame(before_, now);
  const DKTLLine &line = story_.lines[place], &above = story_.lines[place - 1];
  const VNKNode* node = tree.Find(before_[place - 1].text);
  if (!before_[place - 1].begins) return;  // the lines of a paragraph tell nothing
  if (!(line.flags & DKTL_LINE_FIRST) || line.width > 0 || line.galley != above.galley || !node) return;
  const std::optional<double> pitch = vnkNodeGetPitch(*node);
  const double more = pitch ? *pitch - (above.y - line.y) : 0;
  if (std::fabs(more) < kSame || more > kMost * static_cast<double>(above.size)) return;
  DKTLSelection para{&story_, above.first, above.first};
  const double after = dkTLSelectGetParaFormat(para).spaceAfter.value_or(0);
  if (after + more >= 0 && dkTLSelectSetParaFormat(para, {.spaceAfter = after + more})) vnkErrorClear();
}

// The frame of the story that a line comes to. Those of other pages are made when lines need them.
std::uint32_t VNKTreeFlow::galleyOn(DKPage* page, std::uint32_t from) {
  const DKTLGalley& own = story_.galleys[from];
  if (own.page == page) return from;
  for (std::uint32_t i = 0; i < story_.galleys.size(); ++i) {
    const DKTLGalley& each = story_.galleys[i];
    if (each.page == page && std::fabs(each.box.left - own.box.left) < own.box.width() / 2) return i;
  }
  DKTLGalley galley = own;
  galley.id = galley.previous = galley.next = 0;
  galley.page = page;
  galley.stored = nullptr;
  galley.dict = nullptr;  // it is the other page's, and goes with it
  galley.around.clear();
  galley.boxesOver = 0;
  story_.galleys.push_back(std::move(galley));
  dkTLNotePage(story_, page);
  dkTLHomeOn(story_, page);
  return static_cast<std::uint32_t>(story_.galleys.size() - 1);
}

// `things`: in the strip, of each line; none of a blank one, which goes with the line above it.
void VNKTreeFlow::placeLines(const VNKPageStrip& strip, const std::vector<DKPage*>& pages,
                             const std::vector<std::optional<std::size_t>>& things) {
  DKPage* above = nullptr;
  double down = 0;
  for (std::size_t i = 0; i < story_.lines.size(); ++i) {
    DKTLLine& line = story_.lines[i];
    DKPage* from = story_.galleys[line.galley].page;
    if (strip.FindPage(from) < 0) continue;
    double y = line.y - down;
    if (i < things.size() && things[i]) {
      above = pages[static_cast<std::size_t>(strip.things()[*things[i]].page)];
      y = strip.GetBase(*things[i]);
      down = line.y - y;
    }
    const std::uint32_t galley = galleyOn(above ? above : from, line.galley);
    if (galley == line.galley && std::fabs(y - line.y) < kSame) continue;
    if (story_.galleys[galley].page != from && !line.texts.empty()) dkTLLineLeave(story_, line);
    line.x += story_.galleys[galley].box.left - story_.galleys[line.galley].box.left;
    line.y = y;
    line.galley = galley;
    line.flags |= DKTL_LINE_MOVED;
  }
  for (std::uint32_t i = 0; i < story_.galleys.size(); ++i) {
    const auto first = std::ranges::find(story_.lines, i, &DKTLLine::galley);
    if (first != story_.lines.end() && strip.FindPage(story_.galleys[i].page) >= 0)
      vnkFlowBeginAt(story_, i, {first->y, static_cast<double>(first->size)});
  }
}

// What has no room on the page goes on to the next one, and comes back from there.
bool VNKTreeFlow::showOnPages(std::uint32_t grown, int& error) {
  constexpr int kFew = 2, kMost = 64;  // pages
  const std::vector<VNKFlowMark> now = vnkFlowGetMarks(story_);
  DKPage* page = story_.galleys[grown].page;
  std::size_t behind = 0;  // lines in other frames, and with those that only go along
  while (behind < now.size() && now[now.size() - 1 - behind].galley != grown) ++behind;
  const auto linesOf = [grown](std::vector<VNKFlowMark> all) {
    std::erase_if(all, [grown](const VNKFlowMark& line) { return line.galley != grown; });
    return all;
  };
  const std::vector<VNKFlowMark> wasThere = linesOf(before_), isThere = linesOf(now);
  const double by = wasThere.back().y - isThere.back().y;
  behind += countSame(wasThere, isThere);
  const std::size_t edited = now.size() - behind;  // lines up to there may have changed
  const auto findBefore = [&](std::size_t i) -> const VNKFlowMark* {
    if (i >= edited) return &before_[i + before_.size() - now.size()];
    return i + behind < before_.size() ? &before_[i] : nullptr;
  };
  std::unordered_set<const DKVisual*> own;
  for (const DKText* text : dkTLGetTexts(story_)) own.insert(text);
  for (const DKTLMark& mark : story_.marks) own.insert(mark.path);
  for (int count = kFew; count <= kMost; count *= 3) {
    VNKPageStrip strip(page, count);
    if (!strip.Learn()) return false;
    const VNKPageTree& tree = strip.pages().front().tree;
    const VNKNode* node = nullptr;
    for (std::size_t i = before_.size() - behind; i-- > 0 && !node;)
      if (before_[i].galley == grown) node = tree.Find(before_[i].text);
    if (!node) return false;
    VNKTreeMoves moves(tree, strip.foot());
    moves.GrowText(*node, by);
    std::vector<Rect> texts;
    std::vector<VNKStripLine> set;
    std::vector<std::optional<std::size_t>> things(now.size());
    for (std::size_t i = 0; i < now.size(); ++i) {
      const DKTLLine& line = story_.lines[i];
      const VNKFlowMark* was = findBefore(i);
      const int at = strip.FindPage(story_.galleys[line.galley].page);
      if (at < 0 || line.width <= 0) continue;
      const VNKNode* old = was ? strip.pages()[static_cast<std::size_t>(at)].tree.Find(was->text) : nullptr;
      const double y = at == 0 && i >= edited && old ? was->y - moves.Of(*old) : line.y;
      things[i] = set.size();
      set.push_back({old, at, y, line.size, line.x, line.x + line.width, (line.flags & DKTL_LINE_FIRST) != 0});
      if (at == 0 && y > strip.foot())
        texts.push_back({y + kUp * line.size, line.x, y - kDown * line.size, line.x + line.width});
    }
    if (!moves.IsSound(own) || !moves.HaveRoom(*node, own, texts)) return false;
    strip.Cut(moves, own, set);
    if (strip.LeavesCover()) return false;
    if (strip.IsOpen()) continue;
    if (!vnkStripCanMove(strip, own)) return false;
    std::vector<std::size_t> numbers(set.size());
    for (std::size_t i = 0; i < strip.items().size(); ++i)
      if (const auto line = strip.items()[i].line) numbers[*line] = i;
    for (std::optional<std::size_t>& each : things)
      if (each) each = numbers[*each];
    const VNKStripMoved moved = vnkStripMove(
        strip, own, [this](DKPage* on, const Rect& area, bool annots) { dkTLAddDamage(story_, on, area, annots); });
    placeLines(strip, moved.pages, things);
    dkTLOriginalsFollow(story_, moved.moved);
    story_.flow->standing.clear();
    story_.flow->steps = nullptr;
    story_.row = nullptr;
    vnkFlowFitGalleys(story_);
    error = dkTLShow(story_);
    if (error) return true;
    auto& known = dkDocCache<VNKKnownStories>(page->doc).pages;
    for (const DKPage* each : moved.reached)
      if (const auto of = known.find(each->ref); of != known.end()) of->second.moreTexts = true;
    vnkStoriesFollow(story_, moved.moved, moved.gone);
    dkTLNoteFollowers(story_);
    for (DKTLPageSeen& seen : story_.pages) seen.changeCount = seen.page->changeCount;
    return true;
  }
  return false;
}

bool VNKTreeFlow::Show(int& error) {
  if (!flows_ || (story_.row && (story_.row->more != 0 || story_.row->goes))) return leave();
  std::optional<std::uint32_t> grown = findGrown(vnkFlowGetMarks(story_));
  if (!grown) return leave();
  DKPage* page = story_.galleys[*grown].page;
  const VNKPageTree tree = vnkPageMakeTree(page);
  spaceNew(tree);
  if (dkDocGetPageCount(page->doc) > 1 && showOnPages(*grown, error)) return true;
  const auto linesOf = [&grown](std::vector<VNKFlowMark> lines) {
    std::erase_if(lines, [&grown](const VNKFlowMark& line) { return line.galley != *grown; });
    return lines;
  };
  const std::vector<VNKFlowMark> before = linesOf(before_), now = linesOf(vnkFlowGetMarks(story_));
  const double by = before.back().y - now.back().y;
  const std::size_t same = countSame(before, now);
  const VNKNode* edited = nullptr;
  for (std::size_t i = before.size() - same; i-- > 0 && !edited;) edited = tree.Find(before[i].text);
  if (!edited) return leave();
  if (!story_.flow->steps) story_.flow->steps = std::make_shared<VNKTreeSteps>();
  std::vector<VNKTreeSteps::Step>& steps = story_.flow->steps->steps;
  VNKTreeMoves moves(tree);
  const bool goesBack = !steps.empty() && std::fabs(steps.back().by + by) < kSame &&
                        steps.back().lines.size() == same && moves.TakeBack(steps.back());
  if (!goesBack) moves.GrowText(*edited, by);
  std::unordered_set<const DKVisual*> own;
  for (const DKText* text : dkTLGetTexts(story_)) own.insert(text);
  for (const DKTLMark& mark : story_.marks) own.insert(mark.path);  // lines under its words go along with these
  std::vector<Rect> texts;
  for (const DKTLLine& line : story_.lines)
    if (line.galley == *grown && line.width > 0)
      texts.push_back({line.y + kUp * line.size, line.x, line.y - kDown * line.size, line.x + line.width});
  if (!goesBack) {
    if (!moves.Fits() || !moves.IsSound(own) || !moves.HaveRoom(*edited, own, texts)) {
      steps.clear();
      return leave();
    }
    steps.push_back(moves.GetStep(by, own));
  }
  const auto last = std::ranges::find(story_.lines.rbegin(), story_.lines.rend(), *grown, &DKTLLine::galley);
  for (std::size_t i = 0; i < same; ++i) {
    const VNKFlowMark& was = before[before.size() - 1 - i];
    DKTLLine& line = *(last + static_cast<std::ptrdiff_t>(i));
    const VNKNode* node = tree.Find(was.text);
    const double y = goesBack ? was.y + steps.back().lines[i] : node ? was.y - moves.Of(*node) : line.y;
    if (!goesBack) steps.back().lines.push_back(was.y - y);
    if (std::fabs(y - line.y) < kSame) continue;
    line.y = y;
    line.flags |= DKTL_LINE_MOVED;
  }
  if (goesBack) steps.pop_back();
  const auto moved = vnkPageMoveNodes(
      page, moves, own, [&](const Rect& area, bool annots) { dkTLAddDamage(story_, page, area, annots); });
  dkTLOriginalsFollow(story_, moved);
  story_.flow->standing.clear();
  story_.row = nullptr;
  vnkFlowFitGalleys(story_);
  error = dkTLShow(story_);
  if (error) return true;
  vnkStoriesFollow(story_, moved, {});
  dkTLNoteFollowers(story_);
  for (DKTLPageSeen& seen : story_.pages) seen.changeCount = seen.page->changeCount;
  return true;
}
