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
#include "corvan2/flow/tree/treemoves.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dkdocpages.h"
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

// Whether others stand beside a text, or beside what it stands in: they may be rows with it, or texts of their own.
static bool isBesideOthers(const VNKNode& text) {
  for (const VNKNode* up = text.up; up; up = up->up)
    if (up->kind == VNKNodeKind::Row || up->kind == VNKNodeKind::Heap) return true;
  return false;
}

static bool hasRunningFoot(DKPage* page, const VNKPageTree& tree) {
  const double middle = rectCentre(tree.root->box).y;
  return std::ranges::any_of(vnkPageRead(page)->galleys,
                             [middle](const VNKGalley& galley) { return galley.running && galley.box.top < middle; });
}

// Such as between an address and the letter: new lines may take it.
static bool hasWideWhiteBelow(const VNKNode& text) {
  constexpr double kWide = 60;  // points
  const auto& kids = text.up->kids;
  const std::size_t next = text.PlaceInUp() + 1;
  return text.up->kind == VNKNodeKind::Stack && next < kids.size() && text.box.bottom - kids[next]->box.top > kWide;
}

bool VNKTreeFlow::Show(int& error) {
  if (!flows_ || (story_.row && (story_.row->more != 0 || story_.row->goes))) return leave();
  std::optional<std::uint32_t> grown = findGrown(vnkFlowGetMarks(story_));
  if (!grown) return leave();
  DKPage* page = story_.galleys[*grown].page;
  const VNKPageTree tree = vnkPageMakeTree(page);
  const auto linesOf = [&grown](std::vector<VNKFlowMark> lines) {
    std::erase_if(lines, [&grown](const VNKFlowMark& line) { return line.galley != *grown; });
    return lines;
  };
  const std::vector<VNKFlowMark> before = linesOf(before_);
  const std::size_t changed = before.size() - countSame(before, linesOf(vnkFlowGetMarks(story_)));
  const VNKNode* edited = nullptr;
  for (std::size_t i = changed; i-- > 0 && !edited;) edited = tree.Find(before[i].text);
  VNKTreeMoves moves(tree);
  if (!edited || !tree.IsSheet() || story_.galleys.size() > 1 || isBesideOthers(*edited)) return leave();
  if (const VNKNode* end = tree.Find(before.back().text); end && hasWideWhiteBelow(*end)) return leave();
  spaceNew(tree);
  const std::vector<VNKFlowMark> now = linesOf(vnkFlowGetMarks(story_));
  const double by = before.back().y - now.back().y;
  const std::size_t same = countSame(before, now);
  moves.Grow(*edited, by);
  const bool mayGoOn = dkDocGetPageCount(page->doc) > 1 && moves.IsFull();
  if (mayGoOn && (by < 0 || hasRunningFoot(page, tree))) return leave();
  std::unordered_set<const DKVisual*> own;
  for (const DKText* text : dkTLGetTexts(story_)) own.insert(text);
  for (const DKTLMark& mark : story_.marks) own.insert(mark.path);  // lines under its words go along with these
  std::vector<Rect> texts;
  for (const DKTLLine& line : story_.lines)
    if (line.galley == *grown && line.width > 0)
      texts.push_back({line.y + kUp * line.size, line.x, line.y - kDown * line.size, line.x + line.width});
  if (!moves.Fits() || !moves.IsSound(own) || !moves.HaveRoom(*edited, own, texts)) return leave();
  const auto last = std::ranges::find(story_.lines.rbegin(), story_.lines.rend(), *grown, &DKTLLine::galley);
  for (std::size_t i = 0; i < same; ++i) {
    const VNKFlowMark& was = before[before.size() - 1 - i];
    DKTLLine& line = *(last + static_cast<std::ptrdiff_t>(i));
    const VNKNode* node = tree.Find(was.text);
    const double y = node ? was.y - moves.Of(*node) : line.y;
    if (std::fabs(y - line.y) < kSame) continue;
    line.y = y;
    line.flags |= DKTL_LINE_MOVED;
  }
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
