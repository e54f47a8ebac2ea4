#include "corvan2/flow/tree/treeflow.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "corvan2/flow/columns/flowlines.h"
#include "corvan2/flow/rows/rowgrowth.h"
#include "corvan2/flow/state/flowstate.h"
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/tree/moveobjects.h"
#include "corvan2/flow/tree/treemoves.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlshow.h"
#include "global/vnkerror.h"

static constexpr double kSame = 0.05;  // points

VNKTreeFlow::VNKTreeFlow(DKTLStory& story) : story_(story), before_(vnkFlowGetMarks(story)) {
  flows_ = canFlow();
  free_ = story.freeFoot;
  if (flows_) story.freeFoot = true;
}

bool VNKTreeFlow::canFlow() const {
  if (story_.galleys.size() != 1 || story_.lines.empty() || !story_.flow || story_.onlyWithRoom) return false;
  const DKTLGalley& galley = story_.galleys.front();
  const VNKColumnFlow& flow = *story_.flow;
  return flow.sheets.empty() && !flow.full && !vnkFlowStays(story_) && !galley.running && !galley.overset &&
         vnkTurnIsUpright(galley.turn) && galley.turn.a > 0 && !dkTLStoryIsFitted(story_) &&
         dkTLGalleyCanGrow(story_, galley) && !dkTLGalleyIsTextPlus(galley) &&
         dkTLGalleyGetVAlign(galley) == DKTLVAlign::Top && !vnkPageKeepsPlaces(galley.page);
}

// Somebody else finds room for its lines.
bool VNKTreeFlow::leave() {
  if (flows_ && !free_) {
    story_.freeFoot = false;
    dkTLReflowFrames(story_);
  }
  return false;
}

bool VNKTreeFlow::Show(int& error) {
  if (!flows_ || (story_.row && (story_.row->more != 0 || story_.row->goes))) return leave();
  const std::vector<VNKFlowMark> now = vnkFlowGetMarks(story_);
  if (now.empty() || story_.galleys.size() != 1) return leave();
  const double by = before_.back().y - now.back().y;
  if (std::fabs(by) < kSame) return leave();
  // Lines below the edited one only go along.
  std::size_t same = 0;
  while (same + 1 < std::min(before_.size(), now.size())) {
    const VNKFlowMark &was = before_[before_.size() - 1 - same], &is = now[now.size() - 1 - same];
    if (std::fabs(was.y - is.y - by) > kSame || was.length != is.length || was.begins != is.begins) break;
    ++same;
  }
  DKPage* page = story_.galleys.front().page;
  const VNKPageTree tree = vnkPageMakeTree(page);
  const VNKNode* edited = nullptr;
  for (std::size_t i = before_.size() - same; i-- > 0 && !edited;) edited = tree.Find(before_[i].text);
  if (!edited) return leave();
  VNKTreeMoves moves(tree);
  moves.Grow(*edited, by);
  if (!moves.Fits()) return leave();
  for (std::size_t i = 0; i < same; ++i) {
    const VNKFlowMark& was = before_[before_.size() - 1 - i];
    DKTLLine& line = story_.lines[story_.lines.size() - 1 - i];
    const VNKNode* node = tree.Find(was.text);
    const double y = node ? was.y - moves.Of(*node) : line.y;
    if (std::fabs(y - line.y) < kSame) continue;
    line.y = y;
    line.flags |= DKTL_LINE_MOVED;
  }
  std::unordered_set<const DKVisual*> own;
  for (const DKText* text : dkTLGetTexts(story_)) own.insert(text);
  const auto moved = vnkPageMoveNodes(page, moves, own, [&](const Rect& area, bool annots) {
    dkTLAddDamage(story_, page, area, annots);
  });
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
